// Settings that are read when needed. DeviceSwitches are read when a device is created. See docs/configuration.md.
#pragma once

#include <cstdint>

namespace ZQV {

// The following settings are read on the first call, for the whole process.

/// Whether render passes wait until their load and store programs are compiled, instead of using uber programs.
bool areDriverUberShadersDisabled();
/// Whether pipelines of the older generation of the Nyxel interface are compiled with the compiler's newer tool chain.
bool shouldUseVIRNTInterfaces();
/// Whether blit encoders of the older Nyxel interface prefer the uber blit program to the legacy blit programs.
bool processAsksForShaderBlits();
/// Whether an acceleration structure may store two triangles as a pair because they have vertices at equal positions,
/// even if a refit could move these apart.
bool isVertexMatchingAlwaysAllowed();
/// Whether a barrier can wait for memory writes by fragments of the same render pass, as old applications expect.
bool isAfterFragmentMemoryBarrierSupported();
/// Whether refitting an acceleration structure updates opacities and shader-table offsets, as old applications expect.
bool refitsUpdateOpacity();
bool shouldCaptureTelemetryData();
/// How many pages a core's translation cache holds, which limits the spill memory of its programs.
uint32_t pageTranslationCacheLimit();

/// The compile requests for fragment programs, counted from 0, to which an experimental compiler setting applies.
/// Narrowing the window finds the pipeline that the setting breaks.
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
/// A bit for each of the eZQVDataBufferPools whose memory the CPU caches. By default, all bits are set.
uint64_t cachedDataBuffers();

}  // namespace ZQV
