// How each pixel class is stored at each lossy footprint, which is a fixed share of the uncompressed size. A subblock
// has four quarters of fixed size, with quantised samples or, as a fallback, truncated ones, which lack low bits.
#pragma once

#include <optional>
#include <span>

#include "codec/format/zqvs_dquad_modes.h"
#include "hardware/texture/zqvs_hardware_texture_layout.h"

namespace ZQV::VantorCompressionGen2 {

inline constexpr size_t kMaxQuarterBytes = 64;

/// A lossy format's part of the table of all `DQuadLayout`s. Formats with components of 32 bits have none.
struct LayoutTable {
    uint8_t modes = 0;    ///< A layout's index is a number to this base, with the components' modes as digits.
    uint8_t rowBits = 0;  ///< log2 of the number of layouts that are computed at once.
    uint16_t firstRow = 0;
    uint32_t firstLayout = 0;
};

struct LossyFormat {
    /// Null if the footprint is lossless, or not available for the class.
    static const LossyFormat* find(CodecClass pixelClass, ZQVTextureFootprint footprint);

    constexpr size_t subblockBytes() const { return kRegions * quarterBytes; }

    size_t quarterBytes = 0;
    std::optional<LayoutTable> layoutTable{};
    uint8_t componentCount = 0;
    PerComponent<uint8_t> compBits{};
    PerComponent<DQuadFmtId> family{};
    PerComponent<uint8_t> extraBits{};  ///< Added to `baseBits` and `residualBits` of the DQuad modes.

