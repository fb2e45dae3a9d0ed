// Pictures lie on large pages of their own. On small ones, a copy is up to a third slower or faster with the places
// that the system happens to find for them.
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
