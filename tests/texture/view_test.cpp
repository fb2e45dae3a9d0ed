/*
 * Creates texture views along each route the library offers (from a texture, from a buffer,
 * through a view pool, for compressed blocks and for blits) and compares them with their parent.
 * The comparison takes three forms: pixels written through one object and read through the other,
 * GPU and metadata addresses, and the raw words in a descriptor heap slot. Refusals are tested
 * beside the successes: a direct call gives null, while a pool slot ends up equal to heap slot 0.
 * The later tests count heap slots in use, so there the order in which textures and pool entries
 * are released is part of what is checked.
 */
#include "platform/system/recorder.h"
#include "submission/zqva_resource_group_usage.h"
#include "tests/support/process.h"
#include "tests/support/texture_fixture.h"
#include "texture/compressed/zqvs_compressed_level.h"

#include <nyxel/sampler.h>
#include <nyxel/texture_view_pool.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = NYQTextureType;

class TextureViews : public TextureTest {
protected:
    // A 100 x 100 base has seven levels, of sides 100, 50, 25, 12, 6, 3 and 1, so level 6 is the
    // last valid one. Tests below rely on these sizes. The last argument lets the same layout be
    // tried with and without compressed storage.
    Ref<NYQTexture> makeArray(F format, uint64_t slices, bool compressed = false) {
        auto descriptor = plainTexture(format, 100, 100, true);
        descriptor.textureType = Type::Type2DArray;
        descriptor.arrayLength = slices;
        descriptor.allowGPUOptimizedContents = compressed;
        return device->newTextureWithDescriptor(descriptor);
    }
    // Heap slot 0 is the reference for a pool entry that names nothing. A refused pool call is
    // recognised by comparing the slot it returns with this one.
    TextureSlotContents nullSlot() { return slot(0); }
};

TEST_F(TextureViews, ShareTheirParentsPixels) {
    for (const bool compressed : {false, true}) {
        const auto parent = makeArray(F::RGBA8, 13, compressed);
        // Ranges are pairs of first and count. Level 0 of the view is level 2 of the parent, so
        // its width is 100 >> 2 = 25, and twelve slices make two cubes.
        const auto view = parent->newTextureViewWithPixelFormat(F::RGBA8UI, Type::CubeArray, {2, 3}, {1, 12});
        EXPECT_EQ(std::tuple(view->width(), view->arrayLength(), impl(view).readDescriptor[2] >> 44),
                  std::tuple(25u, 2u, 0x42u));
        EXPECT_EQ(fillLevel(view, 0, 7).size(), 25u * 25 * 4);
        // Slice 7 of the view lies at 1 + 7 = 8 in the parent, and level 0 at level 2. Writing
        // through the view and reading through the parent shows that they share memory and not
        // just a description.
        EXPECT_EQ(readLevel(parent, 2, 8), readLevel(view, 0, 7));

        // A view of a view adds up both offsets: level 2 + 1 = 3 and slice 1 + 2 = 3 of the
        // outermost parent.
        const auto nested = view->newTextureViewWithPixelFormat(F::BGRA8, Type::Type2D, {1, 1}, {2, 1});
        const PixelBytes pixels = fillLevel(nested);
        EXPECT_EQ(readLevel(parent, 3, 3), pixels);
        // The recorded parent is the texture that was first allocated, not the view in between, so
        // relative levels and slices are counted from that texture as well.
        EXPECT_EQ(std::pair(nested->res().parent, nested->isCompressed()),
                  std::pair(&std::as_const(*parent).res(), false));
        EXPECT_EQ(std::tuple(nested->parentTexture(), nested->parentRelativeLevel(), nested->parentRelativeSlice()),
                  std::tuple(parent.get(), 3u, 3u));
    }
    EXPECT_TRUE(core.telemetry.usage().has(Usage::TextureViews));
}

