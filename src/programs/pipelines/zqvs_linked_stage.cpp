/*
 * Derives from a linked program what the rest of the driver needs: limits for stack, spills and
 * ray payloads, handles for functions, and lists of memory and binaries. setVariant() fills
 * `loader_runtime_state`, and the later steps read or raise it, so they depend on their order.
 * Handles are made from three sources: the program's visible functions, the libraries' symbols and
 * the intersection sets. Lookups by name first find the function object and then its handle. A
 * copied stage gets its handles by translating the addresses of its source.
 */
#include "programs/pipelines/zqvs_linked_stage.h"

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "platform/system/log.h"
#include "programs/variants/zqvs_user_intersection_program.h"
#include "support/zqvs_math.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

NYQData imageOrCode(const auto& image, std::span<const uint8_t> code) {
    return image.empty() ? makeData(code.data(), code.size()) : makeData(image.data(), image.size());
}

void visitResources(const ProgramVariant& variant, ResourceVisitor visit) {
    variant.esl_state.forEachResource([&](TravikNyxelResource* resource) { visit(*resource); });
}

}  // namespace

_NYQPipelineStateBinary binaryOf(const ProgramVariant& variant) {
    return {imageOrCode(variant.debug_image, variant.code().bytes()), variant.unique_id, variant.function_id};
}

_NYQProgramAddressTableMappedBinary mappingOf(const ProgramVariant& variant, std::string_view type) {
    return {variant.program_address(), variant.code().size(), variant.unique_id, std::string(type)};
}

// The rounding is done in 64 bits and then saturated, because a depth close to UINT32_MAX would
// wrap to 0 in 32 bits. A depth of 13 becomes 16; 0 keeps the value that `payload` already has.
void limitTraversalDepth(RayPayloadSizeAlignImpl& payload, uint32_t maxDepth) {
    if (maxDepth != 0) {
        payload.max_traversal_depth = saturate<uint32_t>(alignUp<uint64_t>(maxDepth, 8));
    }
}

// The state is filled through `program_`, since the parameter is empty after the move.
void LinkedStage::setVariant(std::shared_ptr<const LinkedProgramVariant> variant, uint32_t callStackDepth) {
    program_ = LinkedProgram(std::move(variant));
    program_->fillRuntimeState(loader_runtime_state, callStackDepth);
}

// Intersection functions are programs of their own, with their own runtime state and their own
// `allowsLargeStack`. The stage's figure doesn't cover them, so each is tested separately, and one
// excess is enough.
bool LinkedStage::exceedsStackLimit() const {
    const auto exceeds = [](const DynamicLoader::RuntimeState& state, const ProgramVariant& program) {
        // Without the qualification, the name would find this method instead of the free function.
        return ZQV::exceedsStackLimit(state.stackBytes(), program.allowsLargeStack);
    };
    return exceeds(loader_runtime_state, *program_) ||
           std::ranges::any_of(intersection_pipeline_sets, [&](const auto& set) {
               return std::ranges::any_of(set->pipelines(), [&](const IntersectionPipeline& pipeline) {
                   return exceeds(pipeline.runtimeState, *pipeline.variant);
               });
           });
}

// Works from the state as it is now: anything linked later isn't counted unless the program is
// completed again.
void LinkedStage::completeProgram() {
    program_.complete(program_->needsAfter(loader_runtime_state));
}

// Raises only the stage's own figures; the state of each intersection pipeline, which sits in a
// shared set, stays as it is.
void LinkedStage::computeMaximumRayPayloadSizes() {
    for (const auto& set : intersection_pipeline_sets) {
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            loader_runtime_state.ray_payload_size_align.merge(pipeline.runtimeState.ray_payload_size_align);
        }
    }
}

bool LinkedStage::createScsPerShaderConfigTable(Device& device, bool useIndirectHeaps, uint32_t maxTraversalDepth) {
    // A stage that the pipeline lacks has no program, so that is tested before the program is
    // asked.
    if (!program_.get() || !program_->readsScsConfig()) {
        return false;
    }
    ScsLayoutGen1 layout = loader_runtime_state.ray_payload_size_align.scs_layout;
    // `layout` is a copy, so the limit affects the table but not `loader_runtime_state`. The
    // minimum is taken in 32 bits because the default limit is UINT32_MAX. It is at most the
    // layout's own depth: 16 stays 16 by default and becomes 8 with a limit of 8.
    layout.traversal_depth = narrow<uint16_t>(std::min<uint32_t>(layout.traversal_depth, maxTraversalDepth));
    scs_per_shader_config_table = device.heaps.dataFor(useIndirectHeaps).allocateImpl(sizeof layout);
    storeUnaligned(scs_per_shader_config_table.cpuAddress(), layout);
    return true;
}

