// From the tables that an encoder fills to the registers of the shader.
#include "platform/system/host.h"
#include "tests/programs/variant_fixture.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using VariantArguments = VariantTest;
using Words = std::vector<uint32_t>;
using enum ConstantMapping;

// Marks the places that a row did not write. An entry with this very value would be lost in
// wordsFor().
constexpr uint32_t kUntouched = 0xAAAAAAAA;

// Returns the entries that a row gives for one driver constant, in order. The list has more room
// than any constant tested here uses, and erasing the marker leaves just what was written. A kind
// that the row does not map gives an empty list, which other tests use to skip it.
Words wordsFor(const ProgramRow& row, uint8_t kind, uint32_t slot, ConstantMapping mapping = Direct,
               uint32_t samples = 1) {
    Words words(300, kUntouched);
    row.offsetForConstantType(words, 0, static_cast<ConstantKind>(kind), slot, mapping, samples);
    std::erase(words, kUntouched);
    return words;
}

TEST(ProgramRows, BindingEntries) {
    // In these entries the top three bits choose a table and the other 29 hold a place in it. All
    // 29 set means that there is no such place, for textures under 0x40000000 and for samplers
    // under 0x60000000.
    constexpr uint32_t kNoTexture = 0x5FFFFFFF;
    constexpr uint32_t kNoSampler = 0x7FFFFFFF;
    const struct {
        const ProgramRow& row;
        Words textures;  // Slots 0 and 2, and slot 2 as writable.
        uint32_t sampler3;
        // Higher slots are shifted by a distance of the row's own. Slot 40 gives 14 for a vertex
        // program (40 - 26), 15 for a fragment program (40 - 25) and 168 for a kernel (40 + 128),
        // and slot 62 follows the same rule with 36, 37 and 190.
        Words buffers;  // Slots 3, 40, 44, 49, 50, 53 and 62.
    } cases[] = {
        {kVertexRow, {0x40000008, 0x40000028, 0x4000002C}, 0x6000000D, {0x20000003, 14, 18, 23, 24, 27, 36}},
        {kFragmentRow, {0x40000008, 0x40000028, 0x4000002C}, 0x6000000D, {0x20000003, 15, 19, 24, 25, 28, 37}},
        {kTileRow, {0x40000008, 0x40000028, 0x4000002C}, 0x6000000D, {0x20000003, 15, 19, 24, 25, 28, 37}},
        {kComputeRow, {0x40000008, 0x40000028, 0x4000002C}, 0x6000000D, {0x20000003, 168, 172, 177, 178, 181, 190}},
        {kClearVisibilityRow, Words(3, kNoTexture), kNoSampler, Words(7, 0)},
        {kPassthroughVertexRow, Words(3, kNoTexture), kNoSampler, Words(7, 0x20000000)},
        {kTileDispatchVertexRow, Words(3, kNoTexture), kNoSampler, Words(7, 0x1FFFFFFF)},
        {kBlitFastClearVertexRow,
         Words(3, kNoTexture),
         kNoSampler,
         {0x20000003, 0x20000028, 0x2000002C, 0x20000031, 0x20000032, 0x20000035, 0x2000003E}},
        {kIntersectionRow,
         Words(3, kNoTexture),
         kNoSampler,
         {0x20000036, 0x2000005B, 0x2000005F, 0x20000064, 0x20000065, 0x20000068, 0x20000071}},
        {kBlitVertexRow,
         Words(3, 0x40000000),
         0x60000004,
         {0x1FFFFFFF, 0x1FFFFFFF, 0x1FFFFFFF, 0x20000007, 0x1FFFFFFF, 0x20000008, 0x1FFFFFFF}},
        {kBlitComputeRow,
         {0x40000000, 0x40000008, 0x40000004},
         0x6000000C,
         {0x20000013, 0x20000038, 0x20000014, 0x20000041, 0x20000042, 0x20000045, 0x2000004E}},
        {kBackgroundObjectRow,
         {0x40000000, 0x40000008, 0x40000000},
         0x60000063,
         {0x20000064, 0x20000064, 0x20000064, 0x20000063, 0x20000064, 0x20000064, 0}},
        {kBlitFragmentRow,
         {0x40000000, 0x40000000, 0x40000004},
         0x60000008,
         {0x20000009, 0x20000009, 0x20000009, 0x2000000D, 0x2000000E, 0x2000000F, 0x20000009}},
    };
    for (const auto& [row, textures, sampler3, buffers] : cases) {
        SCOPED_TRACE(toUnderlying(row.type));
        EXPECT_EQ((Words{row.textureEntry(0, false), row.textureEntry(2, false), row.textureEntry(2, true)}), textures);
        EXPECT_EQ(row.samplerEntries(3)[0], sampler3);
        Words entries{3, 40, 44, 49, 50, 53, 62};
        // Each slot is replaced in place by its entry, so the result keeps the order of the slots.
        std::ranges::transform(entries, entries.begin(), row.bufferEntry);
        EXPECT_EQ(entries, buffers);
    }
    EXPECT_THAT(kBlitVertexRow.samplerEntries(0), ElementsAre(0x60000004, 0x7FFFFFFF, 0x60000000));
}

