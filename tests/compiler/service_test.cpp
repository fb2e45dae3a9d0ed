/*
 * Compiles small functions written as text descriptions and checks the replies, the failures and
 * the requests made on the way. CompiledFunction is the short path from a key and source to a
 * parsed reply; other tests call Compiler with a callback, and CompilerProbe records or alters the
 * traffic with the service. Callbacks that write into locals belong to synchronous requests,
 * except in one test, which waits for the work queue instead. The remaining tests cover archives,
 * libraries and the compiler's setup from files and process settings.
 */
#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/keys/zqvs_user_keys.h"
#include "compiler/zqva_compiler_target.h"
#include "hardware/texture/zqvs_constant_sampler.h"
#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/function_reflection.h"
#include "platform/compiler_service/probe.h"
#include "platform/nyxel/binary_archive.h"
#include "platform/nyxel/bundle.h"
#include "platform/nyxel/library.h"
#include "platform/nyxel/pipeline_script.h"
#include "platform/system/host.h"
#include "platform/system/work_queue.h"
#include "programs/factory/zqva_binary_archive.h"
#include "tests/support/compiled_function.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <random>

namespace ZQV {
namespace {

using test::CompiledFunction;
using testing::_;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;
using Token = _ZQKStreamToken;
using Source = CompilerRequestRecord::Source;
using Triple = std::array<uint32_t, 3>;
namespace fs = std::filesystem;

// The process id in the name keeps test processes that run at once apart. Two of these alive in
// one process would share the folder, and the first to go would delete the other's files.
struct TemporaryFolder {
    TemporaryFolder() { fs::create_directories(path); }
    ~TemporaryFolder() { fs::remove_all(path); }
    const fs::path path = fs::temp_directory_path() / ("nyxel-compiler-" + std::to_string(getpid()));
};

// Keeps the table's order, so a whole table can be compared at once. The vector must not be null,
// and FlatBuffers returns null for a vector field that is absent.
std::vector<Triple> triples(const flatbuffers::Vector<flatbuffers::Offset<metadata::Binding>>* bindings) {
    std::vector<Triple> result;
    for (const metadata::Binding* binding : *bindings) {
        result.push_back({binding->kind(), binding->slot(), binding->index()});
    }
    return result;
}

TEST(CompilerService, DerivesAConsistentReplyAndLetsTheDescriptionOverrideIt) {
    ComputeProgramKey key;
    key.cs.maxTotalThreadsPerThreadgroup = 256;
    const std::string source = R"({name: "scale", buffers: [0, 5], textures: [{slot: 2}], samplers: [1],
        constants: [{kind: 44, words: 2}, {kind: 43, slot: 2}], calls: ["clamp", "helper"], common_bytes: 8,
        program: {temporary_registers: 24}, compute: {any_threadgroup_size: false}})";
    const CompiledFunction kernel(key, source, {R"({name: "helper", type: Visible, program: {spill_bytes: 64}})"});
    const ZQKDeserializedReply& reply = kernel.reply();
    const metadata::ProgramInfo& program = reply.programInfo();

    // Buffers 0 and 5 come from the description; 56, 58 and 63 are there without being named in
    // it. The index rises by two per buffer. Among the constants, the first has two words, so the
    // second begins at index 2.
    EXPECT_THAT(triples(program.buffers()),
                ElementsAre(Triple{0, 0, 0}, Triple{0, 5, 2}, Triple{0, 56, 4}, Triple{0, 58, 6}, Triple{0, 63, 8}));
    EXPECT_THAT(triples(program.driver_constants()), ElementsAre(Triple{44, 0, 0}, Triple{43, 2, 2}));
    // The second load starts where the buffers' indices end: five buffers of two make 10.
    EXPECT_EQ(program.loads()->Get(1)->destination(), 10u);
    EXPECT_EQ(program.temporary_registers(), 24u);
    EXPECT_EQ(reply.linkerRoot().compute()->max_threads_per_threadgroup(), 256u);
    EXPECT_FALSE(reply.linkerRoot().compute()->any_threadgroup_size());
    EXPECT_EQ(reply.linkerInfo().entry_offset() % 64, 0u);
    EXPECT_EQ(reply.section(ReplySection::Text).relocations.size(), 3u) << "the common data's halves, and one call";
    EXPECT_EQ(reply.linkerInfo().visible_functions()->Get(0)->offset(),
              reply.symbolValue(ReplySection::Text, "helper"));
    EXPECT_EQ(reply.getBackendMetadataFBPtr("helper@md")->program()->spill_bytes(), 64u);

