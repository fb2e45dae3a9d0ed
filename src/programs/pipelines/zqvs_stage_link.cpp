
/*
 * Links the machine code of one pipeline stage with the intersection functions, dynamic libraries,
 * binary functions and driver modules that it uses. link() handles a new stage, linkCopyOf() links
 * private copies of another stage's libraries, and addFunctions() extends a stage that has first
 * taken over its source through inheritFrom(). All three fill a LinkPlan in a fixed module order
 * and hand it to the loader through load(); function handles come after that. The stage's lists of
 * libraries and of intersection sets only grow at the end here, so that inherited entries keep
 * their positions, which addFunctions() and refusalOfAdded() count on.
 */
#include "device/zqvs_device.h"
#include "programs/pipelines/zqvs_linked_stage.h"
#include "programs/variants/zqvs_user_intersection_program.h"

#include <algorithm>

namespace ZQV {
namespace {

using DynamicLoader::LinkInfo;
using DynamicLoader::ModuleInfo;
using DynamicLoader::RuntimeState;

// The index list may be shorter than the function list: with indices {7}, position 0 gives 7 and
// position 1 gives 0.
uint32_t resourceIndexAt(std::span<const uint64_t> indices, size_t position) {
    return position < indices.size() ? saturate<uint32_t>(indices[position]) : 0;
}

// Decides whether link() may skip the loader. The pipeline's libraries do not count by themselves:
// they matter only to code that has something to resolve. A null stage function counts as one
// without relocations.
bool hasAnythingToLink(const NYQStageView& stage, const LinkedProgramVariant& variant) {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    return !linked.functions.empty() || !linked.privateFunctions.empty() || !linked.binaryFunctions.empty() ||
           !variant.link_info->externalRelocations.empty() || variant.link_info->usesConstructorTable() ||
           (stage.function && !stage.function->relocations().empty());
}

// `error` may be null. It is written only on a refusal, so a message that is already there
// survives a success.
bool areCompiled(std::span<const Ref<NYQFunction>> functions, std::string* error) {
    const std::string refusal = refusalOfUncompiled(functions);
    if (error && !refusal.empty()) {
        *error = refusal;
    }
    return refusal.empty();
}

/// Whether `image` must be linked after `libraries`: it refers to a symbol there, or is a function of the same name as
/// one there. Of two such functions, callers get the one that was linked first, which must be the library's.
bool mustFollow(const LinkInfo& image, std::span<const Ref<NYQDynamicLibrary>> libraries) {
    const auto isInLibrary = [&](HashedName name) {
        return std::ranges::any_of(libraries, [&](const Ref<NYQDynamicLibrary>& library) {
            const auto& symbols = DynamicLibrary::of(*library)->linkInfo().exportedSymbols;
            return symbols.find(name) != symbols.end();
        });
    };
    // A reference that the image exports itself needs no library. If the image refers to "g" and a
    // library exports "g", the image must follow, but not if it exports "g" too. The image's own
    // name is tested without that exception.
    return isInLibrary(image.name) || std::ranges::any_of(image.referencedNames, [&](const std::string& reference) {
               const std::string_view name = DynamicLoader::symbolNameOf(reference);
               return isInLibrary(name) && !image.exportedSymbols.contains(name);
           });
}

}  // namespace

// An empty result means no refusal. Only the first function without code is named, and null
// entries are passed over, so callers that can't take null must test for it themselves.
std::string refusalOfUncompiled(std::span<const Ref<NYQFunction>> functions) {
    for (const Ref<NYQFunction>& function : functions) {
        if (function && !function->vendorPrivate()) {
            return "The binary function " + function->name() + " has no compiled code: make it with kCompileToBinary";
        }
    }
    return {};
}

/// Collects the machine code and the entry points for one link. The link patches copies of the application's code, as
/// other stages may use the originals.
class LinkedStage::LinkPlan {
public:
    /// `linkedBefore` is the stage from which this one is derived, if any.
    explicit LinkPlan(LinkedStage& stage, const LinkedStage* linkedBefore = nullptr) : stage_(stage) {
        // The stage's own entry point comes first, followed by those that addSet() adds. The
        // second pointer is the state from the earlier link, or null if this is the first.
        entryPoints_.push_back(
            {&stage.loader_runtime_state, linkedBefore ? &linkedBefore->loader_runtime_state : nullptr});
        // The copy is made when the loader asks for it during load(), not here. A program that was
        // linked before gets no copier, so this link leaves its code as it is.
        addModule(stage.program_->moduleInfo(), linkedBefore ? kLinkedBefore : kToLink,
                  [&stage] { return stage.program_.copyImage(); });
    }

