// The arrays that a build has in its scratch memory.
#pragma once

#include "raytracing/passes/zqvs_build_inputs.h"

namespace ZQV {

inline std::vector<ScratchEntry> entriesOf(const TrianglePairingScratch& s, std::vector<ScratchEntry> others) {
    others.insert(others.end(),
                  {s.pairingArea1, s.pairingArea2, s.pairingArea3, s.pairingArea4, s.pairingArea6, s.pairedIndices});
    return others;
}

// clang-format off
inline std::vector<ScratchEntry> entriesOf(const PLOCScratchInfo& s) {
    return entriesOf(s.pairing, {
        s.leafReferences, s.builderState, s.smallNodeRecords, s.smallInnerRecordsA, s.smallInnerRecordsB,
        s.mediumReferences, s.groupLeafReferences, s.clusterRecords, s.mediumFixedBlock, s.groupRecordsA, s.groupWordsA,
        s.groupRecordsB, s.binnedKeys, s.binnedNodes, s.binnedBlocks, s.binnedBins, s.binnedGroupWords});
}

inline std::vector<ScratchEntry> entriesOf(const TopDownScratchInfo& s) {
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

/// Those that hold anything.
inline std::vector<ScratchEntry> entriesOf(const BVHLayout& layout) {
    auto entries = std::visit([](const auto& info) { return entriesOf(info); }, layout.scratch);
    std::erase_if(entries, [](const ScratchEntry& entry) { return entry.size == 0; });
    return entries;
}

}  // namespace ZQV
