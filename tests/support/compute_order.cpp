/*
 * Records an application's compute calls as a small program with jumps, and checks that decoded
 * control streams keep at least the order that the calls demand. ComputeWay plays the calls for
 * one set of condition results and derives which works must finish before each work. StreamPlayer
 * gives the decoder the same results, matches launches to works by key and occurrence, and
 * compares the waits it finds with the required ones. The calls must be complete and stay
 * unchanged during a check, since each way holds references and pointers into them.
 */
#include "tests/support/compute_order.h"

#include "tests/support/compute_stream_decoder.h"
#include "tests/support/threadgroup_optimizer.h"
#include "tests/support/work_order.h"

#include <cstdarg>

namespace nyxel::test {
namespace {

using namespace ZQV;

/// How many ways through the conditions and loops of the recorded calls are tried.
constexpr uint32_t kWays = 32;
// How often a loop's body runs at most before the loop is left. Two rounds are enough to show
// whether one round waits for the round before it.
constexpr uint32_t kMostRounds = 2;

bool holds(const ComputeCalls::Condition& condition, uint32_t value) {
    switch (condition.comparison) {
        using enum NYQCompareFunction;
        case Less: return value < condition.reference;
        case Equal: return value == condition.reference;
        case LessEqual: return value <= condition.reference;
        case Greater: return value > condition.reference;
        case NotEqual: return value != condition.reference;
        default: return value >= condition.reference;
    }
}

/// Whether the driver can prepare the indirect commands for only one of these executions at a time.
bool exclude(const ComputeWork::Commands& one, const ComputeWork::Commands& other) {
    // Equal executions need the same prepared commands, so they don't exclude each other.
    if (!one.buffer || one.buffer != other.buffer || one == other) {
        return false;
    }
    // An execution without a known range may touch any command of the buffer. Known ranges are
    // half-open: 4 commands from 0 overlap 2 from 3, but not 2 from 4.
    return !one.range || !other.range ||
           (one.range->location < other.range->location + other.range->length &&
            other.range->location < one.range->location + one.range->length);
}

constexpr uint64_t kExecution = 0;  ///< The ComputeWork::key of every execution of indirect commands.
constexpr uint64_t kTest = 1;       ///< Stands for every test of a condition, in place of a ComputeWork::key.

// Keys above 32 bits are named as indirect, because startLaunch() uses the address of the
// arguments as the key of an indirect dispatch and the grid's width for a direct one.
std::string nameOf(uint64_t key) {
    return key == kExecution ? "an execution of indirect commands"
           : key == kTest    ? "the test of a condition"
                             : sys::format("the %sdispatch 0x%lx", key > UINT32_MAX ? "indirect " : "", key);
}

}  // namespace

void ComputeCalls::add(Call call) {
    call.stream = stream_;
    calls_.push_back(std::move(call));
}

void ComputeCalls::beginEncoder(NYQDispatchType type) {
    isSerial_ = type == NYQDispatchType::Serial;
    // Without its old entries, the map gives the new encoder's substreams fresh stream numbers.
    // `outerStream_` must be empty before setSubstream(0), which would otherwise do nothing.
    substreams_.clear();
    outerStream_.reset();
    add({Kind::Encoder});
    setSubstream(0);
}

void ComputeCalls::work(ComputeWork work) {
    keys_.insert(work.key);
    add({.kind = Kind::Work, .work = std::move(work)});
    // In a serial encoder, each work is followed by a barrier in its stream, so the next one has
    // to wait for it.
    if (isSerial_) {
        barrier();
    }
}

void ComputeCalls::setSubstream(uint32_t substream) {
    // Between beginVirtualSubstream() and endVirtualSubstream(), this doesn't change which dispatches may overlap.
    if (!outerStream_) {
        // A substream seen before keeps its number, and a new one gets the next: with 3 streams so
        // far it becomes stream 4, and the maximum below raises the count only then.
        stream_ = substreams_.try_emplace(substream, streamCount_ + 1).first->second;
        streamCount_ = std::max(streamCount_, stream_);
    }
}

void ComputeCalls::beginSection() {
    if (!outerStream_) {
        outerStream_ = stream_;
        lanes_.clear();
        // The lanes were cleared above, so lane 0 starts a stream of its own instead of continuing
        // one from an earlier section.
        add({Kind::Meet});
        setLane(0);
    }
}

void ComputeCalls::setLane(uint32_t lane) {
    if (outerStream_) {
        stream_ = lanes_.try_emplace(lane, streamCount_ + 1).first->second;
        streamCount_ = std::max(streamCount_, stream_);
    }
}

void ComputeCalls::waitForLane(uint32_t lane) {
    // Lanes stay in the map after their section has ended, so `outerStream_` must be tested as
    // well. Waiting for a lane that was never selected has no effect.
    if (const auto awaited = lanes_.find(lane); outerStream_ && awaited != lanes_.end()) {
        add({Kind::WaitForStream, awaited->second});
    }
}

void ComputeCalls::endSection() {
    if (outerStream_) {
        add({Kind::Meet});
        stream_ = *std::exchange(outerStream_, {});
    }
}

void ComputeCalls::open() {
    // Only an outermost block gets a Block call. It lies before the index stored below, so a loop
    // that jumps back doesn't restart the count of decisions.
    if (openBlocks_.empty()) {
        add({Kind::Block});
    }
    // The index of the next call: the condition of an `if` or `while`, or the start of a do-while
    // body.
    openBlocks_.push_back(calls_.size());
}

size_t ComputeCalls::close() {
    // Each close() needs an open() before it, as back() of an empty vector is undefined.
    const size_t start = openBlocks_.back();
    openBlocks_.pop_back();
    return start;
}

void ComputeCalls::startIf(const Condition& condition) {
    open();
    add({.kind = Kind::SkipUnless, .condition = condition});
}

void ComputeCalls::startElse() {
    // The open block now refers to the GoTo added below, and the condition jumps past it. With the
    // condition at 4 and 7 calls so far, call 4 gets target 8, the GoTo becomes call 7, and
    // endIf() sets its target.
    calls_[std::exchange(openBlocks_.back(), calls_.size())].target = calls_.size() + 1;
    add({Kind::GoTo});
}

void ComputeCalls::endIf() {
    // Patches the condition, or the GoTo if there was an `else`. The target may equal the number
    // of calls, which ends the way.
    calls_[close()].target = calls_.size();
}

void ComputeCalls::startWhile(const Condition& condition) {
    open();
    add({.kind = Kind::SkipUnless, .condition = condition, .isLoop = true});
}

void ComputeCalls::endWhile() {
    const size_t start = close();
    // The jump back must be added before the condition's target is set, so that leaving the loop
    // skips it.
    add({.kind = Kind::GoTo, .target = start});
    calls_[start].target = calls_.size();
}

void ComputeCalls::startDoWhile() {
    open();
}

void ComputeCalls::endDoWhile(const Condition& condition) {
    const size_t start = close();
    add({.kind = Kind::RepeatIf, .target = start, .condition = condition, .isLoop = true});
}

/// One way through the calls' conditions and loops. Tests of conditions count as work, since they read memory.
class ComputeWay {
public:
    struct Test {
        GpuAddress address;
        uint32_t value;
    };

