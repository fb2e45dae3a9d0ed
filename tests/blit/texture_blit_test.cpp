// Copies, fills, mipmaps and compression state of textures.
#include "bindings/zqvs_user_argument_table.h"
#include "blit/legacy/zqvs_legacy_blit_context.h"
#include "blit/shader/zqvs_blit_context.h"
#include "platform/system/recorder.h"
#include "submission/zqva_command_buffer.h"
#include "tests/blit/blit_fixture.h"
#include "tests/support/blit_player.h"
#include "tests/support/process.h"
#include "tests/support/promised_memory.h"

#include <nyxel/render_pass.h>

namespace ZQV {
namespace {

using enum NYQPixelFormat;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using Key = BlitComputeKey;

// The descriptor keeps the address without its low kAddressShift bits, so the result equals a real
// address only where that address is aligned to the unit. Comparisons with gpuAddress() in the
// tests below depend on this.
GpuAddress addressIn(const TextureWords& words) {
    return SurfaceWords::kAddress.get(words[1]) << SurfaceWords::kAddressShift;
}

// Decodes the key as a BlitFragmentKey and checks nothing, so call it for drawn blits only. The
// key of a kernel would yield some unrelated mode instead of an error.
Blit3DMode modeOf(const DecodedBlit& blit) {
    return BlitFragmentKey::kMode.get<Blit3DMode>(blit.key);
}

/// What a blit into a texture writes, whichever kind of program it runs.
Rect writtenRect(const DecodedBlit& blit) {
    // The record sits in buffer slot 1 and gives the rectangle directly, in elements of the
    // destination's view. For a block-compressed texture these are blocks, not pixels.
    if (blit.program == Program::UberBlit) {
        const auto record = blit.recordAt<TextureBlitRecord>(1);
        return {record.destinationX, record.destinationY, record.width, record.height};
    }
    // A drawn blit has no record of its rectangle, so it is recovered from two opposite corners.
    // This needs the first vertex at the top left and the last at the bottom right, otherwise the
    // extents come out wrong.
    if (blit.program == Program::BlitFragment) {
        const auto [left, top] = blit.primitive.vertices.front();
        const auto [right, bottom] = blit.primitive.vertices.back();
        return {left, top, right - left, bottom - top};
    }
    // What remains is taken for a BlitCompute kernel. Callers have to keep out other programs,
    // such as fast clears, because their driver tables would be read with the wrong layout.
    const auto table = blit.driver<BlitComputeDriverTable>();
    return {table.destinationOrigin.x, table.destinationOrigin.y, table.regionExtent.x, table.regionExtent.y};
}

/// An image as a descriptor names it: where its level 0 would be, and its level.
using ImageName = std::pair<GpuAddress, uint32_t>;

// Word 2 counts as a level only if both bits are set, one in word 0 and one in word 1. Otherwise
// the name gets level 0, so a descriptor without levels and one that shows level 0 of the same
// address are the same image.
ImageName nameIn(const TextureWords& words) {
    const bool hasLevels = SurfaceWords::kHasLevels.get(words[0]) && SurfaceWords::kExtended.get(words[1]);
    return {addressIn(words), hasLevels ? SurfaceWords::kFirstLevel.get(words[2]) : 0};
}

/// The images that a kernel reads and writes, with what it touches of each.
std::vector<std::pair<ImageName, Rect>> imagesTouchedBy(const DecodedBlit& blit) {
    // The newer encoder's kernels share one argument layout, and the key tells which record to
    // read. A copy to a buffer touches at most its source texture, while the other kinds handled
    // here write a texture and may read one.
    if (blit.program == Program::UberBlit) {
        using Slots = UberBlitSlots;
        const auto textures = test::readAt<std::array<TextureArgument, Slots::kTextures>>(
            blit.tables[toUnderlying(SectionType::Textures)], 0);
        if (blit.key == uint32_t(UberBlitKind::ToBuffer)) {
            if (blit.recordAt<BufferBlitRecord>(Slots::kRecord).sourceIsBuffer) {
                return {};
            }
            const auto rows = blit.recordAt<TextureToBufferRecord>(Slots::kRecord);
            const bool isInteger = isIntegerElement(_BlitTextureFormat(rows.formatCode));
            // Integer formats have source slots of their own, and the slot for a 3D texture
            // follows directly after the 2D one. Adding the flag sourceIs3D therefore picks the
            // slot: 0 stays, 1 moves one further.
            const uint32_t slot = (isInteger ? Slots::kIntegerSourceTexture : Slots::kSourceTexture) + rows.sourceIs3D;
            // The record has only an origin for these copies, so the extent comes from the grid,
            // with one thread for one element.
            return {{nameIn(textures[slot].readDescriptor), {rows.sourceX, rows.sourceY, blit.grid[0], blit.grid[1]}}};
        }
        const auto record = blit.recordAt<TextureBlitRecord>(Slots::kTextureRecord);
        const TextureWords& written = textures[Slots::kDestinationTexture + record.destinationIs3D].writeDescriptor;
        // The written image comes first and is present for each kind that gets here. A source is
        // added only if it is a texture, and it shares the record's width and height because
        // nothing is scaled.
        std::vector images{std::pair(nameIn(written), writtenRect(blit))};
        if (!record.sourceIsBuffer) {
            images.emplace_back(nameIn(textures[Slots::kSourceTexture + record.sourceIs3D].readDescriptor),
                                Rect{record.sourceX, record.sourceY, record.width, record.height});
        }
        return images;
    }
    // Drawn blits, fast clears and kernels that work purely by address yield an empty list. A test
    // that loops over the result therefore checks nothing about them.
    if (blit.program != Program::BlitCompute || !Key::kHasTexture.get(blit.key)) {
        return {};
    }
    const auto tables = blit.arguments<BlitComputeArgumentTable>();
    const auto driver = blit.driver<BlitComputeDriverTable>();
    std::vector<std::pair<ImageName, Rect>> images;
    if (!Key::kToBuffer.get(blit.key)) {
        // The destination is named by its read descriptor. A lookup of these names has to know the
        // names of both read and write descriptors, since the newer kernels above are named by the
        // one that writes.
        images.emplace_back(nameIn(tables.destinationRead), writtenRect(blit));
    }
    // The origin of the source is separate from that of the destination, but both rectangles have
    // the driver table's one region extent. A copy between textures thus yields two entries, and a
    // copy to a buffer just this one.
    if (Key::kSource.get(blit.key) == Key::kTexture) {
        const auto [width, height] = std::pair(driver.regionExtent.x, driver.regionExtent.y);
        images.emplace_back(nameIn(tables.source), Rect{driver.sourceOrigin.x, driver.sourceOrigin.y, width, height});
    }
    return images;
}

// Adds array and volume textures to the fixture, and a check that compares a view with the
// subresource under it. Most tests encode the same calls with both generations, decode the
// resulting commands, and compare keys, rectangles, addresses and barriers.
class TextureBlitTest : public BlitTest {
protected:
    static constexpr Generation kGenerations[] = {Generation::Classic, Generation::Newer};

    // The descriptor is taken by value, so a caller can pass one that it goes on using. Only the
    // type and the length are replaced; format, size and levels stay as given.
    Ref<NYQTexture> newArray(NYQTextureDescriptor descriptor, uint64_t length) {
        descriptor.textureType = NYQTextureType::Type2DArray;
        descriptor.arrayLength = length;
        return newTexture(descriptor);
    }
    Ref<NYQTexture> newVolume(NYQTextureDescriptor descriptor, uint64_t depth) {
        descriptor.textureType = NYQTextureType::Type3D;
        descriptor.depth = depth;
        return newTexture(descriptor);
    }

