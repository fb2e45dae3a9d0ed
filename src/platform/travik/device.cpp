#include "platform/travik/device.h"

#include "platform/nyxel/file.h"
#include "platform/nyxel/library.h"
#include "platform/system/delayed_action.h"
#include "platform/system/fork.h"
#include "platform/system/host.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena_pool.h"
#include "platform/travik/memory/mapped_memory.h"
#include "platform/travik/memory/storage.h"
#include "platform/travik/trace.h"
#include "support/zqvs_math.h"

#include <nyxel/io_command_queue.h>

#include <cstring>

#include <malloc.h>

namespace nyxel {
namespace {

constexpr uint64_t kRegistryIDBase = uint64_t{1} << 32;
/// Sub-allocations are rounded up to multiples of this size, as smaller gaps would be useless and slow down searches.
constexpr uint64_t kSubAllocationGranule = 256;
constexpr std::chrono::seconds kTrimInterval{10};
constexpr std::chrono::milliseconds kReturnDelay{500};
/// With fewer released resources than this, it isn't worth returning their memory (about 2 KB each) to the system.
constexpr size_t kLeastReturnedResources = 4000;

/// Returns freed memory to the operating system after a delay. That is slow, so further calls during the delay have no
/// effect.
void returnFreedMemorySoon() {
    const auto make = [] {
        return sys::DelayedAction(kReturnDelay, [] {
            TravikTrimMappedMemory(true);
            malloc_trim(0);
        });
    };
    sys::onlyOne(make).request();
}

}  // namespace

struct TravikDevice::Upkeep {
    Upkeep(TravikDevice& owner, const Ref<sys::WorkQueue>& queue)
        : device(owner),
          timer(queue,
                [this] {
                    device.giveBack(false);
                    returnFreedMemory(false);
                }),
          pressure(queue, [this](sys::MemoryPressure level) {
              if (level == sys::MemoryPressure::Critical) {
                  device.purge();
                  returnFreedMemory(true);
              }
          }) {
        timer.schedule(kTrimInterval, kTrimInterval);
    }

    /// Unless it is urgent, does nothing until more than half of the device's resources have been released.
    void returnFreedMemory(bool isUrgent) {
        const auto [count, mostCount] = device.memoryInfo().prune();
        mostResources = std::max(mostResources, mostCount);
        if (isUrgent || mostResources > 2 * count + kLeastReturnedResources) {
            returnFreedMemorySoon();
            mostResources = count;
        }
    }

