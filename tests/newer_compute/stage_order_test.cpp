// One encoder dispatches, blits and builds, and puts its builds off. Whatever order an application asks for between the
// three, by barriers or by fences, must hold between the launches.
#include "platform/travik/commands/sync.h"
#include "tests/raytracing/builder_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/threadgroup_optimizer.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/texture.h>

namespace ZQV {
namespace {

// A random walk fills works and orders while it encodes. Afterwards findWork locates each work in
// the finished commands, and each order is checked against those places. An order is never
// compared with the barrier that was encoded for it, only with what the launches show.
class StageOrder : public BuilderTest, public testing::WithParamInterface<uint32_t> {
protected:
    static constexpr NYQStages kStages[] = {NYQStageDispatch, NYQStageBlit, NYQStageAccelerationStructure};
    // A step adds at most one work, so indices of works stay below this number and one target for
    // each step is enough.
    static constexpr uint32_t kSteps = 25;
    // With 25 steps, dispatches have 1000 to 1024 threads and fills 4000 to 4024, so the two
    // ranges cannot be confused.
    static constexpr uint32_t kFirstDispatch = 1000, kFirstFill = 4000;  ///< Their threads, from which they are known.

    struct Work {
        NYQStages stage;
        // These initial values mean that the work has not been found. Word numbers start at 1, so
        // a lastWord of 0 cannot come from a real launch.
        size_t firstWord = SIZE_MAX, lastWord = 0;
        size_t firstCommand = SIZE_MAX, lastCommand = 0;

        void found(size_t word, size_t command) {
            // The commands are read from front to back, so the latest call has the last place and
            // can simply overwrite it.
            firstWord = std::min(firstWord, word), lastWord = word;
            firstCommand = std::min(firstCommand, command), lastCommand = command;
        }
    };
    /// The works from index `position` on, of the stages `before`, wait for those below it, of the stages `after`.
    struct Order {
        size_t position;
        NYQStages after, before;
        const NYQFence* fence = nullptr;  ///< Else it is a barrier, and has both stages.
        bool isAlias = false;
    };

    NYQStages anyStages() {
        NYQStages stages = 0;
        // The number is a mask with one bit for each stage, and leaving out 0 keeps the set from
        // being empty. For example, 5 is binary 101 and picks dispatches and builds but no blits.
        for (uint32_t chosen = dice.between(1, 7); const NYQStages stage : kStages) {
            stages |= chosen & 1 ? stage : 0;
            chosen >>= 1;
        }
        return stages;
    }

    void step(NYQ4ComputeCommandEncoder& encoder) {
        const auto index = static_cast<uint32_t>(works.size());
        const auto add = [&](NYQStages stage) { works.push_back({stage}); };
        const auto order = [&] {
            const bool isAlias = dice.oneIn(4);
            // The current number of works divides them: those already added come before the
            // barrier, and later ones come after it.
            const Order& barrier = orders.emplace_back(works.size(), anyStages(), anyStages(), nullptr, isAlias);
            encoder.barrierAfterEncoderStages(barrier.after, barrier.before,
                                              isAlias ? NYQ4VisibilityOptionResourceAlias : 0);
        };
        // Each work is added before it is encoded, so index is its place in works, and its thread
        // count, sizes or target are derived from that index. Barriers take two of the eight
        // places in this list.
        dice.choose([&] { add(NYQStageDispatch), encoder.dispatchThreads({kFirstDispatch + index, 1, 1}, kSimdGroup); },
                    [&] { add(NYQStageDispatch), encoder.dispatchThreadsWithIndirectBuffer(sizesOf(index)); },
                    [&] { add(NYQStageBlit), encoder.fillBuffer(&input, {0, 16 * (kFirstFill + index)}, 0); },
                    [&] {
                        add(NYQStageAccelerationStructure);
                        encoder.copyAndCompactAccelerationStructure(structure, *targets[index]);
                    },
                    order, order,
                    [&] {
                        // Each fence is new and is either updated or waited for, once. The stages
                        // of the other side stay 0, which tells checkFence which half to check.
                        NYQFence* fence = keep(device->newFence());
                        if (dice.flip()) {
                            orders.push_back({works.size(), anyStages(), 0, fence});
                            encoder.updateFence(fence, orders.back().after);
                        } else {
                            orders.push_back({works.size(), 0, anyStages(), fence});
                            encoder.waitForFence(fence, orders.back().before);
                        }
                    },
                    // This one takes a command of its own, for which the pass is split.
                    [&] { add(NYQStageBlit), encoder.generateMipmapsForTexture(texture), mipmaps.push_back(index); });
    }

