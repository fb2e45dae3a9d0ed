// Owns the command that the legacy back end is encoding for the kernel-mode driver, with the encoder's fences and
// counter samples. Consecutive compute blits share a command. Each blit that draws has a command of its own.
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

struct BlitKernelLaunch {
    /// Sets how many threads run, in threadgroups of up to `largestThreadgroup`.
    void setGrid(CDM::Extent threads, CDM::Extent largestThreadgroup);

    BlitComputeArgumentTable arguments{};
    BlitComputeDriverTable driver{};
    BlockSize imageblock{1, 1};
};

/// The usages with which a blit's source and destination enter the command's resource list.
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
    /// Barriers and fences treat all commands of this context as work of `stage`.
    BlitDispatchContext(ContextCommon& common, const BlitCounterSamplingContextGen1& samples, Stage stage);
    BlitDispatchContext(const BlitDispatchContext&) = delete;

    /// Ends the open command and begins another. Returns the new one's record for the kernel-mode driver, zeroed.
    template <class Record>
    Record& beginCommand(SegmentKind kind) {
        endPreviousBlitCommand(false);
        Record& record = context.newCommand<Record>(kind);
        didBeginCommand();
        return record;
    }
    /// Ends the open command, if any. Set `final` for the encoder's last command, which updates the encoder's fences.
    void endPreviousBlitCommand(bool final);
    /// Ends the encoder's last command. Adds an empty command for fences or counter samples that are still pending.
    void commit();

    /// Whether the open command will run. Drops it if its resource list has overflowed.
    bool willRun();

    void bindResources(const BlitResources& destination, const BlitResources& source, const BlitUsages& usages);
    void bindProgramResources(const ProgramVariant& variant);

    void beginComputePass();
    /// Dispatches pending sparse requests, unless `keepSparseBatch`. Then begins a compute pass if none is open, or if
    /// the open pass has no room for another blit. Calls `bind` to list the blit's resources, and returns false if
    /// these don't fit.
    bool beginComputePassIfNeeded(sys::FunctionRef<void()> bind, bool keepSparseBatch = false);
    /// Launches the program in the open compute pass. Call bindProgramResources() first.
    void emitComputeProgramVariantArguments(const BlitComputeProgramVariant& variant, BlitKernelLaunch& launch);
    void writeStreamWord(uint32_t word) {
        zqvaReserveCDMTokenSpace(Pool::ComputeStream, context.pools, sizeof word).put(word);
    }
    void encodeBarrier(bool flushesWrites = false) { writeStreamWord(CDM::BarrierWord::make(flushesWrites)); }
    /// Encodes a barrier if blits have written memory since the last barrier. Call this before work whose accesses
    /// aren't tracked.
    void waitForTrackedBlits();
    void markComputePass(BlitFlags flags) {
        computeRecord_->hasFlaggedTextureBlit |= flags.isFlagged;
        computeRecord_->needsFlush |= flags.flushesWrites;
    }

    void updateFence(const NYQFence& fence);
    void waitForFence(const NYQFence& fence);
    bool hasUpdatedFence() const { return !updateFences_.empty(); }

    ContextCommon& context;
    const Stage stage;
    const ContextSwitcherGen3 contextSwitcher;
    BlitUtil::ResourceOverlappingTracker tracker;  ///< The memory that blits have touched since the last barrier.
    SparseMapper sparse{*this};
    BlitCounterSamplingContextGen1 counterSampling;
    /// Where the open command's counter samples go when it ends. Null unless it draws.
    CounterSampleRec* samplesOfDraw = nullptr;
    /// Whether the source of the blit that is being encoded holds counter samples.
    bool isResolvingCounters = false;
    /// The driver features that the blits have used. The encoder adds them to the device's telemetry when it ends.
    UsageWords telemetryUsage{Usage::Blit};
    /// Null unless tools capture program addresses.
    ProgramAddressCapture* capture = nullptr;
    StateLoaderProgramsTracker* programsTracker() const { return capture ? &capture->tracker : nullptr; }
    /// A buffer that work outside this context declares as written. The next command declares the same, so that the
    /// kernel-mode driver runs it after that work.
    const TravikNyxelResource* proxyOfEarlierWork = nullptr;
    /// Summed over all render commands of the encoder.
    uint64_t drawnVertices = 0;

private:
    void didBeginCommand();
    void endComputePass();
    void encodeFences(bool final);
    void bindSide(const BlitResources& side, ResourceUsage usage, ResourceUsage companionUsage);
    void bindTrackedProxyResource(ResourceUsage usage);
    void checkSpill(const SpillBytes& bytes, const SpillThreadgroup& group);

    ZQVComputeCommandRec* computeRecord_ = nullptr;
    /// A small buffer that all of the encoder's commands declare as written, so that they run in order. It is kept here
    /// because the pool that it comes from may move on to another buffer between two commands.
    const TravikNyxelResource* proxy_ = nullptr;
    SpillInfoGen3 spill_;
    FenceList waitFences_;
    FenceList updateFences_;
};

}  // namespace ZQV
