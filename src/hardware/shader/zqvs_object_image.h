// The 64-bit object image in which the compiler returns a program. Offsets are relative to the image's start.
#pragma once

#include "support/zqvs_bits.h"

#include <array>
#include <string_view>

namespace ZQV {

struct ImageHeader {
    static constexpr uint32_t kMagic = 0xFEEDFACF;

    uint32_t magic = kMagic;
    uint32_t unread4[3]{};
    uint32_t commandCount = 0;
    uint32_t commandBytes = 0;
    uint32_t unread24[2]{};
};
static_assert(sizeof(ImageHeader) == 32 && offsetof(ImageHeader, commandCount) == 16);

struct LoadCommand {
    enum class Kind : uint32_t { SymbolTable = 2, SymbolRanges = 11, Segment = 25 };

    Kind kind;
    uint32_t size;  ///< The distance to the next load command.
};

struct SymbolTableCommand {
    LoadCommand head{LoadCommand::Kind::SymbolTable, 24};
    uint32_t symbolsOffset = 0;
    uint32_t symbolCount = 0;
    uint32_t stringsOffset = 0;
    uint32_t stringBytes = 0;
};
static_assert(sizeof(SymbolTableCommand) == 24);

/// Symbols are sorted by group: local, defined external, undefined external.
struct SymbolRangesCommand {
    LoadCommand head{LoadCommand::Kind::SymbolRanges, 24};
    uint32_t firstLocal = 0;
    uint32_t localCount = 0;
    uint32_t firstExternal = 0;
    uint32_t externalCount = 0;
};
static_assert(sizeof(SymbolRangesCommand) == 24);

/// A segment or section name, padded with zeros. A name of 16 characters has no terminator.
struct ImageName {
    std::array<char, 16> characters{};

    static constexpr ImageName of(std::string_view text) {
        ImageName name;
        for (size_t i = 0; i < text.size() && i < name.characters.size(); ++i) {
            name.characters[i] = text[i];
        }
        return name;
    }
    constexpr std::string_view text() const {
        const std::string_view all(characters.data(), characters.size());
        return all.substr(0, all.find('\0'));
    }
};

/// A load command that is followed by the headers of the segment's sections.
struct SegmentCommand {
    LoadCommand head{LoadCommand::Kind::Segment, 72};
    ImageName name{};
    uint32_t unread24[10]{};
    uint32_t sectionCount = 0;
    uint32_t unread68 = 0;
};
static_assert(sizeof(SegmentCommand) == 72 && offsetof(SegmentCommand, sectionCount) == 64);

struct SectionHeader {
    ImageName name{};
    ImageName segment{};
    uint64_t address = 0;
    uint64_t size = 0;
    uint32_t fileOffset = 0;
    uint32_t unread52 = 0;
    uint32_t relocationsOffset = 0;
    uint32_t relocationCount = 0;
    uint32_t unread64[4]{};
};
static_assert(sizeof(SectionHeader) == 80 && offsetof(SectionHeader, fileOffset) == 48 &&
              offsetof(SectionHeader, relocationsOffset) == 56);

struct ImageSymbol {
    static constexpr uint8_t kExternal = 0x01;
    static constexpr uint8_t kAbsolute = 0x02;
    static constexpr uint8_t kInSection = 0x0E;
    static constexpr uint8_t kPrivateExternal = 0x10;

    uint32_t nameOffset = 0;  ///< An offset in the string table. Names begin with an underscore, which readers remove.
    uint8_t type = 0;
    uint8_t section = 0;  ///< The section's ordinal. The first section is 1.
    uint16_t unread6 = 0;
    uint64_t value = 0;
};
static_assert(sizeof(ImageSymbol) == 16);

/// The symbol of a function's metadata is the function's name with this suffix. The symbol's value is the metadata's
/// offset in the image.
inline constexpr std::string_view kFunctionMetadataSuffix = "@md";

/// How a relocation patches its place. Unlisted values are treated as `Address`.
enum class RelocationType : uint8_t {
    Address = 0,  ///< In data, a whole address. In code, its low half or, with kRelative, the target of a call.
    Call = 2,
    AddressLow = 3,
    AddressHigh = 4,
    Value = 5,
    GotAddress = 6,     ///< Where the global offset table (GOT) has the symbol's address, in 4-byte units.
    GotValue = 7,       ///< Where the global offset table has the symbol's 16-bit value, in 2-byte units.
    GotAddressLow = 8,  ///< Where the global offset table has the low half of the symbol's address, in 4-byte units.
    OtherValue = 12,    ///< Treated as `Value`.
};

struct ImageRelocation {
    /// If `kExternal` is set, the index of a symbol, and otherwise the ordinal of a section.
    static constexpr BitField<0, 24> kTarget{};
    static constexpr BitField<24> kRelative{};
    static constexpr BitField<27> kExternal{};
    static constexpr BitField<28, 4> kType{};

    int32_t offset = 0;  ///< Where to patch, as an offset in the section whose header lists this relocation.
    uint32_t info = 0;

    uint32_t target() const { return kTarget.get(info); }
    bool isRelative() const { return kRelative.get<bool>(info); }
    bool isExternal() const { return kExternal.get<bool>(info); }
    RelocationType type() const { return kType.get<RelocationType>(info); }
};
static_assert(sizeof(ImageRelocation) == 8);

enum class ReplySection : uint8_t {
    Text,
    Constants,
    Strings,
    Data,
    Common,  ///< Has a size, but no bytes in the image.
    Metadata,
    LoadShaderMetadata,
    Counters,
    Telemetry,
    VertexDmaList,
    Remarks,
    LinkerMetadata,
    ArchMetadata,
    CompileTime,
};

/// The names by which to recognise one kind of section in an object image. Such a section has the name `section`, in a
/// segment with the name `segment`. Or it has any name, in a segment with the name `kind`.
struct ReplySectionNames {
    std::string_view kind;
    std::string_view segment;
    std::string_view section;
};

inline constexpr std::array<ReplySectionNames, 14> kReplySectionNames{{
    {"__TEXT", "__TEXT", "__text"},
    {"__TEXT_CONST", "__TEXT", "__const"},
    {"__TEXT_CSTRING", "__TEXT", "__cstring"},
    {"__DATA", "__DATA", "__data"},
    {"__DATA_COMMON", "__DATA", "__common"},
    {"__GPU_METADATA", "__GPU_METADATA", "__program"},
    {"__GPU_METADATA_2", "__GPU_METADATA_2", "__program"},
    {"__GPU_STATS__counters", "__GPU_STATS", "__counters"},
    {"__GPU_STATS__telemetry", "__GPU_STATS", "__telemetry"},
    {"__GPU_VIDMALIST", "__GPU_VIDMALIST", "__program"},
    {"__GPU_REMARKS_MD", "__GPU_REMARKS_MD", "__program"},
    {"__GPU_LD_MD", "__GPU_LD_MD", "__program"},
    {"__GPU_ARCH_LD_MD", "__GPU_ARCH_LD_MD", "__program"},
    {"__GPU_STATS_MD", "__GPU_STATS_MD", "__program"},
}};

/// The alignment of an object image's metadata buffers, and of the object images in a ZQKReplyArray.
inline constexpr uint32_t kImageSectionAlignment = 8;

}  // namespace ZQV
