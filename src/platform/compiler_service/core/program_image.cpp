#include "platform/compiler_service/core/program_image.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/image_builder.h"
#include "support/zqvs_math.h"

#include <set>

namespace nyxel::core {
namespace {

using namespace ZQV::metadata;
using Section = ZQV::ReplySection;
using ZQV::RelocationType;

constexpr uint32_t kCodeAlignment = 64;
constexpr uint32_t kDataAlignment = 16;
/// The name by which the driver finds a function that is called through an intersection function buffer.
constexpr char kEmulationEntry[] = "__ifb_emulation_main";
constexpr uint64_t kCompileTicks = 24'000;
/// Indexed by description::DataSection.
constexpr std::array kDataSections = {Section::Constants, Section::Strings, Section::Data, Section::Common};

const char* entryName(const Program& program) {
    if (program.stage != Stage::Intersection) {
        return "zqk.main";
    }
    return program.function.emulation() ? "zqk.ifb_emulation_wrapper" : "zqk.intersection";
}

std::array<Bytes, kDataSections.size()> dataOf(const Function& function) {
    const auto copy = [](const auto& source) { return Bytes(source.begin(), source.end()); };
    Bytes strings = copy(text(function.strings()));
    if (!strings.empty()) {
        strings.push_back(0);
    }
    return {copy(items(function.constant_data())), strings, copy(items(function.data())),
            Bytes(function.common_bytes())};
}

class ImageWriter {
public:
    ImageWriter(Program& program, std::span<const Function* const> callable) : program_(program), callable_(callable) {
        for (const Function* function : callable) {
            ownFunctions_.emplace(text(function->name()));
        }
        program.needsLinking = program.settings.common.mayLinkBinaryFunctions;
        image_.setSection(Section::Text, {});
    }

    Bytes write() {
        // At offset 0, the driver expects code that computes the program's constants. This filler program has no
        // constants, so the code stops at once.
        emit(ZQV::kStopInstruction);
        uint32_t entryOffset = 0;
        if (program_.stage != Stage::Callable) {
            entryOffset =
                addFunction(program_.function, isEmulated() ? ZQV::kReturnInstruction : ZQV::kStopInstruction);
            image_.addSymbol(entryName(program_), Section::Text, entryOffset);
        }
        std::vector<PlacedFunction> visible;
        if (isEmulated()) {
            image_.addSymbol(kEmulationEntry, Section::Text, entryOffset, ImageBuilder::Visibility::Exported);
            visible.push_back({kEmulationEntry, entryOffset});
        }
        for (const Function* function : callable_) {
            addCallable(*function, visible);
        }
        image_.setSection(Section::Text, std::move(code_));
        addDataSections();
        addMetadata(entryOffset, visible);
        addStatistics();
        return image_.build();
    }

private:
    /// Whether the driver's programs call the function, to emulate an intersection function buffer.
    bool isEmulated() const { return program_.stage == Stage::Intersection && program_.function.emulation(); }

    static std::string symbolOf(const Function& function) {
        return function.is_constructor() ? "zqk.global_constructor" : cString(function.name());
    }

    void addCallable(const Function& function, std::vector<PlacedFunction>& visible) {
        using enum ImageBuilder::Visibility;
        const uint32_t offset = addFunction(function, ZQV::kReturnInstruction);
        image_.addSymbol(symbolOf(function), Section::Text, offset,
                         function.is_constructor() ? PrivateExternal : Exported);
        if (!function.is_constructor()) {
            visible.push_back({symbolOf(function), offset});
        }
    }

    uint32_t addFunction(const Function& function, const ZQV::FixedInstruction& ending) {
        while (code_.size() % kCodeAlignment != 0) {
            emit(ZQV::ZQVUvraInstruction_NOP_0::kPlain);
        }
        const auto start = ZQV::narrow<uint32_t>(code_.size());
        for (size_t at = 0; at < program_.requestHash.size(); at += sizeof(uint32_t)) {
            emitImmediate(ZQV::loadUnaligned<uint32_t>(&program_.requestHash[at]));
        }
        addData(function);
        addReferences(function);
        if (&function != &program_.function || program_.stage == Stage::Callable) {
            addGlobalBindings(function);
        }
        emit(ending);
        return start;
    }

    /// Stores the function's constants, strings and variables in the image, and adds code that loads their addresses.
    void addData(const Function& function) {
        const auto parts = dataOf(function);
        std::array<uint32_t, kDataSections.size()> starts{};
        for (size_t index = 0; index < parts.size(); ++index) {
            if (parts[index].empty()) {
                continue;
            }
            Bytes& section = data_[index];
            starts[index] = ZQV::alignUp(ZQV::narrow<uint32_t>(section.size()), kDataAlignment);
            section.resize(starts[index]);
            section.insert(section.end(), parts[index].begin(), parts[index].end());
            for (const RelocationType half : {RelocationType::AddressLow, RelocationType::AddressHigh}) {
                image_.addRelocation(Section::Text, emitImmediate(starts[index]), half, kDataSections[index]);
            }
        }
        for (const description::DataSymbol* symbol : items(function.data_symbols())) {
            if (const size_t index = ZQV::toUnderlying(symbol->section()); index < kDataSections.size()) {
                image_.addSymbol(cString(symbol->name()), kDataSections[index], starts[index] + symbol->offset());
            }
        }
    }

