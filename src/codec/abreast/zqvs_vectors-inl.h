// The vocabulary of the coder that has samples of several subblocks in a vector, for vectors of any width. A sample is
// four lanes, one for each component. Who includes this has set `Lane`. Compiled once for each target.
#if defined(ZQVS_VECTORS_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_VECTORS_INL_H
#undef ZQVS_VECTORS_INL_H
#else
#define ZQVS_VECTORS_INL_H
#endif

#include <hwy/highway.h>

#include "codec/format/zqvs_predictor_mode.h"

#ifndef ZQV_UNROLL
#define ZQV_UNROLL _Pragma("GCC unroll 32")
#endif

#undef ZQV_STEP  // behind the parameters of a lambda
#define ZQV_STEP HWY_ATTR __attribute__((always_inline))

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

namespace hn = hwy::HWY_NAMESPACE;

template <CodecClass kClass>
inline constexpr const PixelFormatInfo& kInfoOf = kPixelFormatInfos[toUnderlying(kClass)];

/// A sample, and half of it.
using Word = std::conditional_t<sizeof(Lane) == 1, uint32_t, uint64_t>;
using Pair = std::conditional_t<sizeof(Lane) == 1, uint16_t, uint32_t>;
using SignedLane = std::make_signed_t<Lane>;
inline constexpr int kLaneBits = 8 * sizeof(Lane), kWordBits = 8 * sizeof(Word);

inline constexpr size_t kVectorBytes = HWY_TARGET == HWY_AVX3_DL ? 64 : HWY_TARGET == HWY_AVX2 ? 32 : 16;
/// Whether lanes of 32 bits, or pairs of any lanes, can be shifted by different counts at the cost of one step.
inline constexpr bool kShiftsLanes = HWY_TARGET != HWY_SSE4;
inline constexpr bool kShiftsPairs = kShiftsLanes && (sizeof(Pair) == 4 || HWY_TARGET != HWY_AVX2);

template <class T>
using Tag = hn::FixedTag<T, kVectorBytes / sizeof(T)>;
using V = hn::Vec<Tag<uint8_t>>;
using Half = hn::Vec<hn::FixedTag<uint8_t, 16>>;

template <class T>
HWY_INLINE auto as(V v) {
    return hn::BitCast(Tag<T>(), v);
}
template <class Vector>
HWY_INLINE V bytesOf(Vector v) {
    return hn::BitCast(Tag<uint8_t>(), v);
}

template <class T>
struct alignas(kVectorBytes) Lanes {
    HWY_INLINE operator V() const { return bytesOf(hn::Load(Tag<T>(), lanes)); }

    T lanes[kVectorBytes / sizeof(T)];
};
template <class T, class Value>
constexpr Lanes<T> make(Value valueOf) {
    Lanes<T> result{};
    for (unsigned i = 0; i < std::size(result.lanes); ++i) {
        result.lanes[i] = static_cast<T>(valueOf(i));
    }
    return result;
}

