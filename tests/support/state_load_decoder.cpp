/*
 * Runs a state-load program on a model of its registers and reports what it sets up for the
 * shader. Each pass of run() decodes one instruction, applies it to the registers or the trace,
 * and moves on by its size, so trace_.size is both a result and the read position. Loads mark
 * their registers as pending until a later wait mask releases them, and a read before that fails
 * the test. Values keep their origin and address, so a uniform can be traced back to the memory it
 * came from.
 */
#include "tests/support/state_load_decoder.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"

#include <gtest/gtest.h>

#include <ostream>

namespace nyxel::test {
namespace {

using namespace ZQV;
using Origin = TracedWord::Origin;
using Ending = StateLoadTrace::Ending;

// First register of each pair reported at the end; 2 stands for registers 2 and 3.
constexpr uint32_t kAbiBuffers[] = {2, 4, 6, 8, 12, 14, 16};
constexpr uint32_t kLoadedRegistersEnd = 96;

class StateLoader {
public:
    // Cuts the program at the inline code, so that it is not decoded as instructions. The offset
    // must not exceed the program's size.
    StateLoader(std::span<const uint8_t> program, const StateLoadInputs& inputs)
        : program_(inputs.inlineCodeOffset ? program.first(*inputs.inlineCodeOffset) : program), inputs_(inputs) {
        // Splits an address over two registers, low half first: 0x1234567890 puts 0x34567890 in
        // the first and 0x12 in the second.
        for (const auto& [buffer, address] : inputs.abiBuffers) {
            general_[buffer].word = {Origin::Immediate, static_cast<uint32_t>(address)};
            general_[buffer + 1].word = {Origin::Immediate, static_cast<uint32_t>(address >> 32)};
        }
    }

    StateLoadTrace run() {
        // EndOfBytes also means that the program is still running, so an instruction ends the loop
        // by setting another value.
        while (trace_.ending == Ending::EndOfBytes && trace_.size < program_.size()) {
            if (!follow()) {
                // An unknown instruction is accepted only in a program that may be unfinished, has
                // shown AFTERCALL and has not yet fetched a shader.
                EXPECT_TRUE(inputs_.mayBeUnfinished && !trace_.shaderAddress &&
                            std::ranges::count(trace_.listing, "AFTERCALL") != 0)
                    << "unknown state-load instruction at byte " << trace_.size;
                break;
            }
        }
        if (trace_.ending == Ending::EndOfBytes && inputs_.inlineCodeOffset) {
            trace_.ending = Ending::InlineCode;
        }
        for (const uint32_t buffer : kAbiBuffers) {
            if (general_[buffer].word.origin != Origin::Undefined) {
                trace_.abiBuffers[buffer] = pair(buffer);
            }
        }
        return trace_;
    }

private:
    struct General {
        TracedWord word;
        uint32_t pendingClass = kNoWaitClass;
    };

    const uint8_t* bytes() const { return program_.data() + trace_.size; }
    // Limited to the length under trial, so that decoders are not offered more bytes than follow()
    // is trying.
    size_t available() const { return std::min(program_.size() - trace_.size, longest_); }
    uint64_t pair(uint32_t index) {
        return general_[index].word.value | uint64_t{general_[index + 1].word.value} << 32;
    }

    // Advances the read position, so call it last: bytes() then points at the next instruction.
    // Returns true so that callers can return its result.
    bool passed(const char* name, size_t size) {
        trace_.listing.emplace_back(name);
        trace_.size += size;
        return true;
    }

    std::optional<InstructionBits> withOpcode(uint32_t opcode, size_t size) const {
        if (available() < size || kOpcode.get(loadInstruction(bytes(), size)) != opcode) {
            return std::nullopt;
        }
        return loadInstruction(bytes(), size);
    }

    // One instruction counts as one round however many registers it releases, and as none if it
    // releases nothing.
    void wait(uint32_t mask) {
        bool waited = false;
        for (General& reg : general_) {
            if ((mask & waitMaskOf(reg.pendingClass)) == 0) {
                continue;
            }
            reg.pendingClass = kNoWaitClass;
            waited = true;
        }
        trace_.rounds += waited;
    }

    const TracedWord& read(uint32_t index) {
        EXPECT_EQ(general_[index].pendingClass, kNoWaitClass) << "register " << index << " is read before its wait";
        return general_[index].word;
    }

