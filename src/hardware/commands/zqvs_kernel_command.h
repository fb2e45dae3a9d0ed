// The kernel command buffer as the kernel reads it: a run of commands, each opening with its type and size. An
// encoder's command is a segment: a common head, the encoder's own record, and the resource groups it used. Records
// of variable length lie in the sideband buffer.
#pragma once

#include "support/zqvs_math.h"

namespace ZQV {

enum class KernelCommandType : uint32_t {
    // 3 to 12 are the platform's synchronisation commands.
    SignalEvent = 3,
    WaitEvent = 4,
    SignalEventAgent = 5,
    EndSparseMappings = 13,
    UpdateSparseMappings = 16,
    CopySparseMappings = 17,
    Segment = 0x10000,
    DropResourceGroup = 0x10002,
    FinalizeDashboard = 0x10003,
    WaitLateEvalEvent = 0x10004,
};

constexpr bool isPlatformSynchronisation(KernelCommandType type) {
    return static_cast<uint32_t>(type) >= 3 && static_cast<uint32_t>(type) <= 12;
}

struct KernelCommandHeader {
    KernelCommandType type;
    uint32_t size;  ///< In bytes, this header included.
};

/// The engine that runs a segment.
enum class SegmentKind : uint32_t { Render = 1, FastRender = 2, Compute = 3, MachineLearning = 6 };

/// A set of the GPU's pipeline stages.
using StageMask = uint32_t;
enum Stage : StageMask {
    kStageDispatch = 1 << 0,
    kStageBlit = 1 << 1,
    kStageAccelerationStructure = 1 << 2,
    kStageVertex = 1 << 3,
    kStageFragment = 1 << 4,
    kStageTile = 1 << 5,
    kStageObject = 1 << 6,
    kStageMesh = 1 << 7,
    kStageResourceState = 1 << 8,
    kStageMachineLearning = 1 << 9,
    kAllStages = (1 << 10) - 1,
};

/// The `destination` stages wait for the `source` stages.
struct StageBarrier {
    StageMask source;
    StageMask destination;

    constexpr bool empty() const { return (source | destination) == 0; }
    constexpr StageBarrier& operator|=(StageBarrier other) {
        source |= other.source;
        destination |= other.destination;
        return *this;
    }
    bool operator==(const StageBarrier&) const = default;
};

/// The two halves of a command's 64-bit flags word, in which its encoder sums up the stages that take part.
struct StageSummary {
    StageMask work;  ///< Bits 0-31: the stages for which work was encoded.
    StageMask pass;  ///< Bits 32-63: the stages that the pass itself takes up.

    bool operator==(const StageSummary&) const = default;
};

/// Where a record lies in the sideband buffer. A size of 0 stands for none.
struct SidebandExtent {
    uint32_t size;
    uint32_t offset;
};

/// What every segment begins with, behind its header. The encoder's record follows directly.
struct ZQVStreamHardwareCommandRec {
    static constexpr uint32_t kFirstCommand = 4;

    char label[128];
    uint32_t flags;
    uint32_t skip;  ///< 1: the GPU does not run the command.
    SidebandExtent fences;
    uint32_t resourceGroupBytes;  ///< Of the section's two arrays; 0 when there is no section.
    SidebandExtent timestamps;
    uint32_t recordSize;  ///< Of the encoder's record, behind which the resource-group section lies.
    SegmentKind kind;
    StageBarrier backFacingBarrier;
    StageBarrier frontFacingBarrier;
    StageSummary stages;
    uint32_t reserved188;

    template <class Record>
    Record* record() {
        return reinterpret_cast<Record*>(this + 1);
    }
};

struct SegmentHead {
    KernelCommandHeader header;
    ZQVStreamHardwareCommandRec command;
};
static_assert(offsetof(SegmentHead, command.flags) == 136 && offsetof(SegmentHead, command.fences) == 144);
static_assert(offsetof(SegmentHead, command.resourceGroupBytes) == 152);
static_assert(offsetof(SegmentHead, command.timestamps) == 156 && offsetof(SegmentHead, command.kind) == 168);
static_assert(offsetof(SegmentHead, command.backFacingBarrier) == 172 && offsetof(SegmentHead, command.stages) == 188);
static_assert(sizeof(SegmentHead) == 200);

// What the records of several encoders have in common.

/// How a profiler tells which encoder a command came from.
struct CommandTraceRec {
    uint32_t encoderTraceId;
    uint8_t sampled;
    uint8_t reserved5[3];
    uint32_t firstCounterBatch;
    uint32_t lastCounterBatch;
};
static_assert(sizeof(CommandTraceRec) == 16);

/// Where a pass, or a side of it, puts its two timestamps. All ones when it takes none.
struct CounterSampleRec {
    static constexpr uint32_t kNone = UINT32_MAX;

