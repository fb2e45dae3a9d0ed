/*
 * Makes pipelines from short stage descriptions and compares what they hold with expected values:
 * state words, spill figures, resource lists and the record for indirect commands, which is often
 * read by byte offset. The pipeline tests build a descriptor, get a pipeline from the fixture and
 * look at its implementation; some then change the descriptor and make another pipeline to show
 * what one setting alters. The last tests need no pipeline. They feed descriptors to a
 * SpecializableRenderPipelineState, where a value that one descriptor leaves open can be filled by
 * the next or by a default, and read the attachments back.
 */
#include "hardware/isa/zqvs_flow_instructions.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "tests/programs/render_pipeline_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"
#include "tests/support/record_words.h"
#include "tests/support/signpost_switch.h"
#include "tests/support/state_load_decoder.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Key;

using test::wordsOf;

class RenderPipelineWords : public RenderPipelineTest {
protected:
    // The cast comes before the addition, so offsets count bytes and not whole records.
    static const uint8_t* recordAt(const RenderPipeline& pipeline, size_t offset) {
        return reinterpret_cast<const uint8_t*>(&pipeline.executeIndirectRecord()) + offset;
    }
    // Reads through loadUnaligned, so the offset need not suit the alignment of a 32-bit word.
    static uint32_t recordWord(const State& state, size_t offset) {
        return loadUnaligned<uint32_t>(recordAt(impl(state), offset));
    }
    // Decodes the branch at the offset and compares its target with the indirect program address
    // of the stage. The stage must exist, since its variant is dereferenced. The tests use offsets
    // 0, 10, 20 and 30, one slot of 10 bytes for each stage.
    static void expectBranch(const State& state, size_t offset, RenderStage stage) {
        const GpuAddress program = impl(state).variant(stage)->esl_state.indirectProgramAddress();
        // Without this check, a branch to address zero would match a program that was never given
        // an address.
        EXPECT_NE(program, 0u);
        EXPECT_EQ(ZQVUvraInstruction_B_0::decode(recordAt(impl(state), offset), 10).value().target, program);
    }
    // A set drops duplicates, so the result shows whether a resource is reported but not how
    // often.
    static std::set<const NYQResource*> resourcesOf(const State& state) {
        std::set<const NYQResource*> resources;
        impl(state).enumResources([&](NYQResource& resource) { resources.insert(&resource); });
        return resources;
    }
};

TEST_F(RenderPipelineWords, WithoutAFragmentStageNothingIsTagged) {
    NYQRenderPipelineDescriptor descriptor = render();
    const State state = make(descriptor);
    EXPECT_THAT(wordsOf(impl(state).isp_state), ElementsAre(0x02000048, 0x00200200, 0x07E00000, 0x07E00000, 0));
    EXPECT_THAT(wordsOf(impl(state).cull_state), ElementsAre(0x00410000, 0, 0x80));
    // The state made above is unaffected; only the pipeline made on the next line sees this
    // change.
    descriptor.isRasterizationEnabled = false;
    EXPECT_EQ(impl(make(descriptor)).cull_state.control, 0x00020080u);

    // The driver's own pipeline has the same cull control word as the one made above with
    // rasterization off, and its vertex stage still lists resources.
    const RenderPipeline& patch = *core.slots.get<DriverRenderObjects>().rateMapPatchPipeline;
    EXPECT_EQ(patch.cull_state.control, 0x00020080u);
    EXPECT_NE(patch.resourceMask(RenderStage::Vertex), 0u);
}

/// Not a fixture: a process reads the device's options once.
struct DepthQualifiers : RenderPipelineTest {
    // Makes one pipeline for each qualifier and returns the depth bits of its front face, in the
    // order 1, 2, 3. The back face must hold the same word, so one face is enough.
    std::vector<uint32_t> ofFaces() {
        std::vector<uint32_t> found;
        for (const std::string qualifier : {"1", "2", "3"}) {
            const std::string fields = "fragment: {pass_kind: 2}, fragment_pass: {depth_qualifier: " + qualifier + "}";
            // The record is copied because the pipeline is a temporary that is released at the end
            // of this statement.
            const ISPFragmentRecord isp = impl(make(render("", fields.c_str()))).isp_state;
            EXPECT_EQ(isp.frontFace, isp.backFace);
            found.push_back(ISPFaceWord::FsDepthDirQual.get(isp.frontFace));
        }
        return found;
    }
    // The base class declares this as pure virtual, and the struct is created directly and not by
    // the test runner, so an empty body is needed.
    void TestBody() override {}
};

