/*
 * Pins the machine encoding of shader instructions byte for byte: tables compare emitted bytes as
 * hex text, and random records must survive emit and decode. Two further groups check programs
 * built from such instructions: the indirect prologue, read back through a decoder that traces
 * what it loads, and the profile control program, read as 16-byte entries in 256-byte blocks. The
 * record tests rest on one rule of emit, which returns the end of what it wrote, or null when it
 * refuses the record.
 */
#include "hardware/isa/zqvs_abi_state_load.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "hardware/isa/zqvs_profile_control.h"
#include "tests/support/hex_bytes.h"
#include "tests/support/state_load_decoder.h"

#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

using test::hexBytes;
using LDIMM = ZQVUvraInstruction_LDIMM;
using COPY = ZQVUvraInstruction_COPY;

// Turns a null end into the text "none", so that refusals and encodings can share one table. The
// 32 bytes must cover the longest record passed in, the 28-byte slot of LoadShader.
template <class Instruction>
std::string encoded(const Instruction& instruction) {
    uint8_t bytes[32];
    uint8_t* end = instruction.emit(bytes);
    return end ? hexBytes({bytes, end}) : "none";
}

// An immediate of 127 fits two bytes. 128 needs bit 7, which lies at bit 33 of the longer record,
// hence the 02 in its fifth byte. Files 3 to 5 take ten bytes. A form named by the caller is kept
// and the excess is cut, so 128 in Bytes2 comes out as 04 00.
TEST(Instructions, LoadImmediateTakesItsShortestForm) {
    const std::pair<LDIMM, const char*> cases[] = {
        {{.imm = 0}, "04 00"},
        {{.imm = 127}, "04 7F"},
        {{.imm = 128}, "04 80 02 00 02 00 00 00"},
        {{.reg = 1}, "04 80 06 00 00 00 00 00"},
        {{.imm = 0xFFFFFFFF}, "04 FF 02 FE 1E 0C FF 0F"},
        {{.imm = 0x12345678}, "04 F8 02 12 18 08 A2 01"},
        {{.file = 3}, "04 80 03 00 00 00 00 00 40 00"},
        {{.file = 4}, "04 80 03 00 00 00 00 00 20 E0"},
        {{.file = 5}, "04 80 23 00 00 00 00 00 40 E0"},
        {{.reg = 0x1FFFF, .file = 4, .waitClass = 2}, "F4 80 FF 00 00 00 00 00 7E 4C"},
        {{.flagA = true, .flagC = true, .attributes = {2, 2, 2}, .waitMask = 0xFF}, "04 80 22 00 41 E3 00 E0"},
        {{.reg = 256}, "none"},
        {{.attributes = {3}}, "none"},
        {{.waitClass = 0}, "none"},
        {{.imm = 128, .form = LDIMM::Form::Bytes2}, "04 00"},
        {{.file = 5, .waitClass = 6, .attributes = {1}, .form = LDIMM::Form::Bytes10}, "04 80 03 00 00 00 00 00 00 00"},
    };
    // Takes each case by value, since the table is const and the size is filled in per case.
    for (auto [instruction, bytes] : cases) {
        instruction.size = kSize16;
        EXPECT_EQ(encoded(instruction), bytes);
    }
    EXPECT_EQ(encoded(LDIMM{.size = kSize64}), "none");
    // The four 16-bit groups of the mask hold 12, 6, 7 and 7 set bits, 32 together, so the
    // scattered field has room for a whole immediate.
    EXPECT_EQ(static_cast<uint64_t>(LDIMM::kImmediate.mask()), 0x0FFF0C1E'FE007F00u);
}

TEST(Instructions, OthersHaveTheirKnownEncodings) {
    const COPY copy{.src = 5, .srcKind = 1, .srcSize = 1, .dst = 4, .dstFile = 2, .dstSize = 1};
    COPY waitingCopy = copy;
    // Mask 5 alone moves the same copy from four bytes to ten, because the short form takes no two
    // wait bits except the pair 3.
    waitingCopy.waitMask = 5;
    LoadShader shader{.fetch = {.address = 0x1234567880}}, spilling;
    spilling.setAllocation(ShaderAllocation::fromBytes(1088, 208));
    // In the B and BL cases the low 48 bits of the target fill bytes 3 to 8, counted from 0, with
    // bit 0 set: 0x9A0 gives A1 09, and the sign bits above bit 47 are dropped. Bit 0 of a target
    // must therefore be clear, and 0x9A1 leaves zeros after the opcode. The LoadShader texts are
    // cut at three characters per byte, which skips the eight-byte SpecLM at the start of the
    // slot.
    const std::pair<std::string, const char*> cases[] = {
        {encoded(ZQVUvraInstruction_NOP_0{.waitMask = 1}), "06 04"},
        {encoded(ZQVUvraInstruction_NOP_0{.attributes = {1}}), "26 00"},
        {encoded(ZQVUvraInstruction_NOP_0{.mode = 1, .waitMask = 1}), "06 00"},
        {encoded(ZQVUvraInstruction_B_0{0x9A0}), "0F 00 54 A1 09 00 00 00 00 00"},
        {encoded(ZQVUvraInstruction_BL_0{0xFFFF'8000'0000'09A0}), "8F 00 54 A1 09 00 00 00 80 00"},
        {encoded(ZQVUvraInstruction_BL_0{0x9A1}), "8F 00 00 00 00 00 00 00 00 00"},
        {encoded(ZQVUvraInstruction_CNDCALL_0::afterLoad(0)), "0F 12 54 00 4C 00"},
        {encoded(ZQVUvraInstruction_CNDCALL_0{.file = 3, .flagE = true}), "0F 02 00 00 00 00"},
        {encoded(ZQVUvraInstruction_SETPROFILECTL_0{}), "F7 03 2A 01"},
        {encoded(ZQVUvraInstruction_SETPROFILECTL_0{.mode = 3, .suppress = true}), "F7 03 00 00"},
        {encoded(ZQVUvraInstruction_RLD_1{.file = 3}), "04 80 01 00 00 00 00 00"},
        {encoded(MemoryLoadInstruction{.baseSize = kSize32, .waitClass = 1}),
         "67 20 00 00 00 00 00 00 00 00 00 00 06 00"},
        {encoded(MemoryLoadInstruction{.space = MemoryLoadInstruction::Space::ShaderConstants,
                                       .baseSize = kSize32,
                                       .waitClass = 3,
                                       .lastUseOfBase = true}),
         "5F 82 00 00 00 00 00 00 00 00 00 00 26 00"},
        {encoded(SpecLM{}), "77 00 2A 41 00 00 00 00"},
        {encoded(SpecLM{.imageBlock = {1, 10}}), "77 00 00 00 00 00 00 00"},
        {encoded(SpecLM{}.setLocalMemory(0x4001).setImageBlock(1, 4, 24, 32)), "77 00 AA 42 CB 01 01 00"},
        {encoded(SpecLM{}.setLocalMemory(0x10000)), "77 00 2A 41 80 00 00 00"},
        {encoded(copy), "23 85 01 08"},
        {encoded(waitingCopy), "23 84 07 00 8A A0 00 00 00 00"},
        {encoded(COPY{.src = 0x85, .dst = 0x52B4, .dstFile = 4, .dstWaitClass = 2}), "AB 05 47 00 2A 11 08 08 08 10"},
        {encoded(COPY{.dst = 512}), "none"},
        {encoded(TrailerInstruction{0x2AB}), "07 02 54 AB 02 00"},
        {encoded(kCoreEntryAddressInstruction), "9F 11 54 00 02 00 08 A8 10 05"},
        {encoded(kAfterCallInstruction), "0F 06 54 02 00 00"},
        {encoded(shader).substr(3 * SpecLM::kSize), "77 01 2A F1 AC 68 24 00 06 00 F7 00 2A 00 00 00 00 00 00 00"},
        {encoded(spilling).substr(3 * (LoadShader::kSlotSize - LoadShader::kInstructionSize)),
         "F7 00 2A 00 0D 40 04 40 04 D0"},
    };
    for (const auto& [actual, expected] : cases) {
        EXPECT_EQ(actual, expected);
    }
}

/// The record is written in the form that the caller expects, and reads back; or, with no form, not at all.
template <class Record>
void expectRoundTrip(Record record, std::optional<typename Record::Form> form) {
    // Zeroed so that a refusal can also prove that emit wrote nothing before it returned null.
    std::array<uint8_t, Record::kMaxSize> bytes{};
    const uint8_t* end = record.emit(bytes.data());
    if (!form) {
        EXPECT_EQ(end, nullptr);
        EXPECT_EQ(bytes, decltype(bytes){});
        return;
    }
    // Set only after emit, which thus had to pick the form itself. From here on the record carries
    // the expected form, for the length and the decoded copy to be compared with.
    record.form = *form;
    ASSERT_EQ(end, bytes.data() + record.encodedSize());
    EXPECT_EQ(Record::decode(bytes.data(), record.encodedSize()), record);
}

// The expected form is worked out here from the operands, apart from emit, so a changed limit must
// be changed in both places. Generator and seed are fixed and braced lists evaluate their draws
// from left to right, so each run sees the same records. Adding or moving a draw changes those
// that follow.
TEST(Instructions, RandomRecordsReadBackFromTheShortestFormThatHoldsThem) {
    std::mt19937 random(7);
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    // Gives zero at least three times in four; otherwise plain records, which the short forms
    // require, would be scarce.
    const auto rarely = [&](uint32_t limit) { return below(4) == 0 ? below(limit) : 0; };
    for (int i = 0; i < 5000; ++i) {
        // Drawing the bit length first, from 0 to 17, keeps small numbers frequent; the largest
        // possible is 131071.
        const uint32_t file = 2 + below(4), number = below(1u << below(18)), size = 1 + below(2), waitMask = rarely(64);
        const uint32_t waitClass = file >= 4 && below(2) ? below(6) : 8;
        const InstructionAttributes attributes{rarely(4), rarely(3), rarely(3)};
        const bool plain = attributes == InstructionAttributes{};
        // The widths belong to files 2 to 5 in turn, so 256 is refused in file 2 but held in file
        // 3. An attribute of 3, which the first draw can give, makes the record invalid.
        const bool holds = attributes.valid() && number >> std::array{8, 9, 17, 13}[file - 2] == 0;

        // Varies the bit length of the immediate. The shift stays below 32, where it would be
        // undefined.
        const uint32_t imm = static_cast<uint32_t>(random()) >> below(32);
        // The two-byte form has no place for odd registers, so register 1 needs eight bytes even
        // with an immediate of 0.
        const bool tiny = imm < 128 && number <= 30 && number % 2 == 0 && plain && waitMask == 0;
        const auto immediateForm = file != 2 ? LDIMM::Form::Bytes10 : tiny ? LDIMM::Form::Bytes2 : LDIMM::Form::Bytes8;
        expectRoundTrip(
            LDIMM{imm, number, file, size, false, waitClass, file == 5 && below(2), false, attributes, waitMask},
            holds ? std::optional(immediateForm) : std::nullopt);

        const uint32_t kind = 1 + below(3);
        const COPY copy{.src = below(kind == 3 ? 512 : 256),
                        .srcKind = kind,
                        .srcSize = size,
                        .srcFlagA = kind == 2 && below(2),
                        .srcFlagB = kind == 2 && below(2),
                        .dst = number,
                        .dstFile = file,
                        .dstSize = size,
                        .dstFlag = file == 2 && below(2),
                        .dstWaitClass = waitClass,
                        .attributes = attributes,
                        .waitMask = waitMask};
        // File 4 ignores bit 15 of the number here, so 0x8005 counts as 5 and can still be short.
        // Wait masks 3 and 4 pass, 5 and 7 do not.
        const bool isShort = plain && (number & (file == 4 ? 0x7FFF : ~0u)) < 128 && (file < 4 || waitClass == 0) &&
                             (std::popcount(waitMask) <= 1 || waitMask == 3);
        // File 4 holds 17 bits for an immediate load but a copy stops at 16, so 0x10000 is
        // accepted above and refused here.
        expectRoundTrip(copy, holds && number < 0x10000
                                  ? std::optional(isShort ? COPY::Form::Bytes4 : COPY::Form::Bytes10)
                                  : std::nullopt);
    }
}

// Starting from all ones shows which bits the patch owns. The words from byte 20 on become 0x7FFF,
// 0x400D and 0xFC04. 1088 bytes are 272 words, 0x110, placed from bit 10 of the second word: 0x110
// << 10 is 0x44000, which splits into 0x4000 and 0x0004. 208 bytes are 52 words, stored as 26
// pairs from bit 15 of the first word, which gives 0 there and 0xD in the second.
TEST(Instructions, AllocationPatchChangesOnlyItsThreeWords) {
    uint8_t slot[LoadShader::kSlotSize];
    std::memset(slot, 0xFF, sizeof slot);
    LoadShader::patchAllocation(slot, ShaderAllocation::fromBytes(1088, 208));
    EXPECT_EQ(hexBytes(std::span(slot).subspan(18)), "FF FF FF 7F 0D 40 04 FC FF FF");
}

// Bytes round up to four-byte words, so 1 byte takes 1 word. At 256 KiB - 3 the rounding reaches
// 65536 and is cut to 0xFFFF. UINT32_MAX guards the rounding itself: adding 3 first would wrap to
// a tiny allocation. iprWords stops at the even 4094 because it is stored in pairs.
TEST(Instructions, AnAllocationThatNoFieldHoldsIsTheLargest) {
    constexpr uint32_t kStack = 256 * KiB;
    const std::pair<uint32_t, uint32_t> words[] = {
        {0, 0}, {1, 1}, {kStack - 4, 0xFFFF}, {kStack - 3, 0xFFFF}, {kStack, 0xFFFF}, {UINT32_MAX, 0xFFFF}};
    for (const auto& [bytes, expected] : words) {
        EXPECT_EQ(ShaderAllocation::fromBytes(bytes, 0).spillWords, expected) << bytes;
    }
    EXPECT_EQ(ShaderAllocation::fromBytes(0, 16376).iprWords, 4094u);
    EXPECT_EQ(ShaderAllocation::fromBytes(0, 16384).iprWords, 4094u);
}

#ifdef NYXEL_SANITIZED
// Seven bits at 8 and four at 33 make 11 bits, so 0x7FF is the largest value that fits. low()
// drops the excess, leaving 1 of 0x801, while replace() ends the process. The pattern demands the
// name of this test file, so the message must report the caller's place.
TEST(InstructionsDeathTest, NameThePlaceOfAnOperandThatDoesNotFit) {
    constexpr OperandField kScattered{{8, 7}, {33, 4}};
    EXPECT_EQ(kScattered.get(kScattered(0x7FF)), 0x7FFu);
    EXPECT_EQ(kScattered.get(kScattered.low(0x801)), 1u);
    EXPECT_DEATH(kScattered.replace(0, 0x800), "instructions_test.cpp:.*: 0x800 does not fit 11 bits");
}
#endif

TEST(IndirectPrologue, LoadsItsBuffersAndKeepsAFixedSize) {
    using Common = IndirectExecutionCommonGen4;
    uint8_t bytes[200];
    const auto emit = [&](Common::ABI abi, const ABIBufferAddresses& addresses, const SpecLM* spec, uint64_t next) {
        return Common::emitABIStateLoadProgram(abi, bytes, addresses, spec, next) - bytes;
    };
    const SpecLM spec;
    // With nothing to load, the call variant still has 18 bytes of setup, the six-byte CNDCALL,
    // the six-byte instruction after the call and four two-byte no-ops.
    EXPECT_EQ(emit(Common::ABI::WithCall, {}, nullptr, kNoContinuation), 38);
    EXPECT_EQ(
        hexBytes({bytes, 38}),
        "AC 83 11 07 00 00 00 00 BC 00 B4 84 01 07 00 00 00 00 0F 12 54 14 4C 00 0F 06 54 02 00 00 06 00 06 00 06 00 "
        "06 00");
    EXPECT_EQ(emit(Common::ABI::WithCall, {0x1'00001000, 0, 0x2000, 0x3000}, &spec, kNoContinuation), 106);
    EXPECT_TRUE(test::traceStateLoad({bytes, 106}).localMemory);

    // The reported length is 0 although four bytes are written: the closing instruction lies past
    // the returned end, so a buffer needs room for it.
    EXPECT_EQ(emit(Common::ABI::Plain, {}, nullptr, kNoContinuation), 0);
    EXPECT_EQ(hexBytes({bytes, 4}), "8F 02 54 00");

    // The first address exceeds 32 bits and all six differ, so a lost upper half or two swapped
    // buffers would show. The keys do not follow the order of the addresses: the first goes to 6,
    // the second to 2.
    emit(Common::ABI::Plain, {0x100'00000001, 2, 3, 4, 5, 6}, nullptr, 0x4000);
    const test::StateLoadTrace trace = test::traceStateLoad(bytes);
    const std::map<uint32_t, uint64_t> expected{{6, 0x100'00000001}, {2, 2}, {8, 3}, {4, 4}, {12, 5}, {14, 6}};
    EXPECT_EQ(trace.abiBuffers, expected);
    EXPECT_EQ(trace.branchTarget, 0x4000u);
}

class GlobalProfileProgram : public testing::Test {
protected:
    GlobalProfileProgram() { emitNops(program_, sizeof program_); }

    static USCProfileControlGen1 reading(const KernelProfileControl& record) {
        USCProfileControlGen1 control(2, 3);
        control.initializeWithKernelState(record);
        return control;
    }
    // A block has 16 entries of 16 bytes, so program_ is two blocks long.
    std::string entry(size_t block, size_t index) const { return hexBytes({program_ + 256 * block + 16 * index, 16}); }

    alignas(16) uint8_t program_[512];
};

// Branches count from their own address: entry 0 reaches entry 3 of its block with 0x30, entry 2
// with 0x10. No-ops fill each entry to 16 bytes. The loop reads the operand word that follows F7
// 03 in entry 3.
TEST_F(GlobalProfileProgram, EveryCoreBranchesToTheKernelsSetting) {
    const uint16_t words[] = {0x12A, 0x02A, 0x0AA, 0x1AA};
    for (uint16_t mode = 0; mode < 4; ++mode) {
        reading({.settings = mode}).emitGlobalConfigurationInit(false, program_);
        EXPECT_EQ(loadUnaligned<uint16_t>(program_ + 256 + 3 * 16 + 2), words[mode]);
    }
    reading({.branchMasks = {1}, .settings = 0b1110}).emitGlobalConfigurationInit(true, program_);
    EXPECT_EQ(entry(0, 0), "0F 00 54 30 00 00 00 00 00 00 06 00 06 00 06 00");
    EXPECT_EQ(entry(1, 2), "0F 00 54 10 00 00 00 00 00 00 06 00 06 00 06 00");
    EXPECT_EQ(entry(1, 3), "F7 03 AA 04 8F 02 54 01 06 00 06 00 06 00 06 00");
    EXPECT_EQ(entry(1, 4), entry(1, 3));
}

// The 0xEE fill exposes a write outside the update. branchMasks is indexed by block and its bits
// by entry, so 0b100 in the second element means entry 2 of block 1.
TEST_F(GlobalProfileProgram, UpdatesRewriteWholeEntriesAndNoOthers) {
    std::memset(program_, 0xEE, sizeof program_);
    const std::string untouched = entry(0, 0);
    reading({.branchMasks = {0, 0b100}, .settings = 0x0A05}).emitGlobalConfigurationUpdate(false, program_);
    EXPECT_EQ(entry(1, 2), untouched);
    EXPECT_EQ(entry(1, 3), "F7 03 2A 02 8F 02 54 01 06 00 06 00 06 00 06 00");
    EXPECT_EQ(entry(1, 4), untouched);

    // With the masks valid, both bytes of the settings count: 0x05 has mode 1 in its low two bits,
    // seen as 2A in entry 3, and 0x0A has mode 2, seen as AA in entry 4. The selected entry 2
    // therefore branches 0x20 ahead, to entry 4.
    const USCProfileControlGen1 split = reading({.branchMasks = {0, 0b100}, .branchMasksValid = 1, .settings = 0x0A05});
    split.emitGlobalConfigurationUpdate(false, program_);
    EXPECT_EQ(entry(0, 2), untouched);
    EXPECT_EQ(entry(1, 2), "0F 00 54 20 00 00 00 00 00 00 06 00 06 00 06 00");
    EXPECT_EQ(entry(0, 4), "F7 03 AA 04 8F 02 54 01 06 00 06 00 06 00 06 00");

    // The same masks with a last argument of true send the branch back to entry 3, 0x10 ahead.
    split.atomicWriteBranchBlocks(split.masks(), program_, true);
    EXPECT_EQ(entry(1, 2), "0F 00 54 10 00 00 00 00 00 00 06 00 06 00 06 00");
}

}  // namespace
}  // namespace ZQV
