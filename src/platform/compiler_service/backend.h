// What the compiler service and a GPU's compiler back end, which it loads as a plug-in, say to each other.
#pragma once

#include <nyxel/library.h>

namespace nyxel {

enum class NYQCompilerError : uint64_t { NoError, FatalError, CompilationError, Timeout, ArchiveMiss };

struct BackendRequest {
    NYQData key;
    /// A function's description. Null for a library, and for a driver program, which the back end describes itself.
    NYQData function;
    /// The descriptions of the functions that are linked with it, or of a library's.
    std::vector<NYQData> otherFunctions{};
    /// Named switches and instrumentation, which hold for all of the functions. Null without any.
    NYQData settings{};
    /// How the framework has a stage fetch its inputs. Null for one that fetches none.
    NYQData inputs{};
};

struct BackendReply {
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message{};
    std::vector<uint8_t> image{};
    NYQFunctionType type{};  ///< What the function was compiled as.
};

/// The one symbol that a back end exports. Equal requests give equal replies.
using BackendEntryPoint = void(const BackendRequest& request, BackendReply& reply);
inline constexpr char kBackendEntryPointName[] = "NYQCompilerCoreCompile";

/// The folder in which the host keeps the back end and its hash file.
std::string compilerCoreFolder();

}  // namespace nyxel
