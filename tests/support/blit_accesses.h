// What a decoded blit reads and writes, for the check that a barrier stands between blits that share memory.
#pragma once

#include "tests/support/blit_decoder.h"
#include "tests/support/memory_order.h"

namespace ZQV {

/// Fails where the blits of one command touch the same memory and no barrier stands between them.
void checkOrder(const ZQVDeviceBase& device, const DecodedBlits& blits, bool withPlainMemory);

class BlitAccesses {
public:
    /// Looks up where the device's live textures have their macroblock headers.
    explicit BlitAccesses(const ZQVDeviceBase& device);

    /// Nothing for a drawn blit, which has a command to itself. In the newer interface the application orders the blits
    /// of plain memory, so that is left out.
    std::vector<test::MemoryAccess> of(const DecodedBlit& blit, bool withPlainMemory) const;

private:
    /// The first image of a slice and plane, as descriptors name it, then the level and the depth slice.
    using HeaderImage = std::tuple<GpuAddress, uint32_t, uint32_t>;
    struct Headers {
        GPUVirtualAddressRange range;
        BlockSize extent;  ///< Of the texture.
        BlockSize macroblock;
        bool isWide;  ///< Programs have four threads for each.
    };
    struct Image {
        TextureWords words{};
        uint32_t z = 0;
        uint32_t x = 0, y = 0, width = 0, height = 0;
    };
    class List;

    /// Null for an image that is not compressed.
    const Headers* headersOf(const TextureWords& words, BlockSize extent, uint32_t z) const;
    const Headers* headersAt(GpuAddress address) const;

    void addKernel(List& list, const DecodedBlit& blit) const;
    void addShader(List& list, const DecodedBlit& blit) const;

    std::multimap<HeaderImage, Headers> headers_;
};

}  // namespace ZQV
