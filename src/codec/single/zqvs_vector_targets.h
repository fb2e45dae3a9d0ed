// The processors for which the codec's vector code is compiled. Include this before any Highway header.
#pragma once

// Scalable targets are disabled, because the kernels keep vectors in arrays. 512-bit vectors are only for files that
// define HWY_WANT_AVX3_DL.
#ifdef HWY_WANT_AVX3_DL
#define ZQV_UNUSED_WIDE_TARGETS HWY_AVX3
#else
#define ZQV_UNUSED_WIDE_TARGETS (HWY_AVX3 | HWY_AVX3_DL)
#endif
#define HWY_DISABLED_TARGETS \
    (HWY_SSSE3 | ZQV_UNUSED_WIDE_TARGETS | HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)

// With older compilers, Highway would use vectors of one lane, which cannot shuffle. Its emulated 128-bit vectors are
// used instead, and the tests compare them with the other targets.
#define HWY_BROKEN_EMU128 0
