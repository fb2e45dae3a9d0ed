// A stage's request for its variant, which comes from the function's cache, the compiler or an archive.

#include "compiler/keys/zqvs_vertex_format.h"
#include "compiler/remap/zqvs_binding_remap.h"
#include "device/zqvs_device.h"
#include "platform/nyxel/binary_archive.h"
#include "programs/factory/zqva_user_shader_factory.h"
#include "programs/factory/zqvs_argument_buffer_layouts.h"
#include "programs/factory/zqvs_compile_statistics.h"
#include "programs/variants/zqvs_user_intersection_program.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

using Metadata = CompileFunctionReplyMetadata;
using Option = NYQPipelineOption;

constexpr char kInternalLookupError[] = "Internal error during archive lookup";

bool hasLoadShaderMetadata(const ZQKDeserializedReply& reply) {
    return reply.section(ReplySection::LoadShaderMetadata).size != 0;
}

bool hasVirLinkedIntersectionFunction(const NYQLinkedFunctions& linked) {
    return std::ranges::any_of(linked.functions, isIntersectionFunction) ||
           std::ranges::any_of(linked.privateFunctions, isIntersectionFunction);
}

// A null `failure` leaves the error and message as they are. The variant is overwritten in either
// case.
void storeOutcome(ProgramVariantEntry& entry, BuiltVariant built) {
    entry.variant = std::move(built.variant);
    if (built.failure) {
        entry.error = NYQCompilerError::CompilationError;
        entry.message = built.failure;
    }
}

VariantResult resultOf(const ProgramVariantEntry& entry) {
    return {.variant = entry.variant, .error = entry.error, .message = entry.message};
}

// One request, from the claim of a cache entry to the call of `done_`. start() claims the entry
// and, if it is new, compile() leads to receive(), which fills the entry and leaves its group. If
// the entry was known, the request compiles nothing and asks at most for missing reflection. Both
// paths meet in awaitEntry(), and handOn() delivers the result.
class VariantRequest : public std::enable_shared_from_this<VariantRequest> {
public:
    VariantRequest(const UserShaderFactory& factory, StageRequest stage, const PipelineRequest& request,
                   UserShaderFactory::VariantHandler done)
        : done_(std::move(done)), factory_(factory), stage_(std::move(stage)), request_(request) {
        // An analysis keeps no archive, archive lookup or task from the pipeline's request, so
        // start() does not force it past the cache.
        if (isAnalysis()) {
            request_ = {.options = request.options, .asynchronous = request.asynchronous};
        }
    }

    void start() {
        // Comes before each use of the key: reflectionKey() and the cache lookup both read it.
        stage_.key->takeCommonState(stage_.descriptor);
        if (!isAnalysis()) {
            // Basic reflection is added even if the caller wants none, since buildVariant() reads
            // the argument buffer layouts from the stored reflection. For an analysis
            // `compileOptions_` stays 0, so recordReflection() then stores nothing.
            compileOptions_ =
                reflections().getOrCreateCompileOptions(request_.options | kBasicReflection, reflectionKey());
        }
        // With a destination archive or an archive lookup, a cached variant would bypass the
        // archive. Such a request therefore gets its own entry, which handOn() offers to the cache
        // afterwards.
        const bool uncached = request_.destinationArchive || request_.archiveLookup;
        ProgramCache::Claim claim = stage_.program.getOrCreateVariantEntry(*stage_.key, compileOptions_, uncached);
        entry_ = std::move(claim.entry);
        isFromCache_ = !claim.created;
        if (claim.created) {
            compile();
        } else if (neededReflection() != 0) {
            // The variant is already cached or being compiled, but the stored reflection lacks
            // some wanted bits. Only the reflection is requested, without a second compile.
            return reflectAndAwaitEntry();
        }
        awaitEntry();
    }

private:
    bool isAnalysis() const { return stage_.purpose != StageRequest::Purpose::Pipeline; }
    NYQPipelineOptions neededReflection() const { return compileOptions_ & Option::kReflectionMask; }
    ReflectionCache& reflections() const { return stage_.program.reflections; }
    const ReflectionKey& reflectionKey() const { return stage_.key->compilerOptionsHash; }

