// The settings that a device reads when it is created: preferences, facts about the running program, boot arguments,
// feature flags and the compiler's environment variables.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

enum class StatelessPipelineMode : uint32_t { Off, Call, PartialCall };

enum class RenderTargetVariantMode : uint32_t {
    Default,
    Conservative,
    Translator,
    Backend,
    Collapsed,
    OnePRIDPerRog,
    Overlap,
    OverlapTranslator,
};

struct RenderTargetVariants {
    bool enabled = false;
    RenderTargetVariantMode mode = RenderTargetVariantMode::Default;

    bool needsFragmentSyncLibrary() const {
        return mode == RenderTargetVariantMode::Translator || mode == RenderTargetVariantMode::OverlapTranslator;
    }
    bool operator==(const RenderTargetVariants&) const = default;
};

struct DeviceSwitches {
    static DeviceSwitches read();

    bool isPlatform2ProgramBefore(uint32_t major) const { return activePlatformIs2 && programSDKVersion >> 16 < major; }

    bool suballocationDisabled = false;
    bool compressedWriteValidation = false;
    bool commandQueueLifetimeTracing = false;
    bool privateTextureMappingsAllowed = false;

    bool activePlatformIs2 = false;
    bool internalBuild = false;
    uint32_t programSDKVersion = 0;  ///< The major version from bit 16 up, the minor from bit 8, then the patch.

    bool gin1087WorkaroundDisabled = false;
    bool preemptMemoryFormula = false;
    uint32_t maxThreadgroupMemory = 0;  ///< Only what a core has beyond 64 KiB, in pages of 4 KiB.

    StatelessPipelineMode statelessPipelineMode = StatelessPipelineMode::Off;
    RenderTargetVariants renderTargetVariants;
};

}  // namespace ZQV
