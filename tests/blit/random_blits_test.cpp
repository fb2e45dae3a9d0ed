// Random copies, fills, clears and mipmap chains. Each is carried out on the live memory and compared with what its
// call promises. BLIT_SEED and BLIT_COUNT choose others than the usual ones; a seed is one call, made in both
// generations.
#include "tests/blit/blit_fixture.h"
#include "tests/support/blit_player.h"
#include "tests/support/dice.h"
#include "tests/support/promised_memory.h"

#include <nyxel/render_encoder.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/render_pass.h>
#include <nyxel/tensor.h>

namespace ZQV {
namespace {

using enum NYQTextureType;
using test::Dice;

/// All with elements of whole bytes, but for video and the formats that only some processes have.
const std::vector<NYQPixelFormat>& plainFormats() {
    static const std::vector<NYQPixelFormat> formats = [] {
        constexpr uint32_t kEnd = 700;
        std::vector<NYQPixelFormat> found;
        for (uint32_t value = 1; value < kEnd; ++value) {
            const auto candidate = NYQPixelFormat(value);
            const TextureFormat& format = formatForPixelFormat(candidate);
            if (format.isSupported() && format.bytesPerBlock[0] != 0 && !format.has(TextureFormat::kYUV) &&
                !format.has(TextureFormat::kAlphaPlane) && !format.has(TextureFormat::kPVRTC) &&
                candidate != NYQPixelFormat::D24S8 && !isStencilView(candidate)) {
                found.push_back(candidate);
            }
        }
        return found;
    }();
    return formats;
}

/// Whether the low bits of each 16 mean nothing, and may be lost.
bool holdsPaddedWords(const TextureFormat& format) {
    using enum CodecClass;
    return std::ranges::count(std::array{R10, R12, RG10, RG12, RGBA10XR}, format.codecClass) != 0;
}

/// Whether a view with one channel of 8 bits cannot tell the tiles from larger ones.
bool hasAmbiguousTiles(const Texture& texture) {
    return texture.hardware.isInterchange() && texture.pixelFormat == NYQPixelFormat::A8;
}

std::string describe(const NYQTexture& object) {
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    return sys::format(
        "[format %u, type %u, %u x %u x %u, %u slices, levels %u to %u of %u, %u samples, order %u, %s %u]",
        toUnderlying(texture.pixelFormat), toUnderlying(texture.type), texture.width, texture.height, texture.depth,
        texture.sliceCount(), texture.viewBaseLevel, texture.viewBaseLevel + texture.viewLevelCount - 1,
        texture.mipmapLevelCount, texture.sampleCount, toUnderlying(texture.hardware.order),
        texture.hasMetadata() ? "compressed to" : "plain", toUnderlying(texture.settings.footprint()));
}

std::string describe(NYQOrigin origin, NYQSize size) {
    return sys::format("%lu x %lu x %lu at (%lu, %lu, %lu)", size.width, size.height, size.depth, origin.x, origin.y,
                       origin.z);
}

class RandomBlits : public BlitTest {
protected:
    using Bytes = StoredImage::Bytes;

    /// One level of one slice, with its extents in elements.
    struct Place {
        Place(Dice& dice, NYQTexture& object)
            : texture(&object),
              layout(impl(object)),
              slice(dice.below(layout.sliceCount())),
              level(dice.below(layout.viewLevelCount)) {
            const uint32_t stored = layout.viewBaseLevel + level;
            const BlockSize blocks = layout.levelSizeInBlocks(stored);
            extent = {blocks.width, blocks.height, layout.levelDepth(stored)};
            pixels = {layout.levelWidth(stored), layout.levelHeight(stored), layout.levelDepth(stored)};
        }

        NYQTexture* texture;
        const Texture& layout;
        uint32_t slice;
        uint32_t level;
        NYQSize extent;
        NYQSize pixels;
    };

