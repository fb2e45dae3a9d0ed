#include "raytracing/layout/zqvs_bvh_size.h"

#include "raytracing/layout/zqvs_bvh_format.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <cmath>

namespace ZQV {
namespace {

constexpr uint32_t kGeneration = getSelectedRiaBvhGen();

/// Nodes, compressed leaf blocks and most sections are multiples of this.
constexpr uint64_t kLine = 64;
constexpr uint64_t kHeaderBytes = 128;
constexpr uint64_t kMotionNodeBytes = 128;
constexpr uint64_t kMaxQtbBlocksPerNode = 4;
constexpr uint64_t kSubtreeHeaderBytes = 80;
constexpr uint32_t kCompressedTriangleRecordSize = 68;

struct LeafRow {
    uint32_t recordSize;
    uint32_t strideWithData;
    uint32_t packedStrideWithData;
    uint32_t qtbGroupSize;
};

/// By LeafTypeCode. Instances have no per-primitive data.
constexpr LeafRow kLeafRows[] = {
    {48, 64, 52, 4}, {88, 96, 92, 3}, {64, 96, 76, 4}, {116, 128, 124, 2}, {36, 48, 40, 0},
    {64, 96, 68, 0}, {20, 32, 24, 0}, {32, 48, 36, 0}, {128, 0, 0, 0},     {48, 0, 0, 0},
};

/// The strides that a leaf may have before leaves are packed.
constexpr uint32_t kLeafSlotSizes[] = {4, 8, 16, 32, 48, 64, 96, 128};

LeafTypeCode leafTypeCodeOf(const BVHDescriptor& bvh) {
    using enum LeafTypeCode;
    constexpr LeafTypeCode kStillCodes[] = {Instance, Triangle, TrianglePair, BoundingBox, Curve};
    const LeafTypeCode still = kStillCodes[toUnderlying(bvh.leafTypeIndex())];
    return static_cast<LeafTypeCode>(toUnderlying(still) + (bvh.hasMotion && bvh.geometryCount != 0));
}

/// The most that one node's leaves can leave unused of their last line.
uint64_t paddingPerNode(uint64_t stride) {
    return stride % kLine == 0 ? 0 : stride < kLine / 2 ? kLine - stride : std::bit_floor(stride % kLine);
}

uint64_t leafAreaBytes(const BVHDescriptor& bvh, const LeafFormat& leaves, uint64_t nodes) {
    if (bvh.hasCurveLeaves() && usesCoarseCurveLeaves(bvh)) {
        return (alignUp<uint64_t>(leaves.stride, kLine) + kLine) * bvh.leafCount();
    }
    const TreeType type = bvh.isInstanceStructure() ? TreeType::kInstanceTree : TreeType::kPrimitiveTree;
    return bvhComputeSizeForLeaves(bvh.leafCount(), nodes, leaves.stride, bvh.geometryCount,
                                   bvh.maxPrimitivesPerInnerNode, type, bvh.getPrimLeafEncodingMode(kGeneration),
                                   kGeneration);
}

uint64_t motionBytes(const BVHDescriptor& bvh, uint64_t nodes) {
    const uint64_t timeBounds = kLine * ((nodes - 1) / 2);
    if (bvh.isRefittable()) {
        return timeBounds;
    }
    const uint64_t lowestNodes =
        divideRoundingUp(bvh.leafCount(), std::max<uint32_t>(bvh.minPrimitivesPerInnerNode, 1));
    return timeBounds + kMotionNodeBytes * std::min(lowestNodes, nodes);
}

uint64_t qtbBlocks(const BVHDescriptor& bvh, const LeafFormat& leaves, uint64_t nodes) {
    if (bvh.builderKind != BVHBuilderKind::TopDown || bvh.sahAwareWideBuild) {
        return qtbBlockCount(bvh.leafCount(), saturate<uint32_t>(nodes), leaves.qtbGroupSize);
    }
    const uint64_t perLeaf = divideRoundingUp<uint64_t>(bvh.maxPrimitivesPerLeaf, leaves.qtbGroupSize);
    return std::min(std::min(perLeaf, kMaxQtbBlocksPerNode) * bvh.topDownLeafNodeCapacity(),
                    divideRoundingUp(bvh.leafCount(), bvh.minPrimitivesPerInnerNode) * kMaxQtbBlocksPerNode);
}

uint64_t treeBytesOf(const BVHDescriptor& bvh, uint64_t nodes) {
    const LeafFormat leaves = leafFormatOf(bvh, kGeneration);
    uint64_t size = kHeaderBytes + kLine * nodes;
    if (bvh.geometryCount != 0) {
        size += leafAreaBytes(bvh, leaves, nodes) + (bvh.hasKeyframes() ? motionBytes(bvh, nodes) : 0);
    }
    return size + (bvh.isQTBEnabled(kGeneration) ? kLine * qtbBlocks(bvh, leaves, nodes) : 0);
}

bool needsCompactionMetadata(const BVHDescriptor& bvh) {
    return bvh.requiresCompactionMetadata(bvh.getPrimLeafEncodingMode(kGeneration));
}

/// A medium structure is one subtree for each group, and one over them all.
uint64_t withMediumSections(const BVHDescriptor& bvh, uint64_t size, uint64_t nodes) {
    const uint64_t groups = bvh.mediumGroupCount();
    const uint64_t subtrees = groups + 1;
    size = alignUp(size + kLine * groups + 8 * subtrees, kLine);
    if (needsCompactionMetadata(bvh)) {
        size = alignUp(size + kSubtreeHeaderBytes * subtrees + 12 * nodes, kLine);
    }
    if (bvh.isRefittable()) {
        size += kSubtreeHeaderBytes * subtrees + 2 * nodes;
    }
    return size + 32 * subtrees;
}

uint64_t withSingleTreeSections(const BVHDescriptor& bvh, uint64_t treeBytes, uint64_t nodes) {
    uint64_t size = treeBytes;
    if (needsCompactionMetadata(bvh)) {
        const uint64_t bytesPerNode = divideRoundingUp(treeBytes, kLine) < UINT16_MAX ? 12 : 20;
        size = alignUp(size + alignDown(bytesPerNode * nodes + kSubtreeHeaderBytes + 3, 8), kLine);
    }
    if (!bvh.isRefittable()) {
        return size;
    }
    if (bvh.builderKind == BVHBuilderKind::Small) {
        return size + alignUp(kSubtreeHeaderBytes + 2 * nodes, kLine);
    }
    return size + sizeof(BVHRefitHeader) + alignUp(structureOffsetWidth(treeBytes) * nodes, 8);
}

uint64_t withInstanceSections(const BVHDescriptor& bvh, uint64_t size) {
    const uint64_t instances = bvh.instanceCount;
    const uint64_t transforms = bvh.hasMotion ? bytesOf(bvh.motionTransformCount, bvh.motionTransformStride)
                                              : kPackedTransformBytes * instances;
    return alignUp(size + transforms, kLine) + alignUp(16 * instances + 80, kLine);
}

uint64_t withPrimitiveSections(const BVHDescriptor& bvh, uint64_t size) {
    if (bvh.hasCurveLeaves()) {
        size = alignUp(size, kControlPointBytes) + bvh.controlPointBytes();
    }
    if (bvh.primitiveDataBytes != 0) {
        size = alignUp(size, 32) + bvh.primitiveDataBytes;
    }
    return alignUp(size, kLine) + 128 + alignUp(uint64_t{8} * bvh.geometryCount, kLine);
}

}  // namespace

uint32_t leafStrideOf(LeafTypeCode code, bool hasPrimitiveData, uint32_t generation) {
    const LeafRow& row = kLeafRows[toUnderlying(code)];
    if (generation >= kPackedLeavesGen) {
        return hasPrimitiveData ? row.packedStrideWithData : row.recordSize;
    }
    return hasPrimitiveData ? row.strideWithData : *std::ranges::lower_bound(kLeafSlotSizes, row.recordSize);
}

LeafFormat leafFormatOf(const BVHDescriptor& bvh, uint32_t generation) {
    const LeafTypeCode code = leafTypeCodeOf(bvh);
    const LeafRow& row = kLeafRows[toUnderlying(code)];
    const bool hasData = bvh.primitiveDataBytes != 0;
    if (bvh.getPrimLeafEncodingMode(generation) == PrimLeafEncodingMode::kCompressedLeavesGen5 &&
        code == LeafTypeCode::Triangle) {
        return {code, kCompressedTriangleRecordSize, hasData ? row.packedStrideWithData : kCompressedTriangleRecordSize,
                row.qtbGroupSize};
    }
    return {code, row.recordSize, leafStrideOf(code, hasData, generation), row.qtbGroupSize};
}

bool usesCoarseCurveLeaves(const BVHDescriptor& bvh) {
    return !bvh.isRefittable() && !bvh.isMinimizeMemory() && !bvh.hasKeyframes();
}

uint32_t qtbBlockCount(uint32_t leafCount, uint32_t innerNodeCount, uint32_t qtbGroupSize) {
    // The kernels do the same sum in single precision, in this order; any other changes some sizes.
    const auto nodes = static_cast<float>(innerNodeCount);
    const auto group = static_cast<float>(qtbGroupSize);
    const float leavesPerNode = std::max(1.0f, static_cast<float>(leafCount) / nodes);
    const float blocksPerNode = std::min<float>(kMaxQtbBlocksPerNode, (leavesPerNode + group - 1.0f) / group);
    return static_cast<uint32_t>(std::clamp<double>(std::ceil(blocksPerNode * nodes), 1, UINT32_MAX));
}

unsigned structureOffsetWidth(uint64_t treeBytes) {
    return byteWidthOf(divideRoundingUp(treeBytes, kLine));
}

uint64_t bvhComputeSizeForLeaves(uint64_t leafCount, uint64_t innerNodeCount, uint64_t leafStride,
                                 uint64_t geometryCount, uint64_t primitivesPerInnerNode, TreeType treeType,
                                 PrimLeafEncodingMode mode, uint32_t generation) {
    const bool compressed = mode == PrimLeafEncodingMode::kCompressedLeavesGen5;
    const bool instances = treeType == TreeType::kInstanceTree;
    if (generation < kPackedLeavesGen || (!instances && !compressed)) {
        return alignUp(leafStride * leafCount + std::min(innerNodeCount, leafCount) * paddingPerNode(leafStride),
                       kLine);
    }
    const uint64_t leafHeaderBytes = instances || geometryCount < 2 ? kLine : 4 * primitivesPerInnerNode + 60;
    const uint64_t size = (compressed ? kLine : leafStride) * leafCount + leafHeaderBytes * innerNodeCount;
    return alignUp(size + (compressed ? 28 * innerNodeCount + 8 * leafCount : 0), kLine);
}

BVHSize calcRiaBvhSize(const BVHDescriptor& bvh) {
    const uint64_t nodes = bvh.maxInnerNodeCount();
    const uint64_t treeBytes = treeBytesOf(bvh, nodes);
    const uint64_t size = bvh.builderKind == BVHBuilderKind::Medium ? withMediumSections(bvh, treeBytes, nodes)
                                                                    : withSingleTreeSections(bvh, treeBytes, nodes);
    return {bvh.isInstanceStructure() ? withInstanceSections(bvh, size) : withPrimitiveSections(bvh, size), treeBytes};
}

}  // namespace ZQV