TEST_F(TextureViews, StencilViewTakesTheSecondPlaneAndItsHeaders) {
    const auto parent = makeArray(F::D32FS8_2PLANE, 3, true);
    const auto stencil = parent->newTextureViewWithPixelFormat(F::S8OfD32FS8, Type::Type2D, {0, 1}, {2, 1});
    const auto both = parent->newTextureViewWithPixelFormat(F::D32FS8_2PLANE, Type::Type2D, {0, 1}, {2, 1});
    // The address arguments are slice, level, depth and plane. The stencil view begins at slice 2,
    // plane 1 of the parent. A view that keeps both planes must reach the same bytes as its own
    // slice 0, plane 1, and the header pointers must agree in the same way.
    EXPECT_EQ(impl(stencil).gpuAddress(), impl(parent).getGPUVirtualAddress(2, 0, 0, 1));
    EXPECT_EQ(impl(stencil).gpuAddress(), impl(both).getGPUVirtualAddress(0, 0, 0, 1));
    EXPECT_EQ(impl(stencil).getMetadataCPUPtr(), impl(both).getMetadataCPUPtr(0, 0, 1));
    EXPECT_EQ(*impl(stencil).getMetadataCPUPtr(), std::byte{0x1F});
}

TEST_F(TextureViews, OfRowsKeepTheirStrideAndTheirSlices) {
    const auto buffer = device->newBufferWithLength(MiB);
    // Sixteen RGBA8 pixels fill 64 bytes, but the rows are 4096 bytes apart, so a view that worked
    // out its stride from its width would read the wrong rows. Six slices of 16 rows take 393,216
    // bytes and fit in the buffer.
    const auto rows = [&](F format, uint64_t slices, Type type = Type::Type2DArray) {
        return buffer->newTextureWithDescriptor({type, format, 16, 16, 1, 1, 1, slices}, 0, 4096);
    };
    // R32F has the same four bytes per pixel as RGBA8, so the row stride still holds. The cube in
    // the next check keeps the format and is refused for its type.
    EXPECT_TRUE(rows(F::RGBA8, 6)->newTextureViewWithPixelFormat(F::R32F));
    EXPECT_FALSE(rows(F::RGBA8, 6)->newTextureViewWithPixelFormat(F::RGBA8, Type::Cube, {0, 1}, {0, 6}));
    // This format takes its stride from its width, and the view would take the row pitch.
    EXPECT_FALSE(rows(F::RGB10_PLANE_A8_PLANE, 1, Type::Type2D)->newTextureViewWithPixelFormat(F::RGBA8));
}

TEST_F(TextureViews, ARenderTargetIsTrackedAsTheLevelThatItWrites) {
    // Records one render target in a fresh tracker and returns the first write range as address
    // and length in bytes. The tracker counts in units of 128 bytes, hence the factor. A pair of
    // zeros means that no range was reported.
    const auto written = [&](const Ref<NYQTexture>& texture, uint32_t slice, uint32_t level) {
        PooledAllocator blocks;
        ResourceGroupUsage tracker(blocks);
        impl(texture).trackRenderTarget(tracker, *texture, slice, level, 0);
        const ResourceGroupReport report = tracker.getUsedResourceGroupsAndWriteRanges();
        return report.rangeCount != 0 ? std::pair(report.ranges[0].address, 128ul * report.ranges[0].size)
                                      : std::pair(0ul, 0ul);
    };
    // The levels take 65,536, 16,384 and 4,096 bytes and so on, and a slice 98,304.
    const auto array = makeArray(F::RGBA8, 2);
    const GpuAddress second = impl(array).gpuAddress() + 98304;
    EXPECT_EQ(written(array, 1, 1), std::pair(second + 65536, 16384ul));
    const auto view = array->newTextureViewWithPixelFormat(F::RGBA8, Type::Type2D, {1, 2}, {1, 1});
    // Level 1 of this view is level 2 of the array, which starts after the two larger levels:
    // 65,536 + 16,384 = 81,920 bytes into the second slice.
    EXPECT_EQ(written(view, 0, 1), std::pair(second + 81920, 4096ul));

    const auto rows = device->newBufferWithLength(MiB)->newTextureWithDescriptor({.width = 32, .height = 4}, 256, 256);
    // The last row counts only up to its final pixel: three strides of 256 bytes and then 32
    // pixels of 4 bytes, 896 in all. Counting a whole fourth stride would claim bytes that the
    // target does not write.
    EXPECT_EQ(written(rows, 0, 0), std::pair(impl(rows).gpuAddress(), 3 * 256ul + 128));
    const auto sparse = device->newTextureWithDescriptor(
        {.width = 64, .height = 64, .placementSparsePageSize = NYQSparsePageSize::Size16K});
    // A placement sparse texture reports no write range at all, so the helper returns its pair of
    // zeros.
    EXPECT_EQ(written(sparse, 0, 0), std::pair(0ul, 0ul));
}

