// How an API texture comes by its memory. Each initialiser has the family class lay the texture out, has the platform
// allocate or adopt the memory, tells the family class the addresses, and finishes. It is false on failure.
#pragma once

#include "platform/travik/resources/texture.h"
#include "texture/zqvs_texture_creation.h"

#include <atomic>

namespace ZQV {

class ZQVQ7TFamilyHeap;
class ZQVQ7TFamilySparseHeap;

/// The platform's argument block, whose last two words describe the texture to the kernel.
using ZQVNewTextureDataStruc = TravikResourceArgs;

/// What a memoryless texture is bound to.
constexpr GpuAddress kMemorylessAddress = 0xEEEE0000;

/// What becomes of the macroblock headers in a compressed texture's memory.
enum class TextureHeaders : uint8_t {
    Keep,   ///< They describe a picture, or nobody has written them yet.
    Reset,  ///< The pixels are taken as stored raw.
};

class ZQVTexture : public TravikNyxelTexture {
public:
    /// Device memory. A texture below a page shares an allocation with others where it may.
    bool initWithDevice(Device& device, const NYQTextureDescriptor& descriptor, bool isSuballocDisabled);
    bool initSparse(Device& device, const NYQTextureDescriptor& descriptor, uint32_t sparsePageSize);
    bool initWithSparseHeap(ZQVQ7TFamilySparseHeap& heap, const NYQTextureDescriptor& descriptor);
    /// At the offset, or where the heap chooses.
    bool initWithHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor, std::optional<uint64_t> offset);
    bool initWithBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                        uint64_t bytesPerRow);
    /// A surface that is only memory, in which the texture is laid out as in the device's own.
    bool initWithSharedTextureHandle(Device& device, NYQTextureDescriptor descriptor, PaneoSurface& surface,
                                     NYQTextureCompressionType compressionMode);
    bool initWithPaneo(Device& device, const NYQTextureDescriptor& descriptor, PaneoSurface& surface, uint32_t plane,
                       uint32_t slice);
    bool initWithBytes(Device& device, const NYQTextureDescriptor& descriptor, std::span<std::byte> bytes,
                       NYQDeallocator deallocator);
    bool initWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view);
    bool initWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type, uint64_t level,
                                   uint64_t slice);

    /// The buffer, or the texture, at the end of the chain of views.
    NYQResource* backingResource() final;

    uint64_t getAlignment() const { return _alignment; }
    uint64_t getCPUSizeBytes() const { return _cpuSizeBytes; }
    uint64_t getGPUSizeBytes() const { return _gpuSizeBytes; }
    uint64_t getGPUMetadataSizeBytes() const { return _gpuMetadataSizeBytes; }
    uint64_t getGPUResidencySizeBytes() const { return _gpuResidencySizeBytes; }
    uint64_t getBytesPerRow() const { return _bytesPerRow; }

    virtual bool isMemoryless() const = 0;

protected:
    // What the family class supplies. Its implementation initialisers fill the sizes below.

    virtual bool initImplWithDevice(Device& device, const NYQTextureDescriptor& descriptor,
                                    const TextureBacking& backing) = 0;
    virtual bool initImplWithTexture(ZQVTexture& parent, const NYQTextureViewDescriptor& view) = 0;
    virtual bool initImplWithCompressedTexture(ZQVTexture& parent, NYQPixelFormat format, NYQTextureType type,
                                               uint32_t level) = 0;
    virtual ZQVNewTextureDataStruc initNewTextureData() const = 0;
    virtual void setSparseHeap(ZQVQ7TFamilySparseHeap& heap) = 0;

    virtual void updateBindDataWithAddresses(std::byte* cpuAddress, std::byte* cpuMetadataAddress,
                                             GpuAddress gpuAddress, TextureHeaders headers) = 0;
    /// For metadata that follows the pixels.
    virtual void updateBindDataWithAddresses(std::byte* cpuAddress, GpuAddress gpuAddress, TextureHeaders headers) = 0;
    virtual void updateBindDataWithTexture(ZQVTexture& parent, uint32_t firstSlice) = 0;
    /// False for a level that does not start where a texture may.
    virtual bool updateBindDataWithCompressedTexture(ZQVTexture& parent, uint32_t level, uint32_t slice) = 0;

    virtual void finalizeTextureCreation() = 0;
    virtual void finalizeCompressedTextureViewCreation() = 0;
    /// Whether `size` bytes of someone else's memory can be this texture.
    virtual bool validateBufferTextureWithSize(uint64_t size) const = 0;

    bool _hasCPUMapping = false;
    uint64_t _alignment = 0;
    uint64_t _cpuSizeBytes = 0;
    uint64_t _gpuSizeBytes = 0;
    uint64_t _gpuMetadataSizeBytes = 0;
    uint64_t _gpuResidencySizeBytes = 0;
    uint64_t _bytesPerRow = 0;

private:
    bool layOut(Device& device, const NYQTextureDescriptor& descriptor, const TextureBacking& backing);
    /// A piece of a shared buffer if `subAllocation` gives its options and there is one, else an allocation of its own.
    bool allocate(Device& device, const NYQTextureDescriptor& descriptor,
                  std::optional<NYQResourceOptions> subAllocation, uint64_t subAlignment);
    bool initPlacementSparseTier(Device& device, const NYQTextureDescriptor& descriptor);
    bool initPageTableTier(Device& device, const NYQTextureDescriptor& descriptor);
    /// Binds the memory in the record, or the stand-in address of a memoryless texture, and finishes.
    void finishInRecordedMemory(std::byte* cpuAddress, TextureHeaders headers);
    std::byte* recordedCPUAddress() const { return static_cast<std::byte*>(_res.virtualAddress); }

    std::atomic<NYQResource*> _backingResourceCached = nullptr;
};

}  // namespace ZQV
