/*
 * Checks that a program compiled once is found again by its key, in a binary archive, in a
 * pipeline library and in an archive read back from a file, and that a changed descriptor misses
 * it. An archive is filled either through the device's classic calls or through a newer compiler
 * that has the archive as its destination. The probe records the requests that reach the compiler,
 * so tests clear it between the filling and the part they measure. Where a miss must show, the
 * lookup passes kFailOnBinaryArchiveMiss or goes through a loaded archive, both of which fail
 * instead of compiling.
 */
#include "platform/system/recorder.h"
#include "programs/factory/newer/zqva_descriptor_conversion.h"
#include "programs/factory/zqva_binary_archive.h"
#include "programs/pipelines/zqva_binary_function.h"
#include "tests/programs/render_pipeline_fixture.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>

namespace ZQV {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::Key;

// The googletest library builds the fixture anew for each test, so programs that one test adds are
// not there to satisfy the lookups of another.
class Archives : public RenderPipelineTest {
protected:
    const Ref<NYQBinaryArchive> archive = device->newBinaryArchiveWithDescriptor({}, nullptr);
};

// The descriptors are built a second time for the lookups, so a hit has to come from what they
// contain and not from function objects shared with the filling.
TEST_F(Archives, ServeFreshFunctionsOfEveryKindOfPipeline) {
    constexpr char kTessellated[] = "mesh: {}";
    EXPECT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(kernel(), &error));
    EXPECT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(render("", ""), &error));
    EXPECT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(render(kTessellated), &error));
    EXPECT_TRUE(archive->addMeshRenderPipelineFunctionsWithDescriptor(meshRender(), 0, &error));
    EXPECT_TRUE(archive->addTileRenderPipelineFunctionsWithDescriptor(tile(), &error));
    // Filling compiles, and those requests would otherwise count against the lookups below.
    probe.clearRequests();

    // Takes the descriptor by value, so the archives are set in a copy. The null entry stands
    // first: a search that ended there would miss the programs in the archive behind it.
    const auto searching = [&](auto descriptor) {
        descriptor.binaryArchives = {nullptr, archive};  // As where the program's first run finds no file yet.
        return descriptor;
    };
    // With this option a miss is an error and not a quiet compilation, so each success below
    // proves a hit.
    constexpr auto kMustHit = Option::kFailOnBinaryArchiveMiss;
    EXPECT_TRUE(create(searching(kernel()), kMustHit));
    EXPECT_TRUE(device->newRenderPipelineStateWithDescriptor(searching(render("", "")), kMustHit, nullptr, &error));
    EXPECT_TRUE(
        device->newRenderPipelineStateWithDescriptor(searching(render(kTessellated)), kMustHit, nullptr, &error));
    EXPECT_TRUE(device->newRenderPipelineStateWithTileDescriptor(searching(tile()), kMustHit, nullptr, &error));
    // Counted before the mesh pipeline is made, because that one sends a request even when its
    // programs are found.
    EXPECT_EQ(probe.compileCount(), 0u);
    EXPECT_TRUE(device->newRenderPipelineStateWithMeshDescriptor(searching(meshRender()), kMustHit, nullptr, &error));
    EXPECT_EQ(probe.compileCount(), 1u) << "the analysis";

    // One changed field is enough for a miss, reported with code 5. The same descriptor, archives
    // included, then succeeds through make, so it was the option that turned the miss into a
    // failure.
    auto other = searching(render("", ""));
    other.isAlphaToOneEnabled = true;
    EXPECT_FALSE(device->newRenderPipelineStateWithDescriptor(other, kMustHit, nullptr, &error));
    EXPECT_EQ(error->code(), 5);
    EXPECT_TRUE(make(other));
}

