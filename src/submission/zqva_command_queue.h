// The older interface's command queue.
#pragma once

#include "device/profiling/zqva_telemetry.h"
#include "platform/travik/commands/command_queue.h"

namespace ZQV {

class Device;
class ZQVQ7TFamilyCommandBuffer;

/// Flags of the kernel's request to create a queue.
struct QueueCreationFlags {
    static constexpr BitField<0, 32> kPartition{};
    static constexpr uint32_t kWholeDevice = 0xFFFFFFFF;
    static constexpr BitField<32> kCrossQueueHazardTracking{};
    static constexpr BitField<33> kIOFencingDisabled{};
    static constexpr BitField<34> kLowLatencySignal{};
    static constexpr BitField<35> kLowLatencyWait{};
    static constexpr BitField<36> kMaxParameterBuffer{};

    static TravikQueueArgs argsFor(const NYQCommandQueueDescriptor& descriptor);
};

class ZQVQ7TFamilyCommandQueue : public TravikNyxelCommandQueue {
public:
    bool initWithDevice(Device& device, const NYQCommandQueueDescriptor& descriptor);

    Ref<NYQCommandBuffer> commandBuffer() final;
    Ref<NYQCommandBuffer> commandBufferWithUnretainedReferences() final;
    Ref<NYQCommandBuffer> commandBufferWithDescriptor(const NYQCommandBufferDescriptor& descriptor) final;

    void setLabel(std::string_view label) final;
    bool setGPUPriority(uint32_t priority) final;
    bool setGPUPriority(uint32_t priority, uint16_t offset) final;
    uint32_t currentPriority() const { return priority_.load(std::memory_order_relaxed); }

    // This GPU has no counters for queues.
    std::optional<CounterNames> availableCounters() const final { return std::nullopt; }
    std::optional<CounterNames> getRequestedCounters() const final { return std::nullopt; }
    std::optional<CounterNames> counterInfo() const final { return std::nullopt; }
    std::optional<std::vector<CounterNames>> subdivideCounterList(const CounterNames&) const final {
        return std::nullopt;
    }
    uint32_t requestCounters(const CounterNames&) final { return kCountersUnsupported; }
    void setStatEnabled(bool) final {}

    Device& core() const { return *device_; }
    /// Counts a commit in the telemetry. The first one also reports the backtrace of the queue's creation.
    void reportCommit();

protected:
    ~ZQVQ7TFamilyCommandQueue() override;

    /// Returns an uninitialised command buffer, of the subclass that can create encoders.
    virtual Ref<ZQVQ7TFamilyCommandBuffer> allocCommandBuffer() const = 0;

private:
    Ref<ZQVQ7TFamilyCommandBuffer> newCommandBuffer(bool retainedReferences);
    uint32_t resolveAndUpdateQueuePriority(uint32_t priority);

    Device* device_ = nullptr;
    std::atomic<uint32_t> priority_ = 0;
    std::atomic<uint32_t> internalClientMask_ = 0;
    std::optional<ZQVATelemetry::Backtrace> creationBacktrace_;
    std::atomic<bool> backtraceLogged_ = false;
};

/// Emits a signpost when a command queue is created or destroyed, if a preference asks for it.
void emitCommandQueueLifetime(const Device& device, const char* message);

}  // namespace ZQV
