// Writes the lossless streams of classes with eight-bit lanes.
#pragma once

#include "codec/wide/zqvs_wide_search.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

constexpr unsigned sumOf(const PerComponent<uint8_t>& values) {
    return values[0] + values[1] + values[2] + values[3];
}

/// The low bits of each byte, as many as its component's field has.
constexpr uint32_t fieldBits(const PerComponent<uint8_t>& widths) {
    return lowOnes(widths[0]) | lowOnes(widths[1]) << 8 | lowOnes(widths[2]) << 16 | lowOnes(widths[3]) << 24;
}

/// The two words of each quarter as one of 128 bits. `bits` are those of a word.
HWY_INLINE Wide<uint64_t> joinQuarters(Wide<uint64_t> words, Wide<uint64_t> bits) {
    const Wide<uint64_t> second = hn::InterleaveUpper(kWide<uint64_t>, words, words);
    return hn::IfThenElse(lanes<uint64_t>(0x55), words | second << bits, second >> (splat<uint64_t>(64) - bits));
}

/// What a stream holds before its residuals. A subblock's fields come from the choice.
template <CodecClass kClass>
struct StreamFront {
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;

    HWY_INLINE StreamFront(const WideSearch<kClass>& search, unsigned subblock) {
        constexpr unsigned kWidthCodesAt = sumOf(kInfo.modeBits);
        constexpr unsigned kBasesAt = kWidthCodesAt + sumOf(kInfo.widthCodeBits) + kInfo.paddingBits;
        const uint32_t modes = search.modes[subblock];
        const uint64_t head = _pext_u32(modes, fieldBits(kInfo.modeBits)) |
                              _pext_u32(search.widthCodes[subblock], fieldBits(kInfo.widthCodeBits)) << kWidthCodesAt |
                              search.packedBase(subblock) << kBasesAt;
        header = static_cast<uint8_t>(head << (8 - kInfo.headerModeBits));

        constexpr uint32_t kEachByte = 0x01010101;
        const uint32_t reductionMask = (modes / Mode::kHasReductions & kEachByte) * 0xFF;
        const uint32_t offsetMask = search.offsetMasks[subblock];
        uint64_t side = _pext_u32(search.reductions[subblock], reductionMask);
        unsigned sideBits = std::popcount(reductionMask);
        side |= uint64_t{_pext_u32(search.offsets[subblock], offsetMask)} << sideBits;
        sideBits += std::popcount(offsetMask);
        if constexpr (kInfo.triesPlane) {
            const bool isPlane = (modes & Mode::kTypeMask) == Mode::Plane;
            side |= uint64_t{isPlane ? search.slopes[subblock] : 0u} << sideBits;
            sideBits += isPlane ? kInfo.compBits[0] : 0;
        }

        constexpr unsigned kHeadBits = kInfo.headBits;
        low = head >> kInfo.headerModeBits | (kHeadBits < 64 ? side << kHeadBits % 64 : 0);
        high = side >> (64 - kHeadBits);
        bitCount = kHeadBits + sideBits;
    }

    uint64_t low;
    uint64_t high;
    unsigned bitCount;
    uint8_t header;  ///< The mode bits in it
};

inline constexpr auto kByteOfQuarter = makeTable<uint8_t>([](unsigned i) { return i % kWideQuarterBytes; });

/// Writes the bytes before the residuals. Returns those that they share with them, at the start of a vector.
template <CodecClass kClass>
HWY_INLINE Wide<uint8_t> writeFront(const StreamFront<kClass>& front, unsigned sharedFrom, uint8_t* data) {
    constexpr unsigned kZeroByte = 0x80;
    const __m128i bytes = _mm_set_epi64x(static_cast<int64_t>(front.high), static_cast<int64_t>(front.low));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(data), bytes);
    const __m128i from = _mm_set1_epi8(static_cast<char>(sharedFrom + kZeroByte - kWideQuarterBytes));
    const __m128i indices = _mm_add_epi8(_mm512_castsi512_si128(load(kByteOfQuarter).raw), from);
    return {_mm512_zextsi128_si512(_mm_shuffle_epi8(bytes, indices))};
}

