/*
 * Compresses a macroblock of pixels into one header byte per subblock and a run of packed data,
 * and turns these back into pixels. Compression gathers 32 samples in a Grid, then stores them as
 * a constant, a lossless stream, plain samples or four lossy quarters, depending on the
 * configuration and the sizes. The data holds no index of positions, so decompression reads the
 * subblocks in order and learns from each where the next one starts. Both directions share placeOf
 * and the two tables, so a change there affects both sides at once.
 */
#include "tests/support/yardstick/codec_yardstick.h"

#include "support/zqvs_bits.h"
#include "tests/support/yardstick/plain_coders.h"

#include <map>
#include <numeric>

namespace ZQV::VantorCompressionGen2::yardstick {
namespace {

using enum CodecClass;

/// The component widths and encoding parameters of each CodecClass.
const ClassRow kClassRows[] = {
    {{8}, {3}, {4}, 3, 0, 0, {}, true},
    {{10}, {4}, {4}, 2},
    {{12}, {4}, {4}, 2},
    {{16}, {4}, {4}, 2, 0, 0, {}, true},
    {{8, 8}, {3, 3}, {5, 5}, 2, 0, 1, {0}},
    {{10, 10}, {4, 4}, {5, 5}, 0, 0, 1, {0}},
    {{12, 12}, {4, 4}, {5, 5}, 0, 0, 1, {0}},
    {{5, 6, 5}, {3, 3, 3}, {5, 5, 5}, 0, 0, 1, {0, 2}},
    {{4, 4, 4, 4}, {3, 3, 3, 3}, {5, 5, 5, 5}, 0, 0, 2, {0, 1, 3}},
    {{5, 5, 5, 1}, {3, 3, 3, 1}, {5, 5, 5, 5}, 0, 2, 1, {0, 2}},
    {{1, 5, 5, 5}, {3, 3, 3, 3}, {5, 5, 5, 5}, 0, 0, 2, {1, 3}},
    {{16, 16}, {4, 4}, {5, 5}, 0, 0, 1, {0}},
    {{11, 11, 10}, {4, 4, 4}, {5, 5, 5}, 0, 5, 1, {0, 2}},
    {{10, 10, 10, 2}, {4, 4, 4, 1}, {5, 5, 5, 4}, 0, 0, 1, {0, 2}},
    {{9, 9, 9, 5}, {4, 4, 4, 3}, {5, 5, 5, 5}, 0, 1, 1, {0, 2}},
    {{8, 8, 8, 8}, {3, 3, 3, 3}, {5, 5, 5, 5}, 0, 0, 1, {0, 2, 3}},
    {{32}, {5}, {5}, 0, 0, 0, {}, true},
    {{32, 32}, {5, 5}, {5, 5}, 0, 0, 1, {0}},
    {{16, 16, 16, 16}, {4, 4, 4, 4}, {5, 5, 5, 5}, 0, 0, 1, {0, 2, 3}},
    {{10, 10, 10, 10}, {4, 4, 4, 4}, {5, 5, 5, 5}, 0, 0, 1, {0, 2, 3}},
    {{32, 32, 32, 32}, {5, 5, 5, 5}, {5, 5, 5, 5}, 0, 0, 1, {0, 2, 3}, false, false, 2},
};

// PlainCodec indexes this table with the value of a CodecClass, so the rows must stay in the
// enumerators' order. The assertion notices a missing row, but not two that are swapped.
static_assert(std::size(kClassRows) == kPixelClassCount);

// Here all components drop the same number of bits. Eight samples without their dropped bits must
// fit in `quarterBytes`: R10 in its first row keeps 10 - 2 = 8 bits, and 8 * 8 bits are exactly 8
// bytes.
constexpr LossyRow evenly(int quarterBytes, int dropped, int extraBits) {
    return {quarterBytes, {dropped, dropped, dropped, dropped}, extraBits};
}

/// The parameters for lossy compression to 75, 62.5 and 50 percent.
const std::map<CodecClass, std::array<LossyRow, 3>> kLossyRows = {
    {R8, {evenly(6, 4, 2), evenly(5, 4, 1), evenly(4, 4, 0)}},
    {R10, {evenly(8, 2, 3), evenly(6, 4, 1), evenly(5, 5, 0)}},
    {R12, {evenly(9, 3, 3), evenly(8, 4, 2), evenly(6, 6, 0)}},
    {R16, {evenly(12, 4, 4), evenly(10, 8, 2), evenly(8, 8, 0)}},
    {RG8, {evenly(12, 2, 2), evenly(8, 4, 0), evenly(8, 4, 0)}},
    {RG10, {evenly(16, 2, 3), evenly(12, 4, 1), evenly(12, 4, 0)}},
    {RG12, {evenly(20, 2, 3), evenly(16, 4, 2), evenly(12, 6, 0)}},
    {RG16, {evenly(24, 4, 4), evenly(20, 6, 2), evenly(16, 8, 0)}},
    {RGB10A2, {LossyRow{28, {1, 1, 2, 0}, 3}, LossyRow{20, {4, 4, 4, 0}, 1}, LossyRow{16, {5, 5, 6, 0}, 0}}},
    {RGBA8, {evenly(24, 2, 2), evenly(20, 3, 1), evenly(16, 4, 0)}},
    {R32, {LossyRow{}, LossyRow{}, evenly(16, 16, 0)}},
    {RG32, {LossyRow{}, LossyRow{}, evenly(32, 16, 0)}},
    {RGBA16, {evenly(48, 4, 4), evenly(40, 6, 2), evenly(32, 8, 0)}},
    {RGBA10XR, {evenly(32, 2, 3), evenly(24, 4, 1), evenly(24, 4, 0)}},
    {RGBA32, {LossyRow{}, LossyRow{}, evenly(64, 16, 0)}},
};

class PlainCodec {
public:
    explicit PlainCodec(const CompressorConfig& config)
        : config_(config),
          row_(kClassRows[toUnderlying(config.pixelClass)]),
          sampleBits_(std::accumulate(row_.bits.begin(), row_.bits.end(), 0)),
          sampleBytes_(packSample(config.pixelClass, {}).size()) {
        // Lossless has no row, so the first lossy footprint has index 0. For a class that isn't in
        // the map, at() throws std::out_of_range.
        if (config.footprint != ZQVTextureFootprint::Lossless) {
            lossy_ = &kLossyRows.at(config.pixelClass)[toUnderlying(config.footprint) - 1];
        }
    }

