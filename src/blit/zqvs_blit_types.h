// Types that blit operations and their back ends share: places in buffers and textures, and temporary texture views.
#pragma once

#include "blit/zqvs_overlap_tracker.h"
#include "blit/zqvs_run_move.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "submission/zqva_context.h"
#include "submission/zqvs_buffer_position.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqvs_plane_size.h"

namespace ZQV {

/// The resources that must be resident for a blit's source or destination.
struct BlitResources {
    BlitResources() = default;
    BlitResources(const NYQResource& buffer) : main(&buffer) {}
    BlitResources(const NYQTexture& texture)
        : main(&texture), companions(ZQVQ7TFamilyTexture::implOf(texture).companionResources()) {}

    const NYQResource* main = nullptr;
    std::span<NYQResource* const> companions;  ///< The buffers behind a sparse texture. Null once their heap is gone.
};

/// A rectangle to copy, in blocks. If the format has no blocks, these are pixels.
struct BlitRegion {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t destinationX = 0;
    uint32_t destinationY = 0;
    uint32_t sourceX = 0;
    uint32_t sourceY = 0;
    uint32_t sourceZ = 0;

    /// All of depth slice `z` in the first level of `view`.
    static BlitRegion whole(const Texture& view, uint32_t z) {
        return {.width = view.bindState.width, .height = view.bindState.height, .sourceZ = z};
    }
    bool hasSourceOrigin() const { return (sourceX | sourceY) != 0; }
};

/// Images that follow one another in a buffer, row by row.
struct BufferImages {
    BufferPosition first;
    uint64_t bytesPerRow = 0;
    uint64_t bytesPerImage = 0;

    GPUVirtualAddressRange rangeOf(const BlitRegion& region, uint64_t bytesPerElement) const {
        return {first.address, region.height < 2 ? region.width * bytesPerElement : region.height * bytesPerRow};
    }
    BufferImages from(uint64_t image) const { return {first + image * bytesPerImage, bytesPerRow, bytesPerImage}; }
};

/// One plane of one level of one slice. For a view, `level` counts from the view's first level.
struct Subresource {
    Subresource(const NYQTexture& owner, uint64_t sliceIndex, uint64_t levelIndex, uint32_t planeIndex = 0)
        : object(owner),
          texture(ZQVQ7TFamilyTexture::implOf(owner)),
          slice(narrow<uint32_t>(sliceIndex)),
          level(narrow<uint32_t>(levelIndex)),
          plane(planeIndex) {}

    Subresource inPlane(uint32_t index) const { return {object, slice, level, index}; }

    uint32_t storageLevel() const { return texture.viewBaseLevel + level; }
    bool isCompressed() const { return texture.isLevelCompressed(storageLevel()); }
    bool allowsView() const { return texture.blitTextureViewAllowed(level); }
    uint32_t sampleBytes() const { return planeSampleBytes(texture, plane); }
    /// The size of a pixel or block, with all its samples.
    uint32_t elementBytes() const { return sampleBytes() * texture.sampleCount; }
    /// The size of this plane, which may be smaller than the texture's.
    NYQSize extent() const {
        const BlockSize size = planeSizeOf(texture, plane);
        return {levelExtent(size.width, storageLevel()), levelExtent(size.height, storageLevel()),
                texture.levelDepth(storageLevel())};
    }
    BufferPosition position(uint64_t z) const {
        return {texture.getGPUVirtualAddress(slice, storageLevel(), narrow<uint32_t>(z), plane), &object};
    }
    GpuAddress headerAddress(uint64_t z) const {
        return texture.getMetadataGPUAddress(slice, storageLevel(), narrow<uint32_t>(z), plane);
    }

    const NYQTexture& object;
    const Texture& texture;
    uint32_t slice;
    uint32_t level;
    uint32_t plane;
};

/// The memory that a blit touches in its source or destination.
struct BlitFootprint {
    GPUVirtualAddressRange data{};
    GPUVirtualAddressRange headers{};  ///< The compression headers. Empty unless the level is compressed.
};

enum class BlitFilter : bool { None, Linear };

/// Options of a blit into a texture. What `isFlagged` and `flushesWrites` make the hardware do is not known.
struct BlitFlags {
    BlitFilter filter = BlitFilter::None;
    /// Sets `hasFlaggedTextureBlit` in the command record. A BlitContext also encodes a barrier after the blit, for
    /// work that uses the same memory through other resources.
    bool isFlagged = false;
    /// Sets `needsFlush` in a compute command, or `writesTextures` in a render command. BlitContext ignores this flag.
    bool flushesWrites = false;
};

/// The hardware's sampler for blits that run as compute kernels.
uint64_t blitSamplerWord(BlitFilter filter);

/// A temporary texture view for one blit. It takes no slot in the device's texture table.
class BlitImage {
public:
    struct Options {
        const Texture* colorSpaceOf = nullptr;
        bool samplesAsPixels = false;
        bool ignoreCompression = false;
        /// Whether the caller can also blit without a view. Then an invalid view is not reported.
        bool hasAlternative = false;
    };

    BlitImage(const Subresource& subresource, const BlitViewFormat& format, Options options);
    BlitImage(const Subresource& subresource, const BlitViewFormat& format) : BlitImage(subresource, format, {}) {}
    BlitImage(const NYQTexture& texture, const BlitViewParams& params, bool hasAlternative = false);
    /// A linear texture over a buffer's rows. Invalid, without a report, if the hardware cannot address such a texture.
    BlitImage(Device& device, const BufferImages& rows, NYQPixelFormat format, BlockSize extent, RowAccess access);
    /// The compression headers of a subresource as a texture, starting at a depth slice.
    BlitImage(const Subresource& subresource, uint32_t firstDepthSlice);
    BlitImage(const BlitImage&) = delete;