HWY_INLINE V loadu(const uint8_t* data) {
    return hn::LoadU(Tag<uint8_t>(), data);
}
HWY_INLINE void storeu(uint8_t* data, V v) {
    hn::StoreU(v, Tag<uint8_t>(), data);
}
HWY_INLINE void storeHalf(uint8_t* data, Half v) {
    hn::StoreU(v, hn::FixedTag<uint8_t, 16>(), data);
}
template <class T>
HWY_INLINE V set(int64_t value) {
    return bytesOf(hn::Set(Tag<T>(), static_cast<T>(value)));
}
HWY_INLINE V zeros() {
    return hn::Zero(Tag<uint8_t>());
}
HWY_INLINE V bitAnd(V a, V b) {
    return hn::And(a, b);
}
HWY_INLINE V bitOr(V a, V b) {
    return hn::Or(a, b);
}
HWY_INLINE V bitXor(V a, V b) {
    return hn::Xor(a, b);
}
HWY_INLINE V bitAndNot(V a, V b) {
    return hn::AndNot(a, b);
}
template <class T = Lane>
HWY_INLINE V add(V a, V b) {
    return bytesOf(as<T>(a) + as<T>(b));
}
template <class T = Lane>
HWY_INLINE V sub(V a, V b) {
    return bytesOf(as<T>(a) - as<T>(b));
}
template <class T = uint8_t>
HWY_INLINE V subtractSaturated(V a, V b) {
    return bytesOf(hn::SaturatedSub(as<T>(a), as<T>(b)));
}
template <class T = uint8_t>
HWY_INLINE V addSaturated(V a, V b) {
    return bytesOf(hn::SaturatedAdd(as<T>(a), as<T>(b)));
}
template <class T>
HWY_INLINE V multiply(V a, V b) {
    return bytesOf(as<T>(a) * as<T>(b));
}
template <class T = SignedLane>
HWY_INLINE V max(V a, V b) {
    return bytesOf(hn::Max(as<T>(a), as<T>(b)));
}
template <class T = SignedLane>
HWY_INLINE V min(V a, V b) {
    return bytesOf(hn::Min(as<T>(a), as<T>(b)));
}
template <class T>
HWY_INLINE V equal(V a, V b) {
    return bytesOf(hn::VecFromMask(Tag<T>(), as<T>(a) == as<T>(b)));
}
template <class T>
HWY_INLINE V greater(V a, V b) {
    return bytesOf(hn::VecFromMask(Tag<T>(), as<T>(a) > as<T>(b)));
}
template <class T, int kCount>
HWY_INLINE V shiftLeft(V a) {
    return bytesOf(hn::ShiftLeft<kCount>(as<T>(a)));
}
template <class T, int kCount>
HWY_INLINE V shiftRight(V a) {
    return bytesOf(hn::ShiftRight<kCount>(as<T>(a)));
}
/// A shift by all of a lane or more leaves nothing.
template <class T>
HWY_INLINE V shiftLeftBy(V a, V counts) {
    return bytesOf(as<T>(a) << as<T>(counts));
}
template <class T>
HWY_INLINE V shiftRightBy(V a, V counts) {
    return bytesOf(as<T>(a) >> as<T>(counts));
}
/// One by less than nothing does too, or on ARM goes the other way. Highway multiplies where lanes have no counts of
/// their own, and that needs some help.
template <class T>
HWY_INLINE V shiftLeftByAny(V a, V counts) {
    const V shifted = shiftLeftBy<T>(a, counts);
    return kShiftsLanes || sizeof(T) != 4 ? shifted : bitAnd(shifted, greater<int32_t>(set<int32_t>(32), counts));
}
template <class T>
HWY_INLINE V shiftRightByAny(V a, V counts) {
    const V shifted = shiftRightBy<T>(a, counts);
    return kShiftsLanes || sizeof(T) != 4 ? shifted : bitAndNot(shiftRight<int32_t, 31>(counts), shifted);
}
template <class T>
HWY_INLINE V interleaveLower(V a, V b) {
    return bytesOf(hn::InterleaveLower(Tag<T>(), as<T>(a), as<T>(b)));
}
template <class T>
HWY_INLINE V interleaveUpper(V a, V b) {
    return bytesOf(hn::InterleaveUpper(Tag<T>(), as<T>(a), as<T>(b)));
}
/// The odd lanes of one and the even ones of the other.
template <class T>
HWY_INLINE V oddEven(V odd, V even) {
    return bytesOf(hn::OddEven(as<T>(odd), as<T>(even)));
}
/// Indices are below 16, or else have their highest bit set for a zero.
HWY_INLINE V lookUp(V table, V indices) {
    return hn::TableLookupBytesOr0(table, indices);
}
HWY_INLINE V select(V mask, V yes, V no) {
    return hn::IfVecThenElse(mask, yes, no);
}
/// Some lanes, as the processor likes to have them named.
using Which = hn::Mask<Tag<Lane>>;
HWY_INLINE Which where(V mask) {
    return hn::MaskFromVec(as<Lane>(mask));
}
HWY_INLINE Which whereEqual(V a, V b) {
    return as<Lane>(a) == as<Lane>(b);
}
HWY_INLINE Which whereGreater(V a, V b) {
    return hn::RebindMask(Tag<Lane>(), as<SignedLane>(a) > as<SignedLane>(b));
}
HWY_INLINE V selectWhere(Which which, V yes, V no) {
    return bytesOf(hn::IfThenElse(which, as<Lane>(yes), as<Lane>(no)));
}
/// Where the bits in `kMask`, which are among the lowest four, are `kBits`. Processors that keep the outcome of a
/// comparison in a register of its own take long to bring it back.
template <uint8_t kMask, uint8_t kBits>
HWY_INLINE V hasBits(V v) {
    if constexpr (HWY_TARGET == HWY_AVX3_DL && sizeof(Lane) == 1) {
        static constexpr auto kHasThem = make<uint8_t>([](unsigned i) { return (i & kMask) == kBits ? 0xFF : 0; });
        return lookUp(kHasThem, v);
    } else {
        return equal<Lane>(bitAnd(v, set<Lane>(kMask)), set<Lane>(kBits));
    }
}
/// All ones where two are equal.
HWY_INLINE V onesIfEqual(V a, V b, V otherwise) {
    return HWY_TARGET == HWY_AVX3_DL ? selectWhere(whereEqual(a, b), set<Lane>(-1), otherwise)
                                     : bitOr(equal<Lane>(a, b), otherwise);
}
/// Any bits of either.
HWY_INLINE V selectBits(V mask, V yes, V no) {
    return HWY_TARGET == HWY_AVX3_DL ? select(mask, yes, no) : bitOr(bitAnd(mask, yes), bitAndNot(mask, no));
}
/// Those lanes, or the others, and zeros.
HWY_INLINE V keepWhere(Which which, V v) {
    return bytesOf(hn::IfThenElseZero(which, as<Lane>(v)));
}
HWY_INLINE V dropWhere(Which which, V v) {
    return bytesOf(hn::IfThenZeroElse(which, as<Lane>(v)));
}
/// Adds `b` to some lanes of `a`.
HWY_INLINE V addWhere(Which which, V a, V b) {
    return HWY_TARGET == HWY_AVX3_DL ? selectWhere(which, add(a, b), a) : add(a, keepWhere(which, b));
}

#if HWY_ARCH_X86
#undef ZQV_MM
#if HWY_TARGET == HWY_AVX3_DL
#define ZQV_MM(step) _mm512_##step
#elif HWY_TARGET == HWY_AVX2
#define ZQV_MM(step) _mm256_##step
#else
#define ZQV_MM(step) _mm_##step
#endif
HWY_INLINE V joinBytes(V fields, V weights) {
    return V{ZQV_MM(maddubs_epi16)(fields.raw, weights.raw)};
}
HWY_INLINE V joinWords(V fields, V weights) {
    return V{ZQV_MM(madd_epi16)(fields.raw, weights.raw)};
}
#else
/// Every second byte times its weight, plus the one below, whose weight is 1.
HWY_INLINE V joinBytes(V fields, V weights) {
    const V factors = sub<uint16_t>(shiftRight<uint16_t, 8>(weights), set<uint16_t>(256));
    return add<uint16_t>(fields, multiply<uint16_t>(shiftRight<uint16_t, 8>(fields), factors));
}
HWY_INLINE V joinWords(V fields, V weights) {
    const V factors = sub<uint32_t>(shiftRight<uint32_t, 16>(weights), set<uint32_t>(65536));
    return add<uint32_t>(fields, multiply<uint32_t>(shiftRight<uint32_t, 16>(fields), factors));
}
#endif

