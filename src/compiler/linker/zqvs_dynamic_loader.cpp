/*
 * Links modules into the entry points of a pipeline: it computes their register and memory
 * figures, builds the global offset table and the constructor table, and writes symbol values into
 * the images. load() runs a single Link, whose steps depend on their order: figures decide about
 * the tables, copies settle the final addresses, and only then are references and constructors
 * written. The first entry point's state collects what all entry points share, and assignTables()
 * hands its tables to the others. With a base state, the link extends an earlier one and adds only
 * the figures of the modules to link.
 */
#include "compiler/linker/zqvs_dynamic_loader.h"

#include "compiler/linker/zqvs_dependent_modules.h"
#include "compiler/linker/zqvs_image_patch.h"
#include "device/zqvs_device.h"

#include <algorithm>

namespace ZQV::DynamicLoader {
namespace {

using DylibBuiltinState::MainBuiltinPsoState;
using Definition = DependentModuleDetails::Definition;

constexpr uint32_t kMaxTemporaryRegisters = 96;
/// The table of constructors begins with the size of the thread-local storage, and ends with a 0.
constexpr uint32_t kExtraConstructorSlots = 2;

// Projects each module to its LinkInfo and counts modules, not constructors. The test differs from
// the one in appendConstructors(), so here the result serves to size the table and not to find its
// end.
uint32_t constructorCount(std::span<const ModuleInfo> modules) {
    return narrow<uint32_t>(std::ranges::count_if(modules, &LinkInfo::usesConstructorTable, &ModuleInfo::linkInfo));
}

// A missing table becomes an empty view, which spares the callers a null test.
BufferView viewOf(const std::shared_ptr<HeapBuffer>& buffer) {
    return buffer ? BufferView{buffer->gpuAddress(), buffer->cpuAddress<uint8_t>(), buffer->size()} : BufferView{};
}

/// Adds `perLevel` for each of `depth` levels of calls. Saturates, as an overflow could hide that a limit is exceeded.
uint32_t plusLevels(uint32_t base, uint32_t depth, uint32_t perLevel) {
    // The product is computed in 64 bits, where even the largest operands can't wrap, and is
    // clamped afterwards. With base 100, depth 3 and 64 per level the result is 292.
    return saturate<uint32_t>(base + uint64_t{depth} * perLevel);
}

/// Adds the requirements of functions that aren't called by name: constructors and those in function tables.
void addImageFigures(const LinkInfo& image, FunctionRequirements& callees, RuntimeState& state) {
    // Takes only the constructor's registers and memory sizes. Its flags and interface register
    // bytes are left out.
    if (image.globalConstructor) {
        const FunctionRequirements& own = image.globalConstructor->requirements;
        callees.merge({.temporaryRegisters = own.temporaryRegisters,
                       .spillBytes = own.spillBytes,
                       .lmSpillBytes = own.lmSpillBytes,
                       .sgprLmBytes = own.sgprLmBytes});
    }
    callees.merge(image.visibleFunctionMaxima);

    FunctionRequirements builtin = image.builtinFunctionMaxima;
    // The spill size of builtins moves to its own maximum and is zeroed before the merge.
    // Otherwise it would raise the size per function, which addCalleeFigures() multiplies by the
    // call depth.
    raiseTo(state.max_spill_per_builtin_function_bytes, std::exchange(builtin.spillBytes, 0));
    builtin.usesBuiltinState |= image.usesBuiltinState;
    callees.merge(builtin);

    // 0 stands for no limit, and would win every `min` without this test.
    if (image.threadgroupLimit != 0) {
        state.max_tptg_from_dylibs = std::min(state.max_tptg_from_dylibs, image.threadgroupLimit);
    }
    state.ray_payload_size_align.merge(image.rayPayload);
    state.ray_ifb_payload_variants |= image.emulationMask;
}

// The state may already hold figures of an earlier link, so maxima are only raised and flags only
// set. The maxima must be updated before the totals that are computed from them.
void addCalleeFigures(const FunctionRequirements& callees, RuntimeState& state) {
    raiseTo(state.max_temporary_register_count, callees.temporaryRegisters);
    raiseTo(state.max_spill_per_function_bytes, callees.spillBytes);
    raiseTo(state.max_ipr_per_function_bytes, callees.iprBytes);
    state.has_side_effects |= callees.hasSideEffects;
    state.reads_tgsrs |= callees.readsTgsrs;
    state.uses_pso_state |= callees.usesBuiltinState;
    state.has_texture_stores |= callees.hasTextureStores;

    const uint32_t depth = state.max_call_stack_depth;
    // Room for either ordinary functions at every level or a builtin at one level, whichever needs
    // more. With base 256, depth 4, 64 bytes per function and 512 per builtin, this is max(512,
    // 768) = 768.
    state.total_spill_buffer_bytes =
        std::max(plusLevels(state.base_spill_buffer_bytes, depth, state.max_spill_per_function_bytes),
                 plusLevels(state.base_spill_buffer_bytes, 1, state.max_spill_per_builtin_function_bytes));
    state.total_ipr_buffer_bytes = plusLevels(state.base_ipr_buffer_bytes, depth, state.max_ipr_per_function_bytes);
    // `total` already has room for `largest` bytes at each level of calls, so only what exceeds that is added.
    const auto raiseLevels = [depth](uint32_t& total, uint32_t& largest, uint32_t bytes) {
        // With depth 3, `largest` 16 and `bytes` 40, the total grows by 3 * 24 = 72 and `largest`
        // becomes 40. A smaller or equal `bytes` changes nothing.
        if (bytes > largest) {
            total = plusLevels(total, depth, bytes - largest);
            largest = bytes;
        }
    };
    raiseLevels(state.max_lm_spill_size, state.max_lm_spill_per_function_bytes, callees.lmSpillBytes);
    raiseLevels(state.max_sgpr_lm_size, state.max_sgpr_lm_per_function_bytes, callees.sgprLmBytes);
}

class Link {
public:
    // Keeps a reference to the request, which must outlive the Link. The request needs at least
    // one entry point, as the first one is read here.
    Link(Device& device, const LoadRequest& request, std::string* error)
        : device_(device),
          request_(request),
          error_(error),
          details_(request.modules, request.symbolAliases),
          toLink_(request.modulesToLink.begin(), request.modulesToLink.end()),
          first_(*request.entryPoints.front().state),
          base_(request.entryPoints.front().base) {}

