// The coder that has several subblocks side by side, with lanes of 8 bits.
#include "codec/wide/zqvs_wide_coder.h"

#define HWY_WANT_AVX3_DL
#include "codec/zqvs_vector_targets.h"

namespace ZQV::VantorCompressionGen2 {
namespace {
using Lane = uint8_t;
}  // namespace
}  // namespace ZQV::VantorCompressionGen2

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "codec/wide/zqvs_short_lane_coder.cpp"
#include <hwy/foreach_target.h>
#include "codec/wide/zqvs_abreast_coder-inl.h"
// clang-format on

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

HWY_EXPORT(coderFor);

const WideCoder* findShortLaneCoder(CodecClass pixelClass) {
    return HWY_DYNAMIC_DISPATCH(coderFor)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
