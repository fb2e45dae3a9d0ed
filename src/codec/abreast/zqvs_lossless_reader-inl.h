// Reads lossless streams and restores their samples.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// The decoder reads at most `kMostBehindStart` bytes behind the start of any stream, even a damaged one, and at most
/// `kMostBehindEnd` bytes behind the end of a valid one.
inline constexpr size_t kMostBehindStart = kFrontBytes + kSubblockSamples * sizeof(Word), kMostBehindEnd = 32;

/// How to decode several lossless subblocks. `readFields` reads this from the fields that precede their residuals.
struct Fields {
    HWY_INLINE Fields() {}  // NOLINT

    struct Region {
        HWY_INLINE Region() {}  // NOLINT

        PackedSamples samples;
        Split split;
        V sign;
        V constant;  ///< Added to every sample.
    };
    Region regions[kSideRegions];
    V isNeighbor;
    V references;  ///< Indices for `lookUp` that select what to add to each component: another one, or 0.
    V base;
    V slopes;
};

/// The first bytes of several lossless subblocks' data.
template <CodecClass kClass>
class Front {
public:
    static constexpr unsigned kWords = kFrontBytes / sizeof(Word);

    HWY_INLINE Front(const uint8_t* slot, const int16_t* starts) {
        ZQV_UNROLL
        for (unsigned i = 0; i < kWords; i += kWordsOfBlock) {
            ZQV_UNROLL
            for (unsigned k = 0; k < kWordsOfBlock; ++k) {
                words_[i + k] = loadForSides(
                    [&](unsigned block) { return slot + starts[k + kWordsOfBlock * block] + i * sizeof(Word); });
            }
            transposeWords(words_ + i);
        }
    }

    /// Returns each stream's bits from `kStart` on. Only the lowest `kBits` bits are valid, so the caller must ignore
    /// all bits above.
    template <unsigned kStart, unsigned kBits>
    HWY_INLINE V at() const {
        constexpr unsigned kWord = kStart / kWordBits, kShift = kStart % kWordBits;
        V bits = words_[kWord];
        if constexpr (kShift != 0) {
            bits = shiftRight<Word, kShift>(bits);
            if constexpr (kShift + kBits > kWordBits) {
                bits = bitOr(bits, shiftLeft<Word, kWordBits - kShift>(words_[kWord + 1]));
            }
        }
        return bits;
    }

private:
    V words_[kWords];
};

