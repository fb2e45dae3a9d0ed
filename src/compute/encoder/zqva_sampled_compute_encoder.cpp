/*
 * Adds profiling records to the dispatches of the compute encoder. The base's dispatch() calls
 * sample() instead of encoding directly, and sample() encodes the dispatch and then writes a
 * record of the pipeline variant to the ring. Both init methods supply that ring, so one of them
 * must run before the first dispatch.
 */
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
    // The next encoder may come with another ring. The sequence number is not reset and runs on
    // through the continued pass.
    ring_ = ring;
}

void ZQVQ7TFamilySampledComputeContext::sample(const NYQSize& threadsPerThreadgroup, sys::FunctionRef<bool()> encode) {
    // A dispatch that cannot run opens no capture scope and writes no record.
    if (!context().canDispatch(threadsPerThreadgroup)) {
        return;
    }
    const UserCommandScope scope(context().capture());
    // The number advances just for encoded dispatches: if the second of three fails, the others
    // get 0 and 1.
    if (encode()) {
        ring_.write(context().device, ProgramInfoRecord::Tag::Kernel, context().pipeline()->variant(),
                    context().trace.encoderTraceId, sequence_++);
    }
}

}  // namespace ZQV
