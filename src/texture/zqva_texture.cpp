#include "texture/zqva_texture.h"

#include "device/zqvs_device.h"
#include "memory/zqva_family_heap.h"
#include "memory/zqva_family_sparse_heap.h"
#include "platform/nyxel/report_names.h"
#include "platform/nyxel/texture_images.h"
#include "platform/paneo/paneo.h"
#include "platform/system/host.h"
#include "platform/system/log.h"
#include "platform/travik/memory/address_space.h"
#include "support/zqvs_math.h"
#include "texture/zqva_texture_layout.h"

#include <cinttypes>

namespace ZQV {
namespace {

constexpr uint64_t kPageTableAlignment = 1024;

NYQTextureDescriptor cpuMapped(NYQTextureDescriptor descriptor) {
    descriptor.resourceOptions |= NYQResourceCPUMapped;
    return descriptor;
}

/// False, for whoever gives up.
bool refuseMemory(const NYQTextureDescriptor& d, uint64_t bytesPerRow, uint64_t offset) {
    sys::printSparingly(
        "ZQV: No texture is made, as its format or memory does not suit %" PRIu64 " x %" PRIu64 " x %" PRIu64
        " %s pixels, mipmapLevelCount %" PRIu64 ", bytesPerRow %" PRIu64 ", offset %" PRIu64 "\n",
        d.width, d.height, d.depth, reportNameOf(d.pixelFormat).c_str(), d.mipmapLevelCount, bytesPerRow, offset);
    return false;
}

}  // namespace

bool ZQVTexture::layOut(Device& device, const NYQTextureDescriptor& descriptor, const TextureBacking& backing) {
    if (!checkTextureDescriptor(descriptor, device.object)) {
        return false;
    }
    const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
    if (!backing.paneo && format.hasSecondColorPlane() && !format.has(TextureFormat::kAlphaPlane)) {
        sys::printSparingly("ZQV: No texture is made, as pixel format %s has two planes, which need a shared surface\n",
                            reportNameOf(descriptor.pixelFormat).c_str());
        return false;
    }
    if (needsEvenSize(format, descriptor.usage) && (descriptor.width % 2 != 0 || descriptor.height % 2 != 0)) {
        sys::printSparingly("ZQV: No texture is made, as its size of %" PRIu64 " x %" PRIu64
                            " must be even for writing in pixel format %s\n",
                            descriptor.width, descriptor.height, reportNameOf(descriptor.pixelFormat).c_str());
        return false;
    }
    return initImplWithDevice(device, descriptor, backing) || refuseMemory(descriptor, backing.bytesPerRow, 0);
}

bool ZQVTexture::allocate(Device& device, const NYQTextureDescriptor& descriptor,
                          std::optional<NYQResourceOptions> subAllocation, uint64_t subAlignment) {
    if (subAllocation && _cpuSizeBytes < sys::kPageSize) {
        if (Ref<TravikSubResource> piece =
                device.deviceRef.allocBufferSubData(_cpuSizeBytes, *subAllocation, subAlignment)) {
            return initWithPrimaryBuffer(std::move(piece), descriptor, initNewTextureData());
        }
    }
    return TravikNyxelTexture::initWithDevice(device.deviceRef, descriptor, _cpuSizeBytes, _alignment,
                                              initNewTextureData());
}

void ZQVTexture::finishInRecordedMemory(std::byte* cpuAddress, TextureHeaders headers) {
    updateBindDataWithAddresses(cpuAddress, isMemoryless() ? kMemorylessAddress : _res.hardwareAddress, headers);
    finalizeTextureCreation();
}

bool ZQVTexture::initWithDevice(Device& device, const NYQTextureDescriptor& descriptor, bool isSuballocDisabled) {
    // In the device's own memory the order is never twiddled, so no texture here has the packed layout.
    if (!layOut(device, descriptor, {.allowNPOT = true})) {
        return false;
    }
    std::optional<NYQResourceOptions> subAllocation;
    if (!isMemoryless() && descriptor.protectionOptions == 0 && !isSuballocDisabled) {
        const bool isPrivate = descriptor.storageMode() == NYQStorageMode::Private;
        subAllocation = descriptor.resourceOptions | (isPrivate ? NYQResourceCPUMapped : 0);
    }
    if (!allocate(device, descriptor, subAllocation, _alignment)) {
        return false;
    }
    finishInRecordedMemory(_hasCPUMapping ? recordedCPUAddress() : nullptr, TextureHeaders::Reset);
    return true;
}

bool ZQVTexture::initSparse(Device& device, const NYQTextureDescriptor& descriptor, uint32_t sparsePageSize) {
    if (!layOut(device, descriptor, {.sparsePageSize = sparsePageSize}) || isMemoryless()) {
        return false;
    }
    return sparseTextureTier() == NYQTextureSparseTier::Tier1 ? initPlacementSparseTier(device, cpuMapped(descriptor))
                                                              : initPageTableTier(device, cpuMapped(descriptor));
}

bool ZQVTexture::initPlacementSparseTier(Device& device, const NYQTextureDescriptor& descriptor) {
    if (descriptor.placementSparsePageSize == NYQSparsePageSize::None ||
        !initPlacementSparse(device.deviceRef, descriptor, _gpuSizeBytes - _gpuMetadataSizeBytes, _gpuMetadataSizeBytes,
                             _gpuResidencySizeBytes, initNewTextureData())) {
        return false;
    }
    // The memory has a place of its own for the headers.
    updateBindDataWithAddresses(recordedCPUAddress(), static_cast<std::byte*>(_res.metadataAddress),
                                _res.hardwareAddress, TextureHeaders::Reset);
    finalizeTextureCreation();
    return true;
}

bool ZQVTexture::initPageTableTier(Device& device, const NYQTextureDescriptor& descriptor) {
    if (!allocate(device, descriptor, descriptor.resourceOptions, kPageTableAlignment)) {
        return false;
    }
    std::memset(recordedCPUAddress(), 0, _cpuSizeBytes);
    finishInRecordedMemory(recordedCPUAddress(), TextureHeaders::Reset);
    return true;
}

bool ZQVTexture::initWithSparseHeap(ZQVQ7TFamilySparseHeap& heap, const NYQTextureDescriptor& descriptor) {
    if (!initSparse(Device::of(*heap.device()), descriptor, heap.sparsePageSize())) {
        return false;
    }
    setSparseHeap(heap);
    return true;
}

bool ZQVTexture::initWithHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor,
                              std::optional<uint64_t> offset) {
    Device& device = Device::of(*heap.device());
    if (!layOut(device, descriptor, {.isHeapBacked = true})) {
        return false;
    }
    if (heap.type() != (offset ? NYQHeapType::Placement : NYQHeapType::Automatic)) {
        return refuseMemory(descriptor, 0, offset.value_or(0));
    }
    Ref<TravikSubResource> piece = isMemoryless() ? nullptr : heap.newSubResource(_cpuSizeBytes, _alignment, offset);
    if ((!piece && !isMemoryless()) ||
        !TravikNyxelTexture::initWithHeap(heap, std::move(piece), device.deviceRef, descriptor)) {
        return false;
    }
    finishInRecordedMemory(recordedCPUAddress(), TextureHeaders::Keep);
    return true;
}

