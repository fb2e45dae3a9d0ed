// Blits and sparse mappings. In the newer interface, the compute encoder does the blits, and the command queue changes
// the mappings.
#pragma once

#include <nyxel/command_encoder.h>
#include <nyxel/counters.h>
#include <nyxel/types.h>

#include <span>

namespace nyxel {

class NYQIndirectCommandBuffer;
struct NYQTensorSlice;

/// Between a buffer and a texture with depth and stencil, a copy takes the depth or, with
/// NYQBlitOptionStencilFromDepthStencil, the stencil.
using NYQBlitOptions = uint64_t;
inline constexpr NYQBlitOptions NYQBlitOptionNone = 0;
inline constexpr NYQBlitOptions NYQBlitOptionDepthFromDepthStencil = 1;
inline constexpr NYQBlitOptions NYQBlitOptionStencilFromDepthStencil = 2;

enum class NYQSparseTextureMappingMode : uint32_t { Map, Unmap };

enum class NYQReadAccessPattern : uint32_t { Unknown, Scattered, Coherent };
enum class NYQReadAccessor : uint32_t { Unknown, GPU, CPU };

struct NYQBlitPassDescriptor {
    NYQPassSampleBufferAttachments sampleBufferAttachments{};
};

struct NYQResourceStatePassDescriptor {
    NYQPassSampleBufferAttachments sampleBufferAttachments{};
};

/// The blits of both interfaces. Copies convert nothing: source and destination must have elements of the same size.
/// A box lies in one slice: the `depth` of a size counts only in volumes.
template <class Encoder>
class NYQBlitCommands : public Encoder {
public:
    /// Source and destination may overlap.
    virtual void copyFromBuffer(NYQBuffer* source, uint64_t sourceOffset, NYQBuffer* destination,
                                uint64_t destinationOffset, uint64_t size) = 0;
    virtual void copyFromBuffer(NYQBuffer* source, uint64_t sourceOffset, uint64_t sourceBytesPerRow,
                                uint64_t sourceBytesPerImage, NYQSize sourceSize, NYQTexture* destination,
                                uint64_t destinationSlice, uint64_t destinationLevel, NYQOrigin destinationOrigin,
                                NYQBlitOptions options = NYQBlitOptionNone) = 0;
    virtual void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel, NYQOrigin sourceOrigin,
                                 NYQSize sourceSize, NYQBuffer* destination, uint64_t destinationOffset,
                                 uint64_t destinationBytesPerRow, uint64_t destinationBytesPerImage,
                                 NYQBlitOptions options = NYQBlitOptionNone) = 0;
    /// `options` is ignored: the pixel formats say whether depth, stencil or both are copied. A box must not overlap
    /// its copy.
    virtual void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel, NYQOrigin sourceOrigin,
                                 NYQSize sourceSize, NYQTexture* destination, uint64_t destinationSlice,
                                 uint64_t destinationLevel, NYQOrigin destinationOrigin,
                                 NYQBlitOptions options = NYQBlitOptionNone) = 0;
    virtual void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel,
                                 NYQTexture* destination, uint64_t destinationSlice, uint64_t destinationLevel,
                                 uint64_t sliceCount, uint64_t levelCount) = 0;
    virtual void copyFromTensor(NYQTensor* source, const NYQTensorSlice& sourceSlice, NYQTensor* destination,
                                const NYQTensorSlice& destinationSlice) = 0;

    virtual void fillBuffer(NYQBuffer* buffer, NYQRange range, uint8_t value) = 0;
    virtual void fillBufferWithPattern4(NYQBuffer* buffer, NYQRange range, uint32_t pattern) = 0;
    /// `bytes` is one texel in the texture's format. If `length` is shorter than that, the bytes are repeated.
    virtual void fillTexture(NYQTexture* texture, uint64_t level, uint64_t slice, const NYQRegion& region,
                             const void* bytes, uint64_t length) = 0;
    virtual void generateMipmapsForTexture(NYQTexture* texture) = 0;

    // Compress or decompress a texture in place. Textures with lossy compression are left as they are.

    virtual void optimizeContentsForGPUAccess(NYQTexture* texture) = 0;
    virtual void optimizeContentsForGPUAccess(NYQTexture* texture, uint64_t slice, uint64_t level) = 0;
    virtual void optimizeContentsForCPUAccess(NYQTexture* texture) = 0;
    virtual void optimizeContentsForCPUAccess(NYQTexture* texture, uint64_t slice, uint64_t level) = 0;

    virtual void resetCommandsInBuffer(NYQIndirectCommandBuffer* buffer, NYQRange range) = 0;
    virtual void copyIndirectCommandBuffer(NYQIndirectCommandBuffer* source, NYQRange sourceRange,
                                           NYQIndirectCommandBuffer* destination, uint64_t destinationIndex) = 0;
    virtual void optimizeIndirectCommandBuffer(NYQIndirectCommandBuffer* buffer, NYQRange range) = 0;
};

