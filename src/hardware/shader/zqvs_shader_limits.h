// Limits of a shader core that compiler replies, pipelines and encoders must observe.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

/// The number of threads that execute together.
constexpr uint32_t kSimdWidth = 32;

constexpr uint32_t kMaxThreadsPerThreadgroup = 1024;
constexpr uint32_t kMaxThreadgroupMemory = 32 * KiB;
constexpr uint32_t kMaxThreadgroupBuffers = 35;
/// Set in all offsets of threadgroup buffers that programs receive.
constexpr uint32_t kThreadgroupOffsetFlag = 0x80000000;

/// Launches and stage words store the address of a state-load program in these units.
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
