/*
 * Checks how render, mesh and tile pipelines are created: which compiles are asked for and in what
 * order, which programs pipelines share, which errors come back, and what goes into the fragment
 * and tile keys. A test on the fixture builds a descriptor with render, meshRender or tile, edits
 * it, and passes it to make, or to outcomeOf when the error text counts. The probe records compile
 * requests and can be told to fail them; both last until cleared, so the order of clearing and
 * creating matters. Settings from the environment are tested in a child process with its own
 * device.
 */
#include "platform/nyxel/compile_statistics.h"
#include "platform/nyxel/pipeline_descriptor.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "programs/factory/render/zqvs_fragment_keys.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "tests/programs/render_pipeline_fixture.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Token = _ZQKStreamToken;

// Fields for the vertex function of a draw that then runs as a mesh stage behind an object program
// of the driver. Its compile is still requested with the Vertex token.
constexpr char kTessellated[] = "mesh: {}, tessellation: {post_tessellation: 1}";

// Adds to the pipeline fixture the means to try a creation that may be refused, and to read back
// its requests, error and reflection.
class RenderFactoryTest : public RenderPipelineTest {
protected:
    /// The kinds of program that have been asked for since the last call.
    std::vector<Token> takeRequests() {
        // The tokens keep the order of the requests, so an ElementsAre on the result checks order
        // as well as number. They are copied out before the probe is cleared.
        std::vector<Token> tokens;
        for (const CompilerRequestRecord& request : probe.requests()) {
            tokens.push_back(request.token());
        }
        probe.clearRequests();
        return tokens;
    }

    // Does not insist on success: a refusal is a null state. The call gets described and error to
    // fill in, so read both before the next attempt.
    State attempt(const auto& descriptor, NYQPipelineOptions options = 0) {
        return test::newPipeline(*device, descriptor, options, &described, &error);
    }
    // Gives "none" for success, or the error's code and text, such as "3 broken". The check comes
    // first so that a null state without an error, or an error left beside a good state, fails
    // here and is not taken for a result.
    std::string outcomeOf(const auto& descriptor, NYQPipelineOptions options = 0) {
        const bool refused = !attempt(descriptor, options);
        EXPECT_EQ(refused, static_cast<bool>(error));
        return outcome();
    }

    /// The outcome for a pipeline in which only the function of that stage has the fields.
    std::string outcomeWith(std::string_view stage, Fields fields, bool indirectly = false) {
        // Takes the descriptor as auto because draw, mesh and tile descriptors are different
        // types, and by value so that it can be handed on or made indirect.
        const auto of = [&](auto descriptor) { return outcomeOf(indirectly ? indirect(descriptor) : descriptor); };
        // The mesh case passes null for the object and fragment functions, which leaves them out,
        // while an empty string would give a function without fields. A name that matches none of
        // the four ends up as a tile, so a misspelt stage would quietly test the wrong one.
        return stage == "Vertex"     ? of(render(fields))
               : stage == "Fragment" ? of(render("", fields))
               : stage == "Object"   ? of(meshRender(fields))
               : stage == "Mesh"     ? of(meshRender(nullptr, fields, nullptr))
                                     : of(tile(fields));
    }

    // Builds the key straight from the descriptor without creating a pipeline, so the descriptor
    // needs no functions and nothing is compiled.
    FragmentProgramKey fragmentKey(const NYQDrawPipelineDescriptor& descriptor) const {
        return makeFragmentKey(core.slots.get<UserCommonShaderFactory>(), descriptor, {}, 0);
    }

    // Reflection of the latest attempt. It stays null when no option asks for it, which the
    // statistics test relies on.
    Ref<NYQRenderPipelineReflection> described;
};

// Follows the requests through a series of creations. Every takeRequests empties the record, so
// each expectation covers just the pipelines made since the one before.
TEST_F(RenderFactoryTest, CompilesEachStageOnceAgainstTheFlowOfADraw) {
    const auto classic = render("", "");
    EXPECT_TRUE(impl(make(classic)).fragment_variant());
    // Has to be read before takeRequests clears the record. Index 1 is the vertex request, because
    // the fragment function is compiled first.
    EXPECT_TRUE(probe.requests()[1].archiverId);
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Fragment, Token::Vertex));
    // The same descriptor holds the same functions, so both programs are found and nothing is
    // requested.
    make(classic);
    EXPECT_THAT(takeRequests(), ElementsAre());
    make(render());
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Vertex));

    // With a fragment function present the mesh function is asked for twice, once before the
    // fragment function and once after it. The third case below has none and gets by with a single
    // mesh request.
    make(meshRender());
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Mesh, Token::Fragment, Token::Mesh, Token::Object));
    const State first = make(meshRender(nullptr));
    // Without an object function the driver supplies a pass-through program. It is requested here
    // once, and the next pipeline reuses it although its mesh function is another, hence the equal
    // object variants at the end.
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Mesh, Token::Fragment, Token::Mesh, Token::PassthroughObject));
    const State second = make(meshRender(nullptr, "", nullptr));
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Mesh));
    EXPECT_EQ(impl(first).object_variant(), impl(second).object_variant());

    make(render(kTessellated, ""));
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Fragment, Token::Vertex, Token::TessellationObject));
    make(tile());
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Tile));
}

