// What an acceleration structure is built from: geometries, or instances of other structures. Applications use the
// names at the end of this file. Descriptors named NYQ4... refer to buffers by address, the others by object.
#pragma once

#include <nyxel/acceleration_structure.h>
#include <nyxel/attribute_format.h>
#include <nyxel/buffer_range.h>

#include <variant>
#include <vector>

#include <nyxel/macros_aside.inc>

namespace nyxel {

enum NYQAccelerationStructureUsage : uint32_t {
    NYQAccelerationStructureUsageNone = 0,
    NYQAccelerationStructureUsageRefit = 1 << 0,
    NYQAccelerationStructureUsagePreferFastBuild = 1 << 1,
    NYQAccelerationStructureUsageExtendedLimits = 1 << 2,
    NYQAccelerationStructureUsageDeterministic = 1 << 3,
    NYQAccelerationStructureUsagePreferFastIntersection = 1 << 4,
    NYQAccelerationStructureUsageMinimizeMemory = 1 << 5,
};

enum class NYQMatrixLayout : uint32_t { ColumnMajor, RowMajor };
enum class NYQMotionBorderMode : uint32_t { Clamp, Vanish };
enum class NYQTransformType : uint32_t { PackedFloat4x3, Component };
enum class NYQCurveType : uint32_t { Round, Flat };
enum class NYQCurveBasis : uint32_t { BSpline, CatmullRom, Linear, Bezier };
enum class NYQCurveEndCaps : uint32_t { None, Disk, Sphere };

/// Instances of the types `Indirect` and `IndirectMotion` refer to a structure by its resource identifier. Instances of
/// the other types refer to it by its index in `instancedAccelerationStructures`.
enum class NYQAccelerationStructureInstanceDescriptorType : uint32_t {
    Default,
    UserID,
    Motion,
    Indirect,
    IndirectMotion,
};

/// The size in bytes, or 0 for an unknown type.
constexpr uint32_t NYQAccelerationStructureInstanceDescriptorSize(NYQAccelerationStructureInstanceDescriptorType type) {
    constexpr uint32_t kSizes[] = {64, 68, 44, 72, 48};
    return type <= NYQAccelerationStructureInstanceDescriptorType::IndirectMotion ? kSizes[static_cast<size_t>(type)]
                                                                                  : 0;
}

struct NYQClassicMemory {
    static constexpr bool kIsClassic = true;
    using Range = NYQBufferAndOffset;
    using Keyframes = std::vector<NYQBufferAndOffset>;
};

struct NYQ4Memory {
    static constexpr bool kIsClassic = false;
    using Range = NYQ4BufferRange;
    using Keyframes = NYQ4BufferRange;  ///< A range that holds an array of ranges, one for each keyframe.
};

namespace descriptors {

template <class Memory>
struct Geometry {
    uint64_t intersectionFunctionTableOffset = 0;
    bool opaque = false;
    bool allowDuplicateIntersectionFunctionInvocation = true;
    typename Memory::Range primitiveDataBuffer{};
    uint64_t primitiveDataStride = 0;  ///< 0: all primitives share the first element of `primitiveDataBuffer`.
    uint64_t primitiveDataElementSize = 0;
};

template <class Memory>
struct Triangles : Geometry<Memory> {
    uint64_t triangleCount = 0;
    NYQAttributeFormat vertexFormat = NYQAttributeFormat::Float3;
    uint64_t vertexStride = 0;  ///< 0: the size of `vertexFormat`.
    typename Memory::Range indexBuffer{};
    NYQIndexType indexType = NYQIndexType::UInt32;
    typename Memory::Range transformationMatrixBuffer{};
    NYQMatrixLayout transformationMatrixLayout = NYQMatrixLayout::ColumnMajor;
};

template <class Memory>
struct BoundingBoxes : Geometry<Memory> {
    uint64_t boundingBoxCount = 0;
    uint64_t boundingBoxStride = 24;
};

template <class Memory>
struct Curves : Geometry<Memory> {
    uint64_t segmentCount = 0;
    uint64_t segmentControlPointCount = 0;
    uint64_t controlPointCount = 0;
    NYQAttributeFormat controlPointFormat = NYQAttributeFormat::Float3;
    uint64_t controlPointStride = 0;  ///< 0: the size of `controlPointFormat`.
    NYQAttributeFormat radiusFormat = NYQAttributeFormat::Float;
    uint64_t radiusStride = 0;  ///< 0: the size of `radiusFormat`.
    typename Memory::Range indexBuffer{};
    NYQIndexType indexType = NYQIndexType::UInt32;
    NYQCurveType curveType = NYQCurveType::Round;
    NYQCurveBasis curveBasis = NYQCurveBasis::BSpline;
    NYQCurveEndCaps curveEndCaps = NYQCurveEndCaps::None;
};

template <class Memory>
struct TriangleGeometry : Triangles<Memory> {
    typename Memory::Range vertexBuffer{};
};

template <class Memory>
struct BoundingBoxGeometry : BoundingBoxes<Memory> {
    typename Memory::Range boundingBoxBuffer{};
};

template <class Memory>
struct CurveGeometry : Curves<Memory> {
    typename Memory::Range controlPointBuffer{};
    typename Memory::Range radiusBuffer{};
};

template <class Memory>
struct MotionTriangleGeometry : Triangles<Memory> {
    typename Memory::Keyframes vertexBuffers{};
};

template <class Memory>
struct MotionBoundingBoxGeometry : BoundingBoxes<Memory> {
    typename Memory::Keyframes boundingBoxBuffers{};
};

template <class Memory>
struct MotionCurveGeometry : Curves<Memory> {
    typename Memory::Keyframes controlPointBuffers{};
    typename Memory::Keyframes radiusBuffers{};
};

template <class Memory>
using AnyGeometry =
    std::variant<TriangleGeometry<Memory>, BoundingBoxGeometry<Memory>, CurveGeometry<Memory>,
                 MotionTriangleGeometry<Memory>, MotionBoundingBoxGeometry<Memory>, MotionCurveGeometry<Memory>>;

}  // namespace descriptors

class NYQAccelerationStructureDescriptor {
public:
    enum class Type { Instance, IndirectInstance, Primitive, Instance4, IndirectInstance4, Primitive4 };

