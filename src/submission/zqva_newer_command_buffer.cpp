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
    if (!checkCanBegin(newAllocator)) {
        return;
    }
    // What the last use left behind points into its storage.
    releaseMergeableRender();
    continueEndedPart = nullptr;
    _impl->progressMarkers.clear();
    _impl->resourceGroupUsage.reset();

    TravikNyxel4CommandBuffer::beginCommandBufferWithAllocator(newAllocator, options);
    useDeviceResidencySet();
    allocator().alertCommandBufferActivityStart();
}

void ZQVQ7TFamilyCommandBuffer_nyqnext::endCommandBuffer() {
    endForgottenEncoder();
    ZQVQ7TFamilyCommandBuffer_nyqnext::commitEncoder();  // A mergeable pass stays open.
    sparseMappingEncoder_.reset();
    if (commandAllocator()) {
        // The texture heap may have become sparse while this command buffer was being encoded.
        useDeviceResidencySet();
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

void ZQVQ7TFamilyCommandBuffer_nyqnext::checkNoProgramInfoBuffer(const void* buffer, uint64_t capacity) {
    if (buffer || capacity != 0) {
        sys::reportFailure("Sampling supports NULL buffer mode only in Nyxel 4");
    }
}

}  // namespace ZQV
