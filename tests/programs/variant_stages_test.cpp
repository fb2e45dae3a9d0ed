// What each kind of variant prepares for its encoder.
#include "tests/programs/variant_fixture.h"

namespace ZQV {
namespace {

using VariantStages = VariantTest;

// Has no braces and no trailing comma, because the tests splice it into the program group of their
// own description, alone or after other keys.
const std::string kSizes = "invariant_spill_bytes: 40, invariant_ipr_bytes: 20, launch_flags: 1";

TEST_F(VariantStages, Kernels) {
    // Both memory sizes need rounding: the 17 words come out as 20, a multiple of 4, and the 33
    // bytes as 48, a multiple of 16. A thread limit of 0 counts as none given and comes out as
    // 1024.
    const auto& reply = compile(
        "threadgroup: {memory_words: 17}, constants: [{kind: 44, words: 2}], "
        "arch: {compute: {imageblock_bytes_per_thread: 12}}, compute: {max_threads_per_threadgroup: 0},"
        "program: {threadgroup_memory_bytes: 33, " +
        kSizes + "}");
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, reply, indirect);
    using enum CDM::DispatchKind;
    // The two direct kinds share one header. Each indirect kind differs from it in a single bit,
    // 0x08000000 for threadgroups and 0x10000000 for threads.
    const CDM::CDMLaunchTemplate& launch = kernel->launchTemplate;
    // The array needs its own parentheses, since the macro would otherwise split its arguments at
    // the commas inside the braces.
    EXPECT_THAT((std::array{launch.headerFor(Threadgroups), launch.headerFor(Threads),
                            launch.headerFor(IndirectThreadgroups), launch.headerFor(IndirectThreads), launch.program}),
                ElementsAre(0x00880030, 0x00880030, 0x08880030, 0x10880030, 0x50));
    EXPECT_EQ(kernel->threadgroup_memory_words, 20u);
    EXPECT_EQ(kernel->static_threadgroup_memory_length, 48u);
    EXPECT_EQ(kernel->max_total_threads_per_threadgroup, 1024u);
    EXPECT_EQ(trace(BoundProgram(*kernel)).localMemory->localGranules, 2u);

