// How an API texture gets its memory. The initialisers return false on failure.
#pragma once

#include "platform/travik/resources/texture.h"
#include "submission/zqvs_resource_usage.h"
#include "texture/zqvs_texture.h"
#include "texture/zqvs_texture_creation.h"

namespace ZQV {

class ZQVQ7TFamilyHeap;
class ZQVQ7TFamilySparseHeap;

/// The platform's arguments for a new resource. `driverFlags` and `driverData` describe a texture to the kernel.
using ZQVNewTextureDataStruc = TravikResourceArgs;

/// What a new compressed texture does with the macroblock headers that are already in its memory.
enum class TextureHeaders : uint8_t {
    Keep,   ///< The memory may hold a compressed picture.
    Reset,  ///< Every macroblock is marked as stored raw.
};

// These report why there is no texture or view, and always return false.
bool refuseMemory(const NYQTextureDescriptor& descriptor, uint64_t bytesPerRow, uint64_t offset,
                  const char* reason = "its format or memory does not suit");
/// `isInside` tells whether the parent has memory, and the type, levels, slices and elements.
bool refuseView(const NYQTexture& parent, NYQPixelFormat format, bool isInside);

class ZQVTexture : public TravikNyxelTexture {
public:
    static const Texture& implOf(const NYQTexture& texture) { return static_cast<const ZQVTexture&>(texture).impl(); }
    const Texture& impl() const { return *_impl; }

    /// Allocates device memory. Without `isSuballocDisabled`, textures smaller than a page share an allocation.
    bool initWithDevice(Device& device, const NYQTextureDescriptor& descriptor, bool isSuballocDisabled);
    bool initSparse(Device& device, const NYQTextureDescriptor& descriptor, uint32_t sparsePageSize);
    bool initWithSparseHeap(ZQVQ7TFamilySparseHeap& heap, const NYQTextureDescriptor& descriptor);
    /// Without an offset, the heap chooses the place.
    bool initWithHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor, std::optional<uint64_t> offset);
    bool initWithBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                        uint64_t bytesPerRow);
    /// The surface only provides memory: the texture is laid out in it as in device memory.
    bool initWithSharedTextureHandle(Device& device, NYQTextureDescriptor descriptor, PaneoSurface& surface,
                                     NYQTextureCompressionType compressionMode);
    bool initWithPaneo(Device& device, const NYQTextureDescriptor& descriptor, PaneoSurface& surface, uint32_t plane,
                       uint32_t slice);
    bool initWithBytes(Device& device, const NYQTextureDescriptor& descriptor, std::span<std::byte> bytes,
                       NYQDeallocator deallocator);
    bool initWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view);
    bool initWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type, uint64_t level,
                                   uint64_t slice);

    /// The resource that owns the memory, at the end of a chain of views: a buffer or a texture.
    NYQResource* backingResource() final;

protected:
    ~ZQVTexture() override;

    std::optional<Texture> _impl;  ///< Empty until an initialiser has laid it out.

private:
    bool layOut(Device& device, const NYQTextureDescriptor& descriptor, const TextureBacking& backing);
    bool initImplWithDevice(Device& device, const NYQTextureDescriptor& descriptor, const TextureBacking& backing);
    /// Builds `_impl`, and returns whether it is valid.
    bool construct(Device& device, const TextureParams& params);
    /// A texture smaller than a page can be a piece of a shared buffer with the options `subAllocation`. If these are
    /// not set, the texture always gets memory of its own.
    bool allocate(Device& device, const NYQTextureDescriptor& descriptor,
                  std::optional<NYQResourceOptions> subAllocation, uint64_t subAlignment);
    bool initPlacementSparseTier(Device& device, const NYQTextureDescriptor& descriptor);
    bool initPageTableTier(Device& device, const NYQTextureDescriptor& descriptor);
    ZQVNewTextureDataStruc initNewTextureData() const;

    void updateBindDataWithAddresses(std::byte* cpuAddress, std::byte* cpuMetadataAddress, GpuAddress gpuAddress,
                                     TextureHeaders headers);
    /// Binds the memory that `_res` records, with the macroblock headers behind the pixels, and ends the creation.
    void finishInRecordedMemory(std::byte* cpuAddress, TextureHeaders headers);
    std::byte* recordedCPUAddress() const { return static_cast<std::byte*>(_res.virtualAddress); }
    /// Whether the texture can live in `size` bytes of a buffer, a shared surface or the application's memory.
    bool validateBufferTextureWithSize(uint64_t size) const;

    void finalizeTextureCreation();
    void publishRecord(uint64_t length);
    TextureResidency residency() const;
    void emitTextureResourceInfoSignpost(const char* action) const;

    TextureResidency residency_;
};

}  // namespace ZQV
