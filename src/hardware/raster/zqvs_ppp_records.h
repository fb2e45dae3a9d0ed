// State records of the primitive processor (PPP) and the depth and stencil unit (ISP).
#pragma once

#include "hardware/commands/zqvs_vdm_words.h"
#include "hardware/raster/zqvs_depth_stencil_words.h"

namespace ZQV {

struct VertexOutputRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresOutselects(1) | StateRecordHeader::PresMsPrimOutput(1) |
                                        StateRecordHeader::PresVsAmplifyCtrl(1) |
                                        StateRecordHeader::PresVsOutputSize(1);
    /// The bits of `outputs` that depend on the fragment program, not on the vertex or mesh program.
    static constexpr uint32_t kFragmentInputBits = 0x00E10000;

    uint32_t header = kHeader;
    uint32_t outputs = 0;
    uint32_t meshSizes = 0;
    uint32_t amplification = 0;
    uint32_t outputSizes = 0;

    /// `outputState` is an OutputState. Mesh programs also have a MeshSizeWord.
    constexpr void setGeometry(uint64_t outputState, uint32_t amplificationCount = 1, uint32_t meshSizeWord = 0) {
        outputs = (outputs & ~OutputState::kGeometryBits) | (outputState & OutputState::kGeometryBits);
        meshSizes = meshSizeWord;
        amplification = VDM::amplificationField(amplificationCount);
        outputSizes = static_cast<uint32_t>(outputState >> 32);
    }
    constexpr void setFragmentInputs(uint32_t bits) {
        outputs = (outputs & ~kFragmentInputBits) | (bits & kFragmentInputBits);
    }
    static constexpr VertexOutputRecord of(uint64_t outputState) {
        VertexOutputRecord record;
        record.setGeometry(outputState);
        return record;
    }
};

/// The control word of the ISP's records. DepthStencilISPBits and FragmentControlBits define more of its fields.
struct ISPControlWord {
    static constexpr BitField<8, 2> TagsortFlushCtl{};
    static constexpr BitField<14> Visbool{};
    static constexpr BitField<15> Vistest{};
    static constexpr BitField<16> Scenable{};  ///< Enables the scissor.
    static constexpr BitField<17> Dbenable{};  ///< Enables the depth bias.
    static constexpr BitField<21> Tagwritedisable{};
    static constexpr BitField<23> MidRenderCompute{};
    static constexpr BitField<26> TriMergeDisable{};
    static constexpr BitField<28> UscEsl2{};

    static constexpr uint32_t kDefault = TagsortFlushCtl(2);
    /// The bits of the control word that a fragment program sets.
    static constexpr uint32_t kProgramBits = 0xE6600000;
};

enum class ISPObjectType : uint32_t {
    Triangle = 0,
    Line = 1,
    FlippedPoint = 2,
    Point = 4,
    LineTriangle = 5,
    PointTriangle = 6,
};

constexpr bool isTriangle(ISPObjectType type) {
    using enum ISPObjectType;
    return type == Triangle || type == LineTriangle || type == PointTriangle;
}

/// The word for each face in ISPMainRecord and ISPFragmentRecord. DepthStencilISPBits defines more of its fields.
struct ISPFaceWord {
    static constexpr BitField<0, 8> Sref{};
    static constexpr BitField<8, 10> Pointlinewidth{};  ///< In sixteenths of a pixel, minus one.
    static constexpr BitField<18, 2> FillModeOverride{};
    static constexpr BitField<22, 2> FsDepthDirQual{};
    static constexpr BitField<28, 4> Objtype{};

    static constexpr uint32_t kNoDepthTest =
        DepthStencilISPBits::Dcmpmode(NYQCompareFunction::Always) | DepthStencilISPBits::Dwritedisable(1);
    static constexpr uint32_t kUnitWidth = Pointlinewidth(15);
    /// The value of FsDepthDirQual if no fragment program can change the depth.
    static constexpr uint32_t kDepthUnchanged = 3;
    /// The bits of the face word that the encoder sets in ISPFragmentRecord. The pipeline sets the others.
    static constexpr uint32_t kEncoderBits =
        Objtype.mask | DepthStencilISPBits::Dcmpmode.mask | DepthStencilISPBits::Dwritedisable.mask;

    static constexpr float kMaxLineSixteenths = 256;
    static constexpr float kMaxPointSixteenths = 1023.5f;
    static constexpr uint32_t widthField(float pixels, float maxSixteenths) {
        const float sixteenths = pixels * 16 > maxSixteenths ? maxSixteenths : pixels * 16;
        return sixteenths >= 1 ? static_cast<uint32_t>(sixteenths) - 1 : 0;
    }
};

struct ISPMainRecord {
    static constexpr uint32_t kHeader =
        StateRecordHeader::PresFrgFaceCtlF(1) | StateRecordHeader::PresFrgFaceStencilF(1) |
        StateRecordHeader::PresFrgFaceCtlB(1) | StateRecordHeader::PresFrgFaceStencilB(1) |
        StateRecordHeader::PresFrgVisQueryTagFlush(1);
    static constexpr BitField<17, 15> VisQueryIndex{};

    uint32_t header = kHeader;
    uint32_t control = ISPControlWord::kDefault;
    uint32_t frontFace = ISPFaceWord::kNoDepthTest | ISPFaceWord::kUnitWidth;
    uint32_t frontStencil = StencilISPBits::kDisabledFace;
    uint32_t backFace = ISPFaceWord::kNoDepthTest | ISPFaceWord::kUnitWidth;
    uint32_t backStencil = StencilISPBits::kDisabledFace;
    uint32_t visibility = 0;

