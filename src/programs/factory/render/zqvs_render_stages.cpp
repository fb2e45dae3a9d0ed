/*
 * Compiles the stages of a render, mesh or tessellating pipeline as a chain of steps, each of
 * which starts the next through continuation(). populateRenderPipelineDescriptorInfo() must
 * succeed first, as it finds the programs and libraries that the steps read. An optional analysis
 * of the geometry function feeds the fragment key, the fragment variant feeds the vertex or mesh
 * key, and the mesh variant tells the object stage what to provide. The first failure ends the
 * chain and hands its error to `done`. The steps keep a pointer to the Info object, so it must
 * stay in place until then.
 */
#include "programs/factory/render/zqvs_render_stages.h"

#include "compiler/keys/zqvs_driver_keys.h"
#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "hardware/zqvs_reply_metadata.h"
#include "platform/nyxel/pipeline_descriptor.h"
#include "platform/nyxel/pipeline_script.h"
#include "programs/factory/render/zqvs_fragment_keys.h"

namespace ZQV {
namespace {

using Info = RenderPipelineDescriptorInfo;

/// The driver's object programs. A mesh stage needs an object stage before it, and not all applications supply one.
class DriverObjectPrograms {
public:
    static constexpr auto kSlot = DeviceSlot::DriverObjectPrograms;

    // One instance serves the whole device and is created at first use, so that its pipelines
    // share the compiled driver programs.
    static DriverObjectPrograms& of(Device& device) { return device.slots.getOrCreate<DriverObjectPrograms>(); }

    VariantResult createObjectProgramPassThroughVariant(const UserShaderFactory& factory,
                                                        const MeshProgramVariant& mesh) {
        // The two needs of the mesh function form a number from 0 to 3, with the threadgroup
        // counts in bit 0 and the grid position in bit 1. A mesh function that needs only the grid
        // position gives 0 + 2 = 2.
        const PassthroughObjectProgramKey key(uint32_t{mesh.meshNeedsTGCounts} + 2u * mesh.meshNeedsOSGridPosition);
        return resolve(factory, *passThrough_, key, "zqk.passthrough_object");
    }

    // The key holds only the kind of patch, so two variants are enough for all tessellating
    // pipelines.
    VariantResult createTessellationObjectProgramVariant(const UserShaderFactory& factory, bool quads) {
        return resolve(factory, *tessellation_, TessellationObjectProgramKey(quads), "ms_tessellation_object");
    }

private:
    VariantResult resolve(const UserShaderFactory& factory, ProgramCache& program, const ProgramKey& key,
                          const char* label) const {
        // The lambda captures the parameters by reference, so it must run before this method
        // returns. The result is returned directly and not through a handler.
        return factory.resolveDriverVariant(program, key, [&](const ZQKDeserializedReply& reply) -> BuiltVariant {
            // Support for indirect command buffers is always on, because the key doesn't tell
            // whether a pipeline needs it, and one cached variant serves both kinds.
            auto variant = std::make_unique<ObjectProgramVariant>(
                factory.device, reply, VariantOptions{.label = label, .supportIndirectCommandBuffers = true},
                &program == passThrough_.get());
            // Driver variants don't pass through acceptVariant() here, so the stack limit is
            // tested at this point.
            if (exceedsStackLimit(variant->total_spill_buffer_bytes, variant->allowsLargeStack)) {
                return {.failure = kObjectStage.stackMessage};
            }
            return {std::move(variant)};
        });
    }

