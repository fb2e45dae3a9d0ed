// A depth-stencil state in the form that the ISP, the depth and stencil unit, reads.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/depth_stencil.h>

namespace ZQV {

/// The fields that a depth-stencil state sets in ISPControlWord and in the ISPFaceWord of each face.
struct DepthStencilISPBits {
    static constexpr BitField<18> FaceStencilPres{};
    static constexpr BitField<19> TwoSided{};
    uint32_t ctl = 0;

    static constexpr BitField<21> Dwritedisable{};
    static constexpr BitField<24, 3> Dcmpmode{};
    uint32_t ispa = 0;
};

/// The stencil words of the front and the back face.
struct StencilISPBits {
    static constexpr BitField<0, 8> Swmask{};
    static constexpr BitField<8, 8> Scmpmask{};
    static constexpr BitField<16, 3> kPassOperation{};
    static constexpr BitField<19, 3> kDepthFailOperation{};
    static constexpr BitField<22, 3> kStencilFailOperation{};
    static constexpr BitField<25, 3> Scmpmode{};
    static constexpr uint32_t kDisabledFace = Scmpmode(NYQCompareFunction::Always);

    uint32_t fb = kDisabledFace;
    uint32_t bb = kDisabledFace;
};

/// An NYQDepthStencilDescriptor in one word, to find equal states.
struct DepthStencilStateDescriptorGen2 {
    /// Fields within kFrontFace and kBackFace.
    static constexpr BitField<0, 3> kStencilCompareFunction{};
    static constexpr BitField<3, 3> kStencilFailOperation{};
    static constexpr BitField<6, 3> kStencilPassDepthFailOperation{};
    static constexpr BitField<9, 3> kStencilPassDepthPassOperation{};
    static constexpr BitField<12> kStencilEnabled{};

    static constexpr BitField<0, 13> kFrontFace{};
    static constexpr BitField<13, 13> kBackFace{};
    static constexpr BitField<26, 3> kDepthCompareFunc{};
    static constexpr BitField<29> kDepthWriteEnabled{};
    static constexpr BitField<32, 8> kFrontReadMask{};
    static constexpr BitField<40, 8> kFrontWriteMask{};
    static constexpr BitField<48, 8> kBackReadMask{};
    static constexpr BitField<56, 8> kBackWriteMask{};

    uint64_t dword = 0;
};

/// What a depth-stencil state does with the attachments. A pass loads and stores them accordingly.
enum DepthStencilAccess : uint16_t { kReadsDepth = 1, kWritesDepth = 2, kReadsStencil = 4, kWritesStencil = 8 };

struct DepthStencilState {
    explicit DepthStencilState(const NYQDepthStencilDescriptor& descriptor = {});

    DepthStencilStateDescriptorGen2 desc;
    uint16_t load_store_needs = 0;  ///< A set of DepthStencilAccess bits.
    DepthStencilISPBits depthstencil_isp_bits;
    StencilISPBits stencil_isp_bits;
};

}  // namespace ZQV
