/*
 * Implements a heap that owns one backing allocation and cuts buffers, textures and acceleration
 * structures out of it. initWithDevice() turns the descriptor into platform arguments and must
 * succeed before anything is cut. Buffers of every kind pass through newBuffer(), which takes a
 * piece from newSubResource() and wraps it; acceleration structures are built on such a buffer,
 * while textures are delegated to the device. Throughout, an absent offset means that the heap
 * picks the place.
 */
#include "memory/zqva_family_heap.h"

#include "memory/zqva_acceleration_structure.h"
#include "memory/zqvs_device_memory.h"
#include "memory/zqvs_resource_signpost.h"
#include "platform/system/host.h"
#include "support/zqvs_math.h"

#include <nyxel/acceleration_structure_descriptor.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

/// A resource option that this driver passes on to the platform, without knowing what it means.
constexpr NYQResourceOptions kPassedOnOption = 0x1000000;

// Leaves out the descriptor's resource options, since newBuffer() uses only the length, alignment
// and pointer tag.
BufferRequest requestFor(const NYQBufferDescriptor& descriptor) {
    return {.length = descriptor.length, .alignment = descriptor.alignment, .pointerTag = descriptor.pointerTag};
}

}  // namespace

// Builds a fresh set of options, so any bit of `asked` not handled here is dropped. Every cache
// mode other than the default becomes write-combined. The storage mode of `asked` is ignored in
// favour of `isPrivate`, which lets the sparse heap always pass true. `forceTracking` wins even if
// `asked` says untracked.
NYQResourceOptions heapOptions(NYQResourceOptions asked, bool isPrivate, bool forceTracking) {
    constexpr NYQResourceOptions kTrackingModes =
        NYQResourceHazardTrackingModeUntracked | NYQResourceHazardTrackingModeTracked;
    return (NYQCPUCacheModeOf(asked) != NYQCPUCacheMode::Default ? NYQResourceCPUCacheModeWriteCombined : 0) |
           (isPrivate ? NYQResourceStorageModePrivate : 0) |
           (forceTracking ? NYQResourceHazardTrackingModeTracked : asked & kTrackingModes);
}

bool ZQVQ7TFamilyHeap::initWithDevice(TravikDevice& device, const NYQHeapDescriptor& descriptor, bool forceTracking) {
    // The backing size is a multiple of this unit: the system page, or the sparse page if the
    // descriptor names one. With 64 KiB sparse pages, a heap of 100,000 bytes takes 131,072.
    const uint64_t pageSize = descriptor.sparsePageSize == NYQSparsePageSize::None
                                  ? sys::kPageSize
                                  : sparsePageBytes(descriptor.sparsePageSize);
    const std::optional<uint64_t> size = CheckedSize(descriptor.size).alignedUp(pageSize).value();
    // `size` is empty if the rounding overflowed, so it must be tested before it is dereferenced
    // below.
    if (!descriptor.validateWithDevice(*device.object()) || !size) {
        return false;
    }
    const NYQResourceOptions asked = descriptor.resourceOptions;
    // heapOptions() drops kPassedOnOption, so it is added back here.
    const NYQResourceOptions options =
        heapOptions(asked, NYQStorageModeOf(asked) == NYQStorageMode::Private, forceTracking) |
        (asked & kPassedOnOption);

    TravikResourceArgs args = TravikResourceArgs::linear(*size, 0);
    args.cacheFlags = NYQCPUCacheModeOf(options) != NYQCPUCacheMode::Default ? TravikResourceArgs::kWriteCombined : 0;
    args.pinnedGPUAddress = descriptor.pinnedGPUAddress;
    // Keeps the size that was asked for beside the rounded one given to linear().
    args.requestedSize = descriptor.size;
    args.pageSize = narrow<uint32_t>(pageSize);
    if (!TravikNyxelHeap::initWithDevice(device, descriptor.type, options, args)) {
        return false;
    }
    // Only after the platform's init has succeeded, as the signpost reads the record of the
    // backing allocation.
    emitHeapResourceInfoSignpost("Create");
    backing()._res.setAttachedResourceInfoTraceEmitter([this] { emitHeapResourceInfoSignpost("Echo"); });
    return true;
}

ZQVQ7TFamilyHeap::~ZQVQ7TFamilyHeap() {
    // After a failed init there may be no backing allocation, and then there is neither a record
    // to report nor an emitter to remove.
    if (backingResource()) {
        emitHeapResourceInfoSignpost("Destroy");
        // The emitter captured a bare `this`, so a trace that began later would call into a
        // destroyed heap.
        backing()._res.setAttachedResourceInfoTraceEmitter(nullptr);
    }
}

Ref<TravikSubResource> ZQVQ7TFamilyHeap::newSubResource(uint64_t length, uint64_t alignment,
                                                        std::optional<uint64_t> offset) {
    // Tests whether an offset is present, not its value: offset 0 is a valid request for the start
    // of the heap.
    return offset ? newSubResourceAtOffset(*offset, length, alignment) : newSubResourceWithLength(length, alignment);
}