#if HWY_ARCH_ARM_A64
HWY_INLINE V sumPairs(V bytes) {
    return V{vreinterpretq_u8_u16(vpaddlq_u8(bytes.raw))};
}
HWY_INLINE V sumWords(V words) {
    return V{vreinterpretq_u8_u32(vpaddlq_u16(vreinterpretq_u16_u8(words.raw)))};
}
HWY_INLINE V bitLength(V v) {
    if constexpr (sizeof(Lane) == 1) {
        return set<uint8_t>(8) - V{vclzq_u8(v.raw)};
    } else {
        return sub<uint16_t>(set<uint16_t>(16), V{vreinterpretq_u8_u16(vclzq_u16(vreinterpretq_u16_u8(v.raw)))});
    }
}
#else
HWY_INLINE V sumPairs(V bytes) {
    return joinBytes(bytes, set<uint8_t>(1));
}
HWY_INLINE V sumWords(V words) {
    return joinWords(words, set<uint16_t>(1));
}
HWY_INLINE V bitLength(V v) {
#if HWY_TARGET == HWY_AVX3_DL
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kLower = make<uint8_t>([](unsigned i) { return std::bit_width(i); });
        const __m512i lengths = _mm512_permutex2var_epi8(V(kLower).raw, v.raw, _mm512_set1_epi8(7));
        return V{_mm512_mask_mov_epi8(lengths, _mm512_movepi8_mask(v.raw), _mm512_set1_epi8(8))};
    }
#endif
    static constexpr auto kLow = make<uint8_t>([](unsigned i) { return std::bit_width(i % 16); });
    static constexpr auto kHigh = make<uint8_t>([](unsigned i) { return std::bit_width(i % 16 << 4); });
    const V lengths =
        max<uint8_t>(lookUp(kLow, v), lookUp(kHigh, bitAnd(shiftRight<uint16_t, 4>(v), set<uint8_t>(15))));
    if constexpr (sizeof(Lane) == 1) {
        return lengths;
    } else {
        static constexpr auto kAbove = make<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0 : i % 16 + 8; });
        return max<uint8_t>(bitAnd(lengths, set<uint16_t>(0xFF)), lookUp(kAbove, shiftRight<uint16_t, 8>(lengths)));
    }
}
#endif

/// The upper halves of the products.
HWY_INLINE V multiplyHigh(V a, V b) {
    return bytesOf(hn::MulHigh(as<uint16_t>(a), as<uint16_t>(b)));
}
HWY_INLINE V multiplyEven(V a, V b) {
    return bytesOf(hn::MulEven(as<uint32_t>(a), as<uint32_t>(b)));
}

/// Each value in all samples.
template <class Value>
constexpr Lanes<Lane> makePerComponent(Value valueOf) {
    return make<Lane>([=](unsigned i) { return valueOf(i % kMaxComponents); });
}

/// As many ones as each lane says.
HWY_INLINE V lowLaneBits(V counts) {
    static constexpr auto kOnes = make<uint8_t>([](unsigned i) { return lowOnes(i % 16); });
    if constexpr (sizeof(Lane) == 2) {
        const V upper = subtractSaturated(shiftLeft<uint16_t, 8>(counts), set<uint16_t>(8 << 8));
        counts = bitOr(min<uint8_t>(counts, set<uint8_t>(8)), upper);
    }
    return lookUp(kOnes, counts);
}

/// Of each half of each sample, and of all of it.
HWY_INLINE V sumHalves(V values) {
    return sizeof(Lane) == 1 ? sumPairs(values) : sumWords(values);
}
HWY_INLINE V sumComponents(V values) {
    const V halves = sumHalves(values);
    if constexpr (sizeof(Lane) == 1) {
        return sumWords(halves);
    } else {
        return add<Word>(bitAnd(halves, set<Word>(UINT32_MAX)), shiftRight<Word, kWordBits / 2>(halves));
    }
}

/// Vectors of 512 bits have room for two samples of each subblock, if lanes have 8: one of its left half and one of its
/// right half, which is 16 further in stored order. They lie in neighbouring blocks.
inline constexpr unsigned kSides = kVectorBytes / sizeof(Word) > 8 ? 2 : 1;
inline constexpr unsigned kAbreast = kVectorBytes / sizeof(Word) / kSides;  ///< Subblocks
/// Of a subblock's number in a vector.
constexpr unsigned placeOf(unsigned subblock, unsigned side = 0) {
    return kSides == 1 ? subblock : subblock / 4 * 8 + side * 4 + subblock % 4;
}
/// With two sides, a row of the macroblock fills a vector: the subblocks on its left come first, and their neighbours
/// on the right have the same places in the other half. Their numbers in a vector, if they are stored row by row, and
/// column by column.
inline constexpr uint8_t kSubblockNumbers[][8] = {{0, 4, 1, 5, 2, 6, 3, 7}, {0, 1, 4, 5, 2, 3, 6, 7}};

