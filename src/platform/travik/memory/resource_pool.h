// A supply of like buffers, from which command buffers take the memory of one data-buffer pool.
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
    /// Applies to every buffer handed out from now on. Earlier arguments stay readable, so let this be a rare event.
    void setResourceArgs(const TravikResourceArgs& args);

    /// Says that threads use the pool in turns, as they do an allocator's. Call it before the first use.
    void setUsedInTurns() { leftToOthers_ = 0; }

    /// Of the arguments' size, unless `size` is not 0. Empty when no buffer can be made. `kept` is one that the caller
    /// has had before, or null, and is used again if it fits.
    Ref<TravikNyxelBuffer> takeBuffer(uint64_t size = 0, Ref<TravikNyxelBuffer> kept = nullptr);
    /// `place` is what ownPlace() was for the thread that took the buffer.
    void recycle(Ref<TravikNyxelBuffer> buffer, size_t place) { idle_.give(std::move(buffer), place); }
    static size_t ownPlace() { return sys::Stock<Ref<TravikNyxelBuffer>>::ownPlace(); }
    /// Lets go of the idle buffers that nobody has needed since the last call.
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
