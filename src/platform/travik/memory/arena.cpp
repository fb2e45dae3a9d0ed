/*
 * Hands out pieces of one backing buffer, either at an address found by the range allocator or at
 * an offset the caller names. Freed pieces go back to the range allocator under `lock_`, or, once
 * threads may keep pieces, to a short list of the freeing thread, which its later requests search
 * first. A request that finds no room empties those lists into the range allocator and tries
 * again. Destroying a sub-resource is what frees its piece.
 */
#include "platform/travik/memory/arena.h"

#include "support/zqvs_math.h"

namespace nyxel {
namespace {

/// Even an empty resource needs an address of its own.
uint64_t atLeastOne(uint64_t value) {
    return std::max<uint64_t>(value, 1);
}

}  // namespace

TravikArena::TravikArena(Ref<TravikNyxelBuffer> backing, RangeAllocator::Packing packing)
    : backing_(std::move(backing)),
      addresses_(backing_->gpuAddress(), backing_->gpuAddress() + backing_->length(), packing) {}

Ref<TravikSubResource> TravikArena::allocate(uint64_t size, uint64_t alignment) {
    size = atLeastOne(size);
    alignment = atLeastOne(alignment);
    std::atomic<uint64_t>& usedSize = ownUsedSize();
    std::optional<uint64_t> address = takeKept(size, alignment);
    const auto takeFree = [&] {
        const std::lock_guard guard(lock_);
        return addresses_.allocate(size, alignment);
    };
    // The range allocator is asked only if the thread kept no fitting piece. `refusals` grows only
    // if the second try fails too, and that makes threads stop keeping pieces for a while.
    if (!address && !(address = takeFree()) && ofThreads_) {
        collectKeptPieces();
        address = takeFree();
        ofThreads_->refusals += !address;
    }
    if (!address) {
        return nullptr;
    }
    usedSize += size;
    return Ref<TravikSubResource>::adopt(
        new TravikSubResource(*this, *address - backing_->gpuAddress(), size, /*isTaken=*/true));
}

std::optional<uint64_t> TravikArena::takeKept(uint64_t size, uint64_t alignment) {
    std::optional<uint64_t> address;
    if (ofThreads_) {
        ofThreads_->kept.withOwn([&](KeptPieces& kept) {
            // The size must match exactly, so a kept piece is never split: one of 256 bytes
            // doesn't serve a request for 200.
            const auto fitting = std::ranges::find_if(kept.pieces, [&](const Piece& piece) {
                return piece.size == size && piece.gpuAddress % alignment == 0;
            });
            if (fitting != kept.pieces.end()) {
                address = fitting->gpuAddress;
                kept.pieces.erase(fitting);
            }
        });
    }
    return address;
}

bool TravikArena::keep(Piece piece) {
    return ofThreads_->kept.withOwn([&](KeptPieces& kept) {
        // After a new refusal, this thread's next 4096 frees return false and the 4097th may be
        // kept again. Another refusal in between restarts the count.
        if (const uint32_t refusals = ofThreads_->refusals; kept.seenRefusals != refusals) {
            kept.seenRefusals = refusals;
            kept.toReturn = kReturnedAfterRefusal;
        }
        if (kept.toReturn != 0 || kept.pieces.size() == kMostKeptPieces) {
            // Subtracts nothing when only the full list is the reason, as the unsigned count would
            // wrap below 0.
            kept.toReturn -= kept.toReturn != 0;
            return false;
        }
        kept.pieces.push_back(piece);
        return true;
    });
}

// Callers must not hold `lock_`, which is taken here for each list.
void TravikArena::collectKeptPieces() {
    ofThreads_->kept.forEach([this](KeptPieces& kept) {
        const std::lock_guard guard(lock_);
        for (; !kept.pieces.empty(); kept.pieces.pop_back()) {
            addresses_.free(kept.pieces.back().gpuAddress, kept.pieces.back().size);
        }
    });
}

void TravikArena::free(Piece piece) {
    // A piece may be freed on another thread than it was allocated on. One counter then stays 256
    // too high, say, and the other wraps to 256 below zero, but their sum is right.
    std::atomic<uint64_t>& usedSize = ownUsedSize();
    if (!ofThreads_ || !keep(piece)) {
        const std::lock_guard guard(lock_);
        // Puts the arena in the pool's list once, however many pieces are freed before the pool
        // clears `hasReturns_`. A piece that a thread keeps doesn't get here.
        if (returns_ && !hasReturns_) {
            const std::lock_guard returnsGuard(returns_->lock);
            nextReturn_ = std::exchange(returns_->first, this);
            hasReturns_ = true;
        }
        addresses_.free(piece.gpuAddress, piece.size);
    }
    usedSize -= piece.size;  // Last, as a pool releases an arena once nothing in it is used.
}

Ref<TravikSubResource> TravikArena::allocateAt(uint64_t offset, uint64_t size, uint64_t alignment) {
    size = atLeastOne(size);
    const std::lock_guard guard(lock_);
    if (offset % atLeastOne(alignment) != 0 || !addresses_.allocateAt(backing_->gpuAddress() + offset, size)) {
        return nullptr;
    }
    usedSize_ += size;
    return Ref<TravikSubResource>::adopt(new TravikSubResource(*this, offset, size, /*isTaken=*/true));
}

Ref<TravikSubResource> TravikArena::placeAt(uint64_t offset, uint64_t size, uint64_t alignment) {
    // Only the bounds are checked, so pieces may overlap. They don't count as used, and their
    // destructor returns nothing.
    if (offset % atLeastOne(alignment) != 0 || !ZQV::rangeFits(offset, size, backing_->length())) {
        return nullptr;
    }
    return Ref<TravikSubResource>::adopt(new TravikSubResource(*this, offset, size, /*isTaken=*/false));
}

uint64_t TravikArena::usedSize() {
    if (ofThreads_) {
        // While other threads allocate and free, the sum of all threads' counters may be negative or too large.
        return static_cast<uint64_t>(std::clamp<int64_t>(static_cast<int64_t>(ofThreads_->usedSize.sum(0)), 0,
                                                         static_cast<int64_t>(backing_->length())));
    }
    return usedSize_;
}

uint64_t TravikArena::maxAvailableSize(uint64_t alignment) {
    if (ofThreads_) {
        // Otherwise pieces in the threads' lists would count as occupied.
        collectKeptPieces();
    }
    const std::lock_guard guard(lock_);
    return addresses_.largestFreePiece(atLeastOne(alignment));
}

TravikSubResource::~TravikSubResource() {
    if (isTaken_) {
        arena_->free({arena_->backing_->gpuAddress() + offset_, size_});
    }
}

}  // namespace nyxel
