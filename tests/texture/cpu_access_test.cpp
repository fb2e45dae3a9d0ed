/*
 * Copies pixels between client memory and textures through the CPU, and checks at which byte a
 * pixel lands, which accesses are refused with which text, and what mipmap generation leaves
 * behind. The fixture makes textures directly or as views into larger ones, so that one set of
 * expectations can run with and without level and slice offsets. Tests write through replaceRegion
 * or fillLevel, then look at raw memory or read back. Refusals are judged by the text they put on
 * standard error. boxFilter is a plain reference that generated levels have to equal byte for
 * byte.
 */
#include "platform/system/recorder.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"
#include "tests/support/texture_fixture.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = NYQTextureType;
using Event = PaneoLockEvent;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class CPUAccess : public TextureTest {
protected:
    Ref<NYQTexture> make(const NYQTextureDescriptor& descriptor) {
        return device->newTextureWithDescriptor(descriptor);
    }
    /// The same as a view, below a larger level and behind another slice.
    Ref<NYQTexture> makeView(NYQTextureDescriptor descriptor) {
        const bool isVolume = descriptor.textureType == Type::Type3D;
        // The view is described before the descriptor changes below, so it keeps the caller's
        // format, type and level count. The post-increment gives the old count to the view and one
        // level more to the parent. Level 1 of the parent becomes level 0 of the view.
        const NYQTextureViewDescriptor view{descriptor.pixelFormat,
                                            descriptor.textureType,
                                            {1, descriptor.mipmapLevelCount++},
                                            {isVolume ? 0u : 1u, 1}};
        // Doubling the parent makes its level 1 as large as the caller asked: 100 x 60 becomes 200
        // x 120. Only a volume doubles its depth; other types get a second slice, which the view
        // selects.
        descriptor.width *= 2;
        descriptor.height *= 2;
        descriptor.depth *= isVolume ? 2 : 1;
        descriptor.arrayLength = isVolume ? 1 : 2;
        descriptor.textureType = isVolume ? Type::Type3D : Type::Type2DArray;
        return make(descriptor)->newTextureViewWithDescriptor(view);
    }

    /// Writes one pixel, and tells where its last four bytes went.
    static ptrdiff_t storedAt(const Ref<NYQTexture>& texture, uint64_t x, uint64_t y, uint32_t level = 0,
                              uint32_t slice = 0) {
        const Texture& t = impl(texture);
        // With the memory cleared, the written pixel is the one place with a byte of 1, and the
        // search below finds where it starts. A pitch of 0 is accepted because the region has a
        // single row.
        std::memset(t.cpuAddress(), 0, t.cpuSize);
        const PixelBytes pixel(t.elementBytes(), std::byte{1});
        texture->replaceRegion({{x, y, 0}, {1, 1, 1}}, level, slice, pixel.data(), 0, 0);
        return static_cast<std::byte*>(std::memchr(t.cpuAddress(), 1, t.cpuSize + 16384 * slice)) - t.cpuAddress();
    }

    static std::string refusalOf(sys::FunctionRef<void()> access) { return test::captureStandardError(access); }
};