    StoredMacroblock compress(const Pixels& pixels, ComponentType type) const {
        StoredMacroblock stored;
        for (int entry = 0; entry < subblockCount(); ++entry) {
            Grid grid{};
            int width = 0, height = 0;
            for (int k = 0; k < 32; ++k) {
                // Samples beyond the image's edge stay zero and don't count towards `width` and
                // `height`. The covered ones form a rectangle that starts at grid position (0, 0),
                // so these two numbers are enough to describe them.
                if (const Place at = placeOf(entry, k); at.x < pixels.extent.width && at.y < pixels.extent.height) {
                    grid[gridX(k)][gridY(k)] = unpackSample(config_.pixelClass, &pixels.bytes[offsetOf(pixels, at)]);
                    width = std::max(width, gridX(k) + 1);
                    height = std::max(height, gridY(k) + 1);
                }
            }
            // A subblock wholly outside the image gets header 0 and takes no room in the slot.
            stored.headers.push_back(width == 0 ? 0 : encodeSubblock(grid, width, height, type, stored.slot));
        }
        stored.used = stored.slot.size();
        return stored;
    }

    // `used` is the running read position in `slot`, so the caller sets it to 0 first.
    Pixels decompress(const Bytes& headers, const Bytes& slot, ComponentType type, size_t& used) const {
        // The last sample of the last subblock has the highest coordinates. In tile order with one
        // sample per pixel it lies at (3 * 8 + 7, 7 * 4 + 3) = (31, 31), so the macroblock is 32
        // by 32 pixels.
        const Place last = placeOf(subblockCount() - 1, 31);
        Pixels pixels(config_, {last.x + 1, last.y + 1});
        for (int entry = 0; entry < subblockCount(); ++entry) {
            const Bytes left(slot.begin() + used, slot.end());
            // This header gives the size of 32 samples as they lie in memory, so they are copied
            // byte for byte, while the raw form packs just the component bits.
            const bool verbatim = isVerbatim(headers[entry]) && left.size() >= 32 * sampleBytes_;
            Grid grid{};
            const std::optional<size_t> taken =
                verbatim ? 32 * sampleBytes_ : decodeSubblock(headers[entry], left, type, grid);
            for (int k = 0; k < 32; ++k) {
                // Invalid data yields these fixed values. `used` then doesn't advance, so the next
                // subblock is read from the same position.
                const Bytes sample =
                    packSample(config_.pixelClass, taken ? grid[gridX(k)][gridY(k)] : Components{~0u, 0, ~0u, ~0u});
                std::copy_n(verbatim ? &left[k * sampleBytes_] : sample.data(), sampleBytes_,
                            &pixels.bytes[offsetOf(pixels, placeOf(entry, k))]);
            }
            used += taken.value_or(0);
        }
        return pixels;
    }

private:
    struct Place {
        unsigned x, y, sample;
    };

