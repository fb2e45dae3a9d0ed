// The counts by which threads hold an object, each for itself. Those of several objects share their memory: what a
// thread counts lies side by side, so that no two threads write to one cache line, and an object takes 128 bytes.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/lock.h"

#include <nyxel/ref.h>

#include <array>

namespace nyxel::detail {

/// An object's counts are known by the first thread's.
class HoldCountStore {
    static constexpr size_t kObjects = 16;
    static constexpr size_t kThreads = 31;  ///< If there are more, some count together.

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
    /// Aligned to its size, so that an object's counts tell where theirs begins.
    struct alignas(2048) Block {
        static constexpr uint16_t kFull = 0xFFFF;

        Counts counts;
        uint16_t taken = 0;  ///< A bit for each object.
        // Among those with room.
        Block** link = nullptr;
        Block* next = nullptr;
    };
    static_assert(sizeof(Block) == alignof(Block));

    void add(Block& block);
    static void remove(Block& block);

    sys::ProcessLock<sys::UnfairLock> lock_;
    Block* withRoom_ = nullptr;
};

}  // namespace nyxel::detail
