// The kernels that prepare indirect commands before a pass calls them. The range kernel rewrites the commands in place:
// the last of the range returns, and all take the inherited pipeline. If the range lies in GPU memory, the patch kernel
// reads it first. Each has a side stream, which all executions between two barriers enter through one jump.
#pragma once

#include "indirect/zqvs_command_execution.h"

namespace ZQV {

class ComputePipeline;

/// What compute commands are made ready for.
struct InheritedKernelState {
    const ComputePipeline* pipeline = nullptr;  ///< Null if the commands have their own.
    /// Counts here only: of two ranges that overlap, even those that end alike wait for one another.
    uint32_t firstCommand = 0;

    bool operator==(const InheritedKernelState&) const = default;
};
using PreparedKernelCommands = PreparedCommands<InheritedKernelState>;

class ComputeIndirectExecutionContextGen4 {
public:
    explicit ComputeIndirectExecutionContextGen4(DataBufferAllocator& pools) : pools_(pools) {}

    bool isOpen() const { return static_cast<bool>(rangeEntry_); }
    /// Places the jump in the pass's stream, unless that has been done.
    void openRangeStream();
    void openPatchStream();
    void addExecution(const PreparedKernelCommands& prepared) {
        executions_.add(prepared);
        ++executionCount_;
    }
    bool hasExecutions() const { return !executions_.empty(); }
    /// Once later work waits for them.
    void forgetExecutions() { executions_.clear(); }
    /// Whether the commands must not be made ready before the executions have ended.
    bool excludes(const PreparedKernelCommands& next) const { return executions_.excludes(next); }

    /// Links the pass's stream through the patch stream and the range stream, and back.
    void patchCDMControlStreamAndReset();

    // For the command's record.
    GpuAddress rangeEntry() const { return rangeEntry_.gpu; }
    uint32_t executionCount() const { return executionCount_; }

private:
    PoolRecord<> positionOf(Pool stream) const { return {pools_[stream].cursor, pools_[stream].gpuAddress()}; }
    void closeSideStream(Pool stream, uint32_t barrier, PoolRecord<> next);

    DataBufferAllocator& pools_;
    uint32_t* placeholder_ = nullptr;
    PoolRecord<> returnPoint_, rangeEntry_, patchEntry_;
    uint32_t executionCount_ = 0;                          ///< Since the streams were opened.
    PreparedExecutions<InheritedKernelState> executions_;  ///< Those that may still be running.
};

}  // namespace ZQV
