// Helpers for fuzz targets: split an input into values, and write the seeds that a target creates itself.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <span>
#include <string>
#include <vector>

namespace ZQV::fuzz {

/// Fuzz targets skip compiler replies with more bytes of common symbols than this: they would only use up memory.
inline constexpr uint64_t kMaxCommonSize = 1 << 20;

inline void require(bool holds) {
    if (!holds) {
        std::abort();
    }
}

/// Removes and returns the first `size` bytes of the input. If it is shorter, zeros replace the missing bytes.
inline std::vector<uint8_t> take(std::span<const uint8_t>& input, size_t size) {
    std::vector<uint8_t> bytes(input.begin(), input.begin() + std::min(size, input.size()));
    input = input.subspan(bytes.size());
    bytes.resize(size);
    return bytes;
}

/// Any bytes must be a valid `Value`, so it cannot contain a bool.
template <class Value>
Value take(std::span<const uint8_t>& input) {
    Value value;
    std::memcpy(&value, take(input, sizeof(Value)).data(), sizeof(Value));
    return value;
}

/// The inverse of `take`: an input with these values.
template <class... Values>
std::vector<uint8_t> inputOf(const Values&... values) {
    std::vector<uint8_t> bytes((sizeof(Values) + ...));
    uint8_t* next = bytes.data();
    ((std::memcpy(next, &values, sizeof(Values)), next += sizeof(Values)), ...);
    return bytes;
}

/// Adds seeds to the corpus, which is the first folder on the command line. Does nothing without one.
class SeedFolder {
public:
    SeedFolder(int argc, char** argv) {
        const std::span arguments(argv, static_cast<size_t>(argc));
        const auto found =
            std::ranges::find_if(arguments, [](const char* path) { return std::filesystem::is_directory(path); });
        if (found != arguments.end()) {
            folder_ = *found;
        }
    }

    void add(std::span<const uint8_t> seed) {
        if (!folder_.empty()) {
            std::ofstream(folder_ / std::to_string(count_++), std::ios::binary)
                .write(reinterpret_cast<const char*>(seed.data()), std::ssize(seed));
        }
    }

private:
    std::filesystem::path folder_;
    unsigned count_ = 0;
};

}  // namespace ZQV::fuzz
