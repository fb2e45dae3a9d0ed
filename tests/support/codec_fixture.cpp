/*
 * Builds pixel data and codec configurations for tests, and runs macroblocks through the codec in
 * both directions. Content yields the component values of a sample, packSample() lays them out as
 * bytes, and Pixels joins the samples into rows for compress(). decompress() returns a Pixels of a
 * whole macroblock, from which cropped() can cut a part and which overlay() can put into a larger
 * image. Both directions replace the component type in the configuration by their own argument,
 * through withType().
 */
#include "tests/support/codec_fixture.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

/// Calls `visit(component, bit, place)` for each bit of a component. `place` is the bit's position in the sample.
template <class Visit>
void forEachBit(const PixelFormatInfo& info, Visit visit) {
    unsigned place = 0;
    for (unsigned c = 0; c < info.componentCount; ++c) {
        // With 16-bit slots, a component fills the top of its slot and the unused low bits are
        // skipped: 10-bit components lie at places 6 to 15, then 22 to 31.
        place += info.heldIn16Bits ? 16 - info.compBits[c] : 0;
        for (unsigned i = 0; i < info.compBits[c]; ++i) {
            visit(c, i, place++);
        }
    }
}

}  // namespace

std::vector<CompressorConfig> allConfigs() {
    std::vector<CompressorConfig> configs;
    for (uint8_t pixelClass = 0; pixelClass <= kPixelClassCount; ++pixelClass) {
        for (unsigned samples : {1, 2, 3, 4, 8}) {
            // `choice` is a mixed-radix number: 17 gives raw storage (17 % 2 = 1), order 2 (17 / 2
            // % 3) and footprint 2 (17 / 6). Combinations that the codec lacks are dropped by
            // find().
            for (uint8_t choice = 0; choice < 2 * 3 * 5; ++choice) {
                const CompressorConfig config{CodecClass{pixelClass}, samples, choice % 2 != 0,
                                              static_cast<SubblockOrder>(choice / 2 % 3),
                                              static_cast<ZQVTextureFootprint>(choice / 6)};
                if (Compressor::find(config)) {
                    configs.push_back(config);
                }
            }
        }
    }
    return configs;
}

std::string describe(const CompressorConfig& config) {
    using std::to_string;
    return "class " + to_string(toUnderlying(config.pixelClass)) + ", samples " + to_string(config.samples) +
           ", order " + to_string(toUnderlying(config.order)) + ", footprint " +
           to_string(toUnderlying(config.footprint)) + (config.storeUncompressed ? ", raw" : "");
}

CompressorConfig configOf(CodecClass pixelClass, ZQVTextureFootprint footprint) {
    CompressorConfig config{.pixelClass = pixelClass, .footprint = footprint};
    for (SubblockOrder order : {SubblockOrder::Raster, SubblockOrder::Tile}) {
        // Each pass tests the order chosen so far, so a supported default stays, and Tile is
        // chosen only after the default and Raster have both failed.
        if (!Compressor::find(config)) {
            config.order = order;
        }
    }
    return config;
}

Bytes packSample(CodecClass pixelClass, const Components& components) {
    Bytes sample(pixelFormatInfo(pixelClass).sampleBytes);
    forEachBit(pixelFormatInfo(pixelClass), [&](unsigned c, unsigned i, unsigned place) {
        // Bits fill each byte from the lowest up: place 10 is bit 2 of byte 1. The bytes start at
        // zero, so padding stays zero.
        sample[place / 8] |= (components[c] >> i & 1) << place % 8;
    });
    return sample;
}

Components unpackSample(CodecClass pixelClass, const uint8_t* sample) {
    Components components{};
    forEachBit(pixelFormatInfo(pixelClass), [&](unsigned c, unsigned i, unsigned place) {
        components[c] |= (sample[place / 8] >> place % 8 & 1u) << i;
    });
    return components;
}

// Members are initialised in the order of their declaration, and `stride` and `bytes` read members
// before them, so that order must stay. Without content, every byte keeps 0xCD.
Pixels::Pixels(const CompressorConfig& config, Extent extent, const Content& content)
    : config(config),
      extent(extent),
      pixelBytes(config.samples * pixelFormatInfo(config.pixelClass).sampleBytes),
      stride(extent.width * pixelBytes),
      bytes(extent.height * stride, 0xCD) {
    uint8_t* next = bytes.data();
    for (unsigned i = 0; content && i < extent.width * extent.height; ++i) {
        for (unsigned s = 0; s < config.samples; ++s) {
            next =
                std::ranges::copy(packSample(config.pixelClass, content(i % extent.width, i / extent.width, s)), next)
                    .out;
        }
    }
}

