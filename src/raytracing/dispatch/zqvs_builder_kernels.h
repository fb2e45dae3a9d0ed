// The kernels that build and move acceleration structures, with the index under which the device keeps each.
#pragma once

#include "support/zqvs_bits.h"

// The comment after a kernel gives the indices of its variants, which kernelForm() selects. "By components" is for
// moving instances whose transforms are not matrices.
// clang-format off
#define ZQV_BUILDER_KERNELS(X)                                                              \
    /* The final encoding of top-down builds for motion or curves. */                       \
    X(FinishLeaves, 0)                                                                      \
    X(EncodeCurves, 8)                                                                      \
    X(EncodeMotionInstances, 12)         /* 13: indirect; 14: by components; 15: both */    \
    X(BeginEncoding, 23)                                                                    \
    X(EncodeInnerNodes, 25)              /* 26: place; 27: advance */                       \
    X(FinishMotionLeaves, 102)           /* 103: triangles */                               \
    X(EncodeMotionTriangles, 104)                                                           \
    X(EncodeMotionTrianglePairs, 106)                                                       \
    X(EncodeMotionBoxes, 108)                                                               \
    X(EncodeMotionCurves, 110)                                                              \
    X(BeginMotionEncoding, 111)                                                             \
    X(EncodeMotionInnerNodes, 112)       /* 113: place; 114: advance */                     \
    X(EndEncoding, 182)                                                                     \
    /* Instances. */                                                                        \
    X(PrepareInstances, 16)                                                                 \
    X(PrepareUserIDInstances, 17)                                                           \
    X(PrepareIndirectInstances, 18)                                                         \
    X(PrepareMotionInstances, 19)        /* 20: indirect; 21: by components; 22: both */    \
    /* Serialization. */                                                                    \
    X(RebindReferences, 28)                                                                 \
    X(Deserialize, 121)                                                                     \
    X(UnbindReferences, 122)                                                                \
    X(BeginSerialization, 174)                                                              \
    X(WriteSerializedSize, 175)                                                             \
    X(WriteDeserializedSize, 176)                                                           \
    X(EndSerialization, 177)                                                                \
    X(WriteSerializationData, 178)                                                          \
    /* The export to a format for tools. */                                                 \
    X(ExportHeader, 30)                  /* 31 to 35: later versions */                     \
    X(WriteExportSizes, 36)              /* 37 to 41: later versions */                     \
    X(ExportCountNodes, 42)                                                                 \
    X(ExportEndLevel, 43)                                                                   \
    X(ExportBeginLevel, 44)                                                                 \
    X(ExportVisitNodes, 45)                                                                 \
    X(ExportLeaves, 46)                  /* 47 to 51: later versions */                     \
    X(ExportInnerNodes, 52)                                                                 \
    X(ExportFinish, 53)                                                                     \
    X(ExportGeometries, 54)                                                                 \
    X(WriteTraversalDepth, 55)                                                              \
    /* Utilities. */                                                                        \
    X(CopyMotionTransforms, 56)                                                             \
    X(StridedCopy, 126)                                                                     \
    X(CopyControlPoints, 127)                                                               \
    X(CopyPrimitiveData, 128)                                                               \
    X(WriteThreadCount, 131)                                                                \
    X(ScanBlock, 179)                                                                       \
    X(ScanBlocksWithTotals, 180)                                                            \
    X(AddBlockTotals, 181)                                                                  \
    /* Copies. */                                                                           \
    X(Compact, 57)                                                                          \
    X(PlanCompaction, 58)                                                                   \
    X(WriteCompactedSizes, 59)                                                              \
    X(Copy, 123)                                                                            \
    X(CopyMany, 124)                                                                        \
    /* The regrouping of a binary tree into wide nodes. */                                  \
    X(WideBegin, 60)                                                                        \
    X(WideGroupAll, 61)                                                                     \
    X(WideExpand, 62)                                                                       \
    X(WideSelect, 63)                                                                       \
    X(WidePlaceNodes, 64)                                                                   \
    X(WideWriteNodes, 65)                                                                   \
    X(WideWriteLeaves, 66)                                                                  \
    X(WideWriteHeader, 67)                                                                  \
    X(WideWriteCompactionMetadata, 68)                                                      \
    X(WideScore, 171)                                                                       \
    X(WideCommit, 172)                                                                      \
    X(WideEndRound, 173)                                                                    \
    /* Bottom-up builds. */                                                                 \
    X(BuildSmall, 69)                    /* 70, 71: larger size classes */                  \
    X(BuildManySmall, 72)                /* 73, 74: larger size classes */                  \
    X(WriteCompactionMetadata, 75)                                                          \
    X(WriteLeaves, 76)                                                                      \
    X(MediumBegin, 77)                                                                      \
    X(MediumPrepareSubtrees, 78)                                                            \
    X(MediumBound, 79)                                                                      \
    X(MediumJoinSubtrees, 85)                                                               \
    X(ClusterSearch, 86)                                                                    \
    X(ClusterRebin, 87)                                                                     \
    X(ClusterMerge, 88)                                                                     \
    X(ClusterEndIteration, 89)                                                              \
    X(ClusterCommit, 90)                                                                    \
    X(MediumBin, 91)                                                                        \
    X(MediumSeed, 92)                                                                       \
    X(MediumLinkGroups, 94)                                                                 \
    X(MediumCloseGroups, 95)                                                                \
    X(FindSharedEdges, 135)                                                                 \
    X(PairFewTriangles, 137)                                                                \
    X(PairManyTriangles, 138)                                                               \
    /* Refits. */                                                                           \
    X(PlanSubtreeRefit, 96)                                                                 \
    X(RefitSubtrees, 98)                                                                    \
    X(RefitSubtreeQtbs, 100)                                                                \
    X(RefitUpperLevel, 116)                                                                 \
    X(RefitLowerLevel, 118)                                                                 \
    X(RefitQtbs, 120)                                                                       \
    X(PlanLevelRefit, 132)                                                                  \
    /* Top-down builds. */                                                                  \
    X(InitializeScratch, 129)                                                               \
    X(SplitNodes, 140)                   /* 141: motion */                                  \
    X(BeginBatches, 142)                                                                    \
    X(BinBatches, 143)                   /* 144: motion */                                  \
    X(SplitBatches, 145)                 /* 146: motion */                                  \
    X(PartitionSplitBatches, 147)        /* 148: motion */                                  \
    X(BinSpatialSplits, 149)                                                                \
    X(BinTemporalSplits, 150)                                                               \
    X(BeginLevels, 151)                                                                     \
    X(ClearInnerNodes, 152)                                                                 \
    X(BuildSubtrees, 154)                /* 155: motion */                                  \
    X(CountLeaves, 156)                  /* 157-160: boxes, curves, (moving) instances */   \
    X(BoundLeaves, 161)                  /* 162-165: boxes, curves, (moving) instances */   \
    X(FinishTopDown, 166)                /* 167: motion */                                  \
    X(CloseLevel, 168)                   /* 169: motion */
