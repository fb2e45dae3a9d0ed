// Decodes the acceleration-structure builder's launches in a compute command: their kernels and buffers.
#pragma once

#include "tests/support/compute_stream_decoder.h"

#include <array>

namespace nyxel::test {

struct BuilderLaunch {
    static constexpr uint32_t kForeign = ~0u;

    uint32_t kernel = kForeign;  ///< A BVHKernelWord index. `kForeign` if it builds no acceleration structures.
    bool alternative = false;
    ZQV::CDM::Launch launch;
    std::array<ZQV::GpuAddress, 22> buffers{};
    uint32_t threadgroupMemoryBytes = 0;

    uint32_t threads() const { return launch.threadsPerGrid[0]; }
    uint32_t threadgroupSize() const { return launch.threadsPerThreadgroup[0]; }
};

using BuilderLaunches = std::vector<BuilderLaunch>;

/// Includes the launches of kernels that don't build acceleration structures, but without their buffers.
BuilderLaunches decodeBuilderLaunches(NYQDevice& device, const KernelCommand& command);

/// For example "SplitNodes", or "SplitNodes+1" for the second variant of that kernel.
std::string builderKernelName(uint32_t kernel);

/// Returns false if the submission has no acceleration-structure encoder's pass.
bool printBuilderPasses(const WordPrinter& printer, NYQDevice& device, const TravikSubmission& submission);

}  // namespace nyxel::test
