/*
 * Translates decoded blits into the memory that they read and write, and replays them in order to
 * find conflicts. `checkOrder` builds a `BlitAccesses`, whose constructor maps the compression
 * headers of the live textures, then asks `of` for the accesses of each blit and hands them to a
 * `MemoryOrder`. `of` picks a reader by program, and the reader fills a `List`. Pixels are
 * compared as rectangles under an image name, and headers as rectangles under their start address,
 * so a blit through a compressed texture and a kernel that works on its headers meet under the
 * same name.
 */
#include "tests/support/blit_accesses.h"

#include "bindings/zqvs_user_argument_table.h"
#include "blit/operations/zqvs_blit_back_end.h"
#include "compiler/keys/zqvs_driver_keys.h"
#include "platform/system/log.h"
#include "platform/travik/device.h"
#include "tests/support/stored_image.h"

namespace ZQV {
namespace {

using test::MemoryAccess;

GpuAddress addressIn(const TextureWords& words) {
    return SurfaceWords::kAddress.get(words[1]) << SurfaceWords::kAddressShift;
}

// The level field counts only if both flags are set. Otherwise the descriptor is taken to show
// level 0.
uint32_t levelOf(const TextureWords& words) {
    const bool hasLevels = SurfaceWords::kHasLevels.get(words[0]) != 0 && SurfaceWords::kExtended.get(words[1]) != 0;
    return hasLevels ? static_cast<uint32_t>(SurfaceWords::kFirstLevel.get(words[2])) : 0;
}

/// The size of level 0 of an image. `words` is its descriptor for writing if `written` is set, else that for reading.
BlockSize extentOf(const TextureWords& words, bool written) {
    using Write = PBEStateEncoderGen9::StateFields;
    // The descriptors store sizes less one, so a field of 255 stands for 256 pixels. The two kinds
    // of descriptor keep the size in different fields, which is why the caller must say which kind
    // it has.
    const uint64_t width = written ? Write::kWidth.get(words[0]) : ImageReadState::kWidth.get(words[0]);
    const uint64_t height = written ? Write::kHeight.get(words[0]) : ImageReadState::kHeight.get(words[0]);
    return {static_cast<uint32_t>(width) + 1, static_cast<uint32_t>(height) + 1};
}

/// The address of level 0 in a depth slice. A sparse image has none, so this only tells its slices apart.
GpuAddress sliceAddressIn(const TextureWords& words, uint32_t z, bool written) {
    if (z == 0 || SurfaceWords::kSparse.get(words[0])) {
        return addressIn(words) + z;
    }
    return (written ? StoredImage::writtenThrough(words) : StoredImage::readThrough(words)).pixelAddress(0, z);
}

/// Identifies a level of an image, also by its size, as textures of different sizes can share memory.
uint64_t nameOf(GpuAddress address, const TextureWords& words, BlockSize extent) {
    // The size goes into the bits from 44 up, and the level is added to the address. Shifting the
    // height by 6 keeps swapped sizes apart: 256 x 128 gives 256 ^ 8192 = 8448, but 128 x 256
    // gives 128 ^ 16384 = 16512. The result is only a name and must not be used as an address.
    return (address + levelOf(words)) ^ uint64_t { extent.width ^ extent.height << 6 } << 44;
}

}  // namespace

// Collects the accesses of one blit. It refers to its owner for the compression headers, so the
// owner must outlive it.
class BlitAccesses::List {
public:
    List(const BlitAccesses& owner, bool withPlainMemory) : owner_(owner), withPlainMemory_(withPlainMemory) {}

    void addBytes(GpuAddress address, uint64_t length, bool writes) {
        // Accesses to plain memory pass through here, so this one test leaves them out on request.
        // Images and headers are appended directly and stay in. A null address or an empty range
        // adds nothing.
        if (withPlainMemory_ && address != 0 && length != 0) {
            accesses.push_back({.range = {address, length}, .writes = writes});
        }
    }
    /// Adds what the blit writes and reads, but not the pattern of a fill, which no other blit accesses.
    void addPlain(const PlainBlit& blit) {
        addBytes(blit.to.start, blit.to.length, true);
        if (!blit.filled) {
            addBytes(blit.from.start, blit.from.length, false);
        }
    }
    void addRows(GpuAddress address, uint64_t bytesPerRow, uint32_t width, uint32_t height, uint32_t elementBytes,
                 bool writes) {
        // The last row ends with its last element, not with the full stride. Three rows of 10
        // four-byte elements, 256 bytes apart, cover 2 * 256 + 40 = 552 bytes. The height must be
        // at least 1, because height - 1 is unsigned.
        addBytes(address, (height - 1) * bytesPerRow + uint64_t{width} * elementBytes, writes);
    }

