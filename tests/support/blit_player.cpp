/*
 * Carries out decoded blits on the CPU, in the memory that their GPU addresses name, and fails the
 * decoding when a blit's arguments contradict each other or the images they point at. The
 * constructor lists the live resources that own memory. For one blit, `Run` picks a routine by
 * program and key, rebuilds images from descriptors, moves elements as tightly packed byte vectors
 * and writes them back. Pixels, compression headers and buffer contents pass through `touch`,
 * which checks bounds and notes the resources written. Routines check arguments before they write,
 * since an argument that disagrees with a descriptor would otherwise only show as wrong pixels.
 */
#include "tests/support/blit_player.h"

#include "bindings/zqvs_user_argument_table.h"
#include "compiler/keys/zqvs_driver_keys.h"
#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "platform/travik/device.h"
#include "texture/zqva_family_texture.h"

#include <nyxel/render_pass.h>

namespace ZQV {
namespace {

using test::failDecoding;
using Bytes = StoredImage::Bytes;

// Linear memory in which row y begins at `address + y * bytesPerRow`. It has no size of its own:
// the reader or writer says how much of each row is used, so rows may have padding.
struct PlainRows {
    GpuAddress address;
    uint64_t bytesPerRow;
};

/// An image and a position in it, as a blit's source or destination.
struct PlayedSide {
    // Also chooses the mipmap level, as `read` and `write` of `Run` take it from `image.level()`.
    StoredImage image;
    // The slice within `image` that is handed to its reads and writes, beside the level.
    uint32_t slice;
    uint32_t x = 0;
    uint32_t y = 0;
};

// Puts `count` copies of `value` side by side. Callers use it to spread a sample over a pixel or a
// pixel over an area. A count of zero gives no bytes.
Bytes repeated(std::span<const uint8_t> value, size_t count) {
    Bytes bytes;
    bytes.reserve(count * value.size());
    for (size_t i = 0; i < count; ++i) {
        bytes.insert(bytes.end(), value.begin(), value.end());
    }
    return bytes;
}

// The sRGB transfer function for a component from 0 to 1: a straight line near black, a power
// curve above. For example, 0.5 becomes about 0.735. Alpha must not go through it.
double encodeSRGB(double linear) {
    return linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055;
}

/// Returns a cleared pixel's bytes in `target`. If samples are resolved into it, sRGB values in tiles become linear.
Bytes clearedElement(const DecodedTiles& tiles, uint32_t slot, const StoredImage& target) {
    constexpr uint32_t kAlphaFirst = 6;
    const TextureFormat& format = *target.layout().format;
    // Slots from `kMaxDrawBuffers` on are resolve targets. They share the clear value and draw
    // buffer of their colour attachment, hence the remainder, but have target words of their own,
    // which are read with the full slot below.
    const ZQKDrawBuffer drawBuffer = tiles.drawBuffers[slot % kMaxDrawBuffers];
    const auto [red, green, blue, alpha] =
        clearColorOf(tiles.clearValues[slot % kMaxDrawBuffers], format.drawBufferFormat);
    // A packed draw buffer gets its clear colour as one 32-bit word for each sample, so the sRGB
    // encoding, the swizzles and the size check below don't apply to it.
    if (drawBuffer.packed) {
        std::array<uint8_t, 16> bytes{};
        NYQPackColor(NYQPixelFormat::RGB10_A2UI, NYQClearColor{red, green, blue, alpha}, bytes);
        return repeated(std::span(bytes).first(sizeof(uint32_t)), target.sampleCount());
    }
    using Target = PBEStateEncoderGen9::StateFields;
    std::array shown{red, green, blue, alpha};
    const bool isResolved = slot >= kMaxDrawBuffers;
    // Counts how often to encode, from zero to two times: once if the draw buffer corrects gamma
    // and the samples are not resolved, and once more if the target's own words ask for a transfer
    // function.
    for (uint32_t left =
             (drawBuffer.gammaCorrection && !isResolved) + (Target::kTransfer.get(tiles.targets[slot][1]) != 0);
         left != 0; --left) {
        // Stops before the fourth value, so that alpha stays linear.
        std::transform(shown.begin(), shown.begin() + 3, shown.begin(), encodeSRGB);
    }
    // Only the first value is replaced. The swizzles below still decide where it lands in memory.
    if (drawBuffer.preEmitSwizzle == kAlphaFirst) {
        shown[0] = alpha;
    }
    // Components that the format lacks keep these defaults: 0 for colours and 1 for alpha.
    std::array stored{0.0, 0.0, 0.0, 1.0};
    // Undoes two swizzles in turn. The target's words hold two bits for each stored component,
    // which name the value to take: a field of 0xE4 gives 0, 1, 2, 3, while 0xC6 gives 2, 1, 0, 3
    // and so swaps red and blue. The format's write swizzle then tells which channel that
    // component stands for.
    for (size_t i = 0; i < format.componentCount; ++i) {
        const size_t from = Target::kSwizzle.get(tiles.targets[slot][0]) >> 2 * i & 3;
        const Channel selector = selectChannel(format.writeSwizzle, Channel(size_t(Channel::R) + i));
        // Subtracting `Channel::R` makes an index from 0 to 3, so the selector must be one of the
        // four colour channels, with consecutive values.
        stored[size_t(selector) - size_t(Channel::R)] = shown[from];
    }
    std::array<uint8_t, 16> bytes{};
    const size_t size =
        NYQPackColor(target.pixelFormat(), NYQClearColor{stored[0], stored[1], stored[2], stored[3]}, bytes);
    // The packed size is that of one sample, whereas an element holds all samples of a pixel. A
    // mismatch means that the packed bytes can't be laid out as this image's elements.
    if (size * target.sampleCount() != target.elementBytes()) {
        failDecoding("a clear cannot be packed for format %u", toUnderlying(target.pixelFormat()));
    }
    return repeated(std::span(bytes).first(size), target.sampleCount());
}

// Players of filtered blits work out means of neighbouring texels, which match the program's
// output only if the sampler filters linearly both when it shrinks and when it enlarges.
void requireFilter(uint64_t sampler) {
    using Fields = SamplerStateEncoderGen4::SamplerStateFields;
    constexpr auto kLinear = toUnderlying(NYQSamplerMinMagFilter::Linear);
    if (Fields::kMinFilter.get(sampler) != kLinear || Fields::kMagFilter.get(sampler) != kLinear) {
        failDecoding("a smaller level is made of single texels");
    }
}

/// The distance in bytes between the pixels of two layers, and that between their compression headers.
std::array<uint64_t, 2> layerStridesOf(const DepthStencilSurfaceWords& surface) {
    using Words = DepthStencilSurfaceWords;
    constexpr uint64_t kSmallUnit = 128, kLargeUnit = 16 * KiB;
    // The fields hold a number of units less one. A pixel stride field of 3 means 4 * 128 = 512
    // bytes in small units, or 64 KiB in large ones. The flag for large units concerns the pixels
    // only, as headers are always counted in small ones.
    const uint64_t unit = Words::kLargeUnits.get(surface.layerStride) != 0 ? kLargeUnit : kSmallUnit;
    return {(Words::kLayerUnits.get(surface.layerStride) + 1) * unit,
            (Words::kMetadataLayerUnits.get(surface.metadataLayerStride) + 1) * kSmallUnit};
}

}  // namespace

// Returns the two source texels on either side of a scaled texel's centre, along one axis. Halving
// 8 texels to 4, index 1 gives (3 * 8 - 4) / 8 = 2, so texels 2 and 3. From 5 to 2, index 1 gives
// 13 / 4 = 3, so texels 3 and 4. Both extents must be at least 1.
std::array<uint32_t, 2> nearestTexels(uint32_t index, uint32_t to, uint32_t from) {
    // The distance from source texel 0's centre to the scaled texel's centre, in 1 / (2 * `to`) of a source texel.
    const int64_t centre = int64_t{2 * index + 1} * from - to;
    // Integer division rounds towards zero, so a negative distance would wrongly give texel 0 as
    // the first. Enlarging 2 texels to 4, index 0 has a distance of -2 and lies between texels -1
    // and 0.
    const int64_t first = centre < 0 ? -1 : centre / (2 * int64_t{to});
    // Texels beyond an edge are replaced by the one at the edge. An extent of 1 thus gives texel 0
    // twice, and the mean still has its full number of terms.
    const auto clamped = [&](int64_t texel) { return static_cast<uint32_t>(std::clamp<int64_t>(texel, 0, from - 1)); };
    return {clamped(first), clamped(first + 1)};
}

// Filters images of size `from` down to `to` by taking, for each output pixel, two rows and two
// columns from each image. Each byte is averaged by itself and rounded down: 10, 20, 30 and 41
// give 101 / 4 = 25. The images must be tightly packed and alike in size, and there must be at
// least one, as the sum is divided by their number.
Bytes meanOfTexels(std::span<const Bytes> images, BlockSize from, BlockSize to, uint32_t elementBytes) {
    Bytes mean(size_t{to.width} * to.height * elementBytes);
    auto out = mean.begin();
    for (uint32_t y = 0; y < to.height; ++y) {
        const auto rows = nearestTexels(y, to.height, from.height);
        for (uint32_t x = 0; x < to.width; ++x) {
            const auto columns = nearestTexels(x, to.width, from.width);
            for (uint32_t byte = 0; byte < elementBytes; ++byte) {
                uint32_t sum = 0;
                for (const Bytes& image : images) {
                    for (const uint32_t row : rows) {
                        for (const uint32_t column : columns) {
                            sum += image[(size_t{row} * from.width + column) * elementBytes + byte];
                        }
                    }
                }
                *out++ = static_cast<uint8_t>(sum / (4 * images.size()));
            }
        }
    }
    return mean;
}

BlitPlayer::BlitPlayer(const ZQVDeviceBase& device) {
    for (const Ref<NYQResource>& resource : device.deviceRef().memoryInfo().liveResources()) {
        // A texture made on a buffer has no memory of its own. Listing it would give the buffer's
        // bytes a second owner.
        const bool lendsMemory = resource->res().kind == TravikResourceKind::Texture &&
                                 static_cast<const NYQTexture&>(*resource).buffer() != nullptr;
        // Resources with a parent are left out too, so that a range is credited to the parent.
        // Empty ones can't contain an address.
        if (!resource->res().parent && !lendsMemory && resource->res().allocatedSize != 0) {
            owners_.push_back({{resource->res().hardwareAddress, resource->res().allocatedSize}, resource});
        }
    }
}

// Gives the CPU's view of a range of GPU memory, after checking that it stays within a resource
// that contains its first byte. A request with `writes` marks the resource as written at once,
// before the caller stores anything. An address without a listed owner skips the check and is left
// to the command's own lookup.
std::span<uint8_t> BlitPlayer::touch(const test::KernelCommand& command, GpuAddress address, uint64_t size,
                                     bool writes) {
    std::vector<const Owner*> started;
    for (const Owner& owner : owners_) {
        // One unsigned comparison tests both ends: an address below the start wraps round to a
        // huge difference, which is not less than the length.
        if (address - owner.range.start < owner.range.length) {
            started.push_back(&owner);
        }
    }
    // Memory that a heap has given to a resource belongs to the resource, not to the heap.
    std::erase_if(started, [&](const Owner* lender) {
        // A texture stays even if another owner lies within it. Other owners are dropped once a
        // smaller one lies wholly inside them. Because the length must be strictly smaller, an
        // owner can't rule out itself, nor can two with the same range rule out each other.
        const bool isTexture = lender->resource->res().kind == TravikResourceKind::Texture;
        return !isTexture && std::ranges::any_of(started, [&](const Owner* other) {
            return other->range.length < lender->range.length && other->range.start >= lender->range.start &&
                   other->range.end() <= lender->range.end();
        });
    });
    // The end is exclusive, so a range may finish exactly there: 0x20 bytes at 0x1E0 fit an owner
    // that ends at 0x200, but not at 0x1F0.
    const auto fits = [&](const Owner* owner) { return address + size <= owner->range.end(); };
    // It is enough that the range fits one candidate, since several resources can share an
    // address.
    if (!started.empty() && std::ranges::none_of(started, fits)) {
        failDecoding("%lu bytes at 0x%lx leave their resource, which has %lu at 0x%lx", size, address,
                     started[0]->range.length, started[0]->range.start);
    }
    for (const Owner* owner : started) {
        // If resources overlap, each one that holds the whole range counts as written.
        if (writes && fits(owner)) {
            written_.insert(owner->resource.get());
        }
    }
    return command.memory(address, size);
}

// Finds the image, level and depth slice whose pixels or headers begin exactly at `address`. Depth
// surfaces and fast clears need this because they come with bare addresses instead of texture
// descriptors. An address inside a level, but not at its start, is no match.
BlitPlayer::StoredLevel BlitPlayer::findLevel(GpuAddress address, bool isHeaders) const {
    for (const Owner& owner : owners_) {
        // The kind must be tested before the cast to `NYQTexture` below. The range test spares
        // textures that can't match the walk over their planes, slices and levels.
        if (address - owner.range.start >= owner.range.length ||
            owner.resource->res().kind != TravikResourceKind::Texture) {
            continue;
        }
        const Texture& texture = ZQVQ7TFamilyTexture::implOf(static_cast<const NYQTexture&>(*owner.resource));
        // Only the compressed levels have headers, so the search for headers ends with them.
        const uint32_t levels = isHeaders ? texture.compressedLevelCount : texture.mipmapLevelCount;
        for (uint32_t plane = 0; plane < texture.planeCount(); ++plane) {
            for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
                const StoredImage image(texture, slice, plane);
                for (uint32_t level = 0; level < levels; ++level) {
                    for (uint32_t z = 0; z < texture.levelDepth(level); ++z) {
                        if (address == (isHeaders ? image.headerAddress(level, z) : image.pixelAddress(level, z))) {
                            return {image, level, z};
                        }
                    }
                }
            }
        }
    }
    // No return follows, so `failDecoding` must not come back.
    failDecoding("no level has its %s at 0x%lx", isHeaders ? "headers" : "pixels", address);
}

