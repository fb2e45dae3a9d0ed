// A variant's memory, and the copies that pipelines link.
#include "compiler/linker/zqvs_dynamic_library.h"
#include "platform/system/recorder.h"
#include "support/zqva_trace_event.h"
#include "tests/programs/variant_fixture.h"
#include "tests/support/full_heap.h"
#include "tests/support/process.h"
#include "tests/support/test_image.h"

namespace ZQV {
namespace {

using VariantLifetime = VariantTest;
using DynamicLoader::RuntimeState;

TEST_F(VariantLifetime, DataAllocationFollowsTheSamplerSetting) {
    test::soil(core.heaps.generic);
    const auto& reply = compile(R"(constant_samplers: [{max_anisotropy: 1}, {max_anisotropy: 1, mag_filter: 1}],
        program: {constants: [1, 2, 3, 4, 5]})");
    auto kernel = make<ComputeProgramVariant>(kComputeRow, reply);
    const ProgramBlock& block = kernel->esl_state.data().block();
    const GpuAddress address = block.address();
    const auto wordsAt = [&](GpuAddress first, GpuAddress second) {
        return std::pair(read<uint64_t>(first), read<uint64_t>(second));
    };
    const auto words = wordsAt(address + 32, address + 40);
    EXPECT_EQ(block.size(), 128u);
    EXPECT_EQ(read<uint64_t>(address), 0x0504030201u);
    EXPECT_NE(words.first, 0u);
    EXPECT_NE(words.first, words.second);
    EXPECT_EQ(wordsAt(address + 64, address + 96), words);
    EXPECT_THAT(bytesAt(address + 72).first(24), testing::Each(0));
    const StateLoadTrace loads = trace(BoundProgram(*kernel));
    EXPECT_EQ(std::pair(loads.pointer(0), loads.pointer(2)), words);

    core.samplers.applyNotification(1);
    const auto patched = wordsAt(address + 32, address + 40);
    EXPECT_NE(patched.first, words.first);
    EXPECT_NE(patched.second, words.second);
    EXPECT_EQ(wordsAt(address + 64, address + 96), patched);
    kernel.reset();
    core.samplers.applyNotification(0);
    EXPECT_EQ(wordsAt(address + 32, address + 40), patched);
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
            EXPECT_EQ(core.variantEvents.size(), before[1] + !kind.row.isEndOfTile);
            variant.reset();
            EXPECT_EQ(held(), before) << kind.name;
        }
    }
}

TEST_F(VariantLifetime, SectionsAndTheirResources) {
    test::soil(core.heaps.generic);
    test::soil(core.heaps.indirectGeneric);
    const auto& reply = compile("common_bytes: 200, constant_data: [7]");
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, reply);
    const DynamicLibrary::Use library(std::make_shared<DynamicLibrary>(core, reply, "library"));
    for (const DynamicLoader::ImageSections& sections : {kernel->imageSections(), library->moduleInfo().sections}) {
        EXPECT_THAT(std::span(sections.common.data, 200), testing::Each(0));
        EXPECT_EQ(sections.constants.data[0], 7);
    }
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
    const std::shared_ptr kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(buffers: [58],
        program: {constant_calculations: [{}]}, linker: {constant_calculation_offsets: [0], entry_offset: 2})"),
                                                               indirect);
    const auto linked = kernel->newCopy();
    linked->copyImage();
    storeUnaligned<uint16_t>(linked->code().data(), 0xABCD);
    linked->complete(kernel->view().needs);

    const ProgramVariantESLState& state = linked->esl_state;
    EXPECT_THAT(linked->view().encoder.bytes().last(2), ElementsAre(0xCD, 0xAB));
    EXPECT_EQ(read<uint16_t>(state.indirectProgramAddress() + state.indirectProgramSize() - 2), 0xABCD);
    EXPECT_NE(loadUnaligned<uint16_t>(kernel->code().data()), 0xABCD);
}

TEST_F(VariantLifetime, ACopyHasTheNeedsOfItsLinkAndItsSourceKeepsItsOwn) {
    const std::shared_ptr kernel =
        make<ComputeProgramVariant>(kComputeRow, compile(R"(buffers: [56, 63], global_buffers: [1],
        constants: [{kind: 43, slot: 2}], program: {spill_bytes: 12}, linker: {writable_textures_low: 6})"),
                                    indirect);
    const size_t blocks = core.heaps.liveBlockCount();
    RuntimeState state;
    kernel->fillRuntimeState(state, 1);
    EXPECT_EQ(kernel->needsAfter(state), kernel->view().needs) << "nothing to link";

    state.tls_alloc_size = 7;
    state.global_binding_table_layout.global_binding_textures.set(70);
    state.global_binding_table_layout.global_binding_samplers = bit(1);
    state.global_binding_table_layout.global_binding_tgbuffers = bit(2);
    for (int i = 0; i < 2; ++i) {  // Two functions that are added later use the same one.
        state.global_binding_table_layout.append({.global_binding_tgbuffers = bit(0) | bit(2)});
    }
    state.total_ipr_buffer_bytes = 32;
    state.has_texture_stores = true;
    const auto linked = kernel->newCopy();
    linked->complete(kernel->needsAfter(state));
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks + 1) << "the program of indirect execution";

    const BoundProgram first(*kernel), second(*linked);
    EXPECT_THAT(second.view.threadgroupBuffers, ElementsAre(2, 0));
    EXPECT_EQ(second.view.needs.writtenTextures.low, 6u);
    EXPECT_THAT(std::span(second.block).subspan(9),
                ElementsAre(544, 545, 546, 547, 668 + 0x8CE, 668 + 0x8CF, 4764 + 8, 4764 + 9, 476, 0, 474));
    EXPECT_EQ(trace(second).pointer(2), BoundProgram::kBlockAddress + 36);
    EXPECT_EQ((std::pair{trace(first).spillWords, trace(first).iprWords}), (std::pair{3u, 0u}));
    EXPECT_EQ((std::pair{trace(second).spillWords, trace(second).iprWords}), (std::pair{5u, 8u}));
    EXPECT_EQ((std::pair{traceIndirect(*kernel).iprWords, traceIndirect(*linked).iprWords}), (std::pair{0u, 8u}));
    EXPECT_EQ(first.view.argumentBytes(), 52u);
}

