// The internal texture: a layout bound to addresses, with its descriptor words, its slot in the device's descriptor
// heap and the textures that go with it. API textures, views and the temporary views of blits all have one.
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

/// A box of pixels in one level of one slice. Levels count from the view's first.
struct TextureRegion {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    uint32_t slice = 0;
    uint32_t level = 0;

    /// A number above 32 bits becomes the highest one, which lies outside every texture.
    static TextureRegion from(const NYQRegion& region, uint64_t slice, uint64_t level);
};

/// How a blit wants to see one level of one slice. Begin with what Texture::blitViewParams() returns.
struct BlitViewParams {
    /// Only the type, format, usage, settings, conversion, samples, row pitch, cache mode and surfaces are read.
    TextureParams texture;
    uint32_t slice = 0;
    uint32_t level = 0;
    uint32_t plane = 0;
    bool wholeArray = false;       ///< Shows all slices, and all levels from `level` on.
    bool samplesAsPixels = false;  ///< Shows the samples as pixels: four of them as 2 x 2.
};

class Texture : public TextureLayout {
public:
    /// Slots in the descriptor heap: one of its own, the one that a view pool has, or none at all.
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

    // Addresses. Levels count from the first one in memory, not from the view's first.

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
    /// Whether the headers, which a surface may place, lie in the first `size` bytes and overlap no pixels.
    bool headersFit(uint64_t size) const;

    // Binding. Bind the headers and the residency map first, as the descriptor words contain their addresses.

    /// Sets the base addresses and rebuilds the descriptor words.
    void bind(std::byte* cpuAddress, GpuAddress gpuAddress);
    /// Binds the headers of all planes, the first plane's to these addresses.
    void bindMetadata(std::byte* cpuAddress, GpuAddress gpuAddress);
    /// Binds the headers behind the pixels, which start at these addresses.
    void bindMetadataBehind(std::byte* pixels, GpuAddress gpuPixels);
    /// Marks every macroblock as stored raw. In a lossy texture, where that does not fit, it marks them as zero.
    void initializeMetadata() const;
    /// Binds the residency map of a tier-1 sparse texture. The map lies behind the texture, or is part
    /// of the map of the texture's buffer.
    void bindResidency(GpuAddress textureAddress);
    void bindResidency(const NYQBuffer& buffer, uint64_t offset);
    /// Binds a view, with its companions, to the parent's memory from a slice on.
    void bindAsView(const Texture& parent, uint32_t firstSlice);
    /// Rebuilds the descriptor words and publishes them in the texture's slots.
    void texBaseAddressesUpdated();

    // Descriptors.

    /// The texture's slot in the descriptor heap, by which shaders name it; 0 if it has none.
    uint32_t uniqueIdentifier() const { return slot_.first(); }
    /// The fields of the read and the write descriptor. The addresses are those of level 0, even if a view begins at
    /// another level.
    SurfaceFields surfaceFields(uint32_t slice = 0, uint32_t depthSlice = 0) const;
    uint64_t getExtraTextureMetadata() const;

    // Views.

    /// The parameters of a view. Check with storesLike() whether it can show this texture.
    TextureParams viewParams(const NYQTextureViewDescriptor& view) const;
    /// The parameters of a view that shows one level of a format of 16-byte blocks with a pixel for each block.
    TextureParams blockViewParams(uint32_t level) const;
    /// Whether this view, made with blockViewParams(), finds each block of the parent's level in its place. It may not,
    /// as the two textures can pad the level differently.
    bool findsBlocksOf(const Texture& parent, uint32_t level) const;
    BlitViewParams blitViewParams(uint32_t slice, uint32_t level, uint32_t plane = 0) const {
        return {*this, slice, level, plane};
    }
    /// A bound view for a blit, with a pixel for each block, and without a slot in the descriptor heap. Its level
    /// `viewBaseLevel` is the one that `params` chooses. Invalid if no view can show exactly the elements of that
    /// level.
    Texture createTextureViewForBlit(const BlitViewParams& params, MetadataStorage* metadataStorage = nullptr) const;
    bool blitTextureViewAllowed(uint32_t level) const;

    // CPU access. A call that is refused is reported, changes nothing, and returns false.

    bool writeRegion(const TextureRegion& region, const void* bytes, uint64_t bytesPerRow,
                     uint64_t bytesPerImage) const;
    bool readRegion(const TextureRegion& region, void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage) const;
    bool generateMipmapLevel(uint32_t level, uint32_t slice) const;
    /// Where the elements of an uncompressed level lie in plane 0. Not for the linear order.
    std::optional<TwiddledAddressing> levelAddressing(uint32_t level) const;

    // For encoders.

    /// The buffers that a texture of a sparse heap needs resident. They are null once the heap is destroyed.
    std::span<NYQResource* const> companionResources() const {
        return sparseHeap ? sparseHeap->resources : std::span<NYQResource* const>();
    }
    /// Tells the tracker that a pass renders to one image. `level` counts from the view's first.
    void trackRenderTarget(ResourceGroupUsage& tracker, const NYQResource& resource, uint32_t slice, uint32_t level,
                           uint32_t depthSlice) const;

    TextureBindState bindState;
    uint32_t resourceID = 0;  ///< The kernel's number of an API texture's memory.
    TextureWords readDescriptor{};
    TextureWords writeDescriptor{};  ///< Zero for a multisample texture.
    uint64_t extraWord = 0;

    std::unique_ptr<CompressionMetadataGen2, MetadataDeleter> metadata;  ///< Null unless the texture is compressed.
    std::unique_ptr<Texture> residencyTexture;  ///< Null unless the texture is sparse in tier 1.
    /// The slot of the residency map in the descriptor heap. View pools that show the texture share it.
    std::shared_ptr<const Mempool::RangeAllocation> residencySlot;
    std::shared_ptr<const SparseHeapLink> sparseHeap;  ///< Null unless it was made in a sparse heap.

private:
    void createTier1SparseResidencyTexture(SlotUse slotUse);
    void encodeImageReadState(const SurfaceFields& surface);
    uint32_t atomicAddressingWord() const;
    /// The distance from the plane's first headers to those of the given image.
    uint64_t headerOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const;

    Device* device_;
    std::byte* cpuAddress_ = nullptr;
    Mempool::RangeAllocation slot_;
};

/// The headers of a compressed texture. For each plane, they are a texture with an element for a macroblock.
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
