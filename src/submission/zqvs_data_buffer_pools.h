// The pools in which encoders place the GPU-visible records of their commands, and how each kind of encoder sets
// them up.
#pragma once

#include "platform/travik/control.h"
#include "support/zqvs_bits.h"

namespace ZQV {

struct ZQVGPUCoreConfig;

/// Numbers that are missing have no writer. Protected command buffers use pools 35 to 43 in place of three of these;
/// DataBufferAllocator makes that substitution.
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
    TableIndices = 9,    ///< Records that hold scissor and depth-bias indices, which a merge of passes rebases.
    ComputeState = 10,   ///< Argument blocks, predicates and context-switch areas.
    FragmentState = 11,  ///< Argument tables and context-switch areas.
    Visibility = 12,
    FastRender = 14,
    IndirectRender = 17,
    Bounce = 18,
    Proxy = 19,  ///< Per-operation records, and the resource that stands in for untracked memory.
    ProgressMarkers = 20,
    TileDispatch = 21,
    ComputeStream = 22,
    IndirectRangeStream = 26,
    IndirectPatchStream = 27,
    RenderState = 30,
    GeometryState = 31,  ///< Pipeline state and context-switch areas.
    SparseRequests = 32,
    CpuOnly = 33,  ///< Plain memory, in which the launches of virtual substreams wait to be scheduled.
    SubstreamStream = 34,
};
using Pool = eZQVDataBufferPools;

inline constexpr uint32_t kLogicalPoolCount = 35;

/// The storage's pool that stands behind a logical one under the given protection options.
constexpr uint32_t storagePoolIndex(Pool pool, uint32_t protectionOptions) {
    const uint32_t firstAlternate = protectionOptions == 1   ? 35
                                    : protectionOptions == 3 ? 38
                                    : protectionOptions == 7 ? 41
                                                             : 0;
    if (firstAlternate != 0) {
        switch (pool) {
            case Pool::ComputeState: return firstAlternate;
            case Pool::FragmentState: return firstAlternate + 1;
            case Pool::GeometryState: return firstAlternate + 2;
            default: break;
        }
    }
    return toUnderlying(pool);
}

struct DataBufferConfig {
    /// What must be free in the pool's buffer at the start of a command, or a fresh one is taken.
    uint64_t minimumBytes = 0;
    /// Both are kept free at the end of every buffer: for the GPU's prefetch, and for the link to the next buffer.
    uint64_t tailReserveBytes = 0;
    uint64_t linkReserveBytes = 0;
    /// 0 for a pool that the encoder does not have.
    uint32_t resourceUsageFlags = 0;

    constexpr uint64_t reservedBytes() const { return tailReserveBytes + linkReserveBytes; }
};

/// By logical pool: an alternate pool is set up like the one that it stands for.
using DataBufferConfigs = std::array<DataBufferConfig, kLogicalPoolCount>;

// Each table is built once, from the first configuration that it is asked for.
const DataBufferConfigs& computeDataBufferConfigs(const ZQVGPUCoreConfig& core);
/// For the newer interface's compute encoder, which also blits.
const DataBufferConfigs& unifiedComputeDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& renderDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& blitDataBufferConfigs(const ZQVGPUCoreConfig& core);

}  // namespace ZQV
