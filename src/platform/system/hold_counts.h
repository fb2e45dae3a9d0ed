// Reference counts for Hold: one for each thread and object. A cache line contains one thread's counts for 16 objects,
// so threads don't write to each other's cache lines, and an object needs only 128 bytes.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/lock.h"

#include <nyxel/ref.h>

#include <array>

namespace nyxel::detail {

/// Gives an object a reference count for each thread. take() returns the first of them.
class HoldCountStore {
    static constexpr size_t kObjects = 16;
    static constexpr size_t kThreads = 31;  ///< If there are more threads, some share a count.

public:
    using Counts = std::array<HoldCount, kThreads * kObjects>;

    HoldCount* take(uint32_t start);
    void giveBack(HoldCount& counts);

    static HoldCount& ownOf(HoldCount& counts) { return (&counts)[sys::threadNumber() % kThreads * kObjects]; }
    static void forEachOf(HoldCount& counts, auto&& use) {
        for (size_t thread = 0; thread < kThreads; ++thread) {
            use((&counts)[thread * kObjects]);
        }
    }

private:
    /// Aligned to its size, so that its address follows from the address of any count in it.
    struct alignas(2048) Block {
        static constexpr uint16_t kFull = 0xFFFF;

        Counts counts;
        uint16_t taken = 0;      ///< Bit i is set if an object uses the counts at i, i + 16, i + 32 and so on.
        Block** link = nullptr;  ///< The pointer to this block in the list of blocks with free counts.
        Block* next = nullptr;
    };
    static_assert(sizeof(Block) == alignof(Block));

    void add(Block& block);
    static void remove(Block& block);

    sys::ProcessLock<sys::UnfairLock> lock_;
    Block* withRoom_ = nullptr;
};

}  // namespace nyxel::detail
