// Copies a slice of one tensor into a slice of another, which may have another shape.
#include "blit/shader/zqvs_blit_context.h"
#include "device/objects/zqva_tensor.h"
#include "programs/driver/zqvs_driver_pipelines.h"

namespace ZQV {
namespace {

enum TensorSide : size_t { kSourceTensor, kDestinationTensor };

/// The source's type says how both sides are moved.
struct TensorUnit {
    explicit TensorUnit(ZQVTensorDataType type)
        : elementBits(TensorStateFields::bitSize(type)),
          bytes(TensorStateFields::alignment(type)),
          elements(8 * bytes / elementBits) {}

    uint32_t elementBits;
    uint32_t bytes;
    uint32_t elements;
};

/// The units in the slice. 0 for one that is empty, or that has no rank or too great a one for its tensor.
uint64_t describeSlice(TensorBlitRecord& record, TensorSide side, const Tensor& tensor, const NYQTensorSlice& slice,
                       TensorUnit unit) {
    const size_t rank = slice.dimensions.rank();
    const bool isPacked = unit.elements > 1;
    if (rank > NYQTensorExtents::kMaxRank || (rank == 0 && tensor.dimensions.rank() != 0)) {
        return 0;
    }
    record.ranks[side] = std::max<uint32_t>(static_cast<uint32_t>(rank), 1);
    record.unitsUpTo[side][0] = record.byteStrides[side][0] = 1;

    uint64_t elements = 1;
    for (size_t i = 0; i < rank; ++i) {
        elements *= slice.dimensions[i];
        record.origins[side][i] = slice.origin[i];
        record.unitsUpTo[side][i] = divideRoundingUp(elements, unit.elements);
        record.byteStrides[side][i] = tensor.strides[i] * unit.elementBits / 8;
    }
    if (isPacked) {
        record.byteStrides[side][0] = unit.bytes;
    }
    return divideRoundingUp(elements, unit.elements);
}

const Tensor& layoutOf(const NYQTensor& tensor) {
    return static_cast<const ZQVQ7TFamilyTensor&>(tensor).impl();
}

BufferPosition firstElementOf(const NYQTensor& tensor) {
    return {&tensor, layoutOf(tensor).gpuAddress + tensor.bufferOffset()};
}

}  // namespace

void BlitContext::copyTensor(const NYQTensor& destination, const NYQTensorSlice& destinationSlice,
                             const NYQTensor& source, const NYQTensorSlice& sourceSlice) {
    const TensorUnit unit(layoutOf(source).dataType);
    TensorBlitRecord record{.unitBytes = unit.bytes};
    const uint64_t units = describeSlice(record, kSourceTensor, layoutOf(source), sourceSlice, unit);
    if (units == 0 || describeSlice(record, kDestinationTensor, layoutOf(destination), destinationSlice, unit) == 0) {
        return;
    }
    record.largerRank = std::ranges::max(record.ranks);

    waitForTrackedBlits();
    const ComputeContext::DriverKernelScope scope(
        compute_, findOrCreateTensorBlitPipeline(compute_.device, TensorBlitProgramKey()));
    bindMemory(UberBlitSlots::kSource, firstElementOf(source));
    bindMemory(UberBlitSlots::kDestination, firstElementOf(destination));
    compute_.bindRecord(UberBlitSlots::kRecord, record);
    dispatchRow(static_cast<uint32_t>(units));
    barrierIfConcurrent();
}

}  // namespace ZQV
