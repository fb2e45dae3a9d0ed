// How the driver would lay a texture out, and copies into and out of memory that the caller lays out that way.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/types.h>

#include <array>

namespace nyxel {

/// Initialise the memory, copy into it, finalise it. Calls on one layout must not run at the same time.
class NYQTextureLayout : public NYQDeviceObject {
public:
    using Watermark = std::array<uint64_t, 2>;

    /// The texture's bytes and the watermark after them.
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
    /// Writes the watermark, without which no block-compressed texture can be made over the memory.
    virtual void finalizeTextureMemory(void* memory) = 0;
};

}  // namespace nyxel
