// The photograph that the codec's benchmarks and their peers work on.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

namespace bench {

inline constexpr unsigned kPictureSize = 2048;

/// `kPictureSize` squared RGBA8 pixels with alpha 255, tiled from the top left corner of the photograph.
const std::vector<uint8_t>& picture();

/// Skips the benchmark if the photograph is not installed.
bool havePicture(benchmark::State& state);

}  // namespace bench
