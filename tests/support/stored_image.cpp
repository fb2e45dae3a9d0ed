/*
 * Copies pixels between GPU memory and packed rows, so that tests can inspect or fill images in
 * linear, twiddled, tiled, interchange or compressed form. An image comes either from a
 * descriptor's words, which are decoded into a TextureLayout and rejected if the two disagree, or
 * from one plane of a Texture. Reads and writes share one path: access() checks the area, then
 * picks the compressed, linear or twiddled way. Memory is reached only through the caller's
 * callback. An array slice is chosen beforehand with ofArraySlice(), because the slice given to a
 * read or write is used as a depth.
 */
#include "tests/support/stored_image.h"

#include "platform/system/work_queue.h"
#include "texture/zqvs_plane_size.h"

namespace ZQV {
namespace {

using enum NYQPixelFormat;
using VantorCompressionGen2::Compressor;
using VantorCompressionGen2::CompressorConfig;
using VantorCompressionGen2::SubblockOrder;

/// Finds a single-plane format with this hardware code and type, if possible one that the texture codec can compress.
NYQPixelFormat formatNamed(HardwareFormat code, eZQVTextureFormatComponentType type, bool written) {
    constexpr uint32_t kEnd = 700;
    // Narrow codes are looked up as plain R8 and R16. The caller keeps the original code, which
    // tileFormatOf() still needs to tell them apart.
    code = code == HardwareFormat::R8Narrow    ? HardwareFormat::R8
           : code == HardwareFormat::R16Narrow ? HardwareFormat::R16
                                               : code;
    std::optional<NYQPixelFormat> found;
    // A match without a codec is kept only until one with a codec turns up, which ends the search.
    // If values 5 and 9 match and only 9 has a codec, 5 is stored first and then replaced.
    for (uint32_t value = 1; value < kEnd; ++value) {
        const TextureFormat& format = formatForPixelFormat(NYQPixelFormat(value));
        const bool isCoded = format.codecClass != CodecClass::None;
        if (format.isSupported() && format.planeCount == 1 && !format.has(TextureFormat::kYUV) &&
            (written ? format.writeFormat : format.readFormat) == code &&
            (written ? format.writeComponentType : format.readComponentType) == type && (isCoded || !found)) {
            found = NYQPixelFormat(value);
            if (isCoded) {
                break;
            }
        }
    }
    if (!found) {
        test::failDecoding("a descriptor names format %u of type %u, which no texture has", toUnderlying(code),
                           toUnderlying(type));
    }
    return *found;
}

/// Returns a value for TextureParams::interchangeTileFormat that gives tiles of the size that the GPU uses.
NYQPixelFormat tileFormatOf(HardwareFormat code, eZQVTextureFormatComponentType type, NYQPixelFormat format) {
    using enum HardwareFormat;
    // Narrow R8 gets the R8 tile with any component type, but plain R8 only if it is not Unorm.
    // Plain Unorm R8 falls through to RGBA8.
    if (code == R8Narrow || (code == R8 && type != eZQVTextureFormatComponentType::Unorm)) {
        return NYQPixelFormat::R8;
    }
    // These codes use their own format for the tile size. The rest share RGBA8, plain R16
    // included.
    return std::ranges::count(std::array{R16Narrow, R10, R12, R10Packed, R12Packed}, code) != 0 ? format
                                                                                                : NYQPixelFormat::RGBA8;
}

// Picks a single-plane format for one plane, so that the plane can be laid out and copied as an
// image of its own. Without depth, stencil or alpha planes, the luma size decides: 1 byte gives
// R8UI for plane 0 and RG8UI for a later plane, and 2 bytes give R16UI and RG16UI. Other sizes
// give Invalid.
NYQPixelFormat formatOfPlane(const TextureFormat& format, uint32_t plane) {
    if (format.isDepthOrStencil()) {
        return plane == 0 ? R32F : R8UI;
    }
    if (format.has(TextureFormat::kAlphaPlane)) {
        return plane == 0 ? RGB10_A2UI : A8;
    }
    const uint32_t lumaBytes = format.bytesPerBlock[0];
    return lumaBytes == 1 ? (plane == 0 ? R8UI : RG8UI) : lumaBytes == 2 ? (plane == 0 ? R16UI : RG16UI) : Invalid;
}

// Lays out one plane as if it were a separate texture. The parameters start as a copy of the
// texture's, and the order is then set to the one that the texture really has, so that the plane's
// layout is asked for the same order.
TextureLayout layoutOfPlane(const Texture& texture, uint32_t plane) {
    if (texture.planeCount() == 1) {
        return texture;
    }
    const BlockSize size = planeSizeOf(texture, plane);
    TextureParams params = texture;
    params.requestedOrder = texture.hardware.order;
    params.twiddledOnly = true;
    params.pixelFormat = formatOfPlane(*texture.format, plane);
    // R8 stands for all formats with large tiles, and RGBA8 for all with small ones.
    params.interchangeTileFormat =
        texture.interchangeTile(plane).width == InterchangeTiledMemory::kLargeTileExtent ? R8 : RGBA8;
    params.width = size.width;
    params.height = size.height;
    // A row length is passed on only for linear memory. Other orders get 0, as in named().
    params.bytesPerRow = texture.hardware.isLinear() ? texture.getStride(plane) : 0;
    params.surface = nullptr;
    return TextureLayout(params);
}

// The code counts doublings from two samples: 0 gives 2, 1 gives 4 and 2 gives 8. For other kinds
// of surface the code is ignored.
uint32_t sampleCountIn(const TextureWords& words) {
    const auto kind = SurfaceWords::kKind.get<SurfaceKind>(words[0]);
    const bool isMultisample = kind == SurfaceKind::Multisample || kind == SurfaceKind::MultisampleArray;
    return isMultisample ? 2u << SurfaceWords::kSampleCode.get(words[0]) : 1;
}

}  // namespace

StoredImage StoredImage::readThrough(const TextureWords& words) {
    return named(words, false);
}

StoredImage StoredImage::writtenThrough(const TextureWords& words) {
    return named(words, true);
}

// Decodes a descriptor into a layout and checks one against the other. `written` selects where the
// size, stride and large-layer fields lie, and which of a format's two hardware codes is matched.
// The other fields come from SurfaceWords in both cases, so a descriptor passed with the wrong
// flag would be only partly misread.
StoredImage StoredImage::named(const TextureWords& words, bool written) {
    using W = SurfaceWords;
    using Read = ImageReadState;
    using Write = PBEStateEncoderGen9::StateFields;
    const auto kind = W::kKind.get<SurfaceKind>(words[0]);
    const auto order = W::kOrder.get<ZQVHardwareTextureMemoryOrder>(words[0]);
    const bool isVolume = kind == SurfaceKind::Volume;
    const uint32_t samples = sampleCountIn(words);
    // Sizes are stored less one, so a field of 255 means 256.
    const uint32_t width = uint32_t(written ? Write::kWidth.get(words[0]) : Read::kWidth.get(words[0])) + 1;
    const uint32_t height = uint32_t(written ? Write::kHeight.get(words[0]) : Read::kHeight.get(words[0])) + 1;
    // One field serves as the depth of a volume, the length of an array or the row stride of
    // linear memory. The kind and the order decide below how it is used.
    const uint32_t strideOrDepth =
        uint32_t(written ? Write::kStrideOrDepth.get(words[1]) : Read::kStrideOrDepth.get(words[1])) + 1;
    const bool hasHeaders = W::kHasMetadata.get(words[0]) != 0;
    const bool hasLevels = W::kHasLevels.get(words[0]) != 0 && W::kExtended.get(words[1]) != 0;
    if (W::kSparse.get(words[0])) {
        test::failDecoding("a sparse image has no memory of its own");
    }

    const auto code = W::kFormat.get<HardwareFormat>(words[0]);
    const auto type = W::kComponentType.get<eZQVTextureFormatComponentType>(words[0]);
    const NYQPixelFormat format = formatNamed(code, type, written);
    const uint32_t depth = isVolume ? strideOrDepth : 1;
    const bool isCube = kind == SurfaceKind::Cube || kind == SurfaceKind::CubeArray;
    const bool isArray = isCube || kind == SurfaceKind::LineArray || kind == SurfaceKind::PlaneArray ||
                         kind == SurfaceKind::MultisampleArray;
    const bool isLinear = order == ZQVHardwareTextureMemoryOrder::Linear;
    // A mipmapped image gets a full chain, counted from its largest extent: 256 x 64 gives
    // bit_width(256) = 9 levels. An extent of 1 would give a single level, so the count is raised
    // to at least 2. A linear array gets a length of 1, because its field holds the row stride
    // instead.
    TextureParams params{
        .requestedOrder = order,
        .type = isVolume      ? NYQTextureType::Type3D
                : isArray     ? (samples > 1 ? NYQTextureType::Type2DMultisampleArray : NYQTextureType::Type2DArray)
                : samples > 1 ? NYQTextureType::Type2DMultisample
                              : NYQTextureType::Type2D,
        .pixelFormat = format,
        .width = width,
        .height = height,
        .depth = depth,
        .mipmapLevelCount = hasLevels ? std::max<uint32_t>(std::bit_width(std::max({width, height, depth})), 2) : 1,
        .sampleCount = samples,
        .arrayLength = isArray && !isCube && !isLinear ? strideOrDepth : 1,
        .bytesPerRow = isLinear ? uint64_t{strideOrDepth} * kLinearStrideUnit : 0,
        .interchangeTileFormat = tileFormatOf(code, type, format),
        .twiddledOnly = true,
    };
    // The footprint must be in the settings before the layout is built from them.
    if (hasHeaders) {
        using Settings = ZQVTextureCompressionSettings;
        params.settings.word = Settings::kRequested(1) | Settings::kFootprint(W::kFootprint.get(words[2]));
    }
    const TextureLayout layout(params);
    // The header flag must agree with the layout in both directions: unexpected headers fail just
    // as absent ones do.
    if (!layout.isValid() || layout.hasMetadata() != hasHeaders) {
        test::failDecoding("a descriptor shows an image of %u x %u x %u with %u samples of format %u that cannot be",
                           width, height, depth, samples, toUnderlying(format));
    }
    const auto largeLayers = written ? Write::kLargeLayers.get(words[1]) : Read::kLargeLayers.get(words[1]);
    // Slice 1 and depth 1 are passed together, so that one call serves arrays and volumes.
    const uint64_t toNextSlice = layout.getOffset(TextureLayout::View::GPU, 1, 0, 1, 0);
    // Linear images must state the exact distance, which is again stored less one. In other orders
    // the flag must be set once a slice takes kTileBytes or more, while a set flag on smaller
    // slices is accepted.
    if ((isArray || isVolume) && (isLinear ? (W::kLinearLayerStride.get(words[2]) + 1) * kLevelAlignment != toNextSlice
                                           : largeLayers == 0 && toNextSlice >= kTileBytes)) {
        test::failDecoding("a descriptor does not say that the slices lie %lu bytes apart", toNextSlice);
    }
    // Without levels, the field is ignored and level 0 is selected.
    const auto level = hasLevels ? static_cast<uint32_t>(W::kFirstLevel.get(words[2])) : 0;
    if (level >= layout.layoutLevelCount) {
        test::failDecoding("a descriptor shows level %u of an image of %u x %u x %u", level, width, height, depth);
    }
    // Addresses are stored shifted right. The header address must be 0 if there are no headers,
    // since isCompressed() tests for that.
    return {layout, W::kAddress.get(words[1]) << W::kAddressShift,
            hasHeaders ? W::kSecondAddress.get(words[2]) << W::kAddressShift : 0,
            layout.hardware.hasRowStride() ? strideOrDepth : 0, level};
}

// The slice and plane are already part of both addresses, and the layout describes the plane
// alone. The stride is taken in hardware units to match one that named() decodes, because access()
// scales both alike.
StoredImage::StoredImage(const Texture& texture, uint32_t slice, uint32_t plane)
    : StoredImage(layoutOfPlane(texture, plane), texture.getGPUVirtualAddress(slice, 0, 0, plane),
                  texture.hasMetadata() ? texture.getMetadataGPUAddress(slice, 0, 0, plane) : 0,
                  texture.getStride(plane, TextureLayout::View::GPU, TextureLayout::Units::Hardware), 0) {}

// Moves both addresses to another slice and leaves the layout as it is. A header address of 0 has
// to stay 0, or isCompressed() could take an image without headers for a compressed one.
StoredImage StoredImage::ofArraySlice(uint32_t slice) const {
    StoredImage one = *this;
    one.pixels_ += layout_.getOffset(TextureLayout::View::GPU, slice, 0, 0, 0);
    one.headers_ += headers_ != 0
                        ? TextureLayout(layout_.metadataParams(0)).getOffset(TextureLayout::View::GPU, slice, 0, 0, 0)
                        : 0;
    return one;
}

// Where rows have a stride, the level and z are ignored and the image's start is returned.
// Otherwise the offset is taken for array slice 0, because pixels_ already points to the chosen
// slice.
GpuAddress StoredImage::pixelAddress(uint32_t level, uint32_t z) const {
    return pixels_ +
           (layout_.hardware.hasRowStride() ? 0 : layout_.getOffset(TextureLayout::View::GPU, 0, level, z, 0));
}

// Headers have a layout of their own, in which the level and z are looked up as they are for
// pixels. The result has a meaning only if headers_ is not 0.
GpuAddress StoredImage::headerAddress(uint32_t level, uint32_t z) const {
    return headers_ + TextureLayout(layout_.metadataParams(0)).getOffset(TextureLayout::View::GPU, 0, level, z, 0);
}

StoredImage::Bytes StoredImage::read(GpuMemory memory, uint32_t level, uint32_t slice, Rect area) const {
    Bytes rows(size_t{area.width} * area.height * elementBytes());
    access(CopyDirection::Read, memory, level, slice, area, rows.data());
    return rows;
}

// The row data must match the area exactly: 4 x 2 elements of 4 bytes need 32 bytes.
void StoredImage::write(GpuMemory memory, uint32_t level, uint32_t slice, Rect area, const Bytes& rows) const {
    if (rows.size() != size_t{area.width} * area.height * elementBytes()) {
        test::failDecoding("%u x %u elements of %u bytes are given %zu", area.width, area.height, elementBytes(),
                           rows.size());
    }
    // The shared access() takes a mutable pointer because reads fill the same parameter. For a
    // write, the rows are the source.
    access(CopyDirection::Write, memory, level, slice, area, const_cast<uint8_t*>(rows.data()));
}

StoredImage::Bytes StoredImage::readAll(GpuMemory memory, uint32_t level, uint32_t slice) const {
    return read(memory, level, slice, {0, 0, size(level).width, size(level).height});
}

// `storeRaw` is used only on the compressed path, so it changes nothing for other levels. `rows`
// must hold the whole level, as measured by size(level).
void StoredImage::writeAll(GpuMemory memory, uint32_t level, uint32_t slice, const Bytes& rows, bool storeRaw) const {
    access(CopyDirection::Write, memory, level, slice, {0, 0, size(level).width, size(level).height},
           const_cast<uint8_t*>(rows.data()), storeRaw);
}

void StoredImage::access(CopyDirection direction, GpuMemory memory, uint32_t level, uint32_t slice, Rect area,
                         uint8_t* rows, bool storeRaw) const {
    const BlockSize all = size(level);
    if (!rangeFits(area.x, area.width, all.width) || !rangeFits(area.y, area.height, all.height)) {
        test::failDecoding("%u x %u elements at (%u, %u) leave a level of %u x %u", area.width, area.height, area.x,
                           area.y, all.width, all.height);
    }
    // The code below finds the last element by subtracting 1 from the width and height, which
    // would wrap for an empty area at 0.
    if (area.width == 0 || area.height == 0) {
        return;
    }
    if (isCompressed(level)) {
        return accessCompressed(direction, memory, level, slice, area, rows, storeRaw);
    }
    const bool writes = direction == CopyDirection::Write;
    const uint64_t bytes = elementBytes();
    const uint64_t pitch = area.width * bytes;
    const GpuAddress start = pixelAddress(level, slice);
    if (layout_.hardware.isLinear()) {
        // Rows are requested one at a time, so padding and pixels beside the area are left out.
        // With x = 3, y = 2 and 4-byte elements, the second row starts at 3 * rowStride + 12.
        const uint64_t rowStride = stride_ * kLinearStrideUnit;
        for (uint32_t row = 0; row < area.height; ++row) {
            uint8_t* stored = memory(start + (area.y + row) * rowStride + area.x * bytes, pitch, writes).data();
            writes ? std::memcpy(stored, rows + row * pitch, pitch) : std::memcpy(rows + row * pitch, stored, pitch);
        }
        return;
    }

    TwiddledAddressing addressing;
    if (layout_.hardware.isInterchange()) {
        const InterchangeTiledMemory::MacroblockInfo tile = layout_.interchangeTile();
        // The stride counts tiles here: with tiles 16 wide and a stride of 10, the addressing is
        // 160 elements wide.
        addressing = TwiddledAddressing::interchange(tile, tile.width * static_cast<uint32_t>(stride_)).value();
    } else if (const std::optional<TileGrid> grid = layout_.levelGrid(level)) {
        addressing = TwiddledAddressing::tiled(*grid, grid->tile, elementBytes());
    } else {
        addressing = TwiddledAddressing::plain(layout_.addressingShape(level));
    }
    // An element's index grows with x and y in every memory order, so the area's corners bound its memory.
    const uint64_t first = addressing.index(area.x, area.y) * bytes;
    // The last corner is inside the area, so 1 is added to get past it: index 15 with 4-byte
    // elements gives an end of 64.
    const uint64_t end = (addressing.index(area.x + area.width - 1, area.y + area.height - 1) + 1) * bytes;
    // Only the bytes from `first` to `end` are requested, but the copy functions index from the
    // level's start, so the pointer is moved back by `first`.
    auto* level0 = reinterpret_cast<std::byte*>(memory(start + first, end - first, writes).data() - first);
    (writes ? getTwiddleFunc : getDetwiddleFunc)(elementBytes())(level0, addressing,
                                                                 {reinterpret_cast<std::byte*>(rows), pitch}, area);
}

std::optional<Compressor> StoredImage::findCodec(bool storeRaw) const {
    const TextureFormat& format = formatForPixelFormat(layout_.pixelFormat);
    // Raw storage is dropped for lossy settings, so `storeRaw` has no effect on them.
    CompressorConfig config{.pixelClass = format.codecClass,
                            .samples = layout_.sampleCount,
                            .storeUncompressed = storeRaw && !layout_.settings.isLossy(),
                            .footprint = layout_.settings.footprint(),
                            .componentType = format.compressionComponentType};
    if (layout_.hardware.isInterchange()) {
        const bool isLarge = layout_.interchangeTile().width == InterchangeTiledMemory::kLargeTileExtent;
        // Interchange images are looked up with one sample, and their tile size decides the
        // subblock order.
        config.samples = 1;
        config.order = isLarge ? SubblockOrder::Tile : SubblockOrder::Raster;
    }
    return config.pixelClass != CodecClass::None ? Compressor::find(config) : std::nullopt;
}

CompressedLevel StoredImage::compressedLevel(uint32_t level, bool storeRaw) const {
    // One queue is shared by all images and created at the first call. Being static, it outlives
    // the returned CompressedLevel, which gets only a plain pointer to it.
    static const Ref<sys::WorkQueue> queue = sys::WorkQueue::serial("stored images");
    const std::optional<Compressor> codec = findCodec(storeRaw);
    if (!codec) {
        test::failDecoding("nothing can compress format %u with %u samples to footprint %u",
                           toUnderlying(layout_.pixelFormat), layout_.sampleCount,
                           toUnderlying(layout_.settings.footprint()));
    }
    const bool isInterchange = layout_.hardware.isInterchange();
    const uint32_t width = layout_.levelWidth(level), height = layout_.levelHeight(level);
    const std::optional<TileGrid> tiles = isInterchange ? std::nullopt : layout_.levelGrid(level);
    // For interchange, stride_ counts macroblocks, and slotBytes() turns it into bytes: 10 slots
    // of 1024 bytes make 10240.
    return {.codec = *codec,
            .width = width,
            .height = height,
            .addressing =
                isInterchange
                    ? MacroblockAddressing::interchange(*codec, width, height, stride_ * codec->slotBytes()).value()
                : tiles ? MacroblockAddressing::tiled(*codec, width, height, *tiles)
                        : MacroblockAddressing::twiddled(*codec, width, height),
            .partialMacroblockAccessQueue = queue.get()};
}

// Copies an area of a compressed level. The macroblocks at its corners are requested whole, even
// if the area covers only part of them. The area must not be empty, which access() has ensured.
void StoredImage::accessCompressed(CopyDirection direction, GpuMemory memory, uint32_t level, uint32_t slice, Rect area,
                                   uint8_t* rows, bool storeRaw) const {
    const CompressedLevel stored = compressedLevel(level, storeRaw);
    const Compressor& codec = stored.codec;
    // Maps a pixel to its macroblock by integer division: with macroblocks of 16 x 16, pixel (20,
    // 5) lies in (1, 0).
    const auto placeOf = [&](uint32_t x, uint32_t y) {
        return stored.addressing.at(x / codec.macroblockWidth(), y / codec.macroblockHeight());
    };
    const bool writes = direction == CopyDirection::Write;
    const auto first = placeOf(area.x, area.y), last = placeOf(area.x + area.width - 1, area.y + area.height - 1);
    // Requests the span from the first macroblock's entry to the end of the last one's, then moves
    // the pointer back so that offsets count from the level's start. Pixels and headers both use
    // it, with their own offsets and entry sizes.
    const auto startOf = [&](GpuAddress start, uint64_t firstOffset, uint64_t lastOffset, uint64_t size) {
        return memory(start + firstOffset, lastOffset + size - firstOffset, writes).data() - firstOffset;
    };
    const CompressedImage image{
        startOf(pixelAddress(level, slice), first.dataSlotOffset(), last.dataSlotOffset(), codec.slotBytes()),
        startOf(headerAddress(level, slice), first.headerOffset(), last.headerOffset(), codec.headerBytes())};
    const size_t pitch = area.width * codec.bytesPerPixel();
    writes ? writeCompressedRegion2D(stored, image, area, rows, pitch)
           : readCompressedRegion2D(stored, image, area, rows, pitch);
}

}  // namespace ZQV
