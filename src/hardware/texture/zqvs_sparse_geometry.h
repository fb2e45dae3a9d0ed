// Where the tiles of a sparse texture stand in its page table. Each slice has a run of entries: the pages of each
// level in turn, then the mip tail, into which the levels smaller than a page are packed.
#pragma once

#include "hardware/texture/zqvs_morton.h"

#include <array>

namespace ZQV {

/// How the destination of a move within one level lies to its source.
enum class SparseOverlapOrder : uint8_t { Apart, StartsInside, EndsInside };

/// The constant block of the GPU's sparse-mapping programs. zqvCalcSparseInputs() fills the tile geometry.
struct ZQVSparseTextureConstInputs {
    GpuAddress moveTargetAddress;  ///< Of a move's second record, which describes the destination.
    GpuAddress tileTotalAddress;   ///< In the first record of a batch of maps.
    uint32_t firstTileX;
    uint32_t firstTileY;
    uint32_t pageIndexBase;  ///< The entry of the level's first page in this slice.
    uint32_t tileBitsX;
    uint32_t tileBitsY;
    uint32_t sparseTileWidthLog2;
    uint32_t sparseTileHeightLog2;
    uint32_t tileCountX;
    uint32_t tileCountY;
    uint8_t groupElements;
    uint8_t elementBytes;
    uint8_t isMap;
    uint8_t isMove;
    uint8_t resetCounters;
    uint8_t squareTile;
    uint8_t
        isTailFollowUp;  ///< The driver added the request, for a level that only the hardware keeps out of the tail.
    std::array<uint8_t, 5> reserved59;
    GpuAddress translationTableAddress;
    /// Where access counters go; the heap's page queue for a map or an unmap; the destination's table for a move.
    GpuAddress auxiliaryAddress;
    uint32_t heapPageEntry;  ///< The entry for the first page of a map that is placed in a heap.
    uint32_t pageSizeIn16K;
    SparseOverlapOrder overlapOrder;
    uint8_t isTileTailLevel;
    std::array<uint8_t, 6> reserved90;

    constexpr uint32_t tileCount() const { return tileCountX * tileCountY; }

    /// The page-table entry of a tile of the level's grid.
    constexpr uint32_t pageIndex(uint32_t column, uint32_t row) const {
        const MortonOrder order({tileBitsX, tileBitsY},
                                squareTile ? MortonOrder::kColumnFirst : MortonOrder::kRowFirst);
        return pageIndexBase + narrow<uint32_t>(order.index(column, row));
    }
};
static_assert(offsetof(ZQVSparseTextureConstInputs, firstTileX) == 16);
static_assert(offsetof(ZQVSparseTextureConstInputs, tileCountY) == 48);
static_assert(offsetof(ZQVSparseTextureConstInputs, elementBytes) == 53);
static_assert(offsetof(ZQVSparseTextureConstInputs, squareTile) == 57);
static_assert(offsetof(ZQVSparseTextureConstInputs, translationTableAddress) == 64);
static_assert(offsetof(ZQVSparseTextureConstInputs, overlapOrder) == 88);
static_assert(sizeof(ZQVSparseTextureConstInputs) == 96);

struct SparsePageTable {
    static constexpr BitField<0, 29> kPageNumber{};  ///< The GPU address in 16 KiB units.
    static constexpr BitField<30> kPlaced{};         ///< The page is not the heap queue's to take back.
    static constexpr BitField<31> kResident{};

    /// Entries come in groups, each followed by as many words that are not entries.
    static constexpr uint32_t kGroupEntries = 256;
    static constexpr uint32_t kBytesPerEntry = 8;

    static constexpr uint32_t wordIndex(uint32_t entry) { return entry + alignDown(entry, kGroupEntries); }
};

struct SparseGeometry {
    uint32_t pageSize = kTileBytes;
    uint32_t width = 1;  ///< Of level 0, in pixels.
    uint32_t height = 1;
    uint32_t blockWidth = 1;
    uint32_t blockHeight = 1;
    uint32_t bytesPerPixel = 1;  ///< Of an element with all its samples.
    uint32_t levelCount = 1;
    uint32_t firstTailLevel = 1;     ///< The first level smaller than a page.
    uint32_t firstTailLevelAlt = 1;  ///< The first level narrower or shorter than a standard tile.
    bool paddedAddressing = false;   ///< Levels are the padded level 0 halved, not their own extents padded.
};

/// The tile form: `tiles` counts standard tiles. With `wholeSmallLevels`, levels from firstTailLevelAlt on are taken
/// whole, and a tail of two pages counts both.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect tiles,
                         ZQVSparseTextureConstInputs& out, bool wholeSmallLevels);

/// The element form: the tiles that a region of pixels touches.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect pixels,
                         ZQVSparseTextureConstInputs& out);

/// The table word of a tile, counted from the record's first.
constexpr uint32_t get_pte_offset(const ZQVSparseTextureConstInputs& record, uint32_t column, uint32_t row) {
    return SparsePageTable::wordIndex(record.pageIndex(record.firstTileX + column, record.firstTileY + row));
}

struct SparseTableSpan {
    uint64_t start;
    uint64_t end;
};

/// The bytes of the table from the entry of the record's first tile to the end of that of its last.
constexpr SparseTableSpan get_sstt_gpu_va_region_offset(const ZQVSparseTextureConstInputs& record) {
    constexpr uint64_t kWordBytes = sizeof(uint32_t);
    return {kWordBytes * get_pte_offset(record, 0, 0),
            kWordBytes * (uint64_t{get_pte_offset(record, record.tileCountX - 1, record.tileCountY - 1)} + 1)};
}

/// Bytes from the start of the tail's first page.
uint64_t get_level_offset_within_tail(const SparseGeometry& geometry, uint32_t level);

}  // namespace ZQV
