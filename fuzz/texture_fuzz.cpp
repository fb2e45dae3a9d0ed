// Creates any texture in the least memory that the driver accepts, and views of it. Writes regions, generates levels.
// No access may leave that memory or client buffers. Writes show in texture and view, but no other level or slice.
#include "fuzz/fuzz_support.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "platform/paneo/paneo.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"
#include "tests/support/device_fixture.h"

#include <nyxel/nyxel.h>

#include <numeric>

using namespace ZQV;
using namespace ZQV::fuzz;

namespace {

using Bytes = std::vector<uint8_t>;
using Format = NYQPixelFormat;
using Type = NYQTextureType;

/// The maximum size of a texture, because larger ones only take more time.
constexpr uint64_t kMostBytes = 1 * MiB;

// The input is a Shape, a Memory, and then Steps. Counts are stored minus 1, so that zeros are valid.

struct Shape {
    // Inputs are copied into these structs byte by byte, so the order and size of the fields are
    // the input format. Changing them gives existing corpus files another meaning.
    uint16_t format = 0;
    uint16_t width = 0, height = 0;
    uint8_t type = 0;
    // descriptorOf() reduces `levels` modulo 16 and `samplesLog2` modulo 5, which gives 1 to 16
    // levels and 1 to 16 samples.
    uint8_t depth = 0, levels = 0, samplesLog2 = 0, arrayLength = 0;
    uint8_t usage = 0;  ///< NYQTextureUsage, but bit 7 stands for NYQTextureUsageCompressedWrite.
    uint8_t compressionType = 0, footprint = 0;
    uint8_t storageMode = 0, sparsePageSize = 0;
};

// `kCount` must stay last: a source byte is reduced modulo it, so 9 selects Heap.
enum class Source : uint8_t { Device, Heap, SparseHeap, Buffer, SurfaceBuffer, Surface, SharedMemory, Client, kCount };

/// A plane of a texture's surface. Signed fields are added to values that suit the texture, so zeros are often valid.
struct Plane {
    uint8_t addressFormat = 0, compressionType = 0, footprint = 0, headerGap = 0;
    // For example, a `width` of -3 turns a texture width of 40 into a plane width of 37. Sums
    // below zero become 0.
    int8_t width = 0, height = 0, rowUnits = 0, tileWidth = 0, tileHeight = 0, tileUnits = 0;
};

// The offset and `rowUnits` matter for the two buffer sources, `fill` for surfaces and client
// memory, and the plane fields for Source::Surface.
struct Memory {
    uint8_t source = 0;
    /// A texture's offset in its buffer, and the padding of its rows, in units of 16 bytes. A `rowUnits` of 2 means no
    /// padding, 1 makes the rows too short, and 0 lets the driver choose.
    uint8_t offsetUnits = 0, rowUnits = 0;
    // Reduced to 1 or 2 planes and 1 to 4 slices. `plane` is then taken modulo the plane count,
    // but `slice` modulo 5, so it can lie beyond the surface's last slice.
    uint8_t planeCount = 0, sliceCount = 0, plane = 0, slice = 0, cacheMode = 0;
    uint8_t fill = 0;
    Plane planes[2]{};
    uint8_t unused = 0;
};

enum class Action : uint8_t { WriteLevel, WriteRegion, View, BlockView, GenerateLevel, kCount };

// Takes 20 bytes. After a Shape of 16 and a Memory of 30, eight steps end at byte 206, and the
// rest of an input is ignored.
struct Step {
    uint8_t action = 0;
    uint8_t level = 0, slice = 0;
    /// For a write, another level and slice, which must not change. For a view, its level and slice counts, minus 1.
    uint8_t otherLevel = 0, otherSlice = 0;
    // In bytes, added to each row and each image of the client's buffer. Odd values make the rows
    // unaligned.
    uint8_t padding = 0;
    uint8_t z = 0, depth = 0;
    uint16_t x = 0, y = 0, width = 0, height = 0;
    uint16_t viewFormat = 0;  ///< The pixel format of a new view, or 0 for its parent's.
    uint8_t viewType = 0;
    // Fills the byte that the alignment of the 16-bit fields would otherwise leave as padding, so
    // that inputOf() copies no indeterminate byte into a seed.
    uint8_t unused = 0;
};

template <class Enumeration>
Enumeration upTo(Enumeration last, unsigned value) {
    // Maps any value into 0 to `last`, inclusive: with a `last` of 3, 7 becomes 3 and 8 becomes 0.
    return Enumeration(value % (toUnderlying(last) + 1u));
}

/// The first supported format from `value` on. If there is none, an invalid one, which the driver must refuse.
Format formatFrom(uint16_t value) {
    constexpr uint32_t kEnd = toUnderlying(kNYQLastPixelFormat) + 1;
    uint32_t format = value % kEnd;
    // The search does not wrap around. If nothing from the start value on is supported, it ends at
    // `kEnd`, one past the last format.
    while (format < kEnd && !formatForPixelFormat(Format(format)).isSupported()) {
        ++format;
    }
    return Format(format);
}

NYQSparsePageSize pageSizeOf(const Shape& shape) {
    using enum NYQSparsePageSize;
    return std::array{None, Size16K, Size64K, Size256K}[shape.sparsePageSize % 4];
}

// Sets the dimensions that a type does not have to 1, so that the type byte alone does not make a
// descriptor contradictory. Other conflicts, such as too many levels for the size, are left for
// the driver to judge.
NYQTextureDescriptor descriptorOf(const Shape& shape) {
    NYQTextureDescriptor d{upTo(Type::TextureBuffer, shape.type), formatFrom(shape.format), shape.width + 1u};
    // Relies on the order of the enumeration: the types up to Type1DArray have a single row.
    const bool isOneRow = d.textureType <= Type::Type1DArray || d.textureType == Type::TextureBuffer;
    // Cube faces are square, so the height from the input is ignored for them.
    d.height = isOneRow ? 1 : isCubeType(d.textureType) ? d.width : shape.height + 1u;
    d.depth = d.textureType == Type::Type3D ? shape.depth + 1u : 1;
    d.mipmapLevelCount = shape.levels % 16 + 1u;
    // The remainder is taken before the shift, so the counts are 1, 2, 4, 8 and 16.
    d.sampleCount = isMultisampleType(d.textureType) ? 1u << shape.samplesLog2 % 5 : 1;
    d.arrayLength = isArrayType(d.textureType) ? shape.arrayLength + 1u : 1;
    // Bit 7 is masked off before its replacement is added: 0x81 becomes bit 0 plus
    // NYQTextureUsageCompressedWrite.
    d.usage = (shape.usage & 0x7F) | (shape.usage & 0x80 ? NYQTextureUsageCompressedWrite : 0);
    d.compressionType = upTo(NYQTextureCompressionType::Never, shape.compressionType);
    d.compressionFootprint = upTo(NYQTextureCompressionFootprint::Percent50, shape.footprint);
    d.resourceOptions = NYQResourceOptionsFor(upTo(NYQStorageMode::Memoryless, shape.storageMode));
    d.placementSparsePageSize = pageSizeOf(shape);
    return d;
}

struct Driver {
    Driver() {
        sys::host().internalBuild = true;
        // Gives each texture an allocation of exactly its size.
        sys::host().setPreference("DisableDriverSuballocation", true);
        device = newTestDevice();
        // Views are put into this pool at index 0, so each one replaces the last.
        pool = device->newTextureViewPoolWithDescriptor({1});
    }