TEST_F(TextureViews, AFastClearSeesTheLevelOfTheStorage) {
    const auto texture = device->newTextureWithDescriptor(
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(F::RGBA8, 512, 512, true));
    const auto view = texture->newTextureViewWithPixelFormat(F::RGBA8, Type::Type2D, {1, 2}, {0, 1});
    // The level passed here counts from the storage, not from the view. Level 2 of 512 pixels is
    // 128 wide. Added to the view's base level 1 it would be level 3 and 64 wide, and it would
    // also lie outside the two levels of the view.
    EXPECT_EQ(impl(view).planFastClear(2, 0).value().target.levelWidth, 128u);
}

// Each request is made twice, directly and through a pool, and both routes must refuse it with the
// same words.
TEST_F(TextureViews, ThatWouldAddressOtherBytesAreRefused) {
    const auto pool = device->newTextureViewPoolWithDescriptor({1});
    const auto array = makeArray(F::RGBA8, 2);
    const auto compressed = makeArray(F::RGBA8, 2, true);
    const auto lossy = device->newTextureWithDescriptor(
        {.width = 64, .height = 64, .compressionFootprint = NYQTextureCompressionFootprint::Percent75});
    const auto video =
        device->newTextureWithDescriptor({.pixelFormat = F::YCBCR8_420_2PLANE, .width = 64, .height = 64},
                                         *PaneoCreate({{{64, 64, 64}, {32, 32, 64}}}), 0);
    // The array has levels 0 to 6 and slices 0 and 1, so a range starting at level 7, or one of
    // two slices starting at slice 1, goes one too far. The raw pointers stay valid because the
    // textures above outlive the table.
    const std::pair<NYQTexture*, NYQTextureViewDescriptor> cases[] = {
        {array.get(), {F::Invalid}},
        {array.get(), {F::RGBA16}},
        {array.get(), {F::RGBA8, Type::Type3D}},
        {array.get(), {F::RGBA8, Type::Type2D, {7, 1}}},
        {array.get(), {F::RGBA8, Type::Type2DArray, {0, 1}, {1, 2}}},
        {lossy.get(), {F::R32F}},
        {lossy.get(), {F::RGBA8, Type::Type2DArray}},
        {video.get(), {F::YCBCR8_420_2PLANE, Type::Type2DArray}},
        // Plain pixels could be read so, but the codec of one format cannot read what that of the other has stored.
        {compressed.get(), {F::R32UI, Type::Type2DArray, {0, 1}, {0, 2}}},
        {lossy.get(), {F::RGBA8I}}};
    // Started after the textures and the pool exist, so that nothing reported while they were made
    // can disturb the count of two below.
    sys::Recorder log;
    // Requires exactly two messages with equal text, then clears the log so that the next case
    // starts from none.
    const auto expectTheSameReportTwice = [&] {
        const std::vector<std::string> reports = log.messages(sys::LogLevel::Default);
        EXPECT_THAT(reports, testing::ElementsAre(reports.at(0), reports.at(0)));
        log.clear();
    };
    for (const auto& [parent, view] : cases) {
        EXPECT_FALSE(parent->newTextureViewWithDescriptor(view));
        // Puts a valid view in the slot first. Without it the slot could still be empty from the
        // case before, and the next check would pass even if the refusal left the slot untouched.
        pool->setTextureView(parent, 0);
        EXPECT_EQ(slot(pool->setTextureView(parent, &view, 0)), nullSlot());
        expectTheSameReportTwice();
    }
    const auto buffer = device->newBufferWithLength(MiB);
    // Both widths use an offset of 4 bytes with a stride of 256. The width of 0 also covers an
    // empty texture, for which the two routes must again agree.
    for (const uint64_t width : {64, 0}) {
        const auto texels = plainTexture(F::RGBA8, width, 64);
        EXPECT_FALSE(buffer->newTextureWithDescriptor(texels, 4, 256));
        EXPECT_EQ(slot(pool->setTextureViewFromBuffer(buffer.get(), texels, 4, 256, 0)), nullSlot());
        expectTheSameReportTwice();
    }
}

