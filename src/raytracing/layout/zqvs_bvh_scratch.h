// The places of a build's temporary arrays. The size query and the build compute the same layout.
#pragma once

#include "raytracing/layout/zqvs_bvh_size.h"

#include <array>

namespace ZQV {

/// All areas but `Persistent` are used in different phases of a build, so they share memory.
enum class ScratchArea : uint8_t { Pairing, Build, Encode, Persistent };

/// Temporary data can also lie in the structure's memory, since the structure is written last.
enum class ScratchMember : uint8_t { Structure, ScratchBuffer };

struct ScratchEntry {
    bool allocated = false;
    ScratchArea area = ScratchArea::Pairing;
    ScratchMember member = ScratchMember::Structure;
    uint32_t elementSize = 0;  ///< 1 for an array whose length kernels take in bytes.
    uint64_t offset = 0;       ///< From the start of the memory that `area` and `member` name.
    uint64_t size = 0;

    uint64_t count() const { return allocated ? size / elementSize : 0; }
    ScratchEntry reusedFor(uint32_t otherElementSize) const {
        ScratchEntry entry = *this;
        entry.elementSize = otherElementSize;
        return entry;
    }
};

class ScratchAllocator {
public:
    static constexpr uint64_t kAlignment = 64;

    explicit ScratchAllocator(uint64_t structureSize) : structureSize_(structureSize) {}

    ScratchEntry allocate(ScratchArea area, uint64_t count, uint32_t elementSize = 1);

    /// The size of the largest temporary area in the scratch buffer.
    uint64_t temporaryBytes() const;
    uint64_t persistentBytes() const { return persistentCursor_; }
    /// The scratch size that applications are told, with room to align the offset that they choose.
    uint64_t buildScratchSize() const { return temporaryBytes() + persistentBytes() + kAlignment; }

private:
    struct Cursors {
        uint64_t inStructure = 0;
        uint64_t inScratchBuffer = 0;
    };

    uint64_t structureSize_;
    std::array<Cursors, 3> temporaryCursors_{};
    uint64_t persistentCursor_ = 0;
};

struct TrianglePairingScratch {
    ScratchEntry pairingArea1, pairingArea6, pairingArea2, pairingArea3, pairingArea4, pairedIndices;
};

/// The arrays of a small or a medium build.
struct PLOCScratchInfo {
    static constexpr uint32_t layoutTag = 2;

    TrianglePairingScratch pairing;
    ScratchEntry leafReferences, builderState;
    ScratchEntry smallNodeRecords, smallInnerRecordsA, smallInnerRecordsB;
    ScratchEntry mediumReferences, groupLeafReferences, mediumFixedBlock;
    ScratchEntry clusterRecords, binnedReferences;  ///< These two share their memory.
    ScratchEntry groupRecordsA, groupWordsA, groupRecordsB;
    ScratchEntry binnedKeys, binnedNodes, binnedBlocks, binnedBins, binnedGroupWords;
};

/// The arrays of a top-down build. Some can share memory, which they use in different phases.
struct TopDownScratchInfo {
    TrianglePairingScratch pairing;
    ScratchEntry scratchInitBlock, instanceScratch;
    uint32_t structureOffsetWidth = 0;

    ScratchEntry referenceRecords, referenceWordsA, referenceWordsB, referenceKeys, referenceBlockWords;
    ScratchEntry nodeWords, nodeRecords, leafNodeRecords, leafReferences, leafListA, leafListB;
    ScratchEntry batchListA, batchListB, splitBatchWords, batchRecords, batchPairRecords;
    ScratchEntry finishArguments, levelArguments;
    // Only the kernels know what these blocks contain.
    ScratchEntry fixedBlockA, fixedBlockB, fixedBlockD, fixedBlockF, fixedBlockG, fixedBlockH;

    ScratchEntry motionBlockA, motionBlockB, motionWordA, motionWordB, motionWordC;
    ScratchEntry motionBatchRecords, motionLeafRecords;

    // Only for builds with motion or curves.
    ScratchEntry childIndices, innerNodeWords, innerPrefixA, innerPrefixB, innerPrefixBlocksA, innerPrefixBlocksB;
    ScratchEntry nodeOffsets, encodeNodeWordsA, encodeNodeWordsB, encodeCounterBlock, refitBlock, refitNodeOffsets;
    uint32_t innerNodeCount = 0;
    uint32_t nodeOffsetWidth = 0;

    // Only for builds without motion and curves.
    ScratchEntry wideNodeRecords, wideInnerRecordsA, wideInnerRecordsB, wideLeafReferences, wideNodeOffsets;
    ScratchEntry wideReferenceRecords, wideGroupWords, wideNodeKeys, wideFixedBlock, wideArgumentBlock, wideStatusWord;
};

struct TopDownCounts {
    explicit TopDownCounts(const BVHDescriptor& bvh);

    uint16_t nodeIndexWidth() const { return narrow<uint16_t>(std::clamp(byteWidthOf(nodes), 2u, 4u)); }

    uint64_t leaves;
    uint64_t temporalReferences;
    uint64_t leafCapacity;
    uint64_t innerNodes;
    uint64_t nodes;  ///< Leaves and inner nodes. Without motion and curves, of a binary tree that is widened later.
    uint64_t batchSize;
    uint64_t batches;
};

PLOCScratchInfo allocatePLOCScratch(const BVHDescriptor& bvh, ScratchAllocator& allocator);
TopDownScratchInfo allocateTopDownScratch(const BVHDescriptor& bvh, ScratchAllocator& allocator, uint64_t treeBytes);

struct BVHLayout {
    explicit BVHLayout(const BVHDescriptor& bvh);

    BVHSize size;
    ScratchAllocator allocator;
    std::variant<PLOCScratchInfo, TopDownScratchInfo> scratch;
};

NYQAccelerationStructureSizes accelerationStructureSizes(const NYQAccelerationStructureDescriptor& descriptor);

}  // namespace ZQV
