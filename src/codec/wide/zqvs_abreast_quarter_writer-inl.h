// Writes the lossy form. A vector has one sample of each of several quarters side by side. Compiled once for each
// target.
#if defined(ZQVS_ABREAST_QUARTER_WRITER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_QUARTER_WRITER_INL_H
#undef ZQVS_ABREAST_QUARTER_WRITER_INL_H
#else
#define ZQVS_ABREAST_QUARTER_WRITER_INL_H
#endif

#include "codec/wide/zqvs_abreast_vectors-inl.h"
#include "codec/zqvs_dquad_layout.h"
#include "codec/zqvs_subblock_coder.h"
#include "codec/zqvs_word_writer.h"

// Quantises subblocks of 8-bit components, several quarters at once, and packs each quarter into a
// fixed number of bytes: a head with modes, bases and anchors, then slots of equal width that end
// where the quarter ends. `writeLossy` drives a `QuarterWriter`, whose phases hand their results
// on in members and so depend on the order in which `write` calls them. `FieldPacking` joins the
// components of a sample, and `QuarterWords` or a `WordWriter` joins the parts of a quarter. A
// quarter that would lose too much stores plain truncated samples instead, and the subblock's
// header has a bit for that.
HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

/// Puts the fields of each sample behind each other. A field starts at some bit of its lane, and has nothing around it.
/// None is wider than its lane, so it can only move down.
template <unsigned kComponents>
struct FieldPacking {
    HWY_INLINE FieldPacking(V starts, V widths) {
        // Adds the widths up across the lanes, so that each lane has the sum up to and including
        // its own: 5, 6, 5, 0 give 5, 11, 16, 16. The top lane is then the size of the sample.
        V ends = add<Word>(widths, shiftLeft<Word, kLaneBits>(widths));
        ends = add<Word>(ends, shiftLeft<Word, 2 * kLaneBits>(ends));
        bits = shiftRight<Word, 3 * kLaneBits>(ends);
        static constexpr auto kLanes = make<Lane>([](unsigned i) { return i % kMaxComponents * kLaneBits; });
        // Where a field is (its lane's first bit plus its start) less where it goes (the widths
        // before it). With the widths 5, 6, 5 and starts 3, 2, 3, the second field moves from bit
        // 10 to bit 5, so by 5.
        const V down = add<Lane>(add<Lane>(starts, kLanes), sub<Lane>(widths, ends));
        const V lane = set<Word>(lowOnes(kLaneBits));
        moves[0] = bitAnd(down, lane);
        moves[1] = bitAnd(shiftRight<Word, kLaneBits>(down), lane);
        moves[2] = bitAnd(shiftRight<Word, 2 * kLaneBits>(down), lane);
        moves[3] = shiftRight<Word, 3 * kLaneBits>(down);
    }

    HWY_INLINE V operator()(V fields) const {
        V joined = zeros();
        ZQV_UNROLL
        for (unsigned c = 0; c < kComponents; ++c) {
            const V lane = set<Word>(static_cast<Word>(Word{lowOnes(kLaneBits)} << c * kLaneBits));
            joined = bitOr(joined, shiftRightBy<Word>(bitAnd(fields, lane), moves[c]));
        }
        return joined;
    }

    V moves[kMaxComponents];
    V bits;  ///< Of a sample
};

/// The bytes of each quarter, in words of their own.
template <unsigned kWords>
struct QuarterWords {
    HWY_INLINE explicit QuarterWords(V first) {
        words[0] = first;
        for (unsigned i = 1; i < kWords; ++i) {
            words[i] = zeros();
        }
    }

