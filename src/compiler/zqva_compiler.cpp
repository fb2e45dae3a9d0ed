#include "compiler/zqva_compiler.h"

#include "compiler/keys/zqvs_vertex_format.h"
#include "compiler/reply/zqvs_compiler_reply.h"
#include "device/profiling/zqva_telemetry.h"
#include "platform/system/clock.h"
#include "platform/system/work_queue.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

template <class Reply>
void deliver(const Compiler::Handler<Reply>& handler, const NYQData& image, CompileFunctionReplyMetadata metadata) {
    if (metadata.error == NYQCompilerError::NoError && image) {
        if (Reply reply; reply.deserialize(*image)) {
            return handler(reply, metadata);
        }
        metadata.message.clear();
    }
    if (metadata.error == NYQCompilerError::NoError) {
        metadata.error = NYQCompilerError::CompilationError;
    }
    if (metadata.message.empty()) {
        metadata.message = kInternalCompilationError;
    }
    handler(Reply(), metadata);
}

/// The callback with which the compiler service answers a request.
template <class Reply>
struct Completion {
    void operator()(const NYQCompiledRequestReply& answer) const {
        complete(answer.binary, {.error = answer.error, .message = answer.message});
    }

    void operator()(const NYQBinaryRequestReply& answer) const {
        const uint64_t elapsed = (sys::monotonicTime() - start).count();
        complete(answer.binary,
                 {answer.compileTimeStatistics, answer.compilerServiceStatistics, answer.reflectionData,
                  answer.debugInstrumentationData, answer.archiverId, answer.error, answer.message, elapsed});
    }

    void complete(const NYQData& image, CompileFunctionReplyMetadata metadata) const {
        if (sync) {
            return deliver(handler, image, std::move(metadata));
        }
        sys::WorkQueue::global().async([handler = handler, image, metadata] { deliver(handler, image, metadata); });
    }

    Compiler::Handler<Reply> handler;
    bool sync;
    sys::Duration start = sys::monotonicTime();
};

NYQData dataOf(const std::vector<uint32_t>& words) {
    return makeData(words.data(), words.size() * sizeof(uint32_t));
}

}  // namespace

NYQData driverKeyData(const ProgramKey& key) {
    return dataOf(key.serialize());
}

NYQData archiveKeyData(const ProgramKey& key) {
    return dataOf(key.serializeForArchive());
}

const char* compilerErrorName(NYQCompilerError error) {
    switch (error) {
        case NYQCompilerError::FatalError: return "NYQCompilerErrorFatalError";
        case NYQCompilerError::CompilationError: return "NYQCompilerErrorCompilationError";
        case NYQCompilerError::Timeout: return "NYQCompilerErrorTimeout";
        default: return "UnknownErrorCode";
    }
}

void Compiler::prepareRequest(const ProgramKey& key, NYQCompileFunctionRequestData& request) const {
    if (telemetry_ && telemetry_->isCapturing()) {
        telemetry_->merge({request.binaryArchives.empty() ? Usage::Unreported : Usage::BinaryArchiveRead,
                           request.destinationBinaryArchive ? Usage::BinaryArchiveWrite : Usage::Unreported});
    }
    request.driverKeyData = driverKeyData(key);
    if (request.virScript) {
        request.vendorPluginFunctionId = functionIdentifier(key, request.virScript);
    }
    if (request.virScript || key.compileSettings() != CompileSettings()) {
        request.archiveKeyData = archiveKeyData(key);
    }
}

template <class Reply>
void Compiler::compileProgram(const ProgramKey& key, NYQCompileFunctionRequestData requestData,
                              Ref<NYQ4CompilerTask> task, Handler<Reply> handler) const {
    prepareRequest(key, requestData);
    Completion<Reply> completion{std::move(handler), requestData.sync};
    if (requestData.function) {
        return service_->compileFunctionRequest(std::move(requestData), std::move(task), std::move(completion));
    }
    ZQV_ASSERT(!requestData.frameworkData && !requestData.pipelineOptions);
    if (requestData.binaryArchives.empty()) {
        service_->compileRequest(requestData.driverKeyData, requestData.pipelineCache, requestData.sync,
                                 std::move(completion));
    } else {
        service_->compileRequest(requestData.driverKeyData, requestData.binaryArchives, false,
                                 requestData.pipelineCache, requestData.sync, std::move(completion));
    }
}

template void Compiler::compileProgram(const ProgramKey&, NYQCompileFunctionRequestData, Ref<NYQ4CompilerTask>,
                                       Handler<ZQKDeserializedReply>) const;
template void Compiler::compileProgram(const ProgramKey&, NYQCompileFunctionRequestData, Ref<NYQ4CompilerTask>,
                                       Handler<ZQKReplyArray>) const;

void Compiler::compileProgram(const ProgramKey& key, BinaryArchives archives, DriverProgramHandler handler,
                              bool asynchronous) const {
    NYQCompileFunctionRequestData request{
        .sync = !asynchronous,
        .pipelineCache = key.isPrecompiledToPipelineCache() ? driverShaders_ : nullptr,
        .binaryArchives = {archives.begin(), archives.end()}};
    compileProgram<ZQKDeserializedReply>(key, std::move(request), nullptr,
                                         [handler = std::move(handler)](const ZQKDeserializedReply& reply,
                                                                        const CompileFunctionReplyMetadata& metadata) {
                                             const NYQData& reflectionData = metadata.reflectionData;
                                             ZQV_ASSERT(reflectionData == nullptr);
                                             handler(reply, metadata.error, metadata.message);
                                         });
}

}  // namespace ZQV
