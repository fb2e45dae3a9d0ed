// What stands behind every render encoder. It keeps the bound state and turns draws into control-stream words, in the
// hardware passes that its base opens and closes. Setters only record and mark. A draw first makes resident and
// reserves all that it needs, splitting the pass if that fails, and then writes without further checks.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_stage_bindings.h"
#include "indirect/zqvs_command_execution.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "render/context/zqvs_clip_rects.h"
#include "render/context/zqvs_fixed_function_state.h"
#include "render/pass/zqvs_render_pass_context.h"
#include "submission/zqvs_buffer_position.h"
#include "support/zqvs_misuse.h"

#include <nyxel/render_encoder.h>

namespace ZQV {

class HWGeometryPipelineContext;
class HWTessellationContext;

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

class RenderContext : public RenderPassContext {
public:
    using SplitHandler = std::function<void(NYQRenderSplitReasons)>;

    /// Begins the first hardware pass.
    RenderContext(const EncoderLinks& links, const RenderContextConfig& config);
    ~RenderContext();

    // The pass's life.

    /// Ends the last hardware pass and commits. For a context that is no sub-encoder's.
    void endRenderPass();
    /// Ends the hardware pass and goes on in a new one, with all state as it is. A pass that cannot be split stays as
    /// it is, and the result is false.
    [[gnu::noinline]] bool splitIfPossible(NYQRenderSplitReasons reasons = 0,
                                           NullResources nulls = NullResources::Bind);
    /// For work that finds no room: a pass that cannot be split is skipped.
    bool splitForRoom() {
        const bool isSplit = splitIfPossible();
        if (!isSplit) {
            dropPass();
        }
        return isSplit;
    }
    void addSplitHandler(SplitHandler handler) { splitHandlers_.push_back(std::move(handler)); }
    /// Once the encoder has ended: they could do nothing more, but its pass may still be split.
    void forgetSplitHandlers() { splitHandlers_.clear(); }

    // Binding.

    /// Makes the geometry sub-context for the object and mesh stages.
    StageBindings& stage(RenderStage which) { return stages_[which] ? *stages_[which] : createStage(which); }
    void setBytes(RenderStage which, std::span<const std::byte> bytes, uint32_t index, uint32_t stride = 0);
    void setThreadgroupMemoryOffset(uint32_t offset, uint32_t index);
    void setToolsDispatchBuffer(GpuAddress address, uint32_t which, NYQRenderStages stages);
    void useResources(std::span<NYQResource* const> resources, ResourceUsage listFlags, ResourceUsage use);

    void setRenderPipelineStateCommon(const RenderPipeline& pipeline) {
        if (needsBinding(pipeline)) {
            bindPipeline(pipeline);
        }
    }
    const RenderPipeline* pipeline() const { return pipeline_; }
    /// Also for the same pipeline, if it may call functions through buffers that have been compiled since.
    bool needsBinding(const RenderPipeline& pipeline) const { return &pipeline != pipeline_ || callsThroughBuffers_; }
    void setVertexAmplificationCount(uint64_t count, const NYQVertexAmplificationViewMapping* mappings);
    void setVertexAmplificationMode(NYQVertexAmplificationMode mode, uint64_t value);
    void setColorAttachmentMap(const RenderTargetIndexMap& map);

    // State that reaches beyond `fixedFunction`.

    void setViewports(std::span<const NYQViewport> viewports);
    void setScissorRects(std::span<const NYQScissorRect> rects);
    void setDepthClipMode(NYQDepthClipMode mode);
    void setProvokingVertexMode(NYQProvokingVertexMode mode);
    void setDepthStencilState(const DepthStencilState& state);
    void setBlendColor(const std::array<float, 4>& color);
    void setAlphaTestReferenceValue(float value);
    void setVisibilityResultMode(NYQVisibilityResultMode mode, uint64_t offset);

    // What is decided about the attachments. One part of a pass only records it, for joinTo().

    void decide(const PassDecision& decision);
    void setStoreAction(uint32_t attachment, NYQStoreAction action);
    /// Lists the target. The caller must split if that has filled the resource list.
    void setResolveTarget(uint32_t attachment, const PassDecision::ResolveTarget& target);
    void setCleared(uint32_t attachment);
    /// Once the part's encoder has ended.
    void joinTo(JoinedPass& pass);

    // Draws.

