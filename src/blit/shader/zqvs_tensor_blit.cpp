// Copies a slice of one tensor into a slice of another, which may have another shape.
#include "blit/shader/zqvs_blit_context.h"
#include "device/objects/zqva_tensor.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "support/zqvs_diagnostics.h"

#include <numeric>

namespace ZQV {
namespace {

enum TensorSide : size_t { kSourceTensor, kDestinationTensor };

const Tensor& layoutOf(const NYQTensor& tensor) {
    return static_cast<const ZQVQ7TFamilyTensor&>(tensor).impl();
}

BufferPosition firstElementOf(const NYQTensor& tensor) {
    return {layoutOf(tensor).gpuAddress + tensor.bufferOffset(), &tensor};
}

/// What one thread copies: one element, or several that share bytes.
struct TensorUnit {
    uint32_t elementBits;
    uint32_t bytes;
    uint32_t elements = 8 * bytes / elementBits;
};

/// Whether each row of the slice consists of whole units, at addresses that the GPU can access.
bool hasWholeUnits(const NYQTensor& object, const NYQTensorSlice& slice, TensorUnit unit) {
    const Tensor& tensor = layoutOf(object);
    if (slice.dimensions.rank() == 0) {
        return unit.bytes == 1;
    }
    const uint64_t end = slice.origin[0] + slice.dimensions[0];
    // A tensor's rows begin at whole bytes, so a row's last byte can be copied whole even if elements don't fill it.
    const bool endsWhole = end % unit.elements == 0 || (unit.bytes == 1 && end == tensor.dimensions[0]);
    uint64_t offsets = firstElementOf(object).address;
    for (size_t i = 1; i < slice.dimensions.rank(); ++i) {
        offsets |= tensor.strides[i] * unit.elementBits / 8;
    }
    return slice.origin[0] % unit.elements == 0 && endsWhole && offsets % unit.bytes == 0;
}

/// How much each thread can copy between the slices. Empty if a thread would have to write a part of a byte.
std::optional<TensorUnit> unitOf(const NYQTensor& destination, const NYQTensorSlice& destinationSlice,
                                 const NYQTensor& source, const NYQTensorSlice& sourceSlice) {
    const ZQVTensorDataType type = layoutOf(source).dataType;
    const uint32_t bits = TensorStateFields::bitSize(type);
    if (bits >= 8) {
        return TensorUnit{bits, TensorStateFields::alignment(type)};
    }
    for (const uint32_t bytes : {TensorStateFields::alignment(type), 4u, 2u, 1u}) {
        const TensorUnit unit{bits, bytes};
        const bool haveEqualRows = destinationSlice.dimensions[0] == sourceSlice.dimensions[0];
        if (hasWholeUnits(destination, destinationSlice, unit) && hasWholeUnits(source, sourceSlice, unit) &&
            (haveEqualRows || (destinationSlice.dimensions[0] | sourceSlice.dimensions[0]) % unit.elements == 0)) {
            return unit;
        }
    }
    return std::nullopt;
}

/// Whether the number of elements fits in 64 bits.
bool isCountable(const NYQTensorSlice& slice) {
    CheckedSize elements = 1;
    for (const uint64_t extent : slice.dimensions.extents()) {
        elements *= extent;
    }
    return elements.value().has_value();
}

/// Describes the slice to the GPU program. Returns how many `unit`s the slice has, or 0 if it doesn't suit the tensor.
uint64_t describeSlice(TensorBlitRecord& record, TensorSide side, const Tensor& tensor, const NYQTensorSlice& slice,
                       TensorUnit unit) {
    const size_t rank = slice.dimensions.rank();
    if (rank > NYQTensorExtents::kMaxRank || (rank == 0 && tensor.dimensions.rank() != 0)) {
        return 0;
    }
    record.ranks[side] = std::max<uint32_t>(narrow<uint32_t>(rank), 1);
    record.unitsUpTo[side][0] = record.byteStrides[side][0] = 1;

    uint64_t units = 1;
    for (size_t i = 0; i < rank; ++i) {
        const uint64_t perUnit = i == 0 ? unit.elements : 1;
        units *= divideRoundingUp(slice.dimensions[i], perUnit);
        record.origins[side][i] = slice.origin[i] / perUnit;
        record.unitsUpTo[side][i] = units;
        record.byteStrides[side][i] = tensor.strides[i] * perUnit * unit.elementBits / 8;
    }
    return units;
}

/// The dimension along which a slice is cut in two if it is too large for one dispatch: the outermost dimension that
/// has more than one element.
struct CuttableDimension {
    explicit CuttableDimension(const NYQTensorSlice& slice) : index(slice.dimensions.rank()) {
        while (--index > 0 && slice.dimensions[index] == 1) {
        }
        for (size_t i = 0; i < index; ++i) {
            stepElements *= slice.dimensions[i];
        }
    }

