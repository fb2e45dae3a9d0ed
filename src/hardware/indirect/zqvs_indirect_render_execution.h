// The inputs of the two programs that prepare indirect render commands on the GPU, and state for the commands
// themselves.
#pragma once

#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "hardware/raster/zqvs_draw_buffer_state.h"

namespace ZQV {

/// For the range program, which runs once: it reads the range, and writes the draw's count and the call slot.
struct RenderRangeRecord {
    GpuAddress commands;
    GpuAddress range;
    GpuAddress patchUpDrawArguments;
    GpuAddress callSlot;  ///< Includes VDM::kProgramAddressBias.
};
static_assert(sizeof(RenderRangeRecord) == 32);

/// The main stream calls this for a range that lies in a buffer. The range program turns it into a jump.
struct RenderCallSlot {
    uint32_t returnWord;
    uint32_t targetLow;
};

/// For the patch-up program, which runs once for each command. Members that do not apply are not initialised.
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
    uint64_t range;  ///< The first and the last index or, without `isDirectRange`, the range's address.
    uint8_t reserved16[24];
    uint8_t inheritsBuffers;
    uint32_t fixed44;
    uint64_t fixed48;
    uint32_t vertexStateBytes;
    uint64_t fixed64;
    Pipeline pipeline;
    InheritedPipeline inherited;
    uint8_t reserved228[24];

    // For a bound mesh pipeline.
    uint32_t meshSizeWord;
    uint64_t meshOutputState;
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
static_assert(offsetof(RenderPatchUpParameters, meshSizeWord) == 0xFC);
static_assert(offsetof(RenderPatchUpParameters, colorAttachmentMap) == 0x114);
static_assert(offsetof(RenderPatchUpParameters, drawBuffers) == 0x120);
static_assert(offsetof(RenderPatchUpParameters, blendColor) == 0x148 && sizeof(RenderPatchUpParameters) == 736);

/// Only the amplification word of a VertexOutputRecord. Commands with a pipeline set the others.
struct AmplificationRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresVsAmplifyCtrl(1);

    uint32_t header = kHeader;
    uint32_t countLessOne = 0;
};

}  // namespace ZQV
