#include "platform/compiler_service/image_builder.h"

#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_math.h"

namespace nyxel {

using namespace ZQV;

/// Writes an object image: section contents, relocations, symbols, names, and finally the load commands at the front.
class ImageBuilder::Writer {
public:
    Writer(size_t sectionCount, bool withRanges) : withRanges_(withRanges) {
        segment_.sectionCount = static_cast<uint32_t>(sectionCount);
        segment_.head.size += segment_.sectionCount * uint32_t{sizeof(SectionHeader)};
        header_.commandCount = withRanges ? 3 : 2;
        header_.commandBytes = segment_.head.size + table_.head.size + (withRanges ? ranges.head.size : 0);
        image_.resize(sizeof header_ + header_.commandBytes);
    }

    template <class Range>
    uint32_t append(const Range& items) {
        image_.resize(alignUp<size_t>(image_.size(), kImageSectionAlignment));
        const auto offset = static_cast<uint32_t>(image_.size());
        const auto* first = reinterpret_cast<const uint8_t*>(std::data(items));
        image_.insert(image_.end(), first, first + std::size(items) * sizeof(*std::data(items)));
        return offset;
    }

    void addSection(SectionHeader header, const Bytes& bytes) {
        header.fileOffset = append(bytes);
        header.size = std::max<uint64_t>(header.size, bytes.size());
        header.address = sections.empty() ? 0 : header.fileOffset - sections[0].fileOffset;
        sections.push_back(header);
    }

    void addSymbol(const std::string& name, ImageSymbol symbol) {
        symbol.nameOffset = static_cast<uint32_t>(strings_.size());
        strings_ += '_' + name + '\0';
        indices_.try_emplace(name, symbolCount());
        symbols_.push_back(symbol);
    }

    uint32_t symbolCount() const { return static_cast<uint32_t>(symbols_.size()); }

    uint32_t indexOfSymbol(const std::string& name) {
        if (!indices_.contains(name)) {
            addSymbol(name, {.type = ImageSymbol::kExternal});
        }
        return indices_.at(name);
    }

    Bytes finish() {
        table_.symbolsOffset = append(symbols_);
        table_.symbolCount = symbolCount();
        table_.stringsOffset = append(strings_);
        table_.stringBytes = static_cast<uint32_t>(strings_.size());

        uint8_t* cursor = image_.data();
        const auto put = [&](const auto& record) {
            storeUnaligned(std::exchange(cursor, cursor + sizeof record), record);
        };
        put(header_);
        put(segment_);
        for (const SectionHeader& section : sections) {
            put(section);
        }
        put(table_);
        if (withRanges_) {
            put(ranges);
        }
        return std::move(image_);
    }

