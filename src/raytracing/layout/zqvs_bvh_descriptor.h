// The builder's own flat copy of an acceleration-structure descriptor, with every build-policy decision already taken.
// Sizes, scratch layouts and kernel records are all derived from it. It owns nothing.
#pragma once

#include <nyxel/acceleration_structure_descriptor.h>

#include "support/zqvs_math.h"

namespace ZQV {

/// Builds of at least this many references are binned in batches.
constexpr uint32_t batchingThreshold = 2048;

constexpr uint32_t kPackedTransformBytes = 48;
constexpr uint32_t kComponentTransformBytes = 64;
/// A position and a radius, in the structure's copy.
constexpr uint32_t kControlPointBytes = 16;

/// More bytes than any memory has. Several such sizes can be added without overflow.
inline constexpr uint64_t kVastSize = uint64_t{1} << 60;

/// At most kVastSize.
constexpr uint64_t bytesOf(uint64_t count, uint64_t elementSize) {
    const CheckedSize size = CheckedSize(count) * elementSize;
    return size.fitsIn(kVastSize) ? *size.value() : kVastSize;
}

/// Small and medium builds cluster bottom-up (PLOC).
enum class BVHBuilderKind : uint32_t { TopDown, Small, Medium };

/// The geometry kinds are in the order of the interface's geometry descriptors.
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

/// What a leaf holds, with or without motion. The kernels have two codes for each, in this order.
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
    /// Problems go to the failure reporter, and construction continues.
    BVHDescriptor(const NYQAccelerationStructureDescriptor& source, bool forRefit);

    bool isRefittable() const { return usage & NYQAccelerationStructureUsageRefit; }
    bool isFastBuild() const { return usage & NYQAccelerationStructureUsagePreferFastBuild; }
    bool isExtendedLimits() const { return usage & NYQAccelerationStructureUsageExtendedLimits; }
    bool isFastIntersection() const { return usage & NYQAccelerationStructureUsagePreferFastIntersection; }
    bool isMinimizeMemory() const { return usage & NYQAccelerationStructureUsageMinimizeMemory; }
    /// The usage bits that kernels and trace events are given.
    uint32_t bvhBuildFlags() const;

    BVHLeafType leafTypeIndex() const;
    bool isInstanceStructure() const { return leafKind >= BVHLeafKind::Instance; }
    /// True of a structure without geometry too.
    bool hasTriangleLeaves() const {
        return leafKind == BVHLeafKind::Triangle || leafKind == BVHLeafKind::MotionTriangle;
    }
    bool hasCurveLeaves() const { return leafKind == BVHLeafKind::Curve || leafKind == BVHLeafKind::MotionCurve; }
    bool pairsTriangles() const { return trianglePairingMode == TrianglePairingMode::Paired; }
    /// Whether a primitive is referenced once for each span between two keyframes.
    bool hasKeyframes() const { return isPrimitiveStructure && motionKeyframeCount >= 2; }

    /// Whether instances name their structures by resource identifier.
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
    /// Of the structure's copy, for all keyframes.
    uint64_t controlPointBytes() const {
        return bytesOf(uint64_t{std::max(motionKeyframeCount, 1u)} * controlPointCount, kControlPointBytes);
    }
    /// In the structure's copy.
    uint32_t motionTransformSize() const {
        return hasComponentTransforms() ? kComponentTransformBytes : kPackedTransformBytes;
    }
    /// The least that a build or a refit copies into the structure as it is.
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

    /// The most geometries, and the most references that splits may make.
    uint32_t geometryLimit() const { return isExtendedLimits() ? 0x3FFFFFFF : 0x0FFFFFFF; }
    /// The primitives, with room for those that spatial splits add.
    uint32_t splitReferenceCount() const;
    /// The split references of all keyframe spans, as the kernels count them.
    uint32_t referenceCount() const;
    uint32_t leafCount() const { return referenceCount() != 0 ? referenceCount() : 1; }
    /// The references after temporal subdivision; at least 1.
    uint64_t temporalReferenceCount() const;
    uint32_t topDownLeafNodeCapacity() const;
    uint64_t maxInnerNodeCount() const;
    /// How many groups of `plocGroupCount` primitives a medium build clusters.
    uint32_t mediumGroupCount() const;
    /// Log2 of the bytes that name a geometry and one of `count` primitives.
    unsigned leafReferenceShift(uint32_t count) const;
    /// 0, 1 or 2. Several kernels have a form for each width of a leaf reference.
    uint32_t sizeClass() const { return leafReferenceShift(primitiveCount) - 1; }

    uint32_t maxDepth = 16;
    BVHBuilderKind builderKind = BVHBuilderKind::TopDown;
    TopDownSplitMode topDownSplitMode = TopDownSplitMode::Spatial;
    uint8_t temporalSplitShift = 1;  ///< Log2 of the temporal subdivision of motion leaves.
    static constexpr uint8_t nodeWidth = 8;
    TrianglePairingMode trianglePairingMode = TrianglePairingMode::None;
    BVHLeafKind leafKind = BVHLeafKind::Triangle;
    uint16_t minPrimitivesPerLeaf = 1;
    uint16_t maxPrimitivesPerLeaf = 1;
    uint16_t minPrimitivesPerInnerNode = 0;  ///< Except in narrow top-down builds, the leaf packing code, 3 to 7.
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

    uint32_t primitiveCount = 0;  ///< Of an instance structure, its instances.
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
    uint64_t indexBytes = 0;  ///< Room for the builder's copy of the triangle indices.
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

/// The nodes of a complete 8-ary reduction of `count` nodes, these included.
uint64_t wideTreeNodeCount(uint64_t count);

/// The bytes of the narrowest index or offset field that holds the value: 1, 2, 3, 4 or 8.
unsigned byteWidthOf(uint64_t largestValue);

/// The room that the indices of one geometry take once its triangles are paired.
uint64_t pairedIndexBytes(uint64_t triangleCount, uint64_t bytesPerIndex);

/// The size of one element of per-primitive data in the builder's copy.
uint64_t alignedPrimitiveDataElementSize(uint64_t elementSize);
/// The room that one geometry's per-primitive data takes in the builder's copy.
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

/// Calls the visitor with each geometry as the class of the first. One of another class counts as an empty geometry.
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
