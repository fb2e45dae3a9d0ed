// Pairs adjacent triangles, which then share a leaf. Two passes for each geometry write four indices per leaf.
#include "raytracing/passes/zqvs_build_inputs.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

enum PairingSlot : uint32_t { kPairingArguments = 5, kPairingCount = 6 };

// Bound as raw bytes, so order and sizes are fixed. The reserved members take up room explicitly:
// eight addresses fill bytes 0 to 63, reserved64 follows, and geometryIndex lands at 112 as
// asserted below.
struct TrianglePairingArgs {
    GpuAddress indices;
    GpuAddress vertices;
    GpuAddress area1;
    GpuAddress area3;
    GpuAddress area4;
    GpuAddress pairedIndices;
    GpuAddress counters;
    GpuAddress transform;
    uint64_t reserved64 = 0;
    GpuAddress area2;
    GpuAddress workCounter;
    GpuAddress area6;
    uint64_t firstPrimitive;
    uint64_t outputOffset;
    uint32_t geometryIndex;
    uint32_t reserved116 = 0;
    uint32_t sourceIndexSize;
    uint32_t outputIndexSize;
    uint32_t vertexStride;
    uint32_t bucketSize;
    uint32_t vertexFormat;
    uint8_t verticesMove[2];
    uint8_t transformIsRowMajor;
    uint8_t reserved143 = 0;
};
static_assert(offsetof(TrianglePairingArgs, geometryIndex) == 112 && sizeof(TrianglePairingArgs) == 144);

}  // namespace

TrianglePairingAddresses::TrianglePairingAddresses(const BuildInputs& inputs, const TrianglePairingScratch& entries)
    : counters(inputs.pairingCounters),
      area1(inputs.scratch.address(entries.pairingArea1)),
      area2(inputs.scratch.address(entries.pairingArea2)),
      area3(inputs.scratch.address(entries.pairingArea3)),
      area4(inputs.scratch.address(entries.pairingArea4)),
      pairedIndices(inputs.scratch.address(entries.pairedIndices)),
      area6(inputs.scratch.address(entries.pairingArea6)) {}

// Redirects each record to the paired indices once its passes are encoded. It must run only once
// on the same records, because a second run would take its own output as input.
void encodeTrianglePairingForBvh(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GeometryRecords geometries,
                                 const TrianglePairingAddresses& addresses) {
    if (!bvh.pairsTriangles()) {
        return;
    }
    const bool verticesMove = bvh.hasMotion || bvh.isRefittable();
    uint64_t outputOffset = 0;
    for (uint32_t index = 0; index < bvh.geometryCount; ++index) {
        GeometryRecord& geometry = geometries[index];
        const uint32_t triangles = geometry.primitiveCount;
        // An empty geometry keeps its record and takes no output room. Going on would also make 3
        // * 0 - 1 wrap around below.
        if (triangles == 0) {
            continue;
        }
        const HeldResources::Scope held = gpu.beginLaunches();
        const uint32_t sourceSize = GeometryRecord::kIndexSize.get(geometry.indexSizes);
        // Indexed triangles keep their index size. Others number their vertices themselves, so the
        // largest index decides: 100 triangles reach 299, too large for one byte. The 64-bit
        // factor prevents overflow.
        const uint32_t outputSize = sourceSize != 0 ? sourceSize : std::min(byteWidthOf(3ull * triangles - 1), 4u);
        const bool many = triangles >= 8192;
        const uint32_t bucketSize = many ? 1024 : 32;
        const TrianglePairingArgs arguments{
            .indices = geometry.indices,
            .vertices = geometry.vertices,
            .area1 = addresses.area1,
            .area3 = addresses.area3,
            .area4 = addresses.area4,
            .pairedIndices = addresses.pairedIndices,
            .counters = addresses.counters,
            .transform = geometry.transform,
            .area2 = addresses.area2,
            .workCounter = gpu.newRecord<uint32_t>(KernelAccess::ReadWrite).address,
            .area6 = addresses.area6,
            .firstPrimitive = geometry.firstPrimitive,
            .outputOffset = outputOffset,
            .geometryIndex = index,
            .sourceIndexSize = sourceSize,
            .outputIndexSize = outputSize,
            .vertexStride = geometry.vertexStride,
            .bucketSize = bucketSize,
            .vertexFormat = geometry.vertexFormat,
            .verticesMove = {verticesMove, verticesMove},
            .transformIsRowMajor = geometry.transformIsRowMajor,
        };
        gpu.bindValue(kPairingArguments, arguments);
        gpu.bindValue(kPairingCount, uint64_t{triangles});
        // Rounding up can start more threads than there are triangles, so the exact number is
        // bound separately above.
        gpu.runThreads(BuilderKernel::FindSharedEdges, alignUp(triangles, kSimdWidth),
                       gpu.maxThreadgroupSize(BuilderKernel::FindSharedEdges));
        // The pairing pass must not start before the shared edges are written.
        gpu.barrier();
        // Each bucket gets one threadgroup of kSimdWidth threads: 100 triangles in buckets of 32
        // make 4 groups.
        gpu.runThreads(many ? BuilderKernel::PairManyTriangles : BuilderKernel::PairFewTriangles,
                       divideRoundingUp(triangles, bucketSize) * kSimdWidth, kSimdWidth);

        // Must follow the filling of arguments, which needs the old indices. The record keeps them
        // as sourceIndices.
        geometry.sourceIndices = std::exchange(geometry.indices, addresses.pairedIndices + outputOffset);
        geometry.indexSizes =
            static_cast<uint8_t>(GeometryRecord::kSourceIndexSize(sourceSize) | GeometryRecord::kIndexSize(outputSize));
        // Advances only after this geometry's offset was used, so outputs lie one behind the
        // other.
        outputOffset += pairedIndexBytes(triangles, outputSize);
    }
    // Makes later work wait for the last pairing pass, which the barrier inside the loop does not
    // cover.
    gpu.barrier();
}

}  // namespace ZQV
