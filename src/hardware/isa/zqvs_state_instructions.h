// The instructions that load a shader, allocate its memory and interface registers, and set up profile control.
#pragma once

#include "hardware/isa/zqvs_instruction_bits.h"

#include <algorithm>

namespace ZQV {

struct ZQVUvraInstruction_SETPROFILECTL_0 {
    static constexpr size_t kSize = 4;
    static constexpr uint32_t kOpcodeValue = 0x3F7;

    uint32_t mode = 0;
    uint32_t operand1 = 0;  ///< Only bit 0 is used, as in `operand2`.
    uint32_t operand2 = 0;
    bool suppress = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;

    uint8_t* emit(uint8_t* out) const;
};

/// The size of a shader's image block (a tile's pixels in local memory), as SPECLM encodes it.
struct ImageBlockData {
    uint32_t widthCode = 0;  ///< log2 of the image block's width in pixels. 0 if it is no power of two up to 1,024.
    uint32_t heightCode = 0;
    uint32_t samplesCode = 0;
    uint32_t blockBytes = 0;  ///< The size of one sample: a multiple of 8, at most 248.

    bool operator==(const ImageBlockData&) const = default;
};

/// The SPECLM instruction, which describes a shader's local memory.
struct SpecLM {
    static constexpr size_t kSize = 8;
    static constexpr uint32_t kOpcodeValue = 0x077;
    static constexpr uint32_t kGranuleBytes = 64;
    static constexpr uint32_t kMaxLocalMemory = 64 * KiB;
    /// The limit for an image block's width times height, each rounded up to a power of two.
    static constexpr uint32_t kMaxImageBlockPixels = 1024;

    bool hasLocalMemory = false;  ///< Tells 64 KiB from none, as `localGranules` is encoded as 0 for both.
    uint32_t localGranules = 0;
    bool hasImageBlock = false;
    ImageBlockData imageBlock{};
    bool suppress = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;

    static constexpr bool canDescribe(uint32_t width, uint32_t height) {
        return width <= kMaxImageBlockPixels && height <= kMaxImageBlockPixels &&
               std::bit_ceil(width) * std::bit_ceil(height) <= kMaxImageBlockPixels;
    }
    static ImageBlockData encodeImageBlockData(uint32_t sizeDiv4, uint32_t samples, uint32_t width, uint32_t height);

    constexpr SpecLM& setLocalMemory(uint32_t bytes) {
        hasLocalMemory = bytes != 0;
        localGranules = (bytes + kGranuleBytes - 1) / kGranuleBytes;
        return *this;
    }
    constexpr SpecLM& setImageBlock(const ImageBlockData& data) {
        hasImageBlock = true;
        imageBlock = data;
        return *this;
    }
    /// Treats 0 samples as one, and rounds width and height up to powers of two. Ignores an empty image block.
    SpecLM& setImageBlock(uint32_t sizeDiv4, uint32_t samples, uint32_t width, uint32_t height);

    /// Returns only the opcode if the instruction cannot express the image block's shape.
    uint64_t encode() const;
    uint8_t* emit(uint8_t* out) const { return storeInstruction(out, encode(), kSize); }
    /// If several image-block shapes have the same code, returns the first of them.
    static SpecLM decode(uint64_t encoded);
};

/// The memory that a shader needs besides its registers, in 32-bit words.
struct ShaderAllocation {
    static constexpr uint32_t kMaxSpillWords = 0xFFFF;
    static constexpr uint32_t kMaxIprWords = 0xFFE;

    uint32_t spillWords = 0;
    uint32_t iprWords = 0;  ///< Always even, as interface registers come in pairs.

