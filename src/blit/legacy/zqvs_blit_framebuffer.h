// The render target of a drawn blit, with the programs that load and store its tiles.
#pragma once

#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "device/zqvs_device.h"
#include "render/pass/zqvs_render_state_loader.h"

namespace ZQV {

struct BlitFramebuffer {
    BlitFramebuffer(BlitDispatchContext& commands, const FramebufferDriverConfig& config, BlockSize size)
        : framebuffer(commands.context.device, commands.context.storage.driverObjects, config, size.width, size.height,
                      true),
          loader(framebuffer, commands.context.pools, commands.context.resourceList, commands.programsTracker()),
          spill(commands.context.device.spillFigures) {
        framebuffer.finalizeStoreActions();
    }

    /// Sets how the command loads and stores its tiles. False if its resource list has no room for the programs.
    bool setupBlitCommand(ZQV3DCommandCommonRec& record) {
        record.rayTracing.traversalDepth = ZQVRayTracingStackRec::kIdleTraversalDepth;
        const bool placed = loader.setupBlitCommand(record);
        if (spill.checkSpillParamsForFragment(spill.getSpillParamsForFragment(loader.fastRenderSpillBytes),
                                              framebuffer.tileSpillParams(spill))) {
            spill.allocateUSCSpillBuffer(record.spill, false);
        }
        return placed;
    }

    Framebuffer framebuffer;
    RenderUSCStateLoader loader;
    SpillInfoGen3 spill;
};

}  // namespace ZQV
