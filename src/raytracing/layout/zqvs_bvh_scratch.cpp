// Lays out a build's scratch memory. Keep the order of allocations: the size, which applications see, depends on it.
#include "raytracing/layout/zqvs_bvh_scratch.h"

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

using enum ScratchArea;

// Computes where each temporary array of a build lies, either in the scratch buffer or in the
// memory of the structure being built. A BVHLayout first calculates the structure's size, because
// the allocator needs it to know how much room it can borrow there, and then runs the top-down or
// the PLOC layout. Both take their counts from the descriptor and request arrays one after another
// from the same allocator. `Persistent` arrays keep their memory to themselves, while the
// temporary areas overlap one another, so an array that a later phase still reads must not lie in
// the area of an earlier one. Size queries run the same layout as builds, so both see the same
// sizes.
constexpr uint64_t instanceBatchSize = 256;
constexpr uint64_t primitiveBatchSize = 512;

// Element sizes in bytes.
constexpr uint32_t kWord = 4;
// The bytes of one entry in the arrays of launch arguments.
constexpr uint32_t kLaunchShape = 24;
constexpr uint32_t kWideInnerRecordB = 24;

// Without pairing, all entries stay empty. The `Pairing` arrays are sized for the largest
// geometry, at 16 + 4 + 36 = 56 bytes for each of its primitives, while the `Persistent` ones
// cover the whole structure.
TrianglePairingScratch allocatePairing(const BVHDescriptor& bvh, ScratchAllocator& allocator) {
    if (!bvh.pairsTriangles()) {
        return {};
    }
    const uint64_t largestGeometry = bvh.maxGeometryPrimitiveCount;
    // A braced list is evaluated from left to right, so the order of these lines is also the order
    // of allocation.
    return {
        .pairingArea1 = allocator.allocate(Pairing, largestGeometry * 16),
        .pairingArea6 = allocator.allocate(Pairing, largestGeometry * 4),
        .pairingArea2 = allocator.allocate(Pairing, largestGeometry * 36),
        .pairingArea3 = allocator.allocate(Persistent, bvh.primitiveCount, 8),
        .pairingArea4 = allocator.allocate(Persistent, bvh.geometryCount, 8),
        .pairedIndices = allocator.allocate(Persistent, bvh.indexBytes),
    };
}

void allocateSmall(const BVHDescriptor& bvh, ScratchAllocator& allocator, PLOCScratchInfo& info) {
    const uint64_t inner = bvh.maxInnerNodeCount();
    // One array must hold either a record for each primitive or one for each inner node, so the
    // larger count decides.
    info.smallNodeRecords = allocator.allocate(Persistent, std::max<uint64_t>(bvh.primitiveCount, inner), 24);
    info.smallInnerRecordsA = allocator.allocate(Persistent, inner, 24);
    info.smallInnerRecordsB = allocator.allocate(Persistent, inner, 16);
    info.builderState = allocator.allocate(Persistent, 2, kLaunchShape);
}

