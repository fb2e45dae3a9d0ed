// Writes the quarters of lossy subblocks. Each vector has one sample of each of several quarters.

#include "codec/format/zqvs_quarter_bounds.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// Joins each sample's fields without gaps. A field can start at any bit of its lane, but the bits above it must be 0.
template <unsigned kComponents>
struct FieldPacking {
    HWY_INLINE FieldPacking(V starts, V widths) : bits(sumComponents(widths)) {
        if constexpr (kShiftsHalfWords) {
            const V lowerLane = set<HalfWord>(lowOnes(kLaneBits));
            const V first = bitAnd(widths, lowerLane);
            const V firstTwo = bitAnd(sumHalves(widths), set<Word>(lowOnes(kWordBits / 2)));
            moves[0] = bitAnd(starts, lowerLane);
            moves[1] =
                add<HalfWord>(shiftRight<HalfWord, kLaneBits>(starts), sub<HalfWord>(set<HalfWord>(kLaneBits), first));
            moves[2] = sub<Word>(set<Word>(kWordBits / 2), firstTwo);
            masks[0] = bitAnd(lowLaneBits(widths), lowerLane);
            masks[1] = bitXor(shiftLeftBy<Word>(set<Word>(-1), firstTwo), set<Word>(-1));
        } else {
            // Moves the first field of each pair up until it touches the second, and then moves the joined pairs down.
            const V lowerLane = set<HalfWord>(lowOnes(kLaneBits)), below = lowLaneBits(starts);
            const V second = add<HalfWord>(shiftRight<HalfWord, kLaneBits>(starts), set<HalfWord>(kLaneBits));
            const V pairs = sub<HalfWord>(second, bitAnd(widths, lowerLane));
            const V lowerHalf = set<Word>(lowOnes(kWordBits / 2));
            moves[0] = scaleFor(sub<HalfWord>(pairs, bitAnd(starts, lowerLane)));
            moves[1] = bitAnd(pairs, lowerHalf);
            moves[2] = sub<Word>(add<Word>(shiftRight<Word, kWordBits / 2>(pairs), set<Word>(kWordBits / 2)),
                                 bitAnd(sumHalves(widths), lowerHalf));
            masks[0] = bitAndNot(below, lowerLane);
            masks[1] = bitAndNot(bitOr(below, lowerLane), set<Word>(-1));
        }
    }

    HWY_INLINE V operator()(V fields) const {
        if constexpr (kShiftsHalfWords) {
            V joined = shiftRightBy<HalfWord>(fields, moves[0]);
            if constexpr (kComponents > 1) {
                joined = selectBits(masks[0], joined, shiftRightBy<HalfWord>(fields, moves[1]));
            }
            if constexpr (kComponents > 2) {
                joined = selectBits(masks[1], joined, shiftRightBy<Word>(joined, moves[2]));
            }
            return joined;
        }
        V pairs = scale(bitAnd(fields, masks[0]), moves[0]);
        if constexpr (kComponents > 1) {
            pairs = bitOr(pairs, bitAnd(fields, masks[1]));
        }
        const V lowerHalf = set<Word>(lowOnes(kWordBits / 2));
        V joined = shiftRightBy<Word>(bitAnd(pairs, lowerHalf), moves[1]);
        if constexpr (kComponents > 2) {
            joined = bitOr(joined, shiftRightBy<Word>(bitAndNot(lowerHalf, pairs), moves[2]));
        }
        return joined;
    }

    V masks[2], moves[3];
    V bits;  ///< How many bits all fields of a sample have together.
};

/// Converts a word's index in a vector to the index of the quarter in that word, or the reverse. Quarters are counted
/// from one subblock to the next. If `kIsTransposed`, each 128-bit block has the same quarter of four subblocks: words
/// 0 to 3 have quarters 0, 4, 8 and 12. Transposing the words of four vectors then gives one vector for each subblock.
template <bool kIsTransposed>
constexpr unsigned placeOfQuarter(unsigned quarter) {
    return kIsTransposed ? quarter % kRegions * kRegions + quarter / kRegions : quarter;
}

