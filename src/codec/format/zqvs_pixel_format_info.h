// The codec's pixel classes: the widths of their components and stored fields, and which predictors are tried.
#pragma once

#include <algorithm>
#include <array>

#include "hardware/texture/zqvs_texture_format.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

namespace ZQV::VantorCompressionGen2 {

inline constexpr size_t kPixelClassCount = toUnderlying(CodecClass::None);
inline constexpr unsigned kMaxComponents = 4;
inline constexpr unsigned kSubblockSamples = 32;
inline constexpr unsigned kRegions = 4;
inline constexpr unsigned kRegionSamples = 8;

inline constexpr uint8_t kZeroHeader = 0;
/// At lossy footprints, a lossy subblock's header is this plus a bit for each quarter with truncated samples.
inline constexpr uint8_t kLossyHeader = 0xF0;

template <class T>
using PerComponent = std::array<T, kMaxComponents>;

constexpr unsigned sumOf(const PerComponent<uint8_t>& values) {
    return values[0] + values[1] + values[2] + values[3];
}

constexpr uint32_t lowOnes(unsigned count) {
    return static_cast<uint32_t>(lowBits(count));
}

inline constexpr unsigned kModeFieldBits = 5;

struct PixelFormatInfo {
    PerComponent<uint8_t> compBits{};  ///< 0 for components that the class lacks.
    bool heldIn16Bits = false;         ///< Uncompressed, each component is in the upper bits of a 16-bit word.

    // The widths of the first fields in a lossless subblock's stream.
    PerComponent<uint8_t> modeBits{kModeFieldBits, kModeFieldBits, kModeFieldBits, kModeFieldBits};
    uint8_t headerModeBits = 0;  ///< How many low bits of component 0's mode are in the subblock's header.
    PerComponent<uint8_t> widthCodeBits{};
    uint8_t paddingBits = 0;

    uint8_t referenceComponent = 1;  ///< Others can be stored as differences from this component.
    // Which predictors the encoder tries for the pixel class. The decoder supports all.
    PerComponent<bool> triesDecorrelated{};
    bool triesNeighbor = true;
    bool triesPlane = false;

    /// Whether a subblock can use the component after `referenceComponent` as its reference instead.
    bool movesReference = false;
    uint8_t sizeUnit = 1;  ///< Headers count a subblock's size in units of this many bytes.

    // Computed by `withDerivedFields`.
    uint8_t componentCount = 0;
    uint8_t laneBytes = 0;    ///< The size of the smallest integer that holds the widest component.
    uint8_t sampleBytes = 0;  ///< The size of an uncompressed sample, with unused bits.
    uint8_t headBits = 0;
    size_t constantBytes = 0;
    uint8_t constantCode = 0;
    size_t rawBytes = 0;
    uint8_t rawCode = 0;

    /// The size of a subblock stored just as in the picture, with its unused bits. The GPU may store subblocks so, but
    /// our encoder leaves the unused bits out.
    constexpr size_t verbatimBytes() const { return kSubblockSamples * sampleBytes; }
    constexpr uint8_t verbatimCode() const { return sizeCode(verbatimBytes()); }

