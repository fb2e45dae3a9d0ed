// How much stack a thread of an application's program may have.
#pragma once

#include <cstdint>

namespace ZQV {

constexpr uint32_t maxStackBytes(bool allowsLargeStack) {
    constexpr uint32_t kMaxStackBytes = 261'732;
    return allowsLargeStack ? 16 * kMaxStackBytes : kMaxStackBytes;
}

constexpr bool exceedsStackLimit(uint64_t stackBytes, bool allowsLargeStack) {
    return stackBytes > maxStackBytes(allowsLargeStack);
}

}  // namespace ZQV