void allocateMedium(const BVHDescriptor& bvh, ScratchAllocator& allocator, PLOCScratchInfo& info) {
    const uint64_t count = bvh.primitiveCount;
    const uint64_t groups = bvh.mediumGroupCount();
    const unsigned referenceShift = bvh.leafReferenceShift(bvh.primitiveCount);
    // The shift turns a count into bytes: references take 2, 4 or 8 bytes each.
    info.mediumReferences = allocator.allocate(Build, count << referenceShift);
    info.groupLeafReferences = allocator.allocate(Persistent, groups << referenceShift);

    // A batch is never larger than the smallest group. For 100000 primitives, both values are 512,
    // which gives 196 batches.
    const uint64_t binningBatches = divideRoundingUp(count, std::min<uint64_t>(bvh.plocGroupCount, primitiveBatchSize));
    info.binnedKeys = allocator.allocate(Build, count, 2);
    // A binary tree with one leaf for each group has 2 * groups - 1 nodes. A medium build has more
    // than 16384 primitives, so `groups` is not 0 and the subtraction cannot wrap.
    info.binnedNodes = allocator.allocate(Persistent, 2 * groups - 1, 36);
    info.binnedBlocks = allocator.allocate(Build, divideRoundingUp(count, primitiveBatchSize), 96);
    info.binnedBins = allocator.allocate(Build, 2 * binningBatches, 1440);
    info.binnedGroupWords = allocator.allocate(Build, groups, kWord);
    info.builderState = allocator.allocate(Persistent, 14, kLaunchShape);

    info.groupRecordsA = allocator.allocate(Persistent, groups + 1, 128);
    constexpr uint32_t kBinnedReference = 28;
    // `binnedReferences` uses the same memory at 28 bytes for each primitive, so the allocation
    // must suffice for either use. The two must not be in use at the same time.
    info.clusterRecords = allocator.allocate(
        Persistent, std::max(bvh.maxInnerNodeCount() * 40 + (count + groups) * 24, count * kBinnedReference));
    info.binnedReferences = info.clusterRecords.reusedFor(kBinnedReference);
    info.mediumFixedBlock = allocator.allocate(Persistent, 4, kWord);
    info.groupWordsA = allocator.allocate(Persistent, groups, kWord);
    info.groupRecordsB = allocator.allocate(Persistent, groups, 24);
}

/// The size of the block sums for all levels of a prefix sum over `count` words.
uint64_t prefixBlockBytes(uint64_t count) {
    // Up to 4096 words need no block sums, and the result is 0. For 20000000 words, the first
    // level has 4883 sums, rounded up to 8192, and the second has 2, rounded up to 4096; together
    // they take 49152 bytes.
    constexpr uint64_t kBlock = 4096;
    uint64_t words = 0;
    while (count > kBlock) {
        count = divideRoundingUp(count, kBlock);
        words += alignUp(count, kBlock);
    }
    return 4 * words;
}

// Makes the layout of one top-down build. It keeps references to the descriptor and the allocator,
// so both must outlive it. Call run() once: each call would allocate everything again.
class TopDownLayout {
public:
    TopDownLayout(const BVHDescriptor& bvh, ScratchAllocator& allocator, uint64_t treeBytes)
        : bvh_(bvh), allocator_(allocator), treeBytes_(treeBytes), counts_(bvh) {}

    TopDownScratchInfo run() {
        allocateTree();
        allocateReferences();
        allocateWorkLists();
        info_.pairing = allocatePairing(bvh_, allocator_);
        if (bvh_.isInstanceStructure()) {
            // Widened to 64 bits before multiplying, since the number of instances times 56 or 24
            // bytes can exceed 32 bits.
            info_.instanceScratch = temporary(uint64_t{bvh_.instanceCount} * bvh_.instanceBoundsStride());
        }
        info_.scratchInitBlock = persistent(24);
        // Must be set before the next step, since both branches size arrays of node offsets with
        // it.
        info_.structureOffsetWidth = structureOffsetWidth(treeBytes_);
        bvh_.sahAwareWideBuild ? allocateWideBuild() : allocateNarrowEncoding();
        return info_;
    }

private:
    // With the default element size of 1, `count` is a number of bytes.
    ScratchEntry temporary(uint64_t count, uint32_t elementSize = 1) {
        return allocator_.allocate(Build, count, elementSize);
    }
    ScratchEntry persistent(uint64_t count, uint32_t elementSize = 1) {
        return allocator_.allocate(Persistent, count, elementSize);
    }

    // The width follows from the reference count, not the primitive count as for `leafReferences`.
    // With up to 16 geometries, 2000 primitives that splits may raise to 2500 get 4-byte
    // references here, but 2-byte ones there.
    uint64_t wideLeafReferenceBytes() const { return counts_.leaves << bvh_.leafReferenceShift(bvh_.referenceCount()); }
    /// Allocates an array, unless it can share memory with another array. Only builds without motion and curves have
    /// such an array: it has `lentBytes` bytes, and is used in another phase of the build. If the new array fits there,
    /// the result is empty, and allocateWideBuild() makes both arrays share the memory.
    ScratchEntry temporaryUnlessLent(uint64_t count, uint32_t elementSize, uint64_t lentBytes) {
        return bvh_.sahAwareWideBuild && lentBytes >= count * elementSize ? ScratchEntry()
                                                                          : temporary(count, elementSize);
    }

