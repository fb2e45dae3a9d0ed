/*
 * Finds the hardware record that describes a pixel format, both for ordinary textures and for
 * those in interchange-order tiles. Each row copies the record of a format family and replaces or
 * extends some of its fields. A table of pointers, indexed by the number of the pixel format, is
 * built from the rows, and a second, small table copies a few of those records and gives them
 * other codes. All of these tables are compile-time constants that read one another, so they have
 * to stay in this order. Lookups return references into them, or to one shared record if there is
 * no match.
 */
#include "hardware/texture/zqvs_texture_format.h"

#include "hardware/texture/zqvs_texture_format_families.h"

namespace ZQV {

// Both lookups return this very object when they have no answer, so a caller can recognize a
// failure by its address. It has to come before kRecords, which starts out with this address in
// all its slots.
constexpr TextureFormat texFormatUnsupported{};

namespace {

using namespace format_families;
using F = NYQPixelFormat;
using D = DrawBufferFormat;
using G = eZQVTextureFormatGammaEncoding;
using Type = eZQVTextureFormatComponentType;

// Row writes the component type it is given to the read, write and compression types alike, so a
// row can't describe a format in which these three differ.
constexpr Type kUnorm = Type::Unorm;
constexpr Type kSnorm = Type::Snorm;
constexpr Type kUint = Type::Uint;
constexpr Type kSint = Type::Sint;
constexpr Type kFloat = Type::Float;
// Rows with this type name one of the XR draw buffer formats. The YCBCR rows whose names end in
// _XR are not among them: they have kUnorm and D::F16.
constexpr Type kExtended = Type::ExtendedRange;
// The three rows with this type name D::F32 as their draw buffer format, whereas the kFloat rows
// with 16 bits per channel name D::F16.
constexpr Type kBrain = Type::BrainFloat;

// Values of TextureFormat::kMipmapClassMask for formats whose mipmaps blits can generate. How the two values differ is
// unknown.
constexpr uint8_t kMips1 = 1;
// Includes the bit of kMips1. A row can also pass 0, which adds no bit to its family's usage
// flags; the PVRTC, EAC, ETC2, ASTC, depth and stencil rows do so.
constexpr uint8_t kMips3 = 3;

// Unlike the flag of the same name in TextureFormat, this one also sets kYUV. It can be all that
// separates two rows: RGB8_420_2PLANE and YCBCR8_420_2PLANE have the same family, component type,
// draw buffer format and mipmap class, and differ in this trait alone.
constexpr uint32_t kNoMatrix = TextureFormat::kYUV | TextureFormat::kNoMatrix;
// Set for the sRGB and PQ rows of RGB10_A2 and BGR10_A2. These four also draw through D::F16,
// while the plain RGB10_A2 and BGR10_A2 rows, from the same families, use D::Unorm1010102.
constexpr uint32_t kFixedMatrix = TextureFormat::kFixedMatrix;
// A row with this trait also needs a gamma other than Linear, which depends on the channels:
// OneChannel for the R10 and R12 rows, TwoChannel for the YCBCR rows and Color for the RGB ones.
constexpr uint32_t kPQ = TextureFormat::kPQ;
// In contrast to kPQ, the rows with this trait have G::Color throughout, even those with one
// channel or YCBCR data. Some also start from another family: hlgR10X6U uses kR10Uncoded where
// pqR10X6U uses kR10. A PQ row therefore can't be turned into an HLG row by swapping the trait
// alone.
constexpr uint32_t kHLG = TextureFormat::kHLG;
// Set for the rows with one, two or four channels of 8 bits, whatever their component type. The
// three-channel RGB8 rows go without it.
constexpr uint32_t kBox = TextureFormat::kBoxFilter;
constexpr uint32_t kLossy50 = TextureFormat::kCodecLossy50;
// Independent of kLargeTile: the R16 rows have both, R8_SNORM and R8I only the large one, and the
// RG8 rows only the small one.
constexpr uint32_t kSmallTile = TextureFormat::kCodecSmallTile;
// Found on one-channel rows only.
constexpr uint32_t kLargeTile = TextureFormat::kCodecLargeTile;
// The three combinations below overlap in kInterchangeAt62. A row picks the one that fits its
// family, or leaves all of them out, as the R32, RG32 and RGBA32 rows do.
constexpr uint32_t kLossyTiles = TextureFormat::kInterchangeAt75 | TextureFormat::kInterchangeAt62;
// Used by the rows of kARGB10Wide and kRGBA10Wide; their packed counterparts, kARGB10Packed and
// kRGBA10Packed, use kLossyTilesAll.
constexpr uint32_t kLossyTilesWide = TextureFormat::kInterchangeAt62 | TextureFormat::kInterchangeAt50;
// Has three flags rather than four, since kInterchangeAt62 is in both operands.
constexpr uint32_t kLossyTilesAll = kLossyTiles | kLossyTilesWide;

// Ties a pixel format to its complete record. The record is stored by value and kRecords keeps a
// pointer to it, so rows have to live as long as the program, as those in kRows do.
struct Row {
    F pixelFormat;
    TextureFormat record;

