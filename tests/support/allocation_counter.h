// Counts heap allocations, for the tests which show that a path allocates nothing or leaves nothing behind, and refuses
// them, for those which show that something goes or goes on without.
#pragma once

#include <cstdint>

namespace nyxel::test {

/// Counts the calling thread's allocations from its construction on.
class AllocationCounter {
public:
    AllocationCounter();
    uint64_t count() const;

private:
    uint64_t start_;
};

/// What the process has allocated and not freed.
uint64_t allocatedBytes();

#ifndef NYXEL_SANITIZED  // They own the allocator.
/// While it lives, the calling thread is refused one of its allocations, counted from 1.
class RefusedAllocation {
public:
    explicit RefusedAllocation(uint64_t number);
    RefusedAllocation(const RefusedAllocation&) = delete;
    ~RefusedAllocation();
    bool hasHappened() const;
};
#endif

}  // namespace nyxel::test