    uint32_t bufferId;
    uint32_t startIndex;
    uint32_t endIndex;

    static constexpr CounterSampleRec none() { return {kNone, kNone, kNone}; }
};
static_assert(sizeof(CounterSampleRec) == 12);

struct ZQVResourceGroupWriteRange {
    static constexpr uint32_t kUnit = 128;
    static constexpr uint16_t kNoGroup = 256;

    GpuAddress address;
    uint32_t resourceID;
    uint32_t size;  ///< In units.
    uint32_t usage;
    uint16_t share;  ///< Of all the command's ranges, in percent.
    uint16_t group;
};
static_assert(sizeof(ZQVResourceGroupWriteRange) == 24 && offsetof(ZQVResourceGroupWriteRange, share) == 20);

/// Followed by the 16-bit group indices, highest first, and then by the write ranges, which are thus unaligned.
struct ResourceGroupSection {
    static constexpr uint32_t kMaxWriteRanges = 16;

    uint32_t groupCount;
    uint32_t writeRangeCount;
    uint8_t ungroupedWrites;
    uint8_t reserved[7];

    constexpr uint64_t arrayBytes() const {
        return groupCount * sizeof(uint16_t) + writeRangeCount * sizeof(ZQVResourceGroupWriteRange);
    }
    constexpr uint64_t paddedSize() const { return alignUp(sizeof *this + arrayBytes(), 8); }
};
static_assert(sizeof(ResourceGroupSection) == 16);

/// The head of both sideband records, which hold four lists one after the other.
struct SidebandListCounts {
    uint32_t counts[4];

    constexpr uint64_t total() const { return uint64_t{counts[0]} + counts[1] + counts[2] + counts[3]; }
};

/// 16-bit fence indices: the two lists of waits, then the two of updates.
struct FenceRecord : SidebandListCounts {
    constexpr uint64_t size() const { return sizeof *this + alignUp(total() * sizeof(uint16_t), 8); }
};

struct TimestampRecord : SidebandListCounts {
    struct Entry {
        uint32_t resourceID;
        uint32_t sampleIndex;

        bool operator==(const Entry&) const = default;
    };

    constexpr uint64_t size() const { return sizeof *this + total() * sizeof(Entry); }
};
static_assert(sizeof(FenceRecord) == 16 && sizeof(TimestampRecord) == 16 && sizeof(TimestampRecord::Entry) == 8);

struct EventCommandArgs {
    uint32_t eventName;
    uint32_t timeoutOrAgentMask;  ///< The time-out of a wait, the agents of a signal.
    uint64_t value;
};

struct EventCommand {
    KernelCommandHeader header;
    EventCommandArgs args;
};
static_assert(sizeof(EventCommand) == 24 && offsetof(EventCommandArgs, value) == 8);

struct DropResourceGroupCommand {
    KernelCommandHeader header{KernelCommandType::DropResourceGroup, 16};
    uint16_t group = 0;
    uint16_t reserved[3]{};
};
static_assert(sizeof(DropResourceGroupCommand) == 16);

struct FinalizeDashboardCommand {
    static constexpr uint16_t kNoValue = 0xFFFF;

    KernelCommandHeader header{KernelCommandType::FinalizeDashboard, 48};
    uint64_t values[4]{};
    uint16_t indices[4]{kNoValue, kNoValue, kNoValue, kNoValue};
};
static_assert(sizeof(FinalizeDashboardCommand) == 48 && offsetof(FinalizeDashboardCommand, indices) == 40);

/// Changes the page table of a sparse texture: pages come from a heap, or share the mappings of another texture.
struct SparseMappingCommand {
    struct Entry {
        uint32_t map;  ///< Updates only: 1 maps, 0 unmaps.
        uint32_t sourcePage;
        uint32_t pageCount;
        uint32_t destinationPage;

        bool operator==(const Entry&) const = default;
    };

    KernelCommandHeader header;
    uint32_t sourceResourceID;
    uint32_t destinationResourceID;
    uint32_t entryCount;

    constexpr uint64_t size() const { return sizeof *this + entryCount * sizeof(Entry); }
};
static_assert(sizeof(SparseMappingCommand) == 20 && sizeof(SparseMappingCommand::Entry) == 16);

}  // namespace ZQV
