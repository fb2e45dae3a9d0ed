/*
 * Covers pipelines derived from finished ones: specialization settles render targets left open,
 * and additional binary functions extend a stage. A test makes a source, derives from it with
 * specialize or add, and compares the two through impl and builtinStateOf, whose table holds the
 * addresses of the linked framebuffer functions. Throughout, the source must stay as it was, a
 * failure must give back all it took, and a derived pipeline must not depend on its caller keeping
 * the source. The later tests check the resources reported to a residency set and derivation on
 * several threads.
 */
#include "hardware/isa/zqvs_move_instructions.h"
#include "platform/system/recorder.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "tests/programs/render_pipeline_fixture.h"
#include "tests/support/process.h"
#include "tests/support/state_load_decoder.h"

#include <nyxel/function_table.h>

#include <gmock/gmock.h>

#include <set>

namespace ZQV {
namespace {

using DylibBuiltinState::MainBuiltinPsoState;
using testing::ElementsAre;
using Added = NYQRenderPipelineFunctionsDescriptor;

// Writes four half-float components to target 0. The component field holds the number less one, so
// 3 stands for 4, as the v4f16 in the function name below shows.
constexpr char kWritesHalf4[] =
    "fragment_link: {fb_write_target_mask: 1, fb_write_float_mask: 1, fb_write_components: 3}";
// Brings together what gives a fragment stage extra state: two written targets, one of them read,
// ray tracing, and a varying.
constexpr char kWritesTwoTargetsAndTracesRays[] =
    "fragment_link: {fb_write_target_mask: 3, fb_read_target_mask: 1, needs_multisample_buffer: true}, "
    "buffers: [65], program: {traces_rays: true}, linker: {ray_traversal_depth: 24}, varyings: [{name: \"uv\"}]";

// Holds the descriptors to derive from and the ways to derive. Failures go to the fixture's error,
// so outcome() can be checked after each call.
class RenderPipelineDerivation : public RenderPipelineTest {
protected:
    // Keeps the descriptor's type, so it serves draw and mesh descriptors alike.
    template <class Descriptor>
    static Descriptor withOpenTarget(Descriptor descriptor) {
        // Replaces the whole attachment, so members not named here return to their defaults.
        descriptor.colorAttachments[0] = {.pixelFormat = NYQPixelFormatUnspecialized,
                                          .blendingState = NYQBlendingState::Unspecialized,
                                          .writeMask = NYQColorWriteMask::kUnspecialized};
        return descriptor;
    }

    // The usual counterpart to withOpenTarget: it gives target 0 a format and blending, and leaves
    // the mask at its default of all four channels.
    static NYQ4RenderPipelineDescriptor blendedTarget() {
        NYQ4RenderPipelineDescriptor descriptor;
        descriptor.colorAttachments[0] = {NYQPixelFormat::RGBA8, NYQBlendingState::Enabled};
        return descriptor;
    }

    /// Has everything that a derivation could lose.
    NYQRenderPipelineDescriptor elaborate() {
        // The fragment function reads just the second varying, so its place in the varying table
        // has to survive. Amplification, indirect use, ray tracing and an intersection function
        // each add state that must be carried over.
        NYQRenderPipelineDescriptor descriptor =
            indirect(render("varyings: [{name: \"pad\"}, {name: \"uv\"}], vertex: {amplified_varyings: {first_low: 4}}",
                            kWritesTwoTargetsAndTracesRays));
        // Only the mask is open here, which is enough to make the pipeline one that can be
        // specialized.
        descriptor.colorAttachments[0].writeMask = NYQColorWriteMask::kUnspecialized;
        descriptor.colorAttachments[1].pixelFormat = NYQPixelFormat::RGBA16F;
        descriptor.fragmentLinkedFunctions.functions = {
            function("hit", "type: Intersection, intersection: {user_payload_bytes: 20, user_payload_alignment: 4}")};
        descriptor.maxAccelerationStructureTraversalDepth = 8;
        return descriptor;
    }

    // The name and the fields become a function with compiled code, which every added function
    // must have. The result of the compile is not checked here; a failure would show in error.
    Ref<NYQFunction> visible(const std::string& name, const std::string& fields = {}) {
        Ref<NYQFunction> compiled = function(name, "type: Visible, " + fields);
        device->compileVisibleFunction(*compiled, {}, &error);
        return compiled;
    }

    State add(const State& source, const Added& functions) {
        return source->newRenderPipelineStateWithAdditionalBinaryFunctions(functions, &error);
    }
    // Takes any allocation and not just a render pipeline, so that a test can pass an object of
    // the wrong type. The caller keeps the source alive during the call.
    State specialize(NYQAllocation* source, const NYQ4PipelineDescriptor& descriptor = blendedTarget()) {
        return ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateBySpecializationWithDescriptor(descriptor, source,
                                                                                                &error);
    }

