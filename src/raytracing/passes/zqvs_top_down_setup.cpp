// Fills in the parameters for the kernels of top-down builds.
#include "raytracing/layout/zqvs_bvh_format.h"
#include "raytracing/passes/zqvs_top_down_build.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

constexpr uint32_t kWideBuildMaxDepth = 16;
// Used twice in the wide build: unchanged as scoreNodeThreshold, and doubled to choose
// scoresByLevel, which is therefore set from a capacity of 2048 nodes upward.
constexpr uint16_t multiThreadgroupSAHScoreNodeThreshold = 1024;
// Compared with the greatest number of inner nodes, not with the nodes a build ends up with: a
// capacity of 4096 sets groupsInRounds, 4095 does not.
constexpr uint32_t multiThreadgroupWideBuildNodeThreshold = 4096;

// Gives zero when there are no instances, so that nobody receives the address of a scratch area
// without contents. The resource buffer, the instance record and the encode parameters all take
// the address from here and so agree on it.
GpuAddress instanceBoundsOf(const BuildInputs& inputs, const TopDownScratchInfo& entries) {
    return inputs.bvh.instanceCount != 0 ? inputs.scratch.address(entries.instanceScratch) : 0;
}

// Lives only for the run() call in the constructor of TopDownBuild. It holds nothing but
// references and leaves its results in build_, so it must not outlive the arguments of that
// constructor.
class TopDownSetup {
public:
    TopDownSetup(BuilderDispatcher& gpu, const BuildInputs& inputs, const TopDownScratchInfo& entries,
                 TopDownBuild& build)
        : gpu_(gpu), inputs_(inputs), bvh_(inputs.bvh), scratch_(inputs.scratch), entries_(entries), build_(build) {}

    // The bindings must be filled first, because describeStructure copies array addresses out of
    // them for either kind of parameters. Exactly one of wideParams and headerTemplate is created,
    // so code that uses the build must choose by sahAwareWideBuild as well.
    void run() {
        build_.bindings = gpu_.newRecord<GBVHBindings>(KernelAccess::ReadWrite);
        setupTopDownBindings(*build_.bindings);
        if (bvh_.isInstanceStructure()) {
            build_.instanceParams = gpu_.put(instanceRecord());
        }
        if (bvh_.sahAwareWideBuild) {
            build_.wideParams = gpu_.newRecord<WideBuildParams>(KernelAccess::ReadWrite);
            setupBuildSAHAwareBVH8Params(*build_.wideParams);
            gpu_.useQtbTables();
        } else {
            build_.headerTemplate = gpu_.newRecord<EncodeParams>();
            setupEncodeParams(*build_.headerTemplate);
            build_.prefixSumScratch = {scratch_.address(entries_.innerPrefixBlocksA),
                                       scratch_.address(entries_.innerPrefixBlocksB)};
        }
    }

private:
    // Lets kernels read the count through an address in every case. A count buffer in the
    // descriptor wins; otherwise the CPU's number is put into GPU memory. Each such call puts
    // another copy, so a wide build over instances makes two, one for instanceRecord and one for
    // describeWideInstances.
    GpuAddress instanceCountAddress() {
        return bvh_.instanceCountBufferAddress != 0 ? bvh_.instanceCountBufferAddress
                                                    : gpu_.put(bvh_.instanceCount).address;
    }

    // count may point at a buffer whose value the CPU does not know here, while maxCount is the
    // descriptor's own number. The strides are narrowed to 32 bits and must fit.
    TopDownInstanceRecord instanceRecord() {
        return {.descriptors = bvh_.instanceDescriptorBufferAddress,
                .addresses = inputs_.instances.addresses.address,
                .resourceIndices = inputs_.instances.resourceIndices.address,
                .motionTransforms = bvh_.motionTransformBufferAddress,
                .bounds = instanceBoundsOf(inputs_, entries_),
                .count = instanceCountAddress(),
                .maxCount = bvh_.instanceCount,
                .descriptorStride = narrow<uint32_t>(bvh_.instanceDescriptorStride),
                .motionTransformStride = narrow<uint32_t>(bvh_.motionTransformStride),
                .isRowMajor = bvh_.hasRowMajorInstances()};
    }

