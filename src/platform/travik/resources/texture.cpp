/*
 * Gives a texture its memory from one of several sources: new device memory, a piece of a shared
 * buffer or heap, reserved addresses, a buffer, a shared surface, the caller's bytes or another
 * texture. The static helpers first decide whether a buffer or surface can hold the pixels, and a
 * failed check short-circuits the record's initialiser, so nothing is mapped. The initialisers end
 * in finishTexture(), which stores the descriptor and registers the texture if its record
 * succeeded. Views take a detour through finishView(), which derives their descriptor from the
 * parent's.
 */
#include "platform/travik/resources/texture.h"

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_morton.h"
#include "hardware/texture/zqvs_plane_scale.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "hardware/texture/zqvs_texture_words.h"
#include "platform/paneo/paneo.h"
#include "platform/system/host.h"
#include "platform/travik/control.h"
#include "platform/travik/memory/arena.h"

#include <nyxel/heap.h>

#include <cstring>

namespace nyxel {
namespace {

/// The CPU initialises the metadata of all textures, so it needs access to private textures, too.
NYQResourceOptions mappedOptions(const NYQTextureDescriptor& descriptor) {
    // This flag goes only into the memory request. The stored descriptor keeps the caller's
    // options, so resourceOptions() doesn't show it.
    return descriptor.resourceOptions | NYQResourceCPUMapped;
}

/// Whether the GPU can read a texture like this from plain rows with a stride.
bool isPlainImage(const NYQTextureDescriptor& d) {
    // A 2D array passes whatever its length. For surfaces, planeHolds() checks the number of
    // slices separately, through `slicesFit`.
    return d.mipmapLevelCount == 1 && d.sampleCount == 1 && d.textureType != NYQTextureType::Type3D &&
           !isCubeType(d.textureType) && (d.textureType != NYQTextureType::Type1DArray || d.arrayLength == 1);
}

/// The bytes that `elements` take in one plane, rounded up: in some formats, an element doesn't fill whole bytes.
uint64_t bytesOf(uint64_t elements, NYQPixelFormat format, uint32_t plane = 0) {
    const auto tiles = ZQV::InterchangeTiledMemory::getPlaneInfo(
        plane, format, ZQV::formatForPixelFormat(format).bytesPerBlock[plane]);
    // Three elements of 10 bits take 30 bits, which gives 4 bytes.
    return ZQV::divideRoundingUp(elements * tiles.macroblock.bitsPerElement, 8);
}

// Checks a single row: its stride must be a multiple of the unit, within the maximum, and may have
// padding after `usedBytes`. Whether enough rows fit is up to the caller.
bool rowsHold(uint64_t bytesPerRow, uint64_t usedBytes, const NYQTextureDescriptor& d) {
    return isPlainImage(d) && bytesPerRow % ZQV::kLinearStrideUnit == 0 && bytesPerRow <= ZQV::kMaxLinearStride &&
           bytesPerRow >= usedBytes;
}

/// Whether plane `first + index` of the surface can hold the texture's plane `index`.
bool planeHolds(const PaneoSurface& surface, uint32_t first, uint32_t index, bool slicesFit,
                const NYQTextureDescriptor& d) {
    const PaneoPlaneDescriptor& plane = PaneoImage::of(surface).plane(first + index);
    // The texture's size must be scaled before the comparison, as a plane can have a lower
    // resolution than the texture, such as the chroma plane of a subsampled format.
    const ZQV::PlaneScale scale(ZQV::formatForPixelFormat(d.pixelFormat), index);
    const uint64_t width = scale.width(d.width);
    const uint64_t height = scale.height(d.height);
    if (width > plane.width || height > plane.height) {
        return false;
    }
    // One factor is widened first, so that the product is computed in 64 bits. It is a divisor
    // only in the Interchange case below.
    const uint64_t tiles = uint64_t{PaneoGetWidthInCompressedTilesOfPlane(surface, first + index)} *
                           PaneoGetHeightInCompressedTilesOfPlane(surface, first + index);
    // The size of a tile without compression: 16 x 16 elements of 32 bits take 1024 bytes.
    const uint64_t rawTileBytes = bytesOf(uint64_t{plane.tileWidth} * plane.tileHeight, d.pixelFormat, index);
    switch (plane.addressFormat) {
        case PaneoAddressFormat::Twiddled:
        case PaneoAddressFormat::Tiled: return true;  // The driver lays these out, and checks their size.
        case PaneoAddressFormat::Interchange:
            // Dividing `dataBytes` avoids a product that might overflow. With 10000 bytes and 9
            // tiles, a tile may take up to 1111 bytes. Only a compressed plane may have tiles
            // smaller than their raw pixels.
            return slicesFit && isPlainImage(d) && plane.bytesPerTileData <= plane.dataBytes / tiles &&
                   (plane.compressionType != PaneoCompressionType::None || plane.bytesPerTileData >= rawTileBytes);
        default:
            // The last condition requires `height` whole rows to fit in the plane's data: 1080
            // rows of 7680 bytes need 8294400 bytes. `height` is that of the texture's plane,
            // which may be less than the surface's.
            return slicesFit && rowsHold(plane.bytesPerRow, bytesOf(width, d.pixelFormat, index), d) &&
                   plane.bytesPerRow <= plane.dataBytes / height;
    }
}

bool surfaceHolds(const PaneoSurface& surface, uint32_t plane, uint32_t slice, const NYQTextureDescriptor& d) {
    const ZQV::TextureFormat& format = ZQV::formatForPixelFormat(d.pixelFormat);
    const uint32_t slices = PaneoGetSliceCount(surface);
    // This must come first: planeHolds() looks up the surface's planes by index, and the
    // subtraction below would wrap around if `slice` were greater than `slices`.
    if (!ZQV::rangeFits(plane, format.planeCount, PaneoGetPlaneCount(surface)) || slice >= slices) {
        return false;
    }
    if (format.isBlockCompressed()) {
        return true;  // The driver lays out block-compressed textures by itself, and checks their size.
    }
    // In a surface of 6 slices, a texture that begins at slice 4 can have at most 2.
    const bool slicesFit = d.sliceCount() <= slices - slice;
    return planeHolds(surface, plane, 0, slicesFit, d) &&
           (format.planeCount == 1 || planeHolds(surface, plane, 1, slicesFit, d));
}

}  // namespace

bool TravikNyxelTexture::canViewBuffer(const NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                       uint64_t bytesPerRow) {
    const ZQV::TextureFormat& format = ZQV::formatForPixelFormat(descriptor.pixelFormat);
    // These textures don't use plain rows, so the offset must suit a mip level instead of a row. A
    // texture buffer with a pitch of 0 is excluded, since it is a single row and needs no pitch.
    if (format.isBlockCompressed() || (bytesPerRow == 0 && descriptor.textureType != NYQTextureType::TextureBuffer)) {
        return offset % ZQV::kLevelAlignment == 0 && buffer.placementSparsePageSize() == NYQSparsePageSize::None;
    }
    const bool isOneRow = descriptor.textureType == NYQTextureType::TextureBuffer;
    // Applications may round `bytesPerRow` up to whole pages, so a row may be longer than the buffer.
    const bool holdsRow = bytesPerRow >= descriptor.width * format.bytesPerPixel &&
                          bytesPerRow <= ZQV::alignUp(buffer.length(), sys::kPageSize);
    return offset % ZQV::kLinearStrideUnit == 0 &&
           (isOneRow ? bytesPerRow == 0 || holdsRow
                     : rowsHold(bytesPerRow, bytesOf(descriptor.width, descriptor.pixelFormat), descriptor));
}

// A texture from initWithPrimaryBuffer() has a sub-resource, too, but its offset is within a
// shared buffer. Hence the check of `heap_`. A memoryless heap texture has no piece and reports 0.
uint64_t TravikNyxelTexture::heapOffset() const {
    return heap_ && _res.subResource() ? _res.subResource()->offset() : 0;
}

bool TravikNyxelTexture::finishTexture(bool succeeded, const NYQTextureDescriptor& descriptor,
                                       const TravikResourceArgs& args) {
    // Stored before finishInit(), so that the texture already has its properties when it is
    // registered with the device. A failed initialiser stores them as well.
    descriptor_ = descriptor;
    args_ = args;
    return finishInit(succeeded);
}

bool TravikNyxelTexture::initWithPrimaryBuffer(Ref<TravikSubResource> piece, const NYQTextureDescriptor& descriptor,
                                               const TravikResourceArgs& args) {
    const bool succeeded = _res.initWithSubResource(std::move(piece), mappedOptions(descriptor));
    // A piece of existing memory isn't filled by a memory request, as in initWithDevice(), so it
    // happens here. `allocatedSize` is this texture's share, which keeps the fill away from its
    // neighbours.
    if (succeeded && travikControl().fillFreshMemory) {
        std::memset(_res.virtualAddress, kTravikFreshMemoryPattern, _res.allocatedSize);
    }
    return finishTexture(succeeded, descriptor, args);
}

bool TravikNyxelTexture::initWithDevice(TravikDevice& device, const NYQTextureDescriptor& descriptor, uint64_t size,
                                        uint64_t alignment, const TravikResourceArgs& args) {
    if (descriptor.storageMode() == NYQStorageMode::Memoryless) {
        return finishTexture(_res.initWithoutMemory(device, descriptor.resourceOptions), descriptor, args);
    }
    const TravikMemoryRequest request{
        .size = size, .options = mappedOptions(descriptor), .alignment = alignment, .patterned = true};
    return finishTexture(_res.initWithMemory(device, request, args), descriptor, args);
}

bool TravikNyxelTexture::initPlacementSparse(TravikDevice& device, const NYQTextureDescriptor& descriptor,
                                             uint64_t bytes, uint64_t metadataBytes, uint64_t residencyBytes,
                                             const TravikResourceArgs& args) {
    // Rounding up puts the residency map on a page of its own. With pages of 16384 bytes, 100000
    // bytes of pixels and 5000 of metadata end at 105000, so the map begins at 114688.
    const TravikMemoryRequest request{.size = ZQV::alignUp(bytes + metadataBytes, sys::kPageSize) + residencyBytes,
                                      .options = descriptor.resourceOptions};
    const bool succeeded = _res.initPlacementSparse(device, request, metadataBytes, args);
    // Null tells users of the record that there is no metadata.
    if (metadataBytes == 0) {
        _res.metadataAddress = nullptr;
    }
    return finishTexture(succeeded, descriptor, args);
}

bool TravikNyxelTexture::initWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, TravikDevice& device,
                                      const NYQTextureDescriptor& descriptor) {
    heldHeap_ = Hold(&heap);
    heap_ = &heap;
    if (!piece) {
        return finishTexture(_res.initWithoutMemory(device, descriptor.resourceOptions), descriptor);
    }
    // Memory from a heap has the heap's options, whatever the caller asked for. The changed copy
    // is stored, so that resourceOptions() reports the real ones.
    NYQTextureDescriptor placed = descriptor;
    placed.resourceOptions = heap.resourceOptions();
    return finishTexture(_res.initWithSubResource(std::move(piece), placed.resourceOptions), placed);
}

