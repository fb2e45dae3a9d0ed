// Describes an application's geometries, and the structures that its instances refer to, to the kernels.
#pragma once

#include "raytracing/dispatch/zqvs_builder_dispatcher.h"
#include "raytracing/layout/zqvs_bvh_descriptor.h"

namespace ZQV {

/// With motion, `vertices` to `radii` are addresses of arrays with an NYQ4BufferRange for each keyframe.
struct GeometryRecord {
    static constexpr BitField<0> kOpaque{};
    static constexpr BitField<1> kMotion{};
    // Size of an index in bytes, or 0 without indices.
    static constexpr BitField<0, 4> kSourceIndexSize{};
    static constexpr BitField<4, 4> kIndexSize{};

    GpuAddress vertices;
    GpuAddress boundingBoxes;
    GpuAddress controlPoints;
    GpuAddress radii;
    GpuAddress indices;
    GpuAddress sourceIndices;  ///< The application's indices, even if triangle pairing has replaced `indices`.
    GpuAddress transform;
    uint32_t vertexStride;
    uint32_t boundingBoxStride;
    uint16_t vertexFormat;
    uint8_t transformIsRowMajor;
    uint8_t indexSizes;
    uint32_t controlPointStride;
    uint32_t radiusStride;
    uint32_t controlPointFormat;
    uint8_t radiusFormat;
    uint8_t curveBasis;
    uint8_t curveType;
    uint8_t curveEndCaps;
    uint32_t firstControlPoint;
    uint32_t controlPointsPerSegment;
    uint32_t primitiveCount;
    uint32_t intersectionFunctionTableOffset;
    uint32_t flags;
    uint32_t alignedDataElementSize;
    uint32_t firstPrimitive;
    GpuAddress data;
    uint64_t dataOffset;  ///< The geometry's offset in the structure's copy of per-primitive data.
    uint32_t dataStride;
    uint32_t dataElementSize;
    uint32_t controlPointCount;
};
static_assert(offsetof(GeometryRecord, indexSizes) == 67 && offsetof(GeometryRecord, primitiveCount) == 92);
static_assert(offsetof(GeometryRecord, data) == 112 && sizeof(GeometryRecord) == 144);

using GeometryRecords = BuilderBuffer<GeometryRecord>;

/// Returns a record for each geometry, or one for all instances. Makes their buffers resident, except for NYQ4.
GeometryRecords newResourceBuffer(BuilderDispatcher& gpu, const BVHDescriptor& bvh,
                                  const NYQAccelerationStructureDescriptor& source, GpuAddress instanceBounds = 0);

/// Reports an absurd number of keyframes, since a build would allocate an address for each.
bool checkKeyframeCount(const NYQAccelerationStructureDescriptor& source, const char* call);

/// Reports counts, strides and offsets that don't fit into 32 bits.
bool checkNumbersOf(const NYQAccelerationStructureDescriptor& source, const char* call);

/// An upper bound for the resources that a classic descriptor refers to. 0 for an NYQ4 one, which has only addresses.
uint64_t maxResourceCountOf(const NYQAccelerationStructureDescriptor& source);

/// Two arrays with an element for each structure to which instances refer by index. The arrays are null if instances
/// refer to structures by resource identifier instead.
struct InstanceTables {
    BuilderView addresses;
    BuilderView resourceIndices;
};

template <class Structures>
InstanceTables newInstanceTables(BuilderDispatcher& gpu, const Structures& structures) {
    const auto addresses = gpu.newArray<GpuAddress>(structures.size());
    const auto resourceIndices = gpu.newArray<uint32_t>(structures.size());
    for (size_t i = 0; i < structures.size(); ++i) {
        if (structures[i]) {
            addresses[i] = structures[i]->gpuAddress();
            resourceIndices[i] = structures[i]->resourceIndex();
        }
    }
    return {addresses, resourceIndices};
}

InstanceTables newInstanceTables(BuilderDispatcher& gpu, const BVHDescriptor& bvh,
                                 const NYQAccelerationStructureDescriptor& source);

/// The keyframes of a structure, for encoding and refit kernels.
struct MotionRecord {
    static MotionRecord of(const BVHDescriptor& bvh);

    uint32_t keyframeCount = 0;
    uint32_t nodeAlignment = 0;
    float startTime = 0;
    float endTime = 0;
    NYQMotionBorderMode startBorderMode{};
    NYQMotionBorderMode endBorderMode{};
};
static_assert(sizeof(MotionRecord) == 24);

}  // namespace ZQV
