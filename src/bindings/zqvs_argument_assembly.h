// Copies what is bound for a draw or dispatch into the argument block from which its program reads its arguments.
#pragma once

#include "support/zqvs_bits.h"
#include "support/zqvs_static_vector.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace ZQV {

/// Where a program argument comes from: the driver's table, a part of the application's argument table, or neither.
enum class SectionType : uint32_t {
    Driver,
    Buffers,
    Textures,
    Samplers,
    AttributeStrides,
    Reserved5,
    BufferSizes,
    Zero,
};
constexpr size_t kSectionCount = 8;

/// A size in bytes for each SectionType.
using SectionSizes = std::array<uint32_t, kSectionCount>;

/// Where each SectionType lies in a FixedArgumentTable, in bytes.
struct FixedLayoutSections {
    static constexpr std::array<uint32_t, kSectionCount> kOffsets = {0, 0, 496, 16880, 17392, 248, 17640, 0};
    static constexpr SectionSizes kSizes = {0, 248, 16384, 512, 248, 248, 248, 0};
    static constexpr uint32_t kTableBytes = 17888;
};

/// The place of a 32-bit or 64-bit word in the argument tables: a SectionType, and an index in words of that size.
struct DriverArgumentOffset {
    static constexpr BitField<0, 29> kOffset{};
    static constexpr BitField<29, 3> kSection{};
    /// An offset for values that no argument table holds.
    static constexpr uint32_t kNone = kOffset.max;

    static constexpr uint32_t make(SectionType section, uint32_t offset) { return kSection(section) | kOffset(offset); }
    static constexpr uint32_t advance(uint32_t entry, uint32_t words) {
        const uint32_t offset = kOffset.get(entry);
        return offset != kNone ? kOffset.with(entry, offset + words) : entry;
    }
    static constexpr bool liesInside(uint32_t entry, size_t wordBytes, const SectionSizes& sizes) {
        return (uint64_t{kOffset.get(entry)} + 1) * wordBytes <= sizes[kSection.get(entry)];
    }
};

/// The tables that hold the arguments of a draw or dispatch, until they are copied to its argument block.
class ArgumentSections {
public:
    /// If `userTable` is null, programs read zeros for all that the application can bind.
    static ArgumentSections fixedLayout(void* driverTable, const void* userTable) {
        ArgumentSections sections(driverTable, nullptr);
        if (!userTable) {
            return sections;
        }
#pragma GCC unroll 8
        for (size_t section = 1; section < kSectionCount - 1; ++section) {
            sections.bases_[section] = static_cast<const uint8_t*>(userTable) + FixedLayoutSections::kOffsets[section];
        }
        return sections;
    }

    /// `sizes` must outlive the result. If `sizes` is null, the tables must have all slots that programs can name.
    static ArgumentSections configurableLayout(void* driverTable, const void* buffers, const void* textures,
                                               const void* samplers, const void* attributeStrides,
                                               const SectionSizes* sizes = nullptr) {
        ArgumentSections sections(driverTable, nullptr);
        sections.sizes_ = sizes;
        size_t section = 1;
        for (const void* base : {buffers, textures, samplers, attributeStrides}) {
            sections.bases_[section++] = base ? static_cast<const uint8_t*>(base) : kZeros;
        }
        return sections;
    }

    static ArgumentSections twoTables(void* driverTable, void* programTable) {
        return ArgumentSections(driverTable, programTable);
    }
    static ArgumentSections driverOnly(void* table) { return ArgumentSections(table, table); }

    const uint8_t* base(SectionType section) const { return bases_[toUnderlying(section)]; }
    /// Null if the argument tables have every slot that programs can name.
    const SectionSizes* sizes() const { return sizes_; }

    template <class Word>
    Word load(uint32_t entry) const {
        using Entry = DriverArgumentOffset;
        return loadUnaligned<Word>(bases_[Entry::kSection.get(entry)] + Entry::kOffset.get(entry) * sizeof(Word));
    }

    void storeAddress(uint32_t entry, GpuAddress address) const {
        using Entry = DriverArgumentOffset;
        uint8_t* table = Entry::kSection.get<SectionType>(entry) == SectionType::Driver ? driverTable_ : programTable_;
        if (table) {
            storeUnaligned(table + Entry::kOffset.get(entry) * sizeof address, address);
        }
    }

private:
    /// The arguments that programs get if there is no argument table, or if it has no slots of their kind.
    static const uint8_t kZeros[FixedLayoutSections::kSizes[toUnderlying(SectionType::Textures)]];

    ArgumentSections(void* driverTable, void* programTable)
        : driverTable_(static_cast<uint8_t*>(driverTable)), programTable_(static_cast<uint8_t*>(programTable)) {
        bases_.fill(programTable_ ? programTable_ : kZeros);
        bases_.front() = driverTable_ ? driverTable_ : kZeros;
        bases_.back() = kZeros;
    }

