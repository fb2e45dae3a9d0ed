// Views of random textures. A view shows the same however it is asked for, and what its parent has there.
#include "tests/support/stored_image.h"
#include "tests/support/texture_fixture.h"
#include "tests/support/walk_seeds.h"

#include "platform/travik/memory/address_space.h"

#include <nyxel/heap.h>
#include <nyxel/texture_view_pool.h>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = NYQTextureType;
using test::Dice;

// The fixture owns the buffer and the heaps that makeParent places textures in. One Dice is passed
// through the helpers, so a helper that draws one number more or fewer changes everything its seed
// does afterwards.
class RandomViews : public TextureTest {
protected:
    /// What programs are told of a texture. Where it has a slot for its residency map, the map takes the slot's place.
    struct Seen {
        TextureSlotContents words;
        TextureSlotContents map{};
        std::array<uint32_t, 12> state{};
        std::vector<NYQResource*> companions{};
        bool operator==(const Seen&) const = default;
    };

    Seen seenAt(uint64_t index) {
        Seen seen{.words = slot(index)};
        // The exchange cuts extra down to its low half and hands back the old value, whose high
        // half is the index of the map's slot. With 0x0000000700000003, words keeps 3 and slot 7
        // is read into map. A high half of zero means there is no map.
        if (const uint64_t map = std::exchange(seen.words.extra, static_cast<uint32_t>(seen.words.extra)) >> 32) {
            seen.map = slot(map);
        }
        return seen;
    }
    std::optional<Seen> seen(const Ref<NYQTexture>& texture) {
        if (!texture) {
            // An empty result equals another empty one, so forms of the call agree when all refuse
            // and differ when only one does.
            return std::nullopt;
        }
        Seen seen = seenAt(texture->gpuResourceID());
        // The cast compiles only while bindState is 48 bytes and trivially copyable. If it grows,
        // the array in Seen has to grow with it.
        seen.state = std::bit_cast<std::array<uint32_t, 12>>(impl(texture).bindState);
        const auto companions = impl(texture).companionResources();
        seen.companions = {companions.begin(), companions.end()};
        return seen;
    }

    Ref<NYQTexture> makeParent(Dice& dice) {
        NYQTextureDescriptor descriptor = randomTexture(dice);
        // Offsets into the placement heap are 0 to 8 times the alignment. This and the pitch are
        // drawn whichever place is chosen, and before the last choice puts its sparse page size
        // into the descriptor.
        const uint64_t heapOffset = device->heapTextureSizeAndAlignWithDescriptor(descriptor).align * dice.below(9);
        const uint64_t pitch = 4096 + 16 * dice.below(9);
        Ref<NYQTexture> texture;
        dice.choose([&] { texture = device->newTextureWithDescriptor(descriptor); },
                    [&] { texture = heap_->newTextureWithDescriptor(descriptor, heapOffset); },
                    [&] { texture = sparseHeap_->newTextureWithDescriptor(descriptor); },
                    [&] { texture = buffer_->newTextureWithDescriptor(descriptor, 128 * dice.below(9), pitch); },
                    [&] {  // With sides that are no powers of two, the CPU sees it in another layout than the GPU.
                        const PaneoPlaneDescriptor plane{.width = static_cast<uint32_t>(descriptor.width),
                                                         .height = static_cast<uint32_t>(descriptor.height),
                                                         .addressFormat = PaneoAddressFormat::Twiddled,
                                                         .dataBytes = 2 * MiB};
                        texture = device->newTextureWithDescriptor(descriptor, *PaneoCreate({{plane, plane}}), 0);
                    },
                    [&] {
                        descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
                        texture = device->newTextureWithDescriptor(descriptor);
                    });
        return texture;
    }

