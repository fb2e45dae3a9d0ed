#include "platform/compiler_service/json/json_parser.h"

#include <flatbuffers/idl.h>
#include <flatbuffers/reflection.h>

#include <charconv>

struct NYQJsonParser {
    static flatbuffers::IDLOptions options() {
        flatbuffers::IDLOptions options;
        options.force_defaults = true;
        return options;
    }

    explicit NYQJsonParser(const reflection::Schema& schema) : parser(options()) {
        parser.Deserialize(&schema);
        // Rewrite the default values. Deserialize() stores them as text in the process's locale ("0,5"), but
        // ParseJson() expects "0.5".
        for (const reflection::Object* type : *schema.objects()) {
            const flatbuffers::StructDef& table = *parser.structs_.Lookup(type->name()->str());
            for (const reflection::Field* field : *type->fields()) {
                std::string& text = table.fields.Lookup(field->name()->str())->value.constant;
                if (flatbuffers::IsFloat(field->type()->base_type())) {
                    char digits[32];
                    text.assign(digits, std::to_chars(digits, std::end(digits), field->default_real()).ptr);
                } else if (flatbuffers::IsInteger(field->type()->base_type())) {
                    text = std::to_string(field->default_integer());
                }
            }
        }
    }

    flatbuffers::Parser parser;
};

NYQJsonParser* NYQJsonParserCreate(const uint8_t* schema) {
    return new NYQJsonParser(*reflection::GetSchema(schema));
}

void NYQJsonParserDestroy(NYQJsonParser* parser) {
    delete parser;
}

const uint8_t* NYQJsonParserParse(NYQJsonParser* parser, const char* tableName, const char* json, size_t* size) {
    parser->parser.SetRootType(tableName);
    // Unlike Parse(), this reads no declarations, so a source cannot include files.
    if (!parser->parser.ParseJson(json)) {
        return nullptr;  // The parser can't be used again, as it would continue inside the invalid source.
    }
    *size = parser->parser.builder_.GetSize();
    return parser->parser.builder_.GetBufferPointer();
}

const char* NYQJsonParserError(const NYQJsonParser* parser) {
    return parser->parser.error_.c_str();
}
