/*
 * Builds compiler reply images in memory, parses them with ZQKDeserializedReply or ZQKReplyArray,
 * and checks what a good image yields and that a bad one is refused. The builders make a valid
 * image, Records lays typed views over its raw bytes so that a test can damage one field, and
 * parses() reduces the outcome to accepted or refused. Limits are mostly tested with a value that
 * fits beside one that doesn't, so a refusal can be put down to that value.
 */
#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/raster/zqvs_stage_words.h"
#include "hardware/zqvs_reply_metadata.h"
#include "tests/support/test_image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace ZQV {
namespace {

using namespace nyxel::test;
using Bytes = std::vector<uint8_t>;
using enum ReplySection;
using testing::ElementsAre;

bool parses(const Bytes& image) {
    return ZQKDeserializedReply().deserialize(image);
}

// The register count serves as a label: a test with several metadata sections reads it back to
// learn which one was used.
Bytes programWith(uint32_t registers) {
    return metadataFromJson("ProgramRoot", "{program: {temporary_registers: " + std::to_string(registers) + "}}");
}

/// The records of a built image, to damage in place.
struct Records {
    // A reference, so writes reach the caller's vector, which must outlive this object. The
    // accessors below work out positions again from the current bytes at each call, so damage to a
    // size or offset moves whatever is reached through it.
    Bytes& image;

    template <class Record>
    Record& at(size_t offset) {
        return *reinterpret_cast<Record*>(image.data() + offset);
    }
    ImageHeader& header() { return at<ImageHeader>(0); }
    SegmentCommand& segment() { return at<SegmentCommand>(sizeof(ImageHeader)); }
    SectionHeader& section(size_t index) { return reinterpret_cast<SectionHeader*>(&segment() + 1)[index]; }
    // Found by stepping over the segment command's stated size, which covers its section headers
    // too. Take this reference before changing that size.
    SymbolTableCommand& table() { return at<SymbolTableCommand>(sizeof(ImageHeader) + segment().head.size); }
    SymbolRangesCommand& ranges() { return *reinterpret_cast<SymbolRangesCommand*>(&table() + 1); }
    ImageSymbol& symbol(size_t index) { return (&at<ImageSymbol>(table().symbolsOffset))[index]; }
    // The section must have at least one relocation, or this would name bytes that belong to
    // something else.
    ImageRelocation& relocation(size_t sectionIndex) {
        return at<ImageRelocation>(section(sectionIndex).relocationsOffset);
    }
};

TEST(CompilerReply, FindsSectionsSymbolsAndMetadata) {
    TestImage builder("temporary_registers: 24", "function_id: 9");
    builder.function("helper", "spill_bytes: 64");
    // Two symbols share the name table; the lookup below expects the first one's 2, not 1.
    builder.setSection(Constants, {1, 2, 3}).addSymbol("table", Constants, 2).addSymbol("table", Constants, 1);
    builder.setCommonSize(1 << 20).addSection("__DWARF", "__debug_info", {0});
    const Bytes image = builder.build();

    ZQKDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(image));
    EXPECT_THAT(reply.bytes(Constants), ElementsAre(1, 2, 3));
    EXPECT_EQ(reply.section(Common).size, 1u << 20);
    EXPECT_EQ(reply.symbolValue(Text, "helper"), 4u);
    // A symbol's value includes the place of its section: 2 within the constants is expected as
    // that section's offset plus 2.
    EXPECT_EQ(reply.symbolValue(Constants, "table"), reply.sectionOffset(reply.section(Constants).ordinal) + 2);
    EXPECT_EQ(reply.programInfo().temporary_registers(), 24u);
    EXPECT_EQ(reply.linkerInfo().function_id(), 9u);
    // Metadata of a single function is looked up under its name with @md added, and an unknown
    // name gives null.
    EXPECT_EQ(reply.getBackendMetadataFBPtr("helper@md")->program()->spill_bytes(), 64u);
    EXPECT_EQ(reply.getBackendMetadataFBPtr("other@md"), nullptr);
    EXPECT_EQ(reply.archRoot().compute(), nullptr);
}

