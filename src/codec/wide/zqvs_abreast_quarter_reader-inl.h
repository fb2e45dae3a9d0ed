// Reads the lossy form. A word of a vector serves a whole quarter while its head is read, and each of its samples then,
// when a block of 16 bytes has four of them. Compiled once for each target.
#if defined(ZQVS_ABREAST_QUARTER_READER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_QUARTER_READER_INL_H
#undef ZQVS_ABREAST_QUARTER_READER_INL_H
#else
#define ZQVS_ABREAST_QUARTER_READER_INL_H
#endif

#include "codec/wide/zqvs_abreast_group-inl.h"
#include "codec/zqvs_dquad_layout.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

inline constexpr unsigned kWordsOfBlock = 4;

/// Subblocks whose heads are read together. Those of each are spread over all blocks of a vector.
inline constexpr unsigned kHeadsAbreast = kBlocks;
inline constexpr unsigned kWordsOfSubblock = kWordsOfBlock / kHeadsAbreast;

/// The quarter that a word serves.
constexpr Region quarterOf(unsigned block, unsigned word) {
    return {word / kWordsOfSubblock, word % kWordsOfSubblock + kWordsOfSubblock * block};
}

/// How to take eight slots of some bits each, which end where the quarter ends, each to the bottom of a word.
struct SlotWindow {
    static constexpr unsigned kMostBits = 25;
    static constexpr unsigned kLastBytes = 16;  ///< Hold the last four

    /// The first four start so long before the end. The very first is empty where it would start before its quarter.
    static constexpr unsigned firstBytes(unsigned bits) { return std::max(kLastBytes, bits & ~1u); }

    static const SlotWindow& ofBits(unsigned bits) {
        static constexpr auto kByBits = [] {
            std::array<SlotWindow, kMostBits + 1> windows{};
            for (unsigned i = 0; i < windows.size() * kRegionSamples; ++i) {
                const unsigned width = i / kRegionSamples, slot = i % kRegionSamples;
                Part& part = windows[width].parts[slot / 4];
                const int bit = 8 * (slot < 4 ? firstBytes(width) : kLastBytes) - (kRegionSamples - slot) * width;
                part.shifts[slot % 4] = bit & 7;
                for (int byte = 0; byte < 4; ++byte) {
                    const int source = (bit >> 3) + byte;
                    part.bytes[slot % 4 * 4 + byte] = source < 0 || source > 15 ? 0x80 : source;
                }
            }
            return windows;
        }();
        return kByBits[bits];
    }

    struct Part {
        uint8_t bytes[16];
        uint32_t shifts[4];
    } parts[2];
};

/// The first eight bytes of each quarter.
struct HeadWords {
    HWY_INLINE HeadWords() {}
    /// `at` gives the place of each, by block and word.
    template <class At>
    HWY_INLINE explicit HeadWords(At at)
        : first(loadWords([&](unsigned block, unsigned word) HWY_ATTR { return at(block, word); })),
          second(loadWords([&](unsigned block, unsigned word) HWY_ATTR { return at(block, word + 2); })) {}

    HWY_INLINE V lowerHalves() const { return evenWords(first, second); }
    HWY_INLINE V upperHalves() const { return oddWords(first, second); }
    HWY_INLINE HeadWords behind(V bits) const {
        HeadWords rest;
        rest.first = shiftRightBy<uint64_t>(first, interleaveLower<uint32_t>(bits, zeros()));
        rest.second = shiftRightBy<uint64_t>(second, interleaveUpper<uint32_t>(bits, zeros()));
        return rest;
    }

    V first, second;  ///< Two words of each block
};

/// What decides the layout of each quarter.
struct QuarterModes {
    HWY_INLINE QuarterModes() {}

    HeadWords head;
    V mode, subCode, subCodeBits;
    Numbers layout;  ///< Its place in the table, in bytes
};

/// What the codes of each quarter stand for.
struct QuarterCodes {
    HWY_INLINE QuarterCodes() {}

    V slotBits;
    FieldSplit split;
    V anchor;  ///< Beyond the quarter for a component without codes
    V atAnchor;
    V hasBase;      ///< All ones, or zero
    V firstMiddle;  ///< The value of code 0, unless that is exactly 0
    V topCode;      ///< The one that stands for the highest value. All ones if there is none
    V codeOfZero;   ///< The one that stands for signed zero. The same
    V oddBit;       ///< Takes one from the value
};

