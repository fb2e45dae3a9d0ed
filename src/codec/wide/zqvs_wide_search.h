// The trials of the lossless coder and the choice among them. The trials take one subblock at a time. The choice needs
// only a few values of each, so there several subblocks share a vector.
#pragma once

#include "codec/wide/zqvs_wide_prediction.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

template <class T>
inline constexpr unsigned kSharingSubblocks = kWideLanes<T> / kTrialLanes;

/// By how many bits a region's residuals can be narrower than the component's.
inline constexpr unsigned kMaxReduction = 3;

constexpr unsigned trialOfLane(unsigned lane) {
    return lane % kTrialLanes / kMaxComponents;
}

/// The lanes of one trial, for all lanes of its subblock.
template <class T, unsigned kTrial>
inline constexpr auto kLanesOfTrial = makeTable<T>(
    [](unsigned i) { return i / kTrialLanes * kTrialLanes + kTrial * kMaxComponents + i % kMaxComponents; });

template <class T>
HWY_INLINE Wide<T> takeLanes(Wide<T> values, Wide<T> lanes) {
    return lookUp(values, lanes);
}

/// The sum over each sample's lanes, at the bottom of two samples or one. Each two samples are the same.
template <class T>
HWY_INLINE Wide<T> sumOfComponents(Wide<T> samples) {
    return as<T>(hn::ShiftRight<1>(hn::SumsOf8(samples)));
}

/// The residuals of the trials that were taken.
template <class T>
HWY_INLINE WideSubblock<T> chosenResiduals(const std::array<WideSubblock<T>, kTrials>& residuals, Wide<T> takesSecond,
                                           Wide<T> takesThird) {
    WideSubblock<T> chosen;
    ZQV_UNROLL
    for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
        chosen[i] = hn::IfVecThenElse(takesThird, residuals[2][i],
                                      hn::IfVecThenElse(takesSecond, residuals[1][i], residuals[0][i]));
    }
    return chosen;
}

/// What every trial of `kSharingSubblocks` comes to, in its lanes.
template <class T>
struct TrialResults {
    Wide<T> cost;
    Wide<T> mode;
    Wide<T> width;
    Wide<T> reductions;  ///< Those of all regions
    Wide<T> offset;
};

/// What the choice finds for the components of `kSharingSubblocks`, throughout the lanes of each subblock.
template <class T>
struct WideChoice {
    Wide<T> takesSecond, takesThird;  ///< All ones where a trial is taken. The third goes first
    Wide<T> mode;
    Wide<T> width;
    Wide<T> base;
    Wide<T> reductions;  ///< Those of all regions
    Wide<T> offset;
};

template <CodecClass kClass>
class WideSearch {
public:
    using T = LaneOf<kClass>;

    HWY_INLINE void runTrials(unsigned subblock, const WideSubblock<T>& pixels) {
        samples[subblock] = pixels;
        auto& [fromFirst, fromParent, last] = residuals[subblock];
        const Wide<T> first = as<T>(repeatFirst(as<Word>(pixels[0])));
        fromParent = pixels - as<T>(take(as<Word>(pixels), kParentPlaces<T>));
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            fromFirst[i] = pixels[i] - first;
            last[i] =
                fromFirst[i] - referenceOf<kClass>(fromFirst[i]);  // the differences' residuals: subtracting is linear
        }
        if constexpr (kInfo.triesPlane) {
            last = last - findPlane(subblock);
        }
        foldTrials([](auto a, auto b) HWY_ATTR { return hn::Max(a, b); }, subblock, highest_);
        foldTrials([](auto a, auto b) HWY_ATTR { return hn::Min(a, b); }, subblock, lowest_);

