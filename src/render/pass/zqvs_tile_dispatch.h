// Runs a program once for each tile, in the middle of a pass. The hardware has no command for that, so a dispatch is a
// draw: a vertex program covers the tiles with triangles, and the tile program takes the place of the fragment program.
#pragma once

#include "render/pass/zqvs_hardware_pass.h"
#include "render/pass/zqvs_pass_tables.h"
#include "render/pass/zqvs_render_state_loader.h"

namespace ZQV {

/// An application's tile function, or the driver's program that stores tiles at the end of a pass.
struct TileProgram {
    const ProgramVariant& variant;
    const FragmentStateWords& words;
    ArgumentSections sections;
    LdShdrTransform transform;
    ProgramVariantType type;
};

struct TileDispatch {
    uint32_t threadsWidth = 0;
    uint32_t threadsHeight = 0;
    std::span<const NYQRegion> regions{};  ///< The pixels to cover: one region, or one for each layer of a rate map.
    std::optional<uint32_t> layer{};       ///< All layers if empty.
    /// Whether the GPU must compute the regions when the pass runs, since the rate map may change until then.
    bool isIndirect = false;
};

/// How many tiles `region`, which is in pixels, touches in each direction.
std::array<uint32_t, 2> tilesIn(const NYQRegion& region, const Framebuffer& framebuffer);

class RenderTileDispatchEncoderGen2 {
public:
    struct Draw {
        uint32_t primitives = 0;
        GpuAddress regionBlock = 0;  ///< Where the GPU puts the pixel regions of an indirect dispatch.
    };

    /// Dispatches raise the spill memory of `pass`, the context's open hardware pass, to what their programs need.
    RenderTileDispatchEncoderGen2(RenderUSCStateLoader& loader, PassTables& tables, HardwarePass& pass)
        : loader_(loader), tables_(tables), pass_(pass) {}

    // If the open hardware pass has no room, these functions write nothing and return nothing. The caller must then
    // begin another hardware pass.

    /// With a null `program`, the draw keeps the fragment program that is set. The resources of `program` must already
    /// be in the open command's resource list.
    std::optional<Draw> dispatchThreads(const TileProgram* program, const TileDispatch& dispatch);
    /// Runs the driver's program that stores attachments at the pass's end, with one thread for each pixel.
    std::optional<Draw> dispatchSoftwareEndOfTile(const SWEndOfTileProgramVariant& variant);

private:
    bool reserve(const ProgramView& vertex, const ProgramView* program, bool isIndirect);
    void emitFixedState(uint64_t outputState);
    void encodeAndEmitScissor();

    RenderUSCStateLoader& loader_;
    PassTables& tables_;
    HardwarePass& pass_;
};

}  // namespace ZQV
