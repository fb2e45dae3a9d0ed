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
    /// The index of the first command in the range. Overlapping ranges cannot be prepared together, unless they are
    /// equal.
    uint32_t firstCommand = 0;

    bool operator==(const InheritedKernelState&) const = default;
};
using PreparedKernelCommands = PreparedCommands<InheritedKernelState>;

class ComputeIndirectExecutionContextGen4 {
public:
    explicit ComputeIndirectExecutionContextGen4(DataBufferAllocator& pools) : pools_(pools) {}

    bool isOpen() const { return static_cast<bool>(rangeEntry_); }
    /// Opens the range kernel's side stream, and reserves room for the jump to it in the pass's stream. Does nothing if
    /// the side stream is open already.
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

    // What the compute command's record says about the range kernel's side stream.
    GpuAddress rangeEntry() const { return rangeEntry_.gpu; }
    uint32_t executionCount() const { return executionCount_; }

private:
    PoolRecord<> positionOf(Pool stream) const { return {pools_[stream].cursor, pools_[stream].gpuAddress()}; }
    void closeSideStream(Pool stream, uint32_t barrier, PoolRecord<> next);

    DataBufferAllocator& pools_;
    uint32_t* placeholder_ = nullptr;
    PoolRecord<> returnPoint_, rangeEntry_, patchEntry_;
    uint32_t executionCount_ = 0;                          ///< Executions that the open side streams prepare.
    PreparedExecutions<InheritedKernelState> executions_;  ///< Executions that may still be running.
};

}  // namespace ZQV
