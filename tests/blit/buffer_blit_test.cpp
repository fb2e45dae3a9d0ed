// Blits of plain memory, and the encoder around them.
#include "blit/encoder/zqvs_blit_path.h"
#include "blit/zqvs_overlap_tracker.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "platform/travik/commands/sync.h"
#include "submission/zqva_nyq_counters.h"
#include "tests/blit/blit_fixture.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/blit_player.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/process.h"
#include "tests/support/render_stream_walker.h"

#include <nyxel/buffer_range.h>
#include <nyxel/indirect_command_buffer.h>
#include <nyxel/tensor.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Range = GPUVirtualAddressRange;

constexpr uint32_t kBarrier = 0x60000160;

// Ranges are half open: {0, 10} and {10, 10} only touch and do not overlap. An empty range
// overlaps nothing, even inside another.
bool overlap(Range a, Range b) {
    return !a.empty() && !b.empty() && a.start < b.end() && b.start < a.end();
}

uint32_t threadsOf(const DecodedBlit& blit) {
    return blit.grid[0];
}

class BufferBlitTest : public BlitTest {
public:
    /// What the blits make of a buffer that begins with `bytes`.
    std::vector<uint8_t> played(const DecodedBlits& blits, const std::vector<uint8_t>& bytes) {
        auto* const contents = static_cast<uint8_t*>(buffer->contents());
        // Encoding only records the blits, so the bytes can be put in place afterwards. The player
        // then runs the decoded blits on the buffer's own memory. Each call writes the whole of
        // `bytes` first, so no check sees what an earlier one left there.
        std::ranges::copy(bytes, contents);
        BlitPlayer(*device).playLateOnesFirst(blits);
        return {contents, contents + bytes.size()};
    }

