// Fills in the parameters for the kernels of small and medium builds.
#include "raytracing/passes/zqvs_bottom_up_build.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

constexpr uint32_t kEarlyOutStage = 11;
constexpr uint32_t minPrimitiveThresholdForGeometryRadixSort = 64;
constexpr uint16_t plocDefaultSearchRadius = 8;
constexpr uint16_t plocFastBuildSearchRadius = 4;
constexpr uint16_t plocFastTraceSearchRadius = 16;

// Grows with the logarithm of the group count, at about one and a half iterations per doubling.
// For 16 groups, ceilLog2 gives 4, and 3 * 5 / 2 rounds up to 8; a single group gives 2. Zero
// groups are handled apart, so the logarithm never sees 0. The cap of 32 takes effect only above
// 2^20 groups and keeps the result within 8 bits.
uint8_t plocIterationCountOf(const BVHDescriptor& bvh) {
    const uint32_t load = bvh.mediumGroupCount();
    return narrow<uint8_t>(load == 0 ? 1 : std::min(divideRoundingUp(3 * (ceilLog2(load) + 1), 2), 32u));
}

// Four flags are set for every build: 8, 256, 2048 and 8192, together 10504. A refittable medium
// build without the other options adds 64 and 1024, which gives 11592. The lambda mixes a flag
// with a plain 0 and so yields an int, hence the narrowing of the result.
uint16_t bottomUpFlagsOf(const BVHDescriptor& bvh) {
    const auto when = [](bool condition, BottomUpFlags flag) { return condition ? flag : 0; };
    return narrow<uint16_t>(
        kBottomUpBinnedSah | kBottomUpMediumCompaction | kBottomUpMultipleLeavesPerBox | kBottomUpDynamicMaxDepth |
        when(bvh.isQTBEnabled(), kBottomUpQtbLeaves) | when(bvh.hasRowMajorInstances(), kBottomUpRowMajorInstances) |
        when(bvh.isRefittable(), kBottomUpRefittable) | when(bvh.isFastBuild(), kBottomUpFastBuild) |
        when(bvh.hasExtendedLeaves(), kBottomUpExtendedLeaves) |
        when(bvh.builderKind == BVHBuilderKind::Medium, kBottomUpLoadBvh2) |
        when(bvh.getForceNonIndexedFallback(), kBottomUpNonIndexedFallback));
}

void writeBottomUpPolicy(BVHSmallBuildParams& params, const BVHDescriptor& bvh) {
    params.builderKind = static_cast<uint8_t>(bvh.builderKind);
    params.bottomUpFlags = bottomUpFlagsOf(bvh);
    params.scratchLayoutTag = PLOCScratchInfo::layoutTag;
    params.earlyOutStage = kEarlyOutStage;
    params.multiThreadgroupCommitSplit = true;
    params.smallBuilderVariant = bvh.sizeClass();
    // Converts a shift to a size in bytes, so a shift of 2 gives 4.
    params.leafReferenceBytes = 1u << bvh.leafReferenceShift(bvh.primitiveCount);
    params.minPrimitivesPerInnerNode = bvh.minPrimitivesPerInnerNode;
    params.plocGroupCount = narrow<uint16_t>(bvh.plocGroupCount);
    params.plocGroupSize = narrow<uint16_t>(bvh.plocGroupSize);
    params.plocIterationCount = plocIterationCountOf(bvh);
    // Fast intersection is tested first, so it wins if a descriptor reports both preferences. The
    // search radius is then 16, against 4 for a fast build and 8 otherwise.
    params.plocSearchRadius = bvh.isFastIntersection() ? plocFastTraceSearchRadius
                              : bvh.isFastBuild()      ? plocFastBuildSearchRadius
                                                       : plocDefaultSearchRadius;
    const SAHLeafCost cost = bvh.getSAHLeafCost();
    params.primitiveCost = cost.primitiveCost;
    params.upperSubtreePrimitiveCost = cost.upperSubtreePrimitiveCost;
    params.binningPrimitiveCost = cost.binningPrimitiveCost;
    // Needs differing geometry attributes and at least 64 primitives: 64 qualify, 63 do not.
    params.geometryIndexInMortonCode = bvh.isPrimitiveStructure && !bvh.uniformGeometryAttributes &&
                                       bvh.primitiveCount >= minPrimitiveThresholdForGeometryRadixSort;
    // Reads the field written just above, so the two assignments must keep their order.
    params.radixSort64Bits = bvh.isFastIntersection() || params.geometryIndexInMortonCode;
}

