// Finds the page-table entries of a sparse texture's tiles. For each array slice, the table has the entries of each mip
// level, and then those of the mip tail, which contains all levels smaller than a page.
#pragma once

#include "hardware/texture/zqvs_morton.h"

#include <array>

namespace ZQV {

/// Whether a move's target tiles start or end inside its source, which decides in which order mappings are copied.
enum class SparseOverlapOrder : uint8_t { Apart, StartsInside, EndsInside };

/// A request to the GPU programs that map, unmap or move tiles of a sparse texture, or read its access counters.
struct ZQVSparseTextureConstInputs {
    GpuAddress moveTargetAddress;  ///< For a move: another such record, for the destination's tiles.
    GpuAddress tileTotalAddress;   ///< In the first record of a batch that maps tiles: the batch's SparseTileTotal.
    uint32_t firstTileX;
    uint32_t firstTileY;
    uint32_t pageIndexBase;  ///< The index of the page-table entry with which the mip level begins.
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
    /// Set in requests for the second and further levels of a mip tail. Applications get the access counts of the tail
    /// as a whole, so the counts of these levels are added to those of the first level.
    uint8_t isTailFollowUp;
    std::array<uint8_t, 5> reserved59;
    GpuAddress translationTableAddress;
    /// The heap's queue of free pages (map, unmap), the destination's page table (move), or where access counters go.
    GpuAddress auxiliaryAddress;
    uint32_t heapPageEntry;  ///< The first tile's new page-table entry, if the application chose the memory to map.
    uint32_t pageSizeIn16K;
    SparseOverlapOrder overlapOrder;
    uint8_t isTileTailLevel;
    std::array<uint8_t, 6> reserved90;

    constexpr uint32_t tileCount() const { return tileCountX * tileCountY; }

    /// The index of a tile's page-table entry. `column` and `row` count from the mip level's first tile.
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
    static constexpr BitField<0, 29> kPageNumber{};  ///< The GPU address of the tile's memory, in 16 KiB units.
    /// Set if the application chose the tile's memory, which then never goes to the heap's queue of free pages.
    static constexpr BitField<30> kPlaced{};
    static constexpr BitField<31> kResident{};

    /// The page table alternates between this many 32-bit entries and as many words that hold no entries.
    static constexpr uint32_t kGroupEntries = 256;
    static constexpr uint32_t kBytesPerEntry = 8;

    static constexpr uint32_t wordIndex(uint32_t entry) { return entry + alignDown(entry, kGroupEntries); }
};

struct SparseGeometry {
    uint32_t pageSize = kTileBytes;
    uint32_t width = 1;  ///< The width of the texture's mip level 0 in pixels.
    uint32_t height = 1;
    uint32_t blockWidth = 1;
    uint32_t blockHeight = 1;
    uint32_t bytesPerPixel = 1;  ///< The size of a pixel with all its samples, or of a compressed block.
    uint32_t levelCount = 1;
    /// Where the mip tail begins for the GPU: at the first level that is smaller than a sparse page.
    uint32_t firstTailLevel = 1;
    /// Where the mip tail begins for applications: at the first level that is narrower or lower than a sparse tile.
    uint32_t firstTailLevelAlt = 1;
    /// If set, a mip level's padded size is that of level 0, halved once per level. If not, each level's own size is
    /// padded.
    bool paddedAddressing = false;
};

/// Finds the page-table entries of `tiles`. If `wholeSmallLevels` is set and the mip level is smaller than a tile,
/// finds all entries of the level instead.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect tiles,
                         ZQVSparseTextureConstInputs& out, bool wholeSmallLevels);

/// Finds the page-table entries of the tiles that the region `pixels` touches.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect pixels,
                         ZQVSparseTextureConstInputs& out);

/// The index of the page-table word with a tile's entry. `column` and `row` count from the record's first tile.
constexpr uint32_t get_pte_offset(const ZQVSparseTextureConstInputs& record, uint32_t column, uint32_t row) {
    return SparsePageTable::wordIndex(record.pageIndex(record.firstTileX + column, record.firstTileY + row));
}

struct SparseTableSpan {
    uint64_t start;
    uint64_t end;
};

/// The range of page-table bytes from the entry of the record's first tile to the entry of its last tile.
constexpr SparseTableSpan get_sstt_gpu_va_region_offset(const ZQVSparseTextureConstInputs& record) {
    constexpr uint64_t kWordBytes = sizeof(uint32_t);
    return {kWordBytes * get_pte_offset(record, 0, 0),
            kWordBytes * (uint64_t{get_pte_offset(record, record.tileCountX - 1, record.tileCountY - 1)} + 1)};
}

/// The offset in bytes of a mip level from the start of the mip tail's first page.
uint64_t get_level_offset_within_tail(const SparseGeometry& geometry, uint32_t level);

}  // namespace ZQV
