/*
 * Makes textures over device memory, heaps, sparse memory, buffers, surfaces, the application's
 * bytes or other textures. An initialiser for new memory first calls layOut(), which checks the
 * descriptor and builds `_impl`, because the sizes and alignment in `_impl` decide what memory is
 * needed. The platform base class then gets or adopts that memory, `_impl` is bound to its
 * addresses, and publishRecord() fills `_res` for the driver. Views skip layOut() and derive their
 * `_impl` from the parent's. A step that fails ends the creation with false.
 */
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
#include "support/zqva_trace_event.h"
#include "support/zqvs_math.h"
#include "texture/zqva_texture_layout.h"
#include "texture/zqvs_texture_reports.h"

#include <cinttypes>

namespace ZQV {
namespace {

// Only matters for a page table that shares an allocation. Memory of its own is aligned to
// getBaseAlignment() instead, see allocate().
constexpr uint64_t kPageTableAlignment = 1024;

// Stands in the bindings of a memoryless texture, for which `_res` records no memory.
constexpr GpuAddress kMemorylessAddress = 0xEEEE0000;

// Replaces the default reason of refuseMemory() where the layout was fine but the allocation
// failed. The size and pixel format follow it in the message, so it has to end in the middle of a
// sentence.
constexpr char kNoMemory[] = "there is no memory for";

/// The layout of ZQVNewTextureDataStruc::driverFlags, which describes a texture to the kernel.
struct NewTextureFlags {
    static constexpr BitField<0> kPacked{};
    static constexpr BitField<1, 3> kSampleCode{};  ///< Twice the logarithm of the sample count.
    static constexpr BitField<4, 3> kStorageClass{};
    static constexpr BitField<7> kStencilPlane{};
    static constexpr BitField<8, 2> kFirstPlaneBytes{};  ///< The bytes of a block in plane 0, less one.
    // Less one, as for plane 0, so that two bits tell 1 to 4 bytes apart.
    static constexpr BitField<10, 2> kSecondPlaneBytes{};
    static constexpr BitField<12> kASTC{};
    static constexpr BitField<13> kCube{};
    static constexpr BitField<14> k3D{};
    // Four bits hold up to 15, which is enough for the largest ASTC block of 12 x 12.
    static constexpr BitField<15, 4> kBlockWidth{};
    static constexpr BitField<19, 4> kBlockHeight{};
    static constexpr BitField<23, 4> kLevelCount{};
    static constexpr BitField<31, 2> kTextureMark{};  ///< Both bits are set for every texture.
    static constexpr BitField<34> kHasMetadata{};
    // The tile fields are set only for a texture with a residency texture. A tile 128 pixels wide
    // is stored as 7.
    static constexpr BitField<40, 4> kSparseTileWidthLog2{};
    static constexpr BitField<44, 4> kSparseTileHeightLog2{};
    static constexpr BitField<48> k1DArray{};
    static constexpr BitField<49> kSparseRows{};
};

// Works on a copy, so the caller's descriptor keeps its options. Sparse textures need the mapping
// because the CPU fills in their memory during creation.
NYQTextureDescriptor cpuMapped(NYQTextureDescriptor descriptor) {
    descriptor.resourceOptions |= NYQResourceCPUMapped;
    return descriptor;
}

// Decides whether `_impl` may learn the CPU address. The allocation alone can't tell, since
// initWithDevice() also asks for a mapping when a private texture shares an allocation.
bool hasCPUMapping(const Device& device, const NYQTextureDescriptor& descriptor) {
    return descriptor.protectionOptions == 0 && (descriptor.resourceOptions & NYQResourceNoCPUAccess) == 0 &&
           (descriptor.storageMode() != NYQStorageMode::Private || device.switches.privateTextureMappingsAllowed);
}

}  // namespace

// Returning false lets callers end with `return succeeded || refuseMemory(...)`, which prints only
// on failure.
bool refuseMemory(const NYQTextureDescriptor& d, uint64_t bytesPerRow, uint64_t offset, const char* reason) {
    sys::printSparingly("ZQV: No texture is made, as %s %" PRIu64 " x %" PRIu64 " x %" PRIu64
                        " %s pixels, arrayLength %" PRIu64 ", mipmapLevelCount %" PRIu64 ", bytesPerRow %" PRIu64
                        ", offset %" PRIu64 "\n",
                        reason, d.width, d.height, d.depth, reportNameOf(d.pixelFormat).c_str(), d.arrayLength,
                        d.mipmapLevelCount, bytesPerRow, offset);
    return false;
}

bool refuseView(const NYQTexture& parent, NYQPixelFormat format, bool isInside) {
    // NYQTextureUsagePixelFormatView keeps a texture uncompressed, unless its format, descriptor or surface asks for
    // compression. It doesn't change the interchange order, which some lossy textures have.
    const Texture& whole = ZQVTexture::implOf(parent);
    // True if the parent is compressed only by default, so that the usage flag would have left it
    // uncompressed and the view could have been made.
    const bool lacksUsage = whole.hasMetadata() && !whole.hardware.isInterchange() &&
                            !ZQVTextureCompressionSettings::kRequested.get(whole.settings.word);
    // The order of the cases matters: the two about pixel storage make sense only once the view is
    // known to lie inside a parent with memory.
    sys::printSparingly("ZQV: No view in pixel format %s is made of %s%s\n", reportNameOf(format).c_str(),
                        reportNameOf(parent).c_str(),
                        !isInside    ? ", which has no such type, levels, slices or elements, or no memory"
                        : lacksUsage ? ": for other channels, its usage needs NYQTextureUsagePixelFormatView"
                                     : ", which stores its pixels in another way");
    return false;
}

// `_impl` is empty if creation failed before a layout was built. Then nothing was announced and no
// heap was joined.
ZQVTexture::~ZQVTexture() {
    if (!_impl) {
        return;
    }
    emitTextureResourceInfoSignpost("Destroy");
    // The texture doesn't keep its sparse heap alive. lock() gives null once the heap is gone, and
    // there is nothing left to tell.
    if (const Ref<NYQHeap> sparseHeap = _impl->sparseHeap ? _impl->sparseHeap->heap.lock() : nullptr) {
        static_cast<ZQVQ7TFamilySparseHeap&>(*sparseHeap).removeTexture();
    }
}

// Must succeed before any other step, as the rest of the creation dereferences `_impl`. The cheap
// checks with a message of their own come first, and refuseMemory() reports what is left.
bool ZQVTexture::layOut(Device& device, const NYQTextureDescriptor& descriptor, const TextureBacking& backing) {
    if (!checkTextureDescriptor(descriptor, device.object)) {
        return false;
    }
    const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
    // Two colour planes are accepted only over a surface, unless the format also has kAlphaPlane.
    if (!backing.paneo && format.hasSecondColorPlane() && !format.has(TextureFormat::kAlphaPlane)) {
        sys::printSparingly("ZQV: No texture is made, as pixel format %s has two planes, which need a shared surface\n",
                            reportNameOf(descriptor.pixelFormat).c_str());
        return false;
    }
    // Applies only if the format and usage together call for it. Then 640 x 480 passes, while 641
    // x 480 is refused.
    if (needsEvenSize(format, descriptor.usage) && (descriptor.width % 2 != 0 || descriptor.height % 2 != 0)) {
        sys::printSparingly("ZQV: No texture is made, as its size of %" PRIu64 " x %" PRIu64
                            " must be even for writing in pixel format %s\n",
                            descriptor.width, descriptor.height, reportNameOf(descriptor.pixelFormat).c_str());
        return false;
    }
    return initImplWithDevice(device, descriptor, backing) || refuseMemory(descriptor, backing.bytesPerRow, 0);
}

bool ZQVTexture::initImplWithDevice(Device& device, const NYQTextureDescriptor& descriptor,
                                    const TextureBacking& backing) {
    // No parameters means that the descriptor can't be laid out on this device with this backing.
    const std::optional<TextureParams> params = textureParamsFor(device, descriptor, backing);
    // The surface and the layout must agree on compression. Otherwise the texture would look for
    // macroblock headers that the surface lacks, or take compressed data for plain pixels.
    if (!params || !construct(device, *params) ||
        (backing.paneo && _impl->hasMetadata() != backing.isCompressedPaneo)) {
        return false;
    }
    recordTextureCreation(device.telemetry, *_impl, descriptor);
    return true;
}

// Also used directly for views, whose parameters come from the parent. An invalid layout stays in
// `_impl`, so callers must go by the result and not by whether `_impl` is set.
bool ZQVTexture::construct(Device& device, const TextureParams& params) {
    _res.kind = TravikResourceKind::Texture;
    return _impl.emplace(device, params).isValid();
}

ZQVNewTextureDataStruc ZQVTexture::initNewTextureData() const {
    using F = NewTextureFlags;
    const Texture& t = *_impl;
    const TextureFormat& format = *t.format;
    ZQVNewTextureDataStruc data;
    // With 4 samples the sample code is 2 * floorLog2(4) = 4, and without multisampling it is 0. A
    // block of 4 bytes is stored as 3.
    data.driverFlags =
        F::kPacked(t.packedNPOT) | F::kSampleCode(t.hardware.isMultisample() ? 2 * floorLog2(t.sampleCount) : 0) |
        F::kStorageClass(format.storageClass) | F::kStencilPlane(format.hasStencilPlane()) |
        F::kFirstPlaneBytes.low(format.bytesPerBlock[0] - 1) | F::kSecondPlaneBytes.low(format.bytesPerBlock[1] - 1) |
        F::kASTC(format.has(TextureFormat::kASTC)) | F::kCube(t.hardware.isCube()) | F::k3D(t.hardware.is3D()) |
        F::kBlockWidth(t.block.width) | F::kBlockHeight(t.block.height) | F::kLevelCount(t.layoutLevelCount) |
        F::kTextureMark.mask | F::kHasMetadata(t.hasMetadata()) | F::k1DArray(t.type == NYQTextureType::Type1DArray);
    // Tells the kernel the size of the macroblock headers, rounded up to the surface offset
    // alignment. Without metadata, `driverData` keeps its default.
    if (t.metadata) {
        data.driverData = alignUp(t.metadata->plane().gpuSize, surfaceOffsetAlignment());
    }
    // Only sparse textures have a residency texture. The tile fields stay zero for all others.
    if (t.residencyTexture) {
        data.driverFlags |= F::kSparseTileWidthLog2(ceilLog2(t.sparseTileSize.width)) |
                            F::kSparseTileHeightLog2(ceilLog2(t.sparseTileSize.height)) |
                            F::kSparseRows(t.bytesPerRow != 0);
    }
    return data;
}

bool ZQVTexture::allocate(Device& device, const NYQTextureDescriptor& descriptor,
                          std::optional<NYQResourceOptions> subAllocation, uint64_t subAlignment) {
    // A texture of exactly one page already gets memory of its own.
    if (subAllocation && _impl->cpuSize < sys::kPageSize) {
        // Failing to get a piece is no error: the code goes on and asks for a separate allocation
        // below.
        if (Ref<TravikSubResource> piece =
                device.deviceRef.allocBufferSubData(_impl->cpuSize, *subAllocation, subAlignment)) {
            return initWithPrimaryBuffer(std::move(piece), descriptor, initNewTextureData());
        }
    }
    return TravikNyxelTexture::initWithDevice(device.deviceRef, descriptor, _impl->cpuSize, _impl->getBaseAlignment(),
                                              initNewTextureData());
}

void ZQVTexture::updateBindDataWithAddresses(std::byte* cpuAddress, std::byte* cpuMetadataAddress,
                                             GpuAddress gpuAddress, TextureHeaders headers) {
    // The CPU address of the headers is a parameter of its own, because a surface or a placement
    // sparse texture can keep them apart from the pixels. On the GPU they are always found at a
    // fixed offset from the pixels.
    _impl->bindMetadata(cpuMetadataAddress, gpuAddress + _impl->metadataOffset(Texture::View::GPU));
    // Must follow bindMetadata(), which tells `_impl` where the headers are.
    if (headers == TextureHeaders::Reset) {
        _impl->initializeMetadata();
    }
    // A linear texture in a buffer shares the buffer's residency, so it needs the buffer and the
    // offset in it. Any other layout goes by its GPU address.
    if (_buffer && _impl->hardware.isLinear()) {
        _impl->bindResidency(*_buffer, _bufferOffset);
    } else {
        _impl->bindResidency(gpuAddress);
    }
    _impl->bind(cpuAddress, gpuAddress);
}

void ZQVTexture::finishInRecordedMemory(std::byte* cpuAddress, TextureHeaders headers) {
    // Null must stay null. Adding the offset to it would give an address that looks valid to later
    // checks.
    std::byte* cpuMetadata = cpuAddress ? cpuAddress + _impl->metadataOffset(Texture::View::CPU) : nullptr;
    updateBindDataWithAddresses(cpuAddress, cpuMetadata,
                                _impl->isMemoryless() ? kMemorylessAddress : _res.hardwareAddress, headers);
    finalizeTextureCreation();
}

// Ends every creation except that of a block view, which calls publishRecord() itself. The record
// comes last, as it reads what was bound before.
void ZQVTexture::finalizeTextureCreation() {
    // A view may start at a level that is stored uncompressed although its parent has compressed
    // levels, so the base level of the view decides.
    setCompressed(_impl->isLevelCompressed(_impl->viewBaseLevel));
    emitTextureTraceEvent(*_impl, _res.globalID, parentTexture(), isInHeap());
    emitTextureResourceInfoSignpost("Create");
    publishRecord(_impl->gpuSize);
}

// The result points to the heap link inside `_impl`. It must be taken again when that link is set
// later, as initWithSparseHeap() does.
TextureResidency ZQVTexture::residency() const {
    return {_impl->companionResources(), _impl->hasMetadata(), toUnderlying(_impl->settings.footprint()),
            _impl->sparseHeap ? &_impl->sparseHeap->heap : nullptr};
}

void ZQVTexture::publishRecord(uint64_t length) {
    _impl->resourceID = resourceID();
    residency_ = residency();
    // Points to the member, so a later assignment to `residency_` reaches the driver without a new
    // record.
    _res.driverData = &residency_;
    // Null marks a texture that owns its memory. For views and buffer textures this is the end of
    // the chain, not the direct parent.
    _res.parent = backingResource() != this ? &backingResource()->res() : nullptr;
    _res.programAddress = _impl->gpuAddress();
    _res.length = length;
    // From now on, another thread's profiling trace may call this emitter, so `_res` must be complete.
    _res.setAttachedResourceInfoTraceEmitter([this] { emitTextureResourceInfoSignpost("Echo"); });
}

// A texture that is twiddledOnly has a layout of the driver's own, so its memory must carry the
// watermark that ZQVTextureLayout::finalizeTextureMemory() writes directly behind the picture. Any
// other texture passes, unless it lies over a surface in which its headers don't fit.
bool ZQVTexture::validateBufferTextureWithSize(uint64_t size) const {
    if (!_impl->twiddledOnly) {
        return !_impl->surface || _impl->headersFit(size);
    }
    // Without a CPU address the watermark can't be read, so only the room for it is checked: a
    // cpuSize of 65536 needs 65536 plus sizeof kWatermark bytes.
    return _impl->cpuAddress() ? ZQVTextureLayout::hasWatermark(_impl->cpuAddress(), _impl->cpuSize, size)
                               : rangeFits(_impl->cpuSize, sizeof ZQVTextureLayout::kWatermark, size);
}

bool ZQVTexture::initWithDevice(Device& device, const NYQTextureDescriptor& descriptor, bool isSuballocDisabled) {
    if (!layOut(device, descriptor, {.allowNPOT = true})) {
        return false;
    }
    std::optional<NYQResourceOptions> subAllocation;
    // Memoryless and protected textures never share an allocation. Leaving `subAllocation` empty
    // makes allocate() skip the attempt.
    if (!_impl->isMemoryless() && descriptor.protectionOptions == 0 && !isSuballocDisabled) {
        const bool isPrivate = descriptor.storageMode() == NYQStorageMode::Private;
        subAllocation = descriptor.resourceOptions | (isPrivate ? NYQResourceCPUMapped : 0);
    }
    if (!allocate(device, descriptor, subAllocation, _impl->getBaseAlignment())) {
        return refuseMemory(descriptor, 0, 0, kNoMemory);
    }
    // New memory holds no picture. Without the reset, leftover bytes would be read as macroblock
    // headers.
    finishInRecordedMemory(hasCPUMapping(device, descriptor) ? recordedCPUAddress() : nullptr, TextureHeaders::Reset);
    return true;
}

bool ZQVTexture::initSparse(Device& device, const NYQTextureDescriptor& descriptor, uint32_t sparsePageSize) {
    if (!layOut(device, descriptor, {.sparsePageSize = sparsePageSize})) {
        return false;
    }
    // A sparse texture needs memory for its page table or residency, so it can't be memoryless.
    if (_impl->isMemoryless()) {
        return refuseMemory(descriptor, 0, 0);
    }
    // The layout has chosen the tier. Tier 1 gets separate ranges for pixels and headers, while
    // the memory allocated for the other tier is a page table.
    return _impl->sparseTier == NYQTextureSparseTier::Tier1 ? initPlacementSparseTier(device, cpuMapped(descriptor))
                                                            : initPageTableTier(device, cpuMapped(descriptor));
}

bool ZQVTexture::initPlacementSparseTier(Device& device, const NYQTextureDescriptor& descriptor) {
    // A texture from a Sparse heap can arrive here without this size, since the heap passes its
    // page size separately and not in the descriptor.
    if (descriptor.placementSparsePageSize == NYQSparsePageSize::None) {
        sys::printSparingly(
            "ZQV: No texture is made, as shaders write it: that takes a placementSparsePageSize and the newer queue, "
            "not a Sparse heap\n");
        return false;
    }
    // Splits the GPU size into pixels and headers. With headers at 983040 in 1048576 bytes, there
    // are 983040 bytes of pixels and 65536 of headers. std::min keeps the subtraction from
    // wrapping if the offset lies beyond the end.
    const uint64_t pixelBytes = std::min(_impl->metadataOffset(Texture::View::GPU), _impl->gpuSize);
    if (!initPlacementSparse(device.deviceRef, descriptor, pixelBytes, _impl->gpuSize - pixelBytes,
                             _impl->residencyTexture->gpuSize, initNewTextureData())) {
        return refuseMemory(descriptor, 0, 0, kNoMemory);
    }
    // finishInRecordedMemory() doesn't fit here: it would look for the headers behind the pixels,
    // but `_res` records a separate CPU address for them.
    updateBindDataWithAddresses(recordedCPUAddress(), static_cast<std::byte*>(_res.metadataAddress),
                                _res.hardwareAddress, TextureHeaders::Reset);
    finalizeTextureCreation();
    return true;
}

bool ZQVTexture::initPageTableTier(Device& device, const NYQTextureDescriptor& descriptor) {
    if (!allocate(device, descriptor, descriptor.resourceOptions, kPageTableAlignment)) {
        return refuseMemory(descriptor, 0, 0, kNoMemory);
    }
    // Clears every entry of the page table, as the memory may hold old bytes. This has to happen
    // before the texture is bound and published.
    std::memset(recordedCPUAddress(), 0, _impl->cpuSize);
    finishInRecordedMemory(recordedCPUAddress(), TextureHeaders::Reset);
    return true;
}

bool ZQVTexture::initWithSparseHeap(ZQVQ7TFamilySparseHeap& heap, const NYQTextureDescriptor& descriptor) {
    if (!initSparse(Device::of(*heap.device()), descriptor, heap.sparsePageSize())) {
        return false;
    }
    // The creation has already published a residency without a heap, so it is taken again once the
    // link is set. `_res.driverData` points to the same member and needs no update.
    _impl->sparseHeap = heap.link();
    residency_ = residency();
    return true;
}

bool ZQVTexture::initWithHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor,
                              std::optional<uint64_t> offset) {
    Device& device = Device::of(*heap.device());
    if (!layOut(device, descriptor, {.isHeapBacked = true})) {
        return false;
    }
    // The offset and the type of the heap must match: a Placement heap needs one, and an Automatic
    // heap takes none.
    if (heap.type() != (offset ? NYQHeapType::Placement : NYQHeapType::Automatic)) {
        sys::printSparingly("ZQV: No texture is made, as %s\n",
                            offset ? "only a Placement heap takes an offset" : "a Placement heap needs an offset");
        return false;
    }
    // A memoryless texture takes no room in the heap. For any other, a null piece means that the
    // heap has no fitting place.
    Ref<TravikSubResource> piece =
        _impl->isMemoryless() ? nullptr : heap.newSubResource(_impl->cpuSize, _impl->getBaseAlignment(), offset);
    if ((!piece && !_impl->isMemoryless()) ||
        !TravikNyxelTexture::initWithHeap(heap, std::move(piece), device.deviceRef, descriptor)) {
        // Programs try one automatic heap after the other.
        if (offset) {
            sys::printSparingly("ZQV: No texture is made at offset %" PRIu64 " of a heap with %" PRIu64
                                " bytes: it takes %" PRIu64 " bytes at a multiple of %" PRIu64 "\n",
                                *offset, heap.size(), _impl->cpuSize, _impl->getBaseAlignment());
        }
        return false;
    }
    // Keeps the headers, because resetting them would overwrite what another resource at the same
    // place in the heap may have stored.
    finishInRecordedMemory(recordedCPUAddress(), TextureHeaders::Keep);
    return true;
}