TEST_F(CPUAccess, PixelsLieWhereTheGPULooks) {
    const auto chain = make(plainTexture(F::RGBA8, 300, 200, true));
    // Tiles of 64 x 64 four-byte pixels take 16384 bytes, and 300 pixels need five tiles in a row.
    // Pixel (130, 70) is in tile 5 + 2 = 7, at 114688. Within a tile the bits of x and y
    // alternate, x lowest, so (2, 6) is element 4 + 40 = 44, 176 bytes on.
    EXPECT_EQ(storedAt(chain, 130, 70), 114864);
    EXPECT_EQ(storedAt(chain, 70, 65, 1), 393304);
    EXPECT_EQ(storedAt(chain, 40, 30, 2), 449440);

    auto multisample = plainTexture(F::RGBA8, 100, 100);
    multisample.textureType = Type::Type2DMultisample;
    multisample.sampleCount = 4;
    // Four samples make a pixel 16 bytes, so a tile spans only 32 x 32 pixels, and a row has four
    // tiles. Pixel (40, 33) is element 66 of tile 5: 81920 + 1056 = 82976. Adding 2 * 4 steps to
    // its third sample.
    EXPECT_EQ(storedAt(make(multisample), 40, 33) + 2 * 4, 82984);

    // These 147456 bytes are the 3 x 3 tiles that one level of 130 x 130 needs. There is no room
    // for further levels, so the mipmapped texture at the end is refused.
    const auto twiddled = PaneoCreate(
        {{{.width = 130, .height = 130, .addressFormat = PaneoAddressFormat::Twiddled, .dataBytes = 147456}}});
    const auto packed = device->newTextureWithDescriptor(plainTexture(F::RGBA8, 130, 130), *twiddled, 0);
    EXPECT_EQ(impl(packed).cpuSize, 147456u);
    EXPECT_EQ(storedAt(packed, 129, 65), 81932);
    EXPECT_FALSE(device->newTextureWithDescriptor(plainTexture(F::RGBA8, 130, 130, true), *twiddled, 0));
}

TEST_F(CPUAccess, InterchangeSurfaceHasItsOwnRowsAndSlices) {
    const PaneoPlaneDescriptor plane{.width = 100,
                                     .height = 64,
                                     .addressFormat = PaneoAddressFormat::Interchange,
                                     .tileWidth = 32,
                                     .tileHeight = 32,
                                     .bytesPerTileData = 1024};
    const auto single = PaneoCreate({{plane}});
    EXPECT_EQ(storedAt(device->newTextureWithDescriptor(plainTexture(F::R8, 100, 64), *single, 0), 37, 34), 5145);
    // The plane has four tiles of 1024 bytes in a row, which puts (37, 34) in tile 5 as element
    // 25, at 5120 + 25. A texture of 40 pixels would need only two tiles in a row, yet the offset
    // must stay the same: the row length is the surface's.
    EXPECT_EQ(storedAt(device->newTextureWithDescriptor(plainTexture(F::R8, 40, 64), *single, 0), 37, 34), 5145);

    const auto sliced = PaneoCreate({{plane}, 3});
    auto array = plainTexture(F::R8, 100, 64);
    array.textureType = Type::Type2DArray;
    array.arrayLength = 2;
    // The texture begins at slice 1, so its slices 0 and 1 are the surface's 1 and 2. Beginning at
    // 2 would need a fourth slice, and is refused below.
    const auto texture = device->newTextureWithDescriptor(array, *sliced, 0, 1);
    const PixelBytes first = fillLevel(texture, 0, 0);
    const PixelBytes second = fillLevel(texture, 0, 1);
    EXPECT_EQ(readLevel(texture, 0, 0), first);
    EXPECT_EQ(PaneoImage::of(*sliced).dataRegion(2, 0)[5145], second[34 * 100 + 37]);
    EXPECT_FALSE(device->newTextureWithDescriptor(array, *sliced, 0, 2));
}

TEST_F(CPUAccess, SurfacesAreLockedAroundTheCopyAndNothingElseIs) {
    const auto surface = PaneoCreate({{{8, 8, 16}, {16, 16, 64}}});
    const auto overPlane = device->newTextureWithDescriptor(plainTexture(F::RGBA8, 16, 16), *surface, 1);
    const auto overBuffer =
        device->newBufferWithPaneo(*surface)->newTextureWithDescriptor(plainTexture(F::RGBA8, 16, 16), 16384, 64);
    PaneoImage::of(*surface).recordLocks();
    const PixelBytes pixels = fillLevel(overPlane);
    EXPECT_EQ(readLevel(overBuffer), pixels);
    // The texture has no level 1, so this write is refused and must add no event to the list
    // below. The list has one pair for the write through plane 1 and one for the read through the
    // buffer, which locks the surface without naming a plane.
    refusalOf([&] { fillLevel(overPlane, 1); });
    using enum PaneoLockOptions;
    EXPECT_THAT(PaneoImage::of(*surface).takeLockEvents(),
                testing::ElementsAre(Event{Event::kLock, 1, ReadWrite}, Event{Event::kUnlock, 1, ReadWrite},
                                     Event{Event::kLock, {}, ReadOnly}, Event{Event::kUnlock, {}, ReadOnly}));

    const auto tiled = make(plainTexture(F::RGBA8, 64, 64));
    // Counting starts after the texture is made. The region begins at (1, 1), off the tile
    // borders, and must still be copied without heap memory.
    const test::AllocationCounter allocations;
    tiled->replaceRegion({{1, 1, 0}, {16, 16, 1}}, 0, 0, pixels.data(), 64, 0);
    EXPECT_EQ(allocations.count(), 0u);
}

