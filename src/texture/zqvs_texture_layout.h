// Where every byte of a texture lies, relative to its start. A layout is a value that needs no device; the CPU and
// the GPU share it, so each rounding here is part of the format.
#pragma once

#include "hardware/texture/zqvs_fast_clear.h"
#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_morton.h"
#include "hardware/texture/zqvs_sparse_geometry.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "texture/zqvs_texture_params.h"

namespace ZQV {

constexpr uint32_t kMaxPlanes = 2;

/// Neighbouring pixels of 4:2:0 and 4:2:2 formats share their colour, so an odd one at the edge can't be written.
constexpr bool needsEvenSize(const TextureFormat& format, NYQTextureUsage usage) {
    return format.isChromaSubsampled() && (usage == NYQTextureUsageUnknown ||
                                           (usage & (NYQTextureUsageShaderWrite | NYQTextureUsageRenderTarget)) != 0);
}

/// The parameters as they were settled, and what follows from them. Levels are those of the storage, so a view's
/// caller adds viewBaseLevel. A slice counts faces.
class TextureLayout : public TextureParams {
public:
    /// The two differ only in the packed layout, whose GPU range is padded while its memory is not.
    enum class View : uint8_t { GPU, CPU };
    /// The hardware counts a linear stride in 16 bytes and an interchange stride in tiles.
    enum class Units : uint8_t { Bytes, Hardware };

    explicit TextureLayout(const TextureParams& params);

    /// Nothing else may be asked of an invalid layout.
    bool isValid() const { return isValid_; }

    // Shape.

    uint32_t planeCount() const { return format->planeCount; }
    uint32_t sliceCount() const { return arrayLength * facesPerSlice(type); }
    /// Of a block, or of a pixel with all its samples.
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
    /// Whether a view with this layout finds the parent's pixels where the parent does.
    bool storesLike(const TextureLayout& parent) const;
    /// The same for a view of one plane, whose pixels may be compressed.
    bool storesPlaneLike(const TextureLayout& parent, uint32_t plane, bool isCompressed) const;
    /// Whether a descriptor's fields hold the extents, levels and stride. They would keep the low bits of anything
    /// else.
    bool fitsDescriptor() const;

    // Levels.

    uint64_t getLevelOffset(uint32_t level, uint32_t plane = 0, View view = View::GPU) const;
    /// The mip chain of one slice, which is the pitch of slices; 0 in the linear and interchange orders.
    uint64_t getMipmapSize(uint32_t plane = 0, View view = View::GPU) const {
        return mipChainSizes_[toUnderlying(view)][plane];
    }
    bool isLevelTiled(uint32_t level) const { return hardware.isTiled() && levelTile(level, 0); }
    /// The extent in blocks whose powers of two set the level's Morton order.
    uint32_t getAddressingBaseLevelWidthInBlocks(uint32_t level) const { return addressingSize(level).width; }
    uint32_t getAddressingBaseLevelHeightInBlocks(uint32_t level) const { return addressingSize(level).height; }
    TileShape addressingShape(uint32_t level) const;
    /// The tiles of plane 0 of a twiddled or tiled level in the CPU view. Nothing where Morton order covers it whole.
    std::optional<TileGrid> levelGrid(uint32_t level) const;

    // Planes and addresses.

    /// 0 in the twiddled and tiled orders.
    uint64_t getStride(uint32_t plane = 0, View view = View::GPU, Units units = Units::Bytes) const;
    uint64_t getPlaneSize(uint32_t plane, bool includeMetadata, View view = View::GPU) const;
    uint64_t getBaseAlignment() const;
    uint64_t getGPULayerSize(uint32_t plane = 0) const { return layerSize(plane, View::GPU); }
    /// From the texture's base address.
    uint64_t getOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const;
    InterchangeTiledMemory::MacroblockInfo interchangeTile(uint32_t plane = 0) const;
    /// Whether each slice has its own place in the surface, for pixels and for headers.
    bool hasSurfaceSlices() const;

    // Compression.

    bool isCompressionAllowed() const;
    NYQTextureCompressionFeedback getCompressionFeedback() const;
    bool hasMetadata() const { return compressedLevelCount != 0; }
    bool isLevelCompressed(uint32_t level) const { return level < compressedLevelCount; }
    /// In pixels; 0 x 0 without metadata.
    BlockSize getMacroblockDimensions(uint32_t plane = 0) const {
        return hasMetadata() ? macroblockSize(plane) : BlockSize{};
    }
    /// What a macroblock would be, whether or not the texture is compressed.
    BlockSize macroblockSize(uint32_t plane = 0) const;
    bool hasLargeTiles(uint32_t plane = 0) const {
        return hasMetadata() && hardware.isInterchange() &&
               interchangeTile(plane).width == InterchangeTiledMemory::kLargeTileExtent;
    }
    /// How a fill or an empty pass clears whole macroblocks. Nothing where it must write the level like any other.
    std::optional<FastClearPlan> planFastClear(uint32_t level, uint32_t plane) const;
    TextureParams metadataParams(uint32_t plane) const;
    /// From the base address to the first plane's headers.
    uint64_t metadataOffset(View view) const;

    // Sparse textures.

    bool isSparse() const { return sparsePageSize != 0; }
    /// With `requested`, by the interface's rule and the creator's page size; else by the hardware's.
    uint32_t firstMipInTail(bool requested) const;
    uint64_t tailSize(bool requested) const;
    SparseGeometry sparseGeometry() const;
    TextureParams residencyParams() const;
    /// The used share of the residency texture's width and height.
    std::array<float, 2> residencyScale() const;

    const TextureFormat* format;
    BlockSize block{1, 1};
    ZQVHardwareTextureLayout hardware;
    eZQVTextureChromaLocation chromaLocation = eZQVTextureChromaLocation::Unspecified;
    /// A mipmapped texture has room for a full chain, however many levels it uses.
    uint32_t layoutLevelCount = 1;
    uint32_t compressedLevelCount = 0;

    NYQTextureSparseTier sparseTier = NYQTextureSparseTier::None;
    uint32_t sparsePageSize = 0;  ///< The hardware's: 16 KiB in tier 1, whatever was requested.
    BlockSize sparseTileSize{};

    bool packedNPOT = false;
    std::array<zqvsTwiddledBlockInfo, kMaxPlanes> packedPlanes;

    // A view of some of a texture's slices takes these from its parent.
    std::array<uint64_t, 2> secondPlaneOffsets{};  ///< By View.
    uint64_t headerDistance = 0;                   ///< From the first plane's headers to the second's.
    uint64_t cpuHeaderDistance = 0;                ///< The same in the CPU view.
    uint64_t extraDepthSlicePitch = 0;

    /// All planes with their metadata.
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

    /// A lossy level is laid out as if its elements were half their size.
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
    /// The chroma plane of a subsampled format is smaller.
    BlockSize planeExtent(uint32_t plane) const;
    bool surfacePlacesHeaders() const;
    uint64_t surfaceHeaderOffset(uint32_t plane) const;

    bool isValid_ = false;
    std::array<std::array<uint64_t, kMaxPlanes>, 2> mipChainSizes_{};  ///< By View, then by plane.
    std::array<uint64_t, kMaxPlanes> metadataSizes_{};
};

/// The alignment of planes in a shared surface, and the page size of the packed layout.
uint64_t surfaceOffsetAlignment();

/// Whether a surface's pixel-format code names samples that leave headroom, as most do.
bool isVideoRange(uint32_t pixelFormatCode);

}  // namespace ZQV
