// What the kernels' records hold of a build itself: its scratch arrays, and the figures that follow from its sizes.
#pragma once

#include "tests/raytracing/scratch_entries.h"

#include <bit>
#include <cmath>
#include <map>
#include <set>

namespace ZQV {

/// A value in a record, at the place where the kernels look for it.
struct Field {
    // Counted in bytes from the start of the record.
    size_t offset;
    uint64_t value;
    // Addresses need 8 here, and the narrow fields 1 or 2. A value wider than its field does not
    // fit the record.
    size_t bytes = 4;
};
using Fields = std::vector<Field>;

// Gives the float's bit pattern, widened to the type of Field::value; assigning the float itself
// would convert its number instead. For example, 1.0f gives 0x3F800000.
inline uint64_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Works out the fields from the descriptor, the layout that follows from it, and the addresses of
// the structure and the scratch buffer. Most counts are derived from the sizes of scratch arrays.
// The layout holds the scratch info of one builder only, so bottomUp() and smallTree() need a
// small or medium build, while treeArrays(), tree(), narrow(), wide() and refitData() need a
// top-down one; the wrong call throws std::bad_variant_access.
class BuildRecords {
public:
    // The descriptor is copied, but the structure is kept by reference and has to outlive this
    // object.
    BuildRecords(const BVHDescriptor& described, const NYQAccelerationStructure& built, GpuAddress scratchBuffer)
        : d(described),
          layout(described),
          structure(built),
          addresses(layout.allocator, built.gpuAddress(), scratchBuffer, 0) {}

    /// The record of a small or a medium build.
    Fields bottomUp() const {
        const auto& s = std::get<PLOCScratchInfo>(layout.scratch);
        const bool isSmall = d.builderKind == BVHBuilderKind::Small;
        // The number of groups, with a last one that may be partly filled. The group count of the
        // descriptor must not be 0, as it is the divisor.
        const uint64_t groups = up(d.primitiveCount, d.plocGroupCount);
        // Five groups give bit_width(4) = 3, so 3 * 4 / 2 = 6 rounds. No groups are handled apart,
        // because groups - 1 would wrap around to the largest number. The record caps the result
        // at 32.
        const uint64_t rounds = groups == 0 ? 1 : up(3 * (std::bit_width(groups - 1) + 1), 2);
        // Offset 80 follows from the size class and holds 2, 4 or 8. The primitive cost is stored
        // three times over.
        Fields fields{{0, identifier(), 8},
                      {16, version()},
                      {24, innerNodes},
                      {64, 2, 1},
                      {65, std::min(rounds, uint64_t{32}), 1},
                      {67, isSmall ? 1u : 2u, 1},
                      {68, 11},
                      {76, sizeClass()},
                      {80, 2u << sizeClass()},
                      {158, 1, 1},
                      {180, bitsOf(primitiveCost())},
                      {184, bitsOf(primitiveCost())},
                      {188, bitsOf(primitiveCost())},
                      {240, structure.gpuAddress(), 8},
                      {248, structure.size(), 8},
                      {434, d.minPrimitivesPerInnerNode, 2},
                      {628, d.plocGroupCount, 2},
                      {630, d.plocGroupSize, 2}};
        // An element is one 24-byte block of the kind that shapesOf() points into, so the count is
        // the number of such blocks.
        add(fields, {{648, s.builderState, 24}});
        if (d.pairsTriangles()) {
            add(fields, {{112, s.pairing.pairingArea3}, {128, s.pairing.pairingArea4}});
        }
        // Only a medium build fills these. The primitives are also counted in blocks of 1024,
        // rounded up, so 5000 of them make 5.
        if (!isSmall) {
            fields.insert(fields.end(), {{344, groups}, {592, up(d.primitiveCount, 1024)}, {808, groups}});
            // Some arrays appear twice with different units: clusterRecords is counted in bytes at
            // 256 and in elements of 28 bytes at 400, and binnedBlocks has no count at 584 but one
            // at 600.
            add(fields, {{256, s.clusterRecords},
                         {272, s.mediumFixedBlock, 4},
                         {384, s.mediumReferences},
                         {400, s.clusterRecords, 28},
                         {416, s.binnedKeys, 2},
                         {568, s.binnedNodes, 36},
                         {584, s.binnedBlocks, 0},
                         {600, s.binnedBlocks, 96},
                         {632, s.binnedBins, 1440},
                         {664, s.binnedGroupWords, 4},
                         {688, s.leafReferences},
                         {704, s.groupLeafReferences},
                         {784, s.groupRecordsA, 128},
                         {800, s.binnedNodes, 0},
                         {816, s.groupRecordsB, 24},
                         {864, s.groupWordsA, 4}});
        }
        return fields;
    }

