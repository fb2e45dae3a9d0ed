// The base class of all encoder implementations. It opens and closes the encoder's kernel commands, owns its
// data-buffer pools, and lists the resources that each command uses.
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

/// Numbers the application's draws, dispatches and blits. Tools ask which numbers a call used.
struct CommandTokens {
    uint32_t running = 0;  ///< The next token. The driver's own work takes some, too.
    uint32_t first = 0;    ///< The first token that has not been reported.
    uint32_t end = 0;

    /// A command that is refused gets no tokens.
    void beginUserCommand() { first = end = running; }
    void endUserCommand() { end = running; }
};

class ContextCommon {
public:
    ContextCommon(const EncoderLinks& links, const DataBufferConfigs& poolConfigs);
    ContextCommon(const ContextCommon&) = delete;

    // Kernel commands.

    /// Opens a command. Its record of `recordSize` bytes follows the head, and is not cleared. Pointers into the
    /// command are valid until endCommand(), which may move it.
    ZQVStreamHardwareCommandRec& newCommand(SegmentKind kind, uint32_t recordSize);
    /// Opens a command and returns its zeroed record.
    template <class Record>
    Record& newCommand(SegmentKind kind) {
        Record* record = newCommand(kind, sizeof(Record)).template record<Record>();
        std::memset(static_cast<void*>(record), 0, sizeof(Record));
        return *record;
    }
    /// Also appends the pass's resource groups and write ranges. The encoder must reset their tracker afterwards.
    void endCommand();

    bool isCommandOpen() const { return commandOpen_; }
    /// The head of the open command, or of the last one.
    ZQVStreamHardwareCommandRec& command() const {
        return reinterpret_cast<SegmentHead*>(storage.kernelCommands.start + commandOffset_)->command;
    }
    /// Makes the GPU skip the open command. If it was the command buffer's first, the next one is marked as such.
    void skipCommand();
    /// Skips the command because its resource list is full. Reported once for each encoder.
    void dropCommandWithoutRoom();
    /// Skips the command because its rays need more stack memory than a pass has.
    void dropCommandOfLargeRays();

    /// Writes the timestamps to take at the start and the end of the open command. For a render command, `third` and
    /// `fourth` are those at the start and the end of its fragment side.
    void encodeTimestampLists(TimestampList first, TimestampList second, TimestampList third = {},
                              TimestampList fourth = {});

    // Resources. What is listed for the GPU must live until completion, so most of these functions also retain it.

    /// Keeps an application's object alive until completion, if the command buffer retains references.
    void retainObject(const NYQObject* object) { NYQResourceListAddResource(apiResourceList, object); }
    /// Also retains the sparse heap of a texture, which the texture itself does not keep alive.
    void retainResource(const TravikNyxelResource* resource) {
        retainObject(resource);
        if (const TextureResidency* texture = resource ? TextureResidency::of(*resource) : nullptr;
            texture && texture->sparseHeap) [[unlikely]] {
            retainSparseHeapOf(*texture);
        }
    }
    /// Lists and retains a resource, without reporting it to the resource-group tracker.
    uint32_t addResource(const TravikNyxelResource& resource, ResourceUsage usage) {
        retainResource(&resource);
        return listWithoutHolding(resource, usage);
    }
    /// For a resource that only the driver owns. Kept alive even if the command buffer retains no references.
    uint32_t addDriverResource(const TravikNyxelResource& resource, ResourceUsage usage = kUsageDriver) {
        storage.driverObjects.add(&resource);
        return listWithoutHolding(resource, usage);
    }
    /// Only for resources that something else keeps alive until completion: the storage keeps its pools, the device its
    /// tables and programs, a bound pipeline its memory, and a binding what is in its slot.
    uint32_t listWithoutHolding(const TravikNyxelResource& resource, ResourceUsage usage) {
        return listWithoutHolding(resource.res().info, usage);
    }
    uint32_t listWithoutHolding(const TravikResourceInfo& info, ResourceUsage usage) {
        return TravikResourceListAddResource(&resourceList, info, usage);
    }

    /// Lists a resource with its auxiliary resources, and reports it to the resource-group tracker with `usage`.
    uint32_t useResourceCommon(const TravikNyxelResource& resource, ResourceUsage listFlags, ResourceUsage usage);
    void useHeaps(std::span<const NYQHeap* const> heaps, ResourceUsage listFlags);
    void useResidencySets(std::span<NYQResidencySet* const> sets);

    // Declarations of memory that programs use without a binding. They hold for all further commands of the encoder.

    /// Lists the resource as useResourceCommon() does. For a function table, also lists the memory of its functions.
    void declareResource(const TravikNyxelResource& resource, ResourceUsage listFlags, ResourceUsage usage) {
        declare({&resource, nullptr, listFlags, usage});
    }
    void declareHeap(const NYQHeap& heap, ResourceUsage listFlags) {
        declare({nullptr, &heap, listFlags, ResourceUsage{}});
    }
    /// Call this for each command after the first. Drops the oldest declarations if they leave no room for work.
    void relistDeclarations();
    void forgetDeclarations() { declarations_.clear(); }

    // Ray tracing.

    /// Returns a zeroed record, which finalizeScsParameters() fills when the pass ends.
    ScsParameters createScsParameters(Pool pool);
    static void finalizeScsParameters(ScsPerKickParameters& record, const RayPayloadSizeAlignImpl& payload);

    // Tools.

    /// Gives this encoder an identifier for the GPU's program samples, unless the tool reads them itself.
    void takeSamplingIdentifier();
    /// Reports that this GPU samples counters only where a pass begins and ends, except to programs older than the GPU.
    void refuseCounterSample(const char* encoderKind) const;
    /// Returns the first and last command token since the last call, or false if there are none.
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
    /// Whether counters are limited to a range of batches. The range applies to a whole command, so the encoder then
    /// cannot share its command with other encoders.
    bool filtersCounters() const { return trace.firstCounterBatch != 0 || trace.lastCounterBatch != UINT32_MAX; }
    /// Whether the command buffer's protection options are still those with which the pools were made.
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
    /// Whether a compressed texture was declared as written. Programs may then write it through a handle in memory.
    bool declaresCompressedWrites = false;
    uint8_t writtenCompressionKinds = 0;

private:
    /// Either `resource` or `heap` is null.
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
    std::vector<Declaration> declarations_;  ///< In the order of the calls.
    size_t distinctDeclarations_ = 0;        ///< The size of `declarations_` after repeats were last removed.
    size_t commandOffset_ = 0;
    bool commandOpen_ = false;
    bool hasReportedDrop_ = false;
};

}  // namespace ZQV
