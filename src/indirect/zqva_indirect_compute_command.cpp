/*
 * Encodes one compute dispatch by writing straight into the memory of its command, and decodes
 * that memory again for the getters. Both dispatch calls check their sizes and meet in
 * encodeDispatch, which stores the grid in threads for the launch and in the caller's units for
 * later readers. Pipeline, threadgroup lengths, imageblock size and dispatch all affect local
 * memory, so their setters store their part in the command's records, and
 * recalculateThreadgroupOffsets derives the layout from those records. For a command with a
 * pipeline of its own, these setters can therefore come in any order. The setters that make checks
 * here return without a write if one fails.
 */
#include "indirect/zqva_indirect_compute_command.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "programs/pipelines/zqva_compute_pipeline.h"

namespace ZQV {

// Copies what the launch needs from the kernel's template into the command, then points the
// command's own program at the kernel. A command that inherits its pipeline is refused, since it
// has no place for this state.
void ZQVQ7TFamilyIndirectComputeCommand::setComputePipelineState(const NYQComputePipelineState& pipeline) {
    if (!checkAllowed(!layout_.flags.inheritsPipeline(), kInheritsPipeline) || !checkIndirectSupport(pipeline)) {
        return;
    }
    const ComputePipeline& impl = ZQVQ7TFamilyComputePipeline::implOf(pipeline);
    const ComputeProgramVariant& kernel = impl.variant();
    // Just these two fields come from the kernel's template. They are merged into the words
    // already in the entry, so the sizes and the barrier that other setters wrote stay.
    constexpr auto kIprWords = CDM::LaunchHeaderWord::kInvariantIprWords;
    constexpr auto kSpillWords = CDM::LaunchProgramWord::kInvariantSpillWords;
    kIprWords.set(entry().header, kIprWords.get(kernel.launchTemplate.header));
    kSpillWords.set(entry().program[0], kSpillWords.get(kernel.launchTemplate.program));
    // The branch goes behind the instructions that load the command's arguments. The start of the
    // same program holds the local memory instruction, which recalculateThreadgroupOffsets
    // rewrites below.
    ZQVUvraInstruction_B_0{kernel.esl_state.indirectProgramAddress()}.emit(&command_.at(layout_.programs) +
                                                                           layout_.branchOffset);

    // Kept in the command because later calls recalculate the layout without access to the
    // pipeline. The fields are set one by one, so the lengths that setThreadgroupMemoryLength
    // stored earlier survive a change of pipeline.
    IndirectKernelThreadgroupMemory& memory = command_.at(layout_.threadgroupMemory);
    memory.spillBytesPerThread = impl.localSpillBytesPerThread();
    memory.spillBytesOfSimdGroups = impl.localSpillBytesOfSimdGroups();
    memory.staticBytes = kernel.threadgroupBytes();
    // Imageblock memory is counted in words of 4 bytes: 6 bytes per thread become 2 words.
    memory.imageblockWords = divideRoundingUp(kernel.imageblock_bytes_per_thread, 4);
    // Must follow the four assignments above, which are its input.
    recalculateThreadgroupOffsets();

    command_.at(layout_.pipelineIdentities) = pipeline.uniqueIdentifier();
    command_.at(layout_.pipelineResources) = {impl.loader_runtime_state.gotAddress(),
                                              impl.loader_runtime_state.constructorsAddress(),
                                              impl.scs_per_shader_config_table.gpuAddress()};
}

// The address and the stride of a buffer live in separate arrays under the same index, so both are
// written together.
void ZQVQ7TFamilyIndirectComputeCommand::setKernelBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                         uint32_t attributeStride, uint32_t index) {
    bindBuffer(layout_.buffers, buffer, offset, index);
    command_.setSlot(layout_.attributeStrides, index, attributeStride);
}

// A new length moves the offsets of the slots behind it, hence the recalculation. The check here
// limits this one slot. The sum of all slots is compared with the limit during the recalculation.
void ZQVQ7TFamilyIndirectComputeCommand::setThreadgroupMemoryLength(uint32_t length, uint32_t index) {
    if (checkIndex(index, kIndirectKernelThreadgroupSlots, "threadgroup memory slots") &&
        checkByteCount(length, SpecLM::kMaxLocalMemory)) {
        command_.at(layout_.threadgroupMemory).lengths[index] = length;
        recalculateThreadgroupOffsets();
    }
}

