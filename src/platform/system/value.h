// Loosely typed values, as in preferences and analytics events.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <variant>

namespace nyxel::sys {

class Value;
using Dictionary = std::map<std::string, Value, std::less<>>;

/// Nothing, a boolean, an integer, a real number, a string or a dictionary.
class Value {
public:
    Value() = default;
    Value(bool value) : content_(value) {}
    Value(std::integral auto value) : content_(static_cast<int64_t>(value)) {}
    Value(double value) : content_(value) {}
    Value(std::string value) : content_(std::move(value)) {}
    Value(const char* value) : content_(std::string(value)) {}
    Value(Dictionary value) : content_(std::make_shared<const Dictionary>(std::move(value))) {}

    // The following accessors return null if the value is of another kind.
    const bool* boolean() const { return std::get_if<bool>(&content_); }
    const int64_t* integer() const { return std::get_if<int64_t>(&content_); }
    const double* real() const { return std::get_if<double>(&content_); }
    const std::string* string() const { return std::get_if<std::string>(&content_); }
    const Dictionary* dictionary() const {
        const auto* shared = std::get_if<SharedDictionary>(&content_);
        return shared ? shared->get() : nullptr;
    }

    bool operator==(const Value& other) const {
        return dictionary() && other.dictionary() ? *dictionary() == *other.dictionary() : content_ == other.content_;
    }

private:
    using SharedDictionary = std::shared_ptr<const Dictionary>;
    std::variant<std::monostate, bool, int64_t, double, std::string, SharedDictionary> content_;
};

/// The value under the key, or an empty Value if there is none.
inline Value lookUp(const Dictionary& dictionary, std::string_view key) {
    const auto entry = dictionary.find(key);
    return entry == dictionary.end() ? Value() : entry->second;
}

}  // namespace nyxel::sys
