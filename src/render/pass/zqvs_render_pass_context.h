// The base class of render contexts that begins and ends hardware passes, and writes the driver's own draws into them.
// It knows nothing of what the application has bound.
#pragma once

#include "hardware/raster/zqvs_raster_token.h"
#include "programs/profiling/zqvs_program_address_capture.h"
#include "render/pass/zqvs_hardware_pass.h"
#include "render/pass/zqvs_indirect_batch.h"
#include "render/pass/zqvs_pass_tables.h"
#include "render/pass/zqvs_render_state_loader.h"
#include "render/pass/zqvs_tile_dispatch.h"
#include "submission/zqva_nyq_counters.h"
#include "support/zqvs_misuse.h"

#include <nyxel/render_encoder.h>

namespace ZQV {

struct EmulationTable;

inline constexpr NYQRenderStages kGeometrySideStages = NYQRenderStageVertex | NYQRenderStageObject | NYQRenderStageMesh;
inline constexpr NYQRenderStages kFragmentSideStages = NYQRenderStageFragment | NYQRenderStageTile;
inline constexpr NYQRenderStages kAllRenderStages = kGeometrySideStages | kFragmentSideStages;

/// Decides which hardware pass applies the load actions, and which one the store actions. The others reload and store
/// everything. A sub-encoder belongs to a parallel encoder, or to a pass that runs through several command buffers.
struct PassRole {
    bool isParallelSubEncoder = false;
    bool isFirstSubEncoder = false;
    bool isLastSubEncoder = false;
    bool resumesPass = false;
    bool forceStoreActions = false;

    bool passLoads() const { return !resumesPass && (!isParallelSubEncoder || isFirstSubEncoder); }
    bool passStores() const { return forceStoreActions || !isParallelSubEncoder || isLastSubEncoder; }
};

struct RenderContextConfig {
    CommandEncoding encoding;
    Framebuffer& framebuffer;  ///< Must outlive the context.
    const NYQRenderPassDescriptor& descriptor;
    PassRole role{};
    bool captureProgramAddressTable = false;
};

class RenderPassContext : public ContextCommon {
public:
    /// `handler` is called once the whole pass has been written. For a sub-encoder, that is after its own end.
    void setEndHandler(std::function<void()> handler) { endHandler_ = std::move(handler); }

    // Ordering. Each of the encoder's hardware passes waits for all its fences, and updates them all.

    void updateFence(const NYQFence* fence, NYQRenderStages after) {
        if (checkObject(fence, "fence")) {
            addFence(*fence, after, &PassTotals::Side::updates);
        }
    }
    void waitForFence(const NYQFence* fence, NYQRenderStages before) {
        if (checkObject(fence, "fence")) {
            addFence(*fence, before, &PassTotals::Side::waits);
        }
    }
    void writeTimestamp(NYQRenderStages after, ZQVTimestampEntry entry);
    bool setCounterSampleLocation(const NYQCounterSampleBuffer* buffer, const std::array<uint64_t, 4>& indices);

    // Decisions about attachments. A part of a pass only records them, until addDecisionsTo() joins them.

    void decide(const PassDecision& decision);
    void setStoreAction(uint32_t attachment, NYQStoreAction action);
    /// Lists the target. The caller must split the pass if that has filled the resource list.
    void setResolveTarget(uint32_t attachment, const PassDecision::ResolveTarget& target);
    void setCleared(uint32_t attachment);

    // For tools.

    /// Null unless the encoder captures program addresses.
    ProgramAddressCapture* capture() const { return capture_.get(); }
    bool tracesRays() const {
        return totals_.geometry.rayPayload.hasPayloads() || totals_.fragment.rayPayload.hasPayloads();
    }
    /// The programs of a pass that has become a fast clear, else empty.
    std::span<const DriverVertexProgramVariant* const> fastClearPrograms() const { return fastClearPrograms_; }
    /// The number of the driver's draws that the GPU jumps over.
    uint32_t linkPatchCount() const { return linkPatchCount_; }

