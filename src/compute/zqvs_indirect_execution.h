// Running a range of an indirect command buffer. Before the pass calls into the buffer's commands, a kernel of the
// driver's must cut the list to the range; and when the range lies in GPU memory, another must read it first. Those
// kernels go into two side streams, which all executions between two barriers enter through one jump.
//
// The kernels rewrite the commands in place: the last of the range returns, and all take the inherited pipeline.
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

/// What both kernels are told of one execution.
struct ComputeExecutionRecord {
    static constexpr size_t kAlignment = 32;

    uint32_t firstCommand;
    uint32_t lastCommand;
    GpuAddress range;
    GpuAddress callStub;  ///< The patch kernel points it at the range's first command.
    uint8_t inheritsPipeline;
    uint8_t reserved25[7];
    GpuAddress pipelineState;
    GpuAddress rangeKernelSizes;  ///< The patch kernel fills them in.
    uint16_t maxRangeKernelThreads;
    uint16_t reserved50;
    uint32_t reserved52;
};
static_assert(offsetof(ComputeExecutionRecord, maxRangeKernelThreads) == 48 && sizeof(ComputeExecutionRecord) == 56);

class ComputeIndirectExecutionContextGen4 {
public:
    explicit ComputeIndirectExecutionContextGen4(DataBufferAllocator& pools) : pools_(pools) {}

    bool isOpen() const { return static_cast<bool>(rangeEntry_); }
    /// Each does nothing when it is open already. The first leaves room for the jump in the pass's stream.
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
