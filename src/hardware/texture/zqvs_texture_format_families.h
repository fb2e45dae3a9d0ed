// One record for each group of pixel formats that differ only in component type and transfer function.
#pragma once

#include <algorithm>

#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV::format_families {

using H = HardwareFormat;
using C = CodecClass;
using I = InterchangeFamily;
using S = FormatSwizzle;
using Subsampling = eZQVTextureFormatYUVType;

/// `read` says which stored channel a shader gets as red, green, blue and alpha: R means the first stored channel, G
/// the second and so on. `write` says which of the shader's channels goes into each stored channel. So a format that
/// stores alpha first has kGBAR for `read` and kARGB for `write`.
struct Channels {
    uint8_t count;
    eZQVTextureFormatSwizzle read;
    eZQVTextureFormatSwizzle write;
};

// The one stored channel is alpha, so a read gives 0, 0, 0 and the stored value. A write must take
// the shader's alpha for the first stored channel, hence A at the front of the write swizzle.
constexpr Channels kAlpha{1, S::k000R, S::kARRR};
constexpr Channels kR{1, S::kR001, S::kRRRR};
constexpr Channels kRG{2, S::kRG01, S::kRGRR};
constexpr Channels kRGB{3, S::kRGB1, S::kRGBR};
constexpr Channels kBGR{3, S::kBGR1, S::kBGRR};
// Reads like kRGB, with alpha fixed at one, but its write swizzle keeps A in the fourth position
// where kRGB repeats R.
constexpr Channels kYCbCr{3, S::kRGB1, S::kRGBA};
constexpr Channels kRGBA{4, S::kRGBA, S::kRGBA};
constexpr Channels kBGRA{4, S::kBGRA, S::kBGRA};
constexpr Channels kABGR{4, S::kABGR, S::kABGR};
// The swizzles of kBGRA and kABGR undo themselves, so they serve for both directions. Moving alpha
// to the front is a rotation, whose inverse is a different swizzle, so `read` and `write` must
// differ here.
constexpr Channels kARGB{4, S::kGBAR, S::kARGB};

// Builds a single-plane record with one hardware code for reading and writing. What isn't passed
// keeps its default: Unorm component types, linear gamma, block size 1 x 1, no usage flags and no
// traits. Pass 0 for `bytes` if a pixel doesn't fill whole bytes.
constexpr TextureFormat plain(H code, uint8_t bytes, Channels channels, C codec = C::None, I tiles = I::BySize) {
    return {.readFormat = code,
            .writeFormat = code,
            .componentCount = channels.count,
            .bytesPerPixel = bytes,
            .bytesPerBlock = {bytes},
            .codecClass = codec,
            .interchangeFamily = tiles,
            .readSwizzle = channels.read,
            .writeSwizzle = channels.write};
}

// Stores alpha through the ordinary R8 code, so the swizzles and preEmitSwizzle are what set it
// apart from kR8. It also stays in the BySize family, whereas kR8 has a family of its own.
constexpr TextureFormat alphaOnly() {
    constexpr uint8_t kPreEmitA000 = 6;
    TextureFormat format = plain(H::R8, 1, kAlpha, C::R8);
    format.preEmitSwizzle = kPreEmitA000;
    return format;
}

// Here `bytes` is the size of a whole compressed block, not of a pixel. The codec class stays None
// and the family BySize.
constexpr TextureFormat block(H code, uint8_t bytes, Channels channels, BlockSize size = {4, 4}, uint32_t traits = 0) {
    TextureFormat format = plain(code, bytes, channels);
    // The size must be listed in kTextureBlockSizes, as the index is its position there: 4 x 4
    // gives 2. An unlisted size would give 17, one past the last entry. Index 0 is the 1 x 1 entry
    // and marks a format as not block compressed.
    format.blockSizeIndex = uint8_t(std::ranges::find(kTextureBlockSizes, size) - kTextureBlockSizes.begin());
    format.traits = traits;
    return format;
}

// Both block sizes take 8 bytes, so 8 x 4 pixels come to 2 bits per pixel and 4 x 4 to 4 bits. The
// read swizzle comes from `channels`, but the write swizzle is kGBAR whatever is passed.
constexpr TextureFormat pvrtc(H code, BlockSize size, Channels channels) {
    return block(code, 8, {channels.count, channels.read, S::kGBAR}, size, TextureFormat::kPVRTC);
}