    /// Makes the call that a seed stands for.
    void runCall(uint64_t seed) {
        dice_ = Dice(seed);
        seed_ = seed;
        isLossy_ = hasPaddedWords_ = false;
        dice_.choose([&] { copyBuffer(); }, [&] { fillBuffer(); }, [&] { copyWithBuffer(); }, [&] { copyWithBuffer(); },
                     [&] { copyRegion(); }, [&] { copyRegion(); }, [&] { copySubresources(); }, [&] { fillTexture(); },
                     [&] { fillTexture(); }, [&] { changeStorage(); }, [&] { makeMipmaps(); }, [&] { clearInPass(); },
                     [&] { copyTensor(); });
        for (const Ref<NYQResource>& resource : resources_) {
            residency->removeAllocation(resource.get());
        }
        residency->commit();
        resources_.clear();
    }

    uint64_t callCount = 0;

private:
    static const Texture& impl(const NYQTexture& texture) { return ZQVQ7TFamilyTexture::implOf(texture); }

    // The check.

    void check(const std::string& description, auto call) {
        for (const Generation generation : {Generation::Classic, Generation::Newer}) {
            check(generation, description, call, [&] { return on(generation, call); });
        }
    }

    /// `promise` makes the call on the promised memory, `play` on the device.
    void check(Generation generation, const std::string& description, auto promise, auto play) {
        if (HasFailure()) {
            return;
        }
        fillResources();
        PromisedMemory expected(*device);
        std::string outcome;
        try {
            promise(expected);
            const DecodedBlits blits = play();
            BlitPlayer player(*device);
            for (const DecodedBlit& blit : blits) {
                player.play(blit);
            }
            for (const NYQResource* resource : player.writtenResources()) {
                outcome = expected.expects(resource)
                              ? outcome
                              : sys::format("%lu bytes of kind %u are written, which the call does not name",
                                            resource->res().allocatedSize, toUnderlying(resource->res().kind));
            }
            outcome = outcome.empty() ? expected.firstDifference() : outcome;
        } catch (const test::DecodeError& error) {
            outcome = error.what();
        }
        ++callCount;
        EXPECT_EQ(outcome, "") << "BLIT_SEED=" << seed_ << " BLIT_COUNT=1, "
                               << (generation == Generation::Classic ? "classic: " : "newer: ") << description;
    }

    /// Smooth for the most part, since noise is stored raw and then reads alike in any format. What a lossy texture may
    /// get must fit its footprint without a loss.
    Bytes contents(Dice& dice, uint64_t width, uint64_t height, uint32_t elementBytes) const {
        constexpr uint32_t kPeriod = 16;
        const uint32_t style = isLossy_ ? 0 : dice.below(4);
        const uint32_t base = isLossy_ ? 0x40 : dice.below(250);
        const auto lowByte = static_cast<uint8_t>(hasPaddedWords_ ? 0 : 0xFF);
        Bytes bytes(width * height * elementBytes);
        for (size_t i = 0; i < bytes.size(); ++i) {
            const size_t x = i / elementBytes % width, y = i / elementBytes / width;
            switch (style) {
                case 0: bytes[i] = static_cast<uint8_t>(base + (i % kPeriod == 0 ? dice.below(2) : 0)); break;
                case 1: bytes[i] = static_cast<uint8_t>(base + i % elementBytes + (x + y) / 4); break;
                case 2: bytes[i] = static_cast<uint8_t>(base + dice.below(4) + 7 * (x / 8 + y / 4)); break;
                default: bytes[i] = static_cast<uint8_t>(dice.below(256));
            }
            bytes[i] &= i % 2 == 0 ? lowByte : 0xFF;
        }
        return bytes;
    }

    /// With the same contents each time.
    void fillResources() {
        Dice dice(seed_);
        const auto memory = [this](GpuAddress address, uint64_t size, bool) {
            return std::span(device->deviceRef().addressSpace().resolve(address).value().bytes, size);
        };
        for (const Ref<NYQResource>& resource : resources_) {
            if (resource->res().kind != TravikResourceKind::Texture) {
                const uint64_t size = resource->res().length;
                std::ranges::copy(contents(dice, size, 1, 1),
                                  memory(resource->res().hardwareAddress, size, true).begin());
            } else if (!resource->res().parent) {
                const Texture& texture = impl(static_cast<const NYQTexture&>(*resource));
                for (uint32_t plane = 0; plane < texture.planeCount(); ++plane) {
                    for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
                        const StoredImage image(texture, slice, plane);
                        for (uint32_t level = 0; level < texture.mipmapLevelCount; ++level) {
                            for (uint32_t z = 0; z < texture.levelDepth(level); ++z) {
                                const auto [width, height] = image.size(level);
                                image.writeAll(memory, level, z, contents(dice, width, height, image.elementBytes()),
                                               dice.flip());
                            }
                        }
                    }
                }
            }
        }
    }

