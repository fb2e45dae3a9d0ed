/*
 * Creates textures on their own, in heaps, over buffers, shared surfaces and client bytes, and as
 * views, and checks what the hardware, the kernel, traces and telemetry are told of them. A test
 * usually fills a descriptor, calls make or a method of the parent object, and looks through impl
 * at the words, addresses and sizes that result. A null result means refusal, and where the reason
 * matters a recorder holds the log for comparison. Several tests also depend on state outside the
 * texture, such as bytes already in the memory, properties stored with a surface, or a failure
 * that is switched on for one call.
 */
#include "platform/system/host.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "tests/support/process.h"
#include "tests/support/signpost_switch.h"
#include "tests/support/texture_fixture.h"
#include "texture/zqvs_texture_reports.h"

#include <gmock/gmock.h>
#include <nyxel/heap.h>
#include <nyxel/texture_layout.h>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = NYQTextureType;
using Footprint = NYQTextureCompressionFootprint;
using testing::HasSubstr;

struct InternalHost {
    InternalHost() {
        sys::host().internalBuild = true;
        sys::host().setPreference("PaneoCompressedWriteValidation", true);
    }
};

// Bases are constructed in the order they are named, so InternalHost has to stay in front. Its
// constructor sets the host's switches before TextureTest is built, and whatever reads them during
// that construction finds them in place.
class TextureCreation : private InternalHost, public TextureTest {
protected:
    Ref<NYQTexture> make(const NYQTextureDescriptor& descriptor) {
        return device->newTextureWithDescriptor(descriptor);
    }

    // A slice has 64 x 64 pixels of four bytes, 16384 in all, then a gap of 640 bytes, then 128
    // bytes of headers: eight for each of the 16 tiles of 1024 bytes. Tests below count on these
    // offsets. The footprint is the plain number that the surface stores, with 0 for lossless.
    static Ref<PaneoSurface> compressedSurface(uint32_t footprint, uint32_t slices = 1) {
        return PaneoCreate({{{.width = 64,
                              .height = 64,
                              .addressFormat = PaneoAddressFormat::Interchange,
                              .compressionType = PaneoCompressionType::Interchange,
                              .compressionFootprint = footprint,
                              .bytesPerTileData = 1024,
                              .headerGap = 640,
                              .headerBytes = 128}},
                            slices});
    }
};

TEST_F(TextureCreation, WordsStandInTheObjectAndInItsSlot) {
    const auto plain = make(plainTexture(F::BGRA8, 256, 128));
    // The first word holds each side less one: shifted right by 28 bits it is 127 << 14 | 255, for
    // 128 rows of 256 pixels. The second is the address in units of 16 bytes. The last two are
    // zero for this plain texture.
    EXPECT_EQ(impl(plain).readDescriptor, (TextureWords{0x0001FC0FF60A0A22, plain->res().hardwareAddress >> 4, 0, 0}));
    EXPECT_EQ(slot(plain->gpuResourceID()), wordsOf(plain));

    NYQTextureDescriptor descriptor{.width = 256, .height = 128};
    const auto compressed = make(descriptor);
    const Texture& t = impl(compressed);
    EXPECT_EQ(t.readDescriptor[0], 0x0801FC0FF6880A22u);
    // The headers lie behind the pixels. 256 x 128 pixels of four bytes are 131072 bytes, and 128
    // tiles with eight bytes of header each add 1024, which gives the 132096 expected below.
    EXPECT_EQ(t.readDescriptor[2], (t.gpuAddress() + 131072) >> 4);
    EXPECT_EQ(std::tuple(compressed->compressionFeedback(), compressed->isCompressed(), compressed->allocatedSize()),
              std::tuple(1u, true, 132096u));
    // Fresh lossless headers consist of 0x7F bytes. The whole memory is searched and the count
    // equals the size of the headers, so a fill that ran on into the pixels would show.
    EXPECT_EQ(std::count(t.cpuAddress(), t.cpuAddress() + 132096, std::byte{0x7F}), 1024);
    EXPECT_EQ(staticRefCast<ZQVTexture>(compressed)->resourceArgs().driverFlags, 0x580888F00u);
    EXPECT_TRUE(TextureResidency::of(*compressed)->isCompressed);

    descriptor.compressionFootprint = Footprint::Percent50;
    // With a lossy footprint the headers start as zeros instead. The range compared runs from the
    // first header to the end of the texture's memory, so it also checks that their size is still
    // 1024.
    const auto lossy = make(descriptor);
    EXPECT_EQ(PixelBytes(impl(lossy).getMetadataCPUPtr(), impl(lossy).cpuAddress() + impl(lossy).cpuSize),
              PixelBytes(1024));
    descriptor.pixelFormat = F::RG10X12F;
    EXPECT_FALSE(make(descriptor));
    // The interchange order has another hardware format for these pixels, yet a shader is told of the same channels.
    descriptor.pixelFormat = F::R16F;
    descriptor.compressionFootprint = Footprint::Percent75;
    EXPECT_EQ(impl(make(descriptor)).bindState.formatFlags, 0xC0000000u);
}

TEST_F(TextureCreation, TheKernelIsToldOfTheFormatAndTheShape) {
    const std::pair<NYQTextureDescriptor, uint64_t> cases[] = {
        {{.textureType = Type::Type3D, .pixelFormat = F::RGBA16F, .width = 64, .height = 32, .depth = 4}, 0x58088CF00},
        {{.textureType = Type::Cube, .width = 64, .height = 64}, 0x58088AF00},
        {{.pixelFormat = F::ASTC8x5RGBA, .width = 64, .height = 64}, 0x180AC1F00},
        {{.textureType = Type::Type1DArray, .pixelFormat = F::R8, .width = 64, .arrayLength = 2}, 0x1000180888C00},
        {{.textureType = Type::Type2DMultisample,
          .pixelFormat = F::D32FS8_2PLANE,
          .width = 64,
          .height = 64,
          .sampleCount = 4},
         0x5808883D8},
        {{.pixelFormat = F::RGBA16F,
          .width = 64,
          .height = 64,
          .usage = NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite,
          .placementSparsePageSize = NYQSparsePageSize::Size64K},
         0x560580888F00},
        {{.textureType = Type::TextureBuffer, .width = 9000, .placementSparsePageSize = NYQSparsePageSize::Size16K},
         0x2660180888F00},
    };
    // The flags are compared as one number, so a change in how any shape, format or usage is
    // reported shows up here. The texture is asserted first because the line after it follows the
    // reference.
    for (const auto& [descriptor, flags] : cases) {
        const auto texture = make(descriptor);
        ASSERT_TRUE(texture);
        EXPECT_EQ(staticRefCast<ZQVTexture>(texture)->resourceArgs().driverFlags, flags);
    }
}

