// The interface between the compiler service and a GPU's compiler back end, which it loads as a plug-in.
#pragma once

#include <nyxel/library.h>

namespace nyxel {

enum class NYQCompilerError : uint64_t { NoError, FatalError, CompilationError, Timeout, ArchiveMiss };

struct BackendRequest {
    NYQData key;
    /// A function's description. Null for a library, and for a driver program, which the back end describes itself.
    NYQData function;
    /// The descriptions of the functions to link with `function`, or of all functions of a library.
    std::vector<NYQData> otherFunctions{};
    /// Compiler options and instrumentation for all of the functions. Null if there are none.
    NYQData settings{};
    /// The framework's description of the stage's inputs. Null if it fetches none.
    NYQData inputs{};
};

struct BackendReply {
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message{};
    std::vector<uint8_t> image{};
    NYQFunctionType type{};  ///< The kind of function that was compiled.
};

/// The only function that a back end exports. Equal requests must give equal replies.
using BackendEntryPoint = void(const BackendRequest& request, BackendReply& reply);
inline constexpr char kBackendEntryPointName[] = "NYQCompilerCoreCompile";

/// The folder in which the host keeps the back end and its hash file.
std::string compilerCoreFolder();

}  // namespace nyxel
