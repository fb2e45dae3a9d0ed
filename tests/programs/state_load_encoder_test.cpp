/*
 * Encodes programs that load a shader's state, decodes the bytes again and compares what each
 * register, branch or instruction turns out to be. Most tests go through build(), which hands
 * requests to an EslBuilder, drains it, finishes the encoder and passes it to run(). There the
 * addresses are patched in and the result is traced against simulated memory. The buffer addresses
 * below are shared by the emission and the expectations, and the memory's contents are computed
 * from the address, so a load from a wrong place shows as a wrong value. Other tests use the
 * encoder directly and compare its bytes.
 */
#include "programs/state_load/zqvs_state_load_builder.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/hex_bytes.h"
#include "tests/support/state_load_decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

using namespace test;
using testing::ElementsAre;
using Encoder = ESLStateLoadEncoderGen2;
using Ending = StateLoadTrace::Ending;

// Two addresses that differ in one byte, so ProfileControlFollowsTheVariantsGroup can tell from
// the encoded bytes which one was taken.
constexpr ProfileControlProgram kProfileControl{{0x10'00004000, 0x10'00005000}, {}};
constexpr uint64_t kGather = 0x20'00001000;
// The second buffer lies 0x1000 bytes below a 4 GiB boundary. Offsets of 0x1000 and more from it
// carry into the upper half of the address: 0x22'FFFFF000 + 0x1000 is 0x23'00000000.
constexpr uint64_t kUserBuffers[] = {0x21'00000000, 0x22'FFFFF000, 0x23'00000000};
// The halves of the second entry differ, 0x12345678 and 0x32, so a test that asks for one of them
// notices if it gets the other.
constexpr uint64_t kDriverTable[] = {0x31'00000000, 0x32'12345678};
// Offsets into the constant space are given to the builder relative to this origin, while the
// trace reads the space from its start. Expectations therefore add it.
constexpr uint32_t kConstantSpaceOrigin = 24576;

// The product wraps at 64 bits and its upper half is the word, so neighbouring addresses hold
// unlike contents without any table behind them.
uint32_t memoryWord(uint64_t address) {
    return static_cast<uint32_t>(address * 0x9E3779B97F4A7C15 >> 32);
}
// The complement differs from memoryWord() for the same number, so a load that goes to memory and
// not to the constant space is noticed.
uint32_t constantSpaceWord(uint64_t offset) {
    return ~memoryWord(offset);
}
// Each ABI buffer has 4 GiB to itself: buffer 6 lies at 0x46'00000000 and buffer 8 at
// 0x48'00000000.
uint64_t abiAddress(uint32_t abi) {
    return uint64_t{0x40 + abi} << 32;
}

StateLoadTrace run(const Encoder& encoder, const LdShdrTransform& transform = {}, bool ofCommand = false) {
    std::vector<uint8_t> program(encoder.size());
    // The counter starts after the output has been allocated, so it sees the emission alone, which
    // must not allocate. The output is exactly encoder.size() bytes long, and the end that is
    // returned must agree with that.
    const AllocationCounter allocations;
    const uint8_t* end = encoder.emitUscStateLoad(program.data(), kGather, kUserBuffers, kDriverTable, transform);
    EXPECT_EQ(allocations.count(), 0u);
    EXPECT_EQ(end, program.data() + program.size());

    StateLoadInputs inputs{memoryWord, constantSpaceWord, {}, encoder.inlineCodeOffset()};
    for (const uint32_t abi : {6u, 8u, 12u, 14u, 16u}) {
        inputs.abiBuffers[abi] = abiAddress(abi);
    }
    if (ofCommand) {
        inputs.abiBuffers[2] = abiAddress(2);
        inputs.abiBuffers[4] = abiAddress(4);
    }
    return traceStateLoad(program, inputs);
}

StateLoadTrace build(const std::function<void(EslBuilder&)>& requests, bool suppressWaits = false,
                     bool ofCommand = false) {
    Encoder encoder(ProgramVariantType::Compute);
    EslBuilder builder(encoder, kProfileControl, nullptr, suppressWaits);
    requests(builder);
    // The builder is drained before the encoder is finished, and only then does run() ask for the
    // size and emit.
    builder.drain();
    encoder.finish();
    return run(encoder, {}, ofCommand);
}

/// Makes random requests of every kind and notes what each register must then hold.
struct RandomRequests {
    std::mt19937 random;
    /// An indirect command has ABI buffers where others keep the addresses of the gather buffer and the constant space.
    bool ofCommand = false;
    std::map<uint32_t, uint32_t> expected{};

    // The remainder of a seeded mt19937 is the same with every standard library, which the
    // standard distributions do not promise. A failing seed can thus be repeated anywhere.
    uint32_t below(uint32_t limit) { return static_cast<uint32_t>(random() % limit); }
    // Registers are filled from 0 without gaps, so the number of expectations is also the next
    // free register. Each request must take its destination from here before its expectations are
    // added.
    uint32_t next() const { return static_cast<uint32_t>(expected.size()); }
    // The lowest word comes first, and words past the second are 0. Four words of 0x22'FFFFF000
    // are 0xFFFFF000, 0x22, 0 and 0.
    void expectValue(uint32_t count, uint64_t value) {
        for (uint32_t i = 0; i < count; ++i, value >>= 32) {
            expected.emplace(next(), static_cast<uint32_t>(value));
        }
    }
    void expectWords(uint32_t count, uint64_t address, uint32_t (*read)(uint64_t) = memoryWord) {
        for (uint32_t i = 0; i < count; ++i) {
            expected.emplace(next(), read(address + 4 * i));
        }
    }
    static uint64_t pointerAt(uint64_t address, uint32_t (*read)(uint64_t) = memoryWord) {
        return read(address) | uint64_t{read(address + 4)} << 32;
    }

    void add(EslBuilder& builder) {
        // Offsets are multiples of 4 up to 4 * 0x5FFF = 0x17FFC, which is more than 16 bits hold.
        // Requests that take a 16-bit offset get the truncated one: 0x10004 becomes 4.
        const uint32_t dst = next(), count = 1 + below(4), offset = 4 * below(0x6000), inner = 4 * below(0x6000);
        const auto near = static_cast<uint16_t>(offset);
        // ABI buffers 2 and 4 stand last in both lists, so the smaller limit keeps them from
        // programs that are not commands.
        const uint32_t slot = below(5), abi = std::array{6u, 8u, 16u, 12u, 14u, 2u, 4u}[below(ofCommand ? 7 : 5)];
        const uint32_t pointerAbi = std::array{6u, 8u, 16u, 2u, 4u}[below(ofCommand ? 5 : 3)];
        // Slots 0 to 2 stand for the user buffers, numbered from kUserTable, and slots 3 and 4 for
        // the driver table, numbered from 0.
        const uint32_t index = slot < 3 ? Encoder::kUserTable + slot : slot - 3;
        const uint64_t buffer = slot < 3 ? kUserBuffers[slot] : kDriverTable[slot - 3];
        uint32_t kind = below(12);
        // A command has neither the gather buffer nor the constant space, so the kinds that read
        // them turn into loads from ABI buffers: 10 becomes 8, while 5 and 11 become 9.
        if (ofCommand && (kind == 5 || kind >= 10)) {
            kind = 8 + kind % 2;
        }
        switch (kind) {
            case 0: builder.loadImmediate(dst, count, buffer + offset); return expectValue(count, buffer + offset);
            case 1: builder.loadImmediateUserBuffer(dst, index); return expectValue(2, buffer);
            // This index counts 32-bit words, not entries: word 3 is the upper half of the second
            // entry, 0x32.
            case 2: builder.loadImmediateDriverArgument(dst, 3); return expectValue(1, kDriverTable[1] >> 32);
            case 3: builder.loadABIBufferBase(dst, abi); return expectValue(2, abiAddress(abi));
            case 4: builder.loadAbsolute(dst, count, buffer + offset); return expectWords(count, buffer + offset);
            case 5: builder.loadFromGatherBuffer(dst, count, near); return expectWords(count, kGather + near);
            case 6: builder.loadFromUserBuffer(dst, count, offset, index); return expectWords(count, buffer + offset);
            case 7:
                builder.loadFromIndirectUserBuffer(dst, count, offset, inner, index);
                return expectWords(count, pointerAt(buffer + offset) + inner);
            case 8:
                builder.loadFromABIBuffer(dst, count, offset, abi);
                return expectWords(count, abiAddress(abi) + offset);
            case 9:
                builder.loadFromIndirectBuffer(dst, count, offset, inner, pointerAbi);
                return expectWords(count, pointerAt(abiAddress(pointerAbi) + offset) + inner);
            case 10:
                builder.loadFromSCS(dst, count, near);
                return expectWords(count, kConstantSpaceOrigin + near, constantSpaceWord);
            default:
                builder.loadFromIndirectSCS(dst, count, near, inner);
                // Only the pointer is read from the constant space. The words it points to come
                // from ordinary memory.
                return expectWords(count, pointerAt(kConstantSpaceOrigin + near, constantSpaceWord) + inner);
        }
    }
};

TEST(StateLoadBuilder, EveryKindOfRequestReachesItsRegisters) {
    for (uint32_t seed = 0; seed < 40; ++seed) {
        // Every third seed is a command and every second one suppresses waits, so six seeds in a
        // row cover all four combinations.
        RandomRequests requests{std::mt19937(seed), seed % 3 == 0};
        const auto fill = [&](EslBuilder& builder) {
            // A request fills at most four registers, so the loop stops at 250 to 253. The
            // immediate after the finished round brings this to 254 at most, and shows that the
            // builder can go on after finishRound().
            while (requests.next() < 250) {
                requests.add(builder);
            }
            builder.finishRound(false);
            builder.loadImmediate(requests.next(), 1, seed);
            requests.expectValue(1, seed);
        };
        std::map<uint32_t, uint32_t> actual;
        for (const auto& [index, word] : build(fill, seed % 2, requests.ofCommand).uniforms) {
            actual[index] = word.value;
        }
        // Comparing whole maps also catches registers that were written without being asked for.
        // The expectations are complete only now, because fill() adds to them while build() runs.
        ASSERT_EQ(actual, requests.expected) << "seed " << seed;
    }
}

TEST(StateLoadBuilder, RoundsEndWhenTheStagingRegistersRunOut) {
    const auto roundsOf = [](uint32_t loads) {
        return build([=](EslBuilder& builder) {
                   for (uint32_t i = 0; i < loads; ++i) {
                       builder.loadFromGatherBuffer(i, 1, 0);
                   }
               })
            .rounds;
    };
    // One round has room for 39 single loads; the fortieth opens the next.
    EXPECT_EQ(roundsOf(39), 1u);
    EXPECT_EQ(roundsOf(40), 2u);
    for (const bool suppressWaits : {false, true}) {
        // A load through a pointer needs two rounds, whether waits are suppressed or not, because
        // the pointer must have arrived before it can be used.
        const auto throughPointer = [](EslBuilder& builder) { builder.loadFromIndirectBuffer(0, 1, 0, 0, 6); };
        EXPECT_EQ(build(throughPointer, suppressWaits).rounds, 2u);
    }
}

TEST(StateLoadBuilder, NearLoadsShareABase) {
    const auto immediatesOf = [](const std::function<void(EslBuilder&)>& requests) {
        const std::vector<std::string> listing = build(requests).listing;
        // Counts the instructions before the first LOAD. Here that is 2 where one base serves all
        // loads, and 4 where a second base is needed.
        return std::ranges::find(listing, "LOAD") - listing.begin();
    };
    for (const auto& [distance, immediates] : {std::pair{0x7FFC, 2}, {-0x7FFC, 2}, {0x8000, 4}, {-0x8000, 4}}) {
        // A negative distance wraps when it is cast, and the unsigned addition wraps back, which
        // gives an address below kGather. The limits are the same both ways: 0x7FFC still shares
        // the base and 0x8000 does not.
        EXPECT_EQ(immediates, immediatesOf([second = kGather + static_cast<uint64_t>(distance)](EslBuilder& builder) {
                      builder.loadAbsolute(0, 1, kGather);
                      builder.loadAbsolute(1, 1, second);
                  }));
    }
    EXPECT_EQ(4, immediatesOf([](EslBuilder& builder) {
                  // Three loads take two bases between them. The remainder by 7 merely gives each
                  // its own register: 0, 5 and 2.
                  for (const uint32_t offset : {0u, 65532u, 65536u}) {
                      builder.loadFromUserBuffer(offset % 7, 1, offset, 0);
                  }
              }));
}

TEST(StateLoadBuilder, ConstantSpaceBaseIsLoadedAgainAfterTheAbiBufferThatSharesItsRegister) {
    Encoder encoder(ProgramVariantType::Intersection);
    EslBuilder builder(encoder, kProfileControl);
    builder.loadFromSCS(0, 1, 0);
    // Without a drain the size counts only what the requests have written so far. The first
    // request writes the base, and the second finds it still there and adds nothing. ABI buffer 4
    // then takes the register, so the last request must write the base again, which doubles the
    // size.
    const uint32_t once = encoder.size();
    builder.loadFromSCS(1, 1, 0);
    EXPECT_EQ(encoder.size(), once);
    builder.loadFromABIBuffer(2, 1, 0, 4);
    builder.loadFromSCS(3, 1, 0);
    EXPECT_EQ(encoder.size(), 2 * once);
}

TEST(StateLoadBuilder, MarkedHalvesArePackedForTheConstantCalculation) {
    const StateLoadTrace trace = build([](EslBuilder& builder) {
        // Each register has two mark bits, the first register's lowest: bit 0 for its low half,
        // bit 1 for its high half. 0b11'00'10'11 thus marks both halves of register 0, the high
        // half of 1, nothing of 2 and both halves of 3. The second number is a byte position from
        // half 8 on, so 4 starts at half 10.
        builder.loadFromGatherBuffer(0, 4, 0, {0b11'00'10'11, 4});
        builder.loadImmediateUserBuffer(4, 1, {0b01'10, 0});
    });
    const auto low = [&](uint32_t uniform) { return static_cast<uint16_t>(trace.word(uniform)); };
    const auto high = [&](uint32_t uniform) { return static_cast<uint16_t>(trace.word(uniform) >> 16); };
    const std::map<uint32_t, uint16_t> expected{{8, 0x1234},   {9, 0x32},    {10, low(0)}, {11, high(0)},
                                                {12, high(1)}, {13, low(3)}, {14, high(3)}};
    EXPECT_EQ(trace.constantProgram, expected);
}

TEST(StateLoadBuilder, ShaderStartsAfterTheFirstRoundsLoads) {
    EXPECT_THAT(build([](EslBuilder& builder) { builder.loadFromABIBuffer(0, 1, 0, 6); }).listing,
                ElementsAre("LOAD", "SPECLM", "FETCH", "ALLOC", "LDIMM", "RLD", "LDIMM", "COREENTRY", "LDIMM",
                            "CNDCALL", "NOP", "NOP", "NOP", "NOP", "COPY", "STOP"));
}

TEST(StateLoadEncoder, ProfileControlFollowsTheVariantsGroup) {
    ProfileControlProgram shared = kProfileControl;
    shared.sharedEntryIndex = 2;
    USCProfileControlGen1 own(1, 1);
    own.initializeWithKernelState({.settings = 0b0101});
    for (uint32_t type = 0; type < 23; ++type) {
        // These types take the second address of the pair, and the others the first. In the bytes
        // below this shows as 50 or 40 after the 21.
        const bool second = std::set{0u, 2u, 12u, 13u, 16u, 17u, 18u, 21u, 22u}.contains(type);
        Encoder encoder{ProgramVariantType{type}};
        encoder.appendStateLoaderInstructions(shared, nullptr);
        encoder.appendStateLoaderInstructions(shared, &own);
        EXPECT_EQ(hexBytes(encoder.bytes()),
                  second ? "8F 00 54 21 50 00 00 10 00 00 F7 03 2A 00" : "8F 00 54 21 40 00 00 10 00 00 F7 03 2A 02")
            << type;
    }
}

TEST(StateLoadEncoder, EndsWithItsConstantCalculation) {
    std::vector<uint8_t> code(400, 0xAB);
    // The calculation begins at byte 10, and the no-ops fill bytes 14 to 265. Up to byte 266 it is
    // therefore four real bytes followed by no-ops alone.
    emitNops(code.data() + 14, 252);
    const auto finished = [&](uint32_t end, bool neverInline) {
        Encoder encoder(ProgramVariantType::Vertex);
        encoder.setConstantCalculationProgramInfo(10, end, 0x10'00000000, code, neverInline);
        encoder.finish();
        return encoder;
    };
    // A calculation of 266 - 10 = 256 bytes is still copied in, without its trailing no-ops. One
    // byte more, an end of 0 or a ban on inlining gives a branch to the base plus 10.
    EXPECT_EQ(hexBytes(finished(266, false).bytes()), "AB AB AB AB");
    for (Encoder encoder : {finished(267, false), finished(0, false), finished(20, true)}) {
        EXPECT_EQ(hexBytes(encoder.bytes()), "0C 10 0F 00 54 0B 00 00 00 10 00 00");
        EXPECT_EQ(run(encoder).branchTarget, 0x10'0000000Au);
    }
}

TEST(StateLoadEncoder, TypeDecidesTrailerAndEnding) {
    const auto bytesOf = [](ProgramVariantType type, uint16_t trailer) {
        Encoder encoder(type);
        // Without a shader to load, the bytes are just the trailer, if there is one, and the
        // ending. A vertex program leaves out a trailer of 0, a fragment program writes it all the
        // same, and deferred attributes emit neither trailer nor ending.
        encoder.loadShaderForm = LoadShaderEmitType::None;
        encoder.trailerValue = trailer;
        encoder.appendLdshdr();
        encoder.finish();
        return hexBytes(encoder.bytes());
    };
    EXPECT_EQ(bytesOf(ProgramVariantType::Vertex, 0), "0E 00 00 00");
    EXPECT_EQ(bytesOf(ProgramVariantType::Vertex, 3), "07 02 54 03 00 00 0E 00 00 00");
    EXPECT_EQ(bytesOf(ProgramVariantType::Fragment, 0), "07 02 54 00 00 00 0E 00 00 00");
    EXPECT_EQ(bytesOf(ProgramVariantType::DeferredAttributes, 3), "");
}

TEST(StateLoadEncoder, TransformsTouchOnlyASlotWithLocalMemory) {
    LdShdrTransform transform = LdShdrTransformFragment(4, 0, 24, 16, 65);
    // The transform brings 1088 and 208 bytes, which the trace reports as 272 and 52 words. The
    // loader's own allocation of 16 and 8 bytes comes back as 4 and 2 words where no local memory
    // is set up.
    transform.allocation = ShaderAllocation::fromBytes(1088, 208);
    for (const auto form : {LoadShaderEmitType::WithSpecLM, LoadShaderEmitType::WithoutSpecLM}) {
        Encoder encoder(ProgramVariantType::Fragment);
        encoder.loadShaderForm = form;
        encoder.loadShader.fetch.address = 0x12'34567880;
        encoder.loadShader.setAllocation(ShaderAllocation::fromBytes(16, 8));
        encoder.appendLdshdr();
        encoder.finish();

        const StateLoadTrace trace = run(encoder, transform);
        const bool patched = form == LoadShaderEmitType::WithSpecLM;
        EXPECT_EQ(trace.shaderAddress, 0x12'34567880u);
        EXPECT_EQ(trace.spillWords, patched ? 272u : 4u);
        EXPECT_EQ(trace.iprWords, patched ? 52u : 2u);
        EXPECT_EQ(trace.ending, Ending::Stop);
        ASSERT_EQ(trace.localMemory.has_value(), patched);
        // Without local memory there is nothing in the optional to look into.
        if (!patched) {
            continue;
        }
        EXPECT_EQ(trace.localMemory->localGranules, 2u);
        EXPECT_EQ(trace.localMemory->imageBlock, (ImageBlockData{5, 4, 0, 8}));
    }
}

TEST(StateLoadEncoder, PatchesOutsideTheirTablesYieldZero) {
    Encoder encoder(ProgramVariantType::Compute);
    EslBuilder builder(encoder, kProfileControl);
    builder.loadImmediateUserBuffer(0, Encoder::kUserTable + 3);
    builder.loadImmediateUserBuffer(2, 2);
    builder.loadImmediateDriverArgument(4, 4);
    builder.loadImmediateDriverArgument(5, 3);
    // The limits are in bytes: 24 for three user buffers, 16 for two driver entries. User entry 3,
    // driver entry 2 and driver word 4 lie just outside and become 0, while word 3 stays.
    // Registers 4 and 5 together thus read 0x32'00000000. This must happen before run(), whose
    // tables have no such entries.
    encoder.dropPatchesOutside(sizeof kUserBuffers, sizeof kDriverTable);
    const StateLoadTrace trace = run(encoder);
    EXPECT_THAT((std::array{trace.pointer(0), trace.pointer(2), trace.pointer(4)}), ElementsAre(0, 0, 0x32'00000000));
}

}  // namespace
}  // namespace ZQV