TEST(ProgramRows, DriverConstantsThatDifferBetweenRowsOrMappings) {
    const struct {
        const ProgramRow& row;
        uint8_t kind;
        uint32_t slot;
        // The same constant may have different places for a direct and for an indirect command. An
        // empty list means that the row writes nothing for it, which is not the same as writing a
        // 0.
        Words direct, indirect;
    } cases[] = {
        {kVertexRow, 11, 3, {0x40000064, 0x40000065, 0x40000066, 0x40000067}, {100, 101, 102, 103}},
        {kVertexRow, 11, 0x80000003, {}, {}},
        {kVertexRow, 93, 0x400002, {0}, {0}},
        {kVertexRow, 93, 0x300002, {0x4000004C}, {76}},
        {kVertexRow, 110, 5, {0xC000000B}, {11}},
        {kVertexRow, 131, 2, {0x80000002}, {0xC0000002}},
        {kFragmentRow, 131, 2, {0x80000002}, {2}},
        {kVertexRow, 60, 2, {183}, {183}},
        {kVertexRow, 60, 5, {179}, {0x4000001F}},
        {kVertexRow, 60, 17, {0}, {0}},
        {kVertexRow, 43, 2, {}, {}},
        {kObjectRow, 43, 2, {168}, {0x80000002}},
        {kMeshRow, 43, 2, {166}, {0x40000024}},
        {kFragmentRow, 43, 2, {186}, {186}},
        {kComputeRow, 43, 2, {476}, {0x40000024}},
        {kComputeRow, 44, 0, {16, 17}, {0x4000001E, 0x4000001F}},
        {kComputeRow, 73, 0, {23, 24, 25}, {0x4000000F, 0x40000010, 0x40000011}},
        {kComputeRow, 120, 0, {}, {}},
        {kBlitComputeRow, 111, 0, {29}, {29}},
    };
    for (const auto& test : cases) {
        // The difference of the pointers is the case's position in the table, which names it when
        // an expectation fails.
        EXPECT_EQ(wordsFor(test.row, test.kind, test.slot), test.direct) << &test - cases;
        EXPECT_EQ(wordsFor(test.row, test.kind, test.slot, ExecuteIndirect), test.indirect) << &test - cases;
    }
    // Four samples give eight words, two for each sample.
    EXPECT_THAT(wordsFor(kFragmentRow, 75, 0, Direct, 4), ElementsAre(168, 169, 170, 171, 172, 173, 174, 175));
    EXPECT_THAT(wordsFor(kBackgroundObjectRow, 2, 7), ElementsAre(76, 77, 78, 79, 80, 81));
    EXPECT_THAT(wordsFor(kBlitFastClearVertexRow, 22, 0x1FFFFFFF), ElementsAre(0x3FFFFFFF, 0x20000000));
    EXPECT_EQ(wordsFor(kEndOfTileRow, 127, 0).back(), 100u);
    EXPECT_THAT(wordsFor(kSoftwareEndOfTileRow, 63, 0), ElementsAre(279));

    Words shortList(3);
    // Writing begins at index 2, so the first two words stay 0 and only one has room. The list
    // must not be written past its end.
    kTileRow.offsetForConstantType(shortList, 2, ConstantKind::AttachmentSlabIndices, 0);
    EXPECT_THAT(shortList, ElementsAre(0, 0, 203));
}

