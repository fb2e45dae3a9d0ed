// What compute, render, mesh and tile pipelines are made from.
#pragma once

#include <nyxel/attribute_format.h>
#include <nyxel/library.h>
#include <nyxel/types.h>

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace nyxel {

enum class NYQPixelFormat : uint32_t;

inline constexpr size_t kNYQMaxStageBuffers = 31;
inline constexpr size_t kNYQMaxVertexAttributes = 31;
inline constexpr size_t kNYQMaxPipelineColorAttachments = 8;

/// Named switches for the compiler. A switch that only has to be present holds std::monostate.
using NYQCompilerOptions = std::map<std::string, std::variant<std::monostate, bool, int64_t, std::string>, std::less<>>;

enum class NYQMutability : uint8_t { Default, Mutable, Immutable };

struct NYQPipelineBufferDescriptor {
    NYQMutability mutability = NYQMutability::Default;
};
using NYQPipelineBuffers = std::array<NYQPipelineBufferDescriptor, kNYQMaxStageBuffers>;

/// The members of a pipeline descriptor for one stage. For the vertex stage, `function` is `vertexFunction`, and so on.
struct NYQStageView {
    const Ref<NYQFunction>& function;
    const NYQPipelineBuffers& buffers;
    const NYQLinkedFunctions& linkedFunctions;
    const std::vector<Ref<NYQDynamicLibrary>>& preloadedLibraries;
    uint64_t maxCallStackDepth;
    bool supportAddingBinaryFunctions;
};

enum class NYQTextureWriteRoundingMode : uint32_t { Native, TowardZero, ToNearestEven };

class _NYQPipelineCache;

/// Pipelines that were compiled ahead of time.
struct NYQPipelineLibrary {
    Ref<_NYQPipelineCache> pipelineCache{};
    bool disableRunTimeCompilation = false;
};

/// What the shader cores record of a pipeline's threads for a profiler.
struct NYQProfileControl {
    uint32_t uscCliqueTraceLevel = 0;
    uint32_t uscEmitPosition = 0;
    uint32_t uscEmitThreadControlFlow = 0;
};

struct NYQPipelineDescriptor {
    std::string label{};
    std::vector<Ref<NYQBinaryArchive>> binaryArchives{};
    bool supportIndirectCommandBuffers = false;
    /// Set this if functions use samplers with a custom border colour. Object and tile functions cannot use them.
    bool needsCustomBorderColorSamplers = false;

    // Not for applications, but for tools and the Nyxel framework.
    NYQTextureWriteRoundingMode textureWriteRoundingMode = NYQTextureWriteRoundingMode::Native;
    NYQCompilerOptions driverCompilerOptions{};
    std::optional<NYQCompilerOptions> gpuCompilerSPIOptions{};
    double compilerTimeoutInSeconds = 0;
    NYQPipelineLibrary pipelineLibrary{};
    std::optional<NYQProfileControl> profileControl{};
    uint32_t maxAccelerationStructureTraversalDepth = 0;  ///< 0: the depth that the functions ask for.
    uint64_t resourceIndex = 0;                           ///< 0: the device chooses.
    bool forceResourceIndex = false;
    NYQData pluginData{};
};

enum class NYQStepFunction : uint8_t { Constant, PerVertex, PerInstance, PerPatch, PerPatchControlPoint };

struct NYQVertexAttributeDescriptor {
    NYQAttributeFormat format = NYQAttributeFormat::Invalid;  ///< Invalid: the attribute is not fetched.
    uint64_t offset = 0;
    uint32_t bufferIndex = 0;
};

struct NYQVertexBufferLayoutDescriptor {
    uint64_t stride = 0;  ///< 0: this buffer's attributes are not fetched.
    NYQStepFunction stepFunction = NYQStepFunction::PerVertex;
    uint64_t stepRate = 1;
};

struct NYQVertexDescriptor {
    std::array<NYQVertexAttributeDescriptor, kNYQMaxVertexAttributes> attributes{};
    std::array<NYQVertexBufferLayoutDescriptor, kNYQMaxStageBuffers> layouts{};
};

struct NYQStageInputDescriptor : NYQVertexDescriptor {
    uint8_t indexType = 0;
    uint16_t indexBufferIndex = 0;
};

/// The members that compute and tile pipeline descriptors share.
struct NYQSingleStagePipelineDescriptor : NYQPipelineDescriptor {
    NYQLinkedFunctions linkedFunctions{};
    std::vector<Ref<NYQDynamicLibrary>> preloadedLibraries{};
    uint64_t maxCallStackDepth = 1;
    bool supportAddingBinaryFunctions = false;
    uint32_t maxTotalThreadsPerThreadgroup = 0;  ///< 0: as many as the function allows.
    NYQSize requiredThreadsPerThreadgroup{};
};

struct NYQComputePipelineDescriptor : NYQSingleStagePipelineDescriptor {
    Ref<NYQFunction> computeFunction{};
    NYQPipelineBuffers buffers{};
    std::optional<NYQStageInputDescriptor> stageInputDescriptor{};
    bool threadGroupSizeIsMultipleOfThreadExecutionWidth = false;

    NYQStageView computeStage() const {
        return {computeFunction,    buffers,           linkedFunctions,
                preloadedLibraries, maxCallStackDepth, supportAddingBinaryFunctions};
    }
};

struct NYQTileColorAttachmentDescriptor {
    NYQPixelFormat pixelFormat{};
};

struct NYQTileRenderPipelineDescriptor : NYQSingleStagePipelineDescriptor {
    Ref<NYQFunction> tileFunction{};
    NYQPipelineBuffers tileBuffers{};
    std::array<NYQTileColorAttachmentDescriptor, kNYQMaxPipelineColorAttachments> colorAttachments{};
    uint32_t rasterSampleCount = 1;
    uint32_t colorSampleCount = 0;  ///< 0: equals `rasterSampleCount`.
    bool threadgroupSizeMatchesTileSize = false;

    NYQStageView tileStage() const {
        return {tileFunction,       tileBuffers,       linkedFunctions,
                preloadedLibraries, maxCallStackDepth, supportAddingBinaryFunctions};
    }
};

// "Unspecialized" leaves a value open until the pipeline is specialised.
inline constexpr NYQPixelFormat NYQPixelFormatUnspecialized{263};

enum class NYQBlendingState : uint8_t { Disabled, Enabled, Unspecialized };
enum class NYQBlendOperation : uint8_t { Add, Subtract, ReverseSubtract, Min, Max, Unspecialized };
enum class NYQBlendFactor : uint8_t {
    Zero,
    One,
    SourceColor,
    OneMinusSourceColor,
    SourceAlpha,
    OneMinusSourceAlpha,
    DestinationColor,
    OneMinusDestinationColor,
    DestinationAlpha,
    OneMinusDestinationAlpha,
    SaturatedSourceAlpha,
    ConstantColor,
    OneMinusConstantColor,
    ConstantAlpha,
    OneMinusConstantAlpha,
    SecondSourceColor,
    OneMinusSecondSourceColor,
    SecondSourceAlpha,
    OneMinusSecondSourceAlpha,
    Unspecialized,
};

struct NYQColorWriteMask {
    static constexpr uint8_t kAlpha = 1;
    static constexpr uint8_t kBlue = 2;
    static constexpr uint8_t kGreen = 4;
    static constexpr uint8_t kRed = 8;
    static constexpr uint8_t kAll = 15;
    static constexpr uint8_t kUnspecialized = 16;
};

struct NYQRenderPipelineColorAttachmentDescriptor {
    NYQPixelFormat pixelFormat{};
    NYQBlendingState blendingState = NYQBlendingState::Disabled;
    NYQBlendFactor sourceRGBBlendFactor = NYQBlendFactor::One;
    NYQBlendFactor destinationRGBBlendFactor = NYQBlendFactor::Zero;
    NYQBlendFactor sourceAlphaBlendFactor = NYQBlendFactor::One;
    NYQBlendFactor destinationAlphaBlendFactor = NYQBlendFactor::Zero;
    NYQBlendOperation rgbBlendOperation = NYQBlendOperation::Add;
    NYQBlendOperation alphaBlendOperation = NYQBlendOperation::Add;
    uint8_t writeMask = NYQColorWriteMask::kAll;
};

using NYQPipelineColorAttachments =
    std::array<NYQRenderPipelineColorAttachmentDescriptor, kNYQMaxPipelineColorAttachments>;

enum class NYQColorAttachmentMappingState : uint32_t { Identity, Inherited, Indexed, Unspecialized };

/// The members that render and mesh pipeline descriptors share.
struct NYQDrawPipelineDescriptor : NYQPipelineDescriptor {
    Ref<NYQFunction> objectFunction{};
    Ref<NYQFunction> meshFunction{};
    Ref<NYQFunction> fragmentFunction{};
    NYQPipelineBuffers objectBuffers{};
    NYQPipelineBuffers meshBuffers{};
    NYQPipelineBuffers fragmentBuffers{};
    NYQLinkedFunctions objectLinkedFunctions{};
    NYQLinkedFunctions meshLinkedFunctions{};
    NYQLinkedFunctions fragmentLinkedFunctions{};
    std::vector<Ref<NYQDynamicLibrary>> objectPreloadedLibraries{};
    std::vector<Ref<NYQDynamicLibrary>> meshPreloadedLibraries{};
    std::vector<Ref<NYQDynamicLibrary>> fragmentPreloadedLibraries{};
    uint64_t maxObjectCallStackDepth = 1;
    uint64_t maxMeshCallStackDepth = 1;
    uint64_t maxFragmentCallStackDepth = 1;
    bool supportAddingObjectBinaryFunctions = false;
    bool supportAddingMeshBinaryFunctions = false;
    bool supportAddingFragmentBinaryFunctions = false;
    uint32_t maxTotalThreadsPerObjectThreadgroup = 0;
    uint32_t maxTotalThreadsPerMeshThreadgroup = 0;
    NYQSize requiredThreadsPerObjectThreadgroup{};
    NYQSize requiredThreadsPerMeshThreadgroup{};
    bool objectThreadgroupSizeIsMultipleOfThreadExecutionWidth = false;
    bool meshThreadgroupSizeIsMultipleOfThreadExecutionWidth = false;
    std::array<uint32_t, 3> maxThreadgroupsPerMeshGrid{};  ///< If one of these is 0, the object function decides.
    uint32_t maxVertexAmplificationCount = 1;

    NYQPipelineColorAttachments colorAttachments{};
    NYQColorAttachmentMappingState colorAttachmentMappingState = NYQColorAttachmentMappingState::Identity;
    NYQPixelFormat depthAttachmentPixelFormat{};
    NYQPixelFormat stencilAttachmentPixelFormat{};
    uint32_t rasterSampleCount = 1;
    uint32_t colorSampleCount = 0;  ///< 0: equals `rasterSampleCount`.
    bool isRasterizationEnabled = true;
    bool isAlphaToCoverageEnabled = false;
    bool isAlphaToOneEnabled = false;

    // Fixed-function state of older graphics interfaces, for software that implements such an interface on top of
    // Nyxel.
    bool openGLModeEnabled = false;
    uint32_t sampleMask = 0xFFFFFFFF;
    float sampleCoverage = 1;
    bool sampleCoverageInvert = false;
    bool isLogicOperationEnabled = false;
    uint32_t logicOperation = 0;
    bool isAlphaTestEnabled = false;
    uint32_t alphaTestFunction = 0;  ///< The value of an NYQCompareFunction.
    bool isPointSmoothEnabled = false;
    uint32_t fragmentDepthCompareClampMask = 0;
    /// If below UINT32_MAX, the GPU gets this ID in place of a mask of the pixel components that the pipeline writes.
    uint64_t explicitVisibilityGroupID = UINT32_MAX;

    NYQStageView objectStage() const {
        return {objectFunction,           objectBuffers,           objectLinkedFunctions,
                objectPreloadedLibraries, maxObjectCallStackDepth, supportAddingObjectBinaryFunctions};
    }
    NYQStageView meshStage() const {
        return {meshFunction,           meshBuffers,           meshLinkedFunctions,
                meshPreloadedLibraries, maxMeshCallStackDepth, supportAddingMeshBinaryFunctions};
    }
    NYQStageView fragmentStage() const {
        return {fragmentFunction,           fragmentBuffers,           fragmentLinkedFunctions,
                fragmentPreloadedLibraries, maxFragmentCallStackDepth, supportAddingFragmentBinaryFunctions};
    }
    uint32_t payloadLength() const { return payloadMemoryLength; }

protected:
    uint32_t payloadMemoryLength = 0;  ///< The size of the object stage's payload. 0: the object function decides.
};

/// What a pipeline draws. `Point` gives points a default size, if the vertex function writes none.
enum class NYQPrimitiveTopologyClass : uint32_t { Unspecified, Point, Line, Triangle };

struct NYQRenderPipelineDescriptor : NYQDrawPipelineDescriptor {
    Ref<NYQFunction> vertexFunction{};
    NYQPipelineBuffers vertexBuffers{};
    NYQLinkedFunctions vertexLinkedFunctions{};
    std::vector<Ref<NYQDynamicLibrary>> vertexPreloadedLibraries{};
    uint64_t maxVertexCallStackDepth = 1;
    bool supportAddingVertexBinaryFunctions = false;
    std::optional<NYQVertexDescriptor> vertexDescriptor{};
    NYQPrimitiveTopologyClass inputPrimitiveTopology = NYQPrimitiveTopologyClass::Unspecified;

    // For patches. Describe their vertex function with `tessellation: {post_tessellation: 2}`, and set a buffer of
    // tessellation factors before the draw.
    uint32_t tessellationPartitionMode = 0;
    uint32_t tessellationFactorStepFunction = 0;
    uint32_t tessellationFactorFormat = 0;
    uint32_t tessellationOutputWindingOrder = 0;
    uint8_t tessellationControlPointIndexType = 0;
    uint32_t maxTessellationFactor = 16;
    bool isTessellationFactorScaleEnabled = false;

    // Not for applications, but for tools and the Nyxel framework.
    uint32_t vertexAmplificationMode = 0;
    uint8_t clipDistanceEnableMask = 0xFF;
    uint32_t vertexDepthCompareClampMask = 0;
    uint32_t postVertexDumpBufferIndex = 0;
    /// The object stage's payload size, like a mesh descriptor's `payloadMemoryLength`. 0: the object function decides.
    uint32_t pipelineMemoryLength = 0;

    NYQStageView vertexStage() const {
        return {vertexFunction,           vertexBuffers,           vertexLinkedFunctions,
                vertexPreloadedLibraries, maxVertexCallStackDepth, supportAddingVertexBinaryFunctions};
    }
};

struct NYQMeshRenderPipelineDescriptor : NYQDrawPipelineDescriptor {
    using NYQDrawPipelineDescriptor::payloadMemoryLength;
    uint64_t maxTotalThreadgroupsPerMeshGrid = 0;  ///< 0: the device's default.
};

}  // namespace nyxel
