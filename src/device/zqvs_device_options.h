// The switches that keep older applications working and tune the hardware, decided once per process from defaults,
// per-application lists and the environment.
#pragma once

#include "support/zqvs_bits.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace ZQV {

/// Bit numbers in the options word. Don't change them: the platform may supply that word, and the device reports it.
enum class DeviceOption : uint8_t {
    platformKernelOption = 0,  ///< Only the platform sets it, and only the kernel-mode driver reads it.
    noOOBFault = 1,
    bufferBoundsCompat = 2,
    trackedHeap = 4,
    forceConsistentTileSize = 5,
    computeSplitDispatch = 6,
    flatVaryingAnalysis = 7,
    invariant = 8,
    enableFMAFold = 9,
    discard = 10,
    enableZLSStall = 11,
    concurrentDispatch = 12,  ///< For compatibility: turns concurrent dispatches off, even if applications want them.
    depthSnapshot = 13,
    simdBarrier = 14,
    disableConservativeDepth = 15,
    loadAction = 16,
    storeAction = 20,
    rtzFloatCastWA = 21,
    flushNaNVaryings = 22,
    skipNullFragmentBuffers = 23,
    relaxCDMContextStoreTimeout = 24,
    singleAppListFlag = 25,

    // In a compatibility list, these make the device report another name. The final options word does not have them.
    useCompatibilityName = 62,
    alternateCompatibilityName = 63,
};

struct DeviceOptions {
    static constexpr BitField<16, 5> kLoadStorePatchMode{};

    uint64_t word = 0;

    bool has(DeviceOption option) const { return testBit(word, option); }
    void set(DeviceOption option, bool value = true) { word = value ? word | bit(option) : word & ~bit(option); }
    uint32_t loadStorePatchMode() const { return kLoadStorePatchMode.get(word); }
    /// The options that the kernel-mode driver needs, at its own bit numbers.
    uint16_t kernelOptions() const;
};

/// One row of a compatibility list.
struct AppBundleInfo {
    std::string_view bundleIdentifier;  ///< A prefix of the application's identifier, in any letter case.
    std::string_view minVersion = "0";
    std::string_view maxVersion = "9999999999999";
    bool checkVersion = true;
    std::vector<DeviceOption> targets;
};

struct CompatibilityLists {
    std::span<const AppBundleInfo> everyProgram{};
    std::span<const AppBundleInfo> legacyLinkedPrograms{};
};

/// The names that the device reports in place of its own. `vendor` is the first word of `name`. If the requested name
/// is a single word, both are empty.
struct CompatibilityName {
    std::string name;
    std::string vendor;
};

struct GatheredOptions {
    DeviceOptions options;
    std::optional<CompatibilityName> compatibilityName;
};

/// Reads the environment. Clears NYQ_COMPAT_DEVICE_NAME there, so only the first call finds that name.
GatheredOptions decideDeviceOptions(const CompatibilityLists& lists);

/// The options for the whole process. The first call decides them.
const GatheredOptions& gatherDeviceOptions();

/// Compares dotted versions component by component. Runs of digits compare as numbers. Returns -1, 0 or 1.
int compareToVersion(std::string_view version, std::string_view other);

}  // namespace ZQV
