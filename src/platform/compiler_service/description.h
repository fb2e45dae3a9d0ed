// Reads function descriptions, and copies and merges FlatBuffers tables without knowing their type.
#pragma once

#include "platform/compiler_service/function_description_generated.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nyxel::description {

using Bytes = std::vector<uint8_t>;

/// Converts a table from JSON to its binary form, which keeps all given fields, even those with default values.
std::optional<Bytes> parseJson(const char* tableName, const std::string& json, std::string& message);

/// A table of any type, or none.
struct AnyTable {
    template <class Table>
    AnyTable(const Table* table)
        : typeName(Table::GetFullyQualifiedName()), table(reinterpret_cast<const flatbuffers::Table*>(table)) {}

    const char* typeName;
    const flatbuffers::Table* table;
};

/// A new buffer whose root has the type and the fields of `base`, except where `overrides` has a field of the same
/// name and type. Sub-tables are merged in the same way; strings and lists are replaced whole.
Bytes merge(AnyTable base, AnyTable overrides);

/// The table as the root of a buffer of its own. Equal tables give equal bytes.
template <class Table>
Bytes copyOf(const Table& table) {
    return merge(&table, static_cast<const Table*>(nullptr));
}

inline const Function& functionIn(std::span<const uint8_t> bytes) {
    return *flatbuffers::GetRoot<Function>(bytes.data());
}

}  // namespace nyxel::description
