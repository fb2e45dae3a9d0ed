// Rounding, logarithms, and size arithmetic that notices overflow.
#pragma once

#include "support/zqvs_base.h"

#include <bit>
#include <concepts>
#include <optional>
#include <type_traits>

namespace ZQV {

/// Rounds up to a power-of-two alignment.
template <std::integral T>
constexpr T alignUp(T value, std::type_identity_t<T> alignment) {
    return static_cast<T>((value + alignment - 1) & ~(alignment - 1));
}

/// Rounds down to a power-of-two alignment.
template <std::integral T>
constexpr T alignDown(T value, std::type_identity_t<T> alignment) {
    return static_cast<T>(value & ~(alignment - 1));
}

constexpr bool isAligned(uint64_t value, uint64_t alignment) {
    return (value & (alignment - 1)) == 0;
}

template <std::integral T>
constexpr T divideRoundingUp(T value, std::type_identity_t<T> divisor) {
    return static_cast<T>(value / divisor + (value % divisor != 0));
}

/// Rounds up to a multiple of any positive number.
template <std::integral T>
constexpr T roundUp(T value, std::type_identity_t<T> multiple) {
    return static_cast<T>(divideRoundingUp(value, multiple) * multiple);
}

/// Gives 0 for 0 and 1.
constexpr unsigned floorLog2(uint64_t value) {
    return static_cast<unsigned>(std::bit_width(value | 1)) - 1;
}

/// Gives 0 for 0 and 1.
constexpr unsigned ceilLog2(uint64_t value) {
    return value <= 1 ? 0 : static_cast<unsigned>(std::bit_width(value - 1));
}

/// Raises a running maximum to `value`. True if that changed it.
template <class T>
constexpr bool raiseTo(T& maximum, std::type_identity_t<T> value) {
    const bool grows = value > maximum;
    maximum = grows ? value : maximum;
    return grows;
}

/// Whether `length` bytes from `offset` on lie inside `size` bytes. The check itself cannot overflow.
constexpr bool rangeFits(uint64_t offset, uint64_t length, uint64_t size) {
    return offset <= size && length <= size - offset;
}

/// A size computed from untrusted input. Once a step overflows, the result stays invalid.
///
///     const std::optional<uint64_t> bytes = (CheckedSize(count) * stride + offset).value();
class CheckedSize {
public:
    constexpr CheckedSize(uint64_t value = 0) : value_(value) {}

    constexpr CheckedSize& operator+=(CheckedSize other) {
        overflowed_ |= __builtin_add_overflow(value_, other.value_, &value_) || other.overflowed_;
        return *this;
    }
    constexpr CheckedSize& operator*=(CheckedSize other) {
        overflowed_ |= __builtin_mul_overflow(value_, other.value_, &value_) || other.overflowed_;
        return *this;
    }
    friend constexpr CheckedSize operator+(CheckedSize left, CheckedSize right) { return left += right; }
    friend constexpr CheckedSize operator*(CheckedSize left, CheckedSize right) { return left *= right; }

    constexpr CheckedSize alignedUp(uint64_t alignment) const {
        CheckedSize result = *this + (alignment - 1);
        result.value_ = alignDown(result.value_, alignment);
        return result;
    }

    constexpr bool fitsIn(uint64_t limit) const { return !overflowed_ && value_ <= limit; }
    constexpr std::optional<uint64_t> value() const { return overflowed_ ? std::nullopt : std::optional(value_); }

private:
    uint64_t value_;
    bool overflowed_ = false;
};

}  // namespace ZQV
