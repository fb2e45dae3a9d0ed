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

}  // namespace

void* PooledAllocator::allocate(size_t size) {
    void* memory =
        sys::hostAllocationFails() ? nullptr : ::operator new(sizeof(BlockHeader) + size, kAlignment, std::nothrow);
    if (!memory) {
        return nullptr;
    }
    allocatedBytes_.fetch_add(size, std::memory_order_relaxed);
    return new (memory) BlockHeader{size, 0} + 1;
}

void PooledAllocator::free(void* block) {
    allocatedBytes_.fetch_sub(headerOf(block)->size, std::memory_order_relaxed);
    ::operator delete(headerOf(block), kAlignment);
}

void* PooledAllocator::take(size_t size) {
    size_t blockSize = blockSize_.load(std::memory_order_relaxed);
    while (blockSize < size && !blockSize_.compare_exchange_weak(blockSize, size, std::memory_order_relaxed)) {
    }
    void* block = cached_.take(leftToOthers_).value_or(nullptr);
    if (block && headerOf(block)->size < size) {
        free(std::exchange(block, nullptr));
    }
    if (!block && !(block = allocate(std::max(blockSize, size)))) {
        return nullptr;
    }
    headerOf(block)->place = cached_.ownPlace();
    return block;
}

void PooledAllocator::giveBack(void* block) {
    if (const std::optional<void*> surplus = cached_.give(block, headerOf(block)->place)) {
        free(*surplus);
    }
}

void PooledAllocator::shrink(float fraction) {
    std::ranges::for_each(cached_.takeOldest(fraction), [this](void* block) { free(block); });
}

}  // namespace ZQV
