// The state that an application has bound for draws. Setters only record it and set dirty bits. A pass may be split
// between any two draws, so this class also carries the state into the next hardware pass.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_stage_bindings.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "render/context/zqvs_clip_rects.h"
#include "render/context/zqvs_fixed_function_state.h"
#include "render/pass/zqvs_render_pass_context.h"

namespace ZQV {

class HWGeometryPipelineContext;
class HWTessellationContext;
class RenderContext;

class RenderStateContext : public RenderPassContext {
public:
    using SplitHandler = std::function<void(NYQRenderSplitReasons)>;

    /// Ends the last hardware pass and commits it. Not for the context of a sub-encoder.
    void endRenderPass();
    /// Ends the hardware pass and begins another with the same state. Returns false if the pass cannot be split.
    [[gnu::noinline]] bool splitIfPossible(NYQRenderSplitReasons reasons = 0,
                                           NullResources nulls = NullResources::Bind);
    /// Splits the pass because its resource list is full. If that's impossible, the open hardware pass will not run.
    bool splitForRoom() {
        const bool isSplit = splitIfPossible();
        if (!isSplit) {
            dropPass();
        }
        return isSplit;
    }
    void addSplitHandler(SplitHandler handler) { splitHandlers_.push_back(std::move(handler)); }
    /// Call this when the encoder has ended. Its pass may still be split, but split handlers could no longer draw.
    void forgetSplitHandlers() { splitHandlers_.clear(); }

    /// The first call for the object or mesh stage creates the HWGeometryPipelineContext.
    StageBindings& stage(RenderStage which) { return stages_[which] ? *stages_[which] : createStage(which); }
    void setBytes(RenderStage which, std::span<const std::byte> bytes, uint32_t index, uint32_t stride = 0);
    void setThreadgroupMemoryOffset(uint32_t offset, uint32_t index);
    void setToolsDispatchBuffer(GpuAddress address, uint32_t which, NYQRenderStages stages);
    void useResources(std::span<NYQResource* const> resources, ResourceUsage use);

    /// Binds the pipeline again even if it is already bound, so ask needsBinding() first.
    void setRenderPipelineStateCommon(const RenderPipeline& pipeline);
    const RenderPipeline* pipeline() const { return pipeline_; }
    const RenderPipeline* pipelineOf(RenderStage which) const {
        return which == RenderStage::Tile ? tilePipeline_ : pipeline_;
    }
    /// Also true for the bound pipeline if it calls intersection functions in buffers, which may need more stack now.
    bool needsBinding(const RenderPipeline& pipeline) const { return &pipeline != pipeline_ || callsThroughBuffers_; }
    void setVertexAmplificationCount(uint64_t count, const NYQVertexAmplificationViewMapping* mappings);
    void setVertexAmplificationMode(NYQVertexAmplificationMode mode, uint64_t value);
    void setColorAttachmentMap(const RenderTargetIndexMap& map);

    // Create the contexts for mesh draws and for tessellated draws on first use.
    HWGeometryPipelineContext& geometry();
    HWTessellationContext& tessellation();
    HWGeometryPipelineContext* geometryIfCreated() const { return geometry_.get(); }

    // Use the setters below, not those of `fixedFunction` with the same names, which change only part of the state.

    void setViewports(std::span<const NYQViewport> viewports);
    void setScissorRects(std::span<const NYQScissorRect> rects);
    void setDepthClipMode(NYQDepthClipMode mode);
    void setProvokingVertexMode(NYQProvokingVertexMode mode);
    void setDepthStencilState(const DepthStencilState& state);
    void setBlendColor(const std::array<float, 4>& color);
    void setAlphaTestReferenceValue(float value);
    void setVisibilityResultMode(NYQVisibilityResultMode mode, uint64_t offset);

    DevicePoolBindings devicePools;
    FixedFunctionState fixedFunction;
    bool primitiveRestartEnabled = true;
    uint32_t primitiveRestartIndex = UINT32_MAX;

protected:
    /// Read by fragment programs that are compiled without knowing the render targets.
    struct StatelessPipelineMetadata {
        std::array<uint16_t, kMaxDrawBuffers> targetOffsets{};
        std::array<float, 4> blendColor{};
        std::array<uint32_t, 6> reserved{};
        RenderTargetSpillArguments spill;
    };
    static_assert(sizeof(StatelessPipelineMetadata) == 80);

    /// Also begins the first hardware pass.
    RenderStateContext(const EncoderLinks& links, const RenderContextConfig& config);
    ~RenderStateContext();

    template <class DriverTable>
    StageBindings newBindings(RenderStage which, DriverTable& table) {
        return {*this, encoding, StageBindingRules::of(which, device), dirty.marksOf(which), table, table.head.buffers};
    }

