/*
 * Links small images built in memory and checks the patched code, the tables and the resource
 * figures, then follows dynamic libraries from opening to release. In the Linker fixture, place()
 * deserializes an image, applies its internal relocations and adds it to the modules; link()
 * passes all modules so far to load(), which fills the RuntimeState. Images thus have to be placed
 * before the link, and as linking works in place, a second link sees what the first one patched.
 * The DynamicLibraries tests compare the count of live heap blocks with that at their start to see
 * whether placements are freed.
 */
#include "compiler/linker/zqva_dynamic_library.h"
#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "platform/system/event_source.h"
#include "platform/system/recorder.h"
#include "support/zqva_trace_event.h"
#include "tests/support/device_fixture.h"
#include "tests/support/placed_image.h"
#include "tests/support/process.h"
#include "tests/support/test_image.h"

#include <nyxel/buffer.h>

#include <gmock/gmock.h>

#include <random>

namespace ZQV::DynamicLoader {
namespace {

using namespace nyxel::test;
using enum RelocationType;
using Section = ReplySection;
using Bytes = std::vector<uint8_t>;
using testing::ElementsAre;

constexpr auto kPrivate = TestImage::Visibility::PrivateExternal;

template <class T>
T valueAt(const BufferView& view, uint64_t offset) {
    return loadUnaligned<T>(view.at(offset, sizeof(T)));
}

// Copies the table as 64-bit slots, so byte offset 152 is slot 19. An incomplete slot at the end
// is left out: 260 bytes give 32 slots.
std::vector<uint64_t> slotsOf(const HeapBuffer& table) {
    return {table.cpuAddress<uint64_t>(), table.cpuAddress<uint64_t>() + table.size() / sizeof(uint64_t)};
}

class Linker : public DeviceTest {
protected:
    /// Image n has its sections from address n + 1 times 2^36 on. The first image of a link is its program.
    PlacedImage& place(TestImage& image, const char* name = "image") {
        const Bytes bytes = image.build();
        ZQKDeserializedReply reply;
        EXPECT_TRUE(reply.deserialize(bytes));
        PlacedImage& placed = images.emplace_back(reply, core, name, (images.size() + 1) << 36);
        // The role hangs on modules, not on images. Once a test clears modules, the next image is
        // a program again, though the older images still exist and addresses keep counting up.
        placed.linkInfo.applyInternalRelocations(placed.sections,
                                                 modules.empty() ? ImageRole::Program : ImageRole::Callee, offsets);
        modules.push_back({&placed.linkInfo, placed.sections});
        return placed;
    }

    /// Links everything placed so far, in place. Gives the message of a failure.
    std::string link(LoadRequest request = {}) {
        const EntryPointInfo entry{&state};
        request.modules = request.modulesToLink = modules;
        request.entryPoints = {&entry, 1};
        std::string error;
        const bool linked = load(core, request, &error);
        // A message must be there exactly when the link fails, so callers can take an empty string
        // for success.
        EXPECT_EQ(linked, error.empty());
        return error;
    }

    // Starts over with a single image that calls its own function f, whose metadata is the given
    // text. The figures of the link stay in state for the caller to read.
    std::string linkOneCall(const std::string& callee, const RuntimeState& start = {}) {
        modules.clear();
        state = start;
        TestImage image;
        image.function("f", callee);
        image.call("f");
        place(image);
        return link();
    }