    // The range is never empty and never passes the end: with a length of 5 and a first of 3, the
    // count is 1 or 2. The length must be at least 1.
    static NYQRange rangeIn(Dice& dice, uint64_t length) {
        const uint64_t first = dice.below(length);
        return {first, dice.between(1, length - first)};
    }
    /// Some of the parent's levels and slices, as a texture of any type that it allows.
    static NYQTextureViewDescriptor partOf(Dice& dice, const NYQTexture& parent) {
        const NYQTextureDescriptor& whole = parent.descriptor();
        // A braced list is evaluated from left to right, so the draws come in the same order with
        // any compiler and a seed keeps its meaning. The four channels below rely on this too.
        NYQTextureViewDescriptor part{
            dice.flip() ? whole.pixelFormat : dice.pickFrom(kRandomTextureFormats),
            dice.flip() ? whole.textureType : dice.pick({Type::Type1D, Type::Type2D, Type::Type2DArray, Type::Cube}),
            rangeIn(dice, whole.mipmapLevelCount), rangeIn(dice, whole.sliceCount())};
        const auto channel = [&] { return dice.upToValue(NYQTextureSwizzle::Alpha); };
        part.swizzle = {channel(), channel(), channel(), channel()};
        const uint32_t faces = facesPerSlice(part.textureType);
        // Types that are no arrays take exactly their faces, and arrays a whole number of them, so
        // 4 slices become 6 for an array of cubes. The range may then end past the parent's
        // slices, and callers must be ready for a null view.
        part.slices.length = isArrayType(part.textureType) ? roundUp(part.slices.length, faces) : faces;
        return part;
    }

    /// Programs find by the texture's words what the CPU writes, and read back what they write.
    static void lookThroughWords(Dice& dice, const Ref<NYQTexture>& texture) {
        const Texture& t = impl(texture);
        // level counts from the view's first level, as the public calls do, and stored from the
        // storage's first, as the sizes in Texture do. In a view that begins at level 2, level 1
        // is stored level 3.
        const uint32_t level = dice.below(texture->mipmapLevelCount()), stored = t.viewBaseLevel + level;
        const uint32_t slice = dice.below(texture->descriptor().sliceCount()), z = dice.below(t.levelDepth(stored));
        const auto [columns, rows] = t.levelSizeInBlocks(stored);
        const PixelBytes pixels = randomPixelBytes(size_t{columns} * rows * t.elementBytes());
        texture->replaceRegion({{0, 0, z}, {t.levelWidth(stored), t.levelHeight(stored), 1}}, level, slice,
                               pixels.data(), pixels.size() / rows, 0);

        const TravikAllocation& allocation = *TravikRecordOf(*texture).allocation();
        // Turns a GPU address into CPU bytes by its distance from the allocation's start. The
        // texture must therefore lie in memory that the CPU can reach, which the caller makes sure
        // of through cpuAddress.
        const auto memory = [&](GpuAddress address, uint64_t size, bool) {
            return std::span(allocation.memory()->bytes() + (address - allocation.gpuAddress()), size);
        };
        const auto check = [&](const StoredImage& image) {
            const StoredImage::Bytes found =
                image.ofArraySlice(slice).read(memory, image.level() + level, z, {0, 0, columns, rows});
            ASSERT_EQ(std::memcmp(found.data(), pixels.data(), pixels.size()), 0) << level << ", " << slice;
        };
        check(StoredImage::readThrough(t.readDescriptor));
        if (t.hardware.isMultisample()) {
            return;
        }
        check(StoredImage::writtenThrough(t.writeDescriptor));
        if (t.format->hasDepth()) {
            return;  // which programs find in three channels, and never write
        }
        // The read swizzle has three bits for each channel, and a value up to 3 is the stored
        // component that the channel comes from.
        const auto readFrom = [&](uint64_t channel) {
            return ImageReadState::kSwizzle.get(t.readDescriptor[0]) >> 3 * channel & 7;
        };
        // The write swizzle runs the other way: two bits for each stored component name the
        // channel written to it. If reads take channels 0 and 2 from components 2 and 0, 0xC6
        // fits: component 2 has 0xC6 >> 4 & 3 = 0, and channel 0 does read from component 2. Where
        // several channels read one component, either may be the one written. A place above 3 is
        // no component and passes.
        for (const uint64_t place : {readFrom(0), readFrom(1), readFrom(2), readFrom(3)}) {
            const uint64_t writes = PBEStateEncoderGen9::StateFields::kSwizzle.get(t.writeDescriptor[0]);
            ASSERT_TRUE(place > 3 || readFrom(writes >> 2 * place & 3) == place);
        }
    }

