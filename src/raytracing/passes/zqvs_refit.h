// Refits, which update the bounds of a structure whose primitives have moved, but not its tree.
#pragma once

#include "raytracing/dispatch/zqvs_geometry_records.h"

#include <nyxel/acceleration_structure_encoder.h>

namespace ZQV {

enum class QtbRefitMode : uint8_t { None, Triangles, MotionTriangles, SeveralBlocksOfPairs, Pairs };

struct RefitParams {
    GpuArray64 target;
    GpuAddress geometries;
    GpuAddress instanceDescriptors;
    GpuAddress qtbTables;
    GpuAddress instanceResourceIndices;
    GpuAddress instanceAddresses;
    MotionRecord motion;
    uint32_t hasGeometry;
    uint32_t reserved84;
    uint32_t leafSize;
    uint32_t secondaryLeafSize;  ///< The size of a leaf with two triangles. Without triangles, equals `leafSize`.
    uint32_t hasPrimitiveLeaves;
    uint8_t hasQtbLeaves;
    uint8_t refitVertexData;
    uint8_t refitPerPrimitiveData;
    uint8_t isFastBuild;
    uint8_t hasRowMajorInstances;
    uint8_t qtbHoldsKeyframes;
    uint8_t nonIndexedFallback;
    uint8_t updateOpacityAndShaderTableOffsets;
    uint8_t maxDepth;
    uint32_t instanceDescriptorStride;
    uint32_t extendedLimitsMask;
    uint16_t leafFormatCode;
    QtbRefitMode qtbRefitMode;
    uint8_t lastLevel;
    uint32_t alwaysOne;
};
static_assert(offsetof(RefitParams, motion) == 56 && offsetof(RefitParams, hasQtbLeaves) == 100);
static_assert(offsetof(RefitParams, leafFormatCode) == 120 && sizeof(RefitParams) == 128);

/// A refit whose kernel parameters are written, but whose kernels are not launched yet.
struct Refit {
    /// The target may be the source.
    Refit(BuilderDispatcher& gpu, NYQAccelerationStructure& source, NYQAccelerationStructure& target,
          const NYQAccelerationStructureDescriptor& apiDescriptor, NYQAccelerationStructureRefitOptions options);

    BVHDescriptor descriptor;
    Ref<NYQAccelerationStructure> source;
    Ref<NYQAccelerationStructure> target;
    GeometryRecords resourceBuffer;
    BuilderBuffer<RefitParams> params;  ///< Null if a primitive structure has nothing to refit.
    bool refitVertexData;
    bool refitPerPrimitiveData;
};

/// In levels nearer to the root than level `refitLevelSplit`, each child of a node is refitted by its own thread.
void encodeRefit(BuilderDispatcher& gpu, const Refit& refit, uint32_t refitLevelSplit);

}  // namespace ZQV
