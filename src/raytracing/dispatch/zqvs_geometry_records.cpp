/*
 * Translates an application's acceleration-structure descriptor into the flat records and tables
 * that the builder's kernels read. newResourceBuffer makes one GeometryWriter, and `visit` picks
 * the `write` overload by the descriptor's type; that overload fills memory from the dispatcher,
 * to which the returned view refers. Geometries are handled in descriptor order, since each record
 * takes its first primitive, first control point and data offset from sums over the geometries
 * before it. The check and count functions need only the descriptor, so they can run before
 * anything is allocated.
 */
#include "raytracing/dispatch/zqvs_geometry_records.h"

#include "platform/system/log.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

using namespace descriptors;

// One writer serves one `write` call, because the running sums and the keyframe offset have their
// start values only in a new object. It keeps a reference to the BVHDescriptor, which must outlive
// it and must describe the same structure as the descriptor passed to `write`, since its counts
// size the memory.
class GeometryWriter {
public:
    GeometryWriter(BuilderDispatcher& gpu, const BVHDescriptor& bvh) : gpu_(gpu), bvh_(bvh) {
        // Only classic motion geometries need blocks here, because they list a buffer for each
        // keyframe and the kernels want one array. Curves take two lists, control points and
        // radii, and other shapes one.
        const bool hasKeyframeBlocks = bvh.classicPrimitiveDescriptor && bvh.motionGeometry;
        const uint64_t keyframeLists = hasKeyframeBlocks ? (bvh.hasCurveLeaves() ? 2 : 1) : 0;
        const uint64_t keyframeBytes = keyframeLists * bvh.motionKeyframeCount * sizeof(NYQ4BufferRange);
        // All records come first, then all keyframe blocks. Three classic curve geometries with
        // four keyframes take 3 * 144 = 432 bytes of records and then 3 * 2 * 4 = 24 ranges, so
        // the first block begins at byte 432. The minimum of 1 leaves room for the single record
        // that stands for all instances.
        const uint64_t geometries = std::max(bvh.geometryCount, 1u);
        memory_ = gpu.newArray<std::byte>(geometries * (sizeof(GeometryRecord) + keyframeBytes));
        nextKeyframeOffset_ = geometries * sizeof(GeometryRecord);
    }

    GeometryRecords records() const {
        return {memory_.address, reinterpret_cast<GeometryRecord*>(memory_.cpu), memory_.resource};
    }

    template <class Memory>
    void write(const PrimitiveStructure<Memory>& source, GpuAddress) {
        // Record i belongs to geometry i, so bvh.geometryCount must cover all geometries that
        // forEachGeometry visits. The bounds are ignored, since they apply to instances only.
        GeometryRecord* next = records().cpu;
        forEachGeometry(source, [&](const auto& geometry) {
            GeometryRecord& record = *next++;
            writeShapes(record, geometry);
            writeLayout(record, geometry);
            writeCommon(record, geometry, saturate<uint32_t>(primitiveCountOf(geometry)));
        });
    }

    template <class Memory>
    void write(const InstanceStructure<Memory>& source, GpuAddress bounds) {
        writeInstances(source, bounds);
        // The instances of a classic structure refer to other structures that appear in none of
        // the buffers above, so each of these has to be made resident on its own.
        if constexpr (Memory::kIsClassic) {
            for (const Ref<NYQAccelerationStructure>& structure : source.instancedAccelerationStructures) {
                gpu_.use(structure.get(), kUsageRead);
            }
        }
    }

    template <class Memory>
    void write(const IndirectInstanceStructure<Memory>& source, GpuAddress bounds) {
        // The two counts are not stored in the record; with classic memory, these calls matter
        // only for making the buffers resident.
        resident(source.instanceCountBuffer);
        resident(source.motionTransformCountBuffer);
        writeInstances(source, bounds);
    }

private:
    // Registers the buffer as a side effect, which is why some callers discard the address.
    GpuAddress resident(const NYQBufferAndOffset& range) {
        gpu_.use(range.buffer.get(), kUsageRead);
        return range.address();
    }

    /// Returns the address only, since NYQ4 applications make buffers resident themselves.
    GpuAddress resident(const NYQ4BufferRange& range) { return range.isSet() ? range.address() : 0; }

