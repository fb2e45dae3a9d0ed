// A hash map that owns its names and finds one without copying it.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

namespace ZQV {

struct StringHash : std::hash<std::string_view> {
    using is_transparent = void;
};

template <class Value>
using StringMap = std::unordered_map<std::string, Value, StringHash, std::equal_to<>>;

}  // namespace ZQV
