/*
 * Gives a texture layout what the CPU and GPU need to use it: a heap slot, compression metadata, a
 * residency map for tier-1 sparse textures, and addresses. The constructor makes these parts
 * without memory, and a full heap leaves the texture invalid. The bind methods then supply the
 * addresses. The metadata's planes and the residency map are textures themselves, so the same code
 * binds and measures them.
 */
#include "texture/zqvs_texture.h"

#include "device/zqvs_device.h"
#include "platform/paneo/paneo.h"
#include "submission/zqva_resource_group_usage.h"

#include <nyxel/buffer.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

TextureBindState describeForShaders(const TextureLayout& t) {
    // Not `t.format`: R16F in tiles of 32 x 32 pixels has a hardware code of its own, for which isHalfFloat() is false.
    const TextureFormat& format = formatForPixelFormat(t.pixelFormat);
    return {.lastSlice = t.arrayLength - 1,
            .width = t.levelWidth(t.viewBaseLevel),
            .height = t.levelHeight(t.viewBaseLevel),
            .depth = t.levelDepth(t.viewBaseLevel),
            .arrayLength = t.arrayLength,
            .formatFlags = TextureBindState::kHalfFloat(format.isHalfFloat()) |
                           TextureBindState::kNoStoredAlpha(format.hasNoStoredAlpha()),
            .levelCount = t.viewLevelCount,
            .sampleCount = t.sampleCount,
            .baseLevel = t.viewBaseLevel};
}

// Keeps null as null. Otherwise a texture without CPU memory would get headers at a small address
// such as 4096, and initializeMetadata() would write there.
std::byte* advanced(std::byte* address, uint64_t bytes) {
    return address ? address + bytes : nullptr;
}

}  // namespace

TextureSlotContents TextureSlotContents::load(const Mempool::Entries& heap, uint32_t slot) {
    return {loadUnaligned<TextureWords>(heap.element(slot, kTextureReadDescriptors).data()),
            loadUnaligned<TextureWords>(heap.element(slot, kTextureWriteDescriptors).data()),
            loadUnaligned<uint64_t>(heap.element(slot, kTextureExtraWords).data())};
}

void TextureSlotContents::store(const Mempool::Entries& heap, uint32_t slot) const {
    heap.write(slot, read, kTextureReadDescriptors);
    heap.write(slot, write, kTextureWriteDescriptors);
    heap.write(slot, extra, kTextureExtraWords);
}

// The base class is complete before `bindState` is made, so describeForShaders() can read the
// layout. An invalid layout takes nothing from the heap, so isValid() must be asked before the
// metadata or the residency map is used.
Texture::Texture(Device& device, const TextureParams& params, SlotUse slotUse, MetadataStorage* metadataStorage)
    : TextureLayout(params), bindState(describeForShaders(*this)), device_(&device) {
    if (!isValid()) {
        return;
    }
    if (slotUse == SlotUse::Own && metadataType == eZQVTextureMetadataType::None) {
        slot_ = Mempool::RangeAllocation(device.textureHeap, 1, resourceIndex);
        if (!slot_) {
            invalidate();
            return;
        }
    }
    if (hasMetadata()) {
        metadata = {metadataStorage ? &metadataStorage->emplace(*this) : new CompressionMetadata(*this),
                    {.isOnHeap = !metadataStorage}};
    }
    if (sparseTier == NYQTextureSparseTier::Tier1) {
        createTier1SparseResidencyTexture(slotUse);
    }
}

void Texture::MetadataDeleter::operator()(CompressionMetadataGen2* headers) const {
    if (isOnHeap) {
        delete headers;
    }
}

Texture::Texture(Texture&&) noexcept = default;
Texture& Texture::operator=(Texture&&) noexcept = default;
Texture::~Texture() = default;

void Texture::createTier1SparseResidencyTexture(SlotUse slotUse) {
    if (slotUse != SlotUse::None) {
        // Any free slot will do, as shaders find the number of the residency map's slot in the texture's `extraWord`.
        residencySlot = std::make_shared<const Mempool::RangeAllocation>(device().textureHeap);
        if (!*residencySlot) {
            invalidate();
            return;
        }
    }
    residencyTexture = std::make_unique<Texture>(device(), residencyParams());
    residencyTexture->extraWord = std::bit_cast<uint64_t>(residencyScale());
}

uint64_t Texture::headerOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const {
    // Paneo tells where the headers of each slice of the surface are. The offset counts from the
    // surface's slice `surfaceSlice`, so slice 0 gives 0. Level and depth slice play no part here.
    if (hardware.isInterchange() && hasSurfaceSlices()) {
        const auto headers = [&](uint32_t index) {
            return PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(*surface, index,
                                                                                  surfacePlane + plane);
        };
        return static_cast<uint64_t>(headers(surfaceSlice + slice) - headers(surfaceSlice));
    }
    return metadata->plane(plane).getOffset(view, slice, level, depthSlice, 0);
}