    Ref<NYQDevice> device;
    Ref<NYQTextureViewPool> pool;
};

// Created on first use and then shared by all inputs of the process, so device state carries over
// from one input to the next.
const Driver& driver() {
    // Never destroyed, because globals that it uses may be destroyed first.
    static const Driver* const instance = new Driver;
    return *instance;
}

/// Finds the smallest size for which `make` returns a texture. Returns that texture.
Ref<NYQTexture> inLeastMemory(uint64_t& size, auto make) {
    // Grows the size fourfold from 1 until `make` succeeds, then bisects. Gives up once 1 MiB, the
    // eleventh attempt, is refused. On success, `size` is the size that belongs to the returned
    // texture. `make` runs many times, so it must not depend on earlier calls.
    uint64_t refused = 0;
    Ref<NYQTexture> texture;
    for (size = 1; !(texture = make(size)); size *= 4) {
        if ((refused = size) >= kMostBytes) {
            return nullptr;
        }
    }
    // `refused` is a size that failed, or 0, and `size` one that worked. If 100 bytes are needed,
    // growth stops between 64 and 256. The middles 160, 112, 88, 100, 94, 97, 98 and 99 follow,
    // and the loop ends with 99 refused and 100 accepted. This finds the minimum if any size above
    // an accepted one is accepted too.
    while (refused + 1 < size) {
        const uint64_t middle = (refused + size) / 2;
        if (Ref<NYQTexture> smaller = make(middle)) {
            texture = std::move(smaller);
            size = middle;
        } else {
            refused = middle;
        }
    }
    return texture;
}

class TextureMaker {
public:
    TextureMaker(const Shape& shape, const Memory& memory)
        : memory_(memory),
          descriptor_(descriptorOf(shape)),
          pageSize_(pageSizeOf(shape)),
          layout_(device_.newTextureLayoutWithDescriptor(descriptor_, true)) {}

