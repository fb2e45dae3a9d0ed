// What every driver file takes for granted: the integer types and the ways to a narrower one, the interface's names,
// and GPU addresses.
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

/// An address as the GPU sees it. It agrees with the CPU's address of the same byte only within a page.
using GpuAddress = uint64_t;

constexpr uint64_t KiB = 1024;
constexpr uint64_t MiB = 1024 * KiB;
constexpr uint64_t GiB = 1024 * MiB;

/// The domain of the driver's error objects.
inline constexpr char kBundleName[] = "ZQVNyxelQ7T_A0";

/// Ends the process, and names the place that gave a value to a field or type that is too narrow for it.
[[gnu::cold]] void reportCutValue(uint64_t value, unsigned width, const std::source_location& place);

/// The number in a narrower type, which it fits; builds with sanitizers check it. A `static_cast` is for dropping bits
/// on purpose.
template <std::integral To, std::integral From>
constexpr To narrow(From value, [[maybe_unused]] std::source_location place = std::source_location::current()) {
#ifdef NYXEL_SANITIZED
    if (!std::in_range<To>(value)) {
        reportCutValue(static_cast<uint64_t>(value), 8 * sizeof(To), place);
    }
#endif
    return static_cast<To>(value);
}

/// For sizes that are only told: a number that does not fit the type becomes the largest that does.
template <std::unsigned_integral To>
constexpr To saturate(uint64_t value) {
    constexpr To kLargest = std::numeric_limits<To>::max();
    return value < kLargest ? static_cast<To>(value) : kLargest;
}

}  // namespace ZQV
