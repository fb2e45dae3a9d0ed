// The shader-core instructions that wait, branch, call and end a program.
#pragma once

#include "hardware/isa/zqvs_instruction_bits.h"

namespace ZQV {

/// A branch target that means: do not branch.
inline constexpr uint64_t kNoContinuation = 0xFFFFFFFF;

/// An instruction that the driver only ever writes with the same operands.
struct FixedInstruction {
    InstructionBits bits;
    size_t size;

    uint8_t* emit(uint8_t* out) const { return storeInstruction(out, bits, size); }
    bool matches(const uint8_t* bytes, size_t available) const {
        return available >= size && loadInstruction(bytes, size) == bits;
    }
};

inline constexpr FixedInstruction kStopInstruction{0x0000000E, 4};
inline constexpr FixedInstruction kReturnInstruction{0x0154028F, 4};
inline constexpr FixedInstruction kPrologueReturnInstruction{0x0054028F, 4};
/// Shaders start by calling code that applies the kernel driver's profile-control settings to their core. This
/// instruction computes the code's address from the core's number.
inline constexpr FixedInstruction kCoreEntryAddressInstruction{InstructionBits{0x0510} << 64 | 0xA80800020054119F, 10};
/// Follows the conditional call that starts an indirect command. Its meaning is unknown.
inline constexpr FixedInstruction kAfterCallInstruction{0x00000254060F, 6};

/// Does nothing but wait for the loads whose wait class (0 to 5, a field of each load instruction) is in `waitMask`.
struct ZQVUvraInstruction_NOP_0 {
    static constexpr size_t kSize = 2;
    static constexpr FixedInstruction kPlain{0x0006, kSize};

    uint32_t mode = 0;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;

    uint8_t* emit(uint8_t* out) const;
    static std::optional<ZQVUvraInstruction_NOP_0> decode(const uint8_t* bytes, size_t available);
};

/// Fills `size` bytes with NOPs and returns their end. A last odd byte is left out.
uint8_t* emitNops(uint8_t* out, size_t size);

template <uint32_t Opcode>
struct BranchInstruction {
    static constexpr size_t kSize = 10;
    static constexpr OperandField kFlag{11, 1};
    static constexpr OperandField kAbsolute{24, 1};
    static constexpr OperandField kHalfTarget{25, 47};

    uint64_t target = 0;  ///< An address or, if not `absolute`, a distance. Must be even. Only 48 bits are used.
    bool absolute = true;
    bool flag = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;

    uint8_t* emit(uint8_t* out) const {
        if (target % 2 != 0) {
            return storeInstruction(out, Opcode, kSize);
        }
        const InstructionBits operands = kFlag(flag) | kAbsolute(absolute) | kHalfTarget.low(target / 2);
        return storeInstruction(out, kFlowHead(Opcode, waitMask, attributes) | operands, kSize);
    }

    static std::optional<BranchInstruction> decode(const uint8_t* bytes, size_t available) {
        if (available < kSize) {
            return std::nullopt;
        }
        const InstructionBits bits = loadInstruction(bytes, kSize);
        if (kOpcode.get(bits) != Opcode) {
            return std::nullopt;
        }
        return BranchInstruction{2 * kHalfTarget.get64(bits), kAbsolute.get(bits) != 0, kFlag.get(bits) != 0,
                                 InstructionAttributes::fromPairs(kFlowHead.attributes.get(bits)),
                                 kFlowHead.waitMask.get(bits)};
    }
};
using ZQVUvraInstruction_B_0 = BranchInstruction<0x00F>;
using ZQVUvraInstruction_BL_0 = BranchInstruction<0x08F>;

/// Conditionally calls the address in a register.
struct ZQVUvraInstruction_CNDCALL_0 {
    static constexpr size_t kSize = 6;
    static constexpr uint32_t kOpcodeValue = 0x20F;

    bool flagD = false;
    uint32_t reg = 0;
    uint32_t file = kGeneralFile;
    uint32_t condition = 1;  ///< A code from 1 to 3, of unknown meaning. The driver only uses 3.
    bool flagE = false;      ///< This and bit 0 of `flagF` are only allowed if `file` is kGeneralFile.
    uint32_t waitClass = kNoWaitClass;
    uint32_t flagF = 0;
    bool flagG = false;
    InstructionAttributes attributes{};
    uint32_t waitMask = 0;

    /// Waits until the loads of wait class 0 have filled `reg`, and calls the address in it.
    static constexpr ZQVUvraInstruction_CNDCALL_0 afterLoad(uint32_t reg) {
        return {.flagD = true, .reg = reg, .condition = 3, .waitMask = waitMaskOf(0)};
    }

    uint8_t* emit(uint8_t* out) const;
};

}  // namespace ZQV