    // Builds a view of each plane of each subresource that allows one and compares its order,
    // addresses and stride with those of the texture. Planes without a view format are skipped. A
    // failed ASSERT leaves only the lambda, so the remaining subresources are still checked.
    static void expectViewsCoincide(const NYQTexture& object) {
        forEachSubresource(object, [&](const Subresource& first) {
            const Texture& texture = first.texture;
            for (uint32_t plane = 0; first.allowsView() && plane < texture.planeCount(); ++plane) {
                const Subresource subresource = first.inPlane(plane);
                const BlitViewFormat format = depthAwareViewFormatOf(subresource);
                if (format.code == _BlitTextureFormat::None) {
                    continue;
                }
                SCOPED_TRACE(testing::Message() << "level " << first.level << ", plane " << plane);
                const BlitImage image(subresource, format);
                // The deepest slice is compared because slice 0 would match even with a wrong
                // distance between slices. A level with a depth of 4 is checked at z = 3, where
                // such an error counts three times.
                const uint32_t level = subresource.storageLevel(), z = subresource.extent().depth - 1;
                ASSERT_TRUE(image);
                EXPECT_EQ(image.view.hardware.order, texture.hardware.order);
                EXPECT_EQ(image.dataRange(z).start, subresource.position(z).address);
                // An uncompressed subresource has no headers, and its view has to say so with
                // address 0.
                EXPECT_EQ(image.headerRange(z).start, subresource.isCompressed() ? subresource.headerAddress(z) : 0);
                EXPECT_EQ(image.view.getStride(), texture.getStride(plane));
                // The view may be wider than the level, since a level of a mipmapped texture can
                // be seen through a larger image. It must not be narrower, or the last blocks of a
                // row would be out of reach.
                EXPECT_GE(image.view.bindState.width, texture.levelSizeInBlocks(level).width);
            }
        });
    }
};

TEST_F(TextureBlitTest, AViewLiesExactlyOverItsSubresource) {
    using Footprint = NYQTextureCompressionFootprint;
    // Walks through raw numbers instead of a list of formats, so a format that is added later
    // within the range is covered without a change here. Numbers that are no format are dropped by
    // the checks below.
    for (uint32_t value = 0; value < 700; ++value) {
        // The shapes differ in what moves a subresource: slices, levels, depth, lossy footprints
        // and samples. Eight levels are the full chain of a width of 200 (200, 100, 50, 25, 12, 6,
        // 3, 1), and three that of a depth of 4.
        for (const auto& [type, footprint, levels] : {std::tuple(NYQTextureType::Type2DArray, Footprint::Lossless, 8),
                                                      {NYQTextureType::Type3D, Footprint::Lossless, 3},
                                                      {NYQTextureType::Type2D, Footprint::Percent50, 1},
                                                      {NYQTextureType::Type2D, Footprint::Percent75, 1},
                                                      {NYQTextureType::Type2DArray, Footprint::Percent50, 1},
                                                      {NYQTextureType::Type2DMultisample, Footprint::Lossless, 1}}) {
            const NYQTextureDescriptor descriptor{.textureType = type,
                                                  .pixelFormat = NYQPixelFormat(value),
                                                  .width = 200,
                                                  .height = 72,
                                                  .depth = type == NYQTextureType::Type3D ? 4u : 1,
                                                  .mipmapLevelCount = uint64_t(levels),
                                                  .sampleCount = isMultisampleType(type) ? 4u : 1,
                                                  .arrayLength = isArrayType(type) ? 2u : 1,
                                                  .resourceOptions = NYQResourceStorageModePrivate,
                                                  .swizzle = {},
                                                  .compressionFootprint = footprint};
            // isSupported() is asked first, so that validation sees only formats that exist. Most
            // combinations of shape and format are simply not allowed, and skipping them is no
            // failure.
            if (!formatForPixelFormat(descriptor.pixelFormat).isSupported() ||
                !descriptor.validateWithDevice(*device)) {
                continue;
            }
            if (const Ref<NYQTexture> texture = newTexture(descriptor)) {
                SCOPED_TRACE(testing::Message()
                             << "format " << value << ", type " << int(type) << ", footprint " << int(footprint));
                expectViewsCoincide(*texture);
            }
        }
    }
}

TEST_F(TextureBlitTest, AViewThatCannotShowWhatItIsMadeForIsInvalid) {
    // Tells whether a BlitImage of level 0 is valid. The sample count is taken from the texture,
    // so a refusal in the cases below comes from the format, the compression or the size, not from
    // a mismatch of samples.
    const auto shows = [](const Ref<NYQTexture>& texture, NYQPixelFormat format, BlitImage::Options options = {}) {
        options.hasAlternative = true;
        const auto samples = static_cast<uint32_t>(texture->sampleCount());
        return bool(BlitImage(Subresource(*texture, 0, 0), {.pixelFormat = format, .sampleCount = samples}, options));
    };
    const auto plain = newTexture(plainTexture(RGBA8, 64, 64)), compressed = newTexture(compressedTexture(64, 64));
    // RGBA8, R32UI and RG16UI all have four bytes per pixel, so a plain texture can be seen as any
    // of them. A compressed one also needs the same channels, unless ignoreCompression asks for
    // its raw memory.
    EXPECT_TRUE(shows(plain, R32UI) && shows(plain, RG16UI) && shows(compressed, RGBA8UI));
    EXPECT_FALSE(shows(plain, Invalid));
    EXPECT_FALSE(shows(plain, R8UI)) << "one byte of four";
    EXPECT_FALSE(shows(compressed, R32UI)) << "other channels than the pixels are coded in";
    EXPECT_TRUE(shows(compressed, R32UI, {.ignoreCompression = true}));

    const auto wide = newTexture(plainTexture(RGBA32UI, 64, 64));
    // Four samples of four bytes make 16, the same as one RGBA32UI pixel. The sizes agree, so the
    // view has to be refused for another reason than the size.
    const BlitViewFormat fourSamples{.pixelFormat = RGBA8UI, .sampleCount = 4};
    EXPECT_FALSE(BlitImage(Subresource(*wide, 0, 0), fourSamples, {.hasAlternative = true})) << "no kernel writes it";
    // 512 bytes per tile hold 256 texels of RG8's two bytes. That is fewer than the 1024 texels of
    // a 32 x 32 tile, so R12X4U does not suit this surface although it is as large as R16UI.
    const auto surface = PaneoCreate(
        {{{.width = 64, .height = 64, .addressFormat = PaneoAddressFormat::Interchange, .bytesPerTileData = 512}}});
    const auto tiles = device->newTextureWithDescriptor(plainTexture(RG8, 64, 64), *surface, 0);
    EXPECT_TRUE(shows(tiles, R16UI));
    EXPECT_FALSE(shows(tiles, R12X4U)) << "stands for tiles of 32 x 32";

    // Fields of descriptors have 14 bits for an extent, and 16 for a pitch in units of 16 bytes.
    NYQTextureDescriptor descriptor = newMultisampled(RGBA8, 4, true)->descriptor();
    // Four samples seen as pixels double the width. 8192 becomes 16384, which 14 bits can hold if
    // the field stores one less than the extent; 8200 becomes 16400 and is too much.
    for (const uint64_t width : {8192, 8200}) {
        descriptor.width = width;
        EXPECT_EQ(shows(newTexture(descriptor), RGBA8UI, {.samplesAsPixels = true}), width == 8192);
    }
    // Asks the same for rows in a buffer that are to pass for a 4 x 2 image of R32UI. Reading and
    // writing are told apart, since they accept different pitches.
    const auto showsRows = [&](uint64_t offset, uint64_t bytesPerRow, RowAccess access) {
        const BufferImages rows{BufferPosition::in(*buffer, offset), bytesPerRow};
        return bool(BlitImage(core, rows, R32UI, {4, 2}, access));
    };
    // 16 and 48 are multiples of 16, and 1 MiB is 65536 units of 16 bytes, the most that 16 bits
    // can express if the field stores one less.
    EXPECT_TRUE(showsRows(16, 48, RowAccess::Read) && showsRows(0, 1 * MiB, RowAccess::Write));
    // The refusals in turn: an offset of 4 and a pitch of 40 are no multiples of 16; 48 can be
    // read but not written; and 1 MiB + 1024 is 65600 units, beyond the field.
    EXPECT_FALSE(showsRows(4, 48, RowAccess::Read) || showsRows(0, 40, RowAccess::Read) ||
                 showsRows(0, 48, RowAccess::Write) || showsRows(0, 1 * MiB + 1024, RowAccess::Read));
}

// BC1 has blocks of 4 x 4 pixels. Origins are divided by 4 (6, 8 becomes 1, 2 and 4, 12 becomes 1,
// 3), and the extent of 10 x 4 is rounded up to 3 x 1 blocks. A depth of 2 gives two blits, which
// read slices 1 and 2 and write slices 5 and 6.
TEST_F(TextureBlitTest, ARegionIsCopiedInBlocksAndByDepthSlice) {
    const auto from = newVolume(plainTexture(BC1_RGBA_UNORM, 64, 64), 8),
               to = newVolume(plainTexture(BC1_RGBA_UNORM, 32, 32), 8);
    // The parameter is generic because both generations run this lambda, each with its own encoder
    // type.
    const auto encode = [&](auto& e) {
        e.copyFromTexture(from.get(), 0, 0, {6, 8, 1}, {10, 4, 2}, to.get(), 0, 0, {4, 12, 5});
    };

    const DecodedBlits kernels = classic(encode);
    ASSERT_THAT(each(kernels, writtenRect), ElementsAre(Rect{1, 3, 3, 1}, Rect{1, 3, 3, 1}));
    EXPECT_EQ(kernels[1].key, 0x1038050);
    EXPECT_EQ(kernels[1].driver<BlitComputeDriverTable>().sourceOrigin, PackedPair::of(1, 2));
    // The programs find a slice by its number, so the address stays that of the volume.
    EXPECT_EQ(kernels[1].driver<BlitComputeDriverTable>().sourceSlice, 2);
    EXPECT_EQ(kernels[1].driver<BlitComputeDriverTable>().destinationSlice, 6);
    EXPECT_EQ(addressIn(kernels[1].arguments<BlitComputeArgumentTable>().source), impl(from).gpuAddress());
    EXPECT_EQ(addressIn(kernels[1].arguments<BlitComputeArgumentTable>().destination), impl(to).gpuAddress());
    // The two blits write different slices and neither reads what the other writes, so a barrier
    // between them would only cost time.
    EXPECT_THAT(kernels[1].barriersBefore, IsEmpty());

    const DecodedBlits shaders = newer(encode);
    ASSERT_THAT(each(shaders, writtenRect), ElementsAre(Rect{1, 3, 3, 1}, Rect{1, 3, 3, 1}));
    const auto record = shaders[1].recordAt<TextureBlitRecord>(1);
    EXPECT_EQ(std::tuple(shaders[1].key, record.sourceSlice, record.destinationSlice, record.destinationIs3D),
              std::tuple(3, 2, 6, 1));
    // The odd slots are the 3D ones: slot 1 for the destination and slot 3 for the source. This is
    // the same layout that imagesTouchedBy() computes from the flags in the record.
    const auto slots =
        test::readAt<std::array<TextureArgument, 4>>(shaders[1].tables[toUnderlying(SectionType::Textures)], 0);
    EXPECT_EQ(addressIn(slots[1].writeDescriptor), impl(to).gpuAddress());
    EXPECT_EQ(addressIn(slots[3].readDescriptor), impl(from).gpuAddress());
}

// Each case encodes one call and compares the whole key, so a change to any field of the key shows
// up here. The expected values have to be adapted when the layout of a key changes on purpose.
TEST_F(TextureBlitTest, KeysTellTheCompilerWhatAProgramMustDo) {
    const auto plain = newTexture(plainTexture(RGBA8, 64, 64)), compressed = newTexture(compressedTexture(64, 64));
    const auto multisampled = newMultisampled(RGBA8, 4, true);
    // The array has two slices and a full chain of levels, yet its case expects a single blit. The
    // volume is 2 x 2 x 2, so that it has just one level of one slice to make.
    const auto array = newArray(plainTexture(RGBA8, 48, 64, true), 2);
    const auto volume = newVolume(plainTexture(RGBA8, 2, 2, true), 2);
    constexpr NYQSize kSize{12, 12, 1};
    const std::pair<std::function<void(NYQBlitCommandEncoder&)>, uint32_t> cases[] = {
        {[&](auto& e) { e.copyFromBuffer(buffer.get(), 0, 100, 0, kSize, plain.get(), 0, 0, {}); }, 0x1030301},
        {[&](auto& e) { e.copyFromTexture(plain.get(), 0, 0, {4, 0, 0}, kSize, buffer.get(), 0, 100, 0); }, 0x1038304},
        {[&](auto& e) { e.copyFromTexture(plain.get(), 0, 0, {}, kSize, compressed.get(), 0, 0, {}); }, 0x10B0000},
        {[&](auto& e) { e.fillTexture(plain.get(), 0, 0, {{}, kSize}, "a", 1); }, 0x1010302},
        {[&](auto& e) { e.copyFromTexture(multisampled.get(), 0, 0, {4, 0, 0}, kSize, buffer.get(), 4, 256, 0); },
         0x3001458},
        {[&](auto& e) { e.generateMipmapsForTexture(array.get()); }, 0x40015},
        {[&](auto& e) { e.generateMipmapsForTexture(volume.get()); }, 0x110},
    };
    for (const auto& [encode, key] : cases) {
        // ElementsAre with one key also requires that the call encodes exactly one blit.
        EXPECT_THAT(each(classic(encode), &DecodedBlit::key), ElementsAre(key));
    }
}

// An odd size is used so that rounding matters. For 4:2:0 the plane of 33 x 17 has chroma of 17 x
// 9, and the region of 5 x 3 at 28, 14 becomes 3 x 2 at 14, 7. Origins are divided exactly and
// extents are rounded up, or the last column and row of chroma would be lost.
TEST_F(TextureBlitTest, AChromaPlaneIsCopiedAtItsOwnSize) {
    for (const auto& [format, across, down] :
         {std::tuple(YCBCR8_420_2PLANE, 2u, 2u), {YCBCR8_422_2PLANE, 2, 1}, {YCBCR8_444_2PLANE, 1, 1}}) {
        const uint32_t width = 33, height = 17;
        const uint32_t chromaWidth = divideRoundingUp(width, across), chromaHeight = divideRoundingUp(height, down);
        const auto surface = PaneoCreate({{{width, height, 64}, {chromaWidth, chromaHeight, 128}}});
        const auto video = device->newTextureWithDescriptor(plainTexture(format, width, height), *surface, 0);
        ASSERT_TRUE(video);
        for (const Generation generation : kGenerations) {
            const DecodedBlits blits = on(generation, [&](auto& e) {
                e.copyFromTexture(video.get(), 0, 0, {}, {width, height, 1}, video.get(), 0, 0, {});
                // The target reaches the lower right corner, as 28 + 5 = 33 and 14 + 3 = 17. A
                // chroma extent rounded the wrong way would miss the edge of the plane or go
                // beyond it.
                e.copyFromTexture(video.get(), 0, 0, {4, 2, 0}, {5, 3, 1}, video.get(), 0, 0, {28, 14, 0});
            });
            // Each copy yields one blit per plane, luma before chroma. The luma rectangle is that
            // of the call, and the chroma one is scaled by the format's subsampling.
            EXPECT_THAT(
                each(blits, writtenRect),
                ElementsAre(Rect{0, 0, width, height}, Rect{0, 0, chromaWidth, chromaHeight}, Rect{28, 14, 5, 3},
                            Rect{28 / across, 14 / down, divideRoundingUp(5u, across), divideRoundingUp(3u, down)}));
        }
        const Subresource chroma(*video, 0, 0, 1);
        // The view of the chroma plane has exactly the plane's width. A view as wide as the luma
        // would let a kernel write beyond the end of a row.
        EXPECT_EQ(BlitImage(chroma, viewFormatOf(chroma, BlitFormatAliasType::Uncompressed)).view.bindState.width,
                  chromaWidth);
    }
}

// A view shows blocks as texels, so its image is smaller than the texture and could arrive at
// another twiddled order for the same level. The test computes the index of a block both ways and
// requires them to agree.
TEST_F(TextureBlitTest, ABlockCompressedLevelIsSeenInItsOwnOrder) {
    // The fixed seed makes a failure repeatable. The sizes then depend on the number of calls
    // before them, so another draw from the generator changes all later rounds.
    std::minstd_rand random(6);
    for (int round = 0; round < 120; ++round) {
        // Round 0 is fixed at 1025 x 1025, just above a power of two, where halving a size and
        // dividing it into blocks round differently. The other rounds take sizes from 1 to 2100.
        const auto extent = [&] { return round == 0 ? 1025 : 1 + random() % 2100; };
        const NYQPixelFormat formats[] = {BC7_RGBA_UNORM, BC1_RGBA_UNORM, ASTC4x4RGBA, ASTC8x5RGBA};
        const auto texture = newTexture(plainTexture(formats[round % 4], extent(), extent(), true));
        forEachSubresource(*texture, [&](const Subresource& level) {
            if (!level.allowsView()) {
                return;
            }
            const BlitImage image(level, viewFormatOf(level, BlitFormatAliasType::Uncompressed));
            // The view numbers levels by itself, so its own base level is compared with the
            // texture's level. Using level.level for both would compare different levels as soon
            // as a view starts elsewhere.
            const TwiddledAddressing seen = image.view.levelAddressing(image.view.viewBaseLevel).value();
            const TwiddledAddressing stored = level.texture.levelAddressing(level.level).value();
            const BlockSize blocks = level.texture.levelSizeInBlocks(level.level);
            // A twiddled index is put together from the bits of the coordinates, so the powers of
            // two test one bit after the other. For 5 x 2 blocks the steps are 1, 2 and 4, with y
            // held at the last row. A level of a single block has nothing to compare.
            for (uint32_t step = 1; step < std::max(blocks.width, blocks.height); step *= 2) {
                const uint32_t x = std::min(step, blocks.width - 1), y = std::min(step, blocks.height - 1);
                ASSERT_EQ(seen.index(x, y), stored.index(x, y))
                    << texture->width() << " x " << texture->height() << ", level " << level.level;
            }
        });
    }
}

// First records the true extent of each image that a view can name, then encodes many kinds of
// copies and checks that the rectangles in the decoded kernels stay within those extents. Drawn
// blits are not covered, since imagesTouchedBy() lists nothing for them.
TEST_F(TextureBlitTest, NoKernelLeavesThePlanesAndLevelsThatItCopies) {
    std::vector<Ref<NYQTexture>> textures;
    // Calls make twice, because a copy needs two separate textures. Sources therefore have even
    // indices and their destinations follow directly, which the loop over pairs below relies on.
    const auto addPair = [&](auto make) { textures.insert(textures.end(), {make(), make()}); };
    for (const NYQPixelFormat format : {YCBCR8_420_2PLANE, YCBCR8_422_2PLANE, YCBCR8_444_2PLANE, YCBCR10_420_2PLANE,
                                        RGB10_422_2PLANE, D32FS8_2PLANE}) {
        addPair([&] {
            // Both planes are declared as large as the luma, also for subsampled formats. Copying
            // a chroma plane at the declared size instead of its own would go unnoticed by the
            // memory, but not by the extents recorded below.
            const auto surface = PaneoCreate({{{70, 35, 512}, {70, 35, 512}}});
            return device->newTextureWithDescriptor(plainTexture(format, 70, 35), *surface, 0);
        });
    }
    for (const NYQPixelFormat format : {RGBA8, BC7_RGBA_UNORM, ASTC8x5RGBA, R16F}) {
        const auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, 1025, 131, true);
        addPair([&] { return newArray(descriptor, 2); });
    }
    addPair([&] { return newVolume(plainTexture(RGBA8, 33, 17, true), 5); });