class QuarterReader {
public:
    explicit QuarterReader(const SubblockFormat& format)
        : quarterBits_(8 * format.lossy->quarterBytes),
          droppedBits_(format.lossy->lossyFallBackInfo[0]),
          layouts_(reinterpret_cast<const uint8_t*>(DQuadLayouts(*format.lossy).at(0))) {
        using enum eZQVTextureFormatComponentType;
        isRounded_ = format.componentType != Float;
        isSigned_ = format.componentType == Snorm || format.componentType == Sint;
        signedZero_ = set<uint8_t>(isSigned_ ? 0x80 : 0);
    }

    /// `at` gives the place of each quarter, by block and word.
    template <class At>
    HWY_INLINE void readModes(At at, QuarterModes& modes) const {
        static constexpr auto kModes =
            make<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0 : i % 16 + kFamily.modeCodeBias; });
        static constexpr auto kSubModes =
            make<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).mode; });
        modes.head = HeadWords(at);
        const V front = modes.head.lowerHalves();
        const V pairs = oddEven<uint16_t>(shiftLeft<uint32_t, 16 - 2 * kModeCodeBits>(front), front);
        const V modeCode = bitAnd(oddEven<uint8_t>(shiftLeft<uint16_t, 8 - kModeCodeBits>(pairs), pairs),
                                  set<uint8_t>(lowOnes(kModeCodeBits)));
        modes.subCodeBits = bitAnd(isZero(modeCode), set<uint8_t>(kModeSubCodeBits));
        modes.subCode = splitComponents(shiftRight<uint32_t, kModeCodesEnd>(front), modes.subCodeBits);
        modes.mode = add(lookUp(kModes, modeCode), lookUp(kSubModes, modes.subCode));
        constexpr unsigned kModes1 = 10, kLayoutBits = std::countr_zero(sizeof(DQuadLayout));
        const V pairIndex = joinBytes(modes.mode, set<uint16_t>(kModes1 << 8 | 1));
        modes.layout =
            shiftLeft<uint32_t, kLayoutBits>(joinWords(pairIndex, set<uint32_t>(kModes1 * kModes1 << 16 | 1)));
    }

    /// `fallbacks` has a bit for each quarter.
    HWY_INLINE void readHeads(const QuarterModes& modes, unsigned fallbacks, QuarterCodes& codes) const {
        static constexpr auto kBasesOfSubCodes =
            make<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).isAllOnes ? 0xFF : 0; });
        static constexpr auto kRangeBits = make<uint8_t>(
            [](unsigned i) { return floorLog2(dquadParams(DQuadFmtId::Bits8, i % kMaxModes).rangeBound); });
        static_assert(offsetof(DQuadLayout, baseShift) == 0 && offsetof(DQuadLayout, codeBits) == 4);
        const HeadWords layouts(
            [&](unsigned block, unsigned word) { return layouts_ + modes.layout.of[block * kWordsOfBlock + word]; });
        const V baseShift = layouts.lowerHalves(), codeBits = layouts.upperHalves();
        const V rangeBits = lookUp(kRangeBits, modes.mode), stepShift = subtractSaturated(rangeBits, codeBits);

        const V ones = set<uint8_t>(0xFF), hasNoCodes = isZero(codeBits);
        const V baseBits = sub(set<uint8_t>(8), baseShift);
        const V anchorBits = bitAndNot(hasNoCodes, set<uint8_t>(kAnchorIndexBits));
        const V toBases = add<uint32_t>(sumComponents(modes.subCodeBits), set<uint32_t>(kModeCodesEnd));
        const V toAnchors = sumComponents(baseBits);
        const HeadWords bases = modes.head.behind(toBases), anchors = bases.behind(toAnchors);
        const V base =
            bitOr(FieldSplit(baseBits, baseShift)(bases.lowerHalves()), lookUp(kBasesOfSubCodes, modes.subCode));
        codes.anchor =
            bitOr(splitComponents(anchors.lowerHalves(), anchorBits), bitAnd(hasNoCodes, set<uint8_t>(kRegionSamples)));
        const V headBits = add<uint32_t>(add<uint32_t>(toBases, toAnchors), sumComponents(anchorBits));
        codes.slotBits = divideBySlots(sub<uint32_t>(set<uint32_t>(quarterBits_), headBits));
        codes.split = FieldSplit(codeBits, stepShift);

        // A code stands for the middle of its step, but 0, the maximum and signed zero come back exactly.
        const V hasNoBase = isZero(base), halfStep = bitAndNot(hasNoCodes, lookUp(kHalves, stepShift));
        const V isExact = bitOr(hasNoBase, equal<uint8_t>(base, signedZero_));
        const V reachesMaximum = isZero(subtractSaturated(bitXor(base, ones), lowLaneBits(rangeBits)));
        codes.atAnchor = add(base, bitAndNot(isExact, min<uint8_t>(halfStep, lookUp(kHalves, baseShift))));
        codes.hasBase = bitXor(hasNoBase, ones);
        codes.firstMiddle = addSaturated(base, halfStep);
        codes.topCode = bitOr(codes.split.mask, bitXor(bitAndNot(hasNoCodes, reachesMaximum), ones));
        codes.oddBit = zeros();
        if (isSigned_) {
            const V isBelowBase = bitXor(isZero(subtractSaturated(base, signedZero_)), ones);
            codes.codeOfZero = bitOr(bitAndNot(lowLaneBits(stepShift), sub(signedZero_, base)), isBelowBase);
            codes.topCode = bitOr(codes.topCode, equal<uint8_t>(codes.topCode, codes.codeOfZero));
        }
        if (fallbacks != 0) {
            useFallbacks(fallbacks, codes);
        }
    }

    /// The first and the last four samples of the quarters that one word of each block serves. `endOf` gives where the
    /// quarters end.
    template <unsigned kWord, class EndOf>
    HWY_INLINE void decode(const QuarterCodes& codes, EndOf endOf, V (&samples)[2]) const {
        static constexpr Lanes<uint8_t> kIndices[] = {make<uint8_t>([](unsigned i) { return i % 16 / 4; }),
                                                      make<uint8_t>([](unsigned i) { return i % 16 / 4 + 4; })};
        const auto slotBits = [&](unsigned block) { return numberOf(codes.slotBits, block * kWordsOfBlock + kWord); };
        const auto all = [](V words) HWY_ATTR { return repeatWord<kWord>(words); };
        FieldSplit split;
        split.thirdUp = all(codes.split.thirdUp);
        split.firstFactors = all(codes.split.firstFactors);
        split.secondFactors = all(codes.split.secondFactors);
        split.mask = all(codes.split.mask);
        V fields[3];
        ZQV_UNROLL
        for (unsigned i = 0; i < 2; ++i) {
            const auto partOf = [&](unsigned block) -> const SlotWindow::Part& {
                return SlotWindow::ofBits(slotBits(block)).parts[i];
            };
            const V bytes = loadBlocks([&](unsigned block) {
                return endOf(block) - (i == 0 ? SlotWindow::firstBytes(slotBits(block)) : SlotWindow::kLastBytes);
            });
            const V order = loadBlocks([&](unsigned block) { return partOf(block).bytes; });
            const V shifts =
                loadBlocks([&](unsigned block) { return reinterpret_cast<const uint8_t*>(partOf(block).shifts); });
            fields[i] = split(shiftRightBy<uint32_t>(lookUp(bytes, order), shifts));
        }
        fields[2] = zeros();

        const V anchor = all(codes.anchor), atAnchor = all(codes.atAnchor), hasBase = all(codes.hasBase);
        const V firstMiddle = all(codes.firstMiddle), topCode = all(codes.topCode), oddBit = all(codes.oddBit);
        ZQV_UNROLL
        for (unsigned i = 0; i < 2; ++i) {
            // The anchor has no slot, so the samples before it have the next one each.
            const V code =
                select(greater<int8_t>(anchor, kIndices[i]), nextSample(fields[i], fields[i + 1]), fields[i]);
            V value = addSaturated(code, min<uint8_t>(bitOr(code, hasBase), firstMiddle));
            value = sub(value, min<uint8_t>(bitAnd(code, oddBit), set<uint8_t>(1)));
            if (isSigned_) {
                value = select(equal<uint8_t>(code, all(codes.codeOfZero)), signedZero_, value);
            }
            value = select(equal<uint8_t>(anchor, kIndices[i]), atAnchor, bitOr(value, equal<uint8_t>(code, topCode)));
            samples[i] = bitXor(value, signedZero_);
        }
    }

