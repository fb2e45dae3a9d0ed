// Reads a compute command as the acceleration-structure builder's work: which kernel each launch runs, and on what.
#pragma once

#include "tests/support/compute_stream_decoder.h"

#include <array>

namespace nyxel::test {

struct BuilderLaunch {
    static constexpr uint32_t kForeign = ~0u;

    uint32_t kernel = kForeign;  ///< Its index among the builder's kernels.
    bool alternative = false;
    ZQV::CDM::Launch launch;
    std::array<ZQV::GpuAddress, 22> buffers{};
    uint32_t threadgroupMemoryBytes = 0;

    uint32_t threads() const { return launch.threadsPerGrid[0]; }
    uint32_t threadgroupSize() const { return launch.threadsPerThreadgroup[0]; }
};

using BuilderLaunches = std::vector<BuilderLaunch>;

/// Only the builder's launches have their buffers.
BuilderLaunches decodeBuilderLaunches(NYQDevice& device, const KernelCommand& command);

/// A later form of a kernel is named for the first, as in "SplitNodes+1".
std::string builderKernelName(uint32_t kernel);

/// False when no acceleration-structure encoder has a pass in the submission.
bool printBuilderPasses(const WordPrinter& printer, NYQDevice& device, const TravikSubmission& submission);

}  // namespace nyxel::test