bool TravikNyxelTexture::initWithBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                        uint64_t bytesPerRow) {
    _buffer = &buffer;
    _bufferOffset = offset;
    _bufferBytesPerRow = bytesPerRow;
    return finishTexture(canViewBuffer(buffer, descriptor, offset, bytesPerRow) && _res.initAsView(buffer, offset),
                         descriptor);
}

bool TravikNyxelTexture::initWithPaneo(TravikDevice& device, const NYQTextureDescriptor& descriptor,
                                       PaneoSurface& surface, uint32_t plane, uint32_t slice,
                                       const TravikResourceArgs& args) {
    surface_ = &surface;
    plane_ = plane;
    // `slice` serves only this check and isn't stored.
    return finishTexture(surfaceHolds(surface, plane, slice, descriptor) &&
                             _res.initWithPaneo(device, surface, plane, {.options = descriptor.resourceOptions}, args),
                         descriptor, args);
}

bool TravikNyxelTexture::initWithPaneoMemory(TravikDevice& device, const NYQTextureDescriptor& descriptor,
                                             PaneoSurface& surface, uint64_t size, const TravikResourceArgs& args) {
    surface_ = &surface;
    return finishTexture(size <= PaneoGetAllocSize(surface) &&
                             _res.initWithPaneo(device, surface, 0, {.options = descriptor.resourceOptions}, args),
                         descriptor, args);
}