    // Compiling is repeatable: the same key and source give identical images. A key that differs
    // only in its thread limit must still change the code.
    EXPECT_EQ(*CompiledFunction(key, source).image(), *CompiledFunction(key, source).image());
    EXPECT_FALSE(std::ranges::equal(CompiledFunction(key, source).reply().bytes(ReplySection::Text),
                                    CompiledFunction(ComputeProgramKey(), source).reply().bytes(ReplySection::Text)));
}

TEST(CompilerService, AnswersEveryKindOfKeyThatIsNotPrecompiled) {
    const auto stage = [](const ProgramKey& key, const std::string& type) {
        return CompiledFunction(key, R"({name: "f", varyings: [{name: "uv", components: 2}], type: )" + type + "}");
    };
    EXPECT_EQ(stage(VertexProgramKey({"abcde", "x"}), "Vertex").reply().linkerRoot().vertex()->output_words(), 6u);
    EXPECT_TRUE(stage(MeshProgramKey({}, false, false, {"", "x"}), "Mesh").reply().linkerRoot().mesh());
    EXPECT_TRUE(stage(ObjectProgramKey(), "Object").reply().linkerRoot().object());
    EXPECT_EQ(stage(FragmentProgramKey(), "Fragment").reply().programRoot().fragment()->iterations()->size(), 1u);
    EXPECT_FALSE(stage(TileProgramKey(), "Kernel").reply().linkerRoot().compute());
    EXPECT_TRUE(stage(DynamicLibraryKey(), "Visible").reply().symbolValue(ReplySection::Text, "f"));
    // Each of these ends the process unless it gets a reply that passes the driver's checks.
    CompiledFunction{BlitFragmentProgramKey()};
    // The braces matter: with parentheses this line would declare a function named
    // BlitVertexProgramKey and compile nothing.
    CompiledFunction{BlitVertexProgramKey()};
    CompiledFunction{BlitComputeProgramKey()};
    CompiledFunction{TensorBlitProgramKey()};
    CompiledFunction{controlFlowPredicateKey(1)};
}

TEST(CompilerService, AgreesWithTheDriverOnTheNamesOfFramebufferFunctions) {
    std::mt19937 random(1);
    for (int round = 0; round < 40; ++round) {
        // bit_cast needs the array to have exactly the state's size, 24 bytes. The seed is fixed
        // and a braced list is evaluated from left to right, so each run tries the same 40 keys
        // and a failure can be repeated.
        const std::array<uint32_t, 6> words{
            512, 0, uint32_t(random()), uint32_t(random()), uint32_t(random()), uint32_t(random())};
        const StatelessPSODynamicLibraryKey key(std::bit_cast<_ZQKStatelessPSODynamicLibraryStateVAV>(words));
        EXPECT_TRUE(CompiledFunction(key).reply().symbolValue(ReplySection::Text, key.functionName()))
            << key.functionName();
    }
}

TEST(CompilerService, RefusesMalformedKeys) {
    const Compiler compiler = test::newCompiler();
    // These words go straight to the service instead of through a key class. The first stream is
    // empty, and it too must get an error reply.
    const std::vector<uint32_t> streams[] = {
        {},
        {0x11C},
        {0x1FF, 0x60},
        {0x111, 0x60},
        {0x111, 0x34A, 5, 0x60},
        {0x111, 0x949, 5, 0x60},
        {0x111, 0x349, 5, 0, 0x60},
        {0x108, 0x54F, 0, 0, 1, 0x60},
    };
    for (const auto& words : streams) {
        compiler.service().compileRequest(
            makeData(words.data(), 4 * words.size()), nullptr, true,
            [](const auto& reply) { EXPECT_EQ(reply.error, NYQCompilerError::FatalError); });
    }
}

