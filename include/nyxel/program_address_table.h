// For debuggers and profilers: every program that one encoder ran, where it lay in GPU memory, and its code.
#pragma once

#include <nyxel/pipeline_binaries.h>
#include <nyxel/ref.h>

namespace nyxel {

class _NYQProgramAddressTable final : public NYQObject {
public:
    _NYQProgramAddressTable() = default;
    _NYQProgramAddressTable(NYQMappedBinaries encoder, std::vector<NYQMappedBinaries> perInvocation,
                            NYQPipelineBinaries internal)
        : encoderMappings(std::move(encoder)),
          perInvocationMappings(std::move(perInvocation)),
          internalMappings(std::move(internal)) {}

    /// The programs that ran for the encoder as a whole, not for a single draw, dispatch or other operation.
    NYQMappedBinaries encoderMappings;
    /// The programs of each draw, dispatch or other operation, in the order of encoding.
    std::vector<NYQMappedBinaries> perInvocationMappings;
    NYQPipelineBinaries internalMappings;
};

}  // namespace nyxel
