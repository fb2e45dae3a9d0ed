/*
 * Connects a resource with its GPU addresses and, where it has any, its CPU memory. The init
 * methods first call begin(), which notes the device and options, and those that end up with an
 * allocation pass it to attach(), which derives the addresses, sizes and identifiers from it.
 * Pieces and views share the allocation of another record and differ just in offset and size. The
 * remaining methods serve labels, tracing and the purgeable state, and rely on the device that
 * begin() has set.
 */
#include "platform/travik/resources/resource.h"

#include "platform/paneo/paneo.h"
#include "platform/travik/control.h"
#include "platform/travik/device.h"
#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena.h"
#include "platform/travik/trace.h"
#include "support/zqvs_math.h"

#include <cstring>

namespace nyxel {
namespace {

/// Tests fill new memory with a pattern, but only this much of each resource, as written pages take up host memory.
constexpr uint64_t kMostPatternedBytes = 256 * ZQV::MiB;

// Relies on the order of the storage modes: those before Private are mapped, and later ones only
// if the options ask for it.
bool isCPUMapped(NYQResourceOptions options) {
    return NYQStorageModeOf(options) < NYQStorageMode::Private || (options & NYQResourceCPUMapped) != 0;
}

// The stricter alignment wins: 256 from the request and a page size of 16384 give 16384. An
// address in the request takes precedence over the pinned one in `args`, and 0 means that none is
// given.
TravikAddressSpace::Placement placementOf(const TravikMemoryRequest& request, const TravikResourceArgs& args) {
    return {.alignment = std::max<uint64_t>(request.alignment, args.pageSize),
            .pinnedAddress = request.gpuAddress != 0 ? request.gpuAddress : args.pinnedGPUAddress,
            .inAperture = (args.placementFlags & TravikResourceArgs::kInAperture) != 0};
}

}  // namespace

// Must come before attach(), which reads `options` to decide on the CPU mapping.
bool TravikResourceRecord::begin(TravikDevice& owner, NYQResourceOptions resourceOptions, uint64_t tag) {
    device = &owner;
    options = resourceOptions;
    gpuTag = tag;
    return !travikControl().shouldFail(TravikFailure::Resource);
}

bool TravikResourceRecord::attach(Ref<TravikAllocation> allocation, uint64_t offset, uint64_t size) {
    if (!allocation) {
        return false;
    }
    // Describes the whole allocation, while `allocatedSize` covers just this resource's part. A
    // piece of 256 bytes in an allocation of 64 KiB has 64 KiB here.
    info = {allocation->size(), allocation->resourceID()};
    hardwareAddress = allocation->gpuAddress() + offset;
    allocatedSize = size;
    // The low half is the resource identifier, which a kernel's resource group needs to remove the allocation.
    globalID = TravikNextGlobalTraceObjectID() << 32 | info.resourceID;
    // Otherwise `virtualAddress` stays as it is, which is how a buffer's contents() remains null
    // for private or merely reserved memory.
    if (allocation->memory() && isCPUMapped(options)) {
        virtualAddress = allocation->memory()->bytes() + offset;
    }
    allocation_ = std::move(allocation);
    return true;
}

bool TravikResourceRecord::initWithMemory(TravikDevice& owner, const TravikMemoryRequest& request,
                                          const TravikResourceArgs& args) {
    if (!begin(owner, request.options, request.gpuTag)) {
        return false;
    }
    Ref<TravikMemory> memory = request.pointer ? makeRef<TravikMemory>(request.pointer, request.size, nullptr)
                                               : TravikMemory::allocate(request.size);
    if (!memory ||
        !attach(owner.addressSpace().allocate(request.size, memory, placementOf(request, args)), 0, request.size)) {
        return false;
    }
    // The deallocator is set only when no step here can fail any more, so a failed call doesn't
    // run it and the memory stays with the caller. The caller's memory also never gets the test
    // pattern.
    if (request.pointer) {
        memory->setApplicationsDeallocator(request.deallocator);
    } else if (request.patterned && travikControl().fillFreshMemory) {
        std::memset(memory->bytes(), kTravikFreshMemoryPattern, std::min(request.size, kMostPatternedBytes));
    }
    return true;
}

bool TravikResourceRecord::initWithArgs(TravikDevice& owner, NYQResourceOptions resourceOptions,
                                        const TravikResourceArgs& args) {
    return initWithMemory(owner, {.size = args.size, .options = resourceOptions}, args);
}

bool TravikResourceRecord::initPlacementSparse(TravikDevice& owner, const TravikMemoryRequest& request,
                                               uint64_t metadataBytes, const TravikResourceArgs& args) {
    if (!begin(owner, request.options, request.gpuTag) || !(metadata_ = TravikMemory::allocate(metadataBytes))) {
        return false;
    }
    metadataAddress = metadata_->bytes();
    // Without memory, this only reserves GPU addresses. The metadata has memory of its own,
    // allocated above.
    return attach(owner.addressSpace().allocate(request.size, nullptr, placementOf(request, args)), 0, request.size);
}

// Maps memory that already has GPU addresses a second time, with the ranges one after another in a
// new reservation.
bool TravikResourceRecord::initWithAddressRanges(TravikDevice& owner, std::span<const NYQAddressRange> ranges,
                                                 const TravikMemoryRequest& request, const TravikResourceArgs& args) {
    if (!begin(owner, request.options, request.gpuTag)) {
        return false;
    }
    Ref<TravikAllocation> shown = owner.addressSpace().allocate(request.size, nullptr, placementOf(request, args));
    if (!shown) {
        return false;
    }
    uint64_t offset = 0;
    for (const NYQAddressRange& range : ranges) {
        std::optional<TravikMappedRange> source = owner.addressSpace().resolve(range.address);
        // Each range must lie within a single mapped range, as resolve() is asked only once for
        // it.
        if (!source || source->size < range.length) {
            return false;
        }
        // Cuts off what goes beyond the request. With 96 KiB requested and two ranges of 64 KiB,
        // the second one maps 32 KiB.
        source->size = std::min(range.length, request.size - offset);
        shown->map(offset, *source);
        offset += source->size;
    }
    // Ranges that are too short in total would leave a gap at the end, so they count as a failure.
    return offset == request.size && attach(std::move(shown), 0, request.size);
}

bool TravikResourceRecord::initWithPaneo(TravikDevice& owner, PaneoSurface& surface, uint32_t plane,
                                         TravikMemoryRequest request, const TravikResourceArgs& args) {
    std::byte* first = PaneoGetBaseAddressOfPlane(surface, plane);
    request.pointer = first;
    // From the plane's start to the end of the surface's memory: if plane 1 starts 768 KiB into a
    // surface of 1 MiB, this is 256 KiB.
    request.size = PaneoGetAllocSize(surface) - static_cast<uint64_t>(first - PaneoGetBaseAddressOfPlane(surface, 0));
    // Frees nothing. Its capture holds the surface for as long as the memory keeps the
    // deallocator.
    request.deallocator = [held = Ref(&surface)](void*, uint64_t) {};
    return initWithMemory(owner, request, args);
}

bool TravikResourceRecord::initWithSubResource(Ref<TravikSubResource> piece, NYQResourceOptions resourceOptions,
                                               uint64_t tag) {
    const TravikResourceRecord& backing = piece->backing()._res;
    if (!begin(*backing.device, resourceOptions, tag)) {
        return false;
    }
    subResource_ = std::move(piece);
    // Holds `subResource_`, which keeps the allocation alive. Many resources share the allocation, so if they all held
    // the allocation itself, threads would contend for its reference count.
    return attach({backing.allocation_.get(), Ref<NYQObject>(subResource_)}, subResource_->offset(),
                  subResource_->size());
}

bool TravikResourceRecord::initAsView(TravikNyxelResource& viewed, uint64_t offset) {
    const TravikResourceRecord& source = TravikRecordOf(viewed);
    if (offset > source.allocatedSize || !begin(*source.device, source.options, source.gpuTag)) {
        return false;
    }
    viewed_ = &viewed;
    metadataAddress = source.metadataAddress;
    // The viewed resource has no allocation, so the view gets an identifier for traces but no
    // addresses.
    if (!source.allocation_) {
        globalID = TravikNextGlobalTraceObjectID() << 32;
        return true;
    }
    // Offsets count from the allocation's start, not the viewed resource's. A view at 0x100 of a
    // resource that starts at 0x2000 in its allocation gets 0x2100.
    return attach(source.allocation_, source.hardwareAddress - source.allocation_->gpuAddress() + offset,
                  source.allocatedSize - offset);
}

bool TravikResourceRecord::initWithoutMemory(TravikDevice& owner, NYQResourceOptions resourceOptions) {
    // The low half stays 0, as there is no allocation whose resource identifier could go there.
    globalID = TravikNextGlobalTraceObjectID() << 32;
    return begin(owner, resourceOptions, 0);
}

NYQDevice* TravikResourceRecord::deviceObject() const {
    return device->object();
}

void TravikResourceRecord::registerWithDevice() const {
    device->memoryInfo().addResource(*object);
}

void TravikResourceRecord::rememberLabel(std::string label) const {
    if (allocation_ && !label.empty()) {
        // The label is filed under the allocation's identifier, which pieces and views have in
        // common with their backing resource.
        device->addressSpace().rememberLabel(info.resourceID, std::move(label));
    }
}

NYQPurgeableState TravikResourceRecord::exchangePurgeableState(NYQPurgeableState state) {
    // KeepCurrent only asks for the state. Any other value is stored, and the previous one is
    // returned.
    return state == NYQPurgeableState::KeepCurrent ? purgeableState_ : std::exchange(purgeableState_, state);
}

void TravikResourceRecord::setAttachedResourceInfoTraceEmitter(std::function<void()> emitter) {
    const std::lock_guard guard(traceLock_);
    // Swapping leaves the old emitter in the parameter, which is destroyed after the lock has been
    // released.
    traceEmitter_.swap(emitter);
}

void TravikResourceRecord::emitAttachedResourceInfo() const {
    const std::lock_guard guard(traceLock_);
    if (traceEmitter_) {
        // Runs under the lock, so another thread can't replace the emitter during the call.
        traceEmitter_();
    }
}

}  // namespace nyxel
