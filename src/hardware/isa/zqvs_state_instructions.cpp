/*
 * Packs the operands of the profile-control and shader-loading instructions into their bit fields
 * and writes the results to a caller's buffer. An instruction that is suppressed, skipped or given
 * operands that its encoder rejects becomes a bare opcode of unchanged size, so whatever follows
 * it stays in place. LoadShader::emit() joins three instructions into one slot, whose order
 * LoadShader::patchAllocation() relies on. Only SPECLM can also be decoded.
 */
#include "hardware/isa/zqvs_state_instructions.h"

#include <algorithm>
#include <bit>

namespace ZQV {
namespace {

namespace profile {
constexpr OperandField kMode{23, 2};
constexpr OperandField kOperand1{25, 1};
constexpr OperandField kOperand2{26, 1};
}  // namespace profile

namespace speclm {

constexpr OperandField kSamples{23, 2};
constexpr OperandField kBlockBytesDiv8{25, 5};
constexpr OperandField kShape{30, 7};
constexpr OperandField kHasImageBlock{38, 1};
constexpr OperandField kHasLocalMemory{39, 1};
constexpr OperandField kLocalGranules{40, 10};
constexpr uint32_t kBlockBytesMask = 0xF8;

// Rows are log2 of the width and columns log2 of the height. A block of 32 by 32 pixels uses row
// 5, column 5 and gets code 45, while 64 by 32 has no code.
constexpr uint32_t kWidthCodes = 11;
constexpr uint32_t kHeightCodes = 12;
// Marks sizes without a code. The value doesn't fit the 7 bits of kShape, so it can't be mistaken
// for a code when decoding.
constexpr uint8_t no = 0xFF;
// clang-format off
constexpr uint8_t kShapeCodes[kWidthCodes][kHeightCodes] = {
    { 1, 71, 103,  38, 38, 102,   7,  7, 70,   6,  6,  6},
    {42, 74, 106,  11, 11,  75,  10, 10, 43, 107, no, no},
    {46, 78, 110,  14, 15,  79, 111, 14, 47,  no, no, no},
    {52, 53,  85, 117, 21,  84, 116, 20, no,  no, no, no},
    { 5, 36,  68, 100,  4,  37,  69, no, no,  no, no, no},
    {13, 44,  76,  77, 12,  45,  no, no, no,  no, no, no},
    {19, 50,  51,  82, 18,  no,  no, no, no,  no, no, no},
    { 2,  3,  34,  35, no,  no,  no, no, no,  no, no, no},
    { 8,  9,  40,  no, no,  no,  no, no, no,  no, no, no},
    {16, 17,  no,  no, no,  no,  no, no, no,  no, no, no},
    { 0, no,  no,  no, no,  no,  no, no, no,  no, no, no},
};
// clang-format on

uint32_t sideCode(uint32_t side) {
    // Zero, 48 and 2,048 all give 0, the same code as a side of one pixel.
    return std::has_single_bit(side) && side <= 1024 ? static_cast<uint32_t>(std::countr_zero(side)) : 0;
}

uint32_t roundSide(uint32_t side) {
    // The limit is needed because std::bit_ceil is undefined if its result doesn't fit the type.
    // Sides above 1,024 still end up with code 0, so check them with SpecLM::canDescribe()
    // beforehand.
    return std::bit_ceil(std::min(side, 1u << 31));
}

bool isExpressible(const ImageBlockData& block) {
    // The range checks must come before the table lookup, which they keep within bounds.
    return block.widthCode < kWidthCodes && block.heightCode < kHeightCodes &&
           kShapeCodes[block.widthCode][block.heightCode] != no && block.samplesCode < 4 &&
           (block.blockBytes & ~kBlockBytesMask) == 0;
}

// Code 14 stands for both 4 by 8 and 4 by 128 pixels, and gives the former. A code that isn't in
// the table gives 1 by 1.
ImageBlockData shapeOfCode(uint32_t code) {
    for (uint32_t width = 0; width < kWidthCodes; ++width) {
        for (uint32_t height = 0; height < kHeightCodes; ++height) {
            if (kShapeCodes[width][height] == code) {
                return {width, height};
            }
        }
    }
    return {};
}

}  // namespace speclm

InstructionBits encodeFetch(const LoadShader::Fetch& in) {
    // The field holds the address divided by 64, so a misaligned address would lose its low bits.
    if (in.skip || !in.valid || in.address % LoadShader::kCodeAlignment != 0) {
        return in.kOpcodeValue;
    }
    return kStateHead(in.kOpcodeValue, in.count, in.options) |
           in.kAddressDiv64(in.address / LoadShader::kCodeAlignment) | in.kMode(encodeMode(in.mode));
}

InstructionBits encodeAllocation(const LoadShader::Allocation& in) {
    if (in.skip || in.iprWords % 2 != 0) {
        return in.kOpcodeValue;
    }
    // The second copy of the interface-register size has just 6 bits: 70 words are stored as 35
    // pairs and again as 70 - 64 = 6.
    return kStateHead(in.kOpcodeValue, in.count, in.options) | in.kFieldD.low(in.fieldD) | in.kFlagE(in.flagE) |
           in.kFieldDTop.low(in.fieldD >> 8) | in.kIprPairs(in.iprWords / 2) | in.kSpillWords(in.spillWords) |
           in.kSpillWordsAgain(in.spillWords) | in.kIprWordsAgain.low(in.iprWords);
}

}  // namespace

uint8_t* ZQVUvraInstruction_SETPROFILECTL_0::emit(uint8_t* out) const {
    using namespace profile;
    if (suppress) {
        return storeInstruction(out, kOpcodeValue, kSize);
    }
    const InstructionBits operands = kMode(encodeMode(mode)) | kOperand1.low(operand1) | kOperand2.low(operand2);
    return storeInstruction(out, kStateHead(kOpcodeValue, waitMask, attributes) | operands, kSize);
}

ImageBlockData SpecLM::encodeImageBlockData(uint32_t sizeDiv4, uint32_t samples, uint32_t width, uint32_t height) {
    // Sides are not rounded here, unlike in setImageBlock(). The sample size is rounded up to 8
    // bytes: a `sizeDiv4` of 3 gives (12 + 7) & 0xF8 = 16. It must be at most 62, as the mask
    // drops the bits above 248.
    return {.widthCode = speclm::sideCode(width),
            .heightCode = speclm::sideCode(height),
            .samplesCode = samples == 2 || samples == 4 ? samples / 2 : 0,
            .blockBytes = (sizeDiv4 * 4 + 7) & speclm::kBlockBytesMask};
}

SpecLM& SpecLM::setImageBlock(uint32_t sizeDiv4, uint32_t samples, uint32_t width, uint32_t height) {
    if (sizeDiv4 == 0 || width == 0 || height == 0) {
        return *this;
    }
    return setImageBlock(encodeImageBlockData(sizeDiv4, samples, speclm::roundSide(width), speclm::roundSide(height)));
}

uint64_t SpecLM::encode() const {
    using namespace speclm;
    if (suppress || !isExpressible(imageBlock)) {
        return kOpcodeValue;
    }
    // The full 64 KiB are 1,024 granules, one more than the 10-bit field can hold. All fields end
    // below bit 64, so the cast loses nothing.
    return static_cast<uint64_t>(
        kStateHead(kOpcodeValue, waitMask, attributes) | kSamples(encodeMode(imageBlock.samplesCode)) |
        kBlockBytesDiv8(imageBlock.blockBytes / 8) | kShape(kShapeCodes[imageBlock.widthCode][imageBlock.heightCode]) |
        kHasImageBlock(hasImageBlock) | kHasLocalMemory(hasLocalMemory) |
        kLocalGranules(localGranules == kMaxLocalMemory / kGranuleBytes ? 0 : localGranules));
}

// Doesn't restore `suppress`: a bare opcode has shape code 0 and is read as 1,024 by 1 pixels
// without an image block. 64 KiB of local memory come back as 0 granules with `hasLocalMemory`
// set, which encodes to the same bits again.
SpecLM SpecLM::decode(uint64_t encoded) {
    using namespace speclm;
    ImageBlockData block = shapeOfCode(kShape.get(encoded));
    block.samplesCode = decodeMode(kSamples.get(encoded));
    block.blockBytes = 8 * kBlockBytesDiv8.get(encoded);
    return {.hasLocalMemory = kHasLocalMemory.get(encoded) != 0,
            .localGranules = kLocalGranules.get(encoded),
            .hasImageBlock = kHasImageBlock.get(encoded) != 0,
            .imageBlock = block,
            .attributes = InstructionAttributes::fromPairs(kStateHead.attributes.get(encoded)),
            .waitMask = kStateHead.waitMask.get(encoded)};
}

uint8_t* LoadShader::emit(LoadShaderEmitType form, uint8_t* slot) const {
    // Returns the end of what was written: 28 bytes with a SPECLM, 20 without, and `slot` itself
    // for None.
    if (slotSize(form) == 0) {
        return slot;
    }
    if (form == LoadShaderEmitType::WithSpecLM) {
        slot = localMemory.emit(slot);
    }
    slot = storeInstruction(slot, encodeFetch(fetch), kInstructionSize);
    return storeInstruction(slot, encodeAllocation(allocation), kInstructionSize);
}

}  // namespace ZQV