// Reads `primitiveCount` and `maxInnerNodeCount` from the parameters for the QTB block count, so
// both must be set before the call.
void writeBottomUpLeaves(BVHSmallBuildParams& params, BuilderDispatcher& gpu, const BVHDescriptor& bvh) {
    const LeafFormat leaves = leafFormatOf(bvh);
    params.leafTypeCode = leaves.code;
    params.leafSize = narrow<uint16_t>(leaves.stride);
    params.primitiveDataBytes = bvh.primitiveDataBytes;
    params.primLeafEncodingMode = bvh.getPrimLeafEncodingMode();
    params.needsCompactionMetadata = bvh.requiresCompactionMetadata();
    params.vertDeduplicationOnPosition = bvh.isVertDeduplicationOnPositionEnabled();
    params.matchLeafHeaders = bvh.uniformGeometryAttributes;
    // encodeFinalPasses later reserves this much threadgroup memory before it launches the leaf
    // pass.
    params.threadgroupMemoryLength = leafThreadgroupMemoryLength(bvh);
    if (bvh.isQTBEnabled()) {
        params.qtbBlockCount = qtbBlockCount(params.primitiveCount, params.maxInnerNodeCount, leaves.qtbGroupSize);
        params.qtbEncodingOverride = kNoQtbEncodingOverride;
        params.qtbTablesAddress = gpu.qtbTablesBuffer().gpuAddress();
        // The record carries only the address of the tables, so the dispatcher is told separately
        // that they are used.
        gpu.useQtbTables();
    }
}

// Fills in what small and medium builds have in common. The counts come before the policy and leaf
// helpers, because the leaf helper reads them back.
void setBottomUpBVHBuildParams(BVHSmallBuildParams& params, BuilderDispatcher& gpu, const BuildInputs& inputs,
                               const PLOCScratchInfo& entries) {
    const BVHDescriptor& bvh = inputs.bvh;
    params.uniqueIdentifier = inputs.structure.accelerationStructureUniqueIdentifier();
    params.versionWord = versionWordOf(bvh);
    params.structure = inputs.structureWithRoom();
    params.primitiveCount = bvh.primitiveCount;
    params.maxInnerNodeCount = narrow<uint32_t>(bvh.maxInnerNodeCount());
    params.indirectArguments = inputs.scratch.array(entries.builderState);
    writeBottomUpPolicy(params, bvh);
    writeBottomUpLeaves(params, gpu, bvh);
    if (bvh.isInstanceStructure()) {
        params.leafSortingMode = 1;
        params.instances = InstanceInputsRecord::of(inputs);
        params.instanceDescriptorLayout = InstanceInputsRecord::descriptorLayoutOf(bvh);
        // Instance structures stop here, so the geometry count and the pairing buffers below are
        // set for primitive structures only.
        return;
    }
    params.isPrimitiveStructure = true;
    params.geometryCount = bvh.geometryCount;
    if (bvh.pairsTriangles()) {
        // The second value is a size in bytes, so 3 geometries give 12.
        params.pairingCounters = {inputs.pairingCounters, bvh.geometryCount * sizeof(uint32_t)};
        params.pairingArea3 = inputs.scratch.bytes(entries.pairing.pairingArea3);
        params.pairingArea4 = inputs.scratch.bytes(entries.pairing.pairingArea4);
    }
}

