// The platform's half of a device. TravikDevice holds what the kernel keeps for it and is all that resources and
// queues need; TravikNyxelDevice is the base of the driver's device object, and owns one.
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

/// Where in a caller-chosen parent range a pinned sub-allocation is to lie.
struct TravikParentPlacement {
    uint64_t parentAddress = 0;
    uint64_t parentLength = 0;
    uint64_t offset = 0;
};

class TravikDevice {
public:
    /// A device without an object serves code that needs only memory.
    explicit TravikDevice(TravikNyxelDevice* object = nullptr, uint32_t port = kKernexAcceleratorPort);
    /// Every resource must have gone before.
    ~TravikDevice();

    TravikNyxelDevice* object() const { return object_; }
    KernexConnect connection() const { return connection_.get(); }
    uint64_t registryID() const { return registryID_; }
    TravikAddressSpace& addressSpace() const { return *addressSpace_; }
    TravikMemoryInfo& memoryInfo() { return memoryInfo_; }
    const Ref<TravikFenceIndices>& fenceIndices() const { return fenceIndices_; }

    /// A zeroed piece of a buffer that small resources with the same options share. Empty on refusal.
    Ref<TravikSubResource> allocBufferSubData(uint64_t length, NYQResourceOptions options, uint64_t alignment,
                                              const TravikParentPlacement* placement = nullptr);

    /// From then on the device gives back what it and the threads cache: with time whatever is not used, and all of it
    /// under critical memory pressure.
    void startUpkeep();

    /// Empty pointers until they are set, which happens once, before any command buffer is made, and starts the upkeep
    /// if nobody has.
    const TravikResourcePools& hwResourcePools() const { return pools_; }
    void setHwResourcePool(const TravikResourcePools& pools);

    /// The storage of classic command buffers, which is kept for the next one, with the pool buffers that it then has.
    Ref<TravikNyxelCommandBufferStorage> takeStorage();
    void recycleStorage(Ref<TravikNyxelCommandBufferStorage> storage);
    static size_t ownStoragePlace() { return decltype(idleStorages_)::ownPlace(); }

    /// Gives back whatever is only cached.
    void purge() { giveBack(true); }

private:
    struct Upkeep;

    /// Otherwise only what nobody has needed since the last time.
    void giveBack(bool all);
    Ref<TravikArena> newPrimaryBuffer(uint64_t length, NYQResourceOptions options, uint64_t pinnedAddress);
    Ref<TravikSubResource> allocateInParent(uint64_t length, NYQResourceOptions options, uint64_t alignment,
                                            const TravikParentPlacement& placement);
    Ref<TravikSubResource> allocateAnywhere(uint64_t length, NYQResourceOptions options, uint64_t alignment);

    static constexpr size_t kMaxIdleStorages = 32;  ///< Of each thread.

    TravikNyxelDevice* object_;
    std::unique_ptr<KernexConnection> connection_;
    uint64_t registryID_;
    Ref<TravikAddressSpace> addressSpace_;
    Ref<TravikFenceIndices> fenceIndices_;
    TravikMemoryInfo memoryInfo_;
    TravikResourcePools pools_;
    std::atomic<bool> hasPools_ = false;  ///< For the upkeep, which may have begun before.

    sys::PerThread<TravikArenaPool> primaries_;
    sys::UnfairLock pinnedPrimariesLock_;
    /// Each goes with the last of its pieces, so that its addresses can be pinned again.
    std::vector<std::pair<uint64_t, WeakRef<TravikArena>>> pinnedPrimaries_;  ///< With their addresses.
    sys::Stock<Ref<TravikNyxelCommandBufferStorage>> idleStorages_{kMaxIdleStorages};

    std::unique_ptr<Upkeep> upkeep_;
};

/// Null when the device is not connected.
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

    // Hooks that the platform calls. An override calls the base too.

    virtual void _incrementCommandQueueCount() = 0;
    virtual void _decrementCommandQueueCount() = 0;
    virtual void _purgeDevice() { deviceRef_->purge(); }
    virtual void shrinkHeaps() = 0;

private:
    std::unique_ptr<TravikDevice> deviceRef_;
    uint16_t kernelOptions_ = 0;
    uint64_t globalTraceObjectID_ = 0;
    uint64_t segmentByteThreshold_ = 0;
};

}  // namespace nyxel
