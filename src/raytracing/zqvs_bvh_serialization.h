// What the CPU does with the stored form of an acceleration structure.
#pragma once

#include "raytracing/layout/zqvs_bvh_format.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/acceleration_structure_descriptor.h>

#include <optional>
#include <span>

namespace ZQV {

/// Empty when the CPU cannot reach the structure.
std::span<std::byte> contentsOf(const NYQAccelerationStructure& structure);
/// Makes a header that was copied from elsewhere the structure's own.
void stampIdentifier(const NYQAccelerationStructure& structure);

/// `identity` is the first eight bytes of a stored structure.
bool isCompatibleBVH(uint64_t identity);

/// Bytes from outside the process, which claim to be a stored structure.
class SerializedBVH {
public:
    /// Nothing, after a diagnostic, when the lengths do not fit the bytes.
    static std::optional<SerializedBVH> parse(std::span<const std::byte> bytes);

    uint64_t structureSize() const { return structureSize_; }

    // Each is false, after a diagnostic, when it has left the destination untouched.
    bool restorePrimitives(NYQAccelerationStructure& destination) const;
    bool restoreInstances(NYQAccelerationStructure& destination, std::span<NYQAccelerationStructure* const> primitives,
                          NYQAccelerationStructureInstanceDescriptorType type) const;

private:
    SerializedBVH(std::span<const std::byte> data, uint64_t structureSize)
        : data_(data), structureSize_(structureSize) {}

    std::span<const std::byte> data_;  ///< At least a BVHHeader.
    uint64_t structureSize_;
};

}  // namespace ZQV