    /// `linkedBefore` is the linked set from which `set` was copied, if any.
    void addSet(IntersectionPipelineSet& set, const IntersectionPipelineSet* linkedBefore) {
        // Pipelines are paired with those of `linkedBefore` by position, so both sets must hold
        // the same pipelines in the same order.
        for (size_t i = 0; i < set.pipelines().size(); ++i) {
            RuntimeState& state = set.runtimeState(i);
            entryPoints_.push_back({&state, linkedBefore ? &linkedBefore->pipelines()[i].runtimeState : nullptr});
            addModule(set.moduleInfo(i), linkedBefore ? kLinkedBefore : kToLink,
                      [&set, i] { return set.copyImage(i); });
        }
    }

    /// Does nothing for a library that the stage has linked before.
    void addLibrary(const NYQDynamicLibrary& object, const std::vector<NYQRelocation>& relocations) {
        // Returns before the relocations are applied, so those passed for a library that is
        // already present have no effect.
        if (stage_.linkedFormOf(object)) {
            return;
        }
        DynamicLibrary::Use& library = stage_.dylib_resources.emplace_back(DynamicLibrary::of(object));
        // A true result means that the library now has code of its own for this stage, which the
        // link may patch in place. Otherwise the code may be shared and has to be copied.
        if (library.applySPIRelocations(relocations)) {
            return addOwnLibrary(library);
        }
        // Captures the position, not the reference `library`: a later addLibrary() may make the
        // vector reallocate and leave the reference dangling. For the third library the position
        // is 2.
        addModule(library->moduleInfo(), kToLink, [this, position = stage_.dylib_resources.size() - 1] {
            return stage_.dylib_resources[position].copyImage();
        });
    }
    // `libraries` must come from librariesOf() for the same functions, as both are read with one
    // index. A null entry is an intersection function, whose code enters the plan through
    // addSet().
    void addFunctions(std::span<const Ref<NYQFunction>> functions, const FunctionLibraries& libraries) {
        for (size_t i = 0; i < functions.size(); ++i) {
            if (libraries[i]) {
                addLibrary(*libraries[i], functions[i]->relocations());
            }
        }
    }
    // The copier is empty because addModule() drops it for modules that were linked before, so it
    // is never called.
    void addLibraryLinkedBefore(const DynamicLibrary::Use& library) {
        addModule(library->moduleInfo(), kLinkedBefore, {});
    }
    /// Adds a library to which the link may write, since no other stage has it.
    void addOwnLibrary(const DynamicLibrary::Use& library) {
        addModule(library->moduleInfo(), kToLink, [sections = library->moduleInfo().sections] { return sections; });
    }
    /// Adds functions of the driver's own. They need no copies, since every link patches them alike.
    void addDriverModules(std::span<const ModuleInfo> modules) {
        for (const ModuleInfo& module : modules) {
            addModule(module, kToLink, [sections = module.sections] { return sections; });
        }
    }

    /// Whether the code that is linked now, or one of the functions in `added`, needs `libraries`.
    bool needs(std::span<const Ref<NYQDynamicLibrary>> libraries, const FunctionLibraries& added) const {
        // Looks at the modules to link, not at those linked before. Hence the new sets and driver
        // modules must be in the plan by the time of this call. The functions in `added` are
        // tested separately because they join the plan later, behind the libraries.
        return std::ranges::any_of(modulesToLink_,
                                   [&](const ModuleInfo& module) { return mustFollow(*module.linkInfo, libraries); }) ||
               std::ranges::any_of(added, [&](const Ref<NYQDynamicLibrary>& function) {
                   return function && mustFollow(DynamicLibrary::of(*function)->linkInfo(), libraries);
               });
    }

