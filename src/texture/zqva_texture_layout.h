// With the API's texture layout, an application copies pixels to and from texture memory that it has allocated itself.
#pragma once

#include "platform/travik/resources/texture_layout.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

class ZQVTextureLayout final : public TravikNyxelTextureLayout {
public:
    /// finalizeTextureMemory() writes this behind the texture's data. Change it whenever the layout's rules change.
    static constexpr Watermark kWatermark{0x7C3A'91E5'0B64'D2F8, 0x51A7'7E00'0000'0001};

    /// Whether finalizeTextureMemory() has marked the memory, which may be null, as a texture of `size` bytes.
    static bool hasWatermark(const std::byte* memory, uint64_t size, uint64_t available) {
        return memory && rangeFits(size, sizeof kWatermark, available) &&
               loadUnaligned<Watermark>(memory + size) == kWatermark;
    }

    bool initWithDevice(Device& device, const NYQTextureDescriptor& descriptor, bool isHeapOrBufferBacked);

    uint64_t size() const override { return _impl->cpuSize + sizeof kWatermark; }
    uint64_t alignment() const override { return _impl->getBaseAlignment(); }
    NYQSize copyGranularity() const override;
    Watermark watermark() const override { return kWatermark; }
    bool isCompressed() const { return _impl->hasMetadata(); }

    void initializeTextureMemory(void* memory) override { rebase(memory).initializeMetadata(); }
    void copyFromLinearBytes(const void* bytes, uint64_t linearOffset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                             void* memory, uint64_t slice, uint64_t level, const NYQRegion& region) override;
    void copyFromTextureMemory(const void* memory, uint64_t slice, uint64_t level, const NYQRegion& region, void* bytes,
                               uint64_t linearOffset, uint64_t bytesPerRow, uint64_t bytesPerImage) override;
    void finalizeTextureMemory(void* memory) override;

private:
    /// Returns the layout's texture, bound to the caller's memory. It has no GPU address, as only the CPU uses it.
    const Texture& rebase(const void* memory);

    std::optional<Texture> _impl;
};

}  // namespace ZQV
