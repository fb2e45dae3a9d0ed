#include "submission/zqva_command_allocator.h"

#include "device/zqvs_device.h"
#include "platform/system/fault.h"

namespace ZQV {

void LentDeleter::operator()(const void*) {
    destroy(block);
    cache->giveBack({block, size});
    allocator.reset();
}

StateBlockCache::~StateBlockCache() {
    for (const Block block : idle_) {
        free(block);
    }
}

void StateBlockCache::giveBack(Block block) {
    const std::lock_guard guard(lock_);
    idle_.push_back(block);
}

void StateBlockCache::free(Block block) {
    operator delete(block.bytes, kAlignment);
    allocatedBytes_ -= block.size;
}

StateBlockCache::Block StateBlockCache::take(size_t size) {
    const std::lock_guard guard(lock_);
    if (!idle_.empty()) {
        const Block block = idle_.back();
        idle_.pop_back();
        if (block.size >= size) {
            return block;
        }
        free(block);
    }
    if (sys::hostAllocationFails()) {
        return {};
    }
    allocatedBytes_ += size;
    return {operator new(size, kAlignment), size};
}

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
    if (!std::exchange(commandBufferActivity_, true)) {
        device_->decay.alertCommandBufferActivityStart();
    }
}

void ZQVQ7TFamilyCommandAllocator_nyqnext::endActivity() {
    if (std::exchange(commandBufferActivity_, false)) {
        device_->decay.alertCommandBufferActivityComplete();
    }
}

void ZQVQ7TFamilyCommandAllocator_nyqnext::reset() {
    endActivity();
    TravikNyxel4CommandAllocator::reset();
}

}  // namespace ZQV
