// Steps that some processors take in a way of their own, as any other takes them. What the file of a processor defines
// hides what has the same name here.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast::any {
namespace {

/// One by less than nothing leaves nothing, or on ARM goes the other way.
template <class T>
HWY_INLINE V shiftLeftByAny(V a, V counts) {
    return shiftLeftBy<T>(a, counts);
}
template <class T>
HWY_INLINE V shiftRightByAny(V a, V counts) {
    return shiftRightBy<T>(a, counts);
}
/// Whether half words can be shifted by different counts at the cost of one step.
inline constexpr bool kShiftsHalfWords = true;

/// Where the bits in `kMask`, which are among the lowest four, are `kBits`.
template <uint8_t kMask, uint8_t kBits>
HWY_INLINE V hasBits(V v) {
    return equal<Lane>(bitAnd(v, set<Lane>(kMask)), set<Lane>(kBits));
}
/// All ones where two are equal.
HWY_INLINE V onesIfEqual(V a, V b, V otherwise) {
    return bitOr(equal<Lane>(a, b), otherwise);
}
/// Adds `b` to some lanes of `a`.
HWY_INLINE V addWhere(Which which, V a, V b) {
    return add(a, keepWhere(which, b));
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

/// Every second byte times its weight, plus the one below, whose weight is 1.
HWY_INLINE V join8(V fields, V weights) {
    const V factors = sub<uint16_t>(shiftRight<uint16_t, 8>(weights), set<uint16_t>(256));
    return add<uint16_t>(fields, multiply<uint16_t>(shiftRight<uint16_t, 8>(fields), factors));
}
/// The same with numbers of 16 bits.
HWY_INLINE V join16(V fields, V weights) {
    const V factors = sub<uint32_t>(shiftRight<uint32_t, 16>(weights), set<uint32_t>(65536));
    return add<uint32_t>(fields, multiply<uint32_t>(shiftRight<uint32_t, 16>(fields), factors));
}

/// The lower halves of each two blocks, first those of `a`, and the upper ones.
HWY_INLINE V evenBlocks(V a, V b) {
    return hn::ConcatLowerLower(Tag<uint8_t>(), b, a);
}
HWY_INLINE V oddBlocks(V a, V b) {
    return hn::ConcatUpperUpper(Tag<uint8_t>(), b, a);
}
/// The lower halves of the 64-bit parts of each block, first those of `a`, and the upper ones.
HWY_INLINE V even32(V a, V b) {
    return bytesOf(hn::ConcatEven(Tag<uint32_t>(), as<uint32_t>(b), as<uint32_t>(a)));
}
HWY_INLINE V odd32(V a, V b) {
    return bytesOf(hn::ConcatOdd(Tag<uint32_t>(), as<uint32_t>(b), as<uint32_t>(a)));
}
/// Numbers of 32 bits in half of their bits, block by block, first those of `a`.
HWY_INLINE V narrowTo16(V a, V b) {
    return bytesOf(hn::ConcatEven(Tag<uint16_t>(), as<uint16_t>(b), as<uint16_t>(a)));
}

/// The bytes there, moved up by less than one, with the end of the one before. `rest` is what is left of a byte.
HWY_INLINE V loadShifted(const uint8_t* data, int up, int rest) {
    return bitOr(bytesOf(hn::ShiftLeftSame(as<uint64_t>(loadu(data)), up)),
                 bytesOf(hn::ShiftRightSame(as<uint64_t>(loadu(data - 1)), rest)));
}
/// 64 bits for each half of each block, from where `at` says.
template <class At>
HWY_INLINE V load64(At at) {
    return joinBlocks([&](unsigned block) HWY_ATTR {
        const hn::FixedTag<uint8_t, 8> half;
        return hn::Combine(hn::FixedTag<uint8_t, 16>(), hn::LoadU(half, at(block, 1)), hn::LoadU(half, at(block, 0)));
    });
}

/// 32 bits from anywhere in each block: `bytes` come first, and then the way down by up to 7 bits.
HWY_INLINE V takePacked(V packed, V bytes, V ways) {
    return shiftRightBy<uint32_t>(lookUp(packed, bytes), ways);
}
constexpr uint32_t wayDown(unsigned bits) {
    return bits;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast::any
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
using namespace any;
}
HWY_AFTER_NAMESPACE();
