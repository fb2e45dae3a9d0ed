/*
 * Builds one indirect argument layout for each argument buffer in a function's reflection data and
 * lets callers find it by bind point, with all the work done in the constructor.
 */
#include "programs/factory/zqvs_argument_buffer_layouts.h"

#include "platform/compiler_service/function_reflection.h"

namespace ZQV {
namespace {

using Reflection = NYQFunctionReflectionInternal;

/// Every member of an argument buffer takes eight bytes.
constexpr uint64_t kMemberBytes = 8;

NYQMemberType typeOf(Reflection::ArgumentType type) {
    switch (type) {
        case Reflection::ArgumentType::Buffer: return {NYQDataType::Pointer, {NYQArgumentType::Buffer}};
        case Reflection::ArgumentType::Texture: return {NYQDataType::Texture, {NYQArgumentType::Texture}};
        case Reflection::ArgumentType::Sampler: return {NYQDataType::Sampler, {NYQArgumentType::Sampler}};
        case Reflection::ArgumentType::Data: break;
    }
    return {NYQDataType::None, {NYQArgumentType::ConstantData, NYQDataType::None, kMemberBytes, kMemberBytes}};
}

}  // namespace

ArgumentBufferLayouts::ArgumentBufferLayouts(const NYQData& reflectionData) {
    for (const Reflection::Argument& argument : Reflection(reflectionData).arguments) {
        // An argument without members is no argument buffer. The index check keeps the write to
        // `byBindPoint_` below within its 128 entries.
        if (!argument.members || argument.index >= kBindPoints) {
            continue;
        }
        NYQStructType structure;
        for (const Reflection::Member& member : *argument.members) {
            // The size is read before the push, so the first member gets offset 0 and the third
            // gets 8 * 2 = 16.
            structure.members.push_back({member.id, kMemberBytes * structure.members.size(), typeOf(member.type)});
        }
        // The layout lives on the heap, so the pointer in the table stays valid when `owned_`
        // grows.
        owned_.push_back(std::make_unique<IndirectArgumentLayout>(structure));
        byBindPoint_[argument.index] = owned_.back().get();
    }
}

}  // namespace ZQV
