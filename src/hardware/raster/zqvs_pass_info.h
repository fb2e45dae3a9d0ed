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
/// How many bits of the pass control mask say which slots of an explicit image block a fragment program writes. That is
/// tile memory which the program lays out itself, besides the render targets.
constexpr unsigned kExplicitLIBBits = 8;

enum class PassType : uint32_t { Opaque, Translucent, Feedback, TranslucentFeedback };

/// Which bits of a background program's pass control mask stand for render targets: all 17, the upper 9, or none.
enum class PassControlMaskType : uint32_t { RenderTargets, AboveExplicitLIB, None };

struct PassMask {
    uint32_t bits = 0;
    /// Set if a pixel's old value matters, as the fragment program reads some of the components that it writes, or
    /// writes only some of those that share a mask bit.
    bool mixed = false;
};

/// Packs component masks, with four bits for each render target, into `availableBits`. The formats must be known.
PassMask zqvsGetShaderPassInfo(unsigned availableBits, const _ZQKDrawBufferState& drawBuffers,
                               uint64_t sharedComponentMask, uint64_t passComponentMask);

/// Which slots of its own image block a fragment program writes, in one bit for each. A `lowBits` above 0 limits the
/// number of bits, and the slots beyond it share the highest one.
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
