/*
 * Splits a screen axis into tiles of kWarpTileSize physical pixels, each with its own ratio of
 * screen to physical pixels. make() first fills factors_, from the rate of each tile or by
 * grouping pixels, then sums them into starts_, and last checks that each tile's offset fits its
 * table field. The table builders read factors_ and starts_, so they need a finished axis.
 * warpToPhysical() and warpToScreen() work only from the tables of buildParameterTables(), which
 * hold values rounded as in the hardware's tables.
 */
#include "device/objects/zqvs_warp_axis.h"

#include "support/zqvs_math.h"

#include <algorithm>
#include <cmath>

namespace ZQV {
namespace {

float adjustedSample(float sample) {
    constexpr float kBias = 1.0f / 256;
    // NaN is tested first because std::clamp() would let it through. It counts as the full rate.
    return std::isnan(sample) ? 1 : std::clamp(sample + kBias, kMinimumWarpRate, 1.0f);
}

/// The highest rasterization rate within a screen pixel. Between samples, the rate changes linearly.
float interpolatedRate(std::span<const float> samples, uint32_t pixel, uint32_t screenSize) {
    const auto position = [&](uint32_t edge) {
        return static_cast<float>(edge) / static_cast<float>(screenSize) * static_cast<float>(samples.size() - 1);
    };
    const auto sample = [&](float index) {
        return adjustedSample(samples[std::min(static_cast<size_t>(index), samples.size() - 1)]);
    };
    const auto curve = [&](float at) {
        const float below = sample(std::floor(at));
        return below + (sample(std::ceil(at)) - below) * (at - std::floor(at));
    };
    const float left = position(pixel);
    const float right = position(pixel + 1);
    float rate = std::max(curve(left), curve(right));
    for (auto index = static_cast<size_t>(std::ceil(left)); index < static_cast<size_t>(right); ++index) {
        rate = std::max(rate, sample(static_cast<float>(index)));
    }
    return rate;
}

std::vector<float> pixelRates(std::span<const std::span<const float>> layers, uint32_t screenSize,
                              WarpSampleMode mode) {
    std::vector<float> rates(screenSize, kMinimumWarpRate);
    for (const auto samples : layers) {
        for (uint32_t pixel = 0; pixel < screenSize; ++pixel) {
            const float rate =
                mode == WarpSampleMode::PerPixel ? samples[pixel] : interpolatedRate(samples, pixel, screenSize);
            rates[pixel] = std::fmax(rates[pixel], rate);
        }
    }
    return rates;
}

/// Returns how many physical pixels the last tile gets: at least `physicalPixels`. At the tile's scale, kWarpTileSize
/// physical pixels must cover a whole number of screen pixels, as in a full tile. Of the numbers below `fullRate`,
/// takes the highest that fits, and `fullRate` itself if none does.
uint32_t evenLastTile(uint32_t screenPixels, uint32_t physicalPixels) {
    const uint32_t fullRate = std::min(kWarpTileSize, screenPixels);
    if (physicalPixels >= fullRate) {
        return physicalPixels;
    }
    for (uint32_t size = fullRate - 1; size >= physicalPixels; --size) {
        // For 10 screen pixels and at least 3 physical ones, 9 fails (320 % 9 = 5) and 8 fits: a
        // full tile at that scale covers 40 screen pixels. `physicalPixels` must not be 0 here, or
        // `size` could reach 0; the minimum rate in pixelRates() sees to that.
        if (screenPixels * kWarpTileSize % size == 0) {
            return size;
        }
    }
    return fullRate;
}

GpuTileLutEntry locate(std::span<const double> positions, uint32_t screenTile) {
    const double start = screenTile * kWarpTileSize;
    // Finds the last position at or before the screen tile's start. The positions must ascend from
    // 0, or there might be none.
    const auto index = static_cast<size_t>(std::ranges::upper_bound(positions, start) - positions.begin()) - 1;
    const auto halfPixelsTo = [&](size_t next) {
        const bool inside = next < positions.size() && positions[next] - start < kWarpTileSize;
        // Distances count half pixels because a tile of odd width has its midpoint at half a
        // pixel. 0 stands for no position within this screen tile. For positions 0, 40 and 70,
        // screen tile 1 starts at 32 and gets index 0, then the distances 16 and 0.
        return inside ? static_cast<uint32_t>(2 * (positions[next] - start)) : 0;
    };
    return {GpuTileLutEntry::kIndex(index) | GpuTileLutEntry::kNextDistance(halfPixelsTo(index + 1)) |
            GpuTileLutEntry::kSecondDistance(halfPixelsTo(index + 2))};
}

uint32_t tileOf(float coordinate, uint32_t tileCount) {
    const float last = static_cast<float>(std::max(tileCount, 1u) - 1);
    // Negative coordinates and NaN fail the comparison and go to tile 0. Those past the end go to
    // the last tile.
    return coordinate > 0 ? static_cast<uint32_t>(std::min(coordinate / kWarpTileSize, last)) : 0;
}

}  // namespace

std::optional<WarpAxis> WarpAxis::make(std::span<const std::span<const float>> layers, uint32_t screenSize,
                                       WarpSampleMode mode) {
    WarpAxis axis;
    axis.screenTiles_ = divideRoundingUp(screenSize, kWarpTileSize);
    if (axis.screenTiles_ > kMaxWarpTiles) {
        return std::nullopt;
    }
    if (mode == WarpSampleMode::PerTile) {
        axis.cutAtSamples(layers, screenSize);
    } else {
        axis.groupPixels(pixelRates(layers, screenSize, mode), mode);
    }
    // In PerTile mode the last factor is 0 or less if the tiles before it already cover the
    // screen.
    if (axis.factors_.size() > kMaxWarpTiles || std::ranges::min(axis.factors_) <= 0) {
        return std::nullopt;
    }
    axis.locateTiles();
    // The last tile gets the remaining screen pixels. If these are few, its offset for converting coordinates can be
    // too large for the hardware's table. Then use a scale of 1: the offset fits, though the tile exceeds the screen.
    if (!axis.hasRoomForOffset(axis.tileCount() - 1)) {
        // starts_ stays valid, since a tile's start depends only on the factors before it.
        axis.factors_.back() = 1;
    }
    for (uint32_t tile = 0; tile < axis.tileCount(); ++tile) {
        if (!axis.hasRoomForOffset(tile)) {
            return std::nullopt;
        }
    }
    return axis;
}

void WarpAxis::cutAtSamples(std::span<const std::span<const float>> layers, uint32_t screenSize) {
    double width = 1;
    double covered = 0;
    for (size_t tile = 0; tile < layers.front().size(); ++tile) {
        float rate = 0;
        for (const auto samples : layers) {
            rate = std::fmax(rate, samples[tile]);
        }
        if (rate > kMinimumWarpRate) {
            // A rate of 0.3 gives 107 screen pixels. A tile at or below the minimum rate repeats
            // the latest width, which is 1 at first.
            width = std::ceil(kWarpTileSize / rate);
        }
        factors_.push_back(width / kWarpTileSize);
        covered += width;
    }
    // The last tile takes up the difference, so that the widths add up to the screen: rates of 1,
    // 0.5 and 0.25 on 200 pixels give 32, 64 and 128, and the last shrinks by 24 to 104.
    factors_.back() += (screenSize - covered) / kWarpTileSize;
    physicalSize_ = kWarpTileSize * tileCount();
}

void WarpAxis::groupPixels(std::span<const float> rates, WarpSampleMode mode) {
    uint32_t pixels = 0;
    float highest = 0;
    for (const float rate : rates) {
        // Closes the tile if one more pixel, at the highest rate so far, would exceed its physical
        // pixels: at a rate of 0.5, after 64. A tile gets at least one pixel, even if that pixel's
        // rate alone is too high.
        if (pixels > 0 && static_cast<float>(pixels + 1) * std::max(highest, rate) > kWarpTileSize) {
            factors_.push_back(static_cast<double>(pixels) / kWarpTileSize);
            pixels = 0;
            highest = 0;
        }
        highest = std::max(highest, rate);
        ++pixels;
    }
    auto physical =
        static_cast<uint32_t>(std::min<float>(std::ceil(highest * static_cast<float>(pixels)), kWarpTileSize));
    if (mode == WarpSampleMode::Interpolated) {
        physical = evenLastTile(pixels, physical);
    }
    // tileCount() must not include the last tile yet, so this comes before the push. In PerPixel
    // mode, 100 screen pixels at a rate of 0.5 give 32 + 18 = 50.
    physicalSize_ = kWarpTileSize * tileCount() + physical;
    factors_.push_back(static_cast<double>(pixels) / physical);
}

void WarpAxis::locateTiles() {
    double start = 0;
    for (const double factor : factors_) {
        starts_.push_back(start);
        start += std::trunc(kWarpTileSize * factor);
    }
}

double WarpAxis::smallestScale() const {
    return std::min(1.0, 1 / std::ranges::max(factors_));
}

int64_t WarpAxis::offsetCode(uint32_t tile) const {
    const double scale = 1 / factors_[tile];
    // Chosen so that screen * scale + offset is the physical coordinate. If tile 1 starts at 64
    // with a factor of 4, the offset is 32 - 64 / 4 = 16.
    const auto offset = static_cast<float>(tile * kWarpTileSize - starts_[tile] * scale);
    return std::llround(offset * GpuFunctionLutEntry::kOffsetUnit);
}

bool WarpAxis::hasRoomForOffset(uint32_t tile) const {
    return fitsBits(offsetCode(tile), GpuFunctionLutEntry::kOffset.width);
}

GpuFunctionLutEntry WarpAxis::function(uint32_t tile) const {
    using Entry = GpuFunctionLutEntry;
    // The scale is stored less 1, which readers add back. The 0.5 makes the cast round to the
    // nearest code.
    return {static_cast<uint32_t>(Entry::kScaleUnit / factors_[tile] + 0.5 - 1.0), Entry::kOffset(offsetCode(tile))};
}

void WarpAxis::buildGPULUTs(WarpGpuTables& tables, uint32_t axis) const {
    std::vector<double> startsAndMidpoints;
    for (uint32_t tile = 0; tile < tileCount(); ++tile) {
        tables.functions[axis][tile] = function(tile);
        startsAndMidpoints.push_back(starts_[tile]);
        startsAndMidpoints.push_back(starts_[tile] + factors_[tile] * kWarpTileSize / 2);
    }
    for (uint32_t screenTile = 0; screenTile < std::min(screenTiles_ + 1, kMaxWarpTiles); ++screenTile) {
        tables.positions[axis][screenTile] = locate(startsAndMidpoints, screenTile);
        tables.tiles[axis][screenTile] = locate(starts_, screenTile);
    }
}

void WarpAxis::buildParameterTables(WarpInverseTable& inverse, WarpForwardTable& forward) const {
    using Function = GpuFunctionLutEntry;
    for (uint32_t tile = 0; tile <= tileCount(); ++tile) {
        // Decodes the hardware's entry instead of using factors_, so that the CPU's conversions
        // have the same rounding. The extra entry at the end repeats the last tile.
        const Function entry = function(std::min(tile, tileCount() - 1));
        inverse[tile] = {static_cast<float>(Function::kScaleUnit / (entry.scaleCode + 1)),
                         static_cast<float>(Function::kOffset.getSigned(entry.offset)) / Function::kOffsetUnit};
    }
    for (uint32_t screenTile = 0; screenTile < std::min<size_t>(screenTiles_ + 2, forward.size()); ++screenTile) {
        const uint32_t located = locate(starts_, std::min(screenTile, screenTiles_)).word;
        const Function entry = function(GpuTileLutEntry::kIndex.get(located));
        const uint32_t split = GpuTileLutEntry::kNextDistance.get(located);
        forward[screenTile] = {static_cast<float>((entry.scaleCode + 1) / Function::kScaleUnit),
                               WarpForwardEntry::kOffset(entry.offset) |
                                   WarpForwardEntry::kSplit(split != 0 ? split : WarpForwardEntry::kNoSplit)};
    }
}

float warpToPhysical(const WarpForwardTable& table, uint32_t screenTiles, float screen) {
    uint32_t tile = tileOf(screen, screenTiles);
    const auto split = static_cast<float>(WarpForwardEntry::kSplit.get(table[tile].word));
    // The split is in half pixels, hence the division. Beyond it the next entry applies, which is
    // why the table goes past the last screen tile.
    if (screen - static_cast<float>(tile * kWarpTileSize) >= split / 2) {
        ++tile;
    }
    const auto offset = static_cast<float>(WarpForwardEntry::kOffset.getSigned(table[tile].word));
    return screen * table[tile].scale + offset / GpuFunctionLutEntry::kOffsetUnit;
}

float warpToScreen(const WarpInverseTable& table, uint32_t physicalTiles, float physical) {
    const WarpInverseEntry& entry = table[tileOf(physical, physicalTiles)];
    // Undoes warpToPhysical(): with a scale of 4 and an offset of 16, physical 40 is screen 96.
    return entry.scale * (physical - entry.offset);
}

}  // namespace ZQV
