// Owns the kernel command that the legacy back end has open, with the encoder's fences and counter samples. Consecutive
// compute blits share a command. Each blit that draws has one of its own.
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

/// How a command's resource list describes the two sides of a blit.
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
    /// `stage` is the pipeline stage that barriers and fences see these commands as.
    BlitDispatchContext(ContextCommon& common, const BlitCounterSamplingContextGen1& samples, Stage stage);
    BlitDispatchContext(const BlitDispatchContext&) = delete;

    /// Ends the open command and begins one with a zeroed record.
    template <class Record>
    Record& beginCommand(SegmentKind kind) {
        endPreviousBlitCommand(false);
        Record& record = context.newCommand<Record>(kind);
        didBeginCommand();
        return record;
    }
    /// Encodes the pending fence waits with the open command, and the fence updates too if it is the `final` one.
    void endPreviousBlitCommand(bool final);
    /// Ends the open command as the encoder's last. Fences and counter samples that are left over get an empty command.
    void commit();

    /// Whether the open command will run. Drops it if its resource list has overflowed.
    bool willRun();

    void bindResources(const BlitResources& destination, const BlitResources& source, const BlitUsages& usages);
    void bindProgramResources(const ProgramVariant& variant);

    void beginComputePass();
    /// Begins a compute pass unless the open one has room for another blit, then calls `bind` to list the blit's
    /// resources. Returns false, and skips the pass, if the resources overflow even a new command's list.
    bool beginComputePassIfNeeded(sys::FunctionRef<void()> bind, bool keepSparseBatch = false);
    /// Emits the launch. The pass must be open, and must list the program's resources. An empty grid launches nothing.
    void emitComputeProgramVariantArguments(const BlitComputeProgramVariant& variant, BlitKernelLaunch& launch);
    void writeStreamWord(uint32_t word) {
        zqvaReserveCDMTokenSpace(Pool::ComputeStream, context.pools, sizeof word).put(word);
    }
    void encodeBarrier(bool flushesWrites = false) { writeStreamWord(CDM::BarrierWord::make(flushesWrites)); }
    /// Encodes a barrier after the tracked blits. Needed before work whose memory the tracker doesn't see.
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
    BlitUtil::ResourceOverlappingTracker tracker;  ///< The memory that the open pass's blits touch.
    SparseMapper sparse{*this};
    BlitCounterSamplingContextGen1 counterSampling;
    /// Whether the source of the blit that is being encoded holds counter samples.
    bool isResolvingCounters = false;
    /// What the blits have used, which the encoder merges into the device's telemetry when it ends.
    UsageWords telemetryUsage{Usage::Blit};
    /// Null unless tools capture program addresses.
    ProgramAddressCapture* capture = nullptr;
    StateLoaderProgramsTracker* programsTracker() const { return capture ? &capture->tracker : nullptr; }
    /// A resource that earlier work, outside this context, writes. The next command lists it too and then clears it
    /// here, so that the command runs after that work.
    const TravikNyxelResource* proxyOfEarlierWork = nullptr;
    /// The number of vertices that all blits with a tiling phase have drawn so far.
    uint64_t drawnVertices = 0;

private:
    void didBeginCommand();
    void endComputePass();
    void encodeFences(bool final);
    void bindSide(const BlitResources& side, ResourceUsage usage, ResourceUsage companionUsage);
    void bindTrackedProxyResource(ResourceUsage usage);
    void checkSpill(const SpillBytes& bytes, const SpillThreadgroup& group);

    ZQVComputeCommandRec* computeRecord_ = nullptr;
    /// A small buffer that all of the encoder's commands list as written, which keeps them in order. Kept here,
    /// since the pool takes a new buffer for each command.
    const TravikNyxelResource* proxy_ = nullptr;
    SpillInfoGen3 spill_;
    FenceList waitFences_;
    FenceList updateFences_;
};

}  // namespace ZQV