    /// The one tree of a small build.
    Fields smallTree() const {
        const auto& s = std::get<PLOCScratchInfo>(layout.scratch);
        // The primitive count has only two bytes here, which is enough up to 65,535.
        Fields fields{{16, d.primitiveCount, 2},
                      {20, 16, 2},
                      {28, innerNodes},
                      {32, leafBlocks()},
                      {48, structure.gpuAddress(), 8},
                      {56, structure.size(), 8}};
        add(fields, {{64, s.smallNodeRecords, 24},
                     {80, s.smallInnerRecordsA, 24},
                     {96, s.smallInnerRecordsB, 16},
                     {112, s.leafReferences}});
        return fields;
    }

    /// The arrays of a top-down build.
    Fields treeArrays() const {
        const auto& s = topDown();
        // Below 2048 primitives the batch counts are 0, whatever the size of the list. The same
        // threshold sets bit 2 of the flags in tree().
        const uint64_t batches = d.primitiveCount < 2048 ? 0 : s.batchListA.size / 16;
        // These are the counts that belong behind the batch arrays listed below with 0 element
        // bytes, each 8 bytes after its address: batchListA is at 120 and its count at 128. The
        // motion and split counts stay 0 when their arrays were not allocated.
        Fields fields{{128, batches},     {160, batches},
                      {176, batches},     {192, s.motionBatchRecords.allocated ? batches : 0},
                      {208, 2 * batches}, {240, s.splitBatchWords.allocated ? 2 * batches : 0}};
        // From 408 to 456 the addresses follow each other every 8 bytes, so there is no room for a
        // count and the element size has to be 0.
        add(fields, {{16, s.fixedBlockD, 0},          {56, s.referenceRecords, 24},
                     {72, s.referenceWordsB, 4},      {88, s.referenceWordsA, 4},
                     {104, s.leafListA, 16},          {120, s.batchListA, 0},
                     {136, s.leafListB, 16},          {152, s.batchListB, 0},
                     {168, s.batchRecords, 0},        {184, s.motionBatchRecords, 0},
                     {200, s.batchPairRecords, 0},    {232, s.splitBatchWords, 0},
                     {248, s.leafNodeRecords},        {264, s.nodeRecords},
                     {280, s.nodeWords, 4},           {296, s.finishArguments, 32},
                     {312, s.referenceBlockWords, 4}, {328, s.referenceKeys, 6},
                     {344, s.motionLeafRecords, 60},  {360, s.levelArguments, 24},
                     {376, s.fixedBlockG, 4},         {392, s.fixedBlockH, 4},
                     {408, s.fixedBlockA, 0},         {416, s.fixedBlockB, 0},
                     {424, s.motionBlockA, 0},        {432, s.motionBlockB, 0},
                     {440, s.motionWordA, 0},         {448, s.motionWordB, 0},
                     {456, s.motionWordC, 0},         {464, s.fixedBlockF, 16},
                     {480, s.leafReferences},         {496, s.childIndices}});
        return fields;
    }

