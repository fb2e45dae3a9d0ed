// The vocabulary of the wide coder: vectors of 512 bits, tables for them, and names for the instructions that Highway
// lacks. Only one target compiles this, so it is an ordinary header, with that target's attributes.
#pragma once

#include <hwy/highway.h>

#include "codec/zqvs_subblock.h"

#define ZQV_UNROLL _Pragma("GCC unroll 32")

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

template <class T>
using Wide = hn::Vec512<T>;
template <class T>
using WideMask = hn::Mask512<T>;
template <class T>
inline constexpr hn::Full512<T> kWide{};

/// A vector is four quarters of 128 bits, within which bytes move most cheaply.
inline constexpr size_t kWideBytes = 64;
inline constexpr size_t kWideQuarterBytes = 16;

template <class T>
inline constexpr unsigned kWideLanes = kWideBytes / sizeof(T);

template <class T, size_t kCount = kWideLanes<T>>
struct alignas(kWideBytes) Table : std::array<T, kCount> {};

template <class T, size_t kCount = kWideLanes<T>, class Value>
constexpr Table<T, kCount> makeTable(Value valueOf) {
    Table<T, kCount> table{};
    for (unsigned i = 0; i < kCount; ++i) {
        table[i] = static_cast<T>(valueOf(i));
    }
    return table;
}

template <class T, size_t kCount>
HWY_INLINE Wide<T> load(const Table<T, kCount>& table, unsigned vector = 0) {
    return hn::Load(kWide<T>, table.data() + vector * kWideLanes<T>);
}

template <class T>
HWY_INLINE Wide<T> splat(uint64_t value) {
    return hn::Set(kWide<T>, static_cast<T>(value));
}

template <class To, class From>
HWY_INLINE Wide<To> as(Wide<From> vector) {
    return hn::BitCast(kWide<To>, vector);
}

template <class T>
HWY_INLINE WideMask<T> lanes(uint64_t bits) {
    return {static_cast<typename WideMask<T>::Raw>(bits)};
}

template <class T>
HWY_INLINE WideMask<T> isZero(Wide<T> vector) {
    return vector == hn::Zero(kWide<T>);
}
template <class T>
HWY_INLINE WideMask<T> isNotZero(Wide<T> vector) {
    return hn::TestBit(vector, vector);
}

/// Any lanes of a vector, or of two, whose second one's are numbered on from the first's.
template <class T>
HWY_INLINE Wide<T> permute(Wide<T> vector, Wide<T> indices) {
    switch (sizeof(T)) {
        case 1: return {_mm512_permutexvar_epi8(indices.raw, vector.raw)};
        case 2: return {_mm512_permutexvar_epi16(indices.raw, vector.raw)};
        case 4: return {_mm512_permutexvar_epi32(indices.raw, vector.raw)};
        default: return {_mm512_permutexvar_epi64(indices.raw, vector.raw)};
    }
}
template <class T>
HWY_INLINE Wide<T> permute(Wide<T> first, Wide<T> second, Wide<T> indices) {
    switch (sizeof(T)) {
        case 1: return {_mm512_permutex2var_epi8(first.raw, indices.raw, second.raw)};
        case 2: return {_mm512_permutex2var_epi16(first.raw, indices.raw, second.raw)};
        case 4: return {_mm512_permutex2var_epi32(first.raw, indices.raw, second.raw)};
        default: return {_mm512_permutex2var_epi64(first.raw, indices.raw, second.raw)};
    }
}

/// Several vectors, whose lanes are numbered throughout.
template <class T, size_t kCount>
struct WideArray {
    HWY_INLINE Wide<T>& operator[](size_t i) { return vectors[i]; }
    HWY_INLINE const Wide<T>& operator[](size_t i) const { return vectors[i]; }

    Wide<T> vectors[kCount];
};

