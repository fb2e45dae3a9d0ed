/*
 * Parses compiled images and gives typed access to their sections, symbols and metadata. One walk
 * over the load commands serves both a single reply and an array, whose sections are themselves
 * images that symbols name. A reply handles commands in the order of the image, fills its section
 * slots and symbol table from them, and only then checks the whole. Sections, names and metadata
 * are views into the image and not copies, so its bytes must outlive the objects here.
 */
#include "compiler/reply/zqvs_compiler_reply.h"

#include "compiler/reply/zqvs_reply_check.h"
#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

using Bytes = std::span<const uint8_t>;
using Symbol = ZQKDeserializedReply::Symbol;

constexpr uint32_t kMaxSectionsPerSegment = 15;
constexpr std::string_view kDebugSegment = "__DWARF";
constexpr std::string_view kHelpersSection = "__helpers";

// `recordAt`, `recordsAt` and `bytesOfSection` all read through this check, so an offset or size
// that doesn't fit gives no value and the parse fails.
std::optional<Bytes> rangeOf(Bytes image, uint64_t offset, uint64_t size) {
    if (!rangeFits(offset, size, image.size())) {
        return std::nullopt;
    }
    return image.subspan(offset, size);
}

template <class Record>
std::optional<Record> recordAt(Bytes image, uint64_t offset) {
    const auto bytes = rangeOf(image, offset, sizeof(Record));
    return bytes ? std::optional(loadUnaligned<Record>(bytes->data())) : std::nullopt;
}

template <class Record>
std::optional<std::vector<Record>> recordsAt(Bytes image, uint64_t offset, uint32_t count) {
    // An empty table is valid whatever its offset is, so the offset isn't checked.
    if (count == 0) {
        return std::vector<Record>();
    }
    // The range is checked before the vector is allocated, so a huge count in a small image fails
    // without taking memory.
    const auto bytes = rangeOf(image, offset, uint64_t{count} * sizeof(Record));
    if (!bytes) {
        return std::nullopt;
    }
    std::vector<Record> records(count);
    std::memcpy(static_cast<void*>(records.data()), bytes->data(), bytes->size());
    return records;
}

// An empty section gives empty bytes, which differs from no value: that means a section outside
// the image.
std::optional<Bytes> bytesOfSection(Bytes image, const SectionHeader& header) {
    return header.size == 0 ? Bytes() : rangeOf(image, header.fileOffset, header.size);
}

/// Calls `visit(kind, offset)` for each load command until it returns false.
template <class Visit>
bool forEachCommand(Bytes image, Visit visit) {
    const auto header = recordAt<ImageHeader>(image, 0);
    // FlatBuffers can't address larger images.
    if (!header || header->magic != ImageHeader::kMagic || image.size() >= FLATBUFFERS_MAX_BUFFER_SIZE) {
        return false;
    }
    uint64_t offset = sizeof(ImageHeader);
    for (uint32_t i = 0; i < header->commandCount; ++i) {
        const auto command = recordAt<LoadCommand>(image, offset);
        // A command's size includes its `LoadCommand` header. Requiring at least that much means
        // that each step moves forward, and that the next command can't overlap this one's header.
        if (!command || command->size < sizeof(LoadCommand) || !rangeOf(image, offset, command->size)) {
            return false;
        }
        // A visitor that returns false makes the whole walk fail, so it can't use this to stop
        // early with success. It must return true for commands that it ignores.
        if (!visit(command->kind, offset)) {
            return false;
        }
        offset += command->size;
    }
    return true;
}

std::optional<std::vector<SectionHeader>> sectionsOfSegment(Bytes image, uint64_t commandOffset) {
    const auto segment = recordAt<SegmentCommand>(image, commandOffset);
    if (!segment) {
        return std::nullopt;
    }
    // The section headers directly follow the segment command.
    return recordsAt<SectionHeader>(image, commandOffset + sizeof(SegmentCommand), segment->sectionCount);
}

std::optional<std::vector<Symbol>> symbolsOfTable(Bytes image, uint64_t commandOffset) {
    const auto table = recordAt<SymbolTableCommand>(image, commandOffset);
    const auto records = table ? recordsAt<ImageSymbol>(image, table->symbolsOffset, table->symbolCount) : std::nullopt;
    if (!records) {
        return std::nullopt;
    }

    // Views the whole image as text, so the search for a name's end stops at the end of the image.
    // A name without a terminator, or one that starts beyond the image, fails the parse.
    const std::string_view text(reinterpret_cast<const char*>(image.data()), image.size());
    std::vector<Symbol> symbols;
    symbols.reserve(records->size());
    for (const ImageSymbol& record : *records) {
        const uint64_t start = uint64_t{table->stringsOffset} + record.nameOffset;
        const size_t end = text.find('\0', start);
        if (end == text.npos) {
            return std::nullopt;
        }
        // Drops the first character, so "_main" becomes "main". An empty name needs its own case,
        // as `end - start - 1` would wrap around and take the rest of the image.
        const std::string_view name = end == start ? "" : text.substr(start + 1, end - start - 1);
        symbols.push_back({name, record.value, record.type, record.section});
    }
    return symbols;
}

