// The lossy form of classes with eight-bit lanes and unsigned numbers. The quarters of a subblock are coded together:
// each has the same quarter of a vector as its region.
#pragma once

#include "codec/wide/zqvs_wide_reader.h"
#include "codec/zqvs_dquad_layout.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// Where the bytes of a stored subblock belong if its quarters have a given size.
struct QuarterBytes {
    constexpr explicit QuarterBytes(unsigned size)
        : quarter(makeTable<uint8_t, 2 * kWideBytes>([=](unsigned i) { return i / size % 4 * kWideQuarterBytes; })),
          index(makeTable<uint8_t, 2 * kWideBytes>([=](unsigned i) { return i % size; })),
          firstWords(makeTable<uint8_t>([=](unsigned i) { return i / kWideQuarterBytes * size + i % 8; })) {}

    static const QuarterBytes& ofSize(size_t size) {
        static constexpr auto kBySize = []<size_t... kSize>(std::index_sequence<kSize...>) {
            return std::array{QuarterBytes(kSize + 1)...};
        }(std::make_index_sequence<24>());
        return kBySize[size - 1];
    }

    Table<uint8_t, 2 * kWideBytes> quarter;  ///< Its first byte in a vector
    Table<uint8_t, 2 * kWideBytes> index;    ///< In the quarter
    Table<uint8_t> firstWords;               ///< The other way, for the first eight bytes of each quarter, twice
};

template <CodecClass kClass>
class WideQuarters {
public:
    explicit WideQuarters(const LossyFormat& format)
        : size_(format.quarterBytes),
          droppedBits_(format.lossyFallBackInfo[0]),
          shortBaseBits_(dquadParams(DQuadFmtId::Bits8, kFamily.firstShortBaseMode).baseBits + format.extraBits[0]),
          bytes_(QuarterBytes::ofSize(size_)),
          layouts_(DQuadLayout::tableOf(format)) {}

