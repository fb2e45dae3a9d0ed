// Links the compiled stages of a render or mesh pipeline, and collects its reflection and statistics.

#include "device/zqvs_device.h"
#include "platform/nyxel/compile_statistics.h"
#include "programs/factory/render/zqvs_mesh_limits.h"
#include "programs/factory/render/zqvs_render_stages.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "programs/factory/zqvs_compile_statistics.h"
#include "programs/factory/zqvs_pipeline_creation.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"

namespace ZQV {
namespace {

using Option = NYQPipelineOption;
using RenderReflection = NYQRenderPipelineReflection;

constexpr char kInternalRenderCreationError[] = "Internal error during render pipeline creation";

// `geometry` may be a vertex or a mesh variant, as it is a template parameter, so use only members
// that both types have. Either pointer may be null, and that stage then adds no flags.
uint64_t getRenderPipelineFlags(const FragmentProgramVariant* fragment, const auto* geometry) {
    uint64_t flags = 0;
    const auto add = [&](uint64_t flag, bool set) { flags |= set ? flag : 0; };
    if (fragment) {
        // Position i of `reflectionFlags` belongs to position i of `kFragmentUsages`, so the two
        // must keep the same order.
        for (size_t i = 0; i < fragment->reflectionFlags.size(); ++i) {
            add(RenderReflection::kFragmentUsages[i], fragment->reflectionFlags[i]);
        }
        add(RenderReflection::kFragmentSpills, fragment->total_spill_buffer_bytes != 0);
        add(RenderReflection::kFragmentConstantCalculationSpills, fragment->invariantSpillBytes != 0);
        add(RenderReflection::kMayReadRenderTargets,
            fragment->derive_isp_late || fragment->logical_input_mrt_mask != 0);
    }
    if (geometry) {
        add(RenderReflection::kGeometrySpills, geometry->total_spill_buffer_bytes != 0);
        add(RenderReflection::kGeometryConstantCalculationSpills, geometry->invariantSpillBytes != 0);
        add(RenderReflection::kWritesPointSize, OutputState::kPointSize.get(geometry->output_state) != 0);
    }
    return flags;
}

// Builds one dictionary for each stage that has a variant, under the key of that stage.
// `compileTimes` comes from recordStatistics() and may be null or lack a stage; the dictionary is
// then built without times.
Ref<NYQStatistics> getRenderPipelinePerformanceStatistics(const ProgramVariant* fragment, const ProgramVariant* vertex,
                                                          const NYQStatistics* compileTimes) {
    auto statistics = makeRef<NYQStatistics>();
    const auto add = [&](const ProgramVariant* variant, const char* stageKey, const char* prefetchKey) {
        if (variant) {
            const auto* times = compileTimes ? compileTimes->find<Ref<NYQStatistics>>(stageKey) : nullptr;
            statistics->set(stageKey,
                            createPerformanceStatisticsDictionary(*variant, prefetchKey, times ? *times : nullptr));
        }
    };
    add(vertex, NYQPipelinePerformanceKeyVertexShader, "VertexBufferPrefetch");
    add(fragment, NYQPipelinePerformanceKeyFragmentShader, "FragmentBufferPrefetch");
    return statistics;
}

// Builds one pipeline object from the variants in `info`. It only borrows `info`, which must
// outlive it and must already hold the result of each stage's compilation.
class RenderConstruction {
public:
    explicit RenderConstruction(const RenderPipelineDescriptorInfo& info)
        : info_(info),
          descriptor_(info.descriptor()),
          classic_(info.classicDescriptor()),
          device_(info.factory.device) {}