    // Plays the calls from the first, following jumps, until the index passes the last call.
    // Conflicts come afterwards because they need the finished lists of works and encoders.
    ComputeWay(const ComputeCalls& calls, uint32_t number) : calls_(calls.calls_), number_(number) {
        for (size_t at = 0; at < calls_.size();) {
            at = play(at);
        }
        addConflicts();
    }

    size_t find(uint64_t key, size_t occurrence) const {
        // SIZE_MAX tells the caller that this way has no such occurrence, for example because a
        // condition skipped it.
        const auto found = numbers_.find(key);
        return found == numbers_.end() || occurrence >= found->second.size() ? SIZE_MAX : found->second[occurrence];
    }
    std::string describe() const {
        return decisions_.empty() ? "" : sys::format(", on the way where the conditions are %s", decisions_.c_str());
    }

    std::string name(size_t work) const {
        // StreamPlayer numbers the driver's kernels from works.size() on, so larger numbers have
        // no key here.
        return work < keys_.size() ? nameOf(keys_[work]) : "a kernel of the driver's";
    }

    std::vector<const ComputeWork*> works;
    std::vector<WorkSet> required;  ///< For each work, the works that must have finished before it.
    WorkSet compressed;             ///< The works after which a barrier must flush compressed textures.
    std::vector<Test> tests;

private:
    using Kind = ComputeCalls::Kind;

