// An entry of an intersection function table. Its state-load program fills registers and then starts the function.
#pragma once

#include "hardware/raster/zqvs_stage_words.h"

namespace ZQV {

struct IntersectionDispatchEntry {
    static constexpr BitField<6, 42> kProgramDiv64{};
    static constexpr BitField<48, 16> kSpillWordsLow{};
    uint64_t low = 0;

    static constexpr BitField<0, 2> kSpillWordsHigh{};
    static constexpr BitField<2, 12> kIprWords{};
    // Only the compiler knows the meaning of the fields from kFirstField to kFlag.
    static constexpr BitField<32, 3> kFirstField{};
    static constexpr BitField<35, 3> kSecondField{};
    static constexpr BitField<38> kHasSecondField{};
    static constexpr BitField<39> kFlag{};
    static constexpr BitField<40> kAlwaysSet{};
    static constexpr BitField<63> kValid{};
    uint64_t high = 0;

    struct Fields {
        uint32_t first = 0;
        int32_t second = 0;
        bool flag = true;
        bool valid = true;
    };

    static constexpr IntersectionDispatchEntry make(GpuAddress stateLoad, InvariantSizes sizes, const Fields& fields) {
        return {kProgramDiv64(stateLoad / 64) | kSpillWordsLow.low(sizes.spillWords),
                uint64_t{kSpillWordsHigh(sizes.spillWords >> 16) | kIprWords(sizes.iprWords)} |
                    kFirstField(fields.first) | kSecondField(fields.second) | kHasSecondField(fields.second > 0) |
                    kFlag(fields.flag) | kAlwaysSet(true) | kValid(fields.valid)};
    }

    bool operator==(const IntersectionDispatchEntry&) const = default;
};
static_assert(sizeof(IntersectionDispatchEntry) == 16);

/// The value with which programs refer to the table at this address.
constexpr uint32_t intersectionTableHandle(GpuAddress entries) {
    return static_cast<uint32_t>(entries) >> 7;
}

}  // namespace ZQV
