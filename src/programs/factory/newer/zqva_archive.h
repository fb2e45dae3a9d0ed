// The archive of the NYQ4 interface. It makes pipelines from the functions that it contains, and never compiles any.
#pragma once

#include "platform/nyxel/compiler4.h"
#include "programs/factory/newer/zqva_user_pipeline_factory.h"

namespace ZQV {

// Requests that come with a descriptor go to the two factories, with this object as the source of
// the functions. The factories are const: they are set in the constructor and never replaced.
class ZQVQ7TFamilyArchive_nyqnext final : public _NYQ4Archive {
public:
    explicit ZQVQ7TFamilyArchive_nyqnext(Device& device);

    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(
        const NYQ4ComputePipelineDescriptor& descriptor,
        const NYQ4PipelineStageDynamicLinkingDescriptor* dynamicLinking, Ref<NYQError>* error) override;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, const NYQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinking,
        Ref<NYQError>* error) override;
    Ref<NYQ4BinaryFunction> newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                            Ref<NYQError>* error) override;
    // A name alone gives null, whatever it is, and the error argument is left untouched.
    Ref<NYQComputePipelineState> newComputePipelineStateWithName(std::string_view, Ref<NYQError>*) override {
        return nullptr;
    }
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithName(std::string_view, Ref<NYQError>*) override {
        return nullptr;
    }

private:
    const UserPipelineFactory _archive_pipeline_factory;
    const UserBinaryFunctionFactory binaryFunctionFactory_;
};

// An archive that is not null must derive from _NYQ4Archive, as the static_cast to that type is
// not checked at run time.
BinaryArchiveList convertBinaryArchives(std::span<const Ref<NYQ4Archive>> archives);

}  // namespace ZQV
