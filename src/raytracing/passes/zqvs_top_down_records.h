// The parameters that the kernels of top-down builds read.
#pragma once

#include "raytracing/passes/zqvs_build_inputs.h"

namespace ZQV {

// Defines the records through which the CPU hands addresses, limits and flags to the kernels. The
// first three serve the passes that make the tree; after them, EncodeParams and EncodeCounters
// serve the narrow encoding and WideBuildParams the wide one. Kernels find fields by byte
// position, so order, width and reserved bytes are part of the contract, and the assertions pin
// selected offsets and the total sizes. A change here needs the same change in the kernels.
struct TopDownInstanceRecord {
    GpuAddress descriptors;
    GpuAddress addresses;
    GpuAddress resourceIndices;
    GpuAddress motionTransforms;
    GpuAddress bounds;
    GpuAddress count;
    uint32_t maxCount;
    uint32_t descriptorStride;
    uint32_t motionTransformStride;
    uint8_t isRowMajor;
    uint8_t reserved[3]{};
};
// Six addresses take 48 bytes and three 32-bit words 12, which puts `isRowMajor` at 60. The
// reserved bytes fill the record to 64.
static_assert(offsetof(TopDownInstanceRecord, isRowMajor) == 60 && sizeof(TopDownInstanceRecord) == 64);

// The table of buffers that TreePasses binds once for its kernels. An address takes 8 bytes and an
// array 16: the first 16 reserved bytes, one address and twelve arrays end at 16 + 8 + 192 = 216,
// where `reserved216` starts.
struct GBVHBindings {
    std::byte reserved0[16];
    GpuAddress fixedBlockD;
    GpuArray32 primitiveCounts;  ///< Each geometry's primitive count, if only the GPU knows it.
    GpuArray32 geometries;
    GpuArray32 referenceRecords;
    GpuArray32 referenceWordsB;
    GpuArray32 referenceWordsA;
    GpuArray32 leafListA;
    GpuArray32 batchListA;
    GpuArray32 leafListB;
    GpuArray32 batchListB;
    GpuArray32 batchRecords;
    GpuArray32 motionBatchRecords;
    GpuArray32 batchPairRecords;
    std::byte reserved216[16];
    GpuArray32 splitBatchWords;
    GpuArray64 leafNodeRecords;
    GpuArray64 nodeRecords;
    GpuArray32 nodeWords;
    // The arguments with which the FinishTopDown kernel is launched.
    GpuArray32 finishArguments;
    GpuArray32 referenceBlockWords;
    GpuArray32 referenceKeys;
    GpuArray32 motionLeafRecords;
    // Holds the blocks that LevelBlock numbers. The passes of each step are launched from them.
    GpuArray16 levelArguments;
    GpuArray32 fixedBlockG;
    GpuArray32 fixedBlockH;
    GpuAddress fixedBlockA;
    GpuAddress fixedBlockB;
    GpuAddress motionBlockA;
    GpuAddress motionBlockB;
    GpuAddress motionWordA;
    GpuAddress motionWordB;
    GpuAddress motionWordC;
    GpuArray16 fixedBlockF;
    GpuArray64 leafReferences;
    GpuArray64 childIndices;
};
static_assert(offsetof(GBVHBindings, splitBatchWords) == 232 && offsetof(GBVHBindings, finishArguments) == 0x128);
static_assert(offsetof(GBVHBindings, levelArguments) == 0x168 && sizeof(GBVHBindings) == 512);

// Bound by value, and bound again when spatial splits end partway down the tree.
// TreePasses::settings() leaves out the fields that have defaults here, so the kernels get those
// defaults.
struct GBVHSettings {
    static constexpr BitField<0> kTwoPassSubtrees{};
    static constexpr BitField<1> kKeyframes{};
    static constexpr BitField<2> kBatched{};
    static constexpr BitField<3> kAlwaysSet{};
    static constexpr BitField<4> kMotion{};
    static constexpr BitField<5> kMotionPrimitives{};
    // Takes bits 8 and 9, so the mode must be below 4. The next flag starts at bit 10.
    static constexpr BitField<8, 2> kPairingMode{};
    static constexpr BitField<10> kSpatialSplits{};
    static constexpr BitField<12> kUnmixedTemporalSplits{};
    static constexpr BitField<13> kFixedPrimitives{};
    static constexpr BitField<14> kDeterministicWideMode{};

