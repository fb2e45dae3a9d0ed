// The buffers and textures of one random blit. A texture has any format, type, order and compression, and memory of its
// own or that of a buffer, of a surface or of the application; or else it is a view of such a one.
#pragma once

#include "tests/support/dice.h"
#include "tests/support/texture_fixture.h"

#include <nyxel/residency_set.h>

namespace ZQV {

/// All with elements of whole bytes, but for those that only some processes have.
const std::vector<NYQPixelFormat>& wholeByteFormats();

std::string describe(const NYQTexture& texture);

class RandomResources {
public:
    using Bytes = std::vector<uint8_t>;

    RandomResources(ZQVDeviceBase& device, NYQResidencySet& residency, uint64_t seed)
        : dice(seed), device_(device), residency_(residency), seed_(seed) {}
    ~RandomResources();
    RandomResources(const RandomResources&) = delete;

    /// Keeps it until the call has been made, and lets the newer interface see it.
    template <class Resource>
    Resource* keep(const Ref<Resource>& resource) {
        kept_.push_back(resource);
        residency_.addAllocation(resource.get());
        return resource.get();
    }

    /// A buffer of at least `length` bytes. It may be one that an earlier blit uses.
    NYQBuffer* newBuffer(uint64_t length);
    /// `change` settles what the blit asks for. A type that it leaves open is any but those for samples and texture
    /// buffers.
    NYQTexture* newTexture(sys::FunctionRef<void(NYQTextureDescriptor&)> change = [](NYQTextureDescriptor&) {});
    /// A texture of any type. It may be one that an earlier blit uses.
    NYQTexture* newTextureOfAnyType();
    /// A texture of a type that a pass can have, or of one that has layers, with a format among these.
    NYQTexture* newAttachment(std::span<const NYQPixelFormat> formats, uint64_t samples, bool hasLayers);
    /// A texture with one sample, and otherwise like the attachment's level.
    NYQTexture* newResolveTarget(const NYQTexture& attachment, uint64_t level);
    /// A texture with elements of the same size, though perhaps of another format, type and shape. It may share memory.
    NYQTexture* newPartnerOf(NYQTexture& texture);

    /// Gives all of them the same contents each time.
    void fill();
    /// Smooth for the most part, since noise is stored raw and then reads alike in any format. What a lossy texture may
    /// get must fit its footprint without a loss.
    Bytes contents(test::Dice& chance, uint64_t width, uint64_t height, uint32_t elementBytes) const;
    /// Whether some bits may be lost, so that contents() has to choose bytes by their place.
    bool mayLoseBits() const { return isLossy_ || hasPaddedWords_; }

    test::Dice dice;

private:
    NYQTextureDescriptor anyDescriptor();
    Ref<NYQTexture> makeTexture(const NYQTextureDescriptor& descriptor);
    Ref<NYQTexture> makeOverBuffer(const NYQTextureDescriptor& descriptor);
    Ref<NYQTexture> makeOverSurface(NYQTextureDescriptor descriptor);
    Ref<NYQTexture> makeOverBytes(const NYQTextureDescriptor& descriptor);
    NYQTexture* viewOf(NYQTexture& texture);

    ZQVDeviceBase& device_;
    NYQResidencySet& residency_;
    const uint64_t seed_;
    std::vector<Ref<NYQResource>> kept_;
    std::vector<NYQBuffer*> buffers_;  ///< Those without textures.
    std::vector<NYQTexture*> textures_;
    bool isLossy_ = false;         ///< Whether one of the textures is.
    bool hasPaddedWords_ = false;  ///< Whether one of the textures has them.
};

}  // namespace ZQV