// Plays a single blit. It keeps references to the player and the blit, so it must not outlive
// either of them.
class BlitPlayer::Run {
public:
    Run(BlitPlayer& player, const DecodedBlit& blit) : player_(player), blit_(blit) {}

    // Checks the threadgroup size, then hands over to the routine for the blit's program.
    void play() {
        const auto threadsOf = [](const CDM::Extent& extent) { return uint64_t{extent[0]} * extent[1] * extent[2]; };
        constexpr uint64_t kWorthwhile = 32;
        // A group is too small if it has fewer threads than both the grid and 32. A grid of 100
        // threads in groups of 8 fails, while 6 threads in one group of 6 pass. A width of zero
        // skips the check.
        if (blit_.threadgroup[0] != 0 && threadsOf(blit_.threadgroup) < std::min(threadsOf(blit_.grid), kWorthwhile)) {
            failDecoding("%lu threads run in groups of %lu", threadsOf(blit_.grid), threadsOf(blit_.threadgroup));
        }
        switch (blit_.program) {
            case Program::BlitCompute: return playKernel();
            case Program::UberBlit: return playShader();
            case Program::TensorBlit: return copyTensor();
            case Program::BlitVertex: return playVertices();
            case Program::BlitFragment: return playFragments();
            // Both fast clears take the same arguments, in buffer 0, and clear the memory at
            // buffer 1. They differ in how their grid maps to macroblocks, which the last argument
            // tells.
            case Program::BlitFastClear:
            case Program::BlitVertexFastClear:
                return clearMacroblocks(blit_.recordAt<FastClearArguments>(0), blit_.buffer(1),
                                        blit_.program == Program::BlitVertexFastClear);
            // Without a draw, only the pass's own clears and its depth and stencil transfers are
            // left to do.
            case Program::End: return clearTiles();
            default: failDecoding("program %u is not played", toUnderlying(blit_.program));
        }
    }

private:
    // Asks for a range through `touch`, on behalf of this blit's command. `writes` must be true
    // for memory that the caller changes, or the resource won't be recorded as written.
    std::span<uint8_t> memory(GpuAddress address, uint64_t size, bool writes) {
        return player_.touch(blit_.command, address, size, writes);
    }
    // Wraps `memory` for `StoredImage`, which finds the addresses of pixels itself. The callback
    // holds `this`, so it must not be kept after the run. The return type is deduced, so this
    // definition has to stay above the methods that call it.
    auto access() {
        return [this](GpuAddress address, uint64_t size, bool writes) { return memory(address, size, writes); };
    }