TEST_F(TextureCreation, ExtraWordServesAtomicsAndTextureBuffers) {
    const auto line = make({.textureType = Type::TextureBuffer, .width = 40000});
    // One row can have 16384 elements, so the 40000 of this texture buffer are described as three
    // rows, and both sides are stored less one, as 2 and 16383. Those rows would have room for
    // 49152 elements; the exact number is kept in the extra word.
    EXPECT_EQ(impl(line).extraWord, 40000u);
    EXPECT_EQ(impl(line).readDescriptor[0] >> 28 & lowBits(28), 2u << 14 | 16383);

    NYQTextureDescriptor descriptor{Type::Type2DArray, F::R32UI, 256, 256, 1, 9, 1, 2, 0, NYQTextureUsageShaderAtomic};
    const auto array = make(descriptor);
    // The view has one level and slice 0 alone. The part of the word from bit 16 up stays 6 in the
    // array views whatever their level, becomes 11 when the pixels have eight bytes, and is absent
    // from the Type2D view.
    const auto extraOf = [&](Type type, uint64_t level) {
        return impl(array->newTextureViewWithPixelFormat(F::R32UI, type, {level, 1}, {0, 1})).extraWord;
    };
    EXPECT_EQ(impl(array).extraWord, 6u << 16);
    EXPECT_EQ(extraOf(Type::Type2DArray, 2), 6u << 16 | 4);
    EXPECT_EQ(extraOf(Type::Type2DArray, 4), 6u << 16 | (96 + 0xAE99));
    EXPECT_EQ(extraOf(Type::Type2D, 1), 2048u);
    descriptor.pixelFormat = F::RG32UI;
    EXPECT_EQ(
        impl(make(descriptor)->newTextureViewWithPixelFormat(F::RG32UI, Type::Type2DArray, {2, 1}, {0, 1})).extraWord,
        11u << 16 | 8);

    // A slice of a sparse texture ends with a page, however small its levels are.
    NYQTextureDescriptor sparse{
        Type::Type2DArray, F::R32UI, 32, 32, 1, 2, 1, 2, 0, NYQTextureUsageShaderWrite | NYQTextureUsageShaderAtomic};
    sparse.placementSparsePageSize = NYQSparsePageSize::Size16K;
    const auto tail = make(sparse)->newTextureViewWithPixelFormat(F::R32UI, Type::Type2DArray, {1, 1}, {0, 1});
    // Only the low 32 bits are compared, since the upper half can hold the slot number of a
    // residency map, as SparseTiers checks.
    EXPECT_EQ(impl(tail).extraWord & UINT32_MAX, 96u + 0xAE99);

    // No atomic can use these.
    for (const F format : {F::R8UI, F::RGBA32UI}) {
        descriptor.pixelFormat = format;
        EXPECT_TRUE(make(descriptor));
    }
}

TEST_F(TextureCreation, SmallTexturesShareAnAllocationAndMemorylessOnesHaveNone) {
    auto descriptor = plainTexture(F::RGBA8, 16, 16);
    const auto first = make(descriptor);
    // The first texture is still held, so an equal ID means that both lie in one allocation, not
    // that a freed one was used again. Other protection options have to lead to another
    // allocation.
    EXPECT_EQ(make(descriptor)->res().info.resourceID, first->res().info.resourceID);
    descriptor.protectionOptions = 1;
    EXPECT_NE(make(descriptor)->res().info.resourceID, first->res().info.resourceID);

    const auto memoryless = make({.width = 64, .height = 64, .resourceOptions = NYQResourceStorageModeMemoryless});
    EXPECT_EQ(std::pair(impl(memoryless).gpuAddress(), memoryless->allocatedSize()), std::pair(0xEEEE0000ul, 0ul));
    EXPECT_FALSE(memoryless->newTextureViewWithPixelFormat(F::RGBA8));
}

TEST_F(TextureCreation, ATextureBuffersRowMayBeRoundedUpPastItsBuffer) {
    const auto buffer = device->newBufferWithLength(40);
    const NYQTextureDescriptor texels{
        .textureType = Type::TextureBuffer, .pixelFormat = F::RGBA8, .width = 10, .usage = NYQTextureUsageShaderRead};
    // Ten elements of four bytes fill the 40 bytes of the buffer. There is just one row, so its
    // length is not needed to find a second, and 48 or 256 may reach past the end. A length of 39
    // is shorter than the elements, and 2^32 would turn into the permitted 0 if it were cut to 32
    // bits.
    for (const auto& [bytesPerRow, isAllowed] :
         {std::pair(0ul, true), {40, true}, {48, true}, {256, true}, {39, false}, {uint64_t{1} << 32, false}}) {
        EXPECT_EQ(buffer->newTextureWithDescriptor(texels, 0, bytesPerRow) != nullptr, isAllowed) << bytesPerRow;
    }
}

TEST_F(TextureCreation, DescriptorsAreValidated) {
    // Each entry breaks one rule and leaves the other fields at their defaults or at values that
    // fit. A width of 8 allows the levels 8, 4, 2 and 1, so a count of five is one too many.
    const NYQTextureDescriptor invalid[] = {
        {.width = 0},
        {.width = 16385},
        {.depth = 2},
        {.arrayLength = 2},
        {.width = 8, .mipmapLevelCount = 5},
        {.textureType = Type::Cube, .width = 2},
        {.textureType = Type::Type2DMultisample, .width = 8, .mipmapLevelCount = 2, .sampleCount = 2},
        {.textureType = Type::Type2DMultisample, .width = 8, .sampleCount = 8},
        {.textureType = Type::Cube, .pixelFormat = F::YUY2_RGB},
        {.textureType = Type::Type2DArray, .pixelFormat = F::YCBCR8_422_1PLANE, .width = 64, .height = 64},
        {.textureType = Type::Type2DArray, .pixelFormat = F::RGB10_PLANE_A8_PLANE, .width = 64, .height = 64},
        {.pixelFormat = F::Invalid}};
    for (const NYQTextureDescriptor& descriptor : invalid) {
        // The condition is false only if both calls return null, which holds the layout object to
        // the same rules as the texture. The heap query has no null to give and answers with an
        // empty size. The difference of addresses prints the index of the failing case.
        EXPECT_FALSE(make(descriptor) || device->newTextureLayoutWithDescriptor(descriptor, false))
            << &descriptor - invalid;
        EXPECT_EQ(device->heapTextureSizeAndAlignWithDescriptor(descriptor), NYQSizeAndAlign());
    }
    // Shaders convert the colours of this format themselves.
    EXPECT_TRUE(make({Type::Type2DArray, F::YUY2_RGB, 64, 64, 1, 1, 1, 3}));
    // Only linear arrays can't have a second plane.
    const PaneoPlaneDescriptor tiles = PaneoImage::of(*compressedSurface(0)).plane(0);
    EXPECT_TRUE(device->newTextureWithDescriptor({Type::Type2DArray, F::RGB10_PLANE_A8_PLANE, 64, 64},
                                                 *PaneoCreate({{tiles, tiles}}), 0));

    // The recorder starts here, so the refusals above are not in it. Each refused call below logs
    // one message, and the list is in the order of the calls. The 64 x 64 texture in the middle is
    // made, and adds nothing.
    const sys::Recorder log;
    make({.width = 8, .height = 8, .sampleCount = 4});
    make({.pixelFormat = F::YCBCR8_420_2PLANE, .width = 64, .height = 64});
    make({.pixelFormat = F::YCBCR8_422_1PLANE, .width = 64, .height = 63, .usage = NYQTextureUsageRenderTarget});
    const auto texture = make({.width = 64, .height = 64});
    texture->newTextureViewWithPixelFormat(F::R32UI);
    texture->newTextureViewWithPixelFormat(F::R8);
    make({.pixelFormat = F::D32, .width = 64, .height = 64})->newTextureViewWithPixelFormat(F::RGBA8);
    // Offset 4 is no multiple of the 16 bytes to which linear memory is aligned. The surface after
    // it has 32 rows for a texture of 64, and is refused with the same text at offset 0.
    device->newBufferWithLength(MiB)->newTextureWithDescriptor({.width = 64, .height = 64}, 4, 256);
    const auto surface = PaneoCreate({.planes = {{.width = 64, .height = 32, .bytesPerRow = 256}}});
    device->newTextureWithDescriptor({.width = 64, .height = 64}, *surface, 0);
    EXPECT_THAT(
        log.messages(sys::LogLevel::Default),
        testing::ElementsAre(
            "ZQV: No texture is made, as its sampleCount does not suit the rest: Type2D, 8 x 8 x 1 RGBA8 pixels, "
            "arrayLength 1, mipmapLevelCount 1, sampleCount 4\n",
            "ZQV: No texture is made, as pixel format YCBCR8_420_2PLANE has two planes, which need a shared surface\n",
            "ZQV: No texture is made, as its size of 64 x 63 must be even for writing in pixel format "
            "YCBCR8_422_1PLANE\n",
            "ZQV: No view in pixel format R32UI is made of an unlabelled texture of 64 x 64 RGBA8 pixels: for other "
            "channels, its usage needs NYQTextureUsagePixelFormatView\n",
            "ZQV: No view in pixel format R8 is made of an unlabelled texture of 64 x 64 RGBA8 pixels, which has no "
            "such type, levels, slices or elements, or no memory\n",
            "ZQV: No view in pixel format RGBA8 is made of an unlabelled texture of 64 x 64 D32 pixels, which stores "
            "its pixels in another way\n",
            "ZQV: No texture is made, as its format or memory does not suit 64 x 64 x 1 RGBA8 pixels, "
            "arrayLength 1, mipmapLevelCount 1, bytesPerRow 256, offset 4\n",
            "ZQV: No texture is made, as its format or memory does not suit 64 x 64 x 1 RGBA8 pixels, "
            "arrayLength 1, mipmapLevelCount 1, bytesPerRow 256, offset 0\n"));
}

