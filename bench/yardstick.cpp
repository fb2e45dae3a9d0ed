#include "bench/yardstick.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

namespace bench {
namespace {

constexpr size_t kCopyBytes = size_t{16} << 20;

struct CopyBuffers {
    void copy() {
        std::memcpy(destination.data(), source.data(), kCopyBytes);
        benchmark::DoNotOptimize(destination.data());
        benchmark::ClobberMemory();
    }

    std::vector<char> source = std::vector<char>(kCopyBytes, 1);
    std::vector<char> destination = std::vector<char>(kCopyBytes, 2);
};

/// The median of several copies, so that one preempted copy does not skew every report.
double measureMemcpyBytesPerSecond() {
    CopyBuffers buffers;
    std::vector<double> seconds(31);
    for (double& sample : seconds) {
        const auto start = std::chrono::steady_clock::now();
        buffers.copy();
        sample = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    }
    std::ranges::sort(seconds);
    return kCopyBytes / seconds[seconds.size() / 2];
}

}  // namespace

void reportCostInMemcpyBytes(benchmark::State& state, int64_t itemsPerIteration) {
    static const double bytesPerSecond = measureMemcpyBytesPerSecond();
    state.SetItemsProcessed(state.iterations() * itemsPerIteration);
    // The benchmark library reports an inverted rate as seconds / (iterations * value). With this value, that is the
    // number of bytes that memcpy copies in the time of one item.
    state.counters["memcpy_bytes"] =
        benchmark::Counter(static_cast<double>(itemsPerIteration) / bytesPerSecond,
                           benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void peerMemcpy(benchmark::State& state) {
    CopyBuffers buffers;
    for (auto _ : state) {
        buffers.copy();
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kCopyBytes));
}

}  // namespace bench