TEST_F(VariantArguments, KernelBlock) {
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(
        textures: [{slot: 2}], samplers: [1], buffers: [0, 5, 40],
        constants: [{kind: 35}, {kind: 43, slot: 2}, {kind: 109, slot: 5}], linker: {entry_offset: 64})"));
    const BoundProgram bound(*kernel);

    Words gathered;
    // A gathered entry takes two words, and halving its first word gives an index in units of
    // eight bytes. Texture 2 takes four entries, sampler 1 takes one, and buffers 0, 5 and 40 take
    // one each. The last is 168, the place that the compute row gives to slot 40.
    for (size_t entry = 0; entry < 8; ++entry) {
        gathered.push_back(bound.block[2 * entry] / 2);
    }
    EXPECT_THAT(gathered, ElementsAre(374, 375, 376, 377, 2387, 272, 277, 168));
    // The driver constants follow the eight entries, so they begin at word 16 and take one word
    // each. The second is 476, the direct entry of kind 43 for slot 2 in a kernel.
    EXPECT_THAT(Words(bound.block.begin() + 16, bound.block.end()), ElementsAre(7, 476, 4964));
    // Eight entries of 8 bytes and three words of 4 make 76 bytes.
    EXPECT_EQ(bound.view.argumentBytes(), 76u);
    EXPECT_THAT(bound.view.threadgroupBuffers, ElementsAre(2));

    const StateLoadTrace loads = trace(bound);
    // The buffers' addresses come after five entries, at byte 40, and fill registers 0 to 5. The
    // constants follow in register 6 from byte 64.
    EXPECT_EQ(loads.uniforms.at(0).address, BoundProgram::kBlockAddress + 40);
    EXPECT_EQ(loads.uniforms.at(6).address, BoundProgram::kBlockAddress + 64);
    EXPECT_EQ(loads.shaderAddress, kernel->program_address() + 64);
}

TEST_F(VariantArguments, ALoadMayBeginBeforeTheFirstBuffer) {
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(program: {
        buffers: [{slot: 5, index: 2}, {slot: 6, index: 4}], buffer_table_bytes: 24,
        loads: [{kind: 3, count: 6}], uniform_registers: 6})"));
    // The one load fills six registers, but the first buffer belongs in register 2. Register 2
    // must read the start of the block, so the load itself begins eight bytes before it.
    const StateLoadTrace loads = trace(BoundProgram(*kernel));
    EXPECT_EQ(loads.uniforms.at(2).address, BoundProgram::kBlockAddress);
    EXPECT_EQ(loads.uniforms.at(4).address, BoundProgram::kBlockAddress + 8);
}

TEST_F(VariantArguments, WithoutTheErratumWorkaroundTheSameWordsArriveWithoutARoundsWait) {
    // The argument is set before the second device is made. The fixture's own device exists
    // already and keeps the waits.
    sys::host().bootArguments["zqv-disable-gin1087-swwa"] = 1;
    const auto other = newTestDevice();
    const auto& reply = compile("buffers: [0, 5], constants: [{kind: 35}]");
    for (const VariantKind& kind : test::indirectVariantKinds()) {
        SCOPED_TRACE(kind.name);
        const auto usual = kind.make(core, reply, {});
        const auto unguarded = kind.make(Device::of(*other), reply, {});
        const BoundProgram withWaits(*usual), withoutWaits(*unguarded);
        // The program must get shorter, while the number of registers it fills stays the same.
        EXPECT_LT(withoutWaits.program.size(), withWaits.program.size());
        EXPECT_EQ(trace(withoutWaits).uniforms.size(), trace(withWaits).uniforms.size());
    }
}

TEST_F(VariantArguments, EveryDriverConstantOfEveryProgramArrives) {
    for (const VariantKind& kind : test::everyVariantKind()) {
        for (unsigned number = 0; number < 256; ++number) {
            // The row is asked first, because the reply must declare as many words as the row has
            // entries for the constant.
            const Words entries = wordsFor(kind.row, static_cast<uint8_t>(number), 1);
            // Kinds that the row does not map are left out. A row that maps only its first
            // constant is tried with kind 0 alone.
            if (entries.empty() || (kind.row.mapsOnlyFirstConstant && number != 0)) {
                continue;
            }
            SCOPED_TRACE(testing::Message() << kind.name << ", kind " << number);
            const auto variant = kind.make(
                core, compile(sys::format("constants: [{kind: %u, slot: 1, words: %zu}]", number, entries.size())), {});
            const BoundProgram bound(*variant);
            const StateLoadTrace loads = trace(bound);
            // This constant is an address inside the argument block itself and not a word gathered
            // from the driver's tables, so no table index can be expected for it.
            if (number == toUnderlying(ConstantKind::ConstantsSelfAddress)) {
                EXPECT_EQ(loads.pointer(0), BoundProgram::kBlockAddress + 8);
                continue;
            }
            for (uint32_t word = 0; word < entries.size(); ++word) {
                // The bound tables hold their own indices, so the word that arrives tells where it
                // was gathered from.
                ASSERT_EQ(loads.word(word), bound.indexOf(entries[word], 4));
            }
        }
    }
}

