// Decodes the input of the driver's kernel that chooses threadgroup sizes for indirect dispatches before their launch.
#pragma once

#include "compute/zqvs_compute_arguments.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

inline bool runsKernel(const StateLoadTrace& registers, const ZQV::ComputePipeline& pipeline) {
    const ZQV::ProgramBlock& code = pipeline.variant().code();
    return registers.shaderAddress.value_or(0) - code.address() < code.size();
}

/// What the kernel that chooses threadgroup sizes reads for each dispatch. Empty if `registers` are another kernel's.
inline std::vector<ZQV::indirectTGOptParams> optimizerEntriesOf(ZQV::Device& device, const KernelCommand& command,
                                                                const StateLoadTrace& registers) {
    if (!runsKernel(registers, createTGOptimizationDriverShaderAndBufferIfNeeded(device))) {
        return {};
    }
    return readArrayAt<ZQV::indirectTGOptParams>(command.memoryFrom(registers.pointer(2)), 0,
                                                 command.read<uint16_t>(registers.pointer(4)));
}

}  // namespace nyxel::test
