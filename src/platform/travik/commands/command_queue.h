// The bases of the classic interface's queues and command buffers.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "platform/travik/commands/channel.h"
#include "platform/travik/commands/command_buffer_base.h"
#include "platform/travik/device.h"
#include "support/zqvs_misuse.h"

#include <nyxel/command_queue.h>

namespace nyxel {

/// What the queues of both interfaces share. `Interface` is NYQCommandQueue or NYQ4CommandQueue.
template <class Interface>
class TravikCommandQueueBase : public Interface {
public:
    TravikDevice& deviceRef() const { return *deviceRef_; }
    TravikChannel& channel() const { return *channel_; }

    void addResidencySet(NYQResidencySet* set) final {
        if (ZQV::checkObject(set, "set")) {
            channel_->addResidencySet(set);
        }
    }
    void removeResidencySet(NYQResidencySet* set) final { channel_->removeResidencySet(set); }
    void addInternalResidencySet(NYQResidencySet* set) { channel_->addResidencySet(set); }

protected:
    ~TravikCommandQueueBase() override {
        if (channel_ && deviceRef_->object()) {
            deviceRef_->object()->_decrementCommandQueueCount();
        }
    }

    bool initWithDevice(TravikDevice& device, const TravikQueueArgs& args) {
        deviceRef_ = &device;
        this->setDevice(device.object());
        channel_ = TravikChannel::create(args);
        if (channel_ && device.object()) {
            device.object()->_incrementCommandQueueCount();
        }
        return bool(channel_);
    }

private:
    TravikDevice* deviceRef_ = nullptr;
    Ref<TravikChannel> channel_;
};

/// Lives on a thread while it calls the handlers of a queue.
class TravikCallingHandlers {
public:
    TravikCallingHandlers() { onThisThread_ = true; }
    ~TravikCallingHandlers() { onThisThread_ = false; }
    TravikCallingHandlers(const TravikCallingHandlers&) = delete;

    static bool onThisThread() { return onThisThread_; }

private:
    [[gnu::tls_model("initial-exec")]] static constinit thread_local bool onThisThread_;
};

class TravikNyxelCommandQueue : public TravikCommandQueueBase<NYQCommandQueue> {
public:
    // The stand-in has nothing to schedule, so it only says whether there is such a priority.
    bool setGPUPriority(uint32_t priority) override { return priority < kPriorityCount; }
    bool setGPUPriority(uint32_t priority, uint16_t) override { return priority < kPriorityCount; }

    /// Counts the calls of its command buffers' handlers, which return in the order of their submission.
    void willCallHandlers() { ++submittedCalls_; }
    void haveCalledHandlers();
    uint64_t submittedCalls() const { return submittedCalls_; }
    uint64_t returnedCalls() const { return returnedCalls_; }
    void waitForCalls(uint64_t calls) const;

private:
    static constexpr uint32_t kPriorityCount = 6;

    std::atomic<uint64_t> submittedCalls_ = 0;
    std::atomic<uint64_t> returnedCalls_ = 0;
};

class TravikNyxelCommandBuffer : public TravikCommandBufferBase<NYQCommandBuffer> {
public:
    NYQCommandQueue* commandQueue() const final { return queue_.get(); }
    bool retainedReferences() const final { return retainedReferences_; }
    NYQCommandBufferErrorOptions errorOptions() const final { return errorOptions_; }
    void setErrorOptions(NYQCommandBufferErrorOptions options) { errorOptions_ = options; }
    void setProtectionOptions(uint32_t options) final { protectionOptions_ = options; }
    void configWithCommandBufferDescriptor(const NYQCommandBufferDescriptor& descriptor);

    /// True for the command buffer of a parallel encoder's sub-encoder, which is never committed itself.
    bool ownedByParallelEncoder() const { return ownedByParallelEncoder_; }
    void setOwnedByParallelEncoder() { ownedByParallelEncoder_ = true; }
    /// Such a command buffer, which encodes as this one does. Empty when there is no memory for it.
    Ref<TravikNyxelCommandBuffer> newSubCommandBuffer() const;
    /// Takes the storage. A command buffer has it from the beginning, but for one that has called leaveStorage().
    void takeStorage();
    /// Before anything is encoded, and for the thread that will encode to call takeStorage(): it then writes into
    /// memory that it has written before.
    void leaveStorage();

