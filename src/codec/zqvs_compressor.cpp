#include "codec/zqvs_compressor.h"

#include "codec/zqvs_subblock_coder.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

using enum CodecClass;

constexpr bool isOneOf(CodecClass pixelClass, std::initializer_list<CodecClass> classes) {
    return std::ranges::find(classes, pixelClass) != classes.end();
}

bool existsInZOrder(const CompressorConfig& config) {
    if (isOneOf(config.pixelClass, {R10, R12, RG10, RG12})) {
        return false;
    }
    const auto lossy = config.pixelClass == RGBA10XR ? ZQVTextureFootprint::Percent75 : ZQVTextureFootprint::Percent50;
    return config.footprint == ZQVTextureFootprint::Lossless || config.footprint == lossy;
}

bool exists(const CompressorConfig& config) {
    if (toUnderlying(config.pixelClass) >= kPixelClassCount) {
        return false;
    }
    if (config.footprint != ZQVTextureFootprint::Lossless &&
        (config.storeUncompressed || !LossyFormat::find(config.pixelClass, config.footprint))) {
        return false;
    }
    switch (config.order) {
        case SubblockOrder::ZOrder:
            return (config.samples == 1 || config.samples == 2 || config.samples == 4) && existsInZOrder(config);
        case SubblockOrder::Raster:
            return config.samples == 1 &&
                   isOneOf(config.pixelClass, {R8, R16, RG8, RG10, RG12, RG16, RGB10A2, RGBA8, RGBA16, RGBA10XR});
        case SubblockOrder::Tile: return config.samples == 1 && isOneOf(config.pixelClass, {R8, R10, R12, R16});
    }
    return false;
}

template <uint8_t kColumns, uint8_t kRows>
constexpr auto kRowByRow = [] {
    std::array<Position, kColumns * kRows> positions;
    for (uint8_t i = 0; i < positions.size(); ++i) {
        positions[i] = {static_cast<uint8_t>(i % kColumns), static_cast<uint8_t>(i / kColumns)};
    }
    return positions;
}();

/// Where each subblock lies in its macroblock, counted in subblocks, in the order of the headers and of the data. The
/// last one is always the bottom right corner.
std::span<const Position> subblockPositions(const CompressorConfig& config) {
    static constexpr Position kColumnFirst[] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}};
    if (config.order == SubblockOrder::Raster) {
        return kRowByRow<2, 4>;
    }
    if (config.order == SubblockOrder::Tile) {
        return kRowByRow<4, 8>;
    }
    return config.samples == 2 ? kSampleOffsets : kColumnFirst;
}

/// What a walk over one macroblock needs, looked up once.
struct Walk {
    Walk(const CompressorConfig& config, eZQVTextureFormatComponentType componentType)
        : positions(subblockPositions(config)),
          size(SubblockShape::sizeInPixels(config.samples)),
          info(pixelFormatInfo(config.pixelClass)),
          shape(info.sampleBytes, config.samples),
          coder(SubblockCoder::find(config.pixelClass)),
          format{config.pixelClass, LossyFormat::find(config.pixelClass, config.footprint), componentType} {}

    std::span<const Position> positions;
    Extent size;
    const PixelFormatInfo& info;
    SubblockShape shape;
    const SubblockCoder& coder;
    SubblockFormat format;
};

StoredSubblock storeSubblock(const Walk& walk, bool uncompressed, const uint8_t* rows, size_t stride, Extent valid,
                             uint8_t* data) {
    if (uncompressed && !walk.info.heldInWords) {
        walk.shape.gather(rows, stride, valid, data);
        return {walk.info.rawCode, walk.info.rawBytes};
    }
    SubblockSamples samples;
    const Coverage coverage = walk.shape.gather(rows, stride, valid, samples.bytes);
    return uncompressed ? walk.coder.writeUncompressedSubblock(walk.format.pixelClass, samples, data)
                        : walk.coder.compressSubblock(walk.format, samples, coverage, data);
}

/// Callers go through a picture from left to right, and the processor does not follow so many rows by itself. This is
/// only a hint, so it may point beyond the rows.
void announceRowsAhead(const uint8_t* rows, size_t stride, unsigned height) {
    constexpr uintptr_t kBytesAhead = 128;
    for (unsigned y = 0; y < height; ++y) {
        __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + kBytesAhead),
                           0, 2);
    }
}

}  // namespace

std::optional<Compressor> Compressor::find(const CompressorConfig& config) {
    if (!exists(config)) {
        return std::nullopt;
    }
    return Compressor(config);
}

Compressor::Compressor(const CompressorConfig& config) : config_(config) {
    const Walk walk(config, {});
    width_ = (walk.positions.back().x + 1) * walk.size.width;
    height_ = (walk.positions.back().y + 1) * walk.size.height;
    bytesPerPixel_ = walk.info.sampleBytes * config.samples;
    headerBytes_ = walk.positions.size();
    slotBytes_ = headerBytes_ * (walk.format.lossy ? walk.format.lossy->subblockBytes() : walk.info.verbatimBytes());
}

size_t Compressor::compressMacroblock(const uint8_t* rows, size_t stride, unsigned width, unsigned height,
                                      std::span<uint8_t> headers, std::span<uint8_t> slot,
                                      eZQVTextureFormatComponentType componentType) const {
    ZQV_ASSERT(headers.size() >= headerBytes() && slot.size() >= slotBytes());
    const Walk walk(config_, componentType);
    size_t used = 0;
    for (size_t i = 0; i < walk.positions.size(); ++i) {
        const unsigned x = walk.positions[i].x * walk.size.width;
        const unsigned y = walk.positions[i].y * walk.size.height;
        if (x >= width || y >= height) {
            headers[i] = kZeroHeader;
            continue;
        }
        const Extent valid{std::min(width - x, walk.size.width), std::min(height - y, walk.size.height)};
        const uint8_t* pixels = rows + y * stride + x * bytesPerPixel();
        announceRowsAhead(pixels, stride, valid.height);
        const StoredSubblock stored =
            storeSubblock(walk, config_.storeUncompressed, pixels, stride, valid, &slot[used]);
        headers[i] = stored.header;
        used += stored.bytes;
    }
    return used;
}

size_t Compressor::decompressMacroblock(uint8_t* rows, size_t stride, std::span<const uint8_t> headers,
                                        std::span<const uint8_t> slot,
                                        eZQVTextureFormatComponentType componentType) const {
    ZQV_ASSERT(headers.size() >= headerBytes());
    const Walk walk(config_, componentType);
    size_t used = 0;
    for (size_t i = 0; i < walk.positions.size(); ++i) {
        const unsigned x = walk.positions[i].x * walk.size.width;
        const unsigned y = walk.positions[i].y * walk.size.height;
        SubblockSamples samples;
        used += walk.coder.decompressSubblock(walk.format, headers[i], slot.subspan(used), samples);
        walk.shape.scatter(samples.bytes, rows + y * stride + x * bytesPerPixel(), stride);
    }
    return used;
}

}  // namespace ZQV::VantorCompressionGen2
