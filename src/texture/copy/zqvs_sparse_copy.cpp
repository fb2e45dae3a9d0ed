/*
 * Copies a region of a sparse level page by page on the CPU. The region is cut at tile borders,
 * and each part finds its page through the page table. If that page is resident, the kernel copies
 * between it and the matching place in the linear rows. Page table and pages are both reached
 * through sparseMemory.
 */
#include "texture/copy/zqvs_sparse_copy.h"

#include "hardware/texture/zqvs_sparse_geometry.h"

namespace ZQV {

void copySparseRegion(TwiddleFunc kernel, std::byte* sparseMemory, const zqvsTwiddledBlockInfo& plane,
                      const zqvsSparseInfo& sparse, TileShape levelShape, LinearRows linear, Rect region,
                      uint32_t depthSlice) {
    if (!sparseMemory || !linear.first) {
        return;
    }
    const SparseGeometry geometry{
        plane.pageSize,      plane.width,      plane.height,          plane.blockWidth,         plane.blockHeight,
        plane.bytesPerPixel, plane.levelCount, sparse.firstTailLevel, sparse.firstTailLevelAlt, plane.paddedAddressing};
    ZQVSparseTextureConstInputs tiles{};
    zqvCalcSparseInputs(geometry, sparse.slice, sparse.level, {}, tiles);
    const TileShape tile{tiles.sparseTileWidthLog2, tiles.sparseTileHeightLog2};
    // These masks have no bits above a tile, so the higher bits of x and y drop out. That is why
    // copyPart can pass the level's coordinates unchanged.
    const TwiddledAddressing inPage = TwiddledAddressing::plain(levelShape.clampedTo(tile));
    const uint64_t tailOffset = get_level_offset_within_tail(geometry, sparse.level);
    const std::byte* table = sparseMemory + uint64_t{sparse.sliceStride} * depthSlice;

    const auto copyPart = [&](Rect part) {
        const uint32_t entryIndex = tiles.pageIndex(part.x >> tile.widthLog2, part.y >> tile.heightLog2) +
                                    narrow<uint32_t>(tailOffset / plane.pageSize);
        const auto entry = loadUnaligned<uint32_t>(table + SparsePageTable::wordIndex(entryIndex) * sizeof(uint32_t));
        // Parts without a resident page are skipped, so a read leaves their bytes in the linear
        // rows as they were.
        if (SparsePageTable::kResident.get(entry)) {
            const GpuAddress page = GpuAddress{SparsePageTable::kPageNumber.get(entry)} * kTileBytes;
            const uint64_t clientOffset =
                (part.y - region.y) * linear.pitch + (part.x - region.x) * plane.bytesPerPixel;
            // Subtracting the base address turns the page's GPU address into an offset in
            // sparseMemory. Whole pages of the tail offset are already in the entry index, so only
            // the rest is added.
            kernel(sparseMemory + (page - sparse.baseAddress) + tailOffset % plane.pageSize, inPage,
                   {linear.first + clientOffset, linear.pitch}, part);
        }
    };
    const uint32_t right = region.x + region.width;
    const uint32_t bottom = region.y + region.height;
    for (uint32_t y = region.y, nextY; y < bottom; y = nextY) {
        nextY = std::min(alignUp(y + 1, tile.height()), bottom);
        for (uint32_t x = region.x, nextX; x < right; x = nextX) {
            // The + 1 guarantees progress from a tile border. With tiles 128 wide, x from 100 to
            // 300 gives the parts 100 to 128, 128 to 256 and 256 to 300.
            nextX = std::min(alignUp(x + 1, tile.width()), right);
            copyPart({x, y, nextX - x, nextY - y});
        }
    }
}

}  // namespace ZQV
