/*
 * Refits a structure in two stages. The constructor of Refit writes the kernel parameters, and
 * encodeRefit() then encodes the launches: a copy if the target is another place than the source,
 * the motion transforms and control points, and finally the tree itself. Top-down structures are
 * refitted level by level from the leaves up, the others by subtrees. Since the CPU doesn't know
 * how many nodes a level or subtree has, a planning kernel first writes the launch sizes, and a
 * barrier separates it from the launches that read them.
 */
#include "raytracing/passes/zqvs_refit.h"

#include "device/zqvs_process_settings.h"
#include "platform/travik/trace.h"
#include "raytracing/dispatch/zqvs_utility_passes.h"
#include "raytracing/layout/zqvs_bvh_format.h"
#include "raytracing/layout/zqvs_bvh_size.h"
#include "raytracing/passes/zqvs_structure_copies.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

enum RefitSlot : uint32_t {
    kRefitLevelCount = 1,
    kRefitLevelArguments = 2,
    kRefitParams = 7,
    kRefitSubtreeSizes = 8,
    kRefitSubtreeShapes = 9,
    kRefitLevel = 10,
    kRefitPhase = 11,
};

constexpr uint32_t kTraceRefit = 0x301;
constexpr uint32_t kLevelRefitThreadgroupMemory = 1536;

/// From this, a kernel computes the size of a launch with `threadsPerNode` threads for each node of a tree level.
struct RefitLevelArgs {
    GpuAddress source;
    GpuAddress shape;
    // Names the header word that locates the refit section. `countOffset` is an offset in that
    // section, not in the structure.
    uint64_t sectionOffsetWord = offsetof(BVHHeader, refitSection);
    uint64_t countOffset;
    uint32_t threadsPerNode;
    uint32_t reserved = 0;
};
static_assert(sizeof(RefitLevelArgs) == 40);

// Launch sizes of 24 bytes each. PlanSubtreeRefit writes them, and encodePLOCRefit() passes them
// by offset to its indirect launches.
struct PlocRefitIndirect {
    IndirectThreads subtrees, qtbs, top;
};
static_assert(sizeof(PlocRefitIndirect) == 72);

struct PlocRefitSizes {
    uint16_t threadgroupSize;
    // This and the next field stay 0 if no QTBs are refitted.
    uint16_t threadsPerQtbNode = 0;
    uint16_t qtbThreadgroupSize = 0;
};

// A small structure uses OnlyTree in a single launch. A medium one needs two launches of the same
// kernel, Subtrees and then TopTree.
enum class RefitPhase : uint32_t { OnlyTree, Subtrees, TopTree };

void describeRefitInstances(RefitParams& params, const BVHDescriptor& bvh, const InstanceTables& tables) {
    using InstanceType = NYQAccelerationStructureInstanceDescriptorType;
    // The type's numeric value is the index, so the table must follow the order of the API's enum.
    // Motion with component transforms adds one to the code: 12 becomes 13.
    constexpr uint16_t kLeafFormatCodes[] = {9, 10, 12, 11, 14};
    // Types numbered above IndirectMotion are treated like it, which bounds the index into the
    // table.
    const InstanceType type = std::min(bvh.instanceDescriptorType, InstanceType::IndirectMotion);
    const bool moves = type == InstanceType::Motion || type == InstanceType::IndirectMotion;
    params.leafFormatCode = kLeafFormatCodes[toUnderlying(type)] + (bvh.hasMotion && bvh.hasComponentTransforms());
    params.leafSize = params.secondaryLeafSize =
        leafStrideOf(moves ? LeafTypeCode::MotionInstance : LeafTypeCode::Instance, false);
    params.instanceDescriptors = bvh.instanceDescriptorBufferAddress;
    params.instanceDescriptorStride = narrow<uint32_t>(bvh.instanceDescriptorStride);
    params.instanceResourceIndices = tables.resourceIndices.address;
    params.instanceAddresses = tables.addresses.address;
    params.hasRowMajorInstances = bvh.hasRowMajorInstances();
    params.extendedLimitsMask = bvh.extendedLimitsMask();
}

