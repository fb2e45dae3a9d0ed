#include "platform/travik/memory/arena_pool.h"

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

namespace nyxel {

size_t TravikArenaPool::sizeClassOf(uint64_t size, uint64_t alignment) {
    constexpr unsigned kSmallestLog2 = 8;
    return std::max(ZQV::ceilLog2(std::max(size, alignment)), kSmallestLog2) - kSmallestLog2;
}

Ref<TravikSubResource> TravikArenaPool::allocate(uint64_t size, NYQResourceOptions options, uint64_t alignment) {
    const size_t sizeClass = sizeClassOf(size, alignment);
    if (sizeClass >= kSizeClasses) {
        return nullptr;
    }
    reopenArenas();
    std::vector<TravikArena*>& open = open_[options][sizeClass];
    while (!open.empty()) {
        if (Ref<TravikSubResource> piece = open.back()->allocate(size, alignment)) {
            return piece;
        }
        open.back()->openClasses_ &= ~ZQV::bit(sizeClass);
        open.pop_back();
    }
    return nullptr;
}

void TravikArenaPool::add(Ref<TravikArena> arena) {
    arenas_.push_back(arena);
    arena->returns_ = returns_;
    open(*arena);
}

void TravikArenaPool::open(TravikArena& arena) {
    auto& classes = open_[arena.backing().resourceOptions()];
    for (size_t sizeClass = 0; sizeClass < kSizeClasses; ++sizeClass) {
        if (ZQV::testBit(arena.openClasses_, sizeClass)) {
            continue;
        }
        arena.openClasses_ |= ZQV::bit(sizeClass);
        std::vector<TravikArena*>& open = classes[sizeClass];
        // The last arena in the list serves the next requests, so this arena is inserted before it. Then freed memory
        // isn't reused at once, and work that wrongly uses a freed buffer rarely damages a new buffer.
        open.insert(open.empty() ? open.end() : open.end() - 1, &arena);
    }
}

void TravikArenaPool::reopenArenas() {
    TravikArena* arena = nullptr;
    {
        const std::lock_guard guard(returns_->lock);
        arena = std::exchange(returns_->first, nullptr);
    }
    while (arena) {
        TravikArena& returned = *arena;
        {
            const std::lock_guard guard(returned.lock_);
            arena = returned.nextReturn_;
            returned.hasReturns_ = false;
        }
        open(returned);
    }
}

std::vector<Ref<TravikArena>> TravikArenaPool::takeUnused() {
    const auto firstUnused = std::ranges::stable_partition(arenas_, [](const Ref<TravikArena>& arena) {
                                 return arena->usedSize() != 0;
                             }).begin();
    // Empties the list of arenas in which pieces were freed, as it may point to arenas that are released here.
    reopenArenas();
    const std::vector<Ref<TravikArena>> unused(firstUnused, arenas_.end());
    arenas_.erase(firstUnused, arenas_.end());
    std::ranges::for_each(unused, [](const Ref<TravikArena>& arena) { arena->openClasses_ = 0; });
    for (auto& [options, classes] : open_) {
        for (std::vector<TravikArena*>& open : classes) {
            std::erase_if(open, [](const TravikArena* arena) { return arena->openClasses_ == 0; });
        }
    }
    return unused;
}

}  // namespace nyxel
