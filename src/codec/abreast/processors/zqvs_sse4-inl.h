// Codec functions for processors with SSE4 but no AVX2. They multiply instead of shifting lanes by different counts.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// Gives 0 for 32-bit lanes with counts from 32 on. Highway's own shift gets these wrong with SSE4.
template <class T>
HWY_INLINE V shiftLeftByAny(V a, V counts) {
    const V shifted = shiftLeftBy<T>(a, counts);
    return sizeof(T) != 4 ? shifted : bitAnd(shifted, greater<int32_t>(set<int32_t>(32), counts));
}
template <class T>
HWY_INLINE V shiftRightByAny(V a, V counts) {
    const V shifted = shiftRightBy<T>(a, counts);
    return sizeof(T) != 4 ? shifted : bitAndNot(shiftRight<int32_t, 31>(counts), shifted);
}

/// Selects bytes of `packed` by the indices `bytes`, then shifts each 32-bit number down by its own count of up to 7,
/// and keeps the lowest 25 bits. SSE4 can only shift all numbers by the same count. So this first multiplies each by
/// its `encodedShift`, which shifts it up by 7 minus its count, and then shifts all down by 7.
HWY_INLINE V takePacked(V packed, V bytes, V shifts) {
    return shiftRight<uint32_t, 7>(multiply<uint32_t>(lookUp(packed, bytes), shifts));
}
constexpr uint32_t encodedShift(unsigned bits) {
    return 128u >> bits;
}

/// Indices for `lookUp` that move bytes 8 to 15 down by n places, and clear all other bytes. They start at offset n.
inline constexpr auto kMoves = [] {
    std::array<uint8_t, 8 + 16> indices{};
    for (unsigned i = 0; i < indices.size(); ++i) {
        indices[i] = i >= 8 && i < 16 ? i : 0x80;
    }
    return indices;
}();

/// Joins and writes eight samples of up to 16 bits for each subblock.
template <class Places>
HWY_INLINE void putShort(const V* samples, V bits, const Places& places) {
    PerWord moves;
    moves = subtractSaturated(set<uint32_t>(8), shiftRight<uint32_t, 1>(bits));
    const V factors = shiftLeftBy<uint32_t>(set<uint32_t>(1), bits);
    // Half of each factor's square, as the square of 2^16 doesn't fit 32 bits.
    const V halfSquares = multiply<uint32_t>(factors, shiftRight<uint32_t, 1>(factors));
    V twos[kRegionSamples / 2];
    ZQV_UNROLL
    for (unsigned k = 0; k < kRegionSamples / 2; ++k) {
        twos[k] = add<uint32_t>(samples[2 * k], multiply<uint32_t>(samples[2 * k + 1], factors));
    }
    const V isOdd = equal<int32_t>(bitAnd(bits, set<uint32_t>(1)), set<uint32_t>(1));
    const auto odd = [](V v) HWY_ATTR { return shiftRight<uint64_t, 32>(v); };
    const auto even = [](V v) HWY_ATTR { return bitAnd(v, set<uint64_t>(0xFFFFFFFF)); };
    const auto joinPair = [](V first, V second, V factor) HWY_ATTR {
        const V half = bytesOf(hn::MulEven(as<uint32_t>(second), as<uint32_t>(factor)));
        return add<uint64_t>(add<uint64_t>(half, half), first);
    };
    const auto putTwo = [&](unsigned i, V low, V high, V movesFour) HWY_ATTR {
        high = select(movesFour, shiftLeft<uint64_t, 4>(high), high);
        const V pairs[] = {interleaveLower<uint64_t>(low, high), interleaveUpper<uint64_t>(low, high)};
        ZQV_UNROLL
        for (unsigned k = 0; k < 2; ++k) {
            const V moved = lookUp(pairs[k], loadu(&kMoves[moves.of[i + 2 * k]]));
            places.put(i + 2 * k, 0,
                       bitOr(bytesOf(hn::ZeroExtendVector(Tag<uint8_t>(), hn::LowerHalf(pairs[k]))), moved));
        }
    };
    putTwo(0, joinPair(even(twos[0]), twos[1], halfSquares), joinPair(even(twos[2]), twos[3], halfSquares),
           bytesOf(hn::DupEven(as<uint32_t>(isOdd))));
    const V oddSquares = odd(halfSquares);
    putTwo(1, joinPair(odd(twos[0]), odd(twos[1]), oddSquares), joinPair(odd(twos[2]), odd(twos[3]), oddSquares),
           bytesOf(hn::DupOdd(as<uint32_t>(isOdd))));
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
