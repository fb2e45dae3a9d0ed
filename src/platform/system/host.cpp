/*
 * Answers questions about the system and the program from one global Host object. Each query reads
 * that object anew, so a changed field affects the next call. Absent entries become empty
 * optionals, apart from the yes-or-no questions, which return false.
 */
#include "platform/system/host.h"

#include "platform/system/fork.h"

namespace nyxel::sys {
namespace {

template <class T>
std::optional<T> copyOf(const T* value) {
    return value ? std::optional(*value) : std::nullopt;
}

// The result points into the map, so it is valid only while the entry exists.
template <class Map>
const typename Map::mapped_type* find(const Map& map, std::string_view key) {
    const auto entry = map.find(key);
    return entry == map.end() ? nullptr : &entry->second;
}

// An unknown domain and an unknown key both lead to an empty optional in the callers below.
Value preference(std::string_view key, std::string_view domain) {
    const Dictionary* values = find(host().preferences, domain);
    return values ? lookUp(*values, key) : Value();
}

}  // namespace

Host& host() {
    return onlyOne<Host>();
}

std::optional<uint64_t> systemControl(std::string_view name) {
    return copyOf(find(host().systemControls, name));
}

std::optional<int64_t> bootArgument(std::string_view name) {
    return copyOf(find(host().bootArguments, name));
}

bool featureEnabled(std::string_view domain, std::string_view flag) {
    // The set holds whole "domain/flag" strings, so the key is joined before the search.
    return host().featureFlags.contains(std::string(domain).append("/").append(flag));
}

bool deviceCapability(std::string_view question) {
    return question == "InternalBuild" && host().internalBuild;
}

bool programBuiltForAtLeast(uint32_t versionSet) {
    return host().programVersionSet >= versionSet;
}

bool programSDKAtLeast(uint32_t platform, uint32_t version) {
    // False on any other platform, whatever the version. makeVersion() puts the major number
    // highest, so plain integers compare correctly: 15.0 is 0x0F0000, which exceeds 14.5,
    // 0x0E0500.
    return host().activePlatform == platform && host().programSDKVersion >= version;
}

std::optional<bool> booleanPreference(std::string_view key, std::string_view domain) {
    // The preference is a temporary that lives until the end of this statement, so its content is
    // copied out here.
    return copyOf(preference(key, domain).boolean());
}

std::optional<int64_t> integerPreference(std::string_view key, std::string_view domain) {
    return copyOf(preference(key, domain).integer());
}

}  // namespace nyxel::sys

bool nyxel::NYQGetOverridenDeviceCreationFlags(uint64_t& flags) {
    const std::optional<uint64_t>& replacement = sys::host().overriddenDeviceCreationFlags;
    // Without a replacement, the caller's flags stay as they are. The result tells whether a
    // replacement exists, even if it equals the old flags.
    flags = replacement.value_or(flags);
    return replacement.has_value();
}
