// A render, mesh or tile pipeline as encoders bind it. Encoders need no lock, since a finalised pipeline never changes.
#pragma once

#include "bindings/zqvs_render_stage.h"
#include "hardware/commands/zqvs_render_command.h"
#include "hardware/indirect/zqvs_indirect_pipeline_record.h"
#include "memory/zqva_mempool.h"
#include "platform/travik/resources/resource.h"
#include "programs/function_tables/zqvs_function_table_set.h"
#include "programs/pipelines/render/zqvs_framebuffer_functions.h"
#include "programs/pipelines/zqvs_linked_stage.h"
#include "programs/variants/zqvs_geometry_variants.h"
#include "support/zqvs_static_vector.h"

namespace nyxel {
class TravikResourceList;
}

namespace ZQV {

struct GeometryPipelineState {
    using Size = std::array<uint32_t, 3>;

    // The threadgroup sizes of draws that name none. Zeros if neither the descriptor nor the function gives any.
    Size object_tg_dims{};
    Size mesh_tg_dims{};

    Size max_mesh_tgs{};
    uint32_t payload_size = 0;
    uint32_t object_max_threads_per_tg = 0;
    uint32_t mesh_max_threads_per_tg = 0;

    bool operator==(const GeometryPipelineState&) const = default;
};

// The descriptors of NYQ4 pipelines give no depth or stencil format. These values mean any format that a pass has.
inline constexpr NYQPixelFormat kDepthFormatOfPass{651};
inline constexpr NYQPixelFormat kStencilFormatOfPass{652};

/// The state that derived pipelines copy.
struct RenderPipelineState {
    void setRasterizationEnabled(bool enabled) {
        rasterization_enabled = enabled;
        PipelineRasterRecord::RasterizerDiscard.set(cull_state.control, !enabled);
    }

    ISPFragmentRecord isp_state;
    PipelineRasterRecord cull_state;
    SpillParamsVertex vertex_spill_params;
    SpillParamsFragment fragment_tile_spill_params;

    uint32_t max_vertex_amplification_count = 1;
    float sample_coverage = 1;
    uint32_t sample_mask = 0xFFFFFFFF;
    uint32_t sample_count = 1;
    bool rasterization_enabled = true;
    bool supports_indirect_command_buffers = false;
    std::optional<uint32_t> explicit_visibility_group_id;

    // The tessellation state. Pipelines that draw patches set it, and others never use these initial values.
    uint32_t tess_winding = 2;
    uint32_t tess_partition_mode = 3;
    uint32_t tess_resource_type = 8;
    uint32_t tess_factor_step_function = 4;
    uint32_t tess_factor_format = 0;
    uint32_t max_tessellation_factor = 0;
    bool tessellation_factor_scale_enabled = false;

    GeometryPipelineState geometry_pipeline_state;

    RayPayloadSizeAlignImpl max_gtp_ray_payload_size_align;  ///< Covers all stages before the rasteriser.
    RayPayloadSizeAlignImpl max_frg_ray_payload_size_align;

    /// Set if only the pass knows its pixel layout. Encoders then set the fragment program's bits in `isp_state`.
    bool must_derive_mrt_masks_late = false;
    // The colour components that the pipeline reads and writes, four bits for each render target.
    uint32_t logical_input_mrt_mask = 0;
    uint32_t logical_output_mrt_mask = 0;
    std::array<uint32_t, kMaxDrawBuffers> stateful_or_specialized_draw_buffer_offsets{};
    /// Set if the fragment variant `needsSpecialization`.
    std::optional<SpecializableRenderPipelineState> specializableState;
    std::optional<SpecializableRenderPipelineLinkerState> specializableLinkerState;
    /// The format that each attachment of a pass must have: any if Unspecialized, and no attachment if Invalid.
    std::array<NYQPixelFormat, kAttachmentCount> target_formats = [] {
        std::array<NYQPixelFormat, kAttachmentCount> formats;
        formats.fill(NYQPixelFormatUnspecialized);
        return formats;
    }();
};

/// Compiled functions to add to a pipeline's stage. `resourceIndices` has each function's resource index, or is empty.
struct AddedFunctions {
    RenderStage stage;
    std::span<const Ref<NYQFunction>> functions{};
    std::span<const uint64_t> resourceIndices{};
};

class RenderPipeline : public RenderPipelineState {
public:
    static constexpr size_t kMaxResources = 32;
    using ColorFormats = std::array<NYQPixelFormat, kMaxDrawBuffers>;