// A match of both segment and section wins over a match of the segment alone. The loop therefore
// returns at once for the first sort, but only remembers the second until all rows are searched. A
// row's position is the value of its `ReplySection`.
std::optional<ReplySection> kindOf(const SectionHeader& header) {
    std::optional<ReplySection> bySegment;
    for (size_t i = 0; i < kReplySectionNames.size(); ++i) {
        const ReplySectionNames& names = kReplySectionNames[i];
        if (names.segment == header.segment.text() && names.section == header.name.text()) {
            return ReplySection(i);
        }
        if (names.kind == header.segment.text()) {
            bySegment = ReplySection(i);
        }
    }
    return bySegment;
}

std::optional<std::string_view> functionOfKey(std::string_view key) {
    if (!key.ends_with(kFunctionMetadataSuffix)) {
        return std::nullopt;
    }
    return key.substr(0, key.size() - kFunctionMetadataSuffix.size());
}

void dumpImage(Bytes image) {
    constexpr size_t kBytesPerLine = 32;
    std::string text;
    for (size_t i = 0; i < image.size(); ++i) {
        constexpr char kDigits[] = "0123456789abcdef";
        // Each byte becomes two digits and a space: 0x3f splits into 3 and 15, which gives "3f ".
        text += {kDigits[image[i] >> 4], kDigits[image[i] & 15], ' '};
        if ((i + 1) % kBytesPerLine == 0) {
            text += '\n';
        }
    }
    printNotice("%s", text.c_str());
}

}  // namespace

// Unknown commands are skipped. The required sections and symbols are tested after the walk, when
// everything has been read, and `ReplyCheck` runs last, on a reply that passed those tests. On
// failure, the members keep whatever was read up to then.
bool ZQKDeserializedReply::deserialize(Bytes image) {
    image_ = image;
    const bool parsed = forEachCommand(image, [this](LoadCommand::Kind kind, uint64_t offset) {
        switch (kind) {
            case LoadCommand::Kind::Segment: return readSegment(offset);
            case LoadCommand::Kind::SymbolTable: return readSymbols(offset);
            case LoadCommand::Kind::SymbolRanges: return readSymbolRanges(offset);
            default: return true;
        }
    });
    return parsed && section(ReplySection::Text).size != 0 && section(ReplySection::Metadata).size != 0 &&
           std::ranges::count(symbols_, ReplySection::Text, &Symbol::definedIn) != 0 && ReplyCheck(*this).passes();
}

bool ZQKDeserializedReply::readSegment(uint64_t commandOffset) {
    const auto headers = sectionsOfSegment(image_, commandOffset);
    if (!headers) {
        return false;
    }
    sectionCount_ = narrow<uint32_t>(headers->size() % kOrdinals);

    // Ordinals start at 1, so ordinal 1 is the first header. Sections of unknown kind and program
    // metadata after the first don't count towards the limit.
    for (uint32_t ordinal = 1, registered = 0; ordinal <= sectionCount_ && registered < kMaxSectionsPerSegment;
         ++ordinal) {
        const SectionHeader& header = (*headers)[ordinal - 1];
        const std::optional<ReplySection> kind = kindOf(header);
        // Common data uses its address. Other sections use their distance from the segment's first
        // section in the file: with the first at 0x400, one at 0x520 gets 0x120. Sections of
        // unknown kind get an offset too.
        sectionOffsets_[ordinal] = kind == ReplySection::Common ? static_cast<uint32_t>(header.address)
                                                                : header.fileOffset - headers->front().fileOffset;
        if (!kind) {
            // An unknown section doesn't fail the parse. Unless it is debug information, the whole
            // image is printed to help identify it.
            if (header.segment.text() != kDebugSegment) {
                dumpImage(image_);
            }
            continue;
        }

        const bool isMetadata = kind == ReplySection::Metadata;
        const bool isHelpers = isMetadata && header.name.text() == kHelpersSection;
        // The first program metadata section goes on to the slot below, and a later one becomes
        // the extra metadata instead. Helpers are tested first, so that they don't set the flag.
        if (isMetadata && !isHelpers && std::exchange(hasProgramMetadata_, true)) {
            const auto bytes = bytesOfSection(image_, header);
            if (!bytes) {
                return false;
            }
            extraMetadata_ = *bytes;
            continue;
        }
        // Helpers fill the metadata slot only while it is empty. If program metadata follows, it
        // replaces them, so the result doesn't depend on which comes first.
        const bool takesSlot = !isHelpers || section(ReplySection::Metadata).size == 0;
        if (takesSlot && !fillSlot(*kind, header, narrow<uint8_t>(ordinal))) {
            return false;
        }
        // Recorded even for helpers that got no slot. An ordinal that already has a kind keeps it,
        // which matters because each segment command starts again at ordinal 1.
        if (!kindOfOrdinal_[ordinal]) {
            kindOfOrdinal_[ordinal] = kind;
        }
        ++registered;
    }
    return true;
}

