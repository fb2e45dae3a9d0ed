// Decodes the quarters of lossy subblocks. The fields before the samples are read for several quarters at once.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// How to decode the samples in several quarters of lossy subblocks.
struct QuarterCodes {
    HWY_INLINE QuarterCodes() {}

    QuarterSlots slots;
    FieldSplit split;
    /// The index of each component's lowest sample, which has no code. `kRegionSamples` or more if no index is stored.
    V anchor;
    V atAnchor;
    V hasBase;      ///< All ones if the component's stored minimum is not 0, otherwise 0.
    V firstMiddle;  ///< What code 0 stands for if `hasBase`: the middle of the lowest step.
    V topCode;      ///< The code of the highest value that the component can have. All ones if there is none.
    V codeOfZero;   ///< The code of 0 in a signed format. All ones if there is none.
    /// If not 0, the lowest stored bit of truncated samples. Samples in which it is set are decoded to 1 less than the
    /// middle of the values that they can stand for.
    V oddBit;
};

template <CodecClass kClass>
class QuarterReader {
public:
    /// The lossy formats of `kClass`, from the largest to the smallest.
    static constexpr const auto& kFormats = QuarterComponents<kClass>::kFormats;
    static constexpr size_t kMostBytes = kFormats[0].quarterBytes, kLeastBytes = kFormats[2].quarterBytes;
    static constexpr bool kIsShort = kLeastBytes < kReadBytes;
    static_assert(!kIsShort || kMostBytes <= std::min<size_t>(2 * kLeastBytes, kReadBytes),
                  "two pieces of the least size cover any short quarter");
    static constexpr bool kHasLongHead = QuarterBounds(kFormats[0]).anchors().end > 64;

    /// The first 8 bytes of several subblocks' quarters, or 16 if the fields before the samples can be longer.
    struct Head {
        HWY_INLINE Head() {}
        template <class At>
        HWY_INLINE explicit Head(At at)
            : first(load64([&](unsigned block, unsigned word) HWY_ATTR { return at(block, word); })) {
            if constexpr (sizeof(Lane) == 1) {
                second = load64([&](unsigned block, unsigned word) HWY_ATTR { return at(block, word + 2); });
            } else if constexpr (kHasLongHead) {
                second = load64([&](unsigned block, unsigned word) HWY_ATTR { return at(block, word) + 8; });
            }
        }

        HWY_INLINE V front() const { return sizeof(Lane) == 1 ? even32(first, second) : first; }
        HWY_INLINE Head behind(V bits) const {
            Head rest;
            if constexpr (sizeof(Lane) == 1) {
                rest.first = shiftRightBy<uint64_t>(first, interleaveLower<uint32_t>(bits, zeros()));
                rest.second = shiftRightBy<uint64_t>(second, interleaveUpper<uint32_t>(bits, zeros()));
            } else {
                rest.first = shiftRightBy<Word>(first, bits);
                if constexpr (kHasLongHead) {
                    rest.first = bitOr(rest.first, shiftLeftBy<Word>(second, sub<Word>(set<Word>(64), bits)));
                    rest.second = shiftRightBy<Word>(second, bits);
                }
            }
            return rest;
        }

        V first, second;
    };

    /// The modes of the components in each quarter, which determine how the quarter is laid out.
    struct Modes {
        HWY_INLINE Modes() {}

        Head head;
        V mode, subCode, subCodeBits;
        V layout;
    };

    explicit QuarterReader(const SubblockFormat& format)
        : quarterBits_(8 * format.lossy->quarterBytes), layouts_(*format.lossy) {
        using enum eZQVTextureFormatComponentType;
        isFloat_ = format.componentType == Float;
        isSigned_ = format.componentType == Snorm || format.componentType == Sint;
        signedZero_ = isSigned_ ? V(Components::kSignedZero) : zeros();
        dropped_ = droppedBits(*format.lossy);
    }

