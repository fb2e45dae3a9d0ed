// The platform's part of the compute and machine-learning encoders.
#pragma once

#include "platform/travik/commands/command_encoder.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/device.h"

#include <nyxel/compute_encoder4.h>
#include <nyxel/machine_learning_encoder.h>

namespace nyxel {

class TravikNyxelComputeCommandEncoder : public TravikNyxelCommandEncoder<NYQComputeCommandEncoder> {
public:
    /// How many barriers the application has asked for, whether the driver needed them or not.
    uint32_t memoryBarrierCount() const { return memoryBarrierCount_; }

    void insertDebugSignpost(std::string_view text) final {
        whileEncoding([&] { debugSignposts_.emplace_back(text); });
    }
    void pushDebugGroup(std::string_view name) final {
        whileEncoding([&] { debugGroups_.emplace_back(name); });
    }
    void popDebugGroup() final {
        if (!isEncoding()) {
            return;
        }
        debugGroups_.empty() ? sys::reportFailure("No debug group is open") : debugGroups_.pop_back();
    }
    std::span<const std::string> debugSignposts() const { return debugSignposts_; }
    /// Those that are open, outermost first.
    std::span<const std::string> debugGroups() const { return debugGroups_; }

protected:
    void memoryBarrierNotificationWithScope(NYQBarrierScope) { ++memoryBarrierCount_; }
    void memoryBarrierNotificationWithResources(std::span<const NYQResource* const>) { ++memoryBarrierCount_; }

private:
    uint32_t memoryBarrierCount_ = 0;
    std::vector<std::string> debugSignposts_;
    std::vector<std::string> debugGroups_;
};

using TravikNyxel4ComputeCommandEncoder = TravikNyxel4CommandEncoder<NYQ4ComputeCommandEncoder>;

class TravikNyxel4MachineLearningCommandEncoder : public TravikNyxel4CommandEncoder<NYQ4MachineLearningCommandEncoder> {
public:
    /// The engine starts when the event reaches the first value, and raises it to the second.
    static constexpr uint64_t kStartEventValue = 1;
    static constexpr uint64_t kEndEventValue = 2;

    const TravikNyxelEvent& event() const { return *event_; }

protected:
    bool initWithCommandBuffer(TravikNyxel4CommandBuffer& commandBuffer) {
        TravikNyxelCommandBufferStorage& storage = commandBuffer.commandBufferStorage();
        event_ = makeRef<TravikNyxelEvent>(storage.device());
        storage.driverObjects.add(event_.get());
        return TravikCommandEncoder::initWithCommandBuffer(commandBuffer);
    }

private:
    Ref<TravikNyxelEvent> event_;
};

}  // namespace nyxel