#if HWY_TARGET == HWY_AVX3_DL
#define ZQV_WITH_SIDES(...) \
    V {                     \
        __VA_ARGS__         \
    }
#else
#define ZQV_WITH_SIDES(...) zeros()
#endif
/// The lower halves of each two blocks, first those of `a`, and the upper ones.
#if HWY_TARGET == HWY_AVX3_DL
HWY_INLINE V evenBlocks(V a, V b) {
    return V{_mm512_shuffle_i64x2(a.raw, b.raw, 0x88)};
}
HWY_INLINE V oddBlocks(V a, V b) {
    return V{_mm512_shuffle_i64x2(a.raw, b.raw, 0xDD)};
}
#else
HWY_INLINE V evenBlocks(V a, V b) {
    return hn::ConcatLowerLower(Tag<uint8_t>(), b, a);
}
HWY_INLINE V oddBlocks(V a, V b) {
    return hn::ConcatUpperUpper(Tag<uint8_t>(), b, a);
}
#endif

// Only vectors with two sides take these steps. For others they do nothing.
HWY_DIAGNOSTICS(push)
HWY_DIAGNOSTICS_OFF(disable : 4100, ignored "-Wunused-parameter")
/// What one side has, on both.
HWY_INLINE V leftSide(V v) {
    return kSides == 1 ? v : ZQV_WITH_SIDES(_mm512_shuffle_i64x2(v.raw, v.raw, 0xA0));
}
HWY_INLINE V rightSide(V v) {
    return kSides == 1 ? v : ZQV_WITH_SIDES(_mm512_shuffle_i64x2(v.raw, v.raw, 0xF5));
}
HWY_INLINE V joinSides(V left, V right) {
    return kSides == 1 ? left : ZQV_WITH_SIDES(_mm512_mask_mov_epi64(left.raw, 0xCC, right.raw));
}
template <class Fold>
HWY_INLINE V foldSides(V v, Fold fold) {
    return kSides == 1 ? v : fold(v, ZQV_WITH_SIDES(_mm512_shuffle_i64x2(v.raw, v.raw, 0xB1)));
}
/// Those bytes that `mask` has, behind each other, and zeros.
HWY_INLINE V closeGaps(V bytes, uint64_t mask) {
    return ZQV_WITH_SIDES(_mm512_maskz_compress_epi8(mask, bytes.raw));
}
/// The first bytes of `next` in place of those that `mask` has.
HWY_INLINE V fillGaps(V bytes, uint64_t mask, V next) {
    return ZQV_WITH_SIDES(_mm512_mask_expand_epi8(bytes.raw, mask, next.raw));
}
/// Moved up by less than a word of 64 bits, behind the end of `before`.
HWY_INLINE V shiftUp(V bytes, V before, V bits) {
    return ZQV_WITH_SIDES(_mm512_shldv_epi64(bytes.raw, _mm512_alignr_epi64(bytes.raw, before.raw, 7), bits.raw));
}
HWY_DIAGNOSTICS(pop)

HWY_INLINE bool isAllZero(V v) {
    return hn::AllTrue(Tag<Word>(), as<Word>(v) == hn::Zero(Tag<Word>()));
}
/// A bit for each word, and for each subblock.
using WordFlags = hn::Mask<Tag<Word>>;
HWY_INLINE unsigned wordBitsOf(WordFlags flags) {
    uint8_t bits[8] = {};
    hn::StoreMaskBits(Tag<Word>(), flags, bits);
    return loadUnaligned<uint16_t>(bits);
}
HWY_INLINE unsigned wordBitsOf(V mask) {
    return wordBitsOf(hn::MaskFromVec(as<Word>(mask)));
}
template <class Mask>
HWY_INLINE unsigned bitsOf(Mask mask) {
    const unsigned bits = wordBitsOf(mask);
    return kSides == 1 ? bits : (bits & 0xF) | (bits >> 4 & 0xF0);
}

/// The parts of 128 bits.
template <class Vector>
HWY_INLINE Half blockOf(Vector v, [[maybe_unused]] unsigned block) {
    if constexpr (sizeof(v) == 16) {
        return v;
    } else {
        constexpr unsigned kUpper = sizeof(v) / 32;
        return blockOf(block < kUpper ? hn::LowerHalf(v) : hn::UpperHalf(hn::FixedTag<uint8_t, sizeof(v) / 2>(), v),
                       block % kUpper);
    }
}
template <size_t kBytes = kVectorBytes, class Load>
HWY_INLINE auto joinBlocks(Load load, unsigned first = 0) {
    if constexpr (kBytes == 16) {
        return load(first);
    } else {
        return hn::Combine(hn::FixedTag<uint8_t, kBytes>(), joinBlocks<kBytes / 2>(load, first + kBytes / 32),
                           joinBlocks<kBytes / 2>(load, first));
    }
}
inline constexpr unsigned kBlocks = kVectorBytes / 16;
inline constexpr unsigned kWordsOfBlock = 16 / sizeof(Word);
inline constexpr unsigned kRegionVectors = kRegionSamples / kWordsOfBlock;  ///< If each block has a region's samples
/// The bytes there, moved up by less than one, with the end of the one before. `rest` is what is left of a byte.
HWY_INLINE V loadShifted(const uint8_t* data, int up, [[maybe_unused]] int rest) {
#if HWY_TARGET == HWY_AVX3_DL
    return V{_mm512_shldv_epi64(loadu(data).raw, loadu(data - 8).raw, _mm512_set1_epi64(up))};
#else
    return bitOr(bytesOf(hn::ShiftLeftSame(as<uint64_t>(loadu(data)), up)),
                 bytesOf(hn::ShiftRightSame(as<uint64_t>(loadu(data - 1)), rest)));
#endif
}
template <class Vector>
HWY_INLINE V zeroExtend(Vector front) {
    if constexpr (sizeof(Vector) == kVectorBytes) {
        return front;
    } else {
        return zeroExtend(hn::ZeroExtendVector(hn::FixedTag<uint8_t, 2 * sizeof(Vector)>(), front));
    }
}
/// At most that many bytes, and zeros.
template <size_t kBytes>
HWY_INLINE V loadFront(const uint8_t* data) {
    return zeroExtend(hn::LoadU(hn::FixedTag<uint8_t, std::min(kBytes, kVectorBytes)>(), data));
}
/// As many samples as a vector has, with zeros for the components that they lack.
template <size_t kSampleBytes>
HWY_INLINE V loadLanes(const uint8_t* data) {
    if constexpr (kSampleBytes == sizeof(Word)) {
        return loadu(data);
    } else {
        using Sample = hwy::UnsignedFromSize<kSampleBytes>;
        const hn::FixedTag<Sample, kVectorBytes / sizeof(Word)> packed;
        return bytesOf(hn::PromoteTo(Tag<Word>(), hn::LoadU(packed, reinterpret_cast<const Sample*>(data))));
    }
}
/// Each from where `at` says.
template <class At>
HWY_INLINE V loadBlocks(At at) {
    return joinBlocks([&](unsigned block) HWY_ATTR { return hn::LoadU(hn::FixedTag<uint8_t, 16>(), at(block)); });
}

