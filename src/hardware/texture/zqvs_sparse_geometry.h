// Where a sparse texture's tiles are in its page table. For each slice, the table has the pages of each level, and then
// those of the mip tail, which contains all levels smaller than a page.
#pragma once

#include "hardware/texture/zqvs_morton.h"

#include <array>

namespace ZQV {

/// The position of the destination relative to the source, for a move within one level.
enum class SparseOverlapOrder : uint8_t { Apart, StartsInside, EndsInside };

/// The constant block of the GPU's sparse-mapping programs. zqvCalcSparseInputs() sets the tile members.
struct ZQVSparseTextureConstInputs {
    GpuAddress moveTargetAddress;  ///< The address of a move's second record, which describes the destination.
    GpuAddress tileTotalAddress;   ///< Only set in the first record of a batch of mappings.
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
    /// Set if the driver has added the request itself, for a level that applications see as a part of the mip tail, but
    /// that the hardware stores in pages of its own.
    uint8_t isTailFollowUp;
    std::array<uint8_t, 5> reserved59;
    GpuAddress translationTableAddress;
    /// For counters: where they are written. For a map or unmap: the heap's page queue. For a move: the destination's
    /// page table.
    GpuAddress auxiliaryAddress;
    uint32_t heapPageEntry;  ///< The entry for the first page of a mapping to given pages of a heap.
    uint32_t pageSizeIn16K;
    SparseOverlapOrder overlapOrder;
    uint8_t isTileTailLevel;
    std::array<uint8_t, 6> reserved90;

    constexpr uint32_t tileCount() const { return tileCountX * tileCountY; }

    /// The page-table entry of a tile.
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
    /// Set if the page must not be returned to the heap's queue.
    static constexpr BitField<30> kPlaced{};
    static constexpr BitField<31> kResident{};

    /// Page-table entries are stored in groups of this many words. An equal number of words for other purposes follows
    /// each group.
    static constexpr uint32_t kGroupEntries = 256;
    static constexpr uint32_t kBytesPerEntry = 8;

    static constexpr uint32_t wordIndex(uint32_t entry) { return entry + alignDown(entry, kGroupEntries); }
};

struct SparseGeometry {
    uint32_t pageSize = kTileBytes;
    uint32_t width = 1;  ///< The width of level 0 in pixels.
    uint32_t height = 1;
    uint32_t blockWidth = 1;
    uint32_t blockHeight = 1;
    uint32_t bytesPerPixel = 1;  ///< The size of an element with all its samples.
    uint32_t levelCount = 1;
    uint32_t firstTailLevel = 1;     ///< The first level that is smaller than a page.
    uint32_t firstTailLevelAlt = 1;  ///< The first level that is narrower or lower than a standard tile.
    /// If set, a level's size is the padded level 0, halved for each level, and otherwise its own padded size.
    bool paddedAddressing = false;
};

/// Describes a region, given in standard tiles, to the sparse-mapping programs. With `wholeSmallLevels`, levels from
/// firstTailLevelAlt on are used as a whole, with both pages of a two-page tail.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect tiles,
                         ZQVSparseTextureConstInputs& out, bool wholeSmallLevels);

/// Describes a region, given in pixels, to the sparse-mapping programs.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect pixels,
                         ZQVSparseTextureConstInputs& out);

/// The index of a tile's word in the page table. `column` and `row` count from the record's first tile.
constexpr uint32_t get_pte_offset(const ZQVSparseTextureConstInputs& record, uint32_t column, uint32_t row) {
    return SparsePageTable::wordIndex(record.pageIndex(record.firstTileX + column, record.firstTileY + row));
}

struct SparseTableSpan {
    uint64_t start;
    uint64_t end;
};

/// The range of bytes in the page table from the record's first tile to its last.
constexpr SparseTableSpan get_sstt_gpu_va_region_offset(const ZQVSparseTextureConstInputs& record) {
    constexpr uint64_t kWordBytes = sizeof(uint32_t);
    return {kWordBytes * get_pte_offset(record, 0, 0),
            kWordBytes * (uint64_t{get_pte_offset(record, record.tileCountX - 1, record.tileCountY - 1)} + 1)};
}

/// In bytes from the start of the tail's first page.
uint64_t get_level_offset_within_tail(const SparseGeometry& geometry, uint32_t level);

}  // namespace ZQV
