/*
 * Moves pixels on the CPU between linear rows and a texture's own layout. initWithDevice() builds
 * one `_impl`, which each copy first binds to the caller's memory through rebase().
 * finalizeTextureMemory() then marks the memory with a watermark, which ZQVTexture looks for when
 * it makes a texture over existing memory.
 */
#include "texture/zqva_texture_layout.h"

#include "device/zqvs_device.h"
#include "texture/zqvs_texture_creation.h"

namespace ZQV {

bool ZQVTextureLayout::initWithDevice(Device& device, const NYQTextureDescriptor& descriptor,
                                      bool isHeapOrBufferBacked) {
    if (!TravikNyxelTextureLayout::initWithDevice(device.object, descriptor)) {
        return false;
    }
    const TextureBacking backing{.allowNPOT = !isHeapOrBufferBacked, .isHeapBacked = isHeapOrBufferBacked};
    return _impl.emplace(device, *textureParamsFor(device, descriptor, backing), Texture::SlotUse::None).isValid();
}

// A compressed texture is copied in whole macroblocks, any other in whole blocks: 4 x 4 x 1 for a
// format with 4 x 4 blocks.
NYQSize ZQVTextureLayout::copyGranularity() const {
    const BlockSize unit = _impl->hasMetadata() ? _impl->getMacroblockDimensions() : _impl->block;
    return {unit.width, unit.height, 1};
}

// The GPU address is 0, since only the CPU uses this binding.
const Texture& ZQVTextureLayout::rebase(const void* memory) {
    auto* pixels = static_cast<std::byte*>(const_cast<void*>(memory));
    _impl->bindMetadataBehind(pixels, 0);
    _impl->bind(pixels, 0);
    return *_impl;
}

void ZQVTextureLayout::copyFromLinearBytes(const void* bytes, uint64_t linearOffset, uint64_t bytesPerRow,
                                           uint64_t bytesPerImage, void* memory, uint64_t slice, uint64_t level,
                                           const NYQRegion& region) {
    rebase(memory).writeRegion(TextureRegion::from(region, slice, level),
                               static_cast<const std::byte*>(bytes) + linearOffset, bytesPerRow, bytesPerImage);
}

void ZQVTextureLayout::copyFromTextureMemory(const void* memory, uint64_t slice, uint64_t level,
                                             const NYQRegion& region, void* bytes, uint64_t linearOffset,
                                             uint64_t bytesPerRow, uint64_t bytesPerImage) {
    rebase(memory).readRegion(TextureRegion::from(region, slice, level), static_cast<std::byte*>(bytes) + linearOffset,
                              bytesPerRow, bytesPerImage);
}

void ZQVTextureLayout::finalizeTextureMemory(void* memory) {
    // The watermark lies behind the picture, so `memory` needs cpuSize plus sizeof kWatermark
    // bytes.
    storeUnaligned(static_cast<std::byte*>(memory) + _impl->cpuSize, kWatermark);
}

}  // namespace ZQV