/// The same for both halves of the vector.
template <class At>
HWY_INLINE V loadHalves(At at) {
    const hn::FixedTag<uint8_t, kVectorBytes / 2> half;
    return hn::Combine(Tag<uint8_t>(), hn::LoadU(half, at(1)), hn::LoadU(half, at(0)));
}
template <class At>
HWY_INLINE void storeHalves(V v, At at) {
    const hn::FixedTag<uint8_t, kVectorBytes / 2> half;
    hn::StoreU(hn::LowerHalf(v), half, at(0));
    hn::StoreU(hn::UpperHalf(half, v), half, at(1));
}
/// For each four subblocks a block, on both sides.
template <class At>
HWY_INLINE V loadForSides(At at) {
#if HWY_TARGET == HWY_AVX3_DL
    if constexpr (kSides == 2) {
        const auto load = [&](unsigned i) HWY_ATTR { return hn::LoadDup128(Tag<uint8_t>(), at(i)).raw; };
        return V{_mm512_mask_mov_epi64(load(0), 0xF0, load(1))};
    }
#endif
    return loadBlocks(at);
}
/// The same for each half of each block.
template <class At>
HWY_INLINE V loadWords(At at) {
    return joinBlocks([&](unsigned block) HWY_ATTR {
#if HWY_ARCH_X86
        const __m128d lower = _mm_load_sd(reinterpret_cast<const double*>(at(block, 0)));
        return Half{_mm_castpd_si128(_mm_loadh_pd(lower, reinterpret_cast<const double*>(at(block, 1))))};
#else
        const hn::FixedTag<uint8_t, 8> half;
        return hn::Combine(hn::FixedTag<uint8_t, 16>(), hn::LoadU(half, at(block, 1)), hn::LoadU(half, at(block, 0)));
#endif
    });
}

/// The lower halves of the words of 64 bits of each block, first those of `a`, and the upper ones.
#if HWY_ARCH_X86
HWY_INLINE V evenWords(V a, V b) {
    return bytesOf(hn::Vec<Tag<float>>{ZQV_MM(shuffle_ps)(as<float>(a).raw, as<float>(b).raw, 0x88)});
}
HWY_INLINE V oddWords(V a, V b) {
    return bytesOf(hn::Vec<Tag<float>>{ZQV_MM(shuffle_ps)(as<float>(a).raw, as<float>(b).raw, 0xDD)});
}
#else
HWY_INLINE V evenWords(V a, V b) {
    return bytesOf(hn::ConcatEven(Tag<uint32_t>(), as<uint32_t>(b), as<uint32_t>(a)));
}
HWY_INLINE V oddWords(V a, V b) {
    return bytesOf(hn::ConcatOdd(Tag<uint32_t>(), as<uint32_t>(b), as<uint32_t>(a)));
}
#endif
/// The lower half of each block, or of the whole vector if a sample has half of a block, and the upper half of another.
HWY_INLINE V joinHalves(V lower, V upper) {
    if constexpr (sizeof(Lane) == 2 && kBlocks > 1) {
        static constexpr auto kUpper = make<uint8_t>([](unsigned i) { return i / 16 % 2 ? 0xFF : 0; });
        return kBlocks == 2 ? hn::ConcatUpperLower(Tag<uint8_t>(), upper, lower) : select(kUpper, upper, lower);
    } else {
        return oddEven<uint64_t>(upper, lower);
    }
}
/// Any words of 32 bits.
HWY_INLINE V takeWords(V v, V indices) {
    return bytesOf(hn::TableLookupLanes(as<uint32_t>(v), hn::IndicesFromVec(Tag<uint32_t>(), as<uint32_t>(indices))));
}
/// Any words or bytes of two vectors if they have two sides, else of the first.
template <class T = uint32_t>
HWY_INLINE V takeFromBoth(V a, [[maybe_unused]] V b, V indices) {
#if HWY_TARGET == HWY_AVX3_DL
    return V{sizeof(T) == 1 ? _mm512_permutex2var_epi8(a.raw, indices.raw, b.raw)
                            : _mm512_permutex2var_epi32(a.raw, indices.raw, b.raw)};
#else
    return sizeof(T) == 1 ? lookUp(a, indices) : takeWords(a, indices);
#endif
}
/// The lower two blocks of `a`, or the upper ones, each with the one of `b` behind it.
HWY_INLINE V zipBlocks(V a, V b, bool isUpper) {
    static constexpr auto kLower = make<uint32_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 16 + i / 8 * 4; });
    return takeFromBoth(a, b, add<uint32_t>(kLower, set<uint32_t>(isUpper * 8)));
}
/// The same with the left side of both, or the right one.
HWY_INLINE V zipSides(V a, V b, bool isRight) {
    static constexpr auto kLeft = make<uint32_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 16 + i / 8 * 8; });
    return takeFromBoth(a, b, add<uint32_t>(kLeft, set<uint32_t>(isRight * 4)));
}
/// One word of each block, in all its places.
template <int kWord>
HWY_INLINE V repeatWord(V words) {
    return bytesOf(hn::Broadcast<kWord>(as<Word>(words)));
}
/// The words of 32 bits of each block in half of their bits, first those of `a`.
HWY_INLINE V packWords(V a, V b) {
#if HWY_ARCH_X86
    return V{ZQV_MM(packus_epi32)(a.raw, b.raw)};
#else
    return bytesOf(hn::ConcatEven(Tag<uint16_t>(), as<uint16_t>(b), as<uint16_t>(a)));
#endif
}
/// Each block moved down by a sample, the last of which comes from `next`.
HWY_INLINE V nextSample(V samples, V next) {
    return hn::CombineShiftRightBytes<sizeof(Word)>(Tag<uint8_t>(), next, samples);
}

