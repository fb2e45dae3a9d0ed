/*
 * Merges what an application's descriptor asks for with what the texture's memory allows.
 * textureParamsFor settles compression first: settingsFor starts from the descriptor's wishes in
 * askedSettings, then adjusts them for one of three kinds of memory: no shared surface, an
 * uncompressed one or a compressed one. Only a compressed surface can make it fail, and then no
 * parameters are built. The conversion table serves both directions, so its order ties
 * conversionOf and conversionMatrixOf together.
 */
#include "texture/zqvs_texture_creation.h"

#include "device/zqvs_device.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "platform/paneo/paneo.h"
#include "platform/system/log.h"

#include <nyxel/buffer.h>

namespace ZQV {
namespace {

using Settings = ZQVTextureCompressionSettings;
using Footprint = ZQVTextureFootprint;
using Conversion = eZQVColorSpaceConversion;

/// Indexed by NYQColorSpaceConversionMatrix.
constexpr std::array kConversions{Conversion::None,
                                  Conversion::Custom0,
                                  Conversion::Custom1,
                                  Conversion::Custom2,
                                  Conversion::Custom3,
                                  Conversion::StandardVideoRange,
                                  Conversion::StandardFullRange,
                                  Conversion::HighDefinitionVideoRange,
                                  Conversion::HighDefinitionFullRange,
                                  Conversion::WideGamutVideoRange,
                                  Conversion::WideGamutFullRange};

// Checks the range before indexing: a matrix value of 11 or more, past the table's end, becomes
// None.
Conversion conversionOf(NYQColorSpaceConversionMatrix matrix) {
    return toUnderlying(matrix) < kConversions.size() ? kConversions[toUnderlying(matrix)] : Conversion::None;
}

// Relies on Percent50 being the highest valid footprint. Values from the descriptor and from Paneo
// both pass through this cast, so their numbering must match Footprint's; larger values become
// Lossless.
Footprint footprintOf(uint32_t value) {
    return value <= toUnderlying(Footprint::Percent50) ? Footprint(value) : Footprint::Lossless;
}

Settings askedSettings(const NYQTextureDescriptor& descriptor) {
    const bool never = descriptor.compressionType == NYQTextureCompressionType::Never;
    // A refusal beats a request: Always with allowGPUOptimizedContents off gives unwanted = true
    // and always = false, so kUnwanted is set and kRequested is not. The asked footprint survives
    // that case, while Never also resets it to Lossless.
    const bool unwanted = never || !descriptor.allowGPUOptimizedContents;
    const bool always = !unwanted && descriptor.compressionType == NYQTextureCompressionType::Always;
    return {
        Settings::kRequested(always) | Settings::kCompressCPUWrites(always) | Settings::kUnwanted(unwanted) |
        Settings::kFootprint(never ? Footprint::Lossless : footprintOf(toUnderlying(descriptor.compressionFootprint))) |
        Settings::kWriteAccessPattern(descriptor.writeAccessPattern)};
}

/// Whether the texture is a render target with 10-bit integer channels, which must stay uncompressed. Render passes
/// store its pixels as two 16-bit channels, and the codec would code these differently.
bool storesOtherChannels(const NYQTextureDescriptor& descriptor) {
    // An unknown usage may include rendering, so it counts as a target.
    const bool isTarget =
        descriptor.usage == NYQTextureUsageUnknown || (descriptor.usage & NYQTextureUsageRenderTarget) != 0;
    return isTarget && formatForPixelFormat(descriptor.pixelFormat).drawBufferFormat == DrawBufferFormat::Uint1010102;
}

/// Why the texture cannot use the compressed surface as its memory; null if it can.
const char* surfaceRefusal(const Device& device, const NYQTextureDescriptor& descriptor, Footprint asked,
                           Footprint stored) {
    // Percent50 accepts any lossy surface, so Percent50 over a Percent62 surface passes. A
    // Lossless request passes both footprint checks.
    if (asked == Footprint::Percent50 && stored == Footprint::Lossless) {
        return "ZQV: Texture creation failed: Requesting lossy compression on lossless compressed Paneo.";
    }
    // These two footprints must match exactly: Percent62 over a Percent50 surface is refused.
    if ((asked == Footprint::Percent75 || asked == Footprint::Percent62) && asked != stored) {
        return "ZQV: Texture creation failed: Mismatched Paneo compression footprint.";
    }
    // Keeps just the two write flags, so the comparison below is true for shader writes without
    // the compressed-write flag.
    const NYQTextureUsage writes = descriptor.usage & (NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite);
    if (device.switches.compressedWriteValidation && writes == NYQTextureUsageShaderWrite &&
        descriptor.compressionType != NYQTextureCompressionType::Always) {
        return "ZQV: Texture creation failed: Compression unsupported with usage flags.";
    }
    return nullptr;
}

std::optional<Settings> settingsFor(const Device& device, const NYQTextureDescriptor& descriptor,
                                    const TextureBacking& backing) {
    const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
    Settings settings = askedSettings(descriptor);
    // Without a surface the descriptor's wishes stay, and bits are only added. Depth and stencil
    // formats request compression even if the descriptor doesn't.
    if (!backing.paneo) {
        return Settings{settings.word | Settings::kRequested(backing.isCompressedPaneo || format.isDepthOrStencil()) |
                        Settings::kUnwanted(storesOtherChannels(descriptor))};
    }
    // Over an uncompressed surface, compression stays possible only if the descriptor asked for
    // Always; otherwise it is marked unwanted.
    if (!backing.isCompressedPaneo) {
        return Settings{settings.word | Settings::kUnwanted(!Settings::kRequested.get(settings.word))};
    }
    // The surface's pixels are already compressed, so a texture with compression disabled could
    // not read them.
    if (settings.isDisabled()) {
        return std::nullopt;
    }

    const auto stored = [&](uint32_t plane) {
        return footprintOf(PaneoGetCompressionFootprintOfPlane(*backing.paneo, plane));
    };
    if (const char* refusal = surfaceRefusal(device, descriptor, settings.footprint(), stored(backing.plane))) {
        sys::log(sys::LogLevel::Error, refusal);
        sys::log(sys::LogLevel::Info, refusal);
        return std::nullopt;
    }
    // The surface's footprint replaces the asked one, because it describes the pixels in memory.
    // Asking for Percent50 over Percent62 ends with Percent62.
    settings.word |= Settings::kRequested(true) | Settings::kCompressedSurface(true);
    Settings::kFootprint.set(settings.word, stored(backing.plane));
    // Only a texture that starts at plane 0 covers the second color plane too. That plane is
    // queried separately, as footprints are kept per plane.
    if (backing.plane == 0 && format.hasSecondColorPlane()) {
        Settings::kPlane1Footprint.set(settings.word, stored(1));
    }
    return settings;
}

}  // namespace

// Keeps a pointer to the buffer, which must outlive the backing. A nonzero page size here makes
// textureParamsFor treat the texture as sparse.
TextureBacking TextureBacking::overBuffer(const NYQBuffer& buffer, uint64_t bytesPerRow) {
    return {.buffer = &buffer,
            .bytesPerRow = bytesPerRow,
            .sparsePageSize = narrow<uint32_t>(NYQSparsePageSizeInBytes(buffer.placementSparsePageSize()))};
}

std::optional<TextureParams> textureParamsFor(const Device& device, const NYQTextureDescriptor& d,
                                              const TextureBacking& backing) {
    const std::optional<Settings> settings = settingsFor(device, d, backing);
    if (!settings) {
        return std::nullopt;
    }
    // The backing's page size decides whether the texture is sparse; the descriptor's own page
    // size only sets placementSparse.
    const bool isSparse = backing.sparsePageSize != 0;
    // The order is only a request, which TextureLayout may replace, for example with the surface's
    // own order. The view starts with all mipmap levels. Surface and buffer pointers are borrowed,
    // and an out-of-range rotation becomes None.
    return TextureParams{
        .requestedOrder = isSparse ? ZQVHardwareTextureMemoryOrder::Twiddled : ZQVHardwareTextureMemoryOrder::Tiled,
        .type = d.textureType,
        .pixelFormat = d.pixelFormat,
        .usage = d.usage,
        .storageMode = d.storageMode(),
        .cpuCacheMode = NYQCPUCacheModeOf(d.resourceOptions),
        .settings = *settings,
        .colorSpaceConversion = conversionOf(d.colorSpaceConversionMatrix),
        .rotation = d.rotation <= NYQTextureRotation::Rotate90Mirrored ? d.rotation : NYQTextureRotation::None,
        .swizzle = d.swizzle,
        .width = narrow<uint32_t>(d.width),
        .height = narrow<uint32_t>(d.height),
        .depth = narrow<uint32_t>(d.depth),
        .mipmapLevelCount = narrow<uint32_t>(d.mipmapLevelCount),
        .sampleCount = narrow<uint32_t>(d.sampleCount),
        .arrayLength = narrow<uint32_t>(d.arrayLength),
        .viewLevelCount = narrow<uint32_t>(d.mipmapLevelCount),
        .bytesPerRow = backing.bytesPerRow,
        .requestedSparsePageSize = backing.sparsePageSize,
        .sparseSurfaceDefaultValue = isSparse ? d.sparseSurfaceDefaultValue : 0,
        .placementSparse = d.placementSparsePageSize != NYQSparsePageSize::None,
        .surface = backing.paneo,
        .surfacePlane = backing.plane,
        .surfaceSlice = backing.slice,
        .bufferSurface = backing.buffer ? backing.buffer->paneo() : nullptr,
        .allowNPOT = backing.allowNPOT,
        .twiddledOnly = (backing.paneo || backing.buffer) && isTwiddledOnlyFormat(d.pixelFormat),
        .heapOrBufferBacked = backing.isHeapBacked || backing.buffer,
        .resourceIndex = d.resourceIndex};
}

// Reverses conversionOf by position: StandardVideoRange sits at index 5, so it returns matrix
// value 5. A conversion that isn't in the table returns 0, the index of None.
NYQColorSpaceConversionMatrix conversionMatrixOf(eZQVColorSpaceConversion conversion) {
    const auto found = std::ranges::find(kConversions, conversion);
    return NYQColorSpaceConversionMatrix(found != kConversions.end() ? found - kConversions.begin() : 0);
}

}  // namespace ZQV
