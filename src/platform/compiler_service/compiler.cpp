#include "platform/compiler_service/compiler.h"

#include "platform/compiler_service/function_reflection.h"
#include "platform/compiler_service/probe.h"
#include "platform/nyxel/binary_archive.h"
#include "platform/nyxel/bundle.h"
#include "platform/nyxel/library.h"
#include "platform/system/clock.h"
#include "platform/system/digest.h"
#include "platform/system/work_queue.h"

#include <dlfcn.h>

namespace nyxel {
namespace {

using Message = CompilerRequestRecord::Message;
using Source = CompilerRequestRecord::Source;

/// `request.function` is null for libraries and for the driver's own programs.
struct Job {
    Message message;
    NYQCompileFunctionRequestData request;
    Ref<NYQLibrary> library{};
    bool failOnBinaryArchiveMiss = false;
};

std::string textOf(const NYQCompilerOptions::mapped_type& value) {
    const auto* text = std::get_if<std::string>(&value);
    const auto* number = std::get_if<int64_t>(&value);
    return text                                             ? *text
           : number                                         ? std::to_string(*number)
           : value == NYQCompilerOptions::mapped_type(true) ? "yes"
                                                            : "";
}

NYQData settingsOf(const NYQCompileFunctionRequestData& request) {
    constexpr NYQPipelineOptions kInstrumentation = NYQPipelineOption::kDebugInstrumentation |
                                                    NYQPipelineOption::kResourcePatching |
                                                    NYQPipelineOption::kResourceUsage;
    std::string settings;
    if (const NYQPipelineOptions instrumentation = request.pipelineOptions & kInstrumentation) {
        settings += std::to_string(instrumentation) + '\n';
    }
    for (const auto& [name, value] : request.gpuCompilerSPIOptions.value_or(NYQCompilerOptions())) {
        settings += name + '=' + textOf(value) + '\n';
    }
    return settings.empty() ? nullptr : makeData(settings.data(), settings.size());
}

class Compilation {
public:
    Compilation(BackendEntryPoint* backend, const Job& job) : backend_(backend), job_(job), request_(job.request) {}

    NYQBinaryRequestReply run() {
        const Source source = job_.message == Message::Reflection ? Source::Compiled : lookUp();
        if (const auto rule = CompilerProbe::intercept(record(source))) {
            follow(*rule);
        } else if (source == Source::Missed) {
            reply_.error = NYQCompilerError::ArchiveMiss;
            reply_.message = kArchiveMissMessage;
        } else if (source == Source::Compiled && job_.message != Message::Reflection) {
            compile(nullptr);
        }
        if (reply_.error == NYQCompilerError::NoError) {
            keep();
            describe();
        }
        return std::move(reply_);
    }

private:
    Source lookUp() {
        storeKey_.identifier = *request_.driverKeyData;
        if (request_.function) {
            const bool hasId = request_.vendorPluginFunctionId != NYQHash{};
            storeKey_ =
                archiveKey(*request_.function, request_.visibleFunctions, request_.privateVisibleFunctions,
                           hasId ? std::span<const uint8_t>(request_.vendorPluginFunctionId) : storeKey_.identifier,
                           request_.archiveKeyData);
        }
        for (const Ref<NYQBinaryArchive>& archive : request_.binaryArchives) {
            if (archive && takeFrom(_NYQBinaryArchive::of(*archive).store())) {
                return Source::BinaryArchive;
            }
        }
        if (request_.pipelineCache && takeFrom(request_.pipelineCache->store)) {
            return Source::PipelineCache;
        }
        return job_.failOnBinaryArchiveMiss && !request_.binaryArchives.empty() ? Source::Missed : Source::Compiled;
    }

    bool takeFrom(const ProgramStore& store) {
        const auto program = store.find(storeKey_);
        if (program) {
            reply_.binary = program->image;
            type_ = program->type;
        }
        return program.has_value();
    }

    CompilerRequestRecord record(Source source) const {
        const auto key = bytesOf(request_.driverKeyData);
        std::vector<uint32_t> words(key.size() / sizeof(uint32_t));
        std::ranges::copy(key.first(words.size() * sizeof(uint32_t)), reinterpret_cast<uint8_t*>(words.data()));
        std::map<std::string, size_t> groups;
        for (const auto& [name, functions] : request_.visibleFunctionGroups) {
            groups[name] = functions.size();
        }
        return {.message = job_.message,
                .source = source,
                .sync = request_.sync,
                .key = std::move(words),
                .functionName = request_.function ? request_.function->name() : "",
                .options = request_.pipelineOptions,
                .functionId = request_.vendorPluginFunctionId,
                .archiverId = request_.archiverId,
                .useVIRNTInterfaces = request_.useVIRNTInterfaces,
                .timeoutInSeconds = request_.timeoutInSeconds,
                .functionGroups = std::move(groups)};
    }

    void follow(const CompilerProbe::Rule& rule) {
        reply_ = {{rule.error, rule.message, rule.image}};
        if (rule.description && job_.message != Message::Reflection) {
            compile(rule.description);
        }
    }

    void compile(NYQData replacement) {
        BackendRequest input{
            request_.driverKeyData, std::move(replacement), {}, settingsOf(request_), request_.frameworkData};
        if (request_.function && !input.function) {
            input.function = _NYQFunction::of(*request_.function).description();
        }
        if (job_.library) {
            input.otherFunctions = static_cast<const _NYQLibrary&>(*job_.library).descriptions();
        }
        for (const auto* list : {&request_.visibleFunctions, &request_.privateVisibleFunctions}) {
            for (const Ref<NYQFunction>& function : *list) {
                input.otherFunctions.push_back(_NYQFunction::of(*function).description());
            }
        }

        const sys::Duration start = sys::monotonicTime();
        BackendReply output;
        backend_(input, output);
        const uint64_t elapsed = (sys::monotonicTime() - start).count();

        reply_.error = output.error;
        reply_.message = std::move(output.message);
        if (output.error == NYQCompilerError::NoError) {
            // The translation time is 0, as function descriptions need no translation.
            const NYQCompileTimes times{elapsed, elapsed, 0, elapsed};
            reply_.binary = makeData(std::move(output.image));
            reply_.compileTimeStatistics = makeData(&times, sizeof times);
            reply_.compilerServiceStatistics = makeData(&elapsed, sizeof elapsed);
            type_ = output.type;
        }
    }

