// Builds the tree of a top-down build.
#include "raytracing/passes/zqvs_top_down_build.h"

#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Records the passes that make the tree, then hands over to one of two final encoders, chosen by
// `sahAwareWideBuild`. The order matters: scratch memory is initialized, instances and triangle
// pairs are prepared, settings are bound, leaves are counted and bounded, and then the tree grows
// level by level. The CPU only records this work, and the level passes are launched through blocks
// in `levelArguments`. `spatialSplits_` changes on the way, and both the bound settings and the
// choice of passes depend on it.
enum TopDownSlot : uint32_t { kTreeBindings = 0, kTreeSettings = 1, kTreeLevels = 2, kTreeInstances = 6 };

/// Binding indices of threadgroup memory.
enum TopDownMemory : uint32_t {
    kMemoryRootA,
    kMemoryRootB,
    kMemorySinglePassA,
    kMemorySinglePassB,
    kMemoryLeafCounts,
    kMemoryLeafBounds,
    kMemoryBins,
    kMemorySpatialBins,
    kMemoryMotionBins,
    kMemoryBestSplit,
    kMemorySubtree,
};

/// Indices into GBVHBindings::levelArguments.
enum LevelBlock : uint32_t { kSplitBlock, kCloseBlock, kBeginBatchesBlock, kBatchBlock, kSplitBinBlock, kSubtreeBlock };

// The loop that runLevels() records. A level takes log2 of the tree width in steps: 3 for width 8,
// 1 for a binary tree.
struct LevelRecord {
    uint16_t levels;
    uint16_t stepsPerLevel;
    uint32_t reserved = 0;
};
static_assert(sizeof(LevelRecord) == 8);

// Gives no kernel for a descriptor type outside the listed ones. prepareInstances() then launches
// nothing but still sets its barrier.
std::optional<BuilderKernel> instanceKernelOf(const BVHDescriptor& bvh) {
    // Another transform type only causes a notice. The kernel stays the same and the build goes
    // on.
    const auto withoutMotion = [&](BuilderKernel kernel) {
        if (bvh.motionTransformType != NYQTransformType::PackedFloat4x3) {
            printNotice("ZQV: Motion transform type is not respected for this leaf type\n");
        }
        return kernel;
    };
    using enum NYQAccelerationStructureInstanceDescriptorType;
    switch (bvh.instanceDescriptorType) {
        case Default: return withoutMotion(BuilderKernel::PrepareInstances);
        case UserID: return withoutMotion(BuilderKernel::PrepareUserIDInstances);
        case Indirect: return withoutMotion(BuilderKernel::PrepareIndirectInstances);
        case Motion:
        case IndirectMotion: return kernelForm(BuilderKernel::PrepareMotionInstances, motionInstanceFormOf(bvh));
    }
    return std::nullopt;
}

// Sizes threadgroup memory that holds `words` 32-bit words for each SIMD group. The division drops
// a remainder, so `threads` should be a multiple of kSimdWidth. With a width of 32, 64 threads and
// 6 words give 2 * 6 * 4 = 48 bytes, and 32 threads give 24, rounded up to 32.
uint32_t bytesPerSimdGroups(uint32_t threads, uint32_t words) {
    return alignUp<uint32_t>(threads / kSimdWidth * words * sizeof(uint32_t), 16);
}

class TreePasses {
public:
    TreePasses(BuilderDispatcher& gpu, const TopDownBuild& build) : gpu_(gpu), build_(build), bvh_(build.descriptor) {}

    // Depends only on the descriptor and the counts, so it gives the same result before and after
    // encode(). For 1000 temporal references in a wide build, `balanced` is 10 + 1 = 11, and 77 /
    // 4 rounds up to 20 levels. The limit of 32 takes effect above 131072 references.
    uint32_t levelCount() const {
        if (!bvh_.sahAwareWideBuild) {
            return bvh_.maxDepth;
        }
        // Allow a binary tree 7/4 times the levels of a balanced one.
        const uint32_t balanced = std::max(ceilLog2(build_.counts.temporalReferences), 1u) + 1;
        return std::min(divideRoundingUp(7 * balanced, 4), 32u);
    }