    void load(const MemoryLoadInstruction& in) {
        // Register fields count 16-bit halves, so half 8 is register 4.
        const uint32_t base = in.base / 2;
        const bool isDouble = in.baseSize == kSize64;
        for (uint32_t i = 0; i <= isDouble; ++i) {
            EXPECT_NE(read(base + i).origin, Origin::Undefined) << "base register " << base + i << " holds nothing";
        }
        // The offset is widened to 64 bits before the unsigned sum, so a negative one wraps
        // correctly: base 0x1000 with offset -16 gives 0xFF0.
        const uint64_t address = (isDouble ? pair(base) : read(base).value) + static_cast<uint64_t>(int64_t{in.offset});
        // Must come before the writes below, because a load may overwrite its own base.
        if (in.lastUseOfBase) {
            general_[base] = general_[base + 1] = {};
        }

        const bool fromMemory = in.space == MemoryLoadInstruction::Space::Memory;
        const auto& reader = fromMemory ? inputs_.readMemory : inputs_.readConstantSpace;
        // Gaps in the mask stay gaps in the registers: mask 0b101 fills the first and third from
        // `address` and `address + 8`. Without a reader the value is 0, but the origin and address
        // are still kept.
        for (const unsigned word : SetBits(in.writeMask)) {
            const uint64_t at = address + 4 * word;
            EXPECT_LT(in.reg / 2 + word, kLoadedRegistersEnd) << "the round has more loads than registers";
            general_[in.reg / 2 + word] = {
                {fromMemory ? Origin::Memory : Origin::ConstantSpace, reader ? reader(at) : 0, at}, in.waitClass};
        }
    }

    // The wait comes first because it may release the source register.
    void copy(const ZQVUvraInstruction_COPY& in) {
        wait(in.waitMask);
        const TracedWord& source = read(in.src / 2);
        if (in.dstFile == kUniformFile) {
            trace_.uniforms[in.dst / 2] = source;
            return;
        }
        // Constants are stored as 16-bit halves. A 32-bit copy of 0xAAAABBBB from an even src
        // stores 0xBBBB at dst and 0xAAAA at dst + 1; a 16-bit copy from an odd src takes the
        // upper half.
        for (uint32_t half = 0; half < (in.dstSize == kSize32 ? 2u : 1u); ++half) {
            trace_.constantProgram[in.dst + half] = static_cast<uint16_t>(source.value >> 16 * (in.src % 2 + half));
        }
    }

    /// Decodes the next instruction if it is known. Tries short ones first, so as not to read beyond the program's end.
    bool follow() {
        constexpr size_t kLongest = MemoryLoadInstruction::kSize;
        for (longest_ = 2; longest_ <= kLongest; longest_ += 2) {
            if (followMove() || followState() || followFlow()) {
                return true;
            }
        }
        return false;
    }

    bool followMove() {
        if (const auto in = ZQVUvraInstruction_LDIMM::decode(bytes(), available())) {
            general_[in->reg / 2] = {{Origin::Immediate, in->imm}};
            return passed("LDIMM", in->encodedSize());
        }
        if (const auto in = ZQVUvraInstruction_COPY::decode(bytes(), available())) {
            copy(*in);
            return passed("COPY", in->encodedSize());
        }
        if (const auto in = MemoryLoadInstruction::decode(bytes(), available())) {
            load(*in);
            return passed("LOAD", in->kSize);
        }
        if (const auto in = ZQVUvraInstruction_RLD_1::decode(bytes(), available())) {
            // The old value is dropped, so a later load cannot use this register as a base without
            // failing the test.
            general_[in->reg / 2] = {};
            return passed("RLD", in->kSize);
        }
        return false;
    }

