// Allocates and releases while few or many other allocations are live. The cost must hardly depend on their number.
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

    // Replaces the oldest allocation each time, like a long-running application.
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

/// Allocates addresses for a large resource, with small ones spread over the whole address space.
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

/// Looks for heap memory that is aligned to 16 KiB, as for an acceleration structure, among free ranges that are not.
void heapRoom(benchmark::State& state) {
    constexpr uint64_t kMeshBytes = 20 * KiB;
    RangeAllocator heap(kMeshBytes / 2, (2 * state.range(0) + 1) * kMeshBytes, RangeAllocator::Packing::Tight);
    std::vector<uint64_t> meshes(2 * state.range(0));
    std::ranges::generate(meshes, [&] { return *heap.allocate(kMeshBytes, 256); });
    for (size_t i = 0; i < meshes.size(); i += 2) {
        heap.free(meshes[i], kMeshBytes);
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(heap.largestFreePiece(16 * KiB));
        benchmark::DoNotOptimize(heap.allocate(kMeshBytes, 16 * KiB));
    }
    bench::reportCostInMemcpyBytes(state);
}

/// Tries to allocate in a heap whose gaps are all long enough, but not aligned.
void fullHeap(benchmark::State& state) {
    RangeAllocator heap(0, state.range(0) * 256, RangeAllocator::Packing::Tight);
    while (heap.allocate(64, 256)) {
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(heap.allocate(64, 256));
    }
    bench::reportCostInMemcpyBytes(state);
}

BENCHMARK(indexPool)->Name("memory/index_pool")->Arg(1000)->Arg(100'000);
BENCHMARK(heap)->Name("memory/heap")->Arg(1000)->Arg(100'000);
BENCHMARK(addresses)->Name("memory/addresses")->Arg(1000)->Arg(100'000);
BENCHMARK(heapRoom)->Name("memory/heap_room")->Arg(1000)->Arg(100'000);
BENCHMARK(fullHeap)->Name("memory/full_heap")->Arg(1000)->Arg(100'000);

}  // namespace
}  // namespace ZQV