    Bytes read(const PlayedSide& side, BlockSize size) {
        return side.image.read(access(), side.image.level(), side.slice, {side.x, side.y, size.width, size.height});
    }
    // Gathers rows into a tightly packed vector, without their padding.
    Bytes read(const PlainRows& rows, BlockSize size, uint32_t elementBytes) {
        Bytes bytes;
        for (uint32_t y = 0; y < size.height; ++y) {
            // Only the used part of a row is requested, so the last row of a buffer may end before
            // a full `bytesPerRow`.
            const auto row = memory(rows.address + y * rows.bytesPerRow, uint64_t{size.width} * elementBytes, false);
            bytes.insert(bytes.end(), row.begin(), row.end());
        }
        return bytes;
    }
    // Reads one element and returns an area filled with it, so that a fill can go through the same
    // `write` as a copy.
    Bytes readValue(GpuAddress address, uint32_t elementBytes, BlockSize size) {
        return repeated(memory(address, elementBytes, false), size_t{size.width} * size.height);
    }
    void write(const PlayedSide& side, BlockSize size, const Bytes& elements) {
        side.image.write(access(), side.image.level(), side.slice, {side.x, side.y, size.width, size.height}, elements);
    }
    void write(const PlainRows& rows, BlockSize size, const Bytes& elements) {
        // The row length follows from the packed elements, so no element size is needed. The
        // maximum avoids a division by zero for an empty area.
        const uint64_t rowBytes = elements.size() / std::max(size.height, 1u);
        for (uint32_t y = 0; y < size.height; ++y) {
            std::copy_n(elements.begin() + y * rowBytes, rowBytes,
                        memory(rows.address + y * rows.bytesPerRow, rowBytes, true).begin());
        }
    }

    /// Fails if a copy's source and destination overlap, as the kernel's threads copy elements in any order.
    void playPlain(const PlainBlit& plain) {
        const auto [to, from, filled] = plain;
        // Equal starts are allowed, because each byte is then read from the place to which it is
        // written. Otherwise any shared byte fails: reading [0, 100) while writing [50, 150) does,
        // but writing from 100 on does not. Fills are exempt.
        if (!filled && to.start != from.start && to.start < from.end() && from.start < to.end()) {
            failDecoding("%lu bytes at 0x%lx are read while others write them from 0x%lx on", from.length, from.start,
                         to.start);
        }
        const auto read = memory(from.start, from.length, false);
        // The source is copied out first, since both spans can show the same memory.
        const Bytes source(read.begin(), read.end());
        const auto written = memory(to.start, to.length, true);
        for (size_t i = 0; i < written.size(); ++i) {
            // A fill repeats its pattern from the given offset: with 4 bytes and an offset of 3,
            // it writes bytes 3, 0, 1, 2, 3 and so on. A copy begins at offset 0. The source must
            // not be empty if there is something to write.
            written[i] = source[(filled.value_or(0) + i) % source.size()];
        }
    }

    /// Copies don't convert elements, so both sides must have the same component type.
    static void requireSameNumbers(const StoredImage& source, const StoredImage& destination) {
        const auto given = source.layout().format->readComponentType;
        const auto taken = destination.layout().format->writeComponentType;
        if (given != taken) {
            failDecoding("elements of type %u are stored as type %u", toUnderlying(given), toUnderlying(taken));
        }
    }
    // `expected` is the size that the program or its record assumes, while the image's size comes
    // from its descriptor. If they differ, the program would step through memory at the wrong
    // pace.
    void requireElementBytes(uint32_t expected, const StoredImage& image) const {
        if (expected != image.elementBytes()) {
            failDecoding("elements of %u bytes are moved as %u", image.elementBytes(), expected);
        }
    }

    /// Checks that the image block has room for all threads, and for whole macroblocks of a compressed level.
    void requireImageblock(const PlayedSide& destination) const {
        const StoredImage& image = destination.image;
        uint32_t width = blit_.threadgroup[0], height = blit_.threadgroup[1];
        // A compressed level is stored in whole macroblocks, so a group of 20 threads across needs
        // room for 32 elements if macroblocks are 16 wide. For other levels the threadgroup's own
        // size is enough.
        if (image.isCompressed(image.level())) {
            const VantorCompressionGen2::Compressor& codec = image.compressedLevel(image.level()).codec;
            width = alignUp(width, codec.macroblockWidth());
            height = alignUp(height, codec.macroblockHeight());
        }
        // Encoding can enlarge an image block, so the needed one is encoded and decoded like the program's.
        const SpecLM needed = SpecLM::decode(SpecLM().setImageBlock(4, 1, width, height).encode());
        // The codes are exponents of two, so codes 5 and 4 stand for 32 x 16 = 512 elements. Block
        // sizes are compared by this count, not by shape.
        const auto elementsOf = [](const ImageBlockData& block) { return 1u << (block.widthCode + block.heightCode); };
        if (blit_.imageblock.blockBytes == 0 || elementsOf(blit_.imageblock) < elementsOf(needed.imageBlock)) {
            failDecoding("an image block of %u elements takes what %u x %u threads store", elementsOf(blit_.imageblock),
                         width, height);
        }
    }

