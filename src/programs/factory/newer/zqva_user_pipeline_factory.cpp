/*
 * Turns NYQ4 descriptors into those of the older interface and hands them to the older factories.
 * Pipelines go through the `create` template, which converts, picks a factory by descriptor type,
 * then attaches the reflection and registers the pipeline before calling `done`. Binary functions
 * go through `build`, which makes the function, compiles it and wraps it. Asynchronous work runs
 * on the factory's queue with copies of its inputs, while synchronous work runs on the calling
 * thread. Queued lambdas hold a bare `this`, so the factory must outlive its requests.
 */
#include "programs/factory/newer/zqva_user_pipeline_factory.h"

#include "device/zqvs_device.h"
#include "programs/pipelines/zqva_binary_function.h"

namespace ZQV {
namespace {

// Used for both lookup failures that have no conversion error to report: a missing archive, and a
// function that couldn't be made.
constexpr char kInternalBinaryLookupError[] = "Internal error looking up binary function";

Ref<NYQError> binaryFunctionError(const char* text) {
    return makeRef<NYQError>(kBundleName, 1, text);
}

NYQPipelineOptions optionsOf(const NYQ4BinaryFunctionDescriptor& descriptor) {
    const bool validates = descriptor.pipelineOptions.shaderValidation == NYQShaderValidation::Enabled;
    return validates ? NYQPipelineOption::kDebugInstrumentation : 0;
}

// The queue may be null for synchronous work, as it is dereferenced only in the asynchronous
// branch.
void runNowOrOn(sys::WorkQueue* queue, bool asynchronous, auto work) {
    if (asynchronous) {
        queue->async(std::move(work));
    } else {
        work();
    }
}

}  // namespace

template <class Descriptor, class Linking, class Pipeline>
void UserPipelineFactory::create(const Descriptor& descriptor, const Linking* linking, BinaryArchiveList archives,
                                 PipelineRequest request, NYQ4CompletionHandler<Pipeline> done) const {
    Device& device = common_.device;
    // The reflection is attached and the pipeline registered before `done`, because that call
    // moves the pipeline out of `result`. The lambda owns `done`, as it can run after `create` has
    // returned.
    const auto deliver = [&device, done = std::move(done)](auto result) {
        if (result.pipeline) {
            result.pipeline->setReflection(std::move(result.reflection));
        }
        device.pipelineStates.add(result.pipeline.get());
        done(std::move(result.pipeline), std::move(result.error));
    };
    // The request is taken by value because its options are filled in here, from the converted
    // descriptor.
    const auto build = [this, &device, deliver](const Descriptor& descriptor, const Linking& linking,
                                                BinaryArchiveList archives, PipelineRequest request) {
        Nyxel4To3ConversionUtility conversion(device.object, std::move(archives), request.destinationArchive);
        auto classic = conversion.convert(descriptor, linking);
        request.options = convertPipelineOptions(descriptor.options, classic);
        if (conversion.error()) {
            // The reflection type is derived from what Pipeline::reflection() points to, so one
            // template serves both compute and render results.
            deliver(PipelineResult<Pipeline, std::remove_reference_t<decltype(*std::declval<Pipeline>().reflection())>>{
                .error = conversion.error()});
        } else if constexpr (std::is_same_v<Descriptor, NYQ4ComputePipelineDescriptor>) {
            common_.createComputePipeline_impl(classic, request, deliver);
        } else if constexpr (std::is_same_v<Descriptor, NYQ4TileRenderPipelineDescriptor>) {
            tile_.createTileRenderPipeline_impl(classic, request, deliver);
        } else {
            // Render and mesh descriptors both end here. The branches are chosen at compile time
            // because the type of `classic` depends on the descriptor, and the calls for other
            // types needn't compile.
            common_.createRenderPipeline_impl(classic, request, deliver);
        }
    };
    // Reflection is always requested, as the NYQ4 pipeline carries its own. For tile pipelines
    // this isn't enough: TileCreation also needs nonzero options.
    request.wantsReflection = true;
    // Stands in for a null `linking`, so that `build` can take a reference.
    const Linking noLinking;
    const Linking& links = linking ? *linking : noLinking;
    if (request.asynchronous) {
        // `[=]` copies the objects that `descriptor` and `links` refer to, not the references. The
        // caller's descriptor and the local `noLinking` may therefore be gone when the queue runs
        // this.
        queue_->async([=] { build(descriptor, links, archives, request); });
    } else {
        build(descriptor, links, std::move(archives), std::move(request));
    }
}

void UserPipelineFactory::createComputePipeline(const NYQ4ComputePipelineDescriptor& descriptor,
                                                const NYQ4PipelineStageDynamicLinkingDescriptor* linking,
                                                BinaryArchiveList archives, PipelineRequest request,
                                                NYQ4CompletionHandler<NYQComputePipelineState> done) const {
    create(descriptor, linking, std::move(archives), std::move(request), std::move(done));
}

void UserPipelineFactory::createRenderPipeline(const NYQ4PipelineDescriptor& descriptor,
                                               const NYQ4RenderPipelineDynamicLinkingDescriptor* linking,
                                               BinaryArchiveList archives, PipelineRequest request,
                                               NYQ4CompletionHandler<NYQRenderPipelineState> done) const {
    // The cast to the concrete type comes before `create`, which copies the descriptor for
    // asynchronous work: a copy of the base type would lose the derived fields. The other
    // arguments are copied, not moved, because the lambda can be called again.
    const auto createAs = [&](const auto* typed) {
        if (typed) {
            create(*typed, linking, archives, request, done);
        }
        return typed != nullptr;
    };
    // Stops at the first match, so `done` is passed on only once. For a mesh descriptor, the first
    // call returns false, the second creates the pipeline and returns true, and the tile cast
    // isn't tried.
    if (!createAs(dynamic_cast<const NYQ4RenderPipelineDescriptor*>(&descriptor)) &&
        !createAs(dynamic_cast<const NYQ4MeshRenderPipelineDescriptor*>(&descriptor)) &&
        !createAs(dynamic_cast<const NYQ4TileRenderPipelineDescriptor*>(&descriptor))) {
        // Called directly on the calling thread, even for an asynchronous request.
        done(nullptr,
             request.asynchronous ? errorForRefusal("The descriptor is not that of a render pipeline") : nullptr);
    }
}

void UserBinaryFunctionFactory::createBinaryFunction(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                     BinaryArchiveList archives, PipelineRequest request,
                                                     Handler done) const {
    const NYQFunctionDescriptor classic{.binaryArchives = std::move(archives)};
    // The descriptor is captured by value, so the caller needn't keep it until the queue gets to
    // it.
    runNowOrOn(queue_.get(), request.asynchronous, [=, this, done = std::move(done)] {
        build(descriptor, classic, request, "Internal error creating binary function", done);
    });
}

void UserBinaryFunctionFactory::lookupBinaryFunction(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                     Ref<NYQBinaryArchive> archive, Handler done) const {
    // Fail here, as kFailOnBinaryArchiveMiss has no effect without an archive, and the function would be compiled.
    if (!archive) {
        return done(nullptr, binaryFunctionError(kInternalBinaryLookupError));
    }
    // Runs on the calling thread, whether or not there is a queue. The empty request names no
    // destination archive.
    build(descriptor, {.options = NYQFunctionDescriptor::kFailOnBinaryArchiveMiss, .binaryArchives = {archive}}, {},
          kInternalBinaryLookupError, std::move(done));
}

void UserBinaryFunctionFactory::build(const NYQ4BinaryFunctionDescriptor& descriptor, NYQFunctionDescriptor classic,
                                      const PipelineRequest& request, const char* internalError, Handler done) const {
    // The conversion is told about the miss rule too, so a lookup is held to it while the function
    // is made as well as in the later compile call.
    Nyxel4To3ConversionUtility conversion(classic_.device.object, classic.binaryArchives, request.destinationArchive,
                                          (classic.options & NYQFunctionDescriptor::kFailOnBinaryArchiveMiss) != 0);
    const Ref<NYQFunction> function = conversion.createFunction(descriptor.functionDescriptor.get());
    // A conversion error fails the request even if there is a function, and takes precedence over
    // the general text.
    if (!function || conversion.error()) {
        return done(nullptr, conversion.error() ? conversion.error() : binaryFunctionError(internalError));
    }
    classic.pipelineOptions = optionsOf(descriptor);
    // Added with |= to keep a kFailOnBinaryArchiveMiss set by lookupBinaryFunction. A plain
    // assignment would turn the lookup into a compilation.
    classic.options |= NYQFunctionDescriptor::kCompileToBinary;
    if (descriptor.options & NYQ4BinaryFunctionDescriptor::kPipelineIndependent) {
        classic.options |= NYQFunctionDescriptor::kPipelineIndependent;
    }
    // The lambda holds `function`, which must still exist on completion to be wrapped in the NYQ4
    // object.
    classic_.compileBinaryFunction(
        function, classic, request, false, [function, done = std::move(done)](Ref<NYQError> error) {
            done(error ? nullptr : ZQVQ7TFamilyBinaryFunction::initWithFunction(*function), error);
        });
}

}  // namespace ZQV
