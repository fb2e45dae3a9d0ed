// A variant's memory, its finalisation and updates, and its copies.
#include "platform/system/recorder.h"
#include "support/zqva_trace_event.h"
#include "tests/programs/variant_fixture.h"
#include "tests/support/process.h"
#include "tests/support/test_image.h"

namespace ZQV {
namespace {

using VariantLifetime = VariantTest;
using DynamicLoader::RuntimeState;

RuntimeState needing(uint32_t spillBytes, uint32_t iprBytes) {
    RuntimeState state;
    state.total_spill_buffer_bytes = spillBytes;
    state.total_ipr_buffer_bytes = iprBytes;
    return state;
}

TEST_F(VariantLifetime, DataAllocationFollowsTheSamplerSetting) {
    const auto& reply = compile("constant_samplers: [{max_anisotropy: 1}], program: {constants: [1, 2, 3, 4, 5]}");
    auto kernel = make<ComputeProgramVariant>(kComputeRow, reply);
    const ProgramBlock& block = kernel->esl_state.data().block();
    const GpuAddress address = block.address();
    const uint64_t word = read<uint64_t>(address + 32);
    EXPECT_EQ(block.size(), 96u);
    EXPECT_EQ(read<uint64_t>(address), 0x0504030201u);
    EXPECT_NE(word, 0u);
    EXPECT_EQ(read<uint64_t>(address + 64), word);
    EXPECT_EQ(trace(BoundProgram(*kernel)).pointer(0), word);

    core.samplers.applyNotification(1);
    const uint64_t patched = read<uint64_t>(address + 32);
    EXPECT_NE(patched, word);
    EXPECT_EQ(read<uint64_t>(address + 64), patched);
    kernel.reset();
    core.samplers.applyNotification(0);
    EXPECT_EQ(read<uint64_t>(address + 32), patched);
}

TEST_F(VariantLifetime, EveryKindGivesEverythingBack) {
    const auto held = [&] {
        return std::array{core.heaps.liveBlockCount(), core.variantEvents.size(), core.samplers.registeredListCount()};
    };
    const auto before = held();
    const std::string fields = R"(constant_data: [1], strings: "s", common_bytes: 8, constant_samplers: [{}],
        fragment: {iterations: [{kind: 1, component_count: 1}]}, linker: {reports_compiled_event: true})";
    for (const char* deferral : {"", ", buffers: [56, 59]"}) {
        const auto& reply = compile(fields + deferral);
        for (const VariantKind& kind : test::everyVariantKind()) {
            auto variant = kind.make(core, reply, indirect);
            EXPECT_EQ(variant->isFinal(), !*deferral || !dynamic_cast<LinkedProgramVariant*>(variant.get()) ||
                                              &kind.row == &kIntersectionRow)
                << kind.name;
            EXPECT_EQ(core.variantEvents.size(), before[1] + !kind.row.isEndOfTile);
            variant.reset();
            EXPECT_EQ(held(), before) << kind.name;
        }
    }
}

TEST_F(VariantLifetime, SectionsAndTheirResources) {
    {
        const HeapAllocation dirty = core.heaps.generic.allocateImpl(200);
        std::ranges::fill(dirty.bytes(), std::byte{0xEE});
    }
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile("common_bytes: 200, constant_data: [7]"));
    const DynamicLoader::ImageSections sections = kernel->imageSections();
    EXPECT_THAT(std::span(sections.common.data, 200), testing::Each(0));
    EXPECT_EQ(sections.constants.data[0], 7);
    EXPECT_EQ(kernel->allocatedBytes(), kernel->code().size() + 201);
    // The constants and the common data share a chunk.
    EXPECT_EQ(kernel->esl_state.uniqueResourceMask(), bit(2) | bit(3));
}

TEST_F(VariantLifetime, CompiledEvent) {
    const auto& reply = compile(R"(linker: {reports_compiled_event: true, function_id: 7, request_hash: "abc"})");
    const sys::Recorder recorder;
    signpost_logging_enabled = true;
    const auto reported = make<ComputeProgramVariant>(kComputeRow, reply, {.label = "mine"});
    const auto silent = make<ComputeProgramVariant>(kComputeRow, compile(""));
    signpost_logging_enabled = false;

    EXPECT_EQ(silent->unique_id, reported->unique_id + 1);
    ASSERT_EQ(recorder.signposts("FunctionCompiled").size(), 1u);
    EXPECT_THAT(recorder.signposts("FunctionCompiled")[0].message,
                testing::MatchesRegex("Name=f\\s+Label=mine\\s+Type=.*ID=7\\s+UniqueID=.*RequestHash=abc\\s+Addr=.*"));
}

TEST_F(VariantLifetime, BothProgramsHoldTheConstantCalculationAsLinkingLeftIt) {
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(buffers: [58],
        program: {constant_calculations: [{}]}, linker: {constant_calculation_offsets: [0], entry_offset: 2})"),
                                                    indirect);
    ASSERT_FALSE(kernel->isFinal());
    storeUnaligned<uint16_t>(kernel->code().data(), 0xABCD);
    kernel->finalize();

    const ProgramVariantESLState& state = kernel->esl_state;
    EXPECT_THAT(kernel->view().encoder.bytes().last(2), ElementsAre(0xCD, 0xAB));
    EXPECT_EQ(read<uint16_t>(state.indirectProgramAddress() + state.indirectProgramSize() - 2), 0xABCD);
}