    constexpr uint8_t sizeCode(size_t bytes) const { return static_cast<uint8_t>((bytes >> floorLog2(sizeUnit)) - 1); }
    constexpr size_t losslessBytes(uint8_t header) const { return ((header & 0xFF >> headerModeBits) + 1) * sizeUnit; }
    constexpr size_t bytesForBits(size_t bits) const { return alignUp((bits + 7) / 8, sizeUnit); }
};

constexpr PixelFormatInfo withDerivedFields(PixelFormatInfo info) {
    // The header of a subblock that repeats one stored byte. The usual code for one byte is 0, but that marks a
    // subblock of zeros. This code is free: it would mean a `Flat` stream of one byte, but all streams are longer.
    constexpr uint8_t kOneByteConstantCode = 0x60;

    unsigned sampleBits = 0;
    info.headBits = info.paddingBits - info.headerModeBits;
    for (unsigned c = 0; c < kMaxComponents; ++c) {
        if (info.compBits[c] == 0) {
            info.modeBits[c] = 0;
            continue;
        }
        ++info.componentCount;
        sampleBits += info.compBits[c];
        info.headBits += info.modeBits[c] + info.widthCodeBits[c] + info.compBits[c];
    }
    const unsigned widest = std::ranges::max(info.compBits);
    info.laneBytes = widest <= 8 ? 1 : widest <= 16 ? 2 : 4;
    info.sampleBytes = info.heldIn16Bits ? 2 * info.componentCount : sampleBits / 8;
    info.constantBytes = (sampleBits + 7) / 8;
    info.constantCode = info.constantBytes == 1 ? kOneByteConstantCode : info.sizeCode(info.constantBytes);
    info.rawBytes = kSubblockSamples * sampleBits / 8;
    info.rawCode = info.sizeCode(info.rawBytes);
    return info;
}

// clang-format off
inline constexpr auto kPixelFormatInfos = [] {
    std::array<PixelFormatInfo, kPixelClassCount> table{{
        /* R8       */ {.compBits = {8}, .modeBits = {4}, .headerModeBits = 3, .widthCodeBits = {3},
                        .triesPlane = true},
        /* R10      */ {.compBits = {10}, .heldIn16Bits = true, .modeBits = {4}, .headerModeBits = 2,
                        .widthCodeBits = {4}},
        /* R12      */ {.compBits = {12}, .heldIn16Bits = true, .modeBits = {4}, .headerModeBits = 2,
                        .widthCodeBits = {4}},
        /* R16      */ {.compBits = {16}, .modeBits = {4}, .headerModeBits = 2, .widthCodeBits = {4},
                        .triesPlane = true},
        /* RG8      */ {.compBits = {8, 8}, .headerModeBits = 2, .widthCodeBits = {3, 3}, .triesDecorrelated = {1}},
        /* RG10     */ {.compBits = {10, 10}, .heldIn16Bits = true, .widthCodeBits = {4, 4}, .triesDecorrelated = {1}},
        /* RG12     */ {.compBits = {12, 12}, .heldIn16Bits = true, .widthCodeBits = {4, 4}, .triesDecorrelated = {1}},
        /* RGB565   */ {.compBits = {5, 6, 5}, .widthCodeBits = {3, 3, 3}, .triesDecorrelated = {1, 0, 1}},
        /* RGBA4    */ {.compBits = {4, 4, 4, 4}, .widthCodeBits = {3, 3, 3, 3}, .referenceComponent = 2,
                        .triesDecorrelated = {1, 1, 0, 1}},
        /* RGB5A1   */ {.compBits = {5, 5, 5, 1}, .widthCodeBits = {3, 3, 3, 1}, .paddingBits = 2,
                        .triesDecorrelated = {1, 0, 1}},
        /* A1RGB5   */ {.compBits = {1, 5, 5, 5}, .widthCodeBits = {3, 3, 3, 3}, .referenceComponent = 2,
                        .triesDecorrelated = {0, 1, 0, 1}},
        /* RG16     */ {.compBits = {16, 16}, .widthCodeBits = {4, 4}, .triesDecorrelated = {1}},
        /* RG11B10  */ {.compBits = {11, 11, 10}, .widthCodeBits = {4, 4, 4}, .paddingBits = 5,
                        .triesDecorrelated = {1, 0, 1}},
        /* RGB10A2  */ {.compBits = {10, 10, 10, 2}, .modeBits = {5, 5, 5, 4}, .widthCodeBits = {4, 4, 4, 1},
                        .triesDecorrelated = {1, 0, 1}},
        /* RGB9E5   */ {.compBits = {9, 9, 9, 5}, .widthCodeBits = {4, 4, 4, 3}, .paddingBits = 1,
                        .triesDecorrelated = {1, 0, 1}},
        /* RGBA8    */ {.compBits = {8, 8, 8, 8}, .widthCodeBits = {3, 3, 3, 3}, .triesDecorrelated = {1, 0, 1, 1},
                        .movesReference = true},
        /* R32      */ {.compBits = {32}, .widthCodeBits = {5}, .triesPlane = true},
        /* RG32     */ {.compBits = {32, 32}, .widthCodeBits = {5, 5}, .triesDecorrelated = {1}},
        /* RGBA16   */ {.compBits = {16, 16, 16, 16}, .widthCodeBits = {4, 4, 4, 4}, .triesDecorrelated = {1, 0, 1, 1}},
        /* RGBA10XR */ {.compBits = {10, 10, 10, 10}, .heldIn16Bits = true, .widthCodeBits = {4, 4, 4, 4},
                        .triesDecorrelated = {1, 0, 1, 1}},
        /* RGBA32   */ {.compBits = {32, 32, 32, 32}, .widthCodeBits = {5, 5, 5, 5}, .triesDecorrelated = {1, 0, 1, 1},
                        .triesNeighbor = false, .sizeUnit = 2},
    }};
    std::ranges::transform(table, table.begin(), withDerivedFields);
    return table;
}();
// clang-format on

static_assert(std::ranges::equal(kPixelFormatInfos, std::array{12, 16, 18, 22, 30, 38, 42, 40,  48, 48, 48,
                                                               50, 64, 64, 68, 64, 42, 84, 100, 76, 168},
                                 {}, &PixelFormatInfo::headBits),
              "the head of each class has as many bits as counted here");

template <class Condition>
constexpr bool holdsForEveryClass(Condition condition) {
    return std::ranges::all_of(kPixelFormatInfos, condition);
}
constexpr bool fillsWholeBytes(const PixelFormatInfo& info) {
    return info.heldIn16Bits || info.rawBytes == info.verbatimBytes();
}
static_assert(holdsForEveryClass([](const auto& info) {
                  return fillsWholeBytes(info) && info.sampleBytes <= 16 && std::has_single_bit(info.sampleBytes);
              }),
              "a sample fills 1, 2, 4, 8 or 16 bytes");
static_assert(holdsForEveryClass([](const auto& info) {
                  return info.laneBytes < 4 || (info.compBits[0] + info.compBits[1]) % 8 == 0;
              }),
              "the first two of components beyond 16 bits fill whole bytes");
static_assert(holdsForEveryClass([](const auto& info) { return info.componentCount == 1 || !info.triesPlane; }),
              "only a component that is alone is tried as a plane");
static_assert(holdsForEveryClass([](const auto& info) { return info.verbatimBytes() <= info.losslessBytes(0xFF); }),
              "a header can tell the size of any form");
static_assert(holdsForEveryClass([](const auto& info) {
                  return std::ranges::equal(info.compBits, info.widthCodeBits,
                                            [](int bits, int codeBits) { return bits <= 1 << codeBits; });
              }),
              "a width code can tell any width up to that of its component");
static_assert(holdsForEveryClass([](const auto& info) {
                  return info.componentCount == 1 ||
                         info.compBits[info.referenceComponent] == std::ranges::max(info.compBits);
              }),
              "no component is wider than the reference");

constexpr const PixelFormatInfo& pixelFormatInfo(CodecClass pixelClass) {
    return kPixelFormatInfos[toUnderlying(pixelClass)];
}

}  // namespace ZQV::VantorCompressionGen2
