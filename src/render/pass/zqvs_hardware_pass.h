// The state of a render context's hardware passes, kept apart by how long it lives. A pass that is split ends its
// hardware pass and begins another; joined contexts make one of theirs.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_render_stage.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "memory/zqvs_fence_list.h"
#include "render/pass/zqvs_framebuffer.h"
#include "submission/zqva_context.h"

namespace ZQV {

class RenderPipeline;

/// One of the driver's draws that is written with a count of 0 in front of the draws that may need it.
struct SpeculativeDraw {
    void* start = nullptr;  ///< Of all its words. Null when there is none.
    GpuAddress end = 0;
    uint32_t* count = nullptr;

    /// Makes the GPU jump over it if it has nothing to draw, and says so.
    bool skipIfUnused() const;
};

/// The one that clears visibility results, as a list that can still shrink until the submission.
struct VisibilityClear : SpeculativeDraw {
    uint16_t* slots = nullptr;
};

/// The visibility results of one part of a pass.
struct VisibilityUse {
    std::vector<bool> cleared;            ///< By the index of a result.
    std::vector<VisibilityClear> clears;  ///< Those of a sub-encoder that are complete.

    /// Takes the results that earlier parts have counted into, which are set in `counted`, out of this part's clears.
    /// Then sets this part's results there, too. Returns the number of clearing draws that have become empty.
    uint32_t keepResults(std::vector<bool>& counted);
};

/// A pass whose parts are being joined. Each adds what it has decided and counted, in the order of their creation.
struct JoinedPass {
    PassDecisions decisions;
    std::vector<bool> countedVisibility;  ///< By the index of a result.
    uint16_t usedTransfers = 0;           ///< DepthStencilAccess bits.
    /// Fences that wait for fragments. Each of the pass's commands updates them, as the last one stores the
    /// attachments.
    std::vector<uint16_t> fragmentUpdates;
};

/// The block of the forced stall before the depth store, which the pass jumps over unless its end calls for it.
struct StallBlock {
    GpuAddress start = 0;
    void* finalLink = nullptr;
};

/// What decides how much memory the programs of a mesh draw may spill to.
struct MeshDrawSizes {
    const RenderPipeline* pipeline = nullptr;
    uint32_t objectBytes = 0;  ///< Of threadgroup memory.
    uint32_t objectThreads = 0;
    uint32_t meshThreads = 0;

    bool operator==(const MeshDrawSizes&) const = default;
};

/// All that belongs to the open hardware pass. A new one begins with a new struct.
struct HardwarePass {
    /// What the tiling side and the fragment side each have.
    struct Side {
        SpillInfoGen3 spill;
        ScsParameters scsParameters{};
    };

    /// Implicit, so that a pass begins as `= {device.spillFigures}`.
    HardwarePass(const SpillCoreFigures& cores) : geometry{SpillInfoGen3(cores)}, fragment{SpillInfoGen3(cores)} {}

    Side& sideOf(RenderStage which) { return isFragmentSide(which) ? fragment : geometry; }
    /// Tells the command of a side's spill memory. Due whenever its needs have grown.
    void writeSpill(const Side& side) const {
        const bool isGeometry = &side == &geometry;
        side.spill.allocateUSCSpillBuffer(isGeometry ? record->tiling.spill : record->render.common.spill,
                                          /*limit=*/isGeometry);
    }
    /// Makes this pass, and its record, stand for the part's, too.
    void join(const HardwarePass& part);

    ZQVRenderCommandRec* record = nullptr;
    bool isSetUp = false;  ///< Otherwise the resource list was too small for it, and it is skipped.
    bool mayBeLight = true;
    bool hasOwnScissorEntries = false;
    bool executesIndirectCommands = false;
    uint64_t workEstimate = 0;  ///< In primitives.
    uint32_t barrierCount = 0;
    uint32_t maxTileProgramRegisters = 0;  ///< It goes into the tile word.
    uint16_t depthStencilUse = 0;          ///< DepthStencilAccess bits of all of its states.
    TableIndexRecord tableIndices;
    PoolRecord<PassDeviceTables> indirectionTable;
    VisibilityClear visibilityClear;
    SpeculativeDraw ratePatchDraw;
    StallBlock stallBlock;
    MeshDrawSizes spilledMeshDraw;  ///< The last one that the spill memory was sized for.
    Side geometry;
    Side fragment;
};

/// What a context's hardware passes add up to. It outlives a split.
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
    bool hasVisibilityGroups = false;  ///< Such a pass cannot be split.
    bool usesVisibility = false;
    VisibilityUse visibility;
    DepthReadWriteWAState depthBounce;
    Side geometry;
    Side fragment;
};

}  // namespace ZQV
