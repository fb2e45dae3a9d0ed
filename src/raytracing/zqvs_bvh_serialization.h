// The stored form of an acceleration structure, and what the CPU does with it.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/acceleration_structure_descriptor.h>

#include <optional>
#include <span>

namespace ZQV {

/// The format generation that this GPU's intersection hardware reads.
inline constexpr uint32_t kSelectedRiaBvhGen = 2;
/// That generation's format code and version word. Together they are the identity of a stored structure.
inline constexpr uint32_t kBvhChipCode = 0x71A16;
inline constexpr uint32_t kBvhVersion = 0x02001006;

/// The start of a structure's memory, as far as the CPU knows it. The builder kernels write it.
struct BVHHeader {
    /// A version word from this value on belongs to a structure of moving instances.
    static constexpr uint32_t kInstanceMotionVersions = 0xC0000000;

    std::byte root[64];
    uint32_t version;  ///< With flags in its top three bits.
    uint32_t reserved0;
    uint64_t size;  ///< Also the compacted size.
    std::byte reserved1[40];
    uint64_t referenceTableEnd;
    uint64_t referenceTableStart;
    uint64_t reserved2;
    uint64_t uniqueIdentifier;
};
static_assert(offsetof(BVHHeader, version) == 64 && offsetof(BVHHeader, size) == 72);
static_assert(offsetof(BVHHeader, referenceTableEnd) == 120 && offsetof(BVHHeader, uniqueIdentifier) == 144);

/// Comes before the structure's bytes.
struct SerializedBVHHeader {
    uint32_t chipCode;
    uint32_t version;
    uint64_t serializedSize;  ///< With this header.
    uint64_t structureSize;
};
static_assert(sizeof(SerializedBVHHeader) == 24);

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