TEST_F(VariantArguments, BindingsOfEveryProgramArriveOrReadZero) {
    const auto& reply = compile("textures: [{slot: 1}, {slot: 200}], samplers: [1], buffers: [1, 300]");
    for (const VariantKind& kind : test::everyVariantKind()) {
        // End-of-tile programs lay out their bindings differently and have a test of their own
        // below. Intersection programs are left out as well.
        if (kind.row.isEndOfTile || &kind.row == &kIntersectionRow) {
            continue;
        }
        SCOPED_TRACE(kind.name);
        const auto variant = kind.make(core, reply, {});
        const BoundProgram bound(*variant);
        // An entry whose eight bytes do not fit into the row's sections must read 0. Slots 200 and
        // 300 are there to reach such places, and which rows have them is decided by the row's
        // section sizes.
        const auto expected = [&](uint32_t entry) {
            return DriverArgumentOffset::liesInside(entry, 8, kind.row.sectionSizes) ? bound.indexOf(entry, 8) : 0;
        };
        // A texture takes four entries, or eight words, so the second begins at word 8 and the
        // sampler at word 16.
        EXPECT_EQ(bound.block[0], expected(kind.row.textureEntry(1, false)));
        EXPECT_EQ(bound.block[8], expected(kind.row.textureEntry(200, false)));
        EXPECT_EQ(bound.block[16], expected(kind.row.samplerEntries(1)[0]));
        EXPECT_EQ(trace(bound).word(0), expected(kind.row.bufferEntry(1)));
        // A buffer's address fills two registers, so the second buffer arrives in register 2.
        EXPECT_EQ(trace(bound).word(2), expected(kind.row.bufferEntry(300)));
    }
}

// These buffer slots stand for lists that the shader indexes while it runs: textures to read,
// textures to write, and samplers. The linker's masks say what goes into the lists: textures 0 and
// 2, and sampler 1.
constexpr char kIndexedBindings[] = R"(buffers: [49, 50, 53], constant_samplers: [{}],
    linker: {gathered_textures_low: 1, gathered_write_textures_low: 4, gathered_samplers: 2,
             buffer_slot_bits: [{slot: 50, bits: 1}, {slot: 50, bits: 0x80000000}]})";

TEST_F(VariantArguments, DescriptorsIndexedAtRunTime) {
    const auto vertex = make<VertexProgramVariant>(kVertexRow, compile(kIndexedBindings));
    const BoundProgram bound(*vertex);
    // Three addresses take 24 bytes and the lists begin at byte 32, which is entry 4. Two textures
    // of four entries each put the second list at entry 12, byte 96, and the samplers at entry 20,
    // byte 160.
    const auto entry = [&](size_t index) { return bound.block[2 * index] / 2; };
    // Textures 0 and 2 twice, sampler 1, and the constant sampler.
    EXPECT_THAT((Words{entry(4), entry(8), entry(12), entry(16), entry(20)}), ElementsAre(164, 196, 168, 200, 2209));
    // A place in the sampler list takes 32 bytes, so the constant sampler follows at byte 192,
    // word 48. Its own descriptor is copied there, not an index into a table.
    EXPECT_EQ(bound.block[48], loadUnaligned<uint32_t>(vertex->esl_state.data().samplerTable().data()));
    EXPECT_EQ(bound.view.needs.writtenTextures, ArgumentMask::of(2));

    const StateLoadTrace loads = trace(bound);
    EXPECT_EQ(loads.pointer(0), BoundProgram::kBlockAddress + 32);
    // Bit 63 comes from the linker's slot bits, which name slot 50. The kernel below has none and
    // gets the plain address of its second list.
    EXPECT_EQ(loads.pointer(2), (BoundProgram::kBlockAddress + 96) | bit(63));
    EXPECT_EQ(loads.pointer(4), BoundProgram::kBlockAddress + 160);

    // A kernel names the same three lists by other slots.
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(buffers: [44, 45, 48],
        linker: {gathered_textures_low: 1, gathered_write_textures_low: 4, gathered_samplers: 2})"));
    const StateLoadTrace kernelLoads = trace(BoundProgram(*kernel));
    EXPECT_THAT((std::array{kernelLoads.pointer(0), kernelLoads.pointer(2), kernelLoads.pointer(4)}),
                ElementsAre(loads.pointer(0), BoundProgram::kBlockAddress + 96, loads.pointer(4)));
}