    /// Checks that each element has a thread, and that a threadgroup covers whole macroblocks.
    void requireThreads(const PlayedSide& to, BlockSize size, BlockSize offsetInGrid, BlockSize toldThreadgroup) const {
        // Without compression each element stands alone, and with a unit of 1 x 1 the alignment
        // tests below hold for any position.
        BlockSize unit{1, 1};
        if (to.image.isCompressed(to.image.level())) {
            const VantorCompressionGen2::Compressor& codec = to.image.compressedLevel(to.image.level()).codec;
            unit = {codec.macroblockWidth(), codec.macroblockHeight()};
        }
        // `offset` is where the region begins in the grid, so the grid's first thread falls on
        // element `first - offset`. That must be a macroblock's edge, and the grid must span whole
        // macroblocks and reach the region's end. With a unit of 16, a region of 10 elements at 20
        // passes with an offset of 4 and a grid of 16: the grid starts at 16, and 4 + 10 is at
        // most 16.
        const auto fits = [&](uint32_t axis, uint32_t first, uint32_t length, uint32_t offset, uint32_t together) {
            return first >= offset && (first - offset) % together == 0 && blit_.grid[axis] % together == 0 &&
                   offset + length <= blit_.grid[axis];
        };
        // The program is told its threadgroup rounded up to macroblocks. The real size, rounded
        // the same way, has to match it exactly.
        const BlockSize threadgroup{alignUp(blit_.threadgroup[0], unit.width),
                                    alignUp(blit_.threadgroup[1], unit.height)};
        if (!fits(0, to.x, size.width, offsetInGrid.width, unit.width) ||
            !fits(1, to.y, size.height, offsetInGrid.height, unit.height) || toldThreadgroup != threadgroup) {
            failDecoding(
                "%u x %u threads, told to be in groups of %u x %u, store %u x %u elements at (%u, %u) from (%u, %u) on",
                blit_.grid[0], blit_.grid[1], toldThreadgroup.width, toldThreadgroup.height, size.width, size.height,
                to.x, to.y, offsetInGrid.width, offsetInGrid.height);
        }
    }

    // Plays the compute blits, whose key tells which kinds of source and destination the program
    // was compiled for. Driver fields that depend on a key bit are read only if that bit is set,
    // and count as zero or as the whole destination otherwise.
    void playKernel() {
        using Key = BlitComputeKey;
        const auto driver = blit_.driver<BlitComputeDriverTable>();
        const auto source = Key::kSource.get<Key::Source>(blit_.key);
        if (Key::kSourceInTail.get(blit_.key) || Key::kDestinationInTail.get(blit_.key)) {
            failDecoding("a sparse level has no memory of its own");
        }
        // Copies and fills between buffers have no texture arguments, so they leave before the
        // argument table is read.
        if (Key::kHasTexture.get(blit_.key) == 0) {
            return playPlain(PlainBlit(blit_));
        }

        const auto arguments = blit_.arguments<BlitComputeArgumentTable>();
        const bool hasRegion = Key::kHasRegion.get(blit_.key) != 0;
        const PackedPair extent = hasRegion ? driver.regionExtent : driver.destinationExtent;
        const BlockSize size{extent.x, extent.y};
        // Whether a texture is a volume is fixed in the compiled program, so the key has to agree
        // with the descriptor that is bound.
        const auto requireDimensions = [](const StoredImage& image, bool is3D) {
            if (image.layout().hardware.is3D() != is3D) {
                failDecoding("a program takes a %s for another", is3D ? "flat texture" : "volume");
            }
        };
        // A function rather than a value, since a blit to a buffer has no destination texture to
        // decode. The same goes for `from` when the source is a buffer or a fill.
        const auto destination = [&] {
            const PackedPair origin = hasRegion ? driver.destinationOrigin : PackedPair();
            const StoredImage image = StoredImage::writtenThrough(arguments.destination);
            requireDimensions(image, Key::kDestinationIs3D.get(blit_.key) != 0);
            return PlayedSide{image, driver.destinationSlice, origin.x, origin.y};
        };
        const auto from = [&] {
            const StoredImage image = StoredImage::readThrough(arguments.source);
            // The level is told twice, in the driver table and in the source's descriptor, and
            // both must name the same one.
            if (image.level() != driver.sourceLevel) {
                failDecoding("a program is told to read level %u through a view of level %u", driver.sourceLevel,
                             image.level());
            }
            requireDimensions(image, Key::kSourceIs3D.get(blit_.key) != 0);
            const PackedPair origin = Key::kHasSourceOrigin.get(blit_.key) != 0 ? driver.sourceOrigin : PackedPair();
            return PlayedSide{image, driver.sourceSlice, origin.x, origin.y};
        };
        const uint32_t elementBytes = blit_.elementBytes();
        const uint64_t bytesPerRow = uint64_t{driver.elementsPerRow} * elementBytes;
        // Returns before the image block and thread checks, which concern only stores to a
        // texture.
        if (Key::kToBuffer.get(blit_.key)) {
            requireElementBytes(elementBytes, from().image);
            return write(PlainRows{driver.destinationAddress, bytesPerRow}, size, read(from(), size));
        }
        requireImageblock(destination());
        // Without partial blocks the offset is zero, and `requireThreads` then demands that the
        // destination itself begins at a macroblock's edge.
        const PackedPair offset = Key::kHasPartialBlocks.get(blit_.key) != 0 ? driver.offsetInGrid : PackedPair();
        requireThreads(destination(), size, {offset.x, offset.y},
                       {driver.threadsPerThreadgroup[0], driver.threadsPerThreadgroup[1]});
        if (source == Key::kTexture) {
            requireSameNumbers(from().image, destination().image);
            return write(destination(), size, read(from(), size));
        }
        requireElementBytes(elementBytes, destination().image);
        // A fill reads a single element at the source address, and a copy reads rows from there.
        write(destination(), size,
              source == Key::kFill ? readValue(driver.sourceAddress, elementBytes, size)
                                   : read(PlainRows{driver.sourceAddress, bytesPerRow}, size, elementBytes));
    }

