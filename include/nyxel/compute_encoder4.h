// The newer interface's compute encoder. Its work is concurrent, and the application keeps what it uses resident.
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
    /// Each dispatch takes the table's contents as they are then.
    virtual void setArgumentTable(NYQ4ArgumentTable* table) = 0;

    /// At the address lies an NYQDispatchThreadgroupsIndirectArguments.
    virtual void dispatchThreadgroupsWithIndirectBuffer(uint64_t gpuAddress, NYQSize threadsPerThreadgroup) = 0;
    /// At the address lies an NYQDispatchThreadsIndirectArguments.
    virtual void dispatchThreadsWithIndirectBuffer(uint64_t gpuAddress) = 0;
    using NYQComputeCommands::executeCommandsInBuffer;
    /// The range is a NYQIndirectCommandBufferExecutionRange.
    virtual void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, uint64_t rangeAddress) = 0;

    using NYQBlitCommands::copyFromTexture;
    /// The slices that both have, and the levels that are equally large.
    virtual void copyFromTexture(NYQTexture* source, NYQTexture* destination) = 0;
    /// The colour is packed for the texture's own format, unless another is given.
    virtual void fillTextureWithColor(NYQTexture* texture, uint64_t level, uint64_t slice, const NYQRegion& region,
                                      const NYQClearColor& color, std::optional<NYQPixelFormat> pixelFormat = {}) = 0;

    /// Of the dispatch, blit and acceleration-structure stages, those that have work so far.
    virtual NYQStages stages() = 0;
    virtual void writeTimestampWithGranularity(NYQ4TimestampGranularity granularity, const NYQ4CounterHeap* heap,
                                               uint64_t index) = 0;

    // Acceleration structures. Only a barrier orders two builds.

    virtual void buildAccelerationStructure(NYQAccelerationStructure& structure,
                                            const NYQAccelerationStructureDescriptor& descriptor,
                                            NYQ4BufferRange scratchBuffer) = 0;
    /// In place without a destination. It needs no scratch memory.
    virtual void refitAccelerationStructure(
        NYQAccelerationStructure& source, const NYQAccelerationStructureDescriptor& descriptor,
        NYQAccelerationStructure* destination, NYQ4BufferRange scratchBuffer,
        NYQAccelerationStructureRefitOptions options = NYQAccelerationStructureRefitOptionAll) = 0;
    virtual void copyAccelerationStructure(NYQAccelerationStructure& source, NYQAccelerationStructure* destination) = 0;
    virtual void copyAndCompactAccelerationStructure(NYQAccelerationStructure& source,
                                                     NYQAccelerationStructure& destination) = 0;
    /// As a 64-bit word, like every size that follows.
    virtual void writeCompactedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                         NYQ4BufferRange buffer) = 0;

    // For tools: their stored form and their generic form.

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
    /// Not supported.
    virtual bool writeGenericBVHStructureSizesOfAccelerationStructure(NYQAccelerationStructure* structure,
                                                                      NYQGenericBVHDescriptor* into) = 0;
    /// False, with nothing encoded, for a null argument or an unknown version.
    virtual bool writeGenericBVHStructureOfAccelerationStructure(NYQAccelerationStructure* structure,
                                                                 NYQGenericBVHDescriptor* into) = 0;

    // For tools and the framework.

    // Mappings of tier-2 sparse textures. Each pointer is to as many values as the span beside it has.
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

    /// Residency sets have taken its place.
    void useResources(std::span<const NYQResource* const>, NYQResourceUsage) {}
};

}  // namespace nyxel
