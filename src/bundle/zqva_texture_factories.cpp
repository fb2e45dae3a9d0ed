// Creates textures, texture layouts, texture view pools, and the application's heaps.
#include "bundle/zqva_command_buffers.h"
#include "bundle/zqva_device.h"
#include "memory/zqva_family_heap.h"
#include "memory/zqva_family_sparse_heap.h"
#include "platform/paneo/paneo.h"
#include "platform/system/log.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqva_texture_layout.h"
#include "texture/zqva_texture_view_pool.h"

#include <nyxel/sync.h>

namespace ZQV {
namespace {

/// The property of a shared surface that sets the compression of textures in its memory.
constexpr char kCompressionModeProperty[] = "kZQVCompressionMode";

template <class Heap, class... Arguments>
Ref<NYQHeap> newHeapOfKind(Device& core, const NYQHeapDescriptor& descriptor, Arguments... arguments) {
    auto heap = makeRef<Heap>();
    return heap->initWithDevice(core.deviceRef, descriptor, arguments...) ? heap : nullptr;
}

Ref<NYQHeap> newHeap(Device& core, const NYQHeapDescriptor& descriptor) {
    return descriptor.type == NYQHeapType::Sparse
               ? newHeapOfKind<ZQVQ7TFamilySparseHeap>(core, descriptor)
               : newHeapOfKind<ZQVQ7TFamilyHeap>(core, descriptor, core.options.has(DeviceOption::trackedHeap));
}

/// The device owns the sparse queue and the queue's event, so neither may keep the device alive.
std::unique_ptr<InternalSparseQueue> newInternalSparseQueue(Device& core) {
    auto queue = makeRef<ZQVQ7TCommandQueue_nyqnext>();
    Ref<NYQSharedEvent> event = core.object.newSharedEvent();
    if (!queue->initWithDevice(core, {}, /*isDriverInternal=*/true) || !event) {
        return nullptr;
    }
    event->disownDevice();
    return std::make_unique<InternalSparseQueue>(std::move(queue), std::move(event), [&core](uint64_t size) {
        return newHeap(core, {size, NYQHeapType::Placement, NYQResourceStorageModeShared, SparseHeap::kPageSize});
    });
}

}  // namespace

Ref<NYQTexture> ZQVQ7TFamilyDevice::newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) {
    setupDeferred();
    if (descriptor.placementSparsePageSize != NYQSparsePageSize::None) {
        return ZQVQ7TFamilyTexture::create(&ZQVTexture::initSparse, core(), descriptor,
                                           sparsePageBytes(descriptor.placementSparsePageSize));
    }
    return ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithDevice, core(), descriptor,
                                       core().switches.suballocationDisabled);
}

Ref<NYQTexture> ZQVQ7TFamilyDevice::newTextureWithDescriptor(const NYQTextureDescriptor& descriptor,
                                                             PaneoSurface& surface, uint32_t plane, uint32_t slice) {
    setupDeferred();
    const PaneoProperties properties = PaneoCopyCreationProperties(surface);
    if (const auto mode = properties.find(kCompressionModeProperty); mode != properties.end()) {
        return ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithSharedTextureHandle, core(), descriptor, surface,
                                           NYQTextureCompressionType(mode->second));
    }
    return ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithPaneo, core(), descriptor, surface, plane, slice);
}

Ref<NYQTexture> ZQVQ7TFamilyDevice::newTextureWithBytesNoCopy(std::span<std::byte> bytes,
                                                              const NYQTextureDescriptor& descriptor,
                                                              NYQDeallocator deallocator) {
    setupDeferred();
    if (!core().switches.internalBuild) {
        sys::reportUnrecognizedSelector("ZQVQ7TFamilyDevice", __func__);
        return nullptr;
    }
    return ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithBytes, core(), descriptor, bytes, std::move(deallocator));
}

Ref<NYQTexture> ZQVQ7TFamilyDevice::newTextureOverBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor,
                                                         uint64_t offset, uint64_t bytesPerRow) {
    setupDeferred();
    Ref<NYQTexture> texture =
        ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithBuffer, buffer, descriptor, offset, bytesPerRow);
    if (texture) {
        _telemetry.mark(Usage::BufferTexture);
    }
    return texture;
}

Ref<NYQTexture> ZQVQ7TFamilyDevice::newTextureInHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor,
                                                     std::optional<uint64_t> offset) {
    setupDeferred();
    return ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithHeap, heap, descriptor, offset);
}