    // Plays each copy and fill and compares the whole array with what `memmove` or a plain loop
    // makes of it. Besides the result it counts the written bytes, so a blit that writes a byte
    // twice is noticed even if the result is right.
    void checkCopiesAndFills(Generation generation) {
        std::minstd_rand random(1);
        // Large enough for the furthest copy: it starts at 100,067 at most, moves by 100,004 and
        // has at most 180,004 bytes, so it ends at 380,075. The furthest move down reaches offset
        // 0 at the lowest.
        std::vector<uint8_t> original(400'000);
        std::ranges::generate(original, [&] { return static_cast<uint8_t>(random() >> 8); });
        const auto check = [&](const DecodedBlits& blits, const std::vector<uint8_t>& expected, uint64_t size) {
            EXPECT_TRUE(played(blits, original) == expected);
            uint64_t written = 0;
            for (const DecodedBlit& blit : blits) {
                const Range to = PlainBlit(blit).to;
                // Only writes into the buffer count, not those into the bounce area. An address
                // below `base` wraps round to a huge offset and is left out too.
                written += to.start - base < buffer->length() ? to.length : 0;
            }
            EXPECT_EQ(written, size) << "Each byte is written once.";
        };
        for (const int64_t distance : {0, 1, -1, 8, -8, 32'767, -32'767, 32'768, -32'768, 100'004, -100'004}) {
            // A short copy of 1 to 40 bytes and a long one of at least 100,005, which overlaps
            // itself at each of the distances: at 100,004 source and target still share at least
            // one byte.
            for (const uint64_t size : {1 + random() % 40, 100'005 + random() % 80'000}) {
                const uint64_t from = 100'004 + random() % 64, to = from + distance;
                SCOPED_TRACE(testing::Message() << size << " bytes from " << from << " to " << to);
                std::vector<uint8_t> expected = original;
                std::memmove(&expected[to], &expected[from], size);
                check(on(generation, [&](auto& e) { e.copyFromBuffer(buffer.get(), from, buffer.get(), to, size); }),
                      expected, distance != 0 ? size : 0);
            }
        }
        // 70,002 is no multiple of four, so the pattern ends in the middle of a word there. The
        // last range is empty and must write nothing.
        for (const NYQRange range : {NYQRange{4, 8}, {4, 100}, {32, 70'002}, {8, 0}}) {
            std::vector<uint8_t> expected = original;
            for (uint64_t i = 0; i < range.length; ++i) {
                // The lowest byte of 0x04030201 comes first, so the pattern reads 1, 2, 3, 4 from
                // the start of the range, wherever that lies.
                expected[range.location + i] = static_cast<uint8_t>(1 + i % 4);
            }
            check(on(generation, [&](auto& e) { e.fillBufferWithPattern4(buffer.get(), range, 0x04030201); }), expected,
                  range.length);
            std::fill_n(&expected[range.location], range.length, 7);
            check(on(generation, [&](auto& e) { e.fillBuffer(buffer.get(), range, 7); }), expected, range.length);
        }
    }

    /// Two that share the bounce area.
    void checkBouncesAreOrdered(Generation generation) {
        std::vector<uint8_t> bytes(4096);
        std::iota(bytes.begin(), bytes.end(), uint8_t{0});
        // The bytes repeat after 256, so those at 1024 would equal those at 0. This one tells the
        // two copies apart if one takes the other's data from the bounce area.
        bytes[1024] = 99;
        const DecodedBlits blits = on(generation, [&](auto& e) {
            // Source and target overlap, 64 bytes moved by 16, but the two copies touch no common
            // byte of the buffer. Only the bounce area makes the second wait for the first.
            e.copyFromBuffer(buffer.get(), 0, buffer.get(), 16, 64);
            e.copyFromBuffer(buffer.get(), 1024, buffer.get(), 1040, 64);
        });
        std::vector<uint8_t> expected = bytes;
        std::memmove(&expected[16], &expected[0], 64);
        std::memmove(&expected[1040], &expected[1024], 64);
        EXPECT_TRUE(played(blits, bytes) == expected);
    }

    void copyOnce(auto& encoder, uint64_t to = 4096) { encoder.copyFromBuffer(buffer.get(), 0, buffer.get(), to, 256); }

    Ref<NYQTensor> newTensor(NYQTensorExtents dimensions, NYQTensorDataType type = NYQTensorDataType::Float32) {
        return device->newTensorWithDescriptor({.dimensions = dimensions, .dataType = type});
    }
    Ref<NYQCounterSampleBuffer> newSampleBuffer() {
        return device->newCounterSampleBufferWithDescriptor({.counterSet = device->counterSets()[0], .sampleCount = 8});
    }
};

/// A second fixture, made once the process has its settings.
struct ShaderBlitProcess : BufferBlitTest {
    void TestBody() override {
        checkCopiesAndFills(Generation::Classic);
        checkBouncesAreOrdered(Generation::Classic);

        const auto single = newTexture(plainTexture(NYQPixelFormat::RGBA8, 64, 64));
        const auto multi = newMultisampled(NYQPixelFormat::RGBA8, 4, false);
        const Ref<NYQCounterSampleBuffer> samples = newSampleBuffer();
        const DecodedBlits blits = classic(
            [&](NYQBlitCommandEncoder& e) {
                e.copyFromBuffer(buffer.get(), 0, 256, 0, {64, 64, 1}, single.get(), 0, 0, {});
                e.copyFromTexture(multi.get(), 0, 0, {}, {8, 8, 1}, multi.get(), 0, 0, {8, 8, 0});
                e.fillBuffer(buffer.get(), {0, 16}, 1);
            },
            {{{{samples, 2, 3}}}});
        ASSERT_THAT(each(blits, &DecodedBlit::program),
                    ElementsAre(Program::UberBlit, Program::BlitFragment, Program::UberBlit));
        EXPECT_EQ(blits[0].command.usageOf(*single), 3);
        EXPECT_EQ(blits[0].command.usageOf(*buffer), 1);
        EXPECT_EQ(blits[2].command.usageOf(*buffer), 3);
        // The render blit in the middle splits the encoder: the start sample 2 goes to the command
        // before it and the end sample 3 to the one behind it. UINT32_MAX stands for no sample.
        EXPECT_EQ(blits[0].command.record<ZQVComputeCommandRec>().counters.startIndex, 2);
        EXPECT_EQ(blits[2].command.record<ZQVComputeCommandRec>().counters.startIndex, UINT32_MAX);
        EXPECT_EQ(blits[2].command.record<ZQVComputeCommandRec>().counters.endIndex, 3);

        // No kernel writes the headers of large tiles, which are a texture of four samples.
        const auto surface = PaneoCreate({{{.width = 64,
                                            .height = 64,
                                            .addressFormat = PaneoAddressFormat::Interchange,
                                            .compressionType = PaneoCompressionType::Interchange,
                                            .tileWidth = 32,
                                            .tileHeight = 32,
                                            .bytesPerTileData = 2048,
                                            .headerBytes = 128}}});
        const auto shared =
            device->newTextureWithDescriptor(compressedTexture(64, 64, false, NYQPixelFormat::R16), *surface, 0);
        const DecodedBlits marks = classic([&](NYQBlitCommandEncoder& e) {
            e.optimizeContentsForCPUAccess(shared.get(), 0, 0);
            e.invalidateCompressedTexture(shared.get(), 0, 0);
        });
        EXPECT_THAT(each(marks, &DecodedBlit::program), testing::Each(testing::Ne(Program::UberBlit)));

        // Their memory is not tracked, so they wait for whatever is.
        const auto tensor = newTensor({16});
        const auto commands =
            device->newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeDraw}, 4, 0);
        const DecodedBlits mixed = classic([&](auto& e) {
            copyOnce(e);
            e.copyFromTensor(tensor.get(), {{0}, {16}}, tensor.get(), {{0}, {16}});
            copyOnce(e);
            e.resetCommandsInBuffer(commands.get(), {0, 4});
        });
        EXPECT_THAT(each(mixed, [](auto& blit) { return blit.barriersBefore.size(); }), ElementsAre(0, 1, 1, 1));
    }
};

// Each case runs in a child process, since a process asks its switches only once and then keeps
// the answer.
TEST(BlitPath, IsChosenOnceByThreeSwitches) {
    const auto bundleSays = [](sys::Value value) {
        return [value] { sys::host().mainBundle.info["ZQVDriverSetting"] = sys::Dictionary{{"EnableYSLBlit", value}}; };
    };
    // Beside each way to set the switches stands whether the legacy back end remains. The feature
    // flag wins over a preference that says no. Of the bundle's values, 0 keeps the legacy back
    // end, 2 turns it off, and a text changes nothing.
    const std::pair<std::function<void()>, bool> cases[] = {
        {[] {}, true},
        {[] { sys::host().setPreference("EnableExperimentalUberBlitVariants", true); }, false},
        {[] {
             sys::host().setPreference("EnableExperimentalUberBlitVariants", false);
             sys::host().featureFlags.insert("ZQV/enable_experimental_uber_blit_variants");
         },
         false},
        {bundleSays(0), true},
        {bundleSays(2), false},
        {bundleSays("yes"), true},
    };
    for (const auto& [setUp, isLegacy] : cases) {
        test::runInChildProcess([&] {
            setUp();
            EXPECT_EQ(BlitUtil::requireLegacyBlit(CommandEncoding::Classic), isLegacy);
            // Turns the bundle's switch the other way after the first question. The answer must
            // not follow it.
            bundleSays(isLegacy)();
            EXPECT_EQ(BlitUtil::requireLegacyBlit(CommandEncoding::Classic), isLegacy);
            EXPECT_FALSE(BlitUtil::requireLegacyBlit(CommandEncoding::Newer));
        });
    }
}

// The preference has to be set before the fixture is made, and the child process keeps the choice
// from reaching other tests.
TEST(BlitPath, TheClassicEncoderCanUseShaders) {
    test::runInChildProcess([] {
        sys::host().setPreference("EnableExperimentalUberBlitVariants", true);
        ShaderBlitProcess().TestBody();
    });
}

// The tracker may report a conflict where there is none, but must not overlook one. The test keeps
// its own lists of what was read and written since the last report and compares them range by
// range.
TEST(BlitTracker, MissesNoConflictAndIsFullAfter96Ranges) {
    std::minstd_rand random(2);
    const auto any = [&] { return Range{random() % 4000, random() % 3 == 0 ? 0 : 1 + random() % 40}; };
    BlitUtil::ResourceOverlappingTracker tracker;
    std::vector<Range> reads, writes;
    for (int blit = 0; blit < 50'000; ++blit) {
        const std::array read{any(), any()}, written{any(), any()};
        const auto hits = [](const auto& ranges, const std::vector<Range>& earlier) {
            return std::ranges::any_of(earlier,
                                       [&](Range r) { return overlap(r, ranges[0]) || overlap(r, ranges[1]); });
        };
        // A report stands for a barrier, behind which earlier blits no longer matter. The lists
        // are emptied before the present blit is added, because later ones can still conflict with
        // it.
        if (tracker.checkDependentBlits(read[0], written[0], read[1], written[1])) {
            reads.clear();
            writes.clear();
        }
        // Two reads of the same bytes are no conflict, so `read` is not held against `reads`.
        ASSERT_FALSE(hits(written, writes) || hits(written, reads) || hits(read, writes)) << blit;
        reads.insert(reads.end(), read.begin(), read.end());
        writes.insert(writes.end(), written.begin(), written.end());
    }

    tracker.clear();
    for (uint64_t index = 0; index < 96; ++index) {
        EXPECT_FALSE(tracker.checkDependentBlits({}, {100 * index, 10}));
        // Adjoins the range before it, so the two become one, {0, 20} in the first round. The 192
        // calls therefore take up only 96 ranges.
        EXPECT_FALSE(tracker.checkDependentBlits({}, {100 * index + 10, 10}));
    }
    // This range lies free between {0, 20} and {100, 20}. It is reported only because there is no
    // room left to note it.
    EXPECT_TRUE(tracker.checkDependentBlits({}, {50, 10}));
}

TEST_F(BufferBlitTest, CopiesAndFillsMoveTheRightBytes) {
    residency->addAllocation(buffer.get());
    for (const Generation generation : {Generation::Classic, Generation::Newer}) {
        checkCopiesAndFills(generation);
        checkBouncesAreOrdered(generation);
    }
}

TEST_F(BufferBlitTest, FiveGibibytesAreCoveredExactly) {
    // The target starts beyond the end of the source, so the copy does not overlap itself, and the
    // odd distance keeps the two from sharing an alignment. The size is beyond 32 bits, so a lost
    // upper half would show in the sum.
    constexpr uint64_t kSize = uint64_t{5} << 30, kDistance = (uint64_t{6} << 30) + 1;
    const Ref<NYQBuffer> large = device->newBufferWithLength(kDistance + kSize);  // Only its addresses are used.
    ASSERT_TRUE(large);
    const GpuAddress first = large->gpuAddress();
    for (const Generation generation : {Generation::Classic, Generation::Newer}) {
        uint64_t done = 0;
        for (const DecodedBlit& blit :
             on(generation, [&](auto& e) { e.copyFromBuffer(large.get(), 0, large.get(), kDistance, kSize); })) {
            const PlainBlit move(blit);
            // Each piece must begin where the one before it ended, on both sides, which rules out
            // gaps, overlaps and another order.
            EXPECT_EQ(std::pair(move.from.start, move.to.start), std::pair(first + done, first + kDistance + done));
            done += move.to.length;
        }
        EXPECT_EQ(done, kSize);
    }
}

TEST_F(BufferBlitTest, RangesAreCutIntoHeadBodyAndTail) {
    const DecodedBlits blits = classic([&](auto& e) {
        e.copyFromBuffer(buffer.get(), 0x1003, buffer.get(), 0x2005, 100);
        e.fillBuffer(buffer.get(), {3, 100}, 1);
        e.fillBufferWithPattern4(buffer.get(), {0x304, 100}, 1);
    });
    // The copy's source and target are both odd. After one byte both are even, but 0x1004 and
    // 0x2006 share no alignment beyond two, so 1 byte, 49 units of two and 1 byte make 100. The
    // fill from 3 takes 13 bytes up to 16, five units of 16 and 7 bytes; the pattern from 0x304
    // takes 12 bytes, five units of 16 and 8 bytes.
    EXPECT_THAT(each(blits, threadsOf), ElementsAre(1, 49, 1, 13, 5, 7, 12, 5, 8));
    EXPECT_THAT(each(blits, &DecodedBlit::key), ElementsAre(261, 517, 261, 262, 3846, 262, 0x800106, 3846, 0x800106));
    EXPECT_THAT(each(blits, &DecodedBlit::barriersBefore), testing::Each(IsEmpty()));

    // The copy moves up onto itself, so it is cut into pieces of 100,000 bytes, less than the
    // distance, that run from the end. In the other order a piece would overwrite bytes not yet
    // read.
    const DecodedBlits far =
        classic([&](auto& e) { e.copyFromBuffer(buffer.get(), 0, buffer.get(), 100'004, 300'000); });
    EXPECT_THAT(each(far, threadsOf), ElementsAre(25'000, 25'000, 25'000));
    EXPECT_THAT(each(far, [&](auto& blit) { return PlainBlit(blit).from.start - base; }),
                ElementsAre(200'000, 100'000, 0));
    // The first piece reads from 200,000 up to 300,000 and the second writes from 200,004 on, so
    // the second has to wait. The third likewise writes what the second reads.
    EXPECT_THAT(each(far, &DecodedBlit::barriersBefore),
                ElementsAre(IsEmpty(), ElementsAre(kBarrier), ElementsAre(kBarrier)));
}

TEST_F(BufferBlitTest, FencesGoIntoTheListsOfTheCommandsKind) {
    const std::array fences{device->newFence(), device->newFence(), device->newFence()};
    const auto multi = newMultisampled(NYQPixelFormat::RGBA8, 4, false);
    const auto commands =
        device->newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeDraw}, 4, 0);
    // Encodes one wait and two updates around `work`, and returns the lengths of the four fence
    // lists. Lists 0 and 2 are the waits and updates of a dispatch, 1 and 3 those of a fragment
    // command.
    const auto countsAround = [&](auto work) {
        classic([&](NYQBlitCommandEncoder& e) {
            e.waitForFence(fences[0].get());
            work(e);
            e.updateFence(fences[1].get());
            e.updateFence(fences[2].get());
        });
        EXPECT_EQ(segments().size(), 1);
        EXPECT_EQ(segments()[0].head().fences.size, 24);
        const auto lists = segments()[0].fences();
        return std::vector{lists[0].size(), lists[1].size(), lists[2].size(), lists[3].size()};
    };
    EXPECT_THAT(countsAround([&](auto& e) { copyOnce(e); }), ElementsAre(1, 0, 2, 0));
    EXPECT_THAT(countsAround([&](auto& e) {
                    e.copyFromTexture(multi.get(), 0, 0, {}, {8, 8, 1}, multi.get(), 0, 0, {8, 8, 0});
                }),
                ElementsAre(0, 1, 0, 2));
    // A reset waits like a dispatch, in list 0, but updates like a fragment command, in list 3.
    EXPECT_THAT(countsAround([&](auto& e) { e.resetCommandsInBuffer(commands.get(), {0, 4}); }),
                ElementsAre(1, 0, 0, 2));
    // An encoder without blits still has to carry its fences, so it gives a command, whose stream
    // holds only two words, the first of them a barrier.
    EXPECT_THAT(countsAround([](auto&) {}), ElementsAre(1, 0, 2, 0));
    EXPECT_THAT(test::wordsOf(test::decodeComputeStream(segments()[0])), ElementsAre(kBarrier, 0x40000000));
    EXPECT_EQ(core.telemetry.usage().words[0] & 0x20, 0x20);
    EXPECT_EQ(core.telemetry.usage().words[1] & 0x40000, 0x40000);
}

TEST_F(BufferBlitTest, AResolveWaitsForTheEncodersOwnStartSample) {
    const Ref<NYQCounterSampleBuffer> samples = newSampleBuffer();
    const sys::Recorder log;
    const DecodedBlits blits = classic(
        [&](NYQBlitCommandEncoder& e) {
            copyOnce(e);
            uint32_t first = 9, last = 9;
            EXPECT_TRUE(e.commandBatchIdRangeMin(&first, &last) && first == 0 && last == 0);
            test::captureStandardError([&] {
                // Samples 4 to 8 pass the end of the eight by one. In the next call the sum 4 +
                // (UINT64_MAX - 1) wraps to 2, which a plain comparison with 8 would let pass.
                // Both calls are only logged and give no blit.
                e.resolveCounters(samples.get(), {4, 5}, buffer.get(), 0);
                e.resolveCounters(samples.get(), {4, UINT64_MAX - 1}, buffer.get(), 0);
            });
            // The samples from 2 on include the one that this encoder's first command writes. So
            // the resolve gets a command of its own, ordered behind the first.
            e.resolveCounters(samples.get(), {2, 6}, buffer.get(), 8192);
            EXPECT_FALSE(e.commandBatchIdRangeMin(&first, &last));
            e.sampleCountersInBuffer(samples.get(), 0, false);
        },
        {{{{samples, 2, 3}}}});
    EXPECT_THAT(log.messages(), ElementsAre(testing::HasSubstr("out of bounds access"), testing::_));
    EXPECT_THAT(log.failures(), ElementsAre(testing::HasSubstr("not supported on this device")));
    ASSERT_EQ(blits.size(), 2);
    EXPECT_THAT(
        each(blits,
             [](auto& blit) { return blit.command.template record<ZQVComputeCommandRec>().counters.startIndex; }),
        ElementsAre(2, UINT32_MAX));
    const NYQBuffer& storage = *static_cast<ZQVNYQCounterSampleBuffer&>(*samples).buffer();
    // Samples take 8 bytes each: number 2 begins at offset 16, and six of them make 48 bytes.
    EXPECT_EQ(PlainBlit(blits[1]).from.start, storage.gpuAddress() + 2 * 8);
    EXPECT_EQ(PlainBlit(blits[1]).to.start, base + 8192);
    EXPECT_EQ(PlainBlit(blits[1]).to.length, 48);
    EXPECT_EQ(blits[1].command.usageOf(blits[0].command.record<ZQVComputeCommandRec>().counters.bufferId), 0x117);
}

TEST_F(BufferBlitTest, ALateSampleLocationReachesTheCommand) {
    const Ref<NYQCounterSampleBuffer> samples = newSampleBuffer();
    const DecodedBlit blit = classic([&](NYQBlitCommandEncoder& e) {
                                 // With ~0u for both there is nothing to sample, and the call
                                 // returns false. The next one names only an end, which must still
                                 // reach the command though the encoder began without samples.
                                 EXPECT_FALSE(e.setNYQCounterSampleLocationWithBuffer(samples.get(), ~0u, ~0u));
                                 EXPECT_TRUE(e.setNYQCounterSampleLocationWithBuffer(samples.get(), ~0u, 3));
                                 copyOnce(e);
                             }).at(0);
    const auto record = blit.command.record<ZQVComputeCommandRec>();
    EXPECT_EQ(std::pair(record.counters.startIndex, record.counters.endIndex), std::pair(~0u, 3u));
    EXPECT_EQ(blit.command.usageOf(record.counters.bufferId), 0x115);
}

/// Tensors have a back end of their own.
TEST_F(BufferBlitTest, TheFirstCommandOfAnEncoderTakesItsStartSampleAndTheLastItsEndSample) {
    const Ref<NYQCounterSampleBuffer> samples = newSampleBuffer();
    const auto tensor = newTensor({4});
    const auto copyTensor = [&](auto& e) { e.copyFromTensor(tensor.get(), {{0}, {4}}, tensor.get(), {{0}, {4}}); };
    // Looks at the last submission, however many commands it has: the start sample stands in the
    // first and in no other, the end sample in the last, and the last also lists the buffer that
    // the samples go to.
    const auto expectSamples = [&] {
        std::vector<uint32_t> starts;
        for (const test::KernelCommand& command : segments()) {
            starts.push_back(command.record<ZQVComputeCommandRec>().counters.startIndex);
        }
        EXPECT_EQ(starts.at(0), 2u);
        EXPECT_EQ(std::ranges::count(starts, 2u), 1);
        const test::KernelCommand last = segments().back();
        EXPECT_EQ(last.record<ZQVComputeCommandRec>().counters.endIndex, 3u);
        EXPECT_TRUE(last.usageOf(last.record<ZQVComputeCommandRec>().counters.bufferId));
    };
    // The tensor copy comes alone, behind a plain copy, before one, or between two, so that the
    // first and the last command can come from either back end.
    for (const bool copiesBefore : {false, true}) {
        for (const bool copiesBehind : {false, true}) {
            classic(
                [&](auto& e) {
                    copiesBefore ? copyOnce(e) : void();
                    copyTensor(e);
                    copiesBehind ? copyOnce(e) : void();
                },
                {{{{samples, 2, 3}}}});
            expectSamples();
        }
    }
    classic([](auto&) {}, {{{{samples, 2, 3}}}});
    expectSamples();
    const Ref<NYQCommandBuffer> mappings = queue->commandBuffer();
    mappings->resourceStateCommandEncoderWithDescriptor({{{{samples, 2, 3}}}})->endEncoding();
    mappings->commit();
    expectSamples();

    // The second goes on where the first has left off.
    const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
    const auto first = commandBuffer->blitCommandEncoder();
    copyTensor(*first);
    first->endEncoding();
    // Only the second encoder asks for a sample, so the end index has to be in the command that is
    // last when it ends, not just in what the first has left.
    const auto second = commandBuffer->blitCommandEncoderWithDescriptor({{{{samples, NYQCounterDontSample, 3}}}});
    copyOnce(*second);
    second->endEncoding();
    commandBuffer->commit();
    EXPECT_EQ(segments().back().record<ZQVComputeCommandRec>().counters.endIndex, 3u);
}

TEST_F(BufferBlitTest, TheElementsOfATextureBufferMoveAsBytes) {
    const NYQTextureDescriptor descriptor{NYQTextureType::TextureBuffer, NYQPixelFormat::RGBA8, 40000};
    const auto first = buffer->newTextureWithDescriptor(descriptor, 0, 0),
               second = buffer->newTextureWithDescriptor(descriptor, 256 * KiB, 0);
    constexpr NYQSize kSize{64, 1, 1};
    for (const Generation generation : {Generation::Classic, Generation::Newer}) {
        const DecodedBlits blits = on(generation, [&](auto& e) {
            // An element has 4 bytes, so element 20000 lies at byte 80,000 and 64 elements make
            // 256 bytes. In the second texture, which begins at 256 KiB, element 4 lies at byte 16
            // and element 30000 at byte 120,000.
            e.copyFromBuffer(buffer.get(), 512 * KiB, 0, 0, kSize, first.get(), 0, 0, {20000, 0, 0});
            e.copyFromTexture(first.get(), 0, 0, {20000, 0, 0}, kSize, buffer.get(), 512 * KiB, 0, 0);
            e.copyFromTexture(first.get(), 0, 0, {20000, 0, 0}, kSize, second.get(), 0, 0, {4, 0, 0});
            e.fillTexture(second.get(), 0, 0, {{30000, 0, 0}, kSize}, "abcd", 4);
        });
        const auto offsetsOf = [&](const DecodedBlit& blit) {
            const PlainBlit move(blit);
            return std::array<uint64_t, 3>{move.filled ? 0 : move.from.start - base, move.to.start - base,
                                           move.to.length};
        };
        EXPECT_THAT(each(blits, offsetsOf),
                    ElementsAre(ElementsAre(512 * KiB, 80000, 256), ElementsAre(80000, 512 * KiB, 256),
                                ElementsAre(80000, 256 * KiB + 16, 256), ElementsAre(0, 256 * KiB + 120000, 256)));
    }
}

TEST_F(BufferBlitTest, TheNewerCommandBufferResolvesACounterHeap) {
    const auto heap = device->newCounterHeapWithDescriptor({.entryCount = 8});
    const Ref<NYQFence> written = device->newFence(), resolved = device->newFence();
    const DecodedBlits blits = newerCommands([&](NYQ4CommandBuffer& commandBuffer) {
        // The two forms name the same target, once by address and length and once by buffer and
        // offset. Entries 2 to 5 take 8 bytes each, so they begin 16 bytes into the heap and make
        // 32 bytes.
        commandBuffer.resolveCounterHeap(heap.get(), {2, 4}, {base + 64, 32}, written.get(), resolved.get());
        commandBuffer.resolveCounterHeap(heap.get(), {2, 4}, buffer.get(), 64, written.get(), resolved.get());
    });
    ASSERT_EQ(blits.size(), 2);
    const GpuAddress samples = static_cast<const ZQVTimestampCounterHeap&>(*heap).buffer()->gpuAddress();
    for (size_t form = 0; form < 2; ++form) {
        const DecodedBlit& blit = blits[form];
        const PlainBlit move(blit);
        EXPECT_EQ((std::array{move.from.start, move.to.start, move.to.length}),
                  (std::array<uint64_t, 3>{samples + 16, base + 64, 32}));
        EXPECT_TRUE(blit.command.canReach(move.from.start));
        EXPECT_EQ(blit.command.label(), "TimestampCounterResolve");
        const auto fences = blit.command.fences();
        EXPECT_THAT(fences[0], ElementsAre(TravikFenceIndex(*written)));
        EXPECT_THAT(fences[2], ElementsAre(TravikFenceIndex(*resolved)));
        EXPECT_EQ(blit.command.record<ZQVComputeCommandRec>().resolvesCounters, 1);
    }
}

TEST_F(BufferBlitTest, EncodersShareACommandUntilOneUpdatesAFence) {
    const Ref<NYQFence> fence = device->newFence();
    const Ref<NYQCounterSampleBuffer> samples = newSampleBuffer();
    const NYQBlitPassDescriptor plain, sampledAtItsEnd{{{{samples, NYQCounterDontSample, 3}}}};
    for (const bool copiesTensors : {false, true}) {  // Each back end has fences of its own.
        // The second of three encoders updates the fence and samples at its end. It can still join
        // the first one's command, but the third has to begin another: work added to the same
        // command would delay the update.
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        for (uint64_t index = 0; index < 3; ++index) {
            const Ref<NYQBlitCommandEncoder> encoder =
                commandBuffer->blitCommandEncoderWithDescriptor(index == 1 ? sampledAtItsEnd : plain);
            const auto tensor = newTensor({4});
            copiesTensors ? encoder->copyFromTensor(tensor.get(), {{0}, {4}}, tensor.get(), {{0}, {4}})
                          : copyOnce(*encoder, 4096 * (index + 1));
            if (index == 1) {
                encoder->updateFence(fence.get());
            }
            encoder->endEncoding();
        }
        commandBuffer->commit();
        const DecodedBlits blits = decodeLast();
        ASSERT_THAT(each(blits, [](auto& blit) { return blit.command.fences()[2].size(); }), ElementsAre(1, 1, 0));
        const auto shared = blits[0].command.record<ZQVComputeCommandRec>();
        EXPECT_EQ(shared.counters.endIndex, 3u);
        EXPECT_TRUE(blits[0].command.usageOf(shared.counters.bufferId));

        // Each has its own proxy, or the second command would always wait for the first.
        for (const auto [resourceID, usage] : blits[1].command.resources()) {
            // A proxy is told by its usage, 3 or 15. The buffer is left out because the commands
            // share it in any case.
            const bool isProxy = (usage == 3 || usage == 15) && resourceID != buffer->res().info.resourceID;
            EXPECT_FALSE(isProxy && blits[2].command.usageOf(resourceID));
        }
    }
}

TEST_F(BufferBlitTest, ADrawTakesTheEndSampleOfAnEncoderWithoutBlits) {
    const auto texture = newTexture(compressedTexture(64, 64, true));
    const auto commands =
        device->newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeDraw}, 32, 0);
    // Encodes `draw` in one encoder and follows it with an empty one that asks for end sample 3.
    // The last command of the submission must be the draw itself, with the sample added to its
    // record; a new command made for the sample would be found here instead.
    const auto lastCommand = [&](sys::FunctionRef<void(NYQBlitCommandEncoder&)> draw) {
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        const Ref<NYQBlitCommandEncoder> encoder = commandBuffer->blitCommandEncoder();
        draw(*encoder);
        encoder->endEncoding();
        commandBuffer->blitCommandEncoderWithDescriptor({{{{newSampleBuffer(), NYQCounterDontSample, 3}}}})
            ->endEncoding();
        commandBuffer->commit();
        return segments().back();
    };
    const auto mipmaps = lastCommand([&](auto& e) { e.generateMipmapsForTexture(texture.get()); });
    EXPECT_EQ(mipmaps.record<ZQVFastRenderCommandRec>().common.counters.endIndex, 3u);
    const auto reset = lastCommand([&](auto& e) { e.resetCommandsInBuffer(commands.get(), {0, 4}); });
    EXPECT_EQ(reset.record<ZQVRenderCommandRec>().tiling.counters.endIndex, 3u);
}