    std::array<const uint8_t*, kSectionCount> bases_;
    const SectionSizes* sizes_ = nullptr;
    uint8_t* driverTable_;
    uint8_t* programTable_;
};

/// Copies words of the argument tables, given as DriverArgumentOffsets, to consecutive memory. Missing words become 0.
template <class Word>
class SegmentedArgumentGatherer {
public:
    static constexpr uint32_t kZeroEntry = DriverArgumentOffset::make(SectionType::Zero, 0);

    SegmentedArgumentGatherer() = default;
    SegmentedArgumentGatherer(std::vector<uint32_t> entries, const SectionSizes& sizes) : entries_(std::move(entries)) {
        for (uint32_t& entry : entries_) {
            if (!Entry::liesInside(entry, sizeof(Word), sizes)) {
                entry = kZeroEntry;
            }
            uint32_t& reach = reach_[Entry::kSection.get(entry)];
            reach = std::max<uint32_t>(reach, (Entry::kOffset.get(entry) + 1) * sizeof(Word));
        }
    }

    std::span<const uint32_t> entries() const { return entries_; }
    uint32_t byteSize() const { return narrow<uint32_t>(entries_.size() * sizeof(Word)); }
    /// The end of the last word that is copied from `section`, in bytes from the start of the section.
    uint32_t reach(SectionType section) const { return reach_[toUnderlying(section)]; }

    void gatherArguments(uint8_t* out, const ArgumentSections& sections) const {
        if (entries_.empty()) {
            return;
        }
        if (const SectionSizes* sizes = sections.sizes(); sizes && exceeds(*sizes)) [[unlikely]] {
            gatherWithin(*sizes, out, sections);
            return;
        }
        for (const uint32_t entry : entries_) {
            storeUnaligned(out, sections.load<Word>(entry));
            out += sizeof(Word);
        }
    }

private:
    using Entry = DriverArgumentOffset;
    static constexpr size_t kLastSizedSection = toUnderlying(SectionType::AttributeStrides);

    /// Whether any word to copy lies beyond the end of the application's argument tables, which have these `sizes`.
    bool exceeds(const SectionSizes& sizes) const {
        bool any = false;
#pragma GCC unroll 4
        for (size_t section = toUnderlying(SectionType::Buffers); section <= kLastSizedSection; ++section) {
            any |= reach_[section] > sizes[section];
        }
        return any;
    }
    [[gnu::noinline]] void gatherWithin(const SectionSizes& sizes, uint8_t* out,
                                        const ArgumentSections& sections) const {
        for (const uint32_t entry : entries_) {
            storeUnaligned(out, Entry::liesInside(entry, sizeof(Word), sizes) ? sections.load<Word>(entry) : Word{});
            out += sizeof(Word);
        }
    }

    std::vector<uint32_t> entries_;
    SectionSizes reach_{};
};

/// What a program's argument block holds. Offsets and sizes are in bytes.
struct ArgumentLayout {
    static constexpr uint32_t kAlignment = 32;
    static constexpr uint32_t kConstantSamplerStride = 32;

    /// Bits that the compiler wants set in a buffer address's upper half, for reasons of its own. `word` is the index
    /// of that half among the argument block's 32-bit words.
    struct SlotBits {
        uint32_t word;
        uint32_t bits;
    };
    /// A pointer to byte `offset` of the argument block, to be stored at the DriverArgumentOffset `entry`.
    struct SelfAddress {
        uint32_t entry;
        uint32_t offset;
    };

    /// The size of the argument block, or 0 if the program needs none.
    uint32_t size = 0;
    StaticVector<SelfAddress, 5> selfAddresses;

    /// First copies the textures, samplers and buffers that have fixed slots, and then the descriptors that the program
    /// indexes at run time.
    SegmentedArgumentGatherer<uint64_t> argument_gatherer;
    std::vector<SlotBits> binding_slot_map;

    /// The samplers that the shader declares, one every kConstantSamplerStride bytes. Only the first 8 bytes of each
    /// are copied to the argument block.
    std::span<const uint8_t> constantSamplers;

    uint32_t driverConstantsOffset = 0;
    SegmentedArgumentGatherer<uint32_t> buffer_gatherer;

    uint32_t globalBindingsOffset = 0;
    SegmentedArgumentGatherer<uint32_t> globalBindings;

    /// The highest texture slot that the program reads, plus one.
    uint32_t textureCount() const;

    /// Fills the `size` bytes at `block`, which the GPU sees at `address`.
    void assemble(void* block, GpuAddress address, const ArgumentSections& sections) const;
};

}  // namespace ZQV