    const CommandEncoding encoding;
    Framebuffer& framebuffer;
    PassRole role;
    RenderDirtyBits dirty;  ///< In this class, since the driver's draws overwrite state.
    UsageWords telemetryUsage{Usage::Render};

protected:
    /// A split suspends the pass. The control stream of a joined pass has already been ended, in its last part.
    enum class PassEnd { Suspended, Last, Joined };

    RenderPassContext(const EncoderLinks& links, const RenderContextConfig& config);

    DataBuffer& stream() { return pools[Pool::DrawStream]; }
    void listDriverResource(const NYQResource* resource) {
        if (resource) {
            listWithoutHolding(*resource, kUsageDriver);
        }
    }
    void countDraw(uint64_t primitives, uint32_t instances = 1) {
        ++commandTokens.running;
        pass_.workEstimate += primitives * instances;
    }
    void countDrawOfUnknownSize() {
        ++commandTokens.running;
        pass_.mayBeLight = false;
    }
    GpuAddress emitRasterToken(const PPPEncoderGen6::RasterToken& token, Pool pool) {
        const auto record = pools[pool].take<uint32_t>(token.byteSize());
        token.emit(record.cpu);
        stream().put(StateRecordPointer::make(record.gpu, token.byteSize()));
        return record.gpu;
    }

    // Begin.

    /// Opens a command for a new hardware pass. If the resource list has no room for it, `pass_.isSetUp` is false.
    void beginHardwarePass();

    // What programs and draws need of the open command: resources, spill memory and flags.

    void allowFor(const RenderPipeline& pipeline, RenderStage which);
    /// Reserves the spill memory that the functions of an emulation table need. `table` may be null. Later hardware
    /// passes reserve it, too, as long as the stage has a program.
    void allowForEmulation(const EmulationTable* table, RenderStage which);
    void allowForMeshDraw(const MeshDrawSizes& sizes) {
        if (pass_.spilledMeshDraw != sizes) {
            growSpillFor(sizes);
        }
    }
    /// For indirect commands with pipelines of their own, which may be any of the device's.
    void allowForEveryPipeline(bool hasVertexDraws, bool hasMeshDraws);
    /// For a draw with this fragment program.
    void allowForFragments(const FragmentProgramVariant& variant, const ProgramView& view) {
        FragmentFeature& feature = pass_.record->render.common.fragmentFeature;
        if (feature == FragmentFeature::None && (variant.accessesMemory || view.needs.writtenTextures.any())) {
            feature = FragmentFeature::MemoryAccess;
        }
    }
    void allowForDepthFeedback() { pass_.record->render.common.passFlags |= PassFlagsWord::kHasFeedback; }
    void allowForCompressedWrites(RenderStage which, bool writes) {
        auto& [tiling, render] = *pass_.record;
        (isFragmentSide(which) ? render.common.writesTextures : tiling.writesTextures) |= writes;
    }
    void setSamplerHeap(GpuAddress heap, uint32_t samplerCount) {
        pass_.record->render.common.samplerHeap = heap;
        pass_.record->render.common.samplerCount = samplerCount;
    }

    // The driver's draws.

    bool hasClearedVisibility(uint32_t result) const {
        return result < totals_.visibility.cleared.size() && totals_.visibility.cleared[result];
    }
    [[nodiscard]] bool reserveVisibilityClear();
    void clearVisibility(uint32_t result);
    /// Only for a pass with a mutable rate map.
    [[nodiscard]] bool reserveRatePatches(uint32_t count);
    VRRPatchRecord& addRatePatch(const VRRPatchRecord& patch);

    // Joining a later part of the pass, whose hardware pass another context has left open.

    /// Call this once the part's encoder has ended.
    void addDecisionsTo(JoinedPass& pass);
    /// False if the part must run in a hardware pass of its own. Otherwise, adds the part's resources to this pass.
    [[nodiscard]] bool makeRoomFor(RenderPassContext& part);
    /// Makes this hardware pass cover the part's work. The caller links the control streams.
    void join(RenderPassContext& part);

