// A device-wide GPU buffer that is replaced by a larger one whenever a user needs more room. Its contents are not
// carried over, and a command that still uses an earlier buffer keeps that alive.
#pragma once

#include "memory/zqva_buffer.h"
#include "platform/system/lock.h"

namespace ZQV {

class DeviceInternalBuffer {
public:
    explicit DeviceInternalBuffer(TravikDevice& device) : device_(device) {}

    /// The buffer, with at least `size` bytes. Empty when there is no memory; the next request tries again.
    Ref<ZQVBuffer> getBufferInfo(uint64_t size);
    /// Drops the buffer. The next request makes a new one.
    void purge();
    uint64_t size();

private:
    TravikDevice& device_;
    sys::UnfairLock lock_;
    Ref<ZQVBuffer> buffer_;
};

}  // namespace ZQV