    // Although const, this changes the stage through `stage_`. `options.error` goes to the loader
    // alone, so a failure of the last check below writes no message.
    bool load(Device& device, const StageLinkOptions& options) const {
        const bool linked = DynamicLoader::load(
            device,
            {.modules = modules_,
             .modulesToLink = modulesToLink_,
             .entryPoints = entryPoints_,
             .extraDataAreaBytes = stage_.program_->threadLocalBytes,
             .filter = options.filter,
             .useIndirectHeaps = options.useIndirectHeaps,
             .mainBuiltinPsoState = options.mainBuiltinPsoState ? &*options.mainBuiltinPsoState : nullptr,
             .copyImage = [this](size_t module) { return copiers_[module](); }},
            options.error);
        // Runs before the check for emulation records, so that each set has been through
        // finishLink() when it is asked. If that check fails, the stage is already marked as
        // linked, and callers must go by the return value.
        if (linked) {
            stage_.finishParts();
        }
        return linked && std::ranges::none_of(stage_.intersection_pipeline_sets,
                                              [](const auto& set) { return set->lacksEmulationRecord(); });
    }

private:
    using Copier = std::function<DynamicLoader::ImageSections()>;
    /// Which link patches a module's machine code: an earlier one, or this one.
    enum Image : bool { kLinkedBefore, kToLink };

    // `modulesToLink_` and `copiers_` grow together, since the loader passes an index into the
    // former to get a copy from the latter. With a program linked before and two new libraries,
    // `modules_` has three entries and `copiers_[0]` belongs to `modules_[1]`.
    void addModule(const ModuleInfo& module, Image image, Copier copier) {
        modules_.push_back(module);
        if (image == kToLink) {
            modulesToLink_.push_back(module);
            copiers_.push_back(std::move(copier));
        }
    }