// Every change must miss before it is added and hit afterwards. The archive keeps growing
// meanwhile, so a change whose key equalled that of the plain pipeline or of an earlier change
// would be found too soon. The loop thus shows that all the keys differ from one another, not just
// from the plain one.
TEST_F(Archives, GiveNoProgramThatWasCompiledForAnotherKey) {
    // The last two entries set the same field and differ only in the name of the switch, so the
    // key has to cover the names.
    std::vector<std::function<void(NYQRenderPipelineDescriptor&)>> changes{
        [](auto& descriptor) { descriptor.clipDistanceEnableMask = 1; },
        [](auto& descriptor) { descriptor.textureWriteRoundingMode = NYQTextureWriteRoundingMode{1}; },
        [](auto& descriptor) { descriptor.driverCompilerOptions["maxNumRegisters"] = int64_t{48}; },
        [](auto& descriptor) { descriptor.fragmentDepthCompareClampMask = 1; },
        [](auto& descriptor) { descriptor.gpuCompilerSPIOptions = NYQCompilerOptions{{"enable-bounds-checking", {}}}; },
        [](auto& descriptor) { descriptor.gpuCompilerSPIOptions = NYQCompilerOptions{{"enable-texture-checks", {}}}; },
    };
    // Two functions of the same type, so that the key must tell which function is linked and not
    // merely that one is.
    const auto shade = function("shade", "type: Visible"), tint = function("tint", "type: Visible");
    using Descriptor = NYQRenderPipelineDescriptor;
    // Pointers to members let one loop reach each list: 2 stages, 2 lists and 2 functions give 8
    // changes, 14 together with the 6 above.
    constexpr NYQLinkedFunctions Descriptor::* kStages[] = {&Descriptor::vertexLinkedFunctions,
                                                            &Descriptor::fragmentLinkedFunctions};
    for (const auto stage : kStages) {
        for (const auto list : {&NYQLinkedFunctions::functions, &NYQLinkedFunctions::privateFunctions}) {
            for (const auto& linked : {shade, tint}) {
                // Captures by copy, since the loop variables are gone by the time the change is
                // applied.
                changes.push_back([=](auto& descriptor) { (descriptor.*stage).*list = {linked}; });
            }
        }
    }
    // Searches with a copy, so that the descriptor which is later added to the archive does not
    // itself name that archive.
    const auto found = [&](const NYQRenderPipelineDescriptor& descriptor, NYQPipelineOptions options = 0) {
        auto searching = descriptor;
        searching.binaryArchives = {archive};
        return static_cast<bool>(device->newRenderPipelineStateWithDescriptor(
            searching, options | Option::kFailOnBinaryArchiveMiss, nullptr, &error));
    };
    const auto plain = render("", "");
    // Has to succeed before the loop: in an empty archive the first miss would say nothing about
    // keys.
    ASSERT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(plain, &error));
    for (const auto& change : changes) {
        auto changed = render("", "");
        change(changed);
        // The difference of the two addresses is the index of the change in the list, for the
        // failure message.
        EXPECT_FALSE(found(changed)) << &change - changes.data();
        EXPECT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(changed, &error));
        EXPECT_TRUE(found(changed)) << &change - changes.data();
    }
    // Options that are present but hold no switch must give the same key as absent options.
    auto withoutSwitches = render("", "");
    withoutSwitches.gpuCompilerSPIOptions.emplace();
    EXPECT_TRUE(found(withoutSwitches));
    // The plain program must still be found after all the others have been added beside it.
    EXPECT_TRUE(found(render("", "")));
    // Of these two options, the statistics leave the key as it is, while resource usage asks for
    // another program.
    EXPECT_TRUE(found(render("", ""), Option::kCompilerStatistics));
    EXPECT_FALSE(found(render("", ""), Option::kResourceUsage));

    // Looks a visible function up without compiling it. The function is made anew in each call, so
    // the archive has to recognise it by content.
    const auto compiled = [&](NYQPipelineOptions options) {
        return device->compileVisibleFunction(*function("shade", "type: Visible"),
                                              {.options = NYQFunctionDescriptor::kFailOnBinaryArchiveMiss,
                                               .pipelineOptions = options,
                                               .binaryArchives = {archive}},
                                              &error);
    };
    // Here the archive is passed as the destination, not as a place to search, so this call puts
    // in the program that the next two look for.
    EXPECT_TRUE(device->compileVisibleFunction(*function("shade", "type: Visible"),
                                               {.pipelineOptions = Option::kDebugInstrumentation}, *archive, &error));
    EXPECT_TRUE(compiled(Option::kDebugInstrumentation));
    // The archive holds the function with debug instrumentation; a request without it must not be
    // served that program.
    EXPECT_FALSE(compiled(0));
}

// Compares the request hashes of the programs that pipelines end up with: equal for equal
// descriptors, different once a field changes that the compiler has to see.
TEST_F(Archives, APipelineLibraryKeepsWhatTheCompilerMakesOfTheWholeDescriptor) {
    const NYQPipelineLibrary library{_NYQPipelineCache::initWithFilePath("", false, {})};
    // Each descriptor gets the same library, so what one pipeline compiles is there for the next.
    const auto in = [&](auto descriptor) {
        descriptor.pipelineLibrary = library;
        return descriptor;
    };
    using Hashes = std::set<std::string>;
    // Returns the hashes of both stages as a set, which forgets which stage a hash belongs to. The
    // change is applied after the library is set and before the pipeline is made.
    const auto drawn = [&](auto change) {
        NYQRenderPipelineDescriptor descriptor = in(render("", ""));
        change(descriptor);
        const State state = make(descriptor);
        return Hashes{impl(state).vertex_variant()->request_hash, impl(state).fragment_variant()->request_hash};
    };
    const auto dispatched = [&](auto change) {
        NYQComputePipelineDescriptor descriptor = in(kernel());
        change(descriptor);
        return implOf(create(descriptor)).variant().request_hash;
    };
    const auto unchanged = [](auto&) {};
    const auto checked = [](auto& descriptor) {
        descriptor.gpuCompilerSPIOptions = NYQCompilerOptions{{"enable-bounds-checking", {}}};
    };
    const Hashes plain = drawn(unchanged);
    const std::string plainKernel = dispatched(unchanged);
    // The two calls above have filled the library. With their requests cleared, the repeated calls
    // must leave the count at 0.
    probe.clearRequests();
    EXPECT_EQ(drawn(unchanged), plain);
    EXPECT_EQ(dispatched(unchanged), plainKernel);
    EXPECT_EQ(probe.compileCount(), 0u) << "fresh functions find their programs in the library";

    // Looks at each hash separately, because the switch has to reach both stages. Comparing the
    // sets for inequality would already pass if one of the two had changed.
    for (const std::string& hash : drawn(checked)) {
        EXPECT_FALSE(plain.contains(hash));
    }
    EXPECT_NE(dispatched(checked), plainKernel);
    // Serves both the vertex descriptor and the stage input descriptor. The optional is filled by
    // emplace first, and only then may its layouts be reached through the arrow.
    const auto fetch = [](auto& input) {
        input.emplace().attributes[1] = {NYQAttributeFormat{30}, 4, 2};
        input->layouts[2].stride = 16;
    };
    // Here it is enough that the sets differ, so a stage whose program does not depend on the
    // vertex layout may keep its hash.
    EXPECT_NE(drawn([&](auto& descriptor) { fetch(descriptor.vertexDescriptor); }), plain);
    EXPECT_NE(dispatched([&](auto& descriptor) { fetch(descriptor.stageInputDescriptor); }), plainKernel);
}

