// Appends fields to a stored stream, lowest bit first.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV::VantorCompressionGen2 {

/// Stores whole words, up to 8 bytes behind the last bit.
class WordWriter {
public:
    explicit WordWriter(uint8_t* bytes) : word_(bytes) {}

    // `bits` has nothing above its `count` lowest, which may be all 64. Widths vary with the picture, so no branch.
    [[gnu::always_inline]] void put(uint64_t bits, unsigned count) {
        pending_ |= bits << filled_;
        storeUnaligned(word_, pending_);
        const uint64_t overflow = bits >> 1 >> (63 - filled_);
        filled_ += count;
        const uint64_t wordsDone = filled_ / 64;
        word_ += wordsDone * sizeof pending_;
        pending_ = (pending_ & (wordsDone - 1)) | overflow;
        filled_ %= 64;
    }

    void finish() { storeUnaligned(word_, pending_); }

private:
    uint8_t* word_;
    uint64_t pending_ = 0;
    unsigned filled_ = 0;
};

}  // namespace ZQV::VantorCompressionGen2
