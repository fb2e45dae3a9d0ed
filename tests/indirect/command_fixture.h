// Indirect command buffers of every shape, and their bytes.
#pragma once

#include "indirect/zqva_indirect_command_buffer.h"

#include <nyxel/device.h>
#include <nyxel/indirect_command.h>

#include <gmock/gmock.h>

namespace ZQV {

using Commands = Ref<ZQVQ7TFamilyIndirectCommandBuffer>;

enum CommandShape : uint32_t { kOwnState = 0, kInheritPipeline = 1, kInheritBuffers = 2, kDynamicStrides = 4 };

inline constexpr NYQIndirectCommandType kEveryDrawType =
    NYQIndirectCommandTypesOfVertices | NYQIndirectCommandTypesOfMeshes;

inline NYQIndirectCommandBufferDescriptor commandsOf(NYQIndirectCommandType types, uint32_t shape = kOwnState) {
    return {.commandTypes = types,
            .inheritPipelineState = (shape & kInheritPipeline) != 0,
            .inheritBuffers = (shape & kInheritBuffers) != 0,
            .supportDynamicAttributeStride = (shape & kDynamicStrides) != 0,
            .maxKernelBufferBindCount = 2,
            .maxVertexBufferBindCount = 2,
            .maxFragmentBufferBindCount = 1,
            .maxObjectBufferBindCount = 3,
            .maxMeshBufferBindCount = 4};
}

inline Commands newCommands(NYQDevice& device, NYQIndirectCommandType types, uint32_t shape = kOwnState,
                            uint64_t count = 3) {
    return staticRefCast<ZQVQ7TFamilyIndirectCommandBuffer>(
        device.newIndirectCommandBufferWithDescriptor(commandsOf(types, shape), count));
}

inline std::vector<std::byte> bytesOf(const Commands& commands) {
    const std::byte* first = commands->command(0).cpuBase;
    return {first, first + commands->size()};
}

}  // namespace ZQV