private:
    static constexpr const DQuadFamily& kFamily = dquadFamily(DQuadFmtId::Bits8);
    static constexpr unsigned kModeCodeBits = kFamily.modeCodeBits, kModeCodesEnd = kMaxComponents * kModeCodeBits;

    /// Half of 2 to the power of each lane.
    static constexpr auto kHalves = make<uint8_t>([](unsigned i) { return (1u << i % 16) / 2; });

    static HWY_INLINE V divideBySlots(V bits) {
        return bytesOf(hn::MulHigh(as<uint16_t>(bits), as<uint16_t>(set<uint32_t>((1u << 16) / kDQuadSlots + 1))));
    }

    /// A fallback is like a quarter without base and anchors, but that it rounds odd fields down.
    HWY_INLINE void useFallbacks(unsigned fallbacks, QuarterCodes& codes) const {
        static constexpr auto kBits = make<uint32_t>([](unsigned i) { return 1u << i; });
        const V isFallback = equal<uint32_t>(bitAnd(set<uint32_t>(fallbacks), kBits), kBits);
        const auto choose = [&](V& values, V ofFallback) HWY_ATTR { values = select(isFallback, ofFallback, values); };
        const unsigned keptBits = 8 - droppedBits_, step = isRounded_ << droppedBits_;
        const FieldSplit split(set<uint8_t>(keptBits), set<uint8_t>(droppedBits_));
        choose(codes.slotBits, set<uint32_t>(kMaxComponents * keptBits));
        choose(codes.split.thirdUp, split.thirdUp);
        choose(codes.split.firstFactors, split.firstFactors);
        choose(codes.split.secondFactors, split.secondFactors);
        choose(codes.split.mask, split.mask);
        choose(codes.anchor, set<uint8_t>(-1));
        choose(codes.hasBase, zeros());
        choose(codes.firstMiddle, set<uint8_t>(step / 2));
        choose(codes.topCode, isRounded_ ? split.mask : set<uint8_t>(0xFF));
        choose(codes.codeOfZero, signedZero_);
        choose(codes.oddBit, set<uint8_t>(step));
    }

    unsigned quarterBits_;
    unsigned droppedBits_;
    const uint8_t* layouts_;
    bool isRounded_, isSigned_;
    V signedZero_;  ///< The sign bit is flipped, so that the order is that of the numbers
};

