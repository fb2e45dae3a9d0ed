// The internal texture: a layout bound to addresses, with its descriptor words, its slot in the device's descriptor
// heap and its companions. API textures, views and the temporaries of blits are all one of these.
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

/// What one slot of the descriptor heap holds.
struct TextureSlotContents {
    TextureWords read{};
    TextureWords write{};
    uint64_t extra = 0;

    static TextureSlotContents load(const Mempool::Entries& heap, uint32_t slot);
    void store(const Mempool::Entries& heap, uint32_t slot) const;
    bool operator==(const TextureSlotContents&) const = default;
};

/// A box of pixels in one level, counted from the view's first, of one slice.
struct TextureRegion {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    uint32_t slice = 0;
    uint32_t level = 0;

    /// What takes more than 32 bits becomes the highest number, which no texture holds.
    static TextureRegion from(const NYQRegion& region, uint64_t slice, uint64_t level);
};

/// How a blit wants to see one level of one slice. Texture::blitViewParams() starts it from the texture's own values.
struct BlitViewParams {
    /// Of these count the type, format, usage, settings, conversion, samples, row pitch, cache mode and surfaces.
    TextureParams texture;
    uint32_t slice = 0;
    uint32_t level = 0;
    uint32_t plane = 0;
    bool wholeArray = false;       ///< All slices and the remaining levels.
    bool samplesAsPixels = false;  ///< Four samples become 2 x 2 pixels of a single-sample view.
};

class Texture : public TextureLayout {
public:
    /// A view pool has a slot for the texture's own words, but none for its residency map. Companion textures never
    /// take a slot.
    enum class SlotUse : uint8_t { Own, Pooled, None };
    /// Keeps a short-lived texture's metadata off the heap. It outlives the texture.
    using MetadataStorage = std::optional<CompressionMetadataGen2>;
    struct MetadataDeleter {
        void operator()(CompressionMetadataGen2* headers) const;
        bool isOnHeap;
    };

    /// The result is invalid for parameters that cannot be laid out, and when the descriptor heap has no memory.
    Texture(Device& device, const TextureParams& params, SlotUse slotUse = SlotUse::Own,
            MetadataStorage* metadataStorage = nullptr);
    Texture(Texture&&) noexcept;
    Texture& operator=(Texture&&) noexcept;
    ~Texture();

    Device& device() const { return *device_; }

    // Addresses. Levels are those of the storage.

    /// 0 until the texture is bound.
    GpuAddress gpuAddress() const { return bindState.gpuAddress; }
    std::byte* cpuAddress() const { return cpuAddress_; }
    GpuAddress getGPUVirtualAddress(uint32_t slice = 0, uint32_t level = 0, uint32_t depthSlice = 0,
                                    uint32_t plane = 0) const {
        return gpuAddress() + getOffset(View::GPU, slice, level, depthSlice, plane);
    }
    /// Of depth slice 0. Null for a texture without a CPU mapping.
    std::byte* getCPUPtr(uint32_t slice = 0, uint32_t level = 0, uint32_t plane = 0) const {
        return cpuAddress_ ? cpuAddress_ + getOffset(View::CPU, slice, level, 0, plane) : nullptr;
    }
    /// The same for the macroblock headers of a compressed texture.
    GpuAddress getMetadataGPUAddress(uint32_t slice = 0, uint32_t level = 0, uint32_t depthSlice = 0,
                                     uint32_t plane = 0) const;
    std::byte* getMetadataCPUPtr(uint32_t slice = 0, uint32_t level = 0, uint32_t plane = 0) const;
    /// Whether the headers, which a surface places itself, lie clear of the pixels and within `size` of cpuAddress().
    bool headersFit(uint64_t size) const;

    // Binding. The companions come first, as the texture's words name them.

    /// Sets the base addresses and rebuilds the words.
    void bind(std::byte* cpuAddress, GpuAddress gpuAddress);
    /// Places the headers of every plane, the first plane's at these addresses. Nothing without metadata.
    void bindMetadata(std::byte* cpuAddress, GpuAddress gpuAddress);
    /// Places the headers where they follow the pixels that start at these addresses.
    void bindMetadataBehind(std::byte* pixels, GpuAddress gpuPixels);
    /// Marks every macroblock as stored raw, or as zero where a raw one would not fit.
    void initializeMetadata() const;
    /// Places the residency map of tier 1: after the texture, or in that of the buffer that it lies in.
    void bindResidency(GpuAddress textureAddress);
    void bindResidency(const NYQBuffer& buffer, uint64_t offset);
    /// Binds a view, with its companions, to the parent's memory from a slice on.
    void bindAsView(const Texture& parent, uint32_t firstSlice);
    /// Rebuilds the descriptor words and publishes them in the texture's slots.
    void texBaseAddressesUpdated();

