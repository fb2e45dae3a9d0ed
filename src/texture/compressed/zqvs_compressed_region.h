// CPU reads and writes of a rectangle in one compressed level, macroblock by macroblock. They allocate nothing, and
// only wait for other threads at macroblocks that the rectangle cuts.
#pragma once

#include "texture/compressed/zqvs_macroblock_addressing.h"

namespace nyxel::sys {
class WorkQueue;
}

namespace ZQV {

/// The properties of a level that the CPU needs to read and write it. They are the same for every slice.
struct CompressedLevel {
    VantorCompressionGen2::Compressor codec;
    uint32_t width;
    uint32_t height;
    MacroblockAddressing addressing;
    bool stagesDataSlots = false;  ///< The codec works on copies of macroblocks, as the memory may be uncached.
    /// Macroblocks that a rectangle cuts are accessed on this serial queue, as another thread may write to the rest.
    sys::WorkQueue* partialMacroblockAccessQueue = nullptr;
};

/// Where a compressed level's data and macroblock headers start in one slice or depth slice.
struct CompressedImage {
    uint8_t* data;
    uint8_t* metadata;
};

/// The region must lie inside the level. `pixels` points to the new value of its top left pixel.
void writeCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, const uint8_t* pixels,
                             size_t bytesPerRow);
void readCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, uint8_t* pixels,
                            size_t bytesPerRow);

}  // namespace ZQV
