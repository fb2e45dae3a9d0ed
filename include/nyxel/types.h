// Small value types that the whole interface shares.
#pragma once

#include <array>
#include <cstdint>

namespace nyxel {

struct NYQRange {
    uint64_t location = 0;
    uint64_t length = 0;

    bool operator==(const NYQRange&) const = default;
};

struct NYQOrigin {
    uint64_t x = 0;
    uint64_t y = 0;
    uint64_t z = 0;

    bool operator==(const NYQOrigin&) const = default;
};

/// `{64}` is a row and `{64, 64}` a plane. If an extent is 0, as in `{}`, the size is empty.
struct NYQSize {
    uint64_t width = 0;
    uint64_t height = 1;
    uint64_t depth = 1;

    bool operator==(const NYQSize&) const = default;
};

struct NYQRegion {
    NYQOrigin origin{};
    NYQSize size{};

    bool operator==(const NYQRegion&) const = default;
};

/// Also the arguments of an indirect mesh draw.
struct NYQDispatchThreadgroupsIndirectArguments {
    std::array<uint32_t, 3> threadgroupsPerGrid{};
};

struct NYQDispatchThreadsIndirectArguments {
    std::array<uint32_t, 3> threadsPerGrid{};
    std::array<uint32_t, 3> threadsPerThreadgroup{};
};

struct NYQSizeAndAlign {
    uint64_t size = 0;
    uint64_t align = 0;

    bool operator==(const NYQSizeAndAlign&) const = default;
};

}  // namespace nyxel
