/*
 * Assembles compiler replies from encoded instructions and JSON metadata. The constructor,
 * function(), call() and load() append code to `code_` and use the resulting byte offset for the
 * symbol or relocation they register with the base class. The code becomes the text section only
 * in build(), which therefore comes last. completeTestImage() combines these calls into one large
 * image.
 */
#include "tests/support/test_image.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "platform/system/log.h"

#include <flatbuffers/idl.h>
#include <flatbuffers/util.h>

namespace nyxel::test {

using namespace ZQV;

std::vector<uint8_t> metadataFromJson(const std::string& table, const std::string& json) {
    // Keeps the parsed schema between calls, and gives each thread its own parser, as parsing
    // changes its state.
    thread_local flatbuffers::Parser parser;
    std::string schema;
    // The first call on a thread loads and parses the schema. Later calls see its structs and skip
    // that.
    const bool ready = !parser.structs_.vec.empty() ||
                       (flatbuffers::LoadFile(NYXEL_REPLY_SCHEMA, false, &schema) && parser.Parse(schema.c_str()));
    // The root type must be set before the JSON is parsed, because it decides which table the
    // fields belong to. Any failure ends the test process with the JSON and the parser's message.
    if (!ready || !parser.SetRootType(("ZQV.metadata." + table).c_str()) || !parser.ParseJson(json.c_str())) {
        sys::crash("bad test metadata %s: %s", json.c_str(), parser.error_.c_str());
    }
    // The buffer belongs to the parser and is reused by the next call, so the result is a copy.
    const uint8_t* buffer = parser.builder_.GetBufferPointer();
    return {buffer, buffer + parser.builder_.GetSize()};
}

// Defined here and not in the header, so the header's load() template has to go through
// appendLoad().
template <class Instruction>
uint32_t TestImage::append(const Instruction& instruction) {
    const auto offset = static_cast<uint32_t>(code_.size());
    uint8_t bytes[sizeof(InstructionBits)];
    // emit() returns the end of what it wrote, so only the bytes in use are appended, not the
    // whole array.
    code_.insert(code_.end(), bytes, instruction.emit(bytes));
    return offset;
}

TestImage::TestImage(const std::string& program, const std::string& linker, const std::string& linkerRoot) {
    addSymbol("zqk.main", Section::Text, append(kStopInstruction));
    setSection(Section::Metadata, metadataFromJson("ProgramRoot", "{program: {" + program + "}}"));
    // FlatBuffers' default, non-strict JSON accepts the unquoted names, and also the trailing
    // comma that an empty `linkerRoot` leaves.
    setSection(Section::LinkerMetadata,
               metadataFromJson("LinkerRoot", "{linker: {" + linker + "}, " + linkerRoot + "}"));
}

uint32_t TestImage::function(const std::string& name, const std::string& program, Visibility visibility) {
    const uint32_t offset = append(kReturnInstruction);
    addSymbol(name, Section::Text, offset, visibility);
    addFunctionMetadata(name, metadataFromJson("ProgramRoot", "{program: {" + program + "}}"));
    return offset;
}

// Appends a branch whose target is left to the relocation, and returns the offset of that
// instruction.
uint32_t TestImage::call(const std::string& symbol) {
    const uint32_t offset =
        append(ZQVUvraInstruction_BL_0{.flag = true, .attributes = {2, 1, 0}, .waitMask = 0b101001});
    addRelocation(Section::Text, offset, RelocationType::Call, symbol);
    return offset;
}

uint32_t TestImage::appendLoad(uint32_t immediate) {
    using LDIMM = ZQVUvraInstruction_LDIMM;
    // The form follows from the current code size: at 12 bytes it is Bytes10, at 14 it is Bytes8.
    // What was appended earlier thus decides which form a load tests.
    return append(
        LDIMM{.imm = immediate, .reg = 6, .form = code_.size() % 4 == 0 ? LDIMM::Form::Bytes10 : LDIMM::Form::Bytes8});
}

ImageBuilder::Bytes TestImage::build() {
    return setSection(Section::Text, code_).build();
}

std::vector<uint8_t> completeTestImage() {
    using enum RelocationType;
    using Section = ReplySection;
    TestImage image(
        R"(
        constants: [1, 2, 3, 4, 5, 6, 7, 8],
        buffer_table_bytes: 16, buffers: [{slot: 0}, {slot: 49, index: 2}],
        texture_table_bytes: 64, textures: [{slot: 2}, {kind: 6, slot: 0x80000001, index: 1}],
        sampler_table_bytes: 8, samplers: [{slot: 1}],
        driver_constant_bytes: 12, driver_constants: [{kind: 43, slot: 2}, {kind: 64, index: 1}],
        constant_sampler_bytes: 8, constant_sampler_bindings: [{kind: 114}],
        loads: [{kind: 3, count: 4}, {kind: 0, count: 3, destination: 4}, {kind: 6, count: 2, destination: 8}],
        constant_calculations: [{register_halves: [0, 1]}])",
        R"(constant_samplers: [{mag_filter: 1}], constant_sampler_keys: [7], constant_calculation_offsets: [0],
        visible_functions: [{name: "helper", offset: 4}], data_area_bytes: 8, constructor_bytes: 4)");
    // The linker metadata above puts "helper" at offset 4, so it must directly follow the entry
    // function. Code appended before it would move it.
    image.function("helper", "temporary_registers: 8, global_buffers: 2, traces_rays: true");
    image.function("zqk.global_constructor", "", TestImage::Visibility::PrivateExternal);
    image.setCommonSize(16).addSymbol("counter", Section::Common, 8);
    // The 16 zero bytes of the data section make room for the relocations at offsets 0 and 8
    // below.
    for (const Section section : {Section::Constants, Section::Strings, Section::Data}) {
        image.setSection(section, TestImage::Bytes(16));
    }
    for (const Section section :
         {Section::Text, Section::Constants, Section::Strings, Section::Data, Section::Common}) {
        image.load(AddressLow, section);
        image.load(AddressHigh, section);
    }
    for (const RelocationType type : {AddressLow, AddressHigh, GotAddress}) {
        image.load(type, "helper");
    }
    for (const RelocationType type : {Value, GotValue}) {
        image.load(type, "zqk.global_buffer_pointers.1");
    }
    image.load(GotAddressLow, "counter");
    image.call("helper");
    image.addRelocation(Section::Data, 0, Address, "helper").addRelocation(Section::Data, 8, Address, Section::Text);
    // Patches the metadata section itself, at the constants that the constructor's JSON put there.
    image.addRelocation(Section::Metadata, image.constantsOffset(), Value, "counter");
    return image.build();
}

}  // namespace nyxel::test