    // The order of the steps matters. The object comes first, because pipeline() reads it. The
    // variants must be set before checkAndLoadStages(), which skips a stage without one, and
    // loading fills the library filters that the reflection and the debug data need. finalize()
    // comes after all of them, once the state is complete.
    RenderPipelineResult constructRenderPipeline() {
        object_ = info_.withDescriptor([&](const auto& descriptor) { return newObject(descriptor); });
        takeDescriptorState();
        takeVariants();
        // A refused pipeline returns only the error; the half-built object is not handed out.
        if (NYQRefusal refusal = checkAndLoadStages()) {
            return {.error = errorForRefusal(*std::move(refusal))};
        }
        patchVaryingTable();

        RenderPipelineResult result{.pipeline = object_};
        if (info_.request.options != 0) {
            // The times are collected first, because reflect() merges them into the performance
            // statistics.
            const Ref<NYQStatistics> compileTimes = recordStatistics();
            result.reflection = info_.request.wantsReflection ? reflect(compileTimes.get()) : nullptr;
            attachDebugInstrumentation();
        }
        // The resource index is read only after this call. Only a pipeline that supports indirect
        // command buffers fails for an index of 0; others are returned as they are.
        pipeline().finalize(device_, descriptor_);
        // An index of 0 means that the device's table of pipelines had no room.
        if (descriptor_.supportIndirectCommandBuffers && pipeline().resourceIndex() == 0) {
            return {.error = errorForRefusal(kInternalRenderCreationError)};
        }
        return result;
    }

private:
    // Pointers to members let one loop treat the four stages alike: `info_.*row.info` gives a
    // stage's program, libraries and result, and `(*reflection).*row.reflection` gives its place
    // in the reflection.
    struct StageRow {
        RenderStage stage;
        const StageTraits& traits;
        RenderPipelineDescriptorInfo::Stage RenderPipelineDescriptorInfo::* info;
        NYQStageReflection RenderReflection::* reflection;
    };

    /// The stages, in the order in which they are linked.
    static constexpr StageRow kStages[] = {
        {RenderStage::Vertex, kVertexStage, &RenderPipelineDescriptorInfo::vertex, &RenderReflection::vertex},
        {RenderStage::Object, kObjectStage, &RenderPipelineDescriptorInfo::object, &RenderReflection::object},
        {RenderStage::Mesh, kMeshStage, &RenderPipelineDescriptorInfo::mesh, &RenderReflection::mesh},
        {RenderStage::Fragment, kFragmentStage, &RenderPipelineDescriptorInfo::fragment, &RenderReflection::fragment},
    };

    // Valid only once `object_` is set. The reference is mutable although the method is const,
    // which is why the const steps below can still change the pipeline.
    RenderPipeline& pipeline() const { return object_->_impl; }

    // withDescriptor() passes the descriptor in its own type, so overload resolution chooses
    // between this method and the one for mesh descriptors.
    Ref<ZQVQ7TFamilyRenderPipeline> newObject(const NYQRenderPipelineDescriptor& descriptor) const {
        return ZQVQ7TFamilyRenderPipeline::initWithDevice(device_, descriptor.label);
    }
    Ref<ZQVQ7TFamilyRenderPipeline> newObject(const NYQMeshRenderPipelineDescriptor& descriptor) const {
        constexpr uint64_t kDefaultThreadgroupsPerGrid = 1 << 20;
        // A limit of 0 counts as not given and becomes 1 << 20, which is 1048576; a limit of 5000
        // stays 5000.
        const uint64_t wanted = descriptor.maxTotalThreadgroupsPerMeshGrid;
        return ZQVQ7TFamilyRenderPipeline::initWithDevice(
            device_, descriptor.label,
            {.maxTotalThreadgroupsPerMeshGrid = wanted != 0 ? wanted : kDefaultThreadgroupsPerGrid});
    }

    void takeDescriptorState() const {
        RenderPipelineState& state = pipeline();
        state.max_vertex_amplification_count = descriptor_.maxVertexAmplificationCount;
        state.sample_coverage = descriptor_.sampleCoverage;
        state.sample_mask = descriptor_.sampleMask;
        state.setRasterizationEnabled(descriptor_.isRasterizationEnabled);
        state.supports_indirect_command_buffers = descriptor_.supportIndirectCommandBuffers;

        // A classic descriptor has a mesh variant when createTessellationStages() has moved its
        // vertex function to the mesh stage. The vertex slot is empty by then, so the tessellation
        // properties must come from the mesh variant.
        const MeshProgramVariant* mesh = info_.meshVariant();
        if (classic_ && mesh && mesh->tessellation.postTessellation != 0) {
            takeTessellationState(mesh->tessellation);
        } else if (const VertexProgramVariant* vertex = info_.vertexVariant()) {
            // Vertex functions come only from classic descriptors, so `classic_` is not null on
            // this path either.
            takeTessellationState(vertex->tessellation);
        }
    }

