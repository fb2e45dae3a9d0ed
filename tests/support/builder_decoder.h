// Decodes the acceleration-structure builder's launches in a compute command: their kernels and buffers.
#pragma once

#include "tests/support/compute_stream_decoder.h"

#include <array>

namespace nyxel::test {

struct BuilderLaunch {
    static constexpr uint32_t kForeign = ~0u;

    uint32_t kernel = kForeign;  ///< The index among the builder's kernels.
    bool alternative = false;
    ZQV::CDM::Launch launch;
    std::array<ZQV::GpuAddress, 22> buffers{};
    uint32_t threadgroupMemoryBytes = 0;

    uint32_t threads() const { return launch.threadsPerGrid[0]; }
    uint32_t threadgroupSize() const { return launch.threadsPerThreadgroup[0]; }
};

using BuilderLaunches = std::vector<BuilderLaunch>;

/// Buffers are only decoded for the builder's own launches.
BuilderLaunches decodeBuilderLaunches(NYQDevice& device, const KernelCommand& command);

/// Alternative forms of a kernel are named after the first one, as in "SplitNodes+1".
std::string builderKernelName(uint32_t kernel);

/// Returns false if the submission has no acceleration-structure encoder's pass.
bool printBuilderPasses(const WordPrinter& printer, NYQDevice& device, const TravikSubmission& submission);

}  // namespace nyxel::test
