// The choice of codec and placement for a texture's level, against the room that its layout gives the level.
#include "platform/system/work_queue.h"
#include "texture/compressed/zqvs_compressed_level.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using Order = ZQVHardwareTextureMemoryOrder;
using Settings = ZQVTextureCompressionSettings;

// The 64 by 64 size serves to ask whether a codec exists at all. Placement tests replace it with
// sizes such as 100 by 40, which is why allowNPOT is set.
TextureParams compressedParams(NYQPixelFormat format, Order order, uint32_t samples, uint32_t footprint) {
    return {.requestedOrder = order,
            .type = samples == 1 ? NYQTextureType::Type2D : NYQTextureType::Type2DMultisample,
            .pixelFormat = format,
            .usage = NYQTextureUsageShaderRead,
            .settings = {Settings::kFootprint(footprint)},
            .width = 64,
            .height = 64,
            .sampleCount = samples,
            .allowNPOT = true};
}

// An empty result covers an invalid layout, a level kept uncompressed and a level that no codec
// serves, so callers need a single check and loops over levels can end on it.
std::optional<CompressedLevel> describe(const TextureLayout& layout, uint32_t level = 0) {
    if (!layout.isValid() || !layout.isLevelCompressed(level)) {
        return std::nullopt;
    }
    return describeCompressedLevel(layout, level, sys::WorkQueue::global());
}

/// Up to the next level, or to whatever follows the slice.
uint64_t roomOfLevel(const TextureLayout& layout, uint32_t level) {
    // The tests give an interchange layout one level only, so its room is the whole plane and
    // there is no next level to subtract from.
    if (layout.hardware.isInterchange()) {
        return layout.getPlaneSize(0, false, TextureLayout::View::CPU);
    }
    return layout.getLevelOffset(level + 1, 0, TextureLayout::View::CPU) -
           layout.getLevelOffset(level, 0, TextureLayout::View::CPU);
}

// Takes the offsets by value because it sorts them. Once sorted, the last item bounds the others,
// and an overlap shows between neighbours; equal offsets count as one. With 8 bytes per item, 0, 8
// and 16 pass in a room of 24, while 0 and 4 fail because 0 + 8 > 4. The list must not be empty,
// as back() is read first.
void expectApartAndInside(std::vector<uint64_t> offsets, uint64_t bytes, uint64_t room) {
    std::ranges::sort(offsets);
    ASSERT_LE(offsets.back() + bytes, room);
    ASSERT_EQ(std::ranges::adjacent_find(offsets, [&](uint64_t a, uint64_t b) { return a + bytes > b; }),
              offsets.end());
}

void expectMacroblocksFit(const TextureLayout& layout) {
    const TextureLayout headerLayout(layout.metadataParams(0));
    for (uint32_t index = 0; const std::optional<CompressedLevel> level = describe(layout, index); ++index) {
        SCOPED_TRACE("level " + std::to_string(index));
        std::vector<uint64_t> headers, slots;
        // Counts macroblocks that are only partly inside: with a height of 35 and macroblocks of
        // 16, row 2 is still visited, because 2 * 16 < 35.
        for (uint32_t row = 0; row * level->codec.macroblockHeight() < level->height; ++row) {
            // One place is stepped along the row and compared at each column with a fresh lookup,
            // so moveRight() has to agree with at(). The step after the last column is taken, but
            // its result is not read.
            MacroblockAddressing::Place place = level->addressing.at(0, row);
            for (uint32_t column = 0; column * level->codec.macroblockWidth() < level->width; ++column) {
                ASSERT_EQ(place.headerOffset(), level->addressing.at(column, row).headerOffset());
                ASSERT_EQ(place.dataSlotOffset(), level->addressing.at(column, row).dataSlotOffset());
                headers.push_back(place.headerOffset());
                slots.push_back(place.dataSlotOffset());
                place.moveRight();
            }
        }
        ASSERT_NO_FATAL_FAILURE(
            expectApartAndInside(headers, level->codec.headerBytes(), roomOfLevel(headerLayout, index)));
        ASSERT_NO_FATAL_FAILURE(expectApartAndInside(slots, level->codec.slotBytes(), roomOfLevel(layout, index)));
    }
}