TEST_F(TextureViews, AnImageOfALossyTextureKeepsItsOrder) {
    // A texture of its own would take the interchange order at these footprints.
    const auto pool = device->newTextureViewPoolWithDescriptor({1});
    for (const auto footprint :
         {NYQTextureCompressionFootprint::Percent75, NYQTextureCompressionFootprint::Percent62}) {
        for (const auto type : {Type::Type2DArray, Type::Cube}) {
            // A cube has six slices with an array length of 1, while the plain array needs a
            // length of 3 for slice 2 to exist. One view descriptor therefore suits both types.
            const auto parent = device->newTextureWithDescriptor({.textureType = type,
                                                                  .width = 64,
                                                                  .height = 64,
                                                                  .arrayLength = type == Type::Cube ? 1u : 3u,
                                                                  .compressionFootprint = footprint});
            const NYQTextureViewDescriptor descriptor{F::RGBA8, Type::Type2D, {0, 1}, {2, 1}};
            const auto view = parent->newTextureViewWithDescriptor(descriptor);
            // Stops the test here on null, since the comparisons below dereference the view.
            ASSERT_TRUE(view);
            EXPECT_EQ(std::tuple(impl(view).hardware.order, impl(view).gpuAddress(), impl(view).getMetadataCPUPtr()),
                      std::tuple(impl(parent).hardware.order, impl(parent).getGPUVirtualAddress(2),
                                 impl(parent).getMetadataCPUPtr(2)));
            // The pool builds its slot from the parent and the descriptor without the view object,
            // so equal words show that it too keeps the parent's order and addresses.
            EXPECT_EQ(slot(pool->setTextureView(parent.get(), &descriptor, 0)), wordsOf(view));
        }
    }
}

// Tries each pair of format numbers up to the limit, at three footprints. Whatever the device
// refuses or stores without a codec is passed over, and the count at the end guards against
// passing over too much.
TEST_F(TextureViews, OfACompressedTextureReadItsPictureInEveryFormatThatTheyMayHave) {
    // Gives the codec of level 0, or nothing if that level cannot be described as compressed.
    const auto codecOf = [&](const Ref<NYQTexture>& texture) {
        const auto level = describeCompressedLevel(impl(texture), 0, *core.partialMacroblockAccessQueue);
        return level ? std::optional(level->codec) : std::nullopt;
    };
    using Component = eZQVTextureFormatComponentType;
    constexpr uint32_t kLastFormat = 645;
    uint32_t viewCount = 0;
    for (const auto footprint : {NYQTextureCompressionFootprint::Lossless, NYQTextureCompressionFootprint::Percent75,
                                 NYQTextureCompressionFootprint::Percent50}) {
        for (uint32_t format = 1; format <= kLastFormat; ++format) {
            const auto parent = device->newTextureWithDescriptor({.pixelFormat = F(format),
                                                                  .width = 40,
                                                                  .height = 40,
                                                                  .compressionType = NYQTextureCompressionType::Always,
                                                                  .compressionFootprint = footprint});
            // The null check comes first because not every number in the loop need yield a
            // texture. A texture without metadata is not asked for a codec.
            const auto codec = parent && impl(parent).hasMetadata() ? codecOf(parent) : std::nullopt;
            if (!codec) {
                continue;
            }
            const uint64_t pitch = 40 * codec->bytesPerPixel();
            const NYQRegion whole{{}, {40, 40, 1}};
            PixelBytes picture(40 * pitch);
            for (size_t index = 0; index < picture.size(); ++index) {
                // The pattern rises slowly with a small ripple, and the conversion to a byte keeps
                // the low eight bits: index 7683 gives 256 + 3 = 259, stored as 3.
                picture[index] = std::byte(index / 30 + index % 5);
            }
            parent->replaceRegion(whole, 0, 0, picture.data(), pitch, 0);
            // Reads the picture back over the source. A lossy footprint may change the pixels when
            // they are stored, so the reference has to be what the parent now returns, not what
            // was written.
            parent->getBytes(picture.data(), pitch, 0, whole, 0, 0);
            for (uint32_t other = 1; other <= kLastFormat; ++other) {
                const auto view = parent->newTextureViewWithPixelFormat(F(other));
                // Where something is lost, infinities are kept apart, which only floating-point formats have.
                const bool sameNumbers =
                    footprint == NYQTextureCompressionFootprint::Lossless ||
                    (impl(parent).format->compressionComponentType == Component::Float) ==
                        (formatForPixelFormat(F(other)).compressionComponentType == Component::Float);
                // The view is tested for null before its codec is asked for. Stencil formats are
                // left out, and so are views whose level has no codec.
                if (view && sameNumbers && !formatForPixelFormat(F(other)).hasStencil() && codecOf(view)) {
                    PixelBytes seen(picture.size());
                    view->getBytes(seen.data(), pitch, 0, whole, 0, 0);
                    // The byte arrays are compared inside a boolean, so a failure prints the two
                    // format numbers and the footprint instead of thousands of bytes.
                    EXPECT_TRUE(seen == picture) << format << " as " << other << " at " << uint32_t(footprint);
                    ++viewCount;
                }
            }
        }
    }
    // If views were refused across the board, the loops would check nothing and still succeed.
    // This minimum makes such a change fail.
    EXPECT_GT(viewCount, 500u);
}