TEST_F(TextureCreation, OnlyAFullAutomaticHeapRefusesInSilence) {
    NYQTextureDescriptor descriptor = plainTexture(F::RGBA8, 256, 256);
    const auto full = device->newHeapWithDescriptor({64 * KiB});
    const auto placement = device->newHeapWithDescriptor({MiB, NYQHeapType::Placement});
    const auto sparse = device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse});
    const sys::Recorder log;
    // The texture needs 256 KiB and the heap has 64. A full heap that places textures itself is
    // reported by the null result alone, so the log is checked before the calls that do write to
    // it.
    EXPECT_FALSE(full->newTextureWithDescriptor(descriptor));
    EXPECT_THAT(log.messages(sys::LogLevel::Default), testing::IsEmpty());
    EXPECT_FALSE(placement->newTextureWithDescriptor(descriptor, 1));
    EXPECT_FALSE(placement->newTextureWithDescriptor(descriptor, MiB));
    EXPECT_FALSE(placement->newTextureWithDescriptor(descriptor));
    // The first call returns null, so the second is evaluated as well. That is why the list below
    // has the same message twice.
    EXPECT_FALSE(full->newTextureWithDescriptor(descriptor, 0) || sparse->newTextureWithDescriptor(descriptor, 0));
    descriptor.usage = NYQTextureUsageShaderWrite;
    EXPECT_FALSE(sparse->newTextureWithDescriptor(descriptor));
    descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
    descriptor.resourceOptions = NYQResourceStorageModeMemoryless;
    EXPECT_FALSE(make(descriptor));
    // 16384 x 16384 pixels of four bytes in 2048 slices are 2 TiB. The refusal has to name the
    // memory, and not a field of the descriptor.
    EXPECT_FALSE(make({Type::Type2DArray, F::RGBA8, 16384, 16384, 1, 1, 1, 2048}));
    EXPECT_THAT(log.messages(sys::LogLevel::Default),
                testing::ElementsAre(HasSubstr("at offset 1 of a heap with 1048576 bytes: it takes "),
                                     HasSubstr("at offset 1048576 of"), HasSubstr("a Placement heap needs an offset"),
                                     HasSubstr("only a Placement heap"), HasSubstr("only a Placement heap"),
                                     HasSubstr("takes a placementSparsePageSize and the newer queue"),
                                     HasSubstr("memory does not suit 256 x 256"), HasSubstr("no memory for 16384")));
}

TEST_F(TextureCreation, ARefusedViewIsAdvisedAUsageOnlyIfThatHelps) {
    const NYQTextureDescriptor plain{.width = 64, .height = 64};
    NYQTextureDescriptor depth = plain, always = plain, lossy = plain, lossyLevels = plain;
    depth.pixelFormat = F::D32;
    always.compressionType = NYQTextureCompressionType::Always;
    lossy.compressionFootprint = lossyLevels.compressionFootprint = Footprint::Percent75;
    lossyLevels.mipmapLevelCount = 2;
    // The pair is copied, because the loop adds a usage to its descriptor.
    for (auto [descriptor, viewFormat] : {std::pair(plain, F::R32UI),
                                          {depth, F::RGBA8},
                                          {always, F::R32UI},
                                          {lossy, F::R32UI},
                                          {lossyLevels, F::R32UI}}) {
        const sys::Recorder log;
        EXPECT_FALSE(make(descriptor)->newTextureViewWithPixelFormat(viewFormat));
        // The first message sets the expectation: if it names the usage, the same view must
        // succeed once the usage is added, and otherwise it must fail again. The answer is taken
        // before the second attempt, which may log a message of its own. If the refusal were
        // silent, at(0) would throw.
        const bool isAdvised =
            testing::Value(log.messages(sys::LogLevel::Default).at(0), HasSubstr("NYQTextureUsagePixelFormatView"));
        descriptor.usage |= NYQTextureUsagePixelFormatView;
        EXPECT_EQ(make(descriptor)->newTextureViewWithPixelFormat(viewFormat) != nullptr, isAdvised);
    }
}

TEST_F(TextureCreation, SparseTiers) {
    NYQTextureDescriptor descriptor{.width = 300, .height = 200, .sparseSurfaceDefaultValue = 3};
    descriptor.placementSparsePageSize = NYQSparsePageSize::Size64K;
    const auto tier2 = make(descriptor);
    EXPECT_EQ(impl(tier2).readDescriptor[0] >> 59, 0b11011u);
    EXPECT_EQ(PixelBytes(impl(tier2).cpuAddress(), impl(tier2).cpuAddress() + 2048), PixelBytes(2048));
    // A block of this format covers 4 x 4 pixels in eight bytes, so 64 KiB hold 8192 blocks.
    // Arranged as 128 x 64, they cover 512 x 256 pixels.
    EXPECT_EQ(device->sparseTileSizeWithTextureType(Type::Type2D, F::BC1_RGBA_UNORM, 1, NYQSparsePageSize::Size64K),
              (NYQSize{512, 256, 1}));

    descriptor.usage = NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
    const auto tier1 = make(descriptor);
    const Texture& t = impl(tier1);
    EXPECT_EQ(tier1->sparseTextureTier(), NYQTextureSparseTier::Tier1);
    EXPECT_EQ(*t.getMetadataCPUPtr(), std::byte{0x7F});
    // A Tier1 texture takes two neighbouring slots, its own and one for its residency map. The
    // upper half of the extra word holds the number of the second.
    EXPECT_EQ(t.extraWord >> 32, tier1->gpuResourceID() + 1);
    const TextureSlotContents residency = slot(t.extraWord >> 32);
    // The map has an element for each 64 x 64 pixels, so 300 x 200 need 5 x 4, stored less one as
    // 4 and 3. The pixels take 20 pages of 16384 bytes, and the map begins one page after them,
    // hence the 21 in its address.
    EXPECT_EQ(residency.read[0] >> 28, 3u << 14 | 4);
    EXPECT_EQ(residency.read[1], (t.gpuAddress() + 21 * 16384) >> 4);
    EXPECT_EQ(residency.write, core.nullTexture.writeDescriptor);
    // The texture does not fill its map: it covers 300 of 5 x 64 = 320 columns and 200 of 4 x 64 =
    // 256 rows. Both ratios are packed as floats into the slot's extra word.
    EXPECT_EQ(residency.extra, std::bit_cast<uint64_t>(std::array{300.0f / 320, 200.0f / 256}));

    // Asking for lossy compression changes nothing, since the device tells one tile size for all textures of a format.
    descriptor.compressionFootprint = Footprint::Percent75;
    // The usage is copied back from each texture because it decides the tier, and the descriptor
    // still has the one of tier1.
    for (const auto& lossless : {tier2, tier1}) {
        descriptor.usage = lossless->usage();
        const auto asked = make(descriptor);
        ASSERT_TRUE(asked);
        EXPECT_EQ(asked->compressionFootprint(), Footprint::Lossless);
        EXPECT_EQ(impl(asked).readDescriptor[0], impl(lossless).readDescriptor[0]);
        EXPECT_EQ(impl(asked).sparseTileSize, impl(lossless).sparseTileSize);
    }
    descriptor.compressionFootprint = Footprint::Lossless;

    descriptor.textureType = Type::TextureBuffer;
    descriptor.height = 1;
    const auto buffer = device->newBufferWithLength(MiB, NYQResourceStorageModePrivate, NYQSparsePageSize::Size64K);
    // The buffer's map follows its 1 MiB of data, and the texture uses the part that belongs to
    // its offset: 65536 bytes into the buffer are 16 bytes into the map. An ordinary buffer
    // refuses the same descriptor, as the last call shows.
    EXPECT_EQ(impl(buffer->newTextureWithDescriptor(descriptor, 65536, 0)).residencyTexture->gpuAddress(),
              buffer->gpuAddress() + MiB + 16);
    EXPECT_FALSE(device->newBufferWithLength(MiB)->newTextureWithDescriptor(descriptor, 0, 0));
}

