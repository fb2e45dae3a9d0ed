// The control stream of the compute data master (CDM). Functions that write its words return the position after them,
// and do not check that the stream has room.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV::CDM {

enum class Block : uint32_t { Launch, Link, Terminate, Barrier, Return, Substream };

/// The type of a control-stream block, in the block's first word.
constexpr BitField<29, 3> kBlock{};

constexpr uint32_t kTerminateWord = kBlock(Block::Terminate);  ///< Ends the control stream of a compute pass.
constexpr uint32_t kReturnWord = kBlock(Block::Return);

constexpr uint32_t kNoSubstream = UINT32_MAX;
constexpr uint32_t kDeselectSubstream = 7;  ///< Applications pass this to select neither of the GPU's two substreams.

/// The word holds the substream's number plus one, in three bits. So kNoSubstream (UINT32_MAX) and kDeselectSubstream
/// (7) both become 0.
constexpr uint32_t selectSubstreamWord(uint32_t substream) {
    return kBlock(Block::Substream) | BitField<0, 3>::low(substream + 1);
}

constexpr uint32_t selectedSubstream(uint32_t word) {
    return BitField<0, 3>::get(word) - 1;
}

struct BarrierWord {
    /// What the bits of kCaches, kWrites and kAlias do is unknown. Each value is named for the case in which to set it.
    static constexpr BitField<1, 4> kCaches{};
    static constexpr uint32_t kReinterpretationCaches = 0xE;
    static constexpr uint32_t kAliasCaches = 0xF;
    static constexpr BitField<10, 3> kWrites{};
    static constexpr uint32_t kCommandListWrites = 2;
    static constexpr uint32_t kTextureWrites = 5;
    static constexpr BitField<17> kAlias{};

    static constexpr BitField<5> kInvalidate{};
    static constexpr BitField<6> kFlush{};
    static constexpr BitField<7> kWaitFlush{};
    static constexpr BitField<8, 2> kOrder{};
    enum class Order : uint32_t { None, Fence, WaitForProgress, ResetProgress };
    static constexpr BitField<18, 3> kSubstream{};  ///< The substream whose signal the barrier awaits, plus one.
    static constexpr BitField<21, 8> kProgress{};   ///< The number of the sent or awaited signal, from 1; 0 for none.

    /// A barrier without effect, to overwrite words that are no longer needed.
    static constexpr uint32_t kEmpty = kBlock(Block::Barrier);
    static constexpr uint32_t kInvalidateOnly = kEmpty | kInvalidate(1);
    static constexpr uint32_t kFlushOnly = kEmpty | kFlush(1);
    static constexpr uint32_t kWaitFlushOnly = kEmpty | kWaitFlush(1);
    static constexpr uint32_t kFenceOnly = kEmpty | kOrder(Order::Fence);
    static constexpr uint32_t kFlushInvalidate = kFlushOnly | kInvalidateOnly | kProgress(1);
    static constexpr uint32_t kPlain = kFenceOnly | kFlushOnly | kInvalidateOnly;
    static constexpr uint32_t kAfterCommandListWrites = kPlain | kWrites(kCommandListWrites);
    static constexpr uint32_t kTextureReinterpretation = kPlain | kCaches(kReinterpretationCaches);
    static constexpr uint32_t kResetProgress = kEmpty | kOrder(Order::ResetProgress);

    /// Set `needsFlush` after writes to compressed textures, and `aliasVisibility` if resources share memory.
    static constexpr uint32_t make(bool needsFlush, bool aliasVisibility = false) {
        return kPlain | (needsFlush ? kWrites(kTextureWrites) : 0) |
               (aliasVisibility ? kAlias(1) | kWaitFlush(1) | kCaches(kAliasCaches) : 0);
    }

    /// Writes back the access counters of sparse textures. `mappingsChanged` also drops their cached page mappings.
    static constexpr uint32_t sparse(bool mappingsChanged) {
        constexpr BitField<14> kMappings{};
        constexpr BitField<15> kAccessCounters{};
        return kFenceOnly | kAlias(1) | kCaches(1) | kAccessCounters(1) | kMappings(mappingsChanged);
    }

    /// Adds a signal's number to `word`, a barrier that sends or awaits the signal. `earlierSignals` is how many
    /// signals the sending substream sent before this one.
    static constexpr uint32_t withSignal(uint32_t word, uint32_t earlierSignals) {
        return word | kProgress(earlierSignals + 1);
    }
    static constexpr uint32_t signal(uint32_t earlierSignals) {
        return withSignal(kFlushOnly | kInvalidateOnly, earlierSignals);
    }
    static constexpr uint32_t wait(uint32_t substream, uint32_t earlierSignals) {
        return withSignal(kEmpty | kOrder(Order::WaitForProgress) | kSubstream(substream + 1), earlierSignals);
    }
};