    Ref<NYQTexture> make() {
        // Asked for first, so that large textures are dropped before memory is created for them.
        // The result is also the exact size of the heap below.
        const NYQSizeAndAlign needed = device_.heapTextureSizeAndAlignWithDescriptor(descriptor_);
        if (needed.size > kMostBytes) {
            return nullptr;
        }
        // Receives the size that a search finds. Nothing here needs it afterwards.
        uint64_t size = 0;
        switch (Source(memory_.source % toUnderlying(Source::kCount))) {
            case Source::Heap: return inHeap({needed.size, NYQHeapType::Automatic, descriptor_.resourceOptions});
            case Source::SparseHeap:
                return inHeap({MiB, NYQHeapType::Sparse, NYQResourceStorageModePrivate, pageSize_});
            // The buffer has a fixed 256 KiB, so this source does not search for the least size.
            // The offset and row pitch vary instead.
            case Source::Buffer: return overBuffer(device_.newBufferWithDescriptor(bufferDescriptor()));
            case Source::SurfaceBuffer:
                return inLeastMemory(size, [&](uint64_t bytes) {
                    // The surface gets the same offset as the texture, so that the mark of a
                    // block-compressed texture lands where the driver looks for it.
                    return overBuffer(device_.newBufferWithPaneo(*surfaceOf({}, bytes, bufferOffset())));
                });
            case Source::Surface: return overPlanes();
            case Source::SharedMemory:
                return inLeastMemory(size, [&](uint64_t bytes) {
                    // Takes the properties that the device proposes for this texture and replaces
                    // just the allocation size.
                    const auto surface = surfaceOf(device_.copyPaneoSharedTextureProperties(descriptor_), bytes, 0);
                    return device_.newTextureWithDescriptor(descriptor_, *surface, 0);
                });
            case Source::Client: return inLeastMemory(size, [&](uint64_t bytes) { return overClientBytes(bytes); });
            // Source::Device ends here. `kCount` cannot, because of the remainder above.
            default: return device_.newTextureWithDescriptor(descriptor_);
        }
    }

private:
    uint64_t bufferOffset() const { return 16u * memory_.offsetUnits; }
    NYQBufferDescriptor bufferDescriptor() const {
        return {.length = kMostBytes / 4, .placementSparsePageSize = pageSize_};
    }
    uint64_t bytesPerPixel() const { return formatForPixelFormat(descriptor_.pixelFormat).bytesPerPixel; }
    // Rounds a row up to 16 bytes, then adds or removes units of 16. With 40 pixels of 1 byte, 0
    // units give 48, -1 gives 32 and 1 gives 64. The sum is signed, so that too many negative
    // units end at 0 instead of wrapping to a huge pitch.
    uint64_t rowBytes(uint64_t width, int units) const {
        return uint64_t(std::max<int64_t>(int64_t(alignUp(width * bytesPerPixel(), 16)) + 16 * units, 0));
    }

