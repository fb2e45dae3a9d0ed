// The state of a render context's hardware passes. A split begins a new HardwarePass, but keeps the PassTotals.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_render_stage.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "memory/zqvs_fence_list.h"
#include "render/pass/zqvs_framebuffer.h"
#include "submission/zqva_context.h"

namespace ZQV {

class RenderPipeline;

/// A draw that the driver places before the application's draws, in case one of them needs it. Until then, its vertex
/// count is 0.
struct SpeculativeDraw {
    void* start = nullptr;  ///< Where the draw begins in the control stream, or null if there is none.
    GpuAddress end = 0;
    uint32_t* count = nullptr;

    /// If the draw's count is still 0, makes the GPU jump over the draw, and returns true.
    bool skipIfUnused() const;
};

/// The draw that clears visibility results. Its list of results can still shrink when the parts of a pass are joined.
struct VisibilityClear : SpeculativeDraw {
    uint16_t* slots = nullptr;
};

/// The visibility results that one part of a pass counts into.
struct VisibilityUse {
    std::vector<bool> cleared;            ///< For each visibility result, whether this part of the pass clears it.
    std::vector<VisibilityClear> clears;  ///< Draws that clear results. Only sub-encoders keep them, for keepResults().

    /// `counted` has the visibility results into which earlier parts of the pass have counted. Keeps this part from
    /// clearing these results, and adds its own results to `counted`. Returns how many of this part's clearing draws
    /// are now skipped, since no results are left for them to clear.
    uint32_t keepResults(std::vector<bool>& counted);
};

/// What the parts of a pass have decided and used, such as store actions and fences. Add parts in order of creation.
struct JoinedPass {
    PassDecisions decisions;
    std::vector<bool> countedVisibility;  ///< For each visibility result, whether the pass has counted into it.
    uint16_t usedTransfers = 0;           ///< DepthStencilTransfer bits.
    /// Fences that each further hardware pass updates again, since only the last one completes the attachments.
    std::vector<uint16_t> fragmentUpdates;
};

/// A draw that stalls the GPU at the end of a pass that samples its own depth attachment. The draw lies at the start of
/// the control stream, so that the end of the pass needs no memory for it. The stream first jumps over the draw. At the
/// end, it jumps back to the draw if the stall is needed.
struct StallBlock {
    GpuAddress start = 0;
    void* finalLink = nullptr;
};

/// What the spill memory of a mesh draw depends on.
struct MeshDrawSizes {
    const RenderPipeline* pipeline = nullptr;
    uint32_t objectBytes = 0;  ///< The threadgroup memory of the object stage.
    uint32_t objectThreads = 0;
    uint32_t meshThreads = 0;

    bool operator==(const MeshDrawSizes&) const = default;
};

struct HardwarePass {
    /// The state of one of a pass's phases: tiling, or rendering fragments.
    struct Side {
        SpillInfoGen3 spill;
        ScsParameters scsParameters{};
    };

    /// Implicit, so that `pass_ = {device.spillFigures}` begins a new pass.
    HardwarePass(const SpillCoreFigures& cores) : geometry{SpillInfoGen3(cores)}, fragment{SpillInfoGen3(cores)} {}

    Side& sideOf(RenderStage which) { return isFragmentSide(which) ? fragment : geometry; }
    /// Writes the spill memory of one phase into the command. Call this whenever the phase needs more.
    void writeSpill(const Side& side) const {
        const bool isGeometry = &side == &geometry;
        side.spill.allocateUSCSpillBuffer(isGeometry ? record->tiling.spill : record->render.common.spill,
                                          /*limit=*/isGeometry);
    }
    /// Merges the counts, flags and spill sizes of `part`, and those in its command record, into this pass.
    void join(const HardwarePass& part);

    ZQVRenderCommandRec* record = nullptr;
    bool isSetUp = false;  ///< False when the resource list had no room for the pass, which is then skipped.
    bool mayBeLight = true;
    bool hasOwnScissorEntries = false;
    bool executesIndirectCommands = false;
    uint64_t workEstimate = 0;  ///< In primitives.
    uint32_t barrierCount = 0;
    uint32_t maxTileProgramRegisters = 0;
    uint16_t depthStencilUse = 0;  ///< The DepthStencilTransfer bits of all draws.
    TableIndexRecord tableIndices;
    PoolRecord<PassDeviceTables> indirectionTable;
    VisibilityClear visibilityClear;
    SpeculativeDraw ratePatchDraw;
    StallBlock stallBlock;
    MeshDrawSizes spilledMeshDraw;  ///< The last sizes for which spill memory was reserved.
    Side geometry;
    Side fragment;
};

/// What a render context keeps when its pass is split, such as fences and timestamps.
struct PassTotals {
    struct Side {
        explicit Side(FenceGroupPool& fences) : waits(fences), updates(fences) {}

        bool hasTimestamps() const { return !startTimestamps.empty() || !endTimestamps.empty(); }
        void join(const Side& part);

        RayPayloadSizeAlignImpl rayPayload;
        FenceList waits;
        FenceList updates;
        std::vector<ZQVTimestampEntry> startTimestamps;
        std::vector<ZQVTimestampEntry> endTimestamps;
    };

    explicit PassTotals(FenceGroupPool& fences) : geometry(fences), fragment(fences) {}

    void join(const PassTotals& part);

    bool hasWork = false;
    bool programFlag = false;
    bool fragmentWritesResources = false;
    bool hasVisibilityGroups = false;  ///< A pipeline has an explicitVisibilityGroupID, so the pass can't be split.
    bool usesVisibility = false;
    VisibilityUse visibility;
    DepthReadWriteWAState depthBounce;
    Side geometry;
    Side fragment;
};

}  // namespace ZQV