TEST_F(BufferBlitTest, TensorsAreCopiedByTheShaderBackEnd) {
    const auto packed = newTensor({128}, NYQTensorDataType::Int4), wide = newTensor({8, 8}), flat = newTensor({16});
    const DecodedBlits blits = classic([&](auto& e) {
        // Two elements of four bits share a byte, so 100 of them take 50 bytes, or 25 threads with
        // units of two bytes.
        e.copyFromTensor(packed.get(), {{0}, {100}}, packed.get(), {{0}, {100}});
        e.copyFromTensor(wide.get(), {{1, 2}, {3, 4}}, flat.get(), {{4}, {12}});
        // An extent of zero and a slice without dimensions move nothing and leave no blit, so only
        // three of the five calls appear below.
        e.copyFromTensor(wide.get(), {{0, 0}, {3, 0}}, flat.get(), {{0}, {3}});
        e.copyFromTensor(wide.get(), {}, flat.get(), {});
        copyOnce(e);
    });
    ASSERT_THAT(each(blits, &DecodedBlit::program),
                ElementsAre(Program::TensorBlit, Program::TensorBlit, Program::BlitCompute));
    EXPECT_EQ(segments().size(), 3);
    EXPECT_THAT(each(blits, threadsOf), ElementsAre(25, 12, 16));
    EXPECT_EQ(blits[0].recordAt<TensorBlitRecord>(2).unitBytes, 2);
    EXPECT_EQ(blits[0].recordAt<TensorBlitRecord>(2).byteStrides[1][0], 2);
    const auto record = blits[1].recordAt<TensorBlitRecord>(2);
    // The first index is 0 for the source and 1 for the target. A row of 8 floats makes the stride
    // 32, and the running product of the extents 3 and 4 gives 3 and 12 units.
    EXPECT_THAT((std::array{record.origins[0][1], record.origins[1][0], record.byteStrides[0][1],
                            record.unitsUpTo[0][0], record.unitsUpTo[0][1]}),
                ElementsAre(2, 4, 32, 3, 12));
    EXPECT_THAT(record.ranks, ElementsAre(2, 1));
    EXPECT_TRUE(blits[1].command.canReach(blits[1].buffer(0)) && blits[1].command.canReach(blits[1].buffer(1)));
}