    // The level is a level of the storage and has the same number in both textures. Slices count
    // from the view's first, so the parent's are shifted: slice 1 of a view from slice 4 is the
    // parent's slice 5. Both need the same number of planes, which the caller checks.
    static void expectImagesOfParent(Dice& dice, const Texture& view, const Texture& parent, uint64_t firstSlice) {
        const uint32_t slice = dice.below(view.sliceCount()),
                       level = view.viewBaseLevel + dice.below(view.viewLevelCount);
        const auto of = [&](const Texture& texture, uint64_t first, uint32_t plane) {
            const auto at = static_cast<uint32_t>(first + slice);
            return std::tuple(texture.getGPUVirtualAddress(at, level, 0, plane), texture.getCPUPtr(at, level, plane),
                              texture.hasMetadata() ? texture.getMetadataGPUAddress(at, level, 0, plane) : 0,
                              texture.hasMetadata() ? texture.getMetadataCPUPtr(at, level, plane) : nullptr);
        };
        for (uint32_t plane = 0; plane < view.planeCount(); ++plane) {
            ASSERT_EQ(of(view, 0, plane), of(parent, firstSlice, plane)) << plane;
        }
    }

    /// A view of the blocks as pixels has them as they were written.
    static void expectBlocks(Dice& dice, const Ref<NYQTexture>& texture) {
        const uint32_t level = dice.below(texture->mipmapLevelCount()),
                       slice = dice.below(texture->descriptor().sliceCount());
        // A pixel of RGBA32UI has 16 bytes, as an ASTC block has, so each pixel is one block. The
        // texture is filled after the view is made, so the view has to share its storage and not
        // hold a copy.
        if (const auto view =
                texture->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, level, slice)) {
            const PixelBytes blocks = fillLevel(texture, level, slice);
            ASSERT_TRUE(readLevel(view) == blocks);
        }
    }

    static void expectImagesApart(const Ref<NYQTexture>& texture) {
        const Texture& t = impl(texture);
        const auto forEachImage = [&](auto visit) {
            // Starts anew in each pass, so both passes give an image the same byte: 1 for the
            // first, 2 for the second, and 0 after 255.
            uint8_t next = 0;
            for (uint32_t level = 0; level < t.mipmapLevelCount; ++level) {
                const auto [columns, rows] = t.levelSizeInBlocks(level);
                const size_t pitch = size_t{columns} * t.elementBytes();
                for (uint32_t slice = 0; slice < texture->descriptor().sliceCount(); ++slice) {
                    for (uint32_t z = 0; z < t.levelDepth(level); ++z) {
                        visit(NYQRegion{{0, 0, z}, {t.levelWidth(level), t.levelHeight(level), 1}}, level, slice, pitch,
                              PixelBytes(pitch * rows, std::byte(++next)));
                    }
                }
            }
        };
        // All images are written before any is read. If each were read straight after its write,
        // an image that a later one overlaps would still look right.
        forEachImage(
            [&](const NYQRegion& region, uint32_t level, uint32_t slice, size_t pitch, const PixelBytes& pixels) {
                texture->replaceRegion(region, level, slice, pixels.data(), pitch, 0);
            });
        forEachImage(
            [&](const NYQRegion& region, uint32_t level, uint32_t slice, size_t pitch, const PixelBytes& pixels) {
                PixelBytes found(pixels.size());
                texture->getBytes(found.data(), pitch, 0, region, level, slice);
                ASSERT_TRUE(found == pixels) << level << ", " << slice << ", " << region.origin.z;
            });
    }

    /// The map of a sparse texture has all its images, and blits find their pages by it as programs do.
    static void expectMapOfImages(Dice& dice, const Ref<NYQTexture>& texture) {
        constexpr auto kImages = ImageReadState::kStrideOrDepth;
        ASSERT_EQ(kImages.get(impl(texture).residencyTexture->readDescriptor[1]),
                  kImages.get(impl(texture).readDescriptor[1]));
        const uint32_t level = dice.below(texture->mipmapLevelCount()),
                       slice = dice.below(texture->descriptor().sliceCount());
        const auto view =
            texture->newTextureViewWithPixelFormat(texture->pixelFormat(), Type::Type2D, {level, 1}, {slice, 1});
        const Texture seen = impl(texture).createTextureViewForBlit(impl(texture).blitViewParams(slice, level));
        if (view && seen.isValid()) {
            ASSERT_EQ(seen.residencyTexture->gpuAddress(), impl(view).residencyTexture->gpuAddress());
        }
    }

    /// Blits that write all layers at once find each where the texture has it.
    static void expectLayersForBlits(const Texture& texture) {
        BlitViewParams all = texture.blitViewParams(0, 0);
        all.wholeArray = true;
        all.texture.type = Type::Type2DArray;
        const Texture seen = texture.createTextureViewForBlit(all);
        if (seen.isValid()) {
            // The last layer is the farthest from the first, so an error in the step between
            // layers has added up there: with 5 layers it counts four times.
            const uint32_t last = texture.sliceCount() - 1, level = texture.viewBaseLevel;
            ASSERT_EQ(seen.sliceCount(), texture.sliceCount());
            ASSERT_EQ(seen.getGPUVirtualAddress(last, level), texture.getGPUVirtualAddress(last, level));
        }
    }