    bool run() {
        // Comes first, because it replaces whole states and would discard anything merged into
        // them earlier.
        for (const EntryPointInfo& entry : request_.entryPoints) {
            startState(entry);
        }
        if (!mergeBindings()) {
            return false;
        }
        const bool fits = std::ranges::all_of(request_.entryPoints,
                                              [this](const EntryPointInfo& entry) { return addFigures(entry); });
        if (fits) {
            // Has to precede assignTables(), which decides by the merged `uses_pso_state` whether
            // the builtin state goes into the table.
            mergeEntryPoints();
        }
        assignTables();
        if (!fits) {
            return false;
        }

        // Without `copyImage`, the images are patched in place. With it, all copies must exist
        // before the first patch, as each copy changes the addresses that other images refer to.
        if (request_.copyImage) {
            copyChangedImages();
        }
        for (const ModuleInfo& module : toLink_) {
            patchReferences(module);
        }
        // Uses the sections in `toLink_` after copying, so that the table gets the addresses of
        // the copies.
        appendConstructors();
        return true;
    }

private:
    bool fail(std::string message) {
        if (error_) {
            *error_ = std::move(message);
        }
        return false;
    }

    void startState(const EntryPointInfo& entry) {
        RuntimeState& state = *entry.state;
        // The copy has to come before the assignments below, which replace the earlier sizes and
        // counts by those for all modules of this link.
        if (entry.base) {
            state = *entry.base;
        }
        state.got_size = details_.gotSize();
        state.global_constructor_count = constructorCount(request_.modules);
        state.tls_alloc_size = details_.dataAreaSize();
        state.total_tls_size = details_.dataAreaSize() + request_.extraDataAreaBytes;
    }

