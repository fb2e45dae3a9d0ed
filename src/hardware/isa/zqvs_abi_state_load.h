// The program that starts an indirect command's shader. It loads addresses into registers for the state-load program.
#pragma once

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_state_instructions.h"

namespace ZQV {

/// Addresses for the program that starts an indirect command's shader. The program loads each address into two 32-bit
/// registers, but skips addresses that are 0.
struct ABIBufferAddresses {
    uint64_t bufferTable = 0;         ///< Loaded into registers 6 and 7.
    uint64_t commandArguments = 0;    ///< Loaded into registers 2 and 3.
    uint64_t pipelineResources = 0;   ///< Loaded into registers 8 and 9.
    uint64_t inheritedArguments = 0;  ///< A copy of the encoder's driver arguments. Loaded into registers 4 and 5.
    uint64_t threadgroupOffsets = 0;  ///< Loaded into registers 12 and 13.
    uint64_t attributeStrides = 0;    ///< Loaded into registers 14 and 15.
};

struct IndirectExecutionCommonGen4 {
    enum class ABI : uint32_t { WithCall, Plain };

    /// NOPs fill an ABI::WithCall program up to this size. The branch to the pipeline's program is added behind them.
    static constexpr size_t paddedProgramSize(size_t addressCount, bool hasSpec) {
        return (hasSpec ? SpecLM::kSize : 0) + 20 * addressCount + 38;
    }

    /// Returns the program's end, or the address of its return instruction if it has one.
    static uint8_t* emitABIStateLoadProgram(ABI abi, uint8_t* out, const ABIBufferAddresses& addresses,
                                            const SpecLM* spec, uint64_t continuation);
};

}  // namespace ZQV
