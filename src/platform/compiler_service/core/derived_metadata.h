// The metadata that follows from a function's description and its key, with the description's own tables laid over it.
#pragma once

#include "platform/compiler_service/core/key_reader.h"
#include "platform/compiler_service/description.h"

#include <nyxel/data.h>

namespace nyxel::core {

using description::Bytes;
using description::Function;
using description::FunctionType;

/// What a function is compiled as.
enum class Stage { Vertex, Object, Mesh, Fragment, Tile, Compute, Intersection, Callable };

struct Program {
    const Function& function;
    Stage stage;
    KeySettings settings;
    NYQHash requestHash;
    /// The image has references that only the driver's linker can resolve.
    bool needsLinking = false;
};

struct PlacedFunction {
    std::string name;
    uint32_t offset;
};

/// A ProgramRoot.
Bytes programMetadata(const Program& program);
/// A LinkerRoot.
Bytes linkerMetadata(const Program& program, uint32_t entryOffset, std::span<const PlacedFunction> visibleFunctions);
/// An ArchRoot, or a VertexArchRoot for a program with a VertexInfo.
Bytes archMetadata(const Program& program, const Bytes& linkerMetadata);
Bytes counters(const Program& program);

/// Finishes the buffer, and lays the fields of `overrides` over its root.
template <class Root>
Bytes finishWith(flatbuffers::FlatBufferBuilder& builder, flatbuffers::Offset<Root> root,
                 description::AnyTable overrides) {
    builder.Finish(root);
    return description::merge(flatbuffers::GetRoot<Root>(builder.GetBufferPointer()), overrides);
}

}  // namespace nyxel::core
