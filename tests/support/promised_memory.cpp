/*
 * Models blits, clears and resolves on the CPU and compares the outcome with GPU memory. The first
 * use of a buffer or texture level copies its live contents into `memories_` or `levels_`, and
 * later calls change only these copies. Texture calls convert pixels to boxes of whole elements,
 * find the level behind the views with levelOf(), and move tightly packed elements with take() and
 * put(). firstDifference() finally reads live memory again, first for levels, then for the memory
 * of buffers and linear textures.
 */
#include "tests/support/promised_memory.h"

#include "device/objects/zqva_tensor.h"
#include "platform/system/log.h"
#include "platform/travik/device.h"
#include "tests/support/blit_player.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqvs_plane_size.h"

namespace ZQV {
namespace {

const Texture& layoutBehind(const NYQTexture& texture) {
    return ZQVQ7TFamilyTexture::implOf(texture);
}

// The stencil option counts only if the format has a stencil plane. Otherwise the result is plane
// 0, whatever the options say.
uint32_t planeOf(const NYQTexture& texture, NYQBlitOptions options) {
    const bool hasStencil = layoutBehind(texture).format->hasStencilPlane();
    return hasStencil && (options & NYQBlitOptionStencilFromDepthStencil) != 0 ? 1 : 0;
}

/// Returns `size` with 1 for each dimension that the texture's type lacks.
NYQSize sizeOfType(const Texture& texture, NYQSize size) {
    const bool isFlat = !texture.hardware.is3D();
    const bool isLine = texture.hardware.dimension == TextureDimension::One;
    return {size.width, isLine ? 1 : size.height, isFlat ? 1 : size.depth};
}

NYQSize smaller(NYQSize a, NYQSize b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height), std::min(a.depth, b.depth)};
}

/// Pairs each plane that a texture copy writes with the plane that it reads.
std::vector<std::pair<uint32_t, uint32_t>> pairedPlanes(const Texture& to, const Texture& from) {
    const auto isStencilOf = [](const Texture& stencil, const Texture& combined) {
        return isStencilView(stencil.pixelFormat) && combined.format->hasStencilPlane();
    };
    // A stencil view has its data in plane 0, while the combined format keeps stencil in plane 1.
    // The pair is (written, read), so this writes plane 1 from plane 0.
    if (isStencilOf(from, to)) {
        return {{1, 0}};
    }
    if (isStencilOf(to, from)) {
        return {{0, 1}};
    }
    std::vector<std::pair<uint32_t, uint32_t>> planes;
    for (uint32_t plane = 0; plane < std::min(to.planeCount(), from.planeCount()); ++plane) {
        planes.emplace_back(plane, plane);
    }
    return planes;
}

}  // namespace

// The mapped range must reach at least `size` bytes from the address. The span refers to the live
// memory itself, so its bytes change when the GPU writes them.
std::span<uint8_t> PromisedMemory::liveBytes(GpuAddress address, uint64_t size) const {
    const std::optional<TravikMappedRange> range = device_.deviceRef().addressSpace().resolve(address);
    if (!range || range->size < size) {
        test::failDecoding("no memory lies behind 0x%lx", address);
    }
    return {range->bytes, size};
}

PromisedMemory::Bytes PromisedMemory::readLive(const Level& level, uint32_t z) const {
    const auto memory = [this](GpuAddress address, uint64_t size, bool) { return liveBytes(address, size); };
    return level.image.readAll(memory, level.level, z);
}

// Only the first call for a resource reads live memory, and only then does `length` matter. Later
// calls return the same copy with the changes made so far. The reference stays valid when other
// entries are added, because std::map doesn't move its elements.
PromisedMemory::Bytes& PromisedMemory::memoryOf(const NYQResource& resource, uint64_t length) {
    const auto [entry, isNew] = memories_.try_emplace(&resource);
    if (isNew) {
        const auto bytes = liveBytes(resource.res().hardwareAddress, length);
        entry->second.assign(bytes.begin(), bytes.end());
    }
    return entry->second;
}