// With the switch set, qualifiers 1 and 2 both come out as 0 and only 3 keeps its value. Without
// it, each qualifier comes back as given.
TEST(RenderPipelineDepth, TheDeviceCanSwitchConservativeDepthOff) {
    test::runInChildProcess([] {
        // The variable has to be set before DepthQualifiers is constructed. It is set in the
        // child, so the parent process can still show the default below.
        const test::ScopedEnvironment off("ZQV_DISABLE_CONSERVATIVE_DEPTH", "1");
        EXPECT_THAT(DepthQualifiers().ofFaces(), ElementsAre(0, 0, 3));
    });
    EXPECT_THAT(DepthQualifiers().ofFaces(), ElementsAre(1, 2, 3));
}

// Each case is made twice, first without a group and then with one. The group identifier must
// reach both the pipeline's own state and the copy in the indirect record.
TEST_F(RenderPipelineWords, AVisibilityGroupReplacesThePassMaskInTheRecordToo) {
    const std::pair<Fields, uint32_t> cases[] = {
        {"fragment_pass: {shared_components: 1, pass_components: 15}", 0x00000200},
        {"fragment: {pass_kind: 1}", 0x44000200},
    };
    for (const auto& [fragment, control] : cases) {
        NYQRenderPipelineDescriptor descriptor = indirect(render("", fragment));
        // The shift leaves the top three bits of the control word. They start out nonzero in both
        // cases, so the exact words expected below show what the group changes: the first case
        // loses these bits, and the second ends with 2 in them.
        EXPECT_NE(impl(make(descriptor)).isp_state.control >> 29, 0u);
        // Bit 17 of this value does not survive: 0x31234 is expected back as 0x11234, with bit 16
        // and the lower bits intact.
        descriptor.explicitVisibilityGroupID = 0x31234;
        const State state = make(descriptor);
        EXPECT_EQ(impl(state).isp_state.control, control);
        EXPECT_EQ(impl(state).isp_state.passMask, 0x11234u);
        EXPECT_EQ(recordWord(state, 108), 0x11234u);
    }
}

// Checks the record of a pipeline with only a vertex stage, then adds a fragment stage to the same
// descriptor and checks the words that come with it.
TEST_F(RenderPipelineWords, RecordOfAVertexPipeline) {
    NYQRenderPipelineDescriptor descriptor = indirect(render("varyings: [{name: \"uv\", components: 2}]"));
    const State state = make(descriptor);
    // Words that depend on the compiled program are compared with the variant's own, so the test
    // does not fix addresses that may differ between runs.
    const VertexShaderWords& words = impl(state).vertex_variant()->shaderWords(true);
    // The variant adds the bits for its two pairs of varying words.
    EXPECT_EQ(recordWord(state, 68), 0x0A4B0048u | 0x10040000u);
    EXPECT_EQ(recordWord(state, 72), 0x10200200u);
    EXPECT_EQ(recordWord(state, 92), 2u);
    EXPECT_EQ(recordWord(state, 104), 0x80u);
    EXPECT_EQ(recordWord(state, 128), 0x00200200u);
    EXPECT_EQ(recordWord(state, 144), 0x4000000Eu);
    EXPECT_EQ(recordWord(state, 152), words.program.countAndAddressHigh | 4);
    EXPECT_EQ(recordWord(state, 160), words.outputSizes);
    EXPECT_EQ(recordWord(state, 256), 0u);
    EXPECT_EQ(recordWord(state, 268), 0x01u);
    expectBranch(state, 0, RenderStage::Vertex);

    EXPECT_TRUE(testBit(state->uniqueIdentifier(), 36));
    // The table entry at the pipeline's resource index has to hold the same identifier that the
    // pipeline reports.
    EXPECT_EQ(core.pipelineTable.read<uint64_t>(state->resourceIndex()), state->uniqueIdentifier());
    // The pipeline accounts for 460 bytes on top of what its vertex variant allocates.
    EXPECT_EQ(state->allocatedSize(), impl(state).vertex_variant()->allocatedBytes() + 20 + 440);

    // The fragment stage reads the same varying, "uv" with two components, that the vertex stage
    // writes.
    descriptor.fragmentFunction = stageFunction("Fragment", "varyings: [{name: \"uv\", components: 2}]");
    const State shaded = make(descriptor);
    const FragmentProgramVariant& fragment = *impl(shaded).fragment_variant();
    const GpuAddress varyings = impl(shaded).varyingTable().blockAddress(0);
    // The flags were 0x01 for the vertex stage alone, so the fragment stage adds 0x04.
    EXPECT_EQ(recordWord(shaded, 268), 0x05u);
    EXPECT_EQ(recordWord(shaded, 88) & 0x10000, 0x10000u);
    // The address is split over two words: the low 16 bits of the word at 224 are its bits 32 to
    // 47, and the word at 228 is its lower half. The value is widened before the shift, as a
    // 32-bit value can't be shifted by 32.
    EXPECT_EQ(uint64_t{recordWord(shaded, 224) & 0xFFFF} << 32 | recordWord(shaded, 228), varyings);
    // Follows the state load that starts at offset 40 and expects it to name the fragment
    // program's entry, which is the program address plus the entry offset and not the start of the
    // program.
    EXPECT_EQ(test::traceStateLoad({recordAt(impl(shaded), 40), 28}).shaderAddress,
              fragment.program_address() + fragment.esl_state.entryOffset());
    expectBranch(shaded, 30, RenderStage::Fragment);
}

