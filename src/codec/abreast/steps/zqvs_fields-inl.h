// How the fields of a sample become one number, and come apart again.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// Of each half of each sample, and of all of it.
HWY_INLINE V sumHalves(V values) {
    return sizeof(Lane) == 1 ? sum8(values) : sum16(values);
}
HWY_INLINE V sumComponents(V values) {
    const V halves = sumHalves(values);
    if constexpr (sizeof(Lane) == 1) {
        return sum16(halves);
    } else {
        return add<Word>(bitAnd(halves, set<Word>(UINT32_MAX)), shiftRight<Word, kWordBits / 2>(halves));
    }
}

/// The fields of each sample as one. They have nothing above their widths.
HWY_INLINE V joinComponents(V fields, V widths) {
    const V lowerLane = set<HalfWord>(lowOnes(kLaneBits)), lowerPair = set<Word>(lowOnes(kWordBits / 2));
    const V second = shiftRight<HalfWord, kLaneBits>(fields);
    V pairs = bitAnd(fields, lowerLane);
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });  // less 1
        const V factors = add<uint16_t>(bitAnd(lookUp(kFactors, widths), lowerLane), set<uint16_t>(1));
        pairs = add<uint16_t>(pairs, multiply<uint16_t>(second, factors));
    } else {
        pairs = bitOr(pairs, shiftLeftBy<HalfWord>(second, bitAnd(widths, lowerLane)));
    }
    return bitOr(bitAnd(pairs, lowerPair),
                 shiftLeftBy<Word>(shiftRight<Word, kWordBits / 2>(pairs), bitAnd(sumHalves(widths), lowerPair)));
}

/// The same for fields whose widths never change. One without a width may have any value.
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V joinFields(V fields) {
    constexpr unsigned kFirstTwo = kWidths[0] + kWidths[1];
    static constexpr auto kWeights = make<Lane>([](unsigned i) {
        const unsigned c = i % kMaxComponents;
        return c % 2 == 0 ? 1 : kWidths[c] == 0 ? 0 : 1u << kWidths[c - 1];
    });
    static constexpr auto kPairWeights = make<uint16_t>([](unsigned i) {
        return i % 2 == 0 ? 1 : kWidths[2] == 0 ? 0 : 1u << kFirstTwo;
    });
    if constexpr (sizeof(Lane) == 1) {
        return join16(join8(fields, kWeights), kPairWeights);
    } else {
        const V pairs = join16(fields, kWeights), first = bitAnd(pairs, set<uint64_t>(UINT32_MAX));
        return kWidths[2] == 0 ? first : bitOr(first, shiftLeft<uint64_t, kFirstTwo>(shiftRight<uint64_t, 32>(pairs)));
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
