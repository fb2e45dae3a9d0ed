// The bindings of the newer interface: addresses and resource identifiers, which an encoder takes at each draw or
// dispatch. The table holds no resource. An index that it doesn't have, or that no program can name (from 31 on for a
// buffer, 128 for a texture and 16 for a sampler), is reported, and the call then does nothing.
#pragma once

#include <nyxel/device_object.h>

#include <span>

namespace nyxel {

struct NYQ4ArgumentTableDescriptor {
    uint8_t maxBufferBindCount = 0;
    uint8_t maxTextureBindCount = 0;
    uint8_t maxSamplerStateBindCount = 0;
    bool supportAttributeStrides = false;
    /// Otherwise a binding is undefined until it is set.
    bool initializeBindings = false;
    std::string label{};
};

class NYQ4ArgumentTable : public NYQDeviceObject {
public:
    virtual void setAddress(uint64_t gpuAddress, uint32_t index) = 0;
    virtual void setAddress(uint64_t gpuAddress, uint32_t attributeStride, uint32_t index) = 0;
    void setResource(uint64_t resourceID, uint32_t bufferIndex) { setAddress(resourceID, bufferIndex); }
    // The identifier 0 unbinds.
    virtual void setTexture(uint64_t resourceID, uint32_t index) = 0;
    virtual void setSamplerState(uint64_t resourceID, uint32_t index) = 0;

    // For tools.

    virtual uint32_t bufferBindingCount() const = 0;
    virtual uint32_t textureBindingCount() const = 0;
    virtual uint32_t samplerBindingCount() const = 0;
    virtual void getBufferBindings(std::span<uint64_t> addresses) const = 0;
    virtual void getTextureBindings(std::span<uint64_t> resourceIDs) const = 0;
    // Null when the table keeps no plain array of them.
    virtual const uint64_t* bufferBindings() const = 0;
    virtual const uint64_t* textureBindings() const = 0;
    virtual const uint64_t* samplerBindings() const = 0;
};

}  // namespace nyxel
