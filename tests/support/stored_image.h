// Reads and writes one plane of an image in GPU memory, which a texture or its descriptor describes.
#pragma once

#include "platform/system/callable.h"
#include "tests/support/submission_decoder.h"
#include "texture/compressed/zqvs_compressed_region.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

/// Returns the live memory at an address, or throws DecodeError if it must not be accessed.
using GpuMemory = sys::FunctionRef<std::span<uint8_t>(GpuAddress address, uint64_t size, bool writes)>;

class StoredImage {
public:
    using Bytes = std::vector<uint8_t>;

    static StoredImage readThrough(const TextureWords& words);
    static StoredImage writtenThrough(const TextureWords& words);
    /// The texture must not be sparse.
    StoredImage(const Texture& texture, uint32_t slice, uint32_t plane);

    /// The level that the texture descriptor selects, or 0 if the image was made from a Texture.
    uint32_t level() const { return level_; }
    /// In pixels, or in blocks of a block-compressed format.
    BlockSize size(uint32_t level) const { return layout_.levelSizeInBlocks(level); }
    uint32_t depth(uint32_t level) const { return layout_.levelDepth(level); }
    uint32_t elementBytes() const { return layout_.elementBytes(); }
    uint32_t sampleCount() const { return layout_.sampleCount; }
    NYQPixelFormat pixelFormat() const { return layout_.pixelFormat; }
    const TextureLayout& layout() const { return layout_; }
    bool isCompressed(uint32_t level) const { return headers_ != 0 && layout_.isLevelCompressed(level); }
    StoredImage ofArraySlice(uint32_t slice) const;
    GpuAddress pixelAddress(uint32_t level, uint32_t z) const;
    GpuAddress headerAddress(uint32_t level, uint32_t z) const;
    /// False if only the GPU can compress the image.
    bool hasCodec() const { return headers_ == 0 || findCodec(false).has_value(); }
    CompressedLevel compressedLevel(uint32_t level, bool storeRaw = false) const;

    /// Returns the elements of an area, in rows without padding.
    Bytes read(GpuMemory memory, uint32_t level, uint32_t slice, Rect area) const;
    void write(GpuMemory memory, uint32_t level, uint32_t slice, Rect area, const Bytes& rows) const;
    Bytes readAll(GpuMemory memory, uint32_t level, uint32_t slice) const;
    /// With `storeRaw`, pixels are stored uncompressed in a compressed level, as the CPU may do.
    void writeAll(GpuMemory memory, uint32_t level, uint32_t slice, const Bytes& rows, bool storeRaw = false) const;

private:
    StoredImage(const TextureLayout& layout, GpuAddress pixels, GpuAddress headers, uint64_t stride, uint32_t level)
        : layout_(layout), pixels_(pixels), headers_(headers), stride_(stride), level_(level) {}
    static StoredImage named(const TextureWords& words, bool written);

    std::optional<VantorCompressionGen2::Compressor> findCodec(bool storeRaw) const;
    void access(CopyDirection direction, GpuMemory memory, uint32_t level, uint32_t slice, Rect area, uint8_t* rows,
                bool storeRaw = false) const;
    void accessCompressed(CopyDirection direction, GpuMemory memory, uint32_t level, uint32_t slice, Rect area,
                          uint8_t* rows, bool storeRaw) const;

    TextureLayout layout_;  ///< The layout of this plane only.
    GpuAddress pixels_;     ///< The address of level 0.
    GpuAddress headers_;    ///< The address of level 0's compression headers, or 0 if there are none.
    uint64_t stride_;       ///< The length of a row, in units that depend on the memory order.
    uint32_t level_;
};

}  // namespace ZQV