// The vertex and mesh functions stay the same in both rounds and just the fragment function
// changes. A program looked up by its function alone would come back from the first round with the
// primitive ID bit still clear, and the second round would fail.
TEST_F(RenderFactoryTest, AProgramIsSharedOnlyByPipelinesThatReadTheSameOfIt) {
    auto classic = render("", "");
    auto meshes = meshRender();
    for (const std::string reads : {"", "fragment: {iterations: [{kind: 7}]}"}) {
        // One fragment function goes into both descriptors, so the draw and the mesh pipeline are
        // put to the same question.
        classic.fragmentFunction = meshes.fragmentFunction = stageFunction("Fragment", reads.c_str());
        const State drawn = make(classic), meshed = make(meshes);
        const uint32_t vertex = impl(drawn).vertex_variant()->shaderWords(true).control;
        const uint32_t mesh = impl(meshed).mesh_variant()->mesh_load_record.control;
        EXPECT_EQ(VertexShaderWords::kPrimitiveId.get(vertex), !reads.empty());
        EXPECT_EQ(MeshStageWords::kPrimitiveId.get(mesh), !reads.empty());
    }
}

TEST_F(RenderFactoryTest, EveryStageHasItsOwnLimitsTraceCodesAndUsage) {
    // The order of the rows matters, because usage flags stay set for later rows. A fragment case
    // also compiles a vertex function, and an object case a mesh and a fragment function, so those
    // stages must have had their check for a clear flag before. The code is the first of a pair:
    // Fragment expects 0xC0 and then 0xC1.
    const struct {
        std::string name;
        uint32_t traceCode;
        Usage usage;
    } stages[] = {{"Vertex", 0x80, Usage::VertexCompile},
                  {"Fragment", 0xC0, Usage::FragmentCompile},
                  {"Mesh", 0x2C0, Usage::MeshCompile},
                  {"Object", 0x280, Usage::ObjectCompile},
                  {"Tile", 0x1C0, Usage::TileCompile}};
    std::vector<uint32_t> codes;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) { codes.push_back(event.code); };
    // The word is global, so it is put back to 0 after the loop.
    globalGPUCommPage.traceWord = 1;
    for (const auto& [name, traceCode, usage] : stages) {
        SCOPED_TRACE(name);
        // The edge is exact: 261733 bytes are refused and 261732 accepted. The refusal is tried
        // first, because the flag for the stage must still be clear after it and is set by the
        // success.
        EXPECT_EQ(outcomeWith(name, "program: {spill_bytes: 261733}"),
                  "3 " + name + " function exceeds available stack space");
        // Other stages of the same pipeline may have compiled earlier and left events of their
        // own, so just the last two are looked at.
        EXPECT_THAT(std::span(codes).last(2), ElementsAre(traceCode, traceCode + 1));
        EXPECT_FALSE(core.telemetry.usage().has(usage));
        EXPECT_EQ(outcomeWith(name, "program: {spill_bytes: 261732}"), "none");
        EXPECT_TRUE(core.telemetry.usage().has(usage));
        // 4187712 bytes are far over the usual limit and pass because the linker field permits a
        // large stack.
        EXPECT_EQ(outcomeWith(name, "program: {spill_bytes: 4187712}, linker: {allows_large_stack: true}"), "none");

        // The two stages that shade pixels accept a load shader with a trailer. For the others the
        // same reply counts as an internal error.
        const bool shadesPixels = name == "Fragment" || name == "Tile";
        EXPECT_EQ(outcomeWith(name, "load_shader: {trailer: 1}"),
                  shadesPixels ? "none" : "3 Internal error during function compilation");
        EXPECT_EQ(outcomeWith(name, "textures: [{slot: 0}]", true),
                  name == "Tile" ? "none" : "3 " + name + " shader cannot be used with indirect command buffers");
        // The code in the compiler's reply is not the one the caller sees: 3 comes out as 4, with
        // the message unchanged.
        EXPECT_EQ(outcomeWith(name, "error: {code: 3, message: \"slow\"}"), "4 slow");
    }
    globalGPUCommPage.traceWord = 0;
}

TEST_F(RenderFactoryTest, AFailedStageEndsTheChainAndLeaksNothing) {
    // Made and dropped before the blocks are counted, so that what the driver keeps for good, such
    // as its pass-through object program, is in the starting figure.
    make(meshRender(nullptr));
    const size_t blocks = core.heaps.liveBlockCount();
    // The requests come as mesh, fragment, mesh, object. A failing mesh stage therefore stops
    // after 1, a failing fragment stage after 2, and a failing object stage after all 4.
    const std::pair<Token, size_t> requestsUntil[] = {{Token::Mesh, 1}, {Token::Fragment, 2}, {Token::Object, 4}};
    for (const auto& [failing, requests] : requestsUntil) {
        probe.clearRequests();
        probe.fail(NYQCompilerError{7}, "broken", failing);
        EXPECT_EQ(outcomeOf(meshRender()), "5 broken");
        EXPECT_EQ(takeRequests().size(), requests);
        // Rules add up until they are cleared, and an old one would stop the next round at an
        // earlier stage.
        probe.clearRules();
    }
    // The compile succeeds here and the link fails, so the code is 2. The missing symbol is looked
    // for in the error of this same attempt.
    EXPECT_EQ(outcomeOf(render("calls: [\"missing\"]", "")).substr(0, 2), "2 ");
    EXPECT_THAT(error->localizedDescription(), testing::HasSubstr("missing"));
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks);

    // The driver's own programs are never tried again.
    probe.fail(NYQCompilerError::CompilationError, "broken", Token::TessellationObject);
    EXPECT_EQ(outcomeOf(render(kTessellated)), "3 broken");
    // With the rule gone a new compile would succeed, so the second failure can only be the
    // remembered one. It holds across pipelines, as each call of render brings a new vertex
    // function.
    probe.clearRules();
    EXPECT_EQ(outcomeOf(render(kTessellated)), "3 broken");
}