// Two sources feed one flag set: writes_point_size comes from the builder's third description,
// output_flag_0 from the ArchMetadata section. VsStateConfig must join them, hence the OR in the
// expected value.
TEST(CompilerReply, VertexProgramsKeepFlagsWhereKernelsKeepASize) {
    TestImage builder("", "", "vertex: {writes_point_size: true}");
    builder.setSection(ArchMetadata, metadataFromJson("VertexArchRoot", "{vertex: {output_flag_0: true}}"));
    const Bytes image = builder.build();

    ZQKDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(image));
    EXPECT_EQ(VsStateConfig(reply).flags, VsStateConfig::kWritesPointSize | VsStateConfig::kFlag0);
    EXPECT_EQ(reply.archRoot().compute(), nullptr) << "only the flags have been checked";
}

// Register counts tell the sections apart: 2 is the program's own, 1 and 3 are helpers, 4 is the
// other one. The 2 must win whether or not the helpers' 1 was added before it, and the helpers' 3
// must neither replace it nor be reported as extra.
TEST(CompilerReply, HelpersYieldToTheProgramsMetadataAndASecondOneIsExtra) {
    for (const bool helpersFirst : {false, true}) {
        ImageBuilder builder;
        builder.setSection(Text, {0, 0}).addSymbol("zqk.main", Text, 0);
        if (helpersFirst) {
            builder.addSection("__GPU_METADATA", "__helpers", programWith(1));
        }
        builder.setSection(Metadata, programWith(2)).addSection("__GPU_METADATA", "__helpers", programWith(3));
        const Bytes image = builder.addSection("__GPU_METADATA", "__other", programWith(4)).build();

        ZQKDeserializedReply reply;
        ASSERT_TRUE(reply.deserialize(image));
        EXPECT_EQ(reply.programInfo().temporary_registers(), 2u);
        EXPECT_THAT(reply.extraMetadata(), testing::ElementsAreArray(programWith(4)));
    }
}

// The remark sections hold one byte each, 4 to 20. A later one replaces an earlier one until the
// limit on registered sections is reached, so 15 is the byte that remains. Those with 16 to 20
// have no effect, though the image is still accepted.
TEST(CompilerReply, UnknownSectionIsDumpedAndOnlyFifteenAreRegistered) {
    TestImage builder;
    builder.addSection("__GPU_STATS", "__other", {1});
    for (uint8_t i = 4; i <= 20; ++i) {
        builder.addSection("__GPU_REMARKS_MD", "", {i});
    }
    const Bytes image = builder.build();

    ZQKDeserializedReply reply;
    testing::internal::CaptureStderr();
    ASSERT_TRUE(reply.deserialize(image));
    const std::string dump = testing::internal::GetCapturedStderr();
    EXPECT_THAT(dump, testing::StartsWith("cf fa ed fe 00 "));
    // A byte prints as two digits and a space, and one more character is added for each full 32
    // bytes: an image of 64 bytes would give 192 + 2 = 194.
    EXPECT_EQ(dump.size(), 3 * image.size() + image.size() / 32);
    EXPECT_THAT(reply.bytes(Remarks), ElementsAre(15));
}

TEST(CompilerReply, RefusesAnImageCutAtAnyLength) {
    const Bytes image = completeTestImage();
    ASSERT_TRUE(parses(image));
    // Tries lengths from 0 to one byte short of the whole. The full image was accepted just above,
    // so a refusal here comes from the cut.
    for (auto end = image.begin(); end != image.end(); ++end) {
        ASSERT_FALSE(parses({image.begin(), end})) << end - image.begin();
    }
}