    void addReferences(const Function& function) {
        for (const auto* name : items(function.calls())) {
            const uint32_t offset = emit(ZQV::ZQVUvraInstruction_BL_0{});
            if (!ownFunctions_.contains(text(name))) {
                refer(offset, RelocationType::Call, name->str());
            }
        }
        for (const auto* name : items(function.address_references())) {
            refer(emitImmediate(0), RelocationType::AddressLow, name->str());
            refer(emitImmediate(0), RelocationType::AddressHigh, name->str());
        }
        for (const auto* name : items(function.table_references())) {
            refer(emitImmediate(0), RelocationType::GotAddress, name->str());
        }
    }

    void addGlobalBindings(const Function& function) {
        const std::pair<const char*, const flatbuffers::Vector<uint8_t>*> kinds[] = {
            {"zqk.global_buffer_pointers.", function.global_buffers()},
            {"zqk.global_texture.", function.global_textures()},
            {"zqk.global_sampler.", function.global_samplers()},
            {"zqk.local_buffer_pointers.", function.global_threadgroup_buffers()},
        };
        for (const auto& [prefix, slots] : kinds) {
            for (const unsigned slot : items(slots)) {
                refer(emitImmediate(0), RelocationType::Value, prefix + std::to_string(slot));
            }
        }
    }

    void refer(uint32_t offset, RelocationType type, std::string symbol) {
        image_.addRelocation(Section::Text, offset, type, std::move(symbol));
        program_.needsLinking = true;
    }

    void addDataSections() {
        for (size_t index = 0; index < data_.size(); ++index) {
            if (data_[index].empty()) {
                continue;
            }
            if (kDataSections[index] == Section::Common) {
                image_.setCommonSize(data_[index].size());
            } else {
                image_.setSection(kDataSections[index], std::move(data_[index]));
            }
        }
    }

    void addMetadata(uint32_t entryOffset, std::span<const PlacedFunction> visible) {
        const Function& main = program_.function;
        image_.setSection(Section::Metadata, programMetadata(program_));
        Bytes linker = linkerMetadata(program_, entryOffset, visible);
        if (isEmulated()) {
            image_.addFunctionMetadata(
                kEmulationEntry, programMetadata({main, Stage::Callable, program_.settings, program_.requestHash}));
        }
        for (const Function* function : callable_) {
            image_.addFunctionMetadata(symbolOf(*function), programMetadata({*function, Stage::Callable,
                                                                             program_.settings, program_.requestHash}));
        }
        if (program_.stage == Stage::Callable && !callable_.empty()) {
            // Each merge copies both inputs. Merge the functions first, to copy the program's large metadata only once.
            Bytes merged;
            const LinkerRoot* overrides = nullptr;
            for (const Function* function : callable_) {
                merged = description::merge(overrides, function);
                overrides = flatbuffers::GetRoot<LinkerRoot>(merged.data());
            }
            linker = description::merge(flatbuffers::GetRoot<LinkerRoot>(linker.data()), overrides);
        }
        image_.setSection(Section::ArchMetadata, archMetadata(program_, linker));
        image_.setSection(Section::LinkerMetadata, std::move(linker));
        if (main.load_shader()) {
            image_.setSection(Section::LoadShaderMetadata, description::copyOf(*main.load_shader()));
        }
        if (main.extra_metadata()) {
            image_.addSection("__GPU_METADATA", "__extra", description::copyOf(*main.extra_metadata()));
        }
    }

    void addStatistics() {
        const Function& main = program_.function;
        flatbuffers::FlatBufferBuilder builder;
        image_.setSection(Section::CompileTime,
                          finishWith(builder, CreateCompileTime(builder, kCompileTicks), main.compile_time()));
        if (program_.settings.common.genCompilerStatistics || main.counters()) {
            image_.setSection(Section::Counters, counters(program_));
        }
        if (main.telemetry()) {
            image_.setSection(Section::Telemetry, description::copyOf(*main.telemetry()));
        }
        if (main.remarks()) {
            image_.setSection(Section::Remarks, Bytes(main.remarks()->begin(), main.remarks()->end()));
        }
    }

    /// Returns the instruction's offset in `code_`.
    uint32_t emit(const auto& instruction) {
        std::array<uint8_t, sizeof(ZQV::InstructionBits)> bytes;
        const auto offset = ZQV::narrow<uint32_t>(code_.size());
        code_.insert(code_.end(), bytes.data(), instruction.emit(bytes.data()));
        return offset;
    }

    uint32_t emitImmediate(uint32_t value) {
        using LDIMM = ZQV::ZQVUvraInstruction_LDIMM;
        return emit(LDIMM{.imm = value, .form = LDIMM::Form::Bytes8});
    }

    Program& program_;
    const std::span<const Function* const> callable_;
    std::set<std::string_view> ownFunctions_;
    ImageBuilder image_;
    Bytes code_;
    std::array<Bytes, kDataSections.size()> data_;
};

}  // namespace

Bytes buildImage(Program program, std::span<const Function* const> callable) {
    return ImageWriter(program, callable).write();
}

}  // namespace nyxel::core
