// CPU reads and writes of a rectangle of one compressed level, macroblock by macroblock. The walk knows a level only
// by its description, allocates nothing, and takes a lock only for macroblocks that the rectangle cuts.
#pragma once

#include "texture/compressed/zqvs_macroblock_addressing.h"

namespace nyxel::sys {
class WorkQueue;
}

namespace ZQV {

/// One level, whichever its slice.
struct CompressedLevel {
    VantorCompressionGen2::Compressor codec;
    uint32_t width;
    uint32_t height;
    MacroblockAddressing addressing;
    bool stagesDataSlots =
        false;  ///< The codec works on a copy of each slot, because small accesses to the memory are slow.
    /// Serial. Two callers with disjoint rectangles can share a macroblock, so those that are cut take turns here.
    sys::WorkQueue* partialMacroblockAccessQueue = nullptr;
};

/// Where one image of a level starts.
struct CompressedImage {
    uint8_t* data;
    uint8_t* metadata;
};

/// The region lies inside the level. `pixels` is its top left pixel in the client's rows.
void writeCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, const uint8_t* pixels,
                             size_t bytesPerRow);
void readCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, uint8_t* pixels,
                            size_t bytesPerRow);

}  // namespace ZQV