    // Reads `classic_` without a test, so call it only for a classic descriptor. The compiled
    // function contributes just its patch type; the rest comes from the descriptor.
    void takeTessellationState(const TessellationProperties& function) const {
        // The values of `tess_resource_type` for quad patches, by partition mode. For triangles, bit 0 is inverted.
        constexpr uint32_t kQuadResourceTypes[] = {7, 1, 5, 3};
        RenderPipelineState& state = pipeline();
        state.tess_winding = classic_->tessellationOutputWindingOrder == 1;
        state.tess_partition_mode = classic_->tessellationPartitionMode;
        state.tess_factor_step_function = classic_->tessellationFactorStepFunction;
        state.max_tessellation_factor = classic_->maxTessellationFactor;
        state.tess_factor_format = classic_->tessellationFactorFormat;
        state.tessellation_factor_scale_enabled = classic_->isTessellationFactorScaleEnabled;
        // A partition mode of 4 or more leaves `tess_resource_type` as it was, instead of reading
        // past the table. For example, mode 2 gives 5 for quads, and 5 ^ 1 = 4 if `patchType` is
        // 0.
        if (state.tess_partition_mode < std::size(kQuadResourceTypes)) {
            state.tess_resource_type =
                kQuadResourceTypes[state.tess_partition_mode] ^ uint32_t { function.patchType == 0 };
        }
    }

    // Hands over the variants together with their call stack depths. A depth beyond 32 bits
    // becomes UINT32_MAX; a plain conversion would turn 4294967297 into 1.
    void takeVariants() const {
        if (info_.vertexVariant()) {
            pipeline().setVertexVariant(info_.vertex.compiled.as<VertexProgramVariant>(),
                                        saturate<uint32_t>(classic_->maxVertexCallStackDepth));
        }
        // Mesh and object variants come in pairs: each path that compiles a mesh program ends by
        // storing an object variant, either the application's or the driver's.
        if (info_.meshVariant()) {
            pipeline().setMeshVariant(info_.mesh.compiled.as<MeshProgramVariant>(),
                                      saturate<uint32_t>(descriptor_.maxMeshCallStackDepth));
            pipeline().setObjectVariant(info_.object.compiled.as<ObjectProgramVariant>(),
                                        saturate<uint32_t>(descriptor_.maxObjectCallStackDepth));
        }
        // The setter is also called without a fragment stage, and then receives an empty variant.
        // Only the specialization below needs the null test.
        const FragmentProgramVariant* fragment = info_.fragmentVariant();
        pipeline().setFragmentVariant(info_.fragment.compiled.as<FragmentProgramVariant>(),
                                      saturate<uint32_t>(descriptor_.maxFragmentCallStackDepth),
                                      device_.options.has(DeviceOption::disableConservativeDepth));
        // The state that depends on this descriptor is kept in the pipeline and not in the
        // variant, so the same variant can serve pipelines with other descriptors.
        if (fragment && fragment->needsSpecialization()) {
            SpecializableRenderPipelineState& state = pipeline().specializableState.emplace();
            pipeline().specializableLinkerState.emplace();
            state.specialize(descriptor_);
            // Applied after specialize(), so that this mode has the last word.
            if (device_.switches.renderTargetVariants.enabled) {
                state.mode = RenderTargetMode::LateBound;
            }
        }
    }

    // `classic_` is null for a mesh descriptor, so ask for the vertex view only if there is a
    // vertex variant, as checkAndLoadStages() does.
    NYQStageView viewOf(RenderStage stage) const {
        return stage == RenderStage::Vertex   ? classic_->vertexStage()
               : stage == RenderStage::Object ? descriptor_.objectStage()
               : stage == RenderStage::Mesh   ? descriptor_.meshStage()
                                              : descriptor_.fragmentStage();
    }

    /// On failure, returns a message, which may be empty.
    NYQRefusal checkAndLoadStages() {
        // The sizes are settled before any stage is loaded, so a pipeline with sizes that don't
        // fit is refused without that work. A tessellating pipeline takes this path too, with the
        // driver's object program, because validateMeshState() reads both variants without a null
        // test.
        if (info_.meshVariant()) {
            if (NYQRefusal refusal = validateMeshState(info_, pipeline().geometry_pipeline_state)) {
                return refusal;
            }
        }
        for (const StageRow& row : kStages) {
            if (!pipeline().variant(row.stage)) {
                continue;
            }
            std::string message;
            // Besides loading the stage, the call receives the stage's filter, which
            // linkedLibraries() applies later.
            if (!pipeline().loadStage(device_, row.stage, viewOf(row.stage), (info_.*row.info).libraries,
                                      &filters_[row.stage], &message)) {
                // The caller tests whether a refusal is present, not whether it has text, so an
                // empty message still stops the construction.
                return message;
            }
            if (pipeline().stage(row.stage).exceedsStackLimit()) {
                return row.traits.stackMessage;
            }
        }
        return std::nullopt;
    }

