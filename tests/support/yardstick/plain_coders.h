// Types and functions of the simple texture codec with which tests compare the driver's.
#pragma once

#include "tests/support/codec_fixture.h"

#include <optional>

namespace ZQV::VantorCompressionGen2::yardstick {

struct ClassRow {
    std::vector<int> bits;
    std::vector<int> widthCodeBits;
    std::vector<int> modeBits;
    int modeBitsInHeader = 0;
    int padding = 0;
    int reference = 1;
    std::vector<int> decorrelated{};
    bool triesPlane = false;
    bool triesNeighbor = true;
    int sizeUnit = 1;

    int count() const { return static_cast<int>(bits.size()); }
};

struct LossyRow {
    int quarterBytes;
    std::array<int, 4> droppedBits;
    int extraBits;
};

/// The components of a subblock, indexed [x][y].
using Grid = std::array<std::array<Components, 4>, 8>;
using Quarter = std::array<Components, 8>;

/// The column in a Grid of the k-th stored sample.
constexpr int gridX(int k) {
    return (k & 1) | (k >> 1 & 2) | (k >> 2 & 4);
}
constexpr int gridY(int k) {
    return (k >> 1 & 1) | (k >> 2 & 2);
}

/// A string of bits, least significant bit first. Reading beyond its end gives zeros.
struct BitString {
    void put(uint64_t value, int width) {
        for (int i = 0; i < width; ++i, ++position) {
            bytes.resize(std::max(bytes.size(), position / 8 + 1));
            bytes[position / 8] |= (value >> i & 1) << position % 8;
        }
    }

    uint32_t take(int width) {
        uint32_t value = 0;
        for (int i = 0; i < width; ++i, ++position) {
            value |= position / 8 < bytes.size() ? (bytes[position / 8] >> position % 8 & 1u) << i : 0;
        }
        return value;
    }

    Bytes bytes;
    size_t position = 0;
};

struct LosslessStream {
    bool isConstant;
    uint8_t header;
    Bytes data;
};

LosslessStream encodeLossless(const ClassRow& row, const Grid& grid, int width, int height);

/// Returns how many bytes of `data` the subblock takes, or nothing if they are invalid.
std::optional<size_t> decodeLossless(const ClassRow& row, bool movesReference, uint8_t header, Bytes data, Grid& grid);

/// Appends eight samples in lossy form. Returns whether it stores their top bits, and not offsets from a minimum.
bool encodeQuarter(const ClassRow& row, const LossyRow& lossy, ComponentType type, Quarter samples, int width,
                   int height, Bytes& out);
Quarter decodeQuarter(const ClassRow& row, const LossyRow& lossy, ComponentType type, bool fellBack, Bytes data);

}  // namespace ZQV::VantorCompressionGen2::yardstick
