// The terms in which blit operations speak to their back ends: places in buffers and textures, and the temporary
// views through which textures are seen.
#pragma once

#include "blit/zqvs_range_tree.h"
#include "blit/zqvs_run_move.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "submission/zqva_context.h"
#include "submission/zqvs_buffer_position.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqvs_plane_size.h"

namespace ZQV {

/// What must be resident for one side of a blit.
struct BlitResources {
    BlitResources() = default;
    BlitResources(const NYQResource& buffer) : main(&buffer) {}
    BlitResources(const NYQTexture& texture)
        : main(&texture), companions(ZQVQ7TFamilyTexture::implOf(texture).companionResources()) {}

    const NYQResource* main = nullptr;
    std::span<NYQResource* const> companions;  ///< Each may be null.
};

/// In blocks.
struct BlitRegion {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t destinationX = 0;
    uint32_t destinationY = 0;
    uint32_t sourceX = 0;
    uint32_t sourceY = 0;
    uint32_t sourceZ = 0;

    /// All of a view's first level, from the depth slice `z`.
    static BlitRegion whole(const Texture& view, uint32_t z) {
        return {.width = view.bindState.width, .height = view.bindState.height, .sourceZ = z};
    }
    bool hasSourceOrigin() const { return (sourceX | sourceY) != 0; }
};

/// Images that lie in plain memory, row after row.
struct BufferImages {
    BufferPosition first;
    uint64_t bytesPerRow = 0;
    uint64_t bytesPerImage = 0;

    GPUVirtualAddressRange rangeOf(const BlitRegion& region, uint64_t bytesPerElement) const {
        return {first.address, region.height < 2 ? region.width * bytesPerElement : region.height * bytesPerRow};
    }
    BufferImages from(uint64_t image) const { return {first + image * bytesPerImage, bytesPerRow, bytesPerImage}; }
};

/// One plane of one level of one slice. The level counts from the texture's first.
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
    /// With all samples.
    uint32_t elementBytes() const { return sampleBytes() * texture.sampleCount; }
    /// Of the plane, which may be smaller than the texture.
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

/// What one side of a blit touches.
struct BlitFootprint {
    GPUVirtualAddressRange data{};
    /// Empty unless the level is compressed.
    GPUVirtualAddressRange headers{};
};

enum class BlitFilter : bool { None, Linear };

/// What a blit into a texture does besides moving elements. What the kernel does with its record's two marks is not
/// known, so they are named for their use.
struct BlitFlags {
    BlitFilter filter = BlitFilter::None;
    /// Marks the command as having a flagged blit. The shader back end also ends the blit with an alias barrier.
    bool isFlagged = false;
    /// Marks the command as having written textures that must be flushed. Only for the legacy back end.
    bool flushesWrites = false;
};

/// The sampler of the blits that run as kernels.
uint64_t blitSamplerWord(BlitFilter filter);

/// A texture that exists for one blit. It takes no slot and no heap memory, unless it has a residency map.
class BlitImage {
public:
    struct Options {
        const Texture* colorSpaceOf = nullptr;
        bool samplesAsPixels = false;
        bool ignoreCompression = false;
        bool hasAlternative = false;  ///< The caller has another way, so nothing is reported.
    };

    /// A view of a subresource.
    BlitImage(const Subresource& subresource, const BlitViewFormat& format, Options options);
    BlitImage(const Subresource& subresource, const BlitViewFormat& format) : BlitImage(subresource, format, {}) {}
    BlitImage(const NYQTexture& texture, const BlitViewParams& params, bool hasAlternative = false);
    /// A linear texture over a buffer's rows. Invalid, without a report, where they do not lie as the hardware needs.
    BlitImage(Device& device, const BufferImages& rows, NYQPixelFormat format, BlockSize extent, RowAccess access);
    /// The macroblock headers of a subresource, from a depth slice on.
    BlitImage(const Subresource& subresource, uint32_t firstDepthSlice);
    BlitImage(const BlitImage&) = delete;

    /// Whether the view shows what it was made for. Another one must not be used, and has been reported.
    explicit operator bool() const { return view.isValid(); }
    uint32_t bytesPerElement() const { return view.format->bytesPerBlock[0]; }

