// Every order, element size and block shape against an address formula that goes bit by bit.
#include "hardware/texture/zqvs_sparse_geometry.h"
#include "tests/support/texture_fixture.h"
#include "texture/copy/zqvs_sparse_copy.h"

#include <numeric>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = NYQTextureType;
using Order = ZQVHardwareTextureMemoryOrder;

// Takes bits of x and y in turn from the lowest, x first, and once the shorter side has none left,
// appends the rest of the longer side's. For 8 x 2, x = 5 and y = 1 give 1, 1, 0, 1 from the
// lowest bit, so 1 + 2 + 8 = 11. Sides that are no powers of two would leave gaps between the
// indices.
uint64_t morton(uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    uint64_t index = 0;
    for (uint32_t from = 1, to = 0; from < width || from < height; from *= 2) {
        index |= from < width ? uint64_t{(x & from) != 0} << to++ : 0;
        index |= from < height ? uint64_t{(y & from) != 0} << to++ : 0;
    }
    return index;
}

/// The bytes from the start of the level to an element.
uint64_t placeOf(const Texture& t, uint32_t level, uint32_t x, uint32_t y) {
    const uint64_t bytes = t.elementBytes();
    const uint32_t columns = t.levelSizeInBlocks(level).width;
    const uint32_t width = std::bit_ceil(t.getAddressingBaseLevelWidthInBlocks(level));
    const uint32_t height = std::bit_ceil(t.getAddressingBaseLevelHeightInBlocks(level));
    const auto perTile = static_cast<uint32_t>(16384 / bytes);
    // Half the bits of the element count, rounded down. Elements of 4 bytes make 4096 to a tile
    // and a short side of 64, so the tile is square. With 8 bytes there are 2048, and the sides
    // are 32 and 64.
    const uint32_t shortSide = 1u << floorLog2(perTile) / 2;
    // Tiles lie row by row, and elements inside a tile in Morton order. With 4 bytes, tiles of 64
    // x 64 and a row of 150, there are 3 tiles to a row. So (70, 65) is in tile 3 + 1 = 4 at (6,
    // 1), which has index 22, and its place is 4 * 16384 + 4 * 22 = 65624.
    const auto inTiles = [&](uint32_t tileWidth, uint32_t rowLength, uint32_t mortonWidth, uint32_t mortonHeight) {
        const uint32_t tileHeight = perTile / tileWidth;
        const uint64_t tile = y / tileHeight * divideRoundingUp(rowLength, tileWidth) + x / tileWidth;
        return tile * 16384 + bytes * morton(x % tileWidth, y % tileHeight, std::min(mortonWidth, tileWidth),
                                             std::min(mortonHeight, tileHeight));
    };
    if (t.hardware.isLinear()) {
        return y * t.bytesPerRow + x * bytes;
    }
    if (t.hardware.isInterchange()) {
        const uint32_t side = t.format->componentCount == 1 ? 32 : 16;
        const uint64_t tile = y / side * divideRoundingUp(columns, side) + x / side;
        // Groups of 8 x 4 lie row by row within a tile, and only the elements of a group are in
        // Morton order. With a side of 16, (10, 5) is in group 1 * 2 + 1 = 3 at (2, 1), so it is
        // element 3 * 32 + 6 = 102.
        return bytes *
               (tile * side * side + (y % side / 4 * (side / 8) + x % side / 8) * 32 + morton(x % 8, y % 4, 8, 4));
    }
    if (t.isLevelTiled(level)) {
        // For compressed formats the first level's blocks are divided and rounded up, which can
        // give more than the level's pixels fill. A width of 514 with blocks 4 wide has 129 at
        // level 0, so level 2 counts 33, though its 128 pixels fill 32.
        const uint32_t rowLength =
            t.block.width > 1 ? divideRoundingUp(t.levelSizeInBlocks(0).width, 1u << level) : columns;
        return inTiles(perTile / shortSide, rowLength, perTile, perTile);
    }
    if (t.packedNPOT) {
        const uint32_t longSide = perTile / shortSide;
        // A level narrower than the short side and higher than the long one gets a tile of its own
        // width and more rows, and a low, wide level the reverse. With 4 bytes, 16 x 256 is one
        // tile. Otherwise the long side stands upright, where tiled levels have it lying across.
        const uint32_t tileWidth = width < shortSide && height > longSide   ? width
                                   : width > shortSide && height < longSide ? perTile / height
                                                                            : shortSide;
        // Rows of depth and stencil are filled up to a multiple of 32, so 139 counts as 160, but
        // only while both sides have at least 32.
        const bool aligned = t.format->isDepthOrStencil() && std::min(columns, t.levelHeight(level)) >= 32;
        return inTiles(tileWidth, aligned ? roundUp(columns, 32) : columns, width, height);
    }
    return bytes * morton(x, y, width, height);
}

