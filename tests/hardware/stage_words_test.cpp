/*
 * Checks the packed words that stages and passes hand to the hardware, bit by bit. Shader settings
 * in a VsStateConfig, together with the sizes in kSizes, go through the make functions, and the
 * finished record is compared as plain 32-bit words. Words that hold addresses are made in two
 * steps: make prepares what is known early, and withAddresses or with returns the completed copy.
 * The later tests cover which draw buffer components a pass writes and which argument changes make
 * a stage emit its state again.
 */
#include "hardware/raster/zqvs_pass_info.h"
#include "hardware/raster/zqvs_stage_words.h"
#include "hardware/shader/zqvs_argument_mask.h"
#include "tests/support/record_words.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using test::wordsOf;

constexpr InvariantSizes kSizes = InvariantSizes::fromBytes(40, 20);

TEST(StageWords, VertexWords) {
    VsStateConfig config;
    config.spill_buffer_bytes = 16;
    config.outputWords = 4;
    config.amplifiedOutputWords = 2;
    config.flags = VsStateConfig::kFlag4;
    const VertexShaderWordSets sets = makeVertexShaderWordSets(config, kSizes);
    EXPECT_EQ(wordsOf(sets[0]), (std::array<uint32_t, 7>{0x4000002E, 0x80000600, 0x50, 0, 0x00020704, 0x30, 0}));
    EXPECT_EQ((std::array{sets[1].control, sets[2].control, sets[5].control}), (std::array{0u, 0x31u, 2u}));

    config.hasStores = true;
    config.setPrimitiveId(true);
    EXPECT_EQ(VertexShaderWords::make(config, kSizes, false).control, 0x74u);
}

TEST(StageWords, OutputState) {
    // Without flag 0x200 a count of 20 fills only the low 18 bits. With it the run goes on above
    // but leaves out bit 18, so 20 gives 0xFFFFF less 0x40000, or 0xBFFFF. A count of 31 also
    // leaves bits 24 and 25 clear, and 200 gives the same word as 31. The small flags have places
    // of their own: 0x81 sets bits 18 and 19, and 0x14 sets bits 24 and 26.
    const struct {
        uint32_t count, flags, expected;
    } cases[] = {{20, 0, 0x0003FFFF},      {20, 0x200, 0x000BFFFF}, {31, 0x200, 0x7CFBFFFF},
                 {200, 0x200, 0x7CFBFFFF}, {8, 0x03, 0x001800FF},   {8, 0x3C, 0x0F0000FF},
                 {8, 0x23C, 0x030000FF},   {0, 0x81, 0x000C0000},   {8, 0x14, 0x050000FF}};
    for (const auto& [count, flags, expected] : cases) {
        VsStateConfig config;
        config.output_count = count;
        config.flags = flags;
        config.outputWords = 4;
        config.amplifiedOutputWords = 2;
        // The upper half holds the output words from bit 32, here 4, and the amplified ones from
        // bit 48, here 2.
        EXPECT_EQ(OutputState::make(config), 0x0002000400000000 | expected) << count << ' ' << flags;
    }
}