    // Plays the shader blits. Here the key is the kind of blit, and a record in a buffer holds
    // what compute blits keep in driver tables.
    void playShader() {
        using Slots = UberBlitSlots;
        const auto textures = test::readAt<std::array<TextureArgument, Slots::kTextures>>(
            blit_.tables[toUnderlying(SectionType::Textures)], 0);
        const auto kind = static_cast<UberBlitKind>(blit_.key);
        const BlockSize grid{blit_.grid[0], blit_.grid[1]};
        if (kind == UberBlitKind::ToBuffer) {
            // The same slot holds one of two record types. Its flag is read through
            // `BufferBlitRecord` first and decides whether the slot may be read as a
            // `TextureToBufferRecord` afterwards.
            if (blit_.recordAt<BufferBlitRecord>(Slots::kRecord).sourceIsBuffer) {
                return playPlain(PlainBlit(blit_));
            }
            const auto rows = blit_.recordAt<TextureToBufferRecord>(Slots::kRecord);
            const bool isInteger = isIntegerElement(_BlitTextureFormat(rows.formatCode));
            // Integer texels are read through slots of their own, and in both sets the volume's
            // slot follows the flat texture's. `sourceIs3D` is therefore added as 0 or 1.
            const uint32_t slot = (isInteger ? Slots::kIntegerSourceTexture : Slots::kSourceTexture) + rows.sourceIs3D;
            const PlayedSide from{StoredImage::readThrough(textures[slot].readDescriptor), rows.sourceSlice,
                                  rows.sourceX, rows.sourceY};
            requireElementBytes(rows.bytesPerTexel, from.image);
            const auto numbers = from.image.layout().format->readComponentType;
            // A texture read through an integer slot must really have integer texels.
            if (isInteger && numbers != eZQVTextureFormatComponentType::Uint &&
                numbers != eZQVTextureFormatComponentType::Sint) {
                failDecoding("texels of type %u are read as integers", toUnderlying(numbers));
            }
            return write(PlainRows{blit_.buffer(Slots::kDestination), rows.bytesPerRow}, grid, read(from, grid));
        }
        // Relies on the order of `UberBlitKind`: the kinds after `ScaledTextureToTexture` are
        // turned down.
        if (kind > UberBlitKind::ScaledTextureToTexture) {
            failDecoding("shader blits of kind %u are not played", blit_.key);
        }
        const auto record = blit_.recordAt<TextureBlitRecord>(Slots::kTextureRecord);
        const BlockSize size{record.width, record.height};
        const PlayedSide to{
            StoredImage::writtenThrough(textures[Slots::kDestinationTexture + record.destinationIs3D].writeDescriptor),
            record.destinationSlice, record.destinationX, record.destinationY};
        requireImageblock(to);
        requireThreads(to, size, {record.offsetX, record.offsetY},
                       {record.alignedThreadgroupWidth, record.alignedThreadgroupHeight});
        if (record.sourceIsBuffer) {
            const GpuAddress from = blit_.buffer(Slots::kSource);
            // A texel size of zero marks a fill. The source then holds a single element, whose
            // size is taken from the destination.
            if (record.bytesPerTexel == 0) {
                return write(to, size, readValue(from, to.image.elementBytes(), size));
            }
            requireElementBytes(record.bytesPerTexel, to.image);
            return write(to, size, read(PlainRows{from, record.bytesPerRow}, size, record.bytesPerTexel));
        }
        const PlayedSide from{
            StoredImage::readThrough(textures[Slots::kSourceTexture + record.sourceIs3D].readDescriptor),
            record.sourceSlice, record.sourceX, record.sourceY};
        requireSameNumbers(from.image, to.image);
        if (kind == UberBlitKind::TextureToTexture) {
            return write(to, size, read(from, size));
        }
        // The scale is compared exactly, so it is worked out as a single division in `float`.
        // Scaling 5 pixels to 2 needs exactly 2.5.
        const auto ratio = [](uint32_t source, uint32_t destination) { return float(source) / float(destination); };
        const BlockSize larger = from.image.size(from.image.level()), smaller = to.image.size(to.image.level());
        if (record.scale[0] != ratio(larger.width, smaller.width) ||
            record.scale[1] != ratio(larger.height, smaller.height)) {
            failDecoding("%u x %u pixels are filtered for %u x %u by %g and %g", larger.width, larger.height,
                         smaller.width, smaller.height, record.scale[0], record.scale[1]);
        }
        std::vector<Bytes> images;
        const uint32_t depth = from.image.depth(from.image.level());
        // A volume is filtered in depth as well, from the two slices nearest to the destination's.
        // A flat texture gives slice 0 twice, which leaves the mean unchanged. Whole slices are
        // read, because `meanOfTexels` counts texels from the level's corner.
        for (const uint32_t z : nearestTexels(record.destinationSlice, to.image.depth(to.image.level()), depth)) {
            images.push_back(from.image.readAll(access(), from.image.level(), z));
        }
        write(to, size, meanOfTexels(images, from.image.size(from.image.level()), size, to.image.elementBytes()));
    }

    // Copies a tensor unit by unit. Source and destination each have their own rank, origins and
    // strides, so the same unit number can lead to differently shaped places on the two sides.
    void copyTensor() {
        const auto record = blit_.recordAt<TensorBlitRecord>(UberBlitSlots::kRecord);
        const auto addressOf = [&](size_t side, uint64_t unit) {
            GpuAddress address = blit_.buffer(side == 0 ? UberBlitSlots::kSource : UberBlitSlots::kDestination);
            uint64_t below = 1;
            for (uint32_t dimension = 0; dimension < std::min(record.ranks[side], record.largerRank); ++dimension) {
                // `unitsUpTo` holds running products of the extents, with which a unit number is
                // split into one index for each dimension. For products 4 and 12, unit 7 has index
                // 7 % 4 / 1 = 3 in the first dimension and 7 % 12 / 4 = 1 in the second.
                const uint64_t upTo = record.unitsUpTo[side][dimension];
                address +=
                    (record.origins[side][dimension] + unit % upTo / below) * record.byteStrides[side][dimension];
                below = upTo;
            }
            return address;
        };
        for (uint64_t unit = 0; unit < blit_.grid[0]; ++unit) {
            const auto from = memory(addressOf(0, unit), record.unitBytes, false);
            // The unit is copied to a vector first, in case its two places overlap.
            std::ranges::copy(Bytes(from.begin(), from.end()),
                              memory(addressOf(1, unit), record.unitBytes, true).begin());
        }
    }

    // Plays a texture-to-buffer copy made by a vertex program, whose grid is the copied area in
    // pixels.
    void playVertices() {
        using Key = BlitVertexKey;
        if (Key::kOperation.get(blit_.key) != Key::kTextureToBuffer) {
            failDecoding("blits of commands are not played");
        }
        const auto driver = blit_.driver<BlitVertexDriverTable>();
        const PackedPair origin = Key::kHasSourceOrigin.get(blit_.key) != 0 ? driver.sourceOrigin : PackedPair();
        const PlayedSide from{StoredImage::readThrough(blit_.arguments<BlitVertexArgumentTable>().source),
                              driver.sourceSlice, origin.x, origin.y};
        // The key holds the sample count and the pixel size as powers of two, so a field of 2
        // means 4 samples.
        const uint32_t samples = 1u << Key::kSampleCountLog2.get(blit_.key);
        requireElementBytes(1u << Key::kPixelBytesLog2.get(blit_.key), from.image);
        if (samples != from.image.sampleCount()) {
            failDecoding("pixels of %u samples are read as if they had %u", from.image.sampleCount(), samples);
        }
        const BlockSize size{blit_.grid[0], blit_.grid[1]};
        // The row length is counted in samples. With 16-byte pixels of 4 samples, 256 elements are
        // 256 * 4 = 1024 bytes.
        const uint64_t sampleBytes = from.image.elementBytes() / from.image.sampleCount();
        write(PlainRows{driver.destinationAddress, driver.elementsPerRow * sampleBytes}, size, read(from, size));
    }

    // Cuts the render area to the image, as the area can reach past its edges: 64 pixels from 0 on
    // become 50 in an image 50 wide. The area's origin must not lie beyond the image, or the
    // subtraction would wrap.
    Rect areaIn(BlockSize image) const {
        const RenderTargetRec& area = blit_.tiles->area;
        return {area.originX, area.originY, std::min(area.originX + area.width, image.width) - area.originX,
                std::min(area.originY + area.height, image.height) - area.originY};
    }