    // What the calls work on.

    template <class Resource>
    Resource* keep(const Ref<Resource>& resource) {
        resources_.push_back(resource);
        residency->addAllocation(resource.get());
        return resource.get();
    }

    NYQBuffer* newBuffer(uint64_t length) {
        return keep(device->newBufferWithLength(
            length, dice_.flip() ? NYQResourceStorageModePrivate : NYQResourceStorageModeShared));
    }

    uint32_t anySide() { return dice_.upTo(dice_.oneIn(4) ? 260 : 70); }

    /// Of any type but those for samples and texture buffers.
    NYQTextureDescriptor anyDescriptor() {
        const NYQTextureType type =
            dice_.pick({Type2D, Type2D, Type2D, Type2DArray, Cube, Type3D, Type1D, Type1DArray});
        NYQTextureDescriptor descriptor{.textureType = type,
                                        .pixelFormat = dice_.pickFrom(plainFormats()),
                                        .width = anySide(),
                                        .height = anySide(),
                                        .depth = type == Type3D ? dice_.upTo(9) : 1,
                                        .arrayLength = isArrayType(type) ? dice_.upTo(4) : 1};
        descriptor.height = type == Type1D || type == Type1DArray ? 1
                            : type == Cube                        ? descriptor.width
                                                                  : descriptor.height;
        if (dice_.flip()) {
            descriptor.mipmapLevelCount =
                dice_.between(1, std::bit_width(std::max({descriptor.width, descriptor.height, descriptor.depth})));
        }
        return descriptor;
    }

    /// Chooses how it is stored, and sometimes gives a view of it. `change` settles what the call asks for.
    NYQTexture* newTexture(auto change) {
        for (;;) {
            NYQTextureDescriptor descriptor = anyDescriptor();
            change(descriptor);
            descriptor.resourceOptions = dice_.flip() ? NYQResourceStorageModePrivate : NYQResourceStorageModeShared;
            descriptor.allowGPUOptimizedContents = !dice_.oneIn(3);
            descriptor.compressionType = dice_.upToValue(NYQTextureCompressionType::Never);
            if (dice_.oneIn(6)) {
                descriptor.compressionType = NYQTextureCompressionType::Always;
                descriptor.compressionFootprint = dice_.upToValue(NYQTextureCompressionFootprint::Percent50);
            }
            const Ref<NYQTexture> texture =
                descriptor.validateWithDevice(*device) ? device->newTextureWithDescriptor(descriptor) : nullptr;
            if (!texture || !StoredImage(impl(*texture), 0, 0).hasCodec() || hasAmbiguousTiles(impl(*texture))) {
                continue;
            }
            keep(texture);
            isLossy_ |= impl(*texture).hasMetadata() && impl(*texture).settings.isLossy();
            hasPaddedWords_ |= holdsPaddedWords(*impl(*texture).format);
            return descriptor.textureType != TextureBuffer && dice_.oneIn(4) ? viewOf(*texture) : texture.get();
        }
    }
    NYQTexture* newTexture() {
        return newTexture([](NYQTextureDescriptor&) {});
    }

    NYQTexture* viewOf(NYQTexture& texture) {
        const NYQTextureDescriptor& whole = texture.descriptor();
        const uint64_t level = dice_.below(whole.mipmapLevelCount);
        const uint64_t faces = facesPerSlice(whole.textureType), element = dice_.below(whole.arrayLength);
        const Ref<NYQTexture> view = texture.newTextureViewWithPixelFormat(
            whole.pixelFormat, whole.textureType, {level, dice_.between(1, whole.mipmapLevelCount - level)},
            {element * faces, dice_.between(1, whole.arrayLength - element) * faces});
        return view ? keep(view) : &texture;
    }

