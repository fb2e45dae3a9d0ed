// One command of an indirect command buffer. Setters write directly into the buffer, which does not keep their
// arguments alive. Only one thread at a time may encode a command.
#pragma once

#include <nyxel/attribute_format.h>
#include <nyxel/indirect_command_buffer.h>
#include <nyxel/render_types.h>

#include <array>
#include <span>
#include <vector>

namespace nyxel {

// The arguments of an indirect command, for tools that read them back. All 0 if the command is of another kind.

struct NYQIndirectDispatchThreadgroupsArguments {
    NYQSize threadgroupsPerGrid{0, 0, 0};
    NYQSize threadsPerThreadgroup{0, 0, 0};

    bool operator==(const NYQIndirectDispatchThreadgroupsArguments&) const = default;
};

struct NYQIndirectDispatchThreadsArguments {
    NYQSize threadsPerGrid{0, 0, 0};
    NYQSize threadsPerThreadgroup{0, 0, 0};

    bool operator==(const NYQIndirectDispatchThreadsArguments&) const = default;
};

struct NYQIndirectImageBlockArguments {
    uint32_t width = 0;
    uint32_t height = 0;
};

struct NYQIndirectDrawArguments {
    NYQPrimitiveType primitiveType{};
    uint32_t vertexStart = 0;
    uint32_t vertexCount = 0;
    uint32_t instanceCount = 0;
    uint32_t baseInstance = 0;

    bool operator==(const NYQIndirectDrawArguments&) const = default;
};

struct NYQIndirectDrawIndexedArguments {
    NYQPrimitiveType primitiveType{};
    uint32_t indexCount = 0;
    NYQIndexType indexType{};
    uint64_t indexBufferAddress = 0;
    uint32_t instanceCount = 0;
    int32_t baseVertex = 0;
    uint32_t baseInstance = 0;

    bool operator==(const NYQIndirectDrawIndexedArguments&) const = default;
};

struct NYQIndirectDrawPatchesArguments {
    uint32_t numberOfPatchControlPoints = 0;
    uint32_t patchStart = 0;
    uint32_t patchCount = 0;
    uint64_t patchIndexBufferAddress = 0;  ///< Includes the offset in the buffer.
    uint32_t instanceCount = 0;
    uint32_t baseInstance = 0;

    bool operator==(const NYQIndirectDrawPatchesArguments&) const = default;
};

struct NYQIndirectDrawIndexedPatchesArguments : NYQIndirectDrawPatchesArguments {
    uint64_t controlPointIndexBufferAddress = 0;

    bool operator==(const NYQIndirectDrawIndexedPatchesArguments&) const = default;
};

struct NYQIndirectTessellationFactorArguments {
    uint64_t address = 0;
    uint32_t instanceStride = 0;
    float scale = 0;

    bool operator==(const NYQIndirectTessellationFactorArguments&) const = default;
};

struct NYQIndirectDrawMeshArguments {
    NYQSize grid{0, 0, 0};  ///< In threadgroups or in threads, depending on the kind of draw.
    NYQSize threadsPerObjectThreadgroup{0, 0, 0};
    NYQSize threadsPerMeshThreadgroup{0, 0, 0};

    bool operator==(const NYQIndirectDrawMeshArguments&) const = default;
};

class NYQIndirectCommand : public NYQObject {
public:
    /// Makes the command wait for all commands before it. A draw waits only for their vertex, object and mesh work.
    virtual void setBarrier() = 0;
    virtual void clearBarrier() = 0;
    virtual void reset() = 0;

    // For debuggers and profilers.
    virtual bool hasBarrier() const = 0;
    /// 0 if the command holds no draw or dispatch.
    virtual NYQIndirectCommandType getCommandType() const = 0;
    virtual uint64_t getPipelineStateUniqueIdentifier() const = 0;
};

class NYQIndirectComputeCommand : public NYQIndirectCommand {
public:
    /// The pipeline must support indirect command buffers.
    virtual void setComputePipelineState(const NYQComputePipelineState& pipeline) = 0;
    virtual void setKernelBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setKernelBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t attributeStride,
                                 uint32_t index) = 0;
    virtual void setThreadgroupMemoryLength(uint32_t length, uint32_t index) = 0;
    virtual void setStageInRegion(const NYQRegion& region) = 0;
    virtual void setImageblockWidth(uint32_t width, uint32_t height) = 0;
    virtual void concurrentDispatchThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerThreadgroup) = 0;
    virtual void concurrentDispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) = 0;

    // For debuggers and profilers.
    virtual void setToolsDispatchBufferSPI(uint64_t value, uint32_t index) = 0;
    virtual uint64_t getKernelBufferAddressAtIndex(uint32_t index) const = 0;
    uint64_t getKernelBufferAtIndex(uint32_t index) const { return getKernelBufferAddressAtIndex(index); }
    /// -1 if the command uses the pipeline's stride.
    virtual int64_t getKernelAttributeStrideAtIndex(uint32_t index) const = 0;
    virtual uint32_t getThreadgroupMemoryLengthAtIndex(uint32_t index) const = 0;
    virtual NYQRegion getStageInRegion() const = 0;
    virtual NYQIndirectImageBlockArguments getImageBlockSize() const = 0;
    virtual NYQIndirectDispatchThreadgroupsArguments dispatchThreadgroupsArguments() const = 0;
    virtual NYQIndirectDispatchThreadsArguments dispatchThreadsArguments() const = 0;
};