    uint32_t usage = NYQAccelerationStructureUsageNone;

    Type type() const { return type_; }

    /// Calls `visitor` with this descriptor cast to its actual class.
    template <class Visitor>
    void visit(Visitor&& visitor) const;

protected:
    explicit NYQAccelerationStructureDescriptor(Type type) : type_(type) {}
    NYQAccelerationStructureDescriptor(const NYQAccelerationStructureDescriptor&) = default;
    NYQAccelerationStructureDescriptor& operator=(const NYQAccelerationStructureDescriptor&) = default;

private:
    Type type_;
};

namespace descriptors {

template <class Memory>
struct PrimitiveStructure final : NYQAccelerationStructureDescriptor {
    PrimitiveStructure()
        : NYQAccelerationStructureDescriptor(Memory::kIsClassic ? Type::Primitive : Type::Primitive4) {}

    /// All geometries must be of the same type.
    std::vector<AnyGeometry<Memory>> geometryDescriptors{};
    uint64_t motionKeyframeCount = 1;
    float motionStartTime = 0.0f;
    float motionEndTime = 1.0f;
    NYQMotionBorderMode motionStartBorderMode = NYQMotionBorderMode::Clamp;
    NYQMotionBorderMode motionEndBorderMode = NYQMotionBorderMode::Clamp;
};

template <class Memory>
struct Instances : NYQAccelerationStructureDescriptor {
    typename Memory::Range instanceDescriptorBuffer{};
    /// In an NYQ4 descriptor, 0 stands for the size of `instanceDescriptorType`. In a classic descriptor, 0 makes all
    /// instances share one instance descriptor. A new classic descriptor has the stride of its default
    /// `instanceDescriptorType`: if you change the type, set the stride, too.
    uint64_t instanceDescriptorStride = 0;
    NYQAccelerationStructureInstanceDescriptorType instanceDescriptorType{};
    NYQMatrixLayout instanceTransformationMatrixLayout = NYQMatrixLayout::ColumnMajor;
    typename Memory::Range motionTransformBuffer{};
    NYQTransformType motionTransformType = NYQTransformType::PackedFloat4x3;
    uint64_t motionTransformStride = 0;  ///< 0: the size of `motionTransformType`.

protected:
    Instances(Type descriptorType, NYQAccelerationStructureInstanceDescriptorType instanceType)
        : NYQAccelerationStructureDescriptor(descriptorType),
          instanceDescriptorStride(Memory::kIsClassic ? NYQAccelerationStructureInstanceDescriptorSize(instanceType)
                                                      : 0),
          instanceDescriptorType(instanceType) {}
};

template <class Memory>
struct InstanceStructure final : Instances<Memory> {
    using Type = NYQAccelerationStructureDescriptor::Type;
    using InstanceType = NYQAccelerationStructureInstanceDescriptorType;
    InstanceStructure()
        : Instances<Memory>(Memory::kIsClassic ? Type::Instance : Type::Instance4,
                            Memory::kIsClassic ? InstanceType::Default : InstanceType::Indirect) {}