// Applications have files in which their programs stand under these keys. If a key changes, that program is compiled
// anew.
TEST_F(Archives, KnowProgramsByTheKeysOfStoredFiles) {
    EXPECT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(kernel(), &error));
    EXPECT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(render("", ""), &error));
    EXPECT_TRUE(archive->addMeshRenderPipelineFunctionsWithDescriptor(meshRender(), 0, &error));
    EXPECT_TRUE(archive->addTileRenderPipelineFunctionsWithDescriptor(tile(), &error));
    for (const char* type : {"Visible", "Intersection"}) {
        // The first letter of the type picks the name: \"Visible\" gives shade, \"Intersection\"
        // gives hit. Names count here, since changing a function can change the key that is
        // expected below.
        const auto callee = function(*type == 'V' ? "shade" : "hit", std::string("type: ") + type);
        EXPECT_TRUE(device->compileVisibleFunction(*callee, {}, *archive, &error));
    }

    std::vector<std::string> keys;
    // Condenses both parts of a key to one short text: identifier first, then driver key, hashed
    // together and cut to 16 hexadecimal digits, which are 8 bytes. Swapping the two updates would
    // change the expected texts without any change of the keys themselves.
    for (const auto& [key, program] : _NYQBinaryArchive::of(*archive).store().programs()) {
        sys::Sha256 digest;
        digest.update(key.identifier.data(), key.identifier.size());
        digest.update(key.driverKey.data(), key.driverKey.size());
        keys.push_back(sys::toHex(digest.finish()).substr(0, 16));
    }
    // The order in which the store lists its programs does not matter, but their number does. Six
    // additions give nine programs, since a pipeline can bring more than one.
    EXPECT_THAT(keys, testing::UnorderedElementsAre("7d03eb832b3f005b", "99e0665b7175ccd0", "30c19df4efef61ba",
                                                    "4c8f2958b547ec64", "323db3839c0ca4a0", "ddd20871c408f387",
                                                    "b3673c4a0423db57", "d333ccfeea285c3f", "9fe62286faf9fb81"));
}

TEST_F(Archives, AddingAlwaysCompilesAndRecordsTheDescriptorFirst) {
    auto descriptor = render();
    descriptor.binaryArchives = {archive};
    make(descriptor);
    EXPECT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(descriptor, &error));
    // The pipeline has already been made from this very descriptor, and adding it compiles all the
    // same: one request from each call gives 2.
    EXPECT_EQ(probe.compileCount(), 2u);

    // An empty descriptor of each of these kinds is refused with code 2 and the name of the
    // function it lacks.
    EXPECT_FALSE(archive->addComputePipelineFunctionsWithDescriptor({}, &error));
    EXPECT_EQ(outcome(), "2 computeFunction must not be nil");
    EXPECT_FALSE(archive->addRenderPipelineFunctionsWithDescriptor({}, &error));
    EXPECT_EQ(outcome(), "2 vertexFunction must not be nil");
    EXPECT_FALSE(archive->addTileRenderPipelineFunctionsWithDescriptor({}, &error));
    EXPECT_EQ(outcome(), "2 tileFunction must not be nil");
    // This failure comes from the compiler and not from a check of the descriptor. The source asks
    // for code 3; the caller gets code 4 with the message unchanged.
    EXPECT_FALSE(archive->addMeshRenderPipelineFunctionsWithDescriptor(
        meshRender("error: {code: 3, message: \"slow\"}"), 0, &error));
    EXPECT_EQ(outcome(), "4 slow");
    // The one descriptor that was added and the four that were refused make 5, so a descriptor is
    // recorded before it is known whether it can be compiled.
    EXPECT_EQ(_NYQBinaryArchive::of(*archive).pipelineDescriptors().size(), 5u);
    // A file that cannot be opened is an error; the caller does not get an empty archive in its
    // place.
    EXPECT_FALSE(device->newBinaryArchiveWithDescriptor({.url = "no such file"}, &error));
}

// Adds a newer compiler that writes to the fixture's archive, and descriptors that ask for the
// same pipelines as the classic helpers. What the compiler makes can therefore be compared with
// the classic calls or written to a file and looked up there.
class NewerCompiler : public Archives {
protected:
    // Tests that wrote no file, or have removed it themselves, make this call fail, and its result
    // is ignored.
    ~NewerCompiler() override { std::remove(path.c_str()); }

    // The name is not checked here. A function that the library lacks shows up when a compiler or
    // an archive resolves the descriptor, and several tests rely on that.
    NYQ4FunctionDescriptorRef named(const std::string& name) const {
        return std::make_shared<NYQ4LibraryFunctionDescriptor>(library, name);
    }
    // Sets the one-byte constant \"level\", so two values give two different functions even under
    // one name. With an empty name, the result keeps the name of the inner function.
    static NYQ4FunctionDescriptorRef specialized(NYQ4FunctionDescriptorRef inner, const std::string& name,
                                                 uint8_t value) {
        auto descriptor = std::make_shared<NYQ4SpecializedFunctionDescriptor>();
        descriptor->functionDescriptor = std::move(inner);
        descriptor->specializedName = name;
        descriptor->constantValues["level"] = {value};
        return descriptor;
    }
    // The graph refers to its entries by name, so each entry's own or specialised name must be one
    // that the graph uses.
    static NYQ4FunctionDescriptorRef stitched(NYQFunctionStitchingGraph graph, NYQ4FunctionDescriptors entries) {
        auto descriptor = std::make_shared<NYQ4StitchedFunctionDescriptor>();
        descriptor->functionGraph = std::move(graph);
        descriptor->functionDescriptors = std::move(entries);
        return descriptor;
    }

