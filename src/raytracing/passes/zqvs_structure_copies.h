// Copies, compacts, measures and serializes finished acceleration structures.
#pragma once

#include "raytracing/dispatch/zqvs_builder_dispatcher.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/buffer_range.h>

#include <optional>

namespace ZQV {

struct StructureCopy {
    Ref<NYQAccelerationStructure> source;
    Ref<NYQAccelerationStructure> destination;
};

/// The copies may run concurrently, so they must be independent.
void encodeCopies(BuilderDispatcher& gpu, std::span<const StructureCopy> copies);
void encodeCopyAndCompact(BuilderDispatcher& gpu, const StructureCopy& copy);

/// Creates a request to write the structure's compacted size to `destination`, as an integer of `width` bytes.
GpuAddress newCompactedSizeRequest(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                   GpuAddress destination, uint32_t width);
void encodeWriteCompactedSizes(BuilderDispatcher& gpu, std::span<const GpuAddress> requests);

/// The structures to which a serialized instance structure refers by position. Empty for a primitive structure.
using ReferencedStructures = std::optional<std::span<NYQAccelerationStructure* const>>;

void encodeSerialize(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure, ReferencedStructures referenced,
                     NYQ4BufferRange destination);
void encodeDeserialize(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                       ReferencedStructures referenced, GpuAddress serialized);
void encodeWriteSerializationData(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                  GpuAddress destination);

/// Runs one thread of a kernel that reads at `source` and writes its answer at `destination`.
void encodeQuery(BuilderDispatcher& gpu, BuilderKernel kernel, GpuAddress source, GpuAddress destination);

}  // namespace ZQV
