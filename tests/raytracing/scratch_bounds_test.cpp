#include "raytracing/passes/zqvs_build_inputs.h"

#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

std::vector<ScratchEntry> entriesOf(const TrianglePairingScratch& s, std::vector<ScratchEntry> others) {
    others.insert(others.end(),
                  {s.pairingArea1, s.pairingArea2, s.pairingArea3, s.pairingArea4, s.pairingArea6, s.pairedIndices});
    return others;
}

// clang-format off
std::vector<ScratchEntry> entriesOf(const PLOCScratchInfo& s) {
    return entriesOf(s.pairing, {
        s.leafReferences, s.builderState, s.smallNodeRecords, s.smallInnerRecordsA, s.smallInnerRecordsB,
        s.mediumReferences, s.groupLeafReferences, s.clusterRecords, s.mediumFixedBlock, s.groupRecordsA, s.groupWordsA,
        s.groupRecordsB, s.binnedKeys, s.binnedNodes, s.binnedBlocks, s.binnedBins, s.binnedGroupWords});
}

std::vector<ScratchEntry> entriesOf(const TopDownScratchInfo& s) {
    return entriesOf(s.pairing, {
        s.scratchInitBlock, s.instanceScratch, s.referenceRecords, s.referenceWordsA, s.referenceWordsB,
        s.referenceKeys, s.referenceBlockWords, s.nodeWords, s.nodeRecords, s.leafNodeRecords, s.leafReferences,
        s.leafListA, s.leafListB, s.batchListA, s.batchListB, s.splitBatchWords, s.batchRecords, s.batchPairRecords,
        s.fixedBlockA, s.fixedBlockB, s.finishArguments, s.fixedBlockD, s.levelArguments, s.fixedBlockF, s.fixedBlockG,
        s.fixedBlockH, s.motionBlockA, s.motionBlockB, s.motionWordA, s.motionWordB, s.motionWordC,
        s.motionBatchRecords, s.motionLeafRecords, s.childIndices, s.innerNodeWords, s.innerPrefixA, s.innerPrefixB,
        s.innerPrefixBlocksA, s.innerPrefixBlocksB, s.nodeOffsets, s.encodeNodeWordsA, s.encodeNodeWordsB,
        s.encodeCounterBlock, s.refitBlock, s.refitNodeOffsets, s.wideNodeRecords, s.wideInnerRecordsA,
        s.wideInnerRecordsB, s.wideLeafReferences, s.wideNodeOffsets, s.wideReferenceRecords, s.wideGroupWords,
        s.wideNodeKeys, s.wideFixedBlock, s.wideArgumentBlock, s.wideStatusWord});
}
// clang-format on

BVHDescriptor randomDescriptor(std::mt19937& random) {
    using namespace descriptors;
    const uint64_t count = random() % (uint64_t{2} << random() % 28);
    const uint32_t usage = random() % 64;
    const uint32_t kind = random() % 7;
    if (kind == 6) {
        NYQ4InstanceAccelerationStructureDescriptor instances;
        instances.usage = usage;
        instances.instanceCount = instances.motionTransformCount = count;
        instances.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType(random() % 5);
        return {getSelectedRiaBvhGen(), instances, false};
    }
    const AnyGeometry<NYQ4Memory> kKinds[] = {TriangleGeometry<NYQ4Memory>(),
                                              BoundingBoxGeometry<NYQ4Memory>(),
                                              CurveGeometry<NYQ4Memory>(),
                                              MotionTriangleGeometry<NYQ4Memory>(),
                                              MotionBoundingBoxGeometry<NYQ4Memory>(),
                                              MotionCurveGeometry<NYQ4Memory>()};
    NYQ4PrimitiveAccelerationStructureDescriptor primitives;
    primitives.usage = usage;
    primitives.motionKeyframeCount = kind < 3 ? 1 : 1 + random() % 3;
    primitives.geometryDescriptors.assign(random() % 20, kKinds[kind]);
    const auto fill = [&](auto& geometry) {
        const uint64_t share = count / primitives.geometryDescriptors.size();
        if constexpr (requires { geometry.triangleCount; }) {
            geometry.triangleCount = share;
        } else if constexpr (requires { geometry.segmentCount; }) {
            geometry.segmentCount = geometry.controlPointCount = share;
        } else {
            geometry.boundingBoxCount = share;
        }
    };
    for (auto& geometry : primitives.geometryDescriptors) {
        std::visit(fill, geometry);
    }
    return {getSelectedRiaBvhGen(), primitives, false};
}

TEST(BuildScratch, EveryEntryLiesInsideTheReportedSizesAndApartFromThoseThatLiveWithIt) {
    constexpr GpuAddress kStructure = uint64_t{1} << 40;
    constexpr GpuAddress kScratch = uint64_t{1} << 44;
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        const BVHLayout layout(randomDescriptor(random));
        const uint64_t offset = round % 2 * 100;
        const ScratchAddresses addresses(layout.allocator, kStructure, kScratch, offset);
        auto entries = std::visit([](const auto& info) { return entriesOf(info); }, layout.scratch);
        std::erase_if(entries, [](const ScratchEntry& entry) { return entry.size == 0; });

        for (const ScratchEntry& entry : entries) {
            const GpuAddress start = addresses.address(entry);
            const bool inStructure = start < kScratch;
            ASSERT_GE(start, inStructure ? kStructure : kScratch + offset) << round;
            ASSERT_LE(start + entry.size, inStructure ? kStructure + layout.size.structureSize
                                                      : kScratch + offset + layout.allocator.buildScratchSize())
                << round;
            const auto collides = [&](const ScratchEntry& other) {
                const bool liveTogether = other.area == entry.area || other.area == ScratchArea::Persistent;
                return other != entry && liveTogether && start < addresses.address(other) + other.size &&
                       addresses.address(other) < start + entry.size;
            };
            ASSERT_TRUE(std::ranges::none_of(entries, collides)) << round;
        }
    }
}

}  // namespace
}  // namespace ZQV
