// Reads the interface's descriptors into a BVHDescriptor.
#include "raytracing/layout/zqvs_bvh_descriptor.h"

#include "platform/system/log.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

using namespace descriptors;
using InstanceType = NYQAccelerationStructureInstanceDescriptorType;

// Index blocks and primitive-data blocks are rounded up to this. It is also the largest alignment
// that an element of primitive data gets.
constexpr uint64_t kBlockAlignment = 32;
/// A leaf with a pair of triangles has four indices. In the worst case, no two triangles share an edge, and each has a
/// leaf of its own.
constexpr uint64_t kIndicesPerLeaf = 4;

// Shared by direct and indirect instance structures; for the latter, `instances` and `transforms`
// are upper limits, and the true counts come from buffers. Each instance counts as one primitive
// of a single geometry. Counts that don't fit in 32 bits are clamped, not wrapped.
template <class Memory>
void readInstances(BVHDescriptor& bvh, const Instances<Memory>& source, uint64_t instances, uint64_t transforms) {
    bvh.allGeometriesIndexed = false;
    bvh.geometryCount = 1;
    bvh.instanceCount = bvh.primitiveCount = bvh.maxGeometryPrimitiveCount = saturate<uint32_t>(instances);
    bvh.instanceDescriptorBufferAddress = source.instanceDescriptorBuffer.address();
    bvh.instanceDescriptorType = source.instanceDescriptorType;
    bvh.instanceDescriptorStride = saturate<uint32_t>(source.instanceDescriptorStride);
    // A stride of zero stands for tightly packed descriptors, but only outside the classic
    // interface; a classic zero is kept as it is.
    if (!Memory::kIsClassic && bvh.instanceDescriptorStride == 0) {
        bvh.instanceDescriptorStride = NYQAccelerationStructureInstanceDescriptorSize(source.instanceDescriptorType);
    }
    bvh.instanceTransformationMatrixLayout = source.instanceTransformationMatrixLayout;

    // Classic structures with the Motion type are added by the caller, which must do so after this
    // assignment.
    bvh.hasMotion = source.instanceDescriptorType == InstanceType::IndirectMotion;
    bvh.motionTransformCount = saturate<uint32_t>(transforms);
    bvh.motionTransformBufferAddress = source.motionTransformBuffer.address();
    bvh.motionTransformType = source.motionTransformType;
    bvh.motionTransformStride = saturate<uint32_t>(source.motionTransformStride);
    if (bvh.motionTransformStride == 0) {
        bvh.motionTransformStride = bvh.motionTransformSize();
    }
}

template <class Memory>
void read(BVHDescriptor& bvh, const InstanceStructure<Memory>& source) {
    bvh.leafKind = BVHLeafKind::Instance;
    readInstances(bvh, source, source.instanceCount, source.motionTransformCount);
    bvh.hasMotion |= Memory::kIsClassic && source.instanceDescriptorType == InstanceType::Motion;
}

template <class Memory>
void read(BVHDescriptor& bvh, const IndirectInstanceStructure<Memory>& source) {
    bvh.leafKind = BVHLeafKind::IndirectInstance;
    readInstances(bvh, source, source.maxInstanceCount, source.maxMotionTransformCount);
    bvh.instanceCountBufferAddress = source.instanceCountBuffer.address();
    // If the application gives no buffer for the number of transforms, there are as many as instances.
    const GpuAddress transformCount = source.motionTransformCountBuffer.address();
    bvh.motionTransformCountBufferAddress = transformCount != 0 ? transformCount : bvh.instanceCountBufferAddress;
}

void checkSingleKeyframe(uint64_t keyframes, const char* geometryClass) {
    if (keyframes != 1) {
        sys::reportFailure(
            "Motion keyframe count mismatch in NYQPrimitiveAccelerationStructureDescriptor "
            "(NYQPrimitiveAccelerationStructureDescriptor has %lu keyframes and %s which can have only one keyframe).",
            keyframes, geometryClass);
    }
}

// Motion geometries carry one buffer per keyframe: a structure with 3 keyframes and a geometry
// with 2 vertex buffers is reported.
void checkKeyframeBuffers(uint64_t keyframes, uint64_t buffers, const char* subject) {
    if (keyframes != buffers) {
        sys::reportFailure(
            "Motion keyframe count mismatch in NYQPrimitiveAccelerationStructureDescriptor "
            "(NYQPrimitiveAccelerationStructureDescriptor has %lu keyframes and %s has %lu keyframes).",
            keyframes, subject, buffers);
    }
}