/// Clears the anchor's slot in the first vector of a subblock.
template <class T>
HWY_INLINE Wide<T> withoutFirst(Wide<T> samples) {
    static constexpr auto kAllButFirst = makeTable<T>([](unsigned i) { return i < kMaxComponents ? 0 : ~0u; });
    return samples & load(kAllButFirst);
}

/// The chosen trials' residuals as the stream holds them, but for the anchor's, which is zero.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE WideSubblock<T> residualFields(const WideSearch<kClass>& search, unsigned subblock, Wide<T> width) {
    const Wide<T> chosen = search.chosenTrials.repeat(subblock);
    const auto takesSecond = hn::TestBit(chosen, splat<T>(kMaxComponents));
    const auto takesThird = hn::TestBit(chosen, splat<T>(2 * kMaxComponents));
    // A reduced region fits without the offset, and is stored without it.
    const Wide<T> offset = hn::IfThenElseZero(width == search.widths.repeat(subblock), search.offsets.repeat(subblock));
    const Wide<T> mask = fieldMask<kClass>(width);
    const auto& residuals = search.residuals[subblock];
    WideSubblock<T> fields;
    ZQV_UNROLL
    for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
        const Wide<T> chosenResiduals =
            hn::IfThenElse(takesThird, residuals[2][i], hn::IfThenElse(takesSecond, residuals[1][i], residuals[0][i]));
        fields[i] = (chosenResiduals + offset) & mask;
        if constexpr (!kFillsLanes<kClass>) {
            fields[i] = fields[i] >> load(kUnusedBits<kClass>);
        }
    }
    fields[0] = withoutFirst(fields[0]);
    return fields;
}

/// The bytes of all regions behind each other.
using PackedResiduals = WideArray<uint8_t, 2>;

/// For up to 15 bits a sample. Multiplying shifts both fields of a pair at once, and a region fits its quarter.
HWY_INLINE PackedResiduals packNarrow(const WideSubblock<uint8_t>& fields, Wide<uint8_t> width, Wide<uint16_t> pairBits,
                                      Wide<uint32_t> sampleBits) {
    static constexpr auto kPowers = makeTable<uint8_t>([](unsigned i) { return 1u << i % 16; });
    const auto byteWeights = lookUp(load(kPowers), as<uint8_t>(hn::ShiftLeft<8>(as<uint16_t>(width))));
    const auto pairWeights = splat<uint16_t>(1) << as<uint16_t>(hn::ShiftLeft<16>(as<uint32_t>(pairBits)));
    const Wide<uint16_t> samples = joinLowHalves(weigh(weigh(fields[0], byteWeights), pairWeights),
                                                 weigh(weigh(fields[1], byteWeights), pairWeights));
    const Wide<uint64_t> bits = as<uint64_t>(sampleBits) & splat<uint64_t>(UINT32_MAX);
    const Wide<uint64_t> words = joinPairs(joinPairs(samples, sampleBits), bits + bits);
    const Wide<uint64_t> regions = joinQuarters(words, hn::ShiftLeft<2>(bits));
    const Wide<uint8_t> regionBytes = lookUp(as<uint8_t>(sampleBits), hn::Zero(kWide<uint8_t>));
    return {closeGaps(as<uint8_t>(regions), regionBytes > load(kByteOfQuarter)), hn::Zero(kWide<uint8_t>)};
}

