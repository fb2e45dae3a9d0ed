// The interface between the compiler service and a GPU's compiler back end, which it loads as a plug-in.
#pragma once

#include <nyxel/library.h>

namespace nyxel {

enum class NYQCompilerError : uint64_t { NoError, FatalError, CompilationError, Timeout, ArchiveMiss };

struct BackendRequest {
    NYQData key;
    /// Describes the function to compile. Null for a library, and for the driver's own programs, which `key` describes.
    NYQData function;
    /// The descriptions of the functions to link with `function`, or of all functions of a library.
    std::vector<NYQData> otherFunctions{};
    /// Compiler options and instrumentation for all of the functions. Null if there are none.
    NYQData settings{};
    /// Describes how a vertex function or a kernel fetches its stage inputs from buffers. Null if it fetches none.
    NYQData inputs{};
};

struct BackendReply {
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message{};
    std::vector<uint8_t> image{};
    NYQFunctionType type{};
};

/// The only function that a back end exports. Equal requests must give equal replies.
using BackendEntryPoint = void(const BackendRequest& request, BackendReply& reply);
inline constexpr char kBackendEntryPointName[] = "NYQCompilerCoreCompile";

/// The folder with the back end's library. It also holds a file with the library's hash.
std::string compilerCoreFolder();

}  // namespace nyxel
