// For debuggers and profilers: the compiled programs of a pipeline, and where they lie in GPU memory.
#pragma once

#include <nyxel/data.h>

#include <map>
#include <string>
#include <vector>

namespace nyxel {

struct _NYQPipelineStateBinary {
    NYQData binary{};  ///< The compiler's object file or, without debug information, only the code.
    uint64_t uniqueIdentifier = 0;
    uint32_t debugIdentifier = 0;
};

/// Keyed by kind of program, such as "compute" or "compute-dynamic-libraries".
using NYQPipelineBinaries = std::map<std::string, std::vector<_NYQPipelineStateBinary>, std::less<>>;

struct _NYQProgramAddressTableMappedBinary {
    uint64_t mappedAddress = 0;
    uint64_t mappedSize = 0;
    uint64_t binaryUniqueId = 0;
    std::string type{};
};

using NYQMappedBinaries = std::vector<_NYQProgramAddressTableMappedBinary>;

}  // namespace nyxel