// Translates a level of a view into one of the root texture, so that different views of the same
// texels share one expectation. Without this, a write through one view would be missing when
// another is read or compared.
PromisedMemory::Level& PromisedMemory::levelOf(const NYQTexture& texture, uint32_t plane, uint64_t slice,
                                               uint64_t level) {
    const NYQTexture* root = &texture;
    level += layoutBehind(texture).viewBaseLevel;
    for (; root->parentTexture(); root = root->parentTexture()) {
        // Slices add up along the chain: slice 1 of a view that starts at its parent's slice 2,
        // which itself starts at slice 4 of the root, is slice 7.
        slice += root->parentRelativeSlice();
        const bool showsStencil =
            isStencilView(root->pixelFormat()) && !isStencilView(root->parentTexture()->pixelFormat());
        // The plane changes to 1 where the chain passes from a stencil format to a parent with
        // another format. Further parents leave it as it is.
        plane = showsStencil ? 1 : plane;
        // A view that shows blocks as pixels has only level 0, whichever of its parent's levels that is.
        const bool showsBlocks = layoutBehind(*root).block != layoutBehind(*root->parentTexture()).block;
        // For other views, the level already counts from the root, because `viewBaseLevel` was
        // added above. For a view of blocks at relative level 2 of a parent whose base level is 1,
        // this adds 3.
        level += showsBlocks ? root->parentRelativeLevel() + layoutBehind(*root->parentTexture()).viewBaseLevel : 0;
    }
    if (layoutBehind(*root).hardware.isLinear()) {
        // A texture in a buffer may extend beyond the buffer's length, so copy the buffer's whole allocation.
        const NYQResource& lender = root->buffer() ? static_cast<const NYQResource&>(*root->buffer()) : *root;
        memoryOf(lender, lender.res().allocatedSize);
    }
    // The key holds the root, not the view. If the entry exists, try_emplace() keeps it, and the
    // loop below reads nothing, so expected changes aren't overwritten with live contents.
    const auto [entry, isNew] = levels_.try_emplace(
        Name{root, plane, static_cast<uint32_t>(slice), static_cast<uint32_t>(level)},
        Level{{layoutBehind(*root), static_cast<uint32_t>(slice), plane}, static_cast<uint32_t>(level), {}});
    Level& found = entry->second;
    for (uint32_t z = 0; isNew && z < found.image.depth(found.level); ++z) {
        found.slices.push_back(readLive(found, z));
    }
    return found;
}

/// Converts a region of one plane from pixels to whole blocks of size `block`.
PromisedMemory::Box PromisedMemory::boxOf(const Texture& texture, uint32_t plane, BlockSize block, NYQOrigin origin,
                                          NYQSize size) {
    // Origins are divided without rounding up, so they must lie on block boundaries, while sizes
    // cover partial blocks. With blocks of 4 x 4 and a plane at full scale, x = 8 and a width of
    // 10 give column 2 and 3 blocks. Depth is never divided.
    const PlaneScale scale(*texture.format, plane);
    size = sizeOfType(texture, size);
    return {scale.column(origin.x) / block.width,
            scale.row(origin.y) / block.height,
            origin.z,
            divideRoundingUp<uint64_t>(scale.width(size.width), block.width),
            divideRoundingUp<uint64_t>(scale.height(size.height), block.height),
            size.depth};
}

// Box and level size both count elements. Depth is checked against the slices that levelOf() has
// read.
void PromisedMemory::requireInside(const Level& level, const Box& box) {
    const BlockSize size = level.image.size(level.level);
    if (!rangeFits(box.x, box.width, size.width) || !rangeFits(box.y, box.height, size.height) ||
        !rangeFits(box.z, box.depth, level.slices.size())) {
        test::failDecoding("the call leaves a level: %lu x %lu x %lu at (%lu, %lu, %lu) of %u x %u x %zu", box.width,
                           box.height, box.depth, box.x, box.y, box.z, size.width, size.height, level.slices.size());
    }
}

