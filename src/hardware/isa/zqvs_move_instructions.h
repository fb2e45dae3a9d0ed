// Instructions that put a value into a register. Registers are numbered in 16-bit halves: 32-bit register n is 2n.
#pragma once

#include "hardware/isa/zqvs_instruction_bits.h"

namespace ZQV {

struct ZQVUvraInstruction_LDIMM {
    /// The size of the encoding. Only `Shortest` checks that the encoding can hold all operands.
    enum class Form : uint32_t { Bytes2, Bytes8, Bytes10, Shortest = 0xFFFFFFFF };
    static constexpr size_t kMaxSize = 10;
    static constexpr size_t kPatchableSize = 8;
    /// The bits of the immediate in the encodings of 8 and 10 bytes.
    static constexpr OperandField kImmediate{{8, 7}, {33, 4}, {42, 2}, {48, 12}, {25, 7}};

    uint32_t imm = 0;
    uint32_t reg = 0;
    uint32_t file = kGeneralFile;
    uint32_t size = kSize32;
    bool flagA = false;  ///< Of unknown meaning. Can only be set if `file` is kGeneralFile.
    uint32_t waitClass = kNoWaitClass;
    bool flagB = false;  ///< Of unknown meaning. Can only be set if `file` is kAuxiliaryFile.
    bool flagC = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;
    Form form = Form::Shortest;

    /// Returns the end of the written instruction, or null without writing if the operands fit no encoding.
    uint8_t* emit(uint8_t* out) const;
    size_t encodedSize() const;
    static std::optional<ZQVUvraInstruction_LDIMM> decode(const uint8_t* bytes, size_t available);

    bool operator==(const ZQVUvraInstruction_LDIMM&) const = default;
};

ZQVUvraInstruction_LDIMM ZQVUvraInstruction_LDIMM_1(const uint8_t* bytes);
ZQVUvraInstruction_LDIMM ZQVUvraInstruction_LDIMM_2(const uint8_t* bytes);

/// The immediate of an LDIMM that is encoded in 8 or 10 bytes.
inline uint32_t readImmediate(const uint8_t* instruction) {
    using LDIMM = ZQVUvraInstruction_LDIMM;
    return LDIMM::kImmediate.get(loadInstruction(instruction, LDIMM::kPatchableSize));
}

/// Copies the first 8 bytes of an LDIMM that is encoded in 8 or 10 bytes, and replaces the immediate.
inline void copyWithImmediate(uint8_t* out, const uint8_t* instruction, uint32_t imm) {
    using LDIMM = ZQVUvraInstruction_LDIMM;
    const InstructionBits bits = loadInstruction(instruction, LDIMM::kPatchableSize);
    storeInstruction(out, LDIMM::kImmediate.replace(bits, imm), LDIMM::kPatchableSize);
}

inline void patchImmediate(uint8_t* instruction, uint32_t imm) {
    copyWithImmediate(instruction, instruction, imm);
}

/// Copies two consecutive 8-byte LDIMMs that load an address, low word first, and replaces the address.
inline void copyWithAddress(uint8_t* out, const uint8_t* instructions, uint64_t address) {
    const InstructionPair words{address, address >> 32};
    storeUnaligned(out,
                   ZQVUvraInstruction_LDIMM::kImmediate.replace(loadUnaligned<InstructionPair>(instructions), words));
}

struct ZQVUvraInstruction_COPY {
    enum class Form : uint32_t { Bytes4, Bytes10, Shortest = 0xFFFFFFFF };
    static constexpr size_t kMaxSize = 10;
    /// The `srcKind` of an immediate. For a register, `srcKind` is kGeneralFile or kUniformFile.
    static constexpr uint32_t kImmediateSource = 1;

    uint32_t src = 0;
    uint32_t srcKind = kGeneralFile;
    uint32_t srcSize = kSize32;
    bool srcFlagA = false;  ///< Of unknown meaning, like `srcFlagB`. Both need `srcKind` to be kGeneralFile.
    uint32_t srcWaitClass = kNoWaitClass;
    bool srcFlagB = false;
    uint32_t dst = 0;
    uint32_t dstFile = kUniformFile;
    uint32_t dstSize = kSize32;
    bool dstFlag = false;  ///< Of unknown meaning. Can only be set if `dstFile` is kGeneralFile.
    uint32_t dstWaitClass = kNoWaitClass;
    uint32_t reserved = 0;
    bool longFlag = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;
    Form form = Form::Shortest;

    /// Returns the end of the written instruction, or null without writing if the operands fit no encoding.
    uint8_t* emit(uint8_t* out) const;
    size_t encodedSize() const;
    static std::optional<ZQVUvraInstruction_COPY> decode(const uint8_t* bytes, size_t available);

    bool operator==(const ZQVUvraInstruction_COPY&) const = default;
};

/// Encode a COPY in 4 bytes (COPY_0) or in 10 bytes (COPY_1). If the operands do not fit, the result is only the
/// opcode.
InstructionBits ZQVUvraInstruction_COPY_0(const ZQVUvraInstruction_COPY& copy);
InstructionBits ZQVUvraInstruction_COPY_1(const ZQVUvraInstruction_COPY& copy);

/// Reads a special register into a general one.
struct ZQVUvraInstruction_RLD_1 {
    static constexpr size_t kSize = 8;

    uint32_t loadKind = 1;
    uint32_t source = 0;
    uint32_t count = 0;
    uint32_t sourceFile = kSpecialFile;
    uint32_t sourceSize = kSize32;
    uint32_t reg = 0;
    uint32_t file = kGeneralFile;
    uint32_t size = kSize32;
    bool flagJ = false;
    uint32_t waitClass = 0;
    bool flagK = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;

    uint8_t* emit(uint8_t* out) const;
    static std::optional<ZQVUvraInstruction_RLD_1> decode(const uint8_t* bytes, size_t available);
};

/// Loads up to four words from memory, or from the shader constant space, into consecutive general registers.
struct MemoryLoadInstruction {
    static constexpr size_t kSize = 14;
    enum class Space : uint8_t { Memory, ShaderConstants };

    Space space = Space::Memory;
    uint32_t reg = 0;
    uint32_t base = 0;
    uint32_t baseSize = kSize64;
    int32_t offset = 0;
    uint32_t writeMask = 0;  ///< Has a bit set for each word to load.
    uint32_t waitClass = kNoWaitClass;
    bool lastUseOfBase = false;

    uint8_t* emit(uint8_t* out) const;
    static std::optional<MemoryLoadInstruction> decode(const uint8_t* bytes, size_t available);
};

}  // namespace ZQV
