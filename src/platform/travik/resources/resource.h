// The platform's part of every resource: the record that it shares with the driver, and the ways to give a resource its
// memory. A resource is constructed empty and then initialised by one init...() call.
#pragma once

#include "platform/system/lock.h"

#include <nyxel/buffer.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <span>

namespace nyxel {

class TravikAllocation;
class TravikDevice;
class TravikMemory;
class TravikSubResource;

/// Any resource, such as a buffer, texture or function table. Its record is `res()`.
using TravikNyxelResource = NYQResource;

/// The kernel's arguments for creating a resource.
struct TravikResourceArgs {
    static constexpr uint32_t kWriteCombined = 0x400;
    static constexpr uint32_t kInAperture = 0x8000;
    static constexpr uint32_t kLinearBytes = 0x01000101;

    uint32_t type = 0;
    uint32_t cacheFlags = 0;  ///< kWriteCombined or 0.
    uint16_t width = 0;
    uint16_t height = 0;
    uint32_t depth = 0;
    uint32_t format = 0;             ///< kLinearBytes for plain memory.
    uint32_t placementFlags = 0;     ///< kInAperture or 0.
    uint64_t protectionOptions = 0;  ///< 0 for unprotected memory.
    uint64_t pinnedGPUAddress = 0;   ///< 0 to let the kernel choose.
    uint64_t requestedSize = 0;      ///< Heaps: the size before rounding.
    uint32_t pageSize = 0;           ///< Heaps: the alignment of their addresses.
    uint32_t reserved52[5]{};
    uint64_t size = 0;
    uint64_t reserved80 = 0;
    /// The driver passes `driverFlags` and `driverData` to the kernel. The platform doesn't read them.
    uint64_t driverFlags = 0;
    uint64_t driverData = 0;

    static constexpr TravikResourceArgs linear(uint64_t size, uint64_t driverFlags, uint32_t placementFlags = 0) {
        return {.width = 1,
                .height = 1,
                .depth = 1,
                .format = kLinearBytes,
                .placementFlags = placementFlags,
                .size = size,
                .driverFlags = driverFlags};
    }
};
static_assert(offsetof(TravikResourceArgs, width) == 8 && offsetof(TravikResourceArgs, placementFlags) == 20);
static_assert(offsetof(TravikResourceArgs, pinnedGPUAddress) == 32 && offsetof(TravikResourceArgs, pageSize) == 48);
static_assert(offsetof(TravikResourceArgs, size) == 72 && offsetof(TravikResourceArgs, driverFlags) == 88);
static_assert(sizeof(TravikResourceArgs) == 104);

/// The kernel allocation behind a resource, for resource lists. Sub-allocations and views use their parent's.
struct TravikResourceInfo {
    uint64_t resourceSize = 0;
    uint32_t resourceID = 0;  ///< 0 for a resource without memory.
};

enum class TravikResourceKind : uint8_t { None = 0, Buffer = 1, Texture = 2, IntersectionFunctionTable = 3, Other = 4 };

/// One bit for each of the 256 resource groups.
using TravikGroupSet = std::array<uint64_t, 4>;

/// The resource groups to which a resource belongs. Writers need a lock, readers don't.
class TravikGroupMembership {
public:
    TravikGroupMembership() = default;
    TravikGroupMembership(const TravikGroupMembership&) = delete;
    ~TravikGroupMembership() { delete words_.load(std::memory_order_relaxed); }

    TravikGroupSet groups() const {
        TravikGroupSet groups{};
        if (const Words* words = words_.load(std::memory_order_acquire)) {
            std::ranges::transform(*words, groups.begin(),
                                   [](const auto& word) { return word.load(std::memory_order_relaxed); });
        }
        return groups;
    }
    void set(uint16_t group, bool member) {
        Words* words = words_.load(std::memory_order_relaxed);
        if (!words && member) {
            words_.store(words = new Words{}, std::memory_order_release);
        }
        if (words) {
            std::atomic<uint64_t>& word = (*words)[group / 64];
            const uint64_t bit = uint64_t{1} << group % 64;
            word.store(member ? word | bit : word & ~bit, std::memory_order_relaxed);
        }
    }

private:
    using Words = std::array<std::atomic<uint64_t>, std::tuple_size_v<TravikGroupSet>>;

    std::atomic<Words*> words_ = nullptr;
};

struct _TravikNyxelResource {
    // The driver writes the members up to `driverData`.
    TravikGroupMembership groupMembership;
    const _TravikNyxelResource* parent = nullptr;  ///< Set for a view, which is in its parent's resource groups.
    /// The address for GPU programs. Differs from `hardwareAddress` only in the aperture, the addresses below 2^32.
    uint64_t programAddress = 0;
    uint64_t length = 0;
    void* cpuAddress = nullptr;
    TravikResourceKind kind = TravikResourceKind::None;
    bool isDriverInternal = false;
    const void* driverData = nullptr;  ///< Its type depends on the kind of resource.

    // The platform writes the members from here on.
    TravikResourceInfo info;
    uint64_t hardwareAddress = 0;     ///< The address for control streams, descriptors and kernel commands.
    void* virtualAddress = nullptr;   ///< Null if the CPU can't access the memory.
    void* metadataAddress = nullptr;  ///< A placement-sparse texture's compression metadata, or buffer's residency map.
    uint64_t allocatedSize = 0;       ///< This resource's share of the allocation.
    uint64_t globalID = 0;            ///< For traces, and to remove the resource from a TravikResourceGroup.
    uint64_t gpuTag = 0;
    NYQResourceOptions options = 0;
    TravikDevice* device = nullptr;
    TravikNyxelResource* object = nullptr;  ///< The resource that owns this record.

