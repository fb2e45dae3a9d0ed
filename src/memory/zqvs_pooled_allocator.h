// Recycles the memory of large objects, such as encoders: each thread has a small cache of freed blocks of one size.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <tuple>

#include "platform/system/per_thread.h"
#include "support/zqvs_base.h"

namespace ZQV {

class PooledAllocator;

struct PooledDeleter {
    PooledAllocator* allocator = nullptr;
    template <class T>
    void operator()(T* object) const;
};

/// Owns an object in a block of a PooledAllocator. When the object is destroyed, the block returns to the allocator.
template <class T>
using Pooled = std::unique_ptr<T, PooledDeleter>;

class PooledAllocator {
public:
    static constexpr uint32_t kDefaultDepth = 8;
    static constexpr uint32_t kLargeDepth = 16;
    static constexpr size_t kBlockAlignment = 64;

    /// A thread without cached blocks takes one of another thread's, but leaves that thread `leftToOthers` blocks.
    explicit PooledAllocator(size_t depth = kDefaultDepth, size_t leftToOthers = sys::Stock<void*>::kLeftToOthers)
        : leftToOthers_(leftToOthers), cached_(depth) {}

    /// Null if there is no memory. Without arguments, members that have no initialiser are not cleared.
    template <class T, class... Arguments>
    Pooled<T> make(Arguments&&... arguments) {
        static_assert(alignof(T) <= kBlockAlignment);
        Pooled<std::byte> block(static_cast<std::byte*>(take(sizeof(T))), {this});
        if (!block) {
            return nullptr;
        }
        T* object = nullptr;
        if constexpr (sizeof...(Arguments) == 0) {
            object = new (block.get()) T;
        } else {
            object = new (block.get()) T(std::forward<Arguments>(arguments)...);
        }
        std::ignore = block.release();
        return Pooled<T>(object, {this});
    }

    /// The classes that share an allocator may differ in size: blocks are as large as the largest asked for so far.
    void* take(size_t size);
    void giveBack(void* block);

    /// Frees the given fraction of each thread's cached blocks, oldest first.
    void shrink(float fraction);
    uint32_t cachedCount() { return static_cast<uint32_t>(cached_.count()); }
    /// The size of all blocks, in use or cached.
    uint64_t allocatedBytes() const { return allocatedBytes_.load(std::memory_order_relaxed); }

private:
    struct Free {
        void operator()(void* block) const;
    };
    using Block = std::unique_ptr<void, Free>;

    Block allocate(size_t size);

    const size_t leftToOthers_;
    std::atomic<uint64_t> allocatedBytes_ = 0;
    std::atomic<size_t> blockSize_ = 0;
    sys::Stock<Block> cached_;
};

template <class T>
void PooledDeleter::operator()(T* object) const {
    void* block = object;
    if constexpr (std::is_polymorphic_v<T>) {
        block = dynamic_cast<void*>(object);
    }
    object->~T();
    allocator->giveBack(block);
}

}  // namespace ZQV