void describeRefitPrimitives(RefitParams& params, const BVHDescriptor& bvh) {
    // Per-primitive data in the leaves changes their stride, so every triangle size below must
    // come from this helper.
    const auto strideOf = [&](LeafTypeCode code) { return leafStrideOf(code, bvh.primitiveDataBytes != 0); };
    params.hasGeometry = params.hasPrimitiveLeaves = bvh.geometryCount != 0;
    if (!bvh.hasTriangleLeaves()) {
        const LeafFormat leaves = leafFormatOf(bvh);
        params.leafFormatCode = static_cast<uint16_t>(leaves.code);
        params.leafSize = params.secondaryLeafSize = leaves.stride;
    } else if (params.motion.keyframeCount >= 2) {
        // Unpaired triangles get this code, too: the structure's header tells kernels whether triangles are paired.
        params.leafFormatCode = toUnderlying(LeafTypeCode::MotionTrianglePair);
        params.leafSize = strideOf(LeafTypeCode::MotionTriangle);
        params.secondaryLeafSize = strideOf(LeafTypeCode::MotionTrianglePair);
        params.qtbRefitMode = QtbRefitMode::MotionTriangles;
    } else {
        // Both sizes are passed on, whether or not the build pairs triangles, and the mode below
        // tells the cases apart. SeveralBlocksOfPairs is special to top-down builds, and
        // encodeLevelRefit() gives it four threads per node.
        params.leafSize = strideOf(LeafTypeCode::Triangle);
        params.secondaryLeafSize = strideOf(LeafTypeCode::TrianglePair);
        params.qtbRefitMode = !bvh.pairsTriangles()                        ? QtbRefitMode::Triangles
                              : bvh.builderKind == BVHBuilderKind::TopDown ? QtbRefitMode::SeveralBlocksOfPairs
                                                                           : QtbRefitMode::Pairs;
    }
}

// Fills in what instance and primitive structures share. It must run before
// describeRefitPrimitives(), which reads `motion`, and before refitsQtbs(), which reads
// `hasQtbLeaves`. The depth must be at least 1, since the last level is one less, and must fit in
// 8 bits.
void setupRefit(RefitParams& params, BuilderDispatcher& gpu, const Refit& refit) {
    const BVHDescriptor& bvh = refit.descriptor;
    params.target = {refit.target->gpuAddress(), refit.target->buffer().length()};
    params.geometries = refit.resourceBuffer.address;
    params.qtbTables = gpu.qtbTablesBuffer().gpuAddress();
    params.motion = MotionRecord::of(bvh);
    params.hasQtbLeaves = bvh.isQTBEnabled();
    params.qtbHoldsKeyframes = bvh.qtbHoldsKeyframes();
    params.refitVertexData = refit.refitVertexData;
    params.refitPerPrimitiveData = refit.refitPerPrimitiveData;
    params.isFastBuild = bvh.isFastBuild();
    params.nonIndexedFallback = bvh.getForceNonIndexedFallback();
    params.updateOpacityAndShaderTableOffsets = refitsUpdateOpacity();
    params.maxDepth = narrow<uint8_t>(bvh.maxDepth);
    params.lastLevel = narrow<uint8_t>(bvh.maxDepth - 1);
    params.alwaysOne = 1;
    gpu.useQtbTables();
}

// Reads `params`, so the refit must have something to do. New per-primitive data alone doesn't
// count, as it moves no vertices.
bool refitsQtbs(const Refit& refit) {
    return refit.params->hasQtbLeaves && refit.refitVertexData;
}

KernelChoice refitKernel(const Refit& refit, BuilderKernel kernel) {
    return {kernel, refit.descriptor.isInstanceStructure()};
}