    uint8_t storageModeByte() const { return static_cast<uint8_t>(NYQStorageModeOf(options)); }
    uint8_t cacheModeByte() const { return static_cast<uint8_t>(NYQCPUCacheModeOf(options)); }
};

struct TravikMemoryRequest {
    uint64_t size = 0;
    NYQResourceOptions options = 0;
    uint64_t alignment = 1;
    uint64_t gpuAddress = 0;  ///< Pins the resource to this address, unless 0.
    uint64_t gpuTag = 0;
    void* pointer = nullptr;       ///< The caller's memory, to use instead of new memory.
    NYQDeallocator deallocator{};  ///< Frees `pointer`. It is not called if the initialiser fails.
    bool patterned = false;        ///< Lets tests fill new memory with kTravikFreshMemoryPattern.
};

/// A resource's record, which also keeps the resource's memory alive. The initialisers return false on failure.
class TravikResourceRecord : public _TravikNyxelResource {
public:
    bool initWithMemory(TravikDevice& device, const TravikMemoryRequest& request, const TravikResourceArgs& args);
    bool initWithArgs(TravikDevice& device, NYQResourceOptions options, const TravikResourceArgs& args);
    /// Reserves addresses without memory, and allocates `metadataBytes` zeroed bytes at `metadataAddress`.
    bool initPlacementSparse(TravikDevice& device, const TravikMemoryRequest& request, uint64_t metadataBytes,
                             const TravikResourceArgs& args);
    /// Maps the memory behind `ranges` a second time, at new GPU addresses that are contiguous.
    bool initWithAddressRanges(TravikDevice& device, std::span<const NYQAddressRange> ranges,
                               const TravikMemoryRequest& request, const TravikResourceArgs& args);
    /// Uses a shared surface's memory from the start of a plane on, and keeps the surface alive.
    bool initWithPaneo(TravikDevice& device, PaneoSurface& surface, uint32_t plane, TravikMemoryRequest request,
                       const TravikResourceArgs& args);
    /// Uses a piece of a heap, or of a buffer that small resources share.
    bool initWithSubResource(Ref<TravikSubResource> piece, NYQResourceOptions options, uint64_t gpuTag = 0);
    /// Uses the memory of another resource from `offset` on, and keeps that resource alive.
    bool initAsView(TravikNyxelResource& viewed, uint64_t offset = 0);
    bool initWithoutMemory(TravikDevice& device, NYQResourceOptions options);

    const Ref<TravikAllocation>& allocation() const { return allocation_; }
    const Ref<TravikSubResource>& subResource() const { return subResource_; }
    NYQDevice* deviceObject() const;
    void registerWithDevice() const;
    void rememberLabel(std::string label) const;

    NYQPurgeableState exchangePurgeableState(NYQPurgeableState state);
    /// Sets the function that emits the resource's trace event again when a new trace begins. Replaces an earlier one.
    void setAttachedResourceInfoTraceEmitter(std::function<void()> emitter);
    void emitAttachedResourceInfo() const;

private:
    bool begin(TravikDevice& device, NYQResourceOptions options, uint64_t gpuTag);
    bool attach(Ref<TravikAllocation> allocation, uint64_t offset, uint64_t size);

    Ref<TravikAllocation> allocation_;
    Ref<TravikSubResource> subResource_;
    Ref<TravikNyxelResource> viewed_;
    Ref<TravikMemory> metadata_;
    mutable sys::UnfairLock traceLock_;
    std::function<void()> traceEmitter_;
    NYQPurgeableState purgeableState_ = NYQPurgeableState::NonVolatile;
};

inline const TravikResourceRecord& TravikRecordOf(const TravikNyxelResource& resource) {
    return static_cast<const TravikResourceRecord&>(resource.res());
}

/// The base of each kind of resource. `Interface` is NYQBuffer, NYQTexture, and so on.
template <class Interface>
class TravikResource : public Interface {
public:
    TravikResourceRecord _res;

    ~TravikResource() override { _res.rememberLabel(this->label()); }

    bool initWithDevice(TravikDevice& device, NYQResourceOptions options, const TravikResourceArgs& args) {
        return finishInit(_res.initWithArgs(device, options, args));
    }

    uint32_t resourceID() const { return _res.info.resourceID; }
    uint64_t resourceSize() const { return _res.allocatedSize; }

    uint64_t allocatedSize() const override { return _res.allocatedSize; }
    NYQResourceOptions resourceOptions() const override { return _res.options; }
    NYQPurgeableState setPurgeableState(NYQPurgeableState state) override { return _res.exchangePurgeableState(state); }
    void emitResourceInfoTraceEvent() override { _res.emitAttachedResourceInfo(); }

protected:
    TravikResource() {
        _res.object = this;
        this->setRecord(_res);
    }

    /// Every initialiser ends with this call. `succeeded` is whether `_res` was initialised.
    bool finishInit(bool succeeded) {
        if (succeeded) {
            this->setDevice(_res.deviceObject());
            _res.registerWithDevice();
        }
        return succeeded;
    }
};

}  // namespace nyxel