TEST(CompilerService, IntersectionFunctionsGiveArraysWithinThePipelinesArray) {
    NYQCompileFunctionRequestData request{.sync = true, .function = test::newFunction(R"({name: "trace"})")};
    // Two variants are asked for, so the member named sphere is itself an array, holding two
    // replies.
    request.visibleFunctions = {test::newFunction(R"({name: "sphere", type: Intersection, intersection_variants: 2})")};
    test::newCompiler().compileProgram<ZQKReplyArray>(
        ComputeProgramKey(), request, nullptr, [](const auto& array, auto&) {
            ASSERT_EQ(array.getDebugStringAvailableNames(), R"("sphere", "trace")");
            ZQKReplyArray inner;
            ZQKDeserializedReply reply;
            ASSERT_TRUE(inner.deserialize(*array.memberWithName("sphere")));
            ASSERT_EQ(inner.members().size(), 2u);
            ASSERT_TRUE(reply.deserialize(inner.members()[1]));
            EXPECT_TRUE(reply.linkerRoot().intersection());
        });
}

TEST(ConstantSampler, IsWhatTheInterfaceMakesOfTheSameMembers) {
    using Mode = NYQSamplerAddressMode;
    using Filter = NYQSamplerMinMagFilter;
    // Three samplers: one left at its defaults, one with many members set, and one with the mag
    // filter alone. The numbers are raw codes; border_color 2 must come out as OpaqueWhite and
    // compare_code 3 as LessEqual.
    const CompiledFunction kernel(ComputeProgramKey(), R"({name: "k", constant_samplers: [{}, {min_filter: 1,
        mip_filter: 2, max_anisotropy: 4, s_address_mode: 1, t_address_mode: 2, r_address_mode: 4, border_color: 2,
        reduction_mode: 1, normalized_coordinates: true, lod_min_clamp: 1, lod_max_clamp: 8, lod_bias: 0.5,
        compare_code: 3}, {mag_filter: 1}]})");
    const auto& samplers = *kernel.reply().linkerInfo().constant_samplers();
    const SamplerDescriptor actual = samplerDescriptorFrom(*samplers.Get(1));
    const SamplerDescriptor expected = SamplerDescriptor::from({.minFilter = Filter::Linear,
                                                                .mipFilter = NYQSamplerMipFilter::Linear,
                                                                .maxAnisotropy = 4,
                                                                .sAddressMode = Mode(1),
                                                                .tAddressMode = Mode(2),
                                                                .rAddressMode = Mode(4),
                                                                .borderColor = NYQSamplerBorderColor::OpaqueWhite,
                                                                .reductionMode = NYQSamplerReductionMode::Minimum,
                                                                .lodMinClamp = 1,
                                                                .lodMaxClamp = 8,
                                                                .lodBias = 0.5f,
                                                                .compareFunction = NYQCompareFunction::LessEqual});
    // Neither is less than the other, which is how equality is expressed through operator< alone.
    EXPECT_FALSE(actual < expected || expected < actual);
    EXPECT_EQ(samplerDescriptorFrom(*samplers.Get(2)).state, SamplerDescriptor::kMagFilter(Filter::Linear));
}

using Outcome = std::pair<NYQCompilerError, std::string>;

// The last argument asks for a synchronous compile and must stay false, because the callback
// writes to a local of this function. If the callback never runs, the initial "no answer" is
// returned and shows up in the comparison.
Outcome compileNow(const Compiler& compiler, const ProgramKey& key) {
    Outcome outcome{NYQCompilerError::FatalError, "no answer"};
    compiler.compileProgram(key, {}, [&](auto&, auto error, auto& message) { outcome = {error, message}; }, false);
    return outcome;
}

