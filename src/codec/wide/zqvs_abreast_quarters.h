// The lossy form of RGBA8. Few subblocks take it, so they go one by one, and two quarters share a vector.
#pragma once

#include "codec/wide/zqvs_abreast_quarter_vectors.h"
#include "codec/zqvs_dquad_layout.h"
#include "codec/zqvs_quarter_coder.h"
#include "codec/zqvs_subblock_coder.h"

// Packs four rows of eight RGBA8 pixels into four quarters of 16 bytes and returns a header byte
// that marks those that took the fallback. `writeLossy` sends unsigned formats with such quarters
// to `ShortQuarters`, and the others through the scalar coder. `write` measures the minimum,
// maximum and anchor of each component, turns them into modes, and uses the modes to look up a
// layout for each quarter. `pack` aligns the codes to the end of a quarter. The head is merged
// into its first 8 bytes afterwards, so the codes have to be stored first.
HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

/// The lossy form of unsigned values in quarters of 16 bytes. Those of the upper and of the lower rows go side by side.
class ShortQuarters {
public:
    // A short base of 5 bits, for example, would leave 3 of the 8 bits unstored, which makes the
    // mask 7.
    explicit ShortQuarters(const LossyFormat& format)
        : layouts_(DQuadLayouts(format).at(0)),
          unstoredIfShort_(lowOnes(8 - dquadParams(DQuadFmtId::Bits8, kFamily.firstShortBaseMode).baseBits)),
          droppedBits_(format.lossyFallBackInfo[0]) {}

    static bool serves(const SubblockFormat& format) {
        using enum eZQVTextureFormatComponentType;
        // Signed formats stay out because the steps below compare and clamp bytes as unsigned
        // numbers.
        return format.lossy && format.lossy->quarterBytes == 16 &&
               (format.componentType == Unorm || format.componentType == Uint);
    }

