// One dispatch of an indirect command buffer. It launches a short GPU program of its own, which loads the addresses of
// the command's buffers and arguments, and then branches to the pipeline's kernel.
#pragma once

#include "indirect/zqva_indirect_command.h"

namespace ZQV {

// Adds no fields to its base: setters write through command_ to the places that layout_ names, and
// getters read from there.
class ZQVQ7TFamilyIndirectComputeCommand final
    : public IndirectCommandBase<NYQIndirectComputeCommand, ComputeIndirectLayout> {
public:
    using IndirectCommandBase::IndirectCommandBase;

    void setComputePipelineState(const NYQComputePipelineState& pipeline) override;
    // Overwrites a stride that an earlier call set for this index, so a stale one can't remain
    // with the new buffer.
    void setKernelBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) override {
        setKernelBuffer(buffer, offset, kStaticAttributeStride, index);
    }
    void setKernelBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t attributeStride, uint32_t index) override;
    void setThreadgroupMemoryLength(uint32_t length, uint32_t index) override;
    void setStageInRegion(const NYQRegion& region) override;
    void setImageblockWidth(uint32_t width, uint32_t height) override;
    void concurrentDispatchThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerThreadgroup) override;
    void concurrentDispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) override;
    // Setting and clearing replace the whole word. hasBarrier tests the kOrder field alone, so
    // kBarrier must have that field nonzero and kEmpty must have it zero.
    void setBarrier() override { entry().barrier = CDMCommandEntry::kBarrier; }
    void clearBarrier() override { entry().barrier = CDM::BarrierWord::kEmpty; }
    void reset() override;

    void setToolsDispatchBufferSPI(uint64_t value, uint32_t index) override {
        setDriverArgument(layout_.driverArguments, index, value);
    }
    bool hasBarrier() const override { return CDM::BarrierWord::kOrder.get(entry().barrier) != 0; }
    NYQIndirectCommandType getCommandType() const override;
    uint64_t getPipelineStateUniqueIdentifier() const override { return command_.slot(layout_.pipelineIdentities, 0); }
    uint64_t getKernelBufferAddressAtIndex(uint32_t index) const override {
        return command_.slot(layout_.buffers, index);
    }
    int64_t getKernelAttributeStrideAtIndex(uint32_t index) const override { return attributeStrideAt(index); }
    uint32_t getThreadgroupMemoryLengthAtIndex(uint32_t index) const override;
    NYQRegion getStageInRegion() const override;
    NYQIndirectImageBlockArguments getImageBlockSize() const override;
    NYQIndirectDispatchThreadgroupsArguments dispatchThreadgroupsArguments() const override;
    NYQIndirectDispatchThreadsArguments dispatchThreadsArguments() const override;

private:
    // Returns a mutable reference from a const method, since the entry lies in the command's
    // memory and not in this object.
    CDMCommandEntry& entry() const { return command_.at(layout_.entries); }
    // `groups` times `groupSize` must be the grid in threads. `launchedGroupSize` is the real
    // threadgroup, and differs from `groupSize` in dispatches by threads, where that is 1x1x1.
    void encodeDispatch(const CDM::Extent& groups, const CDM::Extent& groupSize, NYQSize launchedGroupSize,
                        bool byThreads);
    void recalculateThreadgroupOffsets();
};

}  // namespace ZQV
