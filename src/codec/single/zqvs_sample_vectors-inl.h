// The codec's vector functions. A sample is four adjacent lanes, one for each component, so a vector holds four, two or
// one samples, and each step handles all components. A vector "per component" has one value for each component, and
// repeats these four values for every sample.

#include <bit>

#include <hwy/highway.h>

#include "codec/format/zqvs_subblock.h"

// Unrolling keeps a subblock in registers. For emulated vectors, it would only slow down compiling.
#undef ZQV_UNROLL
#undef ZQV_VECTOR_INLINE
#if HWY_TARGET == HWY_EMU128
#define ZQV_UNROLL
#define ZQV_VECTOR_INLINE inline
#else
#define ZQV_UNROLL _Pragma("GCC unroll 32")
#define ZQV_VECTOR_INLINE HWY_INLINE
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

inline constexpr size_t kVectorBytes = 16;

template <class T>
using Vector = hn::Vec128<T>;
template <class T>
using LaneMask = hn::Mask128<T>;
template <class T>
inline constexpr hn::Full128<T> kTag{};

template <class T>
inline constexpr unsigned kLaneBits = 8 * sizeof(T);
template <class T>
inline constexpr unsigned kSamplesPerVector = kVectorBytes / sizeof(PerComponent<T>);
template <class T>
inline constexpr unsigned kVectorsPerRegion = kRegionSamples / kSamplesPerVector<T>;
template <class T>
inline constexpr unsigned kVectorsPerSubblock = kRegions * kVectorsPerRegion<T>;

template <class T>
using Subblock = std::array<Vector<T>, kVectorsPerSubblock<T>>;

template <class T>
struct alignas(kVectorBytes) LaneArray : std::array<T, kVectorBytes / sizeof(T)> {};

template <class T, class LaneValue>
constexpr LaneArray<T> makeLanes(LaneValue valueOfLane) {
    LaneArray<T> lanes{};
    for (unsigned lane = 0; lane < lanes.size(); ++lane) {
        lanes[lane] = static_cast<T>(valueOfLane(lane));
    }
    return lanes;
}

template <class T>
ZQV_VECTOR_INLINE Vector<T> load(const LaneArray<T>& lanes) {
    return hn::Load(kTag<T>, lanes.data());
}

template <class T>
ZQV_VECTOR_INLINE LaneArray<T> lanesOf(Vector<T> vector) {
    LaneArray<T> lanes;
    hn::Store(vector, kTag<T>, lanes.data());
    return lanes;
}

template <class T>
ZQV_VECTOR_INLINE Vector<T> splat(unsigned value) {
    return hn::Set(kTag<T>, static_cast<T>(value));
}

template <class To, class From>
ZQV_VECTOR_INLINE Vector<To> as(Vector<From> vector) {
    return hn::BitCast(kTag<To>, vector);
}

template <class T>
ZQV_VECTOR_INLINE LaneMask<T> isZero(Vector<T> vector) {
    return vector == hn::Zero(kTag<T>);
}

template <class T>
ZQV_VECTOR_INLINE bool any(LaneMask<T> mask) {
    return !hn::AllFalse(kTag<T>, mask);
}

template <class T>
ZQV_VECTOR_INLINE Vector<T> shuffleBytes(Vector<T> vector, Vector<uint8_t> indices) {
    return as<T>(hn::TableLookupBytes(as<uint8_t>(vector), indices));
}

template <class T>
ZQV_VECTOR_INLINE LaneMask<T> isComponent(unsigned component) {
    static constexpr auto kComponents = makeLanes<T>([](unsigned lane) { return lane % kMaxComponents; });
    return load(kComponents) == splat<T>(component);
}

template <class T>
ZQV_VECTOR_INLINE Vector<T> repeatSample(Vector<T> vector, unsigned sample) {
    static constexpr size_t kBytes = sizeof(PerComponent<T>);
    static constexpr auto kFirstSample = makeLanes<uint8_t>([](unsigned byte) { return byte % kBytes; });
    if constexpr (kSamplesPerVector<T> == 1) {
        return vector;
    } else {
        return shuffleBytes(vector, load(kFirstSample) + splat<uint8_t>(sample * kBytes));
    }
}

template <Position kPosition, class T>
ZQV_VECTOR_INLINE Vector<T> sampleAt(const Subblock<T>& samples) {
    constexpr unsigned kIndex = kPosition.storedIndex();
    return repeatSample(samples[kIndex / kSamplesPerVector<T>], kIndex % kSamplesPerVector<T>);
}

