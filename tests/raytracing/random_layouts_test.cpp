// The sizes of structures and the places of their scratch arrays, for descriptors of any kind.
#include "tests/raytracing/scratch_entries.h"

#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

// Checks the calculated sizes of structures and scratch arrays against a second, plainly summed
// calculation, over random descriptors. PlainStructure sums the parts of a finished structure in
// storage order, for comparison with calcRiaBvhSize. PlainScratch lists the size of each scratch
// array and is compared index by index with entriesOf(), so the order of its lists matters as much
// as the numbers. The last test needs no second calculation: it places the entries at made-up
// addresses and looks for any that leave their area or overlap. Fixed seeds make each run draw the
// same random numbers.
BVHDescriptor randomDescriptor(std::mt19937& random) {
    using namespace descriptors;
    // The limit is a random power of two from 2 to 2^28, so small counts come up as often as huge
    // ones, and zero is possible. A plain remainder by 2^28 would hardly ever give a count below a
    // few thousand.
    const uint64_t count = random() % (uint64_t{2} << random() % 28);
    const uint32_t usage = random() % 64;
    const uint32_t kind = random() % 7;
    if (kind == 6) {
        NYQ4InstanceAccelerationStructureDescriptor instances;
        instances.usage = usage;
        instances.instanceCount = instances.motionTransformCount = count;
        instances.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType(random() % 5);
        return {instances, false};
    }
    // The order matters: the three kinds without motion come first, and the choice of keyframes by
    // kind < 3 relies on it.
    const AnyGeometry<NYQ4Memory> kKinds[] = {TriangleGeometry<NYQ4Memory>(),
                                              BoundingBoxGeometry<NYQ4Memory>(),
                                              CurveGeometry<NYQ4Memory>(),
                                              MotionTriangleGeometry<NYQ4Memory>(),
                                              MotionBoundingBoxGeometry<NYQ4Memory>(),
                                              MotionCurveGeometry<NYQ4Memory>()};
    NYQ4PrimitiveAccelerationStructureDescriptor primitives;
    primitives.usage = usage;
    // Motion kinds get one to three keyframes, so motion geometry with a single keyframe, which
    // PlainStructure counts as not moving, is covered too.
    primitives.motionKeyframeCount = kind < 3 ? 1 : 1 + random() % 3;
    // There may be no geometry at all. The division by their number in fill is then never reached,
    // because fill runs only from the loop over them.
    primitives.geometryDescriptors.assign(random() % 20, kKinds[kind]);
    const auto fill = [&](auto& geometry) {
        // Rounds down, so the total can be less than count: 10 over 3 geometries gives 3 each and
        // 9 in all.
        const uint64_t share = count / primitives.geometryDescriptors.size();
        geometry.primitiveDataElementSize = usage % 3 == 0 ? random() % 100 : 0;
        // The count field that a type has selects the branch. In a generic lambda the discarded
        // branches are not instantiated, so they may name fields the type lacks.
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
    return {primitives, false};
}

/// The nodes of a complete tree with eight children each.
uint64_t treeOver(uint64_t leaves) {
    // Each level has an eighth of the nodes below it, rounded up, until one is left: 100 leaves
    // give 100 + 13 + 2 + 1 = 116. Zero leaves give zero, so callers that need a root must raise
    // the result to one.
    return leaves < 2 ? leaves : leaves + treeOver((leaves + 7) / 8);
}

/// Adds up the parts of a structure as they lie one behind the other.
class PlainStructure {
public:
    // Keeps a reference, so the descriptor must outlive this object.
    explicit PlainStructure(const BVHDescriptor& descriptor) : d(descriptor) {}

    // Call this once per object: it adds to bytes and never resets it. The parts must keep their
    // order, because the padding from align() depends on all that was added before.
    uint64_t size() {
        const uint64_t nodes = nodeCount();
        add(128 + 64 * nodes);
        if (d.geometryCount != 0) {
            const uint64_t leaf = leafBytes();
            if (isCurve && !moves && !isRefittable && !(d.usage & NYQAccelerationStructureUsageMinimizeMemory)) {
                add((up(leaf, 64) * 64 + 64) * leaves);  // With a coarse bound beside each.
            } else {
                // Padding depends on how far a leaf overshoots a multiple of 64: leaves of 48
                // bytes get 32 more, those of 96 also 32, those of 64 or 128 none. It is added at
                // most once per node and once per leaf, whichever are fewer.
                const uint64_t rest = leaf % 64;
                const uint64_t padding = rest == 0 ? 0 : leaf < 32 ? 64 - leaf : std::bit_floor(rest);
                add(leaf * leaves + std::min(nodes, leaves) * padding);
                align(64);
            }
            // nodeCount() returns at least one, so the subtraction can't wrap. Seven nodes add 3 *
            // 64 = 192 bytes.
            add(moves ? (nodes - 1) / 2 * 64 : 0);
            add(moves && !isRefittable ? 128 * std::min(nodes, up(leaves, std::max(perNode, uint64_t{1}))) : 0);
        }
        addTriangleBlocks(nodes);
        // Taken before the tables that follow are added, because their entry widths depend on the
        // size of the tree alone.
        const uint64_t treeBytes = bytes;

        const uint64_t subtrees = isMedium ? groups + 1 : 0;
        if (isMedium) {
            add(64 * groups + 8 * subtrees);
            align(64);
        }
        const bool isPacked =
            (d.usage & NYQAccelerationStructureUsageMinimizeMemory) && d.pairsTriangles() && d.primitiveDataBytes == 0;
        // Medium structures always get this table if they have neither motion nor curves; others
        // need many primitives or the packed form.
        if (!d.hasMotion && !isCurve && (d.primitiveCount >= 262'144 || isMedium || isPacked)) {
            const uint64_t each = isMedium || up(treeBytes, 64) < 65'535 ? 12 : 20;
            // Outside the medium case this is 76 bytes plus the entries, rounded up to a multiple
            // of 8: one node with 12 bytes gives 95 / 8 * 8 = 88.
            add(isMedium ? 80 * subtrees + each * nodes : (each * nodes + 83) / 8 * 8);
            align(64);
        }
        if (isRefittable) {
            // The limits are 2^8, 2^16 and 2^24 times 64, so width is the number of bytes that
            // hold the tree size counted in 64-byte steps. A tree of 10,000 bytes needs one byte
            // per node; with 100 nodes the last case below adds 272 + 104 = 376.
            const uint64_t width = treeBytes + 63 < 16'384       ? 1
                                   : treeBytes + 63 < 4'194'304  ? 2
                                   : treeBytes + 63 < 1073741824 ? 3
                                                                 : 4;
            add(isMedium  ? 80 * subtrees + 2 * nodes
                : isSmall ? up(80 + 2 * nodes, 64) * 64
                          : 272 + up(width * nodes, 8) * 8);
        }
        add(32 * subtrees);

        if (d.isInstanceStructure()) {
            // Widening the count first keeps the product in 64 bits; 48 bytes for each of 2^28 - 1
            // instances would overflow 32.
            add(d.hasMotion ? d.motionTransformCount * d.motionTransformStride : 48 * uint64_t{d.instanceCount});
            align(64);
            add(80 + 16 * uint64_t{d.instanceCount});
        } else {
            // Aligning to 1 changes nothing, so structures without curves, or without primitive
            // data further down, get no padding for a part they lack.
            align(isCurve ? 16 : 1);
            add(isCurve ? 16 * std::max(keyframes, uint64_t{1}) * d.controlPointCount : 0);
            align(d.primitiveDataBytes != 0 ? 32 : 1);
            add(d.primitiveDataBytes);
            align(64);
            add(128 + 8 * uint64_t{d.geometryCount});
        }
        align(64);
        return bytes;
    }

private:
    static uint64_t up(uint64_t count, uint64_t each) { return (count + each - 1) / each; }
    void add(uint64_t part) { bytes += part; }
    void align(uint64_t unit) { bytes = up(bytes, unit) * unit; }

    uint64_t nodeCount() const {
        // At least one node is counted, so that an empty structure still has a root.
        const auto tree = [&](uint64_t count, uint64_t each) {
            return std::max(treeOver(up(count, each)), uint64_t{1});
        };
        if (isSmall) {
            return tree(d.primitiveCount, perNode);
        }
        if (isMedium) {
            // One node per group, a tree over the groups with three to a lowest node, and the
            // trees inside the groups. The latter take the larger of two estimates: all groups
            // filled to plocGroupCount, or the primitives cut into pieces of plocGroupSize.
            return groups + tree(groups, 3) +
                   std::max(groups * tree(d.plocGroupCount, perNode),
                            up(d.primitiveCount, d.plocGroupSize) * tree(d.plocGroupSize, perNode));
        }
        if (!d.hasMotion && !isCurve) {
            return tree(leaves, perNode);
        }
        const bool isFlat = d.maxPrimitivesPerInnerNode == 0;
        // When maxPrimitivesPerInnerNode is zero, the lowest nodes are not counted separately.
        // With lowest = 100 and no motion, the upper part is 811 / 14 = 57 nodes, so the result is
        // 57 if flat and 157 otherwise.
        const uint64_t lowest = up(leaves, isFlat ? d.minPrimitivesPerLeaf : perNode);
        return (isFlat ? 0 : lowest) + (moves ? (4 * lowest + 1) / 5 : (8 * lowest + 11) / 14);
    }

    uint64_t leafBytes() const {
        const bool hasData = d.primitiveDataBytes != 0;
        // The kind selects the row, but moves selects the size, so motion geometry with one
        // keyframe has leaves as small as those without motion. Primitive data does not enlarge
        // every leaf: moving triangles and still boxes keep their size.
        switch (d.leafKind) {
            using enum BVHLeafKind;
            case Triangle:
            case MotionTriangle:
                return d.pairsTriangles() ? (moves ? 128 : hasData ? 96 : 64) : (moves ? 96 : hasData ? 64 : 48);
            case BoundingBox:
            case MotionBoundingBox: return moves ? (hasData ? 96 : 64) : 48;
            case Curve:
            case MotionCurve: return moves ? (hasData ? 48 : 32) : 32;
            default: return d.hasMotion ? 48 : 128;
        }
    }

    /// Each has 64 bytes, and room for a few triangles of one node.
    void addTriangleBlocks(uint64_t nodes) {
        if (d.leafKind != BVHLeafKind::Triangle && d.leafKind != BVHLeafKind::MotionTriangle) {
            return;
        }
        // The number of leaves that fit one block: four without motion, and with motion two pairs
        // or three single triangles.
        const uint64_t room = !moves || d.geometryCount == 0 ? 4 : d.pairsTriangles() ? 2 : 3;
        if (d.hasMotion && !isSmall) {
            const uint64_t nodesOfLeaves = up(leaves, d.minPrimitivesPerLeaf);
            add(64 * std::min(nodesOfLeaves * std::min(up(d.maxPrimitivesPerLeaf, room), uint64_t{4}),
                              4 * up(leaves, perNode)));
        } else {
            // The mean number of leaves per node sets the blocks per node, between one and four.
            // With room for 4, 100 leaves in 50 nodes give (2 + 3) / 4 = 1.25 blocks each, 62.5 in
            // all, rounded up to 63. Keep single precision: above 2^24 the counts themselves are
            // rounded, and double could give another result.
            const float each = std::max(1.0f, float(leaves) / float(nodes));
            add(64 * uint64_t(std::ceil(std::min(4.0f, (each + float(room) - 1) / float(room)) * float(nodes))));
        }
    }

    // Must stay the first member, since the initializers below read it and members are initialized
    // in order of declaration.
    const BVHDescriptor& d;
    const uint64_t keyframes = d.motionKeyframeCount;
    // Narrower than d.hasMotion, which instance structures can have too.
    const bool moves = d.isPrimitiveStructure && keyframes > 1;
    const bool isCurve = d.leafKind == BVHLeafKind::Curve || d.leafKind == BVHLeafKind::MotionCurve;
    const bool isRefittable = (d.usage & NYQAccelerationStructureUsageRefit) != 0;
    const bool isSmall = d.builderKind == BVHBuilderKind::Small;
    const bool isMedium = d.builderKind == BVHBuilderKind::Medium;
    // Evaluated for every builder kind, so plocGroupCount must not be zero even where groups goes
    // unused.
    const uint64_t groups = up(d.primitiveCount, d.plocGroupCount);
    const uint64_t perNode = d.minPrimitivesPerInnerNode;
    // Moving primitives count once per interval between keyframes: 10 primitives with 3 keyframes
    // and a splitCapacity of 1 make 20 leaves. The minimum of one keeps later divisions and
    // subtractions valid for empty input.
    const uint64_t leaves =
        std::max<uint64_t>(uint64_t(d.splitCapacity) * d.primitiveCount * (moves ? keyframes - 1 : 1), 1);
    uint64_t bytes = 0;
};

TEST(StructureSize, IsThatOfItsParts) {
    std::mt19937 random(2);
    for (int round = 0; round < 3000; ++round) {
        const BVHDescriptor descriptor = randomDescriptor(random);
        ASSERT_EQ(calcRiaBvhSize(descriptor).structureSize, PlainStructure(descriptor).size())
            << round << ": " << descriptor.primitiveCount << " primitives of kind " << int(descriptor.leafKind)
            << ", usage " << descriptor.usage << ", " << descriptor.motionKeyframeCount << " keyframes";
    }
}

/// The room of each scratch array, in the order of entriesOf().
class PlainScratch {
public:
    // The tree size comes from the layout under test and only selects the widths of offsets in
    // topDown().
    PlainScratch(const BVHDescriptor& descriptor, uint64_t bytesOfTree) : d(descriptor), treeBytes(bytesOfTree) {}

    std::vector<uint64_t> sizes() const {
        // Arrays that a build doesn't use stay in the list with size zero, here and in both lists,
        // so that the indices keep matching.
        std::vector<uint64_t> sizes = d.builderKind == BVHBuilderKind::TopDown ? topDown() : bottomUp();
        const uint64_t largest = d.pairsTriangles() ? d.maxGeometryPrimitiveCount : 0;
        const uint64_t all = d.pairsTriangles() ? n : 0, geometries = d.pairsTriangles() ? d.geometryCount : 0;
        sizes.insert(sizes.end(), {16 * largest, 36 * largest, 8 * all, 8 * geometries, 4 * largest,
                                   d.pairsTriangles() ? d.indexBytes : 0});
        return sizes;
    }

private:
    static uint64_t up(uint64_t count, uint64_t each) { return (count + each - 1) / each; }
    /// A reference names a geometry and a primitive.
    uint64_t references(uint64_t count, uint64_t largest) const {
        // The limits are powers of two: 16 geometries and 2048 primitives take 4 + 11 bits and fit
        // in 2 bytes, 256 and 2^23 take 8 + 23 and fit in 4. Twenty geometries need 4 bytes
        // however few their primitives are.
        return count * (d.geometryCount < 17 && largest < 2049         ? 2
                        : d.geometryCount < 257 && largest < 8'388'609 ? 4
                                                                       : 8);
    }

    std::vector<uint64_t> bottomUp() const {
        const bool isSmall = d.builderKind == BVHBuilderKind::Small;
        // These are factors of 0 or 1 that blank out the arrays of the other builder.
        const uint64_t small = isSmall, medium = !isSmall, groups = up(n, d.plocGroupCount);
        return {references(n, n),
                isSmall ? 48u : 336u,
                small * 24 * std::max(n, inner),
                small * 24 * inner,
                small * 16 * inner,
                medium * references(n, n),
                medium * references(groups, n),
                medium * std::max(40 * inner + 24 * (n + groups), 28 * n),
                medium * 16,
                medium * 128 * (groups + 1),
                medium * 4 * groups,
                medium * 24 * groups,
                medium * 2 * n,
                medium * 36 * (2 * groups - 1),
                medium * 96 * up(n, 512),
                medium * 2880 * up(n, std::min(d.plocGroupCount, 512u)),
                medium * 4 * groups};
    }

    std::vector<uint64_t> topDown() const {
        const bool isScene = d.isInstanceStructure();
        // Here moves includes instance motion, unlike the member of that name in PlainStructure;
        // hasKeyframes below is its counterpart.
        const uint64_t wide = d.sahAwareWideBuild, narrow = !wide, moves = d.hasMotion,
                       refit = narrow && d.isRefittable();
        const bool hasKeyframes = d.isPrimitiveStructure && d.motionKeyframeCount > 1;
        const uint64_t all = uint64_t(d.splitCapacity) * n * (hasKeyframes ? d.motionKeyframeCount - 1 : 1);
        const uint64_t leaves = std::max(all, uint64_t{1});
        const uint64_t temporal = leaves << (hasKeyframes ? d.temporalSplitShift : 0);
        // A binary tree has one inner node fewer than leaves, so 25 leaf nodes make 49 nodes in a
        // wide build. Narrow builds reserve the descriptor's maximum of inner nodes instead.
        const uint64_t leafNodes = up(leaves, d.minPrimitivesPerLeaf),
                       nodes = leafNodes + (wide ? leafNodes - 1 : inner);
        // Below 2048 leaves there are no batches, and the arrays sized by them are empty. The
        // threshold looks at leaves, but the number comes from temporal, which can be larger.
        const uint64_t batches = leaves < 2048 ? 0 : up(temporal, isScene ? 256 : 512);
        const uint64_t childBytes = nodes < 65'536 ? 2 : nodes < 16'777'216 ? 3 : 4;
        const uint64_t end = treeBytes + 63, units = up(treeBytes, 8);
        const uint64_t offsetBytes = end < 16'384          ? 1
                                     : end < 4'194'304     ? 2
                                     : end < 1'073'741'824 ? 3
                                     : end >> 38 == 0      ? 4
                                                           : 8;
        // Counts the tree in steps of 8 bytes, where offsetBytes uses 64. A tree of 10,000 bytes
        // has 1250 such units and needs 2 bytes here but only 1 there.
        const uint64_t unitBytes = units < 256          ? 1
                                   : units < 65'536     ? 2
                                   : units < 16'777'216 ? 3
                                   : units >> 32 == 0   ? 4
                                                        : 8;
        const uint64_t leafNodeBytes = leafNodes * (moves ? 136 : 72), wideReferences = wide * references(leaves, all);
        uint64_t sums = 0;
        // Each pass shrinks the count by 4096 and reserves whole blocks of 4096 four-byte sums.
        // For 20,000,000 inner nodes, 4883 blocks take 2 * 16,384 bytes, then 2 blocks take 16,384
        // more. Up to 4096 inner nodes need nothing.
        for (uint64_t blocks = inner; blocks > 4096;) {
            blocks = up(blocks, 4096);
            sums += 4 * 4096 * up(blocks, 4096);
        }
        return {24,
                isScene ? (moves ? 56u : 24u) * uint64_t{d.instanceCount} : 0,
                24 * leaves,
                std::max(4 * temporal, wideReferences),
                4 * temporal,
                6 * temporal,
                4 * up(leaves, 1024),
                4 * nodes,
                (moves ? 64 : 32) * nodes,
                leafNodeBytes,
                references(leaves, n),
                16 * leafNodes,
                16 * leafNodes,
                16 * batches,
                16 * batches,
                d.useSpatialSplits() || hasKeyframes ? 16 * batches : 0,
                std::max(1732 * batches, 24 * wide * inner),
                400 * batches,
                16,
                16,
                128,
                12,
                144,
                16,
                132,
                132,
                moves * 16,
                moves * 16,
                moves * 4,
                moves * 4,
                moves * 4,
                moves * 1536 * batches,
                moves * 60 * leaves,
                narrow * 8 * childBytes * nodes,
                narrow * 4 * inner,
                narrow * 4 * inner,
                narrow * 4 * inner,
                narrow * sums,
                narrow * sums,
                narrow * unitBytes * nodes,
                narrow * 4 * nodes,
                narrow * 4 * nodes,
                narrow * 32,
                refit * 272,
                refit * 8 * up(offsetBytes * inner, 8),
                wide * std::max(leafNodeBytes, 22 * nodes),
                wide * 20 * inner,
                wide * 24 * inner,
                wideReferences,
                wide * offsetBytes * inner,
                wide * 24 * leaves,
                wide * 20 * up(std::min(inner, nodes), 128),
                wide * (6 * temporal >= 8 * inner ? 6 * temporal : 8 * nodes),
                wide * 128,
                wide * 336,
                wide * 4};
    }

    const BVHDescriptor& d;
    const uint64_t treeBytes;
    const uint64_t n = d.primitiveCount;
    const uint64_t inner = d.maxInnerNodeCount();
};

TEST(BuildScratch, HasRoomForEachArray) {
    std::mt19937 random(3);
    for (int round = 0; round < 1000; ++round) {
        const BVHDescriptor descriptor = randomDescriptor(random);
        const BVHLayout layout(descriptor);
        const std::vector<uint64_t> sizes = PlainScratch(descriptor, layout.size.treeBytes).sizes();
        const auto entries = std::visit([](const auto& info) { return entriesOf(info); }, layout.scratch);
        // Stops here on a different length, because the loop indexes both lists.
        ASSERT_EQ(entries.size(), sizes.size());
        for (size_t index = 0; index < sizes.size(); ++index) {
            // A mismatch doesn't end the round, so all wrong arrays are listed before the check
            // after the loop stops the test and prints the descriptor.
            EXPECT_EQ(entries[index].size, sizes[index]) << "array " << index;
        }
        ASSERT_FALSE(testing::Test::HasFailure())
            << round << ": " << descriptor.primitiveCount << " primitives of kind " << int(descriptor.leafKind)
            << ", usage " << descriptor.usage << ", " << descriptor.motionKeyframeCount << " keyframes";
    }
}

TEST(BuildScratch, EveryEntryLiesInsideTheReportedSizesAndApartFromThoseThatLiveWithIt) {
    // Nothing is read or written at these addresses. They lie 15 * 2^40 bytes apart, so comparing
    // with kScratch tells which of the two buffers an entry is in.
    constexpr GpuAddress kStructure = uint64_t{1} << 40;
    constexpr GpuAddress kScratch = uint64_t{1} << 44;
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        const BVHLayout layout(randomDescriptor(random));
        // Every other round starts the scratch buffer at an offset of 100, which is not a multiple
        // of 8 or more.
        const uint64_t offset = round % 2 * 100;
        const ScratchAddresses addresses(layout.allocator, kStructure, kScratch, offset);
        std::vector<ScratchEntry> entries = entriesOf(layout);
        for (const ScratchEntry& entry : entries) {
            const GpuAddress start = addresses.address(entry);
            const bool inStructure = start < kScratch;
            ASSERT_GE(start, inStructure ? kStructure : kScratch + offset) << round;
            // The end is exclusive, so an entry may finish exactly at the end of its buffer.
            ASSERT_LE(start + entry.size, inStructure ? kStructure + layout.size.structureSize
                                                      : kScratch + offset + layout.allocator.buildScratchSize())
                << round;
            const auto collides = [&](const ScratchEntry& other) {
                const GpuAddress otherStart = addresses.address(other);
                // Entries of different areas may share memory unless one is persistent. Looking
                // only at the other's area is enough, as the outer loop visits every entry.
                const bool liveTogether = other.area == entry.area || other.area == ScratchArea::Persistent;
                // Skips the entry itself, and also accepts two entries that share exactly the same
                // place and size.
                const bool areOne = otherStart == start && other.size == entry.size;
                return liveTogether && !areOne && start < otherStart + other.size && otherStart < start + entry.size;
            };
            ASSERT_TRUE(std::ranges::none_of(entries, collides)) << round;
        }
    }
}

}  // namespace
}  // namespace ZQV