    void allocateTree() {
        // Without `sahAwareWideBuild`, the tree must lie outside the `Build` area: encoding the tree's nodes overwrites
        // that area while the tree is still being read.
        const ScratchArea area = bvh_.sahAwareWideBuild ? Build : Persistent;
        // Always in the `Build` area, unlike the rest of the tree, so narrow encoding may
        // overwrite these records.
        info_.leafNodeRecords = temporary(counts_.leafCapacity * (bvh_.hasMotion ? 136 : 72));
        info_.fixedBlockF = allocator_.allocate(area, 1, 16);
        info_.nodeRecords = allocator_.allocate(area, counts_.nodes * (bvh_.hasMotion ? 64 : 32));
        info_.leafReferences =
            allocator_.allocate(area, counts_.leaves << bvh_.leafReferenceShift(bvh_.primitiveCount));
        if (bvh_.hasMotion) {
            info_.motionLeafRecords = allocator_.allocate(area, counts_.leaves, 60);
        }
        info_.referenceWordsB = allocator_.allocate(area, counts_.temporalReferences, kWord);
        if (!bvh_.sahAwareWideBuild) {
            // Each node has room for 8 children, each stored in as few bytes as a node index
            // needs.
            info_.childIndices = persistent(counts_.nodes * bvh_.nodeWidth * counts_.nodeIndexWidth());
        }
        info_.fixedBlockG = allocator_.allocate(area, 33, kWord);
        info_.fixedBlockH = allocator_.allocate(area, 33, kWord);
    }

    void allocateReferences() {
        info_.referenceRecords = temporary(counts_.leaves, 24);
        info_.nodeWords = temporary(counts_.nodes, kWord);
        // Wide builds may borrow the array of leaf references. 2500 references of 4 bytes lend
        // 10000 bytes, just enough for 2500 words; 2000 of 2 bytes lend only 4000, so the words
        // get their own memory.
        info_.referenceWordsA = temporaryUnlessLent(counts_.temporalReferences, kWord, wideLeafReferenceBytes());
        info_.referenceKeys = temporary(counts_.temporalReferences, 6);
        info_.fixedBlockA = temporary(16);
        info_.fixedBlockB = temporary(16);
        info_.finishArguments = temporary(4, 32);
        if (bvh_.hasMotion) {
            info_.motionBlockA = temporary(16);
            info_.motionBlockB = temporary(16);
            info_.motionWordA = temporary(4);
            info_.motionWordB = temporary(4);
            info_.motionWordC = temporary(4);
        }
        info_.referenceBlockWords = temporary(divideRoundingUp(counts_.leaves, 1024), kWord);
    }

    void allocateWorkLists() {
        // The lists come in pairs of equal size. Below 2048 leaves there are no batches, so the
        // batch lists have size 0.
        info_.leafListA = temporary(counts_.leafCapacity, 16);
        info_.batchListA = temporary(counts_.batches, 16);
        info_.leafListB = temporary(counts_.leafCapacity, 16);
        info_.batchListB = temporary(counts_.batches, 16);
        if (bvh_.useSpatialSplits() || bvh_.hasKeyframes()) {
            info_.splitBatchWords = temporary(2 * counts_.batches, 8);
        }
        // For 100000 paired triangles in a wide build without splits, at 5 per node, 196 batches
        // need 339472 bytes. The 22859 inner nodes lend 548616, so the records get no memory of
        // their own.
        info_.batchRecords = temporaryUnlessLent(counts_.batches, 1732, counts_.innerNodes * kWideInnerRecordB);
        info_.batchPairRecords = temporary(2 * counts_.batches, 200);
        if (bvh_.hasMotion) {
            info_.motionBatchRecords = temporary(counts_.batches, 1536);
        }
        info_.fixedBlockD = temporary(12);
        info_.levelArguments = temporary(6, kLaunchShape);
    }

