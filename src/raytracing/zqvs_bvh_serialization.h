// Restores serialized acceleration structures with the CPU.
#pragma once

#include "raytracing/layout/zqvs_bvh_format.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/acceleration_structure_descriptor.h>

#include <optional>
#include <span>

namespace ZQV {

/// Empty if the CPU cannot access the structure.
std::span<std::byte> contentsOf(const NYQAccelerationStructure& structure);
/// Writes the structure's own identifier into its header. Needed after copying another structure's bytes into it.
void stampIdentifier(const NYQAccelerationStructure& structure);

/// Whether this GPU can use a serialized structure, of which `identity` is the first eight bytes.
bool isCompatibleBVH(uint64_t identity);

/// A serialized acceleration structure from the application. Its contents may be invalid.
class SerializedBVH {
public:
    /// Empty, with a diagnostic, if the lengths in the data don't fit its size.
    static std::optional<SerializedBVH> parse(std::span<const std::byte> bytes);

    uint64_t structureSize() const { return structureSize_; }

    // Returns false, with a diagnostic, on failure. The destination is then unchanged.
    bool restorePrimitives(NYQAccelerationStructure& destination) const;
    bool restoreInstances(NYQAccelerationStructure& destination, std::span<NYQAccelerationStructure* const> primitives,
                          NYQAccelerationStructureInstanceDescriptorType type) const;

private:
    SerializedBVH(std::span<const std::byte> data, uint64_t structureSize)
        : data_(data), structureSize_(structureSize) {}

    std::span<const std::byte> data_;  ///< Holds at least a BVHHeader.
    uint64_t structureSize_;
};

}  // namespace ZQV