TEST_F(RenderFactoryTest, AFailureWithoutRunTimeCompilationIsTriedAgainExceptForTiles) {
    // Counts the compiles of two failing attempts with one descriptor, and so with the same
    // functions. 2 means that the second attempt compiled again, 1 that it was given the
    // remembered failure. The descriptor is a copy, so the library set here does not reach the
    // caller.
    const auto compilesOfTwoAttempts = [&](auto descriptor, bool disableRunTimeCompilation) {
        descriptor.pipelineLibrary = {_NYQPipelineCache::initWithFilePath("", false, {}), disableRunTimeCompilation};
        probe.clearRequests();
        // The second attempt runs only if the first returned null, so both run just when the first
        // fails, as expected. A success on either side fails the check.
        EXPECT_FALSE(attempt(descriptor) || attempt(descriptor));
        return std::ranges::count_if(takeRequests(), [](Token token) { return token != Token::End; });
    };
    // No token is given, so whichever stage is compiled first fails and ends the chain. That is
    // why pipelines with several stages also count one compile an attempt.
    probe.fail(NYQCompilerError::CompilationError, "broken");
    EXPECT_EQ(compilesOfTwoAttempts(render(), false), 1);
    EXPECT_EQ(compilesOfTwoAttempts(render(), true), 2);
    EXPECT_EQ(compilesOfTwoAttempts(render("", ""), true), 2);
    EXPECT_EQ(compilesOfTwoAttempts(meshRender(), true), 2);
    EXPECT_EQ(compilesOfTwoAttempts(tile(), true), 1);
}

TEST_F(RenderFactoryTest, RefusesWhatItCannotLink) {
    auto descriptor = render("program: {base_spill_bytes: 64, spill_bytes: 320}");
    const State first = make(descriptor);
    // Kept to compare addresses later: a refused creation that shares the vertex function must not
    // replace the view that the first pipeline is using.
    const ProgramView& view = impl(first).vertex_variant()->view();
    // Each further call takes 320 - 64 = 256 bytes, so 1024 of them need 64 + 1024 * 256 = 262208,
    // which is over the limit of 261732. The function itself compiled long before, so the refusal
    // has code 2 and not 3.
    descriptor.maxVertexCallStackDepth = 1024;
    EXPECT_EQ(outcomeOf(descriptor), "2 Vertex function exceeds available stack space");
    EXPECT_EQ(&impl(first).vertex_variant()->view(), &view);

    descriptor = render();
    // The function is never compiled on its own, which a binary function has to be. The same list
    // is then given to a tile pipeline, which must answer with the same text.
    descriptor.vertexLinkedFunctions.binaryFunctions = {function("uncompiled", "type: Visible")};
    const std::string withoutCode =
        "2 The binary function uncompiled has no compiled code: make it with kCompileToBinary";
    EXPECT_EQ(outcomeOf(descriptor), withoutCode);
    auto tiles = tile();
    tiles.linkedFunctions = descriptor.vertexLinkedFunctions;
    EXPECT_EQ(outcomeOf(tiles), withoutCode);
    EXPECT_EQ(outcomeOf(render(nullptr)), "2 vertexFunction must not be nil");

    // Nothing was compiled with the driver's object program, so it has none of the listed functions.
    auto meshes = meshRender(nullptr);
    // The pipeline is still created. The listed function is simply not found when a handle is
    // asked for.
    meshes.objectLinkedFunctions.functions = {function("hit", "type: Intersection")};
    const sys::Recorder log;
    EXPECT_FALSE(make(meshes)->objectFunctionHandleWithFunction(meshes.objectLinkedFunctions.functions[0].get()));
}

