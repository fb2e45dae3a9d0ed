// Counts heap allocations, to show that code allocates nothing or leaks nothing, and makes single ones fail.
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

/// The number of bytes that the process has allocated and not freed.
uint64_t allocatedBytes();

#ifndef NYXEL_SANITIZED  // The sanitizers replace the allocator.
/// During its lifetime, one of the calling thread's allocations fails. `number` counts from 1.
class RefusedAllocation {
public:
    explicit RefusedAllocation(uint64_t number);
    RefusedAllocation(const RefusedAllocation&) = delete;
    ~RefusedAllocation();
    bool hasHappened() const;
};
#endif

}  // namespace nyxel::test