// Returns the box's elements without gaps, row by row and then slice by slice. put() expects the
// same order, so elements can move between boxes of different shapes with equal counts.
PromisedMemory::Bytes PromisedMemory::take(const Level& level, const Box& box) {
    requireInside(level, box);
    const uint32_t elementBytes = level.image.elementBytes();
    // Widening before the multiplication keeps the pitch and the offsets below in 64 bits.
    const uint64_t pitch = uint64_t{level.image.size(level.level).width} * elementBytes;
    Bytes elements;
    for (uint64_t z = box.z; z < box.z + box.depth; ++z) {
        for (uint64_t y = box.y; y < box.y + box.height; ++y) {
            const uint8_t* row = &level.slices.at(z).at(y * pitch + box.x * elementBytes);
            elements.insert(elements.end(), row, row + box.width * elementBytes);
        }
    }
    return elements;
}

// The inverse of take(). `elements` must hold at least width * height * depth elements of the
// level's size, as only the box is checked.
void PromisedMemory::put(Level& level, const Box& box, const Bytes& elements) {
    requireInside(level, box);
    const uint32_t elementBytes = level.image.elementBytes();
    const uint64_t pitch = uint64_t{level.image.size(level.level).width} * elementBytes;
    auto from = elements.begin();
    for (uint64_t z = box.z; z < box.z + box.depth; ++z) {
        for (uint64_t y = box.y; y < box.y + box.height; ++y) {
            const auto end = from + static_cast<ptrdiff_t>(box.width * elementBytes);
            std::copy(from, end, &level.slices.at(z).at(y * pitch + box.x * elementBytes));
            from = end;
        }
    }
}

void PromisedMemory::copyFromBuffer(NYQBuffer* source, uint64_t sourceOffset, NYQBuffer* destination,
                                    uint64_t destinationOffset, uint64_t size) {
    // Copies the source's contents instead of referring to them. If both buffers are the same and
    // the ranges overlap, the copy still reads the old bytes.
    const Bytes from = contentsOf(*source);
    std::copy_n(from.begin() + static_cast<ptrdiff_t>(sourceOffset), size,
                contentsOf(*destination).begin() + static_cast<ptrdiff_t>(destinationOffset));
}

void PromisedMemory::copyFromBuffer(NYQBuffer* source, uint64_t offset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                                    NYQSize size, NYQTexture* destination, uint64_t slice, uint64_t level,
                                    NYQOrigin origin, NYQBlitOptions options) {
    const Texture& texture = layoutBehind(*destination);
    const uint32_t plane = planeOf(*destination, options);
    const Box box = boxOf(texture, 0, texture.block, origin, size);
    const Bytes& from = contentsOf(*source);
    // `from` stays valid although this call may add an entry to `memories_`, because map elements
    // keep their addresses.
    Level& to = levelOf(*destination, plane, slice, level);
    const uint64_t rowBytes = box.width * to.image.elementBytes();
    for (uint64_t z = 0; z < box.depth; ++z) {
        for (uint64_t y = 0; y < box.height; ++y) {
            // Rows here are rows of blocks. With 256 bytes per row and 1024 per image, row 2 of
            // slice 1 starts 1024 + 512 = 1536 bytes after `offset`.
            const auto row = from.begin() + static_cast<ptrdiff_t>(offset + z * bytesPerImage + y * bytesPerRow);
            // Writing one row at a time lets the buffer have padding after its rows and images,
            // which is skipped.
            put(to, {box.x, box.y + y, box.z + z, box.width, 1, 1}, Bytes(row, row + static_cast<ptrdiff_t>(rowBytes)));
        }
    }
}

void PromisedMemory::copyFromTexture(NYQTexture* source, uint64_t slice, uint64_t level, NYQOrigin origin, NYQSize size,
                                     NYQBuffer* destination, uint64_t offset, uint64_t bytesPerRow,
                                     uint64_t bytesPerImage, NYQBlitOptions options) {
    const Texture& texture = layoutBehind(*source);
    const Box box = boxOf(texture, 0, texture.block, origin, size);
    const Level& from = levelOf(*source, planeOf(*source, options), slice, level);
    Bytes& to = contentsOf(*destination);
    for (uint64_t z = 0; z < box.depth; ++z) {
        for (uint64_t y = 0; y < box.height; ++y) {
            const Bytes row = take(from, {box.x, box.y + y, box.z + z, box.width, 1, 1});
            // Only the copied elements change in the buffer. The expected bytes between its rows
            // keep their old values, so firstDifference() also finds a copy that writes into the
            // padding.
            std::ranges::copy(row, to.begin() + static_cast<ptrdiff_t>(offset + z * bytesPerImage + y * bytesPerRow));
        }
    }
}

