// The layout of an argument buffer: each argument id's offset. Nested structures and arrays continue the numbering.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/argument_types.h>

#include <array>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

namespace ZQV {

class IndirectArgumentLayoutGen2 {
public:
    struct Field {
        uint64_t offset;
        NYQDataType type;

        bool operator==(const Field&) const = default;
    };

    explicit IndirectArgumentLayoutGen2(const NYQStructType& type);

    std::optional<Field> find(uint32_t id) const { return fields_.find(id); }
    /// Returns 0 if the layout lacks the id.
    uint64_t offsetOf(uint32_t id) const { return find(id).value_or(Field{}).offset; }
    /// The structure that a pointer field points to. Null for any other field.
    const NYQStructType* pointeeOf(uint32_t id) const;
    uint64_t encodedLength() const { return encodedLength_; }
    uint64_t alignment() const { return alignment_; }

private:
    /// A hash table with open addressing, at most half full. Up to 16 fields need no allocation.
    class FieldMap {
    public:
        std::optional<Field> find(uint32_t id) const {
            const std::span<const Slot> table = slots();
            const Slot& slot = table[placeOf(id, table)];
            return slot.used ? std::optional(Field{slot.offset, slot.type}) : std::nullopt;
        }
        void assign(uint32_t id, Field field);

    private:
        struct Slot {
            uint64_t offset = 0;
            uint32_t id = 0;
            NYQDataType type{};
            bool used = false;
        };

        /// The slot of the id, or the free slot where it belongs.
        static size_t placeOf(uint32_t id, std::span<const Slot> table) {
            constexpr uint32_t kGoldenRatio = 0x9E3779B9;
            size_t place = uint64_t{id * kGoldenRatio} * table.size() >> 32;
            while (table[place].used && table[place].id != id) {
                place = (place + 1) & (table.size() - 1);
            }
            return place;
        }
        std::span<const Slot> slots() const { return large_.empty() ? std::span<const Slot>(small_) : large_; }

        std::array<Slot, 32> small_{};
        std::vector<Slot> large_;
        size_t count_ = 0;
    };

    struct ParseInfo {
        uint32_t id = 0;
        uint64_t offset = 0;
        uint64_t alignment = 1;
        uint64_t end = 0;  ///< The end of the field with the highest offset, which need not be the last member.
    };

    void parseStruct(const NYQStructType& type, ParseInfo& state);
    void parseArray(const NYQArrayType& type, ParseInfo& state);
    /// Set `isComplete` if `type.dataType` alone says what the field holds.
    void parseMember(const NYQMemberType& type, bool isComplete, ParseInfo& state);
    void parseIndirectArgument(const NYQIndirectArgument& argument, ParseInfo& state);
    void addToMap(NYQDataType type, ParseInfo& state, uint64_t size = 8, uint64_t alignment = 8);

    FieldMap fields_;
    std::unordered_map<uint32_t, std::shared_ptr<const NYQStructType>> pointees_;
    uint64_t encodedLength_ = 0;
    uint64_t alignment_ = 1;
};

using IndirectArgumentLayout = IndirectArgumentLayoutGen2;

}  // namespace ZQV
