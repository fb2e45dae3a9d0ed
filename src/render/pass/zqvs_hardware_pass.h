// The state of a render context's hardware passes, by lifetime: HardwarePass is new after each split, and PassTotals
// stays. Both can be joined with those of another context that has encoded a part of the same pass.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_render_stage.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "memory/zqvs_fence_list.h"
#include "render/pass/zqvs_framebuffer.h"
#include "submission/zqva_context.h"

namespace ZQV {

class RenderPipeline;

/// A draw of the driver's own, written with a count of 0 in front of the application's draws that may need it.
struct SpeculativeDraw {
    void* start = nullptr;  ///< Where its words begin. Null when there is no draw.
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
    std::vector<bool> cleared;            ///< Whether the part clears each result.
    std::vector<VisibilityClear> clears;  ///< A sub-encoder's finished draws that clear results.

    /// Takes the results that earlier parts have counted into, which are set in `counted`, out of this part's clears,
    /// and then sets this part's results there. Returns the number of clearing draws that have become empty.
    uint32_t keepResults(std::vector<bool>& counted);
};

/// What the parts of a pass have decided and counted. Each part adds its share, in the order of their creation.
struct JoinedPass {
    PassDecisions decisions;
    std::vector<bool> countedVisibility;  ///< Whether a part has counted into each visibility result.
    uint16_t usedTransfers = 0;           ///< DepthStencilTransfer bits.
    /// The fences that wait for fragments. Each command of the pass updates them, as the last one stores the
    /// attachments.
    std::vector<uint16_t> fragmentUpdates;
};

/// A draw that stalls the GPU. It lies at the start of a pass, which jumps over it. If the pass needs the stall, it
/// jumps back to the draw at its end.
struct StallBlock {
    GpuAddress start = 0;
    void* finalLink = nullptr;
};

/// What the spill memory of a mesh draw depends on.
struct MeshDrawSizes {
    const RenderPipeline* pipeline = nullptr;
    uint32_t objectBytes = 0;  ///< Threadgroup memory.
    uint32_t objectThreads = 0;
    uint32_t meshThreads = 0;

    bool operator==(const MeshDrawSizes&) const = default;
};

struct HardwarePass {
    /// The state of the tiling side or of the fragment side.
    struct Side {
        SpillInfoGen3 spill;
        ScsParameters scsParameters{};
    };

    /// Implicit, so that a pass begins as `= {device.spillFigures}`.
    HardwarePass(const SpillCoreFigures& cores) : geometry{SpillInfoGen3(cores)}, fragment{SpillInfoGen3(cores)} {}

    Side& sideOf(RenderStage which) { return isFragmentSide(which) ? fragment : geometry; }
    /// Writes a side's spill memory into the command. Call this whenever its needs have grown.
    void writeSpill(const Side& side) const {
        const bool isGeometry = &side == &geometry;
        side.spill.allocateUSCSpillBuffer(isGeometry ? record->tiling.spill : record->render.common.spill,
                                          /*limit=*/isGeometry);
    }
    /// Merges the totals and the record of `part` into this pass.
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

/// The sum over a context's hardware passes. It outlives splits.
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
    bool hasVisibilityGroups = false;  ///< If set, the pass cannot be split.
    bool usesVisibility = false;
    VisibilityUse visibility;
    DepthReadWriteWAState depthBounce;
    Side geometry;
    Side fragment;
};

}  // namespace ZQV
