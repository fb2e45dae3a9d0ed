// The driver's own intersection functions, and their positions in the driver's table.
#pragma once

#include "support/zqvs_bits.h"

#include <optional>
#include <vector>

namespace ZQV::RaytracingConstantsCommon {

/// The kinds of intersection function, from 0 to 12. Only the compiler knows what each one tests.
enum class DriverIntersectionFunction : uint8_t {};

struct DriverIntersectionShaderInfo {
    DriverIntersectionFunction function{};
    uint8_t entry = 0;   ///< The index of the function's table entry in a record of 8 entries.
    uint8_t column = 0;  ///< The index of that record in the function's row of the table.
    uint8_t firstEntryField = 0;
    uint8_t secondEntryField = 0;
    bool isDefault = false;  ///< The function fills the table's default entry instead of an indexed one.
    bool entryFlag = false;
    uint32_t repeatCount = 0;  ///< How many more entries the function fills.

    /// The configuration word in the key of the function's program.
    constexpr uint32_t keyWord() const {
        return BitField<0, 4>{}(function) | BitField<4, 3>{}(entry) | BitField<7, 3>{}(column) |
               BitField<10, 3>{}(firstEntryField) | BitField<13, 3>{}(secondEntryField);
    }
};

constexpr uint32_t kDriverTableRows = 14;
constexpr uint32_t kDriverTableColumns = 8;
constexpr uint32_t kDriverTableEntriesPerRecord = 8;

/// The function's row in the driver's table. Empty if it has none.
std::optional<uint32_t> driverTableRow(DriverIntersectionFunction function);

constexpr uint32_t driverTableIndex(uint32_t row, uint32_t column, uint32_t entry) {
    return (row * kDriverTableColumns + column) * kDriverTableEntriesPerRecord + entry;
}

// The sets of programs that emulate intersection function buffers: one set for each group of intersection functions,
// and one for calls of several groups.
constexpr uint32_t kEmulationSets = 9;
constexpr uint32_t kEmulationSetOfAll = 8;
constexpr uint32_t kEmulationProgramsPerSet = 8;

constexpr uint32_t kAllEmulatedGroups = 0xFF;

/// `groups` has a bit for each group of intersection functions that are called.
constexpr uint32_t emulationSetFor(uint32_t groups) {
    return std::has_single_bit(groups) && (groups & kAllEmulatedGroups) != 0
               ? narrow<uint32_t>(std::countr_zero(groups))
               : kEmulationSetOfAll;
}

constexpr uint32_t emulationKeyWord(uint32_t set, uint32_t program) {
    return 16 * set + program;
}

}  // namespace ZQV::RaytracingConstantsCommon

namespace ZQV::RaytracingConstantsGen1 {

std::vector<RaytracingConstantsCommon::DriverIntersectionShaderInfo> getCommonDriverIntersectionShaderInfos();

}