// Each stage has its own call depth, and both its loader state and its intersection pipelines must
// be sized by it. With 64 bytes of base and 256 for each level, depths 2, 3 and 4 give 576, 832
// and 1088.
TEST_F(RenderFactoryTest, AStageAndItsIntersectionFunctionsGetItsCallDepth) {
    constexpr char kSpilling[] = "type: Intersection, program: {base_spill_bytes: 64, spill_bytes: 320}";
    constexpr Fields kStage = "program: {base_spill_bytes: 64, spill_bytes: 320}";
    auto descriptor = meshRender(kStage, kStage, kStage);
    descriptor.objectLinkedFunctions.binaryFunctions = {function("compiled", kSpilling)};
    // Functions in a binary list need compiled code before the pipeline is made. "hit" below goes
    // into the other lists and needs none.
    ASSERT_TRUE(device->compileVisibleFunction(*descriptor.objectLinkedFunctions.binaryFunctions[0], {}, &error));
    descriptor.meshLinkedFunctions.functions = {function("hit", kSpilling)};
    // The same function object serves the mesh and the fragment stage, so a size kept with the
    // function and not with the stage would be wrong for one of them.
    descriptor.fragmentLinkedFunctions.privateFunctions = descriptor.meshLinkedFunctions.functions;
    descriptor.maxObjectCallStackDepth = 2;
    descriptor.maxMeshCallStackDepth = 3;
    descriptor.maxFragmentCallStackDepth = 4;
    const State state = make(descriptor);
    for (const auto& [stage, bytes] :
         {std::pair{RenderStage::Object, 576u}, {RenderStage::Mesh, 832u}, {RenderStage::Fragment, 1088u}}) {
        const IntersectionPipelineSet& set = *impl(state).stage(stage).intersection_pipeline_sets.at(0);
        EXPECT_EQ(set.pipelines()[0].runtimeState.total_spill_buffer_bytes, bytes);
        EXPECT_EQ(impl(state).stage(stage).loader_runtime_state.total_spill_buffer_bytes, bytes);
    }
}

TEST_F(RenderFactoryTest, TessellationRunsAsObjectAndMeshStages) {
    auto descriptor = render(kTessellated, "");
    descriptor.tessellationPartitionMode = 2;
    // Uses attempt and not make because the binding information has to be reflected for the check
    // below.
    const State triangles = attempt(descriptor, Option::kBindingInfo);
    EXPECT_FALSE(impl(triangles).vertex_variant());
    EXPECT_TRUE(impl(triangles).mesh_variant());
    EXPECT_EQ(impl(triangles).object_variant()->label, "ms_tessellation_object");
    EXPECT_EQ(impl(triangles).tess_resource_type, 4u);
    // The program runs as the mesh variant, yet its reflection stays under the stage that the
    // application named, the vertex stage.
    EXPECT_TRUE(described->vertex.data && !described->mesh.data);

    // Only the patch type differs. It changes the resource type from 4 to 5 and needs another
    // object program, so that program cannot be shared between patch types.
    descriptor.vertexFunction =
        stageFunction("Vertex", "mesh: {}, tessellation: {post_tessellation: 1, patch_type: 1}");
    const State quads = make(descriptor);
    EXPECT_EQ(impl(quads).tess_resource_type, 5u);
    EXPECT_NE(impl(quads).object_variant(), impl(triangles).object_variant());

    // Errors speak of the stage that runs: this vertex function is called a mesh function once its
    // description has a mesh part.
    EXPECT_EQ(outcomeOf(render("mesh: {}, program: {spill_bytes: 261733}")),
              "3 Mesh function exceeds available stack space");
    EXPECT_EQ(outcomeOf(indirect(render("tessellation: {post_tessellation: 1}"))),
              "3 Post-tessellation vertex shader cannot be used with indirect command buffers");
}

TEST_F(RenderFactoryTest, AmplifiedVaryingsAreReadWhereTheFunctionBeforeTheRasteriserWritesThem) {
    const std::string varyings = R"(varyings: [{name: "tint", components: 4}])";
    // Starts at the colon so that either "mesh" or "vertex" can be put in front and the same
    // outputs serve both stages.
    const std::string moved =
        R"(: {amplified_varyings: {first_low: 1}, outputs: [{}, {}, {}, {}, {}, {}, {name: "tint", location_times_two: 10}]})";
    // Skips the first 32-bit word of the table and reads the location from the entry after it. The
    // table is seen as plain bytes, hence the unaligned load.
    const auto locationIn = [](const State& state) {
        const uint8_t* const table = impl(state).varyingTable().buffer().data();
        return VaryingEntryWord::kLocation.get(loadUnaligned<uint32_t>(table + sizeof(uint32_t)));
    };
    const std::string mesh = "mesh" + moved;
    EXPECT_EQ(locationIn(make(meshRender("", varyings.c_str(), varyings.c_str()))), 1u);
    EXPECT_EQ(locationIn(make(meshRender("", mesh.c_str(), varyings.c_str()))), 6u);

    auto descriptor = render(varyings.c_str(), varyings.c_str());
    const State plain = make(descriptor);
    EXPECT_EQ(locationIn(plain), 1u);
    // Only the vertex function and the count change. The fragment variant must stay the same
    // object while the table gets an address of its own, as the location is kept in the table and
    // not in the fragment program.
    descriptor.vertexFunction = stageFunction("Vertex", ("vertex" + moved).c_str());
    descriptor.maxVertexAmplificationCount = 2;
    // The mesh pipeline with moved varyings and the plain draw have not raised this flag. The
    // amplified draw is the first that does.
    EXPECT_FALSE(core.telemetry.usage().has(Usage::VertexAmplification));
    const State amplified = make(descriptor);
    EXPECT_EQ(locationIn(amplified), 6u);
    EXPECT_TRUE(core.telemetry.usage().has(Usage::VertexAmplification));
    EXPECT_EQ(impl(amplified).fragment_variant(), impl(plain).fragment_variant());
    EXPECT_NE(impl(amplified).varyingTable().blockAddress(0), impl(plain).varyingTable().blockAddress(0));
}

