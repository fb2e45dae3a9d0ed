// Sub-allocation: one backing buffer, carved into the pieces that small buffers and the resources of a heap live in.
#pragma once

#include "platform/travik/memory/range_allocator.h"
#include "platform/travik/resources/buffer.h"

#include <atomic>
#include <mutex>

namespace nyxel {

/// Thread-safe. Each method gives an empty Ref for a piece that does not fit or is misaligned.
class TravikArena final : public NYQObject {
public:
    explicit TravikArena(Ref<TravikNyxelBuffer> backing);

    Ref<TravikSubResource> allocate(uint64_t size, uint64_t alignment);
    Ref<TravikSubResource> allocateAt(uint64_t offset, uint64_t size, uint64_t alignment);
    /// Takes nothing from the arena, so placed pieces may overlap.
    Ref<TravikSubResource> placeAt(uint64_t offset, uint64_t size, uint64_t alignment);

    TravikNyxelBuffer& backing() const { return *backing_; }
    uint64_t usedSize() const;
    uint64_t maxAvailableSize(uint64_t alignment) const;

private:
    friend class TravikSubResource;

    struct Refusal {
        uint32_t size = UINT32_MAX;
        uint32_t alignment = 1;
    };

    /// Without the lock, and by the last refusal alone, so that a search through full arenas costs little.
    bool hasRefused(uint64_t size, uint64_t alignment) const {
        const Refusal refusal = refusal_.load(std::memory_order_relaxed);
        return size >= refusal.size && alignment % refusal.alignment == 0;
    }
    Ref<TravikSubResource> take(uint64_t gpuAddress, uint64_t size);

    Ref<TravikNyxelBuffer> backing_;
    mutable std::mutex lock_;
    RangeAllocator addresses_;
    uint64_t usedSize_ = 0;
    std::atomic<Refusal> refusal_{Refusal()};  ///< Since the last piece came back.
};

/// A piece of an arena, which goes back to it with the last reference.
class TravikSubResource final : public NYQObject {
public:
    ~TravikSubResource() override;

    TravikNyxelBuffer& backing() const { return arena_->backing(); }
    uint64_t offset() const { return offset_; }
    uint64_t size() const { return size_; }

private:
    friend class TravikArena;
    TravikSubResource(TravikArena& arena, uint64_t offset, uint64_t size, bool taken)
        : arena_(&arena), offset_(offset), size_(size), taken_(taken) {}

    Ref<TravikArena> arena_;
    uint64_t offset_;
    uint64_t size_;
    bool taken_;
};

}  // namespace nyxel