private:
    // These are made while the fixture is constructed, so device has to be ready once
    // TextureTest's constructor is done; one made in SetUp would come too late. They outlive a
    // single seed, and later parents use the same memory again.
    Ref<NYQBuffer> buffer_ = device->newBufferWithLength(4 * MiB);
    Ref<NYQHeap> heap_ =
        device->newHeapWithDescriptor({16 * MiB, NYQHeapType::Placement, NYQResourceStorageModeShared});
    Ref<NYQHeap> sparseHeap_ = device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse});
};

TEST_F(RandomViews, ShowWhatTheirParentsHaveThereInEveryFormOfTheCall) {
    const auto pool = device->newTextureViewPoolWithDescriptor({1});
    // With all 1500 seeds, more than 400 must give a parent, more than 200 a part and more than
    // 100 a nested view. Otherwise a change that makes the calls refuse nearly everything would
    // still pass.
    uint32_t parents = 0, parts = 0, nested = 0;
    const std::vector seeds = test::walkSeeds(1, 1500);
    for (const uint32_t seed : seeds) {
        SCOPED_TRACE(testing::Message() << "WALK_SEED=" << seed);
        Dice dice(seed);
        const Ref<NYQTexture> parent = makeParent(dice);
        if (!parent) {
            continue;
        }
        ++parents;
        const NYQTextureDescriptor& whole = parent->descriptor();
        const Texture& t = impl(parent);
        // The first case that holds decides, so a Tier2 sparse texture needs only 1024 even if it
        // is large and has slices. Whole tiles are asked for only when the mip chain fills at
        // least one.
        ASSERT_TRUE(isAligned(t.gpuAddress(), t.sparseTier == NYQTextureSparseTier::Tier2 ? 1024
                                              : t.hardware.isLinear()                     ? 16
                                              : t.hardware.hasSlices() && t.getMipmapSize() >= kTileBytes
                                                  ? kTileBytes
                                                  : kLevelAlignment));
        if (t.cpuAddress() && !t.isSparse() && (t.hardware.is3D() || dice.oneIn(8))) {
            ASSERT_NO_FATAL_FAILURE(expectImagesApart(parent));
        }
        if (t.cpuAddress() && !t.isSparse() && t.format->has(TextureFormat::kASTC)) {
            ASSERT_NO_FATAL_FAILURE(expectBlocks(dice, parent));
        }
        // expectMapOfImages takes the field kStrideOrDepth for a count of images, so textures with
        // a row stride are left out.
        if (t.residencyTexture && !t.hardware.hasRowStride()) {
            ASSERT_NO_FATAL_FAILURE(expectMapOfImages(dice, parent));
        }
        const NYQRange levels{0, whole.mipmapLevelCount}, slices{0, whole.sliceCount()};
        ASSERT_EQ(seen(parent->newTextureViewWithPixelFormat(whole.pixelFormat)), seen(parent));
        const F format = dice.pickFrom(kRandomTextureFormats);
        // With everything spelled out, this is the measure for the shorter forms, which must fill
        // in the parent's type, levels, slices and swizzle by themselves. If the format is
        // refused, named is empty and the shorter forms must be refused too.
        const auto named = seen(parent->newTextureViewWithDescriptor(
            {format, whole.textureType, levels, slices, whole.swizzle, whole.writeAccessPattern}));
        ASSERT_EQ(seen(parent->newTextureViewWithPixelFormat(format)), named);
        ASSERT_EQ(seen(parent->newTextureViewWithPixelFormat(format, whole.textureType, levels, slices)), named);
        ASSERT_EQ(seen(parent->newTextureViewWithPixelFormat(format, whole.textureType, levels, slices, whole.swizzle)),
                  named);

        const NYQTextureViewDescriptor outer = partOf(dice, *parent);
        const Ref<NYQTexture> part = parent->newTextureViewWithDescriptor(outer);
        if (!part) {
            continue;
        }
        ++parts;
        ASSERT_TRUE(part->swizzle() == outer.swizzle);
        const auto channels = [](const Ref<NYQTexture>& texture) {
            return ImageReadState::kSwizzle.get(impl(texture).readDescriptor[0]);
        };
        // A new texture has no parent, so equal channels show that the view's swizzle takes the
        // place of the parent's and is not applied on top of it.
        ASSERT_EQ(
            channels(part),
            channels(device->newTextureWithDescriptor({.pixelFormat = outer.pixelFormat, .swizzle = outer.swizzle})));
        for (const Texture* texture : {&t, &impl(part)}) {
            if (texture->hardware.dimension == TextureDimension::Two && !texture->format->isBlockCompressed()) {
                ASSERT_NO_FATAL_FAILURE(expectLayersForBlits(*texture));
            }
        }
        if (impl(part).planeCount() == t.planeCount() && !t.isSparse()) {
            ASSERT_NO_FATAL_FAILURE(expectImagesOfParent(dice, impl(part), t, outer.slices.location));
        }
        // The check finds by the GPU's words what a CPU call has stored, which needs one layout
        // for both. That rules out packedNPOT.
        if (impl(part).cpuAddress() && !part->isSparse() && !impl(part).packedNPOT) {
            ASSERT_NO_FATAL_FAILURE(lookThroughWords(dice, part));
        }
        const TextureBindState& state = impl(part).bindState;
        ASSERT_EQ(
            std::tuple(state.width, state.height, state.depth, state.levelCount, state.arrayLength, state.sampleCount),
            std::tuple(part->width(), part->height(), part->depth(), part->mipmapLevelCount(), part->arrayLength(),
                       part->sampleCount()));
        // Only the words are compared, and seenAt has taken the index of the map's slot out of
        // both, since the pool's view need not use the same slot.
        const Seen pooled = seenAt(pool->setTextureView(parent.get(), &outer, 0));
        ASSERT_EQ(pooled.words, seen(part)->words);

        const NYQTextureViewDescriptor inner = partOf(dice, *part);
        NYQTextureViewDescriptor direct = inner;
        // Inner ranges count from the part's first level and slice, so the outer starts are added
        // to reach the same images from the parent. With outer levels from 2 and inner ones from
        // 1, direct starts at 3. Lengths and the inner swizzle stay as they are.
        direct.levels.location += outer.levels.location;
        direct.slices.location += outer.slices.location;
        // A refused inner view is passed over, but one that is made requires that the parent makes
        // the direct one too.
        if (const Ref<NYQTexture> view = part->newTextureViewWithDescriptor(inner)) {
            ++nested;
            ASSERT_EQ(seen(view), seen(parent->newTextureViewWithDescriptor(direct)));
        }
    }
    // A few that are tried again need not have a view each.
    EXPECT_TRUE(seeds.size() < 1500 || std::min({parents, 2 * parts, 4 * nested}) > 400)
        << parents << ", " << parts << ", " << nested;
}

}  // namespace
}  // namespace ZQV
