// The pass control mask tells the rasteriser in 17 bits which components of the tile a fragment program writes.
#pragma once

#include "hardware/raster/zqvs_draw_buffer_state.h"
#include "support/zqvs_bits.h"

namespace ZQV {

namespace metadata {
struct ExplicitLIBInfo;
struct FragmentShaderInfo;
}  // namespace metadata

constexpr unsigned kPassMaskBits = 17;
/// Besides the render targets, a fragment program can have an explicit image block: tile memory that it lays out
/// itself. This many bits of the pass control mask say which slots of that block the program writes.
constexpr unsigned kExplicitLIBBits = 8;

enum class PassType : uint32_t { Opaque, Translucent, Feedback, TranslucentFeedback };

/// Which bits of a background program's pass control mask stand for render targets: all 17, the upper 9, or none.
enum class PassControlMaskType : uint32_t { RenderTargets, AboveExplicitLIB, None };

struct PassMask {
    uint32_t bits = 0;
    /// Set if a pixel's old value matters. That is so if the fragment program reads components that it also writes, or
    /// if it writes only some of the components that share a mask bit.
    bool mixed = false;
};

/// Shortens component masks, which have four bits for each render target, to a mask of `availableBits` bits. The
/// formats of all enabled render targets must be known.
PassMask zqvsGetShaderPassInfo(unsigned availableBits, const _ZQKDrawBufferState& drawBuffers,
                               uint64_t sharedComponentMask, uint64_t passComponentMask);

/// Which slots of its own image block a fragment program writes: a mask with one bit for each slot. If `lowBits` is not
/// 0, the mask has only `lowBits` bits, and all further slots share its highest bit.
PassMask getShaderPassInfoExplicitLIB(unsigned lowBits, const metadata::ExplicitLIBInfo& block,
                                      const metadata::FragmentShaderInfo& shader);

/// What a fragment program writes: in bits 0 to `lowBits` - 1 the slots of its own image block, as given by `libMask`,
/// and above them the components of render targets. Empty if a render target's format is unknown.
PassMask passControlMask(unsigned lowBits, const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask, PassMask libMask = {});

/// The values of `pass_kind` in a compiler reply.
enum PassKind : int32_t { kPlainPass, kFeedbackPass, kDepthOutputPass };

constexpr PassType passTypeOf(int32_t passKind, bool passTypeFlag, bool mixed) {
    if (passKind == kFeedbackPass || passKind == kDepthOutputPass) {
        return passTypeFlag || mixed ? PassType::TranslucentFeedback : PassType::Feedback;
    }
    return passKind == kPlainPass && mixed ? PassType::Translucent : PassType::Opaque;
}

/// A fragment program's bits in the rasteriser's control word, and above them the mask of the components it writes.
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
    PassMask libMask{};  ///< Which slots of its own image block the program writes.

    constexpr unsigned lowBits() const { return has_explicit_lib_info ? kExplicitLIBBits : 0; }

    uint64_t controlBits(const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask) const;
};

}  // namespace ZQV