    // Reads build_.resourceBuffer and, through bindBatches, build_.counts, so both must be
    // initialized before this runs.
    void setupTopDownBindings(GBVHBindings& bindings) const {
        const bool countOnGpu = bvh_.leafKind == BVHLeafKind::IndirectInstance;
        // The condition tests the address just chosen. If it is zero, for example because no
        // pairing counters exist, primitiveCounts is not assigned and keeps what newRecord gave
        // it. describeWidePrimitives later copies the field in that same state.
        if (const GpuAddress source = countOnGpu ? bvh_.instanceCountBufferAddress : inputs_.pairingCounters) {
            bindings.primitiveCounts = {source, bvh_.geometryCount};
        }
        bindings.geometries = {build_.resourceBuffer.address, bvh_.geometryCount};
        bindings.referenceRecords = scratch_.array(entries_.referenceRecords);
        bindings.referenceWordsA = scratch_.array(entries_.referenceWordsA);
        bindings.referenceWordsB = scratch_.array(entries_.referenceWordsB);
        bindings.referenceBlockWords = scratch_.array(entries_.referenceBlockWords);
        bindings.referenceKeys = scratch_.array(entries_.referenceKeys);
        bindings.leafListA = scratch_.array(entries_.leafListA);
        bindings.leafListB = scratch_.array(entries_.leafListB);
        bindings.leafNodeRecords = scratch_.array(entries_.leafNodeRecords);
        bindings.leafReferences = scratch_.array(entries_.leafReferences);
        bindings.motionLeafRecords = scratch_.array(entries_.motionLeafRecords);
        bindings.nodeRecords = scratch_.array(entries_.nodeRecords);
        bindings.nodeWords = scratch_.array(entries_.nodeWords);
        bindings.childIndices = scratch_.array(entries_.childIndices);
        bindBatches(bindings);
        bindFixedBlocks(bindings);
    }

    void bindBatches(GBVHBindings& bindings) const {
        // Without batching the count is zero, so the six arrays below are bound with no elements.
        // With 10 batches, the lists and records get 10 elements each, and batchPairRecords and
        // splitBatchWords get 20.
        const uint64_t batches = bvh_.isBatched() ? build_.counts.batches : 0;
        bindings.batchListA = scratch_.counted(entries_.batchListA, batches);
        bindings.batchListB = scratch_.counted(entries_.batchListB, batches);
        bindings.batchRecords = scratch_.counted(entries_.batchRecords, batches);
        bindings.motionBatchRecords = scratch_.counted(entries_.motionBatchRecords, batches);
        bindings.batchPairRecords = scratch_.counted(entries_.batchPairRecords, 2 * batches);
        bindings.splitBatchWords = scratch_.counted(entries_.splitBatchWords, 2 * batches);
    }

    void bindFixedBlocks(GBVHBindings& bindings) const {
        bindings.fixedBlockA = scratch_.address(entries_.fixedBlockA);
        bindings.fixedBlockB = scratch_.address(entries_.fixedBlockB);
        bindings.finishArguments = scratch_.array(entries_.finishArguments);
        bindings.fixedBlockD = scratch_.address(entries_.fixedBlockD);
        bindings.levelArguments = scratch_.array(entries_.levelArguments);
        bindings.fixedBlockF = scratch_.array(entries_.fixedBlockF);
        bindings.fixedBlockG = scratch_.array(entries_.fixedBlockG);
        bindings.fixedBlockH = scratch_.array(entries_.fixedBlockH);
        bindings.motionBlockA = scratch_.address(entries_.motionBlockA);
        bindings.motionBlockB = scratch_.address(entries_.motionBlockB);
        bindings.motionWordA = scratch_.address(entries_.motionWordA);
        bindings.motionWordB = scratch_.address(entries_.motionWordB);
        bindings.motionWordC = scratch_.address(entries_.motionWordC);
    }

