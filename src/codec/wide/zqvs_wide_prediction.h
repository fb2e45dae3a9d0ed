// What the lossless writer and reader have in common: the values of a group of subblocks, and how samples are
// predicted.
#pragma once

#include "codec/wide/zqvs_wide_samples.h"
#include "codec/zqvs_predictor_mode.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// Subblocks that are coded together.
inline constexpr unsigned kGroupSubblocks = 8;

/// `Base`, `Neighbor`, and the one more that a class has: `Plane`, or `Base` for the differences to the reference.
inline constexpr unsigned kTrials = 3;

/// What the choice sees of a subblock: one sample for each trial, and a last one that does not matter.
inline constexpr unsigned kTrialSamples = kTrials + 1;
inline constexpr unsigned kTrialLanes = kTrialSamples * kMaxComponents;

/// By mode, all ones or zero. A lookup takes a fraction of the time that a comparison and its mask do.
template <class Predicate>
constexpr Table<uint8_t> makeModeMasks(Predicate predicate) {
    return makeTable<uint8_t>([=](unsigned i) { return predicate(i % 16) ? 0xFF : 0; });
}
inline constexpr auto kHasReductions = makeModeMasks([](unsigned mode) { return (mode & Mode::kHasReductions) != 0; });
inline constexpr auto kHasOffset = makeModeMasks([](unsigned mode) { return (mode & Mode::kHasOffset) != 0; });

constexpr unsigned parentOf(unsigned sample) {
    return positionOfSample(sample).getNeighbor().storedIndex();
}
template <class T>
inline constexpr auto kParentPlaces = makePlaces<T>(parentOf);
template <class T>
inline constexpr auto kGrandparentPlaces = makePlaces<T>([](unsigned sample) { return parentOf(parentOf(sample)); });
template <class T>
inline constexpr unsigned kRootPlace = placeOf<T>(kNeighborRoot.storedIndex());

/// A value for each component of each subblock, in as many lanes as the choice sees.
template <class T>
class GroupValues {
public:
    using Word = SampleWord<T>;

    Word operator[](unsigned subblock) const { return words_[subblock][0]; }
    /// The first two of its samples.
    uint64_t firstTwo(unsigned subblock) const {
        return loadUnaligned<uint64_t>(reinterpret_cast<const uint8_t*>(&words_[subblock]));
    }
    /// The first `kTrialSamples` of them.
    HWY_INLINE void storeOne(unsigned subblock, Wide<Word> samples) {
        if constexpr (sizeof(T) == 1) {
            _mm_store_si128(reinterpret_cast<__m128i*>(&words_[subblock]), _mm512_castsi512_si128(samples.raw));
        } else {
            _mm256_store_si256(reinterpret_cast<__m256i*>(&words_[subblock]), _mm512_castsi512_si256(samples.raw));
        }
    }

    HWY_INLINE Wide<T> repeat(unsigned subblock) const { return as<T>(splat<Word>(words_[subblock][0])); }
    /// Each sample throughout a quarter.
    HWY_INLINE Wide<T> spread(unsigned subblock) const {
        static_assert(sizeof(T) == 1);
        static constexpr auto kBytes =
            makeTable<uint8_t>([](unsigned i) { return i / kWideQuarterBytes * sizeof(Word) + i % sizeof(Word); });
        return lookUp(as<uint8_t>(hn::LoadDup128(kWide<Word>, words_[subblock].data())), load(kBytes));
    }
    HWY_INLINE Wide<T> loadFrom(unsigned first) const { return as<T>(hn::Load(kWide<Word>, words_[first].data())); }
    HWY_INLINE void storeFrom(unsigned first, Wide<T> values) {
        hn::Store(as<Word>(values), kWide<Word>, words_[first].data());
    }

private:
    alignas(kWideBytes) std::array<Word, kTrialSamples> words_[kGroupSubblocks];
};

/// The reference in each lane, or zero where the class tries no difference.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE Wide<T> referenceOf(Wide<T> samples) {
    static constexpr auto kBytes = makeTable<uint8_t>([](unsigned i) {
        constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
        constexpr unsigned kZeroByte = 0x80;
        const unsigned lane = i % kWideQuarterBytes / sizeof(T), component = lane % kMaxComponents;
        const unsigned source = lane - component + kInfo.referenceComponent;
        return kInfo.triesDecorrelated[component] ? source * sizeof(T) + i % sizeof(T) : kZeroByte;
    });
    const Wide<T> references = as<T>(lookUp(as<uint8_t>(samples), load(kBytes)));
    return kFillsLanes<kClass> ? references : references & load(kValueMask<kClass>);
}

/// How far a plane lies above the first sample, from the two slopes that its stream holds.
template <CodecClass kClass>
HWY_INLINE WideSubblock<LaneOf<kClass>> planeOf(unsigned slopes) {
    using T = LaneOf<kClass>;
    constexpr unsigned kBits = kInfoOf<kClass>.compBits[0] / 2, kSign = 1u << (kBits - 1);
    constexpr unsigned kWordsPerSample = sizeof(SampleWord<T>) / sizeof(uint16_t);
    static constexpr auto makeFactors = [](auto coordinateOf) {
        return makeTable<uint16_t, kSubblockSamples * kWordsPerSample>([=](unsigned i) {
            return i % kWordsPerSample == 0 ? coordinateOf(positionOfSample(sampleAt<T>(i / kWordsPerSample))) : 0;
        });
    };
    static constexpr auto kColumns = makeFactors([](Position position) { return position.x; });
    static constexpr auto kRows = makeFactors([](Position position) { return position.y; });
    const auto gradientX = splat<uint16_t>(((slopes & lowOnes(kBits)) ^ kSign) - kSign);
    const auto gradientY = splat<uint16_t>((slopes >> kBits ^ kSign) - kSign);
    WideSubblock<T> plane;
    ZQV_UNROLL
    for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
        plane[i] = as<T>(load(kColumns, i) * gradientX + load(kRows, i) * gradientY) & load(kValueMask<kClass>);
    }
    return plane;
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
