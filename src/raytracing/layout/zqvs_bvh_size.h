// The size of an acceleration structure. The kernels use exactly this many bytes.
#pragma once

#include "raytracing/layout/zqvs_bvh_descriptor.h"

namespace ZQV {

/// The numbers by which kernels know the kinds of leaves. Each kind is followed by its variant for motion.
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

/// Whether a leaf with a curve also holds a coarse bounding volume for it.
bool usesCoarseCurveLeaves(const BVHDescriptor& bvh);

/// The number of compressed leaf blocks in a build that spreads leaves evenly over nodes.
uint32_t qtbBlockCount(uint32_t leafCount, uint32_t innerNodeCount, uint32_t qtbGroupSize);

/// The size, in bytes, of an offset into a tree of `treeBytes` bytes. Offsets count units of 64 bytes.
unsigned structureOffsetWidth(uint64_t treeBytes);

/// The size of all leaves in bytes, rounded up to a multiple of 64.
uint64_t bvhComputeSizeForLeaves(uint64_t leafCount, uint64_t innerNodeCount, uint64_t leafStride);

struct BVHSize {
    uint64_t structureSize;
    uint64_t treeBytes;  ///< The size of the structure's first part: its header, nodes and leaves.
};

BVHSize calcRiaBvhSize(const BVHDescriptor& bvh);

}  // namespace ZQV
