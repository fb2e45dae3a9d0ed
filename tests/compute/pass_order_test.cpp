// Whichever way the GPU takes through a pass, it keeps the order that the application asked for.
#include "submission/zqvs_resource_usage.h"
#include "tests/support/compute_fixture.h"
#include "tests/support/compute_order.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/indirect_command.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

using enum NYQDispatchType;
using enum NYQCompareFunction;

// Encodes compute passes through a wrapper that notes the work it asks for, then checks the
// committed commands against those notes. A case is a list of encoder bodies: encode() clears the
// notes, runs the bodies in turn on one command buffer and commits it, and complaintAbout() turns
// the checker's objection into text, where an empty string means that the order held. The notes
// lie in `calls` and describe only the latest encode(), so whoever encodes twice decides by the
// order which calls are checked. Written cases and seeded random walks share this path.
class PassOrder : public ComputeTest {
protected:
    /// An encoder with what the cases do to it.
    class Work : public test::NotedEncoder {
    public:
        Work(PassOrder& test, NYQComputeCommandEncoder& encoder) : NotedEncoder(encoder, test.calls), test_(test) {}

        void dispatch(uint32_t number) { dispatch(number, test_.plain, {}); }
        /// Dispatches a kernel that writes a compressed texture.
        void write(uint32_t number) { dispatch(number, test_.writer, {test_.use(*test_.texture, true)}, true); }
        // Uses the same texture as write(), so a read behind a write needs the compressed texture
        // flushed in between.
        void read(uint32_t number) { dispatch(number, test_.reader, {test_.use(*test_.texture, false)}); }
        /// The dispatch's sizes lie at `offset`.
        void dispatchIndirectly(uint64_t offset) { dispatchIndirectly(test_.buffer, offset); }
        // The GPU reads the sizes, so no number can be hidden in them; the address of the sizes is
        // the key instead. Two dispatches in one case therefore need different offsets or buffers,
        // or their keys would be equal. The sizes are noted as a read, so the dispatch also has to
        // wait for an earlier kernel that writes this buffer.
        void dispatchIndirectly(NYQBuffer* sizes, uint64_t offset) {
            (*this)->setComputePipelineState(test_.resizable);
            (*this)->dispatchThreadsWithIndirectBuffer(sizes, offset);
            note({.key = sizes->gpuAddress() + offset, .uses = {test_.use(*sizes, false)}});
        }
        // Slot 0 is the one that both buffer kernels name in their descriptions, so the buffer has
        // to be bound there for the noted use to match what the kernel touches.
        void use(uint32_t number, NYQBuffer* buffer, bool written) {
            (*this)->setBuffer(buffer, 0, 0);
            dispatch(number, written ? test_.bufferWriter : test_.bufferReader, {test_.use(*buffer, written)});
        }
        /// Every later dispatch may use it.
        void declare(NYQResource* resource, bool written) {
            // Alternates between the two usages that count as reading, so that both get covered:
            // the first declared resource is sampled (size 0), the second read (size 1). A written
            // one still advances the count.
            const NYQResourceUsage reading = declared_.size() % 2 ? NYQResourceUsageRead : NYQResourceUsageSample;
            (*this)->useResource(resource, written ? NYQResourceUsageWrite : reading);
            // The list lasts as long as this Work, which is one encoder. Resources are never taken
            // off it, and declaring one twice lists it twice.
            declared_.push_back(test_.use(*resource, written));
        }
        // The commands inherit their pipeline state, so the pipeline must be set before they are
        // executed, and it is noted together with the commands and the range. The note bypasses
        // note(), so resources from declare() are not added to it.
        void execute(NYQComputePipelineState* pipeline, NYQRange range = {0, 4}) {
            (*this)->setComputePipelineState(pipeline);
            (*this)->executeCommandsInBuffer(test_.commands, range);
            test_.calls.work({.commands = {test_.commands, range, pipeline}});
        }
        // The GPU takes the range from the start of the fixture's buffer. It is unknown while
        // encoding, so the noted range stays empty.
        void executeFromBuffer(NYQComputePipelineState* pipeline, NYQIndirectCommandBuffer* commands) {
            (*this)->setComputePipelineState(pipeline);
            (*this)->executeCommandsInBuffer(commands, test_.buffer, 0);
            test_.calls.work({.commands = {commands, {}, pipeline}});
        }
        // The scope names buffers only, yet the cases also place this barrier between a write and
        // a read of the compressed texture and expect the flush there.
        void barrier() { memoryBarrierWithScope(NYQBarrierScopeBuffers); }
        /// Dispatches a kernel that writes a texture through a handle.
        void store(uint32_t number) { dispatch(number, test_.handleWriter, {}, true); }