    /// Creates a filled surface, with the mark at its end that the driver demands for block-compressed textures.
    Ref<PaneoSurface> filledSurface(PaneoDescriptor descriptor, uint32_t plane, uint64_t offset) const {
        const Ref<PaneoSurface> surface = PaneoCreate(std::move(descriptor));
        if (surface) {
            std::byte* first = PaneoGetBaseAddressOfPlane(*surface, 0);
            // The fill must come before finalizeTextureMemory(), or it would overwrite the mark.
            std::memset(first, memory_.fill, PaneoGetAllocSize(*surface));
            // Turns an offset within the plane into one from the start of plane 0, from which the
            // allocation size is counted.
            offset += uint64_t(PaneoGetBaseAddressOfPlane(*surface, plane) - first);
            // During a search the surface is often smaller than the texture. The mark is then left
            // out, because writing it would itself overrun the memory.
            if (layout_ && rangeFits(offset, layout_->size(), PaneoGetAllocSize(*surface))) {
                layout_->finalizeTextureMemory(first + offset);
            }
        }
        return surface;
    }

    Ref<PaneoSurface> surfaceOf(PaneoProperties properties, uint64_t bytes, uint64_t offset) const {
        properties[kPaneoAllocSize] = bytes;
        return filledSurface({.properties = std::move(properties)}, 0, offset);
    }

    Ref<NYQTexture> inHeap(const NYQHeapDescriptor& descriptor) const {
        const Ref<NYQHeap> heap = device_.newHeapWithDescriptor(descriptor);
        return heap ? heap->newTextureWithDescriptor(descriptor_) : nullptr;
    }

    Ref<NYQTexture> overBuffer(const Ref<NYQBuffer>& buffer) const {
        const uint64_t pitch = memory_.rowUnits != 0 ? rowBytes(descriptor_.width, memory_.rowUnits - 2) : 0;
        // The pool gets the same descriptor, offset and pitch as the texture below, so its own
        // checks see the same unusual layouts.
        driver().pool->setTextureViewFromBuffer(buffer.get(), descriptor_, bufferOffset(), pitch, 0);
        return buffer ? buffer->newTextureWithDescriptor(descriptor_, bufferOffset(), pitch) : nullptr;
    }

    Ref<NYQTexture> overClientBytes(uint64_t size) const {
        constexpr std::align_val_t kAlignment{sys::kPageSize};
        // Memory from an aligned `new` must be deleted with the same alignment, so both use
        // `kAlignment`.
        const auto release = [](void* bytes, uint64_t) { ::operator delete(bytes, kAlignment); };
        auto* bytes = static_cast<std::byte*>(::operator new(size, kAlignment));
        std::memset(bytes, memory_.fill, size);
        Ref<NYQTexture> texture = device_.newTextureWithBytesNoCopy({bytes, size}, descriptor_, release);
        // The texture takes over the bytes only if it is created. Otherwise they are freed here,
        // or each refused size of a search would leak.
        if (!texture) {
            release(bytes, size);
        }
        return texture;
    }

