#include "hardware/blit/zqvs_blit_format.h"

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

/// The lossy coder depends on the channels' type, so only unsigned formats may stand for one another.
BlitViewFormat lossyViewFormat(NYQPixelFormat format, uint32_t plane) {
    using enum NYQPixelFormat;
    using Code = _BlitTextureFormat;
    using LegacyCode = _ZQKBlitTextureFormat;
    switch (format) {
        case R8:
        case sR8: return {R8, Code::R8, LegacyCode::R8};
        case R8_SNORM:
        case R8I: return {format, Code::R8Signed, LegacyCode::R8};
        case R16_SNORM:
        case R16I: return {format, Code::R16Signed, LegacyCode::R16};
        case R16F: return {format, Code::R16F, LegacyCode::R16F};
        case RG8_SNORM:
        case RG8I: return {format, Code::RG8Signed, LegacyCode::RG8};
        case R32I: return {format, Code::R32, LegacyCode::R32};
        case RG16_SNORM:
        case RG16I: return {format, Code::RG16Signed, LegacyCode::RG16};
        case RG16F: return {format, Code::RG16F, LegacyCode::RG16F};
        case RGBA8_SNORM:
        case RGBA8I:
        case RGB8_SNORM:
        case RGB8I: return {format, Code::RGBA8Signed, LegacyCode::RGBA8};
        case RG32I: return {format, Code::RG32, LegacyCode::RG32};
        case RG32F: return {format, Code::RG32F, LegacyCode::RG32F};
        case RGBA16_SNORM:
        case RGBA16I:
        case RGBX16I: return {format, Code::RGBA16Signed, LegacyCode::RGBA16};
        case RGBA16F:
        case RGBX16F:
        case RGBX16: return {format, Code::RGBA16F, LegacyCode::RGBA16F};
        case RGBA32I:
        case RGBX32I: return {format, Code::RGBA32, LegacyCode::RGBA32};
        case RGBA32F:
        case RGBX32F: return {format, Code::RGBA32F, LegacyCode::RGBA32F};
        default: return losslessViewFormat(format, plane);
    }
}

}  // namespace

BlitViewFormat losslessViewFormat(NYQPixelFormat format, uint32_t plane) {
    using enum NYQPixelFormat;
    using Code = _BlitTextureFormat;
    using LegacyCode = _ZQKBlitTextureFormat;
    switch (format) {
        case A8:
        case R8:
        case sR8:
        case R8_SNORM:
        case R8UI:
        case R8I:
        case S8:
        case S8OfD32FS8:
        case S8OfD24S8: return {R8UI, Code::R8, LegacyCode::R8};
        case R16:
        case R16_SNORM:
        case R16UI:
        case R16I:
        case R16F:
        case R16BF:
        case D16: return {R16UI, Code::R16, LegacyCode::R16};
        case R10X6F:
        case sR10X6F:
        case R10X6UI:
        case pqR10X6U:
        case hlgR10X6U: return {R10X6UI, Code::R16, LegacyCode::R16};
        case R12X4U:
        case pqR12X4U:
        case hlgR12X4U: return {R12X4U, Code::R16, LegacyCode::R16};
        case RG8:
        case sRG8:
        case RG8_SNORM:
        case RG8UI:
        case RG8I: return {RG8UI, Code::RG8, LegacyCode::RG8};
        case RGB565: return {RGB565, Code::RGB565, LegacyCode::RGB565};
        case RGB5A1: return {RGB5A1, Code::RGB5A1, LegacyCode::RGB5A1};
        case RGBA4: return {RGBA4, Code::RGBA4, LegacyCode::RGBA4};
        case A1RGB5: return {A1RGB5, Code::A1RGB5, LegacyCode::A1RGB5};
        case BGRA4: return {BGRA4, Code::BGRA4, LegacyCode::BGRA4};
        case R32UI:
        case R32I: return {R32UI, Code::R32, LegacyCode::R32};
        case R32F:
        case D32: return {R32F, Code::R32F, LegacyCode::R32F};
        case RG16:
        case RG16_SNORM:
        case RG16UI:
        case RG16I:
        case RG16F:
        case RG16BF: return {RG16UI, Code::RG16, LegacyCode::RG16};
        case RG10X12F:
        case sRG10X12F:
        case RG10X12UI: return {RG10X12UI, Code::RG16, LegacyCode::RG16};
        case RG12X8U: return {RG12X8U, Code::RG16, LegacyCode::RG16};
        case RGBA8:
        case sRGBA8:
        case RGBA8_SNORM:
        case RGBA8UI:
        case RGBA8I:
        case BGRA8:
        case sBGRA8:
        case ARGB8:
        case sARGB8:
        case RGB8:
        case sRGB8:
        case RGB8_SNORM:
        case RGB8UI:
        case RGB8I: return {RGBA8UI, Code::RGBA8, LegacyCode::RGBA8};
        case RGB10_A2:
        case RGB10_A2UI:
        case BGR10_A2:
        case XRRGB10:
        case XRSRGB10:
        case sRGB10_A2:
        case pqRGB10_A2:
        case hlgRGB10_A2:
        case sBGR10_A2:
        case pqBGR10_A2: return {RGB10_A2UI, Code::RGB10A2, LegacyCode::RGB10A2};
        case R11FG11FB10F: return {R11FG11FB10F, Code::R11FG11FB10F, LegacyCode::R11FG11FB10F};
        case RGB9_E5: return {RGB9_E5, Code::RGB9E5, LegacyCode::RGB9E5};
        case RG32UI:
        case RG32I:
        case RG32F: return {RG32UI, Code::RG32, LegacyCode::RG32};
        case RGBA16:
        case RGBA16_SNORM:
        case RGBA16UI:
        case RGBA16I:
        case RGBA16F:
        case RGBA16BF:
        case RGBX16UI:
        case RGBX16I:
        case RGBX16F:
        case RGBX16: return {RGBA16UI, Code::RGBA16, LegacyCode::RGBA16};
        case RGBA10UI:
        case ARGB10_UNORM:
        case sARGB10_UNORM:
        case hlgARGB10_UNORM:
        case pqARGB10_UNORM: return {RGBA10UI, Code::RGBA16, LegacyCode::RGBA16};
        case RGBA32UI:
        case RGBA32I:
        case RGBA32F:
        case RGBX32UI:
        case RGBX32I:
        case RGBX32F: return {RGBA32UI, Code::RGBA32, LegacyCode::RGBA32};
        case ARGBV16_XR10:
        case sARGBV16_XR10: return {ARGBV16_XR10, Code::XR10, LegacyCode::XR10};
        case D24S8:
            return plane == 0 ? BlitViewFormat{R32UI, Code::Depth24, LegacyCode::Depth24} : losslessViewFormat(S8, 0);
        case D32FS8_2PLANE: return losslessViewFormat(plane == 0 ? D32 : S8, 0);
        default: return {};
    }
}

BlitViewFormat withNarrowChannels(BlitViewFormat view) {
    using enum NYQPixelFormat;
    const NYQPixelFormat narrow = view.pixelFormat == R32UI ? RG16UI : view.pixelFormat == RG32UI ? RGBA16UI : Invalid;
    return narrow != Invalid ? losslessViewFormat(narrow, 0) : view;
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
    view.sampleCount = view.code != _BlitTextureFormat::None ? sampleCount : 1;
    return view.sampleCount > 1 ? storableByPasses(view) : view;
}

}  // namespace ZQV
