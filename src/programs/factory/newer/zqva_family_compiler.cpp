/*
 * Turns compiler requests into calls to the factories, which get the caller's completion handler.
 * Requests for new pipelines and binary functions are first noted in the data set serializer, if
 * there is one, and then passed on with their lookup archives converted to the older kind.
 * Specialising an existing pipeline skips the factories: it is done in the calling thread, and the
 * handler runs before create() returns.
 */
#include "programs/factory/newer/zqva_family_compiler.h"

#include "device/zqvs_device.h"
#include "programs/factory/newer/zqva_archive.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"

namespace ZQV {
namespace {

/// Whether requests go to the newer of the compiler's two tool chains.
constexpr bool kUseVIRNTInterfaces = true;

// Runs before the factory is called, so a descriptor is recorded whether or not its pipeline can
// be made.
void record(const NYQ4PipelineDescriptor& descriptor, const NYQ4Compiler& compiler) {
    if (const auto serializer = compiler.pipelineDataSetSerializer()) {
        serializer->addPipelineWithDescriptor(descriptor);
    }
}

}  // namespace

Ref<ZQVQ7TFamilyCompiler> ZQVQ7TFamilyCompiler::initWithDevice(Device& device,
                                                               const NYQ4CompilerDescriptor& descriptor) {
    // There are two serial queues, so that pipeline work and function work do not wait for each
    // other, though both queues carry the same name. If either cannot be made, no compiler is
    // created and the result is null.
    Ref<sys::WorkQueue> pipelineQueue = sys::WorkQueue::serial(kPipelineFunctionObjectsQueue);
    Ref<sys::WorkQueue> functionQueue = sys::WorkQueue::serial(kPipelineFunctionObjectsQueue);
    if (!pipelineQueue || !functionQueue) {
        return nullptr;
    }
    return holdingDevice(Ref<ZQVQ7TFamilyCompiler>::adopt(
        new ZQVQ7TFamilyCompiler(device, descriptor, std::move(pipelineQueue), std::move(functionQueue))));
}

// Members are initialised in the order of their declaration, so the class must declare shaders_
// before tileShaders_, and both before the factories that take them.
ZQVQ7TFamilyCompiler::ZQVQ7TFamilyCompiler(Device& device, const NYQ4CompilerDescriptor& descriptor,
                                           Ref<sys::WorkQueue> pipelineQueue, Ref<sys::WorkQueue> functionQueue)
    : _NYQ4Compiler(device.object, descriptor),
      shaders_(device.slots.get<UserCommonShaderFactory>(), kUseVIRNTInterfaces),
      tileShaders_(shaders_, kUseVIRNTInterfaces),
      _pipeline_factory(shaders_, tileShaders_, std::move(pipelineQueue)),
      _binary_function_factory(shaders_, std::move(functionQueue)) {}

// Goes straight to the shader factory, without an entry in the serializer.
void ZQVQ7TFamilyCompiler::create(NYQLibrary& library, PipelineRequest request,
                                  NYQ4CompletionHandler<NYQDynamicLibrary> done) const {
    shaders_.createDynamicLibrary(&library, {}, request, std::move(done));
}

void ZQVQ7TFamilyCompiler::create(const NYQ4BinaryFunctionDescriptor& descriptor,
                                  const NYQ4CompilerTaskOptions& options, PipelineRequest request,
                                  NYQ4CompletionHandler<NYQ4BinaryFunction> done) const {
    // Written out here, as record() takes pipeline descriptors only.
    if (const auto serializer = pipelineDataSetSerializer()) {
        serializer->addBinaryFunctionWithDescriptor(descriptor);
    }
    _binary_function_factory.createBinaryFunction(descriptor, convertBinaryArchives(options.lookupArchives),
                                                  std::move(request), std::move(done));
}

void ZQVQ7TFamilyCompiler::create(const NYQ4ComputePipelineDescriptor& descriptor, const StageLinking* dynamicLinking,
                                  const NYQ4CompilerTaskOptions& options, PipelineRequest request,
                                  NYQ4CompletionHandler<NYQComputePipelineState> done) const {
    record(descriptor, *this);
    _pipeline_factory.createComputePipeline(descriptor, dynamicLinking, convertBinaryArchives(options.lookupArchives),
                                            std::move(request), std::move(done));
}

// The descriptor has the base type, so render, mesh and tile pipelines can all come this way, and
// telling them apart is left to the factory.
void ZQVQ7TFamilyCompiler::create(const NYQ4PipelineDescriptor& descriptor, const RenderLinking* dynamicLinking,
                                  const NYQ4CompilerTaskOptions& options, PipelineRequest request,
                                  NYQ4CompletionHandler<NYQRenderPipelineState> done) const {
    record(descriptor, *this);
    _pipeline_factory.createRenderPipeline(descriptor, dynamicLinking, convertBinaryArchives(options.lookupArchives),
                                           std::move(request), std::move(done));
}

void ZQVQ7TFamilyCompiler::create(const NYQ4PipelineDescriptor& descriptor, NYQRenderPipelineState& pipeline,
                                  PipelineRequest, NYQ4CompletionHandler<NYQRenderPipelineState> done) const {
    Ref<NYQError> error;
    auto specialized =
        ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateBySpecializationWithDescriptor(descriptor, &pipeline, &error);
    // The pipeline is added before done() is called, as the move there hands the local reference
    // away.
    Device::of(*device()).pipelineStates.add(specialized.get());
    done(std::move(specialized), std::move(error));
}

}  // namespace ZQV