// An index out of range gives 0 and no error report, unlike in the setter.
uint32_t ZQVQ7TFamilyIndirectComputeCommand::getThreadgroupMemoryLengthAtIndex(uint32_t index) const {
    return index < kIndirectKernelThreadgroupSlots ? command_.at(layout_.threadgroupMemory).lengths[index] : 0;
}

void ZQVQ7TFamilyIndirectComputeCommand::setStageInRegion(const NYQRegion& region) {
    const auto& [origin, size] = region;
    // The OR has every bit that is set in at least one of the six numbers, so a single check
    // covers them all: 5 | 2^32 still has bit 32.
    if (checkNumbers(origin.x | origin.y | origin.z | size.width | size.height | size.depth)) {
        IndirectKernelArguments& arguments = command_.at(layout_.driverArguments);
        arguments.stageInOrigin = toExtent({origin.x, origin.y, origin.z});
        arguments.stageInSize = toExtent(size);
    }
}

void ZQVQ7TFamilyIndirectComputeCommand::setImageblockWidth(uint32_t width, uint32_t height) {
    if (!checkImageblock(width, height)) {
        return;
    }
    IndirectDispatchArguments& dispatch = command_.at(layout_.dispatchArguments);
    dispatch.imageblockWidth = width;
    dispatch.imageblockHeight = height;
    // The dimensions are also part of the local memory instruction, which has to be written again.
    // With an inherited pipeline, the new values reach that instruction at the next dispatch call.
    if (!layout_.flags.inheritsPipeline()) {
        recalculateThreadgroupOffsets();
    }
}

// Places the threadgroup slots back to back behind the kernel's static memory, then adds the spill
// memory. With 64 static bytes and lengths of 32 and 16, the first slots begin at 64 and 96, and
// the next one at 112. Call it after any change to the records it reads.
void ZQVQ7TFamilyIndirectComputeCommand::recalculateThreadgroupOffsets() {
    const IndirectKernelThreadgroupMemory& memory = command_.at(layout_.threadgroupMemory);
    IndirectKernelArguments& arguments = command_.at(layout_.driverArguments);
    uint32_t bytes = memory.staticBytes;
    // Assumed: the offsets have kThreadgroupOffsetFlag, as in direct dispatches.
    for (size_t slot = 0; slot < memory.lengths.size(); ++slot) {
        arguments.threadgroupOffsets[slot] = bytes | kThreadgroupOffsetFlag;
        bytes += memory.lengths[slot];
    }
    // The last entry is the end of all slots. The spill bytes are added after it, so it marks
    // where they begin.
    arguments.threadgroupOffsets.back() = bytes | kThreadgroupOffsetFlag;
    // Spill memory grows with the threads of the dispatch: 16 bytes per thread and 32 threads add
    // 512 bytes, plus the fixed part for SIMD groups. This is why a dispatch call has to
    // recalculate, too.
    bytes += memory.spillBytesPerThread * arguments.dispatch.totalThreads + memory.spillBytesOfSimdGroups;
    if (bytes > SpecLM::kMaxLocalMemory) {
        sys::reportFailure("An indirect dispatch with %u bytes of threadgroup memory has only %u", bytes,
                           SpecLM::kMaxLocalMemory);
        // The limited total goes into both the driver arguments and the instruction below, so the
        // two agree.
        bytes = SpecLM::kMaxLocalMemory;
    }
    arguments.threadgroupMemoryBytes = bytes;

    // Rewrite the first instruction of the command's program, which sets the size of its local memory.
    const IndirectDispatchArguments& dispatch = command_.at(layout_.dispatchArguments);
    SpecLM()
        .setLocalMemory(bytes)
        .setImageBlock(memory.imageblockWords, 1, dispatch.imageblockWidth, dispatch.imageblockHeight)
        .emit(&command_.at(layout_.programs));
}

void ZQVQ7TFamilyIndirectComputeCommand::concurrentDispatchThreadgroups(NYQSize threadgroupsPerGrid,
                                                                        NYQSize threadsPerThreadgroup) {
    constexpr const char* kCall = "An indirect dispatch";
    if (checkThreadgroup(threadsPerThreadgroup, kCall) &&
        checkGrid(threadgroupsPerGrid, threadsPerThreadgroup, kCall)) {
        encodeDispatch(toExtent(threadgroupsPerGrid), toExtent(threadsPerThreadgroup), threadsPerThreadgroup, false);
    }
}

