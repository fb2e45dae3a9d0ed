// The kernel commands of a compute encoder: what opens and closes one, and what orders the work in it. The derived
// class ComputeContext knows what the application has bound, and encodes the dispatches.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "compute/pass/zqvs_indirect_batch.h"
#include "compute/pass/zqvs_virtual_substreams.h"
#include "hardware/commands/zqvs_compute_command.h"
#include "programs/profiling/zqvs_program_address_capture.h"
#include "submission/zqva_context.h"
#include "submission/zqva_nyq_counters.h"

#include <nyxel/compute_pass.h>

#include <map>

namespace ZQV {

struct indirectTGOptParams;

enum class eZQVBarrierVisibility : uint32_t { Device, ResourceAlias };

struct ComputeContextConfig {
    CommandEncoding encoding = CommandEncoding::Classic;
    NYQDispatchType dispatchType = NYQDispatchType::Serial;
    uint32_t substreamCount = 0;
    ComputeCounterSamplingContextGen1 counterSampling{};
    /// Every pass counts as acceleration-structure work.
    bool usedForRaytracingEmulation = false;
    bool captureProgramAddressTable = false;
    /// Requires `captureProgramAddressTable`.
    bool cloneIntersectionFunctionTables = false;
};

class ComputePassContext : public ContextCommon {
public:
    /// The record of the open command.
    ZQVComputeCommandRec& record() const { return *pass_.record; }
    bool isConcurrent() const { return dispatchType_ == NYQDispatchType::Concurrent; }
    CommandEncoding encoding() const { return encoding_; }
    uint32_t substreamCount() const { return substreamCount_; }
    bool usesSubstreams() const { return substreamCount_ != 0; }

    /// 16-byte aligned memory for records. What kernels write goes into Pool::ComputeState, which is protected when the
    /// command buffer is.
    template <class T = uint8_t>
    PoolRecord<T> allocateDataBuffer(size_t size = sizeof(T), Pool pool = Pool::Arguments) {
        return pools.allocate<T>(pool, alignUp(size, 16), 16);
    }
    /// The buffer that the pool's latest record lies in.
    const TravikNyxelResource* dataBufferResource(Pool pool = Pool::Arguments) const { return pools[pool].resource; }
    /// A resource that stands for all work of the encoder: commands that write it run one after the other.
    const TravikNyxelResource& getProxyResourceForRestart();

    /// Ends the kernel command, and continues in a new one with all that is bound. Does nothing, and returns false,
    /// while a control-flow block is open.
    virtual bool tryRestart() = 0;
    /// Due before work that takes memory from pools: without room to list a new buffer, the command would be dropped.
    void restartIfListIsNearlyFull() {
        if (isListNearlyFull()) [[unlikely]] {
            tryRestart();
        }
    }

    // Barriers and fences.

    /// Returns the barrier's word in the control stream, or null inside a section of virtual substreams. The caller may
    /// blank that word, so the next barrier flushes the same textures again.
    uint32_t* encodeBarrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device) {
        finishIndirectBatch();
        if (hasOpenSection()) [[unlikely]] {
            addBarrierToSection();
            return nullptr;
        }
        const bool alias = encoding_ == CommandEncoding::Newer && visibility == eZQVBarrierVisibility::ResourceAlias;
        uint32_t* word = reserveStream(sizeof *word).take<uint32_t>().cpu;
        *word = CDM::BarrierWord::make(needsFlush(), alias);
        endRunOfDispatches();
        return word;
    }
    void writeStreamWord(uint32_t word) { reserveStream(sizeof word).put(word); }
    /// Writes a word that takes effect between the dispatches before and after it, even in a section of virtual
    /// substreams. Later indirect dispatches also read their arguments only after this word.
    void writeWordInPlace(uint32_t word) {
        leaveSection();
        endPreparations();
        writeStreamWord(word);
    }
    void flushAndInvalidate();

    void updateFence(const NYQFence& fence);
    void waitForFence(const NYQFence& fence);
    bool hasUpdatedFence() const { return !updateFences_.empty(); }

    // Substreams.

    /// Selects the hardware substream. In a section of virtual substreams, this only affects the current virtual
    /// substream.
    void setSubstream(uint32_t substream);
    void signalProgress(uint32_t value);
    void waitForProgress(uint32_t value);
    /// Whether dispatches go to virtual substreams.
    bool hasOpenSection() const { return section_.isOpen(); }
    void beginVirtualSubstream();
    uint32_t nextVirtualSubstream();
    void waitForVirtualSubstream(uint32_t index);
    void endVirtualSubstream();

