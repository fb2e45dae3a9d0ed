// A command buffer as the kernel driver reads it. An encoder's command is called a segment: a common head, the
// encoder's record, and the resource groups that it used. Fences and timestamps are in another buffer, the sideband.
#pragma once

#include "support/zqvs_math.h"

namespace ZQV {

enum class KernelCommandType : uint32_t {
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
    uint32_t size;  ///< In bytes, including this header.
};

enum class SegmentKind : uint32_t { Render = 1, FastRender = 2, Compute = 3, MachineLearning = 6 };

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

struct StageSummary {
    StageMask work;  ///< The stages for which the encoder has recorded work.
    StageMask pass;  ///< The stages that a render pass runs even without draws.

    bool operator==(const StageSummary&) const = default;
};

/// Where a kernel command's FenceRecord or TimestampRecord is in the sideband buffer. If there is no such record, the
/// size is 0.
struct SidebandExtent {
    uint32_t size;
    uint32_t offset;
};

/// The common head of all encoders' kernel commands. The encoder's own record follows, such as ZQVComputeCommandRec.
struct ZQVStreamHardwareCommandRec {
    static constexpr uint32_t kFirstCommand = 4;

    char label[128];
    uint32_t flags;
    uint32_t skip;  ///< 1: the GPU does not run the command.
    SidebandExtent fences;
    uint32_t resourceGroupBytes;  ///< The size of the arrays after the ResourceGroupSection, or 0 without one.
    SidebandExtent timestamps;
    uint32_t recordSize;  ///< The size of the encoder's own record. A ResourceGroupSection may follow it.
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

/// Tells a profiler which encoder a command comes from.
struct CommandTraceRec {
    uint32_t encoderTraceId;
    uint8_t sampled;
    uint8_t reserved5[3];
    uint32_t firstCounterBatch;
    uint32_t lastCounterBatch;
};
static_assert(sizeof(CommandTraceRec) == 16);

/// Where the GPU writes the start and end timestamps of a compute pass, or of a render pass's geometry or fragments.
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
    uint32_t size;  ///< In units of kUnit bytes.
    uint32_t usage;
    uint16_t share;  ///< `size` as a percentage of all memory that the command writes.
    uint16_t group;
};
static_assert(sizeof(ZQVResourceGroupWriteRange) == 24 && offsetof(ZQVResourceGroupWriteRange, share) == 20);

/// Followed by the resource groups' 16-bit numbers, highest first, and by unaligned ZQVResourceGroupWriteRange records.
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

/// The head of a FenceRecord or TimestampRecord in the sideband buffer: the lengths of the four lists that follow.
struct SidebandListCounts {
    uint32_t counts[4];

    constexpr uint64_t total() const { return uint64_t{counts[0]} + counts[1] + counts[2] + counts[3]; }
};

/// Followed by four lists of 16-bit fence indices: the fences that geometry work awaits, those that fragment work
/// awaits, those that geometry work updates, and those that fragment work updates.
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
    uint32_t timeoutOrAgentMask;  ///< The `timeout` of encodeWaitForEvent(), or the `agentMask` of encodeSignalEvent().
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

/// Changes a sparse texture's page table. The pages come from a heap or from another texture's mappings.
struct SparseMappingCommand {
    struct Entry {
        uint32_t map;  ///< For UpdateSparseMappings: 1 maps, 0 unmaps.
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
