// The inputs of the two GPU programs that prepare indirect render commands.
#pragma once

#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "hardware/raster/zqvs_draw_buffer_state.h"

namespace ZQV {

/// The input of the GPU program that finds out which indirect commands to execute: it reads their range from a buffer.
struct RenderRangeRecord {
    GpuAddress commands;
    GpuAddress range;
    /// The arguments of a later draw. Each of its vertices completes one indirect command with state from the encoder.
    /// So the GPU program stores the number of commands here, as the draw's vertex count.
    GpuAddress patchUpDrawArguments;
    GpuAddress callSlot;  ///< The address of a RenderCallSlot, plus VDM::kProgramAddressBias.
};
static_assert(sizeof(RenderRangeRecord) == 32);

/// Two words that the main control stream calls. A GPU program replaces them by a jump to the indirect commands.
struct RenderCallSlot {
    uint32_t returnWord;
    uint32_t targetLow;
};

/// The input of the GPU program that completes indirect commands before they run. Unused members are not initialised.
struct RenderPatchUpParameters {
    enum class Pipeline : uint8_t { Inherited = 1, Own = 2 };

    /// The encoder's pipeline, for commands that inherit it.
    struct InheritedPipeline {
        RenderExecuteIndirectRecord::VertexState vertex;
        FragmentStateWords fragment;
        ISPFragmentRecord isp;
        uint8_t reserved148[28];
        uint8_t fragmentLoadShader[32];
        RenderExecuteIndirectRecord::Branch vertexBranch, fragmentBranch;
    };

    uint32_t isDirectRange;
    uint32_t reserved4;
    /// The first and the last command's index. Without `isDirectRange`, the address from which the GPU reads the range.
    uint64_t range;
    uint8_t reserved16[24];
    uint8_t inheritsBuffers;
    uint32_t fixed44;
    uint64_t fixed48;
    uint32_t vertexStateBytes;
    uint64_t fixed64;
    Pipeline pipeline;
    InheritedPipeline inherited;
    uint8_t reserved228[24];

    // Only set if the encoder has a mesh pipeline.
    uint32_t meshPrimitives;  ///< This and the next two are members of the mesh program's MeshStageWords.
    uint32_t meshPrimitiveWords;
    uint32_t meshMemory;
    uint32_t meshThreadgroupBytes;
    uint8_t meshPrimitiveType;  ///< A VDM::Primitive.
    uint8_t meshObjectType;     ///< An ISPObjectType.
    uint8_t objectIsPassThrough;
    uint32_t objectThreadgroupBytes;

    std::array<uint8_t, kMaxDrawBuffers> colorAttachmentMap;
    uint32_t reserved284;
    _ZQKDrawBufferState drawBuffers;
    std::array<float, 4> blendColor;
    uint8_t reserved344[392];
};
static_assert(offsetof(RenderPatchUpParameters, inheritsBuffers) == 0x28);
static_assert(offsetof(RenderPatchUpParameters, vertexStateBytes) == 0x38);
static_assert(offsetof(RenderPatchUpParameters, inherited.vertex) == 0x4C);
static_assert(offsetof(RenderPatchUpParameters, inherited.isp) == 0x80);
static_assert(offsetof(RenderPatchUpParameters, inherited.fragmentLoadShader) == 0xB0);
static_assert(offsetof(RenderPatchUpParameters, inherited.fragmentBranch) == 0xDA);
static_assert(offsetof(RenderPatchUpParameters, meshPrimitives) == 0xFC);
static_assert(offsetof(RenderPatchUpParameters, colorAttachmentMap) == 0x114);
static_assert(offsetof(RenderPatchUpParameters, drawBuffers) == 0x120);
static_assert(offsetof(RenderPatchUpParameters, blendColor) == 0x148 && sizeof(RenderPatchUpParameters) == 736);

/// The only part of a VertexOutputRecord that indirect commands with their own pipeline take from the encoder.
struct AmplificationRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresVsAmplifyCtrl(1);

    uint32_t header = kHeader;
    uint32_t countLessOne = 0;
};

}  // namespace ZQV
