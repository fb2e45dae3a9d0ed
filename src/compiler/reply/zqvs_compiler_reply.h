// Parses a compiler's reply in place: a program's image, or an array of images. Replies can also come from archives and
// library files, so parsing checks every offset, count and index once, and readers trust them. The image must be
// aligned to 8 bytes and outlive everything that is parsed from it.
#pragma once

#include "hardware/shader/zqvs_object_image.h"
#include "support/zqvs_string_map.h"

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace ZQV {

namespace metadata {
struct ArchRoot;
struct LinkerInfo;
struct LinkerRoot;
struct LoadShaderRoot;
struct ProgramInfo;
struct ProgramRoot;
struct VertexArchRoot;
}  // namespace metadata

class ZQKDeserializedReply {
public:
    static constexpr std::string_view kDeferredAttributesKey = "zqk.deferred_attributes@md";

    /// A section of size 0 is absent.
    struct Section {
        std::span<const uint8_t> bytes{};  ///< Empty for the common section.
        uint64_t size = 0;
        uint8_t ordinal = 0;
        std::vector<ImageRelocation> relocations{};
    };

    struct Symbol {
        std::string_view name;
        uint64_t value;
        uint8_t type;
        uint8_t section;
        /// The section that contains the symbol. Only set if the image lists the section before its symbols.
        std::optional<ReplySection> definedIn{};
        /// The offset of a function's metadata in the image, or 0 if it has none.
        uint32_t metadataOffset = 0;

        bool isFunctionMetadata() const {
            return definedIn == ReplySection::Metadata && name.ends_with(kFunctionMetadataSuffix);
        }
    };

    /// Call this only once. If it returns false, the reply must not be used.
    bool deserialize(std::span<const uint8_t> image);

    std::span<const uint8_t> image() const { return image_; }
    const Section& section(ReplySection kind) const { return sections_[toUnderlying(kind)]; }
    std::span<const uint8_t> bytes(ReplySection kind) const { return section(kind).bytes; }
    /// The second metadata section: a ProgramRoot with other bindings for the same program. Empty if there is none.
    std::span<const uint8_t> extraMetadata() const { return extraMetadata_; }

    std::optional<ReplySection> kindOfSection(uint32_t ordinal) const {
        return ordinal < kOrdinals ? kindOfOrdinal_[ordinal] : std::nullopt;
    }
    /// What to subtract from a symbol's value to get its offset in the section.
    uint32_t sectionOffset(uint8_t ordinal) const { return sectionOffsets_[ordinal]; }

    std::span<const Symbol> symbols() const { return symbols_; }
    std::span<const Symbol> definedExternalSymbols() const { return symbols().subspan(firstExternal_, externalCount_); }
    /// The value of the section's first symbol with that name. A linear search.
    std::optional<uint32_t> symbolValue(ReplySection kind, std::string_view name) const;

    // FlatBuffers tables, declared in "hardware/zqvs_reply_metadata.h". Empty if the image lacks them.
    const metadata::ProgramRoot& programRoot() const;
    const metadata::ProgramInfo& programInfo() const;
    const metadata::LinkerRoot& linkerRoot() const;
    const metadata::LinkerInfo& linkerInfo() const;
    const metadata::LoadShaderRoot& loadShaderRoot() const;
    // Vertex programs have a VertexArchRoot, all others an ArchRoot.
    const metadata::ArchRoot& archRoot() const;
    const metadata::VertexArchRoot& vertexArchRoot() const;
    /// The metadata of the function that `key` names or, without a `key`, of the program itself. Null if there is none.
    const metadata::ProgramRoot* getBackendMetadataFBPtr(std::optional<std::string_view> key = std::nullopt) const;
    const metadata::ProgramRoot* metadataOf(const Symbol& function) const {
        return metadataAt(function.metadataOffset);
    }

private:
    static constexpr uint32_t kOrdinals = 256;

    bool isVertexProgram() const;
    bool readSegment(uint64_t commandOffset);
    bool fillSlot(ReplySection kind, const SectionHeader& header, uint8_t ordinal);
    bool readSymbols(uint64_t commandOffset);
    void indexFunctionMetadata();
    bool readSymbolRanges(uint64_t commandOffset);
    const metadata::ProgramRoot* metadataAt(uint32_t offset) const;

    std::span<const uint8_t> image_;
    std::array<Section, kReplySectionNames.size()> sections_;
    bool hasProgramMetadata_ = false;
    std::span<const uint8_t> extraMetadata_;
    std::array<std::optional<ReplySection>, kOrdinals> kindOfOrdinal_{};
    std::array<uint32_t, kOrdinals> sectionOffsets_{};
    uint32_t sectionCount_ = 0;

    std::vector<Symbol> symbols_;
    uint32_t firstExternal_ = 0;
    uint32_t externalCount_ = 0;
    /// The offset of each function's metadata, by the function's name.
    StringMap<uint32_t, std::string_view> functionMetadata_;

    friend class ReplyCheck;
};

/// The reply to a request for several functions. Members are images or further arrays.
class ZQKReplyArray {
public:
    bool deserialize(std::span<const uint8_t> image);

    std::span<const std::span<const uint8_t>> members() const { return members_; }
    std::optional<std::span<const uint8_t>> memberWithName(std::string_view name) const;
    bool getDeserializedReplyWithName(std::string_view name, ZQKDeserializedReply& reply) const;
    /// The names of the replies in this array, sorted, quoted and separated by commas.
    std::string getDebugStringAvailableNames() const;

private:
    std::vector<std::span<const uint8_t>> members_;
    std::map<std::string_view, uint32_t> indices_;
};

}  // namespace ZQV
