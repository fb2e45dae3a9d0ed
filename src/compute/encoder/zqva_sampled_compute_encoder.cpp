#include "compute/encoder/zqva_sampled_compute_encoder.h"

#include "hardware/zqvs_program_info_record.h"

namespace ZQV {

bool ZQVQ7TFamilySampledComputeContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                              const ComputeContextConfig& config,
                                                              ProgramInfoRing ring) {
    if (!ZQVQ7TFamilyComputeContext::initWithCommandBuffer(commandBuffer, config)) {
        return false;
    }
    ring_ = ring;
    if (ShaderSampling& sampling = context().device.shaderSampling; !sampling.isEmptyMapping()) {
        context().encoderIdentifier = sampling.nextIdentifier();
        context().hasSamplingIdentifier = true;
    }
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
    sample(threadsPerThreadgroup, [&] {
        return context().dispatchThreadgroupsIndirect(IndirectArguments::in(*buffer, offset), threadsPerThreadgroup);
    });
}

void ZQVQ7TFamilySampledComputeContext::dispatchThreadsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) {
    sample({1, 1, 1}, [&] { return context().dispatchThreadsIndirect(IndirectArguments::in(*buffer, offset)); });
}

void ZQVQ7TFamilySampledComputeContext::sample(NYQSize threadsPerThreadgroup, sys::FunctionRef<bool()> dispatch) {
    if (!context().fitsPipeline(threadsPerThreadgroup)) {
        return;
    }
    const UserCommandScope scope(context().capture());
    if (dispatch()) {
        writeProgramInfo();
        ++sequence_;
    }
}

void ZQVQ7TFamilySampledComputeContext::writeProgramInfo() {
    if (!ring_.records || ring_.capacity == 0) {
        return;
    }
    uint32_t first = context().encoderIdentifier;
    uint32_t second = sequence_;
    if (context().device.shaderSampling.isEmptyMapping()) {
        std::swap(first, second);
    }
    const ProgramBlock& code = context().pipeline()->variant().code();
    const ProgramInfoRecord record{
        ProgramInfoRecord::kTag(ProgramInfoRecord::kKernelTag) | ProgramInfoRecord::kFirst(first), second,
        code.address(), code.address() + code.size()};
    storeUnaligned(static_cast<std::byte*>(ring_.records) + ring_.index * sizeof record, record);
    ring_.index = (ring_.index + 1) % ring_.capacity;
}

}  // namespace ZQV
