// Follows a state-load program up to its ending, and records where each register's value comes from. The test fails if
// an instruction is unknown, reads a register that is still being loaded, or loads from an undefined address.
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
    /// Returns the 32-bit word at a GPU address. If there is no function, all words are 0.
    std::function<uint32_t(uint64_t)> readMemory{};
    std::function<uint32_t(uint64_t)> readConstantSpace{};  ///< Takes a byte offset.
    /// Addresses that an earlier state-load program left in pairs of 32-bit registers, keyed by each first register.
    std::map<uint32_t, uint64_t> abiBuffers{};
    /// The byte offset of constant-calculation code that is inlined at the program's end. Tracing stops there.
    std::optional<uint32_t> inlineCodeOffset{};
    /// Accepts a program of an indirect command to which the GPU has yet to append the final branch.
    bool mayBeUnfinished = false;
};

struct TracedWord {
    enum class Origin { Undefined, Immediate, Memory, ConstantSpace };

    Origin origin = Origin::Undefined;
    uint32_t value = 0;
    uint64_t address = 0;  ///< The address from which the value was loaded, if it was.
};

struct StateLoadTrace {
    enum class Ending { EndOfBytes, Stop, Return, Branch, InlineCode };

    std::map<uint32_t, TracedWord> uniforms;       ///< The shader's uniforms, keyed by 32-bit register.
    std::map<uint32_t, uint16_t> constantProgram;  ///< Inputs of the constant-calculation program, by 16-bit register.
    std::map<uint32_t, uint64_t> abiBuffers;       ///< Addresses that the program leaves for the next one.
    uint32_t rounds = 0;

    std::optional<ZQV::SpecLM> localMemory;
    std::optional<uint64_t> shaderAddress;
    uint32_t codeSizeClass = 0;
    uint32_t spillWords = 0;
    uint32_t iprWords = 0;
    std::optional<uint32_t> trailer;
    std::optional<uint32_t> profileControl;  ///< The program's SETPROFILECTL instruction, with its operands.

    Ending ending = Ending::EndOfBytes;
    uint64_t branchTarget = 0;
    size_t size = 0;                   ///< The program's length in bytes.
    std::vector<std::string> listing;  ///< The name of each instruction.

    uint32_t word(uint32_t uniform) const { return uniforms.at(uniform).value; }
    uint64_t pointer(uint32_t uniform) const { return word(uniform) | uint64_t{word(uniform + 1)} << 32; }
};

/// `program` may contain other bytes after the program's end.
StateLoadTrace traceStateLoad(std::span<const uint8_t> program, const StateLoadInputs& inputs = {});

std::ostream& operator<<(std::ostream& out, const StateLoadTrace& trace);

}  // namespace nyxel::test