    // These values are repeated by hand for the classic kernel in SendsTheKeysOfTheClassicCalls;
    // change both together.
    NYQ4ComputePipelineDescriptor compute4() const {
        NYQ4ComputePipelineDescriptor descriptor;
        descriptor.computeFunctionDescriptor = named("kernel");
        descriptor.maxTotalThreadsPerThreadgroup = 64;
        descriptor.supportBinaryLinking = true;
        return descriptor;
    }
    template <class Descriptor>
    Descriptor drawing() const {
        Descriptor descriptor;
        descriptor.fragmentFunctionDescriptor = named("fragment");
        // Uses attachment 1 and leaves 0 at its defaults, which the classic counterpart writes as
        // {{{}, kBlended}}.
        descriptor.colorAttachments[1] = kBlended;
        descriptor.rasterSampleCount = 4;
        descriptor.alphaToCoverageState = NYQ4State::Enabled;
        // Has to be decided at compile time: the two descriptor types have different members, and
        // with an ordinary condition both branches would have to compile for both.
        if constexpr (std::is_same_v<Descriptor, NYQ4RenderPipelineDescriptor>) {
            descriptor.vertexFunctionDescriptor = named("vertex");
        } else {
            descriptor.objectFunctionDescriptor = named("object");
            descriptor.meshFunctionDescriptor = named("mesh");
            descriptor.payloadMemoryLength = 128;
        }
        return descriptor;
    }
    NYQ4RenderPipelineDescriptor render4() const { return drawing<NYQ4RenderPipelineDescriptor>(); }
    NYQ4MeshRenderPipelineDescriptor mesh4() const { return drawing<NYQ4MeshRenderPipelineDescriptor>(); }
    NYQ4TileRenderPipelineDescriptor tile4() const {
        NYQ4TileRenderPipelineDescriptor descriptor;
        descriptor.tileFunctionDescriptor = named("kernel");
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.threadgroupSizeMatchesTileSize = true;
        return descriptor;
    }

    // The order of the four calls is also the order of the keys that takeKeys returns, so a test
    // that compares them must make its classic pipelines in the same order.
    void makeOneOfEachKind(const NYQ4CompilerTaskOptions& options = {}) {
        EXPECT_TRUE(compiler->newComputePipelineStateWithDescriptor(compute4(), options, &error));
        EXPECT_TRUE(compiler->newRenderPipelineStateWithDescriptor(render4(), options, &error));
        EXPECT_TRUE(compiler->newRenderPipelineStateWithDescriptor(mesh4(), options, &error));
        EXPECT_TRUE(compiler->newRenderPipelineStateWithDescriptor(tile4(), options, &error));
    }

    // Empties the probe as it reads, so the next call returns only the keys of requests sent in
    // between.
    std::vector<std::vector<uint32_t>> takeKeys() {
        std::vector<std::vector<uint32_t>> keys;
        std::ranges::transform(probe.requests(), std::back_inserter(keys), &CompilerRequestRecord::key);
        probe.clearRequests();
        return keys;
    }

    /// What the compiler has made so far, from its file.
    Ref<NYQ4Archive> harvest() {
        // The compiler has this archive as its destination, so writing the archive out saves the
        // compiler's programs. Clearing the probe afterwards lets a test count what is compiled
        // from the loaded archive onwards.
        EXPECT_TRUE(archive->serializeToURL(path, &error));
        probe.clearRequests();
        return device->newArchiveWithURL(path, &error);
    }

    static constexpr NYQRenderPipelineColorAttachmentDescriptor kBlended{.pixelFormat = NYQPixelFormat::RGBA8,
                                                                         .blendingState = NYQBlendingState::Enabled,
                                                                         .rgbBlendOperation = NYQBlendOperation::Min,
                                                                         .writeMask = NYQColorWriteMask::kGreen};
    // The process number keeps test processes that run side by side from overwriting each other's
    // file. Within one process the tests use the same path in turn.
    const std::string path = testing::TempDir() + "harvest-" + std::to_string(getpid());
    const Ref<NYQ4Compiler> compiler =
        device->newCompilerWithDescriptor({.destinationBinaryArchive = archive}, nullptr);
    // In shade, the symbol \"gain\" lies at offset 1 of two constant bytes that are both 0, so a
    // relocation of it must change the second byte and leave the first.
    const Ref<NYQLibrary> library = device->newLibraryWithSource(R"({install_name: "all", functions: [
        {name: "kernel"}, {name: "vertex", type: Vertex}, {name: "fragment", type: Fragment},
        {name: "object", type: Object}, {name: "mesh", type: Mesh},
        {name: "shade", type: Visible, constant_data: [0, 0], data_symbols: [{name: "gain", offset: 1}]},
        {name: "hit", type: Intersection, intersection: {has_function_handle: true}}]})",
                                                                 nullptr);
};

