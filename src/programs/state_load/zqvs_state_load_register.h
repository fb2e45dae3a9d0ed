// Register operands and instructions for the programs that fill a shader's registers before it starts.
#pragma once

#include <tuple>

#include "hardware/isa/zqvs_move_instructions.h"

namespace ZQV::ESLInstructionEncoderGen3 {

struct Register {
    uint32_t number = 0;  ///< The register's offset in its register file, in units of 16 bits.
    RegisterFile file = kGeneralFile;
    RegisterSize size = kSize32;
    uint32_t waitClass = kNoWaitClass;

    /// For general() and uniform(), `index` counts 32-bit registers.
    static constexpr Register general(uint32_t index, RegisterSize size = kSize32) {
        return {2 * index, kGeneralFile, size};
    }
    static constexpr Register uniform(uint32_t index) { return {2 * index, kUniformFile}; }

    constexpr uint32_t halves() const { return 1u << (size - kSize16); }
    constexpr Register next(uint32_t count = 1) const { return {number + count * halves(), file, size, waitClass}; }
    constexpr Register resized(RegisterSize newSize) const { return {number, file, newSize, waitClass}; }
    constexpr Register waitingFor(uint32_t newClass) const { return {number, file, size, newClass}; }

    constexpr bool isSameRegister(const Register& other) const {
        return file == other.file && size == other.size && number == other.number;
    }
    constexpr bool operator<(const Register& other) const {
        return std::tie(file, number, size, waitClass) <
               std::tie(other.file, other.number, other.size, other.waitClass);
    }
};

/// Copies a register. If `src` has a wait class, first waits for the loads of that class.
constexpr ZQVUvraInstruction_COPY Copy(Register dst, Register src) {
    return {.src = src.number,
            .srcKind = src.file,
            .srcSize = src.size,
            .dst = dst.number,
            .dstFile = dst.file,
            .dstSize = dst.size,
            .dstWaitClass = dst.waitClass,
            .waitMask = waitMaskOf(src.waitClass)};
}

/// The shortest encoding that loads `value`. To patch the value later, use LoadImmediate32().
constexpr ZQVUvraInstruction_LDIMM LoadImmediate(Register dst, uint32_t value) {
    return {.imm = value, .reg = dst.number, .file = dst.file, .size = dst.size, .waitClass = dst.waitClass};
}

/// This instruction always has 8 bytes, so that any value can be patched in later.
constexpr ZQVUvraInstruction_LDIMM LoadImmediate32(Register dst, uint32_t value = 0) {
    ZQVUvraInstruction_LDIMM instruction = LoadImmediate(dst, value);
    instruction.form = ZQVUvraInstruction_LDIMM::Form::Bytes8;
    return instruction;
}

}  // namespace ZQV::ESLInstructionEncoderGen3
