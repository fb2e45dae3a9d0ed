// What stands behind every render encoder. It turns draws and tile dispatches into control-stream words. A draw first
// makes resident and reserves all that it needs, splitting the pass if that fails, and then writes without further
// checks.
#pragma once

#include "indirect/zqvs_command_execution.h"
#include "render/context/zqvs_render_state_context.h"
#include "submission/zqvs_buffer_position.h"

namespace ZQV {

struct IndexBuffer : BufferPosition {
    NYQIndexType type;
    uint32_t bound;

    static IndexBuffer at(NYQIndexType type, const NYQBuffer& buffer, uint64_t offset) {
        return {BufferPosition::in(buffer, offset), type, VDM::Indices::boundInBuffer(buffer.res().length, offset)};
    }
    static IndexBuffer at(NYQIndexType type, GpuAddress address, uint64_t length) {
        return {{address}, type, VDM::Indices::boundAt(address, length)};
    }
};

class RenderContext : public RenderStateContext {
public:
    RenderContext(const EncoderLinks& links, const RenderContextConfig& config);

    // Draws.

    void drawPrimitives(NYQPrimitiveType type, const NYQDrawPrimitivesIndirectArguments& draw);
    void drawPrimitives(NYQPrimitiveType type, BufferPosition indirect);
    /// The indices start at `indices`, so the draw's `indexStart` does not count.
    void drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices,
                               const NYQDrawIndexedPrimitivesIndirectArguments& draw);
    void drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices, BufferPosition indirect);
    void executeCommandsInBufferCommon(const NYQIndirectCommandBuffer& commands, const IndirectExecutionRange& range);

    // Tile dispatches.

    /// Over the whole framebuffer, whatever its rate map.
    void dispatchThreadsPerTile(NYQSize threadsPerTile);
    /// The region is in screen pixels. Without a layer, all layers.
    void dispatchWarpedThreads(NYQSize threadsPerTile, const NYQRegion& region, std::optional<uint32_t> layer);

    // Ordering.

    void memoryBarrier(NYQRenderStages after, NYQRenderStages before, NYQ4VisibilityOptions options = 0);
    void barrierAfterQueueStages(NYQStages after, NYQStages before, NYQ4VisibilityOptions options);

private:
    // Parts of this class that only some passes need. They flush, reserve and write as it does itself.
    friend class HWGeometryPipelineContext;
    friend class HWTessellationContext;
    friend class IndirectRenderExecution;
    friend class SubEncoderChainingContext;

    /// All that a flush and its draw may append to the control stream.
    static constexpr size_t kDrawStreamBytes = 184;

    /// What a flush is for: a draw, or a range of indirect commands. Those that inherit the pipeline come with a
    /// prologue that starts its programs, so the flush must not.
    enum class FlushKind : uint8_t { Draw, Commands, CommandsOfPipeline };

    /// What a flush has settled before it writes.
    struct PendingDraw {
        bool isIndirect() const { return kind != FlushKind::Draw; }
        bool emitsPrograms() const { return kind != FlushKind::CommandsOfPipeline; }

        FlushKind kind;
        uint64_t groups = 0;  ///< The argument groups that have changed.
        const ProgramView* fragment = nullptr;
    };

    // The flush. Vertex and mesh draws share all of it but their own programs.

    /// False when the draw must be dropped. Otherwise its words fit the stream.
    bool encodeAndEmitRenderState(FlushKind kind = FlushKind::Draw);
    bool prepareVertexDraw(PendingDraw& draw, const ProgramView* vertex);
    bool prepareSharedArguments(PendingDraw& draw);
    [[gnu::noinline]] void bindDevicePools();
    [[gnu::noinline]] bool emitSmallRecord(StageBindings& bindings, RenderSlot index, std::span<const std::byte> bytes);
    [[gnu::noinline]] bool emitDepthRanges();
    bool prepareStage(RenderStage which, const PendingDraw& draw);
    void acquireDepthBounceBuffer();
    bool reserveSharedSpace(const PendingDraw& draw);
    /// Clears the marks, and returns the bits of what must be emitted.
    uint64_t consumeDirtyState(const PendingDraw& draw, std::initializer_list<RenderStage> stages);
    [[gnu::noinline]] void handleScissorUpdates();
    void selectScissorEntries();
    VRRPatchRecord& addRectanglePatch(VRRPatchRecord::Kind kind, GpuAddress target, uint32_t entry);
    void handleDepthBiasUpdates();
    void emitFragmentProgram(uint64_t changed, const PendingDraw& draw);
    [[gnu::noinline]] void emitFixedFunctionState(uint64_t changed, PendingDraw draw, Pool rasterTokenPool);
    Pool vertexRasterTokenPool() const { return pools.protectionOptions() ? Pool::RenderState : Pool::GeometryState; }

    // Draws.

    bool beginDraw(NYQPrimitiveType type, bool indexed);
    void encodeISPPrimitiveType(NYQPrimitiveType type);
    bool readsDrawArguments() const {
        return vertex_.usedBuffers().low &
               (bit(kRenderSlotBaseVertex) | bit(kRenderSlotBaseInstance) | bit(kRenderSlotBaseInstanceValue));
    }
    bool bindDrawArguments(uint32_t baseVertex, uint32_t baseInstance);
    /// The offsets are those of the two values in the indirect arguments. Without the first, the base vertex is 0.
    bool bindDrawArguments(BufferPosition indirect, std::optional<uint32_t> baseVertexOffset,
                           uint32_t baseInstanceOffset);
    bool bindUnindexedDrawArguments(BufferPosition indirect);
    void useIndirectBuffer(BufferPosition arguments) {
        useBuffer(arguments.resource, lastIndirectBuffer_, kUsageIndirectArguments);
    }
    VDM::Indices emitIndexState(NYQPrimitiveType type, const IndexBuffer& indices);

    void dispatchThreadsImpl(const TileDispatch& dispatch);
    /// Both are false when the pass must be split first.
    bool encodeTileDispatch(const TileDispatch& dispatch);
    bool bindTilePipelineResources();

    void emitBarrierWord(uint32_t word);

    const bool restartsByTopology_;
    const bool vertexStartIsBaseVertex_;
    std::optional<NYQPrimitiveType> lastPrimitiveType_;
    bool lastDrawIndexed_ = false;
    bool hasDepthRanges_ = false;
    bool scissorTableEnabled_ = true;
};

}  // namespace ZQV
