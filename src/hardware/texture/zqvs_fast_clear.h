// Arguments of the fast-clear programs. These programs fill whole macroblocks of a texture and, if the texture is
// compressed, write the macroblocks' headers.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_texture_format.h"

#include <optional>

namespace ZQV {

enum class FastClearCompression : uint8_t { Percent50 = 4, Percent62, Percent75, Percent75RGB10A2, NotLossy };

struct FastClearArguments {
    std::array<std::byte, 16> value{};
    uint32_t componentSizeCodes = 0;  ///< The code for the component size, repeated in each byte.
    // In macroblocks. X and Y are swapped if the texture's order is ZQVHardwareTextureMemoryOrder::Interchange and its
    // rotation is Rotate90Mirrored, which exchanges rows and columns.
    uint32_t levelWidth = 0;
    uint32_t levelHeight = 0;
    uint32_t originX = 0;
    uint32_t originY = 0;
    uint32_t elementsPerTileRow = 0;  ///< 0 unless `tiled` is set.
    uint32_t sampleCount = 0;
    FastClearCompression compression = FastClearCompression::NotLossy;
    uint8_t reserved = 0;
    uint8_t wideTexels = 0;  ///< Set if the program treats four pixels as one texel.
    uint8_t tiled = 0;
};
static_assert(offsetof(FastClearArguments, levelWidth) == 20 && offsetof(FastClearArguments, compression) == 44);
static_assert(sizeof(FastClearArguments) == 48);

/// What the fast-clear programs must know about one plane of a level.
struct FastClearTarget {
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    uint32_t bytesPerElement = 0;  ///< The size of one sample.
    uint32_t sampleCount = 1;
    uint32_t levelWidth = 1;  ///< In pixels.
    ZQVHardwareTextureMemoryOrder order = ZQVHardwareTextureMemoryOrder::Linear;
    eZQVTextureRotation rotation = eZQVTextureRotation::None;
    ZQVTextureFootprint footprint = ZQVTextureFootprint::Lossless;  ///< Also `Lossless` if uncompressed.
    bool hasLargeTiles = false;                                     ///< Compressed, with tiles of 32 x 32 pixels.
};

/// The programs that clear one plane of a level: one for its texels, and one for its macroblock headers.
struct FastClearPlan {
    FastClearTarget target;
    uint32_t texelSize;      ///< Selects the program that clears the texels.
    uint32_t texelThreads;   ///< How many threads clear the texels of one macroblock.
    uint32_t headerThreads;  ///< How many threads write the headers of one macroblock.
};

namespace BlitDispatchParametersGen2_2 {

inline constexpr std::array<uint32_t, 6> validTexelSize{1, 2, 4, 5, 8, 16};

uint32_t getFastClearShaderTexelSize(const FastClearTarget& target);

/// Empty if the fast-clear programs cannot write the target's format.
std::optional<FastClearPlan> planFastClear(const FastClearTarget& target);

/// `value` is one element. If the format is 10-bit RGBA, each channel in `value` has 16 bits. Origin and level size are
/// in macroblocks.
void setupFastClearArguments(FastClearArguments& out, const void* value, const FastClearTarget& target,
                             uint32_t originX, uint32_t originY, uint32_t levelWidth, uint32_t levelHeight);

}  // namespace BlitDispatchParametersGen2_2
}  // namespace ZQV
