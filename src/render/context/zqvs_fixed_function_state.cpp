/*
 * Translates raster settings into bit fields of hardware records and collects, in a dirty mask
 * that it shares by reference, which records must be written again. Setters edit the stored
 * records in place. What depends on the kind of object drawn is settled by
 * encodeISPPrimitiveType(), which must therefore run before a draw flushes its state. mainRecord()
 * and fragmentRecord() then return copies with the remaining derived bits merged in.
 */
#include "render/context/zqvs_fixed_function_state.h"

namespace ZQV {

// Without winding, the field gets a fixed Clockwise. The chosen winding stays in
// frontFacingWinding_ and comes back when an object type that is a triangle is encoded again.
void FixedFunctionState::encodeCulling(bool withWinding) {
    WindingRecord::Cullmode.set(winding_.control, cullMode_);
    WindingRecord::FrontFaceDir.set(winding_.control, withWinding ? frontFacingWinding_ : NYQWinding::Clockwise);
    renderStateBits_ |= RenderStateBit::kCullState;
}

void FixedFunctionState::setFrontFacingWinding(NYQWinding winding) {
    frontFacingWinding_ = winding;
    // For lines and points, the winding is only stored. encodeISPPrimitiveType() writes it to the
    // record at the switch to triangles.
    if (isTriangle(objectType())) {
        encodeCulling(true);
        renderStateBits_ |= RenderStateBit::kISPState;
    }
}

void FixedFunctionState::setCullMode(NYQCullMode mode) {
    cullMode_ = mode;
    encodeCulling(true);
    renderStateBits_ |= RenderStateBit::kRasterToken;
}

void FixedFunctionState::setDepthClipMode(NYQDepthClipMode mode) {
    depthClipMode_ = mode;
    // The mode serves as a bit number, so the field receives a mask rather than the mode's value.
    // The modulo keeps that number below 32.
    WindingRecord::ClipMode.set(winding_.control, bit(toUnderlying(mode) % 32));
    renderStateBits_ |= RenderStateBit::kCullState;
}

void FixedFunctionState::setViewportTransformEnabled(bool enabled) {
    WindingRecord::Pretransform.set(winding_.control, !enabled);
    renderStateBits_ |= RenderStateBit::kCullState;
}

void FixedFunctionState::setProvokingVertexMode(NYQProvokingVertexMode mode) {
    const uint32_t code = mode == NYQProvokingVertexMode::First ? 0 : mode == NYQProvokingVertexMode::Second ? 2 : 1;
    // The field holds the code plus 1: first is 1, last is 2, second is 3. provokingVertexCode()
    // subtracts the 1 again, so both must change together.
    WindingRecord::FlatshadeVtx.set(winding_.control, code + 1);
    renderStateBits_ |= RenderStateBit::kVertexProgram | RenderStateBit::kCullState;
}

void FixedFunctionState::setWidth(float& current, float width) {
    if (std::exchange(current, width) != width) {
        renderStateBits_ |= RenderStateBit::kISPState;
    }
}

void FixedFunctionState::setTriangleFillMode(NYQTriangleFillMode mode) {
    if (std::exchange(fillMode_, mode) != mode) {
        // Only the main record is updated here. The fragment record and the object type follow at
        // the next encodeISPPrimitiveType().
        main_.setFaces(ISPFaceWord::FillModeOverride, mode);
        renderStateBits_ |= RenderStateBit::kISPState;
    }
}

bool FixedFunctionState::setDepthBias(const DepthBiasBits& bias) {
    if (std::exchange(depthBias_, bias) == bias) {
        return false;
    }
    // A pending write of an older bias is dropped first. A bias of zero then asks for a full flush
    // instead of a bias record. The enable bit is not touched here, as it also depends on the
    // primitive type.
    renderStateBits_ &= ~RenderStateBit::kDepthBias;
    renderStateBits_ |= biasesDepth() ? RenderStateBit::kDepthBias : RenderStateBit::kFullFlush;
    return biasesDepth();
}

void FixedFunctionState::setDepthStencilState(const DepthStencilState& state) {
    using Bits = DepthStencilISPBits;
    const Bits& words = state.depthstencil_isp_bits;
    main_.frontStencil = state.stencil_isp_bits.fb;
    main_.backStencil = state.stencil_isp_bits.bb;
    Bits::FaceStencilPres.set(main_.control, Bits::FaceStencilPres.get(words.ctl));
    Bits::TwoSided.set(main_.control, Bits::TwoSided.get(words.ctl));
    // Fields are copied one by one because the face words also hold the stencil references and the
    // fill mode, which must survive a new depth-stencil state.
    main_.setFaces(Bits::Dwritedisable, Bits::Dwritedisable.get(words.ispa));
    main_.setFaces(Bits::Dcmpmode, Bits::Dcmpmode.get(words.ispa));
    renderStateBits_ |= RenderStateBit::kISPState;
}

void FixedFunctionState::setStencilReferences(uint32_t front, uint32_t back) {
    // Too large a reference becomes the field's maximum.
    ISPFaceWord::Sref.set(main_.frontFace, std::min(front, ISPFaceWord::Sref.max));
    ISPFaceWord::Sref.set(main_.backFace, std::min(back, ISPFaceWord::Sref.max));
    renderStateBits_ |= RenderStateBit::kISPState;
}

void FixedFunctionState::setVisibilityResultMode(NYQVisibilityResultMode mode, uint32_t slot) {
    ISPControlWord::Vistest.set(main_.control, mode != NYQVisibilityResultMode::Disabled);
    ISPControlWord::Visbool.set(main_.control, mode == NYQVisibilityResultMode::Boolean);
    ISPMainRecord::VisQueryIndex.set(main_.visibility, slot);
    renderStateBits_ |= RenderStateBit::kISPState;
}

template <class Field>
void FixedFunctionState::setControl(Field field, bool value) {
    // This runs for each draw, so an unchanged value must not mark the record as dirty.
    if (field.get(main_.control) != value) {
        field.set(main_.control, value);
        renderStateBits_ |= RenderStateBit::kISPState;
    }
}

void FixedFunctionState::setScissorTest(bool enabled) {
    setControl(ISPControlWord::Scenable, enabled);
}

ISPObjectType FixedFunctionState::objectTypeOf(NYQPrimitiveType type) const {
    switch (type) {
        using enum NYQPrimitiveType;
        case Triangle:
        case TriangleStrip:
        case TriangleFan:
        case Quad:
        case QuadStrip:
            return fillMode_ == NYQTriangleFillMode::Lines    ? ISPObjectType::LineTriangle
                   : fillMode_ == NYQTriangleFillMode::Points ? ISPObjectType::PointTriangle
                                                              : ISPObjectType::Triangle;
        case Line:
        case LineStrip:
        case LineLoop: return ISPObjectType::Line;
        default: return flipsPoints_ ? ISPObjectType::FlippedPoint : ISPObjectType::Point;
    }
}

void FixedFunctionState::encodeISPPrimitiveType(NYQPrimitiveType type) {
    const ISPObjectType objects = objectTypeOf(type);
    ISPControlWord::MidRenderCompute.set(fragment.control, 0);
    if (isTriangle(objects)) {
        // No dirty bit is needed: a new fill mode, a new object type and a newly bound pipeline
        // each set one themselves.
        fragment.setFaces(ISPFaceWord::FillModeOverride, fillMode_);
    }
    // The comparison uses the type in the fragment record itself, so it also notices when binding
    // a pipeline has overwritten that record.
    if (objects != objectType()) {
        fragment.setFaces(ISPFaceWord::Objtype, objects);
        encodeCulling(isTriangle(objects));
        renderStateBits_ |= RenderStateBit::kISPState;
    }
    // Bias applies to triangles only. With a constant of 2, a line draw clears the bit and the
    // next triangle draw sets it again.
    setControl(ISPControlWord::Dbenable, isTriangle(objects) && biasesDepth());
}

uint32_t FixedFunctionState::triangleMergeBit() const {
    // Triangles drawn as lines count as unmergeable, like real lines and points.
    return ISPControlWord::TriMergeDisable(objectType() != ISPObjectType::Triangle &&
                                           objectType() != ISPObjectType::PointTriangle);
}

ISPMainRecord FixedFunctionState::mainRecord(bool indirectExecution) const {
    ISPMainRecord record = main_;
    // These bits are merged into the copy only. In main_ they would stick, since OR can't clear
    // them for a later draw.
    record.control |= triangleMergeBit() | ISPControlWord::UscEsl2(indirectExecution);
    // Both widths share one field. Fill mode Points selects the point size, the other modes the
    // line width, each with its own maximum in sixteenths.
    record.setFaces(ISPFaceWord::Pointlinewidth,
                    fillMode_ == NYQTriangleFillMode::Points
                        ? ISPFaceWord::widthField(pointSize_, ISPFaceWord::kMaxPointSixteenths)
                        : ISPFaceWord::widthField(lineWidth_, ISPFaceWord::kMaxLineSixteenths));
    return record;
}

ISPFragmentRecord FixedFunctionState::fragmentRecord() const {
    ISPFragmentRecord record = fragment;
    record.control |= triangleMergeBit();
    return record;
}

}  // namespace ZQV
