// Runs a program once for each tile, in the middle of a pass. The hardware has no command for that, so a dispatch is a
// draw: a vertex program of the driver's lays triangles over the tiles, and the tile program takes the place of the
// fragment program.
#pragma once

#include "render/pass/zqvs_hardware_pass.h"
#include "render/pass/zqvs_pass_tables.h"
#include "render/pass/zqvs_render_state_loader.h"

namespace ZQV {

/// An application's tile function, or the software end of tile.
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
    std::span<const NYQRegion> regions{};  ///< In pixels: one, or one for each layer of a rate map.
    std::optional<uint32_t> layer{};       ///< Without one, all layers.
    /// The regions lie in GPU memory, where an earlier draw of the pass moves them by up to a tile.
    bool isIndirect = false;
};

/// How many tiles a region touches in each direction.
std::array<uint32_t, 2> tilesIn(const NYQRegion& region, const Framebuffer& framebuffer);

class RenderTileDispatchEncoderGen2 {
public:
    struct Draw {
        uint32_t primitives = 0;
        GpuAddress regionBlock = 0;  ///< Of an indirect dispatch.
    };

    /// The pass must be the context's open one, so that a spill descriptor only ever grows.
    RenderTileDispatchEncoderGen2(RenderUSCStateLoader& loader, PassTables& tables, HardwarePass& pass)
        : loader_(loader), tables_(tables), pass_(pass) {}

    // Both give nothing, and have written nothing, when the pass must be split first.

    /// The program, which may be null, has had its resources listed.
    std::optional<Draw> dispatchThreads(const TileProgram* program, const TileDispatch& dispatch);
    /// Over the whole framebuffer, with a thread for each pixel.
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
