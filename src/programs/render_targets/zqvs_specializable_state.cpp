/*
 * Merges colour-attachment state from several sources into one record, where whatever was settled
 * first wins. A new record has everything open except the sample counts and the logic operation.
 * Each specialize() call fills what is still open, hasAnyUnspecialized() tells whether something
 * is left, and unspecializedToDefault() closes the rest. Each kind of state has its own mark for
 * being open: a special format, blending state or mode, a code of 0 in a blend field, or a bit in
 * `unspecializedWriteMasks`. reconstructColorAttachments() goes the other way and writes the
 * record back into descriptors.
 */
#include "programs/render_targets/zqvs_specializable_state.h"

namespace ZQV {
namespace {

using BlendRecord = SpecializableRenderPipelineState::Blend;

// A settled choice, unlike NYQPixelFormatUnspecialized: the blend state of such an attachment no
// longer matters to hasAnyUnspecialized().
constexpr NYQPixelFormat kNoAttachment{};

/// Converts a write mask: the interface has red in the top bit, and the compiler in the bottom one.
constexpr uint32_t reverseWriteMask(uint32_t mask) {
    // Swaps the four bits end for end, so 0b1000 becomes 0b0001 and 0b0011 becomes 0b1100. The
    // function is its own inverse, which is why reconstructColorAttachments() can use it for the
    // way back. Higher bits are dropped.
    return (mask & 1) << 3 | (mask & 2) << 1 | (mask & 4) >> 1 | (mask & 8) >> 3;
}

// Only fields that are still 0 take the descriptor's value, so a field that was specialised
// earlier keeps its code.
void fillOpenBlendFields(BlendRecord& blend, const NYQRenderPipelineColorAttachmentDescriptor& from) {
    const auto fill = [](uint32_t& field, uint32_t code) { field = field != 0 ? field : code; };
    fill(blend.sourceRGB, blendFactorCode(from.sourceRGBBlendFactor));
    fill(blend.destinationRGB, blendFactorCode(from.destinationRGBBlendFactor));
    fill(blend.sourceAlpha, blendFactorCode(from.sourceAlphaBlendFactor));
    fill(blend.destinationAlpha, blendFactorCode(from.destinationAlphaBlendFactor));
    fill(blend.rgbOperation, blendOperationCode(from.rgbBlendOperation));
    fill(blend.alphaOperation, blendOperationCode(from.alphaBlendOperation));
}

/// Fills fields that are not specialised with the defaults of a new descriptor: One, Zero and Add.
BlendRecord withBlendDefaults(BlendRecord blend) {
    fillOpenBlendFields(blend, {});
    return blend;
}

NYQBlendFactor blendFactorOf(uint32_t code) {
    // A code is the factor's value plus one, which leaves 0 free for an open field: code 1 is the
    // factor with value 0, and code 5 the one with value 4.
    return code == 0 ? NYQBlendFactor::Unspecialized : static_cast<NYQBlendFactor>(code - 1);
}

/// An operation's value is the position of its code in `kBlendOperationCodes`. Code 0 isn't there, so the search for it
/// returns the array's size, which is the value of `Unspecialized`.
NYQBlendOperation blendOperationOf(uint32_t code) {
    return static_cast<NYQBlendOperation>(std::ranges::find(kBlendOperationCodes, code) - kBlendOperationCodes);
}

RenderTargetMode renderTargetModeOf(NYQColorAttachmentMappingState state) {
    switch (state) {
        case NYQColorAttachmentMappingState::Identity: return RenderTargetMode::Identity;
        case NYQColorAttachmentMappingState::Indexed: return RenderTargetMode::Indexed;
        case NYQColorAttachmentMappingState::Unspecialized: return RenderTargetMode::Unspecialized;
        // Any state without a case of its own counts as late bound.
        default: return RenderTargetMode::LateBound;
    }
}

}  // namespace

// The base class starts with no attachments and the Identity mode, which would both count as
// settled, so they are replaced by the open values. Blend records and write masks are already open
// through their member initialisers.
SpecializableRenderPipelineState::SpecializableRenderPipelineState() {
    formats.fill(NYQPixelFormatUnspecialized);
    mode = RenderTargetMode::Unspecialized;
}

_ZQKBlendState SpecializableRenderPipelineState::Blend::word() const {
    _ZQKBlendState word;
    if (state == NYQBlendingState::Enabled) {
        // Works on a completed copy, so the record's own fields stay open for a later
        // specialize().
        const Blend complete = withBlendDefaults(*this);
        word.enable = 1;
        word.src = complete.sourceRGB;
        word.dst = complete.destinationRGB;
        word.srcA = complete.sourceAlpha;
        word.dstA = complete.destinationAlpha;
        word.equation = complete.rgbOperation;
        word.equationA = complete.alphaOperation;
    }
    return word;
}

// Completing an enabled record changes it only if a field was still 0, so a difference means that
// something is open. The fields of a disabled record don't count.
bool SpecializableRenderPipelineState::Blend::isOpen() const {
    return state == NYQBlendingState::Unspecialized ||
           (state == NYQBlendingState::Enabled && *this != withBlendDefaults(*this));
}

void SpecializableRenderPipelineState::setWriteMask(unsigned attachment, uint32_t mask) {
    // Each attachment has four bits: a mask of 0xF for attachment 2 lands in bits 8 to 11. `mask`
    // must be below 16, or it would spill into the next attachment's bits.
    writeMasks = (writeMasks & ~(0xFu << 4 * attachment)) | mask << 4 * attachment;
    unspecializedWriteMasks &= static_cast<uint8_t>(~bit(attachment));
}

void SpecializableRenderPipelineState::fillAttachment(unsigned index,
                                                      const NYQRenderPipelineColorAttachmentDescriptor& attachment) {
    if (formats[index] == NYQPixelFormatUnspecialized) {
        formats[index] = attachment.pixelFormat;
    }
    Blend& record = blend[index];
    if (record.state == NYQBlendingState::Unspecialized) {
        // A value past Unspecialized isn't a valid state and is taken as Disabled.
        const bool isState = attachment.blendingState <= NYQBlendingState::Unspecialized;
        record.state = isState ? attachment.blendingState : NYQBlendingState::Disabled;
    }
    // Must follow the step above, which may only now have enabled blending.
    if (record.state == NYQBlendingState::Enabled) {
        fillOpenBlendFields(record, attachment);
    }
    // A descriptor that leaves its own mask unspecialised keeps the attachment open.
    if (isWriteMaskOpen(index) && (attachment.writeMask & NYQColorWriteMask::kUnspecialized) == 0) {
        setWriteMask(index, reverseWriteMask(attachment.writeMask));
    }
}

template <class Descriptor>
void SpecializableRenderPipelineState::fillFrom(const Descriptor& descriptor) {
    for (unsigned i = 0; i < kMaxDrawBuffers; ++i) {
        fillAttachment(i, descriptor.colorAttachments[i]);
    }
    if (mode == RenderTargetMode::Unspecialized) {
        mode = renderTargetModeOf(descriptor.colorAttachmentMappingState);
    }
    // Sample counts have no open state, so each call overwrites them. The raster count is set
    // first because it stands in for a colour count of 0: a raster count of 4 and a colour count
    // of 0 give 4 for both.
    rasterSampleCount = narrow<uint8_t>(descriptor.rasterSampleCount);
    storageSampleCount =
        descriptor.colorSampleCount != 0 ? narrow<uint8_t>(descriptor.colorSampleCount) : rasterSampleCount;
}

void SpecializableRenderPipelineState::specialize(const NYQDrawPipelineDescriptor& descriptor) {
    fillFrom(descriptor);
    // Without a logic operation in the descriptor, an earlier one stays.
    if (descriptor.isLogicOperationEnabled) {
        logicOperation = logicOperationCode(descriptor.logicOperation);
    }
}

void SpecializableRenderPipelineState::specialize(const NYQ4DrawPipelineDescriptor& descriptor) {
    fillFrom(descriptor);
}

bool SpecializableRenderPipelineState::hasAnyUnspecialized() const {
    if (mode == RenderTargetMode::Unspecialized) {
        return true;
    }
    for (unsigned i = 0; i < kMaxDrawBuffers; ++i) {
        const NYQPixelFormat format = formats[i];
        if (format == NYQPixelFormatUnspecialized || (format != kNoAttachment && blend[i].isOpen())) {
            return true;
        }
    }
    // Counts the masks of all attachments, including those without a format.
    return unspecializedWriteMasks != 0;
}

// Formats are settled first, because the defaults for blending and the write mask depend on
// whether the attachment exists: a missing one gets no blending and an empty mask in place of an
// open one. Afterwards hasAnyUnspecialized() returns false.
void SpecializableRenderPipelineState::unspecializedToDefault() {
    for (unsigned i = 0; i < kMaxDrawBuffers; ++i) {
        if (formats[i] == NYQPixelFormatUnspecialized) {
            formats[i] = kNoAttachment;
        }
        const bool present = formats[i] != kNoAttachment;
        if (present && blend[i].state == NYQBlendingState::Enabled) {
            blend[i] = withBlendDefaults(blend[i]);
        } else {
            blend[i].state = NYQBlendingState::Disabled;
        }
        if (isWriteMaskOpen(i)) {
            setWriteMask(i, present ? NYQColorWriteMask::kAll : 0);
        }
    }
    if (mode == RenderTargetMode::Unspecialized) {
        mode = RenderTargetMode::LateBound;
    }
}

// Overwrites only what the record determines. A missing attachment gets just its format, and one
// with blending disabled keeps the factors and operations that the caller's descriptor already
// had.
void SpecializableRenderPipelineState::reconstructColorAttachments(NYQPipelineColorAttachments& attachments) const {
    for (unsigned i = 0; i < kMaxDrawBuffers; ++i) {
        NYQRenderPipelineColorAttachmentDescriptor& attachment = attachments[i];
        attachment.pixelFormat = formats[i];
        if (attachment.pixelFormat == kNoAttachment) {
            continue;
        }
        const Blend& record = blend[i];
        attachment.blendingState = record.state;
        if (record.state != NYQBlendingState::Disabled) {
            attachment.sourceRGBBlendFactor = blendFactorOf(record.sourceRGB);
            attachment.destinationRGBBlendFactor = blendFactorOf(record.destinationRGB);
            attachment.sourceAlphaBlendFactor = blendFactorOf(record.sourceAlpha);
            attachment.destinationAlphaBlendFactor = blendFactorOf(record.destinationAlpha);
            attachment.rgbBlendOperation = blendOperationOf(record.rgbOperation);
            attachment.alphaBlendOperation = blendOperationOf(record.alphaOperation);
        }
        attachment.writeMask = isWriteMaskOpen(i) ? NYQColorWriteMask::kUnspecialized
                                                  : static_cast<uint8_t>(reverseWriteMask(writeMask(i)));
    }
}

}  // namespace ZQV
