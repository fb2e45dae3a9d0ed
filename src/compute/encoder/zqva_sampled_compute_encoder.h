// The classic compute encoder for profiling tools: it also tells them which code each dispatch runs.
#pragma once

#include "compute/encoder/zqva_compute_encoder.h"
#include "programs/profiling/zqvs_program_info_ring.h"

namespace ZQV {

class ZQVQ7TFamilySampledComputeContext final : public ZQVQ7TFamilyComputeContext {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const ComputeContextConfig& config,
                               ProgramInfoRing ring);
    void reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const ComputeContextConfig& config,
                                 ProgramInfoRing ring);

    void dispatchThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerThreadgroup) override;
    void dispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) override;
    void dispatchThreadgroupsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                NYQSize threadsPerThreadgroup) override;
    void dispatchThreadsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) override;

private:
    void sample(NYQSize threadsPerThreadgroup, sys::FunctionRef<bool()> dispatch);

    ProgramInfoRing ring_;
    uint32_t sequence_ = 0;
};

}  // namespace ZQV