    // For tools.

    /// Null unless the encoder captures.
    ProgramAddressCapture* capture() const { return capture_.get(); }
    Ref<_NYQProgramAddressTable> newProgramAddressTable() const;
    // Trace events, for an encoder and for each of its commands.
    void traceBegin() const;
    void traceEnd() const;

    ComputeCounterSamplingContextGen1 counterSampling;
    /// Written when the open command starts and ends.
    std::vector<ZQVTimestampEntry> startTimestamps, endTimestamps;
    /// The features that the encoder has used. It adds them to the device's telemetry when it ends.
    UsageWords telemetryUsage;
    // Copied into the record of each pass.
    bool hasBuilderWork = false;
    bool isBuilderPass = false;

protected:
    /// All that belongs to the open kernel command. A new one begins with a new struct.
    struct Pass {
        /// Implicit, so that a pass begins as `= {device.spillFigures}`.
        Pass(const SpillCoreFigures& cores) : spill(cores) {}

        ZQVComputeCommandRec* record = nullptr;
        bool isEmpty = true;
        // The command is skipped if one of these is set.
        bool listOverflowed = false;
        bool hasBrokenControlFlow = false;
        bool listsDevicePools = false;  ///< Set once indirect commands run, which may read any pool.
        uint32_t dispatchesSinceBarrier = 0;
        uint32_t longestRun = 0;
        const ComputePipeline* enqueuedPipeline = nullptr;  ///< The command lists this kernel's resources already.
        ScsPerKickParameters* scsParameters = nullptr;
        PassDeviceTables* deviceTables = nullptr;
        SpillInfoGen3 spill;
    };

    /// What one run of the threadgroup optimiser reads, the kernel that chooses threadgroups for indirect dispatches.
    struct OptimizerTables {
        PoolRecord<indirectTGOptParams> entries;
        PoolRecord<uint16_t> count;
        const TravikNyxelResource* entriesResource = nullptr;
        const TravikNyxelResource* countResource = nullptr;
    };
    /// A run of the threadgroup optimiser, with the barrier behind it.
    struct ThreadgroupOptimizer {
        bool isUnused() const { return tables.count && *tables.count.cpu == 0; }

        OptimizerTables tables;
        uint32_t* launch = nullptr;
        uint32_t* barrier = nullptr;
    };

    ComputePassContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs,
                       const ComputeContextConfig& config);

    void beginCommand();
    /// Closes the pass's control stream and its record.
    void finishCommand();
    /// Whether the open command will be skipped, because it lacks resources or its control flow is broken.
    bool isPassDropped() const { return pass_.listOverflowed || pass_.hasBrokenControlFlow; }
    void listCounterSampleBuffer();
    /// Tells the command of the spill memory that its kernels need. Due when `pass_.spill` has grown.
    void bindComputeUSCSpillBuffer();

    /// Runs `prepare`, which lists resources. If too little room is left in the list, runs it again in a new command.
    template <class Prepare>
    void withRoomInList(Prepare prepare) {
        prepare();
        if (isListNearlyFull()) [[unlikely]] {
            if (tryRestart()) {
                prepare();
            }
            pass_.listOverflowed |= resourceList.isFull();
        }
    }

    /// Makes `size` bytes of a control stream writable.
    DataBuffer& reserveStream(size_t size, Pool stream = Pool::ComputeStream) {
        return zqvaReserveCDMTokenSpace(stream, pools, size, linkStyleOf(stream));
    }

    // Launches. Inside a section of virtual substreams they are only listed.

    void reserveLaunch(Pool stream, CDM::LaunchForm form) {
        if (hasOpenSection()) [[unlikely]] {
            reserveLaunchInSection(form);
        } else {
            reserveStream(CDM::launchBytes(form) + (isConcurrent() ? 0 : sizeof(uint32_t)), stream);
        }
    }
    uint32_t* emitLaunch(Pool stream, const CDM::CDMLaunchTemplate& prepared, const CDM::Launch& launch) {
        DataBuffer& out = pools[hasOpenSection() ? Pool::CpuOnly : stream];
        uint32_t* const words = out.words();
        out.advanceTo(CDM::writeLaunch(words, prepared, launch));
        if (hasOpenSection()) [[unlikely]] {
            section_.addLaunch({words, out.words()}, std::exchange(needsFlush(), false));
        }
        ++commandTokens.running;
        ++pass_.dispatchesSinceBarrier;
        return words;
    }
    /// The next barrier on the current substream has to flush compressed textures.
    void requireFlush() {
        needsFlush() = true;
        pass_.record->needsFlush = 1;
    }

    /// Encodes a barrier that is never blanked, so later barriers need not flush the same textures again.
    void encodeLastingBarrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device) {
        encodeBarrier(visibility);
        needsFlush() = false;
        if (!usesSubstreams()) {
            indirectBatch_.forgetExecutions();
        }
    }
    /// Lets no later dispatch join the threadgroup optimiser's current run. A run that serves no dispatch is blanked.
    void retireThreadgroupOptimizer();
    void waitForAllWork();
    /// Writes whatever the pass has put off until a later call. The GPU could jump over what that call writes, or run
    /// it repeatedly, so this is due at each jump and at each target of one.
    void settle();

    // Substreams, hardware and virtual.

    uint32_t currentSubstream() const { return substreams_.current; }
    void selectSubstream(uint32_t substream);
    /// Whether beginVirtualSubstream() has had no endVirtualSubstream() yet.
    bool isInSection() const { return hasOpenSection() || laneInStream_; }
    /// Has the next section begin with the current lane. Returns false if no section is open.
    bool keepLane();
    /// Closes the section before words that have their place between its launches, such as jumps and signals. The later
    /// lanes run one after the other in the pass's own stream, and one that waits for another waits for all.
    void leaveSection() {
        if (hasOpenSection()) [[unlikely]] {
            laneInStream_ = section_.currentLane();
            closeSection();
        }
    }

    Pass pass_;
    NYQDispatchType dispatchType_;
    RayPayloadSizeAlignImpl rayPayload_;
    ThreadgroupOptimizer optimizer_;
    ComputeIndirectExecutionContextGen4 indirectBatch_{pools};

