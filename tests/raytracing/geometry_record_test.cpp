// What the builder's kernels are told of each geometry. Every member of a random one must arrive in its place.
#include "compute/encoder/zqva_compute_encoder.h"
#include "platform/travik/control.h"
#include "raytracing/dispatch/zqvs_geometry_records.h"
#include "tests/raytracing/builder_fixture.h"
#include "tests/support/dice.h"

namespace ZQV {
namespace {

/// A record as the kernels read it.
struct ExpectedRecord {
    // The type of value decides how many bytes are written, so callers cast to the width of the
    // member: a uint64_t at offset 56 would also overwrite offset 60.
    template <class T>
    void put(size_t offset, T value) {
        std::memcpy(&bytes.at(offset), &value, sizeof value);
    }

    // Bytes that no put() reaches stay 0, and the whole record is compared, so they have to be 0
    // in the builder's record too.
    std::array<uint8_t, sizeof(GeometryRecord)> bytes{};
};

// Draws random geometries of one kind and, beside each, the record expected for it. choose() fills
// the members of the kind and sets count; chooseCommon() then reads count and advances the running
// sums. The two must run in this order, once per geometry, in the order of the structure's list.
class GeometryRecordTest : public BuilderTest {
protected:
    template <class Memory>
    typename Memory::Range anyRange() {
        NYQBuffer* buffer = newBuffer();
        // Kept for check(), which looks up the usage of each buffer that a geometry names. An
        // empty range from maybeRange() adds none.
        buffers.push_back(buffer);
        const uint64_t offset = 4 * dice.below(100);
        if constexpr (Memory::kIsClassic) {
            return {Ref(buffer), offset};
        } else {
            return {buffer->gpuAddress() + offset, 4096};
        }
    }
    template <class Memory>
    typename Memory::Range maybeRange() {
        return dice.oneIn(3) ? typename Memory::Range() : anyRange<Memory>();
    }
    uint64_t anyStride() { return dice.oneIn(3) ? 0 : 4 * dice.upTo(30); }
    NYQAttributeFormat anyFormat() { return NYQAttributeFormat(dice.between(1, 24)); }
    // A stride of 0 is replaced by the size of the format: 0 with a 12-byte format becomes 12,
    // while 40 stays 40.
    static uint32_t strideOf(uint64_t stride, NYQAttributeFormat format) {
        return static_cast<uint32_t>(stride != 0 ? stride : NYQAttributeFormatSize(format));
    }

    template <class Memory>
    void choose(descriptors::TriangleGeometry<Memory>& geometry, ExpectedRecord& record) {
        geometry.vertexBuffer = anyRange<Memory>();
        geometry.indexBuffer = maybeRange<Memory>();
        geometry.indexType = dice.upToValue(NYQIndexType::UInt32);
        geometry.transformationMatrixBuffer = maybeRange<Memory>();
        geometry.transformationMatrixLayout = dice.upToValue(NYQMatrixLayout::RowMajor);
        geometry.vertexFormat = anyFormat();
        geometry.vertexStride = anyStride();
        // count belongs to the fixture; chooseCommon() needs it for offset 92 and for the sums.
        geometry.triangleCount = count = dice.below(1000);
        record.put(0, geometry.vertexBuffer.address());
        record.put(32, geometry.indexBuffer.address());
        record.put(48, geometry.transformationMatrixBuffer.address());
        record.put(56, strideOf(geometry.vertexStride, geometry.vertexFormat));
        record.put(64, uint16_t(geometry.vertexFormat));
        record.put(66, uint8_t(geometry.transformationMatrixLayout));
        // The index size sits in the upper four bits: 0x20 for 16-bit indices, 0x40 for 32-bit
        // ones, and 0 without an index buffer, whatever indexType says.
        record.put(67, uint8_t(!geometry.indexBuffer.isSet() ? 0 : indexBytes(geometry.indexType) << 4));
    }

    template <class Memory>
    void choose(descriptors::BoundingBoxGeometry<Memory>& geometry, ExpectedRecord& record) {
        geometry.boundingBoxBuffer = anyRange<Memory>();
        geometry.boundingBoxStride = 4 * dice.upTo(30);
        geometry.boundingBoxCount = count = dice.below(1000);
        record.put(8, geometry.boundingBoxBuffer.address());
        // Unlike the vertex stride, this one is expected as given, since there is no format to
        // derive it from.
        record.put(60, uint32_t(geometry.boundingBoxStride));
    }

    template <class Memory>
    void choose(descriptors::CurveGeometry<Memory>& geometry, ExpectedRecord& record) {
        geometry.controlPointBuffer = anyRange<Memory>();
        geometry.radiusBuffer = anyRange<Memory>();
        geometry.indexBuffer = anyRange<Memory>();
        geometry.indexType = dice.upToValue(NYQIndexType::UInt32);
        geometry.controlPointFormat = anyFormat();
        geometry.controlPointStride = anyStride();
        geometry.radiusFormat = anyFormat();
        geometry.radiusStride = anyStride();
        geometry.curveBasis = dice.upToValue(NYQCurveBasis::Bezier);
        geometry.curveType = dice.upToValue(NYQCurveType::Flat);
        geometry.curveEndCaps = dice.upToValue(NYQCurveEndCaps::Sphere);
        geometry.segmentControlPointCount = dice.between(2, 4);
        geometry.controlPointCount = dice.below(1000);
        geometry.segmentCount = count = dice.below(1000);
        record.put(16, geometry.controlPointBuffer.address());
        record.put(24, geometry.radiusBuffer.address());
        record.put(32, geometry.indexBuffer.address());
        record.put(67, uint8_t(indexBytes(geometry.indexType) << 4));
        record.put(68, strideOf(geometry.controlPointStride, geometry.controlPointFormat));
        record.put(72, strideOf(geometry.radiusStride, geometry.radiusFormat));
        record.put(76, uint32_t(geometry.controlPointFormat));
        record.put(80, uint8_t(geometry.radiusFormat));
        record.put(81, uint8_t(geometry.curveBasis));
        record.put(82, uint8_t(geometry.curveType));
        record.put(83, uint8_t(geometry.curveEndCaps));
        // std::exchange yields the old sum and then advances it, so a geometry gets the number of
        // control points before it: counts of 10, 7 and 5 give 0, 10 and 17.
        record.put(84, std::exchange(controlPoints, controlPoints + uint32_t(geometry.controlPointCount)));
        record.put(88, uint32_t(geometry.segmentControlPointCount));
        record.put(136, uint32_t(geometry.controlPointCount));
    }