TEST(CompilerReply, RefusesDamagedRecords) {
    // The complete image's sections begin: code, metadata, linker metadata, common, constants, strings, data.
    constexpr size_t kData = 6;
    // Several values make careless arithmetic wrap. A section size of 2^64 - 1 added to an offset
    // of 256 gives 255, and 1 << 29 relocations of eight bytes make 2^32 bytes, which is 0 in 32
    // bits. Adding 2^32 to the function metadata's offset leaves the low 32 bits correct, so a
    // reader that dropped the high half would not notice.
    const std::pair<const char*, void (*)(Records)> damages[] = {
        {"magic", [](Records r) { r.header().magic ^= 1; }},
        {"command count", [](Records r) { r.header().commandCount = ~0u; }},
        {"command of no size", [](Records r) { r.segment().head.size = 0; }},
        {"section count", [](Records r) { r.segment().sectionCount = 1 << 30; }},
        {"section offset", [](Records r) { r.section(4).fileOffset = ~0u; }},
        {"section size", [](Records r) { r.section(4).size = ~uint64_t{0}; }},
        {"common size", [](Records r) { r.section(3).size = uint64_t{1} << 40; }},
        {"no code", [](Records r) { r.section(0).size = 0; }},
        {"no metadata", [](Records r) { r.section(1).size = 0; }},
        {"metadata root", [](Records r) { r.at<uint32_t>(r.section(1).fileOffset) = 1 << 20; }},
        {"linker metadata cut", [](Records r) { r.section(2).size = 24; }},
        {"symbol count", [](Records r) { r.table().symbolCount = 1 << 28; }},
        {"symbol name", [](Records r) { r.symbol(0).nameOffset = ~0u; }},
        {"function metadata offset", [](Records r) { r.symbol(0).value = r.image.size(); }},
        {"function metadata contents", [](Records r) { r.symbol(0).value = 0; }},
        {"function metadata beyond 32 bits", [](Records r) { r.symbol(0).value += uint64_t{1} << 32; }},
        {"function outside the code", [](Records r) { r.symbol(r.ranges().firstExternal + 1).value = 4096; }},
        {"external range", [](Records r) { r.ranges().externalCount = ~0u; }},
        {"symbols before sections",
         [](Records r) {
             // Rotating at the segment's size moves the segment command behind the symbol
             // commands, so symbols are described before the sections they refer to. commandBytes
             // ends the rotation, which leaves the section contents in place.
             auto* commands = reinterpret_cast<uint8_t*>(&r.segment());
             std::rotate(commands, commands + r.segment().head.size, commands + r.header().commandBytes);
         }},
        {"relocation count", [](Records r) { r.section(0).relocationCount = 1 << 29; }},
        {"relocation before the code", [](Records r) { r.relocation(0).offset = -8; }},
        {"relocation at the code's end",
         [](Records r) { r.relocation(0).offset = static_cast<int32_t>(r.section(0).size - 2); }},
        {"relocation on no LDIMM", [](Records r) { r.relocation(0).offset = 0; }},
        {"relocation on a short LDIMM", [](Records r) { r.image[r.section(0).fileOffset + 13] &= 0x7F; }},
        {"call on no BL", [](Records r) { ImageRelocation::kType.set(r.relocation(0).info, RelocationType::Call); }},
        {"relative address on no BL", [](Records r) { r.relocation(0).info = 0x09000001; }},
        {"relocation's section", [](Records r) { r.relocation(0).info = 0x30000008; }},
        {"relocation's symbol", [](Records r) { ImageRelocation::kTarget.set(r.relocation(kData).info, 99); }},
        {"relocation past the data", [](Records r) { r.relocation(kData).offset = 9; }},
    };
    for (const auto& [what, damage] : damages) {
        // Built anew for each case, so one damage can't cause the refusal of the next.
        Bytes image = completeTestImage();
        damage({image});
        EXPECT_FALSE(parses(image)) << what;
    }
}

