/*
 * Encodes if-blocks and loops as jumps in the compute pass's control stream. Starting a block
 * pushes an entry with its start address and, if it is tested, the jump that leaves it; ending the
 * block sets the open targets and pops the entry, so blocks must close in reverse order. A buffer
 * word tested against a constant becomes one conditional jump, while other operand pairs launch a
 * GPU program that writes the jump. Hooks of the compute context run at the block edges, and may
 * restart the pass around the outermost block.
 */
#include "compute/zqvs_control_flow.h"

#include "compute/zqvs_compute_context.h"
#include "programs/driver/zqvs_driver_programs.h"

namespace ZQV {
namespace {

using CDM::eZQVCompareFunction;

// The default takes GreaterEqual and also any value without a case of its own, so the conversion
// never fails.
constexpr eZQVCompareFunction toStreamCompareFunction(NYQCompareFunction comparison) {
    switch (comparison) {
        case NYQCompareFunction::Less: return eZQVCompareFunction::Less;
        case NYQCompareFunction::Equal: return eZQVCompareFunction::Equal;
        case NYQCompareFunction::LessEqual: return eZQVCompareFunction::LessEqual;
        case NYQCompareFunction::Greater: return eZQVCompareFunction::Greater;
        case NYQCompareFunction::NotEqual: return eZQVCompareFunction::NotEqual;
        default: return eZQVCompareFunction::GreaterEqual;
    }
}

/// The buffer slots of the GPU program that compares two operands and then writes a jump.
enum PredicateBuffer { kLeftOperand, kRightOperand, kContinuationSlot, kTargetSlot, kJumpStub };

}  // namespace

// Patches the jump itself if it lies in the stream, or else stores the address where the GPU
// program will read it. With both pointers null, as in the exit of a do-while block, nothing
// happens.
void PendingJump::setTarget(GpuAddress target) const {
    if (link) {
        CDM::patchLink(link, target);
    } else if (slot) {
        *slot = target;
    }
}

// Call this before pushing the new block, since an empty stack is what marks the block as
// outermost. Take stream addresses only afterwards, because the first prologue may restart the
// pass.
void ControlFlowContext::runOpeningHooks() {
    context_.leaveSection();
    if (blocks_.empty()) {
        context_.handleFirstControlFlowPrologue();
    }
    context_.handleControlFlowPrologue();
}

// Looks at the innermost block only. A mismatch is reported as a failure and leaves the stack as
// it is.
bool ControlFlowContext::expectBlock(BlockKind kind) {
    if (blocks_.empty() || blocks_.back().kind != kind) {
        context_.handleControlFlowFailure();
        return false;
    }
    return true;
}

// Callers set the exit jump's target first. The substream word written here then lies at that
// target, so the GPU selects the substream whichever way it arrives.
bool ControlFlowContext::closeBlock() {
    reenterSubstream();
    blocks_.pop_back();
    context_.handleControlFlowEpilogue();
    // Read before the last epilogue, because that restarts a dropped pass and the answer for this
    // block could be lost.
    const bool runs = !context_.isPassDropped();
    if (blocks_.empty()) {
        context_.handleLastControlFlowEpilogue();
    }
    return runs;
}

// Without a buffer, no block is pushed.
void ControlFlowContext::openTested(BlockKind kind, const ControlFlowCondition& condition) {
    if (!condition.buffer) {
        return context_.handleControlFlowFailure();
    }
    runOpeningHooks();
    // Taken before the substream word and the test, so that a while loop's jump back selects the
    // substream again and repeats the test.
    const GpuAddress start = context_.pools.getGPUAddress(Pool::ComputeStream);
    if (kind == BlockKind::While) {
        reenterSubstream();
    }
    // The test's jump is taken when the condition fails, so it serves as the exit. With Less and a
    // reference of 5, a word of 3 enters the block and a word of 7 jumps past it.
    blocks_.push_back({kind, start, emitTest(toStreamCompareFunction(condition.comparison), condition)});
}

// Ends the first branch with a jump over the second one, and sends the failed test to the address
// behind that jump. The entry is replaced in place, so the nesting depth stays the same.
void ControlFlowContext::encodeStartElse() {
    if (!expectBlock(BlockKind::If)) {
        return;
    }
    context_.handleControlFlowEpilogue();
    context_.handleControlFlowPrologue();
    const Link link = emitLink();
    Block& block = blocks_.back();
    // Must precede the assignment below, which overwrites the exit of the if-block.
    block.exit.setTarget(link.behind);
    block = {BlockKind::Else, link.behind, link.jump};
    reenterSubstream();
}

// The exit is the test's jump if there was no else, or otherwise the jump that ends the first
// branch. Either one lands here.
bool ControlFlowContext::encodeEndIf() {
    const bool closesElse = !blocks_.empty() && blocks_.back().kind == BlockKind::Else;
    if (!closesElse && !expectBlock(BlockKind::If)) {
        return false;
    }
    blocks_.back().exit.setTarget(context_.pools.getGPUAddress(Pool::ComputeStream));
    return closeBlock();
}

// Jumps back to the test unconditionally. The exit goes behind that jump, so a failed test skips
// it.
bool ControlFlowContext::encodeEndWhile() {
    if (!expectBlock(BlockKind::While)) {
        return false;
    }
    context_.handleControlFlowPrologue();
    const Link link = emitLink();
    link.jump.setTarget(blocks_.back().start);
    blocks_.back().exit.setTarget(link.behind);
    return closeBlock();
}

// The body runs once before any test, so the block has a start but no exit jump.
void ControlFlowContext::encodeStartDoWhile() {
    runOpeningHooks();
    blocks_.push_back({BlockKind::DoWhile, context_.pools.getGPUAddress(Pool::ComputeStream)});
    reenterSubstream();
}

bool ControlFlowContext::encodeEndDoWhile(const ControlFlowCondition& condition) {
    if (!condition.buffer) {
        context_.handleControlFlowFailure();
        return false;
    }
    if (!expectBlock(BlockKind::DoWhile)) {
        return false;
    }
    context_.handleControlFlowPrologue();
    // The emitted jump is taken when its comparison fails, but this loop must repeat when the
    // condition holds, hence the complement. Less than 5 becomes GreaterEqual 5: a word of 3 fails
    // that and jumps back, while 7 passes and leaves the loop.
    emitTest(complementOf(toStreamCompareFunction(condition.comparison)), condition).setTarget(blocks_.back().start);
    return closeBlock();
}

PendingJump ControlFlowContext::emitTest(eZQVCompareFunction function, const ControlFlowCondition& condition) {
    // The GPU reads the tested word itself, so the buffer must be resident and tracked as read.
    context_.listIndirectArguments(condition.buffer);
    return emitPredicate(function, {PredicateOperand::Kind::Buffer, condition.buffer->gpuAddress() + condition.offset},
                         {PredicateOperand::Kind::Immediate, condition.reference});
}

void ControlFlowContext::leaveSubstream() {
    if (context_.currentSubstream() != 0) {
        context_.writeStreamWord(CDM::selectSubstreamWord(CDM::kNoSubstream));
    }
}

/// Selects the encoder's hardware substream again. Needed after leaveSubstream(), and at jump targets.
void ControlFlowContext::reenterSubstream() {
    // Wider than the check in leaveSubstream(): in a pass with substreams, even number 0 is
    // selected again, since a jump may arrive with another selection.
    if (context_.usesSubstreams() || context_.currentSubstream() != 0) {
        context_.writeStreamWord(CDM::selectSubstreamWord(context_.currentSubstream()));
    }
}

ControlFlowContext::Link ControlFlowContext::emitLink() {
    // The jump must run outside the substream. Call reserveStream() before leaveSubstream(): when reserveStream()
    // begins a new buffer, it selects the substream again.
    context_.reserveStream(CDM::kJumpBytes + sizeof(uint32_t));
    leaveSubstream();
    DataBuffer& stream = context_.pools[Pool::ComputeStream];
    // Read after leaveSubstream(), which may write a word. An earlier pointer would make
    // patchLink() hit that word instead of the jump.
    uint32_t* const words = stream.words();
    stream.advanceTo(CDM::writeJump(words, CDM::kUnpatchedTarget));
    return {{.link = words}, stream.gpuAddress()};
}

PendingJump ControlFlowContext::emitPredicate(eZQVCompareFunction function, PredicateOperand left,
                                              PredicateOperand right) {
    if (left.kind != PredicateOperand::Kind::Buffer || right.kind != PredicateOperand::Kind::Immediate) {
        return emitPredicateProgram(function, left, right);
    }
    // Keeps the test behind earlier work, which may write the tested word.
    context_.writeStreamWord(CDM::BarrierWord::kPlain);
    DataBuffer& stream = context_.reserveStream(CDM::kConditionalJumpBytes);
    uint32_t* const words = stream.words();
    stream.advanceTo(CDM::writeJumpUnless(words, function, left.value, static_cast<uint32_t>(right.value)));
    return {.link = words};
}

// The program reads both operands through addresses, so a constant is first stored in the argument
// pool.
GpuAddress ControlFlowContext::addressOf(PredicateOperand operand) {
    switch (operand.kind) {
        case PredicateOperand::Kind::Buffer: return operand.value;
        case PredicateOperand::Kind::Immediate:
            return context_.pools.put(Pool::Arguments, static_cast<uint32_t>(operand.value), alignof(uint32_t));
        default: return 0;
    }
}

/// Encodes a GPU program with one thread that compares the operands, and then writes the target of a jump.
PendingJump ControlFlowContext::emitPredicateProgram(eZQVCompareFunction function, PredicateOperand left,
                                                     PredicateOperand right) {
    DataBufferAllocator& pools = context_.pools;
    const auto stub = pools.allocate<uint32_t>(Pool::ComputeState, CDM::kJumpBytes);
    CDM::writeJump(stub.cpu, CDM::kUnpatchedTarget);
    // The program gets the addresses of these two slots, not their contents, because neither jump
    // address is known yet.
    const auto continuation = pools.allocate<GpuAddress>(Pool::Arguments);
    const auto target = pools.allocate<GpuAddress>(Pool::Arguments);
    const GpuAddress emptyList = pools.put(Pool::Arguments, CDM::kReturnWord, alignof(uint32_t));

    std::array<GpuAddress, kUserTableBuffers> buffers{};
    buffers[kLeftOperand] = addressOf(left);
    buffers[kRightOperand] = addressOf(right);
    buffers[kContinuationSlot] = continuation.gpu;
    buffers[kTargetSlot] = target.gpu;
    buffers[kJumpStub] = stub.gpu;
    ComputeDriverArgumentTable sizes{};
    sizes.dispatch.threadgroupsPerGrid = sizes.dispatch.threadsPerGrid = {1, 1, 1};
    sizes.dispatch.setThreadgroup({1, 1, 1});

    const ComputeProgramVariant& program = findOrCreateComputeControlFlowPredicateProgram(
        context_.device, controlFlowPredicateKey(toUnderlying(function)));
    program.esl_state.forEachResource(
        [&](const TravikNyxelResource* resource) { context_.listWithoutHolding(*resource, kUsageDriver); });
    context_.reserveEnqueueDatabufferSpace(Pool::ComputeStream, program.view(), CDM::LaunchForm::Direct);
    const GpuAddress stateLoad = context_.emitStateLoad(
        program, program.view(), ArgumentSections::configurableLayout(&sizes, buffers.data(), {}, {}, {}), {});

    // The four single words are the substream exit, two barriers and the substream selection. The
    // call and the jump take kJumpBytes each.
    DataBuffer& stream =
        context_.reserveStream(CDM::launchBytes(CDM::LaunchForm::Direct) + 2 * CDM::kJumpBytes + 4 * sizeof(uint32_t));
    leaveSubstream();
    stream.put(CDM::BarrierWord::kPlain);
    stream.advanceTo(CDM::writeLaunch(stream.words(), program.launchTemplate,
                                      {.stateLoadProgram = stateLoad,
                                       .distribution = context_.distribution,
                                       .threadsPerGrid = {1, 1, 1},
                                       .threadsPerThreadgroup = {1, 1, 1}}));
    stream.put(CDM::BarrierWord::kPlain);
    // The empty call keeps the GPU from fetching the jump at `stub` before the program launched above has written it.
    stream.advanceTo(CDM::writeJump(CDM::writeCall(stream.words(), emptyList), stub.gpu));
    *continuation.cpu = *target.cpu = stream.gpuAddress();
    // Both slots hold the address of this word, so either outcome goes on here until setTarget()
    // changes the target slot.
    reenterSubstream();
    return {.slot = target.cpu};
}

// Ends a pass that already has work, so that dropping the block's pass does not take that work
// along.
void ComputeContext::handleFirstControlFlowPrologue() {
    if (!pass_.isEmpty) {
        restartComputePass();
    }
}

void ComputeContext::handleControlFlowPrologue() {
    // The GPU may jump past the latest launch, so the next one must not count on the state it
    // left.
    pass_.enqueuedPipeline = nullptr;
    settle();
}

void ComputeContext::handleControlFlowEpilogue() {
    // Accumulates, so an overflow noticed at an inner block's edge still counts when the outer
    // block closes.
    pass_.listOverflowed |= resourceList.isFull();
    handleControlFlowPrologue();
}

// Lets the work after the outermost block start in a fresh pass.
void ComputeContext::handleLastControlFlowEpilogue() {
    if (isPassDropped()) {
        restartComputePass();
    }
}

}  // namespace ZQV