    PerComponent<uint8_t> lossyFallBackInfo{};
    PerComponent<uint8_t> modeCodeBias{};
    PerComponent<uint32_t> maximum{};
    PerComponent<uint32_t> modeCodeMask{};
};

inline constexpr size_t kLossyFootprints = 3;

struct LossyFootprintRow {
    uint8_t quarterBytes = 0;
    uint8_t extraBits = 0;
    PerComponent<uint8_t> droppedBits{};
};

struct LossyClassRow {
    CodecClass pixelClass;
    LossyFootprintRow footprints[kLossyFootprints];  ///< For nominally 75, 62.5 and 50 % of the uncompressed size.
};

// clang-format off
inline constexpr LossyClassRow kLossyClassRows[] = {
    {CodecClass::R8,       {{ 6, 2, {4}},          { 5, 1, {4}},          { 4, 0, {4}}}},
    {CodecClass::R10,      {{ 8, 3, {2}},          { 6, 1, {4}},          { 5, 0, {5}}}},
    {CodecClass::R12,      {{ 9, 3, {3}},          { 8, 2, {4}},          { 6, 0, {6}}}},
    {CodecClass::R16,      {{12, 4, {4}},          {10, 2, {8}},          { 8, 0, {8}}}},
    // Assumed: how RG8 is stored at 62.5 %.
    {CodecClass::RG8,      {{12, 2, {2, 2}},       { 8, 0, {4, 4}},       { 8, 0, {4, 4}}}},
    {CodecClass::RG10,     {{16, 3, {2, 2}},       {12, 1, {4, 4}},       {12, 0, {4, 4}}}},
    {CodecClass::RG12,     {{20, 3, {2, 2}},       {16, 2, {4, 4}},       {12, 0, {6, 6}}}},
    {CodecClass::RG16,     {{24, 4, {4, 4}},       {20, 2, {6, 6}},       {16, 0, {8, 8}}}},
    {CodecClass::RGB10A2,  {{28, 3, {1, 1, 2, 0}}, {20, 1, {4, 4, 4, 0}}, {16, 0, {5, 5, 6, 0}}}},
    {CodecClass::RGBA8,    {{24, 2, {2, 2, 2, 2}}, {20, 1, {3, 3, 3, 3}}, {16, 0, {4, 4, 4, 4}}}},
    {CodecClass::R32,      {{},                    {},                    {16, 0, {16}}}},
    {CodecClass::RG32,     {{},                    {},                    {32, 0, {16, 16}}}},
    {CodecClass::RGBA16,   {{48, 4, {4, 4, 4, 4}}, {40, 2, {6, 6, 6, 6}}, {32, 0, {8, 8, 8, 8}}}},
    {CodecClass::RGBA10XR, {{32, 3, {2, 2, 2, 2}}, {24, 1, {4, 4, 4, 4}}, {24, 0, {4, 4, 4, 4}}}},
    {CodecClass::RGBA32,   {{},                    {},                    {64, 0, {16, 16, 16, 16}}}},
};
// clang-format on

constexpr DQuadFmtId familyOfWidth(unsigned bits) {
    const auto* family = std::ranges::find(kDQuadFamilies, bits, &DQuadFamily::componentBits);
    return static_cast<DQuadFmtId>(family - kDQuadFamilies);
}

constexpr bool hasOneFamily(const LossyClassRow& row) {
    const PixelFormatInfo& info = pixelFormatInfo(row.pixelClass);
    const auto isOfFirst = [&](unsigned bits) { return bits == info.compBits[0]; };
    const auto others = std::span(info.compBits).first(info.componentCount - (info.compBits.back() == 2));
    return familyOfWidth(info.compBits[0]) < DQuadFmtId::Bits2 && std::ranges::all_of(others, isOfFirst);
}
static_assert(std::ranges::all_of(kLossyClassRows, hasOneFamily),
              "all components have the modes of one width, but for a fourth one of 2 bits");

constexpr bool holdsFallbacks(const LossyClassRow& row) {
    const unsigned sampleBits = sumOf(pixelFormatInfo(row.pixelClass).compBits);
    return std::ranges::all_of(row.footprints, [=](const LossyFootprintRow& footprint) {
        const unsigned keptBits = sampleBits - sumOf(footprint.droppedBits);
        return footprint.quarterBytes == 0 || kRegionSamples * keptBits <= 8u * footprint.quarterBytes;
    });
}
static_assert(std::ranges::all_of(kLossyClassRows, holdsFallbacks), "a quarter has room for what its fallback keeps");

constexpr LossyFormat makeLossyFormat(const PixelFormatInfo& info, const LossyFootprintRow& row) {
    LossyFormat format{
        .quarterBytes = row.quarterBytes, .componentCount = info.componentCount, .compBits = info.compBits};
    for (unsigned c = 0; c < info.componentCount; ++c) {
        format.family[c] = familyOfWidth(info.compBits[c]);
        format.extraBits[c] = format.family[c] == DQuadFmtId::Bits2 ? 0 : row.extraBits;
        format.lossyFallBackInfo[c] = row.droppedBits[c];
        format.maximum[c] = lowOnes(info.compBits[c]);
        format.modeCodeBias[c] = dquadFamily(format.family[c]).modeCodeBias;
        format.modeCodeMask[c] = lowOnes(dquadFamily(format.family[c]).modeCodeBits);
    }
    return format;
}

struct LossyFormats {
    /// Indexed by pixel class and footprint. `quarterBytes` is 0 if a format does not exist.
    std::array<std::array<LossyFormat, kLossyFootprints>, kPixelClassCount> of{};
    LayoutTable behindLastTable{};
};
inline constexpr LossyFormats kLossyFormats = [] {
    LossyFormats formats;
    LayoutTable& next = formats.behindLastTable;
    for (const LossyClassRow& row : kLossyClassRows) {
        for (size_t i = 0; i < kLossyFootprints; ++i) {
            LossyFormat& format = formats.of[toUnderlying(row.pixelClass)][i];
            format = makeLossyFormat(pixelFormatInfo(row.pixelClass), row.footprints[i]);
            if (format.compBits[0] <= 16) {
                const bool isLong = format.compBits[0] > 10;
                next.modes = isLong ? 16 : 10;
                next.rowBits = isLong ? 8 : 14;
                format.layoutTable = next;
                uint32_t layouts = 1;
                for (unsigned c = 0; c < format.componentCount; ++c) {
                    layouts *= next.modes;
                }
                next.firstRow += ((layouts - 1) >> next.rowBits) + 1;
                next.firstLayout += layouts;
            }
        }
    }
    return formats;
}();

inline const LossyFormat* LossyFormat::find(CodecClass pixelClass, ZQVTextureFootprint footprint) {
    const size_t column = static_cast<size_t>(footprint) - static_cast<size_t>(ZQVTextureFootprint::Percent75);
    if (column >= kLossyFootprints) {
        return nullptr;
    }
    const LossyFormat& format = kLossyFormats.of[toUnderlying(pixelClass)][column];
    return format.quarterBytes != 0 ? &format : nullptr;
}

}  // namespace ZQV::VantorCompressionGen2