TEST_F(TextureCreation, ATextureKnowsTheSizesOfItsMemory) {
    // Alignment, CPU size, GPU size, metadata, residency map, row.
    using Sizes = std::array<uint64_t, 6>;
    // What a texture does not have is listed as 0, so one array describes plain, compressed and
    // sparse textures alike. The row is also 0 where the memory is not linear.
    const auto sizesOf = [](const Ref<NYQTexture>& texture) {
        const Texture& t = impl(texture);
        return Sizes{t.getBaseAlignment(),
                     t.cpuSize,
                     t.gpuSize,
                     t.metadata ? t.metadata->plane().gpuSize : 0,
                     t.residencyTexture ? t.residencyTexture->gpuSize : 0,
                     t.getStride(0, Texture::View::CPU)};
    };
    const auto plain = plainTexture(F::RGBA8, 64, 64);
    EXPECT_EQ(sizesOf(make(plain)), (Sizes{128, 16384, 16384, 0, 0, 0}));
    // The last row counts only as far as its pixels go: 63 rows of 512 bytes, then 256 bytes for
    // 64 pixels. A buffer that ends there is large enough, though it has no room for 64 full rows.
    EXPECT_EQ(sizesOf(device->newBufferWithLength(MiB)->newTextureWithDescriptor(plain, 0, 512)),
              (Sizes{16, 63 * 512 + 256, 63 * 512 + 256, 0, 0, 512}));
    // The 16384 bytes of pixels are followed directly by eight bytes of header for each of the 16
    // tiles, without padding, so the total is 16512.
    EXPECT_EQ(sizesOf(make({.width = 64, .height = 64, .compressionType = NYQTextureCompressionType::Always})),
              (Sizes{128, 16512, 16512, 128, 0, 0}));

    NYQTextureDescriptor tier1{
        .width = 300, .height = 200, .usage = NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite};
    tier1.placementSparsePageSize = NYQSparsePageSize::Size64K;
    const Sizes sparse = sizesOf(make(tier1));
    EXPECT_EQ(sparse[0], 16384u);
    EXPECT_EQ(sparse[4], 128u);
}

TEST_F(TextureCreation, CompressedSurfacesDecideTheFootprint) {
    const std::tuple<uint32_t, Footprint, NYQTextureUsage, const char*> cases[] = {
        {2, Footprint::Percent50, 1, nullptr},
        {1, Footprint::Lossless, 0x4002, nullptr},
        {2, Footprint::Percent75, 1, "ZQV: Texture creation failed: Mismatched Paneo compression footprint."},
        {0, Footprint::Percent50, 1,
         "ZQV: Texture creation failed: Requesting lossy compression on lossless compressed Paneo."},
        {0, Footprint::Lossless, 2, "ZQV: Texture creation failed: Compression unsupported with usage flags."}};
    // A text in the table means that the texture must be refused with that text as the only log
    // message, and null means that it must be made. Asking for Lossless over a lossy surface
    // works, and the texture then reports the surface's footprint. Asking for a lossy footprint
    // works only if the surface has the same one.
    for (const auto& [stored, asked, usage, message] : cases) {
        const sys::Recorder log;
        const auto surface = compressedSurface(stored);
        const auto texture = device->newTextureWithDescriptor(
            {.width = 64, .height = 64, .usage = usage, .compressionFootprint = asked}, *surface, 0);
        ASSERT_EQ(!texture, message != nullptr);
        EXPECT_TRUE(texture ? texture->compressionFootprint() == Footprint(stored)
                            : log.messages() == std::vector<std::string>{message});
    }
    EXPECT_FALSE(device->newTextureWithDescriptor(plainTexture(F::RGBA8, 64, 64), *compressedSurface(0), 0));
    EXPECT_FALSE(device->newTextureWithDescriptor({}, *PaneoCreate({.planes = {{4, 4, 16}}, .displayTiled = true}), 0));
    // Rows of 32 bytes have room for eight pixels, but the plane is four wide, and its width is
    // what limits the texture.
    EXPECT_FALSE(device->newTextureWithDescriptor({.width = 5}, *PaneoCreate({{{4, 4, 32}}}), 0));
}

TEST_F(TextureCreation, IntegersOf10BitsAreCompressedWhereNoPassStoresThem) {
    NYQTextureDescriptor descriptor{.pixelFormat = F::RGB10_A2UI, .width = 64, .height = 64};
    EXPECT_TRUE(make(descriptor)->isCompressed());
    // Asking for compression with Always does not lift the restriction on the integer format as a
    // render target. The same descriptor with RGB10_A2 is compressed, so neither the usage nor the
    // mode alone prevents it.
    descriptor.compressionType = NYQTextureCompressionType::Always;
    descriptor.usage |= NYQTextureUsageRenderTarget;
    EXPECT_FALSE(make(descriptor)->isCompressed());
    descriptor.pixelFormat = F::RGB10_A2;
    EXPECT_TRUE(make(descriptor)->isCompressed());
}

TEST_F(TextureCreation, EachSliceOfASurfaceHasItsOwnHeaders) {
    const auto surface = compressedSurface(0, 3);
    const auto array = device->newTextureWithDescriptor(
        {.textureType = Type::Type2DArray, .width = 64, .height = 64, .arrayLength = 2}, *surface, 0, 1);
    const auto last = device->newTextureWithDescriptor({.width = 64, .height = 64}, *surface, 0, 2);
    // Pixels, gap and headers take 16384 + 640 + 128 = 17152 bytes, and the next slice starts at
    // the following multiple of 16384, which is 32768. The headers of slice 2 therefore begin at
    // 65536 + 16384 + 640.
    EXPECT_EQ(impl(last).getMetadataGPUAddress(), last->res().hardwareAddress + 2 * 32768 + 16384 + 640);
    // The array begins at slice 1 of the surface, so its slice 1 is the surface's slice 2, which
    // the other texture shows as its only one. Reading through that texture and through a view
    // uses three ways to reach the same headers, and they have to agree.
    const PixelBytes pixels = fillLevel(array, 0, 1);
    EXPECT_EQ(readLevel(last), pixels);
    EXPECT_EQ(readLevel(array->newTextureViewWithPixelFormat(F::RGBA8, Type::Type2D, {0, 1}, {1, 1})), pixels);
}