    /// Callbacks hold this to keep the request alive. Null for a synchronous request, which outlives its callbacks.
    std::shared_ptr<VariantRequest> keeper() { return weak_from_this().lock(); }

    // Records the reflection before awaitEntry(), so that it is stored by the time `done_` runs. A
    // failed reflection request does not fail this request, whose result still comes from the
    // entry.
    void reflectAndAwaitEntry() {
        factory_.compiler.service().reflectionWithFunction(
            stage_.stage.function, neededReflection(), !request_.asynchronous,
            [this, keeper = keeper()](const NYQBinaryRequestReply& reply) {
                recordReflection(reply.error, reply.reflectionData);
                awaitEntry();
            });
    }

    void recordReflection(NYQCompilerError error, const NYQData& data) {
        reflections().signalPending(compileOptions_, error == NYQCompilerError::NoError ? data : nullptr,
                                    reflectionKey());
    }

    void awaitEntry() {
        if (request_.asynchronous) {
            // Hold the group, since handOn() may release the entry before notify() returns.
            const Ref<sys::WorkGroup> group = entry_->ve_group;
            group->notify(sys::WorkQueue::global(), [this, keeper = keeper()] { handOn(); });
        } else {
            // If another request created the entry, this blocks until that request's compile has
            // ended. A thread's own alias has a group that was never entered, so the wait ends at
            // once.
            entry_->ve_group->wait();
            handOn();
        }
    }

    void handOn() {
        // An entry that this request created is not remembered; the alias is made when a later
        // request finds it in the cache. It belongs to the thread that runs handOn(), which for an
        // asynchronous request is one of the queue's.
        if (isFromCache_) {
            stage_.program.remember(*stage_.key, entry_);
        }
        // Taken before consolidate(), which clears the id of an entry that it adds, or may return
        // an older entry instead. The caller thus gets the id of the entry that it waited for.
        NYQData archiverId = entry_->pipeline_archiver_id;
        entry_ = stage_.program.consolidate(std::move(entry_), *stage_.key);
        VariantResult result = resultOf(*entry_);
        result.reflectionKey = reflectionKey();
        result.statistics = statistics_;
        result.archiverId = std::move(archiverId);
        done_(std::move(result));
    }

    /// Asks for all the reflection that recordReflection() will mark as stored, even if this request needs less.
    NYQPipelineOptions serviceOptions() const {
        // The flag tells the service that the reflection bits were added here and do not come from
        // the caller.
        const bool callerReflects = (request_.options & Option::kReflectionMask) != 0;
        return request_.options | kBasicReflection | neededReflection() |
               (callerReflects ? 0 : Option::kReflectionNotWanted);
    }

    NYQCompileFunctionRequestData serviceRequest() const {
        const NYQPipelineDescriptor& descriptor = stage_.descriptor;
        NYQCompileFunctionRequestData request;
        request.sync = !request_.asynchronous;
        request.useVIRNTInterfaces = factory_.useVIRNTInterfaces && stage_.allowsVIRNTInterfaces;
        request.function = stage_.stage.function;
        request.frameworkData = stage_.frameworkData;
        request.archiverId = stage_.archiverId;
        request.destinationBinaryArchive = request_.destinationArchive;
        request.pipelineOptions = isAnalysis() ? 0 : serviceOptions();
        request.gpuCompilerSPIOptions = descriptor.gpuCompilerSPIOptions;
        if (stage_.traits.usesPipelineLibrary) {
            request.pipelineCache = descriptor.pipelineLibrary.pipelineCache;
            request.timeoutInSeconds = descriptor.compilerTimeoutInSeconds;
        }
        if (stage_.purpose != StageRequest::Purpose::VertexAnalysis) {
            request.binaryArchives = descriptor.binaryArchives;
            request.virScript = stage_.pipelineScript();
            request.visibleFunctions = stage_.stage.linkedFunctions.functions;
            request.visibleFunctionGroups = stage_.stage.linkedFunctions.groups;
            request.privateVisibleFunctions = stage_.stage.linkedFunctions.privateFunctions;
        }
        return request;
    }