    /// `at` lies between the first two bounds, and no bit comes to lie at the third or beyond.
    template <int kFirst, int kLast, int kEnd>
    HWY_INLINE void put(V bits, V at) {
        // A value may straddle two words: ten bits at bit 30 leave two in the first word, and
        // `bits >> 2` goes to the second. For a quarter that doesn't reach the word, the count
        // wraps below zero or is at least the size of a word, and the shift has to give 0. The
        // bounds leave out the words that no quarter can reach.
        ZQV_UNROLL
        for (int i = 0; i < static_cast<int>(kWords); ++i) {
            const int start = i * kWordBits;
            if (kLast >= start && kFirst < start + kWordBits) {
                words[i] = bitOr(words[i], shiftLeftBy<Word>(bits, sub<Word>(at, set<Word>(start))));
            }
            if (kFirst < start && kEnd > start) {
                words[i] = bitOr(words[i], shiftRightBy<Word>(bits, sub<Word>(set<Word>(start), at)));
            }
        }
    }

    HWY_INLINE void store(uint8_t* data) const {
        Word* const to = reinterpret_cast<Word*>(data);
        if constexpr (kWords == 4) {
            // Word i of all the quarters is in `words[i]`. Interleaving puts the words of one
            // quarter next to each other.
            hn::StoreInterleaved4(as<Word>(words[0]), as<Word>(words[1]), as<Word>(words[2]), as<Word>(words[3]),
                                  Tag<Word>(), to);
        } else if constexpr (kWords == 2) {
            hn::StoreInterleaved2(as<Word>(words[0]), as<Word>(words[1]), Tag<Word>(), to);
        } else {
            storeu(data, words[0]);
        }
    }

    V words[kWords];
};

/// Lossy subblocks that are still to be written. As their size is known, that can wait until there are two of them.
struct LossySubblocks {
    HWY_INLINE void add(unsigned subblock, uint8_t* data) {
        places[count] = data;
        subblocks[count++] = subblock;
    }

    unsigned count = 0;
    // One place is spare for the copy that `writeLossy` appends, so no more than `kAbreast` may
    // wait.
    unsigned subblocks[kAbreast + 1];
    uint8_t* places[kAbreast + 1];
};

/// Each phase takes all the quarters that go side by side. Vectors are by quarter and component, unless they say what
/// they have for each quarter.
template <CodecClass kClass, bool kIsSigned>
class QuarterWriter {
public:
    // Keeps a reference to the lossy format, which has to outlive the writer.
    QuarterWriter(const SubblockFormat& format)
        : format_(*format.lossy),
          layouts_(DQuadLayouts(format_).at(0)),
          mergesLowest_(format.componentType == eZQVTextureFormatComponentType::Snorm) {
        isFloat_ = set<int8_t>(-(format.componentType == eZQVTextureFormatComponentType::Float));
        dropped_ = set<uint32_t>(loadUnaligned<uint32_t>(format_.lossyFallBackInfo.data()));
    }

    /// Writes the whole footprints of one subblock, or of two. Returns a bit for each quarter that took the fallback.
    HWY_INLINE unsigned write(const V* samples, const unsigned* subblocks, uint8_t* const* places) {
        read(samples, subblocks);
        measure();
        findLayouts();
        prepareHeads();
        const bool isShort = format_.quarterBytes == kShortBytes;
        const unsigned fallbacks = quantise();
        // `join` may write 8 bytes beyond its quarter. Building the quarters here and copying them
        // keeps that away from the memory behind a footprint.
        alignas(kVectorBytes) uint8_t stored[kTogether * kInfo.rawBytes + sizeof(uint64_t)];
        const auto copy = [&](size_t bytes) {
            for (unsigned i = 0; i < kTogether; ++i) {
                std::memcpy(places[i], stored + i * bytes, bytes);
            }
        };
        if (kShiftsLanes && isShort) [[likely]] {
            joinShort(stored);
            copy(kRegions * kShortBytes);
        } else {
            // Has to go upwards: what `join` writes beyond its quarter falls on the next one,
            // which then overwrites it.
            for (unsigned i = 0; i < kAbreast; ++i) {
                join(i, stored + i * format_.quarterBytes);
            }
            copy(format_.subblockBytes());
        }
        return fallbacks;
    }

