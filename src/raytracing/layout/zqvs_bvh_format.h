// The memory layout of acceleration structures and of their serialized data, as far as the CPU uses it.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

/// Serialized structures for the driver's GPUs begin with this number.
inline constexpr uint32_t kBvhChipCode = 0x71A16;
inline constexpr uint32_t kBvhVersion = 0x02001006;

/// The start of an acceleration structure. The members `...Section` are offsets from here.
struct BVHHeader {
    // Flags in `version`.
    static constexpr uint32_t kPairedTriangles = 1u << 29;
    static constexpr uint32_t kMotion = 1u << 30;
    static constexpr uint32_t kInstances = 1u << 31;

    std::byte root[64];
    uint32_t version;
    uint32_t reserved68;
    uint64_t size;  ///< The size that a compacted copy needs.
    std::byte reserved80[32];
    uint64_t geometrySection;
    uint64_t refitSection;
    uint64_t referenceSection;  ///< Lists the structures that instances refer to. Ends at `refitSection`.
    uint64_t payloadSection;    ///< Per-primitive data, or the instances' motion transforms.
    uint64_t uniqueIdentifier;
    uint64_t controlPointSection;
};
static_assert(offsetof(BVHHeader, version) == 64 && offsetof(BVHHeader, size) == 72);
static_assert(offsetof(BVHHeader, geometrySection) == 0x70 && offsetof(BVHHeader, uniqueIdentifier) == 144);

/// The start of the geometry section. Eight bytes for each geometry follow.
struct BVHGeometryHeader {
    uint64_t reserved0;
    uint32_t controlPointCount;
    std::byte reserved12[28];
    uint64_t primitiveDataWords;
    std::byte reserved48[32];
};
static_assert(offsetof(BVHGeometryHeader, primitiveDataWords) == 0x28 && sizeof(BVHGeometryHeader) == 0x50);

/// The start of the refit section of a top-down structure. The offsets of the structure's nodes follow.
struct BVHRefitHeader {
    uint32_t levelStarts[32];
    uint32_t levelSizes[32];
    uint64_t nodeOffsetWords;
    uint64_t reserved;
};
static_assert(sizeof(BVHRefitHeader) == 272);

/// Precedes the structure's bytes in serialized data.
struct SerializedBVHHeader {
    uint32_t chipCode;
    uint32_t version;
    uint64_t serializedSize;  ///< Includes this header.
    uint64_t structureSize;
};
static_assert(sizeof(SerializedBVHHeader) == 24);
inline constexpr uint64_t kLeastStoredBytes = sizeof(SerializedBVHHeader) + sizeof(BVHHeader);

}  // namespace ZQV
