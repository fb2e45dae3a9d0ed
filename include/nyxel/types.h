// Small value types that the whole interface shares.
#pragma once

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

struct NYQSize {
    uint64_t width = 0;
    uint64_t height = 0;
    uint64_t depth = 0;

    bool operator==(const NYQSize&) const = default;
};

struct NYQRegion {
    NYQOrigin origin;
    NYQSize size;

    bool operator==(const NYQRegion&) const = default;
};

struct NYQSizeAndAlign {
    uint64_t size = 0;
    uint64_t align = 0;

    bool operator==(const NYQSizeAndAlign&) const = default;
};

}  // namespace nyxel
