/*
 * Decides the options word in layers, where a later layer overrides an earlier one: a default, the
 * compatibility lists, environment variables, and last a word from the platform that replaces
 * everything. The lists match programs by identifier and version, for which compareToVersion()
 * splits versions into components and compareComponents() orders these. gatherDeviceOptions()
 * keeps the first result for the process.
 */
#include "device/zqvs_device_options.h"

#include "platform/system/fork.h"
#include "platform/system/host.h"
#include "support/zqvs_util.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>

namespace ZQV {
namespace {

using enum DeviceOption;

constexpr uint32_t kFirstModernVersionSet = 0x07E40601;
constexpr uint32_t kPlatformWithoutLegacyPrograms = 2;
constexpr size_t kMaxNameLength = 255;

// `onForLegacyPrograms` only changes the value used when the environment does not decide, so a
// variable can still turn the option off.
struct OptionVariable {
    const char* name;
    DeviceOption option;
    bool onForLegacyPrograms = false;
};

constexpr OptionVariable kOptionVariables[] = {
    {"NYQ_COMPAT_NO_OOB_FAULT", noOOBFault},
    {"NYQ_COMPAT_DISCARD", discard, true},
    {"NYQ_COMPAT_INVARIANT", invariant, true},
    {"NYQ_COMPAT_LOAD_ACTION", loadAction, true},
    {"NYQ_COMPAT_STORE_ACTION", storeAction},
    {"NYQ_COMPAT_DEPTH_SNAPSHOT", depthSnapshot, true},
    {"NYQ_COMPAT_SIMD_BARRIER", simdBarrier},
    {"NYQ_COMPAT_CONCURRENT_DISPATCH", concurrentDispatch},
    {"NYQ_COMPAT_TRACKED_HEAP", trackedHeap},
    {"ZQV_FLAT_VARYING_ANALYSIS", flatVaryingAnalysis},
    {"ZQV_FORCE_CONSISTENT_TILE_SIZE", forceConsistentTileSize},
    {"ZQV_DISABLE_CONSERVATIVE_DEPTH", disableConservativeDepth, true},
    {"ZQV_COMPUTE_SPLIT_DISPATCH", computeSplitDispatch},
    {"ZQV_ENABLE_FMA_FOLD", enableFMAFold},
    {"ZQV_ENABLE_ZLS_STALL", enableZLSStall},
    {"ZQV_RELAX_CDM_CTXSTORE_TIMEOUT", relaxCDMContextStoreTimeout},
};

// The cast matters because std::isdigit() is undefined for negative values, which a plain char may
// hold.
bool isDigit(char character) {
    return std::isdigit(static_cast<unsigned char>(character)) != 0;
}

/// Removes the part up to the next dot. Returns it, or "0" if it is empty.
std::string_view takeComponent(std::string_view& version) {
    // "10.4" gives "10" and leaves "4", which in turn leaves nothing. The std::min() covers this
    // last component, which has no dot to remove.
    const std::string_view component = version.substr(0, version.find('.'));
    version.remove_prefix(std::min(component.size() + 1, version.size()));
    return component.empty() ? "0" : component;
}

/// Removes a run of digits and returns it without leading zeros.
std::string_view takeNumber(std::string_view& text) {
    // "007" gives "7", while "0" and "000" give an empty string, so all spellings of zero are
    // equal.
    std::string_view digits = text.substr(0, std::ranges::find_if_not(text, isDigit) - text.begin());
    text.remove_prefix(digits.size());
    digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
    return digits;
}

// Numbers compare by length and then as text, which is right without leading zeros and can't
// overflow however long they are. So "10" is above "9", as 2 digits beat 1. If one side runs out
// first, the longer one is greater: "1a" is above "1".
std::strong_ordering compareComponents(std::string_view left, std::string_view right) {
    while (!left.empty() && !right.empty()) {
        std::strong_ordering order = left.front() <=> right.front();
        if (isDigit(left.front()) && isDigit(right.front())) {
            const std::string_view leftNumber = takeNumber(left);
            const std::string_view rightNumber = takeNumber(right);
            order = std::pair(leftNumber.size(), leftNumber) <=> std::pair(rightNumber.size(), rightNumber);
        } else {
            left.remove_prefix(1);
            right.remove_prefix(1);
        }
        if (order != 0) {
            return order;
        }
    }
    return left.size() <=> right.size();
}

// Compares only as many characters as the row's identifier has, so a row for "abc" also matches
// "ABCdef", and a row with an empty identifier matches every program. Both version bounds are
// inclusive.
bool matches(const AppBundleInfo& row, const std::string& identifier, std::string_view version) {
    return strncasecmp(identifier.c_str(), row.bundleIdentifier.data(), row.bundleIdentifier.size()) == 0 &&
           (!row.checkVersion ||
            (compareToVersion(row.minVersion, version) <= 0 && compareToVersion(row.maxVersion, version) >= 0));
}

// Matching rows add up, and a row can only turn options on. A program without a bundle identifier
// is matched by its process name, and one without a version counts as version 0.
void applyWorkaroundForAppList(std::span<const AppBundleInfo> list, DeviceOptions& options) {
    const sys::Host& host = sys::host();
    const std::string identifier = host.mainBundle.identifier.value_or(host.processName);
    const std::string version = host.mainBundle.version.value_or("0");
    for (const AppBundleInfo& row : list) {
        if (matches(row, identifier, version)) {
            std::ranges::for_each(row.targets, [&](DeviceOption target) { options.set(target); });
        }
    }
}

// Without a value the device keeps its own name. A requested name that is empty or longer than 255
// characters counts as not requested, and then the options decide.
std::optional<CompatibilityName> chooseCompatibilityName(const DeviceOptions& options) {
    constexpr const char* kVariable = "NYQ_COMPAT_DEVICE_NAME";
    std::string name;
    if (const char* requested = std::getenv(kVariable)) {
        // The copy must come before setenv(), which may invalidate the text that getenv()
        // returned.
        name = requested;
        setenv(kVariable, "", true);
    }
    if (name.empty() || name.size() > kMaxNameLength) {
        if (!options.has(useCompatibilityName)) {
            return std::nullopt;
        }
        name = options.has(alternateCompatibilityName) ? "Alternate Compatibility Mode" : "Generic Compatibility Mode";
    }
    const size_t blank = name.find(' ');
    // `name` is not empty here, so the subtraction can't wrap. With no blank, find() gives npos
    // and the test fails, as it does when the only blank is the last character. "Generic
    // Compatibility Mode" gives the vendor "Generic".
    return blank < name.size() - 1 ? CompatibilityName{name, name.substr(0, blank)} : CompatibilityName{};
}

}  // namespace

// Moves bits 0, 1 and 24 of the options word to bits 3, 4 and 5. For example, 0x01000002 becomes
// 0x30.
uint16_t DeviceOptions::kernelOptions() const {
    constexpr BitField<3> kPlatformOption{};
    constexpr BitField<4> kNoOutOfBoundsFault{};
    constexpr BitField<5> kRelaxContextStoreTimeout{};
    return static_cast<uint16_t>(kPlatformOption(has(platformKernelOption)) | kNoOutOfBoundsFault(has(noOOBFault)) |
                                 kRelaxContextStoreTimeout(has(relaxCDMContextStoreTimeout)));
}

// Goes on until both versions are used up, with "0" for missing components. So "1.2" equals
// "1.2.0", and "1.10" is above "1.9".
int compareToVersion(std::string_view version, std::string_view other) {
    while (!version.empty() || !other.empty()) {
        if (const auto order = compareComponents(takeComponent(version), takeComponent(other)); order != 0) {
            return order < 0 ? -1 : 1;
        }
    }
    return 0;
}

GatheredOptions decideDeviceOptions(const CompatibilityLists& lists) {
    const bool legacyLinked = !sys::programBuiltForAtLeast(kFirstModernVersionSet) &&
                              sys::host().activePlatform != kPlatformWithoutLegacyPrograms;
    DeviceOptions options;
    // Out-of-bounds accesses are kept from faulting unless fault reporting is requested.
    options.set(noOOBFault, !envVarEnabled("NYQ_SHADER_PAGE_FAULT_REPORTING"));
    applyWorkaroundForAppList(lists.everyProgram, options);
    if (legacyLinked) {
        applyWorkaroundForAppList(lists.legacyLinkedPrograms, options);
    }
    // The value so far serves as the fallback, so what the lists turned on stays on unless a
    // variable says otherwise.
    for (const auto& [name, option, onForLegacyPrograms] : kOptionVariables) {
        options.set(option, envVarEnabled(name, options.has(option) || (onForLegacyPrograms && legacyLinked)));
    }

    // This must come before the next two lines, which clear the bits that it reads. The platform's
    // word below does not affect the chosen name.
    auto compatibilityName = chooseCompatibilityName(options);
    options.set(useCompatibilityName, false);
    options.set(alternateCompatibilityName, false);
    if (uint64_t overridden = 0; NYQGetOverridenDeviceCreationFlags(overridden)) {
        options.word = overridden;
    }
    return {options, std::move(compatibilityName)};
}

// With empty lists nothing sets `useCompatibilityName`, so only the environment can give the
// device another name.
const GatheredOptions& gatherDeviceOptions() {
    // No application is known to need a workaround, so the compatibility lists are empty.
    return sys::onlyOne([] { return decideDeviceOptions({}); });
}

}  // namespace ZQV
