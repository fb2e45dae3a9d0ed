/*
 * Times three parts of the ray tracing interface: computing the sizes of acceleration structures,
 * building many small ones, and replacing function tables. The first two share meshesOf(), which
 * describes the geometry. Each benchmark creates its objects before the loop and takes the problem
 * size from its argument.
 */
#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/command_queue.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/function_table.h>
#include <nyxel/library.h>

namespace bench {
namespace {

using namespace nyxel;

// Describes `geometries` meshes that are copies of one descriptor, so all refer to the same vertex
// buffer and its size does not grow with the count.
NYQPrimitiveAccelerationStructureDescriptor meshesOf(NYQDevice& device, int64_t geometries) {
    NYQAccelerationStructureTriangleGeometryDescriptor mesh;
    mesh.triangleCount = 100;
    // 100 triangles have 300 vertices of 12 bytes each, which makes 3600 bytes.
    mesh.vertexBuffer = {device.newBufferWithLength(300 * 12)};
    NYQPrimitiveAccelerationStructureDescriptor descriptor;
    descriptor.geometryDescriptors.assign(geometries, mesh);
    return descriptor;
}

void structureSizes(benchmark::State& state) {
    const auto device = loadDevice();
    const auto descriptor = meshesOf(*device, state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->accelerationStructureSizesWithDescriptor(descriptor));
    }
    reportCostInMemcpyBytes(state, state.range(0));
}
BENCHMARK(structureSizes)->Name("raytracing/sizes")->Arg(1)->Arg(100)->Arg(10000);

/// Encodes and commits builds of small acceleration structures, each with its own part of one scratch buffer.
void encodeBuilds(benchmark::State& state) {
    const auto device = loadDevice();
    const auto queue = device->newCommandQueue();
    const auto descriptor = meshesOf(*device, 1);
    const auto sizes = device->accelerationStructureSizesWithDescriptor(descriptor);
    // Build i gets the range that starts at i times the scratch size, so 16 builds fill the buffer
    // exactly and no two overlap.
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
        // The next iteration builds into the same structures and scratch buffer, so this one must
        // be finished first. The wait is part of the measured time.
        commandBuffer->waitUntilCompleted();
    }
    reportCostInMemcpyBytes(state, state.range(0));
}
BENCHMARK(encodeBuilds)->Name("raytracing/encode_builds")->Arg(16)->Arg(256)->Arg(4096);

/// Replaces one function table after another. The number of tables must hardly affect the cost.
void replaceFunctionTables(benchmark::State& state) {
    const auto device = loadDevice();
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction =
        device->newLibraryWithSource(R"({functions: [{name: "main"}]})", nullptr)->newFunctionWithName("main");
    const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    std::vector<Ref<NYQIntersectionFunctionTable>> tables(state.range(0));
    const auto replace = [&](Ref<NYQIntersectionFunctionTable>& table) {
        // Releases the old table before the new one is created. A plain assignment would keep both
        // alive for a moment, and the new table could not take the old one's place.
        table.reset();
        table = pipeline->newIntersectionFunctionTableWithDescriptor({{.functionCount = 64}});
    };
    std::ranges::for_each(tables, replace);
    size_t victim = 0;
    for (auto _ : state) {
        replace(tables[victim]);
        // Goes round the tables in order of age: with 100 of them, iteration 100 replaces the
        // table of iteration 0.
        victim = (victim + 1) % tables.size();
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(replaceFunctionTables)->Name("raytracing/function_tables")->Arg(100)->Arg(10'000);

}  // namespace
}  // namespace bench
