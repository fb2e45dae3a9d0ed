/*
 * Flattens a reflected structure type into a table from argument id to offset and data type. The
 * constructor starts a recursive walk in which structures and arrays hand their parts to
 * `parseMember`, and each leaf ends in `addToMap`. One `ParseInfo`, passed by reference, carries
 * the next id and offset down and brings the largest alignment and furthest end back up.
 */
#include "hardware/shader/zqvs_argument_layout.h"

#include "platform/system/log.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <cinttypes>

namespace ZQV {
namespace {

/// Whether a structure member's data type alone says what its field in the argument buffer holds.
bool isCompleteAsMember(NYQDataType type) {
    return type == NYQDataType::RenderPipeline || type == NYQDataType::ComputePipeline ||
           type == NYQDataType::DepthStencilState;
}

// The range tests depend on the declaration order of `NYQDataType`: an enumerator inserted inside
// a range is accepted too.
bool isCompleteAsElement(NYQDataType type) {
    using enum NYQDataType;
    return (type >= Texture && type <= Pointer) || (type >= RenderPipeline && type <= IndirectCommandBuffer) ||
           (type >= VisibleFunctionTable && type <= InstanceAccelerationStructure) || type == DepthStencilState ||
           type == Tensor;
}

}  // namespace

IndirectArgumentLayoutGen2::IndirectArgumentLayoutGen2(const NYQStructType& type) {
    ParseInfo state;
    parseStruct(type, state);
    alignment_ = state.alignment;
    // `offset` can exceed `end` if the last member added no field. A 16-byte constant with
    // alignment 16, then a pointer at 16, ends at 24 and gives a length of 32.
    encodedLength_ = roundUp(std::max(state.offset, state.end), state.alignment);
}

// An id that is already present has its field replaced and is not counted again. The 17th distinct
// id makes 34 > 32, so the table grows to 64 slots; doubling keeps the size a power of two, which
// the wrap-around in `placeOf` needs.
void IndirectArgumentLayoutGen2::FieldMap::assign(uint32_t id, Field field) {
    if (!find(id) && 2 * ++count_ > slots().size()) {
        std::vector<Slot> larger(2 * slots().size());
        for (const Slot& slot : slots()) {
            if (slot.used) {
                // Slots can't be copied in place, as an id's place depends on the table's size.
                larger[placeOf(slot.id, larger)] = slot;
            }
        }
        large_ = std::move(larger);
    }
    (large_.empty() ? small_.data() : large_.data())[placeOf(id, slots())] = {field.offset, id, field.type, true};
}

void IndirectArgumentLayoutGen2::parseStruct(const NYQStructType& type, ParseInfo& state) {
    // Member indices and offsets are relative to the structure, while `state` moves on with each
    // member. Alignment and end are not reset, so they accumulate over all nesting levels.
    const ParseInfo start = state;
    uint32_t nextId = start.id;
    for (const NYQStructMember& member : type.members) {
        state.id = start.id + member.indirectArgumentIndex;
        state.offset = start.offset + member.offset;
        parseMember(member.type, isCompleteAsMember(member.type.dataType), state);
        nextId = std::max(nextId, state.id);
    }
    state.id = nextId;  // Follows the structure's highest id, which may belong to any member, not only the last.
}

void IndirectArgumentLayoutGen2::parseArray(const NYQArrayType& type, ParseInfo& state) {
    // Longer arrays are refused, as no kind of resource can have so many objects.
    constexpr uint64_t kMostFields = 1 << 24;
    if (type.arrayLength > kMostFields) {
        return sys::reportFailure("An array of %" PRIu64
                                  " arguments has no place in an argument buffer: the limit is "
                                  "%" PRIu64,
                                  type.arrayLength, kMostFields);
    }
    const uint64_t start = state.offset;
    for (uint64_t i = 0; i < type.arrayLength; ++i) {
        // Only the offset is reset; the id runs on from the previous element. Three textures with
        // stride 8, from id 4 and offset 16, get ids 4, 5, 6 at 16, 24, 32.
        state.offset = start + type.stride * i;
        parseMember(type.element, isCompleteAsElement(type.element.dataType), state);
    }
}

const NYQStructType* IndirectArgumentLayoutGen2::pointeeOf(uint32_t id) const {
    const auto pointee = pointees_.find(id);
    return pointee != pointees_.end() ? pointee->second.get() : nullptr;
}

void IndirectArgumentLayoutGen2::parseMember(const NYQMemberType& type, bool isComplete, ParseInfo& state) {
    if (type.dataType == NYQDataType::Pointer && type.structType) {
        // Must precede the calls below, since `addToMap` advances `state.id`.
        pointees_[state.id] = type.structType;
    }
    if (isComplete) {
        addToMap(type.dataType, state);
    } else if (type.dataType == NYQDataType::Struct && type.structType) {
        parseStruct(*type.structType, state);
    } else if (type.dataType == NYQDataType::Array && type.arrayType) {
        parseArray(*type.arrayType, state);
    } else {  // Also a structure or array of constants that is described as a whole.
        parseIndirectArgument(type.indirectArgumentType, state);
    }
}

void IndirectArgumentLayoutGen2::parseIndirectArgument(const NYQIndirectArgument& argument, ParseInfo& state) {
    using enum NYQArgumentType;
    switch (argument.type) {
        case Buffer:
        case FunctionPointer:
        case VisibleFunctionTable:
        case PrimitiveAccelerationStructure:
        case InstanceAccelerationStructure:
        case IntersectionFunctionTable: return addToMap(NYQDataType::Pointer, state);
        case Texture: return addToMap(NYQDataType::Texture, state);
        case Sampler: return addToMap(NYQDataType::Sampler, state);
        case IndirectCommandBuffer: return addToMap(NYQDataType::IndirectCommandBuffer, state);
        case Tensor: return addToMap(NYQDataType::Tensor, state);
        case ConstantData:
            return addToMap(argument.indirectConstantDataType, state, argument.indirectConstantDataSize,
                            argument.indirectConstantAlignment);
        // Takes no id and no space, so an array element that follows gets the same id.
        default: return;
    }
}

// Records the field at the offset set by the caller, without aligning it; `alignment` only raises
// that of the whole layout.
void IndirectArgumentLayoutGen2::addToMap(NYQDataType type, ParseInfo& state, uint64_t size, uint64_t alignment) {
    fields_.assign(state.id++, {state.offset, type});
    state.offset += size;
    state.end = std::max(state.end, state.offset);
    state.alignment = std::max(state.alignment, alignment);
}

}  // namespace ZQV