void PromisedMemory::copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel,
                                     NYQOrigin sourceOrigin, NYQSize size, NYQTexture* destination, uint64_t slice,
                                     uint64_t level, NYQOrigin origin, NYQBlitOptions) {
    const Texture &to = layoutBehind(*destination), &from = layoutBehind(*source);
    // Dimensions that the source's type lacks count as 1. boxOf() does the same for the
    // destination's type below.
    size = sizeOfType(from, size);
    for (const auto& [toPlane, fromPlane] : pairedPlanes(to, from)) {
        // `size` and both origins count pixels of the destination's format.
        Box written = boxOf(to, toPlane, to.block, origin, size);
        // The source is divided by the destination's block size too. For a copy into a format with
        // 4 x 4 blocks, a size of 16 x 16 reads 4 x 4 elements, each of which becomes one block.
        Box read = boxOf(from, fromPlane, to.block, sourceOrigin, size);
        // Planes with different scales, or textures of different types, can give boxes of
        // different sizes. Both get the smaller one, so take() returns exactly as many elements as
        // put() consumes.
        written.width = read.width = std::min(written.width, read.width);
        written.height = read.height = std::min(written.height, read.height);
        written.depth = read.depth = std::min(written.depth, read.depth);
        // A texture buffer has a single row, which holds the copied rows one after the other.
        const uint64_t count = read.width * read.height * read.depth;
        // A region of 8 x 3 elements becomes one row of 24. Only the side that is a texture buffer
        // changes its shape, which works because take() and put() use the same element order.
        read = from.isTextureBuffer() ? Box{read.x, 0, 0, count, 1, 1} : read;
        written = to.isTextureBuffer() ? Box{written.x, 0, 0, count, 1, 1} : written;
        // The elements are a separate copy, so regions that overlap in the same level are read
        // completely before any of them is written.
        const Bytes elements = take(levelOf(*source, fromPlane, sourceSlice, sourceLevel), read);
        put(levelOf(*destination, toPlane, slice, level), written, elements);
    }
}

void PromisedMemory::copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel,
                                     NYQTexture* destination, uint64_t slice, uint64_t level, uint64_t sliceCount,
                                     uint64_t levelCount) {
    struct Copy {
        Level* to;
        Box box;
        Bytes elements;
    };
    // All levels are read before the first one is written. Otherwise, a copy between slices or
    // levels of the same texture could read elements that it has just replaced.
    std::vector<Copy> copies;
    for (const auto& [toPlane, fromPlane] : pairedPlanes(layoutBehind(*destination), layoutBehind(*source))) {
        for (uint64_t s = 0; s < sliceCount; ++s) {
            for (uint64_t l = 0; l < levelCount; ++l) {
                // The references, and the pointers kept in `copies`, survive further calls of
                // levelOf(), since std::map doesn't move its elements.
                const Level& from = levelOf(*source, fromPlane, sourceSlice + s, sourceLevel + l);
                Level& to = levelOf(*destination, toPlane, slice + s, level + l);
                const auto sizeOf = [](const Level& one, const NYQTexture& texture, uint64_t index) {
                    const Texture& layout = layoutBehind(texture);
                    const BlockSize size = one.image.size(one.level);
                    // Width and height come from the stored image and so count elements, while
                    // depth comes from the layout. levelDepth() gets the level with the view's
                    // base added, as `index` counts from the view's first level.
                    return NYQSize{size.width, size.height, layout.levelDepth(layout.viewBaseLevel + uint32_t(index))};
                };
                // Source and destination may differ in size, so only the part that fits both is
                // copied, from the origin.
                const auto [width, height, depth] =
                    smaller(sizeOf(to, *destination, level + l), sizeOf(from, *source, sourceLevel + l));
                const Box box{0, 0, 0, width, height, depth};
                copies.push_back({&to, box, take(from, box)});
            }
        }
    }
    for (const auto& [to, box, elements] : copies) {
        put(*to, box, elements);
    }
}