TEST_F(TextureCreation, EachPlaneOfACompressedVideoHasAHeaderForEachOfItsTiles) {
    // 256 x 256 pixels are 64 tiles of 32 x 32, each with 32 bytes of header. Chroma has half the
    // size and tiles of half the size, so again 64 tiles, but with eight bytes of header each. The
    // planes differ in footprint, tile and header size, so a value taken from the wrong plane
    // shows.
    const PaneoPlaneDescriptor luma{.width = 256,
                                    .height = 256,
                                    .addressFormat = PaneoAddressFormat::Interchange,
                                    .compressionType = PaneoCompressionType::InterchangeLossy,
                                    .compressionFootprint = 1,
                                    .tileWidth = 32,
                                    .tileHeight = 32,
                                    .bytesPerTileData = 768,
                                    .headerBytes = 64 * 32};
    PaneoPlaneDescriptor chroma = luma;
    chroma.width = chroma.height = 128;
    chroma.tileWidth = chroma.tileHeight = 16;
    chroma.compressionFootprint = 3;
    chroma.bytesPerTileData = 256;
    chroma.headerBytes = 64 * 8;
    const auto surface = PaneoCreate({{luma, chroma}});
    const auto video = device->newTextureWithDescriptor(
        {.pixelFormat = F::YCBCR8_420_2PLANE, .width = 256, .height = 256}, *surface, 0);
    ASSERT_TRUE(video && video->isCompressed());
    const TextureWords& words = impl(video).readDescriptor;
    EXPECT_EQ(std::pair(SurfaceWords::kFootprint.get(words[2]), SurfaceWords::kSecondFootprint.get(words[3])),
              std::pair(1u, 3u));
    for (const uint32_t plane : {0, 1}) {
        EXPECT_EQ(impl(video).metadata->plane(plane).cpuSize, PaneoImage::of(*surface).plane(plane).headerBytes);
        EXPECT_EQ(impl(video).interchangeTile(plane).bitsPerElement, plane == 0 ? 8 : 16);
        EXPECT_EQ(impl(video).getMetadataCPUPtr(0, 0, plane),
                  PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(*surface, plane));
    }
}

TEST_F(TextureCreation, APictureInTheMemoryOfOthersIsLeftAsItIs) {
    const NYQTextureDescriptor compressed{
        .width = 64, .height = 64, .compressionType = NYQTextureCompressionType::Always};
    const auto slices = compressedSurface(0, 2),
               handle = PaneoCreate({.properties = device->copyPaneoSharedTextureProperties(compressed)});
    const auto buffer = device->newBufferWithLength(32768);
    const auto bytesOf = [](PaneoSurface& surface) {
        return std::span(PaneoGetBaseAddressOfPlane(surface, 0), PaneoGetAllocSize(surface));
    };
    const std::span bytes(static_cast<std::byte*>(buffer->contents()), buffer->length());
    // Each entry pairs a piece of memory with the way to open it. Opening is put off into a
    // function because the memory has to be filled before the texture exists.
    const std::pair<std::span<std::byte>, std::function<Ref<NYQTexture>()>> paths[] = {
        {bytesOf(*slices), [&] { return device->newTextureWithDescriptor(compressed, *slices, 0, 1); }},
        {bytesOf(*handle), [&] { return device->newTextureWithDescriptor(compressed, *handle, 0); }},
        {bytes, [&] { return device->newTextureWithBytesNoCopy(bytes, compressed); }},
    };
    for (const auto& [memory, open] : paths) {
        SCOPED_TRACE(memory.size());
        std::ranges::fill(memory, std::byte{0x11});
        const auto texture = open();
        ASSERT_TRUE(texture && texture->isCompressed());
        // A texture with memory of its own writes headers when it is made. Here that would destroy
        // a picture that is already there, so each byte must still be 0x11, those of the headers
        // and gaps included.
        EXPECT_EQ(std::ranges::count(memory, std::byte{0x11}), std::ssize(memory));
    }
}

TEST_F(TextureCreation, AllPeersOfASharedPictureFindItCompressedOrNot) {
    const NYQTextureDescriptor descriptors[] = {
        {.width = 130, .height = 130},
        {.width = 130, .height = 130, .usage = NYQTextureUsageShaderRead | NYQTextureUsagePixelFormatView},
        {.width = 130,
         .height = 130,
         .usage = NYQTextureUsageShaderWrite,
         .compressionFootprint = Footprint::Percent75},
        {.width = 130, .height = 130, .allowGPUOptimizedContents = false}};
    for (const NYQTextureDescriptor& maker : descriptors) {
        const auto surface = PaneoCreate({.properties = device->copyPaneoSharedTextureProperties(maker)});
        for (const NYQTextureDescriptor& peer : descriptors) {
            const auto texture = device->newTextureWithDescriptor(peer, *surface, 0);
            ASSERT_TRUE(texture);
            // The maker of the surface decides, not the peer. A surface made for the first
            // descriptor is compressed for all four peers, even the one that does not allow
            // GPU-optimized contents, and a surface made for any other descriptor is compressed
            // for none. Both loops hold references into one array, so comparing addresses
            // identifies the maker.
            EXPECT_EQ(texture->isCompressed(), &maker == &descriptors[0]);
        }
    }
    // The CPU compresses what it writes only for a peer that asks for it, as this takes longer.
    const auto surface = PaneoCreate({.properties = device->copyPaneoSharedTextureProperties(descriptors[0])});
    const std::span memory(PaneoGetBaseAddressOfPlane(*surface, 0), PaneoGetAllocSize(*surface));
    const std::vector<std::byte> grey(130 * 130 * 4, std::byte{0x55});
    for (const auto type : {NYQTextureCompressionType::Default, NYQTextureCompressionType::Always}) {
        NYQTextureDescriptor peer = descriptors[0];
        peer.compressionType = type;
        // The memory is cleared in each round, so that pixels from the round before are not
        // counted. Stored raw, the picture leaves at least 130 x 130 x 4 = 67600 bytes of 0x55.
        // Compressed, an even colour leaves fewer.
        std::ranges::fill(memory, std::byte{});
        device->newTextureWithDescriptor(peer, *surface, 0)
            ->replaceRegion({{}, {130, 130, 1}}, 0, 0, grey.data(), 130 * 4, 0);
        EXPECT_EQ(std::ranges::count(memory, grey[0]) >= std::ssize(grey), type == NYQTextureCompressionType::Default);
    }
    // Earlier drivers let all peers decide by the same descriptor.
    auto properties = device->copyPaneoSharedTextureProperties(descriptors[3]);
    properties["kZQVCompressionMode"] = toUnderlying(NYQTextureCompressionType::Default);
    const auto opened = device->newTextureWithDescriptor(descriptors[3], *PaneoCreate({.properties = properties}), 0);
    EXPECT_TRUE(opened && !opened->isCompressed());
}