TEST(CompileRequests, OnlyPrecompiledKeysComeFromTheDriverShaderFile) {
    const Compiler compiler = test::newCompiler();
    const CompilerProbe probe;
    compileNow(compiler, BVHBuilderProgramKey(5));
    // The extra flag makes this a different key from plain 5. It is not among the precompiled
    // programs, so it goes to the compiler, as the sparse key 99 does.
    compileNow(compiler, BVHBuilderProgramKey(5 | BVHKernelWord::kVerify));
    compileNow(compiler, BlitSparseProgramKey(99));
    const auto from = [](Source source) { return testing::Field(&CompilerRequestRecord::source, source); };
    EXPECT_THAT(probe.requests(),
                ElementsAre(from(Source::PipelineCache), from(Source::Compiled), from(Source::Compiled)));
}

TEST(CompileRequests, EveryFailureGetsACodeAndAMessage) {
    using enum NYQCompilerError;
    const Compiler compiler = test::newCompiler();
    CompilerProbe probe;
    const BlitVertexProgramKey key;
    // An empty message is replaced by the standard text, while the code is kept. Each setting of
    // the probe is followed by one compile of the same key, so the steps must stay in pairs.
    probe.fail(Timeout, "");
    EXPECT_EQ(compileNow(compiler, key), Outcome(Timeout, kInternalCompilationError));
    // No error but also no image counts as a failure: the code becomes CompilationError and the
    // given message is kept.
    probe.fail(NoError, "a warning, but no image");
    EXPECT_EQ(compileNow(compiler, key), Outcome(CompilationError, "a warning, but no image"));
    probe.replaceImage(makeData({1, 2, 3}));
    EXPECT_EQ(compileNow(compiler, key), Outcome(CompilationError, kInternalCompilationError));
    probe.replaceDescription(R"({error: {code: 7, message: "odd"}})", Token::BlitVertex);
    EXPECT_EQ(compileNow(compiler, key), Outcome(NYQCompilerError{7}, "odd"));

    // This key must come without pipeline options. The check ends the process, so the call runs in
    // a child process. The text matched is the checked expression itself, and rewording that
    // expression means changing this line too.
    EXPECT_DEATH(compiler.compileProgram<ZQKDeserializedReply>(key, {.pipelineOptions = 1}, nullptr, {}),
                 "!requestData.frameworkData && !requestData.pipelineOptions");
}

TEST(CompileRequests, AnAsynchronousReplyArrivesOnAnotherThreadOnceReleased) {
    CompilerProbe probe;
    // Must come before the compile, or the reply could arrive before the check that nothing has
    // run yet.
    probe.hold();
    // Atomic because the replying thread writes it while this one may read it. A default id stands
    // for no thread, so it shows that the callback hasn't run.
    std::atomic<std::thread::id> thread;
    test::newCompiler().compileProgram(
        BlitVertexProgramKey(), {}, [&](auto&&...) { thread = std::this_thread::get_id(); }, true);
    probe.waitForRequests(1);
    EXPECT_EQ(thread.load(), std::thread::id());
    probe.release();
    // The callback refers to the local above, so the queue must be idle before the value is read
    // and the test returns.
    sys::waitUntilIdle();
    EXPECT_THAT(thread.load(), testing::Not(testing::AnyOf(std::thread::id(), std::this_thread::get_id())));
}

