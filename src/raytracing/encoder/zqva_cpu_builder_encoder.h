// An acceleration-structure encoder that works on shared memory with the CPU, at once. It builds nothing, and having no
// work on the GPU it has none to order or to keep resident. It is for a host's framework, which makes one to size, copy
// or serialise structures without a command buffer; the driver hands out none itself.
#pragma once

#include "platform/nyxel/acceleration_structure_encoder.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// A command whose bytes do not fit, or are out of the CPU's reach, writes a diagnostic and nothing else.
class ZQVQ7TFamilyRayTracingCPUBuilder final : public _NYQAccelerationStructureCommandEncoder {
public:
    static NYQAccelerationStructureSizes calcAllocSizesFromDescriptor(const Descriptor&) { return {0, 16, 16}; }

    using _NYQAccelerationStructureCommandEncoder::writeCompactedAccelerationStructureSize;
    void copyAndCompactAccelerationStructure(Structure& source, Structure& destination) override;
    void writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer, uint64_t offset) override;
    void writeSerializedAccelerationStructureSize(Structure& structure, NYQBuffer& sizeBuffer,
                                                  uint64_t sizeBufferOffset) override;
    void writeDeserializedAccelerationStructureSize(NYQBuffer& serialized, uint64_t serializedOffset,
                                                    NYQBuffer& sizeBuffer, uint64_t sizeBufferOffset) override;
    void serializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) override;

    uint64_t globalTraceObjectID() const override { return 0; }
    bool skipRender() const override { return false; }
    void endEncoding() override {}
    void buildAccelerationStructure(Structure&, const Descriptor&, NYQBuffer&, uint64_t) override {}
    void useResource(const NYQResource*, NYQResourceUsage) override {}
    void useResources(std::span<const NYQResource* const>, NYQResourceUsage) override {}
    void useHeap(const NYQHeap*) override {}
    void useHeaps(std::span<const NYQHeap* const>) override {}
    void updateFence(const NYQFence*) override {}
    void waitForFence(const NYQFence*) override {}
    void barrierAfterQueueStages(NYQStages, NYQStages) override {}
    void sampleCountersInBuffer(const NYQCounterSampleBuffer*, uint64_t, bool) override {}
    void insertDebugSignpost(std::string_view) override {}
    void pushDebugGroup(std::string_view) override {}
    void popDebugGroup() override {}
};

}  // namespace ZQV
