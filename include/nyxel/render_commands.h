// What NYQRenderCommandEncoder and NYQ4RenderCommandEncoder share. Calls with an invalid index or count are reported
// and ignored.
#pragma once

#include <nyxel/command_encoder.h>
#include <nyxel/program_address_table.h>
#include <nyxel/render_types.h>
#include <nyxel/types.h>

#include <array>
#include <span>

namespace nyxel {

class NYQIndirectCommandBuffer;
class NYQRenderPipelineState;
enum class NYQStoreAction : uint64_t;

/// Maps each output of a fragment function to one of the pass's colour attachments.
struct NYQLogicalToPhysicalColorAttachmentMap {
    std::array<uint8_t, 8> physicalIndices{0, 1, 2, 3, 4, 5, 6, 7};

    uint64_t getPhysicalIndexForLogicalIndex(uint64_t index) const { return physicalIndices[index]; }
};

/// Setters for the store actions that the pass descriptor left as `Unknown`. Call them before the encoder ends.
template <class Base>
class NYQStoreActionCommands : public Base {
public:
    virtual void setColorStoreAction(NYQStoreAction action, uint64_t index) = 0;
    virtual void setDepthStoreAction(NYQStoreAction action) = 0;
    virtual void setStencilStoreAction(NYQStoreAction action) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual bool isMemorylessRender() const = 0;
    virtual void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t filterIndex) = 0;
};

template <class Base>
class NYQRenderCommands : public NYQStoreActionCommands<Base> {
public:
    virtual void setRenderPipelineState(NYQRenderPipelineState* pipeline) = 0;
    /// For pipelines whose `colorAttachmentMappingState` is `Inherited`, in passes with
    /// `supportColorAttachmentMapping`. Null restores the identity mapping.
    virtual void setColorAttachmentMap(const NYQLogicalToPhysicalColorAttachmentMap* map) = 0;
    /// `count` is at most 8, and at most the pipeline's `maxVertexAmplificationCount`. If `mappings` is null, the
    /// viewport and render-target offsets of all views are 0.
    virtual void setVertexAmplificationCount(uint64_t count, const NYQVertexAmplificationViewMapping* mappings) = 0;
    /// Sets the offset of threadgroup memory for tile and fragment functions. `length` is not used: the pass's
    /// `threadgroupMemoryLength` reserves the memory.
    virtual void setThreadgroupMemoryLength(uint64_t length, uint64_t offset, uint64_t index) = 0;
    virtual void setObjectThreadgroupMemoryLength(uint64_t length, uint64_t index) = 0;

    // At most 16 viewports and 16 scissors, or 16 / N if the pass has a rasterization-rate map of N layers.
    void setViewport(const NYQViewport& viewport) { setViewports({&viewport, 1}); }
    virtual void setViewports(std::span<const NYQViewport> viewports) = 0;
    void setScissorRect(const NYQScissorRect& rect) { setScissorRects({&rect, 1}); }
    virtual void setScissorRects(std::span<const NYQScissorRect> rects) = 0;
    virtual void setFrontFacingWinding(NYQWinding winding) = 0;
    virtual void setCullMode(NYQCullMode mode) = 0;
    virtual void setDepthClipMode(NYQDepthClipMode mode) = 0;
    virtual void setDepthBias(float depthBias, float slopeScale, float clamp) = 0;
    virtual void setTriangleFillMode(NYQTriangleFillMode mode) = 0;
    virtual void setBlendColor(float red, float green, float blue, float alpha) = 0;
    /// Null turns off depth and stencil tests and writes.
    virtual void setDepthStencilState(NYQDepthStencilState* state) = 0;
    void setStencilReferenceValue(uint32_t value) { setStencilFrontReferenceValue(value, value); }
    virtual void setStencilFrontReferenceValue(uint32_t frontValue, uint32_t backValue) = 0;
    /// `offset` is the byte offset of an 8-byte result in the pass's visibility buffer.
    virtual void setVisibilityResultMode(NYQVisibilityResultMode mode, uint64_t offset) = 0;
    /// Some devices don't support this. There, the call only reports an error.
    virtual void setDepthTestMinBound(float minBound, float maxBound) = 0;

    virtual void drawPrimitives(NYQPrimitiveType type, uint64_t vertexStart, uint64_t vertexCount,
                                uint64_t instanceCount = 1, uint64_t baseInstance = 0) = 0;
    /// The draw is dropped if its threadgroups are empty, or larger than the pipeline allows.
    virtual void drawMeshThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerObjectThreadgroup,
                                      NYQSize threadsPerMeshThreadgroup) = 0;
    /// Without an object function, only whole mesh threadgroups run.
    virtual void drawMeshThreads(NYQSize threadsPerGrid, NYQSize threadsPerObjectThreadgroup,
                                 NYQSize threadsPerMeshThreadgroup) = 0;
    virtual void executeCommandsInBuffer(NYQIndirectCommandBuffer& commands, NYQRange range) = 0;

    virtual uint64_t tileWidth() const = 0;
    virtual uint64_t tileHeight() const = 0;
    /// Does nothing if the tile function cannot have that many threads.
    virtual void dispatchThreadsPerTile(NYQSize threadsPerTile) = 0;
    /// `region` is extended to whole tiles.
    virtual void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQRegion region) = 0;
    virtual void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQRegion region, uint32_t renderTargetArrayIndex) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual void setLineWidth(float width) = 0;
    virtual void setVertexAmplificationMode(NYQVertexAmplificationMode mode, uint64_t value) = 0;
    /// Binds an address to buffer slot 67 + `index`. Index 0 is the slot that only tools use, and index uint64_t(-67)
    /// is the application's first slot.
    virtual void setToolsDispatchBufferSPI(uint64_t gpuAddress, uint64_t index, NYQRenderStages stages) = 0;
    virtual void setCommandDataCorruptModeSPI(uint64_t mode) = 0;
    /// The encoder gives each GPU command a number, the batch ID. Gets the lowest and the highest ID of the latest draw
    /// or tile dispatch. Returns false if there was none since the last call.
    virtual bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) = 0;
    /// The driver adds draws of its own before it knows whether they are needed, and lets the GPU skip the unneeded
    /// ones. Returns how many batch IDs the skipped draws have. Valid after the command buffer's commit.
    virtual uint32_t commandBatchIdOffset() const = 0;
    /// Empty unless the encoder is for profiling, from a command buffer with `captureProgramAddressTable`.
    virtual Ref<_NYQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() = 0;
};

}  // namespace nyxel
