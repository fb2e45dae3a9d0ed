// The newer interface's compute encoder. Its work is concurrent, and the application keeps what it uses resident.
#pragma once

#include <nyxel/argument_table.h>
#include <nyxel/compute_encoder.h>

namespace nyxel {

class NYQ4ComputeCommandEncoder : public NYQComputeCommands<NYQ4CommandEncoder> {
public:
    /// Each dispatch takes the table's contents as they are then.
    virtual void setArgumentTable(NYQ4ArgumentTable* table) = 0;

    virtual void dispatchThreadgroupsWithIndirectBuffer(uint64_t gpuAddress, NYQSize threadsPerThreadgroup) = 0;
    virtual void dispatchThreadsWithIndirectBuffer(uint64_t gpuAddress) = 0;
    using NYQComputeCommands::executeCommandsInBuffer;
    /// The range is a NYQIndirectCommandBufferExecutionRange.
    virtual void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, uint64_t rangeAddress) = 0;

    /// Of the dispatch, blit and acceleration-structure stages, those that have work so far.
    virtual NYQStages stages() = 0;
    virtual void writeTimestampWithGranularity(NYQ4TimestampGranularity granularity, const NYQ4CounterHeap* heap,
                                               uint64_t index) = 0;

    // For tools and the framework.

    /// Residency sets have taken its place.
    void useResources(std::span<const NYQResource* const>, NYQResourceUsage) {}
};

}  // namespace nyxel
