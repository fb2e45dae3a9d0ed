/*
 * Creates a heap as one backing buffer with an arena over it, which then provides the pieces for
 * resources. The heap's type decides who picks a piece's offset: the arena or the caller.
 */
#include "platform/travik/resources/heap.h"

#include "platform/travik/device.h"

namespace nyxel {

bool TravikNyxelHeap::initWithDevice(TravikDevice& device, NYQHeapType type, NYQResourceOptions options,
                                     const TravikResourceArgs& args) {
    auto memory = makeRef<TravikNyxelBuffer>();
    // On failure `arena_` stays null, so backingResource() returns null.
    if (!memory->initWithDevice(device, options, args)) {
        return false;
    }
    initWithType(device.object(), type, options);
    arena_ = makeRef<TravikArena>(std::move(memory), RangeAllocator::Packing::Tight);
    arena_->letThreadsKeepPieces();
    return true;
}

Ref<TravikSubResource> TravikNyxelHeap::newSubResourceWithLength(uint64_t length, uint64_t alignment) {
    return type() == NYQHeapType::Automatic ? arena_->allocate(length, alignment) : nullptr;
}

Ref<TravikSubResource> TravikNyxelHeap::newSubResourceAtOffset(uint64_t offset, uint64_t length, uint64_t alignment) {
    return type() == NYQHeapType::Placement ? arena_->placeAt(offset, length, alignment) : nullptr;
}

}  // namespace nyxel
