// The compiler's names for GPU architectures, and the feature profile that each one offers.
#pragma once

#include <cstdint>

namespace ZQV {

/// The family in the high half, and the model in the low half.
using ZQKTargetArch = uint32_t;

inline constexpr uint32_t kNoFeatureProfile = 0xFFFFFFFF;

constexpr uint32_t ZQKTargetArchToFeatureProfile(ZQKTargetArch arch) {
    struct Row {
        ZQKTargetArch first;
        ZQKTargetArch last;
        uint32_t profile;
    };
    constexpr Row kRows[] = {
        {0x10009, 0x1000B, 6},  {0x10017, 0x10017, 6},  {0x30009, 0x3000A, 6},  {0x1000E, 0x1000E, 8},
        {0x10010, 0x10010, 8},  {0x10019, 0x1001B, 8},  {0x3000E, 0x3000E, 8},  {0x30010, 0x30010, 8},
        {0x30019, 0x3001B, 8},  {0x10011, 0x10015, 9},  {0x30011, 0x30016, 9},  {0x10018, 0x10018, 10},
        {0x1001C, 0x1001F, 10}, {0x30018, 0x30018, 10}, {0x3001C, 0x3001F, 10}, {0x4001C, 0x4001D, 10},
        {0x4001F, 0x4001F, 10}, {0x50018, 0x50018, 10}, {0x10020, 0x10022, 11}, {0x30020, 0x30021, 11},
        {0x10023, 0x10024, 12},
    };
    for (const Row& row : kRows) {
        if (arch >= row.first && arch <= row.last) {
            return row.profile;
        }
    }
    return kNoFeatureProfile;
}

}  // namespace ZQV