TEST_F(RenderFactoryTest, MeshLimits) {
    // Serves the two cases in which the descriptor allows less than the object function declares:
    // 2 against 4 in the grid, and 32 against 64 threads.
    const std::string objectMismatch = "2 maxTotalThreadsPerObjectThreadgroup mismatch between shader and descriptor";
    // A member left out stays empty or zero, and a zero in the descriptor sets no limit. Most
    // limits are tried at the last value that passes or the first that fails, such as 16384 and
    // 16385 bytes of payload.
    const struct {
        Fields object = "", mesh = "";
        std::array<uint32_t, 3> grid{};
        uint32_t payload = 0, objectThreads = 0, meshThreads = 0;
        std::string outcome = "none";
    } cases[] = {
        {.payload = 16384},
        {.payload = 16385, .outcome = "2 Payload size > 16384"},
        {.object = "object: {payload_bytes: 16385}", .outcome = "2 Payload size > 16384"},
        {.mesh = "mesh: {max_primitives: 512, max_vertices: 256}"},
        {.mesh = "mesh: {max_primitives: 513}", .outcome = "2 max_primitives > 512"},
        {.mesh = "mesh: {max_vertices: 257}", .outcome = "2 max_vertices > 256"},
        {.object = "object: {mesh_grid: {x: 4, y: 1, z: 1}}", .grid = {2, 1, 1}, .outcome = objectMismatch},
        {.object = "object: {max_threads_per_threadgroup: 64}", .objectThreads = 32, .outcome = objectMismatch},
        {.mesh = "mesh: {max_threads_per_threadgroup: 64}",
         .meshThreads = 32,
         .outcome = "2 maxTotalThreadsPerMeshThreadgroup mismatch between shader and descriptor"},
        {.objectThreads = 1025, .outcome = "2 maxTotalThreadsPerObjectThreadgroup > 1024"},
        {.meshThreads = 1025, .outcome = "2 maxTotalThreadsPerMeshThreadgroup > 1024"},
    };
    for (const auto& c : cases) {
        auto descriptor = meshRender(c.object, c.mesh);
        descriptor.maxThreadgroupsPerMeshGrid = c.grid;
        descriptor.payloadMemoryLength = c.payload;
        descriptor.maxTotalThreadsPerObjectThreadgroup = c.objectThreads;
        descriptor.maxTotalThreadsPerMeshThreadgroup = c.meshThreads;
        EXPECT_EQ(outcomeOf(descriptor), c.outcome) << c.object << c.mesh;
    }

    const State plain = make(meshRender());
    // With no limit from the descriptor or the function the grid is 1024 by 1 by 1, and the total
    // is 1 << 20, or 1048576.
    EXPECT_THAT(impl(plain).geometry_pipeline_state.max_mesh_tgs, ElementsAre(1024, 1, 1));
    EXPECT_EQ(plain->maxTotalThreadgroupsPerMeshGrid(), 1u << 20);
    auto limited = meshRender();
    limited.maxTotalThreadgroupsPerMeshGrid = 64;
    EXPECT_EQ(make(limited)->maxTotalThreadgroupsPerMeshGrid(), 64u);
    auto descriptor = meshRender("object: {mesh_grid: {x: 4, y: 1, z: 1}}");
    // A zero in x leaves that dimension to the function, so its 4 is used.
    descriptor.maxThreadgroupsPerMeshGrid = {0, 1, 1};
    EXPECT_THAT(impl(make(descriptor)).geometry_pipeline_state.max_mesh_tgs, ElementsAre(4, 1, 1));
}

TEST_F(RenderFactoryTest, ThreadgroupSizesAreTheDescriptorsOrElseTheFunctions) {
    auto descriptor = meshRender("object: {threads_per_threadgroup: {x: 4, y: 2, z: 1}}",
                                 "mesh: {threads_per_threadgroup: {x: 32, y: 1, z: 1}}");
    // Makes a new pipeline on each call, so edits to the descriptor between calls take effect. The
    // state is copied because the pipeline is gone at the end of that statement.
    const auto sizes = [&] {
        const GeometryPipelineState state = impl(make(descriptor)).geometry_pipeline_state;
        return std::pair(state.object_tg_dims, state.mesh_tg_dims);
    };
    EXPECT_THAT(sizes(), testing::Pair(ElementsAre(4, 2, 1), ElementsAre(32, 1, 1)));
    descriptor.requiredThreadsPerObjectThreadgroup = {8, 1, 1};
    descriptor.requiredThreadsPerMeshThreadgroup = {16, 4, 1};
    EXPECT_THAT(sizes(), testing::Pair(ElementsAre(8, 1, 1), ElementsAre(16, 4, 1)));
    // The descriptor still asks for 8 by 1 by 1, but the pass-through object program runs with a
    // single thread. The mesh size is unaffected.
    descriptor.objectFunction = nullptr;
    EXPECT_THAT(sizes(), testing::Pair(ElementsAre(1, 1, 1), ElementsAre(16, 4, 1)));
}

