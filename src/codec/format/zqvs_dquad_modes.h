// DQuad stores a component of eight samples as their minimum, and seven quantised differences from it. The sample with
// the minimum is the anchor. The modes differ in how large the differences can be.
#pragma once

#include "codec/format/zqvs_pixel_format_info.h"

namespace ZQV::VantorCompressionGen2 {

/// DQuad has a family of modes for each width of a component.
enum class DQuadFmtId : uint8_t { Bits8, Bits10, Bits12, Bits16, Bits32, Bits2 };

inline constexpr unsigned kDQuadSlots = kRegionSamples - 1;
inline constexpr unsigned kModeSubCodeBits = 2;
inline constexpr unsigned kAnchorIndexBits = 3;

struct DQuadParams {
    uint64_t rangeBound;  ///< The component's maximum minus its minimum is below this. 0 if both are equal.
    uint8_t baseBits;
    uint8_t residualBits;
    int8_t spareBits;      ///< How many bits the component can give to the others or, if negative, needs from them.
    uint8_t freeGiveBits;  ///< How many bits the component can give to others before its own fields get shorter.
    bool baseWidthFixed;   ///< Whether the stored minimum keeps its width if the component gives bits to others.
};

struct DQuadFamily {
    /// Whether the lowest modes are all stored as code 0, and told apart by a sub-code.
    constexpr bool hasSubCode() const { return modeCodeBias != 0; }
    constexpr bool storesBase(unsigned mode) const { return !hasSubCode() || mode != 0; }
    constexpr unsigned subCodeBits(unsigned mode) const {
        return hasSubCode() && mode <= modeCodeBias ? kModeSubCodeBits : 0;
    }

    uint8_t componentBits;
    uint8_t modeCodeBits;
    uint8_t modeCodeBias;     ///< Subtracted from a mode to get its code. All modes up to this one have code 0.
    bool hasAllOnesConstant;  ///< Mode 0 has two sub-codes: all samples are 0, or all have the highest value.
    /// From this mode on, the stored minimum lacks so many low bits that differences from it may need the next mode.
    uint8_t firstShortBaseMode;
    uint8_t maxMode;
};

inline constexpr DQuadFamily kDQuadFamilies[] = {
    {8, 3, 2, true, 6, 9},     {10, 3, 2, true, 6, 9},    {12, 3, 3, false, 7, 10},
    {16, 4, 0, false, 13, 15}, {32, 4, 0, false, 13, 15}, {2, 1, 0, false, 2, 1},
};

constexpr const DQuadFamily& dquadFamily(DQuadFmtId id) {
    return kDQuadFamilies[toUnderlying(id)];
}

inline constexpr unsigned kMaxModes = 16;

// clang-format off
inline constexpr DQuadParams kDQuadParamTable[std::size(kDQuadFamilies)][kMaxModes] = {
    { // Components of 8 bits
        {0, 8, 0, 3, 3, true},     {0, 8, 0, 2, 2, true},     {2, 8, 1, 1, 1, true},
        {4, 8, 2, 1, 0, true},     {8, 8, 2, 1, 0, true},     {16, 8, 2, 0, 0, false},
        {32, 5, 3, -1, 0, false},  {64, 5, 3, -2, 0, false},  {128, 5, 3, -3, 0, false},
        {256, 5, 3, -4, 0, false},
    },
    { // Components of 10 bits
        {0, 10, 0, 4, 4, true},     {0, 10, 0, 3, 3, true},     {8, 10, 3, 1, 0, true},
        {16, 10, 3, 1, 0, true},    {32, 10, 3, 1, 0, true},    {64, 10, 3, 0, 0, false},
        {128, 6, 4, -1, 0, false},  {256, 6, 4, -2, 0, false},  {512, 6, 4, -3, 0, false},
        {1024, 6, 4, -4, 0, false},
    },
    { // Components of 12 bits
        {0, 12, 0, 5, 5, true},     {0, 12, 0, 3, 3, true},     {16, 12, 4, 1, 0, false},
        {32, 12, 4, 1, 0, false},   {64, 12, 4, 1, 0, false},   {128, 12, 4, 1, 0, false},
        {256, 12, 4, 0, 0, false},  {512, 7, 5, -1, 0, false},  {1024, 7, 5, -2, 0, false},
        {2048, 7, 5, -3, 0, false}, {4096, 7, 5, -4, 0, false},
    },
    { // Components of 16 bits
        {2, 16, 1, 5, 4, true},      {4, 16, 2, 4, 3, true},      {8, 16, 3, 3, 2, true},
        {16, 16, 4, 2, 1, true},     {32, 16, 5, 1, 0, true},     {64, 15, 6, 1, 0, false},
        {128, 15, 6, 1, 0, false},   {256, 15, 6, 1, 0, false},   {512, 15, 6, 1, 0, false},
        {1024, 15, 6, 0, 0, false},  {2048, 15, 6, -1, 0, false}, {4096, 15, 6, -2, 0, false},
        {8192, 15, 6, -3, 0, false}, {16384, 8, 7, -4, 0, false}, {32768, 8, 7, -5, 0, false},
        {65536, 8, 7, -6, 0, false},
    },
    { // Components of 32 bits
        {1ull << 2, 32, 2, 10, 9, true},     {1ull << 4, 32, 4, 8, 7, true},      {1ull << 6, 32, 6, 6, 5, true},
        {1ull << 8, 32, 8, 5, 4, true},      {1ull << 10, 32, 10, 3, 2, true},    {1ull << 12, 32, 12, 1, 0, true},
        {1ull << 14, 32, 12, 1, 0, true},    {1ull << 16, 23, 14, 1, 0, false},   {1ull << 18, 23, 14, 1, 0, false},
        {1ull << 20, 23, 14, 0, 0, false},   {1ull << 22, 23, 14, -2, 0, false},  {1ull << 24, 23, 14, -4, 0, false},
        {1ull << 26, 23, 14, -6, 0, false},  {1ull << 28, 16, 15, -8, 0, false},  {1ull << 30, 16, 15, -10, 0, false},
        {1ull << 32, 16, 15, -12, 0, false},
    },
    { // Components of 2 bits
        {0, 2, 0, 1, 1, true},  {4, 2, 2, -2, 0, true},
    },
};
// clang-format on

constexpr const DQuadParams& dquadParams(DQuadFmtId id, unsigned mode) {
    return kDQuadParamTable[toUnderlying(id)][mode];
}

struct DQuadModeField {
    uint32_t modeCode = 0;
    uint32_t modeSubCode = 0;
};

struct DQuadModeData {
    uint8_t mode;
    bool isAllOnes;
};

constexpr DQuadModeData getDquadModeData(const DQuadFamily& family, DQuadModeField field) {
    if (!family.hasSubCode() || field.modeCode != 0) {
        return {static_cast<uint8_t>(field.modeCode + family.modeCodeBias), false};
    }
    const bool skipsOne = family.hasAllOnesConstant && field.modeSubCode != 0;
    return {static_cast<uint8_t>(field.modeSubCode - skipsOne), skipsOne && field.modeSubCode == 1};
}

}  // namespace ZQV::VantorCompressionGen2