    // Starts from a plane that suits the texture, with tiles of 16 by 16 pixels, and shifts each
    // value by its signed field. The row pitch follows from the shifted width, not the texture's.
    // With 4 bytes per pixel and no shifts, a tile has 16 * 16 * 4 = 1024 bytes, and each tile
    // unit adds 32.
    PaneoPlaneDescriptor planeOf(const Plane& plane, uint64_t dataBytes, uint64_t headerBytes) const {
        using enum PaneoAddressFormat;
        const auto near = [](uint64_t value, int difference) { return uint32_t(std::max(int(value) + difference, 0)); };
        const uint32_t width = near(descriptor_.width, plane.width);
        const uint32_t tileWidth = near(16, plane.tileWidth);
        const uint32_t tileHeight = near(16, plane.tileHeight);
        return {.width = width,
                .height = near(descriptor_.height, plane.height),
                .bytesPerRow = rowBytes(width, plane.rowUnits),
                .addressFormat = std::array{Linear, Twiddled, Tiled, Interchange}[plane.addressFormat % 4],
                .compressionType = PaneoCompressionType(plane.compressionType % 6),
                .compressionFootprint = plane.footprint % 5u,
                .tileWidth = tileWidth,
                .tileHeight = tileHeight,
                .bytesPerTileData = near(tileWidth * tileHeight * bytesPerPixel(), 32 * plane.tileUnits),
                .dataBytes = dataBytes,
                .headerGap = 16u * plane.headerGap,
                .headerBytes = headerBytes};
    }

    Ref<NYQTexture> overPlanes() const {
        const auto make = [&](uint64_t dataBytes, uint64_t headerBytes) -> Ref<NYQTexture> {
            PaneoDescriptor descriptor{.sliceCount = memory_.sliceCount % 4 + 1u,
                                       .cacheMode = PaneoCacheMode(memory_.cacheMode % 16 << 8)};
            for (const Plane& plane : std::span(memory_.planes).first(memory_.planeCount % 2 + 1)) {
                descriptor.planes.push_back(planeOf(plane, dataBytes, headerBytes));
            }
            // Computed before the descriptor is moved from, as its list of planes cannot be relied
            // on afterwards.
            const auto plane = uint32_t(memory_.plane % descriptor.planes.size());
            const Ref<PaneoSurface> surface = filledSurface(std::move(descriptor), plane, 0);
            return surface ? device_.newTextureWithDescriptor(descriptor_, *surface, plane, memory_.slice % 5)
                           : nullptr;
        };
        // An uncompressed plane gets no memory for headers, as one that is too small could overrun into it unnoticed.
        const bool hasHeaders = memory_.planes[0].compressionType % 6 != 0;
        // Two searches, because there are two sizes. The first gives data and headers the same
        // size, so that headers do not run short while the data size is sought. The second keeps
        // that data size and shrinks the headers alone. If 4096 bytes of data and 64 of headers
        // are needed, the first ends at 4096 for both and the second at 64.
        uint64_t dataBytes = 0;
        uint64_t headerBytes = 0;
        const Ref<NYQTexture> texture =
            inLeastMemory(dataBytes, [&](uint64_t bytes) { return make(bytes, hasHeaders ? bytes : 0); });
        return texture && hasHeaders
                   ? inLeastMemory(headerBytes, [&](uint64_t bytes) { return make(dataBytes, bytes); })
                   : texture;
    }

    // Members are initialized in this order, whatever the order of the constructor's list.
    // `layout_` is made from `device_` and `descriptor_`, so it must stay below them.
    NYQDevice& device_ = *driver().device;
    const Memory memory_;
    const NYQTextureDescriptor descriptor_;
    const NYQSparsePageSize pageSize_;
    const Ref<NYQTextureLayout> layout_;
};

// Counts from the first level and slice of whichever texture it is used with: the view or the
// root. Subject::inRoot() converts from the view to the root.
struct Image {
    uint64_t level;
    uint64_t slice;
    bool operator==(const Image&) const = default;
};

NYQRegion wholeLevel(const NYQTexture& texture, uint64_t level) {
    // Halves each dimension per level, but not below 1: 70 by 66 becomes 35 by 33, then 17 by 16.
    // As no result is 0, perform() can use them as divisors even for a level beyond the last.
    const auto extent = [level](uint64_t full) { return std::max<uint64_t>(full >> level, 1); };
    return {{}, {extent(texture.width()), extent(texture.height()), extent(texture.depth())}};
}

/// The layout of a client's buffer for a texture region. The buffer ends with the last pixel, to expose overruns.
struct ClientRegion {
    ClientRegion(const NYQTexture& texture, const NYQRegion& region, uint64_t padding) : region(region) {
        const TextureFormat& format = formatForPixelFormat(texture.pixelFormat());
        // The packed 10-bit format has a `bytesPerPixel` of 0, but clients read and write its pixels as 16-bit words.
        const uint64_t elementBytes = format.codecClass == CodecClass::R10 ? 2 : format.bytesPerPixel;
        // Counts rows of blocks, not of pixels: with blocks of 5 by 4, a region of 50 by 30 has 10
        // blocks in each of 8 rows.
        const uint64_t rows = divideRoundingUp(region.size.height, format.blockSize().height);
        const uint64_t used =
            divideRoundingUp(region.size.width, format.blockSize().width) * elementBytes * texture.sampleCount();
        bytesPerRow = used + padding;
        bytesPerImage = bytesPerRow * rows + padding;
        pixelBytes = used * rows * region.size.depth;
        // Leaves out the padding after the last row and after the last image. For 5 by 2 pixels of
        // 4 bytes and a padding of 3, a row takes 23 bytes and an image 49, so the size is 43: one
        // padded row and 20 bytes. The maximum keeps empty regions from wrapping below zero and
        // gives them 1 byte.
        size = std::max(bytesPerImage * region.size.depth, 2 * padding + 1) - 2 * padding;
    }

