// The colour-attachment state of a render pipeline, of which any part may be left open until the pipeline is
// specialised. Blend factors, operations and write masks are kept in the compiler's codes.
#pragma once

#include "hardware/shader/zqvs_key_records.h"
#include "programs/render_targets/zqvs_framebuffer_compiler_config.h"

#include <nyxel/pipeline_descriptor4.h>

namespace ZQV {

struct SpecializableRenderPipelineState : PipelineRenderTargets {
    /// A factor or an operation of 0 is not specialised yet.
    struct Blend {
        NYQBlendingState state = NYQBlendingState::Unspecialized;
        uint32_t sourceRGB = 0;
        uint32_t destinationRGB = 0;
        uint32_t sourceAlpha = 0;
        uint32_t destinationAlpha = 0;
        uint32_t rgbOperation = 0;
        uint32_t alphaOperation = 0;

        /// The compiler's blend word: empty unless blending is enabled, and with defaults for unspecialised fields.
        _ZQKBlendState word() const;
        bool isOpen() const;
        bool operator==(const Blend&) const = default;
    };

    SpecializableRenderPipelineState();

    /// Fills in all unspecialised state from the descriptor, and replaces the sample counts by the descriptor's.
    void specialize(const NYQDrawPipelineDescriptor& descriptor);
    void specialize(const NYQ4DrawPipelineDescriptor& descriptor);

    bool hasAnyUnspecialized() const;
    void unspecializedToDefault();
    void reconstructColorAttachments(NYQPipelineColorAttachments& attachments) const;

    /// The mask has red in bit 0 and alpha in bit 3.
    uint32_t writeMask(unsigned attachment) const { return writeMasks >> 4 * attachment & 0xF; }
    bool isWriteMaskOpen(unsigned attachment) const { return testBit(unspecializedWriteMasks, attachment); }

    std::array<Blend, kMaxDrawBuffers> blend{};
    uint32_t writeMasks = 0;
    uint8_t unspecializedWriteMasks = 0xFF;
    std::optional<uint32_t> logicOperation;

private:
    template <class Descriptor>
    void fillFrom(const Descriptor& descriptor);
    void fillAttachment(unsigned index, const NYQRenderPipelineColorAttachmentDescriptor& attachment);
    void setWriteMask(unsigned attachment, uint32_t mask);
};

}  // namespace ZQV
