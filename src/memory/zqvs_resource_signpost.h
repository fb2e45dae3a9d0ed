// What the trace signposts of buffers, the application's heaps and the driver's heap chunks have in common.
#pragma once

#include "platform/travik/device.h"
#include "support/zqva_trace_event.h"
#include "support/zqvs_bits.h"

namespace ZQV {

/// The resource's device, storage mode and cache mode, packed into one word for trace signposts.
inline unsigned long long packedResourceInfo(const _TravikNyxelResource& record) {
    constexpr BitField<0, 32> kRegistryID{};
    constexpr BitField<32, 8> kStorageMode{};
    constexpr BitField<48, 8> kCacheMode{};
    return kRegistryID.low(record.device->registryID()) | kStorageMode(record.storageModeByte()) |
           kCacheMode(record.cacheModeByte());
}

}  // namespace ZQV