TEST_F(RenderFactoryTest, TileKeysAndThreadLimits) {
    auto descriptor = tile();
    // The count is rounded down to one the hardware can use. Fewer threads than the smallest
    // usable count give 0, still with a valid pipeline.
    for (const auto& [asked, usable] : {std::pair{1000u, 960u}, {31u, 28u}, {3u, 0u}}) {
        descriptor.maxTotalThreadsPerThreadgroup = asked;
        EXPECT_EQ(make(descriptor)->maxTotalThreadsPerThreadgroup(), usable);
    }

    descriptor.colorAttachments[2].pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.colorSampleCount = 4;
    // Set to show that a tile key ignores it: the register limit in the key stays 0.
    descriptor.driverCompilerOptions["maxNumRegisters"] = int64_t{64};
    const auto key = [&] { return makeTileKey(core.slots.get<UserCommonShaderFactory>(), descriptor, {}, 0); };
    EXPECT_EQ(std::bit_cast<uint64_t>(key().cs.colorMaskState), 0x05050505u);
    EXPECT_EQ(key().cs.common.maxTempRegisters, 0u);
    // The key holds the exponent, so 4 samples become 2. With a fragment function as the tile
    // function it is 0, although the descriptor still says 4.
    EXPECT_EQ(key().ds.state.sampleCountPOT, 2u);
    descriptor.tileFunction = stageFunction("Fragment", "");
    EXPECT_EQ(key().ds.state.sampleCountPOT, 0u);
    EXPECT_TRUE(attempt(descriptor, Option::kCompilerStatistics));
    EXPECT_EQ(described->tileFunctionType, NYQFunctionType::Fragment);
    EXPECT_TRUE(described->performanceStatistics->entries().contains("TileBufferPrefetch"));
}

TEST_F(RenderFactoryTest, TheFragmentKeyCarriesBlendingMasksAndCoverage) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.colorAttachments[0].blendingState = NYQBlendingState::Enabled;  // Without a format it does not count.
    descriptor.colorAttachments[2] = {.pixelFormat = NYQPixelFormat::RGBA8,
                                      .blendingState = NYQBlendingState::Enabled,
                                      .sourceRGBBlendFactor = NYQBlendFactor::SourceAlpha,
                                      .destinationRGBBlendFactor = NYQBlendFactor::OneMinusSourceAlpha,
                                      .alphaBlendOperation = NYQBlendOperation::Max,
                                      .writeMask = NYQColorWriteMask::kRed | NYQColorWriteMask::kAlpha};
    // Starts as a copy of attachment 2. One open blend factor is enough to give a quite different
    // blend word, and the open mask is carried in the mask state.
    descriptor.colorAttachments[3] = descriptor.colorAttachments[2];
    descriptor.colorAttachments[3].sourceAlphaBlendFactor = NYQBlendFactor::Unspecialized;
    descriptor.colorAttachments[3].writeMask = NYQColorWriteMask::kUnspecialized | NYQColorWriteMask::kRed;
    descriptor.colorAttachmentMappingState = NYQColorAttachmentMappingState::Inherited;
    const _ZQKFragmentContextStateZQP state = fragmentKey(descriptor).cs;
    // The extra parentheses keep the comma between the template arguments from splitting the
    // macro's arguments. Words 2 and 3 belong to the attachments of the same index.
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 8>>(state.blendState)),
                ElementsAre(0, 0, 0x0261118B, 0x08000001, 0, 0, 0, 0));
    EXPECT_EQ(std::bit_cast<uint64_t>(state.colorMaskState), 0x08'04000004u);
    EXPECT_EQ(state.remap, _ZQKLogicalToPhysicalRemap::Unknown);

    // In these cases inversion counts only in GL mode, where it adds 8. The 4 appears when
    // coverage, after any inversion, is not full: for NaN, and for 1 inverted, which gives 8 + 4 =
    // 12. Zero inverted is full and leaves the 8 alone.
    const struct {
        bool glMode, invert;
        float coverage;
        uint32_t word;
    } cases[] = {{false, true, 1, 0}, {false, false, NAN, 4}, {true, true, 0, 8}, {true, true, 1, 12}};
    for (const auto& c : cases) {
        descriptor.openGLModeEnabled = c.glMode;
        descriptor.sampleCoverageInvert = c.invert;
        descriptor.sampleCoverage = c.coverage;
        EXPECT_EQ(std::bit_cast<uint32_t>(fragmentKey(descriptor).cs.fragmentState), c.word);
    }
}

