// Validates tensor descriptors, and makes tensors in buffers.
#include "hardware/texture/zqvs_tensor_state.h"
#include "support/zqvs_math.h"

#include <nyxel/buffer.h>
#include <nyxel/device.h>
#include <nyxel/tensor.h>

namespace nyxel {
namespace {

using ZQV::CheckedSize;
using ZQV::TensorStateFields;

/// So few that each dimension and byte stride fits into its 48-bit field in the GPU's tensor state.
constexpr uint64_t kMaxElements = uint64_t{1} << 42;

// Returns false so that a validator can report and fail in one statement.
bool refuse(Ref<NYQError>* error, const char* reason) {
    setError(error, NYQTensorDomain, ZQV::toUnderlying(NYQTensorError::InvalidDescriptor), reason);
    return false;
}

}  // namespace

bool NYQTensorDescriptor::validateWithDevice(const NYQDevice&, Ref<NYQError>* error) const {
    if (dimensions.rank() > NYQTensorExtents::kMaxRank) {
        return refuse(error, "A tensor has at most 16 dimensions");
    }
    if (ZQV::tensorDataTypeOf(dataType) == ZQV::ZQVTensorDataType::Invalid) {
        return refuse(error, "The data type is not one that a tensor can have");
    }
    // Starting at 1 gives a tensor of rank 0 one element, while an extent of 0 makes the product
    // 0.
    CheckedSize elements = 1;
    for (const uint64_t extent : dimensions.extents()) {
        elements *= extent;
    }
    if (elements.value() == 0u || !elements.fitsIn(kMaxElements)) {
        return refuse(error, "The dimensions are empty or too large");
    }
    if (resourceIndex >= kResourceIndexLimit) {
        return refuse(error, "The resource index is too large");
    }
    return true;
}

// The descriptor's own checks come first because the rest relies on them: the data type must have
// a bit size, and no dimension may be 0, or subtracting 1 from it would wrap around.
bool NYQTensorDescriptor::validateWithBuffer(const NYQBuffer& buffer, uint64_t offset, Ref<NYQError>* error) const {
    if (!validateWithDevice(*buffer.device(), error)) {
        return false;
    }
    if (!strides || strides->rank() != dimensions.rank()) {
        return refuse(error, "A tensor over a buffer needs a stride for each dimension");
    }
    const ZQV::ZQVTensorDataType type = ZQV::tensorDataTypeOf(dataType);
    const unsigned bits = TensorStateFields::bitSize(type);
    // Elements narrower than a byte count as one byte here, so they allow any offset, while 16-bit
    // elements need an even one.
    if (offset % ZQV::divideRoundingUp(bits, 8) != 0) {
        return refuse(error, "The offset is not a multiple of the element size");
    }
    // Counts the elements from the first to the last one addressed. If storedStride() keeps the
    // strides 1 and 8 as they are, a 4 x 3 tensor spans 1 + 3 * 1 + 2 * 8 = 20 elements, which
    // take 40 bytes at 16 bits each.
    CheckedSize spanned = 1;
    for (unsigned dimension = 0; dimension < dimensions.rank(); ++dimension) {
        const uint64_t stride = (*strides)[dimension];
        // Testing the limit first keeps the product with `bits` from overflowing. Only the
        // innermost stride may be a fraction of a byte: in an outer dimension, a stride of 3
        // elements of 4 bits would be 12 bits and is refused.
        if (stride > kMaxElements || (dimension != 0 && stride * bits % 8 != 0)) {
            return refuse(error, "A stride is too large or not a whole number of bytes");
        }
        spanned += CheckedSize(dimensions[dimension] - 1) * TensorStateFields::storedStride(type, dimension, stride);
    }
    // The offset is compared first because the subtraction would wrap around otherwise. Sizes are
    // compared in bits since the elements need not fill whole bytes.
    if (offset > buffer.length() || !(spanned * bits).fitsIn((buffer.length() - offset) * 8)) {
        return refuse(error, "The tensor does not fit in the buffer");
    }
    return true;
}

// Default-constructed extents are passed on if the descriptor has no strides.
Ref<NYQTensor> NYQBuffer::newTensorWithDescriptor(const NYQTensorDescriptor& descriptor, uint64_t offset,
                                                  Ref<NYQError>* error) {
    return device()->newTensorWithBuffer(*this, descriptor, offset, descriptor.strides.value_or(NYQTensorExtents()),
                                         error);
}

}  // namespace nyxel
