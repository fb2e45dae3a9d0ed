// Reads function descriptions: JSON that says what a shader uses, in place of its source. Also merges FlatBuffers
// tables, as a description can override parts of the metadata that is derived from it.
#pragma once

#include "platform/compiler_service/function_description_generated.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nyxel::description {

using Bytes = std::vector<uint8_t>;

/// Converts a FlatBuffers table from JSON to binary. Keeps all given fields, even those with default values.
std::optional<Bytes> parseJson(const char* tableName, const std::string& json, std::string& message);

/// A FlatBuffers table of any type, or none.
struct AnyTable {
    template <class Table>
    AnyTable(const Table* table)
        : typeName(Table::GetFullyQualifiedName()), table(reinterpret_cast<const flatbuffers::Table*>(table)) {}

    const char* typeName;
    const flatbuffers::Table* table;
};

/// Copies `base`, but takes fields from `overrides` that have the same name and type. Merges sub-tables, but not lists.
Bytes merge(AnyTable base, AnyTable overrides);

/// Copies the table into a FlatBuffer of its own. Equal tables give equal bytes.
template <class Table>
Bytes copyOf(const Table& table) {
    return merge(&table, static_cast<const Table*>(nullptr));
}

inline const Function& functionIn(std::span<const uint8_t> bytes) {
    return *flatbuffers::GetRoot<Function>(bytes.data());
}

}  // namespace nyxel::description
