/*
 * Checks the codec's lossless streams byte for byte, in both directions and through GoogleTest.
 * Pixels come from content functions of x, y and sample. The tests compress them and compare
 * headers, stream bytes and the count of bytes used, or decode hand-written streams and compare
 * the pixels. A stream that the decoder refuses must give a fixed error colour and consume
 * nothing, which several tests rely on to tell rejection from a wrong decode. Most expectations
 * concern one subblock of 32 samples, whose pixel size depends on the sample count: 8x4 for one
 * sample, 4x4 for two and 4x2 for four.
 */
#include "tests/codec/every_target.h"

#include <numeric>
#include <set>

namespace ZQV::VantorCompressionGen2 {
namespace {

using enum CodecClass;
using Content = Pixels::Content;

// The suite name is only an alias of the shared fixture, whose target_ member is built before a
// test body and lives until after it, so everything inside a TEST_P runs under that one target.
ON_EVERY_TARGET(LosslessCodec);

// Changes only the sample count and keeps the other fields that configOf chose for the class. The
// subblock's pixel size changes with it, because subblockOf reads the same field.
CompressorConfig withSamples(CodecClass pixelClass, unsigned samples) {
    CompressorConfig config = configOf(pixelClass);
    config.samples = samples;
    return config;
}

// Passes a single header, so only the subblock at the origin is described, and crops the result to
// that subblock. The data may be shorter or longer than the stream; used, when given, receives the
// bytes that the decoder consumed.
Bytes firstSubblock(const CompressorConfig& config, uint8_t header, const Bytes& data, size_t* used = nullptr) {
    return decompress(config, {header}, data, {}, used).cropped(subblockOf(config)).bytes;
}

// The error colour has component 1 at zero and the others at full scale. Built with packSample, so
// it follows the class's own layout; CodesSizesAndErrorColours pins the same colours as literal
// bytes.
Bytes errorFill(CodecClass pixelClass) {
    return repeated(packSample(pixelClass, {~0u, 0, ~0u, ~0u}));
}

// One odd sample among equal ones gives a stream with a single deviation, whose position is known.
// The captures are copies, since the returned function outlives the arguments.
Content allBut(Components rest, std::array<unsigned, 3> where, Components odd) {
    return [=](unsigned x, unsigned y, unsigned s) { return std::array{x, y, s} == where ? odd : rest; };
}

// With four samples, 4 * x + s runs through 0 to 15, so component 0 covers 105 to 120 and
// component 1 covers 100 to 115, always 5 apart. Only the last sample of a 4x2 subblock, at x 3, y
// 1, s 3, takes lastAlpha; pass equal alphas for a constant one.
Content twoRampsAndAlpha(uint32_t alpha, uint32_t lastAlpha) {
    return [=](unsigned x, unsigned y, unsigned s) {
        return Components{105 + 4 * x + s, 100 + 4 * x + s, 7, x == 3 && y == 1 && s == 3 ? lastAlpha : alpha};
    };
}

// Gives 10 to 17 across an 8-pixel row, the same in each row.
Components ramp(unsigned x, unsigned, unsigned) {
    return {10 + x};
}

// The last sample in a subblock of two or four samples per pixel: 4x4 pixels end at (3, 3) and 4x2
// pixels at (3, 1).
constexpr std::array<unsigned, 3> kLastOfTwo{3, 3, 1}, kLastOfFour{3, 1, 3};

/// The stream gives these pixels under its own header, and is rejected under the next one.
void expectDecodes(const Pixels& pixels, uint8_t header, const Bytes& data, size_t bytes) {
    // Deliberately shared by both decodes: the first must set it to the stream length, and the
    // second must bring it back to zero.
    size_t used = 0;
    EXPECT_EQ(firstSubblock(pixels.config, header, data, &used), pixels.bytes);
    EXPECT_EQ(used, bytes);
    // Needs a stream whose header has no valid successor for the same data. For R8, 0xC3 goes with
    // four bytes, and 0xC4 would claim a fifth that the fields do not account for.
    EXPECT_EQ(firstSubblock(pixels.config, header + 1, data, &used), errorFill(pixels.config.pixelClass));
    EXPECT_EQ(used, 0u);
}

// Pins the exact encoder output, so a change in which form the encoder prefers fails here even if
// the pixels still round-trip. Each case runs under every offered configuration with its class and
// sample count, lossy footprints included: a stream that fits the footprint has to stay the same
// there.
TEST_P(LosslessCodec, KnownStreams) {
    const struct {
        CodecClass pixelClass;
        unsigned samples;
        Content content;
        uint8_t header;
        const char* data;
    } cases[] = {
        {R8, 1, ramp, 0xC3, "A0 50 15 00"},
        {R8, 1, allBut({50}, {7, 3, 0}, {51}), 0x83, "21 53 F1 0F"},
        {R8, 2, allBut({100}, kLastOfTwo, {103}), 0x84, "43 A6 A2 AA 1A"},
        {R8, 4, allBut({10}, kLastOfFour, {12}), 0x84, "A3 A0 A2 AA 0A"},
        {R10, 1, allBut({0}, {0, 0, 0}, {1023}), 67, "01 00 54 40"},
        {R12, 1, allBut({0}, {0, 0, 0}, {4095}), 68, "01 00 50 01 01"},
        {R16, 1, [](unsigned x, unsigned y, unsigned) { return Components{1000 + 3 * x - 2 * y}; }, 133,
         "01 FA 40 D5 80 3F"},
        {RG10, 1, [](unsigned x, unsigned, unsigned) { return Components{x}; }, 11,
         "65 04 0C 00 40 C1 FB A3 AA AA A8 0A"},
        {RG12, 1, [](unsigned x, unsigned, unsigned) { return Components{x}; }, 12,
         "65 04 0C 00 00 14 BC 3F AA AA 8A AA 00"},
        {RG10, 1, allBut({}, {1, 0, 0}, {1023, 1023}), 6, "93 00 00 00 00 55 00"},
        {RG12, 1, allBut({}, {1, 0, 0}, {4095, 4095}), 7, "93 00 00 00 00 50 05 00"},
        {RG8, 4,
         [](unsigned x, unsigned y, unsigned s) {
             // Over the 4x2 subblock v takes each value from 100 to 131 once. Component 0 stays 5
             // above component 1 except in the last sample, where it is 9 above: 140 against 131.
             const uint32_t v = 100 + 4 * x + s + 16 * y;
             return Components{v + (x == 3 && y == 1 && s == 3 ? 9 : 5), v};
         },
         0x19, "6F 62 C1 DA 8F 08 67 DF FA 97 50 4A 10 6A 4D 96 65 21 21 65 A5 A5 25 A5 05 05"},
        {RGB565, 1, allBut({}, {1, 0, 0}, {1}), 6, "6C 0C 00 00 00 54 FD"},
        {RGB565, 2, allBut({20, 17, 2}, kLastOfTwo, {21, 17, 2}), 7, "6C 0C 00 34 12 15 FF 00"},
        {RGB565, 2, allBut({20, 40, 20}, kLastOfTwo, {21, 42, 21}), 8, "93 4D 04 00 05 2A AA AA 00"},
        {RGB565, 4, allBut({10, 20, 7}, kLastOfFour, {11, 22, 7}), 8, "93 0D 04 80 3A 2A AA AA 00"},
        {RGBA4, 1, [](unsigned x, unsigned, unsigned) { return Components{0, x}; }, 12,
         "A3 8C 81 00 30 00 05 EF 8F AA AA A2 2A"},
        {RGBA4, 1, [](unsigned x, unsigned, unsigned) { return Components{x % 4, 0, x % 4}; }, 13,
         "73 A0 01 04 00 00 EE 44 EE 44 EE 44 EE 44"},
        {RGBA4, 2, allBut({1, 2, 4, 8}, {0, 0, 1}, {1, 2, 5, 8}), 7, "63 B0 01 00 21 84 54 FD"},
        {RGBA4, 4, allBut({4, 3, 2, 1}, {0, 0, 1}, {5, 3, 3, 1}), 7, "73 B0 01 00 32 12 54 FD"},
        {RGB5A1, 2, allBut({1, 1, 1, 0}, kLastOfTwo, {1, 1, 1, 1}), 7, "63 0C 02 00 21 04 15 80"},
        {RGB5A1, 4, allBut({15, 10, 7, 1}, kLastOfFour, {18, 13, 7, 1}), 9, "93 8D 81 00 45 9D 2A AA AA 01"},
        {A1RGB5, 4, allBut({1, 15, 10, 7}, kLastOfFour, {1, 18, 13, 7}), 9, "63 B2 01 04 8B 3A 2A AA AA 01"},
        {RG11B10, 2, allBut({100, 200, 300}, kLastOfTwo, {100, 201, 300}), 10, "83 0D 00 00 64 40 06 4B 15 FF 00"},
        {RG11B10, 4,
         [](unsigned x, unsigned y, unsigned s) {
             // v runs from 960 to 991. Halving drops y, as the other terms are even, so component
             // 2 is 489 + 4 * x + s, from 489 to 504, and does not depend on the row.
             const uint32_t v = 960 + 8 * x + 2 * s + y;
             return Components{960, v, v / 2 + 9};
         },
         23, "23 4C 18 00 C0 73 5E 02 EA AA EC EE EA BE 4D 24 62 62 62 32 42 66 62 02"},
        {RGB10A2, 1, [](unsigned x, unsigned, unsigned) { return Components{100 + x, 100 + x, 100 + x, 3}; }, 14,
         "B3 CC 81 00 00 9C 01 C0 05 EF 8F AA AA A2 2A"},
        {RGB10A2, 4, twoRampsAndAlpha(3, 2), 21, "33 0C 02 01 05 AC 71 C0 15 7D EB FF FD 6B 29 59 96 25 42 66 62 12"},
        {RGB9E5, 2, allBut({100, 200, 300, 15}, kLastOfTwo, {100, 200, 300, 16}), 10,
         "63 0C 06 00 40 06 19 CB 57 F1 0F"},
        {RGB9E5, 4, twoRampsAndAlpha(31, 26), 24,
         "33 0C 06 02 52 60 CD 81 FF 93 BE F5 FF FE B5 94 2C CB 92 24 CA B2 24 4B 08"},
        {RGBA8, 1, allBut({60, 50, 200, 255}, {7, 3, 0}, {61, 51, 200, 255}), 10, "93 8D 01 00 0A 32 C8 FF 15 FF 00"},
        {RGBA8, 2, allBut({60, 50, 200, 255}, kLastOfTwo, {61, 51, 200, 255}), 10, "93 8D 01 00 0A 32 C8 FF 15 FF 00"},
        {RGBA8, 4, twoRampsAndAlpha(255, 250), 23,
         "33 0C 06 41 05 6B 07 FF 3F E9 5B FF EF 5F 4B C9 B2 2C 49 A2 2C 4B B2 84"},
        {RGBA10XR, 4, twoRampsAndAlpha(1023, 1018), 25,
         "33 0C 06 02 52 C0 1A 07 FC FF 93 BE F5 FF FE B5 94 2C CB 92 24 CA B2 24 4B 08"},
        {RGBA32, 1, [](unsigned x, unsigned, unsigned) { return Components{5 - x % 2}; }, 12,
         "60 8C 01 00 00 05 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 55 55 55 55 00"},
        {RGBA32, 2, allBut({60, 50, 200, 255}, kLastOfTwo, {61, 51, 200, 255}), 12,
         "93 8D 01 00 00 0A 00 00 00 32 00 00 00 C8 00 00 00 FF 00 00 00 11 01 FF 00 00"},
    };
    for (const auto& known : cases) {
        for (const CompressorConfig& config : allConfigs()) {
            // Configurations that store uncompressed are left out, because they never produce the
            // compressed streams listed here.
            if (config.pixelClass != known.pixelClass || config.samples != known.samples || config.storeUncompressed) {
                continue;
            }
            SCOPED_TRACE(describe(config) + ": " + known.data);
            const Pixels pixels(config, subblockOf(config), known.content);
            const StoredMacroblock stored = compress(pixels);
            EXPECT_EQ(stored.headers[0], known.header);
            EXPECT_EQ(stored.data(), fromHex(known.data));
            // Decodes the recorded bytes rather than the encoder's slot, so the decoder is checked
            // against the table even when the encoder has gone wrong.
            expectDecodes(pixels, known.header, fromHex(known.data), stored.used);
            // Under the lossless footprint the encoder also has to zero the remainder of the
            // subblock's raw size. Only the first rawBytes are examined, since just one subblock
            // is covered.
            if (config.footprint == ZQVTextureFootprint::Lossless) {
                const auto rest =
                    std::span(stored.slot).first(pixelFormatInfo(known.pixelClass).rawBytes).subspan(stored.used);
                EXPECT_EQ(std::ranges::count(rest, 0), std::ssize(rest));
            }
        }
    }
}

// These streams are valid but differ from what the encoder here would choose, so only decoding is
// checked. Don't add a compress comparison to this table.
TEST_P(LosslessCodec, FormsThatOnlyTheGpuWrites) {
    // Zero is no real sample count, so it can serve as the default that matches each configuration
    // of the class.
    constexpr unsigned kAnySamples = 0;
    // The odd sample has the same value as the rest, which makes the content constant.
    const auto everywhere = [](Components value) { return allBut(value, {}, value); };
    const struct {
        CodecClass pixelClass;
        uint8_t header;
        const char* data;  ///< Zeros follow
        Content content;
        unsigned samples = kAnySamples;
    } cases[] = {
        // A head alone, with any padding set.
        {R8, 0x61, "70 03", everywhere({0x37})},
        {R8, 0x61, "50 FA", everywhere({0xA5})},
        {R16, 194, "00 8D 04", everywhere({0x1234})},
        {RG8, 0xC3, "18 80 04 0D", everywhere({0x12, 0x34})},
        {RGB565, 4, "63 0C 00 11 1D", everywhere({17, 40, 3})},
        {RGBA4, 5, "63 8C 01 00 21 84", everywhere({1, 2, 4, 8})},
        {RGB5A1, 5, "63 8C 01 C0 51 8C", everywhere({17, 2, 3, 1})},
        {RGB10A2, 7, "63 8C 01 00 58 0A 30 80", everywhere({600, 2, 3, 2})},
        {RGBA10XR, 9, "63 8C 01 00 80 A5 00 03 FC 0F", everywhere({600, 2, 3, 1023})},
        {RGBA32, 10, "73 8C 01 00 00 FF FF FF FF 07 00 00 00 03 00 00 00 04 00 00 00 00", everywhere({6, 7, 3, 4})},
        // A narrower component adds the top bits of its reference, down to a single one.
        {RG11B10, 7, "73 4C 00 F8 05 E0 EE 01", everywhere({1505, 1500, 757})},
        {RGB9E5, 8, "63 8C 09 00 18 00 F2 00 01", everywhere({1, 400, 3, 27})},
        {A1RGB5, 5, "73 8C 01 00 04 24", everywhere({1, 2, 16, 4})},
        // Wider fields than the pixels need, up to a stream as long as the raw form.
        {RG8, 0x0B, "18 01 19 32 00 00 00 00 00 00 00 04", allBut({100, 200}, kLastOfTwo, {101, 200}), 2},
        {RG8, 0x13, "00 09 19 72 03", allBut({100, 200}, {0, 0, 1}, {101, 199}), 2},
        {RG8, 0xCB, "04 88 82 0C 00 00 00 00 00 00 00 04", allBut({60, 50}, kLastOfTwo, {61, 51}), 2},
        {R8, 0x9F, "7E 03 08", everywhere({0x37})},
        // One component has no reference to add.
        {R32, 5, "13 14 00 00 00 00", everywhere({5})},
        // A flagged reference moves in RGBA8 and adds itself elsewhere.
        {RGBA8, 0x07, "73 8E 09 00 05 06 64 09", everywhere({105, 6, 100, 109})},
        {RGBA16, 0x0C, "73 8E 09 00 50 00 60 00 40 06 90 00 00", everywhere({17, 12, 100, 21})},
        // Component 0 is a plane with slopes 2 and -1.
        {RG8, 0x85, "19 00 C5 41 95 3C", [](unsigned x, unsigned y, unsigned) { return Components{20 + 2 * x - y, 7}; },
         1},
        // Component 0 is a decorrelated tree without residuals: each level adds the reference again.
        {RG8, 0x44, "1D 00 45 40 15",
         [](unsigned x, unsigned y, unsigned) {
             // The root of the tree, at pixel (3, 1), holds 21, and each step away from it adds 1.
             // The loop counts those steps by following getNeighbor to the root, so it ends only
             // because the chain from each pixel leads there; a direct child of the root gets 22.
             uint32_t value = 21;
             for (Position p{uint8_t(x), uint8_t(y)}; p.x != 3 || p.y != 1; p = p.getNeighbor()) {
                 ++value;
             }
             return Components{value, 1};
         },
         1},
        // Fields of 8 bits for a 5-bit component, all zero but the first, 0x23.
        {RGB565, 35, "60 8C 03 01 00 23", allBut({1}, {1, 0, 0}, {4}), 1},
    };
    for (const auto& known : cases) {
        for (const CompressorConfig& config : allConfigs()) {
            // The other footprints are skipped because some of these streams are as long as the
            // raw form.
            if (config.pixelClass == known.pixelClass && config.footprint == ZQVTextureFootprint::Lossless &&
                (known.samples == kAnySamples || known.samples == config.samples)) {
                SCOPED_TRACE(describe(config) + ": " + known.data);
                // No encoder result exists to compare with, so the expected length comes from the
                // header through losslessBytes.
                expectDecodes(Pixels(config, subblockOf(config), known.content), known.header, fromHex(known.data),
                              pixelFormatInfo(known.pixelClass).losslessBytes(known.header));
            }
        }
    }
}

// Round trip over the lossless configurations, including those that store uncompressed. Content is
// random, but only pixels inside the valid extent are compared; what the decoder gives outside it
// is left open.
TEST_P(LosslessCodec, EveryConfigurationGivesItsPixelsBack) {
    // One fixed seed for the whole test: the content differs between rounds but is the same in
    // each run, so a failure can be repeated. Adding or reordering configurations changes the
    // content that later ones receive.
    std::mt19937 random(1);
    for (const CompressorConfig& config : allConfigs()) {
        if (config.footprint != ZQVTextureFootprint::Lossless) {
            continue;
        }
        const Compressor codec = *Compressor::find(config);
        const Extent subblock = subblockOf(config);
        for (unsigned round = 0; round <= subblock.width * subblock.height; ++round) {
            // Round 0 covers the whole macroblock. The later rounds visit each partial size of the
            // first subblock once: with a width of 8, rounds 1 to 7 give 2x1 to 8x1, round 8 gives
            // 1x1, round 9 gives 2x2 and round 32 gives 1x4.
            const Extent valid = round == 0 ? Extent{codec.macroblockWidth(), codec.macroblockHeight()}
                                            : Extent{round % subblock.width + 1, (round - 1) / subblock.width + 1};
            const Pixels pixels(config, valid, randomContent(config.pixelClass, random));
            const StoredMacroblock stored = compress(pixels);
            size_t used = 0;
            // The whole slot is passed, not just the used part, so the decoder has to find the
            // stream lengths from the headers. The next check confirms that it stops where the
            // encoder did.
            ASSERT_EQ(decompress(config, stored.headers, stored.slot, {}, &used).cropped(valid).bytes, pixels.bytes)
                << describe(config);
            ASSERT_EQ(used, stored.used) << describe(config);
        }
    }
}

TEST_P(LosslessCodec, CodesSizesAndErrorColours) {
    // Classes in one row share their header codes and sizes. A constant subblock stores one packed
    // sample, and rawBytes is the size of 32 packed samples, so RGBA10XR has 5 and 160 bytes
    // although its pixels take 8 bytes each.
    const struct {
        std::vector<CodecClass> classes;
        uint8_t constantCode, constantBytes, rawCode;
        size_t rawBytes;
    } codes[] = {
        {{R8}, 0x60, 1, 31, 32},
        {{R10}, 1, 2, 39, 40},
        {{R12}, 1, 2, 47, 48},
        {{R16, RG8, RGB565, RGBA4, RGB5A1, A1RGB5}, 1, 2, 63, 64},
        {{RG10}, 2, 3, 79, 80},
        {{RG12}, 2, 3, 95, 96},
        {{RG16, RG11B10, RGB10A2, RGB9E5, RGBA8, R32}, 3, 4, 127, 128},
        {{RG32, RGBA16}, 7, 8, 255, 256},
        {{RGBA10XR}, 4, 5, 159, 160},
        {{RGBA32}, 7, 16, 255, 512},
    };
    // Indexed by the value of CodecClass, so the strings must stay in the order of its
    // enumerators; a class inserted in the middle needs its string at the same place.
    const char* const errorColours[kPixelClassCount] = {"FF",
                                                        "C0 FF",
                                                        "F0 FF",
                                                        "FF FF",
                                                        "FF 00",
                                                        "C0 FF 00 00",
                                                        "F0 FF 00 00",
                                                        "1F F8",
                                                        "0F FF",
                                                        "1F FC",
                                                        "C1 FF",
                                                        "FF FF 00 00",
                                                        "FF 07 C0 FF",
                                                        "FF 03 F0 FF",
                                                        "FF 01 FC FF",
                                                        "FF 00 FF FF",
                                                        "FF FF FF FF",
                                                        "FF FF FF FF 00 00 00 00",
                                                        "FF FF 00 00 FF FF FF FF",
                                                        "C0 FF 00 00 C0 FF C0 FF",
                                                        "FF FF FF FF 00 00 00 00 FF FF FF FF FF FF FF FF"};
    for (const auto& row : codes) {
        for (const CodecClass pixelClass : row.classes) {
            CompressorConfig config = configOf(pixelClass);
            SCOPED_TRACE(describe(config));
            const StoredMacroblock constant = compress(Pixels(config, {8, 4}, allBut({}, {}, {})));
            EXPECT_EQ(constant.headers[0], row.constantCode);
            EXPECT_EQ(constant.data(), Bytes(row.constantBytes, 0));
            // Holds only while compress hands the encoder a slot that is already filled with
            // nonzero bytes. The other compressed forms do clear the rest of their raw size, as
            // KnownStreams checks.
            EXPECT_NE(constant.slot[row.constantBytes], 0) << "a constant clears nothing behind itself";
            config.storeUncompressed = true;
            // A single covered pixel still stores a full raw subblock, with zeros for the pixels
            // outside the valid extent.
            const StoredMacroblock raw = compress(Pixels(config, {1, 1}, allBut({}, {}, {})));
            EXPECT_EQ(raw.headers[0], row.rawCode);
            EXPECT_EQ(raw.data(), Bytes(row.rawBytes, 0));
            // Header 30 with no data is a rejected combination for each class in the table.
            EXPECT_EQ(firstSubblock(config, 30, {}), repeated(fromHex(errorColours[toUnderlying(pixelClass)])));
        }
    }
}

// A plain TEST, since the set of configurations is the same whatever the target. The totals change
// whenever a configuration is added or removed: 205 in all, of which 130 are lossless and 75 are
// not.
TEST(CodecConfigurations, OnlyThoseOfTheFormatAreOffered) {
    const std::vector<CompressorConfig> configs = allConfigs();
    EXPECT_EQ(configs.size(), 205u);
    EXPECT_EQ(std::ranges::count(configs, ZQVTextureFootprint::Lossless, &CompressorConfig::footprint), 130);
    // The class alone is not enough: with the other fields at their defaults RG10 matches nothing,
    // so start from configOf.
    EXPECT_FALSE(Compressor::find({.pixelClass = RG10}));
    EXPECT_FALSE(Compressor::find({.pixelClass = RGBA8, .samples = 2, .order = SubblockOrder::Raster}));
    EXPECT_EQ(Compressor::find(configOf(RGBA10XR))->slotBytes(), 2048u);
    EXPECT_EQ(Compressor::find(configOf(R10))->slotBytes(), 2048u);
    for (const CompressorConfig& config : configs) {
        EXPECT_LE(Compressor::find(config)->slotBytes(), kMaxMacroblockBytes);
    }
}

// A header entry of 0 marks a subblock that is not stored; one that the valid extent touches even
// partly gets the constant code 0x60. For example, 9x5 pixels reach into a second column and a
// second row and so need four entries, while a width of 0 needs none. In Z order the entry after
// the first lies below it, so 16x4 pixels fill entries 0 and 2, but 0 and 1 in raster order.
TEST_P(LosslessCodec, OnlyCoveredSubblocksAreStored) {
    const struct {
        unsigned samples;
        SubblockOrder order;
        Extent valid;
        std::vector<size_t> entries;
    } cases[] = {
        {1, SubblockOrder::ZOrder, {16, 4}, {0, 2}},       {1, SubblockOrder::Raster, {16, 4}, {0, 1}},
        {2, SubblockOrder::ZOrder, {16, 4}, {0, 1, 4, 5}}, {4, SubblockOrder::ZOrder, {8, 3}, {0, 1, 2, 3}},
        {1, SubblockOrder::Tile, {9, 5}, {0, 1, 4, 5}},    {1, SubblockOrder::ZOrder, {0, 16}, {}},
    };
    for (const auto& [samples, order, valid, entries] : cases) {
        const StoredMacroblock stored = compress(Pixels({R8, samples, false, order}, valid));
        Bytes expected(stored.headers.size());
        for (const size_t entry : entries) {
            expected[entry] = 0x60;
        }
        EXPECT_EQ(stored.headers, expected);
    }
}

// Each raw byte holds its own index, so the decoded subblock, read row by row, shows where each
// byte of the stream lands.
TEST_P(LosslessCodec, RawOrder) {
    Bytes indices(kSubblockSamples);
    std::iota(indices.begin(), indices.end(), 0);
    // The index interleaves the coordinate bits, lowest first, as x, y, x, y, x. Pixel (5, 2) has
    // x bits 0 and 2 and y bit 1 set, which gives 1 + 16 + 8 = 25.
    EXPECT_EQ(firstSubblock(withSamples(R8, 1), 31, indices),
              (Bytes{0, 1, 4,  5,  16, 17, 20, 21, 2,  3,  6,  7,  18, 19, 22, 23,
                     8, 9, 12, 13, 24, 25, 28, 29, 10, 11, 14, 15, 26, 27, 30, 31}));
    // The samples of a pixel stay together, so the sample number is the lowest bit and the
    // interleaved x and y bits follow: pixel (2, 1) starts at 8 + 4 = 12.
    EXPECT_EQ(firstSubblock(withSamples(R8, 2), 31, indices),
              (Bytes{0,  1,  2,  3,  8,  9,  10, 11, 4,  5,  6,  7,  12, 13, 14, 15,
                     16, 17, 18, 19, 24, 25, 26, 27, 20, 21, 22, 23, 28, 29, 30, 31}));
    // Two sample bits come first, then x, y, x: pixel (2, 1) starts at 16 + 8 = 24.
    EXPECT_EQ(firstSubblock(withSamples(R8, 4), 31, indices),
              (Bytes{0, 1, 2,  3,  4,  5,  6,  7,  16, 17, 18, 19, 20, 21, 22, 23,
                     8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 26, 27, 28, 29, 30, 31}));
}

// RGBA10XR keeps each 10-bit component in the top of a 16-bit word. Packed forms drop the six low
// bits, so they read back as zero; only header 0xFF, with 256 bytes, returns whole words.
TEST_P(LosslessCodec, OnlyTheVerbatimCodeKeepsTheLowBitsOfWords) {
    const CompressorConfig config = configOf(RGBA10XR);
    const Bytes ones(256, 0xFF);
    EXPECT_EQ(firstSubblock(config, 0xFF, ones), ones);
    EXPECT_EQ(firstSubblock(config, 0x9F, ones), repeated(fromHex("C0 FF C0 FF C0 FF C0 FF")));

    // The two pixels differ only in low bits. Shifted right by 6, the words of both become 0x3FF,
    // 0x200, 1 and 0, so the encoder must see a constant and store it as one packed sample of 40
    // bits.
    Pixels pixels(config, {2, 1});
    pixels.bytes = fromHex("FF FF 00 80 40 00 3F 00  C0 FF 11 80 7F 00 00 00");
    EXPECT_EQ(compress(pixels).data(), fromHex("FF 03 18 00 00"));

    pixels.config.storeUncompressed = true;
    // The low bits are cut off, not rounded: 0x7F becomes 1 although it is just below 2 * 64. The
    // words give 1, 2, 3 and 0x3FF, packed from the lowest bit up.
    pixels.bytes = fromHex("7F 00 80 00 C0 00 C0 FF  00 00 00 00 00 00 00 00");
    Bytes packed = fromHex("01 08 30 C0 FF");
    packed.resize(160);
    EXPECT_EQ(compress(pixels).data(), packed);
    // The spare bits of a constant are ignored.
    EXPECT_EQ(firstSubblock(configOf(R10), 1, ones), repeated(fromHex("C0 FF")));
}

// The encoder must prefer a compressed stream even when it saves just one unit, which is one byte
// for R8 and two for RGBA32, hence 31 of 32 and 510 of 512.
TEST_P(LosslessCodec, AStreamIsKeptUpToOneUnitBelowTheRawSize) {
    // Noise in all but a few top bits of each region sweeps the sizes around the raw size.
    for (const auto& [pixelClass, longest] : {std::pair{R8, 31u}, {RGBA32, 510u}}) {
        const PixelFormatInfo& info = pixelFormatInfo(pixelClass);
        std::mt19937 random(2);
        std::set<size_t> sizes;
        for (int round = 0; round < 600; ++round) {
            // Cycles through 1 to 5, so a mask loses from zero up to four top bits. Wide fields
            // give raw subblocks and narrower ones give sizes just below.
            const unsigned spread = round % 5 + 1;
            uint32_t masks[kRegions][kMaxComponents];
            for (auto& region : masks) {
                std::ranges::generate(region, [&] { return lowOnes(info.compBits[0] - random() % spread); });
            }
            const auto noise = [&](unsigned x, unsigned y, unsigned) {
                // Pixel (0, 0) stays zero in all components, because x + y is constant inside the
                // loop condition.
                Components values{};
                for (unsigned c = 0; c < kMaxComponents && x + y != 0; ++c) {
                    // Centres the noise on zero: a mask of 15 gives -8 to 7. Negative values wrap
                    // as unsigned. The region index splits 8x4 pixels into four blocks of 4x2,
                    // each with its own masks.
                    values[c] = (random() & masks[x / 4 * 2 + y / 2][c]) - masks[x / 4 * 2 + y / 2][c] / 2 - 1;
                }
                return values;
            };
            const StoredMacroblock stored = compress(Pixels(configOf(pixelClass), {8, 4}, noise));
            // The raw code and the raw size must go together: no compressed stream may reach that
            // size, and no raw one may be shorter.
            ASSERT_EQ(stored.used == info.rawBytes, stored.headers[0] == info.rawCode);
            sizes.insert(stored.used);
        }
        // The set is sorted, so these are the largest and second largest sizes seen. Both must
        // turn up within the 600 seeded rounds; changing the seed, the number of rounds or the
        // noise can make the test miss one.
        EXPECT_EQ(*sizes.rbegin(), info.rawBytes);
        EXPECT_EQ(*std::next(sizes.rbegin()), longest);
    }
}

TEST_P(LosslessCodec, AStreamBeyondTheFootprintIsNeitherWrittenNorRead) {
    // Too steep a gradient for a short stream: 16 per row makes the R8 subblock take 25 bytes, one
    // more than three quarters of its 32 raw bytes.
    const auto steep = [](unsigned x, unsigned y, unsigned) { return Components{x + 16 * y}; };
    const StoredMacroblock lossless = compress(Pixels(configOf(R8), {8, 4}, steep));
    EXPECT_EQ(lossless.headers[0], 0xB8);
    EXPECT_EQ(lossless.used, 25u);

    const CompressorConfig within24 = configOf(R8, ZQVTextureFootprint::Percent75);
    EXPECT_EQ(firstSubblock(within24, 0xB8, lossless.data()), errorFill(R8));
    const StoredMacroblock lossy = compress(Pixels(within24, {16, 16}, steep));
    // All eight subblocks of the 16x16 macroblock fall back to the lossy form, and each takes its
    // full 24 bytes, 192 together.
    EXPECT_EQ(lossy.headers, Bytes(8, 0xF0));
    EXPECT_EQ(lossy.used, 192u);
}

TEST_P(LosslessCodec, ARejectedSubblockTakesNoBytes) {
    // The first header is refused, so the second must find its stream at the very start of the
    // data. If a rejected subblock advanced the position, the ramp at row 4 would not come back.
    const Pixels pixels = decompress(configOf(R8), {0xC4, 0xC3}, fromHex("A0 50 15 00"));
    EXPECT_EQ(pixels.cropped({8, 4}).bytes, errorFill(R8));
    EXPECT_EQ(pixels.cropped({8, 4}, 0, 4).bytes, Pixels(configOf(R8), {8, 4}, ramp).bytes);
    // A reduction of 2 from a width of 1.
    EXPECT_EQ(firstSubblock(configOf(R8), 0xC3, fromHex("A0 60 15 00")), errorFill(R8));

    // The slot has 128 bytes: a constant in front leaves the fourth raw subblock one byte short.
    const CompressorConfig half = configOf(R8, ZQVTextureFootprint::Percent50);
    // Header 0 takes no bytes, so four raw subblocks of 32 bytes fill the slot exactly. Entry 4 is
    // the subblock at (0, 8) in Z order, which is the one cropped here.
    size_t used = 0;
    EXPECT_EQ(decompress(half, {0, 31, 31, 31, 31}, {}, {}, &used).cropped({8, 4}, 0, 8).bytes, repeated({0}));
    EXPECT_EQ(used, 128u);
    EXPECT_EQ(decompress(half, {0x60, 31, 31, 31, 31}, {}, {}, &used).cropped({8, 4}, 0, 8).bytes, errorFill(R8));
    // One byte for the constant and 96 for the three raw subblocks that still fit; the fourth
    // would end at 129 and so adds nothing.
    EXPECT_EQ(used, 97u);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
