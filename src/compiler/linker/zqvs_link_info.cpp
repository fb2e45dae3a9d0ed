/*
 * Builds an image's link tables from its deserialized reply. initialize() first collects the
 * defined symbols and then the relocations, whose names are stored once and referred to by index.
 * At the end it matches those names with the image's own symbols, so that relocate() can patch
 * these references without a link. The matches are positions in `exportedSymbols`, so no symbol
 * may be added afterwards. The queries at the end of the code read these tables and change
 * nothing.
 */
#include "compiler/linker/zqvs_link_info.h"

#include "compiler/reply/zqvs_program_binding_lists.h"
#include "device/zqvs_device.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "hardware/texture/zqvs_constant_sampler.h"
#include "hardware/zqvs_reply_metadata.h"
#include "platform/system/log.h"

#include <algorithm>
#include <ranges>

namespace ZQV::DynamicLoader {
namespace {

using namespace metadata;
using SectionClass = ExternalSymbolInfo::SectionClass;

// Functions whose names begin like this stay out of both symbol maps, so a link can't resolve a
// reference to them.
constexpr std::string_view kEntryPrefixes[] = {"zqk.main", "zqk.intersection", "zqk.cliqueS",
                                               "zqk.ifb_emulation_wrapper"};
constexpr std::string_view kGlobalConstructor = "zqk.global_constructor";
constexpr std::string_view kVisibleFunctionReference = ".NYQ_VISIBLE_FN_REF";

// Only the start of the name has to match, so "zqk.main_2" counts as well as "zqk.main".
bool isEntryFunction(std::string_view name) {
    return std::ranges::any_of(kEntryPrefixes, [&](std::string_view prefix) { return name.starts_with(prefix); });
}

// An empty optional equals none of these sections, so a symbol of unknown section is classed as
// code.
SectionClass classOf(std::optional<ReplySection> section) {
    if (section == ReplySection::Constants) {
        return SectionClass::Constants;
    }
    if (section == ReplySection::Data) {
        return SectionClass::Data;
    }
    return section == ReplySection::Common ? SectionClass::Common : SectionClass::Code;
}

const ProgramRoot* functionMetadata(const ZQKDeserializedReply& reply, std::string_view function) {
    return reply.getBackendMetadataFBPtr(std::string(function).append(kFunctionMetadataSuffix));
}

FunctionRequirements requirementsOf(const ZQKDeserializedReply& reply, const ProgramRoot* function) {
    // A function without metadata counts as needing nothing from its caller.
    if (!function) {
        return {};
    }
    const ProgramInfo& program = orEmpty(function->program());
    return {
        .temporaryRegisters = program.temporary_registers(),
        .spillBytes = program.spill_bytes(),
        .iprBytes = program.ipr_bytes(),
        .lmSpillBytes = program.lm_spill_bytes(),
        .sgprLmBytes = program.sgpr_lm_bytes(),
        .hasSideEffects = hasSideEffects(program),
        .readsTgsrs = readsThreadgroupRegisters(program),
        .usesBuiltinState = reply.linkerRoot().builtin_state() || orEmpty(function->function()).uses_builtin_state(),
        .hasTextureStores = program.has_texture_stores()};
}

/// Converts an image's relocation lists for the linker, and stores each name only once.
class RelocationReader {
public:
    // At first each symbol is marked `kNoSymbol`, which means that no relocation refers to it.
    // targetOf() changes the marks, and internNames() replaces them by the final indices.
    RelocationReader(const ZQKDeserializedReply& reply, LinkInfo& image)
        : reply_(reply), image_(image), nameIndices_(reply.symbols().size(), LinkInfo::kNoSymbol) {}