    /// Sets the fields that EncodeParams and WideBuildParams have in common.
    template <class Params>
    void describeStructure(Params& params) const {
        const LeafFormat leaves = leafFormatOf(bvh_);
        params.structure = {inputs_.structure.gpuAddress(), inputs_.structure.size()};
        params.uniqueIdentifier = inputs_.structure.accelerationStructureUniqueIdentifier();
        // The motion bit is added here for both kinds of build. The OR changes nothing if
        // versionWordOf has set the bit already.
        params.versionWord = versionWordOf(bvh_) | (bvh_.hasMotion ? BVHHeader::kMotion : 0);
        params.structureOffsetWidth = entries_.structureOffsetWidth;
        params.sizeClass = bvh_.sizeClass();
        params.geometries = build_.resourceBuffer.address;
        params.nodeRecords = build_.bindings->nodeRecords;
        params.leafReferences = build_.bindings->leafReferences;
        params.fixedBlockF = build_.bindings->fixedBlockF.address;
        params.isPrimitiveStructure = bvh_.isPrimitiveStructure;
        params.leafTypeCode = leaves.code;
        params.leafSize = leaves.stride;
        params.primitiveDataBytes = bvh_.primitiveDataBytes;
        params.primLeafEncodingMode = bvh_.getPrimLeafEncodingMode();
        params.hasQtbLeaves = bvh_.isQTBEnabled();
        params.qtbHoldsKeyframes = bvh_.qtbHoldsKeyframes();
        // The first test keeps the flag off for structures over primitives, whatever
        // hasExtendedLeaves() says about them.
        params.hasExtendedLeaves = bvh_.isInstanceStructure() && bvh_.hasExtendedLeaves();
        params.hasRowMajorInstances = bvh_.hasRowMajorInstances();
        params.isRefittable = bvh_.isRefittable();
        params.isFastBuild = bvh_.isFastBuild();
    }

    // params must be the record that build_.headerTemplate refers to, because the count addresses
    // below are computed from that member and not from params.
    void setupEncodeParams(EncodeParams& params) const {
        describeStructure(params);
        bindEncodeArrays(params);
        params.structureRoom = inputs_.structureWithRoom().count;
        params.motion = MotionRecord::of(bvh_);
        params.oneAfterMotion = params.oneAfterLeafFormat = 1;
        params.qtbEncodingOverride = kNoQtbEncodingOverride;
        params.nonIndexedFallback = bvh_.getForceNonIndexedFallback();
        params.nodeOffsetWidth = entries_.nodeOffsetWidth;
        params.innerNodeCount = entries_.innerNodeCount;
        params.nodeIndexWidth = build_.counts.nodeIndexWidth();
        params.referenceIndexWidth = sizeof(uint32_t);
        // By default both addresses point back into this same record, at its transformCount and
        // instanceCount fields. Kernels can then follow an address whether the count comes from
        // the CPU or from a GPU buffer. A copy of the record keeps pointing at the fields of this
        // one, not at its own.
        params.transformCountAddress = build_.headerTemplate.address + offsetof(EncodeParams, transformCount);
        params.instanceCountAddress = build_.headerTemplate.address + offsetof(EncodeParams, instanceCount);
        // Has to come after the two default addresses, since describeMotionInstances replaces them
        // when the counts come from GPU buffers. An earlier call would have its addresses
        // overwritten.
        bvh_.isInstanceStructure() ? describeMotionInstances(params) : describeNarrowPrimitives(params);
    }