    LinkedStage& stage_;
    // Every module in the order of linking, including those that an earlier link has patched.
    std::vector<ModuleInfo> modules_;
    std::vector<ModuleInfo> modulesToLink_;
    std::vector<Copier> copiers_;
    std::vector<DynamicLoader::EntryPointInfo> entryPoints_;
};

// The result has one entry for each function, at the same position, and null stands for an
// intersection function. If any other function has no library, the whole result is nullopt, so a
// null entry has just one meaning.
std::optional<LinkedStage::FunctionLibraries> LinkedStage::librariesOf(std::span<const Ref<NYQFunction>> functions) {
    FunctionLibraries libraries;
    for (const Ref<NYQFunction>& function : functions) {
        const bool hasLibrary = !isIntersectionFunction(function);
        if (!libraries.emplace_back(hasLibrary ? libraryOf(*function) : nullptr) && hasLibrary) {
            return std::nullopt;
        }
    }
    return libraries;
}

// Covers inherited sets and libraries as well as new ones. load() calls it only once the loader
// has succeeded.
void LinkedStage::finishParts() {
    isLinked_ = true;
    for (const auto& set : intersection_pipeline_sets) {
        set->finishLink();
    }
    for (const DynamicLibrary::Use& library : dylib_resources) {
        library->refreshDebugImage();
    }
}

// Needs `intersectionDepth_`, which createIntersectionPipelineSets() or inheritFrom() must have
// set. Nothing is appended on failure, which includes a function whose program is not of the
// expected class.
bool LinkedStage::appendSetOfBinaryFunction(Device& device, const NYQFunction& function, uint32_t resourceIndex) {
    const auto program = dynamicRefCast<ZQVQ7TFamilyIntersectionProgram>(function.vendorPrivate());
    auto set = program ? program->_impl.getOrCreatePipelineSet(device, intersectionDepth_, resourceIndex,
                                                               function.relocations())
                       : nullptr;
    if (!set) {
        return false;
    }
    intersection_pipeline_sets.push_back(std::move(set));
    return true;
}

bool LinkedStage::createIntersectionPipelineSets(Device& device, const NYQStageView& stage) {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    intersectionDepth_ = saturate<uint32_t>(stage.maxCallStackDepth);

    // A set for each intersection function, in the descriptor's order. The driver's own programs have none.
    auto compiled = program_->intersectionVariantSets.begin();
    // `compiled` keeps its place between the two calls below, so the variant sets must be in the
    // order public, then private functions. With functions {f, a} and private functions {b}, where
    // f is no intersection function, a takes set 0 with resource index 1 of its list, and b takes
    // set 1 with index 0 of its own.
    const auto appendCompiled = [&](const NYQLinkedFunctions::Functions& functions, std::span<const uint64_t> indices) {
        for (size_t i = 0; i < functions.size(); ++i) {
            if (isIntersectionFunction(functions[i]) && compiled != program_->intersectionVariantSets.end()) {
                const auto& set = intersection_pipeline_sets.emplace_back(std::make_shared<IntersectionPipelineSet>(
                    **compiled++, device, intersectionDepth_, resourceIndexAt(indices, i), false));
                set->applySPIRelocations(functions[i]->relocations());
            }
        }
    };
    appendCompiled(linked.functions, linked.functionResourceIndices);
    appendCompiled(linked.privateFunctions, linked.privateFunctionResourceIndices);

    for (size_t i = 0; i < linked.binaryFunctions.size(); ++i) {
        const Ref<NYQFunction>& function = linked.binaryFunctions[i];
        if (isIntersectionFunction(function) &&
            !appendSetOfBinaryFunction(device, *function, resourceIndexAt(linked.binaryFunctionResourceIndices, i))) {
            return false;
        }
    }
    return true;
}

bool LinkedStage::link(Device& device, const NYQStageView& stage, std::span<const Ref<NYQDynamicLibrary>> libraries,
                       const StageLinkOptions& options) {
    // The test for compiled code comes first, so that its message is set before any pipeline set
    // is made.
    if (!areCompiled(stage.linkedFunctions.binaryFunctions, options.error) ||
        !createIntersectionPipelineSets(device, stage)) {
        return false;
    }
    if (!options.always && !hasAnythingToLink(stage, *program_)) {
        // No library is linked on this path. They are kept so that addFunctions() can link them
        // later, if an added function turns out to need them.
        if (stage.supportAddingBinaryFunctions) {
            librariesForAdded_.assign(libraries.begin(), libraries.end());
        }
        // The loader would take this from the options, but it does not run on this path.
        loader_runtime_state.uses_indirect_heaps = options.useIndirectHeaps;
        // A stack that is too large does not fail here, since the caller checks for it and reports it.
        return exceedsStackLimit() || DynamicLoader::fitsLaunch(loader_runtime_state, options.error);
    }
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    const auto functionLibraries = librariesOf(linked.binaryFunctions);
    if (!functionLibraries) {
        return false;
    }
    // Must precede the plan, whose constructor already takes the program's module information.
    if (stage.function) {
        program_.applySPIRelocations(stage.function->relocations());
    }

    LinkPlan plan(*this);
    plan.addDriverModules(options.extraModules);
    for (const auto& set : intersection_pipeline_sets) {
        plan.addSet(*set, nullptr);
    }
    for (const Ref<NYQDynamicLibrary>& library : libraries) {
        plan.addLibrary(*library, library->relocations());
    }
    // Follows the libraries because of two functions with the same name, callers get the one
    // linked first.
    plan.addFunctions(linked.binaryFunctions, *functionLibraries);
    if (!plan.load(device, options)) {
        return false;
    }
    constructFunctionHandles(device, linked, *functionLibraries);
    return true;
}

// Links the program, the driver modules and the libraries, but adds no intersection sets and makes
// no function handles.
bool LinkedStage::linkCopyOf(Device& device, const LinkedStage& source, const StageLinkOptions& options) {
    program_.copyImage();
    LinkPlan plan(*this);
    plan.addDriverModules(options.extraModules);
    for (const DynamicLibrary::Use& library : source.dylib_resources) {
        // The new DynamicLibrary belongs to this stage alone, so the link can write to it in place
        // while the source keeps its own.
        plan.addOwnLibrary(dylib_resources.emplace_back(std::make_shared<DynamicLibrary>(*library)));
    }
    return plan.load(device, options);
}

// Expects a stage without intersection sets, since addFunctions() pairs the sets of both stages by
// position.
void LinkedStage::inheritFrom(const LinkedStage& source) {
    isLinked_ = source.isLinked_;
    program_ = source.program_;
    loader_runtime_state = source.loader_runtime_state;
    intersectionDepth_ = source.intersectionDepth_;
    dylib_resources = source.dylib_resources;
    librariesForAdded_ = source.librariesForAdded_;
    function_handle_map = source.function_handle_map;
    for (const auto& set : source.intersection_pipeline_sets) {
        // Each set is copied because the next link gets the runtime states of its pipelines as
        // entry points to fill in, while the source's states serve as the earlier ones.
        intersection_pipeline_sets.push_back(std::make_shared<IntersectionPipelineSet>(*set));
    }
}

// Appends a set for each intersection function, in the order of `functions`; addFunctions() relies
// on this when it hands out handles. A null function or one of another device ends the loop, and
// sets appended before it remain.
bool LinkedStage::mergeAndInsertAdditionalBinaryLinkedFunctions(Device& device,
                                                                std::span<const Ref<NYQFunction>> functions,
                                                                std::span<const uint64_t> resourceIndices) {
    for (size_t i = 0; i < functions.size(); ++i) {
        if (!functions[i] || functions[i]->device() != &device.object) {
            return false;
        }
        if (isIntersectionFunction(functions[i]) &&
            !appendSetOfBinaryFunction(device, *functions[i], resourceIndexAt(resourceIndices, i))) {
            return false;
        }
    }
    return true;
}

bool LinkedStage::addFunctions(Device& device, const LinkedStage& source, std::span<const Ref<NYQFunction>> functions,
                               std::span<const uint64_t> resourceIndices, const StageLinkOptions& options) {
    if (!areCompiled(functions, options.error) ||
        !mergeAndInsertAdditionalBinaryLinkedFunctions(device, functions, resourceIndices)) {
        return false;
    }
    const auto libraries = librariesOf(functions);
    if (!libraries) {
        return false;
    }

    LinkPlan plan(*this, &source);
    // Taken from the source, because this stage already has the new sets too. With two in the
    // source and one added, sets 0 and 1 were linked before and set 2 is new.
    const size_t inheritedSets = source.intersection_pipeline_sets.size();
    for (size_t i = 0; i < inheritedSets; ++i) {
        plan.addSet(*intersection_pipeline_sets[i], source.intersection_pipeline_sets[i].get());
    }
    // Must run before any addLibrary(), while the list still holds nothing but inherited
    // libraries. Later ones would otherwise be taken for linked and stay unpatched.
    for (const DynamicLibrary::Use& library : dylib_resources) {
        plan.addLibraryLinkedBefore(library);
    }
    for (const auto& set : std::span(intersection_pipeline_sets).subspan(inheritedSets)) {
        plan.addSet(*set, nullptr);
    }
    plan.addDriverModules(options.extraModules);
    // Libraries that nothing calls must not limit the pipeline's threads.
    if (!librariesForAdded_.empty() && plan.needs(librariesForAdded_, *libraries)) {
        for (const Ref<NYQDynamicLibrary>& library : librariesForAdded_) {
            plan.addLibrary(*library, library->relocations());
        }
    }
    plan.addFunctions(functions, *libraries);
    if (!plan.load(device, options)) {
        return false;
    }
    // Walks through the new sets in step with the intersection functions. With two inherited sets
    // and functions {a, g, b}, where g has a library, a gets set 2 and b gets set 3.
    size_t nextSet = inheritedSets;
    for (size_t i = 0; i < functions.size(); ++i) {
        if (!(*libraries)[i]) {
            addIntersectionHandle(device, functions[i], nextSet++);
            continue;
        }
        // The map may hold a handle inherited from the source for the same function, which must
        // make way for the new one.
        function_handle_map.erase(functions[i].get());
        if (!addLibraryHandle(device, functions[i], *(*libraries)[i])) {
            return false;
        }
    }
    return true;
}

// Call it after addFunctions(): it examines the libraries beyond the source's count. With three in
// the source and five here, those are the last two. A result of nullopt means that there is no
// objection.
std::optional<std::string> LinkedStage::refusalOfAdded(const LinkedStage& source) const {
    if (program_->readsGlobalOffsets()) {
        return std::nullopt;
    }
    // The program loads no global offset table, so new libraries must not need one. New intersection functions may need
    // one, as they load it themselves.
    const auto added = std::span(dylib_resources).subspan(source.dylib_resources.size());
    const bool readsTable = std::ranges::any_of(
        added, [](const DynamicLibrary::Use& library) { return library->linkInfo().gotLayout.size() != 0; });
    return readsTable ? std::optional("The pipeline was made without support for adding such functions") : std::nullopt;
}

}  // namespace ZQV
