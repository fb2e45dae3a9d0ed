// The classic interface's encoder for acceleration structures, and what it shares with the newer compute encoder.
#pragma once

#include <nyxel/acceleration_structure_descriptor.h>
#include <nyxel/argument_types.h>
#include <nyxel/command_encoder.h>
#include <nyxel/compute_pass.h>

#include <array>

namespace nyxel {

using NYQAccelerationStructureRefitOptions = uint64_t;
inline constexpr NYQAccelerationStructureRefitOptions NYQAccelerationStructureRefitOptionVertexData = 1;
inline constexpr NYQAccelerationStructureRefitOptions NYQAccelerationStructureRefitOptionPerPrimitiveData = 2;
inline constexpr NYQAccelerationStructureRefitOptions NYQAccelerationStructureRefitOptionAll = ~uint64_t{0};

/// The structures to which an instance structure refers. Serialized instances contain indices into this list.
using NYQAccelerationStructures = std::span<NYQAccelerationStructure* const>;

struct NYQAccelerationStructurePassDescriptor {
    NYQPassSampleBufferAttachments sampleBufferAttachments{};

    NYQComputePassDescriptor convertToComputePassDescriptor() const {
        return {.sampleBufferAttachments = sampleBufferAttachments};
    }
};

inline constexpr uint64_t NYQGenericBVHFirstVersion = 256;
inline constexpr uint64_t NYQGenericBVHLatestVersion = 261;

/// The sizes in bytes of the buffers that an NYQGenericBVHDescriptor needs. The GPU writes this struct.
struct NYQGenericBVHSizes {
    uint64_t headerBufferSize = 0;
    uint64_t innerNodeBufferSize = 0;
    uint64_t leafNodeBufferSize = 0;
    uint64_t primitiveBufferSize = 0;
    uint64_t geometryBufferSize = 0;
    uint64_t instanceTransformBufferSize = 0;
    uint64_t perPrimitiveDataBufferSize = 0;
    uint64_t controlPointBufferSize = 0;
};

/// Receives an acceleration structure in a form that tools can read.
class NYQGenericBVHDescriptor final : public NYQObject {
public:
    std::array<const NYQBufferAndOffset*, 8> buffers() const {
        return {&headerBuffer,   &innerNodeBuffer,         &leafNodeBuffer,         &primitiveBuffer,
                &geometryBuffer, &instanceTransformBuffer, &perPrimitiveDataBuffer, &controlPointBuffer};
    }

    uint64_t version = NYQGenericBVHLatestVersion;
    NYQBufferAndOffset headerBuffer, innerNodeBuffer, leafNodeBuffer, primitiveBuffer, geometryBuffer;
    NYQBufferAndOffset instanceTransformBuffer, perPrimitiveDataBuffer, controlPointBuffer;
    NYQGenericBVHSizes sizes;
};

/// The encoder may delay commands, and reorder those that touch different memory. It never delays or reorders fences,
/// debug groups and barriers.
class NYQAccelerationStructureCommandEncoder : public NYQCommandEncoder {
public:
    using Structure = NYQAccelerationStructure;
    using Descriptor = NYQAccelerationStructureDescriptor;

    virtual void buildAccelerationStructure(Structure& structure, const Descriptor& descriptor,
                                            NYQBuffer& scratchBuffer, uint64_t scratchBufferOffset) = 0;
    /// Refits `source` in place if `destination` is null. `source` must have been built with
    /// NYQAccelerationStructureUsageRefit. `scratchBuffer` may be null.
    virtual void refitAccelerationStructure(
        Structure& source, const Descriptor& descriptor, Structure* destination, NYQBuffer* scratchBuffer,
        uint64_t scratchBufferOffset,
        NYQAccelerationStructureRefitOptions options = NYQAccelerationStructureRefitOptionAll) = 0;
    virtual void copyAccelerationStructure(Structure& source, Structure* destination) = 0;
    virtual void copyAndCompactAccelerationStructure(Structure& source, Structure& destination) = 0;
    /// Writes the size as a 32-bit word.
    virtual void writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;
    /// Writes eight bytes for NYQDataType::ULong, and four for any other type.
    virtual void writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer, uint64_t offset,
                                                         NYQDataType sizeDataType) = 0;

