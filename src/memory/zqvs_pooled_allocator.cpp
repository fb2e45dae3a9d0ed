#include "memory/zqvs_pooled_allocator.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <span>

#include "platform/system/fault.h"

namespace ZQV {
namespace {

// Each block is preceded by its size, in a header that keeps the block aligned.
struct alignas(PooledAllocator::kBlockAlignment) BlockHeader {
    size_t size;
};
constexpr std::align_val_t kAlignment{alignof(BlockHeader)};

BlockHeader* headerOf(void* block) {
    return static_cast<BlockHeader*>(block) - 1;
}

void* allocateBlock(size_t size) {
    void* memory =
        sys::hostAllocationFails() ? nullptr : ::operator new(sizeof(BlockHeader) + size, kAlignment, std::nothrow);
    return memory ? new (memory) BlockHeader{size} + 1 : nullptr;
}

void freeBlock(void* block) {
    ::operator delete(headerOf(block), kAlignment);
}

}  // namespace

void* PooledAllocator::take(size_t size) {
    std::unique_lock guard(lock_);
    const size_t blockSize = blockSize_ = std::max(blockSize_, size);
    void* block = count_ > 0 ? cached_[--count_] : nullptr;
    guard.unlock();

    if (block && headerOf(block)->size < size) {
        freeBlock(std::exchange(block, nullptr));
    }
    return block ? block : allocateBlock(blockSize);
}

void PooledAllocator::giveBack(void* block) {
    if (const std::lock_guard guard(lock_); count_ < depth_) {
        cached_[count_++] = block;
        return;
    }
    freeBlock(block);
}

void PooledAllocator::shrink(float fraction) {
    std::unique_lock guard(lock_);
    const auto before = cached_;
    const uint32_t freed =
        fraction >= 0 && fraction < 1 ? static_cast<uint32_t>(static_cast<float>(count_) * fraction) : count_;
    std::copy(before.begin() + freed, before.begin() + count_, cached_.begin());
    count_ -= freed;
    guard.unlock();

    std::ranges::for_each(std::span(before).first(freed), freeBlock);
}

uint32_t PooledAllocator::cachedCount() {
    const std::lock_guard guard(lock_);
    return count_;
}

}  // namespace ZQV