    /// Whether the request fails if no archive or cache has the function.
    bool failsOnMiss() const {
        const NYQPipelineLibrary& library = stage_.descriptor.pipelineLibrary;
        // A pipeline library counts only if it also forbids compiling at run time, and the archive
        // option only if the descriptor lists archives. kForceUncached counts by itself.
        return (stage_.traits.usesPipelineLibrary && library.pipelineCache && library.disableRunTimeCompilation) ||
               ((request_.options & Option::kFailOnBinaryArchiveMiss) && !stage_.descriptor.binaryArchives.empty()) ||
               (request_.options & Option::kForceUncached);
    }

    void compile() {
        const bool tracedAsAsynchronous = request_.asynchronous || stage_.traits.tracedAsAsynchronous;
        factory_.traceCompileStart(stage_.traits.traceCode, entry_.get(), tracedAsAsynchronous);
        // With linked intersection functions the compiler returns an array of replies, which the
        // first receive() splits into the stage's own reply and the intersection variants.
        if (!isAnalysis() && hasVirLinkedIntersectionFunction(stage_.stage.linkedFunctions)) {
            compileFunction<ZQKReplyArray>();
        } else {
            compileFunction<ZQKDeserializedReply>();
        }
    }

    template <class Reply>
    void compileFunction() {
        if (request_.archiveLookup) {
            return lookupFunction<Reply>();
        }
        factory_.compiler.compileProgram<Reply>(
            *stage_.key, serviceRequest(), request_.task,
            [this, keeper = keeper()](const Reply& reply, const Metadata& metadata) { receive(reply, metadata); });
    }

    template <class Reply>
    void lookupFunction() {
        // The lookup calls receive() directly, so the group has been left before start() reaches
        // awaitEntry(). An asynchronous request still gets its result through the queue.
        const NYQArchiveReply found = request_.archiveLookup->newArchiveReplyForPipelineFunction(
            stage_.stage, functionIdentifier(*stage_.key, stage_.pipelineScript()), archiveKeyData(*stage_.key));
        Reply reply;
        Metadata metadata;
        metadata.reflectionData = found.reflectionBlock;
        // Three cases count as a miss: the archive reports an error, the function has another
        // type, or its bytes cannot be deserialized. Only the first has a message from the
        // archive. Tile functions are looked up as kernels, as their traits say.
        if (found.isError || found.type != stage_.traits.functionType || !reply.deserialize(bytesOf(found.binary))) {
            metadata.error = NYQCompilerError::ArchiveMiss;
            metadata.message = found.isError ? found.errorMessage : kInternalLookupError;
            // Passes a new, empty reply, because a failed deserialize() may have left `reply`
            // partly filled.
            return receive(Reply(), metadata);
        }
        receive(reply, metadata);
    }

