/*
 * Relocates an application function's code when its variant is made, and gives pipelines changed
 * copies without touching the shared variant. A link starts from fillRuntimeState(), adds the
 * needs of the linked code, and turns the result into ProgramNeeds with needsAfter().
 * LinkedProgram makes a copy when code, data or needs must differ, and its complete() publishes
 * that copy. Until then the copy may be written but not bound.
 */
#include "programs/variants/zqvs_linked_variant.h"

#include "device/zqvs_constant_samplers.h"

namespace ZQV {
namespace {

BufferView viewOf(const ProgramBlock& block) {
    return {block.address(), block.data(), block.size()};
}

}  // namespace

LinkedProgramVariant::LinkedProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                                           const VariantOptions& options, const StageSetup& stage, Linking linking)
    : ProgramVariant(row, device, reply, options, stage), debugInstrumentationData(options.debugInstrumentationData) {
    // Filled through this pointer and then stored as const, since copies share it. With
    // Linking::None it stays as constructed.
    auto image = std::make_shared<DynamicLoader::LinkInfo>();
    if (linking == Linking::Relocate) {
        image->initialize(reply, device, function_name, false);
        image->applyInternalRelocations(imageSections(), row.type == ProgramVariantType::Intersection
                                                             ? DynamicLoader::ImageRole::Callee
                                                             : DynamicLoader::ImageRole::Program);
    }
    link_info = std::move(image);

    // Computed once, so that the state-load program and the published needs agree.
    const ProgramNeeds needs = needsAlone();
    // An IntersectionPipelineSet makes the state-load programs of intersection functions.
    if (row.type != ProgramVariantType::Intersection) {
        visible_functions.populate(reply, program_address());
        if (options.supportIndirectCommandBuffers &&
            esl_state.setupExecuteIndirectESL(reply, options, stage.sampleCount)) {
            esl_state.placeExecuteIndirectProgram(code(), needs.allocation());
        }
    }
    publish(needs);
}

LinkedProgramVariant::LinkedProgramVariant(const LinkedProgramVariant& other)
    : ProgramVariant(other),
      std::enable_shared_from_this<LinkedProgramVariant>(other),
      link_info(other.link_info),
      visible_functions(other.visible_functions),
      debugInstrumentationData(other.debugInstrumentationData),
      telemetry_flag(other.telemetry_flag),
      source_(other.ownsImage_ ? other.shared_from_this() : other.source_),
      ownsImage_(false) {}

void LinkedProgramVariant::copyImage() {
    if (ownsImage_) {
        return;
    }
    // Must be read before the base class moves the program, as both the undo step and the visible
    // functions need the old address.
    const GpuAddress sourceAddress = program_address();
    ProgramVariant::copyImage();
    ownsImage_ = true;

    // The copied code still contains addresses for its old place, so undo the relocations for that place first.
    DynamicLoader::ImageSections copied = imageSections();
    // Pairs the new bytes with the old address, so that the undo step writes to the copy but
    // calculates with the place for which the code was relocated.
    copied.code.gpuAddress = sourceAddress;
    link_info->revertInternalRelocations(copied);
    link_info->relocate(imageSections());
    // Shifts the entries by the distance moved: from 0x1000 to 0x5000, that is 0x4000.
    visible_functions.move(program_address() - sourceAddress);
    reportCompiledEvent();
}

void LinkedProgramVariant::complete(const ProgramNeeds& needs) {
    // Puts the linked code into the debug image. A copy that still shares its source's code has no
    // changed bytes to put there.
    if (ownsImage_ && !debug_image.empty()) {
        std::ranges::copy(code().bytes(), debug_image.data() + debug_text_offset);
    }
    // Build the state-load program for indirect commands now: it can contain code that the link has changed.
    esl_state.placeExecuteIndirectProgram(code(), needs.allocation());
    publish(needs);
}

// Which textures linked code stores to isn't known here, so a compute program with such stores
// counts all its writable textures. If it writes texture 0 itself and 0 and 2 are writable, the
// result is 0 and 2, but without stores just 0.
ArgumentMask LinkedProgramVariant::writtenTexturesWith(bool storesInLinkedCode) const {
    const bool anyWritable = row_.type == ProgramVariantType::Compute && storesInLinkedCode;
    return layout_.writtenTextures | (anyWritable ? writableTextures : ArgumentMask{});
}

ProgramNeeds LinkedProgramVariant::needsAfter(const DynamicLoader::RuntimeState& state) const {
    // Counts only if the state has side effects. Otherwise the mask of written global buffers is
    // 0.
    const uint64_t globalBuffers = state.global_binding_table_layout.all().global_binding_buffers;
    return {state.stackBytes(),
            state.total_ipr_buffer_bytes,
            state.global_binding_table_layout,
            writtenTexturesWith(state.has_texture_stores),
            {state.has_side_effects ? globalBuffers : 0}};
}