    /// Reads the modes of several subblocks' quarters. `at(block, word)` returns the address of the quarter whose modes
    /// go to word `word` of 128-bit block `block`.
    template <class At>
    HWY_INLINE void readModes(At at, Modes& modes) const {
        modes.head = Head(at);
        const V front = modes.head.front(), modeCode = split<Components::kModeCodeBits>(front);
        if constexpr (kFamily.hasSubCode()) {
            static constexpr auto kBias = Components::ofFamily(kFamily.modeCodeBias);
            static constexpr auto kSubCodeBits = Components::ofFamily(kModeSubCodeBits);
            static constexpr auto kSubModes =
                make<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).mode; });
            const V isShort = equal<Lane>(modeCode, zeros());
            modes.subCodeBits = bitAnd(isShort, kSubCodeBits);
            modes.subCode = Split(modes.subCodeBits)(shiftRight<Word, Components::kModeCodesEnd>(front));
            modes.mode = bitOr(bitAndNot(isShort, add<Lane>(modeCode, kBias)), lookUp(kSubModes, modes.subCode));
        } else {
            modes.mode = modeCode;
        }
        modes.layout = joinDigits<Components::kModes>(modes.mode);
    }

    /// Reads the fields before the samples of several quarters, which are `pitch` bytes apart. `fallbacks` has a bit
    /// for each quarter with truncated samples instead of codes. Returns a bit for each invalid quarter.
    HWY_INLINE unsigned readHeads(const Modes& modes, uint32_t fallbacks, size_t pitch, QuarterCodes& codes) const {
        const QuarterLayouts layout = layouts_.find(modes.mode, modes.layout);
        static constexpr auto kOrder =
            make<uint8_t>([](unsigned i) { return i % sizeof(Word) == 0 ? i % 16 / sizeof(Word) : 0x80; });
        static constexpr auto kBits = make<Word>([](unsigned i) { return 1u << quarterOf(0, i / kWordsOfBlock); });
        V isFallback = equal<Word>(bitAnd(lookUp(set<uint32_t>(fallbacks), kOrder), kBits), kBits);
        unsigned invalid = 0;
        if constexpr (Components::kHasTwoBits) {
            // The last component has 2 bits here. Valid layouts store both bits of its minimum, and invalid layouts
            // none. `baseShift` has the number of bits that aren't stored, so it is 0 for valid layouts.
            const V isValid = equal<Word>(shiftRight<Word, 3 * kLaneBits>(layout.baseShift), zeros());
            invalid = ~bitsByWord(bitOr(isFallback, isValid)) & lowOnes(kQuarters);
            isFallback = bitOr(isFallback, bitXor(isValid, set<Word>(-1)));
        }
        const V hasNoCodes = equal<Lane>(layout.codeBits, zeros());
        const V baseBits = sub<Lane>(Components::kBits, layout.baseShift);
        const V anchorBits = bitAndNot(hasNoCodes, set<Lane>(kAnchorIndexBits));
        V toBases = set<Word>(Components::kModeCodesEnd);
        if constexpr (kFamily.hasSubCode()) {
            toBases = add<Word>(toBases, sumComponents(modes.subCodeBits));
        }
        const V toAnchors = sumComponents(baseBits);
        const Head bases = modes.head.behind(toBases), anchors = bases.behind(toAnchors);
        V base = FieldSplit(baseBits, layout.baseShift)(bases.front());
        if constexpr (kFamily.hasAllOnesConstant) {
            base = bitOr(base, bitAnd(equal<Lane>(modes.subCode, set<Lane>(1)), kHighest<kClass>));
        }
        codes.anchor = bitOr(Split(anchorBits)(anchors.front()), bitAnd(hasNoCodes, set<Lane>(kRegionSamples)));
        const V headBits = add<Word>(add<Word>(toBases, toAnchors), sumComponents(anchorBits));
        V ends = set<Word>(quarterBits_ / 8), slotBits = multiplyHigh(sub<Word>(set<Word>(quarterBits_), headBits),
                                                                      set<Word>((1u << 16) / kDQuadSlots + 1));
        codes.split = FieldSplit(layout.codeBits, layout.stepShift);

        // A code stands for the middle of its step, but 0 and the lowest and highest values are restored exactly.
        const V ones = set<Lane>(-1), hasNoBase = equal<Lane>(base, zeros());
        const V halfStep = bitAndNot(hasNoCodes, halfOf(layout.stepShift));
        const V isExact = bitOr(hasNoBase, equal<Lane>(base, signedZero_));
        const V headroom = bitXor(base, kHighest<kClass>);
        const V reachesMaximum = equal<Lane>(subtractSaturated<Lane>(headroom, lowLaneBits(layout.rangeBits)), zeros());
        codes.atAnchor = add<Lane>(base, bitAndNot(isExact, min<Lane>(halfStep, halfOf(layout.baseShift))));
        codes.hasBase = bitXor(hasNoBase, ones);
        codes.firstMiddle = addSaturated<Lane>(base, halfStep);
        codes.topCode = bitOr(codes.split.mask, bitXor(bitAndNot(hasNoCodes, reachesMaximum), ones));
        codes.oddBit = zeros();
        if (isSigned_) {
            const V exceedsZero = bitXor(equal<Lane>(subtractSaturated<Lane>(base, signedZero_), zeros()), ones);
            codes.codeOfZero =
                bitOr(bitAndNot(lowLaneBits(layout.stepShift), sub<Lane>(signedZero_, base)), exceedsZero);
            codes.topCode = bitOr(codes.topCode, equal<Lane>(codes.topCode, codes.codeOfZero));
        }
        constexpr uint32_t kAnyQuarter = (kBlocks == 1 ? 1 : kBlocks == 2 ? 5 : 15) * 0x01010101;
        if (((fallbacks & kAnyQuarter) | invalid) != 0) {
            useFallbacks(isFallback, codes, slotBits, ends);
        }
        codes.slots = QuarterSlots(slotBits, ends, pitch);
        return invalid;
    }

    /// For each 128-bit block, decodes the lossy quarter at `at(block)`. The block's word `kWord` in `codes` tells how.
    template <unsigned kWord, class At>
    HWY_INLINE void decode(const QuarterCodes& codes, At at, V (&samples)[kRegionVectors]) const {
        const auto all = [](V words) HWY_ATTR { return bytesOf(hn::Broadcast<kWord>(as<Word>(words))); };
        FieldSplit split;
        split.change(codes.split, [&](V& values, V words) HWY_ATTR { values = all(words); });
        V fields[kRegionVectors + 1];
        codes.slots.template take<kIsShort, kWord>(at, split, fields);
        fields[kRegionVectors] = zeros();

        const V anchor = all(codes.anchor), atAnchor = all(codes.atAnchor), hasBase = all(codes.hasBase);
        const V firstMiddle = all(codes.firstMiddle), topCode = all(codes.topCode), oddBit = all(codes.oddBit);
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionVectors; ++i) {
            static constexpr auto kIndices = make<Lane>([](unsigned k) { return k / kMaxComponents % kWordsOfBlock; });
            const V index = add<Lane>(kIndices, set<Lane>(i * kWordsOfBlock));
            // The lowest sample, at `anchor`, has no code, and `fields` starts with an unused element instead. So the
            // codes of samples before `anchor` are one place further on.
            const V next = hn::CombineShiftRightBytes<sizeof(Word)>(Tag<uint8_t>(), fields[i + 1], fields[i]);
            const V code = selectWhere(whereGreater(anchor, index), next, fields[i]);
            V value = addSaturated<Lane>(code, min<Lane>(bitOr(code, hasBase), firstMiddle));
            value = sub<Lane>(value, min<Lane>(bitAnd(code, oddBit), set<Lane>(1)));
            if (isSigned_) {
                value = selectWhere(whereEqual(code, all(codes.codeOfZero)), signedZero_, value);
            }
            value = selectWhere(whereEqual(code, topCode), kHighest<kClass>, value);
            if constexpr (Components::kFamilyBits < kLaneBits) {
                value = min<Lane>(value, kHighest<kClass>);
            }
            value = selectWhere(whereEqual(anchor, index), atAnchor, value);
            if constexpr (Components::kFamilyBits == 16) {
                if (isFloat_) {
                    const V isFallback = equal<Lane>(anchor, set<Lane>(-1));
                    value = select(isFallback, value, moveOffSpecialFloats(value));
                }
            }
            samples[i] = bitXor(value, signedZero_);
        }
    }