TEST(CompressedLevel, MacroblocksLieApartAndInsideTheirLevel) {
    constexpr BlockSize kSizes[] = {{17, 16}, {131, 77}, {300, 200}, {64, 1600}, {1100, 35}, {257, 513}};
    constexpr uint32_t kLastPixelFormat = 648;
    std::set<std::tuple<CodecClass, unsigned, unsigned, unsigned, Order, unsigned>> seen;
    for (uint32_t format = 1; format <= kLastPixelFormat; ++format) {
        for (const Order order : {Order::Twiddled, Order::Tiled, Order::Interchange}) {
            // Packs two choices into one number: the remainder gives 1, 2 or 4 samples and the
            // quotient a footprint from 0 to 3. Choice 7 means 2 samples and footprint 2.
            for (uint32_t choice = 0; choice < 3 * 4; ++choice) {
                TextureParams params =
                    compressedParams(static_cast<NYQPixelFormat>(format), order, 1u << choice % 3, choice / 3);
                const TextureLayout sample(params);
                const std::optional<CompressedLevel> level = describe(sample);
                // The order of these conditions matters: the key dereferences the level, so its
                // existence is tested first. emplace() reports a key seen before, and formats that
                // share one are walked once.
                if (!level || (sample.hardware.isInterchange() && params.sampleCount > 1) ||
                    !seen.emplace(level->codec.config().pixelClass, choice, toUnderlying(level->codec.config().order),
                                  toUnderlying(order), sample.hardware.order, sample.format->storageClass)
                         .second) {
                    continue;
                }
                for (const BlockSize size : kSizes) {
                    params.width = size.width;
                    params.height = size.height;
                    const bool hasLevels = params.sampleCount == 1 && !sample.hardware.isInterchange();
                    // A full chain of levels: for 300 by 200 this is floorLog2(300) + 1 = 9.
                    params.mipmapLevelCount = hasLevels ? floorLog2(std::max(size.width, size.height)) + 1 : 1;
                    EXPECT_NO_FATAL_FAILURE(expectMacroblocksFit(TextureLayout(params)))
                        << "format " << format << ", order " << int(order) << ", choice " << choice << ", width "
                        << size.width;
                }
            }
        }
    }
    // Guards the sweep itself, which would pass without checking anything if no format found a
    // codec.
    EXPECT_GT(seen.size(), 150u);
}

TEST(CompressedLevel, TilesOfEveryShapePlaceTheirSlots) {
    // The header offsets can be checked by hand. Interleaving the bits of column 10 and row 5,
    // column first, gives 68 + 34 = 102, and 102 * 8 = 816. When the shorter side runs out of
    // bits, the rest of the longer side's follow in order: 2400 by 160 at level 3 has one row bit,
    // so column 17 and row 1 give 33 + 2 = 35, and 35 * 8 = 280.
    const struct {
        uint32_t format;
        Order order;
        uint32_t samples, footprint;
        BlockSize size;
        uint32_t level, column, row;
        uint64_t headers, slot;
    } cases[] = {
        {43, Order::Tiled, 1, 0, {300, 100}, 0, 10, 5, 816, 68'608},
        {105, Order::Tiled, 2, 0, {100, 40}, 0, 5, 4, 392, 102'400},
        {40, Order::Tiled, 4, 0, {200, 48}, 0, 9, 5, 792, 83'456},
        {70, Order::Tiled, 4, 3, {100, 100}, 0, 5, 6, 456, 45'568},
        // Packed tiles: as they are, then reshaped for a narrow level and for a low one.
        {125, Order::Twiddled, 1, 0, {100, 40}, 0, 3, 2, 104, 86'016},
        {55, Order::Twiddled, 2, 0, {100, 300}, 0, 3, 20, 1'320, 157'696},
        {41, Order::Twiddled, 1, 0, {96, 4000}, 2, 1, 20, 328, 20'992},
        {43, Order::Twiddled, 1, 0, {2400, 160}, 3, 17, 1, 280, 17'920},
    };
    for (const auto& known : cases) {
        SCOPED_TRACE(known.slot);
        TextureParams params =
            compressedParams(static_cast<NYQPixelFormat>(known.format), known.order, known.samples, known.footprint);
        params.width = known.size.width;
        params.height = known.size.height;
        params.mipmapLevelCount = known.level + 1;
        const MacroblockAddressing addressing = describe(TextureLayout(params), known.level).value().addressing;
        EXPECT_EQ(addressing.at(known.column, known.row).headerOffset(), known.headers);
        EXPECT_EQ(addressing.at(known.column, known.row).dataSlotOffset(), known.slot);
    }
}

TEST(CompressedLevel, AClassServesOnlyItsListedFormatsAndOrders) {
    // Refusals sit near cases that are served: format 70 with 2 samples is served tiled at
    // footprint 3, but not twiddled, and not at footprint 1, where format 552 is.
    const struct {
        uint32_t format;
        Order order;
        uint32_t samples, footprint;
        bool isServed;
    } cases[] = {
        {70, Order::Tiled, 2, 3, true},   {70, Order::Twiddled, 2, 3, false}, {70, Order::Tiled, 2, 1, false},
        {552, Order::Tiled, 2, 1, true},  {26, Order::Tiled, 2, 3, false},    {26, Order::Tiled, 2, 0, true},
        {70, Order::Tiled, 8, 0, false},  {260, Order::Twiddled, 1, 0, true}, {255, Order::Tiled, 1, 0, true},
        {576, Order::Tiled, 1, 0, false},
    };
    for (const auto& [format, order, samples, footprint, isServed] : cases) {
        const TextureLayout layout(compressedParams(static_cast<NYQPixelFormat>(format), order, samples, footprint));
        EXPECT_EQ(describe(layout).has_value(), isServed) << format << " at footprint " << footprint;
    }
}

}  // namespace
}  // namespace ZQV