TEST(CompilerReply, RefusesMetadataThatPointsOutsideItsTables) {
    std::string threadgroupBuffers;
    for (int i = 0; i < 36; ++i) {
        threadgroupBuffers += "{kind: 43},";
    }
    // The first text describes the program, the second the linker metadata. A buffer table of 8
    // bytes has room for one buffer; a second would stand at index 2, so that index is refused.
    // Some cases fail by what the two texts say together: a constant calculation needs an offset
    // in the linker's list, and sampler slot 1 is too high when the linker lists one sampler.
    const std::pair<std::string, const char*> cases[] = {
        {"buffer_table_bytes: 65536", ""},
        {"buffer_table_bytes: 8, buffers: [{index: 2}]", ""},
        {"buffer_table_bytes: 8, buffers: [{slot: 0x200000}]", ""},
        {"buffer_table_bytes: 8, buffers: [{slot: 0x900000}]", ""},  // Only an intersection program has this class.
        {"texture_table_bytes: 56, textures: [{index: 1}]", ""},
        {"texture_table_bytes: 32, textures: [{index: 0x40000000}]", ""},
        {"samplers: [{}]", ""},
        {"driver_constant_bytes: 4, driver_constants: [{kind: 64}]", ""},
        {"driver_constant_bytes: 4, driver_constants: [" + threadgroupBuffers + "]", ""},
        {"loads: [{kind: 6, destination: 255, count: 2}]", ""},
        {"buffer_table_bytes: 8, loads: [{kind: 3, offset: 1, count: 2}]", ""},
        {"buffer_table_bytes: 8, loads: [{kind: 3, destination: 255, count: 1}]", ""},
        {"loads: [{kind: 0, count: 1}]", ""},
        {"loads: [{kind: 5, offset: 0x40000000, count: 1}]", ""},
        {"constant_sampler_bytes: 8, constant_sampler_bindings: [{kind: 18}]", ""},
        {"constant_sampler_bytes: 8, constant_sampler_bindings: [{kind: 18, slot: 1}]", "constant_samplers: [{}]"},
        {"constant_calculations: [{}]", ""},
        {"constant_calculations: [{}]", "constant_calculation_offsets: [4]"},
        {"constant_calculations: [{register_halves: [2]}], loads: [{kind: 6, count: 1}]",
         "constant_calculation_offsets: [0]"},
        {"", "entry_offset: 4"},
        {"", "visible_functions: [{offset: 4}]"},
    };
    for (const auto& [program, linker] : cases) {
        EXPECT_FALSE(parses(TestImage(program, linker).build())) << program << linker;
    }
}

TEST(CompilerReply, RefusesMoreVaryingsThanATableHolds) {
    // A table takes 127 varyings, so 128 is the first count refused. The same list is tried in the
    // fragment metadata and in the load shader's second fragment, as both have the limit.
    for (const int count : {127, 128}) {
        std::string list = "{iterations: [";
        for (int i = 0; i < count; ++i) {
            list += "{},";
        }
        list += "]}";
        TestImage first, second;
        first.setSection(ReplySection::Metadata,
                         test::metadataFromJson("ProgramRoot", "{program: {}, fragment: " + list + "}"));
        second.setSection(ReplySection::LoadShaderMetadata,
                          test::metadataFromJson("LoadShaderRoot", "{second_fragment: " + list + "}"));
        EXPECT_EQ(parses(first.build()), count == 127);
        EXPECT_EQ(parses(second.build()), count == 127);
    }
    for (const int components : {0, 4, 5}) {
        TestImage image;
        image.setSection(ReplySection::Metadata,
                         test::metadataFromJson("ProgramRoot",
                                                "{program: {}, fragment: {iterations: [{kind: 1, "
                                                "component_count: " +
                                                    std::to_string(components) + "}]}}"));
        EXPECT_EQ(parses(image.build()), components == 4);
    }
}

