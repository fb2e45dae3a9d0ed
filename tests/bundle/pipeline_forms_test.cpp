// Whether a program waits for a pipeline or is called back, it gets the same.
#include "platform/system/work_queue.h"
#include "tests/support/device_fixture.h"
#include "tests/support/new_pipeline.h"

#include <nyxel/nyxel.h>

namespace ZQV {
namespace {

// Makes pipelines of four kinds, and then a few other compiled objects, with and without a
// completion handler. The template puts one descriptor through each form in turn: it waits, then
// passes a lambda, then empty handlers, and a shared check counts the outcomes it sees. Handlers
// may run after the request returns, so the queue has to be idle before the count is judged.
template <class Reflection>
void expectTheSameInBothWays(NYQDevice& device, auto descriptor) {
    // The new archive holds none of these pipelines, so kFailOnBinaryArchiveMiss makes the second
    // round fail, while the first compiles despite the miss.
    descriptor.binaryArchives = {device.newBinaryArchiveWithDescriptor({}, nullptr)};
    for (const bool fails : {false, true}) {
        const NYQPipelineOptions options =
            NYQPipelineOption::kReflectionMask | (fails ? NYQPipelineOption::kFailOnBinaryArchiveMiss : 0);
        int outcomes = 0;
        const auto check = [&](const auto& pipeline, const Ref<Reflection>& reflection, const Ref<NYQError>& error) {
            // The triple is all true in the first round and all false in the second: an error
            // comes with neither a pipeline nor a reflection.
            EXPECT_EQ((std::array{bool(pipeline), bool(reflection), !error}), (std::array{!fails, !fails, !fails}));
            ++outcomes;
        };
        Ref<Reflection> reflection;
        Ref<NYQError> error;
        const auto pipeline = test::newPipeline(device, descriptor, options, &reflection, &error);
        check(pipeline, reflection, error);
        test::newPipeline(device, descriptor, options, check);
        using Pipeline = std::remove_const_t<decltype(pipeline)>;
        // Calling an empty std::function throws, so these two requests pass only if such a handler
        // is left alone.
        test::newPipeline(device, descriptor, options, std::function<void(Pipeline, Ref<Reflection>, Ref<NYQError>)>());
        test::newPipeline(device, descriptor, std::function<void(Pipeline, Ref<NYQError>)>());
        // The lambda refers to locals of this round, so its handler must have run before they go
        // out of scope.
        sys::waitUntilIdle();
        // One call comes from the waiting form and one from the handler. A handler that never ran
        // would leave 1, one that ran twice would give 3.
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

TEST(PipelineForms, OtherRequestsNeedNoHandlerEither) {
    const Ref<NYQDevice> device = newTestDevice();
    const std::string source = R"({install_name: "a", functions: [{name: "kernel"}, {name: "called", type: Visible}]})";
    device->newLibraryWithSource(source, NYQDevice::NewLibraryHandler());
    const auto library = device->newLibraryWithSource(source, nullptr);
    device->compileVisibleFunction(*library->newFunctionWithName("called"), {}, std::function<void(Ref<NYQError>)>());

    const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
    NYQ4ComputePipelineDescriptor kernel;
    kernel.computeFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "kernel");
    // Both requests return a task, which shows that the work finished even though the handler is
    // empty.
    for (const auto& task : {compiler->newDynamicLibrary(*library, NYQ4CompletionHandler<NYQDynamicLibrary>()),
                             compiler->newComputePipelineStateWithDescriptor(
                                 kernel, {}, NYQ4CompletionHandler<NYQComputePipelineState>())}) {
        task->waitUntilCompleted();
        EXPECT_EQ(task->status(), NYQ4CompilerTaskStatus::Finished);
    }
    sys::waitUntilIdle();
}

}  // namespace
}  // namespace ZQV