    /// Copies the pixels of `this->region` from the texture into `bytes`, and returns `bytes`.
    Bytes read(const NYQTexture& texture, Image image, Bytes bytes) const {
        // `bytes` is a copy of the caller's, and whatever the driver does not write keeps its old
        // value. write() relies on this to recognize a refused read and padding.
        texture.getBytes(bytes.data(), bytesPerRow, bytesPerImage, region, image.level, image.slice);
        return bytes;
    }

    NYQRegion region;
    uint64_t bytesPerRow, bytesPerImage, pixelBytes, size;
};

// Spare bits matter only for compressed textures: without compression, even the formats listed
// here count as keeping what was written.
bool keepsEveryBit(const NYQTexture& texture) {
    using enum CodecClass;
    const CodecClass codec = formatForPixelFormat(texture.pixelFormat()).codecClass;
    const bool hasSpareBits = codec == R10 || codec == R12 || codec == RG10 || codec == RG12 || codec == RGBA10XR;
    return !texture.isCompressed() ||
           (!hasSpareBits && texture.compressionFootprint() == NYQTextureCompressionFootprint::Lossless);
}

/// The texture under test, and a view of it. The fuzz input can replace the view by a view of that view.
class Subject {
public:
    // At first the view is the texture itself, so `first_` starts at level 0 and slice 0.
    explicit Subject(Ref<NYQTexture> texture) : root_(texture), view_(std::move(texture)) {}

    void perform(const Step& step) {
        // The level and the slice can be one beyond the last, which must be refused.
        const Image image{step.level % (view_->mipmapLevelCount() + 1),
                          step.slice % (view_->descriptor().sliceCount() + 1)};
        const NYQRegion level = wholeLevel(*view_, image.level);
        const auto [width, height, depth] = level.size;
        switch (Action(step.action % toUnderlying(Action::kCount))) {
            case Action::WriteLevel: return changeOnly(image, step, [&] { write(image, level, step.padding); });
            case Action::WriteRegion:
                // The origin lies inside the level, but the size may be 0 or reach past the edge.
                // In a level 40 pixels wide, x is 0 to 39 and the width 0 to 41. The depth is at
                // least 1.
                return changeOnly(image, step, [&] {
                    write(image,
                          {{step.x % width, step.y % height, step.z % depth},
                           {step.width % (width + 2), step.height % (height + 2), step.depth % depth + 1}},
                          step.padding);
                });
            case Action::View: return takeView(image, step);
            case Action::BlockView:
                return enter(view_->newCompressedTextureViewWithPixelFormat(Format::RGBA32UI, Type::Type2D, image.level,
                                                                            image.slice));
            default: return changeOnly(image, step, [&] { view_->generateMipmapLevel(image.level, image.slice); });
        }
    }

private:
    Image inRoot(Image image) const { return {first_.level + image.level, first_.slice + image.slice}; }

