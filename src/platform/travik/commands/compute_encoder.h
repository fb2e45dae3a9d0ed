// The base classes of the driver's compute and machine-learning encoders.
#pragma once

#include "platform/travik/commands/command_encoder.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/device.h"

#include <nyxel/compute_encoder4.h>
#include <nyxel/machine_learning_encoder.h>

namespace nyxel {

class TravikNyxelComputeCommandEncoder : public TravikNyxelCommandEncoder<NYQComputeCommandEncoder> {
public:
    // This platform has no profiling tools that could show debug groups, so these only check that the calls are valid.
    void insertDebugSignpost(std::string_view) final { isEncoding(); }
    void pushDebugGroup(std::string_view) final {
        whileEncoding([&] { ++openDebugGroups_; });
    }
    void popDebugGroup() final {
        if (isEncoding()) {
            openDebugGroups_ == 0 ? sys::reportFailure("No debug group is open") : void(--openDebugGroups_);
        }
    }

protected:
    void memoryBarrierNotificationWithScope(NYQBarrierScope) {}
    void memoryBarrierNotificationWithResources(std::span<const NYQResource* const>) {}

private:
    uint32_t openDebugGroups_ = 0;
};

using TravikNyxel4ComputeCommandEncoder = TravikNyxel4CommandEncoder<NYQ4ComputeCommandEncoder>;

class TravikNyxel4MachineLearningCommandEncoder : public TravikNyxel4CommandEncoder<NYQ4MachineLearningCommandEncoder> {
public:
    /// The machine-learning engine starts when `event()` reaches the start value, and finally sets the end value.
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
