/*
 * Checks how sparse mapping and copy operations, given in tiles, become runs of 16 KiB pages.
 * tier1 builds a layout, and pageRunsOfUpdate and pageRunsOfCopy turn an operation on it into runs
 * with a mode, a first source page, a count and a first destination page. Small cases are set
 * against runs worked out by hand, larger ones against the texture's own offsets or the same
 * operation done tile by tile. A sys::Recorder made before the calls collects the failures they
 * report.
 */
#include "texture/zqvs_sparse_pages.h"

#include "platform/system/recorder.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using PageRun = SparseMappingCommand::Entry;

constexpr NYQSparseMappingMode kMap = NYQSparseMappingMode::Map;

/// Four bytes a pixel, so a page is 64 x 64.
TextureLayout tier1(uint32_t width, uint32_t height, uint32_t levels, uint32_t pageSize, uint32_t slices = 1,
                    NYQTextureType type = NYQTextureType::Type2DArray) {
    // slices becomes the depth of a volume and the array length of other types. pageSize sets the
    // tile that operations count in, while runs count in 16 KiB pages whatever it is.
    TextureParams params;
    params.type = type;
    params.pixelFormat = NYQPixelFormat::RGBA8;
    params.usage = NYQTextureUsageShaderWrite;
    params.storageMode = NYQStorageMode::Private;
    params.width = width;
    params.height = height;
    (type == NYQTextureType::Type3D ? params.depth : params.arrayLength) = slices;
    params.mipmapLevelCount = params.viewLevelCount = levels;
    params.requestedSparsePageSize = pageSize;
    params.placementSparse = true;
    return TextureLayout(params);
}

TEST(SparsePagesTest, RowsOfARegionTakeConsecutiveHeapPages) {
    const TextureLayout texture = tier1(512, 256, 1, 16384, 2);
    ASSERT_EQ(texture.sparseTier, NYQTextureSparseTier::Tier1);
    // A slice has 8 x 4 pages. From column 6 and row 2 only 2 x 2 tiles are inside, so the runs
    // start at 2 * 8 + 6 = 22 and at 30 in slice 1. Clipped tiles use up no heap pages, and the
    // second row goes on at 102.
    EXPECT_THAT(pageRunsOfUpdate(texture, {kMap, {{6, 2, 0}, {UINT64_MAX, 9, 1}}, 0, 1, 100}),
                ElementsAre(PageRun{1, 100, 2, 32 + 22}, PageRun{1, 102, 2, 32 + 30}));
    EXPECT_THAT(pageRunsOfUpdate(texture, {NYQSparseMappingMode::Unmap, {{}, {8, 4, 1}}}),
                ElementsAre(PageRun{0, 0, 32, 0}));

    // In turn: an unknown mode, a column past the edge, a missing level, a missing slice and an
    // empty region. The three in the middle are recorded as failures, the other two are not.
    const NYQ4UpdateSparseTextureMappingOperation ignored[] = {
        {NYQSparseMappingMode{2}, {{}, {1, 1, 1}}},
        {kMap, {{8, 0, 0}, {1, 1, 1}}},
        {kMap, {{}, {1, 1, 1}}, 1, 0},
        {kMap, {{}, {1, 1, 1}}, 0, 2},
        {kMap, {{}, {0, 1, 1}}},
    };
    const sys::Recorder log;
    for (const auto& operation : ignored) {
        EXPECT_THAT(pageRunsOfUpdate(texture, operation), IsEmpty());
    }
    EXPECT_EQ(log.failures().size(), 3u);  // Of what the texture lacks.
}

TEST(SparsePagesTest, ALargeTileGroupsPagesAndStopsAtTheEdge) {
    // A 64 KiB tile is 2 x 2 pages and the texture 3 x 2. Heap tile 1 begins at page 4, and a tile
    // uses its pages row by row. The second tile is half outside, so it takes pages 8 and 10 and
    // leaves 9 and 11 unused.
    const TextureLayout texture = tier1(192, 128, 1, 65536);
    EXPECT_THAT(pageRunsOfUpdate(texture, {kMap, {{}, {2, 1, 1}}, 0, 0, 1}),
                ElementsAre(PageRun{1, 4, 2, 0}, PageRun{1, 6, 2, 3}, PageRun{1, 8, 1, 2}, PageRun{1, 10, 1, 5}));
}

