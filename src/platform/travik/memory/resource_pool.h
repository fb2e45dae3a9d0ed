// A pool of equal buffers, from which command buffers take memory.
#pragma once

#include "platform/system/per_thread.h"
#include "platform/travik/control.h"
#include "platform/travik/resources/buffer.h"

#include <deque>

namespace nyxel {

/// Thread-safe.
class TravikNyxelResourcePool final : public NYQObject {
public:
    TravikNyxelResourcePool(TravikDevice& device, const TravikResourceArgs& args, NYQResourceOptions options = 0)
        : device_(device), options_(options) {
        setResourceArgs(args);
    }

    const TravikResourceArgs& resourceArgs() const { return *args_.load(std::memory_order_acquire); }
    /// For buffers made from now on. Call this rarely: the pool keeps old arguments, as other threads may read them.
    void setResourceArgs(const TravikResourceArgs& args);

    /// Call this before takeBuffer() if only one thread at a time uses the pool. The pool then reserves no idle buffers
    /// for other threads.
    void setUsedInTurns() { leftToOthers_ = 0; }

    /// Reuses `kept`, a buffer that the caller had before, if it fits. A `size` of 0 means resourceArgs().size.
    Ref<TravikNyxelBuffer> takeBuffer(uint64_t size = 0, Ref<TravikNyxelBuffer> kept = nullptr);
    /// `place` is what ownPlace() returned to the thread that took the buffer.
    void recycle(Ref<TravikNyxelBuffer> buffer, size_t place) { idle_.give(std::move(buffer), place); }
    static size_t ownPlace() { return sys::Stock<Ref<TravikNyxelBuffer>>::ownPlace(); }
    /// Releases idle buffers that were not needed since the last call.
    void trim();
    void purge();

private:
    TravikDevice& device_;
    const NYQResourceOptions options_;
    sys::UnfairLock argsLock_;
    std::deque<TravikResourceArgs> allArgs_;
    std::atomic<const TravikResourceArgs*> args_ = nullptr;
    sys::Stock<Ref<TravikNyxelBuffer>> idle_;
    size_t leftToOthers_ = decltype(idle_)::kLeftToOthers;
};

using TravikResourcePools = std::array<Ref<TravikNyxelResourcePool>, kTravikResourcePoolCount>;

}  // namespace nyxel