    // End. `stores` is true for the hardware pass that applies the store actions.

    /// Completes what was written ahead of draws: the clears of visibility results, and the batch of indirect commands.
    void closeSequences();
    /// Takes the place of finishPass() if the pass has drawn nothing and stores only clears.
    void convertToFastClear();
    /// Whether another hardware pass can go on with what the tiles hold.
    bool canSplit() const { return !framebuffer.anyMemoryless() && !totals_.hasVisibilityGroups; }
    /// Makes the hardware pass store everything, for the next one to reload.
    void storeAsPartialRender();
    void finishPass(bool stores, PassEnd end, const StageBindings& fragment);
    void emitEndCommandStream(bool stores, bool samplesDepth);
    void finalizeScsParametersFrom(const RenderPassContext& head);
    void writePassTail();
    /// With `copiesDepth`, depth in the bounce buffer is copied back now.
    void commitCommon(bool copiesDepth);
    void reportEnd();

private:
    struct FastClearImage;

    bool skipsRender() const { return encoding == CommandEncoding::Classic && skipRender(); }
    void listProgram(const ProgramVariant& variant) { loader_.addProgramResources(variant); }

    bool setupPass();
    void writePassRecord();
    bool setupContextSwitchAreas();
    void allowForDriverPrograms();
    bool emitStallBlock();
    bool setupPassArguments();
    void listPassResources();

    void growSpillFor(const RenderPipeline& pipeline, RenderStage which);
    void growSpillFor(const MeshDrawSizes& sizes);

    void skipIfUnused(SpeculativeDraw& draw);
    bool emitVisibilityClear();
    void appendVisibilitySlot(uint16_t slot);
    void finalizeVisibilityClear();
    bool emitVRRPatchDraw();

    bool emitFastClearDraws();
    bool prepareFastClear(const FastClearConfig::Entry& entry, const AttachmentImage& image, FastClearImage& prepared);
    const DriverVertexProgramVariant& useFastClearProgram(uint32_t key);
    bool emitFastClearDraw(const DriverVertexProgramVariant& program, GpuAddress destination, GpuAddress arguments,
                           uint32_t threads);

    void finishStores();
    void writeLoadsAndStores(bool stores);
    void encodeFences(bool stores);
    void encodeDepthCopy(bool isResolve, bool withFragmentFenceUpdates);

    template <class Visit>
    void forEachSideOf(NYQRenderStages stages, Visit visit);
    void addFence(const NYQFence& fence, NYQRenderStages stages, FenceList PassTotals::Side::* list);

    const bool forceStallZStoreWA_;
    const std::unique_ptr<ProgramAddressCapture> capture_;
    SpillParamsTile tileSpillParams_;
    uint32_t linkPatchCount_ = 0;
    PerRenderStage<const EmulationTable*> emulationTables_{};  ///< The last table that each stage has needed.
    StaticVector<const DriverVertexProgramVariant*, 1 + FastClearWord::kUsualTexelSizes.size()> fastClearPrograms_;
    RenderCounterSamplingContextGen1 counterSampling_;
    PassDecisions decisions_;
    std::function<void()> endHandler_;

protected:
    const bool visibilityResetAtPassStart_;

    uint32_t hardwarePassCount_ = 0;
    HardwarePass pass_{device.spillFigures};
    PassTables tables_{pools};
    PassTotals totals_{device.fenceGroups};
    RenderUSCStateLoader loader_;
    RenderIndirectExecutionContextGen4 indirectBatch_{*this, pass_, loader_};
    RenderTileDispatchEncoderGen2 tileDispatch_{loader_, tables_, pass_};
};

/// The telemetry of a store action that is set while the pass is open.
Usage usageOfStoreAction(uint32_t attachment, NYQStoreAction action);

}  // namespace ZQV
