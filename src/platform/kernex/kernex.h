// Kernex, the interface to kernel-mode drivers: a connection on which methods are called by selector, and ports on
// which the kernel's notifications arrive.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace nyxel {

namespace sys {
class WorkQueue;
}

using KernexReturn = uint32_t;
inline constexpr KernexReturn kKernexSuccess = 0;
inline constexpr KernexReturn kKernexError = 0xE00002BC;
inline constexpr KernexReturn kKernexNoDevice = 0xE00002C0;
inline constexpr KernexReturn kKernexNotPrivileged = 0xE00002C1;
inline constexpr KernexReturn kKernexBadArgument = 0xE00002C2;
inline constexpr KernexReturn kKernexExclusiveAccess = 0xE00002C5;
inline constexpr KernexReturn kKernexUnsupported = 0xE00002C7;

const char* KernexErrorString(KernexReturn code);

/// The port under which the host's one GPU is registered.
inline constexpr uint32_t kKernexAcceleratorPort = 0x1103;

/// An open connection. Closing it gives up whatever the kernel held on its behalf.
class KernexConnection {
public:
    KernexConnection(const KernexConnection&) = delete;
    KernexConnection& operator=(const KernexConnection&) = delete;
    ~KernexConnection();

private:
    friend std::unique_ptr<KernexConnection> KernexServiceOpen(uint32_t port);
    KernexConnection() = default;
};

/// A borrowed connection; null stands for "not connected".
using KernexConnect = KernexConnection*;

/// Null when nothing is registered under `port` or the kernel refuses.
std::unique_ptr<KernexConnection> KernexServiceOpen(uint32_t port);

/// Both sizes must be exactly those of the method. `input` and `output` may be the same bytes.
KernexReturn KernexConnectCallStructMethod(KernexConnect connect, uint32_t selector, std::span<const std::byte> input,
                                           std::span<std::byte> output);

template <class Record>
std::span<std::byte> KernexBytes(Record& record) {
    return std::as_writable_bytes(std::span(&record, 1));
}

/// Destroying the port ends the deliveries, and waits for a callback that is running.
class KernexNotificationPort {
public:
    /// Callbacks run on `queue`, one at a time. Null when the kernel has no port to give.
    static std::unique_ptr<KernexNotificationPort> create(sys::WorkQueue& queue);
    ~KernexNotificationPort();

    struct Mailbox;
    const std::shared_ptr<Mailbox>& mailbox() const { return mailbox_; }

private:
    explicit KernexNotificationPort(std::shared_ptr<Mailbox> mailbox) : mailbox_(std::move(mailbox)) {}

    std::shared_ptr<Mailbox> mailbox_;
};

/// The three words by which the kernel names the receiver of a notification.
struct KernexAsyncReference {
    uint64_t reserved = 0;
    void (*callback)(void* argument, int32_t result, uint64_t type, uint64_t value) = nullptr;
    void* argument = nullptr;
};

KernexReturn KernexConnectCallAsyncScalarMethod(KernexConnect connect, uint32_t selector,
                                                KernexNotificationPort* wakePort,
                                                const KernexAsyncReference& reference);

}  // namespace nyxel
