/*
 * Turns the properties of a new texture or view into telemetry bits and counters. For a new
 * texture, usageOf gathers yes-or-no facts into one set of bits that is merged at once, while
 * format class, compression, sample count and sparseness go to separate counters. The format class
 * is first built as text and then looked up in kFormatClassKeys, whose index is what gets counted,
 * so the strings made here must match that table exactly. Several small tables are indexed by enum
 * values and depend on the order of those enums.
 */
#include "device/profiling/zqva_telemetry.h"
#include "support/zqvs_diagnostics.h"
#include "texture/zqvs_texture_layout.h"
#include "texture/zqvs_texture_reports.h"

namespace ZQV {
namespace {

using ComponentType = eZQVTextureFormatComponentType;

/// The name under which telemetry counts a format. Null if the name is made from the channels or the block size.
const char* namedFormatClass(const TextureFormat& format) {
    // Depth and stencil formats are settled before the hardware format is looked at. A separate
    // stencil plane is tested first, so that a combined format is not counted as S8. Any depth
    // format other than Float32 ends up as D16UN.
    if (format.isDepthOrStencil()) {
        const bool isFloat = format.depthFormat == DepthFormat::Float32;
        return format.hasStencilPlane() ? "D32FS8" : format.hasStencil() ? "S8" : isFloat ? "D32F" : "D16UN";
    }
    // This must come before the switch, or an extended-range format could be counted under the
    // name of its hardware layout.
    if (format.readComponentType == ComponentType::ExtendedRange) {
        return "XR";
    }
    const bool isInteger = format.readComponentType == ComponentType::Uint;
    switch (format.readFormat) {
        using enum HardwareFormat;
        case RGB10A2: return "1010102";
        case RGB9E5: return "9e5";
        case R11G11B10: return "111110";
        case R10Packed: return "Packed10";
        case RG10Packed: return "Packed1010";
        // Only the integer form has a name of its own. Otherwise null sends the format to the
        // generic naming in formatClassKey, where one channel stored in two bytes becomes "1x16UN"
        // if it is normalized.
        case R10: return isInteger ? "1x10UI" : nullptr;
        case RG10: return isInteger ? "2x10UI" : nullptr;
        case RGB10AlphaPlane:
        case RGBA10Packed: return "Packed10in32";
        case PVRTC2: return "PVRTC_2BPP";
        case PVRTC4: return "PVRTC_4BPP";
        case ETC2RGB8:
        case ETC2RGB8A1: return "ETC";
        case ETC2RGBA8:
        case R11EAC:
        case RG11EAC: return "EAC";
        case BC1: return "BC1";
        case BC2: return "BC2";
        case BC3: return "BC3";
        case BC4: return "BC4";
        case BC5: return "BC5";
        case BC6Signed:
        case BC6Unsigned: return "BC6";
        case BC7: return "BC7";
        default: return format.isPacked16() ? "Packed16" : format.has(TextureFormat::kYUV) ? "YUV" : nullptr;
    }
}

std::string formatClassKey(const TextureFormat& format) {
    if (const char* name = namedFormatClass(format)) {
        return name;
    }
    if (format.has(TextureFormat::kASTC)) {
        return sys::format("ASTC%ux%u", format.blockSize().width, format.blockSize().height);
    }
    constexpr const char* kSuffixByType[] = {"UN", "N", "UI", "I", "F", "", "F"};
    // Rounding the channel count up to a power of two accounts for padding: three channels in 8
    // bytes give 8 * 8 / 4 = 16 bits, not 21. Four channels in 4 bytes give 8, hence "4x8UN". A
    // count of zero divides by 1.
    const unsigned bits = 8u * format.bytesPerPixel / std::bit_ceil(format.componentCount);
    return sys::format("%ux%u%s", format.componentCount, bits, kSuffixByType[toUnderlying(format.readComponentType)]);
}

Usage usageOfType(NYQTextureType type) {
    // Indexed by the numeric value of the type, so the order must follow NYQTextureType. Positions
    // 4 and 8 share a key, which counts those two types together.
    constexpr Usage kByType[] = {Usage::Texture1D,
                                 Usage::Texture1DArray,
                                 Usage::Texture2D,
                                 Usage::Texture2DArray,
                                 Usage::Texture2DMultisample,
                                 Usage::TextureCube,
                                 Usage::TextureCubeArray,
                                 Usage::Texture3D,
                                 Usage::Texture2DMultisample,
                                 Usage::BufferTexture};
    return kByType[toUnderlying(type)];
}

UsageWords usageOf(const TextureLayout& t, const NYQTextureDescriptor& descriptor) {
    UsageWords usage{usageOfType(t.type)};
    usage.set(Usage::TextureDepthStencil, t.format->isDepthOrStencil());
    usage.set(Usage::UntrackedResource, (descriptor.resourceOptions & NYQResourceHazardTrackingModeUntracked) != 0);
    usage.set(Usage::StorageModeShared, t.storageMode == NYQStorageMode::Shared);
    usage.set(Usage::StorageModePrivate, t.storageMode == NYQStorageMode::Private);
    usage.set(Usage::StorageModeMemoryless, t.isMemoryless());
    usage.set(Usage::TextureUsageUnknown, t.usage == NYQTextureUsageUnknown);
    usage.set(Usage::DisableTextureCompression, !descriptor.allowGPUOptimizedContents);
    usage.set(Usage::ASTCHDR,
              t.pixelFormat == NYQPixelFormat::ASTC4x2RGBA || t.pixelFormat == NYQPixelFormat::ASTC8x4RGBA);
    // Usage bits up to ShaderAtomic have telemetry keys in the same order. Higher bits would hit other features' keys.
    constexpr NYQTextureUsage kPublicUsage = 2 * NYQTextureUsageShaderAtomic - 1;
    // The shift moves usage bit 0 onto the TextureUsageShaderRead key, and the bits above it onto
    // the keys that follow. This works only while all of those keys lie in the first word.
    usage.words[0] |= (t.usage & kPublicUsage) << toUnderlying(Usage::TextureUsageShaderRead);
    return usage;
}

// The unwanted flag outranks everything else in the word. The footprint is checked before the
// lossy test, so an unsupported one is logged and yields the zero Counter, not a lossy or lossless
// count.
Counter lossyTelemetryFromCompressionSettings(ZQVTextureCompressionSettings settings) {
    if (ZQVTextureCompressionSettings::kUnwanted.get(settings.word)) {
        return Counter::TextureCompressionUncompressed;
    }
    if (settings.footprint() > ZQVTextureFootprint::Percent50) {
        ZQV_ERROR("Unsupported compression footprint!");
        return Counter{};
    }
    return settings.isLossy() ? Counter::TextureCompressionLossy : Counter::TextureCompressionLossless;
}

}  // namespace

void recordTextureCreation(ZQVATelemetry& telemetry, const TextureLayout& texture,
                           const NYQTextureDescriptor& descriptor) {
    // Returning here spares the usual case the string building and table search below.
    if (!telemetry.isCapturing()) {
        return;
    }
    telemetry.merge(usageOf(texture, descriptor));
    // A format whose key is not in the table is left out of the format counts, but the other
    // counters still run.
    if (const auto key = std::ranges::find(kFormatClassKeys, formatClassKey(*texture.format));
        key != kFormatClassKeys.end()) {
        telemetry.countFormat(static_cast<size_t>(key - kFormatClassKeys.begin()));
    }
    telemetry.count(lossyTelemetryFromCompressionSettings(texture.settings));
    if (texture.sampleCount > 1) {
        constexpr Counter kBySamplesLog2[] = {Counter::TextureMSAA2x, Counter::TextureMSAA4x, Counter::TextureMSAA8x};
        // 2, 4 and 8 samples give indices 0, 1 and 2. A higher sample count would need another
        // entry in the table.
        telemetry.count(kBySamplesLog2[floorLog2(texture.sampleCount) - 1]);
    }
    if (texture.isSparse()) {
        telemetry.count(texture.format->isDepthOrStencil() ? Counter::SparseTextureDepthStencil
                                                           : Counter::SparseTexture);
    }
}

void recordTextureView(ZQVATelemetry& telemetry, const TextureLayout& view, const TextureLayout& parent) {
    // Only the number of channels is compared. Viewing four channels of 8 bits as one of 32 is a
    // cast here, while a change of component type alone is not.
    const bool isCast = view.format->componentCount != parent.format->componentCount;
    telemetry.merge({Usage::TextureViews, isCast ? Usage::PixelFormatCast : Usage::Unreported});
}

}  // namespace ZQV
