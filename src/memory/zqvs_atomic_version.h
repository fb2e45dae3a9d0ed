// The counter that a device's pools and indirect heaps bump when they get new buffers. An encoder remembers the value
// it last saw and lists those buffers again only when it has changed.
#pragma once

#include <atomic>
#include <cstdint>

namespace ZQV {

class AtomicVersion {
public:
    uint32_t load() const { return value_.load(std::memory_order_acquire); }

    /// Skips 0, which stands for "nothing seen yet".
    void bump() {
        uint32_t seen = value_.load(std::memory_order_relaxed);
        while (!value_.compare_exchange_weak(seen, seen == UINT32_MAX ? 1 : seen + 1)) {
        }
    }

private:
    std::atomic<uint32_t> value_ = 0;
};

}  // namespace ZQV