// sweep lays a texture over plain memory and walks its levels. check has the texture do the real
// copy and works out through placeOf where the bytes belong. placeOf does no copying through the
// texture, but takes sizes and the choice of layout from it.
class RegionSweep : public TextureTest {
protected:
    void sweep(const TextureParams& params) {
        Texture texture(core, params, Texture::SlotUse::None);
        ASSERT_TRUE(texture.isValid());
        PixelBytes memory(texture.cpuSize + 1, std::byte{0xEE});
        expected_ = memory;
        texture.bind(memory.data() + 1, 0);
        for (uint32_t level = 0; level < texture.viewLevelCount && !HasFailure(); ++level) {
            SCOPED_TRACE(testing::Message() << "format " << uint32_t(params.pixelFormat) << " x" << params.sampleCount
                                            << " order " << int(texture.hardware.order) << ' ' << params.width << 'x'
                                            << params.height << " level " << level);
            const uint32_t z = texture.levelDepth(level) / 2;
            const auto [columns, rows] = texture.levelSizeInBlocks(level);
            // The remainder stays below columns and rows, so the region from here to the far edge
            // has at least one block. In a level 5 columns wide, x is 0 to 4.
            const uint32_t x = random_() % std::min(columns, 11u), y = random_() % std::min(rows, 7u);
            check(texture,
                  {x, y, z, columns - x, rows - y, texture.levelDepth(level) - z, texture.sliceCount() - 1, level});
            check(texture, {0, 0, 0, std::max(columns * 2 / 3, 1u), std::max(rows / 3, 1u), 1, 0, level});
            EXPECT_TRUE(memory == expected_);
        }
    }

private:
    void check(const Texture& texture, const TextureRegion& blocks) {
        const uint32_t bytes = texture.elementBytes();
        // Rows and images are followed by 3 and 5 spare bytes. back is compared whole, so a read
        // that runs over the end of a row is noticed.
        const uint64_t pitch = blocks.width * bytes + 3, imagePitch = pitch * blocks.height + 5;
        const PixelBytes client = randomPixelBytes(1 + imagePitch * blocks.depth, random_());
        PixelBytes back(client.size()), expectedBack(client.size());
        // The room that placeOf may use reaches to the next level, or over the whole texture where
        // it has a row stride. The last level is measured by the offset of the one after it, which
        // has to be valid too.
        const uint64_t levelBytes = texture.hardware.hasRowStride()
                                        ? texture.cpuSize
                                        : texture.getLevelOffset(blocks.level + 1, 0, Texture::View::CPU) -
                                              texture.getLevelOffset(blocks.level, 0, Texture::View::CPU);
        for (uint32_t z = 0; z < blocks.depth; ++z) {
            const uint64_t image =
                1 + texture.getOffset(Texture::View::CPU, blocks.slice, blocks.level, blocks.z + z, 0);
            for (uint32_t y = 0; y < blocks.height; ++y) {
                for (uint32_t x = 0; x < blocks.width; ++x) {
                    const uint64_t from = 1 + z * imagePitch + y * pitch + x * bytes;
                    const uint64_t place = placeOf(texture, blocks.level, blocks.x + x, blocks.y + y);
                    ASSERT_LE(place + bytes, levelBytes);
                    std::memcpy(&expected_[image + place], &client[from], bytes);
                    std::memcpy(&expectedBack[from], &client[from], bytes);
                }
            }
        }
        // The last block of each direction is only begun, or taken whole, even where the level ends inside it.
        TextureRegion pixels = blocks;
        pixels.x *= texture.block.width;
        pixels.y *= texture.block.height;
        // Takes off up to one pixel less than a block, so 3 blocks of 4 give 9 to 12 pixels and
        // all 3 are still touched.
        pixels.width = blocks.width * texture.block.width - random_() % texture.block.width;
        pixels.height = blocks.height * texture.block.height - random_() % texture.block.height;
        EXPECT_TRUE(texture.writeRegion(pixels, &client[1], pitch, imagePitch));
        EXPECT_TRUE(texture.readRegion(pixels, &back[1], pitch, imagePitch));
        EXPECT_TRUE(back == expectedBack);
    }

    std::minstd_rand random_;
    // What the whole memory should hold, filler included. It is reset for each texture and not for
    // each level, so a write that spoils an earlier level or the space around a region fails.
    PixelBytes expected_;
};