    bool mergeBindings() {
        GlobalBindingTableLayout needed;
        for (const ModuleInfo& module : request_.modulesToLink) {
            for (const Definition* definition : details_.referencesOf(*module.linkInfo)) {
                // A null entry is an undefined name. Stopping here also keeps the rule of
                // targetsOf(), which needs every name to be defined.
                if (!definition) {
                    return fail(details_.createErrorString(request_.modulesToLink));
                }
                needed.merge(definition->symbol->bindings);
            }
            needed.merge(module.linkInfo->bindings);
        }
        // The earlier link has already written binding offsets from this layout into its images,
        // so new bindings go in by append() instead of merge().
        if (base_) {
            first_.global_binding_table_layout.append(needed);
        } else {
            first_.global_binding_table_layout.merge(needed);
        }
        return true;
    }

    bool addFigures(const EntryPointInfo& entry) {
        RuntimeState& state = *entry.state;
        // A base state already includes the figures of the earlier modules, so only the new ones
        // are added to it.
        const std::span<const ModuleInfo> modules = entry.base ? request_.modulesToLink : request_.modules;
        // Starts from the state's own count, so that the limit below applies to it as well as to
        // the functions it can call.
        FunctionRequirements callees{.temporaryRegisters = state.max_temporary_register_count};
        for (const ModuleInfo& module : modules) {
            for (const Definition* definition : details_.referencesOf(*module.linkInfo)) {
                if (!definition) {
                    return fail(details_.createErrorString(modules));
                }
                // A module is added once for each reference to it, and again for each entry point,
                // so the filter sees duplicates.
                if (request_.filter) {
                    request_.filter->add(*definition->module->linkInfo);
                }
                callees.merge(definition->symbol->requirements);
                // Exactly 96 registers still pass, 97 fail.
                if (callees.temporaryRegisters > kMaxTemporaryRegisters) {
                    return fail("Exceeds maximum temporary register allocation");
                }
            }
            addImageFigures(*module.linkInfo, callees, state);
        }
        addCalleeFigures(callees, state);
        return fitsLaunch(state, error_);
    }

    void mergeEntryPoints() {
        for (const EntryPointInfo& entry : request_.entryPoints) {
            // The first entry point is also in the loop, where merging it with itself changes
            // nothing.
            first_.has_side_effects |= entry.state->has_side_effects;
            first_.uses_pso_state |= entry.state->uses_pso_state;
            first_.has_texture_stores |= entry.state->has_texture_stores;
            first_.ray_ifb_payload_variants |= entry.state->ray_ifb_payload_variants;
        }
    }

    void assignTables() {
        const MainBuiltinPsoState* builtin = first_.uses_pso_state ? request_.mainBuiltinPsoState : nullptr;
        // Must be set before the two checks below, which compare it with the base state.
        first_.uses_indirect_heaps = request_.useIndirectHeaps;
        if (needsNewGOT(builtin)) {
            // The builtin state lies at the start of the table, so there is room for it even if
            // the slots need less. It is written after newTable() has copied the earlier table,
            // and replaces the earlier state.
            first_.got = newTable(std::max<uint64_t>(first_.got_size, sizeof(MainBuiltinPsoState)), &RuntimeState::got);
            storeUnaligned(first_.got->cpuAddress(), builtin ? *builtin : MainBuiltinPsoState{});
        }
        if (needsNewConstructorTable()) {
            // Three constructors need 5 slots, or 40 bytes: slot 0 for the size, slots 1 to 3 for
            // the addresses, and slot 4 for the final 0.
            const uint64_t slots = first_.global_constructor_count + kExtraConstructorSlots;
            first_.global_constructors = newTable(slots * sizeof(uint64_t), &RuntimeState::global_constructors);
            // The size is stored in units of 4 bytes, so 64 bytes become 16.
            storeUnaligned<uint64_t>(first_.global_constructors->cpuAddress(), first_.tls_alloc_size / 4);
        }
        // If no new table was needed, these are the tables that the first state took over from its
        // base.
        for (const EntryPointInfo& entry : request_.entryPoints) {
            entry.state->got = first_.got;
            entry.state->global_constructors = first_.global_constructors;
        }
    }