    /// Returns a bit for each quarter that took the fallback.
    HWY_INLINE uint8_t write(const uint8_t* rows, size_t stride, uint8_t* data) const {
        const V zero = _mm256_setzero_si256(), ones = _mm256_cmpeq_epi8(zero, zero), one = _mm256_set1_epi8(1);
        Half halves[2];
        ZQV_UNROLL
        for (unsigned h = 0; h < 2; ++h) {
            // A load takes a row of eight pixels, so the left quarter lies in the lower 128 bits
            // and the right one in the upper.
            halves[h].measure(loadu(rows + 2 * h * stride), loadu(rows + (2 * h + 1) * stride));
        }
        // From here on each quarter has a word: the first and third, then the second and fourth.
        const auto join = [](V a, V b) HWY_ATTR { return _mm256_blend_epi32(a, b, 0b10101010); };
        // Words 0, 1, 4 and 5 are the upper left, lower left, upper right and lower right quarter,
        // the order in which they are stored. The other words repeat them.
        const V minimum = join(halves[0].minimum, halves[1].minimum);
        const V maximum = join(halves[0].maximum, halves[1].maximum);
        const V anchor = join(halves[0].anchor, halves[1].anchor);

        // As `chooseDquadMode` does it.
        const V range = sub(maximum, minimum), isFlat = isZero(range);
        const V isExtreme = _mm256_or_si256(isZero(minimum), _mm256_cmpeq_epi8(minimum, ones));
        // A constant 0 or 255 gets mode 0, another constant 1, and the rest the bit length of the
        // range plus one: a range of 5 gives 4, one of 255 gives 9.
        V mode = _mm256_andnot_si256(_mm256_and_si256(isFlat, isExtreme), add(bitLength(range), one));
        const V lost = _mm256_subs_epu8(
            _mm256_and_si256(minimum, _mm256_set1_epi8(static_cast<char>(unstoredIfShort_))), _mm256_set1_epi8(2));
        // Tests whether the sum needs more bits than the range, for only a new top bit makes the
        // change exceed the range. A range of 62 and a loss of 3 make 65, the change is 127, and a
        // short mode 7 becomes 8. The sum saturates at 255, so mode 9 cannot grow.
        const V change = _mm256_xor_si256(_mm256_adds_epu8(range, lost), range);
        const V staysNarrow = _mm256_cmpeq_epi8(_mm256_max_epu8(change, range), range);
        const V isShort = _mm256_cmpgt_epi8(mode, _mm256_set1_epi8(kFamily.firstShortBaseMode - 1));
        mode = sub(mode, _mm256_andnot_si256(staysNarrow, isShort));

        alignas(32) uint32_t indices[8];
        // Reads the four modes as decimal digits, the first component lowest: modes 4, 3, 2 and 0
        // give 234. This needs modes below 10.
        _mm256_store_si256(reinterpret_cast<V*>(indices),
                           _mm256_madd_epi16(_mm256_maddubs_epi16(mode, _mm256_set1_epi16(10 << 8 | 1)),
                                             _mm256_set1_epi32(100 << 16 | 1)));
        // Entries `h` and `h + 2` belong to the left and right quarter of half `h`, while the
        // plain index is the place in the output.
        const DQuadLayout* const layouts[] = {layouts_ + indices[0], layouts_ + indices[1], layouts_ + indices[4],
                                              layouts_ + indices[5]};
        const V layoutOf[] = {loadHalves(layouts[0], layouts[2]), loadHalves(layouts[1], layouts[3])};

        // The heads: mode codes and sub-codes, then bases and anchors.
        static constexpr auto kMasks = make<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });
        const V shifts = _mm256_unpacklo_epi32(layoutOf[0], layoutOf[1]);  // and then the widths of the codes
        const V hasSubCode = _mm256_cmpgt_epi8(_mm256_set1_epi8(kFamily.modeCodeBias + 1), mode);
        const V isOtherConstant = _mm256_andnot_si256(isZero(_mm256_or_si256(mode, minimum)), one);
        const V modeCode = _mm256_subs_epu8(mode, _mm256_set1_epi8(kFamily.modeCodeBias));
        // Tells apart the modes that share mode code 0: a constant 0 gives 0, a constant 255 gives
        // 1, mode 1 gives 2 and mode 2 gives 3.
        const V subCode = add(mode, isOtherConstant);
        const V baseMask = _mm256_xor_si256(lookUp(kMasks, shifts), ones);
        // A component without codes leaves no sample out, so it stores no anchor.
        const V hasCodes = _mm256_xor_si256(isZero(_mm256_shuffle_epi32(shifts, 0xEE)), ones);
        alignas(32) uint64_t fronts[4], frontMasks[4], backs[4], backMasks[4];
        const auto store = [](uint64_t* words, V low, V high) HWY_ATTR {
            _mm256_store_si256(reinterpret_cast<V*>(words), _mm256_unpacklo_epi32(low, high));
        };
        store(fronts, modeCode, subCode);
        store(frontMasks, _mm256_set1_epi8(7), _mm256_and_si256(hasSubCode, _mm256_set1_epi8(3)));
        store(backs, minimum, anchor);
        store(backMasks, baseMask, _mm256_and_si256(hasCodes, _mm256_set1_epi8(7)));

        V packed[2];
        uint8_t fallbacks = 0;
        ZQV_UNROLL
        for (unsigned h = 0; h < 2; ++h) {
            packed[h] = pack(halves[h], layoutOf[h], *layouts[h], *layouts[h + 2]);
        }
        storeu(data, _mm256_permute2x128_si256(packed[0], packed[1], 0x20));
        storeu(data + 32, _mm256_permute2x128_si256(packed[0], packed[1], 0x31));
        ZQV_UNROLL
        for (unsigned q = 0; q < kRegions; ++q) {
            // Closes the gaps between the fields. Four mode codes take 12 bits; with one sub-code
            // of 2 bits behind them, the bases start at bit 14, and the anchors follow.
            const uint64_t head = _pext_u64(fronts[q], frontMasks[q]) | _pext_u64(backs[q], backMasks[q])
                                                                            << std::popcount(frontMasks[q]);
            uint8_t* const quarter = data + 16 * q;
            const bool isFallback = layouts[q]->isCoarserThanFallback;
            // Codes may reach into these 8 bytes, so the head is merged rather than written over
            // them. A fallback quarter has no head, as its samples start at slot 0.
            storeUnaligned(quarter, loadUnaligned<uint64_t>(quarter) | (isFallback ? 0 : head));
            fallbacks |= isFallback << q;
        }
        return fallbacks;
    }