/// The compressed bytes of several quarters of subblocks. Each vector in `words` has one word of every quarter.
template <unsigned kWords, bool kIsTransposed>
struct QuarterWords {
    HWY_INLINE explicit QuarterWords(V first) {
        words[0] = first;
        for (unsigned i = 1; i < kWords; ++i) {
            words[i] = zeros();
        }
    }

    template <QuarterBounds::Places kPlaces>
    HWY_INLINE void put(V bits, V at) {
        ZQV_UNROLL
        for (int i = 0; i < static_cast<int>(kWords); ++i) {
            const int start = i * kWordBits;
            if (kPlaces.last >= start && kPlaces.first < start + kWordBits) {
                words[i] = bitOr(words[i], shiftLeftByAny<Word>(bits, sub<Word>(at, set<Word>(start))));
            }
            if (kPlaces.first < start && kPlaces.end > start) {
                words[i] = bitOr(words[i], shiftRightByAny<Word>(bits, sub<Word>(set<Word>(start), at)));
            }
        }
    }

    /// Writes `kBytes` of each quarter to the address that `placeOf` returns. A subblock's quarters must be adjacent.
    template <size_t kBytes, class Place>
    HWY_INLINE void store(Place placeOf) const {
        constexpr size_t kBlockBytes = 16, kInBlocks = kBytes / kBlockBytes * kBlockBytes;
        if constexpr (kBytes < kBlockBytes && kBytes == kWords * sizeof(Word) && std::has_single_bit(kWords)) {
            constexpr unsigned kAtOnce = std::min(kQuarters, kRegions);
            alignas(kVectorBytes) Word joined[kQuarters * kWords];
            if constexpr (kWords == 2) {
                hn::StoreInterleaved2(as<Word>(words[0]), as<Word>(words[1]), Tag<Word>(), joined);
            } else {
                hn::Store(as<Word>(words[0]), Tag<Word>(), joined);
            }
            for (unsigned i = 0; i < kQuarters; i += kAtOnce) {
                std::memcpy(placeOf(i), joined + i * kWords, kAtOnce * kBytes);
            }
            return;
        }
        ZQV_UNROLL
        for (size_t at = 0; at < kInBlocks; at += kBlockBytes) {
            V blocks[kWordsOfBlock];
            std::copy_n(words + at / sizeof(Word), kWordsOfBlock, blocks);
            transposeWords(blocks);
            constexpr bool kFillVectors = kIsTransposed && kBytes == kBlockBytes;
            ZQV_UNROLL
            for (unsigned i = 0; i < kQuarters; i += kFillVectors ? kRegions : 1) {
                if constexpr (kFillVectors) {
                    storeu(placeOf(i), blocks[i / kRegions]);
                } else {
                    storeBlock(placeOf(placeOfQuarter<kIsTransposed>(i)) + at,
                               blockOf(blocks[i % kWordsOfBlock], i / kWordsOfBlock));
                }
            }
        }
        for (unsigned i = 0; i < kQuarters && kInBlocks < kBytes; ++i) {
            uint8_t* const data = placeOf(placeOfQuarter<kIsTransposed>(i));
            ZQV_UNROLL
            for (size_t at = kInBlocks; at < kBytes; at += sizeof(Word)) {
                const Word word = wordOf(words[at / sizeof(Word)], i);
                std::memcpy(data + at, &word, std::min(sizeof(Word), kBytes - at));
            }
        }
    }

    V words[kWords];
};

/// The number of subblocks that are encoded together.
inline constexpr unsigned kTogether = std::max(kQuarters / kRegions, 1u);

/// Lossy subblocks that are not written yet. Their size is known, so several can be written together later.
struct LossySubblocks {
    HWY_INLINE void add(unsigned subblock, uint8_t* data, uint8_t* header) {
        // Also sets all later bytes of `starts`. This repeats the last subblock if fewer than `kTogether` are left.
        const uint64_t start = placeOf(subblock) * (sizeof(Word) / sizeof(uint32_t));
        starts = (starts & lowBits(8 * count)) | start * 0x0101010101010101 << 8 * count;
        places[count] = data;
        headers[count++] = header;
    }

