// Where every byte of a texture lies, relative to its start. A layout is a value that needs no device. The GPU follows
// the same rules, so every rounding here is part of the format.
#pragma once

#include "hardware/texture/zqvs_fast_clear.h"
#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_morton.h"
#include "hardware/texture/zqvs_sparse_geometry.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "texture/zqvs_texture_params.h"

namespace ZQV {

constexpr uint32_t kMaxPlanes = 2;

/// Neighbouring pixels of 4:2:0 and 4:2:2 formats share their colour, so a writable texture must have whole pairs.
constexpr bool needsEvenSize(const TextureFormat& format, NYQTextureUsage usage) {
    return format.isChromaSubsampled() && (usage == NYQTextureUsageUnknown ||
                                           (usage & (NYQTextureUsageShaderWrite | NYQTextureUsageRenderTarget)) != 0);
}

/// A texture's final parameters, and the layout that follows from them. Level 0 is the first in memory, so a view's own
/// level numbers need viewBaseLevel added. Each face of a cube is a slice.
class TextureLayout : public TextureParams {
public:
    /// Whether offsets are for GPU or CPU addresses. The GPU's address range can have padding that the memory lacks.
    enum class View : uint8_t { GPU, CPU };
    /// The unit of a row stride. `Hardware` stands for 16 bytes in linear order, and for one tile in interchange order.
    enum class Units : uint8_t { Bytes, Hardware };

    explicit TextureLayout(const TextureParams& params);

    /// Call nothing else on an invalid layout.
    bool isValid() const { return isValid_; }

    uint32_t planeCount() const { return format->planeCount; }
    uint32_t sliceCount() const { return arrayLength * facesPerSlice(type); }
    /// The size of a block, or of a pixel with all its samples.
    uint32_t elementBytes(uint32_t plane = 0) const { return format->bytesPerBlock[plane] * sampleCount; }
    uint32_t levelWidth(uint32_t level) const { return levelExtent(width, level); }
    uint32_t levelHeight(uint32_t level) const { return levelExtent(height, level); }
    uint32_t levelDepth(uint32_t level) const { return levelExtent(depth, level); }
    BlockSize levelSizeInBlocks(uint32_t level) const {
        return {levelExtentInBlocks(width, level, block.width), levelExtentInBlocks(height, level, block.height)};
    }
    /// Level 0 in blocks, padded to powers of two.
    TileShape paddedShape() const;
    bool isTextureBuffer() const { return type == NYQTextureType::TextureBuffer; }
    bool isMemoryless() const { return storageMode == NYQStorageMode::Memoryless; }
    /// Whether a view with this layout finds the pixels of `parent` in their places.
    bool storesLike(const TextureLayout& parent) const;
    /// Whether a view with this layout finds the pixels of a parent's plane in place and, if compressed, can read them.
    bool storesPlaneLike(const TextureLayout& parent, uint32_t plane, bool isCompressed) const;
    /// Whether the extents, levels and stride fit into the fields of a descriptor.
    bool fitsDescriptor() const;

    uint64_t getLevelOffset(uint32_t level, uint32_t plane = 0, View view = View::GPU) const;
    /// The size of all levels of one slice; 0 in the linear and interchange orders.
    uint64_t getMipmapSize(uint32_t plane = 0, View view = View::GPU) const {
        return mipChainSizes_[toUnderlying(view)][plane];
    }
    bool isLevelTiled(uint32_t level) const { return hardware.isTiled() && levelTile(level, 0); }
    /// The width in blocks that, rounded up to a power of two, decides the level's Morton order.
    uint32_t getAddressingBaseLevelWidthInBlocks(uint32_t level) const { return addressingSize(level).width; }
    uint32_t getAddressingBaseLevelHeightInBlocks(uint32_t level) const { return addressingSize(level).height; }
    TileShape addressingShape(uint32_t level) const;
    /// The tiles of a level of plane 0 in CPU memory. Nothing if the whole level is in Morton order.
    std::optional<TileGrid> levelGrid(uint32_t level) const;

    /// 0 in the twiddled and tiled orders.
    uint64_t getStride(uint32_t plane = 0, View view = View::GPU, Units units = Units::Bytes) const;
    uint64_t getPlaneSize(uint32_t plane, bool includeMetadata, View view = View::GPU) const;
    uint64_t getBaseAlignment() const;
    uint64_t getGPULayerSize(uint32_t plane = 0) const { return layerSize(plane, View::GPU); }
    /// The distance from the texture's base address.
    uint64_t getOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const;
    InterchangeTiledMemory::MacroblockInfo interchangeTile(uint32_t plane = 0) const;
    /// Whether the texture is in a shared surface with slices, which then says where the data of each slice lies.
    bool hasSurfaceSlices() const;

