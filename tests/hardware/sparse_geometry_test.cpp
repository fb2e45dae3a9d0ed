/*
 * Checks how a region of a sparse texture becomes page table inputs. A SparseGeometry goes to
 * zqvCalcSparseInputs with a slice, a level and a region, and the page base and tile range are
 * read back; the optional last argument says that the region counts tiles, not pixels. Offsets
 * inside the tail are checked on their own.
 */
#include "hardware/texture/zqvs_sparse_geometry.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

Rect rangeOf(const ZQVSparseTextureConstInputs& in) {
    return {in.firstTileX, in.firstTileY, in.tileCountX, in.tileCountY};
}

TEST(SparseGeometry, BothFormsFindTheSameTiles) {
    const SparseGeometry square{kTileBytes, 1024, 1024, 1, 1, 4, 11, 5, 5, true};
    ZQVSparseTextureConstInputs tiles{}, pixels{};
    zqvCalcSparseInputs(square, 3, 2, {1, 1, 2, 1}, tiles, true);
    zqvCalcSparseInputs(square, 3, 2, {100, 70, 50, 10}, pixels);
    // A slice takes 512 pages and levels 0 and 1 take 256 + 64, so slice 3, level 2 starts at 1536
    // + 320 = 1856.
    EXPECT_EQ(tiles.pageIndexBase, 1856u);
    EXPECT_EQ(tiles.pageIndex(1, 2), 1856u + 9);
    EXPECT_EQ(rangeOf(tiles), (Rect{1, 1, 2, 1}));
    // With 64-pixel tiles, pixels 100 to 149 touch columns 1 and 2, and rows 70 to 79 touch row 1.
    EXPECT_EQ(std::memcmp(&tiles, &pixels, sizeof tiles), 0);

    zqvCalcSparseInputs(square, 0, 2, {3, 5, 4, 4}, tiles, true);
    EXPECT_EQ(rangeOf(tiles), (Rect{3, 4, 1, 0}));
    constexpr uint32_t kMost = UINT32_MAX;
    // Tile 1 << 26 times 64 pixels is 2^32, which would wrap to 0 in 32 bits; the start must stop
    // at the edge, 4, with no width left.
    const std::pair<Rect, Rect> largeRegions[] = {{{0, 0, kMost, kMost}, {0, 0, 4, 4}},
                                                  {{1, 3, kMost, kMost}, {1, 3, 3, 1}},
                                                  {{1 << 26, 0, 1, 1}, {4, 0, 0, 1}},
                                                  {{kMost, 0, 1, 1}, {4, 0, 0, 1}}};
    for (const auto& [region, touched] : largeRegions) {
        zqvCalcSparseInputs(square, 0, 2, region, tiles, true);
        EXPECT_EQ(rangeOf(tiles), touched);
    }
    zqvCalcSparseInputs(square, 0, 7, {0, 0, 8, 8}, pixels);
    EXPECT_EQ(pixels.pageIndexBase, 341u);
    EXPECT_EQ(SparsePageTable::wordIndex(300), 556u);
}

TEST(SparseGeometry, ThinTextureReshapesItsTileAndSpillsItsTail) {
    const SparseGeometry thin{kTileBytes, 16384, 1, 1, 1, 4, 15, 3, 3, true};
    ZQVSparseTextureConstInputs out{};
    zqvCalcSparseInputs(thin, 0, 5, {7, 7, 1, 1}, out, true);
    EXPECT_EQ(std::tuple(out.sparseTileWidthLog2, out.squareTile, out.pageIndexBase, out.tileBitsX),
              std::tuple(12u, 0, 7u, 1u));
    // Any tile region in the tail becomes the whole tail, here two tiles, while a pixel region
    // stays as given.
    EXPECT_EQ(rangeOf(out), (Rect{0, 0, 2, 1}));
    zqvCalcSparseInputs(thin, 0, 5, {7, 7, 1, 1}, out, false);
    EXPECT_EQ(rangeOf(out), (Rect{7, 7, 1, 1}));
}

TEST(SparseGeometry, OffsetsWithinTheTail) {
    SparseGeometry small{kTileBytes, 17, 17, 1, 1, 4, 6, 0, 0, true};
    EXPECT_EQ(get_level_offset_within_tail(small, 0), 0u);
    // Padded to 32 by 32, the levels take 4096 + 1024 + 256 + 128 + 128 bytes, small ones rounding
    // up to 128. Without padding, level 1 is 8 by 8 and the sum is 4096 + 256 + 3 * 128 = 4736.
    EXPECT_EQ(get_level_offset_within_tail(small, 5), 5632u);
    small.paddedAddressing = false;
    EXPECT_EQ(get_level_offset_within_tail(small, 5), 4736u);
}

}  // namespace
}  // namespace ZQV