    template <class Memory>
    void chooseCommon(descriptors::Geometry<Memory>& geometry, ExpectedRecord& record) {
        geometry.opaque = dice.flip();
        geometry.intersectionFunctionTableOffset = dice.below(100);
        geometry.primitiveDataBuffer = maybeRange<Memory>();
        const bool hasData = geometry.primitiveDataBuffer.isSet();
        const uint32_t size = hasData ? dice.upTo(100) : 0;
        // Sizes are rounded up to a power of two, and above 32 to a multiple of 32: 5 becomes 8,
        // 20 becomes 32 and 40 becomes 64. For size 0, bit_ceil gives 1, which keeps the next line
        // from dividing by 0.
        const uint32_t alignment = std::min(std::bit_ceil(size), 32u);
        const uint32_t aligned = hasData ? (size + alignment - 1) / alignment * alignment : 0;
        geometry.primitiveDataElementSize = size;
        geometry.primitiveDataStride = hasData ? anyStride() : 0;
        record.put(92, count);
        record.put(96, uint32_t(geometry.intersectionFunctionTableOffset));
        record.put(100, uint32_t(geometry.opaque));
        record.put(104, aligned);
        record.put(108, std::exchange(primitives, primitives + count));
        record.put(112, geometry.primitiveDataBuffer.address());
        // Each geometry's data starts at a multiple of 32 bytes: 3 primitives of 8 bytes take 24,
        // so the next geometry begins 32 further on. dataBytes is 64 bits wide, so this fills
        // offsets 120 to 127.
        record.put(120, std::exchange(dataBytes, dataBytes + (uint64_t{count} * aligned + 31) / 32 * 32));
        record.put(128, uint32_t(geometry.primitiveDataStride));
        record.put(132, size);
    }

    template <class Memory, template <class> class Kind>
    void check() {
        SCOPED_TRACE(testing::Message() << (Memory::kIsClassic ? "classic" : "newer") << ", kind "
                                        << descriptors::AnyGeometry<Memory>(Kind<Memory>()).index());
        buffers.clear();
        // The sums count within one structure, so they start at 0 for each check, while the dice
        // carry on with their sequence.
        primitives = controlPoints = 0;
        dataBytes = 0;
        std::array<ExpectedRecord, 6> expected;
        descriptors::PrimitiveStructure<Memory> structure;
        for (ExpectedRecord& record : expected) {
            Kind<Memory> geometry;
            choose(geometry, record);
            chooseCommon(geometry, record);
            // Records are compared by index, so this list has to keep the order of expected.
            structure.geometryDescriptors.push_back(geometry);
        }
        const Pass pass = decode(encode([&](NYQComputeCommandEncoder& encoder) {
            BuilderDispatcher gpu(static_cast<ZQVQ7TFamilyComputeContext&>(encoder).context());
            const GeometryRecords records =
                newResourceBuffer(gpu, BVHDescriptor(getSelectedRiaBvhGen(), structure, false), structure);
            for (size_t index = 0; index < expected.size(); ++index) {
                // The extra parentheses keep the comma between the template arguments from
                // splitting the macro's own arguments.
                EXPECT_EQ((std::bit_cast<std::array<uint8_t, sizeof(GeometryRecord)>>(records[index])),
                          expected[index].bytes);
            }
            gpu.runOneThread(BuilderKernel::EndEncoding);
        }));
        // The comparison is exact, so a classic buffer that was also marked for writing would
        // fail.
        for (const NYQBuffer* buffer : buffers) {
            // The newer generation's residency sets hold them.
            EXPECT_EQ(pass.command.usageOf(*buffer), Memory::kIsClassic ? std::optional(kUsageRead) : std::nullopt);
        }
    }

    static uint32_t indexBytes(NYQIndexType type) { return type == NYQIndexType::UInt16 ? 2 : 4; }

    // The fixed seed draws the same descriptors on every run, so a failure can be repeated.
    test::Dice dice{1};
    std::vector<NYQBuffer*> buffers;
    uint32_t count = 0;  ///< Of the geometry's primitives.
    // Of those before it.
    uint32_t primitives = 0;
    uint32_t controlPoints = 0;
    uint64_t dataBytes = 0;
};

TEST_F(GeometryRecordTest, HoldsEveryMemberInItsPlace) {
    // Set before any record is made, as check() expects 0 in the bytes that hold no member.
    travikControl().fillFreshMemory = false;
    check<NYQClassicMemory, descriptors::TriangleGeometry>();
    check<NYQClassicMemory, descriptors::BoundingBoxGeometry>();
    check<NYQClassicMemory, descriptors::CurveGeometry>();
    check<NYQ4Memory, descriptors::TriangleGeometry>();
    check<NYQ4Memory, descriptors::BoundingBoxGeometry>();
    check<NYQ4Memory, descriptors::CurveGeometry>();
}

}  // namespace
}  // namespace ZQV
