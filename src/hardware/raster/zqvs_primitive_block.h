// A primitive as the tiler would have left it. A fast render command has no tiling phase, so the driver writes the
// block itself: first the varyings, then the state words, then the vertices.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

namespace IPFEncoderGen4 {

/// The two words by which a tile's control stream names a primitive block.
struct CSPrimitive {
    /// Of `control`.
    static constexpr uint64_t kOnePage = 0x200E;
    static constexpr uint64_t kTwoPages = 0x230E;
    static constexpr BitField<4, 3> kOptionalWords{};
    static constexpr BitField<16, 7> kLastVertexWord{};
    static constexpr BitField<23> kParity{};
    /// Of `location`.
    static constexpr BitField<0, 38> kAddressDiv4{};
    static constexpr BitField<51, 12> kSecondPage{};

    uint64_t control = 0;
    uint64_t location = 0;
};

}  // namespace IPFEncoderGen4

namespace ISPPFEncoderGen2 {

/// Where the caller writes the primitive itself.
struct VertexEncoder {
    uint32_t varyingStride = 0;  ///< In words.
    uint8_t* varyings = nullptr;
    uint8_t* vertices = nullptr;
    uint8_t* end = nullptr;
};

struct PrimitiveBlock {
    /// Of `layout`.
    static constexpr BitField<0, 9> kVaryingBytes{};  ///< Of one vertex.
    static constexpr BitField<2, 7> kVaryingWords{};
    static constexpr BitField<9, 10> kExtraBytes{};
    static constexpr BitField<21, 6> kPaddingWords{};
    /// Of `format`.
    static constexpr BitField<40, 6> kLastVertex{};

    /// With a null `destination`, only the result is worked out.
    IPFEncoderGen4::CSPrimitive emit(uint8_t* destination, GpuAddress address, VertexEncoder& encoder) const;

    std::array<uint32_t, 5> fragmentWords{};  ///< Of a FragmentStateWords, from the varyings to the program.
    uint32_t control = 0;                     ///< An ISPControlWord, which says which of the next words are present.
    uint32_t frontFace = 0;
    uint32_t frontStencil = 0;
    uint32_t backFace = 0;
    uint32_t backStencil = 0;
    uint32_t tableIndices = 0;
    uint32_t passMask = 0;
    uint32_t layout = 0;
    uint64_t format = 0;
    uint32_t vertexWordCount = 0;  ///< Of 24 bits each.
};

}  // namespace ISPPFEncoderGen2
}  // namespace ZQV