    // Made from the same reply as the kernel, so the direct header and the local granules must
    // agree between the two.
    const auto blit = make<BlitComputeProgramVariant>(kBlitComputeRow, reply);
    EXPECT_EQ(blit->launchTemplate.header, 0x00880030u);
    EXPECT_EQ(blit->imageblock_bytes_per_thread, 12u);
    EXPECT_EQ(trace(BoundProgram(*blit)).localMemory->localGranules, 2u);
}

TEST_F(VariantStages, VertexPrograms) {
    // The varying numbers all differ, so two swapped fields would show in the record read back
    // below.
    const auto& reply =
        compile("program: {spill_bytes: 16, " + kSizes + R"(}, vertex_arch: {vertex: {output_flag_4: true}},
        vertex: {output_words: 4, amplified_output_words: 2, output_count: 8,
                 varyings: {second_low: 4, second_middle: 5, second_high: 6, first_low: 1, first_middle: 2, first_high: 3},
                 amplified_varyings: {first_middle: 9},
                 outputs: [{name: "builtin"}, {}, {}, {}, {}, {}, {name: "a", location_times_two: 2}, {},
                           {name: "a", location_times_two: 10}]})");
    // Takes the base class, so that vertex and driver variants can share it. The variant holds the
    // record's address in an encoded form, which has to be turned back before the five words can
    // be read.
    const auto recordOf = [&](const ProgramVariant& variant) {
        return read<std::array<uint32_t, 5>>(StateRecordPointer::address(variant.esl_state.state_record_address()));
    };

    const auto vertex = make<VertexProgramVariant>(kVertexRow, reply);
    EXPECT_THAT(wordsOf(vertex->shaderWords(false)), ElementsAre(0x4000002E, 0x80000600, 0x50, 0, 0x00020704, 0x30, 0));
    // The upper half packs the described sizes as 2 amplified words << 16 | 4 words.
    EXPECT_EQ(vertex->output_state, 0x00020004040000FFu);
    // Each varying triple fills one word from the low byte up: first_low 1, first_middle 2 and
    // first_high 3 give 0x030201. The second triple follows, then the amplified ones, where
    // first_middle 9 alone gives 0x0900.
    EXPECT_THAT(recordOf(*vertex), ElementsAre(0x10040000, 0x030201, 0x060504, 0x0900, 0));
    // Two outputs are named "a", and the later one, at 10, must replace the one at 2. The name of
    // the very first output must not turn up here.
    EXPECT_EQ(vertex->outputLocations, (VaryingLocations{{"a", 10}}));

    // The first row spells out the tuple and so fixes the type that the braces of the other rows
    // convert to.
    for (const auto& [row, control, varyings] : {std::tuple{&kBlitVertexRow, 0x30u, 0x030201u},
                                                 {&kBlitFastClearVertexRow, 0x30, 0},
                                                 {&kPassthroughVertexRow, 0, 0x030201},
                                                 {&kClearVisibilityRow, 0x30, 0},
                                                 {&kTileDispatchVertexRow, 0, 0}}) {
        const auto variant = make<DriverVertexProgramVariant>(*row, reply);
        EXPECT_EQ(variant->vertex_state_words.control, control);
        // The reply still describes an amplified varying of 9, yet a driver variant must leave
        // both amplified words 0. The second varying word is left open.
        EXPECT_THAT(recordOf(*variant), ElementsAre(0x10040000, varyings, testing::_, 0, 0));
        EXPECT_EQ(variant->esl_state.slotResource(1), variant->esl_state.state_record_resource());
        // Only the code counts as allocated; the state record behind slot 1 adds nothing to the
        // figure.
        EXPECT_EQ(variant->allocatedBytes(), variant->code().size());
        EXPECT_GT(variant->spill_params.config.minPoolInfo.poolPages, 0);
    }
}

TEST_F(VariantStages, MeshAndObjectPrograms) {
    const auto& reply = compile("program: {" + kSizes + R"(}, threadgroup: {memory_words: 1, object_stage_flag: true},
        object: {threads_per_threadgroup: {x: 32, y: 1, z: 1}, max_threads_per_threadgroup: 64},
        linker_root: {varyings: {semantics: "uv", types: "f2"},
                      mesh: {max_primitives: 17, topology: 2, first_memory_bytes: 60, third_memory_bytes: 1,
                             second_memory_bytes: 32, second_memory_count: 2}})");
    auto mesh = make<MeshProgramVariant>(kMeshRow, reply);
    // The low half holds the largest primitive count less one, so 17 becomes 0x10.
    EXPECT_EQ(mesh->mesh_load_record.primitives, 0x00010010u);
    // The first memory is counted in units of 16 bytes, rounded up: 60 bytes make 4 units.
    EXPECT_EQ(mesh->mesh_load_record.memory, MeshStageWords::kFirstMemory(4) | MeshStageWords::kSecondMemory(2));
    EXPECT_EQ(mesh->isp_primitive_type, 3u);
    // The mesh describes no limit and gets 1024. The 64 in the same reply belongs to the object
    // stage and must not leak in here.
    EXPECT_EQ(mesh->max_threads, 1024u);
    EXPECT_EQ(trace(BoundProgram(*mesh)).localMemory->localGranules, 3u);

    const VertexProgramVariant standIn(core, reply, std::move(mesh));
    EXPECT_EQ(standIn.tessellation.postTessellation, 2);
    EXPECT_EQ(MeshProgramVariant(reply).varyings.varying_types, "f2");

    const auto object = make<ObjectProgramVariant>(kObjectRow, reply);
    EXPECT_THAT(wordsOf(object->stageWords), ElementsAre(6, 0x50, 0, 0x10000));
    EXPECT_THAT(object->threadsPerThreadgroup, ElementsAre(32, 1, 1));
    EXPECT_EQ(object->max_threads, 64u);
}

TEST_F(VariantStages, TileLimits) {
    // Limits are capped at 1024 and rounded down by a step that grows with the size: 31 drops to
    // 28 and 100 stays, but 1000 drops to 960 although it is a multiple of 4. A limit of 0 means
    // the full 1024, while 3 is a real limit that rounds to 0, so the two must not be confused.
    for (const auto& [limit, largest] :
         {std::pair{0, 1024u}, {2048, 1024}, {1000, 960}, {100, 100}, {31, 28}, {3, 0}}) {
        const auto& reply = compile(sys::format("arch: {tile: {max_threads_per_threadgroup: %d}}", limit));
        EXPECT_EQ(make<TileProgramVariant>(kTileRow, reply)->max_total_threads_per_threadgroup, largest);
    }
}

TEST_F(VariantStages, VaryingTables) {
    const auto& reply = compile(R"(
        fragment: {iterations: [{kind: 1, component_count: 3, slot: 9, offset: 1}, {kind: 2},
                                {kind: 9, source: 1, component_count: 1, slot: 12},
                                {kind: 10, source: 1, component_count: 1, slot: 13},
                                {kind: 8, source: 1, slot: 3}, {kind: 8, slot: 1}, {kind: 6}]},
        fragment_link: {output_indices: [0, 1], vertex_outputs: [{}, {}, {}, {}, {}, {},
                        {name: "color", interpolation_class: 1, location_times_two: 4}, {name: "plain"}]})");
    const auto fragment = make<FragmentProgramVariant>(kFragmentRow, reply);
    const ProgramVaryingTable& table = *fragment->esl_state.varyingTable();
    // Takes the table as a parameter because the patched clone is read through it too.
    const auto block = [&](const ProgramVaryingTable& of, size_t version) {
        return read<std::array<uint32_t, 7>>(of.blockAddress(version));
    };
    // Three versions of seven 4-byte words: 3 * 7 * 4 = 84.
    EXPECT_EQ(table.buffer().size(), 84u);
    // The first word belongs to no iteration. The others keep the order of the iterations, and the
    // one of kind 2 leaves no word. The third byte is the slot, so slot 12 gives 0x0C0614.
    EXPECT_THAT(block(table, 0), ElementsAre(0x0A0C, 0x00090902, 0x0C0614, 0x0D061C, 0x0304AD, 0x0102BD, 0x012C));
    // Between the versions, the word of this varying changes only in bits 3 and 4: 0x02, 0x1A and
    // 0x0A in the low byte.
    EXPECT_EQ(block(table, 1)[1], 0x0009091Au);
    EXPECT_EQ(block(table, 2)[1], 0x0009090Au);
    // The upper half counts the six words that the seven iterations leave.
    EXPECT_EQ(fragment->fragmentStateWords.varyingCounts, 0x00060000u);
    EXPECT_EQ(fragment->fragment_input_word, 0x00E10000u);

    const std::unique_ptr<ProgramVaryingTable> patched = table.clone();
    // Moving "color" from 4 to 10 raises its second byte by half the difference, from 0x09 to
    // 0x0C. The table knows no "other", and a patch for such a name must do no harm.
    patched->patch({{"color", 10}, {"other", 2}});
    EXPECT_EQ(block(*patched, 2)[1], 0x00090C0Au);
    // The clone needs memory of its own, or the patch would show in the original as well.
    EXPECT_EQ(block(table, 2)[1], 0x0009090Au);
}

TEST_F(VariantStages, BlitFragmentProgram) {
    const auto blit = make<BlitFragmentProgramVariant>(kBlitFragmentRow, compile(R"(
        fragment: {pass_kind: 1, iterations: [{kind: 0}, {kind: 1, component_count: 2},
                                              {kind: 1, source: 2, component_count: 3, slot: 3}]},
        fragment_pass: {}, load_shader: {second_fragment: {iterations: [{kind: 1, component_count: 4}]}})"));
    const GpuAddress table = blit->esl_state.varyingTable()->blockAddress(0);
    // Two runs lie back to back, each behind a leading word. The load shader's comes first with
    // its one varying, then the fragment's own two; kind 0 leaves none. The low two bits are the
    // component count less one, so 4, 2 and 3 components end in 0x1F, 0x1D and 0x1E.
    EXPECT_THAT((read<std::array<uint32_t, 5>>(table)), ElementsAre(0x0405, 0x011F, 0x0506, 0x011D, 0x03031E));
    // The counts of the two runs, 1 and 2, sit above the high part of the table's address, which
    // therefore has to fit in the low 16 bits.
    EXPECT_EQ(blit->state_words.varyingCounts, 0x02010000 | table >> 32);
    EXPECT_EQ(blit->state_words.varyingAddress, static_cast<uint32_t>(table));
    EXPECT_EQ(blit->pass_word, 0x44000000u);
    EXPECT_EQ(blit->spill_params.clique_pages_required_minimal, 7u);
}

// The enabled bit and the encoded entry have to name the same target, here number 0.
_ZQKDrawBufferState oneTarget() {
    _ZQKDrawBufferState state;
    state.encoded[0].numWrittenComponents = 4;
    state.state.enabledBits = 1;
    return state;
}

TEST_F(VariantStages, FragmentControlBits) {
    // Stops right before the value of lib_pass_elements, so each case appends its value, further
    // keys if it has them, and the closing brace.
    const std::string passing = R"(fragment_pass: {pass_components: 0x3, depth_qualifier: 1},
        arch: {fragment: {sample_mask_select: true, explicit_lib: {slot_elements: [1, 6, 0x30], slot_elements_2: [0, 1]}}},
        fragment: {pass_kind: 2, pass_flag: true, lib_pass_elements: )";
    const auto& reply = compile(passing + "0x31}");
    FragmentProgramKey key;
    key.ds = oneTarget();
    const FragmentProgramVariant known(core, reply, key);
    // The pass owns elements 0x31, which is all of slot 0 (1) and slot 2 (0x30) and nothing of
    // slot 1 (6). The upper half repeats passControlMask, whose low bits 0x5 are these two slots.
    EXPECT_EQ(known.isp_control_bits, 0x0000030546000000u);
    EXPECT_EQ(known.passControlMask, 0x305u);
    EXPECT_EQ(known.depth_qualifier, 1);
    EXPECT_TRUE(known.passFlag);

    // Slots of which only a part is the pass's, and one that it shares.
    for (const auto& [elements, bits] : {std::pair("0x11}", 0x0000030562000000u),
                                         {"0x31, lib_pass_elements_2: 1}", 0x0000030762000000u},
                                         {"0x31, lib_shared_elements: 1}", 0x0000030562000000u}}) {
        // With 0x11 the pass has only half of slot 2. The second case adds slot 1 through its
        // second elements alone, which turns 0x305 into 0x307. The third shares the element of
        // slot 0. All three swap bit 26 for bit 29.
        const auto& mixed = compile(passing + elements);
        const FragmentProgramVariant variant(core, mixed, key);
        EXPECT_EQ(variant.isp_control_bits, bits) << elements;
    }

    // Target 7 is not even enabled, but one unknown blend state is enough to put off the control
    // bits. The change comes last because the variants above are built from the same key.
    key.cs.blendState[7].unknown = 1;
    const FragmentProgramVariant open(core, reply, key);
    EXPECT_TRUE(open.derive_isp_late);
    EXPECT_EQ(open.isp_control_bits | open.logical_output_mrt_mask, 0u);
    // Deriving the bits later, once the draw buffers are known, must lead to the same value as
    // deriving them up front.
    EXPECT_EQ(open.pass.controlBits(key.ds, 0, 0x3), known.isp_control_bits);
}

TEST_F(VariantStages, LoadAndStorePrograms) {
    const auto& reply = compile("program: {" + kSizes + "}, fragment: {}, fragment_pass: {pass_components: 1}");
    using enum PassControlMaskType;
    for (const bool loads : {false, true}) {
        BackgroundObjectProgramKey key;
        key.ds = oneTarget();
        // Exactly one of the two masks is set, for target 0, and the expected bits are the same
        // either way.
        key.config.loadMask = loads;
        key.config.clearMask = !loads;
        const BackgroundObjectProgramVariant special(core, reply, key);
        const BackgroundObjectProgramVariant generic(core, reply, key.uberKey());
        // The mask is 17 bits wide and is shifted by 47, so it ends exactly at bit 63. The first
        // row gives it 64 bits, since a 32-bit value would lose it in the shift.
        for (const auto& [type, ofSpecial, ofGeneric] : {std::tuple{RenderTargets, uint64_t{1}, uint64_t{0x1FFFF}},
                                                         {AboveExplicitLIB, 0x100, 0x1FF00},
                                                         {None, 0, 0}}) {
            EXPECT_EQ(special.calculateBackgroundObjectBits(0x40, type, key).control, 0x06000050 | ofSpecial << 47);
            // The generic program is built without the real key but still gets it here, and it
            // must answer with the full mask whatever target the key names.
            EXPECT_EQ(generic.calculateBackgroundObjectBits(0x40, type, key).control, 0x06000050 | ofGeneric << 47);
        }
    }

    const EndOfTileProgramVariant store(core, reply, EndOfTileProgramKey::enumerateUberKeys()[1]);
    EXPECT_EQ(store.program_words.control, 0x06000050u);
    EXPECT_TRUE(store.is_uber);
}

TEST_F(VariantStages, Statistics) {
    // The inputs disagree on purpose of the checks below: the 5 branches of the counters must win
    // over the program's 2, and the name "b", which has no value, must be dropped.
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(
        program: {invariant_spill_bytes: 8, branch_count: 2, promoted_buffers: [3, 70, 1048576]}, remarks: "unrolled",
        counters: {instructions: 9, branches: 5}, telemetry: {names: ["a", "b"], values: [4]})"));
    const CompileStatistics& statistics = kernel->compile_statistics;
    EXPECT_THAT(
        (std::array{statistics.instructionCount, statistics.branchCount, statistics.threadInvariantSpillsCount}),
        ElementsAre(9, 5, 8));
    EXPECT_THAT(statistics.telemetry, ElementsAre(std::pair("a", 4)));
    EXPECT_EQ(statistics.remarks, "unrolled");
    // Buffers are bits in 64-bit words: 3 is bit 3 of the first word, and 70 = 64 + 6 is bit 6 of
    // the second. The index 1048576 lies beyond the mask and must be left out.
    EXPECT_EQ(kernel->promotedBuffers, (ArgumentMask{bit(3), bit(6)}));
}

}  // namespace
}  // namespace ZQV
