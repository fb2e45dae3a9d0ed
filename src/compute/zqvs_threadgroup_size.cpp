/*
 * Enlarges a threadgroup one axis at a time until it reaches the least useful thread count and
 * consists of whole SIMD groups. Each round asks growthAlong() for a candidate per axis, takes the
 * one with the smallest total, and stops if that exceeds the kernel's limit or would lower the
 * occupancy. With a SIMD width of 32, 1024 threads per core and a grid of 256 x 256 x 1, a
 * threadgroup of 8 x 1 x 1 grows along x to 16 and then to 32.
 */
#include "compute/zqvs_threadgroup_size.h"

#include "hardware/shader/zqvs_shader_limits.h"
#include "hardware/zqvs_extent.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

using CDM::Extent;

constexpr uint32_t kThreadgroupsPerCore = 96;
constexpr uint32_t kCannotGrow = UINT16_MAX;

uint32_t totalOf(const Extent& size) {
    return narrow<uint16_t>(volumeOf(size));
}

size_t largestAxis(const Extent& size) {
    return static_cast<size_t>(std::ranges::max_element(size) - size.begin());
}

// At most 96 groups count. With 1024 threads per core, groups of 8 threads reach 768 / 1024 =
// 0.75, and groups of 16 reach 1. A group larger than the core gives 0.
float occupancyOf(uint32_t threads, uint32_t threadsPerCore) {
    const uint32_t groups = std::min(threadsPerCore / threads, kThreadgroupsPerCore);
    return static_cast<float>(groups * threads) / static_cast<float>(threadsPerCore);
}

struct Growth {
    uint32_t extent = 0;
    uint32_t total = kCannotGrow;
};

// Enlarges a threadgroup along one axis. If the threadgroup consists of whole SIMD groups, adds one SIMD group. If not,
// enlarges the extent until it is divisible by a higher power of two.
Growth growthAlong(size_t axis, const Extent& size, const Extent& grid) {
    const uint32_t total = totalOf(size);
    const uint32_t others = size[(axis + 1) % 3] * size[(axis + 2) % 3];
    // Adds the lowest set bit: 6 becomes 8, and 12 becomes 16.
    uint32_t extent = size[axis] + (size[axis] & (0 - size[axis]));
    if (total % kSimdWidth == 0) {
        // The other two extents must divide the new total, or no whole extent along this axis can
        // give it.
        if ((total + kSimdWidth) % others != 0) {
            return {};
        }
        extent = (total + kSimdWidth) / others;
    }
    return extent <= grid[axis] ? Growth{extent, narrow<uint16_t>(extent * others)} : Growth{};
}

}  // namespace

[[gnu::noinline]] Extent directTGSizeOptimization(Extent threadgroup, Extent threadsPerGrid, ThreadgroupLimits limits) {
    const uint32_t leastThreads = divideRoundingUp<uint32_t>(limits.threadsPerCore, kThreadgroupsPerCore);
    for (size_t axis = 0; axis < 3; ++axis) {
        threadgroup[axis] = narrow<uint16_t>(threadgroup[axis]);
        // Extents above 65,535 lose their upper bits. This can make the chosen threadgroup slower, but not wrong.
        threadsPerGrid[axis] = static_cast<uint16_t>(threadsPerGrid[axis]);
    }
    const bool isCube = threadgroup[0] == threadgroup[1] && threadgroup[1] == threadgroup[2];
    const size_t gridAxis = largestAxis(threadsPerGrid);
    const size_t preferredAxis = isCube ? gridAxis : largestAxis(threadgroup);

    for (uint32_t total = totalOf(threadgroup); total < leastThreads || total % kSimdWidth != 0;) {
        Growth best;
        size_t bestAxis = 0;
        // The comparison is strict, so of equal totals the earliest axis in this list wins, and
        // the repeated axes change nothing.
        for (const size_t axis : {preferredAxis, gridAxis, size_t{0}, size_t{1}, size_t{2}}) {
            if (const Growth growth = growthAlong(axis, threadgroup, threadsPerGrid); growth.total < best.total) {
                best = growth;
                bestAxis = axis;
            }
        }
        if (best.total > limits.maxThreads ||
            occupancyOf(total, limits.threadsPerCore) > occupancyOf(best.total, limits.threadsPerCore)) {
            break;
        }
        threadgroup[bestAxis] = best.extent;
        total = best.total;
    }
    return threadgroup;
}

}  // namespace ZQV