bool ZQVTexture::initWithBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                uint64_t bytesPerRow) {
    // The allocation can be larger than the length: a buffer of 1000 bytes in an allocation of
    // 16384 offers 16384.
    const uint64_t available = std::max(buffer.allocatedSize(), buffer.length());
    if (!layOut(Device::of(*buffer.device()), descriptor, TextureBacking::overBuffer(buffer, bytesPerRow))) {
        return false;
    }
    // The range is checked before the base class takes the buffer. An offset of 256 with a cpuSize
    // of 4096 needs 4352 available bytes.
    if (descriptor.placementSparsePageSize != buffer.placementSparsePageSize() ||
        !rangeFits(offset, _impl->cpuSize, available) ||
        !TravikNyxelTexture::initWithBuffer(buffer, descriptor, offset, bytesPerRow)) {
        return refuseMemory(descriptor, bytesPerRow, offset);
    }
    // For a buffer over a surface, the address comes from the surface and the offset is added
    // here.
    std::byte* memory = buffer.paneo() ? PaneoGetBaseAddressOfPlane(*buffer.paneo(), 0) + offset : recordedCPUAddress();
    // A watermark shows that the CPU has already laid out a picture here, whose headers must
    // survive. Without it, the bytes can be anything and the headers are reset.
    const bool holdsPicture = ZQVTextureLayout::hasWatermark(memory, _impl->cpuSize, available - offset);
    finishInRecordedMemory(memory, holdsPicture ? TextureHeaders::Keep : TextureHeaders::Reset);
    // Comes after the binding, because the check reads the CPU address from `_impl`.
    return validateBufferTextureWithSize(available - offset) || refuseMemory(descriptor, bytesPerRow, offset);
}

