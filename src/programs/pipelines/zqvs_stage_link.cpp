// Linking a stage, for the first time and again with added functions.

#include "device/zqvs_device.h"
#include "programs/pipelines/zqvs_linked_stage.h"
#include "programs/variants/zqvs_user_intersection_program.h"

#include <algorithm>

namespace ZQV {
namespace {

using DynamicLoader::ModuleInfo;
using DynamicLoader::RuntimeState;

/// Pipelines share variants and libraries, and a link patches them in place.
sys::UnfairLock& sharedImagesLock() {
    static sys::UnfairLock lock;
    return lock;
}

uint32_t resourceIndexAt(std::span<const uint64_t> indices, size_t position) {
    return position < indices.size() ? static_cast<uint32_t>(indices[position]) : 0;
}

bool hasAnythingToLink(const NYQStageView& stage, const LinkedProgramVariant& variant) {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    return !linked.functions.empty() || !linked.privateFunctions.empty() || !linked.binaryFunctions.empty() ||
           !variant.link_info.externalRelocations.empty() || (stage.function && !stage.function->relocations().empty());
}

}  // namespace

/// The images and entry points of one link.
class LinkedStage::LinkPlan {
public:
    /// Whether the link patches an image, or only looks into it.
    enum Image : bool { kLinkedBefore, kToLink };

    LinkPlan(LinkedStage& stage, const RuntimeState& base, Image image) : stage_(stage) {
        entryPoints_.push_back({&stage.loader_runtime_state, &base});
        addModule(stage.variant_->moduleInfo(), image);
    }

    void addModule(const ModuleInfo& module, Image image) {
        modules_.push_back(module);
        if (image == kToLink) {
            modulesToLink_.push_back(module);
        }
    }

    /// `linkedBefore` is the set that this one is a copy of, if it has been linked.
    void addSet(IntersectionPipelineSet& set, const IntersectionPipelineSet* linkedBefore) {
        RuntimeState* snapshot = nullptr;
        if (set.isGlobal()) {
            snapshot = snapshots_.emplace_back(&set, set.snapshotRuntimeStates()).second.data();
        }
        for (size_t i = 0; i < set.pipelines().size(); ++i) {
            RuntimeState* state = snapshot ? &snapshot[i] : &set.pipelines()[i].runtimeState;
            entryPoints_.push_back(
                {state, linkedBefore && !snapshot ? &linkedBefore->pipelines()[i].runtimeState : state});
            addModule(set.pipelines()[i].moduleInfo(), linkedBefore ? kLinkedBefore : kToLink);
        }
    }

    void addLibrary(const NYQDynamicLibrary& object) {
        const DynamicLibrary::Use& library = stage_.dylib_resources.emplace_back(DynamicLibrary::of(object));
        library->applySPIRelocations(object.relocations());
        addModule(library->moduleInfo(), kToLink);
    }

    bool load(Device& device, const StageLinkOptions& options) const {
        return DynamicLoader::load(device,
                                   {.modules = modules_,
                                    .modulesToLink = modulesToLink_,
                                    .entryPoints = entryPoints_,
                                    .extraDataAreaBytes = stage_.variant_->threadLocalBytes,
                                    .filter = options.filter,
                                    .useIndirectHeaps = options.useIndirectHeaps,
                                    .mainBuiltinPsoState = options.mainBuiltinPsoState},
                                   options.error);
    }