    /// Takes the reply for a stage that is compiled together with intersection functions.
    void receive(const ZQKReplyArray& replies, Metadata metadata) {
        ZQKDeserializedReply reply;
        if (metadata.error != NYQCompilerError::NoError) {
            return receive(reply, metadata);
        }
        auto linked = factory_.createVirLinkedIntersectionVariantSets(replies, stage_, request_.options, metadata);
        // The sets hold only the intersection functions; the stage's own code must be found in the
        // array by the function's name. If both this and the linking fail, the linking error is
        // reported, since it is written last.
        if (const std::string& name = stage_.stage.function->name();
            !replies.getDeserializedReplyWithName(name, reply)) {
            ZQV_ERROR(
                "Failed to find compiler reply with function name \"%s\". The available function names in the reply "
                "array are: %s.",
                name.c_str(), replies.getDebugStringAvailableNames().c_str());
            metadata.error = NYQCompilerError::CompilationError;
            metadata.message = kInternalLinkedCompilationError;
        }
        if (const auto* failure = std::get_if<CompileFailure>(&linked)) {
            metadata.error = failure->error;
            metadata.message = failure->message;
        } else {
            // Kept in a member until the other receive() has built the variant that will own them.
            intersectionSets_ = std::get<IntersectionVariantSets>(std::move(linked));
        }
        receive(reply, metadata);
    }

    // Fills the entry and then leaves its group, on failure as well as on success, since otherwise
    // each request that waits for the entry would hang. All fields must be written before leave(),
    // because waiters read them without a lock.
    void receive(const ZQKDeserializedReply& reply, const Metadata& metadata) {
        ProgramVariantEntry& entry = *entry_;
        // After leave(), handOn() may run on another thread and release the entry, so the group is
        // held by a reference of its own.
        const Ref<sys::WorkGroup> group = entry.ve_group;
        reportCompile(reply, metadata);
        entry.error = metadata.error;
        entry.message = metadata.message;
        const char* finalFailure = metadata.error == NYQCompilerError::NoError ? refusalOf(reply) : nullptr;
        // A refusal turns a successful reply into a CompilationError here, so the reflection below
        // is recorded as failed and no variant is built.
        storeOutcome(entry, {.failure = finalFailure});
        // Must precede buildVariant(), which reads the stored reflection back.
        recordReflection(entry.error, metadata.reflectionData);
        bool mayPass = failsOnMiss();
        if (entry.error == NYQCompilerError::NoError) {
            BuiltVariant built = buildVariant(reply, metadata);
            mayPass |= built.mayPass;
            if (built.variant) {
                built.variant->intersectionVariantSets = std::move(intersectionSets_);
            }
            storeOutcome(entry, std::move(built));
        }
        if (entry.variant) {
            entry.pipeline_archiver_id = metadata.archiverId;
        } else {
            // Example: a miss in a pipeline library that forbids compiling sets the flag, and the
            // next request for the key compiles again. A refusal does not set it, so later
            // requests get the cached error at once.
            entry.needsReattempt = !finalFailure && mayPass;
        }
        group->leave();
    }

    void reportCompile(const ZQKDeserializedReply& reply, const Metadata& metadata) {
        const NYQCompileTimes times = compileTimesOf(metadata.compileTimeStatistics).value_or(NYQCompileTimes{});
        uint64_t tracedTime = times.backend;
        if (isAnalysis()) {
            // An analysis gets no statistics object, so its whole time goes into the trace. With 5
            // for the backend and 1 for each of the other three, it traces 8, while a pipeline's
            // compile traces 5.
            tracedTime += times.driverTotal + times.compilerTotal + times.translator;
        } else {
            statistics_ = makeRef<NYQStatistics>();
            fillCompilePerformanceStatisticsDictionary(*statistics_, metadata, stage_.stage.function->name(),
                                                       request_.asynchronous);
        }
        factory_.traceCompileEnd(stage_.traits.traceCode, entry_.get(), tracedTime,
                                 reply.section(ReplySection::Text).size);
    }

    /// An error in the reply that another attempt would not mend, or null.
    const char* refusalOf(const ZQKDeserializedReply& reply) const {
        if (stage_.traits.refusesLoadShaderMetadata && stage_.purpose != StageRequest::Purpose::VertexAnalysis &&
            hasLoadShaderMetadata(reply)) {
            return kInternalCompilationError;
        }
        if (!isAnalysis() && stage_.key->supportIndirectCommandBuffers &&
            !ProgramBindingRemap::isShaderExecuteIndirectCompatible(reply, stage_.traits.isCompute)) {
            // The message is null for tile functions, and null means no refusal, so an
            // incompatible tile function passes this check.
            return stage_.traits.indirectMessage;
        }
        return nullptr;
    }

