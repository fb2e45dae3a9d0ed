// A command buffer as the kernel receives it. It is checked against the rules of the format, and copied for observers.
#pragma once

#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/storage.h"

namespace nyxel {

/// What the driver passes to the kernel in addition to the commands.
struct TravikCommandBufferArgs {
    uint64_t deadline = 0;
    uint32_t deadlineNamespaceID = 0;
    uint32_t protectionOptions = 0;
    uint64_t globalTraceObjectID = 0;
};

/// An observer's copy of a submission. All memory that the submission can access stays readable during its lifetime.
struct TravikSubmission {
    struct Segment {
        TravikSegmentInfo info;
        std::vector<TravikResourceListEntry> resources;
    };

    TravikCommandBufferArgs args;
    uint64_t queueFlags = 0;
    std::vector<uint8_t> kernelCommands;
    std::vector<uint8_t> sideband;
    std::vector<Segment> segments;
    /// The resources in the residency sets of the command buffer and its queue.
    std::vector<uint32_t> residentResources;
    /// The memory of every listed or resident resource.
    std::vector<TravikMappedRange> memory;
    /// The command buffer's debug buffer, into which an observer can write like the GPU. Valid until completion.
    std::span<uint8_t> debugBuffer;
};

/// Reports each broken rule as a violation, and allocates nothing.
void TravikCheckSubmission(const TravikNyxelCommandBufferStorage& storage);
/// Checks what must still hold when some segments run long after their submission.
void TravikCheckDelayedSubmission(const TravikNyxelCommandBufferStorage& storage,
                                  std::span<const TravikSegmentInfo> segments);

TravikSubmission TravikCopySubmission(const TravikNyxelCommandBufferStorage& storage);

}  // namespace nyxel