    bool needsNewGOT(const MainBuiltinPsoState* builtin) const {
        if (!base_) {
            return first_.got_size >= sizeof(MainBuiltinPsoState) || builtin;
        }
        // The builtin state is compared by its bytes. A table from assignTables() is never smaller
        // than that state, so the comparison stays within it.
        const bool builtinDiffers =
            builtin && (!base_->got || std::memcmp(base_->got->cpuAddress(), builtin, sizeof *builtin) != 0);
        return builtinDiffers || addsSlots() || viewOf(base_->got).size < first_.got_size ||
               base_->uses_indirect_heaps != first_.uses_indirect_heaps;
    }

    /// Whether the link must fill GOT slots, and so can't share an earlier link's table.
    bool addsSlots() const {
        return std::ranges::any_of(request_.modulesToLink,
                                   [](const ModuleInfo& module) { return module.linkInfo->gotLayout.size() != 0; });
    }

    bool needsNewConstructorTable() const {
        // No table is needed if no module uses one. Otherwise the earlier table is shared unless
        // one of these three values differs; the thread-local size matters because it is stored in
        // the table.
        return first_.global_constructor_count != 0 &&
               (!base_ || first_.global_constructor_count != base_->global_constructor_count ||
                first_.tls_alloc_size != base_->tls_alloc_size ||
                first_.uses_indirect_heaps != base_->uses_indirect_heaps);
    }

    /// Returns a table that begins with a copy of the earlier link's table, if there is one. All other bytes are 0.
    std::shared_ptr<HeapBuffer> newTable(uint64_t size, std::shared_ptr<HeapBuffer> RuntimeState::* which) {
        auto table = std::make_shared<HeapBuffer>(device_.heaps.dataFor(request_.useIndirectHeaps).allocateImpl(size));
        // Zeros have a meaning here: appendConstructors() takes the first 0 after the size as the
        // end of the list.
        std::memset(table->cpuAddress(), 0, size);
        if (const HeapBuffer* previous = base_ ? (base_->*which).get() : nullptr) {
            // Earlier modules are not linked again, so their slots and constructors survive only
            // through this copy. `min` keeps it within both tables if their sizes differ.
            std::memcpy(table->cpuAddress(), previous->cpuAddress(), std::min(size, previous->size()));
        }
        return table;
    }

    /// Calls `visit` with each external relocation, its rule and the value to write, until `visit` returns true.
    template <class Visit>
    bool anyReference(const LinkInfo& image, Visit visit) {
        // Looked up afresh on each call, so that addresses are current after moveModule() has
        // recorded a copy.
        const auto targets = details_.targetsOf(image, first_.global_binding_table_layout);
        return std::ranges::any_of(image.externalRelocations, [&](const LinkInfo::Relocation& relocation) {
            const RelocationRule& rule = ruleOf(relocation.kind);
            const DependentModuleDetails::Target& target = targets[relocation.symbol];
            return visit(relocation, rule, referenceTo(rule, target.value, target.address));
        });
    }

    bool changes(const ModuleInfo& module) {
        // Only tests, and stops at the first relocation that would alter the image. An image that
        // already holds the right values can stay shared.
        return anyReference(*module.linkInfo, [&](const auto& relocation, const RelocationRule& rule, uint64_t value) {
            return patchImage(module.sections, rule.place, relocation.offset, value, Patch::Test);
        });
    }