TEST_F(TextureCreation, ASurfaceTooSmallForItsTextureIsRefused) {
    const auto over = [&](std::vector<PaneoPlaneDescriptor> planes, F format = F::RGBA8, Type type = Type::Type2D) {
        return device->newTextureWithDescriptor({type, format, 64, 64}, *PaneoCreate({std::move(planes)}), 0);
    };
    // The plane is read back from a finished surface, so it also carries the sizes that
    // compressedSurface does not give. Below, one byte less for the headers or for the tiles has
    // to be enough for a refusal.
    const PaneoPlaneDescriptor tiles = PaneoImage::of(*compressedSurface(0)).plane(0);
    const Ref<NYQTexture> array = over({tiles}, F::RGBA8, Type::Type2DArray);
    EXPECT_EQ(impl(array).getMetadataGPUAddress(), impl(array).gpuAddress() + 16384 + 640);

    PaneoPlaneDescriptor fewHeaders = tiles, fewTiles = tiles;
    --fewHeaders.headerBytes;
    --fewTiles.dataBytes;
    EXPECT_FALSE(over({fewHeaders}));
    EXPECT_FALSE(device->newTextureWithDescriptor({Type::TextureBuffer, F::RGBA8, 64}, *PaneoCreate({{tiles}}), 0));
    EXPECT_FALSE(over({fewTiles}));
    // The surface has one plane and two slices, so plane 1 and slice 2 are the first numbers past
    // the end.
    for (const auto& [plane, slice] : {std::pair{1, 0}, {0, 2}}) {
        EXPECT_FALSE(
            device->newTextureWithDescriptor({.width = 64, .height = 64}, *compressedSurface(0, 2), plane, slice));
    }
    // 64 rows of 256 bytes need 16384 bytes, and the plane has 16000.
    EXPECT_FALSE(over({{.width = 64, .height = 64, .bytesPerRow = 256, .dataBytes = 16000}}));
    EXPECT_TRUE(over({{64, 64, 256}, {64, 64, 64}}, F::D32FS8_2PLANE));
    EXPECT_FALSE(over({{64, 64, 256}, {64, 32, 64}}, F::D32FS8_2PLANE));
    EXPECT_TRUE(over({{64, 64, 64}, {32, 32, 64}}, F::YCBCR8_420_2PLANE));
    // For 64 x 64 pixels of luma, chroma needs 32 rows of 32 pixels with two bytes each. The first
    // of these planes has too few rows, the second has rows of 32 bytes instead of 64, and the
    // third has a longer row than a descriptor can name.
    for (const PaneoPlaneDescriptor& chroma : {PaneoPlaneDescriptor{32, 16, 64}, {32, 32, 32}, {32, 32, MiB + 16}}) {
        EXPECT_FALSE(over({{64, 64, 64}, chroma}, F::YCBCR8_420_2PLANE));
    }
    EXPECT_FALSE(PaneoCreate({{{.tileWidth = 256}}}));
    // Two sizes of 2^63 add up to 2^64, which is 0 in 64 bits, and 17 slices of 2^60 bytes wrap
    // around to 2^60. The sums would look smaller than they are, so such surfaces must not be made
    // at all.
    EXPECT_FALSE(PaneoCreate({{{.width = 4, .height = 4, .dataBytes = bit(63), .headerGap = bit(63)}}}));
    EXPECT_FALSE(PaneoCreate({.planes = {{.width = 4, .height = 4, .dataBytes = bit(60)}}, .sliceCount = 17}));

    // These headers would lie among the pixels.
    PaneoPlaneDescriptor twiddled = fewTiles;
    twiddled.addressFormat = PaneoAddressFormat::Twiddled;
    twiddled.headerGap = 0;
    EXPECT_FALSE(over({twiddled, tiles}));
}

TEST_F(TextureCreation, AVideoTextureShowsBothPlanesThroughTheMatrixOfItsDescriptor) {
    const auto surface = PaneoCreate({{{64, 64, 64}, {32, 32, 96}}});
    NYQTextureDescriptor descriptor{.pixelFormat = F::YCBCR8_420_2PLANE, .width = 64, .height = 64};
    std::set<uint64_t> conversions;
    for (uint32_t matrix = 1; matrix <= 10; ++matrix) {
        descriptor.colorSpaceConversionMatrix = NYQColorSpaceConversionMatrix(matrix);
        const auto texture = device->newTextureWithDescriptor(descriptor, *surface, 0);
        EXPECT_EQ(texture->colorSpaceConversionMatrix(), descriptor.colorSpaceConversionMatrix);
        const TextureWords& words = impl(texture).readDescriptor;
        // A set keeps equal values once. If two of the ten matrices led to the same conversion,
        // fewer than ten entries would be left at the end.
        conversions.insert(SurfaceWords::kColorSpace.get(words[3]));
        // The stride is stored in units and less one, so it is turned back into bytes here. Chroma
        // rows have 96 bytes and luma rows 64, which tells the two planes apart.
        EXPECT_EQ((SurfaceWords::kSecondStride.get(words[2]) + 1) * kLinearStrideUnit, 96u);
    }
    EXPECT_EQ(conversions.size(), 10u);

    // Chroma lies in six places, of which rows of full height tell only the columns apart.
    for (const auto& [format, chromaRows, places] :
         {std::tuple(F::YCBCR8_420_2PLANE, 32u, 6u), {F::YCBCR8_422_2PLANE, 64, 2}}) {
        descriptor.pixelFormat = format;
        std::set<uint64_t> found;
        for (uint8_t location = 1; location <= 6; ++location) {
            const auto sited = PaneoCreate({.planes = {{64, 64, 64}, {32, chromaRows, 96}},
                                            .attachments = PaneoBulkAttachments{.chromaLocation = location}});
            // The value is read from the finished words, so equal places fall together in the set.
            // All six locations stay apart when chroma has half the rows, and two values remain
            // when it has as many rows as luma.
            found.insert(SurfaceWords::kChromaSiting.get(
                impl(device->newTextureWithDescriptor(descriptor, *sited, 0)).readDescriptor[3]));
        }
        EXPECT_EQ(found.size(), places);
    }
}

TEST_F(TextureCreation, ATurnedTextureIsReadAsWideAsItIsHigh) {
    auto descriptor = plainTexture(F::RGBA8, 64, 32);
    descriptor.rotation = NYQTextureRotation::Rotate90;
    // A quarter turn swaps the sides: a texture of 64 x 32 is read as 32 wide, and the field holds
    // 32 less one.
    EXPECT_EQ(ImageReadState::kWidth.get(impl(make(descriptor)).readDescriptor[0]), 31u);
}

TEST_F(TextureCreation, PackedStencilHeadersFollowTheirPixelsInMemory) {
    PaneoPlaneDescriptor depth{130, 130, 0, PaneoAddressFormat::Twiddled, PaneoCompressionType::GPU};
    depth.headerBytes = 2048;
    PaneoPlaneDescriptor stencil = depth;
    // The sizes are set after the copy, as the planes differ in them. Depth has four bytes a
    // pixel, so a tile of 16384 bytes spans 64 x 64, and 130 pixels need 3 x 3 tiles. Stencil has
    // one byte, its tile spans 128 x 128, and 2 x 2 are enough.
    depth.dataBytes = 9 * 16384;
    stencil.dataBytes = 4 * 16384;
    const auto surface = PaneoCreate({{depth, stencil}});
    const auto texture = device->newTextureWithDescriptor({Type::Type2D, F::D32FS8_2PLANE, 130, 130}, *surface, 0);
    ASSERT_TRUE(texture);
    EXPECT_EQ(impl(texture->newTextureViewWithPixelFormat(F::S8OfD32FS8)).getMetadataCPUPtr(),
              PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(*surface, 1));
}