// clang-format on

namespace ZQV {

/// The kernels' code is not in this repository.
enum class BuilderKernel : uint32_t {
// Each row becomes an enumerator with an explicit value, so X(Compact, 57) yields `Compact = 57,`.
// Rows can thus be reordered, and gaps between indices do no harm. The number matters, though:
// BuilderDispatcher::getOrCreatePipeline() puts it into the program key, so a changed index
// selects another kernel under the old name.
#define ZQV_KERNEL_ENUMERATOR(name, index) name = index,
    // Only the first index of a family gets a name: after EncodeMotionInstances = 12 comes
    // BeginEncoding = 23, and 13 to 15 exist only as numbers. C++ accepts two enumerators with the
    // same value, so the compiler won't report a reused index. Check a new one against the ranges
    // in the list's comments too, as 157 to 160 belong to CountLeaves. Notes in the list must be
    // block comments: lines are joined at each backslash before comments are removed, so a line
    // comment would swallow all later rows. A row added at the end needs a backslash on the row
    // before it.
    ZQV_BUILDER_KERNELS(ZQV_KERNEL_ENUMERATOR)
#undef ZQV_KERNEL_ENUMERATOR
};

// Form 0 is the named kernel itself, and higher forms count on from its index. Where two
// properties combine, the form works as two bits: for EncodeMotionInstances, 1 means indirect and
// 2 by components, so form 3 gives 12 + 3 = 15, which is both. PrepareMotionInstances follows the
// same pattern, with 19 + 3 = 22. CountLeaves and BoundLeaves list their forms in the same order,
// so one form number serves both: form 2 gives 158 and 163, the variants for curves.
constexpr BuilderKernel kernelForm(BuilderKernel first, uint32_t form) {
    // Nothing checks `form`, and one that is too large lands on a different kernel: CountLeaves
    // with form 5 gives 156 + 5 = 161, which is BoundLeaves. The result often has no enumerator.
    // That is valid because the enumeration has a fixed underlying type, but a comparison with the
    // family's name matches form 0 only. This choice is separate from KernelChoice::alternative,
    // which leaves the index alone and adds a flag to the program key.
    return static_cast<BuilderKernel>(toUnderlying(first) + form);
}

}  // namespace ZQV