/// Reports a geometry that hasn't as many keyframes as its structure.
template <class Kind>
void checkKeyframes(const Kind& geometry, uint64_t keyframes) {
    // The branches compare exact types, so a geometry kind that isn't listed passes without a
    // check.
    if constexpr (std::is_same_v<Kind, NYQAccelerationStructureTriangleGeometryDescriptor>) {
        checkSingleKeyframe(keyframes, "NYQAccelerationStructureTriangleGeometryDescriptor");
    } else if constexpr (std::is_same_v<Kind, NYQAccelerationStructureBoundingBoxGeometryDescriptor>) {
        checkSingleKeyframe(keyframes, "NYQAccelerationStructureBoundingBoxGeometryDescriptor");
    } else if constexpr (std::is_same_v<Kind, NYQAccelerationStructureCurveGeometryDescriptor>) {
        checkSingleKeyframe(keyframes, "NYQAccelerationStructureCurveGeometryDescriptor");
    } else if constexpr (std::is_same_v<Kind, NYQAccelerationStructureMotionTriangleGeometryDescriptor>) {
        checkKeyframeBuffers(keyframes, geometry.vertexBuffers.size(),
                             "one of the NYQAccelerationStructureMotionTriangleGeometryDescriptor");
    } else if constexpr (std::is_same_v<Kind, NYQAccelerationStructureMotionCurveGeometryDescriptor>) {
        checkKeyframeBuffers(keyframes, geometry.controlPointBuffers.size(),
                             "and one of the NYQAccelerationStructureMotionCurveGeometryDescriptor");
    }
}

template <class Memory>
void addIndices(BVHDescriptor& bvh, const Triangles<Memory>& geometry) {
    const uint64_t count = saturate<uint32_t>(geometry.triangleCount);
    // Without an index buffer the indices run from 0 to 3 * count - 1, and the width is chosen for
    // the last one. 100 triangles end at 299, which needs 2 bytes, so they add 2 * 100 * 4 = 800
    // bytes. For no triangles the subtraction wraps and the width comes out as 8, but the product
    // with the count is still 0.
    const uint64_t bytesPerIndex = !geometry.indexBuffer.isSet()                ? byteWidthOf(3 * count - 1)
                                   : geometry.indexType == NYQIndexType::UInt16 ? 2
                                                                                : 4;
    bvh.indexBytes += pairedIndexBytes(count, bytesPerIndex);
    bvh.allGeometriesIndexed &= geometry.indexBuffer.isSet();
}

template <class Memory>
void addIndices(BVHDescriptor& bvh, const Curves<Memory>& geometry) {
    // The new count is clamped before the addition, so the sum of two 32-bit values can't overflow
    // 64 bits and the outer clamp sees the true total.
    bvh.controlPointCount =
        saturate<uint32_t>(bvh.controlPointCount + uint64_t{saturate<uint32_t>(geometry.controlPointCount)});
    bvh.allGeometriesIndexed &= geometry.indexBuffer.isSet();
}

// Adds to the sums, raises the maxima and narrows the flags: a flag combined with &= stays true
// only if it holds for each geometry. `first` is the structure's first geometry, the reference for
// the uniformity test.
template <class Kind, class Memory>
void addGeometry(BVHDescriptor& bvh, const Kind& geometry, const Geometry<Memory>& first) {
    checkKeyframes(geometry, bvh.motionKeyframeCount);
    const uint32_t count = saturate<uint32_t>(primitiveCountOf(geometry));
    const uint32_t elementSize = saturate<uint32_t>(geometry.primitiveDataElementSize);
    // Widened to 64 bits first: 4294967295 + 1 would wrap to 0 in 32 bits, whereas here it is
    // clamped to 4294967295.
    bvh.primitiveCount = saturate<uint32_t>(uint64_t{bvh.primitiveCount} + count);
    bvh.maxGeometryPrimitiveCount = std::max(bvh.maxGeometryPrimitiveCount, count);
    bvh.primitiveDataBytes = std::min(bvh.primitiveDataBytes + primitiveDataBlockSize(count, elementSize), kVastSize);
    raiseTo(bvh.maxPrimitiveDataElementSize, elementSize);
    bvh.allowDuplicateIntersectionFunctionInvocation &= geometry.allowDuplicateIntersectionFunctionInvocation;
    bvh.uniformGeometryAttributes &= geometry.opaque == first.opaque &&
                                     geometry.intersectionFunctionTableOffset == first.intersectionFunctionTableOffset;
    if constexpr (!std::is_base_of_v<BoundingBoxes<Memory>, Kind>) {
        addIndices(bvh, geometry);
    }
}

