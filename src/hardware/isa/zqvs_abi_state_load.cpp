#include "hardware/isa/zqvs_abi_state_load.h"

#include <utility>

#include "hardware/isa/zqvs_move_instructions.h"

namespace ZQV {
namespace {

uint8_t* emitConditionalCall(uint8_t* out) {
    constexpr uint32_t kAddressLowSource = 3, kAddressHighSource = 4;
    constexpr uint32_t kLow = 20, kHigh = 22;
    out = ZQVUvraInstruction_RLD_1{.source = kAddressLowSource, .reg = kLow}.emit(out);
    out = ZQVUvraInstruction_LDIMM{.imm = 0, .reg = kHigh}.emit(out);
    out = ZQVUvraInstruction_RLD_1{.source = kAddressHighSource, .sourceSize = kSize16, .reg = kHigh, .size = kSize16}
              .emit(out);
    out = ZQVUvraInstruction_CNDCALL_0::afterLoad(kLow).emit(out);
    return kAfterCallInstruction.emit(out);
}

}  // namespace

uint8_t* IndirectExecutionCommonGen4::emitABIStateLoadProgram(ABI abi, uint8_t* out,
                                                              const ABIBufferAddresses& addresses, const SpecLM* spec,
                                                              uint64_t continuation) {
    const uint8_t* const start = out;
    if (spec) {
        out = spec->emit(out);
    }

    const std::pair<uint32_t, uint64_t> buffers[] = {
        {6, addresses.bufferTable},        {2, addresses.commandArguments},    {8, addresses.pipelineResources},
        {4, addresses.inheritedArguments}, {12, addresses.threadgroupOffsets}, {14, addresses.attributeStrides}};
    size_t loaded = 0;
    for (const auto& [buffer, address] : buffers) {
        if (address == 0) {
            continue;
        }
        out = ZQVUvraInstruction_LDIMM{.imm = static_cast<uint32_t>(address), .reg = 2 * buffer}.emit(out);
        out = ZQVUvraInstruction_LDIMM{.imm = static_cast<uint32_t>(address >> 32), .reg = 2 * buffer + 2}.emit(out);
        ++loaded;
    }

    if (abi == ABI::WithCall) {
        out = emitConditionalCall(out);
    }
    if (continuation != kNoContinuation) {
        return ZQVUvraInstruction_B_0{continuation}.emit(out);
    }
    if (abi == ABI::WithCall) {
        return emitNops(out, paddedProgramSize(loaded, spec != nullptr) - static_cast<size_t>(out - start));
    }
    kPrologueReturnInstruction.emit(out);
    return out;
}

}  // namespace ZQV
