// Controls the stand-in for the kernel-mode driver behind Kernex: tests set its replies, make it fail, post its
// notifications and read the calls that it has received.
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
    ZQV::KernelPerformanceState performanceState;  ///< Also changed by accepted requests for a performance level.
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

/// Every call of `selector` returns `code` from now on. With kKernexSuccess, it works again.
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

/// Records the calls that reach the kernel while it lives. Only one may exist at a time.
class CallRecorder {
public:
    CallRecorder();
    ~CallRecorder();
    CallRecorder(const CallRecorder&) = delete;

    /// The calls of this selector, oldest first.
    std::vector<Call> calls(uint32_t selector) const;
};

size_t openConnectionCount();

/// Restores the default replies, and removes all failures.
void reset();

}  // namespace nyxel::kernel
