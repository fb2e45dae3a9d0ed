// Consecutive resource identifiers that the application assigns to texture views, without an object for each view.
#pragma once

#include <nyxel/texture.h>

namespace nyxel {

struct NYQResourceViewPoolDescriptor {
    uint32_t resourceViewCount = 0;
    std::string label{};
    bool forceBaseResourceID = false;  ///< Begins the pool at `baseResourceID`, which a debugger has reserved.
    uint32_t baseResourceID = 0;
};

/// A pool does not keep the viewed textures and buffers alive. Setters return the resource identifier of the first view
/// that they set, or 0 if the pool is too small. A view that cannot be made becomes the null texture.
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