    int subblockCount() const { return config_.order == SubblockOrder::Tile ? 32 : 8; }
    // 32 samples take 32 / 8 = 4 bytes for each bit of a sample.
    size_t rawBytes() const { return 4 * sampleBits_; }
    size_t constantBytes() const { return (sampleBits_ + 7) / 8; }
    size_t budget() const { return lossy_ ? 4 * lossy_->quarterBytes : rawBytes(); }
    // Sizes are stored less one and in units, so that the largest still fits in a byte: RGBA32 has
    // 4 * 128 = 512 bytes, and 512 / 2 - 1 = 255.
    uint8_t rawCode() const { return rawBytes() / row_.sizeUnit - 1; }
    // A one-byte constant would get size code 0, but header 0 already marks an empty subblock.
    // This concerns R8, whose header has three mode bits at the top: 0x60 is mode 3 above a size
    // code of 0.
    uint8_t constantCode() const { return constantBytes() == 1 ? 0x60 : constantBytes() / row_.sizeUnit - 1; }
    // In a lossless configuration these headers can be sizes, such as 255 for raw RGBA16.
    bool isLossy(uint8_t header) const { return lossy_ && header >= 0xF0; }
    bool isVerbatim(uint8_t header) const { return !isLossy(header) && header + 1u == 32 * sampleBytes_; }

    size_t offsetOf(const Pixels& pixels, Place at) const {
        return at.y * pixels.stride + at.x * pixels.pixelBytes + at.sample * sampleBytes_;
    }

    /// Where the k-th stored sample of subblock `entry` lies in the macroblock.
    Place placeOf(unsigned entry, int k) const {
        const int samples = static_cast<int>(config_.samples);
        const unsigned across = config_.order == SubblockOrder::Tile ? 4 : 2;
        unsigned column = entry % across, row = entry / across;
        // Z order takes the bits of `entry` in turn for column and row. Entry 1 lies to the right
        // of entry 0 with 2 samples per pixel, and otherwise below it.
        if (config_.order == SubblockOrder::ZOrder) {
            column = samples == 2 ? gridX(entry) : gridY(entry);
            row = samples == 2 ? gridY(entry) : gridX(entry);
        }
        // With 1, 2 or 4 samples per pixel, a subblock covers 8 by 4, 4 by 4 or 4 by 2 pixels,
        // which makes 32 samples each time.
        return {column * (samples == 1 ? 8 : 4) + gridX(k / samples), row * (samples == 4 ? 2 : 4) + gridY(k / samples),
                static_cast<unsigned>(k % samples)};
    }

    void appendSamples(const Grid& grid, int count, Bytes& out) const {
        BitString stream{std::move(out)};
        // Starting after the last whole byte keeps each subblock's data on a byte boundary.
        stream.position = 8 * stream.bytes.size();
        for (int k = 0; k < count * row_.count(); ++k) {
            const int sample = k / row_.count(), c = k % row_.count();
            stream.put(grid[gridX(sample)][gridY(sample)][c], row_.bits[c]);
        }
        out = std::move(stream.bytes);
    }

