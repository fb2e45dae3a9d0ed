// A supply of like buffers, from which command buffers take the memory of one data-buffer pool.
#pragma once

#include "platform/system/lock.h"
#include "platform/travik/control.h"
#include "platform/travik/resources/buffer.h"

#include <vector>

namespace nyxel {

/// Thread-safe.
class TravikNyxelResourcePool final : public NYQObject {
public:
    TravikNyxelResourcePool(TravikDevice& device, const TravikResourceArgs& args, NYQResourceOptions options = 0)
        : device_(device), options_(options), args_(args) {}

    TravikResourceArgs resourceArgs() const;
    /// Applies to every buffer handed out from now on.
    void setResourceArgs(const TravikResourceArgs& args);

    /// Of the arguments' size, unless `size` is not 0. Empty when no buffer can be made.
    Ref<TravikNyxelBuffer> takeBuffer(uint64_t size = 0);
    void recycle(Ref<TravikNyxelBuffer> buffer);
    /// Lets go of the idle buffers that nobody has needed since the last call.
    void trim();
    void purge();

private:
    struct IdleBuffer {
        uint64_t length;  ///< Here, so that the lock is not held while a cold buffer object is read.
        Ref<TravikNyxelBuffer> buffer;
    };

    TravikDevice& device_;
    const NYQResourceOptions options_;
    mutable sys::UnfairLock lock_;  ///< Encoders on several threads meet here, and this lock spins before it sleeps.
    TravikResourceArgs args_;
    std::vector<IdleBuffer> idle_;  ///< The one that came back last is taken first.
    size_t leastIdle_ = 0;          ///< Since the last trim().
};

using TravikResourcePools = std::array<Ref<TravikNyxelResourcePool>, kTravikResourcePoolCount>;

}  // namespace nyxel
