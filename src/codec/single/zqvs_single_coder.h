// Compresses and decompresses textures one subblock at a time.
#pragma once

#include "codec/format/zqvs_macroblock.h"
#include "codec/single/zqvs_subblock_kernels.h"

namespace ZQV::VantorCompressionGen2 {

/// Prefetches pixels further right, even beyond the rows' ends. The processor can't follow so many rows by itself.
template <bool kForWriting>
[[gnu::always_inline]] inline void prefetchRowsAhead(const uint8_t* rows, size_t stride, unsigned height) {
    constexpr uintptr_t kBytesAhead = 128;
    for (unsigned y = 0; y < height; ++y) {
        __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + kBytesAhead),
                           kForWriting, 2);
    }
}

/// Codes the subblocks of one macroblock, whose top left pixel is at `rows`.
class SingleCoder {
public:
    SingleCoder(const Macroblock& macroblock, size_t stride)
        : macroblock_(macroblock),
          stride_(stride),
          grid_(macroblock.grid(stride)),
          kernels_(SubblockKernels::find(macroblock.format.pixelClass)) {}

    /// `valid` is the part of the macroblock that is inside the picture.
    StoredSubblock compress(size_t index, const uint8_t* rows, Extent valid, uint8_t* data) const;

    /// Returns the total size of the compressed subblocks, which are written to `slot` one after another.
    size_t compressAll(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const;

    /// Writes all subblocks to `slot` without compression. Returns their total size.
    size_t storeUncompressed(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const;

    /// Returns the size of the compressed subblock, with which `data` starts, or 0 if it is damaged.
    size_t decompress(size_t index, uint8_t header, std::span<const uint8_t> data, uint8_t* rows) const;
    /// Decodes the subblocks from `index` on, which start at offset `used` in `slot`. Returns the offset of their end.
    size_t decompressFrom(size_t index, const uint8_t* headers, std::span<const uint8_t> slot, size_t used,
                          uint8_t* rows) const;

private:
    const Macroblock& macroblock_;
    size_t stride_;
    Macroblock::Grid grid_;
    const SubblockKernels& kernels_;
};

}  // namespace ZQV::VantorCompressionGen2
