/*
 * Compares the codec on each target from codecTargets() with a slow reference coder, the
 * yardstick, and in larger runs with the results of the other targets. onEveryTarget selects a
 * target and runs a check under it; expectSameDecoding uses it to compare decoders with the
 * yardstick, and expectAgreement to compare the targets among themselves. Each test seeds its own
 * generator, so its inputs repeat from run to run.
 */
#include "tests/codec/every_target.h"
#include "tests/support/process.h"
#include "tests/support/yardstick/codec_yardstick.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

constexpr unsigned kComponentTypes = 7;

/// The yardstick is slow, so each of its answers is held against every processor at once.
void onEveryTarget(const std::function<void()>& check) {
    for (const int64_t target : codecTargets()) {
        SCOPED_TRACE(nameOfTarget(target));
        const CodecTarget chosen(target);
        // An ASSERT that fails in check leaves only check itself, so the remaining targets still
        // run and report under their own trace.
        check();
    }
}

// The yardstick decodes once, ahead of the loop over the targets. Pixels and the count of used
// bytes must both match, for damaged input as well as for valid streams.
void expectSameDecoding(const CompressorConfig& config, const Bytes& headers, const Bytes& slot, ComponentType type) {
    size_t expectedUse = 0;
    const Pixels expected = yardstick::decompress(config, headers, slot, type, &expectedUse);
    onEveryTarget([&] {
        size_t used = 0;
        ASSERT_EQ(decompress(config, headers, slot, type, &used).bytes, expected.bytes)
            << testing::PrintToString(headers) << testing::PrintToString(slot) << " type " << int(type);
        ASSERT_EQ(used, expectedUse);
    });
}

TEST(CodecYardstick, EveryConfigurationStoresTheSameBytesAtEveryExtent) {
    std::mt19937 random(1);
    for (const CompressorConfig& config : allConfigs()) {
        SCOPED_TRACE(describe(config));
        const Compressor codec = *Compressor::find(config);
        const Extent subblock = subblockOf(config);
        const unsigned extents = subblock.width * subblock.height;
        // The rounds before the last go through each extent inside one subblock, and the last
        // takes the whole macroblock. In a subblock 8 wide and 4 high, round 13 gives a width of
        // 13 % 8 + 1 = 6 and a height of 13 / 8 + 1 = 2. With those 32 extents, the step of 4
        // still lands on round 32.
        for (unsigned round = 0; round <= extents && !HasFailure(); round += config.storeUncompressed ? 4 : 1) {
            const Extent extent = round < extents ? Extent{round % subblock.width + 1, round / subblock.width + 1}
                                                  : Extent{codec.macroblockWidth(), codec.macroblockHeight()};
            const auto type = static_cast<ComponentType>(random() % kComponentTypes);
            const Pixels pixels(config, extent, randomContent(config.pixelClass, random));
            StoredMacroblock expected = yardstick::compress(pixels, type);
            onEveryTarget([&] {
                const StoredMacroblock stored = compress(pixels, type);
                ASSERT_EQ(stored.headers, expected.headers) << "round " << round << " type " << int(type);
                ASSERT_EQ(stored.data(), expected.data()) << "round " << round << " type " << int(type);
            });
            // The slot gets its full size only after the comparisons, which need it as the
            // yardstick left it.
            expected.slot.resize(codec.slotBytes());
            expectSameDecoding(config, expected.headers, expected.slot, type);
        }
    }
}