    // Appends to `works`, `keys_` and `encoders_` together, so one number indexes all three. The
    // same number is listed under its key, in the order of the calls.
    size_t number(const ComputeCalls::Call& call, uint64_t key) {
        works.push_back(&call.work);
        keys_.push_back(key);
        encoders_.push_back(encoder_);
        return numbers_[key].emplace_back(works.size() - 1);
    }

    void start(const ComputeCalls::Call& call) {
        const size_t work = number(call, call.work.key);
        order_.start(call.stream, work);
        if (call.work.writesCompressedTexture) {
            compressed.add(work);
        }
    }

    /// Chooses a condition's result. For the first log2(kWays) conditions in an outermost `if` or loop, the ways
    /// through the calls together try all combinations, and for later ones only some.
    bool test(size_t at) {
        const ComputeCalls::Call& call = calls_[at];
        // The test gets a number like any work, so check() also notices a test that the stream
        // leaves out.
        order_.pass(call.stream, number(call, kTest));
        const uint32_t index = decisionsInBlock_++;
        const uint32_t mixed = (number_ + 1) * 0x9E3779B1 * (2 * index + 1);
        // The first five decisions of a block are the low bits of the way's number: way 5 (binary
        // 00101) wants true, false, true, false, false. Later decisions take a bit of a hash.
        bool wanted = (index < std::bit_width(kWays - 1) ? number_ >> index : mixed >> 16) & 1;
        // A do-while body has already run once at its first test, hence the extra 1. Both kinds of
        // loop thus stop after two rounds: a `while` at its third test, a do-while at its second.
        if (call.isLoop && ++rounds_[at] + (call.kind == Kind::RepeatIf) > kMostRounds) {
            wanted = false;
        }
        uint32_t value = call.condition.reference;
        // Tries the reference, then its two neighbours. To make "less than 5" true, 5 and 6 fail
        // and 4 remains.
        for (const uint32_t other : {value + 1, value - 1}) {
            value = holds(call.condition, value) == wanted ? value : other;
        }
        // The wish can be impossible, as nothing is less than 0, so the actual result is computed
        // again and decides the jump.
        const bool result = holds(call.condition, value);
        if (!result) {
            // A loop inside another loop starts counting afresh when it is entered again.
            rounds_[at] = 0;
        }
        // The address is rounded down to a whole word, as in 0x1007 to 0x1004, and must equal the
        // one that the stream reads.
        tests.push_back({call.condition.address & ~GpuAddress{3}, value});
        decisions_ += result ? 'T' : 'F';
        return result;
    }

    size_t play(size_t at) {
        const ComputeCalls::Call& call = calls_[at];
        switch (call.kind) {
            case Kind::Encoder:
                ++encoder_;
                signals_.clear();
                break;
            case Kind::Block: decisionsInBlock_ = 0; break;
            case Kind::Work: start(call); break;
            case Kind::Barrier: order_.barrier(call.stream, true); break;
            case Kind::WaitForQueue: {
                Past earlier;
                // Encoder numbers never decrease along `works`, so the search can stop at the
                // first work of the current encoder.
                for (size_t work = 0; work < works.size() && encoders_[work] != encoder_; ++work) {
                    if (keys_[work] != kTest) {
                        earlier.finished.add(work);
                    }
                }
                order_.wait(call.stream, earlier);
                break;
            }
            case Kind::Signal: signals_[call.value] = order_.signal(call.stream); break;
            // A value not signalled before in this encoder yields an empty Past, which demands no
            // wait.
            case Kind::Wait: order_.wait(call.stream, signals_[call.value]); break;
            case Kind::WaitForStream: order_.wait(call.stream, order_.signal(call.value)); break;
            case Kind::Meet: order_.finish(); break;
            case Kind::SkipUnless: return test(at) ? at + 1 : call.target;
            case Kind::RepeatIf: return test(at) ? call.target : at + 1;
            case Kind::GoTo: return call.target;
        }
        return at + 1;
    }