    void drawPrimitives(NYQPrimitiveType type, const NYQDrawPrimitivesIndirectArguments& draw);
    void drawPrimitives(NYQPrimitiveType type, BufferPosition indirect);
    /// The indices start at `indices`, so the draw's `indexStart` does not count.
    void drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices,
                               const NYQDrawIndexedPrimitivesIndirectArguments& draw);
    void drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices, BufferPosition indirect);
    void executeCommandsInBufferCommon(const NYQIndirectCommandBuffer& commands, const IndirectExecutionRange& range);

    /// Each is made on first use.
    HWGeometryPipelineContext& geometry();
    HWTessellationContext& tessellation();
    HWGeometryPipelineContext* geometryIfCreated() const { return geometry_.get(); }

    // Tile dispatches.

    /// Over the whole framebuffer, whatever its rate map.
    void dispatchThreadsPerTile(NYQSize threadsPerTile);
    /// The region is in screen pixels. Without a layer, all layers.
    void dispatchWarpedThreads(NYQSize threadsPerTile, const NYQRegion& region, std::optional<uint32_t> layer);
    /// The last thing in the stream of a pass that stores. It may split the pass.
    void emitSWEndOfTileIfNeeded();

    // Ordering.

    void memoryBarrier(NYQRenderStages after, NYQRenderStages before, NYQ4VisibilityOptions options = 0);
    void barrierAfterQueueStages(NYQStages after, NYQStages before, NYQ4VisibilityOptions options);

    DevicePoolBindings devicePools;
    FixedFunctionState fixedFunction;
    bool primitiveRestartEnabled = true;
    uint32_t primitiveRestartIndex = UINT32_MAX;