void PromisedMemory::copyFromTensor(NYQTensor* source, const NYQTensorSlice& sourceSlice, NYQTensor* destination,
                                    const NYQTensorSlice& destinationSlice) {
    // A tensor made from a buffer uses that one, and others have an internal buffer. Either way
    // the expectation is stored under the buffer, so tensors that share one also share its
    // expected bytes.
    const auto storageOf = [](NYQTensor& tensor) -> const NYQBuffer& {
        return tensor.buffer() ? *tensor.buffer() : *tensor.internalNYQBuffer();
    };
    const auto layoutOf = [](NYQTensor& tensor) -> const Tensor& {
        return static_cast<const ZQVQ7TFamilyTensor&>(tensor).impl();
    };
    // Splits the running element number into coordinates, dimension 0 first. With dimensions 4 x
    // 3, strides 1 and 8, and no origin or offset, element 6 has coordinates 6 % 4 = 2 and 6 / 4 =
    // 1. Its index is 2 + 8 = 10, which is bit 40 for elements of 4 bits.
    const auto bitOf = [&](NYQTensor& tensor, const NYQTensorSlice& slice, uint64_t element) {
        const Tensor& layout = layoutOf(tensor);
        uint64_t index = layout.offset;
        for (size_t i = 0; i < slice.dimensions.rank(); element /= slice.dimensions[i++]) {
            index += (slice.origin[i] + element % slice.dimensions[i]) * layout.strides[i];
        }
        return index * layout.bitsPerElement();
    };
    uint64_t count = 1;
    for (const uint64_t extent : sourceSlice.dimensions.extents()) {
        count *= extent;
    }
    // This is a copy, so that overlapping slices of one buffer are read with their old contents.
    const Bytes from = contentsOf(storageOf(*source));
    Bytes& to = contentsOf(storageOf(*destination));
    const unsigned bits = layoutOf(*source).bitsPerElement();
    for (uint64_t element = 0; element < count; ++element) {
        const uint64_t read = bitOf(*source, sourceSlice, element);
        const uint64_t written = bitOf(*destination, destinationSlice, element);
        // A tensor's rows begin at whole bytes, so the copy may overwrite all bits of a row's last byte.
        const uint64_t row = sourceSlice.dimensions[0];
        // With 4 bits and rows of 5 elements, the row's last element starts at bit 16. It has byte
        // 2 to itself, so the whole byte is copied.
        if (bits < 8 && element % row == row - 1 && written % 8 == 0) {
            to.at(written / 8) = from.at(read / 8);
        } else if (bits < 8) {
            // Shifts first, then masks. An element of 4 bits at bit 12 is the upper half of byte
            // 1, so the byte is shifted right by 4.
            const auto value = static_cast<uint8_t>(from.at(read / 8) >> read % 8 & lowBits(bits));
            uint8_t& byte = to.at(written / 8);
            // Clears just the element's bits before setting them, because neighbours in the same
            // byte must keep their values.
            byte = static_cast<uint8_t>((byte & ~(lowBits(bits) << written % 8)) | value << written % 8);
        } else {
            std::copy_n(&from.at(read / 8), bits / 8, &to.at(written / 8));
        }
    }
}

void PromisedMemory::fillBuffer(NYQBuffer* buffer, NYQRange range, uint8_t value) {
    std::fill_n(contentsOf(*buffer).begin() + static_cast<ptrdiff_t>(range.location), range.length, value);
}

void PromisedMemory::fillBufferWithPattern4(NYQBuffer* buffer, NYQRange range, uint32_t pattern) {
    Bytes& bytes = contentsOf(*buffer);
    for (uint64_t i = 0; i < range.length; ++i) {
        // The lowest byte comes first, and the pattern starts at the range's beginning, not the
        // buffer's. 0x11223344 gives 44 33 22 11, and a length that isn't a multiple of 4 cuts off
        // the last repetition.
        bytes.at(range.location + i) = static_cast<uint8_t>(pattern >> 8 * (i % 4));
    }
}

