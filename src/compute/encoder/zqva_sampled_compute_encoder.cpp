#include "compute/encoder/zqva_sampled_compute_encoder.h"

namespace ZQV {

bool ZQVQ7TFamilySampledComputeContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                              const ComputeContextConfig& config,
                                                              ProgramInfoRing ring) {
    if (!ZQVQ7TFamilyComputeContext::initWithCommandBuffer(commandBuffer, config)) {
        return false;
    }
    ring_ = ring;
    context().takeSamplingIdentifier();
    return true;
}

void ZQVQ7TFamilySampledComputeContext::reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                                const ComputeContextConfig& config,
                                                                ProgramInfoRing ring) {
    ZQVQ7TFamilyComputeContext::reInitWithCommandBuffer(commandBuffer, config);
    ring_ = ring;
}

void ZQVQ7TFamilySampledComputeContext::dispatchThreadgroups(NYQSize threadgroupsPerGrid,
                                                             NYQSize threadsPerThreadgroup) {
    sample(threadsPerThreadgroup,
           [&] { return context().dispatchThreadgroups(threadgroupsPerGrid, threadsPerThreadgroup); });
}

void ZQVQ7TFamilySampledComputeContext::dispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) {
    sample(threadsPerThreadgroup, [&] { return context().dispatchThreads(threadsPerGrid, threadsPerThreadgroup); });
}

void ZQVQ7TFamilySampledComputeContext::dispatchThreadgroupsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                                               NYQSize threadsPerThreadgroup) {
    if (!checkObject(buffer, "buffer")) {
        return;
    }
    sample(threadsPerThreadgroup, [&] {
        return context().dispatchThreadgroupsIndirect(BufferPosition::in(*buffer, offset), threadsPerThreadgroup);
    });
}

void ZQVQ7TFamilySampledComputeContext::dispatchThreadsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) {
    if (!checkObject(buffer, "buffer")) {
        return;
    }
    sample({1, 1, 1}, [&] { return context().dispatchThreadsIndirect(BufferPosition::in(*buffer, offset)); });
}

void ZQVQ7TFamilySampledComputeContext::sample(NYQSize threadsPerThreadgroup, sys::FunctionRef<bool()> dispatch) {
    if (!isEncoding("A dispatch") || !context().canDispatch(threadsPerThreadgroup)) {
        return;
    }
    const UserCommandScope scope(context().capture());
    if (dispatch()) {
        ring_.write(context().device, ProgramInfoRecord::Tag::Kernel, context().pipeline()->variant(),
                    context().trace.encoderTraceId, sequence_++);
    }
}

}  // namespace ZQV