    // Adapts the fragment stage's table of varyings to the locations where the geometry stage
    // writes its outputs. Does nothing without a fragment stage, or if the geometry variant
    // doesn't ask for the patch.
    void patchVaryingTable() const {
        // The mesh variant goes first: where there is one, it is the stage that feeds the fragment
        // function.
        const GeometryOutputs* outputs = info_.meshVariant();
        outputs = outputs ? outputs : info_.vertexVariant();
        const FragmentProgramVariant* fragment = info_.fragmentVariant();
        if (outputs && fragment && outputs->patchFragmentVaryings) {
            // The patch goes into a clone. The fragment variant's own table must keep its
            // contents, because another pipeline may combine the variant with a different geometry
            // stage.
            auto table = fragment->esl_state.varyingTable()->clone();
            table->patch(outputs->outputLocations);
            pipeline().setVaryingTable(std::move(table));
        }
    }

    /// Reports the stages' compile times to the framework, and returns them. Null if there are none.
    Ref<NYQStatistics> recordStatistics() const {
        // The test is on the program and not on the variant. A tessellating pipeline has a mesh
        // variant but no mesh program, and its statistics are still in the vertex stage, from
        // which only the variant was moved.
        const auto& geometry = (info_.mesh.program ? info_.mesh : info_.vertex).compiled.statistics;
        const auto& fragment = info_.fragment.compiled.statistics;
        if (!info_.request.has(Option::kCompilePerformanceStatistics) || (!geometry && !fragment)) {
            return nullptr;
        }
        auto compileTimes = makeRef<NYQStatistics>();
        // Statistics can be present without a variant in the given slot; they are then stored
        // without the variant's figures.
        const auto add = [&](const char* stageKey, const Ref<NYQStatistics>& stage, const ProgramVariant* variant) {
            if (stage && variant) {
                addVariantFigures(*stage, *variant);
            }
            if (stage) {
                compileTimes->set(stageKey, stage);
            }
        };
        // The geometry statistics go under the vertex shader's key even if they come from a mesh
        // function.
        add(NYQPipelinePerformanceKeyVertexShader, geometry, info_.vertexVariant());
        add(NYQPipelinePerformanceKeyFragmentShader, fragment, info_.fragmentVariant());
        _NYQAddCompilePipelinePerformanceStatistics(NYQCompileTimeStatisticsKeyPipelinesRender, compileTimes);
        return compileTimes;
    }

    // Depends on the filter that loadStage() filled, so call it only after checkAndLoadStages().
    DynamicLibraryList linkedLibraries(const StageRow& row) const {
        return filters_[row.stage].newFilteredLinkedDynamicLibraries((info_.*row.info).libraries);
    }

    // Returns null if no stage has reflection data, so a caller must not take a requested
    // reflection for granted.
    Ref<RenderReflection> reflect(const NYQStatistics* compileTimes) const {
        auto reflection = makeRef<RenderReflection>();
        bool described = false;
        for (const StageRow& row : kStages) {
            const auto& stage = info_.*row.info;
            // A stage without a program is one that the application did not supply, such as the
            // object stage of a tessellating pipeline. It is left out, so a tessellated vertex
            // function is still described as a vertex stage.
            if (const NYQData data = stage.program
                                         ? stage.program->reflections.getReflectionData(stage.compiled.reflectionKey)
                                         : nullptr) {
                (*reflection).*row.reflection = {data, linkedLibraries(row)};
                // The pipeline object gets the data too, besides the reflection that goes to the
                // caller.
                object_->setReflectionData(row.stage, data);
                described = true;
            }
        }
        if (!described) {
            return nullptr;
        }

        const VertexProgramVariant* vertex = info_.vertexVariant();
        const FragmentProgramVariant* fragment = info_.fragmentVariant();
        reflection->options = info_.request.options | kBasicReflection;
        reflection->serializedVertexDescriptor = info_.vertexData;
        // The choice is between two calls and not two pointers, because the mesh and vertex
        // variants have different types and each needs its own instantiation.
        reflection->flags = reflection->object.data || reflection->mesh.data
                                ? getRenderPipelineFlags(fragment, info_.meshVariant())
                                : getRenderPipelineFlags(fragment, vertex);
        // This option differs from the one that recordStatistics() tests. With kCompilerStatistics
        // alone, `compileTimes` is null and the statistics come from the variants only.
        if (info_.request.has(Option::kCompilerStatistics) && (fragment || vertex)) {
            reflection->performanceStatistics = getRenderPipelinePerformanceStatistics(fragment, vertex, compileTimes);
        }
        for (const ProgramVariant* variant : std::initializer_list<const ProgramVariant*>{fragment, vertex}) {
            if (variant && info_.request.has(Option::kDebugTraceBuffer)) {
                setConstantSamplerIdentifiersOnReflection(*reflection, *variant);
            }
        }
        return reflection;
    }

