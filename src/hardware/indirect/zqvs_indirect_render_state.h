// The state records of a render command in an indirect command buffer. Its entry points at both of them.
#pragma once

#include "hardware/commands/zqvs_vdm_words.h"
#include "hardware/indirect/zqvs_indirect_pipeline_record.h"

namespace ZQV {

/// A barrier that waits for nothing. It fills what an entry does not use.
inline constexpr uint32_t kIndirectPaddingWord = VDM::kBlock(VDM::Block::Barrier);

/// Of a command with a pipeline of its own.
struct IndirectOwnPipelineState {
    FragmentStateWords fragment;
    RenderExecuteIndirectRecord::PppState ppp;
};
static_assert(sizeof(IndirectOwnPipelineState) == 84);

/// Of a command that inherits the encoder's pipeline: only its own fragment prologue, and its kind of primitive.
struct IndirectInheritedPipelineState {
    struct Fragment {
        uint32_t header = StateRecordHeader::PresFrgUscOptEsl(1);
        StageProgramWords program;
    } fragment;

    struct Faces {
        uint32_t header = StateRecordHeader::PresFrgFaceCtlFPso(1) | StateRecordHeader::PresFrgFaceCtlBPso(1);
        uint32_t ispControl = 0;
        uint32_t frontFace = 0;
        uint32_t backFace = 0;
    } faces;
};
static_assert(sizeof(IndirectInheritedPipelineState) == 28);

}  // namespace ZQV
