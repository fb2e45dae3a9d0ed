// The walk over a compressed level, on plain memory.
#include "tests/support/allocation_counter.h"
#include "tests/support/plain_level.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

namespace ZQV::VantorCompressionGen2 {
namespace {

using enum CodecClass;

constexpr CompressorConfig kRawRGBA8{.pixelClass = RGBA8, .storeUncompressed = true};

Pixels::Content solid(uint32_t value) {
    return [=](unsigned, unsigned, unsigned) { return Components{value, value, value, value}; };
}

// Never empty and never past the level: with a width of 37 and x = 30, the region is 1 to 7 wide.
// The level must not be empty, since its size is a divisor.
Rect randomRegion(Extent level, std::mt19937& random) {
    const uint32_t x = random() % level.width;
    const uint32_t y = random() % level.height;
    return {x, y, uint32_t(random() % (level.width - x) + 1), uint32_t(random() % (level.height - y) + 1)};
}

/// What the codec alone makes of a write: each macroblock that it touches is encoded afresh, and decoded.
void expectStoredByCodec(const PlainLevel& plain, Rect written, Pixels& model) {
    const Compressor& codec = plain.level.codec;
    const unsigned width = codec.macroblockWidth(), height = codec.macroblockHeight();
    // Starts at the corner of the first macroblock touched, not at the region's: for y = 19 and a
    // height of 16 the walk begins at 16.
    for (unsigned y = alignDown(written.y, height); y < written.y + written.height; y += height) {
        for (unsigned x = alignDown(written.x, width); x < written.x + written.width; x += width) {
            const Extent valid{std::min(width, model.extent.width - x), std::min(height, model.extent.height - y)};
            // The whole valid part is compressed, pixels outside the region included, because a
            // write that cuts a macroblock encodes it again together with its old pixels.
            const StoredMacroblock stored =
                compress(model.cropped(valid, x, y), plain.level.codec.config().componentType);
            ASSERT_EQ(plain.headersOf(x / width, y / height), stored.headers);
            ASSERT_EQ((StoredMacroblock{{}, plain.slotOf(x / width, y / height), stored.used}.data()), stored.data());
            // A lossy codec stores other pixels than it was given. The model takes over the
            // decoded ones, as later partial writes start from those and reads return them.
            if (codec.config().footprint != ZQVTextureFootprint::Lossless) {
                model.overlay(
                    decompress(codec.config(), stored.headers, stored.slot, plain.level.codec.config().componentType)
                        .cropped(valid),
                    x, y);
            }
        }
    }
}

void expectRegionsBehaveLikeAnArray(const CompressorConfig& config, bool isTiled, std::mt19937& random) {
    const Compressor codec = *Compressor::find(config);
    const Extent extent{2 * codec.macroblockWidth() + 5, codec.macroblockHeight() + 3};
    PlainLevel plain(config, extent, isTiled, random() % 2);
    Pixels model(config, extent);
    for (int round = 0; round < 4; ++round) {
        // The first round fills the level, since the model must match the memory everywhere before
        // partial writes merge with it.
        const Rect region = round == 0 ? Rect{0, 0, extent.width, extent.height} : randomRegion(extent, random);
        const Pixels pixels(config, {region.width, region.height}, randomContent(config.pixelClass, random));
        plain.write(pixels, region.x, region.y);
        model.overlay(pixels, region.x, region.y);
        ASSERT_NO_FATAL_FAILURE(expectStoredByCodec(plain, region, model));
    }
    const auto planes = std::pair(plain.metadata, plain.data);
    ASSERT_EQ(plain.read().bytes, model.bytes);

    // A read into wider rows leaves their ends alone.
    const Rect part = randomRegion(extent, random);
    Pixels padded(config, {part.width + 1, part.height});
    Pixels expected = padded;
    expected.overlay(model.cropped({part.width, part.height}, part.x, part.y), 0, 0);
    readCompressedRegion2D(plain.level, plain.image, part, padded.bytes.data(), padded.stride);
    ASSERT_EQ(padded.bytes, expected.bytes);
    ASSERT_EQ(std::pair(plain.metadata, plain.data), planes);
}

TEST(CompressedRegion, EveryKeyStoresWhatTheCodecMakesOfThePixels) {
    std::mt19937 random(1);
    unsigned keys = 0;
    for (const CompressorConfig& config : allConfigs()) {
        for (const bool isTiled : {true, false}) {
            if (isTiled ||
                (config.order == SubblockOrder::ZOrder && config.footprint == ZQVTextureFootprint::Lossless)) {
                ++keys;
                ASSERT_NO_FATAL_FAILURE(
                    expectRegionsBehaveLikeAnArray(withType(config, ComponentType::Sint), isTiled, random))
                    << describe(config);
            }
        }
    }
    EXPECT_EQ(keys, 307u);
}

TEST(CompressedRegion, RawAndCompressingWritersMergeIntoEachOthersMacroblocks) {
    // Each pixel holds its own index in the macroblock, 0 to 255, so the stored bytes tell which
    // pixel landed where. Byte 32 opens the second subblock, whose first pixel is 64 = 16 * 4 + 0
    // in Z order and 8 = 16 * 0 + 8 in raster order.
    const auto count = [](unsigned x, unsigned y, unsigned) { return Components{16 * y + x}; };
    for (const auto& [order, secondSubblock] : {std::pair{SubblockOrder::ZOrder, 64}, {SubblockOrder::Raster, 8}}) {
        const CompressorConfig raw{R8, 1, true, order};
        PlainLevel plain(raw, {16, 16});
        Pixels model(raw, {16, 16}, count);
        plain.write(model);
        EXPECT_EQ(plain.metadata, Bytes(8, 31));
        EXPECT_EQ(Bytes(&plain.data[0], &plain.data[8]), (Bytes{0, 1, 16, 17, 2, 3, 18, 19}));
        EXPECT_EQ(plain.data[32], secondSubblock);

        for (const bool storeUncompressed : {false, true}) {
            plain.level.codec = *Compressor::find({R8, 1, storeUncompressed, order});
            const Pixels patch(raw, {3, 2}, solid(storeUncompressed));
            // Both patches straddle x = 8 and y = 4, with columns 7 to 9 or 6 to 8 and rows 3 to
            // 4, so each cuts four subblocks.
            plain.write(patch, 7 - storeUncompressed, 3);
            model.overlay(patch, 7 - storeUncompressed, 3);
            EXPECT_EQ(plain.read().bytes, model.bytes);
            // The last subblock lies outside the patch, yet its header changes with the writer,
            // because merging encodes the whole macroblock again.
            EXPECT_EQ(plain.metadata[7] == 31, storeUncompressed);
        }
    }
}

TEST(CompressedRegion, OnlyMacroblocksThatTheRegionCutsTakeTheQueue) {
    PlainLevel plain(kRawRGBA8, {20, 20});
    // None of the headers expected below has this value, so a 0 for a subblock past the edge must
    // have been written and not merely left.
    std::ranges::fill(plain.metadata, 0xA5);
    Pixels pixels(kRawRGBA8, {20, 20}, solid(1));
    // Whoever has the queue already must not ask for it again.
    plain.queue->sync([&] {
        plain.write(pixels);
        plain.read();
    });
    // Eight headers for 16 by 16 pixels make subblocks of 8 by 4. The 4 columns inside the level
    // touch only the left ones, numbers 0, 1, 4 and 5.
    EXPECT_EQ(plain.headersOf(1, 0), (Bytes{127, 127, 0, 0, 127, 127, 0, 0}));
    EXPECT_EQ(plain.headersOf(1, 1), (Bytes{127, 0, 0, 0, 0, 0, 0, 0}));

    const auto cut = [&] {
        // Leaves out column 19, so the macroblocks at the right edge are cut; the read after it
        // misses row 16 and cuts one too.
        writeCompressedRegion2D(plain.level, plain.image, {0, 0, 19, 20}, pixels.bytes.data(), pixels.stride);
        readCompressedRegion2D(plain.level, plain.image, {0, 17, 4, 3}, pixels.bytes.data(), pixels.stride);
    };
    const test::AllocationCounter allocations;
    cut();
    EXPECT_EQ(allocations.count(), 0u);
    // Asking for the queue from its own work dies, which proves that cut macroblocks do go through
    // it.
    EXPECT_DEATH(plain.queue->sync(cut), "from its own work");
}

TEST(CompressedRegion, AStagedWriteLeavesNoStackBytesInItsSlot) {
    const CompressorConfig config{.pixelClass = RGBA8};
    PlainLevel plain(config, {16, 16}, false, true);
    const Pixels noise(config, {16, 16}, [random = std::mt19937(2)](unsigned, unsigned, unsigned) mutable {
        return Components{uint32_t(random()), uint32_t(random()), uint32_t(random()), uint32_t(random())};
    });
    const Pixels oneColour(config, {16, 16}, solid(7));
    // Noise fills the slot first, so the zeros expected after byte 32 must come from the second
    // write. Eight subblocks of one colour take 4 bytes each, 8 * 4 = 32, and each header holds 4
    // - 1 = 3.
    plain.write(noise);
    plain.write(oneColour);

    Bytes expected(1024);
    std::fill_n(expected.begin(), 32, 7);
    EXPECT_EQ(plain.metadata, Bytes(8, 3));
    EXPECT_EQ(plain.data, expected);
}

TEST(CompressedRegion, ThreadsThatShareAMacroblockKeepEachOthersPixels) {
    const CompressorConfig config{.pixelClass = RGBA8};
    for (const bool isStaged : {false, true}) {
        PlainLevel plain(config, {16, 16}, false, isStaged);
        std::mt19937 seeds(3);
        const Pixels initial(config, {16, 16}, randomContent(RGBA8, seeds));
        plain.write(initial);
        // Threads 0 and 1 rewrite the two upper quarters while thread 2 reads the lower half,
        // which stays as first written. All of it is one macroblock, so each write also encodes
        // its neighbours' pixels again and must not lose a change made meanwhile.
        test::runOnThreads(3, [&](unsigned thread) {
            std::mt19937 random(thread);
            for (int round = 0; round < 300; ++round) {
                if (thread == 2) {
                    ASSERT_EQ(plain.read({0, 8, 16, 8}).bytes, initial.cropped({16, 8}, 0, 8).bytes);
                    continue;
                }
                const Pixels quarter(config, {8, 8}, randomContent(RGBA8, random));
                plain.write(quarter, 8 * thread, 0);
                ASSERT_EQ(plain.read({8 * thread, 0, 8, 8}).bytes, quarter.bytes);
            }
        });
    }
}

TEST(CompressedRegion, HeadersThatClaimMoreThanTheLastSlotGiveTheErrorColour) {
    const CompressorConfig config = configOf(RGBA8, ZQVTextureFootprint::Percent50);
    const auto expected = [](unsigned, unsigned y, unsigned) {
        return y < 8 ? Components{} : Components{255, 0, 255, 255};
    };
    for (const bool isStaged : {false, true}) {
        PlainLevel plain(config, {32, 32}, true, isStaged);
        // Each header of 127 claims 128 bytes, so the four for the upper 8 rows already use 512,
        // half of the 1'024 of a lossless slot. The other four reach past the slot, hence the
        // error colour from y = 8.
        std::ranges::fill(plain.metadata, 127);
        EXPECT_EQ(plain.read({16, 16, 16, 16}).bytes, Pixels(config, {16, 16}, expected).bytes);
        // A partial write merges the error colour like other pixels, so it is read back unchanged.
        plain.write(Pixels(config, {1, 1}, solid(0)), 16, 16);
        EXPECT_EQ(plain.read({16, 16, 16, 16}).bytes, Pixels(config, {16, 16}, expected).bytes);
    }
}

TEST(CompressedRegion, ARowOfSlotsMustFitTheStride) {
    const Compressor codec = *Compressor::find(configOf(R10));
    // Column 32 holds a single pixel per row yet needs a whole slot, which counts in full towards
    // the stride.
    EXPECT_FALSE(MacroblockAddressing::interchange(codec, 33, 32, 2 * 1280));
    EXPECT_TRUE(MacroblockAddressing::interchange(codec, 33, 32, 2 * 2048));
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
