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

/// What a ray-traced game asks before it streams a structure, while meshes have left holes that begin within a page.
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

/// What the next constant costs in a heap that is full of them. Behind each lies a longer gap, where no buffer may
/// begin.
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
