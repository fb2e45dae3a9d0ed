// The bases of the classic interface's queues and command buffers.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "platform/travik/commands/channel.h"
#include "platform/travik/commands/command_buffer_base.h"
#include "platform/travik/device.h"
#include "support/zqvs_misuse.h"

#include <nyxel/command_queue.h>

namespace nyxel {

/// The common part of both interfaces' queues. `Interface` is NYQCommandQueue or NYQ4CommandQueue.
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

/// Marks a thread while it calls a queue's handlers.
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
    // The stand-in schedules nothing, so this only checks that the priority exists.
    bool setGPUPriority(uint32_t priority) override { return priority < kPriorityCount; }
    bool setGPUPriority(uint32_t priority, uint16_t) override { return priority < kPriorityCount; }

    /// Counts calls of the command buffers' handlers, which return in the order of submission.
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
    /// Creates a command buffer for a sub-encoder, with the same settings. Empty if there is no memory for it.
    Ref<TravikNyxelCommandBuffer> newSubCommandBuffer() const;
    /// Takes storage again after leaveStorage().
    void takeStorage();
    /// Call this before anything is encoded. takeStorage() then gives the encoding thread memory that it has used
    /// before.
    void leaveStorage();

    void encodeSignalEvent(NYQEvent* event, uint64_t value) override;
    void encodeSignalEvent(NYQEvent* event, uint64_t value, uint32_t agentMask) override;
    void encodeWaitForEvent(NYQEvent* event, uint64_t value) override;
    /// The time-out is only passed on in the command. The kernel stand-in waits without limit.
    void encodeWaitForEvent(NYQEvent* event, uint64_t value, uint32_t timeout) override;

    void addCompletedHandler(Handler handler) final;
    void commit() override;
    /// In a completed handler of the same queue, it returns at once, with a report, if a later handler must still run.
    void waitUntilCompleted() final;
    NYQCommandBufferStatus status() const final { return status_; }
    std::span<const NYQCommandBufferEncoderInfo> encoderInfos() const final { return encoderInfos_; }

    bool checkIsOpen() const final;
    /// Returns false, with a report, for all commits but the first. Thread-safe.
    bool takeForCommit();
    /// Records an encoder for encoderInfos().
    void didEndEncoder(const NYQCommandEncoder& encoder, bool hasRefusedBlit);
    /// Takes the recorded encoders of a command buffer whose commands run as part of this one.
    void takeEncoderInfosOf(TravikNyxelCommandBuffer& other);
    /// Called on completion to set each encoder's error state from the debug buffer. One that is faulted stays so.
    virtual void getDriverEncoderInfoData(std::span<NYQCommandBufferEncoderInfo> infos) = 0;

    /// Creates the zeroed buffer in which the GPU reports each encoder's status.
    void allocDebugBuffer();
    /// On failure, the buffer doesn't change.
    void growDebugBuffer(size_t bytes);
    /// Empty before allocDebugBuffer().
    std::span<uint8_t> getDebugBuffer() const { return {storage_->debugBuffer.start, storage_->debugBuffer.end}; }

protected:
    ~TravikNyxelCommandBuffer() override;

    bool initWithQueue(TravikNyxelCommandQueue& queue, bool retainedReferences);
    /// Overrides add the driver's own settings.
    virtual NYQCommandBufferDescriptor descriptor() const {
        return {.retainedReferences = retainedReferences_,
                .errorOptions = errorOptions_,
                .protectionOptions = protectionOptions_};
    }

private:
    void encodeEvent(const ZQV::EventCommand& command, TravikEventOperation operation);
    void complete();
    std::vector<Handler> takeHandlers();
    /// `held` is released after the handlers have run.
    void deliverHandlers(std::vector<Hold> held);
    void finish(uint32_t part);

    Ref<TravikNyxelCommandQueue> queue_;
    /// The settings of a storage that was left, for the next one.
    struct {
        TravikNyxelResidencySetList residencySets;
        TravikPrivateData privateData;
    } left_;
    bool retainedReferences_ = true;
    bool ownedByParallelEncoder_ = false;
    NYQCommandBufferErrorOptions errorOptions_ = 0;
    std::atomic<NYQCommandBufferStatus> status_ = NYQCommandBufferStatus::NotEnqueued;
    std::atomic<bool> isTakenForCommit_ = false;
    /// What waitUntilCompleted() waits for: the work, the deallocators that it causes, and deliveries of handlers.
    static constexpr uint32_t kWork = 1u << 31;
    static constexpr uint32_t kDeallocators = 1u << 30;
    static constexpr uint32_t kHandlers = 1;
    std::atomic<uint32_t> unfinished_ = kWork | kDeallocators;
    /// The number of handler calls on the queue when the work finished. These may use what is released after it.
    uint64_t callsSoFar_ = 0;
    sys::UnfairLock handlersLock_;
    std::vector<Handler> completedHandlers_;
    std::vector<NYQCommandBufferEncoderInfo> encoderInfos_;
};

}  // namespace nyxel