    /// With elements of the same size, though perhaps of another format, type and shape.
    NYQTexture* newPartnerOf(const NYQTexture& texture) {
        const Texture& own = impl(texture);
        const bool isSameFormat = own.planeCount() > 1 || dice_.flip();
        return newTexture([&](NYQTextureDescriptor& descriptor) {
            if (own.sampleCount > 1) {
                makeMultisampled(descriptor, own.sampleCount);
            }
            for (;;) {
                descriptor.pixelFormat = isSameFormat ? texture.pixelFormat() : dice_.pickFrom(plainFormats());
                const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
                if (format.planeCount == own.planeCount() && format.bytesPerBlock[0] == own.format->bytesPerBlock[0]) {
                    break;
                }
            }
        });
    }

    static void makeMultisampled(NYQTextureDescriptor& descriptor, uint64_t samples) {
        descriptor.textureType = descriptor.arrayLength > 1 ? Type2DMultisampleArray : Type2DMultisample;
        descriptor.sampleCount = samples;
        descriptor.mipmapLevelCount = descriptor.depth = 1;
    }
    /// Of the types for which a call allows samples and texture buffers, too.
    NYQTexture* newTextureOfAnyType() {
        const uint32_t choice = dice_.below(8);
        return newTexture([&](NYQTextureDescriptor& descriptor) {
            if (choice < 2) {
                makeMultisampled(descriptor, choice == 0 ? 2 : 4);
            } else if (choice == 2) {
                descriptor.textureType = TextureBuffer;
                descriptor.height = descriptor.depth = descriptor.arrayLength = descriptor.mipmapLevelCount = 1;
            }
        });
    }

    /// A part of a length, and often all of it.
    std::pair<uint64_t, uint64_t> anyPart(uint64_t length) {
        const uint64_t first = dice_.flip() ? 0 : dice_.below(length);
        return {first, dice_.flip() ? length - first : dice_.between(1, length - first)};
    }

    // The calls.