/// Values that add up to 7 are each other's complement.
enum class eZQVCompareFunction : uint32_t { Never, Greater, GreaterEqual, NotEqual, Equal, Less, LessEqual, Always };

/// The comparison that holds when `function` doesn't. Returns `Never` and `Always` unchanged, as no jump uses them.
constexpr eZQVCompareFunction complementOf(eZQVCompareFunction function) {
    const uint32_t value = toUnderlying(function);
    return value == 0 || value == 7 ? function : static_cast<eZQVCompareFunction>(7 - value);
}

/// The first word of a jump or call. The second holds the low half of the target address.
struct LinkWord {
    static constexpr BitField<0, 16> kTargetHigh{};
    static constexpr BitField<24, 3> kJumpIf{};
    static constexpr BitField<27> kConditional{};
    static constexpr BitField<28> kCall{};
};

constexpr GpuAddress kUnpatchedTarget = 0xDEADE17D00;  ///< A placeholder for a target that is not yet known.

constexpr size_t kJumpBytes = 8;  ///< Also the size of a call.
constexpr size_t kJumpWithCpuTargetBytes = 16;
constexpr size_t kConditionalJumpBytes = 20;

/// Sets the target of a jump, conditional jump or call, and keeps its kind.
constexpr void patchLink(uint32_t* link, GpuAddress target) {
    LinkWord::kTargetHigh.set(link[0], target >> 32);
    link[1] = static_cast<uint32_t>(target);
}

constexpr GpuAddress linkTarget(const uint32_t* link) {
    return GpuAddress{LinkWord::kTargetHigh.get(link[0])} << 32 | link[1];
}

constexpr uint32_t* writeLink(uint32_t* out, uint32_t kind, GpuAddress target) {
    out[0] = kBlock(Block::Link) | kind;
    patchLink(out, target);
    return out + 2;
}

constexpr uint32_t* writeJump(uint32_t* out, GpuAddress target) {
    return writeLink(out, 0, target);
}

constexpr uint32_t* writeCall(uint32_t* out, GpuAddress list) {
    return writeLink(out, LinkWord::kCall(1), list);
}

/// The target's CPU address follows the jump, for tools that decode the stream.
inline uint32_t* writeJumpWithCpuTarget(uint32_t* out, GpuAddress target, const void* cpuTarget) {
    storeUnaligned(writeJump(out, target), reinterpret_cast<uint64_t>(cpuTarget));
    return out + 4;
}

/// Jumps unless the 32-bit word at `operand` compares to `reference` as `condition` says.
constexpr uint32_t* writeJumpUnless(uint32_t* out, eZQVCompareFunction condition, GpuAddress operand,
                                    uint32_t reference, GpuAddress target = kUnpatchedTarget) {
    writeLink(out, LinkWord::kConditional(1) | LinkWord::kJumpIf(complementOf(condition)), target);
    operand &= BitField<2, 46>::mask;
    out[2] = static_cast<uint32_t>(operand);
    out[3] = static_cast<uint32_t>(operand >> 32);
    out[4] = reference;
    return out + 5;
}

enum class DispatchKind : uint32_t {
    Threadgroups,
    IndirectThreadgroups,  // The GPU reads the threadgroup counts.
    IndirectThreads,       // The GPU reads the grid and the threadgroup size.
    Threads,
};

constexpr bool isIndirect(DispatchKind kind) {
    return kind == DispatchKind::IndirectThreadgroups || kind == DispatchKind::IndirectThreads;
}

enum class LaunchForm : uint32_t { Direct, IndirectGrid, IndirectGridAndGroup };

constexpr LaunchForm launchFormOf(DispatchKind kind) {
    return isIndirect(kind) ? static_cast<LaunchForm>(kind) : LaunchForm::Direct;
}

constexpr size_t launchBytes(LaunchForm form) {
    return form == LaunchForm::Direct ? 40 : form == LaunchForm::IndirectGrid ? 36 : 24;
}

struct LaunchHeaderWord {
    static constexpr BitField<3, 12> kInvariantIprWords{};
    /// If set, two more words name a program that loads state for the following launches.
    static constexpr BitField<16> kSharedStateLoad{};
    static constexpr BitField<19> kSubKernelXTargetWorkitems{};
    static constexpr BitField<23> kLaunchFlag{};
    static constexpr BitField<27, 2> kForm{};
};

