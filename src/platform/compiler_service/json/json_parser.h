// FlatBuffers' JSON parser in a library of its own, since an application may contain another release of it. The library
// exports only these functions and has its own standard library, so C++ objects must not be passed in or out.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

struct NYQJsonParser;

/// Reads a binary schema. Keep the parser, as this takes much longer than parsing a source.
NYQJsonParser* NYQJsonParserCreate(const uint8_t* schema);
void NYQJsonParserDestroy(NYQJsonParser* parser);

/// Returns a table in binary form, valid until the next call. Null if `json` is invalid: the parser is then unusable.
const uint8_t* NYQJsonParserParse(NYQJsonParser* parser, const char* tableName, const char* json, size_t* size);
const char* NYQJsonParserError(const NYQJsonParser* parser);
}
