// The arguments of the fast-clear programs, which write whole macroblocks and their headers. Texture fills run them as
// compute work, and render passes that only clear run them as draws.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_texture_format.h"

#include <optional>

namespace ZQV {

enum class FastClearCompression : uint8_t { Percent50 = 4, Percent62, Percent75, Percent75RGB10A2, NotLossy };

struct FastClearArguments {
    std::array<std::byte, 16> value{};
    uint32_t componentSizeCodes = 0;  ///< Contains the same code in each byte.
    // In macroblocks. Width and height are swapped for a texture with Rotate90Mirrored.
    uint32_t levelWidth = 0;
    uint32_t levelHeight = 0;
    uint32_t originX = 0;
    uint32_t originY = 0;
    uint32_t elementsPerTileRow = 0;  ///< Only for the tiled order.
    uint32_t sampleCount = 0;
    FastClearCompression compression = FastClearCompression::NotLossy;
    uint8_t reserved = 0;
    uint8_t wideTexels = 0;  ///< Set if the program treats four pixels as one texel.
    uint8_t tiled = 0;
};
static_assert(offsetof(FastClearArguments, levelWidth) == 20 && offsetof(FastClearArguments, compression) == 44);
static_assert(sizeof(FastClearArguments) == 48);

/// What the programs must know about one plane of a level.
struct FastClearTarget {
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    uint32_t bytesPerElement = 0;  ///< The size of one sample.
    uint32_t sampleCount = 1;
    uint32_t levelWidth = 1;  ///< In pixels.
    ZQVHardwareTextureMemoryOrder order = ZQVHardwareTextureMemoryOrder::Linear;
    eZQVTextureRotation rotation = eZQVTextureRotation::None;
    ZQVTextureFootprint footprint = ZQVTextureFootprint::Lossless;  ///< Also `Lossless` for a level without headers.
    /// Set for a level that is compressed in 32 x 32 interchange tiles.
    bool hasLargeTiles = false;
};

/// The programs that clear one plane of a level: one for its texels, and one for its headers. See
/// TextureLayout::planFastClear().
struct FastClearPlan {
    FastClearTarget target;
    uint32_t texelSize;  ///< Selects the program for the texels.
    // The number of threads for each macroblock.
    uint32_t texelThreads;
    uint32_t headerThreads;
};

namespace BlitDispatchParametersGen2_2 {

inline constexpr std::array<uint32_t, 6> validTexelSize{1, 2, 4, 5, 8, 16};

uint32_t getFastClearShaderTexelSize(const FastClearTarget& target);

/// Empty for wide texels of 8 bytes, and for channels of 10 or 12 bits in padded words, which the programs cannot
/// write.
std::optional<FastClearPlan> planFastClear(const FastClearTarget& target);

/// `value` is one element in the texture's format or, for a texel size of 5, four 16-bit components. Origin and level
/// size are in macroblocks.
void setupFastClearArguments(FastClearArguments& out, const void* value, const FastClearTarget& target,
                             uint32_t originX, uint32_t originY, uint32_t levelWidth, uint32_t levelHeight);

}  // namespace BlitDispatchParametersGen2_2
}  // namespace ZQV