/// A number for each of them.
struct alignas(kVectorBytes) Numbers {
    HWY_INLINE void operator=(V v) { hn::Store(as<Word>(v), Tag<Word>(), of); }

    Word of[kAbreast * kSides];
};
/// One for each subblock.
struct alignas(32) SubblockNumbers {
    HWY_INLINE void operator=(V v) {
        if constexpr (kSides == 1) {
            hn::Store(as<Word>(v), Tag<Word>(), of);
        } else {
            hn::Store(hn::LowerHalf(as<Word>(evenBlocks(v, v))), hn::Half<Tag<Word>>(), of);
        }
    }

    Word of[kAbreast];
};
template <class T>
HWY_INLINE V loadNumbers(const T* numbers) {
    if constexpr (kSides == 2) {
        static constexpr auto kBytes =
            make<uint8_t>([](unsigned i) { return i % 4 < 2 ? i / 32 * 8 + i % 16 / 4 * 2 + i % 2 : 0x80; });
        static_assert(sizeof(T) == 2);
        return lookUp(hn::LoadDup128(Tag<uint8_t>(), reinterpret_cast<const uint8_t*>(numbers)), kBytes);
    }
    using Word = hwy::SignedFromSize<kMaxComponents * sizeof(Lane)>;
    constexpr size_t kNumbers = kVectorBytes / sizeof(Word);
    const auto words =
        hn::PromoteTo(hn::FixedTag<int32_t, kNumbers>(), hn::LoadU(hn::FixedTag<T, kNumbers>(), numbers));
    if constexpr (sizeof(Lane) == 1) {
        return bytesOf(words);
    } else {
        return bytesOf(hn::PromoteTo(Tag<Word>(), words));
    }
}
HWY_INLINE Word wordOf(const V& v, unsigned i) {
    return loadUnaligned<Word>(reinterpret_cast<const uint8_t*>(&v) + i * sizeof(Word));
}

/// The bits of all residuals of components of some widths.
HWY_INLINE V timesResiduals(V widths) {
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kProducts = make<uint8_t>([](unsigned i) { return (kSubblockSamples - 1) * (i % 16); });
        return lookUp(kProducts, widths);
    } else {
        return sub(shiftLeft<uint16_t, 5>(widths), widths);
    }
}

/// Each word that the first vector has in a block comes first in a block of its own, and so on.
HWY_INLINE void transposeBlocks(V& a, V& b, V& c, V& d) {
    const V ab = interleaveLower<uint32_t>(a, b), cd = interleaveLower<uint32_t>(c, d);
    const V ab2 = interleaveUpper<uint32_t>(a, b), cd2 = interleaveUpper<uint32_t>(c, d);
    a = interleaveLower<uint64_t>(ab, cd);
    b = interleaveUpper<uint64_t>(ab, cd);
    c = interleaveLower<uint64_t>(ab2, cd2);
    d = interleaveUpper<uint64_t>(ab2, cd2);
}

HWY_INLINE void transposeWords(V* v) {
    if constexpr (sizeof(Word) == 4) {
        transposeBlocks(v[0], v[1], v[2], v[3]);
    } else {
        const V first = interleaveLower<uint64_t>(v[0], v[1]);
        v[1] = interleaveUpper<uint64_t>(v[0], v[1]);
        v[0] = first;
    }
}

/// The same with whole vectors.
HWY_INLINE void transpose(V* v) {
    transposeBlocks(v[0], v[1], v[2], v[3]);
    if constexpr (kBlocks > 1) {
        transposeBlocks(v[4], v[5], v[6], v[7]);
        ZQV_UNROLL
        for (unsigned i = 0; i < 4; ++i) {
            const V a = v[i], b = v[i + 4];
            v[i] = evenBlocks(a, b);
            v[i + 4] = oddBlocks(a, b);
        }
    }
}

