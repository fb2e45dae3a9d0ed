// How much stack a thread of an application's program may have.
#pragma once

#include <cstdint>

namespace ZQV {

constexpr bool exceedsStackLimit(uint64_t stackBytes, bool allowsLargeStack) {
    constexpr uint64_t kMaxStackBytes = 261'732;
    return stackBytes > (allowsLargeStack ? 16 * kMaxStackBytes : kMaxStackBytes);
}

}  // namespace ZQV