TEST_F(CPUAccess, PVRTCLevelsAreReorderedWhole) {
    const auto texture = make(plainTexture(F::PVRTC4RGBA, 512, 512, true));
    for (const uint32_t level : {0, 1, 2, 8}) {
        const PixelBytes blocks = fillLevel(texture, level);
        EXPECT_EQ(readLevel(texture, level), blocks);
        // Client blocks are ordered with the bits of y lowest, those in memory with the bits of x
        // lowest. Client block 6, binary 110, is column 1 of row 2, which memory keeps as block 1
        // + 8 = 9. Level 8 is 2 x 2 pixels and has no such block.
        EXPECT_TRUE(level == 8 || std::memcmp(impl(texture).getCPUPtr(0, level) + 8 * 9, &blocks[8 * 6], 8) == 0);
        EXPECT_TRUE(level != 0 || std::memcmp(impl(texture).getCPUPtr() + 8192, &blocks[16384], 8) == 0);
    }
    std::array<std::byte, 64> some{};
    EXPECT_THAT(refusalOf([&] { texture->replaceRegion({{8, 0, 0}, {8, 8, 1}}, 0, 0, some.data(), 0, 0); }),
                HasSubstr("PVRTC"));
}

TEST_F(CPUAccess, EachCheckHasItsText) {
    auto descriptor = plainTexture(F::BC1_RGBA_UNORM, 10, 10);
    descriptor.textureType = Type::Cube;
    descriptor.mipmapLevelCount = 2;
    const auto texture = make(descriptor);
    const PixelBytes before(impl(texture).cpuAddress(), impl(texture).cpuAddress() + impl(texture).cpuSize);
    const PixelBytes client(256);
    // In the fourth case level 1 is 5 pixels wide, rounded up to two blocks or 8 pixels, and 4 + 5
    // goes past that. The next has the largest 32-bit y: with 2 added it would wrap to 1 and seem
    // to fit. In the last, 5 pixels take two blocks of eight bytes, one byte more than the pitch.
    const std::tuple<TextureRegion, uint64_t, std::string> cases[] = {
        {{0, 0, 0, 0, 0, 0}, 0, "width > 0"},
        {{0, 0, 0, 1, 0, 0}, 0, "height > 0"},
        {{0, 0, 0, 1, 1, 0}, 0, "depth > 0"},
        {{4, 0, 0, 5, 1, 1, 0, 1},
         0,
         "(xoffset + width) <= ALIGNGRAN_NPOT(getViewLevelWidth(mipmapLevel), block_width) && \"Region width OOB\""},
        {{0, ~0u, 0, 1, 2},
         0,
         "(yoffset + height) <= ALIGNGRAN_NPOT(getViewLevelHeight(mipmapLevel), block_height) && \"Region height "
         "OOB\""},
        {{0, 0, 1, 1, 1}, 0, "(zoffset + depth) <= getViewLevelDepth(mipmapLevel) && \"Region depth OOB\""},
        {{0, 0, 0, 1, 1, 1, 6}, 0, "slice < getNumSlices() && \"Specified slice OOB\""},
        {{0, 0, 0, 1, 1, 1, 5, 2}, 0, "mipmapLevel < getBaseNumMipmapLevels() && \"Specified mipmap level OOB\""},
        {{0, 0, 0, 5, 1}, 15, "bytes_per_row >= used_bytes_per_row"},
    };
    for (const auto& [region, pitch, text] : cases) {
        const std::string line = "ZQV: Texture read/write assertion failed: " + text + "\n";
        // A recorder for each case keeps out the messages of earlier ones. The log gets the text
        // twice, first behind a second prefix.
        const sys::Recorder log;
        EXPECT_THAT(refusalOf([&] { impl(texture).writeRegion(region, client.data(), pitch, 0); }), StartsWith(line));
        EXPECT_THAT(log.messages(sys::LogLevel::Info), testing::ElementsAre("ZQV: " + line, line));
    }
    EXPECT_THAT(
        refusalOf([&] { texture->replaceRegion({{4, 0, 0}, {8, 4, 1}}, 1, 5, client.data(), 16, 0); }),
        EndsWith("\nZQV: The region is 8 x 4 x 1 at (4, 0, 0) in level 1 of slice 5. Such a level is 5 x 5 x 1, "
                 "and the texture has 2 levels and 6 slices\n"));
    EXPECT_THAT(refusalOf([&] { texture->replaceRegion({{}, {8, 8, 1}}, 0, 0, client.data(), 0, 0); }),
                HasSubstr("bytes_per_row != 0"));
    EXPECT_THAT(refusalOf([&] { texture->replaceRegion({{}, {8, 8, 1}}, 0, 0, client.data(), 15, 0); }),
                EndsWith("\nZQV: A row of the region takes 16 bytes, and bytesPerRow is 15\n"));
    EXPECT_EQ(std::memcmp(before.data(), impl(texture).cpuAddress(), before.size()), 0);
}

