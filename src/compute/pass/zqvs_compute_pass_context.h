// Opens and closes the commands to the kernel-mode driver that hold a compute encoder's work, and orders that work. The
// derived class ComputeContext knows what the application has bound, and encodes the dispatches.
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
    bool captureProgramAddressTable = false;
    /// Gives each dispatch intersection functions of its own, for profilers. Requires `captureProgramAddressTable`.
    bool cloneIntersectionFunctionTables = false;
};

class ComputePassContext : public ContextCommon {
public:
    /// The open command, as the kernel-mode driver will read it.
    ZQVComputeCommandRec& record() const { return *pass_.record; }
    bool isConcurrent() const { return dispatchType_ == NYQDispatchType::Concurrent; }
    CommandEncoding encoding() const { return encoding_; }
    uint32_t substreamCount() const { return substreamCount_; }
    bool usesSubstreams() const { return substreamCount_ != 0; }

    /// Returns memory that is aligned to 16 bytes. Use Pool::ComputeState for memory that compute kernels write: that
    /// pool is protected if the command buffer is protected.
    template <class T = uint8_t>
    PoolRecord<T> allocateDataBuffer(size_t size = sizeof(T), Pool pool = Pool::Arguments) {
        return pools.allocate<T>(pool, alignUp(size, 16), 16);
    }
    /// The buffer that holds the pool's latest allocation.
    const TravikNyxelResource* dataBufferResource(Pool pool = Pool::Arguments) const { return pools[pool].resource; }
    /// A resource that stands for all work of the encoder: commands that write it run one after the other.
    const TravikNyxelResource& getProxyResourceForRestart();

    /// Ends the open command to the kernel-mode driver, and continues in a new one with the same bindings. Does
    /// nothing, and returns false, while an if-block or a loop is open.
    virtual bool tryRestart() = 0;
    /// Call this before work that takes memory from pools: if a pool needs another buffer while the resource list is
    /// full, the whole command is dropped.
    void restartIfListIsNearlyFull() {
        if (isListNearlyFull()) [[unlikely]] {
            tryRestart();
        }
    }

    // Barriers and fences.

    /// Returns the barrier's word in the control stream, or null if the barrier is held back with the dispatches of
    /// virtual substreams. The caller may remove the barrier by overwriting its word, so the next barrier flushes the
    /// same compressed textures again.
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
    /// Writes a control-stream word that takes effect between the dispatches before and after it, even in virtual
    /// substreams. Later indirect dispatches also wait for it before they read their arguments.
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

    /// Selects which of the GPU's two substreams runs later dispatches. After beginVirtualSubstream(), the choice
    /// applies to the whole current virtual substream, even to its earlier dispatches. Once leaveSection() has written
    /// these dispatches, this function does nothing until endVirtualSubstream().
    void setSubstream(uint32_t substream);
    void signalProgress(uint32_t value);
    void waitForProgress(uint32_t value);
    /// Whether dispatches since beginVirtualSubstream() are held back, to be written to the control stream together.
    bool hasOpenSection() const { return section_.isOpen(); }
    void beginVirtualSubstream();
    uint32_t nextVirtualSubstream();
    void waitForVirtualSubstream(uint32_t index);
    void endVirtualSubstream();

    // For tools.

    /// Null unless the encoder captures the addresses of its programs.
    ProgramAddressCapture* capture() const { return capture_.get(); }
    Ref<_NYQProgramAddressTable> newProgramAddressTable() const;
    void traceBegin() const;
    void traceEnd() const;

    ComputeCounterSamplingContextGen1 counterSampling;
    /// Where the GPU writes the times at which the open command starts and ends.
    std::vector<ZQVTimestampEntry> startTimestamps, endTimestamps;
    /// The features that the encoder has used. It adds them to the device's telemetry when it ends.
    UsageWords telemetryUsage;
    bool hasBuilderWork = false;  ///< Whether the pass builds acceleration structures.
    bool isBuilderPass = false;   ///< Whether an acceleration-structure encoder has opened the pass.

protected:
    /// The state of the open command to the kernel-mode driver. Each command begins with a new Pass.
    struct Pass {
        /// Implicit, so that `pass_ = {device.spillFigures}` begins a new pass.
        Pass(const SpillCoreFigures& cores) : spill(cores) {}

        ZQVComputeCommandRec* record = nullptr;
        bool isEmpty = true;
        // The GPU skips the command if one of these two is set.
        bool listOverflowed = false;
        bool hasBrokenControlFlow = false;

        bool listsDevicePools = false;  ///< Whether all device pools are resident, as indirect commands need.
        uint32_t dispatchesSinceBarrier = 0;
        uint32_t longestRun = 0;
        const ComputePipeline* enqueuedPipeline = nullptr;  ///< Its resources are in the resource list already.
        ScsPerKickParameters* scsParameters = nullptr;
        PassDeviceTables* deviceTables = nullptr;
        SpillInfoGen3 spill;
    };

