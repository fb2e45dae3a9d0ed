// Argument tables, which hold the bindings of NYQ4 encoders. A table keeps no resource alive. A program can use 31
// buffers, 128 textures and 16 samplers. Calls with an index beyond these limits, or beyond the table's own size, are
// reported and ignored.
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

    // For debuggers and profilers.

    virtual uint32_t bufferBindingCount() const = 0;
    virtual uint32_t textureBindingCount() const = 0;
    virtual uint32_t samplerBindingCount() const = 0;
    virtual void getBufferBindings(std::span<uint64_t> addresses) const = 0;
    virtual void getTextureBindings(std::span<uint64_t> resourceIDs) const = 0;
    // The table's own array of bindings, or null if it stores them in another form.
    virtual const uint64_t* bufferBindings() const = 0;
    virtual const uint64_t* textureBindings() const = 0;
    virtual const uint64_t* samplerBindings() const = 0;
};

}  // namespace nyxel