    void readCode() {
        const std::span<const uint8_t> code = reply_.bytes(ReplySection::Text);
        for (const ImageRelocation& relocation : reply_.section(ReplySection::Text).relocations) {
            const std::optional<RelocationKind> kind = classifyCodeRelocation(reply_, relocation);
            if (!kind) {
                continue;
            }
            const auto offset = static_cast<uint32_t>(relocation.offset);
            // The immediate is saved before anything patches the code, because
            // revertInternalRelocations() can't compute it from a patched instruction.
            const LinkInfo::Relocation record{*kind, targetOf(*kind, relocation), offset,
                                              readImmediate(code.data() + offset)};
            add(record);
            // A reference through the GOT needs two records: this one puts the slot's offset into
            // the instruction, and the added one makes a link fill the slot. The slot lies outside
            // the image, so the second record has no offset, and UINT32_MAX takes its place.
            if (ruleOf(*kind).source == RelocationRule::Source::GotSlot) {
                add({gotFillKind(*kind), record.symbol, UINT32_MAX});
            }
        }
    }

    /// Reads the relocations of the section `list`, and makes their offsets count from `dataStart`.
    void readData(ReplySection list, uint32_t dataStart) {
        for (const ImageRelocation& relocation : reply_.section(list).relocations) {
            if (const std::optional<RelocationKind> kind = classifyDataRelocation(reply_, list, relocation)) {
                // With `dataStart` 0x40, a relocation at 0x48 is recorded at offset 8, which
                // matches the view in ImageSections::data.
                add({*kind, targetOf(*kind, relocation), static_cast<uint32_t>(relocation.offset) - dataStart});
            }
        }
    }

    /// Replaces the relocations' indices into the reply's symbol table by indices into `referencedNames`.
    void finish() {
        // This must come first: until now `nameIndices_` holds only marks, while the records hold
        // indices into the reply's symbol table. The loop below may run only once, since it would
        // otherwise translate indices that are already translated.
        internNames();
        for (auto* records : {&image_.internalRelocations, &image_.externalRelocations}) {
            for (LinkInfo::Relocation& record : *records) {
                if (record.symbol == LinkInfo::kNoSymbol) {
                    continue;
                }
                record.symbol = nameIndices_[record.symbol];
                if (const RelocationRule& rule = ruleOf(record.kind); rule.source == RelocationRule::Source::GotSlot) {
                    // A name that already has a slot keeps it, so many references to one symbol
                    // share a single slot.
                    image_.gotLayout.insert(record.symbol, rule.gotSlotBytes);
                }
            }
        }
    }

private:
    uint32_t targetOf(RelocationKind kind, const ImageRelocation& relocation) {
        // Such a relocation needs only the address of a section, so it has no name to store.
        if (ruleOf(kind).source == RelocationRule::Source::Section) {
            return LinkInfo::kNoSymbol;
        }
        // The exchange marks the symbol as referenced and counts it only the first time: three
        // relocations to one symbol add 1, 0 and 0. The 0 is a mere mark, not yet an index.
        referencedSymbols_ += std::exchange(nameIndices_[relocation.target()], 0) == LinkInfo::kNoSymbol;
        return relocation.target();
    }

    /// Stores the referenced names in the order of the symbol table, so that loops over them read memory sequentially.
    void internNames() {
        // The keys are views of names that the reply owns. The map is needed only during this
        // call, and `referencedNames` gets copies that outlive the reply.
        StringMap<uint32_t, std::string_view> indices;
        indices.reserve(referencedSymbols_);
        image_.referencedNames.reserve(referencedSymbols_);
        indices.forEachName(
            std::views::iota(size_t{0}, nameIndices_.size()),
            [this](size_t symbol) {
                // Unreferenced symbols yield no name and are skipped, so they keep `kNoSymbol`.
                const bool referenced = nameIndices_[symbol] != LinkInfo::kNoSymbol;
                return referenced ? std::optional(reply_.symbols()[symbol].name) : std::nullopt;
            },
            [&](size_t symbol, HashedName name) {
                // The map's size before the insertion is the next index in `referencedNames`. If
                // two symbols of the reply have the same name, the second finds the first one's
                // entry, and both get the same index.
                const auto [entry, isNew] = indices.emplace(name, narrow<uint32_t>(indices.size()));
                if (isNew) {
                    image_.referencedNames.emplace_back(name.text);
                }
                nameIndices_[symbol] = entry->second;
            });
    }

    void add(const LinkInfo::Relocation& record) {
        (ruleOf(record.kind).isInternal() ? image_.internalRelocations : image_.externalRelocations).push_back(record);
    }

