// Calculates what resources must contain after blits. Tests make each call to an encoder and to a PromisedMemory.
#pragma once

#include "tests/support/device_fixture.h"
#include "tests/support/stored_image.h"

#include <nyxel/blit_encoder.h>
#include <nyxel/buffer.h>
#include <nyxel/tensor.h>

namespace ZQV {

class PromisedMemory {
public:
    /// Repeat an encoder's calls on this object before the GPU runs them, as it reads the resources' old contents.
    explicit PromisedMemory(const ZQVDeviceBase& device) : device_(device) {}

    void copyFromBuffer(NYQBuffer* source, uint64_t sourceOffset, NYQBuffer* destination, uint64_t destinationOffset,
                        uint64_t size);
    void copyFromBuffer(NYQBuffer* source, uint64_t offset, uint64_t bytesPerRow, uint64_t bytesPerImage, NYQSize size,
                        NYQTexture* destination, uint64_t slice, uint64_t level, NYQOrigin origin,
                        NYQBlitOptions options = NYQBlitOptionNone);
    void copyFromTexture(NYQTexture* source, uint64_t slice, uint64_t level, NYQOrigin origin, NYQSize size,
                         NYQBuffer* destination, uint64_t offset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                         NYQBlitOptions options = NYQBlitOptionNone);
    void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel, NYQOrigin sourceOrigin,
                         NYQSize size, NYQTexture* destination, uint64_t slice, uint64_t level, NYQOrigin origin,
                         NYQBlitOptions options = NYQBlitOptionNone);
    void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel, NYQTexture* destination,
                         uint64_t slice, uint64_t level, uint64_t sliceCount, uint64_t levelCount);
    void copyFromTensor(NYQTensor* source, const NYQTensorSlice& sourceSlice, NYQTensor* destination,
                        const NYQTensorSlice& destinationSlice);
    void fillBuffer(NYQBuffer* buffer, NYQRange range, uint8_t value);
    void fillBufferWithPattern4(NYQBuffer* buffer, NYQRange range, uint32_t pattern);
    void fillTexture(NYQTexture* texture, uint64_t level, uint64_t slice, const NYQRegion& region, const void* bytes,
                     uint64_t length);
    void generateMipmapsForTexture(NYQTexture* texture);
    /// Optimizing a texture's contents only changes how they are stored.
    void optimizeContentsForGPUAccess(NYQTexture* texture) { expectUnchanged(*texture); }
    void optimizeContentsForGPUAccess(NYQTexture* texture, uint64_t, uint64_t) { expectUnchanged(*texture); }
    void optimizeContentsForCPUAccess(NYQTexture* texture) { expectUnchanged(*texture); }
    void optimizeContentsForCPUAccess(NYQTexture* texture, uint64_t, uint64_t) { expectUnchanged(*texture); }
    void invalidateCompressedTexture(NYQTexture* texture, uint64_t slice, uint64_t level);
    void invalidateCompressedTexture(NYQTexture* texture);

    /// An attachment of a render pass, or its resolve target. In combined formats, plane 0 is depth, and 1 stencil.
    struct PassImage {
        NYQTexture* texture;
        uint64_t level = 0;
        uint64_t slice = 0;
        uint64_t z = 0;
        uint32_t plane = 0;
    };
    /// Sets all samples of an attachment to one value. `pass` is the size of the render pass.
    void clear(const PassImage& image, BlockSize pass, std::span<const uint8_t> sample);
    /// Accepts any contents of an attachment's texture level, after a render pass that doesn't store it.
    void discard(const PassImage& image) {
        levelOf(*image.texture, image.plane, image.slice, image.level).isDiscarded = true;
    }
    /// Resolves by taking the first sample of each pixel.
    void resolve(const PassImage& from, const PassImage& to, BlockSize pass);
    /// Makes firstDifference() check the texture, even if no blit uses it.
    void expectUnchanged(NYQTexture& texture);
    bool expects(const NYQResource* resource) const;
    /// Describes the first difference between GPU memory and the expected contents, or returns an empty string.
    std::string firstDifference();

private:
    using Bytes = StoredImage::Bytes;
    /// The expected contents of one plane of a mipmap level, for each depth slice.
    struct Level {
        StoredImage image;
        uint32_t level;
        std::vector<Bytes> slices;
        bool isDiscarded = false;
    };
    /// Identifies a level: the texture behind a chain of views, then the plane, slice and level.
    using Name = std::tuple<const NYQTexture*, uint32_t, uint32_t, uint32_t>;
    /// A region in pixels, or in blocks of a block-compressed format.
    struct Box {
        uint64_t x, y, z, width, height, depth;
    };

    std::span<uint8_t> liveBytes(GpuAddress address, uint64_t size) const;
    Bytes readLive(const Level& level, uint32_t z) const;
    Bytes& contentsOf(const NYQBuffer& buffer) { return memoryOf(buffer, buffer.length()); }
    Bytes& memoryOf(const NYQResource& resource, uint64_t length);
    Level& levelOf(const NYQTexture& texture, uint32_t plane, uint64_t slice, uint64_t level);

    static Box boxOf(const Texture& texture, uint32_t plane, BlockSize block, NYQOrigin origin, NYQSize size);
    static void requireInside(const Level& level, const Box& box);
    static Bytes take(const Level& level, const Box& box);
    static void put(Level& level, const Box& box, const Bytes& elements);

    const ZQVDeviceBase& device_;
    std::map<Name, Level> levels_;
    /// The expected contents of buffers and linear textures, with the bytes between a linear texture's rows.
    std::map<const NYQResource*, Bytes> memories_;
};

}  // namespace ZQV
