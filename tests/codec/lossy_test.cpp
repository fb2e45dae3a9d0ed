/*
 * Checks the lossy codec at the level of one quarter of eight samples, then one subblock and then
 * a whole macroblock. The quarter tests turn short value lists into samples, pass them through
 * encode and decode, and compare bytes, fallback flag and values with fixed tables. The layout
 * tests walk through tuples of modes and compare the bit split with a separate yardstick and with
 * the bounds the kernels rely on. The last tests compress and decompress pixels in many
 * configurations and check size limits, error bounds, independence from uncovered pixels, and the
 * error colour for streams that cannot be decoded. Random content comes from fixed seeds, so a
 * failure repeats.
 */
#include "codec/format/zqvs_dquad_layout.h"
#include "codec/format/zqvs_quarter_bounds.h"
#include "codec/single/zqvs_quarter_kernels.h"
#include "tests/codec/every_target.h"
#include "tests/support/process.h"
#include "tests/support/yardstick/codec_yardstick.h"

#include <numeric>

namespace ZQV::VantorCompressionGen2 {
namespace {

using enum CodecClass;
using enum ZQVTextureFootprint;
using enum ComponentType;

/// The eight values of each component. A shorter list repeats.
using Values = std::vector<std::vector<uint32_t>>;

// Names the positional isFallback field in the table rows below, where a bare true would be hard
// to tell from the other fields.
constexpr bool kFallback = true;

// Serves the TEST_P cases, which run once for each parameter of the suite. The DQuadLayout cases
// use plain TEST and run once.
ON_EVERY_TARGET(LossyCodec);

// Components without a list stay zero because samples is value-initialised. An inner list must not
// be empty, since its size is the divisor: {10, 13} gives 10 to even samples and 13 to odd ones,
// while {} would divide by zero.
QuarterSamples quarterOf(const Values& values) {
    QuarterSamples samples{};
    for (size_t c = 0; c < values.size(); ++c) {
        for (size_t i = 0; i < kRegionSamples; ++i) {
            samples[i][c] = values[c][i % values[c].size()];
        }
    }
    return samples;
}

// The fallback flag travels beside the bytes because the quarter's own bytes do not say which of
// the two decoders must read them.
struct Quarter {
    Bytes bytes;
    bool isFallback = false;
};

// Bit i of covered stands for sample i, so 0x01 covers the first sample and 0x55 the even ones.
// Samples outside the mask must not influence the choice of modes or of the fallback.
Quarter encode(const LossyFormat& format, ComponentType type, const Values& values, uint8_t covered = 0xFF) {
    // The encoder gets room for a whole subblock although one quarter is tested. The 0xCD fill
    // makes a byte that the encoder forgot to write differ from an expected zero.
    Quarter quarter{Bytes(format.subblockBytes(), 0xCD)};
    quarter.isFallback =
        compressLossyCompressedSubblockDQuad(format, type, {quarterOf(values)}, covered, quarter.bytes.data()) & 1;
    // What remains is the first quarter, to match bit 0 of the returned flags, which was taken
    // above.
    quarter.bytes.resize(format.quarterBytes);
    return quarter;
}

QuarterSamples decode(const LossyFormat& format, ComponentType type, Quarter quarter) {
    // The quarter is a copy, so resizing does not touch the caller's. Short byte strings grow to
    // full length with zeros here, which lets the tables give leading bytes alone.
    quarter.bytes.resize(format.quarterBytes);
    QuarterSamples samples;
    (quarter.isFallback ? decompressLossyCompressedSubblockFallback : decompressLossyCompressedSubblockDQuad)(
        format, type, quarter.bytes, samples);
    return samples;
}

TEST_P(LossyCodec, KnownQuarters) {
    // Rows with a partial mask show what uncovered samples become: {100, 3} with mask 0x01 decodes
    // to 100 throughout, so the 3 has no effect. Fallback rows for Float show that dropped bits
    // come back as zeros, 0xFF as 0xF0 and 0x3F as 0x30, whereas other types get a value near the
    // middle of the step.
    const struct {
        CodecClass pixelClass;
        ZQVTextureFootprint footprint;
        Values values;
        const char* bytes;    ///< Null where only the values matter.
        Values decoded = {};  ///< Empty if exact.
        bool isFallback = false;
        ComponentType type = Unorm;
        uint8_t covered = 0xFF;
    } cases[] = {
        {R8, Percent50, {{10, 12, 11, 13, 10, 14, 12, 15}}, "52 00 40 88", {{10, 11, 11, 13, 11, 15, 11, 15}}},
        {R8, Percent50, {{0}}, "00 00 00 00"},
        {R8, Percent50, {{255}}, "08 00 00 00"},
        {R8, Percent50, {{6}}, "D0 00 00 00"},
        {R8, Percent50, {{0, 1, 0, 1, 1, 0, 1, 0}}, "18 00 44 11"},
        {R8, Percent50, {{0, 4, 8, 12, 16, 20, 24, 28}}, "04 88 44 DA", {{0, 6, 10, 10, 18, 18, 26, 26}}},
        {R8, Percent50, {{7, 20, 34, 9, 15, 30, 12, 25}}, "05 10 93 65", {{0, 20, 36, 12, 12, 28, 12, 28}}},
        {R8,
         Percent50,
         {{129, 168, 0, 137, 143, 228, 140, 153}},
         "20 08 60 10",
         {{128, 168, 0, 128, 128, 232, 128, 151}},
         kFallback,
         Sint},
        {R8, Percent50, {{0, 255}}, "F0 F0 F0 F0", {}, kFallback},
        {R8, Percent50, {{0xFF, 0x3F}}, "3F 3F 3F 3F", {{0xF0, 0x30}}, kFallback, Float},
        {R8, Percent50, {{10, 16, 12, 16, 12, 16, 12, 10}}, nullptr, {{10, 15, 11, 15, 11, 15, 11, 11}}},
        {R8, Percent75, {{0, 5, 8, 24, 100, 200, 250, 255}}, "07 00 04 C1 F0 FF", {{0, 0, 12, 20, 100, 196, 255, 255}}},
        {R8, Percent75, {{0x8F}}, "88 88 88 88 00 00", {{0x80}}, kFallback, Float},
        {R8, Percent75, {{100, 3}}, nullptr, {{100}}, false, Unorm, 0x01},
        {R10, Percent75, {{0}}, "10 40 00 00 00 00 00 00", {}, false, Sint},
        {R10,
         Percent75,
         {{961, 64, 1000, 20, 961, 961, 961, 961}},
         nullptr,
         {{961, 65, 1001, 21, 961, 961, 961, 961}},
         false,
         Sint},
        {R10, Percent75, {{100, 101, 102, 100, 103, 104, 105, 107}}, "98 0C 40 20 00 03 51 1C"},
        {R10,
         Percent75,
         {{100, 102, 106, 110, 300, 200, 150, 120}},
         "95 01 80 80 40 96 61 14",
         {{101, 101, 105, 109, 301, 201, 149, 121}}},
        {R10,
         Percent75,
         {{0, 20, 32, 96, 400, 800, 1000, 1023}},
         "00 05 08 18 64 C8 FA FF",
         {{0, 21, 34, 98, 402, 802, 1002, 1023}},
         kFallback},
        {R10, Percent50, {{1023}}, "08 00 00 00 00"},
        {R10, Percent50, {{300}}, "90 25 00 00 00"},
        {R10, Percent50, {{0, 2, 4, 6, 8, 10, 12, 14}}, "01 00 88 44 DA", {{0, 3, 5, 5, 9, 9, 13, 13}}},
        {R10, Percent50, {{0, 5, 1023, 3, 0, 1, 2, 1022}}, nullptr, {}, false, Sint},
        {R10, Percent50, {{15, 135, 135, 135, 135, 135, 135, 135}}, nullptr, {{0, 136, 136, 136, 136, 136, 136, 136}}},
        {R10,
         Percent50,
         {{525, 686, 907, 998}},
         nullptr,
         {{520, 688, 912, 1023, 528, 528, 528, 528}},
         false,
         Unorm,
         0x0F},
        {R12,
         Percent75,
         {{1000, 1003, 1016, 1100, 1200, 1300, 1400, 1511}},
         "D4 07 01 08 32 64 96 C8 FF",
         {{1001, 1003, 1017, 1101, 1201, 1301, 1401, 1511}}},
        {R12,
         Percent75,
         {{1003, 1010, 1100, 1200, 1300, 1400, 1500, 1514}},
         "D5 07 02 18 32 4A 64 7C 80",
         {{1002, 1010, 1098, 1202, 1298, 1402, 1498, 1514}}},
        {R12,
         Percent75,
         {{0, 40, 64, 300, 1600, 3200, 4000, 4095}},
         "00 0A 20 28 81 0C 32 FD FF",
         {{0, 43, 68, 299, 1604, 3204, 4004, 4095}},
         kFallback},
        {R12, Percent50, {{4095}}, "E8 FF 01 00 00 00"},
        {R16,
         Percent75,
         {{20005, 30000, 25000, 20010, 20013, 21000, 29999, 24000}},
         "2D 4E 10 27 9C 02 10 00 3E 84 93 3E",
         {{20004, 30004, 24996, 20012, 20012, 20996, 29996, 24004}}},
        {R16, Percent50, {{1000, 1010, 1020, 1031, 1005, 1000, 1015, 1025}}, "84 3E 00 40 D1 5F C0 CB"},
        {R16,
         Percent50,
         {{0, 100, 200, 300, 400, 500, 600, 700}},
         "09 00 80 C1 48 D8 57 AE",
         {{0, 104, 200, 296, 392, 504, 600, 696}}},
        {R16,
         Percent50,
         {{0, 0xFFFF, 0x1234, 0x1334}},
         "00 FF 12 13 00 FF 12 13",
         {{0, 0xFFFF, 0x1280, 0x137F}},
         kFallback},
        {R16,
         Percent75,
         {{100, 102, 104, 103, 1125, 103, 103, 103}},
         nullptr,
         {{100, 101, 105, 103, 1125, 103, 103, 103}}},
        {RG8,
         Percent75,
         {{0, 5, 8, 24, 100, 200, 250, 255}, {7}},
         "87 00 07 00 04 10 60 20 83 0C 9F 3F",
         {{0, 5, 9, 25, 101, 201, 249, 255}, {7}}},
        {RG8, Percent62, {{10, 13}, {20, 23}}, "89 02 05 E0 81 07 1E 78"},
        {RG8, Percent50, {{10, 13}, {20, 23}}, "89 02 05 E0 81 07 1E 78"},
        {RG10, Percent75, {{100, 140, 180, 220, 260, 300, 340, 1000}, {500}}, nullptr},
        {RG10,
         Percent75,
         {{200, 230, 260, 290, 320, 350, 380, 455}, {600, 610, 620, 630, 640, 650, 660, 700}},
         nullptr,
         {{201, 229, 261, 289, 321, 349, 381, 455}, {600, 610, 620, 630, 640, 650, 660, 700}}},
        {RG10, Percent62, {{0}, {1023}}, "00 01 00 00 00 00 00 00 00 00 00 00"},
        {RG10, Percent50, {{103, 100, 107, 101, 105, 102, 106, 104}, {0}}, "C0 90 11 0C 70 40 00 05 08 60 00 01"},
        {RG16,
         Percent75,
         {{10000, 10007, 10008, 12345, 15000, 10001, 14999, 11111}, {500, 3000, 2999, 1234, 600, 501, 2000, 2500}},
         "BC 10 27 F4 01 00 00 00 9C 00 C0 59 D2 2D 70 62 00 00 00 70 DA A5 08 7D",
         {{10000, 10004, 10004, 12348, 14996, 10004, 14996, 11108}, {500, 2998, 2998, 1234, 598, 502, 1998, 2502}}},
        // The constant that gives its bits away is left with a step of 2.
        {RGBA32, Percent50, {{7}, {7}, {7}, {7}}, nullptr, {{7, 8, 8, 8, 8, 8, 8, 8}, {7}, {7}, {7}}},
        {RGB10A2, Percent50, {{5}, {6}, {7}, {0, 3, 1}}, nullptr},
        {RGB10A2,
         Percent50,
         {{200, 210, 220, 230, 240, 250, 205, 215}, {100}, {0}, {1}},
         "03 08 32 64 04 A0 00 14 E0 01 28 20 03 05 F0 00"},
    };
    for (const auto& known : cases) {
        SCOPED_TRACE(testing::PrintToString(known.values));
        // The result is dereferenced unchecked, so each row must name a class and footprint pair
        // that has a lossy format. For other pairs find returns null.
        const LossyFormat& format = *LossyFormat::find(known.pixelClass, known.footprint);
        const Quarter quarter = encode(format, known.type, known.values, known.covered);
        // A null string skips the byte comparison alone. The flag and the decoded values are still
        // checked, so such a row tests the round trip without fixing the bit pattern.
        if (known.bytes) {
            EXPECT_EQ(quarter.bytes, fromHex(known.bytes));
        }
        EXPECT_EQ(quarter.isFallback, known.isFallback);
        // All eight samples are compared, including those outside the mask, so a row with a
        // partial mask must list their values too.
        EXPECT_EQ(decode(format, known.type, quarter), quarterOf(known.decoded.empty() ? known.values : known.decoded));
    }
}

/// The GPU may store what the encoder would not.
TEST_P(LossyCodec, KnownStoredQuarters) {
    // The fallback rows can be checked by hand. In "21 43 65 87" the low nibble comes first: code
    // 1 gives 16 + 7 = 23 and code 2 gives 32 + 8 = 40, so an odd code gets one less than half a
    // step and an even code gets half. The end codes 0 and 15 are exact, 0 and 255. "07 BD" splits
    // into 5, 5, 4 and 2 bits with codes 7, 8, 15 and 2, which give 224 + 15 = 239, 256 + 16 =
    // 272, 1023 and 2.
    const struct {
        CodecClass pixelClass;
        ZQVTextureFootprint footprint;
        const char* bytes;  ///< Zeros follow.
        std::vector<Components> firstSamples;
        bool isFallback = false;
        ComponentType type = Unorm;
    } cases[] = {
        {R8, Percent62, "A5 00 F5", {{82}, {82}, {102}, {142}}},
        {R8, Percent62, "95 FF 0E", {{255}, {255}, {202}}},
        {R8, Percent62, "E5 40 05", {{114 ^ 128}, {0}, {6}}, false, Sint},
        {R16, Percent62, "E0 FF 0F 07", {{65534}, {65535}, {65534}}},
        {RG10, Percent62, "3F 0E 07 88 01", {{452 ^ 512, 452 ^ 512}, {0, 48}}, false, Sint},
        {RGB10A2, Percent50, "DB 20 03 00 00 00 28", {{200}, {244}}},
        {RGBA16, Percent62, "00", {{0x8000, 0x8000, 0x8000, 0x8000}}, false, Sint},
        {R8, Percent50, "21 43 65 87", {{23}, {40}, {55}, {72}, {87}, {104}, {119}, {136}}, kFallback},
        {R8, Percent62, "A9 CB ED 0F FF", {{151}, {168}, {183}, {200}, {215}, {232}, {255}, {0}}, kFallback},
        {R32, Percent50, "FF FF 01", {{0xFFFFFFFF}, {0x17FFF}}, kFallback},
        {RGBA8, Percent62, "FE 07 01", {{244, 255, 11, 20}}, kFallback},
        {RGBA16, Percent62, "01 08 00 E0 FF", {{95, 160, 32800, 65535}}, kFallback},
        {RGB10A2, Percent50, "07 BD", {{239, 272, 1023, 2}}, kFallback},
        {RGB10A2, Percent75, "FF FF FF 0F", {{1022, 1022, 1020, 3}}, kFallback, Float},
    };
    for (const auto& known : cases) {
        const QuarterSamples samples = decode(*LossyFormat::find(known.pixelClass, known.footprint), known.type,
                                              {fromHex(known.bytes), known.isFallback});
        // Only as many samples as the row lists are compared. The components a row leaves out must
        // decode to zero.
        EXPECT_EQ(std::vector(samples.begin(), samples.begin() + known.firstSamples.size()), known.firstSamples)
            << known.bytes;
    }
}

TEST_P(LossyCodec, AWideComponentAvoidsTheFallbackOnlyWithBitsFromOthers) {
    // The two value sets of a row sit on either side of the limit, so a change in how bits are
    // shared shows up in one of them. In the first row the full range of one component leaves room
    // for a span of 7 in the other, which needs three bits, but not for 8, which needs four.
    const struct {
        CodecClass pixelClass;
        ZQVTextureFootprint footprint;
        Values staysDQuad, fallsBack;
    } cases[] = {
        {RG8, Percent75, {{0, 255}, {0, 7}}, {{0, 255}, {0, 8}}},
        {RG12, Percent75, {{0, 4095}, {9}}, {{0, 4095}, {9, 10}}},
        {RG16, Percent62, {{0, 65535}, {0, 511}}, {{0, 65535}, {0, 512}}},
        {RG32, Percent50, {{0, ~0u}, {0, 0x3FFFF}}, {{0, ~0u}, {0, 0x40000}}},
        {RGBA8, Percent62, {{255}, {0, 255}, {0, 255}, {0, 255}}, {{254}, {0, 255}, {0, 255}, {0, 255}}},
        {RGB10A2, Percent50, {{0, 511}, {0, 511}, {0, 1023}, {0}}, {{0, 1023}, {0, 1023}, {0, 1023}, {0}}},
    };
    for (const auto& known : cases) {
        SCOPED_TRACE(testing::PrintToString(known.fallsBack));
        const LossyFormat& format = *LossyFormat::find(known.pixelClass, known.footprint);
        EXPECT_FALSE(encode(format, Unorm, known.staysDQuad).isFallback);
        EXPECT_TRUE(encode(format, Unorm, known.fallsBack).isFallback);
    }
}

// Mode m covers spans below 2 to the power m + 1, measured from the base after its low bits are
// dropped. The span from 300 to 550 is 250 and would fit mode 7, but the base falls to 288 and 550
// is then 262 away, beyond 255. With 540 the distance is 252 and mode 7 is enough.
TEST(DQuadLayout, TheModeRisesWhenTheShortenedBaseWidensTheRange) {
    const LossyFormat& format = *LossyFormat::find(RGB10A2, Percent50);
    EXPECT_EQ(chooseDquadMode(format, 0, 300, 550, false), 8u);
    EXPECT_EQ(chooseDquadMode(format, 0, 300, 540, false), 7u);
    // The last argument makes the test use one base bit less. The base 481 falls to 480, so 544 is
    // 64 away and needs mode 6, while 543 is 63 away and still fits mode 5.
    EXPECT_EQ(chooseDquadMode(format, 0, 481, 544, true), 6u);
    EXPECT_EQ(chooseDquadMode(format, 0, 481, 543, true), 5u);
    EXPECT_EQ(chooseDquadMode(*LossyFormat::find(R32, Percent50), 0, 0xFFFF, 0x8000FFFE, false), 15u);
}

// Collects values at the edges of the signed and half-float ranges, where a plain rounding of the
// bit pattern could change the sign or make an infinity.
TEST_P(LossyCodec, SignedAndFloatingPointCorners) {
    const LossyFormat& pair = *LossyFormat::find(RG16, Percent50);
    const LossyFormat& single = *LossyFormat::find(R16, Percent50);
    // Straddling zero is tested with one base bit less only where bits are shared.
    EXPECT_EQ(encode(pair, Sint, {{0xFFFE, 60}, {0xFFFE, 60}}).bytes[0], 0x66);
    // The same values, -2 to 60, span 62 and fit mode 5. In the pair above, the shorter base
    // starts at -4, the distance becomes 64, and both modes rise to 6. The low four bits of the
    // first byte hold the mode here, and in the pair each nibble holds one.
    EXPECT_EQ(encode(single, Sint, {{0xFFFE, 60}}).bytes[0] & 0xF, 5);
    EXPECT_EQ(encode(single, Unorm, {{65534, 65535}}).bytes[0] & 0xF, 1);
    // A component that gave its only code bit away takes -1 for zero.
    EXPECT_EQ(decode(pair, Sint, encode(pair, Sint, {{0xFFFF}, {0, 100}}))[0][0], 0u);
    // In 16-bit Snorm both 0x8001 and 0x8000 mean -1.0, so coming back as the other pattern loses
    // nothing.
    EXPECT_EQ(decode(single, Snorm, encode(single, Snorm, {{0x8001}}))[0][0], 0x8000u);

    // A sum beyond the component is clamped, not taken for an infinity.
    EXPECT_EQ(decode(*LossyFormat::find(RG16, Percent75), Float, {fromHex("FF FF 0F 00 00 F8")})[1][0], 0xFFFFu);
    // Encoding as Unorm gets these patterns into a DQuad quarter, since encoding them as Float may
    // choose the fallback. Decoding as Float then has to move the infinities and NaNs: the lower
    // half of that gap goes to the largest finite value, 0x7BFF, and the upper half to 0x8000. On
    // the negative side 0xFC00 to 0xFDFF go to 0xFBFF, and 0xFE00 stays.
    for (const auto& [stored, moved] : {std::pair{0x7BFFu, 0x7BFFu},
                                        {0x7C00, 0x7BFF},
                                        {0x7DFF, 0x7BFF},
                                        {0x7E00, 0x8000},
                                        {0x7FFF, 0x8000},
                                        {0xFC00, 0xFBFF},
                                        {0xFDFF, 0xFBFF},
                                        {0xFE00, 0xFE00}}) {
        EXPECT_EQ(decode(single, Float, encode(single, Unorm, {{stored}}))[0][0], moved);
    }
    // Negative zero, infinity and NaN force the fallback for Float only in covered samples. Mask
    // 0x55 covers the even samples, which hold 1, so the special value in the odd ones is ignored.
    for (const uint32_t special : {0x8000, 0x7C00, 0xFE01}) {
        EXPECT_TRUE(encode(single, Float, {{special}}).isFallback);
        EXPECT_FALSE(encode(single, Float, {{1, special}}, 0x55).isFallback);
    }
}

// Places gives the lowest and highest start a field may have and the bit it must not pass. A field
// without bits passes wherever it starts, because nothing is read there.
void expectWithin(const QuarterBounds::Places& places, int start, int bits) {
    ASSERT_TRUE(bits == 0 || (places.first <= start && start <= places.last && start + bits <= places.end))
        << start << " " << bits;
}

// Rebuilds the position of each field from the layout: sub-codes, bases and anchors follow one
// another from the front, while the sample slots are counted back from the end of the quarter.
// QuarterBounds is built from the format alone, so its limits must hold for every valid tuple of
// modes.
void expectFieldsWithinBounds(const LossyFormat& format, const DQuadLayout& layout) {
    const QuarterBounds bounds(format);
    const int bases = bounds.bases().first + sumOf(layout.subCodeBits);
    const int anchors = bases + sumOf(format.compBits) - sumOf(layout.baseShift);
    expectWithin(bounds.bases(), bases, anchors - bases);
    expectWithin(bounds.anchors(), anchors, sumOf(layout.anchorBits));
    ASSERT_LE(+layout.slotBits, bounds.mostSlotBits());
    // Samples are checked singly from sample 1 and in pairs from sample 0.
    for (const int joined : {1, 2}) {
        for (int sample = 2 - joined; sample < int(kRegionSamples); sample += joined) {
            const int slot = layout.slotBits, end = int(8 * format.quarterBytes);
            // A pair spans one whole slot plus the codes of the second sample. With 64 bits, slots
            // of 6 and codes of 5, the pair at sample 6 starts at 64 - 2 * 6 = 52 and needs 6 + 5
            // = 11 bits.
            const int codes = (joined - 1) * slot + int(sumOf(layout.codeBits));
            expectWithin(bounds.samples(sample, joined), end - (int(kRegionSamples) - sample) * slot,
                         sumOf(layout.codeBits) == 0 ? 0 : codes);
        }
    }
}

TEST(DQuadLayout, EveryTupleOfModesFitsItsQuarterAndSharesItAsTheYardstickDoes) {
    unsigned formats = 0;
    for (uint8_t pixelClass = 0; pixelClass < kPixelClassCount; ++pixelClass) {
        for (const ZQVTextureFootprint footprint : {Percent75, Percent62, Percent50}) {
            const LossyFormat* format = LossyFormat::find(CodecClass{pixelClass}, footprint);
            if (!format) {
                continue;
            }
            ++formats;
            // The walk starts at the all-zero tuple, and the do loop checks it before nextModes
            // moves on.
            DQuadModes modes{};
            do {
                const DQuadLayout layout = DQuadLayout::of(*format, modes);
                ASSERT_LE(std::accumulate(layout.codeBits.begin(), layout.codeBits.end(), 0), layout.slotBits);
                ASSERT_LE(layout.slotBits, std::min<size_t>(60, 8 * format->quarterBytes / kDQuadSlots));
                // Invalid layouts have no fields to place, but they are still compared with the
                // yardstick below, which has to reject the same tuples.
                if (!layout.isInvalid) {
                    expectFieldsWithinBounds(*format, layout);
                    // An ASSERT in a helper leaves only the helper. Without this check the loop
                    // would go on and repeat the failure for many further tuples.
                    ASSERT_FALSE(HasFatalFailure()) << testing::PrintToString(modes);
                }

                yardstick::QuarterWidths widths;
                for (unsigned c = 0; c < format->componentCount; ++c) {
                    widths.base[c] = format->compBits[c] - layout.baseShift[c];
                    widths.code[c] = layout.codeBits[c];
                }
                const auto expected = yardstick::quarterWidths(
                    std::span(format->compBits).first(format->componentCount), modes, format->extraBits[0]);
                // The yardstick returns an empty optional for an invalid tuple. This line must
                // come first, and the next one tests isInvalid before it dereferences the
                // optional.
                ASSERT_EQ(layout.isInvalid, !expected);
                ASSERT_TRUE(layout.isInvalid || widths == *expected) << testing::PrintToString(modes);
            } while (nextModes(*format, modes));
        }
    }
    // Guards against a find that returns null too often, which would let the loops pass with
    // little or nothing checked.
    EXPECT_EQ(formats, 39u);
}

TEST(DQuadLayout, SharesBits) {
    const struct {
        CodecClass pixelClass;
        DQuadModes modes;
        PerComponent<int> baseBits, codeBits;
        unsigned slotBits, paddingBits;
        ZQVTextureFootprint footprint = Percent50;
    } cases[] = {
        {RGBA16, {5, 5, 5, 5}, {15, 15, 15, 15}, {6, 6, 6, 6}, 24, 0},
        {RGBA16, {0, 15, 15, 15}, {16, 10, 9, 10}, {0, 9, 8, 9}, 26, 4},
        {RGBA16, {9, 0, 0, 0}, {16, 16, 16, 16}, {11, 0, 1, 1}, 23, 6},
        {RG8, {0, 5}, {0, 8}, {0, 5}, 6, 3},
        {RGB10A2, {5, 5, 5, 0}, {10, 10, 10, 2}, {3, 3, 3, 0}, 11, 0},
        {RGBA32, {0, 15, 15, 15}, {32, 20, 19, 19}, {1, 19, 18, 18}, 56, 2},
        {RGBA32, {0, 0, 0, 15}, {32, 32, 32, 32}, {1, 1, 2, 32}, 50, 6},
        {RG16, {2, 12}, {16, 16}, {2, 9}, 11, 5},
        {RGB10A2, {9, 9, 1, 0}, {7, 8, 10, 2}, {5, 6, 0, 0}, 11, 6},
        {RGBA10XR, {2, 2, 2, 9}, {10, 10, 10, 9}, {2, 2, 2, 7}, 17, 4},
        {R8, {2}, {8}, {2}, 3, 3, Percent62},
        {R12, {10}, {9}, {7}, 7, 0, Percent62},
        {R16, {0}, {16}, {3}, 8, 1, Percent62},
        {RG10, {2, 9}, {10, 8}, {3, 6}, 9, 1, Percent62},
        {RG12, {0, 10}, {0, 12}, {0, 12}, 15, 0, Percent62},
        {RG16, {0, 15}, {16, 15}, {2, 14}, 16, 3, Percent62},
        {RGBA8, {9, 9, 9, 9}, {6, 6, 6, 6}, {4, 4, 4, 4}, 16, 0, Percent62},
        {RGB10A2, {1, 1, 1, 1}, {10, 10, 10, 2}, {0, 0, 0, 2}, 15, 4, Percent62},
        {RGBA16, {0, 0, 0, 0}, {16, 16, 16, 16}, {2, 5, 4, 5}, 32, 4, Percent62},
        {RGBA10XR, {9, 9, 9, 9}, {7, 7, 7, 7}, {5, 5, 5, 5}, 20, 0, Percent62},
        {RG12, {7, 7}, {10, 10}, {8, 8}, 18, 2, Percent75},
        {RG16, {14, 0}, {16, 16}, {16, 4}, 20, 6, Percent75},
        {RGBA8, {9, 9, 9, 0}, {8, 8, 8, 0}, {6, 6, 6, 0}, 20, 5, Percent75},
    };
    for (const auto& known : cases) {
        SCOPED_TRACE(testing::PrintToString(known.modes));
        const LossyFormat& format = *LossyFormat::find(known.pixelClass, known.footprint);
        const DQuadLayout layout = DQuadLayout::of(format, known.modes);
        // Runs over all component places, not just those the format has. Rows with fewer numbers
        // are filled with zeros, so a missing component must report no base bits and no code bits.
        for (unsigned c = 0; c < kMaxComponents; ++c) {
            EXPECT_EQ(format.compBits[c] - layout.baseShift[c], known.baseBits[c]);
            EXPECT_EQ(layout.codeBits[c], known.codeBits[c]);
        }
        // A slot may be wider than its codes. RG8 with modes {0, 5} has 0 + 5 code bits in a slot
        // of 6, so the slot width has to be checked apart from the codes.
        EXPECT_EQ(layout.slotBits, known.slotBits);
        EXPECT_EQ(layout.paddingBits, known.paddingBits);
    }
}

TEST_P(LossyCodec, ATwoBitComponentWithoutBitsIsNeverWrittenAndWarnsWhenRead) {
    const LossyFormat& format = *LossyFormat::find(RGB10A2, Percent50);
    EXPECT_TRUE(encode(format, Unorm, {{0, 50}, {0, 50}, {0, 50}, {0, 1}}).isFallback);

    // The quarter decodes to coded zeros in spite of the warning. For Sint the top bit of the
    // ten-bit components is flipped back, hence 512, while the two-bit component stays 0.
    for (const auto& known : {std::pair{Unorm, QuarterSamples{}}, {Sint, quarterOf({{512}, {512}, {512}, {0}})}}) {
        const auto read = [&] { EXPECT_EQ(decode(format, known.first, {fromHex("DB 02")}), known.second); };
        EXPECT_EQ(
            test::captureStandardError(read),
            "lossy decompress dquad warning: invalid 2-bit region (mode[3]=1 end_level[3]=-3 start_level[3]=-3\n");
    }
}

TEST_P(LossyCodec, ADamagedStreamBeforeAQuarterDoesNotMakeItWarn) {
    const Bytes headers{20, kLossyHeader};  // the first stream has another length, and so takes no bytes
    Bytes slot = fromHex("DB 02");
    // A lossless header is the stream length less one, so 20 claims 21 bytes. If the rejected
    // stream did consume them, the lossy subblock would start at DB 02 and warn. As it takes none,
    // the subblock starts at the zeros.
    slot.insert(slot.begin(), 21, 0);
    EXPECT_EQ(test::captureStandardError([&] { decompress(configOf(RGB10A2, Percent50), headers, slot); }), "");
}

// Both images must have the same size and sample order, since they are walked with one byte
// offset. The allowed error per component is less than one step of the fallback, which is 2 to the
// power of the bits it drops.
void expectWithinDroppedBits(const Pixels& before, const Pixels& after, ComponentType type) {
    const CodecClass pixelClass = before.config.pixelClass;
    const LossyFormat& format = *LossyFormat::find(pixelClass, before.config.footprint);
    for (size_t offset = 0; offset < before.bytes.size(); offset += pixelFormatInfo(pixelClass).sampleBytes) {
        const Components written = unpackSample(pixelClass, &before.bytes[offset]);
        const Components read = unpackSample(pixelClass, &after.bytes[offset]);
        for (unsigned c = 0; c < format.componentCount; ++c) {
            const bool isSigned = type == Snorm || type == Sint;
            // Flipping the top bit puts signed patterns in numeric order, so the difference below
            // is a true distance. For 8 bits the maximum 255 gives 255 / 2 + 1 = 128.
            const uint32_t zero = isSigned ? format.maximum[c] / 2 + 1 : 0;
            const int64_t coded = written[c] ^ zero;
            // The two Snorm patterns for -1.0 have the coded values 0 and 1. A 1 that came back
            // changed is measured from 0, so that exchanging the two is not counted as an error.
            const int64_t merged = type == Snorm && coded == 1 && read[c] != written[c] ? 0 : coded;
            // A stored zero, and for unsigned types the maximum, must come back exactly, except as
            // Float. The limit of 1 then allows a difference of 0 only.
            const bool isExact = type != Float && (written[c] == 0 || (!isSigned && written[c] == format.maximum[c]));
            ASSERT_LT(std::abs(merged - (read[c] ^ zero)), isExact ? 1 : 1 << format.lossyFallBackInfo[c])
                << written[c] << " came back as " << read[c];
        }
    }
}

TEST_P(LossyCodec, EveryConfigurationKeepsItsFootprintAndItsErrorBound) {
    std::mt19937 random(3);
    for (const CompressorConfig& config : allConfigs()) {
        const LossyFormat* format = LossyFormat::find(config.pixelClass, config.footprint);
        const Extent subblock = subblockOf(config);
        // Without a lossy format the condition fails at once and the configuration is skipped.
        // Seventy rounds give each of the seven types ten turns, five with a full subblock on odd
        // rounds and five with a random valid part on even ones, because 7 and 2 share no factor.
        for (unsigned round = 0; format && round < 70; ++round) {
            const auto type = static_cast<ComponentType>(round % 7);
            SCOPED_TRACE(describe(config) + ", type " + std::to_string(round % 7));
            const Extent valid =
                round % 2 ? subblock
                          : Extent{unsigned(random() % subblock.width + 1), unsigned(random() % subblock.height + 1)};
            const Pixels pixels(config, valid, randomContent(config.pixelClass, random));
            const StoredMacroblock stored = compress(pixels, type);
            ASSERT_LE(stored.used, format->subblockBytes());
            // The first byte after the footprint must keep its fill value, which shows that the
            // encoder did not write past its space even if the reported size is right.
            ASSERT_EQ(stored.slot[format->subblockBytes()], 0xCD);
            ASSERT_NO_FATAL_FAILURE(expectWithinDroppedBits(
                pixels, decompress(config, stored.headers, stored.slot, type).cropped(valid), type));
        }
    }
}

TEST_P(LossyCodec, PixelsBeyondTheValidPartChangeNoByte) {
    std::mt19937 random(6);
    for (const CompressorConfig& config : allConfigs()) {
        if (config.footprint == Lossless) {
            continue;
        }
        Pixels pixels(config, subblockOf(config));
        std::ranges::generate(pixels.bytes, std::ref(random));
        // Shrinking the extent after the fill leaves random bytes in the last column and row. The
        // cropped copy holds the same valid pixels without them, so a difference in the output
        // means that the encoder looked outside the valid part.
        pixels.extent = {pixels.extent.width - 1, pixels.extent.height - 1};
        EXPECT_EQ(compress(pixels), compress(pixels.cropped(pixels.extent))) << describe(config);
    }
}

TEST_P(LossyCodec, AStreamThatFillsTheFootprintExactlyStaysLossless) {
    // Widths of 4, 4, 3 and 3 bits cost 32 times each with their offsets: 448 bits. Reducing one component's region 0
    // saves 7 bits and takes 8.
    const auto withCost = [](bool oneMoreBit) {
        // The lambda owns its generator, and each call of withCost seeds a new one. The first
        // pixel is forced to zero and draws nothing, which fixes the minimum of each component.
        return [=, random = std::mt19937(4)](unsigned x, unsigned y, unsigned) mutable {
            Components values{15, 15, 7, oneMoreBit && x < 4 && y < 2 ? 1u : 7u};
            for (uint32_t& value : values) {
                value &= x + y == 0 ? 0 : random();
            }
            return values;
        };
    };
    const CompressorConfig half = configOf(RGBA8, Percent50);
    const Pixels fits(half, {8, 4}, withCost(false));
    EXPECT_EQ(compress(fits).headers[0], 0x3F);
    // The lossless configuration shows the real size: header 0x40 means 65 bytes, one more than
    // the 64 that half of 8 * 4 * 4 = 128 allows. The same pixels must therefore turn lossy in the
    // next line.
    EXPECT_EQ(compress(Pixels(configOf(RGBA8), {8, 4}, withCost(true))).headers[0], 0x40);
    EXPECT_GE(compress(Pixels(half, {8, 4}, withCost(true))).headers[0], kLossyHeader);
}

TEST_P(LossyCodec, SampleCountAndOrderOnlyPlaceTheSamples) {
    std::mt19937 random(5);
    Bytes stored(128);
    // Values from 100 to 123 span at most 23 per component, narrow enough to keep the quarters off
    // the fallback, yet too random to fit losslessly in half the size.
    std::ranges::generate(stored, [&] { return 100 + random() % 24; });
    const Bytes expected = compress(decompress(configOf(RGBA8, Percent50), {127}, stored).cropped({8, 4})).data();
    for (const CompressorConfig& config : allConfigs()) {
        if (config.pixelClass != RGBA8 || config.footprint != Percent50) {
            continue;
        }
        SCOPED_TRACE(describe(config));
        const Extent subblock = subblockOf(config);
        const Pixels pixels = decompress(config, {127}, stored).cropped(subblock);
        // Equality with the bare header means that none of the four fallback flags in its low bits
        // is set. The cropped case below sets two of them, for the quarters that have no valid
        // pixel.
        EXPECT_EQ(compress(pixels).headers[0], kLossyHeader);
        EXPECT_EQ(compress(pixels).data(), expected);
        // Empty quarters are fallbacks. Two samples are transposed.
        EXPECT_EQ(compress(pixels.cropped({subblock.width / 2, subblock.height})).headers[0],
                  config.samples == 2 ? 0xFA : 0xFC);
    }
}

TEST_P(LossyCodec, ARejectedStreamGetsTheErrorColourAtEverySampleCountAndOrder) {
    constexpr uint8_t kWrongLength = 30;
    const auto errorColour = [](unsigned, unsigned, unsigned) { return Components{~0u, 0, ~0u, ~0u}; };
    for (const CompressorConfig& config : allConfigs()) {
        const Extent subblock = subblockOf(config);
        // Starts at 1 so that the check for 0 proves that decompress wrote the value.
        size_t used = 1;
        EXPECT_EQ(decompress(config, {kWrongLength}, {}, Unorm, &used).cropped(subblock).bytes,
                  Pixels(config, subblock, errorColour).bytes)
            << describe(config);
        EXPECT_EQ(used, 0u);
    }
}

TEST_P(LossyCodec, ALossySubblockBeyondTheSlotGetsTheErrorColour) {
    // The first four headers claim 128, 128, 128 and 4 bytes, 388 in all. Each lossy subblock
    // takes 64: the first ends at 452, but another would end at 516, past the 512 bytes of the
    // slot, so the next two get the error colour. They take no bytes, and the last stream of one
    // byte still fits.
    const Pixels pixels = decompress(configOf(RGBA8, Percent50), fromHex("7F 7F 7F 03 F0 F0 F0 00"), {});
    const auto expected = [](unsigned x, unsigned y, unsigned) {
        return y >= 8 && (x < 8) == (y >= 12) ? Components{255, 0, 255, 255} : Components{};
    };
    EXPECT_EQ(pixels.bytes, Pixels(pixels.config, {16, 16}, expected).bytes);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
