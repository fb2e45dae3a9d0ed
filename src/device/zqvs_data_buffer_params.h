// The pools of buffers in which encoders write, and the sizes and options with which the kernel-mode driver makes them.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/travik/memory/resource_pool.h"
#include "support/zqvs_bits.h"

#include <algorithm>
#include <array>

namespace ZQV {

/// The pools in which encoders place the records of their commands. Missing numbers are unused.
enum class eZQVDataBufferPools : uint8_t {
    DrawStream = 0,
    IndirectDrawStream = 1,
    IndirectDrawSideStream = 2,
    Arguments = 3,
    FragmentArguments = 4,
    StateLoad = 5,
    FragmentStateLoad = 6,
    DepthBias = 7,
    Scissor = 8,
    TableIndices = 9,    ///< Records with scissor and depth-bias indices, which change when passes are merged.
    ComputeState = 10,   ///< Argument blocks, context-switch areas and what compute kernels write.
    FragmentState = 11,  ///< Argument tables and context-switch areas.
    Visibility = 12,
    FastRender = 14,
    IndirectRender = 17,
    Bounce = 18,
    Proxy = 19,  ///< A small buffer that commands claim to write, so that they run in order.
    ProgressMarkers = 20,
    TileDispatch = 21,
    ComputeStream = 22,
    IndirectRangeStream = 26,
    IndirectPatchStream = 27,
    RenderState = 30,
    GeometryState = 31,  ///< Pipeline state and context-switch areas.
    SparseRequests = 32,
    CpuOnly = 33,  ///< Compute launches that the CPU will reorder and copy into a control stream.
    SubstreamStream = 34,
};
using Pool = eZQVDataBufferPools;

inline constexpr uint32_t kLogicalPoolCount = 35;

// The kinds of protected memory that command buffers can ask for. Pools in `kProtectedPools` have buffers of each kind.
inline constexpr std::array<uint32_t, 3> kProtectionOptions{1, 3, 7};
inline constexpr std::array kProtectedPools{Pool::ComputeState, Pool::FragmentState, Pool::GeometryState};
static_assert(kTravikResourcePoolCount == kLogicalPoolCount + kProtectionOptions.size() * kProtectedPools.size());

/// A bit for each pool. Pools that no encoder uses have no name, and are given as plain numbers.
template <class... Pools>
constexpr uint64_t poolSet(Pools... pools) {
    return (bit(pools) | ...);
}

/// The pool's index in a command buffer's storage, which has separate pools for protected memory.
constexpr uint32_t storagePoolIndex(Pool pool, uint32_t protectionOptions) {
    if (protectionOptions == 0) [[likely]] {
        return toUnderlying(pool);
    }
    const size_t kind = std::ranges::find(kProtectionOptions, protectionOptions) - kProtectionOptions.begin();
    const size_t place = std::ranges::find(kProtectedPools, pool) - kProtectedPools.begin();
    return kind == kProtectionOptions.size() || place == kProtectedPools.size()
               ? toUnderlying(pool)
               : static_cast<uint32_t>(kLogicalPoolCount + kind * kProtectedPools.size() + place);
}

/// The size of each pool's buffers in bytes, by storagePoolIndex().
using DataBufferSizes = std::array<uint64_t, kTravikResourcePoolCount>;

DataBufferSizes dataBufferSizesFor(uint32_t clusterCount);

/// The buffer sizes for the whole process, which the first call decides.
const DataBufferSizes& setupDataBufferParams(const ZQVGPUCoreConfig& config);

TravikResourcePools newHWResourcePools(TravikDevice& device, const DataBufferSizes& sizes);

}  // namespace ZQV
