#include "submission/zqva_newer_command_buffer.h"

#include "platform/system/log.h"

namespace ZQV {
namespace {

constexpr uint32_t kFixedPriority = 1;

}  // namespace

bool ZQVQ7TFamilyCommandBuffer_nyqnext::initWithDevice(Device& device) {
    return TravikNyxel4CommandBuffer::initWithDevice(device.deviceRef) && createImpl(device, nullptr, kFixedPriority);
}

ZQVQ7TFamilyCommandBuffer_nyqnext::~ZQVQ7TFamilyCommandBuffer_nyqnext() {
    if (_impl) {
        releaseMergeableRender();
        sparseMappingEncoder_.reset();
        _impl.reset();
    }
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::beginCommandBufferWithAllocator(NYQ4CommandAllocator* newAllocator,
                                                                        const NYQ4CommandBufferOptions& options) {
    if (!takeForBeginning(newAllocator)) {
        return;
    }
    // Clear the members that still point into the storage of the command buffer's last use.
    releaseMergeableRender();
    partsSetAside_.clear();
    _impl->progressMarkers.clear();
    _impl->resourceGroupUsage.reset();

    TravikNyxel4CommandBuffer::beginCommandBufferWithAllocator(newAllocator, options);
    useDeviceResidencySet();
    allocator().alertCommandBufferActivityStart();
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::endCommandBuffer() {
    endForgottenEncoder();
    // Ends only a pending sparse-mapping command. A render pass may stay open, to go on in the next command buffer.
    ZQVQ7TFamilyCommandBuffer_nyqnext::commitEncoder();
    sparseMappingEncoder_.reset();
    if (commandAllocator()) {
        // The device's first texture view pool moves all texture descriptors to sparse memory. If it was created during
        // encoding, that memory is not in this command buffer's residency sets yet.
        useDeviceResidencySet();
    }
    for (const auto& part : partsSetAside_) {
        // `part` is a command buffer that took over earlier work of this one. It needs all residency sets of this
        // command buffer, even those that were added later.
        static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext&>(*part).storage_->residencySets.add(storage_->residencySets);
    }
    TravikNyxel4CommandBuffer::endCommandBuffer();
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::commitEncoder() {
    if (sparseMappingEncoder_) {
        sparseMappingEncoder_->endPendingCommand();
    }
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::closeKernelCommands(size_t size, const uint8_t* kernelCommand) {
    TravikNyxelCommandBufferStorageBeginKernelCommands(commandBufferStorage(), kernelCommand);
    TravikNyxelCommandBufferStorageEndKernelCommands(commandBufferStorage(), kernelCommand + size);
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::keepMergeableRender(Lent<void> context, Lent<void> framebuffer) {
    releaseMergeableRender();
    _mergeable_render = std::move(context);
    _mergeable_framebuffer = std::move(framebuffer);
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::releaseMergeableRender() {
    _mergeable_render.reset();
    _mergeable_framebuffer.reset();
}

bool ZQVQ7TFamilyCommandBuffer_nyqnext::setOpenPartAside() {
    if (!_mergeable_render) {
        return true;
    }
    const Ref<NYQ4CommandBuffer> part = device()->newCommandBuffer();
    if (!part) {
        return false;
    }
    auto& other = static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext&>(*part);
    other.beginCommandBufferWithAllocator(commandAllocator(), {protectionOptions()});
    std::swap(storage_, other.storage_);
    std::swap(_impl, other._impl);
    other.keepMergeableRender(std::move(_mergeable_render), std::move(_mergeable_framebuffer));
    other.globalTraceObjectID_ = globalTraceObjectID_;
    other.endCommandBuffer();

    storage_->residencySets.add(other.storage_->residencySets);
    storage_->privateData = other.storage_->privateData;
    storage_->objectList.add(storage_->privateData.buffer);
    partsSetAside_.push_back(part);
    return true;
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::checkNoProgramInfoBuffer(const void* buffer, uint64_t capacity) {
    if (buffer || capacity != 0) {
        sys::reportFailure("Sampling supports NULL buffer mode only in Nyxel 4");
    }
}

}  // namespace ZQV