bool ZQVTexture::initWithSharedTextureHandle(Device& device, NYQTextureDescriptor descriptor, PaneoSurface& surface,
                                             NYQTextureCompressionType compressionMode) {
    // The picture's maker settled its layout. Whether the CPU compresses what it writes is up to each descriptor.
    const bool isCompressed = compressionMode == NYQTextureCompressionType::Always;
    // With a compressed picture, a descriptor that doesn't ask for Always falls back to Default.
    // With any other mode, that mode replaces the descriptor's own, so that the layout matches the
    // maker's.
    if (descriptor.compressionType != compressionMode) {
        descriptor.compressionType = isCompressed ? NYQTextureCompressionType::Default : compressionMode;
    }
    // Only ever switches the option on, and only in this function's copy of the descriptor.
    descriptor.allowGPUOptimizedContents |= isCompressed;
    if (!layOut(device, descriptor, {.allowNPOT = true, .isCompressedPaneo = isCompressed})) {
        return false;
    }
    if (!initWithPaneoMemory(device.deviceRef, descriptor, surface, _impl->cpuSize, initNewTextureData())) {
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
    // Relies on the order of PaneoCompressionType: a value after InterchangeLossy is refused, as
    // are Display and tiled surfaces.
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

    // A surface with several slices is asked for the address of each slice. One with a single
    // slice is asked by plane alone.
    const bool hasSlices = PaneoGetSliceCount(surface) > 1;
    std::byte* firstSlice = hasSlices ? PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(surface, 0, plane)
                                      : PaneoGetBaseAddressOfPlane(surface, plane);
    std::byte* pixels =
        hasSlices ? PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(surface, slice, plane) : firstSlice;
    std::byte* headers = hasSlices
                             ? PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(surface, slice, plane)
                             : PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(surface, plane);
    // The GPU address must move by the same distance as the CPU address. If slices lie 1048576
    // bytes apart, slice 2 starts at 2097152.
    const auto sliceOffset = static_cast<uint64_t>(pixels - firstSlice);
    // A texture without a row stride has the driver's own layout, which may need more memory than the surface has.
    if (_impl->getStride(0, Texture::View::CPU) == 0 && !rangeFits(sliceOffset, _impl->cpuSize, _res.allocatedSize)) {
        return refuseMemory(descriptor, bytesPerRow, sliceOffset);
    }
    // The surface says where its headers are, so their CPU address isn't derived from the layout.
    updateBindDataWithAddresses(pixels, headers, _res.hardwareAddress + sliceOffset, TextureHeaders::Keep);
    finalizeTextureCreation();
    // Only the bytes from the start of this slice onwards count as room for the texture.
    return validateBufferTextureWithSize(_res.allocatedSize - sliceOffset) ||
           refuseMemory(descriptor, bytesPerRow, sliceOffset);
}

bool ZQVTexture::initWithBytes(Device& device, const NYQTextureDescriptor& descriptor, std::span<std::byte> bytes,
                               NYQDeallocator deallocator) {
    if (!layOut(device, descriptor, {.allowNPOT = true}) ||
        !TravikNyxelTexture::initWithBytes(device.deviceRef, descriptor, bytes.data(), _impl->cpuSize, bytes.size(),
                                           initNewTextureData())) {
        return false;
    }
    // The bytes may already hold a compressed picture, so the headers are left alone.
    finishInRecordedMemory(bytes.data(), TextureHeaders::Keep);
    if (!validateBufferTextureWithSize(bytes.size())) {
        return false;
    }
    // The deallocator is set last, since the memory stays the caller's if creation fails.
    _res.allocation()->memory()->setApplicationsDeallocator(std::move(deallocator));
    return true;
}

bool ZQVTexture::initWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view) {
    const Texture& whole = parent.impl();
    // The base class checks the type, levels, slices and elements, and is asked only if the parent
    // has memory. The result lets refuseView() tell a bad range from a format that is stored
    // differently.
    const bool isInside = !whole.isMemoryless() && TravikNyxelTexture::initWithTexture(parent, view);
    if (!isInside || !construct(whole.device(), whole.viewParams(view)) || !_impl->storesLike(whole)) {
        return refuseView(parent, view.pixelFormat, isInside);
    }
    // Must be set before finalizeTextureCreation(), which takes the residency with the heap in it.
    _impl->sparseHeap = whole.sparseHeap;
    _impl->bindAsView(whole, narrow<uint32_t>(view.slices.location));
    finalizeTextureCreation();
    return true;
}

