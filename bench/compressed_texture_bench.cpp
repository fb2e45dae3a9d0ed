// Writes and reads whole levels of compressed textures, in bytes per second. Each thread has its own texture.
#include "bench/picture.h"
#include "tests/support/device_fixture.h"

#include <nyxel/texture.h>

namespace ZQV {
namespace {

using bench::kPictureSize;

// Shared by the threads of a run. Setup creates it before they start and Teardown releases it
// after they finish, so the threads themselves never assign it.
Ref<ZQVDeviceBase> device;

void accessWholeLevel(benchmark::State& state, bool writes) {
    if (!bench::havePicture(state)) {
        return;
    }
    constexpr NYQRegion kWhole{{}, {kPictureSize, kPictureSize, 1}};
    constexpr uint64_t kBytesPerRow = 4 * kPictureSize;
    const Ref<NYQTexture> texture = device->newTextureWithDescriptor(
        {.width = kPictureSize, .height = kPictureSize, .compressionType = NYQTextureCompressionType::Always});
    std::vector<uint8_t> pixels = bench::picture();
    // Fills the level before the loop, so that the reading benchmark has the photograph to
    // decompress.
    texture->replaceRegion(kWhole, 0, 0, pixels.data(), kBytesPerRow, 0);
    for (auto _ : state) {
        // Reading overwrites `pixels`, which is why each thread works on its own copy of the
        // picture.
        writes ? texture->replaceRegion(kWhole, 0, 0, pixels.data(), kBytesPerRow, 0)
               : texture->getBytes(pixels.data(), kBytesPerRow, 0, kWhole, 0, 0);
    }
    state.SetBytesProcessed(state.iterations() * pixels.size());
}

benchmark::internal::Benchmark* add(const std::string& name, bool writes) {
    return benchmark::RegisterBenchmark(name.c_str(), accessWholeLevel, writes)
        ->Setup([](const benchmark::State&) { device = newTestDevice(); })
        ->Teardown([](const benchmark::State&) { device = nullptr; })
        ->Unit(benchmark::kMillisecond);
}

[[maybe_unused]] const bool kRegistered = [] {
    for (const bool writes : {true, false}) {
        const std::string name = writes ? "texture/compressed/write/rgba8" : "texture/compressed/read/rgba8";
        add(name, writes);
        // Runs with one and with eight threads. Wall-clock time is used because the threads work
        // at the same time, and their CPU time would not show the throughput they reach together.
        add(name + "_callers", writes)->Threads(1)->Threads(8)->UseRealTime();
    }
    return true;
}();

}  // namespace
}  // namespace ZQV
