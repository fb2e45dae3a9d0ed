// The processors that the codec's vector code is compiled for. Include it before any Highway header.
#pragma once

// The kernels work on 128-bit vectors and keep them in arrays, so wider and scalable targets have nothing to add.
#define HWY_DISABLED_TARGETS \
    (HWY_SSSE3 | HWY_AVX3 | HWY_AVX3_DL | HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)

// Under older compilers Highway falls back to vectors of one lane, which cannot shuffle. Its emulated 128-bit vectors
// serve instead; the tests run them against the other targets.
#define HWY_BROKEN_EMU128 0
