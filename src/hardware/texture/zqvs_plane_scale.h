// Converts pixel coordinates and sizes of a texture to those in one of its planes, which may be subsampled chroma.
#pragma once

#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV {

class PlaneScale {
public:
    PlaneScale(const TextureFormat& format, uint32_t plane)
        : halvesWidth_(plane == 1 && format.isChromaSubsampled()),
          halvesHeight_(plane == 1 && format.yuvType == eZQVTextureFormatYUVType::YUV420) {}

    uint64_t column(uint64_t x) const { return x >> halvesWidth_; }
    uint64_t row(uint64_t y) const { return y >> halvesHeight_; }
    uint64_t width(uint64_t pixels) const { return (pixels + halvesWidth_) >> halvesWidth_; }
    uint64_t height(uint64_t pixels) const { return (pixels + halvesHeight_) >> halvesHeight_; }

private:
    uint8_t halvesWidth_;
    uint8_t halvesHeight_;
};

}  // namespace ZQV