TEST_F(VariantArguments, ConstantSamplersAreFoundWithoutAnyThatIsBound) {
    const auto& reply = compile("buffers: [53], constant_samplers: [{}, {max_anisotropy: 4}]");
    const auto vertex = make<VertexProgramVariant>(kVertexRow, reply);
    const BoundProgram bound(*vertex);
    // Turns the address that the shader receives into a word index in the block, so the samplers
    // are looked up just where the shader would find them.
    const uint64_t first = (trace(bound).pointer(0) - BoundProgram::kBlockAddress) / sizeof(uint32_t);
    const std::span<const uint8_t> samplers = vertex->esl_state.data().samplerTable();
    for (size_t word = 0; word < 2; ++word) {
        EXPECT_EQ(bound.block.at(first + word), loadUnaligned<uint32_t>(&samplers[4 * word]));
        // Samplers lie 32 bytes apart, both in the table and in the block, so the second begins
        // eight words after the first.
        EXPECT_EQ(bound.block.at(first + 8 + word), loadUnaligned<uint32_t>(&samplers[32 + 4 * word]));
    }
}

TEST_F(VariantArguments, SamplersWithBorderColoursTakeThreeEntries) {
    const auto& reply = compile("samplers: [1, 3], buffers: [0], linker: {gathered_samplers: 4}");
    const ComputeProgramVariant kernel(core, reply, {.extendedSamplers = true});
    const BoundProgram bound(kernel);
    Words gathered;
    // Samplers 1 and 3 take entries 0 to 5, three each, and buffer 0 takes entry 6. Entry 7 is
    // passed over, since the gathered list begins at entry 8. The mask 4 puts sampler 2 there, at
    // 2391, between 2387 for sampler 1 and 2395 for sampler 3.
    for (const size_t entry : {0, 1, 2, 3, 4, 5, 6, 8, 9, 10}) {
        gathered.push_back(bound.block[2 * entry] / 2);
    }
    EXPECT_THAT(gathered, ElementsAre(2387, 2388, 2389, 2395, 2396, 2397, 272, 2391, 2392, 2393));
    // The buffer's address lies after six entries of eight bytes, at byte 48.
    EXPECT_EQ(trace(bound).uniforms.at(0).address, BoundProgram::kBlockAddress + 48);
}

TEST_F(VariantArguments, EndOfTileHasItsOwnLayout) {
    const auto variant = make<EndOfTileProgramVariant>(kEndOfTileRow, compile(kIndexedBindings));
    const BoundProgram bound(*variant);
    const auto entry = [&](size_t index) { return bound.block[2 * index] / 2; };
    // The lists begin at the same entries as for a vertex program, but the descriptors come from
    // other places.
    EXPECT_THAT((Words{entry(4), entry(8), entry(12), entry(16), entry(20)}), ElementsAre(141, 149, 205, 213, 140));
    const StateLoadTrace loads = trace(bound);
    EXPECT_EQ(loads.pointer(0), BoundProgram::kBlockAddress + 32);
    // The same reply gives slot 50 the top bit in a vertex program; here the address arrives
    // without it.
    EXPECT_EQ(loads.pointer(2), BoundProgram::kBlockAddress + 96);
    EXPECT_EQ(loads.pointer(4), BoundProgram::kBlockAddress + 160);

    // It writes its attachments: a texture of its own is always bound as writable.
    const BoundProgram writer(*make<EndOfTileProgramVariant>(kEndOfTileRow, compile("textures: [{slot: 1}]")));
    EXPECT_THAT((Words{writer.block[0] / 2, writer.block[2] / 2, writer.block[6] / 2}), ElementsAre(209, 210, 212));
}