    void allocateNarrowEncoding() {
        const uint64_t inner = counts_.innerNodes;
        info_.innerNodeCount = saturate<uint32_t>(inner);
        // The `Encode` area overlaps the `Build` area, so these arrays may overwrite what the
        // build phase left there.
        info_.innerNodeWords = allocator_.allocate(Encode, inner, kWord);
        info_.innerPrefixA = allocator_.allocate(Encode, inner, kWord);
        info_.innerPrefixB = allocator_.allocate(Encode, inner, kWord);
        info_.innerPrefixBlocksA = allocator_.allocate(Encode, prefixBlockBytes(inner));
        info_.innerPrefixBlocksB = allocator_.allocate(Encode, prefixBlockBytes(inner));

        constexpr uint64_t kNodeOffsetUnit = 8;
        // Offsets count units of 8 bytes, which keeps them narrow: a tree of 500000 bytes has
        // 62500 units, so 2 bytes suffice, while 1000000 bytes need 3.
        info_.nodeOffsetWidth = byteWidthOf(divideRoundingUp(treeBytes_, kNodeOffsetUnit));
        info_.nodeOffsets = persistent(counts_.nodes * info_.nodeOffsetWidth);
        info_.encodeNodeWordsA = persistent(counts_.nodes, kWord);
        info_.encodeNodeWordsB = persistent(counts_.nodes, kWord);
        info_.encodeCounterBlock = persistent(32);
        if (bvh_.isRefittable()) {
            // The size of a BVHRefitHeader. The node offsets follow in their own array, padded to
            // a multiple of 8 bytes.
            info_.refitBlock = persistent(272);
            info_.refitNodeOffsets = persistent(alignUp(inner * info_.structureOffsetWidth, 8));
        }
    }

    void allocateWideBuild() {
        const uint64_t inner = counts_.innerNodes;
        const uint64_t nodeRecordBytes = counts_.nodes * 22;
        // Takes over the leaf node records if they are large enough. For example, 1000 leaf nodes
        // make a tree of 1999 nodes, which need 43978 bytes, and the leaf records have 72000.
        info_.wideNodeRecords =
            info_.leafNodeRecords.size >= nodeRecordBytes ? info_.leafNodeRecords : temporary(nodeRecordBytes);
        info_.wideInnerRecordsA = persistent(inner, 20);
        info_.wideLeafReferences = persistent(wideLeafReferenceBytes());
        // Completes what temporaryUnlessLent() left empty. The lending array must already be
        // allocated, so this cannot move up.
        if (!info_.referenceWordsA.allocated) {
            info_.referenceWordsA = info_.wideLeafReferences.reusedFor(kWord);
        }
        info_.wideNodeOffsets = persistent(inner * info_.structureOffsetWidth);
        info_.wideReferenceRecords = info_.referenceRecords;
        info_.wideInnerRecordsB = persistent(inner, kWideInnerRecordB);
        if (!info_.batchRecords.allocated) {
            info_.batchRecords = info_.wideInnerRecordsB;
        }
        // Keys have 6 bytes for each reference and the new ones need 8 for each inner node, so
        // larger builds can reuse the memory. A single reference has only 6 bytes, too few for one
        // node.
        info_.wideNodeKeys = info_.referenceKeys.size >= inner * 8 ? info_.referenceKeys : temporary(counts_.nodes * 8);
        info_.wideFixedBlock = persistent(32, kWord);
        info_.wideArgumentBlock = persistent(14, kLaunchShape);
        info_.wideGroupWords = persistent(20 * divideRoundingUp(std::min(inner, counts_.nodes), 128));
        info_.wideStatusWord = persistent(1, kWord);
    }

    const BVHDescriptor& bvh_;
    ScratchAllocator& allocator_;
    const uint64_t treeBytes_;
    const TopDownCounts counts_;
    TopDownScratchInfo info_;
};

}  // namespace