    void keep() const {
        if (reply_.binary && request_.destinationBinaryArchive) {
            _NYQBinaryArchive::of(*request_.destinationBinaryArchive).store().add(storeKey_, {reply_.binary, type_});
        }
        if (reply_.binary && request_.pipelineCache && !request_.pipelineCache->readOnly) {
            request_.pipelineCache->store.add(storeKey_, {reply_.binary, type_});
        }
    }

    void describe() {
        if (request_.function) {
            reply_.reflectionData =
                NYQFunctionReflectionInternal::newData(*request_.function, request_.pipelineOptions);
            reply_.archiverId = reply_.binary ? makeData(storeKey_.identifier) : nullptr;
        }
        if (reply_.binary && (request_.pipelineOptions & NYQPipelineOption::kDebugInstrumentation)) {
            const NYQHash image = sys::Sha256::of(reply_.binary->data(), reply_.binary->size());
            reply_.debugInstrumentationData = makeData(image.data(), image.size());
        }
    }

    BackendEntryPoint* const backend_;
    const Job& job_;
    const NYQCompileFunctionRequestData& request_;
    ProgramStore::Key storeKey_;
    NYQFunctionType type_{};
    NYQBinaryRequestReply reply_;
};

void submit(BackendEntryPoint* backend, Job job, Ref<NYQ4CompilerTask> task, NYQCompiler::BinaryHandler handler) {
    const bool sync = job.request.sync;
    auto work = [backend, job = std::move(job), task = std::move(task), handler = std::move(handler)] {
        handler(Compilation(backend, job).run());
    };
    if (sync) {
        work();
    } else {
        sys::WorkQueue::global().async(std::move(work));
    }
}

}  // namespace

std::string compilerCoreFolder() {
    const std::string driver = NYQBundle::systemDriverPath();
    return driver.substr(0, driver.rfind('/')) + "/ZQVCompilerCore.plugin";
}

NYQCompileFunctionRequestData NYQCompileFunctionRequestData::newVisibleRequestWithFunction(
    Ref<NYQFunction> function, const NYQFunctionDescriptor& descriptor) {
    const bool failOnMiss = descriptor.options & NYQFunctionDescriptor::kFailOnBinaryArchiveMiss;
    return {
        .binaryArchives = descriptor.binaryArchives,
        .function = std::move(function),
        .pipelineOptions = descriptor.pipelineOptions | (failOnMiss ? NYQPipelineOption::kFailOnBinaryArchiveMiss : 0)};
}

Ref<NYQCompiler> NYQCompiler::initWithTargetData(Configuration configuration) {
    // The back end is never unloaded, since requests may outlive their compiler.
    void* plugin = dlopen(configuration.pluginPath.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto* backend = reinterpret_cast<BackendEntryPoint*>(plugin ? dlsym(plugin, kBackendEntryPointName) : nullptr);
    return backend ? Ref<NYQCompiler>::adopt(new NYQCompiler(std::move(configuration), backend)) : nullptr;
}

void NYQCompiler::compileRequest(NYQData key, Ref<_NYQPipelineCache> pipelineCache, bool sync,
                                 CompiledHandler handler) {
    submit(backend_, {Message::Program, {sync, std::move(key), std::move(pipelineCache)}}, nullptr, std::move(handler));
}

void NYQCompiler::compileRequest(NYQData key, std::vector<Ref<NYQBinaryArchive>> binaryArchives,
                                 bool failOnBinaryArchiveMiss, Ref<_NYQPipelineCache> pipelineCache, bool sync,
                                 CompiledHandler handler) {
    NYQCompileFunctionRequestData request{sync, std::move(key), std::move(pipelineCache), std::move(binaryArchives)};
    submit(backend_, {Message::ProgramWithArchives, std::move(request), nullptr, failOnBinaryArchiveMiss}, nullptr,
           std::move(handler));
}

void NYQCompiler::compileFunctionRequest(NYQCompileFunctionRequestData request, Ref<NYQ4CompilerTask> task,
                                         BinaryHandler handler) {
    const bool failOnMiss = request.pipelineOptions & NYQPipelineOption::kFailOnBinaryArchiveMiss;
    submit(backend_, {Message::Function, std::move(request), nullptr, failOnMiss}, std::move(task), std::move(handler));
}

void NYQCompiler::compileLibraryRequest(NYQCompileLibraryRequestData request, Ref<NYQ4CompilerTask> task,
                                        BinaryHandler handler) {
    NYQCompileFunctionRequestData common{.sync = request.sync,
                                         .driverKeyData = request.driverKeyData,
                                         .pipelineOptions = request.pipelineOptions,
                                         .useVIRNTInterfaces = request.useVIRNTInterfaces};
    submit(backend_, {Message::Library, std::move(common), request.library}, std::move(task), std::move(handler));
}

void NYQCompiler::reflectionWithFunction(Ref<NYQFunction> function, NYQPipelineOptions options, bool sync,
                                         BinaryHandler handler) {
    submit(backend_, {Message::Reflection, {.sync = sync, .function = std::move(function), .pipelineOptions = options}},
           nullptr, std::move(handler));
}

}  // namespace nyxel
