// The parameters that decide a texture's layout, for new textures, views and size queries alike.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"

#include <nyxel/forward.h>
#include <nyxel/resource.h>

#include <optional>

namespace ZQV {

enum class eZQVTextureMetadataType : uint8_t {
    None,         ///< The texture holds pixels.
    Compression,  ///< The texture holds the macroblock headers of one plane of another texture.
    Residency,    ///< The texture is a residency map, with an element for each tile of a tier-1 sparse texture.
};

/// The defaults describe an uncompressed texture for the driver's own use. Surfaces are not owned.
struct TextureParams {
    eZQVTextureMetadataType metadataType = eZQVTextureMetadataType::None;
    /// The memory order, unless a surface, the row pitch, the format or lossy compression requires another.
    ZQVHardwareTextureMemoryOrder requestedOrder = ZQVHardwareTextureMemoryOrder::Tiled;
    NYQTextureType type = NYQTextureType::Type2D;
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    NYQTextureUsage usage = NYQTextureUsageUnknown;
    NYQStorageMode storageMode = NYQStorageMode::Shared;
    NYQCPUCacheMode cpuCacheMode = NYQCPUCacheMode::Default;
    ZQVTextureCompressionSettings settings = ZQVTextureCompressionSettings::uncompressed();
    eZQVColorSpaceConversion colorSpaceConversion = eZQVColorSpaceConversion::None;
    eZQVTextureRotation rotation = eZQVTextureRotation::None;
    NYQTextureSwizzleChannels swizzle{};

    // These describe the memory: a view has the extents and the level count of its parent.
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t depth = 1;
    uint32_t mipmapLevelCount = 1;
    uint32_t sampleCount = 1;
    uint32_t arrayLength = 1;
    uint32_t viewBaseLevel = 0;
    uint32_t viewLevelCount = 1;
    uint64_t bytesPerRow = 0;

    uint32_t requestedSparsePageSize = 0;  ///< 0 for a texture that is not sparse.
    uint32_t sparseSurfaceDefaultValue = 0;
    bool placementSparse = false;

    const PaneoSurface* surface = nullptr;
    uint32_t surfacePlane = 0;
    uint32_t surfaceSlice = 0;
    const PaneoSurface* bufferSurface = nullptr;  ///< The surface that owns the memory of the texture's buffer.

    /// The format that decides the size of interchange tiles, if not the texture's own. Blit views use their parent's.
    std::optional<NYQPixelFormat> interchangeTileFormat{};
    bool interchangeAllowed = true;  ///< False for a view if its parent is not in interchange order.
    bool allowNPOT = false;          ///< A twiddled texture may have tiles, instead of sides padded to powers of two.
    bool twiddledOnly = false;       ///< Despite its name, enforces any `requestedOrder`, twiddled or not.
    bool heapOrBufferBacked = false;
    uint32_t resourceIndex = 0;  ///< The slot in the descriptor heap, if the application has reserved one.
};

}  // namespace ZQV
