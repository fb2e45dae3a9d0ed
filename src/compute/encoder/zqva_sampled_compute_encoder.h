// A compute encoder that also tells profiling tools which code each dispatch runs.
#pragma once

#include "compute/encoder/zqva_compute_encoder.h"
#include "programs/profiling/zqvs_program_info_ring.h"

namespace ZQV {

// Receives each dispatch through sample(), because its constructor sets the base's flag.
class ZQVQ7TFamilySampledComputeContext final : public ZQVQ7TFamilyComputeContext {
public:
    ZQVQ7TFamilySampledComputeContext() { isSampled_ = true; }

    // Differs from the base's method by the ring, and hides it.
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const ComputeContextConfig& config,
                               ProgramInfoRing ring);
    void reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const ComputeContextConfig& config,
                                 ProgramInfoRing ring);

private:
    void sample(const NYQSize& threadsPerThreadgroup, sys::FunctionRef<bool()> encode) final;

    ProgramInfoRing ring_;
    // Number of the next record. It counts encoded dispatches over the encoder's life, including
    // continued passes.
    uint32_t sequence_ = 0;
};

}  // namespace ZQV
