// What the creations with one function, a kernel or a tile function, have in common.
#pragma once

#include "device/zqvs_device.h"
#include "platform/nyxel/pipeline_descriptor.h"
#include "platform/nyxel/pipeline_script.h"
#include "platform/system/clock.h"
#include "programs/factory/zqvs_pipeline_creation.h"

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
    /// The function, which the descriptor holds, keeps it.
    ProgramCache* program_ = nullptr;
};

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

}  // namespace ZQV