    /// Writes only cleared attachments, since loaded ones are stored unchanged.
    void clearTiles() {
        const DecodedTiles& tiles = *blit_.tiles;
        for (uint32_t layer = 0; layer < tiles.layerCount; ++layer) {
            for (uint32_t slot = 0; slot < tiles.targets.size(); ++slot) {
                // Colour attachments are stored for each layer, but resolve targets only for the
                // first `resolvedLayerCount` layers.
                const bool isReached = slot < kMaxDrawBuffers || layer < tiles.resolvedLayerCount;
                if (isReached && tiles.isStored(slot) && tiles.isCleared(slot % kMaxDrawBuffers)) {
                    clearLayer(slot, layer);
                }
            }
            // Depth and stencil are handled even if they are loaded, because they can be stored to
            // another surface than the one they came from.
            for (uint32_t aspect = 0; aspect < tiles.clearDepthAndStencil.size(); ++aspect) {
                transferDepthOrStencil(aspect, layer);
            }
        }
    }

    void clearLayer(uint32_t slot, uint32_t layer) {
        const DecodedTiles& tiles = *blit_.tiles;
        const StoredImage first = StoredImage::writtenThrough(tiles.targets[slot]);
        // A layer of a volume is a depth slice of the same image. A layer of an array has an image
        // of its own, which is then written at slice 0. The two cases also take their layer limits
        // from different counts.
        const bool isVolume = first.layout().hardware.is3D();
        if (layer >= (isVolume ? first.depth(0) : first.layout().sliceCount())) {
            failDecoding("layer %u leaves the image in slot %u", layer, slot);
        }
        const StoredImage target = isVolume ? first : first.ofArraySlice(layer);
        const Rect area = areaIn(target.size(target.level()));
        target.write(access(), target.level(), isVolume ? layer : 0, area,
                     repeated(clearedElement(tiles, slot, target), size_t{area.width} * area.height));
    }

    /// Copies or clears one layer of depth or stencil. A resolve takes the first sample.
    void transferDepthOrStencil(uint32_t aspect, uint32_t layer) {
        const DepthStencilWords& words = blit_.tiles->depthStencil;
        const DepthStencilAspectBits& bits = kDepthStencilAspects[aspect];
        // Finds a layer's level by address, and checks three accounts of its compression against
        // each other: the texture's layout, the header address in the surface words and the
        // control bit. An address of zero stands for no headers on both sides.
        const auto find = [&](const DepthStencilSurfaceWords& surface, uint64_t compressed) {
            const auto [strideOfPixels, strideOfHeaders] = layerStridesOf(surface);
            const StoredLevel found = player_.findLevel(surface.address + layer * strideOfPixels, false);
            const auto& [image, level, z] = found;
            const GpuAddress headers = image.isCompressed(level) ? image.headerAddress(level, z) : 0;
            const GpuAddress told = surface.metadataAddress ? surface.metadataAddress + layer * strideOfHeaders : 0;
            if (told != headers || ((words.control & compressed) != 0) != (headers != 0)) {
                failDecoding("layer %u of a depth or stencil surface has its headers at 0x%lx, not at 0x%lx", layer,
                             headers, told);
            }
            return found;
        };
        // An aspect that isn't stored leaves before its surfaces are looked up, since their words
        // need not name any memory.
        if ((words.control & bits.store) == 0) {
            return;
        }
        const auto& [load, store] = words.aspects[aspect];
        const auto [to, level, z] = find(store, bits.compressedStore);
        const Rect area = areaIn(to.size(level));
        const size_t count = size_t{area.width} * area.height;
        const uint32_t sampleBytes = to.elementBytes() / to.sampleCount();
        Bytes stored;
        // An aspect that isn't loaded starts from its clear value. The value's first `sampleBytes`
        // bytes are used, which on a little-endian CPU are the low ones, so a one-byte stencil
        // takes the lowest byte. A sample can have at most 4 bytes here.
        if ((words.control & bits.load) == 0) {
            const uint32_t value = blit_.tiles->clearDepthAndStencil[aspect];
            const auto* first = reinterpret_cast<const uint8_t*>(&value);
            stored = repeated({first, sampleBytes}, count * to.sampleCount());
        } else {
            const auto [from, fromLevel, fromZ] = find(load, bits.compressedLoad);
            const Bytes loaded = from.read(access(), fromLevel, fromZ, area);
            for (size_t i = 0; i < count; ++i) {
                // Advances by whole source pixels but keeps only as many bytes as a destination
                // pixel has. From 16-byte pixels of 4 samples to 4-byte ones, that leaves the
                // first sample. With equal sample counts, it keeps the whole pixel.
                const auto pixel = std::span(loaded).subspan(i * from.elementBytes(), to.elementBytes());
                stored.insert(stored.end(), pixel.begin(), pixel.end());
            }
        }
        to.write(access(), level, z, area, stored);
    }

    void playFragments() {
        const auto mode = BlitFragmentKey::kMode.get<Blit3DMode>(blit_.key);
        // Relies on the order of `Blit3DMode`: the modes from `DownsampleUneven` on make mipmaps.
        const bool isDownsampling = mode >= Blit3DMode::DownsampleUneven;
        // A downsampling program writes to memory itself, and leaves intermediate results in the tile.
        if (blit_.tiles->isStored() == isDownsampling) {
            failDecoding(isDownsampling ? "a tile is stored over new mipmaps" : "a drawn blit stores nothing");
        }
        if (isDownsampling) {
            return downsample(mode);
        }
        // Clears come first, as the draw then replaces only its own rectangle of the cleared area.
        if (blit_.tiles->isCleared()) {
            clearTiles();
        }
        // The first and last vertices are taken as the rectangle's top left and bottom right
        // corners.
        const auto [left, top] = blit_.primitive.vertices.front();
        const auto [right, bottom] = blit_.primitive.vertices.back();
        const BlockSize size{right - left, bottom - top};
        const PlayedSide target{StoredImage::writtenThrough(blit_.tiles->targets[0]), 0, left, top};
        const RenderTargetRec& tiles = blit_.tiles->area;
        // Only pixels within the pass's area are stored, so a draw that reaches past it would lose
        // some.
        if (left < tiles.originX || top < tiles.originY || right > tiles.originX + tiles.width ||
            bottom > tiles.originY + tiles.height) {
            failDecoding("a drawn blit leaves its %u x %u pixels at (%u, %u)", tiles.width, tiles.height, tiles.originX,
                         tiles.originY);
        }
        write(target, size, mode == Blit3DMode::Texture ? sampledElements(size) : linearElements(mode, target, size));
    }

