/*
 * Translates between records of operands and the machine bits of the instructions that load
 * immediates, copy registers, read special registers and load from memory. Encoding starts from
 * the fixed bits of a pattern and ORs each operand in through an OperandField. Decoding first
 * matches the pattern, then reads the operands back, mostly through the same fields, so moving a
 * field changes both directions at once. LDIMM and COPY have several encodings, and their
 * `Shortest` form relies on decoding being the exact inverse of encoding: a form is accepted only
 * if its decoded result equals the record. With an explicit form, operands that cannot be encoded
 * are not reported.
 */
#include "hardware/isa/zqvs_move_instructions.h"

#include <algorithm>
#include <bit>

namespace ZQV {
namespace {

using LDIMM = ZQVUvraInstruction_LDIMM;
using COPY = ZQVUvraInstruction_COPY;
using RLD = ZQVUvraInstruction_RLD_1;

/// Identifies one of an instruction's encodings by the bits that are the same for all operands.
struct Pattern {
    InstructionBits mask;
    InstructionBits bits;
    size_t size;

    // The length is tested first, so that a truncated instruction at the end of a buffer is never
    // read past its end.
    bool matches(const uint8_t* bytes, size_t available) const {
        return available >= size && (loadInstruction(bytes, size) & mask) == bits;
    }
};

constexpr OperandField kWideDestination{3, 1};
// Wait classes 0 to 2 are at bits 45 to 47, and classes 3 to 5 at bits 61 to 63. A mask of
// 0b001001, for classes 0 and 3, thus sets bits 45 and 61.
constexpr OperandField kSplitWaitMask{{45, 3}, {61, 3}};

constexpr bool isHalfOrWord(uint32_t size) {
    return size == kSize16 || size == kSize32;
}
constexpr uint32_t sizeOfWideBit(uint32_t wide) {
    return wide ? kSize32 : kSize16;
}
constexpr bool fileHasWaitClass(uint32_t file) {
    return file == kConstantProgramFile || file == kAuxiliaryFile;
}
// For files without a wait class, the only accepted value is kNoWaitClass. The decoders return
// that same value for them, which keeps records comparable after a round trip.
constexpr bool isValidDestination(uint32_t file, uint32_t size, uint32_t waitClass) {
    const bool waits = fileHasWaitClass(file) ? isWaitClassOrNone(waitClass) : waitClass == kNoWaitClass;
    return file >= kGeneralFile && file <= kAuxiliaryFile && isHalfOrWord(size) && waits;
}

/// The bits that the number of a register in `file` can have.
constexpr uint32_t numberMask(uint32_t file) {
    // The widths are 9 bits for uniform, 17 for constant-program, 13 for auxiliary and 8 for
    // general registers. Encoders mask with these so that a large number cannot spill into bits
    // that mean something else for that file.
    switch (file) {
        case kUniformFile: return 0x1FF;
        case kConstantProgramFile: return 0x1FFFF;
        case kAuxiliaryFile: return 0x1FFF;
        default: return 0xFF;
    }
}

/// The bits of an instruction that give an operand's register file. `constantProgram` is 1 for kConstantProgramFile.
/// Some instructions then use the bits of `notGeneral` and `auxiliary` for the register's number.
struct FileMarks {
    OperandField constantProgram;
    OperandField notGeneral;
    OperandField auxiliary;