/// The byte shuffle that repeats one component throughout each sample.
template <class T>
ZQV_VECTOR_INLINE Vector<uint8_t> componentShuffle(unsigned component) {
    static constexpr auto kFirstComponent =
        makeLanes<uint8_t>([](unsigned byte) { return byte - byte % sizeof(PerComponent<T>) + byte % sizeof(T); });
    return load(kFirstComponent) + splat<uint8_t>(component * sizeof(T));
}

enum class Fold { Min, Max, Sum };

/// Minimum and maximum compare signed values.
template <Fold kFold, class T>
ZQV_VECTOR_INLINE Vector<T> combine(Vector<T> a, Vector<T> b) {
    using Signed = hwy::MakeSigned<T>;
    if constexpr (kFold == Fold::Min) {
        return as<T>(hn::Min(as<Signed>(a), as<Signed>(b)));
    } else if constexpr (kFold == Fold::Max) {
        return as<T>(hn::Max(as<Signed>(a), as<Signed>(b)));
    } else {
        return a + b;
    }
}

/// One value for each component of each 4 x 2 region of a subblock. A region's values are laid out like one sample.
template <class T>
using PerRegion = std::array<Vector<T>, kRegions / kSamplesPerVector<T>>;

/// One region's values, repeated throughout the vector.
template <class T>
ZQV_VECTOR_INLINE Vector<T> ofRegion(const PerRegion<T>& values, unsigned region) {
    return repeatSample(values[region / kSamplesPerVector<T>], region % kSamplesPerVector<T>);
}

/// Combines the lower half of each vector with its upper half. Interleaves the two results in units of type `Unit`.
template <Fold kFold, class Unit, class T>
ZQV_VECTOR_INLINE Vector<T> foldPair(Vector<T> a, Vector<T> b) {
    return combine<kFold>(as<T>(hn::InterleaveLower(kTag<Unit>, as<Unit>(a), as<Unit>(b))),
                          as<T>(hn::InterleaveUpper(kTag<Unit>, as<Unit>(a), as<Unit>(b))));
}

template <Fold kFold, class T>
ZQV_VECTOR_INLINE PerRegion<T> foldEachRegion(const Subblock<T>& samples) {
    std::array<Vector<T>, kRegions> folded;
    ZQV_UNROLL
    for (unsigned i = 0; i < samples.size(); ++i) {
        Vector<T>& region = folded[i / kVectorsPerRegion<T>];
        region = i % kVectorsPerRegion<T> == 0 ? samples[i] : combine<kFold>(region, samples[i]);
    }
    if constexpr (kSamplesPerVector<T> == 4) {
        return {foldPair<kFold, uint64_t>(foldPair<kFold, uint32_t>(folded[0], folded[1]),
                                          foldPair<kFold, uint32_t>(folded[2], folded[3]))};
    } else if constexpr (kSamplesPerVector<T> == 2) {
        return {foldPair<kFold, uint64_t>(folded[0], folded[1]), foldPair<kFold, uint64_t>(folded[2], folded[3])};
    } else {
        return folded;
    }
}

/// Combines the values of all regions to one for each component.
template <Fold kFold, class T>
ZQV_VECTOR_INLINE Vector<T> foldRegions(const PerRegion<T>& values) {
    Vector<T> folded = values[0];
    ZQV_UNROLL
    for (unsigned i = 1; i < values.size(); ++i) {
        folded = combine<kFold>(folded, values[i]);
    }
    if constexpr (kSamplesPerVector<T> >= 2) {
        folded = combine<kFold>(folded, as<T>(hn::Shuffle1032(as<uint32_t>(folded))));
    }
    if constexpr (kSamplesPerVector<T> == 4) {
        folded = combine<kFold>(folded, as<T>(hn::Shuffle2301(as<uint32_t>(folded))));
    }
    return folded;
}

template <class T>
ZQV_VECTOR_INLINE unsigned sumOfComponents(Vector<T> perComponent) {
    const LaneArray<T> lanes = lanesOf(perComponent);
    return lanes[0] + lanes[1] + lanes[2] + lanes[3];
}

/// Differences below 0 become 0. Bit counts fit the lowest byte of each lane, so only that is used.
template <class T>
ZQV_VECTOR_INLINE Vector<T> subtractCounts(Vector<T> count, Vector<T> less) {
    return as<T>(hn::SaturatedSub(as<uint8_t>(count), as<uint8_t>(less)));
}

template <class T>
inline constexpr auto kFirstBitOfByte = makeLanes<uint8_t>([](unsigned byte) { return byte % sizeof(T) * 8; });