TextureParams chainOf(F format, uint32_t width, uint32_t height, Order order, bool packed = false) {
    const BlockSize block = formatForPixelFormat(format).blockSize();
    // Without the 1 taken off, 128 blocks of 4, which make 510 pixels after the half block is
    // removed, would get 10 levels instead of 9. For 261 pixels it is floorLog2(260) + 1 = 9.
    const uint32_t levels = floorLog2(std::max(width * block.width, height * block.height) - 1) + 1;
    return {.requestedOrder = order,
            .pixelFormat = format,
            .width = width * block.width - block.width / 2,
            .height = height * block.height - block.height / 2,
            .mipmapLevelCount = levels,
            .viewLevelCount = levels,
            .allowNPOT = packed};
}

TEST(LargeCopy, MatchesTheSameCopyInStrips) {
    constexpr uint32_t kStripRows = 64;
    for (const uint32_t bytes : {2, 4, 8, 128}) {
        SCOPED_TRACE(bytes);
        const TileShape shape = standardTile(8 * MiB / bytes);
        const auto addressing = TwiddledAddressing::plain(shape);
        const Rect whole{0, 0, shape.width(), shape.height()};
        const uint64_t pitch = whole.width * bytes;
        std::vector<uint32_t> client(pitch * whole.height / sizeof(uint32_t));
        std::iota(client.begin(), client.end(), 0x01020304);
        auto* rows = reinterpret_cast<std::byte*>(client.data());
        const size_t size = pitch * whole.height;
        PixelBytes expected(size), memory(size + whole.height * bytes + 2 * kLevelAlignment);
        // The strips are the reference for the one large copy. The height must be a multiple of
        // 64, or the last strip would reach past the shape.
        for (uint32_t y = 0; y < whole.height; y += kStripRows) {
            getTwiddleFunc(bytes)(expected.data(), addressing, {rows + y * pitch, pitch},
                                  {0, y, whole.width, kStripRows});
        }
        // Only an aligned destination can be streamed to, and of rows each one counts.
        std::byte* aligned = memory.data() + -reinterpret_cast<uintptr_t>(memory.data()) % kLevelAlignment;
        // destination first takes the twiddled image and is then overwritten with rows read out of
        // expected. expected is only read here, so it serves all three rounds. The padding is for
        // the rows alone.
        for (const auto& [destination, padding] : {std::pair{aligned, 0u}, {aligned + 4, 0u}, {aligned, bytes}}) {
            getTwiddleFunc(bytes)(destination, addressing, {rows, pitch}, whole);
            EXPECT_EQ(std::memcmp(destination, expected.data(), size), 0);
            getDetwiddleFunc(bytes)(expected.data(), addressing, {destination, pitch + padding}, whole);
            for (uint32_t y = 0; y < whole.height; ++y) {
                ASSERT_EQ(std::memcmp(destination + y * (pitch + padding), rows + y * pitch, pitch), 0);
            }
        }
    }
}

TEST_F(RegionSweep, ElementSizesAndBlockShapes) {
    const std::tuple<F, uint32_t, uint32_t> cases[] = {
        {F::R8, 261, 133},         {F::RG8, 133, 139},    {F::RGBA8, 141, 67},   {F::RGBA8, 65, 517},
        {F::D32, 139, 70},         {F::RG32F, 131, 67},   {F::RGBA32F, 261, 33}, {F::BC1_RGBA_UNORM, 129, 67},
        {F::ASTC10x6RGBA, 67, 37}, {F::ETC2RGBA8, 33, 70}};
    for (const auto& [format, width, height] : cases) {
        sweep(chainOf(format, width, height, Order::Tiled));
        sweep(chainOf(format, width, height, Order::Twiddled));
        sweep(chainOf(format, width, height, Order::Twiddled, /*packed=*/true));
    }
}

TEST_F(RegionSweep, SamplesOnlyEnlargeTheElement) {
    // Samples multiply the element's bytes: 2 of R8 make 2, and 8 of RGBA32F make 128. By placeOf
    // a tile then has just 128 elements, so 45 x 35 crosses many tiles.
    for (const auto& [format, samples] : {std::pair{F::R8, 2u}, {F::RG32F, 4u}, {F::RG32F, 8u}, {F::RGBA32F, 8u}}) {
        for (const Order order : {Order::Tiled, Order::Twiddled}) {
            sweep({.requestedOrder = order,
                   .type = Type::Type2DMultisampleArray,
                   .pixelFormat = format,
                   .width = 45,
                   .height = 35,
                   .sampleCount = samples,
                   .arrayLength = 2,
                   .allowNPOT = true});
        }
    }
}

