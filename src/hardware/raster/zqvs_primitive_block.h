// A primitive in the form that the tiler produces. For fast render commands, which skip tiling, the driver writes it.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

namespace IPFEncoderGen4 {

/// The two words with which a tile's control stream refers to a primitive block.
struct CSPrimitive {
    /// The constant bits of `control`: kOnePage for a primitive block within one 32 KiB page, and kTwoPages for a block
    /// that continues in a second page.
    static constexpr uint64_t kOnePage = 0x200E;
    static constexpr uint64_t kTwoPages = 0x230E;
    /// Fields of `control`.
    static constexpr BitField<4, 3> kOptionalWords{};
    static constexpr BitField<16, 7> kLastTriangle{};
    static constexpr BitField<23> kParity{};
    /// Fields of `location`.
    static constexpr BitField<0, 38> kAddressDiv4{};
    static constexpr BitField<51, 12> kSecondPage{};

    uint64_t control = 0;
    uint64_t location = 0;
};

}  // namespace IPFEncoderGen4

namespace ISPPFEncoderGen2 {

/// Where the caller of PrimitiveBlock::emit() must write the rest of the block.
struct VertexEncoder {
    uint32_t varyingStride = 0;  ///< In words.
    uint8_t* varyings = nullptr;
    uint8_t* corners = nullptr;   ///< Three bytes for each triangle, which name its vertices.
    uint8_t* vertices = nullptr;  ///< Not counted in the block's size.
};

struct PrimitiveBlock {
    /// Fields of `layout`.
    static constexpr BitField<0, 9> kVaryingBytes{};  ///< For one vertex. kVaryingWords is the same size in words.
    static constexpr BitField<2, 7> kVaryingWords{};
    static constexpr BitField<9, 10> kExtraBytes{};
    static constexpr BitField<21, 6> kPaddingWords{};
    /// A field of `format`.
    static constexpr BitField<40, 6> kLastVertex{};

    /// Writes the primitive block, and returns the words that refer to it. Writes nothing if `destination` is null.
    IPFEncoderGen4::CSPrimitive emit(uint8_t* destination, GpuAddress address, VertexEncoder& encoder) const;

    std::array<uint32_t, 5> fragmentWords{};  ///< FragmentStateWords from `varyingCounts` to `program`.
    uint32_t control = 0;                     ///< An ISPControlWord. Says which words up to `passMask` are present.
    uint32_t frontFace = 0;
    uint32_t frontStencil = 0;
    uint32_t backFace = 0;
    uint32_t backStencil = 0;
    uint32_t tableIndices = 0;
    uint32_t passMask = 0;
    uint32_t layout = 0;
    uint64_t format = 0;
    uint32_t triangleCount = 0;
};

}  // namespace ISPPFEncoderGen2
}  // namespace ZQV
