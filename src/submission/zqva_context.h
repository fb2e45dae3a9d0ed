// The base class of all encoder implementations. It opens and closes the encoder's kernel commands, owns its
// data-buffer pools, and adds what each command uses to the command's resource list.
#pragma once

#include "hardware/shader/zqvs_ray_payload.h"
#include "platform/travik/trace.h"
#include "submission/zqva_sideband_buffer.h"
#include "submission/zqvs_barrier_tracker.h"
#include "submission/zqvs_command_buffer_state.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

/// A request for a timestamp in one sample of a counter buffer.
struct ZQVTimestampEntry {
    static ZQVTimestampEntry in(const NYQ4CounterHeap& heap, uint64_t index);

    const TravikNyxelBuffer* buffer;
    uint32_t sampleIndex;

    bool operator==(const ZQVTimestampEntry&) const = default;
};
using TimestampList = std::span<const ZQVTimestampEntry>;

/// The layout of the shader constant space, for the ray-tracing hardware.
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

/// Gives each draw, dispatch and blit of an encoder a number. Tools ask which numbers the application's last call took.
struct CommandTokens {
    uint32_t running = 0;  ///< The number of the next draw, dispatch or blit.
    uint32_t first = 0;    ///< The number of the first command that the application's latest call encoded.
    uint32_t end = 0;

    /// Call this before encoding a draw, dispatch or blit of the application, and endUserCommand() after it.
    void beginUserCommand() { first = end = running; }
    void endUserCommand() { end = running; }
};

class ContextCommon {
public:
    ContextCommon(const EncoderLinks& links, const DataBufferConfigs& poolConfigs);
    ContextCommon(const ContextCommon&) = delete;

    // Kernel commands.

    /// Opens a kernel command, and returns its head. An uninitialised record of `recordSize` bytes follows the head.
    /// Pointers into the command are valid until endCommand(), which may move it.
    ZQVStreamHardwareCommandRec& newCommand(SegmentKind kind, uint32_t recordSize);
    /// Opens a command and returns its zeroed record.
    template <class Record>
    Record& newCommand(SegmentKind kind) {
        Record* record = newCommand(kind, sizeof(Record)).template record<Record>();
        std::memset(static_cast<void*>(record), 0, sizeof(Record));
        return *record;
    }
    /// Closes the open command, and reports to the kernel what the pass has written so far. After a pass's last
    /// command, the encoder must also call resourceGroupUsage.reset(), which forgets these writes.
    void endCommand();

    bool isCommandOpen() const { return commandOpen_; }
    /// The head of the open command, or of the last one.
    ZQVStreamHardwareCommandRec& command() const {
        return reinterpret_cast<SegmentHead*>(storage.kernelCommands.start + commandOffset_)->command;
    }
    /// Makes the GPU skip the open command. If it was the command buffer's first, the next is marked as first instead.
    void skipCommand();
    /// Skips the command because its resource list is full. Reported once for each encoder.
    void dropCommandWithoutRoom();
    /// Skips the open command because its ray payloads are too large to trace even one group of rays.
    void dropCommandOfLargeRays();

    /// Requests the timestamps `first` at the start of the open command, and `second` at its end. For a render command,
    /// these are for the tiling phase, and `third` and `fourth` for the start and the end of the fragment phase.
    void encodeTimestampLists(TimestampList first, TimestampList second, TimestampList third = {},
                              TimestampList fourth = {});

    // Resources. A command's resources must live until the command completes, so most of these functions retain them.

    /// Keeps an application's object alive until completion, if the command buffer retains references.
    void retainObject(const NYQObject* object) { NYQResourceListAddResource(apiResourceList, object); }
    /// Retains a resource and, for a sparse texture, its heap, which the texture does not keep alive.
    void retainResource(const TravikNyxelResource* resource) {
        retainObject(resource);
        if (const TextureResidency* texture = resource ? TextureResidency::of(*resource) : nullptr;
            texture && texture->sparseHeap) [[unlikely]] {
            retainSparseHeapOf(*texture);
        }
    }
    /// Retains a resource and adds it to the open command's resource list, but not to `resourceGroupUsage`.
    uint32_t addResource(const TravikNyxelResource& resource, ResourceUsage usage) {
        retainResource(&resource);
        return listWithoutHolding(resource, usage);
    }
    /// Like addResource(), but for driver resources: retains them even if the command buffer retains no references.
    uint32_t addDriverResource(const TravikNyxelResource& resource, ResourceUsage usage = kUsageDriver) {
        storage.driverObjects.add(&resource);
        return listWithoutHolding(resource, usage);
    }
    /// Adds a resource to the open command's resource list. Something else must keep it alive until completion.
    uint32_t listWithoutHolding(const TravikNyxelResource& resource, ResourceUsage usage) {
        return listWithoutHolding(resource.res().info, usage);
    }
    uint32_t listWithoutHolding(const TravikResourceInfo& info, ResourceUsage usage) {
        return TravikResourceListAddResource(&resourceList, info, usage);
    }