// Both ways of asking must lead to equal keys, or programs stored through one could not be found
// through the other.
TEST_F(NewerCompiler, SendsTheKeysOfTheClassicCalls) {
    makeOneOfEachKind();
    // Must come before takeKeys, which clears the requests it looks at.
    EXPECT_THAT(probe.requests(), Each(Field(&CompilerRequestRecord::useVIRNTInterfaces, true)));
    const auto keys = takeKeys();

    auto compute = kernel();
    compute.maxTotalThreadsPerThreadgroup = 64;
    compute.supportAddingBinaryFunctions = true;
    create(compute);
    // Sets on any classic descriptor what drawing sets on a newer one: attachment 1, 4 samples and
    // alpha to coverage.
    const auto drawn = [&](auto descriptor) {
        descriptor.colorAttachments = {{{}, kBlended}};
        descriptor.rasterSampleCount = 4;
        descriptor.isAlphaToCoverageEnabled = true;
        return descriptor;
    };
    make(drawn(render("", "")));
    auto meshes = drawn(meshRender());
    meshes.payloadMemoryLength = 128;
    make(meshes);
    auto tiles = tile();
    tiles.threadgroupSizeMatchesTileSize = true;
    make(tiles);
    // Compares number, order and content, so a missing or additional request fails as well as a
    // different key.
    EXPECT_EQ(takeKeys(), keys);
}

TEST_F(NewerCompiler, ReflectsWhatTheOptionsAskFor) {
    auto descriptor = render4();
    descriptor.options.shaderReflection = Option::kBindingInfo;
    EXPECT_TRUE(compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, &error)->reflection()->fragment.data);
    // The same descriptor must also bring reflection when its programs come from the file.
    // Harvesting works here because the statement above has already compiled them into the
    // archive.
    EXPECT_TRUE(
        harvest()->newRenderPipelineStateWithDescriptor(descriptor, &error)->reflectionData(NYQRenderStageFragment));
}

TEST_F(NewerCompiler, FunctionDescriptorsNestAndTheFirstErrorWins) {
    // The graph \"inner\" calls shade twice, once as it is and once specialised under the name
    // \"fast\". It then serves as an entry of the graph \"outer\", which is specialised in turn.
    const auto inner = stitched({"inner", {"shade", "fast"}}, {named("shade"), specialized(named("shade"), "fast", 1)});
    // Converts directly, without a compiler, so that the linked functions themselves can be
    // examined.
    Nyxel4To3ConversionUtility conversion(*device, {}, nullptr);
    const NYQLinkedFunctions linked = conversion.createLinkedFunctions(
        {.functionDescriptors = {specialized(stitched({"outer", {"inner"}}, {inner}), "", 1), named("shade")},
         .privateFunctionDescriptors = {specialized(named("hit"), "hit", 1), specialized(named("hit"), "hit", 2)},
         .groups = {{"shading", {named("shade")}}}});
    ASSERT_FALSE(conversion.error());
    // The outermost specialisation has an empty name, so the name of the graph shows through.
    EXPECT_EQ(linked.functions[0]->name(), "outer");
    EXPECT_EQ(linked.privateFunctions[0]->functionType(), NYQFunctionType::Intersection);
    // Both are named hit and differ only in the constant, 1 against 2, which must therefore enter
    // the hash.
    EXPECT_NE(linked.privateFunctions[0]->bitCodeHash(), linked.privateFunctions[1]->bitCodeHash());
    // Two separate descriptors of shade have to give one function, so that a group contains the
    // same object as the list of linked functions.
    EXPECT_THAT(linked.groups.at("shading"), ElementsAre(linked.functions[1]));

    auto descriptor = compute4();
    // The library has neither function of this graph. The error must be about \"first\", the
    // earlier entry, and not be replaced by that of the later one.
    descriptor.staticLinkingDescriptor.functionDescriptors = {
        stitched({"both", {"a", "b"}}, {specialized(named("first"), "a", 0), specialized(named("second"), "b", 0)})};
    EXPECT_FALSE(compiler->newComputePipelineStateWithDescriptor(descriptor, {}, &error));
    EXPECT_THAT(outcome(), testing::EndsWith("first"));

    // Begins after the failures above, so that the four misspelt names below are all that it is
    // expected to hold.
    const sys::Recorder log;
    descriptor.staticLinkingDescriptor = {.privateFunctionDescriptors = {named("misspelt")}};
    EXPECT_FALSE(compiler->newComputePipelineStateWithDescriptor(descriptor, {}, &error));
    descriptor.staticLinkingDescriptor = {.functionDescriptors = {stitched({"graph", {"a"}}, {named("misspelt")})}};
    EXPECT_FALSE(compiler->newComputePipelineStateWithDescriptor(descriptor, {}, &error));
    // A null binary function is refused as well, but names no function and so adds nothing to the
    // four messages.
    const NYQ4PipelineStageDynamicLinkingDescriptor empty{.binaryLinkedFunctions = {nullptr}};
    EXPECT_FALSE(compiler->newComputePipelineStateWithDescriptor(compute4(), &empty, {}, &error));

    auto drawn = render4();
    drawn.fragmentFunctionDescriptor = named("misspelt");
    EXPECT_FALSE(compiler->newRenderPipelineStateWithDescriptor(drawn, {}, &error));
    EXPECT_FALSE(compiler->newBinaryFunctionWithDescriptor({.functionDescriptor = named("misspelt")}, {}, &error));
    // The caller gets a general error here, while the name that is missing goes to the log.
    EXPECT_EQ(outcome(), "1 Internal error creating binary function");
    EXPECT_THAT(log.failures(),
                testing::AllOf(testing::SizeIs(4), testing::Each("The library has no function misspelt")));
    // A compute descriptor is no description of a render pipeline, and is refused although its
    // function exists.
    EXPECT_FALSE(compiler->newRenderPipelineStateWithDescriptor(compute4(), {}, &error));
    // Nothing in this test has reached the compiler: each failure was found while the descriptors
    // were being resolved.
    EXPECT_TRUE(probe.requests().empty());
}