TEST_F(RenderPipelineWords, RecordOfAMeshPipeline) {
    // By topology: the flags, the two primitive codes, and the object type of the faces.
    const std::tuple<Fields, uint32_t, uint32_t> cases[] = {{"mesh: {topology: 0}", 0x04000D, 4},
                                                            {"mesh: {topology: 1}", 0x01010D, 1},
                                                            {"mesh: {topology: 2}", 0x00060D, 0}};
    // All three cases share the low byte 0x0D, which is the 0x05 of a vertex and fragment pipeline
    // with 0x08 added. The two bytes above it change with the topology: for topology 0 they are
    // 0x00 and then 0x04.
    for (const auto& [mesh, bytes, objectType] : cases) {
        NYQMeshRenderPipelineDescriptor descriptor = indirect(meshRender("threadgroup: {memory_words: 15}", mesh));
        descriptor.payloadMemoryLength = 1025;
        const State state = make(descriptor);
        EXPECT_EQ(recordWord(state, 268), bytes);
        // The object type sits in the top four bits, so the shift by 28 leaves nothing else.
        EXPECT_EQ(recordWord(state, 76) >> 28, objectType);
        EXPECT_EQ(recordWord(state, 168), 0x40000D0Cu);
        EXPECT_EQ(recordWord(state, 176) & 0x30, 0x10u);
        EXPECT_EQ(recordWord(state, 200) & 0x7F, 2u);
        EXPECT_EQ(recordWord(state, 388), 64u);
        expectBranch(state, 10, RenderStage::Object);
        expectBranch(state, 20, RenderStage::Mesh);
    }
    // A null first argument leaves out the object function. The top byte of the word at 268 then
    // becomes 1, where the cases above have 0.
    const State passThrough = make(indirect(meshRender(nullptr)));
    EXPECT_EQ(recordWord(passThrough, 268) >> 24, 1u);
    // These needs are kept for the core and not for one pipeline, so the indirect mesh pipelines
    // made above must have raised them above zero.
    EXPECT_GT(
        IndirectPipelineNeeds::of(core).with([](auto& all) { return all.objectAndMesh.config.idealPagesRequired; }), 0);
}

TEST_F(RenderPipelineWords, RecordOfATessellatingVertexProgram) {
    // A tessellating vertex program has no stage of its own in the flags: the word at 268 is 0x03,
    // the 0x01 of a plain vertex pipeline with 0x02 added.
    NYQRenderPipelineDescriptor descriptor = indirect(render("tessellation: {post_tessellation: 2}"));
    descriptor.tessellationPartitionMode = 2;
    descriptor.tessellationOutputWindingOrder = 1;
    descriptor.maxTessellationFactor = 64;
    descriptor.tessellationFactorStepFunction = 1;
    const State state = make(descriptor);
    // The array needs its outer parentheses, because the macro would otherwise split its arguments
    // at the commas inside the braces.
    EXPECT_THAT((std::array{recordWord(state, 248), recordWord(state, 256), recordWord(state, 260),
                            recordWord(state, 264), recordWord(state, 268)}),
                ElementsAre(2, 0x40000090, 0xBF220000, 0x3C00, 0x03));
}

