/*
 * Writes compute command streams by hand into a small word array, maps that array at a GPU address
 * and decodes it. One test follows a loop around a call, and the other expects a decode error for
 * streams that cannot run. A test fills the array first and then calls decode, which adds the
 * terminator itself.
 */
#include "tests/support/compute_stream_decoder.h"

#include <gtest/gtest.h>

namespace ZQV::CDM {
namespace {

using test::ComputeStep;

/// A command that lists one buffer, in which a test writes a stream by hand.
class ComputeStreamDecoder : public testing::Test {
protected:
    static constexpr GpuAddress kBase = 0x1200000000;
    static constexpr size_t kCounter = 60;
    static constexpr size_t kList = 40;

    static GpuAddress addressOf(size_t word) { return kBase + 4 * word; }

    uint32_t* launch(uint32_t* out, GpuAddress program = kBase) {
        return writeLaunch(out, {}, {.stateLoadProgram = program});
    }

    // Overwrites the word at end with the terminator, so end must lie inside the array. The memory
    // entry points at the array itself, so a player can change words that later commands read.
    test::ComputeSteps decode(uint32_t* end, const test::LaunchPlayer& player = {}) {
        *end = kTerminateWord;
        struct {
            SegmentHead head{};
            ZQVComputeCommandRec record{};
        } segment;
        segment.record.controlStream = kBase;
        segment.record.controlStreamEnd = addressOf(static_cast<size_t>(end - words));

        TravikSubmission submission;
        submission.segments.emplace_back().resources = {{1, 1}};
        submission.memory = {{kBase, sizeof words, reinterpret_cast<uint8_t*>(words), 1, nullptr}};
        const std::span bytes(reinterpret_cast<const uint8_t*>(&segment), sizeof segment);
        return test::decodeComputeStream({submission, submission.segments[0], bytes}, player);
    }

    uint32_t words[64]{};
};

TEST_F(ComputeStreamDecoder, RunsALoopAroundACall) {
    *launch(words + kList) = kReturnWord;
    uint32_t* out = writeJumpUnless(words, eZQVCompareFunction::Less, addressOf(kCounter), 3);
    out = writeJump(writeCall(out, addressOf(kList)), kBase);
    EXPECT_THROW(decode(out), test::DecodeError);

    patchLink(words, addressOf(static_cast<size_t>(out - words)));
    EXPECT_EQ(test::launchesOf(decode(out)).size(), 1u);
    // The counter rises from 0 once per launch: passes at 0, 1 and 2 launch, and at 3 the jump
    // leaves for the terminator.
    EXPECT_EQ(test::launchesOf(decode(out, [&](const ComputeStep&) { ++words[kCounter]; })).size(), 3u);
}

TEST_F(ComputeStreamDecoder, RefusesWhatTheGpuCouldNotRun) {
    // Only 256 bytes are mapped, so this program address has no memory behind it.
    EXPECT_THROW(decode(launch(words, kBase + 4096)), test::DecodeError);
    // The last two are a return without a call and a terminator one word before the stated end.
    for (const uint32_t word : {0xE0000000, kReturnWord, kTerminateWord}) {
        words[0] = word;
        EXPECT_THROW(decode(words + 1), test::DecodeError);
    }
}

}  // namespace
}  // namespace ZQV::CDM