bool ZQKDeserializedReply::fillSlot(ReplySection kind, const SectionHeader& header, uint8_t ordinal) {
    // Common data has no bytes in the image, so its slot has empty bytes but keeps the size from
    // the header. Code that needs the size must not take it from the bytes.
    const auto bytes = kind == ReplySection::Common ? Bytes() : bytesOfSection(image_, header);
    auto relocations = recordsAt<ImageRelocation>(image_, header.relocationsOffset, header.relocationCount);
    // The driver stores offsets within a section in 32 bits.
    if (!bytes || !relocations || header.size > UINT32_MAX) {
        return false;
    }
    sections_[toUnderlying(kind)] = {*bytes, header.size, ordinal, std::move(*relocations)};
    return true;
}

bool ZQKDeserializedReply::readSymbols(uint64_t commandOffset) {
    auto symbols = symbolsOfTable(image_, commandOffset);
    if (!symbols) {
        return false;
    }
    symbols_ = std::move(*symbols);
    for (Symbol& symbol : symbols_) {
        if ((symbol.type & ImageSymbol::kInSection) == ImageSymbol::kInSection) {
            symbol.definedIn = kindOfSection(symbol.section);
        }
        // Values that serve as section or metadata offsets must fit in 32 bits, which the
        // narrowing in `indexFunctionMetadata` and `symbolValue` relies on. Other symbols may have
        // larger values.
        if ((symbol.definedIn || symbol.isFunctionMetadata()) && symbol.value > UINT32_MAX) {
            return false;
        }
    }
    indexFunctionMetadata();
    return true;
}

// Works in two passes, because a function's metadata symbol may come after the function's own
// symbol. The first maps function names to metadata offsets, and the second stores the offset in
// each symbol of the text section. An offset of 0 means no metadata, which is unambiguous as the
// image header is at 0.
void ZQKDeserializedReply::indexFunctionMetadata() {
    functionMetadata_ = {};
    functionMetadata_.reserve(symbols_.size() / 2);
    functionMetadata_.forEachName(
        symbols_,
        [](const Symbol& symbol) { return symbol.isFunctionMetadata() ? functionOfKey(symbol.name) : std::nullopt; },
        [this](const Symbol& symbol, HashedName function) {
            functionMetadata_.emplace(function, narrow<uint32_t>(symbol.value));
        });
    functionMetadata_.forEachName(
        symbols_,
        [this](const Symbol& symbol) {
            return kindOfSection(symbol.section) == ReplySection::Text ? std::optional(symbol.name) : std::nullopt;
        },
        [this](Symbol& symbol, HashedName name) {
            const auto found = functionMetadata_.find(name);
            symbol.metadataOffset = found == functionMetadata_.end() ? 0 : found->second;
        });
}

bool ZQKDeserializedReply::readSymbolRanges(uint64_t commandOffset) {
    const auto ranges = recordAt<SymbolRangesCommand>(image_, commandOffset);
    if (!ranges) {
        return false;
    }
    firstExternal_ = ranges->firstExternal;
    externalCount_ = ranges->externalCount;
    return true;
}

std::optional<uint32_t> ZQKDeserializedReply::symbolValue(ReplySection kind, std::string_view name) const {
    const auto found = std::ranges::find_if(
        symbols_, [&](const Symbol& symbol) { return symbol.definedIn == kind && symbol.name == name; });
    return found == symbols_.end() ? std::nullopt : std::optional(narrow<uint32_t>(found->value));
}

const metadata::ProgramRoot& ZQKDeserializedReply::programRoot() const {
    return metadata::rootOf<metadata::ProgramRoot>(bytes(ReplySection::Metadata));
}

const metadata::ProgramInfo& ZQKDeserializedReply::programInfo() const {
    return metadata::orEmpty(programRoot().program());
}

const metadata::LinkerRoot& ZQKDeserializedReply::linkerRoot() const {
    return metadata::rootOf<metadata::LinkerRoot>(bytes(ReplySection::LinkerMetadata));
}