        // In the stream the first sample takes the slot of the root, whose residual is not stored.
        constexpr unsigned kVector = kRootPlace<T> / kWideLanes<Word>, kLane = kRootPlace<T> % kWideLanes<Word>;
        fromParent[kVector] = as<T>(hn::IfThenElse(
            lanes<Word>(uint64_t{1} << kLane), repeatFirst(as<Word>(fromParent[0])), as<Word>(fromParent[kVector])));
        static constexpr auto kBasePlaces = makeTable<Word>([](unsigned i) { return i == 1 ? kRootPlace<T> : 0; });
        trialBases_.storeOne(subblock, take(as<Word>(pixels), kBasePlaces)[0]);
    }

    /// For `kSharingSubblocks` from `first` on.
    HWY_INLINE TrialResults<T> compareTrials(unsigned first) const {
        const auto highest = transposeQuarters(&highest_[first]);
        const auto lowest = transposeQuarters(&lowest_[first]);
        const auto top = hn::Max(hn::Max(highest[0], highest[1]), hn::Max(highest[2], highest[3]));
        const auto bottom = hn::Min(hn::Min(lowest[0], lowest[1]), hn::Min(lowest[2], lowest[3]));
        const Wide<T> rangeLength = bitLength(as<T>(top - bottom));
        Wide<T> width = fieldWidth<kClass>(rangeLength);
        if constexpr (kInfo.triesPlane) {  // `Flat` would lose the slopes
            width = hn::Max(width, load(kLeastWidth));
        }

        // A region's reduction, unless its residuals need the whole width or even an offset.
        std::array<Wide<T>, kRegions> reduction;
        Wide<T> widest = hn::Zero(kWide<T>);
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegions; ++i) {
            const auto changes = (highest[i] ^ (highest[i] + highest[i])) | (lowest[i] ^ (lowest[i] + lowest[i]));
            const Wide<T> needed = fieldWidth<kClass>(bitLength(as<T>(changes)));
            widest = hn::Max(widest, needed);
            reduction[i] = hn::Min(hn::SaturatedSub(width, needed), splat<T>(kMaxReduction));
        }
        const auto hasOffset = widest > width;
        const Wide<T> rangeMask = lowLaneBits(rangeLength);
        const Wide<T> centred = hn::Not(rangeMask ^ topBitOf(rangeMask)) - as<T>(bottom);
        const Wide<T> offset = hn::IfThenElseZero(hasOffset, centred);
        const Wide<T> allReductions =
            reduction[0] | shiftLow<2>(reduction[1]) | shiftLow<4>(reduction[2]) | shiftLow<6>(reduction[3]);

        const Wide<T> saved = (reduction[0] + reduction[1]) + (reduction[2] + reduction[3]);
        Wide<T> cost = hn::ShiftLeft<5>(width) - width + hn::IfThenElseZero(hasOffset, width) -
                       (as<T>(lookUp(load(kSavedBits), as<uint8_t>(saved))) - reduction[0]);
        if constexpr (kInfo.triesPlane) {
            cost = hn::SaturatedAdd(cost, load(kSlopeBits));
        }
        const Wide<T> mode = load(kModes) | hn::IfThenElseZero(isZero(width), splat<T>(Mode::Flat)) |
                             as<T>(lookUp(load(kReducedMode), as<uint8_t>(saved))) |
                             hn::IfThenElseZero(hasOffset, splat<T>(Mode::kHasOffset));

        return {.cost = cost, .mode = mode, .width = width, .reductions = allReductions, .offset = offset};
    }

    /// Takes the first of the cheapest trials, for each component.
    HWY_INLINE WideChoice<T> choose(unsigned first, const TrialResults<T>& trials) {
        const Wide<T> cost = trials.cost;
        const Wide<T> lanesOf[] = {load(kLanesOfTrial<T, 0>), load(kLanesOfTrial<T, 1>), load(kLanesOfTrial<T, 2>)};
        const Wide<T> costs[] = {takeLanes(cost, lanesOf[0]), takeLanes(cost, lanesOf[1]), takeLanes(cost, lanesOf[2])};
        const Wide<T> lower = hn::Min(costs[0], costs[1]);
        const auto isSecondLower = costs[0] > costs[1], isThirdLowest = lower > costs[2];
        const Wide<T> chosen =
            hn::IfThenElse(isThirdLowest, lanesOf[2], hn::IfThenElse(isSecondLower, lanesOf[1], lanesOf[0]));
        const Wide<T> trialBase = trialBases_.loadFrom(first);
        const WideChoice<T> choice{
            .takesSecond = hn::VecFromMask(kWide<T>, isSecondLower),
            .takesThird = hn::VecFromMask(kWide<T>, isThirdLowest),
            .mode = takeLanes(trials.mode, chosen),
            .width = takeLanes(trials.width, chosen),
            .base = takeLanes(trialBase - (referenceOf<kClass>(trialBase) & load(kIsLastTrial)), chosen),
            .reductions = takeLanes(trials.reductions, chosen),
            .offset = takeLanes(trials.offset, chosen),
        };
        modes.storeFrom(first, choice.mode);
        bases.storeFrom(first, choice.base);
        bitCounts_.storeFrom(first, sumOfComponents(hn::Min(lower, costs[2])));
        return choice;
    }

    /// Only a flat component has no residuals, and only a decorrelated one can be flat and yet vary.
    bool isConstant(unsigned subblock) const {
        return modes[subblock] == static_cast<Word>(Mode::Flat * (~Word{0} / lowOnes(kLaneBits<T>)));
    }
    /// The chosen bases without gaps between them.
    uint64_t packedBase(unsigned subblock) const {
        constexpr bool kHasGaps = kValueBits<kClass> != static_cast<Word>(~Word{0});
        return kHasGaps ? _pext_u64(bases[subblock], kValueBits<kClass>) : bases[subblock];
    }

    /// The bits of the stream behind its head.
    unsigned bitCount(unsigned subblock) const { return static_cast<uint32_t>(bitCounts_[subblock]); }
    /// A bit for each subblock that has more of them.
    HWY_INLINE unsigned longerThan(unsigned bits) const {
        constexpr unsigned kFirstOfEach = 0x1111;
        unsigned longer = 0;
        ZQV_UNROLL
        for (unsigned i = 0; i < kGroupSubblocks; i += kSharingSubblocks<T>) {
            const auto isLonger = as<uint32_t>(bitCounts_.loadFrom(i)) > splat<uint32_t>(bits);
            longer |= _pext_u32(isLonger.raw, kFirstOfEach) << i;
        }
        return longer;
    }

    // Known after the trials.
    WideSubblock<T> samples[kGroupSubblocks];
    std::array<WideSubblock<T>, kTrials> residuals[kGroupSubblocks];
    uint16_t slopes[kGroupSubblocks];  ///< As a stream holds them

    // Known after the choice.
    GroupValues<T> modes;
    GroupValues<T> bases;