    const ZQKDeserializedReply& reply_;
    LinkInfo& image_;
    /// For each of the reply's symbols, its index in `referencedNames`. `kNoSymbol` if no relocation refers to it.
    std::vector<uint32_t> nameIndices_;
    size_t referencedSymbols_ = 0;
};

}  // namespace

// Takes the larger of two amounts and not their sum: 300 and 200 spill bytes give 300. Merging the
// same function twice therefore changes nothing, and the order of merges doesn't matter.
void FunctionRequirements::merge(const FunctionRequirements& other) {
    temporaryRegisters = std::max(temporaryRegisters, other.temporaryRegisters);
    spillBytes = std::max(spillBytes, other.spillBytes);
    iprBytes = std::max(iprBytes, other.iprBytes);
    lmSpillBytes = std::max(lmSpillBytes, other.lmSpillBytes);
    sgprLmBytes = std::max(sgprLmBytes, other.sgprLmBytes);
    hasSideEffects |= other.hasSideEffects;
    readsTgsrs |= other.readsTgsrs;
    usesBuiltinState |= other.usesBuiltinState;
    hasTextureStores |= other.hasTextureStores;
}

GpuAddress ImageSections::addressOf(SectionClass section, uint64_t value) const {
    switch (section) {
        case SectionClass::Code: return code.gpuAddress + value;
        case SectionClass::Constants: return constants.gpuAddress + value;
        case SectionClass::Data: return data.gpuAddress + value;
        case SectionClass::Common: return 0;  // Other images can't refer to common data.
        // The remaining classes have no section here to add, so the value is returned as it is.
        default: return value;
    }
}

std::string_view symbolNameOf(std::string_view reference) {
    // "shade.NYQ_VISIBLE_FN_REF" gives "shade". Without the suffix, find() returns npos and the
    // whole name is kept. The result is a view into `reference`.
    return reference.substr(0, reference.find(kVisibleFunctionReference));
}

void GOTEntryLayout::insert(uint32_t name, uint32_t entrySize) {
    // Names can arrive in any order, so the list grows to reach the highest index. Names without a
    // slot stay empty, and getOffset() throws for them.
    offsets_.resize(std::max<size_t>(offsets_.size(), name + 1));
    if (!offsets_[name]) {
        // After a 2-byte slot at offset 0, an 8-byte slot goes to offset 8 and the size becomes
        // 16; the six bytes between them stay unused.
        offsets_[name] = alignUp(size_, entrySize);
        size_ = *offsets_[name] + entrySize;
    }
}

void LinkInfo::initialize(const ZQKDeserializedReply& reply, Device& device, std::string_view imageName,
                          bool isDynamicLibrary) {
    const LinkerInfo& linker = reply.linkerInfo();
    name = imageName;
    functionId = linker.function_id();
    // A program gets 0, so its own limit doesn't come from here.
    threadgroupLimit = isDynamicLibrary ? linker.max_threads_per_threadgroup() : 0;
    emulationMask = linker.ifb_payload_variants();
    dataAreaBytes = linker.data_area_bytes();
    // An alignment of 0 in the reply becomes 1, which means no constraint.
    dataAreaAlignment = std::max(linker.data_area_alignment(), 1u);
    minimumDataAreaBytes = linker.minimum_data_area_bytes();
    constructorBytes = linker.constructor_bytes();

    // The order matters. defineBindingSymbols() needs the bindings that readSymbols() merges, and
    // findOwnSymbols() needs both the names from readRelocations() and all exported symbols,
    // including those of the constant samplers.
    readSymbols(reply);
    defineBindingSymbols();
    readRelocations(reply);
    readFunctionMaxima(reply);
    defineConstantSamplers(linker, device);
    findOwnSymbols();
}

void LinkInfo::readSymbols(const ZQKDeserializedReply& reply) {
    exportedSymbols.reserve(reply.definedExternalSymbols().size());
    using Symbol = ZQKDeserializedReply::Symbol;
    exportedSymbols.forEachName(
        reply.definedExternalSymbols(),
        [](const Symbol& symbol) { return isEntryFunction(symbol.name) ? std::nullopt : std::optional(symbol.name); },
        [&](const Symbol& symbol, HashedName hashed) { defineSymbol(reply, symbol, hashed); });
}

void LinkInfo::defineSymbol(const ZQKDeserializedReply& reply, const ZQKDeserializedReply::Symbol& symbol,
                            HashedName hashed) {
    const ProgramRoot* function = reply.metadataOf(symbol);
    const ProgramInfo& program = orEmpty(orEmpty(function).program());
    // The reply's value counts from the start of the image, but sections are placed separately in
    // GPU memory. A symbol at 0x1240 in a section at 0x1000 is stored as 0x240.
    ExternalSymbolInfo info{symbol.value - reply.sectionOffset(symbol.section),
                            classOf(reply.kindOfSection(symbol.section)), requirementsOf(reply, function)};
    // This covers private functions too, so a single function of either kind makes usesGOT() true
    // for the image.
    usesBuiltinState |= info.requirements.usesBuiltinState;
    if (program.traces_rays()) {
        rayPayload = metadata::rayPayloadOf(reply.linkerInfo()).record();
    }

    if (symbol.type & ImageSymbol::kPrivateExternal) {
        // If a private name occurs twice, the first definition stays, and the constructor is taken
        // from that one as well.
        const bool isNew = localSymbols.emplace(hashed, info).second;
        if (isNew && symbol.name == kGlobalConstructor) {
            globalConstructor = {info.value, info.requirements};
        }
    } else {
        info.bindings = globalBindingsOf(program);
        // The union over the exported functions decides which slots get a symbol in
        // defineBindingSymbols().
        bindings.merge(info.bindings);
        exportedSymbols.emplace(hashed, info);
    }
}

// Each slot in use becomes a symbol of its own: buffer slots 0 and 2 give
// "zqk.global_buffer_pointers.0" and "zqk.global_buffer_pointers.2". Their value stays 0, because
// only a link can supply it, and `bindings` tells the link which slot is meant.
void LinkInfo::defineBindingSymbols() {
    const auto define = [this](const char* prefix, uint32_t slot, const GlobalBindingTableLayout& own) {
        exportedSymbols.emplace(prefix + std::to_string(slot),
                                ExternalSymbolInfo{.sectionClass = SectionClass::Binding, .bindings = own});
    };
    for (const uint32_t slot : SetBits(bindings.global_binding_buffers)) {
        define("zqk.global_buffer_pointers.", slot, {.global_binding_buffers = bit(slot)});
    }
    for (const uint32_t slot : bindings.global_binding_textures) {
        define("zqk.global_texture.", slot, {.global_binding_textures = ArgumentMask::of(slot)});
    }
    for (const uint32_t slot : SetBits(bindings.global_binding_samplers)) {
        define("zqk.global_sampler.", slot, {.global_binding_samplers = bit(slot)});
    }
    for (const uint32_t slot : SetBits(bindings.global_binding_tgbuffers)) {
        define("zqk.local_buffer_pointers.", slot, {.global_binding_tgbuffers = bit(slot)});
    }
}

void LinkInfo::readRelocations(const ZQKDeserializedReply& reply) {
    // Only an estimate for reserving memory. How the relocations divide between the two lists
    // isn't known yet, and the records that fill GOT slots and those of the metadata come on top.
    const size_t expected =
        reply.section(ReplySection::Text).relocations.size() + reply.section(ReplySection::Data).relocations.size();
    externalRelocations.reserve(expected);
    internalRelocations.reserve(expected);

    RelocationReader reader(reply, *this);
    reader.readCode();
    reader.readData(ReplySection::Data, 0);
    // Assumed: the relocations of a program's constants count from the start of the metadata that holds them.
    reader.readData(ReplySection::Metadata, constantsOffset(reply.bytes(ReplySection::Metadata)));
    // Must follow the last read, because the final indices depend on which symbols are referenced
    // in any of the lists.
    reader.finish();
}

void LinkInfo::readFunctionMaxima(const ZQKDeserializedReply& reply) {
    // A call through a table doesn't name its callee, so the maximum over all candidates stands
    // for whichever function is called.
    for (const VisibleFunction* function : items(reply.linkerInfo().visible_functions())) {
        visibleFunctionMaxima.merge(requirementsOf(reply, functionMetadata(reply, text(function->name()))));
    }
    for (const VisibleFunction* function : items(orEmpty(reply.linkerRoot().builtin_state()).functions())) {
        builtinFunctionMaxima.merge(requirementsOf(reply, functionMetadata(reply, text(function->name()))));
        // A single such function is enough, even if its metadata is absent and adds nothing to the
        // maxima.
        usesBuiltinState = true;
    }
}

void LinkInfo::defineConstantSamplers(const LinkerInfo& linker, Device& device) {
    for (const ConstantSampler* entry : items(linker.constant_samplers())) {
        // The number of samplers made so far is this entry's position in the key lists, so both
        // keys must be read before the push below.
        const unsigned long long key = itemOrZero(linker.constant_sampler_keys(), constantSamplers.size());
        const unsigned long long keyHigh = itemOrZero(linker.constant_sampler_keys_high(), constantSamplers.size());
        constantSamplers.push_back(device.samplers.allocateBindlessConstantSampler(samplerDescriptorFrom(*entry)));

        // The value is a heap index and not an offset, so it is meaningful only for references
        // that take the symbol's value and not its address.
        const ExternalSymbolInfo heapIndex{constantSamplers.back()->index(), SectionClass::Data};
        // Both names give the same index, so code can use either. Keys are padded to 16
        // hexadecimal digits: 0x1f ends in "000000000000001f".
        exportedSymbols.emplace(sys::format("_zqv_const_ss.%016llx", key), heapIndex);
        exportedSymbols.emplace(sys::format("zqk.const_sampler_heap_index_%016llx_%016llx", key, keyHigh), heapIndex);
    }
}

void LinkInfo::findOwnSymbols() {
    ownSymbols.reserve(referencedNames.size());
    // The suffix is removed for the lookup, so a reference through a function table finds the
    // function itself. Each name adds exactly one element, found or not, which keeps `ownSymbols`
    // parallel to `referencedNames`.
    exportedSymbols.forEachName(referencedNames, symbolNameOf, [this](const std::string&, HashedName name) {
        const auto found = exportedSymbols.find(name);
        // A binding counts as not found, although the image exports it, because its value differs
        // from link to link.
        const bool isFixed = found != exportedSymbols.end() && found->second.sectionClass != SectionClass::Binding;
        ownSymbols.push_back(isFixed ? narrow<uint32_t>(found - exportedSymbols.begin()) : kNoSymbol);
    });
}

// The relocation must have a symbol, since `kNoSymbol` would index past the end of `ownSymbols`.
const ExternalSymbolInfo* LinkInfo::ownSymbol(const Relocation& relocation) const {
    const uint32_t position = ownSymbols[relocation.symbol];
    return position == kNoSymbol ? nullptr : &exportedSymbols.begin()[position].second;
}

std::string_view LinkInfo::nameToLink() const {
    const auto needsLink = [this](const Relocation& relocation) {
        const ExternalSymbolInfo* symbol = ownSymbol(relocation);
        // Being patched by relocate() isn't enough here. A call to an own function that spills 64
        // bytes still needs a link, so that the program can reserve them, and a GOT slot has to be
        // filled outside the image.
        return !symbol || symbol->requirements.takesMemory() ||
               ruleOf(relocation.kind).place == RelocationRule::Place::GotSlot;
    };
    const auto found = std::ranges::find_if(externalRelocations, needsLink);
    return found == externalRelocations.end() ? "" : symbolOf(*found);
}

std::string_view LinkInfo::symbolOf(const Relocation& relocation) const {
    // The label stands in where the relocation refers to no symbol.
    return relocation.symbol == kNoSymbol ? ruleOf(relocation.kind).label
                                          : std::string_view(referencedNames[relocation.symbol]);
}

uint64_t LinkInfo::addressForSymbol(std::string_view symbol, uint64_t base) const {
    const auto found = exportedSymbols.find(symbol);
    // `base` must be the address of the section that holds the symbol, as the value counts from
    // there: base 0x1000 and value 0x240 give 0x1240. The symbol's class isn't checked.
    return found == exportedSymbols.end() ? kNoAddress : base + found->second.value;
}

}  // namespace ZQV::DynamicLoader