TEST(RenderFactory, OverridesApplyOnlyInsideTheirWindows) {
    test::runInChildProcess([] {
        // The variables are in place before the device is created and stay until the process body
        // ends. A minimum is included and a maximum is not: 1 to 2 covers request 1 alone, a
        // maximum of 1 covers request 0, and a minimum of 2 covers request 2.
        const test::ScopedEnvironment variables[] = {
            {"ZQK_STATELESS_PSO_PROTOTYPE", "call"}, {"ZQK_MIN_STATELESS_PSO_OVERRIDE", "1"},
            {"ZQK_MAX_STATELESS_PSO_OVERRIDE", "2"}, {"ZQK_LBRT", "conservative"},
            {"ZQK_MAX_LBRT_OVERRIDE", "1"},          {"ZQK_MIN_PRID_STRATEGY_OVERRIDE", "2"}};
        const auto device = newTestDevice();
        NYQRenderPipelineDescriptor descriptor;
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        // Each turn builds exactly one key, so the loop index equals the number of the request.
        // Another key built in the loop would move the windows.
        for (uint32_t request = 0; request < 3; ++request) {
            const auto state =
                makeFragmentKey(Device::of(*device).slots.get<UserCommonShaderFactory>(), descriptor, {}, 0).cs;
            EXPECT_EQ(state.lbrtOverride, request == 0);
            EXPECT_EQ(state.statelessPSOOverride, request == 1);
            // While the override applies, mask and blending count as unknown although the
            // descriptor gives them.
            EXPECT_EQ(state.colorMaskState.maskUnknown, request == 1);
            EXPECT_EQ(state.blendState[0].unknown, request == 1);
            EXPECT_EQ(state.fragmentState.pridAllocationStrategy, request == 2);
        }
    });
}

TEST(RenderFactory, TheVertexAnalysisTellsTheFragmentStageTheVaryings) {
    test::runInChildProcess([] {
        const test::ScopedEnvironment variable("ZQV_FLAT_VARYING_ANALYSIS", "1");
        const auto device = newTestDevice();
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction =
            test::newFunction(R"({name: "v", type: Vertex, varyings: [{name: "tint", components: 4}]})", device.get());
        descriptor.fragmentFunction = test::newFunction(R"({name: "f", type: Fragment})", device.get());
        const CompilerProbe probe;
        EXPECT_TRUE(device->newRenderPipelineStateWithDescriptor(descriptor, 0, nullptr, nullptr));

        const auto requests = probe.requests();
        ASSERT_EQ(requests.size(), 3u);
        // Without the analysis a draw compiles its fragment function first. Here a vertex request
        // comes before it, and the vertex program itself is still compiled last.
        EXPECT_THAT((std::array{requests[0].token(), requests[1].token(), requests[2].token()}),
                    ElementsAre(Token::Vertex, Token::Fragment, Token::Vertex));
        const std::vector<uint32_t>& key = requests[1].key;
        // The fragment function declares no varying, so the name can only have come from the
        // vertex function. The length is passed because a key may contain zero bytes, which would
        // otherwise end the string early.
        EXPECT_THAT(std::string(reinterpret_cast<const char*>(key.data()), 4 * key.size()), testing::HasSubstr("tint"));
    });
}

TEST_F(RenderFactoryTest, ReflectsHowTheFirstStageFetchesItsInputs) {
    NYQRenderPipelineDescriptor drawn = render("", "");
    NYQComputePipelineDescriptor dispatched = kernel();
    // Creates both pipelines anew from the current descriptors, one by way of each factory, and
    // returns what each reflected.
    const auto reflected = [&] {
        EXPECT_TRUE(attempt(drawn, Option::kBindingInfo) && create(dispatched, Option::kBindingInfo)) << outcome();
        return std::pair(described->serializedVertexDescriptor, reflection->serializedStageInputDescriptor);
    };
    // Without an input descriptor nothing is serialized and both values are null.
    EXPECT_EQ(reflected(), std::pair(NYQData(), NYQData()));

    NYQStageInputDescriptor input;
    input.attributes[1] = {NYQAttributeFormat{30}, 4, 2};
    input.layouts[2].stride = 16;
    drawn.vertexDescriptor = dispatched.stageInputDescriptor = input;
    const auto [vertices, stageInput] = reflected();
    ASSERT_TRUE(vertices && stageInput);
    EXPECT_EQ(*vertices, *newSerializedVertexData(drawn));
    EXPECT_EQ(*stageInput, *newSerializedComputeData(dispatched));
}

TEST_F(RenderFactoryTest, ReflectsStatisticsAndOnlyTheLibrariesThatWereLinked) {
    const auto library = [&](const std::string& name) {
        const auto source = "{install_name: \"" + name + "\", functions: [{name: \"" + name + "\", type: Visible}]}";
        return device->newDynamicLibrary(*device->newLibraryWithSource(source, nullptr), nullptr);
    };
    // The fragment function calls into one of its two libraries. The other comes first in the
    // list, so reporting by position or reporting the whole list would show up below.
    auto descriptor =
        render("buffers: [1], program: {spill_bytes: 64}", "calls: [\"used\"], program: {invariant_spill_bytes: 8}");
    descriptor.fragmentPreloadedLibraries = {library("unused"), library("used")};
    EXPECT_TRUE(attempt(descriptor));
    EXPECT_FALSE(described);

    // A switch for the whole process. It is turned on after the first creation and off again after
    // the second, so one pipeline is recorded.
    _NYQSetCompilePerformanceStatisticsEnabled(true);
    const State state = attempt(descriptor, Option::kCompilerStatistics | Option::kDebugInstrumentation);
    const auto recorded = _NYQCompilePipelinePerformanceStatistics(NYQCompileTimeStatisticsKeyPipelinesRender);
    _NYQSetCompilePerformanceStatisticsEnabled(false);

    EXPECT_EQ(described->flags, 0x408u);
    EXPECT_THAT(described->fragment.dynamicLibraries, ElementsAre(descriptor.fragmentPreloadedLibraries[1]));
    EXPECT_EQ(state->debugInstrumentationData(NYQRenderStageFragment)->linkedDynamicLibraries,
              described->fragment.dynamicLibraries);
    EXPECT_EQ(state->reflectionData(NYQRenderStageVertex), described->vertex.data);
    ASSERT_EQ(recorded.size(), 1u);
    const auto times = *recorded[0]->find<Ref<NYQStatistics>>(NYQPipelinePerformanceKeyVertexShader);
    EXPECT_TRUE(times->find<uint64_t>(NYQPipelinePerformanceKeyInstructionCount));
    const auto vertex =
        *described->performanceStatistics->find<Ref<NYQStatistics>>(NYQPipelinePerformanceKeyVertexShader);
    // This "unused" is a value of the vertex stage's statistic and has nothing to do with the
    // library of that name.
    EXPECT_EQ(vertex->find<std::vector<std::string>>("VertexBufferPrefetch")->front(), "unused");
    EXPECT_EQ(*vertex->find<Ref<NYQStatistics>>(NYQPipelinePerformanceKeyCompileTimeStatistics), times);
}

