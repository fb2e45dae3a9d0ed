// Includes all files of `AbreastCoder`, in order of use. Compiled for each target and lane width (`ZQV_LANE_BITS`).
#include <hwy/highway.h>

#include "codec/abreast/zqvs_abreast_coder.h"

// clang-format off
#if HWY_TARGET != HWY_EMU128
#include "codec/abreast/steps/zqvs_vectors-inl.h"

#include "codec/abreast/processors/zqvs_any-inl.h"
#if HWY_ARCH_X86
#include "codec/abreast/processors/zqvs_x86-inl.h"
#endif
#if HWY_TARGET == HWY_AVX3_DL
#include "codec/abreast/processors/zqvs_avx512-inl.h"
#elif HWY_TARGET == HWY_SSE4
#include "codec/abreast/processors/zqvs_sse4-inl.h"
#elif HWY_ARCH_ARM_A64
#include "codec/abreast/processors/zqvs_arm-inl.h"
#endif

#include "codec/abreast/steps/zqvs_blocks-inl.h"
#include "codec/abreast/steps/zqvs_fields-inl.h"
#include "codec/abreast/zqvs_samples-inl.h"

// A 512-bit vector of 8-bit lanes has two samples of each of eight subblocks: one from each half of the subblock.
#if HWY_TARGET == HWY_AVX3_DL && ZQV_LANE_BITS == 8
#include "codec/abreast/sides/zqvs_two_sides-inl.h"
#else
#include "codec/abreast/sides/zqvs_one_side-inl.h"
#endif

#include "codec/abreast/zqvs_prediction-inl.h"
#include "codec/abreast/zqvs_lossless_choice-inl.h"
#include "codec/abreast/zqvs_lossless_writer-inl.h"
#include "codec/abreast/zqvs_quarter_layouts-inl.h"
#include "codec/abreast/zqvs_quarter_writer-inl.h"
#include "codec/abreast/zqvs_encoder-inl.h"

#include "codec/abreast/zqvs_target_rows-inl.h"
#include "codec/abreast/zqvs_lossless_reader-inl.h"
#include "codec/abreast/zqvs_quarter_reader-inl.h"
#include "codec/abreast/zqvs_decoder-inl.h"
#endif
// clang-format on

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

#if HWY_TARGET == HWY_EMU128
const AbreastCoder* coderOf(CodecClass) {
    return nullptr;
}
#else
/// Whether this coder can take the class. Its components must fill their lanes, except those of RGB10A2.
template <CodecClass kClass>
inline constexpr bool kFitsLanes = abreast::kFillsLanes<kClass> || kClass == CodecClass::RGB10A2;
template <CodecClass kClass>
inline constexpr bool kIsLossyAtEveryFootprint =
    std::ranges::all_of(kLossyFormats.of[toUnderlying(kClass)], &LossyFormat::quarterBytes);

template <CodecClass... kClasses>
const AbreastCoder* coderAmong(CodecClass pixelClass) {
    static_assert((kFitsLanes<kClasses> && ...), "the components of each class fill the lanes of this coder");
    static_assert((kIsLossyAtEveryFootprint<kClasses> && ...), "each class has a lossy form at every footprint");
    static_assert((abreast::kInfoOf<kClasses>.triesNeighbor && ...), "each class tries the neighbour");
    static constexpr AbreastCoder kCoders[] = {
        {abreast::encoderOf<kClasses>(), abreast::decompressAbreast<kClasses>}...};
    const AbreastCoder* coder = kCoders;
    return ((pixelClass == kClasses || (++coder, false)) || ...) ? coder : nullptr;
}

const AbreastCoder* coderOf(CodecClass pixelClass) {
    using enum CodecClass;
#if ZQV_LANE_BITS == 8
    return coderAmong<R8, RG8, RGBA8>(pixelClass);
#else
    return coderAmong<R16, RG16, RGBA16, RGB10A2>(pixelClass);
#endif
}
#endif

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

HWY_EXPORT(coderOf);

template <>
const AbreastCoder* AbreastCoder::findFor<ZQV_LANE_BITS>(CodecClass pixelClass) {
    return HWY_DYNAMIC_DISPATCH(coderOf)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
