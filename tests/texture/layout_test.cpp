#include "texture/zqvs_texture_layout.h"

#include "platform/paneo/paneo.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = NYQTextureType;
using Order = ZQVHardwareTextureMemoryOrder;
using View = TextureLayout::View;
using Offsets = std::vector<uint64_t>;

constexpr uint64_t kLossless = 0, kAt75 = 0x100, kAt50 = 0x300;

TextureParams params(F format, uint32_t width, uint32_t height, uint32_t levels = 1, Order order = Order::Tiled) {
    return {.requestedOrder = order,
            .pixelFormat = format,
            .usage = NYQTextureUsageShaderRead,
            .width = width,
            .height = height,
            .mipmapLevelCount = levels};
}

template <class Change>
TextureLayout with(TextureParams base, Change change) {
    change(base);
    return TextureLayout(base);
}

Offsets levelOffsets(const TextureLayout& layout, uint32_t count, View view = View::GPU) {
    Offsets offsets;
    for (uint32_t level = 1; level <= count; ++level) {
        offsets.push_back(layout.getLevelOffset(level, 0, view));
    }
    return offsets;
}

TEST(TextureLayout, TiledChainTurnsToMortonOrder) {
    const TextureParams chain = params(F::RGBA8, 300, 200, 3);
    const TextureLayout layout(chain);
    EXPECT_EQ(levelOffsets(layout, 3), (Offsets{327680, 442368, 475136}));
    EXPECT_EQ(std::tuple(layout.isLevelTiled(1), layout.isLevelTiled(2), layout.layoutLevelCount),
              std::tuple(true, false, 9u));
    EXPECT_EQ(std::pair(layout.cpuSize, layout.getBaseAlignment()), std::pair(486272ul, 128ul));

    // 40, 14 and 4 tiles: a column of which half a tile is left takes as many as the next level has rows.
    EXPECT_EQ(levelOffsets(TextureLayout(params(F::RGBA8, 320, 500, 3)), 3), (Offsets{655360, 884736, 950272}));

    const TextureLayout array = with(chain, [](auto& p) { p.type = Type::CubeArray, p.arrayLength = 2; });
    EXPECT_EQ(array.getOffset(View::GPU, 8, 1, 0, 0), 8 * 491520u + 327680);
    EXPECT_EQ(std::pair(array.cpuSize, array.getBaseAlignment()), std::pair(12 * 491520ul, 16384ul));

    // Lossy levels take the tile, and the Morton bytes, of half their element.
    const TextureLayout lossy = with(params(F::RGBA8, 128, 64, 2), [](auto& p) { p.settings = {kAt50}; });
    EXPECT_EQ(lossy.compressedLevelCount, 3u);
    EXPECT_EQ(levelOffsets(lossy, 4), (Offsets{16384, 20480, 21504, 22016}));
}

TEST(TextureLayout, PackedLayoutDiffersBetweenTheViews) {
    const TextureLayout packed =
        with(params(F::RGBA8, 130, 130, 8, Order::Twiddled), [](auto& p) { p.allowNPOT = true; });
    EXPECT_EQ(levelOffsets(packed, 4, View::CPU), (Offsets{147456, 212992, 229376, 233472}));
    EXPECT_EQ(levelOffsets(packed, 3), (Offsets{262144, 327680, 344064}));
    EXPECT_EQ(packed.getBaseAlignment(), 16384u);
    EXPECT_FALSE(with(params(F::RGBA8, 130, 60, 1, Order::Twiddled), [](auto& p) { p.allowNPOT = true; }).packedNPOT);
}

TEST(TextureLayout, StridesAndPlanes) {
    const TextureLayout rows = with(params(F::RGBA8, 100, 10), [](auto& p) { p.bytesPerRow = 512; });
    EXPECT_EQ(
        std::tuple(rows.cpuSize, rows.getStride(0, View::GPU, TextureLayout::Units::Hardware), rows.getBaseAlignment()),
        std::tuple(5008u, 32u, 16u));

    const TextureLayout buffer = with(params(F::RGBA8, 249999, 1), [](auto& p) { p.type = Type::TextureBuffer; });
    EXPECT_EQ(std::pair(buffer.getStride(), buffer.getStride(0, View::CPU)), std::pair(65536ul, 1000000ul));

    const TextureLayout alpha(params(F::RGB10_PLANE_A8_PLANE, 10, 4));
    EXPECT_EQ(std::tuple(alpha.getStride(0), alpha.getStride(1), alpha.cpuSize), std::tuple(48u, 16u, 16384u + 58));

    const TextureLayout depth = with(params(F::D32FS8_2PLANE, 64, 64), [](auto& p) { p.settings = {kLossless}; });
    EXPECT_EQ(std::tuple(depth.getOffset(View::GPU, 0, 0, 0, 1), depth.headerDistance, depth.gpuSize),
              std::tuple(32768u, 20480u, 36992u));
}