    // Adds one access for the pixels and, if the image is compressed, a second for its headers.
    // The flag `writes` also selects how the descriptor is read, so it must match the kind of
    // descriptor in `image`.
    void addImage(const Image& image, bool writes) {
        const BlockSize extent = extentOf(image.words, writes);
        MemoryAccess texels{.writes = writes};
        texels.texels = {nameOf(sliceAddressIn(image.words, image.z, writes), image.words, extent), image.x, image.y,
                         image.x + image.width, image.y + image.height};
        if (const Headers* headers = owner_.headersOf(image.words, extent, image.z)) {
            // Macroblocks are read and written as a whole.
            const BlockSize side = headers->macroblock;
            // With macroblocks 16 pixels wide, columns 5 to 20 grow to 0 to 32. Two blits to
            // different pixels of one macroblock therefore overlap.
            MemoryAccess::Texels& area = texels.texels;
            area = {area.image, alignDown(area.left, side.width), alignDown(area.top, side.height),
                    alignUp(area.right, side.width), alignUp(area.bottom, side.height)};
            // The pixels are stored first, under the image's name. The same rectangle is then
            // renamed to the start of the headers and given their range, which matches what
            // `addHeaders` records, and the last line stores it.
            accesses.push_back(texels);
            area.image = headers->range.start;
            texels.range = headers->range;
        }
        accesses.push_back(texels);
    }

    /// Adds the writes of a fill. If `image` shows compression headers, each of its pixels stands for a macroblock.
    void addFilled(const Image& image) {
        // The lookup by address decides between the two cases. If headers start there, the
        // rectangle counts macroblocks and `addHeaders` scales it to pixels. Otherwise nothing has
        // been added yet, and the rectangle is an ordinary pixel area.
        if (!addHeaders(sliceAddressIn(image.words, image.z, true), {image.x, image.y, image.width, image.height})) {
            addImage(image, true);
        }
    }

    void addHeaderKernel(const DecodedBlit& blit) {
        // Converts the grid from threads to headers. A grid 64 threads wide covers 16 headers if
        // macroblocks are wide, else 64. Unknown headers count as not wide, but then `addHeaders`
        // adds nothing anyway.
        const auto size = [&](GpuAddress address) {
            const Headers* headers = owner_.headersAt(address);
            return BlockSize{blit.grid[0] / (headers && headers->isWide ? 4 : 1), blit.grid[1]};
        };
        // The key tells which record the kernel was given, so it must be tested before the record
        // is read.
        if (blit.key == FastClearWord::kHeaderCopy) {
            const auto move = blit.recordAt<SparseMetadataMoveRecord>(0);
            // The size comes from the destination's headers and serves for the source too, as the
            // copy moves equally many headers on both sides.
            const auto [width, height] = size(blit.buffer(1));
            addHeaders(blit.buffer(1), {move.destinationStart.width, move.destinationStart.height, width, height});
            addHeaders(blit.buffer(2), {move.sourceStart.width, move.sourceStart.height, width, height}, false);
        } else {
            // This kernel only writes headers. Another program clears the texels later.
            const auto clear = blit.recordAt<FastClearArguments>(0);
            const auto [width, height] = size(blit.buffer(1));
            addHeaders(blit.buffer(1), {clear.originX, clear.originY, width, height});
        }
    }

    /// Returns false if no texture has compression headers at `address`.
    bool addHeaders(GpuAddress address, const Rect& macroblocks, bool writes = true) {
        const Headers* headers = owner_.headersAt(address);
        if (headers) {
            const auto [x, y, width, height] = macroblocks;
            const BlockSize side = headers->macroblock;
            // The rectangle is scaled to pixels so that it can be compared with those from
            // `addImage`. Macroblocks 2 to 5 with sides of 16 pixels become pixels 32 to 80.
            accesses.push_back({.range = headers->range,
                                .writes = writes,
                                .texels = {address, x * side.width, y * side.height, (x + width) * side.width,
                                           (y + height) * side.height}});
        }
        return headers != nullptr;
    }

