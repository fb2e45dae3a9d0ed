// What the encoders of one command buffer share, in both generations of the interface.
#pragma once

#include "submission/zqva_resource_group_usage.h"

#include <vector>

namespace nyxel {
class TravikNyxelCommandBuffer;
class TravikNyxelCommandBufferStorage;
}  // namespace nyxel

namespace ZQV {

class Device;

/// Lets the status of a kernel command be told apart for each of the encoders that were joined into it.
struct ProgressMarker {
    const uint8_t* marker;  ///< In the progress-marker pool; 0 until the GPU has got this far.
    uint64_t encoderID;     ///< Of the encoder that the application saw.
    uint64_t kernelEncoderID;
};

struct CommandBuffer {
    CommandBuffer(PooledAllocator& bindingBlocks, const TravikNyxelCommandBuffer* classicObject, uint32_t queuePriority)
        : classic(classicObject), priority(queuePriority), resourceGroupUsage(bindingBlocks) {}

    /// The flags word of a kernel command that is being opened.
    uint32_t takeCommandFlags();

    const TravikNyxelCommandBuffer* const classic;  ///< Null in the newer generation.
    const uint32_t priority;
    /// A skipped first command sets it again.
    bool firstKernelCommandPending = true;
    bool computeEncoderCreated = false;
    uint32_t deadlineProfileID = 0;
    std::vector<ProgressMarker> progressMarkers;
    ResourceGroupUsage resourceGroupUsage;
};

/// What ties an encoder's context to its command buffer, which hands it out with linksFor(encoder).
struct EncoderLinks {
    Device& device;
    CommandBuffer& commandBuffer;
    TravikNyxelCommandBufferStorage& storage;
    const NYQCommandEncoder& encoder;
    /// Holds the profile-control programs, which every command may run.
    TravikResourceInfo profileControlBuffer;
    uint32_t protectionOptions;
    uint64_t commandBufferTraceID;
};

}  // namespace ZQV
