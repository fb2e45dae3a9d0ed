// One allocation and its release, with few and with many others live. The cost must hardly depend on that number.
#include "bench/yardstick.h"
#include "memory/zqvs_device_memory.h"
#include "platform/travik/memory/address_space.h"

#include <random>

namespace ZQV {
namespace {

template <class Allocate>
void allocateAmongOthers(benchmark::State& state, Allocate allocate) {
    TravikDevice device;
    DeviceMemory memory(device);
    std::vector<decltype(allocate(memory))> live(state.range(0));
    std::ranges::generate(live, [&] { return allocate(memory); });

    // Each round replaces another of the live ones, as a long-running application does.
    size_t victim = 0;
    for (auto _ : state) {
        live[victim] = {};
        live[victim] = allocate(memory);
        victim = (victim + 1) % live.size();
    }
    bench::reportCostInMemcpyBytes(state);
}

void indexPool(benchmark::State& state) {
    allocateAmongOthers(state, [](DeviceMemory& memory) { return Mempool::RangeAllocation(memory.samplerHeap); });
}

void heap(benchmark::State& state) {
    allocateAmongOthers(state, [](DeviceMemory& memory) { return memory.heaps.generic.allocateImpl(96); });
}

/// Of a large resource, while small ones lie all over the addresses.
void addresses(benchmark::State& state) {
    TravikDevice device;
    TravikAddressSpace& space = device.addressSpace();
    std::mt19937_64 random(1);
    std::vector<Ref<TravikAllocation>> live(state.range(0));
    for (Ref<TravikAllocation>& small : live) {
        small = space.allocate(1, nullptr, {.pinnedAddress = 128 * GiB + random() % (896 * GiB)});
    }
    for (auto _ : state) {
        space.allocate(64 * MiB, nullptr, {});
    }
    bench::reportCostInMemcpyBytes(state);
}

BENCHMARK(indexPool)->Name("memory/index_pool")->Arg(1000)->Arg(100'000);
BENCHMARK(heap)->Name("memory/heap")->Arg(1000)->Arg(100'000);
BENCHMARK(addresses)->Name("memory/addresses")->Arg(1000)->Arg(100'000);

}  // namespace
}  // namespace ZQV
