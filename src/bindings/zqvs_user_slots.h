// The slots that an application can bind, and the checks with which encoders refuse its calls for other slots.
#pragma once

#include "bindings/zqvs_user_argument_table.h"
#include "hardware/shader/zqvs_buffer_slots.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "support/zqvs_misuse.h"

#include <algorithm>
#include <span>

namespace ZQV {

struct UserSlots {
    uint32_t count;
    const char* things;
};

inline constexpr UserSlots kBufferSlots{kFirstDriverBindPoint, "buffer slots"};
inline constexpr UserSlots kTextureSlots{FixedArgumentTable::kTextures, "texture slots"};
inline constexpr UserSlots kSamplerSlots{FixedArgumentTable::kSamplers, "sampler slots"};
inline constexpr UserSlots kThreadgroupMemorySlots{kMaxThreadgroupBuffers, "threadgroup memory slots"};

/// The most bytes that a `setBytes` call can copy. They go into a 32 KiB buffer, and must fit there at any alignment.
inline constexpr uint64_t kMostBytesOfASlot = 32 * KiB - 16;

inline bool checkSlot(const UserSlots& slots, uint64_t index, const char* call = __builtin_FUNCTION()) {
    return checkIndex(index, slots.count, slots.things, call);
}
inline bool checkSlots(const UserSlots& slots, uint64_t first, uint64_t count,
                       const char* call = __builtin_FUNCTION()) {
    return checkRange(first, count, slots.count, slots.things, call);
}
inline bool checkSlotBytes(uint64_t index, std::span<const std::byte> bytes, const char* call = __builtin_FUNCTION()) {
    return checkSlot(kBufferSlots, index, call) && checkByteCount(bytes.size(), kMostBytesOfASlot, call) &&
           (bytes.empty() || checkObject(bytes.data(), "source", call));
}

// The following functions check that a list of offsets, strides or clamps has an entry for each buffer or sampler.

inline bool checkBufferLists(uint64_t buffers, std::span<const uint64_t> offsets, std::span<const uint64_t> strides,
                             const char* call = __builtin_FUNCTION()) {
    return checkRange(0, buffers, offsets.size(), "offsets", call) &&
           (strides.empty() || checkRange(0, buffers, strides.size(), "attribute strides", call));
}
inline bool checkClamps(uint64_t samplers, std::span<const float> lodMinClamps, std::span<const float> lodMaxClamps,
                        const char* call = __builtin_FUNCTION()) {
    return checkRange(0, samplers, std::min(lodMinClamps.size(), lodMaxClamps.size()), "pairs of clamps", call);
}

}  // namespace ZQV