/// Refits a top-down structure with one launch for each level, from the leaves up.
void encodeLevelRefit(BuilderDispatcher& gpu, const Refit& refit, uint32_t refitLevelSplit) {
    const uint32_t lastLevel = refit.descriptor.maxDepth - 1;
    // Level 0 has no planned launch, so level n uses launch n - 1, and the QTBs come after the
    // levels. With a depth of 5 and QTBs, launches 0 to 3 are for levels 1 to 4 and launch 4 is
    // for the QTBs, five in all.
    const uint32_t launches = lastLevel + refitsQtbs(refit);
    gpu.setThreadgroupMemory(0, kLevelRefitThreadgroupMemory);

    const auto shapes = gpu.newArray<IndirectThreads>(launches, KernelAccess::ReadWrite);
    const auto arguments = gpu.newArray<RefitLevelArgs>(launches);
    const auto shapeOf = [&](uint32_t launch) { return BuilderView(shapes).from(launch * sizeof(IndirectThreads)); };
    const auto plan = [&](uint32_t launch, uint64_t countOffset, uint32_t threadsPerNode) {
        shapes[launch] = {};
        // The level sizes are read from the source. A refit keeps the tree, so they hold for the
        // target as well.
        arguments[launch] = {.source = refit.source->gpuAddress(),
                             .shape = shapeOf(launch).address,
                             .countOffset = countOffset,
                             .threadsPerNode = threadsPerNode};
    };
    for (uint32_t level = 1; level <= lastLevel; ++level) {
        // Level 3 reads the word 12 bytes into `levelSizes`. The thread count must match the
        // kernel chosen in the loop below: the upper kernel gets a thread for each possible child,
        // the lower one a single thread per node.
        plan(level - 1, offsetof(BVHRefitHeader, levelSizes) + level * sizeof(uint32_t),
             level < refitLevelSplit ? BVHDescriptor::nodeWidth : 1);
    }
    if (refitsQtbs(refit)) {
        // The count is the last level's entry in `levelStarts`, not in `levelSizes`, so this
        // launch isn't sized by the nodes of one level.
        plan(lastLevel, offsetof(BVHRefitHeader, levelStarts) + lastLevel * sizeof(uint32_t),
             refit.params->qtbRefitMode == QtbRefitMode::SeveralBlocksOfPairs ? 4 : 1);
    }
    // A tree with only the root level and no QTBs to refit has nothing to plan.
    if (launches != 0) {
        gpu.bindValue(kRefitLevelCount, launches);
        gpu.bind(kRefitLevelArguments, arguments);
        gpu.runThreads(BuilderKernel::PlanLevelRefit, launches, launches);
        gpu.barrier();
    }

    const KernelChoice upper = refitKernel(refit, BuilderKernel::RefitUpperLevel);
    const KernelChoice lower = refitKernel(refit, BuilderKernel::RefitLowerLevel);
    // Goes from the deepest level towards the root, because a node's bounds depend on those of its
    // children. The barrier after each level makes the children's bounds visible to their parents.
    for (uint32_t level = lastLevel; level != 0; --level) {
        gpu.bindValue(kRefitLevel, level);
        gpu.runIndirect(level < refitLevelSplit ? upper : lower, shapeOf(level - 1));
        gpu.barrier();
    }
    // The root is a single node, so the CPU knows the launch size, and no plan is needed. It takes
    // the upper kernel whatever `refitLevelSplit` is.
    gpu.bindValue(kRefitLevel, uint32_t{0});
    gpu.runThreads(upper, BVHDescriptor::nodeWidth, BVHDescriptor::nodeWidth);
    if (refitsQtbs(refit)) {
        gpu.runIndirect(BuilderKernel::RefitQtbs, shapeOf(lastLevel));
    }
}

PlocRefitSizes plocRefitSizesOf(const Refit& refit) {
    const BVHDescriptor& bvh = refit.descriptor;
    const auto threadgroupOf = [](uint64_t threads) {
        // Limits the number before narrowing it, so a large node count can't overflow 16 bits.
        return alignUp(narrow<uint16_t>(std::min<uint64_t>(threads, kMaxThreadsPerThreadgroup)), kSimdWidth);
    };
    // A group size of 512 gives 32 threads, which the minimum raises to 64. A size of 2048 gives
    // 128, before the limit and the rounding to whole SIMD groups.
    const uint16_t threadgroupSize = threadgroupOf(std::max(bvh.plocGroupSize / 16, 64u));
    if (!refitsQtbs(refit)) {
        return {threadgroupSize};
    }
    return {threadgroupSize, 1,
            threadgroupOf(bvh.builderKind == BVHBuilderKind::Medium ? 640 : bvh.maxInnerNodeCount())};
}

