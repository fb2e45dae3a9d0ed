// FlatBuffers' JSON parser in a library of its own, since an application may contain another release of it. The library
// exports only these functions and has its own standard library, so C++ objects must not be passed in or out.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

struct NYQJsonParser;

/// Reads the binary schema, which takes much longer than parsing a source.
NYQJsonParser* NYQJsonParserCreate(const uint8_t* schema);
void NYQJsonParserDestroy(NYQJsonParser* parser);

/// Returns a table in binary form, which is valid until the next call. Null for an invalid source: then
/// NYQJsonParserError() says why, and the parser can't be used again.
const uint8_t* NYQJsonParserParse(NYQJsonParser* parser, const char* tableName, const char* json, size_t* size);
const char* NYQJsonParserError(const NYQJsonParser* parser);
}