    unsigned count = 0;
    /// A byte for each subblock: its place in vectors with one sample of every subblock, in units of 32 bits.
    uint64_t starts = 0;
    uint8_t* places[kAbreast + kTogether - 1];
    uint8_t* headers[kAbreast];
};

/// Encodes several quarters at once. Vectors have a value for each component of each quarter, unless marked otherwise.
template <CodecClass kClass, bool kIsSigned>
class QuarterWriter {
public:
    QuarterWriter(const SubblockFormat& format, const LayoutFinder<kClass>& layouts)
        : format_(*format.lossy),
          layouts_(layouts),
          mergesLowest_(format.componentType == eZQVTextureFormatComponentType::Snorm),
          isFloat_(format.componentType == eZQVTextureFormatComponentType::Float),
          dropped_(droppedBits(format_)) {}

    /// Writes all quarters of `kTogether` subblocks, each subblock to its address in `places`. `subblocks` has a byte
    /// for each, like `LossySubblocks::starts`. Returns a bit for each quarter that stores truncated samples.
    HWY_INLINE unsigned write(const V* samples, uint64_t subblocks, uint8_t* const* places) {
        unsigned fallbacks = 0;
        for (unsigned first = 0; first < kTogether * kRegions; first += kQuarters) {
            read(samples + first * kRegionSamples, subblocks);
            measure();
            prepareHeads();
            if (const unsigned found = quantise()) [[unlikely]] {
                for (unsigned i = 0; i < kQuarters; ++i) {
                    fallbacks |= (found >> i & 1) << (first + placeOfQuarter<kIsTransposed>(i));
                }
            }
            const auto placeOf = [&](unsigned i) {
                return places[i / kRegions] + (first + i) % kRegions * format_.quarterBytes;
            };
            if (format_.quarterBytes == Components::kFormats[2].quarterBytes) [[likely]] {
                join<2>(placeOf);
            } else if (format_.quarterBytes == Components::kFormats[1].quarterBytes) {
                join<1>(placeOf);
            } else {
                join<0>(placeOf);
            }
        }
        return fallbacks;
    }

private:
    using Components = QuarterComponents<kClass>;
    static constexpr unsigned kComponents = Components::kCount, kFamilyBits = Components::kFamilyBits;
    static constexpr const DQuadFamily& kFamily = Components::kFamily;
    static constexpr auto kSignedZero = Components::kSignedZero;

    /// Whether a subblock at half its size fills a vector, so that `QuarterWords` can store it at once.
    static constexpr bool kIsTransposed =
        kQuarters == kRegions * kRegions && kInfoOf<kClass>.rawBytes / 2 == kVectorBytes;

