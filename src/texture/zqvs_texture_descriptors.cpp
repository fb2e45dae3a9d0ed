// The descriptors through which the GPU uses a texture, and their slot in the descriptor heap.
#include "texture/zqvs_texture.h"

#include "device/zqvs_device.h"

namespace ZQV {
namespace {

/// The word of a texture's slot that shaders need for atomics, texture buffers and residency maps.
struct ExtraWord {
    static constexpr BitField<0, 32> kAddressing{};
    static constexpr BitField<32, 32> kResidencySlot{};

    // For atomics, bits 0 to 31 hold kLevelOffset and kSlicePitch or, if the texture has no slices, one level offset.
    static constexpr BitField<0, 16> kLevelOffset{};
    static constexpr BitField<16, 16> kSlicePitch{};
    /// Added to kLevelOffset if the slice or level isn't aligned to 16 KiB. The field then holds the distance from the
    /// level to the slice's end in 128-byte units, instead of the level's offset in 16 KiB units.
    static constexpr uint32_t kSmallOffsetBias = 0xAE99;
};

}  // namespace

SurfaceFields Texture::surfaceFields(uint32_t slice, uint32_t depthSlice) const {
    const bool secondPlane = format->hasSecondColorPlane();
    const auto stride = [&](uint32_t plane) { return narrow<uint32_t>(getStride(plane, View::GPU, Units::Hardware)); };
    return {.pixelFormat = pixelFormat,
            .hardwareFormat = format->readFormat,
            .componentType = format->readComponentType,
            .gammaEncoding = format->gammaEncoding,
            .yuvType = format->yuvType,
            .rotation = rotation,
            .colorSpaceConversion = colorSpaceConversion,
            .chromaLocation = chromaLocation,
            .layout = hardware,
            .address = getGPUVirtualAddress(slice, 0, depthSlice),
            .secondPlaneAddress = secondPlane ? getGPUVirtualAddress(slice, 0, depthSlice, 1) : 0,
            .metadataAddress = metadata ? getMetadataGPUAddress(slice, 0, depthSlice) : 0,
            .rowStride = stride(0),
            .secondPlaneStride = secondPlane ? stride(1) : 0,
            .width = isTextureBuffer() ? std::min(width, kTextureBufferWidth) : width,
            .height = isTextureBuffer() ? divideRoundingUp(width, kTextureBufferWidth) : height,
            .depth = depth,
            .sampleCount = sampleCount,
            .level = viewBaseLevel,
            .mipmapLevelCount = mipmapLevelCount,
            .arrayLength = arrayLength,
            .mipChainSize = getMipmapSize(),
            // A shared surface decides by itself how far apart its slices are.
            .linearLayerBytes =
                hardware.isLinear() && hardware.isArray() && arrayLength > 1 ? getOffset(View::GPU, 1, 0, 0, 0) : 0,
            .sparsePageSize = sparsePageSize};
}

void Texture::encodeImageReadState(const SurfaceFields& fields) {
    readDescriptor =
        ImageReadState(fields, {format->readSwizzle, swizzle, viewLevelCount, sparseSurfaceDefaultValue}).words;
}

uint32_t Texture::atomicAddressingWord() const {
    if (isTextureBuffer()) {
        return width;
    }
    if ((usage & NYQTextureUsageShaderAtomic) == 0 || hardware.isLinear() || hardware.isMultisample() ||
        hardware.isYUV() || hardware.isCube()) {
        return 0;
    }
    const uint64_t levelOffset = getLevelOffset(viewBaseLevel);
    if (!hardware.hasSlices()) {
        return narrow<uint32_t>(levelOffset / kLevelAlignment);
    }
    // For slices aligned to 16 KiB, the word holds the slice pitch less the size of level 0, in units of 16 KiB.
    const bool large = getBaseAlignment() > kLevelAlignment;
    const uint64_t firstLevel = alignUp(uint64_t{width} * height * (format->bytesPerPixel == 8 ? 8 : 4), kTileBytes);
    const uint64_t slice = getGPULayerSize();
    const uint64_t pitch = large ? (slice - firstLevel) / kTileBytes : slice / kLevelAlignment;
    const uint64_t offset = large && isAligned(levelOffset, kTileBytes)
                                ? (levelOffset != 0 ? levelOffset - firstLevel : 0) / kTileBytes
                                : (slice - levelOffset) / kLevelAlignment + ExtraWord::kSmallOffsetBias;
    // Shaders only use this word for formats with atomics, whose offset and pitch fit into the fields.
    return ExtraWord::kLevelOffset.low(offset) | ExtraWord::kSlicePitch.low(pitch);
}

uint64_t Texture::getExtraTextureMetadata() const {
    if (metadataType == eZQVTextureMetadataType::Residency) {
        return extraWord;
    }
    return ExtraWord::kAddressing(atomicAddressingWord()) |
           ExtraWord::kResidencySlot(residencySlot ? residencySlot->first() : 0);
}

void Texture::texBaseAddressesUpdated() {
    using namespace PBEStateEncoderGen9;
    if (metadataType == eZQVTextureMetadataType::Compression) {
        return;
    }
    const SurfaceFields fields = surfaceFields();
    encodeImageReadState(fields);
    if (!hardware.isMultisample()) {
        writeDescriptor =
            StateFields(fields, {WriteType::TextureWrite, writeChannelMap(format->writeSwizzle, swizzle)}).words;
    }
    extraWord = getExtraTextureMetadata();

    if (slot_ || residencySlot) {
        const Mempool::Entries heap = device().textureHeap.entries();
        if (slot_) {
            TextureSlotContents{readDescriptor, writeDescriptor, extraWord}.store(heap, slot_.first());
        }
        if (residencySlot) {
            // Shaders must not write the residency map, so its slot gets the null texture's write descriptor.
            TextureSlotContents{residencyTexture->readDescriptor, device().nullTexture.writeDescriptor,
                                residencyTexture->extraWord}
                .store(heap, residencySlot->first());
        }
    }
}

}  // namespace ZQV
