/*
 * Reads an image with a short text header and tiles it into a square RGBA8 picture. This happens
 * once, on first use. A failed read leaves the picture empty, which is how havePicture()
 * recognises it.
 */
#include "bench/picture.h"

#include <fstream>
#include <string>

namespace bench {
namespace {

std::vector<uint8_t> loadPicture() {
    std::ifstream file(NYXEL_PHOTOGRAPH, std::ios::binary);
    std::string magic;
    size_t width = 0, height = 0, maximum = 0;
    file >> magic >> width >> height >> maximum;
    std::vector<char> colours(3 * width * height);
    // ignore() drops the one whitespace character after the header, which >> leaves unread. After
    // a malformed header the stream has already failed, so this read fails too.
    if (!file.ignore().read(colours.data(), static_cast<std::streamsize>(colours.size()))) {
        return {};
    }

    std::vector<uint8_t> pixels;
    for (size_t y = 0; y < kPictureSize; ++y) {
        for (size_t x = 0; x < kPictureSize; ++x) {
            const char* colour = &colours[3 * (y % height * width + x % width)];
            pixels.insert(pixels.end(), colour, colour + 3);
            pixels.push_back(255);
        }
    }
    return pixels;
}

}  // namespace

const std::vector<uint8_t>& picture() {
    static const std::vector<uint8_t> pixels = loadPicture();
    return pixels;
}

bool havePicture(benchmark::State& state) {
    if (picture().empty()) {
        state.SkipWithError("cannot read " NYXEL_PHOTOGRAPH);
    }
    return !picture().empty();
}

}  // namespace bench