TEST_F(CPUAccess, WhatCannotBeCopiedIsRefused) {
    // Lambdas without captures convert to plain function pointers. With four samples, four pixels
    // take 64 bytes, more than the pitch of 16 used below, hence the text about the row.
    const std::pair<void (*)(NYQTextureDescriptor&), const char*> cases[] = {
        {[](auto& d) { d.textureType = Type::Type2DMultisample, d.sampleCount = 4; }, "bytes_per_row"},
        {[](auto& d) { d.placementSparsePageSize = NYQSparsePageSize::Size16K; }, "sparse"},
        {[](auto& d) { d.resourceOptions = NYQResourceNoCPUAccess; }, "no CPU mapping"},
        {[](auto& d) { d.resourceOptions = NYQResourceStorageModeMemoryless; }, "no CPU mapping"},
    };
    PixelBytes client(64);
    for (const auto& [change, text] : cases) {
        auto descriptor = plainTexture(F::RGBA8, 64, 64);
        change(descriptor);
        EXPECT_THAT(refusalOf([&] { make(descriptor)->getBytes(client.data(), 16, 0, {{}, {4, 1, 1}}, 0, 0); }),
                    HasSubstr(text));
    }
    const auto packed =
        device->newTextureWithDescriptor(plainTexture(F::RGBA10UI_PACKED, 64, 64), *PaneoCreate({{{64, 64, 320}}}), 0);
    EXPECT_THAT(refusalOf([&] { packed->getBytes(client.data(), 16, 0, {{}, {4, 1, 1}}, 0, 0); }),
                HasSubstr("elements of this size"));
    // What takes more than 32 bits is not cut to them.
    constexpr uint64_t kHuge = uint64_t{1} << 32;
    const auto texture = make(plainTexture(F::RGBA8, 64, 64));
    // Cut to 32 bits, each of these would be a valid read of level 0: kHuge becomes 0, and kHuge +
    // 4 becomes 4. Likewise kHuge + 1 below would become level 1, which exists.
    const std::tuple<NYQRegion, uint64_t, uint64_t> huge[] = {
        {{{kHuge, 0, 0}, {4, 1, 1}}, 0, 0},
        {{{}, {kHuge + 4, 1, 1}}, 0, 0},
        {{{}, {4, 1, 1}}, kHuge, 0},
        {{{}, {4, 1, 1}}, 0, kHuge},
    };
    for (const auto& [region, level, slice] : huge) {
        EXPECT_THAT(refusalOf([&] { texture->getBytes(client.data(), 16, 0, region, level, slice); }),
                    HasSubstr("OOB"));
    }
    EXPECT_THAT(refusalOf([&] { make(plainTexture(F::RGBA8, 64, 64, true))->generateMipmapLevel(kHuge + 1, 0); }),
                HasSubstr("No such level"));
    EXPECT_EQ(client, PixelBytes(64));
}