/// Holds the state-load program's address from bit 38 on. The next word holds bits 6 to 37.
struct LaunchProgramWord {
    static constexpr BitField<2> kIndirectExecution{};
    static constexpr BitField<3, 18> kInvariantSpillWords{};
    static constexpr BitField<22, 10> kAddressHigh{};
};

struct LaunchDistributionWord {
    static constexpr BitField<0, 3> kClusters{};
    static constexpr uint32_t kAllClusters = 1;
    static constexpr uint32_t kFirstClusterGroup = 4;
    static constexpr BitField<3, 3> kOrder{};
    static constexpr BitField<30> kLaunch{};

    /// `mode`, from 0 to 3, says how threadgroups are distributed over clusters. Only mode 3 uses `clusterGroup`.
    static constexpr uint32_t make(uint32_t mode = 0, uint32_t clusterGroup = 0) {
        constexpr uint32_t kOrders[] = {0, 5, 6, 6};
        const uint32_t group = clusterGroup < 4 ? kFirstClusterGroup + clusterGroup : 0;
        return kLaunch(1) | kOrder(mode < 4 ? kOrders[mode] : 0) | kClusters(mode == 3 ? group : kAllClusters);
    }
};

constexpr BitField<0, 11> kThreadgroupExtent{};
constexpr BitField<0, 16> kIndirectAddressHigh{};

/// The part of a launch that depends only on the compiled program, and is prepared with it.
struct CDMLaunchTemplate {
    uint32_t header = 0;
    uint32_t program = 0;

    static constexpr CDMLaunchTemplate make(uint32_t spillWords, uint32_t iprWords, bool launchFlag) {
        return {LaunchHeaderWord::kLaunchFlag(launchFlag) | LaunchHeaderWord::kSubKernelXTargetWorkitems(1) |
                    LaunchHeaderWord::kInvariantIprWords(iprWords),
                LaunchProgramWord::kInvariantSpillWords(spillWords)};
    }

    constexpr uint32_t headerFor(DispatchKind kind) const {
        return header | LaunchHeaderWord::kForm(launchFormOf(kind));
    }
};

using Extent = std::array<uint32_t, 3>;

struct Launch {
    DispatchKind kind = DispatchKind::Threadgroups;
    GpuAddress stateLoadProgram = 0;  ///< A multiple of 64.
    uint32_t distribution = LaunchDistributionWord::kLaunch(1);
    Extent threadsPerGrid{};         ///< Only for direct dispatches.
    GpuAddress indirectAddress = 0;  ///< Only for indirect dispatches.
    Extent threadsPerThreadgroup{};
};

/// Writes a program's address in two words. `otherFields` are the other fields of the first word.
constexpr uint32_t* writeProgramAddress(uint32_t* out, GpuAddress program, uint32_t otherFields = 0) {
    out[0] = LaunchProgramWord::kAddressHigh.with(otherFields, program >> 38);
    out[1] = static_cast<uint32_t>(program >> 6);
    return out + 2;
}

constexpr GpuAddress readProgramAddress(const uint32_t* words) {
    return GpuAddress{LaunchProgramWord::kAddressHigh.get(words[0])} << 38 | GpuAddress{words[1]} << 6;
}

/// Keep the words in the same order as in CDMCommandEntry, the form of a dispatch in an indirect command buffer.
constexpr uint32_t* writeLaunch(uint32_t* out, const CDMLaunchTemplate& prepared, const Launch& launch) {
    *out++ = prepared.headerFor(launch.kind);
    out = writeProgramAddress(out, launch.stateLoadProgram, prepared.program);
    *out++ = launch.distribution;
    if (isIndirect(launch.kind)) {
        *out++ = kIndirectAddressHigh(launch.indirectAddress >> 32);
        *out++ = static_cast<uint32_t>(launch.indirectAddress);
    } else {
        const auto [width, height, depth] = launch.threadsPerGrid;
        *out++ = width;
        *out++ = height;
        *out++ = depth;
    }
    if (launch.kind != DispatchKind::IndirectThreads) {
        const auto [width, height, depth] = launch.threadsPerThreadgroup;
        *out++ = kThreadgroupExtent(width);
        *out++ = kThreadgroupExtent(height);
        *out++ = kThreadgroupExtent(depth);
    }
    return out;
}

constexpr size_t kStateLoadLaunchBytes = 48;

/// A launch without threads, whose `program` loads the state that an indirect command buffer's commands inherit.
constexpr uint32_t* writeStateLoadLaunch(uint32_t* out, GpuAddress program) {
    const CDMLaunchTemplate empty{LaunchHeaderWord::kSharedStateLoad(1), LaunchProgramWord::kIndirectExecution(1)};
    return writeProgramAddress(writeLaunch(out, empty, {}), program);
}

}  // namespace ZQV::CDM