TEST(SparsePagesTest, MappingEveryLevelCoversEachPixelsPageOnce) {
    using enum NYQTextureType;
    const std::tuple<uint32_t, uint32_t, uint32_t, NYQTextureType> shapes[] = {
        {1024, 1024, 2, Type2DArray}, {1000, 50, 2, Type2DArray}, {700, 333, 2, Type2DArray},
        {512, 64, 8, Type3D},         {600, 300, 5, Type3D},      {200, 100, 64, Type3D}};
    for (const uint32_t pageSize : {16384, 65536, 262144}) {
        for (const auto& [width, height, slices, type] : shapes) {
            SCOPED_TRACE(testing::Message() << width << " x " << height << " x " << slices << " by " << pageSize);
            const bool isVolume = type == Type3D;
            const TextureLayout texture =
                tier1(width, height, floorLog2(std::max(width, height)) + 1, pageSize, slices, type);
            std::set<uint64_t> mapped;
            for (uint32_t slice = 0; slice < (isVolume ? 1 : slices); ++slice) {
                for (uint32_t level = 0; level < texture.mipmapLevelCount; ++level) {
                    uint64_t heapPages = 0;
                    for (const PageRun& run : pageRunsOfUpdate(texture, {kMap, {{}, {999, 999, 999}}, level, slice})) {
                        heapPages = run.sourcePage + run.pageCount;
                        for (uint32_t page = 0; page < run.pageCount; ++page) {
                            // insert tells whether the page is new, so levels or slices that claim
                            // the same page fail here. Levels in the tail share pages, and only
                            // one of them may return them.
                            ASSERT_TRUE(mapped.insert(run.destinationPage + page).second);
                        }
                    }
                    if (level == texture.firstMipInTail(true)) {
                        EXPECT_LE(heapPages * kTileBytes, texture.tailSize(true));
                    }
                }
            }
            EXPECT_LE((*mapped.rbegin() + 1) * kTileBytes, alignUp(texture.gpuSize, kTileBytes));

            for (uint32_t level = 0; level < texture.mipmapLevelCount; ++level) {
                // A level with a grid has its tiles row by row, and the place inside the tile is
                // left out since only the page is looked up. Without a grid the level is one
                // Morton curve of 4-byte pixels.
                const auto grid = texture.levelGrid(level);
                const MortonOrder order(texture.addressingShape(level));
                for (uint32_t z = 0; z < (isVolume ? texture.levelDepth(level) : slices); ++z) {
                    const uint64_t image =
                        texture.getOffset(TextureLayout::View::GPU, isVolume ? 0 : z, level, isVolume ? z : 0, 0);
                    // A step of 16 divides the page's side of 64, so no page of a grid is stepped
                    // over.
                    for (uint32_t y = 0; y < texture.levelHeight(level); y += 16) {
                        for (uint32_t x = 0; x < texture.levelWidth(level); x += 16) {
                            const uint64_t offset = image + (grid ? (y / 64 * grid->tilesPerRow + x / 64) * kTileBytes
                                                                  : 4 * order.index(x, y));
                            ASSERT_TRUE(mapped.contains(offset / kTileBytes))
                                << level << ": " << x << ", " << y << ", " << z;
                        }
                    }
                }
            }
        }
    }
}

