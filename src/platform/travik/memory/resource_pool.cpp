#include "platform/travik/memory/resource_pool.h"

#include <cstring>

namespace nyxel {

TravikResourceArgs TravikNyxelResourcePool::resourceArgs() const {
    const std::lock_guard guard(lock_);
    return args_;
}

void TravikNyxelResourcePool::setResourceArgs(const TravikResourceArgs& args) {
    const std::lock_guard guard(lock_);
    args_ = args;
}

Ref<TravikNyxelBuffer> TravikNyxelResourcePool::takeBuffer(uint64_t size) {
    std::unique_lock guard(lock_);
    TravikResourceArgs args = args_;
    args.size = size != 0 ? size : args.size;
    while (!idle_.empty() && idle_.back().length != args.size) {
        idle_.pop_back();
    }
    Ref<TravikNyxelBuffer> buffer;
    if (!idle_.empty()) {
        buffer = std::move(idle_.back().buffer);
        idle_.pop_back();
    }
    leastIdle_ = std::min(leastIdle_, idle_.size());
    guard.unlock();

    if (!buffer) {
        buffer = makeRef<TravikNyxelBuffer>();
        if (!buffer->initWithDevice(device_, options_, args)) {
            return nullptr;
        }
    }
    if (travikControl().fillFreshMemory) {
        std::memset(buffer->contents(), kTravikFreshMemoryPattern, args.size);
    }
    return buffer;
}

void TravikNyxelResourcePool::recycle(Ref<TravikNyxelBuffer> buffer) {
    IdleBuffer idle{buffer->length(), std::move(buffer)};
    const std::lock_guard guard(lock_);
    idle_.push_back(std::move(idle));
}

void TravikNyxelResourcePool::trim() {
    std::vector<IdleBuffer> unused;  // They go after the lock.
    const std::lock_guard guard(lock_);
    const auto firstUsed = idle_.begin() + static_cast<ptrdiff_t>(leastIdle_);
    unused.assign(std::move_iterator(idle_.begin()), std::move_iterator(firstUsed));
    idle_.erase(idle_.begin(), firstUsed);
    leastIdle_ = idle_.size();
}

void TravikNyxelResourcePool::purge() {
    std::vector<IdleBuffer> unused;  // Here too.
    const std::lock_guard guard(lock_);
    unused.swap(idle_);
    leastIdle_ = 0;
}

}  // namespace nyxel