    std::vector<MemoryAccess> accesses;

private:
    const BlitAccesses& owner_;
    const bool withPlainMemory_;
};

// Takes a snapshot: textures created later are not found. The headers are gathered for all
// textures first and trimmed afterwards.
BlitAccesses::BlitAccesses(const ZQVDeviceBase& device) {
    for (const Ref<NYQResource>& resource : device.deviceRef().memoryInfo().liveResources()) {
        // The cast below holds only for textures, so the kind must be tested before it.
        if (resource->res().kind != TravikResourceKind::Texture || resource->res().parent) {
            continue;
        }
        const Texture& texture = ZQVQ7TFamilyTexture::implOf(static_cast<const NYQTexture&>(*resource));
        // Testing for metadata in the loop condition keeps the body, which dereferences
        // `texture.metadata`, from running for an uncompressed texture.
        for (uint32_t plane = 0; plane < texture.planeCount() && texture.hasMetadata(); ++plane) {
            for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
                for (uint32_t level = 0; level < texture.compressedLevelCount; ++level) {
                    for (uint32_t z = 0; z < texture.levelDepth(level); ++z) {
                        // The key holds the address of the headers of level 0 and depth 0,
                        // whatever the level, because `headersOf` gets that address from a
                        // descriptor together with a separate level and slice.
                        const HeaderImage image{texture.getMetadataGPUAddress(slice, 0, 0, plane), level, z};
                        headers_.emplace(image, Headers{{texture.getMetadataGPUAddress(slice, level, z, plane),
                                                         levelByteSize(texture.metadata->plane(plane), level, 0)},
                                                        {texture.width, texture.height},
                                                        texture.getMacroblockDimensions(plane),
                                                        texture.hasLargeTiles()});
                    }
                }
            }
        }
    }
    // The computed range of a level's compression headers can reach into those of another level. Cut it off there.
    std::set<GpuAddress> starts;
    // All starts must be known before the first range is cut, since the next start can belong to
    // another level, slice or texture.
    for (const auto& [image, headers] : headers_) {
        starts.insert(headers.range.start);
    }
    for (auto& [image, headers] : headers_) {
        GPUVirtualAddressRange& range = headers.range;
        // `upper_bound` looks for a strictly higher start, so entries that share a start do not
        // cut each other to nothing. A range of 0x300 bytes at 0x1000 shrinks to 0x200 if the next
        // one starts at 0x1200.
        const auto next = starts.upper_bound(range.start);
        range.length = next == starts.end() ? range.length : std::min(range.length, *next - range.start);
    }
}

const BlitAccesses::Headers* BlitAccesses::headersOf(const TextureWords& words, BlockSize extent, uint32_t z) const {
    if (SurfaceWords::kHasMetadata.get(words[0]) == 0) {
        return nullptr;
    }
    const GpuAddress first = SurfaceWords::kSecondAddress.get(words[2]) << SurfaceWords::kAddressShift;
    // Textures that share memory can have headers in the same place, so compare the texture's size too.
    const auto [begin, end] = headers_.equal_range({first, levelOf(words), z});
    // Entries under one key differ at least in what texture they came from. If none has the right
    // size, the result is null, as for an uncompressed image.
    const auto found = std::find_if(begin, end, [&](const auto& entry) { return entry.second.extent == extent; });
    return found == end ? nullptr : &found->second;
}

const BlitAccesses::Headers* BlitAccesses::headersAt(GpuAddress address) const {
    // Searches linearly because the address can be that of any level or slice, while the map is
    // ordered by the address of level 0. If several entries start there, the first in map order is
    // returned.
    const auto found =
        std::ranges::find_if(headers_, [&](const auto& entry) { return entry.second.range.start == address; });
    return found == headers_.end() ? nullptr : &found->second;
}

std::vector<MemoryAccess> BlitAccesses::of(const DecodedBlit& blit, bool withPlainMemory) const {
    List list(*this, withPlainMemory);
    switch (blit.program) {
        case Program::BlitCompute: addKernel(list, blit); break;
        case Program::UberBlit: addShader(list, blit); break;
        case Program::BlitFastClear: list.addHeaderKernel(blit); break;
        default: break;
    }
    // A member of a local variable is not moved on return by itself, so the move is spelled out to
    // avoid a copy.
    return std::move(list.accesses);
}

void BlitAccesses::addKernel(List& list, const DecodedBlit& blit) const {
    using Key = BlitComputeKey;
    const auto arguments = blit.arguments<BlitComputeArgumentTable>();
    const auto driver = blit.driver<BlitComputeDriverTable>();
    const auto source = Key::kSource.get<Key::Source>(blit.key);
    const bool toBuffer = Key::kToBuffer.get(blit.key) != 0;
    // Without a texture, both sides are buffers and the blit is one-dimensional, which is the form
    // that `PlainBlit` accepts.
    if (Key::kHasTexture.get(blit.key) == 0) {
        return list.addPlain(PlainBlit(blit));
    }
    // A zero region extent means that the grid gives the size. Width and height are decided
    // separately.
    const uint32_t width = driver.regionExtent.x != 0 ? driver.regionExtent.x : blit.grid[0];
    const uint32_t height = driver.regionExtent.y != 0 ? driver.regionExtent.y : blit.grid[1];
    // The stride is stored in elements and widened before the multiplication. It describes
    // whichever side is a buffer.
    const uint64_t bytesPerRow = uint64_t{driver.elementsPerRow} * blit.elementBytes();
    if (toBuffer) {
        list.addRows(driver.destinationAddress, bytesPerRow, width, height, blit.elementBytes(), true);
    } else {
        const Image destination{arguments.destination,
                                driver.destinationSlice,
                                driver.destinationOrigin.x,
                                driver.destinationOrigin.y,
                                width,
                                height};
        source == Key::kFill ? list.addFilled(destination) : list.addImage(destination, true);
    }
    // A fill matches neither branch, so its pattern is not recorded as a read.
    if (source == Key::kTexture) {
        list.addImage(
            {arguments.source, driver.sourceSlice, driver.sourceOrigin.x, driver.sourceOrigin.y, width, height}, false);
    } else if (source == Key::kBuffer) {
        list.addRows(driver.sourceAddress, bytesPerRow, width, height, blit.elementBytes(), false);
    }
}

