// The seeds of random tests. The environment variables WALK_SEED and WALK_COUNT set the first one and their number.
#pragma once

#include "tests/support/process.h"

#include <cstdint>
#include <numeric>
#include <vector>

namespace nyxel::test {

inline std::vector<uint32_t> walkSeeds(uint32_t first, uint32_t count) {
    std::vector<uint32_t> seeds(numberFromEnvironment("WALK_COUNT", count));
    std::iota(seeds.begin(), seeds.end(), static_cast<uint32_t>(numberFromEnvironment("WALK_SEED", first)));
    return seeds;
}

}  // namespace nyxel::test