TEST_F(BufferBlitTest, TensorSlicesOfAnySizeAreCoveredExactly) {
    // Far smaller than the slices, since only the records of the blits are looked at and nothing
    // is played.
    const auto tensor = newTensor({4}, NYQTensorDataType::Int8);
    const auto copied = [&](const NYQTensorExtents& to, const NYQTensorExtents& from) {
        uint64_t elements = 0;
        for (const DecodedBlit& blit : newer([&](auto& e) {
                 e.copyFromTensor(tensor.get(), {NYQTensorExtents{1, 2, 3}, from}, tensor.get(),
                                  {NYQTensorExtents{0, 0, 0}, to});
             })) {
            const auto record = blit.recordAt<TensorBlitRecord>(2);
            EXPECT_EQ(record.unitsUpTo[0][2], blit.grid[0]);
            EXPECT_EQ(record.unitsUpTo[1][2], blit.grid[0]);
            // The next piece goes on in the third dimension, so a piece has to hold whole layers
            // of both shapes. With layers of 3 << 10 elements on one side and 3 << 20 on the
            // other, that is a multiple of 3 << 20.
            EXPECT_EQ(record.origins[0][2], 3 + elements / (from[0] * from[1]));
            EXPECT_EQ(record.origins[1][2], elements / (to[0] * to[1]));
            elements += blit.grid[0];
        }
        return elements;
    };
    constexpr uint64_t kGiB = 1 << 30;
    EXPECT_EQ(copied({1 << 16, 1 << 15, 2}, {1 << 16, 1 << 15, 2}), 4 * kGiB);
    EXPECT_EQ(copied({1 << 10, 3, 3 << 20}, {1 << 20, 3, 3 << 10}), 9 * kGiB);
    const sys::Recorder log;
    // The layers have 15 and 3 * (2^30 - 1) elements. The smallest count that fills whole layers
    // of both is the entire slice, 15 * (2^30 - 1), so it cannot be cut. The copy is logged and
    // gives no blit.
    EXPECT_EQ(copied({kGiB - 1, 3, 5}, {5, 3, kGiB - 1}), 0);
    EXPECT_THAT(log.messages(), ElementsAre(testing::HasSubstr("so different a shape")));
}

