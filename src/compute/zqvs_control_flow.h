// Conditions and loops that the GPU decides. They are jumps in the pass's control stream, whose forward targets are
// filled in when their blocks close.
#pragma once

#include "submission/zqvs_data_buffer_allocator.h"

#include <nyxel/compare_function.h>

namespace ZQV {

class ComputeContext;

/// A 32-bit value of a comparison.
struct PredicateOperand {
    enum class Kind : uint32_t { None, Immediate, Buffer };

    Kind kind = Kind::None;
    uint64_t value = 0;  ///< The value itself, or its GPU address.
};

/// True if the 32-bit word in the buffer compares to `reference` as `comparison` says.
struct ControlFlowCondition {
    const NYQBuffer* buffer;
    uint64_t offset;
    NYQCompareFunction comparison;
    uint32_t reference;
};

/// A jump whose target is not known yet: one in the stream, or one of a predicate program.
struct PendingJump {
    uint32_t* link = nullptr;    ///< The jump in the stream.
    GpuAddress* slot = nullptr;  ///< The word from which the predicate program takes the target.

    void setTarget(GpuAddress target) const;
};

class ControlFlowContext {
public:
    explicit ControlFlowContext(ComputeContext& context) : context_(context) {}

    bool hasOpenBlock() const { return !blocks_.empty(); }

    // Calls that close a block return whether the GPU will run it.

    void encodeStartIf(const ControlFlowCondition& condition) { openTested(BlockKind::If, condition); }
    void encodeStartElse();
    bool encodeEndIf();
    void encodeStartWhile(const ControlFlowCondition& condition) { openTested(BlockKind::While, condition); }
    bool encodeEndWhile();
    void encodeStartDoWhile();
    bool encodeEndDoWhile(const ControlFlowCondition& condition);

    /// Encodes a jump that the GPU takes unless `left` compares to `right` as the function says. The jump itself can
    /// compare memory with a number, which is all that applications ask for. Other operands need a predicate program.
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
