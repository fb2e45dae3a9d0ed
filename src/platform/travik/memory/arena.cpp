#include "platform/travik/memory/arena.h"

#include "support/zqvs_math.h"

namespace nyxel {
namespace {

/// Even an empty resource has an address of its own.
uint64_t atLeastOne(uint64_t value) {
    return std::max<uint64_t>(value, 1);
}

}  // namespace

TravikArena::TravikArena(Ref<TravikNyxelBuffer> backing)
    : backing_(std::move(backing)), addresses_(backing_->gpuAddress(), backing_->gpuAddress() + backing_->length()) {}

Ref<TravikSubResource> TravikArena::take(uint64_t gpuAddress, uint64_t size) {
    usedSize_ += size;
    return Ref<TravikSubResource>::adopt(new TravikSubResource(*this, gpuAddress - backing_->gpuAddress(), size, true));
}

Ref<TravikSubResource> TravikArena::allocate(uint64_t size, uint64_t alignment) {
    const std::lock_guard guard(lock_);
    const std::optional<uint64_t> address = addresses_.allocate(atLeastOne(size), atLeastOne(alignment));
    return address ? take(*address, atLeastOne(size)) : nullptr;
}

Ref<TravikSubResource> TravikArena::allocateAt(uint64_t offset, uint64_t size, uint64_t alignment) {
    const std::lock_guard guard(lock_);
    const uint64_t address = backing_->gpuAddress() + offset;
    if (offset % atLeastOne(alignment) != 0 || !addresses_.allocateAt(address, atLeastOne(size))) {
        return nullptr;
    }
    return take(address, atLeastOne(size));
}

Ref<TravikSubResource> TravikArena::placeAt(uint64_t offset, uint64_t size, uint64_t alignment) {
    if (offset % atLeastOne(alignment) != 0 || !ZQV::rangeFits(offset, size, backing_->length())) {
        return nullptr;
    }
    return Ref<TravikSubResource>::adopt(new TravikSubResource(*this, offset, size, false));
}

uint64_t TravikArena::usedSize() const {
    const std::lock_guard guard(lock_);
    return usedSize_;
}

uint64_t TravikArena::maxAvailableSize(uint64_t alignment) const {
    const std::lock_guard guard(lock_);
    return addresses_.largestFreePiece(atLeastOne(alignment));
}

TravikSubResource::~TravikSubResource() {
    if (taken_) {
        const std::lock_guard guard(arena_->lock_);
        arena_->addresses_.free(backing().gpuAddress() + offset_, size_);
        arena_->usedSize_ -= size_;
        if (arena_->returns_ && !arena_->hasReturns_) {
            arena_->hasReturns_ = true;
            const std::lock_guard returnsGuard(arena_->returns_->lock);
            arena_->returns_->arenas.push_back(arena_.get());
        }
    }
}

}  // namespace nyxel