private:
    static constexpr const DQuadFamily& kFamily = dquadFamily(DQuadFmtId::Bits8);

    static constexpr auto kFirstIndices = make<uint8_t>([](unsigned i) { return i % 16 / 4; });
    static constexpr auto kLastIndices = make<uint8_t>([](unsigned i) { return i % 16 / 4 + 4; });

    /// Two quarters, each in half of a vector. All but the samples are by component, throughout.
    struct Half {
        HWY_INLINE void measure(V upper, V lower) {
            // Samples 0 to 3 are the left two columns of a quarter, upper row first, and 4 to 7
            // the right two.
            first = _mm256_unpacklo_epi64(upper, lower);
            last = _mm256_unpackhi_epi64(upper, lower);
            const auto fold = [](V a, V b, auto step) HWY_ATTR {
                a = step(a, b);
                a = step(a, _mm256_shuffle_epi32(a, 0x4E));
                return step(a, _mm256_shuffle_epi32(a, 0xB1));
            };
            const auto lower8 = [](V a, V b) HWY_ATTR { return _mm256_min_epu8(a, b); };
            minimum = fold(first, last, lower8);
            maximum = fold(first, last, [](V a, V b) HWY_ATTR { return _mm256_max_epu8(a, b); });
            // Larger than any index, so the fold finds the first sample that equals the minimum.
            // There is at least one, so 8 never remains.
            const V none = _mm256_set1_epi8(8);
            anchor = fold(select(_mm256_cmpeq_epi8(first, minimum), kFirstIndices, none),
                          select(_mm256_cmpeq_epi8(last, minimum), kLastIndices, none), lower8);
        }

        V first, last;
        V minimum, maximum, anchor;
    };

    /// The codes behind an empty slot, or what the fallback keeps, up to the end of each quarter.
    HWY_INLINE V pack(const Half& half, V layout, const DQuadLayout& low, const DQuadLayout& high) const {
        static constexpr auto kMasks = make<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });
        static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return i % 16 < 8 ? 128 >> i % 16 : 0; });
        const V zero = _mm256_setzero_si256(), ones = _mm256_cmpeq_epi8(zero, zero), one = _mm256_set1_epi8(1);
        const V baseShift = _mm256_shuffle_epi32(layout, 0x00), stepShift = _mm256_shuffle_epi32(layout, 0xAA);
        V widths = _mm256_shuffle_epi32(layout, 0x55);
        const V base = _mm256_andnot_si256(lookUp(kMasks, baseShift), half.minimum);
        const V belowStep = lookUp(kMasks, stepShift), step = add(belowStep, one);
        // Covers the bits below two steps. It is zero for a step of 1, where nothing is rounded
        // down.
        const V tieMask = _mm256_andnot_si256(isZero(belowStep), add(belowStep, step));
        const V topCode = lookUp(kMasks, widths);
        const V aboveLowest = select(isZero(base), step, base);
        const V factors = lookUp(kFactors, stepShift), lowBytes = _mm256_set1_epi16(0xFF);
        const V evenFactors = _mm256_and_si256(factors, lowBytes), oddFactors = _mm256_srli_epi16(factors, 8);
        const auto codeOf = [&](V samples) HWY_ATTR {
            const V above = sub(samples, base);
            // Takes one off the code if the distance is an odd number of steps: with a step of 4,
            // a distance of 4 gives 0, 5 gives 1 and 12 gives 2. Above a base of zero, a sample of
            // exactly one step keeps code 1.
            const V roundsDown = _mm256_andnot_si256(_mm256_cmpeq_epi8(samples, aboveLowest),
                                                     _mm256_cmpeq_epi8(_mm256_and_si256(above, tieMask), step));
            // AVX2 cannot shift single bytes, so it multiplies: to shift 13 by 2, 13 * 32 = 416,
            // and 416 >> 7 = 3. Odd bytes get their result in the upper half of a word, and
            // `select` discards the rest.
            const V even = _mm256_srli_epi16(_mm256_mullo_epi16(_mm256_and_si256(above, lowBytes), evenFactors), 7);
            const V odd = _mm256_slli_epi16(_mm256_mullo_epi16(_mm256_srli_epi16(above, 8), oddFactors), 1);
            const V code = add(select(lowBytes, even, odd), roundsDown);
            // A sample of 255 takes the top code whatever its distance, and larger codes are
            // clamped to the width.
            return select(_mm256_cmpeq_epi8(samples, ones), topCode, _mm256_min_epu8(code, topCode));
        };
        const V codes[] = {codeOf(half.first), codeOf(half.last)};
        // Samples before the anchor move up one slot and overwrite it; later ones stay. With
        // anchor 2, slots 1 and 2 get samples 0 and 1. Slot 0 is left zero, for each component on
        // its own.
        V first = select(_mm256_cmpgt_epi8(kFirstIndices, half.anchor), codes[0], _mm256_slli_si256(codes[0], 4));
        // Sample 3 crosses over into slot 4 if the anchor is 4 or later.
        V last =
            select(_mm256_cmpgt_epi8(kLastIndices, half.anchor), codes[1], _mm256_alignr_epi8(codes[1], codes[0], 12));
        unsigned slotBits[] = {low.slotBits, high.slotBits};
        if (low.isCoarserThanFallback | high.isCoarserThanFallback) [[unlikely]] {
            const unsigned kept = 8 - droppedBits_;
            const V isFallback =
                _mm256_set_m128i(_mm_set1_epi8(-high.isCoarserThanFallback), _mm_set1_epi8(-low.isCoarserThanFallback));
            const V keptMask = _mm256_set1_epi8(static_cast<char>(lowOnes(kept)));
            const __m128i dropped = _mm_cvtsi32_si128(static_cast<int>(droppedBits_));
            // The shift works on words of 16 bits, so the mask removes what comes in from the
            // neighbouring byte. No sample is left out here: with 4 bits dropped, eight samples of
            // 16 bits fill the quarter.
            first = select(isFallback, _mm256_and_si256(_mm256_srl_epi16(half.first, dropped), keptMask), first);
            last = select(isFallback, _mm256_and_si256(_mm256_srl_epi16(half.last, dropped), keptMask), last);
            widths = select(isFallback, _mm256_set1_epi8(static_cast<char>(kept)), widths);
            slotBits[0] = low.isCoarserThanFallback ? 4 * kept : slotBits[0];
            slotBits[1] = high.isCoarserThanFallback ? 4 * kept : slotBits[1];
        }

        const V bits = _mm256_set_m128i(_mm_set1_epi64x(slotBits[1]), _mm_set1_epi64x(slotBits[0]));
        const V gap = _mm256_sub_epi64(_mm256_set1_epi64x(32), bits);
        const auto pairsOf = [&](V fields) HWY_ATTR {
            const V samples = joinComponents(fields, widths);
            // Pushes the even sample against the odd one, then moves both down. With 20 bits the
            // gap is 12, and the second sample ends up at bit 20 instead of 32.
            return _mm256_srlv_epi64(_mm256_sllv_epi32(samples, gap), gap);
        };
        // Samples to halves of a quarter, and those up to its end.
        const V a = pairsOf(first), b = pairsOf(last), twice = _mm256_add_epi64(bits, bits);
        // Four samples have to fit 64 bits, so a slot may have at most 16.
        const V fours =
            _mm256_or_si256(_mm256_unpacklo_epi64(a, b), _mm256_sllv_epi64(_mm256_unpackhi_epi64(a, b), twice));
        static constexpr auto kEnds = make<uint64_t>([](unsigned lane) { return lane % 2 == 0 ? 128 : 64; });
        static constexpr auto kIsFirst = make<uint64_t>([](unsigned lane) { return lane % 2 == 0 ? ~0ull : 0; });
        const V fourBits = _mm256_add_epi64(twice, twice), allBits = _mm256_add_epi64(fourBits, fourBits);
        // The last four samples end at bit 128 and the first four right below them. With slots of
        // 12 bits, the first four start at bit 32, and 16 of their 48 bits belong in the upper
        // word.
        const V moved = _mm256_sllv_epi64(
            fours, _mm256_sub_epi64(kEnds, _mm256_add_epi64(fourBits, _mm256_and_si256(fourBits, kIsFirst))));
        const V upper = _mm256_slli_si256(fours, 8), word = _mm256_set1_epi64x(64);
        // Brings in the part of the first four that belongs in the upper word. One of the two
        // counts is negative unless both are zero, and such a shift yields zero.
        return _mm256_or_si256(moved, _mm256_or_si256(_mm256_sllv_epi64(upper, _mm256_sub_epi64(word, allBits)),
                                                      _mm256_srlv_epi64(upper, _mm256_sub_epi64(allBits, word))));
    }

    const DQuadLayout* layouts_;
    unsigned unstoredIfShort_;  ///< The low bits of a minimum
    // Taken from the bottom of each component in the fallback, which keeps the upper `8 -
    // droppedBits_`.
    unsigned droppedBits_;
};

/// Writes the whole footprint.
HWY_NOINLINE uint8_t writeLossy(const SubblockFormat& format, const uint8_t* rows, size_t stride, uint8_t* data) {
    if (ShortQuarters::serves(format)) {
        return kLossyHeader | ShortQuarters(*format.lossy).write(rows, stride, data);
    }
    SubblockQuarters quarters;
    for (unsigned k = 0; k < kSubblockSamples; ++k) {
        const Position position = positionOfSample(k);
        const uint8_t* pixel = rows + position.y * stride + position.x * 4;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(quarters[k / kRegionSamples][k % kRegionSamples].data()),
                         _mm_cvtepu8_epi32(_mm_loadu_si32(pixel)));
    }
    return kLossyHeader |
           compressLossyCompressedSubblockDQuad(*format.lossy, format.componentType, quarters, kFullCoverage, data);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
