// The settings that no single device reads at its creation, as DeviceSwitches are. Each is a function here, wherever
// its effect is. docs/configuration.md says what each does.
#pragma once

#include <cstdint>

namespace ZQV {

// Decided once in a process, by the first call.

/// Whether passes must wait for programs of their own keys instead of using uber programs.
bool areDriverUberShadersDisabled();
/// Whether the factories of the classic interface ask the compiler for its newer tool chain.
bool shouldUseVIRNTInterfaces();
/// Whether the classic blit encoder uses the shader back end.
bool processAsksForShaderBlits();
/// Whether triangles' vertices may be matched by position even where a refit could move them apart.
bool isVertexMatchingAlwaysAllowed();
/// Whether a render pass can wait for memory that its own fragments write. True for programs built before such barriers
/// were withdrawn.
bool isAfterFragmentMemoryBarrierSupported();
/// True for older programs, which rely on a refit to take over opacities and shader-table offsets.
bool refitsUpdateOpacity();
bool shouldCaptureTelemetryData();
/// The cap on the page counts of spill sizing.
uint32_t pageTranslationCacheLimit();

/// The fragment requests of the process, by number, that get one of the device's compiler overrides. Narrowing it finds
/// the pipeline that an override breaks.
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

// Read anew by each call.

bool isComputeCoalescingDisabled();
bool isBlitCoalescingDisabled();
bool isCoalescingDisabled();
bool areResourceGroupsDisabled();
bool isPerCoreProfileControlDisabled();
bool isDepth24Stencil8Supported();
/// One bit for each data-buffer pool whose memory the CPU caches. Where that is not all, standard error is told.
uint64_t cachedDataBuffers();

}  // namespace ZQV