TEST_F(TextureViews, CompressedViewHasAPixelForEachBlock) {
    auto descriptor = plainTexture(F::ASTC8x5RGBA, 100, 60, true);
    descriptor.textureType = Type::Type2DArray;
    descriptor.arrayLength = 2;
    const auto parent = device->newTextureWithDescriptor(descriptor);
    // Level 2 is 25 x 15 pixels. With blocks of 8 x 5 that is 4 x 3 blocks, the first count
    // rounded up, and a block of 16 bytes becomes one RGBA32UI pixel.
    const auto view = parent->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, 2, 1);
    EXPECT_EQ(std::pair(view->width(), view->height()), std::pair(4ul, 3ul));
    EXPECT_EQ(impl(view).gpuAddress(), impl(parent).getGPUVirtualAddress(1, 2));
    // The parent is filled after the view was made, so the equality below shows shared storage and
    // not a copy taken at creation.
    const PixelBytes blocks = fillLevel(parent, 2, 1);
    EXPECT_EQ(readLevel(view), blocks);
    // Sixteen bytes per pixel are not enough to be accepted: the signed format is refused here,
    // and BC7, whose blocks are also 16 bytes, is refused below.
    EXPECT_FALSE(parent->newCompressedTextureViewWithPixelFormat(F::RGBA32I, Type::Type2D, 2, 0));
    EXPECT_FALSE(
        makeArray(F::BC7_RGBA_UNORM, 1)->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, 0, 0));
}

TEST_F(TextureViews, CompressedViewIsRefusedWhereItWouldShowOtherBlocks) {
    // Level 3 of the first is 8 x 2 blocks in the order of 8 x 4. Level 1 of the second has a third tile in each row.
    for (const auto& [width, height, refused] : {std::tuple{256u, 68u, 3u}, {513, 512, 1}}) {
        const auto texture = device->newTextureWithDescriptor(plainTexture(F::ASTC4x4RGBA, width, height, true));
        for (uint32_t level = 0; level <= refused; ++level) {
            const PixelBytes blocks = fillLevel(texture, level);
            const auto view = texture->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, level, 0);
            // Levels before the last must give a view with the same blocks. The null test precedes
            // the read, so an unexpected refusal fails the check without dereferencing null.
            EXPECT_TRUE(level == refused ? !view : view && readLevel(view) == blocks) << width << ", " << level;
        }
    }
}