// Lets shaders reach the raw blocks of one ASTC level and slice. An ASTC block has 16 bytes, as
// does an RGBA32UI pixel, so each block becomes one pixel: a 64 x 64 level with 8 x 8 blocks is
// seen as 8 x 8.
bool ZQVTexture::initWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type,
                                           uint64_t level, uint64_t slice) {
    const Texture& whole = parent.impl();
    if (whole.isMemoryless() || !TravikNyxelTexture::initWithCompressedTexture(parent, format, type, level, slice) ||
        type != NYQTextureType::Type2D || format != NYQPixelFormat::RGBA32UI ||
        !whole.format->has(TextureFormat::kASTC)) {
        return false;
    }
    const auto viewLevel = narrow<uint32_t>(level);
    const auto firstSlice = narrow<uint32_t>(slice);
    // The parent can be a view itself. If it starts at level 2, its level 1 is stored as level 3.
    const uint32_t storedLevel = whole.viewBaseLevel + viewLevel;
    if (whole.sparseTier == NYQTextureSparseTier::Tier2 && storedLevel != 0) {
        return false;  // This sparse texture's own memory holds a page table, and no mipmap levels.
    }
    const GpuAddress address = whole.getGPUVirtualAddress(firstSlice, storedLevel);
    // The view begins directly at the level's address, so a level that isn't aligned to
    // kLevelAlignment can't be viewed alone.
    if (!isAligned(address, kLevelAlignment) || !construct(whole.device(), whole.blockViewParams(viewLevel))) {
        return false;
    }
    // Taken from the parent before findsBlocksOf() compares the two layouts, as both describe the
    // same memory.
    _impl->packedNPOT = whole.packedNPOT;
    _impl->packedPlanes = whole.packedPlanes;
    _impl->sparseHeap = whole.sparseHeap;
    if (!_impl->findsBlocksOf(whole, viewLevel)) {
        return false;
    }
    _impl->bind(whole.getCPUPtr(firstSlice, storedLevel), address);
    // Publishes the view's own cpuSize and skips the creation events of finalizeTextureCreation().
    publishRecord(_impl->cpuSize);
    return true;
}

// A buffer ends the chain at once. Otherwise the search climbs from parent to parent, so a view of
// a view of a buffer texture yields the buffer.
NYQResource* ZQVTexture::backingResource() {
    return buffer() ? buffer() : parentTexture() ? parentTexture()->backingResource() : this;
}

void ZQVTexture::emitTextureResourceInfoSignpost(const char* action) const {
    // Returns before the information is assembled, which would be wasted work with the log
    // switched off.
    if (!signpostEnabled(kResourceInfoLog)) {
        return;
    }
    const TextureInfoEmission info = assembleTextureInfoEmission(*_impl, _res.globalID, parentTexture(), isInHeap());
    // The arguments must keep the order and types of the eight placeholders.
    sys::emitSignpost(kResourceInfoLog, "Nyxel Texture Resource",
                      "GlobalID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "Label=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t  "
                      "Dimension=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "TexInfoPacked1=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "TexInfoPacked2=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "ObjectPtr=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "Action=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t  "
                      "GPUVA=%{public,signpost.description:attribute}llu",
                      info.globalID, label().c_str(), info.dimension, info.packed1, info.packed2,
                      reinterpret_cast<uint64_t>(this), action, _res.hardwareAddress);
}

}  // namespace ZQV
