// The compiler service. It answers a request from a binary archive, from a pipeline cache, or by running the GPU's back
// end; it knows nothing of the GPU itself. A synchronous request completes before it returns, on the caller's thread;
// any other completes on the global queue. Tests watch and steer it through CompilerProbe (probe.h).
#pragma once

#include "platform/compiler_service/backend.h"
#include "platform/compiler_service/pipeline_cache.h"

#include <nyxel/binary_archive.h>

#include <functional>

namespace nyxel {

class NYQ4CompilerTask;

struct NYQCompileFunctionRequestData {
    /// The request to compile a visible or an intersection function on its own.
    static NYQCompileFunctionRequestData newVisibleRequestWithFunction(Ref<NYQFunction> function,
                                                                       const NYQFunctionDescriptor& descriptor);

    bool sync = false;
    NYQData driverKeyData{};
    Ref<_NYQPipelineCache> pipelineCache{};
    std::vector<Ref<NYQBinaryArchive>> binaryArchives{};

    // For an application's function only.
    Ref<NYQFunction> function{};
    NYQLinkedFunctions::Functions visibleFunctions{};
    NYQLinkedFunctions::Functions privateVisibleFunctions{};
    std::map<std::string, NYQLinkedFunctions::Functions> visibleFunctionGroups{};
    NYQData frameworkData{};
    NYQPipelineOptions pipelineOptions = 0;
    std::optional<NYQCompilerOptions> gpuCompilerSPIOptions{};
    NYQData virScript{};
    /// What archives know the program by. Without it, or when it is zero, they go by the key's bytes.
    NYQHash vendorPluginFunctionId{};
    /// What changes the code and the identifier does not cover. Archives tell programs apart by both.
    NYQData archiveKeyData{};
    Ref<NYQBinaryArchive> destinationBinaryArchive{};
    NYQData archiverId{};
    double timeoutInSeconds = 0;
    bool useVIRNTInterfaces = false;
};

struct NYQCompileLibraryRequestData {
    bool sync = false;
    Ref<NYQLibrary> library;
    NYQPipelineOptions pipelineOptions = 0;
    NYQData driverKeyData;
    bool useVIRNTInterfaces = false;
};

struct NYQCompiledRequestReply {
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message;  ///< Empty when there is none.
    NYQData binary;
};

struct NYQBinaryRequestReply : NYQCompiledRequestReply {
    NYQData reflectionData{};  ///< When the options ask for any; see function_reflection.h.
    /// NYQCompileTimes; null for a program that was not compiled just now.
    NYQData compileTimeStatistics{};
    NYQData compilerServiceStatistics{};
    NYQData debugInstrumentationData{};
    NYQData archiverId{};
};

/// In nanoseconds.
struct NYQCompileTimes {
    uint64_t driverTotal;
    uint64_t compilerTotal;
    uint64_t translator;
    uint64_t backend;
};

class NYQCompiler final : public NYQObject {
public:
    struct Configuration {
        NYQData targetData;
        NYQHash cacheUUID{};
        std::string pluginPath;
        uint64_t compilerFlags = 0;
        uint32_t fallbackDeviceFeatureProfile = 0;
    };
    using CompiledHandler = std::function<void(const NYQCompiledRequestReply&)>;
    using BinaryHandler = std::function<void(const NYQBinaryRequestReply&)>;

    /// Null when the back end cannot be loaded.
    static Ref<NYQCompiler> initWithTargetData(Configuration configuration);

    const Configuration& configuration() const { return configuration_; }

    /// For the driver's own programs, which their keys describe completely.
    void compileRequest(NYQData key, Ref<_NYQPipelineCache> pipelineCache, bool sync, CompiledHandler handler);
    void compileRequest(NYQData key, std::vector<Ref<NYQBinaryArchive>> binaryArchives, bool failOnBinaryArchiveMiss,
                        Ref<_NYQPipelineCache> pipelineCache, bool sync, CompiledHandler handler);

    /// The task, if any, lives until the handler has returned.
    void compileFunctionRequest(NYQCompileFunctionRequestData request, Ref<NYQ4CompilerTask> task,
                                BinaryHandler handler);
    void compileLibraryRequest(NYQCompileLibraryRequestData request, Ref<NYQ4CompilerTask> task, BinaryHandler handler);
    /// The reply has no binary.
    void reflectionWithFunction(Ref<NYQFunction> function, NYQPipelineOptions options, bool sync,
                                BinaryHandler handler);

private:
    NYQCompiler(Configuration configuration, BackendEntryPoint* backend)
        : configuration_(std::move(configuration)), backend_(backend) {}

    const Configuration configuration_;
    BackendEntryPoint* const backend_;
};

}  // namespace nyxel