Pixels Pixels::cropped(Extent part, unsigned x, unsigned y) const {
    Pixels result(config, part);
    for (unsigned row = 0; row < part.height; ++row) {
        // Copies one row of the result, not a whole row of the source. The caller must keep the
        // part inside this image.
        std::copy_n(at(x, y + row), result.stride, &result.bytes[row * result.stride]);
    }
    return result;
}

void Pixels::overlay(const Pixels& part, unsigned x, unsigned y) {
    for (unsigned row = 0; row < part.extent.height; ++row) {
        std::copy_n(part.at(0, row), part.stride, &bytes[(y + row) * stride + x * pixelBytes]);
    }
}

Pixels::Content randomContent(CodecClass pixelClass, std::mt19937& random) {
    struct Component {
        uint32_t lowest = 0, noiseMask = 0, slopeX = 0, slopeY = 0;
        unsigned quietAreas = 0, quietBits = 0;
        bool addsFirst = false;
    };
    PerComponent<Component> shapes;
    const PixelFormatInfo& info = pixelFormatInfo(pixelClass);
    for (unsigned c = 0; c < info.componentCount; ++c) {
        const unsigned bits = info.compBits[c];
        Component& shape = shapes[c];
        shape.noiseMask = random() % 4 == 0 ? 0 : lowOnes(random() % (bits + 1));
        const uint32_t half = uint32_t{1} << (bits - 1);
        const uint32_t infinity = bits == 16 ? 0x7C00 : 0x7F800000;
        // Starting points from which noise reaches the limits of a range: ~noiseMask plus the full
        // noise is all ones, -(noiseMask / 2) straddles zero, and the last one ends at infinity -
        // 1, the bit pattern of the largest finite float.
        const uint32_t places[] = {0, ~shape.noiseMask, -(shape.noiseMask / 2), half, infinity - shape.noiseMask - 1};
        shape.lowest = random() % 2 ? random() : places[random() % std::size(places)];
        if (random() % 3 == 0) {
            shape.slopeX = random() % 7 - 3;
            shape.slopeY = random() % 7 - 3;
        }
        shape.addsFirst = c != 0 && random() % 3 == 0;
        shape.quietAreas = random() % 2 ? random() : 0;
        shape.quietBits = random() % 5;
    }
    // The generator is captured by reference and must outlive the content. Each call advances it,
    // so asking twice for one pixel can give different noise.
    return [shapes, &random](unsigned x, unsigned y, unsigned) {
        Components values{};
        for (unsigned c = 0; c < kMaxComponents; ++c) {
            const Component& shape = shapes[c];
            // One bit of `quietAreas` covers 4 x 2 pixels, and the pattern repeats every 16 x 8:
            // pixel (5, 3) uses bit 1 + 1 * 4 = 5.
            const bool isQuiet = shape.quietAreas >> (x / 4 % 4 + y / 2 % 4 * 4) & 1;
            const uint32_t noise = random() & shape.noiseMask >> (isQuiet ? shape.quietBits : 0);
            // values[0] is complete when later components add it, since they are computed in
            // ascending order.
            values[c] = shape.lowest + noise + shape.slopeX * x + shape.slopeY * y + (shape.addsFirst ? values[0] : 0);
        }
        return values;
    };
}

CompressorConfig withType(CompressorConfig config, ComponentType type) {
    config.componentType = type;
    return config;
}

StoredMacroblock compress(const Pixels& pixels, ComponentType type) {
    const Compressor codec = Compressor::find(withType(pixels.config, type)).value();
    // Bytes that the codec doesn't write keep 0xCD, and operator== compares them too.
    StoredMacroblock stored{Bytes(codec.headerBytes(), 0xCD), Bytes(codec.slotBytes(), 0xCD)};
    stored.used = codec.compressMacroblock(pixels.bytes.data(), pixels.stride, pixels.extent.width,
                                           pixels.extent.height, stored.headers, stored.slot);
    return stored;
}

Pixels decompress(const CompressorConfig& config, Bytes headers, Bytes slot, ComponentType type, size_t* used) {
    const Compressor codec = Compressor::find(withType(config, type)).value();
    headers.resize(codec.headerBytes());
    slot.resize(codec.slotBytes());
    slot.shrink_to_fit();
    Pixels pixels(config, {codec.macroblockWidth(), codec.macroblockHeight()});
    const size_t taken = codec.decompressMacroblock(pixels.bytes.data(), pixels.stride, headers, slot);
    if (used) {
        *used = taken;
    }
    return pixels;
}

}  // namespace ZQV::VantorCompressionGen2