    /// Returns the first buffer's address or, with motion, that of an array with an NYQ4BufferRange for each keyframe.
    GpuAddress resident(const NYQClassicMemory::Keyframes& keyframes) {
        // The list may be shorter or longer than the keyframe count. Surplus buffers are ignored,
        // which keeps the writes below within the block.
        const size_t given = std::min<size_t>(keyframes.size(), bvh_.motionKeyframeCount);
        if (!bvh_.hasKeyframes()) {
            return given != 0 ? resident(keyframes.front()) : 0;
        }
        // Takes the next block in full even if fewer buffers are given, so that blocks keep a
        // fixed size. The constructor reserves one block for each list of each geometry, so a
        // geometry must not call this more often than it has lists.
        const uint64_t offset = nextKeyframeOffset_;
        nextKeyframeOffset_ += bvh_.motionKeyframeCount * sizeof(NYQ4BufferRange);
        auto* block = reinterpret_cast<NYQ4BufferRange*>(memory_.cpu + offset);
        for (size_t keyframe = 0; keyframe < given; ++keyframe) {
            block[keyframe].bufferAddress = resident(keyframes[keyframe]);
        }
        return memory_.address + offset;
    }

    template <class Memory>
    void writeInstances(const Instances<Memory>& source, GpuAddress bounds) {
        resident(source.instanceDescriptorBuffer);
        resident(source.motionTransformBuffer);
        // All instances share the first record and appear in it as bounding boxes, with one
        // primitive for each instance. The boxes are the caller's `bounds`, not something from the
        // descriptor.
        GeometryRecord& record = *records();
        record.boundingBoxes = bounds;
        record.boundingBoxStride = bvh_.instanceBoundsStride();
        record.primitiveCount = bvh_.instanceCount;
    }

    template <class Kind>
    void writeShapes(GeometryRecord& record, const Kind& geometry) {
        // The kind of geometry is recognized by its member names: singular for a static shape,
        // plural for one with keyframes. A kind that matches none of the conditions is treated as
        // a curve with keyframes, so a new kind needs its own branch before the last one.
        if constexpr (requires { geometry.vertexBuffer; }) {
            record.vertices = resident(geometry.vertexBuffer);
        } else if constexpr (requires { geometry.vertexBuffers; }) {
            record.vertices = resident(geometry.vertexBuffers);
        } else if constexpr (requires { geometry.boundingBoxBuffer; }) {
            record.boundingBoxes = resident(geometry.boundingBoxBuffer);
        } else if constexpr (requires { geometry.boundingBoxBuffers; }) {
            record.boundingBoxes = resident(geometry.boundingBoxBuffers);
        } else if constexpr (requires { geometry.controlPointBuffer; }) {
            record.controlPoints = resident(geometry.controlPointBuffer);
            record.radii = resident(geometry.radiusBuffer);
        } else {
            record.controlPoints = resident(geometry.controlPointBuffers);
            record.radii = resident(geometry.radiusBuffers);
        }
    }

    // A stride of 0 means tightly packed elements, so a format of 12 bytes then gives a stride of
    // 12.
    static uint32_t strideOf(uint64_t stride, NYQAttributeFormat format) {
        return stride != 0 ? saturate<uint32_t>(stride) : NYQAttributeFormatSize(format);
    }

    // Fills only the kIndexSize half of the byte: 16-bit indices give 0x20 and others 0x40. The
    // kSourceIndexSize half stays 0, just as `sourceIndices` isn't written here.
    static uint8_t indexSizesOf(NYQIndexType type) {
        return static_cast<uint8_t>(GeometryRecord::kIndexSize(type == NYQIndexType::UInt16 ? 2 : 4));
    }

    template <class Memory>
    void writeLayout(GeometryRecord& record, const Triangles<Memory>& geometry) {
        record.vertexStride = strideOf(geometry.vertexStride, geometry.vertexFormat);
        record.vertexFormat = static_cast<uint16_t>(geometry.vertexFormat);
        record.indices = resident(geometry.indexBuffer);
        // Indices are optional for triangles, and a size of 0 marks their absence whatever
        // indexType says.
        record.indexSizes = geometry.indexBuffer.isSet() ? indexSizesOf(geometry.indexType) : 0;
        record.transform = resident(geometry.transformationMatrixBuffer);
        record.transformIsRowMajor = geometry.transformationMatrixLayout == NYQMatrixLayout::RowMajor;
    }

    template <class Memory>
    void writeLayout(GeometryRecord& record, const BoundingBoxes<Memory>& geometry) {
        record.boundingBoxStride = saturate<uint32_t>(geometry.boundingBoxStride);
    }

