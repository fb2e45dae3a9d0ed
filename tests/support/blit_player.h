// Changes GPU memory as a decoded blit's programs would, so that a test can check the result. Throws DecodeError if a
// blit accesses pixels outside an image, or memory outside a resource.
#pragma once

#include "blit/zqvs_overlap_tracker.h"
#include "tests/support/blit_decoder.h"
#include "tests/support/stored_image.h"

#include <set>

namespace ZQV {

class BlitPlayer {
public:
    /// Finds the memory of the device's live resources.
    explicit BlitPlayer(const ZQVDeviceBase& device);

    void play(const DecodedBlit& blit);
    void play(std::span<const DecodedBlit> blits);
    /// Reverses the order of blits that have no barrier between them, as the GPU may run those in any order.
    void playLateOnesFirst(std::span<const DecodedBlit> blits);
    /// False for blits that change page tables or indirect commands, or move compression headers.
    static bool canPlay(const DecodedBlit& blit);

    /// The resources that were written. For a texture in a buffer, this is the buffer.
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
        Ref<NYQResource> resource;  ///< Kept alive, as the device may free its own resources at any time.
    };

    std::span<uint8_t> touch(const test::KernelCommand& command, GpuAddress address, uint64_t size, bool writes);
    /// Finds the depth slice of a live texture whose pixels, or headers, begin at an address.
    StoredLevel findLevel(GpuAddress address, bool isHeaders) const;

    std::vector<Owner> owners_;
    std::set<const NYQResource*> written_;
};

/// The two texels nearest to the centre of texel `index` when `from` texels are scaled to `to`. They may be equal.
std::array<uint32_t, 2> nearestTexels(uint32_t index, uint32_t to, uint32_t from);
/// Averages byte by byte, whatever the format. Tests only check which texels are averaged.
StoredImage::Bytes meanOfTexels(std::span<const StoredImage::Bytes> images, BlockSize from, BlockSize to,
                                uint32_t elementBytes);

}  // namespace ZQV
