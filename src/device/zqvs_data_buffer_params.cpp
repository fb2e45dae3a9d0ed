/*
 * Computes the size of the data buffers in each pool and creates the resource pools with the
 * driver's flags for them. Numbers below kLogicalPoolCount are the logical pools, and the
 * protected variants follow. A variant takes its size and its group from its logical pool, and
 * adds protection options of its own.
 */
#include "device/zqvs_data_buffer_params.h"

#include "device/zqvs_process_settings.h"
#include "hardware/commands/zqvs_context_switch.h"
#include "platform/system/fork.h"
#include "support/zqvs_bits.h"

namespace ZQV {
namespace {

constexpr uint64_t kDefaultSize = 32 * KiB;

// Exceptions to kDefaultSize. ComputeState and GeometryState aren't listed, as they get the
// default plus an area for context switches.
constexpr std::pair<Pool, uint64_t> kFixedSizes[] = {{Pool::DepthBias, 768 * KiB},
                                                     {Pool::Scissor, 1 * MiB},
                                                     {Pool::Proxy, 1 * KiB},
                                                     {Pool::ProgressMarkers, 64},
                                                     {Pool{28}, 0},
                                                     {Pool::CpuOnly, 15 * KiB}};

struct PoolGroup {
    uint64_t pools;
    uint64_t driverFlags;
    uint32_t placementFlags = 0;
};

// Each logical pool must be in one of these sets, since newHWResourcePools() uses the group it
// finds without checking for a miss. If a pool were in two sets, the first would win.
constexpr PoolGroup kPoolGroups[] = {
    {poolSet(Pool::DrawStream, Pool::IndirectDrawStream, Pool::IndirectDrawSideStream, Pool::TableIndices,
             Pool::FastRender),
     0x38000000, TravikResourceArgs::kInAperture},
    {poolSet(Pool::Arguments, Pool::Proxy), 0x4808000000},
    {poolSet(Pool::ComputeStream), 0x4008000000},
    {poolSet(Pool::RenderState, Pool::GeometryState), 0x48000000, TravikResourceArgs::kInAperture},
    {poolSet(Pool::FragmentArguments, Pool::DepthBias, Pool::Visibility, 13, 15, 16, Pool::TileDispatch, 23, 24, 25,
             Pool::IndirectRangeStream, Pool::IndirectPatchStream, 29, Pool::SparseRequests, Pool::CpuOnly,
             Pool::SubstreamStream),
     0x8000000},
    {poolSet(Pool::StateLoad, Pool::FragmentStateLoad, Pool::Scissor, Pool::ComputeState, Pool::FragmentState,
             Pool::IndirectRender, Pool::Bounce, Pool::ProgressMarkers, 28),
     0x18000000},
};

// The protected variants come in rounds, one for each protection option, and a round lists
// kProtectedPools in order. The remainder gives the pool, and the quotient in protectionOptions()
// gives the option. With 4 protected pools, kLogicalPoolCount + 6 is the pool at index 2 with
// option 1.
unsigned unprotectedPool(unsigned pool) {
    return pool < kLogicalPoolCount
               ? pool
               : toUnderlying(kProtectedPools[(pool - kLogicalPoolCount) % kProtectedPools.size()]);
}

uint64_t protectionOptions(unsigned pool) {
    return pool < kLogicalPoolCount ? 0 : kProtectionOptions[(pool - kLogicalPoolCount) / kProtectedPools.size()];
}

}  // namespace

DataBufferSizes dataBufferSizesFor(uint32_t clusterCount) {
    DataBufferSizes sizes;
    sizes.fill(kDefaultSize);
    for (const auto& [pool, size] : kFixedSizes) {
        sizes[toUnderlying(pool)] = size;
    }
    const auto areas = ContextSwitchSizes::of(0, clusterCount);
    sizes[toUnderlying(Pool::ComputeState)] += areas.compute;
    sizes[toUnderlying(Pool::GeometryState)] += areas.renderSecond;
    // Must come last, so that the protected variants copy the final sizes, including the areas for
    // context switches.
    for (unsigned pool = kLogicalPoolCount; pool < sizes.size(); ++pool) {
        sizes[pool] = sizes[unprotectedPool(pool)];
    }
    return sizes;
}

const DataBufferSizes& setupDataBufferParams(const ZQVGPUCoreConfig& config) {
    return sys::onlyOne([&] { return dataBufferSizesFor(config.clusterCount); });
}

TravikResourcePools newHWResourcePools(TravikDevice& device, const DataBufferSizes& sizes) {
    const uint64_t cached = cachedDataBuffers() | bit(Pool::CpuOnly);
    TravikResourcePools pools;
    for (unsigned pool = 0; pool < pools.size(); ++pool) {
        // Looks up the logical pool, as kPoolGroups doesn't list the protected variants.
        const PoolGroup& group = *std::ranges::find_if(
            kPoolGroups, [&](const PoolGroup& candidate) { return testBit(candidate.pools, unprotectedPool(pool)); });
        auto args = TravikResourceArgs::linear(sizes[pool], group.driverFlags, group.placementFlags);
        // Pools outside the cached set are write-combined, which suits buffers that the CPU fills
        // in order and doesn't read back. CpuOnly is added to the set above, so it stays cached
        // whatever cachedDataBuffers() returns.
        args.cacheFlags = testBit(cached, pool) ? 0 : TravikResourceArgs::kWriteCombined;
        args.width = static_cast<uint16_t>(sizes[pool]);
        args.protectionOptions = protectionOptions(pool);
        pools[pool] = makeRef<TravikNyxelResourcePool>(device, args);
    }
    return pools;
}

}  // namespace ZQV
