// A subblock in vectors of 512 bits. As in the narrower coder a sample is four lanes, with each component in the top
// bits of its own. Each region has a quarter of every vector, so what holds for a region needs no spreading.
#pragma once

#include "codec/wide/zqvs_wide_vectors.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

template <CodecClass kClass>
inline constexpr const PixelFormatInfo& kInfoOf = kPixelFormatInfos[toUnderlying(kClass)];

template <CodecClass kClass>
using LaneOf = std::conditional_t<kInfoOf<kClass>.laneBytes == 1, uint8_t, uint16_t>;

/// Four lanes as one number.
template <class T>
using SampleWord = std::conditional_t<sizeof(T) == 1, uint32_t, uint64_t>;

template <class T>
inline constexpr unsigned kSubblockVectors = kSubblockSamples * sizeof(SampleWord<T>) / kWideBytes;
template <class T>
using WideSubblock = WideArray<T, kSubblockVectors<T>>;

/// A sample's number in those vectors.
template <class T>
constexpr unsigned placeOf(unsigned sample) {
    constexpr unsigned kPerQuarter = kWideQuarterBytes / sizeof(SampleWord<T>);
    return sample % kRegionSamples / kPerQuarter * kRegions * kPerQuarter + sample / kRegionSamples * kPerQuarter +
           sample % kPerQuarter;
}

template <class T>
constexpr unsigned sampleAt(unsigned place) {
    unsigned sample = 0;
    while (placeOf<T>(sample) != place) {
        ++sample;
    }
    return sample;
}

/// By place, the place of another sample.
template <class T, class Relative>
constexpr auto makePlaces(Relative relativeOf) {
    return makeTable<SampleWord<T>, kSubblockSamples>(
        [=](unsigned place) { return placeOf<T>(relativeOf(sampleAt<T>(place))); });
}

/// A value for each component, in the lanes of every sample.
template <class T, class Value>
constexpr Table<T> makePerComponent(Value valueOf) {
    return makeTable<T>([=](unsigned i) { return valueOf(i % kMaxComponents); });
}

template <class T>
inline constexpr unsigned kLaneBits = 8 * sizeof(T);

template <CodecClass kClass>
inline constexpr auto kCompBits =
    makePerComponent<LaneOf<kClass>>([](unsigned c) { return kInfoOf<kClass>.compBits[c]; });
/// Below each component, in its lane.
template <CodecClass kClass>
inline constexpr auto kUnusedBits = makePerComponent<LaneOf<kClass>>(
    [](unsigned c) { return kLaneBits<LaneOf<kClass>> - kInfoOf<kClass>.compBits[c]; });
template <CodecClass kClass>
inline constexpr auto kValueMask =
    makePerComponent<LaneOf<kClass>>([](unsigned c) { return ~lowOnes(kUnusedBits<kClass>[c]); });

/// The same for one sample.
template <CodecClass kClass>
inline constexpr uint64_t kValueBits = [] {
    uint64_t bits = 0;
    for (unsigned c = 0; c < kMaxComponents; ++c) {
        bits |= uint64_t{kValueMask<kClass>[c]} << c * kLaneBits<LaneOf<kClass>>;
    }
    return bits;
}();

template <CodecClass kClass>
inline constexpr bool kFillsLanes = std::ranges::all_of(
    kInfoOf<kClass>.compBits, [](unsigned bits) { return bits == 0 || bits == kLaneBits<LaneOf<kClass>>; });

/// A packed subblock has its samples without gaps, each as it lies in the caller's rows.
template <class T, class Unit>
struct SampleOrder {
    static constexpr unsigned kUnitsPerWord = sizeof(SampleWord<T>) / sizeof(Unit);
    static constexpr size_t kPackedVectors = std::max<size_t>(kSubblockSamples / kWideLanes<Unit>, 1);

    /// `indexOf` gives the sample's place in the packed form.
    template <class Index>
    constexpr explicit SampleOrder(Index indexOf) {
        for (unsigned sample = 0; sample < kSubblockSamples; ++sample) {
            packing[indexOf(sample)] = static_cast<Unit>(placeOf<T>(sample) * kUnitsPerWord);
            unpacking[placeOf<T>(sample) * kUnitsPerWord] = static_cast<Unit>(indexOf(sample));
        }
    }