void ZQVQ7TFamilyIndirectComputeCommand::concurrentDispatchThreads(NYQSize threadsPerGrid,
                                                                   NYQSize threadsPerThreadgroup) {
    constexpr const char* kCall = "An indirect dispatch";
    // The grid already counts threads, so it is checked and encoded as groups of one thread. The
    // real threadgroup size is passed separately.
    if (checkThreadgroup(threadsPerThreadgroup, kCall) && checkGrid(threadsPerGrid, {1, 1, 1}, kCall)) {
        encodeDispatch(toExtent(threadsPerGrid), {1, 1, 1}, threadsPerThreadgroup, true);
    }
}

void ZQVQ7TFamilyIndirectComputeCommand::encodeDispatch(const CDM::Extent& groups, const CDM::Extent& groupSize,
                                                        NYQSize launchedGroupSize, bool byThreads) {
    // Gives threads for both kinds of dispatch: 4x2x1 groups of 8x8x1 are 32x16x1 threads, while a
    // grid of 100x1x1 threads with a group size of 1x1x1 stays 100x1x1.
    entry().threadsPerGrid = threadsOf(groups, groupSize);
    entry().threadsPerThreadgroup = toExtent(launchedGroupSize);
    IndirectDispatchArguments& dispatch = command_.at(layout_.dispatchArguments);
    dispatch.threadgroupsPerGrid = groups;
    dispatch.threadsPerThreadgroup = groupSize;

    DispatchSizes& sizes = command_.at(layout_.driverArguments).dispatch;
    // The zero extent marks a dispatch by threads, for which the caller gave no number of
    // threadgroups.
    sizes.threadgroupsPerGrid = byThreads ? CDM::Extent{} : groups;
    sizes.threadsPerGrid = entry().threadsPerGrid;
    sizes.setThreadgroup(toExtent(launchedGroupSize));
    // Has to come after the sizes are stored, as it reads totalThreads from the same record.
    recalculateThreadgroupOffsets();
    ComputeIndirectLayout::kDispatchesThreads.set(command_.at(layout_.commandFlags), byThreads);
}

void ZQVQ7TFamilyIndirectComputeCommand::reset() {
    command_.clear(layout_.buffers);
    command_.clear(layout_.attributeStrides);
    setStageInRegion({.size = {0, 0, 0}});
    command_.clear(layout_.threadgroupMemory);
    command_.at(layout_.driverArguments).dispatch = {};
    // Zero sizes are what getCommandType takes for an empty command. It tests them before the flag
    // for dispatches by threads, so that flag can keep its old value here.
    entry().threadsPerGrid = entry().threadsPerThreadgroup = {};
    clearBarrier();
    command_.clear(layout_.pipelineIdentities);
    command_.clear(layout_.pipelineResources);
}

NYQIndirectCommandType ZQVQ7TFamilyIndirectComputeCommand::getCommandType() const {
    if (entry().threadsPerGrid == CDM::Extent{} && entry().threadsPerThreadgroup == CDM::Extent{}) {
        return 0;
    }
    return ComputeIndirectLayout::kDispatchesThreads.get(command_.at(layout_.commandFlags))
               ? NYQIndirectCommandTypeConcurrentDispatchThreads
               : NYQIndirectCommandTypeConcurrentDispatch;
}

NYQRegion ZQVQ7TFamilyIndirectComputeCommand::getStageInRegion() const {
    const IndirectKernelArguments& arguments = command_.at(layout_.driverArguments);
    const auto [x, y, z] = arguments.stageInOrigin;
    return {{x, y, z}, sizeOf(arguments.stageInSize)};
}

NYQIndirectImageBlockArguments ZQVQ7TFamilyIndirectComputeCommand::getImageBlockSize() const {
    const IndirectDispatchArguments& dispatch = command_.at(layout_.dispatchArguments);
    return {dispatch.imageblockWidth, dispatch.imageblockHeight};
}

NYQIndirectDispatchThreadsArguments ZQVQ7TFamilyIndirectComputeCommand::dispatchThreadsArguments() const {
    return {sizeOf(entry().threadsPerGrid), sizeOf(entry().threadsPerThreadgroup)};
}

// Derives the number of groups from the stored threads: 32x16x1 threads in groups of 8x8x1 give
// 4x2x1. It thus has an answer for dispatches by threads as well.
NYQIndirectDispatchThreadgroupsArguments ZQVQ7TFamilyIndirectComputeCommand::dispatchThreadgroupsArguments() const {
    const NYQSize groupSize = dispatchThreadsArguments().threadsPerThreadgroup;
    return {sizeOf(groupsOf(entry().threadsPerGrid, toExtent(groupSize))), groupSize};
}

}  // namespace ZQV
