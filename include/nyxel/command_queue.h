// Command queues of the classic interface. A queue makes command buffers and runs them in the order of their commits.
#pragma once

#include <nyxel/command_buffer.h>

#include <optional>
#include <vector>

namespace nyxel {

struct NYQCommandQueueDescriptor {
    /// 1 or 2: the queue runs only on that partition of the GPU.
    uint32_t devicePartition = 0;
    bool disableCrossQueueHazardTracking = false;
    bool disableIOFencing = false;
    bool enableLowLatencySignalSharedEvent = false;
    bool enableLowLatencyWaitSharedEvent = false;
    bool lockParameterBufferSizeToMax = false;
};

class NYQCommandQueue : public NYQDeviceObject {
public:
    virtual Ref<NYQCommandBuffer> commandBuffer() = 0;
    virtual Ref<NYQCommandBuffer> commandBufferWithUnretainedReferences() = 0;
    virtual Ref<NYQCommandBuffer> commandBufferWithDescriptor(const NYQCommandBufferDescriptor& descriptor) = 0;

    /// Keeps the set resident for everything that the queue runs.
    virtual void addResidencySet(NYQResidencySet* set) = 0;
    virtual void removeResidencySet(NYQResidencySet* set) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual bool setGPUPriority(uint32_t priority) = 0;  ///< False if `priority` is above 5.
    virtual bool setGPUPriority(uint32_t priority, uint16_t offset) = 0;

    // Statistics counters, for GPUs that keep them for each queue.

    using CounterNames = std::vector<std::string>;
    static constexpr uint32_t kCountersUnsupported = 0xFFFFFFFF;
    virtual std::optional<CounterNames> availableCounters() const = 0;
    virtual std::optional<CounterNames> getRequestedCounters() const = 0;
    virtual std::optional<CounterNames> counterInfo() const = 0;
    virtual std::optional<std::vector<CounterNames>> subdivideCounterList(const CounterNames& counters) const = 0;
    virtual uint32_t requestCounters(const CounterNames& counters) = 0;
    virtual void setStatEnabled(bool enabled) = 0;
};

}  // namespace nyxel
