// The two state records to which the control-stream words of an indirect render command point.
#pragma once

#include "hardware/commands/zqvs_vdm_words.h"
#include "hardware/indirect/zqvs_indirect_pipeline_record.h"

namespace ZQV {

/// A barrier that waits for nothing. It fills the unused control-stream words of an indirect command.
inline constexpr uint32_t kIndirectPaddingWord = VDM::kBlock(VDM::Block::Barrier);

/// The state records of an indirect command with its own pipeline.
struct IndirectOwnPipelineState {
    FragmentStateWords fragment;
    RenderExecuteIndirectRecord::PppState ppp;
};
static_assert(sizeof(IndirectOwnPipelineState) == 84);

/// The state records of an indirect command that inherits the encoder's pipeline.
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
