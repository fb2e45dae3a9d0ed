// Sizes of the areas in which the GPU saves a command's state when it switches to another context.
#pragma once

#include "support/zqvs_math.h"

namespace ZQV {

struct ContextSwitchSizes {
    uint64_t fastRender = 0;
    uint64_t compute = 0;
    uint64_t renderFirst = 0;
    uint64_t renderSecond = 0;

    /// `clusterCount` must not be 0.
    static constexpr ContextSwitchSizes of(uint32_t coreCount, uint32_t clusterCount) {
        const uint64_t clusters = clusterCount;
        const uint64_t clusterTileState = alignDown(coreCount / clusters * 96 + 367, 32);
        const uint64_t first = clusters == 1 ? 640 : alignDown(clusters * 640 + 671, 128);
        return {
            .fastRender = alignUp(clusterTileState, 128) * clusters + 128,
            .compute = clusters * 1792 + 3456,
            .renderFirst = first,
            .renderSecond = first + clusters * 1632 + (clusters == 1 ? 0 : 2016),
        };
    }
};

}  // namespace ZQV
