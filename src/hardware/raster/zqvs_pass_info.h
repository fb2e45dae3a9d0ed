// The pass control mask of a fragment-stage program: 17 bits that tell the rasteriser which components of the tile the
// program writes. Where the render targets have more components than there are bits, neighbours share one.
#pragma once

#include "hardware/raster/zqvs_draw_buffer_state.h"
#include "support/zqvs_bits.h"

namespace ZQV {

namespace metadata {
struct ExplicitLIBInfo;
struct FragmentShaderInfo;
}  // namespace metadata

constexpr unsigned kPassMaskBits = 17;
/// The low bits that the slots of an explicit local image block take, when a program has one.
constexpr unsigned kExplicitLIBBits = 8;

enum class PassType : uint32_t { Opaque, Translucent, Feedback, TranslucentFeedback };

/// Which of a background program's masks a pass takes.
enum class PassControlMaskType : uint32_t { RenderTargets, AboveExplicitLIB, None };

struct PassMask {
    uint32_t bits = 0;
    /// A bit stands for components that the program does not treat alike, or that it also reads.
    bool mixed = false;
};

/// The render targets' part, in at most `availableBits` bits. The component masks have four bits for each target.
/// No enabled target may have an unknown format.
PassMask zqvsGetShaderPassInfo(unsigned availableBits, const _ZQKDrawBufferState& drawBuffers,
                               uint64_t sharedComponentMask, uint64_t passComponentMask);

/// The local image block's part. Slots that `lowBits` cannot hold share its top bit; 0 keeps all eight apart.
PassMask getShaderPassInfoExplicitLIB(unsigned lowBits, const metadata::ExplicitLIBInfo& block,
                                      const metadata::FragmentShaderInfo& shader);

/// The whole mask: the render targets above `lowBits`, and `libMask`. Empty while any format is unknown.
PassMask passControlMask(unsigned lowBits, const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask, PassMask libMask = {});

/// What a compiler reply's `pass_kind` says of a fragment program. Any other value makes an opaque pass.
enum PassKind : int32_t { kPlainPass, kFeedbackPass, kDepthOutputPass };

constexpr PassType passTypeOf(int32_t passKind, bool passTypeFlag, bool mixed) {
    if (passKind == kFeedbackPass || passKind == kDepthOutputPass) {
        return passTypeFlag || mixed ? PassType::TranslucentFeedback : PassType::Feedback;
    }
    return passKind == kPlainPass && mixed ? PassType::Translucent : PassType::Opaque;
}

/// What a fragment program puts into the rasteriser's state: the control word, and above it the tag-flush word.
struct FragmentControlBits {
    static constexpr BitField<22> kTwoPassFbOpa{};
    static constexpr BitField<25> kSampleMaskSelect{};
    static constexpr BitField<26> kTriMergeDisable{};
    static constexpr BitField<29, 3> kPasstype{};
    static constexpr BitField<32, kPassMaskBits> kTagsortFlushData{};
};

/// What those bits depend on, apart from the render targets.
struct FragmentPassProperties {
    int32_t passKind = kPlainPass;
    bool passFeedbackFlag = false;
    bool has_explicit_lib_info = false;
    bool two_pass_fb_opa = false;
    bool sample_mask_select = false;
    bool triMergeDisableFlag = false;
    PassMask libMask{};  ///< Of an explicit image block.

    constexpr unsigned lowBits() const { return has_explicit_lib_info ? kExplicitLIBBits : 0; }

    /// The FragmentControlBits for these render targets.
    uint64_t controlBits(const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask) const;
};

}  // namespace ZQV
