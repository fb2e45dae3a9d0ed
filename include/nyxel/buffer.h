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
    NYQStorageMode storageMode = NYQStorageMode::Shared;  ///< ORed into `resourceOptions`.
    uint64_t alignment = 1;
    uint64_t pointerTag = 0;

    uint64_t pinnedGPUAddress = 0;  ///< 0 lets the device choose.
    /// The start of a shared allocation that contains `pinnedGPUAddress`. 0: the buffer gets an allocation of its own.
    uint64_t parentGPUAddress = 0;
    uint64_t parentGPUSize = 0;

    // The members from here on say where the memory comes from. If several are set, the first one counts. If none is
    // set, the buffer gets new memory, which is zeroed.
    NYQSparsePageSize placementSparsePageSize = NYQSparsePageSize::None;
    std::vector<NYQAddressRange> addressRanges{};
    PaneoSurface* paneo = nullptr;
    void* contents = nullptr;  ///< Copied into new memory or, with `noCopy`, used in place.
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

    /// A texture that shares the buffer's memory. `offset` and `bytesPerRow` are multiples of 16. If `bytesPerRow` is
    /// 0, or the format is block-compressed, the pixels lie as in an NYQTextureLayout, and `offset` is a multiple of
    /// its alignment(). For a block-compressed format, such a layout must have written the memory.
    virtual Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor&, uint64_t /*offset*/,
                                                     uint64_t /*bytesPerRow*/) {
        return nullptr;
    }

    /// A tensor that shares the buffer's memory from `offset` bytes on, with the descriptor's strides.
    Ref<NYQTensor> newTensorWithDescriptor(const NYQTensorDescriptor& descriptor, uint64_t offset,
                                           Ref<NYQError>* error = nullptr);

    /// Names a part of the buffer for debugging tools.
    virtual void addDebugMarker(std::string_view marker, NYQRange range);
    virtual void removeAllDebugMarkers();

    /// For debuggers: the address of the allocation that a sub-allocated buffer shares; 0 for any other buffer.
    virtual uint64_t parentGPUAddress() const { return 0; }
    virtual uint64_t parentGPUSize() const { return 0; }
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
