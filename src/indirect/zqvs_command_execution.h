// What compute and render passes share when they execute a range of an indirect command buffer.
#pragma once

#include "bindings/zqvs_stage_bindings.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "submission/zqvs_buffer_position.h"

#include <algorithm>
#include <vector>

namespace ZQV {

struct IndirectExecutionRange {
    static IndirectExecutionRange of(const NYQRange& range) {
        return {narrow<uint32_t>(range.location), narrow<uint32_t>(range.length)};
    }

    uint32_t last() const { return first + count - 1; }
    bool empty() const { return !inBuffer && count == 0; }

    uint32_t first = 0;
    uint32_t count = 0;
    /// If set, the GPU reads an NYQIndirectCommandBufferExecutionRange at this position instead of `first` and `count`.
    std::optional<BufferPosition> inBuffer{};
};

/// What a shader stage of indirect commands inherits from the encoder, besides the driver's own arguments.
struct InheritedParts {
    bool buffers = false;
    bool attributeStrides = false;  ///< Ignored unless `buffers` is set.
    std::optional<IndirectPipelineResources> pipelineResources{};
};

inline constexpr size_t kInheritedBlockAlignment = 32;

/// The most bytes that copyInheritedArguments() writes.
constexpr size_t inheritedArgumentBytes(size_t driverTableBytes) {
    constexpr size_t kBlocks = 4;
    return kRenderSlotCount * sizeof(GpuAddress) + driverTableBytes + kUserTableBuffers * sizeof(uint32_t) +
           sizeof(IndirectPipelineResources) + kBlocks * (kInheritedBlockAlignment - 1);
}
/// Copies what indirect commands inherit from the encoder to `pool`, which must have inheritedArgumentBytes() left.
ABIBufferAddresses copyInheritedArguments(const StageBindings& bindings, std::span<const std::byte> driverTable,
                                          const InheritedParts& parts, DataBuffer& pool);

/// How GPU programs of the driver rewrite a range of indirect commands before its execution: they store the encoder's
/// `State` in each command, and a return after the last one.
template <class State>
struct PreparedCommands {
    PreparedCommands(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, const IndirectExecutionRange& range,
                     const State& taken)
        : commands(&buffer),
          first(range.first),
          last(range.last()),
          rangeInBuffer(range.inBuffer ? range.inBuffer->address : 0),
          state(taken) {}

    /// Whether this execution and `other` need the same indirect command to be rewritten in different ways.
    bool excludes(const PreparedCommands& other) const {
        const bool mayOverlap =
            (rangeInBuffer | other.rangeInBuffer) != 0 || (first <= other.last && other.first <= last);
        return commands == other.commands && mayOverlap &&
               (rangeInBuffer != other.rangeInBuffer || last != other.last || state != other.state);
    }

    const ZQVQ7TFamilyIndirectCommandBuffer* commands;
    uint32_t first;
    uint32_t last;
    GpuAddress rangeInBuffer;  ///< The address of the range if it is in a GPU buffer; otherwise 0.
    State state;
};

/// Executions of indirect commands that may still be running, so that their commands must not be rewritten.
template <class State>
class PreparedExecutions {
public:
    void add(const PreparedCommands<State>& prepared) { executions_.push_back(prepared); }
    /// Call this once a barrier makes later work wait for all executions that were added.
    void clear() { executions_.clear(); }
    bool empty() const { return executions_.empty(); }
    /// Whether rewriting the commands of `next` must wait until all added executions have ended.
    bool excludes(const PreparedCommands<State>& next) const {
        // Each execution is compared with all before it, so the list must not grow without end.
        constexpr size_t kMostExecutions = 1024;
        return executions_.size() == kMostExecutions ||
               std::ranges::any_of(executions_, [&](const auto& each) { return each.excludes(next); });
    }

private:
    std::vector<PreparedCommands<State>> executions_;
};

}  // namespace ZQV