GpuAddress Texture::getMetadataGPUAddress(uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const {
    return metadata->plane(plane).gpuAddress() + headerOffset(View::GPU, slice, level, depthSlice, plane);
}

std::byte* Texture::getMetadataCPUPtr(uint32_t slice, uint32_t level, uint32_t plane) const {
    return advanced(metadata->plane(plane).cpuAddress(), headerOffset(View::CPU, slice, level, 0, plane));
}

// Whether pixels and headers lie within `size` bytes from the CPU address without overlapping.
// Both must be bound to CPU memory. True without metadata, as there is nothing to compare.
bool Texture::headersFit(uint64_t size) const {
    // The start and the size of each plane's pixels and macroblock headers.
    std::vector<std::pair<uint64_t, uint64_t>> spans;
    for (uint32_t plane = 0; metadata && plane < (format->hasStencilPlane() ? 2 : 1); ++plane) {
        const auto headers = [&](uint32_t slice) {
            return uint64_t(getMetadataCPUPtr(slice, 0, plane) - cpuAddress());
        };
        // The headers reach from slice 0 to the end of the last slice. With 3 slices 1024 bytes
        // apart, 1000 bytes of headers in each and a depth of 1, that is 2048 + 1000 = 3048 bytes.
        spans.emplace_back(headers(0),
                           headers(sliceCount() - 1) - headers(0) + depth * metadata->plane(plane).getMipmapSize());
        if (!hardware.hasRowStride()) {
            spans.emplace_back(getOffset(View::CPU, 0, 0, 0, plane), getPlaneSize(plane, false, View::CPU));
        }
    }
    // Once sorted by start, each span need only be compared with the end of the one before.
    // Headers in bytes 0 to 4095 allow pixels from 4096 on, but not from 4000.
    std::ranges::sort(spans);
    uint64_t end = 0;
    for (const auto& [start, bytes] : spans) {
        if (start < end || !rangeFits(start, bytes, size)) {
            return false;
        }
        end = start + bytes;
    }
    return true;
}

void Texture::bind(std::byte* cpuAddress, GpuAddress gpuAddress) {
    cpuAddress_ = cpuAddress;
    bindState.gpuAddress = gpuAddress;
    texBaseAddressesUpdated();
}

void Texture::bindMetadata(std::byte* cpuAddress, GpuAddress gpuAddress) {
    for (uint32_t plane = 0; metadata && plane < planeCount(); ++plane) {
        metadata->plane(plane).bind(advanced(cpuAddress, plane * cpuHeaderDistance),
                                    gpuAddress + plane * headerDistance);
    }
}

void Texture::bindMetadataBehind(std::byte* pixels, GpuAddress gpuPixels) {
    if (metadata) {
        bindMetadata(advanced(pixels, metadataOffset(View::CPU)), gpuPixels + metadataOffset(View::GPU));
    }
}

void Texture::initializeMetadata() const {
    for (uint32_t plane = 0; metadata && plane < planeCount(); ++plane) {
        if (const Texture& headers = metadata->plane(plane); headers.cpuAddress()) {
            // Lossy textures start with headers of 0, others with the byte that
            // getMetadataUncompressedValue() doubles.
            std::memset(headers.cpuAddress(), settings.isLossy() ? 0 : rawSubblockHeader(*format, plane),
                        headers.cpuSize);
        }
    }
}

void Texture::bindResidency(GpuAddress textureAddress) {
    if (residencyTexture) {
        // The map starts at the first page boundary behind the texture. With pages of 16384 bytes,
        // a texture of 20000 bytes at 65536 ends at 85536, so the map is at 98304.
        residencyTexture->bind(nullptr, alignUp(textureAddress + gpuSize, sparsePageSize));
    }
}

void Texture::bindResidency(const NYQBuffer& buffer, uint64_t offset) {
    if (residencyTexture) {
        // The buffer's map has an element for each page of the size that the application chose.
        const GpuAddress map = buffer.gpuAddress() + alignUp(buffer.length(), requestedSparsePageSize);
        // Dividing first drops the offset within a page. With pages of 65536 bytes and elements of
        // 4 bytes, an offset of 131072 is element 2, which is 8 bytes into the map.
        residencyTexture->bind(nullptr, map + offset / requestedSparsePageSize * residencyTexture->elementBytes());
    }
}

void Texture::trackRenderTarget(ResourceGroupUsage& tracker, const NYQResource& resource, uint32_t slice,
                                uint32_t level, uint32_t depthSlice) const {
    if (isSparse() || gpuAddress() == 0) {
        return;
    }
    level += viewBaseLevel;
    // With 3 mip levels in a layout of 5, level 1 ends where level 2 begins, but level 2 is taken
    // to reach to getMipmapSize(). If the layout has just 3 levels, level 2 ends at
    // getLevelOffset(3).
    const bool endsAtNextLevel = level + 1 < mipmapLevelCount || level + 1 == layoutLevelCount;
    const uint64_t bytes = hardware.hasRowStride() ? getPlaneSize(0, true)
                                                   : (endsAtNextLevel ? getLevelOffset(level + 1) : getMipmapSize()) -
                                                         getLevelOffset(level);
    tracker.setAndBindRenderTarget(resource, getGPUVirtualAddress(slice, level, depthSlice), bytes);
}

// Keeps the format but no pointer to the texture, so the texture may be moved afterwards, as
// transientView() does.
CompressionMetadataGen2::CompressionMetadataGen2(const Texture& texture) : format_(texture.format) {
    for (uint32_t index = 0; index < texture.planeCount(); ++index) {
        planes_[index].emplace(texture.device(), texture.metadataParams(index));
    }
}

// Both bytes are the same, so 16-bit writes leave what initializeMetadata() leaves in a texture
// that isn't lossy: a header of 0x12 gives 0x1212.
uint16_t CompressionMetadataGen2::getMetadataUncompressedValue(uint32_t plane) const {
    const uint8_t header = rawSubblockHeader(*format_, plane);
    return static_cast<uint16_t>(header << 8 | header);
}

}  // namespace ZQV