TEST(TextureLayout, LossyTilesAreWholeWithoutMetadata) {
    TextureParams lossy = params(F::RGBA8, 64, 64);
    lossy.settings = {kAt75};
    EXPECT_EQ(TextureLayout(lossy).getPlaneSize(0, false), 12288u);
    lossy.usage = NYQTextureUsageShaderWrite;
    EXPECT_TRUE(TextureLayout(lossy).hardware.isInterchange());
    EXPECT_EQ(TextureLayout(lossy).cpuSize, 16384u);
    EXPECT_TRUE(with(lossy, [](auto& p) { p.mipmapLevelCount = 2; }).hardware.isTiled());

    const TextureLayout wide = with(params(F::ARGBV16_XR10, 64, 64), [](auto& p) { p.settings = {kAt50}; });
    EXPECT_EQ(std::pair(wide.settings.word, wide.hardware.order), std::pair(kAt75, Order::Tiled));
    const TextureLayout narrow = with(params(F::R8, 100, 40), [](auto& p) { p.settings = {kAt75}; });
    EXPECT_EQ(std::tuple(narrow.format->readFormat, narrow.getStride(), narrow.metadataParams(0).sampleCount),
              std::tuple(HardwareFormat::R8Narrow, 4 * 768u, 4u));
}

TEST(TextureLayout, InvalidParameters) {
    const TextureLayout invalid[] = {
        TextureLayout(params(F(21), 4, 4)),
        TextureLayout(params(F::PVRTC4RGB, 6, 8)),
        TextureLayout(params(F::YCBCR8_420_2PLANE, 16, 16)),
        with(params(F::YCBCR8_422_1PLANE, 15, 16), [](auto& p) { p.usage = NYQTextureUsageRenderTarget; }),
        with(params(F::RG10X12F, 64, 64), [](auto& p) { p.settings = {kAt50}; }),
        with(params(F::RGBA8, 64, 64), [](auto& p) { p.settings = {kAt75}, p.bytesPerRow = 256; }),
        with(params(F::RGBA8, 64, 1, 1, Order::Twiddled),
             [](auto& p) { p.type = Type::Type1D, p.requestedSparsePageSize = 16384; }),
    };
    for (const TextureLayout& layout : invalid) {
        EXPECT_FALSE(layout.isValid()) << &layout - invalid;
    }
}

TEST(TextureLayout, FeedbackNamesEveryReason) {
    const std::pair<void (*)(TextureParams&), uint32_t> cases[] = {
        {[](auto&) {}, 1},
        {[](auto& p) { p.type = Type::Type1D, p.height = 1; }, 0x42},
        {[](auto& p) { p.sampleCount = 8, p.width = 8, p.height = 4; }, 1},
        {[](auto& p) { p.sampleCount = 8, p.width = 7, p.height = 4; }, 0x402},
        {[](auto& p) { p.usage = 0x4003; }, 1},
        {[](auto& p) { p.usage = 0x4003, p.heapOrBufferBacked = true; }, 0x12},
        {[](auto& p) { p.usage = 0x4003, p.pixelFormat = F::RGBX32F; }, 0x12},
        {[](auto& p) { p.usage = 0; }, 0x32},
        {[](auto& p) { p.usage = 0x30; }, 0x822},
        {[](auto& p) { p.usage = 0x32, p.settings = {1}; }, 1},
        {[](auto& p) { p.settings = {3}; }, 0x202},
        {[](auto& p) { p.settings = {6}; }, 1},
        {[](auto& p) { p.bytesPerRow = 256, p.height = 2; }, 0x102},
        {[](auto& p) { p.pixelFormat = F::BC1_RGBA_UNORM; }, 0x0A},
        {[](auto& p) { p.storageMode = NYQStorageMode::Memoryless; }, 0x2},
    };
    for (const auto& test : cases) {
        const TextureLayout layout =
            with(params(F::RGBA8, 64, 64), [&](auto& p) { p.settings = {kLossless}, test.first(p); });
        EXPECT_EQ(layout.getCompressionFeedback(), test.second) << &test - cases;
        EXPECT_EQ(layout.hasMetadata(), test.second == 1);
    }
}

