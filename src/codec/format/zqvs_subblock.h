// The geometry of a subblock, which has 32 samples at any sample count. The coders see them as an array of 8 by 4 in
// four regions of 4 by 2. Stored order is region by region, each as two quads of 2 by 2.
#pragma once

#include "codec/format/zqvs_pixel_format_info.h"

namespace ZQV::VantorCompressionGen2 {

struct Extent {
    unsigned width = 0;
    unsigned height = 0;

    bool operator==(const Extent&) const = default;
};

struct Position {
    uint8_t x = 0;
    uint8_t y = 0;

    /// The sample from which the `Neighbor` predictor predicts this one. All samples form a tree with four levels,
    /// whose root is at (3, 1).
    constexpr Position getNeighbor() const {
        constexpr Position neighbors[4][8] = {
            {{1, 0}, {2, 0}, {3, 1}, {3, 1}, {3, 1}, {4, 0}, {5, 0}, {6, 0}},
            {{1, 1}, {2, 1}, {3, 1}, {3, 1}, {3, 1}, {4, 1}, {5, 1}, {6, 1}},
            {{1, 2}, {2, 2}, {3, 1}, {3, 1}, {3, 1}, {4, 2}, {5, 2}, {6, 2}},
            {{1, 3}, {2, 2}, {2, 2}, {3, 2}, {4, 2}, {4, 2}, {5, 3}, {6, 3}},
        };
        return neighbors[y][x];
    }

    /// The inverse of `positionOfSample`.
    constexpr unsigned storedIndex() const {
        return (x & 1) | (y & 1) << 1 | (x & 2) << 1 | (y & 2) << 2 | (x & 4) << 2;
    }
};

inline constexpr Position kRegionOffset[kRegions] = {{0, 0}, {0, 2}, {4, 0}, {4, 2}};
inline constexpr Position kSampleOffsets[kRegionSamples] = {{0, 0}, {1, 0}, {0, 1}, {1, 1},
                                                            {2, 0}, {3, 0}, {2, 1}, {3, 1}};

constexpr Position positionOfSample(unsigned storedIndex) {
    const Position region = kRegionOffset[storedIndex / kRegionSamples];
    const Position offset = kSampleOffsets[storedIndex % kRegionSamples];
    return {static_cast<uint8_t>(region.x + offset.x), static_cast<uint8_t>(region.y + offset.y)};
}

/// Bit k is set if sample k in stored order belongs to a valid pixel.
using Coverage = uint32_t;
inline constexpr Coverage kFullCoverage = ~Coverage{0};

constexpr uint8_t regionCoverage(Coverage coverage, unsigned region) {
    return static_cast<uint8_t>(coverage >> region * kRegionSamples);
}

/// Bit streams access 64 bits at a time, and so up to this many bytes behind their last bit.
inline constexpr size_t kStreamSlackBytes = 16;
inline constexpr size_t kMaxSubblockBytes = kSubblockSamples * kMaxComponents * sizeof(uint32_t);

/// A subblock's samples in stored order, each with the same bytes as in the caller's rows.
struct SubblockSamples {
    alignas(16) uint8_t bytes[kMaxSubblockBytes + kStreamSlackBytes];
};

/// Copies subblocks between the caller's rows and stored order, for one sample size and sample count.
class SubblockShape {
public:
    SubblockShape(size_t sampleBytes, unsigned samples);

    static constexpr Extent sizeInPixels(unsigned samples) { return {samples == 1 ? 8u : 4u, samples == 4 ? 2u : 4u}; }

    /// Reads only valid pixels. All other samples become 0.
    Coverage gather(const uint8_t* rows, size_t stride, Extent valid, uint8_t* stored) const {
        if (valid != sizeInPixels(samples_)) {
            return gatherPart(rows, stride, valid, stored);
        }
        gatherWhole_(rows, stride, stored);
        return kFullCoverage;
    }

    void scatter(const uint8_t* stored, uint8_t* rows, size_t stride) const { scatter_(stored, rows, stride); }

private:
    Coverage gatherPart(const uint8_t* rows, size_t stride, Extent valid, uint8_t* stored) const;
    template <size_t kSampleBytes>
    void chooseCopies();
    template <size_t kSampleBytes, unsigned kSamples>
    void useCopies();

    size_t pixelBytes_;
    unsigned samples_;
    void (*gatherWhole_)(const uint8_t* rows, size_t stride, uint8_t* stored) = nullptr;
    void (*scatter_)(const uint8_t* stored, uint8_t* rows, size_t stride) = nullptr;
};

}  // namespace ZQV::VantorCompressionGen2
