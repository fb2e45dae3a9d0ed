/*
 * Gives a buffer its memory: new or supplied memory, reserved addresses, mapped ranges, a surface,
 * or a piece of a larger buffer. Each init method leaves that work to the resource record `_res`
 * and ends in finishBuffer(), which stores the length and arguments and passes the result on to
 * finishInit(). The two methods that take a piece meet in initWithPiece().
 */
#include "platform/travik/resources/buffer.h"

#include <nyxel/heap.h>

#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena.h"
#include "support/zqvs_math.h"

namespace nyxel {

bool TravikNyxelBuffer::finishBuffer(bool succeeded, uint64_t length, const TravikResourceArgs& args) {
    length_ = length;
    args_ = args;
    return finishInit(succeeded);
}

bool TravikNyxelBuffer::initWithDevice(TravikDevice& device, NYQResourceOptions options,
                                       const TravikResourceArgs& args) {
    return finishBuffer(_res.initWithArgs(device, options, args), args.size, args);
}

bool TravikNyxelBuffer::initWithDevice(TravikDevice& device, uint64_t length, const TravikMemoryRequest& request,
                                       const TravikResourceArgs& args) {
    // The length is checked first, so a request that is too small gets no memory.
    return finishBuffer(length <= request.size && _res.initWithMemory(device, request, args), length, args);
}

bool TravikNyxelBuffer::initPlacementSparse(TravikDevice& device, const TravikMemoryRequest& request,
                                            NYQSparsePageSize pageSize, uint64_t residencyBytes,
                                            const TravikResourceArgs& args) {
    sparsePageSize_ = pageSize;
    // For a request of 100 KiB, pages of 64 KiB and a map of 4 KiB, this gives 128 + 4 = 132 KiB.
    // It is empty if the calculation overflows, and then nothing is reserved.
    const std::optional<uint64_t> size =
        (ZQV::CheckedSize(request.size).alignedUp(NYQSparsePageSizeInBytes(pageSize)) + residencyBytes).value();
    TravikMemoryRequest withMap = request;
    withMap.size = size.value_or(0);
    const bool succeeded = size && _res.initPlacementSparse(device, withMap, residencyBytes, args);
    // The record has counted the map too. Leaving it out here keeps views, which initAsView()
    // limits to this size, from reaching into the map.
    _res.allocatedSize = request.size;
    return finishBuffer(succeeded, request.size, args);
}

bool TravikNyxelBuffer::initWithAddressRanges(TravikDevice& device, std::span<const NYQAddressRange> ranges,
                                              const TravikMemoryRequest& request, const TravikResourceArgs& args) {
    return finishBuffer(_res.initWithAddressRanges(device, ranges, request, args), request.size, args);
}

bool TravikNyxelBuffer::initWithPaneo(TravikDevice& device, PaneoSurface& surface, uint64_t gpuAddress,
                                      const TravikResourceArgs& args) {
    surface_ = &surface;
    // A separate statement, since this call sets `_res.allocatedSize` and C++ doesn't fix the
    // order in which a call's arguments are evaluated.
    const bool succeeded = _res.initWithPaneo(device, surface, 0, {.gpuAddress = gpuAddress}, args);
    return finishBuffer(succeeded, _res.allocatedSize, args);
}

bool TravikNyxelBuffer::initWithPrimaryBuffer(Ref<TravikSubResource> piece, uint64_t length, NYQResourceOptions options,
                                              const TravikResourceArgs& args, uint64_t gpuTag) {
    return initWithPiece(std::move(piece), length, options, args, gpuTag);
}

bool TravikNyxelBuffer::initWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, uint64_t length, uint64_t gpuTag) {
    heldHeap_ = Hold(&heap);
    heap_ = &heap;
    // Must be read before `piece` is moved away.
    const NYQResourceOptions options = piece->backing().resourceOptions();
    return initWithPiece(std::move(piece), length, options, {}, gpuTag);
}

bool TravikNyxelBuffer::initWithPiece(Ref<TravikSubResource> piece, uint64_t length, NYQResourceOptions options,
                                      const TravikResourceArgs& args, uint64_t gpuTag) {
    return finishBuffer(length <= piece->size() && _res.initWithSubResource(std::move(piece), options, gpuTag), length,
                        args);
}

// A heap's piece has a sub-resource as well, so `heap_` tells the two cases apart.
const TravikNyxelBuffer* TravikNyxelBuffer::primaryBuffer() const {
    return _res.subResource() && !heap_ ? &_res.subResource()->backing() : nullptr;
}

}  // namespace nyxel
