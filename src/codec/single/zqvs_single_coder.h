// The coder that takes one subblock at a time. It serves every class, form and processor.
#pragma once

#include "codec/format/zqvs_macroblock.h"
#include "codec/single/zqvs_subblock_kernels.h"

namespace ZQV::VantorCompressionGen2 {

/// Callers go through a picture from left to right, and the processor does not follow so many rows by itself. This is
/// only a hint, so it may point beyond the rows.
template <bool kForWriting>
[[gnu::always_inline]] inline void announceRowsAhead(const uint8_t* rows, size_t stride, unsigned height) {
    constexpr uintptr_t kBytesAhead = 128;
    for (unsigned y = 0; y < height; ++y) {
        __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + kBytesAhead),
                           kForWriting, 2);
    }
}

/// `rows` are the macroblock's.
class SingleCoder {
public:
    SingleCoder(const Macroblock& macroblock, size_t stride)
        : macroblock_(macroblock),
          stride_(stride),
          grid_(macroblock.grid(stride)),
          kernels_(SubblockKernels::find(macroblock.format.pixelClass)) {}

    /// `valid` is that part of the macroblock.
    StoredSubblock compress(size_t index, const uint8_t* rows, Extent valid, uint8_t* data) const;

    /// Returns the bytes of the slot in use.
    size_t compressAll(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const;

    /// The same, with every subblock in the raw form.
    size_t storeUncompressed(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const;

    /// Returns the bytes that the subblock took.
    size_t decompress(size_t index, uint8_t header, std::span<const uint8_t> data, uint8_t* rows) const;
    /// The subblocks from `index` on, of which the first one starts at `used`. Returns where the last one ends.
    size_t decompressFrom(size_t index, const uint8_t* headers, std::span<const uint8_t> slot, size_t used,
                          uint8_t* rows) const;

private:
    const Macroblock& macroblock_;
    size_t stride_;
    Macroblock::Grid grid_;
    const SubblockKernels& kernels_;
};

}  // namespace ZQV::VantorCompressionGen2
