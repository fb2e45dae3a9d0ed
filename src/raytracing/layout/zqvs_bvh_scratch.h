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
    uint32_t elementSize = 0;  ///< 1 if kernels take the array's size in bytes.
    uint64_t offset = 0;       ///< The offset in the area's part of `member`.
    uint64_t size = 0;

    uint64_t count() const { return allocated ? size / elementSize : 0; }
    /// Returns the same memory, for elements of another size.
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
    /// The size that applications are told, with room for aligning their offset.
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

/// Arrays are numbered as in the kernels.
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

/// The arrays of a top-down build. In a wide build, some of them share memory in different phases.
struct TopDownScratchInfo {
    TrianglePairingScratch pairing;
    ScratchEntry scratchInitBlock, instanceScratch;
    uint32_t structureOffsetWidth = 0;

    // For the binary tree.
    ScratchEntry referenceRecords, referenceWordsA, referenceWordsB, referenceKeys, referenceBlockWords;
    ScratchEntry nodeWords, nodeRecords, leafNodeRecords, leafReferences, leafListA, leafListB;
    ScratchEntry batchListA, batchListB, splitBatchWords, batchRecords, batchPairRecords;
    ScratchEntry finishArguments, levelArguments;
    // Only the kernels know what these blocks contain.
    ScratchEntry fixedBlockA, fixedBlockB, fixedBlockD, fixedBlockF, fixedBlockG, fixedBlockH;

    // Only for motion.
    ScratchEntry motionBlockA, motionBlockB, motionWordA, motionWordB, motionWordC;
    ScratchEntry motionBatchRecords, motionLeafRecords;

    // Only for narrow builds.
    ScratchEntry childIndices, innerNodeWords, innerPrefixA, innerPrefixB, innerPrefixBlocksA, innerPrefixBlocksB;
    ScratchEntry nodeOffsets, encodeNodeWordsA, encodeNodeWordsB, encodeCounterBlock, refitBlock, refitNodeOffsets;
    uint32_t innerNodeCount = 0;
    uint32_t nodeOffsetWidth = 0;

    // Only for wide builds.
    ScratchEntry wideNodeRecords, wideInnerRecordsA, wideInnerRecordsB, wideLeafReferences, wideNodeOffsets;
    ScratchEntry wideReferenceRecords, wideGroupWords, wideNodeKeys, wideFixedBlock, wideArgumentBlock, wideStatusWord;
};

/// The counts from which the sizes of a top-down build's arrays follow.
struct TopDownCounts {
    explicit TopDownCounts(const BVHDescriptor& bvh);

    uint16_t nodeIndexWidth() const { return narrow<uint16_t>(std::clamp(byteWidthOf(nodes), 2u, 4u)); }

    uint64_t leaves;
    uint64_t temporalReferences;
    uint64_t leafCapacity;
    uint64_t innerNodes;
    uint64_t nodes;  ///< Leaves and inner nodes of the binary tree.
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

/// The answer to the device's size query.
NYQAccelerationStructureSizes accelerationStructureSizes(const NYQAccelerationStructureDescriptor& descriptor);

}  // namespace ZQV
