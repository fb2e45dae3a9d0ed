// The argument record of the fast-clear programs, which write whole macroblocks and their headers directly. Texture
// fills run them as compute work, and a render pass that only clears runs them as draws.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_texture_format.h"

#include <optional>

namespace ZQV {

enum class FastClearCompression : uint8_t { Percent50 = 4, Percent62, Percent75, Percent75RGB10A2, NotLossy };

struct FastClearArguments {
    std::array<std::byte, 16> value{};
    uint32_t componentSizeCodes = 0;  ///< The same code in each byte.
    // In macroblocks. A mirrored quarter turn swaps each pair.
    uint32_t levelWidth = 0;
    uint32_t levelHeight = 0;
    uint32_t originX = 0;
    uint32_t originY = 0;
    uint32_t elementsPerTileRow = 0;  ///< Of the tiled order.
    uint32_t sampleCount = 0;
    FastClearCompression compression = FastClearCompression::NotLossy;
    uint8_t reserved = 0;
    uint8_t wideTexels = 0;  ///< Four pixels form one of the program's texels.
    uint8_t tiled = 0;
};
static_assert(offsetof(FastClearArguments, levelWidth) == 20 && offsetof(FastClearArguments, compression) == 44);
static_assert(sizeof(FastClearArguments) == 48);

/// What the programs must know of one level of one plane.
struct FastClearTarget {
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    uint32_t bytesPerElement = 0;  ///< Of one sample.
    uint32_t sampleCount = 1;
    uint32_t levelWidth = 1;  ///< In pixels.
    ZQVHardwareTextureMemoryOrder order = ZQVHardwareTextureMemoryOrder::Linear;
    eZQVTextureRotation rotation = eZQVTextureRotation::None;
    ZQVTextureFootprint footprint = ZQVTextureFootprint::Lossless;  ///< Lossless too for a level without headers.
    bool hasLargeTiles = false;                                     ///< Compressed in 32 x 32 interchange tiles.
};

/// The programs that clear one plane of a level, for its texels and for their headers. TextureLayout::planFastClear()
/// gives it.
struct FastClearPlan {
    FastClearTarget target;
    uint32_t texelSize;  ///< Names the texels' program.
    // For each macroblock.
    uint32_t texelThreads;
    uint32_t headerThreads;
};

namespace BlitDispatchParametersGen2_2 {

inline constexpr std::array<uint32_t, 6> validTexelSize{1, 2, 4, 5, 8, 16};

uint32_t getFastClearShaderTexelSize(const FastClearTarget& target);

/// Nothing for wide texels of 8 bytes, or where a program would have to take the padding out of words of 10 or 12 bits.
std::optional<FastClearPlan> planFastClear(const FastClearTarget& target);

/// `value` is one element in the texture's format, or four 16-bit components where the texel size is 5. The origin and
/// the level's extent count macroblocks.
void setupFastClearArguments(FastClearArguments& out, const void* value, const FastClearTarget& target,
                             uint32_t originX, uint32_t originY, uint32_t levelWidth, uint32_t levelHeight);

}  // namespace BlitDispatchParametersGen2_2
}  // namespace ZQV
