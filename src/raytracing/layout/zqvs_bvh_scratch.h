// Where the temporary arrays of a build lie. The size query and the build compute the same layout.
#pragma once

#include "raytracing/layout/zqvs_bvh_size.h"

#include <array>

namespace ZQV {

/// The temporary areas belong to phases of a build that never overlap, so they share memory.
enum class ScratchArea : uint8_t { Pairing, Build, Encode, Persistent };

/// The structure is written last, so until then its memory can hold temporaries.
enum class ScratchMember : uint8_t { Structure, ScratchBuffer };

struct ScratchEntry {
    bool allocated = false;
    ScratchArea area = ScratchArea::Pairing;
    ScratchMember member = ScratchMember::Structure;
    uint32_t elementSize = 0;  ///< 1 where kernels are told the size in bytes. All zeros is the quickest to make.
    uint64_t offset = 0;       ///< Within its area's part of that member.
    uint64_t size = 0;

    uint64_t count() const { return allocated ? size / elementSize : 0; }
    /// The same memory for elements of another size.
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

    /// The room of the largest temporary area in the scratch buffer.
    uint64_t temporaryBytes() const;
    uint64_t persistentBytes() const { return persistentCursor_; }
    /// Both, and the slack for aligning the application's offset.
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

/// The kernels know these arrays by number.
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
    ScratchEntry clusterRecords, binnedReferences;  ///< The same memory.
    ScratchEntry groupRecordsA, groupWordsA, groupRecordsB;
    ScratchEntry binnedKeys, binnedNodes, binnedBlocks, binnedBins, binnedGroupWords;
};

/// The arrays of a top-down build. Some entries of a wide build are copies: two phases use the same memory.
struct TopDownScratchInfo {
    TrianglePairingScratch pairing;
    ScratchEntry scratchInitBlock, instanceScratch;
    uint32_t structureOffsetWidth = 0;

    // The binary tree.
    ScratchEntry referenceRecords, referenceWordsA, referenceWordsB, referenceKeys, referenceBlockWords;
    ScratchEntry nodeWords, nodeRecords, leafNodeRecords, leafReferences, leafListA, leafListB;
    ScratchEntry batchListA, batchListB, splitBatchWords, batchRecords, batchPairRecords;
    ScratchEntry finishArguments, levelArguments;
    // What these hold is the kernels' business; the driver knows only their sizes.
    ScratchEntry fixedBlockA, fixedBlockB, fixedBlockD, fixedBlockF, fixedBlockG, fixedBlockH;

    // Only with motion.
    ScratchEntry motionBlockA, motionBlockB, motionWordA, motionWordB, motionWordC;
    ScratchEntry motionBatchRecords, motionLeafRecords;

    // Only in builds that are not wide.
    ScratchEntry childIndices, innerNodeWords, innerPrefixA, innerPrefixB, innerPrefixBlocksA, innerPrefixBlocksB;
    ScratchEntry nodeOffsets, encodeNodeWordsA, encodeNodeWordsB, encodeCounterBlock, refitBlock, refitNodeOffsets;
    uint32_t innerNodeCount = 0;
    uint32_t nodeOffsetWidth = 0;

    // Only in wide builds.
    ScratchEntry wideNodeRecords, wideInnerRecordsA, wideInnerRecordsB, wideLeafReferences, wideNodeOffsets;
    ScratchEntry wideReferenceRecords, wideGroupWords, wideNodeKeys, wideFixedBlock, wideArgumentBlock, wideStatusWord;
};

/// The figures from which a top-down build's arrays are sized.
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

/// Everything about the memory of one build.
struct BVHLayout {
    explicit BVHLayout(const BVHDescriptor& bvh);

    BVHSize size;
    ScratchAllocator allocator;
    std::variant<PLOCScratchInfo, TopDownScratchInfo> scratch;
};

/// The answer to the device's size query.
NYQAccelerationStructureSizes accelerationStructureSizes(const NYQAccelerationStructureDescriptor& descriptor);

}  // namespace ZQV
