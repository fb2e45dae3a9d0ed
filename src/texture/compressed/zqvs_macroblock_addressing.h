// Where the macroblocks of a compressed level lie: their headers in the metadata plane, their slots in the data plane.
// The GPU finds them by the same rules.
#pragma once

#include "codec/zqvs_compressor.h"
#include "hardware/texture/zqvs_morton.h"

namespace ZQV {

/// Headers lie in Morton order over the whole level. Slots lie in groups, stored row by row with Morton order inside:
/// a group is a tile, a single macroblock, or the whole level.
class MacroblockAddressing {
public:
    using Compressor = VantorCompressionGen2::Compressor;

    /// A level of `width` by `height` pixels that is not cut into tiles.
    static MacroblockAddressing twiddled(const Compressor& codec, uint32_t width, uint32_t height);
    /// 16 KiB tiles or packed tiles, whose shape is in pixels.
    static MacroblockAddressing tiled(const Compressor& codec, uint32_t width, uint32_t height, const TileGrid& tiles);
    /// Rows of slots. Empty if such a row is longer than the stride, which a surface may supply.
    static std::optional<MacroblockAddressing> interchange(const Compressor& codec, uint32_t width, uint32_t height,
                                                           uint64_t stride);

    uint64_t getHeaderOffset(uint32_t column, uint32_t row) const {
        return headerOrder_.index(column, row) * headerBytes_;
    }

    uint64_t getDataSlotOffset(uint32_t column, uint32_t row) const {
        return (row >> group_.heightLog2) * groupRowBytes_ + (column >> group_.widthLog2) * groupBytes_ +
               slotOrder_.index(column, row) * slotBytes_;
    }

private:
    MacroblockAddressing(const Compressor& codec, TileShape level, TileShape group, uint64_t groupBytes,
                         uint64_t groupRowBytes);

    MortonOrder headerOrder_;
    MortonOrder slotOrder_;
    TileShape group_;  ///< In macroblocks.
    uint64_t groupBytes_;
    uint64_t groupRowBytes_;
    uint64_t headerBytes_;
    uint64_t slotBytes_;
};

}  // namespace ZQV