    // Returns what a textured draw shows: an exact copy if source and target areas have the same
    // size, and a filtered level otherwise.
    Bytes sampledElements(BlockSize size) {
        const StoredImage source = StoredImage::readThrough(blit_.arguments<BlitFragmentArgumentTable>().source);
        const uint32_t level = source.level();
        const BlockSize all = source.size(level);
        const auto [u0, v0, w] = blit_.primitive.coordinates.front();
        const auto [u1, v1, sameW] = blit_.primitive.coordinates.back();
        // Texture coordinates run from 0 to 1, so 0.25 in a level 256 wide is texel 64. Rounding
        // absorbs the error of the float product.
        const auto texel = [](float coordinate, uint32_t extent) {
            return static_cast<uint32_t>(std::lround(coordinate * float(extent)));
        };
        const Rect area{texel(u0, all.width), texel(v0, all.height), texel(u1, all.width) - texel(u0, all.width),
                        texel(v1, all.height) - texel(v0, all.height)};
        // No filtering happens in this case, so the sampler isn't checked.
        if (BlockSize{area.width, area.height} == size && source.depth(level) == 1) {
            return source.read(access(), level, 0, area);
        }
        requireFilter(blit_.arguments<BlitFragmentArgumentTable>().sampler);
        std::vector<Bytes> images;
        // Slice centres lie at half steps, so half a slice is taken off. With `w` at 0.25 and 8
        // slices, 1.5 is left, and slices 1 and 2 are mixed.
        const float behind = w * float(source.depth(level)) - 0.5f;
        // The small addend keeps a value such as 1.9999, which rounding error left just below 2,
        // from falling to slice 1. Slices outside the volume are clamped to its first or last one.
        for (const float z : {std::floor(behind + 0.01f), std::floor(behind + 0.01f) + 1}) {
            const auto slice = static_cast<uint32_t>(std::clamp(z, 0.0f, float(source.depth(level) - 1)));
            images.push_back(source.readAll(access(), level, slice));
        }
        return meanOfTexels(images, all, size, source.elementBytes());
    }

    /// The elements that a draw copies from a buffer or to it, where a pixel's samples lie side by side.
    Bytes linearElements(Blit3DMode mode, const PlayedSide& target, BlockSize size) {
        using Key = BlitFragmentKey;
        const auto arguments = blit_.arguments<BlitFragmentArgumentTable>();
        const auto driver = blit_.driver<BlitFragmentDriverTable>();
        const uint32_t samples = 1u << Key::kViewSampleCountLog2.get(blit_.key);
        const bool isFolded = Key::kRowsAreRefolded.get(blit_.key) != 0;
        // The driver's divisor is either the number itself or its exponent: with the shift, a
        // value of 4 means 16.
        const uint32_t divisor = Key::kDividesByShift.get(blit_.key) ? 1u << driver.divisor : driver.divisor;
        const uint32_t pixelBytes = target.image.elementBytes();
        if (mode == Blit3DMode::Fill) {
            // The buffer holds one sample, so the value is repeated for each sample of each pixel,
            // by widening the area by the sample count.
            const uint32_t sampleBytes = pixelBytes / target.image.sampleCount();
            return readValue(arguments.buffer, sampleBytes, {size.width * target.image.sampleCount(), size.height});
        }
        if (mode == Blit3DMode::FromAddress) {
            const uint64_t sampleBytes = pixelBytes / samples;
            return read(PlainRows{arguments.buffer, driver.elementsPerRow * sampleBytes}, size, pixelBytes);
        }
        const StoredImage source = StoredImage::readThrough(arguments.source);
        const Bytes all = source.readAll(access(), source.level(), 0);
        const BlockSize extent = source.size(source.level());
        if (mode == Blit3DMode::FromLinearView) {
            Bytes pixels;
            for (uint32_t y = 0; y < size.height; ++y) {
                for (uint32_t x = 0; x < size.width * samples; ++x) {
                    // An element here is one sample. Unfolded rows match the view's rows. Folded
                    // ones are numbered through the buffer and split by the divisor: at 100
                    // single-sample pixels a row, x = 5 in row 2 is element 205, which a divisor
                    // of 64 puts in row 3, column 13 of the view.
                    const uint64_t element = uint64_t{y} * driver.pixelsPerRow * samples + x;
                    const uint64_t from = isFolded ? element / divisor * extent.width + element % divisor
                                                   : uint64_t{y} * extent.width + x;
                    const auto start = all.begin() + static_cast<ptrdiff_t>(from * source.elementBytes());
                    pixels.insert(pixels.end(), start, start + source.elementBytes());
                }
            }
            return pixels;
        }

        // What is left is a copy from a texture to linear memory, which the draw sees as a target
        // with one sample in each of its pixels.
        const PackedPair origin = Key::kHasOrigin.get(blit_.key) != 0 ? driver.textureOrigin : PackedPair();
        // Start with the old contents, as the draw can cover more than the copied region.
        Bytes linear = read(target, size);
        for (uint32_t y = 0; y < size.height; ++y) {
            for (uint32_t x = 0; x < size.width; ++x) {
                // Folded targets number their elements across rows. For a target 8 wide, 2 samples
                // and a divisor of 4, x = 2 in row 1 is element 10, thus sample 0 of pixel 5,
                // which is at column 1, row 1 of the region.
                const uint64_t element = isFolded ? uint64_t{y} * size.width + x : x;
                const uint64_t pixel = element / samples;
                const uint64_t column = isFolded ? pixel % divisor : pixel;
                const uint64_t row = isFolded ? pixel / divisor : y;
                // Elements outside the region keep the old contents read above.
                if (column < driver.regionExtent.x && row < driver.regionExtent.y) {
                    const uint64_t from = (row + origin.y) * extent.width + column + origin.x;
                    std::copy_n(all.begin() + static_cast<ptrdiff_t>((from * samples + element % samples) * pixelBytes),
                                pixelBytes, linear.begin() + static_cast<ptrdiff_t>((y * size.width + x) * pixelBytes));
                }
            }
        }
        return linear;
    }

    /// A pass makes several mipmap levels, by halving each for the next. Only `DownsampleUneven` can halve odd sizes.
    void downsample(Blit3DMode mode) {
        const auto arguments = blit_.arguments<BlitFragmentArgumentTable>();
        const auto driver = blit_.driver<BlitFragmentDriverTable>();
        const StoredImage source = StoredImage::readThrough(arguments.source);
        const StoredImage destination = StoredImage::writtenThrough(arguments.destination);
        // `destinationLevel` counts from the base level. The result must be at least 1, as each
        // level is made from the one before it.
        const uint32_t first = driver.baseLevel + driver.destinationLevel;
        requireFilter(arguments.sampler);
        const auto& corners = blit_.primitive.vertices;
        const float right = float(corners.at(1)[0]), bottom = float(corners.at(2)[1]);
        const RenderTargetRec& tiles = blit_.tiles->area;
        // The comparison uses whole tiles, so the level's size is rounded up to them.
        const uint32_t width = roundUp(driver.destinationWidth, tiles.tileWidth);
        const uint32_t height = roundUp(driver.destinationHeight, tiles.tileHeight);
        // For a triangle with its right angle at the origin, this tests whether the far corner of
        // the tiles lies inside it. Tiles of 64 x 64 pixels need legs of at least 128: 64 / 128 +
        // 64 / 128 is exactly 1 and passes.
        if (float(width) / right + float(height) / bottom > 1) {
            failDecoding("a triangle of %g x %g pixels does not cover the tiles of %u x %u", right, bottom, width,
                         height);
        }
        if (destination.size(first) != BlockSize{driver.destinationWidth, driver.destinationHeight}) {
            failDecoding("a downsampled level is not %u x %u", driver.destinationWidth, driver.destinationHeight);
        }
        // An extent of 1 stays 1 in the next level, so it counts as even: 6 x 1 can be halved, but
        // 5 x 4 can't.
        const auto canHalve = [](uint32_t extent) { return extent == 1 || extent % 2 == 0; };
        // The last level is left out, because nothing in this pass is made from it.
        for (uint32_t level = first; level < first + driver.furtherLevels; ++level) {
            const BlockSize size = destination.size(level);
            if (mode != Blit3DMode::DownsampleUneven && !(canHalve(size.width) && canHalve(size.height))) {
                failDecoding("one pass makes %u x %u pixels and halves them", size.width, size.height);
            }
        }
        for (uint32_t slice = 0; slice < driver.sliceCount; ++slice) {
            // Levels must be made in rising order, since each but the first reads what the
            // previous round has written. This needs source and destination to show the same
            // memory.
            for (uint32_t level = first; level <= first + driver.furtherLevels; ++level) {
                const Bytes larger = source.ofArraySlice(slice).readAll(access(), level - 1, 0);
                destination.ofArraySlice(slice).writeAll(
                    access(), level, 0,
                    meanOfTexels({&larger, 1}, source.size(level - 1), destination.size(level), source.elementBytes()));
            }
        }
    }

