// The command buffers and queues that applications receive: those of the submission layer, completed by the
// factories that name each class of encoder.
#pragma once

#include "submission/zqva_command_buffer.h"
#include "submission/zqva_command_buffer_next.h"
#include "submission/zqva_command_queue_next.h"

namespace ZQV {

struct ComputeContextConfig;
class ZQVQ7TFamilyComputeContext;

class ZQVQ7TCommandBuffer final : public ZQVQ7TFamilyCommandBuffer {
public:
    // zqva_compute_encoder_factories.cpp
    Ref<NYQComputeCommandEncoder> computeCommandEncoder() override;
    Ref<NYQComputeCommandEncoder> computeCommandEncoderWithDispatchType(NYQDispatchType type,
                                                                        uint32_t substreamCount) override;
    Ref<NYQComputeCommandEncoder> computeCommandEncoderWithDescriptor(
        const NYQComputePassDescriptor& descriptor) override;
    Ref<NYQComputeCommandEncoder> sampledComputeCommandEncoderWithProgramInfoBuffer(void* programInfoBuffer,
                                                                                    uint32_t capacity) override;
    Ref<NYQComputeCommandEncoder> sampledComputeCommandEncoderWithDispatchType(NYQDispatchType type,
                                                                               void* programInfoBuffer,
                                                                               uint32_t capacity) override;
    Ref<NYQComputeCommandEncoder> sampledComputeCommandEncoderWithDescriptor(const NYQComputePassDescriptor& descriptor,
                                                                             void* programInfoBuffer,
                                                                             uint32_t capacity) override;
    ComputeContextConfig computeConfigFor(const NYQComputePassDescriptor& descriptor) const;
    Ref<ZQVQ7TFamilyComputeContext> computeCommandEncoderWithConfig(const ComputeContextConfig& config,
                                                                    bool allowsCoalescing);
};

class ZQVQ7TCommandBuffer_nyqnext final : public ZQVQ7TFamilyCommandBuffer_nyqnext {
public:
    // zqva_compute_encoder_factories.cpp
    Ref<NYQ4ComputeCommandEncoder> computeCommandEncoder() override;
    Ref<NYQ4ComputeCommandEncoder> sampledComputeCommandEncoder(void* programInfoBuffer, uint32_t capacity) override;
    Ref<NYQ4MachineLearningCommandEncoder> machineLearningCommandEncoder() override;
    void writeTimestampIntoHeap(const NYQ4CounterHeap* heap, uint64_t index) override;
};

class ZQVQ7TCommandQueue final : public ZQVQ7TFamilyCommandQueue {
protected:
    Ref<ZQVQ7TFamilyCommandBuffer> allocCommandBuffer() const override { return makeRef<ZQVQ7TCommandBuffer>(); }
};

class ZQVQ7TCommandQueue_nyqnext final : public ZQVQ7TFamilyCommandQueue_nyqnext {
public:
    void updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                               std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) override;
    void copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                        std::span<const NYQ4CopySparseTextureMappingOperation> operations) override;

private:
    // Under the mapping lock.

    /// Null when no command buffer can be made.
    ZQVQ7TCommandBuffer_nyqnext* beginMapping();
    /// Writes nothing without runs.
    void writeMappingCommand(KernelCommandType type, const NYQResource* source, const NYQResource& destination,
                             std::span<const SparseMappingCommand::Entry> runs);
};

}  // namespace ZQV
