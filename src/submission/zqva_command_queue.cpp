/*
 * Creates the older interface's command queues and hands out their command buffers. The descriptor
 * becomes the kernel's creation flags during initialisation, and the three public ways to get a
 * command buffer all go through newCommandBuffer(). The queue also keeps its priority, a mask
 * taken from its labels and the backtrace of its creation, which reportCommit() passes to the
 * telemetry. These values, apart from the backtrace, are atomics.
 */
#include "submission/zqva_command_queue.h"

#include "device/zqvs_device.h"
#include "submission/zqva_command_buffer.h"
#include "support/zqva_trace_event.h"

namespace ZQV {
namespace {

constexpr uint32_t kInternalBuildPriority = 1;

}  // namespace

TravikQueueArgs QueueCreationFlags::argsFor(const NYQCommandQueueDescriptor& descriptor) {
    // Partitions 1 and 2 become 0 and 1 in the low 32 bits. Any other value, such as 0 or 3,
    // selects the whole device.
    const uint32_t partition = descriptor.devicePartition;
    return {.flags = kPartition(partition == 1 || partition == 2 ? partition - 1 : kWholeDevice) |
                     kCrossQueueHazardTracking(!descriptor.disableCrossQueueHazardTracking) |
                     kIOFencingDisabled(descriptor.disableIOFencing) |
                     kLowLatencySignal(descriptor.enableLowLatencySignalSharedEvent) |
                     kLowLatencyWait(descriptor.enableLowLatencyWaitSharedEvent) |
                     kMaxParameterBuffer(descriptor.lockParameterBufferSizeToMax)};
}

void emitCommandQueueLifetime(const Device& device, const char* message) {
    if (device.switches.commandQueueLifetimeTracing && sys::signpostsEnabled(kCommandQueueLifetimeLog)) {
        sys::emitSignpost(kCommandQueueLifetimeLog, "CommandQueueLifetime", message);
    }
}

bool ZQVQ7TFamilyCommandQueue::initWithDevice(Device& device, const NYQCommandQueueDescriptor& descriptor) {
    // Must come before the platform's initialisation can fail, because the destructor dereferences
    // `device_`.
    device_ = &device;
    if (!TravikNyxelCommandQueue::initWithDevice(device.deviceRef, QueueCreationFlags::argsFor(descriptor))) {
        return false;
    }
    if (device.switches.internalBuild) {
        setGPUPriority(kInternalBuildPriority);
    }
    creationBacktrace_ = ZQVATelemetry::captureBacktrace();
    return true;
}

ZQVQ7TFamilyCommandQueue::~ZQVQ7TFamilyCommandQueue() {
    emitCommandQueueLifetime(*device_, "CommandQueue is deallocated!");
}

Ref<ZQVQ7TFamilyCommandBuffer> ZQVQ7TFamilyCommandQueue::newCommandBuffer(bool retainedReferences) {
    Ref<ZQVQ7TFamilyCommandBuffer> commandBuffer = allocCommandBuffer();
    // A failed initialisation gives null, so callers must test the result before they use it, as
    // commandBufferWithDescriptor() does.
    if (!commandBuffer->initWithQueue(*this, retainedReferences)) {
        return nullptr;
    }
    return commandBuffer;
}

Ref<NYQCommandBuffer> ZQVQ7TFamilyCommandQueue::commandBuffer() {
    return newCommandBuffer(true);
}

Ref<NYQCommandBuffer> ZQVQ7TFamilyCommandQueue::commandBufferWithUnretainedReferences() {
    return newCommandBuffer(false);
}

Ref<NYQCommandBuffer> ZQVQ7TFamilyCommandQueue::commandBufferWithDescriptor(
    const NYQCommandBufferDescriptor& descriptor) {
    Ref<ZQVQ7TFamilyCommandBuffer> commandBuffer = newCommandBuffer(descriptor.retainedReferences);
    if (commandBuffer) {
        commandBuffer->configure(descriptor);
    }
    return commandBuffer;
}

void ZQVQ7TFamilyCommandQueue::setLabel(std::string_view label) {
    // Bits only accumulate: a later label adds its own and does not clear those of an earlier one.
    internalClientMask_ |= ZQVATelemetry::internalClientMask(label);
    TravikNyxelCommandQueue::setLabel(label);
}

uint32_t ZQVQ7TFamilyCommandQueue::resolveAndUpdateQueuePriority(uint32_t priority) {
    // Records the value that currentPriority() returns. Both setGPUPriority() overloads pass
    // through here, so the record follows either one.
    priority_.store(priority, std::memory_order_relaxed);
    return priority;
}

bool ZQVQ7TFamilyCommandQueue::setGPUPriority(uint32_t priority) {
    return TravikNyxelCommandQueue::setGPUPriority(resolveAndUpdateQueuePriority(priority));
}

bool ZQVQ7TFamilyCommandQueue::setGPUPriority(uint32_t priority, uint16_t offset) {
    return TravikNyxelCommandQueue::setGPUPriority(resolveAndUpdateQueuePriority(priority), offset);
}

void ZQVQ7TFamilyCommandQueue::reportCommit() {
    device_->telemetry.noteCommit(internalClientMask_.load(std::memory_order_relaxed));
    // The plain load spares later commits an atomic write. If two threads commit first at once,
    // exchange() returns false to just one of them, and that one reports.
    if (creationBacktrace_ && !backtraceLogged_.load(std::memory_order_relaxed) && !backtraceLogged_.exchange(true)) {
        device_->telemetry.telemetryEmitBacktraceInfo(*creationBacktrace_);
    }
}

}  // namespace ZQV
