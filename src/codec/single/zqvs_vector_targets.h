// The processors for which the codec's vector code is compiled. Include this before any Highway header.
#pragma once

// Leaves out scalable vectors: they can't be in arrays, as the codec needs. 512-bit vectors are only for files that
// define HWY_WANT_AVX3_DL.
#ifdef HWY_WANT_AVX3_DL
#define ZQV_UNUSED_WIDE_TARGETS HWY_AVX3
#else
#define ZQV_UNUSED_WIDE_TARGETS (HWY_AVX3 | HWY_AVX3_DL)
#endif
#define HWY_DISABLED_TARGETS \
    (HWY_SSSE3 | ZQV_UNUSED_WIDE_TARGETS | HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)

// With older compilers, Highway would otherwise fall back to vectors of one lane, which can't shuffle.
#define HWY_BROKEN_EMU128 0
