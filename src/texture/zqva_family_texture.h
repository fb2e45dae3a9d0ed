// The texture that an application receives: queries of its properties, views of it, and the CPU's access to its pixels.
#pragma once

#include "texture/zqva_texture.h"

namespace ZQV {

// Adds no state of its own: queries read the implementation object that the base class holds, and
// most are answered on the spot. Instances come from create(), which pairs a fresh object with one
// of the base class's initializers, so that new textures and views share one way of handling
// failure.
class ZQVQ7TFamilyTexture final : public ZQVTexture {
public:
    /// A new texture, which `initialize` sets up; null if that fails.
    template <class... Parameters, class... Arguments>
    static Ref<NYQTexture> create(bool (ZQVTexture::*initialize)(Parameters...), Arguments&&... arguments) {
        // The object exists before it is initialized, and the initializer's result decides its
        // fate. If that is false, the only reference here goes out of scope and the caller gets
        // null. Parameters and Arguments are separate packs because their types may differ, as
        // with a const reference that is given a plain object.
        auto texture = makeRef<ZQVQ7TFamilyTexture>();
        return (*texture.*initialize)(std::forward<Arguments>(arguments)...) ? holdingDevice(std::move(texture))
                                                                             : nullptr;
    }

    // The resource ID, the unique identifier and the resource index are one and the same number,
    // so a change to one of them must consider the others.
    uint64_t gpuResourceID() const override { return _impl->uniqueIdentifier(); }
    uint64_t uniqueIdentifier() const override { return _impl->uniqueIdentifier(); }
    uint64_t resourceIndex() const override { return _impl->uniqueIdentifier(); }
    // Overridden because a sparse texture finds its heap in another place than other textures do.
    Ref<NYQHeap> heap() const override;

    void replaceRegion(const NYQRegion& region, uint64_t level, uint64_t slice, const void* bytes, uint64_t bytesPerRow,
                       uint64_t bytesPerImage) override;
    void getBytes(void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage, const NYQRegion& region, uint64_t level,
                  uint64_t slice) const override;
    bool canGenerateMipmapLevels() const override { return false; }
    void generateMipmapLevel(uint64_t level, uint64_t slice) override;

    Ref<NYQTexture> newTextureViewWithPixelFormat(NYQPixelFormat format, uint32_t resourceIndex) override;
    Ref<NYQTexture> newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type, NYQRange levels,
                                                  NYQRange slices, uint32_t resourceIndex) override;
    Ref<NYQTexture> newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type, NYQRange levels,
                                                  NYQRange slices, NYQTextureSwizzleChannels swizzle,
                                                  uint32_t resourceIndex) override;
    Ref<NYQTexture> newTextureViewWithDescriptor(const NYQTextureViewDescriptor& descriptor) override;
    Ref<NYQTexture> newCompressedTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type, uint64_t level,
                                                            uint64_t slice) override;

    bool isSparse() const override { return _impl->isSparse(); }
    NYQTextureSparseTier sparseTextureTier() const override { return _impl->sparseTier; }
    uint64_t firstMipmapInTail() const override { return _impl->firstMipInTail(true); }
    uint64_t tailSizeInBytes() const override { return _impl->tailSize(true); }
    uint32_t sparseSurfaceDefaultValue() const override { return _impl->sparseSurfaceDefaultValue; }

    NYQTextureCompressionFeedback compressionFeedback() const override { return _impl->getCompressionFeedback(); }
    // Derived from the settings at each call, so there is no second copy to keep up to date.
    NYQTextureCompressionFootprint compressionFootprint() const override {
        return NYQTextureCompressionFootprint(_impl->settings.footprint());
    }
    NYQColorSpaceConversionMatrix colorSpaceConversionMatrix() const override {
        return conversionMatrixOf(_impl->colorSpaceConversion);
    }
    // Extracts a bit field from the packed settings word. New views with a pixel format receive
    // this value through their descriptor.
    uint32_t writeAccessPattern() const override {
        return ZQVTextureCompressionSettings::kWriteAccessPattern.get(_impl->settings.word);
    }
};

}  // namespace ZQV
