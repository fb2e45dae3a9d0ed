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

/// Decides which hardware pass of a render pass applies the load actions, and which one applies the store actions.
/// Without the load actions, a hardware pass reloads every attachment. Without the store actions, it stores every
/// attachment. A sub-encoder belongs to a parallel encoder, or to a pass that runs through several command buffers.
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
    /// `handler` is called once the whole render pass is encoded. For a sub-encoder, that is after its own end.
    void setEndHandler(std::function<void()> handler) { endHandler_ = std::move(handler); }

    // Ordering. The encoder's waits for fences and updates of fences apply to each of its hardware passes.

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

    // Store actions, resolve targets and clears of attachments. A sub-encoder only records them for addDecisionsTo().

    void decide(const PassDecision& decision);
    void setStoreAction(uint32_t attachment, NYQStoreAction action);
    /// Adds the target to the resource list. The caller must split the pass if the list is then full.
    void setResolveTarget(uint32_t attachment, const PassDecision::ResolveTarget& target);
    void setCleared(uint32_t attachment);

    /// Null unless the encoder captures program addresses.
    ProgramAddressCapture* capture() const { return capture_.get(); }
    bool tracesRays() const {
        return totals_.geometry.rayPayload.hasPayloads() || totals_.fragment.rayPayload.hasPayloads();
    }
    /// The programs of a pass that has become a fast clear, else empty.
    std::span<const DriverVertexProgramVariant* const> fastClearPrograms() const { return fastClearPrograms_; }
    /// How many of the driver's own draws were unneeded, so that a link in the control stream skips them.
    uint32_t linkPatchCount() const { return linkPatchCount_; }

    const CommandEncoding encoding;
    Framebuffer& framebuffer;
    PassRole role;
    RenderDirtyBits dirty;  ///< The state that the next draw must write.
    UsageWords telemetryUsage{Usage::Render};

protected:
    /// Suspended: the render pass goes on in another hardware pass. Joined: this one runs several sub-encoders' work.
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

    /// Opens a command for a new hardware pass. If the resource list has no room for it, `pass_.isSetUp` is false.
    void beginHardwarePass();

    // What programs and draws need of the open command: resources, spill memory and flags.

    void allowFor(const RenderPipeline& pipeline, RenderStage which);
    /// Reserves spill memory, in this and later hardware passes, for the functions in `table`, with which the driver
    /// emulates intersection function buffers. `table` may be null.
    void allowForEmulation(const EmulationTable* table, RenderStage which);
    void allowForMeshDraw(const MeshDrawSizes& sizes) {
        if (pass_.spilledMeshDraw != sizes) {
            growSpillFor(sizes);
        }
    }
    /// Prepares the open command for any pipeline, since indirect commands can set their own.
    void allowForEveryPipeline(bool hasVertexDraws, bool hasMeshDraws);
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
    /// Reserves room for `count` VRRPatchRecords. The pass must have a mutable rate map.
    [[nodiscard]] bool reserveRatePatches(uint32_t count);
    VRRPatchRecord& addRatePatch(const VRRPatchRecord& patch);

    // Joining the work of a render pass's sub-encoders in one hardware pass.

    /// Adds the attachment actions of this sub-encoder, which must have ended, to `pass`.
    void addDecisionsTo(JoinedPass& pass);
    /// Returns false if the sub-encoder `part` needs a hardware pass of its own. Else adds its resources to this one.
    [[nodiscard]] bool makeRoomFor(RenderPassContext& part);
    /// Makes this hardware pass also run the sub-encoder `part`. The caller links the control streams.
    void join(RenderPassContext& part);

    // End. `stores` is true for the hardware pass that applies the application's store actions.

    /// Completes the draw that clears visibility results, and the batch of indirect commands.
    void closeSequences();
    /// Whether samples or timestamps are to be taken in the fragment phase, which a fast clear does not have.
    bool samplesFragmentPhase() const {
        return counterSampling_.samplesFragmentPhase() || totals_.fragment.hasTimestamps();
    }
    /// Takes the place of finishPass() if the pass draws nothing and only clears attachments.
    void convertToFastClear();
    /// Whether another hardware pass can continue the render pass.
    bool canSplit() const { return !framebuffer.anyMemoryless() && !totals_.hasVisibilityGroups; }
    /// Makes the hardware pass store everything, for the next one to reload.
    void storeAsPartialRender();
    void finishPass(bool stores, PassEnd end, const StageBindings& fragment);
    void emitEndCommandStream(bool stores, bool samplesDepth);
    void finalizeScsParametersFrom(const RenderPassContext& head);
    void writePassTail();
    /// Encodes the depth and stencil resolve that may have to follow the pass. With `copiesDepth`, first copies depth
    /// to its attachment if the pass has written depth to a bounce buffer instead.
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
    PerRenderStage<const EmulationTable*> emulationTables_{};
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

/// What telemetry records when a store action is set while the pass is open.
Usage usageOfStoreAction(uint32_t attachment, NYQStoreAction action);

}  // namespace ZQV