    virtual void useResource(const NYQResource* resource, NYQResourceUsage usage) = 0;
    virtual void useResources(std::span<const NYQResource* const> resources, NYQResourceUsage usage) = 0;
    virtual void useHeap(const NYQHeap* heap) = 0;
    virtual void useHeaps(std::span<const NYQHeap* const> heaps) = 0;
    virtual void updateFence(const NYQFence* fence) = 0;
    virtual void waitForFence(const NYQFence* fence) = 0;
    virtual void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) = 0;
    /// Not supported: this GPU takes samples only where a pass begins and ends.
    virtual void sampleCountersInBuffer(const NYQCounterSampleBuffer* buffer, uint64_t sampleIndex, bool barrier) = 0;
    virtual void insertDebugSignpost(std::string_view text) = 0;
    virtual void pushDebugGroup(std::string_view name) = 0;
    virtual void popDebugGroup() = 0;

    // Serialization, not for applications, but for tools and the Nyxel framework. Sizes are written as 64-bit words.

    virtual void writeSerializedAccelerationStructureSize(Structure& structure, NYQBuffer& sizeBuffer,
                                                          uint64_t sizeBufferOffset) = 0;
    virtual void writeDeserializedAccelerationStructureSize(NYQBuffer& serialized, uint64_t serializedOffset,
                                                            NYQBuffer& sizeBuffer, uint64_t sizeBufferOffset) = 0;
    virtual void serializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void serializeInstanceAccelerationStructure(Structure& structure, NYQAccelerationStructures primitives,
                                                        NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void deserializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset,
                                                           const Descriptor* descriptor = nullptr) = 0;
    virtual void deserializeInstanceAccelerationStructure(Structure& structure, NYQAccelerationStructures primitives,
                                                          NYQBuffer& buffer, uint64_t offset,
                                                          const Descriptor* descriptor = nullptr) = 0;
    virtual void writeAccelerationStructureSerializationData(Structure& structure, NYQBuffer& buffer,
                                                             uint64_t offset) = 0;
    virtual void writeAccelerationStructureTraversalDepth(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;

    /// False if an argument is null or `into->version` unknown. Sets `into->sizes` when the command buffer completes.
    virtual bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                                      NYQGenericBVHDescriptor* into) = 0;
    /// Returns false and encodes nothing if an argument is null or `into->version` unknown.
    virtual bool writeGenericBVHStructureOfAccelerationStructure(Structure* structure,
                                                                 NYQGenericBVHDescriptor* into) = 0;

    // Older calls for serialization and tools, which this driver does not support.

    virtual void serializeAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void deserializeAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void deserializeAccelerationStructure(Structure& structure, NYQAccelerationStructures primitives,
                                                  NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void writeDeserializedPrimitiveAccelerationStructureSizes(NYQBuffer& serialized, uint64_t serializedOffset,
                                                                      NYQBuffer& sizesBuffer,
                                                                      uint64_t sizesBufferOffset) = 0;
    virtual void writeGeometrySizeOfAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void writeGeometryOfAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) = 0;
    virtual void writeGenericBVHStructureSizesOfAccelerationStructure(Structure& structure, NYQBuffer& buffer,
                                                                      uint64_t offset) = 0;
    /// `buffers`: header, inner nodes, leaf nodes, primitives, geometries, instance transforms, control points.
    virtual void writeGenericBVHStructureOfAccelerationStructure(Structure& structure,
                                                                 std::span<const NYQBufferAndOffset, 7> buffers) = 0;
};

}  // namespace nyxel
