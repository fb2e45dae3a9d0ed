// What all pipeline factories share: finding or compiling stages, and the functions and libraries that stages call.
#pragma once

#include "compiler/zqva_compiler.h"
#include "platform/nyxel/library.h"
#include "programs/factory/zqvs_stage_traits.h"
#include "programs/factory/zqvs_variant_cache.h"

#include <nyxel/statistics.h>

namespace nyxel {
class NYQArchiveSource;
}

namespace ZQV {

using DynamicLibraryList = std::vector<Ref<NYQDynamicLibrary>>;
using IntersectionVariantSets = std::vector<const IntersectionProgramVariantSet*>;

inline constexpr char kInternalLinkedCompilationError[] = "Internal error during function compilation.";
inline constexpr char kPipelineFunctionObjectsQueue[] = "zqv.pipeline-function-objects";

struct PipelineRequest {
    NYQPipelineOptions options = 0;
    bool wantsReflection = false;
    /// If true, completion handlers run on the global queue. If false, they run before the requesting call returns.
    bool asynchronous = false;
    Ref<NYQBinaryArchive> destinationArchive{};
    /// Where to look the functions up, instead of compiling them. Only for synchronous requests.
    const NYQArchiveSource* archiveLookup = nullptr;
    Ref<NYQ4CompilerTask> task{};

    bool has(NYQPipelineOptions option) const { return (options & option) != 0; }
};

/// Adds the option for compile statistics, if the process records them for every compile.
PipelineRequest withEffectiveOptions(PipelineRequest request);

template <class Pipeline, class Reflection>
struct PipelineResult {
    Ref<Pipeline> pipeline{};
    Ref<Reflection> reflection{};
    Ref<NYQError> error{};
};

struct CompileFailure {
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message{};
};

/// What a stage makes of the compiler's reply: a variant, or the message of a compilation error.
struct BuiltVariant {
    static BuiltVariant withoutMemory() { return {.failure = "Resource allocation failure", .mayPass = true}; }

    std::unique_ptr<LinkedProgramVariant> variant{};
    const char* failure = nullptr;
    /// Whether a later request for the same key may succeed, and so should compile again.
    bool mayPass = false;
};

struct VariantResult {
    std::shared_ptr<const LinkedProgramVariant> variant{};
    ReflectionKey reflectionKey{};
    Ref<NYQStatistics> statistics{};  ///< Empty unless this request compiled.
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message{};
    NYQData archiverId{};

    template <class Variant>
    std::shared_ptr<const Variant> as() const {
        return std::static_pointer_cast<const Variant>(variant);
    }
    template <class Variant>
    const Variant* get() const {
        return static_cast<const Variant*>(variant.get());
    }
};

/// The objects to which the members refer must live until the request's handler is destroyed. So let the handler own
/// these objects.
struct StageRequest {
    enum class Purpose {
        Pipeline,
        /// Compiles a mesh function only to learn its varyings.
        MeshAnalysis,
        /// Compiles a vertex function only to learn its varyings, without any archives and linked functions.
        VertexAnalysis,
    };

    const StageTraits& traits;
    /// The cache of the function's variants, which the function owns.
    ProgramCache& program;
    std::shared_ptr<StageProgramKey> key;
    const NYQPipelineDescriptor& descriptor;
    NYQStageView stage;
    /// Describes vertex attributes or kernel inputs to the compiler. Only called if `program` lacks the variant.
    std::function<NYQData()> pipelineScript;
    /// Makes a variant from the compiler's reply. Its last step must be acceptVariant().
    std::function<BuiltVariant(const ZQKDeserializedReply&, VariantOptions)> buildVariant;
    DynamicLibraries libraries{};
    NYQData frameworkData{};
    NYQData archiverId{};
    Purpose purpose = Purpose::Pipeline;
    bool allowsVIRNTInterfaces = true;
};

/// Pass NoError if it is the driver that refuses the request, and not the compiler. The returned error's code is 2 for
/// such a refusal or a fatal error, 3 for a compilation error, 4 for a time-out, and 5 for anything else.
Ref<NYQError> errorForCompilerError(NYQCompilerError error, std::string message);

inline Ref<NYQError> errorForRefusal(std::string message) {
    return errorForCompilerError(NYQCompilerError::NoError, std::move(message));
}

/// A factory must outlive its asynchronous requests.
class UserShaderFactory {
public:
    using VariantHandler = std::function<void(VariantResult&&)>;
    using DynamicLibraryHandler = std::function<void(Ref<NYQDynamicLibrary>, Ref<NYQError>)>;
    using ErrorHandler = std::function<void(Ref<NYQError>)>;

    UserShaderFactory(Device& device, const Compiler& compiler, bool useVIRNTInterfaces)
        : device(device), compiler(compiler), useVIRNTInterfaces(useVIRNTInterfaces) {}
    UserShaderFactory(const UserShaderFactory& other, bool useVIRNTInterfaces)
        : UserShaderFactory(other.device, other.compiler, useVIRNTInterfaces) {}

