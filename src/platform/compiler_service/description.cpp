#include "platform/compiler_service/description.h"

#include "platform/compiler_service/function_description_bfbs_generated.h"
#include "platform/compiler_service/json/json_parser.h"
#include "platform/system/fork.h"
#include "platform/system/per_thread.h"

#include <flatbuffers/reflection.h>

#include <memory>

namespace nyxel::description {
namespace {

using flatbuffers::Table;
using flatbuffers::uoffset_t;

const uint8_t* schemaBytes() {
    struct Aligned {  // A copy, as the embedded schema may not be aligned.
        const Bytes bytes{LibraryBinarySchema::data(), LibraryBinarySchema::data() + LibraryBinarySchema::size()};
    };
    return sys::onlyOne<Aligned>().bytes.data();
}

const reflection::Schema& schema() {
    return *reflection::GetSchema(schemaBytes());
}

/// A field of a FlatBuffers table. The field, or the whole table, may be missing.
struct Slot {
    const Table* table = nullptr;
    const reflection::Field* field = nullptr;

    bool isPresent() const { return table && field && table->CheckField(field->offset()); }
    template <class T>
    const T* pointer() const {
        return isPresent() ? table->GetPointer<const T*>(field->offset()) : nullptr;
    }
};

const reflection::Field* counterpart(const reflection::Object& type, const reflection::Field& field) {
    const reflection::Field* other = type.fields()->LookupByKey(field.name()->c_str());
    const bool sameType = other && other->type()->base_type() == field.type()->base_type() &&
                          other->type()->index() == field.type()->index();
    return sameType ? other : nullptr;
}

class Merger {
public:
    Bytes run(AnyTable base, AnyTable overrides) {
        const auto& types = *schema().objects();
        builder_.Finish(flatbuffers::Offset<Table>(table(*types.LookupByKey(base.typeName), base.table,
                                                         *types.LookupByKey(overrides.typeName), overrides.table)));
        return {builder_.GetBufferPointer(), builder_.GetBufferPointer() + builder_.GetSize()};
    }

private:
    uoffset_t table(const reflection::Object& type, const Table* base, const reflection::Object& overridesType,
                    const Table* overrides) {
        struct Value {
            const reflection::Field* field;
            const uint8_t* scalar;
            uoffset_t child;
        };
        std::vector<Value> values;
        for (const reflection::Field* field : *type.fields()) {
            const Slot lower{base, field};
            const Slot upper{overrides, overrides ? counterpart(overridesType, *field) : nullptr};
            const Slot& chosen = upper.isPresent() ? upper : lower;
            if (field->deprecated() || !chosen.isPresent()) {
                continue;
            }
            if (flatbuffers::IsScalar(field->type()->base_type())) {
                values.push_back({field, chosen.table->GetAddressOf(chosen.field->offset()), 0});
            } else {
                values.push_back({field, nullptr, child(*field->type(), lower, upper, chosen)});
            }
        }

        const uoffset_t start = builder_.StartTable();
        for (const Value& value : values) {
            if (value.scalar) {
                const size_t size = flatbuffers::GetTypeSize(value.field->type()->base_type());
                builder_.Align(size);
                builder_.PushBytes(value.scalar, size);
                builder_.TrackField(value.field->offset(), builder_.GetSize());
            } else {
                builder_.AddOffset(value.field->offset(), flatbuffers::Offset<void>(value.child));
            }
        }
        return builder_.EndTable(start);
    }

    uoffset_t child(const reflection::Type& type, Slot lower, Slot upper, Slot chosen) {
        switch (type.base_type()) {
            case reflection::String: return builder_.CreateString(chosen.pointer<flatbuffers::String>()).o;
            case reflection::Obj:
                return table(objectOf(type), lower.pointer<Table>(), objectOf(type), upper.pointer<Table>());
            default: return list(type, *chosen.pointer<flatbuffers::VectorOfAny>());
        }
    }

    uoffset_t list(const reflection::Type& type, const flatbuffers::VectorOfAny& source) {
        if (flatbuffers::IsScalar(type.element())) {
            const size_t size = flatbuffers::GetTypeSize(type.element());
            uint8_t* bytes = nullptr;
            const uoffset_t copy = builder_.CreateUninitializedVector(source.size(), size, &bytes);
            std::copy_n(source.Data(), source.size() * size, bytes);
            return copy;
        }
        std::vector<flatbuffers::Offset<void>> elements;
        for (size_t index = 0; index < source.size(); ++index) {
            if (type.element() == reflection::String) {
                const auto* text = flatbuffers::GetAnyVectorElemPointer<const flatbuffers::String>(&source, index);
                elements.push_back(builder_.CreateString(text).Union());
            } else {
                const auto* element = flatbuffers::GetAnyVectorElemPointer<const Table>(&source, index);
                elements.push_back(table(objectOf(type), element, objectOf(type), nullptr));
            }
        }
        return builder_.CreateVector(elements).o;
    }

    static const reflection::Object& objectOf(const reflection::Type& type) {
        return *schema().objects()->Get(type.index());
    }

    flatbuffers::FlatBufferBuilder builder_;
};

struct DestroyParser {
    void operator()(NYQJsonParser* parser) const { NYQJsonParserDestroy(parser); }
};
using Parser = std::unique_ptr<NYQJsonParser, DestroyParser>;

/// Lists the names of all enum values, for the message about a name that the parser doesn't know.
std::string valuesOfEnums() {
    std::string text;
    for (const reflection::Enum* type : *schema().enums()) {
        const std::string name = type->name()->str();
        text += (text.empty() ? ". " : "; ") + name.substr(name.rfind('.') + 1) + " is";
        for (const reflection::EnumVal* value : *type->values()) {
            text += (value == *type->values()->begin() ? " " : ", ") + value->name()->str();
        }
    }
    return text;
}

}  // namespace

std::optional<Bytes> parseJson(const char* tableName, const std::string& json, std::string& message) {
    struct Parsers : sys::Stock<Parser, sys::ProcessLock<sys::UnfairLock>> {
        Parsers() : Stock(1) {}
    };
    auto& parsers = sys::onlyOne<Parsers>();
    Parser parser = parsers.take().value_or(nullptr);
    if (!parser) {
        parser.reset(NYQJsonParserCreate(schemaBytes()));
    }
    size_t size = 0;
    const uint8_t* start = NYQJsonParserParse(parser.get(), tableName, json.c_str(), &size);
    if (!start) {
        message = NYQJsonParserError(parser.get());
        if (message.find("unknown enum value") != std::string::npos) {
            message += valuesOfEnums();
        }
        return std::nullopt;
    }
    Bytes bytes(start, start + size);
    parsers.give(std::move(parser));
    return bytes;
}

Bytes merge(AnyTable base, AnyTable overrides) {
    return Merger().run(base, overrides);
}

}  // namespace nyxel::description
