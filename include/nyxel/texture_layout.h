// The memory layout that the driver would give a texture, and copies to and from memory with that layout.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/types.h>

#include <array>

namespace nyxel {

/// First initialise the memory, then copy into it, and finalise it at the end. Not thread-safe.
class NYQTextureLayout : public NYQDeviceObject {
public:
    using Watermark = std::array<uint64_t, 2>;

    /// The size in bytes, including the watermark that finalizeTextureMemory() writes behind the texture.
    virtual uint64_t size() const = 0;
    virtual uint64_t alignment() const = 0;
    virtual NYQSize copyGranularity() const = 0;
    virtual Watermark watermark() const = 0;

    virtual void initializeTextureMemory(void* memory) = 0;
    virtual void copyFromLinearBytes(const void* bytes, uint64_t linearOffset, uint64_t bytesPerRow,
                                     uint64_t bytesPerImage, void* memory, uint64_t slice, uint64_t level,
                                     const NYQRegion& region) = 0;
    virtual void copyFromTextureMemory(const void* memory, uint64_t slice, uint64_t level, const NYQRegion& region,
                                       void* bytes, uint64_t linearOffset, uint64_t bytesPerRow,
                                       uint64_t bytesPerImage) = 0;
    /// Writes the watermark that marks this layout. Block-compressed textures can only be created over marked memory.
    virtual void finalizeTextureMemory(void* memory) = 0;
};

}  // namespace nyxel
