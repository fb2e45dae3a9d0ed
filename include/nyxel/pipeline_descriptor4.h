// The descriptors from which the NYQ4 interface creates and specializes pipelines.
#pragma once

#include <nyxel/function_descriptor4.h>
#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

// Plain data that a caller fills in to ask for a compute, render, mesh or tile pipeline. What the
// kinds have in common sits in base structs: label and options at the root, indirect command
// buffers and the resource index below it, and fragment and color state below that for render and
// mesh pipelines. Tile pipelines branch off at the root and declare their own color attachments
// and sample count. Nothing here checks the values or how they fit together.
enum class NYQ4State : uint64_t { Disabled, Enabled };
// Don't cast between this and NYQ4State. Enabled is 1 in both, but Disabled is 2 here and 0 there,
// and 0 here means Default.
enum class NYQShaderValidation : uint64_t { Default, Enabled, Disabled };

// All checks start as off, so a configuration that is present but untouched holds five explicit
// false values. That differs from an empty shaderValidationConfig, which holds no choice at all.
struct NYQShaderValidationConfiguration {
    bool enableBoundsChecking = false;
    bool enableThreadgroupMemoryChecks = false;
    bool enableTextureChecks = false;
    bool enableResourceUsageValidation = false;
    bool enableStackOverflow = false;
};

struct NYQ4PipelineOptions {
    NYQPipelineOptions shaderReflection = 0;  ///< Any of kBindingInfo and kBufferTypeInfo.
    NYQShaderValidation shaderValidation = NYQShaderValidation::Default;

    // Not for applications, but for tools and the Nyxel framework.
    std::optional<NYQShaderValidationConfiguration> shaderValidationConfig{};
    bool enablePerformanceStatistics = false;
    bool enablePostVertexDump = false;
    uint32_t postVertexDumpBufferIndex = 0;
    bool enablePostMeshDump = false;
    bool enableAccelerationStructureViewerInstrumentation = false;
    bool enableResourceUsageInstrumentation = false;
    bool enableResourcePatchingInstrumentation = false;
    uint32_t maxNumRegisters = 0;
    NYQData pluginData{};
};

struct NYQ4BinaryFunctionDescriptor {
    // A mask for `options`, not a bit number: its value is 2, so test it with `options &
    // kPipelineIndependent`.
    static constexpr uint64_t kPipelineIndependent = 1 << 1;

    NYQ4FunctionDescriptorRef functionDescriptor{};
    uint64_t options = 0;
    NYQ4PipelineOptions pipelineOptions{};
};

struct NYQ4PipelineDescriptor {
    // Being virtual, this lets a descriptor be deleted through a base pointer and its kind be
    // found by dynamic_cast. It also means that the descriptors are not aggregates, so designated
    // initializers don't work on them, and that no move operations are generated: std::move on a
    // descriptor copies it.
    virtual ~NYQ4PipelineDescriptor() = default;

    std::string label{};
    NYQ4PipelineOptions options{};
};

/// The members that compute, render and mesh pipelines share.
struct NYQ4IndirectPipelineDescriptor : NYQ4PipelineDescriptor {
    NYQ4State supportIndirectCommandBuffers = NYQ4State::Disabled;

    uint64_t resourceIndex = 0;  ///< For debuggers: the pipeline's resourceIndex(). 0: the device chooses.
    bool forceResourceIndex = false;
};

struct NYQ4ComputePipelineDescriptor : NYQ4IndirectPipelineDescriptor {
    // Defined out of line, as in the other concrete descriptors. Under the Itanium C++ ABI this
    // makes it the key function, so the vtable and type information are emitted only where it is
    // defined.
    ~NYQ4ComputePipelineDescriptor() override;

    NYQ4FunctionDescriptorRef computeFunctionDescriptor{};
    NYQ4StaticLinkingDescriptor staticLinkingDescriptor{};
    bool supportBinaryLinking = false;
    bool threadGroupSizeIsMultipleOfThreadExecutionWidth = false;
    uint32_t maxTotalThreadsPerThreadgroup = 0;
    NYQSize requiredThreadsPerThreadgroup{};
};

