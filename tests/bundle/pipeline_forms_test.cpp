// Whether a program waits for a pipeline or is called back, it gets the same.
#include "platform/system/work_queue.h"
#include "tests/support/device_fixture.h"

#include <nyxel/nyxel.h>

namespace ZQV {
namespace {

auto make(NYQDevice& device, const NYQComputePipelineDescriptor& descriptor, auto... rest) {
    return device.newComputePipelineStateWithDescriptor(descriptor, rest...);
}
auto make(NYQDevice& device, const NYQRenderPipelineDescriptor& descriptor, auto... rest) {
    return device.newRenderPipelineStateWithDescriptor(descriptor, rest...);
}
auto make(NYQDevice& device, const NYQMeshRenderPipelineDescriptor& descriptor, auto... rest) {
    return device.newRenderPipelineStateWithMeshDescriptor(descriptor, rest...);
}
auto make(NYQDevice& device, const NYQTileRenderPipelineDescriptor& descriptor, auto... rest) {
    return device.newRenderPipelineStateWithTileDescriptor(descriptor, rest...);
}

template <class Reflection>
void expectTheSameInBothWays(NYQDevice& device, auto descriptor) {
    descriptor.binaryArchives = {device.newBinaryArchiveWithDescriptor({}, nullptr)};
    for (const bool fails : {false, true}) {
        const NYQPipelineOptions options =
            NYQPipelineOption::kReflectionMask | (fails ? NYQPipelineOption::kFailOnBinaryArchiveMiss : 0);
        int outcomes = 0;
        const auto check = [&](const auto& pipeline, const Ref<Reflection>& reflection, const Ref<NYQError>& error) {
            EXPECT_EQ((std::array{bool(pipeline), bool(reflection), !error}), (std::array{!fails, !fails, !fails}));
            ++outcomes;
        };
        Ref<Reflection> reflection;
        Ref<NYQError> error;
        const auto pipeline = make(device, descriptor, options, &reflection, &error);
        check(pipeline, reflection, error);
        make(device, descriptor, options, check);
        sys::waitUntilIdle();
        EXPECT_EQ(outcomes, 2);
    }
}

TEST(PipelineForms, OptionsCountInBoth) {
    const Ref<NYQDevice> device = newTestDevice();
    const auto library = device->newLibraryWithSource(
        R"({functions: [{name: "kernel"}, {name: "vertex", type: Vertex}, {name: "mesh", type: Mesh}]})", nullptr);
    NYQComputePipelineDescriptor compute;
    compute.computeFunction = library->newFunctionWithName("kernel");
    expectTheSameInBothWays<NYQComputePipelineReflection>(*device, compute);
    NYQRenderPipelineDescriptor render;
    render.vertexFunction = library->newFunctionWithName("vertex");
    expectTheSameInBothWays<NYQRenderPipelineReflection>(*device, render);
    NYQMeshRenderPipelineDescriptor mesh;
    mesh.meshFunction = library->newFunctionWithName("mesh");
    expectTheSameInBothWays<NYQRenderPipelineReflection>(*device, mesh);
    NYQTileRenderPipelineDescriptor tile;
    tile.tileFunction = compute.computeFunction;
    expectTheSameInBothWays<NYQRenderPipelineReflection>(*device, tile);
}

}  // namespace
}  // namespace ZQV
