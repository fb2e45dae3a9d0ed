// Resources, which are the objects that own GPU memory, and the options that they are made with.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/types.h>

#include <functional>

#include <nyxel/macros_aside.inc>

namespace nyxel {

enum class NYQCPUCacheMode : uint8_t { Default = 0, WriteCombined = 1 };
enum class NYQStorageMode : uint8_t { Shared = 0, Managed = 1, Private = 2, Memoryless = 3 };
enum class NYQHazardTrackingMode : uint8_t { Default = 0, Untracked = 1, Tracked = 2 };
enum class NYQPurgeableState : uint8_t { KeepCurrent = 1, NonVolatile = 2, Volatile = 3, Empty = 4 };
enum class NYQSparsePageSize : uint32_t { None = 0, Size16K = 101, Size64K = 102, Size256K = 103 };

constexpr uint64_t NYQSparsePageSizeInBytes(NYQSparsePageSize pageSize) {
    switch (pageSize) {
        case NYQSparsePageSize::Size16K: return 16384;
        case NYQSparsePageSize::Size64K: return 65536;
        case NYQSparsePageSize::Size256K: return 262144;
        default: return 0;
    }
}

/// The cache mode in bits 0-3, the storage mode in bits 4-7, the hazard tracking mode in bits 8-9, and flags.
using NYQResourceOptions = uint64_t;
inline constexpr NYQResourceOptions NYQResourceCPUCacheModeWriteCombined = 0x1;
inline constexpr NYQResourceOptions NYQResourceStorageModeShared = 0x00;
inline constexpr NYQResourceOptions NYQResourceStorageModeManaged = 0x10;
inline constexpr NYQResourceOptions NYQResourceStorageModePrivate = 0x20;
inline constexpr NYQResourceOptions NYQResourceStorageModeMemoryless = 0x30;
inline constexpr NYQResourceOptions NYQResourceHazardTrackingModeUntracked = 0x100;
inline constexpr NYQResourceOptions NYQResourceHazardTrackingModeTracked = 0x200;
/// Gives private memory a CPU mapping, for the driver's use.
inline constexpr NYQResourceOptions NYQResourceCPUMapped = 0x20000;
/// A texture with this option has no CPU mapping, whatever its storage mode.
inline constexpr NYQResourceOptions NYQResourceNoCPUAccess = 0x80000;

constexpr NYQCPUCacheMode NYQCPUCacheModeOf(NYQResourceOptions options) {
    return static_cast<NYQCPUCacheMode>(options & 0xF);
}
constexpr NYQStorageMode NYQStorageModeOf(NYQResourceOptions options) {
    return static_cast<NYQStorageMode>((options >> 4) & 0xF);
}
constexpr NYQHazardTrackingMode NYQHazardTrackingModeOf(NYQResourceOptions options) {
    return static_cast<NYQHazardTrackingMode>((options >> 8) & 0x3);
}
constexpr NYQResourceOptions NYQResourceOptionsFor(NYQStorageMode mode) {
    return (static_cast<NYQResourceOptions>(mode) << 4) & 0xF0;
}

/// How a pass uses a resource that its programs reach without a binding.
using NYQResourceUsage = uint64_t;
inline constexpr NYQResourceUsage NYQResourceUsageRead = 1;
inline constexpr NYQResourceUsage NYQResourceUsageWrite = 2;
inline constexpr NYQResourceUsage NYQResourceUsageSample = 4;

/// Called once, when a resource that uses the caller's memory no longer needs it.
using NYQDeallocator = std::function<void(void* bytes, uint64_t length)>;

enum class NYQAllocationType : uint8_t { Resource = 1, Heap = 2, RenderPipeline = 3, ComputePipeline = 4, Other = 5 };

/// The base class of everything that a residency set can hold.
class NYQAllocation : public NYQDeviceObject {
public:
    virtual uint64_t allocatedSize() const = 0;
    virtual NYQAllocationType allocationType() const = 0;

    /// For the driver and the Nyxel framework: the resource that owns this allocation's memory. Null for pipelines.
    virtual NYQResource* backingResource() { return nullptr; }

protected:
    /// Many commands hold an allocation at once. share() avoids contention for the allocation's reference count.
    NYQAllocation() { Hold::share(*this); }
};

struct _TravikNyxelResource;

class NYQResource : public NYQAllocation {
public:
    NYQAllocationType allocationType() const final { return NYQAllocationType::Resource; }

    virtual NYQResourceOptions resourceOptions() const = 0;
    NYQStorageMode storageMode() const { return NYQStorageModeOf(resourceOptions()); }
    NYQCPUCacheMode cpuCacheMode() const { return NYQCPUCacheModeOf(resourceOptions()); }
    NYQHazardTrackingMode hazardTrackingMode() const { return NYQHazardTrackingModeOf(resourceOptions()); }

    /// Returns the state before the call.
    virtual NYQPurgeableState setPurgeableState(NYQPurgeableState state) = 0;

    // Not for applications, but for the Nyxel framework and the driver.

    NYQResource* backingResource() override { return this; }
    /// What the driver knows about this resource's memory, such as its GPU address.
    _TravikNyxelResource& res() { return *record_; }
    const _TravikNyxelResource& res() const { return *record_; }

    /// Describes this resource to a profiling trace that began after the resource was made.
    virtual void emitResourceInfoTraceEvent() = 0;

protected:
    void setRecord(_TravikNyxelResource& record) { record_ = &record; }

private:
    _TravikNyxelResource* record_ = nullptr;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
