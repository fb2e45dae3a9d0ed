// Giving a pipeline its stages, and finalising it.

#include "programs/pipelines/render/zqvs_render_pipeline.h"

#include "device/zqvs_device.h"
#include "hardware/zqvs_extent.h"
#include "programs/pipelines/zqvs_indirect_needs.h"

namespace ZQV {
namespace {

/// The number of threads in a threadgroup of this size, but at most kMaxThreadsPerThreadgroup.
uint32_t threadsIn(const GeometryPipelineState::Size& threadgroup) {
    uint32_t threads = 1;
    for (const uint32_t extent : threadgroup) {
        // Each extent is clamped before it is multiplied, and the product after each step, so no
        // factor exceeds the limit and large extents cannot wrap round to a small count. A size of
        // {8, 4, 1} gives 32 threads if the limit allows it, and a zero extent gives 0.
        threads = std::min(threads * std::min(extent, kMaxThreadsPerThreadgroup), kMaxThreadsPerThreadgroup);
    }
    return threads;
}

// Works for draw and tile descriptors, as it needs no more than `colorAttachments`. Element i is
// the format of attachment i. Nothing checks the bounds or fills gaps, so the descriptor must have
// exactly kMaxDrawBuffers attachments.
RenderPipeline::ColorFormats colorFormatsOf(const auto& descriptor) {
    RenderPipeline::ColorFormats formats;
    std::ranges::transform(descriptor.colorAttachments, formats.begin(),
                           [](const auto& attachment) { return attachment.pixelFormat; });
    return formats;
}

/// Makes the spill memory large enough for the largest threadgroups that an indirect command can give to the object and
/// mesh stages.
void checkIndirectMeshSpills(SpillInfoGen3& spill, const RenderPipeline& pipeline) {
    const GeometryPipelineState& geometry = pipeline.geometry_pipeline_state;
    // The object stage is optional, but the mesh variant is dereferenced below without a test, so
    // call this for pipelines with a mesh stage only.
    if (const ObjectProgramVariant* object = pipeline.object_variant()) {
        spill.checkSpillParamsForObject(
            pipeline.stage(RenderStage::Object).spillBytes(),
            {.memoryBytes = object->indirectThreadgroupBytes(), .threads = threadsIn(geometry.object_tg_dims)});
    }
    spill.checkSpillParamsForMesh(pipeline.stage(RenderStage::Mesh).spillBytes(),
                                  {.memoryBytes = pipeline.mesh_variant()->esl_state.localMemoryBytes(),
                                   .threads = threadsIn(geometry.mesh_tg_dims)});
}

}  // namespace

RenderPipeline::RenderPipeline(Device& device, std::unique_ptr<VertexProgramVariant> variant) {
    setRasterizationEnabled(false);
    setVertexVariant(std::move(variant), 1);
    // Takes the place of finalize() for this one stage. The program is completed before its
    // resources and spill size are read, in the same order as in completeLinks().
    stages_[RenderStage::Vertex].completeProgram();
    registerResources();
    constructSpillParams(device);
}

void RenderPipeline::registerResource(RenderStage which, const TravikNyxelResource* resource) {
    if (!resource) {
        return;
    }
    const TravikResourceInfo& info = resource->res().info;
    // Stages can share a resource, so it is looked up by its ID and stored once. If the vertex and
    // fragment programs share the resource at index 2, both of their masks get bit 2, which is the
    // value 4. Registering a resource again changes nothing.
    const auto* entry = std::ranges::find(resource_info, info.resourceID, &TravikResourceInfo::resourceID);
    if (entry == resource_info.end()) {
        entry = &resource_info.push_back(info);
    }
    // The mask has 32 bits, one for each of the kMaxResources entries, so a larger limit needs a
    // wider mask too. The bits are positions in `resource_info`, whose entries must therefore keep
    // their order.
    resourceMasks_[maskOwner(which)] |= 1u << (entry - resource_info.begin());
}

void RenderPipeline::registerResources() {
    for (const RenderStage which : kRenderStages) {
        if (variant(which)) {
            const ProgramVariantESLState& state = variant(which)->esl_state;
            state.forEachResource([&](const TravikNyxelResource* resource) { registerResource(which, resource); });
            registerResource(which, state.state_record_resource());
        }
    }
    // Only a table given through setVaryingTable() is added here, so that call has to come before
    // finalize().
    if (program_varying_table) {
        registerResource(RenderStage::Fragment, program_varying_table->resource());
    }
}

void RenderPipeline::setVariant(RenderStage which, std::shared_ptr<const LinkedProgramVariant> variant,
                                uint32_t callStackDepth) {
    // A null variant leaves the stage as it is, so factories can pass on whatever they have
    // without a test.
    if (variant) {
        stages_[which].setVariant(std::move(variant), callStackDepth);
    }
}

void RenderPipeline::setVertexVariant(std::shared_ptr<const VertexProgramVariant> variant, uint32_t callStackDepth) {
    setVariant(RenderStage::Vertex, std::move(variant), callStackDepth);
}

void RenderPipeline::setFragmentVariant(std::shared_ptr<const FragmentProgramVariant> variant, uint32_t callStackDepth,
                                        bool disableConservativeDepth) {
    if (!variant) {
        return isp_state.setNoProgram();
    }
    // These flags are read first because the variant is moved into its stage below and the pointer
    // is empty afterwards. takeFragmentIspState() comes last for the opposite reason: it gets the
    // variant back from the stage.
    PipelineRasterRecord::PrimitiveIdPres.set(cull_state.control, variant->readsPrimitiveId);
    PipelineRasterRecord::MsFsBufferNeeded.set(cull_state.control, variant->needsMultisampleBuffer);
    setVariant(RenderStage::Fragment, std::move(variant), callStackDepth);
    takeFragmentIspState(disableConservativeDepth);
}

void RenderPipeline::setTileVariant(std::shared_ptr<const TileProgramVariant> variant, uint32_t callStackDepth) {
    setVariant(RenderStage::Tile, std::move(variant), callStackDepth);
}

void RenderPipeline::setObjectVariant(std::shared_ptr<const ObjectProgramVariant> variant, uint32_t callStackDepth) {
    setVariant(RenderStage::Object, std::move(variant), callStackDepth);
}

void RenderPipeline::setMeshVariant(std::shared_ptr<const MeshProgramVariant> variant, uint32_t callStackDepth) {
    setVariant(RenderStage::Mesh, std::move(variant), callStackDepth);
}

void RenderPipeline::setVaryingTable(std::unique_ptr<ProgramVaryingTable> table) {
    program_varying_table = std::move(table);
}

// Runs when the variant is set and again in finalize(). The second call uses the device's option,
// so it decides which depth qualifier a draw pipeline ends up with, whatever the factory passed.
void RenderPipeline::takeFragmentIspState(bool disableConservativeDepth) {
    const FragmentProgramVariant& fragment = *fragment_variant();
    if (!fragment.needsSpecialization()) {
        isp_state.setProgram(fragment.isp_control_bits);
    }
    // With conservative depth disabled, a qualifier below kDepthUnchanged is replaced by 0, while
    // kDepthUnchanged and the values above it are kept. This applies to variants that need
    // specialisation too, although their control bits are not taken above.
    const bool keepsQualifier = !disableConservativeDepth || fragment.depth_qualifier >= ISPFaceWord::kDepthUnchanged;
    isp_state.setFaces(ISPFaceWord::FsDepthDirQual, keepsQualifier ? fragment.depth_qualifier : 0);
}

void RenderPipeline::applyVisibilityGroup() {
    if (!explicit_visibility_group_id) {
        return;
    }
    constexpr auto kGroup = ISPFragmentRecord::TagsortFlushData;
    // Only the bits of the ID that lie within the field are copied, and the rest of the pass mask
    // is kept.
    kGroup.set(isp_state.passMask, kGroup.get(*explicit_visibility_group_id));
    if (FragmentControlBits::kPasstype.get<PassType>(isp_state.control) == PassType::Translucent) {
        FragmentControlBits::kPasstype.set(isp_state.control, PassType::Opaque);
    }
}

bool RenderPipeline::loadStage(Device& device, RenderStage which, const NYQStageView& descriptor,
                               std::span<const Ref<NYQDynamicLibrary>> libraries,
                               DynamicLoader::DynamicLibraryFilter* filter, std::string* message) {
    // The fragment variant is dereferenced here, so it must be set before its stage is loaded.
    const bool specializes = which == RenderStage::Fragment && fragment_variant()->needsSpecialization();
    if (specializes) {
        // This has to precede link(), as linkOptions() hands the stage what it needs to access its
        // render targets.
        linkSpecialization(device, false);
    }
    const StageLinkOptions options{.useIndirectHeaps = supports_indirect_command_buffers,
                                   .error = message,
                                   .filter = filter,
                                   .always = specializes};
    return stages_[which].link(device, descriptor, libraries, linkOptions(which, options));
}

void RenderPipeline::finalize(Device& device, const NYQTileRenderPipelineDescriptor& descriptor) {
    expectColorFormats(colorFormatsOf(descriptor), true);
    finalizeStages(device, descriptor);
}

void RenderPipeline::finalize(Device& device, const NYQDrawPipelineDescriptor& descriptor) {
    if (fragment_variant()) {
        takeFragmentIspState(device.options.has(DeviceOption::disableConservativeDepth));
    }
    // Keep this before applyVisibilityGroup(), which changes the pass mask and can turn
    // Translucent into Opaque. expectDrawnFormats() reads both, and would otherwise take a
    // pipeline that blends for one that hides what lies beneath it.
    takeTargetFormats(descriptor);
    // UINT32_MAX and larger values mean that there is no group, so the narrowing below cannot lose
    // bits.
    if (descriptor.explicitVisibilityGroupID < UINT32_MAX) {
        explicit_visibility_group_id = narrow<uint32_t>(descriptor.explicitVisibilityGroupID);
    }
    applyVisibilityGroup();
    finalizeStages(device, descriptor);
    // Comes after finalizeStages(), which creates the record whose address goes into the table. An
    // index that is too large saturates, since 2^32 would otherwise wrap to 0, which asks for any
    // free entry.
    takeResourceIndex(device, saturate<uint32_t>(descriptor.resourceIndex));
}

/// Sets the formats that the colour attachments of a pass must have, as the code is compiled for their places in a
/// tile. With `allowsMore`, the pass may have any others behind the pipeline's last one.
void RenderPipeline::expectColorFormats(const ColorFormats& formats, bool allowsMore) {
    NYQPixelFormat unlisted = allowsMore ? NYQPixelFormatUnspecialized : NYQPixelFormat::Invalid;
    // Goes from the last attachment to the first, so that `unlisted` changes at the last one with
    // a format. With `allowsMore`, the formats {A, Invalid, B, Invalid} become {A, Invalid, B,
    // Unspecialized}: the gap before B must stay empty in the pass, but the place behind B may
    // hold anything. Without it, the last one is Invalid as well. An Unspecialized input counts as
    // a gap.
    for (size_t i = formats.size(); i-- > 0;) {
        if (formats[i] == NYQPixelFormat::Invalid || formats[i] == NYQPixelFormatUnspecialized) {
            target_formats[i] = unlisted;
        } else {
            target_formats[i] = formats[i];
            unlisted = NYQPixelFormat::Invalid;
        }
    }
}

/// Like expectColorFormats(), for a pipeline with a fragment function.
void RenderPipeline::expectDrawnFormats(const ColorFormats& formats) {
    // The rasteriser drops fragments that later ones cover, unless these need the old pixel, as for blending. The last
    // bit of the mask claims that the pipeline's fragments also cover the attachments that it lacks.
    const auto type = FragmentControlBits::kPasstype.get<PassType>(isp_state.control);
    const bool coversMore =
        testBit(isp_state.passMask, kPassMaskBits - 1) && (type == PassType::Opaque || type == PassType::Feedback);
    // A function that has no effect at all most likely lacks the formats of what it draws to.
    const bool hasNoEffect = formats == ColorFormats{} && isp_state.passMask == 0 && type == PassType::Opaque &&
                             !fragment_variant()->has_side_effects;
    // If the fragments claim to cover attachments that the pipeline lacks, a pass with such an
    // attachment could lose pixels there that nothing replaces. These pipelines therefore accept
    // only the attachments they list.
    expectColorFormats(formats, !coversMore && !hasNoEffect);
}

void RenderPipeline::takeTargetFormats(const NYQDrawPipelineDescriptor& descriptor) {
    // Without rasterisation nothing is drawn, so the formats keep their initial value and the
    // pipeline fits any pass.
    if (!descriptor.isRasterizationEnabled) {
        return;
    }
    // A device setting can override the descriptor's mode. `specializableState`, if set, has the mode that applies.
    const bool drawsInOrder = specializableState
                                  ? specializableState->mode == RenderTargetMode::Identity
                                  : descriptor.colorAttachmentMappingState == NYQColorAttachmentMappingState::Identity;
    if (fragment_variant() && drawsInOrder) {
        expectDrawnFormats(colorFormatsOf(descriptor));
    }
    // The special value is not stored. It leaves the entry Unspecialized, which already means any
    // format.
    if (descriptor.depthAttachmentPixelFormat != kDepthFormatOfPass) {
        target_formats[kDepthAttachment] = descriptor.depthAttachmentPixelFormat;
    }
    if (descriptor.stencilAttachmentPixelFormat != kStencilFormatOfPass) {
        target_formats[kStencilAttachment] = descriptor.stencilAttachmentPixelFormat;
    }
}

bool RenderPipeline::takeResourceIndex(Device& device, uint32_t index) {
    if (!supports_indirect_command_buffers || tile_variant()) {
        return true;
    }
    resource_indirection_heap_allocation = Mempool::RangeAllocation(device.pipelineTable, 1, index);
    if (!resource_indirection_heap_allocation) {
        return false;
    }
    // The table entry holds the address of the pipeline's record, so the record must exist by now
    // and stay where it is.
    resource_indirection_heap_allocation.write(pipeline_state_gpu_address());
    return true;
}

/// The part of finalize() that is the same for draw and tile pipelines.
template <class Descriptor>
void RenderPipeline::finalizeStages(Device& device, const Descriptor& descriptor) {
    sample_count = descriptor.rasterSampleCount;
    // The limits must be set before completeLinks(), which passes them on when it creates the ray
    // payload tables.
    limitTraversalDepth(max_gtp_ray_payload_size_align, descriptor.maxAccelerationStructureTraversalDepth);
    limitTraversalDepth(max_frg_ray_payload_size_align, descriptor.maxAccelerationStructureTraversalDepth);
    completeLinks(device);

    UsageWords usage;
    for (const LinkedStage& linked : stages_) {
        usage.set(Usage::IntersectionFunctionBuffer, linked.loader_runtime_state.ray_ifb_payload_variants != 0);
    }
    device.telemetry.merge(usage);
    emitLabelUpdateSignpost(descriptor.label);
}

/// Keep createExecuteIndirectState() after the steps whose results it copies to a record for the GPU.
void RenderPipeline::completeLinks(Device& device) {
    for (LinkedStage& linked : stages_) {
        if (linked.stageVariant()) {
            linked.completeProgram();
            const LinkedProgramVariant& program = *linked.stageVariant();
            requires_binary_linking_bindings |= program.readsGlobalOffsets() || program.readsConstructors();
            linked.constructSpillParamsForIntersection(device);
        }
    }
    registerResources();
    // The order matters: the tables need the merged ray payload figures, and raiseIndirectNeeds()
    // below reads those figures and the spill parameters.
    computeMaximumRayPayloadSizes();
    createScsPerShaderConfigTables(device);
    constructSpillParams(device);
    if (supports_indirect_command_buffers) {
        createExecuteIndirectState(device);
        raiseIndirectNeeds(device);
    }
}

void RenderPipeline::computeMaximumRayPayloadSizes() {
    for (const RenderStage which : kRenderStages) {
        stages_[which].computeMaximumRayPayloadSizes();
        auto& maximum = isFragmentSide(which) ? max_frg_ray_payload_size_align : max_gtp_ray_payload_size_align;
        maximum.merge(stages_[which].loader_runtime_state.ray_payload_size_align);
    }
}

void RenderPipeline::createScsPerShaderConfigTables(Device& device) {
    // This is a loop of its own because every stage on one side of the rasteriser shares a region.
    // Creating a stage's table while the sizes are still being merged would miss what later stages
    // add.
    for (const RenderStage which : kRenderStages) {
        const auto& region = isFragmentSide(which) ? max_frg_ray_payload_size_align : max_gtp_ray_payload_size_align;
        const bool created = stages_[which].createScsPerShaderConfigTable(device, supports_indirect_command_buffers,
                                                                          region.max_traversal_depth);
        scs_per_shader_config_table_mask |= uint32_t{created} << toUnderlying(which);
    }
}

void RenderPipeline::constructSpillParams(Device& device) {
    const SpillInfoGen3 spill(device.spillFigures);
    if (vertex_variant()) {
        vertex_spill_params = spill.getSpillParamsForVertex(stage(RenderStage::Vertex).spillBytes());
    }
    // Tile and fragment programs share one set of parameters, and a tile program takes precedence.
    // Object and mesh stages get none here; for indirect commands, checkIndirectMeshSpills()
    // covers them.
    if (tile_variant()) {
        fragment_tile_spill_params = spill.getSpillParamsForTileProgram(stage(RenderStage::Tile).spillBytes());
    } else if (const FragmentProgramVariant* fragment = fragment_variant()) {
        fragment_tile_spill_params =
            spill.getSpillParamsForFragment(stage(RenderStage::Fragment).spillBytes(), fragment->coefficientRegisters);
    }
}

// The needs belong to the device and are shared by its pipelines, so this code only merges figures
// and sets flags, and never lowers or clears what another pipeline has raised.
void RenderPipeline::raiseIndirectNeeds(Device& device) const {
    IndirectPipelineNeeds& needs = IndirectPipelineNeeds::of(device);
    needs.with([&](IndirectPipelineNeeds::Figures& figures) {
        if (mesh_variant()) {
            checkIndirectMeshSpills(figures.objectAndMesh, *this);
        } else {
            figures.vertex.checkSpillParamsForVertex(vertex_spill_params);
        }
        if (fragment_variant()) {
            figures.fragmentPrograms.mergeFrom(fragment_tile_spill_params);
        }
        for (const RenderStage which : kRenderStages) {
            SpillInfoGen3& spill = which == RenderStage::Vertex ? figures.vertex
                                   : isFragmentSide(which)      ? figures.fragment
                                                                : figures.objectAndMesh;
            // Stages without an intersection spill merge an empty configuration. Object and mesh
            // stages share one set of figures, as do fragment and tile stages, while the vertex
            // stage has its own.
            spill.config.mergeFrom(stage(which).intersectionSpill.value_or(SpillConfig{}));
            if (const ProgramVariant* program = variant(which)) {
                figures.buffersWritten[which] |= program->writtenBuffers;
            }
            if (which != RenderStage::Tile && stage(which).loader_runtime_state.ray_ifb_payload_variants != 0) {
                needs.ifbEmulationInUse = true;
            }
        }
        figures.geometryPayload.merge(max_gtp_ray_payload_size_align);
        figures.fragmentPayload.merge(max_frg_ray_payload_size_align);
    });

    const auto raise = [](std::atomic<bool>& flag, bool needed) {
        if (needed) {
            flag = true;
        }
    };
    raise(needs.hasObjectPayload, geometry_pipeline_state.payload_size != 0);
    raise(needs.hasVisibilityGroup, explicit_visibility_group_id.has_value());
    // The element type is spelled out because the three pointers have different types, from which
    // none could be deduced. Missing stages are null and raise nothing.
    for (const ProgramVariant* program :
         std::initializer_list<const ProgramVariant*>{vertex_variant(), object_variant(), mesh_variant()}) {
        raise(needs.firstGeometryFlag, program && program->firstCommandFlag);
    }
    if (const FragmentProgramVariant* fragment = fragment_variant()) {
        raise(needs.hasDepthFeedback, fragment->hasDepthFeedback);
        raise(needs.firstCommandFlag, fragment->firstCommandFlag);
        raise(needs.secondCommandFlag, fragment->secondCommandFlag);
        raise(needs.setsFragmentFlag, fragment->setsFragmentFlag);
        // A written texture counts both as a memory access and as a written resource, whereas
        // written buffers raise only the second flag here.
        const bool writesTextures = fragment->view().needs.writtenTextures.any();
        raise(needs.accessesMemory, writesTextures || fragment->accessesMemory);
        raise(needs.writesResources, writesTextures || fragment->writtenBuffers.any());
        // Each fragment program raises exactly one of these two flags, but the device can have
        // both set once it has pipelines of either kind.
        raise(fragment->pass.has_explicit_lib_info ? needs.hasImageBlock : needs.lacksImageBlock, true);
    }
}

}  // namespace ZQV