bool TravikNyxelTexture::initWithBytes(TravikDevice& device, const NYQTextureDescriptor& descriptor, void* bytes,
                                       uint64_t size, uint64_t length, const TravikResourceArgs& args) {
    // Null needs its own test: address 0 counts as aligned, and a request without a pointer would
    // allocate new memory. The request covers all `length` bytes, not just `size`, and names no
    // deallocator, so freeing them is left to the caller.
    const bool usable = bytes && ZQV::isAligned(reinterpret_cast<uintptr_t>(bytes), sys::kPageSize) && size <= length;
    const TravikMemoryRequest request{.size = length, .options = descriptor.resourceOptions, .pointer = bytes};
    return finishTexture(usable && _res.initWithMemory(device, request, args), descriptor, args);
}

bool TravikNyxelTexture::finishView(NYQTexture& parent, const NYQTextureViewDescriptor& view) {
    const auto atBaseLevel = [&](uint64_t extent) { return std::max<uint64_t>(extent >> view.levels.location, 1); };
    // A view of a view refers to the original texture, as releasing a long chain of views could overflow the stack.
    parent_ = parent.parentTexture() ? parent.parentTexture() : &parent;
    // Levels and slices add up along a chain, as `parent_` is the original texture. A view from
    // level 2 of a view from level 1 has parent level 3. Its extent comes from the direct parent,
    // which is already reduced: 256 becomes 128, then 32, which equals 256 >> 3.
    parentLevel_ = parent.parentRelativeLevel() + view.levels.location;
    parentSlice_ = parent.parentRelativeSlice() + view.slices.location;

    NYQTextureDescriptor descriptor = parent.descriptor();
    descriptor.pixelFormat = view.pixelFormat;
    descriptor.textureType = view.textureType;
    descriptor.width = atBaseLevel(descriptor.width);
    descriptor.height = atBaseLevel(descriptor.height);
    descriptor.depth = atBaseLevel(descriptor.depth);
    descriptor.mipmapLevelCount = view.levels.length;
    // Slices count cube faces singly, so 12 slices make a cube array of length 2.
    descriptor.arrayLength = view.slices.length / facesPerSlice(view.textureType);
    descriptor.swizzle = view.swizzle;
    descriptor.writeAccessPattern = view.writeAccessPattern;
    descriptor.resourceIndex = view.resourceIndex;
    // The view shares the original's memory from its start. Only the parent level and slice tell
    // where its pixels are.
    return finishTexture(_res.initAsView(*parent_), descriptor);
}

bool TravikNyxelTexture::initWithTexture(NYQTexture& parent, const NYQTextureViewDescriptor& view) {
    return view.validateWithTexture(parent) && finishView(parent, view);
}

bool TravikNyxelTexture::initWithCompressedTexture(NYQTexture& parent, NYQPixelFormat format, NYQTextureType type,
                                                   uint64_t level, uint64_t slice) {
    if (level >= parent.mipmapLevelCount() || slice >= parent.descriptor().sliceCount() ||
        !finishView(parent, {format, type, {level, 1}, {slice, 1}, parent.swizzle()})) {
        return false;
    }
    // Converts the level's size from pixels to blocks, after finishView() has reduced it to the
    // level. A parent 100 pixels wide has 50 at level 1, or 13 blocks of width 4. The block size
    // must come from the parent's format, as the view's format describes a whole block as one
    // pixel.
    const ZQV::BlockSize block = ZQV::formatForPixelFormat(parent.pixelFormat()).blockSize();
    descriptor_.width = ZQV::divideRoundingUp(descriptor_.width, block.width);
    descriptor_.height = ZQV::divideRoundingUp(descriptor_.height, block.height);
    descriptor_.depth = 1;
    return true;
}

}  // namespace nyxel