        // Both bodies run once, right away, while encoding; the GPU picks one of them later by
        // comparing the word at offset 0 with 1. Without `otherwise` no else is encoded, and the
        // GPU jumps straight to the end of the block if the condition fails.
        void ifSo(const std::function<void()>& then, const std::function<void()>& otherwise = {}) {
            encodeStartIf(test_.buffer, 0, Equal, 1);
            then();
            if (otherwise) {
                encodeStartElse();
                otherwise();
            }
            encodeEndIf();
        }
        // The condition stands before the body, so the GPU may run no round at all. The body is
        // encoded once, however many rounds follow.
        void whileSo(const std::function<void()>& body) {
            encodeStartWhile(test_.buffer, 0, Less, 1);
            body();
            encodeEndWhile();
        }
        // The condition stands behind the body, so the GPU runs at least one round, and the last
        // calls of the body can come right before its first ones.
        void repeat(const std::function<void()>& body) {
            encodeStartDoWhile();
            body();
            encodeEndDoWhile(test_.buffer, 0, NotEqual, 1);
        }

    private:
        // The number becomes the width of the dispatch, which is how its place in the commands is
        // matched with its note: dispatch(2) shows up as 0xa000002 in a complaint. Numbers must
        // therefore differ within a case. The texture is bound for each kernel, but it counts as
        // used only if the caller lists it in `uses`.
        void dispatch(uint32_t number, NYQComputePipelineState* kernel, std::vector<test::ComputeWork::Use> uses,
                      bool writesCompressedTexture = false) {
            (*this)->setComputePipelineState(kernel);
            (*this)->setTexture(test_.texture, 0);
            (*this)->dispatchThreads({test::ComputeCalls::kFirstKey + number, 1, 1}, kOne);
            note({test::ComputeCalls::kFirstKey + number, writesCompressedTexture, std::move(uses)});
        }
        // Adds the resources declared so far to the work's own uses. Work noted before a declare()
        // stays without that resource, which matches the order of the calls on the encoder.
        void note(test::ComputeWork work) {
            work.uses.insert(work.uses.end(), declared_.begin(), declared_.end());
            test_.calls.work(std::move(work));
        }

        PassOrder& test_;
        std::vector<test::ComputeWork::Use> declared_;
    };

    using Body = std::function<void(Work&)>;
    struct Encoder {
        NYQComputePassDescriptor pass;
        Body body;
    };

    // The commands inherit the pipeline state from the encoder, so the same ones can run with
    // `first` in one place and with `second` in another. There is room for 100, well beyond the
    // highest range that the cases name.
    NYQIndirectCommandBuffer* newCommands() {
        return keep(device->newIndirectCommandBufferWithDescriptor(
            {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch, .inheritPipelineState = true}, 100));
    }

    // Resources are compared by their ID, so a buffer that is bound, declared or read for its
    // sizes counts as the same one in each case.
    static test::ComputeWork::Use use(const NYQResource& resource, bool written) {
        return {resource.res().info.resourceID, written};
    }

    // Clears the notes first, or work from an earlier case would be reported as missing from these
    // commands. Each encoder gets its own Work, so declared resources do not carry over to the
    // next encoder, while the notes of all encoders gather in `calls` in the order of encoding.
    Commands encode(const std::vector<Encoder>& encoders) {
        calls = {};
        for (const auto& [pass, body] : encoders) {
            const auto encoder = commandBuffer->computeCommandEncoderWithDescriptor(pass);
            Work work(*this, *encoder);
            body(work);
            encoder->endEncoding();
        }
        return commit();
    }

    /// Empty if the commands keep the order of the calls.
    std::string complaintAbout(const Commands& commands) {
        // Only the checker's own error becomes a complaint. Another exception leaves the function
        // and fails the test by itself.
        try {
            test::checkComputeOrder(calls, commands, *device);
        } catch (const test::DecodeError& error) {
            return error.what();
        }
        return {};
    }

