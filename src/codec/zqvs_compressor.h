// The entry point of the texture codec: turns a macroblock of pixels into the header bytes and the data slot that the
// GPU reads, and back. The GPU fixes every byte. Nothing here allocates, or locks once the lossy layouts are found.
#pragma once

#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {

struct AbreastCoder;

class Compressor {
public:
    /// Empty for a configuration that the format does not have.
    static std::optional<Compressor> find(const CompressorConfig& config);

    const CompressorConfig& config() const { return config_; }
    unsigned macroblockWidth() const { return macroblock_.extent.width; }
    unsigned macroblockHeight() const { return macroblock_.extent.height; }
    size_t bytesPerPixel() const { return macroblock_.pixelBytes; }  // all its samples
    size_t headerBytes() const { return macroblock_.positions.size(); }
    size_t slotBytes() const { return slotBytes_; }

    /// Stores the `width` by `height` pixels at the macroblock's top left corner, and reads no others. More than there
    /// are mean all. Writes every header; the slot's bytes behind the last subblock have no meaning. Returns the bytes
    /// of the slot in use.
    ///
    /// `slotAhead` is the address of a slot that the caller will come to soon, which the processor does not foresee: by
    /// default the one behind this. It is only a hint, and may point anywhere.
    size_t compressMacroblock(const uint8_t* rows, size_t stride, unsigned width, unsigned height,
                              std::span<uint8_t> headers, std::span<uint8_t> slot, uintptr_t slotAhead = 0) const;

    /// Writes every pixel of the macroblock. Any stored bytes are safe: a subblock that is damaged, or that does not
    /// fit what is left of the slot, gets the error colour and takes no bytes. Returns the bytes of the slot in use.
    size_t decompressMacroblock(uint8_t* rows, size_t stride, std::span<const uint8_t> headers,
                                std::span<const uint8_t> slot, uintptr_t slotAhead = 0) const;

private:
    explicit Compressor(const CompressorConfig& config);

    CompressorConfig config_;
    // To find these two anew would add a tenth to the time of a macroblock.
    Macroblock macroblock_;
    const AbreastCoder* abreast_;  ///< Null if the processor or the class has none
    size_t slotBytes_;
};

}  // namespace ZQV::VantorCompressionGen2