    /// How a top-down build splits its tree.
    Fields tree() const {
        const bool isWide = d.sahAwareWideBuild, isScene = d.isInstanceStructure();
        // Taken from the size of the array and not from the primitive count, so it is the number
        // of references there is room for.
        const uint64_t references = topDown().referenceRecords.size / 24;
        const uint64_t temporalReferences = topDown().referenceKeys.size / 6;
        // For 1000 references bit_width(999) is 10, so 7 * 11 / 4 rounds up to 20 levels. A single
        // reference still counts as one bit and gives 4. The result is capped at 32.
        const uint64_t levels =
            std::min(up(7 * (std::max<uint64_t>(std::bit_width(temporalReferences - 1), 1) + 1), 4), uint64_t{32});
        // Only a narrow build can stop early, and only if the inner node limit is set and smaller
        // than the number of references. The limits at 72 and 74 depend on this.
        const bool leavesSubtrees =
            !isWide && d.maxPrimitivesPerInnerNode != 0 && d.maxPrimitivesPerInnerNode < references;
        const bool moves = d.isPrimitiveStructure && d.motionKeyframeCount > 1;
        // The shifts bind tighter than the ors, so each condition lands in its own bit, and bit 3
        // is set in every case. A still build of 3000 primitives that leaves no subtrees gets
        // 0x0C.
        const uint32_t flags = leavesSubtrees | moves << 1 | (d.primitiveCount >= 2048) << 2 | 1 << 3 |
                               d.hasMotion << 4 | d.hasMotionPrimitives << 5;
        // The negations apply before the shifts. A narrow build of primitives that cannot be
        // refitted, without pairs or spatial splits, gets 0x10 | 0x20 | 0x40 = 0x70.
        const uint32_t moreFlags = (d.pairsTriangles() ? 2 : 0) | d.useSpatialSplits() << 2 | 1 << 4 |
                                   !(d.isRefittable() || isScene) << 5 | !isWide << 6;
        // Offset 42 is the base-2 logarithm of the value at 40. When subtrees are left, the limits
        // at 72 and 74 are those of a subtree, with a minimum of at least two smallest leaves: 3
        // per leaf and 4 per inner node give 6. The real leaf limits are at 80 and 82 either way.
        return {{0, d.geometryCount},
                {4, d.primitiveCount},
                {8, bitsOf(1.0e-5f)},
                {12, bitsOf(traversalCost())},
                {16, bitsOf(primitiveCost())},
                {20, bitsOf(1.25f)},
                {24, nodes() - leafNodes()},
                {28, leafNodes()},
                {32, references},
                {36, temporalReferences},
                {40, isWide ? 2u : 8u, 2},
                {42, isWide ? 1u : 3u, 2},
                {44, isWide ? levels : d.maxDepth, 1},
                {45, flags, 1},
                {46, moreFlags, 1},
                {48, d.motionKeyframeCount},
                {52, bitsOf(d.motionStartTime)},
                {56, bitsOf(d.motionEndTime)},
                {60, nodes()},
                {64, nodeIndexBytes(), 2},
                {68, sizeClass()},
                {72,
                 leavesSubtrees ? std::max<uint16_t>(2 * d.minPrimitivesPerLeaf, d.minPrimitivesPerInnerNode)
                                : d.minPrimitivesPerLeaf,
                 2},
                {74, leavesSubtrees ? d.maxPrimitivesPerInnerNode : d.maxPrimitivesPerLeaf, 2},
                {76, isWide ? 0u : d.maxPrimitivesPerInnerNode, 2},
                {78, d.temporalSplitShift, 2},
                {80, d.minPrimitivesPerLeaf, 2},
                {82, d.maxPrimitivesPerLeaf, 2},
                {84, isScene ? 256u : 512u, 2},
                {86, 512, 2}};
    }

