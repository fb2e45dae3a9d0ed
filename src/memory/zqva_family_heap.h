// The application's automatic and placement heaps. The platform owns their memory and sub-allocates it.
#pragma once

#include "memory/zqva_buffer.h"
#include "platform/travik/resources/heap.h"

#include <optional>

namespace ZQV {

/// The size of a sparse page in bytes: 16 KiB if `pageSize` names no size.
inline uint32_t sparsePageBytes(NYQSparsePageSize pageSize) {
    return narrow<uint32_t>(
        std::max(NYQSparsePageSizeInBytes(pageSize), NYQSparsePageSizeInBytes(NYQSparsePageSize::Size16K)));
}

/// The options of a heap's resources: the cache and hazard tracking modes of `asked`, and the given storage mode.
NYQResourceOptions heapOptions(NYQResourceOptions asked, bool isPrivate, bool forceTracking = false);

class ZQVQ7TFamilyHeap final : public TravikNyxelHeap {
public:
    bool initWithDevice(TravikDevice& device, const NYQHeapDescriptor& descriptor, bool forceTracking);

    uint64_t maxAvailableSizeWithAlignment(uint64_t alignment) const override {
        return TravikNyxelHeap::maxAvailableSizeWithAlignment(std::max(alignment, ZQVBuffer::kMinimumAlignment));
    }

    Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options) override;
    Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options, uint64_t offset) override;
    Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor& descriptor) override;
    Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor& descriptor, uint64_t offset) override;
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) override;
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, uint64_t offset) override;
    Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(uint64_t size, std::optional<uint64_t> offset,
                                                                   uint32_t resourceIndex) override;
    Ref<NYQAccelerationStructure> newAccelerationStructureWithDescriptor(
        const NYQAccelerationStructureDescriptor& descriptor, std::optional<uint64_t> offset) override;

    /// A piece of the heap's memory, at `offset` or where the heap chooses.
    Ref<TravikSubResource> newSubResource(uint64_t length, uint64_t alignment, std::optional<uint64_t> offset);
    Ref<ZQVQ7TFamilyBuffer> newBuffer(const BufferRequest& request, std::optional<uint64_t> offset);

private:
    ~ZQVQ7TFamilyHeap() override;

    void emitHeapResourceInfoSignpost(const char* action) const;
};

}  // namespace ZQV
