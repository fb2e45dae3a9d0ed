// CPU access to compressed textures through the interface.
#include "platform/paneo/paneo.h"
#include "tests/support/device_fixture.h"
#include "tests/support/plain_level.h"
#include "tests/support/process.h"
#include "texture/compressed/zqvs_compressed_level.h"
#include "texture/zqva_family_texture.h"

#include <gmock/gmock.h>

#include <random>

namespace ZQV {
namespace {

using Bytes = std::vector<uint8_t>;
using Format = NYQPixelFormat;
using Footprint = NYQTextureCompressionFootprint;

// Compression is requested as Always so that writes by the CPU compress too; tests of raw storage
// set it to Default.
NYQTextureDescriptor image(Format format, uint64_t width, uint64_t height, uint64_t samples = 1,
                           Footprint footprint = Footprint::Lossless) {
    return {.textureType = samples == 1 ? NYQTextureType::Type2D : NYQTextureType::Type2DMultisample,
            .pixelFormat = format,
            .width = width,
            .height = height,
            .sampleCount = samples,
            .compressionType = NYQTextureCompressionType::Always,
            .compressionFootprint = footprint};
}

NYQTextureDescriptor withLevels(NYQTextureDescriptor descriptor, uint64_t levels) {
    descriptor.mipmapLevelCount = levels;
    return descriptor;
}

// The same count and seed give the same bytes, all from 100 to 115. Neither the 0 of a fresh
// texture nor the 0xCD that read() fills in can therefore pass for noise.
Bytes noise(size_t count, unsigned seed) {
    std::mt19937 random(seed);
    Bytes bytes(count);
    std::ranges::generate(bytes, [&] { return 100 + random() % 16; });
    return bytes;
}

NYQRegion wholeLevel(const NYQTexture& texture, uint32_t level) {
    const auto extent = [&](uint64_t full) { return levelExtent(static_cast<uint32_t>(full), level); };
    return {{}, {extent(texture.width()), extent(texture.height()), extent(texture.depth())}};
}

uint64_t rowBytes(const NYQTexture& texture, const NYQRegion& region) {
    return region.size.width * ZQVQ7TFamilyTexture::implOf(texture).elementBytes();
}

/// Writes noise, and returns it.
Bytes write(NYQTexture& texture, const NYQRegion& region, uint32_t level = 0, uint32_t slice = 0) {
    const uint64_t pitch = rowBytes(texture, region);
    // The seed keeps images apart as long as levels stay below 16: level 2 of slice 1 uses 18, and
    // no other image does.
    const Bytes pixels = noise(pitch * region.size.height * region.size.depth, 16 * slice + level);
    texture.replaceRegion(region, level, slice, pixels.data(), pitch, pitch * region.size.height);
    return pixels;
}

Bytes read(const NYQTexture& texture, const NYQRegion& region, uint32_t level = 0, uint32_t slice = 0) {
    const uint64_t pitch = rowBytes(texture, region);
    // Bytes that getBytes() fails to fill keep 0xCD and spoil the comparison.
    Bytes pixels(pitch * region.size.height * region.size.depth, 0xCD);
    texture.getBytes(pixels.data(), pitch, pitch * region.size.height, region, level, slice);
    return pixels;
}

class CompressedTexture : public DeviceTest {
protected:
    static constexpr uint64_t kSurfaceDataBytes = 1 << 20;
    static constexpr uint64_t kSurfaceHeaderBytes = 1 << 16;

    // The size and the byte counts are filled in here, so a caller describes only the arrangement
    // of the plane. memoryOf() relies on these fixed counts for textures over surfaces.
    Ref<NYQTexture> overSurface(const NYQTextureDescriptor& descriptor, PaneoPlaneDescriptor plane,
                                PaneoCacheMode cacheMode = PaneoCacheMode::Default) {
        plane.width = static_cast<uint32_t>(descriptor.width);
        plane.height = static_cast<uint32_t>(descriptor.height);
        plane.dataBytes = kSurfaceDataBytes;
        plane.headerBytes = kSurfaceHeaderBytes;
        return device->newTextureWithDescriptor(descriptor, *PaneoCreate({.planes = {plane}, .cacheMode = cacheMode}),
                                                0);
    }