    /// The record of a build whose tree is encoded level by level.
    Fields narrow() const {
        const auto& s = topDown();
        // Offset 436 is the width of one node offset, got by dividing the array's bytes by the
        // number of nodes, so there must be at least one node.
        Fields fields{{0, structure.gpuAddress(), 8},
                      {8, structure.size(), 8},
                      {328, 1},
                      {348, 1},
                      {392, 0xFF, 1},
                      {396, d.isRefittable(), 1},
                      {405, d.isFastBuild(), 1},
                      {416, identifier(), 8},
                      {424, structure.size(), 8},
                      {432, version()},
                      {436, s.nodeOffsets.size / nodes()},
                      {440, innerNodes},
                      {444, s.structureOffsetWidth},
                      {448, nodeIndexBytes()},
                      {452, sizeClass()},
                      {456, 4}};
        // The arrays without a unit here are counted in bytes. Several, such as nodeRecords,
        // childIndices and leafReferences, are the same ones that treeArrays() lists, so both
        // records point at the same memory.
        add(fields, {{16, s.nodeOffsets},
                     {32, s.encodeCounterBlock, 0},
                     {40, s.refitBlock, 0},
                     {48, s.innerNodeWords, 4},
                     {64, s.innerPrefixA, 4},
                     {80, s.innerPrefixB, 4},
                     {96, s.refitNodeOffsets},
                     {112, s.nodeRecords},
                     {128, s.childIndices},
                     {144, s.fixedBlockF, 0},
                     {152, s.encodeNodeWordsA, 4},
                     {168, s.encodeNodeWordsB, 4},
                     {184, s.scratchInitBlock, 0},
                     {192, s.leafReferences},
                     {208, s.motionLeafRecords},
                     {224, s.referenceWordsB}});
        return fields;
    }

    /// The record of a build whose binary tree is regrouped.
    Fields wide() const {
        const auto& s = topDown();
        // Offsets 80, 144 and 192 are the counts behind the arrays at 72, 136 and 184, which are
        // added below without one. With 1000 leaf nodes and 700 inner nodes, 144 holds 8 * 700 /
        // 1024 rounded up, which is 6. The limit at 594 is eight full leaves unless the inner node
        // limit is lower.
        Fields fields{{0, structure.gpuAddress(), 8},
                      {8, structure.size(), 8},
                      {80, 2 * (s.referenceRecords.size / 24)},
                      {144, up(8 * std::min(leafNodes(), innerNodes), 1024)},
                      {192, nodes()},
                      {408, identifier(), 8},
                      {488, version()},
                      {492, s.structureOffsetWidth},
                      {504, 1},
                      {560, sizeClass()},
                      {573, innerNodes >= 4096, 1},
                      {576, nodes()},
                      {580, innerNodes},
                      {584, bitsOf(traversalCost())},
                      {588, 16},
                      {592, d.maxPrimitivesPerLeaf, 2},
                      {594, std::min<uint32_t>(8 * d.maxPrimitivesPerLeaf, d.maxPrimitivesPerInnerNode), 2},
                      {598, d.isRefittable(), 1},
                      {604, d.useSpatialSplits(), 1},
                      {605, d.isFastBuild(), 1},
                      {609, nodes() >= 2048, 1},
                      {620, 1024, 2}};
        add(fields, {{16, s.fixedBlockF, 0},
                     {24, s.nodeRecords},
                     {40, s.referenceWordsB, 4},
                     {56, s.leafReferences},
                     {72, s.wideNodeRecords, 0},
                     {88, s.wideInnerRecordsA, 20},
                     {104, s.wideLeafReferences},
                     {120, s.wideNodeOffsets},
                     {136, s.wideGroupWords, 0},
                     {152, s.wideReferenceRecords, 24},
                     {168, s.wideInnerRecordsB, 24},
                     {184, s.wideNodeKeys, 0},
                     {320, s.fixedBlockG, 4},
                     {336, s.fixedBlockH, 4},
                     {352, s.wideFixedBlock, 4},
                     {368, s.wideArgumentBlock, 24},
                     {384, s.wideStatusWord, 4}});
        if (d.pairsTriangles()) {
            // Counted in elements of 8 bytes here, while the record of bottomUp() gives the same
            // areas in bytes.
            add(fields, {{224, s.pairing.pairingArea3, 8}, {240, s.pairing.pairingArea4, 8}});
        }
        return fields;
    }

