// The API's texture layout, with which an application reads and writes texture memory of its own. It is an internal
// texture without memory, and is bound to the caller's for each call.
#pragma once

#include "platform/travik/resources/texture_layout.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

class ZQVTextureLayout final : public TravikNyxelTextureLayout {
public:
    /// finalizeTextureMemory() writes this behind the texture's data. Change it whenever the layout's rules change.
    static constexpr Watermark kWatermark{0x7C3A'91E5'0B64'D2F8, 0x51A7'7E00'0000'0001};

    /// Whether `memory` holds a finished texture of `size` bytes. It is null without a CPU mapping.
    static bool hasWatermark(const std::byte* memory, uint64_t size, uint64_t available) {
        return memory && rangeFits(size, sizeof kWatermark, available) &&
               loadUnaligned<Watermark>(memory + size) == kWatermark;
    }

    bool initWithDevice(Device& device, const NYQTextureDescriptor& descriptor, bool isHeapOrBufferBacked);

    uint64_t size() const override { return _impl->cpuSize + sizeof kWatermark; }
    uint64_t alignment() const override { return _impl->getBaseAlignment(); }
    NYQSize copyGranularity() const override;
    Watermark watermark() const override { return kWatermark; }

    void initializeTextureMemory(void* memory) override { rebase(memory).initializeMetadata(); }
    void copyFromLinearBytes(const void* bytes, uint64_t linearOffset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                             void* memory, uint64_t slice, uint64_t level, const NYQRegion& region) override;
    void copyFromTextureMemory(const void* memory, uint64_t slice, uint64_t level, const NYQRegion& region, void* bytes,
                               uint64_t linearOffset, uint64_t bytesPerRow, uint64_t bytesPerImage) override;
    void finalizeTextureMemory(void* memory) override;

private:
    /// Binds the texture to `memory`, with GPU addresses that count from 0.
    const Texture& rebase(const void* memory);

    std::optional<Texture> _impl;
};

}  // namespace ZQV
