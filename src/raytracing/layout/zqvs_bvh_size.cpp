/*
 * Computes from a BVHDescriptor how many bytes an acceleration structure takes. calcRiaBvhSize
 * starts from the largest inner node count, sums header, nodes, leaves, motion data and compressed
 * leaf blocks into the tree size, and then passes a running size through the sections of the
 * builder kind and those for instances or primitives. These steps align the running size as they
 * go, so their order affects the result. Nothing here keeps state between calls.
 */
#include "raytracing/layout/zqvs_bvh_size.h"

#include "raytracing/layout/zqvs_bvh_format.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <cmath>

namespace ZQV {
namespace {

/// The sizes of nodes, compressed leaf blocks and most sections are multiples of this.
constexpr uint64_t kLine = 64;
constexpr uint64_t kHeaderBytes = 128;
constexpr uint64_t kMotionNodeBytes = 128;
constexpr uint64_t kMaxQtbBlocksPerNode = 4;
constexpr uint64_t kSubtreeHeaderBytes = 80;

struct LeafRow {
    uint32_t stride;
    uint32_t strideWithData;
    uint32_t qtbGroupSize;
};

/// Indexed by LeafTypeCode. Instances have no per-primitive data.
constexpr LeafRow kLeafRows[] = {
    {48, 64, 4}, {96, 96, 3}, {64, 96, 4}, {128, 128, 2}, {48, 48, 0},
    {64, 96, 0}, {32, 32, 0}, {32, 48, 0}, {128, 0, 0},   {48, 0, 0},
};
static_assert(std::size(kLeafRows) == 2 * (toUnderlying(BVHLeafType::Instance) + 1));

LeafTypeCode leafTypeCodeOf(const BVHDescriptor& bvh) {
    // Kinds and motion variants alternate, so kind 1 gives code 2, or 3 with motion. A structure
    // without geometries gets the even code even if it has motion.
    return LeafTypeCode{2u * toUnderlying(bvh.leafTypeIndex()) + (bvh.hasMotion && bvh.geometryCount != 0)};
}

/// The most bytes that can stay unused between a node's last leaf and the next multiple of 64 bytes.
uint64_t paddingPerNode(uint64_t stride) {
    // A stride of 96 returns 96 % 64 = 32: three such leaves end at byte 288, 32 bytes before 320.
    // Strides of 64 and 128 leave no gap.
    return stride % kLine == 0 ? 0 : stride < kLine / 2 ? kLine - stride : std::bit_floor(stride % kLine);
}

uint64_t leafAreaBytes(const BVHDescriptor& bvh, const LeafFormat& leaves, uint64_t nodes) {
    if (bvh.hasCurveLeaves() && usesCoarseCurveLeaves(bvh)) {
        // Each leaf takes whole lines here, so there is no padding per node. A stride of 32 gives
        // 64 + 64 = 128 bytes per leaf.
        return (alignUp<uint64_t>(leaves.stride, kLine) + kLine) * bvh.leafCount();
    }
    return bvhComputeSizeForLeaves(bvh.leafCount(), nodes, leaves.stride);
}

uint64_t motionBytes(const BVHDescriptor& bvh, uint64_t nodes) {
    // `nodes` must be at least 1, since the unsigned subtraction would wrap at 0. Five nodes take
    // two lines, 128 bytes.
    const uint64_t timeBounds = kLine * ((nodes - 1) / 2);
    if (bvh.isRefittable()) {
        return timeBounds;
    }
    // The max keeps a configured minimum of 0 from becoming the divisor.
    const uint64_t lowestNodes =
        divideRoundingUp(bvh.leafCount(), std::max<uint32_t>(bvh.minPrimitivesPerInnerNode, 1));
    return timeBounds + kMotionNodeBytes * std::min(lowestNodes, nodes);
}

uint64_t qtbBlocks(const BVHDescriptor& bvh, const LeafFormat& leaves, uint64_t nodes) {
    if (bvh.builderKind != BVHBuilderKind::TopDown || bvh.sahAwareWideBuild) {
        return qtbBlockCount(bvh.leafCount(), saturate<uint32_t>(nodes), leaves.qtbGroupSize);
    }
    const uint64_t perLeaf = divideRoundingUp<uint64_t>(bvh.maxPrimitivesPerLeaf, leaves.qtbGroupSize);
    // Both products are upper bounds, one from leaf nodes and one from inner nodes, so the smaller
    // is enough. Ten primitives in groups of 4 need 3 blocks per leaf.
    return std::min(std::min(perLeaf, kMaxQtbBlocksPerNode) * bvh.topDownLeafNodeCapacity(),
                    divideRoundingUp(bvh.leafCount(), bvh.minPrimitivesPerInnerNode) * kMaxQtbBlocksPerNode);
}

uint64_t treeBytesOf(const BVHDescriptor& bvh, uint64_t nodes) {
    const LeafFormat leaves = leafFormatOf(bvh);
    uint64_t size = kHeaderBytes + kLine * nodes;
    if (bvh.geometryCount != 0) {
        size += leafAreaBytes(bvh, leaves, nodes) + (bvh.hasKeyframes() ? motionBytes(bvh, nodes) : 0);
    }
    // The blocks are counted only if they are enabled, because leaf kinds without them have a
    // group size of 0, which would become a divisor.
    return size + (bvh.isQTBEnabled() ? kLine * qtbBlocks(bvh, leaves, nodes) : 0);
}

/// Adds the size of the tables that follow a tree of BVHBuilderKind::Medium. The tables describe the tree's subtrees:
/// one for each group of primitives, and one that joins these groups.
uint64_t withMediumSections(const BVHDescriptor& bvh, uint64_t size, uint64_t nodes) {
    const uint64_t groups = bvh.mediumGroupCount();
    const uint64_t subtrees = groups + 1;
    // Three groups make four subtrees, which add 3 * 64 + 4 * 8 = 224 bytes before rounding.
    size = alignUp(size + kLine * groups + 8 * subtrees, kLine);
    if (bvh.requiresCompactionMetadata()) {
        size = alignUp(size + kSubtreeHeaderBytes * subtrees + 12 * nodes, kLine);
    }
    if (bvh.isRefittable()) {
        size += kSubtreeHeaderBytes * subtrees + 2 * nodes;
    }
    // The result may lie off a 64-byte boundary. The sections that calcRiaBvhSize adds next
    // restore the alignment.
    return size + 32 * subtrees;
}

uint64_t withSingleTreeSections(const BVHDescriptor& bvh, uint64_t treeBytes, uint64_t nodes) {
    uint64_t size = treeBytes;
    if (bvh.requiresCompactionMetadata()) {
        // The record per node grows from 12 to 20 bytes once the tree takes 65535 units of 64
        // bytes, just under 4 MiB.
        const uint64_t bytesPerNode = divideRoundingUp(treeBytes, kLine) < UINT16_MAX ? 12 : 20;
        size = alignUp(size + alignDown(bytesPerNode * nodes + kSubtreeHeaderBytes + 3, 8), kLine);
    }
    if (!bvh.isRefittable()) {
        return size;
    }
    if (bvh.builderKind == BVHBuilderKind::Small) {
        return size + alignUp(kSubtreeHeaderBytes + 2 * nodes, kLine);
    }
    // Each node has one offset, whose width follows from the tree's size. Five offsets of 3 bytes
    // take 15 bytes, rounded up to 16.
    return size + sizeof(BVHRefitHeader) + alignUp(structureOffsetWidth(treeBytes) * nodes, 8);
}

uint64_t withInstanceSections(const BVHDescriptor& bvh, uint64_t size) {
    const uint64_t instances = bvh.instanceCount;
    const uint64_t transforms = bvh.hasMotion ? bytesOf(bvh.motionTransformCount, bvh.motionTransformStride)
                                              : kPackedTransformBytes * instances;
    // Three instances add 16 * 3 + 80 = 128 bytes after the transforms.
    return alignUp(size + transforms, kLine) + alignUp(16 * instances + 80, kLine);
}

uint64_t withPrimitiveSections(const BVHDescriptor& bvh, uint64_t size) {
    if (bvh.hasCurveLeaves()) {
        size = alignUp(size, kControlPointBytes) + bvh.controlPointBytes();
    }
    if (bvh.primitiveDataBytes != 0) {
        size = alignUp(size, 32) + bvh.primitiveDataBytes;
    }
    // Nine geometries take 72 bytes, rounded up to 128, behind a fixed block of 128 bytes.
    return alignUp(size, kLine) + 128 + alignUp(uint64_t{8} * bvh.geometryCount, kLine);
}

}  // namespace

uint32_t leafStrideOf(LeafTypeCode code, bool hasPrimitiveData) {
    const LeafRow& row = kLeafRows[toUnderlying(code)];
    // The instance rows hold 0 for the stride with data, so an instance structure must come with
    // `primitiveDataBytes` of 0.
    return hasPrimitiveData ? row.strideWithData : row.stride;
}

LeafFormat leafFormatOf(const BVHDescriptor& bvh) {
    const LeafTypeCode code = leafTypeCodeOf(bvh);
    return {code, leafStrideOf(code, bvh.primitiveDataBytes != 0), kLeafRows[toUnderlying(code)].qtbGroupSize};
}

bool usesCoarseCurveLeaves(const BVHDescriptor& bvh) {
    return !bvh.isRefittable() && !bvh.isMinimizeMemory() && !bvh.hasKeyframes();
}

uint32_t qtbBlockCount(uint32_t leafCount, uint32_t innerNodeCount, uint32_t qtbGroupSize) {
    // Calculate in single precision and in this order, as the kernels do, since both results must be the same.
    const auto nodes = static_cast<float>(innerNodeCount);
    const auto group = static_cast<float>(qtbGroupSize);
    const float leavesPerNode = std::max(1.0f, static_cast<float>(leafCount) / nodes);
    const float blocksPerNode = std::min<float>(kMaxQtbBlocksPerNode, (leavesPerNode + group - 1.0f) / group);
    // For 100 leaves, 10 nodes and groups of 4, (10 + 3) / 4 = 3.25 blocks per node give 32.5, so
    // 33 blocks. With 0 nodes the product is 0 and the clamp returns 1. The clamp works in double
    // because a float cannot hold UINT32_MAX exactly.
    return static_cast<uint32_t>(std::clamp<double>(std::ceil(blocksPerNode * nodes), 1, UINT32_MAX));
}

unsigned structureOffsetWidth(uint64_t treeBytes) {
    return byteWidthOf(divideRoundingUp(treeBytes, kLine));
}

uint64_t bvhComputeSizeForLeaves(uint64_t leafCount, uint64_t innerNodeCount, uint64_t leafStride) {
    // No more nodes than there are leaves can hold a leaf and need padding. Five leaves of 96
    // bytes under eight nodes take 480 + 5 * 32 = 640 bytes.
    return alignUp(leafStride * leafCount + std::min(innerNodeCount, leafCount) * paddingPerNode(leafStride), kLine);
}

BVHSize calcRiaBvhSize(const BVHDescriptor& bvh) {
    const uint64_t nodes = bvh.maxInnerNodeCount();
    const uint64_t treeBytes = treeBytesOf(bvh, nodes);
    const uint64_t size = bvh.builderKind == BVHBuilderKind::Medium ? withMediumSections(bvh, treeBytes, nodes)
                                                                    : withSingleTreeSections(bvh, treeBytes, nodes);
    return {bvh.isInstanceStructure() ? withInstanceSections(bvh, size) : withPrimitiveSections(bvh, size), treeBytes};
}

}  // namespace ZQV