// Needs at least one geometry, because front() is undefined on an empty list.
template <class Memory>
void readGeometries(BVHDescriptor& bvh, const PrimitiveStructure<Memory>& source) {
    const auto& geometries = source.geometryDescriptors;
    const size_t kind = geometries.front().index();
    if (std::ranges::any_of(geometries, [&](const auto& geometry) { return geometry.index() != kind; })) {
        sys::reportFailure("The geometries of a NYQPrimitiveAccelerationStructureDescriptor must be of one kind.");
    }
    // The variant's position is used directly as the leaf kind, so the alternatives must stand in
    // the order of BVHLeafKind. The assertion compares only their number; it wouldn't notice two
    // that are swapped.
    static_assert(std::variant_size_v<AnyGeometry<Memory>> == toUnderlying(BVHLeafKind::Instance));
    bvh.leafKind = static_cast<BVHLeafKind>(kind);
    const bool motionKind = bvh.leafKind >= BVHLeafKind::MotionTriangle;
    bvh.motionGeometry |= !Memory::kIsClassic && motionKind;
    bvh.hasMotionPrimitives = bvh.hasMotion && motionKind;
    bvh.classicPrimitiveDescriptor = Memory::kIsClassic;
    bvh.uniformGeometryAttributes = true;

    const Geometry<Memory>* first = nullptr;
    forEachGeometry(source, [&](const auto& geometry) {
        // Set before the call, so the first geometry is compared with itself and passes.
        first = first ? first : &geometry;
        addGeometry(bvh, geometry, *first);
    });
}

template <class Memory>
void read(BVHDescriptor& bvh, const PrimitiveStructure<Memory>& source) {
    bvh.isPrimitiveStructure = true;
    bvh.temporalSplitShift = 0;
    bvh.motionKeyframeCount = saturate<uint32_t>(source.motionKeyframeCount);
    bvh.motionStartTime = source.motionStartTime;
    bvh.motionEndTime = source.motionEndTime;
    bvh.motionStartBorderMode = source.motionStartBorderMode;
    bvh.motionEndBorderMode = source.motionEndBorderMode;
    bvh.hasMotion = bvh.hasKeyframes();
    // A classic structure counts as motion geometry as soon as it has motion. For the others,
    // readGeometries decides by the kind of geometry and ORs its answer into this value, so this
    // line has to come first.
    bvh.motionGeometry = Memory::kIsClassic && bvh.hasMotion;

    bvh.geometryCount = narrow<uint32_t>(source.geometryDescriptors.size());
    if (bvh.geometryCount > bvh.geometryLimit()) {
        sys::reportFailure(
            "Geometry count (%lu) in NYQPrimitiveAccelerationStructureDescriptor larger than limit (%u) "
            "(NYQPrimitiveAccelerationStructureDescriptor.",
            source.geometryDescriptors.size(), bvh.geometryLimit());
    }
    // Without geometries, the leaf kind and the flags that readGeometries sets keep their earlier
    // values.
    if (bvh.geometryCount != 0) {
        readGeometries(bvh, source);
    }
}

}  // namespace

// `visit` leads to the read overload for the descriptor's class. The choices follow because they
// build on the fields it fills in. `forRefit` matters only to choosePairing.
BVHDescriptor::BVHDescriptor(const NYQAccelerationStructureDescriptor& source, bool forRefit) : usage(source.usage) {
    source.visit([this](const auto& descriptor) { read(*this, descriptor); });
    choosePLOCGroups();
    chooseBuilder();
    chooseSplitMode();
    choosePairing(forRefit);
    sahAwareWideBuild = !hasMotion && !hasCurveLeaves();
    // Spatial splits may double the number of triangles, but they never divide a pair of triangles.
    splitCapacity = useSpatialSplits() && leafTypeIndex() == BVHLeafType::Triangle ? 2.0f : 1.0f;
    // The narrow limits are for top-down builds of structures with motion or curve leaves, the
    // cases in which sahAwareWideBuild is false. Other combinations take the wide limits.
    if (builderKind == BVHBuilderKind::TopDown && !sahAwareWideBuild) {
        chooseNarrowTopDownLimits();
    } else {
        chooseWideLimits();
    }
}

// Gives 1, 2, 3, 4 or 8. For 255, floorLog2 is 7 and 7 / 8 + 1 = 1 byte; 256 needs 2 and 65536
// needs 3. From 2^32 on, the result of 5 or more is raised to 8.
unsigned byteWidthOf(uint64_t largestValue) {
    const unsigned bytes = floorLog2(largestValue) / 8 + 1;
    return bytes <= 4 ? bytes : 8;
}

// 5 triangles with 2-byte indices take 2 * 5 * 4 = 40 bytes, rounded up to 64.
uint64_t pairedIndexBytes(uint64_t triangleCount, uint64_t bytesPerIndex) {
    return alignUp(bytesPerIndex * triangleCount * kIndicesPerLeaf, kBlockAlignment);
}

// Aligns an element to its size rounded up to a power of two, but to no more than 32. 12 bytes
// become 16 and 40 become 64; zero stays zero, since bit_ceil(0) is 1.
uint64_t alignedPrimitiveDataElementSize(uint64_t elementSize) {
    return alignUp(elementSize, std::bit_ceil(std::min(elementSize, kBlockAlignment)));
}

// Three elements of 12 bytes take 3 * 16 = 48 bytes, and the block is rounded up to 64.
uint64_t primitiveDataBlockSize(uint32_t primitiveCount, uint64_t elementSize) {
    return alignUp(bytesOf(primitiveCount, alignedPrimitiveDataElementSize(elementSize)), kBlockAlignment);
}

}  // namespace ZQV
