// How descriptors refer to bytes of a buffer: in the classic interface by object, in the newer one by address.
#pragma once

#include <nyxel/buffer.h>

namespace nyxel {

struct NYQBufferAndOffset {
    Ref<NYQBuffer> buffer{};
    uint64_t offset = 0;

    bool isSet() const { return buffer != nullptr; }
    uint64_t address() const { return buffer ? buffer->gpuAddress() + offset : 0; }
};

/// Set both members: a range without a length may count as no buffer.
struct NYQ4BufferRange {
    uint64_t bufferAddress = 0;
    uint64_t length = 0;

    bool isSet() const { return bufferAddress != 0 && length != 0; }
    uint64_t address() const { return bufferAddress; }
};

}  // namespace nyxel
