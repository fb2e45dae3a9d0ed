#include "programs/driver/zqvs_emulation_table.h"
#include "programs/variants/zqvs_user_intersection_program.h"
#include "tests/programs/variant_fixture.h"
#include "tests/support/process.h"
#include "tests/support/test_image.h"

namespace ZQV {
namespace {

using Bytes = std::vector<uint8_t>;

class IntersectionProgram : public VariantTest {
protected:
    struct Result {
        const IntersectionProgramVariantSet* set;
        NYQCompilerError error;
        std::string message;
    };

    static Bytes image(const std::string& program = "", const std::string& linker = "", bool hasHandle = true) {
        return test::TestImage(
                   program, linker,
                   "intersection: {user_payload_bytes: 20, user_payload_alignment: 16, has_function_handle: " +
                       std::string(hasHandle ? "true}" : "false}"))
            .build();
    }

    /// Compiles, whether the program has been compiled before or not.
    Result signal(UserIntersectionProgram& target, const std::vector<Bytes>& images, NYQCompilerError error = {}) {
        std::vector<std::pair<std::string, Bytes>> members;
        for (const Bytes& member : images) {
            members.emplace_back("m" + std::to_string(members.size()), member);
        }
        const Bytes array = ImageBuilder::buildArray(members);
        ZQKReplyArray replies;
        EXPECT_TRUE(replies.deserialize(array));

        const auto entry = target.findOrCreateEntry(key, true).entry;
        CompileFunctionReplyMetadata metadata;
        metadata.error = error;
        entry->signalPending(core, *function, replies, metadata);
        Result result;
        entry->waitOrNotify(false, [&](const auto* set, NYQCompilerError code, const std::string& message) {
            result = {set, code, message};
        });
        return result;
    }

    StateLoadTrace run(const BufferView& code) {
        return test::traceStateLoad(bytesAt(code.gpuAddress),
                                    {.readMemory = [&](GpuAddress at) { return read(at); },
                                     .readConstantSpace = [](uint64_t at) { return at % 8 ? 0u : 0x1000u; }});
    }

