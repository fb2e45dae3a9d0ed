// The newer interface's compute encoder. The application must order dependent commands, and keep resources resident.
#pragma once

#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/argument_table.h>
#include <nyxel/blit_encoder.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/pixel_format.h>

#include <optional>

namespace nyxel {

struct NYQClearColor;

class NYQ4ComputeCommandEncoder : public NYQComputeCommands<NYQBlitCommands<NYQ4CommandEncoder>> {
public:
    /// A dispatch uses the bindings that the table has when the dispatch is encoded.
    virtual void setArgumentTable(NYQ4ArgumentTable* table) = 0;

    /// `gpuAddress` points to an NYQDispatchThreadgroupsIndirectArguments.
    virtual void dispatchThreadgroupsWithIndirectBuffer(uint64_t gpuAddress, NYQSize threadsPerThreadgroup) = 0;
    /// `gpuAddress` points to an NYQDispatchThreadsIndirectArguments.
    virtual void dispatchThreadsWithIndirectBuffer(uint64_t gpuAddress) = 0;
    using NYQComputeCommands::executeCommandsInBuffer;
    /// `rangeAddress` points to an NYQIndirectCommandBufferExecutionRange.
    virtual void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, uint64_t rangeAddress) = 0;

    using NYQBlitCommands::copyFromTexture;
    /// Copies the slices and levels that both textures have. The larger texture's levels count from the first one that
    /// fits into the other.
    virtual void copyFromTexture(NYQTexture* source, NYQTexture* destination) = 0;
    /// `color` is converted to `pixelFormat`, or to the texture's own format if none is given.
    virtual void fillTextureWithColor(NYQTexture* texture, uint64_t level, uint64_t slice, const NYQRegion& region,
                                      const NYQClearColor& color, std::optional<NYQPixelFormat> pixelFormat = {}) = 0;

    /// Which of the dispatch, blit and acceleration-structure stages have been used so far.
    virtual NYQStages stages() = 0;
    virtual void writeTimestampWithGranularity(NYQ4TimestampGranularity granularity, const NYQ4CounterHeap* heap,
                                               uint64_t index) = 0;

    // Acceleration structures. Builds run concurrently unless a barrier separates them.

    virtual void buildAccelerationStructure(NYQAccelerationStructure& structure,
                                            const NYQAccelerationStructureDescriptor& descriptor,
                                            NYQ4BufferRange scratchBuffer) = 0;
    /// Refits `source` in place if `destination` is null. `source` must have been built with
    /// NYQAccelerationStructureUsageRefit. `scratchBuffer` is not used.
    virtual void refitAccelerationStructure(
        NYQAccelerationStructure& source, const NYQAccelerationStructureDescriptor& descriptor,
        NYQAccelerationStructure* destination, NYQ4BufferRange scratchBuffer,
        NYQAccelerationStructureRefitOptions options = NYQAccelerationStructureRefitOptionAll) = 0;
    virtual void copyAccelerationStructure(NYQAccelerationStructure& source, NYQAccelerationStructure* destination) = 0;
    virtual void copyAndCompactAccelerationStructure(NYQAccelerationStructure& source,
                                                     NYQAccelerationStructure& destination) = 0;
    /// Writes the size as a 64-bit word.
    virtual void writeCompactedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                         NYQ4BufferRange buffer) = 0;

    // For debuggers and profilers: serialization, and a form that tools can read. Sizes are written as 64-bit words.

    virtual void serializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                         NYQ4BufferRange buffer) = 0;
    virtual void serializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                        NYQAccelerationStructures referenced,
                                                        NYQ4BufferRange buffer) = 0;
    virtual void deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                           NYQ4BufferRange buffer) = 0;
    virtual void deserializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                          NYQAccelerationStructures referenced,
                                                          NYQ4BufferRange buffer) = 0;
    virtual void writeSerializedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                          NYQ4BufferRange buffer) = 0;
    virtual void writeDeserializedAccelerationStructureSize(NYQ4BufferRange serialized, NYQ4BufferRange buffer) = 0;
    virtual void writeAccelerationStructureSerializationData(NYQAccelerationStructure& structure,
                                                             NYQ4BufferRange buffer) = 0;
    virtual void writeAccelerationStructureTraversalDepth(NYQAccelerationStructure& structure,
                                                          NYQ4BufferRange buffer) = 0;
    virtual void writeGenericBVHStructureSizesOfAccelerationStructure(NYQAccelerationStructure& structure,
                                                                      NYQ4BufferRange buffer) = 0;
    /// Not supported: always returns false.
    virtual bool writeGenericBVHStructureSizesOfAccelerationStructure(NYQAccelerationStructure* structure,
                                                                      NYQGenericBVHDescriptor* into) = 0;
    /// Returns false and encodes nothing if an argument is null or the version unknown.
    virtual bool writeGenericBVHStructureOfAccelerationStructure(NYQAccelerationStructure* structure,
                                                                 NYQGenericBVHDescriptor* into) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    // Mappings of tier-2 sparse textures. If a call takes a span and pointers to arrays, each array must be as long as
    // the span.
    virtual void updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                                       std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) = 0;
    virtual void updateTextureMappings(NYQTexture* texture, std::span<const NYQRegion> regions, const uint64_t* levels,
                                       const uint64_t* slices, NYQHeap* heap,
                                       const NYQSparseTextureMappingMode* rangeModes, const uint64_t* rangeOffsets) = 0;
    virtual void copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                                std::span<const NYQ4CopySparseTextureMappingOperation> operations) = 0;
    virtual void copyTextureMappingsFromTexture(NYQTexture* source, const uint64_t* sourceSlices,
                                                const uint64_t* sourceLevels, const NYQOrigin* sourceOrigins,
                                                std::span<const NYQSize> sourceSizes, NYQTexture* destination,
                                                const uint64_t* destinationSlices, const uint64_t* destinationLevels,
                                                const NYQOrigin* destinationOrigins) = 0;

    /// Does nothing. Use residency sets instead.
    void useResources(std::span<const NYQResource* const>, NYQResourceUsage) {}
};

}  // namespace nyxel