    bool followState() {
        using Fetch = LoadShader::Fetch;
        using Allocation = LoadShader::Allocation;
        using SetProfile = ZQVUvraInstruction_SETPROFILECTL_0;
        if (const auto bits = withOpcode(SpecLM::kOpcodeValue, SpecLM::kSize)) {
            trace_.localMemory = SpecLM::decode(static_cast<uint64_t>(*bits));
            return passed("SPECLM", SpecLM::kSize);
        }
        if (const auto bits = withOpcode(Fetch::kOpcodeValue, LoadShader::kInstructionSize)) {
            trace_.shaderAddress = Fetch::kAddressDiv64.get64(*bits) * LoadShader::kCodeAlignment;
            trace_.codeSizeClass = decodeMode(Fetch::kMode.get(*bits));
            return passed("FETCH", LoadShader::kInstructionSize);
        }
        if (const auto bits = withOpcode(Allocation::kOpcodeValue, LoadShader::kInstructionSize)) {
            trace_.spillWords = Allocation::kSpillWords.get(*bits);
            trace_.iprWords = 2 * Allocation::kIprPairs.get(*bits);
            return passed("ALLOC", LoadShader::kInstructionSize);
        }
        if (const auto bits = withOpcode(TrailerInstruction::kOpcodeValue, TrailerInstruction::kSize)) {
            trace_.trailer = TrailerInstruction::kValue.get(*bits);
            return passed("TRAILER", TrailerInstruction::kSize);
        }
        if (const auto bits = withOpcode(SetProfile::kOpcodeValue, SetProfile::kSize)) {
            trace_.profileControl = static_cast<uint32_t>(*bits);
            return passed("SETPROFILECTL", SetProfile::kSize);
        }
        return false;
    }

    bool followFlow() {
        using Call = ZQVUvraInstruction_CNDCALL_0;
        if (const auto in = ZQVUvraInstruction_NOP_0::decode(bytes(), available())) {
            wait(in->waitMask);
            return passed("NOP", in->kSize);
        }
        if (const auto in = ZQVUvraInstruction_B_0::decode(bytes(), available())) {
            trace_.ending = Ending::Branch;
            trace_.branchTarget = in->target;
            return passed("B", in->kSize);
        }
        // Calls are listed but not followed; decoding goes on with the next instruction.
        if (const auto in = ZQVUvraInstruction_BL_0::decode(bytes(), available())) {
            return passed("BL", in->kSize);
        }
        if (withOpcode(Call::kOpcodeValue, Call::kSize)) {
            return passed("CNDCALL", Call::kSize);
        }

        // The last two keep EndOfBytes, so run() continues after them. It also searches the
        // listing for the name AFTERCALL, so change both together.
        const std::tuple<const FixedInstruction&, const char*, Ending> fixed[] = {
            {kStopInstruction, "STOP", Ending::Stop},
            {kPrologueReturnInstruction, "RETURN", Ending::Return},
            {kCoreEntryAddressInstruction, "COREENTRY", Ending::EndOfBytes},
            {kAfterCallInstruction, "AFTERCALL", Ending::EndOfBytes}};
        for (const auto& [instruction, name, ending] : fixed) {
            if (!instruction.matches(bytes(), available())) {
                continue;
            }
            trace_.ending = ending;
            return passed(name, instruction.size);
        }
        return false;
    }

    std::span<const uint8_t> program_;
    const StateLoadInputs& inputs_;
    size_t longest_ = 0;  ///< The most bytes that the instruction being decoded may have.
    std::array<General, 132> general_{};
    StateLoadTrace trace_;
};

}  // namespace

// A failed expectation marks the current test but does not stop the trace, so the caller still
// gets a result.
StateLoadTrace traceStateLoad(std::span<const uint8_t> program, const StateLoadInputs& inputs) {
    return StateLoader(program, inputs).run();
}

// Size and rounds go out before the switch to hex. Register numbers return to decimal, so a line
// reads like `u4 = 0x10 from 0x8000`. The stream is left in decimal without a base prefix.
std::ostream& operator<<(std::ostream& out, const StateLoadTrace& trace) {
    out << "state load: " << trace.size << " bytes, " << trace.rounds << " rounds" << std::hex << std::showbase;
    if (trace.shaderAddress) {
        out << ", shader at " << *trace.shaderAddress;
    }
    if (trace.ending == Ending::Branch) {
        out << ", branches to " << trace.branchTarget;
    }
    for (const auto& [index, word] : trace.uniforms) {
        if (word.origin == Origin::Undefined) {
            continue;
        }
        out << "\n  u" << std::dec << index << std::hex << " = " << word.value;
        if (word.origin == Origin::Memory) {
            out << " from " << word.address;
        }
        if (word.origin == Origin::ConstantSpace) {
            out << " from constant space " << word.address;
        }
    }
    return out << std::dec << std::noshowbase;
}

}  // namespace nyxel::test