    NYQTensorSlice part(const NYQTensorSlice& slice, uint64_t begin, uint64_t end) const {
        std::array origin = slice.origin.tensorExtentsInternal();
        std::array dimensions = slice.dimensions.tensorExtentsInternal();
        origin[index] += begin;
        dimensions[index] = end - begin;
        const size_t rank = slice.dimensions.rank();
        return {NYQTensorExtents(std::span(origin).first(rank)), NYQTensorExtents(std::span(dimensions).first(rank))};
    }

    size_t index;
    uint64_t stepElements = 1;
};

}  // namespace

bool BlitContext::copyTensor(const NYQTensor& destination, const NYQTensorSlice& destinationSlice,
                             const NYQTensor& source, const NYQTensorSlice& sourceSlice) {
    if (!isCountable(sourceSlice) || !isCountable(destinationSlice)) {
        ZQV_ERROR("Cannot copy a tensor slice of 2^64 elements or more");
        return false;
    }
    const std::optional<TensorUnit> unit = unitOf(destination, destinationSlice, source, sourceSlice);
    if (!unit) {
        ZQV_ERROR("Cannot copy a tensor slice that shares a byte with other elements");
        return false;
    }
    TensorBlitRecord record{.unitBytes = unit->bytes};
    const uint64_t units = describeSlice(record, kSourceTensor, layoutOf(source), sourceSlice, *unit);
    if (units == 0 || describeSlice(record, kDestinationTensor, layoutOf(destination), destinationSlice, *unit) == 0) {
        return true;
    }
    if (units > UINT32_MAX) {
        return copyTensorInHalves(destination, destinationSlice, source, sourceSlice, unit->elements);
    }
    record.largerRank = std::ranges::max(record.ranks);

    waitForTrackedBlits();
    const ComputeContext::DriverKernelScope scope(
        compute_, findOrCreateTensorBlitPipeline(compute_.device, TensorBlitProgramKey()));
    bindMemory(UberBlitSlots::kSource, firstElementOf(source));
    bindMemory(UberBlitSlots::kDestination, firstElementOf(destination));
    compute_.bindRecord(UberBlitSlots::kRecord, record);
    dispatchRow(narrow<uint32_t>(units));
    barrierIfConcurrent();
    return true;
}

/// Copies the slices in two parts, as thread counts have 32 bits. Both slices are cut after the same number of
/// elements.
bool BlitContext::copyTensorInHalves(const NYQTensor& destination, const NYQTensorSlice& destinationSlice,
                                     const NYQTensor& source, const NYQTensorSlice& sourceSlice,
                                     uint64_t unitElements) {
    const CuttableDimension to(destinationSlice), from(sourceSlice);
    const uint64_t toExtent = destinationSlice.dimensions[to.index];
    const uint64_t fromExtent = sourceSlice.dimensions[from.index];
    const uint64_t total = from.stepElements * fromExtent;

    const auto commonMultiple = [](uint64_t a, uint64_t b) {
        uint64_t multiple;
        return __builtin_mul_overflow(a / std::gcd(a, b), b, &multiple) ? UINT64_MAX : multiple;
    };
    const uint64_t step = commonMultiple(commonMultiple(to.stepElements, from.stepElements), unitElements);
    const uint64_t cut = std::max(total / 2 / step * step, step);
    if (cut >= total || cut >= to.stepElements * toExtent) {
        ZQV_ERROR("Cannot copy a tensor slice of %lu elements into one of so different a shape", total);
        return false;
    }
    const uint64_t toCut = cut / to.stepElements, fromCut = cut / from.stepElements;
    return copyTensor(destination, to.part(destinationSlice, 0, toCut), source, from.part(sourceSlice, 0, fromCut)) &&
           copyTensor(destination, to.part(destinationSlice, toCut, toExtent), source,
                      from.part(sourceSlice, fromCut, fromExtent));
}

}  // namespace ZQV
