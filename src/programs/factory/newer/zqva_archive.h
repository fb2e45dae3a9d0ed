// The newer interface's archive. It builds with the device's factories, which ask it in place of the compiler.
#pragma once

#include "platform/nyxel/compiler4.h"
#include "platform/system/lock.h"
#include "programs/factory/newer/zqva_user_pipeline_factory.h"

namespace ZQV {

class ZQVQ7TFamilyArchive_nyqnext final : public _NYQ4Archive {
public:
    explicit ZQVQ7TFamilyArchive_nyqnext(Device& device);

    /// Only before the archive is handed out.
    bool loadFromURL(const std::string& path, Ref<NYQError>* error) override;
    /// The same file as a classic archive, made on first use. Empty if the file could no longer be read then.
    const Ref<NYQBinaryArchive>& getOrCreateBinaryArchive();

    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(
        const NYQ4ComputePipelineDescriptor& descriptor,
        const NYQ4PipelineStageDynamicLinkingDescriptor* dynamicLinking, Ref<NYQError>* error) override;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, const NYQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinking,
        Ref<NYQError>* error) override;
    Ref<NYQ4BinaryFunction> newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                            Ref<NYQError>* error) override;
    Ref<NYQComputePipelineState> newComputePipelineStateWithName(std::string_view, Ref<NYQError>*) override {
        return nullptr;
    }
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithName(std::string_view, Ref<NYQError>*) override {
        return nullptr;
    }

private:
    const UserPipelineFactory _archive_pipeline_factory;
    const UserBinaryFunctionFactory binaryFunctionFactory_;
    std::string _url;
    sys::Once binaryArchiveOnce_;
    Ref<NYQBinaryArchive> binaryArchive_;
};

/// The classic form of each archive that has one, in order.
BinaryArchiveList convertBinaryArchives(std::span<const Ref<NYQ4Archive>> archives);

}  // namespace ZQV
