// Finds the memory that a decoded blit reads and writes, to check that there are barriers where blits overlap.
#pragma once

#include "tests/support/blit_decoder.h"
#include "tests/support/memory_order.h"

namespace ZQV {

/// Fails if blits of one command touch the same memory without a barrier between them.
void checkOrder(const ZQVDeviceBase& device, const DecodedBlits& blits, bool withPlainMemory);

class BlitAccesses {
public:
    /// Finds the compression headers of the device's live textures.
    explicit BlitAccesses(const ZQVDeviceBase& device);

    /// The accesses of a blit. Empty for a drawn blit, which has its own command and needs no barriers.
    /// `withPlainMemory` must be false for the newer interface, where the application orders blits of plain memory.
    std::vector<test::MemoryAccess> of(const DecodedBlit& blit, bool withPlainMemory) const;

private:
    /// Identifies the headers of one image: the header address in the descriptor of its slice and plane, its level, and
    /// its depth slice.
    using HeaderImage = std::tuple<GpuAddress, uint32_t, uint32_t>;
    struct Headers {
        GPUVirtualAddressRange range;
        BlockSize extent;  ///< The texture's size.
        BlockSize macroblock;
        bool isWide;  ///< Programs use four threads for each header.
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
