// What executing a range of an indirect command buffer takes in a compute and in a render pass alike: the range, copies
// of what its commands inherit, and a list of what they have been made ready for.
#pragma once

#include "bindings/zqvs_stage_bindings.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "submission/zqvs_buffer_position.h"

#include <algorithm>
#include <vector>

namespace ZQV {

/// The commands to run of an indirect command buffer.
struct IndirectExecutionRange {
    static IndirectExecutionRange of(const NYQRange& range) {
        return {narrow<uint32_t>(range.location), narrow<uint32_t>(range.length)};
    }

    uint32_t last() const { return first + count - 1; }
    bool empty() const { return !inBuffer && count == 0; }

    uint32_t first = 0;
    uint32_t count = 0;
    /// A NYQIndirectCommandBufferExecutionRange that the GPU reads, in place of those two.
    std::optional<BufferPosition> inBuffer{};
};

// What the commands inherit

/// What a stage of the commands finds of the encoder's, besides the driver's arguments.
struct InheritedParts {
    bool buffers = false;
    bool attributeStrides = false;  ///< With the buffers.
    std::optional<IndirectPipelineResources> pipelineResources{};
};

inline constexpr size_t kInheritedBlockAlignment = 32;

/// The most that the copies of a stage take.
constexpr size_t inheritedArgumentBytes(size_t driverTableBytes) {
    constexpr size_t kBlocks = 4;
    return kRenderSlotCount * sizeof(GpuAddress) + driverTableBytes + kUserTableBuffers * sizeof(uint32_t) +
           sizeof(IndirectPipelineResources) + kBlocks * (kInheritedBlockAlignment - 1);
}
/// Copies what is bound to a stage into a pool that has room for it, for the prologue that gives it to the commands.
ABIBufferAddresses copyInheritedArguments(const StageBindings& bindings, std::span<const std::byte> driverTable,
                                          const InheritedParts& parts, DataBuffer& pool);

// What they are made ready for

/// The driver's programs rewrite the commands in place: the last of the range returns, and all take the encoder's
/// `State`.
template <class State>
struct PreparedCommands {
    PreparedCommands(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, const IndirectExecutionRange& range,
                     const State& taken)
        : commands(&buffer),
          first(range.first),
          last(range.last()),
          rangeInBuffer(range.inBuffer ? range.inBuffer->address : 0),
          state(taken) {}

    /// Whether a command cannot be ready for both.
    bool excludes(const PreparedCommands& other) const {
        const bool mayOverlap =
            (rangeInBuffer | other.rangeInBuffer) != 0 || (first <= other.last && other.first <= last);
        return commands == other.commands && mayOverlap &&
               (rangeInBuffer != other.rangeInBuffer || last != other.last || state != other.state);
    }

    const ZQVQ7TFamilyIndirectCommandBuffer* commands;
    uint32_t first;
    uint32_t last;
    GpuAddress rangeInBuffer;  ///< In place of those two, or 0.
    State state;
};

/// The executions that may still need their commands as they are.
template <class State>
class PreparedExecutions {
public:
    void add(const PreparedCommands<State>& prepared) { executions_.push_back(prepared); }
    /// Once later work waits for them.
    void clear() { executions_.clear(); }
    bool empty() const { return executions_.empty(); }
    /// Whether the commands must not be made ready before these have ended.
    bool excludes(const PreparedCommands<State>& next) const {
        // Each compares itself with all before it, so a batch that grew without end would take ever longer.
        constexpr size_t kMostExecutions = 1024;
        return executions_.size() == kMostExecutions ||
               std::ranges::any_of(executions_, [&](const auto& each) { return each.excludes(next); });
    }

private:
    std::vector<PreparedCommands<State>> executions_;
};

}  // namespace ZQV
