/*
 * Encodes the helper passes for prefix sums, strided copies, and moving per-primitive data,
 * control points and motion transforms into a structure. Each function binds its arguments and
 * then launches a kernel through the dispatcher; nothing is computed on the CPU but sizes and
 * thread counts. The copies into a structure find their section through an offset in its BVHHeader
 * that the GPU reads, so the header must hold that offset by the time they run. Functions return
 * without a launch if there is nothing to do.
 */
#include "raytracing/dispatch/zqvs_utility_passes.h"

#include "raytracing/layout/zqvs_bvh_format.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Index 11 is the number of words to a scan but the address of a section offset to a copy, so a
// pass that reads it has to bind it anew.
enum UtilitySlot : uint32_t {
    kCopyStructure = 5,
    kScanData = 9,
    kScanTotals = 10,
    kScanCount = 11,
    kCopySectionOffset = 11,
    kCopyArguments = 12,
    kCopyTransforms = 16,
};

constexpr uint32_t kScanThreadgroupSize = 1024;
// One threadgroup handles one block of 4096 words, four for each thread.
constexpr uint32_t kScanBlockSize = 4 * kScanThreadgroupSize;

// From `count` to `sourceStride`, the fields hold addresses of numbers, not the numbers
// themselves. So a count that the GPU computes is passed in the same way as one that the CPU
// knows.
struct StridedCopyArgs {
    GpuAddress destination;
    GpuAddress destinationOffset;
    GpuAddress source;
    GpuAddress sourceOffset;
    GpuAddress count;
    GpuAddress elementSize;
    GpuAddress destinationStride;
    GpuAddress sourceStride;
    uint32_t elementsPerThread;
    uint32_t reserved = 0;
};
static_assert(sizeof(StridedCopyArgs) == 72);

struct ControlPointCopyArgs {
    GpuAddress geometries;
    uint32_t geometryCount;
    uint32_t controlPointCount;
    uint32_t keyframeCount;
    uint32_t reserved = 0;
};
static_assert(sizeof(ControlPointCopyArgs) == 24);

struct MotionTransformCopyArgs {
    GpuAddress transforms;
    GpuAddress count;
    uint32_t stride;
    uint32_t transformSize;
    uint8_t isPacked;
    uint8_t isRowMajor;
    uint8_t reserved[6]{};
};
static_assert(offsetof(MotionTransformCopyArgs, isPacked) == 24 && sizeof(MotionTransformCopyArgs) == 32);

void bindScan(BuilderDispatcher& gpu, GpuAddress data, GpuAddress totals, GpuAddress count, uint32_t maxCount) {
    gpu.bind(kScanData, data);
    gpu.bind(kScanTotals, totals);
    // A count of 0 stands for "no address", not for zero words; maxCount is then written to memory
    // to get one.
    gpu.bind(kScanCount, count != 0 ? BuilderView(count) : gpu.put(maxCount));
}

/// Whether per-primitive data is copied with one launch for each geometry. That is faster if there are only a few
/// geometries, with much data for each primitive.
bool copiesDataByGeometry(const BVHDescriptor& bvh) {
    // Both limits are strict in effect: elements of exactly 256 bytes, or 17 geometries, already
    // take the single launch for all geometries.
    return bvh.maxPrimitiveDataElementSize > 256 && bvh.geometryCount <= 16 && !bvh.isFastBuild() &&
           !bvh.isRefittable();
}

}  // namespace

// Works in levels. For 10000 words there are three blocks: each is summed and leaves its total in
// `scratch`, the three totals are summed by a recursive call, and the results are added to the
// later blocks. `scratch` must have room for the totals of all levels, each behind the previous
// one: 20 million words need 4883 + 2. With no words nothing is launched, and with a single block
// `scratch` isn't used.
void encodePrefixSum(BuilderDispatcher& gpu, GpuAddress data, GpuAddress scratch, GpuAddress count, uint32_t maxCount) {
    const uint32_t blocks = divideRoundingUp(maxCount, kScanBlockSize);
    if (blocks == 1) {
        // A single block has no separate totals, so the data address fills that slot too.
        bindScan(gpu, data, data, count, maxCount);
        gpu.runThreads(BuilderKernel::ScanBlock, kScanThreadgroupSize, kScanThreadgroupSize);
    } else if (blocks > 1) {
        bindScan(gpu, data, scratch, count, maxCount);
        gpu.runThreads(BuilderKernel::ScanBlocksWithTotals, blocks * kScanThreadgroupSize, kScanThreadgroupSize);
        // The number of totals is known here even if the number of words isn't, hence the 0 for
        // `count`.
        encodePrefixSum(gpu, scratch, scratch + blocks * sizeof(uint32_t), 0, blocks);
        // From the second block on, add the sum of all earlier blocks to each word.
        bindScan(gpu, data, scratch, count, maxCount);
        gpu.runThreads(BuilderKernel::AddBlockTotals, (blocks - 1) * kScanThreadgroupSize, kScanThreadgroupSize);
    }
}

