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

/// How the caller wants a pipeline made.
struct PipelineRequest {
    NYQPipelineOptions options = 0;
    bool wantsReflection = false;
    /// Completions then run on the global queue; otherwise they have run when the call returns.
    bool asynchronous = false;
    Ref<NYQBinaryArchive> destinationArchive{};
    /// Answers in place of the compiler. Only for synchronous requests.
    const NYQArchiveSource* archiveLookup = nullptr;
    Ref<NYQ4CompilerTask> task{};

    bool has(NYQPipelineOptions option) const { return (options & option) != 0; }
};

/// With the option that the framework's record of compiles needs, while a tool has that switched on.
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

/// What a stage makes of a good reply: a variant, or the message of a compilation error.
struct BuiltVariant {
    static BuiltVariant withoutMemory() { return {.failure = "Resource allocation failure", .mayPass = true}; }

    std::unique_ptr<LinkedProgramVariant> variant{};
    const char* failure = nullptr;
    /// The next request for the same key is to try again.
    bool mayPass = false;
};

/// The outcome of a stage's request.
struct VariantResult {
    std::shared_ptr<const LinkedProgramVariant> variant{};
    ReflectionKey reflectionKey{};
    Ref<NYQStatistics> statistics{};  ///< Empty unless this request compiled.
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message{};
    NYQData archiverId{};

    /// To keep.
    template <class Variant>
    std::shared_ptr<const Variant> as() const {
        return std::static_pointer_cast<const Variant>(variant);
    }
    /// To look at. Null without a variant.
    template <class Variant>
    const Variant* get() const {
        return static_cast<const Variant*>(variant.get());
    }
};

/// One stage's request. The descriptor and the libraries must stay as they are until the completion is destroyed: let
/// that own them.
struct StageRequest {
    enum class Purpose {
        Pipeline,
        // For the varyings alone: no reflection, no archive to add to or look up in, and no task.
        MeshAnalysis,
        VertexAnalysis,  ///< Also without the descriptor's archives, script and linked functions.
    };

    const StageTraits& traits;
    /// The function, which the descriptor holds, keeps it.
    ProgramCache& program;
    std::shared_ptr<StageProgramKey> key;
    const NYQPipelineDescriptor& descriptor;
    NYQStageView stage;
    /// Asked only when there is a compile.
    std::function<NYQData()> pipelineScript;
    /// Gets complete options, with the function's label. It ends with `acceptVariant`.
    std::function<BuiltVariant(const ZQKDeserializedReply&, VariantOptions)> buildVariant;
    DynamicLibraries libraries{};
    NYQData frameworkData{};
    NYQData archiverId{};
    Purpose purpose = Purpose::Pipeline;
    bool allowsVIRNTInterfaces = true;
};

/// Codes 2, 3, 4 and 5 for a fatal error (or none), a compilation error, a time-out and anything else.
Ref<NYQError> errorForCompilerError(NYQCompilerError error, std::string message);

/// For a descriptor that its validation refuses.
inline Ref<NYQError> errorForRefusal(std::string message) {
    return errorForCompilerError(NYQCompilerError::NoError, std::move(message));
}

/// The factory must outlive its asynchronous requests.
class UserShaderFactory {
public:
    /// May take what it needs of the result.
    using VariantHandler = std::function<void(VariantResult&&)>;
    using DynamicLibraryHandler = std::function<void(Ref<NYQDynamicLibrary>, Ref<NYQError>)>;
    /// Gets an empty error on success.
    using ErrorHandler = std::function<void(Ref<NYQError>)>;

    UserShaderFactory(Device& device, const Compiler& compiler, bool useVIRNTInterfaces)
        : device(device), compiler(compiler), useVIRNTInterfaces(useVIRNTInterfaces) {}
    /// For the same device as another factory.
    UserShaderFactory(const UserShaderFactory& other, bool useVIRNTInterfaces)
        : UserShaderFactory(other.device, other.compiler, useVIRNTInterfaces) {}

    /// What the function's vendor-private slot holds. The first caller's stays, and may be prepared by then.
    /// It lives as long as the function.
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

    /// Finds the variant in the stage's program, or has it compiled or looked up. `done` is called once; for a
    /// synchronous request, before this returns.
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
    /// False, with the function left as it was, for a binary that cannot be read.
    bool createDynamicLibraryForFunction(NYQFunction& function, const NYQData& binary) const;
    void createBinaryLinkedIntersectionProgramVariants(const Ref<NYQFunction>& function,
                                                       NYQFunctionDescriptor descriptor, const PipelineRequest& request,
                                                       ErrorHandler done) const;

    /// Held by whoever fills the function's vendor-private slot. All factories use the same.
    static sys::UnfairLock& slotLockOf(const NYQFunction& function);
};

/// Adds the options' compile switches to those of a descriptor.
_ZQKCommonContextStateZQP withOptionSwitches(_ZQKCommonContextStateZQP switches, NYQPipelineOptions options);

/// The bit of each feature that is used, and the unreported bit for any that is not.
UsageWords usageOf(std::initializer_list<std::pair<Usage, bool>> features);

}  // namespace ZQV
