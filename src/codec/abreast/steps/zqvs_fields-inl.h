// Joins the components of a sample to one number without gaps, and splits such numbers again.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// For each sample, returns the sum of its first two components, and that of its last two.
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

/// Joins the components of each sample without gaps, the first one lowest. A component must be 0 above its width.
HWY_INLINE V joinComponents(V fields, V widths) {
    const V lowerLane = set<HalfWord>(lowOnes(kLaneBits)), lowerPair = set<Word>(lowOnes(kWordBits / 2));
    const V second = shiftRight<HalfWord, kLaneBits>(fields);
    V pairs = bitAnd(fields, lowerLane);
    if constexpr (sizeof(Lane) == 1) {
        // Powers of 2, stored minus 1 so that even 2^8 fits a byte. Components here have at most 8 bits.
        static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });
        const V factors = add<uint16_t>(bitAnd(lookUp(kFactors, widths), lowerLane), set<uint16_t>(1));
        pairs = add<uint16_t>(pairs, multiply<uint16_t>(second, factors));
    } else {
        pairs = bitOr(pairs, shiftLeftBy<HalfWord>(second, bitAnd(widths, lowerLane)));
    }
    return bitOr(bitAnd(pairs, lowerPair),
                 shiftLeftBy<Word>(shiftRight<Word, kWordBits / 2>(pairs), bitAnd(sumHalves(widths), lowerPair)));
}

/// Joins the lanes of each sample: lane 0 + lane 1 * `kSecond` + (lane 2 + lane 3 * `kFourth`) * `kThird`.
template <uint64_t kSecond, uint64_t kThird, uint64_t kFourth>
HWY_INLINE V joinLanes(V lanes) {
    constexpr uint64_t kFactors = 1 | kSecond << kLaneBits | uint64_t{1} << 2 * kLaneBits | kFourth << 3 * kLaneBits;
    if constexpr (sizeof(Lane) == 1) {
        return join16(join8(lanes, set<Word>(kFactors)), set<Word>(kThird << 16 | 1));
    } else {
        const V pairs = join16(lanes, set<Word>(kFactors));
        const V upper = multiply<uint32_t>(shiftRight<Word, 32>(pairs), set<Word>(kThird));
        return add<Word>(bitAnd(pairs, set<Word>(UINT32_MAX)), upper);
    }
}
/// Joins the components of each sample without gaps, the first one lowest. Components of width 0 may have any value.
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V joinFields(V fields) {
    constexpr auto factorOf = [](unsigned c, unsigned bits) { return kWidths[c] == 0 ? 0 : 1u << bits; };
    return joinLanes<factorOf(1, kWidths[0]), factorOf(2, kWidths[0] + kWidths[1]), factorOf(3, kWidths[2])>(fields);
}

}  // namespace
namespace any {
namespace {

// AVX-512 has its own `Split` and `FieldSplit`, since it can select any bits with one instruction.

/// `scale(v, scaleFor(n))` is v << n. 16-bit numbers are multiplied, as few processors shift each by its own count.
HWY_INLINE V scaleFor(V counts) {
    if constexpr (sizeof(HalfWord) == 4) {
        return counts;
    }
    static constexpr auto kPowers = make<uint8_t>([](unsigned i) { return i % 16 < 8 ? 1u << i % 16 : 0; });
    const V both = bitOr(counts, shiftLeft<uint16_t, 8>(counts));
    return lookUp(kPowers, bitXor(both, set<uint16_t>(0x800)));
}
HWY_INLINE V scale(V pairs, V by) {
    if constexpr (sizeof(HalfWord) == 4) {
        return shiftLeftBy<HalfWord>(pairs, by);
    }
    return multiply<HalfWord>(pairs, by);
}

/// Splits each sample into its components, which are stored without gaps from its lowest bit up.
struct Split {
    HWY_INLINE Split() {}  // NOLINT
    HWY_INLINE explicit Split(V widths) : mask(lowLaneBits(widths)) {
        const V lowerHalf = set<Word>(lowOnes(kWordBits / 2)), lowerLane = set<HalfWord>(lowOnes(kLaneBits));
        thirdUp = sub<Word>(set<Word>(kWordBits / 2), bitAnd(sumHalves(widths), lowerHalf));
        if constexpr (sizeof(Lane) == 1) {
            static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return (1u << 8 >> i % 16) - 1; });
            secondScale = add<HalfWord>(bitAnd(lookUp(kFactors, widths), lowerLane), set<HalfWord>(1));
        } else {
            secondScale = sub<HalfWord>(set<HalfWord>(kLaneBits), bitAnd(widths, lowerLane));
        }
    }

    HWY_INLINE V operator()(V samples) const {
        const V pairs = oddEven<HalfWord>(shiftLeftBy<Word>(samples, thirdUp), samples);
        return bitAnd(oddEven<Lane>(scale(pairs, secondScale), pairs), mask);
    }

    V thirdUp, secondScale, mask;
};
/// Splits each sample into its components, which have constant widths and no gaps between them.
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V split(V samples) {
    static constexpr auto kScale = make<HalfWord>([](unsigned i) {
        const unsigned up = kLaneBits - kWidths[i % 2 * 2];
        return sizeof(HalfWord) == 4 ? up : 1u << up;
    });
    static constexpr auto kMask = makePerComponent([](unsigned c) { return lowOnes(kWidths[c]); });
    const V pairs = oddEven<HalfWord>(shiftLeft<Word, kWordBits / 2 - kWidths[0] - kWidths[1]>(samples), samples);
    return bitAnd(oddEven<Lane>(scale(pairs, kScale), pairs), kMask);
}

/// Splits samples into their components, like `Split`. But here, a sample can start at any bit of its word, and each
/// component is moved up in its lane by its count in `shifts`.
struct FieldSplit {
    HWY_INLINE FieldSplit() {}  // NOLINT
    HWY_INLINE FieldSplit(V widths, V shifts)
        : mask(bitAndNot(lowLaneBits(shifts), lowLaneBits(add<Lane>(widths, shifts)))), thirdUp(Split(widths).thirdUp) {
        const V lowerLane = set<HalfWord>(lowOnes(kLaneBits)), second = shiftRight<HalfWord, kLaneBits>(shifts);
        firstScale = scaleFor(bitAnd(shifts, lowerLane));
        secondScale =
            scaleFor(add<HalfWord>(second, sub<HalfWord>(set<HalfWord>(kLaneBits), bitAnd(widths, lowerLane))));
    }

    static constexpr Word startOf(unsigned /*word*/, unsigned bit) { return bit; }
    HWY_INLINE V operator()(V words, V starts) const { return (*this)(shiftRightBy<Word>(words, starts)); }
    HWY_INLINE V operator()(V words) const {
        const V pairs = oddEven<HalfWord>(shiftLeftBy<Word>(words, thirdUp), words);
        return bitAnd(oddEven<Lane>(scale(pairs, secondScale), scale(pairs, firstScale)), mask);
    }

    template <class Change>
    HWY_INLINE void change(const FieldSplit& other, Change change) {
        change(mask, other.mask);
        change(thirdUp, other.thirdUp);
        change(firstScale, other.firstScale);
        change(secondScale, other.secondScale);
    }

    V mask;
    V thirdUp;
    V firstScale, secondScale;
};

}  // namespace
}  // namespace any
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
