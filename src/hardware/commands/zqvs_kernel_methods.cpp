/*
 * Derives core counts and an erratum check from the configuration record; both counts read the
 * mask that maskInUse() picks.
 */
#include "hardware/commands/zqvs_kernel_methods.h"

#include <algorithm>
#include <bit>

namespace ZQV {

uint32_t ZQVGPUCoreConfig::enabledCoreCount() const {
    return std::popcount(maskInUse()[0]) + std::popcount(maskInUse()[1]);
}

uint32_t ZQVGPUCoreConfig::maxCoresInCluster() const {
    constexpr uint32_t kMaskBits = 128;
    const CoreMask& mask = maskInUse();
    std::array<uint32_t, kMaskBits> enabledInCluster{};
    // The cap keeps both indices below in range, and a zero coresPerCluster skips the loop with
    // its division.
    const uint64_t coreSlots = std::min<uint64_t>(uint64_t{clusterCount} * coresPerCluster, kMaskBits);
    for (uint32_t core = 0; core < coreSlots; ++core) {
        // With 10 cores per cluster, core 73 is bit 9 of mask[1] and counts towards cluster 7.
        enabledInCluster[core / coresPerCluster] += (mask[core / 64] >> core % 64) & 1;
    }
    return std::ranges::max(enabledInCluster);
}

bool ZQVGPUCoreConfig::needsNoStateLoadWaits() const {
    constexpr std::array<uint32_t, 3> kVariants{23, 24, 26};
    return revision == GpuRevision::B1 && std::ranges::count(kVariants, coreVariant) != 0;
}

}  // namespace ZQV