    // Asks the pipeline for the variants, so stages that the driver supplied are covered as well
    // if they carry instrumentation data.
    void attachDebugInstrumentation() const {
        for (const StageRow& row : kStages) {
            const LinkedProgramVariant* variant = pipeline().variant(row.stage);
            if (variant && variant->debugInstrumentationData && info_.request.has(Option::kDebugInstrumentation)) {
                // The data is filed under a bit made from the stage's number, so each stage has an
                // entry of its own.
                object_->setDebugInstrumentationData(
                    bit(toUnderlying(row.stage)),
                    makeRef<NYQDebugInstrumentationData>(variant->debugInstrumentationData, linkedLibraries(row)));
            }
        }
    }

    const RenderPipelineDescriptorInfo& info_;
    const NYQDrawPipelineDescriptor& descriptor_;
    // Null for a mesh descriptor.
    const NYQRenderPipelineDescriptor* const classic_;
    Device& device_;
    // Null until constructRenderPipeline() creates it.
    Ref<ZQVQ7TFamilyRenderPipeline> object_;
    // Written by checkAndLoadStages() and read by linkedLibraries().
    PerRenderStage<DynamicLoader::DynamicLibraryFilter> filters_{};
};

// Offers createPipeline() the steps of a creation. prepare() must succeed before createVariants(),
// which reads the programs that it finds. The compile continuations keep a pointer to `info_`, so
// this object must neither move nor die until `done` has run.
class RenderCreation {
public:
    RenderCreation(const UserShaderFactory& factory, const auto& descriptor, PipelineRequest request)
        : info_(factory, descriptor, std::move(request)) {}

    Ref<NYQError> prepare() { return info_.populateRenderPipelineDescriptorInfo(); }
    void createVariants(const RenderPipelineDescriptorInfo::Completion& done) { info_.createVariants(done); }
    // An error from an earlier step becomes the result at once, since RenderConstruction expects
    // the compiled variants to be there.
    RenderPipelineResult constructPipeline(Ref<NYQError> error) const {
        return error ? RenderPipelineResult{.error = std::move(error)}
                     : RenderConstruction(info_).constructRenderPipeline();
    }

private:
    RenderPipelineDescriptorInfo info_;
};

}  // namespace

template <class Descriptor>
void UserCommonShaderFactory::createRenderPipeline_impl(const Descriptor& descriptor, PipelineRequest request,
                                                        RenderPipelineHandler done) const {
    createPipeline<RenderCreation>(*this, descriptor, std::move(request), std::move(done));
}

// Follows the same path as a creation up to the compiled variants, with the archive as their
// destination, and builds no pipeline object. Returns null on success.
template <class Descriptor>
Ref<NYQError> UserCommonShaderFactory::addRenderPipelineFunctions(const Descriptor& descriptor,
                                                                  NYQPipelineOptions options,
                                                                  Ref<NYQBinaryArchive> archive) const {
    RenderPipelineDescriptorInfo info(*this, descriptor,
                                      {.options = options, .destinationArchive = std::move(archive)});
    Ref<NYQError> error = info.populateRenderPipelineDescriptorInfo();
    if (!error) {
        // The lambda writes to a local variable, and `info` is local too, so the completion has to
        // run before createVariants() returns.
        info.createVariants([&](Ref<NYQError> failure) { error = std::move(failure); });
    }
    return error;
}

// The templates are defined in this source file, so other files can link only against the
// descriptor types instantiated here.
template void UserCommonShaderFactory::createRenderPipeline_impl(const NYQRenderPipelineDescriptor&, PipelineRequest,
                                                                 RenderPipelineHandler) const;
template Ref<NYQError> UserCommonShaderFactory::addRenderPipelineFunctions(const NYQRenderPipelineDescriptor&,
                                                                           NYQPipelineOptions,
                                                                           Ref<NYQBinaryArchive>) const;
template void UserCommonShaderFactory::createRenderPipeline_impl(const NYQMeshRenderPipelineDescriptor&,
                                                                 PipelineRequest, RenderPipelineHandler) const;
template Ref<NYQError> UserCommonShaderFactory::addRenderPipelineFunctions(const NYQMeshRenderPipelineDescriptor&,
                                                                           NYQPipelineOptions,
                                                                           Ref<NYQBinaryArchive>) const;

}  // namespace ZQV
