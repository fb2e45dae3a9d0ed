#include "tests/support/allocation_counter.h"

#include "platform/system/lock.h"

#include <malloc.h>

#include <cstddef>

namespace {
thread_local uint64_t threadAllocations = 0;
}

#ifdef NYXEL_SANITIZED

// The sanitizers replace the allocator, and call this hook for every allocation.
extern "C" void __sanitizer_malloc_hook(const volatile void*, size_t) {
    ++threadAllocations;
}
extern "C" size_t __sanitizer_get_current_allocated_bytes();

uint64_t nyxel::test::allocatedBytes() {
    return __sanitizer_get_current_allocated_bytes();
}

#else

uint64_t nyxel::test::allocatedBytes() {
    const auto heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

// Counting replacements for the C library's allocation functions, which operator new also uses.
extern "C" {

void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size) noexcept {
    ++threadAllocations;
    return __libc_malloc(size);
}

void* calloc(size_t count, size_t size) noexcept {
    ++threadAllocations;
    return __libc_calloc(count, size);
}

void* realloc(void* block, size_t size) noexcept {
    ++threadAllocations;
    return __libc_realloc(block, size);
}

void* aligned_alloc(size_t alignment, size_t size) noexcept {
    ++threadAllocations;
    return __libc_memalign(alignment, size);
}
}

#endif

namespace nyxel::test {

AllocationCounter::AllocationCounter() {
    // A thread's first lock allocates memory, which must not count.
    sys::UnfairLock lock;
    lock.lock();
    lock.unlock();
    start_ = threadAllocations;
}

uint64_t AllocationCounter::count() const {
    return threadAllocations - start_;
}

}  // namespace nyxel::test
