/*
 * Checks the sizes, scratch areas and properties worked out for acceleration structures, without
 * building one. Small factories make descriptors of triangles or instances, and describe() turns
 * them into the BVHDescriptor from which builder kinds, layouts and flags are read. Some tests
 * compare with worked byte counts, while others look for sums that wrap, for the way scratch areas
 * share space, and for how one geometry changes what holds for the whole structure. The tests keep
 * no state between them, and the one that sets an environment variable does so in a child process.
 */
#include "raytracing/layout/zqvs_bvh_scratch.h"

#include "platform/system/recorder.h"
#include "support/zqvs_bits.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using enum BVHBuilderKind;

constexpr uint32_t kRefit = NYQAccelerationStructureUsageRefit;
constexpr uint32_t kFastIntersection = NYQAccelerationStructureUsagePreferFastIntersection;

// The structure gets this one geometry. Tests that need more resize or replace geometryDescriptors
// afterwards.
NYQ4PrimitiveAccelerationStructureDescriptor structureOf(descriptors::AnyGeometry<NYQ4Memory> geometry,
                                                         uint32_t usage = 0, uint64_t keyframes = 1) {
    NYQ4PrimitiveAccelerationStructureDescriptor structure;
    structure.geometryDescriptors = {geometry};
    structure.usage = usage;
    structure.motionKeyframeCount = keyframes;
    return structure;
}

// Passing std::nullopt leaves the triangles without an index buffer, which decides whether they
// can be paired in a refit.
template <class Kind = NYQ4AccelerationStructureTriangleGeometryDescriptor>
Kind triangles(uint64_t count, std::optional<NYQIndexType> indices = NYQIndexType::UInt32) {
    Kind geometry;
    geometry.triangleCount = count;
    if (indices) {
        // The address only has to be non-zero for the buffer to count as set. Its length stays at
        // 16 bytes however many triangles are asked for.
        geometry.indexBuffer = {0x1000, 16};
        geometry.indexType = *indices;
    }
    return geometry;
}

NYQInstanceAccelerationStructureDescriptor instances(uint64_t count, uint32_t usage = 0) {
    NYQInstanceAccelerationStructureDescriptor structure;
    structure.instanceCount = count;
    structure.usage = usage;
    return structure;
}

// With forRefit the same structure can be described differently: unindexed triangles are paired
// for a build, but not for a refit unless the environment allows it.
BVHDescriptor describe(const NYQAccelerationStructureDescriptor& structure, bool forRefit = false) {
    return {structure, forRefit};
}