    // Needs at least one encoder, since the first one's pass names the mode in the failure
    // message. A serial pass is called serial even if it has substreams.
    void check(const char* name, const std::vector<Encoder>& encoders) {
        const NYQComputePassDescriptor& pass = encoders[0].pass;
        EXPECT_EQ(complaintAbout(encode(encoders)), "") << name
                                                        << (pass.dispatchType == Serial ? ", serial"
                                                            : pass.substreamCount != 0  ? ", on substreams"
                                                                                        : ", concurrent");
    }

    NYQComputePipelineState* plain = kernel();
    NYQComputePipelineState* writer = kernel("textures: [{slot: 0, written: true}]");
    NYQComputePipelineState* reader = kernel("textures: [{slot: 0}]");
    NYQComputePipelineState* handleWriter = kernel("program: {has_texture_stores: true}");
    NYQComputePipelineState* bufferWriter = kernel("written_buffers: [0]");
    NYQComputePipelineState* bufferReader = kernel("buffers: [0]");
    NYQComputePipelineState* resizable = kernel(kResizableKernel);
    // Only `first` and `second` are given to the execute calls. They differ in that `second` reads
    // buffer 0, so the same commands run with two unlike pipelines.
    NYQComputePipelineState* first = kernel({}, true);
    NYQComputePipelineState* second = kernel("buffers: [0]", true);
    NYQTexture* texture = [this] {
        NYQTextureDescriptor descriptor{NYQTextureType::Type2D, NYQPixelFormat::RGBA8, 256, 256};
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        descriptor.usage = NYQTextureUsageShaderRead | NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
        NYQTexture* made = keep(device->newTextureWithDescriptor(descriptor));
        // The flush cases depend on this: if the texture were not compressed, a write would leave
        // nothing to flush and they would prove nothing.
        EXPECT_TRUE(TextureResidency::of(*made)->isCompressed);
        return made;
    }();
    // Serves several purposes at once: conditions and the range for executeFromBuffer() are read
    // at offset 0, while the sizes of indirect dispatches start at offset 16 or later.
    NYQBuffer* buffer = newBuffer();
    NYQIndirectCommandBuffer* commands = newCommands();
    test::ComputeCalls calls;
};

// Two substreams, so the cases switch between 0 and 1.
const NYQComputePassDescriptor kSubstreams{.dispatchType = Concurrent, .substreamCount = 2};

// Tests the checker itself, since the other tests trust its silence. Each row pairs the calls of
// one body with the commands of another. If a barrier is asked for but not encoded, dispatch 2 has
// to be reported as not waiting for dispatch 1.
TEST_F(PassOrder, TheCheckSeesWhatAStreamLacks) {
    const Body two = [](Work& work) { work.dispatch(1), work.dispatch(2); };
    const Body ordered = [](Work& work) { work.dispatch(1), work.barrier(), work.dispatch(2); };
    const Body flushed = [](Work& work) { work.write(1), work.barrier(), work.dispatch(2); };
    // Dispatch 1 runs only where the condition holds. Against commands that run it
    // unconditionally, the way with a false condition (the F in the complaint) has one dispatch
    // too many.
    const Body conditional = [](Work& work) { work.ifSo([&] { work.dispatch(1); }), work.dispatch(2); };
    const struct {
        Body asked, encoded;
        const char* complaint;
    } cases[] = {
        {two, ordered, ""},
        {ordered, two, "0xa000002 does not wait for the dispatch 0xa000001"},
        {flushed, ordered, "no barrier flushes the compressed texture that the dispatch 0xa000001 writes"},
        {two, [](Work& work) { work.dispatch(1); }, "0xa000002 does not run"},
        {[](Work& work) { work.dispatch(1); }, [](Work& work) { work.dispatch(1), work.dispatch(1); },
         "0xa000001 runs, though the application leaves it out"},
        {conditional, two,
         "0xa000001 runs, though the application leaves it out, on the way where the conditions are F"},
        {two, conditional, "not the application's next condition"},
    };
    for (const auto& [asked, encoded, complaint] : cases) {
        // The order of the two calls matters: the commands of `encoded` are kept, then the second
        // encode() replaces the notes with those of `asked`. Swapped, the commands would be
        // checked against their own calls.
        const Commands commands = encode({{{Concurrent}, encoded}});
        encode({{{Concurrent}, asked}});
        EXPECT_THAT(complaintAbout(commands), testing::HasSubstr(complaint));
    }
}

