// Argument tables, the bindings of the newer interface. They hold GPU addresses and resource identifiers, which an
// encoder reads at each draw or dispatch, and keep no resource alive. A call is reported and does nothing if the table
// lacks the index, or if no program can use it (from 31 on for buffers, 128 for textures and 16 for samplers).
#pragma once

#include <nyxel/device_object.h>

#include <span>

namespace nyxel {

struct NYQ4ArgumentTableDescriptor {
    uint8_t maxBufferBindCount = 0;
    uint8_t maxTextureBindCount = 0;
    uint8_t maxSamplerStateBindCount = 0;
    bool supportAttributeStrides = false;
    /// If false, a binding is undefined until it is set.
    bool initializeBindings = false;
    std::string label{};
};

class NYQ4ArgumentTable : public NYQDeviceObject {
public:
    virtual void setAddress(uint64_t gpuAddress, uint32_t index) = 0;
    virtual void setAddress(uint64_t gpuAddress, uint32_t attributeStride, uint32_t index) = 0;
    void setResource(uint64_t resourceID, uint32_t bufferIndex) { setAddress(resourceID, bufferIndex); }
    // A `resourceID` of 0 clears the slot.
    virtual void setTexture(uint64_t resourceID, uint32_t index) = 0;
    virtual void setSamplerState(uint64_t resourceID, uint32_t index) = 0;

    // For tools.

    virtual uint32_t bufferBindingCount() const = 0;
    virtual uint32_t textureBindingCount() const = 0;
    virtual uint32_t samplerBindingCount() const = 0;
    virtual void getBufferBindings(std::span<uint64_t> addresses) const = 0;
    virtual void getTextureBindings(std::span<uint64_t> resourceIDs) const = 0;
    // Null if the table does not keep these bindings as a plain array.
    virtual const uint64_t* bufferBindings() const = 0;
    virtual const uint64_t* textureBindings() const = 0;
    virtual const uint64_t* samplerBindings() const = 0;
};

}  // namespace nyxel