    // Starts with a copy of `family`, so whatever isn't assigned below, such as the read and write
    // formats, is the same for all rows of a family. Component type, draw buffer format and gamma
    // replace the family's values, but mipmap class and traits are added to its flags: a row can't
    // take away a flag that its family sets. As `gamma` is the last parameter, a row that has a
    // gamma but no traits must spell out the 0 before it, as BC1_sRGBA_UNORM does.
    constexpr Row(F format, const TextureFormat& family, Type type, D drawBuffer, uint8_t mipmapClass,
                  uint32_t traits = 0, G gamma = G::Linear)
        : pixelFormat(format), record(family) {
        record.readComponentType = record.writeComponentType = record.compressionComponentType = type;
        record.drawBufferFormat = drawBuffer;
        // OR preserves the family's other usage flags. It also means that a class can only grow:
        // kMips1 on top of a family that already had 3 would leave 3.
        record.usageFlags |= mipmapClass;
        record.traits |= traits;
        // Assigned even if the row doesn't mention it, so the default G::Linear replaces any gamma
        // that the family's record has.
        record.gammaEncoding = gamma;
    }
};

// Rows can be in any order, as kRecords places them by pixel format; if a format had two rows, the
// later one would win. The block-compressed rows have D::Invalid as their draw buffer format. Each
// ASTC block size has three rows with the same family: kUnorm with G::Color, kUnorm with linear
// gamma, and kFloat with linear gamma. Choose the gamma of a new row with care, as a leading "s"
// doesn't settle it: sRGBA8 has Color, sARGB8 has ColorAlphaFirst, sARGB10_UNORM has Color again,
// and the sYCBCR rows have TwoChannel.
constexpr Row kRows[] = {
    {F::A8, kA8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles | kBox},
    {F::R8, kR8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles | kBox},
    {F::sR8, kR8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles | kBox, G::OneChannel},
    {F::R8_SNORM, kR8, kSnorm, D::Snorm8, kMips1, kLossy50 | kLargeTile | kLossyTiles | kBox},
    {F::R8UI, kR8, kUint, D::Uint8, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles | kBox},
    {F::R8I, kR8, kSint, D::Sint8, kMips3, kLossy50 | kLargeTile | kLossyTiles | kBox},
    {F::R16, kR16, kUnorm, D::Unorm16, kMips1, kLossy50 | kSmallTile | kLargeTile | kLossyTiles},
    {F::R16_SNORM, kR16, kSnorm, D::Snorm16, kMips1, kLossy50 | kSmallTile | kLargeTile | kLossyTiles},
    {F::R16UI, kR16, kUint, D::Uint16, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles},
    {F::R16I, kR16, kSint, D::Sint16, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles},
    {F::R16F, kR16, kFloat, D::F16, kMips3, kLossy50 | kSmallTile | kLargeTile | kLossyTiles},
    {F::R16BF, kR16Brain, kBrain, D::F32, kMips3, kLossyTiles},
    {F::RG8, kRG8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::sRG8, kRG8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox, G::TwoChannel},
    {F::RG8_SNORM, kRG8, kSnorm, D::Snorm8, kMips1, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::RG8UI, kRG8, kUint, D::Uint8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::RG8I, kRG8, kSint, D::Sint8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::RGB565, kRGB565, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::RGB5A1, kRGB5A1, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::RGBA4, kRGBA4, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::A1RGB5, kA1RGB5, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::BGRA4, kBGRA4, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::R32UI, kR32, kUint, D::Uint32, kMips3, kLossy50},
    {F::R32I, kR32, kSint, D::Sint32, kMips3, kLossy50},
    {F::R32F, kR32, kFloat, D::F32, kMips3, kLossy50},
    {F::RG16, kRG16, kUnorm, D::Unorm16, kMips1, kLossy50 | kSmallTile | kLossyTiles},
    {F::RG16_SNORM, kRG16, kSnorm, D::Snorm16, kMips1, kLossy50 | kSmallTile | kLossyTiles},
    {F::RG16UI, kRG16, kUint, D::Uint16, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RG16I, kRG16, kSint, D::Sint16, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RG16F, kRG16, kFloat, D::F16, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RG16BF, kRG16, kBrain, D::F32, kMips3},
    {F::RGBA8, kRGBA8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::sRGBA8, kRGBA8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox, G::Color},
    {F::RGBA8_SNORM, kRGBA8, kSnorm, D::Snorm8, kMips1, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::RGBA8UI, kRGBA8, kUint, D::Uint8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::RGBA8I, kRGBA8, kSint, D::Sint8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::BGRA8, kBGRA8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox},
    {F::sBGRA8, kBGRA8, kUnorm, D::Unorm8, kMips3, kLossy50 | kSmallTile | kLossyTiles | kBox, G::Color},
    {F::ARGB8, kARGB8, kUnorm, D::Unorm8, kMips3, kLossy50 | kLossyTiles | kBox},
    {F::sARGB8, kARGB8, kUnorm, D::Unorm8, kMips3, kLossy50 | kLossyTiles | kBox, G::ColorAlphaFirst},
    {F::RGB10_A2, kRGB10A2, kUnorm, D::Unorm1010102, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RGB10_A2UI, kRGB10A2, kUint, D::Uint1010102, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::R11FG11FB10F, kR11G11B10, kFloat, D::F111110, kMips3},
    {F::RGB9_E5, kRGB9E5, kFloat, D::F9e5, kMips3},
    {F::BGR10_A2, kBGR10A2, kUnorm, D::Unorm1010102, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RG32UI, kRG32, kUint, D::Uint32, kMips3, kLossy50},
    {F::RG32I, kRG32, kSint, D::Sint32, kMips3, kLossy50},
    {F::RG32F, kRG32, kFloat, D::F32, kMips3, kLossy50},
    {F::RGBA16, kRGBA16, kUnorm, D::Unorm16, kMips1, kLossy50 | kSmallTile | kLossyTiles},
    {F::RGBA16_SNORM, kRGBA16, kSnorm, D::Snorm16, kMips1, kLossy50 | kSmallTile | kLossyTiles},
    {F::RGBA16UI, kRGBA16, kUint, D::Uint16, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RGBA16I, kRGBA16, kSint, D::Sint16, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RGBA16F, kRGBA16, kFloat, D::F16, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::RGBA16BF, kRGBA16, kBrain, D::F32, kMips3},
    {F::RGBA32UI, kRGBA32, kUint, D::Uint32, kMips3, kLossy50},
    {F::RGBA32I, kRGBA32, kSint, D::Sint32, kMips3, kLossy50},
    {F::RGBA32F, kRGBA32, kFloat, D::F32, kMips3, kLossy50},
    {F::BC1_RGBA_UNORM, kBC1, kUnorm, D::Invalid, kMips3},
    {F::BC1_sRGBA_UNORM, kBC1, kUnorm, D::Invalid, kMips3, 0, G::Color},
    {F::BC2_RGBA_UNORM, kBC2, kUnorm, D::Invalid, kMips3},
    {F::BC2_sRGBA_UNORM, kBC2, kUnorm, D::Invalid, kMips3, 0, G::Color},
    {F::BC3_RGBA_UNORM, kBC3, kUnorm, D::Invalid, kMips3},
    {F::BC3_sRGBA_UNORM, kBC3, kUnorm, D::Invalid, kMips3, 0, G::Color},
    {F::BC4_R_UNORM, kBC4, kUnorm, D::Invalid, kMips3},
    {F::BC4_R_SNORM, kBC4, kSnorm, D::Invalid, kMips3},
    {F::BC5_RG_UNORM, kBC5, kUnorm, D::Invalid, kMips3},
    {F::BC5_RG_SNORM, kBC5, kSnorm, D::Invalid, kMips3},
    {F::BC6H_RGB_FLOAT, kBC6Signed, kFloat, D::Invalid, kMips3},
    {F::BC6H_RGB_UFLOAT, kBC6Unsigned, kFloat, D::Invalid, kMips3},
    {F::BC7_RGBA_UNORM, kBC7, kUnorm, D::Invalid, kMips3},
    {F::BC7_sRGBA_UNORM, kBC7, kUnorm, D::Invalid, kMips3, 0, G::Color},
    {F::PVRTC2RGB, kPVRTC2RGB, kUnorm, D::Invalid, 0},
    {F::PVRTC2sRGB, kPVRTC2RGB, kUnorm, D::Invalid, 0, 0, G::ColorAlphaFirst},
    {F::PVRTC4RGB, kPVRTC4RGB, kUnorm, D::Invalid, 0},
    {F::PVRTC4sRGB, kPVRTC4RGB, kUnorm, D::Invalid, 0, 0, G::ColorAlphaFirst},
    {F::PVRTC2RGBA, kPVRTC2RGBA, kUnorm, D::Invalid, 0},
    {F::PVRTC2sRGBA, kPVRTC2RGBA, kUnorm, D::Invalid, 0, 0, G::ColorAlphaFirst},
    {F::PVRTC4RGBA, kPVRTC4RGBA, kUnorm, D::Invalid, 0},
    {F::PVRTC4sRGBA, kPVRTC4RGBA, kUnorm, D::Invalid, 0, 0, G::ColorAlphaFirst},
    {F::R11EAC, kR11EAC, kUnorm, D::Invalid, 0},
    {F::R11EAC_SNORM, kR11EAC, kSnorm, D::Invalid, 0},
    {F::RG11EAC, kRG11EAC, kUnorm, D::Invalid, 0},
    {F::RG11EAC_SNORM, kRG11EAC, kSnorm, D::Invalid, 0},
    {F::ETC2RGBA8, kETC2RGBA8, kUnorm, D::Invalid, 0},
    {F::ETC2sRGBA8, kETC2RGBA8, kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ETC2RGB8, kETC2RGB8, kUnorm, D::Invalid, 0},
    {F::ETC2sRGB8, kETC2RGB8, kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ETC2RGB8A1, kETC2RGB8A1, kUnorm, D::Invalid, 0},
    {F::ETC2sRGB8A1, kETC2RGB8A1, kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC4x2sRGBA_UNORM, astc(4, 2), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC4x4sRGBA_UNORM, astc(4, 4), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC5x4sRGBA_UNORM, astc(5, 4), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC5x5sRGBA_UNORM, astc(5, 5), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC6x5sRGBA_UNORM, astc(6, 5), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC6x6sRGBA_UNORM, astc(6, 6), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC8x4sRGBA_UNORM, astc(8, 4), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC8x5sRGBA_UNORM, astc(8, 5), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC8x6sRGBA_UNORM, astc(8, 6), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC8x8sRGBA_UNORM, astc(8, 8), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC10x5sRGBA_UNORM, astc(10, 5), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC10x6sRGBA_UNORM, astc(10, 6), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC10x8sRGBA_UNORM, astc(10, 8), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC10x10sRGBA_UNORM, astc(10, 10), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC12x10sRGBA_UNORM, astc(12, 10), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC12x12sRGBA_UNORM, astc(12, 12), kUnorm, D::Invalid, 0, 0, G::Color},
    {F::ASTC4x2RGBA_LP, astc(4, 2), kUnorm, D::Invalid, 0},
    {F::ASTC4x4RGBA_LP, astc(4, 4), kUnorm, D::Invalid, 0},
    {F::ASTC5x4RGBA_LP, astc(5, 4), kUnorm, D::Invalid, 0},
    {F::ASTC5x5RGBA_LP, astc(5, 5), kUnorm, D::Invalid, 0},
    {F::ASTC6x5RGBA_LP, astc(6, 5), kUnorm, D::Invalid, 0},
    {F::ASTC6x6RGBA_LP, astc(6, 6), kUnorm, D::Invalid, 0},
    {F::ASTC8x4RGBA_LP, astc(8, 4), kUnorm, D::Invalid, 0},
    {F::ASTC8x5RGBA_LP, astc(8, 5), kUnorm, D::Invalid, 0},
    {F::ASTC8x6RGBA_LP, astc(8, 6), kUnorm, D::Invalid, 0},
    {F::ASTC8x8RGBA_LP, astc(8, 8), kUnorm, D::Invalid, 0},
    {F::ASTC10x5RGBA_LP, astc(10, 5), kUnorm, D::Invalid, 0},
    {F::ASTC10x6RGBA_LP, astc(10, 6), kUnorm, D::Invalid, 0},
    {F::ASTC10x8RGBA_LP, astc(10, 8), kUnorm, D::Invalid, 0},
    {F::ASTC10x10RGBA_LP, astc(10, 10), kUnorm, D::Invalid, 0},
    {F::ASTC12x10RGBA_LP, astc(12, 10), kUnorm, D::Invalid, 0},
    {F::ASTC12x12RGBA_LP, astc(12, 12), kUnorm, D::Invalid, 0},
    {F::ASTC4x2RGBA, astc(4, 2), kFloat, D::Invalid, 0},
    {F::ASTC4x4RGBA, astc(4, 4), kFloat, D::Invalid, 0},
    {F::ASTC5x4RGBA, astc(5, 4), kFloat, D::Invalid, 0},
    {F::ASTC5x5RGBA, astc(5, 5), kFloat, D::Invalid, 0},
    {F::ASTC6x5RGBA, astc(6, 5), kFloat, D::Invalid, 0},
    {F::ASTC6x6RGBA, astc(6, 6), kFloat, D::Invalid, 0},
    {F::ASTC8x4RGBA, astc(8, 4), kFloat, D::Invalid, 0},
    {F::ASTC8x5RGBA, astc(8, 5), kFloat, D::Invalid, 0},
    {F::ASTC8x6RGBA, astc(8, 6), kFloat, D::Invalid, 0},
    {F::ASTC8x8RGBA, astc(8, 8), kFloat, D::Invalid, 0},
    {F::ASTC10x5RGBA, astc(10, 5), kFloat, D::Invalid, 0},
    {F::ASTC10x6RGBA, astc(10, 6), kFloat, D::Invalid, 0},
    {F::ASTC10x8RGBA, astc(10, 8), kFloat, D::Invalid, 0},
    {F::ASTC10x10RGBA, astc(10, 10), kFloat, D::Invalid, 0},
    {F::ASTC12x10RGBA, astc(12, 10), kFloat, D::Invalid, 0},
    {F::ASTC12x12RGBA, astc(12, 12), kFloat, D::Invalid, 0},
    {F::YUY2_RGB, kYUY2, kUnorm, D::F16UnsignedClamped, 0, kNoMatrix},
    {F::UYVY_RGB, kUYVY, kUnorm, D::F16UnsignedClamped, 0, kNoMatrix},
    {F::D16, kD16, kUnorm, D::Unorm16, 0},
    {F::D32, kD32, kFloat, D::F32, 0},
    {F::S8, kS8, kUint, D::Uint8, 0},
    {F::D32FS8_2PLANE, kD32S8, kFloat, D::F32, 0},
    {F::RGB8, kRGB8, kUnorm, D::Unorm8, kMips3, kLossy50},
    {F::sRGB8, kRGB8, kUnorm, D::Unorm8, kMips3, kLossy50, G::Color},
    {F::RGB8_SNORM, kRGB8, kSnorm, D::Snorm8, 0, kLossy50},
    {F::RGB8UI, kRGB8, kUint, D::Uint8, 0, kLossy50},
    {F::RGB8I, kRGB8, kSint, D::Sint8, 0, kLossy50},
    {F::RGBX16UI, kRGBX16, kUint, D::Uint16, 0, kLossy50},
    {F::RGBX16I, kRGBX16, kSint, D::Sint16, 0, kLossy50},
    {F::RGBX16F, kRGBX16, kFloat, D::F16, kMips3, kLossy50},
    {F::RGBX32UI, kRGBX32, kUint, D::Uint32, 0, kLossy50},
    {F::RGBX32I, kRGBX32, kSint, D::Sint32, 0, kLossy50},
    {F::RGBX32F, kRGBX32, kFloat, D::F32, kMips3, kLossy50},
    {F::YCBCR8_420_2PLANE, planar(kPlanar8, k420), kUnorm, D::F16UnsignedClamped, kMips3},
    {F::YCBCR8_422_1PLANE, kYCbCr8Packed422, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::YCBCR8_422_2PLANE, planar(kPlanar8, k422), kUnorm, D::F16UnsignedClamped, kMips3},
    {F::YCBCR8_444_2PLANE, planar(kPlanar8, k444), kUnorm, D::F16UnsignedClamped, kMips3},
    {F::YCBCR10_444_1PLANE, kYCbCr10Packed444, kUnorm, D::F16, kMips3},
    {F::YCBCR10_420_2PLANE, planar(kPlanar10, k420), kUnorm, D::F16, kMips3},
    {F::YCBCR10_422_2PLANE, planar(kPlanar10, k422), kUnorm, D::F16, kMips3},
    {F::YCBCR10_444_2PLANE, planar(kPlanar10, k444), kUnorm, D::F16, kMips3},
    {F::YCBCR10_420_2PLANE_PACKED, planar(kPacked10, k420), kUnorm, D::F16, kMips3},
    {F::YCBCR10_422_2PLANE_PACKED, planar(kPacked10, k422), kUnorm, D::F16, kMips3},
    {F::YCBCR10_444_2PLANE_PACKED, planar(kPacked10, k444), kUnorm, D::F16, kMips3},
    {F::sYCBCR8_420_2PLANE, planar(kPlanar8, k420), kUnorm, D::F16UnsignedClamped, kMips3, 0, G::TwoChannel},
    {F::sYCBCR8_422_1PLANE, kYCbCr8Packed422, kUnorm, D::F16UnsignedClamped, kMips3, 0, G::TwoChannel},
    {F::sYCBCR8_422_2PLANE, planar(kPlanar8, k422), kUnorm, D::F16UnsignedClamped, kMips3, 0, G::TwoChannel},
    {F::sYCBCR8_444_2PLANE, planar(kPlanar8, k444), kUnorm, D::F16UnsignedClamped, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_444_1PLANE, kYCbCr10Packed444, kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_420_2PLANE, planar(kPlanar10, k420), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_422_2PLANE, planar(kPlanar10, k422), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_444_2PLANE, planar(kPlanar10, k444), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_420_2PLANE_PACKED, planar(kPacked10, k420), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_422_2PLANE_PACKED, planar(kPacked10, k422), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::sYCBCR10_444_2PLANE_PACKED, planar(kPacked10, k444), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::RGB8_420_2PLANE, planar(kPlanar8, k420), kUnorm, D::F16UnsignedClamped, kMips3, kNoMatrix},
    {F::RGB8_422_2PLANE, planar(kPlanar8, k422), kUnorm, D::F16UnsignedClamped, kMips3, kNoMatrix},
    {F::RGB8_444_2PLANE, planar(kPlanar8, k444), kUnorm, D::F16UnsignedClamped, kMips3, kNoMatrix},
    {F::RGB10_420_2PLANE, planar(kPlanar10, k420), kUnorm, D::F16, kMips1, kNoMatrix},
    {F::RGB10_422_2PLANE, planar(kPlanar10, k422), kUnorm, D::F16, kMips1, kNoMatrix},
    {F::RGB10_444_2PLANE, planar(kPlanar10, k444), kUnorm, D::F16, kMips1, kNoMatrix},
    {F::RGB10_420_2PLANE_PACKED, planar(kPacked10, k420), kUnorm, D::F16, kMips1, kNoMatrix},
    {F::RGB10_422_2PLANE_PACKED, planar(kPacked10, k422), kUnorm, D::F16, kMips1, kNoMatrix},
    {F::RGB10_444_2PLANE_PACKED, planar(kPacked10, k444), kUnorm, D::F16, kMips1, kNoMatrix},
    {F::XRRGB10_PLANE_A8_PLANE, kRGB10AlphaPlane, kExtended, D::XRF16, kMips3},
    {F::XRSRGB10_PLANE_A8_PLANE, kRGB10AlphaPlane, kExtended, D::XRF16, kMips3, 0, G::Color},
    {F::ARGBV16_XR10, kARGB10Wide, kExtended, D::XRF16, kMips3, kSmallTile | kLossyTilesWide},
    {F::sARGBV16_XR10, kARGB10Wide, kExtended, D::XRF16, kMips3, kSmallTile | kLossyTilesWide, G::Color},
    {F::XRRGB10, kBGR10, kExtended, D::XR10, kMips3, kLossy50 | kSmallTile | kLossyTiles},
    {F::XRSRGB10, kBGR10, kExtended, D::SRGBXR10, kMips3, kLossy50 | kSmallTile | kLossyTiles, G::Color},
    {F::YCBCR8A8_444_1PLANE, kYCbCrA8, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::YCBCR8_422_1PLANE_REV, kYCbCr8Packed422Reversed, kUnorm, D::F16UnsignedClamped, kMips3},
    {F::pqYCBCR10_444_1PLANE, kYCbCr10Packed444, kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR10_420_2PLANE, planar(kPlanar10, k420), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR10_422_2PLANE, planar(kPlanar10, k422), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR10_444_2PLANE, planar(kPlanar10, k444), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR10_420_2PLANE_PACKED, planar(kPacked10, k420), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR10_422_2PLANE_PACKED, planar(kPacked10, k422), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR10_444_2PLANE_PACKED, planar(kPacked10, k444), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::YCBCR12_420_2PLANE, planar(kPlanar12, k420), kUnorm, D::F16, kMips3},
    {F::YCBCR12_422_2PLANE, planar(kPlanar12, k422), kUnorm, D::F16, kMips3},
    {F::YCBCR12_444_2PLANE, planar(kPlanar12, k444), kUnorm, D::F16, kMips3},
    {F::pqYCBCR12_420_2PLANE, planar(kPlanar12, k420), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR12_422_2PLANE, planar(kPlanar12, k422), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR12_444_2PLANE, planar(kPlanar12, k444), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::R10X6F, kR10, kUnorm, D::F16, kMips1, kLargeTile | kLossyTilesAll},
    {F::sR10X6F, kR10, kUnorm, D::F16, kMips1, kLargeTile | kLossyTilesAll, G::OneChannel},
    {F::RG10X12F, kRG10, kUnorm, D::F16, kMips1, kSmallTile | kLossyTilesAll},
    {F::sRG10X12F, kRG10, kUnorm, D::F16, kMips1, kSmallTile | kLossyTilesAll, G::TwoChannel},
    {F::YCBCR12_420_2PLANE_PACKED, planar(kPacked12, k420), kUnorm, D::F16, kMips3},
    {F::YCBCR12_422_2PLANE_PACKED, planar(kPacked12, k422), kUnorm, D::F16, kMips3},
    {F::YCBCR12_444_2PLANE_PACKED, planar(kPacked12, k444), kUnorm, D::F16, kMips3},
    {F::pqYCBCR12_420_2PLANE_PACKED, planar(kPacked12, k420), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR12_422_2PLANE_PACKED, planar(kPacked12, k422), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::pqYCBCR12_444_2PLANE_PACKED, planar(kPacked12, k444), kUnorm, D::F16, kMips3, kPQ, G::TwoChannel},
    {F::sRGB10_A2, kRGB10A2, kUnorm, D::F16, kMips3, kFixedMatrix | kSmallTile, G::Color},
    {F::pqRGB10_A2, kRGB10A2, kUnorm, D::F16, kMips3, kPQ | kFixedMatrix | kSmallTile, G::Color},
    {F::R10_1PLANE_PACKED, kR10PackedUncoded, kUnorm, D::F16, kMips1, kNoMatrix},
    {F::RG10_1PLANE_PACKED, kRG10Packed, kUnorm, D::F16, kMips1, kNoMatrix},
    {F::YCBCR10_444_1PLANE_XR, kYCbCr10Packed444, kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR10_420_2PLANE_XR, planar(kPlanar10, k420), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR10_422_2PLANE_XR, planar(kPlanar10, k422), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR10_444_2PLANE_XR, planar(kPlanar10, k444), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR10_420_2PLANE_PACKED_XR, planar(kPacked10, k420), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR10_422_2PLANE_PACKED_XR, planar(kPacked10, k422), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR10_444_2PLANE_PACKED_XR, planar(kPacked10, k444), kUnorm, D::F16, kMips3, 0, G::TwoChannel},
    {F::YCBCR12_420_2PLANE_XR, planar(kPlanar12, k420), kUnorm, D::F16, kMips3},
    {F::YCBCR12_422_2PLANE_XR, planar(kPlanar12, k422), kUnorm, D::F16, kMips3},
    {F::YCBCR12_444_2PLANE_XR, planar(kPlanar12, k444), kUnorm, D::F16, kMips3},
    {F::YCBCR12_420_2PLANE_PACKED_XR, planar(kPacked12, k420), kUnorm, D::F16, kMips3},
    {F::YCBCR12_422_2PLANE_PACKED_XR, planar(kPacked12, k422), kUnorm, D::F16, kMips3},
    {F::YCBCR12_444_2PLANE_PACKED_XR, planar(kPacked12, k444), kUnorm, D::F16, kMips3},
    {F::R12X4U, kR12, kUnorm, D::F16, kMips1, kLargeTile | kLossyTilesAll},
    {F::pqR12X4U, kR12, kUnorm, D::F16, kMips1, kPQ | kLargeTile | kLossyTilesAll, G::OneChannel},
    {F::RG12X8U, kRG12, kUnorm, D::F16, kMips1, kSmallTile | kLossyTilesAll},
    {F::pqR10X6U, kR10, kUnorm, D::F16, kMips1, kPQ | kLargeTile, G::OneChannel},
    {F::hlgYCBCR10_444_1PLANE, kYCbCr10Packed444, kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR10_420_2PLANE, planar(kPlanar10, k420), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR10_422_2PLANE, planar(kPlanar10, k422), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR10_444_2PLANE, planar(kPlanar10, k444), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR10_420_2PLANE_PACKED, planar(kPacked10, k420), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR10_422_2PLANE_PACKED, planar(kPacked10, k422), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR10_444_2PLANE_PACKED, planar(kPacked10, k444), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR12_420_2PLANE, planar(kPlanar12, k420), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR12_422_2PLANE, planar(kPlanar12, k422), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR12_444_2PLANE, planar(kPlanar12, k444), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR12_420_2PLANE_PACKED, planar(kPacked12, k420), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR12_422_2PLANE_PACKED, planar(kPacked12, k422), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgYCBCR12_444_2PLANE_PACKED, planar(kPacked12, k444), kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::hlgR10X6U, kR10Uncoded, kUnorm, D::F16, kMips1, kHLG, G::Color},
    {F::hlgR12X4U, kR12Uncoded, kUnorm, D::F16, kMips1, kHLG, G::Color},
    {F::hlgRGB10_A2, kRGB10A2Uncoded, kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::RGB10_PLANE_A8_PLANE, kRGB10AlphaPlane, kUnorm, D::F16, kMips3},
    {F::sRGB10_PLANE_A8_PLANE, kRGB10AlphaPlane, kUnorm, D::F16, kMips3, 0, G::Color},
    {F::pqRGB10_PLANE_A8_PLANE, kRGB10AlphaPlane, kUnorm, D::F16, kMips3, kPQ, G::Color},
    {F::hlgRGB10_PLANE_A8_PLANE, kRGB10AlphaPlane, kUnorm, D::F16, kMips3, kHLG, G::Color},
    {F::sBGR10_A2, kBGR10A2, kUnorm, D::F16, kMips3, kFixedMatrix | kSmallTile, G::Color},
    {F::pqBGR10_A2, kBGR10A2, kUnorm, D::F16, kMips3, kPQ | kFixedMatrix | kSmallTile, G::Color},
    {F::RGBA10UI_PACKED, kRGBA10Packed, kUint, D::Uint16, kMips3, kLossyTilesAll},
    {F::ARGB_XR10_PACKED, kARGB10Packed, kExtended, D::XRF16, kMips3, kLossyTilesAll},
    {F::sARGB_XR10_PACKED, kARGB10Packed, kExtended, D::XRF16, kMips3, kLossyTilesAll, G::Color},
    {F::ARGB10_UNORM_PACKED, kARGB10Packed, kUnorm, D::F16, kMips3, kLossyTilesAll},
    {F::sARGB10_UNORM_PACKED, kARGB10Packed, kUnorm, D::F16, kMips3, kLossyTilesAll, G::Color},
    {F::hlgARGB10_UNORM_PACKED, kARGB10Packed, kUnorm, D::F16, kMips3, kHLG | kLossyTilesAll, G::Color},
    {F::pqARGB10_UNORM_PACKED, kARGB10Packed, kUnorm, D::F16, kMips3, kPQ | kLossyTilesAll, G::Color},
    {F::RGBA10UI, kRGBA10Wide, kUint, D::Uint16, kMips3, kSmallTile | kLossyTilesWide},
    {F::ARGB10_UNORM, kARGB10Wide, kUnorm, D::F16, kMips3, kSmallTile | kLossyTilesWide},
    {F::sARGB10_UNORM, kARGB10Wide, kUnorm, D::F16, kMips3, kSmallTile | kLossyTilesWide, G::Color},
    {F::hlgARGB10_UNORM, kARGB10Wide, kUnorm, D::F16, kMips3, kHLG | kSmallTile | kLossyTilesWide, G::Color},
    {F::pqARGB10_UNORM, kARGB10Wide, kUnorm, D::F16, kMips3, kPQ | kSmallTile | kLossyTilesWide, G::Color},
    {F::R10X6UI, kR10, kUint, D::Uint16, kMips1, kLargeTile | kLossyTilesAll},
    {F::R10UI_1PLANE_PACKED, kR10Packed, kUint, D::Uint16, kMips1, kLargeTile | kLossyTilesAll},
    {F::RG10X12UI, kRG10, kUint, D::Uint16, kMips1, kSmallTile | kLossyTilesAll},
    {F::RG10UI_1PLANE_PACKED, kRG10Packed, kUint, D::Uint16, kMips1, kLossyTilesAll},
};

// Maps the number of a pixel format to its record, so that a lookup is a single array access. The
// lambda runs during compilation: a row with a number above kNYQLastPixelFormat would stop the
// build instead of writing past the end of the array.
constexpr auto kRecords = [] {
    // The added 1 makes room for number 0, so the last pixel format is itself a valid index. The
    // pointers have no value until they are filled.
    std::array<const TextureFormat*, uint32_t(kNYQLastPixelFormat) + 1> records;
    // Covers gaps in the numbering and formats without a row. As a result no slot is ever null,
    // and lookups can dereference what they find without a check.
    records.fill(&texFormatUnsupported);
    // Must be a reference: the address taken below has to be that of the row in kRows, not of a
    // copy that ends with the iteration.
    for (const Row& row : kRows) {
        records[uint32_t(row.pixelFormat)] = &row.record;
    }
    // The aliases have to come after the loop, because they copy pointers that the loop stores.
    // D24S8 gets the very record of D32FS8_2PLANE, float component type and D::F32 included, so
    // the two formats can't be told apart by their records.
    records[uint32_t(F::D24S8)] = records[uint32_t(F::D32FS8_2PLANE)];
    // Assigns from right to left, so both stencil views of the combined formats end up with the
    // record of plain S8, which has kUint and D::Uint8.
    records[uint32_t(F::S8OfD32FS8)] = records[uint32_t(F::S8OfD24S8)] = records[uint32_t(F::S8)];
    return records;
}();

/// A one-channel format that has another hardware code in interchange-order tiles of 32 x 32 pixels.
struct NarrowRow {
    F pixelFormat;
    // A separate copy, so that its changed codes don't show up in the ordinary record of the same
    // format.
    TextureFormat record;

