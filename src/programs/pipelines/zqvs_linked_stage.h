// One stage of a pipeline: a program with everything that has been linked to it. A compute pipeline is one such stage,
// and a render pipeline has one for each of its functions. A stage never changes what it shares with other pipelines:
// where its link writes to a program or a library, it has a copy of its own.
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
/// One for each intersection function: the public ones, the private ones, the binary ones, and those added later.
using IntersectionPipelineSets = std::vector<std::shared_ptr<IntersectionPipelineSet>>;

struct StageLinkOptions {
    /// For a pipeline that supports indirect command buffers.
    bool useIndirectHeaps = false;
    /// Gets the loader's message. Other failures have none.
    std::string* error = nullptr;
    DynamicLoader::DynamicLibraryFilter* filter = nullptr;

    // For fragment stages.
    std::optional<DylibBuiltinState::MainBuiltinPsoState> mainBuiltinPsoState{};
    /// The framebuffer functions. The caller keeps them placed.
    std::vector<DynamicLoader::ModuleInfo> extraModules{};
    /// Links even a stage that names nothing to link against.
    bool always = false;
};

class LinkedStage {
public:
    /// Starts the run-time state from the variant's own figures.
    void setVariant(std::shared_ptr<const LinkedProgramVariant> variant, uint32_t callStackDepth);
    /// The program as it is linked, with the sizes that a launch needs. Null for a stage that the pipeline lacks.
    const LinkedProgramVariant* stageVariant() const { return program_.get(); }
    const std::shared_ptr<const LinkedProgramVariant>& sharedVariant() const { return program_.shared(); }

    /// The first link: makes the stage's intersection sets and, if it has anything to link, links it with them, with
    /// `libraries` and with its binary functions. The functions get handles.
    bool link(Device& device, const NYQStageView& stage, std::span<const Ref<NYQDynamicLibrary>> libraries,
              const StageLinkOptions& options);

    /// After the link, and before anything binds the stage: gives its program the sizes that the link has found.
    void completeProgram();

    /// Makes this new stage the same as `source`, except that no function can be found by name any more.
    void inheritFrom(const LinkedStage& source);
    /// Links a stage that has inherited from `source` again, so that it can call these compiled functions too. They get
    /// handles. `resourceIndices` may be empty.
    bool addFunctions(Device& device, const LinkedStage& source, std::span<const Ref<NYQFunction>> functions,
                      std::span<const uint64_t> resourceIndices, const StageLinkOptions& options);
    /// After that, why the stage cannot run the functions that `source` lacks, if it cannot.
    std::optional<std::string> refusalOfAdded(const LinkedStage& source) const;
    /// The first link of a stage that has been given the program of `source`: with copies of its libraries.
    bool linkCopyOf(Device& device, const LinkedStage& source, const StageLinkOptions& options);

    /// What a thread needs of its stack, with everything that it may call.
    uint32_t stackBytes() const { return loader_runtime_state.stackBytes(); }
    SpillBytes spillBytes() const { return program_->spillBytesAfter(loader_runtime_state); }
    /// Of the stage's program, or of an intersection function.
    bool exceedsStackLimit() const;

    // The steps for ray tracing, in this order, after the link.
    void computeMaximumRayPayloadSizes();
    /// Writes the stage's layout word where its program reads it. False if the program doesn't.
    bool createScsPerShaderConfigTable(Device& device, bool useIndirectHeaps, uint32_t maxTraversalDepth = UINT32_MAX);
    /// Sets `intersectionSpill` if the stage has intersection functions.
    void constructSpillParamsForIntersection(Device& device);

    Ref<NYQFunctionHandle> handleOf(const NYQFunction* function) const;
    Ref<NYQFunctionHandle> handleOf(std::string_view name) const;
    /// After `linkCopyOf`: gives the copies of the visible functions handles, and lists them by the originals'
    /// addresses.
    CloneHandleMap copyHandlesOf(Device& device, const LinkedStage& source);