private:
    struct ProgressPoint {
        uint32_t substream = 0;
        uint32_t count = 0;
        uint32_t epoch = 0;
    };

    bool isListNearlyFull() const { return resourceList.remaining() < entriesForPools_; }
    CDMLinkStyle linkStyleOf(Pool stream) const {
        if (stream != Pool::ComputeStream) {
            return {.withCpuPointer = true};
        }
        return {.substream = usesSubstreams() ? substreams_.current : CDM::kNoSubstream};
    }
    /// A barrier on the current substream has yet to flush compressed textures.
    bool& needsFlush() { return needsFlush_[substreams_.current % SubstreamProgress::kSubstreams]; }
    void endRunOfDispatches() {
        pass_.longestRun = std::max(pass_.longestRun, std::exchange(pass_.dispatchesSinceBarrier, 0));
    }
    /// Closes the side streams of the kernels that prepare indirect commands.
    void finishIndirectBatch() {
        if (indirectBatch_.isOpen()) [[unlikely]] {
            indirectBatch_.patchCDMControlStreamAndReset();
            endRunOfDispatches();
        }
    }
    /// Later indirect dispatches get new runs of the driver's kernels that prepare them. The current runs would read
    /// their arguments too early, before a wait that comes now.
    void endPreparations() {
        retireThreadgroupOptimizer();
        finishIndirectBatch();
    }
    void encodeSideRecords();
    void joinSubstreams(DataBuffer& stream);
    uint32_t encodeSignal();
    /// Makes room for the schedule with which a section closes.
    void reserveSchedule();
    bool restartFullSection();
    void addBarrierToSection();
    void reserveLaunchInSection(CDM::LaunchForm form);
    void closeSection();

    const CommandEncoding encoding_;
    const uint32_t substreamCount_;
    const bool usedForRaytracingEmulation_;
    /// Entries of the resource list that a dispatch leaves free, for pools that grow before the next dispatch.
    const uint32_t entriesForPools_ = std::clamp(resourceList.capacity() / 8, 6u, 16u);
    std::array<bool, SubstreamProgress::kSubstreams> needsFlush_{};
    SubstreamProgress substreams_;
    VirtualSubstreamSection section_;
    GpuAddress sectionReturnPoint_ = 0;
    uint32_t savedSubstream_ = 0;
    /// The current lane after leaveSection(), until the application ends its section.
    std::optional<uint32_t> laneInStream_;
    std::map<uint32_t, ProgressPoint> progressPoints_;
    const TravikNyxelResource* proxy_ = nullptr;
    FenceList waitFences_, updateFences_;
    const std::unique_ptr<ProgramAddressCapture> capture_;
};

}  // namespace ZQV