    void bindEncodeArrays(EncodeParams& params) const {
        params.nodeOffsets = scratch_.array(entries_.nodeOffsets);
        params.encodeCounters = scratch_.address(entries_.encodeCounterBlock);
        params.refitBlock = scratch_.address(entries_.refitBlock);
        params.refitNodeOffsets = scratch_.array(entries_.refitNodeOffsets);
        params.innerNodeWords = scratch_.array(entries_.innerNodeWords);
        params.innerPrefixA = scratch_.array(entries_.innerPrefixA);
        params.innerPrefixB = scratch_.array(entries_.innerPrefixB);
        params.childIndices = scratch_.array(entries_.childIndices);
        params.encodeNodeWordsA = scratch_.array(entries_.encodeNodeWordsA);
        params.encodeNodeWordsB = scratch_.array(entries_.encodeNodeWordsB);
        params.scratchInitBlock = scratch_.address(entries_.scratchInitBlock);
        // This area and the next are the ones that setupTopDownBindings binds with array(). Here
        // they are passed through bytes() instead, so a change to either scratch entry affects
        // both views.
        params.motionLeafRecords = scratch_.bytes(entries_.motionLeafRecords);
        params.referenceWordsB = scratch_.bytes(entries_.referenceWordsB);
        // These addresses were computed from entries_.pairing when build_.pairing was constructed.
        // describeWidePrimitives binds the same two areas as arrays, straight from the entries.
        params.pairingArea3 = build_.pairing.area3;
        params.pairingArea4 = build_.pairing.area4;
    }

    void describeNarrowPrimitives(EncodeParams& params) const {
        params.geometryCount = bvh_.geometryCount;
        params.primitiveCount = bvh_.primitiveCount;
        params.controlPointBytes = bvh_.controlPointBytes();
        // Deduplication counts only together with Qtb leaves here, so describeStructure must
        // already have set hasQtbLeaves. The wide build passes the setting on without this
        // condition.
        params.vertDeduplicationOnPosition = params.hasQtbLeaves && bvh_.isVertDeduplicationOnPositionEnabled();
        // At most one of this flag and the next is set. A structure that cannot be refitted gets
        // fixed leaves without motion and motion nodes with it; a refittable one gets neither.
        params.hasFixedLeaves = !bvh_.hasMotion && !bvh_.isRefittable();
        params.hasMotionNodes = bvh_.hasMotion && !bvh_.isRefittable();
        params.coarseCurveTestMode = usesCoarseCurveLeaves(bvh_) ? 2 : 0;
    }

    // Serves every instance structure of a narrow build, moving or not, because setupEncodeParams
    // chooses it by isInstanceStructure() alone.
    void describeMotionInstances(EncodeParams& params) const {
        // Indexed by the sum from motionInstanceFormOf, so the order of the entries matters. An
        // indirect type with component transforms gives 1 + 2 = 3 and selects 7; a direct type
        // without them gives 0 and selects 3.
        constexpr uint8_t kInstanceEncodings[] = {3, 6, 4, 7};
        params.instanceEncoding = kInstanceEncodings[motionInstanceFormOf(bvh_)];
        params.instanceResourceIndices = inputs_.instances.resourceIndices.address;
        params.instanceAddresses = inputs_.instances.addresses.address;
        params.instanceDescriptors = bvh_.instanceDescriptorBufferAddress;
        params.instanceDescriptorStride = narrow<uint32_t>(bvh_.instanceDescriptorStride);
        params.instanceBounds = instanceBoundsOf(inputs_, entries_);
        params.maxInstanceCount = bvh_.instanceCount;
        params.extendedLimitsMask = bvh_.extendedLimitsMask();
        params.motionTransforms = bvh_.motionTransformBufferAddress;
        params.motionTransformType = bvh_.motionTransformType;
        params.motionTransformStride = narrow<uint32_t>(bvh_.motionTransformStride);
        params.hasRowMajorTransforms = bvh_.hasRowMajorInstances();
        // Indirect instances redirect the two addresses to the descriptor's count buffers and
        // leave the count fields alone. Other instances keep the addresses that point into this
        // record and fill the fields there. Setting only half of either pair would make kernels
        // read a count that nobody wrote.
        if (bvh_.leafKind == BVHLeafKind::IndirectInstance) {
            params.transformCountAddress = bvh_.motionTransformCountBufferAddress;
            params.instanceCountAddress = bvh_.instanceCountBufferAddress;
        } else {
            params.transformCount = bvh_.motionTransformCount;
            params.instanceCount = bvh_.instanceCount;
        }
    }

