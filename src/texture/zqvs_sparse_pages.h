// The pages of a tier-1 sparse texture, whose page table the kernel keeps. The application counts in tiles of the page
// size that it asked for; the kernel counts in 16 KiB pages, of which such a tile has 1, 2 x 2 or 4 x 4.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "texture/zqvs_texture_layout.h"

#include <nyxel/command_queue4.h>

namespace ZQV {

using SparsePageRuns = std::vector<SparseMappingCommand::Entry>;

/// The runs of pages under the region, clipped to its level. Its tiles take consecutive heap pages, row by row. Empty
/// for an operation that names nothing. The mip tail counts as one row of tiles in its first level.
SparsePageRuns pageRunsOfUpdate(const TextureLayout& texture, const NYQ4UpdateSparseTextureMappingOperation& operation);

/// For a mapping that begins outside its level, or names a level or a slice that the texture lacks.
[[gnu::cold]] void reportMappingOutside(NYQOrigin tile, uint64_t slice, uint64_t level);

/// Whether a mapping can take these pages of a heap, counted in the texture's page size. Reports why it cannot.
bool checkHeapPages(const NYQHeap* heap, uint64_t firstPage, uint64_t pageCount, uint32_t pageSize);

/// The textures have the same page size. The region is clipped to both levels.
SparsePageRuns pageRunsOfCopy(const TextureLayout& source, const TextureLayout& destination,
                              const NYQ4CopySparseTextureMappingOperation& operation);

}  // namespace ZQV
