#include "hardware/blit/zqvs_blit_format.h"

#include "hardware/texture/zqvs_texture_words.h"
#include "support/zqvs_bits.h"

namespace ZQV {
namespace {

BlitViewFormat uncompressedViewFormat(uint64_t bytes, bool wide) {
    using enum NYQPixelFormat;
    const auto view = [](NYQPixelFormat format, uint32_t sampleCount = 1) {
        BlitViewFormat result = losslessViewFormat(format, 0);
        result.sampleCount = sampleCount;
        return result;
    };
    switch (bytes) {
        case 1: return view(R8UI);
        case 2: return view(R16UI);
        case 4: return view(R32UI);
        case 8: return view(RG32UI);
        case 16: return view(RGBA32UI);
        case 32: return wide ? view(RGBA32UI, 2) : view(RGBA16UI, 4);
        case 64: return view(RGBA32UI, 4);
        case 128: return view(RGBA32UI, 8);
        default: return {};
    }
}

/// How blits view the elements of a hardware format.
struct StoredElement {
    HardwareFormat stored;
    BlitViewFormat view;
    // Lossy compression depends on the channels' type. So lossily compressed textures with signed or float channels
    // need these codes instead of the codes in `view`.
    _BlitTextureFormat signedCode = _BlitTextureFormat::None;
    _BlitTextureFormat floatCode = _BlitTextureFormat::None;
    _ZQKBlitTextureFormat legacyFloatCode = _ZQKBlitTextureFormat::None;
};

/// Indexed by hardware format. Some have no view, such as block-compressed and video formats.
constexpr auto kStoredElements = [] {
    using enum NYQPixelFormat;
    using H = HardwareFormat;
    using C = _BlitTextureFormat;
    using L = _ZQKBlitTextureFormat;
    constexpr StoredElement kRows[] = {
        {H::R8, {R8UI, C::R8, L::R8}, C::R8Signed},
        {H::R10, {R10X6UI, C::R16, L::R16}},
        {H::R12, {R12X4U, C::R16, L::R16}},
        {H::R16, {R16UI, C::R16, L::R16}, C::R16Signed, C::R16F, L::R16F},
        {H::RG8, {RG8UI, C::RG8, L::RG8}, C::RG8Signed},
        {H::RGB565, {RGB565, C::RGB565, L::RGB565}},
        {H::RGBA4, {RGBA4, C::RGBA4, L::RGBA4}},
        {H::RGB5A1, {RGB5A1, C::RGB5A1, L::RGB5A1}},
        {H::A1RGB5, {A1RGB5, C::A1RGB5, L::A1RGB5}},
        {H::R32, {R32UI, C::R32, L::R32}, C::R32},
        {H::RG10, {RG10X12UI, C::RG16, L::RG16}},
        {H::RG12, {RG12X8U, C::RG16, L::RG16}},
        {H::RG16, {RG16UI, C::RG16, L::RG16}, C::RG16Signed, C::RG16F, L::RG16F},
        {H::R11G11B10, {R11FG11FB10F, C::R11FG11FB10F, L::R11FG11FB10F}},
        {H::RGB10A2, {RGB10_A2UI, C::RGB10A2, L::RGB10A2}},
        {H::RGB9E5, {RGB9_E5, C::RGB9E5, L::RGB9E5}},
        {H::RGBA8, {RGBA8UI, C::RGBA8, L::RGBA8}, C::RGBA8Signed},
        {H::RG32, {RG32UI, C::RG32, L::RG32}, C::RG32, C::RG32F, L::RG32F},
        {H::RGBA10, {RGBA10UI, C::RGBA16, L::RGBA16}},
        {H::RGBA16, {RGBA16UI, C::RGBA16, L::RGBA16}, C::RGBA16Signed, C::RGBA16F, L::RGBA16F},
        {H::RGBA32, {RGBA32UI, C::RGBA32, L::RGBA32}, C::RGBA32, C::RGBA32F, L::RGBA32F},
    };
    std::array<StoredElement, SurfaceWords::kFormat.max + 1> elements{};
    for (const StoredElement& row : kRows) {
        elements[toUnderlying(row.stored)] = row;
    }
    return elements;
}();

BlitViewFormat lossyViewFormat(NYQPixelFormat pixelFormat, uint32_t plane) {
    using enum eZQVTextureFormatComponentType;
    const BlitViewFormat lossless = losslessViewFormat(pixelFormat, plane);
    if (!lossless || plane != 0) {
        return lossless;
    }
    const TextureFormat& format = formatForPixelFormat(pixelFormat);
    const StoredElement& element = kStoredElements[toUnderlying(format.readFormat)];
    const eZQVTextureFormatComponentType type = format.compressionComponentType;
    if ((type == Snorm || type == Sint) && element.signedCode != _BlitTextureFormat::None) {
        return {pixelFormat, element.signedCode, element.view.legacyCode};
    }
    if (type == Float && element.floatCode != _BlitTextureFormat::None) {
        return {pixelFormat, element.floatCode, element.legacyFloatCode};
    }
    // The GPU derives the tile size of some textures from their hardware format. R8 has a hardware format for each tile
    // size but R8UI has not, so R8 isn't viewed as R8UI.
    const bool isNormalizedR8 = type == Unorm && format.readFormat == HardwareFormat::R8;
    return isNormalizedR8 ? BlitViewFormat{NYQPixelFormat::R8, lossless.code, lossless.legacyCode} : lossless;
}

}  // namespace

BlitViewFormat losslessViewFormat(NYQPixelFormat pixelFormat, uint32_t plane) {
    using enum NYQPixelFormat;
    using Code = _BlitTextureFormat;
    using LegacyCode = _ZQKBlitTextureFormat;
    const TextureFormat& format = formatForPixelFormat(pixelFormat);
    if (!format.isSupported() || (plane == 1 && !format.hasStencilPlane())) {
        return {};
    }
    if (plane == 1) {
        return kStoredElements[toUnderlying(HardwareFormat::R8)].view;
    }
    switch (pixelFormat) {
        // BGRA4 is stored like RGBA4, but has a format number of its own in the blit programs.
        case BGRA4: return {BGRA4, Code::BGRA4, LegacyCode::BGRA4};
        // Depth can only be viewed as floats.
        case R32F:
        case D32:
        case D32FS8_2PLANE: return {R32F, Code::R32F, LegacyCode::R32F};
        // `Depth24` tells the blit programs that the element has eight bits of padding.
        case D24S8: return {R32UI, Code::Depth24, LegacyCode::Depth24};
        // Extended-range channels cannot be copied as plain integers.
        case ARGBV16_XR10:
        case sARGBV16_XR10: return {ARGBV16_XR10, Code::XR10, LegacyCode::XR10};
        default: return kStoredElements[toUnderlying(format.readFormat)].view;
    }
}

BlitViewFormat withNarrowChannels(BlitViewFormat view) {
    using enum NYQPixelFormat;
    const NYQPixelFormat narrow = view.pixelFormat == R32UI ? RG16UI : view.pixelFormat == RG32UI ? RGBA16UI : Invalid;
    return narrow != Invalid ? losslessViewFormat(narrow, 0) : view;
}

BlitViewFormat tellingTileSize(BlitViewFormat view) {
    using enum NYQPixelFormat;
    view.pixelFormat = view.pixelFormat == R8UI ? R8 : view.pixelFormat;
    return view;
}

BlitViewFormat storableByPasses(BlitViewFormat view) {
    using enum NYQPixelFormat;
    view.pixelFormat = view.pixelFormat == RGB10_A2UI ? RGB10_A2 : view.pixelFormat;
    return view;
}

BlitViewFormat getTextureViewFormat(uint64_t bytesPerElement, uint32_t sampleCount, NYQPixelFormat format,
                                    uint32_t plane, BlitFormatAliasType alias, bool wide) {
    if (alias == BlitFormatAliasType::Uncompressed) {
        return uncompressedViewFormat(bytesPerElement * sampleCount, wide);
    }
    BlitViewFormat view =
        alias == BlitFormatAliasType::Lossy ? lossyViewFormat(format, plane) : losslessViewFormat(format, plane);
    view.sampleCount = view ? sampleCount : 1;
    return view.sampleCount > 1 ? storableByPasses(view) : view;
}

}  // namespace ZQV