TEST_F(RenderPipelineWords, SpillFiguresFollowTheCallDepth) {
    // Both stages use the same text, so what differs between their figures does not come from the
    // program's sizes.
    constexpr char kProgram[] =
        "program: {base_spill_bytes: 64, spill_bytes: 320, base_ipr_bytes: 16, ipr_bytes: 48}, "
        "fragment: {coefficient_registers: 1}";
    // The call depths are left at their defaults here, which gives the figure that the deeper
    // pipeline is compared with.
    NYQRenderPipelineDescriptor descriptor = indirect(render(kProgram, kProgram));
    const int shallow = impl(make(descriptor)).vertex_spill_params.config.idealPagesRequired;
    // Only the call depth changes between the two pipelines, so a larger page count must come from
    // it.
    descriptor.maxVertexCallStackDepth = descriptor.maxFragmentCallStackDepth = 4;
    EXPECT_GT(impl(make(descriptor)).vertex_spill_params.config.idealPagesRequired, shallow);
    EXPECT_THAT(wordsOf(impl(make(descriptor)).fragment_tile_spill_params), ElementsAre(1537, 17, 2, 6));
    // The figures kept for the core must match those of the deeper pipeline, word for word. A
    // pipeline that raised only its own figures would fail here.
    EXPECT_THAT(wordsOf(IndirectPipelineNeeds::of(core).with([](auto& all) { return all.fragmentPrograms; })),
                ElementsAre(1537, 17, 2, 6));

    // A tile pipeline keeps its figures in the same member as a fragment stage, but the same
    // program text gives other words there. This one is not made for indirect commands.
    NYQTileRenderPipelineDescriptor tiles = tile(kProgram);
    tiles.maxCallStackDepth = 4;
    EXPECT_THAT(wordsOf(impl(make(tiles)).fragment_tile_spill_params), ElementsAre(1468, 508, 28, 0));
}

// Between them the two pipelines cover all four stages, with the fragment stage in both. Every
// table address in the record must match the table that the linked stage holds.
TEST_F(RenderPipelineWords, IndirectCommandsFindTheTablesOfEveryStage) {
    // The library has a constructor, which gives each stage that preloads it something to list in
    // its table of global constructors.
    const auto source = device->newLibraryWithSource(
        R"({install_name: "l", functions: [{name: "start", type: Visible, is_constructor: true}]})", &error);
    const std::vector libraries{device->newDynamicLibrary(*source, &error)};
    // The same text serves every stage. It defines the symbol "t" and refers to it, so that the
    // offset table has an entry to resolve.
    constexpr char kLinked[] = R"(buffers: [65], constant_data: [1], data_symbols: [{name: "t"}],
        table_references: ["t"])";
    NYQRenderPipelineDescriptor drawn = indirect(render(kLinked, kLinked));
    NYQMeshRenderPipelineDescriptor meshes = indirect(meshRender(kLinked, kLinked, kLinked));
    drawn.vertexPreloadedLibraries = drawn.fragmentPreloadedLibraries = libraries;
    meshes.objectPreloadedLibraries = meshes.meshPreloadedLibraries = meshes.fragmentPreloadedLibraries = libraries;
    // The braced list holds both pipelines until the loop ends, so the references taken from them
    // in the body stay valid.
    for (const State& state : {make(drawn), make(meshes)}) {
        const RenderExecuteIndirectRecord& record = impl(state).executeIndirectRecord();
        const auto& [got, constructors] = std::tie(record.got, record.global_constructors);
        const std::tuple<RenderStage, GpuAddress, GpuAddress, GpuAddress> stages[] = {
            {RenderStage::Vertex, got.vertex, constructors.vertex, record.vertexScsTable},
            {RenderStage::Fragment, got.fragment, constructors.fragment, record.fragmentScsTable},
            {RenderStage::Object, got.object, constructors.object, record.objectScsTable},
            {RenderStage::Mesh, got.mesh, constructors.mesh, record.meshScsTable}};
        for (const auto& [which, offsets, starts, rays] : stages) {
            const LinkedStage& stage = impl(state).stage(which);
            const DynamicLoader::RuntimeState& linked = stage.loader_runtime_state;
            // A stage that exists needs all three addresses. For one that does not, such as the
            // mesh stage of the drawn pipeline, this only says that they are not all set, and the
            // three checks below settle each address.
            EXPECT_EQ(offsets != 0 && starts != 0 && rays != 0, impl(state).variant(which) != nullptr);
            EXPECT_EQ(offsets, linked.got ? linked.got->gpuAddress() : 0);
            EXPECT_EQ(starts, linked.global_constructors ? linked.global_constructors->gpuAddress() : 0);
            EXPECT_EQ(rays, stage.scs_per_shader_config_table.gpuAddress());
        }
    }
}