    // The order matters: describeStructure sets hasQtbLeaves and the lines below set
    // maxInnerNodeCount, and describeWidePrimitives reads both at the end.
    void setupBuildSAHAwareBVH8Params(WideBuildParams& params) {
        const TopDownCounts& counts = build_.counts;
        describeStructure(params);
        bindWideArrays(params);
        params.motionKeyframeCount = bvh_.motionKeyframeCount;
        params.primitiveCount = bvh_.primitiveCount;
        params.geometryCount = bvh_.geometryCount;
        params.nodeCapacity = narrow<uint32_t>(counts.nodes);
        params.maxInnerNodeCount = narrow<uint32_t>(counts.innerNodes);
        params.groupsInRounds = counts.innerNodes >= multiThreadgroupWideBuildNodeThreshold;
        // Depends on the capacity for all nodes, whereas groupsInRounds above depends on inner
        // nodes only, so one can be set without the other.
        params.scoresByLevel = counts.nodes >= 2 * multiThreadgroupSAHScoreNodeThreshold;
        params.scoreNodeThreshold = multiThreadgroupSAHScoreNodeThreshold;
        params.traversalCost = bvh_.getSAHLeafCost().traversalCost;
        params.maxDepth = kWideBuildMaxDepth;
        params.maxPrimitivesPerLeaf = bvh_.maxPrimitivesPerLeaf;
        // An inner node may hold as many primitives as its children could as full leaves, unless
        // the descriptor sets a lower limit. With 8 children and 4 primitives per leaf that is 32,
        // and a limit of 20 lowers it to 20. The product is converted to 16 bits before the
        // comparison, so it has to stay below 65536.
        params.maxPrimitivesPerInnerNode =
            std::min<uint16_t>(bvh_.nodeWidth * bvh_.maxPrimitivesPerLeaf, bvh_.maxPrimitivesPerInnerNode);
        params.hasSpatialSplits = bvh_.useSpatialSplits();
        params.needsCompactionMetadata = bvh_.requiresCompactionMetadata();
        params.matchLeafHeaders = bvh_.uniformGeometryAttributes;
        params.threadgroupMemoryLength = leafThreadgroupMemoryLength(bvh_);
        bvh_.isInstanceStructure() ? describeWideInstances(params) : describeWidePrimitives(params);
    }

    void bindWideArrays(WideBuildParams& params) const {
        // wideGroupWords gets one word for every 1024 possible child slots, rounded up. With a
        // width of 8, a leaf capacity of 300 and 1000 inner nodes, the smaller number counts: 8 *
        // 300 = 2400 slots need 3 words.
        const TopDownCounts& counts = build_.counts;
        const uint64_t groups =
            divideRoundingUp(bvh_.nodeWidth * std::min(counts.leafCapacity, counts.innerNodes), 1024);
        // Copied from the bindings so that both records describe the same memory. This is why the
        // bindings must be filled before the wide parameters.
        params.referenceWordsB = build_.bindings->referenceWordsB;
        params.fixedBlockG = build_.bindings->fixedBlockG;
        params.fixedBlockH = build_.bindings->fixedBlockH;
        params.wideNodeRecords = scratch_.counted(entries_.wideNodeRecords, 2 * counts.leaves);
        params.wideInnerRecordsA = scratch_.array(entries_.wideInnerRecordsA);
        params.wideInnerRecordsB = scratch_.array(entries_.wideInnerRecordsB);
        params.wideLeafReferences = scratch_.array(entries_.wideLeafReferences);
        params.wideNodeOffsets = scratch_.array(entries_.wideNodeOffsets);
        params.wideGroupWords = scratch_.counted(entries_.wideGroupWords, groups);
        params.wideReferenceRecords = scratch_.array(entries_.wideReferenceRecords);
        params.wideNodeKeys = scratch_.counted(entries_.wideNodeKeys, counts.nodes);
        params.wideFixedBlock = scratch_.array(entries_.wideFixedBlock);
        params.indirectArguments = scratch_.array(entries_.wideArgumentBlock);
        params.wideStatusWord = scratch_.array(entries_.wideStatusWord);
    }

