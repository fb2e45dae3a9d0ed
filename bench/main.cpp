#include "bench/yardstick.h"

BENCHMARK(bench::peerMemcpy)->Name("peer/memcpy");

BENCHMARK_MAIN();
