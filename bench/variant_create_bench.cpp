/*
 * Times the creation of one compute and one fragment program variant from replies that were
 * compiled beforehand, so compilation is not part of the result. Both are destroyed again in each
 * pass. The benchmark compares the number of heap chunks before and after the loop and reports an
 * error if it has changed.
 */
#include "bench/yardstick.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "programs/variants/zqvs_fragment_variants.h"
#include "tests/support/compiled_function.h"
#include "tests/support/device_fixture.h"

namespace ZQV {
namespace {

// Lacks the outer braces, so that each kernel or fragment description can add its own fields.
const std::string kBindings = R"(name: "f", buffers: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15],
    textures: [{slot: 0}, {slot: 1}, {slot: 2}, {slot: 3}, {slot: 4}, {slot: 5}, {slot: 6}, {slot: 7}],
    samplers: [0, 1, 2, 3])";

size_t chunkCount(HeapSet& heaps) {
    size_t count = 0;
    for (Heap* heap : {&heaps.generic, &heaps.code, &heaps.indirectGeneric, &heaps.indirectCode}) {
        heap->forEachChunk([&](TravikNyxelResource&) { ++count; });
    }
    return count;
}

void createVariants(benchmark::State& state) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    Device& core = Device::of(*device);
    const FragmentProgramKey key;
    const test::CompiledFunction kernel(ComputeProgramKey(), "{" + kBindings + "}");
    const test::CompiledFunction fragment(key, "{" + kBindings + R"(, type: Fragment, varyings: [{name: "uv"}]})");
    const auto create = [&] {
        ComputeProgramVariant(core, kernel.reply());
        FragmentProgramVariant(core, fragment.reply(), key);
    };

    // Lets the heaps get the chunks they need before these are counted and the timing starts.
    create();
    const size_t chunks = chunkCount(core.heaps);
    for (auto _ : state) {
        create();
    }
    if (chunkCount(core.heaps) != chunks) {
        state.SkipWithError("the heaps grew");
    }
    bench::reportCostInMemcpyBytes(state);
}
BENCHMARK(createVariants)->Name("programs/variant_create");

}  // namespace
}  // namespace ZQV