// Copies counts and the structure's range out of `params`, so it must run after
// setBottomUpBVHBuildParams. The tree record is a separate allocation, and `params` refers to it
// as an array of one.
void setupBuildSmallBVH(BVHSmallBuildParams& params, BuilderDispatcher& gpu, const ScratchAddresses& scratch,
                        const PLOCScratchInfo& entries) {
    const auto tree = gpu.newRecord<SmallBuilderRecord>(KernelAccess::ReadWrite);
    // The record holds this count in 16 bits, so a small build can have at most 65535 primitives.
    tree->primitiveCount = narrow<uint16_t>(params.primitiveCount);
    tree->maxDepth = 16;
    tree->maxInnerNodeCount = params.maxInnerNodeCount;
    tree->qtbBlockCount = params.qtbBlockCount;
    tree->structure = params.structure;
    tree->nodeRecords = scratch.array(entries.smallNodeRecords);
    tree->innerRecordsA = scratch.array(entries.smallInnerRecordsA);
    tree->innerRecordsB = scratch.array(entries.smallInnerRecordsB);
    tree->leafReferences = scratch.array(entries.leafReferences);
    params.subtrees = {tree.address, 1};
}

void setupBuildMediumBVH(BVHSmallBuildParams& params, const BVHDescriptor& bvh, const ScratchAddresses& scratch,
                         const PLOCScratchInfo& entries) {
    // The same group count sets the number of cluster iterations in plocIterationCountOf.
    const uint32_t groups = bvh.mediumGroupCount();
    params.groupCount = groups;
    params.clusterRecords = scratch.array(entries.clusterRecords);
    params.mediumFixedBlock = scratch.array(entries.mediumFixedBlock);
    params.mediumReferences = scratch.array(entries.mediumReferences);
    params.binnedReferences = scratch.array(entries.binnedReferences);
    params.binnedKeys = scratch.array(entries.binnedKeys);
    params.binnedNodes = scratch.array(entries.binnedNodes);
    // Comes from the same scratch entry as `binnedBlocks`, but with one element for each started
    // block of 1024 primitives: 5 for 5000. That matches the number of threadgroups launched for
    // MediumBin.
    params.binnedBlockWords = scratch.counted(entries.binnedBlocks, divideRoundingUp(bvh.primitiveCount, 1024));
    params.binnedBlocks = scratch.array(entries.binnedBlocks);
    params.binnedBins = scratch.array(entries.binnedBins);
    params.binnedGroupWords = scratch.array(entries.binnedGroupWords);
    params.leafReferences = scratch.array(entries.leafReferences);
    params.groupLeafReferences = scratch.array(entries.groupLeafReferences);
    // The subtree records live in the entry called `groupRecordsA`. Only the array's location is
    // set here, not the records' contents.
    params.subtrees = scratch.array(entries.groupRecordsA);
    // Uses the scratch entry of `binnedNodes` again, counted as one root per group, so a change to
    // that entry affects both arrays.
    params.subtreeRoots = scratch.counted(entries.binnedNodes, groups);
    params.groupRecordsB = scratch.array(entries.groupRecordsB);
    params.groupWordsA = scratch.array(entries.groupWordsA);
}

}  // namespace

// Members are initialized in the order of their declaration, so the resource buffer and the
// parameter record both exist when the body fills them in.
BottomUpBuild::BottomUpBuild(BuilderDispatcher& gpu, const BuildInputs& inputs, const PLOCScratchInfo& entries)
    : descriptor(inputs.bvh),
      accelerationStructure(&inputs.structure),
      resourceBuffer(newResourceBuffer(gpu, inputs.bvh, inputs.source)),
      params(gpu.newRecord<BVHSmallBuildParams>(KernelAccess::ReadWrite)),
      pairing(inputs, entries.pairing) {
    params->resourceBufferAddress = resourceBuffer.address;
    setBottomUpBVHBuildParams(*params, gpu, inputs, entries);
    // The common parameters must already be written here. Any kind other than Small is set up as a
    // medium build, so callers must pass only these two kinds.
    if (descriptor.builderKind == BVHBuilderKind::Small) {
        setupBuildSmallBVH(*params, gpu, inputs.scratch, entries);
    } else {
        setupBuildMediumBVH(*params, descriptor, inputs.scratch, entries);
    }
}

}  // namespace ZQV
