// A compressed texture level in host memory, to test the codec without a texture. The buffers of its headers and pixels
// end with the last macroblock, so that AddressSanitizer finds accesses beyond it.
#pragma once

#include "platform/system/work_queue.h"
#include "tests/support/codec_fixture.h"
#include "texture/compressed/zqvs_compressed_region.h"

namespace ZQV::VantorCompressionGen2 {

class PlainLevel {
public:
    /// If `config.order` is ZOrder, the level is twiddled, or tiled if `isTiled`. Otherwise, macroblocks lie in rows.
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
