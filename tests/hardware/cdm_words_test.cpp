/*
 * Pins the exact words written to compute command streams, so a changed bit in an encoding shows
 * up as a failed comparison. Writers fill a small array through written(), which keeps what lies
 * before the end pointer they return. Two further tests check the multiply-and-shift division for
 * thread numbers and the sizes for context switches.
 */
#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/commands/zqvs_context_switch.h"
#include "hardware/zqvs_fast_division.h"

#include <gtest/gtest.h>

namespace ZQV::CDM {
namespace {

using Words = std::vector<uint32_t>;

template <class Writer>
Words written(Writer write) {
    // A writer must return the position after its last word and may write at most 16. The two
    // pointers form a range, so the array's unwritten rest is never read.
    uint32_t words[16];
    return {words, write(words)};
}

TEST(CdmWords, SingleWords) {
    using B = BarrierWord;
    EXPECT_EQ((Words{B::make(false), B::make(true), B::make(false, true), B::make(true, true)}),
              (Words{0x60000160, 0x60001560, 0x600201FE, 0x600215FE}));
    EXPECT_EQ((Words{B::kWaitFlushOnly, B::kFlushInvalidate, B::kTextureReinterpretation, B::kAfterCommandListWrites}),
              (Words{0x60000080, 0x60200060, 0x6000017C, 0x60000960}));
    // signal(0) is the same word as kFlushInvalidate above.
    EXPECT_EQ((Words{B::wait(1, 4), B::signal(0), B::kResetProgress}), (Words{0x60A80200, 0x60200060, 0x60000300}));
    EXPECT_EQ((Words{selectSubstreamWord(1), selectSubstreamWord(7), kTerminateWord, kReturnWord}),
              (Words{0xA0000002, 0xA0000000, 0x40000000, 0x80000000}));

    const auto make = LaunchDistributionWord::make;
    EXPECT_EQ((Words{make(0, 0), make(1, 0), make(2, 0), make(3, 2), make(3, 5)}),
              (Words{0x40000001, 0x40000029, 0x40000031, 0x40000036, 0x40000030}));

    using enum eZQVCompareFunction;
    Words jumps;
    for (const auto condition : {Greater, GreaterEqual, NotEqual, Equal, Less, LessEqual}) {
        // The condition lives in the first word, so the others are dropped.
        jumps.push_back(written([&](uint32_t* out) { return writeJumpUnless(out, condition, 0, 0); })[0]);
    }
    EXPECT_EQ(jumps, (Words{0x2E0000DE, 0x2D0000DE, 0x2C0000DE, 0x2B0000DE, 0x2A0000DE, 0x290000DE}));
}

TEST(CdmWords, LaunchForms) {
    // The program address is shifted right by six: 0x123456789AC0 becomes 0x48D159E26B. Its low 32
    // bits are the third word, and the remaining 0x48 sits from bit 22 of the second, giving
    // 0x12000000 there. Indirect forms put the high and low halves of the address in place of the
    // grid, and indirect threads leave out the threadgroup size as well.
    const Words direct{0x00880030, 0x12000050, 0xD159E26B, 0x40000000, 32, 16, 1, 8, 8, 1};
    const std::pair<DispatchKind, Words> cases[] = {
        {DispatchKind::Threadgroups, direct},
        {DispatchKind::Threads, direct},
        {DispatchKind::IndirectThreadgroups, {0x08880030, 0x12000050, 0xD159E26B, 0x40000000, 0xAB, 0x1230, 8, 8, 1}},
        {DispatchKind::IndirectThreads, {0x10880030, 0x12000050, 0xD159E26B, 0x40000000, 0xAB, 0x1230}},
    };
    for (const auto& [kind, expected] : cases) {
        const Launch launch{.kind = kind,
                            .stateLoadProgram = 0x123456789AC0,
                            .threadsPerGrid = {32, 16, 1},
                            .indirectAddress = 0xAB00001230,
                            .threadsPerThreadgroup = {8, 8, 1}};
        EXPECT_EQ(
            written([&](uint32_t* out) { return writeLaunch(out, CDMLaunchTemplate::make(10, 6, true), launch); }),
            expected);
        // The size stated for a form has to match what writeLaunch() really emits.
        EXPECT_EQ(launchBytes(launchFormOf(kind)), 4 * expected.size());
    }
    EXPECT_EQ(written([](uint32_t* out) { return writeStateLoadLaunch(out, 0x123456789AC0); }),
              (Words{0x00010000, 4, 0, 0x40000000, 0, 0, 0, 0, 0, 0, 0x12000000, 0xD159E26B}));
}

TEST(CdmWords, PatchingKeepsTheKindOfALink) {
    Words jump =
        written([](uint32_t* out) { return writeJumpUnless(out, eZQVCompareFunction::Less, 0x1200003457, 9); });
    // The compared address loses its two low bits, so 0x3457 is stored as 0x3454.
    EXPECT_EQ(jump, (Words{0x2A0000DE, 0xADE17D00, 0x3454, 0x12, 9}));
    patchLink(jump.data(), 0x123400005678);
    // patchLink() replaces the low half of the first word and the whole second word with the
    // target. The top byte, which holds the jump and its condition, stays.
    EXPECT_EQ(jump, (Words{0x2A001234, 0x5678, 0x3454, 0x12, 9}));
    EXPECT_EQ(written([](uint32_t* out) { return writeCall(out, 0x100000040); }), (Words{0x30000001, 0x40}));
}

TEST(FastDivision, IsExactForEveryThreadOfAThreadgroup) {
    // The multiplier lies just below 2^(16 + shift) / n, and adding 1 to x makes up for that. For
    // n = 3, x = 5 gives 6 * 43,690 = 262,140, which shifts right by 17 to 1, and x = 6 gives
    // 305,830, which shifts to 2.
    EXPECT_EQ(FastDivisor::of(3), (FastDivisor{1, 43'690}));
    EXPECT_EQ(FastDivisor::of(64), (FastDivisor{5, 32'767}));
    for (uint16_t n = 1; n <= 1024; ++n) {
        const FastDivisor divisor = FastDivisor::of(n);
        for (uint32_t x = 0; x < 1024; ++x) {
            ASSERT_EQ((x + 1) * divisor.multiplier >> (16 + divisor.shift), x / n) << x << " / " << n;
        }
    }
}

TEST(ContextSwitch, SizesForOneAndTwoClusters) {
    const auto sizesOf = [](uint32_t cores, uint32_t clusters) {
        const auto sizes = ContextSwitchSizes::of(cores, clusters);
        return std::vector{sizes.fastRender, sizes.compute, sizes.renderFirst, sizes.renderSecond};
    };
    // The core argument stays at 8, so the growth comes from the second cluster alone.
    EXPECT_EQ(sizesOf(8, 1), (std::vector<uint64_t>{1280, 5248, 640, 2272}));
    EXPECT_EQ(sizesOf(8, 2), (std::vector<uint64_t>{1664, 7040, 1920, 7200}));
}

}  // namespace
}  // namespace ZQV::CDM