    static Added onlyFor(RenderStage stage, const Ref<NYQFunction>& function) {
        Added added;
        // The pointers are listed in the order in which RenderStage counts: vertex, fragment,
        // tile, object, mesh. They point into the local result and are used before it is returned.
        const PerRenderStage<std::vector<Ref<NYQFunction>>*> lists{
            {&added.vertexAdditionalBinaryFunctions, &added.fragmentAdditionalBinaryFunctions,
             &added.tileAdditionalBinaryFunctions, &added.objectAdditionalBinaryFunctions,
             &added.meshAdditionalBinaryFunctions}};
        lists[stage]->push_back(function);
        return added;
    }

    // Returns a copy, so a value taken early can be compared after later derivations. A stage
    // without a table gives a zeroed state, in which every address is 0.
    static MainBuiltinPsoState builtinStateOf(const RenderPipeline& pipeline) {
        const auto& got = pipeline.stage(RenderStage::Fragment).loader_runtime_state.got;
        return got ? *got->cpuAddress<MainBuiltinPsoState>() : MainBuiltinPsoState{};
    }
    static uint32_t useCount(const Ref<NYQFunction>& function) {
        return DynamicLibrary::of(*libraryOf(*function))->useCount();
    }

    // The tables of the two pipelines are compared by their first 64-bit word and not by address,
    // since a derived pipeline may have its own copy. A failed assertion leaves this helper, not
    // the calling test.
    static void expectSameRayTracing(const RenderPipeline& derived, const RenderPipeline& source) {
        EXPECT_EQ(derived.max_frg_ray_payload_size_align, source.max_frg_ray_payload_size_align);
        ASSERT_EQ(derived.scs_per_shader_config_table_mask, source.scs_per_shader_config_table_mask);
        for (const RenderStage which : kRenderStages) {
            const LinkedStage &stage = derived.stage(which), &before = source.stage(which);
            EXPECT_EQ(stage.intersection_pipeline_sets.size(), before.intersection_pipeline_sets.size());
            EXPECT_EQ(stage.intersectionSpill, before.intersectionSpill);
            if (before.scs_per_shader_config_table) {
                EXPECT_EQ(*stage.scs_per_shader_config_table.cpuAddress<uint64_t>(),
                          *before.scs_per_shader_config_table.cpuAddress<uint64_t>());
            }
        }
    }
};

TEST_F(RenderPipelineDerivation, SpecializationLinksTheTargetsFunction) {
    const State source = make(indirect(withOpenTarget(render("", kWritesHalf4))));
    const MainBuiltinPsoState before = builtinStateOf(impl(source));
    // Forgets the compiles of the source, so that the next count is that of the specialization
    // alone.
    probe.clearRequests();
    const State specialized = specialize(source.get());
    ASSERT_EQ(outcome(), "none");

    ASSERT_EQ(probe.requests().size(), 1u);
    EXPECT_THAT(probe.requests()[0].key, testing::IsSupersetOf({0x03611045u, 0x0001A01Fu}));
    const RenderPipeline& pipeline = impl(specialized);
    // Each target has two slots, read before write: target n reads through slot 2n and writes
    // through 2n + 1. Writing target 0 therefore uses slot 1, and its neighbours stay 0.
    const DynamicLibrary& library = *pipeline.specializableLinkerState->libraries[1];
    const GpuAddress address = library.linkInfo().addressForSymbol(
        "zqk.write_framebuffer.Unorm8.4.RGBA.vouchedNoLIBSpilling.blend(56692805).color_mask(15).v4f16.rtz(0)",
        library.codeAddress());
    EXPECT_NE(address, DynamicLoader::LinkInfo::kNoAddress);
    EXPECT_THAT(std::span(pipeline.specializableLinkerState->functionAddresses).first(3), ElementsAre(0, address, 0));
    // The same address must also be in the table that the program reads when it runs, and the
    // record for indirect execution must point to that new table.
    EXPECT_EQ(builtinStateOf(pipeline).functionAddresses[1], address);
    EXPECT_EQ(pipeline.executeIndirectRecord().got.fragment,
              pipeline.stage(RenderStage::Fragment).loader_runtime_state.gotAddress());
    EXPECT_EQ(pipeline.logical_output_mrt_mask, 0xFu);
    EXPECT_EQ(FragmentControlBits::kPasstype.get<PassType>(pipeline.isp_state.control), PassType::Translucent);

    // A second specialization gives another pipeline but finds the compiled library, so the count
    // stays at 1. The source keeps its own addresses and still offers an open format.
    EXPECT_NE(specialize(source.get()), specialized);
    EXPECT_EQ(probe.requests().size(), 1u);
    EXPECT_EQ(builtinStateOf(impl(source)).functionAddresses, before.functionAddresses);
    const auto again = source->newRenderPipelineDescriptorForSpecialization();
    EXPECT_EQ(dynamic_cast<NYQ4RenderPipelineDescriptor&>(*again).colorAttachments[0].pixelFormat,
              NYQPixelFormatUnspecialized);

    const State closed = make(render("", ""));
    // With nothing left open the source itself comes back. That is decided before the descriptor's
    // type is looked at, since a tile descriptor would be refused for an open draw pipeline.
    EXPECT_EQ(specialize(specialized.get(), NYQ4TileRenderPipelineDescriptor{}), specialized);
    EXPECT_EQ(specialize(closed.get()), closed);
}

TEST_F(RenderPipelineDerivation, SpecializationStartsFromTheSampleCountsOfTheSource) {
    const auto expectCounts = [&](auto descriptor) {
        // Both counts differ from each other, so one copied in place of the other would be
        // noticed.
        descriptor.rasterSampleCount = 4;
        descriptor.colorSampleCount = 2;
        const auto offered = make(withOpenTarget(descriptor))->newRenderPipelineDescriptorForSpecialization();
        // The common base of draw and mesh descriptors, so one check serves both. A descriptor of
        // another type would throw here.
        const auto& draw = dynamic_cast<NYQ4DrawPipelineDescriptor&>(*offered);
        EXPECT_EQ(std::pair(draw.rasterSampleCount, draw.colorSampleCount), std::pair(4u, 2u));
    };
    expectCounts(render("", kWritesHalf4));
    expectCounts(meshRender("", "", kWritesHalf4));
}

TEST_F(RenderPipelineDerivation, FramebufferFunctionsAreNamedForAllThatTheyDo) {
    constexpr char kTarget[] = "_framebuffer.Unorm8.4.RGBA.vouchedNoLIBSpilling";
    // Each case gives the fields, the slot and the full name. Masks have one bit for each target,
    // so 2 means target 1. Components and rounding modes have two: a read component field of 4 is
    // 1 for target 1, hence v2, and a rounding field of 8 is 2, hence rtz(2).
    const std::tuple<std::string, size_t, std::string> cases[] = {
        {"fb_read_target_mask: 2, fb_read_wide_mask: 2, fb_read_components: 4, fb_rtz_modes: 8, fb_discard_mask: 2", 2,
         std::string("zqk.read") + kTarget + ".color_mask(1).v2i32.rtz(2)"},
        {"fb_write_target_mask: 2, fb_write_second_type_mask: 2, fb_write_second_float_mask: 2, "
         "fb_write_second_components: 8, fb_discard_mask: 2, fb_undef_mask: 2, fb_gl_flag: 1, fb_fast_math_flag: 1",
         3,
         std::string("zqk.write") + kTarget +
             ".logic_op(12).color_mask(1).i16.v3f16.discard.undef.gl.fast_math.rtz(0)"},
        {"fb_write_target_mask: 4, fb_fixed_sample_count_flag: 1", 5,
         "zqk.write_framebuffer.Invalid.0.RGBA.vouchedNoLIBSpilling.logic_op(12).color_mask(15).i16.null.rtz(0)"
         ".fixed_sample_count(1)"},
    };
    for (const auto& [fields, slot, name] : cases) {
        NYQRenderPipelineDescriptor descriptor =
            withOpenTarget(render("", ("fragment_link: {" + fields + "}").c_str()));
        // Target 1 takes part with only its red channel, hence color_mask(1). Target 2 is never
        // given a format, so its function is named for an invalid one and the full mask of 15.
        descriptor.colorAttachments[1] = {.pixelFormat = NYQPixelFormat::RGBA8, .writeMask = NYQColorWriteMask::kRed};
        descriptor.isLogicOperationEnabled = true;
        descriptor.logicOperation = 3;
        const State state = make(descriptor);
        const SpecializableRenderPipelineLinkerState& linked = *impl(state).specializableLinkerState;
        ASSERT_TRUE(linked.libraries[slot]) << name;
        const DynamicLibrary& library = *linked.libraries[slot];
        // Checked apart from the comparison, because a name that is not found also gives
        // kNoAddress and two missing values would compare equal.
        EXPECT_NE(linked.functionAddresses[slot], DynamicLoader::LinkInfo::kNoAddress);
        EXPECT_EQ(library.linkInfo().addressForSymbol(name, library.codeAddress()), linked.functionAddresses[slot])
            << name;
    }
}

TEST_F(RenderPipelineDerivation, TargetsThatAreBoundLateLeaveThePassTypeToTheEncoder) {
    NYQRenderPipelineDescriptor descriptor =
        indirect(render("", "fragment: {pass_kind: 1}, fragment_link: {fb_write_target_mask: 1}"));
    // The mapping comes from elsewhere at encoding time, so the masks cannot be settled when the
    // pipeline is made.
    descriptor.colorAttachmentMappingState = NYQColorAttachmentMappingState::Inherited;
    descriptor.rasterSampleCount = 4;
    const State state = make(descriptor);
    EXPECT_TRUE(impl(state).must_derive_mrt_masks_late);
    EXPECT_EQ(impl(state).isp_state.control, 0x200u);
    EXPECT_EQ(impl(state).executeIndirectRecord().flags, 0xD5);
    EXPECT_EQ(impl(state).executeIndirectRecord().logical_output_mrt_mask, 0xFu);
}

TEST_F(RenderPipelineDerivation, IndexedTargetsHaveThePipelinesFormats) {
    NYQRenderPipelineDescriptor descriptor = withOpenTarget(render("", kWritesHalf4));
    // Two routes lead to indexed targets: this pipeline leaves format and mapping open and is
    // specialized, while the second is created as indexed with just the mask open. Both must end
    // with a write function for target 0.
    descriptor.colorAttachmentMappingState = NYQColorAttachmentMappingState::Unspecialized;
    NYQ4RenderPipelineDescriptor indexed = blendedTarget();
    indexed.colorAttachmentMappingState = NYQColorAttachmentMappingState::Indexed;
    const State open = make(descriptor);
    descriptor.colorAttachments[0] = indexed.colorAttachments[0];
    descriptor.colorAttachments[0].writeMask = NYQColorWriteMask::kUnspecialized;
    descriptor.colorAttachmentMappingState = NYQColorAttachmentMappingState::Indexed;
    const State masked = make(descriptor);

    const State closed = specialize(open.get(), indexed);
    EXPECT_NE(builtinStateOf(impl(closed)).functionAddresses[1], 0u);
    EXPECT_NE(builtinStateOf(impl(masked)).functionAddresses[1], 0u);
    // The specialized pipeline has nothing left open, so it is returned as it is.
    EXPECT_EQ(specialize(closed.get()), closed);
}

TEST_F(RenderPipelineDerivation, SpecializationSaysWhyItFails) {
    const State source = make(withOpenTarget(render("", kWritesHalf4)));
    // The compute pipeline is a temporary that lives to the end of the statement, long enough for
    // the raw pointer passed.
    EXPECT_FALSE(specialize(create(kernel()).get()));
    EXPECT_EQ(outcome(), "1 Provided pipeline was not of the correct type");
    EXPECT_FALSE(specialize(source.get(), NYQ4TileRenderPipelineDescriptor{}));
    EXPECT_EQ(outcome(), "1 Provided descriptor was of incorrect type");
    // 3 is no power of two. 260 is 256 + 4, so a count cut to eight bits would look like a valid
    // 4.
    for (const uint32_t samples : {3u, 260u}) {
        NYQ4RenderPipelineDescriptor descriptor;
        descriptor.rasterSampleCount = samples;
        EXPECT_FALSE(specialize(source.get(), descriptor));
        EXPECT_EQ(outcome(), "1 The device does not support the descriptor's sample count");
    }
    // Has the compiler answer with a library that calls a missing function, so the compile
    // succeeds and the link fails. The caller gets the general message and not the symbol's name.
    probe.replaceDescription("{name: \"f\", type: Visible, calls: [\"missing\"]}",
                             _ZQKStreamToken::StatelessPSODynamicLibrary);
    EXPECT_FALSE(specialize(source.get()));
    EXPECT_EQ(outcome(), "1 Specialization failed");
}

// Compares each kind of pipeline with a copy derived by adding no functions. Whatever a derivation
// forgets to carry over appears as a difference.
TEST_F(RenderPipelineDerivation, AddingNothingGivesTheSamePipeline) {
    NYQRenderPipelineDescriptor grouped = elaborate();
    grouped.explicitVisibilityGroupID = 77;
    // Positions count: the elaborate pipeline at index 5 and the grouped one at index 6 are picked
    // out by number below.
    const State sources[] = {
        make(indirect(render())),
        make(indirect(render("", "fragment: {pass_kind: 2}, fragment_pass: {depth_qualifier: 1}"))),
        make(render("tessellation: {post_tessellation: 2}, mesh: {}", "")),
        make(indirect(withOpenTarget(meshRender("", "", kWritesHalf4)))),
        make(tile()),
        make(elaborate()),
        make(grouped),
    };
    // Makes sure that the elaborate source really has a varying table and an offset to lose.
    // Otherwise the comparisons in the loop would prove little.
    ASSERT_TRUE(impl(sources[5]).program_varying_table);
    ASSERT_EQ(builtinStateOf(impl(sources[5])).drawBufferOffsets[1], 4);

    for (const State& state : sources) {
        SCOPED_TRACE(&state - sources);
        const State copy = add(state, {});
        ASSERT_EQ(outcome(), "none");
        const RenderPipeline &derived = impl(copy), &source = impl(state);
        // Names the objects by reference so that typeid looks at their dynamic type. The derived
        // object must be of the same class as its source.
        const NYQRenderPipelineState &copyObject = *copy, &stateObject = *state;
        EXPECT_EQ(typeid(copyObject), typeid(stateObject));
        EXPECT_EQ(derived.isp_state, source.isp_state);
        EXPECT_EQ(derived.cull_state, source.cull_state);
        EXPECT_EQ(derived.fragment_tile_spill_params, source.fragment_tile_spill_params);
        EXPECT_EQ(derived.requires_binary_linking_bindings, source.requires_binary_linking_bindings);
        EXPECT_EQ(derived.resource_info.size(), source.resource_info.size());
        EXPECT_EQ(builtinStateOf(derived).functionAddresses, builtinStateOf(source).functionAddresses);
        EXPECT_EQ(builtinStateOf(derived).drawBufferOffsets, builtinStateOf(source).drawBufferOffsets);
        expectSameRayTracing(derived, source);
        if (source.fragment_variant()) {
            // Compared by content, as each pipeline may keep its table in a place of its own.
            EXPECT_THAT(derived.varyingTable().buffer().bytes(),
                        testing::ElementsAreArray(source.varyingTable().buffer().bytes()));
        }
        if (source.supports_indirect_command_buffers) {
            // Stops at the member fragment; the rest of the record is not compared.
            EXPECT_EQ(std::memcmp(&derived.executeIndirectRecord(), &source.executeIndirectRecord(),
                                  offsetof(RenderExecuteIndirectRecord, fragment)),
                      0);
            EXPECT_EQ(copy->resourceIndex() != 0, !source.tile_variant());
            // Each pipeline that can be used indirectly has an index of its own, so a derived one
            // must not take over that of its source.
            EXPECT_NE(copy->resourceIndex(), state->resourceIndex());
        }
    }

    const State specialized = specialize(sources[6].get());
    expectSameRayTracing(impl(specialized), impl(sources[6]));
    // The group ID from the descriptor ends up in the pass mask, and specialization has to keep
    // it.
    EXPECT_EQ(impl(specialized).isp_state.passMask, 77u);
}

TEST_F(RenderPipelineDerivation, EachStageTakesFunctionsWithoutACompile) {
    const State classic = make(indirect(render("", ""))), meshes = make(meshRender()), tiles = make(tile());
    // Indexed by stage, like the handle methods below: the draw serves vertex and fragment, the
    // tile pipeline its own stage, and the mesh pipeline object and mesh.
    const PerRenderStage<State> sources{{classic, classic, tiles, meshes, meshes}};
    const auto deep = visible("deep", "program: {spill_bytes: 256}"), other = visible("other");
    using Object = NYQRenderPipelineState;
    const PerRenderStage<Ref<NYQFunctionHandle> (Object::*)(const NYQFunction*) const> handles{
        {&Object::vertexFunctionHandleWithFunction, &Object::fragmentFunctionHandleWithFunction,
         &Object::tileFunctionHandleWithFunction, &Object::objectFunctionHandleWithFunction,
         &Object::meshFunctionHandleWithFunction}};
    // Comes after all sources and added functions are compiled, so that the empty list at the end
    // shows that no derivation needed the compiler.
    probe.clearRequests();

    for (const RenderStage stage : kRenderStages) {
        SCOPED_TRACE(+toUnderlying(stage));
        // Adds twice, so the second derivation starts from a derived pipeline and must keep the
        // function that the first one added.
        const State derived = add(add(sources[stage], onlyFor(stage, deep)), onlyFor(stage, other));
        ASSERT_EQ(outcome(), "none");
        EXPECT_TRUE(derived->functionHandleWithFunction(deep.get(), bit(stage)));
        EXPECT_EQ((*derived.*handles[stage])(deep.get()), derived->functionHandleWithFunction(deep.get(), bit(stage)));
        EXPECT_TRUE(derived->functionHandleWithFunction(other.get(), bit(stage)));
        {
            const sys::Recorder log;
            // The source never learns of functions added to what is derived from it.
            EXPECT_FALSE(sources[stage]->functionHandleWithFunction(deep.get(), bit(stage)));
        }
        // The root is the pipeline that was made from a descriptor, not the one in between.
        EXPECT_EQ(&ZQVQ7TFamilyRenderPipeline::of(*derived).root(), sources[stage].get());
        EXPECT_EQ(impl(derived).variant(stage)->view().needs.spill_and_tls_bytes, 256u);
        if (stage == RenderStage::Fragment) {
            // The load shader counts in 32-bit words, so the 256 bytes that the added function
            // needs become 64.
            EXPECT_EQ(test::traceStateLoad(impl(derived).executeIndirectRecord().fragmentLoadShader).spillWords, 64u);
        }
    }
    // This form takes the vertex functions first and the fragment functions second, and each must
    // be found in its own stage alone.
    const State drawn = classic->newRenderPipelineStateWithAdditionalBinaryFunctions({&deep, 1}, {&other, 1}, &error);
    EXPECT_TRUE(drawn->vertexFunctionHandleWithFunction(deep.get()) &&
                drawn->fragmentFunctionHandleWithFunction(other.get()));
    EXPECT_FALSE(drawn->fragmentFunctionHandleWithFunction(deep.get()));
    EXPECT_TRUE(tiles->newTileRenderPipelineStateWithAdditionalBinaryFunctions({&deep, 1}, &error)
                    ->tileFunctionHandleWithFunction(deep.get()));
    EXPECT_TRUE(probe.requests().empty());
    // A stage that the pipeline does not have is passed over: the derivation succeeds and there is
    // still no fragment program.
    EXPECT_EQ(impl(add(make(render()), onlyFor(RenderStage::Fragment, deep))).fragment_variant(), nullptr);
}

TEST_F(RenderPipelineDerivation, AFailureLeavesNothingBehind) {
    auto deepCalls = indirect(render("", ""));
    // The depth matters for the nested function: 100000 bytes would fit once, but eight levels of
    // them need 800000.
    deepCalls.maxFragmentCallStackDepth = 8;
    const State classic = make(deepCalls), meshes = make(meshRender());
    const auto good = visible("good"), uncompiled = function("uncompiled", "type: Visible");
    const auto unresolved = visible("unresolved", "calls: [\"missing\"]");
    const auto huge = visible("huge", "program: {spill_bytes: 1000000}");
    const auto hugeWhenNested = function("nested", "type: Intersection, program: {spill_bytes: 100000}");
    device->compileVisibleFunction(*hugeWhenNested, {}, &error);
    const std::string withoutCode =
        "The binary function uncompiled has no compiled code: make it with kCompileToBinary";
    const std::tuple<State, Ref<NYQFunction>, std::string> cases[] = {
        {classic, uncompiled, "1 " + withoutCode},
        {classic, huge, "1 Failed to allocate a new pipeline"},
        {classic, hugeWhenNested, "1 Failed to allocate a new pipeline"},
        {meshes, uncompiled, "1 " + withoutCode},
        {meshes, unresolved, "1 Undefined symbols:\n  missing, referenced from: unresolved\n"},
    };
    // Counted after all sources and functions exist, so each failure can be held to the same
    // figure.
    const size_t blocks = core.heaps.liveBlockCount();
    for (const auto& [source, bad, message] : cases) {
        // The good function stands before the bad one and in another stage as well, so work has
        // been done for it by the time the bad one is met. Its use count and the blocks show that
        // this is undone.
        Added added = onlyFor(RenderStage::Fragment, good);
        added.vertexAdditionalBinaryFunctions = added.meshAdditionalBinaryFunctions = {good};
        added.fragmentAdditionalBinaryFunctions.push_back(bad);
        EXPECT_FALSE(add(source, added));
        EXPECT_EQ(outcome(), message);
        EXPECT_EQ(useCount(good), 0u);
        EXPECT_EQ(core.heaps.liveBlockCount(), blocks);
    }

    // Each form belongs to one kind of pipeline: a mesh pipeline refuses the one for vertex and
    // fragment functions, and a draw refuses the one for tiles. The last call also shows that the
    // error pointer may be null.
    EXPECT_FALSE(meshes->newRenderPipelineStateWithAdditionalBinaryFunctions({}, {}, &error));
    EXPECT_EQ(outcome(), "1 Failed to allocate a new pipeline");
    EXPECT_FALSE(classic->newTileRenderPipelineStateWithAdditionalBinaryFunctions({}, nullptr));
}

TEST_F(RenderPipelineDerivation, TheLastOfAChainOutlivesAllThatItCameFrom) {
    const size_t blocks = core.heaps.liveBlockCount();
    State last;
    {
        // Source, extended pipeline and added function all go out of scope here, so the
        // specialized pipeline must hold whatever it still needs from them.
        const State extended = add(make(elaborate()), onlyFor(RenderStage::Fragment, visible("extra")));
        last = specialize(extended.get());
    }
    // Stays alive while the blocks are counted at the end, so the list of binaries must not hold
    // on to device memory.
    NYQPipelineBinaries binaries = last->pipelineBinaries();
    EXPECT_EQ(binaries["fragment"].at(0).uniqueIdentifier, impl(last).fragment_variant()->unique_id);
    EXPECT_EQ(binaries["fragment-dynamic-libraries"].size(), 1u);
    EXPECT_EQ(binaries["fragment-intersection-functions"].size(), 1u);
    EXPECT_GT(core.heaps.liveBlockCount(), blocks);
    last = nullptr;
    // Memory may be given back by work still under way, so the count is taken once that has
    // finished.
    sys::waitUntilIdle();
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks);
}

TEST_F(RenderPipelineDerivation, ACloneHasItsOwnCodeAndSurvivesItsSource) {
    NYQRenderPipelineDescriptor descriptor = indirect(render("address_references: [\"helper\"]", ""));
    const auto helper = visible("helper", "constant_data: [0, 0], data_symbols: [{name: \"gain\"}]");
    // The constants start as two zeros and get 7 and 9 through the relocation. Finding 7 and 9 in
    // the clone shows that it was relocated too.
    helper->setRelocations({NYQConstantRelocation{"gain", makeData({7, 9})}});
    descriptor.vertexLinkedFunctions.binaryFunctions = {helper};
    descriptor.vertexLinkedFunctions.functions = {function("inner", "type: Visible")};
    State source = make(descriptor);
    Ref<NYQVisibleFunctionTable> table =
        source->newVisibleFunctionTableWithDescriptor({{.functionCount = 2}}, NYQRenderStageVertex);
    // Slot 0 gets a function with its own library and slot 1 one linked into the program. They are
    // stored differently, an address and an offset, and both are checked in the copied table.
    table->setFunction(source->vertexFunctionHandleWithFunction(helper.get()).get(), 0);
    table->setFunction(source->functionHandleWithName("inner", NYQRenderStageVertex).get(), 1);

    // A derivation clones the auxiliary pipelines.
    RenderPipeline holder;
    holder.sw_tessellation_pipelines[1] = std::make_unique<RenderPipeline>();
    holder.sw_tessellation_pipelines[1]->clone(core, impl(source));
    RenderPipeline derived;
    ASSERT_TRUE(derived.deriveWithFunctions(core, holder, {}, nullptr));

    const RenderPipeline& clone = *derived.sw_tessellation_pipelines[1];
    const LinkedStage &vertex = clone.stage(RenderStage::Vertex), &original = impl(source).stage(RenderStage::Vertex);
    // Reads the call target out of the machine code, at the place that the first external
    // relocation names.
    const auto callTarget = [](const LinkedStage& stage) {
        const LinkedProgramVariant& variant = *stage.stageVariant();
        return readImmediate(variant.code().data() + variant.link_info->externalRelocations.at(0).offset);
    };
    // The library moved by this distance, so the target in the cloned code must move by the same.
    // The immediate has 32 bits, hence the cast.
    const GpuAddress distance =
        vertex.dylib_resources.at(0)->codeAddress() - original.dylib_resources[0]->codeAddress();
    // If both libraries were at one address, the next check would hold even for code that was
    // never patched.
    EXPECT_NE(distance, 0u);
    EXPECT_EQ(callTarget(vertex) - callTarget(original), static_cast<uint32_t>(distance));
    EXPECT_NE(clone.vertex_variant()->program_address(), impl(source).vertex_variant()->program_address());
    EXPECT_EQ(clone.isp_state, impl(source).isp_state);
    const NYQResource& copied = *clone.clone_visible_function_table_heap->tables.at(0);
    // Functions start at the 32nd 64-bit word, 256 bytes into the table.
    constexpr size_t kFirstFunction = 32;
    const DynamicLibrary& library = *vertex.dylib_resources[0];
    EXPECT_THAT(std::span(library.moduleInfo().sections.constants.data, 2), ElementsAre(7, 9));
    EXPECT_THAT(std::span(static_cast<const uint64_t*>(copied.res().cpuAddress) + kFirstFunction, 2),
                ElementsAre(library.linkInfo().addressForSymbol("helper", library.codeAddress()),
                            clone.vertex_variant()->visible_functions.getVisibleFunctionOffset("inner")));

    // Drops all that the clone was made from, the first clone in the holder included. What follows
    // must work from the clone's own code and libraries.
    table = nullptr;
    source = nullptr;
    descriptor = {};
    holder.sw_tessellation_pipelines[1].reset();
    EXPECT_EQ(clone.pipelineBinaries()["vertex-dynamic-libraries"].size(), 1u);
    EXPECT_EQ(test::traceStateLoad(clone.executeIndirectRecord().fragmentLoadShader).shaderAddress,
              clone.fragment_variant()->program_address() + clone.fragment_variant()->esl_state.entryOffset());
}

/// The resources that a residency set should be told of, as a test lists them.
struct ExpectedResources : std::vector<const NYQResource*> {
    // Leaves out repeats within one program but not across programs. The start is kept as an index
    // because push_back may move the elements and make iterators invalid.
    void addSlots(const ProgramVariant& variant) {
        const size_t first = size();
        for (unsigned slot = 0; slot < ProgramVariantESLState::kResourceSlots; ++slot) {
            const NYQResource* resource = variant.esl_state.slotResource(slot);
            if (resource && std::find(begin() + std::ptrdiff_t(first), end(), resource) == end()) {
                push_back(resource);
            }
        }
    }
    void addLibrary(const DynamicLibrary& library) {
        library.enumResources([&](NYQResource& resource) { push_back(&resource); });
    }

