// The base of every encoder's implementation. It opens and closes the encoder's kernel commands, owns its data-buffer
// pools, and lists the resources that each command uses.
#pragma once

#include "hardware/shader/zqvs_ray_payload.h"
#include "platform/travik/trace.h"
#include "submission/zqva_sideband_buffer.h"
#include "submission/zqvs_barrier_tracker.h"
#include "submission/zqvs_command_buffer_state.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

/// Asks the kernel for a timestamp in one sample of a counter buffer.
struct ZQVTimestampEntry {
    static ZQVTimestampEntry in(const NYQ4CounterHeap& heap, uint64_t index);

    const TravikNyxelBuffer* buffer;
    uint32_t sampleIndex;

    bool operator==(const ZQVTimestampEntry&) const = default;
};
using TimestampList = std::span<const ZQVTimestampEntry>;

/// Tells the ray-tracing hardware where the sections of the shader constant space lie.
struct ScsPerKickParameters {
    uint64_t fixed0;
    uint32_t userPayloadsStart;
    uint32_t userPayloadsEnd;
    ScsLayoutGen1 layout;
    uint32_t traversalStacksEnd;
    uint32_t reserved28[3];
    uint32_t payloadsSize;
    uint32_t leafPointersSize;
};
static_assert(offsetof(ScsPerKickParameters, layout) == 16 && offsetof(ScsPerKickParameters, payloadsSize) == 40);
static_assert(sizeof(ScsPerKickParameters) == 48);

struct ScsParameters : PoolRecord<ScsPerKickParameters> {
    const TravikNyxelBuffer* resource = nullptr;
};

/// Numbers the application's draws, dispatches and blits, so that tools can ask which tokens a call used.
struct CommandTokens {
    uint32_t running = 0;  ///< Moved on by the encoder.
    uint32_t first = 0;    ///< The first that has not been reported.
    uint32_t end = 0;

    /// One that is refused has no tokens.
    void beginUserCommand() { first = end = running; }
    void endUserCommand() { end = running; }
};

class ContextCommon {
public:
    ContextCommon(const EncoderLinks& links, const DataBufferConfigs& poolConfigs);
    ContextCommon(const ContextCommon&) = delete;

    // Kernel commands.

    /// Opens a command at the storage's position. The encoder's record of `recordSize` bytes follows the head, and is
    /// not cleared. Pointers into the command are good until endCommand(), which may move it.
    ZQVStreamHardwareCommandRec& newCommand(SegmentKind kind, uint32_t recordSize);
    /// Opens a command and returns its record, zeroed.
    template <class Record>
    Record& newCommand(SegmentKind kind) {
        Record* record = newCommand(kind, sizeof(Record)).template record<Record>();
        std::memset(static_cast<void*>(record), 0, sizeof(Record));
        return *record;
    }
    /// Appends the pass's resource groups and write ranges. The encoder resets their tracker afterwards.
    void endCommand();

    bool isCommandOpen() const { return commandOpen_; }
    /// The head of the open command, or of the last one.
    ZQVStreamHardwareCommandRec& command() const {
        return reinterpret_cast<SegmentHead*>(storage.kernelCommands.start + commandOffset_)->command;
    }
    /// The GPU will not run the open command. If it was the first, the next one is.
    void skipCommand();
    /// The same, with one report for the encoder: the command has work whose resources its list cannot hold.
    void dropCommandWithoutRoom();
    /// Likewise for rays that need more than the memory that a pass has for their stacks.
    void dropCommandOfLargeRays();

    /// Up to four lists: the start and the end of a pass, and of its fragment side.
    void encodeTimestampLists(TimestampList first, TimestampList second, TimestampList third = {},
                              TimestampList fourth = {});

    // Resources. To list one for the GPU is to hold it until completion.

    /// Holds an object of the application's, if the command buffer retains references.
    void retainObject(const NYQObject* object) { NYQResourceListAddResource(apiResourceList, object); }
    /// The same for a resource, with the sparse heap that a texture does not keep alive itself.
    void retainResource(const TravikNyxelResource* resource) {
        retainObject(resource);
        if (const TextureResidency* texture = resource ? TextureResidency::of(*resource) : nullptr;
            texture && texture->sparseHeap) [[unlikely]] {
            retainSparseHeapOf(*texture);
        }
    }
    /// Leaves it to the caller to tell the resource-group tracker.
    uint32_t addResource(const TravikNyxelResource& resource, ResourceUsage usage) {
        retainResource(&resource);
        return listWithoutHolding(resource, usage);
    }
    /// For a resource that only the driver holds, and may let go of: it is kept alive in any command buffer.
    uint32_t addDriverResource(const TravikNyxelResource& resource, ResourceUsage usage = kUsageDriver) {
        storage.driverObjects.add(&resource);
        return listWithoutHolding(resource, usage);
    }
    /// Only for what somebody else is sure to keep until completion: the storage its pools, the device its tables and
    /// programs, a pipeline that has been bound its own memory, and a binding whatever is in its slot.
    uint32_t listWithoutHolding(const TravikNyxelResource& resource, ResourceUsage usage) {
        return listWithoutHolding(resource.res().info, usage);
    }
    uint32_t listWithoutHolding(const TravikResourceInfo& info, ResourceUsage usage) {
        return TravikResourceListAddResource(&resourceList, info, usage);
    }

