// The geometry of a subblock: 32 samples, however many a pixel has. Encoders and decoders see them as an array of 8 by
// 4 in four regions of 4 by 2. The samples are stored region by region, and each region as two quads of 2 by 2: the
// first row of the array has the stored samples 0, 1, 4, 5, 16, 17, 20 and 21.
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

    /// The sample from which the `Neighbor` predictor predicts this one, in a tree whose root is at (3, 1).
    constexpr Position getNeighbor() const {
        constexpr Position neighbors[4][8] = {
            {{1, 0}, {2, 0}, {3, 1}, {3, 1}, {3, 1}, {4, 0}, {5, 0}, {6, 0}},
            {{1, 1}, {2, 1}, {3, 1}, {3, 1}, {3, 1}, {4, 1}, {5, 1}, {6, 1}},
            {{1, 2}, {2, 2}, {3, 1}, {3, 1}, {3, 1}, {4, 2}, {5, 2}, {6, 2}},
            {{1, 3}, {2, 2}, {2, 2}, {3, 2}, {4, 2}, {4, 2}, {5, 3}, {6, 3}},
        };
        return neighbors[y][x];
    }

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

/// Bit k is set if the k-th sample that a subblock stores belongs to a pixel inside the picture.
using Coverage = uint32_t;
inline constexpr Coverage kFullCoverage = ~Coverage{0};

constexpr uint8_t regionCoverage(Coverage coverage, unsigned region) {
    return static_cast<uint8_t>(coverage >> region * kRegionSamples);
}

/// Readers and writers of bit streams may access this many bytes behind the stream's end.
inline constexpr size_t kStreamSlackBytes = 16;
inline constexpr size_t kMaxSubblockBytes = kSubblockSamples * kMaxComponents * sizeof(uint32_t);

/// A subblock's uncompressed samples, in the order in which the compressed format stores them.
struct SubblockSamples {
    alignas(16) uint8_t bytes[kMaxSubblockBytes + kStreamSlackBytes];
};

/// Copies a subblock's samples between the rows of a picture and the order in which the compressed format stores them.
class SubblockShape {
public:
    SubblockShape(size_t sampleBytes, unsigned samples);

    static constexpr Extent sizeInPixels(unsigned samples) { return {samples == 1 ? 8u : 4u, samples == 4 ? 2u : 4u}; }

    /// Reads only the top left `valid` pixels. All other samples become 0.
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
