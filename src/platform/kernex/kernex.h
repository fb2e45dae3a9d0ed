// Kernex, the interface to kernel-mode drivers: connections with numbered methods, and ports for notifications.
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

/// The port at which KernexServiceOpen() finds the GPU's driver.
inline constexpr uint32_t kKernexAcceleratorPort = 0x1103;

/// An open connection. Its destruction releases everything that the kernel holds for it.
class KernexConnection {
public:
    KernexConnection(const KernexConnection&) = delete;
    KernexConnection& operator=(const KernexConnection&) = delete;
    ~KernexConnection();

private:
    friend std::unique_ptr<KernexConnection> KernexServiceOpen(uint32_t port);
    KernexConnection() = default;
};

/// A connection that somebody else owns, or null if there is none.
using KernexConnect = KernexConnection*;

/// Null if there is no driver at `port`, or if the kernel refuses.
std::unique_ptr<KernexConnection> KernexServiceOpen(uint32_t port);

/// `input` and `output` must have exactly the sizes that the method expects. They may be the same memory.
KernexReturn KernexConnectCallStructMethod(KernexConnect connect, uint32_t selector, std::span<const std::byte> input,
                                           std::span<std::byte> output);

template <class Record>
std::span<std::byte> KernexBytes(Record& record) {
    return std::as_writable_bytes(std::span(&record, 1));
}

/// Receives notifications. The destructor waits for a callback that is running, and none starts afterwards.
class KernexNotificationPort {
public:
    /// Callbacks run on `queue`, one at a time. Null if the kernel refuses.
    static std::unique_ptr<KernexNotificationPort> create(sys::WorkQueue& queue);
    ~KernexNotificationPort();

    struct Mailbox;
    const std::shared_ptr<Mailbox>& mailbox() const { return mailbox_; }

private:
    explicit KernexNotificationPort(std::shared_ptr<Mailbox> mailbox) : mailbox_(std::move(mailbox)) {}

    std::shared_ptr<Mailbox> mailbox_;
};

/// The callback that a connection registers for the kernel's notifications.
struct KernexAsyncReference {
    uint64_t reserved = 0;
    void (*callback)(void* argument, int32_t result, uint64_t type, uint64_t value) = nullptr;
    void* argument = nullptr;
};

KernexReturn KernexConnectCallAsyncScalarMethod(KernexConnect connect, uint32_t selector,
                                                KernexNotificationPort* wakePort,
                                                const KernexAsyncReference& reference);

}  // namespace nyxel
