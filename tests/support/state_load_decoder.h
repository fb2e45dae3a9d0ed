// Follows a state-load program as the state loader would, and tells where each register's value came from. It runs no
// shader: it stops at the program's ending. An instruction that it does not know, a register that is read before it is
// written or waited for, or a base that is used after its last use fails the test.
#pragma once

#include "hardware/isa/zqvs_state_instructions.h"

#include <functional>
#include <iosfwd>
#include <map>
#include <span>
#include <string>
#include <vector>

namespace nyxel::test {

struct StateLoadInputs {
    /// The word at a GPU address, and at a byte offset of the shader constant space. Unset, they give 0.
    std::function<uint32_t(uint64_t)> readMemory{};
    std::function<uint32_t(uint64_t)> readConstantSpace{};
    /// What a prologue has left in the double registers, by ABI buffer.
    std::map<uint32_t, uint64_t> abiBuffers{};
    /// Where inlined constant-calculation code begins, which is not followed.
    std::optional<uint32_t> inlineCodeOffset{};
    /// An indirect command's prologue may end behind its call, where the GPU has yet to write the branch.
    bool mayBeUnfinished = false;
};

struct TracedWord {
    enum class Origin { Undefined, Immediate, Memory, ConstantSpace };

    Origin origin = Origin::Undefined;
    uint32_t value = 0;
    uint64_t address = 0;  ///< Of a word that was loaded.
};

struct StateLoadTrace {
    enum class Ending { EndOfBytes, Stop, Return, Branch, InlineCode };

    std::map<uint32_t, TracedWord> uniforms;       ///< By 32-bit register.
    std::map<uint32_t, uint16_t> constantProgram;  ///< By 16-bit register number.
    std::map<uint32_t, uint64_t> abiBuffers;       ///< The double registers at the end, to start the next program with.
    uint32_t rounds = 0;

    std::optional<ZQV::SpecLM> localMemory;
    std::optional<uint64_t> shaderAddress;
    uint32_t codeSizeClass = 0;
    uint32_t spillWords = 0;
    uint32_t iprWords = 0;
    std::optional<uint32_t> trailer;
    std::optional<uint32_t> profileControl;  ///< The program's own SETPROFILECTL, with its operands.

    Ending ending = Ending::EndOfBytes;
    uint64_t branchTarget = 0;
    size_t size = 0;                   ///< Bytes followed.
    std::vector<std::string> listing;  ///< One name for each instruction.

    uint32_t word(uint32_t uniform) const { return uniforms.at(uniform).value; }
    uint64_t pointer(uint32_t uniform) const { return word(uniform) | uint64_t{word(uniform + 1)} << 32; }
};

/// `program` may run on past the program's ending.
StateLoadTrace traceStateLoad(std::span<const uint8_t> program, const StateLoadInputs& inputs = {});

std::ostream& operator<<(std::ostream& out, const StateLoadTrace& trace);

}  // namespace nyxel::test
