// The base class of all command queues, and the base class of the driver's NYQCommandQueue.
#pragma once

#include "platform/travik/commands/channel.h"
#include "platform/travik/device.h"
#include "support/zqvs_misuse.h"

#include <nyxel/command_queue.h>

namespace nyxel {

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
    // There is no GPU to schedule, so this only checks that the priority exists.
    bool setGPUPriority(uint32_t priority) override { return priority < kPriorityCount; }
    bool setGPUPriority(uint32_t priority, uint16_t) override { return priority < kPriorityCount; }

    /// Counts a submitted task that calls a command buffer's handlers. Such tasks run in the order of submission.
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

}  // namespace nyxel