template <class T>
ZQV_VECTOR_INLINE Vector<T> bitLength(Vector<T> value) {
    static constexpr auto kLowNibble = makeLanes<uint8_t>([](unsigned n) { return std::bit_width(n); });
    static constexpr auto kHighNibble = makeLanes<uint8_t>([](unsigned n) { return std::bit_width(n << 4); });
    const Vector<uint8_t> bytes = as<uint8_t>(value);
    Vector<uint8_t> length = hn::Max(shuffleBytes(load(kLowNibble), bytes & splat<uint8_t>(0xF)),
                                     shuffleBytes(load(kHighNibble), hn::ShiftRight<4>(bytes)));
    if constexpr (sizeof(T) == 1) {
        return length;
    } else {
        length = hn::IfThenZeroElse(isZero(bytes), length + load(kFirstBitOfByte<T>));
        if constexpr (sizeof(T) == 4) {
            length = hn::Max(length, as<uint8_t>(hn::ShiftRight<16>(as<T>(length))));
        }
        return as<T>(hn::Max(length, as<uint8_t>(hn::ShiftRight<8>(as<T>(length))))) & splat<T>(0xFF);
    }
}

/// A mask of the `count` lowest bits of each lane. Larger counts give the whole lane.
template <class T>
ZQV_VECTOR_INLINE Vector<T> lowLaneBits(Vector<T> count) {
    static constexpr auto kMasks = makeLanes<uint8_t>([](unsigned n) { return (1u << n) - 1; });
    static constexpr auto kLowestByte = makeLanes<uint8_t>([](unsigned byte) { return byte - byte % sizeof(T); });
    Vector<uint8_t> inByte = as<uint8_t>(count);
    if constexpr (sizeof(T) > 1) {
        inByte = hn::SaturatedSub(shuffleBytes(inByte, load(kLowestByte)), load(kFirstBitOfByte<T>));
    }
    return as<T>(shuffleBytes(load(kMasks), hn::Min(inByte, splat<uint8_t>(8))));
}

template <class T>
ZQV_VECTOR_INLINE Vector<T> topBitOf(Vector<T> fieldMask) {
    return hn::AndNot(hn::ShiftRight<1>(fieldMask), fieldMask);
}

/// `field` must have no bits above `signBit`.
template <class T>
ZQV_VECTOR_INLINE Vector<T> signExtend(Vector<T> field, Vector<T> signBit) {
    return (field ^ signBit) - signBit;
}

/// For each sample of a subblock, the index of the sample that replaces it, or `kNoSample` to set it to 0.
using SampleOrder = std::array<uint8_t, kSubblockSamples>;
inline constexpr uint8_t kNoSample = 0xFF;

/// Carries out a `SampleOrder` by byte shuffles. Each step moves samples from one source vector to one result vector.
template <class T>
struct SampleShuffles {
    struct Step {
        unsigned to = 0;
        unsigned from = 0;
        LaneArray<uint8_t> indices{};
        bool takesAll = false;
    };

    constexpr explicit SampleShuffles(const SampleOrder& order) {
        constexpr size_t kBytes = sizeof(PerComponent<T>);
        constexpr uint8_t kZeroByte = 0x80;
        constexpr auto kWholeVector = makeLanes<uint8_t>([](unsigned byte) { return byte; });
        for (unsigned to = 0; to < kVectorsPerSubblock<T>; ++to) {
            for (unsigned from = 0; from < kVectorsPerSubblock<T>; ++from) {
                bool needed = false;
                const auto indices = makeLanes<uint8_t>([&](unsigned byte) {
                    const unsigned source = order[to * kSamplesPerVector<T> + byte / kBytes];
                    const bool isHere = source / kSamplesPerVector<T> == from;
                    needed |= isHere;
                    return isHere ? source % kSamplesPerVector<T> * kBytes + byte % kBytes : kZeroByte;
                });
                if (needed) {
                    steps[count++] = {to, from, indices, indices == kWholeVector};
                }
            }
        }
    }

    std::array<Step, kSubblockSamples> steps{};
    unsigned count = 0;
};

template <const SampleOrder& kOrder, class T>
ZQV_VECTOR_INLINE Subblock<T> reorder(const Subblock<T>& samples) {
    static constexpr SampleShuffles<T> kShuffles(kOrder);
    Subblock<T> result;
    ZQV_UNROLL
    for (Vector<T>& vector : result) {
        vector = hn::Zero(kTag<T>);
    }
    ZQV_UNROLL
    for (unsigned i = 0; i < kShuffles.count; ++i) {
        const auto& step = kShuffles.steps[i];
        if (step.takesAll) {
            result[step.to] = samples[step.from];
        } else {
            result[step.to] |= as<T>(hn::TableLookupBytesOr0(as<uint8_t>(samples[step.from]), load(step.indices)));
        }
    }
    return result;
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
