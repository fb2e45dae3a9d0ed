/*
 * Looks up the bytes that a subblock and a macroblock of a texture plane take, uncompressed and at
 * the three compressed footprints. The pixel format is first reduced to its interchange family,
 * and then the family and the plane index select one of the constants built at compile time.
 * Formats of the BySize family get their sizes from the element size instead. No state is kept
 * between calls.
 */
#include "hardware/texture/zqvs_interchange.h"

#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV::InterchangeTiledMemory {
namespace {

/// `at75`, `at62` and `at50`: a subblock's size in bytes at ZQVTextureFootprint::Percent75, Percent62 and Percent50.
constexpr PlaneInfo plane(uint32_t extent, uint64_t bits, uint64_t at75, uint64_t at62, uint64_t at50) {
    PlaneInfo info{{uint8_t(extent), uint8_t(extent), uint8_t(bits)},
                   {bits * kSubblock.elements() / 8, at75, at62, at50}};
    for (size_t footprint = 0; footprint < info.subblockBytes.size(); ++footprint) {
        // A macroblock has extent * extent / 32 subblocks: 32 at extent 32, and 8 at extent 16.
        // For kR10, the compressed 32, 24 and 20 bytes thus become 1,024, 768 and 640. An
        // unsupported footprint stays 0 in both arrays.
        info.macroblockBytes[footprint] = info.subblockBytes[footprint] * extent * extent / kSubblock.elements();
    }
    return info;
}

constexpr PlaneInfo kR8 = plane(kLargeTileExtent, 8, 24, 20, 16);
constexpr PlaneInfo kR16 = plane(kLargeTileExtent, 16, 48, 40, 32);
constexpr PlaneInfo kR10 = plane(kLargeTileExtent, 16, 32, 24, 20);
constexpr PlaneInfo kR12 = plane(kLargeTileExtent, 16, 36, 32, 24);
// Differs from kR10 only in the bits per element and the uncompressed subblock, which has 10 * 32
// / 8 = 40 bytes instead of 64.
constexpr PlaneInfo kR10Packed = plane(kLargeTileExtent, 10, 32, 24, 20);
constexpr PlaneInfo kR12Packed = plane(kLargeTileExtent, 12, 36, 32, 24);
constexpr PlaneInfo kAlpha = plane(kSmallTileExtent, 8, 32, 32, 16);
constexpr PlaneInfo kChroma8 = plane(kSmallTileExtent, 16, 48, 48, 32);
// Unlike kRG10, this has a size at Percent50, so 10-bit chroma needs its own constants. 12-bit
// chroma shares kRG12.
constexpr PlaneInfo kChroma10 = plane(kSmallTileExtent, 32, 64, 48, 48);
constexpr PlaneInfo kChroma10Packed = plane(kSmallTileExtent, 20, 64, 48, 48);
constexpr PlaneInfo kRG10 = plane(kSmallTileExtent, 32, 64, 48, 0);
constexpr PlaneInfo kRG12 = plane(kSmallTileExtent, 32, 80, 64, 48);
constexpr PlaneInfo kRG10Packed = plane(kSmallTileExtent, 20, 64, 48, 0);
constexpr PlaneInfo kRG12Packed = plane(kSmallTileExtent, 24, 80, 64, 48);
constexpr PlaneInfo kRGB10A2 = plane(kSmallTileExtent, 32, 112, 80, 64);
constexpr PlaneInfo kRGBA10 = plane(kSmallTileExtent, 64, 128, 96, 0);
constexpr PlaneInfo kRGBA10Packed = plane(kSmallTileExtent, 40, 128, 96, 0);

InterchangeFamily familyOf(NYQPixelFormat format) {
    // Other hardware blocks use these five formats, but the GPU does not, so they have no TextureFormat.
    switch (format) {
        case NYQPixelFormat::R12X4UI: return InterchangeFamily::R12;
        case NYQPixelFormat::R12UI_1PLANE_PACKED: return InterchangeFamily::R12Packed;
        case NYQPixelFormat::RG12X8UI: return InterchangeFamily::RG12;
        case NYQPixelFormat::RG12UI_1PLANE_PACKED: return InterchangeFamily::RG12Packed;
        case NYQPixelFormat::RGB10UI_PLANE_A8_PLANE: return InterchangeFamily::AlphaPlane;
        default: return formatForPixelFormat(format).interchangeFamily;
    }
}

}  // namespace

// The plane index only matters for families with separate planes, where every index except 0
// selects the second plane's sizes.
PlaneInfo getPlaneInfo(uint32_t planeIndex, NYQPixelFormat format, uint64_t bytesPerElement) {
    const bool first = planeIndex == 0;
    switch (familyOf(format)) {
        using enum InterchangeFamily;
        case R8: return kR8;
        case R16: return kR16;
        case R10: return kR10;
        case R12: return kR12;
        case R10Packed: return kR10Packed;
        case R12Packed: return kR12Packed;
        case RG10: return kRG10;
        case RG12: return kRG12;
        case RG10Packed: return kRG10Packed;
        case RG12Packed: return kRG12Packed;
        case RGB10A2: return kRGB10A2;
        case RGBA10: return kRGBA10;
        case RGBA10Packed: return kRGBA10Packed;
        case AlphaPlane: return first ? kRGB10A2 : kAlpha;
        case Planar8: return first ? kR8 : kChroma8;
        case Planar10: return first ? kR10 : kChroma10;
        case Planar12: return first ? kR12 : kRG12;
        case Planar10Packed: return first ? kR10Packed : kChroma10Packed;
        case Planar12Packed: return first ? kR12Packed : kRG12Packed;
        case BySize: break;
    }
    // Reached only for BySize. An element of 4 bytes gives subblocks of 128, 96, 80 and 64 bytes.
    return plane(kSmallTileExtent, 8 * bytesPerElement, 24 * bytesPerElement, 20 * bytesPerElement,
                 16 * bytesPerElement);
}

}  // namespace ZQV::InterchangeTiledMemory
