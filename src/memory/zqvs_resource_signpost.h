// What the signposts of buffers, heaps and driver heap chunks have in common.
#pragma once

#include "platform/travik/device.h"
#include "support/zqva_trace_event.h"
#include "support/zqvs_bits.h"

namespace ZQV {

/// The device and the kind of memory, in one word.
inline unsigned long long packedResourceInfo(const _TravikNyxelResource& record) {
    constexpr BitField<0, 32> kRegistryID{};
    constexpr BitField<32, 8> kStorageMode{};
    constexpr BitField<48, 8> kCacheMode{};
    return kRegistryID.low(record.device->registryID()) | kStorageMode(record.storageModeByte()) |
           kCacheMode(record.cacheModeByte());
}

}  // namespace ZQV