    // Reads kRecords, which must therefore be complete at this point. The format should have a row
    // in kRows: without one, this would copy the empty unsupported record and give it a code.
    constexpr NarrowRow(F format, H code) : pixelFormat(format), record(*kRecords[uint32_t(format)]) {
        // Only these two fields change; component types, gamma, traits and draw buffer format stay
        // those of the ordinary record. R8 and sR8, for example, both get H::R8Narrow here but
        // keep G::Linear and G::OneChannel.
        record.readFormat = record.writeFormat = code;
    }
};

// Two codes serve seven formats, as the component type is kept in the record and not in the code.
// Formats that aren't listed, such as R8_SNORM, R8UI, R8I and R16BF, are treated the same for
// narrow tiles as for others.
constexpr NarrowRow kNarrowRows[] = {
    {F::R8, H::R8Narrow},     {F::sR8, H::R8Narrow},   {F::R16, H::R16Narrow},  {F::R16_SNORM, H::R16Narrow},
    {F::R16UI, H::R16Narrow}, {F::R16I, H::R16Narrow}, {F::R16F, H::R16Narrow},
};

// Decides by the hardware code alone and ignores component type, gamma and traits. Since Row
// leaves the read format as its family has it, all rows of a family get the same answer. A new
// family is rejected until its code is in the list or in one of the two ranges.
bool hasInterchangeForm(H code) {
    // Codes that are accepted one by one because they lie outside the ranges below. The order
    // doesn't matter.
    constexpr H kSingles[] = {H::R8,         H::R8Narrow,  H::R10,       H::R16,         H::RG8,
                              H::R12,        H::R12Packed, H::R16Narrow, H::R10Packed,   H::RG10,
                              H::RG16,       H::RGB10A2,   H::RGBA8,     H::RG12,        H::RG12Packed,
                              H::RG10Packed, H::RGBA16,    H::RGBA10,    H::RGBA10Packed};
    // Both tests depend on the numeric order of the enumerators: a code inserted between the
    // bounds is accepted without any change here. Note the different ends: the first range stops
    // before Packed422, while the second includes YCbCr10.
    const bool isVideo =
        (code >= H::Planar12Packed && code < H::Packed422) || (code >= H::Planar8 && code <= H::YCbCr10);
    // The list is searched only if the code is in neither range.
    return isVideo || std::ranges::find(kSingles, code) != std::end(kSingles);
}

}  // namespace

// Accepts any number. Those above the last pixel format are caught here, and unused ones below it
// by the slots that still point to texFormatUnsupported. The reference is to constant data and
// stays valid for the whole run of the program.
const TextureFormat& formatForPixelFormat(NYQPixelFormat format) {
    // The comparison includes the last format because kRecords has one slot more than that
    // format's number. It has to be made before the array access, which isn't checked.
    return format <= kNYQLastPixelFormat ? *kRecords[uint32_t(format)] : texFormatUnsupported;
}

// Returns the record with which a texture in interchange-order tiles is accessed, or
// texFormatUnsupported if its format has no such form. The table of narrow codes takes precedence,
// and the ordinary record is the fallback. With `narrowTiles` set, R16F yields the record with
// H::R16Narrow, while R8I, which has no narrow row, goes on to the ordinary lookup.
const TextureFormat& TextureFormatTable::chooseInterchangeFormat(NYQPixelFormat format, bool narrowTiles) {
    // Points to the end of the table if the format has no narrow code, so it may be dereferenced
    // only after the comparison below.
    const NarrowRow* narrow = std::ranges::find(kNarrowRows, format, &NarrowRow::pixelFormat);
    // Both conditions are needed: a listed format in other tiles keeps its ordinary code. A match
    // returns without a call to hasInterchangeForm, so being listed in kNarrowRows is enough.
    if (narrowTiles && narrow != std::end(kNarrowRows)) {
        return narrow->record;
    }
    // This call also deals with numbers that are out of range, so they need no test of their own
    // here.
    const TextureFormat& record = formatForPixelFormat(format);
    // For an unknown format `record` already is texFormatUnsupported, so the result is the same
    // object whichever way the test goes. For a known one, the test turns an ordinary record that
    // is valid in other layouts into a failure if its code has no interchange form.
    return hasInterchangeForm(record.readFormat) ? record : texFormatUnsupported;
}

}  // namespace ZQV
