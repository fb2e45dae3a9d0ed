// The program that starts the shader of an indirect command. It loads the addresses of the command's ABI buffers into
// fixed registers, where the shader's state-load program expects them.
#pragma once

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_state_instructions.h"

namespace ZQV {

/// GPU addresses. Those that are 0 are not loaded. ABI buffer n goes into the 32-bit registers n and n + 1.
struct ABIBufferAddresses {
    uint64_t bufferTable = 0;         ///< ABI buffer 6.
    uint64_t commandArguments = 0;    ///< ABI buffer 2: the command's driver arguments.
    uint64_t pipelineResources = 0;   ///< ABI buffer 8.
    uint64_t inheritedArguments = 0;  ///< ABI buffer 4: a copy of the encoder's driver arguments.
    uint64_t threadgroupOffsets = 0;  ///< ABI buffer 12.
    uint64_t attributeStrides = 0;    ///< ABI buffer 14.
};

struct IndirectExecutionCommonGen4 {
    enum class ABI : uint32_t { WithCall, Plain };

    /// The size of a `WithCall` program without a continuation.
    static constexpr size_t paddedProgramSize(size_t addressCount, bool hasSpec) {
        return (hasSpec ? SpecLM::kSize : 0) + 20 * addressCount + 38;
    }

    /// Returns the program's end. A `Plain` program without a continuation writes four more bytes behind it.
    static uint8_t* emitABIStateLoadProgram(ABI abi, uint8_t* out, const ABIBufferAddresses& addresses,
                                            const SpecLM* spec, uint64_t continuation);
};

}  // namespace ZQV
