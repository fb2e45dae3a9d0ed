// The implementation of all render encoders. It turns draws and tile dispatches into control-stream words. A draw first
// makes resources resident and reserves room, splitting the pass if that fails, and then writes without checks.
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

    void drawPrimitives(NYQPrimitiveType type, const NYQDrawPrimitivesIndirectArguments& draw);
    void drawPrimitives(NYQPrimitiveType type, BufferPosition indirect);
    /// Ignores the draw's `indexStart`, since `indices` already begins at the draw's first index.
    void drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices,
                               const NYQDrawIndexedPrimitivesIndirectArguments& draw);
    void drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices, BufferPosition indirect);
    void executeCommandsInBufferCommon(const NYQIndirectCommandBuffer& commands, const IndirectExecutionRange& range);

    /// Covers the whole framebuffer, and ignores a rate map.
    void dispatchThreadsPerTile(NYQSize threadsPerTile);
    /// `region` is in screen pixels. Covers all layers if `layer` is empty.
    void dispatchWarpedThreads(NYQSize threadsPerTile, const NYQRegion& region, std::optional<uint32_t> layer);

    void memoryBarrier(NYQRenderStages after, NYQRenderStages before, NYQ4VisibilityOptions options = 0);
    void barrierAfterQueueStages(NYQStages after, NYQStages before, NYQ4VisibilityOptions options);

private:
    // Parts of this class that only some passes need.
    friend class HWGeometryPipelineContext;
    friend class HWTessellationContext;
    friend class IndirectRenderExecution;
    friend class SubEncoderChainingContext;

    /// The most that a flush and its draw append to the control stream.
    static constexpr size_t kDrawStreamBytes = 184;

    /// What a flush is for: a draw, indirect commands that set pipelines, or commands that inherit the bound pipeline.
    enum class FlushKind : uint8_t { Draw, Commands, CommandsOfPipeline };

    /// What the first half of a flush, which reserves room, passes on to the second half, which writes.
    struct PendingDraw {
        bool isIndirect() const { return kind != FlushKind::Draw; }
        bool emitsPrograms() const { return kind != FlushKind::CommandsOfPipeline; }

        FlushKind kind;
        uint64_t groups = 0;  ///< Dirty bits of the stages whose program arguments have changed.
        const ProgramView* fragment = nullptr;
    };

    // The flush. Vertex and mesh draws share everything except their programs.

    /// False when the draw must be dropped. Otherwise, the control stream has room for its words.
    bool encodeAndEmitRenderState(FlushKind kind = FlushKind::Draw);
    bool prepareVertexDraw(PendingDraw& draw, const ProgramView* vertex);
    bool prepareSharedArguments(PendingDraw& draw);
    [[gnu::noinline]] void bindDevicePools();
    [[gnu::noinline]] bool emitSmallRecord(StageBindings& bindings, RenderSlot index, std::span<const std::byte> bytes);
    [[gnu::noinline]] bool emitDepthRanges();
    bool prepareStage(RenderStage which, const PendingDraw& draw);
    void acquireDepthBounceBuffer();
    bool reserveSharedSpace(const PendingDraw& draw);
    /// Clears the dirty bits, and returns the bits of the state that must be emitted.
    uint64_t consumeDirtyState(const PendingDraw& draw, std::initializer_list<RenderStage> stages);
    [[gnu::noinline]] void handleScissorUpdates();
    void selectScissorEntries();
    VRRPatchRecord& addRectanglePatch(VRRPatchRecord::Kind kind, GpuAddress target, uint32_t entry);
    void handleDepthBiasUpdates();
    void emitFragmentProgram(uint64_t changed, const PendingDraw& draw);
    [[gnu::noinline]] void emitFixedFunctionState(uint64_t changed, PendingDraw draw, Pool rasterTokenPool);
    Pool vertexRasterTokenPool() const { return pools.protectionOptions() ? Pool::RenderState : Pool::GeometryState; }

    bool beginDraw(NYQPrimitiveType type, bool indexed);
    void encodeISPPrimitiveType(NYQPrimitiveType type);
    bool readsDrawArguments() const {
        return vertex_.usedBuffers().low &
               (bit(kRenderSlotBaseVertex) | bit(kRenderSlotBaseInstance) | bit(kRenderSlotBaseInstanceValue));
    }
    bool bindDrawArguments(uint32_t baseVertex, uint32_t baseInstance);
    /// The offsets count from `indirect`. If `baseVertexOffset` is empty, the base vertex is 0.
    bool bindDrawArguments(BufferPosition indirect, std::optional<uint32_t> baseVertexOffset,
                           uint32_t baseInstanceOffset);
    bool bindUnindexedDrawArguments(BufferPosition indirect);
    void useIndirectBuffer(BufferPosition arguments) {
        useBuffer(arguments.resource, lastIndirectBuffer_, kUsageIndirectArguments);
    }
    VDM::Indices emitIndexState(NYQPrimitiveType type, const IndexBuffer& indices);

    void dispatchThreadsImpl(const TileDispatch& dispatch);
    // False if the pass has no room for the dispatch, and must be split.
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