/// The lossy ones of a group, a bit for each. Nothing is read behind a subblock's `group.budget` bytes.
template <CodecClass kClass>
HWY_NOINLINE void decompressLossy(const SubblockFormat& format, unsigned subblocks, const StoredGroup<kClass>& group,
                                  const Rows<kClass>& rows) {
    const QuarterReader reader(format);
    const size_t quarterBytes = format.lossy->quarterBytes;
    unsigned numbers[kGroupSubblocks + kHeadsAbreast], count = 0;
    for (unsigned i : SetBits(subblocks)) {
        numbers[count++] = i;
    }
    std::fill_n(numbers + count, kHeadsAbreast - 1, numbers[0]);
    const auto dataOf = [&](unsigned subblock, unsigned quarter) {
        return group.dataOf(numbers[subblock]) + quarter * quarterBytes;
    };

    // Each step waits long for the one before, so all subblocks take it together.
    QuarterModes modes[kGroupSubblocks / kHeadsAbreast];
    QuarterCodes codes[kGroupSubblocks / kHeadsAbreast];
    for (unsigned i = 0; i < count; i += kHeadsAbreast) {
        const auto at = [&](unsigned block, unsigned word) {
            const Region quarter = quarterOf(block, word);
            return dataOf(i + quarter.subblock, quarter.region);
        };
        reader.readModes(at, modes[i / kHeadsAbreast]);
    }
    for (unsigned i = 0; i < count; i += kHeadsAbreast) {
        unsigned fallbacks = 0;
        for (unsigned bit = 0; bit < kAbreast; ++bit) {
            const Region quarter = quarterOf(bit / kWordsOfBlock, bit % kWordsOfBlock);
            fallbacks |= (group.headers[numbers[i + quarter.subblock]] >> quarter.region & 1) << bit;
        }
        reader.readHeads(modes[i / kHeadsAbreast], fallbacks, codes[i / kHeadsAbreast]);
    }
    const auto decode = [&]<unsigned kWord>(unsigned i) HWY_ATTR {
        constexpr Region kFirst = quarterOf(0, kWord);
        i += kFirst.subblock;
        if (i < count) {
            const auto regionOf = [](unsigned block) { return quarterOf(block, kWord).region; };
            V samples[2];
            reader.decode<kWord>(
                codes[i / kHeadsAbreast], [&](unsigned block) { return dataOf(i, regionOf(block) + 1); }, samples);
            rows.write(samples[0], samples[1], [&](unsigned block) { return Region{numbers[i], regionOf(block)}; });
        }
    };
    for (unsigned i = 0; i < count; i += kHeadsAbreast) {
        decode.template operator()<0>(i);
        decode.template operator()<1>(i);
        decode.template operator()<2>(i);
        decode.template operator()<3>(i);
    }
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
