// The platform's part of a device: what resources and queues need, and the base of the driver's device object.
#pragma once

#include "platform/kernex/kernex.h"
#include "platform/system/per_thread.h"
#include "platform/travik/memory/memory_info.h"
#include "platform/travik/memory/resource_pool.h"

#include <nyxel/device.h>

#include <atomic>

namespace nyxel {

class TravikAddressSpace;
class TravikArena;
class TravikArenaPool;
class TravikFenceIndices;
class TravikNyxelCommandBufferStorage;
class TravikNyxelDevice;

/// The place of a sub-allocation in a buffer that is pinned to a GPU address.
struct TravikParentPlacement {
    uint64_t parentAddress = 0;
    uint64_t parentLength = 0;
    uint64_t offset = 0;
};

class TravikDevice {
public:
    /// `object` can be null for code that only needs memory.
    explicit TravikDevice(TravikNyxelDevice* object = nullptr, uint32_t port = kKernexAcceleratorPort);
    /// All resources of the device must be destroyed first.
    ~TravikDevice();

    TravikNyxelDevice* object() const { return object_; }
    KernexConnect connection() const { return connection_.get(); }
    uint64_t registryID() const { return registryID_; }
    TravikAddressSpace& addressSpace() const { return *addressSpace_; }
    TravikMemoryInfo& memoryInfo() { return memoryInfo_; }
    const Ref<TravikFenceIndices>& fenceIndices() const { return fenceIndices_; }

    /// A zeroed piece of a buffer that small resources with equal options share. Empty on failure.
    Ref<TravikSubResource> allocBufferSubData(uint64_t length, NYQResourceOptions options, uint64_t alignment,
                                              const TravikParentPlacement* placement = nullptr);

    /// From now on, regularly releases unused cached memory. Under critical memory pressure, releases all cached
    /// memory.
    void startUpkeep();

    /// Holds only null pointers at first. Call setHwResourcePool() once, before the first command buffer.
    const TravikResourcePools& hwResourcePools() const { return pools_; }
    void setHwResourcePool(const TravikResourcePools& pools);

    /// Recycled storage still holds buffers of the resource pools, as the next command buffer mostly needs the same.
    Ref<TravikNyxelCommandBufferStorage> takeStorage();
    void recycleStorage(Ref<TravikNyxelCommandBufferStorage> storage);
    static size_t ownStoragePlace() { return decltype(idleStorages_)::ownPlace(); }

    void purge() { giveBack(true); }

private:
    struct Upkeep;

    /// Releases cached objects: all, or only those that were not needed since the last call.
    void giveBack(bool all);
    Ref<TravikArena> newPrimaryBuffer(uint64_t length, NYQResourceOptions options, uint64_t pinnedAddress);
    Ref<TravikSubResource> allocateInParent(uint64_t length, NYQResourceOptions options, uint64_t alignment,
                                            const TravikParentPlacement& placement);
    Ref<TravikSubResource> allocateAnywhere(uint64_t length, NYQResourceOptions options, uint64_t alignment);

    static constexpr size_t kMaxIdleStorages = 32;  ///< How many command buffer storages a thread keeps for reuse.

    TravikNyxelDevice* object_;
    std::unique_ptr<KernexConnection> connection_;
    uint64_t registryID_;
    Ref<TravikAddressSpace> addressSpace_;
    Ref<TravikFenceIndices> fenceIndices_;
    TravikMemoryInfo memoryInfo_;
    TravikResourcePools pools_;
    std::atomic<bool> hasPools_ = false;  ///< Whether `pools_` is set. Other threads read it in giveBack().

    sys::PerThread<TravikArenaPool> primaries_;
    sys::UnfairLock pinnedPrimariesLock_;
    /// The arena at each pinned address. It is destroyed with its last resource, so that the address is free again.
    std::vector<std::pair<uint64_t, WeakRef<TravikArena>>> pinnedPrimaries_;
    sys::Stock<Ref<TravikNyxelCommandBufferStorage>> idleStorages_{kMaxIdleStorages};

    std::unique_ptr<Upkeep> upkeep_;
};

/// Null if the device is not connected.
inline KernexConnect TravikDeviceGetConnect(const TravikDevice& device) {
    return device.connection();
}

class TravikNyxelDevice : public NYQDevice {
public:
    bool initWithAcceleratorPort(uint32_t port, uint16_t options);

    TravikDevice& deviceRef() const { return *deviceRef_; }
    uint16_t kernelOptions() const { return kernelOptions_; }
    uint64_t globalTraceObjectID() const { return globalTraceObjectID_; }
    uint64_t segmentByteThreshold() const { return segmentByteThreshold_; }
    void setSegmentByteThreshold(uint64_t bytes) { segmentByteThreshold_ = bytes; }

    uint64_t registryID() const override { return deviceRef_->registryID(); }
    uint64_t currentAllocatedSize() const override;
    Ref<NYQLibrary> newLibraryWithSource(const std::string& source, Ref<NYQError>* error) override;
    Ref<NYQLibrary> newLibraryWithData(NYQData data, Ref<NYQError>* error) override;
    void newLibraryWithSource(std::string source, NewLibraryHandler completionHandler) override;
    Ref<NYQLibrary> newLibraryWithFile(const std::string& path, Ref<NYQError>* error) override;
    Ref<NYQLibrary> newDefaultLibrary() override;
    Ref<NYQLibrary> newLibraryWithStitchedDescriptor(const NYQStitchedLibraryDescriptor& descriptor,
                                                     NYQBinaryArchive* destinationBinaryArchive,
                                                     Ref<NYQError>* error) final;
    Ref<NYQIOCommandQueue> newIOCommandQueueWithDescriptor(const NYQIOCommandQueueDescriptor& descriptor,
                                                           Ref<NYQError>* error) override;
    Ref<NYQFence> newFence() override;
    Ref<NYQSharedEvent> newSharedEvent() override;

    virtual void _incrementCommandQueueCount() = 0;
    virtual void _decrementCommandQueueCount() = 0;
    /// Overrides must call this version.
    virtual void _purgeDevice() { deviceRef_->purge(); }
    virtual void shrinkHeaps() = 0;

private:
    std::unique_ptr<TravikDevice> deviceRef_;
    uint16_t kernelOptions_ = 0;
    uint64_t globalTraceObjectID_ = 0;
    uint64_t segmentByteThreshold_ = 0;
};

}  // namespace nyxel
