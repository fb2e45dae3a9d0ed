// A unit for the cost of an operation: the number of bytes that memcpy copies in the same time on this machine.
#pragma once

#include <benchmark/benchmark.h>

namespace bench {

/// Reports the cost of one item, as the counter "memcpy_bytes", and the rate of items. Call this after the timed loop.
void reportCostInMemcpyBytes(benchmark::State& state, int64_t itemsPerIteration = 1);

/// Copies 16 MiB in each iteration.
void peerMemcpy(benchmark::State& state);

}  // namespace bench
