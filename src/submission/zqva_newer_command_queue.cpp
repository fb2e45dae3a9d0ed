/*
 * Puts the driver's own step in front of a Travik queue's commit: the device's sparse mappings are
 * flushed first, then the command buffers go to the base class. It also supplies begun command
 * buffers for mapping work. Initialization must come first, because a commit uses the device
 * pointer without a check.
 */
#include "submission/zqva_newer_command_queue.h"

#include "device/zqvs_device.h"
#include "submission/zqva_command_queue.h"

namespace ZQV {

bool ZQVQ7TFamilyCommandQueue_nyqnext::initWithDevice(Device& device, const NYQ4CommandQueueDescriptor& descriptor,
                                                      bool isDriverInternal) {
    device_ = &device;
    isDriverInternal_ = isDriverInternal;
    const TravikQueueArgs args =
        QueueCreationFlags::argsFor({.disableCrossQueueHazardTracking = true,
                                     .disableIOFencing = true,
                                     .enableLowLatencySignalSharedEvent = true,
                                     .enableLowLatencyWaitSharedEvent = true,
                                     .lockParameterBufferSizeToMax = descriptor.lockParameterBufferSizeToMax});
    return TravikNyxel4CommandQueue::initWithDevice(device.deviceRef, descriptor, args);
}

void ZQVQ7TFamilyCommandQueue_nyqnext::noMergeCommit(std::span<NYQ4CommandBuffer* const> commandBuffers,
                                                     TravikCommitFeedback* feedback) {
    // The flush comes before _commit so that mapping changes are handed over ahead of the work
    // that may touch those pages. The queue that maps the device's own heaps skips it.
    if (!isDriverInternal_) {
        device_->flushSparseMappings();
    }
    _commit(commandBuffers, feedback);
}

Ref<TravikNyxel4CommandBuffer> ZQVQ7TFamilyCommandQueue_nyqnext::allocateMappingCommandBuffer() {
    const Ref<NYQ4CommandAllocator> allocator = device()->newDevicePoolAliasedCommandAllocator();
    const Ref<NYQ4CommandBuffer> commandBuffer = device()->newCommandBuffer();
    // Either allocation can fail, so both are checked before the command buffer is begun with the
    // allocator.
    if (!allocator || !commandBuffer) {
        return nullptr;
    }
    commandBuffer->beginCommandBufferWithAllocator(allocator.get());
    return staticRefCast<TravikNyxel4CommandBuffer>(commandBuffer);
}

}  // namespace ZQV
