// The driver's end of the compiler service: the one path by which a program key becomes a parsed reply.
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

/// What comes with a reply. The reply itself is empty unless there is no error.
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

    /// The reply is valid only during the call.
    template <class Reply>
    using Handler = std::function<void(const Reply&, const CompileFunctionReplyMetadata&)>;
    using DriverProgramHandler =
        std::function<void(const ZQKDeserializedReply&, NYQCompilerError error, const std::string& message)>;

    /// Opens the bundle's driver-shader file and starts the service. Null, after a report, when either fails.
    static std::unique_ptr<Compiler> create(const NYQBundle* bundle, const NYQTargetDeviceInfo& target,
                                            ZQVATelemetry* telemetry);

    Compiler(Ref<NYQCompiler> service, Ref<_NYQPipelineCache> driverShaders, ZQVATelemetry* telemetry)
        : service_(std::move(service)), driverShaders_(std::move(driverShaders)), telemetry_(telemetry) {}

    NYQCompiler& service() const { return *service_; }

    /// Completes the request with the key and sends it. The handler of a synchronous request has run on return; any
    /// other runs on the global queue. `Reply` is ZQKDeserializedReply or ZQKReplyArray.
    template <class Reply>
    void compileProgram(const ProgramKey& key, NYQCompileFunctionRequestData request, Ref<NYQ4CompilerTask> task,
                        Handler<Reply> handler) const;

    /// For the driver's own programs, which come from the driver-shader file when their key says so.
    void compileProgram(const ProgramKey& key, BinaryArchives archives, DriverProgramHandler handler,
                        bool asynchronous) const;

    /// Counts the request's use of archives and attaches the key, for callers that send it to service() themselves.
    void prepareRequest(const ProgramKey& key, NYQCompileFunctionRequestData& request) const;

private:
    Ref<NYQCompiler> service_;
    Ref<_NYQPipelineCache> driverShaders_;
    ZQVATelemetry* telemetry_;
};

NYQData driverKeyData(const ProgramKey& key);
/// For archives, where the program's identifier does not cover all of its key.
NYQData archiveKeyData(const ProgramKey& key);

/// "NYQCompilerErrorTimeout" and so on.
const char* compilerErrorName(NYQCompilerError error);

}  // namespace ZQV