// Starts from the device's figures and raises them for each intersection function, so that one
// configuration serves them all. Without such functions, `intersectionSpill` is left untouched.
void LinkedStage::constructSpillParamsForIntersection(Device& device) {
    if (intersection_pipeline_sets.empty()) {
        return;
    }
    SpillInfoGen3 spill(device.spillFigures);
    for (const auto& set : intersection_pipeline_sets) {
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            spill.checkSpillParamsForIntersection(pipeline.spillBytes(), pipeline.variant->invariantIprBytes);
        }
    }
    intersectionSpill = spill.config;
}

/// Does nothing if the function already has a handle.
void LinkedStage::addHandle(Device& device, const Ref<NYQFunction>& function, FunctionHandleType type, uint64_t value,
                            std::shared_ptr<const void> slotOwner) {
    // The lookup creates a missing entry, so a null handle marks a new one. The entry also keeps
    // the function alive; otherwise its address, which is the key, could be reused by another
    // function.
    if (FunctionHandleEntry& entry = function_handle_map[function.get()]; !entry.handle) {
        entry = {function, ZQVQ7TFamilyFunctionHandle::initWithHandleType(type, function->name(), device.object, value,
                                                                          std::move(slotOwner))};
    }
}

void LinkedStage::addIntersectionHandle(Device& device, const Ref<NYQFunction>& function, size_t setIndex) {
    // The driver's own variants have no intersection pipeline sets, even if the descriptor names functions.
    if (setIndex >= intersection_pipeline_sets.size()) {
        return;
    }
    const std::shared_ptr<IntersectionPipelineSet>& set = intersection_pipeline_sets[setIndex];
    // An index in the device's table means the same to every pipeline and can outlive this stage,
    // so that handle also holds the set that owns the slot. An index in this stage's sets has no
    // slot to keep.
    if (set->hasFunctionHandle()) {
        addHandle(device, function, FunctionHandleType::GlobalIntersection, set->emulationSlot(), set);
    } else {
        addHandle(device, function, FunctionHandleType::Intersection, setIndex);
    }
}

// Indexes the libraries lazily, continuing where the last call stopped: with 3 indexed and 5
// present, only positions 3 and 4 are added. The key is the address of the link information, by
// which a library's copy is found from the original. Positions are stored instead of pointers to
// elements, because the vector may move its elements when it grows.
const DynamicLibrary* LinkedStage::linkedFormOf(const NYQDynamicLibrary& library) const {
    for (; indexedLibraries_ < dylib_resources.size(); ++indexedLibraries_) {
        libraryPositions_.try_emplace(&dylib_resources[indexedLibraries_]->linkInfo(), indexedLibraries_);
    }
    const auto found = libraryPositions_.find(&DynamicLibrary::of(library)->linkInfo());
    return found == libraryPositions_.end() ? nullptr : &*dylib_resources[found->second];
}

// The address is computed from the code of the form that this stage is linked to, which may be a
// copy at another place than `library`. A library that isn't linked and a symbol that isn't found
// both end in kNoAddress: no handle is made and the result is false.
bool LinkedStage::addLibraryHandle(Device& device, const Ref<NYQFunction>& function, const NYQDynamicLibrary& library) {
    const DynamicLibrary* placed = linkedFormOf(library);
    const uint64_t address = placed ? placed->linkInfo().addressForSymbol(function->name(), placed->codeAddress())
                                    : DynamicLoader::LinkInfo::kNoAddress;
    if (address == DynamicLoader::LinkInfo::kNoAddress) {
        return false;
    }
    const bool visible = function->functionType() == NYQFunctionType::Visible;
    addHandle(device, function, visible ? FunctionHandleType::Visible : FunctionHandleType::Other, address);
    return true;
}