/// A stream's length must match its header, so few random ones are valid; sparse bits make short and valid ones likely.
TEST(CodecYardstick, EveryHeaderDecodesAlikeOverRandomPayloads) {
    std::mt19937 random(2);
    for (const CompressorConfig& config : allConfigs()) {
        if (config != configOf(config.pixelClass, config.footprint)) {
            continue;
        }
        SCOPED_TRACE(describe(config));
        const Compressor codec = *Compressor::find(config);
        const bool isLossy = config.footprint != ZQVTextureFootprint::Lossless;
        for (unsigned round = 0; round < 16 && !HasFailure(); ++round) {
            Bytes slot(codec.slotBytes());
            // Odd rounds combine two random numbers with AND, which leaves each bit set with a
            // chance of one in four.
            std::ranges::generate(slot, [&] { return random() & (round % 2 ? random() : ~0u); });
            const auto type = static_cast<ComponentType>(round % kComponentTypes);
            // A rejected subblock takes no bytes, so a run of headers tries each on the same payload.
            const unsigned first = round < 3 && !isLossy ? 0 : 0xF0;
            Bytes headers(codec.headerBytes());
            // The lambda holds next by reference, so the count carries on from one batch of
            // headers to the next. It may pass 255 within the last batch; such values wrap when
            // stored as bytes.
            for (unsigned next = first; next < 256;) {
                std::ranges::generate(headers, [&] { return next++; });
                test::captureStandardError([&] { expectSameDecoding(config, headers, slot, type); });
            }
        }
    }
}

/// What all processors make of the same input.
template <class Code>
auto agreedByEveryTarget(Code code) {
    // Empty until the first target has run. Each later result is compared with the one just before
    // it, so a failure names the target at which the result changed. With no targets at all, the
    // dereference at the end would have no value to read.
    std::optional<decltype(code())> agreed;
    onEveryTarget([&] {
        auto result = code();
        EXPECT_TRUE(!agreed || result == *agreed);
        agreed = std::move(result);
    });
    return std::move(*agreed);
}

void expectAgreement(const Pixels& pixels, ComponentType type, std::mt19937& random) {
    auto [headers, data] = agreedByEveryTarget([&] {
        const StoredMacroblock stored = compress(pixels, type);
        return std::pair(stored.headers, stored.data());
    });
    // Reads data by reference, so the same lambda decodes the intact stream first and the damaged
    // one after the flip.
    const auto decode = [&] { return decompress(pixels.config, headers, data, type).bytes; };
    agreedByEveryTarget(decode);
    // Without data there is no byte to flip, and the remainder by zero would be undefined.
    if (!data.empty()) {
        data[random() % data.size()] ^= 1u << random() % 8;
        agreedByEveryTarget(decode);
    }
}

/// Rare mixes of modes and widths need more macroblocks than the yardstick has time for. But every processor can be
/// held against the others.
TEST(CodecTargets, ManyMacroblocksAreCodedAlike) {
    std::mt19937 random(4);
    test::captureStandardError([&] {  // damaged quarters are reported there
        for (const CompressorConfig& config : allConfigs()) {
            SCOPED_TRACE(describe(config));
            const Compressor codec = *Compressor::find(config);
            const Extent extent{codec.macroblockWidth(), codec.macroblockHeight()};
            for (unsigned round = 0; round < 40 && !config.storeUncompressed && !HasFailure(); ++round) {
                const Pixels pixels(config, extent, randomContent(config.pixelClass, random));
                expectAgreement(pixels, static_cast<ComponentType>(round % kComponentTypes), random);
            }
        }
    });
}

/// Noise fills nearly all of a subblock's part of the slot, so nothing is left for what follows a cut one. A stream
/// spares the quieter regions some bits.
TEST(CodecTargets, MacroblocksFullOfNoiseAreCodedAlike) {
    std::mt19937 random(5);
    for (const CompressorConfig& config : allConfigs()) {
        SCOPED_TRACE(describe(config));
        const Compressor codec = *Compressor::find(config);
        const auto& widths = pixelFormatInfo(config.pixelClass).compBits;
        for (unsigned round = 0; round < 10 && !config.storeUncompressed && !HasFailure(); ++round) {
            std::array<std::array<unsigned, 4>, 4> quietBits;
            for (auto& row : quietBits) {
                std::ranges::generate(row, [&] { return round / 2 + random() % 4; });
            }
            // Odd rounds leave out the last column of the macroblock.
            const Pixels pixels(config, {codec.macroblockWidth() - round % 2, codec.macroblockHeight()},
                                [&](unsigned x, unsigned y, unsigned) {
                                    Components values{};
                                    std::ranges::transform(widths, values.begin(), [&](unsigned width) {
                                        // The more quiet bits a region of 4 by 2 pixels has, the
                                        // fewer random low bits remain: 8-bit components with 5
                                        // quiet bits keep 3. The min stops narrow components at
                                        // zero bits instead of letting the subtraction wrap.
                                        return random() &
                                               lowOnes(width - std::min(width, quietBits[y / 2 % 4][x / 4 % 4]));
                                    });
                                    return values;
                                });
            test::captureStandardError([&] { expectAgreement(pixels, ComponentType::Unorm, random); });
        }
    }
}