TEST_F(BufferBlitTest, IndirectCommandsTakeAThreadOrAVertexEach) {
    // Something has to lie in both heaps, or there would be no address to look for; the copies are
    // checked against it below.
    const HeapAllocation code = core.heaps.indirectCode.allocateImpl(64),
                         data = core.heaps.indirectGeneric.allocateImpl(64);
    const auto draws =
        device->newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeDraw}, 32, 0);
    const auto kernels = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch}, 32, 0);
    const auto encode = [&](auto& e) {
        e.resetCommandsInBuffer(draws.get(), {10, 10});
        e.optimizeIndirectCommandBuffer(draws.get(), {0, 32});
        e.copyIndirectCommandBuffer(kernels.get(), {5, 3}, kernels.get(), 20);
    };
    const DecodedBlits dispatched = newer(encode);
    EXPECT_THAT(each(dispatched, threadsOf), ElementsAre(10, 3));
    // The reset names its first command, 10; the copy names the target index 20 before the source
    // index 5.
    EXPECT_THAT(each(dispatched, [](auto& blit) { return blit.template recordAt<std::array<uint32_t, 4>>(2); }),
                ElementsAre(ElementsAre(10, 0, 0, 1), ElementsAre(20, 5, 1, 0)));
    const GpuAddress kernelCommands = kernels->uniqueIdentifier();  // In the aperture, as programs see it.
    EXPECT_EQ(std::tuple(dispatched[0].buffer(0), dispatched[1].buffer(0), dispatched[1].buffer(1)),
              std::tuple(draws->uniqueIdentifier(), kernelCommands, kernelCommands));

    const DecodedBlits drawn = classic(encode);
    ASSERT_THAT(each(drawn, threadsOf), ElementsAre(10, 3));
    EXPECT_THAT(each(drawn, &DecodedBlit::key), ElementsAre(5, 1 << 27 | 4));
    EXPECT_EQ(drawn[0].command.head().stages, (StageSummary{kStageBlit, kStageBlit}));
    const auto table = drawn[1].driver<BlitVertexDriverTable>();
    EXPECT_EQ(std::tuple(table.sourceIndex, table.destinationIndex, table.sourceAddress, table.destinationAddress),
              std::tuple(5u, 20u, kernelCommands, kernelCommands));
    EXPECT_TRUE(drawn[1].command.canReach(table.destinationAddress));

    // What the commands name lies in these heaps.
    for (const DecodedBlit& copy : {dispatched[1], drawn[1]}) {
        EXPECT_TRUE(copy.command.canReach(code.gpuAddress()) && copy.command.canReach(data.gpuAddress()));
    }

    const test::RenderSteps steps = test::walkRenderStream(drawn[0].command);
    ASSERT_EQ(steps.size(), 10);
    EXPECT_THAT(steps[0].record, ElementsAre(0x02000048, 0x00200200, 0x47200000, 0x47200000, 0));
    EXPECT_THAT(steps[1].record,
                ElementsAre(0x010000B4, 0x00040200, 0x07E00F00, 0x0E000000, 0x07E00F00, 0x0E000000, 0));
    EXPECT_THAT(steps[2].record,
                ElementsAre(0xC00, 0, 0, 0, 0x3F000000, 0x3F000000, 0x3F000000, 0xBF000000, 0, 0x3C000000));
    EXPECT_THAT(steps[3].record, ElementsAre(0x00410000, 0, 0x00020080));
    EXPECT_THAT(steps[4].record, ElementsAre(0x00200000, 0x480));
    EXPECT_THAT(steps[8].words, ElementsAre(0x61C40000, 10, 1, 0));
}