    /// Adds a resource to the open command's resource list and to `resourceGroupUsage`. With a sparse texture, also
    /// adds the heap that holds its pages.
    uint32_t useResourceCommon(const TravikNyxelResource& resource, ResourceUsage usage);
    void useHeaps(std::span<const NYQHeap* const> heaps, ResourceUsage usage);
    void useResidencySets(std::span<NYQResidencySet* const> sets);

    // Declarations of memory that programs use without a binding. They hold for all further commands of the encoder.

    /// Makes a resource, and the functions of a function table, resident for this and all later commands.
    void declareResource(const TravikNyxelResource& resource, ResourceUsage usage) {
        declare({&resource, nullptr, usage});
    }
    void declareHeap(const NYQHeap& heap, ResourceUsage usage) { declare({nullptr, &heap, usage}); }
    /// Makes the declared resources resident for a new command. If they take too much room in its resource list, the
    /// oldest declarations move to a residency set.
    void relistDeclarations();
    void forgetDeclarations() { declarations_.clear(); }

    /// Returns a zeroed record, which finalizeScsParameters() fills when the pass ends.
    ScsParameters createScsParameters(Pool pool);
    static void finalizeScsParameters(ScsPerKickParameters& record, const RayPayloadSizeAlignImpl& payload);

    /// Gives this encoder its number in a profiler's GPU samples. Does nothing if the profiler gave no sample buffer.
    void takeSamplingIdentifier();
    /// Reports that this GPU samples counters only at a pass's start and end. For compatibility, programs that were
    /// built with an SDK before 10.16 get no report.
    void refuseCounterSample(const char* encoderKind) const;
    /// Gets the first and last number that `commandTokens` gave to the application's latest draw, dispatch or blit.
    /// Returns false if there are none, or if a tool has already asked for them.
    bool userDrawTokenIndex(uint32_t* tokenIndexMin, uint32_t* tokenIndexMax);
    /// Emits a trace event with the identifiers of the command buffer and the encoder, if a trace is being recorded.
    void traceEvent(uint32_t code, uint64_t third = 0, uint64_t fourth = 0) const {
        if (TravikTraceEnabled()) [[unlikely]] {
            TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, code, commandBufferTraceID, encoderTraceID, third,
                                   fourth);
        }
    }

    /// Whether the command buffer asks for its work to be skipped.
    bool skipRender() const;
    void filterCounters(uint32_t firstBatch, uint32_t lastBatch) {
        trace.firstCounterBatch = firstBatch;
        trace.lastCounterBatch = lastBatch;
    }
    /// Whether filterCounters() limits this encoder's counters. No other encoder may then share its kernel command.
    bool filtersCounters() const { return trace.firstCounterBatch != 0 || trace.lastCounterBatch != UINT32_MAX; }
    /// Whether the command buffer's protection options are still those with which `pools` was made.
    bool hasCurrentProtection() const;
    /// Call this before the encoder object is destroyed. Copies what the context still needs of it.
    void detachFromEncoder();

    Device& device;
    CommandBuffer& commandBuffer;
    TravikNyxelCommandBufferStorage& storage;
    TravikResourceList& resourceList;
    NYQResourceList* const apiResourceList;  ///< Null if the command buffer retains no references.
    ResourceGroupUsage& resourceGroupUsage;
    DataBufferAllocator pools;
    SidebandBufferAllocator sideband;
    BarrierTracker barriers;
    CommandTokens commandTokens;
    const uint64_t commandBufferTraceID;
    const uint64_t encoderTraceID;
    /// Copied into each command's record, for profiling tools.
    CommandTraceRec trace{.encoderTraceId = static_cast<uint32_t>(encoderTraceID),
                          .sampled = 0,
                          .reserved5 = {},
                          .firstCounterBatch = 0,
                          .lastCounterBatch = UINT32_MAX};
    /// Whether a compressed texture was declared as written, so that programs may write it without a binding.
    bool declaresCompressedWrites = false;
    uint8_t writtenCompressionKinds = 0;

private:
    /// Memory that programs use without a binding: either a resource or a heap.
    struct Declaration {
        const TravikNyxelResource* resource;
        const NYQHeap* heap;
        ResourceUsage usage;

        auto operator<=>(const Declaration&) const = default;
    };

    void declare(const Declaration& declaration);
    void listDeclaration(const Declaration& declaration);
    void forgetRepeatedDeclarations();
    bool keepResident(std::span<const Declaration> declarations);
    void retainSparseHeapOf(const TextureResidency& texture);
    uint32_t bindAndAdd(const TravikNyxelResource& resource, ResourceUsage usage);
    void appendResourceGroups(const ResourceGroupReport& report);
    void writeLabel();

    const NYQCommandEncoder* encoder_;
    std::string detachedLabel_;
    bool detachedSkipRender_ = false;
    const TravikResourceInfo profileControlBuffer_;
    std::vector<Declaration> declarations_;  ///< The newest comes last.
    size_t distinctDeclarations_ = 0;        ///< The size of `declarations_` after repeats were last removed.
    size_t commandOffset_ = 0;
    bool commandOpen_ = false;
    bool hasReportedDrop_ = false;
};

}  // namespace ZQV
