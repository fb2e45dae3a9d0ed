/*
 * Reads switches and limits from preferences, feature flags, the main bundle, environment
 * variables, boot arguments and the release a program was built for. Getters that go through
 * sys::onlyOne keep their first result, so later changes to the source don't reach them. The
 * others query their source on each call, so two calls can differ. An absent source yields a
 * default.
 */
#include "device/zqvs_process_settings.h"

#include "hardware/shader/zqvs_spill_info.h"
#include "platform/system/fork.h"
#include "platform/system/host.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_util.h"

#include <cinttypes>
#include <cmath>
#include <cstdlib>

namespace ZQV {
namespace {

constexpr uint32_t kFirstReleaseWithoutAfterFragmentBarriers = 0x07E60301;
constexpr uint32_t kFirstReleaseThatKeepsOpacity = 0x07E80000;

bool booleanPreference(const char* key) {
    return sys::booleanPreference(key).value_or(false);
}

// Accepts a boolean, an integer or a real number. A real number counts as if truncated to an
// integer: 0.5 is off, while 1.0 and -1.5 are on. Without the dictionary, the value is empty and
// matches none of the types.
bool bundleAsksForShaderBlits() {
    const sys::Value settings = sys::lookUp(sys::host().mainBundle.info, "ZQVDriverSetting");
    const sys::Value value =
        settings.dictionary() ? sys::lookUp(*settings.dictionary(), "EnableYSLBlit") : sys::Value();
    return (value.boolean() && *value.boolean()) || (value.integer() && static_cast<int32_t>(*value.integer()) != 0) ||
           (value.real() && std::abs(*value.real()) >= 1);
}

// Only an unset variable gives `absent`. Text that doesn't start with a number gives 0, and "-1"
// wraps to UINT64_MAX.
uint64_t decimalVariable(const char* name, uint64_t absent) {
    const char* text = std::getenv(name);
    return text ? static_cast<uint64_t>(std::strtoll(text, nullptr, 10)) : absent;
}

// The end is exclusive: 10 and 20 select requests 10 to 19. With both variables unset, the window
// holds all requests.
RequestWindow readWindow(const char* firstName, const char* endName) {
    return {decimalVariable(firstName, 0), decimalVariable(endName, UINT64_MAX)};
}

}  // namespace

bool areDriverUberShadersDisabled() {
    return sys::onlyOne([] { return booleanPreference("DisableDriverUberVariants"); });
}

bool shouldUseVIRNTInterfaces() {
    return sys::onlyOne([] { return sys::featureEnabled("ZQV", "enable_virnt_interfaces_for_nyxel3"); });
}

// Any one source suffices, and none can veto another.
bool processAsksForShaderBlits() {
    return sys::onlyOne([] {
        return booleanPreference("EnableExperimentalUberBlitVariants") ||
               sys::featureEnabled("ZQV", "enable_experimental_uber_blit_variants") || bundleAsksForShaderBlits();
    });
}

bool isVertexMatchingAlwaysAllowed() {
    return sys::onlyOne([] {
        return envVarEnabled("ZQV_ALWAYS_ALLOW_PAIR_FALLBACK") ||
               envVarEnabled("ZQV_ALWAYS_ALLOW_VERT_MATCHING_ON_POS");
    });
}

// True for programs built for a release before the constant, which keep the old behaviour.
bool isAfterFragmentMemoryBarrierSupported() {
    return sys::onlyOne([] { return !sys::programBuiltForAtLeast(kFirstReleaseWithoutAfterFragmentBarriers); });
}

bool refitsUpdateOpacity() {
    return sys::onlyOne([] { return !sys::programBuiltForAtLeast(kFirstReleaseThatKeepsOpacity); });
}

// Matches the text anywhere in the path, so a bundle below /Applications qualifies, but one in
// /usr/bin does not.
bool shouldCaptureTelemetryData() {
    return sys::onlyOne([] { return sys::host().mainBundle.path.find("Application") != std::string::npos; });
}

uint32_t pageTranslationCacheLimit() {
    return sys::onlyOne(
        [] { return narrow<uint32_t>(sys::bootArgument("ptc_max_count").value_or(SpillCoreFigures{}.ptcMax)); });
}

const OverrideWindows& overrideWindows() {
    return sys::onlyOne([] {
        return OverrideWindows{readWindow("ZQK_MIN_STATELESS_PSO_OVERRIDE", "ZQK_MAX_STATELESS_PSO_OVERRIDE"),
                               readWindow("ZQK_MIN_LBRT_OVERRIDE", "ZQK_MAX_LBRT_OVERRIDE"),
                               readWindow("ZQK_MIN_PRID_STRATEGY_OVERRIDE", "ZQK_MAX_PRID_STRATEGY_OVERRIDE")};
    });
}

// Ignores isCoalescingDisabled(), which reads a separate preference.
bool isComputeCoalescingDisabled() {
    return booleanPreference("disableComputeEncoderCoalescing");
}

bool isBlitCoalescingDisabled() {
    return booleanPreference("disableBlitEncoderCoalescing");
}

bool isCoalescingDisabled() {
    return booleanPreference("disableEncoderCoalescing");
}

// Only the value 1 counts. An absent argument or a value such as 2 gives false.
bool areResourceGroupsDisabled() {
    return sys::bootArgument("disable_drop_hints") == 1;
}

bool isPerCoreProfileControlDisabled() {
    return sys::bootArgument("zqv_disable_per_usc_profilectl") == 1;
}

bool isDepth24Stencil8Supported() {
    return envVarEnabled("ZQV_SUPPORT_D24_S8");
}

uint64_t cachedDataBuffers() {
    uint64_t mask = 0;
    const char* source = "environment variable";
    // The environment variable wins, and the preference is only read without it.
    if (!findEnvVarNum("ZQV_DATA_BUFFER_CACHING_OVERRIDE", mask)) {
        const auto preference = sys::integerPreference("dataBufferCachingOverride");
        if (!preference) {
            return ~uint64_t{0};
        }
        // Drops the upper 32 bits, so a preference of -1 gives 0x00000000FFFFFFFF. Only the
        // environment variable can set bits 32 to 63.
        mask = static_cast<uint32_t>(*preference);
        source = "preference";
    }
    printNotice("ZQV: %s forcing the following data buffer classes to use cacheable memory: 0x%016" PRIX64 "\n", source,
                mask);
    return mask;
}

}  // namespace ZQV