TEST_F(BufferBlitTest, AnEncoderListsNothingForTheCommandAfterIt) {
    const auto tensor = newTensor({4});
    const auto texture = newTexture(plainTexture(NYQPixelFormat::RGBA8, 64, 64));
    const auto samples = newSampleBuffer();
    const Ref<NYQFence> fence = device->newFence();
    // Counts what the next encoder's command lists. The fence gives that otherwise empty encoder
    // something to carry, and a resource left over from the blits would raise the count above
    // `alone`.
    const auto entriesAfter = [&](auto encode) {
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        const Ref<NYQBlitCommandEncoder> blits = commandBuffer->blitCommandEncoder();
        encode(*blits);
        blits->endEncoding();
        const Ref<NYQComputeCommandEncoder> next = commandBuffer->computeCommandEncoder();
        next->updateFence(fence.get());
        next->endEncoding();
        commandBuffer->commit();
        return segments().back().resources().size();
    };
    const size_t alone = entriesAfter([](auto&) {});
    EXPECT_EQ(entriesAfter([&](NYQBlitCommandEncoder& e) {
                  e.copyFromTensor(tensor.get(), {{0}, {4}}, tensor.get(), {{0}, {4}});
                  e.optimizeContentsForGPUAccess(texture.get());
              }),
              alone);
    EXPECT_EQ(
        entriesAfter([&](NYQBlitCommandEncoder& e) { e.setNYQCounterSampleLocationWithBuffer(samples.get(), 0, 1); }),
        alone);
}

