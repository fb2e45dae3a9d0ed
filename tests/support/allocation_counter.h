// Counts heap allocations, for the tests which show that a path allocates nothing or leaves nothing behind.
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

}  // namespace nyxel::test
