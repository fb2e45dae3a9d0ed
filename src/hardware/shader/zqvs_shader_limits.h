// Limits of a shader core that compiler replies, pipelines and encoders must observe.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

constexpr uint32_t kSimdWidth = 32;

constexpr uint32_t kMaxThreadsPerThreadgroup = 1024;
constexpr uint32_t kMaxThreadgroupMemory = 32 * KiB;
constexpr uint32_t kMaxThreadgroupBuffers = 35;
/// Compiled programs expect this bit in every offset of a threadgroup buffer that the driver gives them.
constexpr uint32_t kThreadgroupOffsetFlag = 0x80000000;

/// The alignment of state-load programs, which fill a shader's registers. The GPU takes their addresses in this unit.
constexpr size_t kStateLoadAlignment = 64;

/// The stack size that each thread of an application's program may have.
constexpr uint32_t maxStackBytes(bool allowsLargeStack) {
    constexpr uint32_t kMaxStackBytes = 261'732;
    return allowsLargeStack ? 16 * kMaxStackBytes : kMaxStackBytes;
}

constexpr bool exceedsStackLimit(uint64_t stackBytes, bool allowsLargeStack) {
    return stackBytes > maxStackBytes(allowsLargeStack);
}

}  // namespace ZQV
