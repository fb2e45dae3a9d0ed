// Does to the live memory what the GPU's programs would do for a decoded blit, so that a test can look at the outcome.
// It knows an image only by its descriptor. A blit that leaves an image, or the resource in whose memory it begins,
// throws DecodeError.
#pragma once

#include "blit/zqvs_range_tree.h"
#include "tests/support/blit_decoder.h"
#include "tests/support/stored_image.h"

#include <set>

namespace ZQV {

class BlitPlayer {
public:
    /// Looks up where the device's live resources lie.
    explicit BlitPlayer(const ZQVDeviceBase& device);

    void play(const DecodedBlit& blit);
    void play(std::span<const DecodedBlit> blits);
    /// Blits of one command with no barrier between them may run in any order, and here the last one does so first.
    void playLateOnesFirst(std::span<const DecodedBlit> blits);
    /// False for what changes pages, or the commands of indirect command buffers.
    static bool canPlay(const DecodedBlit& blit);

    /// The resources that have been written. A texture over a buffer counts as the buffer.
    const std::set<const NYQResource*>& writtenResources() const { return written_; }

private:
    class Run;
    struct StoredLevel {
        StoredImage image;
        uint32_t level;
        uint32_t z;
    };
    struct Owner {
        GPUVirtualAddressRange range;
        Ref<NYQResource> resource;  ///< The device gives back memory of its own at any time.
    };

    std::span<uint8_t> touch(const test::KernelCommand& command, GpuAddress address, uint64_t size, bool writes);
    /// The depth slice of a live texture whose pixels, or headers, start at an address.
    StoredLevel findLevel(GpuAddress address, bool isHeaders) const;

    std::vector<Owner> owners_;
    std::set<const NYQResource*> written_;
};

/// The two texels nearest to the centre of texel `index` when `from` texels are shrunk to `to`. They may be the same.
std::array<uint32_t, 2> nearestTexels(uint32_t index, uint32_t to, uint32_t from);
/// The mean of each byte. What a filter makes of a format's numbers does not matter, only which texels it takes.
StoredImage::Bytes meanOfTexels(std::span<const StoredImage::Bytes> images, BlockSize from, BlockSize to,
                                uint32_t elementBytes);

}  // namespace ZQV
