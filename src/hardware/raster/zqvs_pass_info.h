// The pass control mask of a fragment program: 17 bits that tell the rasteriser which components of the tile the
// program writes. If there are more components, neighbours share a bit.
#pragma once

#include "hardware/raster/zqvs_draw_buffer_state.h"
#include "support/zqvs_bits.h"

namespace ZQV {

namespace metadata {
struct ExplicitLIBInfo;
struct FragmentShaderInfo;
}  // namespace metadata

constexpr unsigned kPassMaskBits = 17;
/// How many low bits of the pass control mask the slots of an explicit local image block take.
constexpr unsigned kExplicitLIBBits = 8;

enum class PassType : uint32_t { Opaque, Translucent, Feedback, TranslucentFeedback };

/// Which of a background program's pass control masks a pass uses.
enum class PassControlMaskType : uint32_t { RenderTargets, AboveExplicitLIB, None };

struct PassMask {
    uint32_t bits = 0;
    /// Set if a bit stands for components of which the program writes only some, or also reads some.
    bool mixed = false;
};

/// The render targets' part of the pass control mask. The component masks have four bits for each target. The formats
/// of all enabled targets must be known.
PassMask zqvsGetShaderPassInfo(unsigned availableBits, const _ZQKDrawBufferState& drawBuffers,
                               uint64_t sharedComponentMask, uint64_t passComponentMask);

/// The local image block's part of the pass control mask, in `lowBits` bits. Slots that do not fit share the top bit.
/// If `lowBits` is 0, each slot has its own bit.
PassMask getShaderPassInfoExplicitLIB(unsigned lowBits, const metadata::ExplicitLIBInfo& block,
                                      const metadata::FragmentShaderInfo& shader);

/// The whole pass control mask: `libMask` in the low bits, and the render targets' part above `lowBits`. Empty if the
/// format of any target is unknown.
PassMask passControlMask(unsigned lowBits, const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask, PassMask libMask = {});

/// The values of `pass_kind` in a compiler reply. Any other value means an opaque pass.
enum PassKind : int32_t { kPlainPass, kFeedbackPass, kDepthOutputPass };

constexpr PassType passTypeOf(int32_t passKind, bool passTypeFlag, bool mixed) {
    if (passKind == kFeedbackPass || passKind == kDepthOutputPass) {
        return passTypeFlag || mixed ? PassType::TranslucentFeedback : PassType::Feedback;
    }
    return passKind == kPlainPass && mixed ? PassType::Translucent : PassType::Opaque;
}

/// What a fragment program sets in the rasteriser's state: the control word and, above it, the tag-flush word.
struct FragmentControlBits {
    static constexpr BitField<22> kTwoPassFbOpa{};
    static constexpr BitField<25> kSampleMaskSelect{};
    static constexpr BitField<26> kTriMergeDisable{};
    static constexpr BitField<29, 3> kPasstype{};
    static constexpr BitField<32, kPassMaskBits> kTagsortFlushData{};
};

/// What a program's FragmentControlBits depend on, besides the render targets.
struct FragmentPassProperties {
    int32_t passKind = kPlainPass;
    bool passFeedbackFlag = false;
    bool has_explicit_lib_info = false;
    bool two_pass_fb_opa = false;
    bool sample_mask_select = false;
    bool triMergeDisableFlag = false;
    PassMask libMask{};  ///< The part of the pass control mask for an explicit local image block.

    constexpr unsigned lowBits() const { return has_explicit_lib_info ? kExplicitLIBBits : 0; }

    uint64_t controlBits(const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask) const;
};

}  // namespace ZQV