TEST_F(RenderFactoryTest, OnlyIndirectPipelinesRaiseTheDevicesFlags) {
    const auto descriptor = meshRender("object: {payload_bytes: 16}", "", "fragment: {pass_kind: 2}");
    // A reference into the device's state, so it shows changes made by later creations.
    const IndirectPipelineNeeds& needs = IndirectPipelineNeeds::of(core);
    make(descriptor);
    // Has to precede the indirect pipeline, since the flags belong to the device and not to a
    // pipeline.
    EXPECT_FALSE(needs.hasObjectPayload || needs.hasDepthFeedback);
    make(indirect(descriptor));
    EXPECT_TRUE(needs.hasObjectPayload && needs.hasDepthFeedback);
    EXPECT_FALSE(needs.setsFragmentFlag);
}

TEST_F(RenderFactoryTest, ARaceOfBothFactoriesForANewFunctionGivesItOneProgram) {
    for (unsigned attempt = 0; attempt < 200; ++attempt) {
        auto classic = render("", "");
        auto tiles = tile();
        // Both factories get one function that neither has seen, so both may start to compile it
        // at the same moment. New functions are made each round to repeat that 200 times.
        tiles.tileFunction = classic.fragmentFunction;
        std::array<State, 2> states;
        test::runOnThreads(2, [&](unsigned thread) {
            Ref<NYQError> failure;
            states[thread] = thread == 0 ? device->newRenderPipelineStateWithDescriptor(classic, &failure)
                                         : device->newRenderPipelineStateWithTileDescriptor(tiles, &failure);
        });
        ASSERT_TRUE(states[0] && states[1]);
        // A later creation must find the very program that the racing thread received, or the
        // function would have two.
        EXPECT_EQ(impl(make(classic)).fragment_variant(), impl(states[0]).fragment_variant());
        EXPECT_EQ(impl(make(tiles)).tile_variant(), impl(states[1]).tile_variant());
        // Lets go of the descriptors' hold on the functions. The pipelines alone must then keep
        // their code alive.
        classic = {};
        tiles = {};
        EXPECT_GT(impl(states[0]).fragment_variant()->code().size(), 0u);
        EXPECT_GT(impl(states[1]).tile_variant()->code().size(), 0u);
    }
}

TEST_F(RenderFactoryTest, ConcurrentCreationsShareEveryCompileAndALibrary) {
    auto descriptor = meshRender(nullptr, "calls: [\"shared\"]");
    descriptor.meshLinkedFunctions.binaryFunctions = {
        function("shared", "type: Visible, calls: [\"shared\"], strings: \"x\"")};
    ASSERT_TRUE(device->compileVisibleFunction(*descriptor.meshLinkedFunctions.binaryFunctions[0], {}, &error));
    // Removes the compile of the binary function, which would otherwise be counted with those of
    // the threads.
    probe.clearRequests();

    std::atomic<unsigned> made = 0;
    test::runOnThreads(8, [&](unsigned) {
        auto own = descriptor;
        device->newRenderPipelineStateWithMeshDescriptor(own,
                                                         [&](State state, auto) { made += static_cast<bool>(state); });
        // Cleared while the creation above may still be running, so that call must not go on
        // reading the caller's descriptor.
        own.meshFunction = nullptr;
        // The cast picks the overload that takes an error pointer over the one with a completion
        // handler.
        made += static_cast<bool>(
            device->newRenderPipelineStateWithMeshDescriptor(descriptor, static_cast<Ref<NYQError>*>(nullptr)));
    });
    // Handlers may still be running when the threads have ended, and they write to a local
    // counter. Eight threads with two creations each make 16.
    sys::waitUntilIdle();
    EXPECT_EQ(made, 16u);
    std::vector<Token> compiles = takeRequests();
    std::erase(compiles, Token::End);  // Requests for reflection alone.
    EXPECT_THAT(compiles, ElementsAre(Token::Mesh, Token::Fragment, Token::Mesh, Token::PassthroughObject));
}

}  // namespace
}  // namespace ZQV