    HWY_INLINE void read(const V* samples, uint64_t subblocks) {
        constexpr unsigned kParts = sizeof(Word) / sizeof(uint32_t);
        static constexpr auto quarterIn = [](unsigned i) { return placeOfQuarter<kIsTransposed>(i / kParts); };
        static constexpr auto kSubblocks =
            make<uint8_t>([](unsigned i) { return i % 4 == 0 ? quarterIn(i / 4) / kRegions : 0x80; });
        static constexpr auto kStarts =
            make<uint32_t>([](unsigned i) { return startOfQuarter(quarterIn(i) % kRegions) + i % kParts; });
        const V indices = add<uint32_t>(lookUp(set<uint64_t>(static_cast<int64_t>(subblocks)), kSubblocks), kStarts);
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            V value = atBottom<kClass>(takeQuarters(samples + k, indices));
            if constexpr (kIsSigned) {
                value = bitXor(value, kSignedZero);
                if (mergesLowest_) {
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
        ZQV_UNROLL
        for (int k = kRegionSamples - 2; k >= 0; --k) {
            anchor = selectWhere(whereEqual(samples_[k], minimum_), set<Lane>(k), anchor);
        }
        anchor_ = anchor;

        // A mask of the minimum's low bits that `mode` doesn't store.
        const auto unstoredBits = [&](unsigned mode, bool isAroundZero) HWY_ATTR {
            const int baseBits = dquadParams(Components::kFamilyId, mode).baseBits + format_.extraBits[0] -
                                 (isAroundZero && kComponents > 1);
            return set<Lane>(lowOnes(std::max<int>(kFamilyBits - baseBits, 0)));
        };
        const V range = sub<Lane>(maximum, minimum_), mode = findModes(maximum, range);
        const V isShort = greater<SignedLane>(mode, set<Lane>(kFamily.firstShortBaseMode - 1));
        V isTested = isShort, unstored = unstoredBits(kFamily.firstShortBaseMode, false), tolerance = set<Lane>(2);
        if constexpr (kIsSigned) {
            constexpr const auto& kParams = kDQuadParamTable[toUnderlying(Components::kFamilyId)];
            constexpr auto kLastFixedBaseMode =
                std::ranges::find(kParams, false, &DQuadParams::baseWidthFixed) - kParams - 1;
            const V isAroundZero = bitAnd(equal<Lane>(bitAnd(bitAndNot(minimum_, maximum), kSignedZero), kSignedZero),
                                          greater<SignedLane>(mode, set<Lane>(kLastFixedBaseMode)));
            unstored = select(isAroundZero,
                              select(isShort, unstoredBits(kFamily.firstShortBaseMode, true),
                                     unstoredBits(kFamily.firstShortBaseMode - 1, true)),
                              unstored);
            tolerance = bitAndNot(isAroundZero, tolerance);
            isTested = bitOr(isTested, isAroundZero);
        }
        const V lost = subtractSaturated<Lane>(bitAnd(minimum_, unstored), tolerance);
        const V change = bitXor(min<Lane>(addSaturated<Lane>(range, lost), kHighest<kClass>), range);
        const V staysNarrow = equal<Lane>(max<Lane>(change, range), range);
        mode_ = sub<Lane>(mode, bitAndNot(staysNarrow, isTested));
        layout_ = layouts_.find(mode_, joinDigits<Components::kModes>(mode_));
        base_ = bitAndNot(lowLaneBits(layout_.baseShift), minimum_);
    }

    /// For each component, the mode in `kDQuadParamTable` with the smallest range that spans the quarter's samples.
    HWY_INLINE V findModes(V maximum, V range) const {
        const V length = bitLength(range), one = set<Lane>(1), isFlat = equal<Lane>(range, zeros());
        if constexpr (kFamilyBits == 16) {
            const V isTopPair = bitAnd(equal<Lane>(range, one), equal<Lane>(maximum, kHighest<kClass>));
            return sub<Lane>(subtractSaturated<Lane>(length, one), isTopPair);
        }
        const V isConstant =
            bitAnd(isFlat, bitOr(equal<Lane>(minimum_, zeros()), equal<Lane>(minimum_, kHighest<kClass>)));
        if constexpr (kFamilyBits == 8) {
            return bitAndNot(isConstant, add<Lane>(length, one));
        } else {
            static constexpr auto kLeast = Components::ofFamily(2, 1), kOfFlat = Components::ofFamily(1, 0);
            const V ofRange = max<Lane>(subtractSaturated<Lane>(length, one), kLeast);
            return bitAndNot(isConstant, select(isFlat, kOfFlat, ofRange));
        }
    }

    HWY_INLINE void prepareHeads() {
        static constexpr auto kBias = Components::ofFamily(kFamily.modeCodeBias);
        front_ = joinDigits<1 << kFamily.modeCodeBits>(subtractSaturated<Lane>(mode_, kBias));
        basesAt_ = set<Word>(Components::kModeCodesEnd);
        if constexpr (kFamily.hasSubCode()) {
            static constexpr auto kWidths = Components::ofFamily(kModeSubCodeBits);
            const V widths = bitAnd(greater<SignedLane>(set<Lane>(kFamily.modeCodeBias + 1), mode_), kWidths);
            const V isOtherConstant = bitAndNot(equal<Lane>(bitOr(mode_, minimum_), zeros()), set<Lane>(1));
            const V subCodes = joinComponents(bitAnd(add<Lane>(mode_, isOtherConstant), lowLaneBits(widths)), widths);
            front_ = bitOr(front_, shiftLeft<Word, Components::kModeCodesEnd>(subCodes));
            basesAt_ = add<Word>(basesAt_, sumComponents(widths));
        }
        const FieldPacking<kComponents> packing(layout_.baseShift, sub<Lane>(Components::kBits, layout_.baseShift));
        bases_ = packing(base_);
        anchorsAt_ = add<Word>(basesAt_, packing.bits);
        const V isFlat = equal<Lane>(layout_.codeBits, zeros());
        const V anchorWidths = bitAndNot(isFlat, set<Lane>(kAnchorIndexBits));
        anchors_ = joinComponents(bitAndNot(isFlat, anchor_), anchorWidths);
        const V end = set<Word>(8 * format_.quarterBytes);
        const V left = sub<Word>(end, add<Word>(anchorsAt_, sumComponents(anchorWidths)));
        slotBits_ = multiplyHigh(left, set<Word>((1u << 16) / kDQuadSlots + 1));
        slotsAt_ = sub<Word>(end, sub<Word>(shiftLeft<Word, 3>(slotBits_), slotBits_));
    }

    /// Converts the samples to codes. A value exactly between two codes gets the even one, with the exceptions that
    /// `QuarterEncoder::quantise` explains. Returns a bit for each quarter that stores truncated samples instead.
    HWY_INLINE unsigned quantise() {
        V stepShift = layout_.stepShift, widths = layout_.codeBits, base = base_, anchor = anchor_;
        V top = lowLaneBits(max<Lane>(layout_.rangeBits, widths));
        const V one = set<Lane>(1), below = lowLaneBits(stepShift), step = add<Lane>(below, one);
        const V lowest = bitAnd(equal<Lane>(base, zeros()), step);
        V oddBit = bitAndNot(equal<Lane>(below, zeros()), step);
        const V excess = excessOfFallbacks(), isFallback = bitXor(equal<Word>(excess, zeros()), set<Word>(-1));
        const bool hasFallbacks = !hn::AllTrue(Tag<Word>(), as<Word>(excess) == as<Word>(zeros()));
        if (hasFallbacks) [[unlikely]] {
            // Fallback quarters store the samples themselves, without their lowest `dropped_` bits.
            stepShift = select(isFallback, dropped_, stepShift);
            widths = select(isFallback, sub<Lane>(Components::kBits, dropped_), widths);
            top = select(isFallback, kHighest<kClass>, top);
            base = bitAndNot(isFallback, base);
            oddBit = bitAndNot(isFallback, oddBit);
            anchor = bitOr(isFallback, anchor);
        }
        const FieldPacking<kComponents> packing(stepShift, widths);
        if (hasFallbacks) [[unlikely]] {
            slotBits_ = select(isFallback, packing.bits, slotBits_);
            slotsAt_ = select(isFallback, packing.bits, slotsAt_);
            front_ = bitAndNot(isFallback, front_);
            basesAt_ = bitAndNot(isFallback, basesAt_);
            bases_ = bitAndNot(isFallback, bases_);
            anchorsAt_ = bitAndNot(isFallback, anchorsAt_);
            anchors_ = bitAndNot(isFallback, anchors_);
        }
        V previous;
        fields_[0] = zeros();
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const V value = samples_[k], above = sub<Lane>(value, base);
            V less = min<Lane>(bitAnd(above, oddBit), one);
            if constexpr (kIsSigned) {
                less = min<Lane>(less, bitAndNot(step, bitXor(value, kSignedZero)));
            }
            const V rounded = max<Lane>(sub<Lane>(above, less), min<Lane>(above, lowest));
            const V code = min<Lane>(onesIfEqual(value, kHighest<kClass>, rounded), top);
            if (k != 0) {
                fields_[k] = packing(selectWhere(whereGreater(anchor, set<Lane>(k - 1)), previous, code));
            } else if (hasFallbacks) [[unlikely]] {
                fields_[0] = packing(bitAnd(isFallback, code));
            }
            previous = code;
        }
        return hasFallbacks ? bitsByWord(isFallback) : 0;
    }

    /// Not 0 if a quarter must store truncated samples: its steps are too coarse, or it has floating-point numbers that
    /// cannot be quantised. These are negative zero, infinities, NaNs, and all numbers of fewer than 16 bits.
    HWY_INLINE V excessOfFallbacks() const {
        V excess = subtractSaturated<Lane>(layout_.stepShift, dropped_);
        if (isFloat_) [[unlikely]] {
            if constexpr (kFamilyBits == 16) {
                const V sign = set<Lane>(0x8000), infinity = set<Lane>(0x7C00);
                ZQV_UNROLL
                for (const V& value : samples_) {
                    const V isEndless = equal<Lane>(bitAnd(value, infinity), infinity);
                    excess = bitOr(excess, bitOr(isEndless, equal<Lane>(value, sign)));
                }
            } else {
                excess = set<Lane>(1);
            }
        }
        return excess;
    }

    template <size_t kFootprint, class Place>
    HWY_INLINE void join(Place placeOf) const {
        constexpr int kBytes = Components::kFormats[kFootprint].quarterBytes;
        constexpr QuarterBounds kBounds(Components::kFormats[kFootprint]);
        QuarterWords<(kBytes - 1) / sizeof(Word) + 1, kIsTransposed> words(front_);
        words.template put<kBounds.bases()>(bases_, basesAt_);
        words.template put<kBounds.anchors()>(anchors_, anchorsAt_);
        // Joins every two samples before they are put into `words`, if both fit a word.
        constexpr int kJoined = 2 * kBytes <= kWordBits ? 2 : 1;
        V at = sub<Word>(slotsAt_, slotBits_);
        const V step = kJoined == 2 ? add<Word>(slotBits_, slotBits_) : slotBits_;
        const auto put = [&]<int kSlot>() HWY_ATTR {
            const V fields =
                kJoined == 1 ? fields_[kSlot] : bitOr(fields_[kSlot], shiftLeftBy<Word>(fields_[kSlot + 1], slotBits_));
            words.template put<kBounds.samples(kSlot, kJoined)>(fields, at);
            at = add<Word>(at, step);
        };
        [&]<int... kIndex>(std::integer_sequence<int, kIndex...>) HWY_ATTR {
            (put.template operator()<kIndex * kJoined>(), ...);
        }(std::make_integer_sequence<int, 8 / kJoined>());
        words.template store<kBytes>(placeOf);
    }

    const LossyFormat& format_;
    const LayoutFinder<kClass>& layouts_;
    bool mergesLowest_, isFloat_;
    V dropped_;

    V samples_[kRegionSamples];  ///< Signed samples have their sign bit flipped, so that unsigned comparisons work.
    V minimum_, anchor_, mode_, base_;
    QuarterLayouts layout_;
    /// The stored bits of each sample. Quantised quarters don't use element 0: they have codes for seven samples, as
    /// the smallest is stored as the minimum.
    V fields_[kRegionSamples];
    // The members below have one number for each quarter.
    V slotBits_, slotsAt_;  ///< The size of a stored element of `fields_`, and where `fields_[1]` starts, in bits.
    V front_;               ///< The first bits of the quarter, which tell the modes of its components.
    V basesAt_, bases_, anchorsAt_, anchors_;
};

template <CodecClass kClass, bool kIsSigned>
ZQV_STAGE void writeLossy(const SubblockFormat& format, const V* samples, LossySubblocks& lossy) {
    std::fill_n(lossy.places + lossy.count, kTogether - 1, lossy.places[lossy.count - 1]);
    // Not a member of the writer, so that a compiler can keep the writer's members in registers.
    const LayoutFinder<kClass> layouts(*format.lossy);
    QuarterWriter<kClass, kIsSigned> writer(format, layouts);
    for (unsigned i = 0; i < lossy.count; i += kTogether) {
        if (const unsigned fallbacks = writer.write(samples, lossy.starts >> 8 * i, lossy.places + i)) [[unlikely]] {
            for (unsigned k = 0; k < kTogether && i + k < lossy.count; ++k) {
                *lossy.headers[i + k] |= fallbacks >> k * kRegions & lowOnes(kRegions);
            }
        }
    }
}

template <CodecClass kClass>
HWY_INLINE void writeLossy(const SubblockFormat& format, const V* samples, LossySubblocks& lossy) {
    using enum eZQVTextureFormatComponentType;
    if (format.componentType == Snorm || format.componentType == Sint) {
        writeLossy<kClass, true>(format, samples, lossy);
    } else {
        writeLossy<kClass, false>(format, samples, lossy);
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
