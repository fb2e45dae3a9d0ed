/*
 * Turns a compute command's control stream into a list of steps, and prints them. StreamWalker
 * decodes one block at a time and goes on behind it, or wherever a jump, call or return leads,
 * until the terminating word. Conditions are evaluated on the way, so a player gets its launch as
 * soon as that is decoded, before any later condition reads memory. The other functions work on
 * the finished list; printing walks the stream without a player or a condition reader.
 */
#include "tests/support/compute_stream_decoder.h"

#include "platform/system/log.h"
#include "tests/support/state_load_decoder.h"

#include <map>

namespace nyxel::test {
namespace {

using namespace ZQV;
using namespace ZQV::CDM;
using Kind = ComputeStep::Kind;

// Turns an endless walk into a failure, such as a jump to its own address or a loop whose
// condition a player never changes.
constexpr size_t kMaxSteps = 1'000'000;

// Compares unsigned, with the value from memory on the left: Less holds for value 3 and reference
// 5. Functions that the cases don't name are false, except Always.
bool holds(eZQVCompareFunction function, uint32_t value, uint32_t reference) {
    switch (function) {
        using enum eZQVCompareFunction;
        case Greater: return value > reference;
        case GreaterEqual: return value >= reference;
        case NotEqual: return value != reference;
        case Equal: return value == reference;
        case Less: return value < reference;
        case LessEqual: return value <= reference;
        default: return function == Always;
    }
}

class StreamWalker {
public:
    StreamWalker(const KernelCommand& command, const LaunchPlayer& player, const ConditionReader& readCondition)
        : command_(command),
          player_(player),
          readCondition_(readCondition),
          record_(command.record<ZQVComputeCommandRec>()),
          next_(record_.controlStream) {}

    ComputeSteps walk() {
        ComputeSteps steps;
        do {
            if (steps.size() == kMaxSteps) {
                failDecoding("the compute stream does not end");
            }
            // take() appends to the step's words, so each block must start from an empty step.
            step_ = {};
            step_.address = next_;
            step_.kind = decodeBlock();
            steps.push_back(step_);
            // Launches that load shared state become StateLoadLaunch steps, which isLaunch()
            // excludes, so the player doesn't get them.
            if (player_ && step_.isLaunch()) {
                player_(step_);
            }
        } while (step_.kind != Kind::End);
        // step_ is still the terminating block here. It must lie exactly at the recorded end, and
        // each call that was followed must have returned.
        if (step_.address != record_.controlStreamEnd || !returnPoints_.empty()) {
            failDecoding("the compute stream ends at 0x%lx, not at 0x%lx", step_.address, record_.controlStreamEnd);
        }
        return steps;
    }

private:
    // Reads the next word, advances and keeps the word in the step. The take() calls for a block
    // must match its length, or the next block would be decoded from a wrong word.
    uint32_t take() {
        const auto word = command_.read<uint32_t>(next_);
        next_ += sizeof word;
        return step_.words.emplace_back(word);
    }

    GpuAddress takeProgramAddress() {
        // Elements in braces are evaluated from left to right, so the words keep the stream's
        // order. Function arguments would give no such guarantee.
        const uint32_t words[] = {take(), take()};
        return readProgramAddress(words);
    }

    // Blames the last word taken, so it must be called before another one is read.
    void require(bool known) const {
        if (!known) {
            failDecoding("unknown word 0x%08x in the block at 0x%lx", step_.words.back(), step_.address);
        }
    }

    void requireListed(GpuAddress address) const {
        if (!command_.canReach(address)) {
            failDecoding("the launch at 0x%lx reads 0x%lx, which its command does not list", step_.address, address);
        }
    }

    Kind decodeBlock() {
        const uint32_t word = take();
        switch (kBlock.get<Block>(word)) {
            case Block::Launch: return decodeLaunch(word);
            case Block::Link: return followLink(word);
            case Block::Barrier: return Kind::Barrier;
            case Block::Substream:
                // Rebuilds the word from the number that it selects, so that stray bits elsewhere
                // in the word fail too.
                require(word == selectSubstreamWord(selectedSubstream(word)));
                return Kind::Substream;
            case Block::Terminate: require(word == kTerminateWord); return Kind::End;
            default: break;
        }
        // The return word has no case above and is compared as a whole. Without an open call there
        // is nowhere to return to.
        require(word == kReturnWord && !returnPoints_.empty());
        next_ = returnPoints_.back();
        returnPoints_.pop_back();
        return Kind::Return;
    }

