// If-blocks and loops whose conditions the GPU tests, encoded as jumps in a compute pass's control stream.
#pragma once

#include "submission/zqvs_data_buffer_allocator.h"

#include <nyxel/compare_function.h>

namespace ZQV {

class ComputeContext;

/// A 32-bit operand of a comparison.
struct PredicateOperand {
    enum class Kind : uint32_t { None, Immediate, Buffer };

    Kind kind = Kind::None;
    uint64_t value = 0;  ///< The operand itself or its GPU address, as `kind` says.
};

/// True if the 32-bit word in the buffer compares to `reference` as `comparison` says.
struct ControlFlowCondition {
    const NYQBuffer* buffer;
    uint64_t offset;
    NYQCompareFunction comparison;
    uint32_t reference;
};

/// A jump whose target is not known yet.
struct PendingJump {
    uint32_t* link = nullptr;    ///< The jump in the control stream, or null if a GPU program will write it.
    GpuAddress* slot = nullptr;  ///< Where a GPU program that writes the jump reads the jump's target.

    void setTarget(GpuAddress target) const;
};

class ControlFlowContext {
public:
    explicit ControlFlowContext(ComputeContext& context) : context_(context) {}

    bool hasOpenBlock() const { return !blocks_.empty(); }

    // The functions that end an if-block or a loop return false if the GPU won't run that block or loop, because it is
    // incomplete or uses too many resources.

    void encodeStartIf(const ControlFlowCondition& condition) { openTested(BlockKind::If, condition); }
    void encodeStartElse();
    bool encodeEndIf();
    void encodeStartWhile(const ControlFlowCondition& condition) { openTested(BlockKind::While, condition); }
    bool encodeEndWhile();
    void encodeStartDoWhile();
    bool encodeEndDoWhile(const ControlFlowCondition& condition);

    /// Encodes a jump that the GPU takes unless `left` compares to `right` as `function` says.
    PendingJump emitPredicate(CDM::eZQVCompareFunction function, PredicateOperand left, PredicateOperand right);

private:
    enum class BlockKind : uint32_t { If, Else, While, DoWhile };

    struct Block {
        BlockKind kind;
        GpuAddress start;
        PendingJump exit{};
    };

    struct Link {
        PendingJump jump;
        GpuAddress behind;
    };

    void openTested(BlockKind kind, const ControlFlowCondition& condition);
    void runOpeningHooks();
    bool expectBlock(BlockKind kind);
    bool closeBlock();
    PendingJump emitTest(CDM::eZQVCompareFunction function, const ControlFlowCondition& condition);
    PendingJump emitPredicateProgram(CDM::eZQVCompareFunction function, PredicateOperand left, PredicateOperand right);
    GpuAddress addressOf(PredicateOperand operand);
    Link emitLink();
    void leaveSubstream();
    void reenterSubstream();

    ComputeContext& context_;
    std::vector<Block> blocks_;
};

}  // namespace ZQV