    /// Requires that a work waits for works of earlier encoders that use the same resource, if either writes it.
    void addConflicts() {
        struct Users {
            WorkSet all, writers;
        };
        std::map<uint32_t, Users> earlier;
        std::vector<size_t> current;
        for (size_t work = 0; work < works.size(); ++work) {
            if (work != 0 && encoders_[work] != encoders_[work - 1]) {
                // The works of an encoder enter `earlier` only when the next encoder's first work
                // is reached. Within one encoder, shared resources therefore demand nothing, and
                // only the recorded barriers and waits count.
                for (const size_t done : std::exchange(current, {})) {
                    for (const ComputeWork::Use& use : works[done]->uses) {
                        earlier[use.resourceID].all.add(done);
                        if (use.written) {
                            earlier[use.resourceID].writers.add(done);
                        }
                    }
                }
            }
            current.push_back(work);
            required.push_back(order_.before(work).finished);
            for (const ComputeWork::Use& use : works[work]->uses) {
                const Users& users = earlier[use.resourceID];
                // A writer waits for all earlier users, a reader only for earlier writers, so two
                // readers may overlap.
                required.back() |= use.written ? users.all : users.writers;
            }
        }
    }

    const std::vector<ComputeCalls::Call>& calls_;
    const uint32_t number_;
    WorkOrder order_;
    std::map<uint32_t, Past> signals_;
    std::map<uint64_t, std::vector<size_t>> numbers_;
    std::vector<uint64_t> keys_;
    std::vector<uint32_t> encoders_;
    uint32_t encoder_ = 0;
    uint32_t decisionsInBlock_ = 0;
    std::map<size_t, uint32_t> rounds_;
    std::string decisions_;
};

namespace {

/// Follows control streams as the GPU would for given results of all conditions, and checks the order of the work.
class StreamPlayer {
public:
    StreamPlayer(const ComputeCalls& calls, const ComputeWay& way, Device& device)
        : calls_(calls), way_(way), device_(device), nextKernel_(way.works.size()) {}

    void play(const KernelCommand& command) {
        command_ = &command;
        const auto readCondition = [&](GpuAddress address) {
            // Conditions must be read in the order in which the way tested them. `nextTest_` isn't
            // reset between commands, since one encoding can be spread over several.
            if (nextTest_ == way_.tests.size() || way_.tests[nextTest_].address != address) {
                fail("the stream tests the word at 0x%lx, which is not the application's next condition", address);
            }
            return way_.tests[nextTest_++].value;
        };
        for (const ComputeStep& step : decodeComputeStream(command, {}, readCondition)) {
            follow(step);
        }
        // The kernel-mode driver lets each command finish, and flushes caches, before the next.
        order_.finish();
        // Signals and the selected substream don't carry over into the next command.
        signals_ = {};
        substream_ = 0;
    }

    // Needs all commands to have been played. Only missing waits are reported: a stream that waits
    // for more than the calls demand passes.
    void check() {
        for (size_t work = 0; work < way_.works.size(); ++work) {
            if (!seen_.contains(work)) {
                fail("%s does not run", way_.name(work).c_str());
            }
            const Past& past = order_.before(work);
            WorkSet running = way_.required[work];
            // A required work that writes a compressed texture needs a flush besides its end, so
            // it can pass the first test and still fail the second.
            WorkSet stale = way_.required[work];
            running -= past.finished;
            ((stale &= way_.compressed) -= past.flushed);
            if (const auto missing = running.first()) {
                fail("%s does not wait for %s", way_.name(work).c_str(), way_.name(*missing).c_str());
            }
            if (const auto missing = stale.first()) {
                fail("no barrier flushes the compressed texture that %s writes before %s", way_.name(*missing).c_str(),
                     way_.name(work).c_str());
            }
        }
    }

private:
    // The format is argument 2 because the implicit `this` counts as argument 1.
    [[noreturn, gnu::format(printf, 2, 3)]] void fail(const char* pattern, ...) const {
        va_list arguments;
        va_start(arguments, pattern);
        const std::string text = sys::formatList(pattern, arguments);
        va_end(arguments);
        failDecoding("%s%s", text.c_str(), way_.describe().c_str());
    }

