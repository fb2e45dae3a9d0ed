// Sub-allocates small buffers, and the resources of a heap, from one backing buffer.
#pragma once

#include "platform/system/per_thread.h"
#include "platform/travik/memory/range_allocator.h"
#include "platform/travik/resources/buffer.h"

#include <memory>
#include <mutex>
#include <vector>

namespace nyxel {

/// Thread-safe. An allocation returns null if there is no room, or if the given offset isn't aligned.
class TravikArena final : public NYQObject {
public:
    explicit TravikArena(Ref<TravikNyxelBuffer> backing,
                         RangeAllocator::Packing packing = RangeAllocator::Packing::Loose);

    Ref<TravikSubResource> allocate(uint64_t size, uint64_t alignment);
    Ref<TravikSubResource> allocateAt(uint64_t offset, uint64_t size, uint64_t alignment);
    /// Doesn't reserve the piece, since the resources of a placement heap may overlap.
    Ref<TravikSubResource> placeAt(uint64_t offset, uint64_t size, uint64_t alignment);

    TravikNyxelBuffer& backing() const { return *backing_; }
    uint64_t usedSize();
    uint64_t maxAvailableSize(uint64_t alignment);

    /// From now on, each thread keeps the last pieces that it freed, and reuses them, until a request finds no room.
    void letThreadsKeepPieces() { ofThreads_ = std::make_unique<ThreadShares>(); }

private:
    friend class TravikSubResource;
    friend class TravikArenaPool;

    /// A list of a pool's arenas in which pieces were freed, on any thread.
    struct Returns {
        std::mutex lock;
        TravikArena* first = nullptr;
    };

    struct Piece {
        uint64_t gpuAddress;
        uint64_t size;
    };
    struct KeptPieces {
        std::vector<Piece> pieces;
        uint32_t seenRefusals = 0;
        uint32_t toReturn = 0;
    };
    static constexpr size_t kMostKeptPieces = 8;
    /// After a request has found no room, each thread returns this many freed pieces to the arena before it keeps any.
    static constexpr uint32_t kReturnedAfterRefusal = 4096;
    struct ThreadShares {
        sys::PerThread<KeptPieces> kept;
        sys::Counters<1> usedSize;
        std::atomic<uint32_t> refusals{0};
    };

    std::atomic<uint64_t>& ownUsedSize() { return ofThreads_ ? ofThreads_->usedSize.own(0) : usedSize_; }
    std::optional<uint64_t> takeKept(uint64_t size, uint64_t alignment);
    bool keep(Piece piece);
    void collectKeptPieces();
    void free(Piece piece);

    Ref<TravikNyxelBuffer> backing_;
    mutable sys::UnfairLock lock_;
    RangeAllocator addresses_;
    std::atomic<uint64_t> usedSize_ = 0;
    std::unique_ptr<ThreadShares> ofThreads_;  ///< Null unless letThreadsKeepPieces() was called.
    std::shared_ptr<Returns> returns_;         ///< The pool's list of arenas with freed pieces, if there is a pool.
    bool hasReturns_ = false;                  ///< Whether this arena is in the list `returns_`.
    TravikArena* nextReturn_ = nullptr;        ///< The next arena in the list `returns_`.
    /// A bit for each size class in which the pool tries this arena. Only the pool uses it, without `lock_`.
    uint64_t openClasses_ = 0;
};

/// A piece of an arena. When its last reference is released, the piece returns to the arena.
class TravikSubResource final : public NYQObject {
public:
    TravikNyxelBuffer& backing() const { return arena_->backing(); }
    uint64_t offset() const { return offset_; }
    uint64_t size() const { return size_; }

private:
    friend class TravikArena;
    TravikSubResource(TravikArena& arena, uint64_t offset, uint64_t size, bool isTaken)
        : heldArena_(&arena), arena_(&arena), offset_(offset), size_(size), isTaken_(isTaken) {}
    ~TravikSubResource() override;

    const Hold heldArena_;
    TravikArena* const arena_;
    const uint64_t offset_;
    const uint64_t size_;
    const bool isTaken_;  ///< Whether the piece is reserved in the arena, and must be returned.
};

}  // namespace nyxel
