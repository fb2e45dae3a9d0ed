// A render encoder's fixed-function state, kept as hardware records. Setters also mark changed records as dirty.
#pragma once

#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "render/pass/zqvs_render_dirty_bits.h"

namespace ZQV {

class FixedFunctionState {
public:
    FixedFunctionState(uint64_t& renderStateBits, bool flipsPoints)
        : renderStateBits_(renderStateBits), flipsPoints_(flipsPoints) {}

    void setFrontFacingWinding(NYQWinding winding);
    void setCullMode(NYQCullMode mode);
    void setDepthClipMode(NYQDepthClipMode mode);
    void setViewportTransformEnabled(bool enabled);
    void setProvokingVertexMode(NYQProvokingVertexMode mode);
    void setLineWidth(float width) { setWidth(lineWidth_, width); }
    void setPointSize(float size) { setWidth(pointSize_, size); }
    void setTriangleFillMode(NYQTriangleFillMode mode);
    /// Returns true if the bias is new and not zero. Telemetry then counts a use of depth bias.
    bool setDepthBias(const DepthBiasBits& bias);
    void setDepthStencilState(const DepthStencilState& state);
    void setStencilReferences(uint32_t front, uint32_t back);
    void setVisibilityResultMode(NYQVisibilityResultMode mode, uint32_t slot);
    void setScissorTest(bool enabled);

    /// Adjusts the state to what a draw of this type rasterises: triangles, lines or points.
    void encodeISPPrimitiveType(NYQPrimitiveType type);

    ISPMainRecord mainRecord(bool indirectExecution) const;
    ISPFragmentRecord fragmentRecord() const;

    bool neverPassesDepth() const { return DepthStencilISPBits::Dcmpmode.get(main_.frontFace) == 0; }
    const WindingRecord& windingRecord() const { return winding_; }
    const DepthBiasBits& depthBias() const { return depthBias_; }
    NYQDepthClipMode depthClipMode() const { return depthClipMode_; }
    /// The provoking vertex, as ProgramVaryingTable::blockAddress() takes it. 0: first, 1: last, 2: second.
    uint32_t provokingVertexCode() const { return WindingRecord::FlatshadeVtx.get(winding_.control) - 1; }

    // Records that are written when a pipeline is bound, which also sets their dirty bits.
    ISPFragmentRecord fragment;
    VertexOutputRecord outputs;

private:
    ISPObjectType objectType() const { return ISPFaceWord::Objtype.get<ISPObjectType>(fragment.frontFace); }
    ISPObjectType objectTypeOf(NYQPrimitiveType type) const;
    uint32_t triangleMergeBit() const;
    bool biasesDepth() const { return depthBias_.constant != 0 || depthBias_.slopeScale != 0; }
    void setWidth(float& current, float width);
    void encodeCulling(bool withWinding);
    template <class Field>
    void setControl(Field field, bool value);

    uint64_t& renderStateBits_;
    const bool flipsPoints_;
    ISPMainRecord main_;
    WindingRecord winding_;
    NYQWinding frontFacingWinding_ = NYQWinding::Clockwise;
    NYQCullMode cullMode_ = NYQCullMode::None;
    NYQDepthClipMode depthClipMode_ = NYQDepthClipMode::Clip;
    NYQTriangleFillMode fillMode_ = NYQTriangleFillMode::Fill;
    float lineWidth_ = 1;
    float pointSize_ = 1;
    DepthBiasBits depthBias_;
};

}  // namespace ZQV
