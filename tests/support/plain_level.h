// A compressed texture level in plain memory, without a texture. Headers and data end with their last used byte.
#pragma once

#include "platform/system/work_queue.h"
#include "tests/support/codec_fixture.h"
#include "texture/compressed/zqvs_compressed_region.h"

namespace ZQV::VantorCompressionGen2 {

class PlainLevel {
public:
    /// With SubblockOrder::ZOrder, the level is twiddled, or has 16 KiB tiles if `isTiled`. With other subblock orders,
    /// it has rows of data slots.
    PlainLevel(const CompressorConfig& config, Extent extent, bool isTiled = false, bool isStaged = false);
    PlainLevel(const PlainLevel&) = delete;

    void write(const Pixels& pixels, unsigned x = 0, unsigned y = 0);
    Pixels read(Rect region) const;
    Pixels read() const { return read({0, 0, level.width, level.height}); }

    Bytes headersOf(unsigned column, unsigned row) const;
    Bytes slotOf(unsigned column, unsigned row) const;

    Ref<sys::WorkQueue> queue = sys::WorkQueue::serial("partial macroblocks");
    CompressedLevel level;
    Extent macroblocks;
    Bytes metadata;
    Bytes data;
    CompressedImage image;
};

}  // namespace ZQV::VantorCompressionGen2