// Expects tightly packed rows of one-byte channels. The upper limits of the inner loops matter
// when a side is one pixel: an 8 x 1 source averages two samples instead of four, and count
// follows. The mean is cut and not rounded, so 1, 2, 2 and 2 give 7 / 4 = 1. Bytes are added as
// unsigned numbers whatever the format.
PixelBytes boxFilter(const PixelBytes& source, uint32_t width, uint32_t height, uint32_t channels) {
    PixelBytes result;
    for (uint32_t y = 0; y < levelExtent(height, 1); ++y) {
        for (uint32_t index = 0; index < levelExtent(width, 1) * channels; ++index) {
            uint32_t sum = 0, count = 0;
            for (uint32_t row = 2 * y; row < std::min(2 * y + 2, height); ++row) {
                for (uint32_t x = index / channels * 2; x < std::min(index / channels * 2 + 2, width); ++x, ++count) {
                    sum += uint32_t(source[(row * width + x) * channels + index % channels]);
                }
            }
            result.push_back(std::byte(sum / count));
        }
    }
    return result;
}

TEST_F(CPUAccess, MipmapsAreABoxFilterInEveryLayout) {
    for (const auto& [width, height] : {std::pair{128u, 64u}, {256, 256}, {384, 128}, {100, 60}, {8, 1}}) {
        for (const auto& [format, compressed] :
             {std::pair{F::R8_SNORM, false}, {F::RG8, false}, {F::sBGRA8, false}, {F::RG8, true}}) {
            auto descriptor = plainTexture(format, width, height, true);
            descriptor.textureType = Type::Type2DArray;
            descriptor.arrayLength = 2;
            descriptor.allowGPUOptimizedContents = compressed;
            for (const auto& texture : {make(descriptor), makeView(descriptor)}) {
                const uint32_t slice = impl(texture).sliceCount() - 1;
                const PixelBytes top = fillLevel(texture, 0, slice);
                PixelBytes expected = top;
                for (uint32_t level = 1; level < descriptor.mipmapLevelCount; ++level) {
                    const bool isLast = level + 1 == descriptor.mipmapLevelCount;
                    // The level below is filled first and compared afterwards, to show that
                    // generating a level leaves its neighbour alone. The last level has no
                    // neighbour below, so the top level is compared instead.
                    const PixelBytes next = isLast ? top : fillLevel(texture, level + 1, slice);
                    texture->generateMipmapLevel(level, slice);
                    expected = boxFilter(expected, levelExtent(width, level - 1), levelExtent(height, level - 1),
                                         impl(texture).elementBytes());
                    ASSERT_TRUE(readLevel(texture, level, slice) == expected)
                        << width << " level " << level << " of " << uint32_t(format);
                    ASSERT_TRUE(readLevel(texture, isLast ? 0 : level + 1, slice) == next);
                }
            }
        }
    }

    // A slice of a volume's level comes from the two above it, and the last of an odd number is left out.
    for (const auto& [width, height, isView, compressed] : {std::tuple{64u, 64u, false, false},
                                                            {64, 64, false, true},
                                                            {1, 1, false, false},
                                                            {64, 64, true, false},
                                                            {64, 64, true, true},
                                                            {1, 1, true, false}}) {
        NYQTextureDescriptor descriptor{Type::Type3D, F::RGBA8, width, height, 5, 3};
        descriptor.allowGPUOptimizedContents = compressed;
        const auto volume = isView ? makeView(descriptor) : make(descriptor);
        const size_t imageBytes = 4 * width * height;
        const PixelBytes top = randomPixelBytes(5 * imageBytes);
        volume->replaceRegion({{}, {width, height, 5}}, 0, 0, top.data(), 4 * width, imageBytes);
        volume->generateMipmapLevel(1, 0);
        const uint32_t columns = levelExtent(width, 1), rows = levelExtent(height, 1);
        PixelBytes level(2 * 4 * columns * rows), expected;
        volume->getBytes(level.data(), 4 * columns, level.size() / 2, {{}, {columns, rows, 2}}, 1, 0);
        for (uint32_t index = 0; index < level.size(); ++index) {
            const uint32_t channel = index % 4, x = index / 4 % columns, y = index / 4 / columns % rows;
            uint32_t sum = 0;
            // The three bits of corner choose between two columns, two rows and two images. Where
            // a side is one pixel, the clamp takes that pixel twice, so 8 stays the right divisor:
            // a 1 x 1 volume gives (4a + 4b) / 8.
            for (uint32_t corner = 0; corner < 8; ++corner) {
                const uint32_t column = std::min(2 * x + corner % 2, width - 1);
                const uint32_t row = std::min(2 * y + corner / 2 % 2, height - 1);
                const uint32_t image = 2 * (index / (4 * columns * rows)) + corner / 4;
                sum += uint32_t(top[image * imageBytes + (row * width + column) * 4 + channel]);
            }
            expected.push_back(std::byte(sum / 8));
        }
        EXPECT_EQ(level, expected);
    }

    const auto texture = make(plainTexture(F::R8, 4, 4, true));
    // A 4 x 4 texture has levels 0 to 2 and one slice here. Level 0 has none above it to be made
    // from.
    for (const auto& [level, slice] : {std::pair{0, 0}, {3, 0}, {1, 1}}) {
        EXPECT_THAT(refusalOf([&] { texture->generateMipmapLevel(level, slice); }), HasSubstr("No such"));
    }
    EXPECT_THAT(refusalOf([&] { make(plainTexture(F::R16, 4, 4, true))->generateMipmapLevel(1, 0); }),
                HasSubstr("filter"));
}

