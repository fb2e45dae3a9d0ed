// Textures: formatted images in GPU memory, and views that reinterpret them.
#pragma once

#include <nyxel/resource.h>
#include <nyxel/texture_types.h>

#include <nyxel/macros_aside.inc>

namespace nyxel {

struct NYQTextureDescriptor {
    NYQTextureType textureType = NYQTextureType::Type2D;
    NYQPixelFormat pixelFormat = NYQPixelFormat::RGBA8;
    uint64_t width = 1;
    uint64_t height = 1;
    uint64_t depth = 1;
    uint64_t mipmapLevelCount = 1;
    uint64_t sampleCount = 1;
    uint64_t arrayLength = 1;
    NYQResourceOptions resourceOptions = NYQResourceStorageModeShared;
    NYQTextureUsage usage = NYQTextureUsageShaderRead;
    NYQTextureSwizzleChannels swizzle{};
    /// False keeps the texture uncompressed.
    bool allowGPUOptimizedContents = true;
    NYQTextureCompressionType compressionType = NYQTextureCompressionType::Default;
    NYQTextureCompressionFootprint compressionFootprint = NYQTextureCompressionFootprint::Lossless;
    NYQSparsePageSize placementSparsePageSize = NYQSparsePageSize::None;

    // Not for applications, but for tools and the Nyxel framework.

    NYQTextureRotation rotation = NYQTextureRotation::None;
    NYQColorSpaceConversionMatrix colorSpaceConversionMatrix = NYQColorSpaceConversionMatrix::Automatic;
    uint64_t protectionOptions = 0;
    uint32_t writeAccessPattern = 0;
    uint32_t sparseSurfaceDefaultValue = 0;
    /// The texture's gpuResourceID(), if the caller has reserved one on the device. 0 lets the device choose.
    uint32_t resourceIndex = 0;

    static NYQTextureDescriptor texture2DDescriptorWithPixelFormat(NYQPixelFormat pixelFormat, uint64_t width,
                                                                   uint64_t height, bool mipmapped);

    NYQStorageMode storageMode() const { return NYQStorageModeOf(resourceOptions); }
    uint64_t sliceCount() const { return arrayLength * facesPerSlice(textureType); }
    /// Whether the extents, levels, samples and slices suit the type and the format.
    bool validateWithDevice(const NYQDevice& device) const;
};

struct NYQTextureViewDescriptor {
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    NYQTextureType textureType = NYQTextureType::Type2D;
    NYQRange levels{0, 1};
    NYQRange slices{0, 1};
    NYQTextureSwizzleChannels swizzle{};

    // Not for applications, but for tools and the Nyxel framework.

    uint32_t writeAccessPattern = 0;
    uint32_t resourceIndex = 0;

    /// Whether the view's levels, slices, type and pixel format suit `parent`. The parent's usage is not checked.
    bool validateWithTexture(const NYQTexture& parent) const;
};

class NYQTexture : public NYQResource {
public:
    virtual const NYQTextureDescriptor& descriptor() const = 0;
    NYQTextureType textureType() const { return descriptor().textureType; }
    NYQPixelFormat pixelFormat() const { return descriptor().pixelFormat; }
    uint64_t width() const { return descriptor().width; }
    uint64_t height() const { return descriptor().height; }
    uint64_t depth() const { return descriptor().depth; }
    uint64_t mipmapLevelCount() const { return descriptor().mipmapLevelCount; }
    uint64_t sampleCount() const { return descriptor().sampleCount; }
    uint64_t arrayLength() const { return descriptor().arrayLength; }
    NYQTextureUsage usage() const { return descriptor().usage; }
    NYQTextureSwizzleChannels swizzle() const { return descriptor().swizzle; }
    NYQSparsePageSize placementSparsePageSize() const { return descriptor().placementSparsePageSize; }

    /// Identifies the texture in shaders and argument tables.
    virtual uint64_t gpuResourceID() const = 0;

    // Where the texture's memory comes from. A function returns null or 0 if it does not apply to this texture.

    /// The texture that owns a view's memory, even if the view was made from another view.
    virtual NYQTexture* parentTexture() const = 0;
    virtual uint64_t parentRelativeLevel() const = 0;
    virtual uint64_t parentRelativeSlice() const = 0;
    virtual NYQBuffer* buffer() const = 0;
    virtual uint64_t bufferOffset() const = 0;
    virtual uint64_t bufferBytesPerRow() const = 0;
    virtual PaneoSurface* paneo() const = 0;
    virtual uint64_t paneoPlane() const = 0;
    virtual Ref<NYQHeap> heap() const = 0;
    virtual uint64_t heapOffset() const = 0;

    // CPU access. `bytes` points to the region's first pixel. Rows of a block-compressed format are rows of blocks. A
    // request that cannot be served is reported and changes nothing.

    virtual void replaceRegion(const NYQRegion& region, uint64_t level, uint64_t slice, const void* bytes,
                               uint64_t bytesPerRow, uint64_t bytesPerImage) = 0;
    virtual void getBytes(void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage, const NYQRegion& region,
                          uint64_t level, uint64_t slice) const = 0;

    // Views, which share this texture's memory and keep it alive. The result is empty if the view cannot be made.

    virtual Ref<NYQTexture> newTextureViewWithPixelFormat(NYQPixelFormat format, uint32_t resourceIndex = 0) = 0;
    virtual Ref<NYQTexture> newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type, NYQRange levels,
                                                          NYQRange slices, uint32_t resourceIndex = 0) = 0;
    virtual Ref<NYQTexture> newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type, NYQRange levels,
                                                          NYQRange slices, NYQTextureSwizzleChannels swizzle,
                                                          uint32_t resourceIndex = 0) = 0;
    virtual Ref<NYQTexture> newTextureViewWithDescriptor(const NYQTextureViewDescriptor& descriptor) = 0;
    /// One level of an ASTC texture as a 2D RGBA32UI texture, in which each pixel is a block. Null if an RGBA32UI
    /// texture of that size would have another memory layout.
    virtual Ref<NYQTexture> newCompressedTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                    uint64_t level, uint64_t slice) = 0;

    virtual bool isSparse() const = 0;
    virtual NYQTextureSparseTier sparseTextureTier() const = 0;
    virtual uint64_t firstMipmapInTail() const = 0;
    virtual uint64_t tailSizeInBytes() const = 0;

    // Not for applications, but for tools and the Nyxel framework.

    uint64_t tailSize() const { return tailSizeInBytes(); }
    virtual uint32_t sparseSurfaceDefaultValue() const = 0;
    virtual bool isCompressed() const = 0;
    virtual NYQTextureCompressionFeedback compressionFeedback() const = 0;
    virtual NYQTextureCompressionFootprint compressionFootprint() const = 0;
    virtual NYQColorSpaceConversionMatrix colorSpaceConversionMatrix() const = 0;
    virtual uint32_t writeAccessPattern() const = 0;
    virtual uint64_t uniqueIdentifier() const = 0;
    virtual uint64_t resourceIndex() const = 0;
    /// Don't rely on this: it is always false, even where generateMipmapLevel() works.
    virtual bool canGenerateMipmapLevels() const = 0;
    /// Fills a level from the next larger level with a 2 x 2 box filter on the CPU. Only for formats with 8-bit
    /// channels. Each channel is averaged as an unsigned byte.
    virtual void generateMipmapLevel(uint64_t level, uint64_t slice) = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
