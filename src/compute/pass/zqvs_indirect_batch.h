// The kernels that prepare indirect commands before a pass calls them. The range kernel rewrites the commands in place:
// the last of the range returns, and all take the inherited pipeline. If the range lies in GPU memory, the patch kernel
// reads it first. Each has a side stream, which all executions between two barriers enter through one jump.
#pragma once

#include "indirect/zqvs_command_execution.h"

namespace ZQV {

class ComputePipeline;

/// What compute commands take from the encoder that executes them.
struct InheritedKernelState {
    const ComputePipeline* pipeline = nullptr;  ///< Null if the commands have their own.
    /// The first of the range. Ranges that overlap exclude each other unless both ends are the same.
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
    /// Call this when later work waits for all executions so far.
    void forgetExecutions() { executions_.clear(); }
    /// Whether preparing `next` would rewrite commands that an earlier execution may still read.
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
    uint32_t executionCount_ = 0;                          ///< In the open streams.
    PreparedExecutions<InheritedKernelState> executions_;  ///< Executions that may still be running.
};

}  // namespace ZQV