    const Ref<NYQFunction> function = test::newFunction(R"({name: "hit", type: Intersection})");
    const UserIntersectionProgramKey key{false, false, {}, 0, std::nullopt};
    UserIntersectionProgram program;
};

TEST_F(IntersectionProgram, ASetAllowsForTheCallDepth) {
    EXPECT_EQ(program.getOrCreatePipelineSet(core, 4, 0), nullptr);
    signal(program, {image("base_spill_bytes: 64, spill_bytes: 320, base_ipr_bytes: 16, ipr_bytes: 48"), image()});
    const auto set = program.getOrCreatePipelineSet(core, 4, 0);
    DynamicLoader::RuntimeState& first = set->runtimeState(0);
    EXPECT_EQ(std::pair(first.total_spill_buffer_bytes, first.total_ipr_buffer_bytes), std::pair(1088u, 208u));
    EXPECT_EQ(first.ray_payload_size_align.scs_layout.per_ray_user_payload_size, 32);
    set->runtimeState(1).tls_alloc_size = 32;

    const IntersectionEslData& data = set->eslData();
    const uint32_t slot = *set->pipelines()[0].variant->view().encoder.loadShaderOffset();
    EXPECT_EQ(loadUnaligned<uint16_t>(data.program(0).data + slot + 22), 0x400D);
    EXPECT_EQ(data.program(1).gpuAddress % 64, 0u);

    EXPECT_EQ(run(data.program(0)).spillWords, 272u);
    EXPECT_EQ(run(data.program(1)).spillWords, 8u);
    EXPECT_EQ(IntersectionPipelineSet(*set).existingEslData(), nullptr);

    EXPECT_NE(program.getOrCreatePipelineSet(core, 4, 0), set);
    EXPECT_EQ(program.getOrCreatePipelineSet(core, 1 << 24, 0)->runtimeState(0).total_spill_buffer_bytes,
              uint32_t{INT32_MAX})
        << "a total that does not fit";
    program.makeGlobal();
    for (const uint32_t depth : {0u, 2u, 1u}) {
        EXPECT_EQ(program.getOrCreatePipelineSet(core, depth, 0)->runtimeState(0).total_spill_buffer_bytes,
                  64 + 256 * depth);
    }
}

TEST_F(IntersectionProgram, ArgumentsComeFromTheTableBufferAndTheConstantSpace) {
    signal(program, {image(R"(buffer_table_bytes: 24, buffers: [{slot: 3}, {slot: 36, index: 2}, {slot: 44, index: 4}],
        texture_table_bytes: 32, textures: [{slot: 5}], driver_constant_bytes: 8, driver_constants: [{kind: 64}],
        loads: [{kind: 3, count: 6}, {kind: 0, count: 2, destination: 6},
                {kind: 5, buffer: 48, offset: 70, count: 1, destination: 8}, {kind: 5, buffer: 3, offset: 2, count: 1, destination: 9}])")});
    const auto set = program.getOrCreatePipelineSet(core, 1, 0);
    const HeapAllocation table = core.heaps.generic.allocateImpl(248);
    table.cpuAddress<uint64_t>()[3] = 0xABC000;
    set->setTableBuffer({table.gpuAddress(), table.cpuAddress<uint8_t>(), 248});

    const BufferView& code = set->eslData().program(0);
    const GpuAddress arguments = code.gpuAddress + alignUp(code.size, 8);
    const StateLoadTrace loads = run(code);
    EXPECT_EQ(loads.pointer(0), 0xABC000u);
    EXPECT_EQ(loads.uniforms.at(2).origin, test::TracedWord::Origin::ConstantSpace);
    EXPECT_EQ(loads.pointer(4), table.gpuAddress());
    EXPECT_EQ(loads.pointer(6), arguments + 64 + 8);
    EXPECT_EQ(loads.uniforms.at(8).address, 0x1000u + 280);
    EXPECT_EQ(loads.uniforms.at(9).address, 0xABC008u);
    EXPECT_THAT((read<std::array<uint64_t, 4>>(arguments)), testing::Each(0)) << "a texture that is bound directly";
}

TEST_F(IntersectionProgram, OnlyAFunctionWithAHandleBecomesGlobalAndLosesItsOffsetTable) {
    for (const bool hasHandle : {false, true}) {
        UserIntersectionProgram fresh;
        signal(fresh,
               {image("buffer_table_bytes: 8, buffers: [{slot: 35}], loads: [{kind: 3, count: 2}]", "", hasHandle)});
        fresh.makeGlobal();
        const auto set = fresh.getOrCreatePipelineSet(core, 1, 0);
        const auto got = std::make_shared<HeapBuffer>(core.heaps.generic.allocateImpl(64));
        set->runtimeState(0).got = got;
        EXPECT_EQ(run(set->eslData().program(0)).pointer(0), hasHandle ? 0 : got->gpuAddress());
    }
}

TEST_F(IntersectionProgram, Failures) {
    constexpr char kInternal[] = "Internal error during function compilation.";
    constexpr char kStack[] = "Intersection function exceeds available stack space";
    const std::pair<std::vector<Bytes>, const char*> cases[] = {
        {{image("spill_bytes: 261732")}, ""},
        {{image(), image("spill_bytes: 261733")}, kStack},
        {{image("spill_bytes: 4187712", "allows_large_stack: true")}, ""},
        {{image(), Bytes(64)}, kInternal},
        {std::vector(9, image()), kInternal},
    };
    const size_t blocks = core.heaps.liveBlockCount();
    for (const auto& [images, message] : cases) {
        UserIntersectionProgram fresh;
        const Result result = signal(fresh, images);
        EXPECT_EQ(result.message, message);
        EXPECT_EQ(result.error, *message ? NYQCompilerError::CompilationError : NYQCompilerError::NoError);
        EXPECT_EQ(result.set == nullptr, *message != 0);
        EXPECT_EQ(core.heaps.liveBlockCount() == blocks, *message != 0);
    }
}

TEST_F(IntersectionProgram, EachCompilationHasItsOwnOutcomeAndTheFirstSuccessStays) {
    constexpr auto kTimeout = NYQCompilerError::Timeout;
    EXPECT_EQ(signal(program, {image()}, kTimeout).error, kTimeout);
    const auto failing = program.findOrCreateEntry(key);
    EXPECT_TRUE(failing.mustCompile);
    EXPECT_FALSE(program.findOrCreateEntry(key).mustCompile) << "while one is under way";
    CompileFunctionReplyMetadata failure;
    failure.error = kTimeout;
    failing.entry->signalPending(core, *function, {}, failure);
    EXPECT_TRUE(program.findOrCreateEntry(key).mustCompile);

    const Result first = signal(program, {image()});
    ASSERT_NE(first.set, nullptr);
    EXPECT_EQ(signal(program, {image()}, kTimeout).error, kTimeout);
    EXPECT_EQ(signal(program, {image()}).set, first.set);
    EXPECT_FALSE(program.findOrCreateEntry(key).mustCompile);
}

TEST_F(IntersectionProgram, ConcurrentFirstCallersGetOneBlock) {
    signal(program, {image()});
    const auto set = program.getOrCreatePipelineSet(core, 1, 0);
    const size_t blocks = core.heaps.liveBlockCount();
    std::array<GpuAddress, 8> seen{};
    test::runOnThreads(8, [&](unsigned thread) { seen[thread] = set->eslData().program(0).gpuAddress; });
    EXPECT_THAT(seen, testing::Each(seen[0]));
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks + 1);
}

TEST_F(IntersectionProgram, EmulationLibraries) {
    test::TestImage library("", R"(visible_functions: [{name: "__ifb_emulation_main"}])", "emulation: {group: 2}");
    const uint32_t entry = library.function("__ifb_emulation_main", "spill_bytes: 40");
    library.setCommonSize(8).addSymbol("setting", ReplySection::Common, 4);
    function->setRelocations({NYQConstantRelocation{"setting", std::make_shared<const Bytes>(Bytes{9, 0, 0, 0})}});

    const Result result = signal(program, {library.build()});
    ASSERT_NE(result.set, nullptr) << result.message;
    program.makeGlobal();
    const auto set = program.getOrCreatePipelineSet(core, 0, 0, function->relocations());
    const DynamicLibrary& placed = *set->pipelines()[0].library;
    EXPECT_EQ(read(placed.moduleInfo().sections.common.gpuAddress + 4), 9u);
    EXPECT_TRUE(set->hasFunctionHandle());
    EXPECT_EQ(core.intersectionPipelineSetTable.read<uint64_t>(set->emulationSlot()), placed.codeAddress() + entry);

    const auto table = [this] { return getOrCreateIFBEmulationIFTable(core).tableFor(1 << 2); };
    const EmulationTable& first = *table();
    const uint32_t own = run(first.programs.program(1)).spillWords;
    EXPECT_EQ(run(first.programs.program(0)).spillWords, own + 10);
    EXPECT_GT(first.spill.rtShaderPages, 0);

    EXPECT_EQ(program.getOrCreatePipelineSet(core, 4, 0, function->relocations())->emulationSlot(),
              set->emulationSlot());
    const EmulationTable& second = *table();
    EXPECT_NE(&second, &first) << "a call depth of 4 needs more";
    EXPECT_EQ(table(), &second);
    EXPECT_EQ(run(second.programs.program(0)).spillWords, own + 10 + 40);
    EXPECT_EQ(run(first.programs.program(0)).spillWords, own + 10) << "as commands may still run it";
    program.getOrCreatePipelineSet(core, UINT32_MAX, 0, function->relocations());
    EXPECT_EQ(table(), &second) << "for a pipeline that will be refused";
    for (const uint32_t depth : {6000u, 6500u}) {
        program.getOrCreatePipelineSet(core, depth, 0, function->relocations());
        EXPECT_GE(run(table()->programs.program(0)).spillWords, own + 10 + 10 * depth);
    }

    const auto changed = program.getOrCreatePipelineSet(core, 4, 0, {NYQConstantRelocation{"setting", makeData({8})}});
    changed->finishLink();
    EXPECT_NE(changed->emulationSlot(), set->emulationSlot()) << "a function with other data";
    EXPECT_EQ(read(placed.moduleInfo().sections.common.gpuAddress + 4), 9u);
}

}  // namespace
}  // namespace ZQV