    uint64_t instanceCount = 0;
    uint64_t motionTransformCount = 0;
    /// The structures that instance descriptors refer to by index. Unused if the instance descriptors use resource
    /// identifiers.
    std::vector<Ref<NYQAccelerationStructure>> instancedAccelerationStructures{};
};

/// The GPU reads the numbers of instances and motion transforms from memory. The descriptor gives only upper bounds.
template <class Memory>
struct IndirectInstanceStructure final : Instances<Memory> {
    using Type = NYQAccelerationStructureDescriptor::Type;
    IndirectInstanceStructure()
        : Instances<Memory>(Memory::kIsClassic ? Type::IndirectInstance : Type::IndirectInstance4,
                            NYQAccelerationStructureInstanceDescriptorType::Indirect) {}

    uint64_t maxInstanceCount = 0;
    typename Memory::Range instanceCountBuffer{};
    uint64_t maxMotionTransformCount = 0;
    typename Memory::Range motionTransformCountBuffer{};
};

}  // namespace descriptors

using NYQAccelerationStructureTriangleGeometryDescriptor = descriptors::TriangleGeometry<NYQClassicMemory>;
using NYQAccelerationStructureBoundingBoxGeometryDescriptor = descriptors::BoundingBoxGeometry<NYQClassicMemory>;
using NYQAccelerationStructureCurveGeometryDescriptor = descriptors::CurveGeometry<NYQClassicMemory>;
using NYQAccelerationStructureMotionTriangleGeometryDescriptor = descriptors::MotionTriangleGeometry<NYQClassicMemory>;
using NYQAccelerationStructureMotionBoundingBoxGeometryDescriptor =
    descriptors::MotionBoundingBoxGeometry<NYQClassicMemory>;
using NYQAccelerationStructureMotionCurveGeometryDescriptor = descriptors::MotionCurveGeometry<NYQClassicMemory>;
using NYQPrimitiveAccelerationStructureDescriptor = descriptors::PrimitiveStructure<NYQClassicMemory>;
using NYQInstanceAccelerationStructureDescriptor = descriptors::InstanceStructure<NYQClassicMemory>;
using NYQIndirectInstanceAccelerationStructureDescriptor = descriptors::IndirectInstanceStructure<NYQClassicMemory>;

using NYQ4AccelerationStructureTriangleGeometryDescriptor = descriptors::TriangleGeometry<NYQ4Memory>;
using NYQ4AccelerationStructureBoundingBoxGeometryDescriptor = descriptors::BoundingBoxGeometry<NYQ4Memory>;
using NYQ4AccelerationStructureCurveGeometryDescriptor = descriptors::CurveGeometry<NYQ4Memory>;
using NYQ4AccelerationStructureMotionTriangleGeometryDescriptor = descriptors::MotionTriangleGeometry<NYQ4Memory>;
using NYQ4AccelerationStructureMotionBoundingBoxGeometryDescriptor = descriptors::MotionBoundingBoxGeometry<NYQ4Memory>;
using NYQ4AccelerationStructureMotionCurveGeometryDescriptor = descriptors::MotionCurveGeometry<NYQ4Memory>;
using NYQ4PrimitiveAccelerationStructureDescriptor = descriptors::PrimitiveStructure<NYQ4Memory>;
using NYQ4InstanceAccelerationStructureDescriptor = descriptors::InstanceStructure<NYQ4Memory>;
using NYQ4IndirectInstanceAccelerationStructureDescriptor = descriptors::IndirectInstanceStructure<NYQ4Memory>;

template <class Visitor>
void NYQAccelerationStructureDescriptor::visit(Visitor&& visitor) const {
    switch (type_) {
        case Type::Instance: return visitor(static_cast<const NYQInstanceAccelerationStructureDescriptor&>(*this));
        case Type::IndirectInstance:
            return visitor(static_cast<const NYQIndirectInstanceAccelerationStructureDescriptor&>(*this));
        case Type::Primitive: return visitor(static_cast<const NYQPrimitiveAccelerationStructureDescriptor&>(*this));
        case Type::Instance4: return visitor(static_cast<const NYQ4InstanceAccelerationStructureDescriptor&>(*this));
        case Type::IndirectInstance4:
            return visitor(static_cast<const NYQ4IndirectInstanceAccelerationStructureDescriptor&>(*this));
        case Type::Primitive4: return visitor(static_cast<const NYQ4PrimitiveAccelerationStructureDescriptor&>(*this));
    }
}

struct NYQAccelerationStructureSizes {
    uint64_t accelerationStructureSize = 0;
    uint64_t buildScratchBufferSize = 0;
    uint64_t refitScratchBufferSize = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
