// The entry point of the texture codec: converts a macroblock of pixels to the GPU's compressed format, and back.
// Nothing here allocates memory. Only the first uses of a lossy format take a lock, to compute its tables.
#pragma once

#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {

struct AbreastCoder;

class Compressor {
public:
    /// Empty if the GPU has no compressed format for this configuration.
    static std::optional<Compressor> find(const CompressorConfig& config);

    const CompressorConfig& config() const { return config_; }
    unsigned macroblockWidth() const { return macroblock_.extent.width; }
    unsigned macroblockHeight() const { return macroblock_.extent.height; }
    size_t bytesPerPixel() const { return macroblock_.pixelBytes; }  // Includes all samples.
    size_t headerBytes() const { return macroblock_.positions.size(); }
    size_t slotBytes() const { return slotBytes_; }

    /// Compresses the `width` by `height` pixels from `rows` on, as far as they are in the macroblock, and reads no
    /// others. Writes all headers. Returns the number of bytes used in `slot`, whose other bytes are undefined.
    /// Prefetches `slotAhead`, where a later call's `slot` may be. Any address is safe, and 0 stands for the memory
    /// behind `slot`.
    size_t compressMacroblock(const uint8_t* rows, size_t stride, unsigned width, unsigned height,
                              std::span<uint8_t> headers, std::span<uint8_t> slot, uintptr_t slotAhead = 0) const;

    /// Writes every pixel of the macroblock. Any headers and data are safe: a subblock that is damaged, or goes beyond
    /// `slot`, is filled with the error colour and takes no bytes. Returns the number of bytes used in `slot`.
    size_t decompressMacroblock(uint8_t* rows, size_t stride, std::span<const uint8_t> headers,
                                std::span<const uint8_t> slot, uintptr_t slotAhead = 0) const;

private:
    explicit Compressor(const CompressorConfig& config);

    CompressorConfig config_;
    // The members below are derived from `config_`. Looking them up for each macroblock would add a tenth to its time.
    Macroblock macroblock_;
    const AbreastCoder* abreast_;  ///< Null if this processor or `CodecClass` needs `SingleCoder`.
    size_t slotBytes_;
};

}  // namespace ZQV::VantorCompressionGen2