    template <class Memory>
    void writeLayout(GeometryRecord& record, const Curves<Memory>& geometry) {
        record.indices = resident(geometry.indexBuffer);
        record.indexSizes = indexSizesOf(geometry.indexType);
        record.controlPointStride = strideOf(geometry.controlPointStride, geometry.controlPointFormat);
        record.radiusStride = strideOf(geometry.radiusStride, geometry.radiusFormat);
        record.controlPointFormat = toUnderlying(geometry.controlPointFormat);
        record.radiusFormat = static_cast<uint8_t>(geometry.radiusFormat);
        record.curveBasis = static_cast<uint8_t>(geometry.curveBasis);
        record.curveType = static_cast<uint8_t>(geometry.curveType);
        record.curveEndCaps = static_cast<uint8_t>(geometry.curveEndCaps);
        record.controlPointsPerSegment = saturate<uint32_t>(geometry.segmentControlPointCount);
        record.controlPointCount = saturate<uint32_t>(geometry.controlPointCount);
        record.firstControlPoint = controlPoints_;
        // An NYQ4 motion geometry advances the sum by its control points times the keyframes, a
        // classic one by its control points alone. With 100 control points and 3 keyframes, the
        // next geometry begins 300 or 100 further on.
        const bool countsKeyframes = !Memory::kIsClassic && bvh_.motionGeometry;
        const uint64_t count = uint64_t{record.controlPointCount} * (countsKeyframes ? bvh_.motionKeyframeCount : 1);
        controlPoints_ = saturate<uint32_t>(controlPoints_ + count);
    }

    template <class Memory>
    void writeCommon(GeometryRecord& record, const Geometry<Memory>& geometry, uint32_t primitiveCount) {
        record.primitiveCount = primitiveCount;
        // Stores the sum before this geometry and then advances it: geometries of 10 and 5
        // primitives begin at 0 and 10 and leave 15. The sum is formed in 64 bits so that it
        // saturates instead of wrapping around.
        record.firstPrimitive = std::exchange(primitives_, saturate<uint32_t>(uint64_t{primitives_} + primitiveCount));
        record.intersectionFunctionTableOffset = saturate<uint32_t>(geometry.intersectionFunctionTableOffset);
        record.flags = GeometryRecord::kOpaque(geometry.opaque) | GeometryRecord::kMotion(bvh_.motionGeometry);
        // Set even without data. Such a geometry adds nothing to dataBytes_, so the next one gets
        // the same offset.
        record.dataOffset = dataBytes_;
        if (const GpuAddress data = geometry.primitiveDataBuffer.address()) {
            resident(geometry.primitiveDataBuffer);
            const uint64_t elementSize = geometry.primitiveDataElementSize;
            record.data = data;
            // `dataStride` steps through the application's buffer, while `alignedDataElementSize`
            // steps through the copy in the structure, as encodeCopyPPD uses them.
            record.dataStride = saturate<uint32_t>(geometry.primitiveDataStride);
            record.dataElementSize = saturate<uint32_t>(elementSize);
            record.alignedDataElementSize = saturate<uint32_t>(alignedPrimitiveDataElementSize(elementSize));
            dataBytes_ += primitiveDataBlockSize(primitiveCount, elementSize);
        }
    }

    BuilderDispatcher& gpu_;
    const BVHDescriptor& bvh_;
    BuilderBuffer<std::byte> memory_;
    // Byte offset in memory_ of the first keyframe block not yet handed out.
    uint64_t nextKeyframeOffset_;
    // Summed over all geometries whose GeometryRecord has been written.
    uint32_t primitives_ = 0;
    uint32_t controlPoints_ = 0;
    uint64_t dataBytes_ = 0;
};

// Combines numbers with OR, because the result has a bit above the lowest 32 exactly if one of
// them has: 2^32 | 12 is still too large, whereas 7 | 12 = 15 is not. The aligned element size is
// included since rounding up can carry a size just below 2^32 over the limit.
template <class Kind>
uint64_t joinedNumbersOf(const Kind& geometry) {
    const uint64_t common = primitiveCountOf(geometry) | geometry.intersectionFunctionTableOffset |
                            geometry.primitiveDataStride | geometry.primitiveDataElementSize |
                            alignedPrimitiveDataElementSize(geometry.primitiveDataElementSize);
    if constexpr (requires { geometry.vertexStride; }) {
        return common | geometry.vertexStride;
    } else if constexpr (requires { geometry.boundingBoxStride; }) {
        return common | geometry.boundingBoxStride;
    } else {
        return common | geometry.segmentControlPointCount | geometry.controlPointCount | geometry.controlPointStride |
               geometry.radiusStride;
    }
}

}  // namespace

GeometryRecords newResourceBuffer(BuilderDispatcher& gpu, const BVHDescriptor& bvh,
                                  const NYQAccelerationStructureDescriptor& source, GpuAddress instanceBounds) {
    GeometryWriter writer(gpu, bvh);
    source.visit([&](const auto& descriptor) { writer.write(descriptor, instanceBounds); });
    return writer.records();
}

