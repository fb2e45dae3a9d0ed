// A device-wide GPU scratch buffer, replaced by a larger one on demand. Commands in flight keep older ones alive.
#pragma once

#include "memory/zqva_buffer.h"
#include "platform/system/lock.h"

namespace ZQV {

class DeviceInternalBuffer {
public:
    explicit DeviceInternalBuffer(TravikDevice& device) : device_(device) {}

    /// The buffer, with at least `size` bytes. Null if there is no memory.
    Ref<ZQVBuffer> getBufferInfo(uint64_t size);
    void purge();
    uint64_t size();

private:
    TravikDevice& device_;
    sys::UnfairLock lock_;
    Ref<ZQVBuffer> buffer_;
};

}  // namespace ZQV
