#include "platform/system/hold_counts.h"

#include <bit>
#include <memory>

namespace nyxel::detail {

HoldCount& HoldCountStore::take(uint32_t start) {
    HoldCount* counts = nullptr;
    {
        const std::lock_guard guard(lock_);
        if (withRoom_.empty()) {
            withRoom_.push_back(new Block);
        }
        Block& block = *withRoom_.back();
        const int object = std::countr_one(block.taken);
        counts = &block.counts[object];
        block.taken |= 1 << object;
        if (block.taken == Block::kFull) {
            withRoom_.pop_back();
        }
    }
    forEachOf(*counts, [=](HoldCount& count) { count.store(start, std::memory_order_relaxed); });
    return *counts;
}

void HoldCountStore::giveBack(HoldCount& counts) {
    auto& block = *reinterpret_cast<Block*>(reinterpret_cast<uintptr_t>(&counts) & ~(sizeof(Block) - 1));
    std::unique_ptr<Block> unneeded;  // It goes after the lock.
    const std::lock_guard guard(lock_);
    if (block.taken == Block::kFull) {
        block.position = withRoom_.size();
        withRoom_.push_back(&block);
    }
    block.taken &= ~(1 << (&counts - block.counts.data()));
    if (block.taken == 0 && withRoom_.size() > 1) {
        withRoom_.back()->position = block.position;
        withRoom_[block.position] = withRoom_.back();
        withRoom_.pop_back();
        unneeded.reset(&block);
    }
}

}  // namespace nyxel::detail
