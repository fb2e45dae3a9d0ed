/*
 * Times the path from the bytes of a program image to a linked program: deserializing, placing,
 * relocating and linking. The image is built once, before the loop. Each iteration starts again
 * from those bytes with a new reply, placement and result, so nothing carries over.
 */
#include "bench/yardstick.h"
#include "compiler/linker/zqvs_dynamic_loader.h"
#include "tests/support/device_fixture.h"
#include "tests/support/placed_image.h"
#include "tests/support/test_image.h"

namespace ZQV::DynamicLoader {
namespace {

/// Each function has metadata, and one relocation that refers to a distant function.
std::vector<uint8_t> imageOf(int64_t functions) {
    using enum RelocationType;
    // The modulo keeps every reference inside the image. With 1000 functions, the one with index 1
    // refers to index 7919, which becomes "function_919".
    const auto nameOf = [&](int64_t index) { return "function_" + std::to_string(index % functions); };
    test::TestImage image;
    for (int64_t i = 0; i < functions; ++i) {
        image.function(nameOf(i), "temporary_registers: 8");
        // The type follows from the index, so the four relocation types are equally frequent and
        // the image is the same in every run.
        const RelocationType type = std::array{Call, AddressLow, AddressHigh, GotAddress}[static_cast<size_t>(i % 4)];
        type == Call ? image.call(nameOf(i * 7919)) : image.load(type, nameOf(i * 7919));
    }
    return image.build();
}

void parseAndLink(benchmark::State& state) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const std::vector<uint8_t> image = imageOf(state.range(0));
    for (auto _ : state) {
        ZQKDeserializedReply reply;
        if (!reply.deserialize(image)) {
            return state.SkipWithError("the image is refused");
        }
        test::PlacedImage placed(reply, Device::of(*device), "image", uint64_t{1} << 36);
        placed.linkInfo.applyInternalRelocations(placed.sections, ImageRole::Program);

        RuntimeState result;
        const ModuleInfo modules[] = {{&placed.linkInfo, placed.sections}};
        const EntryPointInfo entryPoints[] = {{&result, &result}};
        if (!load(Device::of(*device), {modules, modules, entryPoints})) {
            return state.SkipWithError("the link fails");
        }
    }
    bench::reportCostInMemcpyBytes(state, state.range(0));
}
BENCHMARK(parseAndLink)->Name("compiler/link")->Arg(1000)->Arg(10000)->Arg(100000);

}  // namespace
}  // namespace ZQV::DynamicLoader