/// Of masks without gaps.
HWY_INLINE V topBitOf(V mask) {
    return bytesOf(hn::AverageRound(as<Lane>(mask), hn::Zero(Tag<Lane>())));
}

/// To shift both lanes of a pair by one count, and each pair by another. Only words of 32 bits or more can, so those of
/// 16 are multiplied.
HWY_INLINE V scaleFor(V counts) {
    if constexpr (sizeof(Pair) == 4) {
        return counts;
    }
    static constexpr auto kPowers = make<uint8_t>([](unsigned i) { return i % 16 < 8 ? 1u << i % 16 : 0; });
    const V both = bitOr(counts, shiftLeft<uint16_t, 8>(counts));
    return lookUp(kPowers, bitXor(both, set<uint16_t>(0x800)));
}
HWY_INLINE V scale(V pairs, V by) {
    if constexpr (sizeof(Pair) == 4) {
        return shiftLeftBy<Pair>(pairs, by);
    }
    return multiply<Pair>(pairs, by);
}

#if HWY_TARGET == HWY_AVX3_DL
/// For each byte, eight bits of its word of 64 bits, from one on. Its number wraps.
HWY_INLINE V bitsAt(V words, V starts) {
    return V{_mm512_multishift_epi64_epi8(starts.raw, words.raw)};
}
/// The bits where the bytes of fields start, if the first field does at bit 0, and so much further down.
HWY_INLINE V startsOf(V widths, V down = zeros()) {
    if constexpr (sizeof(Lane) == 1) {
        V sums = set<uint32_t>(0x01010100);
        asm("" : "+v"(sums.raw));  // or else a compiler shifts and adds instead
        return sub(multiply<uint32_t>(widths, sums), down);
    } else {
        V ends = add<Word>(widths, shiftLeft<Word, kLaneBits>(widths));
        ends = add<Word>(ends, shiftLeft<Word, 2 * kLaneBits>(ends));
        const V starts = sub(shiftLeft<Word, kLaneBits>(ends), down);
        static constexpr auto kBoth = make<uint8_t>([](unsigned i) { return i % 16 & ~1u; });
        return add<uint8_t>(lookUp(starts, kBoth), set<uint16_t>(8 << 8));
    }
}
/// Where each word starts, as each of its bytes.
inline constexpr auto kWordStarts = make<uint8_t>([](unsigned i) { return i / sizeof(Word) * kWordBits % 64; });

/// Takes each sample apart into components, which lie behind each other from its lowest bit up.
struct Split {
    HWY_INLINE Split() {}  // NOLINT
    HWY_INLINE explicit Split(V widths)
        : mask(lowLaneBits(widths)), starts(add<uint8_t>(startsOf(widths), kWordStarts)) {}

    HWY_INLINE V operator()(V samples) const { return bitAnd(bitsAt(samples, starts), mask); }

    V mask, starts;
};

/// The same for widths that are known.
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V split(V samples) {
    static constexpr auto kStarts = make<uint8_t>([](unsigned i) {
        unsigned start = i / sizeof(Word) * kWordBits + i % sizeof(Lane) * 8;
        for (unsigned c = 0; c < i / sizeof(Lane) % kMaxComponents; ++c) {
            start += kWidths[c];
        }
        return start % 64;
    });
    static constexpr auto kMask = makePerComponent([](unsigned c) { return lowOnes(kWidths[c]); });
    return bitAnd(bitsAt(samples, kStarts), kMask);
}
#else
/// Takes each sample apart into components, which lie behind each other from its lowest bit up.
struct Split {
    HWY_INLINE Split() {}  // NOLINT
    HWY_INLINE explicit Split(V widths) : mask(lowLaneBits(widths)) {
        const V lowerHalf = set<Word>(lowOnes(kWordBits / 2)), lowerLane = set<Pair>(lowOnes(kLaneBits));
        thirdUp = sub<Word>(set<Word>(kWordBits / 2), bitAnd(sumHalves(widths), lowerHalf));
        if constexpr (sizeof(Lane) == 1) {
            static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return (1u << 8 >> i % 16) - 1; });
            secondScale = add<Pair>(bitAnd(lookUp(kFactors, widths), lowerLane), set<Pair>(1));
        } else {
            secondScale = sub<Pair>(set<Pair>(kLaneBits), bitAnd(widths, lowerLane));
        }
    }

    HWY_INLINE V operator()(V samples) const {
        const V pairs = oddEven<Pair>(shiftLeftBy<Word>(samples, thirdUp), samples);
        return bitAnd(oddEven<Lane>(scale(pairs, secondScale), pairs), mask);
    }

    V thirdUp, secondScale, mask;
};
/// The same for widths that are known.
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V split(V samples) {
    static constexpr auto kScale = make<Pair>([](unsigned i) {
        const unsigned up = kLaneBits - kWidths[i % 2 * 2];
        return sizeof(Pair) == 4 ? up : 1u << up;
    });
    static constexpr auto kMask = makePerComponent([](unsigned c) { return lowOnes(kWidths[c]); });
    const V pairs = oddEven<Pair>(shiftLeft<Word, kWordBits / 2 - kWidths[0] - kWidths[1]>(samples), samples);
    return bitAnd(oddEven<Lane>(scale(pairs, kScale), pairs), kMask);
}
#endif
/// Words of 32 bits from anywhere in a vector, or else in each block: `bytes` come first, and within them the bits that
/// `ways` say.
HWY_INLINE V takePacked(V packed, V bytes, V ways) {
#if HWY_TARGET == HWY_AVX3_DL
    return bitsAt(V{_mm512_permutexvar_epi8(bytes.raw, packed.raw)}, ways);
#else
    // Up to 7 bits down. A word that cannot be shifted alone goes up by the rest first, and loses 7 bits there.
    const V words = lookUp(packed, bytes);
    return kShiftsLanes ? shiftRightBy<uint32_t>(words, ways)
                        : shiftRight<uint32_t, 7>(multiply<uint32_t>(words, ways));
#endif
}

