// The stand-in for the GPU's kernel-mode driver, behind every Kernex connection. This is its control side: tests set
// what it answers, make it fail, post its notifications and read back the calls it received.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/kernex/kernex.h"

namespace nyxel::kernel {

struct Replies {
    /// A release kernel on a GPU of revision A0 with two clusters of four cores.
    Replies();

    ZQV::KernelDriverInfo driverInfo;
    ZQV::ZQVGPUCoreConfig coreConfig;
    ZQV::KernelProfileControl profileControl;
    ZQV::KernelPerformanceState performanceState;  ///< Also changed by the requests that the kernel accepts.
    ZQV::KernelPerformanceMapping performanceMapping;
    ZQV::KernelPoolStatistics poolStatistics;
    ZQV::KernelTlbStatistics tlbStatistics;
};

Replies replies();
void setReplies(const Replies& replies);

template <class Edit>
void editReplies(Edit&& edit) {
    Replies edited = replies();
    edit(edited);
    setReplies(edited);
}

/// Every call of `selector` returns `code` from now on; kKernexSuccess makes it work again.
void failSelector(uint32_t selector, KernexReturn code);
void refuseConnections(bool refuse);
void refuseNotificationPorts(bool refuse);

/// Sends a notification to every registered port and returns when their callbacks have run.
void postNotification(int32_t result, uint64_t type, uint64_t value);

struct Call {
    uint32_t selector;
    std::vector<std::byte> input;
    KernexReturn result;
};

/// Collects the calls that reach the kernel while it lives. There is one at a time.
class CallRecorder {
public:
    CallRecorder();
    ~CallRecorder();
    CallRecorder(const CallRecorder&) = delete;

    /// Of one selector, oldest first.
    std::vector<Call> calls(uint32_t selector) const;
};

size_t openConnectionCount();

/// Back to the default replies, with no failures.
void reset();

}  // namespace nyxel::kernel
