// Facts about the host and the running program, and the host's settings. Change them before a device is created.
#pragma once

#include "platform/system/value.h"

#include <optional>
#include <set>

namespace nyxel::sys {

/// The platform's page size, whatever the machine underneath uses.
constexpr uint64_t kPageSize = 16384;

/// The preference domain of the GPU interface.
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
    /// The release that the program was built for, across platforms, with its year in the high half.
    uint32_t programVersionSet = 0x07E90000;
    bool internalBuild = false;
    bool compilerDiagnostics = false;  ///< The installation has internal diagnostics for the compiler core.
    std::string processName = "program";
    MainBundle mainBundle;

    std::map<std::string, uint64_t, std::less<>> systemControls{{"hw.memsize", uint64_t{16} << 30}};
    std::map<std::string, int64_t, std::less<>> bootArguments;
    /// Each as "domain/flag".
    std::set<std::string> featureFlags;
    /// The preferences of each domain.
    std::map<std::string, Dictionary, std::less<>> preferences;
    std::optional<uint64_t> overriddenDeviceCreationFlags;

    void setPreference(std::string key, Value value) {
        preferences[kNyxelPreferenceDomain][std::move(key)] = std::move(value);
    }
};

Host& host();

std::optional<uint64_t> systemControl(std::string_view name);
std::optional<int64_t> bootArgument(std::string_view name);
bool featureEnabled(std::string_view domain, std::string_view flag);
/// The device-capability query. It only knows "InternalBuild".
bool deviceCapability(std::string_view question);
/// The version-set query: whether the program was built for that release or a later one.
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