void LinkedStage::constructFunctionHandles(Device& device, const NYQLinkedFunctions& linked,
                                           const FunctionLibraries& binaryFunctionLibraries) {
    // An index in `intersection_pipeline_sets`. An intersection function that is listed twice has two entries there.
    size_t nextSet = 0;
    for (const Ref<NYQFunction>& function : linked.functions) {
        // If two functions have the same name, the first one keeps it. The second can still be
        // found by object.
        name_to_function_map.try_emplace(function->name(), function);
        if (isIntersectionFunction(function)) {
            // The index advances even if no handle is made, so that it stays in step with the
            // sets.
            addIntersectionHandle(device, function, nextSet++);
        } else if (function->functionType() == NYQFunctionType::Visible) {
            const uint64_t offset = program_->visible_functions.getVisibleFunctionOffset(function->name().c_str());
            // A visible function that the program doesn't contain gets no handle; handleOf()
            // reports this when the application asks for it.
            if (offset != VisibleFunctionsMap::kNotFound) {
                addHandle(device, function, FunctionHandleType::Visible, offset);
            }
        }
    }
    // Private functions get no handles, but their sets lie between the public and the binary ones
    // and must be skipped. With 2 public and 1 private intersection functions, the first binary
    // one has index 3.
    nextSet += static_cast<size_t>(std::ranges::count_if(linked.privateFunctions, isIntersectionFunction));
    for (size_t i = 0; i < linked.binaryFunctions.size(); ++i) {
        // `binaryFunctionLibraries` runs parallel to `linked.binaryFunctions` and must be at least
        // as long. A null library marks an intersection function.
        if (const Ref<NYQDynamicLibrary>& library = binaryFunctionLibraries[i]) {
            addLibraryHandle(device, linked.binaryFunctions[i], *library);
        } else {
            addIntersectionHandle(device, linked.binaryFunctions[i], nextSet++);
        }
    }
}

// Functions are compared by object, so another object with the same name isn't found.
Ref<NYQFunctionHandle> LinkedStage::handleOf(const NYQFunction* function, const char* call) const {
    const auto entry = function_handle_map.find(function);
    if (entry != function_handle_map.end()) {
        return entry->second.handle;
    }
    // The report reads the function's name, so the object is checked first.
    if (checkObject(function, "function", call)) {
        sys::reportFailure(
            "%s gives nothing: the pipeline was linked without %s, with another object of it, or with it as a private "
            "function",
            call, function->name().c_str());
    }
    return nullptr;
}

Ref<NYQFunctionHandle> LinkedStage::handleOf(std::string_view name, const char* call) const {
    const auto entry = name_to_function_map.find(name);
    if (entry != name_to_function_map.end()) {
        // A name is registered even if its function got no handle. In that case the other overload
        // reports the failure.
        return handleOf(entry->second.get(), call);
    }
    // The name is copied to a string because a view need not end in a null character, which %s
    // relies on.
    sys::reportFailure(
        "%s gives nothing: %s is not among the `functions` that the pipeline itself was linked with. Look for binary "
        "functions by object, and for inherited ones in the pipeline from which this one was made",
        call, std::string(name).c_str());
    return nullptr;
}

// A function in the program itself is found by name. Any other must lie in the code of one of the
// source's libraries, and keeps its offset in the copy. Example: 0x5040, in a library at 0x5000
// whose copy is at 0x9000, becomes 0x9040.
uint64_t LinkedStage::addressOfCopy(const ZQVQ7TFamilyFunctionHandle& original, const LinkedStage& source) const {
    const uint64_t inProgram = program_->visible_functions.getVisibleFunctionOffset(original.name().c_str());
    if (inProgram != VisibleFunctionsMap::kNotFound) {
        return inProgram;
    }
    // The copies of the libraries are in the order of the originals.
    for (size_t i = 0; i < std::min(dylib_resources.size(), source.dylib_resources.size()); ++i) {
        // The subtraction is unsigned: an address below the library wraps to a huge offset, so the
        // single comparison rejects both sides of the range.
        const GpuAddress offset = original.value - source.dylib_resources[i]->codeAddress();
        if (offset < source.dylib_resources[i]->codeSize()) {
            return dylib_resources[i]->codeAddress() + offset;
        }
    }
    return DynamicLoader::LinkInfo::kNoAddress;
}

