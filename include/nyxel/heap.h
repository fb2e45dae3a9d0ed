// Heaps: one allocation in which an application places many resources.
#pragma once

#include <nyxel/resource.h>

#include <optional>

#include <nyxel/macros_aside.inc>

namespace nyxel {

enum class NYQHeapType : uint8_t {
    Automatic,  ///< The heap chooses the offsets.
    Placement,  ///< The caller chooses the offsets, and resources may overlap.
    Sparse,     ///< A pool of pages for sparse textures.
};

struct NYQHeapDescriptor {
    uint64_t size = 0;
    NYQHeapType type = NYQHeapType::Automatic;
    NYQResourceOptions resourceOptions = NYQResourceStorageModePrivate;
    /// The size of a `Sparse` heap's pages, or of the largest pages that can be mapped to a `Placement` heap. `None`
    /// stands for 16 KiB.
    NYQSparsePageSize sparsePageSize = NYQSparsePageSize::None;

    // For debuggers and profilers.
    uint64_t pinnedGPUAddress = 0;

    bool validateWithDevice(const NYQDevice& device) const;
};

/// Except for sparse textures, resources get the storage mode of their heap, and keep the heap alive. Their memory is
/// not zeroed. Functions that create a resource return an empty Ref if it does not fit, if its offset is not aligned,
/// or if it needs another type of heap.
class NYQHeap : public NYQAllocation {
public:
    NYQAllocationType allocationType() const final { return NYQAllocationType::Heap; }

    virtual NYQHeapType type() const = 0;
    virtual NYQResourceOptions resourceOptions() const = 0;
    NYQStorageMode storageMode() const { return NYQStorageModeOf(resourceOptions()); }
    NYQCPUCacheMode cpuCacheMode() const { return NYQCPUCacheModeOf(resourceOptions()); }
    NYQHazardTrackingMode hazardTrackingMode() const { return NYQHazardTrackingModeOf(resourceOptions()); }

    virtual uint64_t size() const = 0;
    virtual uint64_t usedSize() const = 0;
    virtual uint64_t currentAllocatedSize() const = 0;
    uint64_t allocatedSize() const final { return currentAllocatedSize(); }
    virtual uint64_t maxAvailableSizeWithAlignment(uint64_t alignment) const = 0;
    virtual NYQPurgeableState setPurgeableState(NYQPurgeableState state) = 0;

    virtual Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options) = 0;
    virtual Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options, uint64_t offset) = 0;
    /// Only the descriptor's `length`, `alignment` and `pointerTag` are used.
    virtual Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor& descriptor) = 0;
    virtual Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor& descriptor, uint64_t offset) = 0;
    virtual Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) = 0;
    virtual Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, uint64_t offset) = 0;
    /// Only for a heap in private storage. If `resourceIndex` is 0, the device chooses one.
    virtual Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(
        uint64_t size, std::optional<uint64_t> offset = std::nullopt, uint32_t resourceIndex = 0) = 0;
    virtual Ref<NYQAccelerationStructure> newAccelerationStructureWithDescriptor(
        const NYQAccelerationStructureDescriptor& descriptor, std::optional<uint64_t> offset = std::nullopt) = 0;

    // Not for applications, but for the Nyxel framework and the driver.

    /// Calls `visit` for each resource that must be resident while a pass uses the heap.
    virtual void forEachResource(const std::function<void(NYQResource&)>& visit) const = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
