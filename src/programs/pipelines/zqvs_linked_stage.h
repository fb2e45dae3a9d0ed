// One stage of a pipeline: a program with everything that has been linked to it. A stage never changes a program or a
// library that other pipelines use: if a link must write to one, the stage first makes a copy of its own.
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "memory/zqva_residency_set.h"
#include "programs/function_tables/zqvs_function_table_set.h"
#include "programs/pipelines/zqva_function_handle.h"
#include "programs/variants/zqvs_linked_variant.h"

#include <nyxel/pipeline_binaries.h>
#include <nyxel/pipeline_descriptor.h>

namespace ZQV {

class IntersectionPipelineSet;

using PipelineDylibResources = std::vector<DynamicLibrary::Use>;
/// A set for each intersection function: the descriptor's public, private and binary ones, then those added later.
using IntersectionPipelineSets = std::vector<std::shared_ptr<IntersectionPipelineSet>>;

struct StageLinkOptions {
    /// Set for a pipeline that supports indirect command buffers.
    bool useIndirectHeaps = false;
    /// Receives the dynamic loader's error message, or the name of a function without code. Other failures don't change
    /// it.
    std::string* error = nullptr;
    DynamicLoader::DynamicLibraryFilter* filter = nullptr;

    // The pipeline state that a fragment stage's libraries read.
    std::optional<DylibBuiltinState::MainBuiltinPsoState> mainBuiltinPsoState{};
    /// Compiled functions through which a fragment program accesses its render targets. The caller owns their memory.
    std::vector<DynamicLoader::ModuleInfo> extraModules{};
    /// Runs the linker even if the descriptor links nothing to the stage.
    bool always = false;
};

/// An error that names a binary function without compiled code. Empty if there is none.
std::string refusalOfUncompiled(std::span<const Ref<NYQFunction>> functions);

class LinkedStage {
public:
    /// Sets the stage's program, and `loader_runtime_state` to what the program needs without linked code.
    void setVariant(std::shared_ptr<const LinkedProgramVariant> variant, uint32_t callStackDepth);
    /// The linked program. Null for a stage that the pipeline lacks.
    const LinkedProgramVariant* stageVariant() const { return program_.get(); }
    const std::shared_ptr<const LinkedProgramVariant>& sharedVariant() const { return program_.shared(); }

    /// Links the program to `libraries` and the descriptor's functions, of which all but the private ones get handles.
    bool link(Device& device, const NYQStageView& stage, std::span<const Ref<NYQDynamicLibrary>> libraries,
              const StageLinkOptions& options);

    /// Adds the linked code's stack and resources to the program's. Call it after the link, before the stage is bound.
    void completeProgram();

    /// Copies `source`, except for the names by which handleOf() finds functions.
    void inheritFrom(const LinkedStage& source);
    /// Call it after inheritFrom(source). Links `functions` and makes their handles. `resourceIndices` may be empty.
    bool addFunctions(Device& device, const LinkedStage& source, std::span<const Ref<NYQFunction>> functions,
                      std::span<const uint64_t> resourceIndices, const StageLinkOptions& options);
    /// Call it after addFunctions(), with its `source`. Returns an error if the program cannot call the new functions.
    std::optional<std::string> refusalOfAdded(const LinkedStage& source) const;
    /// Links the stage, which must have the program of `source`, to copies of the libraries of `source`.
    bool linkCopyOf(Device& device, const LinkedStage& source, const StageLinkOptions& options);

    /// The stack bytes of a thread, with all functions that it may call.
    uint32_t stackBytes() const { return loader_runtime_state.stackBytes(); }
    SpillBytes spillBytes() const { return program_->spillBytesAfter(loader_runtime_state); }
    /// Whether the program or one of its intersection functions needs too large a stack.
    bool exceedsStackLimit() const;

    // The steps for ray tracing. Call them after the link, in this order.
    void computeMaximumRayPayloadSizes();
    /// Writes the layout of ray payloads for the program. False if the program doesn't read it.
    bool createScsPerShaderConfigTable(Device& device, bool useIndirectHeaps, uint32_t maxTraversalDepth = UINT32_MAX);
    /// Sets `intersectionSpill` if the stage has intersection functions.
    void constructSpillParamsForIntersection(Device& device);

    // Null if there is no such handle. These report that in the name of the application's call.
    Ref<NYQFunctionHandle> handleOf(const NYQFunction* function, const char* call = __builtin_FUNCTION()) const;
    Ref<NYQFunctionHandle> handleOf(std::string_view name, const char* call = __builtin_FUNCTION()) const;
    // Whether handleOf() finds the function.
    bool finds(const NYQFunction* function) const { return function_handle_map.contains(function); }
    bool finds(std::string_view name) const { return name_to_function_map.contains(name); }
    /// Call it after linkCopyOf(). Makes handles for the visible functions, keyed by their addresses in `source`.
    CloneHandleMap copyHandlesOf(Device& device, const LinkedStage& source);

