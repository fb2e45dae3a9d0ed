// What all pipeline factories share: the one path from a stage's key to its cached variant, and the compiles of
// functions and libraries that pipelines link against.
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
    /// Completions run on the global queue. For a synchronous request, they have run when the call returns.
    bool asynchronous = false;
    Ref<NYQBinaryArchive> destinationArchive{};
    /// Where to look the functions up, instead of compiling them. Only for synchronous requests.
    const NYQArchiveSource* archiveLookup = nullptr;
    Ref<NYQ4CompilerTask> task{};

    bool has(NYQPipelineOptions option) const { return (options & option) != 0; }
};

/// Adds the option for compile statistics, if a tool has them recorded for every compile.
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
    /// Whether the next request for the same key should try again.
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
    /// The variant, or null if there is none.
    template <class Variant>
    const Variant* get() const {
        return static_cast<const Variant*>(variant.get());
    }
};

/// One stage's request for a variant. Its references must be valid until the request's handler is destroyed, so let the
/// handler own the descriptor and the libraries.
struct StageRequest {
    enum class Purpose {
        Pipeline,
        // Compiles a function only to learn its varyings: without reflection, a task or the request's archives.
        MeshAnalysis,
        /// Like MeshAnalysis, but also ignores the descriptor's archives, script and linked functions.
        VertexAnalysis,
    };

    const StageTraits& traits;
    /// Owned by the descriptor's function.
    ProgramCache& program;
    std::shared_ptr<StageProgramKey> key;
    const NYQPipelineDescriptor& descriptor;
    NYQStageView stage;
    /// Only called if the function has to be compiled.
    std::function<NYQData()> pipelineScript;
    /// Makes a variant from the compiler's reply. Its last step must be acceptVariant().
    std::function<BuiltVariant(const ZQKDeserializedReply&, VariantOptions)> buildVariant;
    DynamicLibraries libraries{};
    NYQData frameworkData{};
    NYQData archiverId{};
    Purpose purpose = Purpose::Pipeline;
    bool allowsVIRNTInterfaces = true;
};

/// The new error's code is 2 for a fatal error or NoError, 3 for a compilation error, 4 for a time-out, and 5 for
/// anything else.
Ref<NYQError> errorForCompilerError(NYQCompilerError error, std::string message);

inline Ref<NYQError> errorForRefusal(std::string message) {
    return errorForCompilerError(NYQCompilerError::NoError, std::move(message));
}

/// A factory must outlive its asynchronous requests.
class UserShaderFactory {
public:
    using VariantHandler = std::function<void(VariantResult&&)>;
    using DynamicLibraryHandler = std::function<void(Ref<NYQDynamicLibrary>, Ref<NYQError>)>;
    /// Gets an empty error on success.
    using ErrorHandler = std::function<void(Ref<NYQError>)>;

    UserShaderFactory(Device& device, const Compiler& compiler, bool useVIRNTInterfaces)
        : device(device), compiler(compiler), useVIRNTInterfaces(useVIRNTInterfaces) {}
    UserShaderFactory(const UserShaderFactory& other, bool useVIRNTInterfaces)
        : UserShaderFactory(other.device, other.compiler, useVIRNTInterfaces) {}

    /// The driver's part of a function, which lives as long as the function. The first call makes it, and `prepare`
    /// sees it before any other thread does.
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

    /// The libraries that a stage and its linked functions need, the preloaded ones first. Nothing after an error.
    std::optional<DynamicLibraryList> loadDynamicLibrariesForFunctions(const NYQStageView& stage,
                                                                       Ref<NYQError>* error) const;

    /// Adds the device's and the options' compile switches to those of a descriptor.
    _ZQKCommonContextStateZQP compileSwitches(_ZQKCommonContextStateZQP switches, NYQPipelineOptions options) const;

    /// Fills in what the keys of fragment, tile and compute functions take from their descriptors in the same way.
    void fillStageKey(auto& key, const NYQPipelineDescriptor& descriptor, const NYQStageView& stage,
                      const NYQCompilerOptions& compilerOptions, NYQPipelineOptions options) const {
        const bool mayLinkBinary = mayLinkBinaryFunctions(stage);
        key.cs.mutableBuffers = mutableBufferMask(stage.buffers);
        key.cs.common = compileSwitches(descriptorSwitches(compilerOptions, mayLinkBinary), options);
        key.cs.textureWriteFPRoundingMode = roundingModeCode(descriptor.textureWriteRoundingMode);
        key.cs.supportExternalVisibleFunctions = mayLinkBinary;
        key.non_reflection_pipeline_options = options & kNonReflectionOptions;
    }

    /// Finds the variant in the stage's cache, or has it compiled. `done` is called once; for a synchronous request,
    /// before this returns.
    void resolveVariant(StageRequest stage, const PipelineRequest& request, VariantHandler done) const;

    /// For the driver's own object programs: synchronous, without reflection, and a failure is never tried again.
    VariantResult resolveDriverVariant(ProgramCache& program, const ProgramKey& key,
                                       sys::FunctionRef<BuiltVariant(const ZQKDeserializedReply&)> buildVariant) const;

    /// The last step of `buildVariant`: refuses a variant that cannot run, and records the use of one that can.
    /// `usage` is what the stage reports besides its compile, and `refusal` a fault that only the stage can see.
    BuiltVariant acceptVariant(const StageTraits& traits, std::unique_ptr<LinkedProgramVariant> variant,
                               bool supportIndirectCommandBuffers, UsageWords usage,
                               const char* refusal = nullptr) const;

    /// The sets of the intersection functions that were compiled with a stage, in the order of its linked functions.
    /// Only for a reply without an error.
    std::variant<IntersectionVariantSets, CompileFailure> createVirLinkedIntersectionVariantSets(
        const ZQKReplyArray& replies, const StageRequest& stage, NYQPipelineOptions options,
        const CompileFunctionReplyMetadata& metadata) const;

    /// Compiles a visible or an intersection function on its own, so that pipelines can link it as a binary function.
    /// The options are the descriptor's. With `archiveOnly`, a visible function does not keep its code.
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

    /// The lock for filling the function's vendor-private slot. All devices' factories share it.
    static sys::UnfairLock& slotLockOf(const NYQFunction& function);
};

_ZQKCommonContextStateZQP withOptionSwitches(_ZQKCommonContextStateZQP switches, NYQPipelineOptions options);

UsageWords usageOf(std::initializer_list<std::pair<Usage, bool>> features);

}  // namespace ZQV