bool ZQVTexture::initWithBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                uint64_t bytesPerRow) {
    const uint64_t available = std::max(buffer.allocatedSize(), buffer.length());
    if (!layOut(Device::of(*buffer.device()), descriptor, TextureBacking::overBuffer(buffer, bytesPerRow))) {
        return false;
    }
    if (descriptor.placementSparsePageSize != buffer.placementSparsePageSize() ||
        !rangeFits(offset, _cpuSizeBytes, available) ||
        !TravikNyxelTexture::initWithBuffer(buffer, descriptor, offset, bytesPerRow)) {
        return refuseMemory(descriptor, bytesPerRow, offset);
    }
    std::byte* memory = buffer.paneo() ? PaneoGetBaseAddressOfPlane(*buffer.paneo(), 0) + offset : recordedCPUAddress();
    const bool holdsPicture = ZQVTextureLayout::hasWatermark(memory, _cpuSizeBytes, available - offset);
    finishInRecordedMemory(memory, holdsPicture ? TextureHeaders::Keep : TextureHeaders::Reset);
    return validateBufferTextureWithSize(available - offset) || refuseMemory(descriptor, bytesPerRow, offset);
}

bool ZQVTexture::initWithSharedTextureHandle(Device& device, NYQTextureDescriptor descriptor, PaneoSurface& surface,
                                             NYQTextureCompressionType compressionMode) {
    descriptor.compressionType = compressionMode;
    if (!layOut(device, descriptor, {.allowNPOT = true})) {
        return false;
    }
    if (!initWithPaneoMemory(device.deviceRef, descriptor, surface, _cpuSizeBytes, initNewTextureData())) {
        return refuseMemory(descriptor, 0, 0);
    }
    finishInRecordedMemory(PaneoGetBaseAddressOfPlane(surface, 0), TextureHeaders::Keep);
    return true;
}