TEST(AccelerationStructureSizes, MatchWorkedValuesAndAllocateNothing) {
    const auto expect = [](const NYQAccelerationStructureDescriptor& structure, BVHBuilderKind builder, uint64_t size,
                           uint64_t scratch) {
        // The caller has made the descriptor, vector included, before this counter starts, and the
        // count is read before describe() runs. So it covers accelerationStructureSizes() alone.
        const test::AllocationCounter allocations;
        const NYQAccelerationStructureSizes sizes = accelerationStructureSizes(structure);
        EXPECT_EQ(allocations.count(), 0u);
        EXPECT_EQ(describe(structure).builderKind, builder) << size;
        EXPECT_EQ(sizes.accelerationStructureSize, size);
        EXPECT_EQ(sizes.buildScratchBufferSize, scratch);
    };
    NYQ4AccelerationStructureBoundingBoxGeometryDescriptor boxes;
    boxes.boundingBoxCount = 1000;
    NYQ4AccelerationStructureCurveGeometryDescriptor curves;
    curves.segmentCount = 100;
    curves.controlPointCount = 400;
    const auto motionTriangles = triangles<NYQ4AccelerationStructureMotionTriangleGeometryDescriptor>(1000);

    // A structure without geometries still needs memory, both for itself and for scratch.
    expect(NYQPrimitiveAccelerationStructureDescriptor(), Small, 384, 320);
    expect(structureOf(triangles(100, NYQIndexType::UInt16)), Small, 11'008, 5'504);
    expect(instances(10), Small, 2'496, 704);
    expect(structureOf(boxes), Small, 85'120, 41'536);
    // 16'384 primitives are the last that the Small builder takes, and one more moves the
    // structure to Medium.
    expect(structureOf(triangles(16'384)), Small, 1'730'752, 1'002'112);
    expect(structureOf(triangles(16'385)), Medium, 1'847'744, 1'032'576);
    expect(structureOf(triangles(100'000), kRefit), Medium, 11'025'728, 6'194'944);
    // Without a preference for fast intersection, size alone leads to Medium, as with the 100'000
    // triangles above. With it, large structures go to TopDown, as do the 5'000 instances below.
    expect(structureOf(triangles(600'000), kFastIntersection), TopDown, 66'103'552, 33'336'896);
    expect(instances(5'000, kFastIntersection), TopDown, 1'082'368, 228'928);
    // Motion and curves lead to TopDown even without any usage flag and with as few as 100
    // segments.
    expect(structureOf(motionTriangles, 0, 3), TopDown, 345'856, 263'296);
    expect(structureOf(curves), TopDown, 23'168, 10'560);
}

TEST(AccelerationStructureSizes, LeafAreasHaveRoomForWhatEachNodeLeavesUnused) {
    // Ten leaves of 64 bytes fill their 640 bytes exactly. At 36 bytes they would need 360 but get
    // 512, and at 20 bytes they would need 200 but get 384.
    const auto area = [](uint64_t stride) { return bvhComputeSizeForLeaves(10, 3, stride); };
    EXPECT_THAT((std::array{area(36), area(64), area(20)}), ElementsAre(512, 640, 384));
}

TEST(AccelerationStructureSizes, DoNotWrapAtFourGigabytes) {
    const BVHDescriptor bvh =
        describe(structureOf(triangles(300'000'000), NYQAccelerationStructureUsageExtendedLimits));
    // Each triangle has room for four indices of 4 bytes, so 300'000'000 * 16 = 4'800'000'000,
    // which is more than 32 bits hold. The pairing area takes 36 bytes for each triangle and goes
    // further still.
    EXPECT_EQ(bvh.indexBytes, 4'800'000'000u);
    EXPECT_EQ(std::get<TopDownScratchInfo>(BVHLayout(bvh).scratch).pairing.pairingArea2.size, 10'800'000'000u);
}

TEST(AccelerationStructureSizes, LetTheLargestGeometryPairItsTrianglesWhereverItStands) {
    auto structure = structureOf(triangles(1000));
    structure.geometryDescriptors = {triangles(10), triangles(1000), triangles(20)};
    // The area is sized for the largest geometry and not for the sum: 1000 * 36 = 36'000, where
    // all 1030 triangles would give 37'080. The largest stands in the middle here, so taking the
    // first or the last would show.
    EXPECT_EQ(std::get<PLOCScratchInfo>(BVHLayout(describe(structure)).scratch).pairing.pairingArea2.size, 36'000u);
}

TEST(AccelerationStructureSizes, NeverFallAsAFigureGrowsPastItsField) {
    using namespace descriptors;
    // Sets one member, given as a pointer to member, and then repeats the geometry count times, so
    // that sums over geometries are tested as well as products within one.
    const auto withGeometries = [](auto geometry, auto field, uint64_t value, size_t count = 1,
                                   uint64_t keyframes = 1) {
        geometry.*field = value;
        auto structure = structureOf(geometry, 0, keyframes);
        structure.geometryDescriptors.resize(count, structure.geometryDescriptors[0]);
        return accelerationStructureSizes(structure);
    };
    const auto withInstances = [](auto field, uint64_t value) {
        NYQ4InstanceAccelerationStructureDescriptor structure;
        structure.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType::IndirectMotion;
        // Both counts start at 1000, so that the member under test is multiplied with something
        // other than zero.
        structure.instanceCount = structure.motionTransformCount = 1000;
        structure.*field = value;
        return accelerationStructureSizes(structure);
    };
    using Triangles = NYQ4AccelerationStructureTriangleGeometryDescriptor;
    using Curves = NYQ4AccelerationStructureCurveGeometryDescriptor;
    using MovingCurves = NYQ4AccelerationStructureMotionCurveGeometryDescriptor;
    using MovingBoxes = NYQ4AccelerationStructureMotionBoundingBoxGeometryDescriptor;
    using Instances = NYQ4InstanceAccelerationStructureDescriptor;
    Curves curve;
    curve.segmentCount = 1;
    MovingCurves movingCurve;
    movingCurve.segmentCount = 1;
    // Each entry grows one figure, or a count together with the keyframes. The newer descriptors
    // carry the number of keyframes as a plain figure, so huge values need no lists of that
    // length.
    const std::function<NYQAccelerationStructureSizes(uint64_t)> kinds[] = {
        [&](uint64_t value) { return withGeometries(Triangles(), &Triangles::triangleCount, value); },
        [&](uint64_t value) { return withGeometries(Triangles(), &Triangles::triangleCount, value, 2); },
        [&](uint64_t value) { return withGeometries(triangles(100), &Triangles::primitiveDataElementSize, value, 3); },
        [&](uint64_t value) { return withGeometries(curve, &Curves::segmentCount, value); },
        [&](uint64_t value) { return withGeometries(curve, &Curves::controlPointCount, value, 2); },
        [&](uint64_t value) { return withGeometries(movingCurve, &MovingCurves::controlPointCount, value, 2, value); },
        [&](uint64_t value) {
            // Here the boxes stay at 1 << 24 and the keyframes alone grow.
            return withGeometries(MovingBoxes(), &MovingBoxes::boundingBoxCount, 1 << 24, 1, value);
        },
        [&](uint64_t value) { return withGeometries(MovingBoxes(), &MovingBoxes::boundingBoxCount, value, 2, value); },
        [&](uint64_t value) { return withInstances(&Instances::instanceCount, value); },
        [&](uint64_t value) { return withInstances(&Instances::motionTransformCount, value); },
        [&](uint64_t value) { return withInstances(&Instances::motionTransformStride, value); },
    };
    for (const auto& sizesWith : kinds) {
        SCOPED_TRACE(&sizesWith - kinds);
        NYQAccelerationStructureSizes before = sizesWith(uint64_t{1} << 28);
        // The first size must already be past 32 bits, or the comparisons below could pass without
        // reaching the range that matters.
        EXPECT_GT(before.accelerationStructureSize, uint64_t{1} << 32);
        for (unsigned exponent = 29; exponent <= 64; ++exponent) {
            // Adding one at odd exponents alternates between a run of set low bits and a power of
            // two. The values thus fall on both sides of field widths: 2^32 - 1 at exponent 32,
            // 2^33 at 33, and the largest 64-bit value at 64.
            const NYQAccelerationStructureSizes sizes = sizesWith(lowBits(exponent) + (exponent % 2));
            EXPECT_GE(sizes.accelerationStructureSize, before.accelerationStructureSize) << exponent;
            EXPECT_GE(sizes.buildScratchBufferSize, before.buildScratchBufferSize) << exponent;
            before = sizes;
        }
    }
}

TEST(ScratchAllocator, KeepsATemporaryInTheStructureOnlyIfItEndsBeforeTheEnd) {
    ScratchAllocator allocator(256);
    // Sizes are rounded up to 64 bytes, so 130 takes 192 of the structure's 256.
    EXPECT_EQ(allocator.allocate(ScratchArea::Build, 130).member, ScratchMember::Structure);
    // One byte takes 64, which would end at 192 + 64 = 256, exactly the end of the structure, and
    // so it goes to the scratch buffer instead.
    EXPECT_EQ(allocator.allocate(ScratchArea::Build, 1).member, ScratchMember::ScratchBuffer);
    // Another area starts again at offset 0 and doesn't follow what Build has taken.
    EXPECT_EQ(allocator.allocate(ScratchArea::Pairing, 192).offset, 0u);
    allocator.allocate(ScratchArea::Persistent, 65);
    // The one byte counts as 64 and the 65 persistent bytes as 128. The 192 bytes for pairing add
    // nothing.
    EXPECT_EQ(allocator.buildScratchSize(), 64u + 128 + 64);
}

TEST(BVHDescriptor, InstanceDescriptorsDifferByGeneration) {
    const auto motion = NYQAccelerationStructureInstanceDescriptorType::Motion;
    NYQInstanceAccelerationStructureDescriptor classic;
    NYQ4InstanceAccelerationStructureDescriptor newer;
    EXPECT_EQ(describe(classic).instanceDescriptorStride, 64u);
    EXPECT_EQ(describe(NYQIndirectInstanceAccelerationStructureDescriptor()).instanceDescriptorStride, 72u);
    classic.instanceDescriptorType = newer.instanceDescriptorType = motion;
    // For the classic generation an explicit 0 is a stride like any other, and must not be
    // replaced by the descriptor's size.
    classic.instanceDescriptorStride = 0;
    EXPECT_TRUE(describe(classic).hasMotion);
    EXPECT_EQ(describe(classic).instanceDescriptorStride, 0u) << "the caller's own 0 repeats the first descriptor";
    EXPECT_FALSE(describe(newer).hasMotion);
    // The newer structure's stride is left as constructed, and the size of the instance type's
    // descriptor is used for it.
    EXPECT_EQ(describe(newer).instanceDescriptorStride, NYQAccelerationStructureInstanceDescriptorSize(motion));
}

TEST(BVHDescriptor, PairsUnindexedTrianglesOnlyIfTheyStayPutOrTheEnvironmentAllows) {
    const auto still = structureOf(triangles(86, std::nullopt));
    // The variable is set in the child alone, so the checks after it run in a process that has not
    // had it set.
    test::runInChildProcess([&] {
        const test::ScopedEnvironment allow("ZQV_ALWAYS_ALLOW_VERT_MATCHING_ON_POS", "1");
        EXPECT_TRUE(describe(still, true).pairsTriangles());
    });
    EXPECT_TRUE(describe(still).pairsTriangles());
    // 86 triangles have 258 corners, too many for indices of one byte. Four indices of 2 bytes
    // each make 86 * 8 = 688 bytes, rounded up to 704.
    EXPECT_EQ(describe(still).indexBytes, 704u);
    EXPECT_FALSE(describe(still, true).pairsTriangles());
    EXPECT_FALSE(describe(structureOf(triangles(86, std::nullopt), kRefit)).pairsTriangles());
}

TEST(BVHDescriptor, OneGeometryOfItsOwnKeepsAllFromSharingTheirAttributesOrBeingSplit) {
    const auto with = [](size_t changed, auto change) {
        // Three geometries of 200'000 triangles with fast intersection preferred make a structure
        // large enough for TopDown, so that spatial splits are possible before the change.
        auto structure = structureOf(triangles(200'000), kFastIntersection);
        structure.geometryDescriptors.resize(3, structure.geometryDescriptors[0]);
        change(std::get<NYQ4AccelerationStructureTriangleGeometryDescriptor>(structure.geometryDescriptors[changed]));
        const BVHDescriptor bvh = describe(structure);
        return std::pair(bvh.uniformGeometryAttributes, bvh.useSpatialSplits());
    };
    using testing::Pair;
    // The odd one is tried in each position, since a comparison that skips the first or the last
    // geometry would pass otherwise.
    for (size_t index = 0; index < 3; ++index) {
        // The number of triangles is not among the attributes that have to agree.
        EXPECT_THAT(with(index, [](auto& geometry) { geometry.triangleCount = 300'000; }), Pair(true, true));
        EXPECT_THAT(with(index, [](auto& geometry) { geometry.opaque = !geometry.opaque; }), Pair(false, true));
        EXPECT_THAT(with(index, [](auto& geometry) { geometry.intersectionFunctionTableOffset = 1; }),
                    Pair(false, true));
        // A split can put one triangle into several leaves, so a single geometry that forbids
        // duplicate invocations rules splits out for the whole structure.
        EXPECT_THAT(with(index, [](auto& geometry) { geometry.allowDuplicateIntersectionFunctionInvocation = false; }),
                    Pair(true, false));
    }
}

TEST(BVHDescriptor, ReportsKeyframeMismatchesAndMixedKindsAndGoesOn) {
    const sys::Recorder recorder;
    NYQAccelerationStructureMotionCurveGeometryDescriptor curves;
    curves.segmentCount = 5;
    // Two keyframes of control points disagree with the three that the structure declares below.
    curves.controlPointBuffers.resize(2);
    NYQAccelerationStructureTriangleGeometryDescriptor stranger;
    stranger.triangleCount = 7;
    NYQPrimitiveAccelerationStructureDescriptor structure;
    structure.motionKeyframeCount = 3;

    structure.geometryDescriptors = {stranger, stranger};
    // Triangles without motion in a structure of 3 keyframes are reported but still counted, 7 +
    // 7.
    EXPECT_EQ(describe(structure).primitiveCount, 14u);
    structure.geometryDescriptors = {curves, stranger};
    // With mixed kinds the first geometry decides, so the stranger's 7 triangles are left out of
    // the count.
    EXPECT_EQ(describe(structure).primitiveCount, 5u);

    const auto single = HasSubstr(
        "has 3 keyframes and NYQAccelerationStructureTriangleGeometryDescriptor which can have only one keyframe).");
    EXPECT_THAT(recorder.failures(),
                ElementsAre(single, single, HasSubstr("of one kind"),
                            HasSubstr("has 3 keyframes and and one of the "
                                      "NYQAccelerationStructureMotionCurveGeometryDescriptor has 2 keyframes)."),
                            HasSubstr("has 0 keyframes).")));
}

}  // namespace
}  // namespace ZQV
