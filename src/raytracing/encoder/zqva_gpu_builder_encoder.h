// The classic interface's acceleration-structure encoder, which encodes through a compute encoder of its own.
#pragma once

#include "memory/zqvs_pooled_allocator.h"
#include "platform/nyxel/acceleration_structure_encoder.h"
#include "platform/travik/commands/command_buffer.h"
#include "raytracing/zqvs_gpu_builder.h"

#include <nyxel/command_buffer.h>
#include <nyxel/compute_encoder.h>

namespace ZQV {

// Splits its interface in two. Acceleration-structure commands go to `_impl`, after a check that
// encoding is still open. Resource, fence, counter and debug calls go straight to
// `_computeEncoder`. The order of use is initWithCommandBuffer, commands, endEncoding; if the last
// is left out, destroy() makes up for it.
class ZQVQ7TFamilyRayTracingGPUBuilder final : public _NYQAccelerationStructureCommandEncoder {
public:
    // A null `descriptor` stands for a default pass. Unless this returns true, the object has no
    // builder and accepts no commands.
    bool initWithCommandBuffer(TravikNyxelCommandBuffer& commandBuffer,
                               const NYQAccelerationStructurePassDescriptor* descriptor);

    void endEncoding() override;
    void setLabel(std::string_view label) override;
    // Answered by the internal encoder without a null check, so initWithCommandBuffer must have
    // succeeded before this is called.
    uint64_t globalTraceObjectID() const override { return _computeEncoder->globalTraceObjectID(); }
    bool skipRender() const override { return _computeEncoder->skipRender(); }

    void buildAccelerationStructure(Structure& structure, const Descriptor& descriptor, NYQBuffer& scratchBuffer,
                                    uint64_t scratchBufferOffset) override;
    // A null `destination` refits `source` in place. The scratch buffer and its offset are
    // ignored.
    void refitAccelerationStructure(Structure& source, const Descriptor& descriptor, Structure* destination,
                                    NYQBuffer* scratchBuffer, uint64_t scratchBufferOffset,
                                    NYQAccelerationStructureRefitOptions options) override;
    // As for a refit, `destination` may be null, and then just the source's buffer is declared.
    void copyAccelerationStructure(Structure& source, Structure* destination) override;
    void copyAndCompactAccelerationStructure(Structure& source, Structure& destination) override;
    void writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer, uint64_t offset) override;
    void writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer, uint64_t offset,
                                                 NYQDataType sizeDataType) override;
    void writeSerializedAccelerationStructureSize(Structure& structure, NYQBuffer& sizeBuffer,
                                                  uint64_t sizeBufferOffset) override;
    void writeDeserializedAccelerationStructureSize(NYQBuffer& serialized, uint64_t serializedOffset,
                                                    NYQBuffer& sizeBuffer, uint64_t sizeBufferOffset) override;
    void serializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset) override;
    void serializeInstanceAccelerationStructure(Structure& structure, NYQAccelerationStructures primitives,
                                                NYQBuffer& buffer, uint64_t offset) override;
    // The descriptor isn't used, either here or by the instance variant.
    void deserializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer, uint64_t offset,
                                                   const Descriptor* descriptor) override;
    void deserializeInstanceAccelerationStructure(Structure& structure, NYQAccelerationStructures primitives,
                                                  NYQBuffer& buffer, uint64_t offset,
                                                  const Descriptor* descriptor) override;
    void writeAccelerationStructureSerializationData(Structure& structure, NYQBuffer& buffer, uint64_t offset) override;
    void writeAccelerationStructureTraversalDepth(Structure& structure, NYQBuffer& buffer, uint64_t offset) override;
    // Returns false for a null argument, a version that isn't generic, a failed allocation of the
    // temporary buffer or an encoder that has ended.
    bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                              NYQGenericBVHDescriptor* into) override;
    // The caller sets the target buffers in `into` beforehand, since the command declares and
    // fills those it finds there.
    bool writeGenericBVHStructureOfAccelerationStructure(Structure* structure, NYQGenericBVHDescriptor* into) override;

    // Not gated by beginCommand: this and the forwarding calls below neither flush the builder nor
    // test `_commandBuffer`, but act on the compute encoder directly.
    void useResource(const NYQResource* resource, NYQResourceUsage usage) override {
        _computeEncoder->useResource(resource, usage);
    }
    void useResources(std::span<const NYQResource* const> resources, NYQResourceUsage usage) override {
        _computeEncoder->useResources(resources, usage);
    }
    void useHeap(const NYQHeap* heap) override { _computeEncoder->useHeap(heap); }
    void useHeaps(std::span<const NYQHeap* const> heaps) override { _computeEncoder->useHeaps(heaps); }
    void updateFence(const NYQFence* fence) override { _computeEncoder->updateFence(fence); }
    void waitForFence(const NYQFence* fence) override { _computeEncoder->waitForFence(fence); }
    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) override {
        _computeEncoder->barrierAfterQueueStages(afterQueueStages, beforeStages);
    }
    void sampleCountersInBuffer(const NYQCounterSampleBuffer* buffer, uint64_t sampleIndex, bool barrier) override {
        _computeEncoder->sampleCountersInBuffer(buffer, sampleIndex, barrier);
    }
    void insertDebugSignpost(std::string_view text) override { _computeEncoder->insertDebugSignpost(text); }
    void pushDebugGroup(std::string_view name) override { _computeEncoder->pushDebugGroup(name); }
    void popDebugGroup() override { _computeEncoder->popDebugGroup(); }

private:
    void destroy() override;

    // Called first by every command. Returns false, with a report, once encoding has ended.
    bool beginCommand(const Descriptor* descriptor = nullptr, const char* call = __builtin_FUNCTION());
    // Does as beginCommand, but flushes the builder first. `__builtin_FUNCTION()` as a default
    // argument is evaluated at the call site, so a report names the calling method.
    bool beginImmediateCommand(const char* call = __builtin_FUNCTION());

    // Valid only after beginCommand or beginImmediateCommand has returned true, as `_impl` is null
    // once encoding has ended.
    void use(const NYQResource& resource, ResourceUsage usage) { _impl->dispatcher().use(&resource, usage); }
    void useWithBuffer(const Structure& structure, ResourceUsage usage);
    void serialize(Structure& structure, ReferencedStructures referenced, NYQBuffer& buffer, uint64_t offset);
    void deserialize(Structure& structure, ReferencedStructures referenced, NYQBuffer& buffer, uint64_t offset);

    Ref<TravikNyxelCommandBuffer> _commandBuffer;  ///< Null once encoding has ended.
    // Not released by endEncoding, so after a successful start the calls forwarded to it don't
    // meet a null pointer, even late ones.
    Ref<NYQComputeCommandEncoder> _computeEncoder;
    // Taken from the device's pool of builders by initWithCommandBuffer and dropped by
    // endEncoding, ahead of this object's own end.
    Pooled<RayTracingGPUBuilderGen1> _impl;
};

}  // namespace ZQV