    static constexpr PaneoPlaneDescriptor kTwiddled{.addressFormat = PaneoAddressFormat::Twiddled,
                                                    .compressionType = PaneoCompressionType::GPU};

    // Copies all that the texture occupies, headers included, so that a stray write shows wherever
    // it lands. For a surface, the data and header sizes from overSurface() are taken as one run
    // from cpuAddress().
    static Bytes memoryOf(const NYQTexture& texture) {
        const Texture& impl = ZQVQ7TFamilyTexture::implOf(texture);
        const auto* first = reinterpret_cast<const uint8_t*>(impl.cpuAddress());
        return {first, first + (impl.surface ? kSurfaceDataBytes + kSurfaceHeaderBytes : impl.cpuSize)};
    }

    // The pattern has to match the whole report, so exactly one line is allowed: a second
    // complaint about the same write fails too.
    static void expectRefused(NYQTexture& texture) {
        const Bytes before = memoryOf(texture);
        const std::string report = test::captureStandardError([&] { write(texture, wholeLevel(texture, 0)); });
        EXPECT_THAT(report, testing::MatchesRegex("ZQV: Texture read/write assertion failed: codec[^\n]*\n"));
        EXPECT_TRUE(memoryOf(texture) == before);
    }
};

TEST_F(CompressedTexture, AMacroblockChangesOnlyItsHeadersAndItsSlot) {
    // Offsets are relative to the level. Column 9 and row 5 interleave to 65 + 34 = 99, and 99 * 8
    // = 792 in the first two cases alike: the footprint changes where the slot lies, not the
    // headers.
    const struct {
        NYQTextureDescriptor descriptor;
        uint32_t column, row;
        size_t headers, slot;
        bool onTwiddledSurface = false;
        uint32_t level = 0;
    } cases[] = {
        {image(Format::RGBA8, 300, 200), 9, 5, 792, 117'760},
        {image(Format::RGBA8, 300, 200, 1, Footprint::Percent50), 9, 5, 792, 67'072},
        {image(Format::R8, 40, 16, 2), 2, 1, 48, 1'280},
        {image(Format::R32F, 200, 100, 2), 5, 6, 456, 88'064},
        {image(Format::RGBA8, 100, 100, 4), 5, 6, 456, 91'136},
        {image(Format::RGB5A1, 200, 300), 5, 10, 1'224, 86'528, true},
        {image(Format::R8, 100, 100, 1, Footprint::Percent75), 1, 2, 288, 6'912},
        {image(Format::RG8, 64, 32, 1, Footprint::Percent62), 3, 1, 56, 2'048},
        // A level narrower than the depth formats' alignment is not widened.
        {withLevels(image(Format::D32, 64, 1600), 11), 0, 16, 128, 16'384, true, 2},
    };
    for (const auto& known : cases) {
        SCOPED_TRACE(known.slot);
        const Ref<NYQTexture> texture = known.onTwiddledSurface ? overSurface(known.descriptor, kTwiddled)
                                                                : device->newTextureWithDescriptor(known.descriptor);
        ASSERT_TRUE(texture);
        const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
        const auto codec = describeCompressedLevel(impl, known.level, *core.partialMacroblockAccessQueue).value().codec;
        // Starts on a macroblock's corner and covers its pixels in the level, so nothing old is
        // merged and the codec alone can predict the bytes. Only the width is clipped at the
        // level's edge; a known row must have its full height inside.
        NYQRegion region{{known.column * codec.macroblockWidth(), known.row * codec.macroblockHeight(), 0}};
        region.size = {std::min<uint64_t>(codec.macroblockWidth(), impl.levelWidth(known.level) - region.origin.x),
                       codec.macroblockHeight(), 1};

        // Must be taken before the write. The codec then puts the expected macroblock into this
        // copy, and comparing all of the memory proves that nothing else changed.
        Bytes expected = memoryOf(*texture);
        const Bytes pixels = write(*texture, region, known.level);
        // Turns a pointer into an index in the copied memory, then adds the known offset within
        // the level.
        const size_t headers = impl.getMetadataCPUPtr(0, known.level) - impl.cpuAddress() + known.headers;
        const size_t slot = impl.getCPUPtr(0, known.level) - impl.cpuAddress() + known.slot;
        codec.compressMacroblock(pixels.data(), rowBytes(*texture, region), region.size.width, region.size.height,
                                 std::span(expected).subspan(headers), std::span(expected).subspan(slot));
        EXPECT_TRUE(memoryOf(*texture) == expected);
    }
}

namespace codec = VantorCompressionGen2;

/// The last format with a plain pixel that the codec serves.
Format formatServedBy(const codec::CompressorConfig& config) {
    const auto isListed = [&](const TextureFormat& format) {
        // Orders other than Z need a format that is listed for their tile size, while in Z order
        // only the 50 percent footprint asks for a listing.
        if (config.order != codec::SubblockOrder::ZOrder) {
            const bool largeTiles = config.order == codec::SubblockOrder::Tile;
            return format.has(largeTiles ? TextureFormat::kCodecLargeTile : TextureFormat::kCodecSmallTile);
        }
        return config.footprint != ZQVTextureFootprint::Percent50 || format.has(TextureFormat::kCodecLossy50);
    };
    for (uint32_t value = uint32_t(kNYQLastPixelFormat); value != 0; --value) {
        const TextureFormat& format = formatForPixelFormat(Format(value));
        if (format.codecClass == config.pixelClass && format.planeCount == 1 && format.bytesPerPixel != 0 &&
            isListed(format)) {
            return Format(value);
        }
    }
    return Format::Invalid;
}

TEST_F(CompressedTexture, EveryKeyIsReachedAndActsAsOnPlainMemory) {
    using enum PaneoAddressFormat;
    std::mt19937 random(1);
    unsigned keys = 0;
    const auto check = [&](const codec::CompressorConfig& config, PaneoAddressFormat order) {
        SCOPED_TRACE(codec::describe(config) + " in order " + std::to_string(toUnderlying(order)));
        // The same writes go to a level in plain memory and to a texture over a surface, and the
        // two must agree in pixels and in headers. The odd size of 37 by 35 leaves clipped
        // macroblocks at the right and the bottom.
        codec::PlainLevel plain(config, {37, 35});
        NYQTextureDescriptor descriptor = image(formatServedBy(config), 37, 35, config.samples);
        descriptor.compressionType =
            config.storeUncompressed ? NYQTextureCompressionType::Default : NYQTextureCompressionType::Always;
        // An interchange tile has to be a single macroblock, as larger ones are refused, so its
        // side follows the codec.
        const uint32_t tile = order == Interchange ? plain.level.codec.macroblockWidth() : 16;
        const Ref<NYQTexture> texture = overSurface(descriptor, {.addressFormat = order,
                                                                 .compressionType = PaneoCompressionType::GPU,
                                                                 .compressionFootprint = toUnderlying(config.footprint),
                                                                 .tileWidth = tile,
                                                                 .tileHeight = tile,
                                                                 .bytesPerTileData = plain.level.codec.slotBytes()});
        ASSERT_TRUE(texture);
        const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
        // The component type depends on the format that was found, so the plain level takes it
        // over; otherwise the two could encode the same pixels differently.
        plain.level.codec = *codec::Compressor::find(codec::withType(config, impl.format->compressionComponentType));
        // The first write covers the whole level; the second cuts into macroblocks and has to
        // merge with what the first one stored.
        for (const Rect r : {Rect{0, 0, 37, 35}, Rect{5, 3, 13, 7}}) {
            const codec::Pixels pixels(config, {r.width, r.height}, codec::randomContent(config.pixelClass, random));
            plain.write(pixels, r.x, r.y);
            texture->replaceRegion({{r.x, r.y, 0}, {r.width, r.height, 1}}, 0, 0, pixels.bytes.data(), pixels.stride,
                                   0);
        }
        EXPECT_TRUE(read(*texture, wholeLevel(*texture, 0)) == plain.read().bytes);
        // Macroblock (0, 0) lies first in each order tried here, so its headers can be compared
        // without the addressing. Equal pixels alone would not show that both sides were stored
        // alike.
        const Bytes headers = plain.headersOf(0, 0);
        EXPECT_EQ(std::memcmp(impl.getMetadataCPUPtr(), headers.data(), headers.size()), 0);
        ++keys;
    };
    for (const codec::CompressorConfig& config : codec::allConfigs()) {
        const bool isInterchange = config.order != codec::SubblockOrder::ZOrder;
        check(config, isInterchange ? Interchange : Tiled);
        if (!isInterchange && config.footprint == ZQVTextureFootprint::Lossless) {
            check(config, Twiddled);
        }
    }
    // Lossless configurations in Z order count twice, tiled and twiddled, which gives the same
    // total as the walk on plain memory.
    EXPECT_EQ(keys, 307u);
}

TEST_F(CompressedTexture, LevelsSlicesAndViewsKeepTheirOwnPixels) {
    for (const NYQTextureType type : {NYQTextureType::Type2DArray, NYQTextureType::Cube, NYQTextureType::Type3D}) {
        NYQTextureDescriptor descriptor = withLevels(image(Format::RGBA8, 150, 150), 6);
        descriptor.textureType = type;
        descriptor.arrayLength = type == NYQTextureType::Type2DArray ? 3 : 1;
        descriptor.depth = type == NYQTextureType::Type3D ? 5 : 1;
        const Ref<NYQTexture> texture = device->newTextureWithDescriptor(descriptor);
        ASSERT_TRUE(texture && texture->isCompressed());

        const uint64_t images = 6 * descriptor.sliceCount();
        std::vector<Bytes> written;
        // All images are written before the first is read, so one that overlaps another is caught.
        // With 6 levels, i = 14 is level 2 of slice 2.
        for (uint32_t i = 0; i < images; ++i) {
            written.push_back(write(*texture, wholeLevel(*texture, i % 6), i % 6, i / 6));
        }
        for (uint32_t i = 0; i < images; ++i) {
            EXPECT_TRUE(read(*texture, wholeLevel(*texture, i % 6), i % 6, i / 6) == written[i]) << i;
        }
        const uint64_t firstSlice = descriptor.arrayLength - 1;
        const Ref<NYQTexture> view = texture->newTextureViewWithPixelFormat(
            Format::RGBA8, type, {1, 3}, {firstSlice, descriptor.sliceCount() - firstSlice});
        // Level 1 of a view that starts at level 1 is level 2 of the texture. For the array the
        // view also starts at slice 2, so the expected image is 6 * 2 + 2 = 14.
        EXPECT_TRUE(read(*view, wholeLevel(*view, 1), 1) == written[6 * firstSlice + 2]);
        if (descriptor.depth > 1) {
            // The last of the 5 depth planes ends the written bytes, so comparing backwards
            // matches it against their tail.
            const Bytes last = read(*texture, {{0, 0, 4}, {150, 150, 1}});
            EXPECT_TRUE(std::equal(last.rbegin(), last.rend(), written[0].rbegin()));
        }
    }
}

TEST_F(CompressedTexture, TheCpuStoresRawUnlessAskedAndAFreshLossyTextureIsZero) {
    NYQTextureDescriptor descriptor = image(Format::RGBA8, 20, 20);
    descriptor.compressionType = NYQTextureCompressionType::Default;
    const Ref<NYQTexture> texture = device->newTextureWithDescriptor(descriptor);
    write(*texture, {{}, {19, 20, 1}});
    // This is the header of a raw RGBA8 subblock: 8 * 4 pixels of 4 bytes make 128, less one.
    EXPECT_EQ(*ZQVQ7TFamilyTexture::implOf(*texture).getMetadataCPUPtr(), std::byte{127});

    const Ref<NYQTexture> lossy =
        device->newTextureWithDescriptor(image(Format::RGBA8, 20, 20, 1, Footprint::Percent50));
    EXPECT_EQ(read(*lossy, wholeLevel(*lossy, 0)), Bytes(20 * 20 * 4));
}

TEST_F(CompressedTexture, OnlySomeCacheModesStageAndAllGiveTheSamePixels) {
    for (uint32_t mode = 0; mode < 16; ++mode) {
        // Puts the mode into bits 8 to 11 and keeps the other bits fixed: mode 6 gives 0x1601.
        const Ref<NYQTexture> texture =
            overSurface(image(Format::RGBA8, 40, 40), kTwiddled, PaneoCacheMode{mode << 8 | 0x1001});
        const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
        EXPECT_EQ(describeCompressedLevel(impl, 0, *core.partialMacroblockAccessQueue)->stagesDataSlots,
                  mode == 1 || mode >= 6)
            << mode;
        // Begins at column 3 and ends before the last rows, so macroblocks are cut and merging
        // runs both with staging and without.
        const NYQRegion region{{3, 0, 0}, {37, 35, 1}};
        const Bytes written = write(*texture, region);
        EXPECT_TRUE(read(*texture, region) == written) << mode;
    }
}

TEST_F(CompressedTexture, RowsOfAPackedFormatHoldAWordForEachPixel) {
    const Ref<NYQTexture> texture =
        device->newTextureWithDescriptor(image(Format::R10UI_1PLANE_PACKED, 8, 2, 1, Footprint::Percent75));
    // Tightly packed, 8 pixels of 10 bits would take 80 bits or 10 bytes, but a row needs a word
    // of 2 bytes for each pixel, hence 16. The shorter pitch is reported; with the right one, 0xCD
    // gives way to the zeros of a texture not yet written.
    Bytes pixels(2 * 16, 0xCD);
    const auto readWithPitch = [&](uint64_t pitch) {
        return test::captureStandardError([&] { texture->getBytes(pixels.data(), pitch, 0, {{}, {8, 2, 1}}, 0, 0); });
    };
    EXPECT_THAT(readWithPitch(10), testing::HasSubstr("bytes_per_row"));
    EXPECT_EQ(readWithPitch(16), "");
    EXPECT_EQ(pixels, Bytes(2 * 16));
}

TEST_F(CompressedTexture, AnAccessWithoutACodecIsReportedAndChangesNothing) {
    expectRefused(
        *device->newTextureWithDescriptor(withLevels(image(Format::RGBA8, 32, 32, 1, Footprint::Percent62), 2)));

    // Rows too short for their slots, and tiles of more than one macroblock.
    PaneoPlaneDescriptor plane{.bytesPerRow = 2 * 768,
                               .addressFormat = PaneoAddressFormat::Interchange,
                               .compressionType = PaneoCompressionType::Interchange,
                               .bytesPerTileData = 768};
    // Two RGBA8 slots of 1'024 bytes need rows of 2'048, and 2 * 768 gives only 1'536.
    expectRefused(*overSurface(image(Format::RGBA8, 32, 32), plane));
    // A tile of 4'096 bytes has room for four RGBA8 macroblocks of 1'024. The rows grow along with
    // it, so that they are no longer the reason for the refusal.
    plane.tileHeight = 64;
    plane.bytesPerTileData = 4096;
    plane.bytesPerRow = 2 * 4096;
    expectRefused(*overSurface(image(Format::RGBA8, 32, 64), plane));
}

}  // namespace
}  // namespace ZQV