    template <class Field, class T>
    constexpr void setFaces(Field field, T value) {
        field.set(frontFace, value);
        field.set(backFace, value);
    }
};

struct ISPFragmentRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresFrgFaceCtlFPso(1) |
                                        StateRecordHeader::PresFrgFaceCtlBPso(1) |
                                        StateRecordHeader::PresFrgVisQueryTagFlushPso(1);
    static constexpr BitField<0, 17> TagsortFlushData{};

    uint32_t header = kHeader;
    uint32_t control = ISPControlWord::kDefault;
    uint32_t frontFace = ISPFaceWord::kNoDepthTest;
    uint32_t backFace = ISPFaceWord::kNoDepthTest;
    uint32_t passMask = 0;

    template <class Field, class T>
    constexpr void setFaces(Field field, T value) {
        field.set(frontFace, value);
        field.set(backFace, value);
    }
    /// `controlBits` are a fragment program's FragmentControlBits.
    constexpr void setProgram(uint64_t controlBits) {
        control = (control & ~ISPControlWord::kProgramBits) | (controlBits & ISPControlWord::kProgramBits);
        TagsortFlushData.set(passMask, controlBits >> 32);
    }
    constexpr void setNoProgram() {
        setProgram(ISPControlWord::Tagwritedisable(1));
        setFaces(ISPFaceWord::FsDepthDirQual, ISPFaceWord::kDepthUnchanged);
    }
    /// Copies a pipeline's words, except for the bits that the encoder sets.
    constexpr void takePipelineWords(const ISPFragmentRecord& pipeline) {
        constexpr uint32_t kKept = ISPFaceWord::kEncoderBits;
        *this = {pipeline.header, pipeline.control, (pipeline.frontFace & ~kKept) | (frontFace & kKept),
                 (pipeline.backFace & ~kKept) | (backFace & kKept), pipeline.passMask};
    }

    bool operator==(const ISPFragmentRecord&) const = default;
};

/// The pipeline's part of the primitive processor's control word.
struct PipelineRasterRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresWclamp(1) | StateRecordHeader::PresPppctrlPso(1);
    static constexpr BitField<7, 2> FlatshadeVtx{};
    static constexpr BitField<12> PrimitiveIdPres{};
    static constexpr BitField<13> MsFsBufferNeeded{};
    static constexpr BitField<17> RasterizerDiscard{};

    uint32_t header = kHeader;
    float clampW = 0;
    uint32_t control = FlatshadeVtx(1);

    bool operator==(const PipelineRasterRecord&) const = default;
};

/// The encoder's part of the primitive processor's control word.
struct WindingRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresPppctrl(1);
    static constexpr BitField<0, 2> Cullmode{};
    static constexpr BitField<6> Pretransform{};
    static constexpr BitField<7, 2> FlatshadeVtx{};  ///< The provoking vertex. 1: first, 2: last, 3: second.
    static constexpr BitField<10, 2> ClipMode{};     ///< 1: clips depth, 2: clamps it.
    static constexpr BitField<16> FrontFaceDir{};

    uint32_t header = kHeader;
    uint32_t control = FlatshadeVtx(1) | ClipMode(1);
};

/// Selects entries of the pass's scissor and depth-bias tables. `scissor` is the entry for viewport 0. The scissors of
/// further viewports follow it in the table.
struct TableIndexRecord {
    static constexpr uint32_t kHeader = StateRecordHeader::PresFrgDbsc(1);

    uint32_t header = kHeader;
    uint16_t scissor = 0;
    uint16_t depthBias = 0;
};

static_assert(sizeof(VertexOutputRecord) == 20 && sizeof(ISPMainRecord) == 28 && sizeof(ISPFragmentRecord) == 20);
static_assert(sizeof(PipelineRasterRecord) == 12 && sizeof(WindingRecord) == 8 && sizeof(TableIndexRecord) == 8);

/// The state of a draw that runs only for what its vertex program writes to memory.
struct DriverDrawRecords {
    static constexpr size_t kPointerBytes = 5 * sizeof(uint64_t);

    ISPFragmentRecord fragment{};
    ISPMainRecord main{};
    VertexOutputRecord outputs;
    PipelineRasterRecord raster{};
    WindingRecord winding{};

    static constexpr DriverDrawRecords make(uint64_t outputState, ISPObjectType objects, uint32_t depthDirection) {
        DriverDrawRecords records{.outputs = VertexOutputRecord::of(outputState)};
        records.fragment.setNoProgram();
        records.fragment.setFaces(ISPFaceWord::Objtype, objects);
        records.fragment.setFaces(ISPFaceWord::FsDepthDirQual, depthDirection);
        records.main.control |= DepthStencilISPBits::FaceStencilPres(1);
        records.main.setFaces(ISPFaceWord::FsDepthDirQual, ISPFaceWord::kDepthUnchanged);
        records.raster.control |= PipelineRasterRecord::RasterizerDiscard(1);
        return records;
    }
    static constexpr DriverDrawRecords forVisibilityClear(uint64_t outputState) {
        return make(outputState, ISPObjectType::Line, 0);
    }
    /// The state of a draw whose vertex program executes VRRPatchRecords or changes indirect commands.
    static constexpr DriverDrawRecords forPatching(uint64_t outputState) {
        return make(outputState, ISPObjectType::Line, ISPFaceWord::kDepthUnchanged);
    }
    static constexpr DriverDrawRecords forFastClear() { return make(0, ISPObjectType::Point, 0); }

    template <class Visit>
    constexpr void forEach(Visit&& visit) const {
        visit(fragment);
        visit(main);
        visit(outputs);
        visit(raster);
        visit(winding);
    }
};
static_assert(sizeof(DriverDrawRecords) == 88);

}  // namespace ZQV