    RenderPipeline() = default;
    /// Wraps one of the driver's own vertex programs, which only writes memory. The pipeline is ready to be bound.
    RenderPipeline(Device& device, std::unique_ptr<VertexProgramVariant> variant);
    RenderPipeline(const RenderPipeline&) = delete;

    // ---- For encoders ----

    const LinkedStage& stage(RenderStage which) const { return stages_[which]; }
    /// The stage's program as it is linked, or null if the pipeline lacks the stage.
    const LinkedProgramVariant* variant(RenderStage which) const { return stages_[which].stageVariant(); }
    const VertexProgramVariant* vertex_variant() const { return variantAs<VertexProgramVariant>(RenderStage::Vertex); }
    const FragmentProgramVariant* fragment_variant() const {
        return variantAs<FragmentProgramVariant>(RenderStage::Fragment);
    }
    const TileProgramVariant* tile_variant() const { return variantAs<TileProgramVariant>(RenderStage::Tile); }
    const ObjectProgramVariant* object_variant() const { return variantAs<ObjectProgramVariant>(RenderStage::Object); }
    const MeshProgramVariant* mesh_variant() const { return variantAs<MeshProgramVariant>(RenderStage::Mesh); }

    /// A mask of the entries of `resource_info` that a stage needs. The tile stage shares the fragment stage's mask.
    uint32_t resourceMask(RenderStage which) const { return resourceMasks_[maskOwner(which)]; }
    /// The pipeline's own table if it has one, and otherwise its fragment variant's. Needs a fragment stage.
    const ProgramVaryingTable& varyingTable() const {
        return program_varying_table ? *program_varying_table : *fragment_variant()->esl_state.varyingTable();
    }
    uint32_t resourceIndex() const { return resource_indirection_heap_allocation.first(); }
    /// The address of the RenderExecuteIndirectRecord, or 0 without one.
    GpuAddress pipeline_state_gpu_address() const { return ei_state.address(); }
    /// The pipeline must support indirect command buffers.
    const RenderExecuteIndirectRecord& executeIndirectRecord() const {
        return *reinterpret_cast<const RenderExecuteIndirectRecord*>(ei_state.data());
    }
    /// The pipeline must have a vertex stage.
    VDM::TessellationSettings tessellationSettings() const;

    /// Adds the stages' memory to a command's resource list, except for the programs, which are in `resource_info`.
    void bindResources(TravikResourceList& list) const;
    /// Visits all of the pipeline's memory, for a residency set.
    void enumResources(ResourceVisitor visit) const;
    NYQPipelineBinaries pipelineBinaries() const;
    void appendProgramAddressTables(NYQMappedBinaries& tables) const;
    void emitLabelUpdateSignpost(const std::string& label) const;

    // ---- For factories, in this order ----

    // The variants may be null.
    void setVertexVariant(std::shared_ptr<const VertexProgramVariant> variant, uint32_t callStackDepth);
    void setFragmentVariant(std::shared_ptr<const FragmentProgramVariant> variant, uint32_t callStackDepth,
                            bool disableConservativeDepth);
    void setTileVariant(std::shared_ptr<const TileProgramVariant> variant, uint32_t callStackDepth);
    void setObjectVariant(std::shared_ptr<const ObjectProgramVariant> variant, uint32_t callStackDepth);
    void setMeshVariant(std::shared_ptr<const MeshProgramVariant> variant, uint32_t callStackDepth);

    /// Links a stage. `message` may stay empty on failure. If the fragment variant `needsSpecialization`, set
    /// `specializableState` before the call.
    bool loadStage(Device& device, RenderStage which, const NYQStageView& descriptor,
                   std::span<const Ref<NYQDynamicLibrary>> libraries, DynamicLoader::DynamicLibraryFilter* filter,
                   std::string* message);
    /// Gives the pipeline a table of its own, in place of the fragment variant's.
    void setVaryingTable(std::unique_ptr<ProgramVaryingTable> table);