    GpuAddress sizesOf(uint32_t index) const { return input.gpuAddress() + 32 * index; }

    /// An indirect dispatch begins where the driver's kernel reads its sizes.
    void findIndirectDispatch(const test::KernelCommand& command, const test::ComputeStep& launch, size_t word,
                              size_t number) {
        // An entry links the sizes given by the application to the place where the driver writes
        // its own. The first address gives the work, as in 96 / 32 = 3, and the second is kept so
        // that the indirect launch reading from there is later credited to the same work.
        for (const indirectTGOptParams& entry : test::optimizerEntriesOf(core, command, registersOf(command, launch))) {
            Work& work = works.at((entry.arguments - sizesOf(0)) / 32);
            work.found(word, number);
            indirect[entry.output] = &work;
        }
        if (const auto found = indirect.find(launch.launch.indirectAddress); found != indirect.end()) {
            found->second->found(word, number);
        }
    }

    // A builder's launch is known by its target, whose address lies 16 bytes into buffer 12, and
    // targets has the same indices as works. Other launches are known by their number of threads.
    // Launches that fit neither, such as the driver's helpers, give null.
    Work* workOf(const test::KernelCommand& command, const Launch& launch) {
        if (launch.kernel != Launch::kForeign) {
            const auto target = launch.buffers[12] == 0 ? 0 : command.read<GpuAddress>(launch.buffers[12] + 16);
            const auto found = std::ranges::find(targets, target, &NYQAccelerationStructure::gpuAddress);
            return found == targets.end() ? nullptr : &works.at(found - targets.begin());
        }
        for (const uint32_t first : {kFirstDispatch, kFirstFill}) {
            // For fewer threads than first, the unsigned difference wraps to a huge number and
            // fails the test. A fill matches since it has one thread for every 16 bytes.
            if (launch.threads() - first < works.size()) {
                return &works[launch.threads() - first];
            }
        }
        return nullptr;
    }

    void findWork(const Commands& commands) {
        // Words are numbered through all commands, and each command start takes a number of its
        // own. This lets checkBarrier compare places across commands with a plain less-than.
        size_t word = 0, mipmapsFound = 0;
        for (const test::KernelCommand& command : commands) {
            const size_t number = &command - commands.data();
            barriers.push_back({++word, true});  // No command runs into the next.
            if (command.head().kind != SegmentKind::Compute) {
                // A command of another kind is a mipmap generation, and these come in the order in
                // which they were encoded.
                works.at(mipmaps.at(mipmapsFound++)).found(++word, number);
                continue;
            }
            const test::BuilderLaunches launches = test::decodeBuilderLaunches(*device, command);
            for (size_t launch = 0; const test::ComputeStep& each : test::decodeComputeStream(command)) {
                ++word;
                if (each.kind == test::ComputeStep::Kind::Barrier && each.words[0] != CDM::BarrierWord::kEmpty) {
                    barriers.push_back({word, CDM::BarrierWord::kAlias.get(each.words[0]) != 0});
                } else if (each.isLaunch()) {
                    findIndirectDispatch(command, each, word, number);
                    // The index moves on at every launch, even one that belongs to no work,
                    // because launches has an entry for each of them.
                    if (Work* work = workOf(command, launches.at(launch++))) {
                        work->found(word, number);
                    }
                }
            }
        }
    }

