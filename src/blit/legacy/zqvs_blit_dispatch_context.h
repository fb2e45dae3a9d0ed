// Owns the one kernel command that legacy blits have open, and gives it the encoder's fences and counter samples.
// Compute blits share a pass for as long as they follow one another; a blit that draws has a command to itself.
#pragma once

#include "blit/sparse/zqvs_sparse_mapper.h"
#include "device/profiling/zqvs_telemetry_keys.h"
#include "hardware/commands/zqvs_compute_command.h"
#include "hardware/commands/zqvs_render_command.h"
#include "memory/zqvs_fence_list.h"
#include "programs/profiling/zqvs_program_address_capture.h"
#include "submission/zqva_nyq_counters.h"

namespace ZQV {

class ProgramVariant;

/// One dispatch of a blit kernel.
struct BlitKernelLaunch {
    /// In threadgroups of up to `largestThreadgroup` threads.
    void setGrid(CDM::Extent threads, CDM::Extent largestThreadgroup);

    BlitComputeArgumentTable arguments{};
    BlitComputeDriverTable driver{};
    BlockSize imageblock{1, 1};
};

/// How one kind of command lists the two sides of a blit.
struct BlitUsages {
    ResourceUsage read;
    ResourceUsage written;
    ResourceUsage destinationCompanions;
};
inline constexpr BlitUsages kKernelBlitUsages{kUsageRead, kUsageReadWrite, kUsageRead};
inline constexpr BlitUsages kMappingUsages{kUsageRead, kUsageReadWrite, kUsageReadWrite};
inline constexpr BlitUsages kFragmentBlitUsages{kUsageFragmentRead, kUsageFragmentReadWrite, kUsageFragmentRead};

class BlitDispatchContext {
public:
    /// `stage` is the one that the commands count as.
    BlitDispatchContext(ContextCommon& common, const BlitCounterSamplingContextGen1& samples, Stage stage);
    BlitDispatchContext(const BlitDispatchContext&) = delete;

    // Commands.

    /// Ends the open command, and opens one whose record is zeroed.
    template <class Record>
    Record& beginCommand(SegmentKind kind) {
        endPreviousBlitCommand(false);
        Record& record = context.newCommand<Record>(kind);
        didBeginCommand();
        return record;
    }
    /// The waits go with whichever command ends next, the updates only with a final one.
    void endPreviousBlitCommand(bool final);
    /// Ends the open command as a final one. Fences and samples that no command has taken get one that holds only a
    /// barrier.
    void commit();

    /// Skips a command whose list has overflowed. False if the command is skipped, for whatever reason.
    bool willRun();

    // Resources.

    void bindResources(const BlitResources& destination, const BlitResources& source, const BlitUsages& usages);
    void bindProgramResources(const ProgramVariant& variant);

    // The compute pass.

    void beginComputePass();
    /// Goes on in the open pass while its list has room, or else opens one, and has `bind` list resources. False when
    /// they fill even that list, so that the pass is skipped.
    bool beginComputePassIfNeeded(sys::FunctionRef<void()> bind, bool keepSparseBatch = false);
    /// The pass is open and lists the program. An empty grid is not launched.
    void emitComputeProgramVariantArguments(const BlitComputeProgramVariant& variant, BlitKernelLaunch& launch);
    void writeStreamWord(uint32_t word) {
        zqvaReserveCDMTokenSpace(Pool::ComputeStream, context.pools, sizeof word).put(word);
    }
    void encodeBarrier(bool flushesWrites = false) { writeStreamWord(CDM::BarrierWord::make(flushesWrites)); }
    /// Before work whose memory is not tracked.
    void waitForTrackedBlits();
    void markComputePass(BlitFlags flags) {
        computeRecord_->hasFlaggedTextureBlit |= flags.isFlagged;
        computeRecord_->needsFlush |= flags.flushesWrites;
    }

    // Fences.

    void updateFence(const NYQFence& fence);
    void waitForFence(const NYQFence& fence);
    bool hasUpdatedFence() const { return !updateFences_.empty(); }

    ContextCommon& context;
    const Stage stage;
    const ContextSwitcherGen3 contextSwitcher;
    BlitUtil::ResourceOverlappingTracker tracker;  ///< Of the open pass.
    SparseMapper sparse{*this};
    BlitCounterSamplingContextGen1 counterSampling;
    /// The source of the blit that is being encoded holds counter samples.
    bool isResolvingCounters = false;
    /// The encoder adds them to the device's when it ends.
    UsageWords telemetryUsage{Usage::Blit};
    /// Null unless tools capture program addresses.
    ProgramAddressCapture* capture = nullptr;
    StateLoaderProgramsTracker* programsTracker() const { return capture ? &capture->tracker : nullptr; }
    /// Work outside this context that the next command must follow has listed it. That command lists it too.
    const TravikNyxelResource* proxyOfEarlierWork = nullptr;
    /// Of all the blits that are drawn with a tiling phase.
    uint64_t drawnVertices = 0;

private:
    void didBeginCommand();
    void endComputePass();
    void encodeFences(bool final);
    void bindSide(const BlitResources& side, ResourceUsage usage, ResourceUsage companionUsage);
    void bindTrackedProxyResource(ResourceUsage usage);
    void checkSpill(const SpillBytes& bytes, const SpillThreadgroup& group);

    ZQVComputeCommandRec* computeRecord_ = nullptr;
    /// Kept from one command to the next, as the pool takes a fresh buffer for each.
    const TravikNyxelResource* proxy_ = nullptr;
    SpillInfoGen3 spill_;
    FenceList waitFences_;
    FenceList updateFences_;
};

}  // namespace ZQV