    /// Also raises the device's IndirectPipelineNeeds, if the pipeline supports indirect command buffers.
    void finalize(Device& device, const NYQDrawPipelineDescriptor& descriptor);
    void finalize(Device& device, const NYQTileRenderPipelineDescriptor& descriptor);

    // ---- Making a new pipeline from a finished one ----

    /// Shares what the source has linked, and links the functions in `additions` to the stages that the source has.
    bool deriveWithFunctions(Device& device, const RenderPipeline& source, std::span<const AddedFunctions> additions,
                             std::string* message);
    /// Shares what the source has linked, and takes from the descriptor the colour state that the source has left open.
    bool deriveBySpecialization(Device& device, const RenderPipeline& source,
                                const NYQ4DrawPipelineDescriptor& descriptor);
    /// Copies state, libraries and visible function tables, not intersection functions. The copy may outlive `source`.
    void clone(Device& device, const RenderPipeline& source);

    /// The memory of the stages' programs, without duplicates.
    StaticVector<TravikResourceInfo, kMaxResources> resource_info;
    /// Whether some stage reads its global offset table or its constructor table.
    bool requires_binary_linking_bindings = false;
    /// A bit for each RenderStage whose program reads the layout of ray payloads.
    uint32_t scs_per_shader_config_table_mask = 0;
    std::unique_ptr<ProgramVaryingTable> program_varying_table;
    std::shared_ptr<PipelineFunctionTables> function_tables = std::make_shared<PipelineFunctionTables>();
    /// A clone's copies of the source's visible function tables.
    Ref<ClonedFunctionTables> clone_visible_function_table_heap;
    std::array<std::unique_ptr<RenderPipeline>, 3> sw_tessellation_pipelines;

private:
    template <class Variant>
    const Variant* variantAs(RenderStage which) const {
        return static_cast<const Variant*>(variant(which));
    }
    static constexpr RenderStage maskOwner(RenderStage which) {
        return which == RenderStage::Tile ? RenderStage::Fragment : which;
    }

    void setVariant(RenderStage which, std::shared_ptr<const LinkedProgramVariant> variant, uint32_t callStackDepth);
    void registerResources();
    void registerResource(RenderStage which, const TravikNyxelResource* resource);
    void takeFragmentIspState(bool disableConservativeDepth);
    void applyVisibilityGroup();

    template <class Descriptor>
    void finalizeStages(Device& device, const Descriptor& descriptor);
    void takeTargetFormats(const NYQDrawPipelineDescriptor& descriptor);
    void expectColorFormats(const ColorFormats& formats, bool allowsMore);
    void expectDrawnFormats(const ColorFormats& formats);
    /// Takes entry `index` of the device's `pipelineTable` (0: any) if indirect command buffers can use the pipeline.
    bool takeResourceIndex(Device& device, uint32_t index);
    void completeLinks(Device& device);
    void computeMaximumRayPayloadSizes();
    void createScsPerShaderConfigTables(Device& device);
    void constructSpillParams(Device& device);
    void createExecuteIndirectState(Device& device);
    void raiseIndirectNeeds(Device& device) const;

    /// Adds to `options` what a fragment stage needs to access its render targets.
    StageLinkOptions linkOptions(RenderStage which, StageLinkOptions options) const;
    void linkSpecialization(Device& device, bool storeDefaults);
    void loadNonDestructiveStatelessPSO(Device& device, const SpecializableRenderPipelineState& state,
                                        const _ZQKDrawBufferState& drawBuffers);

    void copyState(Device& device, const RenderPipeline& source);
    void copyStateAndFunctionsFromOriginal(Device& device, const RenderPipeline& source);
    bool incrementalLoad(Device& device, const RenderPipeline& source, const AddedFunctions& added,
                         std::string* message);
    template <class Variant>
    std::shared_ptr<const Variant> variantOf(RenderStage which) const {
        return std::static_pointer_cast<const Variant>(stages_[which].sharedVariant());
    }

    PerRenderStage<LinkedStage> stages_{};
    PerRenderStage<uint32_t> resourceMasks_{};
    ProgramBlock ei_state;
    Mempool::RangeAllocation resource_indirection_heap_allocation;
};

}  // namespace ZQV
