// An acceleration-structure encoder that measures, copies and serialises structures with the CPU, during the call. It
// can't build any. The driver doesn't use it: a framework of the system creates it for work without a command buffer.
#pragma once

#include "platform/nyxel/acceleration_structure_encoder.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// If the memory is too small or not accessible to the CPU, a command only writes a diagnostic.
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