TEST(StageWords, MeshWords) {
    // The low half is the count less one and the upper half is that value over 16: 17 gives 16 and
    // 1, 512 gives 511 and 31. Zero can't be stored less one, so it has a pattern of its own, 31
    // over 0.
    for (const auto& [primitives, expected] :
         {std::pair{0u, 0x001F0000u}, {1, 0}, {17, 0x00010010}, {512, 0x001F01FF}}) {
        EXPECT_EQ(MeshStageWords::make({}, kSizes, primitives, {}).primitives, expected);
    }
    VsStateConfig config;
    config.primitiveBytes = 6;
    config.amplifiedPrimitiveBytes = 4;
    config.firstMemoryBytes = 17;
    config.threadgroupMemoryBytes = 16;
    config.secondMemoryBytes = 1;
    config.flags = VsStateConfig::kFlag10 | VsStateConfig::kFlag0;
    // The group size 32, 2, 1 packs at bits 0, 11 and 22: 0x20 + 0x1000 + 0x400000 = 0x401020.
    EXPECT_EQ(wordsOf(MeshStageWords::make(config, kSizes, 3, {32, 2, 1})),
              (std::array<uint32_t, 9>{0, 0x90, 0x60000, 0x50, 0, 0x80000002, 0x401020, 0x30005, 0x4003}));
    EXPECT_EQ(MeshSizeWord::make(config), 0x84000402u);

    // Only the flags change from here, so the low bits of the primitive and size words, 2 and
    // 0x402, must stay as they were.
    config.flags = VsStateConfig::kFlag1 | VsStateConfig::kFlag8 | VsStateConfig::kFlag9 | VsStateConfig::kPrimitiveId;
    const MeshStageWords words = MeshStageWords::make(config, kSizes, 3, {});
    EXPECT_EQ((std::array{words.control, words.primitives, MeshSizeWord::make(config)}),
              (std::array{0xD0u, 0x40000002u, 0x60000402u}));
}

TEST(StageWords, AddressesJoinThePreparedWords) {
    // The low 32 bits of the address fill the upper half and its next byte, 0x12, the lowest byte.
    EXPECT_EQ(StateRecordPointer::make(0x1234567890, sizeof(VaryingStateRecord)), 0x3456789000000512u);
    EXPECT_EQ(wordsOf(FragmentStateWords::make(kSizes, 0x13, 5, 3).withAddresses(0x1234567890, 0x4000000080)),
              (std::array<uint32_t, 7>{0x00800000, 0x05030012, 0x34567890, 6, 0x00400050, 2, 3}));
    EXPECT_EQ(FragmentStateWords::make(kSizes, 0, 5).varyingCounts, 0x00050000u);

    const TileProgramWords words = TileProgramWords::make(kSizes).with(0x12345680, 0x1FFFF);
    // The 17 bits of 0x1FFFF start at bit 47 and so end exactly at bit 63; the lower bits keep the
    // prepared value.
    EXPECT_EQ(words.control, 0xFFFF800006000050u);
    EXPECT_EQ(words.program, 0x12345680u);
}

// Enables one draw buffer per entry, from slot 0 up without gaps. The enabled bits are cast to
// eight bits, so a list may have at most eight entries.
_ZQKDrawBufferState targets(std::initializer_list<uint32_t> componentCounts) {
    _ZQKDrawBufferState state;
    unsigned target = 0;
    for (const uint32_t components : componentCounts) {
        state.encoded[target].numWrittenComponents = components & 7;
        state.state.enabledBits |= static_cast<uint8_t>(1u << target++);
    }
    return state;
}

TEST(PassInfo, ComponentsMergeUntilTheyFit) {
    const _ZQKDrawBufferState eight = targets({4, 4, 4, 4, 4, 4, 4, 4});
    // Masks come in with four bits per target and leave with one bit per written component, so {2,
    // 4} turns bits 1, 4 and 6 into 1, 2 and 4. When the bits run out, components share: first 1
    // and 2 of a four-component target, then those of three-component targets too, then further
    // down to one bit per target. With 5 bits for eight targets, target 5 shares bit 0 with target
    // 0. Spare bits at the top repeat the last used one, hence 0x1FFFF and 0x180.
    const struct {
        _ZQKDrawBufferState state;
        unsigned bits;
        uint64_t shared, pass;
        uint32_t expected;
        // Set when a shared output bit stands for components of which only some are in the pass
        // mask, and also in the row where the shared and pass masks overlap.
        bool mixed;
    } cases[] = {
        {targets({}), 17, 0, 0xF, 0, false},
        {targets({4}), 17, 0, 0xF, 0x1FFFF, false},
        {targets({2, 4}), 17, 0x2, 0x52, 0x16, true},
        {targets({4, 4, 4, 4, 3}), 17, 0, 0x20006, 0x2002, false},
        {targets({4, 4, 4, 4, 3}), 17, 0, 0x2, 0x2, true},
        {targets({3, 3, 3, 3, 3, 3}), 17, 0, 0x60, 0x8, false},
        {eight, 17, 0, 0xF, 0x3, false},
        {eight, 17, 0, 0x1, 0x1, true},
        {eight, 9, 0, 0xF0000000, 0x180, false},
        {eight, 5, 0, 0x00F0000F, 0x1, false},
        {eight, 5, 0, 0x00F00000, 0x1, true},
    };
    for (const auto& test : cases) {
        const PassMask mask = zqvsGetShaderPassInfo(test.bits, test.state, test.shared, test.pass);
        EXPECT_EQ(std::pair(mask.bits, mask.mixed), std::pair(test.expected, test.mixed)) << &test - cases;
    }
}

