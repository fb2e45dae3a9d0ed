// The internal texture behind each API texture, texture view and blit view: a layout bound to addresses.
#pragma once

#include "hardware/texture/zqvs_texture_words.h"
#include "memory/zqva_mempool.h"
#include "memory/zqvs_sparse_heap_link.h"
#include "texture/copy/zqvs_twiddle.h"
#include "texture/zqvs_texture_layout.h"

#include <memory>

namespace ZQV {

class CompressionMetadataGen2;
class Device;
class ResourceGroupUsage;

struct TextureSlotContents {
    TextureWords read{};
    TextureWords write{};
    uint64_t extra = 0;

    static TextureSlotContents load(const Mempool::Entries& heap, uint32_t slot);
    void store(const Mempool::Entries& heap, uint32_t slot) const;
    bool operator==(const TextureSlotContents&) const = default;
};

/// A box of pixels in one level of one slice. In a texture view, `level` counts from the view's first level.
struct TextureRegion {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    uint32_t slice = 0;
    uint32_t level = 0;

    /// Clamps numbers of more than 32 bits. They still lie outside every texture.
    static TextureRegion from(const NYQRegion& region, uint64_t slice, uint64_t level);
};

/// The texture view that a blit needs. Texture::blitViewParams() fills in the defaults.
struct BlitViewParams {
    /// Its size, levels, memory order, swizzle and rotation are ignored.
    TextureParams texture;
    uint32_t slice = 0;
    uint32_t level = 0;
    uint32_t plane = 0;
    bool wholeArray = false;       ///< The view has all slices, and all levels from `level` on.
    bool samplesAsPixels = false;  ///< The view shows four samples as 2 x 2 pixels.
};

class Texture : public TextureLayout {
public:
    /// Whether the texture gets its own slot in the descriptor heap, uses one of a texture view pool, or has none.
    enum class SlotUse : uint8_t { Own, Pooled, None };
    /// Room for the metadata of a short-lived texture, which then needs no allocation. It must outlive the texture.
    using MetadataStorage = std::optional<CompressionMetadataGen2>;
    struct MetadataDeleter {
        void operator()(CompressionMetadataGen2* headers) const;
        bool isOnHeap;
    };

    /// The texture is invalid if the parameters cannot be laid out or the descriptor heap is full.
    Texture(Device& device, const TextureParams& params, SlotUse slotUse = SlotUse::Own,
            MetadataStorage* metadataStorage = nullptr);
    Texture(Texture&&) noexcept;
    Texture& operator=(Texture&&) noexcept;
    ~Texture();

    Device& device() const { return *device_; }

    // Addresses. Even in a texture view, `level` counts from the first level in memory.

    /// 0 until the texture is bound.
    GpuAddress gpuAddress() const { return bindState.gpuAddress; }
    std::byte* cpuAddress() const { return cpuAddress_; }
    GpuAddress getGPUVirtualAddress(uint32_t slice = 0, uint32_t level = 0, uint32_t depthSlice = 0,
                                    uint32_t plane = 0) const {
        return gpuAddress() + getOffset(View::GPU, slice, level, depthSlice, plane);
    }
    /// Null for a texture without a CPU mapping.
    std::byte* getCPUPtr(uint32_t slice = 0, uint32_t level = 0, uint32_t plane = 0) const {
        return cpuAddress_ ? cpuAddress_ + getOffset(View::CPU, slice, level, 0, plane) : nullptr;
    }
    /// The address of the macroblock headers of a compressed texture.
    GpuAddress getMetadataGPUAddress(uint32_t slice = 0, uint32_t level = 0, uint32_t depthSlice = 0,
                                     uint32_t plane = 0) const;
    std::byte* getMetadataCPUPtr(uint32_t slice = 0, uint32_t level = 0, uint32_t plane = 0) const;
    /// Whether the macroblock headers lie in the first `size` bytes of the texture's memory and overlap no pixels. A
    /// shared surface may place them anywhere.
    bool headersFit(uint64_t size) const;

    // Bind the macroblock headers and the residency map before the texture: its descriptor words hold their addresses.

    /// Sets the base addresses and rebuilds the descriptor words.
    void bind(std::byte* cpuAddress, GpuAddress gpuAddress);
    /// Binds the macroblock headers of all planes. Those of the first plane start at these addresses.
    void bindMetadata(std::byte* cpuAddress, GpuAddress gpuAddress);
    /// Binds the macroblock headers, which follow the pixels. The pixels start at these addresses.
    void bindMetadataBehind(std::byte* pixels, GpuAddress gpuPixels);
    /// Marks every macroblock as stored raw or, in a lossy texture, which has no room for raw pixels, as zero.
    void initializeMetadata() const;
    /// For a tier-1 sparse texture at `textureAddress`: binds its residency map, which lies behind the texture.
    void bindResidency(GpuAddress textureAddress);
    /// For a tier-1 sparse texture at `offset` in a buffer: binds the texture's part of the buffer's residency map.
    void bindResidency(const NYQBuffer& buffer, uint64_t offset);
    /// Binds a view, its macroblock headers and its residency map to the parent's memory, from `firstSlice` on.
    void bindAsView(const Texture& parent, uint32_t firstSlice);
    /// Rebuilds the descriptor words and writes them to the descriptor heap.
    void texBaseAddressesUpdated();