TEST_F(PassOrder, AFlushIsNotLostWhereTheGPUJumpsOverIt) {
    // If the condition fails, the GPU jumps over the first barrier and its flush. The second
    // barrier therefore has to flush as well, although a flush has already been encoded after the
    // write.
    check("a barrier in a block", {{{Concurrent}, [](Work& work) {
                                        work.repeat([&] {
                                            work.write(1);
                                            work.ifSo([&] { work.barrier(); });
                                            work.barrier();
                                            work.read(2);
                                        });
                                    }}});
    // The barrier is encoded after the write, but no way runs both. On the way through the write
    // the texture is still unflushed at the end of the block, so the barrier behind it has to
    // flush.
    check("a write on one way, a barrier on the other", {{{Concurrent}, [](Work& work) {
                                                              work.ifSo([&] { work.write(1); },
                                                                        [&] { work.barrier(); });
                                                              work.barrier();
                                                              work.read(2);
                                                          }}});
    // The write comes last in the body, so the first barrier has nothing to flush in round one but
    // must flush for round two. While that barrier is being encoded, the write has not been seen
    // yet.
    check("the second round", {{{Concurrent}, [](Work& work) {
                                    work.whileSo([&] {
                                        work.barrier();
                                        work.read(2);
                                        work.barrier();
                                        work.write(1);
                                    });
                                }}});
    // No barrier is called here: waiting for lane 0, which holds the write, has to bring the flush
    // before the read.
    check("lanes", {{{Concurrent}, [](Work& work) {
                         work.beginVirtualSubstream();
                         work.write(1);
                         work.nextVirtualSubstream();
                         work.waitForVirtualSubstream(0);
                         work.read(2);
                         work.endVirtualSubstream();
                     }}});
}

TEST_F(PassOrder, IndirectCommandsAreNotPreparedWhileTheyRun) {
    // Whether the commands have already run with `first` depends on the condition. Running them
    // with `second` behind the block has to be right on both ways.
    check("in a block", {{{Concurrent}, [&](Work& work) {
                              work.ifSo([&] { work.execute(first); });
                              work.execute(second);
                          }}});
    // The ranges overlap: {0, 4} covers commands 0 to 3 and {2, 4} covers 2 to 5, so 2 and 3 are
    // in both. On the other way the range is known only to the GPU.
    check("two ranges", {{{Concurrent}, [&](Work& work) {
                              work.ifSo([&] { work.execute(first, {0, 4}); },
                                        [&] { work.executeFromBuffer(first, commands); });
                              work.execute(first, {2, 4});
                          }}});
    // In round one the commands last ran with `first`, in later rounds with `second`, though the
    // body is encoded only once.
    check("a loop between", {{{Concurrent}, [&](Work& work) {
                                  work.ifSo([&] {
                                      work.execute(first);
                                      work.repeat([&] { work.execute(second); });
                                  });
                              }}});
    // Serial order has to hold inside the section too, so the commands stand between dispatches 1
    // and 2.
    check("in a section", {{{Serial}, [&](Work& work) {
                                work.beginVirtualSubstream();
                                work.dispatch(1);
                                work.execute(first);
                                work.dispatch(2);
                                work.endVirtualSubstream();
                            }}});
}

TEST_F(PassOrder, ProgressIsCountedOnEveryWay) {
    // The value 7 is signalled anew in each round. In round two a signal of 7 from round one
    // already lies behind, yet dispatch 2 still has to wait for dispatch 1 of its own round.
    check("a loop", {{kSubstreams, [](Work& work) {
                          work.repeat([&] {
                              work.setSubstream(0);
                              work.dispatch(1);
                              work.signalProgress(7);
                              work.setSubstream(1);
                              work.waitForProgress(7);
                              work.dispatch(2);
                          });
                      }}});
    check("a section that is jumped over", {{kSubstreams, [](Work& work) {
                                                 work.repeat([&] {
                                                     work.dispatch(1);
                                                     work.signalProgress(7);
                                                     // The section lies between the signal and the wait,
                                                     // and the GPU may jump over it. Whatever the section
                                                     // adds to the count of progress must not upset the
                                                     // wait on either way.
                                                     work.ifSo([&] {
                                                         work.beginVirtualSubstream();
                                                         work.dispatch(3);
                                                         work.endVirtualSubstream();
                                                     });
                                                     work.setSubstream(1);
                                                     work.waitForProgress(7);
                                                     work.dispatch(2);
                                                 });
                                             }}});
    check("many signals", {{kSubstreams, [](Work& work) {
                                work.repeat([&] {
                                    // These loops run while encoding, so they leave 250 separate
                                    // signals and 10 more in the block. Counting the signal of
                                    // 300, a round makes 251 or 261 signals, depending on the
                                    // condition, and the wait has to fit both.
                                    for (uint32_t value = 0; value < 250; ++value) {
                                        work.signalProgress(value);
                                    }
                                    work.ifSo([&] {
                                        for (uint32_t value = 0; value < 10; ++value) {
                                            work.signalProgress(value);
                                        }
                                    });
                                    work.dispatch(1);
                                    work.signalProgress(300);
                                    work.setSubstream(1);
                                    work.waitForProgress(300);
                                    work.dispatch(2);
                                });
                            }}});
}

