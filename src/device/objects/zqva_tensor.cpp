/*
 * Makes tensors, on a buffer the driver allocates or on the caller's, and lets the CPU copy slices
 * in and out. Both forms of create() work out a layout and pass it to publish(), which binds the
 * storage, takes a heap slot and writes the state record. The slot's shadow entry points at the
 * tensor's weak reference: find() follows it, and the destructor clears it. replaceSlice() and
 * getBytes() ask canCopy() before they give the layout to copyStrided(), so that layout must have
 * the same strides as the state record.
 */
#include "device/objects/zqva_tensor.h"

#include "device/objects/zqvs_strided_copy.h"
#include "device/zqvs_device.h"
#include "platform/system/log.h"
#include "support/zqvs_math.h"

#include <numeric>

namespace ZQV {
namespace {

constexpr uint64_t kPaddedRowBits = 512;

bool padsRows(const NYQTensorDescriptor& descriptor) {
    return (descriptor.usage & NYQTensorUsageMachineLearning) != 0;
}

/// The length of the buffer that the driver makes for a tensor, in bytes.
uint64_t storageLength(const Tensor& layout, bool padded) {
    switch (layout.dimensions.rank()) {
        case 0: return layout.bitsPerElement();  // A scalar gets a byte for each bit: more than it needs, but harmless.
        // A single row has no outer stride to carry its padding, so the length itself is rounded:
        // 100 elements of 32 bits take 400 bytes, or 448 when padded.
        case 1: return alignUp(layout.sizeInBytes(), padded ? kPaddedRowBits / 8 : 1);
        default: return layout.sizeInBytes();
    }
}

}  // namespace

Tensor Tensor::dense(const NYQTensorDescriptor& descriptor) {
    const ZQVTensorDataType type = tensorDataTypeOf(descriptor.dataType);
    const uint64_t rowAlignmentBits = padsRows(descriptor) ? kPaddedRowBits : TensorStateFields::alignment(type) * 8;
    const size_t rank = descriptor.dimensions.extents().size();
    std::array<uint64_t, NYQTensorExtents::kMaxRank> strides{1};
    for (size_t i = 1; i < rank; ++i) {
        const CheckedSize row = CheckedSize(strides[i - 1]) * descriptor.dimensions[i - 1];
        // The alignment is turned from bits into elements. With padding, 16-bit elements align to
        // 512 / 16 = 32, so a row of 100 gets a stride of 128. An overflow becomes UINT64_MAX, so
        // that sizeInBytes() overflows too, if no length is 0, and does not return a small wrapped
        // number.
        strides[i] = row.alignedUp(rowAlignmentBits / TensorStateFields::bitSize(type)).value().value_or(UINT64_MAX);
    }
    return {type, descriptor.dimensions, NYQTensorExtents(std::span(strides).first(rank))};
}

uint64_t Tensor::elementIndex(const NYQTensorExtents& position) const {
    const auto& steps = strides.tensorExtentsInternal();
    // The offset is the sum's starting value: with offset 10 and strides 1 and 128, position (3,
    // 2) is element 10 + 3 + 256 = 269.
    return std::inner_product(steps.begin(), steps.end(), position.tensorExtentsInternal().begin(), offset);
}

bool Tensor::contains(const NYQTensorSlice& slice) const {
    for (size_t i = 0; i < dimensions.rank(); ++i) {
        // A slice with fewer dimensions than the tensor is one element long in the others, so its
        // origin is checked there too. A scalar has no dimensions to check and accepts every
        // slice.
        const uint64_t length = i < slice.dimensions.rank() ? slice.dimensions[i] : 1;
        if (!rangeFits(slice.origin[i], length, dimensions[i])) {
            return false;
        }
    }
    return true;
}

uint64_t Tensor::sizeInBytes() const {
    const size_t rank = dimensions.extents().size();
    const CheckedSize elements = rank == 0 ? 1 : CheckedSize(dimensions[rank - 1]) * strides[rank - 1];
    const std::optional<uint64_t> bits = (elements * bitsPerElement()).value();
    return bits ? divideRoundingUp(*bits, 8) : UINT64_MAX;
}

NYQSizeAndAlign ZQVQ7TFamilyTensor::sizeAndAlign(const NYQTensorDescriptor& descriptor) {
    if (tensorDataTypeOf(descriptor.dataType) == ZQVTensorDataType::Invalid) {
        return {};
    }
    Tensor layout = Tensor::dense(descriptor);
    layout.strides = descriptor.strides.value_or(layout.strides);
    return {layout.sizeInBytes(), TensorStateFields::alignment(layout.dataType)};
}

Ref<ZQVQ7TFamilyTensor> ZQVQ7TFamilyTensor::create(Device& device, const NYQTensorDescriptor& descriptor) {
    const Tensor layout = Tensor::dense(descriptor);
    const Ref<NYQBuffer> storage = device.object.newBufferWithDescriptor(
        {.length = storageLength(layout, padsRows(descriptor)), .resourceOptions = descriptor.resourceOptions});
    auto tensor = Ref<ZQVQ7TFamilyTensor>::adopt(new ZQVQ7TFamilyTensor(layout, descriptor.usage, true));
    // If there is no buffer or publish() fails, the tensor is destroyed here. Its destructor then
    // finds slot_ empty and leaves the heap alone.
    return storage && tensor->publish(device, *storage, descriptor.resourceIndex) ? tensor : nullptr;
}

Ref<ZQVQ7TFamilyTensor> ZQVQ7TFamilyTensor::create(Device& device, NYQBuffer& buffer,
                                                   const NYQTensorDescriptor& descriptor, uint64_t byteOffset) {
    const ZQVTensorDataType type = tensorDataTypeOf(descriptor.dataType);
    // The descriptor must have strides here. The byte offset becomes a count of elements, as in 64
    // * 8 / 16 = 32 for 16-bit elements, and bufferOffset() turns it back.
    const Tensor layout{type, descriptor.dimensions, *descriptor.strides,
                        byteOffset * 8 / TensorStateFields::bitSize(type)};
    auto tensor = Ref<ZQVQ7TFamilyTensor>::adopt(new ZQVQ7TFamilyTensor(layout, descriptor.usage, false));
    return tensor->publish(device, buffer, descriptor.resourceIndex) ? tensor : nullptr;
}

bool ZQVQ7TFamilyTensor::publish(Device& device, NYQBuffer& storage, uint32_t resourceIndex) {
    if (!initWithBuffer(storage) || !(slot_ = Mempool::RangeAllocation(device.tensorHeap, 1, resourceIndex))) {
        return false;
    }
    _impl.gpuAddress = _res.programAddress;
    _impl.cpuAddress = static_cast<std::byte*>(_res.cpuAddress);
    const auto state = TensorStateFields::make(_impl.gpuAddress + bufferOffset(), _impl.dataType,
                                               _impl.dimensions.extents(), _impl.strides.extents());

    // Shaders read the strides from `state`, which stores them in whole bytes. The CPU must round them likewise.
    auto strides = _impl.strides.tensorExtentsInternal();
    for (unsigned dimension = 0; dimension < _impl.strides.rank(); ++dimension) {
        strides[dimension] = TensorStateFields::storedStride(_impl.dataType, dimension, strides[dimension]);
    }
    _impl.strides = NYQTensorExtents(std::span(strides).first(_impl.strides.rank()));
    holdDevice();
    device.telemetry.mark(Usage::TensorHandle);

    const Mempool::Entries entries = device.tensorHeap.entries();
    entries.write(slot_.first(), state);
    // The heap keeps a bare pointer, not a reference, so the entry does not keep the tensor alive.
    // If an application reuses an index, this overwrites the older tensor's entry.
    entries.shadow(slot_.first()) = &self_;
    return true;
}

ZQVQ7TFamilyTensor::~ZQVQ7TFamilyTensor() {
    if (slot_) {
        // Applications can choose resource indices, so the heap's entry may belong to a newer tensor by now.
        const Mempool::Entries entries = slot_.pool().entries();
        if (void*& shadow = entries.shadow(slot_.first()); shadow == &self_) {
            shadow = nullptr;
        }
    }
}

Ref<NYQTensor> ZQVQ7TFamilyTensor::find(Device& device, uint64_t resourceIndex) {
    const Mempool::Entries entries = device.tensorHeap.entries();
    const void* shadow = entries.contains(resourceIndex) ? entries.shadow(narrow<uint32_t>(resourceIndex)) : nullptr;
    return shadow ? static_cast<const WeakRef<NYQTensor>*>(shadow)->lock() : nullptr;
}

std::optional<NYQTensorExtents> ZQVQ7TFamilyTensor::strides() const {
    // A caller's strides come back as publish() rounded them, which may differ from those in the
    // descriptor.
    return ownsStorage_ ? std::nullopt : std::optional(_impl.strides);
}

bool ZQVQ7TFamilyTensor::canCopy(const NYQTensorSlice& slice, const void* bytes) const {
    if (!_impl.cpuAddress) {
        sys::reportFailure("The CPU cannot reach the memory of this tensor");
        return false;
    }
    if (!_impl.contains(slice)) {
        sys::reportFailure("The slice does not lie inside the tensor");
        return false;
    }
    // A null pointer is accepted only if some dimension of the box is 0, as then no element is
    // copied. A scalar's box has no dimensions, so it still needs memory.
    if (!bytes && std::ranges::count(_impl.boxOf(slice), 0) == 0) {
        sys::reportFailure("A copy to or from a tensor needs memory of the caller's");
        return false;
    }
    return true;
}

void ZQVQ7TFamilyTensor::replaceSlice(const NYQTensorSlice& slice, const void* bytes, const NYQTensorExtents& strides) {
    if (canCopy(slice, bytes)) {
        // cpuAddress is the start of the storage, and elementIndex() already adds the tensor's
        // offset. The caller's memory starts at the slice's first element, hence 0.
        copyStrided({_impl.cpuAddress, _impl.elementIndex(slice.origin), _impl.strides.tensorExtentsInternal()},
                    {static_cast<const std::byte*>(bytes), 0, strides.tensorExtentsInternal()}, _impl.boxOf(slice),
                    _impl.bitsPerElement());
    }
}

void ZQVQ7TFamilyTensor::getBytes(void* bytes, const NYQTensorExtents& strides, const NYQTensorSlice& slice) const {
    if (canCopy(slice, bytes)) {
        copyStrided({static_cast<std::byte*>(bytes), 0, strides.tensorExtentsInternal()},
                    {_impl.cpuAddress, _impl.elementIndex(slice.origin), _impl.strides.tensorExtentsInternal()},
                    _impl.boxOf(slice), _impl.bitsPerElement());
    }
}

}  // namespace ZQV
