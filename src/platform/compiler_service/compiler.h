// The compiler service. It looks for a requested program in binary archives and a pipeline cache. If neither has the
// program, the service runs the GPU's compiler back end. Synchronous requests are served on the caller's thread, and
// others on the global work queue.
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

    // Requests for the driver's own programs set none of the members below.
    Ref<NYQFunction> function{};
    NYQLinkedFunctions::Functions visibleFunctions{};
    NYQLinkedFunctions::Functions privateVisibleFunctions{};
    std::map<std::string, NYQLinkedFunctions::Functions> visibleFunctionGroups{};
    NYQData frameworkData{};
    NYQPipelineOptions pipelineOptions = 0;
    std::optional<NYQCompilerOptions> gpuCompilerSPIOptions{};
    NYQData virScript{};
    /// The program's identifier in archives. If it is zero, `driverKeyData` is used instead.
    NYQHash vendorPluginFunctionId{};
    /// Settings that change the code without changing `vendorPluginFunctionId`. Archives find a program by that
    /// identifier and these settings.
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
    std::string message;
    NYQData binary;
};

struct NYQBinaryRequestReply : NYQCompiledRequestReply {
    NYQData reflectionData{};  ///< Set if the pipeline options ask for it. See function_reflection.h.
    /// An NYQCompileTimes. Null if the program wasn't compiled for this request.
    NYQData compileTimeStatistics{};
    NYQData compilerServiceStatistics{};
    NYQData debugInstrumentationData{};
    NYQData archiverId{};
};

/// Times in nanoseconds.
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

    /// Returns null if the compiler back end cannot be loaded.
    static Ref<NYQCompiler> initWithTargetData(Configuration configuration);

    const Configuration& configuration() const { return configuration_; }

    /// Compiles one of the driver's own programs, which its key describes completely.
    void compileRequest(NYQData key, Ref<_NYQPipelineCache> pipelineCache, bool sync, CompiledHandler handler);
    void compileRequest(NYQData key, std::vector<Ref<NYQBinaryArchive>> binaryArchives, bool failOnBinaryArchiveMiss,
                        Ref<_NYQPipelineCache> pipelineCache, bool sync, CompiledHandler handler);

    /// `task` may be null. It stays alive until the handler has returned.
    void compileFunctionRequest(NYQCompileFunctionRequestData request, Ref<NYQ4CompilerTask> task,
                                BinaryHandler handler);
    void compileLibraryRequest(NYQCompileLibraryRequestData request, Ref<NYQ4CompilerTask> task, BinaryHandler handler);
    /// Replies with reflection data only.
    void reflectionWithFunction(Ref<NYQFunction> function, NYQPipelineOptions options, bool sync,
                                BinaryHandler handler);

private:
    NYQCompiler(Configuration configuration, BackendEntryPoint* backend)
        : configuration_(std::move(configuration)), backend_(backend) {}

    const Configuration configuration_;
    BackendEntryPoint* const backend_;
};

}  // namespace nyxel