    /// Calls `reserve`. If that fails, splits the pass and calls it again. If that fails, too, drops the pass.
    template <class Reserve>
    bool withRoom(Reserve reserve) {
        if (reserve() || (splitIfPossible() && reserve())) [[likely]] {
            return true;
        }
        dropPass();
        return false;
    }
    /// Allocates pool memory. If the pool cannot grow, splits the pass. If that does not help, drops the pass and
    /// returns null.
    template <class T = uint8_t>
    PoolRecord<T> allocateBetweenDraws(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        PoolRecord<T> record;
        withRoom([&] { return bool(record = pools.tryAllocate<T>(pool, size, alignment)); });
        return record;
    }
    NYQRenderSplitReasons pendingSplitReasons() const;
    /// Gives up on work for which the pass's resource list, tables or memory pools have no room. Skips the hardware
    /// pass, or only the current draw if the pass is already being split.
    [[gnu::cold]] void dropPass();
    void join(RenderStateContext& part);
    void endRenderPassCommon(PassEnd end);
    /// Dispatches the software end-of-tile program if needed. Must come last in the pass, which it may split.
    void emitSWEndOfTileIfNeeded();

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
    /// How much memory the stage's linked program needs for register spills, and for the interface registers that each
    /// level of function calls takes.
    ShaderAllocation allocationOf(RenderStage which) const {
        const SpillBytes bytes = pipelineOf(which)->stage(which).spillBytes();
        return ShaderAllocation::fromBytes(bytes.linked, bytes.ipr);
    }

    /// Call this after work that has overwritten all state records and programs.
    void markAllStateDirty();
    void listBuffer(const NYQResource* buffer, ResourceUsage use);
    void useBuffer(const NYQResource* buffer, const NYQResource*& last, ResourceUsage use) {
        if (std::exchange(last, buffer) != buffer) {
            listBuffer(buffer, use);
        }
    }
    void updateVertexOutputs();
    void updateVirtualMapping(bool usesPipelineMap = true);
    /// Updates the StatelessPipelineMetadata: only what the bound fragment program reads, or all with `forAnyProgram`.
    void bindStatelessPsoMetadataArgumentBuffer(bool forAnyProgram);
    void bindEmulationTable(RenderStage which, uint32_t groups);

private:
    /// This object as a RenderContext, which the geometry and tessellation contexts need for their draws.
    RenderContext& wholeContext();
    void describeFramebufferToStages();
    /// Begins a hardware pass, the first one or the next after a split.
    void beginRenderPass();
    void bindPassArguments(RenderStage which);
    void rebindResources(NullResources nulls);
    void listVisibilityBufferIfUsed();
    StageBindings& createStage(RenderStage which);

    void checkTargets(const RenderPipeline& pipeline) const;
    void bindStage(RenderStage which, const RenderPipeline* previous);
    void markVariant(RenderStage which);
    bool fragmentStateDiffers(const RenderPipeline* previous) const;
    void bindFragmentState();
    void bindSampleCoverage();
    void listPipelineResources(const RenderPipeline& pipeline);
    void traceVariant(RenderStage which) const;
    void bindPipelineBuffers(RenderStage which);
    void updateFragmentShaderISPState();
    void updateDepthDirection();

    /// Whether the bound pipeline calls functions through intersection function buffers.
    bool callsThroughBuffers_ = false;
    uint16_t boundDepthStencilUse_ = 0;
    std::array<NYQVertexAmplificationViewMapping, 8> viewMappings_{};
    RenderTargetIndexMap virtualMapping_ = kIdentityRenderTargetMap;
    std::vector<SplitHandler> splitHandlers_;
    bool callsSplitHandlers_ = false;

protected:
    const RenderPipeline* pipeline_ = nullptr;      ///< The latest, for draws or for tile dispatches.
    const RenderPipeline* tilePipeline_ = nullptr;  ///< Stays bound when a pipeline for draws follows.
    PerRenderStage<const ProgramVariant*> variants_{};
    PerRenderStage<StageBindings*> stages_{};
    /// For each stage, whether a tool has set a buffer whose address the next draw must pass to the stage's program.
    PerRenderStage<bool> toolsRecordPending_{};
    const NYQResource* lastIndexBuffer_ = nullptr;
    const NYQResource* lastIndirectBuffer_ = nullptr;
    RenderTargetIndexMap colorAttachmentMap_ = kIdentityRenderTargetMap;
    std::optional<StatelessPipelineMetadata> metadata_;
    bool metadataPending_ = false;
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

}  // namespace ZQV
