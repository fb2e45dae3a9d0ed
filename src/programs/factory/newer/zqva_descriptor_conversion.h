// Turns descriptors of the NYQ4 interface into those of the older NYQ interface, which the pipeline factories take.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/compiler4.h>

namespace ZQV {

using BinaryArchiveList = std::vector<Ref<NYQBinaryArchive>>;

/// Converts the descriptors of one request, and makes the functions that they name.
class Nyxel4To3ConversionUtility {
public:
    using StageLinking = NYQ4PipelineStageDynamicLinkingDescriptor;
    using RenderLinking = NYQ4RenderPipelineDynamicLinkingDescriptor;

    /// The archives and `failOnMiss` are for making specialised and stitched functions.
    Nyxel4To3ConversionUtility(NYQDevice& device, BinaryArchiveList archives, Ref<NYQBinaryArchive> destination,
                               bool failOnMiss = false)
        : device_(device),
          archives_(std::move(archives)),
          destination_(std::move(destination)),
          failOnMiss_(failOnMiss) {}

    /// Empty on failure. Not every failure sets error().
    Ref<NYQFunction> createFunction(const NYQ4FunctionDescriptor* descriptor);
    NYQLinkedFunctions createLinkedFunctions(const NYQ4StaticLinkingDescriptor& descriptor);

    NYQComputePipelineDescriptor convert(const NYQ4ComputePipelineDescriptor& descriptor, const StageLinking& linking);
    NYQRenderPipelineDescriptor convert(const NYQ4RenderPipelineDescriptor& descriptor, const RenderLinking& linking);
    NYQMeshRenderPipelineDescriptor convert(const NYQ4MeshRenderPipelineDescriptor& descriptor,
                                            const RenderLinking& linking);
    NYQTileRenderPipelineDescriptor convert(const NYQ4TileRenderPipelineDescriptor& descriptor,
                                            const RenderLinking& linking);

    const Ref<NYQError>& error() const { return firstError_; }

private:
    /// References to the members for one stage in a pipeline descriptor of the older NYQ interface.
    struct ClassicStage {
        Ref<NYQFunction>& function;
        NYQLinkedFunctions& linkedFunctions;
        std::vector<Ref<NYQDynamicLibrary>>& preloadedLibraries;
        uint64_t& maxCallStackDepth;
        bool& supportAddingBinaryFunctions;
    };

    Ref<NYQFunction> createSpecializedFunction(const NYQ4SpecializedFunctionDescriptor& descriptor);
    Ref<NYQLibrary> createStitchedLibrary(const NYQ4StitchedFunctionDescriptor& descriptor);
    /// The library that holds the function, and the function's name in that library.
    std::pair<Ref<NYQLibrary>, std::string> sourceOf(const NYQ4FunctionDescriptor* descriptor);
    Ref<NYQError>* errorSlot() { return firstError_ ? nullptr : &firstError_; }

    void convertCommon(NYQPipelineDescriptor& classic, const NYQ4PipelineDescriptor& descriptor) const;
    void convertIndirect(NYQPipelineDescriptor& classic, const NYQ4IndirectPipelineDescriptor& descriptor) const;
    void convertDrawState(NYQDrawPipelineDescriptor& classic, const NYQ4DrawPipelineDescriptor& descriptor,
                          const RenderLinking& linking);
    void convertSingleStage(NYQSingleStagePipelineDescriptor& classic, Ref<NYQFunction>& classicFunction,
                            const auto& descriptor, const NYQ4FunctionDescriptorRef& function,
                            const StageLinking& linking);
    void convertStage(ClassicStage classic, const NYQ4FunctionDescriptorRef& function,
                      const NYQ4StaticLinkingDescriptor& staticLinking, bool supportBinaryLinking,
                      const StageLinking& dynamicLinking);

    NYQDevice& device_;
    const BinaryArchiveList archives_;
    const Ref<NYQBinaryArchive> destination_;
    const bool failOnMiss_;
    Ref<NYQError> firstError_;
};

/// Returns the option bits of the older NYQ interface. Options without such a bit go into the descriptor `classic`.
template <class Descriptor>
NYQPipelineOptions convertPipelineOptions(const NYQ4PipelineOptions& options, Descriptor& classic);

}  // namespace ZQV