    void copyBuffer() {
        NYQBuffer* source = newBuffer(dice_.upTo(dice_.oneIn(4) ? 200'000 : 5'000));
        NYQBuffer* destination = dice_.flip() ? source : newBuffer(dice_.upTo(50'000));
        const uint64_t size = dice_.upTo(std::min(source->length(), destination->length()));
        const uint64_t from = dice_.below(source->length() - size + 1),
                       to = dice_.below(destination->length() - size + 1);
        check(sys::format("%lu bytes from %lu to %lu, %s", size, from, to,
                          source == destination ? "in one buffer" : "between buffers"),
              [&](auto& e) { e.copyFromBuffer(source, from, destination, to, size); });
    }

    void fillBuffer() {
        NYQBuffer* buffer = newBuffer(dice_.upTo(5'000));
        const auto [start, length] = anyPart(buffer->length());
        const bool isLong = dice_.flip();
        check(sys::format("fill %lu bytes from %lu with %u", length, start, isLong ? 4 : 1), [&](auto& e) {
            isLong ? e.fillBufferWithPattern4(buffer, {start, length}, 0x04030201)
                   : e.fillBuffer(buffer, {start, length}, 7);
        });
    }

    void copyWithBuffer() {
        const Place place(dice_, *newTextureOfAnyType());
        const Texture& texture = place.layout;
        const bool isStencil = texture.format->hasStencilPlane() && dice_.flip();
        const uint64_t elementBytes = texture.elementBytes(isStencil ? 1 : 0);
        const auto [x, width] = anyPart(place.extent.width);
        const auto [y, height] = anyPart(place.extent.height);
        const auto [z, depth] = anyPart(place.extent.depth);
        const NYQOrigin origin{x * texture.block.width, y * texture.block.height, z};
        const NYQSize size{std::min(width * texture.block.width, place.pixels.width - origin.x),
                           std::min(height * texture.block.height, place.pixels.height - origin.y), depth};

        const uint64_t unit = isLossy_ || hasPaddedWords_ ? std::max<uint64_t>(16, elementBytes) : elementBytes;
        uint64_t offset = unit * dice_.below(4), bytesPerRow = alignUp(width * elementBytes, unit);
        dice_.choose([] {}, [&] { bytesPerRow = alignUp(bytesPerRow, 16 * elementBytes); },
                     [&] { bytesPerRow += unit * dice_.below(20); },
                     [&] {
                         if (dice_.oneIn(8)) {  // As a part of a very wide picture.
                             bytesPerRow += roundUp(uint64_t{1} << dice_.between(18, 21), unit);
                         }
                     });
        const uint64_t bytesPerImage = bytesPerRow * height + unit * dice_.below(3);
        NYQBuffer* buffer = newBuffer(offset + bytesPerImage * depth + dice_.below(100));
        const NYQBlitOptions options = isStencil ? NYQBlitOptionStencilFromDepthStencil : NYQBlitOptionNone;
        const bool toTexture = dice_.flip();
        check(sys::format("%s %s, slice %u, level %u of %s, rows of %lu, images of %lu, offset %lu, options %lu",
                          toTexture ? "buffer to" : "to buffer from", describe(origin, size).c_str(), place.slice,
                          place.level, describe(*place.texture).c_str(), bytesPerRow, bytesPerImage, offset, options),
              [&](auto& e) {
                  toTexture ? e.copyFromBuffer(buffer, offset, bytesPerRow, bytesPerImage, size, place.texture,
                                               place.slice, place.level, origin, options)
                            : e.copyFromTexture(place.texture, place.slice, place.level, origin, size, buffer, offset,
                                                bytesPerRow, bytesPerImage, options);
              });
    }

    void copyRegion() {
        NYQTexture* source = newTextureOfAnyType();
        NYQTexture* destination = dice_.oneIn(5) ? source : newPartnerOf(*source);
        Place from(dice_, *source), to(dice_, *destination);
        // The rows of a box lie one behind the other in a texture buffer.
        const auto fold = [&](Place& place, const Place& other) {
            if (place.layout.isTextureBuffer() && !other.layout.isTextureBuffer()) {
                place.extent.height = dice_.upTo(std::min(place.extent.width, other.extent.height));
                place.extent.width /= place.extent.height;
                place.pixels = place.extent;
            }
        };
        fold(from, to);
        fold(to, from);
        const auto pick = [&](uint64_t fromLength, uint64_t toLength) {
            const uint64_t count =
                dice_.flip() ? std::min(fromLength, toLength) : dice_.upTo(std::min(fromLength, toLength));
            return std::array<uint64_t, 3>{dice_.below(fromLength - count + 1), dice_.below(toLength - count + 1),
                                           count};
        };
        const auto [fromX, toX, width] = pick(from.extent.width, to.extent.width);
        auto [fromY, toY, height] = pick(from.extent.height, to.extent.height);
        fromY = from.layout.isTextureBuffer() ? 0 : fromY;
        toY = to.layout.isTextureBuffer() ? 0 : toY;
        const auto [fromZ, toZ, depth] = pick(from.extent.depth, to.extent.depth);
        const bool isOneLevel = source == destination && from.slice == to.slice && from.level == to.level;
        const auto isApart = [](uint64_t a, uint64_t b, uint64_t length) { return a + length <= b || b + length <= a; };
        if (isOneLevel && !isApart(fromX, toX, width) && !isApart(fromY, toY, height) && !isApart(fromZ, toZ, depth)) {
            return;
        }
        // The destination's pixels count, on both sides.
        const BlockSize block = to.layout.block;
        const NYQOrigin sourceOrigin{fromX * block.width, fromY * block.height, fromZ};
        const NYQOrigin origin{toX * block.width, toY * block.height, toZ};
        const NYQSize size{std::min(width * block.width, to.pixels.width - origin.x),
                           std::min(height * block.height, to.pixels.height - origin.y), depth};
        check(sys::format("%s, slice %u, level %u of %s to (%lu, %lu, %lu), slice %u, level %u of %s",
                          describe(sourceOrigin, size).c_str(), from.slice, from.level, describe(*source).c_str(),
                          origin.x, origin.y, origin.z, to.slice, to.level,
                          source == destination ? "itself" : describe(*destination).c_str()),
              [&](auto& e) {
                  e.copyFromTexture(source, from.slice, from.level, sourceOrigin, size, destination, to.slice, to.level,
                                    origin);
              });
    }

    void copySubresources() {
        NYQTexture* source = newTextureOfAnyType();
        NYQTexture* destination = dice_.oneIn(3) ? source : newPartnerOf(*source);
        const Place from(dice_, *source), to(dice_, *destination);
        const uint64_t slices =
            dice_.upTo(std::min(from.layout.sliceCount() - from.slice, to.layout.sliceCount() - to.slice));
        const uint64_t levels =
            dice_.upTo(std::min(from.layout.viewLevelCount - from.level, to.layout.viewLevelCount - to.level));
        check(sys::format("%lu slices from %u and %lu levels from %u of %s to slice %u and level %u of %s", slices,
                          from.slice, levels, from.level, describe(*source).c_str(), to.slice, to.level,
                          source == destination ? "itself" : describe(*destination).c_str()),
              [&](auto& e) {
                  e.copyFromTexture(source, from.slice, from.level, destination, to.slice, to.level, slices, levels);
              });
    }

    void fillTexture() {
        const Place place(dice_, *newTextureOfAnyType());
        const Texture& texture = place.layout;
        const auto [x, width] = anyPart(place.extent.width);
        const auto [y, height] = anyPart(place.extent.height);
        const auto [z, depth] = anyPart(place.extent.depth);
        const NYQOrigin origin{x * texture.block.width, y * texture.block.height, z};
        const NYQSize size{std::min(width * texture.block.width, place.pixels.width - origin.x),
                           std::min(height * texture.block.height, place.pixels.height - origin.y), depth};
        const uint32_t texelBytes = texture.format->bytesPerBlock[0];
        const uint32_t length = dice_.oneIn(4) ? std::min(4u, texelBytes) : texelBytes;
        const Bytes value = contents(dice_, 1, 1, length);
        check(sys::format("fill %s, slice %u, level %u of %s with %u bytes", describe(origin, size).c_str(),
                          place.slice, place.level, describe(*place.texture).c_str(), length),
              [&](auto& e) {
                  e.fillTexture(place.texture, place.level, place.slice, {origin, size}, value.data(), value.size());
              });
    }

    void changeStorage() {
        const Place place(dice_, *newTexture());
        const uint32_t choice = dice_.below(3);
        const std::string where =
            sys::format("slice %u, level %u of ", place.slice, place.level) + describe(*place.texture);
        if (choice == 2) {
            const auto invalidate = [&](auto& e) {
                e.invalidateCompressedTexture(place.texture, place.slice, place.level);
            };
            return check(Generation::Classic, "invalidate " + where, invalidate, [&] { return classic(invalidate); });
        }
        check((choice == 0 ? "compress " : "decompress ") + where, [&](auto& e) {
            choice == 0 ? e.optimizeContentsForGPUAccess(place.texture, place.slice, place.level)
                        : e.optimizeContentsForCPUAccess(place.texture, place.slice, place.level);
        });
    }

    void makeMipmaps() {
        NYQTexture* texture = newTexture([&](NYQTextureDescriptor& descriptor) {
            while (!formatForPixelFormat(descriptor.pixelFormat).hasMipmapClass() ||
                   isTwiddledOnlyFormat(descriptor.pixelFormat)) {
                descriptor.pixelFormat = dice_.pickFrom(plainFormats());
            }
        });
        check("mipmaps of " + describe(*texture), [&](auto& e) { e.generateMipmapsForTexture(texture); });
    }

    void clearInPass() {
        const Place place(
            dice_, *newTexture([&](NYQTextureDescriptor& descriptor) {
                const bool isFlat = descriptor.textureType == Type1D || descriptor.textureType == Type1DArray;
                descriptor.textureType = isFlat ? Type2D : descriptor.textureType;
                descriptor.arrayLength = isFlat ? 1 : descriptor.arrayLength;
                while (formatForPixelFormat(descriptor.pixelFormat).drawBufferFormat == DrawBufferFormat::Invalid ||
                       formatForPixelFormat(descriptor.pixelFormat).isDepthOrStencil()) {
                    descriptor.pixelFormat = dice_.pickFrom(plainFormats());
                }
                descriptor.usage |= NYQTextureUsageRenderTarget;
            }));
        NYQRenderPassDescriptor pass;
        const uint64_t z = dice_.below(place.extent.depth);
        pass.colorAttachments[0] = {{.texture = Ref(place.texture),
                                     .level = place.level,
                                     .slice = place.slice,
                                     .depthPlane = z,
                                     .loadAction = NYQLoadAction::Clear,
                                     .storeAction = NYQStoreAction::Store}};
        // No transfer function changes 0 and 1. Formats without alpha are opaque.
        NYQClearColor& color = pass.colorAttachments[0].clearColor;
        color = {1, double(dice_.below(2)), double(dice_.below(2)), 1};
        std::array<uint8_t, 16> element{};
        const size_t bytes = NYQPackColor(place.texture->pixelFormat(), color, element);
        if (bytes == 0) {
            return;
        }
        const auto promise = [&](PromisedMemory& e) {
            e.clear(*place.texture, 0, place.slice, place.level, z, std::span(element).first(bytes));
        };
        const std::string description =
            sys::format("clear slice %u, level %u, depth %lu of ", place.slice, place.level, z) +
            describe(*place.texture);
        check(Generation::Classic, description, promise, [&] {
            const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
            commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
            commandBuffer->commit();
            return decodeLast();
        });
        check(Generation::Newer, description, promise, [&] {
            return newerCommands([&](NYQ4CommandBuffer& commandBuffer) {
                commandBuffer.renderCommandEncoderWithDescriptor(pass, 0)->endEncoding();
            });
        });
    }

    void copyTensor() {
        using enum NYQTensorDataType;
        const NYQTensorDataType type = dice_.pick({Float32, Float16, UInt8, UInt4, Int4});
        // Of elements that share a byte, only whole bytes can be copied.
        const bool sharesBytes = type == UInt4 || type == Int4;
        std::array<uint64_t, 3> extents{dice_.upTo(70) << sharesBytes, dice_.upTo(9), dice_.upTo(3)};
        const NYQTensorExtents dimensions{std::span(extents).first(dice_.between(1, 3))};
        const auto make = [&] {
            std::array<uint64_t, 3> larger = extents;
            std::array<uint64_t, 3> origin{};
            for (size_t i = 0; i < larger.size(); ++i) {
                origin[i] = dice_.below(3) * (i == 0 ? dice_.pick({2, 32}) : 1);
                larger[i] += origin[i] + dice_.below(4);
            }

            const NYQTensorDescriptor descriptor{
                .dimensions = NYQTensorExtents(std::span(larger).first(dimensions.rank())), .dataType = type};
            return std::pair(keep(device->newTensorWithDescriptor(descriptor, nullptr)),
                             NYQTensorSlice{NYQTensorExtents(std::span(origin).first(dimensions.rank())), dimensions});
        };
        const auto [source, from] = make();
        const auto [destination, to] = make();
        check(sys::format("%lu x %lu x %lu (rank %zu) of type %u from column %lu to %lu", extents[0], extents[1],
                          extents[2], dimensions.rank(), toUnderlying(type), from.origin[0], to.origin[0]),
              [&](auto& e) { e.copyFromTensor(source, from, destination, to); });
    }

    std::vector<Ref<NYQResource>> resources_;
    Dice dice_{0};
    uint64_t seed_ = 0;
    bool isLossy_ = false;         ///< One of the textures is.
    bool hasPaddedWords_ = false;  ///< So has one of them.
};

TEST_F(RandomBlits, WriteWhatTheyPromise) {
    const auto numberFrom = [](const char* variable, uint64_t otherwise) {
        const char* text = std::getenv(variable);
        return text ? std::strtoull(text, nullptr, 0) : otherwise;
    };
    const uint64_t first = numberFrom("BLIT_SEED", 1), count = numberFrom("BLIT_COUNT", 600);
    for (uint64_t seed = first; seed < first + count && !HasFailure(); ++seed) {
        runCall(seed);
        submissions.clear();
    }
    std::fprintf(stderr, "%lu calls\n", callCount);
}

}  // namespace
}  // namespace ZQV