    void follow(const ComputeStep& step) {
        switch (step.kind) {
            using enum ComputeStep::Kind;
            case Substream: {
                const uint32_t selected = CDM::selectedSubstream(step.words[0]);
                substream_ = selected == CDM::kNoSubstream ? 0 : selected;
                break;
            }
            case ConditionalJump: order_.pass(substream_, identify(kTest)); break;
            case StateLoadLaunch: startExecution(); break;
            // Until the Return, barriers and launches are ignored, because the whole execution of
            // indirect commands counts as a single work, started by startExecution().
            case Call: isInCommands_ = step.target != 0; break;
            case Return: isInCommands_ = false; break;
            case Barrier:
                if (!isInCommands_) {
                    followBarrier(step.words[0]);
                }
                break;
            case Launch:
                if (!isInCommands_) {
                    startLaunch(step.launch);
                }
                break;
            default: break;
        }
    }

    void followBarrier(uint32_t word) {
        using B = CDM::BarrierWord;
        const uint32_t count = B::kProgress.get(word);
        switch (B::kOrder.get<B::Order>(word)) {
            // The fence orders the work in either case, but counts as a flush of compressed
            // textures only if its writes field is exactly kTextureWrites.
            case B::Order::Fence: order_.barrier(substream_, B::kWrites.get(word) == B::kTextureWrites); break;
            // Here the count is the one awaited, so this returns before the code below can take it
            // for a new signal. The substream is stored plus one: 3 in the word means substream 2.
            case B::Order::WaitForProgress: return waitForSignal(B::kSubstream.get(word) - 1, count);
            case B::Order::ResetProgress:
                order_.meet();
                signals_ = {};
                return;
            case B::Order::None: break;
        }
        // A fence can carry a signal too. It is recorded after the fence has been applied, so
        // waiting for it also covers what the fence waited for.
        if (count != 0) {
            signals_[substream_].emplace_back(count, order_.signal(substream_));
        }
    }

    void waitForSignal(uint32_t substream, uint32_t count) {
        // As on the GPU, the first signal with a high enough count ends the wait, even if the driver meant a later one.
        const auto signal =
            std::ranges::find_if(signals_[substream], [&](const auto& each) { return each.first >= count; });
        // Steps are followed in stream order, so a signal that comes only later in the stream
        // counts as missing.
        if (signal == signals_[substream].end()) {
            fail("substream %u waits for signal %u of substream %u for ever", substream_, count, substream);
        }
        order_.wait(substream_, signal->second);
    }

    size_t identify(uint64_t key) {
        // The nth launch with a key is matched to the nth work with that key, so repeated
        // dispatches with equal keys are told apart by order alone.
        const size_t work = way_.find(key, occurrences_[key]++);
        if (work == SIZE_MAX) {
            fail("%s runs, though the application leaves it out", nameOf(key).c_str());
        }
        seen_.add(work);
        return work;
    }

    size_t startNext(uint64_t key) {
        const size_t work = identify(key);
        order_.start(substream_, work);
        return work;
    }

    /// `kernel` prepares `work` from the same inputs, so it must finish first, and wait for all that `work` waits for.
    void restrict(size_t work, size_t kernel) {
        if (!order_.before(work).finished.contains(kernel)) {
            fail("%s does not wait for the kernel that prepares it", way_.name(work).c_str());
        }
        // If `work` waits for two works but `kernel` only for the first, just the first remains,
        // and check() reports the second as missing.
        order_.before(work) &= order_.before(kernel);
    }

    /// Notes that the driver's `kernel` prepares the next execution of indirect commands.
    void prepareExecution(size_t kernel) {
        // The nth kernel that prepares commands belongs to the nth execution, so the count of such
        // kernels so far is the occurrence to look up.
        const size_t work = way_.find(kExecution, rangeKernels_.size());
        if (work == SIZE_MAX) {
            fail("indirect commands are prepared, though the application leaves them out");
        }
        // Without a range in the calls, a patch kernel must have read it first. Patch kernels are
        // used up in the order of their launch, and their limits pass through this kernel to the
        // execution.
        if (!way_.works[work]->commands.range) {
            if (patchKernels_.empty()) {
                fail("no kernel reads the range of %s", way_.name(work).c_str());
            }
            restrict(kernel, patchKernels_.front());
            patchKernels_.pop_front();
        }
        for (size_t earlier = 0; earlier < rangeKernels_.size(); ++earlier) {
            const size_t other = way_.find(kExecution, earlier);
            // This follows restrict(), so if there is a patch kernel, the earlier execution must
            // have finished before that one as well.
            if (exclude(way_.works[other]->commands, way_.works[work]->commands) &&
                !order_.before(kernel).finished.contains(other)) {
                fail("indirect commands are prepared again before an earlier execution has read them");
            }
        }
        rangeKernels_.push_back(kernel);
    }