TEST(CompileRequests, ArchivesMakeARoundTripAndRefuseDamage) {
    const TemporaryFolder folder;
    const std::string path = folder.path / "archive";
    const Compiler compiler = test::newCompiler();
    const auto compile = [&](const char* source, NYQCompileFunctionRequestData request) {
        request.sync = true;
        request.function = test::newFunction(source);
        request.virScript = newPipelineScript(NYQComputePipelineDescriptor());
        CompileFunctionReplyMetadata result;
        compiler.compileProgram<ZQKDeserializedReply>(ComputeProgramKey(), request, nullptr,
                                                      [&](auto&, auto& metadata) { result = metadata; });
        return result;
    };
    const auto written = makeRef<ZQVQ7TFamilyBinaryArchive>();
    const auto first = compile(R"({name: "a", buffers: [3], written_buffers: [4], samplers: [5],
                                   textures: [{slot: 1}, {slot: 2, written: true}]})",
                               {.destinationBinaryArchive = written});
    // Statistics come with a real compile. The archive hit below must have none, which shows that
    // nothing was compiled again.
    EXPECT_TRUE(first.compileTimeStatistics);
    EXPECT_FALSE(first.reflectionData);
    ASSERT_TRUE(written->serializeToURL(path, nullptr));

    const auto loaded = makeRef<ZQVQ7TFamilyBinaryArchive>();
    ASSERT_TRUE(loaded->initWithDescriptor({path}, nullptr));
    const NYQCompileFunctionRequestData lookup{.binaryArchives = {loaded}, .pipelineOptions = 0x10007};
    // The same function with its members in another order still hits, so a lookup doesn't depend
    // on how the text is arranged.
    const auto hit = compile(R"({textures: [{slot: 1}, {slot: 2, written: true}],
                                 samplers: [5], written_buffers: [4], buffers: [3], name: "a"})",
                             lookup);
    EXPECT_EQ(hit.error, NYQCompilerError::NoError);
    EXPECT_FALSE(hit.compileTimeStatistics);
    const NYQFunctionReflectionInternal reflection(hit.reflectionData);
    EXPECT_EQ(reflection.options, 0x10003u);
    using Type = NYQFunctionReflectionInternal::ArgumentType;
    EXPECT_THAT(reflection.arguments,
                ElementsAre(FieldsAre(Type::Buffer, 3, false, _), FieldsAre(Type::Buffer, 4, true, _),
                            FieldsAre(Type::Texture, 1, false, _), FieldsAre(Type::Texture, 2, true, _),
                            FieldsAre(Type::Sampler, 5, false, _)));
    // Buffer 4 in place of 3 makes it another function, and with this lookup a miss is returned as
    // an error.
    EXPECT_EQ(compile(R"({name: "a", buffers: [4]})", lookup).error, NYQCompilerError::ArchiveMiss);

    // Opening for reading and writing keeps the contents, where writing alone would empty the
    // file. One byte in the middle is overwritten, and the temporary stream closes at the end of
    // the statement, so the change is in the file before the archive is opened.
    std::fstream(path, std::ios::in | std::ios::out).seekp(fs::file_size(path) / 2).put('\xA5');
    Ref<NYQError> error;
    EXPECT_FALSE(makeRef<ZQVQ7TFamilyBinaryArchive>()->initWithDescriptor({path}, &error));
    EXPECT_THAT(error->localizedDescription(), HasSubstr("damaged"));
}

TEST(CompileRequests, ArchivesCountAsUsage) {
    // The host's bundle is global to the process; changing it in a child leaves the other tests as
    // they were.
    test::runInChildProcess([] {
        sys::host().mainBundle = {"/Applications/Game", "org.example.game", "1.5", {}};
        const Ref<ZQVDeviceBase> device = newTestDevice();
        ZQVATelemetry& telemetry = Device::of(*device).telemetry;
        const Compiler compiler = test::newCompiler(&telemetry);
        NYQCompileFunctionRequestData request{.binaryArchives = {makeRef<ZQVQ7TFamilyBinaryArchive>()}};
        compiler.prepareRequest(BlitVertexProgramKey(), request);
        EXPECT_TRUE(telemetry.usage().has(Usage::BinaryArchiveRead));
        EXPECT_FALSE(telemetry.usage().has(Usage::BinaryArchiveWrite));
        // The order matters: the write flag has to be seen absent before the archive becomes a
        // destination as well.
        request.destinationBinaryArchive = request.binaryArchives[0];
        compiler.prepareRequest(BlitVertexProgramKey(), request);
        EXPECT_TRUE(telemetry.usage().has(Usage::BinaryArchiveWrite));
    });
}

