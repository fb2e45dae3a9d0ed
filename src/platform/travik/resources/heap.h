// The platform's heap: a backing buffer, from which resources are allocated.
#pragma once

#include "platform/nyxel/heap.h"
#include "platform/travik/memory/arena.h"

namespace nyxel {

// Passes questions about sizes and the purgeable state on to the arena or its backing buffer, so
// this class keeps no counts that could get out of step.
class TravikNyxelHeap : public _NYQHeap {
public:
    uint64_t size() const final { return backing().length(); }
    uint64_t usedSize() const final { return arena_->usedSize(); }
    uint64_t currentAllocatedSize() const final { return backing().allocatedSize(); }
    uint64_t maxAvailableSizeWithAlignment(uint64_t alignment) const override {
        return arena_->maxAvailableSize(alignment);
    }
    NYQPurgeableState setPurgeableState(NYQPurgeableState state) final { return backing().setPurgeableState(state); }
    // Visits just the backing buffer, not the resources that were allocated from it.
    void forEachResource(const std::function<void(NYQResource&)>& visit) const final { visit(backing()); }
    // Checks `arena_`, unlike backing(), so it also works on a heap whose initialization has
    // failed.
    NYQResource* backingResource() final { return arena_ ? &backing() : nullptr; }

    TravikNyxelBuffer& backing() const { return arena_->backing(); }

    /// newSubResourceWithLength() is only for automatic heaps, and newSubResourceAtOffset() only for placement heaps.
    Ref<TravikSubResource> newSubResourceWithLength(uint64_t length, uint64_t alignment);
    Ref<TravikSubResource> newSubResourceAtOffset(uint64_t offset, uint64_t length, uint64_t alignment);

protected:
    bool initWithDevice(TravikDevice& device, NYQHeapType type, NYQResourceOptions options,
                        const TravikResourceArgs& args);

private:
    // Null until initWithDevice() succeeds. The size methods and backing() use it unchecked, so
    // they mustn't be called before.
    Ref<TravikArena> arena_;
};

}  // namespace nyxel