    // Descriptors.

    /// The index of the texture's slot, by which shaders name it; 0 without one.
    uint32_t uniqueIdentifier() const { return slot_.first(); }
    /// The inputs of both descriptors, with the addresses of level 0. The level field, which the GPU applies to them,
    /// is the view's first.
    SurfaceFields surfaceFields(uint32_t slice = 0, uint32_t depthSlice = 0) const;
    uint64_t getExtraTextureMetadata() const;

    // Views.

    /// The parameters of a view. Whether it may be made is for storesLike() to say.
    TextureParams viewParams(const NYQTextureViewDescriptor& view) const;
    /// Those of one level of a format of 16-byte blocks as a texture with a pixel for each block.
    TextureParams blockViewParams(uint32_t level) const;
    /// Whether such a view finds each block where the parent does, whose levels are padded by another rule.
    bool findsBlocksOf(const Texture& parent, uint32_t level) const;
    BlitViewParams blitViewParams(uint32_t slice, uint32_t level, uint32_t plane = 0) const {
        return {*this, slice, level, plane};
    }
    /// A bound view whose level `viewBaseLevel` coincides with the chosen one. It has a pixel for each block, and no
    /// slot. Invalid where it could not show just these elements.
    Texture createTextureViewForBlit(const BlitViewParams& params, MetadataStorage* metadataStorage = nullptr) const;
    bool blitTextureViewAllowed(uint32_t level) const;

    // CPU access. Each is false, having reported why and changed nothing, when it refuses.

    bool writeRegion(const TextureRegion& region, const void* bytes, uint64_t bytesPerRow,
                     uint64_t bytesPerImage) const;
    bool readRegion(const TextureRegion& region, void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage) const;
    bool generateMipmapLevel(uint32_t level, uint32_t slice) const;
    /// Of plane 0 of an uncompressed level in any order but the linear one.
    std::optional<TwiddledAddressing> levelAddressing(uint32_t level) const;

    // For encoders.

    /// What must be resident with the texture: nothing, or its sparse heap's two buffers, which may be null.
    std::span<NYQResource* const> companionResources() const {
        return sparseHeap ? sparseHeap->resources : std::span<NYQResource* const>();
    }
    /// Tells the tracker that a pass renders to one image. `level` counts from the view's first.
    void trackRenderTarget(ResourceGroupUsage& tracker, const NYQResource& resource, uint32_t slice, uint32_t level,
                           uint32_t depthSlice) const;

    TextureBindState bindState;
    uint32_t resourceID = 0;  ///< The kernel's, of the memory behind an API texture.
    TextureWords readDescriptor{};
    TextureWords writeDescriptor{};  ///< Zero for a multisample texture.
    uint64_t extraWord = 0;

    std::unique_ptr<CompressionMetadataGen2, MetadataDeleter> metadata;  ///< Null unless the texture is compressed.
    std::unique_ptr<Texture> residencyTexture;  ///< Null unless the texture is sparse in tier 1.
    /// Where shaders find the residency map. A view pool that shows the texture keeps the slot too.
    std::shared_ptr<const Mempool::RangeAllocation> residencySlot;
    std::shared_ptr<const SparseHeapLink> sparseHeap;  ///< Null unless it was made in a sparse heap.

private:
    void createTier1SparseResidencyTexture(SlotUse slotUse);
    void encodeImageReadState(const SurfaceFields& surface);
    uint32_t atomicAddressingWord() const;
    /// From the first slice's headers to those of another image.
    uint64_t headerOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice, uint32_t plane) const;

    Device* device_;
    std::byte* cpuAddress_ = nullptr;
    Mempool::RangeAllocation slot_;
};

/// The macroblock headers of a compressed texture: for each plane, a twiddled texture with an element for each.
class CompressionMetadataGen2 {
public:
    explicit CompressionMetadataGen2(const Texture& texture);

    Texture& plane(uint32_t index = 0) { return *planes_[index]; }
    const Texture& plane(uint32_t index = 0) const { return *planes_[index]; }

    /// The header of a raw subblock, in both bytes.
    uint16_t getMetadataUncompressedValue(uint32_t plane = 0) const;
    /// One level of one plane's headers as a texture of its own, which the caller binds.
    Texture getTextureViewForBlit(const Texture& texture, uint32_t level, uint32_t plane) const;

private:
    const TextureFormat* format_;
    std::array<std::optional<Texture>, kMaxPlanes> planes_;
};

using CompressionMetadata = CompressionMetadataGen2;

}  // namespace ZQV