    /// False if no view can show the subresource with this format.
    explicit operator bool() const { return view.isValid(); }
    uint32_t bytesPerElement() const { return view.format->bytesPerBlock[0]; }

    /// This image's size divided by the other's, for each axis.
    std::array<float, 3> scaleTo(const BlitImage& other) const;
    /// Returns `words`, the view's read or write descriptor, for a program that accesses depth slice `z`. The program
    /// names the slice itself. The address only makes up for what the GPU doesn't know of: `extraDepthSlicePitch`.
    TextureWords descriptorAt(const TextureWords& words, uint32_t z) const;
    /// The memory of depth slice `z` of the view's first level, without its compression headers.
    GPUVirtualAddressRange dataRange(uint32_t z) const;
    GPUVirtualAddressRange headerRange(uint32_t z) const;
    BlitFootprint footprint(uint32_t z) const { return {dataRange(z), headerRange(z)}; }

    const BlitResources resources;
    const NYQTexture* const object = nullptr;  ///< Null if the image is a buffer's memory.
    const uint32_t storedSamples = 1;  ///< The texture's sample count. The view may present all samples as one element.

private:
    std::optional<CompressionMetadata> metadata_;

public:
    Texture view;
};

/// The size of one depth slice of a level in bytes, including the padding before the next level.
uint64_t levelByteSize(const TextureLayout& layout, uint32_t level, uint32_t plane);

/// The value with which a blit fills memory, repeated so that elements of any size can be copied from it.
class FillValue {
public:
    static constexpr size_t kBytes = 64;

    /// An empty `value` fills with zeros.
    explicit FillValue(std::span<const std::byte> value) : length_(value.size()) {
        for (size_t i = 0; length_ != 0 && i < kBytes; ++i) {
            bytes_[i] = i < length_ ? value[i] : bytes_[i - length_];
        }
    }

    /// Copies at least `count` bytes of the repeated value into GPU memory.
    GpuAddress place(DataBufferAllocator& pools, Pool pool, size_t count) const {
        const std::span<const std::byte> bytes = first(alignUp(count, kAlignment));
        const PoolRecord<> copy = pools.allocate(pool, bytes.size(), kAlignment);
        std::memcpy(copy.cpu, bytes.data(), bytes.size());
        return copy.gpu;
    }
    std::span<const std::byte> first(size_t count) const { return std::span(bytes_).first(std::min(count, kBytes)); }
    /// The shortest pattern that, repeated through a buffer, gives each of the buffer's elements this value.
    std::span<const std::byte> patternFor(size_t elementBytes) const {
        return first(length_ != 0 && elementBytes % length_ == 0 ? length_ : elementBytes);
    }

private:
    static constexpr size_t kAlignment = 16;

    std::array<std::byte, kBytes> bytes_{};
    uint64_t length_;
};

/// Splits a byte range into single bytes up to an aligned address, wide elements, and single bytes again.
struct ByteSplit {
    static constexpr uint32_t kWidestElement = 16;

    ByteSplit(GpuAddress destination, uint64_t length, uint32_t bytesPerElement)
        : elementBytes(bytesPerElement),
          head(std::min(length, -destination & (elementBytes - 1))),
          body(alignDown(length - head, elementBytes)),
          tail(length - head - body) {}

    /// The widest element, in bytes, that can be aligned in both the destination and the source of a copy.
    static uint32_t elementBytesFor(GpuAddress destination, GpuAddress source) {
        return 1u << std::countr_zero((destination - source) | kWidestElement);
    }

    /// Calls `visit(offset, elementCount, elementBytes)` for each of the byte range's three parts that is not empty.
    template <class Visit>
    void forEachPart(Visit visit) const {
        const std::array<std::array<uint64_t, 3>, 3> parts{
            {{0, head, 1}, {head, body / elementBytes, elementBytes}, {head + body, tail, 1}}};
        for (const auto& [offset, count, bytes] : parts) {
            if (count != 0) {
                visit(narrow<uint32_t>(offset), narrow<uint32_t>(count), narrow<uint32_t>(bytes));
            }
        }
    }

    uint32_t elementBytes;
    uint64_t head;
    uint64_t body;
    uint64_t tail;
};

/// The threads of a blit into a texture: one per block of pixels. Their columns and rows are rounded up to whole
/// macroblocks if the texture is compressed, and to multiples of 16 if it is sparse.
struct TextureDispatchSize {
    static constexpr uint32_t kThreadgroupSide = 32;

    TextureDispatchSize(const Texture* destination, const BlitRegion& region);

    BlockSize alignment;
    BlockSize grid;
    BlockSize threadgroup;
    BlockSize alignedThreadgroup;
    BlockSize offset;  ///< How many columns and rows of threads precede the region to write.
};

/// The source or destination of a single block's copy: in a sparse texture's mip tail, or in plain memory.
struct MiptailLocation {
    BlitResources resources;
    GpuAddress address = 0;  ///< In a sparse texture, the address of the page-table entry for the block's page.
    uint32_t offsetInPage = 0;
    bool isSparse = false;
};

namespace BlitUtil {

MiptailLocation CalcSparseBlockCompressedMiptailParams(const Subresource& subresource);

}  // namespace BlitUtil

enum class BlitTrace : uint32_t { Begin = 0x43, End = 0x44, Mipmaps = 0x45 };

class BlitTraceScope {
public:
    explicit BlitTraceScope(const ContextCommon& context) : context_(context) {
        context_.traceEvent(toUnderlying(BlitTrace::Begin));
    }
    ~BlitTraceScope() { context_.traceEvent(toUnderlying(BlitTrace::End)); }
    BlitTraceScope(const BlitTraceScope&) = delete;

private:
    const ContextCommon& context_;
};

}  // namespace ZQV
