#include "hardware/isa/zqvs_flow_instructions.h"

namespace ZQV {
namespace {

namespace nop {
constexpr OperandField kShortOpcode{0, 5};
constexpr OperandField kAttributes{5, 5};
constexpr OperandField kWaitMask{10, 6};
}  // namespace nop

namespace call {
constexpr OperandField kFlagG{11, 1};
constexpr OperandField kRegister{24, 9};
constexpr OperandField kFlagE{32, 1};
constexpr OperandField kCondition{33, 2};
constexpr OperandField kGeneral{35, 1};
constexpr OperandField kFlagF{36, 2};
constexpr OperandField kFlagD{38, 1};
}  // namespace call

}  // namespace

uint8_t* ZQVUvraInstruction_NOP_0::emit(uint8_t* out) const {
    if ((mode & 3) != 0) {
        return kPlain.emit(out);
    }
    return storeInstruction(out, kPlain.bits | nop::kAttributes(attributes.code()) | nop::kWaitMask(waitMask), kSize);
}

std::optional<ZQVUvraInstruction_NOP_0> ZQVUvraInstruction_NOP_0::decode(const uint8_t* bytes, size_t available) {
    if (available < kSize) {
        return std::nullopt;
    }
    const InstructionBits bits = loadInstruction(bytes, kSize);
    if (nop::kShortOpcode.get(bits) != kPlain.bits) {
        return std::nullopt;
    }
    return ZQVUvraInstruction_NOP_0{.attributes = InstructionAttributes::fromCode(nop::kAttributes.get(bits)),
                                    .waitMask = nop::kWaitMask.get(bits)};
}

uint8_t* emitNops(uint8_t* out, size_t size) {
    for (size_t i = 0; i < size / ZQVUvraInstruction_NOP_0::kSize; ++i) {
        out = ZQVUvraInstruction_NOP_0::kPlain.emit(out);
    }
    return out;
}

uint8_t* ZQVUvraInstruction_CNDCALL_0::emit(uint8_t* out) const {
    using namespace call;
    const bool general = file == kGeneralFile;
    const bool fileHoldsFlags = general || (file == kUniformFile && !flagE && (flagF & 1) == 0);
    if (!fileHoldsFlags || waitClass != kNoWaitClass || condition < 1 || condition > 3) {
        return storeInstruction(out, kOpcodeValue, kSize);
    }
    const InstructionBits operands = kFlagG(flagG) | kRegister(general ? reg & 0xFF : reg) | kFlagE(flagE) |
                                     kCondition(condition - 1) | kGeneral(general) | kFlagF(flagF) | kFlagD(flagD);
    return storeInstruction(out, kFlowHead(kOpcodeValue, waitMask, attributes) | operands, kSize);
}

}  // namespace ZQV
