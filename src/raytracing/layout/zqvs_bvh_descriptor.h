// An acceleration-structure descriptor's counts, formats and addresses, and how to build it. Owns none of the buffers.
#pragma once

#include <nyxel/acceleration_structure_descriptor.h>

#include "support/zqvs_math.h"

namespace ZQV {

/// Top-down builds of at least this many primitives bin them in batches.
constexpr uint32_t batchingThreshold = 2048;

constexpr uint32_t kPackedTransformBytes = 48;
constexpr uint32_t kComponentTransformBytes = 64;
/// The size of a control point in a structure: a position and a radius.
constexpr uint32_t kControlPointBytes = 16;

/// A size larger than any memory. Several such sizes can be added without overflow.
inline constexpr uint64_t kVastSize = uint64_t{1} << 60;

/// The product, limited to kVastSize.
constexpr uint64_t bytesOf(uint64_t count, uint64_t elementSize) {
    const CheckedSize size = CheckedSize(count) * elementSize;
    return size.fitsIn(kVastSize) ? *size.value() : kVastSize;
}

/// Small and medium builds cluster bottom-up (PLOC).
enum class BVHBuilderKind : uint32_t { TopDown, Small, Medium };

/// The kinds before `Instance` are in the order of descriptors::AnyGeometry.
enum class BVHLeafKind : uint8_t {
    Triangle,
    BoundingBox,
    Curve,
    MotionTriangle,
    MotionBoundingBox,
    MotionCurve,
    Instance,
    IndirectInstance,
};

/// What a leaf holds. LeafTypeCode has two values for each, without and with motion, in this order.
enum class BVHLeafType : uint8_t { Triangle, TrianglePair, BoundingBox, Curve, Instance };

enum class TopDownSplitMode : uint8_t { Objects = 2, Spatial = 3 };
enum class TrianglePairingMode : uint8_t { None = 0, Paired = 2 };
enum class PrimLeafEncodingMode : uint8_t { kPlainLeaves, kCompressedPairedLeaves };

struct SAHLeafCost {
    float primitiveCost;
    float upperSubtreePrimitiveCost;
    float binningPrimitiveCost;
    float traversalCost;
};

struct BVHDescriptor {
    /// Reports mistakes in `source`, but never fails.
    BVHDescriptor(const NYQAccelerationStructureDescriptor& source, bool forRefit);

    bool isRefittable() const { return usage & NYQAccelerationStructureUsageRefit; }
    bool isFastBuild() const { return usage & NYQAccelerationStructureUsagePreferFastBuild; }
    bool isExtendedLimits() const { return usage & NYQAccelerationStructureUsageExtendedLimits; }
    bool isFastIntersection() const { return usage & NYQAccelerationStructureUsagePreferFastIntersection; }
    bool isMinimizeMemory() const { return usage & NYQAccelerationStructureUsageMinimizeMemory; }
    /// The bits of `usage` that kernels and trace events get.
    uint32_t bvhBuildFlags() const;

    BVHLeafType leafTypeIndex() const;
    bool isInstanceStructure() const { return leafKind >= BVHLeafKind::Instance; }
    /// Also true for a structure without geometry.
    bool hasTriangleLeaves() const {
        return leafKind == BVHLeafKind::Triangle || leafKind == BVHLeafKind::MotionTriangle;
    }
    bool hasCurveLeaves() const { return leafKind == BVHLeafKind::Curve || leafKind == BVHLeafKind::MotionCurve; }
    bool pairsTriangles() const { return trianglePairingMode == TrianglePairingMode::Paired; }
    /// If true, each primitive gets a leaf for each interval between two keyframes.
    bool hasKeyframes() const { return isPrimitiveStructure && motionKeyframeCount >= 2; }

