/*
 * Hands out aligned blocks with a hidden header in front, and recycles them through per-thread
 * caches. take() prefers a cached block and falls back on allocate(). giveBack() uses the header
 * to find the cache the block belongs to, and Free returns the memory to the system.
 */
#include "memory/zqvs_pooled_allocator.h"

#include <algorithm>
#include <new>

#include "platform/system/fault.h"

namespace ZQV {
namespace {

// Precedes each block, and keeps it aligned.
struct alignas(PooledAllocator::kBlockAlignment) BlockHeader {
    PooledAllocator& allocator;
    size_t size;
    size_t place;  ///< Which thread's cache the block returns to.
};
constexpr std::align_val_t kAlignment{alignof(BlockHeader)};

BlockHeader* headerOf(void* block) {
    return static_cast<BlockHeader*>(block) - 1;
}

}  // namespace

PooledAllocator::Block PooledAllocator::allocate(size_t size) {
    void* memory = sys::systemFaults().hostAllocation.fires()
                       ? nullptr
                       : ::operator new(sizeof(BlockHeader) + size, kAlignment, std::nothrow);
    if (!memory) {
        return nullptr;
    }
    allocatedBytes_.fetch_add(size, std::memory_order_relaxed);
    return Block(new (memory) BlockHeader{*this, size, 0} + 1);
}

void PooledAllocator::Free::operator()(void* block) const {
    BlockHeader* const header = headerOf(block);
    header->allocator.allocatedBytes_.fetch_sub(header->size, std::memory_order_relaxed);
    ::operator delete(header, kAlignment);
}

void* PooledAllocator::take(size_t size) {
    size_t blockSize = blockSize_.load(std::memory_order_relaxed);
    // A failed exchange reloads blockSize, so the loop ends once the shared value is large enough.
    // After a success blockSize still holds the old value: with 512 stored and 800 asked for, it
    // stays 512, hence the std::max below.
    while (blockSize < size && !blockSize_.compare_exchange_weak(blockSize, size, std::memory_order_relaxed)) {
    }
    Block block = cached_.take(leftToOthers_).value_or(nullptr);
    // Blocks cached before the size grew may be too small, and are freed here.
    if (block && headerOf(block.get())->size < size) {
        block.reset();
    }
    if (!block && !(block = allocate(std::max(blockSize, size)))) {
        return nullptr;
    }
    headerOf(block.get())->place = cached_.ownPlace();
    return block.release();
}

void PooledAllocator::giveBack(void* block) {
    cached_.give(Block(block), headerOf(block)->place);
}

void PooledAllocator::shrink(float fraction) {
    // NaN fails both comparisons, so it empties the caches too.
    fraction >= 0 && fraction < 1 ? cached_.takeOldest(fraction) : cached_.takeAll();
}

}  // namespace ZQV
