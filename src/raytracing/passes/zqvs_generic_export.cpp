/*
 * Exports a structure by walking its tree on the GPU, level by level, into the buffers that the
 * descriptor names. The CPU doesn't know the tree's size, so it encodes a fixed number of rounds,
 * and the counters in ExportState, which kernels write, set the size of later launches. Leaves and
 * geometries follow the rounds, then two sections are copied unchanged. ExportFinish comes last,
 * because it reads exported data.
 */
#include "raytracing/passes/zqvs_generic_export.h"

#include "raytracing/dispatch/zqvs_utility_passes.h"
#include "raytracing/layout/zqvs_bvh_format.h"

namespace ZQV {
namespace {

enum ExportSlot : uint32_t { kExportStructure = 7, kExportVersion, kExportState, kExportFirstBuffer };

/// One round for each level of the deepest possible tree. Rounds below a tree's leaves launch no threads.
constexpr uint32_t kExportRounds = 31;

/// Counters that the export's kernels write. They decide how many threads later kernels have.
struct ExportState {
    // The kernels find the counters by their byte offsets: 8 for nodesToVisit, 16 for
    // nodesToWrite, 20 for leaves and 44 for geometries. The reserved words hold these places, so
    // they can't be dropped or reordered.
    uint32_t reserved0[2];
    uint32_t nodesToVisit;
    uint32_t reserved12;
    uint32_t nodesToWrite;
    uint32_t leaves;
    uint32_t reserved24[5];
    uint32_t geometries;
};
static_assert(offsetof(ExportState, geometries) == 44 && sizeof(ExportState) == 48);

/// A section that is exported unchanged. Its element count lies in the geometry section, at `countOffset`.
struct ExportedSection {
    uint64_t countOffset;
    uint32_t countSize;
    uint64_t sectionOffsetWord;
    uint32_t elementSize;
};

constexpr ExportedSection kExportedPrimitiveData{offsetof(BVHGeometryHeader, primitiveDataWords), sizeof(uint64_t),
                                                 offsetof(BVHHeader, payloadSection), sizeof(uint32_t)};
constexpr ExportedSection kExportedControlPoints{offsetof(BVHGeometryHeader, controlPointCount), sizeof(uint32_t),
                                                 offsetof(BVHHeader, controlPointSection), kControlPointBytes};

// Copies in two steps, because only the GPU can read how long the section is: first the element
// count goes from the geometry section to a small record, then that record sets the length of the
// real copy. A destination that isn't set skips both.
void exportSection(BuilderDispatcher& gpu, GpuAddress structure, const ExportedSection& section,
                   const NYQBufferAndOffset& destination, GpuAddress zero) {
    if (!destination.isSet()) {
        return;
    }
    const BuilderView count = gpu.newRecord<uint64_t>(KernelAccess::ReadWrite);
    encodeStridedCopy(
        gpu, {structure + section.countOffset, structure + offsetof(BVHHeader, geometrySection), section.countSize},
        {count.address, zero, section.countSize}, KnownCount{1}, section.countSize);
    // Here the count comes from the record at execution time, while the copy above has a count of
    // one that the CPU knows.
    encodeStridedCopy(gpu, {structure, structure + section.sectionOffsetWord, section.elementSize},
                      {destination.address(), zero, section.elementSize}, CountInMemory{count}, section.elementSize);
}

}  // namespace

void encodeWriteGenericBVHStructures(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                     const NYQGenericBVHDescriptor& descriptor) {
    // Binds the first `count` target buffers to consecutive slots from kExportFirstBuffer, which
    // is 10, so buffer 2 goes to slot 12. The order of descriptor.buffers() therefore decides
    // which buffer a kernel sees in which slot.
    const auto bindTargets = [&](size_t count) {
        gpu.bindBuffer(kExportStructure, &structure.buffer(), structure.bufferOffset());
        for (uint32_t i = 0; i < count; ++i) {
            const NYQBufferAndOffset& target = *descriptor.buffers()[i];
            gpu.bindBuffer(kExportFirstBuffer + i, target.buffer.get(), target.offset);
        }
    };
    const BuilderView state = gpu.newRecord<ExportState>(KernelAccess::ReadWrite);
    const auto runCounted = [&](BuilderKernel kernel, size_t counter) {
        gpu.dispatchWithIndirectThreadCountExtended(kernel, state.from(counter));
    };
    // Closes one level and opens the next. It runs once before the first round and again at the
    // end of each round, so a round finds its counters prepared.
    const auto nextLevel = [&] {
        gpu.runOneThread(BuilderKernel::ExportEndLevel);
        gpu.runOneThread(BuilderKernel::ExportBeginLevel);
    };

    bindTargets(descriptor.buffers().size());
    gpu.bind(kExportState, state);
    gpu.bindValue(kExportVersion, descriptor.version);
    gpu.runOneThread(kernelForVersion(BuilderKernel::ExportHeader, descriptor.version));
    nextLevel();
    for (uint32_t round = 0; round < kExportRounds; ++round) {
        gpu.bindValue(kExportVersion, descriptor.version);
        runCounted(BuilderKernel::ExportVisitNodes, offsetof(ExportState, nodesToVisit));
        gpu.runOneThread(BuilderKernel::ExportCountNodes);
        runCounted(BuilderKernel::ExportInnerNodes, offsetof(ExportState, nodesToWrite));
        nextLevel();
    }
    runCounted(kernelForVersion(BuilderKernel::ExportLeaves, descriptor.version), offsetof(ExportState, leaves));
    runCounted(BuilderKernel::ExportGeometries, offsetof(ExportState, geometries));

    // The copies take an address of an offset word for source and destination alike. The
    // destinations have no such word, so they share one that holds zero.
    const GpuAddress zero = newZeroOffset(gpu);
    exportSection(gpu, structure.gpuAddress(), kExportedPrimitiveData, descriptor.perPrimitiveDataBuffer, zero);
    exportSection(gpu, structure.gpuAddress(), kExportedControlPoints, descriptor.controlPointBuffer, zero);

    // ExportFinish reads the exported header and inner nodes, whose bindings exportSection() may have replaced.
    bindTargets(2);
    gpu.runOneThread(BuilderKernel::ExportFinish);
}

}  // namespace ZQV