    /// Whether instances refer to structures by resource identifier.
    bool hasIndirectInstanceType() const {
        return instanceDescriptorType == NYQAccelerationStructureInstanceDescriptorType::Indirect ||
               instanceDescriptorType == NYQAccelerationStructureInstanceDescriptorType::IndirectMotion;
    }
    bool hasRowMajorInstances() const { return instanceTransformationMatrixLayout == NYQMatrixLayout::RowMajor; }
    bool hasComponentTransforms() const { return motionTransformType == NYQTransformType::Component; }
    bool hasExtendedLeaves() const { return hasMotion || isExtendedLimits(); }
    /// The bits that an instance's mask may have.
    uint32_t extendedLimitsMask() const { return isExtendedLimits() ? UINT32_MAX : UINT8_MAX; }
    /// The bytes of an instance's bounds in scratch memory.
    uint32_t instanceBoundsStride() const { return hasMotion ? 56 : 24; }
    /// The size of the structure's copy of all control points, for all keyframes.
    uint64_t controlPointBytes() const {
        return bytesOf(uint64_t{std::max(motionKeyframeCount, 1u)} * controlPointCount, kControlPointBytes);
    }
    uint32_t motionTransformSize() const {
        return hasComponentTransforms() ? kComponentTransformBytes : kPackedTransformBytes;
    }
    /// The size of the structure's copy of primitive data, control points or motion transforms. 0 if not yet known.
    uint64_t copiedBytes() const {
        if (isInstanceStructure()) {
            const bool countIsKnown = leafKind == BVHLeafKind::Instance;
            return hasMotion && countIsKnown ? bytesOf(motionTransformCount, motionTransformSize()) : 0;
        }
        return controlPointBytes() + primitiveDataBytes;
    }

    bool satisfiesPLOCLimits() const;
    bool isBatched() const { return primitiveCount >= batchingThreshold; }
    bool useSpatialSplits() const;
    /// Whether compressed (QTB) leaf blocks are used.
    bool isQTBEnabled() const { return hasTriangleLeaves(); }
    bool qtbHoldsKeyframes() const { return isQTBEnabled() && (geometryCount == 0 || motionKeyframeCount < 3); }
    /// Whether compressed leaf blocks repeat the vertices that triangles share.
    bool getForceNonIndexedFallback() const { return isRefittable() || isFastBuild(); }
    PrimLeafEncodingMode getPrimLeafEncodingMode() const;
    bool requiresCompactionMetadata() const;
    bool isVertDeduplicationOnPositionEnabled() const;
    SAHLeafCost getSAHLeafCost() const;

    /// The upper limit for the number of geometries, and for the number of primitives after spatial splits.
    uint32_t geometryLimit() const { return isExtendedLimits() ? 0x3FFFFFFF : 0x0FFFFFFF; }
    /// The number of primitives, with room for those that spatial splits add.
    uint32_t splitReferenceCount() const;
    /// The sum of splitReferenceCount() over all intervals between two keyframes.
    uint32_t referenceCount() const;
    uint32_t leafCount() const { return referenceCount() != 0 ? referenceCount() : 1; }
    /// The number of leaves if each leaf of a moving primitive is split into time intervals. At least 1.
    uint64_t temporalReferenceCount() const;
    uint32_t topDownLeafNodeCapacity() const;
    uint64_t maxInnerNodeCount() const;
    /// The most groups into which a medium build can split the primitives. Despite its name, `plocGroupCount` is the
    /// least number of primitives in a group.
    uint32_t mediumGroupCount() const;
    /// Log2 of the size, in bytes, of a leaf reference, which holds a geometry's index and a primitive's index below
    /// `count`.
    unsigned leafReferenceShift(uint32_t count) const;
    /// 0, 1 or 2 for leaf references of 2, 4 or 8 bytes. Several kernels have a variant for each size.
    uint32_t sizeClass() const { return leafReferenceShift(primitiveCount) - 1; }

    uint32_t maxDepth = 16;
    BVHBuilderKind builderKind = BVHBuilderKind::TopDown;
    TopDownSplitMode topDownSplitMode = TopDownSplitMode::Spatial;
    uint8_t temporalSplitShift = 1;  ///< Log2 of how many time intervals a moving primitive's leaf may be split into.
    static constexpr uint8_t nodeWidth = 8;
    TrianglePairingMode trianglePairingMode = TrianglePairingMode::None;
    BVHLeafKind leafKind = BVHLeafKind::Triangle;
    uint16_t minPrimitivesPerLeaf = 1;
    uint16_t maxPrimitivesPerLeaf = 1;
    /// The kernels need a value from 3 to 7. Only top-down builds with motion or curves can have other values.
    uint16_t minPrimitivesPerInnerNode = 0;
    uint16_t maxPrimitivesPerInnerNode = 0;
    uint32_t usage;

