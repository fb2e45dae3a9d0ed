// What a random test finds of one piece of work among others, to be held against what it finds of the same piece alone.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace nyxel::test {

/// Words of the GPU's, by name.
using Findings = std::map<std::string, std::vector<uint32_t>>;

/// What the work's command provides, which may be more than it needs.
constexpr const char* kCommand = "command";

/// Empty if there are none.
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