    /// The texture's slot in the descriptor heap, by which shaders name it; 0 if it has none.
    uint32_t uniqueIdentifier() const { return slot_.first(); }
    /// The values that the read and write descriptors encode. Even for a view, the addresses are those of the first
    /// level in memory.
    SurfaceFields surfaceFields(uint32_t slice = 0, uint32_t depthSlice = 0) const;
    uint64_t getExtraTextureMetadata() const;

    /// The parameters of a view. Check with storesLike() whether it can show this texture.
    TextureParams viewParams(const NYQTextureViewDescriptor& view) const;
    /// The parameters of a view that shows each 16-byte block of one level as a pixel.
    TextureParams blockViewParams(uint32_t level) const;
    /// Whether the pixels of a view made with blockViewParams() lie where the blocks of `parent` do. That is not so if
    /// the view and the parent are padded differently.
    bool findsBlocksOf(const Texture& parent, uint32_t level) const;
    BlitViewParams blitViewParams(uint32_t slice, uint32_t level, uint32_t plane = 0) const {
        return {*this, slice, level, plane};
    }
    /// A bound view for a blit, with a pixel for each block, and without a slot in the descriptor heap. Invalid if no
    /// view can show exactly the elements of the level that `params` chooses.
    Texture createTextureViewForBlit(const BlitViewParams& params, MetadataStorage* metadataStorage = nullptr) const;
    bool blitTextureViewAllowed(uint32_t level) const;

    // CPU access. A call that cannot be carried out is reported, changes nothing, and returns false.

    bool writeRegion(const TextureRegion& region, const void* bytes, uint64_t bytesPerRow,
                     uint64_t bytesPerImage) const;
    bool readRegion(const TextureRegion& region, void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage) const;
    bool generateMipmapLevel(uint32_t level, uint32_t slice) const;
    /// Where the elements of an uncompressed level lie in plane 0. Not for the linear order.
    std::optional<TwiddledAddressing> levelAddressing(uint32_t level) const;

    /// The sparse heap's buffers, which the GPU needs resident to use the texture. Null once the heap is destroyed.
    std::span<NYQResource* const> companionResources() const {
        return sparseHeap ? sparseHeap->resources : std::span<NYQResource* const>();
    }
    /// Tells the tracker that a pass renders to a level of one slice. `level` counts from a texture view's first.
    void trackRenderTarget(ResourceGroupUsage& tracker, const NYQResource& resource, uint32_t slice, uint32_t level,
                           uint32_t depthSlice) const;

    TextureBindState bindState;
    uint32_t resourceID = 0;  ///< The kernel's ID of the memory. 0 for the driver's own textures.
    TextureWords readDescriptor{};
    TextureWords writeDescriptor{};  ///< Zero for a multisample texture.
    uint64_t extraWord = 0;

    std::unique_ptr<CompressionMetadataGen2, MetadataDeleter> metadata;  ///< Null unless the texture is compressed.
    std::unique_ptr<Texture> residencyTexture;  ///< Null unless the texture is sparse in tier 1.
    /// The slot of the residency map in the descriptor heap. View pools that show the texture share it.
    std::shared_ptr<const Mempool::RangeAllocation> residencySlot;
    std::shared_ptr<const SparseHeapLink> sparseHeap;  ///< Null unless the texture is in a sparse heap.

private:
    void createTier1SparseResidencyTexture(SlotUse slotUse);
    void encodeImageReadState(const SurfaceFields& surface);
    uint32_t atomicAddressingWord() const;
    /// The distance from a plane's first macroblock header to the first one of the given slice and level.
    uint64_t headerOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const;

    Device* device_;
    std::byte* cpuAddress_ = nullptr;
    Mempool::RangeAllocation slot_;
};

/// The macroblock headers of a compressed texture: for each plane, a texture with an element for each macroblock.
class CompressionMetadataGen2 {
public:
    explicit CompressionMetadataGen2(const Texture& texture);

    Texture& plane(uint32_t index = 0) { return *planes_[index]; }
    const Texture& plane(uint32_t index = 0) const { return *planes_[index]; }

    /// The header of a macroblock that is stored raw.
    uint16_t getMetadataUncompressedValue(uint32_t plane = 0) const;
    /// An unbound texture for one level of a plane's headers.
    Texture getTextureViewForBlit(const Texture& texture, uint32_t level, uint32_t plane) const;

private:
    const TextureFormat* format_;
    std::array<std::optional<Texture>, kMaxPlanes> planes_;
};

using CompressionMetadata = CompressionMetadataGen2;

}  // namespace ZQV
