// The coder that has several subblocks side by side, with lanes of 8 bits.
#include "codec/abreast/zqvs_abreast_coder.h"

#define HWY_WANT_AVX3_DL
#include "codec/single/zqvs_vector_targets.h"

namespace ZQV::VantorCompressionGen2 {
namespace {
using Lane = uint8_t;
}  // namespace
}  // namespace ZQV::VantorCompressionGen2

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "codec/abreast/zqvs_lanes_of_8_bits.cpp"
#include <hwy/foreach_target.h>
#include "codec/abreast/zqvs_encoder-inl.h"
// clang-format on

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

HWY_EXPORT(coderFor);

const AbreastCoder* findAbreastCoderOf8Bits(CodecClass pixelClass) {
    return HWY_DYNAMIC_DISPATCH(coderFor)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
