/*
 * Builds the profile-control program, a table of 16-byte entries with one 256-byte block per
 * cluster, and the step with which a GPU program applies a setting. In each block, the first
 * configurationIndex_ entries are branches, and the next two each hold a SETPROFILECTL and a
 * return. One of the initialize methods supplies the settings. emitGlobalConfigurationInit() must
 * fill the whole table first, as the other two writers replace only some entries.
 * ProfileControlProgram::emitStep() then either calls the table or sets a pipeline's own setting
 * inline.
 */
#include "hardware/isa/zqvs_profile_control.h"

#include <algorithm>
#include <bit>

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "hardware/isa/zqvs_state_instructions.h"

namespace ZQV {
namespace {

using Entry = std::array<uint8_t, USCProfileControlGen1::kEntryBytes>;

// The fields of KernelProfileControl::settings: the operands of a first and a second SETPROFILECTL instruction. It does
// no harm that kFirstOperand1 overlaps kFirstOperand2, as the instruction uses only the lower bit of operand 1.
constexpr OperandField kFirstMode{0, 2};
constexpr OperandField kFirstOperand1{2, 2};
constexpr OperandField kFirstOperand2{3, 1};
constexpr OperandField kSecondMode{8, 2};
constexpr OperandField kSecondOperand1{10, 1};
constexpr OperandField kSecondOperand2{11, 1};

constexpr uint32_t kCoreNumberRegister = 14;

uint8_t* entryAt(uint8_t* program, uint32_t block, uint32_t entry) {
    return program + block * USCProfileControlGen1::kBlockBytes + entry * USCProfileControlGen1::kEntryBytes;
}

/// Replaces instructions that a shader core may fetch at any time.
#ifdef __x86_64__
[[gnu::target("cx16")]]
#endif
void storeAtomically(uint8_t* destination, const Entry& entry) {
    auto* word = reinterpret_cast<InstructionBits*>(destination);
    const auto desired = std::bit_cast<InstructionBits>(entry);
    // Zero is only a first guess. A failed exchange returns the 16 bytes it found, which become
    // the next guess, so the loop ends when nothing has changed them in between.
    InstructionBits expected = 0;
    for (InstructionBits found; (found = __sync_val_compare_and_swap(word, expected, desired)) != expected;) {
        expected = found;
    }
}

// The entries reach this code by a plain branch, so the return leads straight back to the GPU
// program that called the table.
uint8_t* emitConfiguration(uint8_t* out, const ProfileSetting& setting, bool clearSecond) {
    out = ZQVUvraInstruction_SETPROFILECTL_0{setting.mode, clearSecond ? 0u : setting.second, setting.third}.emit(out);
    return kReturnInstruction.emit(out);
}

uint8_t* emitRelativeBranch(uint8_t* out, int64_t distance) {
    return ZQVUvraInstruction_B_0{.target = static_cast<uint64_t>(distance), .absolute = false}.emit(out);
}

// Fills all 16 bytes, so that the space behind a shorter instruction holds valid instructions when
// the entry is stored as a whole.
Entry entryOfNops() {
    Entry entry;
    emitNops(entry.data(), entry.size());
    return entry;
}

uint8_t* emitLongImmediate(uint8_t* out, uint32_t reg, uint64_t value) {
    using LDIMM = ZQVUvraInstruction_LDIMM;
    return LDIMM{.imm = static_cast<uint32_t>(value), .reg = reg, .form = LDIMM::Form::Bytes8}.emit(out);
}

}  // namespace

void USCProfileControlGen1::initializeWithKernelState(const KernelProfileControl& record) {
    // For example, settings of 0xE06 give {2, 1, 0} as the first setting and {2, 1, 1} as the
    // second.
    const auto read = [&](const OperandField& field) { return static_cast<uint8_t>(field.get(record.settings)); };
    settings_ = {{{read(kFirstMode), read(kFirstOperand1), read(kFirstOperand2)},
                  {read(kSecondMode), read(kSecondOperand1), read(kSecondOperand2)}}};
    masksValid_ = record.branchMasksValid != 0;
    masks_ = masksValid_ ? record.branchMasks : BranchBlockMasks{};
    initialized_ = true;
}

void USCProfileControlGen1::initializeWithDefaults() {
    *this = USCProfileControlGen1(blockCount_, configurationIndex_);
    initialized_ = true;
}

int64_t USCProfileControlGen1::distanceToConfiguration(uint32_t entry) const {
    // Signed 64-bit arithmetic avoids unsigned wrap-around. With 10 cores per cluster, entry 3 is
    // (10 - 3) * 16 = 112 bytes before the first setting.
    return (int64_t{configurationIndex_} - entry) * int64_t{kEntryBytes};
}

void USCProfileControlGen1::emitGlobalConfigurationInit(bool clearSecond, uint8_t* program) const {
    for (uint32_t block = 0; block < blockCount_; ++block) {
        for (uint32_t entry = 0; entry < configurationIndex_; ++entry) {
            emitRelativeBranch(entryAt(program, block, entry), distanceToConfiguration(entry));
        }
        emitConfiguration(entryAt(program, block, configurationIndex_), setting(), clearSecond);
        // The second entry also starts with the first setting, so it is runnable before any branch
        // leads to it. The update below replaces it if there are valid masks.
        emitConfiguration(entryAt(program, block, configurationIndex_ + 1), setting(), clearSecond);
    }
    if (masksValid_) {
        emitGlobalConfigurationUpdate(clearSecond, program);
    }
}

void USCProfileControlGen1::emitGlobalConfigurationUpdate(bool clearSecond, uint8_t* program) const {
    // Only cores in the masks are redirected here. A core that has left them keeps its branch to
    // the second setting until atomicWriteBranchBlocks() is called for it with `toFirst`.
    if (masksValid_) {
        atomicWriteBranchBlocks(masks_, program, false);
    }
    for (uint32_t i = 0; i < (masksValid_ ? 2u : 1u); ++i) {
        Entry configuration = entryOfNops();
        emitConfiguration(configuration.data(), settings_[i], clearSecond);
        for (uint32_t block = 0; block < blockCount_; ++block) {
            storeAtomically(entryAt(program, block, configurationIndex_ + i), configuration);
        }
    }
}

void USCProfileControlGen1::atomicWriteBranchBlocks(const BranchBlockMasks& masks, uint8_t* program,
                                                    bool toFirst) const {
    for (uint32_t block = 0; block < std::min<size_t>(blockCount_, masks.size()); ++block) {
        // Mask bits from configurationIndex_ upwards must be clear, as those entries hold the
        // settings. With 10 cores per cluster, a mask of 0x5 changes entries 0 and 2, whose
        // distances to the second setting are 176 and 144 bytes.
        for (const uint32_t entry : SetBits(masks[block])) {
            Entry branch = entryOfNops();
            emitRelativeBranch(branch.data(), distanceToConfiguration(entry) + (toFirst ? 0 : int64_t{kEntryBytes}));
            storeAtomically(entryAt(program, block, entry), branch);
        }
    }
}

uint8_t* ProfileControlProgram::emitStep(const USCProfileControlGen1* perProgram, uint32_t group, uint8_t* out) const {
    if (perProgram && perProgram->initialized()) {
        const ProfileSetting& setting = perProgram->setting();
        // Group 1 always gets 0 for the second operand, which matches the table copy written with
        // `clearSecond`.
        return ZQVUvraInstruction_SETPROFILECTL_0{setting.mode, setting.second == 1 && group == 0, setting.third}.emit(
            out);
    }
    const uint64_t address = groupAddress[group];
    if (sharedEntryIndex) {
        return ZQVUvraInstruction_BL_0{address + USCProfileControlGen1::kEntryBytes * *sharedEntryIndex}.emit(out);
    }
    // Register 2 is used twice: for the core number and then for the high half of the table's
    // address. The second load must therefore stay behind kCoreEntryAddressInstruction. Clearing
    // the register first matters because the core number is loaded as only 16 bits.
    out = emitLongImmediate(out, 2, 0);
    out =
        ZQVUvraInstruction_RLD_1{.source = kCoreNumberRegister, .sourceSize = kSize16, .reg = 2, .size = kSize16}.emit(
            out);
    out = emitLongImmediate(out, 0, address);
    out = kCoreEntryAddressInstruction.emit(out);
    out = emitLongImmediate(out, 2, address >> 32);
    return ZQVUvraInstruction_CNDCALL_0::afterLoad(0).emit(out);
}

}  // namespace ZQV