// Follows two binary functions into pipelines: shade, which belongs to the pipelines it is linked
// into, and hit, which is independent of them.
TEST_F(NewerCompiler, BinaryFunctionsLinkIntoPipelines) {
    const auto shade = compiler->newBinaryFunctionWithDescriptor({.functionDescriptor = named("shade")}, {}, &error);
    const auto hit = compiler->newBinaryFunctionWithDescriptor(
        {.functionDescriptor = named("hit"), .options = NYQ4BinaryFunctionDescriptor::kPipelineIndependent}, {},
        &error);
    ASSERT_TRUE(shade && hit);
    using Binary = ZQVQ7TFamilyBinaryFunction;
    // The two kinds are held differently, shade in a dynamic library and hit as an intersection
    // program. Wrapping either again must recover the function's type.
    EXPECT_EQ(Binary::initWithDynamicLibrary(static_cast<Binary&>(*shade).dynamicLibrary())->functionType(),
              NYQFunctionType::Visible);
    EXPECT_EQ(Binary::initWithIntersectionProgram(static_cast<Binary&>(*hit).intersectionProgram())->functionType(),
              NYQFunctionType::Intersection);
    // Possible without a pipeline because hit was made with kPipelineIndependent; the same request
    // for shade is refused below.
    EXPECT_TRUE(device->functionHandleWithBinaryFunction(*hit));

    const NYQ4PipelineStageDynamicLinkingDescriptor linking{.maxCallStackDepth = 3, .binaryLinkedFunctions = {hit}};
    const Pipeline pipeline = compiler->newComputePipelineStateWithDescriptor(compute4(), &linking, {}, &error);
    EXPECT_EQ(implOf(pipeline).loader_runtime_state.max_call_stack_depth, 3u);
    EXPECT_TRUE(pipeline->functionHandleWithBinaryFunction(hit.get()));
    {
        // Lives just for the two calls that are meant to fail. The device refuses shade because it
        // depends on a pipeline, and this pipeline because shade is not linked into it yet.
        const sys::Recorder log;
        EXPECT_FALSE(device->functionHandleWithBinaryFunction(*shade));
        EXPECT_FALSE(pipeline->functionHandleWithBinaryFunction(shade.get()));
    }
    // The relocation is set before shade is linked. Its value 7 then stands at offset 1 of the
    // constants in the extended pipeline, where the library has 0.
    shade->setRelocations({NYQConstantRelocation{"gain", makeData({7})}});
    const Pipeline extended = pipeline->newComputePipelineStateWithBinaryFunctions({&shade, 1}, &error);
    EXPECT_TRUE(extended->functionHandleWithBinaryFunction(shade.get()));
    EXPECT_EQ(implOf(extended).dylib_resources.at(0)->moduleInfo().sections.constants.data[1], 7);

    using Added = NYQ4RenderPipelineBinaryFunctionsDescriptor;
    const State drawn = compiler->newRenderPipelineStateWithDescriptor(render4(), {}, &error),
                meshes = compiler->newRenderPipelineStateWithDescriptor(mesh4(), {}, &error),
                tiles = compiler->newRenderPipelineStateWithDescriptor(tile4(), {}, &error);
    // Pairs each list of additional functions with a pipeline that has the stage and with the one
    // stage where the function should appear.
    const std::tuple<State, NYQRenderStages, std::vector<Ref<NYQ4BinaryFunction>> Added::*> lists[] = {
        {drawn, NYQRenderStageVertex, &Added::vertexAdditionalBinaryFunctions},
        {drawn, NYQRenderStageFragment, &Added::fragmentAdditionalBinaryFunctions},
        {tiles, NYQRenderStageTile, &Added::tileAdditionalBinaryFunctions},
        {meshes, NYQRenderStageObject, &Added::objectAdditionalBinaryFunctions},
        {meshes, NYQRenderStageMesh, &Added::meshAdditionalBinaryFunctions}};
    for (const auto& [state, stage, list] : lists) {
        Added added;
        added.*list = {shade};
        const State extended = state->newRenderPipelineStateWithBinaryFunctions(added, &error);
        // Asks for the handle at every stage in kRenderStages, so a function that landed in a
        // further stage fails as well as one missing from its own.
        for (const RenderStage each : kRenderStages) {
            EXPECT_EQ(bool(extended->functionHandleWithBinaryFunction(shade.get(), bit(each))), bit(each) == stage)
                << stage;
        }
    }
    EXPECT_THAT(probe.requests(), Each(Field(&CompilerRequestRecord::useVIRNTInterfaces, true)));
}

