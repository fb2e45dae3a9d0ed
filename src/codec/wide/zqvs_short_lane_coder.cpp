// The coder that has several subblocks side by side, with lanes of 8 bits.
#include "codec/wide/zqvs_wide_coder.h"

// Processors with vectors of 128 and 256 bits, and the fallback that Highway always wants.
#define HWY_DISABLED_TARGETS (HWY_SSSE3 | HWY_AVX3 | HWY_AVX3_DL | HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128)

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "codec/wide/zqvs_short_lane_coder.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>
// clang-format on

#if HWY_TARGET == HWY_AVX2 || HWY_TARGET == HWY_SSE4 || HWY_TARGET == HWY_NEON
#include "codec/wide/zqvs_abreast_coder-inl.h"
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

const WideCoder* coderFor([[maybe_unused]] CodecClass pixelClass) {
#if HWY_TARGET == HWY_AVX2 || HWY_TARGET == HWY_SSE4 || HWY_TARGET == HWY_NEON
    return pixelClass == CodecClass::RGBA8 ? &abreast::kCoder : nullptr;
#else
    return nullptr;
#endif
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

HWY_EXPORT(coderFor);

const WideCoder* findShortLaneCoder(CodecClass pixelClass) {
    return HWY_DYNAMIC_DISPATCH(coderFor)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
