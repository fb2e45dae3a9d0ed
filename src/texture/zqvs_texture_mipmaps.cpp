// Fills a mip level on the CPU with a box filter of 2 x 2 pixels, or 2 x 2 x 2 in a volume. Every channel is averaged
// as an unsigned byte, rounding down.
#include "texture/zqvs_texture_access.h"

#include <vector>

namespace ZQV {
namespace {

template <uint32_t channels, uint32_t inputs>
void averageRuns(uint8_t* __restrict destination, const uint8_t* __restrict source, uint64_t count) {
    for (uint64_t element = 0; element < count; ++element) {
        for (uint32_t channel = 0; channel < channels; ++channel) {
            uint32_t sum = 0;
            for (uint32_t input = 0; input < inputs; ++input) {
                sum += source[(element * inputs + input) * channels + channel];
            }
            destination[element * channels + channel] = static_cast<uint8_t>(sum / inputs);
        }
    }
}

/// Averages quads of 2 x 2 elements in Morton order, or pairs if the level has a single row or column.
template <uint32_t channels>
void zqvsDownsample(std::byte* destination, const std::byte* source, uint64_t count, bool pairMode) {
    (pairMode ? averageRuns<channels, 2> : averageRuns<channels, 4>)(reinterpret_cast<uint8_t*>(destination),
                                                                     reinterpret_cast<const uint8_t*>(source), count);
}

/// The size of the parts of a level that are in Morton order as a whole: the level's tiles or, without tiles, the whole
/// level. Empty if the level must be averaged by downsampleRows().
std::optional<TileShape> mortonRun(const Texture& texture, uint32_t source) {
    if (texture.isLevelCompressed(source) || texture.packedNPOT || texture.levelDepth(source) > 1) {
        return std::nullopt;
    }
    const std::optional<TileGrid> grid = texture.levelGrid(source);
    const TileShape run = grid ? grid->tile : texture.addressingShape(source);
    const bool whole = texture.levelWidth(source) % run.width() == 0 && texture.levelHeight(source) % run.height() == 0;
    // A single pixel has no neighbour to average with.
    return whole && run.elements() > 1 ? std::optional(run) : std::nullopt;
}

void downsampleRuns(const Texture& texture, uint32_t slice, uint32_t source, TileShape run) {
    const uint32_t bytes = texture.elementBytes();
    const auto downsample = bytes == 1 ? zqvsDownsample<1> : bytes == 2 ? zqvsDownsample<2> : zqvsDownsample<4>;
    const TwiddledAddressing from = *texture.levelAddressing(source);
    const TwiddledAddressing to = *texture.levelAddressing(source + 1);
    const std::byte* large = texture.getCPUPtr(slice, source);
    std::byte* small = texture.getCPUPtr(slice, source + 1);
    for (uint32_t y = 0; y < texture.levelHeight(source); y += run.height()) {
        for (uint32_t x = 0; x < texture.levelWidth(source); x += run.width()) {
            downsample(small + to.index(x / 2, y / 2) * bytes, large + from.index(x, y) * bytes,
                       run.atLevel(1).elements(), run.width() == 1 || run.height() == 1);
        }
    }
}

/// Fills a mip level from the next larger one, in any memory layout. Reads and writes linear rows of pixels.
bool downsampleRows(const Texture& texture, uint32_t slice, uint32_t level) {
    const auto imagesOf = [&](uint32_t index, uint32_t depth) {
        const uint32_t stored = texture.viewBaseLevel + index;
        return TextureRegion{.width = texture.levelWidth(stored),
                             .height = texture.levelHeight(stored),
                             .depth = depth,
                             .slice = slice,
                             .level = index};
    };
    TextureRegion from = imagesOf(level - 1, std::min(texture.levelDepth(texture.viewBaseLevel + level - 1), 2u));
    TextureRegion to = imagesOf(level, 1);
    const size_t channels = texture.elementBytes();
    const size_t imageBytes = channels * from.width * from.height;
    std::vector<uint8_t> large(imageBytes * from.depth);
    std::vector<uint8_t> small(channels * to.width * to.height);
    // Along an axis with one pixel, the pixel is its own neighbour.
    const size_t right = from.width > 1 ? channels : 0;
    const size_t below = from.height > 1 ? channels * from.width : 0;
    const size_t behind = from.depth > 1 ? imageBytes : 0;
    for (; to.z < texture.levelDepth(texture.viewBaseLevel + level); ++to.z, from.z += 2) {
        if (!texture.readRegion(from, large.data(), channels * from.width, imageBytes)) {
            return false;
        }
        uint8_t* mean = small.data();
        for (size_t y = 0; y < to.height; ++y) {
            for (size_t x = 0; x < to.width; ++x) {
                const uint8_t* pixel = &large[2 * (y * from.width + x) * channels];
                for (const uint8_t* end = pixel + channels; pixel != end; ++pixel) {
                    const auto quad = [&](const uint8_t* p) { return p[0] + p[right] + p[below] + p[below + right]; };
                    *mean++ = static_cast<uint8_t>((quad(pixel) + quad(pixel + behind)) / 8);
                }
            }
        }
        if (!texture.writeRegion(to, small.data(), channels * to.width, 0)) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool Texture::generateMipmapLevel(uint32_t level, uint32_t slice) const {
    if (!checkAccess(format->has(TextureFormat::kBoxFilter), "downsampler && \"The CPU cannot filter this format\"") ||
        !checkAccess(!hardware.hasRowStride(), "!hasRowStride() && \"This memory order has a single level\"") ||
        !checkAccess(level >= 1 && level < viewLevelCount,
                     "level > 0 && level < levelCount && \"No such level to generate\"") ||
        !checkAccess(slice < sliceCount(), "slice < sliceCount && \"No such slice to generate\"") ||
        !checkCPUAccessible(*this)) {
        return false;
    }
    const uint32_t source = viewBaseLevel + level - 1;
    const std::optional<TileShape> run = mortonRun(*this, source);
    if (!run) {
        return downsampleRows(*this, slice, level);
    }
    downsampleRuns(*this, slice, source, *run);
    return true;
}

}  // namespace ZQV