    uint8_t encodeSubblock(const Grid& grid, int width, int height, ComponentType type, Bytes& out) const {
        if (!config_.storeUncompressed) {
            const LosslessStream stream = encodeLossless(row_, grid, width, height);
            if (stream.isConstant) {
                // One sample is enough, and the one at (0, 0) is inside the image, because
                // `compress` doesn't call this for empty subblocks.
                appendSamples(grid, 1, out);
                return constantCode();
            }
            // A stream just as long as the raw form is refused, because its header could equal
            // rawCode() and the decoder would then unpack it as plain samples.
            if (stream.data.size() <= budget() && stream.data.size() < rawBytes()) {
                out.insert(out.end(), stream.data.begin(), stream.data.end());
                return stream.header;
            }
        }
        // `storeUncompressed` skips only the lossless attempt, so a lossy configuration still goes
        // on to store quarters.
        if (!lossy_) {
            appendSamples(grid, 32, out);
            return rawCode();
        }
        // The low four bits tell which quarters fell back to stored top bits. The quarters start
        // at grid positions (0, 0), (0, 2), (4, 0) and (4, 2), so the width or height left for one
        // can be zero or negative.
        uint8_t header = 0xF0;
        for (int q = 0; q < 4; ++q) {
            Quarter samples;
            for (int i = 0; i < 8; ++i) {
                samples[i] = grid[gridX(8 * q + i)][gridY(8 * q + i)];
            }
            header |= encodeQuarter(row_, *lossy_, type, samples, width - gridX(8 * q), height - gridY(8 * q), out)
                      << q;
        }
        return header;
    }

    std::optional<size_t> decodeSubblock(uint8_t header, Bytes left, ComponentType type, Grid& grid) const {
        if (header == 0) {
            return 0;
        }
        if (isLossy(header)) {
            return left.size() < budget() ? std::nullopt : std::optional(decodeQuarters(header, left, type, grid));
        }
        if (header == rawCode() || header == constantCode()) {
            const size_t size = header == rawCode() ? rawBytes() : constantBytes();
            BitString stream{left};
            for (int k = 0; k < 32; ++k) {
                // The constant form rewinds, so that all 32 samples read the same bits.
                stream.position = header == rawCode() ? stream.position : 0;
                for (int c = 0; c < row_.count(); ++c) {
                    grid[gridX(k)][gridY(k)][c] = stream.take(row_.bits[c]);
                }
            }
            // The size check can follow the unpacking, because BitString gives zeros past its end
            // and the caller ignores the grid if nothing is returned.
            return left.size() < size ? std::nullopt : std::optional(size);
        }
        // Cutting the data at the budget makes decodeLossless refuse a header that claims more
        // than that.
        left.resize(std::min(left.size(), budget()));
        return decodeLossless(row_, config_.pixelClass == CodecClass::RGBA8, header, std::move(left), grid);
    }

    // Needs at least budget() bytes in `data`, which decodeSubblock checks before the call.
    size_t decodeQuarters(uint8_t header, const Bytes& data, ComponentType type, Grid& grid) const {
        for (int q = 0; q < 4; ++q) {
            const auto first = data.begin() + q * lossy_->quarterBytes;
            const Quarter samples =
                decodeQuarter(row_, *lossy_, type, testBit(header, q), Bytes(first, first + lossy_->quarterBytes));
            for (int i = 0; i < 8; ++i) {
                grid[gridX(8 * q + i)][gridY(8 * q + i)] = samples[i];
            }
        }
        return budget();
    }

    const CompressorConfig config_;
    const ClassRow& row_;
    const int sampleBits_;
    const size_t sampleBytes_;
    // Null in a lossless configuration, and tested in this class to tell the two kinds apart.
    const LossyRow* lossy_ = nullptr;
};

}  // namespace

StoredMacroblock compress(const Pixels& pixels, ComponentType type) {
    return PlainCodec(pixels.config).compress(pixels, type);
}

Pixels decompress(const CompressorConfig& config, const Bytes& headers, const Bytes& slot, ComponentType type,
                  size_t* used) {
    size_t taken = 0;
    Pixels pixels = PlainCodec(config).decompress(headers, slot, type, taken);
    if (used) {
        *used = taken;
    }
    return pixels;
}

}  // namespace ZQV::VantorCompressionGen2::yardstick