// One stage traces rays in each turn while the other is present but does not. This shows that the
// tables, payload limits and binaries go to the tracing stage and not to its neighbour.
TEST_F(RenderPipelineWords, AStageThatTracesRaysGetsItsTables) {
    constexpr char kTraces[] = "buffers: [65], program: {traces_rays: true}, linker: {ray_traversal_depth: 40}";
    const auto ofType = [](const char* type) { return testing::Field(&NYQMappedBinaries::value_type::type, type); };
    for (const RenderStage which : {RenderStage::Vertex, RenderStage::Fragment}) {
        const bool isVertex = which == RenderStage::Vertex;
        SCOPED_TRACE(isVertex);
        NYQRenderPipelineDescriptor descriptor = indirect(isVertex ? render(kTraces, "") : render("", kTraces));
        // This limit of 20 differs from the linker's depth of 40, and neither is the depth that is
        // stored: both checks below expect 24.
        descriptor.maxAccelerationStructureTraversalDepth = 20;
        (isVertex ? descriptor.vertexLinkedFunctions : descriptor.fragmentLinkedFunctions).functions = {
            function("hit", "type: Intersection, intersection: {user_payload_bytes: 20, user_payload_alignment: 4}")};
        const State state = make(descriptor);
        const RenderPipeline& pipeline = impl(state);
        const LinkedStage& stage = pipeline.stage(which);

        // Equality with a single bit also shows that the other stage is not marked.
        EXPECT_EQ(pipeline.scs_per_shader_config_table_mask, bit(which));
        EXPECT_EQ(isVertex ? pipeline.executeIndirectRecord().vertexScsTable
                           : pipeline.executeIndirectRecord().fragmentScsTable,
                  stage.scs_per_shader_config_table.gpuAddress());
        // Reads the table from the processor's side to see what the shader will be told. The
        // payload size of 20 is the one that the linked "hit" function declares.
        const auto& told = *stage.scs_per_shader_config_table.cpuAddress<ScsLayoutGen1>();
        EXPECT_EQ(told.per_ray_user_payload_size, 20);
        EXPECT_EQ(told.traversal_depth, 24);
        // Vertex rays count towards the geometry limits and fragment rays towards the fragment
        // limits. The side that does not trace must report no payloads at all.
        const auto &geometry = pipeline.max_gtp_ray_payload_size_align,
                   &fragment = pipeline.max_frg_ray_payload_size_align;
        EXPECT_EQ((isVertex ? geometry : fragment).scs_layout.traversal_depth, 24);
        EXPECT_FALSE((isVertex ? fragment : geometry).hasPayloads());
        EXPECT_TRUE(stage.intersectionSpill);
        // The record carries only the table's address, so the table must also be among the
        // resources that the pipeline reports.
        EXPECT_TRUE(resourcesOf(state).contains(stage.scs_per_shader_config_table.resource()));

        NYQMappedBinaries tables;
        pipeline.appendProgramAddressTables(tables);
        // The order matters: the fragment stage comes before the vertex stage, and the
        // intersection functions directly follow the stage that uses them. With a tracing vertex
        // stage this gives fragment, vertex, user-intersection.
        EXPECT_THAT(tables, ElementsAre(ofType("fragment"), ofType(isVertex ? "vertex" : "user-intersection"),
                                        ofType(isVertex ? "user-intersection" : "vertex")));
        EXPECT_EQ(state->pipelineBinaries().count(isVertex ? "vertex-intersection-functions"
                                                           : "fragment-intersection-functions"),
                  1u);
    }
}

// Compares what each program needs with what the pipeline lists for its stage, by resource
// identifier, and then checks that the shared list has no repeated entries.
TEST_F(RenderPipelineWords, EachAllocationIsListedOnceAndEveryBlockIsResident) {
    const State state = make(indirect(render("", "varyings: [{name: \"uv\"}]")));
    const RenderPipeline& pipeline = impl(state);
    const std::set<const NYQResource*> resident = resourcesOf(state);
    std::set<uint32_t> all;
    for (const RenderStage stage : {RenderStage::Vertex, RenderStage::Fragment}) {
        std::set<uint32_t> needed, listed;
        const ProgramVariantESLState& program = pipeline.variant(stage)->esl_state;
        program.forEachResource([&](const NYQResource* resource) { needed.insert(resource->res().info.resourceID); });
        // Each set bit of the mask is an index into the pipeline's resource_info, which both
        // stages share.
        for (const unsigned index : SetBits(pipeline.resourceMask(stage))) {
            listed.insert(pipeline.resource_info[index].resourceID);
        }
        EXPECT_EQ(listed, needed);
        // The merge moves entries out of the needed set, so it has to follow the comparison above.
        all.merge(needed);

        const auto expectResident = [&](const NYQResource* resource) { EXPECT_TRUE(resident.contains(resource)); };
        // Direct and indirect resources must both be resident, although only the direct ones are
        // compared with the list.
        program.forEachResource(expectResident);
        program.forEachIndirectResource(expectResident);
    }
    // A resource that both stages use counts once. If the stages need {1, 2} and {2, 3}, the list
    // must have three entries, and a repeated one would make it four.
    EXPECT_EQ(pipeline.resource_info.size(), all.size());
}

