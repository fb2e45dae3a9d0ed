// Counts heap allocations, for the tests which show that a path allocates nothing.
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

}  // namespace nyxel::test
