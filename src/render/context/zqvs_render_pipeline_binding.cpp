// Binding a pipeline. Only state that differs from the last pipeline's is marked as changed.
#include "platform/nyxel/report_names.h"
#include "platform/system/log.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "render/context/zqvs_geometry_context.h"
#include "render/context/zqvs_tessellation_context.h"
#include "render/pass/zqvs_render_trace.h"

#include <cinttypes>

namespace ZQV {
namespace {

// Moves the render context from one pipeline to the next and records which hardware state must be
// written again. setRenderPipelineStateCommon() checks the pipeline against the framebuffer, swaps
// pipeline_, and has bindStage() compare each stage's program variant with the one held in
// variants_. The outcome goes into the bits of dirty, the fixedFunction records and the stage
// tables. Vertex amplification and the mapping from fragment outputs to colour attachments are
// also kept here, because they combine the pipeline with state that can change on its own. Their
// setters therefore work without a pipeline, and binding one runs the same update functions again.
[[gnu::cold]] void reportTargetFormat(uint32_t attachment, NYQPixelFormat expected, NYQPixelFormat actual) {
    const std::string format =
        expected == NYQPixelFormat::Invalid ? "no format" : "pixel format " + reportNameOf(expected);
    sys::reportFailure("The render pipeline has %s for the pass's %s, which has pixel format %s", format.c_str(),
                       reportNameOfAttachment(attachment).c_str(), reportNameOf(actual).c_str());
}

[[gnu::cold]] void reportMissingTarget(uint32_t attachment, NYQPixelFormat expected) {
    sys::reportFailure("The render pipeline has pixel format %s for color attachment %u, which the pass lacks",
                       reportNameOf(expected).c_str(), attachment);
}

}  // namespace

// The context keeps only the address of the pipeline, in pipeline_ and, for a tile pipeline, also
// in tilePipeline_. The pipeline must therefore outlive its use here, including the rebinding
// after a split.
void RenderStateContext::setRenderPipelineStateCommon(const RenderPipeline& pipeline) {
    checkTargets(pipeline);
    // Create the context for mesh draws before any state changes, since this may split the pass.
    if (pipeline.mesh_variant()) {
        // Called for its side effect: it fills the object and mesh entries of stages_, which the
        // loop below passes over while they are null.
        geometry();
    }
    // If no amplification has been set yet, a pipeline that can amplify gets a count of 1 with
    // zeroed view mappings, so that the mappings' buffer slot is filled. The call clears
    // kDefaultAmplification, so a count that was set explicitly is not overwritten here.
    if ((dirty.renderPassBits & RenderPassBit::kDefaultAmplification) && pipeline.max_vertex_amplification_count > 1) {
        setVertexAmplificationCount(1, nullptr);
    }

    // bindStage() and its helpers read the new pipeline from pipeline_, so the swap must come
    // before the loop. `previous` is null at the first bind.
    const RenderPipeline* previous = std::exchange(pipeline_, &pipeline);
    if (pipeline.tile_variant()) {
        tilePipeline_ = &pipeline;
    }
    // Cleared before the loop because bindPipelineBuffers() sets it again for a stage that needs
    // it.
    callsThroughBuffers_ = false;
    totals_.hasVisibilityGroups |= pipeline.explicit_visibility_group_id.has_value();
    dirty.renderStateBits |= RenderStateBit::kFullFlush;
    for (const RenderStage which : kRenderStages) {
        // A pipeline without a tile program leaves the tile stage alone, so the last tile program
        // and tilePipeline_ stay bound while draw pipelines change.
        if (stages_[which] && (which != RenderStage::Tile || pipeline.tile_variant())) {
            bindStage(which, previous);
        }
    }
    listPipelineResources(pipeline);

    // The rest is state for draws. A tile pipeline leaves it as it was, and the tests below must
    // allow for that.
    if (pipeline.tile_variant()) {
        return;
    }
    if (vertexVariant() && vertexVariant()->tessellation.postTessellation) {
        dirty.markValue(RenderStage::Vertex, RenderStateValue::DrawValues);
        tessellation().setRenderPipelineState(pipeline);
    }
    bindSampleCoverage();
    // After a tile pipeline, the comparison would say nothing about the cull state of the last
    // draw pipeline, so the bit is set regardless.
    if (!previous || previous->tile_variant() || previous->cull_state != pipeline.cull_state) {
        dirty.renderStateBits |= RenderStateBit::kCullState;
    }
    if (previous && previous->rasterization_enabled != pipeline.rasterization_enabled) {
        dirty.renderStateBits |= RenderStateBit::kVertexProgram | RenderStateBit::kMeshProgram;
        // Tests the member instead of calling tessellation(), which would create a context just to
        // make it forget.
        if (tessellation_) {
            tessellation_->forgetWords();
        }
    }
}

/// Reports attachments that do not match the pipeline, which is bound all the same. The pass may lack its depth and its
/// stencil attachment. It may also have no colours at all, like that of a shadow map: then there are none to spoil.
void RenderStateContext::checkTargets(const RenderPipeline& pipeline) const {
    const bool hasColors = (framebuffer.masks().attachmentMask & kColorAttachmentMask) != 0;
    for (uint32_t index = 0; index < kAttachmentCount; ++index) {
        const NYQPixelFormat expected = pipeline.target_formats[index];
        const Texture* texture = framebuffer.attachment(index).image.texture;
        const NYQPixelFormat actual = texture ? texture->pixelFormat : NYQPixelFormat::Invalid;
        // Invalid stands for absence on both sides, so an attachment that neither the pipeline nor
        // the pass has compares as equal. An unspecialized format accepts whatever the pass has.
        if (expected == actual || expected == NYQPixelFormatUnspecialized) [[likely]] {
            continue;
        }
        // This also covers a pass attachment for which the pipeline has no format: `expected` is
        // then Invalid and is reported as "no format".
        if (texture) {
            reportTargetFormat(index, expected, actual);
        } else if (index < kColorAttachmentCount && hasColors) {
            reportMissingTarget(index, expected);
        }
    }
    const uint32_t samples = framebuffer.rasterSampleCount;
    if (pipeline.rasterization_enabled && pipeline.sample_count != samples) [[unlikely]] {
        sys::reportFailure("The render pipeline has %u samples for a pass with %u", pipeline.sample_count, samples);
    }
}

// Needs stages_[which] to be set, which the caller checks. The variant is compared with the last
// one bound to this stage, so two pipelines that share a variant don't set the program again. A
// null variant unbinds the stage's program.
void RenderStateContext::bindStage(RenderStage which, const RenderPipeline* previous) {
    const ProgramVariant* variant = pipeline_->variant(which);
    const bool changed = std::exchange(variants_[which], variant) != variant;
    if (changed) {
        stages_[which]->setProgram(variant ? variant->use() : ProgramUse());
        markVariant(which);
    }
    // This stands before the return for a null variant, because losing the fragment program also
    // changes fixed-function state.
    if (which == RenderStage::Fragment && (changed || fragmentStateDiffers(previous))) {
        bindFragmentState();
    }
    if (!variant) {
        return;
    }
    if (changed && (which == RenderStage::Vertex || which == RenderStage::Mesh)) {
        updateVertexOutputs();
    }
    if (changed) {
        traceVariant(which);
    }
    // These two run even for an unchanged variant, since the linked tables and ray payload sizes
    // belong to the pipeline and not to the variant.
    allowFor(*pipeline_, which);
    bindPipelineBuffers(which);
}

// Reads the new variant from variants_, so bindStage() must have stored it there. The stage's old
// program and re-emit bits are cleared first: what was pending for the replaced program no longer
// matters, and with no new program nothing stays pending.
void RenderStateContext::markVariant(RenderStage which) {
    if (which == RenderStage::Tile) {
        return;
    }
    const uint64_t program = RenderStateBit::programOf(which);
    dirty.renderStateBits &= ~(program | dirtyBitsOf(which).reemitMask());
    if (const ProgramVariant* variant = variants_[which]) {
        dirty.renderStateBits |= program | variant->esl_state.potentialDirtyBits() | RenderStateBit::kVertexOutput;
    }
}

/// Pipelines with the same fragment program may still differ in varyings and fixed-function state.
bool RenderStateContext::fragmentStateDiffers(const RenderPipeline* previous) const {
    if (!previous) {
        return true;
    }
    // A pipeline with specializable state counts as different without a comparison. Varying tables
    // are compared by address, so equal tables at two addresses also count as different, which
    // only costs extra work.
    return fragmentVariant() &&
           (pipeline_->specializableState.has_value() || previous->isp_state != pipeline_->isp_state ||
            &previous->varyingTable() != &pipeline_->varyingTable());
}

void RenderStateContext::bindFragmentState() {
    const FragmentProgramVariant* fragment = fragmentVariant();
    // Without a fragment program the input word is 0. The word is part of the outputs record,
    // which is why kVertexOutput is marked along with the ISP state.
    fixedFunction.outputs.setFragmentInputs(fragment ? fragment->fragment_input_word : 0);
    dirty.renderStateBits |= RenderStateBit::kVertexOutput | RenderStateBit::kISPState;
    if (!fragment) {
        return fixedFunction.fragment.setNoProgram();
    }
    dirty.renderStateBits |= RenderStateBit::kFragmentProgram;
    // The mapping must be current before the next two calls, which both read virtualMapping_.
    updateVirtualMapping();
    bindStatelessPsoMetadataArgumentBuffer(false);
    updateFragmentShaderISPState();
}

// Compares with the values in fragmentTable_ instead of the previous pipeline's, so a tile
// pipeline bound in between does not disturb the result.
void RenderStateContext::bindSampleCoverage() {
    const RenderPipeline& pipeline = *pipeline_;
    const bool changed =
        fragmentTable_.sampleCoverage != pipeline.sample_coverage || fragmentTable_.sampleMask != pipeline.sample_mask;
    fragmentTable_.sampleCoverage = pipeline.sample_coverage;
    fragmentTable_.sampleMask = pipeline.sample_mask;
    if (changed) {
        dirty.markValue(RenderStage::Fragment, RenderStateValue::SampleCoverage);
    }
}

// Takes the pipeline as an argument because rebindResources() also calls it after a split, for
// tilePipeline_ as well as for pipeline_.
void RenderStateContext::listPipelineResources(const RenderPipeline& pipeline) {
    if (const auto& varyings = pipeline.program_varying_table) {
        listDriverResource(varyings->resource());
    }
    pipeline.bindResources(resourceList);
    if (tracesRays()) {
        listDriverIntersectionTable(*this);
    }
}

void RenderStateContext::traceVariant(RenderStage which) const {
    if (!TravikTraceEnabled()) [[likely]] {
        return;
    }
    // The entries are in the order vertex, fragment, tile, object, mesh. The stack size below is
    // traced under the program's code plus 1, so that code must stay reserved for it.
    constexpr PerRenderStage<uint32_t> kCodes{{kRenderTraceVertexProgram, kRenderTraceFragmentProgram,
                                               kRenderTraceTileProgram, kRenderTraceObjectProgram,
                                               kRenderTraceMeshProgram}};
    const ProgramVariant& variant = *variants_[which];
    // Leaves the promoted buffers that the program does not write. With promoted bits 0b0111 and
    // written bits 0b0010, the event carries 0b0101.
    if (const ArgumentMask buffers = variant.promotedBuffers & ~variant.writtenBuffers; buffers.any()) {
        traceEvent(kCodes[which], buffers.low, buffers.high);
    }
    if (const uint32_t stackBytes = pipeline_->stage(which).stackBytes()) {
        traceEvent(kCodes[which] + 1, stackBytes);
    }
    if (which == RenderStage::Fragment) {
        traceEvent(kRenderTraceFragmentCoefficients, fragmentVariant()->firstPassCoefficients,
                   fragmentVariant()->secondPassCoefficients);
    }
}

void RenderStateContext::bindPipelineBuffers(RenderStage which) {
    const RenderPipeline& pipeline = *pipeline_;
    const LinkedStage& linked = pipeline.stage(which);
    const DynamicLoader::RuntimeState& state = linked.loader_runtime_state;
    StageBindings& bindings = *stages_[which];
    if (pipeline.requires_binary_linking_bindings) {
        bindings.setHeapBlock(kRenderSlotGlobalOffsetTable, state.got.get());
        bindings.setHeapBlock(kRenderSlotConstructorTable, state.global_constructors.get());
    }
    if (pipeline.scs_per_shader_config_table_mask != 0) {
        totals_.geometry.rayPayload.merge(pipeline.max_gtp_ray_payload_size_align);
        totals_.fragment.rayPayload.merge(pipeline.max_frg_ray_payload_size_align);
        bindings.setHeapBlock(kRenderSlotScsConfigTable, &linked.scs_per_shader_config_table);
    }
    // The table is looked up, and if need be created, only when the linked code has payload
    // variants and payloads and the stage uses the slot.
    if (state.ray_ifb_payload_variants != 0 && state.ray_payload_size_align.hasPayloads() &&
        bindings.usesBuffer(kRenderSlotEmulationTable)) {
        callsThroughBuffers_ = true;
        bindEmulationTable(which, state.ray_ifb_payload_variants);
    }
}

void RenderStateContext::bindEmulationTable(RenderStage which, uint32_t groups) {
    const EmulationTable* table = getOrCreateIFBEmulationIFTable(device).tableFor(groups);
    // When no table exists for these groups, the handle is built from address 0 and no buffer is
    // listed.
    const ZQVBuffer* buffer = table ? table->buffer.get() : nullptr;
    allowForEmulation(table, which);
    const uint64_t handle = intersectionTableHandle(buffer ? buffer->gpuAddress() : 0);
    if (stages_[which]->driverBuffer(kRenderSlotEmulationTable) != handle) {
        stages_[which]->setMemoryToList(kRenderSlotEmulationTable, handle, buffer);
        if (buffer) {
            addResource(*buffer, kUsageDriver);
        }
    }
}

// Accepts 1 to viewMappings_.size() views; any other count is reported and changes nothing. Null
// mappings mean zeroed ones. `mappings` must not point into viewMappings_, since std::copy_n()
// doesn't allow its destination to start inside the source range.
void RenderStateContext::setVertexAmplificationCount(uint64_t count,
                                                     const NYQVertexAmplificationViewMapping* mappings) {
    if (count == 0 || count > viewMappings_.size()) {
        return sys::reportFailure("A vertex amplification to %" PRIu64 " views has no effect: 1 to %zu are possible",
                                  count, viewMappings_.size());
    }
    const auto views = narrow<uint32_t>(count);
    if (mappings) {
        std::copy_n(mappings, views, viewMappings_.begin());
    } else {
        viewMappings_ = {};
    }
    setBytes(RenderStage::Vertex, std::as_bytes(std::span(viewMappings_).first(views)), kRenderSlotViewMappings);
    dirty.renderPassBits &= ~RenderPassBit::kDefaultAmplification;
    // Sets one bit for each view: 3 views give 0b111. setVertexAmplificationMode() may replace
    // this with a mask that has gaps.
    vertexTable_.viewMask = narrow<uint32_t>(lowBits(views));
    if (std::exchange(vertexTable_.amplificationCount, views) != views) {
        // The vertex and mesh state words hold the amplification count, even if programs do not read it.
        dirty.renderStateBits |= kVertexDirtyBits.stageWords() | kMeshDirtyBits.stageWords();
    }
    // Marked even when the count stays the same, because the view mask may have changed.
    dirty.markValue(RenderStage::Vertex, RenderStateValue::Amplification);
    updateVertexOutputs();
    // A geometry context made later takes over the count and mappings in geometry().
    if (geometry_) {
        geometry_->setAmplificationCount(views, viewMappings_.data());
    }
}

void RenderStateContext::setVertexAmplificationMode(NYQVertexAmplificationMode mode, uint64_t value) {
    // A copy, so that the source does not overlap viewMappings_ when the mappings are written
    // back.
    const auto mappings = viewMappings_;
    if (mode != NYQVertexAmplificationMode::ViewMask) {
        return setVertexAmplificationCount(value, mappings.data());
    }
    const auto mask = static_cast<uint16_t>(value);
    // In view mask mode the number of set bits is the count. A mask of 0b0101 gives 2 views; the
    // call below then stores 0b11, which is replaced by 0b0101 afterwards.
    const auto count = static_cast<uint32_t>(std::popcount(mask));
    setVertexAmplificationCount(count, mappings.data());
    // Repeats the range test of setVertexAmplificationCount(), so that a rejected count leaves the
    // old mask in place too.
    if (count != 0 && count <= viewMappings_.size()) {
        vertexTable_.viewMask = mask;
    }
}

// A mesh program takes precedence over a vertex program. With neither, the record stays as it is
// until bindStage() calls this again for a new variant.
void RenderStateContext::updateVertexOutputs() {
    const uint32_t views = vertexTable_.amplificationCount;
    if (const auto* mesh = pipeline_ ? pipeline_->mesh_variant() : nullptr) {
        fixedFunction.outputs.setGeometry(mesh->output_state, views, mesh->mesh_size_word);
    } else if (const VertexProgramVariant* vertex = vertexVariant()) {
        fixedFunction.outputs.setGeometry(vertex->output_state, views);
    } else {
        return;
    }
    dirty.renderStateBits |= RenderStateBit::kVertexOutput;
}

// The map is stored in any case, but fragment state is rebuilt only if the effective mapping
// changes. It does not change while the pipeline's own indexed map takes precedence, or when just
// entries without an attachment differ.
void RenderStateContext::setColorAttachmentMap(const RenderTargetIndexMap& map) {
    colorAttachmentMap_ = map;
    const RenderTargetIndexMap before = virtualMapping_;
    updateVirtualMapping();
    if (fragmentVariant() && virtualMapping_ != before) {
        bindStatelessPsoMetadataArgumentBuffer(false);
        updateFragmentShaderISPState();
    }
}

void RenderStateContext::updateVirtualMapping(bool usesPipelineMap) {
    const auto* state =
        usesPipelineMap && pipeline_ && pipeline_->specializableState ? &*pipeline_->specializableState : nullptr;
    virtualMapping_ = state && state->mode == RenderTargetMode::Indexed ? state->indexMap : colorAttachmentMap_;
    for (uint8_t& target : virtualMapping_) {
        // Outputs whose target is out of range or absent from this pass are sent nowhere. If the
        // pass lacks attachment 2, an entry of 2 becomes kNoRenderTarget. The range is tested
        // first, so the mask is only asked about colour attachments.
        if (target >= kColorAttachmentCount || !testBit(framebuffer.masks().attachmentMask, target)) {
            target = FramebufferCompilerConfig::kNoRenderTarget;
        }
    }
}

// Needs a bound pipeline with a fragment program, and an up-to-date virtualMapping_.
void RenderStateContext::updateFragmentShaderISPState() {
    const auto toPhysical = [this](uint32_t logicalComponents) {
        constexpr uint32_t kComponents = 4;
        uint64_t components = 0;
        for (uint32_t output = 0; output < kMaxDrawBuffers; ++output) {
            if (const uint32_t target = virtualMapping_[output]; target < kMaxDrawBuffers) {
                // Moves an output's group of 4 component bits to the group of its target. If
                // output 1 maps to target 3, logical bits 0x00F0 become 0xF000. Outputs without a
                // target are dropped, and outputs that share a target are combined.
                components |= (logicalComponents >> kComponents * output & lowBits(kComponents))
                              << kComponents * target;
            }
        }
        return components;
    };
    fixedFunction.fragment.takePipelineWords(pipeline_->isp_state);
    if (pipeline_->must_derive_mrt_masks_late) {
        fixedFunction.fragment.setProgram(fragmentVariant()->pass.controlBits(
            framebuffer.drawBufferState, toPhysical(pipeline_->logical_input_mrt_mask),
            toPhysical(pipeline_->logical_output_mrt_mask)));
    }
    updateDepthDirection();
    dirty.renderStateBits |= RenderStateBit::kISPState;
}

void RenderStateContext::updateDepthDirection() {
    uint32_t direction = fragmentVariant() ? fragmentVariant()->depth_qualifier : ISPFaceWord::kDepthUnchanged;
    // The option replaces a qualifier below kDepthUnchanged with 0. kDepthUnchanged, which also
    // applies without a fragment program, is kept.
    if (direction < ISPFaceWord::kDepthUnchanged && device.options.has(DeviceOption::disableConservativeDepth)) {
        direction = 0;
    }
    fixedFunction.fragment.setFaces(ISPFaceWord::FsDepthDirQual, direction);
}

void RenderStateContext::bindStatelessPsoMetadataArgumentBuffer(bool forAnyProgram) {
    const FragmentProgramVariant* fragment = fragmentVariant();
    const bool needsOffsets = forAnyProgram || (fragment && fragment->usesMetadata);
    const bool needsColor = forAnyProgram || (fragment && fragment->usesSecondMetadata);
    if (!needsOffsets && !needsColor) {
        return;
    }
    // Parts that the program does not use keep their initial values, so a change to them does not
    // cause new metadata to be bound.
    StatelessPipelineMetadata metadata;
    for (uint32_t output = 0; needsOffsets && output < kMaxDrawBuffers; ++output) {
        if (const uint32_t target = virtualMapping_[output]; target < kMaxDrawBuffers) {
            metadata.targetOffsets[output] = framebuffer.drawBufferState.encoded[target].outputPartitionOffset;
        }
    }
    if (needsColor) {
        metadata.blendColor = fragmentTable_.blendColor;
        metadata.spill = fragmentTable_.head.spill;
    }
    // Metadata equal to the last is not marked again, so callers may call this after any change
    // that could matter.
    if (!metadata_ || std::memcmp(&*metadata_, &metadata, sizeof metadata) != 0) {
        metadata_ = metadata;
        metadataPending_ = true;
        dirty.renderStateBits |= RenderStateBit::kFullFlush;
    }
}

}  // namespace ZQV