TEST_F(VariantLifetime, ACopyLoadsWhatItsSourceDoes) {
    const auto& reply = compile(R"(buffers: [0, 53, 61], textures: [{slot: 1}], constants: [{kind: 131, slot: 2}],
        constant_data: [1, 2, 3], constant_samplers: [{max_anisotropy: 4}, {mag_filter: 1}],
        program: {constants: [5, 0, 0, 0, 6, 0, 0, 0], has_texture_stores: true}, linker: {writable_textures_low: 2})");
    // The words, where they do not depend on where the program's own data lies, and the table of constant samplers.
    const auto loadsOf = [&](const ProgramVariant& variant) {
        const ProgramBlock& data = variant.esl_state.data().block();
        std::vector<uint64_t> words{variant.view().argumentBytes()};
        for (const auto& [index, word] : trace(BoundProgram(variant)).uniforms) {
            const bool isOwnData = word.address - data.address() < data.size();
            words.insert(words.end(), {index, isOwnData ? word.address - data.address() : word.address, word.value});
        }
        std::ranges::copy(variant.esl_state.data().samplerTable(), std::back_inserter(words));
        std::ranges::copy(variant.esl_state.data().constantsData(), std::back_inserter(words));
        return words;
    };
    for (const VariantKind& kind : test::everyVariantKind().first(6)) {
        SCOPED_TRACE(kind.name);
        const std::shared_ptr<LinkedProgramVariant> source(
            dynamic_cast<LinkedProgramVariant*>(kind.make(core, reply, {}).release()));
        RuntimeState state;
        source->fillRuntimeState(state, 1);
        EXPECT_EQ(source->needsAfter(state), source->view().needs) << "nothing to link";
        const auto borrower = source->newCopy(), owner = borrower->newCopy();
        owner->copyImage();
        for (const auto& copy : {borrower, owner}) {
            copy->complete(source->view().needs);
        }
        for (const uint32_t samplerSetting : {0, 1, 0}) {
            core.samplers.applyNotification(samplerSetting);
            EXPECT_EQ(loadsOf(*borrower), loadsOf(*source));
            EXPECT_EQ(loadsOf(*owner), loadsOf(*source));
        }
    }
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

    const auto check = [&](std::shared_ptr<LinkedProgramVariant> source, bool ownsImage) {
        const GpuAddress sourceCode = source->program_address();
        const std::shared_ptr<LinkedProgramVariant> linked = source->newCopy();
        if (ownsImage) {
            linked->copyImage();
        }
        linked->complete(source->view().needs);
        source.reset();
        const std::shared_ptr<LinkedProgramVariant> last = linked->newCopy();
        last->complete(linked->view().needs);
        const LinkedProgramVariant& copy = *last;
        EXPECT_EQ(copy.program_address() != sourceCode, ownsImage);
        EXPECT_EQ(core.samplers.registeredListCount(), ownsImage ? 2u : 1u);

        for (const StateLoadTrace& loads : {trace(BoundProgram(copy)), traceIndirect(copy)}) {
            EXPECT_EQ(loads.shaderAddress, copy.program_address());
            EXPECT_EQ(loads.branchTarget, copy.program_address() + 2);
            EXPECT_EQ(loads.uniforms.at(0).address, copy.esl_state.data().constantsAddress());
            EXPECT_EQ(loads.word(0), 5u);
        }
        EXPECT_EQ(ZQVUvraInstruction_LDIMM::decode(copy.code().data() + relocated, copy.code().size() - relocated)->imm,
                  static_cast<uint32_t>(copy.imageSections().constants.gpuAddress + 2));
        EXPECT_EQ(copy.visible_functions.getVisibleFunctionOffset("helper"), copy.program_address() + 8);
    };
    const size_t blocks = core.heaps.liveBlockCount();
    for (const bool ownsImage : {false, true}) {
        check(make<VertexProgramVariant>(kVertexRow, reply, indirect), ownsImage);
        check(make<FragmentProgramVariant>(kFragmentRow, reply, indirect), ownsImage);
        EXPECT_EQ(core.heaps.liveBlockCount(), blocks);
    }
}

}  // namespace
}  // namespace ZQV
