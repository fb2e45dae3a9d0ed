// The driver's own intersection functions, and their positions in the driver's intersection function table.
#pragma once

#include "support/zqvs_bits.h"

#include <optional>
#include <vector>

namespace ZQV::RaytracingConstantsCommon {

/// The kinds of intersection function, from 0 to 12. Only the compiler knows what each one tests.
enum class DriverIntersectionFunction : uint8_t {};

/// A program in the driver's intersection function table. For each `function`, the table has 8 columns for different
/// function signatures, and a column has 8 entries for variants of the function.
struct DriverIntersectionShaderInfo {
    DriverIntersectionFunction function{};
    uint8_t entry = 0;
    uint8_t column = 0;
    uint8_t firstEntryField = 0;
    uint8_t secondEntryField = 0;
    bool isDefault = false;  ///< Fills the default entry of the driver's intersection function table.
    bool entryFlag = false;
    uint32_t repeatCount = 0;  ///< The function also fills this many of the driver table's next entries.

    /// Tells the compiler which function to make, and for which table entry.
    constexpr uint32_t keyWord() const {
        return BitField<0, 4>{}(function) | BitField<4, 3>{}(entry) | BitField<7, 3>{}(column) |
               BitField<10, 3>{}(firstEntryField) | BitField<13, 3>{}(secondEntryField);
    }
};

constexpr uint32_t kDriverTableRows = 14;
constexpr uint32_t kDriverTableColumns = 8;
constexpr uint32_t kDriverTableEntriesPerRecord = 8;

std::optional<uint32_t> driverTableRow(DriverIntersectionFunction function);

constexpr uint32_t driverTableIndex(uint32_t row, uint32_t column, uint32_t entry) {
    return (row * kDriverTableColumns + column) * kDriverTableEntriesPerRecord + entry;
}

// Sets of programs that emulate intersection function buffers: one for each of the compiler's 8 groups of intersection
// functions, and one for programs that call several groups.
constexpr uint32_t kEmulationSets = 9;
constexpr uint32_t kEmulationSetOfAll = 8;
constexpr uint32_t kEmulationProgramsPerSet = 8;

constexpr uint32_t kAllEmulatedGroups = 0xFF;

/// `groups` has bit i set if the caller uses the compiler's group i of intersection functions.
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