    /// Adds the entries `name`, `name`-dynamic-libraries and `name`-intersection-functions.
    void addPipelineBinaries(NYQPipelineBinaries& binaries, const std::string& name) const;
    /// The libraries' type is `libraryType`, and that of the intersection functions "user-intersection".
    void appendProgramAddressTables(NYQMappedBinaries& tables, std::string_view type,
                                    std::string_view libraryType) const;
    void forEachIntersectionVariant(sys::FunctionRef<void(const LinkedProgramVariant&)> visit) const;
    /// The memory that the stage owns besides its program, as a command lists it: its tables, any of which an
    /// intersection function may read, and the intersection functions. Libraries lie in heaps that every command lists.
    void forEachLinkedResource(ResourceVisitor visit) const;
    /// Otherwise there is nothing to list, but for the layout table that its binding lists.
    bool isLinked() const { return isLinked_; }
    void forEachTable(ResourceVisitor visit) const;
    void enumIntersectionResources(ResourceVisitor visit) const;
    /// The memory of the program, the libraries, the intersection functions and the tables, as a residency set holds
    /// it.
    void enumResources(ResourceVisitor visit) const;

    DynamicLoader::RuntimeState loader_runtime_state;
    PipelineDylibResources dylib_resources;
    IntersectionPipelineSets intersection_pipeline_sets;
    std::optional<SpillConfig> intersectionSpill;
    HeapBuffer scs_per_shader_config_table;

private:
    class LinkPlan;
    /// The code of functions that have been compiled on their own, beside them; empty for an intersection function. It
    /// is read once for a link: another thread may compile a function again.
    using FunctionLibraries = std::vector<Ref<NYQDynamicLibrary>>;

    struct FunctionHandleEntry {
        Ref<NYQFunction> function;
        Ref<ZQVQ7TFamilyFunctionHandle> handle;
    };

    bool createIntersectionPipelineSets(Device& device, const NYQStageView& stage);
    bool mergeAndInsertAdditionalBinaryLinkedFunctions(Device& device, std::span<const Ref<NYQFunction>> functions,
                                                       std::span<const uint64_t> resourceIndices);
    void finishParts();
    /// The stage's own form of a library that has been linked to it.
    const DynamicLibrary* linkedFormOf(const NYQDynamicLibrary& library) const;
    bool appendSetOfBinaryFunction(Device& device, const NYQFunction& function, uint32_t resourceIndex);
    /// Nothing when there is a function without code.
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
    /// The call depth of the descriptor. An object or a mesh stage's own is always 1.
    uint32_t intersectionDepth_ = 1;
    /// Of the first `indexedLibraries_` members of `dylib_resources`, which only grows.
    mutable std::unordered_map<const DynamicLoader::LinkInfo*, size_t> libraryPositions_;
    mutable size_t indexedLibraries_ = 0;
    std::unordered_map<const NYQFunction*, FunctionHandleEntry> function_handle_map;
    std::map<std::string, Ref<NYQFunction>, std::less<>> name_to_function_map;
};

/// What tools are told of a variant.
_NYQPipelineStateBinary binaryOf(const ProgramVariant& variant);
/// For the driver's own programs, which keep no image.
_NYQPipelineStateBinary binaryWithCodeOf(const ProgramVariant& variant);
_NYQProgramAddressTableMappedBinary mappingOf(const ProgramVariant& variant, std::string_view type);

/// The code of a visible function that has been compiled on its own; empty for any other.
inline Ref<NYQDynamicLibrary> libraryOf(const NYQFunction& function) {
    return dynamicRefCast<NYQDynamicLibrary>(function.vendorPrivate());
}

/// Applies a descriptor's `maxAccelerationStructureTraversalDepth`, of which 0 is no limit, to later merges.
void limitTraversalDepth(RayPayloadSizeAlignImpl& payload, uint32_t maxDepth);

}  // namespace ZQV
