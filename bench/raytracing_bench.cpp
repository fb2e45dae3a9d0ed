#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/command_queue.h>

namespace bench {
namespace {

using namespace nyxel;

NYQPrimitiveAccelerationStructureDescriptor meshesOf(NYQDevice& device, int64_t geometries) {
    NYQAccelerationStructureTriangleGeometryDescriptor mesh;
    mesh.triangleCount = 100;
    mesh.vertexBuffer = {device.newBufferWithLength(300 * 12)};
    NYQPrimitiveAccelerationStructureDescriptor descriptor;
    descriptor.geometryDescriptors.assign(geometries, mesh);
    return descriptor;
}

/// The size query, for each geometry.
void structureSizes(benchmark::State& state) {
    const auto device = loadDevice();
    const auto descriptor = meshesOf(*device, state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->accelerationStructureSizesWithDescriptor(descriptor));
    }
    reportCostInMemcpyBytes(state, state.range(0));
}
BENCHMARK(structureSizes)->Name("raytracing/sizes")->Arg(1)->Arg(100)->Arg(10000);

/// Encodes, flushes and commits small builds that lie side by side in one scratch buffer.
void encodeBuilds(benchmark::State& state) {
    const auto device = loadDevice();
    const auto queue = device->newCommandQueue();
    const auto descriptor = meshesOf(*device, 1);
    const auto sizes = device->accelerationStructureSizesWithDescriptor(descriptor);
    const auto scratch = device->newBufferWithLength(state.range(0) * sizes.buildScratchBufferSize);
    std::vector<Ref<NYQAccelerationStructure>> structures(state.range(0));
    for (auto& structure : structures) {
        structure = device->newAccelerationStructureWithSize(sizes.accelerationStructureSize);
    }
    for (auto _ : state) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        for (size_t i = 0; i < structures.size(); ++i) {
            encoder->buildAccelerationStructure(*structures[i], descriptor, *scratch, i * sizes.buildScratchBufferSize);
        }
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
    }
    reportCostInMemcpyBytes(state, state.range(0));
}
BENCHMARK(encodeBuilds)->Name("raytracing/encode_builds")->Arg(16)->Arg(256)->Arg(4096);

}  // namespace
}  // namespace bench
