// Puts large allocations on large pages. On small ones, the speed of a copy varies by up to a third between runs.
#include <sys/mman.h>

#include <cstdlib>
#include <new>

void* operator new(size_t size) {
    constexpr size_t kLargePage = 2 << 20;
    const bool isLarge = size >= kLargePage;
    void* memory = isLarge ? std::aligned_alloc(kLargePage, size) : std::malloc(size);
    if (!memory) {
        throw std::bad_alloc();
    }
    if (isLarge) {
        madvise(memory, size, MADV_HUGEPAGE);
    }
    return memory;
}

void operator delete(void* memory) noexcept {
    std::free(memory);
}

void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}
