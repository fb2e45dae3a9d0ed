// The platform's buffer. The driver derives its buffers from it, and uses it as it is for plain runs of GPU memory.
#pragma once

#include "platform/travik/resources/resource.h"

namespace nyxel {

class TravikNyxelBuffer : public TravikResource<NYQBuffer> {
public:
    /// As large as the argument block says.
    bool initWithDevice(TravikDevice& device, NYQResourceOptions options, const TravikResourceArgs& args);
    /// An allocation of its own, of new memory or over the caller's bytes. It may be larger than `length`.
    bool initWithDevice(TravikDevice& device, uint64_t length, const TravikMemoryRequest& request,
                        const TravikResourceArgs& args);
    /// The residency map has its addresses behind the buffer's, from the next page on.
    bool initPlacementSparse(TravikDevice& device, const TravikMemoryRequest& request, NYQSparsePageSize pageSize,
                             uint64_t residencyBytes, const TravikResourceArgs& args);
    bool initWithAddressRanges(TravikDevice& device, std::span<const NYQAddressRange> ranges,
                               const TravikMemoryRequest& request, const TravikResourceArgs& args);
    bool initWithPaneo(TravikDevice& device, PaneoSurface& surface, uint64_t gpuAddress,
                       const TravikResourceArgs& args);
    /// With a piece from TravikDevice::allocBufferSubData(). The options are the buffer's own, and may keep the CPU
    /// from memory that the primary buffer lets it reach.
    bool initWithPrimaryBuffer(Ref<TravikSubResource> piece, uint64_t length, NYQResourceOptions options,
                               uint64_t gpuTag = 0);
    /// With a piece from the heap's arena. The heap is kept alive.
    bool initWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, uint64_t length, uint64_t gpuTag = 0);

    uint64_t length() const final { return length_; }
    void* contents() const final { return _res.virtualAddress; }
    uint64_t gpuAddress() const final { return _res.hardwareAddress; }
    NYQSparsePageSize placementSparsePageSize() const final { return sparsePageSize_; }
    PaneoSurface* paneo() const final { return surface_; }

    /// Null unless the buffer is sub-allocated.
    const TravikNyxelBuffer* primaryBuffer() const;
    NYQHeap* heap() const { return heap_; }
    const TravikResourceArgs& resourceArgs() const { return args_; }

private:
    bool initWithPiece(Ref<TravikSubResource> piece, uint64_t length, NYQResourceOptions options, uint64_t gpuTag);
    bool finishBuffer(bool succeeded, uint64_t length, const TravikResourceArgs& args);

    uint64_t length_ = 0;
    NYQSparsePageSize sparsePageSize_ = NYQSparsePageSize::None;
    Hold heldHeap_;
    NYQHeap* heap_ = nullptr;
    PaneoSurface* surface_ = nullptr;  ///< The record holds it.
    TravikResourceArgs args_;
};

}  // namespace nyxel
