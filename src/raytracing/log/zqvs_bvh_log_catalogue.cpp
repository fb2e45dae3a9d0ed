/*
 * Gives each log ID a label and a function that turns a raw 64-bit value into text. The log
 * printer calls findDebugLogEntryMetadata with an entry's ID, then runs the returned record's
 * formatter once for every lane that holds a value. Formatters for packed values first split them
 * with fieldsOf, so that the numbers appear in the order in which the label names them. The table
 * is constant and must stay sorted by ID, because the lookup is a binary search. Floats pass
 * through printableFloat, which the log printer uses as well.
 */
#include "raytracing/log/zqvs_bvh_log_catalogue.h"

#include "platform/system/log.h"
#include "support/zqvs_half.h"

#include <algorithm>
#include <array>
#include <cinttypes>

namespace ZQV {
namespace {

using sys::format;

/// Splits the value into equal fields, most significant first.
template <class Field>
auto fieldsOf(uint64_t value) {
    // The cast yields the fields in memory order, which on a little-endian machine starts with the
    // least significant one, hence the reversal. With 16-bit fields, 0x0001000200030004 becomes
    // {4, 3, 2, 1} and then {1, 2, 3, 4}. The array and the value must have the same size, so a
    // field type whose size does not divide 8 fails to compile.
    auto fields = std::bit_cast<std::array<Field, sizeof value / sizeof(Field)>>(value);
    std::ranges::reverse(fields);
    // The array's length is part of its type: two 32-bit fields or four 16-bit ones. Callers
    // unpack it into exactly that many names, so a field type that does not fit the names is a
    // compile error.
    return fields;
}

// Serves events for which reaching the call is the whole message. The printer pads the empty text
// to a blank column, which looks the same as a lane that logged nothing. Only the mask in the
// entry's header tells the two apart.
std::string nothingFormatter(uint64_t) {
    return {};
}

// Reads all 64 bits as two's complement, so a value with all bits set prints as -1. A 32-bit -1
// that was widened with zeros prints as 4294967295 instead.
std::string intFormatter(uint64_t value) {
    return std::to_string(static_cast<int64_t>(value));
}

// Differs from intFormatter only if the top bit is set: all bits set prints as
// 18446744073709551615. It suits sizes, offsets and identifiers, which have no negative values.
std::string uintFormatter(uint64_t value) {
    return std::to_string(value);
}

std::string hex64Formatter(uint64_t value) {
    // PRIx64 supplies the length modifier that matches uint64_t on the platform. The zero padding
    // makes the text 18 characters long for any value, so it fits the printer's column.
    return format("0x%016" PRIx64, value);
}

std::string hex32Formatter(uint64_t value) {
    // The upper half is dropped, so 0x0000000100000002 prints as 0x00000002. The cast is also what
    // makes the argument match the conversion, which expects 32 bits.
    return format("0x%08x", static_cast<uint32_t>(value));
}

// The upper half belongs to the first name in the label and the lower half to the second. For
// "PLOCCount,NodeCount", 0x0000000500000007 reads as count 5 and node count 7. The halves are
// signed, so 0xFFFFFFFF in either one shows as -1.
std::string int32x2Formatter(uint64_t value) {
    const auto [high, low] = fieldsOf<int32_t>(value);
    return format("%8d,%8d", high, low);
}

// Fits labels that pair a count or an index with a bit mask. 0x00000003000000FF prints 3 and
// 0x000000ff. Both halves are split as unsigned, so a first number of 2^31 or more stays positive,
// unlike in int32x2Formatter.
std::string int32_hex32_Formatter(uint64_t value) {
    const auto [high, low] = fieldsOf<uint32_t>(value);
    return format("%8u,0x%08x", high, low);
}

// The field type decides only how the top bit of each field is read. Fields of 16 bits are
// promoted to int when they are formatted, so one format string serves both signed and unsigned
// ones. The width of 4 is a minimum: a field of 65535 takes five characters and widens the text.
template <class Field>
std::string fourDecimals(uint64_t value) {
    const auto [a, b, c, d] = fieldsOf<Field>(value);
    return format("%4d,%4d,%4d,%4d", a, b, c, d);
}
// Naming the instantiation gives the table a plain function pointer that is a constant expression,
// as a constexpr table needs. A field of 0xFFFE prints as 65534 here.
constexpr auto uint16x4Formatter = fourDecimals<uint16_t>;
// Here a field of 0x8000 or more prints as a negative number: 0xFFFE appears as -2. Choose between
// the two by whether a field can be negative, not by the label.
constexpr auto int16x4Formatter = fourDecimals<int16_t>;

// One prefix stands for all four fields: 0x0001000200030004 prints as 0x(0001,0002,0003,0004). The
// text always has 23 characters, exactly the width of the printer's column, so a longer format
// would shift the columns.
std::string hex16x4Formatter(uint64_t value) {
    const auto [a, b, c, d] = fieldsOf<uint16_t>(value);
    return format("0x(%04x,%04x,%04x,%04x)", a, b, c, d);
}

std::string float32Formatter(uint64_t value) {
    // Only the low 32 bits hold the float, and the upper half is ignored. 0x3F800000 prints as 1.
    // The %g conversion keeps six significant digits, so two floats that differ only in their last
    // bits can look the same.
    return format("%8g", printableFloat(std::bit_cast<float>(static_cast<uint32_t>(value))));
}

// Packs an index and three half-precision coordinates into one value. 0x00073C0040000000 prints
// index 7 and the coordinates 1, 2 and 0. The index has 16 bits, so it can show at most 65535. At
// its minimum widths the text has 31 characters, more than the printer's column of 23, so lanes of
// these entries do not line up with those of narrower ones.
std::string boundsFormatter(uint64_t value) {
    const auto [index, x, y, z] = fieldsOf<uint16_t>(value);
    // The half is widened first because printableFloat takes a float. Widening loses nothing, so
    // any imprecision in a printed coordinate comes from the half itself or from the six digits of
    // %g.
    const auto coordinate = [](uint16_t half) { return printableFloat(halfToFloat(half)); };
    return format("%4d,%8g,%8g,%8g", index, coordinate(x), coordinate(y), coordinate(z));
}

// Tools search logs for these labels, so their spelling stays as it is.
constexpr DebugLogEntryMetadata kCatalogue[] = {
    {0x0000, "UNINITIALIZED", nothingFormatter},
    {0x0002, "span AssertInBounds", int32x2Formatter},
    {0x0003, "array AssertInBounds", int32x2Formatter},

    {0x0100, "Start w/ PrimCount, WideNodeCount", int32x2Formatter},
    {0x0101, "WriteNullHeader", nothingFormatter},
    {0x0102, "EarlyOut", nothingFormatter},
    {0x0103, "WideTreeDepth", intFormatter},
    {0x0110, "BVHOutPtr", hex64Formatter},
    {0x0111, "BVHOutSize", hex64Formatter},

    {0x0200, "Sort(PassCount,Mask)", int32_hex32_Formatter},
    {0x0201, "SimdMatchPass I->O (PassIndex,Mask)", int32_hex32_Formatter},
    {0x0202, "SimdMatchPass O->T (PassIndex,Mask)", int32_hex32_Formatter},
    {0x0203, "SimdMatchPass T->O (PassIndex,Mask)", int32_hex32_Formatter},
    {0x0204, "SimdMatchCopyback T->O (index,value)", int32x2Formatter},
    {0x0210, "startElementThisSimd, elementsPerFullSimd", int32x2Formatter},
    {0x0211, "simdInBounds", intFormatter},
    {0x0212, "SIMDInBounds: start,count", int32x2Formatter},
    {0x0283, "numMatchesInSIMD, matchingTHreads", int32_hex32_Formatter},
    {0x0284, "digit, digitCount", int32x2Formatter},
    {0x0285, "OutputIndex,currentKeyValue", int32x2Formatter},

    {0x0300, "StartBVH2", nothingFormatter},
    {0x0302, "StartPLOCIteration", intFormatter},
    {0x0303, "Candidate,NodeCounts", int32x2Formatter},
    {0x0310, "NeighborIndexComparison", int32x2Formatter},
    {0x0312, "IsPassthru,IsMutualMatch", int32x2Formatter},
    {0x0313, "PassthruPrefixSum,Total", int32x2Formatter},
    {0x0314, "NewNodePrefixSum,Total", int32x2Formatter},
    {0x0316, "MutualMatch: NodeIdx,Left,Right", uint16x4Formatter},
    {0x0318, "WriteCandidate: CandIdx,NodeIdx", int32x2Formatter},
    {0x0320, "PLOCCount,NodeCount", int32x2Formatter},
    {0x0321, "LeafIndex,MortonCode", int32_hex32_Formatter},
    {0x0322, "LeafIndex,LowerX,LowerY,LowerZ", boundsFormatter},
    {0x0323, "LeafIndex,UpperX,UpperY,UpperZ", boundsFormatter},
    {0x0324, "NodeIndex,Records", int32_hex32_Formatter},

    {0x0400, "BVH8 Level,NodeCount", int32x2Formatter},
    {0x0401, "BVH8 Node Start,End", int32x2Formatter},
    {0x0402, "BVH2,BVH8 Node Index", int32x2Formatter},
    {0x0407, "EmitLeaf BVH2Index,PrimID", int32x2Formatter},
    {0x0408, "EmitNode WideIndex,BVH2Index", int32x2Formatter},
    {0x0409, "Emitting InnerCount,LeafCount", int32x2Formatter},
    {0x0410, "Final LevelCount,NodeCount", int32x2Formatter},
    {0x0411, "Final LeafCount", intFormatter},

    {0x0500, "BVH8 Level,NodeCount", int32x2Formatter},
    {0x0501, "BVH8 Node Start,End", int32x2Formatter},
    {0x0502, "BVH2Node,BVH8Node", int32x2Formatter},
    {0x0503, "FinalBVH2Node,BVH8Node,NodeCount,LeafCount", uint16x4Formatter},
    {0x0504, "InitialPathRank", intFormatter},
    {0x0506, "Descending BVH2Node,SubtreeCount", int32x2Formatter},
    {0x0508, "Choosing SAHScoreIndex", intFormatter},
    {0x0510, "PathRank,LeftSubtreeCount", int32x2Formatter},
    {0x0511, "NewChild IsLeaf,Index", int32x2Formatter},
    {0x0512, "UpdatedPathRank,SubtreeCount", int32x2Formatter},
    {0x0516, "EmitLeaf BVH2Index,BVH8LeafIndex", int32x2Formatter},
    {0x0518, "EmitNode BVH2Index,BVH8NodeIndex", int32x2Formatter},
    {0x0520, "Final LevelCount", intFormatter},
    {0x0521, "Final NodeCount,LeafCount", int32x2Formatter},
    {0x0523, "ForceBalanced,CurrentWideLevel", int32x2Formatter},
    {0x0524, "BalancedPrimCount,BalancedPrimOffset", int32x2Formatter},
    {0x0525, "Exceeded Inner Node Count: attempedNodeIndex, availableSize", int32x2Formatter},
    {0x0526, "Exceeded Inner Node Count: required node count, available count", int32x2Formatter},
    {0x0527, "Balanced Build: Required Depth, Prim Count", int32x2Formatter},
    {0x0528, "Balanced Build: BalancedPrimOffset (before remainder), BalancedPrimCount", int32x2Formatter},
    {0x0529, "Balanced Build: maxLeafsForNextNode,balancedMaxLeavesPerWideNode", int32x2Formatter},
    {0x0530, "Balanced Build: fullNodeCount, leafCountInPartialNode", int32x2Formatter},
    {0x0532, "Complete/Balanced Build: NewNodeCount, NewLeafCount", int32x2Formatter},
    {0x0533, "Complete/Balanced Build: NewBalancedPrimOffset, NewBalancedPrimCount", int32x2Formatter},
    {0x0534, "OverBudget newLeafCount Before,ExclusiveSum", int32x2Formatter},
    {0x0535, "ForceBalanced,LeavesOverBudget", int32x2Formatter},
    {0x0536, "OverBudget newLeafCount After", intFormatter},
    {0x0537, "wideBVHNodeCount,wideBVHLeafCount", int32x2Formatter},
    {0x0538, "allocatedQtbCount,preferredQtbCount", int32x2Formatter},
    {0x0539, "allocatedTreeSize", intFormatter},
    {0x0540, "Bal fullLeafBoxCount,maxLeafsForNextNode", int32x2Formatter},
    {0x0550, "BVH8NodeIndex,LowerX,LowerY,LowerZ", boundsFormatter},
    {0x0551, "BVH8NodeIndex,UpperX,UpperY,UpperZ", boundsFormatter},

    {0x0600, "PrintBVH8Level", intFormatter},
    {0x0601, "StartNode,EndNode", int32x2Formatter},
    {0x0602, "WideNode,InnerChildOffset", int32x2Formatter},
    {0x0603, "WideNode,InnerChildCount", int32x2Formatter},
    {0x0604, "WideNode,LeafOffset", int32x2Formatter},
    {0x0605, "WideNode,LeafCount", int32x2Formatter},
    {0x0606, "WideNode,LeafBoxBits", int32_hex32_Formatter},
    {0x0607, "LeafIndex,PrimIndex", int32x2Formatter},
    {0x0608, "LeafIndex,GeomIndex", int32x2Formatter},

    {0x0701, "Complete LoadLeafs", nothingFormatter},
    {0x0702, "Complete GenerateMortonCodes", nothingFormatter},
    {0x0703, "Complete RadixSort", nothingFormatter},
    {0x0704, "Complete PLOC", nothingFormatter},
    {0x0705, "Complete WideBuild", nothingFormatter},
    {0x0706, "Complete AllocRIASpace", nothingFormatter},
    {0x0707, "Complete AssignBVHOffset", nothingFormatter},
    {0x0708, "Complete EncodeLeaf", nothingFormatter},
    {0x0709, "Complete InnerNodeBounds", nothingFormatter},
    {0x070A, "Complete EncodeNode", nothingFormatter},

    {0x0800, "Load InnerNode", intFormatter},
    {0x0801, "InnerChildCount,NodeLeafSpaceReq", int32x2Formatter},
    {0x0802, "PreClampQTBCount", intFormatter},
    {0x0803, "NodeID, Child Offset Pre QTB", int32x2Formatter},
    {0x0804, "NodeID, Child Offset Relocated", int32x2Formatter},
    {0x0805, "NodeID, Child Offset Post QTB", int32x2Formatter},
    {0x0806, "QTBExclusiveSum,ClampedQTBCount", int32x2Formatter},
    {0x0807, "QTBNodeEnd", intFormatter},
    {0x0810, "AssignOffset: InnerNode,ChildNode", int32x2Formatter},
    {0x0830, "InnerNode,FirstChildOffset", int32x2Formatter},
    {0x0831, "ChildInnerNode,BOffset", int32x2Formatter},
    {0x0832, "ChildLeafIndex,BOffset", int32x2Formatter},
    {0x0833, "ChildLeafOffset,ChildLeafCount", int32x2Formatter},
    {0x0840, "numNodesWithQtb", intFormatter},
    {0x0841, "nodeWithQtbIndex", intFormatter},
    {0x0842, "nodeOffsetIfQtb", intFormatter},
    {0x0843, "innerNodeCount,LeafCount", int32x2Formatter},
    {0x0844, "NodeID,QTBCount", int32x2Formatter},
    {0x0846, "NodeID", intFormatter},
    {0x0847, "Child Offset Relocated", intFormatter},
    {0x0848, "NodeID", intFormatter},
    {0x0849, "Child Offset Post QTB", intFormatter},
    {0x0850, "CompactionLevelIndex,CompactionLevelNodeCount", int32x2Formatter},
    {0x0860, "nodesCumulativeCount,levelIndex", int32x2Formatter},
    {0x0861, "nodesCount,levelIndex", int32x2Formatter},
    {0x0862, "NodeID,ChildOffset,ChildSize,QtbCount", int16x4Formatter},

    {0x0900, "nodeIndex,threadIndexInNode", int32x2Formatter},
    {0x0902, "nodeWithQtbOffset", intFormatter},
    {0x0903, "Completed QTB encode", intFormatter},

    {0x0A00, "Lower Subtree offset", hex64Formatter},
    {0x0A01, "Upper Subtree offset", hex64Formatter},

    {0x0B00, "LeafCount,MaxSpanCount", int32x2Formatter},

    {0x0C00, "LeafIndex,PrimIndex", int32x2Formatter},
    {0x0C01, "LeafIndex,GeomIndex", int32x2Formatter},
    {0x0C02, "LeafIndex,Invalid", int32x2Formatter},

    {0x0D00, "WorkQueueCount, OutputCount", int32x2Formatter},
    {0x0D01, "InRange Start,Count", int32x2Formatter},
    {0x0D02, "LeftRange Start,Count", int32x2Formatter},
    {0x0D03, "RightRange Start,Count", int32x2Formatter},
    {0x0D04, "newOutCount, newWorkCount", int32x2Formatter},
    {0x0D05, "newOutIndex, newWorkIndex", int32x2Formatter},
    {0x0D06, "Partitions: LeftCount,RightCount", int32x2Formatter},
    {0x0D07, "PartitionsTooSmall: NextPartitionValue", hex32Formatter},
    {0x0D08, "NextPartitionValue", hex32Formatter},
    {0x0D10, "FinalOutCount", intFormatter},

    {0x0F00, "InputStart,InputCount", int32x2Formatter},
    {0x0F01, "Local,Lower Subtree Index", int32x2Formatter},
    {0x0F02, "LeafStart,LeafCount", int32x2Formatter},
    {0x0F03, "LowerSubtreeCount", intFormatter},
    {0x0F10, "SplitAxis,SplitIindex", int32x2Formatter},
    {0x0F11, "SplitType,NodeIndex", int32x2Formatter},
    {0x0F12, "SplitNumLeft,SplitNumRight", int32x2Formatter},
    {0x0F13, "ChildOffset,ChildCount", int32x2Formatter},
    {0x0F14, "LeftOffset,RightOffset", int32x2Formatter},

    {0x1F80, "innerNodeIndex", intFormatter},
    {0x1F81, "innerNodeChildMemOffset", intFormatter},
    {0x1F82, "childInnerNodeIndex", intFormatter},
    {0x1F83, "offsetInBytes", intFormatter},

    {0x4F00, "nodeLeafCount", intFormatter},
    {0x4F01, "numLeavesInQtb", intFormatter},
    {0x4F02, "firstUniqueVertex", intFormatter},
    {0x4F03, "vrbOffset", intFormatter},
    {0x4F04, "vrbSizeInBytes", intFormatter},
    {0x4F05, "isQtbIndexed", intFormatter},
    {0x4F06, "endOfVrbSection", intFormatter},
    {0x4F07, "redundantVertex", intFormatter},
    {0x4F08, "qframeEncodingFailed", nothingFormatter},
    {0x4F10, "numLeavesInQtb", intFormatter},
    {0x4F11, "numUniqueVertices", intFormatter},
    {0x4F16, "fullPositionUI320", hex32Formatter},
    {0x4F17, "fullPositionUI321", hex32Formatter},
    {0x4F18, "fullPositionUI322", hex32Formatter},
    {0x4F19, "fullPositionFP0", float32Formatter},
    {0x4F1A, "fullPositionFP1", float32Formatter},
    {0x4F1B, "fullPositionFP2", float32Formatter},
    {0x4F20, "residualVertexBitCount", intFormatter},
    {0x4F22, "vertsMask", hex64Formatter},
    {0x4F23, "vertexSlotInQtb", intFormatter},
    {0x4F24, "uniqueVertexIndexInQtb", intFormatter},
    {0x4F25, "quantizedPosition", hex16x4Formatter},
    {0x4F26, "vrbEncodedComponent", hex32Formatter},
    {0x4F27, "currentBitOffsetInVrb", intFormatter},

    {0x8F00, "NodeIndex,NodeOffset", int32x2Formatter},
    {0x8F01, "LeafOffset,LeafOffset,LeafCount,qtbCount", int16x4Formatter},
    {0x8F02, "NodesOffset,EndOfNodesOrQtbs", int32x2Formatter},
    {0x8F03, "ChildSpaceOffset,LhbOffset,SWLeavesOffset,HWLeavesOffset", int16x4Formatter},
    {0x8F04, "NodesOffset,EndOfNodesOrQtbs,InnerChildCount,LeafCount", int16x4Formatter},
    {0x8F05, "LeafBoxOffset,LeafBoxCount", int32x2Formatter},
    {0x8F06, "EncodingHWLeavesCount,LeafConfig", int32x2Formatter},
    {0x8F07, "ChildSpaceOffsetSection,ChildSpaceOffset", int32x2Formatter},
    {0x8F08, "NodeIndex,ChildSpaceOffset,ChildSpaceOffset64,ChildSpaceSize", int16x4Formatter},
    {0x8F09, "endOfQtbOrNodeSection,encodedQtbCount", int32x2Formatter},
    {0x8F10, "SwLeavesOffset,LhbOffset", int32x2Formatter},
    {0x8F11, "LeafIndex,SwLeafOffset", int32x2Formatter},

    {0xCF00, "Size,SubTreeSize", int32x2Formatter},
    {0xCF01, "offsetToRefitData,offsetToMetadata", int32x2Formatter},
    {0xCF02, "offsetToNodeCompactionSizes,offsetToTransformsOrPerPrimitiveData", int32x2Formatter},

    {0xFF00, "NodeIndex,leafSlotStrideInBytes", int32x2Formatter},
    {0xFF01, "LeafCount,InnerChildCount", int32x2Formatter},
    {0xFF02, "childSpaceSize, qtbCount", int32x2Formatter},
    {0xFF03, "CompactionMeta.nodeCount,CompactionMeta.dataComponentStride", int32x2Formatter},
    {0xFF04, "SrcNodeOffset,DstNodeOffset", int32x2Formatter},
    {0xFF05, "NodeIndex,DstNodeOffset", int32x2Formatter},
    {0xFF06, "ChildSpaceSize,QtbCount/InnerChildOffset", int32x2Formatter},
    {0xFF07, "SrcChildOffset,DstChildOffset", int32x2Formatter},
    {0xFF08, "NodeIndexOffset,NodeCountInLevel", int32x2Formatter},
    {0xFF09, "Level,NodeCountInLevel", int32x2Formatter},
    {0xFF10, "SubtreeIndex", uintFormatter},
    {0xFF11, "SubtreeSize,MetadataSize", int32x2Formatter},
    {0xFF12, "SrcSubtreeSize", uintFormatter},
    {0xFF13, "SrcSubtreeOffset,DstSubtreeOffset", int32x2Formatter},
    {0xFF20, "ThreadsPerGrid,ThreadsPerThreadgroup", int32x2Formatter},
    {0xFF21, "srcChildSpaceOffset,dstChildSpaceOffset", int32x2Formatter},
    {0xFF23, "HasCompactionMetadata,SubtreeCount", int32x2Formatter},
    {0xFF24, "SubtreeIndex,HasCompactionMetadata", int32x2Formatter},
    {0xFF25, "SourceOffset,DestOffset", int32x2Formatter},
    {0xFF27, "SubtreeIndex,UpperLeafOffset", int32x2Formatter},
    {0xFF28, "SubtreeSourceSize,SubtreeDestSize", int32x2Formatter},
    {0xFF29, "Level,NodeCountInLevel", int32x2Formatter},
    {0xFF30, "AllocatedSize", uintFormatter},
    {0xFF31, "SubtreeIndex,SubtreeSize", int32x2Formatter},
    {0xFF32, "SubtreeOffset", uintFormatter},
    {0xFF70, "uniqueIdentifier", uintFormatter},
    {0xFF71, "subTreeSize", uintFormatter},
    {0xFF72, "offsetToTransformsOrPerPrimitiveData", uintFormatter},
    {0xFF73, "offsetToBvhHeapIndexPatchOffsets", uintFormatter},
    {0xFF74, "offsetToRefitData", uintFormatter},
    {0xFF75, "offsetToMetadata", uintFormatter},
    {0xFF76, "offsetToCurveControlPoints", uintFormatter},
    {0xFF77, "size", uintFormatter},
    {0xFF78, "offsetToNodeCompactionSizes", uintFormatter},
    {0xFF79, "isCompactTree", uintFormatter},
    {0xFF89, "CData:SourceOffset,DestOfset,DestChildOffset,ChildIndexOffset", int16x4Formatter},
    {0xFF90, "kGenericTLeaves,innerChildSpaceSize,lhbSize,swLeafSpaceSize,swLeafSpaceSize", int16x4Formatter},
    {0xFF91, "kUncompressedTri,innerChildSpaceSize,hwLeafSpaceSize,lhbSize,swLeafSpaceSize", int16x4Formatter},
    {0xFF92, "kQtbUncompressedTri,innerChildSpaceSize+qtbSpaceSize,hwLeafSpaceSize,lhbSize,swLeafSpaceSize",
     int16x4Formatter},
    {0xFF93, "kQtbSwLeaves,innerChildSpaceSize,qtbSpaceSize,lhbSize,swLeafSpaceSize", int16x4Formatter},
    {0xFF94, "kQtbVrb,innerChildSpaceSize,qtbSpaceSize,vrbSize,lhbSize", int16x4Formatter},
    {0xFF95, "kHwInstanceTransform,innerChildSpaceSize,hwLeafSpaceSize,lhbSize", int16x4Formatter},
    {0xFF96, "kGenericSLeaves,innerChildSpaceSize,lhbSize,swLeafSpaceSize", int16x4Formatter},
};
// Adding or removing a record must also change this number. The check turns a line that got lost
// in an edit or a merge into a compile error, where otherwise its messages would just be counted
// as unlabeled.
static_assert(std::size(kCatalogue) == 234);
// Searches for a neighbouring pair whose first ID is greater than or equal to the second. Finding
// none proves that the IDs rise strictly, which rules out duplicates as well as disorder. New
// records therefore go to their numeric place: 0x070A comes after 0x0709 and before 0x0800. Labels
// may repeat, as "NodeID" does for 0x0846 and 0x0848.
static_assert(std::ranges::adjacent_find(kCatalogue, std::greater_equal(), &DebugLogEntryMetadata::logID) ==
              std::end(kCatalogue));

}  // namespace

// The result points into the constant table, so it stays valid for the whole run and must not be
// freed. Null means that the ID has no record, and callers have to check for it: the log printer
// counts such entries instead of printing them.
const DebugLogEntryMetadata* findDebugLogEntryMetadata(uint32_t logID) {
    // Finds the first record whose ID is not less than `logID`. The empty braces select the
    // default ordering, and the member pointer makes the search compare IDs rather than whole
    // records. On an unsorted table it could miss a record that exists.
    const auto* record = std::ranges::lower_bound(kCatalogue, logID, {}, &DebugLogEntryMetadata::logID);
    // The test against the end must come first, since an ID above the last one, 0xFF96, leaves
    // nothing to dereference. The ID must then be compared, because the search also stops at the
    // next larger one: 0x0001 lands on the record of 0x0002 and gives null.
    return record != std::end(kCatalogue) && record->logID == logID ? record : nullptr;
}

// Some C libraries print a NaN whose sign bit is set as "-nan". Clearing the sign gives each NaN
// the same text, which keeps logs comparable between runs and platforms.
double printableFloat(float value) {
    // Only NaNs change: infinities, negative numbers and -0 keep their sign. The result is a
    // double, the type that the %f and %g conversions of the callers expect.
    return std::isnan(value) ? std::fabs(value) : value;
}

}  // namespace ZQV
