// Finds the memory that a decoded blit reads and writes, to check that there are barriers where blits overlap.
#pragma once

#include "tests/support/blit_decoder.h"
#include "tests/support/memory_order.h"

namespace ZQV {

/// Fails if blits without a barrier between them conflict in pixels or, if `withPlainMemory`, in buffers.
void checkOrder(const ZQVDeviceBase& device, const DecodedBlits& blits, bool withPlainMemory);

class BlitAccesses {
public:
    /// Finds the compression headers of the device's live textures.
    explicit BlitAccesses(const ZQVDeviceBase& device);

    /// Empty for a drawn blit, which needs no barriers. `withPlainMemory` includes accesses to buffers.
    std::vector<test::MemoryAccess> of(const DecodedBlit& blit, bool withPlainMemory) const;

private:
    /// The address of the compression headers of an image's level 0, then a level and a depth slice of the image.
    using HeaderImage = std::tuple<GpuAddress, uint32_t, uint32_t>;
    struct Headers {
        GPUVirtualAddressRange range;
        BlockSize extent;  ///< The size of the texture's level 0.
        BlockSize macroblock;
        bool isWide;  ///< Whether macroblocks have 32 x 32 pixels. Kernels use four threads for the header of each.
    };
    struct Image {
        TextureWords words{};
        uint32_t z = 0;
        uint32_t x = 0, y = 0, width = 0, height = 0;
    };
    class List;

    /// Null if the image is not compressed.
    const Headers* headersOf(const TextureWords& words, BlockSize extent, uint32_t z) const;
    const Headers* headersAt(GpuAddress address) const;

    void addKernel(List& list, const DecodedBlit& blit) const;
    void addShader(List& list, const DecodedBlit& blit) const;

    std::multimap<HeaderImage, Headers> headers_;
};

}  // namespace ZQV
