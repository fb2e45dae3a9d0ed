/*
 * Packs which components a fragment program writes into the few bits that the rasteriser takes,
 * and derives the pass type on the way. controlBits() calls passControlMask(), which places the
 * bits for render targets above those for the program's own image block. zqvsGetShaderPassInfo()
 * makes the target bits: it tries coarser and coarser merges until the mask fits, and folds it if
 * none does. Merging also records whether old tile contents matter, and that flag feeds the choice
 * of pass type.
 */
#include "hardware/raster/zqvs_pass_info.h"

#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>

namespace ZQV {
namespace {

/// Ways to shorten the mask of written components: some components of a render target share a bit. The driver uses the
/// first way that makes the mask short enough. The middle components are the second and the third.
enum class Reduction { None, MiddleOfFour, MiddleOfThreeOrFour, ColorAndAlpha, WholeTarget };

/// Consecutive components of a render target that share a bit in the mask of written components.
struct Merge {
    unsigned first = 0;
    unsigned count = 1;
};

// A default Merge covers one component and so changes nothing, which lets targets that a reduction
// does not concern take the same path as the others.
Merge mergeFor(Reduction reduction, unsigned components) {
    switch (reduction) {
        case Reduction::None: break;
        case Reduction::MiddleOfFour: return components == 4 ? Merge{1, 2} : Merge{};
        case Reduction::MiddleOfThreeOrFour: return components >= 3 ? Merge{1, 2} : Merge{};
        case Reduction::ColorAndAlpha: return {0, std::min(components, 3u)};
        case Reduction::WholeTarget: return {0, components};
    }
    return {};
}

// Replaces the run by one bit, set if any bit of the run is set, and moves the bits above it down
// to close the gap. For example, 0b1010 with Merge{1, 2} gives 0b110.
uint32_t merged(uint32_t bits, Merge merge) {
    const uint32_t below = bits & static_cast<uint32_t>(lowBits(merge.first));
    const uint32_t within = (bits >> merge.first & lowBits(merge.count)) != 0;
    return below | within << merge.first | bits >> (merge.first + merge.count) << (merge.first + 1);
}

// Both masks use the same bit positions, packed without gaps between targets, so they can be
// compared bit by bit. Only the lower `count` bits are in use.
struct Slots {
    uint32_t shared = 0;
    uint32_t pass = 0;
    unsigned count = 0;
    bool mixed = false;
};

Slots reduce(Reduction reduction, const _ZQKDrawBufferState& drawBuffers, uint64_t sharedMask, uint64_t passMask) {
    Slots slots;
    for (const unsigned target : SetBits(drawBuffers.state.enabledBits)) {
        // The field can hold up to 7, but the component masks have just four bits for each target.
        const unsigned components = std::min<unsigned>(drawBuffers.encoded[target].numWrittenComponents, 4);
        if (components == 0) {
            continue;
        }
        const auto shared = static_cast<uint32_t>(sharedMask >> 4 * target & lowBits(components));
        const auto pass = static_cast<uint32_t>(passMask >> 4 * target & lowBits(components));
        const Merge merge = mergeFor(reduction, components);
        const uint64_t mergedPass = pass >> merge.first & lowBits(merge.count);
        // A partly written run needs the old value of its other components. A run of one component
        // is either 0 or full, so it never sets the flag.
        slots.mixed |= mergedPass != 0 && mergedPass != lowBits(merge.count);
        slots.shared |= merged(shared, merge) << slots.count;
        slots.pass |= merged(pass, merge) << slots.count;
        slots.count += components - merge.count + 1;
    }
    return slots;
}

/// Reduces the masks in `slots` to `width` bits: bit n is merged into bit n modulo `width`.
Slots fold(const Slots& slots, unsigned width) {
    const auto keep = static_cast<uint32_t>(lowBits(width));
    Slots folded{slots.shared & keep, slots.pass & keep, width, slots.mixed};
    for (unsigned start = width; start < slots.count; start += width) {
        const auto chunk = static_cast<uint32_t>(lowBits(std::min(width, slots.count - start)));
        // The last chunk can be shorter than `width`, so only bits that exist in it are compared.
        // With 6 slots, width 4 and pass 0b100001, the chunk 0b10 differs from 0b01, so the result
        // is mixed.
        folded.mixed |= (slots.pass >> start & chunk) != (folded.pass & chunk);
        folded.shared |= slots.shared >> start & chunk;
        folded.pass |= slots.pass >> start & chunk;
    }
    return folded;
}

}  // namespace

PassMask zqvsGetShaderPassInfo(unsigned availableBits, const _ZQKDrawBufferState& drawBuffers,
                               uint64_t sharedComponentMask, uint64_t passComponentMask) {
    for (const unsigned target : SetBits(drawBuffers.state.enabledBits)) {
        ZQV_VERIFY(!drawBuffers.isRtFormatUnknown(narrow<uint8_t>(target)));
    }

    Slots slots;
    for (const Reduction reduction : {Reduction::None, Reduction::MiddleOfFour, Reduction::MiddleOfThreeOrFour,
                                      Reduction::ColorAndAlpha, Reduction::WholeTarget}) {
        // Four targets of four components need 16 bits, which fit in 17 unmerged. If only 9 are
        // available, merging the middle components still takes 12, and ColorAndAlpha fits with 8.
        slots = reduce(reduction, drawBuffers, sharedComponentMask, passComponentMask);
        if (slots.count <= availableBits) {
            break;
        }
    }
    // One bit for each of eight targets always fits in the 17 or 9 bits that controlBits() leaves,
    // so folding matters only for narrower masks.
    if (slots.count > availableBits) {
        slots = fold(slots, availableBits);
    }

    // This test runs on the merged masks, so reading one component and writing another that shares
    // its bit also counts as mixed.
    PassMask mask{slots.pass, slots.mixed || (slots.shared & slots.pass) != 0};
    // Sign-extend the mask: its unused upper bits repeat the last used one.
    if (slots.count > 0 && testBit(slots.pass, slots.count - 1)) {
        mask.bits |= static_cast<uint32_t>(lowBits(availableBits) & ~lowBits(slots.count));
    }
    return mask;
}

PassMask getShaderPassInfoExplicitLIB(unsigned lowBits, const metadata::ExplicitLIBInfo& block,
                                      const metadata::FragmentShaderInfo& shader) {
    PassMask mask;
    uint32_t shared = 0;
    for (unsigned slot = 0; slot < kExplicitLIBBits; ++slot) {
        const uint64_t elements = metadata::itemOrZero(block.slot_elements(), slot);
        const uint64_t elements2 = metadata::itemOrZero(block.slot_elements_2(), slot);
        const uint64_t pass = shader.lib_pass_elements() & elements;
        const uint64_t pass2 = shader.lib_pass_elements_2() & elements2;
        // The parameter hides the function lowBits() here. With a value of 4, slots 3 to 7 all map
        // to bit 3.
        const uint32_t slotBit = 1u << (lowBits == 0 ? slot : std::min(slot, lowBits - 1));
        if (pass | pass2) {
            mask.bits |= slotBit;
            mask.mixed |= pass != elements || pass2 != elements2;
        }
        if ((shader.lib_shared_elements() & elements) | (shader.lib_shared_elements_2() & elements2)) {
            shared |= slotBit;
        }
    }
    // Done after the loop, because slots that share a bit can be read and written in different
    // iterations.
    mask.mixed |= (mask.bits & shared) != 0;
    return mask;
}

PassMask passControlMask(unsigned lowBits, const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                         uint64_t passComponentMask, PassMask libMask) {
    // Must come first, as zqvsGetShaderPassInfo() verifies that the formats are known. The result
    // drops `libMask` as well.
    if (drawBuffers.anyFunction(&_ZQKDrawBufferState::isRtFormatUnknown)) {
        return {};
    }
    const PassMask targets =
        zqvsGetShaderPassInfo(kPassMaskBits - lowBits, drawBuffers, sharedComponentMask, passComponentMask);
    return {targets.bits << lowBits | libMask.bits, targets.mixed || libMask.mixed};
}

uint64_t FragmentPassProperties::controlBits(const _ZQKDrawBufferState& drawBuffers, uint64_t sharedComponentMask,
                                             uint64_t passComponentMask) const {
    using Bits = FragmentControlBits;
    const PassMask mask = passControlMask(lowBits(), drawBuffers, sharedComponentMask, passComponentMask, libMask);
    const PassType type = passTypeOf(passKind, passFeedbackFlag, mask.mixed);
    // Feedback passes never merge triangles, while TranslucentFeedback passes still may if there
    // is one raster sample.
    const bool cannotMerge = triMergeDisableFlag || type == PassType::Feedback ||
                             (type == PassType::TranslucentFeedback && drawBuffers.state.sampleCountPOT != 0);
    return Bits::kTagsortFlushData(mask.bits) | Bits::kPasstype(type) | Bits::kTriMergeDisable(cannotMerge) |
           Bits::kSampleMaskSelect(sample_mask_select) | Bits::kTwoPassFbOpa(two_pass_fb_opa);
}

}  // namespace ZQV
