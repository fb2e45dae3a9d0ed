// `AbreastCoder` for pixel formats whose components have up to 16 bits.
#define ZQV_LANE_BITS 16

#define HWY_WANT_AVX3_DL
#include "codec/single/zqvs_vector_targets.h"

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "codec/abreast/zqvs_lanes_of_16_bits.cpp"
#include <hwy/foreach_target.h>
#include "codec/abreast/zqvs_abreast_coder-inl.h"
// clang-format on
