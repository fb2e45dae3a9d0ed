// The base class of the driver's NYQCommandBuffer: events, completion, and calls of the application's handlers.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "platform/travik/commands/command_buffer_base.h"
#include "platform/travik/commands/command_queue.h"

namespace nyxel {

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
    /// Takes memory for commands from the device. After leaveStorage(), the thread that will encode must call this.
    void takeStorage();
    /// Gives the command memory back to the device, still unused. The thread that will encode takes memory of its own.
    void leaveStorage();

    void encodeSignalEvent(NYQEvent* event, uint64_t value) override;
    void encodeSignalEvent(NYQEvent* event, uint64_t value, uint32_t agentMask) override;
    void encodeWaitForEvent(NYQEvent* event, uint64_t value) override;
    /// The time-out is only written to the command. The simulated kernel waits without limit.
    void encodeWaitForEvent(NYQEvent* event, uint64_t value, uint32_t timeout) override;

    void addCompletedHandler(Handler handler) final;
    void commit() override;
    /// In a completion handler of the same queue, this doesn't wait for handlers, but reports those still to be called.
    void waitUntilCompleted() final;
    NYQCommandBufferStatus status() const final { return status_; }
    std::span<const NYQCommandBufferEncoderInfo> encoderInfos() const final { return encoderInfos_; }

    bool checkIsOpen() const final;
    /// Returns false, with a report, for all commits but the first. Thread-safe.
    bool takeForCommit();
    /// Adds the encoder to encoderInfos(), as Faulted if the driver has refused one of its blits as invalid.
    void didEndEncoder(const NYQCommandEncoder& encoder, bool hasRefusedBlit);
    /// Moves the encoderInfos() of `other` to this command buffer, which runs the commands of `other` as its own.
    void takeEncoderInfosOf(TravikNyxelCommandBuffer& other);
    /// Sets each encoder's error state from the GPU's reports in the debug buffer, unless it is already Faulted.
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
    /// Overrides add the settings of the derived class.
    virtual NYQCommandBufferDescriptor descriptor() const {
        return {.retainedReferences = retainedReferences_,
                .errorOptions = errorOptions_,
                .protectionOptions = protectionOptions_};
    }

private:
    void encodeEvent(const ZQV::EventCommand& command, TravikEventOperation operation);
    void complete();
    std::vector<Handler> takeHandlers();
    bool hasHandlersToCall();
    /// `held` are objects that the handlers may still use. They are released afterwards.
    void deliverHandlers(std::vector<Hold> held);
    void finish(uint32_t part);

    Ref<TravikNyxelCommandQueue> queue_;
    /// The settings that leaveStorage() keeps for takeStorage().
    struct {
        TravikNyxelResidencySetList residencySets;
        TravikPrivateData privateData;
    } left_;
    bool retainedReferences_ = true;
    bool ownedByParallelEncoder_ = false;
    NYQCommandBufferErrorOptions errorOptions_ = 0;
    std::atomic<NYQCommandBufferStatus> status_ = NYQCommandBufferStatus::NotEnqueued;
    std::atomic<bool> isTakenForCommit_ = false;
    /// This bit of `unfinished_` is set until the GPU's work is done. The low bits count pending handler tasks.
    static constexpr uint32_t kWork = 1u << 31;
    static constexpr uint32_t kDeallocators = 1u << 30;
    static constexpr uint32_t kHandlers = 1;
    std::atomic<uint32_t> unfinished_ = kWork | kDeallocators;
    /// The queue's submittedCalls() when this command buffer completed. waitUntilCompleted() waits for all these calls
    /// of handlers, as the application may afterwards free objects that the handlers use.
    uint64_t callsSoFar_ = 0;
    sys::UnfairLock handlersLock_;
    std::vector<Handler> completedHandlers_;
    std::vector<NYQCommandBufferEncoderInfo> encoderInfos_;
};

}  // namespace nyxel