constexpr TextureFormat astc(uint32_t width, uint32_t height) {
    // The position in this list is the offset from ASTC4x4, so the order must not change. It
    // differs from kTextureBlockSizes: 8 x 8 is entry 7 here, giving code 96 + 7 = 103, but entry
    // 10 there. A size must be in both lists.
    constexpr std::array<BlockSize, 16> kByCode{{{4, 4},
                                                 {5, 4},
                                                 {5, 5},
                                                 {6, 5},
                                                 {6, 6},
                                                 {8, 5},
                                                 {8, 6},
                                                 {8, 8},
                                                 {10, 5},
                                                 {10, 6},
                                                 {10, 8},
                                                 {10, 10},
                                                 {12, 10},
                                                 {12, 12},
                                                 {4, 2},
                                                 {8, 4}}};
    const BlockSize size{width, height};
    const H code = H(uint8_t(H::ASTC4x4) + (std::ranges::find(kByCode, size) - kByCode.begin()));
    return block(code, 16, kRGBA, size, TextureFormat::kASTC);
}

// Turns a colour record into a depth or stencil one. A stencil-only format passes
// DepthFormat::None with `stencil` set.
constexpr TextureFormat depthStencil(TextureFormat format, DepthFormat depth, bool stencil) {
    format.storageClass = TextureFormat::kDepthStencilStorageClass;
    format.depthFormat = depth;
    // This assignment replaces the flags, so mipmap class bits set earlier on the record would be
    // lost.
    format.usageFlags =
        (depth != DepthFormat::None ? TextureFormat::kDepth : 0) | (stencil ? TextureFormat::kStencil : 0);
    return format;
}

// Adds a second plane with one byte per pixel, while bytesPerPixel goes on describing plane 0.
// Whether the plane counts as stencil or as colour follows from depthFormat: see hasStencilPlane()
// and hasSecondColorPlane(). The given traits replace those of the record.
constexpr TextureFormat withBytePlane(TextureFormat format, uint32_t traits = 0) {
    format.planeCount = 2;
    format.bytesPerBlock[1] = 1;
    format.traits = traits;
    return format;
}

constexpr Subsampling k420 = Subsampling::YUV420;
constexpr Subsampling k422 = Subsampling::YUV422;
constexpr Subsampling k444 = Subsampling::YUV444;

// Marks a record as having a YCbCr memory layout. With the default subsampling it has the kYUV
// trait but yuvType None, as in kYUY2. Earlier traits are overwritten, so add others afterwards.
constexpr TextureFormat video(TextureFormat format, Subsampling subsampling = Subsampling::None) {
    format.yuvType = subsampling;
    format.traits = TextureFormat::kYUV;
    return format;
}

constexpr TextureFormat planar(TextureFormat family, Subsampling subsampling) {
    // The family's code is the one for 4:2:0, and the enumerators run from YUV444 = 1 to YUV420 =
    // 3. For Planar8 this gives 66 for 4:2:0, 67 for 4:2:2 and 68 for 4:4:4. Subsampling::None
    // must not be passed: it would give 69, which is YCbCrA8.
    family.readFormat = family.writeFormat = H(uint8_t(family.readFormat) + uint8_t(k420) - uint8_t(subsampling));
    family.planeCount = 2;
    return video(family, subsampling);
}

