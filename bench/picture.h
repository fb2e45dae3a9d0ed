// The photograph for the benchmarks of the texture codec, and of other coders to compare it with.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

namespace bench {

inline constexpr unsigned kPictureSize = 2048;

/// RGBA8 pixels with alpha 255, in `kPictureSize` rows and columns. The photograph is repeated to fill them.
const std::vector<uint8_t>& picture();

/// Skips the benchmark if the photograph is not installed.
bool havePicture(benchmark::State& state);

}  // namespace bench