bool checkKeyframeCount(const NYQAccelerationStructureDescriptor& source, const char* call) {
    constexpr uint64_t kMostKeyframes = 1 << 26;  // For all geometries of a structure together.
    // Instance structures keep these values and so pass the check.
    uint64_t keyframes = 1, geometries = 1;
    source.visit([&](const auto& descriptor) {
        if constexpr (requires { descriptor.geometryDescriptors; }) {
            keyframes = descriptor.motionKeyframeCount;
            // At least 1, as the limit is divided by this number.
            geometries = std::max<size_t>(descriptor.geometryDescriptors.size(), 1);
        }
    });
    // Dividing the limit avoids a product that could overflow. With 1000 geometries, 67108
    // keyframes each pass and 67109 fail. The first condition lets structures without motion pass
    // even if they have more geometries than the limit, where the quotient would be 0.
    if (keyframes > 1 && keyframes > kMostKeyframes / geometries) {
        sys::reportFailure("%s has no effect: %lu geometries with %lu keyframes each are too many", call, geometries,
                           keyframes);
        return false;
    }
    return true;
}

bool checkNumbersOf(const NYQAccelerationStructureDescriptor& source, const char* call) {
    uint64_t joined = 0;
    source.visit([&](const auto& descriptor) {
        if constexpr (requires { descriptor.geometryDescriptors; }) {
            forEachGeometry(descriptor, [&](const auto& geometry) { joined |= joinedNumbersOf(geometry); });
        } else {
            // Instances have no geometries to go through, so only the two strides of the
            // descriptor itself are joined.
            joined = descriptor.instanceDescriptorStride | descriptor.motionTransformStride;
        }
    });
    return checkNumbers(joined, call);
}

uint64_t maxResourceCountOf(const NYQAccelerationStructureDescriptor& source) {
    constexpr uint64_t kInstanceBuffers = 4;  // Instances and transforms, and their counts.
    constexpr uint64_t kGeometryBuffers = 3;  // Indices, a transform, and per-primitive data.
    constexpr uint64_t kKeyframeBuffers = 2;  // Control points and radii.
    uint64_t count = kInstanceBuffers;
    // The template parameters expose Memory, whose kIsClassic decides first. Two classic
    // geometries with three keyframes count 2 * (3 + 2 * 3) = 18, and ten instanced structures
    // count 4 + 10 = 14.
    source.visit([&]<template <class> class Structure, class Memory>(const Structure<Memory>& descriptor) {
        if constexpr (!Memory::kIsClassic) {
            count = 0;
        } else if constexpr (requires { descriptor.geometryDescriptors; }) {
            // A keyframe count of 0 is raised to 1, since a geometry without motion still has its
            // shape buffers.
            const uint64_t keyframes = std::clamp<uint64_t>(descriptor.motionKeyframeCount, 1, UINT16_MAX);
            count = descriptor.geometryDescriptors.size() * (kGeometryBuffers + kKeyframeBuffers * keyframes);
        } else if constexpr (requires { descriptor.instancedAccelerationStructures; }) {
            count += descriptor.instancedAccelerationStructures.size();
        }
    });
    return count;
}

InstanceTables newInstanceTables(BuilderDispatcher& gpu, const BVHDescriptor& bvh,
                                 const NYQAccelerationStructureDescriptor& source) {
    InstanceTables tables;
    source.visit([&](const auto& descriptor) {
        // Two conditions have to hold: the descriptor's type must have a list of structures, known
        // at compile time, and the instances must refer to it by index, known only from `bvh`.
        if constexpr (requires { descriptor.instancedAccelerationStructures; }) {
            if (!bvh.hasIndirectInstanceType()) {
                tables = newInstanceTables(gpu, descriptor.instancedAccelerationStructures);
            }
        }
    });
    return tables;
}

MotionRecord MotionRecord::of(const BVHDescriptor& bvh) {
    // A structure without geometries, such as one of instances, gets a record of zeros. One
    // without keyframes gets only its count, so its times, border modes and node alignment stay 0.
    if (bvh.geometryCount == 0) {
        return {};
    }
    if (!bvh.hasKeyframes()) {
        return {.keyframeCount = bvh.motionKeyframeCount};
    }
    return {.keyframeCount = bvh.motionKeyframeCount,
            .nodeAlignment = 64,
            .startTime = bvh.motionStartTime,
            .endTime = bvh.motionEndTime,
            .startBorderMode = bvh.motionStartBorderMode,
            .endBorderMode = bvh.motionEndBorderMode};
}

}  // namespace ZQV
