/*
 * Packs the description of a texture into the bit fields of its read descriptor (ImageReadState)
 * and its write descriptor (StateFields). Both constructors first take the shared words from
 * encodeSurface(), then OR in their own swizzle, size, transfer function and stride or depth, and
 * add the mip levels last. That order matters, because the shared step assigns whole words and the
 * later ones build on them. Sizes, strides and counts are mostly stored minus one, so they must
 * not be zero. The last two functions work out the channel order for shader writes and the header
 * byte of uncompressed subblocks.
 */
#include "hardware/texture/zqvs_texture_words.h"

#include "hardware/texture/zqvs_morton.h"

namespace ZQV {
namespace {

using W = SurfaceWords;
using Gamma = eZQVTextureFormatGammaEncoding;
using YUVType = eZQVTextureFormatYUVType;

// The values go into the descriptors unchanged, so their order is part of the hardware encoding.
enum Transfer : uint8_t { kTransferLinear, kTransferSRGB, kTransferHLG, kTransferPQ };

// These values are also written to the descriptor as they are.
enum Siting : uint8_t { kNoSiting, kTopLeft, kTop, kLeft, kCenter, kBottomLeft, kBottom };

bool isVideoPlane(const ZQVHardwareTextureLayout& layout) {
    return layout.isYUV() && layout.dimension == TextureDimension::Two;
}

/// The format's PQ or HLG transfer function. Empty if the format has neither. Also empty for a YCbCr format without a
/// YCbCr memory layout (`videoLayout`), and for any other format with such a layout.
std::optional<Transfer> highRangeTransfer(NYQPixelFormat pixelFormat, bool videoLayout) {
    const TextureFormat& format = formatForPixelFormat(pixelFormat);
    // A mismatch leaves the choice to the caller's value_or(). For example, a PQ format with the
    // kYUV trait gives an empty result when videoLayout is false.
    if (format.has(TextureFormat::kYUV) != videoLayout) {
        return std::nullopt;
    }
    if (format.has(TextureFormat::kPQ)) {
        return kTransferPQ;
    }
    return format.has(TextureFormat::kHLG) ? std::optional(kTransferHLG) : std::nullopt;
}

uint32_t colorSpaceCode(eZQVColorSpaceConversion conversion) {
    using enum eZQVColorSpaceConversion;
    if (conversion == HighDefinitionVideoRange || conversion == StandardFullRange) {
        // The hardware's codes are the enumerators' values, but with these two exchanged.
        return toUnderlying(conversion == StandardFullRange ? HighDefinitionVideoRange : StandardFullRange);
    }
    // Conversions up to Identity and the four custom ones keep their value. Others are encoded as
    // 0.
    return conversion <= Identity || (conversion >= Custom0 && conversion <= Custom3) ? toUnderlying(conversion) : 0;
}

// 4:2:2 chroma has the full height of the image, so its vertical position carries no information
// and every location becomes one at the top: Left gives kTopLeft there but kLeft for 4:2:0. Any
// type other than YUV422 is treated like 4:2:0, so the caller must handle YUV444 itself.
Siting chromaSiting(eZQVTextureChromaLocation location, YUVType type) {
    const bool fullHeight = type == YUVType::YUV422;
    switch (location) {
        using enum eZQVTextureChromaLocation;
        case Left: return fullHeight ? kTopLeft : kLeft;
        case TopLeft: return kTopLeft;
        case Top: return kTop;
        case BottomLeft: return fullHeight ? kTopLeft : kBottomLeft;
        case Bottom: return fullHeight ? kTop : kBottom;
        default: return fullHeight ? kTop : kCenter;
    }
}

bool isSparseTwiddled(const SurfaceFields& s) {
    return s.sparsePageSize != 0 && s.layout.isTwiddled();
}

uint32_t sparsePageCode(uint32_t pageSize) {
    switch (pageSize) {
        case 16 * KiB: return 1;
        case 64 * KiB: return 2;
        case 256 * KiB: return 3;
        default: return 0;
    }
}

/// Whether each slice of the texture is aligned to 16 KiB.
bool hasLargeLayers(const SurfaceFields& s) {
    if (s.layout.isLinear() || isSparseTwiddled(s) || !s.layout.hasSlices()) {
        return false;
    }
    // Sparse textures that get this far have aligned slices at any size. Others need a mip chain
    // of at least kTileBytes and no row stride.
    return s.sparsePageSize != 0 || (!s.layout.hasRowStride() && s.mipChainSize >= kTileBytes);
}

void encodeLinearArray(TextureWords& words, const SurfaceFields& s) {
    // A layer size given by the caller wins over the one computed from the rows. The product is
    // widened to 64 bits first so that large layers don't overflow.
    const uint64_t layerBytes =
        s.linearLayerBytes != 0 ? s.linearLayerBytes : uint64_t{s.height} * s.rowStride * kLinearStrideUnit;
    words[1] |= W::kExtended(1);
    // Word 2 holds the index of the last layer, so 6 layers give 5. The layer stride is rounded up
    // to units of kLevelAlignment and also stored minus one.
    words[2] = W::kLinearLastLayer(s.arrayLength - 1) |
               W::kLinearLayerStride(divideRoundingUp(layerBytes, kLevelAlignment) - 1);
}

void encodeCompanions(TextureWords& words, const SurfaceFields& s, Siting unsubsampled) {
    if (isVideoPlane(s.layout)) {
        const Siting siting = s.yuvType == YUVType::YUV444 ? unsubsampled : chromaSiting(s.chromaLocation, s.yuvType);
        // This assigns word 3, so it must come before the second footprint is ORed in below.
        words[3] = W::kColorSpace(colorSpaceCode(s.colorSpaceConversion)) | W::kChromaSiting(siting);
    }
    // The second plane and the metadata share one address field, and the second plane takes it if
    // there is one. The metadata then shows only in the kHasMetadata bit and the footprints.
    if (s.secondPlaneAddress != 0) {
        words[2] =
            W::kSecondAddress(s.secondPlaneAddress >> W::kAddressShift) | W::kSecondStride.low(s.secondPlaneStride - 1);
    } else {
        words[2] = W::kSecondAddress(s.metadataAddress >> W::kAddressShift);
    }
    if (s.metadataAddress != 0) {
        words[2] |= W::kFootprint(s.layout.settings.footprint(0));
        words[3] |= s.secondPlaneAddress != 0 ? W::kSecondFootprint(s.layout.settings.footprint(1)) : 0;
    }
    // Set whenever word 2 or 3 carries something. encodeLinearArray() and encodeLevels() set it
    // for the same reason.
    words[1] |= W::kExtended(isVideoPlane(s.layout) || s.secondPlaneAddress != 0 || s.metadataAddress != 0);
}

/// Encodes the fields that a texture's read and write descriptors share, except those for mip levels.
TextureWords encodeSurface(const SurfaceFields& s, SurfaceKind kind, Siting unsubsampled) {
    TextureWords words{};
    // The division turns 1 sample into code 0 and 4 samples into code 1.
    words[0] = W::kKind(kind) | W::kOrder(s.layout.order) | W::kFormat(s.hardwareFormat) |
               W::kComponentType(s.componentType) | W::kSampleCode(s.sampleCount / 4) |
               W::kHasMetadata(s.metadataAddress != 0);
    if (isSparseTwiddled(s)) {
        words[0] |= W::kSparse(1) | W::kSparsePageCode(sparsePageCode(s.sparsePageSize));
    }
    // The shift drops the low bits, so the address must be a multiple of 1 << kAddressShift.
    words[1] = W::kAddress(s.address >> W::kAddressShift);
    // A linear array needs word 2 for its layer count and stride, so it gets no second plane,
    // metadata address or colour-space fields.
    if (kind == SurfaceKind::PlaneArray && s.layout.isLinear()) {
        encodeLinearArray(words, s);
    } else {
        encodeCompanions(words, s, unsubsampled);
    }
    return words;
}

// Both levels are absolute and inclusive. Word 2 may already hold an address and a footprint, so
// the level fields are merged into it. Call this after encodeSurface(), which sets that word.
void encodeLevels(TextureWords& words, uint32_t first, uint32_t last) {
    words[0] |= W::kHasLevels(1);
    words[1] |= W::kExtended(1);
    words[2] = W::kLastLevel.with(W::kFirstLevel.with(words[2], first), last);
}

std::array<Channel, 4> channelsOf(NYQTextureSwizzleChannels swizzle) {
    return {Channel(swizzle.red), Channel(swizzle.green), Channel(swizzle.blue), Channel(swizzle.alpha)};
}

SurfaceKind readKind(const ZQVHardwareTextureLayout& layout) {
    using enum SurfaceKind;
    // This test comes first so that linear and YCbCr 2D textures stay planes. The next test would
    // turn them into lines.
    if (layout.dimension == TextureDimension::Two && !layout.isMultisample()) {
        return layout.isArray() ? PlaneArray : Plane;
    }
    if (layout.isLinear() || layout.isYUV()) {
        return Line;
    }
    switch (layout.dimension) {
        case TextureDimension::One: return layout.isArray() ? LineArray : Line;
        case TextureDimension::Two: return layout.isArray() ? MultisampleArray : Multisample;
        case TextureDimension::Three: return Volume;
        case TextureDimension::Cube: return layout.isArray() ? CubeArray : Cube;
    }
    return Line;
}

// Applies the view's swizzle on top of the format's and writes 3 bits per channel, red lowest.
// With kBGRA and an identity view, red comes from B (2), green from G (1), blue from R (0) and
// alpha from A (3), so the field is 2 | 1 << 3 | 0 << 6 | 3 << 9 = 0x60A.
uint32_t readSwizzle(eZQVTextureFormatSwizzle format, NYQTextureSwizzleChannels swizzle) {
    enum Source : uint8_t { kRed, kGreen, kBlue, kAlpha, kOne, kZero };
    // Indexed by Channel, whose numbering differs from the hardware's. The last two entries cover
    // the remaining values of a 3-bit channel.
    constexpr Source kByChannel[] = {kZero, kOne, kRed, kGreen, kBlue, kAlpha, kRed, kRed};
    uint32_t field = 0;
    for (uint32_t shift = 0; const Channel selector : channelsOf(swizzle)) {
        field |= uint32_t{kByChannel[toUnderlying(selectChannel(format, selector))]} << shift;
        shift += 3;
    }
    return field;
}

Transfer readTransfer(const SurfaceFields& s) {
    if (s.gammaEncoding == Gamma::Linear) {
        return kTransferLinear;
    }
    // For RG8 and RGBA8, the code kTransferPQ doesn't mean PQ. It means sRGB in only one channel, in only two channels,
    // or in the last three.
    const bool otherChannels = s.gammaEncoding != Gamma::Color &&
                               (s.hardwareFormat == HardwareFormat::RG8 || s.hardwareFormat == HardwareFormat::RGBA8);
    // PQ or HLG takes precedence over both sRGB codes. Formats marked Linear never get here, even
    // if they have one of those traits.
    return highRangeTransfer(s.pixelFormat, s.layout.isYUV()).value_or(otherChannels ? kTransferPQ : kTransferSRGB);
}

using PBEStateEncoderGen9::StateFields;
using PBEStateEncoderGen9::WriteType;

SurfaceKind writeKind(const ZQVHardwareTextureLayout& layout, const StateFields::Inputs& inputs) {
    using enum SurfaceKind;
    if (layout.isMultisample()) {
        return layout.isArray() ? MultisampleArray : Multisample;
    }
    if (!layout.isArray() && !layout.isCube()) {
        return layout.is3D() ? Volume : Plane;
    }
    // When storing a framebuffer, a cube is written as a plain array of its faces, and a single
    // layer as a plane.
    if (inputs.writeType == WriteType::FramebufferStore) {
        return inputs.renderTargetArrayLength > 1 ? PlaneArray : Plane;
    }
    return !layout.isCube() ? PlaneArray : layout.isArray() ? CubeArray : Cube;
}

uint32_t writeStrideOrDepth(const SurfaceFields& s, const StateFields::Inputs& inputs, SurfaceKind kind) {
    using enum SurfaceKind;
    if (s.layout.hasRowStride()) {
        // The maximum keeps a stride of 0 from wrapping round to a huge value.
        return std::max(s.rowStride, 1u) - 1;
    }
    if (kind != PlaneArray && kind != CubeArray && kind != MultisampleArray) {
        // Counts the planes from depthPlane to the end, minus one: a depth of 8 starting at plane
        // 3 gives 4.
        return s.depth - inputs.depthPlane - 1;
    }
    if (inputs.writeType != WriteType::FramebufferStore) {
        return s.arrayLength - 1;
    }
    // A framebuffer store counts faces as layers and starts at inputs.slice. Two cubes in an array
    // have 12 layers, so starting at slice 4 gives 12 - 4 - 1 = 7.
    const uint32_t faces = s.layout.isCube() ? facesPerSlice(NYQTextureType::Cube) : 1;
    return (s.layout.isArray() ? faces * s.arrayLength - inputs.slice : faces) - 1;
}

constexpr std::array kColorChannels{Channel::R, Channel::G, Channel::B, Channel::A};

// Each stored channel gets 2 bits, enough for R, G, B and A but not for the constants, so Zero and
// One are encoded as A. kARGB gives 3 | 0 << 2 | 1 << 4 | 2 << 6 = 147.
uint32_t writeSwizzle(eZQVTextureFormatSwizzle swizzle) {
    uint32_t field = 0;
    for (uint32_t shift = 0; const Channel stored : kColorChannels) {
        const Channel source = selectChannel(swizzle, stored);
        const bool isColor = source >= Channel::R && source <= Channel::B;
        field |= (uint32_t(isColor ? source : Channel::A) - uint32_t(Channel::R)) << shift;
        shift += 2;
    }
    return field;
}

}  // namespace

ImageReadState::ImageReadState(const SurfaceFields& s, const Inputs& inputs)
    : words(encodeSurface(s, readKind(s.layout), kNoSiting)) {
    using enum NYQTextureRotation;
    // A quarter turn exchanges the stored width and height.
    const bool turned = s.rotation == Rotate90 || s.rotation == Rotate270 || s.rotation == Rotate90Mirrored;
    // One field has three uses: the row stride if the layout has one, else the array length if
    // above one, else the depth.
    const uint32_t strideOrDepth = s.layout.hasRowStride() ? s.rowStride : s.arrayLength > 1 ? s.arrayLength : s.depth;

    words[0] |= kSwizzle(readSwizzle(inputs.formatSwizzle, inputs.swizzle)) |
                kWidth((turned ? s.height : s.width) - 1) | kHeight((turned ? s.width : s.height) - 1) |
                kSparseDefault.low(isSparseTwiddled(s) ? inputs.sparseDefaultValue : 0);
    words[1] |= kTransfer(readTransfer(s)) | kStrideOrDepth(strideOrDepth - 1) | kLargeLayers(hasLargeLayers(s));
    if (s.mipmapLevelCount != 1 || s.level != 0 || inputs.viewLevelCount != 1) {
        // The last level is counted from the texture's first, so a view of 3 levels from level 2
        // encodes 2 to 4.
        encodeLevels(words, s.level, s.level + inputs.viewLevelCount - 1);
    }
}

StateFields::StateFields(const SurfaceFields& s, const Inputs& inputs) {
    using enum NYQTextureRotation;
    const SurfaceKind kind = writeKind(s.layout, inputs);
    const Transfer transfer = s.gammaEncoding == Gamma::Linear
                                  ? kTransferLinear
                                  : highRangeTransfer(s.pixelFormat, isVideoPlane(s.layout)).value_or(kTransferSRGB);

    // 4:4:4 textures get a centre siting here, whereas the read descriptor leaves their siting
    // unset.
    words = encodeSurface(s, kind, kCenter);
    // Width and height are not exchanged as they are for reads, since the rotation has its own
    // field. That field gets Rotate90 for Rotate90Mirrored, and a vertical flip is passed on for
    // linear layouts only.
    words[0] |= kSwizzle(writeSwizzle(inputs.swizzle)) | kWidth(s.width - 1) | kHeight(s.height - 1) |
                kDithers(inputs.dithers) | kFlipY(inputs.flipY && s.layout.isLinear()) |
                kRotation(s.rotation == Rotate90Mirrored ? Rotate90 : s.rotation);
    words[1] |=
        kStrideOrDepth(writeStrideOrDepth(s, inputs, kind)) | kLargeLayers(hasLargeLayers(s)) | kTransfer(transfer);
    if (s.mipmapLevelCount > 1 || s.level != 0) {
        encodeLevels(words, s.level, s.mipmapLevelCount - 1);
    }
}

// Works backwards through the view's swizzle. For each stored channel it looks up which view
// channel the format wants, then finds the shader output that the view maps to it. With kRGBA and
// a view that swaps red and blue, the first stored channel wants R, found at the view's blue, so
// it takes the shader's B.
eZQVTextureFormatSwizzle PBEStateEncoderGen9::writeChannelMap(eZQVTextureFormatSwizzle writeSwizzle,
                                                              NYQTextureSwizzleChannels swizzle) {
    std::array<Channel, 4> selectors = channelsOf(swizzle);
    std::ranges::replace_if(selectors, [](Channel selector) { return selector > Channel::A; }, Channel::Zero);
    const auto source = [&](Channel stored) {
        const Channel wanted = selectChannel(writeSwizzle, stored);
        // If several outputs map to the same channel, the first one is used. If none does, the
        // format's own source stays.
        const auto found = std::ranges::find(selectors, wanted);
        return found != selectors.end() ? kColorChannels[static_cast<size_t>(found - selectors.begin())] : wanted;
    };
    return makeFormatSwizzle(source(Channel::R), source(Channel::G), source(Channel::B), source(Channel::A));
}

uint8_t rawSubblockHeader(const TextureFormat& format, uint32_t plane) {
    using enum HardwareFormat;
    /// Consecutive HardwareFormat codes, and how many bits their elements have in plane 0 and in plane 1.
    struct Range {
        HardwareFormat first;
        HardwareFormat last;
        uint8_t bits;
        uint8_t secondPlaneBits = bits;
    };
    // Covers the codes for 4:2:0, 4:2:2 and 4:4:4, which follow one another. Plane 1 holds two
    // chroma samples per element, so it has twice the bits of plane 0.
    constexpr auto kPlanar = [](HardwareFormat first, uint8_t bits) {
        return Range{first, HardwareFormat(toUnderlying(first) + 2), bits, uint8_t(2 * bits)};
    };
    // Both ends of a range are inclusive. At 64 bits the header is 255, the most that a byte can
    // hold.
    constexpr Range kRanges[] = {
        {R8, R8Narrow, 8},
        {R10, R12, 16},
        {R12Packed, R12Packed, 12},
        {R16Narrow, R16Narrow, 16},
        {R10Packed, R10Packed, 10},
        {R32, RG16, 32},
        {R11G11B10, RG12, 32},
        {RG12Packed, RG12Packed, 24},
        {RG10Packed, RG10Packed, 20},
        {RG32, RGBA10, 64},
        {RGBA32, RGBA32, 64},  // Half of the 128 bits, as this format's subblock headers count pairs of bytes.
        kPlanar(Planar12Packed, 12),
        kPlanar(Planar12, 16),
        {Packed422, Packed422Reversed, 32},
        kPlanar(Planar8, 8),
        {YCbCrA8, YCbCrA8, 32},
        kPlanar(Planar10, 16),
        kPlanar(Planar10Packed, 10),
        {RGB10AlphaPlane, RGB10AlphaPlane, 32, 8},
        {YCbCr10, YCbCr10, 32},
    };
    // The header byte of an uncompressed subblock is its size in bytes minus one. A subblock has 32 elements.
    const auto header = [](uint32_t bits) { return static_cast<uint8_t>(bits * 32 / 8 - 1); };
    // This must precede the table, which would match R32 and give 32 bits for the stencil plane
    // too. Depth gives a header of 127 and stencil 31.
    if (format.hasStencilPlane()) {
        return header(plane == 0 ? 32 : 8);
    }
    for (const Range& range : kRanges) {
        if (format.readFormat >= range.first && format.readFormat <= range.last) {
            return header(plane == 0 ? range.bits : range.secondPlaneBits);
        }
    }
    // Block-compressed formats end up here. No range in the table produces 0, since its smallest
    // elements of 8 bits give 31.
    return 0;
}

}  // namespace ZQV