    /// Adds the entries `name`, `name`-dynamic-libraries and `name`-intersection-functions.
    void addPipelineBinaries(NYQPipelineBinaries& binaries, const std::string& name) const;
    /// Adds the program as `type`, the libraries as `libraryType` and intersection functions as "user-intersection".
    void appendProgramAddressTables(NYQMappedBinaries& tables, std::string_view type,
                                    std::string_view libraryType) const;
    void forEachIntersectionVariant(sys::FunctionRef<void(const LinkedProgramVariant&)> visit) const;
    /// Visits what a command must make resident besides the program. Leaves the libraries out, since their heaps are
    /// always resident.
    void forEachLinkedResource(ResourceVisitor visit) const;
    bool isLinked() const { return isLinked_; }
    void forEachTable(ResourceVisitor visit) const;
    void enumIntersectionResources(ResourceVisitor visit) const;
    /// Visits all of the stage's memory, for a residency set.
    void enumResources(ResourceVisitor visit) const;

    DynamicLoader::RuntimeState loader_runtime_state;
    PipelineDylibResources dylib_resources;
    IntersectionPipelineSets intersection_pipeline_sets;
    std::optional<SpillConfig> intersectionSpill;
    HeapBuffer scs_per_shader_config_table;

private:
    class LinkPlan;
    /// The library of each function, or null for an intersection function. A link must get the libraries only once,
    /// since other threads can replace them meanwhile.
    using FunctionLibraries = std::vector<Ref<NYQDynamicLibrary>>;

    struct FunctionHandleEntry {
        Ref<NYQFunction> function;
        Ref<ZQVQ7TFamilyFunctionHandle> handle;
    };

    bool createIntersectionPipelineSets(Device& device, const NYQStageView& stage);
    bool mergeAndInsertAdditionalBinaryLinkedFunctions(Device& device, std::span<const Ref<NYQFunction>> functions,
                                                       std::span<const uint64_t> resourceIndices);
    void finishParts();
    /// The stage's copy of a library, or the library itself if there is no copy. Null if the stage isn't linked to it.
    const DynamicLibrary* linkedFormOf(const NYQDynamicLibrary& library) const;
    bool appendSetOfBinaryFunction(Device& device, const NYQFunction& function, uint32_t resourceIndex);
    /// None if a function has not been compiled.
    static std::optional<FunctionLibraries> librariesOf(std::span<const Ref<NYQFunction>> functions);
    void constructFunctionHandles(Device& device, const NYQLinkedFunctions& linked,
                                  const FunctionLibraries& binaryFunctionLibraries);
    void addHandle(Device& device, const Ref<NYQFunction>& function, FunctionHandleType type, uint64_t value,
                   std::shared_ptr<const void> slotOwner = nullptr);
    void addIntersectionHandle(Device& device, const Ref<NYQFunction>& function, size_t setIndex);
    bool addLibraryHandle(Device& device, const Ref<NYQFunction>& function, const NYQDynamicLibrary& library);

    uint64_t addressOfCopy(const ZQVQ7TFamilyFunctionHandle& original, const LinkedStage& source) const;

    bool isLinked_ = false;
    LinkedProgram program_;
    /// What link() was given but had no use for. Functions that are added later may call these libraries.
    std::vector<Ref<NYQDynamicLibrary>> librariesForAdded_;
    /// The call stack depth that the descriptor gives for intersection functions.
    uint32_t intersectionDepth_ = 1;
    /// The positions of the first `indexedLibraries_` libraries in `dylib_resources`, which only grows.
    mutable std::unordered_map<const DynamicLoader::LinkInfo*, size_t> libraryPositions_;
    mutable size_t indexedLibraries_ = 0;
    std::unordered_map<const NYQFunction*, FunctionHandleEntry> function_handle_map;
    std::map<std::string, Ref<NYQFunction>, std::less<>> name_to_function_map;
};

/// Describes a program to tools. Gives them its code if it has no debug image.
_NYQPipelineStateBinary binaryOf(const ProgramVariant& variant);
_NYQProgramAddressTableMappedBinary mappingOf(const ProgramVariant& variant, std::string_view type);

/// The library of a visible function that has been compiled on its own. Empty for any other function.
inline Ref<NYQDynamicLibrary> libraryOf(const NYQFunction& function) {
    return dynamicRefCast<NYQDynamicLibrary>(function.vendorPrivate());
}

/// Sets `payload.max_traversal_depth` to `maxDepth`, rounded up to a multiple of 8. A `maxDepth` of 0 sets no limit.
void limitTraversalDepth(RayPayloadSizeAlignImpl& payload, uint32_t maxDepth);

}  // namespace ZQV
