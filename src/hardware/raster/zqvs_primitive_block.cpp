/*
 * Lays out a primitive block and builds the two control stream words that point to it. The block
 * holds varyings, padding, state words and triangle corners, in that order; the caller fills in
 * varyings and corners through the VertexEncoder.
 */
#include "hardware/raster/zqvs_primitive_block.h"

#include "hardware/raster/zqvs_ppp_records.h"
#include "support/zqvs_math.h"

namespace ZQV::ISPPFEncoderGen2 {

IPFEncoderGen4::CSPrimitive PrimitiveBlock::emit(uint8_t* destination, GpuAddress address,
                                                 VertexEncoder& encoder) const {
    using IPFEncoderGen4::CSPrimitive;
    constexpr uint32_t kPaddingWord = 0x88888888;
    constexpr unsigned kPageShift = 15;

    const bool hasStencil = DepthStencilISPBits::FaceStencilPres.get(control);
    const bool isTwoSided = DepthStencilISPBits::TwoSided.get(control);
    const bool hasIndices = ISPControlWord::Scenable.get(control) || ISPControlWord::Dbenable.get(control);
    const bool hasPassMask = ISPControlWord::TagsortFlushCtl.get(control) == 2;

    // State words follow the varyings at a multiple of four bytes: three vertices of 10 bytes take
    // 30, so `start` is 32.
    const uint32_t start =
        alignUp(kVaryingBytes.get(layout) * (kLastVertex.get(format) + 1) + kExtraBytes.get(layout), 4u);
    size_t end = start;
    // Counts the size even without a destination, so a dry run returns the same words as a real
    // one for the same address.
    const auto append = [&](const auto& value, bool isPresent = true) {
        if (isPresent && destination) {
            storeUnaligned(destination + end, value);
        }
        end += isPresent ? sizeof value : 0;
    };
    for (uint32_t word = 0; word < kPaddingWords.get(layout); ++word) {
        append(kPaddingWord);
    }
    append(fragmentWords);
    append(control);
    append(frontFace);
    append(frontStencil, hasStencil);
    append(backFace, isTwoSided);
    append(backStencil, isTwoSided && hasStencil);
    append(tableIndices, (isTwoSided && hasStencil) || hasIndices);
    append(passMask, hasPassMask);
    append(layout);
    append(format);
    const size_t corners = end;
    // Three triangles take 9 bytes, so three zeroed words are reserved.
    for (uint32_t word = 0; word < divideRoundingUp(3 * triangleCount, 4u); ++word) {
        append(uint32_t{0});
    }
    if (destination) {
        encoder = {kVaryingWords.get(layout), destination, destination + corners, destination + end};
    }

    // The subtraction can wrap, but the power of two is at least 1 and brings the sum back into
    // range: 0 - 1 + 1 is 0, and the maximum is 1 - 0 + 4 = 5.
    const uint32_t optionalWords = uint32_t{hasPassMask} - uint32_t{!hasIndices} + (1u << (isTwoSided + hasStencil));
    // The field stores the last index in 7 bits, so `triangleCount` has to be from 1 to 128.
    const uint32_t lastTriangle = CSPrimitive::kLastTriangle(triangleCount - 1);
    const uint64_t endPage = (address + end) >> kPageShift;
    const bool crossesPage = (address + start) >> kPageShift != endPage;
    return {
        (crossesPage ? CSPrimitive::kTwoPages : CSPrimitive::kOnePage) | CSPrimitive::kOptionalWords(optionalWords) |
            lastTriangle | CSPrimitive::kParity.low(std::popcount(lastTriangle)),
        CSPrimitive::kAddressDiv4((address + start) / 4) | CSPrimitive::kSecondPage.low(crossesPage ? endPage : 0),
    };
}

}  // namespace ZQV::ISPPFEncoderGen2