    /// The areas of a structure whose triangles are paired.
    Fields pairing() const {
        // Both kinds of scratch info have a pairing member of this type, so the visit serves
        // either builder. It does not check whether triangles are paired at all; that is up to the
        // caller.
        const TrianglePairingScratch& s =
            std::visit([](const auto& info) -> auto& { return info.pairing; }, layout.scratch);
        Fields fields;
        add(fields, {{16, s.pairingArea1, 0},
                     {24, s.pairingArea3, 0},
                     {32, s.pairingArea4, 0},
                     {40, s.pairedIndices, 0},
                     {72, s.pairingArea2, 0},
                     {88, s.pairingArea6, 0}});
        return fields;
    }

    /// The number of blocks of compressed leaves, which only triangles have.
    uint64_t leafBlocks() const {
        if (!d.hasTriangleLeaves()) {
            return 0;
        }
        // A top-down build can hold more references than primitives, so its count comes from the
        // array; the other builders have one for each primitive.
        const uint64_t references =
            d.builderKind == BVHBuilderKind::TopDown ? topDown().referenceRecords.size / 24 : d.primitiveCount;
        // The average number of references per inner node, at least 1. It leads to between 1 and 4
        // blocks per inner node: 1000 references over 100 nodes average 10, so (10 + 3) / 4 * 100
        // = 325 blocks. From an average of 13 on the limit of 4 applies.
        const float each = std::max(1.0f, float(references) / float(innerNodes));
        // Adding 3 at once would round some sums differently.
        return std::ceil(std::min(4.0f, (each + 4 - 1) / 4) * float(innerNodes));
    }

    /// Where earlier passes leave the shape of an indirect one. Some kernels run with either of two.
    std::set<GpuAddress> shapesOf(uint32_t kernel) const {
        // Each table maps a kernel to the index of its 24-byte block. Several kernels can share
        // one block, as 69, 70 and 71 do.
        static const std::multimap<uint32_t, uint32_t> kBottomUp{{76, 0},  {75, 1},  {92, 2},  {86, 3},  {87, 4},
                                                                 {88, 5},  {90, 6},  {89, 7},  {94, 9},  {95, 10},
                                                                 {85, 11}, {69, 12}, {70, 12}, {71, 12}, {78, 13}};
        static const std::multimap<uint32_t, uint32_t> kTree{{140, 0}, {141, 0}, {168, 1}, {169, 1}, {142, 2},
                                                             {143, 3}, {144, 3}, {145, 3}, {146, 3}, {147, 3},
                                                             {148, 3}, {149, 4}, {150, 4}, {154, 5}, {155, 5}};
        // Kernels 63 and 172 appear twice, which is why these are multimaps and the result is a
        // set.
        static const std::multimap<uint32_t, uint32_t> kWide{{171, 0}, {61, 1},  {63, 2},  {172, 3}, {63, 4},
                                                             {172, 5}, {62, 6},  {173, 7}, {64, 8},  {65, 9},
                                                             {66, 11}, {67, 12}, {68, 13}};
        std::set<GpuAddress> shapes;
        // The entry's address is worked out only for a matching row. A kernel that is in no table
        // adds nothing, so an empty result means that no indirect shape is known for it.
        const auto look = [&](const std::multimap<uint32_t, uint32_t>& blocks, const ScratchEntry& entry) {
            // Kernel 88, for example, has the single row with block 5 and gets the address 120
            // bytes into the array.
            const auto [first, last] = blocks.equal_range(kernel);
            std::for_each(first, last,
                          [&](const auto& row) { shapes.insert(addresses.address(entry) + 24 * row.second); });
        };
        if (d.builderKind != BVHBuilderKind::TopDown) {
            look(kBottomUp, std::get<PLOCScratchInfo>(layout.scratch).builderState);
            return shapes;
        }
        // The two tables have no kernel in common, so both can be searched without knowing whether
        // the build is wide.
        look(kTree, topDown().levelArguments);
        look(kWide, topDown().wideArgumentBlock);
        // These two read the start of an array of their own and need no block index.
        if (kernel == 166 || kernel == 167) {
            shapes.insert(addresses.address(topDown().finishArguments));
        }
        return shapes;
    }