    Kind decodeLaunch(uint32_t header) {
        const auto form = LaunchHeaderWord::kForm.get<LaunchForm>(header);
        require(form <= LaunchForm::IndirectGridAndGroup);
        Launch& launch = step_.launch;
        // The cast requires that the indirect forms have the same values as their DispatchKinds.
        launch.kind = form == LaunchForm::Direct ? DispatchKind::Threads : static_cast<DispatchKind>(form);
        launch.stateLoadProgram = takeProgramAddress();
        launch.distribution = take();
        require(LaunchDistributionWord::kLaunch.get(launch.distribution));
        if (form == LaunchForm::Direct) {
            launch.threadsPerGrid = {take(), take(), take()};
        } else {
            // The high part comes first here, while the address in a conditional link begins with
            // its low word.
            launch.indirectAddress = GpuAddress{kIndirectAddressHigh.get(take())} << 32;
            launch.indirectAddress |= take();
            requireListed(launch.indirectAddress);
        }
        // IndirectGridAndGroup has no words for a threadgroup size. Without a shared state load, a
        // direct launch thus has 1+2+1+3+3 = 10 words, this form 1+2+1+2 = 6, and the other
        // indirect forms 9.
        if (form != LaunchForm::IndirectGridAndGroup) {
            launch.threadsPerThreadgroup = {take(), take(), take()};
        }
        const bool loadsSharedState = LaunchHeaderWord::kSharedStateLoad.get(header);
        if (loadsSharedState) {
            launch.stateLoadProgram = takeProgramAddress();
        }
        requireListed(launch.stateLoadProgram);
        return loadsSharedState ? Kind::StateLoadLaunch : Kind::Launch;
    }

    Kind followLink(uint32_t word) {
        // The result isn't needed, but the word must be in step_.words before linkTarget() gets
        // them.
        take();
        step_.target = linkTarget(step_.words.data());
        if (step_.target == kUnpatchedTarget) {
            failDecoding("the link at 0x%lx was never patched", step_.address);
        }
        if (LinkWord::kConditional.get(word)) {
            // takesBranch() takes three more words and so moves next_. A branch not taken
            // therefore continues behind all five words of the block.
            next_ = takesBranch(word) ? step_.target : next_;
            return Kind::ConditionalJump;
        }
        const bool isCall = LinkWord::kCall.get(word);
        // next_ already points behind the link, so the walk continues there and needs no return
        // point.
        if (isCall && step_.target == 0) {
            return Kind::Call;
        }
        // The return point is the block behind the link: a call at 0x100 has two words of 4 bytes
        // and returns to 0x108. Nested calls return in reverse order.
        if (isCall) {
            returnPoints_.push_back(next_);
        }
        next_ = step_.target;
        return isCall ? Kind::Call : Kind::Jump;
    }

    bool takesBranch(uint32_t word) {
        GpuAddress operand = take();
        operand |= GpuAddress{take()} << 32;
        const uint32_t value = readCondition_ ? readCondition_(operand) : command_.read<uint32_t>(operand);
        // The reference is the last word of the block. printStep() relies on that when it prints
        // words.back().
        const bool taken = holds(LinkWord::kJumpIf.get<eZQVCompareFunction>(word), value, take());
        // Without a LaunchPlayer, memory doesn't change. To end loops, every second test of a condition is inverted.
        const bool metBefore = ++visits_[step_.address] % 2 == 0;
        // If a jump back to a loop's start has a condition that holds, the first test takes it,
        // and the second, inverted, leaves the loop. With a player or a condition reader nothing
        // is inverted, so these must end the loops themselves.
        return taken != (metBefore && !player_ && !readCondition_);
    }

    // The walker only refers to the command and both functions, so they must outlive it.
    const KernelCommand& command_;
    const LaunchPlayer& player_;
    const ConditionReader& readCondition_;
    // Must be declared before next_, which is initialised from it: members are initialised in the
    // order of their declarations.
    const ZQVComputeCommandRec record_;
    GpuAddress next_;
    ComputeStep step_;
    std::vector<GpuAddress> returnPoints_;
    std::map<GpuAddress, unsigned> visits_;
};

/// Prints the pairs of registers that a launch's state-load program fills with addresses of listed resources.
void printLoadedAddresses(const WordPrinter& printer, const KernelCommand& command, GpuAddress program) {
    const StateLoadTrace trace = traceStateLoad(
        command.memoryFrom(program), {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); }});
    std::string text;
    for (const auto& [uniform, word] : trace.uniforms) {
        // An address fills two registers from an even number on, such as u4 and u5. Pairs that
        // don't form a listed address are taken for plain values and left out.
        if (uniform % 2 == 0 && trace.uniforms.contains(uniform + 1) && command.canReach(trace.pointer(uniform))) {
            text += sys::format("  u%u=0x%lx", uniform, trace.pointer(uniform));
        }
    }
    if (!text.empty()) {
        printer.line("loads addresses" + text);
    }
}