TEST_F(TextureCreation, LayoutObjectPreparesMemoryForOtherPaths) {
    const auto blocks = plainTexture(F::BC1_RGBA_UNORM, 100, 60, true);
    const auto layout = device->newTextureLayoutWithDescriptor(blocks, true);
    EXPECT_EQ(layout->copyGranularity(), (NYQSize{4, 4, 1}));
    const auto buffer = device->newBufferWithLength(128 + layout->size());
    std::byte* memory = static_cast<std::byte*>(buffer->contents()) + 128;
    // Level 1 is 50 x 30 pixels, which are 13 x 8 blocks of eight bytes. The eight bytes in front
    // are there to be skipped by the source offset of the copy, and the comparison further down
    // leaves them out too.
    const PixelBytes data = randomPixelBytes(8 + 13 * 8 * 8);
    layout->initializeTextureMemory(memory);
    layout->copyFromLinearBytes(data.data(), 8, 13 * 8, 0, memory, 0, 1, {{}, {50, 30, 1}});
    // The buffer refuses a texture over this memory until finalizeTextureMemory has run, and the
    // same call succeeds afterwards. The order is therefore to initialize, copy, finalize, and
    // only then open the memory by another path.
    EXPECT_FALSE(buffer->newTextureWithDescriptor(blocks, 128, 0));
    layout->finalizeTextureMemory(memory);
    EXPECT_EQ(readLevel(buffer->newTextureWithDescriptor(blocks, 128, 0), 1), PixelBytes(data.begin() + 8, data.end()));
    // This offset is a multiple of 128 that lies 128 bytes below 2^64. Adding the texture's size
    // would wrap around to a small number, and the end would seem to be inside the buffer.
    EXPECT_FALSE(buffer->newTextureWithDescriptor(blocks, ~uint64_t{127}, 0));

    const NYQTextureDescriptor compressed{.width = 64,
                                          .height = 64,
                                          .usage = NYQTextureUsageShaderWrite,
                                          .compressionType = NYQTextureCompressionType::Always};
    // A texture over a buffer shows the picture that is there, and starts afresh over other bytes.
    const auto overBuffer = device->newTextureLayoutWithDescriptor(compressed, true);
    const auto held = device->newBufferWithLength(overBuffer->size());
    PixelBytes picture(64 * 64 * 4);
    for (size_t index = 0; index < picture.size(); ++index) {
        picture[index] = std::byte(index / 100);  // noise would be stored raw
    }
    overBuffer->initializeTextureMemory(held->contents());
    overBuffer->copyFromLinearBytes(picture.data(), 0, 256, 0, held->contents(), 0, 0, {{}, {64, 64, 1}});
    overBuffer->finalizeTextureMemory(held->contents());
    EXPECT_EQ(readLevel(held->newTextureWithDescriptor(compressed, 0, 0)), picture);
    // This overwrites the finished picture together with its headers. A texture made over the
    // buffer now has to show the bytes as they are, so each one reads as 0x11.
    std::memset(held->contents(), 0x11, held->length());
    EXPECT_EQ(readLevel(held->newTextureWithDescriptor(compressed, 0, 0)), PixelBytes(picture.size(), std::byte{0x11}));
    const auto compressedLayout = device->newTextureLayoutWithDescriptor(compressed, false);
    const auto surface = PaneoCreate({.properties = device->copyPaneoSharedTextureProperties(compressed)});
    compressedLayout->initializeTextureMemory(PaneoGetBaseAddressOfPlane(*surface, 0));
    // Initializing through the layout object writes the same 0x7F headers as a fresh texture gets,
    // here eight bytes for each of 16 tiles. The count covers the whole allocation, so nothing
    // else may be filled with them.
    EXPECT_EQ(std::count(PaneoGetBaseAddressOfPlane(*surface, 0),
                         PaneoGetBaseAddressOfPlane(*surface, 0) + PaneoGetAllocSize(*surface), std::byte{0x7F}),
              128);
    // Its maker has settled whether it is compressed.
    const auto opened =
        device->newTextureWithDescriptor({.width = 64, .height = 64, .usage = NYQTextureUsageShaderWrite}, *surface, 0);
    EXPECT_TRUE(opened->isCompressed());
    const PixelBytes pixels = fillLevel(opened);
    PixelBytes back(pixels.size());
    // The layout object reads what the texture wrote, straight from the surface's memory. The two
    // have to agree on the order of the tiles and on the compression for the pixels to come back.
    compressedLayout->copyFromTextureMemory(PaneoGetBaseAddressOfPlane(*surface, 0), 0, 0, {{}, {64, 64, 1}},
                                            back.data(), 0, 256, 0);
    EXPECT_EQ(back, pixels);
    EXPECT_FALSE(device->newTextureWithDescriptor({.width = 64, .height = 65}, *surface, 0));
}

TEST_F(TextureCreation, ATextureHasMemoryForItsPixelsOrIsRefused) {
    using enum NYQTextureCompressionFootprint;
    const auto buffer = device->newBufferWithLength(64 * MiB);
    const auto heap = device->newHeapWithDescriptor({MiB});
    // Rows of 320 bytes give each of the 64 pixels five bytes, which is enough for the formats
    // below. Rows of 64 bytes leave one byte a pixel, and have to be refused.
    const auto surface = PaneoCreate({{{64, 64, 320}}}), shortRows = PaneoCreate({{{64, 64, 64}}});
    const auto packed = [](F format, auto footprint) {
        return NYQTextureDescriptor{
            .pixelFormat = format, .width = 64, .height = 64, .compressionFootprint = footprint};
    };
    // Elements that are not whole bytes are stored only in interchange tiles and in surfaces.
    for (const uint32_t code : {588, 589, 630, 631, 632, 633, 634, 635, 636, 643, 645}) {
        SCOPED_TRACE(code);
        const auto plain = packed(F(code), Lossless);
        EXPECT_FALSE(make(plain));
        EXPECT_FALSE(heap->newTextureWithDescriptor(plain));
        EXPECT_FALSE(buffer->newTextureWithDescriptor(plain, 0, 16));
        EXPECT_FALSE(device->newTextureLayoutWithDescriptor(plain, false));
        EXPECT_TRUE(device->newTextureWithDescriptor(plain, *surface, 0));
        EXPECT_FALSE(device->newTextureWithDescriptor(plain, *shortRows, 0));
        // With a lossy footprint the formats from 630 on can be made without a surface. For 588
        // and 589 even that is refused.
        EXPECT_EQ(make(packed(F(code), Percent75)) != nullptr, code >= 630);
    }
    // The longest row that a descriptor can name.
    EXPECT_TRUE(buffer->newTextureWithDescriptor(plainTexture(F::RGBA8, 64, 4), 0, MiB));
    EXPECT_FALSE(buffer->newTextureWithDescriptor(plainTexture(F::RGBA8, 64, 4), 0, MiB + 16));
    EXPECT_FALSE(
        device->newTextureWithDescriptor(plainTexture(F::RGBA8, 64, 4), *PaneoCreate({{{64, 4, 2 * MiB}}}), 0));

    // The pages of a sparse texture's blocks are found through its first level alone.
    auto blocks = plainTexture(F::ASTC4x4RGBA, 1024, 1024, true);
    blocks.placementSparsePageSize = NYQSparsePageSize::Size16K;
    const auto sparse = make(blocks);
    EXPECT_TRUE(sparse->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, 0, 0));
    EXPECT_FALSE(sparse->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, 1, 0));
    // Level 0 of this view is level 1 of the texture. The refusal must go by the level in the
    // texture, or the view would be a way around the rule.
    const auto lower = sparse->newTextureViewWithPixelFormat(F::ASTC4x4RGBA, Type::Type2D, {1, 2}, {0, 1});
    EXPECT_FALSE(lower->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, 0, 0));
}

TEST_F(TextureCreation, EveryPathFailsCleanly) {
    const auto large = plainTexture(F::RGBA8, 64, 64);
    auto tier2 = large, tier1 = large;
    tier2.placementSparsePageSize = tier1.placementSparsePageSize = NYQSparsePageSize::Size16K;
    tier1.usage = NYQTextureUsageShaderWrite;
    const auto heap = device->newHeapWithDescriptor({MiB}),
               sparseHeap = device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse});
    const auto buffer = device->newBufferWithLength(MiB);
    const auto surface = PaneoCreate({{{64, 64, 256}}}),
               handle = PaneoCreate({.properties = device->copyPaneoSharedTextureProperties(large)});
    const auto parent = make(plainTexture(F::ASTC4x4RGBA, 64, 64));
    const std::span bytes(static_cast<std::byte*>(buffer->contents()), 16384);
    int released = 0;
    const std::function<Ref<NYQTexture>()> paths[] = {
        [&] { return make(large); },
        [&] { return make(plainTexture(F::R8, 4, 4)); },
        [&] { return make(tier1); },
        [&] { return make(tier2); },
        [&] { return heap->newTextureWithDescriptor(large); },
        [&] { return sparseHeap->newTextureWithDescriptor(large); },
        [&] { return buffer->newTextureWithDescriptor(large, 16, 256); },
        [&] { return device->newTextureWithDescriptor(large, *surface, 0); },
        [&] { return device->newTextureWithDescriptor(large, *handle, 0); },
        [&] { return device->newTextureWithBytesNoCopy(bytes, large, [&](void*, uint64_t) { ++released; }); },
        [&] { return parent->newTextureViewWithPixelFormat(F::ASTC4x4RGBA_LP); },
        [&] { return parent->newCompressedTextureViewWithPixelFormat(F::RGBA32UI, Type::Type2D, 0, 0); },
    };
    // These are the things that a failed creation could keep: a slot, memory, space in the heap,
    // or a reference to the surface, the handle or the parent.
    const auto holdings = [&] {
        return std::tuple(slotsInUse(), device->currentAllocatedSize(), heap->usedSize(), surface->retainCount(),
                          handle->retainCount(), parent->retainCount());
    };
    sys::FaultTrigger& resources = travikControl().fault(TravikFailure::Resource);
    for (const auto& path : paths) {
        SCOPED_TRACE(&path - paths);
        // Each path succeeds once before anything is counted, and its texture is dropped at once.
        // What the device keeps after a first texture is then part of both counts, and any
        // difference comes from the failed call. The trigger is disarmed before the second count,
        // and so that the next path can succeed first.
        ASSERT_TRUE(path());
        const auto before = holdings();
        resources.failAlways();
        EXPECT_FALSE(path());
        resources.disarm();
        EXPECT_EQ(holdings(), before);
    }
    // The one release comes from the texture that was made and dropped. A creation that fails must
    // not call the function, as the caller got no texture and still has the bytes.
    EXPECT_EQ(released, 1);
    EXPECT_FALSE(device->newTextureWithBytesNoCopy(bytes.first(16383), large));
    travikControl().fault(TravikFailure::SubAllocation).failAlways();
    // A texture this small can share an allocation with others. When taking a part of one fails,
    // it must still be made.
    EXPECT_TRUE(paths[1]());
}

