// Sub-allocation: one backing buffer, carved into the pieces that small buffers and the resources of a heap live in.
#pragma once

#include "platform/system/per_thread.h"
#include "platform/travik/memory/range_allocator.h"
#include "platform/travik/resources/buffer.h"

#include <memory>
#include <mutex>
#include <vector>

namespace nyxel {

/// Thread-safe. Each method gives an empty Ref for a piece that does not fit or is misaligned.
class TravikArena final : public NYQObject {
public:
    explicit TravikArena(Ref<TravikNyxelBuffer> backing,
                         RangeAllocator::Packing packing = RangeAllocator::Packing::Loose);

    Ref<TravikSubResource> allocate(uint64_t size, uint64_t alignment);
    Ref<TravikSubResource> allocateAt(uint64_t offset, uint64_t size, uint64_t alignment);
    /// Takes nothing from the arena, so placed pieces may overlap.
    Ref<TravikSubResource> placeAt(uint64_t offset, uint64_t size, uint64_t alignment);

    TravikNyxelBuffer& backing() const { return *backing_; }
    uint64_t usedSize();
    uint64_t maxAvailableSize(uint64_t alignment);

    /// For an arena that several threads use: each keeps the last few pieces that it has given back for requests of the
    /// same size, until somebody needs their room for another.
    void letThreadsKeepPieces() { ofThreads_ = std::make_unique<ThreadShares>(); }

private:
    friend class TravikSubResource;
    friend class TravikArenaPool;

    /// The arenas of a pool to which pieces have come back, on any thread.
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
    /// So many go back to the heap after it has refused something, and each next resource takes the lowest room. So the
    /// free memory grows together again, which it could not while threads replace resources in their places.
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
    // Of an arena in a pool.
    std::shared_ptr<Returns> returns_;
    bool hasReturns_ = false;            ///< Named there already,
    TravikArena* nextReturn_ = nullptr;  ///< before this one.
    uint64_t openClasses_ = 0;           ///< The pool's own, outside the lock.
};

/// A piece of an arena, which goes back to it with the last reference.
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
    const bool isTaken_;  ///< From the arena, to which it goes back.
};

}  // namespace nyxel