    void checkBarrier(const Order& order) const {
        for (size_t first = 0; first < order.position; ++first) {
            for (size_t second = order.position; second < works.size(); ++second) {
                if ((works[first].stage & order.after) == 0 || (works[second].stage & order.before) == 0) {
                    continue;
                }
                // Any barrier will do, including the start of a command, if it lies strictly
                // between the end of the first work and the beginning of the second. With a last
                // word of 5 and a first word of 9, one at 7 counts. An alias order accepts only
                // barriers that cover aliases.
                EXPECT_TRUE(std::ranges::any_of(barriers,
                                                [&](const auto& barrier) {
                                                    const auto& [word, coversAliases] = barrier;
                                                    return works[first].lastWord < word &&
                                                           word < works[second].firstWord &&
                                                           (coversAliases || !order.isAlias);
                                                }))
                    << "work " << second << " does not wait for " << first;
            }
        }
    }

    /// The first command that updates a fence tells whoever waits that the work is done.
    void checkFence(const Order& order, const Commands& commands) const {
        const auto names = [&](size_t list) {
            return [&, list](const test::KernelCommand& command) {
                return std::ranges::count(command.fences()[list], TravikFenceIndex(*order.fence)) != 0;
            };
        };
        // List 0 of a command holds the fences it waits for and list 2 those it updates. A fence
        // that is not found gives commands.size(), which the next check rejects for the side in
        // use.
        const size_t waits = std::ranges::find_if(commands, names(0)) - commands.begin();
        const size_t updates = std::ranges::find_if(commands, names(2)) - commands.begin();
        EXPECT_LT(order.after != 0 ? updates : waits, commands.size());
        for (const Work& work : works) {
            const bool isBefore = static_cast<size_t>(&work - works.data()) < order.position;
            // Work before an update must end no later than the updating command, and work after a
            // wait must begin no earlier than the waiting one. The side that is not in use has no
            // stages, so its check passes.
            EXPECT_TRUE(!isBefore || (work.stage & order.after) == 0 || work.lastCommand <= updates);
            EXPECT_TRUE(isBefore || (work.stage & order.before) == 0 || waits <= work.firstCommand);
        }
    }

    test::Dice dice{GetParam()};
    std::vector<Work> works;
    // The pointers into works stay valid because this map is filled after the encoding, when works
    // no longer grows.
    std::map<GpuAddress, Work*> indirect;  ///< By the sizes that the driver chooses.
    std::vector<size_t> mipmaps;           ///< Works.
    std::vector<Order> orders;
    std::vector<std::pair<size_t, bool>> barriers;  ///< Their words, and whether they cover aliases.
    // The targets are made before the walk, so that their addresses are known and differ when
    // findWork looks them up.
    std::vector<NYQAccelerationStructure*> targets = [this] {
        std::vector<NYQAccelerationStructure*> made(kSteps);
        for (NYQAccelerationStructure*& target : made) {
            residency->addAllocation(target = &newStructure());
        }
        return made;
    }();
    NYQTexture* texture = keep(device->newTextureWithDescriptor(
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 64, 64, true)));
};

INSTANTIATE_TEST_SUITE_P(Seeds, StageOrder, testing::ValuesIn(test::walkSeeds(1, 40)));

TEST_P(StageOrder, HoldsBetweenTheStagesThatItNames) {
    const Commands commands = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.setComputePipelineState(kernel(kResizableKernel));
        for (uint32_t count = 0; count < kSteps; ++count) {
            step(encoder);
        }
    });
    // This must follow the encoding and precede the checks, which rely on the places that it
    // enters into works.
    findWork(commands);
    for (const Work& work : works) {
        // A work without a place would satisfy the order checks by its initial values, so it is
        // reported here.
        EXPECT_NE(work.lastWord, 0u) << "work " << &work - works.data() << " does not run";
    }
    for (const Order& order : orders) {
        order.fence ? checkFence(order, commands) : checkBarrier(order);
    }
}

}  // namespace
}  // namespace ZQV