    bool hasMotion = false;
    bool isPrimitiveStructure = false;
    bool allGeometriesIndexed = true;
    bool allowDuplicateIntersectionFunctionInvocation = true;
    bool hasMotionPrimitives = false;
    bool sahAwareWideBuild = false;
    bool classicPrimitiveDescriptor = false;
    bool uniformGeometryAttributes = false;  ///< All geometries agree in opacity and function-table offset.
    bool motionGeometry = false;

    uint32_t primitiveCount = 0;  ///< For an instance structure, the number of instances.
    uint32_t controlPointCount = 0;
    uint32_t geometryCount = 0;
    uint32_t maxGeometryPrimitiveCount = 0;
    uint32_t instanceCount = 0;
    uint32_t motionTransformCount = 0;
    GpuAddress instanceCountBufferAddress = 0;
    GpuAddress instanceDescriptorBufferAddress = 0;
    uint64_t instanceDescriptorStride = 0;
    GpuAddress motionTransformBufferAddress = 0;
    GpuAddress motionTransformCountBufferAddress = 0;
    uint64_t motionTransformStride = 0;
    NYQAccelerationStructureInstanceDescriptorType instanceDescriptorType{};
    NYQMatrixLayout instanceTransformationMatrixLayout{};
    NYQTransformType motionTransformType{};

    uint64_t primitiveDataBytes = 0;
    uint64_t maxPrimitiveDataElementSize = 0;
    uint64_t indexBytes = 0;  ///< The size of the builder's copy of the triangle indices.
    uint32_t motionKeyframeCount = 1;
    uint32_t plocGroupCount = 8192;
    uint32_t plocGroupSize = 16384;
    NYQMotionBorderMode motionStartBorderMode{};
    NYQMotionBorderMode motionEndBorderMode{};
    float motionStartTime = 0.0f;
    float motionEndTime = 1.0f;
    float splitCapacity = 1.0f;  ///< The factor by which spatial splits may raise the primitive count.

private:
    void choosePLOCGroups();
    void chooseBuilder();
    void chooseSplitMode();
    void choosePairing(bool forRefit);
    uint16_t leafPrimitiveLimit() const;
    void chooseNarrowTopDownLimits();
    void chooseWideLimits();
    uint64_t topDownInnerNodeCount() const;
    uint64_t mediumInnerNodeCount() const;
};

/// The number of all nodes in an 8-ary tree with `count` nodes on its lowest level.
uint64_t wideTreeNodeCount(uint64_t count);

/// The size of the narrowest index or offset field that holds the value: 1, 2, 3, 4 or 8 bytes.
unsigned byteWidthOf(uint64_t largestValue);

uint64_t pairedIndexBytes(uint64_t triangleCount, uint64_t bytesPerIndex);

/// The size of one element of per-primitive data in an acceleration structure.
uint64_t alignedPrimitiveDataElementSize(uint64_t elementSize);
/// The size of one geometry's per-primitive data in an acceleration structure.
uint64_t primitiveDataBlockSize(uint32_t primitiveCount, uint64_t elementSize);

template <class Memory>
uint64_t primitiveCountOf(const descriptors::Triangles<Memory>& geometry) {
    return geometry.triangleCount;
}
template <class Memory>
uint64_t primitiveCountOf(const descriptors::BoundingBoxes<Memory>& geometry) {
    return geometry.boundingBoxCount;
}
template <class Memory>
uint64_t primitiveCountOf(const descriptors::Curves<Memory>& geometry) {
    return geometry.segmentCount;
}

/// Calls the visitor with each geometry descriptor. Replaces descriptors of another class than the first by empty ones.
template <class Memory, class Visitor>
void forEachGeometry(const descriptors::PrimitiveStructure<Memory>& structure, Visitor&& visitor) {
    if (structure.geometryDescriptors.empty()) {
        return;
    }
    const auto visitAllAs = [&]<class Kind>(const Kind&) {
        const Kind empty;
        for (const auto& any : structure.geometryDescriptors) {
            const Kind* geometry = std::get_if<Kind>(&any);
            visitor(geometry ? *geometry : empty);
        }
    };
    std::visit(visitAllAs, structure.geometryDescriptors.front());
}

}  // namespace ZQV
