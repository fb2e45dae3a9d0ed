// How pipelines are made. Each kind has a class (ComputeCreation, TileCreation, RenderCreation) with three members,
// which createPipeline() calls in turn: `prepare` checks the descriptor, `createVariants` derives each stage's key and
// finds or compiles the key's variant, and `constructPipeline` links the variants with their libraries and functions.
#pragma once

#include "device/zqvs_device.h"
#include "platform/nyxel/pipeline_descriptor.h"
#include "platform/nyxel/pipeline_script.h"
#include "platform/system/clock.h"
#include "platform/system/work_queue.h"
#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// For a synchronous request, `Descriptor` is a reference to the caller's descriptor.
template <class Creation, class Descriptor, class Handler>
struct PendingCreation {
    PendingCreation(const UserShaderFactory& factory, Descriptor& original, PipelineRequest request, Handler done)
        : descriptor(original), done(std::move(done)), creation(factory, descriptor, std::move(request)) {}

    /// The first member, to be destroyed last: its functions may be all that keeps the device alive.
    Descriptor descriptor;
    const Handler done;
    Creation creation;
};

/// Calls `done` once with a PipelineResult. For a synchronous request, returns only after that call.
template <class Creation, class Descriptor, class Handler>
void createPipeline(const UserShaderFactory& factory, const Descriptor& descriptor, PipelineRequest request,
                    Handler done) {
    const auto run = [](const auto& pending) {
        if (Ref<NYQError> error = pending->creation.prepare()) {
            return pending->done({.error = std::move(error)});
        }
        pending->creation.createVariants([pending](auto&& outcome) {
            pending->done(pending->creation.constructPipeline(std::forward<decltype(outcome)>(outcome)));
        });
    };
    request = withEffectiveOptions(std::move(request));
    if (request.asynchronous) {
        run(std::make_shared<PendingCreation<Creation, const Descriptor, Handler>>(
            factory, descriptor, std::move(request), std::move(done)));
    } else {
        PendingCreation<Creation, const Descriptor&, Handler> pending(factory, descriptor, std::move(request),
                                                                      std::move(done));
        run(&pending);
    }
}

/// The base of the classes that create pipelines with one function, a kernel or a tile function.
template <class Descriptor>
class SingleStageCreation {
public:
    SingleStageCreation(const UserShaderFactory& factory, const Descriptor& descriptor, PipelineRequest request)
        : factory_(factory), device_(factory.device), descriptor_(descriptor), request_(std::move(request)) {}

protected:
    using Holder = ZQVQ7TFamilyComputeOrFragmentOrTileProgram;

    /// Checks the descriptor, and loads dynamic libraries. `program` selects one of the function's variant caches.
    Ref<NYQError> prepareStage(const NYQStageView& stage, auto Holder::* program) {
        if (NYQRefusal refusal = validateDescriptor(descriptor_, device_.object)) {
            return errorForRefusal(*std::move(refusal));
        }
        Ref<NYQError> error;
        if (auto libraries = factory_.loadDynamicLibrariesForFunctions(stage, &error)) {
            libraries_ = *std::move(libraries);
            program_ = ((*factory_.programOf<Holder>(*stage.function)).*program).get();
        }
        return error;
    }

    const UserShaderFactory& factory_;
    Device& device_;
    const Descriptor& descriptor_;
    const PipelineRequest request_;
    const sys::Duration startTime_ = sys::monotonicTime();
    DynamicLibraryList libraries_;
    ProgramCache* program_ = nullptr;  ///< The descriptor's function owns it.
};

/// Compiles the descriptor's function into the archive, without making a pipeline.
template <class Creation>
Ref<NYQError> addSingleStageFunction(const UserShaderFactory& factory, const auto& descriptor,
                                     NYQPipelineOptions options, Ref<NYQBinaryArchive> archive) {
    Creation creation(factory, descriptor, {.options = options, .destinationArchive = std::move(archive)});
    Ref<NYQError> error = creation.prepare();
    if (!error) {
        creation.createVariants([&](const VariantResult& compiled) {
            error = compiled.variant ? nullptr : errorForCompilerError(compiled.error, compiled.message);
        });
    }
    return error;
}

template <class Pipeline, class Reflection>
Ref<Pipeline> deliverPipeline(Device& device, PipelineResult<Pipeline, Reflection> result, Ref<Reflection>* reflection,
                              Ref<NYQError>* error) {
    device.pipelineStates.add(result.pipeline.get());
    if (reflection) {
        *reflection = std::move(result.reflection);
    }
    storeError(error, std::move(result.error));
    return result.pipeline;
}

/// Returns a `done` for createPipeline() that keeps the device alive, and calls `handler` on a queue, never at once.
template <class Handler>
auto deliverPipelineLater(Device& device, Handler handler) {
    return [&device, object = Ref(&device.object), handler = sys::callLater(std::move(handler))](auto result) {
        device.pipelineStates.add(result.pipeline.get());
        handler(std::move(result.pipeline), std::move(result.reflection), std::move(result.error));
    };
}

}  // namespace ZQV