    // Order and repeats both count, so this compares the whole sequence as it is reported.
    void expectOf(const RenderPipeline& pipeline) const {
        std::vector<const NYQResource*> reported;
        pipeline.enumResources([&](NYQResource& resource) { reported.push_back(&resource); });
        EXPECT_THAT(reported, testing::ElementsAreArray(data(), size()));
    }
};

/// Gives a program a chunk of its own, by which its place in a list shows.
const std::string kOwnChunk = "common_bytes: 65535";

TEST_F(RenderPipelineDerivation, ResourcesAreReportedStageByStageAndThenThoseOfIndirectExecution) {
    NYQRenderPipelineDescriptor descriptor = elaborate();
    descriptor.vertexFunction = stageFunction(
        "Vertex", (kOwnChunk + ", varyings: [{name: \"uv\"}], vertex: {amplified_varyings: {first_low: 4}}").c_str());
    descriptor.fragmentFunction =
        stageFunction("Fragment", (kOwnChunk + ", constant_samplers: [{}], " + kWritesTwoTargetsAndTracesRays).c_str());
    descriptor.vertexLinkedFunctions.binaryFunctions = {visible("helper", kOwnChunk)};
    const State state = make(descriptor);
    const RenderPipeline& pipeline = impl(state);
    const LinkedStage &vertex = pipeline.stage(RenderStage::Vertex), &fragment = pipeline.stage(RenderStage::Fragment);
    // The program and data block for indirect execution are expected in the same resource as the
    // vertex code, so it appears several times below.
    const NYQResource* const indirectCode = pipeline.vertex_variant()->code().resource();

    // The table is read through further down, so the test must stop if there is none.
    ASSERT_TRUE(fragment.loader_runtime_state.got);

    ExpectedResources expected;
    expected.push_back(pipeline.program_varying_table->resource());
    expected.addSlots(*pipeline.vertex_variant());
    expected.push_back(pipeline.vertex_variant()->esl_state.state_record_resource());
    expected.addLibrary(*vertex.dylib_resources.at(0));
    expected.push_back(indirectCode);  // The program of indirect execution.
    expected.addSlots(*pipeline.fragment_variant());
    expected.insert(expected.end(), 2, indirectCode);  // The data block, too.
    for (const DynamicLibrary::Use& library : pipeline.specializableLinkerState->libraries) {
        // Slots of targets that are not used hold no library.
        if (library) {
            expected.addLibrary(*library);
        }
    }
    for (const IntersectionPipeline& intersection : fragment.intersection_pipeline_sets.at(0)->pipelines()) {
        expected.addSlots(*intersection.variant);
    }
    expected.insert(expected.end(), {indirectCode, fragment.loader_runtime_state.got->resource(),
                                     fragment.scs_per_shader_config_table.resource()});
    expected.expectOf(pipeline);
}

TEST_F(RenderPipelineDerivation, TheFragmentStagesResourcesComeBeforeThoseOfTheMeshStages) {
    // Each program gets a chunk of its own. In a shared one the three would report the same
    // resource, and their order could not be told.
    const State state = make(meshRender(kOwnChunk.c_str(), kOwnChunk.c_str(), kOwnChunk.c_str()));
    const RenderPipeline& pipeline = impl(state);
    ExpectedResources expected;
    expected.addSlots(*pipeline.fragment_variant());
    expected.addSlots(*pipeline.object_variant());
    expected.addSlots(*pipeline.mesh_variant());
    expected.push_back(pipeline.mesh_variant()->esl_state.state_record_resource());
    expected.expectOf(pipeline);
    // Guards the comparison above: only distinct resources prove the order.
    EXPECT_EQ(std::set(expected.begin(), expected.end()).size(), 5u) << "code, state record and three of their own";
}

TEST_F(RenderPipelineDerivation, ThreadsDeriveFromOneSource) {
    const State source = make(elaborate());
    std::vector<Ref<NYQFunction>> functions;
    for (int i = 0; i < 8; ++i) {
        // The functions need 0, 16 and so on up to 112 bytes, so a size that leaked from one
        // thread's pipeline into another or into the source would be seen.
        functions.push_back(visible("f" + std::to_string(i), "program: {spill_bytes: " + std::to_string(16 * i) + "}"));
    }
    test::runOnThreads(8, [&](unsigned i) {
        const State derived =
            source->newRenderPipelineStateWithAdditionalBinaryFunctions({}, {&functions[i], 1}, nullptr);
        const State specialized = ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateBySpecializationWithDescriptor(
            blendedTarget(), derived.get(), nullptr);
        // The function was added before the specialization, so the handle also shows that
        // specializing keeps added functions.
        EXPECT_TRUE(specialized->fragmentFunctionHandleWithFunction(functions[i].get()));
    });
    // The derived pipelines grew by up to 112 bytes, while the shared source must still need none.
    EXPECT_EQ(impl(source).fragment_variant()->view().needs.spill_and_tls_bytes, 0u);
}

}  // namespace
}  // namespace ZQV
