#include "device/zqvs_data_buffer_params.h"

#include "device/zqvs_process_settings.h"
#include "hardware/commands/zqvs_context_switch.h"
#include "platform/system/fork.h"
#include "support/zqvs_bits.h"

namespace ZQV {
namespace {

constexpr uint64_t kDefaultSize = 32 * KiB;
constexpr unsigned kComputeContextSwitchPool = 10;
constexpr unsigned kFastRenderContextSwitchPool = 11;
constexpr unsigned kRenderContextSwitchPool = 31;
constexpr unsigned kAlwaysCachedPool = 33;

constexpr std::pair<unsigned, uint64_t> kFixedSizes[] = {{7, 768 * KiB}, {8, 1 * MiB}, {19, 1 * KiB},
                                                         {20, 64},       {28, 0},      {kAlwaysCachedPool, 15 * KiB}};

/// From kFirstProtectedPool on, the context-switch pools come again for each kind of protected memory.
constexpr unsigned kFirstProtectedPool = 35;
constexpr std::array kContextSwitchPools{kComputeContextSwitchPool, kFastRenderContextSwitchPool,
                                         kRenderContextSwitchPool};
constexpr std::array<uint64_t, 3> kProtectionOptions{1, 3, 7};

template <class... Pools>
constexpr uint64_t poolSet(Pools... pools) {
    return (bit(pools) | ...);
}

struct PoolGroup {
    uint64_t pools;
    uint64_t driverFlags;
    uint32_t placementFlags = 0;
};

constexpr PoolGroup kPoolGroups[] = {
    {poolSet(0, 1, 2, 9, 14), 0x38000000, TravikResourceArgs::kInAperture},
    {poolSet(3, 19), 0x4808000000},
    {poolSet(22), 0x4008000000},
    {poolSet(30, 31), 0x48000000, TravikResourceArgs::kInAperture},
    {poolSet(4, 7, 12, 13, 15, 16, 21, 23, 24, 25, 26, 27, 29, 32, 33, 34), 0x8000000},
    {poolSet(5, 6, 8, 10, 11, 17, 18, 20, 28), 0x18000000},
};

unsigned unprotectedPool(unsigned pool) {
    return pool < kFirstProtectedPool ? pool
                                      : kContextSwitchPools[(pool - kFirstProtectedPool) % kContextSwitchPools.size()];
}

uint64_t protectionOptions(unsigned pool) {
    return pool < kFirstProtectedPool ? 0
                                      : kProtectionOptions[(pool - kFirstProtectedPool) / kContextSwitchPools.size()];
}

}  // namespace

DataBufferSizes dataBufferSizesFor(uint32_t clusterCount) {
    DataBufferSizes sizes;
    sizes.fill(kDefaultSize);
    for (const auto& [pool, size] : kFixedSizes) {
        sizes[pool] = size;
    }
    const auto areas = ContextSwitchSizes::of(0, clusterCount);
    sizes[kComputeContextSwitchPool] += areas.compute;
    sizes[kRenderContextSwitchPool] += areas.renderSecond;
    for (unsigned pool = kFirstProtectedPool; pool < sizes.size(); ++pool) {
        sizes[pool] = sizes[unprotectedPool(pool)];
    }
    return sizes;
}

const DataBufferSizes& setupDataBufferParams(const ZQVGPUCoreConfig& config) {
    return sys::onlyOne([&] { return dataBufferSizesFor(config.clusterCount); });
}

TravikResourcePools newHWResourcePools(TravikDevice& device, const DataBufferSizes& sizes) {
    const uint64_t cached = cachedDataBuffers() | bit(kAlwaysCachedPool);
    TravikResourcePools pools;
    for (unsigned pool = 0; pool < pools.size(); ++pool) {
        const PoolGroup& group = *std::ranges::find_if(
            kPoolGroups, [&](const PoolGroup& candidate) { return testBit(candidate.pools, unprotectedPool(pool)); });
        auto args = TravikResourceArgs::linear(sizes[pool], group.driverFlags, group.placementFlags);
        args.cacheFlags = testBit(cached, pool) ? 0 : TravikResourceArgs::kWriteCombined;
        args.width = static_cast<uint16_t>(sizes[pool]);
        args.protectionOptions = protectionOptions(pool);
        pools[pool] = makeRef<TravikNyxelResourcePool>(device, args);
    }
    return pools;
}

}  // namespace ZQV
