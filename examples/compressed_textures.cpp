// The CPU writes a picture into a lossless and a lossy texture, reads it back, and saves what it read.
#include <nyxel/device.h>
#include <nyxel/texture.h>

#include <algorithm>
#include <cmath>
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

/// A disc of ever finer rings, which are hard to compress, on a gradient, which is easy.
std::vector<uint8_t> drawPicture() {
    std::vector<uint8_t> pixels;
    for (unsigned row = 0; row < kSize; ++row) {
        for (unsigned column = 0; column < kSize; ++column) {
            const double x = double(column) / kSize, y = double(row) / kSize;
            const double radius = std::hypot(x - 0.5, y - 0.5);
            const double rings = radius < 0.4 ? (1 + std::cos(400 * radius * radius)) / 2 : 1;
            for (const double channel : {x * rings, y * rings, 1 - x * rings, 1.0}) {
                pixels.push_back(static_cast<uint8_t>(255 * channel));
            }
        }
    }
    return pixels;
}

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
    if (footprint == NYQTextureCompressionFootprint::Lossless) {
        std::printf("It keeps room for the worst case, so it saves bandwidth and not memory.\n");
    }
    const std::string file = std::string(kind) + ".png";
    if (stbi_write_png(file.c_str(), kSize, kSize, 4, readBack.data(), kBytesPerRow)) {
        std::printf("It reads back as %s.\n", std::filesystem::absolute(file).c_str());
    }
    return largestError;
}

}  // namespace

bool compressed_textures(NYQDevice& device) {
    const std::vector<uint8_t> picture = drawPicture();
    // At half the size, the four low bits of a channel may be lost.
    return roundTrip(device, picture, NYQTextureCompressionFootprint::Lossless, "lossless") == 0 &&
           roundTrip(device, picture, NYQTextureCompressionFootprint::Percent50, "lossy") < 16;
}