TEST(SparsePagesTest, ARegionIsMappedAndCopiedAsItsTilesAreOneByOne) {
    using Pages = std::vector<std::pair<uint32_t, uint32_t>>;
    // Spreads runs into pairs of pages, so the order of the pages counts but not how they are
    // grouped into runs.
    const auto append = [](Pages& pages, const SparsePageRuns& runs) {
        for (const PageRun& run : runs) {
            for (uint32_t page = 0; page < run.pageCount; ++page) {
                pages.emplace_back(run.sourcePage + page, run.destinationPage + page);
            }
        }
    };
    for (const uint32_t seed : test::walkSeeds(1, 300)) {
        SCOPED_TRACE(testing::Message() << "WALK_SEED=" << seed);
        test::Dice dice(seed);
        const uint32_t pageSize = dice.pick({16384, 65536});
        const auto make = [&] { return tier1(64 * dice.upTo(6), 64 * dice.upTo(6), 1, pageSize, 2); };
        const TextureLayout source = make(), destination = make();
        const NYQOrigin from{dice.below(3), dice.below(3), 0}, to{dice.below(3), dice.below(3), 0};
        const NYQSize size{dice.upTo(4), dice.upTo(4), 1};
        Pages mapped, mappedInParts, copied, copiedInParts;
        uint64_t heapTile = 8;
        const sys::Recorder outside;
        append(mapped, pageRunsOfUpdate(destination, {kMap, {to, size}, 0, 1, heapTile}));
        append(copied, pageRunsOfCopy(source, destination, {.sourceRegion = {from, size}, .destinationOrigin = to}));
        for (uint64_t y = 0; y < size.height; ++y) {
            for (uint64_t x = 0; x < size.width; ++x) {
                const NYQOrigin tileFrom{from.x + x, from.y + y, 0}, tileTo{to.x + x, to.y + y, 0};
                const SparsePageRuns tile = pageRunsOfUpdate(destination, {kMap, {tileTo, {1, 1, 1}}, 0, 1, heapTile});
                // Only a tile that got pages uses up a heap tile. If 2 columns of a region 3 wide
                // are inside, the first row takes heap tiles 8 and 9, and the next begins at 10.
                heapTile += !tile.empty();
                append(mappedInParts, tile);
                append(copiedInParts,
                       pageRunsOfCopy(source, destination,
                                      {.sourceRegion = {tileFrom, {1, 1, 1}}, .destinationOrigin = tileTo}));
            }
        }
        ASSERT_EQ(copied, copiedInParts);
        ASSERT_EQ(mapped, mappedInParts);
    }
}

TEST(SparsePagesTest, ACopyIsClippedToBothTextures) {
    const TextureLayout volume = tier1(128, 64, 1, 16384, 3, NYQTextureType::Type3D);
    const TextureLayout array = tier1(256, 64, 1, 16384, 2);
    // The volume has 2 x 1 x 3 pages. From (1, 0, 1) there is room for one column and two depth
    // slices, so source pages 0 and 2 go to pages 3 and 5.
    EXPECT_THAT(
        pageRunsOfCopy(volume, volume, {.sourceRegion = {{0, 0, 0}, {9, 9, 9}}, .destinationOrigin = {1, 0, 1}}),
        ElementsAre(PageRun{0, 0, 1, 3}, PageRun{0, 2, 1, 5}));
    // Slice 1 of the array begins at page 4, so column 1 is page 5. The volume's depth slice 2
    // also begins at page 4, and its width cuts the 3 tiles to 2.
    EXPECT_THAT(
        pageRunsOfCopy(array, volume,
                       {.sourceRegion = {{1, 0, 0}, {3, 1, 1}}, .sourceSlice = 1, .destinationOrigin = {0, 0, 2}}),
        ElementsAre(PageRun{0, 5, 2, 4}));

    const sys::Recorder log;
    // The volume has depths 0 to 2 and the array slices 0 and 1, so each of these calls starts
    // just past the end and is recorded.
    EXPECT_THAT(pageRunsOfCopy(volume, array, {.sourceRegion = {{0, 0, 3}, {1, 1, 1}}}), IsEmpty());
    EXPECT_THAT(pageRunsOfCopy(volume, array, {.sourceRegion = {{}, {1, 1, 1}}, .destinationSlice = 2}), IsEmpty());
    EXPECT_EQ(log.failures().size(), 2u);
}

}  // namespace
}  // namespace ZQV
