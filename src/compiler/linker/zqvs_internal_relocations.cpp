// Relocations that need only the addresses of the image's own sections.
#include "compiler/linker/zqvs_image_patch.h"
#include "hardware/isa/zqvs_move_instructions.h"

#include <nyxel/buffer.h>

namespace ZQV::DynamicLoader {
namespace {

using Source = RelocationRule::Source;
using Part = RelocationRule::Part;
using Place = RelocationRule::Place;

// A section without a case of its own, such as the text section, resolves to the address of the
// code.
GpuAddress addressOf(const ImageSections& sections, ReplySection section) {
    switch (section) {
        case ReplySection::Constants: return sections.constants.gpuAddress;
        case ReplySection::Strings: return sections.strings.gpuAddress;
        case ReplySection::Data: return sections.data.gpuAddress;
        case ReplySection::Common: return sections.common.gpuAddress;
        default: return sections.code.gpuAddress;
    }
}

// With immediate 0x10 and address 0x1FFFFFFF8, the low part wraps to 0x8 and High gives 2, as it
// includes the carry from the low half. HighWithoutCarry gives 0x11, because there the immediate
// is added to the upper half itself.
uint32_t relocated(uint32_t immediate, GpuAddress address, Part part) {
    switch (part) {
        case Part::High: return static_cast<uint32_t>((immediate + address) >> 32);
        case Part::HighWithoutCarry: return immediate + static_cast<uint32_t>(address >> 32);
        default: return immediate + static_cast<uint32_t>(address);
    }
}

/// Adds `codeAddress` to the data words that refer to code. For relocations in code, calls
/// `visit(relocation, instruction)` once for each instruction.
template <class Visit>
void walk(std::span<const LinkInfo::Relocation> relocations, const ImageSections& sections, GpuAddress codeAddress,
          Visit visit) {
    // Skips a relocation whose instruction is the one just visited. relocate() adds an address to
    // the immediate that it reads, so a second visit would add the address twice. This works only
    // if relocations of one instruction are adjacent in the list.
    const uint8_t* previous = nullptr;
    for (const LinkInfo::Relocation& relocation : relocations) {
        if (ruleOf(relocation.kind).place == Place::DataWord) {
            // The relocation may point into the middle of a word: offset 0x14 selects the word at
            // 0x10.
            uint8_t* word =
                sections.data.at(alignDown<uint32_t>(relocation.offset, sizeof(uint64_t)), sizeof(uint64_t));
            if (word) {
                // The word holds an offset from the start of the code. Unsigned wraparound lets a
                // negated `codeAddress` undo an earlier addition exactly.
                storeUnaligned(word, loadUnaligned<uint64_t>(word) + codeAddress);
            }
            continue;
        }
        uint8_t* instruction = sections.code.at(relocation.offset, ZQVUvraInstruction_LDIMM::kPatchableSize);
        if (instruction && instruction != std::exchange(previous, instruction)) {
            visit(relocation, instruction);
        }
    }
}

/// Calls `use(symbol, bytes)`. `bytes` is the constant or buffer address that the application gives the symbol.
template <class Use>
void withValue(const NYQRelocation& relocation, Use use) {
    if (const auto* constant = std::get_if<NYQConstantRelocation>(&relocation)) {
        return use(constant->symbolName, bytesOf(constant->data));
    }
    const auto& [symbol, buffer, offset] = std::get<NYQBufferRelocation>(relocation);
    // Without a buffer, the symbol gets the plain offset as its value.
    const uint64_t address = (buffer ? buffer->gpuAddress() : 0) + offset;
    // The array is a temporary, so `use` must not keep the span after it returns.
    use(symbol, std::bit_cast<std::array<uint8_t, sizeof address>>(address));
}

}  // namespace

void LinkInfo::applyInternalRelocations(const ImageSections& sections, ImageRole role, GOTOffsets& offsets) {
    // Slots are assigned once and then kept, because the code of each relocated copy contains
    // their offsets. The layout must be complete by now, so initialize() has to run first.
    if (!gotRange_) {
        gotRange_.emplace(offsets, role, gotLayout.size());
    }
    relocate(sections);
}

// Expects bytes that are not relocated yet, since section addresses are added to what the image
// holds; a second run on the same bytes would add them again. The GOT range must exist already, or
// gotSlotOffset() throws.
void LinkInfo::relocate(const ImageSections& sections) const {
    walk(internalRelocations, sections, sections.code.gpuAddress,
         [&](const Relocation& relocation, uint8_t* instruction) {
             const RelocationRule& rule = ruleOf(relocation.kind);
             // An 8-byte slot at offset 152 is encoded as 152 / 4 = 38, and a 2-byte slot at
             // offset 160 as 160 / 2 = 80.
             if (rule.source == Source::GotSlot) {
                 // The instruction takes the slot's offset in units of 4 bytes, or of 2 bytes for a slot of 2 bytes.
                 patchImmediate(instruction, gotSlotOffset(relocation.symbol) /
                                                 std::min<uint32_t>(rule.gotSlotBytes, sizeof(uint32_t)));
             } else {
                 // The immediate that is still in the instruction serves as the offset within the
                 // section.
                 patchImmediate(instruction,
                                relocated(readImmediate(instruction), addressOf(sections, rule.section), rule.part));
             }
         });
    // References to the image's own symbols are resolved now, so that most links needn't change the image.
    for (const Relocation& relocation : externalRelocations) {
        if (const ExternalSymbolInfo* symbol = ownSymbol(relocation)) {
            const RelocationRule& rule = ruleOf(relocation.kind);
            const GpuAddress address = sections.addressOf(symbol->sectionClass, symbol->value);
            // This overwrites the reference and adds nothing to it, so its old content doesn't
            // matter. For a GOT slot it does nothing; a link has to fill the slot.
            patchImage(sections, rule.place, relocation.offset, referenceTo(rule, symbol->value, address),
                       Patch::Write);
        }
    }
}

void LinkInfo::revertInternalRelocations(const ImageSections& sections) const {
    // The negated address turns the data words back into offsets from the start of the code.
    walk(internalRelocations, sections, -sections.code.gpuAddress,
         [](const Relocation& relocation, uint8_t* instruction) {
             // Section references get their saved immediate back, because the high part of a sum
             // has lost the low bits and can't be reversed by subtraction. GOT offsets can stay,
             // as all copies share the slots, and so can references to own symbols, which
             // relocate() overwrites.
             if (ruleOf(relocation.kind).source == Source::Section) {
                 patchImmediate(instruction, relocation.originalImmediate);
             }
         });
}

std::span<uint8_t> LinkInfo::placeOf(std::string_view symbol, size_t bytes, const ImageSections& sections) const {
    // A private symbol takes precedence over an exported one of the same name.
    const StringMap<ExternalSymbolInfo>& symbols = localSymbols.contains(symbol) ? localSymbols : exportedSymbols;
    const auto found = symbols.find(symbol);
    if (found == symbols.end()) {
        return {};
    }
    const ExternalSymbolInfo& info = found->second;
    const BufferView* section = info.sectionClass == ExternalSymbolInfo::SectionClass::Constants ? &sections.constants
                                : info.sectionClass == ExternalSymbolInfo::SectionClass::Common  ? &sections.common
                                                                                                 : nullptr;
    // Symbols in other sections, and values that would run past the end of their section, give a
    // null place and so an empty span.
    uint8_t* place = section ? section->at(info.value, bytes) : nullptr;
    return {place, place ? bytes : 0};
}

void LinkInfo::applySPIConstantRelocation(std::string_view symbol, std::span<const uint8_t> bytes,
                                          const ImageSections& sections) const {
    const std::span<uint8_t> place = placeOf(symbol, bytes.size(), sections);
    // `place` is either empty or exactly as long as `bytes`, so a value is written whole or not at
    // all.
    std::ranges::copy(bytes.first(place.size()), place.begin());
}

void LinkInfo::applySPIRelocations(std::span<const NYQRelocation> relocations, const ImageSections& sections) const {
    for (const NYQRelocation& relocation : relocations) {
        withValue(relocation, [&](std::string_view symbol, std::span<const uint8_t> bytes) {
            applySPIConstantRelocation(symbol, bytes, sections);
        });
    }
}

bool LinkInfo::isChangedBy(std::span<const NYQRelocation> relocations, const ImageSections& sections) const {
    bool changed = false;
    for (const NYQRelocation& relocation : relocations) {
        withValue(relocation, [&](std::string_view symbol, std::span<const uint8_t> bytes) {
            const std::span<uint8_t> place = placeOf(symbol, bytes.size(), sections);
            // A symbol without a place compares two empty ranges, which are equal, so it never
            // counts as a change.
            changed |= !std::ranges::equal(place, bytes.first(place.size()));
        });
    }
    return changed;
}

}  // namespace ZQV::DynamicLoader
