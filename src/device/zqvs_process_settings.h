// Settings that are read when they are needed, unlike DeviceSwitches, which a device reads when it is created. See
// docs/configuration.md.
#pragma once

#include <cstdint>

namespace ZQV {

// The following settings are read on the first call, for the whole process.

/// Whether passes wait until their own load and store programs are compiled, instead of using uber programs meanwhile.
bool areDriverUberShadersDisabled();
/// Whether pipelines of the classic interface are compiled with the compiler's newer tool chain.
bool shouldUseVIRNTInterfaces();
/// Whether the classic blit encoder uses the shader back end.
bool processAsksForShaderBlits();
/// Whether triangles may be paired by equal positions of their vertices even if a refit could move these apart.
bool isVertexMatchingAlwaysAllowed();
/// Whether a render pass can wait for memory that its own fragments write. Only old programs get this.
bool isAfterFragmentMemoryBarrierSupported();
/// Whether a refit also updates opacities and shader-table offsets. Older programs rely on that.
bool refitsUpdateOpacity();
bool shouldCaptureTelemetryData();
/// How many pages a core's translation cache holds, which limits the spill memory of its programs.
uint32_t pageTranslationCacheLimit();

/// The compile requests for fragment programs, by number, to which one of the device's compiler overrides applies.
/// Narrowing the window finds the pipeline that an override breaks.
struct RequestWindow {
    uint64_t first = 0;
    uint64_t end = UINT64_MAX;

    bool holdsAll() const { return first == 0 && end == UINT64_MAX; }
    uint32_t limit(uint64_t request, uint32_t value) const { return first <= request && request < end ? value : 0; }
};

struct OverrideWindows {
    RequestWindow statelessPipelines;
    RequestWindow lateBoundTargets;
    RequestWindow renderTargetVariants;

    bool holdAll() const {
        return statelessPipelines.holdsAll() && lateBoundTargets.holdsAll() && renderTargetVariants.holdsAll();
    }
};
const OverrideWindows& overrideWindows();

// The following settings are read again on each call.

bool isComputeCoalescingDisabled();
bool isBlitCoalescingDisabled();
bool isCoalescingDisabled();
bool areResourceGroupsDisabled();
bool isPerCoreProfileControlDisabled();
bool isDepth24Stencil8Supported();
/// A bit for each data-buffer pool whose memory the CPU caches. By default that is all; a setting is logged.
uint64_t cachedDataBuffers();

}  // namespace ZQV