private:
    using Components = QuarterComponents<kClass>;
    static constexpr const DQuadFamily& kFamily = Components::kFamily;

    /// Quantising must not turn a finite number into an infinity or a NaN, or change its sign.
    static HWY_INLINE V moveOffSpecialFloats(V value) {
        constexpr unsigned kSign = 0x8000, kInfinity = 0x7C00, kQuietNan = 0x7E00;
        const V sign = bitAnd(value, set<Lane>(kSign)), magnitude = bitXor(value, sign);
        const V isQuietNan = greater<SignedLane>(magnitude, set<Lane>(kQuietNan - 1));
        const V finite = bitOr(sign, min<Lane>(magnitude, set<Lane>(kInfinity - 1)));
        return select(isQuietNan, max<Lane>(value, set<Lane>(kSign)), finite);
    }

    /// Adapts `codes`, `slotBits` and `ends` to the quarters in `isFallback`, which store truncated samples.
    HWY_INLINE void useFallbacks(V isFallback, QuarterCodes& codes, V& slotBits, V& ends) const {
        const auto choose = [&](V& values, V ofFallback) HWY_ATTR { values = select(isFallback, ofFallback, values); };
        const V keptBits = sub<Lane>(Components::kBits, dropped_), ones = set<Lane>(-1);
        const V halfStep = isFloat_ ? zeros() : halfOf(dropped_);
        const FieldSplit split(keptBits, dropped_);
        const V sampleBits = sumComponents(keptBits);  // Also the size of all eight samples in bytes.
        choose(slotBits, sampleBits);
        choose(ends, sampleBits);
        codes.split.change(split, choose);
        choose(codes.anchor, ones);
        choose(codes.hasBase, zeros());
        choose(codes.firstMiddle, halfStep);
        choose(codes.topCode, isFloat_ ? ones : bitOr(split.mask, equal<Lane>(keptBits, zeros())));
        choose(codes.codeOfZero, signedZero_);
        choose(codes.oddBit, add<Lane>(halfStep, halfStep));
    }

    unsigned quarterBits_;
    LayoutFinder<kClass> layouts_;
    bool isFloat_, isSigned_;
    V dropped_;
    V signedZero_;  ///< What 0 is in samples, whose sign bit is flipped so that unsigned comparisons work.
};