    /// What a refit needs of a narrow build, as it is copied behind the tree: the arrays, and the count of the second.
    std::array<GpuAddress, 3> refitData() const {
        // The third address lies inside the first array: the count is kept 256 bytes behind its
        // head.
        const GpuAddress head = addresses.address(topDown().refitBlock);
        return {head, addresses.address(topDown().refitNodeOffsets), head + 256};
    }

    GpuAddress instanceBounds() const {
        // Without instances the top-down info is not touched, so this also works for the other
        // builders.
        return d.instanceCount == 0 ? 0 : addresses.address(topDown().instanceScratch);
    }

    // The members are initialized in the order of their declaration: the addresses are made from
    // the layout's allocator and innerNodes from this descriptor, so both have to stay behind what
    // they read.
    const BVHDescriptor d;
    const BVHLayout layout;

private:
    /// The array's address, and behind it the number of its elements.
    struct ScratchArray {
        // The place of the address; a count follows 8 bytes later.
        size_t offset;
        const ScratchEntry& entry;
        // The default of 1 gives the size in bytes.
        uint32_t elementBytes = 1;  ///< 0: the record has no count, or another.
    };

    // Writes an 8-byte address and, unless the element size is 0, a 4-byte count right behind it.
    // An array of 2400 bytes with 24-byte elements at offset 56 gives its address at 56 and 100 at
    // 64.
    void add(Fields& fields, std::initializer_list<ScratchArray> arrays) const {
        for (const ScratchArray& array : arrays) {
            fields.push_back({array.offset, addresses.address(array.entry), 8});
            if (array.elementBytes != 0) {
                fields.push_back({array.offset + 8, array.entry.size / array.elementBytes});
            }
        }
    }

    // Division rounded up: up(5, 2) is 3 and up(0, 2) is 0. The divisor must not be 0.
    static uint64_t up(uint64_t count, uint64_t each) { return (count + each - 1) / each; }
    const TopDownScratchInfo& topDown() const { return std::get<TopDownScratchInfo>(layout.scratch); }
    uint64_t identifier() const { return structure.accelerationStructureUniqueIdentifier(); }
    // Three properties go into the top bits of a fixed number, so paired triangles without motion
    // give 0x22001006. The cast keeps the shift into bit 31 unsigned.
    uint32_t version() const {
        return 0x02001006u | d.pairsTriangles() << 29 | d.hasMotion << 30 | uint32_t(d.isInstanceStructure()) << 31;
    }
    // The primitive count matters only for class 0: 10 geometries with 5000 primitives are class
    // 1, and 300 geometries are class 2 however few primitives they have.
    uint32_t sizeClass() const {
        return d.geometryCount <= 16 && d.primitiveCount <= 2048 ? 0 : d.geometryCount <= 256 ? 1 : 2;
    }
    // One 4-byte word per node, so the size of the array gives the node count that the other
    // figures build on.
    uint64_t nodes() const { return topDown().nodeWords.size / 4; }
    uint64_t leafNodes() const { return topDown().leafListA.size / 16; }
    // The limits are exclusive: 65,535 nodes take 2 bytes, and 65,536 already take 3.
    uint32_t nodeIndexBytes() const { return nodes() < 65'536 ? 2 : nodes() < 16'777'216 ? 3 : 4; }
    // Pairing is looked at only for triangle leaves. The costs are stored as bit patterns, so
    // these literals have to match to the last bit.
    float primitiveCost() const { return !d.hasTriangleLeaves() ? 1.0f : d.pairsTriangles() ? 16.0f : 0.5f; }
    float traversalCost() const { return d.hasTriangleLeaves() || d.isInstanceStructure() ? 0.1f : 2.0f; }

    const NYQAccelerationStructure& structure;
    const ScratchAddresses addresses;
    const uint64_t innerNodes = d.maxInnerNodeCount();
};

}  // namespace ZQV
