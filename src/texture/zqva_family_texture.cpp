#include "texture/zqva_family_texture.h"

#include "device/zqvs_device.h"
#include "memory/zqva_family_sparse_heap.h"
#include "platform/system/fault.h"
#include "support/zqva_trace_event.h"
#include "texture/zqva_texture_layout.h"
#include "texture/zqvs_texture_reports.h"

namespace ZQV {

ZQVQ7TFamilyTexture::~ZQVQ7TFamilyTexture() {
    if (!_impl) {
        return;
    }
    emitTextureResourceInfoSignpost("Destroy");
    if (const Ref<NYQHeap> sparseHeap = _impl->sparseHeap ? _impl->sparseHeap->heap.lock() : nullptr) {
        static_cast<ZQVQ7TFamilySparseHeap&>(*sparseHeap).removeTexture();
    }
}

bool ZQVQ7TFamilyTexture::construct(Device& device, const TextureParams& params) {
    if (sys::hostAllocationFails() || !_impl.emplace(device, params).isValid()) {
        return false;
    }
    _alignment = _impl->getBaseAlignment();
    _cpuSizeBytes = _impl->cpuSize;
    _gpuSizeBytes = _impl->gpuSize;
    _bytesPerRow = _impl->getStride(0, Texture::View::CPU);
    _res.kind = TravikResourceKind::Texture;
    return true;
}

bool ZQVQ7TFamilyTexture::initImplWithDevice(Device& device, const NYQTextureDescriptor& descriptor,
                                             const TextureBacking& backing) {
    const std::optional<TextureParams> params = textureParamsFor(device, descriptor, backing);
    if (!params || !construct(device, *params) ||
        (backing.paneo && _impl->hasMetadata() != backing.isCompressedPaneo)) {
        return false;
    }
    _gpuMetadataSizeBytes = _gpuSizeBytes - std::min(_impl->metadataOffset(Texture::View::GPU), _gpuSizeBytes);
    _gpuResidencySizeBytes = _impl->residencyTexture ? _impl->residencyTexture->gpuSize : 0;
    _hasCPUMapping =
        descriptor.protectionOptions == 0 && (descriptor.resourceOptions & NYQResourceNoCPUAccess) == 0 &&
        (descriptor.storageMode() != NYQStorageMode::Private || device.switches.privateTextureMappingsAllowed);
    recordTextureCreation(device.telemetry, *_impl, descriptor);
    return true;
}

bool ZQVQ7TFamilyTexture::initImplWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view) {
    const Texture& whole = implOf(parent);
    if (!construct(whole.device(), whole.viewParams(view)) || !_impl->storesLike(whole)) {
        return false;
    }
    _impl->sparseHeap = whole.sparseHeap;
    return true;
}

bool ZQVQ7TFamilyTexture::initImplWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type,
                                                        uint32_t level) {
    const Texture& whole = implOf(parent);
    if (type != NYQTextureType::Type2D || format != NYQPixelFormat::RGBA32UI ||
        !whole.format->has(TextureFormat::kASTC) || !construct(whole.device(), whole.blockViewParams(level))) {
        return false;
    }
    if (whole.sparseTier == NYQTextureSparseTier::Tier2 && whole.viewBaseLevel + level != 0) {
        return false;  // its memory is a table of pages, which has no place for a level
    }
    _impl->packedNPOT = whole.packedNPOT;
    _impl->packedPlanes = whole.packedPlanes;
    _impl->sparseHeap = whole.sparseHeap;
    return _impl->findsBlocksOf(whole, level);
}

ZQVNewTextureDataStruc ZQVQ7TFamilyTexture::initNewTextureData() const {
    using F = NewTextureFlags;
    const Texture& t = *_impl;
    const TextureFormat& format = *t.format;
    ZQVNewTextureDataStruc data;
    data.driverFlags =
        F::kPacked(t.packedNPOT) | F::kSampleCode(t.hardware.isMultisample() ? 2 * floorLog2(t.sampleCount) : 0) |
        F::kStorageClass(format.storageClass) | F::kStencilPlane(format.hasStencilPlane()) |
        F::kFirstPlaneBytes.low(format.bytesPerBlock[0] - 1) | F::kSecondPlaneBytes.low(format.bytesPerBlock[1] - 1) |
        F::kASTC(format.has(TextureFormat::kASTC)) | F::kCube(t.hardware.isCube()) | F::k3D(t.hardware.is3D()) |
        F::kBlockWidth(t.block.width) | F::kBlockHeight(t.block.height) | F::kLevelCount(t.layoutLevelCount) |
        F::kTextureMark.mask | F::kHasMetadata(t.hasMetadata()) | F::k1DArray(t.type == NYQTextureType::Type1DArray);
    if (t.metadata) {
        data.driverData = alignUp(t.metadata->plane().gpuSize, surfaceOffsetAlignment());
    }
    if (t.residencyTexture) {
        data.driverFlags |= F::kSparseTileWidthLog2(ceilLog2(t.sparseTileSize.width)) |
                            F::kSparseTileHeightLog2(ceilLog2(t.sparseTileSize.height)) |
                            F::kSparseRows(t.bytesPerRow != 0);
    }
    return data;
}

void ZQVQ7TFamilyTexture::setSparseHeap(ZQVQ7TFamilySparseHeap& heap) {
    _impl->sparseHeap = heap.link();
    residency_ = residency();
}

Ref<NYQHeap> ZQVQ7TFamilyTexture::heap() const {
    return _impl->sparseHeap ? _impl->sparseHeap->heap.lock() : ZQVTexture::heap();
}

