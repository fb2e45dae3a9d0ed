// The driver's NYQ4CommandQueue.
#pragma once

#include "platform/travik/commands/command_queue4.h"
#include "support/zqvs_base.h"

namespace ZQV {

class Device;

class ZQVQ7TFamilyCommandQueue_nyqnext : public TravikNyxel4CommandQueue {
public:
    /// `isDriverInternal` is for the queue that maps the pages of the device's own sparse heaps.
    bool initWithDevice(Device& device, const NYQ4CommandQueueDescriptor& descriptor, bool isDriverInternal = false);

    void noMergeCommit(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback);

    Device& core() const { return *device_; }

protected:
    Ref<TravikNyxel4CommandBuffer> allocateMappingCommandBuffer() final;

private:
    Device* device_ = nullptr;
    bool isDriverInternal_ = false;
};

}  // namespace ZQV