    void startExecution() {
        // Read before startNext(), which increases the count.
        const size_t index = occurrences_[kExecution];
        const size_t work = startNext(kExecution);
        if (index >= rangeKernels_.size()) {
            fail("%s begins before the commands are prepared", way_.name(work).c_str());
        }
        restrict(work, rangeKernels_[index]);
    }

    void startLaunch(const CDM::Launch& launch) {
        const auto optimized = optimized_.find(launch.indirectAddress);
        // A launch whose arguments an optimizer kernel wrote is traced back to the application's
        // own arguments. Other indirect launches are known by their address, and direct ones by
        // the width of their grid.
        const uint64_t key = optimized != optimized_.end() ? optimized->second.arguments
                             : isIndirect(launch.kind)     ? launch.indirectAddress
                                                           : launch.threadsPerGrid[0];
        // hasWork() knows the keys from all branches. A dispatch on a branch that this way skips
        // therefore fails in identify(), instead of passing for a driver kernel.
        if (key < ComputeCalls::kFirstKey || !calls_.hasWork(key)) {
            return startDriverKernel(launch.stateLoadProgram);
        }
        const size_t work = startNext(key);
        if (optimized != optimized_.end()) {
            restrict(work, optimized->second.kernel);
        }
    }

    void startDriverKernel(GpuAddress program) {
        const size_t kernel = nextKernel_++;
        order_.start(substream_, kernel);
        const StateLoadTrace trace = traceStateLoad(
            command_->memoryFrom(program), {.readMemory = [&](uint64_t at) { return command_->read<uint32_t>(at); }});
        // Without indirect commands, don't compile the driver kernels that prepare them.
        if (way_.find(kExecution, 0) != SIZE_MAX) {
            if (runsKernel(trace, getComputePatchExecutionShader(device_))) {
                return patchKernels_.push_back(kernel);
            }
            if (runsKernel(trace, getComputeRangeExecutionShader(device_))) {
                return prepareExecution(kernel);
            }
        }
        for (const indirectTGOptParams& entry : optimizerEntriesOf(device_, *command_, trace)) {
            // If an output address is used again, the newest entry replaces the older one, so a
            // launch is tied to the kernel that was launched last for it.
            optimized_[entry.output] = {entry.arguments, kernel};
        }
    }

    struct OptimizedSizes {
        GpuAddress arguments;
        size_t kernel;
    };

    const ComputeCalls& calls_;
    const ComputeWay& way_;
    Device& device_;
    const KernelCommand* command_ = nullptr;
    WorkOrder order_;
    WorkSet seen_;
    size_t nextKernel_;  ///< The driver's own kernels are numbered after the application's work.
    size_t nextTest_ = 0;
    std::map<uint64_t, size_t> occurrences_;
    uint32_t substream_ = 0;
    // For each substream, its signals in the order they were given, each with its count and the
    // state that a waiting substream takes over.
    std::map<uint32_t, std::vector<std::pair<uint32_t, Past>>> signals_;
    bool isInCommands_ = false;
    std::deque<size_t> patchKernels_;
    std::vector<size_t> rangeKernels_;
    std::map<GpuAddress, OptimizedSizes> optimized_;
};

}  // namespace

void checkComputeOrder(const ComputeCalls& calls, std::span<const KernelCommand> commands, ZQVDeviceBase& device) {
    for (uint32_t number = 0; number < kWays; ++number) {
        const ComputeWay way(calls, number);
        // Each way replays all commands with a new player, because works, occurrences and signals
        // differ between ways.
        StreamPlayer player(calls, way, Device::of(device));
        for (const KernelCommand& command : commands) {
            player.play(command);
        }
        player.check();
        // Without conditions, all ways are the same, so one is enough.
        if (way.tests.empty()) {
            return;
        }
    }
}

}  // namespace nyxel::test
