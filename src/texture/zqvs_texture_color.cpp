// The colour-space conversion and chroma location of video textures.
#include "platform/paneo/paneo.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {

// A code that is not in the list counts as video range, so a new full-range format must be added
// here.
bool isVideoRange(uint32_t pixelFormatCode) {
    constexpr std::string_view kFullRangeCodes[] = {
        "#8f0", "#8f2", "#8f4", "&8f0", "&8f2", "&8f4", "&f4p", "&xf0", "&xf2", "&xf4", "&yuf", "-8f0", "-xf0",
        "/8f0", "/xf0", "420f", "422f", "444f", "===2", "===3", "[8f0", "[8f2", "[8f4", "[tf0", "[tf2", "[tf4",
        "[xf0", "[xf2", "[xf4", "]8f0", "]8f2", "]8f4", "]xf0", "]xf2", "]xf4", "pf20", "pf22", "pf44", "tf20",
        "tf22", "tf44", "xf20", "xf22", "xf44", "xf4p", "xw20", "xw22", "xw44", "xw4p", "yuvf", "|8f0", "|xf0"};
    // The first character is in the code's highest byte, so the bytes are swapped for
    // little-endian memory: 0x34323066 becomes "420f".
    const auto characters = std::bit_cast<std::array<char, 4>>(__builtin_bswap32(pixelFormatCode));
    return std::ranges::count(kFullRangeCodes, std::string_view(characters.data(), characters.size())) == 0;
}

eZQVColorSpaceConversion TextureLayout::initColorSpaceConversionType() const {
    using enum eZQVColorSpaceConversion;
    // Tested first, so that such a format gets its conversion even without a surface.
    if (format->has(TextureFormat::kFixedMatrix)) {
        return Fixed;
    }
    if (!surface || format->has(TextureFormat::kNoMatrix)) {
        return None;
    }
    const bool videoRange = isVideoRange(PaneoGetPixelFormat(*surface));
    switch (PaneoGetYCbCrMatrix(*surface)) {
        case PaneoYCbCrMatrix::HighDefinition:
        case PaneoYCbCrMatrix::HighDefinitionLegacy:
            return videoRange ? HighDefinitionVideoRange : HighDefinitionFullRange;
        case PaneoYCbCrMatrix::WideGamut: return videoRange ? WideGamutVideoRange : WideGamutFullRange;
        case PaneoYCbCrMatrix::Difference:
        case PaneoYCbCrMatrix::DerivedFromPrimaries: return None;
        case PaneoYCbCrMatrix::Identity: return Identity;
        // A matrix not named above falls back to the standard conversion, still split by range.
        default: return videoRange ? StandardVideoRange : StandardFullRange;
    }
}

void TextureLayout::initColorSpace() {
    // This discards even a conversion that was set beforehand.
    if (!hardware.isYUV() && !format->has(TextureFormat::kFixedMatrix)) {
        colorSpaceConversion = eZQVColorSpaceConversion::None;
        return;
    }
    // A conversion that is already set is kept; only None is derived from the format and surface.
    if (colorSpaceConversion == eZQVColorSpaceConversion::None) {
        colorSpaceConversion = initColorSpaceConversionType();
    }
    if (hardware.isYUV() && surface) {
        const eZQVTextureChromaLocation location{
            PaneoGetBulkAttachments(*surface).value_or(PaneoBulkAttachments()).chromaLocation};
        // The surface's value is converted without a check, so one beyond Bottom is ignored and
        // chromaLocation stays as it was.
        if (location <= eZQVTextureChromaLocation::Bottom) {
            chromaLocation = location;
        }
    }
}

}  // namespace ZQV