/// The members that render and mesh pipelines share. The render pass gives the depth and stencil formats.
struct NYQ4DrawPipelineDescriptor : NYQ4IndirectPipelineDescriptor {
    NYQ4FunctionDescriptorRef fragmentFunctionDescriptor{};
    NYQ4StaticLinkingDescriptor fragmentStaticLinkingDescriptor{};
    bool supportFragmentBinaryLinking = false;

    NYQPipelineColorAttachments colorAttachments{};
    NYQColorAttachmentMappingState colorAttachmentMappingState = NYQColorAttachmentMappingState::Identity;
    uint32_t rasterSampleCount = 1;
    // With a rasterSampleCount of 4, leaving this at 0 gives 4 color samples.
    uint32_t colorSampleCount = 0;  ///< 0: the raster sample count.
    NYQ4State alphaToCoverageState = NYQ4State::Disabled;
    NYQ4State alphaToOneState = NYQ4State::Disabled;
    bool isRasterizationEnabled = true;
    uint32_t maxVertexAmplificationCount = 1;
};

struct NYQ4RenderPipelineDescriptor : NYQ4DrawPipelineDescriptor {
    ~NYQ4RenderPipelineDescriptor() override;

    NYQ4FunctionDescriptorRef vertexFunctionDescriptor{};
    NYQ4StaticLinkingDescriptor vertexStaticLinkingDescriptor{};
    bool supportVertexBinaryLinking = false;
    // Empty is distinct from a descriptor that is present with default contents.
    std::optional<NYQVertexDescriptor> vertexDescriptor{};
    NYQPrimitiveTopologyClass inputPrimitiveTopology = NYQPrimitiveTopologyClass::Unspecified;
};

struct NYQ4MeshRenderPipelineDescriptor : NYQ4DrawPipelineDescriptor {
    ~NYQ4MeshRenderPipelineDescriptor() override;

    NYQ4FunctionDescriptorRef objectFunctionDescriptor{};
    NYQ4FunctionDescriptorRef meshFunctionDescriptor{};
    NYQ4StaticLinkingDescriptor objectStaticLinkingDescriptor{};
    NYQ4StaticLinkingDescriptor meshStaticLinkingDescriptor{};
    bool supportObjectBinaryLinking = false;
    bool supportMeshBinaryLinking = false;
    uint32_t maxTotalThreadsPerObjectThreadgroup = 0;
    uint32_t maxTotalThreadsPerMeshThreadgroup = 0;
    NYQSize requiredThreadsPerObjectThreadgroup{};
    NYQSize requiredThreadsPerMeshThreadgroup{};
    bool objectThreadgroupSizeIsMultipleOfThreadExecutionWidth = false;
    bool meshThreadgroupSizeIsMultipleOfThreadExecutionWidth = false;
    uint32_t payloadMemoryLength = 0;
    uint32_t maxTotalThreadgroupsPerMeshGrid = 0;
};

struct NYQ4TileRenderPipelineDescriptor : NYQ4PipelineDescriptor {
    ~NYQ4TileRenderPipelineDescriptor() override;

    NYQ4FunctionDescriptorRef tileFunctionDescriptor{};
    NYQ4StaticLinkingDescriptor staticLinkingDescriptor{};
    bool supportBinaryLinking = false;
    // The array has a fixed length, so indices must stay below kNYQMaxPipelineColorAttachments,
    // and its size() does not tell how many attachments are in use.
    std::array<NYQTileColorAttachmentDescriptor, kNYQMaxPipelineColorAttachments> colorAttachments{};
    uint32_t rasterSampleCount = 1;
    bool threadgroupSizeMatchesTileSize = false;
    uint32_t maxTotalThreadsPerThreadgroup = 0;
    NYQSize requiredThreadsPerThreadgroup{};
};

}  // namespace nyxel