template <class To, class From, size_t kCount>
HWY_INLINE WideArray<To, kCount> as(const WideArray<From, kCount>& from) {
    WideArray<To, kCount> to;
    ZQV_UNROLL
    for (size_t i = 0; i < kCount; ++i) {
        to[i] = as<To>(from[i]);
    }
    return to;
}
template <class T, size_t kCount>
HWY_INLINE WideArray<T, kCount> operator+(WideArray<T, kCount> a, const WideArray<T, kCount>& b) {
    ZQV_UNROLL
    for (size_t i = 0; i < kCount; ++i) {
        a[i] += b[i];
    }
    return a;
}
template <class T, size_t kCount>
HWY_INLINE WideArray<T, kCount> operator-(WideArray<T, kCount> a, const WideArray<T, kCount>& b) {
    ZQV_UNROLL
    for (size_t i = 0; i < kCount; ++i) {
        a[i] -= b[i];
    }
    return a;
}

/// As many lanes as the table has, each the one of that number.
template <class T, size_t kFrom, size_t kLanes>
HWY_INLINE auto take(const WideArray<T, kFrom>& from, const Table<T, kLanes>& numbers) {
    constexpr unsigned kTaken = kLanes / kWideLanes<T>;
    WideArray<T, kTaken> taken;
    ZQV_UNROLL
    for (unsigned i = 0; i < kTaken; ++i) {
        const Wide<T> indices = load(numbers, i);
        if constexpr (kFrom == 1) {
            taken[i] = permute(from[0], indices);
        } else if constexpr (kFrom == 2) {
            taken[i] = permute(from[0], from[1], indices);
        } else {
            static_assert(kFrom == 4);
            taken[i] = hn::IfThenElse(hn::TestBit(indices, splat<T>(2 * kWideLanes<T>)),
                                      permute(from[2], from[3], indices), permute(from[0], from[1], indices));
        }
    }
    return taken;
}

/// The compiler would take four steps for a constant factor, which are slower.
HWY_INLINE Wide<uint32_t> multiply(Wide<uint32_t> a, Wide<uint32_t> b) {
    return {_mm512_maskz_mullo_epi32(0xFFFF, a.raw, b.raw)};
}

/// Any bytes of the same quarter. Repeated in each quarter, a table of 16 values can be looked up so.
HWY_INLINE Wide<uint8_t> lookUp(Wide<uint8_t> quarters, Wide<uint8_t> indices) {
    return hn::TableLookupBytes(quarters, indices);
}

/// For each byte, the eight bits of its 64-bit word from a position on. Positions wrap.
HWY_INLINE Wide<uint8_t> bitsAt(Wide<uint8_t> positions, Wide<uint64_t> words) {
    return {_mm512_multishift_epi64_epi8(positions.raw, words.raw)};
}

/// The same for words of 32 bits, as long as no byte reaches beyond its word.
HWY_INLINE Wide<uint8_t> bitsAt(Wide<uint8_t> positions, Wide<uint32_t> words) {
    static constexpr auto kWordsAt = makeTable<uint8_t>([](unsigned i) { return i / 4 % 2 * 32; });
    return bitsAt(positions + load(kWordsAt), as<uint64_t>(words));
}

/// `high` shifted up by less than 64 bits, with the top of `low` behind it.
HWY_INLINE Wide<uint64_t> shiftIn(Wide<uint64_t> high, Wide<uint64_t> low, Wide<uint64_t> bits) {
    return {_mm512_shldv_epi64(high.raw, low.raw, bits.raw)};
}

/// `low` shifted down by less than 64 bits, with the bottom of `high` above it.
HWY_INLINE Wide<uint64_t> shiftOut(Wide<uint64_t> low, Wide<uint64_t> high, Wide<uint64_t> bits) {
    return {_mm512_shrdv_epi64(low.raw, high.raw, bits.raw)};
}