// Starts seven tasks, drops the compiler while they are held back, and then counts what their
// handlers received.
TEST_F(NewerCompiler, ConcurrentTasksOutliveTheCallersCompilerAndCallEachHandlerOnce) {
    std::atomic<unsigned> made = 0, refused = 0;
    const auto count = [&](auto object, Ref<NYQError> failure) {
        made += static_cast<bool>(object);
        refused += static_cast<bool>(failure);
    };
    // Must precede the tasks. Otherwise they could finish before the compiler is released, and the
    // test would show nothing about outliving it.
    probe.hold();
    Ref<NYQ4Compiler> own = device->newCompilerWithDescriptor({}, nullptr);
    // The first five can succeed. The last two cannot: one descriptor has no functions, and the
    // other describes a compute pipeline.
    const NYQ4Compiler::Task tasks[] = {
        own->newComputePipelineStateWithDescriptor(compute4(), {}, count),
        own->newRenderPipelineStateWithDescriptor(mesh4(), {}, count),
        own->newRenderPipelineStateWithDescriptor(tile4(), {}, count),
        own->newBinaryFunctionWithDescriptor({.functionDescriptor = named("hit")}, {}, count),
        own->newDynamicLibrary(*device->newLibraryWithSource(R"({functions: [{name: "f", type: Visible}]})", nullptr),
                               count),
        own->newRenderPipelineStateWithDescriptor(NYQ4RenderPipelineDescriptor(), {}, count),
        own->newRenderPipelineStateWithDescriptor(compute4(), {}, count),
    };
    // Gives up the caller's reference while work is outstanding, so the tasks have to keep alive
    // what they still need.
    own = nullptr;
    EXPECT_NE(tasks[0]->status(), NYQ4CompilerTaskStatus::Finished);
    probe.release();
    // Waiting also protects the counters, which the handlers reach by reference and which end with
    // this test.
    for (const auto& task : tasks) {
        task->waitUntilCompleted();
        EXPECT_EQ(task->status(), NYQ4CompilerTaskStatus::Finished);
    }
    // Five objects and two errors from seven tasks: a handler called twice, or given both an
    // object and an error, would raise one of the sums.
    EXPECT_EQ(made, 5u);
    EXPECT_EQ(refused, 2u);
}

// Each handler starts two further requests and waits for them. This would hang if a task held on
// to something those requests need while its handler runs.
TEST_F(NewerCompiler, AHandlerMayWaitForAnotherRequestWhateverBecameOfItsOwn) {
    const sys::Recorder log;  // Of the functions that are missing.
    auto missing = compute4();
    missing.computeFunctionDescriptor = named("misspelt");
    std::atomic<unsigned> retried = 0;
    const auto retry = [&](const auto&, const Ref<NYQError>&) {
        const auto count = [&](const auto& object, const Ref<NYQError>&) { retried += static_cast<bool>(object); };
        compiler->newComputePipelineStateWithDescriptor(compute4(), {}, count)->waitUntilCompleted();
        compiler->newBinaryFunctionWithDescriptor({.functionDescriptor = named("shade")}, {}, count)
            ->waitUntilCompleted();
    };
    // One request succeeds and three fail in different ways, since a failure may call its handler
    // along another path than a success.
    const NYQ4Compiler::Task tasks[] = {
        compiler->newComputePipelineStateWithDescriptor(compute4(), {}, retry),
        compiler->newComputePipelineStateWithDescriptor(missing, {}, retry),
        compiler->newRenderPipelineStateWithDescriptor(NYQ4RenderPipelineDescriptor(), {}, retry),
        compiler->newBinaryFunctionWithDescriptor({.functionDescriptor = named("misspelt")}, {}, retry),
    };
    for (const auto& task : tasks) {
        task->waitUntilCompleted();
    }
    // Four handlers with two successful requests each give 8, whether or not the handler's own
    // request succeeded.
    EXPECT_EQ(retried, 8u);
}

TEST_F(NewerCompiler, SpecialisesAtOnceAndPassesAFailureOn) {
    auto open = render4();
    // Leaves the format of attachment 1 open, which render4 then fills in through the
    // specialisation.
    open.colorAttachments[1].pixelFormat = NYQPixelFormatUnspecialized;
    const State pipeline = compiler->newRenderPipelineStateWithDescriptor(open, {}, &error);
    State result;
    // Stores both values each time, so a failure also clears the pipeline left by the call before.
    // They may be read once waitUntilCompleted has returned.
    const auto keep = [&](State made, Ref<NYQError> failure) { std::tie(result, error) = std::tie(made, failure); };
    compiler->newRenderPipelineStateBySpecializationWithDescriptor(render4(), *pipeline, keep)->waitUntilCompleted();
    EXPECT_TRUE(result && result != pipeline);
    // A tile descriptor cannot specialise a render pipeline, and the handler has to receive that
    // as an error without a pipeline.
    compiler->newRenderPipelineStateBySpecializationWithDescriptor(tile4(), *pipeline, keep)->waitUntilCompleted();
    EXPECT_TRUE(!result && error);
}

