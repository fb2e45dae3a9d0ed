// Counts heap allocations, to show that code allocates nothing or leaks nothing.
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

}  // namespace nyxel::test
