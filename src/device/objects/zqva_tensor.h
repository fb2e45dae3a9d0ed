// Tensors. Each has a state record in the device's tensor heap, where shaders find it by its resource index.
#pragma once

#include "hardware/texture/zqvs_tensor_state.h"
#include "memory/zqva_mempool.h"
#include "platform/travik/resources/tensor.h"

namespace ZQV {

class Device;

/// Where a tensor's elements are. Strides and the offset count elements.
struct Tensor {
    /// The layout of a tensor whose buffer the driver makes. The descriptor must be valid.
    static Tensor dense(const NYQTensorDescriptor& descriptor);

    unsigned bitsPerElement() const { return TensorStateFields::bitSize(dataType); }
    uint64_t elementIndex(const NYQTensorExtents& position) const;
    /// The size of the slice. If the tensor is a scalar, this is always one element.
    std::span<const uint64_t> boxOf(const NYQTensorSlice& slice) const {
        return dimensions.rank() != 0 ? slice.dimensions.extents() : dimensions.extents();
    }
    /// Whether the slice lies inside the tensor. Dimensions beyond the tensor's own do not matter.
    bool contains(const NYQTensorSlice& slice) const;
    /// The length of the outermost dimension times its stride, which includes padding.
    uint64_t sizeInBytes() const;

    ZQVTensorDataType dataType;
    NYQTensorExtents dimensions;
    NYQTensorExtents strides;
    uint64_t offset = 0;
    GpuAddress gpuAddress = 0;  ///< The start of the storage. The first element lies `offset` elements behind it.
    std::byte* cpuAddress = nullptr;
};

class ZQVQ7TFamilyTensor final : public TravikNyxelTensor {
public:
    // The descriptor must be valid. Null if there is no memory.
    static Ref<ZQVQ7TFamilyTensor> create(Device& device, const NYQTensorDescriptor& descriptor);
    static Ref<ZQVQ7TFamilyTensor> create(Device& device, NYQBuffer& buffer, const NYQTensorDescriptor& descriptor,
                                          uint64_t byteOffset);
    /// Null if no tensor has that index.
    static Ref<NYQTensor> find(Device& device, uint64_t resourceIndex);
    static NYQSizeAndAlign sizeAndAlign(const NYQTensorDescriptor& descriptor);

    const Tensor& impl() const { return _impl; }

    NYQTensorExtents dimensions() const override { return _impl.dimensions; }
    NYQTensorDataType dataType() const override { return interfaceDataTypeOf(_impl.dataType); }
    NYQTensorUsage usage() const override { return _usage; }
    uint32_t resourceIndex() const override { return slot_.first(); }
    std::optional<NYQTensorExtents> strides() const override;
    NYQBuffer* buffer() const override { return ownsStorage_ ? nullptr : storage(); }
    NYQBuffer* internalNYQBuffer() const override { return ownsStorage_ ? storage() : nullptr; }
    uint64_t bufferOffset() const override { return TensorStateFields::byteOffset(_impl.dataType, _impl.offset); }

    void replaceSlice(const NYQTensorSlice& slice, const void* bytes, const NYQTensorExtents& strides) override;
    void getBytes(void* bytes, const NYQTensorExtents& strides, const NYQTensorSlice& slice) const override;

private:
    ZQVQ7TFamilyTensor(const Tensor& layout, NYQTensorUsage usage, bool ownsStorage)
        : _impl(layout), _usage(usage), ownsStorage_(ownsStorage) {}
    ~ZQVQ7TFamilyTensor() override;

    bool publish(Device& device, NYQBuffer& storage, uint32_t resourceIndex);
    /// Whether the CPU can copy the slice to or from `bytes`. If not, tells the application by sys::reportFailure().
    bool canCopy(const NYQTensorSlice& slice, const void* bytes) const;

    Tensor _impl;
    const NYQTensorUsage _usage;
    const bool ownsStorage_;
    Mempool::RangeAllocation slot_;
    WeakRef<NYQTensor> self_{this};  ///< For find(): the tensor heap keeps a pointer to this.
};

}  // namespace ZQV
