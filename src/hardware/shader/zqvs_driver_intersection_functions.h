// The intersection functions that the driver ships, and where each one's entries lie in the driver's table.
#pragma once

#include "support/zqvs_bits.h"

#include <optional>
#include <vector>

namespace ZQV::RaytracingConstantsCommon {

/// The kinds of function, 0 to 12. What each one tests is the compiler's business.
enum class DriverIntersectionFunction : uint8_t {};

struct DriverIntersectionShaderInfo {
    DriverIntersectionFunction function{};
    uint8_t entry = 0;   ///< Within the record.
    uint8_t column = 0;  ///< The record within the function's row.
    uint8_t firstEntryField = 0;
    uint8_t secondEntryField = 0;
    bool isDefault = false;  ///< It fills the table's default entry, and no indexed one.
    bool entryFlag = false;
    uint32_t repeatCount = 0;  ///< How many entries after the first it fills too.

    /// The configuration word of its program's key.
    constexpr uint32_t keyWord() const {
        return BitField<0, 4>{}(function) | BitField<4, 3>{}(entry) | BitField<7, 3>{}(column) |
               BitField<10, 3>{}(firstEntryField) | BitField<13, 3>{}(secondEntryField);
    }
};

constexpr uint32_t kDriverTableRows = 14;
constexpr uint32_t kDriverTableColumns = 8;
constexpr uint32_t kDriverTableEntriesPerRecord = 8;

/// Nothing for a kind without a row.
std::optional<uint32_t> driverTableRow(DriverIntersectionFunction function);

constexpr uint32_t driverTableIndex(uint32_t row, uint32_t column, uint32_t entry) {
    return (row * kDriverTableColumns + column) * kDriverTableEntriesPerRecord + entry;
}

// The programs that emulate intersection function buffers: a set for each group of functions, and one that serves all.
constexpr uint32_t kEmulationSets = 9;
constexpr uint32_t kEmulationSetOfAll = 8;
constexpr uint32_t kEmulationProgramsPerSet = 8;

constexpr uint32_t kAllEmulatedGroups = 0xFF;

/// `groups` has a bit for each group whose functions are called.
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