TEST_F(TextureViews, BlitViewCoincidesWithItsLevel) {
    const auto volume = device->newTextureWithDescriptor({Type::Type3D, F::BC1_RGBA_UNORM, 600, 300, 8, 10});
    const Texture& parent = impl(volume);
    BlitViewParams params = parent.blitViewParams(0, 2);
    // RG32UI has 8 bytes per pixel, the size of one BC1 block, so the blit handles whole blocks as
    // pixels.
    params.texture.pixelFormat = F::RG32UI;
    const Texture view = parent.createTextureViewForBlit(params);
    // The base is 150 x 75 blocks, widened to powers of two. Level 2 has 38 x 19 blocks, but 150 x
    // 75 halved twice gives only 37 x 18. From 256 x 128 it becomes 64 x 32, which covers them.
    EXPECT_EQ(std::tuple(view.width, view.height, view.viewBaseLevel), std::tuple(256u, 128u, 2u));
    // The view keeps the parent's level numbers, so level 2 is asked for on both sides. The depth
    // slice of 1 checks that the distance between slices agrees too.
    EXPECT_EQ(view.getGPUVirtualAddress(0, 2, 1), parent.getGPUVirtualAddress(0, 2, 1));
    EXPECT_EQ(std::pair(parent.blitTextureViewAllowed(7), parent.blitTextureViewAllowed(8)), std::pair(true, false));

    const auto multisample =
        device->newTextureWithDescriptor({Type::Type2DMultisampleArray, F::RGBA8, 100, 60, 1, 1, 4, 2});
    const Texture& samples = impl(multisample);
    params = samples.blitViewParams(1, 0);
    params.texture.type = Type::Type2DMultisample;
    // Four samples become a 2 x 2 group of ordinary pixels: the width doubles from 100 to 200 and
    // the type loses its multisampling. The metadata address still has to be that of slice 1.
    params.samplesAsPixels = true;
    const Texture pixels = samples.createTextureViewForBlit(params);
    EXPECT_EQ(std::tuple(pixels.type, pixels.width, pixels.getMetadataGPUAddress()),
              std::tuple(Type::Type2D, 200u, samples.getMetadataGPUAddress(1)));
    const Texture headers = samples.metadata->getTextureViewForBlit(samples, 0, 0);
    // The headers are seen as a small texture with one pixel for each 8 x 8 pixels of the parent:
    // 100 / 8 and 60 / 8, rounded up, give 13 x 8.
    EXPECT_EQ(std::tuple(headers.type, headers.width, headers.height), std::tuple(Type::Type2D, 13u, 8u));
}

TEST_F(TextureViews, PoolSlotsHoldTheWordsOfTheEquivalentView) {
    const auto parent = makeArray(F::RGBA8, 2, true);
    // The forced base makes the identifiers predictable: the eight entries are 100000 to 100007,
    // and 100008 is the first slot outside the pool.
    const auto pool = device->newTextureViewPoolWithDescriptor(
        {.resourceViewCount = 8, .forceBaseResourceID = true, .baseResourceID = 100000});
    EXPECT_EQ(slot(parent->gpuResourceID()), wordsOf(parent));

    const NYQTextureViewDescriptor view{F::sRGBA8, Type::Type2D, {2, 1}, {1, 1}, {NYQTextureSwizzle::One}};
    EXPECT_EQ(pool->setTextureView(parent.get(), &view, 3), 100003u);
    EXPECT_EQ(slot(100003), wordsOf(parent->newTextureViewWithDescriptor(view)));

    // The length is an exact fit: 128 rows of 512 bytes are 65,536, after an offset of 4096. The
    // later attempt at offset 4112 would run 16 bytes past the end and leaves a null slot.
    const auto buffer = device->newBufferWithLength(65536 + 4096);
    const auto rows = plainTexture(F::RGBA8, 128, 128);
    EXPECT_EQ(slot(pool->setTextureViewFromBuffer(buffer.get(), rows, 4096, 512, 0)),
              wordsOf(buffer->newTextureWithDescriptor(rows, 4096, 512)));
    EXPECT_EQ(slot(pool->setTextureViewFromBuffer(buffer.get(), rows, 4112, 512, 1)), nullSlot());

    // Overlapping runs move as a whole, either way.
    const auto run = [&](uint64_t first) { return std::array{slot(first), slot(first + 1), slot(first + 2)}; };
    // Entry 1 was just refused and entry 3 holds a view, so the run has differing contents.
    // Copying upwards one entry at a time would overwrite entry 2 before it was read and lose that
    // view. The second copy tests the opposite direction.
    const auto before = run(100001);
    EXPECT_EQ(pool->copyResourceViewsFromPool(*pool, {1, 3}, 2), 100002u);
    EXPECT_EQ(run(100002), before);
    EXPECT_EQ(pool->copyResourceViewsFromPool(*pool, {2, 3}, 0), 100000u);
    EXPECT_EQ(run(100000), before);

    const sys::Recorder misuse;
    // Both misuses touch index 8: one names it directly, the other copies four entries to 5
    // through 8. Each must be reported, and the slot behind the pool must keep its words.
    const TextureSlotContents beyond = slot(100008);
    pool->setTextureView(parent.get(), 8);
    pool->copyResourceViewsFromPool(*pool, {0, 4}, 5);
    EXPECT_EQ(misuse.failures().size(), 2u);
    EXPECT_EQ(slot(100008), beyond);

    Ref<NYQError> error;
    EXPECT_FALSE(device->newTextureViewPoolWithDescriptor({0}, &error));
    EXPECT_EQ(std::tuple(error->domain(), error->code(), error->localizedDescription()),
              std::tuple("ZQVNyxelQ7T_A0", 1, "Could not create texture view pool"));
}

