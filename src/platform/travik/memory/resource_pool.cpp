/*
 * Supplies buffers of a requested size, preferring the caller's former buffer, then idle ones, and
 * making a new one only when none fits.
 */
#include "platform/travik/memory/resource_pool.h"

#include "platform/travik/device.h"

#include <cstring>

namespace nyxel {

void TravikNyxelResourcePool::setResourceArgs(const TravikResourceArgs& args) {
    const std::lock_guard guard(argsLock_);
    // A deque does not move its elements when it grows at the end, so pointers that other threads
    // have loaded from args_ stay valid.
    args_.store(&allArgs_.emplace_back(args), std::memory_order_release);
}

Ref<TravikNyxelBuffer> TravikNyxelResourcePool::takeBuffer(uint64_t size, Ref<TravikNyxelBuffer> kept) {
    size = size != 0 ? size : resourceArgs().size;
    Ref<TravikNyxelBuffer> buffer = kept ? std::move(kept) : idle_.take(leftToOthers_).value_or(nullptr);
    while (buffer && buffer->length() != size) {
        // The assignment drops the pool's hold on a buffer of another size instead of putting it
        // back, so the loop ends when a buffer fits or none is left.
        buffer = idle_.take(leftToOthers_).value_or(nullptr);
    }

    if (!buffer) {
        TravikResourceArgs args = resourceArgs();
        args.size = size;
        buffer = makeRef<TravikNyxelBuffer>();
        if (!buffer->initWithDevice(device_, options_, args)) {
            return nullptr;
        }
    }
    if (travikControl().fillFreshMemory) {
        // Reused buffers are filled as well, which hides what their last user wrote.
        std::memset(buffer->contents(), kTravikFreshMemoryPattern, size);
    }
    return buffer;
}

void TravikNyxelResourcePool::trim() {
    idle_.takeUnneeded();
}

void TravikNyxelResourcePool::purge() {
    idle_.takeAll();
}

}  // namespace nyxel
