// The texture that an application receives: the creation protocol of ZQVTexture over this GPU's internal texture.
#pragma once

#include "submission/zqvs_resource_usage.h"
#include "texture/zqva_texture.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

/// The first of the driver's two words in ZQVNewTextureDataStruc. The second is the size of the first plane's headers.
struct NewTextureFlags {
    static constexpr BitField<0> kPacked{};
    static constexpr BitField<1, 3> kSampleCode{};  ///< Twice the logarithm of the sample count.
    static constexpr BitField<4, 3> kStorageClass{};
    static constexpr BitField<7> kStencilPlane{};
    static constexpr BitField<8, 2> kFirstPlaneBytes{};  ///< Both less one.
    static constexpr BitField<10, 2> kSecondPlaneBytes{};
    static constexpr BitField<12> kASTC{};
    static constexpr BitField<13> kCube{};
    static constexpr BitField<14> k3D{};
    static constexpr BitField<15, 4> kBlockWidth{};
    static constexpr BitField<19, 4> kBlockHeight{};
    static constexpr BitField<23, 4> kLevelCount{};
    static constexpr BitField<31, 2> kTextureMark{};  ///< Both bits are set for every texture.
    static constexpr BitField<34> kHasMetadata{};
    static constexpr BitField<40, 4> kSparseTileWidthLog2{};
    static constexpr BitField<44, 4> kSparseTileHeightLog2{};
    static constexpr BitField<48> k1DArray{};
    static constexpr BitField<49> kSparseRows{};
};

class ZQVQ7TFamilyTexture final : public ZQVTexture {
public:
    static const Texture& implOf(const NYQTexture& texture) {
        return *static_cast<const ZQVQ7TFamilyTexture&>(texture)._impl;
    }

    /// A texture that `initialize` has made, holding its device; empty if that failed.
    template <class... Parameters, class... Arguments>
    static Ref<NYQTexture> create(bool (ZQVTexture::*initialize)(Parameters...), Arguments&&... arguments) {
        auto texture = makeRef<ZQVQ7TFamilyTexture>();
        return (*texture.*initialize)(std::forward<Arguments>(arguments)...) ? holdingDevice(std::move(texture))
                                                                             : nullptr;
    }

    const Texture& impl() const { return *_impl; }

    uint64_t gpuResourceID() const override { return _impl->uniqueIdentifier(); }
    uint64_t uniqueIdentifier() const override { return _impl->uniqueIdentifier(); }
    uint64_t resourceIndex() const override { return _impl->uniqueIdentifier(); }
    Ref<NYQHeap> heap() const override;
    bool isMemoryless() const override { return _impl->isMemoryless(); }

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
    uint64_t tailSizeInBytes() const override { return _impl->tailSize(true, false); }
    uint32_t sparseSurfaceDefaultValue() const override { return _impl->sparseSurfaceDefaultValue; }

    NYQTextureCompressionFeedback compressionFeedback() const override { return _impl->getCompressionFeedback(); }
    NYQTextureCompressionFootprint compressionFootprint() const override {
        return NYQTextureCompressionFootprint(_impl->settings.footprint());
    }
    NYQColorSpaceConversionMatrix colorSpaceConversionMatrix() const override {
        return conversionMatrixOf(_impl->colorSpaceConversion);
    }
    uint32_t writeAccessPattern() const override {
        return ZQVTextureCompressionSettings::kWriteAccessPattern.get(_impl->settings.word);
    }

private:
    ~ZQVQ7TFamilyTexture() override;

    bool initImplWithDevice(Device& device, const NYQTextureDescriptor& descriptor,
                            const TextureBacking& backing) override;
    bool initImplWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view) override;
    bool initImplWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type,
                                       uint32_t level) override;
    ZQVNewTextureDataStruc initNewTextureData() const override;
    void setSparseHeap(ZQVQ7TFamilySparseHeap& heap) override;
    void updateBindDataWithAddresses(std::byte* cpuAddress, std::byte* cpuMetadataAddress, GpuAddress gpuAddress,
                                     TextureHeaders headers) override;
    void updateBindDataWithAddresses(std::byte* cpuAddress, GpuAddress gpuAddress, TextureHeaders headers) override;
    void updateBindDataWithTexture(ZQVTexture& parent, uint32_t firstSlice) override;
    bool updateBindDataWithCompressedTexture(ZQVTexture& parent, uint32_t level, uint32_t slice) override;
    void finalizeTextureCreation() override;
    void finalizeCompressedTextureViewCreation() override { publishRecord(_impl->cpuSize); }
    bool validateBufferTextureWithSize(uint64_t size) const override;

    /// Builds the internal texture and takes the sizes from it. False when it is invalid.
    bool construct(Device& device, const TextureParams& params);
    TextureResidency residency() const;
    void publishRecord(uint64_t length);
    void emitTextureResourceInfoSignpost(const char* action) const;

    std::optional<Texture> _impl;
    TextureResidency residency_;
};

}  // namespace ZQV
