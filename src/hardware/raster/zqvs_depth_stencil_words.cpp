/*
 * Translates a depth-stencil descriptor, once at construction, into a packed key, flags for the
 * attachments' contents that are needed, and the depth and stencil words. The helpers classify one
 * stencil face at a time, and the key and the words share isEnabled(), so they agree on which
 * faces are active.
 */
#include "hardware/raster/zqvs_depth_stencil_words.h"

namespace ZQV {
namespace {

using Key = DepthStencilStateDescriptorGen2;
using Stencil = StencilISPBits;

bool looksAtStoredValue(NYQCompareFunction function) {
    return function != NYQCompareFunction::Never && function != NYQCompareFunction::Always;
}

bool writes(const NYQStencilDescriptor& face) {
    // Doesn't check whether an operation can be reached. A face that compares with Always but has
    // a stencil failure operation other than Keep counts as writing.
    constexpr auto kKeep = NYQStencilOperation::Keep;
    return face.writeMask != 0 && (face.stencilFailureOperation != kKeep || face.depthFailureOperation != kKeep ||
                                   face.depthStencilPassOperation != kKeep);
}

bool reads(const NYQStencilDescriptor& face) {
    // A writing face also counts as reading, since stencil values that the draw leaves alone must
    // survive. With a read mask of 0, both sides of the comparison are 0, so the stored value has
    // no influence.
    return writes(face) || (face.readMask != 0 && looksAtStoredValue(face.stencilCompareFunction));
}

bool isEnabled(const NYQStencilDescriptor& face) {
    // Never with only Keep operations neither reads nor writes stencil, yet the face must stay
    // enabled because it rejects every fragment.
    return face.stencilCompareFunction != NYQCompareFunction::Always || writes(face);
}

uint32_t faceKey(const NYQStencilDescriptor& face) {
    return Key::kStencilCompareFunction(face.stencilCompareFunction) |
           Key::kStencilFailOperation(face.stencilFailureOperation) |
           Key::kStencilPassDepthFailOperation(face.depthFailureOperation) |
           Key::kStencilPassDepthPassOperation(face.depthStencilPassOperation) | Key::kStencilEnabled(isEnabled(face));
}

uint32_t stencilWord(const NYQStencilDescriptor& face) {
    // Masks of a disabled face don't affect its word, although the key still includes them.
    if (!isEnabled(face)) {
        return Stencil::kDisabledFace;
    }
    return Stencil::Swmask(face.writeMask) | Stencil::Scmpmask(face.readMask) |
           Stencil::kPassOperation(face.depthStencilPassOperation) |
           Stencil::kDepthFailOperation(face.depthFailureOperation) |
           Stencil::kStencilFailOperation(face.stencilFailureOperation) |
           Stencil::Scmpmode(face.stencilCompareFunction);
}

}  // namespace

DepthStencilState::DepthStencilState(const NYQDepthStencilDescriptor& descriptor) {
    const auto& [depthCompare, depthWrite, front, back, label] = descriptor;
    desc.dword = Key::kFrontFace(faceKey(front)) | Key::kBackFace(faceKey(back)) |
                 Key::kDepthCompareFunc(depthCompare) | Key::kDepthWriteEnabled(depthWrite) |
                 Key::kFrontReadMask(front.readMask) | Key::kFrontWriteMask(front.writeMask) |
                 Key::kBackReadMask(back.readMask) | Key::kBackWriteMask(back.writeMask);
    // A depth write needs the old depth too, even if the comparison is Always, for pixels that the
    // draw doesn't cover.
    load_store_needs = (looksAtStoredValue(depthCompare) || depthWrite ? kReadsDepth : 0) |
                       (depthWrite ? kWritesDepth : 0) | (reads(front) || reads(back) ? kReadsStencil : 0) |
                       (writes(front) || writes(back) ? kWritesStencil : 0);

    using Isp = DepthStencilISPBits;
    const bool testsStencil = isEnabled(front) || isEnabled(back);
    // Both bits are set even if only one face is enabled. The other face then gets kDisabledFace
    // as its word.
    depthstencil_isp_bits = {.ctl = Isp::FaceStencilPres(testsStencil) | Isp::TwoSided(testsStencil),
                             .ispa = Isp::Dwritedisable(!depthWrite) | Isp::Dcmpmode(depthCompare)};
    stencil_isp_bits = {stencilWord(front), stencilWord(back)};
}

}  // namespace ZQV
