// The processors that the codec's vector code is compiled for. Include it before any Highway header.
#pragma once

// The kernels keep vectors in arrays, so scalable targets have nothing to add. Vectors of 512 bits are for those who
// define HWY_WANT_AVX3_DL.
#ifdef HWY_WANT_AVX3_DL
#define ZQV_UNUSED_WIDE_TARGETS HWY_AVX3
#else
#define ZQV_UNUSED_WIDE_TARGETS (HWY_AVX3 | HWY_AVX3_DL)
#endif
#define HWY_DISABLED_TARGETS \
    (HWY_SSSE3 | ZQV_UNUSED_WIDE_TARGETS | HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)

// Under older compilers Highway falls back to vectors of one lane, which cannot shuffle. Its emulated 128-bit vectors
// serve instead; the tests run them against the other targets.
#define HWY_BROKEN_EMU128 0