/// Decodes the lossy `subblocks`, and reads nothing behind them. Returns those that only `SingleCoder` can decode.
template <CodecClass kClass, class Group>
HWY_NOINLINE unsigned decompressLossy(const SubblockFormat& format, unsigned subblocks, const Group& group,
                                      const TargetRows<kClass>& rows) {
    const QuarterReader<kClass> reader(format);
    const size_t quarterBytes = format.lossy->quarterBytes;
    // Quarters of less than 16 bytes are copied, because reads of 16 bytes could go beyond the compressed data.
    constexpr size_t kLeastBytes = QuarterReader<kClass>::kLeastBytes, kCopyBytes = kReadBytes;
    constexpr bool kCopies = QuarterReader<kClass>::kIsShort;
    const size_t pitch = kCopies ? kCopyBytes : quarterBytes;
    uint8_t copies[kCopies ? kGroupSubblocks * kRegions + 1 : 1][kCopyBytes];
    const uint8_t* data[kGroupSubblocks];
    unsigned numbers[kGroupSubblocks], count = 0;
    // A bit for each quarter that stores truncated samples. Each byte is for quarters that are decoded in one vector.
    uint8_t fallbacks[kGroupSubblocks * kSets];
    const auto add = [&](unsigned i) {
        data[count] = group.dataOf(i);
        if constexpr (kCopies) {
            for (unsigned quarter = 0; quarter < kRegions; ++quarter) {
                const uint8_t* const from = data[count] + quarter * quarterBytes;
                uint8_t* const to = copies[1 + count * kRegions + quarter];
                std::memcpy(to, from, kLeastBytes);
                std::memcpy(to + quarterBytes - kLeastBytes, from + quarterBytes - kLeastBytes, kLeastBytes);
            }
            data[count] = copies[1 + count * kRegions];
        }
        for (unsigned set = 0; set < kSets; ++set) {
            fallbacks[count * kSets + set] = group.headers[i] >> set;
        }
        numbers[count++] = i;
    };
    for (unsigned i : SetBits(subblocks)) {
        add(i);
    }
    const unsigned sets = count * kSets;
    while (count * kSets % kWordsOfBlock != 0) {
        add(numbers[0]);  // Repeats the first subblock to fill the last vector.
    }
    const auto dataOf = [&](unsigned set, unsigned quarter) { return data[set / kSets] + quarter * pitch; };

    // Each step is done for all subblocks before the next step, because the steps have long latencies.
    constexpr unsigned kMostVectors = kGroupSubblocks * kSets / kWordsOfBlock;
    typename QuarterReader<kClass>::Modes modes[kMostVectors];
    QuarterCodes codes[kMostVectors];
    for (unsigned i = 0; i < sets; i += kWordsOfBlock) {
        const auto at = [&](unsigned block, unsigned word) { return dataOf(i + word, quarterOf(i + word, block)); };
        reader.readModes(at, modes[i / kWordsOfBlock]);
    }
    unsigned invalid = 0;
    for (unsigned i = 0; i < sets; i += kWordsOfBlock) {
        uint32_t bits = 0;
        std::memcpy(&bits, fallbacks + i, kWordsOfBlock);
        for (unsigned bit :
             SetBits(reader.readHeads(modes[i / kWordsOfBlock], bits, pitch, codes[i / kWordsOfBlock]))) {
            invalid |= 1u << numbers[(i + bit % kWordsOfBlock) / kSets];
        }
    }
    const auto decode = [&]<unsigned kWord>(unsigned set) HWY_ATTR {
        if (set < sets) {
            V samples[kRegionVectors];
            const auto at = [&](unsigned block) { return dataOf(set, quarterOf(set, block)); };
            reader.template decode<kWord>(codes[set / kWordsOfBlock], at, samples);
            rows.write(samples, [&](unsigned block) { return Region{numbers[set / kSets], quarterOf(set, block)}; });
        }
    };
    for (unsigned i = 0; i < sets; i += kWordsOfBlock) {
        [&]<unsigned... kWord>(std::integer_sequence<unsigned, kWord...>) HWY_ATTR {
            (decode.template operator()<kWord>(i + kWord), ...);
        }(std::make_integer_sequence<unsigned, kWordsOfBlock>());
    }
    return invalid;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