    Table<Unit, kPackedVectors * kWideLanes<Unit>> packing{};
    Table<Unit, kSubblockSamples * kUnitsPerWord> unpacking{};
};

/// The rows hold a subblock as four pieces: one in each, or at four samples a pixel two in each.
inline constexpr unsigned kPieces = 4;

constexpr unsigned indexInPieces(unsigned sample, unsigned samplesPerPixel) {
    const unsigned runSamples = 2 * samplesPerPixel, rowSamples = samplesPerPixel == 4 ? 16 : 8;
    const Position run = positionOfSample(sample / runSamples * 2);
    return run.y * rowSamples + run.x / 2 * runSamples + sample % runSamples;
}

template <class T, class Unit>
inline constexpr SampleOrder<T, Unit> kOrdersInPieces[] = {
    SampleOrder<T, Unit>([](unsigned sample) { return indexInPieces(sample, 1); }),
    SampleOrder<T, Unit>([](unsigned sample) { return indexInPieces(sample, 2); }),
    SampleOrder<T, Unit>([](unsigned sample) { return indexInPieces(sample, 4); }),
};
template <class T, class Unit>
inline constexpr SampleOrder<T, Unit> kRawOrder([](unsigned sample) { return sample; });

/// Each two fields as one. A field has nothing above its width.
template <class T, class Pair>
HWY_INLINE Wide<Pair> joinPairs(Wide<T> fields, Wide<Pair> lowerWidths) {
    static_assert(sizeof(Pair) == 2 * sizeof(T));
    const auto pairs = as<Pair>(fields), lowerHalf = splat<Pair>(lowOnes(kLaneBits<T>));
    return (pairs & lowerHalf) | hn::ShiftRight<kLaneBits<T>>(pairs) << lowerWidths;
}

/// The fields of each sample as one.
template <class T>
HWY_INLINE Wide<SampleWord<T>> joinComponents(Wide<T> fields, Wide<T> widths) {
    using Pair = hwy::UnsignedFromSize<2 * sizeof(T)>;
    const auto firstWidths = as<Pair>(widths) & splat<Pair>(lowOnes(kLaneBits<T>));
    const auto pairWidths = as<SampleWord<T>>(sumOfPairs(widths)) & splat<SampleWord<T>>(lowOnes(kLaneBits<Pair>));
    return joinPairs(joinPairs(fields, firstWidths), pairWidths);
}

/// The bits of each lane that a field of `width` bits covers.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE Wide<T> fieldMask(Wide<T> width) {
    if constexpr (kFillsLanes<kClass>) {
        return lowLaneBits(width);
    } else {
        return lowLaneBits(width + load(kUnusedBits<kClass>)) & load(kValueMask<kClass>);
    }
}

/// The width of the field that holds a lane of `length` bits.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE Wide<T> fieldWidth(Wide<T> length) {
    return kFillsLanes<kClass> ? length : hn::SaturatedSub(length, load(kUnusedBits<kClass>));
}

/// Moves subblocks of one class and sample count between their places, the caller's rows, and the raw form.
template <CodecClass kClass>
class SampleMover {
public:
    using T = LaneOf<kClass>;

    SampleMover(size_t stride, unsigned samplesPerPixel)
        : order_(kOrdersInPieces<T, Unit>[samplesPerPixel / 2]),
          toSecondPiece_(samplesPerPixel == 4 ? kPieceBytes : stride),
          toThirdPiece_(samplesPerPixel == 4 ? stride : 2 * stride) {}

    HWY_INLINE WideSubblock<T> readRows(const uint8_t* rows) const {
        Packed packed;
        if constexpr (kPieceBytes == 64) {
            for (unsigned i = 0; i < kPieces; ++i) {
                packed[i] = hn::LoadU(kWide<Unit>, reinterpret_cast<const Unit*>(piece(rows, i)));
            }
        } else if constexpr (kPieceBytes == 32) {
            packed[0] = as<Unit>(loadHalves(piece(rows, 0), piece(rows, 1)));
            packed[1] = as<Unit>(loadHalves(piece(rows, 2), piece(rows, 3)));
        } else if constexpr (kPieceBytes == 16) {
            packed[0] = as<Unit>(loadQuarters([&](unsigned i) { return piece(rows, i); }));
        } else {
            const auto word = [&](unsigned i) { return loadUnaligned<int64_t>(piece(rows, i)); };
            packed[0] = {_mm512_castsi256_si512(_mm256_setr_epi64x(word(0), word(1), word(2), word(3)))};
        }
        return unpack(packed, order_);
    }