    TravikDevice& device;
    size_t mostResources = 0;  ///< The largest number of live resources since returnFreedMemory() last returned memory.
    sys::Timer timer;
    sys::MemoryPressureSource pressure;
};

TravikDevice::TravikDevice(TravikNyxelDevice* object, uint32_t port)
    : object_(object),
      connection_(KernexServiceOpen(port)),
      registryID_(kRegistryIDBase | port),
      addressSpace_(makeRef<TravikAddressSpace>()),
      fenceIndices_(makeRef<TravikFenceIndices>()) {}

TravikDevice::~TravikDevice() {
    upkeep_.reset();
    purge();
    // Reported only in tests: when a process ends, other threads may destroy a device before its resources.
    if (const size_t left = addressSpace_->allocationCount(); left != 0 && travikControl().onViolation) {
        travikControl().reportViolation("%zu resources are left when their device goes", left);
    }
}

Ref<TravikArena> TravikDevice::newPrimaryBuffer(uint64_t length, NYQResourceOptions options, uint64_t pinnedAddress) {
    auto buffer = makeRef<TravikNyxelBuffer>();
    if (!buffer->initWithDevice(*this, length, {.size = length, .options = options, .gpuAddress = pinnedAddress}, {})) {
        return nullptr;
    }
    return makeRef<TravikArena>(std::move(buffer));
}

Ref<TravikSubResource> TravikDevice::allocateInParent(uint64_t length, NYQResourceOptions options, uint64_t alignment,
                                                      const TravikParentPlacement& placement) {
    Ref<TravikArena> parent;  // Declared before the guard, so that the arena is destroyed without the lock.
    const std::lock_guard guard(pinnedPrimariesLock_);
    std::erase_if(pinnedPrimaries_, [](const auto& entry) { return entry.second.expired(); });
    for (const auto& [address, arena] : pinnedPrimaries_) {
        if (address == placement.parentAddress) {
            parent = arena.lock();
        }
    }
    if (!parent && (parent = newPrimaryBuffer(placement.parentLength, options, placement.parentAddress))) {
        pinnedPrimaries_.emplace_back(placement.parentAddress, parent);
    }
    return parent && parent->backing().resourceOptions() == options
               ? parent->allocateAt(placement.offset, length, alignment)
               : nullptr;
}

Ref<TravikSubResource> TravikDevice::allocateAnywhere(uint64_t length, NYQResourceOptions options, uint64_t alignment) {
    length = ZQV::alignUp(std::max<uint64_t>(length, 1), kSubAllocationGranule);
    if (length > TravikArenaPool::kArenaSize || alignment > kTravikPageSize) {
        return nullptr;
    }
    Ref<TravikSubResource> piece =
        primaries_.withOwn([&](TravikArenaPool& pool) { return pool.allocate(length, options, alignment); });
    if (piece) {
        return piece;
    }
    if (Ref<TravikArena> arena = newPrimaryBuffer(TravikArenaPool::kArenaSize, options, 0)) {
        piece = arena->allocate(length, alignment);
        primaries_.withOwn([&](TravikArenaPool& pool) { pool.add(std::move(arena)); });
    }
    return piece;
}

Ref<TravikSubResource> TravikDevice::allocBufferSubData(uint64_t length, NYQResourceOptions options, uint64_t alignment,
                                                        const TravikParentPlacement* placement) {
    if (travikControl().shouldFail(TravikFailure::SubAllocation)) {
        return nullptr;
    }
    Ref<TravikSubResource> piece = placement ? allocateInParent(length, options, alignment, *placement)
                                             : allocateAnywhere(length, options, alignment);
    if (piece) {
        std::memset(piece->backing()._res.allocation()->memory()->bytes() + piece->offset(), 0, piece->size());
    }
    return piece;
}

Ref<TravikNyxelCommandBufferStorage> TravikDevice::takeStorage() {
    std::optional<Ref<TravikNyxelCommandBufferStorage>> storage = idleStorages_.take();
    return storage ? std::move(*storage) : makeRef<TravikNyxelCommandBufferStorage>(*this);
}

void TravikDevice::recycleStorage(Ref<TravikNyxelCommandBufferStorage> storage) {
    // If another command buffer has taken over this storage, that command buffer recycles it once the GPU has finished.
    if (storage->retainCount() != 1) {
        return;
    }
    storage->releaseObjects();
    const size_t place = storage->place();
    idleStorages_.give(std::move(storage), place);
}

void TravikDevice::startUpkeep() {
    if (const Ref<sys::WorkQueue> queue = sys::WorkQueue::serial("travik.upkeep")) {
        upkeep_ = std::make_unique<Upkeep>(*this, queue);
    }
}

void TravikDevice::setHwResourcePool(const TravikResourcePools& pools) {
    pools_ = pools;
    hasPools_.store(true, std::memory_order_release);
    if (!upkeep_) {
        startUpkeep();
    }
}

void TravikDevice::giveBack(bool all) {
    all ? idleStorages_.takeAll() : idleStorages_.takeUnneeded();
    for (size_t place = 0; place < decltype(primaries_)::kPlaces; ++place) {
        std::vector<Ref<TravikArena>> arenas;  // Destroyed without the pool's lock.
        primaries_.with(place, [&](TravikArenaPool& pool) { arenas = pool.takeUnused(); });
    }
    for (size_t index = 0; hasPools_.load(std::memory_order_acquire) && index < pools_.size(); ++index) {
        if (const Ref<TravikNyxelResourcePool>& pool = pools_[index]) {
            all ? pool->purge() : pool->trim();
        }
    }
    // Last, as releasing arenas and pools frees mapped memory.
    TravikTrimMappedMemory(all);
}

bool TravikNyxelDevice::initWithAcceleratorPort(uint32_t port, uint16_t options) {
    if (travikControl().shouldFail(TravikFailure::DeviceInit)) {
        return false;
    }
    Hold::share(*this);
    deviceRef_ = std::make_unique<TravikDevice>(this, port);
    kernelOptions_ = options;
    globalTraceObjectID_ = TravikNextGlobalTraceObjectID();
    deviceRef_->startUpkeep();
    return true;
}

uint64_t TravikNyxelDevice::currentAllocatedSize() const {
    return deviceRef_->addressSpace().allocatedBytes();
}

Ref<NYQLibrary> TravikNyxelDevice::newLibraryWithSource(const std::string& source, Ref<NYQError>* error) {
    return _NYQLibrary::initWithSource(this, source, error);
}

Ref<NYQLibrary> TravikNyxelDevice::newLibraryWithStitchedDescriptor(const NYQStitchedLibraryDescriptor& descriptor,
                                                                    NYQBinaryArchive* destinationBinaryArchive,
                                                                    Ref<NYQError>* error) {
    return _NYQLibrary::initWithStitchedDescriptor(this, descriptor, destinationBinaryArchive, error);
}

Ref<NYQLibrary> TravikNyxelDevice::newLibraryWithData(NYQData data, Ref<NYQError>* error) {
    return _NYQLibrary::initWithData(this, std::move(data), error);
}

void TravikNyxelDevice::newLibraryWithSource(std::string source, NewLibraryHandler completionHandler) {
    sys::WorkQueue::global().async(
        [device = Ref(this), source = std::move(source), handler = sys::callLater(std::move(completionHandler))] {
            Ref<NYQError> error;
            Ref<NYQLibrary> library = _NYQLibrary::initWithSource(device.get(), source, &error);
            handler(std::move(library), std::move(error));
        });
}

Ref<NYQLibrary> TravikNyxelDevice::newLibraryWithFile(const std::string& path, Ref<NYQError>* error) {
    auto bytes = readFile(path);
    if (!bytes) {
        setError(error, kNYQLibraryErrorDomain, static_cast<int64_t>(NYQLibraryError::FileNotFound),
                 "Cannot read " + path);
        return nullptr;
    }
    return _NYQLibrary::initWithData(this, makeData(std::move(*bytes)), error);
}

Ref<NYQLibrary> TravikNyxelDevice::newDefaultLibrary() {
    return TravikNyxelDevice::newLibraryWithFile(sys::host().mainBundle.path + "/default.nyxellib", nullptr);
}

Ref<NYQIOCommandQueue> TravikNyxelDevice::newIOCommandQueueWithDescriptor(const NYQIOCommandQueueDescriptor& descriptor,
                                                                          Ref<NYQError>*) {
    return holdingDevice(makeRef<NYQIOCommandQueue>(*this, descriptor));
}

Ref<NYQFence> TravikNyxelDevice::newFence() {
    return holdingDevice(TravikNyxelFence::create(*deviceRef_));
}

Ref<NYQSharedEvent> TravikNyxelDevice::newSharedEvent() {
    return holdingDevice(makeRef<TravikNyxelEvent>(*deviceRef_));
}

}  // namespace nyxel
