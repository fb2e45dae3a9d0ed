// The factories of NYQ4 compilers and archives: they convert descriptors for the factories of the older NYQ interface.
// Each `done` is called once, perhaps on the factory's serial queue, so it must not wait for another request.
#pragma once

#include "programs/factory/newer/zqva_descriptor_conversion.h"
#include "programs/factory/render/zqva_tile_shader_factory.h"

namespace ZQV {

template <class Object>
struct CreationResult {
    Ref<Object> object{};
    Ref<NYQError> error{};

    Ref<Object> take(Ref<NYQError>* errorOut) && {
        storeError(errorOut, std::move(error));
        return std::move(object);
    }
    /// Returns a completion handler that stores its arguments in this object.
    NYQ4CompletionHandler<Object> receiver() {
        return [this](Ref<Object> made, Ref<NYQError> failure) { *this = {std::move(made), std::move(failure)}; };
    }
};

/// Creates pipelines that hold their reflection, and adds them to the device's list of pipelines.
class UserPipelineFactory {
public:
    /// Without a queue, the factory serves only synchronous requests.
    UserPipelineFactory(const UserCommonShaderFactory& common, const UserTileShaderFactory& tile,
                        Ref<sys::WorkQueue> queue = nullptr)
        : common_(common), tile_(tile), queue_(std::move(queue)) {}

    void createComputePipeline(const NYQ4ComputePipelineDescriptor& descriptor,
                               const NYQ4PipelineStageDynamicLinkingDescriptor* linking, BinaryArchiveList archives,
                               PipelineRequest request, NYQ4CompletionHandler<NYQComputePipelineState> done) const;
    /// Takes the descriptor of a render, mesh or tile pipeline. For any other descriptor, `done` gets a null pipeline,
    /// and only an asynchronous request also gets an error.
    void createRenderPipeline(const NYQ4PipelineDescriptor& descriptor,
                              const NYQ4RenderPipelineDynamicLinkingDescriptor* linking, BinaryArchiveList archives,
                              PipelineRequest request, NYQ4CompletionHandler<NYQRenderPipelineState> done) const;

private:
    template <class Descriptor, class Linking, class Pipeline>
    void create(const Descriptor& descriptor, const Linking* linking, BinaryArchiveList archives,
                PipelineRequest request, NYQ4CompletionHandler<Pipeline> done) const;

    const UserCommonShaderFactory& common_;
    const UserTileShaderFactory& tile_;
    const Ref<sys::WorkQueue> queue_;
};

class UserBinaryFunctionFactory {
public:
    using Handler = NYQ4CompletionHandler<NYQ4BinaryFunction>;

    /// Without a queue, the factory serves only synchronous requests.
    explicit UserBinaryFunctionFactory(const UserShaderFactory& classic, Ref<sys::WorkQueue> queue = nullptr)
        : classic_(classic), queue_(std::move(queue)) {}

    void createBinaryFunction(const NYQ4BinaryFunctionDescriptor& descriptor, BinaryArchiveList archives,
                              PipelineRequest request, Handler done) const;
    /// Looks the function up in the archive, and never compiles it. Fails without an archive.
    void lookupBinaryFunction(const NYQ4BinaryFunctionDescriptor& descriptor, Ref<NYQBinaryArchive> archive,
                              Handler done) const;

private:
    void build(const NYQ4BinaryFunctionDescriptor& descriptor, NYQFunctionDescriptor classic,
               const PipelineRequest& request, const char* internalError, Handler done) const;

    const UserShaderFactory& classic_;
    const Ref<sys::WorkQueue> queue_;
};

}  // namespace ZQV
