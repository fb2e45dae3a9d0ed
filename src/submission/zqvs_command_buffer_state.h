// The state that the encoders of a command buffer share, in both generations of the interface.
#pragma once

#include "submission/zqva_resource_group_usage.h"

#include <vector>

namespace nyxel {
class TravikNyxelCommandBuffer;
class TravikNyxelCommandBufferStorage;
}  // namespace nyxel

namespace ZQV {

class Device;

/// One of several encoders in the same kernel command. The marker tells whether the GPU got that far.
struct ProgressMarker {
    const uint8_t* marker;  ///< Points into the progress-marker pool. The byte is 0 until the GPU gets there.
    uint64_t encoderID;     ///< The identifier that the application knows.
    uint64_t kernelEncoderID;
};

struct CommandBuffer {
    CommandBuffer(PooledAllocator& bindingBlocks, const TravikNyxelCommandBuffer* classicObject, uint32_t queuePriority)
        : classic(classicObject), priority(queuePriority), resourceGroupUsage(bindingBlocks) {}

    /// Returns the flags of a new kernel command, and marks the first one as such.
    uint32_t takeCommandFlags();

    const TravikNyxelCommandBuffer* const classic;  ///< Null in the newer generation.
    const uint32_t priority;
    /// Set again if the first command is skipped.
    bool firstKernelCommandPending = true;
    bool computeEncoderCreated = false;
    uint32_t deadlineProfileID = 0;
    std::vector<ProgressMarker> progressMarkers;
    ResourceGroupUsage resourceGroupUsage;
};

/// What an encoder's context needs of its command buffer, which returns it from linksFor(encoder).
struct EncoderLinks {
    Device& device;
    CommandBuffer& commandBuffer;
    TravikNyxelCommandBufferStorage& storage;
    const NYQCommandEncoder& encoder;
    /// The memory of the profile-control programs, which any command may run.
    TravikResourceInfo profileControlBuffer;
    uint32_t protectionOptions;
    uint64_t commandBufferTraceID;
};

}  // namespace ZQV