    bool isCompressionAllowed() const;
    NYQTextureCompressionFeedback getCompressionFeedback() const;
    bool hasMetadata() const { return compressedLevelCount != 0; }
    bool isLevelCompressed(uint32_t level) const { return level < compressedLevelCount; }
    /// The macroblock size in pixels; 0 x 0 if the texture is not compressed.
    BlockSize getMacroblockDimensions(uint32_t plane = 0) const {
        return hasMetadata() ? macroblockSize(plane) : BlockSize{};
    }
    /// The macroblock size in pixels, even if the texture is not compressed.
    BlockSize macroblockSize(uint32_t plane = 0) const;
    bool hasLargeTiles(uint32_t plane = 0) const {
        return hasMetadata() && hardware.isInterchange() &&
               interchangeTile(plane).width == InterchangeTiledMemory::kLargeTileExtent;
    }
    /// How to clear a level by writing only its macroblock headers. Nothing if the pixels must be written.
    std::optional<FastClearPlan> planFastClear(uint32_t level, uint32_t plane) const;
    TextureParams metadataParams(uint32_t plane) const;
    /// The distance from the base address to the first plane's macroblock headers.
    uint64_t metadataOffset(View view) const;

    bool isSparse() const { return sparsePageSize != 0; }
    /// The first level of the mip tail, for the hardware's page size or, with `requested`, for the application's.
    uint32_t firstMipInTail(bool requested) const;
    uint64_t tailSize(bool requested) const;
    SparseGeometry sparseGeometry() const;
    TextureParams residencyParams() const;
    /// Which share of the residency map's width and height the texture covers: below 1 if it ends within a tile.
    std::array<float, 2> residencyScale() const;

    const TextureFormat* format;
    BlockSize block{1, 1};
    ZQVHardwareTextureLayout hardware;
    eZQVTextureChromaLocation chromaLocation = eZQVTextureChromaLocation::Unspecified;
    /// How many levels have room in a slice. That is a full chain for every mipmapped texture.
    uint32_t layoutLevelCount = 1;
    uint32_t compressedLevelCount = 0;

    NYQTextureSparseTier sparseTier = NYQTextureSparseTier::None;
    uint32_t sparsePageSize = 0;  ///< The page size of the hardware. In tier 1 it is always 16 KiB.
    BlockSize sparseTileSize{};

    bool packedNPOT = false;  ///< Large levels take no memory for their padding to powers of two.
    std::array<zqvsTwiddledBlockInfo, kMaxPlanes> packedPlanes;

    // Distances in memory. A view takes them from its parent, which may have more slices and so longer planes.
    std::array<uint64_t, 2> secondPlaneOffsets{};  ///< Indexed by View.
    uint64_t headerDistance = 0;                   ///< From the first plane's headers to the second's, for the GPU.
    uint64_t cpuHeaderDistance = 0;                ///< From the first plane's headers to the second's, for the CPU.
    uint64_t extraDepthSlicePitch = 0;  ///< In a blit's view, the distance between depth slices less the size of one.

    /// The size of all planes with their metadata.
    uint64_t cpuSize = 0;
    uint64_t gpuSize = 0;

protected:
    void invalidate() { isValid_ = false; }

private:
    void initTextureLayout();
    ZQVHardwareTextureMemoryOrder chooseMemoryOrder() const;
    bool isInterchangeCandidate() const;
    void initSparseTier();
    bool validateTextureParams() const;
    void initColorSpace();
    eZQVColorSpaceConversion initColorSpaceConversionType() const;
    bool initSparseNPOT();
    void initCompression();
    void initSizes();

    /// 1 for a lossy level, which is laid out as if its elements had half their size.
    uint32_t lossyShift(uint32_t level) const { return isLevelCompressed(level) && settings.isLossy(); }
    BlockSize tiledLevelSize(uint32_t level) const;
    std::optional<TileShape> levelTile(uint32_t level, uint32_t plane) const;
    BlockSize addressingSize(uint32_t level) const;
    uint64_t sumLevelSizesTwiddled(TileShape first, uint32_t plane, uint32_t firstLevel, uint32_t endLevel) const;
    uint64_t sumLevelSizesTiled(uint32_t plane, uint32_t endLevel) const;
    uint64_t sumLevelSizesPacked(uint32_t plane, uint32_t endLevel) const;
    uint64_t computeMipmapSize(uint32_t plane, View view) const;

    InterchangeTiledMemory::PlaneInfo interchangePlane(uint32_t plane) const {
        return InterchangeTiledMemory::getPlaneInfo(plane, interchangeTileFormat.value_or(pixelFormat),
                                                    format->bytesPerPixel);
    }
    uint64_t interchangeStride(uint32_t plane, Units units) const;
    uint64_t linearStride(uint32_t plane, View view) const;
    uint64_t roundToPage(uint64_t bytes) const { return isSparse() ? alignUp(bytes, sparsePageSize) : bytes; }
    uint64_t slicePitch(uint32_t plane, View view) const;
    uint64_t layerSize(uint32_t plane, View view) const;
    uint64_t dataSize(uint32_t plane, View view) const;
    /// The size of a plane in elements. The chroma plane of a subsampled format is smaller than the texture.
    BlockSize planeExtent(uint32_t plane) const;
    bool surfacePlacesHeaders() const;
    uint64_t surfaceHeaderOffset(uint32_t plane) const;

    bool isValid_ = false;
    std::array<std::array<uint64_t, kMaxPlanes>, 2> mipChainSizes_{};  ///< Indexed by View, then by plane.
    std::array<uint64_t, kMaxPlanes> metadataSizes_{};
};

/// The alignment of planes in a shared surface, and the page size of textures with `packedNPOT`, in bytes.
uint64_t surfaceOffsetAlignment();

/// Whether a surface with this pixel-format code has samples of video range, and not of full range.
bool isVideoRange(uint32_t pixelFormatCode);

}  // namespace ZQV
