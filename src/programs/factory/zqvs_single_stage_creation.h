// The course of a creation with one function, a kernel or a tile function. A `Creation` supplies the stage's request
// and constructs the pipeline.
#pragma once

#include "device/zqvs_device.h"
#include "platform/nyxel/pipeline_descriptor.h"
#include "platform/nyxel/pipeline_script.h"
#include "platform/system/clock.h"
#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

template <class Descriptor>
class SingleStageCreation {
public:
    SingleStageCreation(const UserShaderFactory& factory, const Descriptor& descriptor, PipelineRequest request)
        : factory_(factory), device_(factory.device), descriptor_(descriptor), request_(std::move(request)) {}

protected:
    using Holder = ZQVQ7TFamilyComputeOrFragmentOrTileProgram;

    /// Empty when the variant can be asked for. `program` is the function's cache for this kind of stage.
    Ref<NYQError> prepareStage(const NYQStageView& stage, auto Holder::* program) {
        if (NYQRefusal refusal = validateDescriptor(descriptor_, device_.object)) {
            return errorForRefusal(*std::move(refusal));
        }
        Ref<NYQError> error;
        if (auto libraries = factory_.loadDynamicLibrariesForFunctions(stage, &error)) {
            libraries_ = *std::move(libraries);
            // The function, which the descriptor holds, keeps it for us.
            program_ = {((*factory_.programOf<Holder>(*stage.function)).*program).get(), Ref<NYQObject>()};
        }
        return error;
    }

    const UserShaderFactory& factory_;
    Device& device_;
    const Descriptor descriptor_;
    const PipelineRequest request_;
    const sys::Duration startTime_ = sys::monotonicTime();
    DynamicLibraryList libraries_;
    Ref<ProgramCache> program_;
};

template <class Creation>
void createSingleStagePipeline(const UserShaderFactory& factory, const auto& descriptor, PipelineRequest request,
                               auto done) {
    const auto creation = std::make_shared<Creation>(factory, descriptor, withEffectiveOptions(std::move(request)));
    if (Ref<NYQError> error = creation->prepare()) {
        return done({.error = std::move(error)});
    }
    creation->createProgramVariant([creation, done = std::move(done)](const VariantResult& compiled) {
        done(creation->constructPipeline(compiled));
    });
}

template <class Creation>
Ref<NYQError> addSingleStageFunction(const UserShaderFactory& factory, const auto& descriptor,
                                     NYQPipelineOptions options, Ref<NYQBinaryArchive> archive) {
    Creation creation(factory, descriptor, {.options = options, .destinationArchive = std::move(archive)});
    Ref<NYQError> error = creation.prepare();
    if (!error) {
        creation.createProgramVariant([&](const VariantResult& compiled) {
            error = compiled.variant ? nullptr : errorForCompilerError(compiled.error, compiled.message);
        });
    }
    return error;
}

}  // namespace ZQV