    /// Clears whole macroblocks. One program writes their headers, another the one sample that fills each subblock.
    void clearMacroblocks(const FastClearArguments& arguments, GpuAddress address, bool byVertices) {
        // The key tells which of the two programs runs, and `address` accordingly points at the
        // level's headers or its pixels.
        const bool isHeaders = blit_.key == FastClearWord::kCommon;
        const auto [image, level, z] = player_.findLevel(address, isHeaders);
        const CompressedLevel stored = image.compressedLevel(level);
        const VantorCompressionGen2::Compressor& codec = stored.codec;
        // The arguments give the level's size in macroblocks, with partly filled ones at the edges
        // counted as whole.
        const BlockSize extent{divideRoundingUp(stored.width, codec.macroblockWidth()),
                               divideRoundingUp(stored.height, codec.macroblockHeight())};
        const bool isTiled = image.layout().hardware.isTiled();
        if (extent != BlockSize{arguments.levelWidth, arguments.levelHeight} || (arguments.tiled != 0) != isTiled ||
            arguments.sampleCount != image.sampleCount()) {
            failDecoding("a fast clear of %u x %u macroblocks meets a level of %u x %u", arguments.levelWidth,
                         arguments.levelHeight, extent.width, extent.height);
        }
        const uint32_t texelSize = blit_.key >> FastClearWord::kTexelSizeShift & FastClearWord::kTexelSizeMask;
        // Wide texels cover four samples, so the value to repeat is a quarter of the texel's size.
        const uint32_t sampleBytes = texelSize / (arguments.wideTexels ? 4 : 1);
        // The number of compute threads that share a macroblock. For samples, texel sizes of 1 and
        // 2 take one thread, 4 takes two, 6 takes three and 8 takes four.
        const uint32_t threadsEach = isHeaders ? (arguments.wideTexels ? 4 : 1) : (texelSize + 1) / 2;
        const auto clear = [&](uint32_t column, uint32_t row) {
            // Grids are rounded up to whole threads or quads, so positions past the level's edge
            // can occur. They are skipped.
            if (column >= extent.width || row >= extent.height) {
                return;
            }
            const auto place = stored.addressing.at(column, row);
            if (isHeaders) {
                std::ranges::fill(memory(address + place.headerOffset(), codec.headerBytes(), true),
                                  static_cast<uint8_t>(arguments.componentSizeCodes));
                return;
            }
            // The slot's start gets one sample for each byte of the macroblock's header.
            const auto slot = memory(address + place.dataSlotOffset(), codec.headerBytes() * sampleBytes, true);
            for (size_t i = 0; i < slot.size(); ++i) {
                slot[i] = static_cast<uint8_t>(arguments.value[i % sampleBytes]);
            }
        };
        if (!byVertices) {
            for (uint32_t row = 0; row < blit_.grid[1]; ++row) {
                // Threads of one macroblock lie side by side in the grid, hence the division. Only
                // the compute program has an origin and so can clear a part of a level.
                for (uint32_t column = 0; column < blit_.grid[0] / threadsEach; ++column) {
                    clear(arguments.originX + column, arguments.originY + row);
                }
            }
            return;
        }
        // A vertex replaces four compute threads, or three if a macroblock takes three, so that it clears whole ones.
        const uint32_t threads = blit_.grid[0] * (threadsEach == 3 ? 3 : 4);
        // Vertices clear headers in quads of 2 x 2 macroblocks, so a level 5 wide has 3 quads
        // across, the last of which reaches past the edge.
        const uint32_t quadsAcross = divideRoundingUp(extent.width, 2u);
        for (uint32_t index = 0; index < threads / threadsEach; ++index) {
            const uint32_t quad = index / 4;
            // With 3 quads across, header index 6 is in quad 1, at column 1 * 2 + 0 = 2 and row 0
            // * 2 + 1 = 1. Samples are numbered row by row instead.
            isHeaders ? clear(quad % quadsAcross * 2 + index % 2, quad / quadsAcross * 2 + index / 2 % 2)
                      : clear(index % extent.width, index / extent.width);
        }
    }

    BlitPlayer& player_;
    const DecodedBlit& blit_;
};

// Tells whether a blit is of a sort that `play` can carry out. Ask before playing, as a header
// copy would otherwise be taken for a clear. A true result doesn't rule out that `play` fails on
// the blit's arguments.
bool BlitPlayer::canPlay(const DecodedBlit& blit) {
    switch (blit.program) {
        case Program::BlitSparse: return false;
        case Program::BlitFastClear: return blit.key != FastClearWord::kHeaderCopy;
        case Program::BlitVertex: return BlitVertexKey::kOperation.get(blit.key) == BlitVertexKey::kTextureToBuffer;
        case Program::UberBlit: return static_cast<UberBlitKind>(blit.key) != UberBlitKind::IndirectCommands;
        default: return true;
    }
}

void BlitPlayer::play(const DecodedBlit& blit) {
    Run(*this, blit).play();
}

void BlitPlayer::play(std::span<const DecodedBlit> blits) {
    for (const DecodedBlit& blit : blits) {
        play(blit);
    }
}

// Plays blits in reverse wherever nothing orders them. The GPU may run such blits in any order, so
// a result that differs from that of `play` shows that a barrier is needed between them.
void BlitPlayer::playLateOnesFirst(std::span<const DecodedBlit> blits) {
    // Two neighbours are ordered if a barrier lies between them or if they belong to different
    // commands. Commands are told apart by where their bytes lie.
    const auto areOrdered = [](const DecodedBlit& blit, const DecodedBlit& next) {
        return !next.barriersBefore.empty() || blit.command.bytes().data() != next.command.bytes().data();
    };
    while (!blits.empty()) {
        const auto last = std::ranges::adjacent_find(blits, areOrdered);
        // `adjacent_find` returns the first of the two ordered blits, which still belongs to the
        // group, hence the added 1. For A, B and C with a barrier before C, the group is A and B:
        // B is played, then A, and C follows in the next round.
        const size_t count = last == blits.end() ? blits.size() : last - blits.begin() + 1;
        for (size_t index = count; index-- > 0;) {
            play(blits[index]);
        }
        blits = blits.subspan(count);
    }
}

}  // namespace ZQV
