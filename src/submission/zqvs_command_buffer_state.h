// The state that the encoders of a command buffer share.
#pragma once

#include "submission/zqva_resource_group_usage.h"

#include <vector>

namespace nyxel {
class TravikNyxelCommandBuffer;
class TravikNyxelCommandBufferStorage;
}  // namespace nyxel

namespace ZQV {

class Device;

/// Tells whether the GPU has finished the work of one of several encoders that share a kernel command.
struct ProgressMarker {
    const uint8_t* marker;  ///< Points to 0 until the GPU has finished the encoder's work.
    uint64_t encoderID;     ///< The application sees it as NYQCommandBufferEncoderInfo::uniqueID.
    uint64_t kernelEncoderID;
};

struct CommandBuffer {
    CommandBuffer(PooledAllocator& bindingBlocks, const TravikNyxelCommandBuffer* classicObject, uint32_t queuePriority)
        : classic(classicObject), priority(queuePriority), resourceGroupUsage(bindingBlocks) {}

    /// The flags for a new kernel command: ZQVStreamHardwareCommandRec::kFirstCommand or 0.
    uint32_t takeCommandFlags();

    const TravikNyxelCommandBuffer* const classic;  ///< Null for an NYQ4CommandBuffer.
    const uint32_t priority;
    /// Set again if the first kernel command is skipped, so that the next one counts as the first.
    bool firstKernelCommandPending = true;
    bool computeEncoderCreated = false;
    uint32_t deadlineProfileID = 0;
    std::vector<ProgressMarker> progressMarkers;
    ResourceGroupUsage resourceGroupUsage;
};

/// What an encoder needs of its command buffer.
struct EncoderLinks {
    Device& device;
    CommandBuffer& commandBuffer;
    TravikNyxelCommandBufferStorage& storage;
    const NYQCommandEncoder& encoder;
    /// Holds the profile-control program. Shaders call it first, to apply the kernel driver's settings to their core.
    TravikResourceInfo profileControlBuffer;
    uint32_t protectionOptions;
    uint64_t commandBufferTraceID;
};

}  // namespace ZQV