TEST_F(TextureViews, AResidencySlotBelongsToAllThatNameIt) {
    const NYQTextureDescriptor descriptor{.width = 256,
                                          .height = 256,
                                          .usage = NYQTextureUsageShaderWrite,
                                          .placementSparsePageSize = NYQSparsePageSize::Size16K};
    auto sparse = device->newTextureWithDescriptor(descriptor);
    // The upper half of the extra word is the heap index of the slot that holds the texture's
    // residency map.
    const auto mapOf = [](const TextureSlotContents& words) { return words.extra >> 32; };
    const TextureSlotContents map = slot(mapOf(wordsOf(sparse)));
    EXPECT_EQ(map.read, impl(sparse).residencyTexture->readDescriptor);

    // Pages of 128 x 64 pixels, of which the last are not full.
    auto oblong = descriptor;
    oblong.pixelFormat = F::RG8;
    oblong.width = 200;
    oblong.height = 150;
    // Two pages across cover 256 pixels and three down cover 192, while the texture has 200 x 150.
    // The two fractions are packed as floats in one word.
    EXPECT_EQ(impl(device->newTextureWithDescriptor(oblong)).residencyTexture->extraWord,
              std::bit_cast<uint64_t>(std::array{200.0f / 256, 150.0f / 192}));

    // The slot after a reserved one may be another texture's.
    auto reserved = descriptor;
    // Two below the capacity leaves one valid slot after the reserved one, which is the slot the
    // map must not simply take.
    reserved.resourceIndex = core.textureHeap.capacity() - 2;
    const auto placed = device->newTextureWithDescriptor(reserved);
    EXPECT_EQ(placed->gpuResourceID(), reserved.resourceIndex);
    const uint32_t free = reserved.resourceIndex - 1;
    EXPECT_EQ(placed->newTextureViewWithPixelFormat(F::RGBA8, free)->gpuResourceID(), free);
    EXPECT_NE(mapOf(wordsOf(placed)), reserved.resourceIndex + 1);

    const auto first = device->newTextureViewPoolWithDescriptor({2}),
               second = device->newTextureViewPoolWithDescriptor({3});
    // Each slice has a map of its own.
    auto array = descriptor;
    array.textureType = Type::Type2DArray;
    array.arrayLength = 3;
    const auto slices = device->newTextureWithDescriptor(array);
    const NYQTextureViewDescriptor last{F::RGBA8, Type::Type2D, {0, 1}, {2, 1}};
    const auto lastSlice = slices->newTextureViewWithDescriptor(last);
    // The same slice is reached through a view object and through a pool entry. In both cases the
    // map must point at slice 2 of the residency texture, not at its start.
    for (const uint64_t id : {lastSlice->gpuResourceID(), first->setTextureView(slices.get(), &last, 1)}) {
        EXPECT_EQ(SurfaceWords::kAddress.get(slot(mapOf(slot(id))).read[1]) << SurfaceWords::kAddressShift,
                  impl(slices).residencyTexture->getGPUVirtualAddress(2));
    }
    // Empties the entry again, so that it holds no map slot when the count is taken below.
    first->setTextureView(nullptr, &last, 1);

    const uint32_t before = slotsInUse();
    const NYQTextureViewDescriptor view{F::RGBA8UI};
    EXPECT_EQ(slot(mapOf(slot(first->setTextureView(sparse.get(), &view, 1)))).read, map.read);
    // The view in the pool reads the same map but occupies one slot more. Clearing the entry has
    // to give that slot back, or the counts that follow would be off by one.
    EXPECT_EQ(slotsInUse(), before + 1);
    first->setTextureView(nullptr, 1);

    first->setTextureView(sparse.get(), 0);
    // The entry for the whole texture shares the texture's own map slot. After the first copy the
    // second pool holds it in entry 0, then in 0 and 1, and after the last overlapping copy in
    // entry 0 alone.
    second->copyResourceViewsFromPool(*first, {0, 1}, 0);
    second->copyResourceViewsFromPool(*second, {0, 2}, 1);
    second->copyResourceViewsFromPool(*second, {1, 2}, 0);
    first->setTextureView(nullptr, 0);
    EXPECT_EQ(slotsInUse(), before);
    // Destroying the texture frees its own slot but not the map, which entry 0 of the second pool
    // still names. Its contents must therefore be unchanged.
    sparse = nullptr;
    EXPECT_EQ(slotsInUse(), before - 1);
    EXPECT_EQ(slot(mapOf(slot(second->baseResourceID()))), map);
    // Copying an empty entry over the last holder must release the map slot, just as clearing it
    // would.
    second->copyResourceViewsFromPool(*first, {1, 1}, 0);
    EXPECT_EQ(slotsInUse(), before - 2);
}