    void raiseSharedSets() const {
        for (const auto& [set, states] : snapshots_) {
            set->raiseRuntimeStates(states);
        }
    }

private:
    LinkedStage& stage_;
    std::vector<ModuleInfo> modules_;
    std::vector<ModuleInfo> modulesToLink_;
    std::vector<DynamicLoader::EntryPointInfo> entryPoints_;
    /// Other pipelines use the global sets meanwhile, so the link works on copies of their states.
    std::vector<std::pair<IntersectionPipelineSet*, std::vector<RuntimeState>>> snapshots_;
};

bool LinkedStage::appendSetOfBinaryFunction(Device& device, const NYQFunction& function, uint32_t callStackDepth,
                                            uint32_t resourceIndex) {
    const auto program = dynamicRefCast<ZQVQ7TFamilyIntersectionProgram>(function.vendorPrivate());
    auto set = program ? program->_impl.getOrCreatePipelineSet(device, callStackDepth, resourceIndex) : nullptr;
    if (!set) {
        return false;
    }
    intersection_pipeline_sets.push_back(std::move(set));
    return true;
}

bool LinkedStage::createIntersectionPipelineSets(Device& device, const NYQStageView& stage) {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    // The descriptor's, also in an object or a mesh stage, whose own depth is always 1.
    const auto depth = static_cast<uint32_t>(stage.maxCallStackDepth);

    // The sets of the functions that were compiled with the variant, in the same order. A variant that the driver
    // supplies has none, whatever the descriptor lists.
    auto compiled = variant_->intersectionVariantSets.begin();
    const auto appendCompiled = [&](const NYQLinkedFunctions::Functions& functions, std::span<const uint64_t> indices) {
        for (size_t i = 0; i < functions.size(); ++i) {
            if (isIntersectionFunction(functions[i]) && compiled != variant_->intersectionVariantSets.end()) {
                intersection_pipeline_sets.push_back(std::make_shared<IntersectionPipelineSet>(
                    **compiled++, device, depth, resourceIndexAt(indices, i), false));
            }
        }
    };
    appendCompiled(linked.functions, linked.functionResourceIndices);
    appendCompiled(linked.privateFunctions, linked.privateFunctionResourceIndices);

    for (size_t i = 0; i < linked.binaryFunctions.size(); ++i) {
        const Ref<NYQFunction>& function = linked.binaryFunctions[i];
        if (isIntersectionFunction(function) &&
            !appendSetOfBinaryFunction(device, *function, depth,
                                       resourceIndexAt(linked.binaryFunctionResourceIndices, i))) {
            return false;
        }
    }
    return true;
}

bool LinkedStage::link(Device& device, const NYQStageView& stage, std::span<const Ref<NYQDynamicLibrary>> libraries,
                       const StageLinkOptions& options) {
    if (!createIntersectionPipelineSets(device, stage)) {
        return false;
    }
    if (!options.always && !hasAnythingToLink(stage, *variant_)) {
        return true;
    }
    std::vector<Ref<NYQDynamicLibrary>> allLibraries(libraries.begin(), libraries.end());
    for (const Ref<NYQFunction>& function : stage.linkedFunctions.binaryFunctions) {
        if (const auto library = libraryOf(*function)) {
            library->setRelocations(function->relocations());
            allLibraries.push_back(library);
        } else if (!isIntersectionFunction(function)) {
            return false;
        }
    }

    const std::lock_guard guard(sharedImagesLock());
    LinkPlan plan(*this, loader_runtime_state, LinkPlan::kToLink);
    for (const ModuleInfo& module : options.extraModules) {
        plan.addModule(module, LinkPlan::kToLink);
    }
    if (stage.function) {
        variant_->link_info.applySPIRelocations(stage.function->relocations(), variant_->imageSections());
    }
    for (const auto& set : intersection_pipeline_sets) {
        plan.addSet(*set, nullptr);
    }
    for (const auto& library : allLibraries) {
        plan.addLibrary(*library);
    }
    const bool linked = plan.load(device, options);

    variant_->refreshDebugImage();
    forEachIntersectionVariant([](LinkedProgramVariant& variant) { variant.refreshDebugImage(); });
    plan.raiseSharedSets();
    return linked;
}

bool LinkedStage::linkCopyOf(Device& device, const LinkedStage& source, const StageLinkOptions& options) {
    const std::lock_guard guard(sharedImagesLock());
    LinkPlan plan(*this, loader_runtime_state, LinkPlan::kToLink);
    for (const ModuleInfo& module : options.extraModules) {
        plan.addModule(module, LinkPlan::kToLink);
    }
    for (const DynamicLibrary::Use& library : source.dylib_resources) {
        const auto& copy = dylib_resources.emplace_back(std::make_shared<DynamicLibrary>(*library));
        plan.addModule(copy->moduleInfo(), LinkPlan::kToLink);
    }
    const bool linked = plan.load(device, options);
    variant_->refreshDebugImage();
    return linked;
}

void LinkedStage::inheritFrom(const LinkedStage& source) {
    variant_ = variant_ ? variant_ : source.variant_;
    loader_runtime_state = source.loader_runtime_state;
    dylib_resources = source.dylib_resources;
    function_handle_map = source.function_handle_map;
    handleOwners_ = source.handleOwners_;
    for (const auto& set : source.intersection_pipeline_sets) {
        intersection_pipeline_sets.push_back(set->isGlobal() ? set : std::make_shared<IntersectionPipelineSet>(*set));
        if (!set->isGlobal() && set->hasFunctionHandle()) {
            handleOwners_.push_back(set);
        }
    }
}

bool LinkedStage::mergeAndInsertAdditionalBinaryLinkedFunctions(Device& device,
                                                                std::span<const Ref<NYQFunction>> functions,
                                                                std::span<const uint64_t> resourceIndices) {
    for (size_t i = 0; i < functions.size(); ++i) {
        if (!functions[i]) {
            return false;
        }
        if (isIntersectionFunction(functions[i])) {
            if (!appendSetOfBinaryFunction(device, *functions[i], loader_runtime_state.max_call_stack_depth,
                                           resourceIndexAt(resourceIndices, i))) {
                return false;
            }
            addIntersectionHandle(device, functions[i], intersection_pipeline_sets.size() - 1);
        }
    }
    return true;
}

bool LinkedStage::addFunctions(Device& device, const LinkedStage& source, std::span<const Ref<NYQFunction>> functions,
                               std::span<const uint64_t> resourceIndices, const StageLinkOptions& options) {
    if (!mergeAndInsertAdditionalBinaryLinkedFunctions(device, functions, resourceIndices)) {
        return false;
    }

    const std::lock_guard guard(sharedImagesLock());
    LinkPlan plan(*this, source.loader_runtime_state, LinkPlan::kLinkedBefore);
    const size_t inheritedSets = source.intersection_pipeline_sets.size();
    for (size_t i = 0; i < inheritedSets; ++i) {
        plan.addSet(*intersection_pipeline_sets[i], source.intersection_pipeline_sets[i].get());
    }
    for (const DynamicLibrary::Use& library : dylib_resources) {
        plan.addModule(library->moduleInfo(), LinkPlan::kLinkedBefore);
    }
    for (const auto& set : std::span(intersection_pipeline_sets).subspan(inheritedSets)) {
        plan.addSet(*set, nullptr);
    }
    for (const ModuleInfo& module : options.extraModules) {
        plan.addModule(module, LinkPlan::kToLink);
    }
    for (const Ref<NYQFunction>& function : functions) {
        if (isIntersectionFunction(function)) {
            continue;
        }
        const auto library = libraryOf(*function);
        if (!library) {
            return false;
        }
        if (auto relocations = function->relocations(); !relocations.empty()) {
            library->setRelocations(std::move(relocations));
        }
        plan.addLibrary(*library);
        function_handle_map.erase(function.get());
        if (!addLibraryHandle(device, function, *library)) {
            return false;
        }
    }
    if (!plan.load(device, options)) {
        return false;
    }
    plan.raiseSharedSets();
    return true;
}

}  // namespace ZQV
