/*
 * Checks how a program's declared bindings become the words a remap holds for each table entry.
 * Program and linker metadata are written as short text, built into an image by TestImage and
 * deserialized by Reply; the remap, binding list or function map under test is then made from that
 * reply. Stage, style and options are passed to the remap separately, so one reply can be remapped
 * several ways and the results compared. Argument buffer layouts are tested on their own first,
 * because the remap uses them to turn ids into offsets.
 */
#include "compiler/remap/zqvs_binding_remap.h"
#include "compiler/reply/zqvs_program_binding_lists.h"
#include "tests/support/test_image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace ZQV {
namespace {

using namespace nyxel::test;
using testing::ElementsAre;
using Range = ProgramBindingRemap::Range;

// Holds the image bytes beside the data deserialized from them, so both live equally long. The
// constructor body does the deserializing because the image member is initialized only after the
// base.
struct Reply : ZQKDeserializedReply {
    // The builder is taken by value, so a test can go on extending its own TestImage and build it
    // again. A failed deserialize is recorded, but the test carries on.
    explicit Reply(TestImage builder) : image(builder.build()) { EXPECT_TRUE(deserialize(image)); }
    explicit Reply(const std::string& program, const std::string& linker = "") : Reply(TestImage(program, linker)) {}

    std::vector<uint8_t> image;
};

NYQMemberType argument(NYQArgumentType type) {
    return {.indirectArgumentType = {type}};
}

TEST(ArgumentLayout, IdsRunOnThroughArraysAndStructures) {
    const NYQMemberType constant{.indirectArgumentType = {NYQArgumentType::ConstantData, NYQDataType{6}, 16, 16}};
    // The threadgroup memory member takes id 3 but has no field to find, and it adds nothing to
    // the length: the constant ends at 16 + 16 = 32. The alignment of 16 comes from that constant.
    const IndirectArgumentLayout flat({{{0, 0, argument(NYQArgumentType::Buffer)},
                                        {1, 8, argument(NYQArgumentType::Texture)},
                                        {2, 16, constant},
                                        {3, 32, argument(NYQArgumentType::ThreadgroupMemory)}}});
    EXPECT_EQ(flat.find(2), (IndirectArgumentLayout::Field{16, NYQDataType{6}}));
    EXPECT_EQ(flat.find(3), std::nullopt);
    EXPECT_THAT((std::array{flat.encodedLength(), flat.alignment()}), ElementsAre(32, 16));

    const auto arrayOf = [](const NYQMemberType& element, uint64_t length, uint64_t stride) {
        return NYQMemberType{.dataType = NYQDataType::Array,
                             .arrayType = std::make_shared<NYQArrayType>(element, length, stride)};
    };
    const NYQStructType pair{{{0, 0, constant}, {1, 16, {NYQDataType::ComputePipeline}}}};
    const NYQMemberType element{.dataType = NYQDataType::Struct, .structType = std::make_shared<NYQStructType>(pair)};
    // Each texture in the first array takes one id, so id 8 is element 3, at 64 + 3 * 8 = 88. Each
    // structure takes two, so id 23 is member 1 of element 1: 96 + 32 + 16 = 144. The end is 96 +
    // 2 * 32 = 160.
    const IndirectArgumentLayout nested(
        {{{5, 64, arrayOf({NYQDataType::Texture}, 4, 8)}, {20, 96, arrayOf(element, 2, 32)}}});
    EXPECT_EQ(nested.find(8), (IndirectArgumentLayout::Field{88, NYQDataType::Texture}));
    EXPECT_EQ(nested.find(23), (IndirectArgumentLayout::Field{144, NYQDataType::ComputePipeline}));
    EXPECT_EQ(nested.encodedLength(), 160u);
}

TEST(BindingRemap, DirectBindingsKeepTheirPositionsAndArgumentBuffersUseTheirLayouts) {
    const Reply reply(R"(
        texture_table_bytes: 128,
        textures: [{slot: 0x80100007}, {kind: 6, slot: 9, index: 1}, {slot: 0x80000007, index: 2}, {slot: 0x80500007, index: 3}],
        sampler_table_bytes: 32, samplers: [{slot: 0x400007}, {slot: 0x80100002, index: 1}, {slot: 5, index: 2}, {index: 3}],
        buffer_table_bytes: 32,
        buffers: [{slot: 0x80100003}, {kind: 1, slot: 0x80100003, index: 2}, {slot: 61, index: 6}, {slot: 49, index: 4}],
        driver_constant_bytes: 9)");
    // Id 7 lies at byte 48, which is entry 6 in units of 8 bytes, hence 0x80100006 for slot
    // 0x80100007. Argument buffer 0 has a null layout and buffer 5 is beyond the array; textures
    // in both start from entry 0.
    const IndirectArgumentLayout layout({{{7, 48, argument(NYQArgumentType::Texture)}}});
    const IndirectArgumentLayout* const layouts[] = {nullptr, &layout};
    const ProgramBindingRemap remap(reply, ProgramType::Vertex, {.extendedSamplers = true, .layouts = layouts});

    // Each texture covers four consecutive words. The one at index 1 is bound directly, so its
    // words 4 to 7 hold their own positions whatever its slot number.
    EXPECT_THAT(remap.textureWords,
                ElementsAre(0x80100006, 0x80100007, 0x80100008, 0x80100009, 4, 5, 6, 7, 0x80000000, 0x80000001,
                            0x80000002, 0x80000003, 0x80500000, 0x80500001, 0x80500002, 0x80500003));
    // Only the kind 6 texture is writable, and all four of its words are marked.
    EXPECT_EQ(std::ranges::count(remap.writableTextureWords, true), 4);
    EXPECT_TRUE(remap.writableTextureWords[7]);
    EXPECT_THAT(remap.samplerWords, ElementsAre(0x400000, 0x80100002, 2, 3));
    // Buffer indices count 4-byte units while a word covers 8 bytes, so index 2 is word 1 and
    // index 6 is word 3.
    EXPECT_THAT(remap.bufferWords, ElementsAre(0x80100003, 0x80100000, 2, 3));
    // Nine bytes round up to three 4-byte words.
    EXPECT_THAT(remap.driverConstantWords, ElementsAre(0, 1, 2));
    // Ranges are half-open and cover the direct bindings only. With extended samplers each word
    // counts as three, so words 2 and 3 give 6 to 12.
    EXPECT_THAT((std::array{remap.textureRange, remap.samplerRange, remap.bufferRange}),
                ElementsAre(Range{4, 8}, Range{6, 12}, Range{2, 4}));
    EXPECT_TRUE(remap.usesIndirectArguments && remap.usesGlobalBindingTable);

    const ProgramBindingRemap compute(reply, ProgramType::Compute);
    EXPECT_FALSE(compute.usesIndirectArguments || compute.usesGlobalBindingTable);
}

TEST(BindingRemap, GatheredSlotsComeFromTheLinkerMetadataUnlessTheExtraTableIsRead) {
    TestImage image("",
                    "gathered_textures_low: 3, gathered_write_textures_low: 6, gathered_write_textures_high: 1,"
                    "gathered_samplers: 5, constant_samplers: [{}]");
    // This section disagrees with the program's own metadata on purpose, so the results show which
    // of the two was read.
    image.addSection("__GPU_METADATA", "__other",
                     metadataFromJson("ProgramRoot", "{program: {buffer_table_bytes: 8}}"));
    const Reply reply(image);

    const ProgramBindingRemap remap(reply, ProgramType::Fragment);
    // Read and write masks are merged: 3 | 6 = 7 in the low word, 1 in the high word. That makes
    // four textures, and each gathered texture, gathered sampler or constant sampler counts four
    // entries.
    EXPECT_EQ(remap.gatheredTextures, (ArgumentMask{7, 1}));
    EXPECT_THAT((std::array{remap.gatheredTextureEntries, remap.gatheredSamplerEntries, remap.constantSamplerEntries}),
                ElementsAre(16, 8, 4));
    EXPECT_TRUE(remap.usesIndirectArguments);
    EXPECT_EQ(remap.bufferRange, Range{});

    const ProgramBindingRemap extra(reply, ProgramType::Fragment, {.useExtraMetadata = true});
    EXPECT_EQ(extra.bufferWords.size(), 1u);
    EXPECT_EQ(extra.gatheredTextureEntries, 0u);
}

TEST(BindingRemap, BuffersGoWhereTheirStyleAndStageKeepThem) {
    using enum ProgramType;
    constexpr RemapStyle kIndirect = RemapStyle::ExecuteIndirect, kIntersection = RemapStyle::Intersection;
    // The same bind point can land differently by stage: 67 gives 0x300000 for Object but 0x300004
    // for Compute. Within a run the low part counts up, so for Vertex 35 gives 0x600000 and 40
    // gives 0x600005.
    const std::tuple<RemapStyle, ProgramType, uint32_t, uint32_t> cases[] = {
        {kIndirect, Vertex, 34, 0x200022},
        {kIndirect, Vertex, 35, 0x600000},
        {kIndirect, Vertex, 40, 0x600005},
        {kIndirect, Vertex, 41, 0x300005},
        {kIndirect, Vertex, 53, 53},
        {kIndirect, Fragment, 60, 0x500001},
        {kIndirect, Mesh, 61, 0xC00000},
        {kIndirect, Mesh, 38, 0x500003},
        {kIndirect, Mesh, 39, 0x600004},
        {kIndirect, Object, 35, 0x300009},
        {kIndirect, Object, 67, 0x300000},
        {kIndirect, Compute, 48, 48},
        {kIndirect, Compute, 59, 0x600018},
        {kIndirect, Compute, 63, 0xC00000},
        {kIndirect, Compute, 67, 0x300004},
        {kIndirect, Compute, 0x900021, 0x900021},
        {kIntersection, Intersection, 47, 0x90000D},
        {kIntersection, Intersection, 44, 1},
        {kIntersection, Intersection, 0x900021, 0x900021},
        {kIntersection, Intersection, 3, 0x82C00003},
    };
    for (const auto& [style, type, bindPoint, word] : cases) {
        // Index 2 places the buffer in the second of the two words, which is why word 1 is
        // checked.
        const Reply reply(
            TestImage("buffer_table_bytes: 16, buffers: [{index: 2, slot: " + std::to_string(bindPoint) + "}]", "",
                      "intersection: {}"));
        EXPECT_EQ(ProgramBindingRemap(reply, type, {.style = style}).bufferWords[1], word) << bindPoint;
    }
}

TEST(BindingRemap, IndirectConstantsNameTheirRecord) {
    // Index 99 is far past the seven words that 28 bytes provide, so that constant must leave no
    // trace.
    const Reply reply("driver_constant_bytes: 28, driver_constants: [{kind: 64, index: 5}, {kind: 139, index: 99}]");
    const uint32_t offsets[] = {2, 0x40000002, 0x80000002, 0xC0000002, 0x7FFFFFFF, 9, 0};
    const RemapOptions options{.style = RemapStyle::ExecuteIndirect, .driverOffsets = offsets};
    // The top two bits of an offset select the record, and 0x7FFFFFFF has a result of its own. The
    // kind 64 constant at index 5 fills two words from its first offset, so word 6 also holds 9
    // although its own offset is 0.
    EXPECT_THAT(ProgramBindingRemap(reply, ProgramType::Vertex, options).driverConstantWords,
                ElementsAre(0x600048, 0x300002, 0xA00002, 0xB00002, 0x400000, 0x800009, 0x800009));
    // Offset 2 lands at 70 for Compute and 72 for Vertex, because the base depends on the stage.
    EXPECT_EQ(ProgramBindingRemap(reply, ProgramType::Compute, options).driverConstantWords[0], 0x600046u);
}

TEST(BindingRemap, IndirectExecutionCannotBindTexturesOrSamplers) {
    // Sizes every table for one binding at index 0, so a row needs to name only what it varies.
    const std::string tables =
        "texture_table_bytes: 32, sampler_table_bytes: 8, buffer_table_bytes: 8, driver_constant_bytes: 4, ";
    const std::tuple<const char*, const char*, bool, bool> cases[] = {
        // Bindings, linker fields; compatible when drawn, when dispatched.
        {"textures: [{slot: 0x80000000}], samplers: [{slot: 0x400000}], driver_constants: [{kind: 43}]", "", true,
         true},
        {"textures: [{slot: 0x400000}]", "", false, false},
        {"samplers: [{}]", "", false, false},
        {"driver_constants: [{kind: 113, slot: 1}]", "", false, false},
        {"buffers: [{slot: 45}]", "", true, false},
        {"buffers: [{slot: 50}]", "", false, true},
        {"buffers: [{slot: 0x80000032}]", "", true, true},
        {"buffers: [{slot: 53}]", "", true, true},
        {"buffers: [{slot: 53}]", "gathered_samplers: 1", false, true},
        {"buffers: [{slot: 48}]", "gathered_samplers: 1", true, false},
    };
    // The answer depends on how the program is run: buffer slot 45 works only when drawn and 50
    // only when dispatched. Gathered samplers rule out slot 53 for draws and slot 48 for
    // dispatches, though 53 alone suits both.
    for (const auto& [bindings, linker, drawn, dispatched] : cases) {
        const Reply reply(tables + bindings, linker);
        EXPECT_EQ(ProgramBindingRemap::isShaderExecuteIndirectCompatible(reply, false), drawn) << bindings;
        EXPECT_EQ(ProgramBindingRemap::isShaderExecuteIndirectCompatible(reply, true), dispatched) << bindings;
    }
}

TEST(ProgramBindings, AreCopiedFromTheProgramOrItsDeferredAttributes) {
    using List = ProgramBindingsAndDMAList;
    TestImage image(
        "driver_constant_bytes: 8, driver_constants: [{kind: 131, slot: 3, index: 1, written: true}], "
        "global_textures_high: 2");
    // Without a deferred attributes function the list stays empty; it does not fall back to the
    // program's own constants.
    EXPECT_TRUE(List(Reply(image), true).driverConstants.empty());
    image.function("zqk.deferred_attributes", "loads: [{kind: 5, buffer: 1, count: 2, destination: 3, offset: 4}]");
    const Reply reply(image);

    const List own(reply);
    EXPECT_THAT(own.driverConstants, ElementsAre(List::Binding{131, 3, 1, true}));
    // Bit 1 of the high word is texture 64 + 1 = 65.
    EXPECT_TRUE(own.globalBindings.global_binding_textures.test(65));
    EXPECT_THAT(List(reply, true).dmaList, ElementsAre(List::DMA{5, 1, 2, 3, 4}));
}

TEST(VisibleFunctions, FirstOfANameWins) {
    VisibleFunctionsMap map;
    // The second "f" has no offset, so letting it win would give 0x1000 instead of 0x1002. The
    // Reply is a temporary that is gone before the lookups, so the map cannot depend on its
    // storage.
    map.populate(Reply("", R"(visible_functions: [{name: "f", offset: 2}, {name: "f"}])"), 0x1000);
    EXPECT_EQ(map.getVisibleFunctionOffset("f"), 0x1002u);
    EXPECT_EQ(map.getVisibleFunctionOffset("g"), map.kNotFound);
    EXPECT_EQ(map.getVisibleFunctionOffset(nullptr), map.kNotFound);
}

}  // namespace
}  // namespace ZQV
