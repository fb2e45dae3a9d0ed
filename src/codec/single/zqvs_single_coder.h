// Codes one subblock at a time, for every class, form and processor.
#pragma once

#include "codec/format/zqvs_macroblock.h"
#include "codec/single/zqvs_subblock_kernels.h"

namespace ZQV::VantorCompressionGen2 {

/// Prefetches pixels further right. Callers go through a picture from left to right, in more rows than the processor
/// can follow by itself. The addresses may be outside the rows.
template <bool kForWriting>
[[gnu::always_inline]] inline void prefetchRowsAhead(const uint8_t* rows, size_t stride, unsigned height) {
    constexpr uintptr_t kBytesAhead = 128;
    for (unsigned y = 0; y < height; ++y) {
        __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + kBytesAhead),
                           kForWriting, 2);
    }
}

/// Codes the subblocks of one macroblock. `rows` are always those of the whole macroblock.
class SingleCoder {
public:
    SingleCoder(const Macroblock& macroblock, size_t stride)
        : macroblock_(macroblock),
          stride_(stride),
          grid_(macroblock.grid(stride)),
          kernels_(SubblockKernels::find(macroblock.format.pixelClass)) {}

    /// `valid` is the macroblock's valid part.
    StoredSubblock compress(size_t index, const uint8_t* rows, Extent valid, uint8_t* data) const;

    /// Returns the number of bytes used in the slot.
    size_t compressAll(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const;

    /// Stores every subblock raw. Returns the number of bytes used in the slot.
    size_t storeUncompressed(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const;

    /// Returns the number of bytes that the subblock takes.
    size_t decompress(size_t index, uint8_t header, std::span<const uint8_t> data, uint8_t* rows) const;
    /// Decodes the subblocks from `index` on. The first one starts at offset `used` in the slot. Returns where the last
    /// one ends.
    size_t decompressFrom(size_t index, const uint8_t* headers, std::span<const uint8_t> slot, size_t used,
                          uint8_t* rows) const;

private:
    const Macroblock& macroblock_;
    size_t stride_;
    Macroblock::Grid grid_;
    const SubblockKernels& kernels_;
};

}  // namespace ZQV::VantorCompressionGen2
