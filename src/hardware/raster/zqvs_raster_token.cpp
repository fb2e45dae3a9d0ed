/*
 * Turns viewports into a state record for the GPU: a centre and half size for each viewport, a
 * flag for overlap, and a header that holds the count. wholeTarget() fills a complete token, while
 * setViewports() leaves the clip words to its caller. emit() then copies out only the elements
 * that the header counts, so the count must be right before it runs.
 */
#include "hardware/raster/zqvs_raster_token.h"

#include <algorithm>
#include <cfloat>

namespace ZQV::PPPEncoderGen6 {
namespace {

// Converting a double beyond the range of float is undefined behaviour, so huge viewports are
// limited first.
double clampToFloatRange(double value) {
    return std::clamp<double>(value, -FLT_MAX, FLT_MAX);
}

// A viewport at (0, 0) of 1920 x 1080 gives centre (960, 540) and half sizes 960 and -540. The
// minus sign flips Y, so +1 lands on row 0.
ViewportTransform transformOf(const NYQViewport& viewport) {
    const auto halfWidth = static_cast<float>(clampToFloatRange(viewport.width) * 0.5);
    const auto halfHeight = static_cast<float>(clampToFloatRange(viewport.height) * 0.5);
    return {static_cast<float>(clampToFloatRange(viewport.originX)) + halfWidth,
            halfWidth,
            static_cast<float>(clampToFloatRange(viewport.originY)) + halfHeight,
            -halfHeight,
            static_cast<float>(viewport.znear),
            static_cast<float>(viewport.zfar - viewport.znear)};
}

/// The intervals are open, and their lengths may be negative.
bool intervalsIntersect(double firstOrigin, double firstLength, double secondOrigin, double secondLength) {
    // The braces select the overload of std::minmax that returns values. The one with two
    // arguments would return a reference to the temporary sum.
    const auto [firstStart, firstEnd] = std::minmax({firstOrigin, firstOrigin + firstLength});
    const auto [secondStart, secondEnd] = std::minmax({secondOrigin, secondOrigin + secondLength});
    // Both tests are strict, so viewports that only share an edge, such as 0 to 10 and 10 to 20,
    // do not overlap.
    return firstStart < secondEnd && secondStart < firstEnd;
}

bool anyViewportsOverlap(std::span<const NYQViewport> viewports) {
    for (size_t later = 1; later < viewports.size(); ++later) {
        const NYQViewport& one = viewports[later];
        for (const NYQViewport& other : viewports.first(later)) {
            if (intervalsIntersect(one.originX, one.width, other.originX, other.width) &&
                intervalsIntersect(one.originY, one.height, other.originY, other.height)) {
                return true;
            }
        }
    }
    return false;
}

}  // namespace

RasterToken RasterToken::wholeTarget(uint32_t width, uint32_t height) {
    RasterToken token;
    token.clipWords[0] = TileClipWords::make({0, width, 0, height});
    token.transforms[0] = transformOf({.width = static_cast<double>(width), .height = static_cast<double>(height)});
    return token;
}

// The header stores the count minus one, so there must be at least one viewport. Three are stored
// as 2.
void RasterToken::setViewports(std::span<const NYQViewport> viewports) {
    viewports = viewports.first(std::min<size_t>(viewports.size(), kMaxViewports));
    StateRecordHeader::ViewportCount.set(header, viewports.size() - 1);
    std::ranges::transform(viewports, transforms.begin(), transformOf);
    kViewportsOverlap.set(flags, anyViewportsOverlap(viewports));
}

// `out` needs room for byteSize() bytes, which is 40 for one viewport. The arrays have a fixed
// capacity, so each part is copied separately to leave no gaps.
uint32_t* RasterToken::emit(uint32_t* out) const {
    const auto append = [&out](const void* words, size_t bytes) {
        std::memcpy(out, words, bytes);
        out += bytes / sizeof *out;
    };
    append(&header, sizeof header);
    append(clipWords.data(), viewportCount() * sizeof(uint64_t));
    append(&flags, sizeof flags);
    append(transforms.data(), viewportCount() * sizeof(ViewportTransform));
    return out;
}

}  // namespace ZQV::PPPEncoderGen6
