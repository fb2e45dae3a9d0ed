// The layout of an argument buffer: where the field of each argument id lies, with ids running on through nested
// structures and arrays.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/argument_types.h>

#include <optional>
#include <unordered_map>

namespace ZQV {

class IndirectArgumentLayoutGen2 {
public:
    struct Field {
        uint64_t offset;
        NYQDataType type;

        bool operator==(const Field&) const = default;
    };

    explicit IndirectArgumentLayoutGen2(const NYQStructType& type);

    std::optional<Field> find(uint32_t id) const;
    /// 0 for an id that the layout does not hold.
    uint64_t offsetOf(uint32_t id) const { return find(id).value_or(Field{}).offset; }
    /// The structure that a pointer field points to; null for any other field.
    const NYQStructType* pointeeOf(uint32_t id) const;
    uint64_t encodedLength() const { return encodedLength_; }
    uint64_t alignment() const { return alignment_; }

private:
    struct ParseInfo {
        uint32_t id = 0;
        uint64_t offset = 0;
        uint64_t alignment = 1;
    };

    void parseStruct(const NYQStructType& type, ParseInfo& state);
    void parseArray(const NYQArrayType& type, ParseInfo& state);
    void parseMember(const NYQMemberType& type, ParseInfo& state);
    void parseIndirectArgument(const NYQIndirectArgument& argument, ParseInfo& state);
    void addToMap(NYQDataType type, ParseInfo& state, uint64_t size = 8, uint64_t alignment = 8);

    std::unordered_map<uint32_t, Field> fields_;
    std::unordered_map<uint32_t, std::shared_ptr<const NYQStructType>> pointees_;
    uint64_t encodedLength_ = 0;
    uint64_t alignment_ = 1;
};

using IndirectArgumentLayout = IndirectArgumentLayoutGen2;

}  // namespace ZQV
