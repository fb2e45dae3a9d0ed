// The platform's heap: one backing buffer, and the sub-allocation of it.
#pragma once

#include "platform/nyxel/heap.h"
#include "platform/travik/memory/arena.h"

namespace nyxel {

class TravikNyxelHeap : public _NYQHeap {
public:
    uint64_t size() const final { return backing().length(); }
    uint64_t usedSize() const final { return arena_->usedSize(); }
    uint64_t currentAllocatedSize() const final { return backing().allocatedSize(); }
    uint64_t maxAvailableSizeWithAlignment(uint64_t alignment) const override {
        return arena_->maxAvailableSize(alignment);
    }
    NYQPurgeableState setPurgeableState(NYQPurgeableState state) final { return backing().setPurgeableState(state); }
    void forEachResource(const std::function<void(NYQResource&)>& visit) const final { visit(backing()); }
    NYQResource* backingResource() final { return arena_ ? &backing() : nullptr; }

    TravikNyxelBuffer& backing() const { return arena_->backing(); }

    /// Only an automatic heap serves the first, and only a placement heap the second. Empty on refusal.
    Ref<TravikSubResource> newSubResourceWithLength(uint64_t length, uint64_t alignment);
    Ref<TravikSubResource> newSubResourceAtOffset(uint64_t offset, uint64_t length, uint64_t alignment);

protected:
    /// As large as the argument block says.
    bool initWithDevice(TravikDevice& device, NYQHeapType type, NYQResourceOptions options,
                        const TravikResourceArgs& args);

private:
    Ref<TravikArena> arena_;
};

}  // namespace nyxel