    void encode() {
        prepareInstances();
        encodeTrianglePairingForBvh(gpu_, bvh_, build_.resourceBuffer, build_.pairing);
        bindSettings();
        // Uses the final node width, even where the tree is still binary.
        gpu_.runThreads(BuilderKernel::ClearInnerNodes, narrow<uint32_t>(build_.counts.innerNodes * bvh_.nodeWidth),
                        kSimdWidth);
        prepareLeaves();
        beginLevels();
        runLevels();
        // Makes the level that runLevels() left out. Both must test the same flag, or the tree
        // gets a level too many or too few.
        if (twoPassSubtrees_) {
            gpu_.barrier();
            gpu_.setThreadgroupMemory(kMemorySubtree, 32u * bvh_.maxPrimitivesPerLeaf);
            run(forMotion(BuilderKernel::BuildSubtrees), kSubtreeBlock);
        }
        gpu_.barrier();
        gpu_.runIndirect(forMotion(BuilderKernel::FinishTopDown), build_.bindings->finishArguments.address);
    }

private:
    uint16_t treeWidth() const { return bvh_.sahAwareWideBuild ? 2 : bvh_.nodeWidth; }
    // Serves as a step count and as a divisor in runLevels(), so the tree width must be at least
    // 2.
    uint16_t log2TreeWidth() const { return narrow<uint16_t>(floorLog2(treeWidth())); }
    BuilderKernel forMotion(BuilderKernel kernel) const { return kernelForm(kernel, bvh_.hasMotion); }

    void run(BuilderKernel kernel, LevelBlock block) { gpu_.runPlanned({kernel, block}, levelBlocks_); }
    void runAfterBarrier(BuilderKernel kernel, LevelBlock block) {
        gpu_.barrier();
        run(kernel, block);
    }

    // Reads `spatialSplits_`, so the settings must be bound again whenever that changes. The
    // highest flag is bit 14, so the result fits the two bytes in GBVHSettings.
    uint32_t flags() const {
        using Settings = GBVHSettings;
        return Settings::kTwoPassSubtrees(twoPassSubtrees_) | Settings::kKeyframes(bvh_.hasKeyframes()) |
               Settings::kBatched(bvh_.isBatched()) | Settings::kAlwaysSet(true) | Settings::kMotion(bvh_.hasMotion) |
               Settings::kMotionPrimitives(bvh_.hasMotionPrimitives) |
               Settings::kPairingMode(toUnderlying(bvh_.trianglePairingMode)) |
               Settings::kSpatialSplits(spatialSplits_) | Settings::kUnmixedTemporalSplits(true) |
               Settings::kFixedPrimitives(!bvh_.isRefittable() && !bvh_.isInstanceStructure()) |
               Settings::kDeterministicWideMode(treeWidth() == bvh_.nodeWidth);
    }

    GBVHSettings settings() const {
        const TopDownCounts& counts = build_.counts;
        const SAHLeafCost cost = bvh_.getSAHLeafCost();
        // A subtree must be able to fill two leaves. With minimums of 2 for a leaf and 3 for an
        // inner node, this is max(4, 3) = 4.
        const uint16_t minSubtreeSize =
            std::max<uint16_t>(2 * bvh_.minPrimitivesPerLeaf, bvh_.minPrimitivesPerInnerNode);
        // With two-pass subtrees, the split passes stop at subtrees instead of leaves, so the
        // split limits are those of inner nodes, while the true leaf limits follow in
        // `minPrimitivesPerLeaf` and `maxPrimitivesPerLeaf`. Fields not named here keep the
        // defaults of GBVHSettings.
        return {
            .geometryCount = bvh_.geometryCount,
            .primitiveCount = bvh_.primitiveCount,
            .traversalCost = cost.traversalCost,
            .primitiveCost = cost.primitiveCost,
            .innerNodeCapacity = narrow<uint32_t>(counts.nodes - counts.leafCapacity),
            .leafNodeCapacity = narrow<uint32_t>(counts.leafCapacity),
            .referenceCapacity = narrow<uint32_t>(counts.leaves),
            .temporalReferenceCapacity = narrow<uint32_t>(counts.temporalReferences),
            .treeWidth = treeWidth(),
            .log2TreeWidth = log2TreeWidth(),
            .levelCount = narrow<uint8_t>(levelCount()),
            .flags = {static_cast<uint8_t>(flags()), static_cast<uint8_t>(flags() >> 8)},
            .motionKeyframeCount = bvh_.motionKeyframeCount,
            .motionStartTime = bvh_.motionStartTime,
            .motionEndTime = bvh_.motionEndTime,
            .nodeCapacity = narrow<uint32_t>(counts.nodes),
            .nodeIndexWidth = counts.nodeIndexWidth(),
            .sizeClass = bvh_.sizeClass(),
            .minSplitLeafSize = twoPassSubtrees_ ? minSubtreeSize : bvh_.minPrimitivesPerLeaf,
            .maxSplitLeafSize = twoPassSubtrees_ ? bvh_.maxPrimitivesPerInnerNode : bvh_.maxPrimitivesPerLeaf,
            .maxPrimitivesPerInnerNode = bvh_.sahAwareWideBuild ? uint16_t{0} : bvh_.maxPrimitivesPerInnerNode,
            .temporalSplitShift = bvh_.temporalSplitShift,
            .minPrimitivesPerLeaf = bvh_.minPrimitivesPerLeaf,
            .maxPrimitivesPerLeaf = bvh_.maxPrimitivesPerLeaf,
            .batchSize = narrow<uint16_t>(counts.batchSize),
        };
    }

