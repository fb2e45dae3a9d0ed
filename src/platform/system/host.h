// Facts about the operating system and the running program. Tests can change them before they create a device.
#pragma once

#include "platform/system/value.h"

#include <optional>
#include <set>

namespace nyxel::sys {

/// The simulated platform's page size. The machine's own may differ.
constexpr uint64_t kPageSize = 16384;

inline constexpr char kNyxelPreferenceDomain[] = "nyxel";

constexpr uint32_t makeVersion(uint32_t major, uint32_t minor = 0, uint32_t patch = 0) {
    return major << 16 | minor << 8 | patch;
}

struct MainBundle {
    std::string path = "/opt/program";
    std::optional<std::string> identifier;
    std::optional<std::string> version{};
    Dictionary info{};
};

struct Host {
    uint32_t activePlatform = 1;
    uint32_t programSDKVersion = makeVersion(15);
    /// The system release that the program was built for, numbered alike on all platforms. The high half is its year.
    uint32_t programVersionSet = 0x07E90000;
    bool internalBuild = false;
    bool compilerDiagnostics = false;  ///< Whether the compiler's internal diagnostics are installed.
    std::string processName = "program";
    MainBundle mainBundle;

    std::map<std::string, uint64_t, std::less<>> systemControls{{"hw.memsize", uint64_t{16} << 30}};
    std::map<std::string, int64_t, std::less<>> bootArguments;
    std::set<std::string> featureFlags;                          ///< Each has the form "domain/flag".
    std::map<std::string, Dictionary, std::less<>> preferences;  ///< By domain.
    std::optional<uint64_t> overriddenDeviceCreationFlags;

    void setPreference(std::string key, Value value) {
        preferences[kNyxelPreferenceDomain][std::move(key)] = std::move(value);
    }
};

Host& host();

std::optional<uint64_t> systemControl(std::string_view name);
std::optional<int64_t> bootArgument(std::string_view name);
bool featureEnabled(std::string_view domain, std::string_view flag);
/// Returns Host::internalBuild for the question "InternalBuild", and false for any other.
bool deviceCapability(std::string_view question);
/// Whether the program was built for the system release `versionSet` or a later one. See Host::programVersionSet.
bool programBuiltForAtLeast(uint32_t versionSet);
bool programSDKAtLeast(uint32_t platform, uint32_t version);

/// Empty if the preference is absent or of another type.
std::optional<bool> booleanPreference(std::string_view key, std::string_view domain = kNyxelPreferenceDomain);
std::optional<int64_t> integerPreference(std::string_view key, std::string_view domain = kNyxelPreferenceDomain);

}  // namespace nyxel::sys

namespace nyxel {

/// Replaces the device's creation flags if the platform overrides them, and returns whether it does.
bool NYQGetOverridenDeviceCreationFlags(uint64_t& flags);

}  // namespace nyxel