void PromisedMemory::fillTexture(NYQTexture* object, uint64_t level, uint64_t slice, const NYQRegion& region,
                                 const void* bytes, uint64_t length) {
    const Texture& texture = layoutBehind(*object);
    const Box box = boxOf(texture, 0, texture.block, region.origin, region.size);
    Level& to = levelOf(*object, 0, slice, level);
    // An element holds all samples of a pixel, so the value must start again at each sample.
    const uint32_t sampleBytes = to.image.elementBytes() / to.image.sampleCount();
    Bytes elements(box.width * box.height * box.depth * to.image.elementBytes());
    for (size_t i = 0; i < elements.size(); ++i) {
        // If the value is shorter than a sample, it repeats within it: 2 bytes fill a sample of 4
        // as 0, 1, 0, 1. Bytes beyond the sample's size are ignored. `length` must not be 0, as it
        // is a divisor.
        elements[i] = static_cast<const uint8_t*>(bytes)[i % sampleBytes % length];
    }
    put(to, box, elements);
}

void PromisedMemory::generateMipmapsForTexture(NYQTexture* object) {
    const Texture& texture = layoutBehind(*object);
    for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
        // Each level is calculated from the expected contents of the one before, so the order must
        // go from large to small. Earlier expected changes to level 0 therefore reach all smaller
        // levels.
        for (uint32_t level = 1; level < texture.viewLevelCount; ++level) {
            const Level& larger = levelOf(*object, 0, slice, level - 1);
            Level& smaller = levelOf(*object, 0, slice, level);
            const uint32_t depth = smaller.image.depth(smaller.level), fromDepth = larger.image.depth(larger.level);
            for (uint32_t z = 0; z < depth; ++z) {
                // Picks two depth slices of the larger level for each slice of the smaller one.
                // Their texels are averaged together.
                const auto [first, second] = nearestTexels(z, depth, fromDepth);
                smaller.slices[z] = meanOfTexels(std::array{larger.slices[first], larger.slices[second]},
                                                 larger.image.size(larger.level), smaller.image.size(smaller.level),
                                                 smaller.image.elementBytes());
            }
        }
    }
}

void PromisedMemory::invalidateCompressedTexture(NYQTexture* object, uint64_t slice, uint64_t level) {
    for (uint32_t plane = 0; plane < layoutBehind(*object).planeCount(); ++plane) {
        Level& cleared = levelOf(*object, plane, slice, level);
        for (Bytes& image : cleared.slices) {
            // Only levels that are stored compressed become zero. Others keep their contents, but
            // levelOf() has registered them, so firstDifference() checks that they didn't change.
            if (cleared.image.isCompressed(cleared.level)) {
                std::ranges::fill(image, 0);
            }
        }
    }
}

void PromisedMemory::invalidateCompressedTexture(NYQTexture* object) {
    const Texture& texture = layoutBehind(*object);
    for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
        for (uint32_t level = 0; level < texture.viewLevelCount; ++level) {
            invalidateCompressedTexture(object, slice, level);
        }
    }
}

void PromisedMemory::clear(const PassImage& image, BlockSize pass, std::span<const uint8_t> sample) {
    Level& level = levelOf(*image.texture, image.plane, image.slice, image.level);
    Bytes elements(size_t{pass.width} * pass.height * level.image.elementBytes());
    for (size_t i = 0; i < elements.size(); ++i) {
        // Repeats the sample's bytes through all samples of all pixels. With 4 samples of 4 bytes,
        // each element of 16 bytes gets the value 4 times. `sample` must not be empty, and its
        // size should divide the element's.
        elements[i] = sample[i % sample.size()];
    }
    put(level, {0, 0, image.z, pass.width, pass.height, 1}, elements);
}

void PromisedMemory::resolve(const PassImage& from, const PassImage& to, BlockSize pass) {
    const Level& samples = levelOf(*from.texture, from.plane, from.slice, from.level);
    const Bytes pixels = take(samples, {0, 0, from.z, pass.width, pass.height, 1});
    Level& target = levelOf(*to.texture, to.plane, to.slice, to.level);
    Bytes first;
    for (size_t i = 0; i < pixels.size(); i += samples.image.elementBytes()) {
        // The source's element holds all samples of a pixel, and the target's only one. With 16
        // and 4 bytes, this takes bytes 0 to 3, then 16 to 19, and so on.
        first.insert(first.end(), &pixels[i], &pixels[i] + target.image.elementBytes());
    }
    put(target, {0, 0, to.z, pass.width, pass.height, 1}, first);
}

