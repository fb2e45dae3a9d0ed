// A command buffer as the kernel receives it: checked against the rules of the format, and copied for whoever looks.
#pragma once

#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/storage.h"

namespace nyxel {

/// What the command buffer's driver class tells the kernel beside the commands.
struct TravikCommandBufferArgs {
    uint64_t deadline = 0;
    uint32_t deadlineNamespaceID = 0;
    uint32_t protectionOptions = 0;
    uint64_t globalTraceObjectID = 0;
};

/// The copy that observers get. The memory that it can reach stays readable for as long as it exists.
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
    /// What the residency sets of the command buffer and of its queue hold.
    std::vector<uint32_t> residentResources;
    /// Of every listed or resident resource.
    std::vector<TravikMappedRange> memory;
    /// The command buffer's own, for an observer that plays the GPU's part. Valid until completion.
    std::span<uint8_t> debugBuffer;
};

/// Reports a violation for each broken rule, and allocates nothing.
void TravikCheckSubmission(const TravikNyxelCommandBufferStorage& storage);
/// The same for what must still hold when some of its segments run, where that is long after they were submitted.
void TravikCheckDelayedSubmission(const TravikNyxelCommandBufferStorage& storage,
                                  std::span<const TravikSegmentInfo> segments);

TravikSubmission TravikCopySubmission(const TravikNyxelCommandBufferStorage& storage);

}  // namespace nyxel