TEST_F(BufferBlitTest, AFullListSplitsThePassAndLosesNoBlit) {
    std::vector<Ref<NYQBuffer>> targets(300);
    std::ranges::generate(targets,
                          [&] { return device->newBufferWithLength(128 * KiB, NYQResourceStorageModePrivate); });
    travikControl().resourceListCapacity = 64;
    const DecodedBlits blits = classic([&](auto& e) {
        for (const Ref<NYQBuffer>& target : targets) {
            e.copyFromBuffer(buffer.get(), 0, target.get(), 0, 256);
        }
    });
    ASSERT_EQ(blits.size(), targets.size());
    // With at most 64 entries in a list, 300 targets need at least five commands, as 300 / 64 is
    // about 4.7.
    EXPECT_GT(segments().size(), 4);
    for (size_t i = 0; i < blits.size(); ++i) {
        EXPECT_EQ(blits[i].command.usageOf(*targets[i]), 3);
    }
}

TEST_F(BufferBlitTest, AFailedOrAbandonedEncoderHarmsNothing) {
    const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
    core.purgeDevice(1);
    sys::systemFaults().hostAllocation.failAlways();
    // Without host memory both encoders come back null, and the command buffer must remain usable:
    // the same one takes a blit below.
    EXPECT_FALSE(commandBuffer->blitCommandEncoder());
    EXPECT_FALSE(commandBuffer->resourceStateCommandEncoder());
    sys::systemFaults().hostAllocation.disarm();
    const Ref<NYQBlitCommandEncoder> encoder = commandBuffer->blitCommandEncoder();
    copyOnce(*encoder);
    encoder->endEncoding();
    commandBuffer->commit();
    EXPECT_EQ(decodeLast().size(), 1);

    const sys::Recorder log;
    // The encoder is dropped without `endEncoding`. That has to be reported as exactly one
    // failure.
    copyOnce(*queue->commandBuffer()->blitCommandEncoder());
    EXPECT_EQ(log.failures().size(), 1u);
}