TEST(Libraries, RefuseBadSourceAndBadData) {
    Ref<NYQError> error;
    EXPECT_FALSE(_NYQLibrary::initWithSource(nullptr, R"({functions: [{nmae: "f"}]})", &error));
    EXPECT_THAT(error->localizedDescription(), HasSubstr("nmae"));

    const NYQData data = _NYQLibrary::initWithSource(nullptr, R"({functions: [{name: "f"}]})", &error)->libraryData();
    EXPECT_THAT(_NYQLibrary::initWithData(nullptr, data, &error)->functionNames(), ElementsAre("f"));
    // Half of valid data must be refused, not read as a smaller library.
    EXPECT_FALSE(_NYQLibrary::initWithData(nullptr, makeData(data->data(), data->size() / 2), &error));
}

TEST(CompilerSetup, StatusVariablesReachTheCompilerOnlyWithInternalDiagnostics) {
    const test::ScopedEnvironment status("ZQK_ENABLE_STATUS_FILE", "1");
    const auto plain = compilerConfiguration(kQ7TRevisionA0, "/res");
    ASSERT_EQ(plain.targetData->size(), 112u);
    using Head = std::array<uint32_t, 4>;
    EXPECT_EQ(loadUnaligned<Head>(plain.targetData->data()), (Head{0x10020, 96, 4, 1024}));

    sys::host().compilerDiagnostics = true;
    sys::host().processName = "my app";
    const auto internal = compilerConfiguration(kQ7TRevisionA0, "/res");
    // The path /res starts at byte 108 and its 4 bytes end at 112, the size of the plain data. The
    // diagnostics follow it directly, names and values in turn, each ended by a line feed. The
    // space in the process name becomes an underscore.
    EXPECT_EQ(std::string(internal.targetData->begin() + 108, internal.targetData->end()),
              "/resZQK_CLIENT_PROCESS_NAME\nzqk_status_my_app\nZQK_ENABLE_STATUS_FILE\n1\n");
    // The status settings must change the cache's id as well, or both configurations would share
    // cached results.
    EXPECT_NE(internal.cacheUUID, plain.cacheUUID);
}

TEST(CompilerSetup, ReportsWhatTheBundleLacks) {
    const TemporaryFolder folder;
    const fs::path resources = folder.path / "Resources";
    const fs::path installed = fs::path(NYQBundle::systemDriverPath()) / "Resources";
    fs::create_directory(resources);
    std::ofstream(folder.path / "Info") << "BundleIdentifier = test\nBundleExecutable = none\n";
    const NYQBundle* bundle = NYQBundle::open(folder.path);
    ASSERT_TRUE(bundle);
    // Returns what creating a compiler wrote to standard error. Success and silence must go
    // together: a report means that no compiler was made.
    const auto reportOf = [&](ZQKTargetArch architecture = kQ7TRevisionA0) {
        bool created = false;
        const std::string report = test::captureStandardError(
            [&] { created = Compiler::create(bundle, targetDeviceInfo(architecture), nullptr) != nullptr; });
        EXPECT_EQ(created, report.empty());
        return report;
    };

    EXPECT_THAT(reportOf(), HasSubstr("for extension q7t_a0!!!"));
    // From here each step supplies what the last report lacked, so the order is fixed: no shader
    // file, an unreadable one, a good one without the runtime library, then both.
    std::ofstream(resources / "ds.q7t_a0") << "rubbish";
    EXPECT_THAT(reportOf(), HasSubstr("unable to load precompiled driver shaders"));
    // The rubbish file is still there, and without overwrite_existing the copy would throw.
    fs::copy(installed / "ds.q7t_a0", resources, fs::copy_options::overwrite_existing);
    EXPECT_THAT(reportOf(), testing::ContainsRegex("runtime couldn't be found.*Compiler setup failed"));
    fs::copy(installed / "nyxel_rt.nyxellib", resources);
    EXPECT_EQ(reportOf(), "");
    EXPECT_THAT(reportOf(0), HasSubstr("driver shader binary file not found"));
}

}  // namespace
}  // namespace ZQV