private:
    // Parts of this class that only some passes need. They flush, reserve and write as it does itself.
    friend class HWGeometryPipelineContext;
    friend class HWTessellationContext;
    friend class IndirectRenderExecution;
    friend class SubEncoderChainingContext;

    /// All that a flush and its draw may append to the control stream.
    static constexpr size_t kDrawStreamBytes = 184;

    /// What a flush has settled before it writes.
    struct PendingDraw {
        bool indirectExecution = false;
        bool emitsPrograms = true;
        uint64_t groups = 0;  ///< The argument groups that have changed.
        const ProgramView* fragment = nullptr;
    };

    /// What a fragment program reads whose colour state was left open.
    struct StatelessPipelineMetadata {
        std::array<uint16_t, kMaxDrawBuffers> targetOffsets{};
        std::array<float, 4> blendColor{};
        std::array<uint32_t, 6> reserved{};
        RenderTargetSpillArguments spill;
    };
    static_assert(sizeof(StatelessPipelineMetadata) == 80);

    /// Splits once if the pool cannot grow. Null, with the pass skipped, if that does not help.
    template <class T = uint8_t>
    PoolRecord<T> allocateBetweenDraws(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        PoolRecord<T> record;
        withRoom([&] { return bool(record = pools.tryAllocate<T>(pool, size, alignment)); });
        return record;
    }
    /// Calls `reserve`, and again after a split if it fails.
    template <class Reserve>
    bool withRoom(Reserve reserve) {
        if (reserve() || (splitIfPossible() && reserve())) [[likely]] {
            return true;
        }
        dropPass();
        return false;
    }

    template <class Variant>
    const Variant* variantOf(RenderStage which) const {
        return static_cast<const Variant*>(variants_[which]);
    }
    const VertexProgramVariant* vertexVariant() const { return variantOf<VertexProgramVariant>(RenderStage::Vertex); }
    const FragmentProgramVariant* fragmentVariant() const {
        return variantOf<FragmentProgramVariant>(RenderStage::Fragment);
    }
    const TileProgramVariant* tileVariant() const { return variantOf<TileProgramVariant>(RenderStage::Tile); }
    bool rasterizes() const { return !pipeline_ || pipeline_->rasterization_enabled; }
    /// What the bound pipeline's link has made of a stage's needs.
    ShaderAllocation allocationOf(RenderStage which) const {
        const SpillBytes bytes = pipeline_->stage(which).spillBytes();
        return ShaderAllocation::fromBytes(bytes.linked, bytes.ipr);
    }

    // zqvs_render_context.cpp
    bool canSplit() const {
        return !framebuffer.anyMemoryless() && !totals_.hasVisibilityGroups && !callsSplitHandlers_;
    }
    /// The open hardware pass has no room for its work, and is left out with a report. A split handler's work is left
    /// out alone.
    [[gnu::cold]] void dropPass();
    void describeFramebufferToStages();
    void beginRenderPass();
    void bindPassArguments(RenderStage which);
    void endRenderPassCommon(PassEnd end);
    StageBindings& createStage(RenderStage which);
    template <class DriverTable>
    StageBindings newBindings(RenderStage which, DriverTable& table) {
        return {*this, encoding, StageBindingRules::of(which, device), dirty.marksOf(which), table, table.head.buffers};
    }
    NYQRenderSplitReasons pendingSplitReasons() const;
    void rebindResources(NullResources nulls);
    void markAllStateDirty();
    void listVisibilityBufferIfUsed();

    // zqvs_render_pipeline_binding.cpp
    void bindPipeline(const RenderPipeline& pipeline);
    void checkTargets(const RenderPipeline& pipeline) const;
    void bindStage(RenderStage which, const RenderPipeline* previous);
    void markVariant(RenderStage which);
    bool fragmentStateDiffers(const RenderPipeline* previous) const;
    void bindFragmentState();
    void bindSampleCoverage();
    void listPipelineResources();
    void traceVariant(RenderStage which) const;
    void bindPipelineBuffers(RenderStage which);
    void bindEmulationTable(RenderStage which, uint32_t groups);
    void setViewCount(uint32_t count, const NYQVertexAmplificationViewMapping* mappings);
    void updateVertexOutputs();
    void updateVirtualMapping(bool usesPipelineMap = true);
    void updateFragmentShaderISPState();
    void updateDepthDirection();
    /// Unless it is `forAnyProgram`, the record holds only what the bound fragment program reads.
    void bindStatelessPsoMetadataArgumentBuffer(bool forAnyProgram);

    // zqvs_render_flush.cpp. Vertex and mesh draws share all of it but their own programs.
    /// False when the draw must be dropped. Otherwise its words fit the stream.
    bool encodeAndEmitRenderState(bool indirectExecution = false, bool emitsPrograms = true);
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

    // zqvs_render_draws.cpp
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
    void useBuffer(const NYQResource* buffer, const NYQResource*& last, ResourceUsage use) {
        if (std::exchange(last, buffer) != buffer) {
            listBuffer(buffer, use);
        }
    }
    void useIndirectBuffer(BufferPosition arguments) {
        useBuffer(arguments.resource, lastIndirectBuffer_, kUsageIndirectArguments);
    }
    void listBuffer(const NYQResource* buffer, ResourceUsage use);
    VDM::Indices emitIndexState(NYQPrimitiveType type, const IndexBuffer& indices);

    // zqvs_render_tile_dispatch.cpp
    void dispatchThreadsImpl(const TileDispatch& dispatch);
    /// Both are false when the pass must be split first.
    bool encodeTileDispatch(const TileDispatch& dispatch);
    bool bindTilePipelineResources();

    // zqvs_render_sync.cpp
    void emitBarrierWord(uint32_t word);

    // Fixed at creation.
    const bool restartsByTopology_;
    const bool vertexStartIsBaseVertex_;

    // What outlives a split.
    uint32_t hardwarePassCount_ = 1;

    // Bound state.
    const RenderPipeline* pipeline_ = nullptr;
    bool callsThroughBuffers_ = false;  ///< The pipeline, in any stage.
    PerRenderStage<const ProgramVariant*> variants_{};
    PerRenderStage<StageBindings*> stages_{};
    /// A tools buffer has been set, and no draw has written its record yet.
    PerRenderStage<bool> toolsRecordPending_{};
    std::optional<NYQPrimitiveType> lastPrimitiveType_;
    bool lastDrawIndexed_ = false;
    const NYQResource* lastIndexBuffer_ = nullptr;
    const NYQResource* lastIndirectBuffer_ = nullptr;
    uint16_t boundDepthStencilUse_ = 0;
    uint16_t visibilityOffset_ = 0;  ///< In results.
    std::array<NYQVertexAmplificationViewMapping, 8> viewMappings_{};
    RenderTargetIndexMap colorAttachmentMap_ = kIdentityRenderTargetMap;
    RenderTargetIndexMap virtualMapping_ = kIdentityRenderTargetMap;
    std::optional<StatelessPipelineMetadata> metadata_;
    bool metadataPending_ = false;
    bool hasDepthRanges_ = false;
    bool scissorTableEnabled_ = true;

    PassDecisions decisions_;
    std::vector<SplitHandler> splitHandlers_;
    bool callsSplitHandlers_ = false;
    ClipRectContextGen3 clipRects_;
    Pooled<HWGeometryPipelineContext> geometry_;
    Pooled<HWTessellationContext> tessellation_;

    VertexDriverArgumentTable vertexTable_;
    FragmentDriverArgumentTable fragmentTable_;
    TileDriverArgumentTable tileTable_;
    StageBindings vertex_ = newBindings(RenderStage::Vertex, vertexTable_);
    StageBindings fragment_ = newBindings(RenderStage::Fragment, fragmentTable_);
    StageBindings tile_ = newBindings(RenderStage::Tile, tileTable_);
};

/// What a store action that is set while the pass is open counts as.
Usage usageOfStoreAction(uint32_t attachment, NYQStoreAction action);

}  // namespace ZQV
