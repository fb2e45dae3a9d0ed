// The platform's buffer. It is the base of the driver's buffers, and is used directly for plain GPU memory.
#pragma once

#include "platform/travik/resources/resource.h"

namespace nyxel {

class TravikNyxelBuffer : public TravikResource<NYQBuffer> {
public:
    bool initWithDevice(TravikDevice& device, NYQResourceOptions options, const TravikResourceArgs& args);
    /// Uses the caller's memory if `request` has any, or else new memory. The memory may be larger than `length`.
    bool initWithDevice(TravikDevice& device, uint64_t length, const TravikMemoryRequest& request,
                        const TravikResourceArgs& args);
    /// Reserves addresses for the buffer and, from the next page on, for the map of its resident pages.
    bool initPlacementSparse(TravikDevice& device, const TravikMemoryRequest& request, NYQSparsePageSize pageSize,
                             uint64_t residencyBytes, const TravikResourceArgs& args);
    bool initWithAddressRanges(TravikDevice& device, std::span<const NYQAddressRange> ranges,
                               const TravikMemoryRequest& request, const TravikResourceArgs& args);
    bool initWithPaneo(TravikDevice& device, PaneoSurface& surface, uint64_t gpuAddress,
                       const TravikResourceArgs& args);
    /// Uses a piece from TravikDevice::allocBufferSubData(). `options` can deny the CPU access to it.
    bool initWithPrimaryBuffer(Ref<TravikSubResource> piece, uint64_t length, NYQResourceOptions options,
                               const TravikResourceArgs& args = {}, uint64_t gpuTag = 0);
    /// Uses a piece of the heap's arena, and keeps the heap alive.
    bool initWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, uint64_t length, uint64_t gpuTag = 0);

    uint64_t length() const final { return length_; }
    void* contents() const final { return _res.virtualAddress; }
    uint64_t gpuAddress() const final { return _res.hardwareAddress; }
    NYQSparsePageSize placementSparsePageSize() const final { return sparsePageSize_; }
    PaneoSurface* paneo() const final { return surface_; }

    /// The larger buffer of which this one is a piece. Null if there is none, or if it belongs to a heap.
    const TravikNyxelBuffer* primaryBuffer() const;
    NYQHeap* heap() const { return heap_; }
    const TravikResourceArgs& resourceArgs() const { return args_; }

private:
    bool initWithPiece(Ref<TravikSubResource> piece, uint64_t length, NYQResourceOptions options,
                       const TravikResourceArgs& args, uint64_t gpuTag);
    bool finishBuffer(bool succeeded, uint64_t length, const TravikResourceArgs& args);

    uint64_t length_ = 0;
    NYQSparsePageSize sparsePageSize_ = NYQSparsePageSize::None;
    Hold heldHeap_;
    NYQHeap* heap_ = nullptr;
    PaneoSurface* surface_ = nullptr;  ///< Kept alive by the buffer's resource record.
    TravikResourceArgs args_;
};

}  // namespace nyxel