struct NYQIndirectPatches {
    uint32_t numberOfPatchControlPoints = 0;
    uint32_t patchStart = 0;
    uint32_t patchCount = 0;
    const NYQBuffer* patchIndexBuffer = nullptr;
    uint32_t patchIndexBufferOffset = 0;
    uint32_t instanceCount = 1;
    uint32_t baseInstance = 0;
    const NYQBuffer* tessellationFactorBuffer = nullptr;  ///< Required.
    uint32_t tessellationFactorBufferOffset = 0;
    uint32_t tessellationFactorBufferInstanceStride = 0;
    float tessellationFactorBufferScale = 1;
};

/// Not supported: commands take fixed-function state from the encoder, and these calls only report "APINotSupported".
class NYQIndirectFixedFunctionCommand : public NYQIndirectCommand {
public:
    virtual void setDepthStencilState(const NYQDepthStencilState*) { raiseAPINotSupported(); }
    virtual void setDepthBias(float /*bias*/, float /*slopeScale*/, float /*clamp*/) { raiseAPINotSupported(); }
    virtual void setDepthTestMinBound(float /*minBound*/, float /*maxBound*/) { raiseAPINotSupported(); }
    virtual void setDepthClipMode(NYQDepthClipMode) { raiseAPINotSupported(); }
    virtual void setCullMode(NYQCullMode) { raiseAPINotSupported(); }
    virtual void setFrontFacingWinding(NYQWinding) { raiseAPINotSupported(); }
    virtual void setTriangleFillMode(NYQTriangleFillMode) { raiseAPINotSupported(); }
    virtual void setStencilFrontReferenceValue(uint32_t /*front*/, uint32_t /*back*/) { raiseAPINotSupported(); }
    virtual void setBlendColorRed(float /*red*/, float, float, float /*alpha*/) { raiseAPINotSupported(); }
    virtual void setScissorRects(std::span<const NYQScissorRect>) { raiseAPINotSupported(); }
    virtual void setViewports(std::span<const NYQViewport>) { raiseAPINotSupported(); }
    void setStencilReferenceValue(uint32_t value) { setStencilFrontReferenceValue(value, value); }
    void setScissorRect(const NYQScissorRect& rect) { setScissorRects({&rect, 1}); }
    void setViewport(const NYQViewport& viewport) { setViewports({&viewport, 1}); }

    // For debuggers and profilers. Returned arrays hold the arguments of the matching setter, in their order.
    virtual uint64_t getDepthStencilStateUniqueIdentifier() const { return unsupported<uint64_t>(); }
    virtual std::array<float, 3> getDepthBiasInfo() const { return unsupported<std::array<float, 3>>(); }
    virtual std::array<float, 2> getDepthTestBounds() const { return unsupported<std::array<float, 2>>(); }
    virtual NYQDepthClipMode getDepthClipMode() const { return unsupported<NYQDepthClipMode>(); }
    virtual NYQCullMode getCullMode() const { return unsupported<NYQCullMode>(); }
    virtual NYQWinding getFrontFacingWinding() const { return unsupported<NYQWinding>(); }
    virtual NYQTriangleFillMode getTriangleFillMode() const { return unsupported<NYQTriangleFillMode>(); }
    virtual std::array<uint32_t, 2> getStencilReferenceValues() const { return unsupported<std::array<uint32_t, 2>>(); }
    virtual std::array<float, 4> getBlendColor() const { return unsupported<std::array<float, 4>>(); }
    virtual std::vector<NYQScissorRect> getScissorRects() const { return unsupported<std::vector<NYQScissorRect>>(); }
    virtual std::vector<NYQViewport> getViewports() const { return unsupported<std::vector<NYQViewport>>(); }

private:
    static void raiseAPINotSupported();
    template <class Result>
    static Result unsupported() {
        raiseAPINotSupported();
        return {};
    }
};