    // resolve() recognises the pass-through program by the address of this cache, so the two
    // programs need separate caches.
    const Ref<ProgramCache> passThrough_ = makeRef<Program<PassthroughObjectProgramKey>>();
    const Ref<ProgramCache> tessellation_ = makeRef<Program<TessellationObjectProgramKey>>();
};

/// Adds the device's and the request's compile switches to the key of a vertex, object or mesh stage.
template <class Key>
std::shared_ptr<Key> completeGeometryKey(Key key, const Info& info) {
    // Builds on the switches that the key already has, so the caller must finish its own setup of
    // them first.
    key.cs.common = info.factory.compileSwitches(key.cs.common, info.request.options);
    key.non_reflection_pipeline_options = info.request.options & kGeometryNonReflectionOptions;
    return std::make_shared<Key>(std::move(key));
}

// Without a fragment stage the geometry key gets default varyings, so the callers need no null
// test.
FragmentProgramVaryings inputsOf(const FragmentProgramVariant* fragment) {
    return fragment ? fragment->varyings : FragmentProgramVaryings();
}

bool readsPrimitiveId(const FragmentProgramVariant* fragment) {
    return fragment && fragment->readsPrimitiveId;
}

// Shared by the mesh and object stages. It reads the variant, so call it before the variant is
// moved into acceptVariant().
UsageWords threadgroupStageUsage(const LinkedProgramVariant& variant) {
    return usageOf(
        {{Usage::SimdgroupMatrix, variant.telemetry_flag}, {Usage::RenderImageWrite, variant.writesTextures()}});
}

}  // namespace

// Returns null on success. After a failure the stages may be only partly filled, so
// createVariants() must not follow.
Ref<NYQError> Info::populateRenderPipelineDescriptorInfo() {
    // Validation comes first, because the code below dereferences some pointers without a test,
    // such as `classic->vertexFunction`.
    if (NYQRefusal refusal =
            withDescriptor([&](const auto& any) { return validateDescriptor(any, factory.device.object); })) {
        return errorForRefusal(*std::move(refusal));
    }
    const NYQDrawPipelineDescriptor& draw = descriptor();
    const NYQRenderPipelineDescriptor* classic = classicDescriptor();
    Ref<NYQError> error;
    // An empty optional means failure, with the reason in `error`. An empty list of libraries is a
    // success.
    const auto load = [&](Stage& stage, const NYQStageView& view) {
        auto libraries = factory.loadDynamicLibrariesForFunctions(view, &error);
        stage.libraries = libraries.value_or(DynamicLibraryList());
        return libraries.has_value();
    };
    // Evaluation stops at the first stage that fails, so `error` describes that stage. A mesh
    // descriptor has no vertex stage to load.
    if (!load(fragment, draw.fragmentStage()) || (classic && !load(vertex, classic->vertexStage())) ||
        !load(mesh, draw.meshStage()) || !load(object, draw.objectStage())) {
        return error;
    }

    // Without a fragment function the program stays null, and createVariants() then skips the
    // stage.
    if (draw.fragmentFunction) {
        fragment.program =
            factory.programOf<ZQVQ7TFamilyComputeOrFragmentOrTileProgram>(*draw.fragmentFunction)->_frag.get();
    }
    if (draw.meshFunction) {
        mesh.program = factory.programOf<ZQVQ7TFamilyMeshProgram>(*draw.meshFunction).get();
    } else {
        // `classic` is read without a test, so a descriptor without a mesh function has to be a
        // classic one.
        vertex.program = factory.programOf<ZQVQ7TFamilyVertexProgram>(*classic->vertexFunction).get();
        // Serialized once here, then used by the vertex analysis, the vertex key and the
        // reflection.
        vertexData = newSerializedVertexData(*classic);
    }
    // A null object program makes the driver supply the object stage, if the pipeline needs one.
    if (draw.objectFunction) {
        object.program = factory.programOf<ZQVQ7TFamilyObjectProgram>(*draw.objectFunction).get();
    }
    return nullptr;
}

// Fills in what the requests of all stages share. `buildVariant` is left empty, and each caller
// must set it. The pipeline script is made only when its function is called, from the descriptor
// that `this` still holds.
StageRequest Info::stageRequest(const StageTraits& traits, const Stage& stage, NYQStageView view, Key key) const {
    return {
        .traits = traits,
        .program = *stage.program,
        .key = std::move(key),
        .descriptor = descriptor(),
        .stage = view,
        .pipelineScript = [this] { return withDescriptor([](const auto& any) { return newPipelineScript(any); }); },
        .buildVariant = {},
        .libraries = stage.libraries,
    };
}

// Makes the handler that joins two steps. `result` is a member of this object and is captured by
// reference, while `done` is copied, so that it survives the step that passed it. A null `next`
// ends the chain with success.
UserShaderFactory::VariantHandler Info::continuation(VariantResult& result, Step next, const Completion& done) {
    return [this, &result, next, done](VariantResult&& compiled) {
        if (!compiled.variant) {
            return done(errorForCompilerError(compiled.error, compiled.message));
        }
        // The result is stored before the next step starts, because that step reads it, for
        // example through fragmentVariant().
        result = std::move(compiled);
        return next ? (this->*next)(done) : done(nullptr);
    };
}

// The fragment function is compiled before the geometry function, whose key depends on what the
// fragment function reads. A mesh function is analysed first in any case, a vertex function only
// if the device option asks for it. Without a fragment function there is nothing to match, so the
// geometry stage starts at once.
void Info::createVariants(const Completion& done) {
    if (!fragment.program) {
        createGeometryStage(done);
    } else if (mesh.program) {
        createMeshProgramAnalysis(done);
    } else if (factory.device.options.has(DeviceOption::flatVaryingAnalysis)) {
        createVertexProgramAnalysis(done);
    } else {
        createFragmentProgramVariant(done);
    }
}

void Info::createGeometryStage(const Completion& done) {
    return mesh.program ? createMeshProgramVariant(done) : createVertexProgramVariant(done);
}

// Only correct once the fragment stage is compiled, as the primitive ID is set from the fragment
// variant.
VsStateConfig Info::stateConfig(const ZQKDeserializedReply& reply) const {
    VsStateConfig config(reply);
    if (const FragmentProgramVariant* next = fragmentVariant()) {
        config.setPrimitiveId(next->readsPrimitiveId);
    }
    return config;
}

/// Learns the vertex function's varyings for the fragment function, which is compiled before the vertex function.
void Info::createVertexProgramAnalysis(const Completion& done) {
    const NYQRenderPipelineDescriptor& classic = *classicDescriptor();
    const auto key = std::make_shared<VertexProgramKey>();
    key->initCommon(classic);
    key->cs.flatVaryingAnalysis = true;

    StageRequest stage = stageRequest(kVertexStage, vertex, classic.vertexStage(), key);
    stage.purpose = StageRequest::Purpose::VertexAnalysis;
    stage.frameworkData = vertexData;
    // The state is made from the reply alone and not by stateConfig(), as no fragment variant
    // exists yet. The varyings are what the next step needs from this variant.
    stage.buildVariant = [this](const ZQKDeserializedReply& reply, const VariantOptions&) {
        auto variant = std::make_unique<VertexProgramVariant>(factory.device, reply, VsStateConfig(reply));
        variant->varyings = readVertexProgramVaryings(reply);
        return BuiltVariant{std::move(variant)};
    };
    // The result goes to `analysis_` and not to `vertex.compiled`, which is kept for the variant
    // that the pipeline will run.
    factory.resolveVariant(std::move(stage), request,
                           continuation(analysis_, &Info::createFragmentProgramVariant, done));
}

// Does for a mesh function what createVertexProgramAnalysis() does for a vertex function. The
// varyings come with the variant that is built from the reply.
void Info::createMeshProgramAnalysis(const Completion& done) {
    const auto key = std::make_shared<MeshProgramKey>();
    key->initCommon(descriptor());
    key->cs.runAnalysis = true;
    key->cs.common = withOptionSwitches(key->cs.common, request.options);
    key->non_reflection_pipeline_options = request.options & kGeometryNonReflectionOptions;

    StageRequest stage = stageRequest(kMeshStage, mesh, descriptor().meshStage(), key);
    stage.purpose = StageRequest::Purpose::MeshAnalysis;
    stage.buildVariant = [](const ZQKDeserializedReply& reply, const VariantOptions&) {
        return BuiltVariant{std::make_unique<MeshProgramVariant>(reply)};
    };
    factory.resolveVariant(std::move(stage), request,
                           continuation(analysis_, &Info::createFragmentProgramVariant, done));
}

void Info::createFragmentProgramVariant(const Completion& done) {
    const auto key = std::make_shared<FragmentProgramKey>(
        makeFragmentKey(factory, descriptor(), fragment.libraries, request.options));
    // The type of the analysis variant follows from which analysis ran, so this test must match
    // the choice in createVariants(). If no analysis ran, `vv` keeps its initial value.
    if (analysis_.variant) {
        key->vv = mesh.program ? analysis_.get<MeshProgramVariant>()->varyings
                               : analysis_.get<VertexProgramVariant>()->varyings;
    }

    StageRequest stage = stageRequest(kFragmentStage, fragment, descriptor().fragmentStage(), key);
    stage.allowsVIRNTInterfaces = !descriptor().openGLModeEnabled;
    // The request owns the key, and outlives this function object.
    stage.buildVariant = [this, key = key.get()](const ZQKDeserializedReply& reply, const VariantOptions& options) {
        auto variant = std::make_unique<FragmentProgramVariant>(factory.device, reply, *key, options);
        // The names bind by position, so they must follow the order of `usageWords`. Any value
        // other than 0 counts as use.
        const auto [sampleMask, depth, coverage] = variant->usageWords;
        const UsageWords usage = usageOf({{Usage::SampleMaskWrite, sampleMask != 0},
                                          {Usage::ShaderDepthWrite, depth != 0},
                                          {Usage::PostDepthCoverage, coverage != 0},
                                          {Usage::RenderImageWrite, variant->writesTextures()}});
        return factory.acceptVariant(kFragmentStage, std::move(variant), options.supportIndirectCommandBuffers, usage);
    };
    factory.resolveVariant(std::move(stage), request,
                           continuation(fragment.compiled, &Info::createGeometryStage, done));
}

// Needs the fragment result, if there is a fragment stage: its inputs and its use of the primitive
// ID are part of the vertex key.
void Info::createVertexProgramVariant(const Completion& done) {
    const NYQRenderPipelineDescriptor& classic = *classicDescriptor();
    const auto key = completeGeometryKey(
        UserProgramKeyFactory::CreateVertexProgramKey(classic, vertexData, inputsOf(fragmentVariant()),
                                                      readsPrimitiveId(fragmentVariant()), vertex.libraries, false),
        *this);
    // These switches belong to the key, so that a variant compiled under other settings is not
    // taken for this one.
    key->cs.positionInvariance = factory.device.options.has(DeviceOption::invariant);
    key->cs.enableFMAFold = factory.device.options.has(DeviceOption::enableFMAFold);
    key->cs.debugTraceBufferEnabled = request.has(NYQPipelineOption::kDebugTraceBuffer);

    StageRequest stage = stageRequest(kVertexStage, vertex, classic.vertexStage(), key);
    stage.frameworkData = vertexData;
    // The archiver ID travels along the chain from stage to stage; the move takes it out of the
    // fragment result.
    stage.archiverId = std::move(fragment.compiled.archiverId);
    // The compiler's reply decides what is built: if it holds a mesh program, the vertex function
    // is to run after tessellation as a mesh program.
    stage.buildVariant = [this](const ZQKDeserializedReply& reply, const VariantOptions& options) {
        return reply.linkerRoot().mesh() ? buildPostTessellationVariant(reply, options)
                                         : buildVertexVariant(reply, options);
    };
    // The tessellation step follows every vertex function, and ends the chain by itself if there
    // is nothing to add.
    factory.resolveVariant(std::move(stage), request,
                           continuation(vertex.compiled, &Info::createTessellationStages, done));
}

BuiltVariant Info::buildVertexVariant(const ZQKDeserializedReply& reply, const VariantOptions& options) const {
    auto variant = std::make_unique<VertexProgramVariant>(factory.device, reply, stateConfig(reply), options);
    // Concerns a post-tessellation function that came back as an ordinary vertex program. A null
    // refusal leaves the decision to the other checks in acceptVariant().
    const char* refusal = options.supportIndirectCommandBuffers && variant->tessellation.postTessellation == 1
                              ? "Post-tessellation vertex shader cannot be used with indirect command buffers"
                              : nullptr;
    const UsageWords usage = usageOf({{Usage::RenderImageWrite, variant->writesTextures()}});
    return factory.acceptVariant(kVertexStage, std::move(variant), options.supportIndirectCommandBuffers, usage,
                                 refusal);
}

// Builds and checks the program as a mesh variant, then wraps it in a vertex variant, which
// becomes its owner. createTessellationStages() later finds it there. If the mesh variant is
// refused, the failure is returned unchanged.
BuiltVariant Info::buildPostTessellationVariant(const ZQKDeserializedReply& reply,
                                                const VariantOptions& options) const {
    BuiltVariant built = buildMeshVariant(reply, options);
    if (built.variant) {
        // The cast is valid because buildMeshVariant() creates a MeshProgramVariant. Ownership
        // passes through release(), so exactly one pointer owns the variant at each moment.
        std::unique_ptr<MeshProgramVariant> asMesh(static_cast<MeshProgramVariant*>(built.variant.release()));
        built.variant = std::make_unique<VertexProgramVariant>(factory.device, reply, std::move(asMesh));
    }
    return built;
}

/// This GPU tessellates in an object program, and runs the vertex function after it as a mesh program.
void Info::createTessellationStages(const Completion& done) {
    constexpr int32_t kQuads = 1;
    // This reference stays valid after the move below, because the mesh slot then keeps the vertex
    // variant alive.
    const VertexProgramVariant& variant = *vertexVariant();
    if (!variant.tessellationMeshVariant) {
        return done(nullptr);
    }
    const bool tessellatesQuads = variant.tessellation.patchType == kQuads;
    // The vertex variant owns the mesh variant, so a pointer to the mesh variant must keep the vertex variant alive.
    mesh.compiled.variant = {std::move(vertex.compiled.variant), variant.tessellationMeshVariant.get()};
    // The vertex slot has given up its variant, so no vertex stage is left to load these
    // libraries.
    vertex.libraries.clear();
    // The driver's result is available at once, but still goes through continuation(), which
    // stores it or reports its error as for any other stage.
    continuation(object.compiled, nullptr, done)(
        DriverObjectPrograms::of(factory.device).createTessellationObjectProgramVariant(factory, tessellatesQuads));
}

// The key also records whether the application has an object function, and what the fragment stage
// reads, so the fragment stage must be compiled before.
void Info::createMeshProgramVariant(const Completion& done) {
    const auto key = completeGeometryKey(
        UserProgramKeyFactory::CreateMeshProgramKey(descriptor(), nullptr, mesh.libraries, !object.program,
                                                    inputsOf(fragmentVariant()), readsPrimitiveId(fragmentVariant())),
        *this);
    StageRequest stage = stageRequest(kMeshStage, mesh, descriptor().meshStage(), key);
    stage.archiverId = std::move(fragment.compiled.archiverId);
    // The options are taken by value, so that the label can be replaced by the pipeline's own
    // without changing the caller's copy.
    stage.buildVariant = [this](const ZQKDeserializedReply& reply, VariantOptions options) {
        options.label = descriptor().label;
        return buildMeshVariant(reply, options);
    };
    factory.resolveVariant(std::move(stage), request,
                           continuation(mesh.compiled, &Info::createUserOrPassthroughObjectProgramVariant, done));
}

// Used for mesh functions and, through buildPostTessellationVariant(), for vertex functions that
// run after tessellation.
BuiltVariant Info::buildMeshVariant(const ZQKDeserializedReply& reply, const VariantOptions& options) const {
    auto variant = std::make_unique<MeshProgramVariant>(factory.device, reply, stateConfig(reply), options);
    const UsageWords usage = threadgroupStageUsage(*variant);
    return factory.acceptVariant(kMeshStage, std::move(variant), options.supportIndirectCommandBuffers, usage);
}

// Runs after the mesh stage, because the mesh variant tells which inputs the object stage has to
// pass on, whether the application or the driver supplies it.
void Info::createUserOrPassthroughObjectProgramVariant(const Completion& done) {
    if (object.program) {
        return createObjectProgramVariant(done);
    }
    continuation(object.compiled, nullptr, done)(
        DriverObjectPrograms::of(factory.device).createObjectProgramPassThroughVariant(factory, *meshVariant()));
}

void Info::createObjectProgramVariant(const Completion& done) {
    // These are the same two needs that choose the driver's pass-through program, so an
    // application's object function meets them too.
    ObjectProgramKey key(nullptr, descriptor().objectLinkedFunctions, object.libraries,
                         meshVariant()->meshNeedsTGCounts, meshVariant()->meshNeedsOSGridPosition);
    key.initCommon(descriptor());

    StageRequest stage =
        stageRequest(kObjectStage, object, descriptor().objectStage(), completeGeometryKey(std::move(key), *this));
    stage.archiverId = std::move(mesh.compiled.archiverId);
    stage.buildVariant = [this](const ZQKDeserializedReply& reply, const VariantOptions& options) {
        auto variant = std::make_unique<ObjectProgramVariant>(factory.device, reply, options);
        const UsageWords usage = threadgroupStageUsage(*variant);
        return factory.acceptVariant(kObjectStage, std::move(variant), options.supportIndirectCommandBuffers, usage);
    };
    // The object stage is the last one, so a null next step reports success to `done`.
    factory.resolveVariant(std::move(stage), request, continuation(object.compiled, nullptr, done));
}

}  // namespace ZQV