    static constexpr unsigned kTogether = kAbreast / kRegions;

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr unsigned kComponents = kInfo.componentCount;
    static constexpr const DQuadFamily& kFamily = dquadFamily(DQuadFmtId::Bits8);
    // The parts of the head with every component at its widest. From these bounds `joinShort`
    // knows at compile time which words a part can reach.
    static constexpr int kModeBits = kComponents * kFamily.modeCodeBits, kMostSubBits = kComponents * kModeSubCodeBits,
                         kMostBaseBits = kComponents * 8, kMostAnchorBits = kComponents * kAnchorIndexBits,
                         kMostHeadBits = kModeBits + kMostSubBits + kMostBaseBits + kMostAnchorBits;
    static constexpr int kShortBytes = kInfo.rawBytes / 8;  ///< Of a quarter at half of the size

    // Turns the samples around. `samples[region * kRegionSamples + k]` has sample k of one region
    // for many subblocks, while `samples_[k]` gets it for all regions of the chosen ones. Region r
    // of the subblock at b becomes quarter 4 * b + r, which is also its bit in the result of
    // `write`.
    HWY_INLINE void read(const V* samples, const unsigned* subblocks) {
        static constexpr auto kIndices = [] {
            std::array<std::array<uint32_t, 4>, kAbreast> indices{};
            for (unsigned i = 0; i < kAbreast; ++i) {
                indices[i].fill(i);
            }
            return indices;
        }();
        const V indices =
            loadBlocks([&](unsigned b) { return reinterpret_cast<const uint8_t*>(kIndices[subblocks[b]].data()); });
        const V signedZero = set<Lane>(0x80);
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const auto of = [&](unsigned region)
                                HWY_ATTR { return takeWords(samples[region * kRegionSamples + k], indices); };
            // Each `of` repeats the sample of one region throughout a block. Choosing odd and even
            // parts leaves regions 0, 1, 2, 3 in the block's four words.
            V value = oddEven<uint64_t>(oddEven<uint32_t>(of(3), of(2)), oddEven<uint32_t>(of(1), of(0)));
            if constexpr (kIsSigned) {
                // Flipping the sign bit makes unsigned comparisons follow the signed order: -128
                // becomes 0, and 0 becomes 128.
                value = bitXor(value, signedZero);
                if (mergesLowest_) {
                    // -127 is 1 by now and joins -128 at 0, since both mean -1.0 in Snorm.
                    value = bitAndNot(equal<Lane>(value, set<Lane>(1)), value);
                }
            }
            samples_[k] = value;
        }
    }

    HWY_INLINE void measure() {
        minimum_ = samples_[0];
        V maximum = samples_[0], anchor = set<Lane>(kRegionSamples - 1);
        ZQV_UNROLL
        for (unsigned k = 1; k < kRegionSamples; ++k) {
            minimum_ = min<Lane>(minimum_, samples_[k]);
            maximum = max<Lane>(maximum, samples_[k]);
        }
        // Runs downwards so that the first sample with the minimum wins. The last sample needs no
        // test, as it is the answer if no other matches.
        ZQV_UNROLL
        for (int k = kRegionSamples - 2; k >= 0; --k) {
            anchor = select(equal<Lane>(samples_[k], minimum_), set<Lane>(k), anchor);
        }
        anchor_ = anchor;

        // As `chooseDquadMode` does it. Where there is bit sharing, it may yet take a bit from the base.
        const auto unstoredBits = [&](unsigned mode, bool isAroundZero) HWY_ATTR {
            const int baseBits = dquadParams(DQuadFmtId::Bits8, mode).baseBits + format_.extraBits[0] -
                                 (isAroundZero && kComponents > 1);
            return set<Lane>(lowOnes(std::max(kLaneBits - baseBits, 0)));
        };
        const V highest = set<Lane>(0xFF), range = sub<Lane>(maximum, minimum_);
        const V isConstant = bitAnd(isZero(range), bitOr(isZero(minimum_), equal<Lane>(minimum_, highest)));
        // A component that is 0 or 255 throughout gets mode 0. Otherwise it is the bit length of
        // the range plus 1: another constant gets 1, and a range of 5 gets 4.
        const V mode = bitAndNot(isConstant, add(bitLength(range), set<Lane>(1)));
        const V isShort = greater<int8_t>(mode, set<Lane>(kFamily.firstShortBaseMode - 1));
        // Bits that a short base can't store add to the distances from it, which may then need the
        // next mode. Up to 2 of that is ignored, because `quantise` caps what goes beyond the top
        // code.
        V isTested = isShort, unstored = unstoredBits(kFamily.firstShortBaseMode, false), tolerance = set<Lane>(2);
        if constexpr (kIsSigned) {
            constexpr unsigned kLastFixedBaseMode = 4;
            // The top bit of `~minimum & maximum` is set if the minimum is below signed zero and
            // the maximum isn't. Such components are tested without tolerance.
            const V isAroundZero = bitAnd(greater<int8_t>(zeros(), bitAndNot(minimum_, maximum)),
                                          greater<int8_t>(mode, set<Lane>(kLastFixedBaseMode)));
            unstored = select(isAroundZero,
                              select(isShort, unstoredBits(kFamily.firstShortBaseMode, true),
                                     unstoredBits(kFamily.firstShortBaseMode - 1, true)),
                              unstored);
            tolerance = bitAndNot(isAroundZero, tolerance);
            isTested = bitOr(isTested, isAroundZero);
        }
        const V lost = subtractSaturated(bitAnd(minimum_, unstored), tolerance);
        // Finds out whether the sum has a longer bit length than the range. If so, its top bit
        // survives the xor and exceeds the range, otherwise the top bits cancel. 14 + 1 gives 15 ^
        // 14 = 1, which is within 14, but 14 + 2 gives 16 ^ 14 = 30.
        const V change = bitXor(addSaturated(range, lost), range);
        const V staysNarrow = equal<Lane>(max<Lane>(change, range), range);
        // A set mask is -1, so subtracting it raises the mode by 1. As the sum above saturates, a
        // range of 255 is never raised.
        mode_ = sub(mode, bitAndNot(staysNarrow, isTested));
    }

    HWY_INLINE void findLayouts() {
        Numbers indices;
        // The modes are the decimal digits of the index, with the first component as the lowest:
        // 4, 4, 5, 0 give 544.
        indices = joinWords(joinBytes(mode_, set<uint16_t>(10 << 8 | 1)), set<uint32_t>(100 << 16 | 1));
        const auto load = [&](unsigned from) HWY_ATTR {
            return loadWords([&](unsigned b, unsigned i) HWY_ATTR {
                return reinterpret_cast<const uint8_t*>(layouts_ + indices.of[4 * b + from + i]);
            });
        };
        // Each load fetches whole layouts, for two quarters in every block. Their even words are
        // the base shifts and their odd words the code widths, which the static_assert guards.
        const V first = load(0), second = load(2);
        static_assert(offsetof(DQuadLayout, baseShift) == 0 && offsetof(DQuadLayout, codeBits) == 4);
        baseShift_ = evenWords(first, second);
        widths_ = oddWords(first, second);
        static constexpr auto kRangeBits = make<uint8_t>(
            [](unsigned i) { return floorLog2(dquadParams(DQuadFmtId::Bits8, i % kMaxModes).rangeBound); });
        rangeBits_ = lookUp(kRangeBits, mode_);
        // The low bits that a code drops. A code at least as wide as the range drops none, hence
        // the saturation.
        stepShift_ = subtractSaturated(rangeBits_, widths_);
        base_ = bitAndNot(lowLaneBits(baseShift_), minimum_);
    }

    HWY_INLINE void prepareHeads() {
        // Modes up to the bias all get mode code 0, and a sub-code tells them apart.
        const V hasSubCode = greater<int8_t>(set<Lane>(kFamily.modeCodeBias + 1), mode_);
        const V modeCode = subtractSaturated(mode_, set<Lane>(kFamily.modeCodeBias));
        const V modeCodes = joinWords(joinBytes(modeCode, set<uint16_t>(8 << 8 | 1)), set<uint32_t>(64 << 16 | 1));
        // Mode 0 needs two sub-codes: 0 if the component is 0 throughout, 1 if it is 255. This
        // moves mode 1 on to sub-code 2.
        const V isOtherConstant = bitAndNot(isZero(bitOr(mode_, minimum_)), set<Lane>(1));
        const V subWidths = bitAnd(hasSubCode, set<Lane>(kModeSubCodeBits));
        const V subCodes = joinComponents(bitAnd(add(mode_, isOtherConstant), hasSubCode), subWidths);
        front_ = bitOr(modeCodes, shiftLeft<uint32_t, kModeBits>(subCodes));
        basesAt_ = add<uint32_t>(sumWords(sumPairs(subWidths)), set<uint32_t>(kModeBits));
        const FieldPacking<kComponents> packing(baseShift_, sub(set<Lane>(8), baseShift_));
        bases_ = packing(base_);
        anchorsAt_ = add<uint32_t>(basesAt_, packing.bits);
        // A component without code bits has nothing to leave out of the slots, so it stores no
        // anchor.
        const V isFlat = isZero(widths_), anchorWidths = bitAndNot(isFlat, set<Lane>(kAnchorIndexBits));
        anchors_ = joinComponents(bitAndNot(isFlat, anchor_), anchorWidths);
        const V left = sub<uint32_t>(set<uint32_t>(8 * format_.quarterBytes),
                                     add<uint32_t>(anchorsAt_, sumWords(sumPairs(anchorWidths))));
        // Divides by 7, as the anchor saves one of the eight slots. With 98 bits left, 98 * 9363
        // >> 16 = 14. A remainder stays as zero bits between the head and the slots.
        slotBits_ = shiftRight<uint32_t, 16>(multiply<uint32_t>(left, set<uint32_t>(65536 / 7 + 1)));
    }

    /// A value on the edge between two codes takes the even one, unless the lower of the two would decode to exactly 0,
    /// or the value is signed zero itself.
    HWY_INLINE unsigned quantise() {
        const V highest = set<Lane>(0xFF);
        V below = lowLaneBits(stepShift_), base = base_, top = lowLaneBits(max<Lane>(rangeBits_, widths_));
        // `oddBit` is 0 where no bits are dropped, which turns off the rounding in the loop.
        V step = add<Lane>(below, set<Lane>(1)), oddBit = bitAndNot(isZero(below), step), anchor = anchor_;
        // With a base of 0, a value of exactly one step would round down to 0, so it has to be
        // recognised. With another base this is the base itself, whose code is 0 and thus even.
        const V aboveLowest = select(isZero(base), step, base);
        // Compares whole words, so one component that drops more bits than the fallback would is
        // enough to send its quarter there.
        const V isFallback =
            bitOr(bitXor(equal<Word>(subtractSaturated(stepShift_, dropped_), zeros()), set<Lane>(0xFF)), isFloat_);
        const unsigned fallbacks = bitsOf(isFallback);
        if (fallbacks != 0) [[unlikely]] {
            // In the fallback a sample keeps its upper bits without rounding. For that the base is
            // 0, the head is empty, and the anchor is -1, which every k exceeds, so that each
            // sample stays in its own slot.
            stepShift_ = select(isFallback, dropped_, stepShift_);
            below = lowLaneBits(stepShift_);
            const V kept = sub(set<Lane>(8), dropped_);
            widths_ = select(isFallback, kept, widths_);
            slotBits_ = select(isFallback, sumWords(sumPairs(kept)), slotBits_);
            base = bitAndNot(isFallback, base);
            oddBit = bitAndNot(isFallback, oddBit);
            top = bitOr(isFallback, top);
            anchor = bitOr(isFallback, anchor);
            front_ = bitAndNot(isFallback, front_);
            bases_ = bitAndNot(isFallback, bases_);
            anchors_ = bitAndNot(isFallback, anchors_);
        }
        const FieldPacking<kComponents> packing(stepShift_, widths_);
        V previous;
        fields_[0] = zeros();
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const V value = samples_[k], above = sub<Lane>(value, base);
            V keepsOdd = equal<Lane>(value, aboveLowest);
            if constexpr (kIsSigned) {
                const V fromZero = bitXor(value, set<Lane>(0x80));
                // Holds for signed zero and for one step above it, where rounding down would end
                // at zero.
                keepsOdd = bitOr(keepsOdd, isZero(bitAndNot(step, fromZero)));
            }
            // Taking 1 from a value with an odd code changes the code only on the edge. With a
            // step of 4, 12 becomes 11 and gets code 2, while 13 becomes 12 and keeps code 3.
            const V roundsDown = bitAndNot(keepsOdd, equal<Lane>(bitAnd(above, oddBit), step));
            // 255 takes the top code whatever its distance. The cap also catches distances that
            // the bits cut from the base have pushed beyond the range.
            const V capped = min<Lane>(bitOr(add<Lane>(above, roundsDown), equal<Lane>(value, highest)), top);
            const V code = bitAndNot(below, capped);
            if (k != 0) {
                // Leaves out the anchor, for each component on its own: slots up to its index take
                // the sample before, later ones their own. With anchor 2, slots 1 to 7 have
                // samples 0, 1, 3, 4, 5, 6, 7.
                fields_[k] = packing(select(greater<int8_t>(set<Lane>(k), anchor), code, previous));
            } else if (fallbacks != 0) [[unlikely]] {
                // Slot 0 is for the fallback alone. In other quarters it has to stay 0, as the end
                // of the head may lie there.
                fields_[0] = packing(bitAnd(isFallback, code));
            }
            previous = code;
        }
        return fallbacks;
    }

    /// Joins what the quarters store, if they have half of their size.
    HWY_INLINE void joinShort(uint8_t* data) const {
        // Eight slots have to fit into the quarter, which limits them from above. The longest head
        // limits them from below.
        constexpr int kMostSlot = kShortBytes, kLeastSlot = (8 * kShortBytes - kMostHeadBits) / kDQuadSlots;
        constexpr int kEnd = 8 * kShortBytes;
        QuarterWords<kShortBytes / sizeof(Word)> words(front_);
        words.template put<kModeBits, kModeBits + kMostSubBits, kModeBits + kMostSubBits + kMostBaseBits>(bases_,
                                                                                                          basesAt_);
        words.template put<kModeBits, kMostHeadBits - kMostAnchorBits, kMostHeadBits>(anchors_, anchorsAt_);
        const auto twoFrom = [&](unsigned i)
                                 HWY_ATTR { return bitOr(fields_[i], shiftLeftBy<Word>(fields_[i + 1], slotBits_)); };
        // Slots are counted back from the end of the quarter. With 13 bits each in 128, the pairs
        // start at bits 24, 50, 76 and 102.
        const V two = add<Word>(slotBits_, slotBits_), four = add<Word>(two, two), end = set<Word>(kEnd);
        const V atFour = sub<Word>(end, four), atTwo = sub<Word>(end, two);
        words.template put<0, kEnd - 8 * kLeastSlot, kEnd - 6 * kLeastSlot>(twoFrom(0), sub<Word>(atFour, four));
        words.template put<2 * kMostSlot, kEnd - 6 * kLeastSlot, kEnd - 4 * kLeastSlot>(twoFrom(2),
                                                                                        sub<Word>(atTwo, four));
        words.template put<4 * kMostSlot, kEnd - 4 * kLeastSlot, kEnd - 2 * kLeastSlot>(twoFrom(4), atFour);
        words.template put<6 * kMostSlot, kEnd - 2 * kLeastSlot, kEnd>(twoFrom(6), atTwo);
        words.store(data);
    }

    /// The same for one of them, at any size. May write 8 bytes beyond.
    HWY_INLINE void join(unsigned i, uint8_t* data) const {
        const auto of = [i](const V& v) {
            return loadUnaligned<Word>(reinterpret_cast<const uint8_t*>(&v) + i * sizeof(Word));
        };
        // `start` is the first bit of slot 0, into which the head may reach. With 16 bytes and a
        // head of 30 bits, a slot has 14 bits and `start` is 16, so the last 14 bits of the head
        // become `rest`. `slotBits` must not exceed the bytes of a quarter.
        const unsigned slotBits = of(slotBits_), start = 8 * (format_.quarterBytes - slotBits);
        const uint64_t head =
            of(front_) | uint64_t{of(bases_)} << of(basesAt_) | uint64_t{of(anchors_)} << of(anchorsAt_);
        WordWriter writer(data);
        writer.put(head & lowBits(start), start);
        uint64_t rest = head >> start;  // in the empty slot
        for (unsigned k = 0; k < kRegionSamples; k += 2) {
            writer.put(rest | of(fields_[k]) | uint64_t{of(fields_[k + 1])} << slotBits, 2 * slotBits);
            rest = 0;
        }
        writer.finish();
    }

    const LossyFormat& format_;
    const DQuadLayout* layouts_;
    bool mergesLowest_;
    // Bits that the fallback drops from each component, the same for every quarter
    V dropped_;
    V isFloat_;  ///< No format has such short ones. They always fall back

    V samples_[kRegionSamples];  ///< In the order of the numbers
    V minimum_, anchor_, mode_, base_;
    V baseShift_, widths_, rangeBits_, stepShift_;
    V fields_[kRegionSamples];  ///< A sample's as one. The first is the empty slot, if there is no fallback
    // A number for each quarter.
    V slotBits_;
    V front_;  ///< Mode codes and sub-codes
    V basesAt_, bases_, anchorsAt_, anchors_;
};