/// Only use draws of the types for which the indirect command buffer was made. Other draws may have no effect. A setter
/// has no effect if the buffer's draws don't have the setter's stage.
class NYQIndirectRenderCommand : public NYQIndirectFixedFunctionCommand {
public:
    /// Call this before the draw. The pipeline must support indirect command buffers.
    virtual void setRenderPipelineState(const NYQRenderPipelineState& pipeline) = 0;

    virtual void setVertexBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setVertexBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t attributeStride,
                                 uint32_t index) = 0;
    virtual void setFragmentBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setObjectBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setMeshBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setObjectThreadgroupMemoryLength(uint32_t length, uint32_t index) = 0;

    virtual void drawPrimitives(NYQPrimitiveType type, uint32_t vertexStart, uint32_t vertexCount,
                                uint32_t instanceCount, uint32_t baseInstance) = 0;
    virtual void drawIndexedPrimitives(NYQPrimitiveType type, uint32_t indexCount, NYQIndexType indexType,
                                       const NYQBuffer& indexBuffer, uint32_t indexBufferOffset, uint32_t instanceCount,
                                       int32_t baseVertex, uint32_t baseInstance) = 0;
    virtual void drawIndexedPatches(const NYQIndirectPatches& patches, const NYQBuffer* controlPointIndexBuffer,
                                    uint32_t controlPointIndexBufferOffset) = 0;
    void drawPatches(const NYQIndirectPatches& patches) { drawIndexedPatches(patches, nullptr, 0); }
    virtual void drawMeshThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerObjectThreadgroup,
                                      NYQSize threadsPerMeshThreadgroup) = 0;
    virtual void drawMeshThreads(NYQSize threadsPerGrid, NYQSize threadsPerObjectThreadgroup,
                                 NYQSize threadsPerMeshThreadgroup) = 0;

    // Not for applications, but for the Nyxel framework.
    void setVertexArguments(const NYQBuffer* buffer, uint64_t offset, uint32_t index) {
        setVertexBuffer(buffer, offset, index);
    }
    void setFragmentArguments(const NYQBuffer* buffer, uint64_t offset, uint32_t index) {
        setFragmentBuffer(buffer, offset, index);
    }
    virtual void setTileArguments(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setThreadgroupMemoryLength(uint32_t length, uint32_t offset, uint32_t index) = 0;

    // For debuggers and profilers.
    virtual void setToolsDispatchBufferSPI(uint64_t value, uint32_t index, NYQRenderStages stages) = 0;
    /// Null if the command stores only the pipeline's identifier.
    virtual NYQRenderPipelineState* getPipelineState() const = 0;
    virtual uint64_t getVertexBufferAddressAtIndex(uint32_t index) const = 0;
    virtual uint64_t getFragmentBufferAddressAtIndex(uint32_t index) const = 0;
    virtual uint64_t getObjectBufferAddressAtIndex(uint32_t index) const = 0;
    virtual uint64_t getMeshBufferAddressAtIndex(uint32_t index) const = 0;
    uint64_t getVertexBufferAtIndex(uint32_t index) const { return getVertexBufferAddressAtIndex(index); }
    uint64_t getFragmentBufferAtIndex(uint32_t index) const { return getFragmentBufferAddressAtIndex(index); }
    /// -1 if the command uses the pipeline's stride.
    virtual int64_t getVertexAttributeStrideAtIndex(uint32_t index) const = 0;
    virtual uint32_t getObjectThreadgroupMemoryLengthAtIndex(uint32_t index) const = 0;
    virtual NYQIndirectDrawArguments drawArguments() const = 0;
    virtual NYQIndirectDrawIndexedArguments drawIndexedArguments() const = 0;
    virtual NYQIndirectDrawIndexedPatchesArguments drawIndexedPatchesArguments() const = 0;
    NYQIndirectDrawPatchesArguments drawPatchesArguments() const { return drawIndexedPatchesArguments(); }
    virtual NYQIndirectTessellationFactorArguments getTessellationFactorArguments() const = 0;
    virtual NYQIndirectDrawMeshArguments drawMeshThreadgroupsArguments() const = 0;
    virtual NYQIndirectDrawMeshArguments drawMeshThreadsArguments() const = 0;
};

}  // namespace nyxel
