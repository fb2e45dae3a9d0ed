#include "platform/compiler_service/function_reflection.h"

#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/description.h"
#include "platform/nyxel/library.h"

namespace nyxel {

using ZQV::metadata::items;

NYQData NYQFunctionReflectionInternal::newData(const NYQFunction& function, NYQPipelineOptions options) {
    options &= NYQPipelineOption::kReflectionMask;
    if (options == 0) {
        return nullptr;
    }
    const std::vector<uint8_t>& description = *_NYQFunction::of(function).description();
    std::vector<uint8_t> bytes(sizeof options + description.size());
    std::memcpy(bytes.data(), &options, sizeof options);
    std::ranges::copy(description, bytes.begin() + sizeof options);
    return makeData(std::move(bytes));
}

NYQFunctionReflectionInternal::NYQFunctionReflectionInternal(const NYQData& data) {
    if (!data) {
        return;
    }
    std::memcpy(&options, data->data(), sizeof options);
    const description::Function& function = description::functionIn(bytesOf(data).subspan(sizeof options));
    name = ZQV::metadata::text(function.name());

    for (const uint32_t slot : items(function.buffers())) {
        arguments.push_back({ArgumentType::Buffer, slot});
    }
    for (const uint32_t slot : items(function.written_buffers())) {
        arguments.push_back({ArgumentType::Buffer, slot, true});
    }
    for (const description::ArgumentBuffer* buffer : items(function.argument_buffers())) {
        std::vector<Member> members;
        for (const description::Argument* member : items(buffer->members())) {
            members.push_back({member->id(), member->kind()});
        }
        arguments.push_back({ArgumentType::Buffer, buffer->slot(), false, std::move(members)});
    }
    for (const description::Texture* texture : items(function.textures())) {
        arguments.push_back({ArgumentType::Texture, texture->slot(), texture->written()});
    }
    for (const uint32_t slot : items(function.samplers())) {
        arguments.push_back({ArgumentType::Sampler, slot});
    }
}

Ref<NYQFunctionReflection> newFunctionReflectionWithFunctionDescriptor(const NYQFunctionDescriptor& descriptor,
                                                                       const NYQData& data) {
    if (!data || NYQFunctionReflectionInternal(data).name != descriptor.name) {
        return nullptr;
    }
    return makeRef<NYQFunctionReflection>(descriptor.name, data);
}

}  // namespace nyxel