void BlitAccesses::addShader(List& list, const DecodedBlit& blit) const {
    using Slots = UberBlitSlots;
    const auto textures = test::readAt<std::array<TextureArgument, Slots::kTextures>>(
        blit.tables[toUnderlying(SectionType::Textures)], 0);
    const auto kind = static_cast<UberBlitKind>(blit.key);
    if (kind == UberBlitKind::ToBuffer) {
        // The same slot holds one of two record types, and this flag tells which. It must be read
        // before the slot is interpreted as a `TextureToBufferRecord`.
        if (blit.recordAt<BufferBlitRecord>(Slots::kRecord).sourceIsBuffer) {
            return list.addPlain(PlainBlit(blit));
        }
        const auto rows = blit.recordAt<TextureToBufferRecord>(Slots::kRecord);
        // Integer formats are read through their own texture slot. A 3D source uses the slot after
        // the one chosen here, so `sourceIs3D` is added to the index below.
        const uint32_t slot = isIntegerElement(_BlitTextureFormat(rows.formatCode)) ? Slots::kIntegerSourceTexture
                                                                                    : Slots::kSourceTexture;
        list.addRows(blit.buffer(Slots::kDestination), rows.bytesPerRow, blit.grid[0], blit.grid[1], rows.bytesPerTexel,
                     true);
        list.addImage({textures[slot + rows.sourceIs3D].readDescriptor, rows.sourceSlice, rows.sourceX, rows.sourceY,
                       blit.grid[0], blit.grid[1]},
                      false);
        return;
    }
    // These kinds report no accesses, so `checkOrder` finds no conflicts for them.
    if (kind == UberBlitKind::SparseMiptail || kind == UberBlitKind::IndirectCommands) {
        return;
    }
    const auto record = blit.recordAt<TextureBlitRecord>(Slots::kTextureRecord);
    const Image destination{textures[Slots::kDestinationTexture + record.destinationIs3D].writeDescriptor,
                            record.destinationSlice,
                            record.destinationX,
                            record.destinationY,
                            record.width,
                            record.height};
    // A fill is encoded as a buffer source with zero bytes per texel. It must not reach `addRows`,
    // which would treat its source as rows of pixels.
    const bool isFill = record.sourceIsBuffer && record.bytesPerTexel == 0;
    isFill ? list.addFilled(destination) : list.addImage(destination, true);
    if (!record.sourceIsBuffer) {
        list.addImage({textures[Slots::kSourceTexture + record.sourceIs3D].readDescriptor, record.sourceSlice,
                       record.sourceX, record.sourceY, record.width, record.height},
                      false);
    } else if (!isFill) {
        list.addRows(blit.buffer(Slots::kSource), record.bytesPerRow, record.width, record.height, record.bytesPerTexel,
                     false);
    }
}

void checkOrder(const ZQVDeviceBase& device, const DecodedBlits& blits, bool withPlainMemory) {
    // The headers are looked up among textures that are alive now, so the textures that the blits
    // use must not have been released yet.
    const BlitAccesses accesses(device);
    test::MemoryOrder order;
    // The data pointer identifies a command. Starting from null makes the first blit begin with a
    // barrier too, which changes nothing as no blit comes before it.
    const uint8_t* command = nullptr;
    for (size_t index = 0; index < blits.size(); ++index) {
        const DecodedBlit& blit = blits[index];
        // The kernel-mode driver runs commands one after the other, so a new command acts as a barrier.
        if (std::exchange(command, blit.command.bytes().data()) != blit.command.bytes().data() ||
            !blit.barriersBefore.empty()) {
            order.barrier();
        }
        // The index in the name lets a failure point to the blit's position in `blits`.
        order.launch(sys::format("blit %zu", index), accesses.of(blit, withPlainMemory));
    }
}

}  // namespace ZQV