/// Refits a small or medium structure with one threadgroup for each subtree.
void encodePLOCRefit(BuilderDispatcher& gpu, const Refit& refit) {
    const bool medium = refit.descriptor.builderKind == BVHBuilderKind::Medium;
    const BuilderView shapes = gpu.newRecord<PlocRefitIndirect>(KernelAccess::ReadWrite);
    gpu.bind(kRefitSubtreeShapes, shapes);
    gpu.bindValue(kRefitSubtreeSizes, plocRefitSizesOf(refit));
    // The plan must be finished before the indirect launches below read their sizes from `shapes`.
    gpu.runThreadgroups(BuilderKernel::PlanSubtreeRefit, refitsQtbs(refit) ? 2 : 1, 1);
    gpu.barrier();

    gpu.bindValue(kRefitPhase, medium ? RefitPhase::Subtrees : RefitPhase::OnlyTree);
    gpu.runIndirect(BuilderKernel::RefitSubtrees, shapes.from(offsetof(PlocRefitIndirect, subtrees)));
    if (refitsQtbs(refit)) {
        gpu.runIndirect(BuilderKernel::RefitSubtreeQtbs, shapes.from(offsetof(PlocRefitIndirect, qtbs)));
    }
    // The top tree lies above the subtrees and takes its bounds from them, so it waits for their
    // launches. The phase is bound anew because the same kernel does both.
    if (medium) {
        gpu.barrier();
        gpu.bindValue(kRefitPhase, RefitPhase::TopTree);
        gpu.runIndirect(BuilderKernel::RefitSubtrees, shapes.from(offsetof(PlocRefitIndirect, top)));
    }
}

}  // namespace

// `resourceBuffer` is made from `descriptor`, so `descriptor` must stay declared before it in the
// class: members are initialized in the order of declaration.
Refit::Refit(BuilderDispatcher& gpu, NYQAccelerationStructure& source, NYQAccelerationStructure& target,
             const NYQAccelerationStructureDescriptor& apiDescriptor, NYQAccelerationStructureRefitOptions options)
    : descriptor(apiDescriptor, true),
      source(&source),
      target(&target),
      resourceBuffer(newResourceBuffer(gpu, descriptor, apiDescriptor)),
      refitVertexData(options & NYQAccelerationStructureRefitOptionVertexData),
      refitPerPrimitiveData(options & NYQAccelerationStructureRefitOptionPerPrimitiveData) {
    // Leaves `params` null. Instance structures go on even without options, since both options
    // concern primitives.
    if (!refitVertexData && !refitPerPrimitiveData && !descriptor.isInstanceStructure()) {
        return;
    }
    params = gpu.newRecord<RefitParams>();
    // Comes first because describeRefitPrimitives() depends on the keyframe count that this
    // writes.
    setupRefit(*params, gpu, *this);
    if (descriptor.isInstanceStructure()) {
        describeRefitInstances(*params, descriptor, newInstanceTables(gpu, descriptor, apiDescriptor));
    } else {
        describeRefitPrimitives(*params, descriptor);
    }
    if (TravikTraceEnabled()) {
        TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, kTraceRefit, descriptor.primitiveCount);
    }
}

void encodeRefit(BuilderDispatcher& gpu, const Refit& refit, uint32_t refitLevelSplit) {
    const BVHDescriptor& bvh = refit.descriptor;
    const GpuAddress target = refit.target->gpuAddress();
    // Two places in the same buffer count as separate, so the offsets are compared as well as the
    // buffers.
    const bool separateDestination = &refit.target->buffer() != &refit.source->buffer() ||
                                     refit.target->bufferOffset() != refit.source->bufferOffset();
    if (separateDestination) {
        // The refit changes bounds but not the tree, so the target needs a full copy of the source
        // first. The barrier keeps later kernels from reading the target before it is complete.
        encodeCopies(gpu, std::array{StructureCopy{refit.source, refit.target}});
        gpu.barrier();
    }
    // For primitives without any option, the refit ends as a plain copy, or as nothing if the
    // target is the source. This also keeps the code below from using null parameters.
    if (!refit.refitVertexData && !refit.refitPerPrimitiveData && bvh.instanceCount == 0) {
        return;
    }
    // The transforms in the target must be current before the kernels compute bounds from them,
    // hence the barrier. The same holds for the control points of curves below.
    if (bvh.instanceCount != 0 && bvh.hasMotion) {
        encodeCopyMotionTransforms(gpu, bvh, target);
        gpu.barrier();
    }
    if (bvh.hasCurveLeaves() && refit.refitVertexData) {
        encodeCopyControlPoints(gpu, bvh, refit.resourceBuffer, target);
        gpu.barrier();
    }
    gpu.bind(kRefitParams, refit.params);
    if (bvh.builderKind == BVHBuilderKind::TopDown) {
        encodeLevelRefit(gpu, refit, refitLevelSplit);
    } else {
        encodePLOCRefit(gpu, refit);
    }
    encodeCopyPPD(gpu, bvh, refit.resourceBuffer, target);
}

}  // namespace ZQV