void encodeStridedCopy(BuilderDispatcher& gpu, StridedRange source, StridedRange destination,
                       BuilderBufferOrValue count, uint32_t elementSize) {
    const KnownCount* known = std::get_if<KnownCount>(&count);
    // Has to come before the divisions below, since a count of 0 would make perThread 0 and then
    // divide by it.
    if (known && known->value == 0) {
        return;
    }
    // The known count is stored as 64 bits, the width that CountInMemory has too.
    const BuilderView countWord = known ? gpu.put(known->value) : std::get<CountInMemory>(count).word;
    // Keeps the number of threads within 32 bits. Up to 4294967295 elements each get their own
    // thread, while 5 billion give two elements for each of 2.5 billion threads.
    const auto perThread = narrow<uint32_t>(known ? divideRoundingUp(known->value, UINT32_MAX) : 1);
    gpu.bindValue(kCopyArguments, StridedCopyArgs{.destination = destination.base,
                                                  .destinationOffset = destination.offsetWord,
                                                  .source = source.base,
                                                  .sourceOffset = source.offsetWord,
                                                  .count = countWord.address,
                                                  .elementSize = gpu.put(elementSize).address,
                                                  .destinationStride = gpu.put(destination.stride).address,
                                                  .sourceStride = gpu.put(source.stride).address,
                                                  .elementsPerThread = perThread});
    if (known) {
        gpu.runThreads(BuilderKernel::StridedCopy, narrow<uint32_t>(divideRoundingUp(known->value, perThread)),
                       kSimdWidth);
    } else {
        // The CPU can't derive the elements per thread from a count it doesn't know, so the value
        // starts at 1, in memory with write access.
        gpu.dispatchWithIndirectThreadCountExtended(BuilderKernel::StridedCopy, countWord, {},
                                                    gpu.put(perThread, KernelAccess::ReadWrite));
    }
}

void encodeCopyPPD(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GeometryRecords geometries, GpuAddress structure) {
    if (bvh.primitiveDataBytes == 0) {
        return;
    }
    if (copiesDataByGeometry(bvh)) {
        const GpuAddress zero = newZeroOffset(gpu);
        // The address of the offset word, not of the section. The copy adds the word's value to
        // the base, so each destination is the structure, plus the geometry's dataOffset, plus the
        // section's offset.
        const GpuAddress section = structure + offsetof(BVHHeader, payloadSection);
        // Reads the records on the CPU, so newResourceBuffer must have filled them before this is
        // encoded.
        for (const GeometryRecord& geometry : std::span(geometries.cpu, bvh.geometryCount)) {
            encodeStridedCopy(gpu, {geometry.data, zero, geometry.dataStride},
                              {structure + geometry.dataOffset, section, geometry.alignedDataElementSize},
                              KnownCount{geometry.primitiveCount}, geometry.dataElementSize);
        }
        return;
    }
    gpu.bind(kCopyStructure, structure);
    gpu.bind(kCopyArguments, geometries);
    // One threadgroup for each geometry, as wide as the largest geometry needs up to the limit.
    // The lower bound of 1 prevents an empty threadgroup.
    const uint32_t width = std::clamp(bvh.maxGeometryPrimitiveCount, 1u, kMaxThreadsPerThreadgroup);
    gpu.runThreadgroups(BuilderKernel::CopyPrimitiveData, bvh.geometryCount, alignUp(width, kSimdWidth));
}

void encodeCopyControlPoints(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GeometryRecords geometries,
                             GpuAddress structure) {
    if (bvh.controlPointCount == 0 || bvh.motionKeyframeCount == 0) {
        return;
    }
    gpu.bind(kCopyStructure, structure);
    gpu.bind(kCopySectionOffset, structure + offsetof(BVHHeader, controlPointSection));
    gpu.bindValue(kCopyArguments, ControlPointCopyArgs{geometries.address, bvh.geometryCount, bvh.controlPointCount,
                                                       bvh.motionKeyframeCount});
    // The launch spans control points in one dimension and keyframes in the other, so either being
    // 0 would leave it empty; hence the early return.
    gpu.runThreads(BuilderKernel::CopyControlPoints, bvh.controlPointCount, kSimdWidth, bvh.motionKeyframeCount);
}

void encodeCopyMotionTransforms(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GpuAddress structure) {
    if (!bvh.isInstanceStructure() || !bvh.hasMotion) {
        return;
    }
    const bool countOnGpu = bvh.leafKind == BVHLeafKind::IndirectInstance;
    const MotionTransformCopyArgs arguments{
        .transforms = bvh.motionTransformBufferAddress,
        .count = countOnGpu ? bvh.motionTransformCountBufferAddress : gpu.put(bvh.motionTransformCount).address,
        .stride = narrow<uint32_t>(bvh.motionTransformStride),
        .transformSize = bvh.motionTransformSize(),
        .isPacked = bvh.motionTransformType == NYQTransformType::PackedFloat4x3,
        .isRowMajor = bvh.hasRowMajorInstances(),
    };
    gpu.bind(kCopyStructure, structure);
    gpu.bind(kCopySectionOffset, structure + offsetof(BVHHeader, payloadSection));
    gpu.bindValue(kCopyTransforms, arguments);
    if (bvh.motionTransformCount != 0) {
        gpu.runThreads(BuilderKernel::CopyMotionTransforms, bvh.motionTransformCount, kSimdWidth);
    }
}

}  // namespace ZQV