    BuiltVariant buildVariant(const ZQKDeserializedReply& reply, const Metadata& metadata) const {
        const ZQVGPUCoreConfig& cores = factory_.device.coreConfig;
        // Starts from the device's core counts, and a setting in the key then overrides this. The
        // object is local and passed by pointer, so it is valid only during the call below.
        USCProfileControlGen1 profileControl(cores.clusterCount, cores.coresPerCluster);
        if (const std::optional<ProfileSetting>& wanted = stage_.key->profileControl) {
            profileControl.initializeWithSetting(*wanted);
        }
        const NYQData reflection = reflections().getReflectionData(reflectionKey());
        const auto layouts = reflection ? ArgumentBufferLayouts(reflection) : ArgumentBufferLayouts();
        return stage_.buildVariant(reply, {.label = stage_.stage.function->label(),
                                           .extendedSamplers = stage_.key->hasCustomBorderColors(),
                                           .argumentLayouts = layouts.byBindPoint(),
                                           .supportIndirectCommandBuffers = stage_.key->supportIndirectCommandBuffers,
                                           .profileControl = &profileControl,
                                           .debugInstrumentationData = metadata.debugInstrumentationData});
    }

    /// Must be the first member, to be destroyed last: it may own the last reference to the device.
    const UserShaderFactory::VariantHandler done_;
    const UserShaderFactory& factory_;
    const StageRequest stage_;
    PipelineRequest request_;
    NYQPipelineOptions compileOptions_ = 0;
    ProgramCache::Entry entry_;
    bool isFromCache_ = false;
    Ref<NYQStatistics> statistics_;
    IntersectionVariantSets intersectionSets_;
};

}  // namespace

// A synchronous request lives on the stack, so its callbacks must have run before start() returns.
// An asynchronous one is kept alive by its callbacks alone. It holds `this` by reference, so
// `done` must keep alive whatever owns the factory.
void UserShaderFactory::resolveVariant(StageRequest stage, const PipelineRequest& request, VariantHandler done) const {
    if (request.asynchronous) {
        std::make_shared<VariantRequest>(*this, std::move(stage), request, std::move(done))->start();
    } else {
        VariantRequest(*this, std::move(stage), request, std::move(done)).start();
    }
}

// Resolves a variant for which no reflection is wanted, and returns only when the entry is
// finished. A failure leaves `needsReattempt` false, so getOrCreateVariantEntry() does not retry a
// cached failure.
VariantResult UserShaderFactory::resolveDriverVariant(
    ProgramCache& program, const ProgramKey& key,
    sys::FunctionRef<BuiltVariant(const ZQKDeserializedReply&)> buildVariant) const {
    const ProgramCache::Claim claim = program.getOrCreateVariantEntry(key, 0, false);
    ProgramVariantEntry& entry = *claim.entry;
    if (claim.created) {
        const auto receive = [&](const ZQKDeserializedReply& reply, NYQCompilerError error,
                                 const std::string& message) {
            entry.error = error;
            entry.message = message;
            if (error == NYQCompilerError::NoError) {
                storeOutcome(entry, hasLoadShaderMetadata(reply) ? BuiltVariant{.failure = kInternalCompilationError}
                                                                 : buildVariant(reply));
            }
            entry.ve_group->leave();
        };
        compiler.compileProgram(key, {}, receive, false);
    }
    // Also protects `receive`, which refers to locals of this call. The wait comes before
    // remember(), which skips an entry that has no variant yet.
    entry.ve_group->wait();
    if (!claim.created) {
        program.remember(key, claim.entry);
    }
    return resultOf(entry);
}

}  // namespace ZQV
