// Codec functions that use x86 instructions, for vectors of any width.

#undef ZQV_MM
#if HWY_TARGET == HWY_AVX3_DL
#define ZQV_MM(step) _mm512_##step
#elif HWY_TARGET == HWY_AVX2
#define ZQV_MM(step) _mm256_##step
#else
#define ZQV_MM(step) _mm_##step
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

// AVX2 can shift 32-bit and 64-bit numbers by their own counts, but not 16-bit ones.
inline constexpr bool kShiftsHalfWords = HWY_TARGET == HWY_AVX3_DL || (HWY_TARGET == HWY_AVX2 && sizeof(HalfWord) == 4);

// Takes `fields` as unsigned but `weights` as signed bytes, so weights must stay below 128. Sums
// above 32767 saturate.
HWY_INLINE V join8(V fields, V weights) {
    return V{ZQV_MM(maddubs_epi16)(fields.raw, weights.raw)};
}
// Both factors are signed here: a field from 32768 on would count as negative.
HWY_INLINE V join16(V fields, V weights) {
    return V{ZQV_MM(madd_epi16)(fields.raw, weights.raw)};
}
/// Adds every two adjacent bytes, to 16-bit sums.
HWY_INLINE V sum8(V bytes) {
    return join8(bytes, set<uint8_t>(1));
}
HWY_INLINE V sum16(V numbers) {
    return join16(numbers, set<uint16_t>(1));
}
// In each block, 0x88 picks numbers 0 and 2, and 0xDD in `odd32` picks 1 and 3.
HWY_INLINE V even32(V a, V b) {
    return bytesOf(hn::Vec<Tag<float>>{ZQV_MM(shuffle_ps)(as<float>(a).raw, as<float>(b).raw, 0x88)});
}
HWY_INLINE V odd32(V a, V b) {
    return bytesOf(hn::Vec<Tag<float>>{ZQV_MM(shuffle_ps)(as<float>(a).raw, as<float>(b).raw, 0xDD)});
}
// Saturates, while `any::narrowTo16` drops the upper bits, so the two agree only for numbers up to
// 65535.
HWY_INLINE V narrowTo16(V a, V b) {
    return V{ZQV_MM(packus_epi32)(a.raw, b.raw)};
}
template <class At>
HWY_INLINE V load64(At at) {
    return joinBlocks([&](unsigned block) HWY_ATTR {
        // Neither of the two loads needs an aligned address.
        const __m128d lower = _mm_load_sd(reinterpret_cast<const double*>(at(block, 0)));
        return Block{_mm_castpd_si128(_mm_loadh_pd(lower, reinterpret_cast<const double*>(at(block, 1))))};
    });
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