TEST_F(TextureViews, APoolTakesNothingOfAnotherDevice) {
    const Ref<ZQVDeviceBase> other = newTestDevice();
    const auto texture = other->newTextureWithDescriptor(plainTexture(F::RGBA8, 64, 64));
    const auto buffer = other->newBufferWithLength(4096);
    const auto pool = device->newTextureViewPoolWithDescriptor({2});
    const NYQTextureViewDescriptor view{F::RGBA8UI};
    const sys::Recorder reports;
    // A foreign resource yields identifier 0 on all three routes, with one failure reported for
    // each.
    EXPECT_EQ(pool->setTextureView(texture.get(), 0), 0u);
    EXPECT_EQ(pool->setTextureView(texture.get(), &view, 0), 0u);
    EXPECT_EQ(pool->setTextureViewFromBuffer(buffer.get(), plainTexture(F::RGBA8, 16, 16), 0, 64, 0), 0u);
    EXPECT_THAT(reports.failures(),
                testing::AllOf(testing::SizeIs(3), testing::Each(testing::HasSubstr("another device's resources"))));
}

TEST_F(TextureViews, ThreadsLoseNoSlotWhileTheHeapTurnsSparse) {
    constexpr unsigned kThreads = 6;
    // Each thread appends to its own vector, so no lock is needed. Keeping the references holds
    // the slots in use until the check, so a freed slot cannot be handed out again and hide a lost
    // one.
    std::array<std::vector<Ref<NYQTexture>>, kThreads> made;
    test::runOnThreads(kThreads, [&](unsigned thread) {
        for (unsigned index = 0; index < 40; ++index) {
            made[thread].push_back(device->newTextureWithDescriptor(plainTexture(F::R8, 1 + index, 1 + thread)));
            EXPECT_TRUE(device->newSamplerStateWithDescriptor({.lodBias = float(index)}));
            // Each thread makes a pool midway, at index 20, so slots are being allocated both
            // before and after that point while other threads do the same.
            EXPECT_TRUE(index != 20 || device->newTextureViewPoolWithDescriptor({4}));
        }
    });
    for (const auto& textures : made) {
        for (const Ref<NYQTexture>& texture : textures) {
            // Checked after the threads have run, so that a slot overwritten or dropped at any
            // time during the run shows up as differing words.
            EXPECT_EQ(slot(texture->gpuResourceID()), wordsOf(texture));
        }
    }
}

}  // namespace
}  // namespace ZQV