ProgramNeeds LinkedProgramVariant::needsAlone() const {
    ProgramNeeds needs = compiledNeeds();
    needs.writtenTextures = writtenTexturesWith(has_texture_stores);
    return needs;
}

// Assigns nearly every field, so it must run before a link adds its needs, or they are lost. Only
// the ray payload is merged with what `state` already holds.
void LinkedProgramVariant::fillRuntimeState(DynamicLoader::RuntimeState& state, uint32_t callStackDepth,
                                            const DynamicLoader::FunctionRequirements& callee) const {
    // Subtracts without wrapping: a total of 100 with a base of 160 gives 0, not a huge number.
    const auto perCall = [](uint32_t total, uint32_t base) { return total - std::min(total, base); };
    // Saturate, since a sum that wraps around could look small enough for the stack limit.
    const auto total = [&](uint32_t perLevel, uint32_t base) {
        return narrow<uint32_t>(std::min<uint64_t>(uint64_t{perLevel} * callStackDepth + base, INT32_MAX));
    };

    state.max_call_stack_depth = callStackDepth;
    state.max_temporary_register_count = std::max(max_temporary_register_count, callee.temporaryRegisters);

    // With a base of 32, a total of 96, a callee of 48 and depth 3, the new base is 80, each level
    // takes max(48, 96 - 32) = 64, and the total is 64 * 3 + 80 = 272.
    state.base_spill_buffer_bytes = base_spill_buffer_bytes + callee.spillBytes;
    state.max_spill_per_function_bytes =
        std::max(callee.spillBytes, perCall(total_spill_buffer_bytes, base_spill_buffer_bytes));
    state.total_spill_buffer_bytes = total(state.max_spill_per_function_bytes, state.base_spill_buffer_bytes);

    state.base_ipr_buffer_bytes = base_ipr_buffer_bytes + callee.iprBytes;
    state.max_ipr_per_function_bytes =
        std::max(callee.iprBytes, perCall(total_ipr_buffer_bytes, base_ipr_buffer_bytes));
    // For interface registers (IPR), the base size counts again at each call level. For spills, it counts only once.
    state.total_ipr_buffer_bytes = total(total_ipr_buffer_bytes, state.base_ipr_buffer_bytes);

    state.max_lm_spill_size = std::max(lmSpillBytes, callee.lmSpillBytes);
    state.max_sgpr_lm_size = std::max(sgprLmBytes, callee.sgprLmBytes);
    state.ray_payload_size_align.merge(ray_payload_size_align);
    state.ray_ifb_payload_variants = ray_ifb_payload_variants;
    state.has_side_effects = has_side_effects || callee.hasSideEffects;
    state.uses_pso_state = callee.usesBuiltinState;
    state.reads_tgsrs = reads_tgsrs || callee.readsTgsrs;
    state.has_texture_stores = has_texture_stores || callee.hasTextureStores;
    // Starts with the program's own bindings only. A link adds those of the linked code.
    state.global_binding_table_layout = {layout_.ownGlobalBindings};
}

bool LinkedProgramVariant::lacksSamplers() const {
    return esl_state.data().lacksSamplers() || lackPlaces(link_info->constantSamplers);
}

// The views point to the current memory, so views taken before copyImage() still refer to the
// source's code.
DynamicLoader::ImageSections LinkedProgramVariant::imageSections() const {
    const std::span<uint8_t> constants = esl_state.data().constantsData();
    return {viewOf(sections_.code),
            viewOf(sections_.constants),
            viewOf(sections_.strings),
            {esl_state.data().constantsAddress(), constants.data(), constants.size()},
            viewOf(sections_.commonData)};
}

DynamicLoader::ImageSections LinkedProgram::copyImage() {
    // A second call during the same link returns the same copy, so that earlier patches aren't
    // lost.
    if (!copy_) {
        copy_ = variant_->newCopy();
        copy_->copyImage();
        variant_ = copy_;
    }
    return variant_->imageSections();
}

void LinkedProgram::applySPIRelocations(std::span<const NYQRelocation> relocations) {
    // Tests first, so that a program which the relocations leave unchanged stays shared and costs
    // no memory.
    if (variant_->link_info->isChangedBy(relocations, variant_->imageSections())) {
        // copyImage() replaces `variant_` within this call. That does no harm, because the copy
        // shares the same link_info object.
        variant_->link_info->applySPIRelocations(relocations, copyImage());
    }
}

void LinkedProgram::complete(const ProgramNeeds& needs) {
    if (!copy_) {
        if (needs == variant_->view().needs) {
            return;
        }
        // Only the needs differ, so this copy gets no code of its own and goes on reading the
        // source's memory.
        copy_ = variant_->newCopy();
    }
    copy_->complete(needs);
    // Leaves `copy_` null, so a later link makes a new copy and doesn't write to one that is
    // already in use.
    variant_ = std::move(copy_);
}

}  // namespace ZQV