/// Reads the fields that precede the residuals in each stream. Returns a bit for each subblock whose stream could come
/// from the driver's encoder. `SingleCoder` decodes all others: damaged ones, and some that the GPU wrote.
template <CodecClass kClass>
HWY_NOINLINE unsigned readFields(const uint8_t* slot, const int16_t* starts, const int16_t* sizes,
                                 const int16_t* headers, Fields& fields) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    constexpr unsigned kModesEnd = sumOf(kInfo.modeBits) - kInfo.headerModeBits;
    constexpr unsigned kBaseBits = sumOf(kInfo.compBits), kPlaneBits = kInfo.triesPlane ? kInfo.compBits[0] : 0;
    const Front<kClass> front(slot, starts);
    V modes = front.template at<0, kModesEnd>();
    if constexpr (kInfo.headerModeBits != 0) {
        modes = bitOr(shiftLeft<Word, kInfo.headerModeBits>(modes),
                      shiftRight<Word, 8 - kInfo.headerModeBits>(loadNumbers(headers)));
    }
    static constexpr auto kAbsent =
        makePerComponent([](unsigned c) { return kInfo.compBits[c] == 0 ? unsigned{Mode::Flat} : 0; });
    const V mode = bitOr(split<kInfo.modeBits>(modes), kAbsent);
    const V code = split<kInfo.widthCodeBits>(front.template at<kModesEnd, sumOf(kInfo.widthCodeBits)>());
    const V base = split<kInfo.compBits>(front.template at<kInfo.headBits - kBaseBits, kBaseBits>());

    const V isNeighbor = hasBits<Mode::kTypeMask, Mode::Neighbor>(mode);
    const V isPlane = hasBits<Mode::kTypeMask, Mode::Plane>(mode);
    const V decorrelated = bitAnd(mode, set<Lane>(Mode::kDecorrelated));
    static constexpr auto kNeverDecorrelated =
        makePerComponent([](unsigned c) { return kInfo.triesDecorrelated[c] ? 0 : lowOnes(kLaneBits); });
    V wrong = bitAnd(decorrelated, bitOr(isNeighbor, kNeverDecorrelated));
    wrong = kInfo.triesPlane ? wrong : bitOr(wrong, isPlane);

    const V width = bitAndNot(hasBits<Mode::kTypeMask, Mode::Flat>(mode), add<Lane>(code, set<Lane>(1)));
    if constexpr (!kFillsLanes<kClass>) {
        static constexpr auto kCompBits = makePerComponent([](unsigned c) { return kInfo.compBits[c]; });
        wrong = bitOr(wrong, subtractSaturated<Lane>(width, kCompBits));
    }
    const V optional = front.template at<kInfo.headBits, kOptionalBits<kClass>>();
    const V reductionWidths = bitAnd(hasBits<Mode::kHasReductions, Mode::kHasReductions>(mode), set<Lane>(8));
    V reductions = Split(reductionWidths)(optional);
    const V reductionBits = sumComponents(reductionWidths);
    const V offsetWidths = bitAnd(hasBits<Mode::kHasOffset, Mode::kHasOffset>(mode), width),
            offsetSign = halfOf(offsetWidths);
    V behind = shiftRightBy<Word>(optional, reductionBits);
    if constexpr (kOptionalBits<kClass> > kWordBits) {
        const V rest = front.template at<kInfo.headBits + kWordBits, kOptionalBits<kClass> - kWordBits>();
        behind = bitOr(behind, shiftLeftBy<Word>(rest, sub<Word>(set<Word>(kWordBits), reductionBits)));
    }
    const V offset = sub<Lane>(bitXor(Split(offsetWidths)(behind), offsetSign), offsetSign);
    V frontBits = add<Word>(add<Word>(reductionBits, sumComponents(offsetWidths)), set<Word>(kInfo.headBits));
    if constexpr (kInfo.triesPlane) {
        fields.slopes = bitAnd(isPlane, shiftRightBy<Word>(behind, offsetWidths));
        frontBits = add<Word>(frontBits, bitAnd(isPlane, set<Word>(kPlaneBits)));
    }

    fields.isNeighbor = isNeighbor;
    fields.references = bitOr(kReferences<kClass>, bitAnd(equal<Lane>(decorrelated, zeros()), set<uint8_t>(0x80)));
    fields.base = base;
    const V fromBase = bitAndNot(isNeighbor, base);
    const V start = shiftLeft<Word, 3>(loadNumbers(starts));
    V position = add<Word>(start, frontBits), sampleBits[kSideRegions];
    reductions = joinSides(reductions, shiftRight<uint16_t, 4>(reductions));
    V reduction[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        reduction[r] = bitAnd(reductions, set<Lane>(3));
        reductions = shiftRight<uint16_t, 2>(reductions);
        Fields::Region& region = fields.regions[r];
        const V regionWidth = subtractSaturated<Lane>(width, reduction[r]);
        sampleBits[r] = sumComponents(regionWidth);
        wrong = bitOr(wrong, subtractSaturated<Lane>(reduction[r], width));
        wrong = bitOr(wrong, subtractSaturated(sampleBits[r], set<Word>(PackedSamples::kMostBits)));
        region.split = Split(regionWidth);
        region.sign = halfOf(regionWidth);
        const V excess = add<Lane>(region.sign, keepWhere(whereEqual(reduction[r], zeros()), offset));
        region.constant = sub<Lane>(fromBase, excess);
    }
    // `PackedSamples` reads a residual for every sample, but the stream leaves out the first residual. So reading
    // starts earlier by the size of one, and the first result is ignored.
    const V toRight =
        sub<Word>(shiftLeft<Word, 3>(add<Word>(sampleBits[0], sampleBits[1 % kSideRegions])), sampleBits[0]);
    position = add<Word>(position, joinSides(sub<Word>(zeros(), sampleBits[0]), leftSide(toRight)));
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        fields.regions[r].samples = PackedSamples(position, sampleBits[r]);
        position = add<Word>(position, shiftLeft<Word, 3>(sampleBits[r]));
    }
    wrong = foldSides(wrong, [](V a, V b) HWY_ATTR { return bitOr(a, b); });
    const V bytes = shiftRight<Word, 3>(add<Word>(sub<Word>(rightSide(position), start), set<Word>(7)));
    return bitsBySubblock(equal<Word>(bitOr(wrong, bitXor(bytes, loadNumbers(sizes))), zeros()));
}

