/*
 * Records commands and event operations in a storage taken from the device, and hands it to the
 * queue's channel in commit(). When the channel reaches the end of this work, it calls complete(),
 * which publishes the status, gives the storage back and has the handlers called on the channel's
 * delivery queue. What is outstanding is kept in unfinished_, in parts for work, deallocators and
 * handlers: finish() takes a part off, and waitUntilCompleted() waits for the parts that cannot
 * depend on its own thread.
 */
#include "platform/travik/commands/command_buffer.h"

#include "platform/system/log.h"
#include "platform/system/long_wait.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/trace.h"
#include "support/zqvs_misuse.h"

#include <algorithm>

namespace nyxel {
namespace {

constexpr ZQV::EventCommand emptyEventCommand() {
    return {{{}, sizeof(ZQV::EventCommand)}, {}};
}

bool reportCommitted() {
    sys::reportFailure("The command buffer has already been committed");
    return false;
}

}  // namespace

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

// Needs queue_ and retainedReferences_. What leaveStorage() saved in left_ goes into the new
// storage, so that residency sets and private data outlast the change.
void TravikNyxelCommandBuffer::takeStorage() {
    TravikDevice& device = queue_->deviceRef();
    storage_ = device.takeStorage();
    storage_->begin(device.hwResourcePools(), retainedReferences_);
    storage_->residencySets.add(left_.residencySets);
    storage_->privateData = left_.privateData;
}

void TravikNyxelCommandBuffer::leaveStorage() {
    // Saved before the storage goes back, as the device may then reuse it.
    left_ = {std::move(storage_->residencySets), storage_->privateData};
    queue_->deviceRef().recycleStorage(std::move(storage_));
}

TravikNyxelCommandBuffer::~TravikNyxelCommandBuffer() {
    if (status_ == NYQCommandBufferStatus::NotEnqueued && !completedHandlers_.empty()) {
        sys::printSparingly("Nyxel: A command buffer is released before its commit, so its handlers never run\n");
    }
    // Both complete() and leaveStorage() move the storage away, so this returns one that neither
    // has given back.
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
    // Counted after the encoder's commands and this one are in, so that the channel performs the
    // operation behind them. If there are 2 segments by now, it comes between the second and the
    // third.
    operation.segmentsBefore = storage_->segments().size();
    storage_->eventOperations.push_back(std::move(operation));
}

void TravikNyxelCommandBuffer::encodeSignalEvent(NYQEvent* event, uint64_t value) {
    if (!TravikCheckSignal(event, value)) {
        return;
    }
    auto* signaled = static_cast<TravikNyxelEvent*>(event);
    ZQV::EventCommand command = emptyEventCommand();
    command.header.type = signaled->_encodeTravikKernelSignalEventCommandArgs(command.args, value);
    encodeEvent(command, {signaled, value, false});
}

void TravikNyxelCommandBuffer::encodeSignalEvent(NYQEvent* event, uint64_t value, uint32_t agentMask) {
    if (!TravikCheckSignal(event, value)) {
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
    // Moved-from elements stay in the list, and complete() of the other command buffer would still
    // pass them on.
    other.encoderInfos_.clear();
}

bool TravikNyxelCommandBuffer::checkIsOpen() const {
    return status_ == NYQCommandBufferStatus::NotEnqueued || reportCommitted();
}

bool TravikNyxelCommandBuffer::takeForCommit() {
    // If several threads try to commit, one finds the flag unset and goes on, and the others
    // report. commit() does not test the flag itself.
    return !isTakenForCommit_.exchange(true, std::memory_order_relaxed) || reportCommitted();
}

void TravikNyxelCommandBuffer::addCompletedHandler(Handler handler) {
    const Ref self(this);  // The handler may run at once, and release this command buffer.
    if (status_ != NYQCommandBufferStatus::NotEnqueued) {
        sys::reportFailure("addCompletedHandler is called after commit; the handler still runs");
    }
    if (!handler) {
        return;
    }
    // The status becomes Completed under this lock, too. A handler added before that is found by
    // complete(); one added later sees the status and is delivered below. So none is lost.
    std::unique_lock guard(handlersLock_);
    completedHandlers_.push_back(std::move(handler));
    if (status_ == NYQCommandBufferStatus::Completed) {
        guard.unlock();
        deliverHandlers({});
    }
}

void TravikNyxelCommandBuffer::commit() {
    // From here on, checkIsOpen() refuses further encoding, as the storage must not change once
    // the channel has it.
    status_.store(NYQCommandBufferStatus::Committed, std::memory_order_release);
    TravikCommandBufferArgs args;
    fillCommandBufferArgs(args);
    const auto completeSelf = [](NYQObject& self, TravikChannel&) {
        static_cast<TravikNyxelCommandBuffer&>(self).complete();
    };
    const TravikDeallocatorsLater later;
    // After add(), another thread may complete this command buffer, and a handler may release it.
    // So the last call uses this local reference and no member.
    const Ref channel(&queue_->channel());
    channel->add(*storage_, args, {.target = this, .run = completeSelf});
    channel->begin();
}

void TravikNyxelCommandBuffer::complete() {
    if (!encoderInfos_.empty()) {
        // Comes before the change of status, so that a thread which sees Completed finds the
        // encoder infos filled in.
        getDriverEncoderInfoData(encoderInfos_);
    }
    std::unique_lock guard(handlersLock_);
    const bool hasHandlers = !completedHandlers_.empty();
    status_.store(NYQCommandBufferStatus::Completed, std::memory_order_release);
    guard.unlock();

    TravikDeallocatorsLater later;
    std::vector<Hold> held;  // The application's objects that its handlers may still use.
    if (hasHandlers) {
        storage_->moveObjectsTo(held);
    }
    storage_->releaseResources();
    queue_->deviceRef().recycleStorage(std::move(storage_));
    if (hasHandlers) {
        deliverHandlers(std::move(held));
    }
    // Read after deliverHandlers(), which announces this command buffer's own call to the queue,
    // and before finish(), as the threads that it wakes use the value in waitUntilCompleted().
    callsSoFar_ = queue_->submittedCalls();
    if (later.hasAny()) {
        later.submit([self = Ref(this)] { self->finish(kDeallocators); });
        // Does not wait for the deallocators, as one of them may be waiting for this very work.
        finish(kWork);
    } else {
        finish(kWork | kDeallocators);
    }
}

std::vector<NYQCommandBuffer::Handler> TravikNyxelCommandBuffer::takeHandlers() {
    const std::lock_guard guard(handlersLock_);
    // The handlers are called later without the lock, so that they can call addCompletedHandler()
    // themselves.
    return std::exchange(completedHandlers_, {});
}

bool TravikNyxelCommandBuffer::hasHandlersToCall() {
    const std::lock_guard guard(handlersLock_);
    return !completedHandlers_.empty();
}

/// Submits a task that calls all completion handlers which have been added by the time it runs.
void TravikNyxelCommandBuffer::deliverHandlers(std::vector<Hold> held) {
    // Added before the task is submitted, as that may end on another thread at once. This is a
    // count, not a flag: two handlers added after completion make two tasks. The first may take
    // both handlers and leave the second none, but each takes off its own kHandlers.
    unfinished_ += kHandlers;
    queue_->willCallHandlers();
    queue_->channel().deliver([self = Ref(this), held = std::move(held)]() mutable {
        const TravikCallingHandlers calling;
        std::vector<Handler> handlers = self->takeHandlers();
        for (const Handler& handler : handlers) {
            handler(*self);
        }
        {
            const TravikDeallocating deallocating;
            handlers.clear();  // Handlers may hold the last references to objects, whose deallocators then run.
            held.clear();
        }
        self->queue_->haveCalledHandlers();
        self->finish(kHandlers);
    });
}

void TravikNyxelCommandBuffer::finish(uint32_t part) {
    // A part must be taken off once for each time it was put in. One subtraction more would borrow
    // from the other parts.
    unfinished_ -= part;
    unfinished_.notify_all();
}

void TravikNyxelCommandBuffer::waitUntilCompleted() {
    uint32_t unfinished = unfinished_;
    if (unfinished == 0 && queue_->returnedCalls() >= callsSoFar_) {
        return;
    }
    if (status_ == NYQCommandBufferStatus::NotEnqueued) {
        // Doesn't return after this report, as another thread may still commit.
        sys::reportFailure("waitUntilCompleted is called before commit");
    }
    const Ref self(this);  // exit() on another thread may destroy the global variable that holds this.
    const auto describe = [this] {
        return status_ == NYQCommandBufferStatus::Completed ? sys::LongWait::kForHandler : "";
    };
    const sys::LongWait longWait(describe);
    // Doesn't wait for what may be waiting for this thread. In a handler of this queue, that is any handler. In a
    // deallocator, it is any handler or deallocator.
    const bool isDeallocating = TravikDeallocating::onThisThread();
    // Say a handler waits for its own command buffer. Deliveries run one at a time, so kHandlers
    // stays until this handler returns, and waiting for it would never end. Without that part, the
    // loop ends when work and deallocators are done. A thread outside handlers and deallocators
    // gets ~0u, and waits until unfinished_ is 0.
    const uint32_t awaited = isDeallocating                                 ? kWork
                             : queue_->channel().isDeliveringOnThisThread() ? kWork | kDeallocators
                                                                            : ~0u;
    for (; unfinished & awaited; unfinished = unfinished_) {
        // Wakes on a change of any part, even one that is not awaited, so the loop reads and tests
        // the value again.
        unfinished_.wait(unfinished);
    }
    // A handler may wait for its own command buffer, whose work is done.
    if (!isDeallocating && (unfinished & ~kDeallocators) && hasHandlersToCall()) {
        // In a handler, only kHandlers can be left after the loop. If it waits for its own command
        // buffer, takeHandlers() has emptied the list, and nothing is reported. Another command
        // buffer of the queue may still have its handlers listed.
        sys::reportFailure(
            "In a completion handler, waitUntilCompleted does not wait for other handlers of the same queue");
    }
    // Also waits for the handlers of earlier command buffers, unless this thread runs a handler or a deallocator.
    // If a handler waited for these, too, the handlers of two queues could wait for each other forever.
    if (awaited == ~0u && !TravikCallingHandlers::onThisThread()) {
        queue_->waitForCalls(callsSoFar_);
    }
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
        // Clears only what was added, and keeps the contents: if 4096 bytes grow by 1024, clearing
        // starts at offset 4096. The span is fetched after the growth, so that it covers the new
        // size.
        std::ranges::fill(getDebugBuffer().subspan(oldSize), 0);
    }
}

}  // namespace nyxel
