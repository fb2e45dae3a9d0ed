/*
 * Sets up the allocator with its own resource pools or the device's, adds up its memory, and tells
 * the device when command buffer activity starts and ends. commandBufferActivity_ remembers
 * whether a start was reported, so starts and completions stay paired however many command buffers
 * there are.
 */
#include "submission/zqva_command_allocator.h"

#include "device/zqvs_device.h"

namespace ZQV {

bool ZQVQ7TFamilyCommandAllocator_nyqnext::initWithDevice(Device& device,
                                                          const NYQ4CommandAllocatorDescriptor& descriptor) {
    device_ = &device;
    if (!TravikNyxel4CommandAllocator::initWithDevice(device.deviceRef, descriptor)) {
        return false;
    }
    initResourcePools();
    return true;
}

bool ZQVQ7TFamilyCommandAllocator_nyqnext::initWithDeviceAndAliasToDevicePools(Device& device) {
    device_ = &device;
    return TravikNyxel4CommandAllocator::initWithDeviceAndAliasToDevicePools(device.deviceRef);
}

// Reads device_, which must be set before.
void ZQVQ7TFamilyCommandAllocator_nyqnext::initResourcePools() {
    setHwResourcePool(device_->setupHWResourcePools());
}

uint64_t ZQVQ7TFamilyCommandAllocator_nyqnext::allocatedSize() const {
    uint64_t size = TravikNyxel4CommandAllocator::allocatedSize();
    for (const auto* cache : {&encoderBlock, &framebufferBlock, &auxiliaryBlock, &renderChunks, &framebufferChunks}) {
        size += cache->allocatedBytes();
    }
    return size;
}

void ZQVQ7TFamilyCommandAllocator_nyqnext::alertCommandBufferActivityStart() {
    // The plain read avoids an atomic write once activity has started. Of several threads that get
    // past it, the exchange lets only one notify the device.
    if (!commandBufferActivity_ && !commandBufferActivity_.exchange(true)) {
        device_->decay.alertCommandBufferActivityStart();
    }
}

void ZQVQ7TFamilyCommandAllocator_nyqnext::endActivity() {
    if (commandBufferActivity_ && commandBufferActivity_.exchange(false)) {
        device_->decay.alertCommandBufferActivityComplete();
    }
}

void ZQVQ7TFamilyCommandAllocator_nyqnext::reset() {
    endActivity();
    TravikNyxel4CommandAllocator::reset();
}

}  // namespace ZQV