    /// Lists a resource with everything that it consists of, and reports it to the tracker with `usage`.
    uint32_t useResourceCommon(const TravikNyxelResource& resource, ResourceUsage listFlags, ResourceUsage usage);
    void useHeaps(std::span<const NYQHeap* const> heaps, ResourceUsage listFlags);
    void useResidencySets(std::span<NYQResidencySet* const> sets);

    // Declarations: memory that programs reach without a binding. They are valid for the rest of the encoder, in
    // whichever commands that goes on.

    /// Lists it as useResourceCommon() does, with the memory of a function table's functions.
    void declareResource(const TravikNyxelResource& resource, ResourceUsage listFlags, ResourceUsage usage) {
        declare({&resource, nullptr, listFlags, usage});
    }
    void declareHeap(const NYQHeap& heap, ResourceUsage listFlags) {
        declare({nullptr, &heap, listFlags, ResourceUsage{}});
    }
    /// For a new command, since the application cannot see that there is one. If it cannot hold all declarations, the
    /// oldest lapse: they must leave room for work, or no command would run at all.
    void relistDeclarations();
    /// For a new encoder.
    void forgetDeclarations() { declarations_.clear(); }

    // Ray tracing.

    /// A zeroed record, for finalizeScsParameters() to fill when the pass ends.
    ScsParameters createScsParameters(Pool pool);
    static void finalizeScsParameters(ScsPerKickParameters& record, const RayPayloadSizeAlignImpl& payload);

    // Tools.

    /// Makes the GPU's samples name this encoder, unless the tool samples on its own.
    void takeSamplingIdentifier();
    /// This GPU samples only where a pass begins and ends. Programs that were built before it are not told.
    void refuseCounterSample(const char* encoderKind) const;
    /// The tokens of the user commands since the last call. False when there are none.
    bool userDrawTokenIndex(uint32_t* tokenIndexMin, uint32_t* tokenIndexMax);
    /// Emits an event that carries both trace identifiers, while a trace is being recorded.
    void traceEvent(uint32_t code, uint64_t third = 0, uint64_t fourth = 0) const {
        if (TravikTraceEnabled()) [[unlikely]] {
            TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, code, commandBufferTraceID, encoderTraceID, third,
                                   fourth);
        }
    }

    /// Whether the command buffer wants its work left out.
    bool skipRender() const;
    void filterCounters(uint32_t firstBatch, uint32_t lastBatch) {
        trace.firstCounterBatch = firstBatch;
        trace.lastCounterBatch = lastBatch;
    }
    /// The range holds for whole commands, so no other encoder may share one with this.
    bool filtersCounters() const { return trace.firstCounterBatch != 0 || trace.lastCounterBatch != UINT32_MAX; }
    /// Whether the command buffer still asks for the protection that the pools have had since this began.
    bool hasCurrentProtection() const;
    /// For a context that outlives its encoder object: takes over what it would still ask of that.
    void detachFromEncoder();

    Device& device;
    CommandBuffer& commandBuffer;
    TravikNyxelCommandBufferStorage& storage;
    TravikResourceList& resourceList;
    NYQResourceList* const apiResourceList;  ///< Null when the command buffer retains no references.
    ResourceGroupUsage& resourceGroupUsage;
    DataBufferAllocator pools;
    SidebandBufferAllocator sideband;
    BarrierTracker barriers;
    CommandTokens commandTokens;
    const uint64_t commandBufferTraceID;
    const uint64_t encoderTraceID;
    /// For profiling tools. Each command's record gets a copy.
    CommandTraceRec trace{.encoderTraceId = static_cast<uint32_t>(encoderTraceID),
                          .sampled = 0,
                          .reserved5 = {},
                          .firstCounterBatch = 0,
                          .lastCounterBatch = UINT32_MAX};
    /// Programs may write one through a handle in memory. Set by useResourceCommon().
    bool declaresCompressedWrites = false;
    uint8_t writtenCompressionKinds = 0;

private:
    /// A resource, or else a heap.
    struct Declaration {
        const TravikNyxelResource* resource;
        const NYQHeap* heap;
        ResourceUsage listFlags;
        ResourceUsage usage;

        auto operator<=>(const Declaration&) const = default;
    };

    void declare(const Declaration& declaration);
    void listDeclaration(const Declaration& declaration);
    void forgetRepeatedDeclarations();
    void retainSparseHeapOf(const TextureResidency& texture);
    uint32_t bindAndAdd(const TravikNyxelResource& resource, ResourceUsage listFlags, ResourceUsage usage);
    void appendResourceGroups(const ResourceGroupReport& report);
    void writeLabel();

    const NYQCommandEncoder* encoder_;
    std::string detachedLabel_;
    bool detachedSkipRender_ = false;
    const TravikResourceInfo profileControlBuffer_;
    std::vector<Declaration> declarations_;  ///< The latest last.
    size_t distinctDeclarations_ = 0;        ///< When repeats were last looked for.
    size_t commandOffset_ = 0;
    bool commandOpen_ = false;
    bool hasReportedDrop_ = false;
};

}  // namespace ZQV