    std::map<ImageName, BlockSize> extents;
    const auto addImage = [&](const BlitImage& image, uint32_t z, BlockSize extent) {
        // A blit may name an image by any of these descriptors, depending on the encoder and the
        // direction. All three are entered under the same extent, or a correct blit would be taken
        // for an unknown image.
        for (const TextureWords& words :
             {image.view.readDescriptor, image.view.writeDescriptor, sourceDescriptorOf(image, z)}) {
            extents[nameIn(image.descriptorAt(words, z))] = extent;
        }
    };
    for (const Ref<NYQTexture>& texture : textures) {
        ASSERT_TRUE(texture);
        forEachSubresource(*texture, [&](const Subresource& first) {
            for (uint32_t plane = 0; first.allowsView() && plane < first.texture.planeCount(); ++plane) {
                const Subresource level = first.inPlane(plane);
                const auto [width, height, depth] = level.extent();
                const BlockSize block = level.texture.block, macroblock = level.texture.macroblockSize(plane);
                // Turns the size of the level into a number of units, rounding up for a partial
                // one at the edge. It serves for blocks of texels as well as for macroblocks.
                const auto in = [&, w = uint32_t(width), h = uint32_t(height)](BlockSize unit) {
                    return BlockSize{divideRoundingUp(w, unit.width), divideRoundingUp(h, unit.height)};
                };
                const BlitImage image(level, viewFormatOf(level, aliasTypeOf(level)));
                for (uint32_t z = 0; z < depth; ++z) {
                    addImage(image, z, in(block));
                    if (level.isCompressed()) {
                        // The headers of a compressed level form an image of their own, with one
                        // element per macroblock. Its extent is hence counted in macroblocks: a
                        // level 70 wide with macroblocks of 16 would have 5.
                        addImage({level, z}, 0, in(macroblock));
                    }
                }
            }
        });
    }

