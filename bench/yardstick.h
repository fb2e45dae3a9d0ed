// A unit for the cost of an operation: the number of bytes that memcpy copies in the same time on this machine.
#pragma once

#include <benchmark/benchmark.h>

namespace bench {

/// Reports the rate of items, and how many bytes memcpy copies in the time of one. Call this after the timed loop.
void reportCostInMemcpyBytes(benchmark::State& state, int64_t itemsPerIteration = 1);

void peerMemcpy(benchmark::State& state);

}  // namespace bench