    HWY_INLINE void writeRows(const WideSubblock<T>& samples, uint8_t* rows) const {
        const Packed packed = pack(samples, order_);
        if constexpr (kPieceBytes == 32) {  // two pieces a vector
            for (unsigned i = 0; i < kPieces; i += 2) {
                const auto bytes = as<uint8_t>(packed[i / 2]);
                hn::StoreU(hn::LowerHalf(bytes), hn::Full256<uint8_t>(), piece(rows, i));
                hn::StoreU(hn::UpperHalf(hn::Full256<uint8_t>(), bytes), hn::Full256<uint8_t>(), piece(rows, i + 1));
            }
        } else {
            alignas(kWideBytes) uint8_t bytes[sizeof packed];
            std::memcpy(bytes, &packed, sizeof packed);
            for (unsigned i = 0; i < kPieces; ++i) {
                std::memcpy(piece(rows, i), bytes + i * kPieceBytes, kPieceBytes);
            }
        }
    }

    HWY_INLINE static WideSubblock<T> readRaw(const uint8_t* data) {
        Packed packed;
        std::memcpy(static_cast<void*>(&packed), data, kInfoOf<kClass>.rawBytes);
        return unpack(packed, kRawOrder<T, Unit>);
    }
    HWY_INLINE static WideSubblock<T> readConstant(const uint8_t* data) {
        static_assert(kInfoOf<kClass>.constantBytes == sizeof(Unit));
        Packed packed;
        for (Wide<Unit>& vector : packed.vectors) {
            vector = splat<Unit>(loadUnaligned<Unit>(data));
        }
        return unpack(packed, kRawOrder<T, Unit>);
    }
    HWY_INLINE static void writeRaw(const WideSubblock<T>& samples, uint8_t* data) {
        const Packed packed = pack(samples, kRawOrder<T, Unit>);
        std::memcpy(data, &packed, kInfoOf<kClass>.rawBytes);
    }

private:
    using Unit = hwy::UnsignedFromSize<kInfoOf<kClass>.sampleBytes>;
    using Order = SampleOrder<T, Unit>;
    using Packed = WideArray<Unit, Order::kPackedVectors>;
    static constexpr size_t kPieceBytes = kSubblockSamples / kPieces * sizeof(Unit);

    template <class Byte>
    Byte* piece(Byte* rows, unsigned i) const {
        return rows + i / 2 * toThirdPiece_ + i % 2 * toSecondPiece_;
    }

    HWY_INLINE static WideSubblock<T> unpack(const Packed& packed, const Order& order) {
        WideSubblock<T> samples = as<T>(take(packed, order.unpacking));
        ZQV_UNROLL
        for (Wide<T>& vector : samples.vectors) {
            if constexpr (!kFillsLanes<kClass>) {
                vector = as<T>(bitsAt(load(kBitsOfLanes), as<uint64_t>(vector)));
            }
            if constexpr (Order::kUnitsPerWord > 1) {
                vector &= load(kValueMask<kClass>);
            }
        }
        return samples;
    }

    HWY_INLINE static Packed pack(WideSubblock<T> samples, const Order& order) {
        if constexpr (!kFillsLanes<kClass>) {
            ZQV_UNROLL
            for (Wide<T>& vector : samples.vectors) {
                vector = as<T>(joinComponents(vector >> load(kUnusedBits<kClass>), load(kCompBits<kClass>)));
            }
        }
        return take(as<Unit>(samples), order.packing);
    }

    /// For each byte, the first of its bits in a sample whose components have no gaps between them.
    static constexpr auto kBitsOfLanes = makeTable<uint8_t>([](unsigned i) {
        const unsigned component = i / sizeof(T) % kMaxComponents;
        unsigned end = i / sizeof(SampleWord<T>) * sizeof(SampleWord<T>) * 8;
        for (unsigned c = 0; c <= component; ++c) {
            end += kInfoOf<kClass>.compBits[c];
        }
        return (end - kLaneBits<T> + i % sizeof(T) * 8) % 64;
    });

    const Order& order_;
    size_t toSecondPiece_;  ///< And from the third to the fourth
    size_t toThirdPiece_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
