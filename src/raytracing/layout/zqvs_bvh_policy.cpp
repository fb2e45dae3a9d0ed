// The policy decisions of a BVHDescriptor, and the counts that follow from them.
#include "raytracing/layout/zqvs_bvh_descriptor.h"

#include "device/zqvs_process_settings.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <cmath>

namespace ZQV {
namespace {

// Chooses how a structure is built, and bounds the number of nodes and references that the build
// can produce. The `choose...` methods store group sizes, builder, split mode, pairing and leaf
// limits in the descriptor; the counting methods derive their results from these fields and store
// nothing. So the choices must come before the counts, and in order: the builder depends on the
// group sizes, the split mode on the builder, and the wide limits on the pairing. The counts build
// on one another, from primitives through split and keyframe references to leaf nodes and inner
// nodes.
constexpr uint32_t kSmallBuildLimit = 16384;
// Equals 8192 * 16384, the largest product of group count and group size that choosePLOCGroups()
// sets.
constexpr uint32_t kMediumBuildLimit = 1u << 27;
/// With more primitives than this, structures that prefer fast intersection get the slower top-down build.
constexpr uint32_t mediumBuildFastTraceDefaultLimit = 524288;
constexpr uint32_t compactionFragmentThreshold = 262144;
constexpr uint32_t kMaxDepth = 16;
constexpr uint16_t kMaxTrianglesPerLeaf = 4;

/// Values of BVHDescriptor::plocGroupCount, by the bit length of the last primitive's index.
constexpr uint16_t kPLOCGroupCounts[] = {1,    2,    4,    8,    16,   32,   64,   64,  64,   64,
                                         64,   64,   128,  256,  256,  512,  512,  512, 1024, 1024,
                                         1024, 2048, 2048, 2048, 4096, 4096, 8192, 8192};

// Rows are found by the value of a BVHLeafType, so they must keep the order of its enumerators.
struct LeafTypeRow {
    SAHLeafCost cost;
    uint16_t packingCode;
    uint16_t packingCodeForLeastMemory;
};

/// For each BVHLeafType: its SAHLeafCost, then `minPrimitivesPerInnerNode` without and with `isMinimizeMemory()`.
constexpr LeafTypeRow kLeafTypes[] = {
    {{0.5f, 0.5f, 0.5f, 0.1f}, 4, 6},     // Triangle
    {{16.0f, 16.0f, 16.0f, 0.1f}, 5, 7},  // TrianglePair
    {{1.0f, 1.0f, 1.0f, 2.0f}, 3, 5},     // BoundingBox
    {{1.0f, 1.0f, 1.0f, 2.0f}, 3, 3},     // Curve
    {{1.0f, 1.0f, 1.0f, 0.1f}, 3, 5},     // Instance
};
// Catches a leaf type without a row, but not rows in the wrong order.
static_assert(std::size(kLeafTypes) == toUnderlying(BVHLeafType::Instance) + 1);

// For example, 1000 primitives at 4 per node need 250 nodes on the lowest level, then 32, 4 and 1
// above, 287 in all. A count of 0 gives 0.
uint64_t nodesOver(uint64_t count, uint64_t perNode) {
    return wideTreeNodeCount(divideRoundingUp(count, perNode));
}

}  // namespace

void BVHDescriptor::choosePLOCGroups() {
    if (primitiveCount < 2) {
        plocGroupCount = 1;
        plocGroupSize = primitiveCount == 1 ? 16 : 2;
        return;
    }
    const uint32_t last = primitiveCount - 1;
    // Counts beyond the table use its last entry. For 100000 primitives, the last index 99999 has
    // 17 bits, which gives 512; the group size is then 4 * 512 = 2048.
    plocGroupCount = kPLOCGroupCounts[std::min<size_t>(std::bit_width(last), std::size(kPLOCGroupCounts) - 1)];
    plocGroupSize = plocGroupCount * (last < 64 ? 16 : last < 131072 ? 4 : 2);
}

void BVHDescriptor::chooseBuilder() {
    // Returning here leaves `builderKind` at its default, TopDown.
    if (!satisfiesPLOCLimits()) {
        return;
    }
    const bool worthTopDown = !isInstanceStructure() && isFastIntersection() && !isFastBuild() && !isRefittable() &&
                              primitiveCount > mediumBuildFastTraceDefaultLimit;
    if (primitiveCount <= kSmallBuildLimit) {
        builderKind = BVHBuilderKind::Small;
        plocGroupCount = 1;
        plocGroupSize = primitiveCount;
    } else if (!worthTopDown && plocGroupCount * plocGroupSize >= primitiveCount) {
        // satisfiesPLOCLimits() does not limit the number of instances, so the product of the
        // group values does: structures with more than 2^27 instances stay top-down.
        builderKind = BVHBuilderKind::Medium;
    }
}

void BVHDescriptor::chooseSplitMode() {
    // useSpatialSplits() also tests the mode itself, which starts as Spatial. The builder must be
    // final by now, because only top-down builds keep that mode.
    if (!useSpatialSplits()) {
        topDownSplitMode = TopDownSplitMode::Objects;
    }
}

void BVHDescriptor::choosePairing(bool forRefit) {
    if (geometryCount == 0 || leafKind != BVHLeafKind::Triangle) {
        return;
    }
    // Triangles that share an index still share the vertex after it moves. Vertices that merely
    // have equal positions may part, so moving geometry without indices is paired only if vertex
    // matching is always allowed.
    const bool verticesMove = forRefit || isRefittable() || hasMotion;
    if (!verticesMove || allGeometriesIndexed || isVertexMatchingAlwaysAllowed()) {
        trianglePairingMode = TrianglePairingMode::Paired;
    }
}

uint16_t BVHDescriptor::leafPrimitiveLimit() const {
    return hasMotion && isQTBEnabled() ? 12 : 16;
}

void BVHDescriptor::chooseNarrowTopDownLimits() {
    // Leaves of other kinds, and instance structures below the batching threshold, keep both
    // inner-node limits at 0. topDownInnerNodeCount() has a separate formula for that case.
    if (hasTriangleLeaves()) {
        maxPrimitivesPerLeaf = kMaxTrianglesPerLeaf;
        minPrimitivesPerLeaf = maxPrimitivesPerLeaf / 2;
        minPrimitivesPerInnerNode = nodeWidth;
        maxPrimitivesPerInnerNode = leafPrimitiveLimit();
    } else if (isInstanceStructure() && isBatched()) {
        minPrimitivesPerInnerNode = 1;
        maxPrimitivesPerInnerNode = nodeWidth;
    }
    const uint64_t references = temporalReferenceCount();
    // A single reference is handled apart, as there is no logarithm of 0. For 1000 references,
    // floorLog2(999) is 9, so there are 9 / 3 + 2 = 5 levels and the depth is 10, or 15 with
    // motion.
    const uint32_t levels = references == 1 ? 1 : floorLog2(references - 1) / 3 + 2;
    maxDepth = std::min(kMaxDepth, (hasMotion ? 3 : 2) * levels);
}

void BVHDescriptor::chooseWideLimits() {
    maxDepth = primitiveCount == 0 ? 1 : kMaxDepth;
    if (hasTriangleLeaves()) {
        maxPrimitivesPerLeaf = kMaxTrianglesPerLeaf;
        minPrimitivesPerLeaf = builderKind == BVHBuilderKind::TopDown ? maxPrimitivesPerLeaf / 2 : 1;
    }
    // leafTypeIndex() depends on the pairing, so choosePairing() must have run: plain triangles
    // get 4 here, but paired ones get 5.
    const LeafTypeRow& row = kLeafTypes[toUnderlying(leafTypeIndex())];
    minPrimitivesPerInnerNode = isMinimizeMemory() ? row.packingCodeForLeastMemory : row.packingCode;
    maxPrimitivesPerInnerNode = leafPrimitiveLimit();
}

uint32_t BVHDescriptor::bvhBuildFlags() const {
    return usage & (NYQAccelerationStructureUsageRefit | NYQAccelerationStructureUsagePreferFastBuild |
                    NYQAccelerationStructureUsageExtendedLimits);
}

BVHLeafType BVHDescriptor::leafTypeIndex() const {
    switch (leafKind) {
        case BVHLeafKind::Triangle:
        case BVHLeafKind::MotionTriangle: return pairsTriangles() ? BVHLeafType::TrianglePair : BVHLeafType::Triangle;
        case BVHLeafKind::BoundingBox:
        case BVHLeafKind::MotionBoundingBox: return BVHLeafType::BoundingBox;
        case BVHLeafKind::Curve:
        case BVHLeafKind::MotionCurve: return BVHLeafType::Curve;
        case BVHLeafKind::Instance:
        case BVHLeafKind::IndirectInstance: break;
    }
    return BVHLeafType::Instance;
}

bool BVHDescriptor::satisfiesPLOCLimits() const {
    if (isInstanceStructure()) {
        return !hasMotion && !isFastIntersection();
    }
    // The limit also applies to geometries. A structure with 100 primitives in 20000 geometries
    // fails the small limit and is built top-down.
    const uint32_t limit = primitiveCount <= kSmallBuildLimit ? kSmallBuildLimit : kMediumBuildLimit;
    return leafKind <= BVHLeafKind::BoundingBox && primitiveCount <= limit && geometryCount <= limit;
}

bool BVHDescriptor::useSpatialSplits() const {
    // A spatial split puts one primitive into several leaves, so a ray may test it more than once.
    // Hence splits need permission for duplicate invocations.
    return builderKind == BVHBuilderKind::TopDown && topDownSplitMode == TopDownSplitMode::Spatial &&
           leafKind == BVHLeafKind::Triangle && geometryCount != 0 && !hasMotion &&
           allowDuplicateIntersectionFunctionInvocation && isFastIntersection() && !isRefittable() && !isFastBuild();
}

PrimLeafEncodingMode BVHDescriptor::getPrimLeafEncodingMode() const {
    const bool compress = isMinimizeMemory() && pairsTriangles() && !hasMotion && primitiveDataBytes == 0;
    return compress ? PrimLeafEncodingMode::kCompressedPairedLeaves : PrimLeafEncodingMode::kPlainLeaves;
}

bool BVHDescriptor::requiresCompactionMetadata() const {
    if (hasMotion || hasCurveLeaves()) {
        return false;
    }
    return primitiveCount >= compactionFragmentThreshold || builderKind == BVHBuilderKind::Medium ||
           getPrimLeafEncodingMode() != PrimLeafEncodingMode::kPlainLeaves;
}

bool BVHDescriptor::isVertDeduplicationOnPositionEnabled() const {
    // Relies on the enum's order: motion kinds follow the still ones, and the instance kinds come
    // last.
    const bool motionKind = leafKind >= BVHLeafKind::MotionTriangle && !isInstanceStructure();
    return isVertexMatchingAlwaysAllowed() && !isRefittable() && !motionKind;
}

SAHLeafCost BVHDescriptor::getSAHLeafCost() const {
    return kLeafTypes[toUnderlying(leafTypeIndex())].cost;
}

uint32_t BVHDescriptor::splitReferenceCount() const {
    if (!useSpatialSplits()) {
        return primitiveCount;
    }
    // The constant 1.0 makes this a calculation in double, which holds each 32-bit count exactly.
    // With a `splitCapacity` of 1.25, 1000 primitives get room for 250 more.
    const auto added = static_cast<uint64_t>(std::ceil(primitiveCount * (splitCapacity - 1.0)));
    return narrow<uint32_t>(std::min<uint64_t>(geometryLimit(), primitiveCount + added));
}

uint32_t BVHDescriptor::referenceCount() const {
    // Multiplies in 64 bits, then limits the result to 32. With 3 keyframes, 1000 primitives have
    // 2 intervals each and so 2000 references.
    return saturate<uint32_t>(uint64_t{splitReferenceCount()} * (hasKeyframes() ? motionKeyframeCount - 1 : 1));
}

uint64_t BVHDescriptor::temporalReferenceCount() const {
    return uint64_t{leafCount()} << (hasKeyframes() ? temporalSplitShift : 0);
}

uint32_t BVHDescriptor::topDownLeafNodeCapacity() const {
    return divideRoundingUp(leafCount(), minPrimitivesPerLeaf);
}

uint64_t BVHDescriptor::topDownInnerNodeCount() const {
    // The divisor comes from the table in chooseWideLimits(), so those limits must be set before
    // nodes are counted.
    if (sahAwareWideBuild) {
        return nodesOver(temporalReferenceCount(), minPrimitivesPerInnerNode);
    }
    const auto nodesAbove = [this](uint64_t count) {
        return hasKeyframes() ? (4 * count + 1) / 5 : (count * nodeWidth + 2 * nodeWidth - 5) / (2 * nodeWidth - 2);
    };
    if (maxPrimitivesPerInnerNode == 0) {
        return nodesAbove(topDownLeafNodeCapacity());
    }
    // For 1000 still triangles without splits, at least 8 per node give 125 lowest nodes.
    // nodesAbove(125) is (1000 + 11) / 14 = 72, so the total is 197.
    const uint64_t lowestNodes = divideRoundingUp(temporalReferenceCount(), minPrimitivesPerInnerNode);
    return lowestNodes + nodesAbove(lowestNodes);
}

uint64_t BVHDescriptor::mediumInnerNodeCount() const {
    // Groups can be as small as `plocGroupCount` primitives, or as large as `plocGroupSize`. Either case can lead to
    // the most nodes, so calculate both.
    const uint64_t groups = mediumGroupCount();
    // With 100000 plain triangles at 4 per node, 196 groups of 512 need 147 nodes each, 28812 in
    // all. The 49 groups of 2048 need 585 each, 28665 in all, so here the small groups decide.
    const uint64_t inSmallGroups = nodesOver(plocGroupCount, minPrimitivesPerInnerNode) * groups;
    const uint64_t inLargeGroups =
        nodesOver(plocGroupSize, minPrimitivesPerInnerNode) * divideRoundingUp(primitiveCount, plocGroupSize);
    return nodesOver(groups, 3) + groups + std::max(inSmallGroups, inLargeGroups);
}

uint64_t BVHDescriptor::maxInnerNodeCount() const {
    const uint64_t count = builderKind == BVHBuilderKind::TopDown ? topDownInnerNodeCount()
                           : builderKind == BVHBuilderKind::Small ? nodesOver(primitiveCount, minPrimitivesPerInnerNode)
                                                                  : mediumInnerNodeCount();
    // Even an empty structure needs a root node.
    return std::max<uint64_t>(count, 1);
}

uint32_t BVHDescriptor::mediumGroupCount() const {
    return divideRoundingUp(primitiveCount, plocGroupCount);
}

unsigned BVHDescriptor::leafReferenceShift(uint32_t count) const {
    // 16 geometries and 2048 primitives take 4 + 11 bits, which fit into 2 bytes; 256 and 8388608
    // take 8 + 23 bits, which fit into 4. Both limits must hold, so 17 geometries need 4 bytes
    // even with few primitives.
    if (geometryCount <= 16 && count <= 2048) {
        return 1;
    }
    return geometryCount <= 256 && count <= 8388608 ? 2 : 3;
}

uint64_t wideTreeNodeCount(uint64_t count) {
    return count < 2 ? count : count + wideTreeNodeCount(divideRoundingUp(count, BVHDescriptor::nodeWidth));
}

}  // namespace ZQV
