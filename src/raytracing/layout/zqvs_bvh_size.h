// How large an acceleration structure is. The kernels lay it out in exactly this many bytes.
#pragma once

#include "raytracing/layout/zqvs_bvh_descriptor.h"

namespace ZQV {

/// The kernels' code for what a leaf holds. Each motion code follows its still one.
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
    uint32_t qtbGroupSize;  ///< Primitives in one compressed leaf block; 0 where there are no such blocks.
};

uint32_t leafStrideOf(LeafTypeCode code, bool hasPrimitiveData);
LeafFormat leafFormatOf(const BVHDescriptor& bvh);

/// Whether curve leaves carry a coarse bound beside the curve.
bool usesCoarseCurveLeaves(const BVHDescriptor& bvh);

/// The compressed leaf blocks of a wide or bottom-up build, which spreads its leaves evenly over the inner nodes.
uint32_t qtbBlockCount(uint32_t leafCount, uint32_t innerNodeCount, uint32_t qtbGroupSize);

/// The bytes of an offset, in units of 64 bytes, into a tree of that size.
unsigned structureOffsetWidth(uint64_t treeBytes);

/// A multiple of 64.
uint64_t bvhComputeSizeForLeaves(uint64_t leafCount, uint64_t innerNodeCount, uint64_t leafStride);

struct BVHSize {
    uint64_t structureSize;
    uint64_t treeBytes;  ///< The header, nodes and leaves, which come first.
};

BVHSize calcRiaBvhSize(const BVHDescriptor& bvh);

}  // namespace ZQV
