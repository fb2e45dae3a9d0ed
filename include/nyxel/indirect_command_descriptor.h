// What the commands of an indirect command buffer may be, and which state they take from the encoder that runs them.
#pragma once

#include <cstdint>

namespace nyxel {

using NYQIndirectCommandType = uint64_t;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeDraw = 1;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeDrawIndexed = 2;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeDrawPatches = 4;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeDrawIndexedPatches = 8;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeConcurrentDispatch = 32;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeConcurrentDispatchThreads = 64;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeDrawMeshThreadgroups = 128;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypeDrawMeshThreads = 256;

inline constexpr NYQIndirectCommandType NYQIndirectCommandTypesOfPatches =
    NYQIndirectCommandTypeDrawPatches | NYQIndirectCommandTypeDrawIndexedPatches;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypesOfVertices =
    NYQIndirectCommandTypeDraw | NYQIndirectCommandTypeDrawIndexed | NYQIndirectCommandTypesOfPatches;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypesOfMeshes =
    NYQIndirectCommandTypeDrawMeshThreadgroups | NYQIndirectCommandTypeDrawMeshThreads;
inline constexpr NYQIndirectCommandType NYQIndirectCommandTypesOfDispatches =
    NYQIndirectCommandTypeConcurrentDispatch | NYQIndirectCommandTypeConcurrentDispatchThreads;

struct NYQIndirectCommandBufferDescriptor {
    /// If these include a dispatch, the buffer holds compute commands, and otherwise render commands.
    NYQIndirectCommandType commandTypes = 0;
    bool inheritPipelineState = false;
    bool inheritBuffers = false;
    bool supportRayTracing = false;
    bool supportDynamicAttributeStride = false;
    uint64_t resourceIndex = 0;  ///< 0 lets the device choose.

    // How many buffer slots a command has in each stage, from slot 0 on. Ignored if `inheritBuffers` is set.
    uint32_t maxKernelBufferBindCount = 0;
    uint32_t maxVertexBufferBindCount = 0;
    uint32_t maxFragmentBufferBindCount = 0;
    uint32_t maxObjectBufferBindCount = 0;
    uint32_t maxMeshBufferBindCount = 0;

    // Not supported: commands take all this state from the encoder.
    uint32_t maxScissorRectCount = 0;
    uint32_t maxViewportCount = 0;
    bool inheritDepthStencilState = true;
    bool inheritDepthBias = true;
    bool inheritDepthTestBounds = true;
    bool inheritDepthClipMode = true;
    bool inheritCullMode = true;
    bool inheritStencilReferenceValues = true;
    bool inheritFrontFacingWinding = true;
    bool inheritTriangleFillMode = true;
    bool inheritBlendColor = true;
    bool inheritScissorRects = true;
    bool inheritViewports = true;
};

}  // namespace nyxel
