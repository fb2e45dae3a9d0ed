// The command buffers and queues that applications get. They add the creation of encoders to the classes of the
// submission layer.
#pragma once

#include "submission/zqva_command_buffer.h"
#include "submission/zqva_newer_command_buffer.h"
#include "submission/zqva_newer_command_queue.h"

namespace ZQV {

struct BufferPosition;
struct ComputeContextConfig;
class ZQVQ7TFamilyComputeContext;

/// What an encoder references to keep the device alive: its command queue. References to the device itself would make
/// all threads contend for its reference count.
inline const NYQObject& deviceHolderOf(const ZQVQ7TFamilyCommandBuffer& commandBuffer) {
    return *commandBuffer.commandQueue();
}

/// Returns an empty Ref if the encoder can't be initialised.
template <class Encoder, class CommandBufferClass, class... Arguments>
Ref<Encoder> newEncoder(CommandBufferClass& commandBuffer, const Arguments&... arguments) noexcept {
    auto encoder = makeRef<Encoder>();
    if (!encoder->initWithCommandBuffer(commandBuffer, arguments...)) {
        return nullptr;
    }
    encoder->holdDeviceThrough(deviceHolderOf(commandBuffer));
    return encoder;
}

class ZQVQ7TCommandBuffer final : public ZQVQ7TFamilyCommandBuffer {
public:
    Ref<NYQParallelRenderCommandEncoder> parallelRenderCommandEncoderWithDescriptor(
        const NYQRenderPassDescriptor& descriptor) override;
    Ref<NYQRenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor& descriptor,
                                                                           void* programInfoBuffer,
                                                                           uint32_t capacity) override;

    Ref<NYQBlitCommandEncoder> blitCommandEncoder() override;
    Ref<NYQBlitCommandEncoder> blitCommandEncoderWithDescriptor(const NYQBlitPassDescriptor& descriptor) override;
    Ref<NYQResourceStateCommandEncoder> resourceStateCommandEncoder() override;
    Ref<NYQResourceStateCommandEncoder> resourceStateCommandEncoderWithDescriptor(
        const NYQResourceStatePassDescriptor& descriptor) override;

    Ref<NYQRenderCommandEncoder> renderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor& descriptor) override;

    Ref<NYQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoder() override;
    Ref<NYQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoderWithDescriptor(
        const NYQAccelerationStructurePassDescriptor& descriptor) override;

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
    struct DeviceHolder final : NYQDeviceObject {
        explicit DeviceHolder(NYQDevice* device) {
            setDevice(device);
            holdDevice();
        }
    };
    Ref<DeviceHolder> deviceHolder_;

public:
    const NYQObject& deviceHolder() {
        if (!deviceHolder_) {
            deviceHolder_ = makeRef<DeviceHolder>(device());
        }
        return *deviceHolder_;
    }

    /// Creates an encoder. While another encoder of the command buffer is still encoding, reports a failure instead,
    /// and returns an empty Ref.
    template <class Encoder, class... Arguments>
    Ref<Encoder> newOnlyEncoder(const Arguments&... arguments) {
        return checkCanBeginEncoder() && setOpenPartAside() ? newEncoder<Encoder>(*this, arguments...) : nullptr;
    }

    Ref<NYQ4RenderCommandEncoder> renderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor& descriptor,
                                                                     NYQ4RenderEncoderOptions options) override;
    Ref<NYQ4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor& descriptor,
                                                                            void* programInfoBuffer,
                                                                            uint32_t capacity) override;

    void resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range, const NYQ4BufferRange& destination,
                            NYQFence* waitFence, NYQFence* updateFence) override;
    void resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range, NYQBuffer* destination, uint64_t offset,
                            NYQFence* waitFence, NYQFence* updateFence) override;
    void encodeCounterResolve(const NYQ4CounterHeap& heap, NYQRange range, const BufferPosition& destination,
                              NYQFence* waitFence, NYQFence* updateFence);
    /// Creates the encoder on the first call. Null if there is no memory for it.
    SparseMappingEncoder* allocateInternalSparseMappingEncoder();

    /// Checks that the heap exists, and that no render pass is suspended. A command between the parts of a suspended
    /// pass would split it.
    bool checkCanUseHeap(const NYQ4CounterHeap* heap, const char* call = __builtin_FUNCTION()) const;
    Ref<NYQ4ComputeCommandEncoder> computeCommandEncoder() override;
    Ref<NYQ4ComputeCommandEncoder> sampledComputeCommandEncoder(void* programInfoBuffer, uint32_t capacity) override;
    Ref<NYQ4MachineLearningCommandEncoder> machineLearningCommandEncoder() override;
    void encodeSyncCompute(StageBarrier backFacing, StageBarrier frontFacing) override;
    void writeTimestampIntoHeap(const NYQ4CounterHeap* heap, uint64_t index) override;
};

inline const NYQObject& deviceHolderOf(ZQVQ7TCommandBuffer_nyqnext& commandBuffer) {
    return commandBuffer.deviceHolder();
}

class ZQVQ7TCommandQueue final : public ZQVQ7TFamilyCommandQueue {
protected:
    Ref<ZQVQ7TFamilyCommandBuffer> allocCommandBuffer() const override { return makeRef<ZQVQ7TCommandBuffer>(); }
};

class ZQVQ7TCommandQueue_nyqnext final : public ZQVQ7TFamilyCommandQueue_nyqnext {
public:
    void commit(std::span<NYQ4CommandBuffer* const> commandBuffers, const NYQ4CommitOptions* options) override;
    void updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                               std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) override;
    void copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                        std::span<const NYQ4CopySparseTextureMappingOperation> operations) override;

private:
    // The following functions must be called with `mappingLock_` held.

    /// Returns the command buffer that a mapping is encoded in. It keeps `texture` and `source` alive. Null on failure.
    ZQVQ7TCommandBuffer_nyqnext* beginMapping(const NYQTexture& texture, const NYQAllocation* source);
    /// Returns the encoder for textures whose page table the GPU changes. Null on failure.
    SparseMappingEncoder* beginGPUMapping(ZQVQ7TCommandBuffer_nyqnext& commandBuffer);
    void writeMappingCommand(KernelCommandType type, const NYQResource* source, const NYQResource& destination,
                             std::span<const SparseMappingCommand::Entry> runs);
};

}  // namespace ZQV