    /// The input of one run of the threadgroup optimiser, the kernel that chooses threadgroups for indirect dispatches.
    struct OptimizerTables {
        PoolRecord<indirectTGOptParams> entries;
        PoolRecord<uint16_t> count;
        const TravikNyxelResource* entriesResource = nullptr;
        const TravikNyxelResource* countResource = nullptr;
    };
    /// A launch of the kernel that chooses threadgroups for indirect dispatches, and the barrier after it.
    struct ThreadgroupOptimizer {
        bool isUnused() const { return tables.count && *tables.count.cpu == 0; }

        OptimizerTables tables;
        uint32_t* launch = nullptr;
        uint32_t* barrier = nullptr;
    };

    ComputePassContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs,
                       const ComputeContextConfig& config);

    void beginCommand();
    void finishCommand();
    /// Whether the open command will be skipped, because it lacks resources or its control flow is broken.
    bool isPassDropped() const { return pass_.listOverflowed || pass_.hasBrokenControlFlow; }
    void listCounterSampleBuffer();
    /// Tells the kernel-mode driver how much spill memory the command needs. Call this when `pass_.spill` has grown.
    void bindComputeUSCSpillBuffer();

    /// Runs `prepare`, which adds to the resource list. If the list is then nearly full, continues in a new command and
    /// runs `prepare` again there.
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

    /// Makes room for `size` contiguous bytes in a control stream, in a new buffer if need be.
    DataBuffer& reserveStream(size_t size, Pool stream = Pool::ComputeStream) {
        return zqvaReserveCDMTokenSpace(stream, pools, size, linkStyleOf(stream));
    }

    // Launches. Those in virtual substreams only reach the control stream in closeSection().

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
    /// Makes the next barrier on the current substream flush compressed textures.
    void requireFlush() {
        needsFlush() = true;
        pass_.record->needsFlush = 1;
    }

    /// Like encodeBarrier(), but this barrier is never removed. So the next barrier need not flush the same compressed
    /// textures again.
    void encodeLastingBarrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device) {
        encodeBarrier(visibility);
        needsFlush() = false;
        if (!usesSubstreams()) {
            indirectBatch_.forgetExecutions();
        }
    }
    /// Makes later indirect dispatches need a new launch of the kernel that chooses their threadgroups. Removes the
    /// latest launch from the control stream if no dispatch uses its results.
    void retireThreadgroupOptimizer();
    void waitForAllWork();
    /// Brings the control stream up to date: writes the launches, flushes and waits that have been postponed. Call this
    /// at each jump and each jump target, since the GPU could otherwise skip or repeat postponed work.
    void settle();

    // Substreams, hardware and virtual.

    uint32_t currentSubstream() const { return substreams_.current; }
    void selectSubstream(uint32_t substream);
    /// Whether the encoder is between beginVirtualSubstream() and endVirtualSubstream().
    bool isInSection() const { return hasOpenSection() || laneInStream_; }
    /// Lets the current virtual substream go on after a restart of the pass. Returns false if there is none.
    bool keepLane();
    /// Writes the launches of virtual substreams to the control stream. Call this before writing a word that must stay
    /// behind them, such as a jump. Until endVirtualSubstream(), later launches go straight to the control stream.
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
    /// Whether the next barrier on the current substream must flush compressed textures.
    bool& needsFlush() { return needsFlush_[substreams_.current % SubstreamProgress::kSubstreams]; }
    void endRunOfDispatches() {
        pass_.longestRun = std::max(pass_.longestRun, std::exchange(pass_.dispatchesSinceBarrier, 0));
    }
    /// Closes the control streams of the kernels that prepare indirect commands.
    void finishIndirectBatch() {
        if (indirectBatch_.isOpen()) [[unlikely]] {
            indirectBatch_.patchCDMControlStreamAndReset();
            endRunOfDispatches();
        }
    }
    /// Makes later indirect dispatches use new runs of the kernels that prepare them. Call this before writing a wait:
    /// the current runs come before the wait, and would read the arguments of later dispatches too early.
    void endPreparations() {
        retireThreadgroupOptimizer();
        finishIndirectBatch();
    }
    void encodeSideRecords();
    void joinSubstreams(DataBuffer& stream);
    uint32_t encodeSignal();
    /// Reserves memory for all that closeSection() writes.
    void reserveSchedule();
    bool restartFullSection();
    void addBarrierToSection();
    void reserveLaunchInSection(CDM::LaunchForm form);
    void closeSection();

    const CommandEncoding encoding_;
    const uint32_t substreamCount_;
    /// Entries of the resource list that a dispatch leaves free, for pools that grow before the next dispatch.
    const uint32_t entriesForPools_ = std::clamp(resourceList.capacity() / 8, 6u, 16u);
    std::array<bool, SubstreamProgress::kSubstreams> needsFlush_{};
    SubstreamProgress substreams_;
    VirtualSubstreamSection section_;
    GpuAddress sectionReturnPoint_ = 0;
    uint32_t savedSubstream_ = 0;
    /// The number of the current virtual substream. Only set while its launches go straight to the control stream: from
    /// leaveSection() until endVirtualSubstream().
    std::optional<uint32_t> laneInStream_;
    std::map<uint32_t, ProgressPoint> progressPoints_;
    const TravikNyxelResource* proxy_ = nullptr;
    FenceList waitFences_, updateFences_;
    const std::unique_ptr<ProgramAddressCapture> capture_;
};

}  // namespace ZQV
