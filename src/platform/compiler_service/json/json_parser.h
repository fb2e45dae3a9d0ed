// FlatBuffers' JSON parser, in a library of its own. The parser exists only as compiled code, which an application may
// have, too, of another release; in a process the first would serve both. So this library exports nothing but these
// functions, and holds its own standard library. Hence no C++ object may pass in or out.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

struct NYQJsonParser;

/// Reads the binary schema, which takes far longer than most sources do.
NYQJsonParser* NYQJsonParserCreate(const uint8_t* schema);
void NYQJsonParserDestroy(NYQJsonParser* parser);

/// The binary form of a table, which lives as long as the parser does not parse again. Null for a faulty source: then
/// NYQJsonParserError() says why, and the parser cannot be used again.
const uint8_t* NYQJsonParserParse(NYQJsonParser* parser, const char* tableName, const char* json, size_t* size);
const char* NYQJsonParserError(const NYQJsonParser* parser);
}
