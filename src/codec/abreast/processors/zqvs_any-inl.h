// Codec functions for any processor. Where a certain processor has a faster way, its file defines a function of the
// same name, which hides the one here.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast::any {
namespace {

/// Negative counts give 0 or, on ARM, shift the other way.
template <class T>
HWY_INLINE V shiftLeftByAny(V a, V counts) {
    return shiftLeftBy<T>(a, counts);
}
template <class T>
HWY_INLINE V shiftRightByAny(V a, V counts) {
    return shiftRightBy<T>(a, counts);
}
/// Whether one instruction can shift each `HalfWord` by its own count.
inline constexpr bool kShiftsHalfWords = true;

/// Sets each lane to all ones if `lane & kMask` equals `kBits`, and to 0 otherwise. `kMask` may only have the lowest
/// four bits.
template <uint8_t kMask, uint8_t kBits>
HWY_INLINE V hasBits(V v) {
    return equal<Lane>(bitAnd(v, set<Lane>(kMask)), set<Lane>(kBits));
}
/// Returns `otherwise`, but all ones in lanes where `a` equals `b`.
HWY_INLINE V onesIfEqual(V a, V b, V otherwise) {
    return bitOr(equal<Lane>(a, b), otherwise);
}
HWY_INLINE V addWhere(LaneSelection selected, V a, V b) {
    return add(a, keepWhere(selected, b));
}

HWY_INLINE V bitLength(V v) {
    static constexpr auto kLow = make<uint8_t>([](unsigned i) { return std::bit_width(i % 16); });
    static constexpr auto kHigh = make<uint8_t>([](unsigned i) { return std::bit_width(i % 16 << 4); });
    const V lengths =
        max<uint8_t>(lookUp(kLow, v), lookUp(kHigh, bitAnd(shiftRight<uint16_t, 4>(v), set<uint8_t>(15))));
    if constexpr (sizeof(Lane) == 1) {
        return lengths;
    } else {
        static constexpr auto kAbove = make<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0 : i % 16 + 8; });
        return max<uint8_t>(bitAnd(lengths, set<uint16_t>(0xFF)), lookUp(kAbove, shiftRight<uint16_t, 8>(lengths)));
    }
}

/// Returns 16-bit numbers: the lower of every two bytes, plus the upper one times its weight. The lower byte's weight
/// must be 1, as x86 multiplies by it, too.
HWY_INLINE V join8(V fields, V weights) {
    const V factors = sub<uint16_t>(shiftRight<uint16_t, 8>(weights), set<uint16_t>(256));
    return add<uint16_t>(fields, multiply<uint16_t>(shiftRight<uint16_t, 8>(fields), factors));
}
HWY_INLINE V join16(V fields, V weights) {
    const V factors = sub<uint32_t>(shiftRight<uint32_t, 16>(weights), set<uint32_t>(65536));
    return add<uint32_t>(fields, multiply<uint32_t>(shiftRight<uint32_t, 16>(fields), factors));
}

/// The 128-bit blocks with even indices: first those of `a`, then those of `b`.
HWY_INLINE V evenBlocks(V a, V b) {
    return hn::ConcatLowerLower(Tag<uint8_t>(), b, a);
}
HWY_INLINE V oddBlocks(V a, V b) {
    return hn::ConcatUpperUpper(Tag<uint8_t>(), b, a);
}
/// The 32-bit numbers with even indices in each 128-bit block: first those of `a`, then those of `b`.
HWY_INLINE V even32(V a, V b) {
    return bytesOf(hn::ConcatEven(Tag<uint32_t>(), as<uint32_t>(b), as<uint32_t>(a)));
}
HWY_INLINE V odd32(V a, V b) {
    return bytesOf(hn::ConcatOdd(Tag<uint32_t>(), as<uint32_t>(b), as<uint32_t>(a)));
}
/// Narrows the 32-bit numbers in each 128-bit block: first those of `a`, then those of `b`.
HWY_INLINE V narrowTo16(V a, V b) {
    return bytesOf(hn::ConcatEven(Tag<uint16_t>(), as<uint16_t>(b), as<uint16_t>(a)));
}

/// Loads a vector whose bits are moved up by `up`, which is below 8. The lowest bits come from the byte before `data`.
/// `rest` is 8 - `up`.
HWY_INLINE V loadShifted(const uint8_t* data, int up, int rest) {
    return bitOr(bytesOf(hn::ShiftLeftSame(as<uint64_t>(loadu(data)), up)),
                 bytesOf(hn::ShiftRightSame(as<uint64_t>(loadu(data - 1)), rest)));
}
/// Loads 64 bits for each half of each 128-bit block. `at` returns their addresses.
template <class At>
HWY_INLINE V load64(At at) {
    return joinBlocks([&](unsigned block) HWY_ATTR {
        const hn::FixedTag<uint8_t, 8> half;
        return hn::Combine(hn::FixedTag<uint8_t, 16>(), hn::LoadU(half, at(block, 1)), hn::LoadU(half, at(block, 0)));
    });
}

/// Selects bytes by index in each 128-bit block, then shifts each 32-bit number down by its own count. `shifts` has the
/// counts as `encodedShift` returns them: processors without such a shift need a factor to multiply by.
HWY_INLINE V takePacked(V packed, V bytes, V shifts) {
    return shiftRightBy<uint32_t>(lookUp(packed, bytes), shifts);
}
constexpr uint32_t encodedShift(unsigned bits) {
    return bits;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast::any
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
using namespace any;
}
HWY_AFTER_NAMESPACE();
