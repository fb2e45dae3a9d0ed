/*
 * Gives objects their per-thread counts from blocks that serve 16 objects each, and lists only the
 * blocks with room. take() uses the first listed block and unlists it once full; giveBack() lists
 * a full block again, and frees an empty one if another has room.
 */
#include "platform/system/hold_counts.h"

#include <bit>
#include <memory>

namespace nyxel::detail {

void HoldCountStore::add(Block& block) {
    // Points at whichever pointer leads to this block, so remove() needs no special case for the
    // head.
    block.link = &withRoom_;
    block.next = withRoom_;
    if (withRoom_) {
        withRoom_->link = &block.next;
    }
    withRoom_ = &block;
}

void HoldCountStore::remove(Block& block) {
    *block.link = block.next;
    if (block.next) {
        block.next->link = block.link;
    }
}

HoldCount* HoldCountStore::take(uint32_t start) {
    HoldCount* counts = nullptr;
    {
        const std::lock_guard guard(lock_);
        if (!withRoom_) {
            add(*new Block);
        }
        Block& block = *withRoom_;
        // The lowest clear bit: if `taken` is 0b0111, this is 3. It is never 16, as full blocks
        // are not listed.
        const int object = std::countr_one(block.taken);
        counts = &block.counts[object];
        block.taken |= 1 << object;
        if (block.taken == Block::kFull) {
            remove(block);
        }
    }
    // Needs no lock, as the bit set above already reserves these counts.
    forEachOf(*counts, [=](HoldCount& count) { count.store(start, std::memory_order_relaxed); });
    return counts;
}

void HoldCountStore::giveBack(HoldCount& counts) {
    // Clears the low 11 bits of the address, as blocks are aligned to 2048 bytes.
    auto& block = *reinterpret_cast<Block*>(reinterpret_cast<uintptr_t>(&counts) & ~(sizeof(Block) - 1));
    std::unique_ptr<Block> unneeded;  // Destroyed after the lock is released.
    const std::lock_guard guard(lock_);
    // Must precede clearing the bit, which is what shows that the block is unlisted.
    if (block.taken == Block::kFull) {
        add(block);
    }
    block.taken &= ~(1 << (&counts - block.counts.data()));
    // Keeps the block if it is the only one listed, so that alternating take() and giveBack()
    // calls don't allocate each time.
    if (block.taken == 0 && (block.next || withRoom_ != &block)) {
        remove(block);
        unneeded.reset(&block);
    }
}

}  // namespace nyxel::detail