void PromisedMemory::expectUnchanged(NYQTexture& object) {
    const Texture& texture = layoutBehind(object);
    for (uint32_t plane = 0; plane < texture.planeCount(); ++plane) {
        for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
            for (uint32_t level = 0; level < texture.viewLevelCount; ++level) {
                // Called for its side effect: it records the live contents if the level is new. A
                // level that earlier calls have changed keeps its expected contents.
                levelOf(object, plane, slice, level);
            }
        }
    }
}

// Levels are stored under the root of a chain of views, so a view itself isn't found here. A
// buffer is also found through a texture that lies in it.
bool PromisedMemory::expects(const NYQResource* resource) const {
    return std::ranges::any_of(memories_, [&](const auto& entry) { return entry.first == resource; }) ||
           std::ranges::any_of(levels_, [&](const auto& entry) {
               const NYQTexture* texture = std::get<0>(entry.first);
               return texture == resource || texture->buffer() == resource;
           });
}

// Checks texture levels first and whole memories second. An equal level of a linear texture is
// also written into the expected memory around it, so the second check then covers the bytes
// between rows without reporting the texels. The result is empty if nothing differs.
std::string PromisedMemory::firstDifference() {
    const auto compare = [](const Bytes& expected, std::span<const uint8_t> found, uint64_t rowBytes,
                            const std::string& where) -> std::string {
        const auto [wanted, got] = std::ranges::mismatch(expected, found);
        if (wanted == expected.end()) {
            return {};
        }
        const auto offset = static_cast<uint64_t>(wanted - expected.begin());
        uint64_t count = 0;
        for (size_t i = 0; i < expected.size(); ++i) {
            count += expected[i] != found[i];
        }
        // The found byte is printed before the expected one. With 256 bytes per row, offset 300 is
        // byte 44 of row 1.
        return sys::format("%lu of %zu bytes of %s differ, first byte %lu of row %lu: 0x%02x, not 0x%02x", count,
                           expected.size(), where.c_str(), offset % rowBytes, offset / rowBytes, *got, *wanted);
    };
    for (const auto& [name, level] : levels_) {
        const auto& [texture, plane, slice, index] = name;
        // Discarded levels are skipped, so any contents are accepted for them.
        for (uint32_t z = 0; z < level.slices.size() && !level.isDiscarded; ++z) {
            const std::string where = sys::format("plane %u, slice %u, level %u, depth %u of a texture of format %u",
                                                  plane, slice, index, z, toUnderlying(texture->pixelFormat()));
            const std::string difference =
                compare(level.slices[z], readLive(level, z),
                        uint64_t{level.image.size(level.level).width} * level.image.elementBytes(), where);
            if (!difference.empty()) {
                return difference;
            }
            const NYQResource* lender =
                texture->buffer() ? static_cast<const NYQResource*>(texture->buffer()) : texture;
            // Only linear textures have an entry here, made by levelOf() for the texture itself or
            // for the buffer that it lies in.
            if (const auto around = memories_.find(lender); around != memories_.end()) {
                const auto expected = [&](GpuAddress address, uint64_t size, bool) {
                    // Turns the GPU address into an offset in the expected copy, so that
                    // writeAll() changes this copy and not live memory.
                    const uint64_t offset = address - lender->res().hardwareAddress;
                    if (!rangeFits(offset, size, around->second.size())) {
                        test::failDecoding("%s, %lu bytes at %lu, leaves its memory of %zu", where.c_str(), size,
                                           offset, around->second.size());
                    }
                    return std::span(around->second).subspan(offset, size);
                };
                level.image.writeAll(expected, level.level, z, level.slices[z]);
            }
        }
    }
    for (const auto& [resource, bytes] : memories_) {
        // A buffer has no rows. The huge row size makes the message give the plain offset, in row
        // 0.
        const std::string difference = compare(bytes, liveBytes(resource->res().hardwareAddress, bytes.size()),
                                               UINT64_MAX, "a buffer, or of what lies around rows");
        if (!difference.empty()) {
            return difference;
        }
    }
    return {};
}

}  // namespace ZQV
