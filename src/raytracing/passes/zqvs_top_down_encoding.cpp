// Converts the tree of a top-down build to the structure that the hardware reads.
#include "raytracing/dispatch/zqvs_utility_passes.h"
#include "raytracing/layout/zqvs_bvh_format.h"
#include "raytracing/passes/zqvs_top_down_build.h"

namespace ZQV {
namespace {

// Turns the finished tree into the final structure in one of two ways. A narrow tree is encoded
// from the root down, one level at a time, and then its leaves are encoded and finished, side
// sections are copied and a last kernel closes the structure. A wide build scores the binary
// tree's nodes, groups them, and writes nodes, leaves and header. The CPU does not know the node
// counts, so most passes take their thread counts from GPU memory, and barriers keep each stage
// behind the one that feeds it.
enum EncodingSlot : uint32_t {
    kEncodeStructure = 5,
    kEncodeParams = 6,
    // Shares its number with `kEncodeLevel`. This works because a build takes either the wide or
    // the narrow path.
    kWideParams = 7,
    kEncodeLevel = 7,
    kEncodeLevelCount = 8,
    kEncodeQtbTables = 10,
};

// The number of rounds is fixed when the passes are recorded, with no early exit: 16 rounds of 6
// passes make 96 passes.
constexpr uint32_t kWideBuildMaxIters = 16;

// The number after each kernel selects its block in WideBuildParams::indirectArguments.
constexpr PlannedPass kWideScore{BuilderKernel::WideScore, 0};
constexpr PlannedPass kWideGroupAll{BuilderKernel::WideGroupAll, 1};
// The order within a round matters. Selecting and committing happen twice, each time with blocks
// of their own, before the round expands and ends.
constexpr PlannedPass kWideRound[] = {{BuilderKernel::WideSelect, 2}, {BuilderKernel::WideCommit, 3},
                                      {BuilderKernel::WideSelect, 4}, {BuilderKernel::WideCommit, 5},
                                      {BuilderKernel::WideExpand, 6}, {BuilderKernel::WideEndRound, 7}};
constexpr PlannedPass kWideNodes[] = {{BuilderKernel::WidePlaceNodes, 8}, {BuilderKernel::WideWriteNodes, 9}};
constexpr PlannedPass kWideLeaves{BuilderKernel::WideWriteLeaves, 11};
constexpr PlannedPass kWideHeader{BuilderKernel::WideWriteHeader, 12};
constexpr PlannedPass kWideCompactionMetadata{BuilderKernel::WideWriteCompactionMetadata, 13};

/// Encodes the tree of a top-down build with motion or curves.
class NarrowEncoding {
public:
    // `params_` refers to the record in `headerTemplate` itself, so what finishLeaves() stores
    // there lands in the record that `kEncodeParams` binds.
    NarrowEncoding(BuilderDispatcher& gpu, const TopDownBuild& build)
        : gpu_(gpu), build_(build), bvh_(build.descriptor), params_(*build.headerTemplate) {}