TEST_F(PassOrder, EachSubstreamHasItsOwnWork) {
    // The barrier on substream 1 comes between the write and the barrier on substream 0. It must
    // not count as the flush for substream 0, whose own barrier still has to flush before the
    // read.
    check("a flush for each", {{kSubstreams, [](Work& work) {
                                    work.setSubstream(0);
                                    work.write(1);
                                    work.setSubstream(1);
                                    work.barrier();
                                    work.setSubstream(0);
                                    work.barrier();
                                    work.read(2);
                                }}});
    // The reader is on the other substream and calls no barrier, so the flush has to come with the
    // signal and the wait.
    check("a flush for whoever waits", {{kSubstreams, [](Work& work) {
                                             work.write(1);
                                             work.signalProgress(7);
                                             work.setSubstream(1);
                                             work.waitForProgress(7);
                                             work.read(2);
                                         }}});
    // Work is encoded while no substream is selected, and its signal must still reach substream 1.
    // A second signal leads back to substream 0, so dispatches 1, 2 and 3 form a chain.
    check("a signal from none", {{kSubstreams, [](Work& work) {
                                      work.setSubstream(CDM::kDeselectSubstream);
                                      work->dispatchFlushInvalidate();
                                      work.write(1);
                                      work.signalProgress(7);
                                      work.setSubstream(1);
                                      work.waitForProgress(7);
                                      work.read(2);
                                      work.signalProgress(8);
                                      work.setSubstream(0);
                                      work.waitForProgress(8);
                                      work.dispatch(3);
                                  }}});
    // The ranges do not overlap: commands 0 to 3 run on one substream and 4 to 7 on the other,
    // with no wait between them.
    check("commands on both", {{kSubstreams, [&](Work& work) {
                                    work.setSubstream(0);
                                    work.execute(first, {0, 4});
                                    work.setSubstream(1);
                                    work.execute(first, {4, 4});
                                }}});
    // Both substreams run commands 0 to 3, but with different pipelines.
    check("the same commands on both", {{kSubstreams, [&](Work& work) {
                                             work.setSubstream(0);
                                             work.execute(first);
                                             work.setSubstream(1);
                                             work.barrier();
                                             work.execute(second);
                                         }}});
    // The second execution takes its range from a buffer that the GPU reads, and that must not
    // happen before the wait for 7. Fresh commands keep it apart from the execution before the
    // wait.
    check("a range that is awaited", {{kSubstreams, [&](Work& work) {
                                           work.setSubstream(1);
                                           work.dispatch(1);
                                           work.signalProgress(7);
                                           work.setSubstream(0);
                                           work.execute(first);
                                           work.waitForProgress(7);
                                           work.executeFromBuffer(first, newCommands());
                                       }}});
    // The flush is encoded ahead of dispatch 1. If the wait were met by it instead of the signal
    // behind the dispatch, dispatch 2 could overtake dispatch 1.
    check("a word that looks like a signal", {{kSubstreams, [](Work& work) {
                                                   work->dispatchFlushInvalidate();
                                                   work.dispatch(1);
                                                   work.signalProgress(7);
                                                   work.setSubstream(1);
                                                   work.waitForProgress(7);
                                                   work.dispatch(2);
                                               }}});
}