TEST_F(RegionSweep, TypesAndRowOrders) {
    for (const F format : {F::RGBA32F, F::ETC2RGB8}) {
        TextureParams params = chainOf(format, 67, 67, Order::Tiled);
        params.type = Type::Cube;
        sweep(params);
        params.type = Type::Type3D;
        params.depth = 5;
        sweep(params);
    }
    sweep({.type = Type::Type1DArray,
           .pixelFormat = F::RG8,
           .width = 301,
           .mipmapLevelCount = 9,
           .arrayLength = 3,
           .viewLevelCount = 9});
    // The 31 pixels fill 62 of a row's 80 bytes, and the other 18 must keep their 0xEE.
    sweep({.type = Type::Type2DArray,
           .pixelFormat = F::RG8,
           .width = 31,
           .height = 9,
           .arrayLength = 3,
           .bytesPerRow = 80});
    for (const F format : {F::R8, F::R16F, F::RG8, F::RGBA8, F::RGBA16}) {
        sweep({.pixelFormat = format, .settings = {0x102}, .width = 75, .height = 43});
    }
}

TEST(SparseCopy, GoesThroughThePageTableAndSkipsAbsentPages) {
    constexpr GpuAddress kBase = 0x40000000;
    const zqvsTwiddledBlockInfo plane{
        .width = 256, .height = 128, .pageSize = kTileBytes, .levelCount = 9, .bytesPerPixel = 4};
    PixelBytes memory(4 * kTileBytes);
    const auto map = [&](uint32_t word, uint32_t page) {
        // Bit 31 marks the page as present, and the rest is its number counted from address 0.
        // kBase / 16384 is 0x10000, so page 2 is stored as 0x80010002. Page 0 of memory holds the
        // table itself.
        storeUnaligned(&memory[4 * word], uint32_t(bit(31) | (kBase / kTileBytes + page)));
    };
    // Depth slice 1 has its table 2,048 bytes on. Level 0 has 4 x 2 pages, level 1 two, and then comes the tail.
    map(512 + 1, 2);
    // Word 6 is row 1, column 2 of level 0, so it has the pixels from (128, 64). Word 1 has those
    // from (64, 0).
    map(512 + 6, 1);
    map(512 + 10, 3);
    PixelBytes pixels = randomPixelBytes(256 * 128 * 4);
    zqvsSparseInfo sparse{.firstTailLevel = 2, .firstTailLevelAlt = 2, .sliceStride = 2048, .baseAddress = kBase};
    const auto stored = [&](uint64_t offset) { return loadUnaligned<uint32_t>(&memory[offset]); };
    const auto pixel = [&](uint32_t x, uint32_t y) { return loadUnaligned<uint32_t>(&pixels[4 * (256 * y + x)]); };

    // The region begins at x = 3 and the source pointer 3 pixels in, so pixel(x, y) names the same
    // pixel on both sides.
    copySparseRegion(getTwiddleFunc(4), memory.data(), plane, sparse, {8, 7}, {&pixels[4 * 3], 1024}, {3, 0, 250, 128},
                     1);
    // (65, 1) is at (1, 1) in its page, Morton index 3 and byte 12. (128, 65) is at (0, 1), index
    // 2 and byte 8.
    EXPECT_EQ(stored(2 * kTileBytes + 12), pixel(65, 1));
    EXPECT_EQ(stored(1 * kTileBytes + 8), pixel(128, 65));

    PixelBytes back(pixels.size());
    copySparseRegion(getDetwiddleFunc(4), memory.data(), plane, sparse, {8, 7}, {back.data(), 1024}, {0, 0, 256, 128},
                     1);
    // x = 64 is in a mapped page. x = 63 is in the page to its left, which has no entry, so back
    // keeps its zero there.
    EXPECT_EQ(loadUnaligned<uint32_t>(&back[4 * 64]), pixel(64, 0));
    EXPECT_EQ(loadUnaligned<uint32_t>(&back[4 * 63]), 0u);

    // Level 3 is 32 x 16 and comes after level 2 in the tail's page, where 64 x 32 pixels take
    // 8192 bytes.
    sparse.level = 3;
    copySparseRegion(getTwiddleFunc(4), memory.data(), plane, sparse, {5, 4}, {pixels.data(), 1024}, {0, 0, 32, 16}, 1);
    EXPECT_EQ(stored(3 * kTileBytes + 8192 + 8), pixel(0, 1));
}

}  // namespace
}  // namespace ZQV