    void describeWidePrimitives(WideBuildParams& params) const {
        params.primitiveCounts = build_.bindings->primitiveCounts;
        params.pairingArea3 = scratch_.array(entries_.pairing.pairingArea3);
        params.pairingArea4 = scratch_.array(entries_.pairing.pairingArea4);
        params.qtbEncodingOverride = kNoQtbEncodingOverride;
        params.nonIndexedFallback = bvh_.getForceNonIndexedFallback();
        params.vertDeduplicationOnPosition = bvh_.isVertDeduplicationOnPositionEnabled();
        // Without Qtb leaves the table address and the block count are not assigned. The block
        // count relies on maxInnerNodeCount, which the caller has set by now.
        if (params.hasQtbLeaves) {
            params.qtbTablesAddress = gpu_.qtbTablesBuffer().gpuAddress();
            params.qtbBlockCount =
                qtbBlockCount(bvh_.leafCount(), params.maxInnerNodeCount, leafFormatOf(bvh_).qtbGroupSize);
        }
    }

    void describeWideInstances(WideBuildParams& params) {
        params.instances = InstanceInputsRecord::of(inputs_);
        params.instanceDescriptorLayout = InstanceInputsRecord::descriptorLayoutOf(bvh_);
        params.instanceCountAddress = instanceCountAddress();
        // Treats the instances as a single geometry: one count, read from the address just stored.
        // For the indirect type primitiveCounts is not assigned here.
        if (!bvh_.hasIndirectInstanceType()) {
            params.primitiveCounts = {params.instanceCountAddress, 1};
        }
        params.leafSortingMode = 1;
    }

    BuilderDispatcher& gpu_;
    const BuildInputs& inputs_;
    const BVHDescriptor& bvh_;
    const ScratchAddresses& scratch_;
    const TopDownScratchInfo& entries_;
    TopDownBuild& build_;
};

}  // namespace

// Each initializer uses only the constructor's parameters, not other members, so the declaration
// order of the members does not matter. The setup in the body does read counts, pairing and
// resourceBuffer through *this, so it has to wait until they exist. accelerationStructure is a
// plain pointer, and the structure must outlive this object.
TopDownBuild::TopDownBuild(BuilderDispatcher& gpu, const BuildInputs& inputs, const TopDownScratchInfo& entries)
    : descriptor(inputs.bvh),
      accelerationStructure(&inputs.structure),
      counts(inputs.bvh),
      pairing(inputs, entries.pairing),
      resourceBuffer(newResourceBuffer(gpu, inputs.bvh, inputs.source, instanceBoundsOf(inputs, entries))),
      uninitializedScratch(inputs.scratch.address(entries.scratchInitBlock)) {
    TopDownSetup(gpu, inputs, entries, *this).run();
}

// Adds two independent yes-or-no answers, 1 for an indirect type and 2 for component transforms,
// so that each combination has its own value from 0 to 3. describeMotionInstances uses the result
// as an array index, so a further form needs a further entry there.
uint32_t motionInstanceFormOf(const BVHDescriptor& bvh) {
    return (bvh.hasIndirectInstanceType() ? 1 : 0) + (bvh.hasComponentTransforms() ? 2 : 0);
}

}  // namespace ZQV
