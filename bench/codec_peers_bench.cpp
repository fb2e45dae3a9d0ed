// Coders to compare the texture codec with: a fast lossless one, and one with blocks of fixed size.
#include "bench/picture.h"

#include <cstdlib>
#include <cstring>
#include <memory>

#define QOI_IMPLEMENTATION
#define QOI_NO_STDIO
#include <qoi.h>
#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>

namespace bench {
namespace {

using Allocation = std::unique_ptr<void, decltype(&std::free)>;

// Stores the length of the stream in `bytes`. QOI allocates the stream with malloc(), so it has to
// be released with free().
Allocation encodeQoi(int& bytes) {
    const qoi_desc description{kPictureSize, kPictureSize, 4, QOI_SRGB};
    return {qoi_encode(picture().data(), &description, &bytes), std::free};
}

void qoiEncode(benchmark::State& state) {
    if (!havePicture(state)) {
        return;
    }
    int bytes = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(encodeQoi(bytes));
    }
    // Counts the pixels rather than the stream, as the benchmarks of the texture codec do.
    state.SetBytesProcessed(state.iterations() * picture().size());
    state.counters["stored_bytes"] = bytes;
}

void qoiDecode(benchmark::State& state) {
    if (!havePicture(state)) {
        return;
    }
    int bytes = 0;
    // Encoded once before the loop, so that only decoding is timed.
    const Allocation stream = encodeQoi(bytes);
    qoi_desc description;
    for (auto _ : state) {
        benchmark::DoNotOptimize(Allocation(qoi_decode(stream.get(), bytes, &description, 4), std::free));
    }
    state.SetBytesProcessed(state.iterations() * picture().size());
}

void bc3Encode(benchmark::State& state) {
    if (!havePicture(state)) {
        return;
    }
    constexpr size_t kStride = 4 * kPictureSize, kBlockRowBytes = 16, kBlockBytes = 16;
    // A block turns 4 by 4 pixels, or 64 bytes, into 16 bytes, a quarter of the picture's size.
    std::vector<uint8_t> blocks(picture().size() / 4);
    for (auto _ : state) {
        uint8_t* next = blocks.data();
        for (size_t y = 0; y < kPictureSize; y += 4) {
            // Here x counts bytes and y counts rows: 16 bytes are four pixels.
            for (size_t x = 0; x < kStride; x += kBlockRowBytes, next += kBlockBytes) {
                uint8_t block[4][kBlockRowBytes];
                for (size_t row = 0; row < 4; ++row) {
                    // The rows of a block are kStride apart in the picture, but the encoder reads
                    // 64 adjacent bytes, so they are gathered first.
                    std::memcpy(block[row], &picture()[(y + row) * kStride + x], kBlockRowBytes);
                }
                // The 1 asks for alpha, which makes this a BC3 block of 16 bytes instead of a BC1
                // block of 8.
                stb_compress_dxt_block(next, &block[0][0], 1, STB_DXT_NORMAL);
            }
        }
        benchmark::DoNotOptimize(blocks);
    }
    state.SetBytesProcessed(state.iterations() * picture().size());
}

BENCHMARK(qoiEncode)->Name("peer/qoi/encode")->Unit(benchmark::kMillisecond);
BENCHMARK(qoiDecode)->Name("peer/qoi/decode")->Unit(benchmark::kMillisecond);
BENCHMARK(bc3Encode)->Name("peer/bc3/encode")->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bench
