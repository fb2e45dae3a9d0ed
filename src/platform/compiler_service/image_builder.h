// Writes the object images that a compiler hands to the driver. It checks nothing, so tests can make bad images too.
#pragma once

#include "hardware/shader/zqvs_object_image.h"

#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace nyxel {

/// Pass symbol names without a leading underscore: the builder puts one before each name in the image.
class ImageBuilder {
public:
    using Bytes = std::vector<uint8_t>;
    using Section = ZQV::ReplySection;
    using RelocationType = ZQV::RelocationType;

    enum class Visibility { Local, Exported, PrivateExternal };

    ImageBuilder& setSection(Section kind, Bytes bytes);
    ImageBuilder& setCommonSize(uint64_t size);
    /// Adds a section of any name, without symbols or relocations.
    ImageBuilder& addSection(std::string_view segment, std::string_view name, Bytes bytes);

    ImageBuilder& addSymbol(std::string name, Section section, uint64_t offset, Visibility = Visibility::Exported);
    /// Appends a ProgramRoot buffer to the metadata section, as the symbol "<function>@md". If you also call
    /// setSection() for that section, do so first, as setSection() replaces the contents.
    ImageBuilder& addFunctionMetadata(const std::string& function, const Bytes& buffer);

    /// If the image doesn't define `symbol`, build() adds it as an undefined symbol.
    ImageBuilder& addRelocation(Section section, uint32_t offset, RelocationType type, std::string symbol,
                                bool relative = false);
    ImageBuilder& addRelocation(Section section, uint32_t offset, RelocationType type, Section target);
    /// Where the program's constants begin in the metadata section. Relocations may patch nothing else in that section.
    uint32_t constantsOffset();

    Bytes build() const;

    /// Builds an image that contains the given images, each with the name of its function.
    static Bytes buildArray(const std::vector<std::pair<std::string, Bytes>>& members);

private:
    struct Relocation {
        ZQV::ImageRelocation record;
        std::string symbol;
    };
    struct SectionContents {
        ZQV::SectionHeader header;
        Bytes bytes{};
        std::vector<Relocation> relocations{};
    };
    struct Symbol {
        std::string name;
        uint8_t ordinal;
        uint64_t offset;
        Visibility visibility;
    };
    class Writer;

    uint8_t ordinalOf(Section kind);
    SectionContents& contentsOf(Section kind) { return sections_[ordinalOf(kind) - 1u]; }
    bool isKind(uint8_t ordinal, Section kind) const { return ordinals_[ZQV::toUnderlying(kind)] == ordinal; }

    std::vector<SectionContents> sections_;
    std::array<uint8_t, ZQV::kReplySectionNames.size()> ordinals_{};
    std::vector<Symbol> symbols_;
};

}  // namespace nyxel