template <CodecClass kClass, bool kIsSigned>
HWY_NOINLINE void writeLossy(const SubblockFormat& format, const V* samples, LossySubblocks& lossy, uint8_t* headers) {
    constexpr unsigned kTogether = QuarterWriter<kClass, kIsSigned>::kTogether;
    // There must be at least one subblock. A copy that does get used writes the same bytes to the
    // same place again. `count` stays one higher afterwards.
    lossy.add(lossy.subblocks[lossy.count - 1], lossy.places[lossy.count - 1]);  // in case that it has no partner
    QuarterWriter<kClass, kIsSigned> writer(format);
    // With two subblocks waiting, the copy makes `count` 3, and the loop ends before it reaches
    // the copy.
    for (unsigned i = 0; i + 1 < lossy.count; i += kTogether) {
        const unsigned fallbacks = writer.write(samples, lossy.subblocks + i, lossy.places + i);
        for (unsigned k = 0; k < kTogether; ++k) {
            // Each subblock takes its own `kRegions` bits of the result, one for each of its
            // quarters.
            headers[lossy.subblocks[i + k]] = kLossyHeader | (fallbacks >> k * kRegions & lowOnes(kRegions));
        }
    }
}

template <CodecClass kClass>
HWY_INLINE void writeLossy(const SubblockFormat& format, const V* samples, LossySubblocks& lossy, uint8_t* headers) {
    using enum eZQVTextureFormatComponentType;
    // Float takes the unsigned path. Its quarters fall back in any case, so they need no change of
    // order.
    if (format.componentType == Snorm || format.componentType == Sint) {
        writeLossy<kClass, true>(format, samples, lossy, headers);
    } else {
        writeLossy<kClass, false>(format, samples, lossy, headers);
    }
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