constexpr TextureFormat kA8 = alphaOnly();
constexpr TextureFormat kR8 = plain(H::R8, 1, kR, C::R8, I::R8);
constexpr TextureFormat kR16 = plain(H::R16, 2, kR, C::R16, I::R16);
// Differs from kR16 only in staying out of the R16 interchange family.
constexpr TextureFormat kR16Brain = plain(H::R16, 2, kR, C::R16);
constexpr TextureFormat kRG8 = plain(H::RG8, 2, kRG, C::RG8);
// Blue is in the lowest bits and so is the first stored channel. Red is therefore read from the
// third, which is why this uses kBGR.
constexpr TextureFormat kRGB565 = plain(H::RGB565, 2, kBGR, C::RGB565);
// CodecClass names channels from the lowest bits up, and HardwareFormat from the highest bits down. So the two names of
// a format can differ.
constexpr TextureFormat kRGB5A1 = plain(H::RGB5A1, 2, kABGR, C::A1RGB5);
constexpr TextureFormat kA1RGB5 = plain(H::A1RGB5, 2, kBGRA, C::RGB5A1);
constexpr TextureFormat kRGBA4 = plain(H::RGBA4, 2, kABGR, C::RGBA4);
// Shares its hardware code and codec class with kRGBA4, so the swizzles alone tell the two apart.
constexpr TextureFormat kBGRA4 = plain(H::RGBA4, 2, kARGB, C::RGBA4);
constexpr TextureFormat kR32 = plain(H::R32, 4, kR, C::R32);
constexpr TextureFormat kRG16 = plain(H::RG16, 4, kRG, C::RG16);
// Takes four bytes although it has three channels. Reads ignore the fourth byte and return one for
// alpha, and writes fill it with red.
constexpr TextureFormat kRGB8 = plain(H::RGBA8, 4, kRGB, C::RGBA8);
constexpr TextureFormat kRGBA8 = plain(H::RGBA8, 4, kRGBA, C::RGBA8);
constexpr TextureFormat kBGRA8 = plain(H::RGBA8, 4, kBGRA, C::RGBA8);
constexpr TextureFormat kARGB8 = plain(H::RGBA8, 4, kARGB, C::RGBA8);
constexpr TextureFormat kRGB10A2 = plain(H::RGB10A2, 4, kRGBA, C::RGB10A2, I::RGB10A2);
constexpr TextureFormat kBGR10A2 = plain(H::RGB10A2, 4, kBGRA, C::RGB10A2, I::RGB10A2);
constexpr TextureFormat kBGR10 = plain(H::RGB10A2, 4, kBGR, C::RGB10A2, I::RGB10A2);
constexpr TextureFormat kR11G11B10 = plain(H::R11G11B10, 4, kRGB, C::RG11B10);
constexpr TextureFormat kRGB9E5 = plain(H::RGB9E5, 4, kRGB, C::RGB9E5);
constexpr TextureFormat kRG32 = plain(H::RG32, 8, kRG, C::RG32);
constexpr TextureFormat kRGBX16 = plain(H::RGBA16, 8, kRGB, C::RGBA16);
constexpr TextureFormat kRGBA16 = plain(H::RGBA16, 8, kRGBA, C::RGBA16);
constexpr TextureFormat kRGBX32 = plain(H::RGBA32, 16, kRGB, C::RGBA32);
constexpr TextureFormat kRGBA32 = plain(H::RGBA32, 16, kRGBA, C::RGBA32);

constexpr TextureFormat kBC1 = block(H::BC1, 8, kRGBA);
constexpr TextureFormat kBC2 = block(H::BC2, 16, kRGBA);
constexpr TextureFormat kBC3 = block(H::BC3, 16, kRGBA);
constexpr TextureFormat kBC4 = block(H::BC4, 8, kR);
constexpr TextureFormat kBC5 = block(H::BC5, 16, kRG);
constexpr TextureFormat kBC6Signed = block(H::BC6Signed, 16, kRGB);
constexpr TextureFormat kBC6Unsigned = block(H::BC6Unsigned, 16, kRGB);
constexpr TextureFormat kBC7 = block(H::BC7, 16, kRGBA);
constexpr TextureFormat kPVRTC2RGB = pvrtc(H::PVRTC2, {8, 4}, kRGB);
constexpr TextureFormat kPVRTC4RGB = pvrtc(H::PVRTC4, {4, 4}, kRGB);
constexpr TextureFormat kPVRTC2RGBA = pvrtc(H::PVRTC2, {8, 4}, kRGBA);
constexpr TextureFormat kPVRTC4RGBA = pvrtc(H::PVRTC4, {4, 4}, kRGBA);
constexpr TextureFormat kR11EAC = block(H::R11EAC, 8, kR);
constexpr TextureFormat kRG11EAC = block(H::RG11EAC, 16, kRG);
constexpr TextureFormat kETC2RGBA8 = block(H::ETC2RGBA8, 16, kRGBA);
constexpr TextureFormat kETC2RGB8 = block(H::ETC2RGB8, 8, kRGB);
constexpr TextureFormat kETC2RGB8A1 = block(H::ETC2RGB8A1, 8, kRGBA);

// Depth is read into red, green and blue alike, with alpha one. Stencil in kS8 uses kR instead and
// appears in red alone.
constexpr TextureFormat kD16 =
    depthStencil(plain(H::R16, 2, {1, S::kRRR1, S::kRRRR}, C::R16), DepthFormat::Unorm16, false);
constexpr TextureFormat kD32 =
    depthStencil(plain(H::R32, 4, {1, S::kRRR1, S::kRRRR}, C::R32), DepthFormat::Float32, false);
