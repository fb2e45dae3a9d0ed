/*
 * Builds the tables from which DataBufferAllocator learns, for each pool, how much room a command
 * needs at its start, how much stays free at a buffer's end, and with which usage the buffer is
 * listed. Each row gives one setup to several pools, and tableOf() spreads the rows over an array
 * indexed by pool. A pool that no row names keeps usage flags of 0, so beginCommand() passes over
 * it.
 */
#include "submission/zqvs_data_buffer_pools.h"

#include "hardware/commands/zqvs_context_switch.h"
#include "hardware/commands/zqvs_stream_prefetch.h"
#include "platform/system/fork.h"
#include "submission/zqvs_resource_usage.h"

#include <initializer_list>

namespace ZQV {
namespace {

using enum eZQVDataBufferPools;

constexpr uint64_t kMinimumBytes = 8192;

// Pools 13 and 15 get buffers like the others, but nothing writes to them on this GPU.
constexpr Pool kIdleLinked{13};
constexpr Pool kIdleRender{15};

constexpr DataBufferConfig kPlain{kMinimumBytes, 0, 0, kUsageRead};
constexpr DataBufferConfig kFragment{kMinimumBytes, 0, 0, kUsageFragmentRead};
constexpr DataBufferConfig kComputeStream{kMinimumBytes, kComputePrefetchBytes, 28, kUsageRead};

// Takes the link bytes first, although DataBufferConfig stores the prefetch bytes first.
// linked(16, 512) keeps 528 bytes free at the end of each buffer.
constexpr DataBufferConfig linked(uint64_t linkBytes, uint64_t prefetchBytes = 0) {
    return {kMinimumBytes, prefetchBytes, linkBytes, kUsageRead};
}

struct Row {
    std::initializer_list<Pool> pools;
    DataBufferConfig config;
};

// Changes its own copy of `table` and returns it, so a table passed in as the starting point stays
// as it was. If two rows name a pool, the later one wins.
DataBufferConfigs tableOf(std::initializer_list<Row> rows, DataBufferConfigs table = {}) {
    for (const Row& row : rows) {
        for (const Pool pool : row.pools) {
            table[toUnderlying(pool)] = row.config;
        }
    }
    return table;
}

}  // namespace

// The minimum for ComputeState is one save area plus 8192 bytes, which also covers the up to 127
// bytes that aligning the area may skip. CpuOnly needs usage flags other than 0 although it is
// never put on a resource list, since beginCommand() would otherwise not set it up again.
const DataBufferConfigs& computeDataBufferConfigs(const ZQVGPUCoreConfig& core) {
    return sys::onlyOne([&] {
        return tableOf({
            {{Arguments, StateLoad}, kPlain},
            {{ComputeState},
             {ContextSwitchSizes::of(core.largestCoreCount(), core.clusterCount).compute + kMinimumBytes,
              kComputePrefetchBytes, 0, kUsageRead}},
            {{kIdleLinked}, linked(12)},
            {{ProgressMarkers}, {64, 0, 0, kUsageRead}},
            {{ComputeStream, IndirectRangeStream, IndirectPatchStream, CpuOnly, SubstreamStream}, kComputeStream},
        });
    });
}

// Starts from the compute table and adds the pools for drawing and blitting, so a change to the
// compute setup applies here too.
const DataBufferConfigs& unifiedComputeDataBufferConfigs(const ZQVGPUCoreConfig& core) {
    return sys::onlyOne([&] {
        return tableOf(
            {
                {{DrawStream}, linked(16, drawPrefetchBytes(core))},
                {{FragmentArguments, FragmentStateLoad, FragmentState, FastRender}, kFragment},
                {{Bounce, Proxy, RenderState, GeometryState, SparseRequests}, kPlain},
            },
            computeDataBufferConfigs(core));
    });
}

// ComputeState follows the draw prefetch here, not the compute one, and has no room for a jump.
const DataBufferConfigs& renderDataBufferConfigs(const ZQVGPUCoreConfig& core) {
    return sys::onlyOne([&] {
        return tableOf({
            {{DrawStream, IndirectDrawStream, IndirectDrawSideStream}, linked(16, drawPrefetchBytes(core))},
            {{Arguments, StateLoad, TableIndices, IndirectRender, Proxy}, kPlain},
            {{FragmentArguments, FragmentStateLoad, DepthBias, Scissor, FragmentState}, kFragment},
            {{ComputeState}, linked(0, drawPrefetchBytes(core))},
            {{Visibility}, linked(2)},
            {{kIdleLinked}, linked(12)},
            {{kIdleRender, TileDispatch}, linked(4)},
            {{RenderState, GeometryState}, {kMinimumBytes, drawPrefetchBytes(core), 0, kUsagePipelineState}},
        });
    });
}

// DrawStream and ComputeStream keep only 8 bytes for a jump here, against 16 and 28 in the tables
// above. Whatever is written behind `limit` must fit the reserve of the table in use.
const DataBufferConfigs& blitDataBufferConfigs(const ZQVGPUCoreConfig& core) {
    return sys::onlyOne([&] {
        return tableOf({
            {{DrawStream}, linked(8, drawPrefetchBytes(core))},
            {{Arguments, StateLoad, ComputeState, Bounce, Proxy, RenderState, GeometryState, SparseRequests}, kPlain},
            {{FragmentArguments, FragmentStateLoad, FragmentState, FastRender}, kFragment},
            {{kIdleLinked}, linked(12)},
            {{ComputeStream}, linked(8, kComputePrefetchBytes)},
        });
    });
}

}  // namespace ZQV