TEST_F(RenderPipelineWords, OnlyAnIndexThatTheDeviceChoseIsGivenBack) {
    NYQRenderPipelineDescriptor descriptor = indirect(render());
    // The pipeline is a temporary, so its index is free again at the end of this statement. The
    // next pipeline can then get the same index, which would fail if this one were held in a
    // variable.
    const uint64_t chosen = make(descriptor)->resourceIndex();
    EXPECT_NE(chosen, 0u);
    EXPECT_EQ(make(descriptor)->resourceIndex(), chosen);

    descriptor.resourceIndex = 9;
    // An index set in the descriptor is used as it stands, in place of one that the device picks.
    const State assigned = make(descriptor);
    EXPECT_EQ(assigned->resourceIndex(), 9u);
    // A pipeline without indirect support takes no index and reports 0, which is why the chosen
    // index above must differ from 0.
    EXPECT_EQ(make(render())->resourceIndex(), 0u);
}

TEST_F(RenderPipelineWords, Queries) {
    NYQRenderPipelineDescriptor descriptor = render("", "arch: {fragment: {imageblock_sample_bytes: 16}}");
    descriptor.rasterSampleCount = 4;
    descriptor.vertexLinkedFunctions.functions = {function("shade", "type: Visible")};
    const State state = make(descriptor);
    // The third dimension has no effect: 4 x 4 pixels x 4 samples x 16 bytes is 1024, whatever the
    // 9 says.
    EXPECT_EQ(state->imageblockMemoryLengthForDimensions({4, 4, 9}), 1024u);
    // This pipeline has neither an object nor a mesh stage, yet both widths are still answered
    // with 32.
    EXPECT_EQ(std::pair(state->objectThreadExecutionWidth(), state->meshThreadExecutionWidth()), std::pair(32u, 32u));
    EXPECT_EQ(create(kernel())->threadExecutionWidth(), 32u);
    // The function was linked to the vertex stage only, so the same name finds nothing in the
    // fragment and tile stages.
    EXPECT_EQ(state->functionHandleWithName("shade", NYQRenderStageVertex)->name(), "shade");
    EXPECT_FALSE(state->functionHandleWithName("shade", NYQRenderStageFragment));
    EXPECT_FALSE(state->functionHandleWithName("shade", NYQRenderStageTile));
    const sys::Recorder log;
    // The value 3 has two bits set and 0 has none, so neither picks out a single stage. Each must
    // give a null handle.
    for (const NYQRenderStages stage : {0, 3, 32}) {
        EXPECT_FALSE(state->functionHandleWithName("shade", stage)) << stage;
    }
    for (const NYQRenderStages stage : {3, 32}) {
        EXPECT_FALSE(state->newVisibleFunctionTableWithDescriptor({{1}}, stage)) << stage;
        EXPECT_FALSE(state->newIntersectionFunctionTableWithDescriptor({{1}}, stage)) << stage;
    }

    const State tiles = make(tile("arch: {tile: {imageblock_sample_bytes: 8, max_threads_per_threadgroup: 256}}"));
    EXPECT_EQ(tiles->imageblockSampleLength(), 8u);
    NYQTileRenderPipelineDescriptor sampled = tile("arch: {tile: {imageblock_sample_bytes: 16}}");
    sampled.rasterSampleCount = 4;
    // The same rule holds for tiles: 32 x 32 pixels x 4 samples x 16 bytes is 65536.
    EXPECT_EQ(make(sampled)->imageblockMemoryLengthForDimensions({32, 32, 1}), 65536u);
    EXPECT_EQ(tiles->maxTotalThreadsPerThreadgroup(), 256u);
    EXPECT_EQ(tiles->getVertexShaderTelemetryID(), 0u);
    // A tile stage shares its resource mask with the fragment stage, so asking for either gives
    // the same bits.
    EXPECT_EQ(impl(tiles).resourceMask(RenderStage::Tile), impl(tiles).resourceMask(RenderStage::Fragment));
}

