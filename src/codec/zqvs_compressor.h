// The entry point of the texture codec: converts a macroblock of pixels to the header bytes and the data slot that the
// GPU reads, and back. The GPU defines every byte. Nothing here allocates memory, or takes a lock once the lossy
// layouts are computed.
#pragma once

#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {

struct AbreastCoder;

class Compressor {
public:
    /// Empty if the format has no such configuration.
    static std::optional<Compressor> find(const CompressorConfig& config);

    const CompressorConfig& config() const { return config_; }
    unsigned macroblockWidth() const { return macroblock_.extent.width; }
    unsigned macroblockHeight() const { return macroblock_.extent.height; }
    size_t bytesPerPixel() const { return macroblock_.pixelBytes; }  // Includes all samples.
    size_t headerBytes() const { return macroblock_.positions.size(); }
    size_t slotBytes() const { return slotBytes_; }

    /// Stores the `width` by `height` pixels at the macroblock's top left corner, and reads no others. Larger values
    /// mean the whole macroblock. Writes all headers. Returns the number of bytes used in the slot, whose other bytes
    /// are undefined.
    ///
    /// `slotAhead` is the address of a slot that the caller will need soon, for prefetching. By default, that is the
    /// slot behind this one. Any address is safe.
    size_t compressMacroblock(const uint8_t* rows, size_t stride, unsigned width, unsigned height,
                              std::span<uint8_t> headers, std::span<uint8_t> slot, uintptr_t slotAhead = 0) const;

    /// Writes every pixel of the macroblock. Any stored bytes are safe: a subblock that is damaged, or does not fit the
    /// rest of the slot, becomes the error colour and takes no bytes. Returns the number of bytes used in the slot.
    size_t decompressMacroblock(uint8_t* rows, size_t stride, std::span<const uint8_t> headers,
                                std::span<const uint8_t> slot, uintptr_t slotAhead = 0) const;

private:
    explicit Compressor(const CompressorConfig& config);

    CompressorConfig config_;
    // The members below are derived from `config_`. Looking them up for each macroblock would add a tenth to its time.
    Macroblock macroblock_;
    const AbreastCoder* abreast_;  ///< Null if the processor or the pixel class has no abreast coder.
    size_t slotBytes_;
};

}  // namespace ZQV::VantorCompressionGen2
