// Bit fields of hardware words, walking the set bits of a mask, and unaligned access to stored bytes.
#pragma once

#include "support/zqvs_base.h"

#include <bit>
#include <concepts>
#include <cstring>
#include <type_traits>

namespace ZQV {

static_assert(std::endian::native == std::endian::little, "records and streams are written in host order");

/// The low `count` bits, for a count of 0 to 64.
constexpr uint64_t lowBits(unsigned count) {
    return count >= 64 ? ~uint64_t{0} : (uint64_t{1} << count) - 1;
}

/// The mask of one bit, given by number or by an enumerator that holds the number.
template <class Index>
constexpr uint64_t bit(Index index) {
    return uint64_t{1} << static_cast<unsigned>(index);
}

template <class Index>
constexpr bool testBit(uint64_t mask, Index index) {
    return (mask & bit(index)) != 0;
}

/// Reads the low `width` bits (1 to 64) as a two's-complement number.
constexpr int64_t signExtend(uint64_t value, unsigned width) {
    return static_cast<int64_t>(value << (64 - width)) >> (64 - width);
}

template <class Enum>
constexpr std::underlying_type_t<Enum> toUnderlying(Enum value) {
    return static_cast<std::underlying_type_t<Enum>>(value);
}

/// Whether `width` bits hold the value, as an unsigned number or as two's complement.
template <class T>
constexpr bool fitsBits(T value, unsigned width) {
    if constexpr (std::is_enum_v<T>) {
        return fitsBits(toUnderlying(value), width);
    } else if constexpr (std::is_signed_v<T>) {
        return value < 0 ? signExtend(static_cast<uint64_t>(value), width) == value
                         : static_cast<uint64_t>(value) <= lowBits(width);
    } else {
        return static_cast<uint64_t>(value) <= lowBits(width);
    }
}

/// `Width` bits of a word, from bit `Shift` up. Builds with sanitizers check that values fit.
///
///     static constexpr BitField<22, 10> kAddressHigh{};
///     word = kTemplate(bits) | kAddressHigh(address >> 38);
///     high = kAddressHigh.get(word);
template <unsigned Shift, unsigned Width = 1>
struct BitField {
    static_assert(Width > 0 && Shift + Width <= 64);

    using Word = std::conditional_t<(Shift + Width <= 32), uint32_t, uint64_t>;
    using Value = std::conditional_t<(Width <= 32), uint32_t, uint64_t>;

    static constexpr unsigned shift = Shift;
    static constexpr unsigned width = Width;
    static constexpr Value max = static_cast<Value>(lowBits(Width));
    /// 64 bits wide, so that `word & ~mask` keeps the upper half of any word.
    static constexpr uint64_t mask = lowBits(Width) << Shift;

    /// The value at the field's position, with all other bits clear.
    template <class T>
    constexpr Word operator()(T value,
                              [[maybe_unused]] std::source_location place = std::source_location::current()) const {
#ifdef NYXEL_SANITIZED
        if (!fitsBits(value, Width)) {
            reportCutValue(static_cast<uint64_t>(value), Width, place);
        }
#endif
        return low(value);
    }

    /// The value at the field's position, without the bits that do not fit, as for the lower half of an address.
    template <class T>
    static constexpr Word low(T value) {
        return static_cast<Word>((static_cast<uint64_t>(value) << Shift) & mask);
    }

    template <class T = Value>
    static constexpr T get(uint64_t word) {
        return static_cast<T>((word & mask) >> Shift);
    }

    static constexpr int64_t getSigned(uint64_t word) { return signExtend(get(word), Width); }

    template <std::unsigned_integral W, class T>
    [[nodiscard]] static constexpr W with(W word, T value,
                                          std::source_location place = std::source_location::current()) {
        static_assert(Shift + Width <= 8 * sizeof(W), "the field lies outside the word");
        return static_cast<W>((word & ~mask) | BitField{}(value, place));
    }

    template <std::unsigned_integral W, class T>
    static constexpr void set(W& word, T value, std::source_location place = std::source_location::current()) {
        word = with(word, value, place);
    }

    static constexpr bool fits(uint64_t value) { return value <= max; }
};

/// Iterates over the numbers of a mask's set bits, lowest first: `for (unsigned slot : SetBits(dirty & used))`.
class SetBits {
public:
    constexpr explicit SetBits(uint64_t mask) : remaining_(mask) {}

    constexpr SetBits begin() const { return *this; }
    constexpr SetBits end() const { return SetBits(0); }

    constexpr unsigned operator*() const { return static_cast<unsigned>(std::countr_zero(remaining_)); }
    constexpr SetBits& operator++() {
        remaining_ &= remaining_ - 1;
        return *this;
    }
    constexpr bool operator==(const SetBits&) const = default;

private:
    uint64_t remaining_;
};

template <class T>
    requires std::is_trivially_copyable_v<T>
T loadUnaligned(const void* bytes) {
    T value;
    std::memcpy(static_cast<void*>(&value), bytes, sizeof value);
    return value;
}

template <class T>
    requires std::is_trivially_copyable_v<T>
void storeUnaligned(void* bytes, const T& value) {
    std::memcpy(bytes, &value, sizeof value);
}

}  // namespace ZQV