    /// Reduces sizes above kMaxSpillWords and kMaxIprWords to these limits. That is safe, as a program that needs more
    /// is refused later, with its pipeline.
    static constexpr ShaderAllocation fromBytes(uint64_t spillAndTlsBytes, uint64_t iprBytes) {
        return {static_cast<uint32_t>(std::min<uint64_t>((spillAndTlsBytes + 3) / 4, kMaxSpillWords)),
                static_cast<uint32_t>(std::min<uint64_t>((iprBytes + 3) / 4 + 1, kMaxIprWords)) & ~1u};
    }
};

enum class LoadShaderEmitType : uint32_t { WithSpecLM, WithoutSpecLM, None };

/// The instructions that load a shader: an optional SPECLM, the code fetch and the allocation of memory.
struct LoadShader {
    static constexpr size_t kInstructionSize = 10;
    static constexpr size_t kStepSize = 2 * kInstructionSize;
    static constexpr size_t kSlotSize = SpecLM::kSize + kStepSize;
    static constexpr uint32_t kCodeAlignment = 64;

    struct Fetch {
        static constexpr uint32_t kOpcodeValue = 0x177;
        static constexpr OperandField kAddressDiv64{23, 42};
        static constexpr OperandField kMode{65, 2};

        uint32_t mode = 3;  ///< The code's size class: how many whole 128-byte lines it has, at most 3.
        uint64_t address = 0;
        bool valid = true;
        bool skip = false;
        InstructionAttributes options{};
        uint32_t count = 0;
    };

    struct Allocation {
        static constexpr uint32_t kOpcodeValue = 0x0F7;
        static constexpr OperandField kFieldD{23, 7};
        static constexpr OperandField kFlagE{30, 1};
        static constexpr OperandField kFieldDTop{31, 1};
        static constexpr OperandField kIprPairs{31, 11};
        static constexpr OperandField kSpillWords{42, 16};
        /// Repeats kSpillWords for an unknown purpose. It may be outdated, as patchAllocation() doesn't change it.
        static constexpr OperandField kSpillWordsAgain{58, 16};
        static constexpr OperandField kIprWordsAgain{74, 6};

        uint32_t spillWords = 0;
        uint32_t iprWords = 0;  ///< Must be even.
        uint32_t fieldD = 0;    ///< Always 0, like `flagE`. Their meaning is unknown.
        bool flagE = false;
        bool skip = false;
        InstructionAttributes options{};
        uint32_t count = 0;
    };

    Fetch fetch{};
    Allocation allocation{};
    SpecLM localMemory{};

    void setAllocation(const ShaderAllocation& sizes) {
        allocation.spillWords = sizes.spillWords;
        allocation.iprWords = sizes.iprWords;
    }

    static constexpr size_t slotSize(LoadShaderEmitType form) {
        return form == LoadShaderEmitType::WithSpecLM      ? kSlotSize
               : form == LoadShaderEmitType::WithoutSpecLM ? kStepSize
                                                           : 0;
    }

    uint8_t* emit(LoadShaderEmitType form, uint8_t* slot) const;
    uint8_t* emit(uint8_t* slot) const { return emit(LoadShaderEmitType::WithSpecLM, slot); }

    /// Replaces the memory sizes in `slot`, which must be a LoadShader encoded with a SPECLM.
    static void patchAllocation(uint8_t* slot, const ShaderAllocation& sizes) { patchAllocation(slot, slot, sizes); }
    /// Replaces the memory sizes in `slot`, a copy of `original`, which must be a LoadShader encoded with a SPECLM.
    static void patchAllocation(uint8_t* slot, const uint8_t* original, const ShaderAllocation& sizes) {
        constexpr size_t kOffset = SpecLM::kSize + kInstructionSize;
        InstructionBits bits = loadInstruction(original + kOffset, sizeof(uint64_t));
        bits = Allocation::kIprPairs.replace(bits, sizes.iprWords / 2);
        bits = Allocation::kSpillWords.replace(bits, sizes.spillWords);
        storeInstruction(slot + kOffset, bits, sizeof(uint64_t));
    }
};

/// Follows the instructions that load a shader's state. Its meaning is unknown. The compiler supplies its operand.
struct TrailerInstruction {
    static constexpr size_t kSize = 6;
    static constexpr uint32_t kOpcodeValue = 0x207;
    static constexpr OperandField kValue{24, 10};

    uint32_t value = 0;

    uint8_t* emit(uint8_t* out) const {
        return storeInstruction(out, kFlowHead(kOpcodeValue, 0, {}) | kValue(value), kSize);
    }
};

}  // namespace ZQV