/// The eight samples of each region, joined for any width. The halves are whole bytes of one quarter each.
struct JoinedRegions {
    /// `sampleBits` may exceed the sum of a sample's `widths`.
    HWY_INLINE JoinedRegions(const WideSubblock<uint8_t>& fields, Wide<uint8_t> widths, Wide<uint32_t> sampleBits) {
        const auto bits = as<uint64_t>(sampleBits) & splat<uint64_t>(UINT32_MAX);
        ZQV_UNROLL
        for (unsigned i = 0; i < 2; ++i) {
            halves[i] = joinQuarters(joinPairs(joinComponents(fields[i], widths), bits), bits + bits);
        }

        // Four samples may leave half a byte over. The second half then starts with that, and takes the whole byte.
        const auto isOdd = hn::TestBit(sampleBits, splat<uint32_t>(1));
        const auto firstBytes = lookUp(as<uint8_t>(hn::ShiftRight<1>(sampleBits)), hn::Zero(kWide<uint8_t>));
        byteCounts[0] = as<uint64_t>(firstBytes);
        byteCounts[1] = as<uint64_t>(firstBytes + as<uint8_t>(hn::IfThenElseZero(isOdd, splat<uint32_t>(0x01010101))));
        const auto leftOver =
            hn::IfThenElseZero(lanes<uint8_t>(0x0001000100010001), lookUp(as<uint8_t>(halves[0]), firstBytes));
        const auto lowWords = as<uint64_t>(hn::ShiftLeftBytes<8>(as<uint8_t>(halves[1])));
        const auto moved = shiftIn(halves[1], lowWords, as<uint64_t>(hn::IfThenElseZero(isOdd, splat<uint32_t>(4))));
        halves[1] = moved | as<uint64_t>(hn::IfThenElseZero(isOdd, as<uint32_t>(leftOver)));
    }

    WideArray<uint64_t, 2> halves;
    WideArray<uint64_t, 2> byteCounts;  ///< In use, in every byte of the quarter
};

HWY_INLINE PackedResiduals packAny(const WideSubblock<uint8_t>& fields, Wide<uint8_t> widths,
                                   Wide<uint32_t> sampleBits) {
    static constexpr auto kRegionByRegion =
        makeTable<uint64_t, 16>([](unsigned i) { return i / 4 * 2 + i % 2 + i % 4 / 2 * kWideLanes<uint64_t>; });
    const JoinedRegions joined(fields, widths, sampleBits);
    const auto regions = take(joined.halves, kRegionByRegion), counts = take(joined.byteCounts, kRegionByRegion);
    const auto isUsed = [&](unsigned i) HWY_ATTR { return as<uint8_t>(counts[i]) > load(kByteOfQuarter); };
    return append(closeGaps(as<uint8_t>(regions[0]), isUsed(0)), hn::CountTrue(kWide<uint8_t>, isUsed(0)),
                  closeGaps(as<uint8_t>(regions[1]), isUsed(1)));
}

/// Writes `budget` bytes: the stream, and zeros behind it. Returns the mode bits that travel in the header.
template <CodecClass kClass>
    requires(sizeof(LaneOf<kClass>) == 1)
HWY_INLINE uint8_t writeLosslessStream(const WideSearch<kClass>& search, unsigned subblock, unsigned budget,
                                       uint8_t* data) {
    const StreamFront<kClass> front(search, subblock);
    const Wide<uint8_t> width = search.regionWidths(subblock);
    const WideSubblock<uint8_t> fields = residualFields(search, subblock, width);
    const Wide<uint16_t> pairBits = sumOfPairs(width);
    const Wide<uint32_t> sampleBits = sumOfPairs(pairBits);
    constexpr unsigned kMostFieldBits = 6, kMostSampleBits = 15;
    const bool isNarrow = hn::AllFalse(kWide<uint8_t>, width > splat<uint8_t>(kMostFieldBits)) &&
                          hn::AllFalse(kWide<uint32_t>, sampleBits > splat<uint32_t>(kMostSampleBits));
    const PackedResiduals packed =
        isNarrow ? packNarrow(fields, width, pairBits, sampleBits) : packAny(fields, width, sampleBits);

    // Eight samples are whole bytes, so every region starts at the same bit. The anchor's residual would come first.
    const unsigned start = front.bitCount - hn::GetLane(sampleBits);
    const auto low = as<uint64_t>(packed[0]), high = as<uint64_t>(packed[1]), shift = splat<uint64_t>(start % 8);
    const auto shared = as<uint64_t>(writeFront(front, start / 8, data));
    const unsigned left = budget - start / 8;
    storeFirst(as<uint8_t>(shared | shiftIn(low, wordsBefore(low, hn::Zero(kWide<uint64_t>)), shift)), left,
               data + start / 8);
    if (left > kWideBytes) {
        storeFirst(as<uint8_t>(shiftIn(high, wordsBefore(high, low), shift)), left - kWideBytes,
                   data + start / 8 + kWideBytes);
    }
    return front.header;
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
