// A picture goes into a mipmapped texture, once plain and once compressed, and comes back unchanged. Then a texture
// shows one that lies in a shared surface.
#include <nyxel/device.h>
#include <nyxel/paneo.h>
#include <nyxel/texture.h>

#include <cstdio>
#include <cstring>
#include <vector>

using namespace nyxel;

/// Only the demo's runner has this.
[[gnu::weak]] void printHardwareDescriptor(const NYQTexture& texture);

namespace {

// At 4 bytes per pixel a row takes 1200 bytes and the picture 240000.
constexpr uint32_t kWidth = 300;
constexpr uint32_t kHeight = 200;

/// Two gradients under a chessboard.
std::vector<uint8_t> drawPicture() {
    std::vector<uint8_t> pixels;
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
            // Squares are 25 pixels wide, which gives 12 across and 8 down. At x = 30, y = 10 the
            // sum is 1 + 0, which is odd, so blue is 255.
            const uint8_t square = (x / 25 + y / 25) % 2 != 0 ? 255 : 0;
            // Multiplying before dividing keeps the integer division from giving 0. The last
            // column gets 255 * 299 / 300 = 254.
            pixels.insert(pixels.end(), {uint8_t(255 * x / kWidth), uint8_t(255 * y / kHeight), square, 255});
        }
    }
    return pixels;
}

// The result depends on level 0 alone, which must come back byte for byte. The smallest level is
// just printed.
bool roundTrip(NYQDevice& device, NYQTextureCompressionType compression) {
    auto descriptor =
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, kWidth, kHeight, true);
    descriptor.compressionType = compression;
    const Ref<NYQTexture> texture = device.newTextureWithDescriptor(descriptor);
    std::printf("A %s texture of %u x %u pixels takes %lu bytes for its %lu levels.\n",
                texture->isCompressed() ? "compressed" : "plain", kWidth, kHeight, texture->allocatedSize(),
                texture->mipmapLevelCount());
    // The function is a weak symbol, so its address is null in a program that doesn't define it,
    // and calling it there would crash.
    if (printHardwareDescriptor) {
        printHardwareDescriptor(*texture);
    }

    const std::vector<uint8_t> picture = drawPicture();
    const NYQRegion whole{{}, {kWidth, kHeight, 1}};
    texture->replaceRegion(whole, /*level=*/0, /*slice=*/0, picture.data(), 4 * kWidth, 0);
    // Starts at 1 because level 0 holds the picture itself, which has to be in place before
    // smaller levels are made.
    for (uint64_t level = 1; level < texture->mipmapLevelCount(); ++level) {
        texture->generateMipmapLevel(level, 0);
    }

    std::vector<uint8_t> readBack(picture.size());
    uint8_t smallest[4] = {};
    texture->getBytes(readBack.data(), 4 * kWidth, 0, whole, 0, 0);
    // The full chain ends in a level of a single pixel, so four bytes hold it.
    texture->getBytes(smallest, sizeof smallest, 0, {{}, {1, 1, 1}}, texture->mipmapLevelCount() - 1, 0);
    std::printf("The picture reads back %s, and its last level is (%u, %u, %u).\n",
                readBack == picture ? "unchanged" : "CHANGED", smallest[0], smallest[1], smallest[2]);
    return readBack == picture;
}

/// Without a copy: another program, or another part of the hardware, may have drawn the surface.
bool showSurface(NYQDevice& device) {
    const std::vector<uint8_t> picture = drawPicture();
    // The rows are declared without padding, 1200 bytes each, which lets one memcpy fill the
    // plane. With a wider stride the rows would have to be copied one by one.
    const Ref<PaneoSurface> surface =
        PaneoCreate({.planes = {{.width = kWidth, .height = kHeight, .bytesPerRow = 4 * kWidth}}});
    // The CPU's writes lie between lock and unlock, and are finished before the texture is made.
    PaneoLock(*surface, PaneoLockOptions::ReadWrite);
    std::memcpy(PaneoGetBaseAddressOfPlane(*surface, 0), picture.data(), picture.size());
    PaneoUnlock(*surface, PaneoLockOptions::ReadWrite);

    // Format and size repeat those of the plane, and there is one level because the surface holds
    // just one.
    const auto descriptor =
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, kWidth, kHeight, false);
    // No replaceRegion follows, so the pixels read from this texture can come only from the
    // surface.
    const Ref<NYQTexture> texture = device.newTextureWithDescriptor(descriptor, *surface, /*plane=*/0);
    std::vector<uint8_t> shown(picture.size());
    texture->getBytes(shown.data(), 4 * kWidth, 0, {{}, {kWidth, kHeight, 1}}, 0, 0);
    std::printf("A texture over a shared surface shows %s.\n", shown == picture ? "its picture" : "SOMETHING ELSE");
    return shown == picture;
}

}  // namespace

bool textures(NYQDevice& device) {
    // Stops at the first failure, so a later step doesn't run if an earlier one returned false.
    return roundTrip(device, NYQTextureCompressionType::Never) &&
           roundTrip(device, NYQTextureCompressionType::Always) && showSurface(device);
}