/// Rotates the even lanes up and the odd ones down.
template <class T>
HWY_INLINE Wide<T> rotateApart(Wide<T> lanes, Wide<T> bits) {
    static constexpr auto kIsOdd = makeTable<T>([](unsigned i) { return i % 2 == 0 ? 0 : ~T{0}; });
    const Wide<T> counts = (bits ^ load(kIsOdd)) - load(kIsOdd);
    if constexpr (sizeof(T) == 4) {
        return {_mm512_rolv_epi32(lanes.raw, counts.raw)};
    } else {
        return {_mm512_rolv_epi64(lanes.raw, counts.raw)};
    }
}

/// The words of `high`, each behind the one before it. The first one is the last of `low`.
HWY_INLINE Wide<uint64_t> wordsBefore(Wide<uint64_t> high, Wide<uint64_t> low) {
    return {_mm512_alignr_epi64(high.raw, low.raw, 7)};
}

/// The bytes in `mask`, without the gaps between them.
HWY_INLINE Wide<uint8_t> closeGaps(Wide<uint8_t> bytes, WideMask<uint8_t> mask) {
    return {_mm512_maskz_compress_epi8(mask.raw, bytes.raw)};
}

/// For values too small to reach the next lane, however narrow it is.
template <int kBits, class T>
HWY_INLINE Wide<T> shiftLow(Wide<T> values) {
    return as<T>(hn::ShiftLeft<kBits>(as<uint32_t>(values)));
}

template <class T>
HWY_INLINE Wide<T> lowLaneBits(Wide<T> count) {
    if constexpr (sizeof(T) == 1) {
        static constexpr auto kMasks = makeTable<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });
        return lookUp(load(kMasks), count);
    } else {
        return hn::Not(splat<T>(~0u) << count);
    }
}

/// Of masks of each lane's lowest bits.
template <class T>
HWY_INLINE Wide<T> topBitOf(Wide<T> masks) {
    return hn::AverageRound(masks, hn::Zero(kWide<T>));
}

template <class T>
HWY_INLINE Wide<T> bitLength(Wide<T> value) {
    if constexpr (sizeof(T) == 1) {
        static constexpr auto kLengths = makeTable<uint8_t, 128>([](unsigned i) { return std::bit_width(i); });
        return hn::IfThenElse(hn::MaskFromVec(value), splat<uint8_t>(8),
                              permute(load(kLengths), load(kLengths, 1), value));
    } else {
        const auto length = as<uint16_t>(bitLength(as<uint8_t>(value)));
        const auto high = hn::ShiftRight<8>(length), low = length & splat<uint16_t>(0xFF);
        return hn::IfThenElse(isZero(high), low, high + splat<uint16_t>(8));
    }
}

/// The first `count` bytes, or all if there are fewer, and zeros. Touches no others. `count` fits a byte.
HWY_INLINE Wide<uint8_t> loadFirst(const uint8_t* data, unsigned count) {
    return {_mm512_maskz_loadu_epi8(_bzhi_u64(~uint64_t{0}, count), data)};
}
HWY_INLINE void storeFirst(Wide<uint8_t> bytes, unsigned count, uint8_t* data) {
    _mm512_mask_storeu_epi8(data, _bzhi_u64(~uint64_t{0}, count), bytes.raw);
}

/// Two vectors without a gap, of which `count` bytes of the first one count.
HWY_INLINE WideArray<uint8_t, 2> append(Wide<uint8_t> first, unsigned count, Wide<uint8_t> second) {
    const __mmask64 behind = ~_bzhi_u64(~uint64_t{0}, count), beyond = ~_bzhi_u64(~uint64_t{0}, 64 - count);
    return {Wide<uint8_t>{_mm512_mask_expand_epi8(first.raw, behind, second.raw)},
            Wide<uint8_t>{_mm512_maskz_compress_epi8(beyond, second.raw)}};
}

/// Multiplies lanes by weights and adds each two. All are signed but the bytes of `lanes`.
HWY_INLINE Wide<uint16_t> weigh(Wide<uint8_t> lanes, Wide<uint8_t> weights) {
    return {_mm512_maddubs_epi16(lanes.raw, weights.raw)};
}
HWY_INLINE Wide<uint32_t> weigh(Wide<uint16_t> lanes, Wide<uint16_t> weights) {
    return {_mm512_madd_epi16(lanes.raw, weights.raw)};
}