    const auto check = [&](const DecodedBlits& blits, BlockSize rows) {
        for (const DecodedBlit& blit : blits) {
            for (const auto& [image, area] : imagesTouchedBy(blit)) {
                const auto known = extents.find(image);
                // A name that was not recorded is accepted only if its address lies in the buffer.
                // Then it stands for rows that pass for a texture, and the caller's rows are the
                // limit instead of a recorded extent.
                ASSERT_TRUE(known != extents.end() || image.first - base < buffer->length());
                const BlockSize limit = known != extents.end() ? known->second : rows;
                EXPECT_LE(area.x + area.width, limit.width);
                EXPECT_LE(area.y + area.height, limit.height);
            }
        }
    };
    // Advances by two, since the textures lie in pairs of source and destination.
    for (size_t index = 0; index < textures.size(); index += 2) {
        NYQTexture *from = textures[index].get(), *to = textures[index + 1].get();
        forEachSubresource(*from, [&](const Subresource& level) {
            const auto [slice, mip, size] = std::tuple(level.slice, level.level, level.extent());
            const BlockSize block = level.texture.block;
            const BlockSize rows{divideRoundingUp(uint32_t(size.width), block.width),
                                 divideRoundingUp(uint32_t(size.height), block.height)};
            // Rows and images are packed without gaps. The pitch then depends on the level, so
            // some levels go through a view of the buffer and others by address.
            const uint64_t pitch = uint64_t{rows.width} * level.texture.elementBytes(), image = pitch * rows.height;
            // Halves the size and rounds down to a whole block, because a region has to begin at
            // the border of a block. For ASTC 8 x 5 at 1025 x 131 this gives 512, 65, and the rest
            // of 513 x 66 ends in a partial block.
            const NYQOrigin middle{size.width / 2 / block.width * block.width,
                                   size.height / 2 / block.height * block.height, 0};
            const NYQSize rest{size.width - middle.x, size.height - middle.y, size.depth};
            SCOPED_TRACE(testing::Message()
                         << "format " << toUnderlying(from->pixelFormat()) << ", slice " << slice << ", level " << mip);
            for (const Generation generation : kGenerations) {
                check(on(generation,
                         [&](auto& e) {
                             e.copyFromTexture(from, slice, mip, {}, size, to, slice, mip, {});
                             e.copyFromTexture(from, slice, mip, middle, rest, to, slice, mip, middle);
                             e.copyFromTexture(from, slice, mip, to, slice, mip, 1, 1);
                             e.copyFromBuffer(buffer.get(), 0, pitch, image, size, to, slice, mip, {});
                             e.copyFromTexture(from, slice, mip, {}, size, buffer.get(), 0, pitch, image);
                             e.optimizeContentsForGPUAccess(from, slice, mip);
                             e.optimizeContentsForCPUAccess(from, slice, mip);
                         }),
                      rows);
            }
            // This call belongs to the classic encoder alone. It has nothing to do with the
            // buffer, so the limit for rows is empty and a kernel that touched the buffer would
            // fail.
            check(classic([&](NYQBlitCommandEncoder& e) { e.invalidateCompressedTexture(from, slice, mip); }), {});
        });
    }
}

// The region from 5, 7 to 25, 17 crosses borders at 16 in both directions, so it takes 32 x 32
// threads. The second one starts at 0, 0 and ends at 20, 10, which needs 32 x 16.
TEST_F(TextureBlitTest, ACompressedDestinationIsCoveredInWholeMacroblocks) {
    const auto from = newTexture(compressedTexture(100, 50)), to = newTexture(compressedTexture(100, 50));
    for (const Generation generation : kGenerations) {
        const DecodedBlits blits = on(generation, [&](auto& e) {
            e.copyFromTexture(from.get(), 0, 0, {}, {20, 10, 1}, to.get(), 0, 0, {5, 7, 0});
            e.copyFromTexture(to.get(), 0, 0, {}, {20, 10, 1}, from.get(), 0, 0, {});
        });
        ASSERT_THAT(each(blits, &DecodedBlit::grid), ElementsAre(CDM::Extent{32, 32, 1}, CDM::Extent{32, 16, 1}));
        // The second copy reads the texture that the first one wrote and also writes the one it
        // read. One barrier is enough for both dependencies.
        EXPECT_EQ(blits[1].barriersBefore.size(), 1);
    }
}

TEST_F(TextureBlitTest, ASourceShowsTheLevelThatIsRead) {
    const auto from = newTexture(plainTexture(RGBA8, 64, 64, true)), to = newTexture(plainTexture(RGBA8, 64, 64, true));
    const DecodedBlits blits = classic([&](auto& e) { e.copyFromTexture(from.get(), 0, 0, to.get(), 0, 0, 1, 3); });
    // Gives -1 for a descriptor without levels, unlike nameIn(), which gives 0. A source that lost
    // its levels would otherwise look right for level 0.
    const auto levelRead = [](const DecodedBlit& blit) {
        const TextureWords words = blit.arguments<BlitComputeArgumentTable>().source;
        return SurfaceWords::kHasLevels.get(words[0]) ? int(SurfaceWords::kFirstLevel.get(words[2])) : -1;
    };
    EXPECT_THAT(each(blits, levelRead), ElementsAre(0, 1, 2));
}

// Drives the back ends directly to set isFlagged and flushesWrites, then looks for the flags in
// the command records. Three copies give three commands: a legacy kernel, a legacy draw for the
// multisampled texture, and a shader kernel.
TEST_F(TextureBlitTest, FlagsMarkTheCommandOfEachBackEnd) {
    const auto single = newTexture(plainTexture(RGBA8, 64, 64, true)), multi = newMultisampled(RGBA8, 4, true);
    // The format is derived from the destination and used for both images, so source and
    // destination must be textures that this one format can show.
    const auto copyWith = [](BlitBackEnd& backEnd, const Subresource& to, const Subresource& from) {
        const BlitViewFormat format = depthAwareViewFormatOf(to);
        backEnd.copyImage({to, format}, 0, {from, format}, nullptr, {.isFlagged = true, .flushesWrites = true});
    };
    const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
    const Ref<NYQBlitCommandEncoder> encoder = commandBuffer->blitCommandEncoder();
    {
        ComputeContext context(static_cast<ZQVQ7TFamilyCommandBuffer&>(*commandBuffer).linksFor(*encoder),
                               blitDataBufferConfigs(core.coreConfig), {.dispatchType = NYQDispatchType::Concurrent});
        LegacyBlitContext legacy(context, {});
        copyWith(legacy, {*single, 0, 1}, {*single, 0, 0});
        copyWith(legacy, {*multi, 0, 0}, {*multi, 0, 0});
        // The legacy commands are committed before the shader's pass begins. This keeps the order
        // of the three commands, on which the indices 0, 1 and 2 below rest.
        legacy.commands.commit();

        BlitContext shader(context, CommandEncoding::Classic);
        context.beginComputePass();
        copyWith(shader, {*single, 0, 1}, {*single, 0, 0});
        context.endComputePass();
    }
    encoder->endEncoding();
    commandBuffer->commit();

    const DecodedBlits blits = decodeLast();
    ASSERT_EQ(blits.size(), 3);
    // Compute and render commands have different records, and the flags sit in different places.
    // Index 1 is the drawn copy, so it has to be read as a render command.
    const auto kernel = blits[0].command.record<ZQVComputeCommandRec>();
    const auto drawn = blits[1].command.record<ZQVFastRenderCommandRec>().common;
    EXPECT_THAT(
        (std::array{kernel.hasFlaggedTextureBlit, kernel.needsFlush, drawn.hasFlaggedTextureBlit, drawn.writesTextures,
                    blits[2].command.record<ZQVComputeCommandRec>().hasFlaggedTextureBlit}),
        Each(1));
}

// A copy is fast if the rows of the buffer can be seen as a texture, otherwise the kernel works by
// address. The table gives the expected way for each direction, since reading and writing have
// different limits.
TEST_F(TextureBlitTest, ThePitchDecidesWhetherABufferPassesForATexture) {
    const auto color = newTexture(plainTexture(RGBA8, 12, 12));
    NYQTextureDescriptor depthStencil = plainTexture(D32FS8_2PLANE, 12, 12);
    depthStencil.resourceOptions = NYQResourceStorageModePrivate;
    const auto stencil = newTexture(depthStencil);
    // A tile of 32 x 32 texels of one byte has 1024 bytes. The pixels are thus stored in tiles
    // with compression, and the expected result is the slow way in both directions.
    const PaneoPlaneDescriptor plane{.width = 12,
                                     .height = 12,
                                     .addressFormat = PaneoAddressFormat::Interchange,
                                     .tileWidth = 32,
                                     .tileHeight = 32,
                                     .bytesPerTileData = 1024};
    const auto shared = device->newTextureWithDescriptor(plainTexture(R8, 12, 12), *PaneoCreate({{plane}}), 0);
    const struct {
        NYQTexture* texture;
        uint64_t offset, pitch;
        bool fastUp, fastDown;
    } cases[] = {{color.get(), 0, 48, true, false},   {color.get(), 0, 64, true, true},
                 {color.get(), 0, 100, false, false}, {color.get(), 4, 64, false, false},
                 {shared.get(), 0, 12, false, false}, {stencil.get(), 0, 16, true, true}};
    for (const Generation generation : kGenerations) {
        for (const auto& c : cases) {
            const DecodedBlits blits = on(generation, [&](auto& e) {
                e.copyFromBuffer(buffer.get(), c.offset, c.pitch, 0, {12, 12, 1}, c.texture, 0, 0, {},
                                 NYQBlitOptionStencilFromDepthStencil);
                e.copyFromTexture(c.texture, 0, 0, {}, {12, 12, 1}, buffer.get(), c.offset, c.pitch, 0,
                                  NYQBlitOptionStencilFromDepthStencil);
            });
            // Pipelines use key 3 for a copy from texture to texture, as in the test of volumes
            // above. Classic kernels have a format in the key only if they go by address, so 0
            // means that a view is used.
            const auto isFast = [](const DecodedBlit& blit) {
                return blit.isPipeline ? blit.key == 3 : Key::kFormat.get(blit.key) == 0;
            };
            ASSERT_THAT(each(blits, isFast), ElementsAre(c.fastUp, c.fastDown)) << c.pitch;
            // The second copy reads the texture that the first one has just written.
            EXPECT_EQ(blits[1].barriersBefore.size(), 1);
            if (!c.fastDown && generation == Generation::Newer) {
                // By address the buffer is bound with the offset already added, and the record
                // carries the caller's pitch unchanged.
                EXPECT_EQ(blits[1].buffer(1), base + c.offset);
                EXPECT_EQ(blits[1].recordAt<TextureToBufferRecord>(2).bytesPerRow, c.pitch);
            } else if (generation == Generation::Classic && c.texture == stencil.get()) {
                const auto tables = blits[1].arguments<BlitComputeArgumentTable>();
                // The source has to be plane 1, where the stencil lies. Plane 0 would hand out
                // depth values. The destination is a view that begins directly at the buffer.
                EXPECT_EQ(addressIn(tables.source), impl(stencil).getGPUVirtualAddress(0, 0, 0, 1));
                EXPECT_EQ(addressIn(tables.destination), base);
            }
        }
    }
}

// The pitch of 64 and the offset of 0 would let RGBA8 pass for a texture, as the test before this
// one shows. This format is expected to go by address all the same, in both generations.
TEST(TextureBlit, Depth24AlwaysGoesByAddress) {
    // Derives from the fixture to get at its helpers without TEST_F, and TestBody has to be
    // defined because it is pure virtual in GoogleTest. It is called directly, so SetUp and
    // TearDown do not run.
    struct Process : BlitTest {
        void TestBody() override {
            NYQTextureDescriptor descriptor = plainTexture(D24S8, 16, 16);
            descriptor.resourceOptions = NYQResourceStorageModePrivate;
            const auto texture = newTexture(descriptor);
            const auto encode = [&](auto& e) {
                e.copyFromBuffer(buffer.get(), 0, 64, 0, {16, 16, 1}, texture.get(), 0, 0, {});
            };
            EXPECT_EQ(Key::kFormat.get(classic(encode).at(0).key), 24);
            const DecodedBlit blit = newer(encode).at(0);
            EXPECT_EQ(std::pair(blit.key, blit.recordAt<TextureBlitRecord>(1).formatCode), std::pair(2u, 33u));
        }
    };
    // The variable is set before the Process with its device is built, and in a child process, so
    // that the other tests in this one keep running without it.
    test::runInChildProcess([] {
        const test::ScopedEnvironment support("ZQV_SUPPORT_D24_S8", "1");
        Process().TestBody();
    });
}

// The region has 6 x 5 pixels with four samples of four bytes, so a row takes 96 of the 128 bytes.
// On the way up the rectangle is counted in pixels, on the way down each sample is a texel of the
// buffer, hence 24 x 5.
TEST_F(TextureBlitTest, MultisampledRowsAreDrawn) {
    const auto texture = newMultisampled(RGBA8, 4, true);
    const auto copyWith = [&](Generation generation, uint64_t offset, uint64_t pitch) {
        return on(generation, [&](auto& e) {
            e.copyFromBuffer(buffer.get(), offset, pitch, 0, {6, 5, 1}, texture.get(), 0, 0, {2, 3, 0});
            e.copyFromTexture(texture.get(), 0, 0, {2, 3, 0}, {6, 5, 1}, buffer.get(), offset, pitch, 0);
        });
    };
    for (const Generation generation : kGenerations) {
        const DecodedBlits direct = copyWith(generation, 0, 128);
        ASSERT_THAT(each(direct, modeOf), ElementsAre(Blit3DMode::FromLinearView, Blit3DMode::ToLinearView));
        EXPECT_THAT(each(direct, writtenRect), ElementsAre(Rect{2, 3, 6, 5}, Rect{0, 0, 24, 5}));
        EXPECT_EQ(direct[0].command.usageOf(*texture), 0xC);
        EXPECT_EQ(direct[0].command.usageOf(*buffer), 4);
    }
    // An offset of 4 rules out a view of the buffer. Upwards the fragment program then reads by
    // address, while downwards there is no image to draw into and a vertex program writes the
    // memory, with one invocation per pixel.
    const DecodedBlits byAddress = copyWith(Generation::Classic, 4, 128);
    EXPECT_EQ(modeOf(byAddress.at(0)), Blit3DMode::FromAddress);
    EXPECT_EQ(byAddress[0].arguments<BlitFragmentArgumentTable>().buffer, base + 4);
    EXPECT_EQ(std::tuple(byAddress.at(1).program, byAddress[1].grid),
              std::tuple(Program::BlitVertex, CDM::Extent{6, 5, 1}));
    EXPECT_EQ(byAddress[1].driver<BlitVertexDriverTable>().destinationAddress, base + 4);
    EXPECT_EQ(byAddress[1].arguments<BlitVertexArgumentTable>().sampler, blitSamplerWord(BlitFilter::None));

    NYQTextureDescriptor descriptor = texture->descriptor();
    descriptor.width = 4096;
    const auto wide = newTexture(descriptor);
    const DecodedBlit folded = classic([&](auto& e) {
                                   e.copyFromTexture(wide.get(), 0, 0, {}, {4096, 3, 1}, buffer.get(), 0, 65536, 0);
                               }).at(0);
    // A row has 4096 x 4 = 16384 samples. It is drawn as two rows of 8192, which turns three rows
    // into six; the number of texels stays the same at 49152.
    EXPECT_EQ(writtenRect(folded), (Rect{0, 0, 8192, 6}));
    EXPECT_EQ(folded.driver<BlitFragmentDriverTable>().divisor, 12);
}

// Compares the state words as they lie in memory. The words are position dependent, so an
// additional or missing word in the state shifts the rest and fails the comparison.
TEST_F(TextureBlitTest, ADrawnCopyHasTheHardwaresWords) {
    const auto from = newMultisampled(RGBA8, 4, true), to = newMultisampled(RGBA8, 4, true);
    const DecodedBlit blit =
        classic([&](auto& e) {
            e.copyFromTexture(from.get(), 0, 0, {16, 0, 0}, {16, 32, 1}, to.get(), 0, 0, {1, 2, 0});
        }).at(0);
    // Positions count 32-bit words from the start of the state. They are signed because the words
    // directly before the start are checked too, with first = -5.
    const auto words = [&](int64_t first, uint64_t count) {
        return test::readArrayAt<uint32_t>(blit.command.memoryFrom(blit.primitive.stateStart + 4 * first), 0, count);
    };
    EXPECT_THAT(words(-5, 8), ElementsAre(0x7F000000, 0x7E000000, 0x7E000000, 0x7E000000, 0x7F000000, 0x88888888,
                                          0x88888888, 0x88888888));
    EXPECT_THAT(words(9, 18), ElementsAre(0x07200F00, 0x0E000000, testing::_, 0x00600014, 0x88888888, 0x14388,  //
                                          0x42424140, 0x4341, 0x00100100, 0x1002, 0x01000000, 0x10220010, 0, 0x00101100,
                                          0x1002, 0x11000000, 0x10220010, 0));
    const auto stream = blit.command.read<uint64_t>(blit.command.record<ZQVFastRenderCommandRec>().controlStream);
    // Only the low 24 bits are compared. The rest of the 64 bits varies with where the primitive
    // was placed.
    EXPECT_EQ(stream & 0xFFFFFF, 0x81202Eu);  // Two triangles
    const auto record = blit.command.record<ZQVFastRenderCommandRec>();
    EXPECT_EQ(std::tuple(record.target.originX, record.target.height, record.common.clearStencil, record.isBlitPass,
                         blit.key),
              std::tuple(1, 32, 0x300, 1, 0x40));
    EXPECT_EQ(blit.command.head().stages, (StageSummary{kStageBlit, kStageBlit}));
    // The command has to list the memory of the context switch area, or it could not be reached
    // while the command runs.
    EXPECT_TRUE(blit.command.canReach(record.common.contextSwitchArea));
}

// Encodes enough primitives to fill several positions of a page and looks for one whose control
// stream asks for a second page. An allocation that crossed the border would show only at some
// positions, which is why one draw is not enough.
TEST_F(TextureBlitTest, ADrawnPrimitiveStaysInOnePage) {
    const auto from = newMultisampled(RGBA8, 4, true), to = newMultisampled(RGBA8, 4, true);
    const auto mipmapped = newTexture(plainTexture(RGBA8, 64, 64, true));
    const DecodedBlits blits = classic([&](auto& e) {
        // Primitives of two sizes, so that they begin at many positions in a page.
        for (int i = 0; i < 200; ++i) {
            e.copyFromTexture(from.get(), 0, 0, {}, {16, 32, 1}, to.get(), 0, 0, {});
            if (i % 8 == 0) {
                e.generateMipmapsForTexture(mipmapped.get());
            }
        }
    });
    // The control stream has no field for a second page's address.
    const auto needsTwoPages = [](const DecodedBlit& blit) {
        const GpuAddress stream = blit.command.record<ZQVFastRenderCommandRec>().controlStream;
        return (blit.command.read<uint32_t>(stream) & 0x300) != 0;
    };
    // 200 copies and at least one blit for each of the 25 rounds where i is a multiple of 8. The
    // bound makes sure that the count of zero below is taken over real draws.
    EXPECT_GE(blits.size(), 225);
    EXPECT_EQ(std::ranges::count_if(blits, needsTwoPages), 0);
}

// The two formats share no view, so a copy with pixels could not take the usual way. With a width
// or a height of 0 nothing may be encoded, whatever the formats are.
TEST_F(TextureBlitTest, ACopyOfNoPixelsEncodesNothing) {
    const auto from = newTexture(compressedTexture(64, 64)),
               to = newTexture(compressedTexture(64, 64, false, RG16));  // No view shows both.
    for (const Generation generation : kGenerations) {
        for (const NYQSize size : {NYQSize{0, 4, 1}, {4, 0, 1}}) {
            EXPECT_THAT(
                on(generation, [&](auto& e) { e.copyFromTexture(from.get(), 0, 0, {}, size, to.get(), 0, 0, {}); }),
                IsEmpty());
        }
    }
}

// Level 0 of the view is level 1 of slice 2 in the array, so levels 0 to 2 move to levels 1 to 3
// of the same slice. Level 2 has to be read before level 1 is copied over it. The copies therefore
// run from the smallest to the largest, although the two objects differ.
TEST_F(TextureBlitTest, LevelsThatMoveUpBeginWithTheLastAlsoThroughAView) {
    const auto array = newArray(plainTexture(RGBA8, 64, 64, true), 3);
    const auto view = array->newTextureViewWithPixelFormat(RGBA8, NYQTextureType::Type2DArray, {1, 4}, {2, 1});
    for (const Generation generation : kGenerations) {
        const DecodedBlits blits =
            on(generation, [&](auto& e) { e.copyFromTexture(array.get(), 2, 0, view.get(), 0, 0, 1, 3); });
        EXPECT_THAT(each(blits, writtenRect), ElementsAre(Rect{0, 0, 8, 8}, Rect{0, 0, 16, 16}, Rect{0, 0, 32, 32}));
    }
}

TEST_F(TextureBlitTest, WholeSubresourcesMoveAsBytesOnlyWhereTheyOverlap) {
    NYQTextureDescriptor rows = plainTexture(RGBA8, 64, 16);
    rows.textureType = NYQTextureType::Type2DArray;
    rows.arrayLength = 4;
    const auto linear = buffer->newTextureWithDescriptor(rows, 0, 256);
    const auto array = newArray(compressedTexture(64, 64), 4);
    ASSERT_TRUE(linear);
    for (const Generation generation : kGenerations) {
        const auto copy = [&](NYQTexture* texture, uint64_t to, uint64_t count) {
            return on(generation, [&](auto& e) { e.copyFromTexture(texture, 0, 0, texture, to, 0, count, 1); });
        };
        // Slice 0 goes to slice 1 without any overlap, so an ordinary image copy does it in one
        // blit.
        EXPECT_THAT(each(copy(linear.get(), 1, 1), writtenRect), ElementsAre(Rect{0, 0, 64, 16}));
        // Source and destination are the same slices, and nothing needs to move.
        EXPECT_THAT(copy(array.get(), 0, 2), IsEmpty());

        // Slice 1 goes to slice 2 first. Then slice 0 may overwrite it: its headers, and its texels.
        const DecodedBlits shifted = copy(array.get(), 1, 2);
        ASSERT_EQ(shifted.size(), 3);
        // Pipelines have the destination bound in buffer slot 1, while classic kernels find it in
        // the driver table.
        const auto target = [](const DecodedBlit& blit) {
            return blit.isPipeline ? blit.buffer(1) : blit.driver<BlitComputeDriverTable>().destinationAddress;
        };
        EXPECT_EQ(target(shifted[1]), impl(array).getMetadataGPUAddress(1));
        EXPECT_EQ(target(shifted[2]), impl(array).getGPUVirtualAddress(1));
        // The slice is moved as plain memory with 16 bytes per thread: 64 x 64 x 4 bytes make
        // 16384, which takes 1024 threads.
        EXPECT_EQ(shifted[2].grid[0], 64 * 64 * 4 / 16);
        // Slice 1 is about to be overwritten, so the first blit must have finished reading it. The
        // newer generation has one more barrier before the texels; the classic one gets by with
        // the barrier before the headers.
        EXPECT_EQ(shifted[1].barriersBefore.size(), 1);
        EXPECT_EQ(shifted[1].barriersBefore.size() + shifted[2].barriersBefore.size(),
                  generation == Generation::Newer ? 2 : 1);
    }
}

// Regions that do not overlap in pixels may still share headers or macroblocks, and a barrier has
// to follow the memory, not the pixels. The numbers are the barriers before each blit in order of
// encoding.
TEST_F(TextureBlitTest, BlitsThatShareMacroblocksOrTheirHeadersAreOrdered) {
    const auto single = newTexture(compressedTexture(64, 64)), multi = newMultisampled(RGBA8, 4, true);
    const auto barrierCounts = [&](auto encode) {
        return each(classic(encode), [](auto& blit) { return blit.barriersBefore.size(); });
    };
    EXPECT_THAT(barrierCounts([&](NYQBlitCommandEncoder& e) {
                    e.copyFromTexture(single.get(), 0, 0, {}, {8, 8, 1}, buffer.get(), 0, 256, 0);
                    e.invalidateCompressedTexture(single.get());
                    e.copyFromBuffer(buffer.get(), 0, 256, 0, {8, 8, 1}, single.get(), 0, 0, {});
                }),
                ElementsAre(0, 1, 1));
    EXPECT_THAT(barrierCounts([&](auto& e) {
                    e.fillTexture(multi.get(), 0, 0, {{1, 1, 0}, {2, 2, 1}}, "a", 1);
                    e.fillTexture(multi.get(), 0, 0, {{}, {64, 64, 1}}, "b", 1);
                }),
                ElementsAre(0, 1, 0));
}

// Level 4 of a 16 x 16 texture has a single pixel but still stores a whole block of 8 bytes. Where
// the other side begins with that block too, the copy is 8 bytes from address to address; at 8, 4
// the large texture is written through a view, at block 2, 1.
TEST_F(TextureBlitTest, ALevelWithoutAViewIsOneBlockOfMemory) {
    const auto small = newTexture(plainTexture(BC1_RGBA_UNORM, 16, 16, true)),
               large = newTexture(plainTexture(BC1_RGBA_UNORM, 64, 64));
    const DecodedBlits blits = classic([&](auto& e) {
        e.copyFromTexture(small.get(), 0, 4, {}, {1, 1, 1}, large.get(), 0, 0, {});
        e.copyFromTexture(small.get(), 0, 4, {}, {1, 1, 1}, large.get(), 0, 0, {8, 4, 0});
        e.copyFromTexture(large.get(), 0, 0, {8, 4, 0}, {1, 1, 1}, small.get(), 0, 4, {});
    });
    ASSERT_EQ(blits.size(), 3);
    const auto table = blits[0].driver<BlitComputeDriverTable>();
    EXPECT_EQ(std::tuple(table.sourceAddress, table.destinationAddress, blits[0].grid[0] * blits[0].elementBytes()),
              std::tuple(impl(small).getGPUVirtualAddress(0, 4), impl(large).gpuAddress(), 8));
    EXPECT_EQ(writtenRect(blits[1]), (Rect{2, 1, 1, 1}));
    const auto back = blits[2].driver<BlitComputeDriverTable>();
    // The way back reads block 2, 1 through the view and writes to the very address from which the
    // first copy read.
    EXPECT_EQ(std::pair(back.sourceOrigin, back.destinationAddress),
              std::pair(PackedPair::of(2, 1), table.sourceAddress));
}

// The offset is the end of the buffer and the pitch is 0, so a single pixel would already be out
// of range. An empty region has to be recognised before any of these values is used.
TEST_F(TextureBlitTest, AnEmptyBoxIsLeftAlone) {
    const auto texture = newTexture(plainTexture(BC1_RGBA_UNORM, 64, 64, true));
    residency->addAllocation(texture.get());
    residency->addAllocation(buffer.get());
    const uint64_t end = buffer->length();
    for (const Generation generation : kGenerations) {
        for (const uint64_t level : {0, 5}) {  // No view can show the second.
            for (const NYQSize size : {NYQSize{0, 2, 1}, {2, 0, 1}}) {
                EXPECT_THAT(on(generation,
                               [&](auto& e) {
                                   e.copyFromTexture(texture.get(), 0, level, {}, size, buffer.get(), end, 0, 0);
                                   e.copyFromBuffer(buffer.get(), end, 0, 0, size, texture.get(), 0, level, {});
                                   // Mind the order of arguments: a fill takes the level before
                                   // the slice, a copy the slice before the level.
                                   e.fillTexture(texture.get(), level, 0, {{}, size}, "abcdefgh", 8);
                               }),
                            IsEmpty());
            }
        }
    }
}

// Runs the decoded blits on the memory and compares the result with what the calls promise. The
// textures are lossy, so pixels that make a detour through rows must arrive exactly, and
// neighbours in a shared macroblock must not change.
TEST_F(TextureBlitTest, WideLossyTexturesLoseNothingOnTheWayThroughRows) {
    constexpr uint32_t kWidth = 16384, kHeight = 20;
    const auto make = [&](NYQPixelFormat format) {
        NYQTextureDescriptor descriptor = compressedTexture(kWidth, kHeight, false, format);
        descriptor.compressionType = NYQTextureCompressionType::Always;
        descriptor.compressionFootprint = NYQTextureCompressionFootprint::Percent50;
        const auto texture = newTexture(descriptor);
        residency->addAllocation(texture.get());
        return texture;
    };
    residency->addAllocation(buffer.get());
    // Hands out the bytes behind a GPU address for StoredImage. An address that is not mapped
    // makes value() throw, so a wrong address ends the test instead of reading elsewhere.
    const auto memory = [&](GpuAddress address, uint64_t size, bool) {
        return std::span(device->deviceRef().addressSpace().resolve(address).value().bytes, size);
    };
    for (const auto& [format, other] : {std::pair(R8, R8I), {R16, R16I}}) {
        const auto source = make(format), destination = make(other);
        const uint32_t elementBytes = impl(source).elementBytes();
        const StoredImage::Bytes pixels(kWidth * kHeight * elementBytes, 0x40);
        // What shares a macroblock with the copy has the same value. Nothing else may count.
        StoredImage::Bytes stale(pixels.size());
        for (size_t i = 0; i < stale.size(); ++i) {
            // i / elementBytes % kWidth is the column. The copy begins at column 5, so columns 0
            // to 4 share the first macroblock with it and get the value of the source; from column
            // 16 on stale zeros show what was not written.
            stale[i] = i / elementBytes % kWidth < 16 ? 0x40 : 0;
        }
        // Works out the expected memory first, before the player changes the contents that the
        // calls read. The same call runs on PromisedMemory and on the encoder, so it has to use
        // methods that both have.
        const auto expectPromised = [&](Generation generation, auto call) {
            PromisedMemory expected(*device);
            call(expected);
            BlitPlayer player(*device);
            const DecodedBlits blits = on(generation, call);
            EXPECT_LT(blits.size(), 4 * kHeight) << "Strips must not be cut into rows";
            // The player may run blits in any order that the barriers allow, and it picks the late
            // ones first. A missing barrier hence leads to a difference in memory rather than
            // passing by luck.
            EXPECT_THAT(each(blits, [](auto& blit) { return blit.barriersBefore.size(); }), Each(testing::Le(1)));
            player.playLateOnesFirst(blits);
            EXPECT_EQ(expected.firstDifference(), "") << "format " << toUnderlying(format);
        };
        for (const Generation generation : kGenerations) {
            // The memory is reset for each generation. The results of the first one would
            // otherwise still be there, and blits of the second that wrote nothing would pass.
            StoredImage(impl(source), 0, 0).writeAll(memory, 0, 0, pixels);
            StoredImage(impl(destination), 0, 0).writeAll(memory, 0, 0, stale);
            std::memset(buffer->contents(), 0, buffer->length());
            expectPromised(generation, [&](auto& e) {
                e.copyFromTexture(source.get(), 0, 0, {}, {kWidth - 5, kHeight, 1}, destination.get(), 0, 0, {5, 0, 0});
            });
            expectPromised(generation, [&](auto& e) {
                // The rows begin one element into the buffer and are three elements longer than
                // needed: for R8 an offset of 1 and a pitch of 16387. Such rows cannot pass for a
                // texture.
                e.copyFromTexture(source.get(), 0, 0, {}, {kWidth, kHeight, 1}, buffer.get(), elementBytes,
                                  (kWidth + 3) * elementBytes, 0);
            });
        }
    }
}

// The offset of 1 and the pitch of 67 keep the rows from being seen as a texture, so the lossy
// pixels need memory in between. The downsampling splits the work into three commands, and the
// second copy must not rely on what the first one's command lists.
TEST_F(TextureBlitTest, EveryCommandListsTheMemoryThatCopiesGoThrough) {
    NYQTextureDescriptor descriptor = compressedTexture(64, 64, false, R8);
    descriptor.compressionType = NYQTextureCompressionType::Always;
    descriptor.compressionFootprint = NYQTextureCompressionFootprint::Percent50;
    const auto lossy = newTexture(descriptor), mipmapped = newTexture(plainTexture(RGBA8, 64, 64, true));
    residency->addAllocation(lossy.get());
    residency->addAllocation(buffer.get());
    const DecodedBlits blits = newer([&](auto& e) {
        const auto copyRows = [&] { e.copyFromTexture(lossy.get(), 0, 0, {}, {64, 64, 1}, buffer.get(), 1, 67, 0); };
        copyRows();
        e.generateMipmapsForTexture(mipmapped.get());  // Has a command of its own.
        copyRows();
    });
    EXPECT_EQ(segments().size(), 3);
    BlitPlayer(*device).play(blits);  // Reaches only what the commands list.
}

// Level 2 of the large texture has the size of level 0 of the small one, so seven levels from 64
// down to 1 are copied. The eighth blit is the first fill; the second fill is turned down with a
// message and encodes nothing.
TEST_F(TextureBlitTest, TheNewerEncoderMatchesLevelsBySizeAndPacksColours) {
    const auto large = newTexture(plainTexture(RGBA8, 256, 256, true)),
               small = newTexture(plainTexture(RGBA8, 64, 64, true));
    // Has to exist before the encoding starts in order to catch the message.
    const sys::Recorder log;
    const DecodedBlits blits = newer([&](NYQ4ComputeCommandEncoder& e) {
        e.copyFromTexture(large.get(), small.get());
        e.fillTextureWithColor(small.get(), 6, 0, {{}, {1, 1, 1}}, {1, 0, 0, 1});
        e.fillTextureWithColor(small.get(), 6, 0, {{}, {1, 1, 1}}, {1, 0, 0, 1}, pqRGB10_A2);
        EXPECT_EQ(e.stages(), NYQStageBlit);
    });
    ASSERT_THAT(each(blits, [](auto& blit) { return blit.grid[0]; }), ElementsAre(64, 32, 16, 8, 4, 2, 1, 1));
    // Red and alpha are 1 and become 0xFF. Red lies in the lowest byte and alpha in the highest,
    // as RGBA8 is laid out in memory on a little-endian machine.
    EXPECT_EQ(blits.back().recordAt<uint32_t>(0), 0xFF0000FF);
    EXPECT_THAT(log.messages(), ElementsAre(testing::HasSubstr("Cannot fill a texture with a colour")));
}

// The box reaches from 5, 7 to 65, 47, and the whole macroblocks in it from 16, 16 to 64, 32.
// These are 3 x 1 and get a fast clear of headers and texels, the four strips around them are
// filled pixel by pixel: 9 rows above, 15 below, 11 columns left and 1 right.
TEST_F(TextureBlitTest, ACompressedFillIsStripsAroundAFastClear) {
    const auto texture = newTexture(compressedTexture(100, 50));
    const auto fill = [&](Generation generation, Rect box) {
        return on(generation, [&](auto& e) {
            e.fillTexture(texture.get(), 0, 0, {{box.x, box.y, 0}, {box.width, box.height, 1}}, "x", 1);
        });
    };
    for (const Generation generation : kGenerations) {
        DecodedBlits blits = fill(generation, {5, 7, 60, 40});
        ASSERT_EQ(blits.size(), 6);
        EXPECT_EQ(std::tuple(blits[4].key, blits[4].grid, blits[4].buffer(1)),
                  std::tuple(6, CDM::Extent{3, 1, 1}, impl(texture).getMetadataGPUAddress()));
        EXPECT_EQ(std::tuple(blits[5].key, blits[5].grid, blits[5].buffer(1)),
                  std::tuple(34, CDM::Extent{6, 1, 1}, impl(texture).gpuAddress()));
        EXPECT_EQ(blits[5].recordAt<uint32_t>(0), 0x78787878);
        EXPECT_THAT(blits[5].barriersAfter, testing::Not(IsEmpty()));
        // Takes out the two fast clears, for which writtenRect() has no meaning, and leaves the
        // strips.
        blits.erase(blits.begin() + 4, blits.end());
        EXPECT_THAT(each(blits, writtenRect),
                    ElementsAre(Rect{5, 7, 60, 9}, Rect{5, 32, 60, 15}, Rect{5, 16, 11, 16}, Rect{64, 16, 1, 16}));

        std::minstd_rand random(3);
        for (int round = 0; round < 60; ++round) {
            // Results beyond the limit are cut down to it, so about 20 of the possible values end
            // at the limit. Boxes that reach the edge of the texture thus turn up often, and they
            // are where partial macroblocks occur.
            const auto upTo = [&](uint32_t limit) { return std::min(uint32_t(random() % (limit + 20)), limit); };
            // Odd rounds clear the low four bits of x, so that boxes also begin at a macroblock
            // and need no strip on the left.
            Rect box{uint32_t(random() % 100) & (round % 2 ? ~15u : ~0u), uint32_t(random() % 50)};
            box.width = 1 + upTo(99 - box.x);
            box.height = 1 + upTo(49 - box.y);
            std::vector<int> writes(100 * 50);
            // Clips to the texture, because fast clears count whole macroblocks: seven of them
            // cover 112 columns where the texture has 100.
            const auto add = [&](Rect area, int count) {
                for (uint32_t y = area.y; y < std::min(area.y + area.height, 50u); ++y) {
                    for (uint32_t x = area.x; x < std::min(area.x + area.width, 100u); ++x) {
                        writes[100 * y + x] += count;
                    }
                }
            };
            // The box starts at -1 and each write adds 1. In the end 0 everywhere means that the
            // pixels of the box were written exactly once and the others not at all; a gap leaves
            // -1 and an overlap 1.
            add(box, -1);
            for (const DecodedBlit& blit : fill(generation, box)) {
                if (blit.program != Program::BlitFastClear) {
                    add(writtenRect(blit), 1);
                } else if (const auto record = blit.recordAt<FastClearArguments>(0); blit.key == 6) {
                    // Only the clear of the headers, with key 6, is counted, in units of 16
                    // pixels. The clear of the texels covers the same macroblocks and would count
                    // them twice.
                    add({16 * record.originX, 16 * record.originY, 16 * blit.grid[0], 16 * blit.grid[1]}, 1);
                }
            }
            ASSERT_EQ(std::ranges::count(writes, 0), 100 * 50) << round;
        }
    }
}

TEST_F(TextureBlitTest, OtherFillsDependOnTheSamples) {
    const auto plain = newTexture(plainTexture(RGBA32F, 8, 8));
    const auto folded = newMultisampled(RGBA8, 4, false), compressed = newMultisampled(RGBA8, 4, true);
    const DecodedBlits blits = classic([&](auto& e) {
        for (NYQTexture* texture : {plain.get(), folded.get(), compressed.get()}) {
            e.fillTexture(texture, 0, 0, {{1, 2, 0}, {3, 4, 9}}, "abcd", 4);
        }
    });
    // The rectangle is counted in pixels for the plain texture and for the drawn fill. The
    // compressed multisampled one is written by a kernel that sees four samples as 2 x 2 pixels,
    // so everything doubles. The depth of 9 exceeds these textures and adds no blits.
    ASSERT_THAT(each(blits, writtenRect), ElementsAre(Rect{1, 2, 3, 4}, Rect{1, 2, 3, 4}, Rect{2, 4, 6, 8}));
    using Texel = std::array<uint32_t, 4>;
    // The pattern has 4 bytes but the pixel 16, so it is repeated four times. The characters a, b,
    // c, d are 0x61 to 0x64, with the first in the lowest byte.
    EXPECT_THAT(blits[0].command.read<Texel>(blits[0].driver<BlitComputeDriverTable>().sourceAddress),
                Each(0x64636261));
    EXPECT_THAT(blits[1].command.read<Texel>(blits[1].arguments<BlitFragmentArgumentTable>().buffer), Each(0x64636261));
    EXPECT_EQ(blits[2].program, Program::BlitCompute);
}

// A pass reads one level and writes the next and some further ones. For 1024 x 1024 the first
// reads level 0 and writes 1 to 6, the second reads 6 and writes 7 to 10, which completes the 11
// levels.
TEST_F(TextureBlitTest, DownsamplingWritesEachLevelOnce) {
    const auto passesOf = [&](const NYQTextureDescriptor& descriptor) {
        const auto texture = newTexture(descriptor);
        return each(classic([&](auto& e) { e.generateMipmapsForTexture(texture.get()); }), [](const DecodedBlit& blit) {
            const auto table = blit.driver<BlitFragmentDriverTable>();
            // Reduces a blit to its mode, the level that it reads, and the number of levels that
            // it writes after the first. The level read is the one directly above the first one
            // written.
            return std::array{uint32_t(modeOf(blit)), table.destinationLevel - 1, table.furtherLevels};
        });
    };
    EXPECT_THAT(passesOf(plainTexture(RGBA8, 1024, 1024, true)),
                ElementsAre(ElementsAre(7, 0, 5), ElementsAre(7, 6, 3)));
    EXPECT_THAT(passesOf(plainTexture(RGBA8, 256, 4, true)), ElementsAre(ElementsAre(6, 0, 5), ElementsAre(6, 6, 1)));
    EXPECT_THAT(passesOf(plainTexture(A8, 96, 64, true)), ElementsAre(ElementsAre(7, 0, 4), ElementsAre(7, 5, 0)));
    EXPECT_THAT(passesOf(compressedTexture(256, 256, true)), ElementsAre(ElementsAre(7, 0, 1), ElementsAre(7, 2, 5)));
    std::minstd_rand random(4);
    for (int round = 0; round < 40; ++round) {
        NYQTextureDescriptor descriptor = compressedTexture(1 + random() % 700, 1 + random() % 700, true);
        descriptor.allowGPUOptimizedContents = round % 2;
        uint32_t made = 0;
        for (const auto [mode, source, further] : passesOf(descriptor)) {
            // A pass has to begin with the last level that the one before it made, so that no
            // level is left out or made twice. At the end the count must be the number of levels
            // without level 0.
            ASSERT_EQ(source, made);
            made += 1 + further;
        }
        ASSERT_EQ(made, descriptor.mipmapLevelCount - 1);
    }
}

TEST_F(TextureBlitTest, AVolumeIsFilteredByDepthSlice) {
    NYQTextureDescriptor descriptor = plainTexture(RGBA8, 8, 8, true);
    const auto volume = newVolume(descriptor, 8);
    for (const Generation generation : kGenerations) {
        const DecodedBlits blits = on(generation, [&](auto& e) { e.generateMipmapsForTexture(volume.get()); });
        // The volume shrinks in depth too: 4 slices of width 4, then 2 of width 2, then 1 of width
        // 1. Each slice takes a blit of its own.
        EXPECT_THAT(each(blits, [](auto& blit) { return writtenRect(blit).width; }), ElementsAre(4, 4, 4, 4, 2, 2, 1));
    }
}

TEST_F(TextureBlitTest, TheNewerEncoderDrawsWhatNoKernelCan) {
    const auto mipmapped = newTexture(plainTexture(RGBA8, 64, 64, true));
    const auto multi = newMultisampled(RGBA16F, 4, false);
    const DecodedBlits blits = newer([&](auto& e) {
        e.generateMipmapsForTexture(mipmapped.get());                 // Filters colours, not bits.
        e.fillTexture(multi.get(), 0, 0, {{}, {64, 64, 1}}, "a", 1);  // Reaches every sample.
    });
    EXPECT_THAT(each(blits, modeOf), ElementsAre(Blit3DMode::DownsampleSquare, Blit3DMode::Fill));
}

// Only the first texture is reachable for the CPU. The descriptor is changed step by step, so the
// lossy texture is private as well, and for neither of these two does a request to optimise encode
// anything.
TEST_F(TextureBlitTest, CompressionStateChangesOnlyWhereItMay) {
    NYQTextureDescriptor descriptor = compressedTexture(64, 64, true);
    const auto lossless = newTexture(descriptor);
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    const auto unreachable = newTexture(descriptor);
    descriptor.compressionFootprint = NYQTextureCompressionFootprint::Percent50;
    const auto lossy = newTexture(descriptor);
    for (const Generation generation : kGenerations) {
        EXPECT_THAT(on(generation,
                       [&](auto& e) {
                           for (NYQTexture* texture : {unreachable.get(), lossy.get()}) {
                               e.optimizeContentsForCPUAccess(texture);
                               e.optimizeContentsForGPUAccess(texture);
                           }
                       }),
                    IsEmpty());
        // The 64 x 64 texture has three compressed levels, 64, 32 and 16 wide. The smaller ones
        // have no headers and yield no blit.
        EXPECT_EQ(on(generation, [&](auto& e) { e.optimizeContentsForGPUAccess(lossless.get()); }).size(), 3);
    }

    EXPECT_EQ(newer([&](auto& e) { e.optimizeContentsForGPUAccess(lossless.get(), 0, 1); }).size(), 1);

    const DecodedBlits drawn = classic([&](NYQBlitCommandEncoder& e) {
        e.optimizeContentsForTexture(lossless.get(), NYQReadAccessPattern::Coherent, NYQReadAccessor::CPU, 0, 1);
    });
    ASSERT_THAT(each(drawn, &DecodedBlit::program), ElementsAre(Program::BlitCompute, Program::End));
    const auto tables = drawn[0].arguments<BlitComputeArgumentTable>();
    // The texture is decompressed in place: the source is seen with metadata and the destination
    // without, in the same memory. Were both to have it, the pixels would be compressed again.
    EXPECT_EQ(std::tuple(SurfaceWords::kHasMetadata.get(tables.source[0]),
                         SurfaceWords::kHasMetadata.get(tables.destination[0]),
                         SurfaceWords::kHasLevels.get(tables.source[0]), addressIn(tables.destination)),
              std::tuple(1, 0, 1, impl(lossless).gpuAddress()));

    const DecodedBlits dispatched = newer([&](auto& e) { e.optimizeContentsForCPUAccess(lossless.get(), 0, 1); });
    // Level 1 has 32 x 32 pixels and so 2 x 2 headers. The first blit still reads the old headers,
    // which is why marking them as uncompressed has to wait behind a barrier.
    ASSERT_THAT(each(dispatched, writtenRect), ElementsAre(Rect{0, 0, 32, 32}, Rect{0, 0, 2, 2}));
    EXPECT_EQ(dispatched[1].barriersBefore.size(), 1);
    EXPECT_EQ(dispatched[1].recordAt<uint16_t>(0), impl(lossless).metadata->getMetadataUncompressedValue());

    // The planes have elements of different sizes, and so other headers for raw blocks.
    const auto depthStencil = newTexture(compressedTexture(64, 64, false, D32FS8_2PLANE));
    const DecodedBlits planes = newer([&](auto& e) { e.optimizeContentsForCPUAccess(depthStencil.get()); });
    ASSERT_EQ(planes.size(), 4);
    // Each plane takes two blits, first the pixels and then the headers, so the header values are
    // found at 1 and 3.
    EXPECT_EQ(std::pair(planes[1].recordAt<uint16_t>(0), planes[3].recordAt<uint16_t>(0)),
              std::pair(uint16_t{0x7F7F}, uint16_t{0x1F1F}));

    // The view's level 1 is the texture's last compressed one.
    const auto view = lossy->newTextureViewWithDescriptor({RGBA8, NYQTextureType::Type2D, {1, 4}, {0, 1}, {}});
    const auto cleared = [](const DecodedBlit& blit) {
        return addressIn(blit.arguments<BlitComputeArgumentTable>().destination);
    };
    // The view begins at level 1 of the texture, so its levels 0 and 1 clear the headers of levels
    // 1 and 2. Its remaining levels are not compressed and add nothing.
    EXPECT_THAT(each(classic([&](NYQBlitCommandEncoder& e) { e.invalidateCompressedTexture(view.get()); }), cleared),
                ElementsAre(impl(lossy).getMetadataGPUAddress(0, 1), impl(lossy).getMetadataGPUAddress(0, 2)));
    // The level is counted from the start of the view: 1 here means level 2 of the texture.
    EXPECT_THAT(each(classic([&](auto& e) { e.invalidateCompressedTexture(view.get(), 0, 1); }), cleared),
                ElementsAre(impl(lossy).getMetadataGPUAddress(0, 2)));
}

}  // namespace
}  // namespace ZQV