    /// Copies the images that the link would change, then those that refer to a copied image's old address, and so on.
    void copyChangedImages() {
        std::vector<bool> copied(toLink_.size());
        // Repeats until a full pass copies nothing. Suppose A refers to B, and only B needs a
        // change: pass 1 skips A and copies B, pass 2 copies A because B has moved, and pass 3
        // ends the loop. An image is copied at most once, so the loop terminates.
        for (bool moved = true; moved;) {
            moved = false;
            for (size_t next = 0; next < toLink_.size(); ++next) {
                if (copied[next] || !changes(toLink_[next])) {
                    continue;
                }
                // `next` is also the index in the request's `modulesToLink`, as `toLink_` keeps
                // its order.
                const ImageSections own = request_.copyImage(next);
                // Receives the module with its old sections, so it must run before they are
                // replaced on the next line.
                details_.moveModule(toLink_[next], own);
                toLink_[next].sections = own;
                copied[next] = moved = true;
            }
        }
    }

    void patchReferences(const ModuleInfo& module) {
        const BufferView got = viewOf(first_.got);
        anyReference(*module.linkInfo, [&](const auto& relocation, const RelocationRule& rule, uint64_t value) {
            // These values go into this link's table at the symbol's slot, not into the image.
            if (rule.place == RelocationRule::Place::GotSlot) {
                got.write(module.linkInfo->gotSlotOffset(relocation.symbol), &value, rule.gotSlotBytes);
            } else {
                patchImage(module.sections, rule.place, relocation.offset, value, Patch::Write);
            }
            // Returning true would end the walk and leave the remaining references unpatched.
            return false;
        });
    }

    void appendConstructors() {
        const BufferView table = viewOf(first_.global_constructors);
        const auto isTaken = [&](uint64_t slot) {
            // A null entry ends the search just as a 0 does, so a missing table doesn't cause an
            // endless loop.
            const uint8_t* entry = table.at(slot * sizeof(uint64_t), sizeof(uint64_t));
            return entry && loadUnaligned<uint64_t>(entry) != 0;
        };
        // `global_constructor_count` can be too high, so look for the 0 that ends the list.
        uint64_t slot = 1;
        while (isTaken(slot)) {
            ++slot;
        }
        for (const ModuleInfo& module : toLink_) {
            if (!module.linkInfo->globalConstructor) {
                continue;
            }
            const uint64_t entries[] = {module.sections.code.gpuAddress + module.linkInfo->globalConstructor->offset,
                                        0};
            // Writes the address together with a new end marker, which the next constructor
            // overwrites. If slot 3 is free, the first one fills slots 3 and 4, and the next one
            // slots 4 and 5.
            table.write(slot++ * sizeof(uint64_t), entries, sizeof entries);
        }
    }

    Device& device_;
    const LoadRequest& request_;
    std::string* error_;
    DependentModuleDetails details_;
    std::vector<ModuleInfo> toLink_;  ///< The request's `modulesToLink`, some of them replaced by copies.
    // The first entry point's state, where bindings, merged flags and new tables are collected.
    RuntimeState& first_;
    // The earlier link that the first entry point extends, or null for a link from scratch.
    const RuntimeState* const base_;
};

}  // namespace

bool fitsLaunch(const RuntimeState& state, std::string* error) {
    // The limit itself is still allowed. As the total saturates instead of wrapping, an excessive
    // call depth can't make it look small.
    const bool fits = state.total_ipr_buffer_bytes <= RuntimeState::kMaxIprBytes;
    if (!fits && error) {
        *error = "Exceeds maximum interface register allocation";
    }
    return fits;
}

bool load(Device& device, const LoadRequest& request, std::string* error) {
    // The test for entry points must come first, because Link's constructor reads the front one.
    // An empty request fails without an error message.
    return !request.entryPoints.empty() && Link(device, request, error).run();
}

}  // namespace ZQV::DynamicLoader