bool ZQVTexture::initWithPaneo(Device& device, const NYQTextureDescriptor& descriptor, PaneoSurface& surface,
                               uint32_t plane, uint32_t slice) {
    if (plane >= PaneoGetPlaneCount(surface) || slice >= PaneoGetSliceCount(surface)) {
        sys::printSparingly("ZQV: No texture is made, as its surface has no plane %u or no slice %u\n", plane, slice);
        return false;
    }
    const PaneoCompressionType compression = PaneoGetCompressionTypeOfPlane(surface, plane);
    const uint64_t bytesPerRow = PaneoGetBytesPerRowOfPlane(surface, plane);
    if (compression == PaneoCompressionType::Display || compression > PaneoCompressionType::InterchangeLossy ||
        PaneoIsTiled(surface)) {
        return refuseMemory(descriptor, bytesPerRow, 0);
    }
    const TextureBacking backing{.paneo = &surface,
                                 .plane = plane,
                                 .slice = slice,
                                 .bytesPerRow = bytesPerRow,
                                 .allowNPOT = true,
                                 .isCompressedPaneo = compression != PaneoCompressionType::None};
    if (!layOut(device, descriptor, backing)) {
        return false;
    }
    if (!TravikNyxelTexture::initWithPaneo(device.deviceRef, descriptor, surface, plane, slice, initNewTextureData())) {
        return refuseMemory(descriptor, bytesPerRow, 0);
    }

    const bool hasSlices = PaneoGetSliceCount(surface) > 1;
    std::byte* firstSlice = PaneoGetBaseAddressOfPlane(surface, plane);
    std::byte* pixels =
        hasSlices ? PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(surface, slice, plane) : firstSlice;
    std::byte* headers = hasSlices
                             ? PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(surface, slice, plane)
                             : PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(surface, plane);
    const auto sliceOffset = static_cast<uint64_t>(pixels - firstSlice);
    // Without a stride it is the driver, not the surface, that says how much memory the levels take.
    if (_bytesPerRow == 0 && !rangeFits(sliceOffset, _cpuSizeBytes, _res.allocatedSize)) {
        return refuseMemory(descriptor, bytesPerRow, sliceOffset);
    }
    updateBindDataWithAddresses(pixels, headers, _res.hardwareAddress + sliceOffset, TextureHeaders::Keep);
    finalizeTextureCreation();
    return validateBufferTextureWithSize(_res.allocatedSize - sliceOffset) ||
           refuseMemory(descriptor, bytesPerRow, sliceOffset);
}

bool ZQVTexture::initWithBytes(Device& device, const NYQTextureDescriptor& descriptor, std::span<std::byte> bytes,
                               NYQDeallocator deallocator) {
    if (!layOut(device, descriptor, {.allowNPOT = true}) ||
        !TravikNyxelTexture::initWithBytes(device.deviceRef, descriptor, bytes.data(), _cpuSizeBytes, bytes.size(),
                                           initNewTextureData())) {
        return false;
    }
    finishInRecordedMemory(bytes.data(), TextureHeaders::Keep);
    if (!validateBufferTextureWithSize(bytes.size())) {
        return false;
    }
    // Last, as the memory stays the caller's if anything fails before.
    _res.allocation()->memory()->setApplicationsDeallocator(std::move(deallocator));
    return true;
}

bool ZQVTexture::initWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view) {
    const bool isInside = !parent.isMemoryless() && TravikNyxelTexture::initWithTexture(parent, view);
    if (!isInside || !initImplWithTexture(parent, view)) {
        sys::printSparingly("ZQV: No view in pixel format %s is made of %s%s\n", reportNameOf(view.pixelFormat).c_str(),
                            reportNameOf(parent).c_str(),
                            !isInside ? ", which has no such type, levels, slices or elements, or no memory"
                            : parent.usage() & NYQTextureUsagePixelFormatView
                                ? ", which stores its pixels in another way"
                                : ": for other channels, its usage needs NYQTextureUsagePixelFormatView");
        return false;
    }
    updateBindDataWithTexture(parent, narrow<uint32_t>(view.slices.location));
    finalizeTextureCreation();
    return true;
}

bool ZQVTexture::initWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type,
                                           uint64_t level, uint64_t slice) {
    if (parent.isMemoryless() || !TravikNyxelTexture::initWithCompressedTexture(parent, format, type, level, slice) ||
        !initImplWithCompressedTexture(parent, format, type, narrow<uint32_t>(level)) ||
        !updateBindDataWithCompressedTexture(parent, narrow<uint32_t>(level), narrow<uint32_t>(slice))) {
        return false;
    }
    finalizeCompressedTextureViewCreation();
    return true;
}

NYQResource* ZQVTexture::backingResource() {
    NYQResource* backing = _backingResourceCached.load(std::memory_order_relaxed);
    if (!backing) {
        backing = buffer() ? buffer() : parentTexture() ? parentTexture()->backingResource() : this;
        _backingResourceCached.store(backing, std::memory_order_relaxed);
    }
    return backing;
}

}  // namespace ZQV
