/*
 * Checks bit fields, iteration over set bits and size arithmetic at the edges of their ranges.
 */
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

TEST(BitField, TakesWhatFitsAndLeavesTheRestOfTheWordAlone) {
    constexpr BitField<22, 10> kLow{};
    constexpr BitField<40, 24> kHigh{};
    EXPECT_EQ(kLow.low(0x7FF), 0xFFC00000u);
    // Bits 22 to 31 are cleared before the 1 goes in, so the low half turns from 0xFFFFFFFF into
    // 0x007FFFFF.
    EXPECT_EQ(kLow.with(~uint64_t{0}, 1), 0xFFFFFFFF007FFFFFu);
    EXPECT_EQ(kHigh.get(kHigh(-2)), 0xFFFFFEu);
    EXPECT_EQ(kHigh.getSigned(kHigh(-2)), -2);
    EXPECT_EQ((BitField<0, 64>{}(~uint64_t{0})), ~uint64_t{0});
}

#ifdef NYXEL_SANITIZED
TEST(BitFieldDeathTest, NamesThePlaceOfAValueThatDoesNotFit) {
    constexpr BitField<22, 10> kField{};
    // 0x3FF is the largest unsigned value in 10 bits and -512 the smallest signed one, so both
    // must pass.
    uint32_t word = kField(0x3FF) | kField(-512);
    EXPECT_DEATH(kField.set(word, 0x400), "bits_test.cpp:.*: 0x400 does not fit 10 bits");
    EXPECT_DEATH(kField.set(word, -513), "does not fit");
}
#endif

TEST(SetBits, VisitsBitsLowestFirst) {
    std::vector<unsigned> visited;
    for (unsigned index : SetBits(0x8000000100000005)) {
        visited.push_back(index);
    }
    EXPECT_THAT(visited, testing::ElementsAre(0, 2, 32, 63));
}

TEST(SizeArithmetic, NoticesOverflow) {
    constexpr uint64_t kMax = ~uint64_t{0};
    EXPECT_EQ((CheckedSize(3) * 5 + 2).alignedUp(16).value(), 32u);
    // An overflow sticks: multiplying by 0 afterwards does not make the result valid again.
    EXPECT_FALSE((CheckedSize(kMax) * 2 * 0 + 1).value());
    EXPECT_FALSE(CheckedSize(kMax - 3).alignedUp(16).fitsIn(kMax));
    EXPECT_FALSE(rangeFits(kMax, 2, 16));
    EXPECT_TRUE(rangeFits(16, 0, 16));
    EXPECT_EQ(divideRoundingUp(kMax, 2), uint64_t{1} << 63);
    // A mask made from the 32-bit 16u alone would lose bit 32 of the value.
    EXPECT_EQ(alignUp(uint64_t{0x100000001}, 16u), 0x100000010u);
}

}  // namespace
}  // namespace ZQV
