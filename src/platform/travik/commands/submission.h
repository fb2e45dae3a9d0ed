// A command buffer as the kernel receives it. The simulated kernel checks its format, and copies it for tests.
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

/// A test's copy of a submitted command buffer. It keeps all memory readable that the commands can access.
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
    /// The memory of all resources in `segments` and `residentResources`.
    std::vector<TravikMappedRange> memory;
    /// Tests can write each encoder's status here, in place of the GPU, until the command buffer completes.
    std::span<uint8_t> debugBuffer;
};

/// Reports faults in the commands and their resource lists, such as released resources.
void TravikCheckSubmission(const TravikNyxelCommandBufferStorage& storage);
/// Reports resources that were released after the submission, but before the commands in `segments` run.
void TravikCheckDelayedSubmission(const TravikNyxelCommandBufferStorage& storage,
                                  std::span<const TravikSegmentInfo> segments);

TravikSubmission TravikCopySubmission(const TravikNyxelCommandBufferStorage& storage);

}  // namespace nyxel