    uint32_t geometryCount;
    uint32_t primitiveCount;
    float minOverlap = 1.0e-5f;
    float traversalCost;
    float primitiveCost;
    float temporalSplitBias = 1.25f;
    uint32_t innerNodeCapacity;
    uint32_t leafNodeCapacity;
    uint32_t referenceCapacity;
    uint32_t temporalReferenceCapacity;
    uint16_t treeWidth;
    uint16_t log2TreeWidth;
    uint8_t levelCount;
    // Two separate bytes, because the field starts at the odd offset 45, where a 16-bit integer
    // would be moved to 46. Bit 12, for example, is bit 4 of the second byte.
    uint8_t flags[2];  ///< The BitFields of this struct, as a 16-bit number with the low byte first.
    uint8_t reserved47 = 0;
    uint32_t motionKeyframeCount;
    float motionStartTime;
    float motionEndTime;
    uint32_t nodeCapacity;
    uint16_t nodeIndexWidth;
    uint16_t reserved66 = 0;
    uint32_t sizeClass;
    // Limits for the nodes at which the split passes stop. These are leaves, or whole subtrees if
    // BuildSubtrees splits them further.
    uint16_t minSplitLeafSize;
    uint16_t maxSplitLeafSize;
    // 0 in a wide build, whose binary tree is regrouped later.
    uint16_t maxPrimitivesPerInnerNode;
    uint16_t temporalSplitShift;
    uint16_t minPrimitivesPerLeaf;
    uint16_t maxPrimitivesPerLeaf;
    uint16_t batchSize;
    // Also sets the size of the two single-pass threadgroup memories in bindSettings(), so both
    // follow a change of this default.
    uint16_t singlePassThreadgroupSize = 512;
};
static_assert(offsetof(GBVHSettings, flags) == 45 && offsetof(GBVHSettings, sizeClass) == 68);
static_assert(sizeof(GBVHSettings) == 88);

/// The parameters of the passes that encode the tree of a build with motion or curves.
struct EncodeParams {
    GpuArray64 structure;
    GpuArray64 nodeOffsets;
    // Points to an EncodeCounters. The CPU only adds field offsets to it and leaves reading the
    // values to the GPU.
    GpuAddress encodeCounters;
    // Starts with a BVHRefitHeader, which is copied into the structure of a refittable build. Its
    // `nodeOffsetWords` tells how many words of `refitNodeOffsets` follow.
    GpuAddress refitBlock;
    GpuArray64 innerNodeWords;
    GpuArray64 innerPrefixA;
    GpuArray64 innerPrefixB;
    GpuArray64 refitNodeOffsets;
    GpuArray64 nodeRecords;
    GpuArray64 childIndices;
    GpuAddress fixedBlockF;
    GpuArray32 encodeNodeWordsA;
    GpuArray32 encodeNodeWordsB;
    GpuAddress scratchInitBlock;
    GpuArray64 leafReferences;
    GpuArray64 motionLeafRecords;
    GpuArray64 referenceWordsB;
    GpuAddress geometries;
    GpuAddress pairingArea3;
    GpuAddress pairingArea4;
    GpuAddress instanceResourceIndices;
    GpuAddress instanceDescriptors;
    GpuAddress instanceAddresses;
    GpuAddress motionTransforms;
    GpuAddress instanceBounds;
    MotionRecord motion;
    uint32_t oneAfterMotion;  ///< Must be 1, like `oneAfterLeafFormat`. What kernels use them for is unknown.
    NYQTransformType motionTransformType;
    uint32_t leafSize;
    LeafTypeCode leafTypeCode;
    uint32_t isPrimitiveStructure;
    uint32_t oneAfterLeafFormat;
    uint64_t primitiveDataBytes;
    uint64_t controlPointBytes;
    GpuAddress transformCountAddress;
    GpuAddress instanceCountAddress;
    uint32_t geometryCount;
    uint32_t primitiveCount;
    uint8_t qtbEncodingOverride;
    // Decides on the CPU whether the tables for compressed leaves are bound.
    uint8_t hasQtbLeaves;
    uint8_t vertDeduplicationOnPosition;
    uint8_t nonIndexedFallback;
    uint8_t isRefittable;
    uint8_t reserved397[2];
    uint8_t hasFixedLeaves;
    uint8_t hasMotionNodes;
    uint8_t hasExtendedLeaves;
    uint8_t coarseCurveTestMode;
    PrimLeafEncodingMode primLeafEncodingMode;
    uint8_t instanceEncoding;
    uint8_t isFastBuild;
    uint8_t hasRowMajorInstances;
    uint8_t qtbHoldsKeyframes;
    std::byte reserved408[8];
    uint64_t uniqueIdentifier;
    uint64_t structureRoom;
    uint32_t versionWord;
    uint32_t nodeOffsetWidth;
    uint32_t innerNodeCount;
    uint32_t structureOffsetWidth;
    uint32_t nodeIndexWidth;
    uint32_t sizeClass;
    uint32_t referenceIndexWidth;
    uint32_t instanceDescriptorStride;
    uint32_t extendedLimitsMask;
    uint32_t maxInstanceCount;
    uint32_t motionTransformStride;
    uint8_t hasRowMajorTransforms;
    uint16_t innerThreadgroupMemoryLength;
    // Filled in by finishLeaves() while the passes are being recorded, unlike
    // `innerThreadgroupMemoryLength`, which must be set before encoding starts. Both are byte
    // counts below 65536.
    uint16_t leafThreadgroupMemoryLength;
    // The numbers of transforms and instances, unless only the GPU knows them.
    alignas(8) uint32_t transformCount;
    // The alignment puts the two counts at 488 and 496, each followed by 4 bytes of padding, which
    // gives the total of 504.
    alignas(8) uint32_t instanceCount;
};
static_assert(offsetof(EncodeParams, geometries) == 240 && offsetof(EncodeParams, motion) == 304);
static_assert(offsetof(EncodeParams, hasQtbLeaves) == 393 && offsetof(EncodeParams, instanceEncoding) == 0x194);
static_assert(offsetof(EncodeParams, leafThreadgroupMemoryLength) == 0x1E0 && sizeof(EncodeParams) == 504);

/// Counters that the encoding passes write. They decide how many threads later passes have.
struct EncodeCounters {
    uint32_t reserved0[3];
    // Sets the threads of the pass that finishes leaves, while `leaves` sets those of the pass
    // that encodes them.
    uint32_t leafNodes;
    uint32_t leaves;
    uint32_t reserved20[2];
    // Read several times within a level: by the first pass, by both prefix sums and by the second
    // pass. It must therefore keep its value until those are done.
    uint32_t nodesOfLevel;
};
// The CPU builds indirect-count addresses from these offsets, so a shifted field would give passes
// the wrong number of threads.
static_assert(offsetof(EncodeCounters, nodesOfLevel) == 28);

/// The parameters of the passes that regroup a binary tree into wide nodes.
struct WideBuildParams {
    GpuArray64 structure;
    GpuAddress fixedBlockF;
    GpuArray64 nodeRecords;
    GpuArray32 referenceWordsB;
    GpuArray64 leafReferences;
    GpuArray32 wideNodeRecords;
    GpuArray32 wideInnerRecordsA;
    GpuArray64 wideLeafReferences;
    GpuArray64 wideNodeOffsets;
    GpuArray32 wideGroupWords;
    GpuArray32 wideReferenceRecords;
    GpuArray32 wideInnerRecordsB;
    GpuArray32 wideNodeKeys;
    GpuAddress geometries;
    GpuArray32 primitiveCounts;
    GpuArray32 pairingArea3;
    GpuArray32 pairingArea4;
    GpuAddress qtbTablesAddress;
    InstanceInputsRecord instances;
    GpuAddress instanceCountAddress;
    // Four bytes of padding follow, because the next array starts at a multiple of 8: this field
    // ends at 316 and `fixedBlockG` starts at 320.
    uint32_t instanceDescriptorLayout;
    GpuArray32 fixedBlockG;
    GpuArray32 fixedBlockH;
    GpuArray32 wideFixedBlock;
    // Holds the argument blocks of the planned wide passes, selected by the number next to each
    // kernel.
    GpuArray16 indirectArguments;
    GpuArray16 wideStatusWord;
    std::byte reserved400[8];
    uint64_t uniqueIdentifier;
    uint64_t primitiveDataBytes;
    std::byte reserved424[64];
    uint32_t versionWord;
    uint32_t structureOffsetWidth;
    std::byte reserved496[8];
    uint32_t motionKeyframeCount;
    std::byte reservedForMotion[20];
    uint32_t primitiveCount;
    std::byte reserved532[8];
    uint32_t geometryCount;
    uint32_t leafSize;
    uint32_t qtbBlockCount;
    LeafTypeCode leafTypeCode;
    uint32_t isPrimitiveStructure;
    uint32_t sizeClass;
    std::byte reserved564[9];
    // Read on the CPU too: nonzero records the fixed number of grouping rounds, and 0 a single
    // pass that groups everything.
    uint8_t groupsInRounds;
    uint32_t nodeCapacity;
    uint32_t maxInnerNodeCount;
    float traversalCost;
    uint32_t maxDepth;
    uint16_t maxPrimitivesPerLeaf;
    uint16_t maxPrimitivesPerInnerNode;
    uint8_t hasQtbLeaves;
    uint8_t hasRowMajorInstances;
    uint8_t isRefittable;
    uint8_t qtbEncodingOverride;
    uint8_t qtbHoldsKeyframes;
    uint8_t nonIndexedFallback;
    uint8_t vertDeduplicationOnPosition;
    uint8_t hasExtendedLeaves;
    uint8_t hasSpatialSplits;
    uint8_t isFastBuild;
    uint8_t reserved606[2];
    PrimLeafEncodingMode primLeafEncodingMode;
    // Nonzero records one scoring pass for each level of the binary tree, and 0 just one pass.
    uint8_t scoresByLevel;
    uint8_t needsCompactionMetadata;
    uint8_t matchLeafHeaders;
    std::byte reserved612[8];
    uint16_t scoreNodeThreshold;
    // Threadgroup memory in bytes, set just before the pass that writes the leaves.
    uint16_t threadgroupMemoryLength;
    std::byte reserved624[4];
    uint8_t leafSortingMode;
};
static_assert(offsetof(WideBuildParams, instances) == 264 && offsetof(WideBuildParams, fixedBlockG) == 320);
static_assert(offsetof(WideBuildParams, versionWord) == 488 && offsetof(WideBuildParams, groupsInRounds) == 0x23D);
// `leafSortingMode` lies at 628, and three bytes of tail padding bring the record to 632, a
// multiple of its 8-byte alignment.
static_assert(offsetof(WideBuildParams, scoresByLevel) == 0x261 && sizeof(WideBuildParams) == 632);

}  // namespace ZQV
