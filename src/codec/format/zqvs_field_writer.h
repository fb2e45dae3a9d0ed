// Appends fields to a stored stream, lowest bit first.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV::VantorCompressionGen2 {

/// Writes 64 bits at a time, and so up to 8 bytes behind the stream's last byte.
class FieldWriter {
public:
    explicit FieldWriter(uint8_t* bytes) : place_(bytes) {}

    // `count` is at most 64, and `bits` must be 0 above its `count` lowest bits. This has no branches, as these would
    // depend on the picture and be hard to predict.
    [[gnu::always_inline]] void put(uint64_t bits, unsigned count) {
        pending_ |= bits << filled_;
        storeUnaligned(place_, pending_);
        const uint64_t overflow = bits >> 1 >> (63 - filled_);
        filled_ += count;
        const uint64_t isFull = filled_ / 64;
        place_ += isFull * sizeof pending_;
        pending_ = (pending_ & (isFull - 1)) | overflow;
        filled_ %= 64;
    }

    void finish() { storeUnaligned(place_, pending_); }

private:
    uint8_t* place_;
    uint64_t pending_ = 0;
    unsigned filled_ = 0;
};

}  // namespace ZQV::VantorCompressionGen2
