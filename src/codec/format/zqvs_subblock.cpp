#include "codec/format/zqvs_subblock.h"

#include <cstring>

namespace ZQV::VantorCompressionGen2 {
namespace {

/// For every two adjacent pixels, calls `copy` with their byte offsets in the picture and in SubblockSamples.
template <size_t kRunBytes, unsigned kSamples, class Copy>
void forEachRun(size_t stride, Copy copy) {
#pragma GCC unroll 16
    for (unsigned run = 0; run < kSubblockSamples / (2 * kSamples); ++run) {
        const Position first = positionOfSample(2 * run);
        copy(first.y * stride + first.x / 2 * kRunBytes, run * kRunBytes);
    }
}

/// The size of `pixels` in samples, as the format arranges them. A pixel's four samples form a square, and two form a
/// row. With two samples, a pixel's right neighbour is put below it, and its lower neighbour to its right.
constexpr Extent workingExtent(Extent pixels, unsigned samples) {
    if (samples == 1) {
        return pixels;
    }
    return samples == 2 ? Extent{2 * pixels.height, pixels.width} : Extent{2 * pixels.width, 2 * pixels.height};
}

Coverage coverageOf(Extent extent) {
    Coverage coverage = 0;
    for (unsigned k = 0; k < kSubblockSamples; ++k) {
        const Position position = positionOfSample(k);
        coverage |= Coverage{position.x < extent.width && position.y < extent.height} << k;
    }
    return coverage;
}

}  // namespace

template <size_t kSampleBytes, unsigned kSamples>
void SubblockShape::useCopies() {
    constexpr size_t kRunBytes = 2 * kSamples * kSampleBytes;
    gatherWhole_ = [](const uint8_t* __restrict rows, size_t stride, uint8_t* __restrict stored) {
        forEachRun<kRunBytes, kSamples>(
            stride, [=](size_t inRows, size_t inStored) { std::memcpy(stored + inStored, rows + inRows, kRunBytes); });
    };
    scatter_ = [](const uint8_t* __restrict stored, uint8_t* __restrict rows, size_t stride) {
        forEachRun<kRunBytes, kSamples>(
            stride, [=](size_t inRows, size_t inStored) { std::memcpy(rows + inRows, stored + inStored, kRunBytes); });
    };
}

template <size_t kSampleBytes>
void SubblockShape::chooseCopies() {
    switch (samples_) {
        case 1: return useCopies<kSampleBytes, 1>();
        case 2: return useCopies<kSampleBytes, 2>();
        default: return useCopies<kSampleBytes, 4>();
    }
}

SubblockShape::SubblockShape(size_t sampleBytes, unsigned samples)
    : pixelBytes_(sampleBytes * samples), samples_(samples) {
    switch (sampleBytes) {
        case 1: chooseCopies<1>(); break;
        case 2: chooseCopies<2>(); break;
        case 4: chooseCopies<4>(); break;
        case 8: chooseCopies<8>(); break;
        default: chooseCopies<16>(); break;
    }
}

Coverage SubblockShape::gatherPart(const uint8_t* rows, size_t stride, Extent valid, uint8_t* stored) const {
    uint8_t whole[kMaxSubblockBytes] = {};
    const size_t pitch = sizeInPixels(samples_).width * pixelBytes_;
    for (unsigned y = 0; y < valid.height; ++y) {
        std::memcpy(whole + y * pitch, rows + y * stride, valid.width * pixelBytes_);
    }
    gatherWhole_(whole, pitch, stored);
    return coverageOf(workingExtent(valid, samples_));
}

}  // namespace ZQV::VantorCompressionGen2