void printLaunch(const WordPrinter& printer, const KernelCommand& command, const Launch& launch) {
    using Field = WordPrinter::Field;
    const auto extent = [](const char* name, const Extent& size) {
        return Field(name, sys::format("%ux%ux%u", size[0], size[1], size[2]));
    };
    const Field grid =
        isIndirect(launch.kind) ? Field("grid at", launch.indirectAddress) : extent("threads", launch.threadsPerGrid);
    const Field program("state load", launch.stateLoadProgram);
    if (launch.kind == DispatchKind::IndirectThreads) {
        printer.line("launch", {grid, program});
    } else {
        printer.line("launch", {grid, extent("threadgroup", launch.threadsPerThreadgroup), program});
    }
    // The registers of a blit also contain sizes, which could look like addresses.
    if (!command.record<ZQVComputeCommandRec>().isBlitPass) {
        printLoadedAddresses(printer.nested(), command, launch.stateLoadProgram);
    }
}

void printComputeBarrier(const WordPrinter& printer, uint32_t word) {
    using B = CDM::BarrierWord;
    printer.line("barrier", {{"order", B::kOrder.get(word), {"none", "fence", "wait-for-progress", "reset-progress"}},
                             {"caches", flagNames({{"flush", B::kFlush.get(word)},
                                                   {"wait", B::kWaitFlush.get(word)},
                                                   {"invalidate", B::kInvalidate.get(word)},
                                                   {"alias", B::kAlias.get(word)}})},
                             {"word", word}});
}

void printStep(const WordPrinter& printer, const KernelCommand& command, const ComputeStep& step) {
    const uint32_t word = step.words[0];
    switch (step.kind) {
        case Kind::Launch: return printLaunch(printer, command, step.launch);
        case Kind::StateLoadLaunch: return printer.line("load state", {{"program", step.launch.stateLoadProgram}});
        case Kind::Barrier: return printComputeBarrier(printer, word);
        case Kind::Substream: return printer.line("select substream", {{"number", selectedSubstream(word)}});
        case Kind::Jump: return printer.line("jump", {{"target", step.target}});
        case Kind::ConditionalJump:
            return printer.line("conditional jump", {{"target", step.target}, {"reference", step.words.back()}});
        case Kind::Call: return printer.line("call", {{"target", step.target}});
        case Kind::Return: return printer.line("return");
        case Kind::End: return printer.line("end of stream");
    }
}

}  // namespace

ComputeSteps decodeComputeStream(const KernelCommand& command, const LaunchPlayer& player,
                                 const ConditionReader& readCondition) {
    return StreamWalker(command, player, readCondition).walk();
}

std::vector<uint32_t> wordsOf(const ComputeSteps& steps) {
    std::vector<uint32_t> words;
    for (const ComputeStep& step : steps) {
        // Conditional jumps and calls keep their words, targets included.
        if (step.kind != Kind::Jump) {
            words.insert(words.end(), step.words.begin(), step.words.end());
        }
    }
    return words;
}

ComputeSteps launchesOf(const ComputeSteps& steps) {
    ComputeSteps launches;
    std::ranges::copy_if(steps, std::back_inserter(launches), &ComputeStep::isLaunch);
    return launches;
}

void printComputeCommand(const WordPrinter& printer, const KernelCommand& command) {
    const auto record = command.record<ZQVComputeCommandRec>();
    printer.line("spill pool", {{"least", record.spill.minimumPoolBytes}, {"ideal", record.spill.idealPoolBytes}});
    printCounterSamples(printer, "", record.counters);
    uint64_t emptyWords = 0;
    for (const ComputeStep& step : decodeComputeStream(command)) {
        // Such a step has a single word, so counting steps counts words. A run is printed as one
        // line before the next other step. As the last step is always the end of the stream, no
        // run is lost.
        if (step.kind == Kind::Barrier && step.words[0] == BarrierWord::kEmpty) {
            ++emptyWords;
            continue;
        }
        if (emptyWords != 0) {
            printer.line("blanked", {{"words", std::exchange(emptyWords, 0)}});
        }
        printStep(printer, command, step);
    }
}

}  // namespace nyxel::test