// Temporary arrays go into the structure's own memory while they fit, and into the scratch buffer
// otherwise. An array that does not fit leaves the structure's cursor alone, so a later, smaller
// one can still go there. An array of size 0 moves no cursor but still counts as allocated.
ScratchEntry ScratchAllocator::allocate(ScratchArea area, uint64_t count, uint32_t elementSize) {
    const uint64_t size = count * elementSize;
    const auto place = [&](ScratchMember member, uint64_t& cursor) {
        // The entry gets the old cursor, and the new one is rounded up, so the next array starts
        // aligned.
        const uint64_t offset = std::exchange(cursor, alignUp(cursor + size, kAlignment));
        return ScratchEntry{true, area, member, elementSize, offset, size};
    };
    if (area == Persistent) {
        return place(ScratchMember::ScratchBuffer, persistentCursor_);
    }
    // Each temporary area has its own cursors, so arrays of different areas can share addresses.
    Cursors& cursors = temporaryCursors_[toUnderlying(area)];
    return alignUp(cursors.inStructure + size, kAlignment) < structureSize_
               ? place(ScratchMember::Structure, cursors.inStructure)
               : place(ScratchMember::ScratchBuffer, cursors.inScratchBuffer);
}

uint64_t ScratchAllocator::temporaryBytes() const {
    // The areas overlap, so the largest one decides, not their sum.
    return std::ranges::max(temporaryCursors_, {}, &Cursors::inScratchBuffer).inScratchBuffer;
}

// Later members use earlier ones, so the header must declare them in this order. In a wide build,
// the nodes form a binary tree: 1000 leaves at 2 or more per leaf node give 500 + 499 nodes.
// Batches exist only from 2048 leaves on: 3000 instances make 12 batches of 256.
TopDownCounts::TopDownCounts(const BVHDescriptor& bvh)
    : leaves(bvh.leafCount()),
      temporalReferences(bvh.temporalReferenceCount()),
      leafCapacity(bvh.topDownLeafNodeCapacity()),
      innerNodes(bvh.maxInnerNodeCount()),
      nodes(leafCapacity +
            (bvh.sahAwareWideBuild ? divideRoundingUp(leaves, bvh.minPrimitivesPerLeaf) - 1 : innerNodes)),
      batchSize(bvh.isInstanceStructure() ? instanceBatchSize : primitiveBatchSize),
      batches(leaves >= batchingThreshold ? divideRoundingUp(temporalReferences, batchSize) : 0) {}

PLOCScratchInfo allocatePLOCScratch(const BVHDescriptor& bvh, ScratchAllocator& allocator) {
    PLOCScratchInfo info;
    info.pairing = allocatePairing(bvh, allocator);
    // Widened before the shift, as 8-byte references can exceed 32 bits.
    info.leafReferences =
        allocator.allocate(Persistent, uint64_t{bvh.primitiveCount} << bvh.leafReferenceShift(bvh.primitiveCount));
    (bvh.builderKind == BVHBuilderKind::Small ? allocateSmall : allocateMedium)(bvh, allocator, info);
    return info;
}

TopDownScratchInfo allocateTopDownScratch(const BVHDescriptor& bvh, ScratchAllocator& allocator, uint64_t treeBytes) {
    return TopDownLayout(bvh, allocator, treeBytes).run();
}

// The allocator takes the size that the previous member has computed, so `size` must be declared
// before `allocator`.
BVHLayout::BVHLayout(const BVHDescriptor& bvh) : size(calcRiaBvhSize(bvh)), allocator(size.structureSize) {
    if (bvh.builderKind == BVHBuilderKind::TopDown) {
        scratch = allocateTopDownScratch(bvh, allocator, size.treeBytes);
    } else {
        scratch = allocatePLOCScratch(bvh, allocator);
    }
}

NYQAccelerationStructureSizes accelerationStructureSizes(const NYQAccelerationStructureDescriptor& descriptor) {
    // The temporary descriptor lives only until the layout is constructed, so BVHLayout must not
    // keep a reference to it.
    const BVHLayout layout(BVHDescriptor(descriptor, false));
    return {.accelerationStructureSize = layout.size.structureSize,
            .buildScratchBufferSize = layout.allocator.buildScratchSize()};
}

}  // namespace ZQV
