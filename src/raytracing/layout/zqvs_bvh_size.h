// The size of an acceleration structure. The kernels use exactly this many bytes.
#pragma once

#include "raytracing/layout/zqvs_bvh_descriptor.h"

namespace ZQV {

/// The kernels' code for what a leaf holds. The code for moving contents follows that for static ones.
enum class LeafTypeCode : uint32_t {
    Triangle,
    MotionTriangle,
    TrianglePair,
    MotionTrianglePair,
    BoundingBox,
    MotionBoundingBox,
    Curve,
    MotionCurve,
    Instance,
    MotionInstance,
};

struct LeafFormat {
    LeafTypeCode code;
    uint32_t stride;
    uint32_t qtbGroupSize;  ///< The number of primitives in a compressed leaf block, or 0 if there are no such blocks.
};

uint32_t leafStrideOf(LeafTypeCode code, bool hasPrimitiveData);
LeafFormat leafFormatOf(const BVHDescriptor& bvh);

/// Whether curve leaves carry a coarse bound beside the curve.
bool usesCoarseCurveLeaves(const BVHDescriptor& bvh);

/// The number of compressed leaf blocks in a wide or bottom-up build, which spreads leaves evenly over nodes.
uint32_t qtbBlockCount(uint32_t leafCount, uint32_t innerNodeCount, uint32_t qtbGroupSize);

/// The size, in bytes, of an offset into a tree of that size. Offsets count units of 64 bytes.
unsigned structureOffsetWidth(uint64_t treeBytes);

/// Returns a multiple of 64.
uint64_t bvhComputeSizeForLeaves(uint64_t leafCount, uint64_t innerNodeCount, uint64_t leafStride);

struct BVHSize {
    uint64_t structureSize;
    uint64_t treeBytes;  ///< The header, nodes and leaves, which come first.
};

BVHSize calcRiaBvhSize(const BVHDescriptor& bvh);

}  // namespace ZQV