    void prepareInstances() {
        if (bvh_.instanceCount == 0) {
            return;
        }
        if (const std::optional<BuilderKernel> kernel = instanceKernelOf(bvh_)) {
            gpu_.bind(kTreeInstances, build_.instanceParams);
            gpu_.runThreads(*kernel, bvh_.instanceCount, kSimdWidth);
        }
        gpu_.barrier();
    }

    void bindSettings() {
        const GBVHSettings record = settings();
        gpu_.bind(kTreeBindings, build_.bindings);
        gpu_.bindValue(kTreeSettings, record);
        gpu_.setThreadgroupMemory(kMemorySinglePassA, bytesPerSimdGroups(record.singlePassThreadgroupSize, 1));
        gpu_.setThreadgroupMemory(kMemorySinglePassB, bytesPerSimdGroups(record.singlePassThreadgroupSize, 1));
    }

    void prepareLeaves() {
        if (bvh_.primitiveCount == 0) {
            return;
        }
        // Instances are tested first and take form 3, or 4 with motion. Curves take 2, triangles 0
        // and the remaining leaf type 1.
        const uint32_t form = bvh_.isInstanceStructure() ? 3 + bvh_.hasMotion
                              : bvh_.hasCurveLeaves()    ? 2
                              : bvh_.hasTriangleLeaves() ? 0
                                                         : 1;
        // Rounding up to whole SIMD groups keeps bytesPerSimdGroups() exact, but can launch more
        // threads than there are primitives: with a width of 32, 40 primitives get 64 threads.
        const uint32_t threads = alignUp(std::min(bvh_.primitiveCount, kMaxThreadsPerThreadgroup), kSimdWidth);
        const uint32_t threadgroups = divideRoundingUp(bvh_.primitiveCount, kMaxThreadsPerThreadgroup);
        gpu_.setThreadgroupMemory(kMemoryLeafCounts, bytesPerSimdGroups(threads, 1));
        gpu_.barrier();
        gpu_.runThreadgroups(kernelForm(BuilderKernel::CountLeaves, form), threadgroups, threads);
        gpu_.setThreadgroupMemory(kMemoryLeafBounds, bytesPerSimdGroups(threads, bvh_.hasMotion ? 14 : 6));
        gpu_.barrier();
        gpu_.runThreadgroups(kernelForm(BuilderKernel::BoundLeaves, form), threadgroups, threads);
    }

    void beginLevels() {
        gpu_.setThreadgroupMemory(kMemoryRootA, 128);
        gpu_.setThreadgroupMemory(kMemoryRootB, 128);
        gpu_.barrier();
        gpu_.runThreadgroups(BuilderKernel::BeginLevels, 1, 64);
        // These sizes are set after BeginLevels is launched and hold for the level passes. Memory
        // for a feature that the build does not use gets length 0.
        gpu_.setThreadgroupMemory(kMemoryBins, 1728);
        gpu_.setThreadgroupMemory(kMemorySpatialBins, spatialSplits_ ? 384 : 0);
        gpu_.setThreadgroupMemory(kMemoryMotionBins, bvh_.hasMotion ? 2112 : 0);
        gpu_.setThreadgroupMemory(kMemoryBestSplit, bvh_.hasMotion ? 144 : 80);
    }

