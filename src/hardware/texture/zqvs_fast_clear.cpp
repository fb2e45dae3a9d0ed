/*
 * Decides whether the fast-clear programs can clear a plane, and fills in their arguments. Both
 * steps rest on the texel size: `planFastClear` checks it and derives thread counts from it, and
 * `setupFastClearArguments` computes it again to lay out the clear value. The setup doesn't repeat
 * the check, so the target needs a plan first.
 */
#include "hardware/texture/zqvs_fast_clear.h"

#include "hardware/texture/zqvs_morton.h"

namespace ZQV::BlitDispatchParametersGen2_2 {
namespace {

constexpr uint32_t kPixelsPerWideTexel = 4;
constexpr uint32_t kTenBitTexelSize = 5;

bool hasFourTenBitChannels(NYQPixelFormat format) {
    const HardwareFormat stored = formatForPixelFormat(format).readFormat;
    return stored == HardwareFormat::RGBA10 || stored == HardwareFormat::RGBA10Packed;
}

FastClearCompression compressionCode(const FastClearTarget& target) {
    switch (target.footprint) {
        case ZQVTextureFootprint::Percent50: return FastClearCompression::Percent50;
        case ZQVTextureFootprint::Percent62: return FastClearCompression::Percent62;
        case ZQVTextureFootprint::Percent75:
            return formatForPixelFormat(target.pixelFormat).codecClass == CodecClass::RGB10A2
                       ? FastClearCompression::Percent75RGB10A2
                       : FastClearCompression::Percent75;
        default: return FastClearCompression::NotLossy;
    }
}

void storeValue(FastClearArguments& out, const std::byte* value, uint32_t elementBytes, uint32_t texelSize) {
    constexpr uint32_t kWordBytes = 4;
    if (texelSize == kTenBitTexelSize && !out.wideTexels) {
        uint64_t packed = 0;
        for (uint32_t channel = 0; channel < 4; ++channel) {
            // Keeps the upper 10 bits of each 16-bit channel, so 0xFFC0 becomes 0x3FF. The four
            // channels fill 40 bits, which are stored below as 5 bytes, twice in a row.
            packed |= uint64_t{loadUnaligned<uint16_t>(value + 2 * channel)} >> 6 << 10 * channel;
        }
        std::memcpy(&out.value[0], &packed, kTenBitTexelSize);
        std::memcpy(&out.value[kTenBitTexelSize], &packed, kTenBitTexelSize);
    } else if (texelSize != 0) {
        // A texel smaller than a word is repeated to fill one: the bytes AB CD become AB CD AB CD.
        // A 4-byte element with large tiles has a texel size of 16 and is stored four times.
        const size_t bytes = texelSize < kWordBytes ? roundUp(kWordBytes, texelSize) : alignDown(texelSize, kWordBytes);
        for (size_t i = 0; i < std::min(bytes, out.value.size()); ++i) {
            out.value[i] = value[i % elementBytes];
        }
    }
}

/// How many elements a row of the level's tiles holds. The tiles are those of the texture's layout, where lossy
/// compression halves the size of an element with all its samples.
uint32_t elementsPerTileRow(const FastClearTarget& target) {
    const bool isLossy = target.footprint != ZQVTextureFootprint::Lossless;
    // The samples of a pixel count together: 4 bytes with 4 samples give 128 bits, or 64 if lossy.
    const uint32_t bits = 8 * target.bytesPerElement * target.sampleCount >> isLossy;
    const TileShape tile = tileForElementBits(bits).value_or(TileShape{});
    // If the tile is 64 x 64, a width of 100 with one sample is aligned to 128 and gives 64 * 128
    // = 8192.
    return tile.height() * target.sampleCount * alignUp(target.levelWidth, tile.width());
}

uint8_t componentSizeCode(uint32_t componentBytes, uint32_t elementBytes) {
    constexpr uint8_t kOneByte = 0x60;
    constexpr uint8_t kSixteenBytes = 7;
    // A 4-byte component gets 3, but a 16-byte one gets 7 and not 15.
    return componentBytes == 1 ? kOneByte : elementBytes == 16 ? kSixteenBytes : uint8_t(componentBytes - 1);
}

}  // namespace

uint32_t getFastClearShaderTexelSize(const FastClearTarget& target) {
    if (hasFourTenBitChannels(target.pixelFormat)) {
        return kTenBitTexelSize;
    }
    return target.bytesPerElement * (target.hasLargeTiles ? kPixelsPerWideTexel : 1);
}

std::optional<FastClearPlan> planFastClear(const FastClearTarget& target) {
    using enum HardwareFormat;
    constexpr std::array kPaddedWords{R10, R12, RG10, RG12};
    const uint32_t texelSize = getFastClearShaderTexelSize(target);
    // A texel size of 8 * 4 = 32, from an 8-byte element with large tiles, isn't in the list and
    // gives no plan.
    if (std::ranges::count(validTexelSize, texelSize) == 0 ||
        std::ranges::count(kPaddedWords, formatForPixelFormat(target.pixelFormat).readFormat) != 0) {
        return std::nullopt;
    }
    // Rounding up gives a 1-byte texel one thread instead of none, and a 5-byte texel three.
    return FastClearPlan{target, texelSize, (texelSize + 1) / 2, target.hasLargeTiles ? 4u : 1u};
}

void setupFastClearArguments(FastClearArguments& out, const void* value, const FastClearTarget& target,
                             uint32_t originX, uint32_t originY, uint32_t levelWidth, uint32_t levelHeight) {
    const uint32_t texelSize = getFastClearShaderTexelSize(target);
    const uint32_t componentBytes = target.hasLargeTiles ? texelSize / kPixelsPerWideTexel : texelSize;
    // Must come before `storeValue`, which reads `wideTexels` from `out` and relies on the value
    // bytes that it doesn't write being zero.
    out = {.componentSizeCodes = 0x01010101u * componentSizeCode(componentBytes, target.bytesPerElement),
           .levelWidth = levelWidth,
           .levelHeight = levelHeight,
           .originX = originX,
           .originY = originY,
           .sampleCount = target.sampleCount,
           .compression = compressionCode(target),
           .wideTexels = target.hasLargeTiles,
           .tiled = target.order == ZQVHardwareTextureMemoryOrder::Tiled};
    if (target.order == ZQVHardwareTextureMemoryOrder::Interchange &&
        target.rotation == eZQVTextureRotation::Rotate90Mirrored) {
        std::swap(out.levelWidth, out.levelHeight);
        std::swap(out.originX, out.originY);
    }
    storeValue(out, static_cast<const std::byte*>(value), target.bytesPerElement, texelSize);
    if (out.tiled) {
        // Uses the target's level width, which is in pixels, and not the `levelWidth` argument,
        // which is in macroblocks.
        out.elementsPerTileRow = elementsPerTileRow(target);
    }
}

}  // namespace ZQV::BlitDispatchParametersGen2_2