TEST(CompilerReply, RefusesNumbersThatTheHardwaresWordsCannotHold) {
    // The first text of a pair must fit and the second must be refused. Sums and roundings count
    // as well as single fields: 250 + 4 output words fit and 250 + 5 don't, and a ray payload of
    // 65521 bytes aligned to 16 rounds up to 65536, one more than 16 bits hold. An alignment of 24
    // is refused though 32768 passes, since 24 is no power of two.
    const std::pair<const char*, const char*> cases[] = {
        {"vertex: {output_words: 250, amplified_output_words: 4}",
         "vertex: {output_words: 250, amplified_output_words: 5}"},
        {"vertex: {varyings: {first_low: 255}}", "vertex: {varyings: {first_low: 256}}"},
        {"mesh: {amplified_varyings: {second_high: 255}}", "mesh: {amplified_varyings: {second_high: 256}}"},
        {"mesh: {max_primitives: 512, primitive_bytes: 60}", "mesh: {max_primitives: 512, primitive_bytes: 64}"},
        {"mesh: {second_memory_bytes: 262128}", "mesh: {second_memory_bytes: 262129}"},
        {"linker: {constant_samplers: [{compare_code: 15}]}", "linker: {constant_samplers: [{compare_code: 16}]}"},
        {"linker: {constant_samplers: [{min_filter: 3}]}", "linker: {constant_samplers: [{min_filter: -1}]}"},
        {"linker: {ifb_payload_variants: 255}", "linker: {ifb_payload_variants: 256}"},
        {"linker: {ray_user_payload_bytes: 65520, ray_user_payload_alignment: 16}",
         "linker: {ray_user_payload_bytes: 65521, ray_user_payload_alignment: 16}"},
        {"linker: {ray_user_payload_alignment: 32768}", "linker: {ray_user_payload_alignment: 24}"},
        {"linker: {ray_instance_levels: 255}", "linker: {ray_instance_levels: 256}"},
        {"linker: {ray_traversal_depth: 65535}", "linker: {ray_traversal_depth: 65536}"},
        {"intersection: {driver_payload_bytes: 65535}", "intersection: {driver_payload_bytes: 65536}"},
    };
    const auto parsesWith = [](const std::string& linker) {
        TestImage image;
        image.setSection(LinkerMetadata, metadataFromJson("LinkerRoot", "{" + linker + "}"));
        return parses(image.build());
    };
    for (const auto& [fitting, tooLarge] : cases) {
        EXPECT_TRUE(parsesWith(fitting)) << fitting;
        EXPECT_FALSE(parsesWith(tooLarge)) << tooLarge;
    }
    EXPECT_TRUE(parses(TestImage("invariant_spill_bytes: 1048572", "").build()));
    EXPECT_FALSE(parses(TestImage("invariant_spill_bytes: 1048573", "").build()));
    // The slot is added to the class base, so 8191 gives 0x901FFF and 8192 gives 0x902000; 8191 is
    // the most that 13 bits hold. The empty intersection part is needed, because the class itself
    // is refused in other programs.
    const auto parsesWithConstantSpaceSlot = [](uint32_t slot) {
        return parses(TestImage("buffer_table_bytes: 8, buffers: [{slot: " + std::to_string(0x900000 + slot) + "}]", "",
                                "intersection: {}")
                          .build());
    };
    EXPECT_TRUE(parsesWithConstantSpaceSlot(8191));
    EXPECT_FALSE(parsesWithConstantSpaceSlot(8192));
}

TEST(ReplyArray, FindsItsMembersByName) {
    const Bytes inner = ImageBuilder::buildArray({{"first", TestImage().build()}});
    const Bytes image = ImageBuilder::buildArray({{"b", TestImage("temporary_registers: 2").build()}, {"a", inner}});
    ZQKReplyArray array, nested;
    ASSERT_TRUE(array.deserialize(image));
    EXPECT_EQ(array.getDebugStringAvailableNames(), R"("a", "b")");
    EXPECT_TRUE(nested.deserialize(*array.memberWithName("a")));

    ZQKDeserializedReply reply;
    EXPECT_FALSE(array.getDeserializedReplyWithName("c", reply));
    ASSERT_TRUE(array.getDeserializedReplyWithName("b", reply));
    EXPECT_EQ(reply.programInfo().temporary_registers(), 2u);
}

TEST(ReplyArray, RefusesWhatIsNoArray) {
    // Symbols name the members, so they carry the rules here: two members can't share a name, and
    // a symbol's type and value must be right. The last entry swaps in a single reply, a good
    // image that is no array.
    void (*const damages[])(Records) = {
        [](Records r) { r.symbol(0).value = 0; },
        [](Records r) { r.symbol(0).value = 3; },
        [](Records r) { r.symbol(0).type = ImageSymbol::kInSection; },
        [](Records r) { r.symbol(1).nameOffset = r.symbol(0).nameOffset; },
        [](Records r) { r.section(1).size = 4096; },
        [](Records r) { r.header().commandCount = 0; },
        [](Records r) { r.image = TestImage().build(); },
    };
    for (const auto& damage : damages) {
        Bytes image = ImageBuilder::buildArray({{"a", {1}}, {"b", {2}}});
        damage({image});
        // damage must stay a reference into the array: the pointer difference gives the failing
        // entry's index, and a copy would have an unrelated address.
        EXPECT_FALSE(ZQKReplyArray().deserialize(image)) << &damage - damages;
    }
}

}  // namespace
}  // namespace ZQV