TEST_F(PassOrder, IndirectSizesAreReadBehindWhatTheyWaitFor) {
    // Signal and wait are on the same stream here. The sizes at 128 belong behind the wait for 7,
    // so they may be read only after dispatch 1, while those at 64 wait for nothing.
    const Body body = [](Work& work) {
        work.dispatchIndirectly(64);
        work.dispatch(1);
        work.signalProgress(7);
        work.waitForProgress(7);
        work.dispatchIndirectly(128);
    };
    check("progress", {{{Concurrent}, body}});
    // The dispatch has to wait only on the way through the barrier, but its sizes are encoded once
    // for both ways.
    check("a barrier that may be jumped over", {{{Concurrent}, [](Work& work) {
                                                     work.ifSo([&] { work.barrier(); });
                                                     work.dispatchIndirectly(64);
                                                 }}});
    check("progress in a section", {{{Concurrent}, [&](Work& work) {
                                         work.beginVirtualSubstream();
                                         work.dispatch(2);
                                         body(work);
                                         // nextVirtualSubstream() returns the index of the lane it
                                         // opens, so less one is the lane just left. Here it opens
                                         // lane 1 and waits for lane 0, which holds the calls of
                                         // `body`.
                                         work.waitForVirtualSubstream(work.nextVirtualSubstream() - 1);
                                         work.dispatchIndirectly(192);
                                         work.endVirtualSubstream();
                                         work.dispatchIndirectly(256);
                                     }}});
}

TEST_F(PassOrder, BlocksHaveTheirPlaceInASection) {
    // Runs the cases in each of the three modes that check() tells apart in its messages.
    for (const NYQComputePassDescriptor& pass : {NYQComputePassDescriptor{Serial}, {Concurrent}, kSubstreams}) {
        check("a block", {{pass, [](Work& work) {
                               work.beginVirtualSubstream();
                               work.dispatch(1);
                               work.ifSo([&] { work.dispatch(2); });
                               work.dispatch(3);
                               work.endVirtualSubstream();
                           }}});
        check("lanes in a loop", {{pass, [](Work& work) {
                                       work.beginVirtualSubstream();
                                       work.dispatch(1);
                                       work.repeat([&] {
                                           work.dispatch(2);
                                           // Encoded once, so the lane's index is the same number
                                           // in each round of the GPU's loop.
                                           const uint32_t lane = work.nextVirtualSubstream();
                                           work.setSubstream(1);
                                           work.dispatch(3);
                                           work.waitForVirtualSubstream(lane - 1);
                                           work.dispatch(4);
                                       });
                                       work.waitForVirtualSubstream(work.nextVirtualSubstream() - 1);
                                       work.dispatch(5);
                                       work.endVirtualSubstream();
                                       work.dispatch(6);
                                   }}});
        // The section begins inside the block and ends outside it, so the GPU may reach the end
        // without having passed the beginning. Dispatch 2 runs on both ways, dispatch 1 on one.
        check("a section begun in a block", {{pass, [](Work& work) {
                                                  work.ifSo([&] {
                                                      work.beginVirtualSubstream();
                                                      work.dispatch(1);
                                                  });
                                                  work.dispatch(2);
                                                  work.endVirtualSubstream();
                                                  work.dispatch(3);
                                              }}});
    }
}

/// Serial and concurrent encoders follow in any order, and the memory reaches their kernels in any way.
TEST_F(PassOrder, EncodersThatShareMemoryWaitForEachOther) {
    // With only three buffers for all encoders, different encoders often touch the same one, which
    // is what makes them wait for each other.
    const std::array buffers{newBuffer(), newBuffer(), newBuffer()};
    for (const uint32_t seed : test::walkSeeds(1, 200)) {
        test::Dice dice(seed);
        // Counts on through all encoders of a seed, so the keys stay unique in the whole command
        // buffer. The bodies capture it and the dice by reference and run inside encode(), while
        // both are still alive.
        uint32_t number = 0;
        std::vector<Encoder> encoders(dice.between(2, 5));
        for (auto& [pass, body] : encoders) {
            pass.dispatchType = dice.flip() ? Concurrent : Serial;
            body = [&](Work& work) {
                for (uint32_t count = dice.upTo(8); count > 0; --count) {
                    NYQBuffer* buffer = dice.pickFrom(buffers);
                    // A declared buffer stays in the notes of this encoder's later dispatches too,
                    // whatever they do themselves. store() lists no use of its own because its
                    // kernel reaches the texture through a handle, so the texture is declared as
                    // written just before it.
                    dice.choose([&] { work.use(++number, buffer, true); }, [&] { work.use(++number, buffer, false); },
                                [&] { work.dispatchIndirectly(buffer, 16 * ++number); },
                                [&] { work.declare(buffer, dice.flip()), work.dispatch(++number); },
                                [&] { dice.flip() ? work.read(++number) : work.write(++number); },
                                [&] { work.declare(texture, true), work.store(++number); },
                                [&] { dice.flip() ? work.barrier() : work.memoryBarrierWithResources({}); });
                }
            };
        }
        // Stops at the first seed that fails; the seed in the message is enough to draw the same
        // encoders again.
        ASSERT_EQ(complaintAbout(encode(encoders)), "") << "seed " << seed;
    }
}