Ref<NYQTexture> ZQVQ7TFamilyDevice::newTextureInSparseHeap(ZQVQ7TFamilySparseHeap& heap,
                                                           const NYQTextureDescriptor& descriptor) {
    setupDeferred();
    return ZQVQ7TFamilyTexture::create(&ZQVTexture::initWithSparseHeap, heap, descriptor);
}

Ref<NYQTextureLayout> ZQVQ7TFamilyDevice::newTextureLayoutWithDescriptor(const NYQTextureDescriptor& descriptor,
                                                                         bool isHeapOrBufferBacked) {
    auto layout = makeRef<ZQVTextureLayout>();
    return layout->initWithDevice(core(), descriptor, isHeapOrBufferBacked) ? holdingDevice(std::move(layout))
                                                                            : nullptr;
}

Ref<NYQTextureViewPool> ZQVQ7TFamilyDevice::newTextureViewPoolWithDescriptor(
    const NYQResourceViewPoolDescriptor& descriptor, Ref<NYQError>* error) {
    setupDeferred();
    const bool isSparse = core().useSparseTextureHeap([this] { return newInternalSparseQueue(core()); });
    auto pool = isSparse ? makeRef<ZQVQ7TFamilyTextureViewPool>(core(), descriptor) : nullptr;
    if (!pool || !pool->hasSlots()) {
        setError(error, kBundleName, 1, "Could not create texture view pool");
        return nullptr;
    }
    if (error) {
        error->reset();
    }
    return holdingDevice(std::move(pool));
}

Ref<NYQHeap> ZQVQ7TFamilyDevice::newHeapWithDescriptor(const NYQHeapDescriptor& descriptor) {
    UsageWords usage{Usage::Heaps};
    usage.set(Usage::TrackedHeaps,
              NYQHazardTrackingModeOf(descriptor.resourceOptions) == NYQHazardTrackingMode::Tracked);
    usage.set(Usage::PlacementHeaps, descriptor.type == NYQHeapType::Placement);
    _telemetry.merge(usage);
    return holdingDevice(newHeap(core(), descriptor));
}

NYQSizeAndAlign ZQVQ7TFamilyDevice::heapTextureSizeAndAlignWithDescriptor(
    const NYQTextureDescriptor& descriptor) const {
    if (!descriptor.validateWithDevice(*this)) {
        return {};
    }
    const TextureLayout layout(*textureParamsFor(core(), descriptor, {.isHeapBacked = true}));
    return layout.isValid() ? NYQSizeAndAlign{layout.cpuSize, layout.getBaseAlignment()} : NYQSizeAndAlign{};
}

NYQSize ZQVQ7TFamilyDevice::tileSizeWithSparsePageSize(NYQSparsePageSize pageSize, NYQTextureType,
                                                       NYQPixelFormat pixelFormat, uint64_t sampleCount) const {
    const TextureFormat& format = formatForPixelFormat(pixelFormat);
    if (format.bytesPerPixel == 0 || !supportsSampleCount(sampleCount)) {
        return {};
    }
    const auto elementBytes = narrow<uint32_t>(format.bytesPerPixel * sampleCount);
    const TileShape tile = sparseTile(sparsePageBytes(pageSize), elementBytes);
    return {uint64_t{tile.width()} * format.blockSize().width, uint64_t{tile.height()} * format.blockSize().height, 1};
}

PaneoProperties ZQVQ7TFamilyDevice::copyPaneoSharedTextureProperties(const NYQTextureDescriptor& descriptor) {
    const Ref<NYQTextureLayout> asked = newTextureLayoutWithDescriptor(descriptor, false);
    const bool isCompressed = asked && static_cast<const ZQVTextureLayout&>(*asked).isCompressed();
    // With `Default`, each peer would decide by its own usage whether the picture is compressed.
    NYQTextureDescriptor settled = descriptor;
    settled.compressionType = isCompressed ? NYQTextureCompressionType::Always : NYQTextureCompressionType::Never;
    // `Never` also lays out a picture in another way, if it was to be compressed with losses.
    const Ref<NYQTextureLayout> layout = newTextureLayoutWithDescriptor(settled, false);
    return {{kPaneoAllocSize, layout ? layout->size() : 0},
            {kCompressionModeProperty, toUnderlying(settled.compressionType)}};
}

}  // namespace ZQV