    // If the driver refuses a view, the current one stays, and later steps go on with it.
    void enter(Ref<NYQTexture> view) {
        if (view) {
            // The new view's position is relative to the current view, so it is added to the
            // current `first_`: level 1 of a view that starts at level 1 is level 2 of the root.
            // This must happen before `view` is moved from.
            first_ = inRoot({view->parentRelativeLevel(), view->parentRelativeSlice()});
            view_ = std::move(view);
        }
    }

    void takeView(Image first, const Step& step) {
        const NYQTextureViewDescriptor view{step.viewFormat != 0 ? formatFrom(step.viewFormat) : view_->pixelFormat(),
                                            upTo(Type::TextureBuffer, step.viewType),
                                            {first.level, step.otherLevel + 1u},
                                            {first.slice, step.otherSlice + 1u}};
        // Must come before enter(), which may replace the view that this one is derived from.
        driver().pool->setTextureView(view_.get(), &view, 0);
        enter(view_->newTextureViewWithDescriptor(view));
    }

    // Reads another image of the root before and after `change` and demands equal bytes. The image
    // is chosen in the root, not in the view, so that writes outside the view's range are noticed
    // too.
    void changeOnly(Image image, const Step& step, auto change) const {
        const Image other{step.otherLevel % root_->mipmapLevelCount(),
                          step.otherSlice % root_->descriptor().sliceCount()};
        const ClientRegion client(*root_, wholeLevel(*root_, other.level), 0);
        const auto pixels = [&] {
            // An image above the limit gives empty bytes both times, so the comparison holds
            // without checking anything.
            return client.size > kMostBytes ? Bytes() : client.read(*root_, other, Bytes(client.size));
        };
        const Bytes before = pixels();
        change();
        // Through a stencil view, a write must leave the root's own plane alone, even in the same
        // level and slice. So that image is compared as well.
        const bool isOtherPlane = isStencilView(view_->pixelFormat()) && !isStencilView(root_->pixelFormat());
        require((other == inRoot(image) && !isOtherPlane) || pixels() == before);
    }

    void write(Image image, const NYQRegion& region, uint64_t padding) {
        const ClientRegion client(*view_, region, padding);
        if (client.size > kMostBytes) {
            return;
        }
        Bytes written(client.size);
        // Differs from `written` in every byte, so a byte that was read back shows whether it came
        // from the texture or was left untouched.
        Bytes opposite(client.size);
        for (size_t i = 0; i < client.size; ++i) {
            // A linear congruential generator that wraps at 32 bits. Its low bits repeat after
            // short periods, so the top byte is used. The state carries over between writes, so
            // they differ, but starts at 1 for each input, so a failure can be repeated.
            noise_ = noise_ * 1664525 + 1013904223;
            written[i] = uint8_t(noise_ >> 24);
            opposite[i] = uint8_t(~written[i]);
        }
        view_->replaceRegion(region, image.level, image.slice, written.data(), client.bytesPerRow,
                             client.bytesPerImage);
        const Bytes read = client.read(*view_, image, opposite);
        if (read == opposite || !keepsEveryBit(*view_)) {
            return;  // The driver refused this region, or the texture's compression loses bits.
        }
        // Counts the bytes that came back as written. Pixels must all match, and padding, still
        // `opposite`, must not. For 5 by 2 pixels of 4 bytes with a padding of 3, that is 40 of
        // the 43 bytes.
        require(std::inner_product(read.begin(), read.end(), written.begin(), uint64_t{0}, std::plus(),
                                   std::equal_to()) == client.pixelBytes);
        // The root must show the same bytes at the matching level and slice. With another format
        // its bytes may be laid out differently, so they are not compared.
        require(view_->pixelFormat() != root_->pixelFormat() || client.read(*root_, inRoot(image), opposite) == read);
    }