    void encode() {
        bindQtbTables();
        gpu_.bind(kEncodeParams, build_.headerTemplate);
        gpu_.setThreadgroupMemory(0, params_.innerThreadgroupMemoryLength);
        gpu_.runOneThread(bvh_.isInstanceStructure() ? BuilderKernel::BeginMotionEncoding
                                                     : BuilderKernel::BeginEncoding);
        gpu_.barrier();
        // Records passes for each level that the depth limit allows, however deep the tree became.
        // `nodesOfLevel` decides how many threads a level really gets.
        for (uint32_t level = 0; level < bvh_.maxDepth; ++level) {
            encodeInnerLevel(level);
        }
        encodeLeaves();
        finishLeaves();
        copySections();
        gpu_.barrier();
        gpu_.bind(kEncodeStructure, structure_);
        gpu_.runOneThread(BuilderKernel::EndEncoding);
    }

private:
    void encodeInnerLevel(uint32_t level) {
        // The kernel has three forms. Form 0 runs over the level's nodes, two prefix sums follow,
        // form 1 runs over the same nodes, and form 2 closes the level with one thread. Each waits
        // for the one before.
        const BuilderKernel encode =
            bvh_.hasMotion ? BuilderKernel::EncodeMotionInnerNodes : BuilderKernel::EncodeInnerNodes;
        const uint32_t threadsPerNode = bvh_.hasMotion ? 1 : bvh_.nodeWidth;
        const GpuAddress nodes = params_.encodeCounters + offsetof(EncodeCounters, nodesOfLevel);
        // An upper bound for the prefix sums, from at most 8 children per node: level 2 has at
        // most 1 << 6 = 64 nodes, or 50 if the whole tree has only 50 inner nodes. The shift needs
        // a level of at most 21.
        const auto maxNodes = narrow<uint32_t>(std::min(uint64_t{1} << 3 * level, build_.counts.innerNodes));

        gpu_.bindValue(kEncodeLevel, level);
        gpu_.bindValue(kEncodeLevelCount, bvh_.maxDepth);
        gpu_.dispatchWithIndirectThreadCountExtended(encode, nodes, {1, threadsPerNode, threadsPerNode});
        gpu_.barrier();
        encodePrefixSum(gpu_, params_.innerPrefixA.address, build_.prefixSumScratch[0], nodes, maxNodes);
        gpu_.barrier();
        encodePrefixSum(gpu_, params_.innerPrefixB.address, build_.prefixSumScratch[1], nodes, maxNodes);
        gpu_.barrier();
        gpu_.dispatchWithIndirectThreadCountExtended(kernelForm(encode, 1), nodes);
        gpu_.barrier();
        gpu_.bind(kEncodeStructure, structure_);
        gpu_.runOneThread(kernelForm(encode, 2));
    }

    // Only curves have separate kernels with and without motion, since curves also take this path
    // when nothing moves. Instances leave the switch and get their form from the descriptor.
    BuilderKernel leafKernel() const {
        switch (bvh_.leafTypeIndex()) {
            case BVHLeafType::Triangle: return BuilderKernel::EncodeMotionTriangles;
            case BVHLeafType::TrianglePair: return BuilderKernel::EncodeMotionTrianglePairs;
            case BVHLeafType::BoundingBox: return BuilderKernel::EncodeMotionBoxes;
            case BVHLeafType::Curve:
                return bvh_.hasMotion ? BuilderKernel::EncodeMotionCurves : BuilderKernel::EncodeCurves;
            case BVHLeafType::Instance: break;
        }
        return kernelForm(BuilderKernel::EncodeMotionInstances, motionInstanceFormOf(bvh_));
    }

    void bindQtbTables() {
        if (params_.hasQtbLeaves) {
            gpu_.bindBuffer(kEncodeQtbTables, &gpu_.qtbTablesBuffer());
            gpu_.useQtbTables();
        }
    }

    void encodeLeaves() {
        // Binds the tables for compressed leaves again, since the prefix-sum passes have used their slot.
        bindQtbTables();
        encodeCopyControlPoints(gpu_, bvh_, build_.resourceBuffer, structure_);
        gpu_.bind(kEncodeStructure, structure_);
        gpu_.barrier();
        gpu_.dispatchWithIndirectThreadCountExtended(leafKernel(),
                                                     params_.encodeCounters + offsetof(EncodeCounters, leaves));
        gpu_.barrier();
    }

    void finishLeaves() {
        const bool triangles = bvh_.hasTriangleLeaves();
        const uint32_t threadsPerNode = triangles ? 8 : 1;
        const uint32_t bytesPerNode = triangles ? 16u * bvh_.maxPrimitivesPerInnerNode + 2048 : 0;
        // Room for all nodes that one SIMD group handles. With a SIMD width of 32 and 64
        // primitives per inner node, triangles need 32 / 8 * (16 * 64 + 2048) = 12288 bytes; other
        // leaves need none. The result must fit in 16 bits.
        params_.leafThreadgroupMemoryLength = narrow<uint16_t>(kSimdWidth / threadsPerNode * bytesPerNode);
        gpu_.setThreadgroupMemory(0, params_.leafThreadgroupMemoryLength);
        gpu_.dispatchWithIndirectThreadCountExtended(
            bvh_.hasMotion ? kernelForm(BuilderKernel::FinishMotionLeaves, triangles) : BuilderKernel::FinishLeaves,
            params_.encodeCounters + offsetof(EncodeCounters, leafNodes), {1, threadsPerNode, threadsPerNode});
        gpu_.barrier();
    }