    /// Returns the object in which the function keeps its variants. If this object is new, first calls `prepare` on it.
    template <class Holder>
    Ref<Holder> programOf(NYQFunction& function, std::function<void(Holder&)> prepare = {}) const {
        if (auto* holder = dynamic_cast<Holder*>(_NYQFunction::of(function).keptVendorPrivate())) {
            return {holder, Ref<NYQObject>()};
        }
        if (Ref<Holder> holder = dynamicRefCast<Holder>(function.vendorPrivate())) {
            return holder;
        }
        auto fresh = makeRef<Holder>();
        if (prepare) {
            prepare(*fresh);
        }
        const std::lock_guard guard(slotLockOf(function));
        if (Ref<Holder> holder = dynamicRefCast<Holder>(function.vendorPrivate())) {
            return holder;
        }
        static_cast<_NYQFunction&>(function).keepVendorPrivate(fresh);
        return fresh;
    }

    /// The dynamic libraries of a stage and its linked functions, with preloaded ones first. std::nullopt on error.
    std::optional<DynamicLibraryList> loadDynamicLibrariesForFunctions(const NYQStageView& stage,
                                                                       Ref<NYQError>* error) const;

    /// Adds the device's and the options' compile switches to those of a descriptor.
    _ZQKCommonContextStateZQP compileSwitches(_ZQKCommonContextStateZQP switches, NYQPipelineOptions options) const;

    /// Fills in the members that the program keys of fragment, tile and compute functions have in common.
    void fillStageKey(auto& key, const NYQPipelineDescriptor& descriptor, const NYQStageView& stage,
                      const NYQCompilerOptions& compilerOptions, NYQPipelineOptions options) const {
        const bool mayLinkBinary = mayLinkBinaryFunctions(stage);
        key.cs.mutableBuffers = mutableBufferMask(stage.buffers);
        key.cs.common = compileSwitches(descriptorSwitches(compilerOptions, mayLinkBinary), options);
        key.cs.textureWriteFPRoundingMode = roundingModeCode(descriptor.textureWriteRoundingMode);
        key.cs.supportExternalVisibleFunctions = mayLinkBinary;
        key.non_reflection_pipeline_options = options & kNonReflectionOptions;
    }

    /// Finds or compiles a stage's variant, and calls `done` once. For a synchronous request, returns only after that.
    void resolveVariant(StageRequest stage, const PipelineRequest& request, VariantHandler done) const;

    /// Finds or compiles one of the driver's own object-stage programs. A failed compile is never tried again.
    VariantResult resolveDriverVariant(ProgramCache& program, const ProgramKey& key,
                                       sys::FunctionRef<BuiltVariant(const ZQKDeserializedReply&)> buildVariant) const;

    /// The last step of `buildVariant`: refuses a variant that cannot run, and records the use of one that can.
    /// `usage` names the program's features for telemetry. `refusal` is an error that the stage has found, or null.
    BuiltVariant acceptVariant(const StageTraits& traits, std::unique_ptr<LinkedProgramVariant> variant,
                               bool supportIndirectCommandBuffers, UsageWords usage,
                               const char* refusal = nullptr) const;

    /// Makes the variants of the stage's linked intersection functions, in their order, from the compiler's replies.
    std::variant<IntersectionVariantSets, CompileFailure> createVirLinkedIntersectionVariantSets(
        const ZQKReplyArray& replies, const StageRequest& stage, NYQPipelineOptions options,
        const CompileFunctionReplyMetadata& metadata) const;

    /// Compiles a visible or an intersection function on its own, so that pipelines can link it as a binary function.
    /// Uses `descriptor`'s pipeline options, not `request`'s. With `archiveOnly`, a visible function is only archived.
    void compileBinaryFunction(const Ref<NYQFunction>& function, const NYQFunctionDescriptor& descriptor,
                               const PipelineRequest& request, bool archiveOnly, ErrorHandler done) const;

    void createDynamicLibrary(Ref<NYQLibrary> library, const NYQCompilerOptions& driverCompilerOptions,
                              const PipelineRequest& request, DynamicLibraryHandler done) const;

    void traceCompileStart(CompileTraceCode code, const void* subject, bool asynchronous) const;
    void traceCompileEnd(CompileTraceCode code, const void* subject, uint64_t time = 0, uint64_t codeSize = 0) const;

    Device& device;
    const Compiler& compiler;
    const bool useVIRNTInterfaces;

private:
    DynamicLibraryKey libraryKey(const NYQCompilerOptions& driverCompilerOptions, NYQPipelineOptions options) const;
    NYQCompileFunctionRequestData functionRequest(const Ref<NYQFunction>& function,
                                                  const NYQFunctionDescriptor& descriptor,
                                                  const PipelineRequest& request) const;
    void compileVisibleFunction(const Ref<NYQFunction>& function, const NYQFunctionDescriptor& descriptor,
                                const PipelineRequest& request, bool keepLibrary, ErrorHandler done) const;
    /// False, with the function unchanged, if the binary cannot be read.
    bool createDynamicLibraryForFunction(NYQFunction& function, const NYQData& binary) const;
    void createBinaryLinkedIntersectionProgramVariants(const Ref<NYQFunction>& function,
                                                       NYQFunctionDescriptor descriptor, const PipelineRequest& request,
                                                       ErrorHandler done) const;

    /// The lock for setting the function's vendorPrivate(). All devices' factories share it.
    static sys::UnfairLock& slotLockOf(const NYQFunction& function);
};

_ZQKCommonContextStateZQP withOptionSwitches(_ZQKCommonContextStateZQP switches, NYQPipelineOptions options);

UsageWords usageOf(std::initializer_list<std::pair<Usage, bool>> features);

}  // namespace ZQV