// The minimum alignment matches the one in maxAvailableSizeWithAlignment(), so that the reported
// space and the actual placement follow the same rule. If the heap has no room, the null piece
// makes initImplWithHeap() fail, and the caller gets null.
Ref<ZQVQ7TFamilyBuffer> ZQVQ7TFamilyHeap::newBuffer(const BufferRequest& request, std::optional<uint64_t> offset) {
    Ref<TravikSubResource> piece =
        newSubResource(request.length, std::max(request.alignment, ZQVBuffer::kMinimumAlignment), offset);
    auto buffer = makeRef<ZQVQ7TFamilyBuffer>();
    return buffer->initImplWithHeap(*this, std::move(piece), request.length, request.pointerTag)
               ? holdingDevice(std::move(buffer))
               : nullptr;
}

// The options are ignored: the buffer lies in the heap's memory, whose modes were fixed when the
// heap was created.
Ref<NYQBuffer> ZQVQ7TFamilyHeap::newBufferWithLength(uint64_t length, NYQResourceOptions) {
    return newBuffer({.length = length}, std::nullopt);
}

Ref<NYQBuffer> ZQVQ7TFamilyHeap::newBufferWithLength(uint64_t length, NYQResourceOptions, uint64_t offset) {
    return newBuffer({.length = length}, offset);
}

Ref<NYQBuffer> ZQVQ7TFamilyHeap::newBufferWithDescriptor(const NYQBufferDescriptor& descriptor) {
    return newBuffer(requestFor(descriptor), std::nullopt);
}

Ref<NYQBuffer> ZQVQ7TFamilyHeap::newBufferWithDescriptor(const NYQBufferDescriptor& descriptor, uint64_t offset) {
    return newBuffer(requestFor(descriptor), offset);
}

Ref<NYQTexture> ZQVQ7TFamilyHeap::newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) {
    return ZQVDeviceBase::of(*device()).newTextureInHeap(*this, descriptor, std::nullopt);
}

Ref<NYQTexture> ZQVQ7TFamilyHeap::newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, uint64_t offset) {
    return ZQVDeviceBase::of(*device()).newTextureInHeap(*this, descriptor, offset);
}

// Only a private heap can hold acceleration structures; others return null before any memory is
// taken. The device may demand more bytes or a stricter alignment than `size` suggests, so the
// buffer follows `needed`. buildBVHForRIA() then decides which of the two classes is built on that
// buffer.
Ref<NYQAccelerationStructure> ZQVQ7TFamilyHeap::newAccelerationStructureWithSize(uint64_t size,
                                                                                 std::optional<uint64_t> offset,
                                                                                 uint32_t resourceIndex) {
    if (storageMode() != NYQStorageMode::Private) {
        return nullptr;
    }
    const NYQSizeAndAlign needed = device()->heapAccelerationStructureSizeAndAlignWithSize(size);
    const Ref<NYQBuffer> buffer = newBuffer({.length = needed.size, .alignment = needed.align}, offset);
    if (!buffer) {
        return nullptr;
    }
    return device()->buildBVHForRIA()
               ? ZQVQ7TFamilyRayTracingAccelerationStructure::create(*buffer, size, resourceIndex)
               : ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(*buffer, 0, resourceIndex);
}

// Reduces the descriptor to a size and takes the path above, so the private storage rule holds
// here too.
Ref<NYQAccelerationStructure> ZQVQ7TFamilyHeap::newAccelerationStructureWithDescriptor(
    const NYQAccelerationStructureDescriptor& descriptor, std::optional<uint64_t> offset) {
    const uint64_t size = device()->accelerationStructureSizesWithDescriptor(descriptor).accelerationStructureSize;
    return newAccelerationStructureWithSize(size, offset, 0);
}

void ZQVQ7TFamilyHeap::emitHeapResourceInfoSignpost(const char* action) const {
    if (!signpostEnabled(kResourceInfoLog)) {
        return;
    }
    // The ID and GPU address come from the backing allocation, whereas the label, size and object
    // pointer are the heap's own. The second packed field has no content for heaps and is always
    // 0.
    const _TravikNyxelResource& record = backing().res();
    sys::emitSignpost(kResourceInfoLog, "Nyxel Heap Resource",
                      "GlobalID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "Label=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t  "
                      "Size=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "HeapInfoPacked1=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "HeapInfoPacked2=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "ObjectPtr=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "Action=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t  "
                      "GPUVA=%{public,signpost.description:attribute}llu",
                      record.globalID, label().c_str(), size(), packedResourceInfo(record), uint64_t{0},
                      reinterpret_cast<uint64_t>(this), action, record.hardwareAddress);
}

}  // namespace ZQV