TEST(TextureLayout, SparseTails) {
    TextureParams sparse = params(F::RGBA8, 1024, 1024, 11, Order::Twiddled);
    const auto tails = [](const TextureLayout& t) {
        return Offsets{t.firstMipInTail(true), t.tailSize(true), t.firstMipInTail(false), t.tailSize(false)};
    };
    EXPECT_EQ(tails(TextureLayout(sparse)), (Offsets{0, 0, 1, 0}));
    sparse.requestedSparsePageSize = 65536;
    EXPECT_EQ(tails(TextureLayout(sparse)), (Offsets{4, 65536, 4, 65536}));
    EXPECT_EQ(tails(with(sparse, [](auto& p) { p.usage = NYQTextureUsageShaderWrite; })),
              (Offsets{4, 131072, 5, 16384}));
    EXPECT_EQ(tails(with(sparse, [](auto& p) { p.width = 100, p.height = 60, p.mipmapLevelCount = 1; })),
              (Offsets{0, 65536, 1, 0}));
    EXPECT_EQ(tails(with(sparse, [](auto& p) { p.pixelFormat = F::RGBA10UI_PACKED; }))[0], 0u);

    const TextureLayout volume =
        with(sparse, [](auto& p) { p.type = Type::Type3D, p.width = p.height = 256, p.depth = 64; });
    EXPECT_EQ(std::pair(volume.firstMipInTail(true), volume.tailSize(true)), std::pair(2u, 1048576ul));
    const TextureLayout flat = with(sparse, [](auto& p) {
        p.type = Type::Type3D, p.pixelFormat = F::RGBA32F, p.requestedSparsePageSize = 262144;
        p.width = p.depth = 2048, p.height = 64, p.mipmapLevelCount = 1;
    });
    EXPECT_EQ(flat.tailSize(true), 4 * GiB);
    EXPECT_EQ(std::pair(volume.cpuSize, volume.getOffset(View::GPU, 0, 0, 3, 0)), std::pair(64 * 2048ul, 6144ul));
    const TextureLayout small = with(sparse, [](auto& p) {  // Each of its slices has pages of its own.
        p.type = Type::Type3D, p.usage = NYQTextureUsageShaderWrite, p.mipmapLevelCount = 1;
        p.width = p.height = 32, p.depth = 8;
    });
    EXPECT_EQ(small.getOffset(View::GPU, 0, 0, 3, 0), 3 * 16384u);
}

TEST(TextureLayout, SparseGeometryFindsASliceWhereTheLayoutPutsItsTable) {
    for (const auto& [format, width, height] :
         {std::tuple{F::RGBA8, 1024u, 1024u}, {F::R8, 8000, 100}, {F::ASTC8x5RGBA, 3000, 2000}}) {
        const TextureLayout layout = with(params(format, width, height, 2, Order::Twiddled), [](auto& p) {
            p.type = Type::Type2DArray, p.arrayLength = 4, p.requestedSparsePageSize = 16384;
        });
        ZQVSparseTextureConstInputs tiles{};
        zqvCalcSparseInputs(layout.sparseGeometry(), 3, 2, {0, 0, 1, 1}, tiles, true);
        EXPECT_EQ(tiles.pageIndexBase, layout.getOffset(View::GPU, 3, 0, 0, 0) / SparsePageTable::kBytesPerEntry +
                                           layout.getLevelOffset(2) / 16384)
            << width;
    }
}

TEST(TextureLayout, VideoTakesItsConversionFromTheSurface) {
    using enum eZQVColorSpaceConversion;
    constexpr uint32_t kFull = 0x34323066, kVideo = 0x34323076;
    const struct {
        F format;
        std::vector<uint8_t> matrices;
        eZQVColorSpaceConversion ofVideo, ofFull;
    } cases[] = {{F::YCBCR8_420_2PLANE, {1, 7}, HighDefinitionVideoRange, HighDefinitionFullRange},
                 {F::YCBCR8_420_2PLANE, {0, 2, 5, 6, 8, 10}, StandardVideoRange, StandardFullRange},
                 {F::YCBCR8_420_2PLANE, {9}, WideGamutVideoRange, WideGamutFullRange},
                 {F::YCBCR8_420_2PLANE, {11, 12}, None, None},
                 {F::YCBCR8_420_2PLANE, {250}, Identity, Identity},
                 {F::RGB8_420_2PLANE, {1}, None, None},
                 {F::sBGR10_A2, {1}, Fixed, Fixed}};
    for (const auto& [format, matrices, ofVideo, ofFull] : cases) {
        for (const uint8_t matrix : matrices) {
            for (const auto& [code, expected] : {std::pair(kVideo, ofVideo), {kFull, ofFull}}) {
                const auto surface = PaneoCreate({.planes = {{16, 16, 64}, {8, 8, 16}},
                                                  .pixelFormat = code,
                                                  .matrix = PaneoYCbCrMatrix(matrix),
                                                  .attachments = PaneoBulkAttachments{.chromaLocation = 3}});
                const TextureLayout layout = with(params(format, 16, 16), [&](auto& p) { p.surface = surface.get(); });
                EXPECT_EQ(layout.colorSpaceConversion, expected) << int{matrix};
                EXPECT_EQ(uint32_t(layout.chromaLocation), layout.hardware.isYUV() ? 3u : 0u);
            }
        }
    }
}

}  // namespace
}  // namespace ZQV
