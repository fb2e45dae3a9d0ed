#include "memory/zqvs_pooled_allocator.h"

#include <algorithm>
#include <new>

#include "platform/system/fault.h"

namespace ZQV {
namespace {

// Precedes each block, and keeps it aligned.
struct alignas(PooledAllocator::kBlockAlignment) BlockHeader {
    size_t size;
    size_t place;  ///< In the stock, of the thread that uses the block.
};
constexpr std::align_val_t kAlignment{alignof(BlockHeader)};

BlockHeader* headerOf(void* block) {
    return static_cast<BlockHeader*>(block) - 1;
}

void* allocateBlock(size_t size) {
    void* memory =
        sys::hostAllocationFails() ? nullptr : ::operator new(sizeof(BlockHeader) + size, kAlignment, std::nothrow);
    return memory ? new (memory) BlockHeader{size, 0} + 1 : nullptr;
}

void freeBlock(void* block) {
    ::operator delete(headerOf(block), kAlignment);
}

}  // namespace

void* PooledAllocator::take(size_t size) {
    size_t blockSize = blockSize_.load(std::memory_order_relaxed);
    while (blockSize < size && !blockSize_.compare_exchange_weak(blockSize, size, std::memory_order_relaxed)) {
    }
    void* block = cached_.take().value_or(nullptr);
    if (block && headerOf(block)->size < size) {
        freeBlock(std::exchange(block, nullptr));
    }
    if (!block && !(block = allocateBlock(std::max(blockSize, size)))) {
        return nullptr;
    }
    headerOf(block)->place = cached_.ownPlace();
    return block;
}

void PooledAllocator::giveBack(void* block) {
    if (const std::optional<void*> surplus = cached_.give(block, headerOf(block)->place)) {
        freeBlock(*surplus);
    }
}

void PooledAllocator::shrink(float fraction) {
    std::ranges::for_each(cached_.takeOldest(fraction), freeBlock);
}

}  // namespace ZQV
