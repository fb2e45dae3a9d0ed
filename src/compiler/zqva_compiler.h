// Sends program keys to the compiler service, and parses its replies.
#pragma once

#include "compiler/keys/zqvs_program_key.h"
#include "device/zqvs_device_slots.h"
#include "platform/compiler_service/compiler.h"

namespace nyxel {
class NYQBundle;
}

namespace ZQV {

class ZQVATelemetry;
class ZQKDeserializedReply;
class ZQKReplyArray;

using BinaryArchives = std::span<const Ref<NYQBinaryArchive>>;

inline constexpr char kInternalCompilationError[] = "Internal error during function compilation";

/// What the compiler service sends along with a compiled function. If `error` is set, there is no compiled function.
struct CompileFunctionReplyMetadata {
    NYQData compileTimeStatistics{};
    NYQData compilerServiceStatistics{};
    NYQData reflectionData{};
    NYQData debugInstrumentationData{};
    NYQData archiverId{};
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message;
    uint64_t compileTime = 0;  ///< In nanoseconds; 0 for the driver's own programs.
};

class Compiler {
public:
    static constexpr auto kSlot = DeviceSlot::Compiler;

    /// Receives the compiler service's reply, which is valid only during the call.
    template <class Reply>
    using Handler = std::function<void(const Reply&, const CompileFunctionReplyMetadata&)>;
    using DriverProgramHandler =
        std::function<void(const ZQKDeserializedReply&, NYQCompilerError error, const std::string& message)>;

    /// Opens the bundle's precompiled driver programs and starts the compiler service. Returns null if either fails.
    static std::unique_ptr<Compiler> create(const NYQBundle* bundle, const NYQTargetDeviceInfo& target,
                                            ZQVATelemetry* telemetry);

    Compiler(Ref<NYQCompiler> service, Ref<_NYQPipelineCache> driverShaders, ZQVATelemetry* telemetry)
        : service_(std::move(service)), driverShaders_(std::move(driverShaders)), telemetry_(telemetry) {}

    NYQCompiler& service() const { return *service_; }

    /// Adds the key to the request and sends it. Calls the handler before returning if the request is synchronous, else
    /// on WorkQueue::global(). `Reply` is ZQKDeserializedReply or ZQKReplyArray.
    template <class Reply>
    void compileProgram(const ProgramKey& key, NYQCompileFunctionRequestData request, Ref<NYQ4CompilerTask> task,
                        Handler<Reply> handler) const;

    /// Compiles one of the driver's own programs, or loads it from the driver-shader file if that contains it.
    void compileProgram(const ProgramKey& key, BinaryArchives archives, DriverProgramHandler handler,
                        bool asynchronous) const;

    /// Attaches the key to a request that the caller sends to service() itself, and records telemetry about it.
    void prepareRequest(const ProgramKey& key, NYQCompileFunctionRequestData& request) const;

private:
    Ref<NYQCompiler> service_;
    Ref<_NYQPipelineCache> driverShaders_;
    ZQVATelemetry* telemetry_;
};

NYQData driverKeyData(const ProgramKey& key);
/// The serialised key. Binary archives compare it besides the program's identifier, which doesn't cover the whole key.
NYQData archiveKeyData(const ProgramKey& key);

/// The error's full name, such as "NYQCompilerErrorTimeout".
const char* compilerErrorName(NYQCompilerError error);

}  // namespace ZQV
