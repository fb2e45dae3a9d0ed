// Derives a program's metadata from its key and its function's description. If the description also contains metadata,
// that overrides the derived metadata.
#pragma once

#include "platform/compiler_service/core/key_reader.h"
#include "platform/compiler_service/description.h"

#include <nyxel/data.h>

namespace nyxel::core {

using description::Bytes;
using description::Function;
using description::FunctionType;

enum class Stage { Vertex, Object, Mesh, Fragment, Tile, Compute, Intersection, Callable };

struct Program {
    const Function& function;
    Stage stage;
    KeySettings settings;
    NYQHash requestHash;
    /// Whether the image has references that only the driver's linker can resolve.
    bool needsLinking = false;
};

struct PlacedFunction {
    std::string name;
    uint32_t offset;
};

/// Returns a ProgramRoot in binary form.
Bytes programMetadata(const Program& program);
/// Returns a LinkerRoot in binary form.
Bytes linkerMetadata(const Program& program, uint32_t entryOffset, std::span<const PlacedFunction> visibleFunctions);
/// Returns an ArchRoot in binary form, or a VertexArchRoot for a program with a VertexInfo.
Bytes archMetadata(const Program& program, const Bytes& linkerMetadata);
Bytes counters(const Program& program);

/// Finishes the FlatBuffer. Each field that is set in `overrides` replaces the same field of `root`.
template <class Root>
Bytes finishWith(flatbuffers::FlatBufferBuilder& builder, flatbuffers::Offset<Root> root,
                 description::AnyTable overrides) {
    builder.Finish(root);
    return description::merge(flatbuffers::GetRoot<Root>(builder.GetBufferPointer()), overrides);
}

}  // namespace nyxel::core
