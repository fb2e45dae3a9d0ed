// Where the macroblock headers and data slots of a compressed level lie. The GPU finds them by the same rules.
#pragma once

#include "codec/zqvs_compressor.h"
#include "hardware/texture/zqvs_morton.h"

namespace ZQV {

/// Headers are in Morton order over the whole level. Data slots are in groups: a tile, a single macroblock, or the
/// whole level. The groups are stored row by row, and have Morton order inside.
class MacroblockAddressing {
public:
    using Compressor = VantorCompressionGen2::Compressor;

    /// For a level without tiles. Sizes are in pixels.
    static MacroblockAddressing twiddled(const Compressor& codec, uint32_t width, uint32_t height);
    /// For a level stored in tiles. `width`, `height` and `tiles.tile` are in pixels.
    static MacroblockAddressing tiled(const Compressor& codec, uint32_t width, uint32_t height, const TileGrid& tiles);
    /// For interchange order, which stores macroblocks row by row. Nothing if a row does not fit into the stride.
    static std::optional<MacroblockAddressing> interchange(const Compressor& codec, uint32_t width, uint32_t height,
                                                           uint64_t stride);

    /// The place of one macroblock. Going on to the next with moveRight() is much faster than at().
    class Place {
    public:
        Place(const MacroblockAddressing& addressing, uint32_t column, uint32_t row)
            : addressing_(addressing),
              headerX_(addressing.headerOrder_.spreadX(column)),
              headerY_(addressing.headerOrder_.spreadY(row)),
              slotX_(addressing.slotOrder_.spreadX(column)),
              slotY_(addressing.slotOrder_.spreadY(row)),
              group_((row >> addressing.group_.heightLog2) * addressing.groupRowBytes_ +
                     (column >> addressing.group_.widthLog2) * addressing.groupBytes_) {}

        uint64_t headerOffset() const { return (headerX_ | headerY_) * addressing_.headerBytes_; }
        uint64_t dataSlotOffset() const { return group_ + (slotX_ | slotY_) * addressing_.slotBytes_; }

        void moveRight() {
            headerX_ = MortonOrder::next(headerX_, addressing_.headerOrder_.xMask());
            slotX_ = MortonOrder::next(slotX_, addressing_.slotOrder_.xMask());
            group_ += slotX_ == 0 ? addressing_.groupBytes_ : 0;
        }

    private:
        const MacroblockAddressing& addressing_;
        uint64_t headerX_, headerY_;  ///< The column's and the row's bits of the header's Morton index.
        uint64_t slotX_, slotY_;
        uint64_t group_;  ///< The byte offset of the tile with the macroblock's data; 0 in a level without tiles.
    };

    Place at(uint32_t column, uint32_t row) const { return {*this, column, row}; }

private:
    MacroblockAddressing(const Compressor& codec, TileShape level, TileShape group, uint64_t groupBytes,
                         uint64_t groupRowBytes);

    MortonOrder headerOrder_;
    MortonOrder slotOrder_;
    TileShape group_;  ///< The shape of a group of data slots, in macroblocks.
    uint64_t groupBytes_;
    uint64_t groupRowBytes_;
    uint64_t headerBytes_;
    uint64_t slotBytes_;
};

}  // namespace ZQV
