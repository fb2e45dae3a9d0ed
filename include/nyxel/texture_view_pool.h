// A run of consecutive resource identifiers that the application fills with texture views, at no object per view.
#pragma once

#include <nyxel/texture.h>

namespace nyxel {

struct NYQResourceViewPoolDescriptor {
    uint32_t resourceViewCount = 0;
    std::string label{};

    // For tools: identifiers that the caller has reserved.

    bool forceBaseResourceID = false;
    uint32_t baseResourceID = 0;
};

/// A pool does not keep the viewed textures and buffers alive. What cannot be viewed gives the null texture. Each
/// setter returns the resource identifier of the first slot that it names, or 0 when the pool doesn't have those slots.
class NYQTextureViewPool : public NYQDeviceObject {
public:
    virtual uint32_t resourceViewCount() const = 0;
    virtual uint64_t baseResourceID() const = 0;

    virtual uint64_t setTextureView(NYQTexture* texture, uint64_t index) = 0;
    virtual uint64_t setTextureView(NYQTexture* texture, const NYQTextureViewDescriptor* descriptor,
                                    uint64_t index) = 0;
    virtual uint64_t setTextureViewFromBuffer(NYQBuffer* buffer, const NYQTextureDescriptor& descriptor,
                                              uint64_t offset, uint64_t bytesPerRow, uint64_t index) = 0;
    virtual uint64_t copyResourceViewsFromPool(NYQTextureViewPool& source, NYQRange sourceRange,
                                               uint64_t destinationIndex) = 0;
};

}  // namespace nyxel
