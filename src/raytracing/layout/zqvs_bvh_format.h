// The parts of a structure's memory, and of its stored form, that the CPU knows.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

/// A stored structure is only compatible if it has the same chip code and version.
inline constexpr uint32_t kBvhChipCode = 0x71A16;
inline constexpr uint32_t kBvhVersion = 0x02001006;

/// The start of a structure, which the builder's kernels write. Sections are offsets into the structure.
struct BVHHeader {
    // Flags in `version`.
    static constexpr uint32_t kPairedTriangles = 1u << 29;
    static constexpr uint32_t kMotion = 1u << 30;
    static constexpr uint32_t kInstances = 1u << 31;

    std::byte root[64];
    uint32_t version;
    uint32_t reserved68;
    uint64_t size;  ///< Also the compacted size.
    std::byte reserved80[32];
    uint64_t geometrySection;
    uint64_t refitSection;
    uint64_t referenceSection;  ///< Only in an instance structure. It ends where the refit section begins.
    uint64_t payloadSection;    ///< Per-primitive data, or motion transforms.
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

/// The start of the refit section of a top-down structure. The offsets of its nodes follow.
struct BVHRefitHeader {
    uint32_t levelStarts[32];
    uint32_t levelSizes[32];
    uint64_t nodeOffsetWords;
    uint64_t reserved;
};
static_assert(sizeof(BVHRefitHeader) == 272);

/// Precedes the structure's bytes in its stored form.
struct SerializedBVHHeader {
    uint32_t chipCode;
    uint32_t version;
    uint64_t serializedSize;  ///< Includes this header.
    uint64_t structureSize;
};
static_assert(sizeof(SerializedBVHHeader) == 24);
inline constexpr uint64_t kLeastStoredBytes = sizeof(SerializedBVHHeader) + sizeof(BVHHeader);

}  // namespace ZQV