/// The order in which a subblock's samples are restored: region by region, and each sample after the one from which
/// mode `Neighbor` predicts it.
inline constexpr auto kParentsFirst = [] {
    constexpr auto generationOf = [](unsigned sample) {
        unsigned generation = 0;
        for (; sample != kRoot; sample = parentOf(sample)) {
            ++generation;
        }
        return generation;
    };
    std::array<uint8_t, kSubblockSamples> order{};
    for (unsigned i = 0; i < order.size(); ++i) {
        order[i] = static_cast<uint8_t>(i);
    }
    std::ranges::sort(order, {}, [=](unsigned n) { return n / kRegionSamples * 8 + generationOf(n); });
    return order;
}();

/// For each sample, the index within its region of the sample from which mode `Neighbor` predicts it, or
/// `kRegionSamples` if that sample is `kRoot`.
inline constexpr auto kParentInRegion = [] {
    std::array<uint8_t, kSubblockSamples> parents{};
    for (unsigned n = 0; n < parents.size(); ++n) {
        parents[n] = parentOf(n) == kRoot ? kRegionSamples : parentOf(n) % kRegionSamples;
    }
    return parents;
}();

template <CodecClass kClass>
HWY_NOINLINE void rebuildSamples(const Fields& fields, const uint8_t* slot, const TargetRows<kClass>& rows,
                                 unsigned first) {
    const V isNeighbor = fields.isNeighbor, neighborBase = bitAnd(isNeighbor, fields.base);
    const Plane<kClass> plane(fields.slopes);
    const LaneSelection ofSide[] = {where(joinSides(isNeighbor, zeros())), where(joinSides(zeros(), isNeighbor))};
    V before[kRegionSamples];
    // Regions in the same pixel rows are restored in succession, as distant rows compete for places in the cache. These
    // are regions 0 and 2, and regions 1 and 3, unless pixels have two samples.
    ZQV_UNROLL
    for (const unsigned r : {0, 2, 1, 3}) {
        if (r >= kSideRegions) {
            continue;
        }
        const Fields::Region& region = fields.regions[r];
        V x[kRegionSamples];
        region.samples.take(slot, x);
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            x[i] = bitXor(region.split(x[i]), region.sign);
        }
        // In mode `Neighbor`, sample `kRoot` is stored in full and needs no residual. The residual of sample 0 takes
        // its place. In all other modes, sample 0 is stored in full.
        if (r == 0) {
            x[0] = joinSides(x[kRoot], x[0]);
        }
        const V ofRoot = add<Lane>(region.constant, neighborBase), ofOthers = region.constant;
        const auto constantOf = [&](unsigned n)
                                    HWY_ATTR { return kParentInRegion[n] == kRegionSamples ? ofRoot : ofOthers; };
        ZQV_UNROLL
        for (unsigned side = 0; side < kSides; ++side) {
            ZQV_UNROLL
            for (unsigned i = 0; i < kRegionSamples; ++i) {
                const unsigned n = kParentsFirst[(r + side * kSideRegions) * kRegionSamples + i];
                V& sample = x[n % kRegionSamples];
                if (side == 0) {
                    sample =
                        add<Lane>(sample, joinSides(constantOf(n), constantOf((n + kSideSamples) % kSubblockSamples)));
                }
                if (n == kRoot) {
                    sample = select(joinSides(isNeighbor, zeros()), fields.base, sample);
                }
                if (kParentInRegion[n] != kRegionSamples) {
                    sample = addWhere(ofSide[side], sample, x[kParentInRegion[n]]);
                }
            }
        }
        if (r == 0) {
            x[0] = select(joinSides(bitXor(isNeighbor, set<Lane>(-1)), zeros()), fields.base, x[0]);
        }
        V out[kRegionSamples];
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            out[i] = add<Lane>(x[i], lookUp(x[i], fields.references));
            if constexpr (kInfoOf<kClass>.triesPlane) {
                out[i] = add<Lane>(out[i], plane.at(r * kRegionSamples + i));
            }
            if constexpr (!kFillsLanes<kClass>) {
                out[i] = bitAnd(out[i], kHighest<kClass>);
            }
        }
        rows.write(first, r, out, before);
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