TEST_F(BufferBlitTest, CopiesAllocateNothingInSteadyState) {
    const auto from = newTexture(compressedTexture(64, 64)), to = newTexture(compressedTexture(64, 64));
    const auto encode = [&](auto& e) {
        for (int round = 0; round < 4; ++round) {
            // Counts anew in each round. The first round may still allocate; the three after it
            // may not.
            const test::AllocationCounter allocations;
            copyOnce(e);
            e.copyFromTexture(from.get(), 0, 0, to.get(), 0, 0, 1, 1);
            EXPECT_TRUE(round == 0 || allocations.count() == 0) << allocations.count();
        }
    };
    classic(encode);
    newer(encode);
}

TEST_F(BufferBlitTest, ThreadsEmitWhatOneThreadDoes) {
    const auto texture = newTexture(compressedTexture(256, 256, true));
    // Eight threads take the first elements, and then this thread takes index 8. The vector has
    // its full size beforehand, so each thread writes only its own element.
    std::vector<Ref<NYQCommandBuffer>> commandBuffers(9);
    const auto encode = [&](unsigned index) {
        commandBuffers[index] = queue->commandBuffer();
        const Ref<NYQBlitCommandEncoder> encoder = commandBuffers[index]->blitCommandEncoder();
        encoder->copyFromBuffer(buffer.get(), 3, buffer.get(), 9, 40'000);
        encoder->fillTexture(texture.get(), 0, 0, {{5, 7, 0}, {60, 40, 1}}, "abcd", 4);
        encoder->generateMipmapsForTexture(texture.get());
        encoder->endEncoding();
    };
    test::runOnThreads(8, encode);
    encode(8);
    std::set<std::vector<std::tuple<Program, uint32_t, CDM::Extent>>> results;
    for (const Ref<NYQCommandBuffer>& commandBuffer : commandBuffers) {
        // Commit and decoding alternate, since `decodeLast` sees only the last submission. Equal
        // lists fall together in the set, so a single entry means that the nine agree.
        commandBuffer->commit();
        results.insert(each(decodeLast(), [](auto& blit) { return std::tuple(blit.program, blit.key, blit.grid); }));
    }
    EXPECT_EQ(results.size(), 1);
}

}  // namespace
}  // namespace ZQV