/// The sparse mappings of the classic blit and resource-state encoders. Regions are counted in tiles.
template <class Encoder>
class NYQSparseMappingCommands : public Encoder {
public:
    virtual void updateTextureMapping(NYQTexture* texture, NYQSparseTextureMappingMode mode, const NYQRegion& region,
                                      uint64_t mipLevel, uint64_t slice) = 0;
    /// `regions`, `mipLevels` and `slices` have the same length.
    virtual void updateTextureMappings(NYQTexture* texture, NYQSparseTextureMappingMode mode,
                                       std::span<const NYQRegion> regions, std::span<const uint64_t> mipLevels,
                                       std::span<const uint64_t> slices) = 0;
    /// The GPU reads the regions from the buffer.
    virtual void updateTextureMapping(NYQTexture* texture, NYQSparseTextureMappingMode mode, NYQBuffer* indirectBuffer,
                                      uint64_t indirectBufferOffset) = 0;
    virtual void moveTextureMappingsFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel,
                                                NYQOrigin sourceOrigin, NYQSize sourceSize, NYQTexture* destination,
                                                uint64_t destinationSlice, uint64_t destinationLevel,
                                                NYQOrigin destinationOrigin) = 0;

    virtual void updateFence(NYQFence* fence) = 0;
    virtual void waitForFence(NYQFence* fence) = 0;
    virtual void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) = 0;
};

class NYQBlitCommandEncoder : public NYQSparseMappingCommands<NYQBlitCommands<NYQCommandEncoder>> {
public:
    virtual void optimizeContentsForTexture(NYQTexture* texture, NYQReadAccessPattern pattern,
                                            NYQReadAccessor accessor) = 0;
    virtual void optimizeContentsForTexture(NYQTexture* texture, NYQReadAccessPattern pattern, NYQReadAccessor accessor,
                                            uint64_t slice, uint64_t level) = 0;
    /// Discards the contents of the levels that are compressed.
    virtual void invalidateCompressedTexture(NYQTexture* texture) = 0;
    virtual void invalidateCompressedTexture(NYQTexture* texture, uint64_t slice, uint64_t level) = 0;

    virtual void synchronizeResource(NYQResource* resource) = 0;
    virtual void synchronizeTexture(NYQTexture* texture, uint64_t slice, uint64_t level) = 0;

    /// Writes a 32-bit count for each tile of the region.
    virtual void getTextureAccessCounters(NYQTexture* texture, const NYQRegion& region, uint64_t mipLevel,
                                          uint64_t slice, bool resetCounters, NYQBuffer* countersBuffer,
                                          uint64_t countersBufferOffset) = 0;
    virtual void resetTextureAccessCounters(NYQTexture* texture, const NYQRegion& region, uint64_t mipLevel,
                                            uint64_t slice) = 0;

    /// Not supported: this GPU takes samples only where a pass begins and ends.
    virtual void sampleCountersInBuffer(NYQCounterSampleBuffer* sampleBuffer, uint64_t sampleIndex, bool barrier) = 0;
    virtual void resolveCounters(NYQCounterSampleBuffer* sampleBuffer, NYQRange range, NYQBuffer* destination,
                                 uint64_t destinationOffset) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* sampleBuffer, uint32_t startIndex,
                                                       uint32_t endIndex) = 0;
    virtual void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t filterIndex) = 0;
    /// The encoder gives each GPU command a number, the batch ID. Gets the lowest and the highest ID of the latest
    /// blit. Returns false if there was no blit since the last call.
    virtual bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) = 0;
    virtual uint32_t commandBatchIdOffset() const = 0;
};

class NYQResourceStateCommandEncoder : public NYQSparseMappingCommands<NYQCommandEncoder> {
public:
    using NYQSparseMappingCommands::updateTextureMapping;

    /// Maps pages of a `Placement` heap. Only the newer queue does so for a texture that shaders write, or that has one
    /// dimension. Passes that use the texture must declare the heap with useHeap(). `rangeOffset` is counted in the
    /// texture's pages. Unmapping needs no heap.
    virtual void updateTextureMapping(NYQTexture* texture, NYQSparseTextureMappingMode mode, const NYQRegion& region,
                                      uint64_t mipLevel, uint64_t slice, NYQHeap* heap, uint64_t rangeOffset) = 0;
};

}  // namespace nyxel
