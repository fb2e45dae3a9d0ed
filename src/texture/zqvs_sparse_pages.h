// The pages of a tier-1 sparse texture, whose page table is the kernel's. The application maps tiles of the page size
// that it chose. The kernel maps pages of 16 KiB, of which a tile has 1, 2 x 2 or 4 x 4.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "texture/zqvs_texture_layout.h"

#include <nyxel/command_queue4.h>

namespace ZQV {

using SparsePageRuns = std::vector<SparseMappingCommand::Entry>;

/// The pages in the operation's region, clipped to its level, as runs of consecutive pages. The region's tiles take
/// consecutive heap pages, row by row. The mip tail counts as one row of tiles in the first of its levels.
SparsePageRuns pageRunsOfUpdate(const TextureLayout& texture, const NYQ4UpdateSparseTextureMappingOperation& operation);

/// The texture whose memory a view shows, as only its layout tells where the pages are. Changes the view's level and
/// slice to those of that texture.
const NYQTexture& wholeTexture(const NYQTexture& texture, uint64_t& level, uint64_t& slice);

/// Logs that a sparse mapping begins outside its level, or in a level or slice that the texture lacks.
[[gnu::cold]] void reportMappingOutside(NYQOrigin tile, uint64_t slice, uint64_t level);

/// Whether the texture can be mapped to these pages of the heap. Reports it if not.
bool checkHeapPages(const NYQHeap* heap, uint64_t firstPage, uint64_t pageCount, const TextureLayout& texture);

/// The runs of pages whose mappings are copied, clipped to both levels. The textures must have the same page size.
SparsePageRuns pageRunsOfCopy(const TextureLayout& source, const TextureLayout& destination,
                              const NYQ4CopySparseTextureMappingOperation& operation);

}  // namespace ZQV