/// The fields of each sample as one. They have nothing above their widths.
HWY_INLINE V joinComponents(V fields, V widths) {
    const V lowerLane = set<Pair>(lowOnes(kLaneBits)), lowerPair = set<Word>(lowOnes(kWordBits / 2));
    const V second = shiftRight<Pair, kLaneBits>(fields);
    V pairs = bitAnd(fields, lowerLane);
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });  // less 1
        const V factors = add<uint16_t>(bitAnd(lookUp(kFactors, widths), lowerLane), set<uint16_t>(1));
        pairs = add<uint16_t>(pairs, multiply<uint16_t>(second, factors));
    } else {
        pairs = bitOr(pairs, shiftLeftBy<Pair>(second, bitAnd(widths, lowerLane)));
    }
    return bitOr(bitAnd(pairs, lowerPair),
                 shiftLeftBy<Word>(shiftRight<Word, kWordBits / 2>(pairs), bitAnd(sumHalves(widths), lowerPair)));
}

/// The same for fields whose widths never change. One without a width may have any value.
template <PerComponent<uint8_t> kWidths>
HWY_INLINE V joinFields(V fields) {
    constexpr unsigned kFirstTwo = kWidths[0] + kWidths[1];
    static constexpr auto kWeights = make<Lane>([](unsigned i) {
        const unsigned c = i % kMaxComponents;
        return c % 2 == 0 ? 1 : kWidths[c] == 0 ? 0 : 1u << kWidths[c - 1];
    });
    static constexpr auto kPairWeights = make<uint16_t>([](unsigned i) {
        return i % 2 == 0 ? 1 : kWidths[2] == 0 ? 0 : 1u << kFirstTwo;
    });
    if constexpr (sizeof(Lane) == 1) {
        return joinWords(joinBytes(fields, kWeights), kPairWeights);
    } else {
        const V pairs = joinWords(fields, kWeights), first = bitAnd(pairs, set<uint64_t>(UINT32_MAX));
        return kWidths[2] == 0 ? first : bitOr(first, shiftLeft<uint64_t, kFirstTwo>(shiftRight<uint64_t, 32>(pairs)));
    }
}

/// As `Split`, but takes the fields from some bit of each word on, and leaves each so much above the bottom of its
/// lane.
#if HWY_TARGET == HWY_AVX3_DL
struct FieldSplit {
    HWY_INLINE FieldSplit() {}  // NOLINT
    HWY_INLINE FieldSplit(V widths, V shifts)
        : mask(bitAndNot(lowLaneBits(shifts), lowLaneBits(add<Lane>(widths, shifts)))),
          bytesAt(startsOf(widths, shifts)) {}

    /// To say that the fields of a word, the so manieth of its vector, start at some bit.
    static constexpr Word startOf(unsigned word, unsigned bit) {
        return static_cast<Word>((bit + word * kWordBits % 64) * 0x0101010101010101);
    }
    HWY_INLINE V operator()(V words, V starts) const {
        return bitAnd(bitsAt(words, add<uint8_t>(bytesAt, starts)), mask);
    }
    HWY_INLINE V operator()(V words) const { return (*this)(words, kWordStarts); }

    template <class Change>
    HWY_INLINE void change(const FieldSplit& other, Change change) {
        change(mask, other.mask);
        change(bytesAt, other.bytesAt);
    }

    V mask;
    V bytesAt;  ///< The bits that each byte starts from. They wrap
};
#else
struct FieldSplit {
    HWY_INLINE FieldSplit() {}  // NOLINT
    HWY_INLINE FieldSplit(V widths, V shifts)
        : mask(bitAndNot(lowLaneBits(shifts), lowLaneBits(add<Lane>(widths, shifts)))), thirdUp(Split(widths).thirdUp) {
        const V lowerLane = set<Pair>(lowOnes(kLaneBits)), second = shiftRight<Pair, kLaneBits>(shifts);
        firstScale = scaleFor(bitAnd(shifts, lowerLane));
        secondScale = scaleFor(add<Pair>(second, sub<Pair>(set<Pair>(kLaneBits), bitAnd(widths, lowerLane))));
    }

    static constexpr Word startOf(unsigned /*word*/, unsigned bit) { return bit; }
    HWY_INLINE V operator()(V words, V starts) const { return (*this)(shiftRightBy<Word>(words, starts)); }
    HWY_INLINE V operator()(V words) const {
        const V pairs = oddEven<Pair>(shiftLeftBy<Word>(words, thirdUp), words);
        return bitAnd(oddEven<Lane>(scale(pairs, secondScale), scale(pairs, firstScale)), mask);
    }

    template <class Change>
    HWY_INLINE void change(const FieldSplit& other, Change change) {
        change(mask, other.mask);
        change(thirdUp, other.thirdUp);
        change(firstScale, other.firstScale);
        change(secondScale, other.secondScale);
    }

    V mask;
    V thirdUp;
    V firstScale, secondScale;
};
#endif

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