/// A quarter in which a single component varies has the shortest head, and so the longest codes. The noise around it
/// keeps the subblock lossy.
TEST(CodecTargets, NearlyConstantQuartersAmongNoiseAreCodedAlike) {
    std::mt19937 random(6);
    for (const CompressorConfig& config : allConfigs()) {
        SCOPED_TRACE(describe(config));
        const Compressor codec = *Compressor::find(config);
        const bool isLossy = config.footprint != ZQVTextureFootprint::Lossless;
        const unsigned components = pixelFormatInfo(config.pixelClass).componentCount;
        for (unsigned varying = 0; varying < components && isLossy; ++varying) {
            const Pixels pixels(config, {codec.macroblockWidth(), codec.macroblockHeight()},
                                [&](unsigned x, unsigned y, unsigned) {
                                    Components values{};
                                    for (unsigned c = 0; c < components; ++c) {
                                        // Constant are the left 4 by 2 pixels of each 8 by 4
                                        // block, but for the one varying component. Pixel (9, 5)
                                        // is inside, as 9 % 8 = 1 and 5 % 4 = 1; pixel (12, 5) is
                                        // noise, as 12 % 8 = 4.
                                        const bool isConstant = x % 8 < 4 && y % 4 < 2 && c != varying;
                                        values[c] = isConstant ? 0 : random();
                                    }
                                    return values;
                                });
            expectAgreement(pixels, ComponentType::Unorm, random);
        }
    }
}

/// Mixes of the forms that no encoder here writes need many payloads, so the faster coder finds each one's header.
TEST(CodecYardstick, RandomValidStreamsDecodeAlike) {
    std::mt19937 random(3);
    for (uint8_t index = 0; index < kPixelClassCount; ++index) {
        const CompressorConfig config = configOf(CodecClass{index});
        SCOPED_TRACE(describe(config));
        const Compressor codec = *Compressor::find(config);
        const PixelFormatInfo& info = pixelFormatInfo(config.pixelClass);
        Pixels scratch(config, {codec.macroblockWidth(), codec.macroblockHeight()});
        Bytes headers(codec.headerBytes()), slot(codec.slotBytes());
        unsigned accepted = 0;
        for (unsigned round = 0; round < 1000 && accepted < 40 && !HasFailure(); ++round) {
            // Without std::ref the algorithm would advance a copy of the generator, and every
            // round would try the same payload.
            std::generate_n(slot.begin(), info.rawBytes, std::ref(random));
            for (unsigned next = 0; next < 256;) {
                std::ranges::generate(headers, [&] {
                    const unsigned header = next++;
                    // The constant, raw and verbatim codes give way to 0, so that an accepted
                    // payload is not owed to one of these forms.
                    return header == info.constantCode || header == info.rawCode || header == info.verbatimCode()
                               ? 0
                               : header;
                });
                // A result other than zero means that some header fitted the payload. Only then is
                // the slow comparison worth its time.
                if (codec.decompressMacroblock(scratch.bytes.data(), scratch.stride, headers, slot) != 0) {
                    expectSameDecoding(config, headers, slot, {});
                    ++accepted;
                }
            }
        }
        // Without this count the test would also pass if no random stream were ever accepted and
        // nothing had been compared.
        EXPECT_GE(accepted, 40u);
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
