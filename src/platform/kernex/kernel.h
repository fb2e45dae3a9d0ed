// How tests control the stand-in for the kernel-mode driver: its replies, failures, notifications and recorded calls.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/kernex/kernex.h"

namespace nyxel::kernel {

struct Replies {
    /// The replies of a kernel-mode driver's release build, for a GPU of revision A0 with two clusters of four cores.
    Replies();

    ZQV::KernelDriverInfo driverInfo;
    ZQV::ZQVGPUCoreConfig coreConfig;
    ZQV::KernelProfileControl profileControl;
    ZQV::KernelPerformanceState performanceState;  ///< An accepted request for a performance level changes it.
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

/// From now on, calls of the kernel driver's method `selector` return `code`. With kKernexSuccess, they work again.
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

/// During its lifetime, records the calls to the kernel-mode driver. Only one may exist at a time.
class CallRecorder {
public:
    CallRecorder();
    ~CallRecorder();
    CallRecorder(const CallRecorder&) = delete;

    std::vector<Call> calls(uint32_t selector) const;
};

size_t openConnectionCount();

/// Undoes setReplies(), failSelector(), refuseConnections() and refuseNotificationPorts().
void reset();

}  // namespace nyxel::kernel
