// The parameters that the kernels of small and medium builds read.
#pragma once

#include "raytracing/passes/zqvs_build_inputs.h"

namespace ZQV {

/// Describes a tree that a single threadgroup builds.
struct SmallBuilderRecord {
    // Numbered reserved fields carry their byte offset in their name: `qtbBlockCount` ends at byte
    // 36, where `reserved36` starts. They hold later fields in place, so a new field must take its
    // bytes out of a reserved one.
    std::byte reserved0[16];
    uint16_t primitiveCount;
    uint16_t reserved18;
    uint16_t maxDepth;
    std::byte reserved22[6];
    uint32_t maxInnerNodeCount;
    uint32_t qtbBlockCount;
    std::byte reserved36[12];
    GpuArray64 structure;
    GpuArray16 nodeRecords;
    GpuArray16 innerRecordsA;
    GpuArray16 innerRecordsB;
    GpuArray64 leafReferences;
};
static_assert(offsetof(SmallBuilderRecord, maxInnerNodeCount) == 28 && sizeof(SmallBuilderRecord) == 128);

enum BottomUpFlags : uint16_t {
    // Sets bits 0 and 1 together, unlike the single-bit flags below.
    kBottomUpQtbLeaves = 3 << 0,
    kBottomUpBinnedSah = 1 << 3,
    kBottomUpRowMajorInstances = 1 << 5,
    kBottomUpRefittable = 1 << 6,
    kBottomUpFastBuild = 1 << 7,
    kBottomUpMediumCompaction = 1 << 8,
    kBottomUpExtendedLeaves = 1 << 9,
    kBottomUpLoadBvh2 = 1 << 10,
    kBottomUpMultipleLeavesPerBox = 1 << 11,
    kBottomUpNonIndexedFallback = 1 << 12,
    kBottomUpDynamicMaxDepth = 1 << 13,
};

/// Describes a small or a medium build to the kernels.
struct BVHSmallBuildParams {
    uint64_t uniqueIdentifier;
    uint64_t primitiveDataBytes;
    uint32_t versionWord;
    uint32_t primitiveCount;
    uint32_t maxInnerNodeCount;
    // Written, like `qtbTablesAddress` and `qtbEncodingOverride`, only when the descriptor enables
    // QTB.
    uint32_t qtbBlockCount;
    std::byte reserved32[8];
    uint32_t geometryCount;
    uint32_t reserved44;
    uint16_t leafSize;
    uint16_t threadgroupMemoryLength;
    uint16_t plocSearchRadius;
    // Starts at byte 56 although `plocSearchRadius` ends at 54, so two bytes of compiler padding
    // are part of the layout.
    LeafTypeCode leafTypeCode;
    uint32_t isPrimitiveStructure;
    uint8_t scratchLayoutTag;
    uint8_t plocIterationCount;
    uint8_t leafSortingMode;
    uint8_t builderKind;
    uint32_t earlyOutStage;
    PrimLeafEncodingMode primLeafEncodingMode;
    uint32_t smallBuilderVariant;
    uint32_t leafReferenceBytes;
    GpuAddress resourceBufferAddress;
    // The `count` of `pairingCounters`, `pairingArea3` and `pairingArea4` is their size in bytes.
    GpuArray32 pairingCounters;
    GpuArray32 pairingArea3;
    GpuArray32 pairingArea4;
    GpuAddress qtbTablesAddress;
    uint16_t bottomUpFlags;
    uint16_t reserved154;
    uint8_t fastBuildReduction;
    uint8_t vertDeduplicationOnPosition;
    uint8_t multiThreadgroupCommitSplit;
    std::byte reserved159[5];
    uint8_t needsCompactionMetadata;
    uint8_t geometryIndexInMortonCode;
    uint8_t radixSort64Bits;
    uint8_t matchLeafHeaders;
    std::byte reserved168[8];
    uint8_t qtbEncodingOverride;
    float primitiveCost;
    float upperSubtreePrimitiveCost;
    float binningPrimitiveCost;
    InstanceInputsRecord instances;
    uint32_t instanceDescriptorLayout;
    GpuArray64 structure;
    GpuArray64 clusterRecords;
    GpuArray16 mediumFixedBlock;
    std::byte reserved288[56];
    // Set for medium builds only, as are the cluster, binned and group arrays around it.
    uint32_t groupCount;
    std::byte reserved348[36];
    GpuArray64 mediumReferences;
    GpuArray32 binnedReferences;
    GpuArray32 binnedKeys;
    uint16_t reserved432;
    uint16_t minPrimitivesPerInnerNode;
    std::byte reserved436[132];
    GpuArray32 binnedNodes;
    GpuArray32 binnedBlockWords;
    GpuArray32 binnedBlocks;
    std::byte reserved616[12];
    uint16_t plocGroupCount;
    uint16_t plocGroupSize;
    GpuArray32 binnedBins;
    // Both kinds of build need this, because their final passes are launched with its address.
    GpuArray16 indirectArguments;
    GpuArray32 binnedGroupWords;
    std::byte reserved680[8];
    // Filled for medium builds. A small build passes its leaf references in its SmallBuilderRecord
    // instead.
    GpuArray64 leafReferences;
    GpuArray64 groupLeafReferences;
    std::byte reservedForSorting[64];
    // A small build points this at one record that the CPU fills in. A medium build points it at
    // an array in scratch memory.
    GpuArray16 subtrees;  ///< An array of SmallBuilderRecord.
    GpuArray16 subtreeRoots;
    GpuArray32 groupRecordsB;
    std::byte reserved832[32];
    GpuArray16 groupWordsA;
};
// These checks pin chosen fields along the record, so a field that grows or shrinks ahead of one
// of them stops the compile. Swapping two fields of equal size between the checks still compiles,
// so their order has to be kept by hand.
static_assert(offsetof(BVHSmallBuildParams, leafTypeCode) == 56 && offsetof(BVHSmallBuildParams, bottomUpFlags) == 152);
static_assert(offsetof(BVHSmallBuildParams, instances) == 192 && offsetof(BVHSmallBuildParams, structure) == 240);
static_assert(offsetof(BVHSmallBuildParams, groupCount) == 344 && offsetof(BVHSmallBuildParams, binnedNodes) == 568);
static_assert(offsetof(BVHSmallBuildParams, indirectArguments) == 648);
static_assert(offsetof(BVHSmallBuildParams, subtrees) == 784 && sizeof(BVHSmallBuildParams) == 880);

}  // namespace ZQV
