// The yardstick for costs that have no peer: how many bytes memcpy moves in the same time on this machine.
#pragma once

#include <benchmark/benchmark.h>

namespace bench {

/// Adds the counter "memcpy_bytes", the cost of one item, and the rate of items. Call it after the timed loop.
void reportCostInMemcpyBytes(benchmark::State& state, int64_t itemsPerIteration = 1);

/// Copies 16 MiB in each iteration.
void peerMemcpy(benchmark::State& state);

}  // namespace bench