TEST_F(VariantLifetime, UpdatesOnlyRaiseAndLeaveOldViewsAlone) {
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(buffers: [56, 63], global_buffers: [1],
        constants: [{kind: 43, slot: 2}], program: {spill_bytes: 12}, linker: {writable_textures_low: 6})"),
                                                    indirect);
    const GpuAddress indirectProgram = kernel->esl_state.indirectProgramAddress();
    RuntimeState state = needing(10, 16);
    state.tls_alloc_size = 7;
    kernel->updateWithRuntimeState(state);
    EXPECT_FALSE(kernel->isFinal());
    kernel->finalize();
    const BoundProgram first(*kernel);
    EXPECT_EQ(trace(first).spillWords, 5u);

    state.global_binding_table_layout.global_binding_textures.set(70);
    state.global_binding_table_layout.global_binding_samplers = bit(1);
    state.global_binding_table_layout.global_binding_tgbuffers = bit(0) | bit(2);
    state.total_ipr_buffer_bytes = 32;
    state.has_texture_stores = true;
    kernel->updateWithRuntimeState(state);
    const BoundProgram second(*kernel);
    for (int repeat = 0; repeat < 40; ++repeat) {
        kernel->finalize();
        kernel->updateWithRuntimeState(repeat % 2 ? state : needing(0, 0));
    }

    EXPECT_EQ(&kernel->view(), &second.view);
    EXPECT_THAT(second.view.threadgroupBuffers, ElementsAre(2, 0));
    EXPECT_EQ(second.view.needs.writtenTextures.low, 6u);
    EXPECT_THAT(std::span(second.block).subspan(9),
                ElementsAre(544, 545, 546, 547, 668 + 0x8CE, 668 + 0x8CF, 4764 + 8, 4764 + 9, 474, 476));
    EXPECT_EQ(trace(second).pointer(2), BoundProgram::kBlockAddress + 36);
    EXPECT_EQ(trace(second).iprWords, 8u);
    EXPECT_EQ(first.view.encoder.loadShader.allocation.iprWords, 4u);
    EXPECT_EQ(first.view.argumentBytes(), 52u);
    EXPECT_EQ(kernel->esl_state.indirectProgramAddress(), indirectProgram);
    EXPECT_EQ(traceIndirect(*kernel).iprWords, 8u);
}

TEST_F(VariantLifetime, DispatchesRaceWithUpdates) {
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile("buffers: [0, 56]"), indirect);
    test::runOnThreads(4, [&](unsigned thread) {
        for (uint32_t step = 0; step < 60; ++step) {
            kernel->finalize();
            if (thread != 0) {
                RuntimeState state = needing(8 * step, 8 * step);
                state.global_binding_table_layout.global_binding_buffers = bit(step / 2);
                kernel->updateWithRuntimeState(state);
                continue;
            }
            const BoundProgram bound(*kernel);
            const StateLoadTrace loads = trace(bound);
            EXPECT_EQ(loads.spillWords, loads.iprWords);
            EXPECT_EQ(4 * loads.spillWords, bound.view.needs.spill_and_tls_bytes);
        }
    });
    EXPECT_EQ(kernel->view().needs.ipr_buffer_bytes, 8u * 59);
}

TEST_F(VariantLifetime, ACopyOutlivesItsSource) {
    test::TestImage image(R"(constants: [5, 0, 0, 0], loads: [{kind: 6, count: 1}], constant_calculations: [{}],
        constant_calculation_no_inline: true)",
                          R"(constant_samplers: [{}], constant_calculation_offsets: [2],
        visible_functions: [{name: "helper", offset: 8}])");
    image.setSection(ReplySection::Constants, {1, 2, 3, 4});
    const uint32_t relocated = image.load(RelocationType::AddressLow, ReplySection::Constants, 2);
    const std::vector<uint8_t> bytes = image.build();
    ZQKDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(bytes));

    const auto check = [&]<class Variant>(std::unique_ptr<Variant> source) {
        const size_t blocksWithSource = core.heaps.liveBlockCount();
        const GpuAddress sourceRecord = source->esl_state.state_record_address();
        const Variant copy(*source);
        source.reset();
        EXPECT_EQ(core.heaps.liveBlockCount(), blocksWithSource);
        EXPECT_EQ(core.samplers.registeredListCount(), 1u);

        for (const StateLoadTrace& loads : {trace(BoundProgram(copy)), traceIndirect(copy)}) {
            EXPECT_EQ(loads.shaderAddress, copy.program_address());
            EXPECT_EQ(loads.branchTarget, copy.program_address() + 2);
            EXPECT_EQ(loads.uniforms.at(0).address, copy.esl_state.data().constantsAddress());
            EXPECT_EQ(loads.word(0), 5u);
        }
        EXPECT_EQ(ZQVUvraInstruction_LDIMM::decode(copy.code().data() + relocated, copy.code().size() - relocated)->imm,
                  static_cast<uint32_t>(copy.imageSections().constants.gpuAddress + 2));
        EXPECT_EQ(copy.visible_functions.getVisibleFunctionOffset("helper"), copy.program_address() + 8);
        EXPECT_EQ(copy.esl_state.state_record_address() != sourceRecord,
                  (std::is_same_v<Variant, VertexProgramVariant>));
    };
    check(make<VertexProgramVariant>(kVertexRow, reply, indirect));
    check(make<FragmentProgramVariant>(kFragmentRow, reply, indirect));
}

}  // namespace
}  // namespace ZQV
