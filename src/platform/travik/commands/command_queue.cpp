#include "platform/travik/commands/command_queue.h"

#include "platform/system/log.h"
#include "platform/system/work_queue.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/trace.h"
#include "support/zqvs_misuse.h"

#include <algorithm>

namespace nyxel {
namespace {

constexpr uint32_t kPriorityCount = 6;

constexpr ZQV::EventCommand emptyEventCommand() {
    return {{{}, sizeof(ZQV::EventCommand)}, {}};
}

}  // namespace

bool TravikNyxelCommandQueue::setGPUPriority(uint32_t priority, uint16_t offset) {
    if (priority >= kPriorityCount) {
        return false;
    }
    priority_ = priority;
    priorityOffset_ = offset;
    return true;
}

bool TravikNyxelCommandBuffer::initWithQueue(TravikNyxelCommandQueue& queue, bool retainedReferences) {
    if (travikControl().shouldFail(TravikFailure::BaseInit)) {
        return false;
    }
    queue_ = &queue;
    setDevice(queue.device());
    retainedReferences_ = retainedReferences;
    globalTraceObjectID_ = TravikNextGlobalTraceObjectID();
    takeStorage();
    return true;
}

void TravikNyxelCommandBuffer::takeStorage() {
    TravikDevice& device = queue_->deviceRef();
    storage_ = device.takeStorage();
    storage_->begin(device.hwResourcePools(), retainedReferences_);
    storage_->residencySets.add(left_.residencySets);
    storage_->privateData = left_.privateData;
}

void TravikNyxelCommandBuffer::leaveStorage() {
    left_ = {std::move(storage_->residencySets), storage_->privateData};
    queue_->deviceRef().recycleStorage(std::move(storage_));
}

TravikNyxelCommandBuffer::~TravikNyxelCommandBuffer() {
    if (storage_) {
        queue_->deviceRef().recycleStorage(std::move(storage_));
    }
}

void TravikNyxelCommandBuffer::configWithCommandBufferDescriptor(const NYQCommandBufferDescriptor& descriptor) {
    protectionOptions_ = descriptor.protectionOptions;
}

Ref<TravikNyxelCommandBuffer> TravikNyxelCommandBuffer::newSubCommandBuffer() const {
    auto sub = staticRefCast<TravikNyxelCommandBuffer>(queue_->commandBufferWithDescriptor(descriptor()));
    if (sub) {
        sub->setOwnedByParallelEncoder();
        sub->setSkipRender(skipRender());
        sub->storage_->privateData = storage_->privateData;
    }
    return sub;
}

void TravikNyxelCommandBuffer::encodeEvent(const ZQV::EventCommand& command, TravikEventOperation operation) {
    if (!checkIsOpen()) {
        return;
    }
    if (currentCommandEncoder()) {
        sys::reportFailure("An event cannot be encoded while a command encoder is encoding");
        return;
    }
    commitEncoder();
    storage_->appendKernelCommand(command);
    storage_->eventOperations.push_back(std::move(operation));
}

void TravikNyxelCommandBuffer::encodeSignalEvent(NYQEvent* event, uint64_t value) {
    if (!ZQV::checkObject(event, "event")) {
        return;
    }
    auto* signaled = static_cast<TravikNyxelEvent*>(event);
    ZQV::EventCommand command = emptyEventCommand();
    command.header.type = signaled->_encodeTravikKernelSignalEventCommandArgs(command.args, value);
    encodeEvent(command, {signaled, value, false});
}

void TravikNyxelCommandBuffer::encodeSignalEvent(NYQEvent* event, uint64_t value, uint32_t agentMask) {
    if (!ZQV::checkObject(event, "event")) {
        return;
    }
    auto* signaled = static_cast<TravikNyxelEvent*>(event);
    ZQV::EventCommand command = emptyEventCommand();
    command.header.type = signaled->_encodeTravikKernelSignalEventAgentCommandArgs(command.args, value, agentMask);
    encodeEvent(command, {signaled, value, false});
}

void TravikNyxelCommandBuffer::encodeWaitForEvent(NYQEvent* event, uint64_t value) {
    TravikNyxelCommandBuffer::encodeWaitForEvent(event, value, 0);
}

void TravikNyxelCommandBuffer::encodeWaitForEvent(NYQEvent* event, uint64_t value, uint32_t timeout) {
    if (!ZQV::checkObject(event, "event")) {
        return;
    }
    auto* awaited = static_cast<TravikNyxelEvent*>(event);
    ZQV::EventCommand command = emptyEventCommand();
    command.header.type = awaited->_encodeTravikKernelWaitEventCommandArgs(command.args, value, timeout);
    encodeEvent(command, {awaited, value, true});
}

void TravikNyxelCommandBuffer::didEndEncoder(const NYQCommandEncoder& encoder, bool hasRefusedBlit) {
    if (errorOptions_ & NYQCommandBufferErrorOptionEncoderExecutionStatus) {
        using enum NYQCommandEncoderErrorState;
        encoderInfos_.push_back({.label = encoder.label(),
                                 .uniqueID = encoder.getDriverUniqueID(),
                                 .errorState = hasRefusedBlit ? Faulted : Unknown});
    }
}

void TravikNyxelCommandBuffer::takeEncoderInfosOf(TravikNyxelCommandBuffer& other) {
    std::ranges::move(other.encoderInfos_, std::back_inserter(encoderInfos_));
    other.encoderInfos_.clear();
}

bool TravikNyxelCommandBuffer::checkIsOpen() const {
    const bool isOpen = status_ == NYQCommandBufferStatus::NotEnqueued;
    if (!isOpen) {
        sys::reportFailure("The command buffer has already been committed");
    }
    return isOpen;
}

void TravikNyxelCommandBuffer::addCompletedHandler(Handler handler) {
    if (checkIsOpen()) {
        completedHandlers_.push_back(std::move(handler));
    }
}

void TravikNyxelCommandBuffer::commit() {
    status_.store(NYQCommandBufferStatus::Committed, std::memory_order_release);
    TravikCommandBufferArgs args;
    fillCommandBufferArgs(args);
    const auto completeSelf = [](NYQObject& self) { static_cast<TravikNyxelCommandBuffer&>(self).complete(); };
    // Another thread may complete the work as soon as it is added, and its handler lets go of this and the queue.
    const Ref channel(&queue_->channel());
    channel->add(*storage_, args, {.target = this, .run = completeSelf});
    channel->begin();
}

void TravikNyxelCommandBuffer::complete() {
    if (!encoderInfos_.empty()) {
        getDriverEncoderInfoData(encoderInfos_);
    }
    status_.store(NYQCommandBufferStatus::Completed, std::memory_order_release);
    for (const Handler& handler : std::exchange(completedHandlers_, {})) {
        if (handler) {
            handler(*this);
        }
    }
    storage_->releaseResources();
    handlersDone_ = true;
    handlersDone_.notify_all();
}

void TravikNyxelCommandBuffer::waitUntilCompleted() {
    if (handlersDone_) {
        return;
    }
    if (queue_->channel().isCompletingOnThisThread()) {
        return sys::reportFailure("waitUntilCompleted would never return in a completion handler of the same queue");
    }
    if (status_ == NYQCommandBufferStatus::NotEnqueued) {
        sys::reportFailure("waitUntilCompleted is called before commit");  // Which another thread may still do.
    }
    const sys::WaitingForOthers waiting;
    handlersDone_.wait(false);
}

void TravikNyxelCommandBuffer::allocDebugBuffer() {
    if (!storage_->debugBuffer.start) {
        storage_->debugBuffer.allocate(travikControl().debugBufferSize);
        std::ranges::fill(getDebugBuffer(), 0);
    }
}

void TravikNyxelCommandBuffer::growDebugBuffer(size_t bytes) {
    if (!travikControl().shouldFail(TravikFailure::DebugBufferGrowth)) {
        const size_t oldSize = storage_->debugBuffer.size();
        storage_->debugBuffer.growBy(bytes);
        std::ranges::fill(getDebugBuffer().subspan(oldSize), 0);
    }
}

}  // namespace nyxel
