// Buffers: untyped GPU memory.
#pragma once

#include <nyxel/resource.h>

#include <vector>

#include <nyxel/macros_aside.inc>

namespace nyxel {

struct NYQAddressRange {
    uint64_t address = 0;
    uint64_t length = 0;
};

struct NYQBufferDescriptor {
    uint64_t length = 0;
    NYQResourceOptions resourceOptions = 0;
    NYQStorageMode storageMode = NYQStorageMode::Shared;  ///< Added to the options.
    uint64_t alignment = 1;
    uint64_t pointerTag = 0;

    uint64_t pinnedGPUAddress = 0;  ///< 0 lets the device choose.
    /// A range around the pinned address that the buffer may share with others.
    uint64_t parentGPUAddress = 0;
    uint64_t parentGPUSize = 0;

    // Where the memory comes from. The first of these that is given holds; with none, it is new and zeroed.
    NYQSparsePageSize placementSparsePageSize = NYQSparsePageSize::None;
    std::vector<NYQAddressRange> addressRanges{};
    PaneoSurface* paneo = nullptr;
    void* contents = nullptr;  ///< Copied into new memory, unless `noCopy` makes these bytes the buffer's.
    bool noCopy = false;
    NYQDeallocator deallocator{};
};

class NYQBuffer : public NYQResource {
public:
    virtual uint64_t length() const = 0;
    /// Null when the CPU cannot reach the memory.
    virtual void* contents() const = 0;
    virtual uint64_t gpuAddress() const = 0;
    virtual NYQSparsePageSize placementSparsePageSize() const = 0;
    /// Null unless the buffer wraps a shared surface.
    virtual PaneoSurface* paneo() const = 0;

    /// A texture over the bytes from `offset` on. Both numbers are multiples of 16. A block-compressed format takes
    /// no row pitch, and needs memory that a texture layout has filled and finalised.
    virtual Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor&, uint64_t /*offset*/,
                                                     uint64_t /*bytesPerRow*/) {
        return nullptr;
    }

    /// A tensor with the descriptor's strides, from `offset` bytes into the buffer on.
    Ref<NYQTensor> newTensorWithDescriptor(const NYQTensorDescriptor& descriptor, uint64_t offset,
                                           Ref<NYQError>* error = nullptr);

    /// Names a part of the buffer for debugging tools.
    virtual void addDebugMarker(std::string_view marker, NYQRange range);
    virtual void removeAllDebugMarkers();

    // For tools.
    /// The range that a sub-allocated buffer shares with others; 0 for any other buffer.
    virtual uint64_t parentGPUAddress() const { return 0; }
    virtual uint64_t parentGPUSize() const { return 0; }
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