private:
    using Word = SampleWord<T>;
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;

    static constexpr auto kModes = makeTable<T>([](unsigned i) {
        constexpr unsigned kLast = kInfo.triesPlane ? Mode::Plane : Mode::Base | Mode::kDecorrelated;
        return std::array<unsigned, kTrialSamples>{Mode::Base, Mode::Neighbor, kLast}[trialOfLane(i)];
    });
    static constexpr auto kIsLastTrial = makeTable<T>([](unsigned i) { return trialOfLane(i) == 2 ? ~0u : 0; });
    static constexpr auto kLeastWidth = makeTable<T>([](unsigned i) { return trialOfLane(i) == 2; });
    static constexpr auto kSlopeBits =
        makeTable<T>([](unsigned i) { return trialOfLane(i) == 2 ? kInfo.compBits[i % kMaxComponents] : 0; });

    // By the sum of a component's reductions.
    static constexpr auto kReducedMode =
        makeTable<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0 : Mode::kHasReductions; });
    static constexpr auto kSavedBits = makeTable<uint8_t>([](unsigned i) {
        constexpr unsigned kFieldBits = 2 * kRegions;
        return i % 16 == 0 ? 0 : i % 16 * kRegionSamples - kFieldBits;
    });

    /// Folds the samples of each quarter.
    template <class Fold>
    HWY_INLINE void foldTrials(Fold fold, unsigned subblock, Wide<std::make_signed_t<T>>* folded) {
        using S = std::make_signed_t<T>;
        const auto foldHalves = [&](Wide<S> a, Wide<S> b) HWY_ATTR {  // of each quarter, one behind the other
            const auto low = hn::InterleaveLower(as<uint64_t>(a), as<uint64_t>(b));
            return fold(as<S>(low), as<S>(hn::InterleaveUpper(kWide<uint64_t>, as<uint64_t>(a), as<uint64_t>(b))));
        };
        std::array<Wide<S>, kTrials> trials;
        ZQV_UNROLL
        for (unsigned i = 0; i < kTrials; ++i) {
            const auto residuals = as<S>(this->residuals[subblock][i]);
            trials[i] = fold(residuals[0], residuals[1]);
        }
        const Wide<S> firsts = foldHalves(trials[0], trials[1]);
        const Wide<S> last = fold(trials[2], as<S>(hn::Shuffle1032(as<uint32_t>(trials[2]))));
        const auto a = as<uint32_t>(firsts), b = as<uint32_t>(last);
        folded[subblock] = fold(as<S>(evenWords(a, b)), as<S>(oddWords(a, b)));
    }

    /// The slopes are those from the first sample to its neighbours. One that does not fit its field wraps.
    HWY_INLINE WideSubblock<T> findPlane(unsigned subblock) {
        constexpr unsigned kSlopeBits = kInfo.compBits[0] / 2;
        const auto slopeTo = [&](Position position) {
            return static_cast<uint16_t>(sampleOf(subblock, placeOf<T>(position.storedIndex())) -
                                         sampleOf(subblock, 0)) &
                   lowOnes(kSlopeBits);
        };
        const uint32_t x = slopeTo({1, 0}), y = slopeTo({0, 1});
        slopes[subblock] = static_cast<uint16_t>(x | y << kSlopeBits);
        return planeOf<kClass>(slopes[subblock]);
    }

    Word sampleOf(unsigned subblock, unsigned place) const {
        return loadUnaligned<Word>(reinterpret_cast<const uint8_t*>(&samples[subblock]) + place * sizeof(Word));
    }

    /// By region. Each quarter has a sample for each trial.
    Wide<std::make_signed_t<T>> highest_[kGroupSubblocks];
    Wide<std::make_signed_t<T>> lowest_[kGroupSubblocks];
    GroupValues<T> trialBases_;
    GroupValues<T> bitCounts_;  ///< At the bottom of each word
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
