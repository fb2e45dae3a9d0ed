// Faster versions of codec functions for processors with AVX-512 VBMI.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// Sets each lane to all ones if `lane & kMask` equals `kBits`, and to 0 otherwise. `kMask` may only have the lowest
/// four bits. Uses a table, because it takes long to get the result of a comparison back from a mask register.
template <uint8_t kMask, uint8_t kBits>
HWY_INLINE V hasBits(V v) {
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kHasThem = make<uint8_t>([](unsigned i) { return (i & kMask) == kBits ? 0xFF : 0; });
        return lookUp(kHasThem, v);
    } else {
        return any::hasBits<kMask, kBits>(v);
    }
}
HWY_INLINE V onesIfEqual(V a, V b, V otherwise) {
    return selectWhere(whereEqual(a, b), set<Lane>(-1), otherwise);
}
HWY_INLINE V addWhere(LaneSelection selected, V a, V b) {
    return selectWhere(selected, add(a, b), a);
}

HWY_INLINE V bitLength(V v) {
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kLower = make<uint8_t>([](unsigned i) { return std::bit_width(i); });
        const __m512i lengths = _mm512_permutex2var_epi8(V(kLower).raw, v.raw, _mm512_set1_epi8(7));
        return V{_mm512_mask_mov_epi8(lengths, _mm512_movepi8_mask(v.raw), _mm512_set1_epi8(8))};
    } else {
        return any::bitLength(v);
    }
}

HWY_INLINE V evenBlocks(V a, V b) {
    return V{_mm512_shuffle_i64x2(a.raw, b.raw, 0x88)};
}
HWY_INLINE V oddBlocks(V a, V b) {
    return V{_mm512_shuffle_i64x2(a.raw, b.raw, 0xDD)};
}
/// Selects bytes or 32-bit numbers from both vectors. The indices of `b` follow those of `a`.
template <class T = uint32_t>
HWY_INLINE V takeFromBoth(V a, V b, V indices) {
    return V{sizeof(T) == 1 ? _mm512_permutex2var_epi8(a.raw, indices.raw, b.raw)
                            : _mm512_permutex2var_epi32(a.raw, indices.raw, b.raw)};
}
/// Moves the bytes whose bits are set in `mask` to the front, without gaps, and puts zeros behind them.
HWY_INLINE V closeGaps(V bytes, uint64_t mask) {
    return V{_mm512_maskz_compress_epi8(mask, bytes.raw)};
}
/// Replaces the bytes whose bits are set in `mask` by the first bytes of `next`, in the same order.
HWY_INLINE V fillGaps(V bytes, uint64_t mask, V next) {
    return V{_mm512_mask_expand_epi8(bytes.raw, mask, next.raw)};
}
/// Shifts the whole vector up by less than 64 bits. Its lowest bits then come from the end of `before`.
HWY_INLINE V shiftUp(V bytes, V before, V bits) {
    return V{_mm512_shldv_epi64(bytes.raw, _mm512_alignr_epi64(bytes.raw, before.raw, 7), bits.raw)};
}
HWY_INLINE V loadShifted(const uint8_t* data, int up, int /*rest*/) {
    return V{_mm512_shldv_epi64(loadu(data).raw, loadu(data - 8).raw, _mm512_set1_epi64(up))};
}

/// Fills each byte of the result with 8 bits of the 64-bit number in the same place of `bits`. The byte's value in
/// `starts`, modulo 64, tells the first of these bits: 10 selects bits 10 to 17.
HWY_INLINE V bitsAt(V bits, V starts) {
    return V{_mm512_multishift_epi64_epi8(starts.raw, bits.raw)};
}
/// Returns from which bit of a packed sample `bitsAt` must read each byte, so that every lane gets its component.
/// Reading starts `down` bits before the component, which puts the component `down` bits higher in the lane.
HWY_INLINE V startsOf(V widths, V down = zeros()) {
    if constexpr (sizeof(Lane) == 1) {
        V sums = set<uint32_t>(0x01010100);
        asm("" : "+v"(sums.raw));  // Otherwise, compilers replace the multiplication by shifts and additions.
        return sub(multiply<uint32_t>(widths, sums), down);
    } else {
        V ends = add<Word>(widths, shiftLeft<Word, kLaneBits>(widths));
        ends = add<Word>(ends, shiftLeft<Word, 2 * kLaneBits>(ends));
        const V starts = sub(shiftLeft<Word, kLaneBits>(ends), down);
        static constexpr auto kBoth = make<uint8_t>([](unsigned i) { return i % 16 & ~1u; });
        return add<uint8_t>(lookUp(starts, kBoth), set<uint16_t>(8 << 8));
    }
}
/// For each byte of a vector, where its word starts in the 64-bit number from which `bitsAt` reads. With words of 32
/// bits, that is bit 0 or bit 32.
inline constexpr auto kWordStarts = make<uint8_t>([](unsigned i) { return i / sizeof(Word) * kWordBits % 64; });

struct Split {
    HWY_INLINE Split() {}  // NOLINT
    HWY_INLINE explicit Split(V widths)
        : mask(lowLaneBits(widths)), starts(add<uint8_t>(startsOf(widths), kWordStarts)) {}

    HWY_INLINE V operator()(V samples) const { return bitAnd(bitsAt(samples, starts), mask); }

    V mask, starts;
};
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V split(V samples) {
    static constexpr auto kStarts = make<uint8_t>([](unsigned i) {
        const unsigned field = bitsBefore(i / sizeof(Lane) % kMaxComponents, kWidths);
        return (i / sizeof(Word) * kWordBits + field + i % sizeof(Lane) * 8) % 64;
    });
    static constexpr auto kMask = makePerComponent([](unsigned c) { return lowOnes(kWidths[c]); });
    return bitAnd(bitsAt(samples, kStarts), kMask);
}

struct FieldSplit {
    HWY_INLINE FieldSplit() {}  // NOLINT
    HWY_INLINE FieldSplit(V widths, V shifts)
        : mask(bitAndNot(lowLaneBits(shifts), lowLaneBits(add<Lane>(widths, shifts)))),
          bytesAt(startsOf(widths, shifts)) {}

    /// Converts bit `bit` of a vector's word `word` to its position in the 64-bit number from which `bitsAt` reads.
    /// Every byte of the result has this position.
    static constexpr Word startOf(unsigned word, unsigned bit) {
        return static_cast<Word>((bit + word * kWordBits % 64) * 0x0101010101010101);
    }
    HWY_INLINE V operator()(V words, V starts) const {
        return bitAnd(bitsAt(words, add<uint8_t>(bytesAt, starts)), mask);
    }
    HWY_INLINE V operator()(V words) const { return (*this)(words, kWordStarts); }

    template <class Change>
    HWY_INLINE void change(const FieldSplit& other, Change change) {
        change(mask, other.mask);
        change(bytesAt, other.bytesAt);
    }

    V mask;
    V bytesAt;  ///< From which bit of its packed sample to read each byte. Negative numbers wrap around.
};

/// Unlike `any::takePacked`, selects bytes from the whole vector, not only from the same 128-bit block.
HWY_INLINE V takePacked(V packed, V bytes, V shifts) {
    return bitsAt(V{_mm512_permutexvar_epi8(bytes.raw, packed.raw)}, shifts);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