    void copySections() {
        if (bvh_.isInstanceStructure()) {
            encodeCopyMotionTransforms(gpu_, bvh_, structure_);
        } else {
            encodeCopyPPD(gpu_, bvh_, build_.resourceBuffer, structure_);
            copyGeometryWords();
        }
        if (bvh_.isRefittable()) {
            copyRefitData();
        }
    }

    /// Copies the `alignedDataElementSize` and `firstPrimitive` of each geometry behind the geometry section's header.
    void copyGeometryWords() {
        // One 8-byte copy takes both words, so they must stay next to each other in
        // GeometryRecord. The section's offset is read from the structure's header on the GPU,
        // while the source needs no offset and gets a zero one.
        const GpuAddress words = build_.resourceBuffer.address + offsetof(GeometryRecord, alignedDataElementSize);
        const GpuAddress section = structure_ + offsetof(BVHHeader, geometrySection);
        encodeStridedCopy(gpu_, {words, newZeroOffset(gpu_), sizeof(GeometryRecord)},
                          {structure_ + sizeof(BVHGeometryHeader), section, 8}, KnownCount{bvh_.geometryCount}, 8);
        gpu_.bind(kEncodeStructure, structure_);
    }

    void copyRefitData() {
        constexpr uint32_t kWord = sizeof(uint32_t);
        const GpuAddress zero = newZeroOffset(gpu_);
        const GpuAddress section = structure_ + offsetof(BVHHeader, refitSection);
        encodeStridedCopy(gpu_, {params_.refitBlock, zero, kWord}, {structure_, section, kWord},
                          KnownCount{sizeof(BVHRefitHeader) / kWord}, kWord);
        // The count comes from the source block and not from the header copied above, and the
        // target starts behind that header. So the two copies need no barrier between them.
        encodeStridedCopy(gpu_, {params_.refitNodeOffsets.address, zero, kWord},
                          {structure_ + sizeof(BVHRefitHeader), section, kWord},
                          CountInMemory{params_.refitBlock + offsetof(BVHRefitHeader, nodeOffsetWords)}, kWord);
    }

    BuilderDispatcher& gpu_;
    const TopDownBuild& build_;
    const BVHDescriptor& bvh_;
    EncodeParams& params_;
    const GpuAddress structure_ = params_.structure.address;
};

}  // namespace

void encodeBuildSAHAwareBVH8(BuilderDispatcher& gpu, const TopDownBuild& build, uint32_t levelCount) {
    const WideBuildParams& params = *build.wideParams;
    const auto run = [&](PlannedPass pass) { gpu.runPlanned(pass, params.indirectArguments.address); };
    const auto runWithBarrier = [&](PlannedPass pass) {
        run(pass);
        gpu.barrier();
    };

    gpu.bind(kWideParams, build.wideParams);
    // Waits for the last tree pass, after which encodeTopDownBuild() sets no barrier.
    gpu.barrier();
    gpu.runThreads(BuilderKernel::WideBegin, kSimdWidth, kSimdWidth);
    gpu.barrier();
    // Scoring by level needs one pass for each tree level, with a barrier after each; otherwise a
    // single pass does.
    for (uint32_t level = 0; level < (params.scoresByLevel ? levelCount : 1); ++level) {
        runWithBarrier(kWideScore);
    }
    if (params.groupsInRounds) {
        for (uint32_t round = 0; round < kWideBuildMaxIters; ++round) {
            std::ranges::for_each(kWideRound, runWithBarrier);
        }
    } else {
        runWithBarrier(kWideGroupAll);
    }

    std::ranges::for_each(kWideNodes, runWithBarrier);
    gpu.setThreadgroupMemory(0, params.threadgroupMemoryLength);
    runWithBarrier(kWideLeaves);
    // No barrier separates this from the compaction metadata, so the two kernels may overlap and
    // must not rely on each other's output.
    run(kWideHeader);
    if (params.needsCompactionMetadata) {
        run(kWideCompactionMetadata);
    }
    if (build.descriptor.primitiveDataBytes != 0) {
        gpu.barrier();
        encodeCopyPPD(gpu, build.descriptor, build.resourceBuffer, params.structure.address);
    }
}

void encodeEncodeRiaBvh(BuilderDispatcher& gpu, const TopDownBuild& build) {
    NarrowEncoding(gpu, build).encode();
}

}  // namespace ZQV