    /// Its extents over the other's.
    std::array<float, 3> scaleTo(const BlitImage& other) const;
    /// One of its descriptors, with the address of a depth slice.
    TextureWords descriptorAt(const TextureWords& words, uint32_t z) const;
    /// The memory of a depth slice of the view's first level, and of its headers.
    GPUVirtualAddressRange dataRange(uint32_t z) const;
    GPUVirtualAddressRange headerRange(uint32_t z) const;
    BlitFootprint footprint(uint32_t z) const { return {dataRange(z), headerRange(z)}; }

    const BlitResources resources;
    const NYQTexture* const object = nullptr;  ///< Null over a buffer.
    const uint32_t storedSamples = 1;          ///< Of the texture, which its view may fold into one element.

private:
    std::optional<CompressionMetadata> metadata_;

public:
    Texture view;
};

/// The bytes of one depth slice of a level, up to the next level.
uint64_t levelByteSize(const TextureLayout& layout, uint32_t level, uint32_t plane);

/// A fill's value, repeated to the size of the widest element.
class FillValue {
public:
    static constexpr size_t kBytes = 64;

    /// Zeros if it is empty.
    explicit FillValue(std::span<const std::byte> value) : length_(value.size()) {
        for (size_t i = 0; length_ != 0 && i < kBytes; ++i) {
            bytes_[i] = i < length_ ? value[i] : bytes_[i - length_];
        }
    }

    /// Gives the GPU at least so many of the bytes.
    GpuAddress place(DataBufferAllocator& pools, Pool pool, size_t count) const {
        const std::span<const std::byte> bytes = first(alignUp(count, kAlignment));
        const PoolRecord<> copy = pools.allocate(pool, bytes.size(), kAlignment);
        std::memcpy(copy.cpu, bytes.data(), bytes.size());
        return copy.gpu;
    }
    std::span<const std::byte> first(size_t count) const { return std::span(bytes_).first(std::min(count, kBytes)); }
    /// The shortest of the two lengths with which a fill of plain memory gives each element this value.
    std::span<const std::byte> patternFor(size_t elementBytes) const {
        return first(length_ != 0 && elementBytes % length_ == 0 ? length_ : elementBytes);
    }

private:
    static constexpr size_t kAlignment = 16;

    std::array<std::byte, kBytes> bytes_{};
    uint64_t length_;
};

/// A byte range as single bytes up to the destination's next whole element, whole elements, and single bytes again.
struct ByteSplit {
    static constexpr uint32_t kWidestElement = 16;

    ByteSplit(GpuAddress destination, uint64_t length, uint32_t bytesPerElement)
        : elementBytes(bytesPerElement),
          head(std::min(length, -destination & (elementBytes - 1))),
          body(alignDown(length - head, elementBytes)),
          tail(length - head - body) {}

    /// The widest element at which both sides are aligned together.
    static uint32_t elementBytesFor(GpuAddress destination, GpuAddress source) {
        return 1u << std::countr_zero((destination - source) | kWidestElement);
    }

    /// Calls `visit(offset, elementCount, elementBytes)` for each part that is not empty.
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

/// The threads of a blit into a texture. They cover whole macroblocks of a compressed one, and 16 x 16 of a sparse one.
struct TextureDispatchSize {
    static constexpr uint32_t kThreadgroupSide = 32;

    TextureDispatchSize(const Texture* destination, const BlitRegion& region);

    BlockSize alignment;
    BlockSize grid;
    BlockSize threadgroup;
    BlockSize alignedThreadgroup;
    BlockSize offset;  ///< Of the region in the grid.
};

/// Where a level lies that no view can show: one block, in the mip tail of a sparse texture or in plain memory.
struct MiptailLocation {
    BlitResources resources;
    GpuAddress address = 0;  ///< Of the page's entry in the table, if the texture is sparse.
    uint32_t offsetInPage = 0;
    bool isSparse = false;
};

namespace BlitUtil {

MiptailLocation CalcSparseBlockCompressedMiptailParams(const Subresource& subresource);

}  // namespace BlitUtil

enum class BlitTrace : uint32_t { Begin = 0x43, End = 0x44, Mipmaps = 0x45 };

/// Brackets a blit with trace events.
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
