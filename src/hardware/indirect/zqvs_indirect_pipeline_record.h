// What an indirect command takes from its render pipeline. Both the driver and the GPU read this record.
#pragma once

#include "hardware/raster/zqvs_ppp_records.h"

namespace ZQV {

constexpr ISPObjectType meshObjectTypeOf(NYQPrimitiveType topology) {
    return topology == NYQPrimitiveType::Point  ? ISPObjectType::Point
           : topology == NYQPrimitiveType::Line ? ISPObjectType::Line
                                                : ISPObjectType::Triangle;
}

struct RenderExecuteIndirectRecord {
    enum Flag : uint8_t {
        kRasterizes = 1 << 0,
        kTessellates = 1 << 1,
        kHasFragment = 1 << 2,
        kHasMesh = 1 << 3,
        /// The fragment program's masks of used render targets depend on the pass. So the masks are computed when a
        /// command runs, not when the pipeline is created.
        kDerivesMasksLate = 1 << 4,
        kPassFeedback = 1 << 5,
        kMultisampled = 1 << 6,
        kDepthFeedback = 1 << 7,
    };

    /// Fields of `tessellationFactorLayout`.
    static constexpr BitField<0> kQuadFactors{};
    static constexpr BitField<1, 2> kFactorStepFunction{};
    static constexpr BitField<3> kFactorFormat{};

    /// A field of StageProgramWords::countAndAddressHigh.
    static constexpr BitField<2> kIndirectExecution{};
    static constexpr StageProgramWords forIndirectExecution(StageProgramWords words) {
        words.countAndAddressHigh |= kIndirectExecution(1);
        return words;
    }

    using Branch = uint8_t[10];

    /// The state record for the primitive processor (PPP), with all words that a pipeline sets.
    struct PppState {
        uint32_t header;
        uint32_t ispControl;
        uint32_t frontFace;
        uint32_t backFace;
        float wClamp;
        uint32_t outputSelects;
        std::array<uint32_t, 2> varyings;
        uint32_t meshPrimitiveOutput;
        uint32_t pppControl;
        uint32_t visQueryTagFlush;
        uint32_t outputSizes;
        std::array<uint32_t, 2> amplifiedVaryings;
    };

    /// VertexShaderWords without the amplification, which the command sets.
    struct VertexState {
        uint32_t header;
        uint32_t sizes;
        StageProgramWords program;
        uint32_t outputSizes;
        uint32_t control;

        static constexpr VertexState of(const VertexShaderWords& words) {
            return {words.header & ~uint32_t{VDM::kAmplification}, words.sizes, words.program, words.outputSizes,
                    words.control};
        }
    };

    /// VDM::GeometryState without the amplification, which the command sets.
    struct MeshState {
        uint32_t header;
        uint32_t outputSizes;
        uint32_t control;
        uint32_t sizes;
        StageProgramWords objectProgram;
        StageProgramWords meshProgram;
        uint32_t payload;
        uint32_t primitives;
        uint32_t threads;
        uint32_t primitiveWords;
        uint32_t memory;
    };

    struct StageAddresses {
        GpuAddress fragment, vertex, object, mesh;
    };

    Branch vertexBranch, objectBranch, meshBranch, fragmentBranch;
    uint8_t fragmentLoadShader[28];
    PppState ppp;
    ISPFragmentRecord isp;
    VertexState vertex;
    MeshState mesh;
    FragmentStateWords fragment;
    uint8_t tessellationFactorLayout;
    uint8_t reserved249[7];
    VDM::TessellationState tessellation;
    uint8_t flags;
    uint8_t meshPrimitiveType;  ///< A VDM::Primitive.
    uint8_t meshObjectType;     ///< An ISPObjectType.
    uint8_t objectIsPassThrough;
    uint64_t reserved272;
    StageAddresses got;
    StageAddresses global_constructors;
    uint64_t reserved344;
    GpuAddress vertexScsTable, fragmentScsTable, objectScsTable, meshScsTable;
    uint32_t meshThreadgroupBytes;
    uint32_t objectThreadgroupBytes;
    uint64_t reserved392;
    uint64_t logical_input_mrt_mask;
    uint64_t logical_output_mrt_mask;
    uint8_t reserved416[24];
};
static_assert(offsetof(RenderExecuteIndirectRecord, ppp) == 68 && offsetof(RenderExecuteIndirectRecord, isp) == 124);
static_assert(offsetof(RenderExecuteIndirectRecord, vertex) == 144);
static_assert(offsetof(RenderExecuteIndirectRecord, mesh) == 168);
static_assert(offsetof(RenderExecuteIndirectRecord, fragment) == 220);
static_assert(offsetof(RenderExecuteIndirectRecord, tessellation) == 256);
static_assert(offsetof(RenderExecuteIndirectRecord, flags) == 268 && offsetof(RenderExecuteIndirectRecord, got) == 280);
static_assert(offsetof(RenderExecuteIndirectRecord, vertexScsTable) == 352);
static_assert(offsetof(RenderExecuteIndirectRecord, logical_input_mrt_mask) == 400);
static_assert(sizeof(RenderExecuteIndirectRecord) == 440);

}  // namespace ZQV