TEST_F(NewerCompiler, ItsArchiveFindsWhatWasHarvestedAndCompilesNothingElse) {
    const NYQ4BinaryFunctionDescriptor fast{.functionDescriptor = specialized(named("shade"), "fast", 1)};
    const NYQ4BinaryFunctionDescriptor hit{.functionDescriptor = named("hit"),
                                           .pipelineOptions = {.shaderValidation = NYQShaderValidation::Enabled}};
    // Uses the specialised function inside a graph too, so the archive has to tell \"fast\" alone
    // from \"both\", which contains it.
    const NYQ4BinaryFunctionDescriptor both{
        .functionDescriptor = stitched({"both", {"shade", "fast"}}, {named("shade"), fast.functionDescriptor})};
    // A tile pipeline whose function is of the fragment type, beside the one that
    // makeOneOfEachKind builds with a kernel.
    auto pixelTile = tile4();
    pixelTile.tileFunctionDescriptor = named("fragment");
    makeOneOfEachKind();
    compiler->newRenderPipelineStateWithDescriptor(pixelTile, {}, &error);
    compiler->newBinaryFunctionWithDescriptor(fast, {}, &error);
    compiler->newBinaryFunctionWithDescriptor(both, {}, &error);
    compiler->newBinaryFunctionWithDescriptor(hit, {}, &error);
    // Harvesting clears the probe, so the count of 0 further down covers all the lookups from here
    // on.
    const Ref<NYQ4Archive> loaded = harvest();

    EXPECT_TRUE(loaded->newComputePipelineStateWithDescriptor(compute4(), &error));
    EXPECT_TRUE(loaded->newRenderPipelineStateWithDescriptor(render4(), &error));
    EXPECT_TRUE(loaded->newRenderPipelineStateWithDescriptor(tile4(), &error));
    EXPECT_TRUE(loaded->newRenderPipelineStateWithDescriptor(pixelTile, &error)) << outcome();
    EXPECT_EQ(loaded->newBinaryFunctionWithDescriptor(fast, &error)->name(), "fast");
    EXPECT_TRUE(loaded->newBinaryFunctionWithDescriptor(both, &error)) << outcome();
    EXPECT_TRUE(loaded->newBinaryFunctionWithDescriptor(hit, &error));
    // A compiler can search a loaded archive, too, and passes over a null entry before it.
    EXPECT_TRUE(
        compiler->newRenderPipelineStateWithDescriptor(render4(), {.lookupArchives = {nullptr, loaded}}, &error));

    // What a compiler finds there goes to its own archive, too.
    const Ref<NYQBinaryArchive> next = device->newBinaryArchiveWithDescriptor({}, nullptr);
    EXPECT_TRUE(device->newCompilerWithDescriptor({.destinationBinaryArchive = next}, nullptr)
                    ->newComputePipelineStateWithDescriptor(compute4(), {.lookupArchives = {loaded}}, &error));
    // The program came from the loaded archive, yet the new one now holds it.
    EXPECT_EQ(_NYQBinaryArchive::of(*next).store().programs().size(), 1u);

    // The stored pipeline has 4 samples, so 2 must miss. The archive reports code 5 and does not
    // compile.
    auto other = render4();
    other.rasterSampleCount = 2;
    EXPECT_FALSE(loaded->newRenderPipelineStateWithDescriptor(other, &error));
    EXPECT_EQ(error->code(), 5);
    const sys::Recorder log;
    // Three ways to miss: shade was stored only specialised or within a graph, \"fast\" was stored
    // with the constant 1 and not 2, and the last name is not in the library.
    for (const auto& missing : {named("shade"), specialized(named("shade"), "fast", 2), named("misspelt")}) {
        EXPECT_FALSE(loaded->newBinaryFunctionWithDescriptor({.functionDescriptor = missing}, &error));
    }
    EXPECT_EQ(outcome(), "1 Internal error looking up binary function");

    // The file is removed after loading and before the first lookup, so the lookup can only
    // succeed from what was already read.
    const Ref<NYQ4Archive> orphaned = device->newArchiveWithURL(path, &error);
    std::remove(path.c_str());
    EXPECT_TRUE(orphaned->newBinaryFunctionWithDescriptor(hit, &error)) << "read once";
    EXPECT_FALSE(device->newArchiveWithURL(path, &error));
    EXPECT_EQ(probe.compileCount(), 0u);
    // Stands after the count because a mesh pipeline sends a request for its analysis even when
    // its programs are found.
    EXPECT_TRUE(loaded->newRenderPipelineStateWithDescriptor(mesh4(), &error));
}

// Rewrites a harvested file so that its programs have identifiers but no driver keys, then looks
// up one program that can do without and one that cannot.
TEST_F(NewerCompiler, AnArchiveFromBeforeProgramsHadKeysLoadsAndIsCompiledAnew) {
    const NYQ4BinaryFunctionDescriptor hit{.functionDescriptor = named("hit")};
    compiler->newComputePipelineStateWithDescriptor(compute4(), {}, &error);
    compiler->newBinaryFunctionWithDescriptor(hit, {}, &error);
    harvest();
    ProgramStore written(ProgramStore::Kind::BinaryArchive), earlier(ProgramStore::Kind::BinaryArchive);
    ASSERT_TRUE(written.read(path, nullptr));
    for (const auto& [key, program] : written.programs()) {
        // Only the identifier is passed on, so the driver key of each entry stays empty.
        earlier.add({key.identifier}, program);
    }
    // Goes to the path that was just read, so the archive loaded below sees the older form.
    ASSERT_TRUE(earlier.write(path, nullptr));

    const Ref<NYQ4Archive> loaded = device->newArchiveWithURL(path, &error);
    ASSERT_TRUE(loaded) << outcome();
    EXPECT_TRUE(loaded->newBinaryFunctionWithDescriptor(hit, &error)) << "its identifier covers its key";
    // Without its driver key the program cannot be matched to this descriptor, so it counts as
    // missing and is not handed out on the identifier alone.
    EXPECT_FALSE(loaded->newComputePipelineStateWithDescriptor(compute4(), &error));
    EXPECT_EQ(error->code(), 5);
    // The same archive is no obstacle for a compiler: it misses there and compiles. The count of 1
    // also shows that the lookup of hit compiled nothing.
    EXPECT_TRUE(compiler->newComputePipelineStateWithDescriptor(compute4(), {.lookupArchives = {loaded}}, &error));
    EXPECT_EQ(probe.compileCount(), 1u);
}

}  // namespace
}  // namespace ZQV