    std::vector<SectionHeader> sections;
    SymbolRangesCommand ranges;

private:
    bool withRanges_;
    ImageHeader header_;
    SegmentCommand segment_;
    SymbolTableCommand table_;
    Bytes image_;
    std::vector<ImageSymbol> symbols_;
    std::string strings_ = std::string(1, '\0');
    std::unordered_map<std::string, uint32_t> indices_;
};

uint8_t ImageBuilder::ordinalOf(Section kind) {
    uint8_t& ordinal = ordinals_[toUnderlying(kind)];
    if (ordinal == 0) {
        const ReplySectionNames& names = kReplySectionNames[toUnderlying(kind)];
        addSection(names.segment, names.section, {});
        ordinal = static_cast<uint8_t>(sections_.size());
    }
    return ordinal;
}

ImageBuilder& ImageBuilder::setSection(Section kind, Bytes bytes) {
    contentsOf(kind).bytes = std::move(bytes);
    return *this;
}

ImageBuilder& ImageBuilder::setCommonSize(uint64_t size) {
    contentsOf(Section::Common).header.size = size;
    return *this;
}

ImageBuilder& ImageBuilder::addSection(std::string_view segment, std::string_view name, Bytes bytes) {
    sections_.push_back({{ImageName::of(name), ImageName::of(segment)}, std::move(bytes)});
    return *this;
}

ImageBuilder& ImageBuilder::addSymbol(std::string name, Section section, uint64_t offset, Visibility visibility) {
    symbols_.push_back({std::move(name), ordinalOf(section), offset, visibility});
    return *this;
}

ImageBuilder& ImageBuilder::addFunctionMetadata(const std::string& function, const Bytes& buffer) {
    Bytes& section = contentsOf(Section::Metadata).bytes;
    const size_t offset = alignUp<size_t>(section.size(), kImageSectionAlignment);
    section.resize(offset);
    section.insert(section.end(), buffer.begin(), buffer.end());
    return addSymbol(function + std::string(kFunctionMetadataSuffix), Section::Metadata, offset, Visibility::Local);
}

ImageBuilder& ImageBuilder::addRelocation(Section section, uint32_t offset, RelocationType type, std::string symbol,
                                          bool relative) {
    const uint32_t info =
        ImageRelocation::kExternal(true) | ImageRelocation::kRelative(relative) | ImageRelocation::kType(type);
    contentsOf(section).relocations.push_back({{static_cast<int32_t>(offset), info}, std::move(symbol)});
    return *this;
}

ImageBuilder& ImageBuilder::addRelocation(Section section, uint32_t offset, RelocationType type, Section target) {
    const uint32_t info = ImageRelocation::kTarget(ordinalOf(target)) | ImageRelocation::kType(type);
    contentsOf(section).relocations.push_back({{static_cast<int32_t>(offset), info}, {}});
    return *this;
}

uint32_t ImageBuilder::constantsOffset() {
    return metadata::constantsOffset(contentsOf(Section::Metadata).bytes);
}

ImageBuilder::Bytes ImageBuilder::build() const {
    Writer writer(sections_.size(), true);
    for (const SectionContents& section : sections_) {
        writer.addSection(section.header, section.bytes);
    }

    const auto addSymbols = [&](bool local) {
        for (const Symbol& symbol : symbols_) {
            if ((symbol.visibility == Visibility::Local) != local) {
                continue;
            }
            const SectionHeader& section = writer.sections[symbol.ordinal - 1u];
            const uint64_t start = isKind(symbol.ordinal, Section::Metadata) ? section.fileOffset : section.address;
            uint8_t type = local ? ImageSymbol::kInSection : ImageSymbol::kInSection | ImageSymbol::kExternal;
            if (symbol.visibility == Visibility::PrivateExternal) {
                type |= ImageSymbol::kPrivateExternal;
            }
            writer.addSymbol(symbol.name, {.type = type, .section = symbol.ordinal, .value = start + symbol.offset});
        }
    };
    addSymbols(true);
    writer.ranges.localCount = writer.ranges.firstExternal = writer.symbolCount();
    addSymbols(false);
    writer.ranges.externalCount = writer.symbolCount() - writer.ranges.firstExternal;

    for (size_t i = 0; i < sections_.size(); ++i) {
        std::vector<ImageRelocation> records;
        for (auto [record, symbol] : sections_[i].relocations) {
            if (record.isExternal()) {
                record.info |= ImageRelocation::kTarget(writer.indexOfSymbol(symbol));
            }
            records.push_back(record);
        }
        writer.sections[i].relocationsOffset = writer.append(records);
        writer.sections[i].relocationCount = static_cast<uint32_t>(records.size());
    }
    return writer.finish();
}

ImageBuilder::Bytes ImageBuilder::buildArray(const std::vector<std::pair<std::string, Bytes>>& members) {
    Writer writer(members.size(), false);
    for (const auto& [name, image] : members) {
        writer.addSection({ImageName::of("__reply"), ImageName::of("__GPU_REPLIES")}, image);
        writer.addSymbol(name, {.type = ImageSymbol::kAbsolute, .value = writer.sections.size()});
    }
    return writer.finish();
}

}  // namespace nyxel
