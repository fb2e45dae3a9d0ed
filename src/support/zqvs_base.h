// What every driver file uses: checked conversions of integers, GPU addresses, and the names of namespace `nyxel`.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <source_location>
#include <utility>

namespace nyxel {}

namespace ZQV {

using namespace nyxel;

/// An address as the GPU sees it. Only its offset within a page is the same as in the CPU's address.
using GpuAddress = uint64_t;

constexpr uint64_t KiB = 1024;
constexpr uint64_t MiB = 1024 * KiB;
constexpr uint64_t GiB = 1024 * MiB;

/// The domain of the driver's error objects.
inline constexpr char kBundleName[] = "ZQVNyxelQ7T_A0";

/// Ends the process because a value does not fit a field or type of `width` bits. `place` is where that was attempted.
[[gnu::cold]] void reportCutValue(uint64_t value, unsigned width, const std::source_location& place);

/// The value must fit `To`. Builds with sanitizers check that. To drop bits on purpose, use a `static_cast`.
template <std::integral To, std::integral From>
constexpr To narrow(From value, [[maybe_unused]] std::source_location place = std::source_location::current()) {
#ifdef NYXEL_SANITIZED
    if (!std::in_range<To>(value)) {
        reportCutValue(static_cast<uint64_t>(value), 8 * sizeof(To), place);
    }
#endif
    return static_cast<To>(value);
}

/// Converts to a narrower type, and gives its largest value if the number does not fit.
template <std::unsigned_integral To>
constexpr To saturate(uint64_t value) {
    constexpr To kLargest = std::numeric_limits<To>::max();
    return value < kLargest ? static_cast<To>(value) : kLargest;
}

}  // namespace ZQV
