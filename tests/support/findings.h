// Compares the GPU state of a random piece of work that is encoded among others with its state when encoded alone.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace nyxel::test {

/// Words of GPU state, by name.
using Findings = std::map<std::string, std::vector<uint32_t>>;

/// The entry for values that a command has once for all its work, such as spill sizes. Other work can raise them.
constexpr const char* kCommand = "command";

inline std::string differencesOf(const Findings& found, const Findings& alone) {
    std::set<std::string> names;
    for (const Findings* findings : {&found, &alone}) {
        for (const auto& [name, words] : *findings) {
            names.insert(name);
        }
    }
    testing::Message message;
    for (const std::string& name : names) {
        const auto wordsOf = [&](const Findings& findings) {
            const auto place = findings.find(name);
            return place == findings.end() ? "none" : testing::PrintToString(place->second);
        };
        if (name == kCommand && std::ranges::equal(found.at(name), alone.at(name), std::greater_equal())) {
            continue;
        }
        if (const std::string one = wordsOf(found), other = wordsOf(alone); one != other) {
            message << name << ": " << one << ", alone: " << other << "\n";
        }
    }
    return message.GetString();
}

}  // namespace nyxel::test