TEST_F(VariantArguments, LoadsOfConstantsAndBufferContents) {
    const auto kernel = make<ComputeProgramVariant>(kComputeRow, compile(R"(
        program: {constants: [1,0,0,0, 2,0,0,0, 3,0,0,0, 4,0,0,0, 5,0,0,0, 6,0,0,0, 7,0,0,0],
                  constant_calculations: [{register_halves: [8, 9, 18]}], constant_calculation_no_inline: true,
                  loads: [{kind: 5, buffer: 2, count: 1, destination: 13, offset: 3},
                          {kind: 5, buffer: 200, count: 1, destination: 14},
                          {kind: 6, count: 6, destination: 4, offset: 1}, {kind: 9, count: 2, destination: 0}]},
        linker: {tags_constants_address: true, constant_calculation_offsets: [16]})"));
    const BoundProgram bound(*kernel);
    const StateLoadTrace loads = trace(bound);

    // The linker asks for a tagged address, which sets bits 40 to 47 above the address of the
    // constants.
    EXPECT_EQ(loads.pointer(0), 0xFF0000000000 | kernel->esl_state.data().constantsAddress());
    // Six words are loaded from word 1 of the constants into registers 4 to 9. Register 4 thus
    // holds 2, register 7 holds 5 and register 9 holds 7.
    EXPECT_THAT((Words{loads.word(4), loads.word(7), loads.word(9)}), ElementsAre(2, 5, 7));
    // Entry 2 of the other table begins at its word 4, and an offset of three words adds 12 bytes.
    EXPECT_EQ(loads.uniforms.at(13).address, loadUnaligned<uint64_t>(&bound.otherTable[4]) + 12);
    // Buffer 200 has no entry, so its base is 0 and the address lies within 0x8000 of it, on
    // either side. Adding 0x8000 brings an address that wrapped below 0 back up, and one unsigned
    // comparison then covers both sides.
    EXPECT_LT(loads.uniforms.at(14).address + 0x8000, 0x10000u);
    // Registers 0, 1, 4 to 9, 13 and 14 are asked for. They touch all four groups of registers 0
    // to 15, which makes 16.
    EXPECT_EQ(loads.uniforms.size(), 16u) << "every group of four is whole";
    // Half n belongs to register n / 2, with even halves the low ones. Halves 8 and 9 are register
    // 4, which holds 2, and half 18 is the low half of register 9, which holds 7. They are packed
    // in order from half 8 on.
    EXPECT_THAT(loads.constantProgram, ElementsAre(std::pair(8, 2), std::pair(9, 0), std::pair(10, 7)));
    EXPECT_EQ(loads.branchTarget, kernel->program_address() + 16);
    EXPECT_TRUE(kernel->esl_state.groups().used.buffers.test(2));
}

TEST_F(VariantArguments, Groups) {
    const auto& reply = compile(R"(buffers: [44, 49, 63, 64], samplers: [1],
        argument_buffers: [{slot: 7, members: [{id: 0, kind: Texture}]}],
        constants: [{kind: 84}, {kind: 109, slot: 50}, {kind: 13, slot: 70}, {kind: 113, slot: 0x400002},
                    {kind: 139, slot: 38, written: true}])");
    const auto vertex = make<VertexProgramVariant>(kVertexRow, reply);
    const ArgumentGroups& groups = vertex->esl_state.groups();
    // Slot 49 is missing, since in a vertex program it names a list and not a buffer. Slot 38
    // comes from the last constant, and slot 64 is bit 0 of the upper word.
    EXPECT_EQ(groups.direct.buffers, (ArgumentMask{bit(38) | bit(44) | bit(63), 1}));
    // The used buffers include the direct ones. Slot 7, the argument buffer, is among those added.
    EXPECT_EQ(groups.used.buffers.low, groups.direct.buffers.low | bit(7) | bit(47) | bit(48) | bit(50) | bit(52));
    EXPECT_EQ(groups.loaded.buffers, ArgumentMask::of(50));
    EXPECT_EQ(groups.loaded.textures, ArgumentMask::of(70));
    EXPECT_EQ(groups.used.samplers, ArgumentMask::of(1));
    EXPECT_EQ(groups.loaded.renderState, ArgumentMask::of(toUnderlying(RenderStateValue::Amplification)));
    EXPECT_EQ(vertex->writtenBuffers, ArgumentMask::of(38));

    // With the texture's place in the heap, a program may write any that the linker calls writable.
    const std::string heapSlot = "constants: [{kind: 93, slot: 1}], linker: {writable_textures_low: 6}";
    for (const bool stores : {false, true}) {
        const auto& handles = compile(heapSlot + (stores ? ", program: {has_texture_stores: true}" : ""));
        EXPECT_EQ(make<FragmentProgramVariant>(kFragmentRow, handles)->view().needs.writtenTextures.low,
                  stores ? 6 : 0);
    }

    const auto kernel = make<ComputeProgramVariant>(kComputeRow, reply);
    // For a kernel it is slot 44 that names a list, so slot 49 is an ordinary buffer here and 44
    // drops out.
    EXPECT_EQ(kernel->esl_state.groups().direct.buffers.low, bit(38) | bit(49) | bit(63));
    EXPECT_FALSE(kernel->writtenBuffers.any());

    const auto& bare = compile("");
    // Each row has the bits that even an empty reply gives it, and then those for the reply above.
    for (const auto& [row, always, withArguments] : {std::tuple{&kVertexRow, bit(15), uint64_t{0xEA00}},
                                                     {&kBlitFastClearVertexRow, bit(15), 0xEA00},
                                                     {&kMeshRow, 0xE00000000, 0xEA0000000},
                                                     {&kFragmentRow, bit(43), bit(39) | bit(41) | bit(43)},
                                                     {&kObjectRow, 0, 0}}) {
        EXPECT_EQ(make<ProgramVariant>(*row, bare)->esl_state.potentialDirtyBits(), always);
        EXPECT_EQ(make<ProgramVariant>(*row, reply)->esl_state.potentialDirtyBits(), withArguments);
    }
}

TEST_F(VariantArguments, IndirectCommandsReadTheirABIBuffers) {
    const auto& reply = compile(R"(buffers: [3, 62], argument_buffers: [{slot: 2, members: [{id: 0, kind: Buffer}]}],
        constants: [{kind: 109, slot: 1}, {kind: 131, slot: 5}, {kind: 43, slot: 2}])");
    // One row for each kind that indirectVariantKinds() returns, in the same order. A kind added
    // there needs a row here, or the loop runs past the end.
    const struct {
        GpuAddress buffer62, size, stride;
        std::optional<GpuAddress> threadgroupOffset;
    } expected[] = {
        {abiBuffer(2) + 56, abiBuffer(4) + 4 * 72, abiBuffer(14) + 20, std::nullopt},
        {abiBuffer(2) + 56, abiBuffer(4) + 4 * 72, abiBuffer(14) + 20, abiBuffer(12) + 8},
        {abiBuffer(2) + 56, abiBuffer(4) + 4 * 72, abiBuffer(14) + 20, abiBuffer(2) + 4 * 36},
        {abiBuffer(2) + 56, abiBuffer(4) + 4 * 72, abiBuffer(4) + 4 * 75, abiBuffer(4) + 4 * 256},
        {abiBuffer(8) + 16, abiBuffer(4) + 4 * 70, abiBuffer(14) + 20, abiBuffer(2) + 4 * 36},
    };
    for (size_t stage = 0; const VariantKind& kind : test::indirectVariantKinds()) {
        SCOPED_TRACE(kind.name);
        const auto variant = kind.make(core, reply, indirect);
        StateLoadTrace loads = traceIndirect(*variant);
        const auto& [buffer62, size, stride, threadgroupOffset] = expected[stage++];
        // Buffers 3 and 62 and the argument buffer fill registers 0 to 5, two each, and the three
        // constants follow from register 6. Addresses in ABI buffer 6 are eight bytes apart, so
        // slot 3 lies at byte 24 and slot 2 at byte 16.
        EXPECT_EQ(loads.uniforms[0].address, abiBuffer(6) + 24);
        EXPECT_EQ(loads.uniforms[2].address, buffer62);
        EXPECT_EQ(static_cast<uint32_t>(loads.uniforms[4].address), static_cast<uint32_t>(abiBuffer(6) + 16));
        EXPECT_EQ(loads.uniforms[6].address, size);
        EXPECT_EQ(loads.uniforms[7].address, stride);
        // Kind 43 has no words in the vertex row, even for indirect commands. The case without an
        // offset expects address 0.
        EXPECT_EQ(loads.uniforms[8].address, threadgroupOffset.value_or(0));
        // What runs before the others has set up their local memory.
        EXPECT_EQ(loads.localMemory.has_value(), &kind.row == &kVertexRow || &kind.row == &kMeshRow);
        EXPECT_EQ(loads.shaderAddress, variant->code().heapAddress() + bit(36) + variant->esl_state.entryOffset());
    }
}

TEST_F(VariantArguments, WithoutAnIndirectProgramTheVariantStillWorks) {
    // Each case is a reply for which no indirect program can be built, with the exact text that
    // this writes to standard error. Only the first says anything.
    const std::pair<const char*, const char*> cases[] = {
        {"constants: [{kind: 64, words: 2}]", "ZQV: second-level indirections not handled in EI uniform ABI\n"},
        {"program: {uniform_registers: 257}", ""},
        {"textures: [{slot: 0}]", ""},
    };
    for (const auto& [fields, message] : cases) {
        const auto& reply = compile(fields);
        for (const VariantKind& kind : test::indirectVariantKinds()) {
            std::shared_ptr<LinkedProgramVariant> variant;
            EXPECT_EQ(
                test::captureStandardError([&] { variant = make<LinkedProgramVariant>(kind.row, reply, indirect); }),
                message);
            // The copy is completed after the failure, with needs of its own. Its 64 bytes of
            // spill must reach the state load as 16 words, which shows that the direct program is
            // intact.
            const auto linked = variant->newCopy();
            linked->complete({.spill_and_tls_bytes = 64});
            EXPECT_FALSE(linked->esl_state.hasExecuteIndirectProgram()) << kind.name;
            EXPECT_EQ(trace(BoundProgram(*linked)).spillWords, 16u);
        }
    }
}

/// A kernel with a remap of the test's own.
struct RemappedKernel : ProgramVariant {
    // Hands the remap to the base class as it is, so a test can fill the lists before the
    // program's block is laid out.
    RemappedKernel(Device& device, const ZQKDeserializedReply& reply, const ProgramBindingRemap& remap)
        : ProgramVariant(kComputeRow, device, reply, remap, {}, {}) {
        publish(compiledNeeds());
    }
};

TEST_F(VariantArguments, ListsOfARemapFilledByHand) {
    const auto& reply = compile("constants: [{kind: 35}], constant_samplers: [{}], bindless_constant_samplers: true");
    ProgramBindingRemap remap(reply, ProgramType::Compute);
    remap.bindingTable = {{11}, {22, 33}, {}, {}};
    // Only the remap mentions buffer 9. That makes it count as loaded, so a change to it must set
    // remapLoaded below.
    remap.extraLoadedBuffers.set(9);
    remap.firstGatherList = {{2, 0xA}, {0x8003, 0xB}};
    remap.secondGatherList = {{4, 0xC}, {6, 0xD}, {8, 0xE}};
    const auto kernel = std::make_unique<RemappedKernel>(core, reply, remap);

    // After two leading words the entries 11, 22 and 33 follow one another. The empty lists add
    // nothing to them.
    EXPECT_THAT((read<std::array<uint32_t, 5>>(kernel->esl_state.data().bindingRemapTableAddress())),
                ElementsAre(0x20001, 0x20001, 11, 22, 33));
    // A copy of the program refers to the same table and does not place another.
    EXPECT_EQ(RemappedKernel(*kernel).esl_state.data().bindingRemapTableAddress(),
              kernel->esl_state.data().bindingRemapTableAddress());
    EXPECT_EQ(kernel->view().argumentBytes(), 32u + 8 + 4 + 8);
    EXPECT_EQ(trace(BoundProgram(*kernel)).word(0), 7u);
    EXPECT_EQ(trace(BoundProgram(*kernel)).word(1), kernel->constant_sampler_heap_indices.at(0));
    EXPECT_TRUE(getDirtyArguments(kernel->esl_state.groups(), {.buffers = ArgumentMask::of(9)}).remapLoaded);

    kernel->esl_state.placeGatherTable(remap);
    EXPECT_THAT((read<std::array<uint32_t, 5>>(kernel->esl_state.gatherTableAddress())),
                ElementsAre(0x30002, 0xA4000, 0xB0003, 0xD2000, 0xE8000));
    EXPECT_EQ(kernel->esl_state.gatherTableSize(), 28u);
}

TEST_F(VariantArguments, ADrawAllocatesNothing) {
    const auto vertex = make<VertexProgramVariant>(kVertexRow, compile(kIndexedBindings));
    // Bound before the counter starts, so only the work of a draw is counted: finding what is
    // dirty, taking the view and emitting the program again.
    BoundProgram bound(*vertex);
    const test::AllocationCounter allocations;
    EXPECT_TRUE(getDirtyArguments(vertex->esl_state.groups(), {.textures = ArgumentMask::of(2)}).direct);
    // The view is the same object each time, which is why asking for it costs no allocation.
    EXPECT_EQ(&vertex->view(), &bound.view);
    bound.emit();
    EXPECT_EQ(allocations.count(), 0u);
}

}  // namespace
}  // namespace ZQV
