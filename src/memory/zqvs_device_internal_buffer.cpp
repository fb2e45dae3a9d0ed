/*
 * Shares one buffer among all callers and replaces it when a request exceeds its length.
 */
#include "memory/zqvs_device_internal_buffer.h"

#include <mutex>

namespace ZQV {

Ref<ZQVBuffer> DeviceInternalBuffer::getBufferInfo(uint64_t size) {
    constexpr uint64_t kDriverFlags = 0x818000000;
    const std::lock_guard guard(lock_);
    if (size > (buffer_ ? buffer_->length() : 0)) {
        // Drops the old buffer first, so that its memory may be free for the new one. After a
        // failure `buffer_` stays null and the next call tries again.
        buffer_.reset();
        buffer_ = ZQVBuffer::newTableBuffer(device_, TravikResourceArgs::linear(size, kDriverFlags));
    }
    return buffer_;
}

void DeviceInternalBuffer::purge() {
    Ref<ZQVBuffer> purged;  // Destroyed without the lock, so that no thread waits for it.
    const std::lock_guard guard(lock_);
    purged.swap(buffer_);
}

uint64_t DeviceInternalBuffer::size() {
    const std::lock_guard guard(lock_);
    return buffer_ ? buffer_->length() : 0;
}

}  // namespace ZQV
