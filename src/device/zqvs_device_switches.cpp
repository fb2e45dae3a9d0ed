/*
 * Collects a device's settings from preferences, host facts, boot arguments, feature flags and the
 * environment into one DeviceSwitches value. Text settings are looked up in tables of choices and
 * numbers are clamped, so missing or odd input ends in a default or a value within range.
 */
#include "device/zqvs_device_switches.h"

#include "platform/system/host.h"

#include <algorithm>
#include <cstdlib>
#include <span>

namespace ZQV {
namespace {

constexpr char kFeatureDomain[] = "ZQV";
constexpr uint32_t kPlatform2 = 2;

template <class T>
struct Choice {
    std::string_view word;
    std::string_view number;
    T value;
};

constexpr Choice<StatelessPipelineMode> kStatelessPipelineChoices[] = {
    {"call", "1", StatelessPipelineMode::Call},
    {"partialcall", "2", StatelessPipelineMode::PartialCall},
};

// In the last three rows `enabled` is false but the mode is still set. needsFragmentSyncLibrary()
// looks only at the mode, so "overlap-translator" needs that library too.
constexpr Choice<RenderTargetVariants> kRenderTargetChoices[] = {
    {"translator", "1", {true, RenderTargetVariantMode::Translator}},
    {"conservative", "2", {true, RenderTargetVariantMode::Conservative}},
    {"backend", "3", {true, RenderTargetVariantMode::Backend}},
    {"collapsed", "4", {true, RenderTargetVariantMode::Collapsed}},
    {"onePRIDPerRog", "5", {false, RenderTargetVariantMode::OnePRIDPerRog}},
    {"overlap", "6", {false, RenderTargetVariantMode::Overlap}},
    {"overlap-translator", "7", {false, RenderTargetVariantMode::OverlapTranslator}},
};

/// Empty if the variable is not set or too long.
std::string_view environmentText(const char* name, size_t maxLength) {
    // The result points into the environment itself, so use it before the variable can change.
    const char* value = std::getenv(name);
    const std::string_view text = value ? value : "";
    return text.size() <= maxLength ? text : "";
}

// The text must match exactly, including its case. Anything else gives `T{}`, which is Off for the
// pipeline mode and disabled for the render-target variants.
template <class T, size_t kCount>
T choose(const Choice<T> (&choices)[kCount], std::string_view text) {
    const auto chosen = std::ranges::find_if(choices, [&](auto& c) { return text == c.word || text == c.number; });
    return chosen == std::end(choices) ? T{} : chosen->value;
}

// ZQK_LBRT counts only if ZQK_RTV is unset, empty or too long. An unknown word in ZQK_RTV gives
// the default and does not fall back.
RenderTargetVariants readRenderTargetVariants() {
    constexpr size_t kMaxLength = 19;
    const std::string_view text = environmentText("ZQK_RTV", kMaxLength);
    return choose(kRenderTargetChoices, text.empty() ? environmentText("ZQK_LBRT", kMaxLength) : text);
}

// Keeps the low 32 bits as a signed number before clamping. With a maximum of 63, 100 becomes 63,
// -1 becomes 0, and 0x100000005 becomes 5.
uint32_t clampedLowWord(int64_t value, int32_t maximum) {
    return std::clamp(static_cast<int32_t>(value), 0, maximum);
}

// Without the preference the mode is 0, and the platform decides: platform 2 needs a program built
// with SDK 14 or later, and others need nothing. Values above 2 count as kAlways.
bool privateTextureMappingsAllowed() {
    enum Mode : uint32_t { kByPlatform, kNever, kAlways };
    const uint32_t mode =
        clampedLowWord(sys::integerPreference("CPUMappingForPrivateTexturesMode").value_or(0), kAlways);
    if (mode != kByPlatform) {
        return mode == kAlways;
    }
    return sys::host().activePlatform != kPlatform2 || sys::programSDKAtLeast(kPlatform2, sys::makeVersion(14));
}

}  // namespace

// Preferences that are not set count as false. The initializers must keep the order in which the
// header declares the members.
DeviceSwitches DeviceSwitches::read() {
    const auto preference = [](const char* key) { return sys::booleanPreference(key).value_or(false); };
    return {
        .suballocationDisabled = preference("DisableDriverSuballocation"),
        .compressedWriteValidation = preference("PaneoCompressedWriteValidation"),
        .commandQueueLifetimeTracing = preference("CommandQueueLifetimeTracing"),
        .privateTextureMappingsAllowed = ZQV::privateTextureMappingsAllowed(),
        .activePlatformIs2 = sys::host().activePlatform == kPlatform2,
        .internalBuild = sys::deviceCapability("InternalBuild"),
        .programSDKVersion = sys::host().programSDKVersion,
        .gin1087WorkaroundDisabled = sys::bootArgument("zqv-disable-gin1087-swwa").value_or(0) > 0,
        .preemptMemoryFormula = sys::featureEnabled(kFeatureDomain, "enable_uma_with_preempt_formula"),
        .maxThreadgroupMemory = clampedLowWord(sys::bootArgument("gpu_usc_max_tgmem").value_or(4), 63),
        .statelessPipelineMode = choose(kStatelessPipelineChoices, environmentText("ZQK_STATELESS_PSO_PROTOTYPE", 14)),
        .renderTargetVariants = readRenderTargetVariants(),
    };
}

}  // namespace ZQV
