// Creates buffers, residency sets and resource groups.
#include "bundle/zqva_device.h"
#include "device/objects/zqva_resource_group.h"
#include "device/zqvs_process_settings.h"
#include "memory/zqva_residency_set.h"

namespace ZQV {
namespace {

// Buffer requests of every kind are gathered into an NYQBufferDescriptor and handed to one
// function, which picks the way to initialise the buffer from the fields that are set. Telemetry
// is kept apart from creation: some calls record before they try, one records only after success,
// and surface buffers are not recorded. Residency sets and resource groups are simpler, each
// created by its own class. Objects are passed through holdingDevice before they are returned.
void recordBuffer(ZQVATelemetry& telemetry, NYQResourceOptions options, bool overClientMemory = false) {
    telemetry.mark(options & NYQResourceHazardTrackingModeUntracked ? Usage::UntrackedResource : Usage::Unreported);
    switch (NYQStorageModeOf(options)) {
        case NYQStorageMode::Shared: telemetry.count(Counter::StorageModeShared); break;
        case NYQStorageMode::Managed: telemetry.count(Counter::StorageModeManaged); break;
        case NYQStorageMode::Private: telemetry.count(Counter::StorageModePrivate); break;
        // Other storage modes add no storage count, but the allocation below is still counted.
        default: break;
    }
    telemetry.count(overClientMemory ? Counter::ClientAllocatedBuffer : Counter::NyxelAllocatedBuffer);
}

/// Copies the initial contents, if any. False if the CPU can't access the buffer.
bool fill(ZQVBuffer& buffer, const void* contents) {
    if (contents && buffer.contents()) {
        // Reads as many bytes as the buffer is long, so `contents` must point to at least that
        // many.
        std::memcpy(buffer.contents(), contents, buffer.length());
    }
    // With nothing to copy, a buffer that the CPU can't reach still counts as filled.
    return !contents || buffer.contents();
}

// The order of the cases is a priority: if several fields are set, the first match wins. A
// descriptor with both a sparse page size and noCopy gives a sparse buffer, and its contents are
// not used.
Ref<NYQBuffer> newBuffer(Device& core, const NYQBufferDescriptor& descriptor) {
    BufferRequest request{
        .length = descriptor.length,
        .options = descriptor.resourceOptions | NYQResourceOptionsFor(descriptor.storageMode),
        .alignment = descriptor.alignment,
        .pointerTag = descriptor.pointerTag,
        .isSuballocDisabled = core.switches.suballocationDisabled,
        .pinned = {descriptor.pinnedGPUAddress, descriptor.parentGPUAddress, descriptor.parentGPUSize}};
    auto buffer = makeRef<ZQVQ7TFamilyBuffer>();
    bool created = false;
    if (descriptor.placementSparsePageSize != NYQSparsePageSize::None) {
        // Replaces whatever alignment the descriptor asked for.
        request.alignment = 1;
        created = buffer->initPlacementSparse(core.deviceRef, request, descriptor.placementSparsePageSize);
    } else if (!descriptor.addressRanges.empty()) {
        created = buffer->initWithAddressRanges(core.deviceRef, descriptor.addressRanges, request);
    } else if (descriptor.paneo) {
        // The request is not passed on, so the descriptor's length, options and alignment have no
        // effect on a surface's buffer.
        created = buffer->initWithPaneo(core.deviceRef, *descriptor.paneo, descriptor.pinnedGPUAddress);
    } else if (descriptor.noCopy) {
        created = buffer->initWithBytes(core.deviceRef, descriptor.contents, request, descriptor.deallocator);
    } else {
        // The only case that copies initial contents. If contents are given but the CPU can't
        // access the buffer, creation fails rather than returning a buffer without its data.
        created = buffer->initWithDevice(core.deviceRef, request) && fill(*buffer, descriptor.contents);
    }
    return created ? holdingDevice(std::move(buffer)) : nullptr;
}

}  // namespace

Ref<NYQBuffer> ZQVQ7TFamilyDevice::newBufferWithLength(uint64_t length, NYQResourceOptions options) {
    return newBufferWithLength(length, options, NYQSparsePageSize::None);
}

Ref<NYQBuffer> ZQVQ7TFamilyDevice::newBufferWithLength(uint64_t length, NYQResourceOptions options,
                                                       NYQSparsePageSize pageSize) {
    // Recorded before creation, so failed attempts are counted too.
    recordBuffer(_telemetry, options);
    return newBuffer(core(), {.length = length, .resourceOptions = options, .placementSparsePageSize = pageSize});
}

Ref<NYQBuffer> ZQVQ7TFamilyDevice::newBufferWithBytes(std::span<const std::byte> bytes, NYQResourceOptions options) {
    // The const_cast only fits the descriptor's field. As noCopy is not set here, the bytes are
    // just read by the copy in fill. Telemetry is left to newBufferWithDescriptor, so the buffer
    // is not counted twice.
    return newBufferWithDescriptor(
        {.length = bytes.size(), .resourceOptions = options, .contents = const_cast<std::byte*>(bytes.data())});
}

Ref<NYQBuffer> ZQVQ7TFamilyDevice::newBufferWithBytesNoCopy(std::span<std::byte> bytes, NYQResourceOptions options,
                                                            NYQDeallocator deallocator) {
    recordBuffer(_telemetry, options, /*overClientMemory=*/true);
    return newBuffer(core(), {.length = bytes.size(),
                              .resourceOptions = options,
                              .contents = bytes.data(),
                              .noCopy = true,
                              .deallocator = std::move(deallocator)});
}

Ref<NYQBuffer> ZQVQ7TFamilyDevice::newBufferWithPaneo(PaneoSurface& surface) {
    return newBuffer(core(), {.paneo = &surface});
}

Ref<NYQBuffer> ZQVQ7TFamilyDevice::newBufferWithDescriptor(const NYQBufferDescriptor& descriptor) {
    Ref<NYQBuffer> buffer = newBuffer(core(), descriptor);
    // Runs after creation, so failures are not counted here. Surface and sparse buffers are left
    // out.
    if (buffer && !buffer->paneo() && descriptor.placementSparsePageSize == NYQSparsePageSize::None) {
        // Combines the options and the storage mode just as newBuffer does, so that the mode
        // counted is the one requested from the buffer.
        recordBuffer(_telemetry, descriptor.resourceOptions | NYQResourceOptionsFor(descriptor.storageMode));
    }
    return buffer;
}

Ref<NYQResidencySet> ZQVQ7TFamilyDevice::newResidencySetWithDescriptor(const NYQResidencySetDescriptor& descriptor,
                                                                       Ref<NYQError>* error) {
    auto set = ZQVQ7TFamilyResidencySet::create(deviceRef(), descriptor);
    if (!set) {
        setError(error, kBundleName, 1, "Failed to create the residency set");
    }
    // Also reached after a failure, with a null set, so that the caller gets null along with the
    // error.
    return holdingDevice(std::move(set));
}

Ref<NYQResourceGroup> ZQVQ7TFamilyDevice::newResourceGroupFromResources(std::span<NYQResource* const> resources) {
    // Callers must expect null while groups are disabled, and no error comes with it.
    if (areResourceGroupsDisabled()) {
        return nullptr;
    }
    return holdingDevice(ZQVQ7TFamilyResourceGroup::create(core(), resources));
}

}  // namespace ZQV