TEST_F(TextureCreation, IsAnnouncedToTraces) {
    const SignpostRecorder signposts;
    std::vector<TravikTraceEvent> events;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) { events.push_back(event); };
    // The trace word is set only while the texture is made, so the kernel event below belongs to
    // the creation. Signposts do not depend on it: two of the three expected ones come after it is
    // back at 0.
    globalGPUCommPage.traceWord = 1;
    auto texture =
        make({.pixelFormat = F::BGRA8, .width = 256, .height = 128, .resourceOptions = NYQResourceStorageModePrivate});
    globalGPUCommPage.traceWord = 0;
    const uint64_t packed = 80 | 2 << 12 | 1 << 16 | 2 << 24 | bit(35) | bit(43);
    // Width and height are stored less one, as 255 and 127, with the height from bit 16 up.
    EXPECT_THAT(events,
                testing::Contains(TravikTraceEvent{128, 96, {texture->res().globalID, 255 | 127 << 16, packed, 0x80}}));
    texture->emitResourceInfoTraceEvent();
    // Dropping the only reference ends the texture and gives the Destroy signpost, so it has to
    // happen before the signposts are collected.
    texture.reset();
    const auto seen = signposts.signposts("Nyxel Texture Resource");
    ASSERT_EQ(seen.size(), 3u);
    EXPECT_THAT(seen[0].message,
                testing::AllOf(HasSubstr("TexInfoPacked1=" + std::to_string(packed)), HasSubstr("Action=Create")));
    EXPECT_THAT(seen[1].message + seen[2].message, testing::ContainsRegex("Action=Echo.*Action=Destroy"));

    const auto line = device->newBufferWithLength(MiB)->newTextureWithDescriptor(
        {.textureType = Type::TextureBuffer, .width = 100000, .usage = NYQTextureUsageCompressedWrite}, 0, 0);
    const TextureInfoEmission info = assembleTextureInfoEmission(impl(line), 0, true, false);
    // A texture buffer reports its number of elements as it is, 100000 and not one less. That is
    // more than would fit below bit 16, where the texture above has its width.
    EXPECT_EQ(std::pair(info.dimension, info.packed2), std::pair(100000ul, bit(29) | bit(9) | bit(5) | bit(3)));
}

TEST(TextureTelemetry, AnApplicationsTexturesAreCounted) {
    // The bundle and the clock are state of the whole process. In a child they can be changed
    // without an effect on other tests, and the changes come before the device is made.
    test::runInChildProcess([] {
        const sys::ManualClock clock;
        sys::host().mainBundle = {"/Applications/Game", "org.example.game"};
        const Ref<ZQVDeviceBase> device = newTestDevice();
        const ZQVATelemetry& telemetry = Device::of(*device).telemetry;
        for (const auto& [format, key] : {std::pair{F::RGB8, "3x8UN"},
                                          {F::RG16F, "2x16F"},
                                          {F::BC1_RGBA_UNORM, "BC1"},
                                          {F::BC7_RGBA_UNORM, "BC7"},
                                          {F::D32FS8_2PLANE, "D32FS8"},
                                          {F::ASTC8x5RGBA_LP, "ASTC8x5"}}) {
            device->newTextureWithDescriptor(plainTexture(format, 16, 16));
            // The position of the key in the table is the index of its counter. The count must be
            // exactly 1, so no two of these formats may fall into one class. Variants share one:
            // ASTC8x5RGBA_LP is counted under ASTC8x5.
            EXPECT_EQ(telemetry.formatCount(std::ranges::find(kFormatClassKeys, key) - kFormatClassKeys.begin()), 1u);
        }
        device->newTextureWithDescriptor({.textureType = Type::Type2DMultisample,
                                          .sampleCount = 4,
                                          .usage = NYQTextureUsageRenderTarget | NYQTextureUsageCompressedWrite,
                                          .compressionFootprint = Footprint::Percent50});
        using enum Usage;
        // These are the features used by any of the seven textures together. The type, the usage
        // and the storage mode each add their own entries.
        EXPECT_EQ(telemetry.usage().words,
                  (UsageWords{Unreported, Texture2D, Texture2DMultisample, TextureDepthStencil, TextureUsageShaderRead,
                              TextureUsageRenderTarget, DisableTextureCompression, StorageModeShared}
                       .words));
        // The six textures of the loop are uncompressed. The multisample one is counted twice, as
        // lossy and as having four samples.
        EXPECT_EQ(
            std::tuple(telemetry.value(Counter::TextureCompressionUncompressed),
                       telemetry.value(Counter::TextureCompressionLossy), telemetry.value(Counter::TextureMSAA4x)),
            std::tuple(6, 1, 1));
    });
}

TEST_F(TextureCreation, AnArrayOverASurfaceHasItsLayersWhereTheSurfaceHasItsSlices) {
    // The surface's slices begin on pages, so 60 rows of 256 bytes are followed by a gap.
    const auto surface = PaneoCreate({.planes = {{64, 60, 256}}, .sliceCount = 3});
    const auto texture = device->newTextureWithDescriptor(
        {.textureType = NYQTextureType::Type2DArray, .width = 64, .height = 60, .arrayLength = 3}, *surface, 0);
    // The rows of a slice take 60 x 256 = 15360 bytes, while the slices are 16384 apart. The
    // expected step is taken from the addresses, since one computed from the rows would be 1024
    // bytes short for the second layer. Both the read and the write words must hold it, in units
    // and less one.
    const uint64_t toNext = impl(texture).getGPUVirtualAddress(1) - impl(texture).gpuAddress();
    for (const TextureWords& words : {impl(texture).readDescriptor, impl(texture).writeDescriptor}) {
        EXPECT_EQ((SurfaceWords::kLinearLayerStride.get(words[2]) + 1) * kLevelAlignment, toNext);
    }
}

TEST_F(TextureCreation, ATextureWithShorterRowsThanItsSurfaceIsNotClearedByMacroblocks) {
    // The texture is 64 pixels wide in both rounds. Over the surface of 128 it covers half of each
    // row of tiles, so its tiles are not one run of memory, and planFastClear must return no plan.
    for (const uint32_t width : {64u, 128u}) {
        const auto surface = PaneoCreate({{{.width = width,
                                            .height = 64,
                                            .addressFormat = PaneoAddressFormat::Interchange,
                                            .compressionType = PaneoCompressionType::Interchange,
                                            .bytesPerTileData = 1024,
                                            .headerBytes = 4096}}});
        const auto texture = device->newTextureWithDescriptor({.width = 64, .height = 64}, *surface, 0);
        EXPECT_EQ(impl(texture).planFastClear(0, 0).has_value(), width == 64);
    }
}

}  // namespace
}  // namespace ZQV