/// Lanes, blocks, substreams and progress within each other.
TEST_F(PassOrder, AnyLaneWaitsForWhatItIsTold) {
    for (const uint32_t seed : test::walkSeeds(1, 100)) {
        test::Dice dice(seed);
        const NYQComputePassDescriptor pass =
            dice.pick<NYQComputePassDescriptor>({{Serial}, {Concurrent}, kSubstreams});
        uint32_t number = 0, progress = 0;
        // Keeps sections from being opened within each other. A plain flag is enough because the
        // bodies of blocks and lanes run immediately while encoding.
        bool isInSection = false;
        // Draws one to three steps and may call itself through `inner`. Sections and blocks are
        // opened only at depths 0 and 1, which ends the recursion: a block at depth 0 may hold a
        // section at depth 1, whose lanes at depth 2 get neither.
        const std::function<void(Work&, uint32_t)> steps = [&](Work& work, uint32_t depth) {
            const auto inner = [&] { steps(work, depth + 1); };
            // Only a pass with substreams may switch; in the others the call does nothing and
            // draws no number.
            const auto switchSubstream = [&] { pass.substreamCount != 0 ? work.setSubstream(dice.below(2)) : void(); };
            const auto lanes = [&] {
                isInSection = true;
                work.beginVirtualSubstream();
                for (uint32_t count = dice.between(2, 6); count > 0; --count) {
                    inner();
                    const uint32_t lane = work.nextVirtualSubstream();
                    switchSubstream();
                    // The new lane's index is at least 1, so below(lane) always names an earlier
                    // lane, never the lane itself. One time in four the lane waits for none and
                    // may overlap the others.
                    dice.oneIn(4) ? void() : work.waitForVirtualSubstream(dice.below(lane));
                }
                // Fills the lane opened last, so two switches give three lanes with steps in them.
                inner();
                work.endVirtualSubstream();
                isInSection = false;
            };
            for (uint32_t count = dice.between(1, 3); count > 0; --count) {
                dice.choose([&] { work.dispatch(++number); }, [&] { work.dispatch(++number); },
                            [&] { dice.flip() ? work.read(++number) : work.write(++number); },
                            [&] { dice.flip() ? work.barrier() : work.dispatchIndirectly(16 * ++number); },
                            [&] { dice.flip() ? work->insertSplit() : work.dispatch(++number); },
                            [&] { depth > 1 || isInSection ? work.dispatch(++number) : lanes(); },
                            [&] { depth > 1 || isInSection ? work.dispatch(++number) : lanes(); },
                            [&] {
                                depth > 1 || !dice.oneIn(4) ? work.dispatch(++number)
                                : dice.flip()               ? work.repeat(inner)
                                                            : work.ifSo(inner);
                            },
                            [&] {
                                // The value is raised before the draw, so the range from 1 to
                                // `progress` is never empty and the awaited signal has already
                                // been encoded. It may be an older one, or lie in a block that the
                                // GPU jumps over.
                                work.signalProgress(++progress);
                                switchSubstream();
                                work.waitForProgress(dice.between(1, progress));
                            });
            }
        };
        ASSERT_EQ(complaintAbout(encode({{pass, [&](Work& work) { steps(work, 0); }}})), "") << "seed " << seed;
    }
}

// The dispatches share no noted resource, so only the queue barrier makes dispatch 2 wait for
// dispatch 1 of the encoder before it. The split comes after dispatch 2 and must not cost the pass
// the barrier at its start.
TEST_F(PassOrder, ASplitKeepsTheBarrierBeforeTheEncoder) {
    check("a split", {{{Concurrent}, [](Work& work) { work.dispatch(1); }},
                      {{Concurrent}, [](Work& work) {
                           work.barrierAfterQueueStages(NYQStageDispatch, NYQStageDispatch);
                           work.dispatch(2);
                           work->insertSplit();
                       }}});
}

}  // namespace
}  // namespace ZQV