constexpr TextureFormat kS8 = depthStencil(plain(H::R8, 1, kR, C::R8), DepthFormat::None, true);
// Plane 0 holds 4 bytes of depth per pixel and plane 1 holds 1 byte of stencil. Having both a
// second plane and a depth format is what makes hasStencilPlane() true.
constexpr TextureFormat kD32S8 =
    depthStencil(withBytePlane(plain(H::R32, 4, {1, S::kRRR1, S::kRGBA}, C::R32)), DepthFormat::Float32, true);

constexpr TextureFormat kYUY2 = video(plain(H::Packed422, 2, kYCbCr));
constexpr TextureFormat kUYVY = video(plain(H::Packed422Reversed, 2, kYCbCr));
constexpr TextureFormat kYCbCr8Packed422 = video(kYUY2, k422);
constexpr TextureFormat kYCbCr8Packed422Reversed = video(kUYVY, k422);
constexpr TextureFormat kYCbCrA8 = video(plain(H::YCbCrA8, 4, kRGBA), k444);
constexpr TextureFormat kYCbCr10Packed444 = video(plain(H::YCbCr10, 4, kYCbCr, C::None, I::RGB10A2), k444);
// This and the next four records are starting points for planar(), not complete formats: they
// still have one plane, no subsampling and no kYUV trait.
constexpr TextureFormat kPlanar8 = plain(H::Planar8, 1, kYCbCr, C::None, I::Planar8);
constexpr TextureFormat kPlanar10 = plain(H::Planar10, 2, kYCbCr, C::None, I::Planar10);
constexpr TextureFormat kPlanar12 = plain(H::Planar12, 2, kYCbCr, C::None, I::Planar12);
// The 0 stands for a sample of 10 bits, which isn't a whole number of bytes. Don't divide by it or
// use it to work out a stride.
constexpr TextureFormat kPacked10 = plain(H::Planar10Packed, 0, kYCbCr, C::None, I::Planar10Packed);
constexpr TextureFormat kPacked12 = plain(H::Planar12Packed, 0, kYCbCr, C::None, I::Planar12Packed);
// Has 4 bytes of colour and 1 byte of alpha per pixel. With no depth format, the second plane
// counts as a colour plane.
constexpr TextureFormat kRGB10AlphaPlane =
    withBytePlane(plain(H::RGB10AlphaPlane, 4, kBGRA, C::None, I::AlphaPlane), TextureFormat::kAlphaPlane);

// 10- or 12-bit channels, at the top of 16-bit words unless `...Packed`. The CPU cannot compress `...Uncoded` formats.
constexpr TextureFormat kR10 = plain(H::R10, 2, kR, C::R10, I::R10);
constexpr TextureFormat kR12 = plain(H::R12, 2, kR, C::R12, I::R12);
constexpr TextureFormat kRG10 = plain(H::RG10, 4, kRG, C::RG10, I::RG10);
constexpr TextureFormat kRG12 = plain(H::RG12, 4, kRG, C::RG12, I::RG12);
constexpr TextureFormat kRGBA10Wide = plain(H::RGBA10, 8, kRGBA, C::RGBA10XR, I::RGBA10);
constexpr TextureFormat kARGB10Wide = plain(H::RGBA10, 8, kBGRA, C::RGBA10XR, I::RGBA10);
// Keeps a codec class although it is packed, unlike kRG10Packed and kRGBA10Packed.
// kR10PackedUncoded is the same record without one.
constexpr TextureFormat kR10Packed = plain(H::R10Packed, 0, kR, C::R10, I::R10Packed);
constexpr TextureFormat kRG10Packed = plain(H::RG10Packed, 0, kRG, C::None, I::RG10Packed);
constexpr TextureFormat kRGBA10Packed = plain(H::RGBA10Packed, 0, kRGBA, C::None, I::RGBA10Packed);
constexpr TextureFormat kARGB10Packed = plain(H::RGBA10Packed, 0, kBGRA, C::None, I::RGBA10Packed);
constexpr TextureFormat kR10Uncoded = plain(H::R10, 2, kR, C::None, I::R10);
constexpr TextureFormat kR12Uncoded = plain(H::R12, 2, kR, C::None, I::R12);
constexpr TextureFormat kRGB10A2Uncoded = plain(H::RGB10A2, 4, kRGBA, C::None, I::RGB10A2);
constexpr TextureFormat kR10PackedUncoded = plain(H::R10Packed, 0, kR, C::None, I::R10Packed);

}  // namespace ZQV::format_families