    const Ref<NYQTexture> root_;
    Ref<NYQTexture> view_;
    Image first_{};
    uint32_t noise_ = 1;
};

// Takes real sizes and stores them minus 1. The fixed fields mean 3 deep, 2 samples and 2 slices,
// and descriptorOf() ignores those that the type lacks.
Shape shapeOf(Type type, Format format, uint16_t width, uint16_t height, uint8_t levels = 1) {
    return {.format = uint16_t(format),
            .width = uint16_t(width - 1),
            .height = uint16_t(height - 1),
            .type = uint8_t(type),
            .depth = 2,
            .levels = uint8_t(levels - 1),
            .samplesLog2 = 1,
            .arrayLength = 1,
            .usage = NYQTextureUsageShaderRead};
}

}  // namespace

/// Writes seeds to the first corpus directory: textures in each kind of memory, and with each PaneoAddressFormat.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    const Shape shapes[] = {
        shapeOf(Type::Type2D, Format::R8, 40, 20),
        shapeOf(Type::Type2DArray, Format::RGBA8, 70, 66, 3),
        shapeOf(Type::Type2DArray, Format::RG8, 20, 20),
        shapeOf(Type::Type2DMultisample, Format::RGBA16F, 33, 40),
        shapeOf(Type::Type2D, Format::D32FS8_2PLANE, 130, 130, 2),
        shapeOf(Type::Type3D, Format::ASTC5x4RGBA, 50, 30, 4),
    };
    SeedFolder seeds(*argc, *argv);
    const auto add = [&](const Memory& memory) {
        for (const Shape& shape : shapes) {
            // The steps write level 0, generate level 1, view the last level alone and write 5 by
            // 1 pixels into that view. `shape.levels` is stored minus 1, so it is the index of the
            // last level. In shapes with one level, level 1 is the one beyond the last, so these
            // seeds also cover the refusal.
            seeds.add(inputOf(
                shape, memory, Step{.otherLevel = 1, .otherSlice = 1},
                Step{.action = uint8_t(Action::GenerateLevel), .level = 1},
                Step{.action = uint8_t(Action::View), .level = shape.levels, .viewType = shape.type},
                Step{.action = uint8_t(Action::WriteRegion), .padding = 3, .x = 1, .y = 2, .width = 5, .height = 1}));
        }
    };
    for (uint8_t source = 0; source < uint8_t(Source::kCount); ++source) {
        // A `rowUnits` of 2 gives the surface's buffer rows without padding. The other sources
        // start with a pitch of 0.
        add({.source = source, .rowUnits = uint8_t(source == uint8_t(Source::SurfaceBuffer) ? 2 : 0)});
    }
    // Starts at 1, because the loop above already made a linear surface. These seeds have two
    // equal planes, and for the last address format also two slices.
    for (uint8_t order = 1; order < 4; ++order) {
        for (const auto compression : {PaneoCompressionType::None, PaneoCompressionType::GPU}) {
            const Plane plane{order, uint8_t(compression)};
            add({.source = uint8_t(Source::Surface),
                 .planeCount = 1,
                 .sliceCount = order == 3,
                 .planes = {plane, plane}});
        }
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr int kMostSteps = 8;
    std::span input(data, size);
    // Taken in a statement of its own, because the Shape must leave the input before the Memory
    // does, and the order in which function arguments are evaluated is unspecified.
    const auto shape = take<Shape>(input);
    // Ignores failures to create the texture, as the input may ask for a plane that its surface lacks.
    sys::setUnrecordedFailureHandler([](const std::string&) {});
    const Ref<NYQTexture> texture = TextureMaker(shape, take<Memory>(input)).make();
    // Once the texture exists, a failure that nothing records is an error of the driver and ends
    // the run. The handler outlives this call, so each input first has to set the lenient one
    // again.
    sys::setUnrecordedFailureHandler([](const std::string&) { std::abort(); });
    if (texture) {
        driver().pool->setTextureView(texture.get(), 0);
        Subject subject(texture);
        // A last step that is cut short is completed with zeros, so even one remaining byte
        // selects an action.
        for (int step = 0; step < kMostSteps && !input.empty(); ++step) {
            subject.perform(take<Step>(input));
        }
    }
    return 0;
}