    void encodeSignalEvent(NYQEvent* event, uint64_t value) override;
    void encodeSignalEvent(NYQEvent* event, uint64_t value, uint32_t agentMask) override;
    void encodeWaitForEvent(NYQEvent* event, uint64_t value) override;
    /// The kernel stand-in passes the time-out on in the command, and itself waits without limit.
    void encodeWaitForEvent(NYQEvent* event, uint64_t value, uint32_t timeout) override;

    void addCompletedHandler(Handler handler) final;
    void commit() override;
    /// Returns, with a report, in a completed handler of the queue's if a later one is still to come.
    void waitUntilCompleted() final;
    NYQCommandBufferStatus status() const final { return status_; }
    std::span<const NYQCommandBufferEncoderInfo> encoderInfos() const final { return encoderInfos_; }

    bool checkIsOpen() const final;
    /// False, having reported why, for all commits but the first, on whichever threads they are.
    bool takeForCommit();
    /// Notes an encoder for encoderInfos().
    void didEndEncoder(const NYQCommandEncoder& encoder, bool hasRefusedBlit);
    /// Takes over the encoders that a command buffer has noted whose commands run with this one's.
    void takeEncoderInfosOf(TravikNyxelCommandBuffer& other);
    /// Fills in each encoder's error state from the debug buffer, at completion. One that is faulted stays so.
    virtual void getDriverEncoderInfoData(std::span<NYQCommandBufferEncoderInfo> infos) = 0;

    /// The buffer in which the GPU reports each encoder's status. It starts out zeroed.
    void allocDebugBuffer();
    /// On failure the buffer stays as it was.
    void growDebugBuffer(size_t bytes);
    /// Empty before allocDebugBuffer().
    std::span<uint8_t> getDebugBuffer() const { return {storage_->debugBuffer.start, storage_->debugBuffer.end}; }

protected:
    ~TravikNyxelCommandBuffer() override;

    bool initWithQueue(TravikNyxelCommandQueue& queue, bool retainedReferences);
    /// An override adds what the driver has taken from the descriptor.
    virtual NYQCommandBufferDescriptor descriptor() const {
        return {.retainedReferences = retainedReferences_,
                .errorOptions = errorOptions_,
                .protectionOptions = protectionOptions_};
    }

private:
    void encodeEvent(const ZQV::EventCommand& command, TravikEventOperation operation);
    void complete();
    std::vector<Handler> takeHandlers();
    /// `held` goes when they have run.
    void deliverHandlers(std::vector<Hold> held);
    void finish(uint32_t part);

    Ref<TravikNyxelCommandQueue> queue_;
    /// What a storage has been told that was left.
    struct {
        TravikNyxelResidencySetList residencySets;
        TravikPrivateData privateData;
    } left_;
    bool retainedReferences_ = true;
    bool ownedByParallelEncoder_ = false;
    NYQCommandBufferErrorOptions errorOptions_ = 0;
    std::atomic<NYQCommandBufferStatus> status_ = NYQCommandBufferStatus::NotEnqueued;
    std::atomic<bool> isTakenForCommit_ = false;
    /// What waitUntilCompleted() waits for: the work, the deallocators that it sets off, and each delivery of handlers.
    static constexpr uint32_t kWork = 1u << 31;
    static constexpr uint32_t kDeallocators = 1u << 30;
    static constexpr uint32_t kHandlers = 1;
    std::atomic<uint32_t> unfinished_ = kWork | kDeallocators;
    /// Of the queue's handlers when the work finished. It waits for these too, as they may use what goes behind it.
    uint64_t callsSoFar_ = 0;
    sys::UnfairLock handlersLock_;
    std::vector<Handler> completedHandlers_;
    std::vector<NYQCommandBufferEncoderInfo> encoderInfos_;
};

}  // namespace nyxel
