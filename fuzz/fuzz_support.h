// What the fuzz targets share: cutting an input into values, and writing the seeds that a target makes itself.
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

/// A larger common section in an image is fine, but only costs the fuzzer its memory.
inline constexpr uint64_t kMaxCommonSize = 1 << 20;

inline void require(bool holds) {
    if (!holds) {
        std::abort();
    }
}

/// The next `size` bytes of the input, filled up with zeros.
inline std::vector<uint8_t> take(std::span<const uint8_t>& input, size_t size) {
    std::vector<uint8_t> bytes(input.begin(), input.begin() + std::min(size, input.size()));
    input = input.subspan(bytes.size());
    bytes.resize(size);
    return bytes;
}

/// Every pattern of bytes must be a value of `Value`, so it holds no bool.
template <class Value>
Value take(std::span<const uint8_t>& input) {
    Value value;
    std::memcpy(&value, take(input, sizeof(Value)).data(), sizeof(Value));
    return value;
}

/// The input from which `take` gives these values, in this order.
template <class... Values>
std::vector<uint8_t> inputOf(const Values&... values) {
    std::vector<uint8_t> bytes((sizeof(Values) + ...));
    uint8_t* next = bytes.data();
    ((std::memcpy(next, &values, sizeof(Values)), next += sizeof(Values)), ...);
    return bytes;
}

/// The first folder on the command line, which is the corpus. Without one, seeds are dropped.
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