template <class T>
HWY_INLINE auto sumOfPairs(Wide<T> lanes) {
    return weigh(lanes, splat<T>(1));
}

/// Of each quarter, the lower halves of the first vector's lanes, then of the second's. The upper halves are zero.
HWY_INLINE Wide<uint16_t> joinLowHalves(Wide<uint32_t> first, Wide<uint32_t> second) {
    return {_mm512_packus_epi32(first.raw, second.raw)};
}

/// Of each quarter, the first and third word of both vectors; or the second and fourth.
HWY_INLINE Wide<uint32_t> evenWords(Wide<uint32_t> a, Wide<uint32_t> b) {
    return {_mm512_castps_si512(_mm512_shuffle_ps(_mm512_castsi512_ps(a.raw), _mm512_castsi512_ps(b.raw), 0x88))};
}
HWY_INLINE Wide<uint32_t> oddWords(Wide<uint32_t> a, Wide<uint32_t> b) {
    return {_mm512_castps_si512(_mm512_shuffle_ps(_mm512_castsi512_ps(a.raw), _mm512_castsi512_ps(b.raw), 0xDD))};
}

/// The first lane, in all lanes.
template <class T>
HWY_INLINE Wide<T> repeatFirst(Wide<T> vector) {
    const __m128i first = _mm512_castsi512_si128(vector.raw);
    if constexpr (sizeof(T) == 2) {
        return {_mm512_broadcastw_epi16(first)};
    } else if constexpr (sizeof(T) == 4) {
        return {_mm512_broadcastd_epi32(first)};
    } else {
        return {_mm512_broadcastq_epi64(first)};
    }
}

HWY_INLINE Wide<uint8_t> loadHalves(const void* first, const void* second) {
    const __m256i low = _mm256_loadu_si256(static_cast<const __m256i*>(first));
    const __m256i high = _mm256_loadu_si256(static_cast<const __m256i*>(second));
    return {_mm512_inserti64x4(_mm512_castsi256_si512(low), high, 1)};
}

HWY_INLINE Wide<uint8_t> joinQuarters(__m128i first, __m128i second, __m128i third, __m128i fourth) {
    const __m256i low = _mm256_inserti128_si256(_mm256_castsi128_si256(first), second, 1);
    const __m256i high = _mm256_inserti128_si256(_mm256_castsi128_si256(third), fourth, 1);
    return {_mm512_inserti64x4(_mm512_castsi256_si512(low), high, 1)};
}
/// `dataOf` gives where each quarter lies.
template <class Data>
HWY_INLINE Wide<uint8_t> loadQuarters(Data dataOf) {
    const auto load = [&](unsigned i) HWY_ATTR { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(dataOf(i))); };
    return joinQuarters(load(0), load(1), load(2), load(3));
}

/// Makes a vector of the first quarters of four vectors, one of their second quarters, and so on.
template <class T>
HWY_INLINE std::array<Wide<T>, 4> transposeQuarters(const Wide<T>* vectors) {
    const __m512i a = _mm512_shuffle_i64x2(vectors[0].raw, vectors[1].raw, 0x88);
    const __m512i b = _mm512_shuffle_i64x2(vectors[0].raw, vectors[1].raw, 0xDD);
    const __m512i c = _mm512_shuffle_i64x2(vectors[2].raw, vectors[3].raw, 0x88);
    const __m512i d = _mm512_shuffle_i64x2(vectors[2].raw, vectors[3].raw, 0xDD);
    return {{{_mm512_shuffle_i64x2(a, c, 0x88)},
             {_mm512_shuffle_i64x2(b, d, 0x88)},
             {_mm512_shuffle_i64x2(a, c, 0xDD)},
             {_mm512_shuffle_i64x2(b, d, 0xDD)}}};
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