    /// Writes the whole footprint. Returns a bit for each quarter that took the fallback.
    HWY_INLINE uint8_t compress(const WideSubblock<uint8_t>& samples, uint8_t* data) const {
        const auto minimum = foldRegions(samples, [](auto a, auto b) HWY_ATTR { return hn::Min(a, b); });
        const auto maximum = foldRegions(samples, [](auto a, auto b) HWY_ATTR { return hn::Max(a, b); });
        const Wide<uint8_t> mode = chooseModes(minimum, maximum);
        const Layouts layout(layouts_, mode);
        const Wide<uint8_t> anchor = firstIndexOf(minimum, samples);
        const WideSubblock<uint8_t> codes = withoutAnchors(quantise(samples, minimum, layout), anchor);

        // The fallback is eight fields from the quarter's start on. The seven slots end where the quarter ends, as if
        // an empty one came first.
        const auto isFallback = asBytes(layout.isCoarserThanFallback);
        const Wide<uint8_t> keptBits = hn::IfThenElseZero(isPresent(), splat<uint8_t>(8 - droppedBits_));
        const Wide<uint8_t> keptMask = lowLaneBits(keptBits);
        WideSubblock<uint8_t> fields;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint8_t>; ++i) {
            const Wide<uint8_t> kept = shiftRight(samples[i], splat<uint8_t>(droppedBits_)) & keptMask;
            fields[i] = hn::IfThenElse(isFallback, kept, codes[i]);
        }
        const auto sampleBits = hn::IfThenElse(layout.isCoarserThanFallback, fallbackBits(), layout.slotBits);
        const auto gap = hn::IfThenZeroElse(layout.isCoarserThanFallback, splat<uint32_t>(size_) - sampleBits);
        const JoinedRegions regions(fields, hn::IfThenElse(isFallback, keptBits, layout.codeBits), sampleBits);
        const Wide<uint8_t> head = hn::IfThenZeroElse(isFallback, as<uint8_t>(headOf(mode, minimum, anchor, layout)));
        writeQuarters(regions, sampleBits, gap, head, data);
        return static_cast<uint8_t>(_pext_u32(layout.isCoarserThanFallback.raw, 0x1111));
    }

    HWY_INLINE WideSubblock<uint8_t> decompress(uint8_t header, const uint8_t* data) const {
        const StoredBytes<kInfo.rawBytes> bytes(data, kRegions * size_);
        const Heads heads(as<uint64_t>(bytes.at(load(bytes_.firstWords))), layouts_);
        const Layouts& layout = heads.layout;
        const auto fallbackWords = lanes<uint32_t>(_pdep_u32(header & ~kLossyHeader, 0x1111) * 0xF);
        const auto isFallback = asBytes(fallbackWords);

        // Taken from so much further down, a field is already in its place.
        const Wide<uint8_t> keptBits = splat<uint8_t>(8 - droppedBits_), dropped = splat<uint8_t>(droppedBits_);
        const Wide<uint8_t> widths = hn::IfThenElse(isFallback, keptBits, layout.codeBits);
        const Wide<uint8_t> shift = hn::IfThenElse(isFallback, dropped, layout.stepShift);
        const Wide<uint8_t> mask = hn::AndNot(lowLaneBits(shift), lowLaneBits(widths + shift));
        const Wide<uint8_t> fieldsAt = Widths(widths).starts() - shift;
        const auto sampleBits = hn::IfThenElse(fallbackWords, fallbackBits(), layout.slotBits);
        const auto gap = hn::IfThenZeroElse(fallbackWords, splat<uint32_t>(size_) - sampleBits);
        const auto start = hn::ShiftLeft<3>(load(kRegionOfWord) * splat<uint32_t>(size_) + gap);
        const auto regions = sampleBits | hn::ShiftLeft<16>(start);
        const WideSubblock<uint8_t> fields{bytes.takeFields(regions, fieldsAt, 0) & mask,
                                           bytes.takeFields(regions, fieldsAt, 1) & mask};

        const WideSubblock<uint8_t> samples = rebuild(heads, withAnchors(fields, heads.anchor));
        if (fallbackWords.raw == 0) {
            return samples;
        }
        return {hn::IfThenElse(isFallback, middleOf(fields[0]), samples[0]),
                hn::IfThenElse(isFallback, middleOf(fields[1]), samples[1])};
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr const DQuadFamily& kFamily = dquadFamily(DQuadFmtId::Bits8);

    /// By component, throughout each quarter.
    struct Layouts {
        Layouts() = default;
        HWY_INLINE Layouts(const DQuadLayout* table, Wide<uint8_t> modes) {
            static_assert(kMaxTabledModes == 10);
            const auto pairs = weigh(modes, as<uint8_t>(splat<uint16_t>(1 | 10 << 8)));
            alignas(kWideBytes) uint32_t indices[kRegions][kRegions];
            hn::Store(weigh(pairs, as<uint16_t>(splat<uint32_t>(1 | 100 << 16))), kWide<uint32_t>, indices[0]);
            const auto loadPart = [&](size_t offset) HWY_ATTR {
                return as<uint32_t>(loadQuarters(
                    [&](unsigned i) { return reinterpret_cast<const uint8_t*>(table + indices[i][0]) + offset; }));
            };
            const auto first = loadPart(0), second = loadPart(kWideQuarterBytes);
            baseShift = as<uint8_t>(hn::Broadcast<offsetof(DQuadLayout, baseShift) / 4>(first));
            codeBits = as<uint8_t>(hn::Broadcast<offsetof(DQuadLayout, codeBits) / 4>(first));
            stepShift = as<uint8_t>(hn::Broadcast<offsetof(DQuadLayout, stepShift) / 4>(first));
            rangeBits = as<uint8_t>(hn::Broadcast<offsetof(DQuadLayout, rangeBits) / 4>(first));
            static_assert(offsetof(DQuadLayout, slotBits) == 24 && offsetof(DQuadLayout, isCoarserThanFallback) == 27);
            const auto rest = hn::Broadcast<2>(second);
            slotBits = rest & splat<uint32_t>(0xFF);
            isCoarserThanFallback = hn::TestBit(rest, splat<uint32_t>(1 << 24));
        }

        Wide<uint8_t> baseShift, codeBits, stepShift, rangeBits;
        Wide<uint32_t> slotBits;
        WideMask<uint32_t> isCoarserThanFallback;
    };

    static constexpr auto kRegionOfWord = makeTable<uint32_t>([](unsigned i) { return i / kRegions; });

    static HWY_INLINE WideMask<uint8_t> isPresent() {
        return lanes<uint8_t>(lowOnes(kInfo.componentCount) * uint64_t{0x1111111111111111});
    }
    static HWY_INLINE WideMask<uint8_t> asBytes(WideMask<uint32_t> mask) {
        return hn::MaskFromVec(as<uint8_t>(hn::VecFromMask(kWide<uint32_t>, mask)));
    }
    /// What quarters hold before their slots. `words` has the first word of each, twice.
    struct Heads {
        HWY_INLINE Heads(Wide<uint64_t> words, const DQuadLayout* layouts) {
            constexpr unsigned kSubCodesAt = kInfo.componentCount * kFamily.modeCodeBits;
            static constexpr auto kModeCodesAt =
                makePerComponent<uint8_t>([](unsigned c) { return c * kFamily.modeCodeBits; });
            static constexpr auto kModesOfSubCodes =
                makeTable<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).mode; });
            const Wide<uint8_t> modeCode =
                bitsAt(load(kModeCodesAt), words) & splat<uint8_t>(lowOnes(kFamily.modeCodeBits));
            const auto hasSubCode = hn::And(isPresent(), isZero(modeCode));
            const Widths subCodeBits(hn::IfThenElseZero(hasSubCode, splat<uint8_t>(kModeSubCodeBits)));
            const Wide<uint8_t> subCode =
                hn::IfThenElseZero(hasSubCode, bitsAt(subCodeBits.starts() + splat<uint8_t>(kSubCodesAt), words) &
                                                   splat<uint8_t>(lowOnes(kModeSubCodeBits)));
            const Wide<uint8_t> higherMode =
                hn::IfThenElseZero(isPresent(), modeCode + splat<uint8_t>(kFamily.modeCodeBias));
            layout = Layouts(layouts, hn::IfThenElse(hasSubCode, lookUp(load(kModesOfSubCodes), subCode), higherMode));

            const Widths baseBits(hn::IfThenElseZero(isPresent(), splat<uint8_t>(8) - layout.baseShift));
            const Wide<uint8_t> basesAt = repeatLowBytes(subCodeBits.total()) + splat<uint8_t>(kSubCodesAt);
            const Wide<uint8_t> stored = bitsAt(basesAt + baseBits.starts() - layout.baseShift, words);
            const auto isAllOnes = subCode == splat<uint8_t>(1);
            base = hn::IfThenElse(isAllOnes, splat<uint8_t>(0xFF), hn::AndNot(lowLaneBits(layout.baseShift), stored));

            const auto hasCodes = isNotZero(layout.codeBits);
            const Widths anchorBits(hn::IfThenElseZero(hasCodes, splat<uint8_t>(kAnchorIndexBits)));
            const Wide<uint8_t> anchorsAt = basesAt + repeatLowBytes(baseBits.total()) + anchorBits.starts();
            anchor = hn::IfThenElse(hasCodes, bitsAt(anchorsAt, words) & splat<uint8_t>(lowOnes(kAnchorIndexBits)),
                                    splat<uint8_t>(kRegionSamples));
        }

        Wide<uint8_t> base;
        Wide<uint8_t> anchor;  ///< Beyond the quarter for a component without codes
        Layouts layout;
    };

    /// Opens the anchors' places again.
    static HWY_INLINE WideSubblock<uint8_t> withAnchors(const WideSubblock<uint8_t>& codes, Wide<uint8_t> anchor) {
        const Wide<uint8_t> next[] = {hn::CombineShiftRightBytes<4>(kWide<uint8_t>, codes[1], codes[0]),
                                      hn::ShiftRightBytes<4>(kWide<uint8_t>, codes[1])};
        return {hn::IfThenElse(anchor > load(kSampleIndex), next[0], codes[0]),
                hn::IfThenElse(anchor > load(kSampleIndex, 1), next[1], codes[1])};
    }

    /// A code, here times its step, stands for the middle of that step, but 0 and the maximum come back exactly.
    static HWY_INLINE WideSubblock<uint8_t> rebuild(const Heads& heads, const WideSubblock<uint8_t>& codes) {
        const Layouts& layout = heads.layout;
        const Wide<uint8_t> base = heads.base, headroom = hn::Not(base), belowStep = lowLaneBits(layout.stepShift);
        const Wide<uint8_t> topCode = hn::AndNot(belowStep, lowLaneBits(layout.codeBits + layout.stepShift));
        const auto hasCodes = isNotZero(layout.codeBits);
        const Wide<uint8_t> halfStep = hn::IfThenElseZero(hasCodes, topBitOf(belowStep));
        const Wide<uint8_t> halfBaseStep = topBitOf(lowLaneBits(layout.baseShift));
        const Wide<uint8_t> aboveBaseAtAnchor = hn::IfThenElseZero(isNotZero(base), hn::Min(halfStep, halfBaseStep));
        const auto reachesMaximum = hn::AndNot(headroom > lowLaneBits(layout.rangeBits), hasCodes);
        WideSubblock<uint8_t> samples;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint8_t>; ++i) {
            Wide<uint8_t> aboveBase =
                hn::IfThenElseZero(isNotZero(codes[i] | base), hn::Min(codes[i] + halfStep, headroom));
            aboveBase = hn::IfThenElse(hn::And(reachesMaximum, codes[i] == topCode), headroom, aboveBase);
            samples[i] = base + hn::IfThenElse(heads.anchor == load(kSampleIndex, i), aboveBaseAtAnchor, aboveBase);
        }
        return samples;
    }

    /// A fallback's field stands for the middle of the dropped range, one less if it is odd. 0 and the maximum come
    /// back exactly.
    HWY_INLINE Wide<uint8_t> middleOf(Wide<uint8_t> kept) const {
        const Wide<uint8_t> half = splat<uint8_t>(1u << droppedBits_ >> 1);
        const auto isOdd = hn::TestBit(kept, splat<uint8_t>(1u << droppedBits_));
        const Wide<uint8_t> middle = kept + half - hn::IfThenElseZero(isOdd, splat<uint8_t>(1));
        const auto isHighest = kept == hn::Not(splat<uint8_t>(lowOnes(droppedBits_)));
        return hn::IfThenElseZero(isNotZero(kept), hn::IfThenElse(isHighest, splat<uint8_t>(0xFF), middle));
    }

    HWY_INLINE Wide<uint32_t> fallbackBits() const {
        return splat<uint32_t>(kInfo.componentCount * (8 - droppedBits_));
    }

    /// The bits above the result's own are the next byte's.
    static HWY_INLINE Wide<uint8_t> shiftRight(Wide<uint8_t> bytes, Wide<uint8_t> counts) {
        static constexpr auto kStarts = makeTable<uint8_t>([](unsigned i) { return i % 8 * 8; });
        return bitsAt(load(kStarts) + counts, as<uint64_t>(bytes));
    }

    template <class Fold>
    static HWY_INLINE Wide<uint8_t> foldRegions(const WideSubblock<uint8_t>& samples, Fold fold) {
        const Wide<uint8_t> all = fold(samples[0], samples[1]);
        const Wide<uint8_t> halves = fold(all, as<uint8_t>(hn::Shuffle1032(as<uint32_t>(all))));
        return fold(halves, as<uint8_t>(hn::Shuffle2301(as<uint32_t>(halves))));
    }

    /// The number in its region of each byte's sample.
    static constexpr auto kSampleIndex = makeTable<uint8_t, 2 * kWideBytes>(
        [](unsigned i) { return sampleAt<uint8_t>(i / kMaxComponents) % kRegionSamples; });

    static HWY_INLINE Wide<uint8_t> firstIndexOf(Wide<uint8_t> value, const WideSubblock<uint8_t>& samples) {
        WideSubblock<uint8_t> found;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint8_t>; ++i) {
            found[i] = hn::IfThenElse(samples[i] == value, load(kSampleIndex, i), splat<uint8_t>(kRegionSamples));
        }
        return foldRegions(found, [](auto a, auto b) HWY_ATTR { return hn::Min(a, b); });
    }

    /// As `chooseDquadMode` does it for this family.
    HWY_INLINE Wide<uint8_t> chooseModes(Wide<uint8_t> minimum, Wide<uint8_t> maximum) const {
        constexpr unsigned kTolerance = 2;
        const auto one = splat<uint8_t>(1), highest = splat<uint8_t>(0xFF);
        const Wide<uint8_t> range = maximum - minimum, length = bitLength(range);
        const auto isConstant = hn::And(isZero(range), hn::Or(isZero(minimum), minimum == highest));
        const Wide<uint8_t> mode = hn::IfThenZeroElse(isConstant, length + one);
        const Wide<uint8_t> lost =
            hn::SaturatedSub(minimum & splat<uint8_t>(lowOnes(8 - shortBaseBits_)), splat<uint8_t>(kTolerance));
        const auto isWider = bitLength(hn::SaturatedAdd(range, lost)) > length;
        const auto isShort = mode > splat<uint8_t>(kFamily.firstShortBaseMode - 1);
        return mode + hn::IfThenElseZero(hn::And(isWider, isShort), one);
    }

    /// A value on the edge between two codes takes the even one, unless the lower of the two would decode to exactly 0.
    static HWY_INLINE WideSubblock<uint8_t> quantise(const WideSubblock<uint8_t>& samples, Wide<uint8_t> minimum,
                                                     const Layouts& layout) {
        const auto one = splat<uint8_t>(1), maximum = splat<uint8_t>(0xFF);
        const Wide<uint8_t> base = hn::AndNot(lowLaneBits(layout.baseShift), minimum);
        const Wide<uint8_t> belowStep = lowLaneBits(layout.stepShift), step = belowStep + one;
        const Wide<uint8_t> tieMask = hn::IfThenZeroElse(isZero(belowStep), belowStep + step);
        const Wide<uint8_t> topCode = lowLaneBits(layout.codeBits);
        const Wide<uint8_t> codeMask = lowLaneBits(splat<uint8_t>(8) - layout.stepShift);
        const Wide<uint8_t> aboveLowest = hn::IfThenElse(isZero(base), step, base);
        WideSubblock<uint8_t> codes;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint8_t>; ++i) {
            const Wide<uint8_t> above = samples[i] - base;
            const auto roundsDown = hn::AndNot(samples[i] == aboveLowest, (above & tieMask) == step);
            const Wide<uint8_t> code =
                (shiftRight(above, layout.stepShift) & codeMask) - hn::IfThenElseZero(roundsDown, one);
            codes[i] = hn::IfThenElse(samples[i] == maximum, topCode, hn::Min(code, topCode));
        }
        return codes;
    }

    /// Each component leaves out its own anchor: the codes before it move up by one.
    static HWY_INLINE WideSubblock<uint8_t> withoutAnchors(const WideSubblock<uint8_t>& codes, Wide<uint8_t> anchor) {
        const Wide<uint8_t> previous[] = {
            hn::ShiftLeftBytes<4>(codes[0]),
            hn::CombineShiftRightBytes<kWideQuarterBytes - 4>(kWide<uint8_t>, codes[1], codes[0])};
        return {hn::IfThenElse(load(kSampleIndex) > anchor, codes[0], previous[0]),
                hn::IfThenElse(load(kSampleIndex, 1) > anchor, codes[1], previous[1])};
    }

    /// The fields in each word, with nothing between them, and where they end.
    struct JoinedFields {
        HWY_INLINE JoinedFields(Wide<uint8_t> fields, Wide<uint8_t> widths) {
            const auto firstWidths = as<uint16_t>(widths) & splat<uint16_t>(0xFF);
            const auto pairWidths = as<uint32_t>(sumOfPairs(widths)) & splat<uint32_t>(0xFFFF);
            const auto inWord = splat<uint64_t>(UINT32_MAX);
            bits = as<uint64_t>(joinPairs(joinPairs(fields, firstWidths), pairWidths)) & inWord;
            bitCount = as<uint64_t>(sumOfPairs(sumOfPairs(widths))) & inWord;
        }

        Wide<uint64_t> bits;
        Wide<uint64_t> bitCount;
    };

    /// Mode codes, sub-codes, bases and anchors of each quarter, in both words of its vector.
    static HWY_INLINE Wide<uint64_t> headOf(Wide<uint8_t> mode, Wide<uint8_t> minimum, Wide<uint8_t> anchor,
                                            const Layouts& layout) {
        const auto ofPresent = [](uint8_t bits)
                                   HWY_ATTR { return hn::IfThenElseZero(isPresent(), splat<uint8_t>(bits)); };
        const JoinedFields modeCodes(hn::SaturatedSub(mode, splat<uint8_t>(kFamily.modeCodeBias)),
                                     ofPresent(kFamily.modeCodeBits));
        // The modes up to the bias share code 0, and the all-ones constant takes sub-code 1.
        const auto hasSubCode = hn::And(isPresent(), splat<uint8_t>(kFamily.modeCodeBias + 1) > mode);
        const Wide<uint8_t> skipped = hn::IfThenElseZero(isNotZero(mode | minimum), splat<uint8_t>(1));
        const JoinedFields subCodes(hn::IfThenElseZero(hasSubCode, mode + skipped),
                                    hn::IfThenElseZero(hasSubCode, splat<uint8_t>(kModeSubCodeBits)));
        const Wide<uint8_t> baseBits = hn::IfThenElseZero(isPresent(), splat<uint8_t>(8) - layout.baseShift);
        const JoinedFields bases(shiftRight(minimum, layout.baseShift) & lowLaneBits(baseBits), baseBits);
        const auto hasAnchor = isNotZero(layout.codeBits);
        const JoinedFields anchors(hn::IfThenElseZero(hasAnchor, anchor),
                                   hn::IfThenElseZero(hasAnchor, splat<uint8_t>(kAnchorIndexBits)));
        const auto subCodesAt = modeCodes.bitCount, basesAt = subCodesAt + subCodes.bitCount;
        return modeCodes.bits | subCodes.bits << subCodesAt | bases.bits << basesAt |
               anchors.bits << (basesAt + bases.bitCount);
    }

    /// Regions start `gap` bytes into their quarters, and as many bytes long as a sample has bits.
    HWY_INLINE void writeQuarters(const JoinedRegions& regions, Wide<uint32_t> sampleBits, Wide<uint32_t> gap,
                                  Wide<uint8_t> head, uint8_t* data) const {
        const auto first = as<uint8_t>(regions.halves[0]), second = as<uint8_t>(regions.halves[1]);
        const Wide<uint8_t> counts = as<uint8_t>(sampleBits), gaps = as<uint8_t>(gap);
        const Wide<uint8_t> firstCounts = as<uint8_t>(regions.byteCounts[0]);
        for (size_t done = 0; done < kRegions * size_; done += kWideBytes) {
            const unsigned vector = done / kWideBytes;
            const Wide<uint8_t> quarter = load(bytes_.quarter, vector), index = load(bytes_.index, vector);
            const Wide<uint8_t> inRegion = index - permute(gaps, quarter);
            const Wide<uint8_t> firstCount = permute(firstCounts, quarter);
            const Wide<uint8_t> inSecond = inRegion - firstCount + splat<uint8_t>(kWideBytes);
            const Wide<uint8_t> source = hn::IfThenElse(firstCount > inRegion, inRegion, inSecond) + quarter;
            const Wide<uint8_t> region =
                hn::IfThenElseZero(permute(counts, quarter) > inRegion, permute(first, second, source));
            const Wide<uint8_t> front =
                hn::IfThenElseZero(splat<uint8_t>(sizeof(uint64_t)) > index, permute(head, quarter + index));
            storeFirst(region | front, kRegions * size_ - done, data + done);
        }
    }

    size_t size_;  ///< Of a quarter, in bytes
    unsigned droppedBits_;
    unsigned shortBaseBits_;
    const QuarterBytes& bytes_;
    const DQuadLayout* layouts_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
