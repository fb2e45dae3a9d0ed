/*
 * Gathers what the kernels of a build need to know before they run: GPU addresses of scratch
 * entries, a record of the instance inputs, the header's version word and the threadgroup memory
 * for leaves. It encodes no GPU work; the results follow from the descriptor, the inputs and the
 * scratch layout. The scratch bases are fixed when ScratchAddresses is constructed, so the
 * allocator's temporary size must be final by then.
 */
#include "raytracing/passes/zqvs_build_inputs.h"

#include "raytracing/layout/zqvs_bvh_format.h"
#include "support/zqvs_math.h"

namespace ZQV {

// Aligns the sum of address and offset, not the offset alone, so the temporaries are aligned
// whatever the scratch buffer's own address is. The persistent area starts where the temporaries
// end.
ScratchAddresses::ScratchAddresses(const ScratchAllocator& allocator, GpuAddress structure, GpuAddress scratchBuffer,
                                   uint64_t scratchOffset)
    : structure_(structure),
      temporaries_(alignUp(scratchBuffer + scratchOffset, ScratchAllocator::kAlignment)),
      persistent_(temporaries_ + allocator.temporaryBytes()) {}

GpuAddress ScratchAddresses::address(const ScratchEntry& entry) const {
    if (!entry.allocated) {
        return 0;
    }
    if (entry.member == ScratchMember::Structure) {
        return structure_ + entry.offset;
    }
    return (entry.area == ScratchArea::Persistent ? persistent_ : temporaries_) + entry.offset;
}

InstanceInputsRecord InstanceInputsRecord::of(const BuildInputs& inputs) {
    return {.descriptors = inputs.bvh.instanceDescriptorBufferAddress,
            .resourceIndices = inputs.instances.resourceIndices.address,
            .addresses = inputs.instances.addresses.address,
            .descriptorStride = narrow<uint32_t>(inputs.bvh.instanceDescriptorStride),
            .extendedLimitsMask = inputs.bvh.extendedLimitsMask(),
            .count = inputs.bvh.instanceCountBufferAddress};
}

uint32_t InstanceInputsRecord::descriptorLayoutOf(const BVHDescriptor& bvh) {
    switch (bvh.instanceDescriptorType) {
        case NYQAccelerationStructureInstanceDescriptorType::Indirect: return 1;
        case NYQAccelerationStructureInstanceDescriptorType::UserID: return 2;
        default: return 0;
    }
}

uint32_t versionWordOf(const BVHDescriptor& bvh) {
    return kBvhVersion | (bvh.pairsTriangles() ? BVHHeader::kPairedTriangles : 0) |
           (bvh.isInstanceStructure() ? BVHHeader::kInstances : 0);
}

// Takes the largest of the needs, not their sum. With deduplication, non-plain leaves and 8
// primitives per node, 96 * 8 = 768 gives way to the table's 0x1FC0 = 8128 bytes, and QTBs round
// that up to 8192.
uint16_t leafThreadgroupMemoryLength(const BVHDescriptor& bvh) {
    const bool deduplicates = bvh.isVertDeduplicationOnPositionEnabled();
    const uint32_t vertexTable = deduplicates ? 0x1FC0 : 0x10C0;
    uint32_t bytes = 96u * bvh.maxPrimitivesPerInnerNode;
    if (bvh.getPrimLeafEncodingMode() != PrimLeafEncodingMode::kPlainLeaves) {
        bytes = std::max(bytes, vertexTable);
    }
    if (bvh.isQTBEnabled() && (deduplicates || !bvh.getForceNonIndexedFallback())) {
        bytes = std::max(bytes, alignUp(vertexTable, 256));
    }
    return narrow<uint16_t>(bytes);
}

}  // namespace ZQV