    // A general register sets none of the marks, so an encoding without any marks reads back as
    // kGeneralFile.
    constexpr InstructionBits operator()(uint32_t file) const {
        return constantProgram(file == kConstantProgramFile) |
               notGeneral(file == kUniformFile || file == kAuxiliaryFile) | auxiliary(file == kAuxiliaryFile);
    }
    constexpr uint32_t get(InstructionBits bits) const {
        // This mark must be tested first: when it is set, the other two positions may hold bits of
        // the register's number.
        if (constantProgram.get(bits)) {
            return kConstantProgramFile;
        }
        // The auxiliary bit is ignored for a general register, because LDIMM and COPY keep a flag
        // of general destinations in the same place.
        if (!notGeneral.get(bits)) {
            return kGeneralFile;
        }
        return auxiliary.get(bits) ? kAuxiliaryFile : kUniformFile;
    }
    constexpr InstructionBits mask() const { return constantProgram.mask() | notGeneral.mask() | auxiliary.mask(); }
};

/// Encodes the instruction in the first of `forms` that can hold all of its operands. Returns null if none can.
template <typename Record>
uint8_t* emitShortest(Record record, uint8_t* out, std::initializer_list<typename Record::Form> forms) {
    // Decoders return only six mask bits, so any higher bit would make every comparison below
    // fail.
    record.waitMask &= kWaitMaskBits;
    for (const auto form : forms) {
        record.form = form;
        uint8_t scratch[Record::kMaxSize];
        uint8_t* end = record.emit(scratch);
        // An operand that was cut or left out makes the decoded record differ. For example, an
        // LDIMM of 200 into general register 4 is too large for the 2-byte form, which then
        // decodes with an immediate of 0, so the 8-byte form is tried next. The comparison
        // includes `form`, which is why it is set above.
        if (Record::decode(scratch, record.encodedSize()) == record) {
            return std::copy(scratch, end, out);
        }
    }
    return nullptr;
}

namespace ldimm {

// Indexed by LDIMM::Form. Bit 15 separates the short form from the long ones, and bits 16 and 17
// separate the 8-byte form (2) from the 10-byte form (3). RLD has the same low bits with the value
// 1 there.
constexpr Pattern kForms[] = {{0x8007, 0x0004, 2}, {0x38007, 0x28004, 8}, {0x38007, 0x38004, 10}};
constexpr OperandField kShortRegister{4, 4};
constexpr OperandField kShortImmediate{8, 7};
// The runs hold 17 number bits, enough for the constant-program file. Number bits 15 and 16 are at
// bits 70 and 21, which are the not-general and auxiliary marks of `kFile`, and bit 21 is also
// `kFlagA`. Number bit 13 shares bit 74 with `kFlagB`. Which meaning applies depends on the file.
constexpr OperandField kRegister{{18, 1}, {4, 4}, {22, 2}, {19, 1}, {20, 1}, {65, 4}, {74, 2}, {70, 1}, {21, 1}};
constexpr FileMarks kFile{{69, 1}, {70, 1}, {21, 1}};
constexpr OperandField kFlagA{21, 1};
constexpr OperandField kFlagB{74, 1};
constexpr OperandField kFlagC{32, 1};
constexpr OperandField kAttributes{37, 5};
constexpr OperandField kWaitClass{77, 3};

// `anyFile` is true only for the 10-byte form, since the file marks other than bit 21 lie beyond
// the first 8 bytes.
bool hasCodes(const LDIMM& in, bool anyFile) {
    return isValidDestination(in.file, in.size, in.waitClass) && (anyFile || in.file == kGeneralFile) &&
           (!in.flagB || in.file == kAuxiliaryFile) && in.attributes.valid();
}

// Only the operands without a field here are required to have their default values. Loading 5 into
// general register 6 as 32 bits gives 0x053C: 0x4 for the opcode, 0x8 for the size, 6 / 2 = 3 at
// bit 4 and 5 at bit 8.
InstructionBits encodeShort(const LDIMM& in) {
    const bool fits = hasCodes(in, false) && in.imm < 128 && in.reg % 2 == 0 && in.reg <= 30 && !in.flagA &&
                      !in.flagC && in.attributes.code() == 0 && (in.waitMask & kWaitMaskBits) == 0;
    if (!fits) {
        // The bare pattern is itself an instruction: it decodes as a 16-bit load of 0 into
        // register 0.
        return kForms[0].bits;
    }
    return kForms[0].bits | kWideDestination(in.size == kSize32) | kShortRegister(in.reg / 2) | kShortImmediate(in.imm);
}

InstructionBits encodeLong(const LDIMM& in, bool anyFile) {
    const InstructionBits bits =
        kForms[anyFile ? 2 : 1].bits | kWideDestination(in.size == kSize32) | LDIMM::kImmediate(in.imm) |
        kRegister(in.reg & numberMask(anyFile ? in.file : kGeneralFile)) | kFlagA(in.flagA && in.file == kGeneralFile) |
        kFlagC(in.flagC) | kSplitWaitMask(in.waitMask) | kFlagB(in.flagB && in.file == kAuxiliaryFile);
    if (!hasCodes(in, anyFile)) {
        // Number bits 15 and 16 of a constant-program register may have landed on the file marks.
        // Clearing these makes the result read as a general register, so that it cannot compare
        // equal to a record with another file.
        return anyFile ? bits & ~kFile.mask() : bits;
    }
    return bits | kAttributes(in.attributes.code()) | kFile(in.file) |
           kWaitClass(fileHasWaitClass(in.file) ? encodeWaitClass(in.waitClass) : 0);
}

// Bits 64 and up are zero after an 8-byte load, so the file of that form comes out as kGeneralFile
// without a special case.
LDIMM decodeLong(InstructionBits bits, LDIMM::Form form) {
    const uint32_t file = kFile.get(bits);
    const uint32_t numberBits = numberMask(file);
    return {.imm = LDIMM::kImmediate.get(bits),
            .reg = kRegister.get(bits) & numberBits,
            .file = file,
            .size = sizeOfWideBit(kWideDestination.get(bits)),
            .flagA = file == kGeneralFile && kFlagA.get(bits),
            .waitClass = fileHasWaitClass(file) ? decodeWaitClass(kWaitClass.get(bits)) : kNoWaitClass,
            .flagB = file == kAuxiliaryFile && kFlagB.get(bits),
            .flagC = kFlagC.get(bits) != 0,
            .attributes = InstructionAttributes::fromCode(kAttributes.get(bits)),
            .waitMask = kSplitWaitMask.get(bits),
            .form = form};
}

}  // namespace ldimm

namespace copy {

/// Where the operands are in one of the encodings of COPY.
struct Layout {
    Pattern pattern;
    OperandField sourceLow;
    OperandField sourceTop;
    OperandField notGeneralSource;
    OperandField destination;
    FileMarks file;
};

constexpr Layout kShort{{0x70007, 0x10003, 4},      {8, 7}, {28, 1}, {27, 1}, {{24, 1}, {4, 4}, {22, 2}},
                        {{25, 1}, {26, 1}, {21, 1}}};
constexpr Layout kLong{{0x200070007, 0x200070003, 10},
                       {{35, 1}, {9, 6}},
                       {40, 1},
                       {39, 1},
                       {{34, 1}, {4, 4}, {22, 2}, {44, 1}, {50, 4}, {67, 2}, {76, 1}},
                       {{37, 1}, {38, 1}, {21, 1}}};
// This bit and the next have two meanings. For a general source they are its flags; otherwise they
// tell an immediate from a uniform register and hold bit 7 of the source.
constexpr OperandField kImmediateOrFlagA{15, 1};
constexpr OperandField kBit7OrFlagB{19, 1};
constexpr OperandField kDestinationFlag{21, 1};
// In the constant-program file, this bit of the destination number goes into the not-general mark,
// which that file does not need.
constexpr unsigned kHighestDestinationBit = 15;

constexpr OperandField kWaitMaskCode{29, 3};
// Three bits cannot hold every mask of six classes. Codes 1 to 6 each wait for one class, and code
// 7 waits for classes 0 and 1. Any other combination, such as mask 5, needs the 10-byte encoding.
constexpr std::array<uint32_t, 8> kShortWaitMasks{0, 1, 2, 4, 8, 16, 32, 3};

// From here on, the fields exist only in the 10-byte encoding. Bit 8 is free for the source size
// there because the source number starts elsewhere; in the 4-byte encoding it is the number's
// lowest bit.
constexpr OperandField kWideSource{8, 1};
constexpr OperandField kLongFlag{48, 1};
constexpr OperandField kWaitClass{58, 3};
constexpr OperandField kAttributes{69, 5};

// The conditions that both encodings share. `srcWaitClass` and `reserved` have no bits in either,
// so only their default values are accepted. Register numbers are not checked here.
bool meetsConditions(const COPY& in) {
    const bool source = in.srcKind == kGeneralFile ||
                        (!in.srcFlagA && !in.srcFlagB &&
                         (in.srcKind == kUniformFile || (in.srcKind == COPY::kImmediateSource && in.src < 256)));
    return source && in.srcWaitClass == kNoWaitClass && isValidDestination(in.dstFile, in.dstSize, in.dstWaitClass) &&
           (!in.dstFlag || in.dstFile == kGeneralFile) && in.reserved == 0;
}

/// Drops the upper bits of register numbers and immediates that are too large. To find out whether bits were dropped,
/// decode the result and compare.
InstructionBits encodeOperands(const Layout& layout, const COPY& in) {
    InstructionBits bits = layout.pattern.bits | layout.sourceLow.low(in.src) |
                           kWideDestination(in.dstSize == kSize32) |
                           layout.destination.low(in.dst & numberMask(in.dstFile)) | layout.file(in.dstFile) |
                           kDestinationFlag(in.dstFlag);
    // Destination 0x8003 puts 3 into the destination field and 1 into the mark. Bit 16 of a number
    // has no place in a COPY and is dropped.
    if (in.dstFile == kConstantProgramFile) {
        bits |= layout.file.notGeneral.low(in.dst >> kHighestDestinationBit);
    }
    if (in.srcKind == kGeneralFile) {
        return bits | kImmediateOrFlagA(in.srcFlagA) | kBit7OrFlagB(in.srcFlagB) | layout.sourceTop.low(in.src >> 7);
    }
    // A source that is not general has nine bits: seven in `sourceLow`, then bit 7, then bit 8 in
    // `sourceTop`. Uniform register 300 is split into 44, 0 and 1. A general source has only
    // eight, so its `sourceTop` is bit 7.
    return bits | layout.notGeneralSource(1) | kImmediateOrFlagA(in.srcKind == COPY::kImmediateSource) |
           kBit7OrFlagB.low(in.src >> 7) | layout.sourceTop.low(in.src >> 8);
}

COPY decodeOperands(const Layout& layout, InstructionBits bits) {
    COPY out{.src = layout.sourceLow.get(bits), .dstFile = layout.file.get(bits)};
    if (layout.notGeneralSource.get(bits)) {
        out.srcKind = kImmediateOrFlagA.get(bits) ? COPY::kImmediateSource : uint32_t{kUniformFile};
        out.src |= kBit7OrFlagB.get(bits) << 7 | layout.sourceTop.get(bits) << 8;
    } else {
        out.srcFlagA = kImmediateOrFlagA.get(bits);
        out.srcFlagB = kBit7OrFlagB.get(bits);
        out.src |= layout.sourceTop.get(bits) << 7;
    }
    // The file must be known by now, since it decides how many bits of the number count.
    out.dst = layout.destination.get(bits) & numberMask(out.dstFile);
    if (out.dstFile == kConstantProgramFile) {
        out.dst |= layout.file.notGeneral.get(bits) << kHighestDestinationBit;
    }
    out.dstSize = sizeOfWideBit(kWideDestination.get(bits));
    out.dstFlag = out.dstFile == kGeneralFile && kDestinationFlag.get(bits);
    return out;
}

}  // namespace copy

namespace rld {

// Bits 15 to 17 hold 3 here, which keeps this pattern apart from all encodings of LDIMM.
constexpr Pattern kPattern{0x38007, 0x18004, RLD::kSize};
constexpr OperandField kRegister{{18, 1}, {4, 4}, {22, 2}, {60, 1}};
constexpr OperandField kWaitClass{29, 3};
constexpr OperandField kFlagK{32, 1};
constexpr OperandField kFlagJ{53, 1};
// Assumed: the places of the fields from here on.
constexpr OperandField kSource{{8, 7}, {19, 1}};
constexpr OperandField kWideSource{20, 1};
constexpr OperandField kSourceFile{24, 3};
constexpr OperandField kCount{33, 3};
constexpr OperandField kAttributes{37, 5};

}  // namespace rld

namespace load {

constexpr Pattern kFromMemory{0xFFF, 0x067, MemoryLoadInstruction::kSize};
constexpr Pattern kFromConstants{0xFFF, 0x25F, MemoryLoadInstruction::kSize};
// Here the wait class is one bit out of six rather than a code: classes 0 to 3 at bits 12 to 15,
// classes 4 and 5 at bits 36 and 37. No bit means no class.
constexpr OperandField kWaitClassOneHot{{12, 4}, {36, 2}};
// Bits that are set in each encoded load, in the last two of its 14 bytes. `kLastUse` is in the
// same two bytes.
constexpr InstructionBits kLastWord = InstructionBits{0x0006} << 96;
// Assumed: the places of the fields from here on.
constexpr OperandField kRegister{16, 8};
constexpr OperandField kBase{24, 8};
constexpr OperandField kWriteMask{32, 4};
constexpr OperandField kDoubleBase{38, 1};
constexpr OperandField kOffset{64, 32};
constexpr OperandField kLastUse{101, 1};

}  // namespace load
}  // namespace

uint8_t* LDIMM::emit(uint8_t* out) const {
    switch (form) {
        case Form::Bytes2: return storeInstruction(out, ldimm::encodeShort(*this), encodedSize());
        case Form::Bytes8:
        case Form::Bytes10:
            return storeInstruction(out, ldimm::encodeLong(*this, form == Form::Bytes10), encodedSize());
        // `Shortest` ends up here and is the only choice that can return null. The fixed forms
        // above always write and return the end.
        default: return emitShortest(*this, out, {Form::Bytes2, Form::Bytes8, Form::Bytes10});
    }
}

size_t LDIMM::encodedSize() const {
    // `Shortest` is the largest enumerator, so it is clamped to 10 bytes. For such a record this
    // is an upper bound; the pointer that `emit` returns gives the real size.
    return ldimm::kForms[static_cast<uint32_t>(std::min(form, Form::Bytes10))].size;
}

std::optional<LDIMM> LDIMM::decode(const uint8_t* bytes, size_t available) {
    // The order of these tests does not matter, because no bytes can match two of the patterns.
    if (ldimm::kForms[1].matches(bytes, available)) {
        return ZQVUvraInstruction_LDIMM_1(bytes);
    }
    if (ldimm::kForms[2].matches(bytes, available)) {
        return ZQVUvraInstruction_LDIMM_2(bytes);
    }
    if (!ldimm::kForms[0].matches(bytes, available)) {
        return std::nullopt;
    }
    const InstructionBits bits = loadInstruction(bytes, ldimm::kForms[0].size);
    return LDIMM{.imm = ldimm::kShortImmediate.get(bits),
                 .reg = 2 * ldimm::kShortRegister.get(bits),
                 .size = sizeOfWideBit(kWideDestination.get(bits)),
                 .form = Form::Bytes2};
}

// Reads 8 bytes without checking the pattern, so the caller must already have matched it, as
// LDIMM::decode() does. The same holds for the 10-byte variant below.
LDIMM ZQVUvraInstruction_LDIMM_1(const uint8_t* bytes) {
    return ldimm::decodeLong(loadInstruction(bytes, ldimm::kForms[1].size), LDIMM::Form::Bytes8);
}

LDIMM ZQVUvraInstruction_LDIMM_2(const uint8_t* bytes) {
    return ldimm::decodeLong(loadInstruction(bytes, ldimm::kForms[2].size), LDIMM::Form::Bytes10);
}

InstructionBits ZQVUvraInstruction_COPY_0(const COPY& in) {
    using namespace copy;
    const auto maskCode = std::ranges::find(kShortWaitMasks, in.waitMask & kWaitMaskBits);
    // The 4-byte encoding holds destination bits 0 to 6 and, for the constant-program file only,
    // bit 15 in the not-general mark.
    const uint32_t numberBits = in.dstFile == kConstantProgramFile ? 0x807F : 0x7F;
    // A wait class other than 0 has no field here, and decoding gives 0 for the files that have
    // one. `srcSize` is not tested: if it differs from `dstSize`, only the comparison in
    // emitShortest() notices and moves on to 10 bytes.
    const bool fits = meetsConditions(in) && (in.dst & ~numberBits) == 0 && !in.longFlag &&
                      (!fileHasWaitClass(in.dstFile) || in.dstWaitClass == 0) &&
                      in.attributes == InstructionAttributes{} && maskCode != kShortWaitMasks.end();
    if (!fits) {
        return kShort.pattern.bits;
    }
    // The position in the table is the code, so decoding is a plain lookup.
    return encodeOperands(kShort, in) | kWaitMaskCode(static_cast<uint64_t>(maskCode - kShortWaitMasks.begin()));
}

InstructionBits ZQVUvraInstruction_COPY_1(const COPY& in) {
    using namespace copy;
    if (!meetsConditions(in) || !isHalfOrWord(in.srcSize)) {
        return kLong.pattern.bits;
    }
    return encodeOperands(kLong, in) | kWideSource(in.srcSize == kSize32) | kSplitWaitMask(in.waitMask) |
           kLongFlag(in.longFlag) | kAttributes(in.attributes.code()) |
           kWaitClass(fileHasWaitClass(in.dstFile) ? encodeWaitClass(in.dstWaitClass) : 0);
}

uint8_t* COPY::emit(uint8_t* out) const {
    switch (form) {
        case Form::Bytes4: return storeInstruction(out, ZQVUvraInstruction_COPY_0(*this), encodedSize());
        case Form::Bytes10: return storeInstruction(out, ZQVUvraInstruction_COPY_1(*this), encodedSize());
        default: return emitShortest(*this, out, {Form::Bytes4, Form::Bytes10});
    }
}

size_t COPY::encodedSize() const {
    // Any form but `Bytes4` counts as 10 bytes, including `Shortest`, for which this is the upper
    // bound.
    return (form == Form::Bytes4 ? copy::kShort : copy::kLong).pattern.size;
}

std::optional<COPY> COPY::decode(const uint8_t* bytes, size_t available) {
    using namespace copy;
    if (kShort.pattern.matches(bytes, available)) {
        const InstructionBits bits = loadInstruction(bytes, kShort.pattern.size);
        COPY out = decodeOperands(kShort, bits);
        // Assumed: the 4-byte encoding has one size for both registers.
        out.srcSize = out.dstSize;
        out.dstWaitClass = fileHasWaitClass(out.dstFile) ? 0 : kNoWaitClass;
        out.waitMask = kShortWaitMasks[kWaitMaskCode.get(bits)];
        out.form = Form::Bytes4;
        return out;
    }
    if (!kLong.pattern.matches(bytes, available)) {
        return std::nullopt;
    }
    const InstructionBits bits = loadInstruction(bytes, kLong.pattern.size);
    COPY out = decodeOperands(kLong, bits);
    out.srcSize = sizeOfWideBit(kWideSource.get(bits));
    out.dstWaitClass = fileHasWaitClass(out.dstFile) ? decodeWaitClass(kWaitClass.get(bits)) : kNoWaitClass;
    out.longFlag = kLongFlag.get(bits);
    out.attributes = InstructionAttributes::fromCode(kAttributes.get(bits));
    out.waitMask = kSplitWaitMask.get(bits);
    out.form = Form::Bytes10;
    return out;
}

uint8_t* RLD::emit(uint8_t* out) const {
    using namespace rld;
    InstructionBits bits = kPattern.bits;
    // This encoding has no fields for `loadKind` and `file`. With other values than these, only
    // the bare pattern is written. Decoding leaves both at their defaults, which pass this test.
    if ((loadKind & 0xF) == 1 && file == kGeneralFile && isHalfOrWord(size)) {
        bits |= kWideDestination(size == kSize32) | kRegister(reg) | kSource(source) | kSourceFile(sourceFile) |
                kWideSource(sourceSize == kSize32) | kCount(count) | kWaitClass(encodeWaitClass(waitClass)) |
                kFlagJ(flagJ) | kFlagK(flagK) | kAttributes(attributes.code()) | kSplitWaitMask(waitMask);
    }
    return storeInstruction(out, bits, kSize);
}

std::optional<RLD> RLD::decode(const uint8_t* bytes, size_t available) {
    using namespace rld;
    if (!kPattern.matches(bytes, available)) {
        return std::nullopt;
    }
    const InstructionBits bits = loadInstruction(bytes, kSize);
    return RLD{.source = kSource.get(bits),
               .count = kCount.get(bits),
               .sourceFile = kSourceFile.get(bits),
               .sourceSize = sizeOfWideBit(kWideSource.get(bits)),
               .reg = kRegister.get(bits),
               .size = sizeOfWideBit(kWideDestination.get(bits)),
               .flagJ = kFlagJ.get(bits) != 0,
               .waitClass = decodeWaitClass(kWaitClass.get(bits)),
               .flagK = kFlagK.get(bits) != 0,
               .attributes = InstructionAttributes::fromCode(kAttributes.get(bits)),
               .waitMask = kSplitWaitMask.get(bits)};
}

uint8_t* MemoryLoadInstruction::emit(uint8_t* out) const {
    using namespace load;
    // Operands are not validated: each must fit its field, and any `baseSize` other than kSize64
    // is encoded as 32 bits.
    const InstructionBits bits = (space == Space::Memory ? kFromMemory : kFromConstants).bits |
                                 kWaitClassOneHot(waitMaskOf(waitClass)) | kRegister(reg) | kBase(base) |
                                 kWriteMask(writeMask) | kDoubleBase(baseSize == kSize64) |
                                 kOffset(static_cast<uint32_t>(offset)) | kLastWord | kLastUse(lastUseOfBase);
    return storeInstruction(out, bits, kSize);
}

std::optional<MemoryLoadInstruction> MemoryLoadInstruction::decode(const uint8_t* bytes, size_t available) {
    using namespace load;
    const bool fromMemory = kFromMemory.matches(bytes, available);
    if (!fromMemory && !kFromConstants.matches(bytes, available)) {
        return std::nullopt;
    }
    const InstructionBits bits = loadInstruction(bytes, kSize);
    // Zero needs its own case below, because counting its trailing zeros would give 32 and not
    // kNoWaitClass. For class 4, bit 36 is set, the field reads 0b010000 and the count is 4.
    const uint32_t oneHot = kWaitClassOneHot.get(bits);
    return MemoryLoadInstruction{.space = fromMemory ? Space::Memory : Space::ShaderConstants,
                                 .reg = kRegister.get(bits),
                                 .base = kBase.get(bits),
                                 .baseSize = kDoubleBase.get(bits) ? kSize64 : kSize32,
                                 .offset = static_cast<int32_t>(kOffset.get(bits)),
                                 .writeMask = kWriteMask.get(bits),
                                 .waitClass = oneHot ? static_cast<uint32_t>(std::countr_zero(oneHot)) : kNoWaitClass,
                                 .lastUseOfBase = kLastUse.get(bits) != 0};
}

}  // namespace ZQV