// Handles of other types are skipped, and so are functions without an address in this stage. The
// map can therefore have fewer entries than the source has handles, and callers must expect
// missing keys.
CloneHandleMap LinkedStage::copyHandlesOf(Device& device, const LinkedStage& source) {
    CloneHandleMap handles;
    for (const auto& [function, entry] : source.function_handle_map) {
        const ZQVQ7TFamilyFunctionHandle& original = *entry.handle;
        if (original.type != FunctionHandleType::Visible) {
            continue;
        }
        const uint64_t address = addressOfCopy(original, source);
        if (address != DynamicLoader::LinkInfo::kNoAddress) {
            addHandle(device, entry.function, original.type, address);
            // If two functions share an address in `source`, the first one visited keeps the key.
            handles.try_emplace(original.value, handleOf(function));
        }
    }
    return handles;
}

void LinkedStage::forEachIntersectionVariant(sys::FunctionRef<void(const LinkedProgramVariant&)> visit) const {
    for (const auto& set : intersection_pipeline_sets) {
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            visit(*pipeline.variant);
        }
    }
}

// The program's entry is replaced, while libraries and intersection functions are appended to
// their lists. Both list entries are created even if they stay empty.
void LinkedStage::addPipelineBinaries(NYQPipelineBinaries& binaries, const std::string& name) const {
    binaries[name] = {binaryOf(*program_)};
    auto& libraries = binaries[name + "-dynamic-libraries"];
    for (const DynamicLibrary::Use& library : dylib_resources) {
        libraries.push_back(
            {imageOrCode(library->debugImage(), {library->moduleInfo().sections.code.data, library->codeSize()}),
             library->uniqueId(), library->debugId()});
    }
    auto& functions = binaries[name + "-intersection-functions"];
    forEachIntersectionVariant([&](const ProgramVariant& variant) { functions.push_back(binaryOf(variant)); });
}

// Only appends, so several stages can be gathered in the same `tables`.
void LinkedStage::appendProgramAddressTables(NYQMappedBinaries& tables, std::string_view type,
                                             std::string_view libraryType) const {
    tables.push_back(mappingOf(*program_, type));
    for (const DynamicLibrary::Use& library : dylib_resources) {
        tables.push_back({library->codeAddress(), library->codeSize(), library->uniqueId(), std::string(libraryType)});
    }
    forEachIntersectionVariant(
        [&](const ProgramVariant& variant) { tables.push_back(mappingOf(variant, "user-intersection")); });
}

void LinkedStage::forEachTable(ResourceVisitor visit) const {
    const DynamicLoader::RuntimeState& state = loader_runtime_state;
    const std::initializer_list<const HeapBuffer*> tables{state.got.get(), state.global_constructors.get(),
                                                          &scs_per_shader_config_table};
    for (const HeapBuffer* table : tables) {
        // The loader's two tables can be null pointers, while the third is a member that may be an
        // empty buffer. Both cases are tested here.
        if (table && *table) {
            visit(*table->resource());
        }
    }
}

// Unlike enumIntersectionResources(), this visits the state loads of each set, if they exist, and
// leaves out the libraries of the intersection pipelines.
void LinkedStage::forEachLinkedResource(ResourceVisitor visit) const {
    forEachTable(visit);
    for (const auto& set : intersection_pipeline_sets) {
        if (const IntersectionEslData* stateLoads = set->existingEslData()) {
            visit(*stateLoads->resource());
        }
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            visitResources(*pipeline.variant, visit);
        }
    }
}

void LinkedStage::enumIntersectionResources(ResourceVisitor visit) const {
    for (const auto& set : intersection_pipeline_sets) {
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            visitResources(*pipeline.variant, visit);
            if (pipeline.library) {
                pipeline.library->enumResources(visit);
            }
        }
    }
}

// Nothing here removes duplicates: a library shared by two intersection functions is visited
// twice, so `visit` must accept repeats.
void LinkedStage::enumResources(ResourceVisitor visit) const {
    visitResources(*program_, visit);
    for (const DynamicLibrary::Use& library : dylib_resources) {
        library->enumResources(visit);
    }
    enumIntersectionResources(visit);
    forEachTable(visit);
}

}  // namespace ZQV