    // Passed to each image that is placed, so that the images of a test get separate parts of one
    // offset table.
    GOTOffsets offsets;
    // A list, because place() returns references to its elements and modules points to their
    // linkInfo; both must outlive later insertions.
    std::list<PlacedImage> images;
    std::vector<ModuleInfo> modules;
    RuntimeState state;
};

TEST_F(Linker, SectionAddressesAreAppliedOnceAndRevertedExactly) {
    TestImage image;
    image.setSection(Section::Constants, {0}).setSection(Section::Strings, {0}).setCommonSize(1);
    image.setSection(Section::Data, {0, 0, 0, 0, 0, 0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0});
    image.addRelocation(Section::Data, 8, Address, Section::Text);
    // Hides the fixture's member of the same name. These are the places of the load instructions
    // in the code.
    std::vector<uint32_t> offsets;
    for (const Section section :
         {Section::Text, Section::Constants, Section::Strings, Section::Data, Section::Common}) {
        for (const RelocationType half : {AddressLow, AddressHigh}) {
            offsets.push_back(image.load(half, section, 0x20));
            image.addRelocation(Section::Text, offsets.back(), half, section);
        }
    }
    const Bytes bytes = image.build();
    ZQKDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(bytes));
    PlacedImage placed(reply, core, "", 0);
    ImageSections& sections = placed.sections;
    uint64_t address = 0xFFFFFFF0;
    for (BufferView* view :
         {&sections.code, &sections.constants, &sections.strings, &sections.data, &sections.common}) {
        // The sections lie 2^32 apart, beginning with the code at 0xFFFFFFF0, so that adding 0x20
        // carries into the high half. The constants at 0x1FFFFFFF0 give 0x200000010, hence a low
        // half of 0x10 and a high half of 2.
        view->gpuAddress = std::exchange(address, address + 0x1'00000000);
    }

    placed.linkInfo.applyInternalRelocations(sections, ImageRole::Program);
    for (uint32_t& offset : offsets) {
        offset = placed.immediate(offset);
    }
    // The code's own high half takes no carry, and keeps what the compiler put there.
    EXPECT_THAT(offsets, ElementsAre(0x10, 0x20, 0x10, 2, 0x10, 3, 0x10, 4, 0x10, 5));
    EXPECT_EQ(valueAt<uint64_t>(sections.data, 8), 0xFFFFFFF4u);

    // Reverting has to bring back the very bytes the image came with, including the addend:
    // 0xFFFFFFF4 in the data becomes 4 again.
    placed.linkInfo.revertInternalRelocations(sections);
    EXPECT_THAT(image.code(), testing::ElementsAreArray(sections.code.data, sections.code.size));
    EXPECT_EQ(valueAt<uint64_t>(sections.data, 8), 4u);
}

TEST_F(Linker, ImagesGetDisjointPartsOfOneOffsetTable) {
    TestImage first, second;
    const uint32_t a = first.function("a"), b = first.function("b"), c = first.function("c");
    const uint32_t loads[] = {first.load(GotAddress, "a"), first.load(GotValue, "b"), first.load(GotAddress, "c"),
                              first.load(GotAddress, "a")};
    const uint32_t low = second.load(GotAddressLow, "c");
    const PlacedImage& owner = place(first);
    ASSERT_EQ(link(), "");
    // The program's slots begin at byte 152, and three symbols of 8 bytes end at 176. The second
    // load of "a" shares the slot of the first.
    EXPECT_EQ(state.got->size(), 176u);
    // The place in the table is settled when the image is placed, before any link. The callee's
    // part begins at byte 256, behind the program's.
    EXPECT_EQ(place(second).immediate(low), 256u / 4);

    ASSERT_EQ(link(), "");
    const GpuAddress code = owner.sections.code.gpuAddress;
    const BufferView got{0, state.got->cpuAddress<uint8_t>(), state.got->size()};
    // Address loads count in units of four bytes, so a is at 152 / 4 = 38 and c at 168 / 4 = 42.
    // The value load counts in units of two: b is at 160 / 2 = 80.
    EXPECT_THAT((std::array{owner.immediate(loads[0]), owner.immediate(loads[1]), owner.immediate(loads[2]),
                            owner.immediate(loads[3])}),
                ElementsAre(38, 80, 42, 38));
    EXPECT_THAT((std::array<uint64_t, 4>{valueAt<uint64_t>(got, 152), valueAt<uint64_t>(got, 160),
                                         valueAt<uint64_t>(got, 168), valueAt<uint32_t>(got, 256)}),
                ElementsAre(code + a, b, code + c, c));
    // The callee asked only for the low half of an address, which takes 4 bytes: 256 + 4 = 260.
    EXPECT_EQ(got.size, 260u);
}

TEST(GOTOffsets, CalleesTakeThePlacesOfThoseBeforeThemAndNeverAProgramsOrEachOthers) {
    // Ranges include their first offset and exclude their end, so neighbours that merely touch do
    // not overlap.
    constexpr auto overlap = [](const auto& a, const auto& b) {
        return a.first->first() < b.first->first() + b.second && b.first->first() < a.first->first() + a.second;
    };
    GOTOffsets offsets;
    std::mt19937 random(1);
    using Image = std::pair<std::unique_ptr<GOTOffsets::Range>, uint32_t>;
    const auto imageOf = [&](ImageRole role, uint32_t size) {
        return Image(std::make_unique<GOTOffsets::Range>(offsets, role, size), size);
    };
    std::vector<Image> callees(200);
    uint32_t end = 0;
    for (int round = 0; round < 20'000; ++round) {
        Image& image = callees[random() % callees.size()];
        // The old range is released before the next one is taken, so its place can be used again
        // at once.
        image = {};
        Image next = imageOf(ImageRole::Callee, 1 + random() % 60);
        for (const Image& other : callees) {
            ASSERT_FALSE(other.first && overlap(next, other));
        }
        end = std::max(end, next.first->first() + next.second);
        image = std::move(next);
    }
    // At most 200 ranges of up to 60 bytes live at a time, 12,000 bytes in all. The bound holds
    // only if released places are reused, as the rounds ask for far more in total.
    EXPECT_LE(end, 16 * KiB);

    callees.push_back(imageOf(ImageRole::Callee, 100'000));
    // The added 1 keeps small sizes growing, since 1 * 5 / 4 is 1 again. The sizes run 1, 2, 3, 4,
    // 6, 8 and so on.
    for (uint32_t size = 1; size < 1'000'000; size = size * 5 / 4 + 1) {
        const Image program = imageOf(ImageRole::Program, size);
        // A program must start at an offset that is small for its size, however much room the
        // callees hold: a size of 100 may start at 1600 at most.
        EXPECT_LE(program.first->first(), std::max(152u, 16 * size));
        EXPECT_TRUE(std::ranges::none_of(callees, [&](const Image& callee) {
            return callee.first && overlap(program, callee);
        })) << size;
    }
    // Even an empty range has a valid start, the first offset behind the fixed part.
    EXPECT_EQ(imageOf(ImageRole::Callee, 0).first->first(), 152u);
}

TEST_F(Linker, ManySymbolsKeepTheirOwnMetadataAndAddresses) {
    // 37 and 100 have no common factor, so the program loads each function exactly once, but in
    // another order than they were defined. Load 3, for example, is for f11, as 3 * 37 = 111.
    constexpr uint32_t kFunctions = 100, kStride = 37;
    const auto nameOf = [](uint32_t index) { return "f" + std::to_string(index % kFunctions); };
    TestImage library, program;
    std::vector<uint32_t> offsets, loads;
    for (uint32_t i = 0; i < kFunctions; ++i) {
        offsets.push_back(library.function(nameOf(i), "spill_bytes: " + std::to_string(i)));
        loads.push_back(program.load(Value, nameOf(i * kStride)));
    }
    const PlacedImage &callee = place(library), &caller = place(program);
    ASSERT_EQ(link(), "");
    for (uint32_t i = 0; i < kFunctions; ++i) {
        EXPECT_EQ(callee.linkInfo.exportedSymbols.find(nameOf(i))->second.requirements.spillBytes, i);
        EXPECT_EQ(caller.immediate(loads[i]), offsets[i * kStride % kFunctions]);
    }
}

TEST_F(Linker, EachReferenceReachesTheFirstExporter) {
    TestImage kernel, first, second, unused;
    const uint32_t call = kernel.call("f.NYQ_VISIBLE_FN_REF"), aliased = kernel.call("old");
    const uint32_t low = kernel.load(AddressLow, "table", 9), high = kernel.load(AddressHigh, "variable");
    const uint32_t value = kernel.load(OtherValue, "table"), common = kernel.load(Address, "zeros", 9);
    kernel.setSection(Section::Data, Bytes(16, 0xEE));
    kernel.addRelocation(Section::Data, 0, Address, "g").addRelocation(Section::Data, 8, Value, "g");
    const uint32_t f = first.function("f");
    // Hidden from other images, so the references to g have to pass over this one and reach the g
    // of the second library.
    first.function("g", "", kPrivate);
    second.function("f");
    const uint32_t g = second.function("g");
    second.setSection(Section::Constants, Bytes(8)).addSymbol("table", Section::Constants, 6);
    second.setSection(Section::Data, Bytes(8)).addSymbol("variable", Section::Data, 2);
    second.setCommonSize(8).addSymbol("zeros", Section::Common, 4);
    const PlacedImage &user = place(kernel), &a = place(first), &b = place(second), &c = place(unused);

    // An alias helps only where no image exports the name itself. f is found in the first library
    // in spite of its alias, while old goes by way of older to g.
    const SymbolAliases aliases{{"old", "older"}, {"older", "g"}, {"f", "g"}};
    DynamicLibraryFilter filter;
    ASSERT_EQ(link({.filter = &filter, .symbolAliases = &aliases}), "");

    using BL = ZQVUvraInstruction_BL_0;
    const BL patched = *BL::decode(user.sections.code.data + call, BL::kSize);
    EXPECT_EQ(patched.target, a.sections.code.gpuAddress + f);
    // Patching may replace only the target. The other fields of the instruction have to come
    // through unchanged.
    EXPECT_TRUE(patched.flag && patched.waitMask == 0b101001 && (patched.attributes == InstructionAttributes{2, 1, 0}));
    EXPECT_EQ(BL::decode(user.sections.code.data + aliased, BL::kSize)->target, b.sections.code.gpuAddress + g);
    // The 9 that the instruction held is overwritten, not added, unlike the addends of internal
    // relocations.
    EXPECT_EQ(user.immediate(low), static_cast<uint32_t>(b.sections.constants.gpuAddress + 6));
    EXPECT_EQ(user.immediate(high), b.sections.data.gpuAddress >> 32);
    EXPECT_EQ(user.immediate(value), 6u);
    EXPECT_EQ(user.immediate(common), 0u);
    EXPECT_EQ(valueAt<uint64_t>(user.sections.data, 0), b.sections.code.gpuAddress + g);
    // A Value relocation in the data section is passed over, so the old bytes remain.
    EXPECT_EQ(valueAt<uint8_t>(user.sections.data, 8), 0xEE);
    // The filter collects the images that some reference was resolved to, which leaves out the
    // unused one.
    EXPECT_TRUE(filter.contains(a.linkInfo) && filter.contains(b.linkInfo) && !filter.contains(c.linkInfo));
}

TEST_F(Linker, AnImageHasItsOwnSymbolsOnceItIsPlaced) {
    TestImage image, first;
    image.function("f");
    const uint32_t call = image.call("f"), slot = image.load(GotAddress, "f");
    image.load(AddressHigh, "f.NYQ_VISIBLE_FN_REF");
    image.setSection(Section::Data, Bytes(16)).addSymbol("variable", Section::Data, 4);
    image.addRelocation(Section::Data, 8, Address, "variable");
    const PlacedImage& placed = place(image);
    std::vector<size_t> copied;
    // Called with a module's index when the link is about to change that image. It returns the
    // same sections here, so the patch still lands in the placed image, and the indices are kept
    // for the checks.
    const ImageCopier copy = [&](size_t module) {
        copied.push_back(module);
        return modules[module].sections;
    };
    ASSERT_EQ(link({.copyImage = copy}), "");
    EXPECT_THAT(copied, ElementsAre()) << "the link changes nothing";
    // The immediate counts four-byte units, so half of it is the index of an eight-byte slot. The
    // image's only function lies at offset 4.
    EXPECT_EQ(slotsOf(*state.got)[placed.immediate(slot) / 2], placed.sections.code.gpuAddress + 4);

    const uint32_t f = first.function("f");
    const GpuAddress other = place(first).sections.code.gpuAddress + f;
    // Now the other image comes first and its f wins. The call that was bound to its own image at
    // placement has to be turned to it, so module 1 alone is copied.
    std::swap(modules[0], modules[1]);
    ASSERT_EQ(link({.copyImage = copy}), "");
    EXPECT_THAT(copied, ElementsAre(1));
    using BL = ZQVUvraInstruction_BL_0;
    EXPECT_EQ(BL::decode(placed.sections.code.data + call, BL::kSize)->target, other);
}

TEST_F(Linker, MetadataRelocationsPatchTheConstantsAndStayInsideTheirView) {
    TestImage image("constants: [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]");
    const uint32_t f = image.function("f"), start = image.constantsOffset();
    // Offsets count from the start of the constants in the metadata, and the view begins at
    // constants[1], so start + 4 is constants[2]. start - 4 lies before the view, and at start +
    // 16 only four of its bytes are left; both must leave the array as it is.
    for (const uint32_t offset : {start - 4, start + 4, start + 16}) {
        image.addRelocation(Section::Metadata, offset, Value, "f");
    }
    place(image);
    std::array<uint32_t, 7> constants{};
    modules[0].sections.data = {0, reinterpret_cast<uint8_t*>(&constants[1]), 20};
    ASSERT_EQ(link(), "");
    EXPECT_THAT(constants, ElementsAre(0, 0, f, 0, 0, 0, 0));
}

TEST_F(Linker, UndefinedSymbolsAreListedAndNothingIsPatched) {
    TestImage kernel, library;
    library.function("f");
    for (const char* callee : {"f", "a", "zqk.main"}) {
        kernel.call(callee);
    }
    library.call("a");
    const PlacedImage& placed = place(kernel, "kernel");
    place(library, "library");
    // The aliases lead in a circle, so the search has to end by itself. The message still names
    // the symbol as the code referred to it.
    const SymbolAliases cycle{{"a", "b"}, {"b", "a"}};
    EXPECT_EQ(link({.symbolAliases = &cycle}),
              "Undefined symbols:\n  a, referenced from: kernel\n"
              "  zqk.main, referenced from: kernel\n  a, referenced from: library\n");
    // Although f could be resolved, its call is untouched: all symbols have to be found before the
    // first patch.
    EXPECT_THAT(kernel.code(), testing::ElementsAreArray(placed.sections.code.data, placed.sections.code.size));
    // A caller may leave out the place for a message and still learns of the failure.
    EXPECT_FALSE(load(core, {modules, modules, {}}));
}

TEST_F(Linker, RegisterLimitsAreExact) {
    RuntimeState deep;
    deep.max_call_stack_depth = 4;
    deep.base_ipr_buffer_bytes = 323;
    EXPECT_EQ(linkOneCall("temporary_registers: 96, ipr_bytes: 4000", deep), "");
    // The base of 323 plus 4 levels of 4000 bytes is 16323, the most that is accepted. One more
    // byte in the base fails below.
    EXPECT_EQ(state.total_ipr_buffer_bytes, 16323u);
    EXPECT_EQ(linkOneCall("temporary_registers: 97"), "Exceeds maximum temporary register allocation");
    // 0x40000000 times 4 is 2^32, which a 32-bit product would turn into 0 and let pass.
    EXPECT_EQ(linkOneCall("ipr_bytes: 0x40000000", deep), "Exceeds maximum interface register allocation");
    ++deep.base_ipr_buffer_bytes;
    EXPECT_EQ(linkOneCall("ipr_bytes: 4000", deep), "Exceeds maximum interface register allocation");
}

TEST_F(Linker, FiguresCoverReferencedAndVisibleFunctionsButNoOthers) {
    TestImage kernel("", "data_area_bytes: 5, max_threads_per_threadgroup: 512");
    kernel.call("called");
    TestImage library("", R"(visible_functions: [{name: "visible"}], data_area_bytes: 4, data_area_alignment: 32,
        max_threads_per_threadgroup: 256, ray_user_payload_bytes: 20, ray_user_payload_alignment: 16)");
    library.function("called", "temporary_registers: 40, spill_bytes: 16, lm_spill_bytes: 2, special_registers: [48]");
    library.function("visible", "spill_bytes: 100, ipr_bytes: 8, sgpr_lm_bytes: 5, has_atomics: true");
    library.function("idle", "temporary_registers: 90, spill_bytes: 900, has_texture_stores: true, traces_rays: true");
    place(kernel);
    place(library);
    state.max_call_stack_depth = 3;
    state.base_spill_buffer_bytes = 64;
    state.max_lm_spill_size = 1;
    ASSERT_EQ(link({.extraDataAreaBytes = 7}), "");

    // Spill and interface bytes are multiplied by the call depth and added to the base: 64 + 3 *
    // 100 = 364 and 3 * 8 = 24. The lm figures are too, 1 + 3 * 2 = 7 and 3 * 5 = 15, while
    // temporary registers are a plain maximum. The total of 55 is 48 plus the extra 7 bytes.
    // "idle" is neither called nor visible, so its larger figures are missing.
    EXPECT_THAT((std::array{state.max_temporary_register_count, state.total_spill_buffer_bytes,
                            state.total_ipr_buffer_bytes, state.max_lm_spill_size, state.max_sgpr_lm_size,
                            state.max_tptg_from_dylibs, state.tls_alloc_size, state.total_tls_size}),
                ElementsAre(40, 364, 24, 7, 15, 256, 48, 55));
    EXPECT_THAT((std::array{state.has_side_effects, state.reads_tgsrs, state.uses_pso_state, state.has_texture_stores}),
                ElementsAre(true, true, false, false));
    // The payload of 20 bytes is rounded up to its alignment of 16, which gives 32.
    EXPECT_EQ(state.ray_payload_size_align.scs_layout.per_ray_user_payload_size, 32);
    EXPECT_FALSE(state.got || state.global_constructors);

    TestImage started;
    // Nothing calls the constructor, yet it is run and has to count. From a cleared base, 3 * 200
    // = 600, 3 * 4 = 12 and 3 * 6 = 18.
    started.function("zqk.global_constructor",
                     "temporary_registers: 50, spill_bytes: 200, lm_spill_bytes: 4, sgpr_lm_bytes: 6", kPrivate);
    place(started);
    state = {};
    state.max_call_stack_depth = 3;
    ASSERT_EQ(link(), "");
    EXPECT_THAT((std::array{state.max_temporary_register_count, state.total_spill_buffer_bytes, state.max_lm_spill_size,
                            state.max_sgpr_lm_size}),
                ElementsAre(50, 600, 12, 18));
}

TEST_F(Linker, WhatAnyReachedFunctionDoesCountsForItsCallers) {
    // What it writes, reads of the threadgroup, needs of the pipeline's state, and whether it writes textures.
    const std::pair<const char*, std::array<bool, 4>> cases[] = {
        {"spill_bytes: 0", {}},
        {"has_buffer_stores: true", {true}},
        {"special_registers: [48]", {false, true}},
        {"has_texture_stores: true", {true, false, false, true}},
    };
    const auto found = [&] {
        return std::array{state.has_side_effects, state.reads_tgsrs, state.uses_pso_state, state.has_texture_stores};
    };
    for (const auto& [fields, expected] : cases) {
        EXPECT_EQ(linkOneCall(fields), "");
        EXPECT_EQ(found(), expected) << fields << ", called";

        // Through a function table, any visible function can be reached.
        modules.clear();
        state = {};
        // Only the middle one of three visible functions has the fields, so looking at just the
        // first or the last would miss them. The kernel itself calls none of them.
        TestImage kernel, library("", R"(visible_functions: [{name: "f"}, {name: "g"}, {name: "h"}])");
        library.function("f");
        library.function("g", fields);
        library.function("h");
        place(kernel);
        place(library);
        EXPECT_EQ(link(), "");
        EXPECT_EQ(found(), expected) << fields << ", visible";
    }
}

TEST_F(Linker, GlobalBindingsAndConstantSamplersBecomeValues) {
    TestImage kernel,
        library("", "constant_samplers: [{}], constant_sampler_keys: [0xAB], constant_sampler_keys_high: [1]");
    // The masks name the bindings by bit: 9 is buffers 0 and 3, a low 2 is texture 1, and a high
    // 64 is texture 64 + 6 = 70. Likewise 4 is sampler 2, and 160 is threadgroup buffers 5 and 7.
    kernel.function("f", "global_buffers: 9, global_textures_low: 2");
    library.function("g", "global_textures_high: 64, global_samplers: 4, global_threadgroup_buffers: 160");
    std::vector<uint32_t> values;
    for (const char* name :
         {"zqk.global_buffer_pointers.0", "zqk.global_buffer_pointers.3", "zqk.global_texture.1",
          "zqk.global_texture.70", "zqk.global_sampler.2", "zqk.local_buffer_pointers.5", "zqk.local_buffer_pointers.7",
          "_zqv_const_ss.00000000000000ab", "zqk.const_sampler_heap_index_00000000000000ab_0000000000000001"}) {
        values.push_back(kernel.load(Value, name, 99));
    }
    const PlacedImage& placed = place(kernel);
    const uint32_t sampler = place(library).linkInfo.constantSamplers.at(0)->index();
    ASSERT_EQ(link(), "");
    for (uint32_t& value : values) {
        value = placed.immediate(value);
    }
    // Buffers keep their number as index, so buffer 3 is at 3 * 8 = 24. The others are packed
    // behind it in the order of their bits: textures at 32 and 40, the sampler at 48, and
    // threadgroup pointers of 4 bytes at 56 and 60. Both ways to name the constant sampler give
    // the same index.
    EXPECT_THAT(values, ElementsAre(0, 24, 32, 40, 48, 56, 60, sampler, sampler));
    EXPECT_EQ(state.global_binding_table_layout, (GlobalBindingTableLayout{9, {2, 64}, 4, 160}));
}

TEST_F(Linker, LaterLinksShareOrExtendTheTablesOfTheirBase) {
    TestImage first("", "data_area_bytes: 64", R"(builtin_state: {functions: [{name: "f"}]})"), plain, added;
    first.function("f", "spill_bytes: 500");
    const uint32_t constructor = first.function("zqk.global_constructor", "", kPrivate);
    first.load(GotAddress, "f");
    added.function("zqk.global_constructor", "", kPrivate);
    added.load(GotAddress, "f");
    const GpuAddress code = place(first).sections.code.gpuAddress;
    DylibBuiltinState::MainBuiltinPsoState builtin{.fragmentState = {7, 0}};
    ASSERT_EQ(link({.mainBuiltinPsoState = &builtin}), "");
    EXPECT_EQ(state.total_spill_buffer_bytes, 500u);
    EXPECT_EQ(slotsOf(*state.got)[0], 7u);
    EXPECT_THAT(slotsOf(*state.global_constructors), ElementsAre(16, code + constructor, 0));

    // Links only the last image placed, for two entry points that both build on state. Whatever is
    // made new for them must be shared by the two.
    const auto linkLast = [&](bool indirect) {
        RuntimeState next, other;
        const EntryPointInfo entries[] = {{&next, &state}, {&other, &state}};
        EXPECT_TRUE(load(core, {modules, {&modules.back(), 1}, entries, 0, nullptr, indirect, &builtin}));
        EXPECT_TRUE(other.got == next.got && other.global_constructors == next.global_constructors);
        return next;
    };
    place(plain);
    // An image without slots or constructors gives no reason for new tables, so those of the base
    // are used as they are.
    EXPECT_EQ(linkLast(false).got, state.got);
    EXPECT_EQ(linkLast(false).global_constructors, state.global_constructors);
    // Indirect use needs the table in another heap, so here it is made anew even though its
    // contents are the same.
    EXPECT_EQ(linkLast(true).got->heap(), &core.heaps.indirectGeneric);
    EXPECT_EQ(slotsOf(*linkLast(true).global_constructors), slotsOf(*state.global_constructors));
    builtin.fragmentState[0] = 8;
    EXPECT_EQ(slotsOf(*linkLast(false).got)[0], 8u);
    // A changed built-in value leads to a new table. The base's own table may still be in use and
    // must keep its 7.
    EXPECT_EQ(slotsOf(*state.got)[0], 7u);

    const GpuAddress addedCode = place(added).sections.code.gpuAddress;
    const RuntimeState grown = linkLast(false);
    // The old slot at byte 152 is carried over, and the added image gets its own at 256. Both hold
    // the f of the first image, its first exporter.
    EXPECT_EQ(slotsOf(*grown.got)[152 / 8], code + 4);
    EXPECT_EQ(slotsOf(*grown.got)[256 / 8], code + 4);
    EXPECT_THAT(slotsOf(*grown.global_constructors), ElementsAre(16, code + constructor, addedCode + 4, 0));
}

TEST_F(Linker, AddedConstructorsFollowThoseThatExist) {
    // The silent image asks for room for one constructor but has none, which leaves a zero slot
    // behind the first constructor.
    TestImage first, silent("", "constructor_bytes: 8"), added;
    const uint32_t constructor = first.function("zqk.global_constructor", "", kPrivate);
    added.function("zqk.global_constructor", "", kPrivate);
    const GpuAddress code = place(first).sections.code.gpuAddress + constructor;
    place(silent);
    ASSERT_EQ(link(), "");
    const GpuAddress addedCode = place(added).sections.code.gpuAddress + constructor;
    RuntimeState next;
    const EntryPointInfo entry{&next, &state};
    ASSERT_TRUE(load(core, {modules, {&modules.back(), 1}, {&entry, 1}}));
    // The added constructor takes the place right behind the first one. The lists above end with a
    // zero, so a gap between the two would look like the end.
    EXPECT_THAT(slotsOf(*next.global_constructors), ElementsAre(0, code, addedCode, 0, 0));
}

TEST_F(Linker, ApplicationValuesGoOnlyWhereTheyFit) {
    TestImage image;
    image.setSection(Section::Constants, Bytes(4)).setSection(Section::Data, Bytes(8)).setCommonSize(12);
    // The name exists twice, and the entry that was added first, at offset 2, takes the value.
    image.addSymbol("pair", Section::Constants, 2, kPrivate).addSymbol("pair", Section::Constants, 0);
    image.addSymbol("pointer", Section::Common, 4)
        .addSymbol("last", Section::Common, 8)
        .addSymbol("data", Section::Data, 0);
    const PlacedImage& placed = place(image);
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(64, 0);
    const NYQRelocation relocations[] = {
        NYQConstantRelocation{"pair", makeData({1, 2})}, NYQConstantRelocation{"pair", makeData({3, 4, 5})},
        NYQBufferRelocation{"pointer", buffer, 8},       NYQBufferRelocation{"last", buffer, 0},
        NYQBufferRelocation{"data", buffer, 0},          NYQBufferRelocation{"unknown", buffer, 0}};
    placed.linkInfo.applySPIRelocations(relocations, placed.sections);

    // Two bytes at offset 2 just fill the four bytes of the section. The three bytes 3, 4, 5 would
    // end at 5 and are dropped whole, not cut.
    EXPECT_EQ(valueAt<uint32_t>(placed.sections.constants, 0), 0x02010000u);
    EXPECT_EQ(valueAt<uint32_t>(placed.sections.common, 0), 0u);
    // An address takes 8 bytes: "pointer" at 4 ends exactly at the section's 12, while "last" at 8
    // would end at 16. It is skipped, or it would have spoiled the upper half of this one.
    EXPECT_EQ(valueAt<uint64_t>(placed.sections.common, 4), buffer->gpuAddress() + 8);
    EXPECT_EQ(valueAt<uint64_t>(placed.sections.data, 0), 0u);
    EXPECT_EQ(placed.linkInfo.addressForSymbol("last", 0x100), 0x108u);
    EXPECT_EQ(placed.linkInfo.addressForSymbol("unknown", 0x100), LinkInfo::kNoAddress);
}

class DynamicLibraries : public DeviceTest {
protected:
    std::shared_ptr<DynamicLibrary> open(const Bytes& image) {
        return DynamicLibrary::initialize(core, image, "library");
    }

    // Taken when the fixture is built, before a test opens a library, so that any block left over
    // shows as a difference.
    const size_t idleBlocks = core.heaps.liveBlockCount();
};

TEST_F(DynamicLibraries, UsersShareOnePlacementAndTheLastFreesIt) {
    const auto library = open(completeTestImage());
    // Given before the library is placed, the value has to be kept and applied again at each new
    // placement.
    library->applySPIRelocations({NYQConstantRelocation{"counter", makeData({9})}});
    for (int round = 0; round < 2; ++round) {
        DynamicLibrary::Use first(library);
        const DynamicLibrary::Use second = first;
        // Dropping one of two uses must not free the placement, which takes five blocks.
        first = {};
        EXPECT_EQ(core.heaps.liveBlockCount(), idleBlocks + 5);

        const ImageSections& sections = library->moduleInfo().sections;
        EXPECT_EQ(readImmediate(sections.code.data + 12), static_cast<uint32_t>(library->codeAddress()));
        EXPECT_EQ(valueAt<uint64_t>(sections.common, 0), 0u);
        EXPECT_EQ(valueAt<uint64_t>(sections.common, 8), 9u);
        // Spoils the section on purpose. The second round then shows that a new placement starts
        // from fresh contents and not from what was left in memory.
        std::memset(sections.common.data, 0xEE, sections.common.size);

        // A copied library keeps the identity but gets a placement of its own, with its
        // relocations made for the new address.
        const DynamicLibrary::Use copy(std::make_shared<DynamicLibrary>(*library));
        EXPECT_EQ(copy->uniqueId(), library->uniqueId());
        EXPECT_EQ(valueAt<uint64_t>(copy->moduleInfo().sections.data, 8), copy->codeAddress());
        EXPECT_NE(copy->codeAddress(), library->codeAddress());
    }
    EXPECT_EQ(core.heaps.liveBlockCount(), idleBlocks);
}

TEST_F(DynamicLibraries, ConcurrentUsersAlwaysFindItPlaced) {
    const auto library = open(completeTestImage());
    runOnThreads(4, [&](auto) {
        for (int i = 0; i < 50; ++i) {
            // Each use ends with its iteration, so placing and freeing keep racing between the
            // threads. A user that got in before the relocations were done would read a wrong
            // address here.
            const DynamicLibrary::Use use(library);
            EXPECT_EQ(valueAt<uint64_t>(use->moduleInfo().sections.data, 8), use->codeAddress());
        }
    });
    EXPECT_EQ(core.heaps.liveBlockCount(), idleBlocks);
}

TEST_F(DynamicLibraries, DebugImageFollowsThePlacedCodeAndToolsAreTold) {
    TestImage builder("", R"(has_debug_info: true, function_id: 5, function_type: "visible")");
    const uint32_t offset = builder.load(AddressHigh, Section::Text);
    const Bytes image = builder.build();
    EXPECT_TRUE(open(image)->debugImage().empty());
    device->setShaderDebugInfoCaching(true);

    const sys::Recorder recorder;
    // Signposts are enabled just around the first use, so the event recorded below stems from
    // placing the library.
    sys::postNotification(kSignpostEnablementNotification, 1);
    const DynamicLibrary::Use use(open(image));
    sys::postNotification(kSignpostEnablementNotification, 0);

    const Bytes kept = use->debugImage();
    ZQKDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(kept));
    // The kept image is still in its serialized form, but its code already has the high half of
    // the address where the library was placed.
    EXPECT_EQ(readImmediate(&reply.bytes(Section::Text)[offset]), use->codeAddress() >> 32);
    EXPECT_THAT(recorder.signposts("FunctionCompiled").at(0).message,
                testing::ContainsRegex("^Name=library\\s+Type=visible\\s+ID=5\\s"));
}

TEST_F(DynamicLibraries, DamagedDataGivesNoLibraryButAnError) {
    const Ref<NYQLibrary> source = device->newLibraryWithSource("{functions: []}", nullptr);
    Bytes image = completeTestImage();
    EXPECT_TRUE(ZQVQ7TFamilyDynamicLibrary::initWithLibrary(*source, makeData(image), *device, nullptr));
    // One missing byte is enough for the image to be refused. Data that is empty altogether has to
    // fail in the same way, with an error and not a crash.
    image.pop_back();
    for (const NYQData& data : {makeData(image), NYQData()}) {
        Ref<NYQError> error;
        EXPECT_FALSE(ZQVQ7TFamilyDynamicLibrary::initWithLibrary(*source, data, *device, &error));
        EXPECT_TRUE(error && error->code() == 1);
        EXPECT_FALSE(ZQVQ7TFamilyDynamicLibrary::initWithBinaryData(data, "", *device));
    }
    // Neither the failed attempts nor the library that was opened and dropped may leave a block
    // behind.
    EXPECT_EQ(core.heaps.liveBlockCount(), idleBlocks);
}

}  // namespace
}  // namespace ZQV::DynamicLoader