TEST_F(RenderPipelineWords, ALabelIsAnnouncedWithTheStagesThatExist) {
    // The recorder has to exist before the first pipeline is made, or it could not show that a
    // pipeline without a label announces nothing.
    const SignpostRecorder signposts;
    NYQRenderPipelineDescriptor descriptor = render();
    make(descriptor);
    descriptor.label = "shadows";
    const State state = make(descriptor);
    // Two pipelines were made but only one has a label, so one signpost is expected. The check is
    // fatal because the next line reads the first element.
    ASSERT_EQ(signposts.signposts("RenderPipelineLabel").size(), 1u);
    const std::string message = signposts.signposts("RenderPipelineLabel")[0].message;
    EXPECT_THAT(message, testing::StartsWith("Label=shadows \t\t\t\t\t\t\t\t  VertexID=" +
                                             std::to_string(impl(state).vertex_variant()->function_id)));
    // A missing stage is written as the largest 32-bit number, 4294967295, and not left out of the
    // message.
    EXPECT_THAT(message, HasSubstr("FragmentID=4294967295 "));
    EXPECT_THAT(message, testing::EndsWith("MeshRequestHash= \t\t\t\t\t\t\t\t  ObjectRequestHash= "));
    EXPECT_THAT(state->pipelineBinaries(), ElementsAre(Key("vertex"), Key("vertex-dynamic-libraries")));
}

// Colour state that is left open.

using Attachment = NYQRenderPipelineColorAttachmentDescriptor;

// Turns an attachment into a tuple so that two can be compared in one check. A field that is not
// listed here would go untested in the tests below.
auto fieldsOf(const Attachment& a) {
    return std::tuple(a.pixelFormat, a.blendingState, a.sourceRGBBlendFactor, a.destinationRGBBlendFactor,
                      a.sourceAlphaBlendFactor, a.destinationAlphaBlendFactor, a.rgbBlendOperation,
                      a.alphaBlendOperation, a.writeMask);
}

// Rebuilds all attachments from the packed state and returns a copy of one.
Attachment readBack(const SpecializableRenderPipelineState& state, unsigned index) {
    NYQPipelineColorAttachments attachments;
    state.reconstructColorAttachments(attachments);
    return attachments[index];
}

TEST(SpecializableState, EveryValueComesBackOpenOnesIncluded) {
    // Sixty is the least common multiple of 20 and 6, so every blend factor and every operation
    // turns up in each of its places.
    for (uint8_t n = 0; n < 60; ++n) {
        // The shifts keep the four factors of a round different from one another, so a mix-up
        // between two fields would show.
        const auto factor = [&](int shift) { return static_cast<NYQBlendFactor>((n + shift) % 20); };
        NYQRenderPipelineDescriptor descriptor;
        // The reference is to the slot in the descriptor, which moves with n through all eight
        // attachments.
        const Attachment& given = descriptor.colorAttachments[n % 8] = {NYQPixelFormat::RGBA8,
                                                                        NYQBlendingState::Enabled,
                                                                        factor(0),
                                                                        factor(3),
                                                                        factor(7),
                                                                        factor(11),
                                                                        static_cast<NYQBlendOperation>(n % 6),
                                                                        static_cast<NYQBlendOperation>((n + 2) % 6),
                                                                        static_cast<uint8_t>(n % 17)};
        SpecializableRenderPipelineState state;
        state.specialize(descriptor);
        EXPECT_EQ(fieldsOf(readBack(state, n % 8)), fieldsOf(given)) << +n;

        // Open values are 19 for a factor, 5 for an operation and 16 for a write mask, and each
        // test undoes the shift used above. For n = 8 the last factor is (8 + 11) % 20 = 19, so
        // the state is open.
        const bool open =
            n % 20 == 19 || n % 20 == 16 || n % 20 == 12 || n % 20 == 8 || n % 6 == 5 || n % 6 == 3 || n % 17 == 16;
        EXPECT_EQ(state.hasAnyUnspecialized(), open) << +n;
    }
}

