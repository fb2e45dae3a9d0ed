// Creates render targets, and writes and reads whole uncompressed texture levels on one thread.
#include "bench/loaded_device.h"
#include "bench/yardstick.h"
#include "platform/paneo/paneo.h"

#include <nyxel/texture.h>

namespace {

using namespace nyxel;

constexpr uint32_t kExtent = 2048;

using MakeTexture = Ref<NYQTexture> (*)(NYQDevice&, NYQTextureDescriptor, uint64_t bytes);

// Ignores the byte count, which is a parameter only to fit `MakeTexture`.
Ref<NYQTexture> makeTiled(NYQDevice& device, NYQTextureDescriptor descriptor, uint64_t) {
    return device.newTextureWithDescriptor(descriptor);
}

// Takes the pixel order from a plane that is created first and then backs the texture. `bytes`
// must cover the whole level, which for four bytes per pixel is 2048 * 2048 * 4 = 16 MiB.
Ref<NYQTexture> makeTwiddled(NYQDevice& device, NYQTextureDescriptor descriptor, uint64_t bytes) {
    const PaneoPlaneDescriptor plane{
        .width = kExtent, .height = kExtent, .addressFormat = PaneoAddressFormat::Twiddled, .dataBytes = bytes};
    return device.newTextureWithDescriptor(descriptor, *PaneoCreate({{plane}}), 0);
}

Ref<NYQTexture> makeInterchange(NYQDevice& device, NYQTextureDescriptor descriptor, uint64_t) {
    // copyLevel() turns off `allowGPUOptimizedContents` for every order, so this footprint is all
    // that sets the descriptor apart from that of makeTiled().
    descriptor.compressionFootprint = NYQTextureCompressionFootprint::Percent75;
    return device.newTextureWithDescriptor(descriptor);
}

void copyLevel(benchmark::State& state, MakeTexture make, NYQPixelFormat format, uint64_t elementBytes, bool write) {
    // Rows are tightly packed: 16 bytes per pixel give a pitch of 32 KiB and a level of 64 MiB.
    const uint64_t pitch = kExtent * elementBytes;
    const NYQRegion whole{{}, {kExtent, kExtent, 1}};
    std::vector<uint8_t> pixels(pitch * kExtent, 1);
    const Ref<NYQTexture> texture =
        make(*bench::loadDevice(),
             {.pixelFormat = format, .width = kExtent, .height = kExtent, .allowGPUOptimizedContents = false},
             pixels.size());
    // Fills the texture before the clock starts, so that the read benchmark copies defined
    // contents and one-time costs of the first write are not measured.
    texture->replaceRegion(whole, 0, 0, pixels.data(), pitch, 0);
    for (auto _ : state) {
        write ? texture->replaceRegion(whole, 0, 0, pixels.data(), pitch, 0)
              : texture->getBytes(pixels.data(), pitch, 0, whole, 0, 0);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(pixels.size()));
}

// Each iteration also drops the texture it has created, so the time includes the release.
void createTarget(benchmark::State& state) {
    const Ref<NYQDevice> device = bench::loadDevice();
    const NYQTextureDescriptor descriptor{.width = 1920,
                                          .height = 1080,
                                          .resourceOptions = NYQResourceStorageModePrivate,
                                          .usage = NYQTextureUsageRenderTarget};
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->newTextureWithDescriptor(descriptor));
    }
    bench::reportCostInMemcpyBytes(state);
}

BENCHMARK(createTarget)->Name("texture/create");

// Initializing this variable registers the copy benchmarks before main() runs them. Three orders
// with five formats, less the one skipped, in two directions make 28, with names such as
// "texture/twiddled/read/4".
[[maybe_unused]] const bool registered = [] {
    using enum NYQPixelFormat;
    const std::pair<std::string, MakeTexture> orders[] = {
        {"tiled", makeTiled}, {"twiddled", makeTwiddled}, {"interchange", makeInterchange}};
    // The number is the size of a pixel in bytes. It sets the pitch and ends the benchmark's name,
    // so it must fit the format and differ between formats.
    const std::pair<NYQPixelFormat, uint64_t> formats[] = {{R8, 1}, {RG8, 2}, {RGBA8, 4}, {RGBA16, 8}, {RGBA32F, 16}};
    for (const auto& [order, make] : orders) {
        for (const auto& [format, bytes] : formats) {
            if (make == makeInterchange && format == RGBA32F) {
                continue;  // Interchange, one of the GPU's pixel orders, has no 32-bit channels.
            }
            for (const bool write : {true, false}) {
                const std::string name = "texture/" + order + (write ? "/write/" : "/read/") + std::to_string(bytes);
                benchmark::RegisterBenchmark(name.c_str(), copyLevel, make, format, bytes, write);
            }
        }
    }
    return true;
}();

}  // namespace