TEST_F(CPUAccess, MipmapsOfCompressedLevelsAreWhatARegionWriteWouldStore) {
    using enum NYQTextureCompressionFootprint;
    for (const auto footprint : {Lossless, Percent50}) {
        NYQTextureDescriptor descriptor{Type::Type2DArray, F::RGBA8, 150, 70, 1, 4, 1, 2};
        descriptor.compressionType = NYQTextureCompressionType::Always;
        descriptor.compressionFootprint = footprint;
        const auto texture = make(descriptor);
        const auto view = texture->newTextureViewWithPixelFormat(F::RGBA8, Type::Type2D, {1, 3}, {1, 1});
        ASSERT_EQ(impl(texture).compressedLevelCount, 3u);
        fillLevel(view);
        for (const uint32_t level : {2, 3}) {
            // The means are taken from the level as it reads back, since a lossy footprint need
            // not keep what was written. Slice 0 gets them by a region write, slice 1 by
            // generation through the view, whose level numbers are one lower. Comparing the two
            // stored results allows for the loss.
            const PixelBytes means =
                boxFilter(readLevel(texture, level - 1, 1), 150 >> (level - 1), 70 >> (level - 1), 4);
            texture->replaceRegion({{}, {150u >> level, 70u >> level, 1}}, level, 0, means.data(), 4 * (150 >> level),
                                   0);
            view->generateMipmapLevel(level - 1, 0);
            EXPECT_EQ(readLevel(texture, level, 1), readLevel(texture, level, 0));
        }
    }
}

}  // namespace
}  // namespace ZQV