TEST(SpecializableState, WhatIsOpenComesFromTheNextDescriptorAndTheRestStays) {
    // The fixed seed gives the same rounds on every run, so a failing round can be repeated.
    test::Dice dice(1);
    for (int round = 0; round < 100; ++round) {
        NYQRenderPipelineDescriptor first;
        NYQ4RenderPipelineDescriptor second;
        Attachment expected;
        // Sets one member in both descriptors. If it is open, the first holds the open marker and
        // the second the expected value. If not, the first holds the expected value and the second
        // a fresh one that must be ignored.
        const auto choose = [&](auto member, auto open, auto anyValue, bool isOpen) {
            expected.*member = anyValue();
            first.colorAttachments[3].*member = isOpen ? open : expected.*member;
            second.colorAttachments[3].*member = isOpen ? expected.*member : anyValue();
            return isOpen;
        };
        choose(
            &Attachment::pixelFormat, NYQPixelFormatUnspecialized,
            [&] { return dice.pick({NYQPixelFormat::RGBA8, NYQPixelFormat::RGBA16F}); }, dice.flip());
        choose(
            &Attachment::writeMask, NYQColorWriteMask::kUnspecialized,
            [&] { return dice.upToValue(NYQColorWriteMask::kAll); }, dice.flip());
        // The result is kept because open blending also opens every factor and operation below.
        // When blending is fixed, each of them gets its own coin flip.
        const bool blendingIsOpen = choose(
            &Attachment::blendingState, NYQBlendingState::Unspecialized, [] { return NYQBlendingState::Enabled; },
            dice.flip());
        for (const auto factor : {&Attachment::sourceRGBBlendFactor, &Attachment::destinationRGBBlendFactor,
                                  &Attachment::sourceAlphaBlendFactor, &Attachment::destinationAlphaBlendFactor}) {
            choose(
                factor, NYQBlendFactor::Unspecialized,
                [&] { return dice.upToValue(NYQBlendFactor::OneMinusSecondSourceAlpha); },
                blendingIsOpen || dice.flip());
        }
        for (const auto operation : {&Attachment::rgbBlendOperation, &Attachment::alphaBlendOperation}) {
            choose(
                operation, NYQBlendOperation::Unspecialized, [&] { return dice.upToValue(NYQBlendOperation::Max); },
                blendingIsOpen || dice.flip());
        }
        SpecializableRenderPipelineState state;
        state.specialize(first);
        // The order counts: the first call fixes values and marks the open ones, and the second
        // may fill only those.
        state.specialize(second);
        ASSERT_EQ(fieldsOf(readBack(state, 3)), fieldsOf(expected)) << "in round " << round;
    }
}

TEST(SpecializableState, OnlyWhatIsOpenIsFilledAndThenDefaulted) {
    using Factor = NYQBlendFactor;
    constexpr Factor kOpen = Factor::Unspecialized;
    constexpr NYQBlendOperation kOpenOperation = NYQBlendOperation::Unspecialized;
    NYQRenderPipelineDescriptor first;
    // Only the format and the blending state are fixed here, and the final 16 is the open write
    // mask.
    first.colorAttachments[0] = {NYQPixelFormat::RGBA8,
                                 NYQBlendingState::Enabled,
                                 kOpen,
                                 kOpen,
                                 kOpen,
                                 kOpen,
                                 kOpenOperation,
                                 kOpenOperation,
                                 16};
    first.colorAttachments[1] = {.pixelFormat = NYQPixelFormatUnspecialized, .writeMask = 16};
    first.colorAttachments[2] = {.pixelFormat = NYQPixelFormat::RGBA8, .writeMask = NYQColorWriteMask::kAlpha};
    first.colorAttachmentMappingState = NYQColorAttachmentMappingState::Unspecialized;
    SpecializableRenderPipelineState state;
    state.specialize(first);

    NYQ4RenderPipelineDescriptor second;
    // Attachments 0 and 1 are still open in the second descriptor, so it fills nothing there and
    // the defaults have to.
    second.colorAttachments = first.colorAttachments;
    // The first descriptor fixed the format and mask of this attachment, so the new format must
    // not get through.
    second.colorAttachments[2] = {.pixelFormat = NYQPixelFormat::RGBA16F};
    second.colorAttachmentMappingState = first.colorAttachmentMappingState;
    state.specialize(second);
    // This comes last, since a default would count as a fixed value and block a later descriptor.
    state.unspecializedToDefault();

    EXPECT_FALSE(state.hasAnyUnspecialized());
    EXPECT_EQ(fieldsOf(readBack(state, 0)), fieldsOf({NYQPixelFormat::RGBA8, NYQBlendingState::Enabled}));
    EXPECT_EQ(fieldsOf(readBack(state, 2)), fieldsOf(first.colorAttachments[2]));
    // Each attachment takes four bits, starting from the lowest. Attachment 0 defaults to the full
    // mask 0xF, attachment 1, whose format was never given, ends with 0, and attachment 2 keeps
    // alpha as 0x8, which makes 0x80F.
    EXPECT_EQ(state.writeMasks & 0xFFF, 0x80Fu);
    // The mapping was open in both descriptors, and this is the mode that the state ends up with.
    EXPECT_EQ(state.mode, RenderTargetMode::LateBound);
}

}  // namespace
}  // namespace ZQV