const metadata::LinkerInfo& ZQKDeserializedReply::linkerInfo() const {
    return metadata::orEmpty(linkerRoot().linker());
}

const metadata::LoadShaderRoot& ZQKDeserializedReply::loadShaderRoot() const {
    return metadata::rootOf<metadata::LoadShaderRoot>(bytes(ReplySection::LoadShaderMetadata));
}

bool ZQKDeserializedReply::isVertexProgram() const {
    return linkerRoot().vertex() != nullptr;
}

// The same section has one of two layouts, depending on whether the linker metadata has a vertex
// table. The accessor for the other layout gets empty bytes, so the section is never read with the
// wrong one.
const metadata::ArchRoot& ZQKDeserializedReply::archRoot() const {
    return metadata::rootOf<metadata::ArchRoot>(isVertexProgram() ? Bytes() : bytes(ReplySection::ArchMetadata));
}

const metadata::VertexArchRoot& ZQKDeserializedReply::vertexArchRoot() const {
    return metadata::rootOf<metadata::VertexArchRoot>(isVertexProgram() ? bytes(ReplySection::ArchMetadata) : Bytes());
}

// Without a key, this is the program's own metadata. A key must end with the function metadata
// suffix, and a key without it gives null, just like an unknown function.
const metadata::ProgramRoot* ZQKDeserializedReply::getBackendMetadataFBPtr(std::optional<std::string_view> key) const {
    if (!key) {
        return bytes(ReplySection::Metadata).empty() ? nullptr : &programRoot();
    }
    const std::optional<std::string_view> function = functionOfKey(*key);
    const auto found = function ? functionMetadata_.find(*function) : functionMetadata_.end();
    return found == functionMetadata_.end() ? nullptr : metadataAt(found->second);
}

const metadata::ProgramRoot* ZQKDeserializedReply::metadataAt(uint32_t offset) const {
    // The offset counts from the start of the image, not of a section, and must lie within the
    // image.
    return offset == 0 ? nullptr : &metadata::rootOf<metadata::ProgramRoot>(image_.subspan(offset));
}

bool ZQKReplyArray::deserialize(Bytes image) {
    std::vector<Symbol> symbols;
    const auto addMember = [&](const SectionHeader& header) {
        const auto member = bytesOfSection(image, header);
        if (member) {
            members_.push_back(*member);
        }
        // A misaligned member fails the whole array, although it has already been added to the
        // list.
        return member && isAligned(header.fileOffset, kImageSectionAlignment);
    };
    const auto readCommand = [&](LoadCommand::Kind kind, uint64_t offset) {
        if (kind == LoadCommand::Kind::Segment) {
            const auto headers = sectionsOfSegment(image, offset);
            return headers && std::ranges::all_of(*headers, addMember);
        }
        // Unlike a single reply, an array accepts only segment and symbol table commands. Any
        // other kind leaves `table` empty and fails the parse.
        auto table = kind == LoadCommand::Kind::SymbolTable ? symbolsOfTable(image, offset) : std::nullopt;
        if (table) {
            symbols = std::move(*table);
        }
        return table.has_value();
    };
    const auto addName = [this](const Symbol& symbol) {
        // Symbol values count members from 1, so value 1 is member 0. A value of 0 wraps around to
        // the largest index and fails the bounds test. A repeated name fails too, as `try_emplace`
        // then inserts nothing.
        const uint64_t index = symbol.value - 1;
        return symbol.type == ImageSymbol::kAbsolute && symbol.section == 0 && index < members_.size() &&
               indices_.try_emplace(symbol.name, narrow<uint32_t>(index)).second;
    };
    // Names are resolved after the walk, so the symbol table may come before the members in the
    // image.
    return forEachCommand(image, readCommand) && std::ranges::all_of(symbols, addName) && !members_.empty();
}

std::optional<Bytes> ZQKReplyArray::memberWithName(std::string_view name) const {
    const auto found = indices_.find(name);
    return found == indices_.end() ? std::nullopt : std::optional(members_[found->second]);
}

// Members are parsed only here, on request, so a malformed member doesn't show when the array
// itself is read.
bool ZQKReplyArray::getDeserializedReplyWithName(std::string_view name, ZQKDeserializedReply& reply) const {
    const auto member = memberWithName(name);
    return member && reply.deserialize(*member);
}

std::string ZQKReplyArray::getDebugStringAvailableNames() const {
    std::string names;
    for (const auto& [name, index] : indices_) {
        names.append(names.empty() ? "\"" : ", \"").append(name).append("\"");
    }
    return names;
}

}  // namespace ZQV
