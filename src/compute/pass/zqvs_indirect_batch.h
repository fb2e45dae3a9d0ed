// The driver's kernels that prepare indirect commands before a pass calls them. The *range kernel* rewrites a range of
// commands in place. If the range is given in GPU memory, the *patch kernel* reads it first. Each of these kernels has
// a control stream of its own. The pass jumps there once, for all executions between two barriers.
#pragma once

#include "indirect/zqvs_command_execution.h"

namespace ZQV {

class ComputePipeline;

/// What indirect compute commands inherit from the encoder that executes them.
struct InheritedKernelState {
    const ComputePipeline* pipeline = nullptr;  ///< Null if the commands have their own.
    /// The first command of the executed range. PreparedCommands::excludes() compares it: if two ranges overlap, but
    /// begin at different commands, the GPU must have executed the first range before it rewrites the second.
    uint32_t firstCommand = 0;

    bool operator==(const InheritedKernelState&) const = default;
};
using PreparedKernelCommands = PreparedCommands<InheritedKernelState>;

class ComputeIndirectExecutionContextGen4 {
public:
    explicit ComputeIndirectExecutionContextGen4(DataBufferAllocator& pools) : pools_(pools) {}

    bool isOpen() const { return static_cast<bool>(rangeEntry_); }
    /// Opens the control stream of the kernel that prepares ranges of indirect commands, unless it is open already.
    void openRangeStream();
    void openPatchStream();
    void addExecution(const PreparedKernelCommands& prepared) {
        executions_.add(prepared);
        ++executionCount_;
    }
    bool hasExecutions() const { return !executions_.empty(); }
    /// Call this once a barrier makes later work wait for all indirect commands so far.
    void forgetExecutions() { executions_.clear(); }
    /// Whether preparing `next` would rewrite commands that an earlier execution may still read.
    bool excludes(const PreparedKernelCommands& next) const { return executions_.excludes(next); }

    /// Ends the control streams of the kernels that prepare indirect commands, and makes the pass jump to them.
    void patchCDMControlStreamAndReset();

    /// The address of the control stream that launches the kernel which rewrites indirect commands.
    GpuAddress rangeEntry() const { return rangeEntry_.gpu; }
    uint32_t executionCount() const { return executionCount_; }

private:
    PoolRecord<> positionOf(Pool stream) const { return {pools_[stream].cursor, pools_[stream].gpuAddress()}; }
    void closeSideStream(Pool stream, uint32_t barrier, PoolRecord<> next);

    DataBufferAllocator& pools_;
    uint32_t* placeholder_ = nullptr;
    PoolRecord<> returnPoint_, rangeEntry_, patchEntry_;
    uint32_t executionCount_ = 0;
    PreparedExecutions<InheritedKernelState> executions_;  ///< Indirect commands that may still be running.
};

}  // namespace ZQV
