// The counter that a device's pools and indirect heaps bump when they get new buffers. An encoder remembers the value
// it last saw, and asks for a snapshot of all those buffers again only when it has changed.
#pragma once

#include "platform/system/callable.h"
#include "platform/system/lock.h"
#include "support/zqvs_base.h"

#include <nyxel/ref.h>

#include <atomic>
#include <cstdint>

namespace nyxel {
class NYQResourceList;
}

namespace ZQV {

class PoolSnapshot;

class AtomicVersion {
public:
    AtomicVersion();
    ~AtomicVersion();

    uint32_t load() const { return value_.load(std::memory_order_acquire); }

    /// Increments the version. Skips 0, which stands for "nothing seen yet".
    void bump() {
        uint32_t seen = value_.load(std::memory_order_relaxed);
        while (!value_.compare_exchange_weak(seen, seen == UINT32_MAX ? 1 : seen + 1)) {
        }
    }

    /// The snapshot of the present version. The first call makes it, and `holder` keeps it alive.
    const PoolSnapshot& snapshot(NYQResourceList& holder, sys::FunctionRef<Ref<PoolSnapshot>()> make);
    /// Call this after a pool or heap has given up a buffer, which the snapshot would otherwise keep. Don't hold the
    /// lock that guards the pool's or heap's buffers.
    void dropSnapshot();

private:
    std::atomic<uint32_t> value_ = 0;
    sys::ReadMostlyLock snapshotLock_;
    Ref<PoolSnapshot> snapshot_;
};

}  // namespace ZQV