TEST(PassInfo, ControlBits) {
    _ZQKDrawBufferState state = targets({4});
    EXPECT_EQ((FragmentPassProperties{.passKind = 1}.controlBits(state, 0, 1)), 0x0000000144000000u);
    EXPECT_EQ((FragmentPassProperties{.passKind = 2}.controlBits(state, 1, 1)), 0x0000000160000000u);
    EXPECT_EQ((FragmentPassProperties{.passKind = -1}.controlBits(state, 1, 1)), 0x0000000100000000u);
    EXPECT_EQ((FragmentPassProperties{.two_pass_fb_opa = true}.controlBits(state, 1, 1)), 0x0000000120400000u);
    // The outer parentheses are needed, since the preprocessor would split the macro arguments at
    // the commas inside the braces.
    EXPECT_EQ((FragmentPassProperties{.has_explicit_lib_info = true, .libMask = {5, true}}.controlBits(state, 0, 1)),
              0x0000010520000000u);
    state.state.sampleCountPOT = 1;
    EXPECT_EQ((FragmentPassProperties{.passKind = 2}.controlBits(state, 1, 1)), 0x0000000164000000u);
    // Slot 7 is not enabled, yet its unknown format alone brings the whole word to zero.
    state.encoded[7].setFormat(DrawBufferFormat::Unknown);
    EXPECT_EQ(FragmentPassProperties{}.controlBits(state, 1, 1), 0u);
}

TEST(DirtyArguments, EachGroupSetsItsBitInEachStage) {
    // Each group gets one argument, in a different place. Indices 63 and 64 lie on both sides of
    // the boundary between the two 64-bit halves of a mask.
    ArgumentGroups groups;
    groups.direct.buffers.set(63);
    groups.used.textures.set(64);
    groups.loaded.renderState.set(3);
    groups.remapDirect.samplers.set(1);
    groups.remapLoaded.buffers.set(64);
    const struct {
        ArgumentSet changed;
        // Any match sets bits 13 and 14. The direct, remapped direct, loaded and remapped loaded
        // groups add bits 9, 10, 11 and 12; the used group adds none. The last row touches no
        // listed argument and gives 0.
        uint64_t vertexBits;
    } cases[] = {
        {{.buffers = ArgumentMask::of(63)}, 0x6200},    {{.textures = ArgumentMask::of(64)}, 0x6000},
        {{.renderState = ArgumentMask::of(3)}, 0x6800}, {{.samplers = ArgumentMask::of(1)}, 0x6400},
        {{.buffers = ArgumentMask::of(64)}, 0x7000},    {{.buffers = {0xF, 2}, .textures = ArgumentMask::of(0)}, 0},
    };
    for (const auto& [changed, vertexBits] : cases) {
        const DirtyArguments dirty = getDirtyArguments(groups, changed);
        EXPECT_EQ(kVertexDirtyBits.reemit(dirty), vertexBits);
        EXPECT_EQ(kObjectDirtyBits.reemit(dirty), vertexBits << 10);
        EXPECT_EQ(kMeshDirtyBits.reemit(dirty), vertexBits << 20);
        // The fragment stage has no counterpart to bit 14, so it is removed before the shift.
        EXPECT_EQ(kFragmentDirtyBits.reemit(dirty), (vertexBits & ~bit(14)) << 30);
    }
}

}  // namespace
}  // namespace ZQV
