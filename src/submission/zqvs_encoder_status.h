// The debug buffer, in which the GPU reports how far each encoder of a command buffer got.
#pragma once

#include "submission/zqvs_command_buffer_state.h"

#include <nyxel/command_buffer.h>

namespace ZQV {

/// Followed by `entryCount` words of EncoderStatusWord.
struct DebugBufferHead {
    uint32_t entryCount;
    uint32_t reserved;

    /// The GPU may write two entries for each segment, which is one kernel command.
    static constexpr uint64_t bytesFor(uint64_t segmentCount) {
        return sizeof(DebugBufferHead) + 2 * segmentCount * sizeof(uint64_t);
    }
};

struct EncoderStatusWord {
    static constexpr BitField<0, 57> kEncoderID{};
    static constexpr BitField<57, 2> kStatus{};
};

/// Fills in the error state of each encoder that is not faulted already.
void decodeEncoderStatus(std::span<const uint8_t> debugBuffer, std::span<const ProgressMarker> markers,
                         std::span<NYQCommandBufferEncoderInfo> infos);

}  // namespace ZQV