void ZQVQ7TFamilyTexture::updateBindDataWithAddresses(std::byte* cpuAddress, std::byte* cpuMetadataAddress,
                                                      GpuAddress gpuAddress, TextureHeaders headers) {
    _impl->bindMetadata(cpuMetadataAddress, gpuAddress + _impl->metadataOffset(Texture::View::GPU));
    if (headers == TextureHeaders::Reset) {
        _impl->initializeMetadata();
    }
    if (_buffer && _impl->hardware.isLinear()) {
        _impl->bindResidency(*_buffer, _bufferOffset);
    } else {
        _impl->bindResidency(gpuAddress);
    }
    _impl->bind(cpuAddress, gpuAddress);
}

void ZQVQ7TFamilyTexture::updateBindDataWithAddresses(std::byte* cpuAddress, GpuAddress gpuAddress,
                                                      TextureHeaders headers) {
    updateBindDataWithAddresses(
        cpuAddress, cpuAddress ? cpuAddress + _impl->metadataOffset(Texture::View::CPU) : nullptr, gpuAddress, headers);
}

void ZQVQ7TFamilyTexture::updateBindDataWithTexture(ZQVTexture& parent, uint32_t firstSlice) {
    _impl->bindAsView(implOf(parent), firstSlice);
}

bool ZQVQ7TFamilyTexture::updateBindDataWithCompressedTexture(ZQVTexture& parent, uint32_t level, uint32_t slice) {
    const Texture& whole = implOf(parent);
    const GpuAddress address = whole.getGPUVirtualAddress(slice, whole.viewBaseLevel + level);
    if (!isAligned(address, kLevelAlignment)) {
        return false;
    }
    _impl->bind(whole.getCPUPtr(slice, whole.viewBaseLevel + level), address);
    return true;
}

void ZQVQ7TFamilyTexture::finalizeTextureCreation() {
    setCompressed(_impl->isLevelCompressed(_impl->viewBaseLevel));
    emitTextureTraceEvent(*_impl, _res.globalID, parentTexture(), isInHeap());
    emitTextureResourceInfoSignpost("Create");
    publishRecord(_impl->gpuSize);
}

TextureResidency ZQVQ7TFamilyTexture::residency() const {
    return {_impl->companionResources(), _impl->hasMetadata(), toUnderlying(_impl->settings.footprint()),
            _impl->sparseHeap ? &_impl->sparseHeap->heap : nullptr};
}

void ZQVQ7TFamilyTexture::publishRecord(uint64_t length) {
    _impl->resourceID = resourceID();
    residency_ = residency();
    _res.driverData = &residency_;
    _res.parent = backingResource() != this ? &backingResource()->res() : nullptr;
    _res.programAddress = _impl->gpuAddress();
    _res.length = length;
    // Last of all, as a trace may start on another thread at any time.
    _res.setAttachedResourceInfoTraceEmitter([this] { emitTextureResourceInfoSignpost("Echo"); });
}

bool ZQVQ7TFamilyTexture::validateBufferTextureWithSize(uint64_t size) const {
    if (!_impl->twiddledOnly) {
        return !_impl->surface || _impl->headersFit(size);
    }
    return _impl->cpuAddress() ? ZQVTextureLayout::hasWatermark(_impl->cpuAddress(), _impl->cpuSize, size)
                               : rangeFits(_impl->cpuSize, sizeof ZQVTextureLayout::kWatermark, size);
}

void ZQVQ7TFamilyTexture::replaceRegion(const NYQRegion& region, uint64_t level, uint64_t slice, const void* bytes,
                                        uint64_t bytesPerRow, uint64_t bytesPerImage) {
    _impl->writeRegion(TextureRegion::from(region, slice, level), bytes, bytesPerRow, bytesPerImage);
}

void ZQVQ7TFamilyTexture::getBytes(void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage, const NYQRegion& region,
                                   uint64_t level, uint64_t slice) const {
    _impl->readRegion(TextureRegion::from(region, slice, level), bytes, bytesPerRow, bytesPerImage);
}

void ZQVQ7TFamilyTexture::generateMipmapLevel(uint64_t level, uint64_t slice) {
    const TextureRegion image = TextureRegion::from({}, slice, level);
    _impl->generateMipmapLevel(image.level, image.slice);
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithPixelFormat(NYQPixelFormat format, uint32_t resourceIndex) {
    return newTextureViewWithPixelFormat(format, textureType(), {0, mipmapLevelCount()}, {0, descriptor().sliceCount()},
                                         resourceIndex);
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                   NYQRange levels, NYQRange slices,
                                                                   uint32_t resourceIndex) {
    Ref<NYQTexture> view = newTextureViewWithPixelFormat(format, type, levels, slices, swizzle(), resourceIndex);
    if (view) {
        recordTextureView(_impl->device().telemetry, implOf(*view), *_impl);
    }
    return view;
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                   NYQRange levels, NYQRange slices,
                                                                   NYQTextureSwizzleChannels swizzle,
                                                                   uint32_t resourceIndex) {
    return newTextureViewWithDescriptor({format, type, levels, slices, swizzle, writeAccessPattern(), resourceIndex});
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithDescriptor(const NYQTextureViewDescriptor& descriptor) {
    return create(&ZQVTexture::initWithTexture, *this, descriptor);
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newCompressedTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                             uint64_t level, uint64_t slice) {
    return create(&ZQVTexture::initWithCompressedTexture, *this, format, type, level, slice);
}

void ZQVQ7TFamilyTexture::emitTextureResourceInfoSignpost(const char* action) const {
    if (!signpostEnabled(kResourceInfoLog)) {
        return;
    }
    const TextureInfoEmission info = assembleTextureInfoEmission(*_impl, _res.globalID, parentTexture(), isInHeap());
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
