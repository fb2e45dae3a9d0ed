// The CPU writes a picture into a lossless and a lossy texture, reads it back, and saves what it read.
#include <nyxel/device.h>
#include <nyxel/texture.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

using namespace nyxel;

namespace {

constexpr uint64_t kSize = 256;
constexpr uint64_t kBytesPerRow = 4 * kSize;

/// The largest error in any channel.
int roundTrip(NYQDevice& device, const std::vector<uint8_t>& picture, NYQTextureCompressionFootprint footprint,
              const char* kind) {
    const Ref<NYQTexture> texture =
        device.newTextureWithDescriptor({.pixelFormat = NYQPixelFormat::RGBA8,
                                         .width = kSize,
                                         .height = kSize,
                                         .compressionType = NYQTextureCompressionType::Always,
                                         .compressionFootprint = footprint});
    constexpr NYQRegion kWhole{{0, 0, 0}, {kSize, kSize, 1}};
    std::vector<uint8_t> readBack(picture.size());
    texture->replaceRegion(kWhole, /*level=*/0, /*slice=*/0, picture.data(), kBytesPerRow, /*bytesPerImage=*/0);
    texture->getBytes(readBack.data(), kBytesPerRow, /*bytesPerImage=*/0, kWhole, /*level=*/0, /*slice=*/0);

    int largestError = 0;
    for (size_t i = 0; i < picture.size(); ++i) {
        largestError = std::max(largestError, std::abs(picture[i] - readBack[i]));
    }
    std::printf("A %s texture stores %zu bytes of pixels in %lu, and the largest error is %d.\n", kind, picture.size(),
                texture->allocatedSize(), largestError);
    const std::string file = std::string(kind) + ".png";
    if (stbi_write_png(file.c_str(), kSize, kSize, 4, readBack.data(), kBytesPerRow)) {
        std::printf("It reads back as %s.\n", std::filesystem::absolute(file).c_str());
    }
    return largestError;
}

}  // namespace

bool compressed_textures(NYQDevice& device) {
    std::vector<uint8_t> picture;
    for (unsigned y = 0; y < kSize; ++y) {
        for (unsigned x = 0; x < kSize; ++x) {
            const unsigned grain = x * y % 23;
            for (const unsigned channel : {x + grain, y + 2 * grain, (x + y) / 2 - grain, 255u}) {
                picture.push_back(static_cast<uint8_t>(channel));
            }
        }
    }
    // At half the size, the four low bits of a channel may be lost.
    return roundTrip(device, picture, NYQTextureCompressionFootprint::Lossless, "lossless") == 0 &&
           roundTrip(device, picture, NYQTextureCompressionFootprint::Percent50, "lossy") < 16;
}
