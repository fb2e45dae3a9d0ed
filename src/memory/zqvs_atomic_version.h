// Counts how often a device's index pools and its heaps for indirect commands get new buffers. An encoder remembers
// the value it last saw, and asks for a snapshot of all those buffers again only when it has changed.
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

    /// Increments the version. Wraps to 1, as 0 is the version of a new device.
    void bump() {
        uint32_t seen = value_.load(std::memory_order_relaxed);
        while (!value_.compare_exchange_weak(seen, seen == UINT32_MAX ? 1 : seen + 1)) {
        }
    }

    /// Returns the snapshot of the present version, and calls `make` if there is none yet. `holder` keeps it alive.
    const PoolSnapshot& snapshot(NYQResourceList& holder, sys::FunctionRef<Ref<PoolSnapshot>()> make);
    /// Frees the buffers that only the snapshot still holds. Call this without the lock that guards a pool's buffers.
    void dropSnapshot();

private:
    std::atomic<uint32_t> value_ = 0;
    sys::ReadMostlyLock snapshotLock_;
    Ref<PoolSnapshot> snapshot_;
};

}  // namespace ZQV