    void runLevels() {
        // With `twoPassSubtrees_`, the kernel BuildSubtrees makes the tree's lowest level, so this loop makes one level
        // less.
        const LevelRecord loop{narrow<uint16_t>(levelCount() - twoPassSubtrees_), log2TreeWidth()};
        // Spatial splits are limited to the upper half of the levels and to about 16 binary steps,
        // but get at least one level. A binary tree of 20 levels has min(10, 16) = 10; a tree of
        // width 8 and 16 levels has min(8, 16 / 3) = 5.
        const uint32_t spatialLevels = std::max(std::min(levelCount() / 2, 16u / log2TreeWidth()), 1u);
        gpu_.bindValue(kTreeLevels, loop);
        for (uint32_t level = 0; level < loop.levels; ++level) {
            // Runs at most once. The flag, the memory and the bound settings must change together,
            // since splitBatches() tests the flag on the CPU and the kernels get it through the
            // settings.
            if (spatialSplits_ && level >= spatialLevels) {
                spatialSplits_ = false;
                gpu_.setThreadgroupMemory(kMemorySpatialBins, 0);
                gpu_.bindValue(kTreeSettings, settings());
            }
            for (uint32_t step = 0; step < loop.stepsPerLevel; ++step) {
                runStep();
            }
        }
    }

    // BeginBatches and SplitNodes have no barrier between them, so neither may depend on the
    // other's results. CloseLevel waits for all splitting of this step.
    void runStep() {
        gpu_.barrier();
        if (bvh_.isBatched()) {
            run(BuilderKernel::BeginBatches, kBeginBatchesBlock);
        }
        run(forMotion(BuilderKernel::SplitNodes), kSplitBlock);
        if (bvh_.isBatched()) {
            splitBatches();
        }
        runAfterBarrier(forMotion(BuilderKernel::CloseLevel), kCloseBlock);
    }

    void splitBatches() {
        runAfterBarrier(forMotion(BuilderKernel::BinBatches), kBatchBlock);
        if (spatialSplits_) {
            runAfterBarrier(BuilderKernel::BinSpatialSplits, kSplitBinBlock);
        }
        if (bvh_.hasKeyframes()) {
            runAfterBarrier(BuilderKernel::BinTemporalSplits, kSplitBinBlock);
        }
        runAfterBarrier(forMotion(BuilderKernel::SplitBatches), kBatchBlock);
        // Partitioning is needed only if a spatial or temporal split could have been binned above.
        if (spatialSplits_ || bvh_.hasKeyframes()) {
            runAfterBarrier(forMotion(BuilderKernel::PartitionSplitBatches), kBatchBlock);
        }
    }

    // The members below are initialized from these references, so the declaration order matters.
    // The build must outlive this object.
    BuilderDispatcher& gpu_;
    const TopDownBuild& build_;
    const BVHDescriptor& bvh_;
    const GpuAddress levelBlocks_ = build_.bindings->levelArguments.address;
    // Constant, so that the settings, the level loop and the subtree pass agree. With a limit of
    // 64 primitives per inner node, 64 references give false and 65 give true.
    const bool twoPassSubtrees_ = !bvh_.sahAwareWideBuild && bvh_.maxPrimitivesPerInnerNode != 0 &&
                                  bvh_.maxPrimitivesPerInnerNode < bvh_.referenceCount();
    bool spatialSplits_ = bvh_.useSpatialSplits();  ///< Cleared for the tree's lower levels.
};

}  // namespace

void initializeScratch(BuilderDispatcher& gpu, TopDownBuild& build) {
    constexpr uint64_t kBlockWords = 6;
    // The exchange leaves 0 behind, so a second call for the same build records nothing.
    if (const GpuAddress block = std::exchange(build.uninitializedScratch, 0)) {
        gpu.bindValue(0, kBlockWords);
        gpu.bind(1, block);
        gpu.runThreads(BuilderKernel::InitializeScratch, kSimdWidth,
                       gpu.maxThreadgroupSize(BuilderKernel::InitializeScratch));
    }
}

void encodeTopDownBuild(BuilderDispatcher& gpu, TopDownBuild& build) {
    initializeScratch(gpu, build);
    TreePasses tree(gpu, build);
    tree.encode();
    // The wide encoder gets the same level count that the tree was built with, because it may
    // score the tree once per level.
    if (build.descriptor.sahAwareWideBuild) {
        encodeBuildSAHAwareBVH8(gpu, build, tree.levelCount());
    } else {
        encodeEncodeRiaBvh(gpu, build);
    }
}

}  // namespace ZQV
