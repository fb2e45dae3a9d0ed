#include "codec/zqvs_dquad_layout.h"
#include "codec/zqvs_quarter_coder.h"
#include "tests/codec/every_target.h"
#include "tests/support/process.h"

#include <numeric>

namespace ZQV::VantorCompressionGen2 {
namespace {

using enum CodecClass;
using enum ZQVTextureFootprint;
using enum ComponentType;

/// The eight values of each component. A shorter list repeats.
using Values = std::vector<std::vector<uint32_t>>;

ON_EVERY_TARGET(LossyCodec);

QuarterSamples quarterOf(const Values& values) {
    QuarterSamples samples{};
    for (size_t c = 0; c < values.size(); ++c) {
        for (size_t i = 0; i < kRegionSamples; ++i) {
            samples[i][c] = values[c][i % values[c].size()];
        }
    }
    return samples;
}

struct Quarter {
    Bytes bytes;
    bool isFallback = false;
};

Quarter encode(const LossyFormat& format, ComponentType type, const Values& values, uint8_t covered = 0xFF) {
    Quarter quarter{Bytes(format.quarterBytes, 0xCD)};
    quarter.isFallback =
        compressLossyCompressedSubblockDQuad(format, type, quarterOf(values), covered, quarter.bytes.data());
    return quarter;
}

QuarterSamples decode(const LossyFormat& format, ComponentType type, Quarter quarter) {
    quarter.bytes.resize(format.quarterBytes);
    QuarterSamples samples;
    (quarter.isFallback ? decompressLossyCompressedSubblockFallback : decompressLossyCompressedSubblockDQuad)(
        format, type, quarter.bytes, samples);
    return samples;
}

TEST_P(LossyCodec, KnownQuarters) {
    constexpr bool kFallback = true;
    const struct {
        CodecClass pixelClass;
        ZQVTextureFootprint footprint;
        Values values;
        const char* bytes;
        Values decoded = {};  ///< Empty if exact.
        bool isFallback = false;
        ComponentType type = Unorm;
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
        {RG8,
         Percent75,
         {{0, 5, 8, 24, 100, 200, 250, 255}, {7}},
         "87 00 07 00 04 10 60 20 83 0C 9F 3F",
         {{0, 5, 9, 25, 101, 201, 249, 255}, {7}}},
        {RG8, Percent62, {{10, 13}, {20, 23}}, "89 02 05 E0 81 07 1E 78"},
        {RG8, Percent50, {{10, 13}, {20, 23}}, "89 02 05 E0 81 07 1E 78"},
        {RGB10A2,
         Percent50,
         {{200, 210, 220, 230, 240, 250, 205, 215}, {100}, {0}, {1}},
         "03 08 32 64 04 A0 00 14 E0 01 28 20 03 05 F0 00"},
    };
    for (const auto& known : cases) {
        SCOPED_TRACE(known.bytes);
        const LossyFormat& format = *LossyFormat::find(known.pixelClass, known.footprint);
        const Quarter quarter = encode(format, known.type, known.values);
        EXPECT_EQ(quarter.bytes, fromHex(known.bytes));
        EXPECT_EQ(quarter.isFallback, known.isFallback);
        EXPECT_EQ(decode(format, known.type, {fromHex(known.bytes), known.isFallback}),
                  quarterOf(known.decoded.empty() ? known.values : known.decoded));
    }
}

TEST_P(LossyCodec, SignedAndFloatingPointCorners) {
    const LossyFormat& pair = *LossyFormat::find(RG16, Percent50);
    const LossyFormat& single = *LossyFormat::find(R16, Percent50);
    // Straddling zero is tested with one base bit less only where bits are shared.
    EXPECT_EQ(encode(pair, Sint, {{0xFFFE, 60}, {0xFFFE, 60}}).bytes[0], 0x66);
    EXPECT_EQ(encode(single, Sint, {{0xFFFE, 60}}).bytes[0] & 0xF, 5);
    EXPECT_EQ(encode(single, Unorm, {{65534, 65535}}).bytes[0] & 0xF, 1);
    // A component that gave its only code bit away takes -1 for zero.
    EXPECT_EQ(decode(pair, Sint, encode(pair, Sint, {{0xFFFF}, {0, 100}}))[0][0], 0u);
    EXPECT_EQ(decode(single, Snorm, encode(single, Snorm, {{0x8001}}))[0][0], 0x8000u);

    // A sum beyond the component is clamped, not taken for an infinity.
    EXPECT_EQ(decode(*LossyFormat::find(RG16, Percent75), Float, {fromHex("FF FF 0F 00 00 F8")})[1][0], 0xFFFFu);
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
    for (const uint32_t special : {0x8000, 0x7C00, 0xFE01}) {
        EXPECT_TRUE(encode(single, Float, {{special}}).isFallback);
        EXPECT_FALSE(encode(single, Float, {{1, special}}, 0x55).isFallback);
    }
}

TEST(DQuadLayout, EveryTupleOfModesFitsItsQuarter) {
    unsigned formats = 0;
    for (uint8_t pixelClass = 0; pixelClass < kPixelClassCount; ++pixelClass) {
        for (const ZQVTextureFootprint footprint : {Percent75, Percent62, Percent50}) {
            const LossyFormat* format = LossyFormat::find(CodecClass{pixelClass}, footprint);
            if (!format) {
                continue;
            }
            ++formats;
            DQuadModes modes{};
            do {
                const DQuadLayout layout = DQuadLayout::of(*format, modes);
                ASSERT_LE(std::accumulate(layout.codeBits.begin(), layout.codeBits.end(), 0), layout.slotBits);
                ASSERT_LE(layout.slotBits, std::min<size_t>(60, 8 * format->quarterBytes / kDQuadSlots));
            } while (nextModes(*format, modes));
        }
    }
    EXPECT_EQ(formats, 39u);
}

TEST(DQuadLayout, SharesBits) {
    const struct {
        CodecClass pixelClass;
        DQuadModes modes;
        PerComponent<int> baseBits, codeBits;
        unsigned slotBits, paddingBits;
    } cases[] = {
        {RGBA16, {5, 5, 5, 5}, {15, 15, 15, 15}, {6, 6, 6, 6}, 24, 0},
        {RGBA16, {0, 15, 15, 15}, {16, 10, 9, 10}, {0, 9, 8, 9}, 26, 4},
        {RGBA16, {9, 0, 0, 0}, {16, 16, 16, 16}, {11, 0, 1, 1}, 23, 6},
        {RG8, {0, 5}, {0, 8}, {0, 5}, 6, 3},
        {RGB10A2, {5, 5, 5, 0}, {10, 10, 10, 2}, {3, 3, 3, 0}, 11, 0},
        {RGBA32, {0, 15, 15, 15}, {32, 20, 19, 19}, {1, 19, 18, 18}, 56, 2},
    };
    for (const auto& known : cases) {
        const LossyFormat& format = *LossyFormat::find(known.pixelClass, Percent50);
        const DQuadLayout layout = DQuadLayout::of(format, known.modes);
        for (unsigned c = 0; c < kMaxComponents; ++c) {
            EXPECT_EQ(format.compBits[c] - layout.baseShift[c], known.baseBits[c]);
            EXPECT_EQ(layout.codeBits[c], known.codeBits[c]);
        }
        EXPECT_EQ(layout.slotBits, known.slotBits);
        EXPECT_EQ(layout.paddingBits, known.paddingBits);
    }
}

TEST_P(LossyCodec, ATwoBitComponentWithoutBitsIsNeverWrittenAndWarnsWhenRead) {
    const LossyFormat& format = *LossyFormat::find(RGB10A2, Percent50);
    EXPECT_TRUE(encode(format, Unorm, {{0, 50}, {0, 50}, {0, 50}, {0, 1}}).isFallback);

    for (const auto& known : {std::pair{Unorm, QuarterSamples{}}, {Sint, quarterOf({{512}, {512}, {512}, {0}})}}) {
        const auto read = [&] { EXPECT_EQ(decode(format, known.first, {fromHex("DB 02")}), known.second); };
        EXPECT_EQ(
            test::captureStandardError(read),
            "lossy decompress dquad warning: invalid 2-bit region (mode[3]=1 end_level[3]=-3 start_level[3]=-3\n");
    }
}

void expectWithinDroppedBits(const Pixels& before, const Pixels& after, ComponentType type) {
    const CodecClass pixelClass = before.config.pixelClass;
    const LossyFormat& format = *LossyFormat::find(pixelClass, before.config.footprint);
    for (size_t offset = 0; offset < before.bytes.size(); offset += pixelFormatInfo(pixelClass).sampleBytes) {
        const Components written = unpackSample(pixelClass, &before.bytes[offset]);
        const Components read = unpackSample(pixelClass, &after.bytes[offset]);
        for (unsigned c = 0; c < format.componentCount; ++c) {
            const bool isSigned = type == Snorm || type == Sint;
            const uint32_t zero = isSigned ? format.maximum[c] / 2 + 1 : 0;
            const int64_t coded = written[c] ^ zero;
            const int64_t merged = type == Snorm && coded == 1 && read[c] != written[c] ? 0 : coded;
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
        for (unsigned round = 0; format && round < 70; ++round) {
            const auto type = static_cast<ComponentType>(round % 7);
            SCOPED_TRACE(describe(config) + ", type " + std::to_string(round % 7));
            const Extent valid =
                round % 2 ? subblock
                          : Extent{unsigned(random() % subblock.width + 1), unsigned(random() % subblock.height + 1)};
            const Pixels pixels(config, valid, randomContent(config.pixelClass, random));
            const StoredMacroblock stored = compress(pixels, type);
            ASSERT_LE(stored.used, format->subblockBytes());
            ASSERT_EQ(stored.slot[format->subblockBytes()], 0xCD);
            ASSERT_NO_FATAL_FAILURE(expectWithinDroppedBits(
                pixels, decompress(config, stored.headers, stored.slot, type).cropped(valid), type));
        }
    }
}

TEST_P(LossyCodec, AStreamThatFillsTheFootprintExactlyStaysLossless) {
    // Widths of 4, 4, 3 and 3 bits cost 32 times each with their offsets: 448 bits. Reducing one component's region 0
    // saves 7 bits and takes 8.
    const auto withCost = [](bool oneMoreBit) {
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
    EXPECT_EQ(compress(Pixels(configOf(RGBA8), {8, 4}, withCost(true))).headers[0], 0x40);
    EXPECT_GE(compress(Pixels(half, {8, 4}, withCost(true))).headers[0], kLossyHeader);
}

TEST_P(LossyCodec, SampleCountAndOrderOnlyPlaceTheSamples) {
    std::mt19937 random(5);
    Bytes stored(128);
    std::ranges::generate(stored, [&] { return 100 + random() % 24; });
    const Bytes expected = compress(decompress(configOf(RGBA8, Percent50), {127}, stored).cropped({8, 4})).data();
    for (const CompressorConfig& config : allConfigs()) {
        if (config.pixelClass != RGBA8 || config.footprint != Percent50) {
            continue;
        }
        SCOPED_TRACE(describe(config));
        const Extent subblock = subblockOf(config);
        const Pixels pixels = decompress(config, {127}, stored).cropped(subblock);
        EXPECT_EQ(compress(pixels).headers[0], kLossyHeader);
        EXPECT_EQ(compress(pixels).data(), expected);
        // Empty quarters are fallbacks. Two samples are transposed.
        EXPECT_EQ(compress(pixels.cropped({subblock.width / 2, subblock.height})).headers[0],
                  config.samples == 2 ? 0xFA : 0xFC);
    }
}

TEST_P(LossyCodec, ALossySubblockBeyondTheSlotGetsTheErrorColour) {
    const Pixels pixels = decompress(configOf(RGBA8, Percent50), fromHex("7F 7F 7F 03 F0 F0 F0 00"), {});
    const auto expected = [](unsigned x, unsigned y, unsigned) {
        return y >= 8 && (x < 8) == (y >= 12) ? Components{255, 0, 255, 255} : Components{};
    };
    EXPECT_EQ(pixels.bytes, Pixels(pixels.config, {16, 16}, expected).bytes);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
