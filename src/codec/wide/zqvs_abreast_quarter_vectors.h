// The vocabulary of the lossy form in vectors of 256 bits. As in the wide one, a sample is four lanes, one for each
// component.
#pragma once

#include <hwy/highway.h>

#include "codec/zqvs_subblock.h"

// Thin wrappers around AVX2 intrinsics, and two small algorithms built from them: the bit length
// of a byte and the packing of a sample's fields. Both read tables that `make` fills at compile
// time.
#define ZQV_UNROLL _Pragma("GCC unroll 32")

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

/// 32 bytes.
using V = __m256i;

template <class T>
struct alignas(32) Lanes {
    HWY_INLINE operator V() const { return _mm256_load_si256(reinterpret_cast<const V*>(lanes)); }

    T lanes[32 / sizeof(T)];
};
template <class T, class Value>
constexpr Lanes<T> make(Value valueOf) {
    Lanes<T> result{};
    for (unsigned i = 0; i < std::size(result.lanes); ++i) {
        result.lanes[i] = static_cast<T>(valueOf(i));
    }
    return result;
}

HWY_INLINE V loadu(const void* data) {
    return _mm256_loadu_si256(static_cast<const V*>(data));
}
HWY_INLINE void storeu(void* data, V v) {
    _mm256_storeu_si256(static_cast<V*>(data), v);
}
HWY_INLINE V loadHalves(const void* low, const void* high) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(_mm_loadu_si128(static_cast<const __m128i*>(low))),
                                   _mm_loadu_si128(static_cast<const __m128i*>(high)), 1);
}
HWY_INLINE V sub(V a, V b) {
    return _mm256_sub_epi8(a, b);
}
HWY_INLINE V add(V a, V b) {
    return _mm256_add_epi8(a, b);
}
// Looks within each half of 16 bytes on its own, so a table has to repeat after 16 entries. An
// index with its top bit set gives 0.
HWY_INLINE V lookUp(V table, V indices) {
    return _mm256_shuffle_epi8(table, indices);
}
HWY_INLINE V select(V mask, V yes, V no) {
    return _mm256_blendv_epi8(no, yes, mask);
}
HWY_INLINE V isZero(V a) {
    return _mm256_cmpeq_epi8(a, _mm256_setzero_si256());
}
HWY_INLINE V sumPairs(V bytes) {
    return _mm256_maddubs_epi16(bytes, _mm256_set1_epi8(1));
}
// Takes the larger of the answers for the low and the high four bits: 0x35 gives max(3, 6) = 6.
// From 0x80 on the low lookup gives 0, which the 8 of the high one outweighs.
HWY_INLINE V bitLength(V v) {
    static constexpr auto kLow = make<uint8_t>([](unsigned i) { return std::bit_width(i % 16); });
    static constexpr auto kHigh = make<uint8_t>([](unsigned i) { return std::bit_width(i % 16 << 4); });
    return _mm256_max_epu8(lookUp(kLow, v),
                           lookUp(kHigh, _mm256_and_si256(_mm256_srli_epi16(v, 4), _mm256_set1_epi8(15))));
}

/// The fields of each sample as one. They have nothing above their widths.
HWY_INLINE V joinComponents(V fields, V widths) {
    // 256, the factor for a width of 8, has no room in a byte. So the table keeps one less, and
    // the 1 is added in 16 bits.
    static constexpr auto kFactors = make<uint8_t>([](unsigned i) { return (1u << i % 16) - 1; });  // less 1
    const V lowBytes = _mm256_set1_epi16(0xFF);
    const V factors = _mm256_add_epi16(_mm256_and_si256(lookUp(kFactors, widths), lowBytes), _mm256_set1_epi16(1));
    // The product stands in for a variable shift of 16-bit lanes, which AVX2 lacks. Fields 5 and 1
    // with widths 3 and 2 give 5 + 1 * 8 = 13.
    const V pairs =
        _mm256_add_epi16(_mm256_and_si256(fields, lowBytes), _mm256_mullo_epi16(_mm256_srli_epi16(fields, 8), factors));
    const V pairBits = _mm256_and_si256(sumPairs(widths), _mm256_set1_epi32(0xFFFF));
    return _mm256_or_si256(_mm256_blend_epi16(pairs, _mm256_setzero_si256(), 0b10101010),
                           _mm256_sllv_epi32(_mm256_srli_epi32(pairs, 16), pairBits));
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
